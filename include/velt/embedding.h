/* Embeddings: items of a dictionary, looked up by their indices. */
#ifndef VELT_EMBEDDING_H
#define VELT_EMBEDDING_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { VELTEmbeddingFlagScaleByFrequency = 1 };  /* an item's gradient is the mean over its occurrences, not the sum */

/* The last dimension of the dictionary counts its items; the output has the dimensions of an item, then those of the
   indices, which are integers. A negative index counts from the end. For items that lie one behind the other choose a
   last-major layout: in a first-major one and in a row-major matrix, the last dimension is the fastest. */
typedef struct embedding_layer_parameters {
  uint32_t flags;
  VELTNDArrayDescriptor i_desc, o_desc;
  VELTNDArrayDescriptor dictionary; /* its data stay with the caller, who keeps them as long as the layer lives */
  int64_t padding_index;                   /* gives zeros and gets no gradient; -1: none does */
  float max_item_norm;                     /* longer items are shortened, in a dictionary of floats too; 0: none are.
                                              Outputs of integers refuse such items */
  float norm_power;                        /* 0 means 2; infinity: the largest element */
} embedding_layer_parameters;
/* VELTFilterApplyBatch answers -1005 for an index outside the dictionary. The backward call writes the gradient of the
   dictionary to `weights_delta`; `in_delta` must be null. */
VELT_API VELTFilter VELTFilterCreateLayerEmbedding(const embedding_layer_parameters* layer,
                                                   const filter_parameters* parameters);

/* --- Dictionaries that are trained row by row ------------------------------------------------------------------

   Only the rows that occur in a step are touched. What others have missed, momentum and weight decay, they take when
   they are next read, with the same result: reading changes a layer, too, which takes one call at a time. Here a
   negative index is refused, unless it is the padding's. */

/* Zeros choose the defaults. */
typedef struct sparse_embedding_filter_parameters {
  filter_parameters base;
  int (*reallocate)(void** memory, size_t alignment, size_t size); /* needed beside an allocate function of yours */
  bool skip_lazy_updates;       /* rows are read as they are, without the steps that they have missed */
  VELTDataType accumulator_data_type;            /* fp32 */
  uint64_t initial_capacity;    /* rows that have room at first: 16 */
  float growth_factor;          /* kept for callers that set it: the next size is that of the dictionary */
  float bucket_ratio;           /* buckets for each row of a table: 0.5 */
  float dense_fraction;         /* tables are used up to this part of the dictionary's rows; 0: never */
  uint8_t epsilon_mode;         /* 1: Adam's epsilon is multiplied by sqrt(1 - beta2^t) */
} sparse_embedding_filter_parameters;

/* Some rows of a dictionary: the first index and the first item, and the distances to those that follow, in elements.
   An index outside the dictionary marks an entry that doesn't count. */
typedef struct sparse_tensor {
  VELTNDArrayFlags flags;
  uint64_t count;
  uint64_t sparse_dimension_size[8];             /* [0]: the dictionary's rows */
  VELTNDArrayDescriptor indices;                 /* a vector of one integer */
  uint64_t indices_stride;
  VELTNDArrayDescriptor values;
  uint64_t values_stride;
} sparse_tensor;

/* The dictionary is fp32; the optimizer one of the first six of VELTOptimizerStep, with the fields of that function. */
VELT_API VELTFilter VELTFilterCreateLayerSparseEmbedding(const embedding_layer_parameters* layer,
                                                         uint32_t optimizer_function, const void* optimizer_fields,
                                                         const sparse_embedding_filter_parameters* parameters);

/* The gradient of the dictionary, with an entry for each different index; the caller has made room for as many as there
   are indices, and the call tells their number. With the data of `out_delta` as its values, and perhaps those of `in`
   as its indices, the gradient stays where it is, and entries that were added to others are marked. */
VELT_API int VELTSparseEmbeddingApplyBackward(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                              const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                              sparse_tensor* dictionary_delta);
/* One step on the rows of a gradient. New fields hold from this step on; null leaves them as they are. */
VELT_API int VELTSparseEmbeddingOptimizerStep(VELTFilter filter, const sparse_tensor* dictionary_delta,
                                              const void* new_optimizer_fields);

/* What a layer has learned beside its dictionary: accumulators, the number of steps, and the changes of the optimizer's
   fields, each with the number of steps before it. What is handed out is the layer's own memory, good until the layer
   is trained. Indices without data stand for all rows in their order.
   Rows take the steps that they have missed in this call: save the dictionary after it, not before. With
   `skip_lazy_updates` they don't, and a layer that goes on from there knows nothing of these steps. */
VELT_API int VELTSparseGetRepresentation(VELTFilter filter, uint64_t num_accumulators, sparse_tensor* accumulators,
                                         uint64_t* time_step, uint64_t* num_opt_field_changes,
                                         const uint64_t** opt_field_changes_indices, const void** opt_field_changes);
VELT_API int VELTSparseSetRepresentation(VELTFilter filter, uint64_t num_accumulators, const sparse_tensor* values,
                                         uint64_t time_step, uint64_t num_opt_field_changes,
                                         const uint64_t* opt_field_changes_indices, const void* opt_field_changes);

/* Brings all rows up to date, and writes the accumulators of all rows unless there are 0 of them, to train on with
   VELTOptimizerStep. With the layer's own dictionary the layer has done its work, and can only be destroyed; any other
   one of its sizes receives a copy. */
VELT_API int VELTSparseEmbeddingGetDense(VELTFilter filter, const VELTNDArrayDescriptor* dictionary,
                                         uint64_t num_accumulators, const VELTNDArrayDescriptor** accumulators);

#ifdef __cplusplus
}
#endif
#endif
