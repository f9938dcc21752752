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

// A hash table that maps each distinct row index of a training call to the row's entry in the sparse gradient. Its size
// depends on the number of indices in the call, not on the size of the embedding table.
class gradient_entry_map {
 public:
  struct slot { uint64_t key, entry_index, gradient_count; };

  gradient_entry_map(const filter_parameters& parameters, size_t index_count)
      : mask_(std::bit_ceil(2 * index_count + 1) - 1), memory_(parameters, mask_ + 1, sizeof(slot)) {
    if (memory_.data) std::fill_n(slots(), mask_ + 1, slot{});
  }
  explicit operator bool() const { return memory_.data; }

  // Returns the hash table's slot for a row index. If the index is new, the slot's `gradient_count` is 0.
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

// marks unused entries of a gradient; stored as the maximum of the index type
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
  const embedding_filter& embedding;
  const filter_call& call;
  view out_delta, entry_values;
  size_t out_delta_stride, index_count;
  sparse_tensor& gradient;
  bool is_in_place;                              // the values of the gradient are stored in `out_delta`

  size_t total_index_count() const { return call.batch_size * index_count; }
  void* entry_ptr(size_t entry) const { return element_ptr(entry_values, entry * gradient.values_stride); }
};

bool log_backward_error(const char* reason) { return log_error("VELT Embedding Backwards Sparse: %s", reason); }

bool check_shapes(gradient_arguments& args, const VELTNDArrayDescriptor& out_delta) {
  const sparse_tensor& gradient = args.gradient;
  if (gradient.flags & VELTNDArrayFlagBackpropAccumulate)
    return log_backward_error("Accumulation of sparse weights gradient is not supported.");
  if (ndarray_to_canonical(out_delta, args.out_delta) != 0 || !have_same_sizes(args.out_delta, args.embedding.output))
    return log_backward_error("out_delta must have the same shape as layer_params->o_desc");
  if (layout_rank(gradient.indices.layout) != 1 || !is_index_type(gradient.indices.data_type))
    return log_backward_error("dictionary_delta->indices must have a single dimension");
  if (gradient.indices.size[0] != 1) return log_backward_error("dictionary_delta->indices.size[0] must be 1");
  if (gradient.sparse_dimension_size[0] != args.embedding.row_count())
    return log_backward_error("dictionary_delta->sparse_dimension_size[0] must be num_embeddings");
  if (ndarray_to_canonical(gradient.values, args.entry_values) != 0 ||
      !has_row_shape(args.entry_values, args.embedding))
    return log_backward_error("dictionary_delta->values shape must match dictionary item shape");
  if (args.total_index_count() != 0 && !(args.out_delta.data && has_data(gradient)))
    return log_backward_error("A gradient has no data");
  return element_conversion(args.out_delta.data_type, args.entry_values.data_type) ||
         log_backward_error("Unsupported data type");
}

bool check_in_place_layout(const gradient_arguments& args) {
  const sparse_tensor& gradient = args.gradient;
  if (gradient.indices.data == args.call.in) {
    if (gradient.count != args.total_index_count())
      return log_backward_error(
          "For in-place indices, dictionary_delta->count must equal the total size of layer_params->i_desc * "
          "batch_size");
    const view& indices = args.embedding.indices;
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
      args.entry_values.data_type != args.out_delta.data_type ||
      !are_contiguous(args.out_delta, {args.embedding.row_rank(), args.out_delta.rank}, gradient.values_stride))
    return log_backward_error("For in-place values, out_delta must be contiguous in its indexing dimensions");
  return can_mark_unused_entries(gradient.indices.data_type, args.embedding.row_count()) ||
         log_backward_error("For in-place values, the type of the indices must have a value that is no row");
}

// Calls process_gradient(index, gradient) for each index of the batch. `gradient` points to the index's row in
// `out_delta`.
template <class F> void for_each_gradient(const gradient_arguments& args, const F& process_gradient) {
  const size_t row_rank = args.embedding.row_rank();
  const size_t packed_size = spanned_elements(args.out_delta).value_or(0);
  const size_t stride = args.out_delta_stride ? args.out_delta_stride : packed_size;
  for (size_t batch_item = 0; batch_item < args.call.batch_size; ++batch_item)
    visit_indices(args.embedding.indices,
                  element_ptr(args.call.in, args.embedding.indices.data_type, batch_item * args.call.in_stride),
                  args.out_delta.stride + row_rank, [&](int64_t index, ptrdiff_t offset) {
                    process_gradient(index,
                                     element_ptr(args.out_delta, offset + static_cast<ptrdiff_t>(batch_item * stride)));
                  });
}

