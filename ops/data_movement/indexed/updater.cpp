#include "ops/data_movement/indexed/updater.h"

#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "foundation/precise_sums.h"
#include "ops/data_movement/arrange.h"

#include <velt/functions.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <new>

namespace velt {

// --- Updates of contiguous elements ---------------------------------------------------------------------------------

namespace {

template <class T> T divide_or_saturate(int dividend, int divisor) {
  if (divisor != 0) return static_cast<T>(dividend / divisor);
  return dividend > 0 ? std::numeric_limits<T>::max() : std::numeric_limits<T>::min();
}

// Returns old_value OP update for integers of 8 or 16 bits, where the scatter mode `Mode` determines the operator OP.
// If the result doesn't fit, only its lower bits are kept.
template <std::integral T, VELTScatterMode Mode> T combine(T old_value, T update) {
  if constexpr (Mode == VELTScatterModeAdd) return static_cast<T>(old_value + update);
  // As unsigned numbers, because the product of two uint16_t can overflow an int.
  if constexpr (Mode == VELTScatterModeMul)
    return static_cast<T>(static_cast<unsigned>(old_value) * static_cast<unsigned>(update));
  if constexpr (Mode == VELTScatterModeSub) return static_cast<T>(old_value - update);
  if constexpr (Mode == VELTScatterModeDiv) return divide_or_saturate<T>(old_value, update);
  if constexpr (Mode == VELTScatterModeMax) return std::max(old_value, update);
  if constexpr (Mode == VELTScatterModeMin) return std::min(old_value, update);
}

template <std::integral T, VELTScatterMode Mode> void update_elements(void* out, const void* in, size_t count) {
  T* const out_values = static_cast<T*>(out);
  const T* const in_values = static_cast<const T*>(in);
  for (size_t i = 0; i < count; ++i) out_values[i] = combine<T, Mode>(out_values[i], in_values[i]);
}

template <std::integral T> element_updater get_small_integer_updater(VELTScatterMode mode) {
  switch (mode) {
    case VELTScatterModeAdd: return element_updater(update_elements<T, VELTScatterModeAdd>);
    case VELTScatterModeSub: return element_updater(update_elements<T, VELTScatterModeSub>);
    case VELTScatterModeMul: return element_updater(update_elements<T, VELTScatterModeMul>);
    case VELTScatterModeDiv: return element_updater(update_elements<T, VELTScatterModeDiv>);
    case VELTScatterModeMax: return element_updater(update_elements<T, VELTScatterModeMax>);
    case VELTScatterModeMin: return element_updater(update_elements<T, VELTScatterModeMin>);
    default: return {};
  }
}

element_updater get_arithmetic_updater(VELTDataType type, VELTScatterMode mode) {
  switch (mode) {
    case VELTScatterModeAdd: return element_updater(get_binary_arithmetic_kernel(type, VELTArithmeticAdd));
    case VELTScatterModeSub: return element_updater(get_binary_arithmetic_kernel(type, VELTArithmeticSub));
    case VELTScatterModeMul: return element_updater(get_binary_arithmetic_kernel(type, VELTArithmeticMul));
    case VELTScatterModeDiv: return element_updater(get_binary_arithmetic_kernel(type, VELTArithmeticDiv));
    case VELTScatterModeMax: return element_updater(get_binary_arithmetic_kernel(type, VELTArithmeticMax));
    case VELTScatterModeMin: return element_updater(get_binary_arithmetic_kernel(type, VELTArithmeticMin));
    default: return {};
  }
}

}  // namespace

// Returns the function for a scatter that combines updates with old elements, for example adds them. Small integers
// have functions of their own, and all other types use the kernels for arithmetic operations. The result is empty if
// the type or the mode isn't supported.
element_updater get_vector_updater(VELTDataType type, VELTScatterMode mode) {
  switch (type) {
    case VELTDataTypeFloat32:
    case VELTDataTypeFloat16:
    case VELTDataTypeBFloat16:
    case VELTDataTypeInt32: return get_arithmetic_updater(type, mode);
    case VELTDataTypeInt8: return get_small_integer_updater<int8_t>(mode);
    case VELTDataTypeInt16: return get_small_integer_updater<int16_t>(mode);
    case VELTDataTypeUInt8: return get_small_integer_updater<uint8_t>(mode);
    case VELTDataTypeUInt16: return get_small_integer_updater<uint16_t>(mode);
    default: return {};
  }
}

// --- Updates of the selected slices ---------------------------------------------------------------------------------

namespace {

// Updates the selected slices of `indexed` with those of `gathered`. If `indexed` is the fp32 copy of an fp16 or bf16
// tensor, the updates are converted to fp32.
struct slice_updater final : slice_visitor {
  const element_updater update;
  const loop_nest<2> slice_nest;
  std::byte* const out;
  const std::byte* const in;
  const ptrdiff_t out_element_size, in_element_size;
  const element_conversion to_fp32;              // empty if both tensors have the same type

