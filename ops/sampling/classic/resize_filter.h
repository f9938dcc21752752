// The classic resize layer, and the direct functions that crop and warp images.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "foundation/view.h"

#include <velt/sampling.h>

namespace velt {

// Calls change nothing here, so one filter may run on many threads.
struct resize_filter : filter_record {
  int32_t direction;                     // dimensions that grow, less those that shrink: one of them is 0
  int32_t method;                        // 0 nearest, 1 linear
  view input, output;                    // in the order of the descriptors' dimensions
  bool align_corners;
  kept_filter_parameters parameters;
};

extern const filter_family resize_family;

// Null, with a message, for a layer that is not sound.
resize_filter* resize_filter_create(const resize_layer_parameters& layer, const filter_parameters* parameters);

// 0; -1, with a message and nothing written.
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
