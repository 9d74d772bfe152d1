// Tiles, checkers, grids, parquet and planks. Most of them choose one of the texture's colours for
// each cell.
#include "core/jitter.h"
#include "materials/pattern_functions.h"

namespace qv {
namespace {

// --- floors -------------------------------------------------------------------------------------

LANE_FUNCTION void choose_of_three(const Pattern &p, PatternSamples &samples, const Mask &second,
                                   const Mask &third) {
  const QvRgba &colour = p.params.colour3;
  // Both masks may be set in a lane: the third colour is laid over what choose() left, so it wins.
  choose(p, samples, second);
  set_colour(samples, third ? lanes(colour.r) : samples.colour.r,
             third ? lanes(colour.g) : samples.colour.g,
             third ? lanes(colour.b) : samples.colour.b);
}

/// Turned squares where bands cross.
VECTORISED void diamond_floor(const Pattern &p, PatternSamples &samples) {
  const float *param = p.params.param;
  // param[0] is the side of the turned square and reach is half its diagonal: a side of 0.5 gives
  // 0.354. The square lies where x + z < reach, counted from the middle of the cell, where the
  // bands cross too.
  const float reach = 0.7071f * (param[0] == 0 ? 0.5f : param[0]);
  const float half_band = 0.5f * param[1];
  const Lanes x = magnitude(fraction(samples.point.x) - 0.5f);
  const Lanes z = magnitude(fraction(samples.point.z) - 0.5f);
  const Mask tile = reach - x > z;
  choose_of_three(p, samples, tile, ~tile & ((x < half_band) | (z < half_band)));
}

/// A woven pattern on a grid of 6 x 6 squares.
VECTORISED void woven_floor(const Pattern &p, PatternSamples &samples) {
  // A 1 is the second colour.
  static constexpr uint8_t kRows[6] = {0b110001, 0b111000, 0b101011, 0b001110, 0b000111, 0b011101};
  // at_most keeps the indices at 5, since 6 would lie past the last row. Bits count from the
  // right: in row 0, 0b110001, columns 0, 4 and 5 take the second colour.
  const Mask i = whole(at_most(6 * cell_fraction(samples.point.x) + kBorder, 5));
  const Mask j = whole(at_most(6 * cell_fraction(samples.point.z) + kBorder, 5));
  Mask second;
  for (int lane = 0; lane < kLanes; ++lane) second[lane] = -(kRows[j[lane]] >> i[lane] & 1);
  choose(p, samples, second);
}

/// Hexagons in three colours.
VECTORISED void hexagon_floor(const Pattern &p, PatternSamples &samples) {
  const Lanes x = 1.732f * fraction(0.577367f * samples.point.x) - 0.866f;
  const Lanes z = 3 * fraction(0.3333333f * samples.point.z) - 1.5f;
  const Mask side = x < 0 ? Mask{} + 2 : Mask{} + 1;
  const Mask shift = 0.5773f * magnitude(x) <= magnitude(z) - 0.5f ? Mask{} : side;
  const Lanes row = fraction(0.1924557f * samples.point.x);
  const Mask column = row < 0.33333f ? Mask{} : (row < 0.6666667f ? Mask{} + 1 : Mask{} + 2);
  // Colours go by turn modulo 3: 0 is the second, 2 and -1 the third, 1 and -2 the first. Two
  // columns thus agree on the hexagon across their border: the right half of column 0 has 0 - 1,
  // the left half of column 1 has 1 - 2.
  const Mask turn = column - shift;
  choose_of_three(p, samples, turn == 0, (turn == 2) | (turn == -1));
}

// --- checkers -----------------------------------------------------------------------------------

/// Numbers of cells: 0, 1, 2 ... on either side of zero, so that odd ones and even ones alternate
/// across it.
LANE_FUNCTION Mask cell_number(Lanes x) {
  // Truncation alone would give both cells beside zero the number 0; here -0.5 gives 1 and -1.5
  // gives 2.
  return whole(x >= 0 ? x : 1 - x);
}

// kBorder shifts the cells a little, so that a flat face at a whole coordinate does not flicker
// between two cells by rounding.
struct CheckerCells {
  Mask x, y, z;

