// Computes the gradient of a pool's input, plane by plane.
#pragma once

#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "ops/pooling/classic/pooling_filter.h"

namespace velt {

// A batch of images with any floating-point type.
struct image_batch {
  VELTNDArrayDescriptor shape;           // sizes and strides of one image
  VELTDataType type;
  const void* data;
  size_t item_stride;

  std::byte* plane_ptr(size_t batch_item, size_t channel) const {
    return element_ptr(data, type, batch_item * item_stride + channel * shape.stride[2]);
  }
  // read_planes converts adjacent planes to contiguous fp32 values, and write_plane converts such values to a plane.
  void read_planes(size_t batch_item, size_t first_channel, float* out, size_t plane_count = 1) const;
  void write_plane(size_t batch_item, size_t channel, const float* in) const;
};

struct pool_gradient {
  const pooling_filter& filter;
  const pool_indices& indices;
  image_batch in, out_delta, in_delta;
  bool accumulates;                      // adds the gradient to `in_delta` instead of overwriting it
  bool rounds_to_bf16;                   // sums are rounded to bf16 after each addition
};

// Computes the input's gradient for a range of planes, which are numbered through all images of the batch. `scratch`
// has a float for each element of an input plane. If it is null, the function allocates memory.
void compute_pool_gradient(const pool_gradient& gradient, range planes, float* scratch);

}  // namespace velt
