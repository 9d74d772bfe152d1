/*
 * Turns the keyword of a format into a new exporter, which the caller owns. A format needs both a
 * declaration here and a case in the switch.
 */
#include "export/formats.h"

namespace qv {

// Each of these is defined beside its exporter class, so a name that does not match shows up only
// when linking.
std::unique_ptr<Exporter> make_3ds_exporter();
std::unique_ptr<Exporter> make_dxf_exporter();
std::unique_ptr<Exporter> make_obj_exporter();
std::unique_ptr<Exporter> make_opengl_exporter();
std::unique_ptr<Exporter> make_pov_exporter();
std::unique_ptr<Exporter> make_rib_exporter();
std::unique_ptr<Exporter> make_strata_exporter();
std::unique_ptr<Exporter> make_truespace_exporter();
std::unique_ptr<Exporter> make_vrml_exporter();

std::unique_ptr<Exporter> make_exporter(Keyword format) {
  switch (format) {
    case kw_cob:
      return make_truespace_exporter();
    case kw_3dstudio:
      return make_3ds_exporter();
    case kw_dxf:
      return make_dxf_exporter();
    case kw_opengl:
      return make_opengl_exporter();
    case kw_pov:
      return make_pov_exporter();
    case kw_rib:
      return make_rib_exporter();
    case kw_strata:
      return make_strata_exporter();
    case kw_vrml:
      return make_vrml_exporter();
    case kw_wavefront:
      return make_obj_exporter();
    // Not reported here: the caller has to test for null before it calls run().
    default:
      return nullptr;
  }
}

}  // namespace qv
