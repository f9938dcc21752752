// The copy and copysum filter, which copies a tensor as two index strings describe, similar to einsum. It can permute,
// broadcast and sum over dimensions, read and write diagonals, convert, scale and accumulate. Copies, transposes,
// permute layers, their gradients, and contractions of one operand use it.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

namespace velt {

// The algorithm determines how intermediate results are rounded. `direct` computes each element as a sum. `runs` and
// `tiles` convert elements first. For fp16, only `runs` doesn't round the product before it is added.
enum class copy_algorithm : uint32_t { direct, runs, tiles };

// The filter, which is constant after its creation, so several threads may use it.
struct copysum_filter : filter_record {
  char name[128];
  char input_indices[10], output_indices[10];      // for the gradient
  bool zero_output;                                // the output is overwritten, but some of its elements aren't written
                                                   // by the loop
  float alpha, beta;
  copy_algorithm apply_fn_type;
  view output_tensor;
  view sum;                                        // sizes and input strides of the dimensions to sum over
  view input, output;  // both have the sizes of the loop, and stride 0 where a tensor is broadcast or accumulated
  filter_parameters parameters;
};
static_assert(sizeof(copysum_filter) == 1000);

extern const filter_family copysum_family;

// Creates a filter. Index strings have a character for each dimension of a tensor's canonical view. Equal characters
// are the same index, and '*' as the first or last character represents all other dimensions. The names are only used
// in messages. `beta` is 1 to accumulate, and 0 otherwise.
//
// If `storage` isn't null, the filter is created there. It is owned by the caller, and has the size of a filter.
// Otherwise the filter is allocated as the parameters say. Returns null after logging an error if the tensors don't fit
// each other.
copysum_filter* create_copysum_filter(const char* name, const char* input_name, const char* input_indices,
                                      const char* output_name, const char* output_indices,
                                      const VELTNDArrayDescriptor* input, float alpha, float beta,
                                      const VELTNDArrayDescriptor* output, const filter_parameters* parameters,
                                      void* storage = nullptr);

// Strides are the distances between batch items, in elements. Returns 0, or logs an error and returns -1 if a data
// pointer is null. Then nothing is written. An empty output needs no data.
int apply_copysum_filter(const copysum_filter& filter, size_t batch_size, const void* in, size_t in_stride,
                         void* out, size_t out_stride);

// Computes the gradient, which is the copy from the output to the input. Accumulates if the flags of `in_delta` say so.
// Returns 1 if there is no such copy between these tensors.
int apply_copysum_backward(const copysum_filter& filter, size_t batch_size, const VELTNDArrayDescriptor* in_delta,
                           size_t in_delta_stride, const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

// Frees an allocated filter. Ignores null.
void destroy_copysum_filter(copysum_filter* filter);

// Implement VELTCopy and VELTTranspose. Return -1 for null pointers, different ranks, or an axis that is out of range;
// -2 if the tensors don't fit each other; -3 if they have no data.
int copy_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
                 const filter_parameters* parameters);
int transpose_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, size_t axis0, size_t axis1,
                      const filter_parameters* parameters);

}  // namespace velt
