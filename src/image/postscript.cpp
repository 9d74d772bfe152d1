/*
 * Writes a wireframe as a one-page PostScript file: the prologue with header comments and a copied
 * file of operators, then dashes and paths, then the trailer with a second copied file. The paths
 * rely on the operators from the prologue, so that must be written first. Bounding box and scale
 * both come from PagePart, which keeps the stated box and the drawn image in step.
 */
#include "image/postscript.h"

#include <charconv>
#include <cmath>
#include <ctime>
#include <string>

#include "core/environment.h"
#include "core/files.h"
#include "core/report.h"

namespace qv {
namespace {

constexpr float kPointsPerInch = 72;
/// Dash lengths count pixels of an image that is this wide.
constexpr float kDashUnits = 540;

/// A number in plain digits, whatever the host's locale.
std::string number(float value, int decimals) {
  // The largest float has 39 digits before the point; with a sign, the point and six decimals that
  // makes 47 characters, so the conversion fits.
  char text[64];
  const auto end =
      std::to_chars(text, text + sizeof text, value, std::chars_format::fixed, decimals);
  return {text, end.ptr};
}

std::string creation_date() {
  const std::time_t now = std::time(nullptr);
  std::tm local = {};
  // asctime_r() needs 26 bytes and ends its text with a newline. The header's format has none
  // after the date, so this newline keeps the next comment on its own line when the time can't be
  // converted.
  char text[26] = "\n";
  if (localtime_r(&now, &local)) asctime_r(&local, text);
  return text;
}

/// Copies a file of the library's data. False after a report.
bool copy_runtime_file(FILE *to, const char *variable, const char *default_name, const char *caller,
                       const char *what) {
  const std::string name = environment_value(variable).value_or(default_name);
  const File file = open_file(name, "r", false, "QX_SEARCHPATH_RUNTIME");
  std::vector<unsigned char> bytes;
  // The file is read whole before anything is written, so a failed read leaves no half copy in the
  // output.
  if (!file || !read_whole_file(file.get(), bytes)) {
    report(Severity::fatal, "ERR_FILE_OPEN_READ", caller, what, name);
    return false;
  }
  std::fwrite(bytes.data(), 1, bytes.size(), to);
  return true;
}

/// The parts of the page box that an image of this form fills.
struct PagePart {
  float width = 1, height = 1;

  PagePart(const ImageSize &image, float page_form) {
    // Compares width to height, as displayed, with the page box. An image of 640 x 480 with square
    // pixels has form 1.333 against 0.75 for the page: it keeps the full width and takes 0.75 /
    // 1.333 = 0.5625 of the height.
    const float form =
        image.pixel_aspect * static_cast<float>(image.width) / static_cast<float>(image.height);
    (form > page_form ? height = page_form / form : width = form / page_form);
  }
};

}  // namespace

void write_postscript_prologue(FILE *file, const char *file_name, const ImageSize &image) {
  constexpr float x0 = 0.5f, y0 = 0.5f, x1 = 8.0f, y1 = 10.5f;  // the page box in inches
  const PagePart part(image, (x1 - x0) / (y1 - y0));
  const auto points = [](float inches) {
    // Rounds up, so that the box does not cut off the image's far edges. For 640 x 480 the top is
    // at 0.5 + 10 * 0.5625 = 6.125 inches, or 441 points.
    return static_cast<int>(std::ceil(inches * kPointsPerInch));
  };
  std::fprintf(file,
               "%%!PS-Adobe-2.0 EPSF-2.0\n"
               "%%%%Filename: %s (The Quivex Rendering Library)\n"
               "%%%%CreationDate: %s"
               "%%%%Pages: 1\n"
               "%%%%DocumentFonts: (At end)\n"
               "%%%%BoundingBox: %d %d %d %d\n"
               "%%%%EndComments\n\n",
               file_name, creation_date().c_str(), points(x0), points(y0),
               points(x0 + (x1 - x0) * part.width), points(y0 + (y1 - y0) * part.height));
  if (!copy_runtime_file(file, "QX_PS_PROLOGUE_FILE", "qzps.pro", "WritePrologue()",
                         "Postscript prologue")) {
    return;
  }
  std::fputs("%%EndProlog\n", file);
  // Must follow the copied prologue, whose mapping fills the whole page box; this shrinks the one
  // direction that the image does not fill.
  if (part.width < 1 || part.height < 1) {
    std::fprintf(file, "%s %s scale\n", number(part.width, 6).c_str(),
                 number(part.height, 6).c_str());
  }
}

void write_postscript_dash(FILE *file, int pixels_per_dash) {
  // Dash and gap are equally long: 5 pixels give 5 / 540, written as 0.009259.
  const std::string dash = number(static_cast<float>(pixels_per_dash) / kDashUnits, 6);
  std::fprintf(file, "[%s %s] 0 setdash\n", dash.c_str(), dash.c_str());
}

void write_postscript_path(FILE *file, std::span<const QvPoint> points, bool closed) {
  std::string path = "n\n";
  // The first point moves and the later ones draw lines. Without points the path is just "n" and
  // "s".
  char command = 'm';
  for (const QvPoint &p : points) {
    path += number(p.x, 4) + ' ' + number(p.y, 4) + ' ' + command + '\n';
    command = 'l';
  }
  path += closed ? "c s\n" : "s\n";
  std::fwrite(path.data(), 1, path.size(), file);
}

void write_postscript_trailer(FILE *file) {
  // The newline in front makes sure that the comment starts a line, whatever was written before.
  std::fputs("\n%%Trailer\n", file);
  if (!copy_runtime_file(file, "QX_PS_TRAILER_FILE", "qzps.tra", "WriteTrailer()",
                         "Postscript trailer")) {
    return;
  }
  // Supplies the font list that the header put off with "(At end)".
  std::fputs("%%DocumentFonts: None\n", file);
}

}  // namespace qv
