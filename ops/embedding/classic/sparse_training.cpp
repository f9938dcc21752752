// Computes sparse gradients of an embedding table, and applies optimizer steps with such gradients. A sparse gradient
// has an entry for each row that occurs in the batch.
#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/embedding/classic/embedding_rows.h"
#include "ops/embedding/classic/frequent_rows.h"
#include "ops/embedding/classic/sparse_embedding.h"

#include <algorithm>
#include <bit>
#include <compare>
#include <limits>
#include <span>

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
    constexpr uint64_t hash_factor = 0x9e3779b97f4a7c15u;      // 2^64 divided by the golden ratio
    const uint64_t key = index + 1;              // 0 marks free slots
    size_t i = (key * hash_factor) >> 32 & mask_;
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
  dispatch_by_index_type(gradient.indices.data_type, [&]<class T>(std::type_identity<T>) {
    T* const indices = static_cast<T*>(gradient.indices.data);
    indices[entry * gradient.indices_stride] =
        index == no_index ? std::numeric_limits<T>::max() : static_cast<T>(index);
  });
}

// Whether the maximum of the index type can mark unused entries, because it isn't the index of a row.
bool can_mark_unused_entries(VELTDataType type, size_t row_count) {
  bool result = false;
  dispatch_by_index_type(type, [&]<class T>(std::type_identity<T>) {
    result = row_count <= static_cast<uint64_t>(std::numeric_limits<T>::max());
  });
  return result;
}

// The arguments of a training call.
struct gradient_arguments {
  const embedding_filter& embedding;
  const filter_call& call;
  size_t out_delta_stride = 0;
  size_t index_count = 0;                        // in each batch item
  sparse_tensor& gradient;                       // the result
  bool is_in_place = false;                      // whether the values of the gradient are stored in `out_delta`
  view out_delta = {};
  view entry_values = {};                        // the first entry of the gradient

  size_t total_index_count() const { return call.batch_size * index_count; }
  void* entry_ptr(size_t entry) const { return element_ptr(entry_values, entry * gradient.values_stride); }
};

bool log_backward_error(const char* reason) { return log_error("VELT Embedding Backwards Sparse: %s", reason); }

// Checks the gradients of the output and of the table, and stores their views in `args`.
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
  if (!element_conversion(args.out_delta.data_type, args.entry_values.data_type))
    return log_backward_error("Unsupported data type");
  return true;
}

// Checks a gradient whose indices overwrite those of the batch, because the caller has passed the same memory for both.
// Such a gradient needs an entry for each index, and the same distance between all indices, also from one batch item to
// the next.
bool check_in_place_indices(const gradient_arguments& args) {
  const sparse_tensor& gradient = args.gradient;
  const view& indices = args.embedding.indices;
  if (gradient.count != args.total_index_count())
    return log_backward_error(
        "For in-place indices, dictionary_delta->count must equal the total size of layer_params->i_desc * "
        "batch_size");
  const bool is_contiguous = args.index_count * gradient.indices_stride == args.call.in_stride &&
                             are_contiguous(indices, {0, indices.rank}, gradient.indices_stride);
  if (!is_contiguous || gradient.indices.data_type != indices.data_type)
    return log_backward_error("For in-place indices, input must be contiguous");
  return true;
}

// Checks a gradient whose values overwrite `out_delta`. It has an entry for each index, and entries of repeated rows
// are marked as unused.
bool check_in_place_values(const gradient_arguments& args) {
  const sparse_tensor& gradient = args.gradient;
  const view& out_delta = args.out_delta;
  if (gradient.count != args.total_index_count())
    return log_backward_error(
        "For in-place values, dictionary_delta->count must equal the total size of out_delta * batch_size");
  const range index_dimensions = {args.embedding.row_rank(), out_delta.rank};
  const bool is_contiguous = args.out_delta_stride == args.index_count * gradient.values_stride &&
                             are_contiguous(out_delta, index_dimensions, gradient.values_stride);
  if (!is_contiguous || args.entry_values.data_type != out_delta.data_type)
    return log_backward_error("For in-place values, out_delta must be contiguous in its indexing dimensions");
  if (!can_mark_unused_entries(gradient.indices.data_type, args.embedding.row_count()))
    return log_backward_error("For in-place values, the type of the indices must have a value that is no row");
  return true;
}

