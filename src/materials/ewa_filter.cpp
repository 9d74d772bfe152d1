/*
 * Turns the screen footprint of each texture sample into an ellipse of texels and averages the
 * texels inside it by a table of weights. change_ewa_filter fills the shared settings, and the
 * constructor of EwaFilter takes its radius and weight table from them, so a filter that already
 * exists keeps what it was built with. For each active lane, filter builds the ellipse, may move
 * it to a smaller level of the pyramid, and lets weighted_mean go through its rows, whose texels
 * add_texels sums in lanes. Lanes that can't be filtered this way stay unset in the done mask.
 */
#include "materials/ewa_filter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/colour.h"
#include "core/output.h"
#include "core/report.h"
#include "materials/textures.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr double kPi = std::numbers::pi;
constexpr int kWeights = 5000;

// For the kernels without a window, half the support is where the formula in kernel_at reaches
// zero: 0.5 for the box, 1 for the tent, 2 for the cubics. Sinc, Bessel and Gaussian have no such
// end, so their support is only where they are cut off.
constexpr EwaKernel kKernels[] = {
    {tok::BOX, "Box", false, 1, {}},
    {tok::TENT, "Tent (triangle)", false, 2, {}},
    {tok::QUADRATIC, "Quadratic B-Spline", false, 3, {}},
    {tok::CUBIC, "Cubic B-Spline", false, 4, {}},
    {tok::CATROM, "Catmull-Rom spline", false, 4, {}},
    {tok::SINC, "Sinc", true, 8, {1}},
    {tok::BESSEL, "Bessel", true, 6.4766f, {1}},
    {tok::GAUSSIAN, "Gaussian", true, 3, {0.5f}},
    {tok::MITCHELL, "Mitchell", false, 4, {1 / 3.0f, 1 / 3.0f}},
};
// Indexed by the value of EwaWindow, so the order must match that enum. The length is also the
// upper limit for the window number in change_ewa_filter.
constexpr const char *kWindowNames[] = {"",         "Bartlett", "Hanning", "Hamming",
                                        "Blackman", "Kaiser",   "Lanczos"};

// Null for a code that has no row in the table; change_ewa_filter then puts the box in its place.
const EwaKernel *find_kernel(Code code) {
  const auto found = std::ranges::find(kKernels, code, &EwaKernel::code);
  return found != std::end(kKernels) ? found : nullptr;
}

EwaSettings g_settings;

// --- weights -------------------------------------------------------------------------------------

/// The modified Bessel function of order 0.
double bessel_i0(double y) {
  // Sums the series of t^k / (k!)^2 with t = y^2 / 4. Each term follows from the one before by a
  // factor t / k^2, and the sum ends once a term no longer exceeds 1e-7.
  const double t = y * y / 4;
  double sum = 1, term = t;
  for (int k = 2; term > 1e-7; ++k) {
    sum += term;
    term *= t / (k * k);
  }
  return sum;
}

/// `x` is the distance from the middle, 1 on the kernel's edge.
double window_at(const EwaSettings &s, double x) {
  using enum EwaWindow;
  switch (s.window) {
    case none:
      return 1;
    case bartlett:
      return 1 - x;
    case hanning:
      return 0.5 + 0.5 * std::cos(kPi * x);
    case hamming:
      return 0.54 + 0.46 * std::cos(kPi * x);
    case blackman:
      return 0.42 + 0.5 * std::cos(kPi * x) + 0.08 * std::cos(2 * kPi * x);
    case kaiser:
      // Dividing by the value at alpha makes the window 1 in the middle. The max keeps rounding
      // near the edge from giving the root a negative argument.
      return bessel_i0(s.kaiser_alpha * std::sqrt(std::max(1 - x * x, 0.0))) /
             bessel_i0(s.kaiser_alpha);
    case lanczos:
      return x == 0 ? 1 : std::sin(kPi * x) / (kPi * x);
  }
  return 0;
}

