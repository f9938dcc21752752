// An embedding whose dictionary is trained row by row.
#pragma once

#include "foundation/loop_nest.h"
#include "ops/embedding/classic/embedding_filter.h"
#include "ops/embedding/classic/row_optimizer.h"
#include "ops/embedding/classic/row_store.h"

namespace velt {

struct sparse_embedding_filter : embedding_filter {
  growing_filter_parameters memory;              // what everything below takes its memory from
  row_optimizer optimizer;
  row_store_plan plan;
  row_store store;
  filter_vector<float> zeros, before;            // see row_optimizer::catch_up
  uint64_t steps = 0;
  bool skips_lazy_updates, has_ended = false;    // ended: the dictionary went on without the layer

  // Throws when there is no memory.
  sparse_embedding_filter(const embedding_filter& embedding, uint32_t function, const void* fields,
                          const sparse_embedding_filter_parameters& parameters);

  size_t item_floats() const { return zeros.size(); }
  float* row(size_t index) const {
    return static_cast<float*>(dictionary.data) + static_cast<ptrdiff_t>(index) * dictionary.stride[item_rank()];
  }
  // Gives a row the steps that it has missed. Throws when the store cannot grow; the row is as it was then.
  void catch_up(size_t index);
  // The same up to a step, for a row and its place in the store.
  void take_missed_steps(size_t index, size_t place, uint64_t until) noexcept;
  bool catches_up() const { return !skips_lazy_updates && steps != 0; }
};

extern const filter_family sparse_embedding_family;

// The bodies of the interface's functions.
sparse_embedding_filter* create_sparse_embedding(const embedding_layer_parameters& layer, uint32_t function,
                                                 const void* fields,
                                                 const sparse_embedding_filter_parameters* parameters);
int sparse_embedding_backward(const sparse_embedding_filter& filter, const filter_call& call,
                              const VELTNDArrayDescriptor& out_delta, size_t out_delta_stride,
                              sparse_tensor& dictionary_delta);
int sparse_embedding_optimizer_step(sparse_embedding_filter& filter, const sparse_tensor& dictionary_delta,
                                    const void* new_fields);

// False after a message.
bool sparse_embedding_get_representation(sparse_embedding_filter& filter, uint64_t accumulators, sparse_tensor* out,
                                         uint64_t* time_step, uint64_t* change_count, const uint64_t** change_steps,
                                         const void** changed_fields);
struct field_changes {
  uint64_t count;
  const uint64_t* steps;
  const void* fields;
};
bool sparse_embedding_set_representation(sparse_embedding_filter& filter, uint64_t accumulators,
                                         const sparse_tensor* values, uint64_t time_step, const field_changes& changes);
bool sparse_embedding_get_dense(sparse_embedding_filter& filter, const VELTNDArrayDescriptor* dictionary,
                                uint64_t accumulators, const VELTNDArrayDescriptor* const* given);

}  // namespace velt
