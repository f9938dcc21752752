// What a sparse embedding has learned, handed out, taken back, and turned into dense tensors.
#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/data_movement/arrange.h"
#include "ops/embedding/classic/embedding_items.h"
#include "ops/embedding/classic/sparse_embedding.h"

#include <algorithm>

namespace velt {
namespace {

template <class... T> bool complain_of(const char* call, format_for<T...> why, T... values) {
  return log_error("VELT %s: %s", call, why.with(values...).c_str());
}

}  // namespace

// --- Handing out ---------------------------------------------------------------------------------------------

namespace {

// Without accumulators nobody is told which rows are known, and whoever takes them back counts on all.
bool catch_up_known_rows(sparse_embedding_filter& filter) {
  row_store& store = filter.store;
  try {
    if (filter.optimizer.accumulators() == 0)
      for (size_t row = 0; row < filter.item_count(); ++row) filter.catch_up(row);
    else
      for (size_t place = 0; place < store.count(); ++place) filter.catch_up(store.row_at(place));
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace

bool sparse_embedding_get_representation(sparse_embedding_filter& filter, uint64_t accumulators, sparse_tensor* out,
                                         uint64_t* time_step, uint64_t* change_count, const uint64_t** change_steps,
                                         const void** changed_fields) {
  constexpr const char* call = "Sparse Embedding Get Representation";
  const row_optimizer& optimizer = filter.optimizer;
  row_store& store = filter.store;
  if (filter.has_ended) return complain_of(call, "Filter is no longer valid");
  if (accumulators != optimizer.accumulators())
    return complain_of(call, "Unexpected value for num_accumulators=%zu (expected %zu)", size_t{accumulators},
                       optimizer.accumulators());
  if (!time_step || (accumulators != 0 && !out)) return complain_of(call, "There is no place for the results");
  if (!filter.skips_lazy_updates && !catch_up_known_rows(filter)) return false;

  *time_step = filter.steps;
  if (change_count) {
    *change_count = optimizer.changes();
    if (!change_steps)
      return complain_of(call, "num_opt_field_changes!=NULL but opt_field_changes_indices is NULL");
    *change_steps = optimizer.change_steps();
    if (!changed_fields) return complain_of(call, "num_opt_field_changes!=NULL but opt_field_changes is NULL");
    *changed_fields = optimizer.changed_fields();
  } else if (optimizer.changes() != 0) {
    return complain_of(
        call, "num_opt_field_changes=NULL, but optimization fields of filter have previosuly been updated");
  }

  sparse_tensor all{};
  all.count = store.count();
  all.indices.layout = VELTDataLayoutVector;
  all.indices.size[0] = 1;
  all.indices.data = const_cast<row_store::entry*>(store.entries());
  all.indices.data_type = VELTDataTypeUInt64;
  all.indices_stride = sizeof(row_store::entry) / sizeof(uint64_t);
  all.values.layout = static_cast<VELTDataLayout>(filter.item_rank() << 16 | 0x8000);
  std::copy_n(filter.dictionary.size, filter.item_rank(), all.values.size);
  all.values.data_type = VELTDataTypeFloat32;
  all.values_stride = filter.plan.floats;
  for (size_t i = 0; i < accumulators; ++i) {
    out[i] = all;
    out[i].values.data = store.values(0) + i * filter.item_floats();
  }
  return true;
}

// --- Taking back ---------------------------------------------------------------------------------------------

namespace {

template <class... T> bool complain_of_values(format_for<T...> why, T... values) {
  return complain_of("Embedding Set Sparse Optimizer Context", why.with(values...).c_str());
}

bool check_values(const sparse_embedding_filter& filter, std::span<const sparse_tensor> values) {
  const sparse_tensor& first = values[0];
  if (layout_rank(first.indices.layout) != 1) return complain_of_values("values[0]->indices must have dimension 1");
  if (first.indices.size[0] != 1) return complain_of_values("values[0]->indices.size[0] must be 1");
  for (const sparse_tensor& each : values) {
    if (first.count != 0 && !each.values.data) return complain_of_values("Expected values to have data");
    if (each.indices.data != first.indices.data)
      return complain_of_values(
          "Expected values indices descriptors to be identical (that is point to the same data)");
    if (each.indices.layout != first.indices.layout || each.indices.size[0] != 1 ||
        each.indices_stride != first.indices_stride)
      return complain_of_values("Expected values indices descriptors to be identical");
    view item;
    if (ndarray_to_canonical(each.values, item) != 0 || item.rank != filter.item_rank() ||
        !std::equal(item.size, item.size + item.rank, filter.dictionary.size) ||
        !element_conversion(item.data_type, VELTDataTypeFloat32))
      return complain_of_values("Expected values to match shape of dictionary");
  }
  if (first.indices.data && !is_index_type(first.indices.data_type))
    return complain_of_values("Unsupported data type of indices");
  return is_one_run(filter.dictionary, {0, filter.item_rank()}) ||
         complain_of_values("Dictionary items must be contiguous");
}

// The row of an entry; entries without indices are the rows themselves.
size_t row_of(const sparse_tensor& values, size_t entry) {
  size_t row = entry;
  if (values.indices.data)
    with_type(values.indices.data_type, [&]<class T>(std::type_identity<T>) {
      if constexpr (std::integral<T>)
        row = static_cast<size_t>(static_cast<const T*>(values.indices.data)[entry * values.indices_stride]);
    });
  return row;
}

// Fills an empty store. False after a message.
bool load_rows(const sparse_embedding_filter& filter, std::span<const sparse_tensor> values, uint64_t time_step,
               row_store& store) {
  for (size_t j = 0; j < values[0].count; ++j) {
    const size_t row = row_of(values[0], j);
    if (row >= filter.item_count())
      return complain_of_values("Row %zu is out of range [0, %zu)", row, filter.item_count());
    store.stamp(store.place_of(row)) = time_step;
  }
  for (size_t i = 0; i < values.size(); ++i) {
    view from;
    ndarray_to_canonical(values[i].values, from);
    const item_copy copy(filter.dictionary, from, filter, terms_of(from));
    for (size_t j = 0; j < values[0].count; ++j)
      copy(store.values(store.place_of(row_of(values[0], j))) + i * filter.item_floats(),
           element_ptr(from, j * values[i].values_stride));
  }
  return true;
}

bool check_changes(const row_optimizer& optimizer, const field_changes& changes) {
  if (changes.count != 0 && (!changes.steps || !changes.fields))
    return complain_of_values("Changes of the optimizer's fields need their steps and fields");
  for (size_t i = 0; i < changes.count; ++i)
    if (!optimizer.has_room_for(static_cast<const std::byte*>(changes.fields) + i * optimizer.fields_size()))
      return complain_of_values("The fields need more accumulators than the filter was made with");
  return true;
}

}  // namespace

bool sparse_embedding_set_representation(sparse_embedding_filter& filter, uint64_t accumulators,
                                         const sparse_tensor* values, uint64_t time_step,
                                         const field_changes& changes) {
  if (filter.has_ended) return complain_of("Sparse Embedding Set Representation", "Filter is no longer valid");
  row_optimizer& optimizer = filter.optimizer;
  if (accumulators != optimizer.accumulators())
    return complain_of_values("Expected %zu accumulators", optimizer.accumulators());
  if (accumulators != 0 && !values) return complain_of_values("values must not be NULL");
  const std::span<const sparse_tensor> given(values, accumulators);
  if ((!given.empty() && !check_values(filter, given)) || !check_changes(optimizer, changes)) return false;
  try {
    row_store store(filter.memory, filter.plan, given.empty() ? time_step : 0);
    if (!given.empty() && !load_rows(filter, given, time_step, store)) return false;
    if (!optimizer.reserve(changes.count)) return false;
    filter.store.swap(store);
  } catch (const std::exception&) {
    return false;
  }
  optimizer.restore(changes.count, changes.steps, changes.fields);
  filter.steps = time_step;
  return true;
}

// --- Dense tensors -------------------------------------------------------------------------------------------

namespace {

bool check_accumulator(const sparse_embedding_filter& filter, const VELTNDArrayDescriptor* given, size_t i, view& to) {
  constexpr const char* call = "Sparse Embedding Get Dense";
  if (!given || !given->data) return complain_of(call, "accumulator[%zu] is NULL", i);
  const size_t rank = filter.item_rank();
  const view& dictionary = filter.dictionary;
  if (ndarray_to_canonical(*given, to) != 0 || to.rank != rank + 1)
    return complain_of(call, "Unexpected number of dimensions for accumulator[%zu]", i);
  if (to.data_type != VELTDataTypeFloat32)
    return complain_of(call, "Unsupported data type for accumulator[%zu]", i);
  if (!same_sizes(to, dictionary)) return complain_of(call, "Unexpected shape for accumulator[%zu]", i);
  return is_one_run(to, {0, rank}) ||
         complain_of(call, "accumulator[%zu] must be contiguous in dictionary item dimensions", i);
}

}  // namespace

bool sparse_embedding_get_dense(sparse_embedding_filter& filter, const VELTNDArrayDescriptor* dictionary,
                                uint64_t accumulators, const VELTNDArrayDescriptor* const* given) {
  constexpr const char* call = "Sparse Embedding Get Dense";
  if (filter.has_ended) return complain_of(call, "Filter is no longer valid");
  try {
    filter.store.make_room_for_all();            // while the filter can still go on
  } catch (const std::exception&) {
    return false;
  }
  if (accumulators != 0 && accumulators != filter.optimizer.accumulators())
    return complain_of(call, "Unexpected value for num_accumulators=%zu (expected %zu)", size_t{accumulators},
                       filter.optimizer.accumulators());
  view to[3];
  for (size_t i = 0; i < accumulators; ++i)
    if (!check_accumulator(filter, given ? given[i] : nullptr, i, to[i])) return false;

  const bool is_own = dictionary && dictionary->data == filter.dictionary.data;
  filter.has_ended = is_own;
  const size_t n = filter.item_floats(), rank = filter.item_rank();
  for (size_t row = 0; row < filter.item_count(); ++row) {
    filter.catch_up(row);
    const float* const values = filter.store.values(filter.store.place_of(row));
    for (size_t i = 0; i < accumulators; ++i)
      std::copy_n(values + i * n, n,
                  static_cast<float*>(to[i].data) + static_cast<ptrdiff_t>(row) * to[i].stride[rank]);
  }
  view copy;
  if (dictionary && !is_own && dictionary->data && ndarray_to_canonical(*dictionary, copy) == 0 &&
      same_sizes(copy, filter.dictionary) && element_conversion(filter.dictionary.data_type, copy.data_type))
    run_copy(*plan_copy(copy, filter.dictionary), 0, copy.data, filter.dictionary.data,
             element_conversion(filter.dictionary.data_type, copy.data_type, terms_of(filter.dictionary)));
  return true;
}

}  // namespace velt
