/*
 * Checks copies between tensor layouts at compile time and emits the runtime kernel call that
 * performs them. The layout belongs to the tensors, not to the operation, so validation, the text
 * form and the emitted parameters all derive the group sizes from the operands. Tensors without a
 * layout of their own count as not interleaved.
 */
#include "ops/data_movement/interleave_op.h"

#include "graph/compiler/subgraph.h"
#include "ops/data_movement/static_copy.h"

#include <algorithm>

namespace velt::graph_compiler::op {

// Returns a pointer into the tensor, or null if it is neither a buffer nor a state. Callers must
// handle null, and must not keep the pointer longer than the tensor.
static const BufferLayout* find_buffer_layout(const Tensor& tensor) {
  if (const auto* buffer = dynamic_cast<const TensorBuffer*>(&tensor)) return &buffer->layout;
  const MutableTensor* state = tensor.as_state();
  return state ? &state->layout : nullptr;
}

std::vector<uint64_t> copy_interleave::interleave_factors(const Tensor& tensor) {
  std::vector<uint64_t> factors;
  if (const BufferLayout* layout = find_buffer_layout(tensor)) factors = layout->interleave_factors;
  // Pads with 1, so that callers can index the result by dimension. For example, the factors {1,
  // 8} of a tensor of rank 4 become {1, 8, 1, 1}.
  factors.resize(tensor.rank(), 1);
  return factors;
}

bool copy_interleave::is_interleaved(const Tensor& tensor) {
  const BufferLayout* layout = find_buffer_layout(tensor);
  return layout && layout->is_interleaved();
}

std::string copy_interleave::to_string() const {
  const Tensor *in = input("input"), *out = output("output");
  return out->name() + " = copy_interleave(from=" + in->name() +
         ", input_interleave=" + format_list(interleave_factors(*in)) +
         ", output_interleave=" + format_list(interleave_factors(*out)) + ")";
}

// Checks a copy from or to an interleaved layout, in which groups of elements are contiguous along a dimension. Both
// tensors must have the same type and shape, and at most one interleaved dimension each. Returns 0, or logs an error
// and returns 1.
int copy_interleave::validate() {
  const Tensor *in = input("input"), *out = output("output");
  const bool is_supported_type = is_floating(out->data_type) ||
                                 is_one_of(out->data_type, {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32,
                                                            VELTDataTypeUInt8, VELTDataTypeUInt16, VELTDataTypeUInt32});
  if (in->data_type != out->data_type || !is_supported_type)
    return reject(*this, error, std::string("interleaved copy from ") + data_type_name(in->data_type) + " to " +
                                    data_type_name(out->data_type) + " is not permitted");
  for (const Tensor* tensor : {in, out}) {
    const auto interleaved_dimensions =
        std::ranges::count_if(interleave_factors(*tensor), [](uint64_t factor) { return factor > 1; });
    if (interleaved_dimensions > 1)
      return reject(*this, unsupported, "too many interleaved dimensions for copy_interleave");
  }
  if (in->rank() != out->rank())
    return reject(*this, unsupported, "input rank must match output rank for copy_interleave");
  for (size_t k = 0; k < out->rank(); ++k) {
    // A negative size is unknown until the graph runs, so {-1, 8} matches {4, 8} here. The kernel
    // compares the actual sizes before it copies.
    const bool is_dynamic = in->shape[k] < 0 || out->shape[k] < 0;
    if (!is_dynamic && in->shape[k] != out->shape[k])
      return reject(*this, unsupported, "input shape must match output shape for copy_interleave");
  }
  return 0;
}

int copy_interleave::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor *in = input("input"), *out = output("output");
  // Factors beyond the rank stay 0.
  velt_graph_interleave_params params{};
  params.single_thread = has_single_thread_option(*this);
  params.to_layout = is_interleaved(*out);
  // The kernel then overwrites the strides input even if none of its elements is -1, unless that
  // input is a constant.
  params.recompute_strides = out->has_dynamic_shape() && row_alignment != 0;
  // One type is enough for both tensors, since validation rejects copies that convert.
  params.type = out->data_type;
  std::ranges::copy(interleave_factors(*in), params.input_factors);
  std::ranges::copy(interleave_factors(*out), params.output_factors);
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_COPY_INTERLEAVE_DYNAMIC, params, {"output"},
                          {"input", "strides?"});
}

}  // namespace velt::graph_compiler::op
