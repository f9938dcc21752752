// The kernels that resize.h and pixels.h use, for each instruction set, and their arguments.
#pragma once

#include "foundation/checked.h"
#include "foundation/kernel_builds.h"

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// Kernels that interpolate rows read positions and weights in blocks of this many elements.
inline constexpr size_t taps_per_block = 16;

// Number of unused floats that buffers need after the end of a row, because kernels read and write whole vectors.
inline constexpr size_t row_end_padding = 32;
constexpr size_t padded_row_size(size_t row_length) { return align_up(row_length, taps_per_block) + row_end_padding; }

// The positions and weights for interpolating sixteen adjacent elements of a row. Each array fills a cache line.
struct alignas(64) tap_block {
  int32_t positions[taps_per_block];
  float weights[taps_per_block];
};

// The padding mode: what replaces elements outside of an image. Serialized graphs contain these values.
enum class pixel_padding : int32_t { constant, border, reflection, symmetric };

// The size and strides of a plane from which pixels are sampled. Strides are in elements.
struct sampled_plane {
  int64_t height, width;
  ptrdiff_t row_stride, column_stride;
  pixel_padding padding;
  bool is_nearest;                       // copies the nearest element instead of interpolating
};

// Converts coordinates to positions along an axis: position = (coordinate + offset) * scale + shift.
struct coordinate_transform {
  float offset = 0, scale = 1, shift = 0;
};

inline constexpr size_t pixels_per_block = 8;

// The positions of eight pixels in a plane: the offsets of the four elements around each pixel, and the pixel's
// position between them. The offset is -1 for elements that constant padding replaces. When sampling the nearest
// element, only `upper_left` is set.
struct alignas(64) pixel_block {
  int64_t upper_left[pixels_per_block], upper_right[pixels_per_block];
  int64_t lower_left[pixels_per_block], lower_right[pixels_per_block];
  float x_fraction[pixels_per_block], y_fraction[pixels_per_block];
  bool are_inside_image;                 // all four elements are in the image; then only `upper_left` is set
};

// How a pixel is interpolated from the four elements around it. The two formulas round differently.
enum class pixel_blend : uint8_t {
  weighted_sums,  // (1 - x) * left + x * right, for the upper and the lower elements, then the same vertically with y
  lerps,  // left + x * (right - left), horizontally and then vertically, too
  count
};

// The arguments for computing adjacent output pixels of one plane.
struct sampled_pixels {
  const pixel_block* pixel_blocks;
  size_t pixel_count;
  const void* in_plane;
  ptrdiff_t row_stride;                  // row stride of `in_plane`
  void* out;
  ptrdiff_t out_stride;
  float padding_value;                   // the value of pixels with an offset of -1
};

// A position between two elements of an axis: the offsets of both elements, and their weights.
struct tap_pair {
  ptrdiff_t first_offset, second_offset;
  float first_weight, second_weight;
};

// The elements and weights of sixteen columns. Offsets are in ascending or descending order. The last block may repeat
// the last column.
struct alignas(64) column_tap_block {
  int64_t left_offsets[taps_per_block], right_offsets[taps_per_block];
  float left_weights[taps_per_block], right_weights[taps_per_block];
};

// The arguments for computing a grid of pixels, one for each combination of a row and a column.
struct sampled_grid {
  const void* in;
  ptrdiff_t prefetch_offset;             // distance to the next plane, which is prefetched; 0: no prefetching
  const tap_pair* row_taps;
  size_t row_count;
  const column_tap_block* column_blocks;
  size_t column_count;
  void* out;
  ptrdiff_t out_row_stride, out_column_stride;
};

// The arguments for adding the gradient of an output row to two rows of the input. Each input element has several taps,
// which are added in order. A tap adds weights[i] * out_delta[positions[i]], multiplied by the weight of the row. A
// negative weight means that there is no tap.
struct row_gradient {
  const float* out_delta;
  const tap_block* taps;                 // [tap][block of 16 elements]; see tap_block
  size_t taps_per_element;
  float *upper_row, *lower_row;          // may be the same row, to which each tap is then added twice
  size_t row_length;
  float upper_weight, lower_weight;      // if lower_weight is 0, `lower_row` isn't accessed
};

struct sampling_type_kernels {
  void (*blend[static_cast<size_t>(pixel_blend::count)])(const sampled_pixels&);
  void (*copy_nearest)(const sampled_pixels&);  // copies the elements at pixel_block::upper_left
  // Computes out[i] = (1 - weight) * upper[i] + weight * lower[i]. If `weight` is 0, `lower` isn't read.
  void (*blend_rows)(const float* upper, const float* lower, float weight, size_t n, void* out);
  // Computes each pixel as the sum of the four elements around it, each multiplied by the weights of its row and
  // column. For bf16, each product and sum is rounded.
  void (*sample_grid)(const sampled_grid&);
};
struct sampling_kernels {
  sampling_type_kernels for_type[3];     // for fp32, fp16, bf16
  // Resizes rows horizontally: out[i] = (1 - weights[i]) * row[positions[i]] + weights[i] * row[positions[i] + 1]. If
  // positions[i] is that of the last element, this element is also used as the next one. Positions must be ascending.
  // Writes whole blocks of 16 elements.
  void (*resize_rows)(const float* const* rows, size_t row_count, size_t row_length, const tap_block* taps, size_t n,
                      float* const* out);
  // Computes out[i] = row[positions[i]]. The first function is for elements of 2 bytes, the second for 4 bytes.
  // Positions are ascending, and are read in whole blocks of 16.
  void (*gather_16_or_32_bit[2])(const void* row, size_t row_length, const int32_t* positions, size_t n, void* out);
  void (*add_row_gradient)(const row_gradient&);
  // Computes the positions of n pixels with the coordinates xs[i] and ys[i]. The unused positions of the last block are
  // copies of the last pixel. NaN coordinates are outside of the image, and have a fraction of NaN.
  void (*locate_pixels)(const sampled_plane& plane, const float* xs, const coordinate_transform& x_transform,
                        const float* ys, const coordinate_transform& y_transform, size_t n, pixel_block* pixels);
};

VELT_BUILDS(sampling_kernels, sampling_table);

inline const sampling_type_kernels& get_sampling_kernels(VELTDataType type) {
  const auto& [fp32_kernels, fp16_kernels, bf16_kernels] = select_kernels_for_cpu(sampling_table).for_type;
  if (type == VELTDataTypeFloat32) return fp32_kernels;
  return type == VELTDataTypeBFloat16 ? bf16_kernels : fp16_kernels;
}

}  // namespace velt
