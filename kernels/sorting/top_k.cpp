#include "kernels/sorting/top_k.h"

#include "foundation/checked.h"
#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sorting/column_sorter.h"
#include "kernels/sorting/order_key.h"
#include "kernels/sorting/sort_indices.h"
#include "kernels/sorting/top_k_kernels.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>
#include <type_traits>

namespace velt {

bool supports_top_k(VELTDataType type) { return top_k_types::index_of(type) < top_k_types::size; }

namespace {

constexpr size_t max_sorted_length = (size_t{1} << 31) - 1;   // limit of `sort_indices`

// Returns whether any of n floating-point elements is a NaN. Without the sign, the bits of a NaN are a larger number
// than those of infinity. `Stride` is a number, or an integral_constant if the stride is known at compile time.
template <class Word, class Stride>
bool contains_nan_bits(const void* first_element, Stride stride, size_t n, Word infinity_bits) {
  const Word* element = static_cast<const Word*>(first_element);
  // This is an int, because the compiler can't vectorize the loop with a bool.
  int is_found = 0;
  for (size_t i = 0; i < n; ++i, element += stride)
    is_found |= static_cast<Word>(*element << 1) > static_cast<Word>(infinity_bits << 1);
  return is_found != 0;
}

template <class T> bool contains_nan(const void* first_element, ptrdiff_t stride, size_t n) {
  constexpr auto infinity_bits =
      std::bit_cast<uint_of_size<sizeof(T)>>(from_float<T>(std::numeric_limits<float>::infinity()));
  if (stride == 1)
    return contains_nan_bits(first_element, std::integral_constant<ptrdiff_t, 1>(), n, infinity_bits);
  return contains_nan_bits(first_element, stride, n, infinity_bits);
}

bool column_contains_nan(VELTDataType type, const void* first_element, ptrdiff_t stride, size_t n) {
  switch (type) {
    case VELTDataTypeFloat32: return contains_nan<float>(first_element, stride, n);
    case VELTDataTypeFloat16: return contains_nan<half>(first_element, stride, n);
    case VELTDataTypeBFloat16: return contains_nan<bf16>(first_element, stride, n);
    default: return false;                       // integers
  }
}

}  // namespace

// The buffer contains the positions of the results, followed by the scratch memory of the kernels. Both have room for
// eight columns, and for one more result than k.
top_k_search::top_k_search(VELTDataType type, bool ascending, size_t n, size_t k, bool are_indices_needed)
    : kernels_(select_kernels_for_cpu(top_k_kernel_table).kernels[top_k_types::index_of(type)]), n_(n), k_(k),
      type_(type), ascending_(ascending), are_indices_needed_(are_indices_needed),
      can_sort_(can_sort_indices(type) && n <= max_sorted_length) {
  constexpr size_t bytes_per_result = 8 * sizeof(uint32_t) + 16 * sizeof(uint64_t);
  if (const auto bytes = checked_mul(k + 1, bytes_per_result))
    buffer_ = allocate_call_buffer<std::byte>(*bytes, std::nothrow);
}

top_k_column top_k_search::make_kernel_arguments(const void* first_element, ptrdiff_t stride) const {
  uint32_t* const positions = reinterpret_cast<uint32_t*>(buffer_.get());
  return {.first_element = first_element,
          .stride = stride,
          .n = n_,
          .k = k_,
          .positions = positions,
          .scratch = positions + 8 * (k_ + 1),
          .are_indices_needed = are_indices_needed_};
}

void top_k_search::search_column(const void* first_element, ptrdiff_t stride) {
  // Columns with a NaN aren't sorted, because a sort would always put the NaN last.
  if (is_sort_faster() && !column_contains_nan(type_, first_element, stride, n_) && sort_column(first_element, stride))
    return;
  kernels_[ascending_].search_column(make_kernel_arguments(first_element, stride));
}

// Sorts the column. This needs space for n positions, which fit into the buffer: it has 160 bytes for each of k
// results, and k is at least n / 32 if sorting is faster. Returns false if an allocation fails.
bool top_k_search::sort_column(const void* first_element, ptrdiff_t stride) {
  int32_t* const positions = reinterpret_cast<int32_t*>(buffer_.get());
  return sort_first_indices(type_, n_, k_, first_element, stride, positions, ascending_);
}

void top_k_search::search_eight_columns(const void* first_element, ptrdiff_t stride) {
  kernels_[ascending_].search_eight_columns(make_kernel_arguments(first_element, stride));
}

void top_k_search::search_eight_columns_for_largest(const void* first_element, ptrdiff_t stride) {
  kernels_[0].search_eight_columns(make_kernel_arguments(first_element, stride));
}

const uint32_t* top_k_search::positions() const { return reinterpret_cast<const uint32_t*>(buffer_.get()); }

namespace {

// Replaces n elements, so that the smallest ones become the largest: inverts the signs of floating-point numbers, and all
// bits of integers.
template <class T> void reverse_element_order(void* elements, size_t n) {
  using word = uint_of_size<sizeof(T)>;
  constexpr word all_bits = std::numeric_limits<word>::max();
  constexpr word inverted_bits = std::integral<T> ? all_bits : static_cast<word>(all_bits - all_bits / 2);
  word* const words = static_cast<word*>(elements);
  for (size_t i = 0; i < n; ++i) words[i] ^= inverted_bits;
}
void reverse_order(VELTDataType type, void* elements, size_t n) {
  dispatch_by_type(type, [&]<class T>(std::type_identity<T>) {
    if constexpr (top_k_types::index_of(data_type_of<T>) < top_k_types::size) reverse_element_order<T>(elements, n);
  });
}

// Columns of a tensor with a constant stride between them.
struct strided_columns {
  std::byte* data;
  ptrdiff_t column_stride, element_stride;  // strides in elements: from one column to the next, and within a column
  size_t element_size;       // size of an element in bytes

