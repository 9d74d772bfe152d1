// Which samples polygons cover, and the depths they leave there.
#include "render/fill.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <string>

using namespace qv;

namespace {

constexpr float kFar = 1e7f;

/// An image of 40 x 30 samples.
class Image {
 public:
  static constexpr int kWidth = 40, kHeight = 30;

  // Five groups of 8 lanes hold the 40 samples of a row. rows_ points into groups_, so the vector
  // must keep its storage and an Image must not be copied; clear() assigns the same size and
  // therefore does not reallocate.
  explicit Image(bool whole_depths = false) : groups_(5 * (kHeight + 2)) {
    rows_ = {.width = kWidth,
             .height = kHeight,
             .groups = 5,
             .first = &groups_[5],  // a row in front and one behind must stay untouched
             .whole_depths = whole_depths};
    clear();
  }
  void clear() { groups_.assign(groups_.size(), {lanes(kFar), Mask{}}); }

  // Takes the vertices by value to number them. TriangleGradients::corners later refers to these
  // numbers. The result tells whether any sample passed the depth test.
  bool fill(std::vector<ScreenVertex> vertices, uint32_t owner = 1,
            DepthTest test = DepthTest::nearer, std::vector<TriangleGradients> *shown = nullptr) {
    for (size_t i = 0; i < vertices.size(); ++i) vertices[i].index = static_cast<int>(i);
    return fill_polygon(rows_, vertices, test, owner, shown);
  }
  int owner(int x, int y) const { return rows_.row(y)[x / kLanes].owner[x % kLanes]; }
  float depth(int x, int y) const { return rows_.row(y)[x / kLanes].depth[x % kLanes]; }

  /// Rows from the top down, a dot for nobody.
  std::string part(int width, int height) const {
    std::string text;
    for (int y = height - 1; y >= 0; --y) {
      for (int x = 0; x < width; ++x) {
        // One digit for each owner, so this works for owners up to 9.
        text += owner(x, y) ? static_cast<char>('0' + owner(x, y)) : '.';
      }
      text += ' ';
    }
    return text;
  }
  bool is_clean_outside() const {
    // Looks through the 5 groups of the guard row in front and, counted from the end, the 5 of the
    // row behind.
    for (int i = 0; i < 5; ++i) {
      for (const SampleGroup &group : {groups_[i], groups_[groups_.size() - 1 - i]}) {
        for (int lane = 0; lane < kLanes; ++lane) {
          if (group.owner[lane]) return false;
        }
      }
    }
    return true;
  }

