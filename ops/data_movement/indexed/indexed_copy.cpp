#include "ops/data_movement/indexed/indexed_copy.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/segment_copy.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <type_traits>

namespace velt {

// --- Indices -------------------------------------------------------------------------------------------------------

namespace {

// Returns the position that an index selects in a dimension of `size` elements. Returns `size` if `index_policy`
// rejects the index.
template <std::integral Index> size_t resolve_index(Index index, size_t size, invalid_index_policy index_policy) {
  const auto position = static_cast<size_t>(index);      // of a negative index: larger than any size
  if (position < size) return position;
  if (std::cmp_less(index, 0) && can_wrap_indices(index_policy)) {
    const size_t position_from_end = position + size;
    if (position_from_end < size) return position_from_end;
  }
  return can_reject_indices(index_policy) ? size : 0;
}

// A sequence of indices that are `stride` elements apart. If they are contiguous, `Stride` is an integral constant, and
// the compiler vectorizes loops over them. It doesn't if a function gets the sequence by reference, because stores of
// offsets could then alias `size`.
template <std::integral Index, class Stride> struct index_sequence {
  const std::byte* first;
  Stride stride;
  size_t size;

  Index operator[](size_t i) const {
    Index index;
    // The product is unsigned, because GCC 12 doesn't vectorize loops with a signed one.
    const size_t byte_offset = i * static_cast<size_t>(stride) * sizeof index;
    std::memcpy(&index, first + static_cast<ptrdiff_t>(byte_offset), sizeof index);
    return index;
  }
};

template <std::integral Index, class Stride>
bool are_all_in_range(index_sequence<Index, Stride> indices, size_t dimension_size) {
  if (dimension_size == 0) return false;
  // Converted to unsigned, negative indices are larger than any position, so one comparison checks both limits.
  using unsigned_index = std::make_unsigned_t<Index>;
  const auto last_position =
      static_cast<unsigned_index>(std::min<uint64_t>(dimension_size - 1, std::numeric_limits<Index>::max()));
  // An early return would keep the compiler from vectorizing this loop.
  unsigned_index has_invalid_index = 0;
  for (size_t i = 0; i < indices.size; ++i)
    has_invalid_index |= static_cast<unsigned_index>(indices[i]) > last_position;
  return has_invalid_index == 0;
}

// Adds index * stride to each offset, for indices that are in range. If `are_offsets_zero` is set, the offsets count as
// 0 and needn't be initialized.
template <std::integral Index, class Stride>
void add_valid_index_offsets(ptrdiff_t* __restrict offsets, index_sequence<Index, Stride> indices, int32_t stride,
                             bool are_offsets_zero) {
  // The compiler doesn't vectorize the multiplication, so stride 1 has loops of its own.
  if (stride == 1 && are_offsets_zero)
    for (size_t i = 0; i < indices.size; ++i) offsets[i] = static_cast<int32_t>(indices[i]);
  else if (are_offsets_zero)
    for (size_t i = 0; i < indices.size; ++i) offsets[i] = int64_t{static_cast<int32_t>(indices[i])} * stride;
  else if (stride == 1)
    for (size_t i = 0; i < indices.size; ++i) offsets[i] += static_cast<int32_t>(indices[i]);
  else
    for (size_t i = 0; i < indices.size; ++i) offsets[i] += int64_t{static_cast<int32_t>(indices[i])} * stride;
}

// Adds to each element of `offsets` the offset of the position that an index selects in one dimension, which is the
// index times the stride. Returns how many indices precede the first one that is rejected because it is out of range.
// This is `indices.size` if all are valid. `index_policy` tells if invalid indices are rejected, or select another
// position.
template <std::integral Index, class Stride>
size_t add_index_offsets(ptrdiff_t* __restrict offsets, index_sequence<Index, Stride> indices,
                         const access_plan::selected_dimension& dimension, invalid_index_policy index_policy,
                         bool are_offsets_zero) {
  const auto [size, stride] = dimension;
  // `add_valid_index_offsets` is much faster than the loop below, but only multiplies 32-bit numbers.
  const bool fits_32_bits = std::in_range<int32_t>(size) && std::in_range<int32_t>(stride);
  if (fits_32_bits && are_all_in_range(indices, size)) {
    add_valid_index_offsets(offsets, indices, static_cast<int32_t>(stride), are_offsets_zero);
    return indices.size;
  }
  if (are_offsets_zero) std::fill_n(offsets, indices.size, 0);
  for (size_t i = 0; i < indices.size; ++i) {
    const size_t position = resolve_index(indices[i], size, index_policy);
    if (position >= size) return i;
    offsets[i] += static_cast<ptrdiff_t>(position) * stride;
  }
  return indices.size;
}

// The order in which the indices of a gather or scatter are visited. A visitor receives as many indices at a time as
// possible, so some loops of the index nest are merged:
//
// - `offset_nest` consists of the loops in which both the indices and the slices in `gathered` are equally spaced. They
//   have `index_count` iterations. The nest has the strides of the slices in `indexed`, which may differ.
// - `row_count` is the size of a loop that uses the same indices in each iteration.
// - `outer_nest` consists of all other loops.
//
// For example, a gather of 4 columns uses the same 4 indices for each row of a matrix. Then `index_count` is 4, and
// `row_count` is the number of rows. The strides of indices and rows have an element for each operand of the index
// nest.
struct index_traversal {
  loop_nest<3> outer_nest;
  loop_nest<1> offset_nest;
  size_t index_count = 1, row_count = 1;
  std::array<ptrdiff_t, 3> index_strides{}, row_strides{};

