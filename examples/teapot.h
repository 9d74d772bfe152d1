// The teapot of computer graphics: 32 Bezier patches of 4 x 4 control points. It stands on the
// ground with y up, is 3.15 high and has its spout towards +x.
#pragma once

#include <array>
#include <vector>

#include "quivex/quivex.h"

using BezierPatch = std::array<QdVector, 16>;

inline std::vector<BezierPatch> teapot_patches() {
  std::vector<BezierPatch> patches;

  // Bottom, body and rim, then the lid: outlines from below to the top, as distance from the axis
  // and height. Each four of the points span a patch in each quarter of the turn.
  struct OutlinePoint {
    float radius, height;
  };
  constexpr OutlinePoint kOutlines[2][13] = {{{0, 0},
                                              {1.425f, 0},
                                              {1.5f, 0.075f},
                                              {1.5f, 0.15f},
                                              {1.5f, 0.225f},
                                              {2, 0.45f},
                                              {2, 0.9f},
                                              {2, 1.35f},
                                              {1.75f, 1.875f},
                                              {1.5f, 2.4f},
                                              {1.4375f, 2.53125f},
                                              {1.3375f, 2.53125f},
                                              {1.4f, 2.4f}},
                                             {{1.3f, 2.4f},
                                              {1.3f, 2.55f},
                                              {0.4f, 2.55f},
                                              {0.2f, 2.7f},
                                              {0, 2.85f},
                                              {0.8f, 3.15f},
                                              {0, 3.15f}}};
  constexpr int kOutlinePatches[] = {4, 2};
  for (int outline = 0; outline < 2; ++outline) {
    for (int first = 0; first < 3 * kOutlinePatches[outline]; first += 3) {
      for (int quarter = 0; quarter < 4; ++quarter) {
        BezierPatch patch;
        for (int i = 0; i < 16; ++i) {
          const auto [r, y] = kOutlines[outline][first + i / 4];
          const float bend = r == 0.8f ? 0.45f : 0.56f * r;  // the knob is a little rounder
          const float arc[4][2] = {{r, 0}, {r, bend}, {bend, r}, {0, r}};
          const auto [a, b] = arc[i % 4];
          const QdVector turned[] = {{a, y, -b}, {-b, y, -a}, {-a, y, b}, {b, y, a}};
          patch[i] = turned[quarter];
        }
        patches.push_back(patch);
      }
    }
  }

  // The handle from above, and the spout from the body. Half of a section leads from one side to
  // the other around a width; the other half is its mirror image.
  struct Section {
    float x1, y1, x2, y2, width;
  };
  constexpr Section kTubes[2][7] = {{{-1.6f, 2.025f, -1.5f, 2.25f, 0.3f},
                                     {-2.3f, 2.025f, -2.5f, 2.25f, 0.3f},
                                     {-2.7f, 2.025f, -3, 2.25f, 0.3f},
                                     {-2.7f, 1.8f, -3, 1.8f, 0.3f},
                                     {-2.7f, 1.575f, -3, 1.35f, 0.3f},
                                     {-2.5f, 1.125f, -2.65f, 0.9375f, 0.3f},
                                     {-2, 0.9f, -1.9f, 0.6f, 0.3f}},
                                    {{1.7f, 1.425f, 1.7f, 0.6f, 0.66f},
                                     {2.6f, 1.425f, 3.1f, 0.825f, 0.66f},
                                     {2.3f, 2.1f, 2.4f, 2.025f, 0.25f},
                                     {2.7f, 2.4f, 3.3f, 2.4f, 0.25f},
                                     {2.8f, 2.475f, 3.525f, 2.49375f, 0.25f},
                                     {2.9f, 2.475f, 3.45f, 2.5125f, 0.15f},
                                     {2.8f, 2.4f, 3.2f, 2.4f, 0.15f}}};
  for (const auto &tube : kTubes) {
    for (const int first : {0, 3}) {
      for (const float side : {1.0f, -1.0f}) {
        BezierPatch patch;
        for (int i = 0; i < 16; ++i) {
          const Section &s = tube[first + i / 4];
          const QdVector half[] = {
              {s.x1, s.y1, 0}, {s.x1, s.y1, s.width}, {s.x2, s.y2, s.width}, {s.x2, s.y2, 0}};
          patch[i] = half[side > 0 ? i % 4 : 3 - i % 4];
          patch[i].z *= side;
        }
        patches.push_back(patch);
      }
    }
  }
  return patches;
}

/// Adds the teapot to the object being defined.
inline void add_teapot() {
  const QdInt four = 4;
  for (const BezierPatch &patch : teapot_patches()) {
    Qv_Primitive(qk_patch, qk_numuctrlpnts, &four, CMDSEP, qk_numvctrlpnts, &four, CMDSEP,
                 qk_ubasis, qk_bezier, CMDSEP, qk_vbasis, qk_bezier, CMDSEP, qk_vertices,
                 patch.data(), CMDEND);
  }
}