  LANE_FUNCTION explicit CheckerCells(const LaneVector &point) {
    x = cell_number(point.x + kBorder);
    y = cell_number(point.y + kBorder);
    z = cell_number(point.z + kBorder);
  }
};

// Holds below zero too, as -3 & 1 is 1; parquet and planks can pass negative numbers.
LANE_FUNCTION Mask is_odd(const Mask &number) {
  return (number & 1) != 0;
}

// For checker2 a parameter other than 0 takes its axis out of the sum. Cells 1, 0 and 2 add up to
// 3, which is odd; without x they make 2.
VECTORISED void checker(const Pattern &p, PatternSamples &samples) {
  const CheckerCells cells(samples.point);
  const float *param = p.params.param;
  const bool switchable = p.params.code == pattern::checker2;
  const auto counts = [&](int axis) { return !(switchable && param[axis] != 0); };
  Mask sum = {};
  if (counts(0)) sum += cells.x;
  if (counts(1)) sum += cells.y;
  if (counts(2)) sum += cells.z;
  choose(p, samples, is_odd(sum));
}

// The weight falls from 0.5 on a border to 0 at half the width from it, and odd cells take the
// complement, so both sides meet at 0.5. With width 0.25, a point 0.0625 from the border has 0.25,
// or 0.75 in an odd cell.
VECTORISED void soft_checker(const Pattern &p, PatternSamples &samples) {
  const auto &[x, y, z] = samples.point;
  const Mask odd = is_odd(cell_number(x) + cell_number(z));
  const Lanes to_x = 0.5f - magnitude(fraction(x) - 0.5f);
  const Lanes to_z = 0.5f - magnitude(fraction(z) - 0.5f);
  const Lanes to_border = to_x < to_z ? to_x : to_z;
  const float width = p.param(0, 0.25f);
  const Lanes weight = at_least((width / 2 - to_border) / width, 0);
  blend(p, samples, odd ? 1 - weight : weight);
}

VECTORISED void marble_checker(const Pattern &p, PatternSamples &samples) {
  const CheckerCells cells(samples.point);
  const Mask sum = cells.x + cells.z;
  // Marble shows in the even squares; of these, sums 2, 6, 10 ... swap x and z, which mirrors
  // their veins against those of 0, 4, 8.
  const Mask turned = (sum & 3) == 2;
  const auto &[x, y, z] = samples.point;
  const Lanes u = turned ? z : x, v = turned ? x : z;
  Lanes value;
  marble_veins(p, {2 * u + v, y, u + 2 * v}, value);
  map_or_shade(p, samples, value);

  const QvRgba &plain = p.params.colour2;
  const Mask odd = is_odd(sum);
  samples.colour = select(odd, lanes(QvRgba{plain.r, plain.g, plain.b, 1}), samples.colour);
}

// A line reaches `width` to either side of a border, so 0.1 makes it 0.2 across, and 0 leaves
// none.
VECTORISED void grid(const Pattern &p, PatternSamples &samples) {
  const float width = std::clamp(p.params.param[0], 0.0f, 1.0f);
  const Lanes a = fraction(samples.point.x), c = fraction(samples.point.z);
  choose(p, samples, (a < width) | (a > 1 - width) | (c < width) | (c > 1 - width));
}

// --- wooden floors ------------------------------------------------------------------------------

/// Gaps begin behind the border: a face that lies on it is of wood.
LANE_FUNCTION Mask is_gap(Lanes x, const auto &width) {
  // A width of 0 gives no gap. `width` may differ by lane, as it does for the ends of planks.
  return fraction(x - kBorder) < width;
}

LANE_FUNCTION void paint_gaps(PatternSamples &samples, const Mask &gap, float red) {
  const Lanes none = {};
  samples.colour.r = gap ? lanes(red) : samples.colour.r;
  samples.colour.g = gap ? none : samples.colour.g;
  samples.colour.b = gap ? none : samples.colour.b;
}

/// Square blocks, each with its grain across that of its neighbours.
VECTORISED void parquet(const Pattern &p, PatternSamples &samples) {
  const auto &[x, y, z] = samples.point;
  const float width = p.param(0, 0.02f);
  const Mask gap = is_gap(x, width) | is_gap(z, width);
  // Towards zero: the blocks on both sides of an axis have the same grain. Floors keep their looks.
  const Mask block = whole(x + kBorder) + whole(z + kBorder);
  const Mask turned = is_odd(block);
  // The block number also moves the point in the wood, so that blocks side by side show different
  // parts of it.
  const Lanes shift = to_float(block);
  const Lanes u = turned ? z : x, v = turned ? x : z;
  burl_grain(p, {1.2f * u + shift, y, 0.5f * v + shift}, false, samples.colour);
  paint_gaps(samples, gap, 0.1f);
}

/// Planks 1 wide in x and 5 long in z, in rows that are shifted against each other.
struct Planks {
  Mask gap = {};
  Mask alternate;    ///< planks that can differ from the rest
  LaneVector grain;  ///< a point for the wood, far from those of other planks

