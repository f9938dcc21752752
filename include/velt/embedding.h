/* Embeddings, dense and sparse. The layers are not built yet: every function refuses, and the records get their
   fields with them. */
#ifndef VELT_EMBEDDING_H
#define VELT_EMBEDDING_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct embedding_layer_parameters embedding_layer_parameters;
typedef struct sparse_embedding_filter_parameters sparse_embedding_filter_parameters;
typedef struct sparse_tensor sparse_tensor;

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
