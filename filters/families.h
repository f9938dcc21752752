// The table of classic layers, which are layers that run without a graph. It has the functions through which the C
// interface calls each type of layer.
#pragma once

#include "foundation/filter.h"

#include <initializer_list>

namespace velt {

// The name of a layer type, and the functions of its layers. If `functions` is null, layers of this type can't be
// created, and calls with such a layer are rejected.
struct filter_type_info {
  const char* name;
  const filter_functions* functions = nullptr;
  // The error message of VELTFilterApplyBatch if layers of this type must be called by other C functions.
  const char* apply_error = nullptr;
};
// Returns the name and the functions of a layer type. For unknown types, `functions` is null.
const filter_type_info& find_filter_type_info(filter_type type);
const filter_functions& get_filter_functions(const filter_record& filter);

// Returns the name of a layer's type. For a `wrapper_filter`, returns the name of the inner layer's type.
const char* filter_type_name(const filter_record* filter);

// Checks that a batch with these strides fits into the address space. If it doesn't, logs an error and returns false.
// Strides are in elements.
bool check_batch_size(size_t batch_size, std::initializer_list<size_t> strides);

// Sets gradients to 0, which is their value for an empty batch. Gradients that are accumulated stay unchanged, and null
// pointers are ignored.
void zero_gradients(std::initializer_list<const VELTNDArrayDescriptor*> gradients);
// Sets the gradient of a layer's bias to 0, which is its value for an empty batch. If the gradient's descriptor has no
// size, the size of the layer's bias is used.
void zero_bias_gradient(const filter_record* filter, const VELTNDArrayDescriptor* gradient);

inline const filter_record* as_filter_base(VELTFilter filter) { return static_cast<const filter_record*>(filter); }

}  // namespace velt