  LANE_FUNCTION Planks(const LaneVector &point, float gap_width) {
    constexpr int kRange = 511;
    constexpr float kPerLength = 0.2f;
    const Mask row = whole(point.x + kBorder);
    // % of a negative number is never positive, so negative rows count down from the top: -1 reads
    // entry 510, and -511 entry 511. kJitter must therefore hold at least 512 entries.
    const Lanes shift = 5 * jitter(row >= 0 ? row % kRange : kRange - -row % kRange);
    const Lanes along = (point.z - shift) * kPerLength;
    const Mask signed_plank = whole(along + kBorder);
    const Mask plank = signed_plank < 0 ? -signed_plank : signed_plank;
    if (gap_width > 0) {
      // Ends are measured in plank lengths, hence the 0.2. With gap_width 0.02 and a jitter of 0,
      // 2 * end is 0.008 of 5, or 0.04: twice the gap between rows.
      const Lanes end = 0.2f * gap_width * (1 + 0.5f * jitter(plank % kRange));
      gap = is_gap(point.x, gap_width) | is_gap(along, 2 * end);
    }
    const Mask turned = is_odd(row + plank);
    const Lanes i = to_float(row), k = to_float(plank);
    // Odd planks are turned half round in x and z, then each is moved by its numbers: row 2, plank
    // 1 goes by 21 in x and 0.9 in z.
    grain = {(turned ? -point.x : point.x) + 9.3f * i + 2.4f * k, point.y,
             (turned ? -point.z - shift : point.z + shift) - 1.4f * i + 3.7f * k};
    const Mask mixed = 3 * row + 4 * plank;
    alternate = jitter((mixed < 0 ? -mixed : mixed) % kRange) > 0.3f;
  }

 private:
  LANE_FUNCTION static Lanes jitter(const Mask &indices) {
    Lanes values;
    for (int i = 0; i < kLanes; ++i) values[i] = kJitter[indices[i]];
    return values;
  }
};

/// What a parameter makes of the planks that can differ.
LANE_FUNCTION Lanes plank_shade(const Planks &planks, float shade) {
  // A shade of 0 or less means no difference, not black planks.
  return planks.alternate & (shade > 0 ? Mask{} - 1 : Mask{}) ? lanes(shade) : lanes(1);
}

VECTORISED void ring_planks(const Pattern &p, PatternSamples &samples) {
  const Planks planks(samples.point, p.params.param[3]);
  Lanes value;
  wood_rings(p, planks.grain, value);
  set_shade(samples, p.params.colour1, value * plank_shade(planks, p.params.param[4]));
  paint_gaps(samples, planks.gap, 0);
}

VECTORISED void burl_planks(const Pattern &p, PatternSamples &samples) {
  const Planks planks(samples.point, p.params.param[0]);
  burl_grain(p, planks.grain, false, samples.colour);
  const Lanes shade = plank_shade(planks, p.params.param[1]);
  const LaneColour &colour = samples.colour;
  set_colour(samples, colour.r * shade, colour.g * shade, colour.b * shade);
  paint_gaps(samples, planks.gap, 0);
}

// The functions are local and reached through this table alone, so a new one needs an entry.
// checker stands twice and tells its two codes apart itself.
constexpr PatternFunction kFunctions[] = {
    {pattern::floor1, diamond_floor},
    {pattern::floor2, woven_floor},
    {pattern::floor3, hexagon_floor},
    {pattern::checker, checker},
    {pattern::checker2, checker},
    {pattern::checkerblend, soft_checker},
    {pattern::checkermarble, marble_checker},
    {pattern::grid, grid},
    {pattern::parquet, parquet},
    {pattern::hardwood, ring_planks},
    {pattern::hardwood2, burl_planks},
};

}  // namespace

std::span<const PatternFunction> tile_patterns() {
  return kFunctions;
}

}  // namespace qv
