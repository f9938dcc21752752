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
  if (std::cmp_greater_equal(index, 0) && std::cmp_less(index, size)) return static_cast<size_t>(index);
  const bool can_wrap =
      index_policy == invalid_index_policy::wrap_or_use_first || index_policy == invalid_index_policy::wrap_or_reject;
  if constexpr (std::is_signed_v<Index>)
    if (const int64_t wrapped = int64_t{index} + static_cast<int64_t>(size); can_wrap && index < 0 && wrapped >= 0)
      return static_cast<size_t>(wrapped);
  return index_policy == invalid_index_policy::reject || index_policy == invalid_index_policy::wrap_or_reject ? size
                                                                                                              : 0;
}

// Adds to each element of `offsets` the offset of the position that an index selects in one dimension. Returns how many
// indices precede the first one that is rejected, which is `index_count` if all are valid. `index_stride` is in
// elements.
template <std::integral Index>
size_t add_index_offsets(ptrdiff_t* __restrict offsets, const std::byte* __restrict indices, ptrdiff_t index_stride,
                         size_t index_count, const access_plan::selected_dimension& dimension,
                         invalid_index_policy index_policy) {
  const auto [size, stride] = dimension;
  const auto add_with_index_stride = [&](auto index_step) {
    const auto read_index = [=](size_t i) {
      Index index;
      std::memcpy(&index, indices + static_cast<ptrdiff_t>(i) * index_step * ptrdiff_t{sizeof(Index)},
                  sizeof index);
      return index;
    };
    // Converted to unsigned, negative indices are larger than any size, so one comparison checks both limits.
    using unsigned_index = std::make_unsigned_t<Index>;
    const auto size_limit = static_cast<unsigned_index>(std::min<uint64_t>(size, std::numeric_limits<Index>::max()));
    unsigned_index has_invalid_index = 0;
    for (size_t i = 0; i < index_count; ++i)
      has_invalid_index |= static_cast<unsigned_index>(read_index(i)) >= size_limit;
    // If all indices are in range, there is nothing to reject or to correct, so a loop without branches adds the
    // offsets. The compiler doesn't vectorize the multiplication in this loop, so stride 1 has a loop of its own.
    if (has_invalid_index == 0 && std::in_range<int32_t>(size) && std::in_range<int32_t>(stride)) {
      const auto stride32 = static_cast<int32_t>(stride);
      if (stride32 == 1)
        for (size_t i = 0; i < index_count; ++i) offsets[i] += static_cast<int32_t>(read_index(i));
      else
        for (size_t i = 0; i < index_count; ++i) offsets[i] += int64_t{static_cast<int32_t>(read_index(i))} * stride32;
      return index_count;
    }
    for (size_t i = 0; i < index_count; ++i) {
      const size_t position = resolve_index(read_index(i), size, index_policy);
      if (position >= size) return i;
      offsets[i] += static_cast<ptrdiff_t>(position) * stride;
    }
    return index_count;
  };
  return index_stride == 1 ? add_with_index_stride(std::integral_constant<ptrdiff_t, 1>{})
                           : add_with_index_stride(index_stride);
}

