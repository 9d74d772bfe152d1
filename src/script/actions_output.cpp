/*
 * Passes settings to the output drivers and reads, writes or exports scene files. begin_driver
 * keeps the driver's name in a draft, and set_driver sends its keyword list under that name, so
 * begin_driver has to run first. Scene files work alike: a SceneFileDraft holds name, selection
 * and pattern, from which keywords_of makes the argument list. The scene's own device is chosen
 * through the scene's options instead.
 */
#include "script/actions_output.h"

#include <vector>

#include "commands/scene_file.h"
#include "core/report.h"
#include "export/exporter.h"
#include "export/formats.h"
#include "image/driver_commands.h"
#include "image/output.h"
#include "scene/scene.h"

namespace qv {

// --- drivers -------------------------------------------------------------------------------------

namespace {

struct DriverDraft : Draft {
  explicit DriverDraft(Name name) : name(name) {}
  const Name name;
};

constexpr TokenCode kPixelModes[] = {
    {kw_rgb, tok::MODE_RGB},     {kw_rgba, tok::MODE_RGBA}, {kw_rgbz, tok::MODE_RGBZ},
    {kw_rgbaz, tok::MODE_RGBAZ}, {kw_a, tok::MODE_A},       {kw_z, tok::MODE_Z},
    {kw_az, tok::MODE_AZ},
};

}  // namespace

void begin_driver(Interpreter &script, Name driver) {
  // An image under way belongs to the former settings, so it is ended before new ones arrive.
  close_output_device();
  script.begin<DriverDraft>(driver);
}

void set_driver(Interpreter &script, std::initializer_list<Slot> keywords) {
  Args args("Qv_Output_Driver()", {keywords.begin(), keywords.size()});
  configure_output_driver(script.draft<DriverDraft>().name.c_str(), args);
}

void set_shades(Interpreter &script, const QdVector &shades) {
  const int32_t counts[] = {to_int<int32_t>(shades.x), to_int<int32_t>(shades.y),
                            to_int<int32_t>(shades.z)};
  set_driver(script, {qk_rgbshades, counts});
}

QdToken on_off_token(bool on) {
  return on ? qk_on : qk_off;
}

QdToken pixel_mode_token(Code mode) {
  return token_of(kPixelModes, mode);
}

void set_device(Code format, Name file) {
  SceneOptions &opt = g_scene->opt;
  opt.display_mode = format;
  opt.device_file_name = file;
}

void set_vga_device(Interpreter &script) {
  g_scene->opt.display_mode = tok::IBM;
  // This goes through set_driver, so a DriverDraft must already be open.
  set_driver(script, {qk_framebuffer, "vga"});
}

void set_debug_device(float selector) {
  SceneOptions &opt = g_scene->opt;
  opt.display_mode = tok::DEBUG;
  opt.debug_selector = selector;
}

void refuse_device(const char *name) {
  report(Severity::fatal, "YACC_NO_SUPPORT", "no_support()", name);
}

// --- files ---------------------------------------------------------------------------------------

namespace {

std::vector<Slot> keywords_of(const SceneFileDraft &file) {
  // The list is given pointers into the draft, to its selection and its pattern's characters, so
  // the draft must stay unchanged while the list is in use.
  std::vector<Slot> keywords = {qk_selectmask, &file.selection};
  // Without a pattern the list has just the mask; otherwise CMDSEP parts the two.
  if (!file.pattern.empty()) {
    keywords.insert(keywords.end(), {CMDSEP, qk_selectpattern, file.pattern.c_str()});
  }
  return keywords;
}

Keyword export_keyword(Code format) {
  switch (format) {
    case tok::DXF:
      return kw_dxf;
    case tok::RIB:
      return kw_rib;
    case tok::TDS:
      return kw_3dstudio;
    case tok::VRML:
      return kw_vrml;
    default:
      // Any code not listed above ends up here, not just the one for this format.
      return kw_wavefront;
  }
}

}  // namespace

void write_selected(Interpreter &script) {
  const SceneFileDraft &file = scene_file(script);
  const std::vector<Slot> keywords = keywords_of(file);
  Args args("QV_BDF_Write()", keywords);
  write_scene_file(file.name.c_str(), args);
}

void read_selected(Interpreter &script) {
  const SceneFileDraft &file = scene_file(script);
  const std::vector<Slot> keywords = keywords_of(file);
  Args args("QV_BDF_Read()", keywords);
  read_scene_file(file.name.c_str(), args);
}

void export_scene(Code format, Name file) {
  // The names end with a null pointer and the values run parallel to them, so a further option
  // needs an entry in both, before the null.
  const char *const names[] = {"filename", nullptr};
  const void *const values[] = {file.c_str()};
  ExportStats stats;
  Kept(make_exporter(export_keyword(format)))->run({names, values}, stats);
}

}  // namespace qv
