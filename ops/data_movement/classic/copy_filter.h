// The copy and copysum filter: copies one tensor into another one as two index strings say. It permutes and
// broadcasts dimensions, sums over those that the output lacks, reads and writes diagonals, converts, scales and
// accumulates. Copies, transposes, permutes, gradients and contractions of one operand are made of it.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

namespace velt {

// A copy's way decides how intermediate results are rounded. `direct` computes each element as a sum; `runs` and
// `tiles` convert elements first, and only `runs` adds an unrounded product in fp16.
enum class copy_way : uint32_t { direct, runs, tiles };

// The filter's record, 1000 bytes. Nothing changes it after its creation, so one filter may run on many threads.
struct copysum_filter : filter_record {
  char name[128];
  char input_indices[10], output_indices[10];      // for the gradient
  bool zero_output;                                // the output is overwritten, but not all of it is reached
  float alpha, beta;
  copy_way apply_fn_type;
  view output_tensor;
  view sum;                                        // sizes and input strides of the dimensions that are summed
  view input, output;  // with the sizes of the loop; a stride is 0 where a side stands still
  filter_parameters parameters;
};
static_assert(sizeof(copysum_filter) == 1000);

extern const filter_family copysum_family;

// Index strings name the dimensions of a tensor's canonical view in their order, equal bytes being the same index. A
// '*' as the first or the last character stands for all others. `input_name` and `output_name` serve messages only.
// `beta` is 1 to accumulate, else 0. With `memory` (of a record's size) the filter is made there and stays the
// caller's; else it is allocated through the parameters. Null, with a message, when the tensors do not fit.
copysum_filter* create_copysum_filter(const char* name, const char* input_name, const char* input_indices,
                                      const char* output_name, const char* output_indices,
                                      const VELTNDArrayDescriptor* input, float alpha, float beta,
                                      const VELTNDArrayDescriptor* output, const filter_parameters* parameters,
                                      void* memory = nullptr);

// Strides between the items of a batch count elements. 0; -1, with a message and nothing written, for null data. An
// empty output needs no data.
int apply_copysum_filter(const copysum_filter& filter, size_t batch_size, const void* in, size_t in_stride,
                         void* out, size_t out_stride);

// The gradient: the copy from the output's side to the input's. It accumulates if the flags of `in_delta` say so. 1
// when there is no such copy between these tensors.
int apply_copysum_backward(const copysum_filter& filter, size_t batch_size, const VELTNDArrayDescriptor* in_delta,
                           size_t in_delta_stride, const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

// Frees a filter that was allocated; null is ignored.
void destroy_copysum_filter(copysum_filter* filter);

// The bodies of VELTCopy and VELTTranspose. -1: null, different ranks or an axis out of range; -2: the tensors do not
// fit; -3: no data.
int copy_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
                 const filter_parameters* parameters);
int transpose_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, size_t axis0, size_t axis1,
                      const filter_parameters* parameters);

}  // namespace velt
