// Crops boxes from images and resizes them, for the operator and the classic functions.
#pragma once

#include "foundation/view.h"

#include <velt/sampling.h>

#include <vector>

namespace velt {

// The corners of a box, in pixels of the image. `batch_item` is the number of the image, if the boxes have one.
struct crop_box {
  float y_start, y_end, x_start, x_end;
  uint64_t batch_item;
};

// Reads boxes [N, 4], or [N, 5] if they begin with the number of the image, which is truncated to an integer. The type
// is a floating-point type or uint16. Callers have to reject an unknown `box_coordinate_mode`.
std::vector<crop_box> read_crop_boxes(const crop_resize_parameters& crop, const view& boxes, int64_t height,
                                      int64_t width);

// Crops all boxes. `in` is [B, C, H, W]. With `has_batch_items`, each box crops one image, and `out` is [N, C, h, w] or
// [N, 1, C, h, w]; otherwise it crops all images, and `out` is [N, B, C, h, w]. If the image of a box doesn't exist,
// its part of `out` isn't changed. Returns 0, or -1 if sizes don't match or the sampling mode is unknown.
int crop_images(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, bool has_batch_items,
                const view& in, const view& out, bool single_thread);

// Adds the gradient `out_delta` of the crops to `in_delta`. Arguments and result are the same as for `crop_images`.
int crop_images_backward(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, bool has_batch_items,
                         const view& in_delta, const view& out_delta);

}  // namespace velt