template <std::integral Index>
int visit_slices_of_typed_indices(const access_plan& plan, const std::byte* indices, invalid_index_policy index_policy,
                                  const slice_visitor& visitor) {
  loop_nest<3> outer_nest = plan.index_nest;
  // Merges loops over the indices, so that each call of the visitor handles as many indices as possible:
  //
  // - `offset_nest` consists of the loops in which both the indices and the slices in `gathered` are contiguous. The
  //   slices in `indexed` may be strided.
  // - `row_count` is the size of a loop that uses the same indices in each iteration. There is only such a loop if
  //   `offset_nest` has less than two dimensions. Otherwise, the slices would be visited in another order.
  loop_nest<1> offset_nest;
  size_t index_count = 1, row_count = 1;
  std::array<ptrdiff_t, 3> slice_strides{}, row_strides{};
  const auto innermost_strides = [&] {
    return std::array{outer_nest.stride[0][0], outer_nest.stride[1][0], outer_nest.stride[2][0]};
  };
  const auto is_contiguous_in = [&](size_t side) {
    return outer_nest.stride[side][0] == static_cast<ptrdiff_t>(index_count) * slice_strides[side];
  };
  if (outer_nest.stride[2][0] != 0) slice_strides = innermost_strides();
  while (outer_nest.stride[2][0] != 0 && is_contiguous_in(2) && is_contiguous_in(gathered_side)) {
    offset_nest.add_dimension(outer_nest.size[0], {outer_nest.stride[indexed_side][0]});
    index_count *= outer_nest.size[0];
    outer_nest.remove_dimension(0);
  }
  if (offset_nest.rank < 2 && outer_nest.rank != 0 && outer_nest.stride[2][0] == 0) {
    row_count = outer_nest.size[0], row_strides = innermost_strides();
    outer_nest.remove_dimension(0);
  }

  std::array<ptrdiff_t, 4096> offsets;
  // Computes the offset of the slice that each index tuple in `tuple_range` selects, and stores it in `offsets`. A
  // tuple has one index for each dimension in which it selects a position. Returns how many tuples precede the first
  // one that is rejected.
  const auto resolve_offsets = [&](const std::byte* first_tuple, range tuple_range) {
    ptrdiff_t* next_offset = offsets.data();
    for_each_inner_loop(offset_nest, tuple_range,
                        [&, indexed_stride = slice_strides[indexed_side]](const auto& start_offsets, size_t n) {
                          ptrdiff_t offset = start_offsets[0];
                          for (size_t i = 0; i < n; ++i, offset += indexed_stride) next_offset[i] = offset;
                          next_offset += n;
                        });
    size_t valid_count = tuple_range.end - tuple_range.begin;
    for (size_t c = 0; c < plan.tuple_length;
         ++c, first_tuple += plan.tuple_component_stride * ptrdiff_t{sizeof(Index)})
      valid_count = add_index_offsets<Index>(offsets.data(), first_tuple, slice_strides[2], valid_count,
                                             plan.selected_dimensions[c], index_policy);
    return valid_count;
  };
  bool has_rejected_index = false;
  for_each_run(outer_nest, all_runs(outer_nest), [&](const auto& run_offsets, size_t) {
    for (size_t first = 0, tuple_count; first < index_count && !has_rejected_index; first += tuple_count) {
      const auto signed_first = static_cast<ptrdiff_t>(first);
      tuple_count = std::min(index_count - first, offsets.size());
      const std::byte* const first_tuple =
          indices + (run_offsets[2] + signed_first * slice_strides[2]) * ptrdiff_t{sizeof(Index)};
      const size_t valid_count = resolve_offsets(first_tuple, {first, first + tuple_count});
      has_rejected_index = valid_count < tuple_count;
      const slice_offsets first_row_offsets{run_offsets[gathered_side] + signed_first * slice_strides[gathered_side],
                                            run_offsets[indexed_side]};
      visitor.visit_slices({std::span(offsets).first(valid_count),
                            slice_strides[gathered_side],
                            first_row_offsets,
                            row_count,
                            {row_strides[gathered_side], row_strides[indexed_side]}});
    }
  });
  return has_rejected_index ? index_out_of_range : 0;
}

}  // namespace

int visit_selected_slices(const access_plan& plan, const view& indices, invalid_index_policy index_policy,
                          const slice_visitor& visitor) {
  int status = -1;
  dispatch_by_type(indices.data_type, [&]<class Index>(std::type_identity<Index>) {
    if constexpr (std::is_integral_v<Index>)
      status = visit_slices_of_typed_indices<Index>(plan, static_cast<const std::byte*>(indices.data), index_policy,
                                                    visitor);
  });
  return status;
}

