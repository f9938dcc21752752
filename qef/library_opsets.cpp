#include "qef/library_opsets.h"

#include "qef/operator_call.h"
#include "qef/shape_rules_layers.h"

namespace velt {
namespace {

using QEF::IROperation;
using QEF::IROperator;
using QEF::IRTensorValueType;
using QEF::ValidationResult;

// --- Checks in addition to the shape rules. Their messages and order are part of the interface

// Thrown by a check to end the validation of an operation.
struct validation_error {
  ValidationResult::Code code;
  const char* text;
};
[[noreturn]] void throw_bad_shape(const char* text) { throw validation_error{ValidationResult::bad_shape, text}; }
[[noreturn]] void throw_bad_value(const char* text) { throw validation_error{ValidationResult::bad_value, text}; }

template <void (*check)(const IROperation&)> ValidationResult validate(const IROperation& operation) {
  try {
    check(operation);
    return {};
  } catch (const validation_error& error) {
    return {error.code, error.text, operation.GetLocation()};
  }
}

int64_t read_int_or_default(const IROperation& operation, std::string_view parameter, int32_t default_value) {
  const QEF::IRValue* value = operation.TryGetParameterValue(parameter);
  return value ? value->GetScalar<int32_t>() : default_value;
}

const IRTensorValueType& argument_type(const IROperation& operation, std::string_view parameter) {
  return operation.GetParameters().at(parameter).arguments[0].GetType().AsTensorType();
}
const IRTensorValueType& result_type(const IROperation& operation, size_t i) {
  return operation.GetOutputs()[i].GetType().AsTensorType();
}

// A tensor whose shape must correspond to that of the operator's input x, and the error messages if it doesn't.
struct related_tensor {
  const IRTensorValueType* type;
  const char *rank_error, *dimension_error, *size_error;