  // Assigns the loops of `nest`, which visits all indices, to the members, from the innermost loop outwards: first
  // loops over equally spaced indices to `offset_nest`, then one loop that repeats these indices to the rows, and all
  // others to `outer_nest`. Each loop has strides in three operands: the tensor with the gathered slices
  // (`gathered_side`), the tensor that is indexed (`indexed_side`), and the indices. A loop with stride 0 in the
  // indices uses the same indices in each iteration.
  explicit index_traversal(const loop_nest<3>& nest) {
    const auto strides_of_loop = [&](size_t k) {
      return std::array{nest.stride[gathered_side][k], nest.stride[indexed_side][k], nest.stride[indices_operand][k]};
    };
    const auto has_new_indices = [&](size_t k) { return k < nest.rank && nest.stride[indices_operand][k] != 0; };
    const auto continues_sequence = [&](size_t k, size_t operand) {
      return nest.stride[operand][k] == static_cast<ptrdiff_t>(index_count) * index_strides[operand];
    };
    size_t k = 0;                                // the innermost loop that hasn't been assigned yet
    if (has_new_indices(k)) index_strides = strides_of_loop(k);
    // Merges loops over the indices, as long as they continue the sequence of the first one. For example, loops of 3
    // and 4 iterations with the strides 1 and 3 visit a sequence of 12 indices.
    //
    // The slices in `gathered` must continue their sequence, too, since they have a single stride. Those in `indexed`
    // needn't, because each of them has its own offset. But if all indices of a long row are relative to the same slice,
    // the next row isn't merged with it, because `slice_finder` is faster for each row alone.
    constexpr size_t min_long_row = 64;
    const auto begins_next_row = [&](size_t k) {
      return index_count >= min_long_row && has_constant_start() && nest.stride[indexed_side][k] != 0;
    };
    while (has_new_indices(k) && continues_sequence(k, indices_operand) && continues_sequence(k, gathered_side) &&
           !begins_next_row(k)) {
      offset_nest.add_dimension(nest.size[k], {nest.stride[indexed_side][k]});
      index_count *= nest.size[k];
      ++k;
    }
    // The next loop may use the same indices for several rows. If several loops over indices have been merged, this
    // would change the order in which slices are visited.
    const bool has_single_index_loop = offset_nest.rank < 2;
    if (has_single_index_loop && k < nest.rank && !has_new_indices(k)) {
      row_count = nest.size[k];
      row_strides = strides_of_loop(k);
      ++k;
    }
    outer_nest.run_length = nest.run_length;     // 0 marks an empty nest
    for (; k < nest.rank; ++k) outer_nest.add_dimension(nest.size[k], strides_of_loop(k));
  }

  // Whether all indices in `offset_nest` are relative to the same slice, as those of a lookup in a table are.
  bool has_constant_start() const {
    const std::span strides = std::span(offset_nest.stride[0]).first(offset_nest.rank);
    return std::ranges::all_of(strides, [](ptrdiff_t stride) { return stride == 0; });
  }
};

// Finds the slices that indices of one type select, and passes them to a visitor.
template <std::integral Index> class slice_finder {
 public:
  // The constructor doesn't initialize `offsets_`, which would take longer than a small gather.
  slice_finder(const access_plan& plan, const void* indices, invalid_index_policy index_policy)
      : plan_(plan),
        traversal_(plan.index_nest),
        are_start_offsets_zero_(plan.tuple_length != 0 && traversal_.has_constant_start()),
        indices_(static_cast<const std::byte*>(indices)),
        index_policy_(index_policy) {}

  // Returns `index_out_of_range` after the first index that is rejected, and otherwise 0.
  int visit_slices(const slice_visitor& visitor) {
    bool has_rejected_index = false;
    for_each_run(traversal_.outer_nest, all_runs(traversal_.outer_nest), [&](const auto& start_offsets, size_t) {
      for (size_t first = 0; first < traversal_.index_count && !has_rejected_index; first += max_tuples_per_visit) {
        const size_t end = std::min(first + max_tuples_per_visit, traversal_.index_count);
        has_rejected_index = !visit_slices_of_tuples(start_offsets, {first, end}, visitor);
      }
    });
    return has_rejected_index ? index_out_of_range : 0;
  }

 private:
  // Visits the slices that a range of successive index tuples selects. A tuple has one index for each dimension in
  // which it selects a position. `start_offsets` has the offsets of tuple 0 and its slice in all operands. If an index
  // is rejected, only visits the slices before it, and returns false. The same tuples may apply to several rows, as in
  // a gather of some columns of a matrix.
  //
  // The offset of a slice in `indexed` is the sum of start_offsets[indexed_side] and an element of `offsets_`. For
  // example, if gathered[i, j] is indexed[i, indices[i, j]], `store_start_offsets` sets this element to the offset of
  // row i, and `add_tuple_offsets` adds the offset of column indices[i, j].
  bool visit_slices_of_tuples(const std::array<ptrdiff_t, 3>& start_offsets, range tuples,
                              const slice_visitor& visitor) {
    const auto first = static_cast<ptrdiff_t>(tuples.begin);
    const ptrdiff_t first_index = start_offsets[indices_operand] + first * traversal_.index_strides[indices_operand];
    const ptrdiff_t gathered_stride = traversal_.index_strides[gathered_side];
    if (!are_start_offsets_zero_) store_start_offsets(tuples);
    const size_t tuple_count = tuples.size();
    const size_t valid_count = add_tuple_offsets(indices_ + first_index * ptrdiff_t{sizeof(Index)}, tuple_count);
    visitor.visit_slices({
        .indexed_offsets = std::span(offsets_).first(valid_count),
        .gathered_stride = gathered_stride,
        .first_row_offsets = {start_offsets[gathered_side] + first * gathered_stride, start_offsets[indexed_side]},
        .row_count = traversal_.row_count,
        .row_strides = {traversal_.row_strides[gathered_side], traversal_.row_strides[indexed_side]}});
    return valid_count == tuple_count;
  }

  // Stores the offset in `indexed` to which the positions of each tuple are added.
  void store_start_offsets(range tuples) {
    ptrdiff_t* next_offset = offsets_.data();
    const ptrdiff_t stride = traversal_.index_strides[indexed_side];
    for_each_inner_loop(traversal_.offset_nest, tuples, [&](const auto& loop_offsets, size_t n) {
      ptrdiff_t offset = loop_offsets[0];
      for (size_t i = 0; i < n; ++i) {
        next_offset[i] = offset;
        offset += stride;
      }
      next_offset += n;
    });
  }

  // Adds the offsets of the positions that the tuples select to `offsets_`, which has an element for each tuple. A
  // tuple has one index for each of several dimensions, and its offset is the sum of their offsets. For example, the
  // tuple (2, 3) has the offset 2 * stride0 + 3 * stride1. Returns how many tuples precede the first one with an index
  // that is rejected.
  size_t add_tuple_offsets(const std::byte* first_tuple, size_t tuple_count) {
    // A constant stride lets the compiler vectorize the loops over contiguous indices.
    constexpr std::integral_constant<ptrdiff_t, 1> contiguous;
    const ptrdiff_t stride = traversal_.index_strides[indices_operand];
    size_t valid_count = tuple_count;
    for (size_t c = 0; c < plan_.tuple_length; ++c) {
      const ptrdiff_t component_offset = static_cast<ptrdiff_t>(c) * plan_.tuple_component_stride;
      const std::byte* const first_index = first_tuple + component_offset * ptrdiff_t{sizeof(Index)};
      const auto add_offsets = [&](auto index_stride) {
        const index_sequence<Index, decltype(index_stride)> indices = {
            .first = first_index, .stride = index_stride, .size = valid_count};
        return add_index_offsets(offsets_.data(), indices, plan_.selected_dimensions[c], index_policy_,
                                 c == 0 && are_start_offsets_zero_);
      };
      valid_count = stride == 1 ? add_offsets(contiguous) : add_offsets(stride);
    }
    return valid_count;
  }

  const access_plan& plan_;
  const index_traversal traversal_;
  const bool are_start_offsets_zero_;
  const std::byte* const indices_;
  const invalid_index_policy index_policy_;
  static constexpr size_t max_tuples_per_visit = 4096;
  std::array<ptrdiff_t, max_tuples_per_visit> offsets_;  // of the selected slices, in `indexed`
};

}  // namespace

int visit_selected_slices(const access_plan& plan, const view& indices, invalid_index_policy index_policy,
                          const slice_visitor& visitor) {
  int status = -1;
  dispatch_by_type(indices.data_type, [&]<class Index>(std::type_identity<Index>) {
    if constexpr (std::is_integral_v<Index>)
      status = slice_finder<Index>(plan, indices.data, index_policy).visit_slices(visitor);
  });
  return status;
}

// --- Copies --------------------------------------------------------------------------------------------------------

namespace {

// The output and the input of a gather or scatter. Element sizes are in bytes. They only differ if the elements are
// converted, as by `slice_converter`.
struct copy_operands {
  index_side out_side;
  std::byte* out;
  const std::byte* in;
  ptrdiff_t out_element_size, in_element_size;

