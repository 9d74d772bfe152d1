// The table of render methods: one class and one row for each.
#pragma once

#include "core/tokens.h"
#include "render/method.h"

namespace qv {

struct MethodTraits {
  enum : unsigned {
    vertex_attributes = 0x01,   ///< primitives give their polygons normals and colours
    takes_lit_colours = 0x02,   ///< flat and Gouraud shading are done before the method
    textures = 0x04,            ///< needs texture coordinates while texturing is on
    scans_rows = 0x08,          ///< tells the host its progress in rows
    draws_lines = 0x10,         ///< takes polygons of two vertices, and never shades
    polls_each_polygon = 0x20,  ///< asks the host after every polygon whether to go on
    background_only = 0x40,     ///< projects nothing
    lights_vertices = 0x80,     ///< does flat and Gouraud shading itself, where it shows
    has_lights = 0x100,
    fills_convex = 0x200,  ///< polygons with dents or holes come to it in triangles
  };

  Code code;
  unsigned flags;
  /// Null for CUSTOM, where the host draws.
  std::unique_ptr<RenderMethod> (*make)(RenderPass &pass);

  bool has(unsigned flag) const { return flags & flag; }
};

/// Null for a code that is no method.
const MethodTraits *find_method(Code code);

std::unique_ptr<RenderMethod> make_zbuffer(RenderPass &pass);
std::unique_ptr<RenderMethod> make_painter(RenderPass &pass);
std::unique_ptr<RenderMethod> make_zscanline(RenderPass &pass);
std::unique_ptr<RenderMethod> make_hidden_lines(RenderPass &pass);
std::unique_ptr<RenderMethod> make_shadow_depths(RenderPass &pass);
std::unique_ptr<RenderMethod> make_wireframe(RenderPass &pass);

}  // namespace qv
