/*
 * Creates, changes, queries and prints the scene's named output drivers as lists of keyword groups
 * direct. configure_output_driver() finds or adds the driver and apply_groups() works through the
 * list: a type, if given, must come first and takes effect at once, the settings after it are
 * gathered in a Settings object, and commit() writes them to the driver's record once the whole
 * list has been read. A file type leads back here, as setup_file_driver() passes a list of its own
 * to configure_output_driver(). Callbacks find their driver through g_render_state.current_driver,
 * which is set before they run and put back afterwards.
 */
#include "image/driver_commands.h"

#include <algorithm>
#include <cstring>

#include "core/output.h"
#include "image/device.h"
#include "image/dither.h"
#include "image/driver_call.h"
#include "image/file_driver.h"

namespace qv {
namespace {

/// Restores the current driver, which callbacks find in the render state.
class CurrentDriverKeeper {
 public:
  // Must exist before the first callback is called: call_driver() overwrites the current driver
  // and does not put it back, so without this the caller would go on with the wrong one.
  CurrentDriverKeeper() : driver_(g_render_state.current_driver) {}
  ~CurrentDriverKeeper() { g_render_state.current_driver = driver_; }
  CurrentDriverKeeper(const CurrentDriverKeeper &) = delete;

 private:
  QvOutputDriver *driver_;
};

/// Passes separators; true when nothing follows them.
bool at_end(Args &args) {
  while (args.peek() == CMDSEP) args.next();
  // Separators are consumed even when a group follows, so a list may hold several in a row or end
  // with some, and next_group() starts at what comes after them.
  return args.peek() == CMDEND;
}

// The modes with z are accepted here whatever the driver's type. A file driver turns them down
// only when an image begins, in FileDriver::check_mode().
bool parse_pixel_mode(Args &args, QdToken &mode) {
  return args.parse_token_list(mode, {qk_rgb, qk_rgba, qk_rgbz, qk_rgbaz, qk_a, qk_z, qk_az});
}

// --- the type of a driver ------------------------------------------------------------------------

/// What follows a group of the list.
enum class Next { failure, end, group };

// The end marker is only looked at, not consumed. Next::end therefore tells the caller that there
// is nothing left to read.
Next read_marker(Args &args) {
  if (args.peek() == CMDEND) return Next::end;
  return args.end_group() ? Next::group : Next::failure;
}

// Turns the untyped pointer back into the slot's own function type. The cast accepts any
// signature, so the caller of the command must pass a function that fits. The result is constantly
// true, which lets each case of set_callback() store and report a match in one statement.
template <class Callback>
bool assign(Callback &slot, void *function) {
  slot = reinterpret_cast<Callback>(function);
  return true;
}

/// False when the keyword names no callback.
bool set_callback(QvOutputDriver &record, QdToken keyword, void *function) {
  switch (keyword_of(keyword)) {
    case kw_od_fn_clear:
      return assign(record.clear, function);
    case kw_od_fn_close:
      return assign(record.close, function);
    case kw_od_fn_createinstance:
      return assign(record.createinstance, function);
    case kw_od_fn_drawpolygon:
      return assign(record.drawpolygon, function);
    case kw_od_fn_flush:
      return assign(record.flush, function);
    case kw_od_fn_initialize:
      return assign(record.initialize, function);
    case kw_od_fn_outencscanline:
      return assign(record.outencscanline, function);
    case kw_od_fn_outputscanline:
      return assign(record.outputscanline, function);
    case kw_od_fn_setbackgroundcolor:
      return assign(record.setbackgroundcolor, function);
    case kw_od_fn_setcolormap:
      return assign(record.setcolormap, function);
    case kw_od_fn_setforegroundcolor:
      return assign(record.setforegroundcolor, function);
    case kw_od_fn_setoptions:
      return assign(record.setoptions, function);
    case kw_od_fn_setpixel:
      return assign(record.setpixel, function);
    default:
      return false;
  }
}

// Reads pairs of keyword and function up to the next marker. An unknown keyword ends the reading
// early: the callbacks stored so far stay in the record, and skip_bad_token() decides whether the
// command goes on with the next group.
Next read_callbacks(Args &args, QvOutputDriver &record) {
  while (!Args::is_marker(args.peek())) {
    const QdToken keyword = check_token(args.caller(), args.next());
    if (!keyword) return Next::failure;
    args.set_keyword(keyword);
    // The first call asks whether the keyword names a callback before a pointer is taken from the
    // list. It also clears the slot, which is harmless because the record is a copy: the slot is
    // either filled just below or the whole copy is dropped.
    if (!set_callback(record, keyword, nullptr)) {
      return args.skip_bad_token() ? Next::group : Next::failure;
    }
    void *function;
    if (!args.parse_pointer(function)) return Next::failure;
    set_callback(record, keyword, function);
  }
  return read_marker(args);
}

/// A set of callbacks is known by its description: naming it again keeps the driver's settings and
/// the callbacks that are not named.
Next install_callbacks(Args &args, OutputDriver &driver) {
  const char *description;
  if (!args.parse_pointer(description)) return Next::failure;
  const bool same =
      driver.record.description && std::strcmp(driver.record.description, description) == 0;
  // All reading goes into a copy, so a failure up to the check below leaves the driver as it was.
  // With a known description the copy starts from the present record, so a list that names only
  // setpixel keeps the old close and initialize and passes that check.
  QvOutputDriver record = same ? driver.record : OutputDriver::init_output_driver_defaults();
  const Next next = read_callbacks(args, record);
  if (next == Next::failure) return next;
  if (!record.close || !record.initialize) {
    report(Severity::error, "ERR_OD_BAD_FN_PTRS", args.caller());
    return Next::failure;
  }
  // New callbacks cannot finish what the old ones began, so an open driver is closed through its
  // old close callback before reset() and before the record is overwritten. The result of that
  // call is not looked at.
  if (!same) {
    const CurrentDriverKeeper keeper;
    if (driver.record.opened) call_driver(driver, driver.record.close);
    driver.reset();
  }
  record.node = &driver;
  record.enabled = 1;
  record.type = qk_userdefined;
  // This replaces the whole record, description included, so a new description can only be set
  // afterwards. With the same description the copied record still carries it.
  driver.record = record;
  if (!same) driver.set_description(description);
  g_scene->opt.display_mode = tok::USERDEFINED;
  return next;
}

// Handles the first group when it names a type. A userdefined driver leaves through
// install_callbacks(), which reads its own marker; the other types meet at the end, where the type
// is stored and the marker read.
Next apply_type(Args &args, OutputDriver &driver, QdToken type) {
  switch (keyword_of(type)) {
    case kw_userdefined:
      return install_callbacks(args, driver);
    case kw_file: {
      QdToken format;
      if (!args.parse_token_list(format, {qk_targa, qk_tiff, qk_dgprle, qk_gif, qk_jpeg, qk_bmp}) ||
          !setup_file_driver(keyword_of(format), driver.name.c_str())) {
        return Next::failure;
      }
      // setup_file_driver() has just run a userdefined command on this driver, which may replace
      // the record and marks it qk_userdefined. The format here and the type below must therefore
      // be stored after it.
      driver.record.format = format;
      break;
    }
    case kw_framebuffer: {
      const char *device;
      if (!args.parse_handle_name(device)) return Next::failure;
      // The device name is only checked, not kept in the record.
      if (std::strcmp(device, "vga") != 0) {
        report(Severity::error, "ERR_OD_BAD_FB", args.caller(), device);
        return Next::failure;
      }
      break;
    }
    default:
      // Reached for kw_debug alone, since is_type() lets just four keywords through to this
      // function.
      g_scene->opt.display_mode = tok::DEBUG;
  }
  driver.record.type = type;
  args.set_keyword(type);
  return read_marker(args);
}

// These keywords can only open a list: apply_groups() looks for them in the first group, and
// parse_group() refuses them in later ones.
bool is_type(QdToken keyword) {
  return keyword == qk_file || keyword == qk_framebuffer || keyword == qk_userdefined ||
         keyword == qk_debug;
}

// --- the other settings --------------------------------------------------------------------------

/// What a command changes at its end, all of it or nothing.
struct Settings {
  // Starts from the record as it is, so commit() writes back unchanged what the list does not
  // name. It has to be built after a type group has been applied, or commit() would put the former
  // driver's settings over the new ones.
  explicit Settings(const QvOutputDriver &record)
      : mode(record.mode),
        quantize(record.imagequantize),
        num_colours(record.numcolors),
        gamma(record.display_gamma),
        dither(record.colormap.dither),
        greyscale(record.greyscale),
        enabled(record.enabled) {
    std::ranges::copy(record.colormap.wanted_shades, shades);
  }

