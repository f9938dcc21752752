// Computes sparse gradients of an embedding table, and applies optimizer steps with such gradients. A sparse gradient
// has an entry for each row that occurs in the batch.
#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/embedding/classic/embedding_rows.h"
#include "ops/embedding/classic/frequent_rows.h"
#include "ops/embedding/classic/sparse_embedding.h"

#include <algorithm>
#include <bit>
#include <limits>

namespace velt {
namespace {

// --- Gradients -----------------------------------------------------------------------------------------------

// Returns whether a sparse tensor has memory for its indices and values.
bool has_data(const sparse_tensor& tensor) { return tensor.indices.data && tensor.values.data; }

// A hash table that maps each distinct index of a call to its entry in the gradient. Its size depends on the number of
// indices in the call, not on the size of the embedding table.
class gradient_entry_map {
 public:
  struct slot { uint64_t key, entry, gradient_count; };

  gradient_entry_map(const filter_parameters& parameters, size_t index_count)
      : mask_(std::bit_ceil(2 * index_count + 1) - 1), memory_(parameters, mask_ + 1, sizeof(slot)) {
    if (memory_.data) std::fill_n(slots(), mask_ + 1, slot{});
  }
  explicit operator bool() const { return memory_.data; }

  // Returns the slot of an index. If the index is new, the slot's `gradient_count` is 0.
  slot& find_or_add(uint64_t index) const {
    const uint64_t key = index + 1;
    size_t i = (key * 0x9e3779b97f4a7c15u) >> 32 & mask_;
    while (slots()[i].key != 0 && slots()[i].key != key) i = (i + 1) & mask_;
    slots()[i].key = key;
    return slots()[i];
  }
  std::span<const slot> all_slots() const { return {slots(), mask_ + 1}; }

 private:
  slot* slots() const { return static_cast<slot*>(memory_.data); }
  const size_t mask_;
  const call_scratch memory_;
};

// marks unused entries; stored as the maximum of the index type
constexpr int64_t no_index = std::numeric_limits<int64_t>::max();

void store_index(const sparse_tensor& gradient, size_t entry, int64_t index) {
  dispatch_by_type(gradient.indices.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>)
      static_cast<T*>(gradient.indices.data)[entry * gradient.indices_stride] =
          index == no_index ? std::numeric_limits<T>::max() : static_cast<T>(index);
  });
}

// Whether the maximum of the index type can mark unused entries, because it isn't the index of a row.
bool can_mark_unused_entries(VELTDataType type, size_t row_count) {
  bool result = false;
  dispatch_by_type(type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>) result = row_count <= static_cast<uint64_t>(std::numeric_limits<T>::max());
  });
  return result;
}

struct gradient_arguments {
  const embedding_filter& filter;
  const filter_call& call;
  view out_delta, values;
  size_t out_delta_stride, index_count;
  sparse_tensor& gradient;
  bool is_in_place;                              // the values of the gradient are stored in `out_delta`

  size_t total_index_count() const { return call.batch_size * index_count; }
  void* entry_ptr(size_t entry) const { return element_ptr(values, entry * gradient.values_stride); }
};

bool log_backward_error(const char* reason) { return log_error("VELT Embedding Backwards Sparse: %s", reason); }

bool has_row_shape(const view& values, const embedding_filter& filter) {
  return values.rank == filter.row_rank() &&
         std::equal(values.size, values.size + values.rank, filter.table.size);
}

