#include "ops/activation/activation_op.h"

#include "foundation/decimal.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "kernels/activation/activation.h"
#include "ops/activation/records.h"
#include "ops/activation/run_activation.h"
#include "ops/arithmetic/unary_op.h"
#include "qef/shape_rules_layers.h"

#include <limits>

namespace velt::graph_compiler::op {
namespace {

VELTActivationFunction find_function_by_name(std::string_view name) {
  for (const activation_function& entry : activation_functions)
    if (!name.empty() && entry.graph_name == name) return entry.code;
  return VELTActivationFunctionIdentity;
}

// Returns 0 if input and output have the same floating-point type. Otherwise, logs an error and returns another value.
int check_floating_types(const Operation& op, const char* type_error, const char* mismatch_error,
                         uint32_t mismatch_level) {
  const VELTDataType type = op.output("output")->data_type;
  if (!is_floating(type)) return reject(op, MessageLevel::unsupported, type_error);
  if (op.input("input")->data_type != type) return reject(op, mismatch_level, mismatch_error);
  return 0;
}

IR::gen::Operation make_activation_call(const Operation& op, const TensorMap& ir_tensors, uint32_t kernel_id) {
  IR::gen::Operation call = make_kernel_call(op, ir_tensors, kernel_id, {"output"}, {"input", "alpha?", "beta?"});
  call.layout_flags = {{call.outputs[0], IR::in_use_after_operation}, {call.inputs[0], IR::in_use_during_operation}};
  return call;
}

}  // namespace

// --- One function for all elements ---

elementwise_activation::elementwise_activation(std::string_view name) : function(find_function_by_name(name)) {}

std::string elementwise_activation::to_string() const {
  const activation_function& function_info = *find_activation_function(function);
  std::string parameters;
  if (function_info.parameter_count >= 1) parameters += ", alpha=" + format_decimal(alpha);
  if (function_info.parameter_count >= 2) parameters += ", beta=" + format_decimal(beta);
  std::string text = format_call(function_info.graph_name.empty() ? "undefined" : function_info.graph_name);
  const size_t closing_parenthesis = text.size() - 1;
  return text.insert(closing_parenthesis, parameters);
}

int elementwise_activation::validate() {
  if (check_floating_types(*this, "elementwise_activation only supports fp16, bf16 and fp32 operands",
                           "elementwise_activation requires input and output types to match",
                           MessageLevel::unsupported) != 0)
    return 1;
  return check_output_has_input_shape(*this);
}

bool elementwise_activation::has_same_attributes(const Operation& other) const {
  if (kind != other.kind) return false;
  const auto& other_activation = static_cast<const elementwise_activation&>(other);
  if (function != other_activation.function || has_parameter_inputs()) return false;
  const uint8_t parameter_count = find_activation_function(function)->parameter_count;
  if (parameter_count >= 1 && alpha != other_activation.alpha) return false;
  if (parameter_count >= 2 && beta != other_activation.beta) return false;
  return true;
}

// Adds the kernel call of this operation to the serialized graph. If all shapes are static, `runs` has the loops over
// the elements, and how they are split for threads. With dynamic shapes, the loops are planned when the graph runs, and
// the only field of `runs` that is used is `use_dispatch`, which allows several threads. If alpha or beta is an input,
// 0 is stored for it.
int elementwise_activation::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor& in = *input("input");
  const Tensor& out = *output("output");
  velt_graph_activation_params params{.data_type = out.data_type,
                                      .function = function,
                                      .alpha = find_input("alpha") ? 0 : alpha,
                                      .beta = find_input("beta") ? 0 : beta,
                                      .runs = {}};
  const bool single_thread = has_single_thread_option(*this);
  uint32_t kernel_id = KERNEL_ELEMENTWISE_ACTIVATION;
  if (has_dynamic_operand(*this)) {
    kernel_id = KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC;
    params.runs.use_dispatch = !single_thread;
  } else {
    params.runs = serialize_plan(plan_activation<2>({view_of(out), view_of(in)}, function, single_thread));
  }
  IR::gen::Operation call = make_activation_call(*this, ir_tensors, kernel_id);
  call.set_parameters(params);
  builder.add_operation(std::move(call));
  return 0;
}

// --- Parameters per channel ---

// Batch and channels are the first two dimensions. Kernels for parameters per channel process the remaining, spatial
// dimensions of one channel at a time.
static constexpr size_t first_spatial_dimension = 2;

static view make_spatial_view(const Tensor& tensor) {
  view result = view_of(tensor);
  result.rank -= first_spatial_dimension;
  std::copy_n(result.size + first_spatial_dimension, result.rank, result.size);
  std::copy_n(result.stride + first_spatial_dimension, result.rank, result.stride);
  return result;
}

// Returns the loops over the spatial dimensions. Batch and channels follow them in the lists of sizes and strides, but
// don't count in `non_contig_rank` (see `velt_graph_activation_params`).
static elementwise_runs<2> make_channelwise_runs(const Tensor& out, const Tensor& in, VELTActivationFunction function,
                                                 bool single_thread) {
  elementwise_runs<2> runs =
      serialize_plan(plan_activation<2>({make_spatial_view(out), make_spatial_view(in)}, function, single_thread));
  for (size_t k = 0; k < first_spatial_dimension; ++k) {
    const size_t run_dimension = runs.non_contig_rank + k;
    runs.non_contig_size[run_dimension] = in.shape[k];
    runs.non_contig_stride[0][run_dimension] = out.strides[k];
    runs.non_contig_stride[1][run_dimension] = in.strides[k];
  }
  return runs;
}

