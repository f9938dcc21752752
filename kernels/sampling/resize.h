// Resizes images along their last two dimensions.
//
//   const image_resize resize(make_linear_taps(resize_alignment::unaligned, 56, 112),
//                             make_linear_taps(resize_alignment::unaligned, 56, 112), VELTDataTypeFloat32);
//   resize.run(plane, {56, 1}, out, {112, 1}, scratch);   // scratch: resize.scratch_size() floats
#pragma once

#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "kernels/sampling/sampling_kernels.h"

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// How output positions are mapped to input positions. Serialized graphs contain these values.
enum class resize_alignment : uint32_t { unaligned, aligned, strictly_aligned, standard, offset, count };

// How to interpolate along an axis: output i is (1 - weights[i]) * input[input_positions[i]] + weights[i] *
// input[input_positions[i] + 1].
struct axis_taps {
  int64_t in_size = 0;
  call_vector<int32_t> input_positions;  // ascending; padded with the last value, because kernels read blocks of 16
  call_vector<float> weights;
  size_t out_size = 0;
};

// The formula for the input position of output i with `resize_alignment::unaligned`. Both formulas map the centres of
// elements to each other, but round differently.
enum class unaligned_formula {
  scaled_centre,                         // (i + 0.5) * ratio - 0.5
  scaled_index                           // i * ratio + (0.5 * ratio - 0.5)
};

// make_linear_taps and make_nearest_taps return how to interpolate along an axis that is resized from `in_size` to
// `out_size` elements. Both sizes must be from 1 to 2^31 - 1.
axis_taps make_linear_taps(resize_alignment alignment, int64_t in_size, int64_t out_size,
                           unaligned_formula formula = unaligned_formula::scaled_centre);
axis_taps make_nearest_taps(resize_alignment alignment, int64_t in_size, int64_t out_size);

// Like make_linear_taps and make_nearest_taps, but for a given ratio of the sizes. Output i is mapped to the input
// position i * ratio, or with `linear_between_centres` to (i + 0.5) * ratio - 0.5, but not below 0. With `nearest`,
// positions are rounded down.
enum class ratio_mapping { nearest, linear, linear_between_centres };
axis_taps make_ratio_taps(int64_t in_size, int64_t out_size, double ratio, ratio_mapping mapping);

struct plane_strides { ptrdiff_t row = 0, column = 1; };

class image_resize {
 public:
  // The element type is fp32, fp16 or bf16. If all weights in `rows` and `columns` are 0, elements are copied without
  // conversion.
  image_resize(axis_taps rows, axis_taps columns, VELTDataType type);
  size_t scratch_size() const;           // number of floats that `run` needs as scratch memory
  // Computes some rows of the output. Splitting the output into ranges of rows doesn't change the results.
  void run(const void* in, plane_strides in_strides, void* out, plane_strides out_strides, float* scratch,
           range rows) const;
  void run(const void* in, plane_strides in_strides, void* out, plane_strides out_strides, float* scratch) const {
    const range all_rows{0, row_taps_.out_size};
    run(in, in_strides, out, out_strides, scratch, all_rows);
  }

 private:
  class resized_row_ring;
  // `run` forwards its arguments by reference. It gets some of them on the stack, and copying these at once would take
  // longer than resizing a small row.
  void copy_rows(const std::byte* in, const plane_strides& in_strides, std::byte* out, const plane_strides& out_strides,
                 const range& rows) const;
  void copy_row(const std::byte* in_row, ptrdiff_t in_stride, std::byte* out_row, ptrdiff_t out_stride) const;
  void interpolate_rows(const std::byte* in, const plane_strides& in_strides, std::byte* out,
                        const plane_strides& out_strides, float* scratch, const range& rows) const;
  size_t ring_slot_count() const;
  size_t row_length() const { return static_cast<size_t>(column_taps_.in_size); }
  size_t resized_row_size() const { return padded_row_size(column_taps_.out_size); }
  ptrdiff_t element_size() const { return static_cast<ptrdiff_t>(element_bytes(type_)); }
  // Whether an output row is interpolated between two input rows. Otherwise it is equal to the first one.
  bool needs_next_row(size_t output_row) const { return row_taps_.weights[output_row] != 0; }
  const float* read_row_as_fp32(const std::byte* plane, plane_strides in_strides, int64_t row, float* fp32_row) const;

  axis_taps row_taps_, column_taps_;
  call_vector<tap_block> column_blocks_;  // `column_taps_` in blocks for the kernels
  VELTDataType type_;
  bool copies_elements_;
};

}  // namespace velt