  QdToken mode;
  bool quantize;
  int32_t num_colours;
  float gamma;
  bool dither, greyscale, enabled;
  int32_t shades[3];
  // Null means that the list named no file, and commit() then keeps the name that the driver has.
  const char *file_name = nullptr;
  bool has_options = false;
};

// Stops at the marker without consuming it. This group therefore needs no end_group() in
// parse_group(); at_end() passes the separator before the next group.
bool parse_quantize(Args &args, Settings &settings) {
  while (!Args::is_marker(args.peek())) {
    const QdToken keyword = check_token(args.caller(), args.next());
    if (!keyword) return false;
    args.set_keyword(keyword);
    if (keyword == qk_enabled) {
      if (!args.parse_onoff(settings.quantize)) return false;
    } else if (keyword == qk_numcolors) {
      if (!args.parse_long(settings.num_colours)) return false;
    } else {
      return args.skip_bad_token();
    }
  }
  return true;
}

bool parse_shades(Args &args, Settings &settings) {
  const int32_t *shades;
  if (!args.parse_long_array(3, false, shades)) return false;
  const auto automatic = [](int32_t n) { return n < 0; };
  const auto enough = [](int32_t n) { return n >= 2; };
  // The three numbers must be all negative or all at least 2. So -1,-1,-1 and 6,6,5 are taken,
  // while -1,6,6 and 1,6,6 are reported. The old shades then stay, but the result is still true
  // and the rest of the list is applied.
  if (std::all_of(shades, shades + 3, automatic) || std::all_of(shades, shades + 3, enough)) {
    std::copy_n(shades, 3, settings.shades);
  } else {
    report(Severity::error, "ERR_OD_BADSHADES", args.caller());
  }
  return true;
}

bool parse_gamma(Args &args, Settings &settings) {
  float gamma;
  if (!args.parse_float(gamma)) return false;
  // A gamma below 1, such as 0.5, is reported and the old one kept, without failing the command.
  if (gamma >= 1) {
    settings.gamma = gamma;
  } else {
    report(Severity::error, "ERR_OD_BADGAMMA", args.caller(), gamma);
  }
  return true;
}

bool parse_options(Args &args, OutputDriver &driver, Settings &settings) {
  const char *text;
  if (!args.parse_pointer(text)) return false;
  // The options go into the driver's own list at once and not through Settings. The flag only
  // tells commit() to hand that list to a driver that is already open.
  driver.update_options(text);
  return settings.has_options = true;
}

bool parse_group(Args &args, QdToken keyword, OutputDriver &driver, Settings &settings) {
  // A type this late would replace the record from which the settings were read, so it ends the
  // command.
  if (is_type(keyword)) {
    report(Severity::error, "ERR_NFU_FIRST", args.caller());
    return false;
  }
  switch (keyword_of(keyword)) {
    case kw_displaygamma:
      return parse_gamma(args, settings) && args.end_group();
    case kw_dither:
      return args.parse_enabled(settings.dither) && args.end_group();
    case kw_enabled:
      return args.parse_onoff(settings.enabled) && args.end_group();
    case kw_filename:
      return args.parse_filename(false, settings.file_name) && args.end_group();
    case kw_grayscale:
      return args.parse_enabled(settings.greyscale) && args.end_group();
    case kw_imagequantize:
      return parse_quantize(args, settings);
    case kw_mode:
      return parse_pixel_mode(args, settings.mode) && args.end_group();
    case kw_optionstring:
      return parse_options(args, driver, settings) && args.end_group();
    case kw_rgbshades:
      return parse_shades(args, settings) && args.end_group();
    default:
      return args.skip_bad_token();
  }
}

void set_file_name(OutputDriver &driver, const char *name) {
  driver.set_filename(name);
  g_scene->opt.device_file_name = name;
}

void commit(const char *caller, OutputDriver &driver, const Settings &settings) {
  const CurrentDriverKeeper keeper;
  QvOutputDriver &record = driver.record;
  record.mode = settings.mode;
  record.imagequantize = settings.quantize;
  // The record holds a shorter integer than the command accepts, so the number is limited before
  // the cast: 70000 becomes 32767 where a bare cast would wrap round. Negative numbers survive,
  // and they leave the choice to the device.
  record.numcolors = static_cast<QdShort>(std::clamp(settings.num_colours, INT16_MIN, INT16_MAX));
  record.colormap.dither = settings.dither;
  record.greyscale = settings.greyscale;
  std::ranges::copy(settings.shades, record.colormap.wanted_shades);
  record.enabled = settings.enabled;

  const QvGenericColormap &map = record.colormap;
  // The gamma is stored before the palette is sent again, because a setcolormap callback may read
  // it from the record, as FileDriver::set_palette() does. A refusal by the driver is reported,
  // and the remaining settings still go through.
  if (settings.gamma != record.display_gamma) {
    record.display_gamma = settings.gamma;
    if (record.opened && map.palette && record.colour_count > 0 &&
        !call_driver(driver, record.setcolormap, map.palette_count, map.palette_first,
                     map.palette)) {
      report_driver(Severity::error, "OUTERR_OD_CMAP", caller, driver);
    }
  }
  // A driver of type file does not leave here without a name: if neither the list nor the record
  // has one, the lack is reported and a placeholder set.
  if (settings.file_name) {
    set_file_name(driver, settings.file_name);
  } else if (record.type == qk_file && !record.filename) {
    report_driver(Severity::error, "ERR_OD_NO_FN", caller, driver);
    set_file_name(driver, "filename.bad");
  }
  // A driver that is not open gets no call; its options just stay in the record.
  if (settings.has_options && record.opened &&
      !call_driver(driver, record.setoptions, &record.options)) {
    report_driver(Severity::error, "OUTERR_OD_SETOPTIONS", caller, driver);
  }
  // An image file keeps the palette that it began with.
  if (record.opened && record.colour_count > 0 && !driver.file_driver) {
    // setup_generic_colormap() hands its palette to the driver's setcolormap without passing
    // through call_driver() here, so the current driver is set by hand. It runs after the record
    // is updated because shades, dithering and number of colours may have changed. Its result can
    // be dropped, as it reports its own failures.
    g_render_state.current_driver = &record;
    setup_generic_colormap(driver);
  }
}

bool apply_groups(Args &args, OutputDriver &driver, bool is_new) {
  QdToken keyword = args.next_group();
  if (!keyword) return false;
  if (is_type(keyword)) {
    const Next next = apply_type(args, driver, keyword);
    // A list with nothing but a type is complete at this point, with no settings to commit.
    if (next != Next::group) return next == Next::end;
    keyword = nullptr;
  } else if (is_new) {
    report(Severity::error, "ERR_OD_NODRVINF", args.caller(), driver.name);
    return false;
  }
  Settings settings(driver.record);
  // A first keyword that is not a type has already been taken from the list, so it is handled
  // before at_end() is asked. Null makes the loop fetch the next one.
  while (keyword || !at_end(args)) {
    if (!keyword) keyword = args.next_group();
    if (!keyword || !parse_group(args, keyword, driver, settings)) return false;
    keyword = nullptr;
  }
  // A failing group returns from the loop, so nothing gathered in Settings reaches the record
  // unless the whole list could be read.
  commit(args.caller(), driver, settings);
  return true;
}

// --- inquiry and listing -------------------------------------------------------------------------

bool inquire_quantize(Args &args, const QvOutputDriver &record) {
  while (!Args::is_marker(args.peek())) {
    const QdToken keyword = check_token(args.caller(), args.next());
    if (!keyword) return false;
    args.set_keyword(keyword);
    if (keyword == qk_enabled) {
      if (!args.answer<QdToken>(record.imagequantize ? qk_on : qk_off)) return false;
    } else if (keyword == qk_numcolors) {
      if (!args.answer<QdInt>(record.numcolors)) return false;
    } else {
      return args.skip_bad_token();
    }
  }
  return true;
}

// Writes the red, green and blue shades in one go, so the caller's pointer must lead to an array
// with room for three.
bool answer_shades(Args &args, const QvOutputDriver &record) {
  QdInt *out = args.next_output_pointer<QdInt>();
  if (!out) return false;
  std::ranges::copy(record.colormap.wanted_shades, out);
  return true;
}

bool answer_group(Args &args, QdToken keyword, const QvOutputDriver &record) {
  switch (keyword_of(keyword)) {
    case kw_displaygamma:
      return args.answer(record.display_gamma) && args.end_group();
    case kw_dither:
      return args.inquire_enabled(record.colormap.dither) && args.end_group();
    case kw_enabled:
      return args.answer<QdToken>(record.enabled ? qk_on : qk_off) && args.end_group();
    case kw_filename:
      return args.answer(record.filename) && args.end_group();
    case kw_grayscale:
      return args.inquire_enabled(record.greyscale) && args.end_group();
    case kw_imagequantize:
      return inquire_quantize(args, record);
    case kw_mode:
      return args.answer(record.mode) && args.end_group();
    case kw_rgbshades:
      return answer_shades(args, record) && args.end_group();
    case kw_optionstring:
      // Gives the address of the list inside the driver, not a copy. It holds only as long as the
      // driver does, and later option changes show through it.
      return args.answer<const QvOdOptionList *>(&record.options) && args.end_group();
    default:
      return args.skip_bad_token();
  }
}

void print_output_driver(const OutputDriver &driver) {
  const QvOutputDriver &record = driver.record;
  print_text("\tHandle name \"%s\", device description \"%s\":\n", driver.name.c_str(),
             record.description ? record.description : "");
  print_text("\t\tEnable flag is %s.\n", on_off(record.enabled));
  print_text("\t\tThis is a '%s' type output driver.\n", record.type);
  if (record.type == qk_file) {
    print_text("\t\tThe file format type is '%s'.\n", record.format);
  }
  if (record.filename) {
    print_text("\t\tThe filename associated with this driver is '%s'.\n", record.filename);
  } else {
    print_text("\t\tThere is currently no filename associated with this driver.\n");
  }
  print_text("\t\tThe pixel mode is '%s'.\n", record.mode);
  if (!record.imagequantize) {
    print_text("\t\tImage quantization is not enabled.\n");
  } else {
    print_text("\t\tImage quantization is enabled.\n");
    if (record.numcolors < 0) {
      print_text("\t\t\tNumber of colors is determined by the device driver.\n");
    } else {
      print_text("\t\t\tNumber of colors to quantize to is %d.\n", record.numcolors);
    }
  }
  print_text("\t\tDisplay gamma is %g.\n", record.display_gamma);
  print_text("\t\tDithering is %s.\n", on_off(record.colormap.dither));
  print_text("\t\tGrayscale output is %s.\n", on_off(record.greyscale));
  const QdInt *shades = record.colormap.wanted_shades;
  print_text("\t\tNumber of desired red,green & blue shades for colormap are %d,%d,%d.\n",
             shades[0], shades[1], shades[2]);
  if (record.options.count == 0) {
    print_text("\t\tThere are no options currently associated with this driver.\n");
    return;
  }
  print_text("\t\tCurrent options associated with this driver:\n");
  for (int i = 0; i < record.options.count; ++i) {
    print_text("\t\t\t\"%s\" = \"%s\"\n", record.options.names[i], record.options.values[i]);
  }
}

}  // namespace

bool configure_output_driver(const char *name, Args &args) {
  // An empty list succeeds before the name is even checked, so it creates no driver.
  if (args.peek() == CMDEND) return true;
  if (!check_handle_name(args.caller(), name)) return false;
  NamedList<OutputDriver> &drivers = g_scene->output_drivers;
  OutputDriver *driver = drivers.find(name);
  const bool is_new = !driver;
  // The driver is added before its groups are read because a file type leads back into this
  // function with the same name. The inner call finds the driver, takes it for an old one and does
  // not remove it on failure. Removal is left to this outer call, which still uses the pointer.
  if (is_new) driver = &drivers.add(name);
  if (apply_groups(args, *driver, is_new)) return true;
  if (is_new) {
    report(Severity::warning, "OUTERR_OD_DEL", args.caller(), name);
    drivers.remove(*driver);
  } else {
    report(Severity::warning, "OUTERR_OD_STATE", args.caller(), name);
  }
  return false;
}

void inquire_output_driver(const char *name, Args &args) {
  if (!check_handle_name(args.caller(), name)) return;
  const OutputDriver *driver = g_scene->output_drivers.find(name);
  if (!driver) {
    report(Severity::error, "ERR_FIND_OUTPUT_DRIVER", args.caller(), name);
    return;
  }
  const QvOutputDriver &record = driver->record;
  // Type and description come first and have no keyword, so the caller must always pass pointers
  // for these two ahead of the groups.
  if (!args.answer(record.type) || !args.answer(record.description)) return;
  while (QdToken keyword = args.next_group()) {
    if (!answer_group(args, keyword, record)) return;
  }
}

void delete_output_driver(const char *name) {
  if (!check_handle_name("QV_Delete_OutputDriver()", name)) return;
  OutputDriver *driver = find_output_driver(name);
  if (driver) g_scene->output_drivers.remove(*driver);
}

void list_output_drivers(const char *name) {
  const NamedList<OutputDriver> &drivers = g_scene->output_drivers;
  if (drivers.empty()) {
    print_text("\nNo output drivers defined\n");
    return;
  }
  if (name) {
    // A name that is not in the list prints nothing.
    if (const OutputDriver *driver = drivers.find(name)) print_output_driver(*driver);
    return;
  }
  print_text("\nCurrently defined output drivers:\n\n");
  bool first = true;
  for (const OutputDriver &driver : drivers) {
    // Puts an empty line between drivers but not before the first.
    if (!std::exchange(first, false)) print_text("\n");
    print_output_driver(driver);
  }
}

}  // namespace qv

// The result is dropped because the C function returns nothing; a caller learns of a failure from
// the reports alone.
void Qv_Output_Driver(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Output_Driver()", name);
  qv::api_entry_check(args.caller());
  qv::configure_output_driver(name, args);
}

// Answers are written one by one through the pointers in the list. After a failure those not yet
// reached stay unwritten.
void Qv_Inquire_Output_Driver(const char *name, ...) {
  COMMAND_ARGS(args, "Qv_Inquire_Output_Driver()", name);
  qv::api_entry_check(args.caller());
  qv::inquire_output_driver(name, args);
}
