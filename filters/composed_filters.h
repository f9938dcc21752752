// Filters that hold others.
#pragma once

#include "foundation/filter.h"

namespace velt {

// A filter with another handle. No function of the interface creates one.
struct wrapper_filter : filter_record {
  filter_record* inner = nullptr;
  filter_parameters parameters = {};
  void* buffer = nullptr;                    // freed with the wrapper
};

// A convolution with a separate padding layer for its input. No function of the interface creates one: convolutions pad
// by themselves.
struct padded_convolution_filter : filter_record {
  filter_parameters parameters = {};
  filter_record* padding = nullptr;
  filter_record* convolution = nullptr;
  VELTNDArrayDescriptor padded = {};         // a padded batch item; no data
  uint64_t padded_stride = 0;                // between items, in elements
  uint64_t padding_width = 0;                // what the padding adds to the first dimension, on both sides
};

extern const filter_family wrapper_family, padded_convolution_family;

// The filter inside a wrapper, or the filter itself: one level.
const filter_record& unwrap(const filter_record& filter);

}  // namespace velt
