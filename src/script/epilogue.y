%%

/* Names up to four tokens that would have been right. */
static int yyreport_syntax_error(const yypcontext_t *context, Interpreter &script) {
  yysymbol_kind_t expected[4];
  const int count = yypcontext_expected_tokens(context, expected, 4);
  std::string message = "parse error";
  for (int i = 0; i < count; ++i) {
    message += i == 0 ? ", expecting `" : " or `";
    message += yysymbol_name(expected[i]);
    message += '\'';
  }
  script.syntax_error(message);
  return 0;
}
