#include "kernels/sorting/top_k.h"

#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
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

// Returns whether any of n floating-point elements is a NaN. Without the sign, the bits of a NaN are a larger number
// than those of infinity.
template <class Word>
bool contains_nan_bits(const void* first_element, ptrdiff_t stride, size_t n, Word infinity_bits) {
  const auto scan = [&](auto known_stride) {
    const Word* element = static_cast<const Word*>(first_element);
    // This is an int, because the compiler can't vectorize the loop with a bool.
    int is_found = 0;
    for (size_t i = 0; i < n; ++i, element += known_stride)
      is_found |= static_cast<Word>(*element << 1) > static_cast<Word>(infinity_bits << 1);
    return is_found != 0;
  };
  return stride == 1 ? scan(std::integral_constant<ptrdiff_t, 1>()) : scan(stride);
}
bool column_contains_nan(VELTDataType type, const void* first_element, ptrdiff_t stride, size_t n) {
  return type == VELTDataTypeFloat32    ? contains_nan_bits<uint32_t>(first_element, stride, n, 0x7f800000)
         : type == VELTDataTypeFloat16  ? contains_nan_bits<uint16_t>(first_element, stride, n, 0x7c00)
         : type == VELTDataTypeBFloat16 ? contains_nan_bits<uint16_t>(first_element, stride, n, 0x7f80)
                                        : false;
}

}  // namespace

// The buffer contains the positions of the results, followed by the scratch memory of the kernels.
top_k_search::top_k_search(VELTDataType type, bool ascending, size_t n, size_t k)
    : kernels_(&select_kernels_for_cpu(top_k_kernel_table).kernels[top_k_types::index_of(type)][ascending]), n_(n),
      k_(k), type_(type), ascending_(ascending), can_sort_(can_sort_indices(type) && n < size_t{1} << 31) {
  constexpr size_t bytes_per_result = 8 * sizeof(uint32_t) + 16 * sizeof(uint64_t);
  if (const auto bytes = checked_mul(k + 1, bytes_per_result))
    buffer_.reset(new (std::nothrow) std::byte[*bytes]);
}

void top_k_search::search_column(const void* first_element, ptrdiff_t stride) {
  uint32_t* const positions = reinterpret_cast<uint32_t*>(buffer_.get());
  // Sorts the whole column. The result has n positions, which fit into the buffer: it has 160 bytes for each of k
  // results, and k is at least n / 32. Columns with a NaN aren't sorted, because a sort would always put the NaN last.
  if (is_sort_faster() && !column_contains_nan(type_, first_element, stride, n_) &&
      sort_indices(type_, n_, first_element, stride, reinterpret_cast<int32_t*>(positions), 1, ascending_))
    return;
  kernels_->search_column({first_element, stride, n_, k_, positions, positions + 8 * (k_ + 1)});
}

void top_k_search::search_eight_columns(const void* first_element, ptrdiff_t stride) {
  uint32_t* const positions = reinterpret_cast<uint32_t*>(buffer_.get());
  kernels_->search_eight_columns({first_element, stride, n_, k_, positions, positions + 8 * (k_ + 1)});
}

const uint32_t* top_k_search::positions() const { return reinterpret_cast<const uint32_t*>(buffer_.get()); }

namespace {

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

// Eight rows are transposed and searched at once if they have up to `max_transposed_length` elements, and up to
// `max_transposed_results` results are needed.
constexpr size_t max_transposed_length = 256, max_transposed_results = 49;

// Whether the tensor has no gaps between its elements. Its dimensions may be in any order.
bool has_no_gaps(const view& tensor) { return spanned_elements(tensor) == element_count(tensor); }

}  // namespace

