// A scene must look the same whatever its units are, and turned round in a mirror.
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "screen.h"

namespace {

constexpr int kSize = 160;

/// Lengths stand behind an @.
constexpr char kModel[] = R"(
  surface clay (colour = (0.9, 0.6, 0.4), shadingcoeffs (diffuse = 0.8, specular = 0.5));
  surface wires (colour = (0.3, 0.7, 0.9), rendermodel (polywire (enabled = on, linewidth = @0.03,
    mininteriorarea = 0)));
  define object things {
    surface = clay;
    sphere (radius = @1, centervertex = (@-1.6, @1.2, 0), usubdiv = 100, vsubdiv = 60);
    box (width = @1.4, height = @1.2, length = @1.4, centervertex = (@1.6, @1.3, @-0.5));
    cylinder (basevertex = (@0.2, @-1.7, @-1), length = @1.4, baseradius = @0.9, apexradius = @0.7,
      subdiv = 8);
    disc (centervertex = (@-1.9, @-1.2, 0), upaxis = zaxis, innerradius = @0.5, outerradius = @0.9);
    indexedpolygons (numpolygons = 4, numindices = 12, numvertices = 5, calcnormals (enabled = on,
      angle = 80), vertices = ((@1.4, @-1.8, @0.5), (@2.4, @-1.6, 0), (@2.3, @-0.7, @0.4),
      (@1.5, @-0.6, 0), (@1.9, @-1.2, @-0.8)),
      indices = (3, (2, 1, 5), 3, (3, 2, 5), 3, (4, 3, 5), 3, (1, 4, 5)));
    surface = wires;
    box (width = @0.5, height = @0.5, length = @0.5, centervertex = (@0, @0.3, @1));
  }
  add instance (all_things, things);
  attach (childinstance = all_things);
  light defaultambient (intensity = 0.5);
  light sun (model = direction, shinedir = (@-0.3, @0.4, @1), intensity = 0.5);
  light lamp (shinefrom = (@2.5, @1, @3), shineat = (@0, @0, @0), distance = @2.5, decay = 1);
  light torch (model = spot, shinefrom = (@-3, @-4, @6), shineat = (@-1, @-1, @0), distance = @7,
    cutoff = 12, delta = 4);
)";

/// Lengths in the world.
constexpr char kCamera[] = R"(
  camera view (lookfrom = (0, @0.5, @9), lookat = (0, 0, 0), focaldistance = @9,
    window = (@6, @6), clipping = (@1, @50), active);
)";

std::string with_lengths(const char *text, double unit) {
  std::string out;
  while (*text) {
    if (*text != '@') {
      out += *text++;
      continue;
    }
    char *end;
    const double length = std::strtod(text + 1, &end);
    char number[32];
    std::snprintf(number, sizeof number, "%.9g", length * unit);
    out += number;
    text = end;
  }
  return out;
}

class ScaleTest : public LibraryTest {
 protected:
  /// The model in its own units, under a scale.
  const Picture &render(QdToken method, const char *options, double unit, double scale,
                        bool mirrored) {
    // Each picture starts from a newly initialized library. The old screen goes before the reset,
    // and the new one is made when the library and its error handler are in place again.
    screen_.reset();
    Qv_Reset();
    Qv_Initialize(QUIVEX_TEST_HOME, folder().c_str());
    install_test_handler();
    screen_.emplace(kSize, kSize);
    char moves[200];
    // Model and lights get the same scale, mirrored in x or not, so that the light falls on the
    // same sides.
    std::snprintf(moves, sizeof moves,
                  "scale (instance = all_things, (%g, %g, %g)); scale (light = all, (%g, %g, %g));",
                  mirrored ? -scale : scale, scale, scale, mirrored ? -scale : scale, scale, scale);
    // The model is written in its own unit and then scaled, while the camera stands in the world
    // and takes the product: 0.001 and 1000 leave it at 1. The options come last so that they can
    // change the camera defined just before.
    run_script(with_lengths(kModel, unit) + moves + with_lengths(kCamera, unit * scale) + options);
    const Picture &picture = screen_->render(method);
    for (const Reported &report : take_reports()) EXPECT_LT(report.severity, 4) << report.message;
    return picture;
  }

  std::optional<Screen> screen_;
};

TEST_F(ScaleTest, AModelLooksTheSameInAnyUnits) {
  const struct {
    double unit, scale;
    bool mirrored;
  } kCases[] = {{1, 1, true},        {1, 0.001, false}, {1, 1e6, false},     {0.001, 1, false},
                {0.001, 1000, true}, {1e6, 1, false},   {1000, 0.001, false}};
  for (const QdToken method : {qk_zscanline, qk_zbuffer, qk_painters, qk_hiddenras}) {
    for (const char *options : {"", "option (culling = back);", "option (culling = front);",
                                "option (shading = gouraud);", "option (shading = flat);",
                                "camera view (projection = orthographic);"}) {
      // A copy, because the next render destroys the screen that holds the picture.
      const Picture wanted = render(method, options, 1, 1, false);
      for (const auto &c : kCases) {
        const Picture &picture = render(method, options, c.unit, c.scale, c.mirrored);
        int different = 0;
        for (int y = 0; y < kSize; ++y) {
          // The outermost columns are left out, as they lack a neighbour on one side.
          for (int x = 1; x < kSize - 1; ++x) {
            // The methods do not all sample a pixel in its middle.
            float least = 1;
            for (int near = x - 1; near <= x + 1; ++near) {
              // In a mirrored picture column 0 is compared with column 159. The best match among
              // three neighbours counts, so an edge may move by one column.
              const QvRgba &seen = picture.at(c.mirrored ? kSize - 1 - near : near, y);
              least = std::min(least, difference(seen, wanted.at(x, y)));
            }
            different += least > 0.05f;
          }
        }
        // The limit is 25600 / 250 = 102 pixels, about 0.4 percent of the picture.
        EXPECT_LT(different, kSize * kSize / 250)
            << method << ' ' << options << " unit " << c.unit << " scale " << c.scale;
      }
    }
  }
}

}  // namespace
