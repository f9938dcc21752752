// Filters that contain other filters.
#pragma once

#include "foundation/filter.h"

namespace velt {

// A filter that only forwards calls to another one. No C function creates it.
struct wrapper_filter : filter_record {
  filter_record* inner = nullptr;
  filter_parameters parameters = {};
  void* buffer = nullptr;                    // owned by the wrapper
};

// A convolution with a separate padding layer for its input. No C function creates it, because convolutions support
// padding themselves.
struct padded_convolution_filter : filter_record {
  filter_parameters parameters = {};
  filter_record* padding = nullptr;
  filter_record* convolution = nullptr;
  VELTNDArrayDescriptor padded_item = {};    // descriptor of a padded batch item, without data
  uint64_t padded_stride = 0;                // between batch items, in elements
  uint64_t padding_width = 0;                // elements that the padding adds to the first dimension, on both sides
                                             // together
};

extern const filter_family wrapper_family, padded_convolution_family;

// Returns the inner filter of a wrapper, and other filters unchanged. A wrapper inside a wrapper isn't unwrapped.
const filter_record& unwrap(const filter_record& filter);

}  // namespace velt
