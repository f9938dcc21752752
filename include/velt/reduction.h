/* Reductions, and the largest elements. The layers are not built yet: every function refuses, and the records get
   their fields with them. */
#ifndef VELT_REDUCTION_H
#define VELT_REDUCTION_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct reduction_layer_parameters reduction_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerReduction(const reduction_layer_parameters* layer,
                                                   const filter_parameters* parameters);
/* Once, without a filter, on the data of the layer's descriptors. */
VELT_API int VELTDirectApplyReduction(const reduction_layer_parameters* layer, const filter_parameters* parameters);

/* The K largest elements along an axis, and where they were unless `best_indices` is null. */
VELT_API int VELTDirectApplyTopK(size_t K, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                                 size_t input_batch_stride, const VELTNDArrayDescriptor* best_values,
                                 size_t best_values_batch_stride, const VELTNDArrayDescriptor* best_indices,
                                 size_t best_indices_batch_stride, const filter_parameters* parameters);
/* Whether each of some places holds one of the K largest elements. */
VELT_API int VELTDirectApplyInTopK(size_t K, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                                   size_t input_batch_stride, const VELTNDArrayDescriptor* test_indices,
                                   size_t test_indices_batch_stride, const VELTNDArrayDescriptor* output,
                                   size_t output_batch_stride);

#ifdef __cplusplus
}
#endif
#endif
