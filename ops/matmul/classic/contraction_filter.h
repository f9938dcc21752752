// The tensor contraction filter. It computes an index expression with two operands, such as "a_*ik, b_*kj -> c_*ij".
// Letters name the dimensions of a tensor's canonical view. Indices that the output lacks are summed over. '*' stands
// for any number of further dimensions, which are broadcast.
#pragma once

#include "foundation/filter.h"
#include "ops/matmul/classic/contraction.h"

#include <velt/matmul.h>

namespace velt {

struct tensor_contraction_filter : filter_record {
  char name[128];                            // the index expression
  contraction definition;
  std::optional<matmul_plan> matmul;
  bool b_is_weight;                          // its data is taken from the descriptor, and must stay valid as long as
                                             // the filter
  bool quadratic;                            // a and b are the same tensor
  const void* weights;
  size_t a_rank, b_rank;
  bool is_caller_allocated;
  filter_parameters parameters;
};

extern const filter_family contraction_family;

// Returns null after logging an error if the expression or the tensors are invalid. Returns a copysum filter for an
// expression with a single operand, such as "a_ij -> c_ji". If `memory` isn't null, the filter is constructed there,
// and the caller keeps owning the memory.
filter_record* tensor_contraction_create(const char* operation, const VELTNDArrayDescriptor* a,
                                         const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* output,
                                         void* memory, const filter_parameters* parameters, float alpha, float beta);
void tensor_contraction_destroy(tensor_contraction_filter* filter);          // ignores null

// Returns 1 if b is a weight or the same tensor as a, otherwise 2.
size_t tensor_contraction_input_count(const tensor_contraction_filter& filter);

// Computes a batch. Strides are the distances between batch items in elements. If `workspace_size` isn't null, only
// stores the required size there; the workspace itself isn't needed. Returns 0. After logging an error, returns 1 if b
// is missing or there are too many dimensions, and -1 for other failures.
int tensor_contraction_apply(const tensor_contraction_filter& filter, size_t batch_size, const void* a, size_t a_stride,
                             const void* b, size_t b_stride, void* c, size_t c_stride,
                             uint64_t* workspace_size = nullptr);

// An input of the backward pass, and the descriptor of its gradient, or null. If beta is 1, the gradient is added to
// the old content; if it is 0, the content is overwritten.
struct contraction_gradient {
  const void* input = nullptr;
  size_t input_stride = 0;
  const VELTNDArrayDescriptor* delta = nullptr;
  size_t delta_stride = 0;
  float beta = 0;
};

// Returns 0. After logging an error, returns -1 for a missing operand or a shape that doesn't match, and 1 for too many
// dimensions.
int tensor_contraction_apply_backward(const tensor_contraction_filter& filter, size_t batch_size,
                                      const contraction_gradient& a, const contraction_gradient& b,
                                      const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

// Creates the filter "a_*ik, b_*kj -> c_*ij". The layer determines the names of the operands and whether they are
// transposed.
filter_record* broadcast_matmul_create(const broadcast_matmul_layer_parameters& layer, void* memory,
                                       const filter_parameters* parameters);

// Computes a matrix product without a filter, on the data of the descriptors. Returns 0, or another value after logging
// an error.
int matmul_apply(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters);
// Returns the size in bytes, or -1 for an invalid product, or -2 for too many dimensions.
int64_t matmul_workspace_size(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters);

}  // namespace velt
