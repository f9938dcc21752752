/* Tensors permuted, padded, repeated, gathered and scattered. Only permutations are built yet: all other functions
   refuse, and their records get their fields with them. */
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

typedef struct padding_layer_parameters padding_layer_parameters;
VELT_API VELTFilter VELTFilterCreateLayerPadding(const padding_layer_parameters* layer,
                                                 const filter_parameters* parameters);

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
VELT_API int VELTGather(size_t axis, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                        const VELTNDArrayDescriptor* out, const filter_parameters* parameters);
VELT_API int VELTScatter(size_t axis, VELTScatterMode mode, const VELTNDArrayDescriptor* in,
                         const VELTNDArrayDescriptor* indices, const VELTNDArrayDescriptor* out,
                         const filter_parameters* parameters);
VELT_API int VELTGatherND(const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                          const VELTNDArrayDescriptor* out, const filter_parameters* parameters);
VELT_API int VELTScatterND(VELTScatterMode mode, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                           const VELTNDArrayDescriptor* out, const filter_parameters* parameters);

typedef uint32_t VELTShuffleType;
VELT_API int VELTShuffle(VELTShuffleType type, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out,
                         const filter_parameters* parameters);

/* Keeps a band around the diagonal of every matrix; a negative count keeps that whole side. */
VELT_API int VELTBandPart(int lower, int upper, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out,
                          const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
