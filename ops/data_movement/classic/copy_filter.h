// The copy filter ("copysum"), which copies a tensor as two index strings describe, similar to einsum. It can permute,
// broadcast and sum over dimensions, read and write diagonals, convert types, scale and accumulate. It implements
// copies, transposes, permute layers, their gradients, and contractions with one operand.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

namespace velt {

// How elements are copied, which also determines how intermediate results are rounded. `sum_elements` computes each
// output element as a sum. `convert_runs` and `transpose_tiles` convert the elements first. For fp16, `convert_runs`
// adds the exact product of element and factor to the output. The others round the product before they add it.
enum class copy_algorithm : uint32_t { sum_elements, convert_runs, transpose_tiles };

// A copy filter. It doesn't change after its creation, so several threads may use it.
struct copysum_filter : filter_record {
  char name[128];
  char input_indices[10], output_indices[10];      // kept to create the filter of the gradient
  // Set the output to 0 first, because the loop doesn't write all elements of an output that is overwritten.
  bool zero_output;
  float alpha, beta;
  copy_algorithm apply_fn_type;
  view output_tensor;
  view sum;                                        // sizes and input strides of the dimensions to sum over
  view input, output;  // sizes of the loop nest, and strides: 0 where the input is broadcast, or the output accumulates
  filter_parameters parameters;
};
static_assert(sizeof(copysum_filter) == 1000);

extern const filter_family copysum_family;

// Creates a filter. An index string has one character for each dimension of the tensor's canonical view. Dimensions
// with the same character correspond. '*' as the first or last character represents all dimensions without a character.
// The names are only used in messages. `beta` is 1 to accumulate in the output, and 0 to overwrite it.
//
// If `storage` is null, the filter is allocated as `parameters` say. Otherwise, it is created in `storage`, which must
// have the size of a filter and is owned by the caller. Logs an error and returns null if the tensors don't match.
copysum_filter* create_copysum_filter(const char* name, const char* input_name, const char* input_indices,
                                      const char* output_name, const char* output_indices,
                                      const VELTNDArrayDescriptor* input, float alpha, float beta,
                                      const VELTNDArrayDescriptor* output, const filter_parameters* parameters,
                                      void* storage = nullptr);

// Copies a batch. `in_stride` and `out_stride` are the distances between batch items, in elements. Returns 0. If a data
// pointer is null, logs an error, returns -1 and writes nothing. An empty output needs no data.
int apply_copysum_filter(const copysum_filter& filter, size_t batch_size, const void* in, size_t in_stride,
                         void* out, size_t out_stride);

// Computes the gradient of the input, by copying from the output's gradient to the input's. Accumulates if the flags of
// `in_delta` request it. Returns 1 if the copy isn't possible between these tensors.
int apply_copysum_backward(const copysum_filter& filter, size_t batch_size, const VELTNDArrayDescriptor* in_delta,
                           size_t in_delta_stride, const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

// Frees an allocated filter. Ignores null.
void destroy_copysum_filter(copysum_filter* filter);

// `copy_ndarray` implements VELTCopy, and `transpose_ndarray` implements VELTTranspose. Both return 0 or an error:
//
// - -1: null pointer, different ranks, or an axis that is out of range
// - -2: the tensors don't match
// - -3: a tensor has no data
int copy_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
                 const filter_parameters* parameters);
int transpose_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, size_t axis0, size_t axis1,
                      const filter_parameters* parameters);

}  // namespace velt
