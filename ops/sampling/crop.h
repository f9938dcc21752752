// Boxes cut out of images and brought to one size: what the operator and the classic functions share.
#pragma once

#include "foundation/view.h"

#include <velt/sampling.h>

#include <vector>

namespace velt {

// In pixels of the image; `item` is the image's number, if the box has one.
struct crop_box {
  float y_start, y_end, x_start, x_end;
  uint64_t item;
};

// `boxes` [N, 4] or [N, 5], where the item comes first and is cut to a whole number; any floating type or uint16. An
// unknown `box_coordinate_mode` has to be refused before.
std::vector<crop_box> read_crop_boxes(const crop_resize_parameters& crop, const view& boxes, int64_t height,
                                      int64_t width);

// `in` [B, C, H, W]; `out` [N, C, h, w], or [N, B, C, h, w] where boxes name no item, [N, 1, C, h, w] where they do.
// Boxes of images that don't exist leave their part of `out` alone. 0, or -1 when sizes don't fit or the sampling mode
// is not known.
int crop_images(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, bool has_items, const view& in,
                const view& out, bool single_thread);

// Adds what `out_delta` says of the pixels to `in_delta`, in the same way.
int crop_images_backward(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, bool has_items,
                         const view& in_delta, const view& out_delta);

}  // namespace velt
