#include "ops/data_movement/indexed/updater.h"

#include "foundation/element.h"
#include "foundation/precise_sums.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <memory>
#include <new>

namespace velt {
namespace {

template <class T> T divide_or_saturate(int dividend, int divisor) {
  using limits = std::numeric_limits<T>;
  return divisor == 0 ? (dividend > 0 ? limits::max() : limits::min()) : static_cast<T>(dividend / divisor);
}

// Computes out[i] = out[i] OP in[i] for small integers, where the scatter mode `Mode` determines the operator OP.
// Results are computed as int, and their lower bits are stored.
template <std::integral T, VELTScatterMode Mode> void update_elements(void* out, const void* in, size_t count) {
  T* const out_values = static_cast<T*>(out);
  const T* const in_values = static_cast<const T*>(in);
  for (size_t i = 0; i < count; ++i) {
    const int old_value = out_values[i], update = in_values[i];
    if constexpr (Mode == VELTScatterModeAdd) out_values[i] = static_cast<T>(old_value + update);
    else if constexpr (Mode == VELTScatterModeSub) out_values[i] = static_cast<T>(old_value - update);
    else if constexpr (Mode == VELTScatterModeMul)
      out_values[i] = static_cast<T>(static_cast<unsigned>(old_value) * unsigned(update));
    else if constexpr (Mode == VELTScatterModeDiv) out_values[i] = divide_or_saturate<T>(old_value, update);
    else if constexpr (Mode == VELTScatterModeMax) out_values[i] = static_cast<T>(std::max(old_value, update));
    else out_values[i] = static_cast<T>(std::min(old_value, update));
  }
}

template <std::integral T> element_updater find_small_integer_updater(VELTScatterMode mode) {
  constexpr element_updater::function functions[] = {
      update_elements<T, VELTScatterModeAdd>, update_elements<T, VELTScatterModeSub>,
      update_elements<T, VELTScatterModeMul>, update_elements<T, VELTScatterModeDiv>,
      update_elements<T, VELTScatterModeMax>, update_elements<T, VELTScatterModeMin>};
  return element_updater(functions[mode - VELTScatterModeAdd]);
}

struct slice_updater final : slice_visitor {
  const element_updater update;
  const loop_nest<2> slice_nest;
  std::byte* const out;
  const std::byte* const in;
  const ptrdiff_t out_element_size, in_element_size;
  // converts fp16 or bf16 updates to fp32 if the output is fp32; empty if both have the same type
  const element_conversion to_fp32;

  slice_updater(const element_updater& update, const loop_nest<2>& slice_nest, const indexed_tensors& tensors)
      : update(update), slice_nest(slice_nest), out(static_cast<std::byte*>(tensors.indexed.data)),
        in(static_cast<const std::byte*>(tensors.gathered.data)),
        out_element_size(static_cast<ptrdiff_t>(element_bytes(tensors.indexed.data_type))),
        in_element_size(static_cast<ptrdiff_t>(element_bytes(tensors.gathered.data_type))),
        to_fp32(out_element_size == in_element_size
                    ? element_conversion()
                    : element_conversion(tensors.gathered.data_type, tensors.indexed.data_type)) {}

  void visit_slices(const resolved_indices& indices) const override {
    if (slice_nest.rank != 0)
      return indices.for_each_slice([&](const slice_offsets& offsets) {
        for_each_run(slice_nest, all_runs(slice_nest), [&](const auto& run_offsets, size_t run_length) {
          std::byte* const out_run = out + (offsets[indexed_side] + run_offsets[0]) * out_element_size;
          const std::byte* const updates = in + (offsets[gathered_side] + run_offsets[1]) * in_element_size;
          to_fp32 ? convert_and_update_run(out_run, updates, run_length) : update(out_run, updates, run_length);
        });
      });
    for (size_t r = 0; r < indices.row_count; ++r) {
      const auto [gathered_offset, indexed_offset] = indices.offsets_of_row(r);
      std::byte* const out_run = out + indexed_offset * out_element_size;
      const std::byte* const updates = in + gathered_offset * in_element_size;
      to_fp32 ? convert_and_update_runs(out_run, indices.indexed_offsets, updates, indices.gathered_stride)
              : update_runs(out_run, indices.indexed_offsets, updates, indices.gathered_stride);
    }
  }

