// Operators that make tensors from numbers, and from the shapes and places of others.
#include "frontend/readers/readers.h"
#include "ops/data_movement/fill/fill_op.h"
#include "ops/data_movement/fill/place_ops.h"
#include "ops/data_movement/fill/range_op.h"
#include "ops/data_movement/shape_op.h"

namespace velt::graph_compiler {
namespace {

// Sizes that are known become a constant, not an operation.
int parse_shape(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::shape> reading(context, source, names);
    const Tensor& measured = reading.input("input", "x");
    const Tensor& sizes = reading.output("output");
    if (measured.has_dynamic_shape()) return reading.finish();
    context.add_tensor(op::shape::known_sizes(measured, sizes));
    return 0;
  });
}

template <class Op> model_number read_number(const Reading<Op>& reading, const char* parameter) {
  const QEF::IRValue& given = *reading.value(parameter);
  switch (given.AsTensor().GetDataType()) {
    case QEF::IRDataType::Bool: return int32_t{scalar_to_bool(given)};
    case QEF::IRDataType::Int32: return scalar_to_int32(given);
    case QEF::IRDataType::Fp16:
    case QEF::IRDataType::Fp32: return scalar_to_float(given);
    default: reading.fail("Unsupported data type for " + std::string(parameter));
  }
}

template <class Op> VELTDataType type_of(const Reading<Op>& reading, const char* parameter) {
  return velt_data_type(reading.value(parameter)->AsTensor().GetDataType());
}

// --- Fills ---

template <class Op> void read_value(Reading<Op>& reading) {
  const Tensor& result = reading.output("output");
  if (!reading.value("value") || !reading.context.weights_inline()) {
    if (reading.source.IsParameterSet("value")) reading.input("value", "value");
    else reading->value = model_number();
    return;
  }
  if (type_of(reading, "value") != result.data_type) reading.fail("output and value data types must match");
  reading->value = read_number(reading, "value");
}

void read_fill(Reading<op::fill>& reading) {
  if (!reading.value("shape")) reading.input("shape", "shape");
  for (const int64_t size : reading.ints("shape")) reading->shape.push_back(int32_t(size));
  read_value(reading);
}

void read_fill_like(Reading<op::fill_like>& reading) {
  reading.input("input", "ref_tensor", 0, "Failed to parse x argument");
  read_value(reading);
}

// --- Places ---

void read_one_hot(Reading<op::one_hot>& reading) {
  const Tensor& indices = reading.input("indices", "indices");
  if (!reading.value("one_hot_vector_size")) reading.input("one_hot_vector_size", "one_hot_vector_size");
  reading->one_hot_vector_size = reading.constant<int32_t>("one_hot_vector_size", -1);
  if (reading.value("axis")) reading->axis = int32_t(reading.axis("axis", indices.rank() + 1, -1));
  reading->on_value = read_number(reading, "on_value");
  if (type_of(reading, "off_value") != type_of(reading, "on_value"))
    reading.fail("on_value and off_value data type must match");
  reading->off_value = read_number(reading, "off_value");
  if (reading.output("output").data_type != type_of(reading, "on_value"))
    reading.fail("on_value, off_value, and output data type must match");
}

// --- Ranges ---

void read_bounds(Reading<op::range_1d>& reading) {
  const auto read = [&](const char* name, std::optional<model_number>& bound) {
    const QEF::IRValue* given = reading.value(name);
    if (!given) reading.input(name, name);
    else if (given->AsTensor().GetDataType() == QEF::IRDataType::Int32) bound = scalar_to_int32(*given);
    else bound = scalar_to_float(*given);
  };
  read("start", reading->start);
  read("end", reading->end);
  read("step", reading->step);
  reading.output("output");
}

}  // namespace

ReaderRows fill_readers() {
  return {{"fill", reads<op::fill>(read_fill)},
          {"fill_like", reads<op::fill_like>(read_fill_like)},
          {"non_zero", reads<op::non_zero>(in("input", "x"), out())},
          {"one_hot", reads<op::one_hot>(read_one_hot)},
          {"range_1d", reads<op::range_1d>(read_bounds)},
          {"shape", parse_shape}};
}

}  // namespace velt::graph_compiler
