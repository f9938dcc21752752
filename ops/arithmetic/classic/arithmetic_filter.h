// The arithmetic layer of the C interface. It computes a function of one, two or three inputs, and applies an
// activation to the result. It also computes the gradients of the inputs.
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

// The data of an arithmetic layer. It doesn't change after its creation, so several threads may use it at the same
// time.
struct arithmetic_filter : filter_record {
  const arithmetic_function* function;
  arithmetic_operand operands[4];            // the inputs, followed by the output
  VELTActivation activation;
  filter_parameters parameters;

  size_t input_count() const { return function->input_count; }
  const arithmetic_operand& output() const { return operands[input_count()]; }
  size_t thread_count() const { return layer_thread_count(parameters); }
  // Returns a bit mask of the inputs whose values are needed to compute the gradients. Bit i is for input i.
  unsigned get_gradient_input_mask() const {
    unsigned mask = 0;
    for (size_t i = 0; i < input_count(); ++i)
      if (operands[i].type != VELTConstant) mask |= function->gradient_inputs[i];
    return mask;
  }
};

extern const filter_functions arithmetic_family;

// Creates an arithmetic layer. Logs an error and returns null if the parameters are invalid.
arithmetic_filter* create_arithmetic_filter(const arithmetic_layer_parameters* layer,
                                            const filter_parameters* parameters);
void destroy_arithmetic_filter(arithmetic_filter* filter);                   // does nothing if `filter` is null

// The arguments for computing the output of an arithmetic layer. A stride is the distance between batch items, in
// elements.
struct arithmetic_call {
  size_t batch_size;
  size_t input_count;
  const void* const* in;
  const size_t* in_stride;                   // may be null if the batch size is 1
  void* out;
  size_t out_stride;
};

// Computes the output of an arithmetic layer, and returns 0. If the arguments don't match the layer, logs an error,
// returns -1 and writes nothing.
int arithmetic_filter_apply_batch(const arithmetic_filter& filter, const arithmetic_call& call);

// The gradients that are passed to `arithmetic_filter_apply_backward_batch`. This function reads the gradient of the
// output, and computes those of the inputs. It returns 0 on success. Otherwise it logs an error, returns -1 and writes
// nothing. The tensors `in` and `out` of its `call` may be null if the gradients don't depend on them.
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

// Converts the descriptor of an operand to a view with `rank` dimensions, the innermost one first. If there are several
// batch items, and `type` is VELTSample, the batch becomes a further dimension. Logs an error and returns false if the
// layout isn't supported, or if a dimension that the output doesn't have has a size other than 1.
bool make_arithmetic_view(const VELTNDArrayDescriptor& descriptor, VELTDescriptorType type, size_t rank,
                          size_t batch_size, size_t batch_stride, view& result);

// Returns whether the input can be broadcast to the output: each size of the input must be 1 or the output's size, and
// the output must not be empty. Logs an error if it can't.
bool check_view_broadcast(const view& input, const view& output);

// Returns the stride of an arithmetic function's input along dimension k of the output. It is 0 if the input is
// broadcast.
inline ptrdiff_t broadcast_stride(const view& input, const view& output, size_t k) {
  return input.size[k] == 1 && output.size[k] > 1 ? 0 : input.stride[k];
}

}  // namespace velt