bool check_indices(const gradient_arguments& args) {
  std::optional<int64_t> invalid_index;
  for_each_gradient(args, [&](int64_t index, const void*) {
    if (index != args.embedding.padding_index && static_cast<uint64_t>(index) >= args.embedding.row_count())
      invalid_index = invalid_index.value_or(index);
  });
  return !invalid_index ||
         log_error("VELT Embedding ApplyBackward: Input value %zu out of range", static_cast<size_t>(*invalid_index));
}

// Sums the gradients of each row in the row's entry of the sparse gradient. If the layer scales gradients by frequency,
// an entry has the mean of its gradients instead. From `max_fp32_terms` gradients on, such an entry has the sum until
// `finalize_sums` divides it by the number of gradients.
class entry_gradient_sums {
 public:
  // Throws an exception if memory is exhausted.
  explicit entry_gradient_sums(const gradient_arguments& args)
      : args_(args), gradient_layout_(args.is_in_place ? args.entry_values : args.out_delta),
        add_row_(args.entry_values, gradient_layout_, args.embedding, get_addition_options(gradient_layout_)),
        scale_row_(args.entry_values, args.entry_values, args.embedding, get_copy_options(args.entry_values)),
        frequent_row_sums_(args.total_index_count(), element_count(args.entry_values), args.embedding.parameters) {}

  // Adds a gradient to an entry that already has at least one.
  void add(gradient_entry_map::slot& slot, const void* gradient) {
    void* const sum = args_.entry_ptr(slot.entry_index);
    if (is_entry_mean(slot.gradient_count)) {
      const float new_weight = 1 / static_cast<float>(slot.gradient_count + 1),
                  old_weight = static_cast<float>(slot.gradient_count) * new_weight;
      scale_row_(sum, sum, old_weight);
      add_row_(sum, gradient, new_weight);
    } else {
      add_row_(sum, gradient);
    }
    if (++slot.gradient_count % max_fp32_terms != 0) return;
    if (is_entry_mean(slot.gradient_count - 1)) scale_row_(sum, sum, static_cast<float>(slot.gradient_count));
    frequent_row_sums_.flush_partial_sums(static_cast<float*>(sum));
  }
  void finalize_sums(const gradient_entry_map& entries) const {
    frequent_row_sums_.store_totals();
    if (frequent_row_sums_.empty() || !args_.embedding.scales_by_frequency) return;
    for (const gradient_entry_map::slot& slot : entries.all_slots())
      if (slot.gradient_count >= max_fp32_terms) {
        void* const sum = args_.entry_ptr(slot.entry_index);
        scale_row_(sum, sum, 1 / static_cast<float>(slot.gradient_count));
      }
  }

 private:
  // Whether an entry with `count` gradients holds their mean. Otherwise it holds their sum.
  bool is_entry_mean(uint64_t count) const { return args_.embedding.scales_by_frequency && count < max_fp32_terms; }

  const gradient_arguments& args_;
  const view& gradient_layout_;
  const row_copier add_row_, scale_row_;
  frequent_row_sums frequent_row_sums_;
};

// Assigns an entry of the sparse gradient to each distinct row, and calls add_gradient(slot, gradient) for each index
// except the padding index. Returns the number of entries. If the gradient is computed in place, there is an entry for
// each index: the first entry of a row belongs to this row, and later ones are marked as unused.
template <class F>
size_t build_gradient_entries(const gradient_arguments& args, const gradient_entry_map& entry_map,
                              const F& add_gradient) {
  size_t entry_count = 0;
  for_each_gradient(args, [&](int64_t index, const void* gradient) {
    bool is_new = false;
    if (index != args.embedding.padding_index) {
      gradient_entry_map::slot& slot = entry_map.find_or_add(static_cast<uint64_t>(index));
      is_new = slot.gradient_count == 0;
      if (is_new) slot.entry_index = entry_count;
      add_gradient(slot, gradient);
    }
    if (!is_new && !args.is_in_place) return;
    store_index(args.gradient, entry_count, is_new ? index : no_index);
    ++entry_count;
  });
  return entry_count;
}