  index_side in_side() const { return opposite_side(out_side); }
  std::byte* out_ptr(const slice_offsets& offsets) const { return out + offsets[out_side] * out_element_size; }
  const std::byte* in_ptr(const slice_offsets& offsets) const { return in + offsets[in_side()] * in_element_size; }
};

// Gathers single elements with vector shuffles. This is possible if the same few indices are used for each of many
// short rows, as when the color channels of pixels are swapped: the indices 2, 1, 0 then reverse the channels of each
// pixel. `indices` has the offsets that the indices select within a row, and the strides of the rows. Returns false and
// copies nothing if the copy isn't of this kind.
bool try_permute_words(const copy_operands& operands, const resolved_indices& indices) {
  const auto element_size = static_cast<size_t>(operands.out_element_size);
  const size_t index_count = indices.indexed_offsets.size();
  const size_t row_bytes = index_count * element_size;
  const bool writes_contiguous_rows = operands.out_side == gathered_side && indices.gathered_stride == 1 &&
                                      indices.row_strides[gathered_side] == static_cast<ptrdiff_t>(index_count);
  if (!writes_contiguous_rows || row_bytes > max_permuted_row_bytes) return false;
  row_permutation permutation = {
      .element_bytes = element_size,
      .row_bytes = row_bytes,
      .row_count = indices.row_count,
      .source_row_stride = indices.row_strides[indexed_side] * operands.out_element_size,
      .source_offsets = {}};
  for (size_t i = 0; i < row_bytes; ++i) {
    const ptrdiff_t element_offset = indices.indexed_offsets[i / element_size] * operands.out_element_size;
    permutation.source_offsets[i] = element_offset + static_cast<ptrdiff_t>(i % element_size);
  }
  if (!permutation.can_shuffle_rows()) return false;
  select_kernels_for_cpu(segment_copy_table)
      .permute_rows(permutation, operands.in_ptr(indices.first_row_offsets),
                    operands.out_ptr(indices.first_row_offsets));
  return true;
}

// Gathers single elements with a strided copy if the indices are equally spaced, such as those of every second column.
// `indices` has the offsets that the indices select within a row, and the strides of the rows, each of which uses the
// same indices. Returns false and copies nothing for other indices, and for a scatter.
bool try_copy_strided(const copy_operands& operands, const resolved_indices& indices) {
  constexpr size_t min_index_count = 8;
  const std::span offsets = indices.indexed_offsets;
  if (operands.out_side != gathered_side || offsets.size() < min_index_count) return false;
  const ptrdiff_t stride = offsets[1] - offsets[0];
  for (size_t i = 2; i < offsets.size(); ++i)
    if (offsets[i] - offsets[i - 1] != stride) return false;
  const ptrdiff_t element_size = operands.out_element_size;
  const segment_rows strided_rows = {
      .segment_bytes = static_cast<size_t>(element_size),
      .segments_per_row = offsets.size(),
      .row_count = indices.row_count,
      .source = {.segment_stride = stride * element_size,
                 .row_stride = indices.row_strides[indexed_side] * element_size},
      .destination = {.segment_stride = indices.gathered_stride * element_size,
                      .row_stride = indices.row_strides[gathered_side] * element_size}};
  const slice_offsets first_offsets = indices.offsets_of_slice(indices.first_row_offsets, 0);
  select_kernels_for_cpu(segment_copy_table)
      .copy_rows(strided_rows, operands.in_ptr(first_offsets), operands.out_ptr(first_offsets));
  return true;
}

template <size_t Bytes> void copy_word(std::byte* out, const std::byte* in, size_t) { std::memcpy(out, in, Bytes); }
// Copies between Half and 2 * Half bytes, as two blocks of Half bytes that may overlap: one at the start, one at the
// end.
template <size_t Half> void copy_overlapping_halves(std::byte* out, const std::byte* in, size_t slice_bytes) {
  struct half { std::byte content[Half]; } first, last;
  const size_t last_offset = slice_bytes - Half;
  std::memcpy(&first, in, Half);
  std::memcpy(&last, in + last_offset, Half);
  std::memcpy(out, &first, Half);
  std::memcpy(out + last_offset, &last, Half);
}
void copy_bytes(std::byte* out, const std::byte* in, size_t slice_bytes) { std::memcpy(out, in, slice_bytes); }

// Copies slices of `slice_bytes` bytes, which are equally spaced in the input, to the positions of the output that
// indices select. `indices.indexed_offsets` has the offsets of these positions within a row, in elements. The same
// indices apply to all rows, as in a scatter to some columns of a matrix. Finishes a row before it starts the next one,
// so that the row stays in L1.
//
// `copy_slice` is the function that copies a slice. The local copy of `indices.indexed_offsets` avoids that the
// compiler reloads the pointer after each store, which could alias `indices`.
template <auto copy_slice>
void scatter_slices(const copy_operands& operands, const resolved_indices& indices, size_t slice_bytes) {
  const std::span<const ptrdiff_t> offsets = indices.indexed_offsets;
  const ptrdiff_t element_size = operands.out_element_size;
  const ptrdiff_t in_stride = indices.gathered_stride * element_size;
  for (size_t r = 0; r < indices.row_count; ++r) {
    std::byte* const out = operands.out_ptr(indices.offsets_of_row(r));
    const std::byte* in = operands.in_ptr(indices.offsets_of_row(r));
    for (const ptrdiff_t offset : offsets) {
      copy_slice(out + offset * element_size, in, slice_bytes);
      in += in_stride;
    }
  }
}

void prefetch_slice(const std::byte* slice, size_t bytes) {
  constexpr size_t cache_line_bytes = 64;
  for (size_t offset = 0; offset < bytes; offset += cache_line_bytes) __builtin_prefetch(slice + offset);
}

// Copies slices of `slice_bytes` bytes from the positions of the input that indices select to equally spaced positions
// of the output. `indices.indexed_offsets` has the offsets of the selected slices within a row, in elements. The same
// indices apply to all rows, as in a gather of some columns of a matrix. `copy_slice` is the function that copies a
// slice.
template <auto copy_slice>
void gather_slices(const copy_operands& operands, const resolved_indices& indices, size_t slice_bytes) {
  // Long slices are prefetched some indices ahead, because the hardware prefetcher can't predict random offsets.
  constexpr bool has_long_slices = copy_slice == copy_bytes;
  constexpr size_t prefetch_distance = 8, max_prefetched_bytes = 1024;
  const size_t prefetched_bytes = std::min(slice_bytes, max_prefetched_bytes);
  const std::span<const ptrdiff_t> offsets = indices.indexed_offsets;
  const ptrdiff_t element_size = operands.out_element_size;
  const ptrdiff_t out_stride = indices.gathered_stride * element_size;
  for (size_t r = 0; r < indices.row_count; ++r) {
    std::byte* out = operands.out_ptr(indices.offsets_of_row(r));
    const std::byte* const in = operands.in_ptr(indices.offsets_of_row(r));
    for (size_t i = 0; i < offsets.size(); ++i) {
      if (has_long_slices && i + prefetch_distance < offsets.size())
        prefetch_slice(in + offsets[i + prefetch_distance] * element_size, prefetched_bytes);
      copy_slice(out, in + offsets[i] * element_size, slice_bytes);
      out += out_stride;
    }
  }
}

template <auto copy_slice>
void copy_slices(const copy_operands& operands, const resolved_indices& indices, size_t slice_bytes) {
  if (operands.out_side == indexed_side) scatter_slices<copy_slice>(operands, indices, slice_bytes);
  else gather_slices<copy_slice>(operands, indices, slice_bytes);
}

constexpr size_t words_per_store = 4;                   // number of words that one store writes

// Gathers words to contiguous memory, one row after the other. A word is a slice of `Bytes` bytes, which can consist of
// several elements. `indices.indexed_offsets` has the offsets of the selected words within a row, in elements, and the
// same indices apply to all rows. Collects `words_per_store` words, and writes them with a single store.
template <size_t Bytes> void gather_words(const copy_operands& operands, const resolved_indices& indices) {
  const size_t index_count = indices.indexed_offsets.size();
  const ptrdiff_t* const offsets = indices.indexed_offsets.data();
  const ptrdiff_t element_size = operands.out_element_size;      // also that of the input
  for (size_t r = 0; r < indices.row_count; ++r) {
    std::byte* out = operands.out_ptr(indices.offsets_of_row(r));
    const std::byte* const in = operands.in_ptr(indices.offsets_of_row(r));
    size_t i = 0;
    for (; i + words_per_store <= index_count; i += words_per_store) {
      std::array<std::byte, words_per_store * Bytes> words;
      for (size_t k = 0; k < words_per_store; ++k)
        std::memcpy(&words[k * Bytes], in + offsets[i + k] * element_size, Bytes);
      std::memcpy(out, &words, sizeof words);
      out += sizeof words;
    }
    for (; i < index_count; ++i) {
      std::memcpy(out, in + offsets[i] * element_size, Bytes);
      out += Bytes;
    }
  }
}

// The rows to which an index is applied. Strides are in bytes.
struct row_block {
  size_t row_count;
  ptrdiff_t out_row_stride, in_row_stride;
};

// Copies the word that one index selects in each row.
template <size_t Bytes> void copy_word_in_rows(std::byte* out, const std::byte* in, row_block rows) {
  for (size_t r = 0; r < rows.row_count; ++r) {
    std::memcpy(out, in, Bytes);
    out += rows.out_row_stride;
    in += rows.in_row_stride;
  }
}

// Gathers the words that `words_per_store` successive indices select in each row. in[k] points to word k of the first
// row. In the output, the words of a row are contiguous.
template <size_t Bytes>
void gather_words_in_rows(std::byte* out, std::array<const std::byte*, words_per_store> in, row_block rows) {
  for (size_t r = 0; r < rows.row_count; ++r) {
    std::array<std::byte, words_per_store * Bytes> words;
    for (size_t k = 0; k < words_per_store; ++k) {
      std::memcpy(&words[k * Bytes], in[k], Bytes);
      in[k] += rows.in_row_stride;
    }
    std::memcpy(out, &words, sizeof words);
    out += rows.out_row_stride;
  }
}

// Copies words for a gather or scatter in which few indices apply to many rows. A word is a slice of `Bytes` bytes.
// `indices` has the offsets of the words that the indices select in a row, and the strides of the rows. Processes
// blocks of 64 rows that stay in L1: applies an index to all rows of the block before the next index.
//
// `is_contiguous_gather` tells that the words of an output row are contiguous. Then several indices are applied at a
// time, and their words are written with a single store.
template <size_t Bytes>
void copy_words_in_row_blocks(const copy_operands& operands, const resolved_indices& indices,
                              bool is_contiguous_gather) {
  constexpr size_t max_block_rows = 64;
  const size_t index_count = indices.indexed_offsets.size();
  for (size_t first_row = 0; first_row < indices.row_count; first_row += max_block_rows) {
    const slice_offsets block_start = indices.offsets_of_row(first_row);
    // `out_side` is the gathered tensor in a gather, and the indexed one in a scatter. `in_side` is the other one.
    const row_block rows = {
        .row_count = std::min(max_block_rows, indices.row_count - first_row),
        .out_row_stride = indices.row_strides[operands.out_side] * operands.out_element_size,
        .in_row_stride = indices.row_strides[operands.in_side()] * operands.in_element_size};
    size_t i = 0;
    if (is_contiguous_gather)
      for (; i + words_per_store <= index_count; i += words_per_store) {
        std::array<const std::byte*, words_per_store> in;
        for (size_t k = 0; k < words_per_store; ++k)
          in[k] = operands.in_ptr(indices.offsets_of_slice(block_start, i + k));
        gather_words_in_rows<Bytes>(operands.out_ptr(indices.offsets_of_slice(block_start, i)), in, rows);
      }
    for (; i < index_count; ++i) {
      const slice_offsets offsets = indices.offsets_of_slice(block_start, i);
      copy_word_in_rows<Bytes>(operands.out_ptr(offsets), operands.in_ptr(offsets), rows);
    }
  }
}

// Copies slices that consist of a single word.
template <size_t Bytes> void copy_words(const copy_operands& operands, const resolved_indices& indices) {
  constexpr size_t min_indices_for_row_order = 32;
  const bool is_contiguous_gather =
      operands.out_side == gathered_side && indices.gathered_stride * operands.out_element_size == ptrdiff_t{Bytes};
  if (indices.row_count > 1 && indices.indexed_offsets.size() < min_indices_for_row_order)
    return copy_words_in_row_blocks<Bytes>(operands, indices, is_contiguous_gather);
  if (is_contiguous_gather) return gather_words<Bytes>(operands, indices);
  copy_slices<copy_word<Bytes>>(operands, indices, Bytes);
}

// Copies slices of `slice_bytes` contiguous bytes for a gather or scatter. Chooses a function for this size: a single
// load and store for sizes of 1, 2, 4 and 8, two loads and stores that may overlap for other sizes up to 64, and memcpy
// for larger ones.
void copy_contiguous_slices(const copy_operands& operands, const resolved_indices& indices, size_t slice_bytes) {
  switch (slice_bytes) {
    case 1: return copy_words<1>(operands, indices);
    case 2: return copy_words<2>(operands, indices);
    case 4: return copy_words<4>(operands, indices);
    case 8: return copy_words<8>(operands, indices);
  }
  if (slice_bytes < 4) return copy_slices<copy_overlapping_halves<2>>(operands, indices, slice_bytes);
  if (slice_bytes < 8) return copy_slices<copy_overlapping_halves<4>>(operands, indices, slice_bytes);
  if (slice_bytes <= 16) return copy_slices<copy_overlapping_halves<8>>(operands, indices, slice_bytes);
  if (slice_bytes <= 32) return copy_slices<copy_overlapping_halves<16>>(operands, indices, slice_bytes);
  if (slice_bytes <= 64) return copy_slices<copy_overlapping_halves<32>>(operands, indices, slice_bytes);
  copy_slices<copy_bytes>(operands, indices, slice_bytes);
}

// Copies the slices of a gather or scatter if both tensors have the same type.
struct slice_copier final : slice_visitor {
  copy_operands operands;
  loop_nest<2> slice_nest;

