/* Matrix products. */
#ifndef VELT_MATMUL_H
#define VELT_MATMUL_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Matrix-vector products of processors that this library does not serve. y is the last pointer: n floats in a
   buffer of `capacity` bytes, which must hold them rounded up to 256 bytes. Always -1, with a message that names
   the first fault, or says that the operation is not supported; y is never written. */
VELT_API int VELTSGemvDiscontiguousDWS(size_t n, size_t reserved, const void* a, const void* x, void* y,
                                       size_t capacity);
VELT_API int VELTSGemvDWS(size_t n, size_t reserved, const void* a, size_t reserved_too, const void* x, void* y,
                          size_t capacity);

#ifdef __cplusplus
}
#endif
#endif
