// The tensor contraction layer of the C interface. It computes an index expression with two operands, such as "a_*ik,
// b_*kj -> c_*ij". Each letter names a dimension of an operand. Indices that the output lacks are summed over. '*'
// stands for any number of further dimensions, which are broadcast.
#pragma once

#include "foundation/filter.h"
#include "ops/matmul/classic/contraction.h"

#include <velt/matmul.h>

namespace velt {

struct tensor_contraction_filter : filter_record {
  char name[128];                            // the index expression
  contraction definition;
  std::optional<matmul_plan> matmul;
  bool b_is_weight;                          // b is the data of its descriptor, which must outlive the filter
  bool has_equal_operands;                   // a and b are the same tensor
  const void* weights;
  size_t a_rank, b_rank;
  bool is_caller_allocated;
  filter_parameters parameters;
};

extern const filter_functions contraction_family;

// Creates a layer for an index expression. An expression with a single operand, such as "a_ij -> c_ji", results in a
// copy layer ("copysum"). If `memory` isn't null, the layer is constructed there, and the caller keeps owning the
// memory, which must have the size of a `tensor_contraction_filter`. Returns null after logging an error if the
// expression or a tensor is invalid.
filter_record* tensor_contraction_create(const char* operation, const VELTNDArrayDescriptor* a,
                                         const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* output,
                                         void* memory, const filter_parameters* parameters, float alpha, float beta);
void tensor_contraction_destroy(tensor_contraction_filter* filter);          // ignores null

// Returns the number of inputs that a call passes: 1 if b is a weight or the same tensor as a, otherwise 2.
size_t tensor_contraction_input_count(const tensor_contraction_filter& filter);

// Computes the contraction for a batch. Strides are the distances between batch items in elements. If `workspace_size`
// isn't null, only stores the workspace size there that callers have to provide. The computation doesn't use this
// workspace. Returns 0 on success. After logging an error, returns 1 if b is missing or there are too many dimensions,
// and -1 for other failures.
int tensor_contraction_apply(const tensor_contraction_filter& filter, size_t batch_size, const void* a, size_t a_stride,
                             const void* b, size_t b_stride, void* c, size_t c_stride,
                             uint64_t* workspace_size = nullptr);

// An input of the forward pass, and the descriptor of its gradient. `delta` is null if the gradient isn't needed. If
// `beta` is 1, the gradient is added to the old content of its buffer. If `beta` is 0, it overwrites this content.
struct contraction_gradient {
  const void* input = nullptr;
  size_t input_stride = 0;
  const VELTNDArrayDescriptor* delta = nullptr;
  size_t delta_stride = 0;
  float beta = 0;
};

// Computes the gradients of a contraction's inputs. Returns 0 on success. After logging an error, returns 1 if there
// are too many dimensions, and -1 if an operand is missing or a shape doesn't match.
int tensor_contraction_apply_backward(const tensor_contraction_filter& filter, size_t batch_size,
                                      const contraction_gradient& a, const contraction_gradient& b,
                                      const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

// Creates a layer for the matrix product "a_*ik, b_*kj -> c_*ij". `layer` determines which operands are weights and
// which are transposed.
filter_record* broadcast_matmul_create(const broadcast_matmul_layer_parameters& layer, void* memory,
                                       const filter_parameters* parameters);

// Computes a matrix product on the data of the layer's descriptors, without creating a filter first. Returns 0 on
// success, and another value after logging an error.
int matmul_apply(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters);
// Returns the size in bytes of the workspace for a matrix product. Returns -1 if the product is invalid, and -2 if
// there are too many dimensions.
int64_t matmul_workspace_size(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters);

}  // namespace velt
