#include "ops/data_movement/classic/tile.h"

#include "foundation/element.h"
#include "foundation/filter.h"
#include "foundation/inner_loops.h"
#include "foundation/layout.h"
#include "foundation/precise_sums.h"
#include "ops/data_movement/pad/grow.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

struct tile_operands {
  view in, out;
  std::array<int64_t, max_rank> repeat_counts{};
};

bool load_view(const VELTNDArrayDescriptor& tensor, view& result) {
  return validate_ndarray_descriptor(tensor) == 0 && ndarray_to_canonical(tensor, result) == 0 && tensor.data;
}

// Stores how often the output repeats the input along each dimension. Returns false if the output's size isn't a
// multiple of the input's size.
bool compute_repeat_counts(tile_operands& tensors) {
  const view &in = tensors.in, &out = tensors.out;
  if (in.rank != out.rank) return false;
  for (size_t k = 0; k < in.rank; ++k) {
    if (out.size[k] % in.size[k] != 0) return false;
    tensors.repeat_counts[k] = static_cast<int64_t>(out.size[k] / in.size[k]);
  }
  return true;
}

bool load_and_check_operands(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out,
                             tile_operands& tensors) {
  if (!load_view(in, tensors.in) || !load_view(out, tensors.out))
    return log_error("VELT Tile: descriptor is illegal");
  if (in.data_type != out.data_type) return log_error("VELT Tile: data type check failed\n");
  if (!compute_repeat_counts(tensors)) return log_error("VELT Tile: output tensor size is not a multiple of input\n");
  return true;
}

// A row of equally spaced input elements, and their first copies in the output. Strides are in elements.
template <class T> struct gradient_row {
  T* in_delta;
  const T* out_delta;
  size_t size;
  ptrdiff_t in_stride, out_stride;
};

constexpr size_t max_gradient_row = 256;           // the sums of a row stay in L1

// Computes the gradients of a row of input elements, which a tile operation has repeated: each one is the sum of the
// gradients of all copies. `repeat_nest` has the offsets of the copies from the first one. If `accumulate` is set, adds
// the sums to the old gradients.
//
// `HasLongSums` tells that there are more than `max_fp32_terms` copies. It is a template parameter because
// `accumulate_sums` would delay short rows.
template <class T, bool HasLongSums>
void sum_row_of_copies(const gradient_row<T>& row, const loop_nest<1>& repeat_nest, bool accumulate) {
  std::array<float, max_gradient_row> sums;
  const auto in_element = [&](size_t i) -> T& { return row.in_delta[static_cast<ptrdiff_t>(i) * row.in_stride]; };
  const auto add_copies_in_range = [&](range copies) {
    const bool is_first_range = copies.begin == 0;
    if (is_first_range)
      for (size_t i = 0; i < row.size; ++i) sums[i] = accumulate ? to_float(in_element(i)) : 0;
    for_each_run(repeat_nest, copies, [&](const auto& repeat_offsets, size_t) {
      const T* const copy = row.out_delta + repeat_offsets[0];
      for (size_t i = 0; i < row.size; ++i) sums[i] += to_float(copy[static_cast<ptrdiff_t>(i) * row.out_stride]);
    });
  };
  // `accumulate_sums` calls the function for several ranges. It adds up their sums, and sets `sums` to 0 between them.
  if constexpr (HasLongSums)
    accumulate_sums(sums.data(), row.size, repeat_nest.run_count(), add_copies_in_range);
  else add_copies_in_range(all_runs(repeat_nest));
  for (size_t i = 0; i < row.size; ++i) in_element(i) = from_float<T>(sums[i]);
}

// Computes the gradients of all input elements of a tile operation, row by row. `row_nest` visits the input elements
// and their first copies in the output, and `repeat_nest` has the offsets of all copies from the first one. For
// example, if a row of 3 elements is repeated 4 times, these are 0, 3, 6 and 9. `HasLongSums` tells that there are more
// than `max_fp32_terms` copies of each element, whose sum needs partial sums.
template <class T, bool HasLongSums> void sum_all_rows_of_copies(const tile_operands& tensors, bool accumulate) {
  const view &in = tensors.in, &out = tensors.out;
  loop_nest<2> row_nest;                           // visits the input's elements and their first copies
  loop_nest<1> repeat_nest;
  for (size_t k = 0; k < in.rank; ++k) {
    row_nest.add_dimension(in.size[k], {in.stride[k], out.stride[k]});
    const ptrdiff_t copy_stride = static_cast<ptrdiff_t>(in.size[k]) * out.stride[k];
    repeat_nest.add_dimension(static_cast<size_t>(tensors.repeat_counts[k]), {copy_stride});
  }
  merge_dimensions(row_nest);
  const size_t inner_axis = find_inner_dimension(row_nest);
  const size_t inner_size = row_nest.size[inner_axis];
  const ptrdiff_t in_stride = row_nest.stride[0][inner_axis];
  const ptrdiff_t out_stride = row_nest.stride[1][inner_axis];
  row_nest.remove_dimension(inner_axis);

  for_each_run(row_nest, all_runs(row_nest), [&](const auto& row_offsets, size_t) {
    for_each_subrange({0, inner_size}, max_gradient_row, [&](range elements) {
      const auto first = static_cast<ptrdiff_t>(elements.begin);
      const gradient_row<T> row = {
          .in_delta = static_cast<T*>(in.data) + row_offsets[0] + first * in_stride,
          .out_delta = static_cast<const T*>(out.data) + row_offsets[1] + first * out_stride,
          .size = elements.size(),
          .in_stride = in_stride,
          .out_stride = out_stride};
      sum_row_of_copies<T, HasLongSums>(row, repeat_nest, accumulate);
    });
  });
}

// Computes the gradient of a tile operation's input: the gradient of each element is the sum of the gradients of all
// its copies.
template <class T> int compute_tile_gradient(const tile_operands& tensors, bool accumulate) {
  int64_t copy_count = 1;
  for (size_t k = 0; k < tensors.in.rank; ++k) copy_count *= tensors.repeat_counts[k];
  if (copy_count > int64_t{max_fp32_terms}) sum_all_rows_of_copies<T, true>(tensors, accumulate);
  else sum_all_rows_of_copies<T, false>(tensors, accumulate);
  return 0;
}

}  // namespace

int tile_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out) {
  tile_operands tensors;
  if (!load_and_check_operands(in, out, tensors)) return -1;
  // Copies elements as unsigned integers of the same size. This works for all types.
  const auto word_type = static_cast<VELTDataType>(0x40000 | 8 * get_data_size(in.data_type));
  if (!find_element_info(word_type)) return report_failure_with_errno("VELT Tile: data type check failed\n");
  tensors.in.data_type = tensors.out.data_type = word_type;
  return tile_tensor(tensors.out, tensors.in, std::span(tensors.repeat_counts).first(tensors.in.rank));
}

int tile_backward_direct_apply(const VELTNDArrayDescriptor& in_delta, const VELTNDArrayDescriptor& out_delta) {
  tile_operands tensors;
  if (!load_and_check_operands(in_delta, out_delta, tensors)) return -1;
  const bool accumulate = is_accumulated_gradient(&in_delta);
  switch (in_delta.data_type) {
    case VELTDataTypeFloat32: return compute_tile_gradient<float>(tensors, accumulate);
    case VELTDataTypeFloat16: return compute_tile_gradient<half>(tensors, accumulate);
    case VELTDataTypeBFloat16: return compute_tile_gradient<bf16>(tensors, accumulate);
    default:
      return report_failure_with_errno("VELT Tile: type %u not supported\n", in_delta.data_type);
  }
}

}  // namespace velt
