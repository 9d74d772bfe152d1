/*
 * Sends the finished rows of a pass to the output devices, with the background filled in behind
 * them. Opening settles the picture's size and finds out how far the background varies; each row
 * is then composed in one reused buffer and put out. That knowledge lets a row without content
 * over an even background go out as a single colour.
 */
#include <utility>

#include "image/device.h"
#include "render/atmosphere.h"
#include "render/pass.h"

namespace qv {
namespace {

class DeviceTarget : public ImageTarget {
 public:
  bool open(RenderPass &pass) override {
    // Kept before anything can fail, because close() reads the options through it.
    pass_ = &pass;
    const SizeWish wish = pass.host ? pass.host->size_wish() : SizeWish();
    const QvRgba background = pass.background.at_pixel(0, 0);
    if (!open_output_device(pass.options, pass.size_rules(), wish, background)) return false;
    pass.size = output_size();
    // The background needs the final size, known only once the devices are open, before it is
    // asked how it varies or for a colour.
    pass.background.set_size(pass.size.whole_width(), pass.size.whole_height());
    varies_ = pass.background.varies();
    colour_ = background_pixel(pass, 0, 0);
    row_ = ImageRow(pass.size.width);
    return true;
  }

  void row(int row, int frame_row, const QvRgba *line) override {
    compose(frame_row, line);
    output_row(row, row_);
  }

  void close() override {
    // A repeated close does not flush again.
    if (!std::exchange(flushed_, true)) flush_output_device();
    // One that was left while it opened is closed in any case.
    if (pass_->options.close_device || !g_scene->devices_open) close_output_device();
  }

  bool takes_pixels() const override { return all_drivers_set_pixels(); }
  void pixel(int x, int y, const QvRgba &colour) override { set_pixel(x, y, 1, colour, false); }

 private:
  void compose(int frame_row, const QvRgba *line) {
    const auto pixel = [&](int x) {
      // The background is placed in the whole frame, so a picture that starts at left = 100 asks
      // for column 100 at its first pixel.
      return background_pixel(*pass_, pass_->size.left + x, frame_row);
    };
    // Set anew for each row, since the buffer is reused; a constant row has only its first pixel
    // filled in.
    row_.constant = !line && varies_ == Background::Varies::nowhere;
    if (row_.constant) {
      row_.set(0, colour_);
    } else if (!line) {
      for (int x = 0; x < pass_->size.width; ++x) row_.set(x, pixel(x));
    } else if (varies_ == Background::Varies::by_pixel) {
      lay_over(line, pixel);
    } else {
      // Here the background is the same all along the row, so one sample at its start is enough.
      const QvRgba colour = varies_ == Background::Varies::nowhere ? colour_ : pixel(0);
      lay_over(line, [&](int) { return colour; });
    }
  }

  /// Lays a row over the background, which is asked only where it shows.
  template <class Colour>
  void lay_over(const QvRgba *line, const Colour &background) {
    for (int x = 0; x < pass_->size.width; ++x) {
      const QvRgba &c = line[x];
      if (c.a >= 1) {
        row_.set(x, c);
        continue;
      }
      const QvRgba b = background(x);
      if (c.a > 0) {
        const float t = 1 - c.a;
        // The row's colours are already multiplied by their alpha. With c.a = 0.25, a red of 0.2
        // over 0.8 gives 0.8 * 0.75 + 0.2 = 0.8.
        row_.set(x, {b.r * t + c.r, b.g * t + c.g, b.b * t + c.b, b.a * t + c.a});
      } else {
        row_.set(x, b);
      }
    }
  }

  RenderPass *pass_ = nullptr;
  ImageRow row_;
  Background::Varies varies_ = Background::Varies::nowhere;
  QvRgba colour_ = {};  ///< of the background, where it varies nowhere
  bool flushed_ = false;
};

}  // namespace

std::unique_ptr<ImageTarget> make_device_target() {
  return std::make_unique<DeviceTarget>();
}

}  // namespace qv
