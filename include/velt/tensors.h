/* Permuting, padding, tiling, gathering, scattering and shuffling tensors. */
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
/* Computes `in_delta`, the gradient of the input, from `out_delta`, the gradient of the output. */
VELT_API int VELTPermuteFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size,
                                                 const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                                 const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

/* Content of the border. For a row a b c with two elements on either side: x x a b c x x with a constant x; c b a b c b
   a if reflected; b a a b c c b if symmetric. */
typedef uint32_t VELTPaddingMode;
enum { VELTPaddingModeConstant = 0, VELTPaddingModeReflect = 1, VELTPaddingModeSymmetric = 2 };

/* Supported are LastMajor layouts, vectors, images, VELTDataLayoutColumnMajorMatrix and
   VELTDataLayoutConvolutionWeightsOIHW, of up to 4 dimensions. Backward calls compute the gradient of the input. */
typedef struct {
  VELTNDArrayDescriptor i_desc;
  VELTNDArrayDescriptor o_desc;
  uint64_t padding_size[8][2]; /* elements added before and after each dimension */
  VELTPaddingMode padding_mode;
  uint32_t padding_value;      /* bit pattern of the element that fills a constant border */
} padding_layer_parameters;
VELT_API VELTFilter VELTFilterCreateLayerPadding(const padding_layer_parameters* layer,
                                                 const filter_parameters* parameters);

/* VELTTile repeats the input until it fills the output. VELTTileBackward sums the gradients of all copies of an
   element. Return 0 on success. */
VELT_API int VELTTile(const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out,
                      const filter_parameters* parameters);
VELT_API int VELTTileBackward(const VELTNDArrayDescriptor* in_delta, const VELTNDArrayDescriptor* out_delta);

typedef uint32_t VELTScatterMode;
enum {
  VELTScatterModeAdd = 6,
  VELTScatterModeSub = 7,
  VELTScatterModeMul = 8,
  VELTScatterModeDiv = 9,
  VELTScatterModeMax = 10,
  VELTScatterModeMin = 11,
  VELTScatterModeUpdate = 15
};
/* VELTGather copies the slices of `in` at `indices` along `axis` to `out`. VELTScatter writes the slices of `in` to
   `out` at `indices`, or adds them. If `indices` has the shape of `out` (gather) or `in` (scatter), each index selects
   one element instead of a slice. `axis` k is the dimension of size[k], but in a VELTDataLayoutRowMajorMatrix, axis 0
   is that of size[1], and axis 1 that of size[0]. In the ND functions, the last dimension of `indices` holds tuples:
   element i of a tuple is an index into dimension i.
   There are no backward calls. The gradient of a gather is a scatter that adds to zeros, and that of an adding scatter
   is a gather.
   Integers are converted by data_scale and data_bias. Exception: with a vector of indices or with tuples, integers that
   are overwritten receive unscaled values: integers as they are, and floating-point values truncated.
   Return 0 on success, -1001 for a mode other than add and update, -1002 to -1004 for tensors, shapes or types that
   don't match, and -1005 for an index out of range; some elements may then have been written already. */
VELT_API int VELTGather(size_t axis, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                        const VELTNDArrayDescriptor* out, const filter_parameters* parameters);
VELT_API int VELTScatter(size_t axis, VELTScatterMode mode, const VELTNDArrayDescriptor* in,
                         const VELTNDArrayDescriptor* indices, const VELTNDArrayDescriptor* out,
                         const filter_parameters* parameters);
VELT_API int VELTGatherND(const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                          const VELTNDArrayDescriptor* out, const filter_parameters* parameters);
VELT_API int VELTScatterND(VELTScatterMode mode, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                           const VELTNDArrayDescriptor* out, const filter_parameters* parameters);

/* PixelShuffle and DepthToSpace move channels into blocks of pixels, PixelUnshuffle and SpaceToDepth do the reverse.
   PixelShuffle and PixelUnshuffle order channels as (c, y, x), DepthToSpace and SpaceToDepth as (y, x, c). Layouts are
   FirstMajor of 3 to 5 dimensions or LastMajor of 4 or 5, not images; size[] must be 0 beyond the rank. */
typedef uint32_t VELTShuffleType;
enum {
  VELTShuffleTypePixelShuffle = 0,
  VELTShuffleTypePixelUnshuffle = 1,
  VELTShuffleTypeDepthToSpace = 2,
  VELTShuffleTypeSpaceToDepth = 3
};
VELT_API int VELTShuffle(VELTShuffleType type, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out,
                         const filter_parameters* parameters);

/* Copies the diagonal of every matrix with `lower` subdiagonals and `upper` superdiagonals, and sets all other elements
   to 0. A negative count keeps all of them. `out` may alias `in`. Returns 0 on success. */
VELT_API int VELTBandPart(int lower, int upper, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out,
                          const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