channelwise_activation::channelwise_activation(std::string_view name)
    : function(name == "prelu" ? VELTActivationFunctionPReLUPerChannel : VELTActivationFunctionSoftplus) {}

std::string channelwise_activation::to_string() const {
  const bool is_softplus = function == VELTActivationFunctionSoftplus;
  std::string text = output("output")->name() + " = " + (is_softplus ? "softplus_parametric(" : "prelu(");
  text += input("input")->name() + ", alpha=" + input("alpha")->name();
  if (is_softplus) text += ", beta=" + input("beta")->name();
  return text + ")";
}

int channelwise_activation::validate() {
  if (check_floating_types(*this, "channelwise_activation only supports fp16, bf16 and fp32 operands",
                           "channelwise_activation requires input and output types to match", MessageLevel::error) != 0)
    return 1;
  const Tensor* const alpha = input("alpha");
  const Tensor* const beta = find_input("beta");           // null for PReLU
  if (beta && beta->data_type != alpha->data_type)
    return reject(*this, MessageLevel::error, "channelwise_activation alpha and beta must match types");
  if (!is_floating(alpha->data_type))
    return reject(*this, MessageLevel::unsupported,
                 "channelwise_activation only supports fp16, bf16 and fp32 alpha and beta");
  QEF::shape inferred_shape;
  const std::string shape_error = QEF::shape_rules::softplus_parametric(
      shape_of(*input("input")), shape_of(*alpha), shape_of(beta ? *beta : *alpha), inferred_shape);
  return check_inferred_shape(*this, shape_error, inferred_shape, *output("output"));
}

// Input and output can be any strided view. The parameters must stay contiguous.
bool channelwise_activation::can_use_view(const Tensor& tensor, const Tensor& view) const {
  const bool is_parameter = &tensor == input("alpha") || &tensor == find_input("beta");
  return !is_parameter || view.is_contiguous();
}

// Adds the kernel call of this operation to the serialized graph. If all shapes are static, `runs` has the loops over
// the elements, and how they are split for threads. With dynamic shapes, the loops are planned when the graph runs, and
// the only field of `runs` that is used is `use_dispatch`, which allows several threads.
int channelwise_activation::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor& in = *input("input");
  const Tensor& out = *output("output");
  velt_graph_activation_params params{
      .data_type = out.data_type, .function = function, .alpha = 0, .beta = 0, .runs = {}};
  const bool single_thread = has_single_thread_option(*this);
  uint32_t kernel_id = KERNEL_CHANNELWISE_ACTIVATION;
  if (has_dynamic_operand(*this)) {
    kernel_id = KERNEL_CHANNELWISE_ACTIVATION_DYNAMIC;
    params.runs.use_dispatch = !single_thread;
  } else {
    params.runs = make_channelwise_runs(out, in, function, single_thread);
  }
  IR::gen::Operation call = make_activation_call(*this, ir_tensors, kernel_id);
  call.set_parameters(params);
  builder.add_operation(std::move(call));
  return 0;
}

// --- Softmax ---

std::string softmax::to_string() const {
  const std::string softmax_text = "softmax(x=" + input("input")->name() + ", axis=" + std::to_string(axis) + ")";
  return output("output")->name() + " = " + (log_softmax ? "log( " + softmax_text + " )" : softmax_text);
}

int softmax::validate() {
  if (check_floating_types(*this, "softmax only supports fp16, bf16, and fp32 operands",
                           "softmax requires input and output types to match", MessageLevel::unsupported) != 0)
    return 1;
  if (axis >= input("input")->rank())
    return reject(*this, MessageLevel::error, "softmax: the axis lies outside the input");
  return check_output_has_input_shape(*this);
}

// Whether a logarithm can be merged into this softmax. It must be the only user of the result.
bool softmax::find_fusion() {
  if (log_softmax) return false;
  const auto* user = dynamic_cast<const unary_arithmetic*>(find_sole_user(output("output")));
  if (!user || user->function != VELTArithmeticLogWithEps) return false;
  return user->epsilon <= std::numeric_limits<float>::min();   // a larger epsilon would change the result
}

bool softmax::apply_fusion() {
  log_softmax = true;
  owner->take_over_output(find_sole_user(output("output"))->output("output"), this, "output");
  return true;
}

int softmax::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor& in = *input("input");
  const Tensor& out = *output("output");
  IR::gen::Operation call = make_activation_call(*this, ir_tensors, KERNEL_SOFTMAX);
  std::optional<velt_graph_softmax_params> params;
  if (!has_dynamic_operand(*this)) params = make_softmax_params(view_of(out), view_of(in), axis);
  if (params) {
    params->log_softmax = log_softmax;
    params->multithreaded = !has_single_thread_option(*this);
    params->compute_type = compute_type ? compute_type : out.data_type;
    call.set_parameters(*params);
  } else {
    // The kernel for dynamic shapes also supports static shapes whose dimensions can't be merged.
    call.kernel_id = KERNEL_SOFTMAX_DYNAMIC;
    call.set_parameters(velt_graph_softmax_dynamic_params{.log_softmax = log_softmax,
                                                          .multithreaded = !has_single_thread_option(*this),
                                                          .reserved = {},
                                                          .axis = static_cast<uint32_t>(axis)});
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
