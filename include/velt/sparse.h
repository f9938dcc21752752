/* Layers with sparse weights. Those of fully connected layers are not built yet: their functions refuse. */
#ifndef VELT_SPARSE_H
#define VELT_SPARSE_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A matrix of fp16 blocks, most of which are missing. Blocks have 4 x 4 elements or 16 x 1. Row i of blocks holds the
   blocks row_offsets[i] to row_offsets[i + 1] - 1, and block k stands in column column_indices[k] of blocks. */
typedef struct block_sparse_matrix {
  VELTDataLayout layout;                   /* VELTDataLayoutBlockSparseMatrix */
  uint32_t rows, columns;                  /* outputs and inputs of the layer */
  uint32_t block_rows, block_cols;
  const uint32_t* row_offsets;             /* one more than there are rows of blocks */
  const uint16_t* column_indices;
  const void* data;                        /* block after block, each row by row */
  VELTDataType data_type;                  /* VELTDataTypeFloat16 */
  uint32_t reserved[7];
} block_sparse_matrix;

/* Vectors: fp16 inputs, and fp16 or fp32 outputs. */
typedef struct sparse_fully_connected_layer_parameters {
  VELTNDArrayDescriptor i_desc;
  block_sparse_matrix weights;             /* its arrays stay with the caller, who keeps them as long as the layer */
  VELTNDArrayDescriptor o_desc;
  VELTNDArrayDescriptor bias;              /* one value per output; no data: no bias */
  VELTActivation activation;
} sparse_fully_connected_layer_parameters;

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
