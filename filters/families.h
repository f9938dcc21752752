// The table of filter families.
#pragma once

#include "foundation/filter.h"

#include <initializer_list>

namespace velt {

// The name of a filter type, and the functions of its family. A type without a family isn't implemented: its filters
// can't be created, and any call with one is rejected as an invalid filter.
struct filter_row {
  const char* name;
  const filter_family* family = nullptr;
  const char* apply_error = nullptr;         // Error of VELTFilterApplyBatch, for layers that have C functions of their
                                             // own.
};
// Returns the row of a type, or a row without a family if the value isn't a type.
const filter_row& find_filter_row(filter_type type);
const filter_family& find_family(const filter_record& filter);

// Returns the name of the layer; for a wrapper, that of the inner layer.
const char* filter_type_name(const filter_record* filter);

// Whether every offset inside a batch with these strides can be represented. Otherwise logs an error and returns false.
bool can_address(size_t batch_size, std::initializer_list<size_t> strides);

// Sets gradients that are sums over a batch to 0, for an empty batch. Gradients that are accumulated stay unchanged.
// Null gradients are ignored.
void zero_gradients(std::initializer_list<const VELTNDArrayDescriptor*> gradients);
// Does the same for the gradient of a filter's bias. If its descriptor has no size, uses that of the layer.
void zero_bias_gradient(const filter_record* filter, const VELTNDArrayDescriptor* gradient);

inline const filter_record* as_record(VELTFilter filter) { return static_cast<const filter_record*>(filter); }

}  // namespace velt