  slice_copier(const copy_operands& operands, const loop_nest<2>& slice_nest)
      : operands(operands), slice_nest(slice_nest) {}

  // Copies the slices whose offsets are in `indices`. `slice_nest` is the loop nest over one slice. Without loops, the
  // slice is a single run of contiguous elements. If the same indices select single elements in several rows, there may
  // be a faster function: the functions `try_...` return false if they don't support the copy.
  //
  // Aligned to a cache line, because gathers of rows with 256 bytes take 15 % longer at some addresses.
  [[gnu::aligned(64)]] void visit_slices(const resolved_indices& indices) const override {
    const size_t run_bytes = slice_nest.run_length * static_cast<size_t>(operands.out_element_size);
    const bool is_contiguous_slice = slice_nest.rank == 0;
    if (!is_contiguous_slice) {
      indices.for_each_slice([&](const slice_offsets& offsets) {
        copy_strided_slice(operands.out_ptr(offsets), operands.in_ptr(offsets), run_bytes);
      });
      return;
    }
    const bool has_rows_of_elements =
        slice_nest.run_length == 1 && run_bytes <= 8 && indices.row_count > 1 && !indices.indexed_offsets.empty();
    if (has_rows_of_elements && (try_permute_words(operands, indices) || try_copy_strided(operands, indices))) return;
    copy_contiguous_slices(operands, indices, run_bytes);
  }

