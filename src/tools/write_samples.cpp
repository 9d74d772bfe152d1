// Writes pictures that come with the library: write_samples <data folder>
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <numbers>
#include <string>
#include <vector>

namespace {

std::string g_folder;
// Falls to false at the first failed write and stays there; main() turns it into the exit code.
bool g_ok = true;

void write(const std::string &name, const std::string &bytes) {
  const std::filesystem::path path = std::filesystem::path(g_folder) / name;
  std::filesystem::create_directories(path.parent_path());
  FILE *file = std::fopen(path.c_str(), "wb");
  g_ok &= file && std::fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size();
  if (file) g_ok &= std::fclose(file) == 0;
}

// --- colours and noise ---------------------------------------------------------------------------

struct Colour {
  float r, g, b, a = 1;
};

Colour mix(const Colour &from, const Colour &to, float t) {
  t = std::clamp(t, 0.0f, 1.0f);
  const auto channel = [t](float x, float y) { return x + (y - x) * t; };
  return {channel(from.r, to.r), channel(from.g, to.g), channel(from.b, to.b),
          channel(from.a, to.a)};
}

Colour scaled(const Colour &colour, float by) {
  return {colour.r * by, colour.g * by, colour.b * by, colour.a};
}

// The two ends must differ, or this divides by zero. smooth_step(0, 1, 0.25) gives 0.0625 * 2.5 =
// 0.15625.
float smooth_step(float from, float to, float x) {
  const float t = std::clamp((x - from) / (to - from), 0.0f, 1.0f);
  return t * t * (3 - 2 * t);
}

/// 0 to 1, without any pattern.
float speckle(int x, int y, int z) {
  uint32_t hash = static_cast<uint32_t>(x) * 73856093u ^ static_cast<uint32_t>(y) * 19349663u ^
                  static_cast<uint32_t>(z) * 83492791u;
  hash = (hash ^ hash >> 15) * 2246822519u;
  hash = (hash ^ hash >> 13) * 3266489917u;
  // The top 24 bits fit a float exactly, so the result stays below 1.
  return static_cast<float>((hash ^ hash >> 16) >> 8) / (1 << 24);
}

struct Vector {
  float x, y, z = 0;
};

/// Smooth noise, 0 to 1, that repeats after `period` units along each axis.
float noise(const Vector &p, int period) {
  const float x = std::floor(p.x), y = std::floor(p.y), z = std::floor(p.z);
  const auto at = [&](int dx, int dy, int dz) {
    const auto wrapped = [period](float cell, int d) {
      // % keeps the sign of a negative cell, hence the second step: with period 16, cell -1
      // becomes 15, and cell 15 with d = 1 becomes 0.
      return ((static_cast<int>(cell) + d) % period + period) % period;
    };
    return speckle(wrapped(x, dx), wrapped(y, dy), wrapped(z, dz));
  };
  const float u = smooth_step(0, 1, p.x - x), v = smooth_step(0, 1, p.y - y);
  const auto plane = [&](int dz) {
    return std::lerp(std::lerp(at(0, 0, dz), at(1, 0, dz), u),
                     std::lerp(at(0, 1, dz), at(1, 1, dz), u), v);
  };
  return std::lerp(plane(0), plane(1), smooth_step(0, 1, p.z - z));
}

float cloudy_noise(Vector p, int period, int octaves) {
  float sum = 0, weight = 0.5f;
  // The period doubles along with the coordinates, so every octave repeats over the same stretch
  // of the original p.
  for (int i = 0; i < octaves; ++i, weight /= 2, period *= 2) {
    sum += weight * noise(p, period);
    p = {2 * p.x, 2 * p.y, 2 * p.z};
  }
  // Divides by the sum of the weights to return to 0 to 1. After three octaves weight is 0.0625,
  // and 1 - 0.125 equals 0.5 + 0.25 + 0.125.
  return sum / (1 - 2 * weight);
}

// --- pictures ------------------------------------------------------------------------------------

enum class Channels { rgb = 3, rgba = 4 };

/// A TARGA file; `colour` tells the colour at a place of the picture, 0 to 1 from the lower left.
void write_picture(const std::string &name, int width, int height, Channels channels,
                   const std::function<Colour(float u, float v)> &colour) {
  std::string bytes(18, '\0');
  const int per_pixel = static_cast<int>(channels);
  bytes[2] = 2;
  for (int i = 0; i < 2; ++i) {
    // Low byte first: a width of 1024 is stored as 0 and 4.
    bytes[12 + i] = static_cast<char>(width >> 8 * i);
    bytes[14 + i] = static_cast<char>(height >> 8 * i);
  }
  bytes[16] = static_cast<char>(8 * per_pixel);
  // The low bits give the depth of alpha. The clear origin bits put the first row at the bottom,
  // which is why y counts upwards from the lowest v.
  bytes[17] = static_cast<char>(channels == Channels::rgba ? 8 : 0);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      // Samples lie at pixel centres, so u and v never reach 0 or 1.
      const Colour c = colour((static_cast<float>(x) + 0.5f) / static_cast<float>(width),
                              (static_cast<float>(y) + 0.5f) / static_cast<float>(height));
      const std::array<float, 4> values = {c.b, c.g, c.r, c.a};
      for (int i = 0; i < per_pixel; ++i) {
        bytes += static_cast<char>(std::lround(std::clamp(values[i], 0.0f, 1.0f) * 255));
      }
    }
  }
  write(name, bytes);
}