/// The two pieces of a cubic kernel, up to 1 and up to 2.
double cubic_piece(double x, const double (&inner)[4], const double (&outer)[4]) {
  // The coefficients are in rising order of power, and the polynomial is evaluated from the
  // highest down.
  if (x >= 2) return 0;
  const double(&c)[4] = x < 1 ? inner : outer;
  return ((c[3] * x + c[2]) * x + c[1]) * x + c[0];
}

// The cubic family with parameters b and c: (1, 0) gives the B-spline, with 2/3 in the middle, and
// (0, 0.5) gives Catmull-Rom, which is 1 in the middle and 0 at distance 1.
double mitchell(double x, double b, double c) {
  return cubic_piece(x, {1 - b / 3, 0, -3 + 2 * b + c, 2 - 1.5 * b - c},
                     {(4 * b + 12 * c) / 3, -2 * b - 8 * c, b + 5 * c, -b / 6 - c});
}

/// `d` is the distance in pixels, `x` the same for a kernel that is stretched to its support.
double kernel_at(const EwaSettings &s, double d, double x) {
  // The piecewise kernels read x and so widen with the support. Sinc, Bessel and Gaussian read d:
  // a larger support shows more of the same curve without stretching it.
  switch (s.kernel->code) {
    case tok::BOX:
      return x < 0.5 ? 1 : 0;
    case tok::TENT:
      return std::max(1 - x, 0.0);
    case tok::QUADRATIC:
      return x < 0.5 ? 0.75 - x * x : x < 1.5 ? 0.5 * (x - 1.5) * (x - 1.5) : 0;
    case tok::CUBIC:
      return mitchell(x, 1, 0);
    case tok::CATROM:
      return mitchell(x, 0, 0.5);
    case tok::SINC: {
      const double z = s.parameters[0] * kPi * d;
      return z == 0 ? 1 : std::sin(z) / z;
    }
    case tok::BESSEL:
      return d == 0 ? kPi / 4 : ::j1(s.parameters[0] * kPi * d) / (2 * d);
    case tok::GAUSSIAN:
      return std::exp(-d * d / (2 * s.parameters[0] * s.parameters[0]));
    default:
      return mitchell(x, s.parameters[0], s.parameters[1]);
  }
}

}  // namespace

// The support and the parameters are read through the kernel pointer, so kernel must stay declared
// before them in the struct.
EwaSettings::EwaSettings()
    : kernel(find_kernel(tok::GAUSSIAN)),
      support(kernel->support),
      parameters{kernel->parameters[0], kernel->parameters[1]} {}

const EwaSettings &ewa_settings() {
  return g_settings;
}

// Entry i stands for the squared distance i / 4999, so its distance is the square root of that.
// The filter can then look up a weight by the squared distance without a root for each texel. A
// tent with support 4 has at half the radius d = 1 but x = 0.5, and so a weight of 0.5.
std::vector<float> EwaSettings::weights() const {
  std::vector<float> result(kWeights);
  for (int i = 0; i < kWeights; ++i) {
    const double part = std::sqrt(i / (kWeights - 1.0));
    const double weight =
        kernel_at(*this, part * support / 2, part * kernel->support / 2) * window_at(*this, part);
    // A parameter such as a sigma of 0 can divide zero by zero; one such entry would otherwise
    // spoil every sum it enters.
    result[i] = std::isfinite(weight) ? static_cast<float>(weight) : 0;
  }
  return result;
}

// --- settings ------------------------------------------------------------------------------------