// Computes a sparse gradient whose values are contiguous fp32 rows, as optimizers need them. The gradients of a row are
// added directly in these values, without a separate buffer.
size_t sum_fp32_gradients(const gradient_arguments& args, const gradient_entry_map& entry_map) {
  const row_copier copy_gradient(args.entry_values, args.out_delta, args.embedding, get_copy_options(args.out_delta));
  entry_gradient_sums sums(args);
  const size_t entry_count =
      build_gradient_entries(args, entry_map, [&](gradient_entry_map::slot& slot, const void* gradient) {
        if (slot.gradient_count > 0) return sums.add(slot, gradient);
        slot.gradient_count = 1;
        if (!args.is_in_place) copy_gradient(args.entry_ptr(slot.entry_index), gradient);
      });
  sums.finalize_sums(entry_map);
  return entry_count;
}

// Computes a sparse gradient with values of any type. Sums of 16-bit values would stop growing, because small terms are
// rounded away. So the gradients are grouped by row, and the gradients of each row are added in an fp32 buffer.
size_t sum_and_round_gradients(const gradient_arguments& args, const gradient_entry_map& entry_map) {
  // the index of an entry, and a gradient that is added to this entry
  using entry_gradient = std::pair<size_t, const void*>;
  filter_vector<entry_gradient> gradients(filter_allocator<entry_gradient>(args.embedding.parameters));
  gradients.reserve(args.total_index_count());
  view fp32_row = args.entry_values;
  const size_t row_length = set_contiguous_fp32_layout(fp32_row, fp32_row.rank);
  filter_vector<float> sums(row_length, 0, gradients.get_allocator());
  filter_vector<double> totals(row_length, 0, gradients.get_allocator());
  const size_t entry_count =
      build_gradient_entries(args, entry_map, [&](gradient_entry_map::slot& slot, const void* gradient) {
        ++slot.gradient_count, gradients.emplace_back(slot.entry_index, gradient);
      });
  std::ranges::sort(gradients);

  const view& in = args.is_in_place ? args.entry_values : args.out_delta;
  const row_copier add_to_sums(fp32_row, in, args.embedding, get_addition_options(in)),
      store_sum(args.entry_values, fp32_row, args.embedding, {}),
      copy_gradient(args.entry_values, args.out_delta, args.embedding, get_copy_options(args.out_delta));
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
    if (args.embedding.scales_by_frequency)
      for (float& sum : sums) sum /= static_cast<float>(entry_end - i);
    store_sum(args.entry_ptr(gradients[i].first), sums.data());
  }
  return entry_count;
}

}  // namespace

