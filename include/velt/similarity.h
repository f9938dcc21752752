/* Pairwise similarities between two sets of vectors. */
#ifndef VELT_SIMILARITY_H
#define VELT_SIMILARITY_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef int32_t VELTSimilarityFunction;
enum {
  VELTSimilarityFunctionDotProduct = 0,
  VELTSimilarityFunctionCosine = 1,              /* NaN if one of the vectors is zero */
  VELTSimilarityFunctionEuclideanDistance = 2
};

/* Writes the similarity of vector i of `x_data` and vector j of `y_data` to similarities[i * y_count + j]. `x_data` and
   `y_data` are contiguous rows of vector_length fp32 elements; other types are an error.
   To find the most similar vectors, pass the results to VELTDirectApplyTopK (velt/reduction.h). It returns the largest
   values, so change the sign of distances before. If you search the same vectors often, normalize them once and use dot
   products instead of cosines: for a single x, this takes half the time.

   The caller provides `workspace`. To get its size in bytes, pass a pointer as `workspace_size`: the call then only
   writes the size there, and reads no data. To compute, pass null as `workspace_size`. Returns 0 on success. */
VELT_API int VELTComputeSimilarities(uint64_t x_count, uint64_t y_count, uint64_t vector_length, const void* x_data,
                                     const void* y_data, void* similarities, VELTSimilarityFunction similarity_function,
                                     VELTDataType data_type, uint64_t* workspace_size, void* workspace);

#ifdef __cplusplus
}
#endif
#endif
