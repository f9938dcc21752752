/* Tensors permuted, padded, repeated, gathered and scattered. */
#ifndef VELT_TENSORS_H
#define VELT_TENSORS_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Dimension i of the output is dimension permutation[i] of the input. */
typedef struct {
  VELTNDArrayDescriptor i_desc;
  VELTNDArrayDescriptor o_desc;
  uint64_t permutation[8];
} permute_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerPermute(const permute_layer_parameters* layer,
                                                 const filter_parameters* parameters);
/* The gradient of the input, from that of the output. */
VELT_API int VELTPermuteFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size,
                                                 const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                                 const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

/* What a border holds, for a row a b c with two elements on either side: a constant; c b a b c b a; b a a b c c b. */
typedef uint32_t VELTPaddingMode;
enum { VELTPaddingModeConstant, VELTPaddingModeReflect, VELTPaddingModeSymmetric };

/* For vectors, images, column-major matrices, weights OIHW and last-major tensors, of up to 4 dimensions. */
typedef struct {
  VELTNDArrayDescriptor i_desc;
  VELTNDArrayDescriptor o_desc;
  uint64_t padding_size[8][2]; /* before and after each dimension */
  VELTPaddingMode padding_mode;
  uint32_t padding_value;      /* the bits of an element */
} padding_layer_parameters;
VELT_API VELTFilter VELTFilterCreateLayerPadding(const padding_layer_parameters* layer,
                                                 const filter_parameters* parameters);

/* Repeats the input until it fills the output. The gradient of an element is the sum of its copies' ones. */
VELT_API int VELTTile(const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out,
                      const filter_parameters* parameters);
VELT_API int VELTTileBackward(const VELTNDArrayDescriptor* in_delta, const VELTNDArrayDescriptor* out_delta);

typedef uint32_t VELTScatterMode;
enum {
  VELTScatterModeAdd = 6,
  VELTScatterModeSub,
  VELTScatterModeMul,
  VELTScatterModeDiv,
  VELTScatterModeMax,
  VELTScatterModeMin,
  VELTScatterModeUpdate = 15
};
/* Indices name places along the axis of the tensor that is read from (gather) or written to (scatter): whole slices, or
   single elements when there is an index for each. The ND functions take tuples, in the last dimension of the indices.
   Integers stand for what their data_scale and data_bias say; those that a vector of indices or tuples replace are plain
   numbers.
   0; -1001 for a mode other than add and update, -1002 to -1004 for tensors, shapes and types that don't fit, -1005 for
   an index outside, when others may have been served. Axis 0 of a VELTDataLayoutRowMajorMatrix counts its rows. */
VELT_API int VELTGather(size_t axis, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                        const VELTNDArrayDescriptor* out, const filter_parameters* parameters);
VELT_API int VELTScatter(size_t axis, VELTScatterMode mode, const VELTNDArrayDescriptor* in,
                         const VELTNDArrayDescriptor* indices, const VELTNDArrayDescriptor* out,
                         const filter_parameters* parameters);
VELT_API int VELTGatherND(const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                          const VELTNDArrayDescriptor* out, const filter_parameters* parameters);
VELT_API int VELTScatterND(VELTScatterMode mode, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                           const VELTNDArrayDescriptor* out, const filter_parameters* parameters);

/* Channels become blocks of pixels, in the order (c, y, x) or (y, x, c), and back. For first-major tensors of 3 to 5
   dimensions and last-major ones of 4 or 5, not for VELTDataLayoutImageCHW; sizes from the rank on must be 0. */
typedef uint32_t VELTShuffleType;
enum {
  VELTShuffleTypePixelShuffle,
  VELTShuffleTypePixelUnshuffle,
  VELTShuffleTypeDepthToSpace,
  VELTShuffleTypeSpaceToDepth
};
VELT_API int VELTShuffle(VELTShuffleType type, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out,
                         const filter_parameters* parameters);

/* Keeps a band around the diagonal of every matrix; a negative count keeps that whole side. `out` may be `in`. */
VELT_API int VELTBandPart(int lower, int upper, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out,
                          const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