bool check_shapes(gradient_arguments& args, const VELTNDArrayDescriptor& out_delta) {
  const sparse_tensor& gradient = args.gradient;
  if (gradient.flags & VELTNDArrayFlagBackpropAccumulate)
    return log_backward_error("Accumulation of sparse weights gradient is not supported.");
  if (ndarray_to_canonical(out_delta, args.out_delta) != 0 || !have_same_sizes(args.out_delta, args.filter.output))
    return log_backward_error("out_delta must have the same shape as layer_params->o_desc");
  if (layout_rank(gradient.indices.layout) != 1 || !is_index_type(gradient.indices.data_type))
    return log_backward_error("dictionary_delta->indices must have a single dimension");
  if (gradient.indices.size[0] != 1) return log_backward_error("dictionary_delta->indices.size[0] must be 1");
  if (gradient.sparse_dimension_size[0] != args.filter.row_count())
    return log_backward_error("dictionary_delta->sparse_dimension_size[0] must be num_embeddings");
  if (ndarray_to_canonical(gradient.values, args.values) != 0 || !has_row_shape(args.values, args.filter))
    return log_backward_error("dictionary_delta->values shape must match dictionary item shape");
  if (args.total_index_count() != 0 && !(args.out_delta.data && has_data(gradient)))
    return log_backward_error("A gradient has no data");
  return element_conversion(args.out_delta.data_type, args.values.data_type) ||
         log_backward_error("Unsupported data type");
}

bool check_in_place_layout(const gradient_arguments& args) {
  const sparse_tensor& gradient = args.gradient;
  if (gradient.indices.data == args.call.in) {
    if (gradient.count != args.total_index_count())
      return log_backward_error(
          "For in-place indices, dictionary_delta->count must equal the total size of layer_params->i_desc * "
          "batch_size");
    const view& indices = args.filter.indices;
    if (args.index_count * gradient.indices_stride != args.call.in_stride ||
        gradient.indices.data_type != indices.data_type ||
        !are_contiguous(indices, {0, indices.rank}, gradient.indices_stride))
      return log_backward_error("For in-place indices, input must be contiguous");
  }
  if (!args.is_in_place) return true;
  if (gradient.count != args.total_index_count())
    return log_backward_error(
        "For in-place values, dictionary_delta->count must equal the total size of out_delta * batch_size");
  if (args.out_delta_stride != args.index_count * gradient.values_stride ||
      args.values.data_type != args.out_delta.data_type ||
      !are_contiguous(args.out_delta, {args.filter.row_rank(), args.out_delta.rank}, gradient.values_stride))
    return log_backward_error("For in-place values, out_delta must be contiguous in its indexing dimensions");
  return can_mark_unused_entries(gradient.indices.data_type, args.filter.row_count()) ||
         log_backward_error("For in-place values, the type of the indices must have a value that is no row");
}

// Calls process_gradient(index, gradient) for each index of the call, with a pointer to the index's part of
// `out_delta`.
template <class F> void for_each_gradient(const gradient_arguments& args, const F& process_gradient) {
  const size_t row_rank = args.filter.row_rank();
  const size_t packed_size = spanned_elements(args.out_delta).value_or(0);
  const size_t stride = args.out_delta_stride ? args.out_delta_stride : packed_size;
  for (size_t batch_item = 0; batch_item < args.call.batch_size; ++batch_item)
    for_each_position(
        args.filter.indices, element_ptr(args.call.in, args.filter.indices.data_type, batch_item * args.call.in_stride),
        args.out_delta.stride + row_rank, [&](int64_t index, ptrdiff_t offset) {
          process_gradient(index, element_ptr(args.out_delta, offset + static_cast<ptrdiff_t>(batch_item * stride)));
        });
}

bool check_indices(const gradient_arguments& args) {
  std::optional<int64_t> invalid_index;
  for_each_gradient(args, [&](int64_t index, const void*) {
    if (index != args.filter.padding_index && static_cast<uint64_t>(index) >= args.filter.row_count())
      invalid_index = invalid_index.value_or(index);
  });
  return !invalid_index ||
         log_error("VELT Embedding ApplyBackward: Input value %zu out of range", static_cast<size_t>(*invalid_index));
}

// Adds gradients to the entries of their rows. If the layer scales gradients by frequency, an entry has the mean of its
// gradients. From `max_fp32_terms` gradients on, it has their sum instead, which `finish` divides by their number.
class entry_gradient_sums {
 public:
  // Throws an exception if memory is exhausted.
  explicit entry_gradient_sums(const gradient_arguments& args)
      : args_(args), in_(args.is_in_place ? args.values : args.out_delta),
        add_row_(args.values, in_, args.filter, get_copy_options(in_, true)),
        scale_row_(args.values, args.values, args.filter, get_copy_options(args.values)),
        frequent_(args.total_index_count(), element_count(args.values), args.filter.parameters) {}

