/* Finds the k nearest neighbours of each sample among all loaded samples, including itself. For a few vectors only,
   velt/similarity.h is much faster. */
#ifndef VELT_NEAREST_NEIGHBORS_H
#define VELT_NEAREST_NEIGHBORS_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct nearest_neighbors* VELTNearestNeighbors;

/* Creates an object for up to `capacity` samples of `feature_count` features, fp32 or fp16. Returns null on failure.
   `thread_count` in `parameters` has no effect: all calls run on the calling thread. */
VELT_API VELTNearestNeighbors VELTCreateNearestNeighbors(uint32_t capacity, uint32_t feature_count, uint32_t k,
                                                         VELTDataType data_type, const filter_parameters* parameters);
/* Appends copies of `count` contiguous samples. Returns 0, or -1 without adding any if they exceed the capacity. */
VELT_API int VELTNearestNeighborsLoad(VELTNearestNeighbors object, uint32_t count, const void* data);
/* Writes the k nearest neighbours of the sample at `sample_index`, or those of all samples if it is negative: for each
   sample, k indices and k Euclidean distances, which have the type of the samples. They are sorted by distance, and at
   equal distances by index. If there are fewer than k neighbours, the rest has index -1 and infinite distance.
   `indices` or `distances` may be null. Don't call functions on the same object from several threads at a time.
   The first call after VELTNearestNeighborsLoad compares the new samples with all others, even if you ask for a single
   one. With 200,000 samples of 128 features, this takes a minute or two. */
VELT_API int VELTNearestNeighborsGetInfo(VELTNearestNeighbors object, int32_t sample_index, int32_t* indices,
                                         void* distances);
VELT_API void VELTDestroyNearestNeighbors(VELTNearestNeighbors object);

#ifdef __cplusplus
}
#endif
#endif