// --- Copies --------------------------------------------------------------------------------------------------------

namespace {

// The output and the input of a gather or scatter. Element sizes are in bytes.
struct copy_operands {
  index_side out_side;
  std::byte* out;
  const std::byte* in;
  ptrdiff_t out_element_size, in_element_size;

  std::byte* out_ptr(const slice_offsets& offsets) const { return out + offsets[out_side] * out_element_size; }
  const std::byte* in_ptr(const slice_offsets& offsets) const { return in + offsets[1 - out_side] * in_element_size; }
};

// Copies elements with vector shuffles. This is possible if rows are short and all use the same indices, as when color
// channels are swapped. Otherwise returns false and copies nothing.
bool try_permute_words(const copy_operands& operands, const resolved_indices& indices) {
  const size_t element_size = static_cast<size_t>(operands.out_element_size),
               index_count = indices.indexed_offsets.size();
  if (operands.out_side != gathered_side || indices.gathered_stride != 1 ||
      index_count * element_size > max_permuted_row_bytes ||
      indices.row_strides[gathered_side] != static_cast<ptrdiff_t>(index_count))
    return false;
  row_permutation permutation{element_size,
                              index_count * element_size,
                              indices.row_count,
                              indices.row_strides[indexed_side] * operands.out_element_size,
                              {}};
  for (size_t i = 0; i < permutation.row_bytes; ++i)
    permutation.source_offsets[i] = indices.indexed_offsets[i / element_size] * operands.out_element_size +
                                    static_cast<ptrdiff_t>(i % element_size);
  if (!permutation.can_shuffle_rows()) return false;
  select_kernels_for_cpu(segment_copy_table)
      .permute_rows(permutation, operands.in_ptr(indices.first_row_offsets),
                    operands.out_ptr(indices.first_row_offsets));
  return true;
}

// Copies the selected elements with a strided copy if the indices are equally spaced, such as those of every second
// column. Otherwise returns false and copies nothing.
bool try_copy_strided(const copy_operands& operands, const resolved_indices& indices) {
  const std::span offsets = indices.indexed_offsets;
  if (operands.out_side != gathered_side || offsets.size() < 8) return false;
  const ptrdiff_t element_size = operands.out_element_size, stride = offsets[1] - offsets[0];
  for (size_t i = 2; i < offsets.size(); ++i)
    if (offsets[i] - offsets[i - 1] != stride) return false;
  const segment_rows strided_rows{static_cast<size_t>(element_size), offsets.size(), indices.row_count,
                         {stride * element_size, indices.row_strides[indexed_side] * element_size},
                         {indices.gathered_stride * element_size, indices.row_strides[gathered_side] * element_size}};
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
  std::memcpy(&first, in, Half), std::memcpy(&last, in + slice_bytes - Half, Half);
  std::memcpy(out, &first, Half), std::memcpy(out + slice_bytes - Half, &last, Half);
}
void copy_bytes(std::byte* out, const std::byte* in, size_t slice_bytes) { std::memcpy(out, in, slice_bytes); }

// Copies the selected slices, of `slice_bytes` bytes each, by calls of `copy_slice`. Finishes a row of the tensor
// before it starts the next one, so that the row stays in L1. Long slices are prefetched some indices ahead, because
// the hardware prefetcher can't predict random offsets.
template <auto copy_slice>
void copy_slices(const copy_operands& operands, const resolved_indices& indices, size_t slice_bytes) {
  constexpr size_t prefetch_distance = 8, cache_line = 64, max_prefetched_bytes = 1024;
  const size_t prefetched_bytes = copy_slice == copy_bytes ? std::min(slice_bytes, max_prefetched_bytes) : 0,
               index_count = indices.indexed_offsets.size();
  // This local copy of the pointer avoids that the compiler reloads it from `indices` after each store, which could
  // alias `indices`.
  const ptrdiff_t* const offsets = indices.indexed_offsets.data();
  const ptrdiff_t element_size = operands.out_element_size, gathered_stride = indices.gathered_stride * element_size;
  for (size_t r = 0; r < indices.row_count; ++r) {
    std::byte* out = operands.out_ptr(indices.offsets_of_row(r));
    const std::byte* in = operands.in_ptr(indices.offsets_of_row(r));
    if (operands.out_side == indexed_side)
      for (const ptrdiff_t offset : indices.indexed_offsets)
        copy_slice(out + offset * element_size, in, slice_bytes), in += gathered_stride;
    else
      for (size_t i = 0; i < index_count; ++i, out += gathered_stride) {
        for (size_t byte_offset = 0; byte_offset < prefetched_bytes && i + prefetch_distance < index_count;
             byte_offset += cache_line)
          __builtin_prefetch(in + offsets[i + prefetch_distance] * element_size + byte_offset);
        copy_slice(out, in + offsets[i] * element_size, slice_bytes);
      }
  }
}

constexpr size_t words_per_store = 4;                   // number of words that one store writes

template <size_t Bytes> void gather_words(const copy_operands& operands, const resolved_indices& indices) {
  const size_t index_count = indices.indexed_offsets.size();
  const ptrdiff_t* const offsets = indices.indexed_offsets.data();
  const ptrdiff_t element_size = operands.out_element_size;
  for (size_t r = 0; r < indices.row_count; ++r) {
    std::byte* out = operands.out_ptr(indices.offsets_of_row(r));
    const std::byte* const in = operands.in_ptr(indices.offsets_of_row(r));
    size_t i = 0;
    for (; i + words_per_store <= index_count; i += words_per_store, out += words_per_store * Bytes) {
      std::array<std::byte, words_per_store * Bytes> words;
      for (size_t k = 0; k < words_per_store; ++k)
        std::memcpy(&words[k * Bytes], in + offsets[i + k] * element_size, Bytes);
      std::memcpy(out, &words, sizeof words);
    }
    for (; i < index_count; ++i, out += Bytes) std::memcpy(out, in + offsets[i] * element_size, Bytes);
  }
}

// Copies slices that consist of a single word. Processes blocks of rows that stay in L1. For each block, applies a few
// indices to all rows before it continues with the next indices.
template <size_t Bytes> void copy_words(const copy_operands& operands, const resolved_indices& indices) {
  constexpr size_t rows_per_block = 64;
  const size_t index_count = indices.indexed_offsets.size();
  const bool is_contiguous_gather =
      operands.out_side == gathered_side && indices.gathered_stride * operands.out_element_size == ptrdiff_t{Bytes};
  if (indices.row_count == 1 || index_count >= 32)
    return is_contiguous_gather ? gather_words<Bytes>(operands, indices)
                                : copy_slices<copy_word<Bytes>>(operands, indices, Bytes);
  const ptrdiff_t out_row_stride = indices.row_strides[operands.out_side] * operands.out_element_size,
                  in_row_stride = indices.row_strides[1 - operands.out_side] * operands.out_element_size;
  const size_t full_store_words = is_contiguous_gather ? index_count / words_per_store * words_per_store : 0;
  for (size_t first_row = 0; first_row < indices.row_count; first_row += rows_per_block) {
    const slice_offsets block_start = indices.offsets_of_row(first_row);
    const size_t block_row_count = std::min(rows_per_block, indices.row_count - first_row);
    for (size_t i = 0; i < full_store_words; i += words_per_store) {
      std::byte* out = operands.out_ptr(indices.offsets_of_slice(block_start, i));
      std::array<const std::byte*, words_per_store> in;
      for (size_t k = 0; k < words_per_store; ++k)
        in[k] = operands.in_ptr(indices.offsets_of_slice(block_start, i + k));
      for (size_t r = 0; r < block_row_count; ++r, out += out_row_stride) {
        std::array<std::byte, words_per_store * Bytes> words;
        for (size_t k = 0; k < words_per_store; ++k, in[k - 1] += in_row_stride)
          std::memcpy(&words[k * Bytes], in[k], Bytes);
        std::memcpy(out, &words, sizeof words);
      }
    }
    for (size_t i = full_store_words; i < index_count; ++i) {
      const slice_offsets offsets = indices.offsets_of_slice(block_start, i);
      std::byte* out = operands.out_ptr(offsets);
      const std::byte* in = operands.in_ptr(offsets);
      for (size_t r = 0; r < block_row_count; ++r, out += out_row_stride, in += in_row_stride)
        std::memcpy(out, in, Bytes);
    }
  }
}

// Copies the slices of a gather or scatter if both tensors have the same type.
struct slice_copier final : slice_visitor {
  copy_operands operands;
  loop_nest<2> slice_nest;