  // Adds a gradient to an entry that already has at least one.
  void add(gradient_entry_map::slot& slot, const void* row) {
    void* const sum = args_.entry_ptr(slot.entry);
    if (holds_mean(slot.gradient_count)) {
      const float new_weight = 1 / static_cast<float>(slot.gradient_count + 1),
                  old_weight = static_cast<float>(slot.gradient_count) * new_weight;
      scale_row_(sum, sum, old_weight);
      add_row_(sum, row, new_weight);
    } else {
      add_row_(sum, row);
    }
    if (++slot.gradient_count % max_fp32_terms != 0) return;
    if (holds_mean(slot.gradient_count - 1)) scale_row_(sum, sum, static_cast<float>(slot.gradient_count));
    frequent_.flush_sums(static_cast<float*>(sum));
  }
  void finish(const gradient_entry_map& entries) const {
    frequent_.finish();
    if (frequent_.empty() || !args_.filter.scales_by_frequency) return;
    for (const gradient_entry_map::slot& slot : entries.all_slots())
      if (slot.gradient_count >= max_fp32_terms) {
        void* const sum = args_.entry_ptr(slot.entry);
        scale_row_(sum, sum, 1 / static_cast<float>(slot.gradient_count));
      }
  }

 private:
  // Returns whether an entry with this number of gradients has their mean instead of their sum.
  bool holds_mean(uint64_t count) const { return args_.filter.scales_by_frequency && count < max_fp32_terms; }

  const gradient_arguments& args_;
  const view& in_;
  const row_copy add_row_, scale_row_;
  frequent_rows frequent_;
};

// Assigns an entry to each distinct row, and calls add_gradient(slot, gradient) for each index except the padding
// index. Returns the number of entries. If the gradient is computed in place, there is an entry for each index: the
// first entry of a row belongs to this row, and later ones are marked as unused.
template <class F>
size_t assign_entries(const gradient_arguments& args, const gradient_entry_map& entries, const F& add_gradient) {
  size_t entry_count = 0;
  for_each_gradient(args, [&](int64_t index, const void* row) {
    bool is_new = false;
    if (index != args.filter.padding_index) {
      gradient_entry_map::slot& slot = entries.find_or_add(static_cast<uint64_t>(index));
      is_new = slot.gradient_count == 0;
      if (is_new) slot.entry = entry_count;
      add_gradient(slot, row);
    }
    if (!is_new && !args.is_in_place) return;
    store_index(args.gradient, entry_count, is_new ? index : no_index);
    ++entry_count;
  });
  return entry_count;
}

// Computes a gradient whose values are contiguous fp32 rows, as optimizers need them. Gradients are added in the
// entries themselves.
size_t sum_fp32_gradients(const gradient_arguments& args, const gradient_entry_map& entries) {
  const row_copy copy_gradient(args.values, args.out_delta, args.filter, get_copy_options(args.out_delta));
  entry_gradient_sums sums(args);
  const size_t entry_count = assign_entries(args, entries, [&](gradient_entry_map::slot& slot, const void* row) {
    if (slot.gradient_count > 0) return sums.add(slot, row);
    slot.gradient_count = 1;
    if (!args.is_in_place) copy_gradient(args.entry_ptr(slot.entry), row);
  });
  sums.finish(entries);
  return entry_count;
}

