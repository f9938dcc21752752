/* Recurrent networks. The layers are not built yet: every function refuses, and the records get their fields with
   them. */
#ifndef VELT_RECURRENT_H
#define VELT_RECURRENT_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct lstm_layer_parameters lstm_layer_parameters;

/* A forward call may fill a cache that the backward call reads; the capacity is in bytes. */
VELT_API size_t VELTComputeLSTMTrainingCacheCapacity(const lstm_layer_parameters* layer);
VELT_API int VELTDirectApplyLSTMBatchTrainingCaching(const lstm_layer_parameters* layer,
                                                     const filter_parameters* parameters, void* training_cache,
                                                     size_t capacity);
VELT_API int VELTDirectApplyLSTMBatchBackward(const lstm_layer_parameters* layer,
                                              const lstm_layer_parameters* layer_delta,
                                              const filter_parameters* parameters, void* training_cache,
                                              size_t capacity);

#ifdef __cplusplus
}
#endif
#endif
