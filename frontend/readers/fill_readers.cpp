// Converts operators that create tensors from scalars, shapes or indices to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/data_movement/fill/fill_op.h"
#include "ops/data_movement/fill/position_ops.h"
#include "ops/data_movement/fill/range_op.h"
#include "ops/data_movement/shape_op.h"

namespace velt::graph_compiler {
namespace {

// Reads the operator `shape`. If the input has a static shape, adds a constant instead of an operation.
void parse_shape_operator(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  OperationParser<op::shape> parser(context, qef_op, opsets);
  const Tensor& input = parser.read_input("input", "x");
  const Tensor& output = parser.create_output("output");
  if (input.has_dynamic_shape()) parser.add_operation_to_block();
  else context.add_tensor(op::shape::make_shape_constant(input, output));
}

template <class Op> numeric_constant read_int_or_float(const OperationParser<Op>& parser, const char* parameter) {
  const QEF::IRValue& value = *parser.find_constant_value(parameter);
  switch (value.AsTensor().GetDataType()) {
    case QEF::IRDataType::Bool: return int32_t{scalar_to_bool(value)};
    case QEF::IRDataType::Int32: return scalar_to_int32(value);
    case QEF::IRDataType::Fp16:
    case QEF::IRDataType::Fp32: return scalar_to_float(value);
    default: fail_reading("Unsupported data type for " + std::string(parameter));
  }
}

template <class Op> VELTDataType find_argument_type(const OperationParser<Op>& parser, const char* parameter) {
  return to_velt_data_type(parser.find_constant_value(parameter)->AsTensor().GetDataType());
}

// --- Fills ---

// Reads the value that all elements of the result get. A constant value is stored in the new operation. If it isn't
// constant, or if the weights are in a separate file, it becomes an input of the operation. `parser` reads the
// operation of the model, and `parser->` accesses the new operation of the compiler.
template <class Op> void read_fill_value(OperationParser<Op>& parser) {
  const Tensor& result = parser.create_output("output");
  if (!parser.qef_op.IsParameterSet("value")) {
    parser->value = numeric_constant();
    return;
  }
  const bool can_store_value = parser.find_constant_value("value") && parser.context.weights_inline();
  if (!can_store_value) {
    parser.read_input("value", "value");
    return;
  }
  if (find_argument_type(parser, "value") != result.data_type) fail_reading("output and value data types must match");
  parser->value = read_int_or_float(parser, "value");
}

void read_fill(OperationParser<op::fill>& parser) {
  if (!parser.find_constant_value("shape")) parser.read_input("shape", "shape");
  for (const int64_t size : parser.read_ints("shape")) parser->shape.push_back(int32_t(size));
  read_fill_value(parser);
}

void read_fill_like(OperationParser<op::fill_like>& parser) {
  parser.read_input("input", "ref_tensor", {.message = "Failed to parse x argument"});
  read_fill_value(parser);
}

// --- Indices ---

// Reads the operator `one_hot`, which replaces each index by a vector that has `on_value` at this index, and
// `off_value` elsewhere. The length of the vector is an input if it isn't constant. `parser` reads the operation of the
// model, and `parser->` accesses the new operation of the compiler.
void read_one_hot(OperationParser<op::one_hot>& parser) {
  const Tensor& indices = parser.read_input("indices", "indices");
  const bool has_static_size = parser.find_constant_value("one_hot_vector_size");
  if (!has_static_size) parser.read_input("one_hot_vector_size", "one_hot_vector_size");
  parser->one_hot_vector_size = parser.read_constant<int32_t>("one_hot_vector_size", -1);
  const size_t result_rank = indices.rank() + 1;
  if (parser.find_constant_value("axis")) parser->axis = int32_t(parser.read_axis("axis", result_rank));

  const VELTDataType type = find_argument_type(parser, "on_value");
  parser->on_value = read_int_or_float(parser, "on_value");
  if (find_argument_type(parser, "off_value") != type) fail_reading("on_value and off_value data type must match");
  parser->off_value = read_int_or_float(parser, "off_value");
  if (parser.create_output("output").data_type != type)
    fail_reading("on_value, off_value, and output data type must match");
}

// --- Ranges ---

// Returns a constant bound. Binds it as an input and returns nullopt if it is only known at run time.
std::optional<numeric_constant> read_range_bound(OperationParser<op::range_1d>& parser, const char* name) {
  const QEF::IRValue* value = parser.find_constant_value(name);
  if (!value) {
    parser.read_input(name, name);
    return std::nullopt;
  }
  if (value->AsTensor().GetDataType() == QEF::IRDataType::Int32) return scalar_to_int32(*value);
  return scalar_to_float(*value);
}

void read_range_bounds(OperationParser<op::range_1d>& parser) {
  parser->start = read_range_bound(parser, "start");
  parser->end = read_range_bound(parser, "end");
  parser->step = read_range_bound(parser, "step");
  parser.create_output("output");
}

}  // namespace

NamedReaders fill_readers() {
  return {{"fill", make_reader<op::fill>(read_fill)},
          {"fill_like", make_reader<op::fill_like>(read_fill_like)},
          {"non_zero", make_reader<op::non_zero>(store_input("input", "x"), store_output())},
          {"one_hot", make_reader<op::one_hot>(read_one_hot)},
          {"range_1d", make_reader<op::range_1d>(read_range_bounds)},
          {"shape", parse_shape_operator}};
}

}  // namespace velt::graph_compiler
