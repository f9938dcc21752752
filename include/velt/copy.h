/* Copies between tensors of any layout and strides. */
#ifndef VELT_COPY_H
#define VELT_COPY_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Copies every element of `src` to the same place in `dest`, converted to its data type. A dimension of size 1 in `src`
   is repeated; one of size 1 in `dest` receives the sum along the longer dimension of `src`. `parameters` may be null.
   fp32, fp16, bf16 and int32 become each other, integers wider ones of their sign, and every type of whole bytes fp32,
   which also becomes bool; other pairs don't fit. Integers keep their data_scale and data_bias in fp32, and are plain
   numbers in all others. Elements can't change their places within the same memory.
   0; -1 for null or different numbers of dimensions, -2 when the tensors do not fit, -3 without data. */
VELT_API int VELTCopy(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
                      const filter_parameters* parameters);

/* The same with two dimensions exchanged: dimension `axis0` of `dest` receives `axis1` of `src`, and the other way
   round. -1 also for an axis that the tensors do not have. */
VELT_API int VELTTranspose(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, size_t axis0,
                           size_t axis1, const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
