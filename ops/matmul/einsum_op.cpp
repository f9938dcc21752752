#include "ops/matmul/einsum_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"
#include "ops/matmul/back_end.h"
#include "ops/matmul/records.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>
#include <cstring>

namespace velt::graph_compiler::op {

// --- einsum ---

std::string einsum::to_string() const {
  std::string input_names;
  for (const auto& [name, tensor] : inputs()) {
    if (!input_names.empty()) input_names += ",";
    input_names += tensor->name();
  }
  return output("output")->name() + " = einsum(values=[" + input_names + "], equation=" + equation + ")";
}

// Checks the types, the characters of the equation, and the shape of the output. Returns 0, or another value after
// logging an error.
int einsum::validate() {
  const Tensor& out = *output("output");
  if (out.data_type != VELTDataTypeFloat16 && out.data_type != VELTDataTypeFloat32)
    return reject(*this, MessageLevel::unsupported, "einsum op only supports FP16, FP32 operands");
  std::vector<QEF::shape> input_shapes;
  for (const auto& [name, tensor] : inputs()) {
    if (tensor->data_type != out.data_type)
      return reject(*this, MessageLevel::unsupported, "einsum op requires output type to match input type");
    input_shapes.push_back(shape_of(*tensor));
  }
  constexpr std::string_view valid_characters = "abcdefghijklmnopqrstuvwxyz ,->_";
  if (equation.find_first_not_of(valid_characters) != std::string::npos)
    return reject(*this, MessageLevel::unsupported, "einsum op equation not valid");
  return infer_and_check_shape(*this, out, QEF::shape_rules::einsum, input_shapes, equation);
}

namespace {

// Splits a text at the first separator. Without a separator, the second part is empty.
std::pair<std::string_view, std::string_view> split_at(std::string_view text, std::string_view separator) {
  const size_t position = text.find(separator);
  if (position == std::string_view::npos) return {text, {}};
  return {text.substr(0, position), text.substr(position + separator.size())};
}

}  // namespace

// Adds the kernel call to the serialized graph. Its parameters have the subscripts of an equation such as "ij,jk->ik"
// as separate texts. With a single input, `subscript1` is empty.
int einsum::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const auto [input_subscripts, output_subscript] = split_at(equation, "->");
  const auto [subscript0, subscript1] = split_at(input_subscripts, ",");
  velt_graph_einsum_params params{};
  // `validate` has checked that subscripts are short enough to be stored with a 0 at the end.
  subscript0.copy(params.input0, sizeof(params.input0) - 1);
  subscript1.copy(params.input1, sizeof(params.input1) - 1);
  output_subscript.copy(params.output, sizeof(params.output) - 1);
  params.compute_type = resolve_compute_type(*this);
  params.single_thread = has_single_thread_option(*this);
  const uint32_t kernel = input_count == 1 ? KERNEL_EINSUM_ONE_INPUT : KERNEL_EINSUM_TWO_INPUT;
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, kernel);
  call.set_parameters(params);
  builder.add_operation(std::move(call));
  return 0;
}

// --- dot_product ---

std::string dot_product::to_string() const {
  return output("output")->name() + " = dot_product(" + input("input0")->name() + ", " + input("input1")->name() + ")";
}

// Checks that the inputs are vectors of the same length, and the output a single value. Negative sizes are only known
// at run time. Returns 0, or another value after logging an error.
int dot_product::validate() {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  // bf16 occurs if a graph is converted to compute in bf16. For bf16 models, the reader creates a matmul instead.
  for (const Tensor* tensor : {&x, &y, &out})
    if (!is_floating(tensor->data_type))
      return reject(*this, MessageLevel::unsupported, "dot_product only supports fp16 and fp32 operands");
  const bool are_vectors = x.rank() == 1 && y.rank() == 1;
  const bool have_equal_lengths =
      are_vectors && (x.shape[0] < 0 || y.shape[0] < 0 || x.shape[0] == y.shape[0]);
  if (!have_equal_lengths || out.num_elements() != 1)
    return reject(*this, MessageLevel::error, "dot_product needs two vectors of one length");
  return 0;
}

int dot_product::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const velt_graph_dot_product_params params{.compute_type = resolve_compute_type(*this),
                                             .single_thread = has_single_thread_option(*this)};
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_DOT_PRODUCT_GENERIC, params, {"output"},
                          {"input0", "input1"});
}

}  // namespace velt::graph_compiler::op
