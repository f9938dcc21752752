/* Tensors resized, cropped and sampled at any place. */
#ifndef VELT_SAMPLING_H
#define VELT_SAMPLING_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Every dimension whose sizes differ is resized: all of them grow or, in tensors of one or two dimensions, all shrink.
   Linear interpolation takes two at the most. Elements are fp32 or fp16. */
typedef struct resize_layer_parameters {
  int32_t method;                          /* 0: the nearest element, 1: linear interpolation */
  VELTNDArrayDescriptor i_desc, o_desc;    /* their data is not used */
  uint8_t align_corners;                   /* 1: linear interpolation keeps the first and last elements in place */
} resize_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerResize(const resize_layer_parameters* layer,
                                                const filter_parameters* parameters);

typedef struct crop_resize_parameters {
  uint8_t normalized_coordinates;          /* 1: boxes are given as parts of the image */
  float spatial_scale;                     /* multiplies all coordinates */
  float pad_value;                         /* for places outside the image */
  uint32_t sampling_mode;                  /* 0 default, 1 aligned, 2 unaligned, 3 strictly aligned, 4 offset corners;
                                              2 takes the whole image, whatever the box */
  uint32_t box_coordinate_mode;            /* 0: y1 x1 y2 x2, 2: centre y x, height, width; 1, 3: the same, x first */
  uint32_t method;                         /* 1: linear */
} crop_resize_parameters;

/* `in` [B, C, H, W], `regions` [N, 4] for boxes of every image, `out` [N, B, C, h, w]; or [N, 5], where the image's
   number comes first, and [N, 1, C, h, w]. All are fp32, fp16 or bf16. */
VELT_API int VELTCropResize(const crop_resize_parameters* crop, const VELTNDArrayDescriptor* in,
                            const VELTNDArrayDescriptor* regions, const VELTNDArrayDescriptor* out);
/* Adds to `in_delta` when its flags say so; else old values are lost. */
VELT_API int VELTCropResizeBackward(const crop_resize_parameters* crop, const VELTNDArrayDescriptor* in_delta,
                                    const VELTNDArrayDescriptor* regions, const VELTNDArrayDescriptor* out_delta);

typedef struct affine_grid_sample_parameters {
  int32_t grid_mode;                       /* 1: from -1 to 1, corners included */
  int32_t sample_mode;                     /* 1: linear, the border repeated */
} affine_grid_sample_parameters;

/* `in` [1, 1, H, W], `transform` [N, 6], `out` [N, 1, h, w], all packed fp32. */
VELT_API int VELTAffineGridSample(const affine_grid_sample_parameters* sampling, const VELTNDArrayDescriptor* in,
                                  const VELTNDArrayDescriptor* transform, const VELTNDArrayDescriptor* out,
                                  const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
