/* Tensors resized, cropped and sampled at any place. The layers are not built yet: every function refuses, and the
   records get their fields with them. */
#ifndef VELT_SAMPLING_H
#define VELT_SAMPLING_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct resize_layer_parameters resize_layer_parameters;
typedef struct crop_resize_parameters crop_resize_parameters;
typedef struct affine_grid_sample_parameters affine_grid_sample_parameters;

VELT_API VELTFilter VELTFilterCreateLayerResize(const resize_layer_parameters* layer,
                                                const filter_parameters* parameters);

VELT_API int VELTCropResize(const crop_resize_parameters* crop, const VELTNDArrayDescriptor* in,
                            const VELTNDArrayDescriptor* regions, const VELTNDArrayDescriptor* out);
VELT_API int VELTCropResizeBackward(const crop_resize_parameters* crop, const VELTNDArrayDescriptor* in_delta,
                                    const VELTNDArrayDescriptor* regions, const VELTNDArrayDescriptor* out_delta);
VELT_API int VELTAffineGridSample(const affine_grid_sample_parameters* sampling, const VELTNDArrayDescriptor* in,
                                  const VELTNDArrayDescriptor* transform, const VELTNDArrayDescriptor* out,
                                  const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
