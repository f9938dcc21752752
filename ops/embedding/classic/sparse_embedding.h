// An embedding layer for large tables. An optimizer step only updates the rows that have gradients. All other rows are
// updated later, when they are read.
#pragma once

#include "foundation/loop_nest.h"
#include "ops/embedding/classic/embedding_filter.h"
#include "ops/embedding/classic/row_optimizer.h"
#include "ops/embedding/classic/row_store.h"

namespace velt {

struct sparse_embedding_filter : embedding_filter {
  growing_filter_parameters allocation_functions;  // allocation functions for all members below
  row_optimizer optimizer;
  row_store_config store_config;
  row_store store;
  filter_vector<float> zeros, old_values;        // buffers for row_optimizer::apply_missed_steps
  uint64_t step_count = 0;
  // `is_detached` is set when the caller has taken over the table, and the layer can't be used any more.
  bool skips_lazy_updates, is_detached = false;

  // Throws an exception if memory is exhausted.
  sparse_embedding_filter(const embedding_filter& embedding, uint32_t optimizer_function_id,
                          const void* hyperparameters, const sparse_embedding_filter_parameters& parameters);

  size_t row_length() const { return zeros.size(); }
  float* row_ptr(size_t index) const {
    return static_cast<float*>(table.data) + static_cast<ptrdiff_t>(index) * table.stride[row_rank()];
  }
  // Applies all optimizer steps that a row has missed. If the store can't grow, throws an exception, and the row is
  // unchanged.
  void apply_lazy_updates(size_t index);
  // Applies the optimizer steps before `end_step` that the row with this index has missed. `slot` is the index of the
  // row's state in the store.
  void apply_missed_steps(size_t index, size_t slot, uint64_t end_step) noexcept;
  bool has_lazy_updates() const { return !skips_lazy_updates && step_count != 0; }
};

extern const filter_functions sparse_embedding_family;

// The public C functions for sparse embedding layers call the following functions.
sparse_embedding_filter* create_sparse_embedding(const embedding_layer_parameters& layer,
                                                 uint32_t optimizer_function_id, const void* hyperparameters,
                                                 const sparse_embedding_filter_parameters* parameters);
int sparse_embedding_backward(const sparse_embedding_filter& embedding, const filter_call& call,
                              const VELTNDArrayDescriptor& out_delta, size_t out_delta_stride,
                              sparse_tensor& dictionary_delta);
int sparse_embedding_optimizer_step(sparse_embedding_filter& embedding, const sparse_tensor& dictionary_delta,
                                    const void* new_hyperparameters);

// These functions return true on success. Otherwise, they log an error and return false.
bool sparse_embedding_get_representation(sparse_embedding_filter& embedding, uint64_t accumulators, sparse_tensor* out,
                                         uint64_t* time_step, uint64_t* change_count, const uint64_t** change_steps,
                                         const void** changed_fields);
struct hyperparameter_changes {
  uint64_t count;
  const uint64_t* steps;
  const void* hyperparameters;
};
bool sparse_embedding_set_representation(sparse_embedding_filter& embedding, uint64_t accumulators,
                                         const sparse_tensor* values, uint64_t time_step,
                                         const hyperparameter_changes& changes);
bool sparse_embedding_get_dense(sparse_embedding_filter& embedding, const VELTNDArrayDescriptor* dictionary,
                                uint64_t accumulators, const VELTNDArrayDescriptor* const* tensors);

}  // namespace velt
