// Converts the parameters of normalizations when a model is compiled. All parameters are converted to the type of the
// output. The variance of a batch normalization is replaced by 1 / sqrt(variance + epsilon).
#include "foundation/element.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/static_copy.h"
#include "ops/normalization/normalization_op.h"

#include <algorithm>
#include <cmath>
#include <string_view>

namespace velt::graph_compiler::op {
namespace {

struct epsilon_params final : ComparableParams<epsilon_params> {
  float value;
  explicit epsilon_params(float epsilon) : value(epsilon) {}
  bool operator==(const epsilon_params&) const = default;
};

// Writes 1 / sqrt(variance + epsilon) for each channel, computed in double precision and rounded once.
template <class Out, class In>
void write_inverse_deviations(const ConstantDescriptor& output, const ConstantDescriptor& variance, double epsilon) {
  const size_t count = tensor_storage_byte_size(output) / sizeof(Out);
  for (size_t i = 0; i < count; ++i) {
    const double x = to_float(reinterpret_cast<const In*>(variance.data)[i]);
    reinterpret_cast<Out*>(output.data)[i] = from_double<Out>(1 / std::sqrt(epsilon + x));
  }
}

// Generates the constant that replaces the variance. Returns true, as generators do if they succeed.
bool generate_inverse_deviations(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                                 const GeneratorParams* params) {
  const double epsilon = static_cast<const epsilon_params*>(params)->value;
  const ConstantDescriptor& variance = inputs[0];
  const auto write_as = [&]<class Out>(Out) {
    if (variance.data_type == VELTDataTypeFloat16) write_inverse_deviations<Out, half>(output, variance, epsilon);
    else write_inverse_deviations<Out, float>(output, variance, epsilon);
  };
  if (output.data_type == VELTDataTypeFloat16) write_as(half{});
  else write_as(float{});
  return true;
}

// Returns a constant with the shape of `prototype` and the type of the operation's output. The caller must set its
// data.
std::unique_ptr<TensorConstant> make_constant_like(const normalization& op, const Tensor& prototype, std::string name) {
  auto constant = std::make_unique<TensorConstant>(prototype);
  constant->data_type = op.output("output")->data_type;
  constant->set_name(std::move(name));
  return constant;
}

// Whether a tensor is constant, or constant folding may replace it by a constant later. Returns false if the tensor
// depends on an input of the function. To save time, returns true once `remaining_visits` operations have been visited.
bool may_become_constant(const Tensor& tensor, int& remaining_visits) {
  if (tensor.is_constant()) return true;
  --remaining_visits;
  if (remaining_visits < 0) return true;
  const Operation* producer = tensor.owner->unique_producer_of(&tensor);
  if (!producer) return false;
  if (producer->must_constexpr_replace()) return true;
  return std::ranges::all_of(producer->inputs(),
                             [&](const auto& input) { return may_become_constant(*input.second, remaining_visits); });
}

// Logs an error and returns its code if a parameter of a normalization has to be converted, but isn't constant. Returns
// 0 otherwise.
template <class F> int check_parameter_types(const normalization& op, F&& is_constant) {
  const VELTDataType type = op.output("output")->data_type;
  for (const char* name : {"variance", "mean", "gamma", "beta"}) {
    const Tensor* parameter = op.find_input(name);
    if (!parameter || is_constant(*parameter)) continue;
    if (name == std::string_view("variance"))
      return reject(op, MessageLevel::unsupported, "batch_norm needs a variance that is a constant");
    if (parameter->data_type != type)
      return reject(op, MessageLevel::unsupported,
                    op.name() + " needs " + name + " in the type of its output, or a constant");
  }
  return 0;
}

}  // namespace

int normalization::validate_parameters() const {
  return check_parameter_types(*this, [](const Tensor& tensor) {
    int remaining_visits = 64;
    return may_become_constant(tensor, remaining_visits);
  });
}

int normalization::repack_data(TargetUnit) {
  const int status = check_parameter_types(*this, [](const Tensor& tensor) { return tensor.is_constant(); });
  if (status != 0) return -status;
  if (norm == norm_kind::batch) replace_variance_by_inverse_deviation();
  for (const char* name : {"mean", "gamma", "beta"}) cast_parameter_to_output_type(name);
  return 0;
}

void normalization::replace_variance_by_inverse_deviation() {
  const auto& variance = static_cast<const TensorConstant&>(*input("variance"));
  auto inverse = make_constant_like(*this, variance, "repacked(" + variance.name() + ", for=batch_norm)");
  inverse->set_generator(generate_inverse_deviations, {variance.source}, std::make_shared<epsilon_params>(epsilon));
  remove_input("variance");
  set_input("rsqrtvar", owner->add_tensor(std::move(inverse)));
}

void normalization::cast_parameter_to_output_type(const char* name) {
  const Tensor* parameter = find_input(name);
  const VELTDataType type = output("output")->data_type;
  if (!parameter || parameter->data_type == type) return;
  const std::string type_name(element_name(type));
  auto cast = make_constant_like(*this, *parameter, "casted(" + parameter->name() + ", " + type_name + ")");
  const auto copy = plan_static_copy(view_of(*cast), view_of(*parameter));
  set_copy_generator(*cast, {{static_cast<const TensorConstant*>(parameter), copy}});
  set_input(name, owner->add_tensor(std::move(cast)));
}

}  // namespace velt::graph_compiler::op
