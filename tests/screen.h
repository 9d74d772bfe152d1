// A screen of the host's, and short ways to build what it shows through the library's functions.
#pragma once

#include <functional>
#include <set>
#include <string>

#include "picture.h"
#include "support.h"

/// An output driver "screen" that keeps the last picture. There is one at a time.
class Screen {
 public:
  Screen(int width, int height);
  ~Screen();
  Screen(const Screen &) = delete;
  Screen &operator=(const Screen &) = delete;

  static void resize(int width, int height);
  /// The driver also takes single pixels, as methods send them that know them early.
  static void take_pixels();

  /// Renders the scene, with a method of its own or with that of the options.
  const Picture &render(QdToken method = nullptr);

  Picture picture;
  std::set<int> rows;     ///< that came in one piece
  int single_pixels = 0;  ///< that came one by one
  bool is_open = false;
};

/// A value as commands take it: by its address, for the length of the command.
template <class T>
const T *by(const T &value) {
  return &value;
}

/// Runs commands of the script language, which must not report anything.
void run_script(const std::string &commands);

/// A surface that is only luminous: the colour that is seen does not depend on lights.
void add_glowing_surface(const std::string &name, const QdColor &colour, float opacity = 1);

/// An object of the primitives that `add_primitives` adds.
void define_object(const std::string &name, const std::function<void()> &add_primitives);
void add_polygon(const std::vector<QdVector> &corners);
/// Polygons as lists of corners from 1; -999 stands before a hole.
void add_mesh(const std::vector<QdVector> &corners,
              const std::vector<std::vector<QdInt>> &polygons);

/// An instance below "world".
void place(const std::string &object, const std::string &name, const std::string &surface = "",
           const QdVector &where = {});
