// What the gradient of a pool's results gives back to the elements that its windows see, plane by plane.
#pragma once

#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "ops/pooling/classic/pooling_filter.h"

namespace velt {

// The planes of a batch, of any floating type.
struct image_batch {
  VELTNDArrayDescriptor shape;           // of an item
  VELTDataType type;
  const void* data;
  size_t item_stride;

  std::byte* plane(size_t item, size_t channel) const {
    return element_ptr(data, type, item * item_stride + channel * shape.stride[2]);
  }
  // Neighbouring planes as floats without gaps.
  void read(size_t item, size_t channel, float* to, size_t planes = 1) const;
  void write(size_t item, size_t channel, const float* from) const;
};

struct pool_gradient {
  const pooling_filter& filter;
  const pool_places& places;
  image_batch in, out_delta, in_delta;
  bool adds;                             // to what `in_delta` holds
  bool rounds;                           // to bf16, each time that something is added
};

// For some planes, counted through all items. `memory`: floats for the elements of one, or null.
void run(const pool_gradient& gradient, range planes, float* memory);

}  // namespace velt