  slice_updater(const element_updater& update, const loop_nest<2>& slice_nest, const indexed_tensors& tensors)
      : update(update), slice_nest(slice_nest), out(static_cast<std::byte*>(tensors.indexed.data)),
        in(static_cast<const std::byte*>(tensors.gathered.data)),
        out_element_size(static_cast<ptrdiff_t>(element_bytes(tensors.indexed.data_type))),
        in_element_size(static_cast<ptrdiff_t>(element_bytes(tensors.gathered.data_type))),
        to_fp32(out_element_size == in_element_size
                    ? element_conversion()
                    : element_conversion(tensors.gathered.data_type, tensors.indexed.data_type)) {}

  void visit_slices(const resolved_indices& indices) const override {
    const bool is_contiguous_slice = slice_nest.rank == 0;
    if (is_contiguous_slice) return update_contiguous_slices(indices);
    indices.for_each_slice([&](const slice_offsets& offsets) {
      update_strided_slice(out + offsets[indexed_side] * out_element_size,
                           in + offsets[gathered_side] * in_element_size);
    });
  }

 private:
  void update_strided_slice(std::byte* out_slice, const std::byte* updates) const {
    for_each_run(slice_nest, all_runs(slice_nest), [&](const auto& run_offsets, size_t run_length) {
      std::byte* const out_run = out_slice + run_offsets[0] * out_element_size;
      const std::byte* const run_updates = updates + run_offsets[1] * in_element_size;
      if (to_fp32) convert_and_update_run(out_run, run_updates, run_length);
      else update(out_run, run_updates, run_length);
    });
  }

  void update_contiguous_slices(const resolved_indices& indices) const {
    for (size_t r = 0; r < indices.row_count; ++r) {
      const auto [gathered_offset, indexed_offset] = indices.offsets_of_row(r);
      std::byte* const out_row = out + indexed_offset * out_element_size;
      const std::byte* const updates = in + gathered_offset * in_element_size;
      if (to_fp32) convert_and_update_runs(out_row, indices.indexed_offsets, updates, indices.gathered_stride);
      else update_runs(out_row, indices.indexed_offsets, updates, indices.gathered_stride);
    }
  }

  // Updates several runs of contiguous elements. `offsets` has their offsets from `out_start`. The updates for
  // successive runs are `update_stride` elements apart.
  void update_runs(std::byte* out_start, std::span<const ptrdiff_t> offsets, const std::byte* updates,
                   ptrdiff_t update_stride) const {
    const arithmetic_kernel* const kernel = update.kernel();
    if (kernel && slice_nest.run_length == 1)
      return kernel->scatter_update(out_start, offsets.data(), updates, update_stride, offsets.size());
    for (const ptrdiff_t offset : offsets) {
      update(out_start + offset * out_element_size, updates, slice_nest.run_length);
      updates += update_stride * out_element_size;
    }
  }

  static constexpr size_t buffer_size = 1024;      // number of updates that are converted at a time

