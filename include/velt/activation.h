/* Activation layers: y = f(x), for tensors of the same shape. */
#ifndef VELT_ACTIVATION_H
#define VELT_ACTIVATION_H

#include <velt/fully_connected.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct {
  VELTNDArrayDescriptor input_desc; /* only VELTDirectApplyActivationBatch uses the data pointers */
  VELTNDArrayDescriptor output_desc;
  VELTActivation activation;
  uint64_t axis_mask; /* for softmax and log-softmax: if bit k is set, they normalize over the dimension of size[k]. 0:
                         over the channels of an image, or size[0] of other layouts */
} activation_layer_parameters;

/* Creates an activation layer. In forward calls, `out` may alias `in` (in-place operation) if both have the same
   strides and the elements of the output are no wider. In backward calls, `in_delta` may alias `out_delta` if both have
   the same strides and element size.
   VELTGetPointer returns alpha and beta, which the caller may change between calls.
   VELTActivationFunctionPReLUPerChannel has one alpha per channel. For this function and
   VELTActivationFunctionLeakyReLU, backward calls write the gradient of alpha to `weights_delta`. */
VELT_API VELTFilter VELTFilterCreateLayerActivation(const activation_layer_parameters* layer,
                                                    const filter_parameters* parameters);
/* Applies the activation without creating a layer: reads input_desc.data and writes output_desc.data. Strides count
   elements from one batch item to the next. Returns 0 on success. */
VELT_API int VELTDirectApplyActivationBatch(const activation_layer_parameters* layer,
                                            const filter_parameters* parameters, size_t batch_size, size_t in_stride,
                                            size_t out_stride);

/* Legacy interface, kept for existing programs. New ones use VELTFilterCreateLayerActivation. */
VELT_API VELTFilter VELTFilterCreateVectorActivationLayer(const vector_descriptor* in, const vector_descriptor* out,
                                                          const VELTActivation* activation,
                                                          const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
