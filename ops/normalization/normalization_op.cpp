#include "ops/normalization/normalization_op.h"

#include "foundation/decimal.h"
#include "foundation/target.h"
#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/normalization/records.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

struct kernel_ids { uint32_t id, single_thread_id; };
// The kernels of each `norm_kind`, in the order of the enumerators. `for_any_axes` is for layer normalizations over
// other dimensions than the last ones.
struct norm_kernels { std::string_view name; kernel_ids for_last_axes, for_any_axes = {}; };
constexpr norm_kernels norm_kernel_table[] = {
    {"batch_norm", {KERNEL_BATCHNORM, KERNEL_BATCHNORM_ST}},
    {"instance_norm", {KERNEL_INSTANCENORM, KERNEL_INSTANCENORM_ST}},
    {"layer_norm", {KERNEL_LAYERNORM, KERNEL_LAYERNORM_ST}, {KERNEL_LAYERNORM_V2, KERNEL_LAYERNORM_V2_ST}},
    {"layer_norm_train", {KERNEL_LAYERNORM_TRAIN, KERNEL_LAYERNORM_TRAIN_ST},
     {KERNEL_LAYERNORM_V2_TRAIN, KERNEL_LAYERNORM_V2_TRAIN_ST}},
    {"channel_norm", {KERNEL_CHANNELNORM, KERNEL_CHANNELNORM_ST}},
    {"channel_norm_v2", {KERNEL_CHANNELNORM_V2, KERNEL_CHANNELNORM_V2_ST}},
};
constexpr kernel_ids matrix_extension_kernels = {KERNEL_CHANNELNORM_V2_SME2, KERNEL_CHANNELNORM_V2_ST_SME2};

const norm_kernels& find_norm_kernels(norm_kind kind) { return norm_kernel_table[static_cast<size_t>(kind)]; }
uint32_t choose_kernel_id(const Operation& op, const kernel_ids& ids) {
  return has_single_thread_option(op) ? ids.single_thread_id : ids.id;
}

bool is_supported_norm_type(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16; }

// Whether both tensors have the same type, static shape and strides.
bool has_same_type_and_layout(const Tensor& a, const Tensor& b) {
  return a.data_type == b.data_type && a.shape == b.shape && a.strides == b.strides && !a.has_dynamic_shape() &&
         !a.has_dynamic_strides();
}

}  // namespace

normalization::normalization(std::string_view name)
    : norm(static_cast<norm_kind>(std::ranges::find(norm_kernel_table, name, &norm_kernels::name) -
                                  norm_kernel_table)) {}

std::string normalization::name() const { return std::string(find_norm_kernels(norm).name); }

std::string normalization::to_string() const {
  std::string text = output("output")->name() + " = " + name() + "(input=" + input("input")->name();
  for (const char* parameter : {"mean", "addend", "rsqrtvar", "variance", "gamma", "beta"})
    if (const Tensor* tensor = find_input(parameter)) text += std::string(", ") + parameter + "=" + tensor->name();
  return text + describe_axes() + ", eps=" + format_decimal(epsilon) + ")";
}

int normalization::validate() {
  const VELTDataType type = output("output")->data_type;
  if (!is_supported_norm_type(type))
    return reject(*this, MessageLevel::unsupported, "normalization op only supports fp32, fp16");
  for (const auto& [binding, tensor] : inputs()) {
    if (binding == "input" && tensor->data_type != type)
      return reject(*this, MessageLevel::unsupported, "normalization op requires input and output types to match");
    if (!is_supported_norm_type(tensor->data_type))
      return reject(*this, MessageLevel::unsupported, "normalization op only supports {FP16, FP32} parameters");
  }
  if (!(epsilon >= 0)) return reject(*this, MessageLevel::error, name() + ": epsilon is negative or not a number");
  if (const int status = validate_parameters()) return status;
  return check_shapes();
}

namespace {

// The shape of an optional input of an operation.
class optional_shape {
 public:
  optional_shape(const Operation& op, std::string_view input_name) {
    if (const Tensor* tensor = op.find_input(input_name)) shape_ = shape_of(*tensor);
  }
  // Returns null if the input doesn't exist.
  const QEF::shape* get() const { return shape_ ? &*shape_ : nullptr; }

 private:
  std::optional<QEF::shape> shape_;
};

}  // namespace

int normalization::check_shapes() const {
  const QEF::shape input_shape = shape_of(*input("input"));
  const optional_shape gamma(*this, "gamma"), beta(*this, "beta");
  QEF::shape inferred_shape;
  std::string shape_error;
  if (norm == norm_kind::batch)
    shape_error = QEF::shape_rules::batch_norm(input_shape, shape_of(*input("mean")), shape_of(*input("variance")),
                                               gamma.get(), beta.get(), inferred_shape);
  else shape_error = QEF::shape_rules::instance_norm(input_shape, gamma.get(), beta.get(), inferred_shape);
  return check_inferred_shape(*this, shape_error, inferred_shape, *output("output"));
}

// Input and output can be any strided view. The parameters of the normalization must be contiguous.
bool normalization::can_use_view(const Tensor& tensor, const Tensor& view) const {
  for (const char* parameter : {"mean", "rsqrtvar", "variance", "gamma", "beta"})
    if (find_input(parameter) == &tensor) return view.is_contiguous();
  return Operation::can_use_view(tensor, view);
}