// Computes a sparse gradient with values of any type. Sums of 16-bit values would stop growing. So the gradients are
// sorted by their entries, and those of an entry are added in an fp32 buffer.
size_t sum_and_round_gradients(const gradient_arguments& args, const gradient_entry_map& entries) {
  // An entry's number, and a gradient that is added to the entry.
  using entry_gradient = std::pair<size_t, const void*>;
  filter_vector<entry_gradient> gradients(filter_allocator<entry_gradient>(args.filter.parameters));
  gradients.reserve(args.total_index_count());
  view row = args.values;
  const size_t row_length = make_fp32_rows(row, row.rank);
  filter_vector<float> sums(row_length, 0, gradients.get_allocator());
  filter_vector<double> totals(row_length, 0, gradients.get_allocator());
  const size_t entry_count = assign_entries(args, entries, [&](gradient_entry_map::slot& slot, const void* row) {
    ++slot.gradient_count, gradients.emplace_back(slot.entry, row);
  });
  std::ranges::sort(gradients);

  const view& in = args.is_in_place ? args.values : args.out_delta;
  const row_copy add_to_sums(row, in, args.filter, get_copy_options(in, true)),
      store_sum(args.values, row, args.filter, {}),
      copy_gradient(args.values, args.out_delta, args.filter, get_copy_options(args.out_delta));
  const auto add_gradients = [&](range gradient_range) {
    for (size_t i = gradient_range.begin; i < gradient_range.end; ++i) add_to_sums(sums.data(), gradients[i].second);
  };
  for (size_t i = 0, entry_end = 0; i < gradients.size(); i = entry_end) {
    while (entry_end < gradients.size() && gradients[entry_end].first == gradients[i].first) ++entry_end;
    if (entry_end - i == 1) {                    // a single gradient is copied without conversion to fp32
      if (!args.is_in_place) copy_gradient(args.entry_ptr(gradients[i].first), gradients[i].second);
      continue;
    }
    std::ranges::fill(sums, 0.0f);
    if (entry_end - i <= max_fp32_terms) add_gradients({i, entry_end});
    else
      precise_sums(sums.data(), row_length, totals.data()).sum_in_parts({i, entry_end}, max_fp32_terms, add_gradients);
    if (args.filter.scales_by_frequency)
      for (float& sum : sums) sum /= static_cast<float>(entry_end - i);
    store_sum(args.entry_ptr(gradients[i].first), sums.data());
  }
  return entry_count;
}

}  // namespace

int sparse_embedding_backward(const sparse_embedding_filter& filter, const filter_call& call,
                              const VELTNDArrayDescriptor& out_delta, size_t out_delta_stride,
                              sparse_tensor& dictionary_delta) {
  if (filter.is_detached)
    return report_failure_with_errno("VELT Sparse Embedding Apply Backwards: Filter is no longer valid");
  if (!call.in) return report_failure_with_errno("VELT Embedding: in must not be NULL.");
  gradient_arguments args = {filter, call, {}, {}, out_delta_stride, element_count(filter.indices), dictionary_delta,
                     dictionary_delta.values.data == out_delta.data};
  if (!check_shapes(args, out_delta) || !check_in_place_layout(args) || !check_indices(args)) return -1;
  const gradient_entry_map entries(filter.parameters, args.total_index_count());
  if (!entries) return -1;
  try {
    const bool has_float_rows =
        args.values.data_type == VELTDataTypeFloat32 && are_contiguous(args.values, {0, args.values.rank});
    dictionary_delta.count =
        has_float_rows ? sum_fp32_gradients(args, entries) : sum_and_round_gradients(args, entries);
    return 0;
  } catch (const std::exception&) {
    return -1;
  }
}

// --- Optimizer steps -----------------------------------------------------------------------------------------

