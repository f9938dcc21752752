// The table of filter families.
#pragma once

#include "foundation/filter.h"

#include <initializer_list>

namespace velt {

// What a type of filter is called, and how it is reached. A type without a family is not built yet: its filters cannot
// be made, and any call with one is refused as an invalid filter.
struct filter_row {
  const char* name;
  const filter_family* family = nullptr;
  const char* refusal = nullptr;             // by VELTFilterApplyBatch, for layers with calls of their own
};
// A row without a family for a value that is no type.
const filter_row& find_filter_row(filter_type type);
const filter_family& family_of(const filter_record& filter);

// The name of the layer, that of the inner one for a wrapper.
const char* filter_type_name(const filter_record* filter);

// Whether every offset inside a batch with these strides can be counted; else false, after a message.
bool can_address(size_t batch_size, std::initializer_list<size_t> strides);

// Gradients that are sums over a batch, when it is empty: zeros, or what is there if they are added to it. Null ones
// are not wanted.
void zero_gradients(std::initializer_list<const VELTNDArrayDescriptor*> gradients);
// The same for the gradient of a filter's bias, which may leave its size to the layer.
void clear_bias(const filter_record* filter, const VELTNDArrayDescriptor* gradient);

inline const filter_record* as_record(VELTFilter filter) { return static_cast<const filter_record*>(filter); }

}  // namespace velt