int sparse_embedding_backward(const sparse_embedding_filter& embedding, const filter_call& call,
                              const VELTNDArrayDescriptor& out_delta, size_t out_delta_stride,
                              sparse_tensor& dictionary_delta) {
  if (embedding.is_detached)
    return report_failure_with_errno("VELT Sparse Embedding Apply Backwards: Filter is no longer valid");
  if (!call.in) return report_failure_with_errno("VELT Embedding: in must not be NULL.");
  gradient_arguments args = {embedding,
                             call,
                             {},
                             {},
                             out_delta_stride,
                             element_count(embedding.indices),
                             dictionary_delta,
                             dictionary_delta.values.data == out_delta.data};
  if (!check_shapes(args, out_delta) || !check_in_place_layout(args) || !check_indices(args)) return -1;
  const gradient_entry_map entries(embedding.parameters, args.total_index_count());
  if (!entries) return -1;
  try {
    const bool has_float_rows = args.entry_values.data_type == VELTDataTypeFloat32 &&
                                are_contiguous(args.entry_values, {0, args.entry_values.rank});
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

bool check_step_gradient(const sparse_embedding_filter& embedding, const sparse_tensor& gradient) {
  view values;
  const size_t rank = embedding.row_rank();
  if (gradient.count != 0 && !has_data(gradient)) return log_step_error("The gradient has no data");
  if (layout_rank(gradient.indices.layout) != 1 || !is_index_type(gradient.indices.data_type))
    return log_step_error("Expected dictionary_delta->indices to have a single dimension");
  if (ndarray_to_canonical(gradient.values, values) != 0 || !has_row_shape(values, embedding))
    return log_step_error("Expected dictionary_delta->values to match shape of dictionary");
  if (!are_contiguous(values, {0, rank})) return log_step_error("Dictionary gradient items must be contiguous");
  if (!are_contiguous(embedding.table, {0, rank})) return log_step_error("Dictionary items must be contiguous");
  return values.data_type == VELTDataTypeFloat32 ||
         log_step_error("grad.data_type must be VELTDataTypeFloat32");
}

bool check_new_hyperparameters(const row_optimizer& optimizer, const void* hyperparameters) {
  return optimizer.has_enough_accumulators(hyperparameters) ||
         log_step_error("The new fields need more accumulators than the filter was made with");
}

// Calls process_entry(row, gradient) for each entry of a sparse gradient whose index is in the table.
template <class F>
void for_each_entry_in_table(const sparse_embedding_filter& embedding, const sparse_tensor& gradient,
                             const F& process_entry) {
  dispatch_by_type(gradient.indices.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>)
      for (size_t entry = 0; entry < gradient.count; ++entry) {
        const auto row =
            static_cast<size_t>(static_cast<const T*>(gradient.indices.data)[entry * gradient.indices_stride]);
        if (row < embedding.row_count())
          process_entry(row, static_cast<const float*>(gradient.values.data) + entry * gradient.values_stride);
      }
  });
}

// A queue that delays entries, so that prefetched memory has time to arrive: each entry is processed after eight more
// entries have been pushed. The order of entries is kept.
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

int sparse_embedding_optimizer_step(sparse_embedding_filter& embedding, const sparse_tensor& gradient,
                                    const void* new_hyperparameters) {
  if (embedding.is_detached)
    return report_failure_with_errno("VELT Sparse Embedding Optimizer Step: Filter is no longer valid");
  if (!check_step_gradient(embedding, gradient) ||
      (new_hyperparameters && !check_new_hyperparameters(embedding.optimizer, new_hyperparameters)))
    return -1;

  // Do everything that can fail before the first change. Adding a row to the store doesn't change the row.
  const row_step step = embedding.optimizer.make_step(embedding.step_count, new_hyperparameters);
  if (!step.is_valid() || (new_hyperparameters && !embedding.optimizer.reserve_one_more_change())) return -1;
  try {
    for_each_entry_in_table(embedding, gradient,
                            [&](size_t row, const float*) { embedding.store.find_or_add_slot(row); });
  } catch (const std::exception&) {
    return -1;
  }

  if (new_hyperparameters) embedding.optimizer.add_hyperparameter_change(embedding.step_count, new_hyperparameters);
  // Rows have missed steps if the layer hasn't read them since these steps, for example if the gradients come from
  // another copy of the model. The missed steps are applied first.
  const bool has_lazy_updates = embedding.has_lazy_updates();
  ++embedding.step_count;
  struct training_entry { size_t row, slot; const float* gradient; };
  const auto train_row = [&](const training_entry& entry) {
    if (has_lazy_updates) embedding.apply_missed_steps(entry.row, entry.slot, embedding.step_count - 1);
    embedding.store.last_step(entry.slot) = embedding.step_count;
    step(embedding.row_length(), embedding.row_ptr(entry.row), entry.gradient, embedding.store.values(entry.slot));
  };
  delayed_queue<training_entry, decltype(train_row)> queue(train_row);
  const table_rows rows(embedding.table);
  for_each_entry_in_table(embedding, gradient, [&](size_t row, const float* values) {
    const size_t slot = embedding.store.find_or_add_slot(row);
    rows.prefetch(row);
    prefetch_memory(embedding.store.values(slot), embedding.store_config.floats_per_row * sizeof(float));
    queue.push({row, slot, values});
  });
  queue.flush();
  return 0;
}

}  // namespace velt
