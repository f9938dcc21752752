/* Weights that are mostly zero. A layer runs faster, and needs less memory, with a block that holds the others. */
#ifndef VELT_SPARSE_H
#define VELT_SPARSE_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* In the flags of parameters: sums of 16-bit elements are kept in 16 bits, and so are sparse weights. */
enum { VELTFlagsNarrowSums = 0x300000 };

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
  block_sparse_matrix weights;             /* its arrays and the bias stay with the caller while the layer lives */
  VELTNDArrayDescriptor o_desc;
  VELTNDArrayDescriptor bias;              /* one value per output; no data: no bias */
  VELTActivation activation;
} sparse_fully_connected_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerSparseFullyConnected(const sparse_fully_connected_layer_parameters* layer,
                                                              const filter_parameters* parameters);

/* What is known of the weights. */
typedef struct {
  uint64_t flags;               /* bit 0: convolutions will meet images of other sizes */
  uint64_t reserved;
  uint32_t structure;           /* 2: the weights of fully connected layers were pruned in blocks of 4 by 4 */
  uint32_t target;
} sparsity_options;

/* Turn the weights of a fully connected layer into a block, which `out` describes afterwards: it can stand for the
   dense ones in fully_connected_layer_parameters, where it must lie until the layer is made. Without data in `out` the
   block is allocated with the functions of the parameters, or by posix_memalign; the caller frees it. Otherwise it is
   written there, and there must be room for it. A call without data tells its bytes in stride[0]; they may be more than
   the dense weights have, above all where those have 8 or 16 bits.
   Weights may be dense, or their non-zero values with pairs of places (input, output; the other way round for a
   column-major shape), or with places and the end of each row, behind a first entry that isn't read. Options, workspace
   and parameters may be null. With VELTFlagsNarrowSums in the parameters, fp16 weights stay so, else they become fp32.
   `batch_size` is the number of rows that the layer will mostly see. 0; -1 for weights that are not worth it, and, after
   a message, for failures. */
VELT_API int VELTNDArrayFullyConnectedSparsify(const VELTNDArrayDescriptor* in, VELTNDArrayDescriptor* out,
                                               const sparsity_options* options, uint64_t batch_size, void* workspace,
                                               uint64_t workspace_size, const filter_parameters* parameters);
VELT_API int VELTNDArrayFullyConnectedSparsifySparseCOO(const VELTNDArrayDescriptor* shape,
                                                        const VELTNDArrayDescriptor* indices,
                                                        const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out,
                                                        const sparsity_options* options, uint64_t batch_size,
                                                        void* workspace, uint64_t workspace_size,
                                                        const filter_parameters* parameters);
VELT_API int VELTNDArrayFullyConnectedSparsifySparseCSR(const VELTNDArrayDescriptor* shape,
                                                        const VELTNDArrayDescriptor* column_indices,
                                                        const VELTNDArrayDescriptor* row_starts,
                                                        const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out,
                                                        const sparsity_options* options, uint64_t batch_size,
                                                        void* workspace, uint64_t workspace_size,
                                                        const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
