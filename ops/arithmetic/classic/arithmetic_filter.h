// The classic arithmetic layer: computes a function of one, two or three inputs, then an activation, and gradients.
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

// Filters aren't modified after their creation, so several threads may use them at the same time.
struct arithmetic_filter : filter_record {
  const arithmetic_function* function;
  arithmetic_operand operands[4];            // the inputs, and then the output
  VELTActivation activation;
  filter_parameters parameters;

  size_t input_count() const { return function->input_count; }
  const arithmetic_operand& output() const { return operands[input_count()]; }
  size_t thread_count() const { return thread_count_of(parameters); }
  // Returns which inputs the gradients depend on: bit i for input i.
  unsigned read_input_mask() const {
    unsigned mask = 0;
    for (size_t i = 0; i < input_count(); ++i)
      if (operands[i].type != VELTConstant) mask |= function->reads[i];
    return mask;
  }
};

extern const filter_family arithmetic_family;

// Logs an error and returns null if the parameters are invalid.
arithmetic_filter* create_arithmetic_filter(const arithmetic_layer_parameters* layer,
                                            const filter_parameters* parameters);
void destroy_arithmetic_filter(arithmetic_filter* filter);                   // null is ignored

// The data of a call. Strides are those between batch items, in elements.
struct arithmetic_call {
  size_t batch_size;
  size_t input_count;
  const void* const* in;
  const size_t* in_stride;                   // may be null if the batch size is 1
  void* out;
  size_t out_stride;
};

// Returns 0. Logs an error and returns -1, with nothing written, if the arguments don't match the layer.
int arithmetic_filter_apply_batch(const arithmetic_filter& filter, const arithmetic_call& call);

// Computes the gradients, and returns the same values. `in` and `out` of the call may be null if the function doesn't
// need them.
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

// Converts a descriptor to a view with `rank` dimensions, the innermost one first. If there are several batch items,
// the batch is a further dimension. Logs an error and returns false if the layout isn't supported, or if the operand
// has more dimensions than the output.
bool make_arithmetic_view(const VELTNDArrayDescriptor& descriptor, VELTDescriptorType type, size_t rank,
                          size_t batch_size, size_t batch_stride, view& result);

// Whether all sizes of the input are 1 or equal to those of the output, and the output has elements. Otherwise logs an
// error.
bool check_broadcast_to(const view& input, const view& output);

// Returns the stride of an input along dimension k of the output, which is 0 if the input is broadcast.
inline ptrdiff_t broadcast_stride(const view& input, const view& output, size_t k) {
  return input.size[k] == 1 && output.size[k] > 1 ? 0 : input.stride[k];
}

}  // namespace velt
