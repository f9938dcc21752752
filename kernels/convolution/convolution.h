// Convolutions of images in planes, and of volumes in slices of planes, on any number of threads with the same bits.
#pragma once

#include "foundation/window.h"
#include "kernels/normalization/normalization.h"

#include <velt/functions.h>
#include <velt/types.h>

#include <cstddef>

namespace velt {

class element_conversion;

// Images [image][channel][row][column] of fp32, fp16 or bf16, or volumes [image][channel][slice][row][column]. Strides
// count elements. Input may also be integers, which are read as the numbers they are.
struct image_planes {
  void* data = nullptr;
  VELTDataType type = VELTDataTypeFloat32;
  ptrdiff_t image = 0, channel = 0, row = 0, column = 1, slice = 0;

  void* at(size_t i, size_t c, size_t y, size_t x, size_t z = 0) const;
  // Writes neighbours of a row, from `to` on; `narrow` leads from floats to `type`.
  void write_row(const element_conversion& narrow, const float* line, size_t n, void* to) const;
};

// The loops of a sum over input channels, kernel rows and kernel columns, outermost first. `by_place`: the second order
// in some places of the output, the third in the others; see by_place.cpp.
enum class term_order : uint8_t { row_column_channel, channel_row_column, row_channel_column, by_place };

// Where a sum begins.
enum class sum_start : uint8_t {
  zero,               // the bias is added in the end
  bias,
  bias_by_channel     // every input channel has a sum of its own, the first one from the bias; then they are added
};

// A weight that is not zero, and its place in the kernel of an output channel.
struct placed_weight {
  uint32_t input, row, column;
  float value;
};
// Kernels that are mostly zero: the weights of one output channel behind those of the other, each in the order of its
// sum.
struct listed_weights {
  const placed_weight* all = nullptr;
  const size_t* ends = nullptr;          // of each output channel's weights
  bool has_narrow_sums = false;          // which are rounded to half precision after every term
};

// Packed fp32 images.
image_planes packed_planes(const float* data, size_t channels, int64_t height, int64_t width);

struct convolution {
  size_t images = 1, groups = 1;
  size_t inputs = 1, outputs = 1;        // channels of a group
  window_axis rows{}, columns{};         // `out` counts what is written; windows outside of the input meet zeros
  window_axis slices{};                  // of volumes, whose kernels have them between input channels and rows
  image_planes input{}, output{};        // apart from each other
  // The input may have zeros between its elements, which lie so many rows and columns apart then. These zeros are not
  // in memory, and nobody multiplies them, but `rows.in` and `columns.in` count them. Steps are 1 then, and sums begin
  // with 0 or the bias.
  int64_t row_gap = 1, column_gap = 1;
  const float* weights = nullptr;        // [output channel][input channel][row][column], group after group,
  bool are_panels = false;               // or panels of 32 output channels: see weights.h,
  bool are_turned = false;               // or [input channel][output channel], with rows and columns backwards
  const listed_weights* listed = nullptr;                // instead of `weights`, for a single group at steps of 1
  const float* bias = nullptr;           // for every output channel, or null
  VELTActivation activation{};           // of single elements
  const channel_normalization* behind = nullptr;       // of the results; for planes without gaps
  term_order order = term_order::row_column_channel;
  sum_start start = sum_start::zero;     // `by_place` begins with 0; `bias_by_channel` needs the second order
  bool is_small = false;                 // one channel to one, 3 x 3 or 5 x 5, stride 1 or 2: see small_sums.h
  bool winograd = false;                 // 3 x 3 at stride and dilation 1: fewer products, other last bits
  bool skips_outside = false;  // leaves terms outside of the input out: weights may be infinite, or no numbers
  size_t threads = 0;                    // at the most; 0: one per core

  constexpr size_t taps() const { return static_cast<size_t>(rows.window * columns.window); }
  constexpr size_t terms() const { return inputs * taps(); }     // of a sum, and the weights of an output channel
};

// output = activation(sum + bias): each sum begins with 0 and takes its terms in order, products and sums rounded apart
// in fp32, and the result is rounded once, before it is normalized. 0; -1 without memory, and for kernels that no
// memory holds.
int convolve(const convolution& of);

// Whether windows lie so far beside the input that weights in plain order are faster than panels that are ready.
bool sees_few_elements(const convolution& of);

}  // namespace velt
