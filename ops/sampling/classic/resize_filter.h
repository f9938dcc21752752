// The resize layer of the C interface, and the functions that crop and warp images without a layer object.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "foundation/view.h"

#include <velt/sampling.h>

namespace velt {

// A resize layer. Calls don't modify this struct, so several threads can use it at the same time.
struct resize_filter : filter_record {
  int32_t direction;                     // number of dimensions that grow, or -(number that shrink)
  int32_t method;                        // 0: nearest, 1: linear
  view input, output;                    // sizes and strides, with dimensions in the order of the descriptors
  bool align_corners;
  stored_filter_parameters parameters;

  bool is_nearest() const { return method == 0; }
};

extern const filter_functions resize_family;

// Creates a layer. Returns null and logs an error if the parameters are invalid.
resize_filter* resize_filter_create(const resize_layer_parameters& layer, const filter_parameters* parameters);

// resize_filter_apply_batch resizes images, and resize_filter_apply_backward_batch computes the gradient of the input.
// Both return 0 on success. Otherwise they log an error, write nothing, and return -1.
int resize_filter_apply_batch(const resize_filter& filter, const filter_call& call);
int resize_filter_apply_backward_batch(const resize_filter& filter, size_t batch_size,
                                       const filter_gradients& gradients);

int crop_resize_forward(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in,
                        const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out);
int crop_resize_backward(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in_delta,
                         const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out_delta);
int affine_grid_sample(const affine_grid_sample_parameters& sampling, const VELTNDArrayDescriptor& in,
                       const VELTNDArrayDescriptor& transform, const VELTNDArrayDescriptor& out);

}  // namespace velt
