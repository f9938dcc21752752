// The loops behind `resize.h` and `pixels.h`.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// Rows of floats are read in blocks: what lies behind them, up to `slack` elements, has to be there and is not used.
inline constexpr size_t resize_slack = 32;
constexpr size_t resize_room(size_t n) { return (n + 15) / 16 * 16 + resize_slack; }

// Where sixteen neighbouring elements of a row come from. Each half is one cache line.
struct alignas(64) tap_block {
  int32_t places[16];
  float weights[16];
};

// What stands for elements outside an image; the codes stand in records.
enum class pixel_padding : int32_t { constant, border, reflection, symmetric };

// A plane in which places are sought; `row` and `column` are distances in elements.
struct sampled_plane {
  int64_t height, width;
  ptrdiff_t row, column;
  pixel_padding padding;
  bool nearest;                          // the element next to a place in place of its neighbours
};

// How coordinates become places along an axis: (coordinate + offset) * scale + half.
struct place_rule {
  float offset = 0, scale = 1, half = 0;
};

// Eight places in a plane: the offsets of their neighbours, -1 where there is none, and how far they lie from the first
// column and row. Of the nearest element there is only the first offset.
struct alignas(64) pixel_block {
  int64_t upper_left[8], upper_right[8], lower_left[8], lower_right[8];
  float x[8], y[8];
  bool are_inside;                       // with all their neighbours, of which only the first has an offset then
};

// How four neighbours are blended.
enum class pixel_blend : uint8_t {
  sums,   // (1 - x) a + x b for the upper and the lower two, then the same with y
  steps,  // a + x (b - a), in the same order
  size
};

// Neighbouring pixels of one plane.
struct sample_row {
  const pixel_block* pixels;
  size_t count;
  const void* plane;
  ptrdiff_t line;                        // from one row of it to the next
  void* out;
  ptrdiff_t out_distance;
  float padding;                         // where there is no element
};

// The two elements along an axis between which a pixel lies. Distances count elements.
struct pixel_pair {
  ptrdiff_t first, second;
  float first_weight, second_weight;
};

// The same of sixteen columns; the last ones may be repeated. Distances rise or fall all the way.
struct alignas(64) crossed_columns {
  int64_t left[16], right[16];
  float left_weight[16], right_weight[16];
};

// Pixels that lie where rows and columns cross.
struct crossed_plane {
  const void* in;
  ptrdiff_t next;                        // how far away the plane lies that is wanted then; 0: nothing is fetched
  const pixel_pair* rows;
  size_t row_count;
  const crossed_columns* columns;
  size_t column_count;
  void* out;
  ptrdiff_t out_row, out_column;
};

// What a row of outputs gives to the elements of two rows of the input: to each the first share, then the second...
// A share is weights[i] * outputs[places[i]]; there is none where the weight is negative.
struct given_row {
  const float* outputs;
  const tap_block* taps;                 // blocks for all elements, for each share
  size_t shares;
  float *upper, *lower;                  // n elements each; the same row takes each share twice
  size_t n;
  float upper_weight, lower_weight;      // with a weight of 0 the lower row is left alone
};

struct sampling_kernels {
  void (*blend[static_cast<size_t>(pixel_blend::size)])(const sample_row&);
  void (*copy)(const sample_row&);       // the upper left neighbours as they are
  // out[i] = (1 - weight) * upper[i] + weight * lower[i]; a weight of 0 leaves the lower row alone.
  void (*join)(const float* upper, const float* lower, float weight, size_t n, void* out);
  // Sums of the four neighbours with their two weights each, in order; of bf16 every step is rounded.
  void (*cross)(const crossed_plane&);
};
struct sampling_table {
  sampling_kernels types[3];             // fp32, fp16, bf16
  // For some rows: out[i] = (1 - weights[i]) * row[places[i]] + weights[i] * row[places[i] + 1]. Places ascend, and the
  // last of a row's `length` elements is its own neighbour. Whole blocks are written.
  void (*stretch)(const float* const* rows, size_t count, size_t length, const tap_block* taps, size_t n,
                  float* const* out);
  // out[i] = row[places[i]] for elements of two and of four bytes; places ascend, and are there for whole blocks.
  void (*pick[2])(const void* row, size_t length, const int32_t* places, size_t n, void* out);
  void (*give)(const given_row&);
  // Finds n places with the coordinates xs[i] and ys[i], and fills up the last block. A NaN lies outside, and remains
  // in the fraction.
  void (*find_pixels)(const sampled_plane& plane, const float* xs, const place_rule& x_rule, const float* ys,
                      const place_rule& y_rule, size_t n, pixel_block* pixels);
};

VELT_BUILDS(sampling_table, sampling_kernels_of);

inline const sampling_kernels& sampling_kernels_for(VELTDataType type) {
  const size_t place = type == VELTDataTypeFloat32 ? 0 : 1 + (type == VELTDataTypeBFloat16);
  return for_this_processor(sampling_kernels_of).types[place];
}

}  // namespace velt