namespace {

bool log_step_error(const char* reason) { return log_error("VELT Embedding Sparse Optimizer Step: %s", reason); }

bool check_step_gradient(const sparse_embedding_filter& filter, const sparse_tensor& gradient) {
  view values;
  const size_t rank = filter.row_rank();
  if (gradient.count != 0 && !has_data(gradient)) return log_step_error("The gradient has no data");
  if (layout_rank(gradient.indices.layout) != 1 || !is_index_type(gradient.indices.data_type))
    return log_step_error("Expected dictionary_delta->indices to have a single dimension");
  if (ndarray_to_canonical(gradient.values, values) != 0 || !has_row_shape(values, filter))
    return log_step_error("Expected dictionary_delta->values to match shape of dictionary");
  if (!are_contiguous(values, {0, rank})) return log_step_error("Dictionary gradient items must be contiguous");
  if (!are_contiguous(filter.table, {0, rank})) return log_step_error("Dictionary items must be contiguous");
  return values.data_type == VELTDataTypeFloat32 ||
         log_step_error("grad.data_type must be VELTDataTypeFloat32");
}

bool check_new_fields(const row_optimizer& optimizer, const void* fields) {
  return optimizer.has_enough_accumulators(fields) ||
         log_step_error("The new fields need more accumulators than the filter was made with");
}

// Calls process_entry(row, gradient) for each entry of a sparse gradient whose index is in the table.
template <class F>
void for_each_entry_in_table(const sparse_embedding_filter& filter, const sparse_tensor& gradient,
                             const F& process_entry) {
  dispatch_by_type(gradient.indices.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>)
      for (size_t entry = 0; entry < gradient.count; ++entry) {
        const auto row =
            static_cast<size_t>(static_cast<const T*>(gradient.indices.data)[entry * gradient.indices_stride]);
        if (row < filter.row_count())
          process_entry(row, static_cast<const float*>(gradient.values.data) + entry * gradient.values_stride);
      }
  });
}

// A queue that processes an entry after eight more entries have been pushed. This gives the memory that was prefetched
// for the entry time to arrive. The order of entries is kept.
template <class Entry, class ProcessEntry> class delayed_queue {
 public:
  explicit delayed_queue(const ProcessEntry& process) : process_(process) {}
  void push(const Entry& entry) {
    if (count_ >= capacity) process_(entries_[count_ % capacity]);
    entries_[count_++ % capacity] = entry;
  }
  void flush() {
    for (size_t i = count_ - std::min(count_, capacity); i < count_; ++i) process_(entries_[i % capacity]);
    count_ = 0;
  }

 private:
  static constexpr size_t capacity = 8;
  const ProcessEntry& process_;
  Entry entries_[capacity];
  size_t count_ = 0;
};

}  // namespace

int sparse_embedding_optimizer_step(sparse_embedding_filter& filter, const sparse_tensor& gradient,
                                    const void* new_fields) {
  if (filter.is_detached)
    return report_failure_with_errno("VELT Sparse Embedding Optimizer Step: Filter is no longer valid");
  if (!check_step_gradient(filter, gradient) || (new_fields && !check_new_fields(filter.optimizer, new_fields)))
    return -1;

  // Do everything that can fail before the first change. Adding a row to the store doesn't change the row.
  const row_step step = filter.optimizer.make_step(filter.step_count, new_fields);
  if (!step.is_valid() || (new_fields && !filter.optimizer.reserve_one_more_change())) return -1;
  try {
    for_each_entry_in_table(filter, gradient, [&](size_t row, const float*) { filter.store.find_or_add_slot(row); });
  } catch (const std::exception&) {
    return -1;
  }

  if (new_fields) filter.optimizer.add_field_change(filter.step_count, new_fields);
  // Rows may have missed steps, if the layer hasn't read them since. This happens if the gradients come from another
  // copy of the model. Such rows catch up first.
  const bool has_lazy_updates = filter.has_lazy_updates();
  ++filter.step_count;
  struct training_entry { size_t row, slot; const float* gradient; };
  const auto train_row = [&](const training_entry& entry) {
    if (has_lazy_updates) filter.apply_missed_steps(entry.row, entry.slot, filter.step_count - 1);
    filter.store.last_step(entry.slot) = filter.step_count;
    step(filter.row_length(), filter.row_ptr(entry.row), entry.gradient, filter.store.values(entry.slot));
  };
  delayed_queue<training_entry, decltype(train_row)> queue(train_row);
  const table_rows rows(filter.table);
  for_each_entry_in_table(filter, gradient, [&](size_t row, const float* values) {
    const size_t slot = filter.store.find_or_add_slot(row);
    rows.prefetch(row);
    prefetch_memory(filter.store.values(slot), filter.store_plan.floats_per_row * sizeof(float));
    queue.push({row, slot, values});
  });
  queue.flush();
  return 0;
}

}  // namespace velt
