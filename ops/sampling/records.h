// Kernel ids of operations that resize and sample images, and the structs with their parameters in serialized graphs.
#pragma once

#include "graph/ir/kernel_info.h"

#include <velt/sampling.h>

namespace velt {

enum : uint32_t {
  KERNEL_RESIZE = 0x1100,
  KERNEL_RESAMPLE,
  KERNEL_AFFINE,
  KERNEL_CROP_RESIZE = 0x1900
};

// Serialized graphs contain the values of these types. The checks in kernels.cpp name the last value of each type, so
// they must change if a value is added.
enum class resize_interpolation : uint32_t { nearest, linear };
enum class sampling_interpolation : int32_t { linear, nearest };
enum class coordinate_range : int32_t { pixels, minus_one_to_one, zero_to_one };
enum class coordinate_order : int32_t { x_first, y_first };
enum class coordinate_origin : int32_t { image, output_pixel };    // coordinates may be relative to the output pixel

struct velt_graph_resize_params {
  uint32_t interpolation_mode;           // a `resize_interpolation`
  uint16_t sampling_mode;                // a `resize_alignment`
  uint16_t single_thread;
  double scale_factor_height, scale_factor_width;                  // -1: target_size_... are used instead
  int32_t target_size_height, target_size_width;                   // -1: an input contains the size; 0: the size
                                                                   // doesn't change
};
static_assert(sizeof(velt_graph_resize_params) == 32);

// How images are sampled: interpolation, padding, and the range of coordinates.
struct sampling_rules {
  int32_t sampling_mode;                 // a `sampling_interpolation`
  int32_t padding_mode;                  // a `pixel_padding`
  int32_t coordinates_mode;              // a `coordinate_range`
  uint8_t align_corners, allow_parallel, reserved[2];
  float padding_value;
};

struct velt_graph_resample_params {
  int32_t coordinates_format;            // a `coordinate_order`
  int32_t coordinates_type;              // a `coordinate_origin`
  sampling_rules rules;
};
static_assert(sizeof(velt_graph_resample_params) == 28);

struct velt_graph_affine_params {
  int32_t output_height, output_width;
  sampling_rules rules;
};
static_assert(sizeof(velt_graph_affine_params) == 28);

// The parameters of crops. `one`, `zeros` and `sampling_mode_again` are never read. They are written so that equal
// operations have equal bytes in serialized graphs.
struct velt_graph_crop_resize_params {
  uint8_t normalized_coordinates, reserved0[3] = {};
  float spatial_scale, pad_value;
  uint32_t sampling_mode, box_coordinate_mode, method;
  uint32_t one = 1, zeros[6] = {}, sampling_mode_again;
  uint64_t target_height, target_width;
  uint8_t single_thread, reserved1[7] = {};

  crop_resize_parameters crop() const {
    return {normalized_coordinates, spatial_scale, pad_value, sampling_mode, box_coordinate_mode, method};
  }
};
static_assert(sizeof(velt_graph_crop_resize_params) == 80);

// The size in bytes of a scratch tensor that the target's kernels don't use.
inline constexpr int64_t min_scratch_bytes = 1;

}  // namespace velt
