// Joins the command language to the folders below it.
#include "core/script_hooks.h"
#include "script/interpreter.h"

namespace qv {
namespace {

[[maybe_unused]] const bool g_installed = [] {
  script_hooks = {abort_script_files, recover_from_error,    send_to_script_callback,
                  script_runs,        script_edits_in_place, list_variables};
  return true;
}();

}  // namespace
}  // namespace qv
