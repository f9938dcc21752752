/* Activation functions as a layer: y = f(x) for tensors of one shape. */
#ifndef VELT_ACTIVATION_H
#define VELT_ACTIVATION_H

#include <velt/fully_connected.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct {
  VELTNDArrayDescriptor input_desc; /* their data are used by VELTDirectApplyActivationBatch only */
  VELTNDArrayDescriptor output_desc;
  VELTActivation activation;
  uint64_t axis_mask; /* of softmax and log-softmax: bit k for dimension k. 0: the channels of an image, else the first
                         dimension */
} activation_layer_parameters;

/* The output may be the input if both have the same strides and its elements are no wider, and the gradient of the
   input that of the output if both lie alike.
   VELTGetPointer gives alpha and beta, which may be changed between calls; alpha of a leaky ReLU per channel has one
   element for each channel. The gradient of alpha, for both kinds of leaky ReLU, comes as `weights_delta`. */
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