// Calls process_gradient(index, gradient) for each index of the batch. `gradient` points to the index's row in
// `out_delta`, which has the dimensions of a row, followed by those of the indices. So the strides from `row_rank()` on
// lead from one row to the next.
template <class F> void for_each_gradient(const gradient_arguments& args, const F& process_gradient) {
  const view& indices = args.embedding.indices;
  const ptrdiff_t* const index_strides = args.out_delta.stride + args.embedding.row_rank();
  const size_t packed_size = spanned_elements(args.out_delta).value_or(0);
  const size_t item_stride = args.out_delta_stride != 0 ? args.out_delta_stride : packed_size;
  visit_indices(indices, args.call.in, index_strides, {args.call.batch_size, args.call.in_stride, item_stride},
                [&](int64_t index, ptrdiff_t offset) { process_gradient(index, element_ptr(args.out_delta, offset)); });
}

bool check_indices(const gradient_arguments& args) {
  std::optional<int64_t> invalid_index;
  for_each_gradient(args, [&](int64_t index, const void*) {
    const bool is_valid =
        index == args.embedding.padding_index || static_cast<uint64_t>(index) < args.embedding.row_count();
    if (!is_valid && !invalid_index) invalid_index = index;
  });
  if (!invalid_index) return true;
  return log_error("VELT Embedding ApplyBackward: Input value %zu out of range", static_cast<size_t>(*invalid_index));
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
    const bool was_mean = is_entry_mean(slot.gradient_count);
    if (was_mean) add_to_mean(sum, slot.gradient_count, gradient);
    else add_row_(sum, gradient);
    ++slot.gradient_count;
    if (slot.gradient_count % max_fp32_terms != 0) return;
    const bool becomes_sum = was_mean;
    if (becomes_sum) scale_row_(sum, sum, static_cast<float>(slot.gradient_count));
    frequent_row_sums_.flush_partial_sums(static_cast<float*>(sum));
  }
  void finalize_sums(const gradient_entry_map& entries) const {
    frequent_row_sums_.store_totals();
    if (frequent_row_sums_.empty() || !args_.embedding.scales_by_frequency) return;
    for (const gradient_entry_map::slot& slot : entries.all_slots()) {
      if (is_entry_mean(slot.gradient_count)) continue;
      void* const sum = args_.entry_ptr(slot.entry_index);
      scale_row_(sum, sum, 1 / static_cast<float>(slot.gradient_count));
    }
  }

 private:
  // Whether an entry with `count` gradients holds their mean. Otherwise it holds their sum.
  bool is_entry_mean(uint64_t count) const { return args_.embedding.scales_by_frequency && count < max_fp32_terms; }
  // Updates the mean of `old_count` gradients for one more gradient.
  void add_to_mean(void* mean, uint64_t old_count, const void* gradient) {
    const float new_weight = 1 / static_cast<float>(old_count + 1);
    const float old_weight = static_cast<float>(old_count) * new_weight;
    scale_row_(mean, mean, old_weight);
    add_row_(mean, gradient, new_weight);
  }

  const gradient_arguments& args_;
  const view& gradient_layout_;
  const row_copier add_row_, scale_row_;
  frequent_row_sums frequent_row_sums_;
};

