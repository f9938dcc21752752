/* Activation functions as a layer. The layers are not built yet: every function refuses, and the records get their
   fields with them. */
#ifndef VELT_ACTIVATION_H
#define VELT_ACTIVATION_H

#include <velt/fully_connected.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct activation_layer_parameters activation_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerActivation(const activation_layer_parameters* layer,
                                                    const filter_parameters* parameters);
/* Once, without a filter, on the data of the layer's descriptors. */
VELT_API int VELTDirectApplyActivationBatch(const activation_layer_parameters* layer,
                                            const filter_parameters* parameters, size_t batch_size, size_t in_stride,
                                            size_t out_stride);

/* The first generation of the interface. */
VELT_API VELTFilter VELTFilterCreateVectorActivationLayer(const vector_descriptor* in, const vector_descriptor* out,
                                                          const VELTActivation* activation,
                                                          const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
