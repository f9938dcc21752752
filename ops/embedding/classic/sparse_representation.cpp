// Saves and restores the training state of a sparse embedding layer, and copies it to dense tensors.
#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/data_movement/arrange.h"
#include "ops/embedding/classic/embedding_rows.h"
#include "ops/embedding/classic/sparse_embedding.h"

#include <algorithm>

namespace velt {
namespace {

template <class... T> bool log_call_error(const char* function_name, format_for<T...> format, T... values) {
  return log_error("VELT %s: %s", function_name, format.to_text(values...).c_str());
}

}  // namespace

// --- Saving --------------------------------------------------------------------------------------------------

namespace {

// Applies all optimizer steps that rows have missed because they had no gradients. This is necessary for the rows in
// the store, which has the optimizer's accumulators for them. If the optimizer has no accumulators, the saved state
// doesn't tell which rows are in the store, and a restored layer assumes that no row has missed a step. So in this
// case, the missed steps of all rows of the table are applied.
void apply_all_lazy_updates(sparse_embedding_filter& embedding) {
  const row_store& store = embedding.store;
  const bool has_accumulators = embedding.optimizer.accumulator_count() != 0;
  if (has_accumulators) {
    for (size_t slot = 0; slot < store.slot_count(); ++slot) embedding.apply_lazy_updates(store.row_of_slot(slot));
  } else {
    for (size_t row = 0; row < embedding.row_count(); ++row) embedding.apply_lazy_updates(row);
  }
}

constexpr const char* get_representation_name = "Sparse Embedding Get Representation";

// Stores the changes of the optimizer's hyperparameters in the caller's variables. Logs an error and returns false if
// the caller left out a variable that is needed.
bool save_hyperparameter_changes(const row_optimizer& optimizer, uint64_t* change_count, const uint64_t** change_steps,
                                 const void** changed_fields) {
  if (!change_count) {
    if (optimizer.change_count() == 0) return true;
    return log_call_error(
        get_representation_name,
        "num_opt_field_changes=NULL, but optimization fields of filter have previosuly been updated");
  }
  *change_count = optimizer.change_count();
  if (!change_steps)
    return log_call_error(get_representation_name,
                          "num_opt_field_changes!=NULL but opt_field_changes_indices is NULL");
  *change_steps = optimizer.change_steps();
  if (!changed_fields)
    return log_call_error(get_representation_name, "num_opt_field_changes!=NULL but opt_field_changes is NULL");
  *changed_fields = optimizer.changed_hyperparameters();
  return true;
}

// Returns a sparse tensor that describes the first accumulator of all rows in the store. The tensor refers to the
// memory of the store.
sparse_tensor describe_first_accumulator(sparse_embedding_filter& embedding) {
  constexpr size_t last_major_flag = 0x8000, rank_shift = 16;  // of layouts such as VELTDataLayout1DLastMajor
  constexpr size_t first_slot = 0;
  const size_t row_rank = embedding.row_rank();
  sparse_tensor tensor{};
  tensor.count = embedding.store.slot_count();
  // The first member of a store entry is the index of its row. Dense stores have no entries, and no indices.
  tensor.indices.layout = VELTDataLayoutVector;
  tensor.indices.size[0] = 1;
  tensor.indices.data = const_cast<row_store::entry*>(embedding.store.entries());
  tensor.indices.data_type = VELTDataTypeUInt64;
  tensor.indices_stride = sizeof(row_store::entry) / sizeof(uint64_t);
  tensor.values.layout = static_cast<VELTDataLayout>(row_rank << rank_shift | last_major_flag);
  std::copy_n(embedding.table.size, row_rank, tensor.values.size);
  tensor.values.data = embedding.store.values(first_slot);
  tensor.values.data_type = VELTDataTypeFloat32;
  tensor.values_stride = embedding.store_config.floats_per_row;
  return tensor;
}

}  // namespace

// Returns the training state of the layer, to save it. `out` receives a sparse tensor for each accumulator, which is a
// value that the optimizer keeps for each weight. It has an entry for each row in the store, and refers to the memory
// of the layer. `time_step` is the number of steps so far. The other arguments receive the changes of the
// hyperparameters.
bool sparse_embedding_get_representation(sparse_embedding_filter& embedding, uint64_t accumulators, sparse_tensor* out,
                                         uint64_t* time_step, uint64_t* change_count, const uint64_t** change_steps,
                                         const void** changed_fields) {
  const row_optimizer& optimizer = embedding.optimizer;
  if (embedding.is_detached) return log_call_error(get_representation_name, "Filter is no longer valid");
  if (accumulators != optimizer.accumulator_count())
    return log_call_error(get_representation_name, "Unexpected value for num_accumulators=%zu (expected %zu)",
                          size_t{accumulators}, optimizer.accumulator_count());
  if (!time_step || (accumulators != 0 && !out))
    return log_call_error(get_representation_name, "There is no place for the results");
  if (!embedding.skips_lazy_updates) apply_all_lazy_updates(embedding);

  *time_step = embedding.step_count;
  if (!save_hyperparameter_changes(optimizer, change_count, change_steps, changed_fields)) return false;
  const sparse_tensor first_accumulator = describe_first_accumulator(embedding);
  for (size_t i = 0; i < accumulators; ++i) {    // in the store, the accumulators of a row are adjacent
    out[i] = first_accumulator;
    out[i].values.data = static_cast<float*>(first_accumulator.values.data) + i * embedding.row_length();
  }
  return true;
}

// --- Restoring -----------------------------------------------------------------------------------------------

namespace {

template <class... T> bool log_values_error(format_for<T...> format, T... values) {
  return log_call_error("Embedding Set Sparse Optimizer Context", format.to_text(values...).c_str());
}

// Checks that the sparse tensor of an accumulator has the same indices as the first one.
bool check_indices_match(const sparse_tensor& accumulator, const sparse_tensor& first) {
  if (accumulator.indices.data != first.indices.data)
    return log_values_error("Expected values indices descriptors to be identical (that is point to the same data)");
  if (accumulator.indices.layout != first.indices.layout || accumulator.indices.size[0] != 1 ||
      accumulator.indices_stride != first.indices_stride)
    return log_values_error("Expected values indices descriptors to be identical");
  return true;
}

// Checks the saved accumulators, one sparse tensor for each. There is at least one.
bool check_values(const sparse_embedding_filter& embedding, std::span<const sparse_tensor> values) {
  const sparse_tensor& first = values[0];
  if (layout_rank(first.indices.layout) != 1) return log_values_error("values[0]->indices must have dimension 1");
  if (first.indices.size[0] != 1) return log_values_error("values[0]->indices.size[0] must be 1");
  for (const sparse_tensor& accumulator : values) {
    if (first.count != 0 && !accumulator.values.data) return log_values_error("Expected values to have data");
    if (!check_indices_match(accumulator, first)) return false;
    view row;
    if (ndarray_to_canonical(accumulator.values, row) != 0 || !has_row_shape(row, embedding) ||
        !element_conversion(row.data_type, VELTDataTypeFloat32))
      return log_values_error("Expected values to match shape of dictionary");
  }
  if (first.indices.data && !is_index_type(first.indices.data_type))
    return log_values_error("Unsupported data type of indices");
  if (!are_contiguous(embedding.table, {0, embedding.row_rank()}))
    return log_values_error("Dictionary items must be contiguous");
  return true;
}

// Returns the row that an entry of a sparse tensor belongs to. If the tensor has no indices, entry i belongs to row i.
size_t get_row_index(const sparse_tensor& values, size_t entry) {
  if (!values.indices.data) return entry;
  size_t row = 0;
  dispatch_by_index_type(values.indices.data_type, [&]<class T>(std::type_identity<T>) {
    row = static_cast<size_t>(static_cast<const T*>(values.indices.data)[entry * values.indices_stride]);
  });
  return row;
}

// Fills an empty store with the saved accumulators of rows. An accumulator, such as a moment, has a value for each
// weight of a row, and the accumulators of a row are adjacent in the store. `last_step` is the number of steps that
// have been applied to a row. If a row is out of range, logs an error and returns false.
bool load_accumulators(const sparse_embedding_filter& embedding, std::span<const sparse_tensor> values,
                       uint64_t time_step, row_store& store) {
  const sparse_tensor& first = values[0];        // all accumulators have the same entries
  for (size_t entry = 0; entry < first.count; ++entry) {
    const size_t row = get_row_index(first, entry);
    if (row >= embedding.row_count())
      return log_values_error("Row %zu is out of range [0, %zu)", row, embedding.row_count());
    store.last_step(store.find_or_add_slot(row)) = time_step;
  }
  for (size_t i = 0; i < values.size(); ++i) {
    view saved_values;
    ndarray_to_canonical(values[i].values, saved_values);
    const row_copier copy(embedding.table, saved_values, embedding, get_copy_options(saved_values));
    for (size_t entry = 0; entry < first.count; ++entry) {
      const size_t slot = store.find_or_add_slot(get_row_index(first, entry));
      float* const accumulator = store.values(slot) + i * embedding.row_length();
      copy(accumulator, element_ptr(saved_values, entry * values[i].values_stride));
    }
  }
  return true;
}

bool check_hyperparameter_changes(const row_optimizer& optimizer, const hyperparameter_changes& changes) {
  if (changes.count != 0 && (!changes.steps || !changes.hyperparameters))
    return log_values_error("Changes of the optimizer's fields need their steps and fields");
  const auto* const hyperparameters = static_cast<const std::byte*>(changes.hyperparameters);
  for (size_t i = 0; i < changes.count; ++i)
    if (!optimizer.has_enough_accumulators(hyperparameters + i * optimizer.hyperparameters_size()))
      return log_values_error("The fields need more accumulators than the filter was made with");
  return true;
}

}  // namespace

// Restores a training state: the accumulators, which are the values that the optimizer keeps for each weight, the
// number of steps so far (`time_step`), and the changes of the hyperparameters. The accumulators are loaded into a new
// store, which replaces the old one at the end. So nothing changes if an argument is invalid or memory is exhausted.
bool sparse_embedding_set_representation(sparse_embedding_filter& embedding, uint64_t accumulators,
                                         const sparse_tensor* values, uint64_t time_step,
                                         const hyperparameter_changes& changes) {
  if (embedding.is_detached) return log_call_error("Sparse Embedding Set Representation", "Filter is no longer valid");
  row_optimizer& optimizer = embedding.optimizer;
  if (accumulators != optimizer.accumulator_count())
    return log_values_error("Expected %zu accumulators", optimizer.accumulator_count());
  if (accumulators != 0 && !values) return log_values_error("values must not be NULL");
  const std::span<const sparse_tensor> tensors(values, accumulators);
  const bool has_accumulators = !tensors.empty();
  if (has_accumulators && !check_values(embedding, tensors)) return false;
  if (!check_hyperparameter_changes(optimizer, changes)) return false;
  // Rows that aren't loaded into the store count as rows with `initial_step` steps. The later ones, up to `time_step`,
  // are applied when such a row is next used.
  // - With accumulators, only rows that had been used were saved. The others have missed all steps.
  // - Without accumulators, no row is loaded. The missed steps of all rows were applied before the state was saved.
  const uint64_t initial_step = has_accumulators ? 0 : time_step;
  row_store store(embedding.allocation_functions, embedding.store_config, initial_step);
  if (has_accumulators && !load_accumulators(embedding, tensors, time_step, store)) return false;
  if (!optimizer.reserve_changes(changes.count)) return false;
  embedding.store.swap(store);
  optimizer.restore_hyperparameter_changes(changes.count, changes.steps, changes.hyperparameters);
  embedding.step_count = time_step;
  return true;
}

// --- Dense tensors -------------------------------------------------------------------------------------------

namespace {

constexpr const char* get_dense_name = "Sparse Embedding Get Dense";

// Checks the tensor that receives accumulator i, and stores a view of it in `out`.
bool check_accumulator(const sparse_embedding_filter& embedding, const VELTNDArrayDescriptor* descriptor, size_t i,
                       view& out) {
  if (!descriptor || !descriptor->data) return log_call_error(get_dense_name, "accumulator[%zu] is NULL", i);
  const view& dictionary = embedding.table;
  if (ndarray_to_canonical(*descriptor, out) != 0 || out.rank != dictionary.rank)
    return log_call_error(get_dense_name, "Unexpected number of dimensions for accumulator[%zu]", i);
  if (out.data_type != VELTDataTypeFloat32)
    return log_call_error(get_dense_name, "Unsupported data type for accumulator[%zu]", i);
  if (!have_same_sizes(out, dictionary))
    return log_call_error(get_dense_name, "Unexpected shape for accumulator[%zu]", i);
  if (!are_contiguous(out, {0, embedding.row_rank()}))
    return log_call_error(get_dense_name, "accumulator[%zu] must be contiguous in dictionary item dimensions", i);
  return true;
}

// Applies the steps that a row has missed, and copies its accumulators to the tensors `out`.
void copy_row_state(sparse_embedding_filter& embedding, size_t row, std::span<const view> out) {
  embedding.apply_lazy_updates(row);
  const size_t row_length = embedding.row_length();
  const float* accumulator = embedding.store.values(embedding.store.find_or_add_slot(row));
  for (const view& tensor : out) {
    const ptrdiff_t row_stride = tensor.stride[embedding.row_rank()];
    std::copy_n(accumulator, row_length, static_cast<float*>(tensor.data) + static_cast<ptrdiff_t>(row) * row_stride);
    accumulator += row_length;
  }
}

// Copies the embedding table to another tensor. Does nothing if the tensor has no data, or can't hold the table.
void copy_table(const view& table, const VELTNDArrayDescriptor& destination) {
  view out;
  if (!destination.data || ndarray_to_canonical(destination, out) != 0 || !have_same_sizes(out, table)) return;
  const element_conversion conversion(table.data_type, out.data_type, get_copy_options(table));
  if (!conversion) return;
  constexpr size_t all_threads = 0;
  run_copy(*plan_copy(out, table), all_threads, out.data, table.data, conversion);
}

}  // namespace

// Writes the training state of the layer to dense tensors. `tensors` receive the accumulators, which are the values
// that the optimizer keeps for each weight, such as moments. An optimizer step only updates the rows that have
// gradients. So other rows have missed steps, which are applied first. If `dictionary` has the memory of the layer's
// own table, the caller takes over this table, and the layer can't be used any more.
bool sparse_embedding_get_dense(sparse_embedding_filter& embedding, const VELTNDArrayDescriptor* dictionary,
                                uint64_t accumulators, const VELTNDArrayDescriptor* const* tensors) {
  if (embedding.is_detached) return log_call_error(get_dense_name, "Filter is no longer valid");
  embedding.store.grow_to_all_rows();            // do this before the layer is detached, since it may fail
  if (accumulators != 0 && accumulators != embedding.optimizer.accumulator_count())
    return log_call_error(get_dense_name, "Unexpected value for num_accumulators=%zu (expected %zu)",
                          size_t{accumulators}, embedding.optimizer.accumulator_count());
  view out[max_accumulators];
  for (size_t i = 0; i < accumulators; ++i)
    if (!check_accumulator(embedding, tensors ? tensors[i] : nullptr, i, out[i])) return false;

  // If the caller passes the table of the layer, the caller takes it over. Nothing can fail from here on. The missed
  // steps of all rows are applied to the table, and the accumulators are copied.
  const bool takes_over_table = dictionary && dictionary->data == embedding.table.data;
  embedding.is_detached = takes_over_table;
  for (size_t row = 0; row < embedding.row_count(); ++row) copy_row_state(embedding, row, {out, accumulators});
  if (dictionary && !takes_over_table) copy_table(embedding.table, *dictionary);
  return true;
}

}  // namespace velt
