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

bool load_and_check_operands(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out,
                             tile_operands& tensors) {
  if (validate_ndarray_descriptor(in) != 0 || validate_ndarray_descriptor(out) != 0 ||
      ndarray_to_canonical(in, tensors.in) != 0 || ndarray_to_canonical(out, tensors.out) != 0 || !in.data ||
      !out.data)
    return log_error("VELT Tile: descriptor is illegal");
  if (in.data_type != out.data_type) return log_error("VELT Tile: data type check failed\n");
  const view &in_view = tensors.in, &out_view = tensors.out;
  bool is_multiple = in_view.rank == out_view.rank;
  for (size_t k = 0; is_multiple && k < in_view.rank; ++k) {
    is_multiple = out_view.size[k] % in_view.size[k] == 0;
    tensors.repeat_counts[k] = static_cast<int64_t>(out_view.size[k] / in_view.size[k]);
  }
  return is_multiple || log_error("VELT Tile: output tensor size is not a multiple of input\n");
}

// Computes the gradient of a tile operation's input: the gradient of each element is the sum of the gradients of all
// its copies.
template <class T, bool uses_precise_sums> void sum_gradients_of_copies(const tile_operands& tensors, bool accumulate) {
  const auto& [in, out, reps] = tensors;
  T* const in_delta = static_cast<T*>(in.data);
  const T* const out_delta = static_cast<const T*>(out.data);
  loop_nest<2> nest;
  loop_nest<1> repeat_nest;
  for (size_t k = 0; k < in.rank; ++k) {
    nest.add_dimension(in.size[k], {in.stride[k], out.stride[k]});
    repeat_nest.add_dimension(static_cast<size_t>(reps[k]), {static_cast<ptrdiff_t>(in.size[k]) * out.stride[k]});
  }
  merge_dimensions(nest);
  const size_t inner_axis = find_inner_dimension(nest), inner_size = nest.size[inner_axis];
  const ptrdiff_t in_stride = nest.stride[0][inner_axis], out_stride = nest.stride[1][inner_axis];
  nest.remove_dimension(inner_axis);
  std::array<float, 256> sums;
  for_each_run(nest, all_runs(nest), [&](const auto& run_offsets, size_t) {
    for (size_t first = 0; first < inner_size; first += sums.size()) {
      const size_t count = std::min(sums.size(), inner_size - first);
      const auto inner_offset = static_cast<ptrdiff_t>(first);
      T* const in_row = in_delta + run_offsets[0] + inner_offset * in_stride;
      const T* const out_row = out_delta + run_offsets[1] + inner_offset * out_stride;
      const auto add_copies_in_range = [&](range repetitions) {
        for (size_t i = 0; i < count && repetitions.begin == 0; ++i)
          sums[i] = accumulate ? to_float(in_row[static_cast<ptrdiff_t>(i) * in_stride]) : 0;
        for_each_run(repeat_nest, repetitions, [&](const auto& repeat_offsets, size_t) {
          for (size_t i = 0; i < count; ++i)
            sums[i] += to_float(out_row[repeat_offsets[0] + static_cast<ptrdiff_t>(i) * out_stride]);
        });
      };
      if constexpr (uses_precise_sums)
        accumulate_sums(sums.data(), count, repeat_nest.run_count(), add_copies_in_range);
      else add_copies_in_range(all_runs(repeat_nest));
      for (size_t i = 0; i < count; ++i) in_row[static_cast<ptrdiff_t>(i) * in_stride] = from_float<T>(sums[i]);
    }
  });
}

template <class T> int compute_tile_gradient(const tile_operands& tensors, bool accumulate) {
  const bool uses_precise_sums = element_count(tensors.out) / max_fp32_terms > element_count(tensors.in);
  (uses_precise_sums ? sum_gradients_of_copies<T, true> : sum_gradients_of_copies<T, false>)(tensors, accumulate);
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
