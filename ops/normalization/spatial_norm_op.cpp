/*
 * Turns normalization operators into kernel calls of the compiled graph, in two steps. validate()
 * compares the operands' types and shapes and returns what reject() or the shape check gives.
 * generate_ir() then builds one call from the output, the input and the optional parameter
 * tensors, attaches a parameter struct and moves the call into the builder. It relies on
 * validate() for the sign of epsilon, but checks the mode, the rank and the presence of "scale"
 * itself.
 */
#include "ops/normalization/spatial_norm_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/one_thread.h"
#include "qef/shape_rules_layers.h"

namespace velt::graph_compiler::op {
namespace {

// Doesn't fail for an unknown name, and validate() doesn't look at the mode either. The operation
// is stopped in generate_ir().
spatial_norm_mode find_mode_by_name(std::string_view name) {
  if (name == "l2_norm") return spatial_norm_mode::l2_norm;
  if (name == "rms_norm") return spatial_norm_mode::rms_norm;
  if (name == "written_rms_norm") return spatial_norm_mode::written_rms_norm;
  return spatial_norm_mode::unspecified;
}

}  // namespace

// --- L2 and RMS ---------------------------------------------------------------------------------------

spatial_norm::spatial_norm(std::string_view name) : mode(find_mode_by_name(name)) {}

std::string spatial_norm::to_string() const {
  const char* const function_name = mode == spatial_norm_mode::l2_norm ? "l2_norm" : "rms_norm";
  return output("output")->name() + " = " + function_name + "(" + input("input")->name() + ")";
}

int spatial_norm::validate() {
  const VELTDataType type = output("output")->data_type;
  if (!is_floating(type)) return reject(*this, MessageLevel::unsupported, "l2_norm op only supports bf16, fp32, fp16");
  // "scale" may be absent here, even for RMS modes, which can't do without it in generate_ir().
  const Tensor* scale = find_input("scale");
  if (input("input")->data_type != type || (scale && scale->data_type != type))
    return reject(*this, MessageLevel::unsupported,
                 "L2-normalization op requires all input parameters types to match output type.");
  // The negated comparison also catches NaN, for which `epsilon < 0` would be false. Zero is
  // accepted.
  if (!(epsilon >= 0)) return reject(*this, MessageLevel::error, kind + ": epsilon is negative or not a number");
  return check_output_has_input_shape(*this);
}

// A written_rms_norm must keep contiguous operands, because strided rows are summed in another order.
bool spatial_norm::can_use_view(const Tensor& tensor, const Tensor& view) const {
  if (mode == spatial_norm_mode::written_rms_norm && !view.is_contiguous()) return false;
  return Operation::can_use_view(tensor, view);
}

// Adds the kernel call of an L2 or RMS normalization to the serialized graph. The kernel normalizes the dimensions from
// `axis` to the last one together. Epsilon is an input of the call, or one of its stored parameters.
int spatial_norm::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  // Failures are returned as the negated result of reject(), whereas validate() returns that
  // result unchanged.
  const auto fail = [&](const char* text) { return -reject(*this, MessageLevel::error, text); };
  const size_t rank = input("input")->rank();
  if (mode == spatial_norm_mode::unspecified)
    return fail("spatial_norm::generate_ir: Cannot generate IR for unspecified spatial norm op.");
  const bool is_rms = mode != spatial_norm_mode::l2_norm;
  // The axis below is `rank - 3` in unsigned arithmetic, so a smaller rank would wrap around to a
  // huge axis. Rank 3 gives axis 0. The check for rank 0 in RMS modes prevents the same for `rank
  // - 1`.
  if (!is_rms && rank <= 2) return fail("spatial_norm::generate_ir: Input rank must be 3 or higher for l2 norm.");
  if (is_rms && (rank == 0 || !find_input("scale"))) return fail("RMSNorm: Missing scale tensor.");

  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_SPATIAL_NORM, {"output"}, {"input"});
  // The order of the inputs is fixed: input, epsilon, scale. An absent tensor leaves no gap, so
  // "scale" comes second or third.
  for (const char* parameter : {"epsilon", "scale"})
    if (const Tensor* tensor = find_input(parameter)) call.inputs.push_back(ir_tensors.at(tensor));
  constexpr float epsilon_is_input = -1;
  // -1 can't be confused with a real epsilon, because validate() rejects negative values.
  const float stored_epsilon = find_input("epsilon") ? epsilon_is_input : epsilon;
  // For an input of rank 4, RMS starts at axis 3 and L2 at axis 1.
  const size_t normalized_axis_count = is_rms ? 1 : 3;   // the last dimension, or a whole image
  set_kernel_params(call, *this,
                    velt_graph_spatial_norm_params{.mode = mode,
                                                   .epsilon = stored_epsilon,
                                                   .axis = static_cast<uint32_t>(rank - normalized_axis_count),
                                                   .root_epsilon = root_epsilon});
  builder.add_operation(std::move(call));
  return 0;
}

// --- Local response -----------------------------------------------------------------------------------

std::string local_response_norm::to_string() const {
  return output("output")->name() + " = local_response_norm(input=" + input("input")->name() + ")";
}

int local_response_norm::validate() {
  const VELTDataType type = output("output")->data_type;
  if (!is_floating(type))
    return reject(*this, MessageLevel::unsupported, "normalization op only supports bf16, fp32, fp16");
  if (input("input")->data_type != type)
    return reject(*this, MessageLevel::unsupported,
                 "normalization op requires all input parameter types to match output type");
  QEF::shape inferred_shape;
  const std::string shape_error =
      QEF::shape_rules::local_response_norm(shape_of(*input("input")), size, inferred_shape);
  return check_inferred_shape(*this, shape_error, inferred_shape, *output("output"));
}

int local_response_norm::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_LOCAL_RESPONSE_NORM, {"output"}, {"input"});
  // Tensors that exist are appended in this order, without gaps. Unlike epsilon above, the stored
  // values get no marker: the struct below holds alpha, beta and k even if they are also inputs.
  for (const char* parameter : {"alpha", "beta", "k"})
    if (const Tensor* tensor = find_input(parameter)) call.inputs.push_back(ir_tensors.at(tensor));
  set_kernel_params(call, *this,
                    velt_graph_local_response_norm_params{.size = size, .alpha = alpha, .beta = beta, .k = k});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
