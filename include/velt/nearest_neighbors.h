/* The nearest neighbours of every sample among all that were loaded, itself included. */
#ifndef VELT_NEAREST_NEIGHBORS_H
#define VELT_NEAREST_NEIGHBORS_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct nearest_neighbors* VELTNearestNeighbors;

/* Holds up to `capacity` samples of fp32 or fp16 features, and lists the k nearest of each. */
VELT_API VELTNearestNeighbors VELTCreateNearestNeighbors(uint32_t capacity, uint32_t feature_count, uint32_t k,
                                                         VELTDataType data_type, const filter_parameters* parameters);
/* Adds samples, the features of one after the other. -1, with nothing added, beyond the capacity. */
VELT_API int VELTNearestNeighborsLoad(VELTNearestNeighbors object, uint32_t count, const void* data);
/* The list of a sample, or with a negative index the lists of all: k indices and Euclidean distances each, the nearest
   first and among equals the one that was loaded first. Lists end with index -1 at an infinite distance. Either result
   may be NULL. Calls on one object must not overlap. */
VELT_API int VELTNearestNeighborsGetInfo(VELTNearestNeighbors object, int32_t sample_index, int32_t* indices,
                                         void* distances);
VELT_API void VELTDestroyNearestNeighbors(VELTNearestNeighbors object);

#ifdef __cplusplus
}
#endif
#endif
