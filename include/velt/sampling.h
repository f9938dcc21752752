/* Resizing, cropping and affine sampling. */
#ifndef VELT_SAMPLING_H
#define VELT_SAMPLING_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Resizes every dimension whose size differs between input and output. These dimensions must all grow, or all shrink;
   only tensors of one or two dimensions can shrink: pass the channels of an image as a batch. Linear interpolation can
   resize at most two dimensions. Elements are fp32 or fp16. Backward calls compute the gradient of the input. */
typedef struct resize_layer_parameters {
  int32_t method;                          /* 0: nearest neighbour: output i of m is input i * (n / m) of n, computed
                                              as double and rounded down; 1: linear interpolation */
  VELTNDArrayDescriptor i_desc, o_desc;    /* data pointers are not used */
  uint8_t align_corners;                   /* 1: linear interpolation maps the first and last elements of the input to
                                              those of the output; 0: it maps the outer edges of these elements */
} resize_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerResize(const resize_layer_parameters* layer,
                                                const filter_parameters* parameters);

typedef struct crop_resize_parameters {
  uint8_t normalized_coordinates;          /* 1: coordinates of regions run from 0 to 1 across the image; 0: they are in
                                              pixels */
  float spatial_scale;                     /* multiplies all coordinates */
  float pad_value;                         /* value of samples outside the image */
  uint32_t sampling_mode;                  /* see docs/operators.md: 0 DEFAULT, 1 ALIGN_CORNERS, 2 UNALIGN_CORNERS
                                              (takes the whole image, whatever the region), 3 STRICT_ALIGN_CORNERS,
                                              4 OFFSET_CORNERS */
  uint32_t box_coordinate_mode;            /* the 4 numbers of a region. 0: y1, x1, y2, x2; 1: x1, y1, x2, y2; 2: centre
                                              y, centre x, height, width; 3: centre x, centre y, width, height */
  uint32_t method;                         /* must be 1, linear interpolation */
} crop_resize_parameters;

/* Cuts regions out of images and resizes them to h x w. `in` is [B, C, H, W], listed from the slowest dimension to the
   contiguous one, so a LastMajor layout has these sizes in reverse. With `regions` [N, 4], each region is cut out of
   every image, and `out` is [N, B, C, h, w]. With [N, 5], each region begins with the index of its image, and `out` is
   [N, 1, C, h, w]. All three tensors are fp32, fp16 or bf16. Returns 0 on success. */
VELT_API int VELTCropResize(const crop_resize_parameters* crop, const VELTNDArrayDescriptor* in,
                            const VELTNDArrayDescriptor* regions, const VELTNDArrayDescriptor* out);
/* Computes `in_delta`, the gradient of the images, from `out_delta`. Overwrites the data of `in_delta`, or adds to it
   if its flags contain VELTNDArrayFlagBackpropAccumulate. */
VELT_API int VELTCropResizeBackward(const crop_resize_parameters* crop, const VELTNDArrayDescriptor* in_delta,
                                    const VELTNDArrayDescriptor* regions, const VELTNDArrayDescriptor* out_delta);

typedef struct affine_grid_sample_parameters {
  int32_t grid_mode;                       /* must be 1: coordinates run from -1, the first pixel, to 1, the last */
  int32_t sample_mode;                     /* must be 1: linear interpolation with a repeated border */
} affine_grid_sample_parameters;

/* Samples one image with N affine transforms. `in` is [1, 1, H, W], `transform` [N, 6], `out` [N, 1, h, w], all
   contiguous fp32. Element (x, y) of output n is taken from (t[0] * x + t[1] * y + t[2], t[3] * x + t[4] * y + t[5]),
   where t is row n of `transform`, and all coordinates run from -1 to 1. */
VELT_API int VELTAffineGridSample(const affine_grid_sample_parameters* sampling, const VELTNDArrayDescriptor* in,
                                  const VELTNDArrayDescriptor* transform, const VELTNDArrayDescriptor* out,
                                  const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