  strided_columns(const view& v, ptrdiff_t offset, ptrdiff_t column_stride, size_t axis)
      : data(static_cast<std::byte*>(v.data)), column_stride(column_stride), element_stride(v.stride[axis]),
        element_size(element_bytes(v.data_type)) {
    if (data) data += offset * static_cast<ptrdiff_t>(element_size);
  }
  std::byte* first_element(size_t column) const { return element_ptr(column, 0); }
  std::byte* element_ptr(size_t column, size_t position) const {
    const ptrdiff_t offset =
        static_cast<ptrdiff_t>(column) * column_stride + static_cast<ptrdiff_t>(position) * element_stride;
    return data + offset * static_cast<ptrdiff_t>(element_size);
  }
};

// Copies an element of 1, 2 or 4 bytes. With a constant size, the compiler doesn't call memcpy.
void copy_element(std::byte* out, const void* in, size_t element_size) {
  if (element_size == 4) std::memcpy(out, in, 4);
  else if (element_size == 2) std::memcpy(out, in, 2);
  else std::memcpy(out, in, 1);
}

// The operands of a top-k search, and a loop nest over all columns. The nest has the strides between columns in
// `values`, `indices` and `input`, in this order. Without indices, it has those of `values` twice.
struct top_k_operands {
  const view& input;
  const view& values;
  const view& indices;                           // has no data if the indices aren't needed
  size_t axis;
  bool ascending;
  loop_nest<3> column_nest;

