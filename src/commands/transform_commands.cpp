// Qv_Transform and Qv_Matrix_Append_Transform.
#include "core/library.h"
#include "core/report.h"
#include "quivex/scene.h"
#include "scene/transform.h"

namespace qv {
namespace {

// `unstated` is kept apart from the other two because every transformation except a plain matrix
// demands an order word.
enum class Order { unstated, premultiply, postmultiply };

/// What both commands read behind their first arguments: an order word, a transformation with its
/// values, and the end of the list.
struct TransformArguments {
  Order order = Order::unstated;
  Transformation operation;

  // False for an unstated order too, which matters little since only a plain matrix gets by
  // without one.
  bool premultiply() const { return order == Order::premultiply; }

  /// False at a list that ends early, or after a report. `accepts` has the last word before the
  /// values are read.
  template <class Check>
  bool parse(Args &args, Check accepts) {
    // The list may open with an order word or with the transformation itself. After an order word,
    // the next group has to name the transformation.
    QdToken keyword = args.next_group();
    if (!keyword) return false;
    if (keyword == qk_premultiply || keyword == qk_postmultiply) {
      order = keyword == qk_premultiply ? Order::premultiply : Order::postmultiply;
      keyword = args.next_group();
      if (!keyword) return false;
    }
    // A plain matrix takes neither the test for an order word nor `accepts`, because it replaces
    // what is there and has no side to be multiplied from.
    if (keyword != qk_matrix) {
      if (order == Order::unstated) {
        report(Severity::error, "ERR_WRONG_TOKEN_2", args.caller(), keyword, qk_premultiply,
               qk_postmultiply);
        return false;
      }
      if (!accepts()) return false;
    }
    // The values count only if the list ends right behind them, so the callers change nothing when
    // something is left over.
    return args.parse_transformations(keyword, operation) && args.end_list();
  }
};

/// The code of a kind that has a matrix, 0 after a report.
Code transformable_kind(const char *caller, QdToken kind) {
  const QdToken token = check_token(caller, kind);
  if (!token) return 0;
  switch (keyword_of(token)) {
    case kw_object:
      return tok::OBJECT;
    case kw_instance:
      return tok::INSTANCE;
    case kw_group:
      return tok::GROUP;
    case kw_light:
      return tok::LIGHT;
    case kw_texture:
      return tok::TEXTURE;
    default:
      report(Severity::error, "ERR_BAD_TOKEN", caller, token);
      return 0;
  }
}

// Name and kind are both checked before the list is read, since the test of the order depends on
// the kind.
void transform(QdToken kind_token, Args &args) {
  const char *name = static_cast<const char *>(args.next());
  if (!check_handle_name(args.caller(), name)) return;
  const Code kind = transformable_kind(args.caller(), kind_token);
  if (!kind) return;

  TransformArguments given;
  // Refers to `given`, whose order parse() has filled in by the time it calls this. The lambda
  // reports for itself, as parse() just returns false.
  const auto accepts_order = [&] {
    if (!given.premultiply() || (kind != tok::GROUP && kind != tok::TEXTURE)) return true;
    report(Severity::error, "ERR_POSTMULT_ILLEGAL", args.caller());
    return false;
  };
  if (!given.parse(args, accepts_order)) return;

  // Anything but a matrix is applied to what the entity has, with its order. A matrix takes the
  // place of the old one, which a group does not allow.
  if (given.operation.kind != tok::MATRIX) {
    apply_matrix_operation(given.operation, given.premultiply(), kind, name);
  } else if (kind == tok::GROUP) {
    report(Severity::error, "ERR_MATRIX_GRP", args.caller());
  } else {
    change_matrix(kind, name, given.operation.matrix);
  }
}

// Works on the caller's matrix directly and accepts either order. When the list cannot be read,
// the matrix keeps its value.
void append_transform(QdMatrix &matrix, Args &args) {
  TransformArguments given;
  if (!given.parse(args, [] { return true; })) return;
  if (given.operation.kind == tok::MATRIX) {
    matrix = given.operation.matrix;
  } else {
    apply_transformation(args.caller(), given.operation, matrix, given.premultiply());
  }
}

}  // namespace
}  // namespace qv

void Qv_Transform(QdToken kind, ...) {
  COMMAND_ARGS(args, "Qv_Transform()", kind);
  qv::api_entry_check(args.caller());
  qv::transform(kind, args);
}

void Qv_Matrix_Append_Transform(QdMatrix *matrix, ...) {
  COMMAND_ARGS(args, "Qv_Matrix_Append_Transform()", matrix);
  qv::api_entry_check(args.caller());
  qv::append_transform(*matrix, args);
}