void change_ewa_filter(Code kernel, std::span<const float> values) {
  // The values are, in order, the support, the first parameter, the window and Kaiser's alpha; for
  // Mitchell the third is C. Sinc with 8, 1, 5, 4 has support 8, omega 1 and a Kaiser window with
  // alpha 4.
  constexpr char kCaller[] = "change_ewa_filter()";
  EwaSettings &s = g_settings;
  s.kernel = find_kernel(kernel);
  if (!s.kernel) {
    report(Severity::error, "ERR_NO_KERNEL", kCaller);
    s.kernel = &kKernels[0];
  }
  s.window = EwaWindow::none;
  // Without values the kernel's own support applies. One that is not above 0 is reported, and the
  // support set earlier stays.
  if (values.empty()) {
    s.support = s.kernel->support;
  } else if (values[0] > 0) {
    s.support = values[0];
  } else {
    report(Severity::error, "ERR_FILT_SUP_POS", kCaller);
  }
  const auto value = [&](size_t i, float fallback) {
    return i < values.size() ? values[i] : fallback;
  };
  s.parameters[0] = value(1, s.kernel->parameters[0]);
  s.parameters[1] = s.kernel->parameters[1];
  if (s.kernel->code == tok::MITCHELL) {
    s.parameters[1] = value(2, s.parameters[1]);
    // The third value was C here, so it must not be read as a window below.
    return;
  }

  const float window = value(2, 0);
  // Written as a negated range so that NaN is refused too. The cast further down cuts off
  // fractions, and after either error the window remains none.
  if (!(window > -1 && window < std::size(kWindowNames))) {
    report(Severity::error, "ERR_FILT_BAD_WIN", kCaller);
  } else if (values.size() > 2 && !s.kernel->takes_window) {
    report(Severity::error, "ERR_FILT_FIR_WIN", kCaller);
  } else {
    s.window = static_cast<EwaWindow>(window);
    if (s.window == EwaWindow::kaiser) s.kaiser_alpha = value(3, 6.5f);
  }
}

void print_filter_options() {
  const EwaSettings &s = g_settings;
  print_text("\n\tFilter options: \n\t\tEWA filter:");
  print_text("\n\t\t\tKernel = %s", s.kernel->name);
  print_text("\n\t\t\tSupport = %g pixels", s.support);
  switch (s.kernel->code) {
    case tok::SINC:
    case tok::BESSEL:
      print_text("\n\t\t\tOmega factor = %g", s.parameters[0]);
      break;
    case tok::GAUSSIAN:
      print_text("\n\t\t\tSigma = %g", s.parameters[0]);
      break;
    case tok::MITCHELL:
      print_text("\n\t\t\tB = %g, C = %g", s.parameters[0], s.parameters[1]);
      break;
    default:
      break;
  }
  if (s.window == EwaWindow::none) return;
  print_text("\n\t\t\tWindow = %s", kWindowNames[static_cast<int>(s.window)]);
  if (s.window == EwaWindow::kaiser) print_text(", Wa = %g", s.kaiser_alpha);
}

// --- filtering -----------------------------------------------------------------------------------

namespace {

/// The points a du^2 + b du dv + c dv^2 <= f around a middle, in texels.
struct Ellipse {
  // With f = ac - b^2 / 4, as filter sets it, sqrt(a) is the half height and sqrt(c) the half
  // width. For a = 4, b = 0, c = 16, f = 64 the ellipse reaches 4 texels along u and 2 along v.
  float a, b, c, f;

  /// False for a line, and for what reaches over more than some pictures of any size.
  bool has_shape() const {
    // The limit is squared because a and c are squares of half extents.
    constexpr float kLargest = 4 * kMaxTextureSide;
    return f > 1e-6f && std::max(a, c) < kLargest * kLargest;
  }
  /// As f is the determinant.
  float half_height() const { return std::sqrt(a); }
};

/// The same by its half axes.
struct EllipseAxes {
  float angle, major, minor;

