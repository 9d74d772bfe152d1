/*
 * Writes polygons as indented text inside one object, which the header opens and the trailer ends;
 * so the header comes first, then the records, then the trailer. A record is put together in
 * memory by RecordText and goes to the file in a single write. Two vertices make a line, other
 * counts a block that lists the vertices with their attributes.
 */
#include "image/polyfile.h"

#include <charconv>
#include <initializer_list>
#include <string>

namespace qv {
namespace {

/// A record of the file. Numbers do not depend on the locale.
class RecordText {
 public:
  RecordText &operator<<(const char *text) {
    text_ += text;
    return *this;
  }
  /// "0.5 1 0"
  RecordText &numbers(std::initializer_list<float> numbers) {
    add_numbers(numbers, " ");
    return *this;
  }
  /// "(0.5, 1, 0)"
  RecordText &operator<<(const QvPoint &point) {
    text_ += '(';
    add_numbers({point.x, point.y, point.z}, ", ");
    text_ += ')';
    return *this;
  }
  RecordText &operator<<(const QvRgba &colour) {
    text_ += "colour ";
    return numbers({colour.r, colour.g, colour.b, colour.a});
  }

  /// A failure is told when the file is closed.
  void write(FILE *file) const { std::fwrite(text_.data(), 1, text_.size(), file); }

 private:
  void add_numbers(std::initializer_list<float> numbers, const char *separator) {
    // Empty for the first number, so the separator stands only between numbers.
    const char *before = "";
    for (const float number : numbers) {
      char digits[32];
      // Six significant digits: 0.5 gives "0.5", 1 gives "1" and 1234567 gives "1.23457e+06". The
      // longest such text is far shorter than the buffer. No null is written, so the text is
      // appended up to `end`.
      const auto [end, error] =
          std::to_chars(digits, std::end(digits), number, std::chars_format::general, 6);
      text_ += before;
      text_.append(digits, end);
      before = separator;
    }
  }

  std::string text_;
};

// Attributes come before the vertex they belong to. Colours and normals are bounded by their own
// counts: with num_colours at 1, only the first vertex gets a colour line. Texture places and
// tangents have just a flag, so their arrays must reach as far as the vertices.
void add_vertex(const QvPipePoly &polygon, int i, RecordText &text) {
  if (i < polygon.num_colours) text << "\t\t" << polygon.colours[i] << "\n";
  if (i < polygon.num_normals) text << "\t\tnormal " << polygon.normals[i] << "\n";
  if (polygon.has_uv) {
    const QdVector &place = polygon.texcoords[i];
    (text << "\t\ttexture ").numbers({place.x, place.y}) << "\n";
  }
  if (polygon.has_tangents) {
    const QvPoint &u = polygon.tangents_u[i], &v = polygon.tangents_v[i];
    (text << "\t\ttangents ").numbers({u.x, u.y, u.z}) << "  ";
    text.numbers({v.x, v.y, v.z}) << "\n";
  }
  text << "\t\tvertex " << polygon.vertices[i] << "\n";
}

}  // namespace

void write_polygon_file_header(FILE *file) {
  std::fputs("# Polygons of a Quivex scene, in world coordinates\n\ndefine object quivex_obj\n",
             file);
}

void write_polygon_file_record(FILE *file, const QvPipePoly &polygon) {
  RecordText text;
  if (polygon.num_vertices == 2) {
    // A line has room for one colour, so the first stands for both ends; normals, texture places
    // and tangents are left out.
    if (polygon.num_colours > 0) text << "\t" << polygon.colours[0] << "\n";
    text << "\tline " << polygon.vertices[0] << " " << polygon.vertices[1] << "\n";
  } else {
    text << "\tpolygon\n";
    for (int i = 0; i < polygon.num_vertices; ++i) add_vertex(polygon, i, text);
    text << "\tend\n";
  }
  text.write(file);
}

void write_polygon_file_trailer(FILE *file) {
  std::fputs("end\n", file);
}

}  // namespace qv
