// Crops boxes from images and resizes them, for the operator crop_resize and the C interface.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/view.h"

#include <velt/sampling.h>

namespace velt {

// How the rows and columns of a crop are mapped to positions in the image. These are the values of
// `crop_resize_parameters::sampling_mode`.
enum class crop_alignment : uint32_t { standard, aligned, whole_image, strictly_aligned, offset, count };

// What the four values of a box are: its corners (y1, x1, y2, x2), or its centre and size (y, x, height, width). If x
// comes first, both pairs are swapped. These are the values of `crop_resize_parameters::box_coordinate_mode`.
enum class box_format : uint32_t { corners_y_first, corners_x_first, centre_y_first, centre_x_first, count };

// The first and last row, or the first and last column, of a box, in pixels.
struct crop_interval { float start, end; };

// `batch_item` is the index of the image that the box is cropped from, if boxes specify one.
struct crop_box {
  crop_interval rows, columns;
  uint64_t batch_item;
};

// Converts boxes [N, 4] or [N, 5] to fp32. With five values, the first one is the index of the image, and is truncated
// to an integer. The type of `boxes` is a floating-point type or uint16. The caller has to reject an unknown
// `box_coordinate_mode` first.
call_vector<crop_box> read_crop_boxes(const crop_resize_parameters& crop, const view& boxes, int64_t height,
                                      int64_t width);

// Crops all boxes from the images `in` [B, C, H, W].
// - With has_batch_items, each box crops one image, and `out` is [N, C, h, w] or [N, 1, C, h, w]. If the image doesn't
//   exist, the box's part of `out` isn't changed.
// - Otherwise, each box crops all images, and `out` is [N, B, C, h, w].
//
// Returns 0, or -1 if sizes don't match or the sampling mode is unknown.
int crop_images(const crop_resize_parameters& crop, const call_vector<crop_box>& boxes, bool has_batch_items,
                const view& in, const view& out, bool single_thread);

// Adds the gradient of the crops, `out_delta`, to the gradient of the images, `in_delta`. The other parameters and the
// return value are those of `crop_images`.
int crop_images_backward(const crop_resize_parameters& crop, const call_vector<crop_box>& boxes, bool has_batch_items,
                         const view& in_delta, const view& out_delta);

}  // namespace velt
