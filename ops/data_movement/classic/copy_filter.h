// The copy filter ("copysum"), an object of the C interface that copies a tensor. Two index strings describe the copy,
// similar to einsum. It can permute, broadcast and sum over dimensions, read and write diagonals, convert types, scale
// and accumulate. The library uses it for copies, transposes, permute layers, their gradients, and contractions with
// one operand.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

namespace velt {

// Determines how the copy filter loops over elements, and how it rounds intermediate results. `sum_elements` computes
// each output element as a sum. `convert_runs` converts contiguous elements, and `transpose_tiles` transposes and
// converts them. For fp16, `convert_runs` adds the exact product of element and factor to the output. The other two
// round the product before they add it.
enum class copy_algorithm : uint32_t { sum_elements, convert_runs, transpose_tiles };

// A copy filter: an object of the C interface that copies tensors. It doesn't change after its creation, so several
// threads may use it.
struct copysum_filter : filter_record {
  char name[128];
  char input_indices[10], output_indices[10];      // index strings, also used to create the filter for the gradient
  // Whether the output is set to 0 before the copy. This is necessary if the copy doesn't write all output elements,
  // for example only those of a diagonal.
  bool zero_output;
  float alpha, beta;
  copy_algorithm apply_fn_type;
  view output_tensor;
  view sum_dimensions;                             // sizes and input strides of the dimensions that are summed up
  // The sizes of the loops that copy elements, and their strides in the input and in the output. A stride is 0 where
  // the input is broadcast, or where several input elements are added to an output element.
  view input_loop, output_loop;
  filter_parameters parameters;
};
static_assert(sizeof(copysum_filter) == 1000);

extern const filter_functions copysum_family;

struct copysum_operand {
  const char* name;                                // only used in messages
  // One character for each dimension of the tensor, in the order of its view (see `ndarray_to_canonical`). This is also
  // the order of the descriptor, except for a row-major matrix. Dimensions of input and output with the same character
  // correspond. '*' as the first or last character represents all dimensions without a character.
  const char* indices;
  const VELTNDArrayDescriptor* descriptor;
};
struct copysum_options {
  float alpha = 1;                                 // factor for the copied elements
  float beta = 0;                                  // 1 to add results to the output, 0 to overwrite it
  const filter_parameters* parameters = nullptr;
  // Memory of the caller, with the size of a filter. If this is null, the allocator in `parameters` allocates the
  // filter.
  void* storage = nullptr;
};
// Creates a copy filter. `name` is only used in messages. Logs an error and returns null if the tensors don't match.
copysum_filter* create_copysum_filter(const char* name, const copysum_operand& input, const copysum_operand& output,
                                      const copysum_options& options = {});

// Copies a batch of tensors. `in_stride` and `out_stride` are the distances between batch items, in elements. Returns 0
// on success. If a data pointer is null, logs an error, returns -1 and writes nothing, except that an empty output
// needs no data.
int apply_copysum_filter(const copysum_filter& filter, size_t batch_size, const void* in, size_t in_stride,
                         void* out, size_t out_stride);

// Computes the gradient of the copied tensor from the gradient of the output. If the flags of `in_delta` request it,
// the result is added to the old contents of `in_delta`. Returns 0 on success, 1 if the gradients' descriptors don't
// match the filter, and -1 if a data pointer is null.
int apply_copysum_backward(const copysum_filter& filter, size_t batch_size, const VELTNDArrayDescriptor* in_delta,
                           size_t in_delta_stride, const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

// Frees a filter that `create_copysum_filter` allocated. Ignores null.
void destroy_copysum_filter(copysum_filter* filter);

// `copy_ndarray` implements the C function VELTCopy, and `transpose_ndarray` implements VELTTranspose. Both return 0 on
// success, and otherwise
//
// - -1 for a null pointer, different ranks, or an axis that is out of range,
// - -2 if the tensors don't match,
// - -3 if a tensor has no data.
int copy_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
                 const filter_parameters* parameters);
int transpose_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, size_t axis0, size_t axis1,
                      const filter_parameters* parameters);

}  // namespace velt