  // The half axes come from the eigenvalues of the form, sum ± difference, the smaller one giving
  // the longer axis. With a = 4, b = 0, c = 16, f = 64 these are 4 and 16, so major is 4 and minor
  // 2. The lower bound avoids a division by zero when rounding eats up the smaller one.
  explicit EllipseAxes(const Ellipse &e) {
    const float sum = (e.a + e.c) / 2, difference = std::hypot(e.a - e.c, e.b) / 2;
    angle = -0.5f * std::atan2(e.b, e.a - e.c);
    major = std::sqrt(e.f / std::max(sum - difference, 1e-20f));
    minor = std::sqrt(e.f / (sum + difference));
  }
  // Here f is major^2 * minor^2, which again equals ac - b^2 / 4, so half_height holds for the
  // result.
  Ellipse ellipse() const {
    const float cosine = std::cos(angle), sine = std::sin(angle);
    const float major2 = major * major, minor2 = minor * minor;
    return {major2 * cosine * cosine + minor2 * sine * sine,
            (minor2 - major2) * std::sin(2 * angle),
            major2 * sine * sine + minor2 * cosine * cosine, major2 * minor2};
  }
};

/// A footprint on one level of the image.
struct LevelFootprint {
  int level;
  float width, height;  ///< of the picture there, in texels
  Ellipse ellipse;

  /// Goes down the pyramid until the ellipse is some texels wide.
  void descend(int lowest_level, float most_eccentric) {
    constexpr float kWidest = 7;
    EllipseAxes axes(ellipse);
    const bool too_long = most_eccentric != 0 && axes.major / axes.minor > most_eccentric;
    // Widens the short axis rather than cutting the long one: 40 by 2 with a limit of 10 becomes
    // 40 by 4. This blurs a little but allows a smaller level.
    if (too_long) axes.minor = axes.major / most_eccentric;
    const int before = level;
    // Each level down halves all lengths. A minor half axis of 20 goes to 10, 5 and 2.5, three
    // levels down, where its width of 5 is below 7.
    while (2 * axes.minor >= kWidest && level > lowest_level) {
      axes.major /= 2;
      axes.minor /= 2;
      width /= 2;
      height /= 2;
      --level;
    }
    // An ellipse that neither changed shape nor level keeps its exact coefficients.
    if (too_long || level < before) ellipse = axes.ellipse();
  }
};

bool is_near(float x) {
  return x >= -1 && x <= 2;
}

/// One axis of the picture as a layer places it.
struct PlacedAxis {
  float scale, offset, texels;

  float place(float x) const { return (x - offset) * scale; }
  /// False where texels could not be counted.
  bool is_small() const {
    // Keeps texel numbers well inside the range of int before they are cast.
    constexpr float kMost = 1e8f;
    return std::max(std::abs(place(-1)), std::abs(place(2))) * texels < kMost;
  }
  /// Texture coordinates from -1 to 2 are filtered.
  int first_texel(float x) const { return static_cast<int>(std::ceil(limited(x))); }
  int last_texel(float x) const { return static_cast<int>(std::floor(limited(x))); }

