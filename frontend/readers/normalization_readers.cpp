#include "frontend/readers/readers.h"
#include "ops/normalization/normalization_op.h"
#include "ops/normalization/spatial_norm_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// Adds a constant with a single element, in the data type of the input.
template <class Op> Tensor* add_default_constant(OperationParser<Op>& parser, std::string name, float value) {
  const half half_value = to_half(value);
  switch (parser->input("input")->data_type) {
    case VELTDataTypeFloat16:
      return parser.context.add_tensor(TensorConstant::make_fp16(std::move(name), std::span(&half_value, 1)));
    case VELTDataTypeFloat32:
      return parser.context.add_tensor(TensorConstant::make_fp32(std::move(name), std::span(&value, 1)));
    default: fail_reading("encountered unsupported input type", MessageLevel::unsupported);
  }
}

// Returns the name of a normalization in the names of default operands.
const char* default_operand_suffix(op::norm_kind norm) {
  switch (norm) {
    case op::norm_kind::batch: return "batchnorm";
    case op::norm_kind::instance: return "instance_norm";
    default: return "layernorm";
  }
}

// Binds the operands gamma and beta of a normalization, which scale and shift its results. Operations need both or
// none, so if only one is given, the other becomes a constant: 1 for gamma, 0 for beta. `parser` reads the operation of
// the model, and `parser->` accesses the new operation of the compiler.
template <class Op> void read_gamma_and_beta(OperationParser<Op>& parser) {
  Tensor* gamma = read_optional_tensor_argument(parser.context, parser.qef_op, "gamma");
  Tensor* beta = read_optional_tensor_argument(parser.context, parser.qef_op, "beta");
  if (!gamma && !beta) return;
  const bool has_both = gamma && beta;
  if (parser->norm == op::norm_kind::layer_training && !has_both)
    fail_reading("layer_norm currently does not support mixed-and-matched gamma and beta for training.",
                 MessageLevel::unsupported);
  const std::string name_suffix =
      std::string("_for:") + default_operand_suffix(parser->norm) + "(of:{" + parser->input("input")->name() + "})";
  if (!gamma) gamma = add_default_constant(parser, "_anon_default_gamma" + name_suffix, 1);
  if (!beta) beta = add_default_constant(parser, "_anon_default_beta" + name_suffix, 0);
  parser->set_input("gamma", gamma);
  parser->set_input("beta", beta);
}

template <class Op> void read_epsilon(OperationParser<Op>& parser) {
  const QEF::IRValue* epsilon = parser.find_constant_value("epsilon");
  if (!epsilon) return;
  const QEF::IRDataType type = epsilon->AsTensor().GetDataType();
  if (type != QEF::IRDataType::Fp32 && type != QEF::IRDataType::Fp16) fail_reading("Epsilon must be in {fp32, fp16}");
  parser->epsilon = parser.read_and_add_weight_scalar("epsilon");
}

void read_normalized_axes(OperationParser<op::layer_norm>& parser) {
  const size_t rank = parser->input("input")->rank();
  for (const int64_t axis : parser.read_axes("axes", rank)) parser->axes.push_back(uint64_t(axis));
  std::ranges::sort(parser->axes);
}

void read_l2_norm(OperationParser<op::spatial_norm>& parser) {
  const Tensor& x = *parser->input("input");
  if (x.rank() < 3) fail_reading("l2 norm not supported for inputs of rank less than 3.");
  const QEF::IRValue* epsilon = parser.find_constant_value("epsilon");
  if (epsilon && to_velt_data_type(epsilon->AsTensor().GetDataType()) != x.data_type)
    fail_reading("epsilon and input values must match");
  parser->epsilon = parser.read_and_add_weight_scalar("epsilon", parser->epsilon);
}

void read_local_response_norm(OperationParser<op::local_response_norm>& parser) {
  if (!parser.find_constant_value("size")) fail_reading("Failed to parse size argument");
  parser->size = parser.read_constant<int32_t>("size");
  parser->alpha = parser.read_and_add_weight_scalar("alpha", parser->alpha);
  parser->beta = parser.read_and_add_weight_scalar("beta", parser->beta);
  parser->k = parser.read_and_add_weight_scalar("k", parser->k);
}

}  // namespace

// Returns the functions that convert normalizations of the model to the compiler's operations. Each entry lists the
// names of operators, the class of the operation that is created, and the steps that initialize it. For example,
// store_input("input", "x") binds argument "x" of the operator to the input "input" of the operation.
NamedReaders normalization_readers() {
  const auto read_parameters = [](auto& parser) {
    read_gamma_and_beta(parser);
    read_epsilon(parser);
  };
  NamedReaders readers;
  add_readers(readers, {"batch_norm"},
              make_reader<op::normalization>(store_input("input", "x"), store_input("mean", "mean"),
                                             store_input("variance", "variance"), read_parameters, store_output()));
  add_readers(readers, {"instance_norm"},
              make_reader<op::normalization>(store_input("input", "x"), read_parameters, store_output()));
  add_readers(
      readers, {"layer_norm", "layer_norm_train"},
      make_reader<op::layer_norm>(store_input("input", "x"), read_normalized_axes, read_parameters, store_output()));
  add_readers(readers, {"l2_norm"},
              make_reader<op::spatial_norm>(store_input("input", "x"), read_l2_norm, store_output()));
  add_readers(
      readers, {"local_response_norm"},
      make_reader<op::local_response_norm>(store_input("input", "x"), read_local_response_norm, store_output()));
  return readers;
}

}  // namespace velt::graph_compiler