 private:
  // Updates several runs of contiguous elements. `offsets` has their offsets from `out_start`. The updates for
  // successive runs are `update_stride` elements apart.
  void update_runs(std::byte* out_start, std::span<const ptrdiff_t> offsets, const std::byte* updates,
                   ptrdiff_t update_stride) const {
    if (const arithmetic_kernel* const kernel = update.kernel(); kernel && slice_nest.run_length == 1)
      return kernel->scatter_update(out_start, offsets.data(), updates, update_stride, offsets.size());
    for (const ptrdiff_t offset : offsets) {
      update(out_start + offset * out_element_size, updates, slice_nest.run_length);
      updates += update_stride * out_element_size;
    }
  }

  // These functions convert fp16 or bf16 updates to fp32 first, many at a time. They aren't inlined, because their
  // large stack buffers would slow down the short loops above.
  static constexpr size_t buffer_size = 1024;
  [[gnu::noinline]] void convert_and_update_runs(std::byte* out_start, std::span<const ptrdiff_t> offsets,
                                                 const std::byte* updates, ptrdiff_t update_stride) const {
    const size_t run_length = slice_nest.run_length,
                 runs_per_buffer = update_stride == static_cast<ptrdiff_t>(run_length) ? buffer_size / run_length : 0;
    if (runs_per_buffer < 2) {
      for (size_t i = 0; i < offsets.size(); ++i, updates += update_stride * in_element_size)
        convert_and_update_run(out_start + offsets[i] * out_element_size, updates, run_length);
      return;
    }
    alignas(64) float fp32_updates[buffer_size];
    for (size_t n; !offsets.empty(); offsets = offsets.subspan(n), updates += n * run_length * to_fp32.source_size()) {
      n = std::min(runs_per_buffer, offsets.size());
      to_fp32.convert(n * run_length, updates, fp32_updates);
      update_runs(out_start, offsets.first(n), reinterpret_cast<const std::byte*>(fp32_updates), update_stride);
    }
  }
  [[gnu::noinline]] void convert_and_update_run(std::byte* out_run, const std::byte* updates, size_t count) const {
    alignas(64) float fp32_updates[buffer_size];
    for (size_t n; count != 0; count -= n, updates += n * to_fp32.source_size(), out_run += n * sizeof(float)) {
      n = std::min(count, buffer_size);
      to_fp32.convert(n, updates, fp32_updates);
      update(out_run, fp32_updates, n);
    }
  }
};

// Splits a scatter into chunks of at most `max_indices` indices, and calls `process_chunk` for one chunk after the
// other. Chunks are parts of the outermost loop if possible.
int process_in_chunks(const access_plan& plan, const indexed_tensors& tensors, size_t max_indices,
                      const process_chunk_function& process_chunk) {
  const loop_nest<3>& index_nest = plan.index_nest;
  const size_t index_count = index_nest.run_count();
  if (index_count <= max_indices) return process_chunk(plan, tensors);
  size_t split_dimension = index_nest.rank - 1;
  while (index_nest.size[split_dimension] == 1) --split_dimension;
  const size_t split_size = index_nest.size[split_dimension],
               chunk_size = std::max<size_t>(max_indices / (index_count / split_size), 1);
  int status = 0;
  for (size_t first = 0; first < split_size && status == 0; first += chunk_size) {
    access_plan chunk_plan = plan;
    chunk_plan.index_nest.size[split_dimension] = std::min(chunk_size, split_size - first);
    const auto make_chunk_view = [&](view tensor, size_t operand) {
      advance_data(tensor, static_cast<ptrdiff_t>(first) * index_nest.stride[operand][split_dimension]);
      return tensor;
    };
    const view gathered = make_chunk_view(tensors.gathered, 0), indexed = make_chunk_view(tensors.indexed, 1),
               indices = make_chunk_view(tensors.indices, 2);
    status = process_in_chunks(chunk_plan, {indexed, indices, gathered}, max_indices, process_chunk);
  }
  return status;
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

  void visit_slices(const resolved_indices& indices) const override {
    indices.for_each_slice([&](const slice_offsets& offsets) {
      const uint64_t hash = static_cast<uint64_t>(offsets[indexed_side]) * 0x9e3779b97f4a7c15;
      max_count_ = std::max(max_count_, ++counts_[hash >> (64 - hash_bits_)]);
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
// would restrict the samples to a few columns.
bool has_frequent_index(const access_plan& plan, const view& indices) {
  constexpr size_t sample_stride = 11;
  const size_t index_count = plan.index_nest.run_count();
  if (index_count <= 256) return false;
  access_plan sampled_plan = plan;
  const auto sizes = sampled_plan.index_nest.size.begin();
  const auto longest_dimension =
      static_cast<size_t>(std::max_element(sizes, sizes + sampled_plan.index_nest.rank) - sizes);
  sampled_plan.index_nest.size[longest_dimension] =
      (sampled_plan.index_nest.size[longest_dimension] - 1) / sample_stride + 1;
  for (auto& stride : sampled_plan.index_nest.stride) stride[longest_dimension] *= sample_stride;
  const index_counter counter(index_count / sample_stride);
  visit_selected_slices(sampled_plan, indices, invalid_index_policy::use_first, counter);
  // If all positions are selected about equally often, each counter has this value, within a few standard deviations.
  const double expected_count =
      static_cast<double>(index_count) / static_cast<double>(sample_stride * counter.counter_count());
  return counter.max_count() > expected_count + std::max(23.0, 8 * std::sqrt(expected_count));
}

// Adds the updates to an fp32 copy of an fp16 or bf16 output, and rounds the sums once at the end. Sums in fp16 or bf16
// itself would stop growing once they are 2048 or 256 times as large as a term. If the output is strided, the memory
// between its elements is left unchanged.
//
// For large outputs with few terms, the function adds directly to the output, since the fp32 copy would take a hundred
// times longer and three times the memory.
int add_to_fp32_copy(const access_plan& plan, const indexed_tensors& tensors, const process_chunk_function& add_chunk) {
  const view& out = tensors.indexed;
  const auto out_nest = plan_copy(out, out);
  const size_t spanned_count = spanned_elements(out).value_or(~size_t{0});
  const bool is_fp32_copy_affordable =
      out_nest && spanned_count <= std::max(element_count(tensors.gathered) / 16, size_t{1} << 22);
  struct alignas(64) cache_line { float x[16]; };        // aligned, since rows that cross cache lines are slower
  const std::unique_ptr<cache_line[]> buffer(
      is_fp32_copy_affordable ? new (std::nothrow) cache_line[spanned_count / 16 + 1] : nullptr);
  if (!buffer) return add_chunk(plan, tensors);
  float* const sums = reinterpret_cast<float*>(buffer.get());
  run_copy(*out_nest, true, sums, VELTDataTypeFloat32, out.data, out.data_type);
  view fp32_out = out;
  fp32_out.data = sums, fp32_out.data_type = VELTDataTypeFloat32;
  const int status = add_slices_precisely(plan, {fp32_out, tensors.indices, tensors.gathered}, add_chunk);
  run_copy(*out_nest, true, out.data, out.data_type, sums, VELTDataTypeFloat32);
  return status;
}

}  // namespace

int add_slices_precisely(const access_plan& plan, const indexed_tensors& tensors,
                         const process_chunk_function& add_chunk) {
  constexpr size_t max_chunk_indices = 1 << 16;
  const view& out = tensors.indexed;
  const bool is_fp32 = out.data_type == VELTDataTypeFloat32;
  if (!is_floating(out.data_type) || (is_fp32 && plan.index_nest.run_count() <= max_chunk_indices))
    return add_chunk(plan, tensors);
  const size_t out_elements = element_count(out);
  const size_t terms_per_element = out_elements == 0 ? 0 : element_count(tensors.gathered) / out_elements;
  if (!is_fp32 && (terms_per_element >= 16 || has_frequent_index(plan, tensors.indices)))
    return add_to_fp32_copy(plan, tensors, add_chunk);
  if (!is_fp32 || terms_per_element < max_fp32_terms) return add_chunk(plan, tensors);
  const auto out_nest = plan_copy(out, out);
  const std::unique_ptr<double[]> totals(new (std::nothrow) double[out_elements]);
  if (!out_nest || out_nest->rank != 0 || !totals) return add_chunk(plan, tensors);
  const precise_sums sums(static_cast<float*>(out.data), out_elements, totals.get());
  const int result = process_in_chunks(plan, tensors, max_chunk_indices,
                                       [&](const auto& chunk_plan, const indexed_tensors& chunk_tensors) {
                                         const int status = add_chunk(chunk_plan, chunk_tensors);
                                         sums.add_sums_to_totals();
                                         return status;
                                       });
  sums.store_totals();
  return result;
}

element_updater get_vector_updater(VELTDataType type, VELTScatterMode mode) {
  if (mode < VELTScatterModeAdd || mode > VELTScatterModeMin) return {};
  // codes of the arithmetic functions add, sub, mul, div, max and min
  constexpr VELTArithmeticFunctionCode codes[] = {0, 1, 2, 3, 30, 29};
  switch (type) {
    case VELTDataTypeFloat32:
    case VELTDataTypeFloat16:
    case VELTDataTypeBFloat16:
    case VELTDataTypeInt32:
      return element_updater(get_binary_arithmetic_kernel(type, codes[mode - VELTScatterModeAdd]));
    case VELTDataTypeInt8: return find_small_integer_updater<int8_t>(mode);
    case VELTDataTypeInt16: return find_small_integer_updater<int16_t>(mode);
    case VELTDataTypeUInt8: return find_small_integer_updater<uint8_t>(mode);
    case VELTDataTypeUInt16: return find_small_integer_updater<uint16_t>(mode);
    default: return {};
  }
}

int scatter(const access_plan& plan, const indexed_tensors& tensors, invalid_index_policy index_policy,
            VELTScatterMode mode, size_t threads) {
  if (mode == VELTScatterModeUpdate) return copy_selected_slices(plan, tensors, index_policy, indexed_side, threads);
  const element_updater update = get_vector_updater(tensors.indexed.data_type, mode);
  if (!update || tensors.gathered.data_type != tensors.indexed.data_type) return -1;
  const auto update_chunk = [&](const access_plan& chunk_plan, const indexed_tensors& chunk_tensors) {
    const bool adds_to_fp32_copy = chunk_tensors.indexed.data_type != tensors.indexed.data_type;
    return visit_selected_slices(
        chunk_plan, chunk_tensors.indices, index_policy,
        slice_updater(adds_to_fp32_copy ? get_vector_updater(chunk_tensors.indexed.data_type, mode) : update,
                      plan_slice_copy(chunk_plan, indexed_side), chunk_tensors));
  };
  const auto update_in_parallel = [&](const access_plan& chunk_plan, const indexed_tensors& chunk_tensors) {
    return process_chunks_in_parallel(chunk_plan, chunk_tensors, index_policy, indexed_side, threads,
                                      std::ref(update_chunk));
  };
  const bool is_sum = mode == VELTScatterModeAdd || mode == VELTScatterModeSub;
  return is_sum ? add_slices_precisely(plan, tensors, std::ref(update_in_parallel))
                : update_in_parallel(plan, tensors);
}

}  // namespace velt