 private:
  // A negative scale swaps the two ends, hence the minmax; clamp needs them in order.
  float limited(float x) const {
    const auto [low, high] = std::minmax({place(-1) * texels, place(2) * texels});
    return std::clamp(x, low, high);
  }
};

// The remainder takes the sign of the texel: -1 in a row of 4 gives -1, which becomes 3.
int repeated(int texel, int size) {
  const int rest = texel % size;
  return rest < 0 ? rest + size : rest;
}

struct TexelSums {
  Lanes red = {}, green = {}, blue = {};
  Lanes weight = {};
};

LANE_FUNCTION float total(Lanes x) {
  return ((x[0] + x[4]) + (x[1] + x[5])) + ((x[2] + x[6]) + (x[3] + x[7]));
}

/// Adds the texels from `first` to `last` of a row; the middle of the ellipse lies at `u` and `dv`
/// above the row.
LANE_FUNCTION void add_texels(const Texel *row, int width, int first, int last, float u, float dv,
                              const Ellipse &e, const float *weights, TexelSums &sums) {
  // The last group may run past `last`; the mask drops those lanes.
  for (int i = first; i <= last; i += kLanes) {
    const Mask column = kLaneNumbers + i;
    const Lanes du = to_float(column) - u;
    const Lanes distance = (e.a * du + e.b * dv) * du + e.c * dv * dv;
    const Mask inside = (column <= last) & (distance <= e.f);
    // The ellipse is scaled so that the distance is itself an index up to kWeights - 1. Rounding
    // can make it slightly negative, and lanes outside may exceed the table, so both are brought
    // to 0.
    const Mask place = to_integer(inside ? at_least(distance, 0) : Lanes{});
    Lanes weight = {};
    Mask texels = {};
    for (int k = 0; k < kLanes && i + k <= last; ++k) {
      weight[k] = weights[place[k]];
      texels[k] = static_cast<int32_t>(row[repeated(i + k, width)]);
    }
    // Lanes outside looked up entry 0, the weight of the middle, and must not count.
    weight = inside ? weight : Lanes{};
    sums.weight += weight;
    sums.red += weight * to_float(texels & 255);
    sums.green += weight * to_float(texels >> 8 & 255);
    sums.blue += weight * to_float(texels >> 16 & 255);
  }
}

/// The mean of the texels in an ellipse; false when none of them has any weight. A texel's colour
/// is that of its middle.
LANE_FUNCTION bool weighted_mean(const TextureSampler::Level &level, const LevelFootprint &at,
                                 const PlacedAxis &columns, const PlacedAxis &rows, float u,
                                 float v, const float *weights, QvRgba &out) {
  // Brings f to 4999. With f = 64, a texel at form value 16, half the radius, gets 1249.75 and so
  // entry 1249.
  const float scale = (kWeights - 1) / at.ellipse.f;
  const Ellipse e = {at.ellipse.a * scale, at.ellipse.b * scale, at.ellipse.c * scale,
                     kWeights - 1};
  // Texel i has its middle at i + 0.5. After the shift whole numbers are middles: u = 0.5 in a
  // width of 8 gives 3.5, between texels 3 and 4.
  const float middle_u = columns.place(u) * at.width - 0.5f;
  const float middle_v = rows.place(v) * at.height - 0.5f;
  // Halving can bring a narrow picture below one texel, and repeated divides by this size.
  const int width = std::max(static_cast<int>(at.width), 1);
  const int height = std::max(static_cast<int>(at.height), 1);
  // Taken from the unscaled ellipse, since the half height is sqrt(a) only while f is the
  // determinant.
  const float half_height = at.ellipse.half_height();
  const int last_row = rows.last_texel(middle_v + half_height);

  TexelSums sums;
  for (int row = rows.first_texel(middle_v - half_height); row <= last_row; ++row) {
    const float dv = static_cast<float>(row) - middle_v;
    // The discriminant of the form as a quadratic in du. Below zero, or NaN, the row misses the
    // ellipse; otherwise the two roots bound its texels.
    const float root = e.b * e.b * dv * dv - 4 * e.a * (e.c * dv * dv - e.f);
    if (!(root >= 0)) continue;
    const float half_width = std::sqrt(root) / (2 * e.a);
    const float middle = middle_u - e.b * dv / (2 * e.a);
    add_texels(level.texels + static_cast<size_t>(repeated(row, height)) * level.edge, width,
               columns.first_texel(middle - half_width), columns.last_texel(middle + half_width),
               middle_u, dv, e, weights, sums);
  }
  const float weight = total(sums.weight);
  // Besides an ellipse that holds no texel middle, negative lobes of a kernel can bring the sum to
  // zero.
  if (weight == 0) return false;
  const float scale_out = 1 / (255 * weight);
  // Kernels with negative lobes can overshoot the range of the texels.
  out = {clamp_unit(total(sums.red) * scale_out), clamp_unit(total(sums.green) * scale_out),
         clamp_unit(total(sums.blue) * scale_out), 1};
  return true;
}

}  // namespace