  size_t column_length() const { return input.size[axis]; }
  size_t result_count() const { return values.size[axis]; }
  // Number of results that are elements of the input. The remaining results are 0.
  size_t valid_count() const { return std::min(column_length(), result_count()); }
};

// Returns whether successive columns are adjacent in all operands, and no operand has gaps between its elements. Such
// columns are searched eight at once. In ascending order, this may exchange equal elements, so the results depend on
// this condition.
bool are_columns_adjacent(const top_k_operands& operands) {
  // The dimensions may be in any order.
  const auto has_no_gaps = [](const view& tensor) { return spanned_elements(tensor) == element_count(tensor); };
  const bool has_unit_strides = std::ranges::all_of(
      operands.column_nest.stride, [](const auto& strides_of_operand) { return strides_of_operand[0] == 1; });
  return has_unit_strides && has_no_gaps(operands.input) && has_no_gaps(operands.values) &&
         (!operands.indices.data || has_no_gaps(operands.indices));
}

// Eight columns are transposed and searched at once if they have up to `max_transposed_length` elements, and up to
// `max_transposed_results` results are needed.
constexpr size_t max_transposed_length = 256, max_transposed_results = 49;

// Whether eight contiguous columns are transposed and searched together. Limits are measured.
bool can_transpose_columns(const top_k_operands& operands, const top_k_search& search) {
  const size_t n = operands.column_length(), k = operands.valid_count();
  if (n > max_transposed_length || k > max_transposed_results) return false;
  if (!operands.ascending) return true;
  // The order of the elements has to be reversed, too. This takes longer than it saves if columns are sorted, or if
  // only the best element of a long one is needed.
  constexpr size_t max_length_for_one_result = 64;
  return !search.is_sort_faster() && (k > 1 || n <= max_length_for_one_result);
}

// Searches columns, eight at once if this is possible and faster.
class column_searcher {
 public:
  explicit column_searcher(const top_k_operands& operands)
      : search_(operands.input.data_type, operands.ascending, operands.column_length(), operands.valid_count(),
                operands.indices.data != nullptr),
        type_(operands.input.data_type), column_length_(operands.column_length()),
        are_columns_adjacent_(velt::are_columns_adjacent(operands)),
        ascending_(operands.ascending), can_transpose_(can_transpose_columns(operands, search_)) {}
  // Returns false if an allocation failed.
  explicit operator bool() const { return static_cast<bool>(search_); }

  // Searches the columns from `first_column` on, and returns their number, which is 8 or 1. There are `remaining_count`
  // columns from there on. Result i of column `first_column + c` is positions()[i * number + c].
  size_t search_next_columns(const strided_columns& in, size_t first_column, size_t remaining_count) {
    if (remaining_count >= 8 && try_search_eight(in, first_column)) return 8;
    search_.search_column(in.first_element(first_column), in.element_stride);
    return 1;
  }
  const uint32_t* positions() const { return search_.positions(); }
  bool is_sort_faster() const { return search_.is_sort_faster(); }

 private:
  // Searches eight columns at once, from `first_column` on, or returns false if this isn't possible or not faster. The
  // kernel needs adjacent columns: the first elements of all columns are adjacent in memory, then the second elements,
  // and so on. Columns of contiguous elements are transposed first.
  bool try_search_eight(const strided_columns& in, size_t first_column) {
    if (search_.is_sort_faster() && column_length_ > max_transposed_length) return false;
    const std::byte* const first_element = in.first_element(first_column);
    if (are_columns_adjacent_) {
      search_.search_eight_columns(first_element, in.element_stride);
      return true;
    }
    const bool are_columns_contiguous = in.element_stride == 1 && in.column_stride > 0;
    if (!can_transpose_ || !are_columns_contiguous) return false;
    transpose_2d(in.element_size, {.width = column_length_, .height = 8},
                 {first_element, static_cast<size_t>(in.column_stride)}, {transposed_, 8});
    constexpr ptrdiff_t packed_stride = 1;
    // Transposing must not change the results. With a NaN, they could differ from those of a search of single columns.
    if (column_contains_nan(type_, transposed_, packed_stride, 8 * column_length_)) return false;
    // In ascending order, the kernel could exchange equal elements.
    if (ascending_) reverse_order(type_, transposed_, 8 * column_length_);
    search_.search_eight_columns_for_largest(transposed_, 8);
    return true;
  }

  top_k_search search_;
  const VELTDataType type_;
  const size_t column_length_;
  const bool are_columns_adjacent_;
  const bool ascending_;
  const bool can_transpose_;
  alignas(64) std::byte transposed_[8 * max_transposed_length * sizeof(float)];
};

// The columns of both results.
struct result_columns {
  strided_columns values, indices;
  size_t valid_count, result_count;              // number of results that were found in each column, and of all results

