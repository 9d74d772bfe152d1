/*
 * Runs the exporters that the caller lists as groups of arguments, one after the other. Each group
 * is a format's keyword, optionally with two pointers to the names and values of its options. The
 * statistics add up over all formats and are reported once at the end.
 */
#include "core/args.h"
#include "core/library.h"
#include "core/report.h"
#include "export/formats.h"
#include "quivex/export.h"

namespace qv {
namespace {

/// Reads the options behind a format's keyword; there may be none.
bool parse_params(Args &args, ExportArguments &arguments) {
  if (Args::is_marker(args.peek())) return true;
  return args.expect_token(qk_params) && args.parse_pointer(arguments.names) &&
         args.parse_pointer(arguments.values);
}

void export_scene(Args &args, int32_t *status) {
  ExportStats stats;
  bool any = false, failed = false;
  const bool ended = for_each_group(args, [&](Keyword keyword) -> std::optional<bool> {
    const Kept exporter(make_exporter(keyword));
    if (!exporter) return std::nullopt;
    ExportArguments arguments;
    if (!parse_params(args, arguments)) return false;
    notify_user_interrupt(1, -1, -1);
    // A failure doesn't keep the other formats from being written, but the status then stays 1.
    if (!exporter->run(arguments, stats)) failed = true;
    notify_user_interrupt(2, -1, -1);
    any = true;
    return true;
  });
  if (!ended) return;
  if (stats.objects != 0) {
    report(Severity::info, "INFO_EXPORT_STATS", args.caller(), stats.objects, stats.polygons,
           stats.surfaces, stats.cameras, stats.lights);
  }
  if (status && any && !failed) *status = 0;
}

}  // namespace
}  // namespace qv

void Qv_Export(QdInt *status, ...) {
  COMMAND_ARGS(args, "Qv_Export()", status);
  // Set before the checks, so that a refused call or bad arguments leave it at 1. Only
  // export_scene() sets it to 0, after at least one format ran and none failed.
  if (status) *status = 1;
  qv::api_definition_entry_check(args.caller());
  if (!qv::refused_during_render(args.caller())) qv::export_scene(args, status);
}