EwaFilter::EwaFilter(const ImageMapping &mapping, const ImagePlacement &placement)
    : placement_(placement),
      radius_(g_settings.support / 2),
      uses_pyramid_(mapping.ewa_pyramid),
      most_eccentric_(mapping.ewa_clamp),
      weights_(g_settings.weights()) {
  const SceneOptions &options = g_scene->opt;
  // The scene's pyramid and limit replace those of the mapping only when the scene both forces
  // this filter and turns its pyramid on.
  if (options.filter_override != tok::EWA || !options.ewa_pyramid) return;
  uses_pyramid_ = true;
  most_eccentric_ = options.ewa_clamp;
}

VECTORISED void EwaFilter::filter(const TextureSampler &sampler, const TextureFootprint &footprint,
                                  const Mask &active, LaneColour &out, Mask &done) const {
  const auto edge = static_cast<float>(1 << sampler.top_level);
  const float width = edge * sampler.u_extent, height = edge * sampler.v_extent;
  // Turns derivatives of the texture coordinates into texels of the top level and stretches them
  // to the kernel's radius.
  const float per_u = width * radius_ * placement_.u_scale;
  const float per_v = height * radius_ * placement_.v_scale;
  // Keeps both half extents at no less than the radius, and no less than one texel, so that a
  // magnified picture still finds texels to weigh.
  const float least = std::max(radius_ * radius_, 1.0f);

  done = Mask{};
  for (int i = 0; i < kLanes; ++i) {
    const float u = footprint.u[i], v = footprint.v[i];
    if (!active[i] || !is_near(u) || !is_near(v)) continue;
    const float ux = footprint.u_dx[i] * per_u, uy = footprint.u_dy[i] * per_u;
    const float vx = footprint.v_dx[i] * per_v, vy = footprint.v_dy[i] * per_v;
    // For ux = 4, vy = 2 and the others 0, with a least of 1, this is a = 4, b = 0, c = 16 and
    // then f = 64.
    Ellipse e = {std::max(vx * vx + vy * vy, least), -2 * (ux * vx + uy * vy),
                 std::max(ux * ux + uy * uy, least), 0};
    e.f = e.a * e.c - e.b * e.b / 4;
    // Parallel derivatives give a line: ux = vx = 4 with the rest 0 has a = c = 16, b = -32 and f
    // = 0.
    if (!(e.f > 0)) continue;

    LevelFootprint at = {sampler.top_level, width, height, e};
    if (uses_pyramid_) at.descend(sampler.lowest_level, most_eccentric_);
    const PlacedAxis columns = {placement_.u_scale, placement_.u_offset, at.width};
    const PlacedAxis rows = {placement_.v_scale, placement_.v_offset, at.height};
    // Tested after the descent, since that changes the ellipse and the size in texels.
    if (!at.ellipse.has_shape() || !columns.is_small() || !rows.is_small()) continue;
    QvRgba colour;
    // The top level has an edge of 1 << top_level, so after that many halvings a single texel is
    // left and there is nothing to weigh.
    if (at.level == 0) {
      colour = sample_mipmap(sampler, 0, 0, 0);
    } else if (!weighted_mean(sampler.levels[at.level], at, columns, rows, u, v, weights_.data(),
                              colour)) {
      // When no texel had weight, the top level is sampled at the point itself. With wrapping,
      // 2.25 becomes 0.25 and -0.25 becomes 0.75.
      const auto part = [](float x, bool wrap) {
        if (wrap) x -= std::trunc(x);
        return x < 0 ? x + 1 : x;
      };
      colour = sample_mipmap(sampler, sampler.top_level,
                             part(columns.place(u), sampler.wrap_u) * sampler.u_extent,
                             part(rows.place(v), sampler.wrap_v) * sampler.v_extent);
    }
    // All bits set, as lane masks need.
    done[i] = -1;
    out.r[i] = colour.r;
    out.g[i] = colour.g;
    out.b[i] = colour.b;
    out.a[i] = 1;
  }
}

}  // namespace qv
