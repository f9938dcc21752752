/* Copies between tensors of any layout and strides. */
#ifndef VELT_COPY_H
#define VELT_COPY_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Copies each element of `src` to the same index of `dest`, and converts it to the type of `dest`. Dimensions of size 1
   in `src` are broadcast. Along dimensions of size 1 in `dest`, the elements of `src` are summed. `parameters` may be
   null. `dest` may alias `src` only if every element keeps its address.
   To convert the interleaved pixels of a photo to planes, or planes to pixels, describe the pixels as a
   VELTDataLayoutImageCHW with the strides {3, 3 * width, 1}. VELTDirectApplyQuantizer does the same, and rounds floats
   to bytes.
   Conversions exist between fp32, fp16, bf16 and int32, from integers to wider integers of the same signedness, from
   all types of whole bytes to fp32, and from fp32 to boolean. Integers become fp32 by their data_scale and data_bias,
   which all other conversions ignore.
   Returns 0 on success, -1 for a null descriptor or different ranks, -2 if sizes or types don't match, -3 for null
   data. */
VELT_API int VELTCopy(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
                      const filter_parameters* parameters);

/* Copies like VELTCopy, and exchanges two dimensions: `axis0` of `dest` receives `axis1` of `src`, and vice versa.
   Returns the same values as VELTCopy, and -1 for an axis that the tensors don't have. */
VELT_API int VELTTranspose(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, size_t axis0,
                           size_t axis1, const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