SupportedUnits normalization::supported_target_units() const {
  if (norm != norm_kind::channel_v2) return {};
  constexpr uint32_t min_matrix_extension = 0x20000000;  // first version of the matrix extension that has a kernel
  constexpr int64_t required_row_length = 128;
  const Tensor& out = *output("output");
  const bool has_matrix_extension = get_target_hardware(target_of(*this)).matrix_extension >= min_matrix_extension;
  const bool has_kernel =
      out.data_type == VELTDataTypeFloat16 && out.rank() != 0 && out.shape.back() == required_row_length;
  uint32_t units = SupportedUnits::Default;
  if (has_matrix_extension && has_kernel) units |= SupportedUnits::SME;
  return {.unit_mask = units, .prefers_accelerator = true};
}

// --- Code generation ----------------------------------------------------------------------------------

void normalization::set_kernel_and_parameters(IR::gen::Operation& call, TargetUnit unit) const {
  const bool uses_matrix_extension = norm == norm_kind::channel_v2 && unit == TargetUnit::SME;
  const kernel_ids& ids = uses_matrix_extension ? matrix_extension_kernels : find_norm_kernels(norm).for_last_axes;
  call.kernel_id = choose_kernel_id(*this, ids);
  if (norm == norm_kind::batch)
    call.set_parameters(velt_graph_batchnorm_params{.activation = fused_activation(activation)});
  else
    call.set_parameters(
        velt_graph_norm_params{.epsilon = stored_epsilon(), .activation = fused_activation(activation)});
}

// Adds the kernel call of this operation to the serialized graph. `call` refers to the tensors by their descriptions in
// the graph (`ir_tensors`). The kernel finds the optional inputs by their order (`find_norm_input_indices`).
int normalization::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  constexpr uint32_t id_is_set_later = 0;
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, id_is_set_later, {"output"}, {"input"});
  const auto add_input = [&](const char* name) {
    if (const Tensor* tensor = find_input(name)) call.inputs.push_back(ir_tensors.at(tensor));
  };
  for (const char* name : {"mean", "rsqrtvar", "beta", "gamma"}) add_input(name);
  if (norm != norm_kind::batch) add_input("epsilon");  // for batch normalization, epsilon is already part of "rsqrtvar"
  add_input("addend");
  set_kernel_and_parameters(call, unit);
  // An output that is only in use after the operation may overwrite an input that is only in use during it. Kernels
  // over the channels don't support this.
  const bool is_channel_norm = norm == norm_kind::channel || norm == norm_kind::channel_v2;
  if (!is_channel_norm) {
    call.layout_flags[call.outputs[0]] = IR::in_use_after_operation;
    const Tensor* addend = find_input("addend");
    if (addend && activation.function == 0 && has_same_type_and_layout(*addend, *output("output")))
      call.layout_flags[ir_tensors.at(addend)] = IR::in_use_during_operation;
  }
  builder.add_operation(std::move(call));
  return 0;
}

// --- Layer normalization ------------------------------------------------------------------------------

std::string layer_norm::describe_axes() const { return ", axes=" + format_list(axes); }

int layer_norm::check_shapes() const {
  const optional_shape gamma(*this, "gamma"), beta(*this, "beta");
  QEF::shape inferred_shape;
  const std::string shape_error =
      QEF::shape_rules::layer_norm(shape_of(*input("input")), gamma.get(), beta.get(),
                                   std::span<const uint64_t>(axes), inferred_shape);
  return check_inferred_shape(*this, shape_error, inferred_shape, *output("output"));
}

void layer_norm::set_kernel_and_parameters(IR::gen::Operation& call, TargetUnit) const {
  const size_t first_axis = input("input")->rank() - axes.size();
  const bool covers_last_axes = axes.empty() || axes.front() == first_axis;
  if (covers_last_axes) set_kernel_for_last_axes(call, first_axis);
  else set_kernel_for_any_axes(call);
}

void layer_norm::set_kernel_for_any_axes(IR::gen::Operation& call) const {
  uint32_t axes_mask = 0;
  for (const uint64_t axis : axes) axes_mask |= 1u << axis;
  call.kernel_id = choose_kernel_id(*this, find_norm_kernels(norm).for_any_axes);
  call.set_parameters(velt_graph_layernorm_v2_params{
      .axes_mask = axes_mask, .epsilon = stored_epsilon(), .activation = fused_activation(activation)});
}

// Sets the kernel and the parameters of a layer normalization over the dimensions from `first_axis` to the last one. In
// the parameters, `outer` is the product of the static sizes before `first_axis`, and `inner` the product of those from
// this axis on. A negative size is only known when the graph runs. It isn't part of a product, but sets a flag.
void layer_norm::set_kernel_for_last_axes(IR::gen::Operation& call, size_t first_axis) const {
  const Tensor& in = *input("input");
  velt_graph_layernorm_params params = {.outer = 1,
                                        .inner = 1,
                                        .axis = static_cast<uint32_t>(first_axis),
                                        .outer_dynamic = false,
                                        .inner_dynamic = false,
                                        .reserved = {},
                                        .epsilon = stored_epsilon(),
                                        .activation = fused_activation(activation)};
  for (size_t k = 0; k < in.rank(); ++k) {
    const bool is_outer = k < first_axis;
    uint64_t& static_size = is_outer ? params.outer : params.inner;
    uint8_t& has_dynamic_size = is_outer ? params.outer_dynamic : params.inner_dynamic;
    if (in.shape[k] < 0) has_dynamic_size = true;
    else static_size *= static_cast<uint64_t>(in.shape[k]);
  }
  call.kernel_id = choose_kernel_id(*this, find_norm_kernels(norm).for_last_axes);
  call.set_parameters(params);
}

}  // namespace velt::graph_compiler::op
