/* Embeddings. The sparse ones are not built yet: their functions refuse, and their records get their fields with
   them. */
#ifndef VELT_EMBEDDING_H
#define VELT_EMBEDDING_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { VELTEmbeddingFlagScaleByFrequency = 1 };  /* an item's gradient is the mean over its occurrences, not the sum */

/* The last dimension of the dictionary counts its items; the output has the dimensions of an item, then those of the
   indices, which are integers. A negative index counts from the end. */
typedef struct embedding_layer_parameters {
  uint32_t flags;
  VELTNDArrayDescriptor i_desc, o_desc;
  VELTNDArrayDescriptor dictionary; /* its data stay with the caller, who keeps them as long as the layer lives */
  int64_t padding_index;                   /* gives zeros and gets no gradient */
  float max_item_norm; /* longer items are shortened, in the dictionary too; 0: as long as they are */
  float norm_power;                        /* 0 means 2; infinity: the largest element */
} embedding_layer_parameters;
typedef struct sparse_embedding_filter_parameters sparse_embedding_filter_parameters;
typedef struct sparse_tensor sparse_tensor;

/* VELTFilterApplyBatch answers -1005 for an index outside the dictionary. */
VELT_API VELTFilter VELTFilterCreateLayerEmbedding(const embedding_layer_parameters* layer,
                                                   const filter_parameters* parameters);

/* A dictionary whose rows are made when they are first needed, with the optimizer that trains them. */
VELT_API VELTFilter VELTFilterCreateLayerSparseEmbedding(const embedding_layer_parameters* layer,
                                                         uint32_t optimizer_function, const void* optimizer_fields,
                                                         const sparse_embedding_filter_parameters* parameters);
VELT_API int VELTSparseEmbeddingApplyBackward(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                              const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                              sparse_tensor* dictionary_delta);
VELT_API int VELTSparseEmbeddingOptimizerStep(VELTFilter filter, const sparse_tensor* dictionary_delta,
                                              const void* new_optimizer_fields);
VELT_API int VELTSparseEmbeddingGetDense(VELTFilter filter, const VELTNDArrayDescriptor* dictionary,
                                         uint64_t num_accumulators, const VELTNDArrayDescriptor** accumulators);
VELT_API int VELTSparseGetRepresentation(VELTFilter filter, uint64_t num_accumulators, sparse_tensor* accumulators,
                                         uint64_t* time_step, uint64_t* num_opt_field_changes,
                                         const uint64_t** opt_field_changes_indices, const void** opt_field_changes);
VELT_API int VELTSparseSetRepresentation(VELTFilter filter, uint64_t num_accumulators, const sparse_tensor* values,
                                         uint64_t time_step, uint64_t num_opt_field_changes,
                                         const uint64_t* opt_field_changes_indices, const void* opt_field_changes);

#ifdef __cplusplus
}
#endif
#endif
