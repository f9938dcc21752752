/* Layers with sparse weights. The layers are not built yet: every function refuses, and the records get their fields
   with them. */
#ifndef VELT_SPARSE_H
#define VELT_SPARSE_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct sparse_fully_connected_layer_parameters sparse_fully_connected_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerSparseFullyConnected(const sparse_fully_connected_layer_parameters* layer,
                                                              const filter_parameters* parameters);

/* Describes sparse weights made from dense ones, or from their non-zero values with places or with columns and row
   starts. Without data in `out` the memory is allocated. */
VELT_API int VELTNDArrayFullyConnectedSparsify(const VELTNDArrayDescriptor* in, VELTNDArrayDescriptor* out,
                                               const void* sparsity_options, uint64_t batch_size, void* workspace,
                                               uint64_t workspace_size, const filter_parameters* parameters);
VELT_API int VELTNDArrayFullyConnectedSparsifySparseCOO(const VELTNDArrayDescriptor* shape,
                                                        const VELTNDArrayDescriptor* indices,
                                                        const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out,
                                                        const void* sparsity_options, uint64_t batch_size,
                                                        void* workspace, uint64_t workspace_size,
                                                        const filter_parameters* parameters);
VELT_API int VELTNDArrayFullyConnectedSparsifySparseCSR(const VELTNDArrayDescriptor* shape,
                                                        const VELTNDArrayDescriptor* column_indices,
                                                        const VELTNDArrayDescriptor* row_starts,
                                                        const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out,
                                                        const void* sparsity_options, uint64_t batch_size,
                                                        void* workspace, uint64_t workspace_size,
                                                        const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
