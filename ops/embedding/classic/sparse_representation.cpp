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

// Applies all optimizer steps that the rows in the store have missed. If the optimizer has no accumulators, the saved
// state doesn't tell which rows are in the store, and a restored layer assumes that no row has missed a step. So in
// this case, the missed steps of all rows of the table are applied.
bool apply_all_lazy_updates(sparse_embedding_filter& embedding) {
  row_store& store = embedding.store;
  try {
    if (embedding.optimizer.accumulator_count() == 0)
      for (size_t row = 0; row < embedding.row_count(); ++row) embedding.apply_lazy_updates(row);
    else
      for (size_t slot = 0; slot < store.slot_count(); ++slot) embedding.apply_lazy_updates(store.row_of_slot(slot));
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace

bool sparse_embedding_get_representation(sparse_embedding_filter& embedding, uint64_t accumulators, sparse_tensor* out,
                                         uint64_t* time_step, uint64_t* change_count, const uint64_t** change_steps,
                                         const void** changed_fields) {
  constexpr const char* function_name = "Sparse Embedding Get Representation";
  const row_optimizer& optimizer = embedding.optimizer;
  row_store& store = embedding.store;
  if (embedding.is_detached) return log_call_error(function_name, "Filter is no longer valid");
  if (accumulators != optimizer.accumulator_count())
    return log_call_error(function_name, "Unexpected value for num_accumulators=%zu (expected %zu)",
                          size_t{accumulators}, optimizer.accumulator_count());
  if (!time_step || (accumulators != 0 && !out))
    return log_call_error(function_name, "There is no place for the results");
  if (!embedding.skips_lazy_updates && !apply_all_lazy_updates(embedding)) return false;

  *time_step = embedding.step_count;
  if (change_count) {
    *change_count = optimizer.change_count();
    if (!change_steps)
      return log_call_error(function_name, "num_opt_field_changes!=NULL but opt_field_changes_indices is NULL");
    *change_steps = optimizer.change_steps();
    if (!changed_fields)
      return log_call_error(function_name, "num_opt_field_changes!=NULL but opt_field_changes is NULL");
    *changed_fields = optimizer.changed_hyperparameters();
  } else if (optimizer.change_count() != 0) {
    return log_call_error(
        function_name, "num_opt_field_changes=NULL, but optimization fields of filter have previosuly been updated");
  }

  sparse_tensor tensor{};
  tensor.count = store.slot_count();
  tensor.indices.layout = VELTDataLayoutVector;
  tensor.indices.size[0] = 1;
  tensor.indices.data = const_cast<row_store::entry*>(store.entries());
  tensor.indices.data_type = VELTDataTypeUInt64;
  tensor.indices_stride = sizeof(row_store::entry) / sizeof(uint64_t);
  tensor.values.layout = static_cast<VELTDataLayout>(embedding.row_rank() << 16 | 0x8000);
  std::copy_n(embedding.table.size, embedding.row_rank(), tensor.values.size);
  tensor.values.data_type = VELTDataTypeFloat32;
  tensor.values_stride = embedding.store_config.floats_per_row;
  for (size_t i = 0; i < accumulators; ++i) {
    out[i] = tensor;
    out[i].values.data = store.values(0) + i * embedding.row_length();
  }
  return true;
}

// --- Restoring -----------------------------------------------------------------------------------------------

namespace {

template <class... T> bool log_values_error(format_for<T...> format, T... values) {
  return log_call_error("Embedding Set Sparse Optimizer Context", format.to_text(values...).c_str());
}

bool check_values(const sparse_embedding_filter& embedding, std::span<const sparse_tensor> values) {
  const sparse_tensor& first = values[0];
  if (layout_rank(first.indices.layout) != 1) return log_values_error("values[0]->indices must have dimension 1");
  if (first.indices.size[0] != 1) return log_values_error("values[0]->indices.size[0] must be 1");
  for (const sparse_tensor& accumulator : values) {
    if (first.count != 0 && !accumulator.values.data) return log_values_error("Expected values to have data");
    if (accumulator.indices.data != first.indices.data)
      return log_values_error(
          "Expected values indices descriptors to be identical (that is point to the same data)");
    if (accumulator.indices.layout != first.indices.layout || accumulator.indices.size[0] != 1 ||
        accumulator.indices_stride != first.indices_stride)
      return log_values_error("Expected values indices descriptors to be identical");
    view row;
    if (ndarray_to_canonical(accumulator.values, row) != 0 || row.rank != embedding.row_rank() ||
        !std::equal(row.size, row.size + row.rank, embedding.table.size) ||
        !element_conversion(row.data_type, VELTDataTypeFloat32))
      return log_values_error("Expected values to match shape of dictionary");
  }
  if (first.indices.data && !is_index_type(first.indices.data_type))
    return log_values_error("Unsupported data type of indices");
  return are_contiguous(embedding.table, {0, embedding.row_rank()}) ||
         log_values_error("Dictionary items must be contiguous");
}

// Returns the row that an entry of a sparse tensor belongs to. If the tensor has no indices, entry i belongs to row i.
size_t get_row_index(const sparse_tensor& values, size_t entry) {
  size_t row = entry;
  if (values.indices.data)
    dispatch_by_type(values.indices.data_type, [&]<class T>(std::type_identity<T>) {
      if constexpr (std::integral<T>)
        row = static_cast<size_t>(static_cast<const T*>(values.indices.data)[entry * values.indices_stride]);
    });
  return row;
}

// Fills an empty store with the saved accumulators. If a row is out of range, logs an error and returns false.
bool load_accumulators(const sparse_embedding_filter& embedding, std::span<const sparse_tensor> values,
                       uint64_t time_step, row_store& store) {
  for (size_t entry = 0; entry < values[0].count; ++entry) {
    const size_t row = get_row_index(values[0], entry);
    if (row >= embedding.row_count())
      return log_values_error("Row %zu is out of range [0, %zu)", row, embedding.row_count());
    store.last_step(store.find_or_add_slot(row)) = time_step;
  }
  for (size_t i = 0; i < values.size(); ++i) {
    view saved_values;
    ndarray_to_canonical(values[i].values, saved_values);
    const row_copier copy(embedding.table, saved_values, embedding, get_copy_options(saved_values));
    for (size_t entry = 0; entry < values[0].count; ++entry)
      copy(store.values(store.find_or_add_slot(get_row_index(values[0], entry))) + i * embedding.row_length(),
           element_ptr(saved_values, entry * values[i].values_stride));
  }
  return true;
}

bool check_hyperparameter_changes(const row_optimizer& optimizer, const hyperparameter_changes& changes) {
  if (changes.count != 0 && (!changes.steps || !changes.hyperparameters))
    return log_values_error("Changes of the optimizer's fields need their steps and fields");
  for (size_t i = 0; i < changes.count; ++i)
    if (!optimizer.has_enough_accumulators(static_cast<const std::byte*>(changes.hyperparameters) +
                                           i * optimizer.hyperparameters_size()))
      return log_values_error("The fields need more accumulators than the filter was made with");
  return true;
}

}  // namespace

bool sparse_embedding_set_representation(sparse_embedding_filter& embedding, uint64_t accumulators,
                                         const sparse_tensor* values, uint64_t time_step,
                                         const hyperparameter_changes& changes) {
  if (embedding.is_detached) return log_call_error("Sparse Embedding Set Representation", "Filter is no longer valid");
  row_optimizer& optimizer = embedding.optimizer;
  if (accumulators != optimizer.accumulator_count())
    return log_values_error("Expected %zu accumulators", optimizer.accumulator_count());
  if (accumulators != 0 && !values) return log_values_error("values must not be NULL");
  const std::span<const sparse_tensor> tensors(values, accumulators);
  if ((!tensors.empty() && !check_values(embedding, tensors)) || !check_hyperparameter_changes(optimizer, changes))
    return false;
  try {
    row_store store(embedding.allocation_functions, embedding.store_config, tensors.empty() ? time_step : 0);
    if (!tensors.empty() && !load_accumulators(embedding, tensors, time_step, store)) return false;
    if (!optimizer.reserve_changes(changes.count)) return false;
    embedding.store.swap(store);
  } catch (const std::exception&) {
    return false;
  }
  optimizer.restore_hyperparameter_changes(changes.count, changes.steps, changes.hyperparameters);
  embedding.step_count = time_step;
  return true;
}

// --- Dense tensors -------------------------------------------------------------------------------------------

namespace {

bool check_accumulator(const sparse_embedding_filter& embedding, const VELTNDArrayDescriptor* descriptor, size_t i,
                       view& out) {
  constexpr const char* function_name = "Sparse Embedding Get Dense";
  if (!descriptor || !descriptor->data) return log_call_error(function_name, "accumulator[%zu] is NULL", i);
  const size_t rank = embedding.row_rank();
  const view& dictionary = embedding.table;
  if (ndarray_to_canonical(*descriptor, out) != 0 || out.rank != rank + 1)
    return log_call_error(function_name, "Unexpected number of dimensions for accumulator[%zu]", i);
  if (out.data_type != VELTDataTypeFloat32)
    return log_call_error(function_name, "Unsupported data type for accumulator[%zu]", i);
  if (!have_same_sizes(out, dictionary))
    return log_call_error(function_name, "Unexpected shape for accumulator[%zu]", i);
  return are_contiguous(out, {0, rank}) ||
         log_call_error(function_name, "accumulator[%zu] must be contiguous in dictionary item dimensions", i);
}

}  // namespace

bool sparse_embedding_get_dense(sparse_embedding_filter& embedding, const VELTNDArrayDescriptor* dictionary,
                                uint64_t accumulators, const VELTNDArrayDescriptor* const* tensors) {
  constexpr const char* function_name = "Sparse Embedding Get Dense";
  if (embedding.is_detached) return log_call_error(function_name, "Filter is no longer valid");
  try {
    embedding.store.grow_to_all_rows();          // do this before the layer is detached, since it may fail
  } catch (const std::exception&) {
    return false;
  }
  if (accumulators != 0 && accumulators != embedding.optimizer.accumulator_count())
    return log_call_error(function_name, "Unexpected value for num_accumulators=%zu (expected %zu)",
                          size_t{accumulators}, embedding.optimizer.accumulator_count());
  view out[3];
  for (size_t i = 0; i < accumulators; ++i)
    if (!check_accumulator(embedding, tensors ? tensors[i] : nullptr, i, out[i])) return false;

  const bool is_own_table = dictionary && dictionary->data == embedding.table.data;
  embedding.is_detached = is_own_table;
  const size_t row_length = embedding.row_length(), rank = embedding.row_rank();
  for (size_t row = 0; row < embedding.row_count(); ++row) {
    embedding.apply_lazy_updates(row);
    const float* const values = embedding.store.values(embedding.store.find_or_add_slot(row));
    for (size_t i = 0; i < accumulators; ++i)
      std::copy_n(values + i * row_length, row_length,
                  static_cast<float*>(out[i].data) + static_cast<ptrdiff_t>(row) * out[i].stride[rank]);
  }
  view dictionary_view;
  if (dictionary && !is_own_table && dictionary->data && ndarray_to_canonical(*dictionary, dictionary_view) == 0 &&
      have_same_sizes(dictionary_view, embedding.table) &&
      element_conversion(embedding.table.data_type, dictionary_view.data_type))
    run_copy(
        *plan_copy(dictionary_view, embedding.table), 0, dictionary_view.data, embedding.table.data,
        element_conversion(embedding.table.data_type, dictionary_view.data_type, get_copy_options(embedding.table)));
  return true;
}

}  // namespace velt
