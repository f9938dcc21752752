// Converts operators that create tensors from scalars, shapes or indices to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/data_movement/fill/fill_op.h"
#include "ops/data_movement/fill/position_ops.h"
#include "ops/data_movement/fill/range_op.h"
#include "ops/data_movement/shape_op.h"

namespace velt::graph_compiler {
namespace {

// Reads the operator `shape`. If the input has a static shape, adds a constant instead of an operation.
int parse_shape_operator(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    OperationParser<op::shape> parser(context, qef_op, opsets);
    const Tensor& input = parser.read_input("input", "x");
    const Tensor& output = parser.create_output("output");
    if (input.has_dynamic_shape()) return parser.add_operation_to_block();
    context.add_tensor(op::shape::make_shape_constant(input, output));
    return 0;
  });
}

template <class Op> numeric_constant read_int_or_float(const OperationParser<Op>& parser, const char* parameter) {
  const QEF::IRValue& value = *parser.find_constant_value(parameter);
  switch (value.AsTensor().GetDataType()) {
    case QEF::IRDataType::Bool: return int32_t{scalar_to_bool(value)};
    case QEF::IRDataType::Int32: return scalar_to_int32(value);
    case QEF::IRDataType::Fp16:
    case QEF::IRDataType::Fp32: return scalar_to_float(value);
    default: parser.fail("Unsupported data type for " + std::string(parameter));
  }
}

template <class Op> VELTDataType find_argument_type(const OperationParser<Op>& parser, const char* parameter) {
  return to_velt_data_type(parser.find_constant_value(parameter)->AsTensor().GetDataType());
}

// --- Fills ---

template <class Op> void read_fill_value(OperationParser<Op>& parser) {
  const Tensor& result = parser.create_output("output");
  if (!parser.find_constant_value("value") || !parser.context.weights_inline()) {
    if (parser.qef_op.IsParameterSet("value")) parser.read_input("value", "value");
    else parser->value = numeric_constant();
    return;
  }
  if (find_argument_type(parser, "value") != result.data_type) parser.fail("output and value data types must match");
  parser->value = read_int_or_float(parser, "value");
}

void read_fill(OperationParser<op::fill>& parser) {
  if (!parser.find_constant_value("shape")) parser.read_input("shape", "shape");
  for (const int64_t size : parser.read_ints("shape")) parser->shape.push_back(int32_t(size));
  read_fill_value(parser);
}

void read_fill_like(OperationParser<op::fill_like>& parser) {
  parser.read_input("input", "ref_tensor", 0, "Failed to parse x argument");
  read_fill_value(parser);
}

// --- Indices ---

void read_one_hot(OperationParser<op::one_hot>& parser) {
  const Tensor& indices = parser.read_input("indices", "indices");
  if (!parser.find_constant_value("one_hot_vector_size"))
    parser.read_input("one_hot_vector_size", "one_hot_vector_size");
  parser->one_hot_vector_size = parser.read_constant<int32_t>("one_hot_vector_size", -1);
  if (parser.find_constant_value("axis")) parser->axis = int32_t(parser.read_axis("axis", indices.rank() + 1, -1));
  parser->on_value = read_int_or_float(parser, "on_value");
  if (find_argument_type(parser, "off_value") != find_argument_type(parser, "on_value"))
    parser.fail("on_value and off_value data type must match");
  parser->off_value = read_int_or_float(parser, "off_value");
  if (parser.create_output("output").data_type != find_argument_type(parser, "on_value"))
    parser.fail("on_value, off_value, and output data type must match");
}

// --- Ranges ---

void read_range_bounds(OperationParser<op::range_1d>& parser) {
  const auto read_bound = [&](const char* name, std::optional<numeric_constant>& bound) {
    const QEF::IRValue* value = parser.find_constant_value(name);
    if (!value) parser.read_input(name, name);
    else if (value->AsTensor().GetDataType() == QEF::IRDataType::Int32) bound = scalar_to_int32(*value);
    else bound = scalar_to_float(*value);
  };
  read_bound("start", parser->start);
  read_bound("end", parser->end);
  read_bound("step", parser->step);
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