/// Clear around its edge.
Colour leaf(float u, float v) {
  // x runs from -1 to 1 across the leaf. The half width is 0 at both ends of v and largest where
  // v^0.75 is 0.5, at v of about 0.4.
  const float x = 2 * u - 1,
              half_width = 0.85f * std::sin(std::numbers::pi_v<float> * std::pow(v, 0.75f));
  const float inside = half_width - std::abs(x);
  // Adding 9 keeps the argument of fmod positive, as the |x| term takes away at most 2.5. That
  // term slants the ribs towards greater v on both sides.
  const float rib = std::abs(std::fmod(v * 9 + 9 - std::abs(x) * 2.5f, 1.0f) - 0.5f);
  const float vein = std::max(1 - smooth_step(0.02f, 0.05f, std::abs(x)),
                              0.6f * (1 - smooth_step(0.03f, 0.1f, rib)));
  Colour colour = mix({0.16f, 0.42f, 0.10f}, {0.50f, 0.68f, 0.28f}, vein);
  colour = scaled(colour, 0.8f + 0.4f * cloudy_noise({u * 8, v * 16}, 16, 3));
  colour.a = smooth_step(0, 0.03f, inside);
  return colour;
}

/// What is seen in a direction under the open sky.
Colour landscape(const Vector &direction) {
  // The directions from the cube faces are not unit vectors, and what follows reads d.y as the
  // sine of the height above the horizon.
  const float length = std::hypot(direction.x, direction.y, direction.z);
  const Vector d = {direction.x / length, direction.y / length, direction.z / length};
  const Colour haze = {0.86f, 0.90f, 0.95f};
  if (d.y < 0) {
    const float patches = cloudy_noise({8 + 3 * d.x, 8 + 3 * d.z, 8 + 3 * d.y}, 256, 5);
    const Colour ground = mix({0.33f, 0.36f, 0.20f}, {0.52f, 0.46f, 0.30f}, 2 * patches - 0.5f);
    // Both halves are pure haze at d.y = 0, so ground and sky meet without a seam.
    return mix(haze, ground, smooth_step(0, 0.15f, -d.y));
  }
  const Colour blue = mix(haze, {0.20f, 0.42f, 0.78f}, std::sqrt(d.y));
  // Clouds lie in a flat layer: they crowd towards the horizon.
  const float spread = 2.5f / (d.y + 0.25f);
  // spread runs from 2 overhead to 10 at the horizon; adding 64 keeps the coordinates positive.
  const float cloud = cloudy_noise({64 + d.x * spread, 64 + d.z * spread, 5}, 256, 6);
  const Colour sky =
      mix(blue, {1, 1, 1}, smooth_step(0.48f, 0.72f, cloud) * smooth_step(0, 0.1f, d.y));
  // The weights form a unit vector, 0.2304 + 0.36 + 0.4096 = 1, so this is the cosine of the angle
  // to the sun: the glow starts near 10 degrees and is full within about 3.6.
  const float towards_sun = 0.48f * d.x + 0.60f * d.y + 0.64f * d.z;
  return mix(sky, {1, 0.98f, 0.88f}, smooth_step(0.985f, 0.998f, towards_sun));
}

/// By longitude and height, as a surface's spherical map wants it.
Colour panorama(float u, float v) {
  const float angle = 2 * std::numbers::pi_v<float> * u, height = 2 * v - 1;
  // v lies at pixel centres, so height stays between -1 and 1 and the root is real.
  const float radius = std::sqrt(1 - height * height);
  return landscape({radius * std::cos(angle), height, radius * std::sin(angle)});
}

void write_cube() {
  constexpr struct {
    const char *face, *suffix;
    Vector middle, along_u, along_v;
  } kFaces[] = {{"front", "fr", {0, 0, 1}, {-1, 0, 0}, {0, 1, 0}},
                {"back", "bk", {0, 0, -1}, {1, 0, 0}, {0, 1, 0}},
                {"left", "lt", {-1, 0, 0}, {0, 0, -1}, {0, 1, 0}},
                {"right", "rt", {1, 0, 0}, {0, 0, 1}, {0, 1, 0}},
                {"top", "tp", {0, 1, 0}, {1, 0, 0}, {0, 0, 1}},
                {"bottom", "bt", {0, -1, 0}, {1, 0, 0}, {0, 0, -1}}};
  std::string list = "# The open sky all around\n";
  for (const auto &[face, suffix, middle, along_u, along_v] : kFaces) {
    const std::string name = std::string("sky_") + suffix + ".tga";
    list += std::string(face) + " = " + name + '\n';
    write_picture("maps/" + name, 256, 256, Channels::rgb, [&](float u, float v) {
      // a and b run from -1 to 1 over the face, so neighbours meet at their edges: at mid height,
      // the edge u = 1 of the front and u = 0 of the left are both (-1, 0, 1).
      const float a = 2 * u - 1, b = 2 * v - 1;
      return landscape({middle.x + a * along_u.x + b * along_v.x,
                        middle.y + a * along_u.y + b * along_v.y,
                        middle.z + a * along_u.z + b * along_v.z});
    });
  }
  write("maps/sky.cub", list);
}

}  // namespace

int main(int argc, char **argv) {
  if (argc != 2) return 1;
  g_folder = argv[1];
  write_picture("textures/leaf.tga", 128, 256, Channels::rgba, leaf);
  write_picture("textures/sky.tga", 1024, 512, Channels::rgb, panorama);
  write_cube();
  if (!g_ok) std::fputs("write_samples: cannot write the sample files\n", stderr);
  return g_ok ? 0 : 1;
}
