/* Sparse weights. If most weights are zero, layers that store only the non-zero ones need less memory, and can be
   faster (see `VELT_pruned` in docs/recipes.md). For a layer whose inputs are 0, except for a few that are 1, add up
   rows of an embedding table instead (see velt/embedding.h). */
#ifndef VELT_SPARSE_H
#define VELT_SPARSE_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Flag of filter_parameters: 16-bit elements are accumulated in 16 bits, and sparse fp16 weights stay fp16. */
enum { VELTFlagsNarrowSums = 0x300000 };

/* A block-sparse matrix, which stores only blocks with non-zero elements. All blocks have 4 x 4 or all have 16 x 1 fp16
   elements. As in the CSR format, row i of blocks consists of the blocks row_offsets[i] to row_offsets[i + 1] - 1, and
   block k is in column column_indices[k] of blocks. */
typedef struct block_sparse_matrix {
  VELTDataLayout layout;                   /* VELTDataLayoutBlockSparseMatrix */
  uint32_t rows, columns;                  /* outputs and inputs of the layer */
  uint32_t block_rows, block_cols;
  const uint32_t* row_offsets;             /* one entry more than rows of blocks */
  const uint16_t* column_indices;
  const void* data;                        /* the blocks, one after another, each in row-major order */
  VELTDataType data_type;                  /* VELTDataTypeFloat16 */
  uint32_t reserved[7];
} block_sparse_matrix;

/* A fully connected layer with block-sparse weights. Input vectors are fp16, output vectors fp16 or fp32. */
typedef struct sparse_fully_connected_layer_parameters {
  VELTNDArrayDescriptor i_desc;
  block_sparse_matrix weights;             /* owned by the caller, like the bias; must stay valid as long as the
                                              layer */
  VELTNDArrayDescriptor o_desc;
  VELTNDArrayDescriptor bias;              /* one value per output; null data: no bias */
  VELTActivation activation;
} sparse_fully_connected_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerSparseFullyConnected(const sparse_fully_connected_layer_parameters* layer,
                                                              const filter_parameters* parameters);

/* Hints for the encoding of sparse weights. */
typedef struct {
  uint64_t flags;               /* bit 0: a convolution must also support other image sizes */
  uint64_t reserved;
  uint32_t structure;           /* 2: the weights of a fully connected layer were pruned in blocks of 4 x 4 */
  uint32_t target;
} sparsity_options;

/* Encode the weights of a fully connected layer into a sparse block. `out` then describes this block, and can replace
   w_desc in fully_connected_layer_parameters. The block must stay valid until the layer is created, or as long as the
   layer with VELTFlagsUseClientPtr.
   If out->data is null, the block is allocated with parameters->allocate or posix_memalign, and the caller frees it.
   Otherwise it is written to out->data, which must be large enough. out->stride[0] receives the size of the block in
   bytes. It can exceed that of the dense weights, especially for weights of 8 or 16 bits.
   VELTNDArrayFullyConnectedSparsify takes dense weights, the COO and CSR functions take non-zero `values`. COO
   `indices` are a pair (input, output) for each value, or (output, input) if `shape` is column-major. CSR has the
   column of each value and the end of each row; the first entry of `row_starts` is ignored. `options`, `workspace` and
   `parameters` may be null. fp16 weights become fp32, unless `parameters` has VELTFlagsNarrowSums. `batch_size` is the
   usual number of rows per call of the layer.
   Return 0, or -1 if the weights aren't sparse enough or after an error, which is logged. */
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
