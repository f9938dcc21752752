// The classic arithmetic layer: one function over one, two or three inputs, with an activation behind it, and its
// gradients.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"
#include "kernels/arithmetic/arithmetic.h"

#include <velt/arithmetic.h>

namespace velt {

struct arithmetic_operand {
  VELTNDArrayDescriptor descriptor;
  VELTDescriptorType type;
};

// Nothing changes a filter after its creation, so one may run on many threads.
struct arithmetic_filter : filter_record {
  const arithmetic_function* function;
  arithmetic_operand operands[4];            // the inputs, then the output
  VELTActivation activation;
  filter_parameters parameters;

  size_t inputs() const { return function->inputs; }
  const arithmetic_operand& output() const { return operands[inputs()]; }
  size_t threads() const { return thread_count_of(parameters); }
  // Which inputs the gradients read: bit i for input i.
  unsigned inputs_read() const {
    unsigned read = 0;
    for (size_t i = 0; i < inputs(); ++i)
      if (operands[i].type != VELTConstant) read |= function->reads[i];
    return read;
  }
};

extern const filter_family arithmetic_family;

// Null, with a message, for a description that is not sound.
arithmetic_filter* create_arithmetic_filter(const arithmetic_layer_parameters* layer,
                                            const filter_parameters* parameters);
void destroy_arithmetic_filter(arithmetic_filter* filter);                   // null is ignored

// The data of a call, with the distances of a batch's items in elements.
struct arithmetic_call {
  size_t batch_size;
  size_t input_count;
  const void* const* in;
  const size_t* in_stride;                   // may be null for one item
  void* out;
  size_t out_stride;
};

// 0; -1, with a message and nothing written, for arguments that do not fit the layer.
int arithmetic_filter_apply_batch(const arithmetic_filter& filter, const arithmetic_call& call);

// The same for the gradients. In `call`, `in` and `out` may be null where the function does not need them.
struct arithmetic_deltas {
  const VELTNDArrayDescriptor* const* in;
  const size_t* in_stride;
  const VELTNDArrayDescriptor* out;
  size_t out_stride;
};
int arithmetic_filter_apply_backward_batch(const arithmetic_filter& filter, const arithmetic_call& call,
                                           const arithmetic_deltas& deltas);

void dump_arithmetic(const arithmetic_filter& filter, const arithmetic_call& call, const char* direction);

// --- Views ---------------------------------------------------------------------------------------------------

// The operand with its fastest dimension first, as many dimensions as the output has, and the batch as the last one
// if there are several items for it. False, with a message, for a layout that has no such view, and for more elements
// than the output's dimensions can hold.
bool make_arithmetic_view(const VELTNDArrayDescriptor& descriptor, VELTDescriptorType type, size_t rank,
                          size_t batch_size, size_t batch_stride, view& result);

// Whether each size of an input is 1 or that of the output, which has elements; else with a message.
bool fits_output(const view& input, const view& output);

// The stride of an input along a dimension of the output: 0 where it is repeated.
inline ptrdiff_t broadcast_stride(const view& input, const view& output, size_t k) {
  return input.size[k] == 1 && output.size[k] > 1 ? 0 : input.stride[k];
}

}  // namespace velt
