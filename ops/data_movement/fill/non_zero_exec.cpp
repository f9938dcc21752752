#include "foundation/index_types.h"
#include "foundation/work_split.h"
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

// Calls execute(elements) with the elements of `tensor`, read as unsigned integers. An element counts as 0 if it has no
// bit of the mask. The masks for floating-point types exclude the sign bit, so -0 counts as 0. Returns false if the
// tensor's type isn't supported.
bool with_raw_elements(const view& tensor, auto&& execute) {
  const auto execute_with_mask = [&]<class Word>(Word nonzero_mask) {
    execute(raw_elements<Word>{.data = static_cast<const Word*>(tensor.data), .nonzero_mask = nonzero_mask});
    return true;
  };
  switch (tensor.data_type) {
    case VELTDataTypeFloat16: return execute_with_mask(uint16_t{0x7fff});
    case VELTDataTypeFloat32: return execute_with_mask(uint32_t{0x7fffffff});
    case VELTDataTypeInt32: return execute_with_mask(uint32_t{0xffffffff});
    case VELTDataTypeBoolean: return execute_with_mask(uint8_t{0xff});
    default: return false;
  }
}

// The number of elements that are searched at once.
template <class Word> constexpr size_t block_size = 64 / sizeof(Word);

// Whether all elements of a block are 0. The elements must be contiguous.
template <class Word> bool is_zero_block(const Word* elements, Word nonzero_mask) {
  Word combined_bits = 0;
  for (size_t i = 0; i < block_size<Word>; ++i) combined_bits |= elements[i];
  return (combined_bits & nonzero_mask) == 0;
}

// Stores the columns of a row's non-zero elements in `found_columns`, and returns their number. Only searches the
// columns in a range, which has at most `block_size` columns.
template <class Word>
size_t find_non_zero_columns(const Word* row, ptrdiff_t stride, Word nonzero_mask, range columns,
                             int32_t* found_columns) {
  size_t found_count = 0;
  for (size_t i = columns.begin; i < columns.end; ++i) {
    // Stores each index without a branch, which would often be mispredicted. If the element is 0, the next index
    // overwrites the stored one.
    found_columns[found_count] = static_cast<int32_t>(i);
    const bool is_non_zero = (row[static_cast<ptrdiff_t>(i) * stride] & nonzero_mask) != 0;
    found_count += is_non_zero ? 1 : 0;
  }
  return found_count;
}

// Finds the non-zero elements, block by block in row-major order, and calls process_block(row, columns) for each block
// that may have some. `columns` are the indices of the non-zero elements in the last dimension. `row` is the index of
// the row, if all other dimensions are merged. An element counts as 0 if it has no bit of `nonzero_mask`.
template <class Word>
void for_each_block_of_non_zeros(const view& tensor, const raw_elements<Word>& elements, auto&& process_block) {
  const size_t last_axis = tensor.rank - 1;
  const size_t row_length = tensor.size[last_axis];
  const ptrdiff_t stride = tensor.stride[last_axis];
  loop_nest<1> row_nest;
  for (size_t k = last_axis; k-- > 0;) row_nest.add_dimension(tensor.size[k], {tensor.stride[k]});
  size_t row = 0;
  for_each_run(row_nest, all_runs(row_nest), [&](const auto& row_offsets, size_t) {
    const Word* const row_data = elements.data + row_offsets[0];
    std::array<int32_t, block_size<Word>> found_columns;
    for_each_subrange({0, row_length}, block_size<Word>, [&](range columns) {
      const bool is_contiguous_block = stride == 1 && columns.size() == block_size<Word>;
      if (is_contiguous_block && is_zero_block(row_data + columns.begin, elements.nonzero_mask)) return;
      const size_t found_count =
          find_non_zero_columns(row_data, stride, elements.nonzero_mask, columns, found_columns.data());
      process_block(row, std::span<const int32_t>(found_columns).first(found_count));
    });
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

// Writes the coordinates of non-zero elements of a tensor as rows of `out`.
class coordinate_writer {
 public:
  coordinate_writer(const view& out, const view& tensor) : out_(out), tensor_(tensor) {}

  // Writes the coordinates of elements in the same row of the tensor: a row of `out` for each element, and a column for
  // each dimension. `columns` are their indices in the last dimension. `row` is their index in all other dimensions,
  // merged to one. For example, in a tensor [2, 3, 4], row 4 has the coordinates 1, 1. Writes nothing if `out` has too
  // few rows.
  void write(size_t row, std::span<const int32_t> columns) {
    const size_t first_out_row = element_count_;
    element_count_ += columns.size();
    if (element_count_ > out_.size[0]) return;
    const ptrdiff_t row_stride = out_.stride[0], axis_stride = out_.stride[1];
    int32_t* const out_rows = static_cast<int32_t*>(out_.data) + static_cast<ptrdiff_t>(first_out_row) * row_stride;
    const auto coordinate = [=](size_t i, size_t axis) -> int32_t& {
      return out_rows[static_cast<ptrdiff_t>(i) * row_stride + static_cast<ptrdiff_t>(axis) * axis_stride];
    };
    const size_t last_axis = tensor_.rank - 1;
    for (size_t i = 0; i < columns.size(); ++i) coordinate(i, last_axis) = columns[i];
    size_t remaining_index = row;
    for (size_t k = last_axis; k-- > 0;) {
      const auto row_index = static_cast<int32_t>(remaining_index % tensor_.size[k]);
      for (size_t i = 0; i < columns.size(); ++i) coordinate(i, k) = row_index;
      remaining_index /= tensor_.size[k];
    }
  }
  size_t element_count() const { return element_count_; }  // including elements for which `out` has no row

 private:
  const view &out_, &tensor_;
  size_t element_count_ = 0;
};

}  // namespace

int execute_non_zero_op(const OpCall&, const view& out, const view& in) {
  if (out.size[1] != in.rank) return -1;
  coordinate_writer writer(out, in);
  const bool is_supported = with_raw_elements(in, [&](const auto& elements) {
    for_each_block_of_non_zeros(
        in, elements, [&](size_t row, std::span<const int32_t> columns) { writer.write(row, columns); });
  });
  return is_supported && writer.element_count() == out.size[0] ? 0 : -1;
}

// Infers the shape of the list of coordinates, which has a row for each non-zero element. If the elements aren't known
// yet, the number of rows is one of its limits: 0 if the caller explores what small sizes lead to, and otherwise the
// number of all elements.
int deduce_non_zero_shape(const ShapeCall& call) {
  const QEF::shape sizes = input_sizes(call);
  if (!sizes.known()) return call.is_executing ? -1 : mark_sizes_unknown(call);
  if (!call.are_input_values_known(0)) {
    const int64_t max_count = call.should_assume_empty() ? 0 : QEF::shape_rules::count_elements(sizes.sizes());
    const int status = write_output_shape(call, no_error, {max_count, sizes.rank});
    return status != 0 ? status : shapes_incomplete;
  }
  for (const int64_t size : sizes.sizes())
    if (!can_hold_indices(VELTDataTypeInt32, size)) return call.fail(unsupported, index_type_too_small);
  const view in = make_tensor_view(call.context, call.input());
  int64_t non_zero_count = 0;
  const bool has_elements = in.rank != 0 && element_count(in) != 0;
  if (has_elements) {
    if (!in.data) return -1;
    // Other types count as empty here, and `execute_non_zero_op` rejects them.
    with_raw_elements(
        in, [&](const auto& elements) { non_zero_count = static_cast<int64_t>(count_non_zero(in, elements)); });
  }
  return write_output_shape(call, no_error, {non_zero_count, sizes.rank});
}

}  // namespace velt
