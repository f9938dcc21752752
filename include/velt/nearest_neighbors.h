/* Nearest neighbours among samples that are loaded first. The layers are not built yet: every function refuses, and
   the records get their fields with them. */
#ifndef VELT_NEAREST_NEIGHBORS_H
#define VELT_NEAREST_NEIGHBORS_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct nearest_neighbors* VELTNearestNeighbors;
VELT_API VELTNearestNeighbors VELTCreateNearestNeighbors(uint32_t capacity, uint32_t feature_count, uint32_t k,
                                                         VELTDataType data_type, const filter_parameters* parameters);
VELT_API int VELTNearestNeighborsLoad(VELTNearestNeighbors object, uint32_t count, const void* data);
VELT_API int VELTNearestNeighborsGetInfo(VELTNearestNeighbors object, int32_t sample_index, int32_t* indices,
                                         void* distances);
VELT_API void VELTDestroyNearestNeighbors(VELTNearestNeighbors object);

#ifdef __cplusplus
}
#endif
#endif
