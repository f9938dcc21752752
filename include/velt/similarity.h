/* How alike the vectors of two sets are. */
#ifndef VELT_SIMILARITY_H
#define VELT_SIMILARITY_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef int32_t VELTSimilarityFunction;
enum {
  VELTSimilarityFunctionDotProduct = 0,
  VELTSimilarityFunctionCosine = 1,              /* NaN beside a vector of zeros */
  VELTSimilarityFunctionEuclideanDistance = 2
};

/* similarities[i * y_count + j] compares vector i of x with vector j of y; vectors are dense, one behind the other, and
   of fp32, other types are refused.

   The caller brings the workspace. With `workspace_size` the call only stores the size in bytes that it needs, and reads
   none of the data. 0 for success. */
VELT_API int VELTComputeSimilarities(uint64_t x_count, uint64_t y_count, uint64_t vector_length, const void* x_data,
                                     const void* y_data, void* similarities, VELTSimilarityFunction similarity_function,
                                     VELTDataType data_type, uint64_t* workspace_size, void* workspace);

#ifdef __cplusplus
}
#endif
#endif