  int64_t size(size_t i) const { return type->GetDimensions()[i]; }
  void check_rank_is_known_as_in(const IRTensorValueType& x) const {
    if (type->HasFixedRank() != x.HasFixedRank()) throw_bad_shape(dimension_error);
  }
  // Checks that the size of dimension i is known in this tensor exactly if it is known in x. With `has_one_scale`, this
  // tensor may always have the size 1.
  void check_size_is_known_as_in(const IRTensorValueType& x, size_t i, bool has_one_scale = false) const {
    if (has_one_scale && size(i) == 1) return;
    if ((size(i) >= 0) != (x.GetDimensions()[i] >= 0)) throw_bad_shape(size_error);
  }
};

void check_ranks(const IRTensorValueType& x, std::span<const related_tensor> tensors) {
  for (const related_tensor& tensor : tensors)
    if (tensor.type->Rank() != x.Rank()) throw_bad_shape(tensor.rank_error);
}

void check_kbit_quantize(const IROperation& operation) {
  const IRTensorValueType& x = argument_type(operation, "x");
  const int64_t rank = static_cast<int64_t>(x.Rank());
  const int64_t axis = read_int_or_default(operation, "axis", -1),
                group_size = read_int_or_default(operation, "group_size", 0);
  if (axis < 0 || axis >= rank) throw_bad_value("axis specifies a value that is out of range given shape of x");
  if (group_size < 0) throw_bad_value("group_size must be positive");

  std::vector<related_tensor> result_tensors = {
      {&result_type(operation, 0), "quantized output values has different rank to input x",
       "quantized output values shape does not correspond to that of x",
       "quantized output values shapes does not correspond to that of x"},
      {&result_type(operation, 1), "scale output has different rank to input x",
       "scale shape does not correspond to that of x", "scale shape does not correspond to that of x"}};
  if (operation.GetOutputs().size() > 2)
    result_tensors.push_back({&result_type(operation, 2), "zero_point output has different rank to input x",
                              "zero_point shape does not correspond to that of x",
                              "zero_point shape does not correspond to that of x"});
  check_ranks(x, result_tensors);
  for (size_t i = 0; i < x.Rank(); ++i) {
    for (const related_tensor& tensor : result_tensors) tensor.check_rank_is_known_as_in(x);
    if (!x.HasFixedRank()) continue;
    const bool has_one_scale = group_size == 0 && static_cast<int64_t>(i) == axis;
    result_tensors[0].check_size_is_known_as_in(x, i);
    for (const related_tensor& scales : std::span(result_tensors).subspan(1))
      scales.check_size_is_known_as_in(x, i, has_one_scale);
    const int64_t size = x.GetDimensions()[i], packed_size = result_tensors[0].size(i);
    if (size < 0) continue;
    // In the last dimension, the quantized tensor may have half the size, because two 4-bit values share a byte.
    if (packed_size != size && !(i + 1 == x.Rank() && packed_size == (size + 1) / 2))
      throw_bad_shape(result_tensors[0].size_error);
    // A group size of 0 means that the whole axis has a single scale.
    const int64_t group_count = group_size == 0 ? 1 : size / group_size + (size % group_size != 0);
    const int64_t scale_count = result_tensors[1].size(i);
    if (scale_count != size && !(static_cast<int64_t>(i) == axis && scale_count == group_count))
      throw_bad_shape(result_tensors[1].size_error);
    if (result_tensors.size() > 2 && result_tensors[2].size(i) != scale_count)
      throw_bad_shape("zero_point table shape does not correspond to that of x");
  }
}

void check_kbit_dequantize(const IROperation& operation) {
  const IRTensorValueType& x = argument_type(operation, "x");
  const int64_t rank = static_cast<int64_t>(x.Rank());
  int64_t axis = read_int_or_default(operation, "axis", -1);
  if (axis < 0) axis += rank;
  const int64_t group_size = read_int_or_default(operation, "group_size", 0);
  if (axis < 0 || axis >= rank) throw_bad_value("axis specifies a value that is out of range given shape of x");
  if (group_size < 0) throw_bad_value("group_size must be positive");
  const auto output_shape = operation.GetParameterValue("output_shape").AsTensor().GetDataView<int32_t>();
  if (output_shape.size() != x.Rank()) throw_bad_shape("Shape of x is not compatible with value of output_shape");

  const related_tensor scale{&argument_type(operation, "scale"), "scale has different rank to input x",
                             "scale shape does not correspond to that of x",
                             "scale shape does not correspond to that of x"};
  const related_tensor output{&result_type(operation, 0), "output has different rank to input x",
                              "output shape does not correspond to that of x",
                              "output shape does not correspond to that of x"};
  std::vector<related_tensor> rank_checked = {scale}, size_checked = {scale};
  if (operation.IsParameterSet("zero_point")) {
    const related_tensor zero_point{&argument_type(operation, "zero_point"), "zero_point has different rank to input x",
                                    "zero_point shape does not correspond to that of x",
                                    "zero_point shape does not correspond to that of x"};
    rank_checked.push_back(zero_point);
    size_checked.push_back(zero_point);
  }
  rank_checked.push_back(output);
  check_ranks(x, rank_checked);
  for (size_t i = 0; i < x.Rank(); ++i) {
    for (const related_tensor& tensor : rank_checked) tensor.check_rank_is_known_as_in(x);
    if (!x.HasFixedRank()) continue;
    const bool has_one_scale = group_size == 0 && static_cast<int64_t>(i) == axis;
    output.check_size_is_known_as_in(x, i);
    for (const related_tensor& scales : size_checked) scales.check_size_is_known_as_in(x, i, has_one_scale);
    const int64_t size = x.GetDimensions()[i], output_size = output.size(i), scale_count = scale.size(i);
    if (size < 0) continue;
    if (output_size != output_shape[i]) throw_bad_shape("output shape does not match value of output_shape parameter");
    if (output_size != size && !(i + 1 == x.Rank() && output_size >= 2 * size - 1 && output_size <= 2 * size))
      throw_bad_shape(output.size_error);
    // Whether `axis` is split into groups that each have one scale. A group has up to `group_size` elements, or the
    // whole axis if `group_size` is 0.
    const bool is_grouped =
        static_cast<int64_t>(i) == axis &&
        (group_size == 0 ? scale_count == 1
                         : output_size > (scale_count - 1) * group_size && output_size <= scale_count * group_size);
    if (output_size != scale_count && !is_grouped) throw_bad_shape("output shape does not correspond to that of scale");
  }
}

void check_linalg_lstsq(const IROperation& operation) {
  const size_t rank = argument_type(operation, "x").Rank();
  if (argument_type(operation, "y").Rank() != rank) throw_bad_value("invalid shapes, operation is not broadcastable");
  if (result_type(operation, 0).Rank() != rank) throw_bad_value("output has different rank to input x");
}

constexpr auto validate_kbit_quantize = validate<check_kbit_quantize>;
constexpr auto validate_kbit_dequantize = validate<check_kbit_dequantize>;
constexpr auto validate_linalg_lstsq = validate<check_linalg_lstsq>;

// Infers the result of `kbit_dequantize`, which has the data type of `scale`, and the shape that the parameter
// output_shape contains.
constexpr auto infer_kbit_dequantize_type = QEF::infer<QEF::shape_rules::kbit_dequantize>;

}  // namespace

void RegisterOpsets(QEF::QEFContext& context) {
  context.RegisterOpset("veltx", std::make_unique<graph::VELTXOpset>());
  context.RegisterOpset("veltlinalg", std::make_unique<graph::VELTLinalgOpset>());
}

namespace graph {

VELTXOpset::VELTXOpset() {
  RegisterOp("kbit_quantize",
             IROperator::Make("x:F, bits=i, group_size=i?0, axis=i?-1, custom_lut=F[]?, scheme=s?", "uint8, x, x?",
                              validate_kbit_quantize, QEF::infer<QEF::shape_rules::kbit_quantize>));
  RegisterOp("kbit_dequantize",
             IROperator::Make("x:B, scale:F, zero_point:F?, bits=i, group_size=i?0, axis=i?-1, output_shape=i[], "
                              "custom_lut=F[]?",
                              "scale", validate_kbit_dequantize, infer_kbit_dequantize_type));
}

VELTLinalgOpset::VELTLinalgOpset() {
  RegisterOp("linalg_lstsq", IROperator::Make("x:H, y:H", "written", validate_linalg_lstsq,
                                              [](QEF::OperatorCall&) { return std::string(); }));
}

}  // namespace graph
}  // namespace velt