// Assigns an entry of the sparse gradient to each distinct row, and calls add_gradient(slot, gradient) for each index
// except the padding index. `add_gradient` must increment `slot.gradient_count`. Returns the number of entries. If the
// gradient is computed in place, there is an entry for each index: the first entry of a row belongs to this row, and
// later ones are marked as unused.
template <class F>
size_t build_gradient_entries(const gradient_arguments& args, const gradient_entry_map& entry_map,
                              const F& add_gradient) {
  size_t entry_count = 0;
  for_each_gradient(args, [&](int64_t index, const void* gradient) {
    bool is_new_row = false;
    if (index != args.embedding.padding_index) {
      gradient_entry_map::slot& slot = entry_map.find_or_add(static_cast<uint64_t>(index));
      is_new_row = slot.gradient_count == 0;
      if (is_new_row) slot.entry_index = entry_count;
      add_gradient(slot, gradient);
    }
    const bool needs_entry = is_new_row || args.is_in_place;
    if (!needs_entry) return;
    store_index(args.gradient, entry_count, is_new_row ? index : no_index);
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

// A gradient that is added to an entry. Gradients are sorted by entry, and those of an entry by address, so that they
// are always added in the same order.
struct entry_gradient {
  size_t entry_index = 0;
  const void* gradient = nullptr;

  auto operator<=>(const entry_gradient&) const = default;
};

// Sums the gradients of an entry in an fp32 buffer, and stores the result in the sparse gradient.
class rounded_entry_writer {
 public:
  // Throws an exception if memory is exhausted.
  explicit rounded_entry_writer(const gradient_arguments& args)
      : args_(args), fp32_row_(args.entry_values), row_length_(set_contiguous_fp32_layout(fp32_row_, fp32_row_.rank)),
        sums_(row_length_, 0, filter_allocator<float>(args.embedding.parameters)),
        totals_(row_length_, 0, sums_.get_allocator()),
        gradient_layout_(args.is_in_place ? args.entry_values : args.out_delta),
        add_to_sums_(fp32_row_, gradient_layout_, args.embedding, get_addition_options(gradient_layout_)),
        store_sums_(args.entry_values, fp32_row_, args.embedding, copy_options{}),
        copy_gradient_(args.entry_values, args.out_delta, args.embedding, get_copy_options(args.out_delta)) {}

  // Writes an entry of the sparse gradient, which has the sum of all gradients of one row, or their mean if the layer
  // scales by frequency. `gradients` has all gradients of this entry, and there must be at least one. If the gradient
  // is computed in place, the first of them is already there.
  void write_entry(std::span<const entry_gradient> gradients) {
    void* const entry = args_.entry_ptr(gradients[0].entry_index);
    if (gradients.size() == 1) {                 // a single gradient is copied without conversion to fp32
      if (!args_.is_in_place) copy_gradient_(entry, gradients[0].gradient);
      return;
    }
    const auto add_gradients = [&](range terms) {
      for (size_t i = terms.begin; i < terms.end; ++i) add_to_sums_(sums_.data(), gradients[i].gradient);
    };
    const range all_gradients = {0, gradients.size()};
    std::ranges::fill(sums_, 0.0f);
    if (gradients.size() <= max_fp32_terms) {
      add_gradients(all_gradients);
    } else {
      const precise_sums precise(sums_.data(), row_length_, totals_.data());
      precise.sum_in_parts(all_gradients, max_fp32_terms, add_gradients);
    }
    if (args_.embedding.scales_by_frequency)
      for (float& sum : sums_) sum /= static_cast<float>(gradients.size());
    store_sums_(entry, sums_.data());
  }

 private:
  const gradient_arguments& args_;
  view fp32_row_;
  const size_t row_length_;
  filter_vector<float> sums_;
  filter_vector<double> totals_;
  const view& gradient_layout_;
  const row_copier add_to_sums_, store_sums_, copy_gradient_;
};

// Computes a sparse gradient with values of any type. Sums of 16-bit values would stop growing, because small terms are
// rounded away. So the gradients are grouped by row, and the gradients of each row are added in an fp32 buffer.
size_t sum_and_round_gradients(const gradient_arguments& args, const gradient_entry_map& entry_map) {
  filter_vector<entry_gradient> gradients(filter_allocator<entry_gradient>(args.embedding.parameters));
  gradients.reserve(args.total_index_count());
  rounded_entry_writer writer(args);
  const size_t entry_count =
      build_gradient_entries(args, entry_map, [&](gradient_entry_map::slot& slot, const void* gradient) {
        ++slot.gradient_count;
        gradients.push_back({.entry_index = slot.entry_index, .gradient = gradient});
      });
  std::ranges::sort(gradients);                  // by entry, then by address
  for (size_t begin = 0; begin < gradients.size();) {
    size_t end = begin + 1;
    while (end < gradients.size() && gradients[end].entry_index == gradients[begin].entry_index) ++end;
    writer.write_entry({gradients.data() + begin, end - begin});
    begin = end;
  }
  return entry_count;
}

}  // namespace

// Computes the gradient of the embedding table as a sparse tensor. It has an entry for each distinct row that occurs in
// the batch, with the sum of the row's gradients, or their mean if the layer scales by frequency. The caller can save
// memory: the values of the entries may overwrite `out_delta`, and their indices may overwrite those of the batch.
int sparse_embedding_backward(const sparse_embedding_filter& embedding, const filter_call& call,
                              const VELTNDArrayDescriptor& out_delta, size_t out_delta_stride,
                              sparse_tensor& dictionary_delta) {
  if (embedding.is_detached)
    return report_failure_with_errno("VELT Sparse Embedding Apply Backwards: Filter is no longer valid");
  if (!call.in) return report_failure_with_errno("VELT Embedding: in must not be NULL.");
  gradient_arguments args = {.embedding = embedding,
                             .call = call,
                             .out_delta_stride = out_delta_stride,
                             .index_count = element_count(embedding.indices),
                             .gradient = dictionary_delta,
                             .is_in_place = dictionary_delta.values.data == out_delta.data};
  if (!check_shapes(args, out_delta)) return -1;
  const bool overwrites_indices = dictionary_delta.indices.data == call.in;
  if (overwrites_indices && !check_in_place_indices(args)) return -1;
  if (args.is_in_place && !check_in_place_values(args)) return -1;
  if (!check_indices(args)) return -1;
  const gradient_entry_map entries(embedding.parameters, args.total_index_count());
  if (!entries) return -1;
  const bool has_float_rows = args.entry_values.data_type == VELTDataTypeFloat32 &&
                              are_contiguous(args.entry_values, {0, args.entry_values.rank});
  dictionary_delta.count = has_float_rows ? sum_fp32_gradients(args, entries) : sum_and_round_gradients(args, entries);
  return 0;
}

// --- Optimizer steps -----------------------------------------------------------------------------------------

namespace {

bool log_step_error(const char* reason) { return log_error("VELT Embedding Sparse Optimizer Step: %s", reason); }

// Checks the sparse gradient for an optimizer step. It must have contiguous fp32 values for each row, and an integer
// index that tells which row this is. Logs an error and returns false otherwise.
bool check_step_gradient(const sparse_embedding_filter& embedding, const sparse_tensor& gradient) {
  view values;
  const range row_dimensions = {0, embedding.row_rank()};
  if (gradient.count != 0 && !has_data(gradient)) return log_step_error("The gradient has no data");
  if (layout_rank(gradient.indices.layout) != 1 || !is_index_type(gradient.indices.data_type))
    return log_step_error("Expected dictionary_delta->indices to have a single dimension");
  if (ndarray_to_canonical(gradient.values, values) != 0 || !has_row_shape(values, embedding))
    return log_step_error("Expected dictionary_delta->values to match shape of dictionary");
  if (!are_contiguous(values, row_dimensions)) return log_step_error("Dictionary gradient items must be contiguous");
  if (!are_contiguous(embedding.table, row_dimensions)) return log_step_error("Dictionary items must be contiguous");
  if (values.data_type != VELTDataTypeFloat32) return log_step_error("grad.data_type must be VELTDataTypeFloat32");
  return true;
}

bool check_new_hyperparameters(const row_optimizer& optimizer, const void* hyperparameters) {
  if (optimizer.has_enough_accumulators(hyperparameters)) return true;
  return log_step_error("The new fields need more accumulators than the filter was made with");
}

// Calls process_entry(row, gradient) for each entry of a sparse gradient whose index is in the table.
template <class F>
void for_each_entry_in_table(const sparse_embedding_filter& embedding, const sparse_tensor& gradient,
                             const F& process_entry) {
  const auto* const values = static_cast<const float*>(gradient.values.data);
  dispatch_by_index_type(gradient.indices.data_type, [&]<class T>(std::type_identity<T>) {
    const T* const indices = static_cast<const T*>(gradient.indices.data);
    for (size_t entry = 0; entry < gradient.count; ++entry) {
      const auto row = static_cast<size_t>(indices[entry * gradient.indices_stride]);
      if (row < embedding.row_count()) process_entry(row, values + entry * gradient.values_stride);
    }
  });
}

// A queue that delays entries, so that prefetched memory has time to arrive: each entry is processed after eight more
// entries have been pushed. The order of entries is kept.
template <class Entry, class ProcessEntry> class delayed_queue {
 public:
  explicit delayed_queue(const ProcessEntry& process) : process_(process) {}
  void push(const Entry& entry) {
    Entry& oldest_entry = entries_[count_ % capacity];
    if (count_ >= capacity) process_(oldest_entry);
    oldest_entry = entry;
    ++count_;
  }
  void flush() {
    const size_t first_unprocessed = count_ - std::min(count_, capacity);
    for (size_t i = first_unprocessed; i < count_; ++i) process_(entries_[i % capacity]);
    count_ = 0;
  }

 private:
  static constexpr size_t capacity = 8;
  const ProcessEntry& process_;
  Entry entries_[capacity];                      // a ring buffer
  size_t count_ = 0;                             // number of pushed entries, including those that were processed
};

// Applies an optimizer step to all rows of a sparse gradient. The rows must have slots in the store.
void train_rows(sparse_embedding_filter& embedding, const sparse_tensor& gradient, const row_step& step) {
  // Rows have missed steps if the layer hasn't read them since these steps, for example if the gradients come from
  // another copy of the model. The missed steps are applied first.
  const bool has_lazy_updates = embedding.has_lazy_updates();
  const uint64_t previous_step_count = embedding.step_count;
  ++embedding.step_count;
  struct training_entry { size_t row, slot; const float* gradient; };
  const auto train_row = [&](const training_entry& entry) {
    if (has_lazy_updates) embedding.apply_missed_steps(entry.row, entry.slot, previous_step_count);
    embedding.store.last_step(entry.slot) = embedding.step_count;
    step(embedding.row_length(), embedding.row_ptr(entry.row), entry.gradient, embedding.store.values(entry.slot));
  };
  // The queue delays each row until its prefetched memory has arrived.
  delayed_queue<training_entry, decltype(train_row)> queue(train_row);
  const table_rows rows(embedding.table);
  for_each_entry_in_table(embedding, gradient, [&](size_t row, const float* row_gradient) {
    const size_t slot = embedding.store.find_or_add_slot(row);
    rows.prefetch(row);
    prefetch_memory(embedding.store.values(slot), embedding.store_config.floats_per_row * sizeof(float));
    queue.push({.row = row, .slot = slot, .gradient = row_gradient});
  });
  queue.flush();
}

}  // namespace

// Applies an optimizer step to the rows in a sparse gradient. The store has the state of rows: the accumulators of the
// optimizer, such as moments, and the number of steps that have been applied. All other rows miss this step. Unless the
// layer skips such lazy updates, the step is applied to them later, when they are read. If `new_hyperparameters` isn't
// null, they are used from this step on.
int sparse_embedding_optimizer_step(sparse_embedding_filter& embedding, const sparse_tensor& gradient,
                                    const void* new_hyperparameters) {
  if (embedding.is_detached)
    return report_failure_with_errno("VELT Sparse Embedding Optimizer Step: Filter is no longer valid");
  row_optimizer& optimizer = embedding.optimizer;
  if (!check_step_gradient(embedding, gradient)) return -1;
  if (new_hyperparameters && !check_new_hyperparameters(optimizer, new_hyperparameters)) return -1;

  // Do everything that can fail before the first change. Adding a row to the store doesn't change the row.
  const row_step step = optimizer.make_step(embedding.step_count, new_hyperparameters);
  if (!step.is_valid()) return -1;
  if (new_hyperparameters && !optimizer.reserve_one_more_change()) return -1;
  for_each_entry_in_table(embedding, gradient,
                          [&](size_t row, const float*) { embedding.store.find_or_add_slot(row); });

  if (new_hyperparameters) optimizer.add_hyperparameter_change(embedding.step_count, new_hyperparameters);
  train_rows(embedding, gradient, step);
  return 0;
}

}  // namespace velt
