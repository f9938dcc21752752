// The tensor contraction filter: one index expression over two operands, such as "a_*ik, b_*kj -> c_*ij". Letters name
// the dimensions of a tensor's canonical view; what the output lacks is summed; '*' stands for any number of further
// dimensions and broadcasts them.
#pragma once

#include "foundation/filter.h"
#include "ops/matmul/classic/contraction.h"

#include <velt/matmul.h>

namespace velt {

struct tensor_contraction_filter : filter_record {
  char name[128];                            // the operation string
  contraction terms;
  std::optional<matmul_route> route;
  bool b_is_weight;                          // its data is that of the descriptor, for the life of the filter
  bool quadratic;                            // a and b are one tensor
  const void* weights;
  size_t a_rank, b_rank;
  bool in_caller_memory;
  filter_parameters parameters;
};

extern const filter_family contraction_family;

// Null, with a message, for an expression or tensors that do not fit. An expression of one operand ("a_ij -> c_ji")
// gives a copysum filter. `memory`, of the record's size, stays the caller's.
filter_record* tensor_contraction_create(const char* operation, const VELTNDArrayDescriptor* a,
                                         const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* output,
                                         void* memory, const filter_parameters* parameters, float alpha, float beta);
void tensor_contraction_destroy(tensor_contraction_filter* filter);          // null is ignored

// 1 when b is a weight or the same tensor as a, else 2.
size_t tensor_contraction_input_count(const tensor_contraction_filter& filter);

// Items of a batch are strides apart, in elements. With `workspace_size` only the size of a workspace is answered; none
// is needed. 0; 1, with a message, for a missing operand or too many dimensions; -1 for a failure.
int tensor_contraction_apply(const tensor_contraction_filter& filter, size_t batch_size, const void* a, size_t a_stride,
                             const void* b, size_t b_stride, void* c, size_t c_stride,
                             uint64_t* workspace_size = nullptr);

// One input of the backward pass, and the gradient that is asked for it, if any. beta is 1 to add to it, else 0.
struct contraction_gradient {
  const void* input = nullptr;
  size_t input_stride = 0;
  const VELTNDArrayDescriptor* delta = nullptr;
  size_t delta_stride = 0;
  float beta = 0;
};

// 0; -1, with a message, for a missing operand or a shape that does not match; 1 for too many dimensions.
int tensor_contraction_apply_backward(const tensor_contraction_filter& filter, size_t batch_size,
                                      const contraction_gradient& a, const contraction_gradient& b,
                                      const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

// "a_*ik, b_*kj -> c_*ij" with the operands transposed and named as the layer says.
filter_record* broadcast_matmul_create(const broadcast_matmul_layer_parameters& layer, void* memory,
                                       const filter_parameters* parameters);

// The product once, on the data of the descriptors. 0; another value, with a message, for a failure.
int matmul_apply(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters);
// -1: no such product; -2: too many dimensions.
int64_t matmul_workspace_size(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters);

}  // namespace velt