  slice_copier(const copy_operands& operands, const loop_nest<2>& slice_nest)
      : operands(operands), slice_nest(slice_nest) {}

  void visit_slices(const resolved_indices& indices) const override {
    const size_t run_bytes = slice_nest.run_length * static_cast<size_t>(operands.out_element_size);
    if (slice_nest.rank != 0)
      return indices.for_each_slice([&](const slice_offsets& offsets) {
        copy_strided_slice(operands.out_ptr(offsets), operands.in_ptr(offsets), run_bytes);
      });
    if (run_bytes <= 8 && indices.row_count > 1 && !indices.indexed_offsets.empty() && slice_nest.run_length == 1 &&
        (try_permute_words(operands, indices) || try_copy_strided(operands, indices)))
      return;
    switch (run_bytes) {
      case 1: return copy_words<1>(operands, indices);
      case 2: return copy_words<2>(operands, indices);
      case 4: return copy_words<4>(operands, indices);
      case 8: return copy_words<8>(operands, indices);
    }
    if (run_bytes > 64) return copy_slices<copy_bytes>(operands, indices, run_bytes);
    if (run_bytes < 4) return copy_slices<copy_overlapping_halves<2>>(operands, indices, run_bytes);
    if (run_bytes < 8) return copy_slices<copy_overlapping_halves<4>>(operands, indices, run_bytes);
    if (run_bytes <= 16) return copy_slices<copy_overlapping_halves<8>>(operands, indices, run_bytes);
    return run_bytes <= 32 ? copy_slices<copy_overlapping_halves<16>>(operands, indices, run_bytes)
                           : copy_slices<copy_overlapping_halves<32>>(operands, indices, run_bytes);
  }

