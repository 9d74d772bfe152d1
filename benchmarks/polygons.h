// The scenes that are measured: polygons seen from (0, 0, 8) towards the origin, lit by one lamp.
#pragma once

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "quivex/types.h"

inline constexpr int kWidth = 1920, kHeight = 1080;
inline constexpr float kEyeDistance = 8;
inline constexpr float kWindowDistance = 8, kWindowHeight = 4.5f, kWindowWidth = 8;
inline constexpr QdVector kLamp = {6, 8, 10};

struct Vertex {
  QdVector position, normal;
};

/// The corners of quadrilaterals, four after four.
using Quads = std::vector<Vertex>;

/// A finely divided sphere: 100,000 polygons, half of them hidden.
inline constexpr int kMeshSteps = 316;
inline constexpr float kMeshRadius = 2.2f;

inline Quads make_mesh() {
  const auto at = [](int i, int j) {
    const double around = 2 * std::numbers::pi * i / kMeshSteps;
    const double up = std::numbers::pi * (static_cast<double>(j) / kMeshSteps - 0.5);
    const QdVector n = {static_cast<float>(std::cos(up) * std::cos(around)),
                        static_cast<float>(std::sin(up)),
                        static_cast<float>(-std::cos(up) * std::sin(around))};
    return Vertex{{n.x * kMeshRadius, n.y * kMeshRadius, n.z * kMeshRadius}, n};
  };
  Quads quads;
  for (int i = 0; i < kMeshSteps; ++i) {
    for (int j = 0; j < kMeshSteps; ++j) {
      for (const Vertex &corner : {at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j + 1)}) {
        quads.push_back(corner);
      }
    }
  }
  return quads;
}

/// 200 squares at random through each other, each about a sixth of the image.
inline Quads make_large() {
  std::mt19937 random(1);
  const auto number = [&](float low, float high) {
    return low + (high - low) * static_cast<float>(random()) / 4294967296.0f;
  };
  Quads quads;
  for (int i = 0; i < 200; ++i) {
    const QdVector centre = {number(-2.5f, 2.5f), number(-1, 1), number(-2, 2)};
    const float turn = number(0, 6), tilt = number(-0.8f, 0.8f), size = 1.7f;
    const QdVector normal = {std::sin(tilt), 0, std::cos(tilt)};
    for (int corner = 0; corner < 4; ++corner) {
      const float angle = turn + corner * std::numbers::pi_v<float> / 2;
      const float u = size * std::cos(angle), v = size * std::sin(angle);
      quads.push_back({{centre.x + u * normal.z, centre.y + v, centre.z - u * normal.x}, normal});
    }
  }
  return quads;
}
