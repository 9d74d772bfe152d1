/*
 * Ties each render level to a set of capability flags and a function that makes its RenderMethod.
 * find_method looks a row up by its code, and the rest of the renderer asks the row's flags
 * instead of comparing codes. Levels that project nothing themselves share one method, which puts
 * out empty rows when it is finished.
 */
#include "render/methods.h"

#include <algorithm>

#include "render/pass.h"

namespace qv {
namespace {

/// Rows of background: all that remains of methods whose work is done elsewhere.
class BackgroundOnly : public RenderMethod {
 public:
  using RenderMethod::RenderMethod;
  void polygon(const ScreenPolygon &) override {}
  void finish() override {
    const int bottom = pass_.size.bottom;
    // Rows go from the highest down. The first number counts within the image, the second adds its
    // bottom edge: with height 100 and bottom 20 the first call gets 99 and 119.
    for (int row = pass_.size.height - 1; row >= 0; --row) {
      pass_.put_out(row, row + bottom, nullptr);
    }
  }
};

std::unique_ptr<RenderMethod> make_background_only(RenderPass &pass) {
  return std::make_unique<BackgroundOnly>(pass);
}

using T = MethodTraits;
// The sets build on each other: this one is 0x07, kShadesPixels adds has_lights for 0x107, and
// kFillsConvex comes to 0x3a7. A flag added here reaches all rows that use any of the three.
constexpr unsigned kShades = T::vertex_attributes | T::takes_lit_colours | T::textures;
constexpr unsigned kShadesPixels = kShades | T::has_lights;

constexpr unsigned kFillsConvex =
    kShadesPixels | T::polls_each_polygon | T::lights_vertices | T::fills_convex;

constexpr MethodTraits kMethods[] = {
    {tok::ZBUFFER, kFillsConvex, make_zbuffer},
    {tok::PAINTERS, kFillsConvex, make_painter},
    {tok::ZSCANLINE, kShadesPixels | T::scans_rows, make_zscanline},
    {tok::HIDDENRAS, T::scans_rows, make_hidden_lines},
    {tok::SHADOWMAP, T::textures | T::scans_rows, make_shadow_depths},
    {tok::WIREFRAME, T::draws_lines, make_wireframe},
    {tok::CUSTOM, kShades, nullptr},
    {tok::IRISPIPE, T::vertex_attributes | T::background_only | T::has_lights,
     make_background_only},
    {tok::RAYTRACE, kShades | T::scans_rows | T::background_only, make_background_only},
};

}  // namespace

// The result points into the constant table, so it stays valid and is not to be freed.
const MethodTraits *find_method(Code code) {
  const auto found = std::ranges::find(kMethods, code, &MethodTraits::code);
  return found == std::end(kMethods) ? nullptr : &*found;
}

}  // namespace qv
