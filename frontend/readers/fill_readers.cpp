// Readers of operators that create tensors from scalars, shapes or indices.
#include "frontend/readers/readers.h"
#include "ops/data_movement/fill/fill_op.h"
#include "ops/data_movement/fill/position_ops.h"
#include "ops/data_movement/fill/range_op.h"
#include "ops/data_movement/shape_op.h"

namespace velt::graph_compiler {
namespace {

// If all sizes are static, the shape becomes a constant.
int parse_shape(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return catch_read_failure(context, source, [&] {
    OperationParser<op::shape> parser(context, source, names);
    const Tensor& input = parser.input("input", "x");
    const Tensor& sizes = parser.output("output");
    if (input.has_dynamic_shape()) return parser.finish();
    context.add_tensor(op::shape::make_shape_constant(input, sizes));
    return 0;
  });
}

template <class Op> model_number read_number(const OperationParser<Op>& parser, const char* parameter) {
  const QEF::IRValue& value = *parser.value(parameter);
  switch (value.AsTensor().GetDataType()) {
    case QEF::IRDataType::Bool: return int32_t{scalar_to_bool(value)};
    case QEF::IRDataType::Int32: return scalar_to_int32(value);
    case QEF::IRDataType::Fp16:
    case QEF::IRDataType::Fp32: return scalar_to_float(value);
    default: parser.fail("Unsupported data type for " + std::string(parameter));
  }
}

template <class Op> VELTDataType type_of(const OperationParser<Op>& parser, const char* parameter) {
  return velt_data_type(parser.value(parameter)->AsTensor().GetDataType());
}

// --- Fills ---

template <class Op> void read_value(OperationParser<Op>& parser) {
  const Tensor& result = parser.output("output");
  if (!parser.value("value") || !parser.context.weights_inline()) {
    if (parser.source.IsParameterSet("value")) parser.input("value", "value");
    else parser->value = model_number();
    return;
  }
  if (type_of(parser, "value") != result.data_type) parser.fail("output and value data types must match");
  parser->value = read_number(parser, "value");
}

void read_fill(OperationParser<op::fill>& parser) {
  if (!parser.value("shape")) parser.input("shape", "shape");
  for (const int64_t size : parser.ints("shape")) parser->shape.push_back(int32_t(size));
  read_value(parser);
}

void read_fill_like(OperationParser<op::fill_like>& parser) {
  parser.input("input", "ref_tensor", 0, "Failed to parse x argument");
  read_value(parser);
}

// --- Indices ---

void read_one_hot(OperationParser<op::one_hot>& parser) {
  const Tensor& indices = parser.input("indices", "indices");
  if (!parser.value("one_hot_vector_size")) parser.input("one_hot_vector_size", "one_hot_vector_size");
  parser->one_hot_vector_size = parser.constant<int32_t>("one_hot_vector_size", -1);
  if (parser.value("axis")) parser->axis = int32_t(parser.axis("axis", indices.rank() + 1, -1));
  parser->on_value = read_number(parser, "on_value");
  if (type_of(parser, "off_value") != type_of(parser, "on_value"))
    parser.fail("on_value and off_value data type must match");
  parser->off_value = read_number(parser, "off_value");
  if (parser.output("output").data_type != type_of(parser, "on_value"))
    parser.fail("on_value, off_value, and output data type must match");
}

// --- Ranges ---

void read_bounds(OperationParser<op::range_1d>& parser) {
  const auto read = [&](const char* name, std::optional<model_number>& bound) {
    const QEF::IRValue* value = parser.value(name);
    if (!value) parser.input(name, name);
    else if (value->AsTensor().GetDataType() == QEF::IRDataType::Int32) bound = scalar_to_int32(*value);
    else bound = scalar_to_float(*value);
  };
  read("start", parser->start);
  read("end", parser->end);
  read("step", parser->step);
  parser.output("output");
}

}  // namespace

ReaderRows fill_readers() {
  return {{"fill", make_reader<op::fill>(read_fill)},
          {"fill_like", make_reader<op::fill_like>(read_fill_like)},
          {"non_zero", make_reader<op::non_zero>(in("input", "x"), out())},
          {"one_hot", make_reader<op::one_hot>(read_one_hot)},
          {"range_1d", make_reader<op::range_1d>(read_bounds)},
          {"shape", parse_shape}};
}

}  // namespace velt::graph_compiler