  void copy_strided_slice(std::byte* out, const std::byte* in, size_t run_bytes) const {
    const ptrdiff_t element_size = operands.out_element_size;
    for_each_inner_loop(slice_nest, all_runs(slice_nest), [&](const auto& loop_offsets, size_t count) {
      copy_segments(run_bytes, count, in + loop_offsets[1] * element_size, slice_nest.stride[1][0] * element_size,
                    out + loop_offsets[0] * element_size, slice_nest.stride[0][0] * element_size);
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
    indices.for_each_slice([&](const slice_offsets& offsets) {
      run_copy(slice_nest, 1, operands.out_ptr(offsets), operands.in_ptr(offsets), conversion);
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

// How to split a gather or scatter for threads: dimension `dimension` of the slices or of the index nest is divided
// into up to `chunk_count` chunks.
struct split_choice { bool splits_slices = false; size_t dimension = 0, chunk_count = 1; };
constexpr size_t max_chunk_count = 64;

// Chooses the dimension of a gather or scatter that is divided among threads: the outermost one with enough elements
// for all chunks, or else the longest one. Chunks of outer dimensions share few cache lines.
//
// Different indices may select the same position, so a scatter can't be split between arbitrary indices. It is only
// split where chunks write to different positions: between rows, or along a dimension of long slices. These chunks must
// be far apart, because threads that write to the same cache lines delay each other.
split_choice choose_split(const access_plan& plan, index_side out_side) {
  constexpr size_t min_chunk_distance = 256;
  split_choice best_split;
  for (size_t k = plan.index_nest.rank; k-- > 0;) {
    const size_t size = plan.index_nest.size[k],
                 stride = static_cast<size_t>(std::abs(plan.index_nest.stride[indexed_side][k])),
                 max_chunks = out_side == gathered_side ? size : std::min(size, size * stride / min_chunk_distance);
    if (const size_t chunk_count = std::min(max_chunks, max_chunk_count); chunk_count > best_split.chunk_count)
      best_split = {false, k, chunk_count};
  }
  if (out_side == gathered_side) return best_split;
  constexpr size_t min_chunk_elements = 1024;
  size_t slice_elements = 1;
  for (const copy_axis& axis : plan.slice_axes()) slice_elements *= axis.size;
  for (size_t k = 0; k < plan.slice_rank; ++k)
    if (const size_t chunk_count = std::min(plan.slice_dimensions[k].size, slice_elements / min_chunk_elements);
        chunk_count > best_split.chunk_count)
      best_split = {true, k, chunk_count};
  return best_split;
}

}  // namespace

int process_chunks_in_parallel(const access_plan& plan, const indexed_tensors& tensors,
                               invalid_index_policy index_policy, index_side out_side, size_t threads,
                               const process_chunk_function& process_chunk) {
  size_t total_elements = plan.index_nest.run_count();
  for (const copy_axis& axis : plan.slice_axes()) total_elements *= axis.size;
  if (total_elements == 0) return 0;
  const std::span selected_dimensions(plan.selected_dimensions.data(), plan.tuple_length);
  const bool can_reject_index =
      index_policy == invalid_index_policy::reject || index_policy == invalid_index_policy::wrap_or_reject ||
      std::ranges::count(selected_dimensions, size_t{0}, &access_plan::selected_dimension::size) != 0;
  if (threads == 1 || can_reject_index || total_elements < min_parallel_elements) return process_chunk(plan, tensors);

  constexpr size_t min_chunk_elements = 0x2000;
  const split_choice split = choose_split(plan, out_side);
  const size_t chunk_count = std::min({split.chunk_count, total_elements / min_chunk_elements, max_chunk_count}),
               split_dimension = split.dimension;
  std::atomic<int> status = 0;
  parallel_apply(chunk_count, threads, [&](size_t i, size_t) {
    access_plan chunk_plan = plan;
    size_t& split_size = split.splits_slices ? chunk_plan.slice_dimensions[split_dimension].size
                                             : chunk_plan.index_nest.size[split_dimension];
    const range chunk = even_chunk(split_size, i, chunk_count);
    split_size = chunk.end - chunk.begin;
    const auto make_chunk_view = [&](view tensor, ptrdiff_t stride) {
      advance_data(tensor, static_cast<ptrdiff_t>(chunk.begin) * stride);
      return tensor;
    };
    const std::array<ptrdiff_t, 3> strides =
        split.splits_slices
            ? std::array{plan.slice_dimensions[split_dimension].out_stride,
                         plan.slice_dimensions[split_dimension].in_stride, ptrdiff_t{0}}
            : std::array{plan.index_nest.stride[0][split_dimension], plan.index_nest.stride[1][split_dimension],
                         plan.index_nest.stride[2][split_dimension]};
    const view gathered = make_chunk_view(tensors.gathered, strides[0]),
               indexed = make_chunk_view(tensors.indexed, strides[1]),
               indices = make_chunk_view(tensors.indices, strides[2]);
    if (const int chunk_status = process_chunk(chunk_plan, {indexed, indices, gathered})) status = chunk_status;
  });
  return status;
}

// Returns the size of a slice in bytes, or 0 if the slice isn't contiguous in both tensors.
static size_t contiguous_slice_bytes(const access_plan& plan, size_t element_size) {
  size_t slice_elements = 1;
  for (size_t k = plan.slice_rank; k-- > 0;) {
    const auto& [size, out_stride, in_stride] = plan.slice_dimensions[k];
    if (size != 1 && (out_stride != static_cast<ptrdiff_t>(slice_elements) || in_stride != out_stride)) return 0;
    slice_elements *= size;
  }
  return slice_elements * element_size;
}

// Copies the slice that a single index or index tuple selects, without the overhead of a loop nest. Loops in models
// often gather or scatter one slice in each iteration.
static int copy_single_slice(const access_plan& plan, const indexed_tensors& tensors, invalid_index_policy index_policy,
                             index_side out_side, size_t bytes) {
  ptrdiff_t offset = 0;
  int status = -1;
  dispatch_by_type(tensors.indices.data_type, [&]<class Index>(std::type_identity<Index>) {
    if constexpr (std::is_integral_v<Index>) {
      status = 0;
      for (size_t c = 0; c < plan.tuple_length; ++c) {
        const auto [size, stride] = plan.selected_dimensions[c];
        Index index;
        std::memcpy(&index, element_ptr(tensors.indices, static_cast<ptrdiff_t>(c) * plan.tuple_component_stride),
                    sizeof index);
        const size_t position = resolve_index(index, size, index_policy);
        if (position >= size) status = index_out_of_range;
        offset += static_cast<ptrdiff_t>(position) * stride;
      }
    }
  });
  if (status != 0) return status;
  void *gathered = tensors.gathered.data, *indexed = element_ptr(tensors.indexed, offset);
  out_side == gathered_side ? std::memcpy(gathered, indexed, bytes) : std::memcpy(indexed, gathered, bytes);
  return 0;
}

int copy_selected_slices(const access_plan& plan, const indexed_tensors& tensors, invalid_index_policy index_policy,
                         index_side out_side, size_t threads) {
  if (plan.index_nest.run_count() == 1 && tensors.gathered.data_type == tensors.indexed.data_type)
    if (const size_t bytes = contiguous_slice_bytes(plan, element_bytes(tensors.gathered.data_type));
        bytes != 0 && bytes < min_parallel_elements)
      return copy_single_slice(plan, tensors, index_policy, out_side, bytes);
  const index_side in_side = out_side == gathered_side ? indexed_side : gathered_side;
  const auto select_tensor = [](const indexed_tensors& operands, index_side side) -> const view& {
    return side == gathered_side ? operands.gathered : operands.indexed;
  };
  const element_conversion conversion(select_tensor(tensors, in_side).data_type,
                                      select_tensor(tensors, out_side).data_type);
  if (!conversion) return -1;
  const auto copy_slices_of_chunk = [&](const access_plan& chunk_plan, const indexed_tensors& chunk_tensors) {
    const loop_nest<2> slice_nest = plan_slice_copy(chunk_plan, out_side);
    const copy_operands operands{out_side, static_cast<std::byte*>(select_tensor(chunk_tensors, out_side).data),
                                 static_cast<const std::byte*>(select_tensor(chunk_tensors, in_side).data),
                                 static_cast<ptrdiff_t>(conversion.destination_size()),
                                 static_cast<ptrdiff_t>(conversion.source_size())};
    return conversion.is_plain_copy() ? visit_selected_slices(chunk_plan, chunk_tensors.indices, index_policy,
                                                              slice_copier(operands, slice_nest))
                                      : visit_selected_slices(chunk_plan, chunk_tensors.indices, index_policy,
                                                              slice_converter(operands, slice_nest, conversion));
  };
  return process_chunks_in_parallel(plan, tensors, index_policy, out_side, threads, std::ref(copy_slices_of_chunk));
}

}  // namespace velt