 private:
  std::vector<SampleGroup> groups_;
  SampleRows rows_;
};

TEST(Fill, SmallTrianglesStayVisible) {
  // The rows read from y = 4 down to y = 0. Samples on an edge count as covered. A triangle
  // between two rows moves to the upper one, here y = 2, and one between two columns goes to the
  // left one, here x = 1. One that misses both rows and columns leaves nothing.
  const struct {
    const char *what;
    std::vector<ScreenVertex> triangle;
    const char *rows;
  } kCases[] = {
      {"a whole one", {{0, 0, 0}, {4, 0, 0}, {0, 4, 0}}, "1.... 11... 111.. 1111. 11111 "},
      {"within one sample",
       {{1.2f, 1.2f, 0}, {1.8f, 1.3f, 0}, {1.5f, 1.8f, 0}},
       "..... ..... ..... ..... ..... "},
      {"between two rows",
       {{0.6f, 1.2f, 0}, {3.4f, 1.3f, 0}, {2, 1.8f, 0}},
       "..... ..... .111. ..... ..... "},
      {"on the lowest row",
       {{0.6f, 0, 0}, {2.4f, 0, 0}, {3.4f, 0.8f, 0}},
       "..... ..... ..... ..... .11.. "},
      {"in the lowest corner",
       {{0, 0, 0}, {0.5f, 0, 0}, {0, 0.8f, 0}},
       "..... ..... ..... ..... 1.... "},
      {"between two columns",
       {{1.2f, 0.4f, 0}, {1.3f, 3.2f, 0}, {1.8f, 2, 0}},
       "..... .1... .1... .1... ..... "},
  };
  for (const auto &test : kCases) {
    SCOPED_TRACE(test.what);
    Image image;
    image.fill(test.triangle);
    EXPECT_EQ(image.part(5, 5), test.rows);
  }
}

/// A net of quadrilaterals over the whole image, its inner corners shifted at random.
std::vector<std::vector<ScreenVertex>> random_net(std::mt19937 &random, float cell) {
  // Rounded up past the requested size: a cell of 13 over 39 units gives 4 columns, each 9.75 wide
  // on average.
  const int columns = static_cast<int>((Image::kWidth - 1) / cell) + 1;
  const int rows = static_cast<int>((Image::kHeight - 1) / cell) + 1;
  std::vector<ScreenVertex> corners;
  const auto place = [&](int i, int count, int size) {
    // The outer corners stay on the border, so the net covers the image to its edges.
    if (i == 0 || i == count) return i == 0 ? 0.0f : static_cast<float>(size - 1);
    // Lies between -0.4 and 0.38 of a cell. Two neighbouring corners can therefore approach each
    // other by less than 0.8 cells and never swap places.
    const float shift = static_cast<float>(random() % 200) / 256 - 0.4f;
    // Rounds to 1/256 of a sample, which a float holds exactly.
    return std::round((static_cast<float>(i) + shift) * static_cast<float>(size - 1) /
                      static_cast<float>(count) * 256) /
           256;
  };
  for (int j = 0; j <= rows; ++j) {
    for (int i = 0; i <= columns; ++i) {
      const float x = place(i, columns, Image::kWidth), y = place(j, rows, Image::kHeight);
      corners.push_back({x, y, 100, 0});
    }
  }
  std::vector<std::vector<ScreenVertex>> polygons;
  for (int j = 0; j < rows; ++j) {
    for (int i = 0; i < columns; ++i) {
      // Neighbours copy the same corners, so their common edge is identical in both. The corners
      // go round the cell: along the lower side, then back along the upper one.
      const int corner = j * (columns + 1) + i;
      polygons.push_back({corners[corner], corners[corner + 1], corners[corner + columns + 2],
                          corners[corner + columns + 1]});
    }
  }
  return polygons;
}

/// The columns between which a convex polygon lies in a row.
std::pair<float, float> extent(const std::vector<ScreenVertex> &polygon, float row) {
  float left = 1e9f, right = -1e9f;
  for (size_t i = 0; i < polygon.size(); ++i) {
    const ScreenVertex &a = polygon[i], &b = polygon[(i + 1) % polygon.size()];
    // Skips edges that are wholly above or below the row. If no edge meets it, left stays greater
    // than right and the extent is empty.
    if ((row < a.y && row < b.y) || (row > a.y && row > b.y)) continue;
    // A level edge would divide by zero; it contributes both of its ends instead.
    const float t = a.y == b.y ? 0 : (row - a.y) / (b.y - a.y);
    for (const float x : {a.x + t * (b.x - a.x), a.y == b.y ? b.x : a.x + t * (b.x - a.x)}) {
      left = std::min(left, x);
      right = std::max(right, x);
    }
  }
  return {left, right};
}

TEST(Fill, NeighboursLeaveNoGapsAndOverlapByLessThanAColumn) {
  std::mt19937 random(7);
  for (const float cell : {1.3f, 2.7f, 5.0f, 13.0f, 0.6f, 0.3f}) {
    for (int round = 0; round < 20; ++round) {
      std::vector<int> covered(Image::kWidth * Image::kHeight);
      for (const auto &polygon : random_net(random, cell)) {
        // Each polygon gets a fresh image, so no neighbour can hide it by depth, and covered
        // counts how many polygons claim a sample. A count of zero is a gap.
        Image image;
        image.fill(polygon);
        for (int y = 0; y < Image::kHeight; ++y) {
          const auto [left, right] = extent(polygon, static_cast<float>(y));
          for (int x = 0; x < Image::kWidth; ++x) {
            if (!image.owner(x, y)) continue;
            ++covered[y * Image::kWidth + x];
            if (cell < 5) continue;  // a polygon between two rows is moved up
            // To the left a polygon may take a column that it misses by less than one, as narrow
            // ones must in order to stay visible. To the right just rounding is forgiven.
            ASSERT_GT(static_cast<float>(x), left - 1) << x << "," << y;
            ASSERT_LE(static_cast<float>(x), right + 0.001f) << x << "," << y;
          }
        }
      }
      ASSERT_EQ(std::count(covered.begin(), covered.end(), 0), 0)
          << "cell " << cell << " round " << round;
    }
  }
}

TEST(Fill, DepthsLieInThePolygonsPlane) {
  const auto plane = [](float x, float y) { return 1000 + 30 * x - 17 * y; };
  const auto vertex = [&](float x, float y) { return ScreenVertex{x, y, plane(x, y), 0}; };
  const std::vector<ScreenVertex> kPolygons[] = {
      {vertex(2.5f, 1.25f), vertex(30, 7.5f), vertex(11.75f, 27)},
      {vertex(2, 3), vertex(33, 1), vertex(36, 25), vertex(7, 28)},
      {vertex(20, 1), vertex(38, 12), vertex(30, 28), vertex(9, 27), vertex(1, 11)},
  };
  for (const auto &polygon : kPolygons) {
    Image image;
    ASSERT_TRUE(image.fill(polygon));
    for (int y = 0; y < Image::kHeight; ++y) {
      for (int x = 0; x < Image::kWidth; ++x) {
        if (image.owner(x, y)) {
          // Samples at the left edge may lie up to a column outside the polygon, and a column is
          // worth 30 in depth; the tolerance is just above that. Well inside, the depth has to be
          // right to 0.01.
          EXPECT_NEAR(image.depth(x, y), plane(x, y), 31) << x << "," << y;
        }
      }
    }
    EXPECT_NEAR(image.depth(15, 12), plane(15, 12), 0.01);
  }
}

TEST(Fill, TestsDecideWhoOwnsASample) {
  const auto square = [](float depth) {
    return std::vector<ScreenVertex>{{1, 1, depth}, {3, 1, depth}, {3, 3, depth}, {1, 3, depth}};
  };
  Image image;
  EXPECT_TRUE(image.fill(square(50), 1));
  // Equal depth loses under the default test but wins under not_farther.
  EXPECT_FALSE(image.fill(square(50), 2));
  EXPECT_TRUE(image.fill(square(50), 3, DepthTest::not_farther));
  EXPECT_FALSE(image.fill(square(51), 4, DepthTest::not_farther));
  EXPECT_TRUE(image.fill(square(99), 5, DepthTest::always));
  EXPECT_EQ(image.owner(2, 2), 5);
  // The test that always passes changed the owner, but the farther depth of 99 did not replace the
  // nearer 50.
  EXPECT_EQ(image.depth(2, 2), 50);

  Image coarse(true);
  EXPECT_TRUE(coarse.fill(square(50.7f), 1));
  // Whole depths are cut off, not rounded. The 50.2 that follows also becomes 50 and so is no
  // longer nearer.
  EXPECT_EQ(coarse.depth(2, 2), 50);
  EXPECT_FALSE(coarse.fill(square(50.2f), 2));
}

TEST(Fill, HalvesOfAQuadrilateralHaveTheirOwnOwners) {
  Image image;
  std::vector<TriangleGradients> shown;
  ASSERT_TRUE(
      image.fill({{0, 0, 9}, {6, 0, 9}, {6, 6, 9}, {0, 6, 9}}, 1, DepthTest::nearer, &shown));
  ASSERT_EQ(shown.size(), 2u);
  // A quadrilateral uses two owner numbers, the given one and the next. The samples (1, 1) and (5,
  // 5) lie on either side of the diagonal from (6, 0) to (0, 6).
  EXPECT_EQ(image.owner(1, 1), 1);
  EXPECT_EQ(image.owner(5, 5), 2);

  // The value x + 10 y, taken from the corners, is found again in either half.
  const float values[] = {0, 6, 66, 60};
  for (const auto &[half, x, y] : {std::tuple(0, 1.0f, 2.0f), std::tuple(1, 5.0f, 4.0f)}) {
    const TriangleGradients &gradients = shown[half];
    const auto [a, b, c] = gradients.corners;
    const Gradient value = gradients(values[a], values[b], values[c]);
    // Gradients count from their own origin, so it is subtracted first. The expected values are 21
    // at (1, 2) and 45 at (5, 4).
    EXPECT_NEAR(value.at(lanes(x - gradients.x), lanes(y - gradients.y))[0], x + 10 * y, 1e-4);
  }
}

TEST(Fill, NothingIsWrittenOutsideTheImage) {
  constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
  std::mt19937 random(3);
  // From -150 to 249.9, far beyond the image on all sides. The polygons have 3 to 6 corners in any
  // order, so they may be concave or cross themselves.
  const auto number = [&] { return static_cast<float>(random() % 4000) / 10 - 150; };
  Image image;
  for (int i = 0; i < 2000; ++i) {
    std::vector<ScreenVertex> polygon;
    for (int corner = 0; corner < 3 + i % 4; ++corner) {
      polygon.push_back({number(), number(), 5, 0});
    }
    image.fill(polygon, 1, DepthTest::always);
  }
  // Corners far outside the range of the samples, then depths that are not numbers: both must
  // leave the guard rows alone.
  image.fill({{-1e6f, -1e6f, 1}, {1e6f, -1e6f, 1}, {0, 1e6f, 1}});
  image.fill({{0, 0, kNan}, {30, 0, kNan}, {0, 20, 1}});
  EXPECT_TRUE(image.is_clean_outside());
}

}  // namespace
