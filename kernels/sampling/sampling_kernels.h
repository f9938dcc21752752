// Kernels for resize.h and pixels.h.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// Kernels read and write rows of floats in whole blocks. So buffers need this many more elements after the end of a
// row, whose values aren't used.
inline constexpr size_t resize_slack = 32;
constexpr size_t padded_row_size(size_t n) { return (n + 15) / 16 * 16 + resize_slack; }

// The taps of sixteen adjacent elements of a row. Each array is one cache line.
struct alignas(64) tap_block {
  int32_t positions[16];
  float weights[16];
};

// How elements outside of an image are replaced. Stored records contain these values.
enum class pixel_padding : int32_t { constant, border, reflection, symmetric };

// The plane in which positions are located. Strides are in elements.
struct sampled_plane {
  int64_t height, width;
  ptrdiff_t row_stride, column_stride;
  pixel_padding padding;
  bool is_nearest;                       // uses the nearest element instead of interpolating
};

// Maps coordinates to positions along an axis: (coordinate + offset) * scale + shift.
struct coordinate_transform {
  float offset = 0, scale = 1, shift = 0;
};

// The positions of eight pixels in a plane: the offsets of their four neighbours, or -1 for constant padding, and the
// fractions of the position between them. For the nearest element, only `upper_left` is set.
struct alignas(64) pixel_block {
  int64_t upper_left[8], upper_right[8], lower_left[8], lower_right[8];
  float x_fraction[8], y_fraction[8];
  bool are_inside_image;                 // all neighbours are in the image, and only `upper_left` is set
};

// How the four neighbours of a pixel are interpolated. The two forms round differently.
enum class pixel_blend : uint8_t {
  weighted_sums,  // (1 - x) * a + x * b for the upper and the lower neighbours, and then the same with y
  lerps,  // a + x * (b - a), in the same order
  count
};

// The arguments for sampling adjacent pixels of one plane.
struct sampled_pixels {
  const pixel_block* pixels;
  size_t count;
  const void* plane;
  ptrdiff_t row_stride;                  // of `plane`
  void* out;
  ptrdiff_t out_stride;
  float padding_value;                   // for offsets of -1
};

// The two elements along an axis between which a pixel lies, as offsets, and their weights.
struct tap_pair {
  ptrdiff_t first, second;
  float first_weight, second_weight;
};

// The tap pairs of sixteen columns. Offsets are sorted in ascending or descending order. In the last block, the last
// column may be repeated.
struct alignas(64) grid_columns {
  int64_t left[16], right[16];
  float left_weight[16], right_weight[16];
};

// The arguments for sampling the pixels at the intersections of some rows and columns.
struct sampled_grid {
  const void* in;
  ptrdiff_t prefetch_offset;             // distance of the plane to prefetch, or 0
  const tap_pair* rows;
  size_t row_count;
  const grid_columns* columns;
  size_t column_count;
  void* out;
  ptrdiff_t out_row_stride, out_column_stride;
};

// The arguments for adding the gradient of an output row to two rows of the input. An input element has several taps.
// Each adds weights[i] * out_delta[positions[i]], multiplied by the weight of the row. There is no tap if weights[i] is
// negative. Taps are added in order: first that of each element, then the second one, and so on.
struct row_gradient {
  const float* out_delta;
  const tap_block* taps;                 // for each tap, the blocks of all elements
  size_t taps_per_element;
  float *upper, *lower;                  // n elements each; if both are the same row, each tap is added twice
  size_t n;
  float upper_weight, lower_weight;      // if `lower_weight` is 0, `lower` isn't accessed
};

struct sampling_type_kernels {
  void (*blend[static_cast<size_t>(pixel_blend::count)])(const sampled_pixels&);
  void (*copy)(const sampled_pixels&);   // copies the upper left neighbours
  // out[i] = (1 - weight) * upper[i] + weight * lower[i]. If `weight` is 0, `lower` isn't read.
  void (*blend_rows)(const float* upper, const float* lower, float weight, size_t n, void* out);
  // Adds the four neighbours, each multiplied by its two weights, in order. For bf16, each step is rounded.
  void (*sample_grid)(const sampled_grid&);
};
struct sampling_kernels {
  sampling_type_kernels for_type[3];     // fp32, fp16, bf16
  // For each row: out[i] = (1 - weights[i]) * row[positions[i]] + weights[i] * row[positions[i] + 1]. Positions are
  // ascending. The last element of a row is also its own right neighbour. Writes whole blocks.
  void (*resize_rows)(const float* const* rows, size_t row_count, size_t row_length, const tap_block* taps, size_t n,
                      float* const* out);
  // out[i] = row[positions[i]], for elements of 2 and of 4 bytes. Positions are ascending, and whole blocks of them are
  // read.
  void (*gather[2])(const void* row, size_t row_length, const int32_t* positions, size_t n, void* out);
  void (*add_row_gradient)(const row_gradient&);
  // Locates n pixels with the coordinates xs[i] and ys[i], and fills up the last block. NaNs are outside of the image,
  // and are kept in the fraction.
  void (*locate_pixels)(const sampled_plane& plane, const float* xs, const coordinate_transform& x_transform,
                        const float* ys, const coordinate_transform& y_transform, size_t n, pixel_block* pixels);
};

VELT_BUILDS(sampling_kernels, sampling_table);

inline const sampling_type_kernels& get_sampling_kernels(VELTDataType type) {
  const size_t index = type == VELTDataTypeFloat32 ? 0 : 1 + (type == VELTDataTypeBFloat16);
  return for_this_processor(sampling_table).for_type[index];
}

}  // namespace velt
