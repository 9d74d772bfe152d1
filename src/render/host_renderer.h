// The host's own renderer: the render level `custom`.
#pragma once

#include "image/resolution.h"
#include "quivex/render.h"

namespace qv {

class RenderPass;

class HostRenderer {
 public:
  explicit HostRenderer(RenderPass &pass) : pass_(pass) {}

  /// Asks the host what it wants. False after a report when it has set no callback.
  bool open();
  /// The size of the image that it has asked for.
  SizeWish size_wish() const {
    return {request_.image_width, request_.image_height, request_.pixel_aspect, true};
  }
  /// The view is known.
  void initialize();
  void instance(const Instance &instance);
  void polygon(QvPipePoly &polygon);
  /// Ends a pass; true when the host wants another, which may then begin.
  bool end_pass();
  void begin_pass();
  /// Does nothing when the host's renderer is not open.
  void shut_down();

  /// The record that carries every request, with the host's wishes.
  QvUdrRequest &request() { return request_; }

 private:
  bool call(uint16_t code);
  void send(uint16_t code);
  void describe_view();
  void describe_area();

  RenderPass &pass_;
  QvUdrRequest request_ = {};
  bool is_open_ = false;
};

}  // namespace qv
