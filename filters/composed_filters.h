// Layer objects that contain other layer objects. No function of the C interface creates them.
#pragma once

#include "foundation/filter.h"

namespace velt {

// A layer object that forwards all calls to another layer object.
struct wrapper_filter : filter_record {
  filter_record* inner = nullptr;
  filter_parameters parameters = {};
  void* buffer = nullptr;                    // memory that is freed together with this object
};

// A convolution whose input is padded by a separate padding layer. No C function creates it, since convolutions support
// padding themselves.
struct padded_convolution_filter : filter_record {
  filter_parameters parameters = {};
  filter_record* padding = nullptr;
  filter_record* convolution = nullptr;
  VELTNDArrayDescriptor padded_item = {};    // descriptor of one padded batch item, without data
  uint64_t padded_stride = 0;                // distance between padded batch items, in elements
  uint64_t padding_width = 0;                // padding elements in the first dimension, both sides together
};

extern const filter_functions wrapper_family, padded_convolution_family;

// Returns the inner layer of a `wrapper_filter`, and any other layer unchanged. Only one level is unwrapped.
const filter_record& unwrap_filter(const filter_record& filter);

}  // namespace velt