  void write(size_t column, size_t result, const void* value, uint32_t position) const {
    copy_element(values.element_ptr(column, result), value, values.element_size);
    if (indices.data) copy_element(indices.element_ptr(column, result), &position, indices.element_size);
  }
};

// Writes the results of `column_count` columns from `first_column` on. Result i of column `first_column + c` is the
// element of `in` at positions[i * column_count + c]. If fewer than `result_count` elements were found, the remaining
// results are 0. Copies the structures, and isn't inlined, so that strides stay in registers between stores.
[[gnu::noinline]] void write_columns(const result_columns& result_arguments, const strided_columns& input,
                                     size_t first_column, size_t column_count, const uint32_t* positions) {
  const result_columns results = result_arguments;
  const strided_columns in = input;
  constexpr uint32_t zero = 0;
  for (size_t i = 0; i < results.valid_count; ++i)
    for (size_t c = 0; c < column_count; ++c) {
      const uint32_t position = positions[i * column_count + c];
      results.write(first_column + c, i, in.element_ptr(first_column + c, position), position);
    }
  for (size_t i = results.valid_count; i < results.result_count; ++i)
    for (size_t c = 0; c < column_count; ++c) results.write(first_column + c, i, &zero, 0);
}

// Whether each column is contiguous in all operands, and no results remain 0. Then `write_contiguous_column` is faster
// than `write_columns`.
bool has_contiguous_columns(const top_k_operands& operands) {
  const size_t axis = operands.axis;
  const view& indices = operands.indices;
  const bool has_contiguous_indices =
      !indices.data || (indices.data_type == VELTDataTypeInt32 && indices.stride[axis] == 1);
  return operands.input.stride[axis] == 1 && operands.values.stride[axis] == 1 && has_contiguous_indices &&
         operands.valid_count() == operands.result_count();
}
void write_contiguous_column(const result_columns& results, const strided_columns& in, size_t column,
                             const uint32_t* positions) {
  const size_t n = results.result_count;
  gather_elements(in.element_size, n, in.first_element(column), positions, results.values.first_element(column));
  if (results.indices.data) std::memcpy(results.indices.first_element(column), positions, n * sizeof(uint32_t));
}

// Whether a `column_sorter` can find the results, and is faster than sorting the columns one by one or searching eight
// at a time. It needs columns that are adjacent in all operands.
bool can_sort_adjacent_columns(const top_k_operands& operands) {
  const size_t n = operands.column_length(), k = operands.result_count();
  constexpr size_t min_results = 50;             // for fewer, searching eight columns at a time is faster
  if (k < min_results || k > n || n > column_sorter::max_length) return false;
  // In ascending order, searching eight columns at a time may exchange equal elements, which sorting doesn't.
  if (operands.ascending && n <= max_transposed_length) return false;
  const auto has_adjacent_columns = [&](const view& tensor, size_t operand) {
    return operands.column_nest.stride[operand][0] == 1 && tensor.stride[operands.axis] > 0;
  };
  if (operands.column_nest.rank == 0) return false;
  if (!has_adjacent_columns(operands.values, 0) || !has_adjacent_columns(operands.input, 2)) return false;
  const view& indices = operands.indices;
  return !indices.data || (indices.data_type == VELTDataTypeInt32 && has_adjacent_columns(indices, 1));
}

// Sorts the loaded columns. Returns false if one of them has a NaN, which a sort would always put last, or if an
// allocation fails.
bool sort_loaded_columns(column_sorter& sorter, const top_k_operands& operands, size_t column_count) {
  constexpr ptrdiff_t packed_stride = 1;
  for (size_t c = 0; c < column_count; ++c) {
    if (column_contains_nan(operands.input.data_type, sorter.column(c), packed_stride, operands.column_length()))
      return false;
    if (!sorter.sort_column(c)) return false;
  }
  return true;
}

// Sorts adjacent columns, and writes the k best elements of each. Stops at columns for which `sort_loaded_columns`
// returns false, and returns the number of columns before them.
[[gnu::noinline]] size_t sort_first_columns(const top_k_operands& operands, const strided_columns& in,
                                            const result_columns& results, size_t column_count) {
  column_sorter sorter(operands.input.data_type, operands.column_length(), results.result_count, operands.ascending);
  const strided_columns &values = results.values, &indices = results.indices;
  for (size_t column = 0; column < column_count;) {
    const size_t loaded_count = std::min(column_count - column, sorter.columns_per_load());
    sorter.load_columns(in.first_element(column), static_cast<size_t>(in.element_stride), loaded_count);
    if (!sort_loaded_columns(sorter, operands, loaded_count)) return column;
    sorter.write_elements(values.first_element(column), static_cast<size_t>(values.element_stride));
    if (indices.data)
      sorter.write_positions(indices.first_element(column), static_cast<size_t>(indices.element_stride));
    column += loaded_count;
  }
  return column_count;
}

// Searches the columns in `column_range`, and writes the k best elements of each column and their positions. If a
// column has fewer than k elements, the remaining results are 0. Returns false if an allocation fails.
bool search_columns(const top_k_operands& operands, range column_range) {
  column_searcher searcher(operands);
  if (!searcher) return false;
  const bool are_contiguous = has_contiguous_columns(operands);
  const bool sorts_columns = searcher.is_sort_faster() && can_sort_adjacent_columns(operands);
  const auto& [value_strides, index_strides, input_strides] = operands.column_nest.stride;
  for_each_inner_loop(operands.column_nest, column_range, [&](const auto& offsets, size_t column_count) {
    const auto [value_offset, index_offset, input_offset] = offsets;
    const strided_columns in(operands.input, input_offset, input_strides[0], operands.axis);
    const result_columns results = {
        .values = strided_columns(operands.values, value_offset, value_strides[0], operands.axis),
        .indices = strided_columns(operands.indices, index_offset, index_strides[0], operands.axis),
        .valid_count = operands.valid_count(),
        .result_count = operands.result_count()};
    size_t column = sorts_columns ? sort_first_columns(operands, in, results, column_count) : 0;
    while (column < column_count) {
      const size_t searched_count = searcher.search_next_columns(in, column, column_count - column);
      if (are_contiguous && searched_count == 1) write_contiguous_column(results, in, column, searcher.positions());
      else write_columns(results, in, column, searched_count, searcher.positions());
      column += searched_count;
    }
  });
  return true;
}

// Returns the number of successive columns that one thread should search, or a divisor of this number.
size_t columns_per_unit(const top_k_operands& operands) {
  const bool are_searched_separately =
      operands.input.stride[operands.axis] == 1 && operands.column_length() > max_transposed_length;
  if (are_searched_separately) return 1;
  const loop_nest<3>& nest = operands.column_nest;
  const bool consists_of_groups_of_eight = nest.rank < 2 || nest.size[0] % 8 == 0;
  return consists_of_groups_of_eight ? 8 : nest.size[0];
}

}  // namespace

// Writes the k best elements of each column of `input` to `values`, and their positions to `indices`. A column has the
// elements along `axis`. `column_nest` has the loops over all columns, which are split into chunks for threads.
bool find_top_k(const view& input, const view& values, const view& indices, size_t axis, bool ascending,
                bool single_thread) {
  if (element_count(values) == 0) return true;
  if (input.size[axis] == 0) {                   // without elements, all results are 0
    canonical_zero_fill(values, values.data);
    if (indices.data) canonical_zero_fill(indices, indices.data);
    return true;
  }

  loop_nest<3> column_nest;
  const view& index_layout = indices.data ? indices : values;
  for (size_t k = 0; k < input.rank; ++k)
    if (k != axis)
      column_nest.add_dimension(input.size[k], {values.stride[k], index_layout.stride[k], input.stride[k]});
  remove_unit_dimensions(column_nest);
  sort_by_output_stride(column_nest);
  merge_dimensions(column_nest);
  const top_k_operands operands = {.input = input,
                                   .values = values,
                                   .indices = indices,
                                   .axis = axis,
                                   .ascending = ascending,
                                   .column_nest = column_nest};

  // Cost of comparing an element, relative to the cost of adding an element to a sum.
  constexpr size_t element_cost = 4;
  work_split split = split_groups({.run_count = column_nest.run_count(),
                                   .run_length = column_nest.run_length,
                                   .group_size = element_cost * operands.column_length(),
                                   .single_thread = single_thread});
  // Columns that can be searched together stay in one chunk. Otherwise, results would depend on whether several threads
  // are allowed, because searching eight columns at once may exchange equal elements.
  split.runs_per_chunk = round_up(split.runs_per_chunk, columns_per_unit(operands));
  std::atomic<bool> succeeded = true;
  for_each_chunk_of_runs(split, [&](range column_range) {
    if (!search_columns(operands, column_range)) succeeded = false;
  });
  return succeeded;
}

}  // namespace velt
