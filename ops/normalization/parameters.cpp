// The parameters of normalizations as their kernels read them: in the type of the output, and the variance of a batch
// normalization as 1 / sqrt(variance + epsilon).
#include "foundation/element.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/static_copy.h"
#include "ops/normalization/normalization_op.h"

#include <algorithm>
#include <cmath>
#include <string_view>

namespace velt::graph_compiler::op {
namespace {

struct added_epsilon final : ComparableRecord<added_epsilon> {
  float value;
  explicit added_epsilon(float epsilon) : value(epsilon) {}
  bool operator==(const added_epsilon&) const = default;
};

// The same places on both sides. Computed in double and rounded once.
template <class To, class From>
void write_inverse_deviations(const ConstantDescriptor& output, const ConstantDescriptor& variance, double epsilon) {
  const size_t count = tensor_storage_byte_size(output) / sizeof(To);
  for (size_t i = 0; i < count; ++i) {
    const double x = to_float(reinterpret_cast<const From*>(variance.data)[i]);
    reinterpret_cast<To*>(output.data)[i] = from_double<To>(1 / std::sqrt(epsilon + x));
  }
}

bool generate_inverse_deviations(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                                 const GeneratorRecord* record) {
  const double epsilon = static_cast<const added_epsilon*>(record)->value;
  const bool from_half = inputs[0].data_type == VELTDataTypeFloat16;
  const auto write = output.data_type == VELTDataTypeFloat16
                         ? (from_half ? write_inverse_deviations<half, half> : write_inverse_deviations<half, float>)
                         : (from_half ? write_inverse_deviations<float, half> : write_inverse_deviations<float, float>);
  write(output, inputs[0], epsilon);
  return true;
}

// A constant shaped like `from`, in the type of the output.
std::unique_ptr<TensorConstant> make_constant(const normalization& op, const Tensor& from, std::string name) {
  auto constant = std::make_unique<TensorConstant>(from);
  constant->data_type = op.output("output")->data_type;
  constant->set_name(std::move(name));
  return constant;
}

// Whether folding may still make a constant of it: never of what is computed from an input of the function. Long ways
// aren't followed to their beginning.
bool may_become_constant(const Tensor& tensor, int& steps) {
  if (tensor.is_constant() || --steps < 0) return true;
  const Operation* producer = tensor.owner->unique_producer_of(&tensor);
  if (!producer || producer->must_constexpr_replace()) return producer;
  return std::ranges::all_of(producer->inputs(),
                             [&](const auto& input) { return may_become_constant(*input.second, steps); });
}

// Parameters that the kernels read in another form are rewritten, once: they have to be constants.
template <class F> int check_parameters(const normalization& op, F&& is_fixed) {
  const VELTDataType type = op.output("output")->data_type;
  for (const char* name : {"variance", "mean", "gamma", "beta"}) {
    const Tensor* given = op.find_input(name);
    if (!given || is_fixed(*given)) continue;
    if (name == std::string_view("variance"))
      return invalid(op, MessageLevel::unsupported, "batch_norm needs a variance that is a constant");
    if (given->data_type != type)
      return invalid(op, MessageLevel::unsupported,
                     op.name() + " needs " + name + " in the type of its output, or a constant");
  }
  return 0;
}

}  // namespace

int normalization::validate_parameters() const {
  return check_parameters(*this, [](const Tensor& tensor) {
    int steps = 64;
    return may_become_constant(tensor, steps);
  });
}

int normalization::repack_data(TargetUnit) {
  if (const int refusal = check_parameters(*this, [](const Tensor& tensor) { return tensor.is_constant(); }))
    return -refusal;
  if (norm == norm_kind::batch) store_inverse_deviation();
  for (const char* name : {"mean", "gamma", "beta"}) cast_parameter(name);
  return 0;
}

void normalization::store_inverse_deviation() {
  const auto& variance = static_cast<const TensorConstant&>(*input("variance"));
  auto inverse = make_constant(*this, variance, "repacked(" + variance.name() + ", for=batch_norm)");
  inverse->set_generator(generate_inverse_deviations, {variance.source}, std::make_shared<added_epsilon>(epsilon));
  remove_input("variance");
  set_input("rsqrtvar", owner->add_tensor(std::move(inverse)));
}

void normalization::cast_parameter(const char* parameter) {
  const Tensor *given = find_input(parameter), *out = output("output");
  if (!given || given->data_type == out->data_type) return;
  const std::string type(element_name(out->data_type));
  auto cast = make_constant(*this, *given, "casted(" + given->name() + ", " + type + ")");
  set_copies(*cast, {{static_cast<const TensorConstant*>(given), copy_between(view_of(*cast), view_of(*given))}});
  set_input(parameter, owner->add_tensor(std::move(cast)));
}

}  // namespace velt::graph_compiler::op
