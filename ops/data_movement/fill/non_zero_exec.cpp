#include "foundation/index_types.h"
#include "foundation/loop_nest.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "qef/shape_rule_parts.h"

#include <algorithm>
#include <array>
#include <span>

namespace velt {
namespace {

// The elements of a tensor, read as unsigned integers. An element counts as 0 if (element & nonzero_mask) == 0. For
// floating-point types, the mask excludes the sign bit, so -0 counts as 0. NaN doesn't count as 0.
template <class Word> struct raw_elements { const Word* data; Word nonzero_mask; };

// Calls execute(elements) with the elements of `tensor`, read as unsigned integers. Returns false if the tensor's type
// isn't supported.
bool with_raw_elements(const view& tensor, auto&& execute) {
  const auto execute_with_mask = [&]<class Word>(Word mask) {
    return execute(raw_elements<Word>{static_cast<const Word*>(tensor.data), mask});
  };
  switch (tensor.data_type) {
    case VELTDataTypeFloat16: return execute_with_mask(uint16_t{0x7fff}), true;
    case VELTDataTypeFloat32: return execute_with_mask(0x7fffffffu), true;
    case VELTDataTypeInt32: return execute_with_mask(~uint32_t{0}), true;
    case VELTDataTypeBoolean: return execute_with_mask(uint8_t{0xff}), true;
    default: return false;
  }
}

// Finds the non-zero elements, block by block in row-major order, and calls process_block(row, columns) for each block
// that may have some. `columns` are the indices of the non-zero elements in the last dimension. `row` is the index of
// the row, if all other dimensions are merged.
template <class Word>
void for_each_block_of_non_zeros(const view& tensor, const raw_elements<Word>& elements, auto&& process_block) {
  const size_t last_axis = tensor.rank - 1, row_length = tensor.size[last_axis];
  const ptrdiff_t stride = tensor.stride[last_axis];
  loop_nest<1> row_nest;
  for (size_t k = last_axis; k-- > 0;) row_nest.add_dimension(tensor.size[k], {tensor.stride[k]});
  if (row_length == 0) return;
  size_t row = 0;
  for_each_run(row_nest, all_runs(row_nest), [&](const auto& run_offsets, size_t) {
    const Word* const row_data = elements.data + run_offsets[0];
    constexpr size_t block_size = 64 / sizeof(Word);
    std::array<int32_t, block_size> columns;
    for (size_t first = 0; first < row_length; first += block_size) {
      const size_t end = std::min(row_length, first + block_size);
      if (stride == 1 && end - first == block_size) {
        Word combined_bits = 0;
        for (size_t i = 0; i < block_size; ++i) combined_bits |= row_data[first + i];
        if (!(combined_bits & elements.nonzero_mask)) continue;
      }
      // Stores each index without a branch, which would often be mispredicted. If the element is 0, the next index
      // overwrites the stored one.
      size_t non_zero_count = 0;
      for (size_t i = first; i < end; ++i) {
        columns[non_zero_count] = static_cast<int32_t>(i);
        non_zero_count += (row_data[static_cast<ptrdiff_t>(i) * stride] & elements.nonzero_mask) != 0;
      }
      process_block(row, std::span<const int32_t>(columns).first(non_zero_count));
    }
    ++row;
  });
}

template <class Word> size_t count_non_zero(const view& tensor, const raw_elements<Word>& elements) {
  loop_nest<1> nest;
  for (size_t k = tensor.rank; k-- > 0;) nest.add_dimension(tensor.size[k], {tensor.stride[k]});
  merge_into_run(nest);
  size_t count = 0;
  for_each_run(nest, all_runs(nest), [&](const auto& run_offsets, size_t run_length) {
    for (size_t i = 0; i < run_length; ++i)
      count += (elements.data[run_offsets[0] + static_cast<ptrdiff_t>(i)] & elements.nonzero_mask) != 0;
  });
  return count;
}

}  // namespace

// Writes the coordinates of each non-zero element as a row of `out`.
int execute_non_zero_op(const OpCall&, const view& out, const view& in) {
  if (out.size[1] != in.rank) return -1;
  auto* const first_coordinate = static_cast<int32_t*>(out.data);
  size_t written_count = 0;
  const bool is_supported = with_raw_elements(in, [&](const auto& elements) {
    for_each_block_of_non_zeros(in, elements, [&](size_t row, std::span<const int32_t> columns) {
      int32_t* out_row = first_coordinate + static_cast<ptrdiff_t>(written_count) * out.stride[0];
      written_count += columns.size();
      if (written_count > out.size[0]) return;
      std::array<int32_t, max_rank> row_indices;
      const size_t last_axis = in.rank - 1;
      for (size_t k = last_axis; k-- > 0; row /= in.size[k]) row_indices[k] = static_cast<int32_t>(row % in.size[k]);
      for (size_t k = 0; k < last_axis; ++k, out_row += out.stride[1])
        for (size_t i = 0; i < columns.size(); ++i) out_row[static_cast<ptrdiff_t>(i) * out.stride[0]] = row_indices[k];
      for (size_t i = 0; i < columns.size(); ++i) out_row[static_cast<ptrdiff_t>(i) * out.stride[0]] = columns[i];
    });
  });
  return is_supported && written_count == out.size[0] ? 0 : -1;
}

int deduce_non_zero_shape(const ShapeCall& call) {
  const QEF::shape sizes = input_sizes(call);
  if (!sizes.known()) return call.is_executing ? -1 : mark_sizes_unknown(call);
  // If the elements aren't known yet, the upper bound for the number of non-zero elements is the number of all
  // elements.
  if (!call.are_input_values_known(0)) {
    const int64_t count = call.should_assume_empty() ? 0 : QEF::shape_rules::count_elements(sizes.sizes());
    const int status = write_output_shape(call, {}, {count, sizes.rank});
    // Returns 2 because the output's size depends on values that are only known when the operation is executed.
    return status ? status : 2;
  }
  for (const int64_t size : sizes.sizes())
    if (!can_hold_indices(VELTDataTypeInt32, size)) return call.fail(unsupported, index_type_too_small);
  const view in = make_tensor_view(call.context, call.input());
  int64_t non_zero_count = 0;
  if (in.rank != 0 && element_count(in) != 0) {
    if (!in.data) return -1;
    with_raw_elements(
        in, [&](const auto& elements) { non_zero_count = static_cast<int64_t>(count_non_zero(in, elements)); });
  }
  return write_output_shape(call, {}, {non_zero_count, sizes.rank});
}

}  // namespace velt