  void copy_strided_slice(std::byte* out, const std::byte* in, size_t run_bytes) const {
    const ptrdiff_t element_size = operands.out_element_size;
    const ptrdiff_t out_stride = slice_nest.stride[0][0] * element_size;
    const ptrdiff_t in_stride = slice_nest.stride[1][0] * element_size;
    for_each_inner_loop(slice_nest, all_runs(slice_nest), [&](const auto& loop_offsets, size_t run_count) {
      copy_segments({.bytes = run_bytes, .count = run_count}, {in + loop_offsets[1] * element_size, in_stride},
                    {out + loop_offsets[0] * element_size, out_stride});
    });
  }
};

struct slice_converter final : slice_visitor {
  copy_operands operands;
  loop_nest<2> slice_nest;
  const element_conversion& conversion;

  slice_converter(const copy_operands& operands, const loop_nest<2>& slice_nest, const element_conversion& conversion)
      : operands(operands), slice_nest(slice_nest), conversion(conversion) {}

  void visit_slices(const resolved_indices& indices) const override {
    constexpr size_t thread_count = 1;
    indices.for_each_slice([&](const slice_offsets& offsets) {
      run_copy(slice_nest, thread_count, operands.out_ptr(offsets), operands.in_ptr(offsets), conversion);
    });
  }
};

}  // namespace

loop_nest<2> plan_slice_copy(const access_plan& plan, index_side out_side) {
  std::array<copy_axis, max_rank> axes = plan.slice_dimensions;
  if (out_side == indexed_side)
    for (copy_axis& axis : axes) std::swap(axis.out_stride, axis.in_stride);
  return plan_copy(std::span(axes).first(plan.slice_rank));
}

// --- Threads -------------------------------------------------------------------------------------------------------

namespace {

// Returns `tensor` with its data pointer moved to position `index` of a dimension with the given stride.
view skip_elements(view tensor, size_t index, ptrdiff_t stride) {
  advance_data(tensor, static_cast<ptrdiff_t>(index) * stride);
  return tensor;
}

// Returns the chunk that consists of a part of each slice: the positions in `positions` of one dimension.
access_chunk make_slice_chunk(const access_plan& plan, const indexed_tensors& tensors, size_t dimension,
                              range positions) {
  const copy_axis& axis = plan.slice_dimensions[dimension];
  access_chunk chunk = {
      .plan = plan,
      .indexed = skip_elements(tensors.indexed, positions.begin, axis.in_stride),
      .indices = tensors.indices,
      .gathered = skip_elements(tensors.gathered, positions.begin, axis.out_stride)};
  chunk.plan.slice_dimensions[dimension].size = positions.size();
  return chunk;
}

// How to split a gather or scatter for threads: one loop of the index nest, or one dimension of the slices, is divided
// into up to `chunk_count` chunks.
struct split_choice {
  bool splits_slices = false;
  size_t dimension = 0;
  size_t chunk_count = 1;
};
constexpr size_t max_chunk_count = 64;

size_t count_slice_elements(const access_plan& plan) {
  size_t count = 1;
  for (const copy_axis& axis : plan.slice_axes()) count *= axis.size;
  return count;
}

// Chooses how to divide a gather or scatter among threads. Either a loop over indices is divided (`index_nest`,
// innermost loop first), or a dimension of the slices that the indices select. Chooses the outermost one with enough
// elements for all chunks, or else the longest one. Chunks of outer dimensions share few cache lines.
//
// Different indices may select the same position, so a scatter (`out_side` is `indexed_side`) can't be split between
// arbitrary indices. It is only split where chunks write to different positions: between rows, or along a dimension of
// long slices. These chunks must be far apart, because threads that write to the same cache lines delay each other.
split_choice choose_split(const access_plan& plan, index_side out_side) {
  constexpr size_t min_chunk_distance = 256, min_chunk_elements = 1024;
  split_choice best_split;
  for (size_t k = plan.index_nest.rank; k-- > 0;) {
    size_t chunk_count = plan.index_nest.size[k];
    if (out_side == indexed_side) {
      // A loop over arbitrary indices has stride 0 in `indexed`, so it gets 0 chunks here.
      const auto stride = static_cast<size_t>(std::abs(plan.index_nest.stride[indexed_side][k]));
      chunk_count = std::min(chunk_count, chunk_count * stride / min_chunk_distance);
    }
    chunk_count = std::min(chunk_count, max_chunk_count);
    if (chunk_count > best_split.chunk_count)
      best_split = {.splits_slices = false, .dimension = k, .chunk_count = chunk_count};
  }
  // A gather can always be split between indices, because each index has its own slice in the output.
  if (out_side == gathered_side) return best_split;
  const size_t max_slice_chunks = count_slice_elements(plan) / min_chunk_elements;
  for (size_t k = 0; k < plan.slice_rank; ++k) {
    const size_t chunk_count = std::min(plan.slice_dimensions[k].size, max_slice_chunks);
    if (chunk_count > best_split.chunk_count)
      best_split = {.splits_slices = true, .dimension = k, .chunk_count = chunk_count};
  }
  return best_split;
}

// Whether the gather or scatter may have to stop at an index. Every index is rejected if its dimension is empty.
bool can_reject_index(const access_plan& plan, invalid_index_policy index_policy) {
  if (can_reject_indices(index_policy)) return true;
  const std::span dimensions = std::span(plan.selected_dimensions).first(plan.tuple_length);
  return std::ranges::any_of(dimensions, [](const auto& dimension) { return dimension.size == 0; });
}

}  // namespace

access_chunk make_index_chunk(const access_plan& plan, const indexed_tensors& tensors, size_t loop, range iterations) {
  const auto& strides = plan.index_nest.stride;
  access_chunk chunk = {
      .plan = plan,
      .indexed = skip_elements(tensors.indexed, iterations.begin, strides[indexed_side][loop]),
      .indices = skip_elements(tensors.indices, iterations.begin, strides[indices_operand][loop]),
      .gathered = skip_elements(tensors.gathered, iterations.begin, strides[gathered_side][loop])};
  chunk.plan.index_nest.size[loop] = iterations.size();
  return chunk;
}

// Divides a gather or scatter into chunks, and calls `process_chunk` for each. `plan.index_nest` is the loop nest over
// the indices, each of which selects a slice. A chunk consists of some iterations of one of these loops, or of a part
// of every slice, as `choose_split` decides.
int process_chunks_in_parallel(const access_plan& plan, const indexed_tensors& tensors,
                               invalid_index_policy index_policy, index_side out_side, size_t threads,
                               const process_chunk_function& process_chunk) {
  const size_t total_elements = plan.index_nest.run_count() * count_slice_elements(plan);
  if (total_elements == 0) return 0;
  // After a rejected index, no further slice may be written, so the indices are processed in order.
  if (threads == 1 || total_elements < min_parallel_elements || can_reject_index(plan, index_policy))
    return process_chunk(plan, tensors);

  constexpr size_t min_chunk_elements = 0x2000;
  static_assert(min_chunk_elements <= min_parallel_elements);      // so there is at least one chunk
  const split_choice split = choose_split(plan, out_side);         // chunks write to different elements
  const size_t chunk_count = std::min({split.chunk_count, total_elements / min_chunk_elements, max_chunk_count});
  const size_t split_size = split.splits_slices ? plan.slice_dimensions[split.dimension].size
                                                : plan.index_nest.size[split.dimension];
  std::atomic<int> status = 0;
  parallel_apply(chunk_count, threads, [&](size_t i, size_t) {
    const range positions = even_chunk(split_size, i, chunk_count);
    const access_chunk chunk = split.splits_slices ? make_slice_chunk(plan, tensors, split.dimension, positions)
                                                   : make_index_chunk(plan, tensors, split.dimension, positions);
    const int chunk_status = process_chunk(chunk.plan, chunk.tensors());
    if (chunk_status != 0) status = chunk_status;
  });
  return status;
}

// --- Copies of all selected slices ----------------------------------------------------------------------------------

namespace {

const view& tensor_on_side(const indexed_tensors& tensors, index_side side) {
  return side == gathered_side ? tensors.gathered : tensors.indexed;
}

// Returns the size of a slice in bytes, or 0 if the slice isn't contiguous in both tensors.
size_t contiguous_slice_bytes(const access_plan& plan, size_t element_size) {
  size_t slice_elements = 1;
  for (size_t k = plan.slice_rank; k-- > 0;) {
    const auto& [size, out_stride, in_stride] = plan.slice_dimensions[k];
    const auto contiguous_stride = static_cast<ptrdiff_t>(slice_elements);
    if (size != 1 && (out_stride != contiguous_stride || in_stride != contiguous_stride)) return 0;
    slice_elements *= size;
  }
  return slice_elements * element_size;
}

// Sets `offset` to the offset of the slice that a single index selects. The index may be a tuple of `tuple_length`
// indices, which select a position in several dimensions at once. `selected_dimensions` has the sizes and strides of
// these dimensions. Returns 0, or `index_out_of_range` if `index_policy` rejects the index.
template <std::integral Index>
int find_single_slice(const access_plan& plan, const view& indices, invalid_index_policy index_policy,
                      ptrdiff_t& offset) {
  offset = 0;
  for (size_t c = 0; c < plan.tuple_length; ++c) {
    const auto [size, stride] = plan.selected_dimensions[c];
    Index index;
    std::memcpy(&index, element_ptr(indices, static_cast<ptrdiff_t>(c) * plan.tuple_component_stride), sizeof index);
    const size_t position = resolve_index(index, size, index_policy);
    if (position >= size) return index_out_of_range;
    offset += static_cast<ptrdiff_t>(position) * stride;
  }
  return 0;
}

// Copies the slice that a single index selects, without the overhead of a loop nest. Loops in models often gather or
// scatter one slice in each iteration. The slice has `bytes` contiguous bytes. A gather copies from `indexed` to
// `gathered` (`out_side` is `gathered_side`), and a scatter in the other direction.
int copy_single_slice(const access_plan& plan, const indexed_tensors& tensors, invalid_index_policy index_policy,
                      index_side out_side, size_t bytes) {
  ptrdiff_t offset = 0;
  int status = -1;
  dispatch_by_type(tensors.indices.data_type, [&]<class Index>(std::type_identity<Index>) {
    if constexpr (std::is_integral_v<Index>)
      status = find_single_slice<Index>(plan, tensors.indices, index_policy, offset);
  });
  if (status != 0) return status;
  void* const gathered = tensors.gathered.data;
  void* const indexed = element_ptr(tensors.indexed, offset);
  if (out_side == gathered_side) std::memcpy(gathered, indexed, bytes);
  else std::memcpy(indexed, gathered, bytes);
  return 0;
}

// Replaces each index by its element in a contiguous table of elements with `Bytes` bytes.
template <size_t Bytes>
void look_up_bytes(std::byte* out, const std::byte* table, const uint8_t* indices, size_t index_count) {
  for (size_t i = 0; i < index_count; ++i) std::memcpy(out + i * Bytes, table + indices[i] * Bytes, Bytes);
}

// Whether the indices and the gathered elements are contiguous, and all indices select from the same elements.
bool visits_contiguous_indices(loop_nest<3> index_nest) {
  remove_unit_dimensions(index_nest);
  merge_dimensions(index_nest);
  const auto& strides = index_nest.stride;
  return index_nest.rank == 1 && strides[gathered_side][0] == 1 && strides[indexed_side][0] == 0 &&
         strides[indices_operand][0] == 1;
}

// Gathers single elements from a contiguous table that has one for each 8-bit index, such as the brightness curve of a
// photo. All indices are valid, so neither checks nor a list of offsets are needed. Returns false and copies nothing if
// the copy isn't of this kind.
bool try_look_up_bytes(const access_plan& plan, const view& indices, const copy_operands& operands,
                       const loop_nest<2>& slice_nest) {
  constexpr size_t min_table_size = 256;
  const auto [table_size, table_stride] = plan.selected_dimensions[0];
  const bool has_byte_indices = indices.data_type == VELTDataTypeUInt8 && plan.tuple_length == 1;
  const bool has_full_table = table_size >= min_table_size && table_stride == 1;
  if (!has_byte_indices || !has_full_table || operands.out_side != gathered_side) return false;
  const bool has_element_slices = slice_nest.rank == 0 && slice_nest.run_length == 1;
  if (!has_element_slices || !visits_contiguous_indices(plan.index_nest)) return false;
  const auto* const index_bytes = static_cast<const uint8_t*>(indices.data);
  const size_t index_count = plan.index_nest.run_count();
  switch (operands.in_element_size) {
    case 1: look_up_bytes<1>(operands.out, operands.in, index_bytes, index_count); return true;
    case 2: look_up_bytes<2>(operands.out, operands.in, index_bytes, index_count); return true;
    case 4: look_up_bytes<4>(operands.out, operands.in, index_bytes, index_count); return true;
    default: return false;
  }
}

}  // namespace

// Executes a gather or scatter that only copies or converts. A gather copies the slices that the indices select from
// the tensor `indexed` to `gathered`: then `out_side` is `gathered_side`. A scatter copies them in the other direction.
// A single contiguous slice is copied directly. Otherwise, `copy_chunk` copies a part of the slices, and is called for
// each chunk, on several threads if there are many elements.
int copy_selected_slices(const access_plan& plan, const indexed_tensors& tensors, invalid_index_policy index_policy,
                         index_side out_side, size_t threads) {
  const index_side in_side = opposite_side(out_side);
  const VELTDataType out_type = tensor_on_side(tensors, out_side).data_type;
  const VELTDataType in_type = tensor_on_side(tensors, in_side).data_type;
  if (plan.index_nest.run_count() == 1 && out_type == in_type) {
    constexpr size_t max_single_thread_bytes = min_parallel_elements;    // even if an element has one byte
    const size_t slice_bytes = contiguous_slice_bytes(plan, element_bytes(out_type));
    if (slice_bytes != 0 && slice_bytes < max_single_thread_bytes)
      return copy_single_slice(plan, tensors, index_policy, out_side, slice_bytes);
  }
  const element_conversion conversion(in_type, out_type);
  if (!conversion) return -1;
  const auto copy_chunk = [&](const access_plan& chunk_plan, const indexed_tensors& chunk_tensors) {
    const loop_nest<2> slice_nest = plan_slice_copy(chunk_plan, out_side);
    const copy_operands operands = {
        .out_side = out_side,
        .out = static_cast<std::byte*>(tensor_on_side(chunk_tensors, out_side).data),
        .in = static_cast<const std::byte*>(tensor_on_side(chunk_tensors, in_side).data),
        .out_element_size = static_cast<ptrdiff_t>(conversion.destination_size()),
        .in_element_size = static_cast<ptrdiff_t>(conversion.source_size())};
    if (conversion.is_plain_copy()) {
      if (try_look_up_bytes(chunk_plan, chunk_tensors.indices, operands, slice_nest)) return 0;
      return visit_selected_slices(chunk_plan, chunk_tensors.indices, index_policy, slice_copier(operands, slice_nest));
    }
    return visit_selected_slices(chunk_plan, chunk_tensors.indices, index_policy,
                                 slice_converter(operands, slice_nest, conversion));
  };
  return process_chunks_in_parallel(plan, tensors, index_policy, out_side, threads, std::ref(copy_chunk));
}

}  // namespace velt
