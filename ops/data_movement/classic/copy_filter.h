// The copy filter ("copysum"), which copies a tensor as two index strings describe, similar to einsum. It can permute,
// broadcast and sum over dimensions, read and write diagonals, convert types, scale and accumulate. It implements
// copies, transposes, permute layers, their gradients, and contractions with one operand.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

namespace velt {

// Determines how the copy filter loops over elements, and how it rounds intermediate results. `sum_elements` computes
// each output element as a sum. `convert_runs` converts contiguous elements, and `transpose_tiles` transposes and
// converts them. For fp16, `convert_runs` adds the exact product of element and factor to the output. The other two
// round the product before they add it.
enum class copy_algorithm : uint32_t { sum_elements, convert_runs, transpose_tiles };

// A copy filter. It doesn't change after its creation, so several threads may use it.
struct copysum_filter : filter_record {
  char name[128];
  char input_indices[10], output_indices[10];      // index strings, from which the filter of the gradient is created
  // Whether to set the output to 0 first, because the copy doesn't write all of its elements, such as those outside a
  // diagonal.
  bool zero_output;
  float alpha, beta;
  copy_algorithm apply_fn_type;
  view output_tensor;
  view sum_dimensions;                             // sizes and input strides of the dimensions that are summed up
  // Sizes of the loop nest, and its strides in both tensors. A stride is 0 where the input is broadcast, or where
  // several input elements are added to an output element.
  view input_loop, output_loop;
  filter_parameters parameters;
};
static_assert(sizeof(copysum_filter) == 1000);

extern const filter_functions copysum_family;

// Creates a copy filter. An index string has one character for each dimension of the tensor's canonical view.
// Dimensions with the same character correspond. '*' as the first or last character represents all dimensions without a
// character. `name`, `input_name` and `output_name` are only used in messages. `beta` is 1 to accumulate in the output,
// and 0 to overwrite it.
//
// If `storage` is null, the filter is allocated with the allocator in `parameters`. Otherwise, it is created in
// `storage`, which must have the size of a filter and is owned by the caller. Logs an error and returns null if the
// tensors don't match.
copysum_filter* create_copysum_filter(const char* name, const char* input_name, const char* input_indices,
                                      const char* output_name, const char* output_indices,
                                      const VELTNDArrayDescriptor* input, float alpha, float beta,
                                      const VELTNDArrayDescriptor* output, const filter_parameters* parameters,
                                      void* storage = nullptr);

// Copies a batch of tensors. `in_stride` and `out_stride` are the distances between batch items, in elements. Returns 0
// on success. If a data pointer is null, logs an error, returns -1 and writes nothing, except that an empty output
// needs no data.
int apply_copysum_filter(const copysum_filter& filter, size_t batch_size, const void* in, size_t in_stride,
                         void* out, size_t out_stride);

// Computes the gradient of the copy's input from the gradient of its output. Accumulates if the flags of `in_delta`
// request it. Returns 0 on success, 1 if the gradients' descriptors don't match the filter, and -1 if a data pointer is
// null.
int apply_copysum_backward(const copysum_filter& filter, size_t batch_size, const VELTNDArrayDescriptor* in_delta,
                           size_t in_delta_stride, const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

// Frees a filter that `create_copysum_filter` allocated. Ignores null.
void destroy_copysum_filter(copysum_filter* filter);

// `copy_ndarray` implements VELTCopy, and `transpose_ndarray` implements VELTTranspose. Both return 0 on success, and
// otherwise
//
// - -1 for a null pointer, different ranks, or an axis that is out of range,
// - -2 if the tensors don't match,
// - -3 if a tensor has no data.
int copy_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
                 const filter_parameters* parameters);
int transpose_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, size_t axis0, size_t axis1,
                      const filter_parameters* parameters);

}  // namespace velt
