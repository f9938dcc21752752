// The parameters of normalizations as their kernels read them: in the type of the output, and the variance of a batch
// normalization as 1 / sqrt(variance + epsilon).
#include "foundation/element.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/static_copy.h"
#include "ops/normalization/normalization_op.h"

#include <cmath>

namespace velt::graph_compiler::op {
namespace {

struct added_epsilon final : GeneratorRecord {
  float value;
  explicit added_epsilon(float epsilon) : value(epsilon) {}
  bool equals(const GeneratorRecord& other) const override {
    return value == static_cast<const added_epsilon&>(other).value;
  }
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

}  // namespace

int normalization::repack_data(TargetUnit) {
  if (norm == norm_kind::batch) {
    if (!input("variance")->is_constant())
      return -invalid(*this, MessageLevel::unsupported, "batch_norm needs a variance that is a constant");
    store_inverse_deviation();
    if (const int status = cast_parameter("mean")) return status;
  }
  const int status = cast_parameter("gamma");
  return status ? status : cast_parameter("beta");
}

void normalization::store_inverse_deviation() {
  const auto& variance = static_cast<const TensorConstant&>(*input("variance"));
  auto inverse = make_constant(*this, variance, "repacked(" + variance.name() + ", for=batch_norm)");
  inverse->set_generator(generate_inverse_deviations, {variance.source}, std::make_shared<added_epsilon>(epsilon));
  remove_input("variance");
  set_input("rsqrtvar", owner->add_tensor(std::move(inverse)));
}

int normalization::cast_parameter(const char* parameter) {
  const Tensor *given = find_input(parameter), *out = output("output");
  if (!given || given->data_type == out->data_type) return 0;
  if (!given->is_constant())
    return -invalid(*this, MessageLevel::unsupported,
                   name() + " needs " + parameter + " in the type of its output, or a constant");
  const std::string type(element_name(out->data_type));
  auto cast = make_constant(*this, *given, "casted(" + given->name() + ", " + type + ")");
  set_copies(*cast, {{static_cast<const TensorConstant*>(given), copy_between(view_of(*cast), view_of(*given))}});
  set_input(parameter, owner->add_tensor(std::move(cast)));
  return 0;
}

}  // namespace velt::graph_compiler::op