  // Updates several runs of contiguous elements, like `update_runs`, but converts fp16 or bf16 updates to fp32 first,
  // since the output is fp32. `offsets` has the positions of the runs, relative to `out_start`, and the updates for
  // successive runs are `update_stride` elements apart. If these are contiguous, the updates for many short runs are
  // converted at once.
  //
  // Not inlined, because the large stack buffer would slow down the short loops above.
  [[gnu::noinline]] void convert_and_update_runs(std::byte* out_start, std::span<const ptrdiff_t> offsets,
                                                 const std::byte* updates, ptrdiff_t update_stride) const {
    const size_t run_length = slice_nest.run_length;
    const size_t runs_per_buffer = buffer_size / run_length;
    const auto packed_stride = static_cast<ptrdiff_t>(run_length);
    const bool can_convert_several_runs = update_stride == packed_stride && runs_per_buffer > 1;
    if (!can_convert_several_runs) {
      for (const ptrdiff_t offset : offsets) {
        convert_and_update_run(out_start + offset * out_element_size, updates, run_length);
        updates += update_stride * in_element_size;
      }
      return;
    }
    alignas(64) float fp32_updates[buffer_size];
    while (!offsets.empty()) {
      const size_t run_count = std::min(runs_per_buffer, offsets.size());
      const size_t element_count = run_count * run_length;
      to_fp32.convert(element_count, updates, fp32_updates);
      update_runs(out_start, offsets.first(run_count), reinterpret_cast<const std::byte*>(fp32_updates), packed_stride);
      offsets = offsets.subspan(run_count);
      updates += element_count * to_fp32.source_size();
    }
  }
  // Converts the updates of a single run to fp32, and applies them.
  [[gnu::noinline]] void convert_and_update_run(std::byte* out_run, const std::byte* updates, size_t count) const {
    alignas(64) float fp32_updates[buffer_size];
    while (count != 0) {
      const size_t n = std::min(count, buffer_size);
      to_fp32.convert(n, updates, fp32_updates);
      update(out_run, fp32_updates, n);
      count -= n;
      updates += n * to_fp32.source_size();
      out_run += n * sizeof(float);
    }
  }
};

}  // namespace

// --- Precise sums ---------------------------------------------------------------------------------------------------

namespace {

// Splits a scatter into chunks of at most `max_indices` indices, and calls `process_chunk` for one chunk after the
// other. `plan.index_nest` is the loop nest over all indices. A chunk consists of some iterations of its outermost
// loop. If a single iteration has too many indices, it is split along the next loop. Returns the first error, or 0.
int process_in_chunks(const access_plan& plan, const indexed_tensors& tensors, size_t max_indices,
                      const process_chunk_function& process_chunk) {
  const loop_nest<3>& index_nest = plan.index_nest;
  const size_t index_count = index_nest.run_count();
  if (index_count <= max_indices) return process_chunk(plan, tensors);
  size_t outermost_loop = index_nest.rank - 1;
  while (index_nest.size[outermost_loop] == 1) --outermost_loop;
  const size_t loop_size = index_nest.size[outermost_loop];
  const size_t indices_per_iteration = index_count / loop_size;
  const size_t chunk_size = std::max<size_t>(max_indices / indices_per_iteration, 1);
  for (size_t begin = 0; begin < loop_size; begin += chunk_size) {
    const size_t end = std::min(begin + chunk_size, loop_size);
    const access_chunk chunk = make_index_chunk(plan, tensors, outermost_loop, {begin, end});
    // An iteration with more than `max_indices` indices is split further, along the next loop.
    const int status = process_in_chunks(chunk.plan, chunk.tensors(), max_indices, process_chunk);
    if (status != 0) return status;
  }
  return 0;
}

// Counts how often the indices select each position, to find positions that are selected very often. Positions with the
// same hash share a counter. There is at least one counter for 8 indices, up to a limit: if counters are shared by many
// positions, a frequent one doesn't stand out.
class index_counter final : public slice_visitor {
 public:
  explicit index_counter(size_t index_count)
      : hash_bits_(std::clamp(static_cast<int>(std::bit_width(index_count / 8)), min_hash_bits, max_hash_bits)) {
    std::fill_n(counts_, counter_count(), 0);
  }
  size_t counter_count() const { return size_t{1} << hash_bits_; }
  uint32_t max_count() const { return max_count_; }

  size_t hash(ptrdiff_t offset) const {
    constexpr uint64_t hash_factor = 0x9e3779b97f4a7c15;  // 2^64 divided by the golden ratio
    return static_cast<uint64_t>(offset) * hash_factor >> (64 - hash_bits_);
  }
  void visit_slices(const resolved_indices& indices) const override {
    indices.for_each_slice([&](const slice_offsets& offsets) {
      uint32_t& count = counts_[hash(offsets[indexed_side])];
      ++count;
      max_count_ = std::max(max_count_, count);
    });
  }