// Searches the columns in `column_range`. `column_nest` iterates over all columns, with their strides in `values`,
// `indices` and `input`.
static bool search_columns(const view& input, const view& values, const view& indices, size_t axis, bool ascending,
                           const loop_nest<3>& column_nest, range column_range) {
  const size_t result_count = values.size[axis], valid_count = std::min(input.size[axis], result_count);
  top_k_search search(input.data_type, ascending, input.size[axis], valid_count);
  if (!search) return false;

  const view& index_layout = indices.data ? indices : values;
  const bool have_no_gaps = valid_count && has_no_gaps(input) && has_no_gaps(values) && has_no_gaps(index_layout);

  const ptrdiff_t column_strides[] = {column_nest.stride[0][0], column_nest.stride[1][0], column_nest.stride[2][0]};

  // Searches eight columns together if they are adjacent in memory. If each column is contiguous instead, short columns
  // are transposed first. The result must be the same as for single columns, so this excludes NaNs, and ascending
  // order, in which equal elements could be exchanged.
  const size_t column_length = input.size[axis];
  alignas(64) std::byte transposed[8 * max_transposed_length * sizeof(float)];
  const auto try_search_eight = [&](const strided_columns& in, size_t column) {
    if (search.is_sort_faster() && column_length > max_transposed_length) return false;
    if (have_no_gaps && column_strides[0] == 1 && column_strides[1] == 1 && column_strides[2] == 1)
      return search.search_eight_columns(in.element_ptr(column, 0), in.element_stride), true;
    if (ascending || !valid_count || valid_count > max_transposed_results || column_length > max_transposed_length ||
        in.element_stride != 1 || in.column_stride <= 0)
      return false;
    transpose_2d(in.element_size, column_length, 8, in.element_ptr(column, 0), static_cast<size_t>(in.column_stride),
                 transposed, 8);
    if (column_contains_nan(input.data_type, transposed, 1, 8 * column_length)) return false;
    return search.search_eight_columns(transposed, 8), true;
  };
  for_each_inner_loop(column_nest, column_range, [&](const auto& offset, size_t adjacent_count) {
    const strided_columns in(input, offset[2], column_strides[2], axis),
        out_values(values, offset[0], column_strides[0], axis),
        out_indices(indices, offset[1], column_strides[1], axis);
    for (size_t column = 0, searched_count; column < adjacent_count; column += searched_count) {
      searched_count = adjacent_count - column >= 8 && try_search_eight(in, column) ? 8 : 1;
      if (searched_count == 1 && valid_count) search.search_column(in.element_ptr(column, 0), in.element_stride);
      for (size_t i = 0; i < result_count; ++i)
        for (size_t c = 0; c < searched_count; ++c) {
          const uint32_t zero = 0, position = i < valid_count ? search.positions()[searched_count * i + c] : 0;
          const void* const element =
              i < valid_count ? in.element_ptr(column + c, position) : static_cast<const void*>(&zero);
          copy_element(out_values.element_ptr(column + c, i), element, out_values.element_size);
          if (out_indices.data)
            copy_element(out_indices.element_ptr(column + c, i), &position, out_indices.element_size);
        }
    }
  });
  return true;
}

bool find_top_k(const view& input, const view& values, const view& indices, size_t axis, bool ascending,
                bool single_thread) {
  if (element_count(values) == 0) return true;
  const view& index_layout = indices.data ? indices : values;
  loop_nest<3> column_nest;
  for (size_t k = 0; k < input.rank; ++k)
    if (k != axis)
      column_nest.add_dimension(input.size[k], {values.stride[k], index_layout.stride[k], input.stride[k]});
  remove_unit_dimensions(column_nest);
  sort_by_output_stride(column_nest);
  merge_dimensions(column_nest);

  // Cost of comparing an element, relative to the cost of adding an element to a sum.
  constexpr size_t element_cost = 4;
  work_split split =
      split_groups(column_nest.run_count(), 1, element_cost * std::max<size_t>(input.size[axis], 1), single_thread);
  // Each thread gets a multiple of the number of columns that may be searched together. Long contiguous columns are
  // searched one by one.
  const bool has_long_rows = input.stride[axis] == 1 && input.size[axis] > max_transposed_length;
  const size_t columns_per_unit = has_long_rows                                          ? 1
                                  : column_nest.rank < 2 || column_nest.size[0] % 8 == 0 ? 8
                                                                                         : column_nest.size[0];
  split.runs_per_chunk = ((split.runs_per_chunk - 1) / columns_per_unit + 1) * columns_per_unit;
  std::atomic<bool> succeeded = true;
  for_each_chunk(split, 1, 0, [&](range column_range, size_t, size_t) {
    if (!search_columns(input, values, indices, axis, ascending, column_nest, column_range)) succeeded = false;
  });
  return succeeded;
}

}  // namespace velt