 private:
  static constexpr int min_hash_bits = 10, max_hash_bits = 13;           // 4 to 32 KB of counters, which fit into L1
  const int hash_bits_;
  mutable uint32_t max_count_ = 0;
  mutable uint32_t counts_[1 << max_hash_bits];
};

// Returns whether hundreds of indices select the same position, although most positions are selected less often. Only
// looks at every 11th index. This number was chosen because rows of indices rarely have 11, 22 or 33 elements, which
// would restrict the samples to a few columns. `index_counter` counts how often each position is selected. Positions
// with the same hash share a counter.
bool has_frequent_index(const access_plan& plan, const view& indices) {
  constexpr size_t sample_stride = 11, min_index_count = 256;
  const size_t index_count = plan.index_nest.run_count();
  if (index_count <= min_index_count) return false;

  access_plan sampled_plan = plan;
  loop_nest<3>& nest = sampled_plan.index_nest;
  const auto sizes = std::span(nest.size).first(nest.rank);
  const auto longest_loop = static_cast<size_t>(std::ranges::max_element(sizes) - sizes.begin());
  nest.size[longest_loop] = (nest.size[longest_loop] - 1) / sample_stride + 1;
  for (auto& strides : nest.stride) strides[longest_loop] *= sample_stride;
  const index_counter counter(index_count / sample_stride);
  visit_selected_slices(sampled_plan, indices, invalid_index_policy::use_first, counter);

  // If all positions are selected about equally often, each counter has this value, within a few standard deviations.
  // The standard deviation is the square root.
  const double expected_count =
      static_cast<double>(index_count) / static_cast<double>(sample_stride * counter.counter_count());
  constexpr double min_excess = 23;              // as many samples stand for about 250 indices
  return counter.max_count() > expected_count + std::max(min_excess, 8 * std::sqrt(expected_count));
}

// Adds the updates of a scatter to an fp32 copy of an fp16 or bf16 output, and rounds the sums once at the end. Sums in
// fp16 or bf16 itself would stop growing once they are 2048 or 256 times as large as a term. `add_chunk` does the
// additions, for any part of the scatter. If the output is strided, the memory between its elements is left unchanged.
//
// For large outputs with few terms, the function adds directly to the output, since the fp32 copy would take a hundred
// times longer and three times the memory.
int add_to_fp32_copy(const access_plan& plan, const indexed_tensors& tensors, const process_chunk_function& add_chunk) {
  constexpr size_t always_copied_elements = size_t{1} << 22;
  constexpr size_t min_terms_per_element = 16;   // for larger outputs
  const view& out = tensors.indexed;
  const std::optional<loop_nest<2>> out_nest = plan_copy(out, out);
  const std::optional<size_t> copied_elements = spanned_elements(out);
  const size_t max_copied_elements =
      std::max(element_count(tensors.gathered) / min_terms_per_element, always_copied_elements);
  if (!out_nest || !copied_elements || *copied_elements > max_copied_elements) return add_chunk(plan, tensors);

  const float_buffer buffer = allocate_call_buffer<float>(*copied_elements, std::nothrow);
  if (!buffer) return add_chunk(plan, tensors);
  constexpr size_t single_thread = 1;
  view fp32_out = out;
  fp32_out.data = buffer.get();
  fp32_out.data_type = VELTDataTypeFloat32;
  run_copy(*out_nest, single_thread, fp32_out.data, fp32_out.data_type, out.data, out.data_type);
  const int status = add_slices_precisely(plan, {fp32_out, tensors.indices, tensors.gathered}, add_chunk);
  run_copy(*out_nest, single_thread, out.data, out.data_type, fp32_out.data, fp32_out.data_type);
  return status;
}

constexpr size_t max_chunk_indices = 1 << 16;    // number of indices whose terms are added up in fp32

// Adds the updates of a scatter to an fp32 output in chunks of 65,536 indices, and adds up the sums of the chunks in
// double precision. After each chunk, `add_sums_to_totals` adds the output to the totals, and sets it to 0 for the next
// chunk. So the old values of the output are part of the first chunk's sums. `add_chunk` does the additions. Without a
// contiguous output or memory for the totals, it processes everything at once, in fp32.
int add_with_double_totals(const access_plan& plan, const indexed_tensors& tensors,
                           const process_chunk_function& add_chunk) {
  const view& out = tensors.indexed;
  const std::optional<loop_nest<2>> out_nest = plan_copy(out, out);
  const bool is_contiguous_output = out_nest && out_nest->rank == 0;
  if (!is_contiguous_output) return add_chunk(plan, tensors);
  const size_t out_elements = element_count(out);
  const call_buffer<double> totals = allocate_call_buffer<double>(out_elements, std::nothrow);
  if (!totals) return add_chunk(plan, tensors);
  const precise_sums sums(static_cast<float*>(out.data), out_elements, totals.get());
  const auto add_chunk_to_totals = [&](const access_plan& chunk_plan, const indexed_tensors& chunk_tensors) {
    const int status = add_chunk(chunk_plan, chunk_tensors);
    sums.add_sums_to_totals();
    return status;
  };
  const int status = process_in_chunks(plan, tensors, max_chunk_indices, std::ref(add_chunk_to_totals));
  sums.store_totals();
  return status;
}

}  // namespace

// Adds the updates of a scatter to the output in one of three ways, so that long sums don't lose precision. `add_chunk`
// does the additions, for all updates or a part of them.
//
// - fp32 sums with thousands of terms: partial sums are added up in double precision
// - fp16 and bf16 sums with many terms: the updates are added to an fp32 copy of the output
// - all others: the updates are added to the output
int add_slices_precisely(const access_plan& plan, const indexed_tensors& tensors,
                         const process_chunk_function& add_chunk) {
  constexpr size_t max_low_precision_terms = 16;         // for sums in fp16 and bf16
  const view& out = tensors.indexed;
  const size_t out_elements = element_count(out);
  if (!is_floating(out.data_type) || out_elements == 0) return add_chunk(plan, tensors);
  const size_t terms_per_element = element_count(tensors.gathered) / out_elements;
  if (out.data_type == VELTDataTypeFloat32) {
    // Otherwise, there would be only one chunk, whose sums are in fp32 in any case.
    const bool has_several_chunks = plan.index_nest.run_count() > max_chunk_indices;
    const bool has_long_sums = has_several_chunks && terms_per_element >= max_fp32_terms;
    return has_long_sums ? add_with_double_totals(plan, tensors, add_chunk) : add_chunk(plan, tensors);
  }
  // The sum at a frequent index has hundreds of terms, even if the others are short. Only fp16 and bf16 are too
  // inaccurate for this.
  const bool has_long_sums =
      terms_per_element >= max_low_precision_terms || has_frequent_index(plan, tensors.indices);
  return has_long_sums ? add_to_fp32_copy(plan, tensors, add_chunk) : add_chunk(plan, tensors);
}

// --- Scatters -------------------------------------------------------------------------------------------------------

// Updates the slices of `indexed` that the indices select, on the calling thread. `indexed` may be an fp32 copy of the
// output, see `add_slices_precisely`.
static int update_slices(const access_plan& plan, const indexed_tensors& tensors, invalid_index_policy index_policy,
                         VELTScatterMode mode) {
  const element_updater update = get_vector_updater(tensors.indexed.data_type, mode);
  return visit_selected_slices(plan, tensors.indices, index_policy,
                               slice_updater(update, plan_slice_copy(plan, indexed_side), tensors));
}

// Writes the slices of `gathered` to the positions of `indexed` that the indices select. They replace the old elements,
// or are combined with them, for example added. The work is split twice: `add_slices_precisely` may process a sum in
// successive parts, to limit rounding errors, and each part is split into chunks for threads.
int scatter(const access_plan& plan, const indexed_tensors& tensors, invalid_index_policy index_policy,
            VELTScatterMode mode, size_t threads) {
  if (mode == VELTScatterModeUpdate) return copy_selected_slices(plan, tensors, index_policy, indexed_side, threads);
  const VELTDataType type = tensors.indexed.data_type;
  if (!get_vector_updater(type, mode) || tensors.gathered.data_type != type) return -1;

  // std::ref lets std::function refer to the lambdas. A copy of them would need memory.
  const auto update_chunk = [&](const access_plan& chunk_plan, const indexed_tensors& chunk) {
    return update_slices(chunk_plan, chunk, index_policy, mode);
  };
  const auto update_part = [&](const access_plan& part_plan, const indexed_tensors& part) {
    return process_chunks_in_parallel(part_plan, part, index_policy, indexed_side, threads, std::ref(update_chunk));
  };
  const bool is_sum = mode == VELTScatterModeAdd || mode == VELTScatterModeSub;
  return is_sum ? add_slices_precisely(plan, tensors, std::ref(update_part)) : update_part(plan, tensors);
}

}  // namespace velt
