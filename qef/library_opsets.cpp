#include "qef/library_opsets.h"

#include "foundation/checked.h"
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
[[noreturn]] void throw_bad_shape(const char* text) {
  throw validation_error{.code = ValidationResult::bad_shape, .text = text};
}
[[noreturn]] void throw_bad_value(const char* text) {
  throw validation_error{.code = ValidationResult::bad_value, .text = text};
}

template <void (*check)(const IROperation&)> ValidationResult validate(const IROperation& operation) {
  try {
    check(operation);
    return {};
  } catch (const validation_error& error) {
    return {.code = error.code, .text = error.text, .location = operation.GetLocation()};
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

// Checks the arguments `axis` and `group_size` of the k-bit operators. `rank` is the rank of x.
void check_groups(int64_t axis, int64_t group_size, size_t rank) {
  const bool is_axis_in_range = axis >= 0 && axis < static_cast<int64_t>(rank);
  if (!is_axis_in_range) throw_bad_value("axis specifies a value that is out of range given shape of x");
  if (group_size < 0) throw_bad_value("group_size must be positive");
}

// A tensor whose shape must correspond to that of the operator's input x, and the error messages if it doesn't.
struct related_tensor {
  const IRTensorValueType* type;
  const char *rank_error, *dimension_error, *size_error;

  int64_t size(size_t i) const { return type->GetDimensions()[i]; }
  // Checks that the size of dimension i is known in this tensor exactly if it is known in x.
  void check_size_is_known_as_in(const IRTensorValueType& x, size_t i) const {
    const bool is_known = size(i) >= 0, is_known_in_x = x.GetDimensions()[i] >= 0;
    if (is_known != is_known_in_x) throw_bad_shape(size_error);
  }
};

related_tensor make_scale_tensor(const IRTensorValueType& type, const char* rank_error) {
  const char* shape_error = "scale shape does not correspond to that of x";
  return {.type = &type, .rank_error = rank_error, .dimension_error = shape_error, .size_error = shape_error};
}
related_tensor make_zero_point_tensor(const IRTensorValueType& type, const char* rank_error) {
  const char* shape_error = "zero_point shape does not correspond to that of x";
  return {.type = &type, .rank_error = rank_error, .dimension_error = shape_error, .size_error = shape_error};
}

// Checks that the tensors have the same rank as x, or an unknown one if that of x is unknown.
void check_ranks(const IRTensorValueType& x, std::span<const related_tensor> tensors) {
  for (const related_tensor& tensor : tensors)
    if (tensor.type->Rank() != x.Rank()) throw_bad_shape(tensor.rank_error);
  for (const related_tensor& tensor : tensors)
    if (tensor.type->HasFixedRank() != x.HasFixedRank()) throw_bad_shape(tensor.dimension_error);
}

// Checks that the number of scales or zero points in dimension i is known exactly if the size of x is known. If the
// whole dimension has a single scale, the number can always be known.
void check_scale_counts_are_known(const IRTensorValueType& x, std::span<const related_tensor> scale_tensors, size_t i,
                                  bool has_single_scale) {
  for (const related_tensor& scales : scale_tensors) {
    if (has_single_scale && scales.size(i) == 1) continue;
    scales.check_size_is_known_as_in(x, i);
  }
}

// Validates an operation `kbit_quantize`, which packs the values of x into bytes. `group_size` values along the
// dimension `axis` share a scale and a zero point; 0 means that all of them share one. The ranks and sizes of the
// results must correspond to those of x. Throws an error with the message of the first check that fails. Negative sizes
// are unknown.
void check_kbit_quantize(const IROperation& operation) {
  const IRTensorValueType& x = argument_type(operation, "x");
  const int64_t axis = read_int_or_default(operation, "axis", -1);
  const int64_t group_size = read_int_or_default(operation, "group_size", 0);
  check_groups(axis, group_size, x.Rank());    // rejects negative axes, which `kbit_dequantize` accepts

  // The results are the quantized values, the scales, and optionally the zero points.
  std::vector<related_tensor> result_tensors;
  result_tensors.push_back({.type = &result_type(operation, 0),
                            .rank_error = "quantized output values has different rank to input x",
                            .dimension_error = "quantized output values shape does not correspond to that of x",
                            .size_error = "quantized output values shapes does not correspond to that of x"});
  result_tensors.push_back(
      make_scale_tensor(result_type(operation, 1), "scale output has different rank to input x"));
  const bool has_zero_points = operation.GetOutputs().size() > 2;
  if (has_zero_points)
    result_tensors.push_back(
        make_zero_point_tensor(result_type(operation, 2), "zero_point output has different rank to input x"));
  check_ranks(x, result_tensors);
  if (!x.HasFixedRank()) return;

  const related_tensor &quantized = result_tensors[0], &scales = result_tensors[1];
  const auto scales_and_zero_points = std::span(result_tensors).subspan(1);
  for (size_t i = 0; i < x.Rank(); ++i) {
    const bool is_grouped = static_cast<int64_t>(i) == axis;
    const bool has_single_scale = is_grouped && group_size == 0;
    quantized.check_size_is_known_as_in(x, i);
    check_scale_counts_are_known(x, scales_and_zero_points, i, has_single_scale);
    const int64_t size = x.GetDimensions()[i];
    if (size < 0) continue;

    // In the last dimension, the quantized tensor may have half the size, because two 4-bit values share a byte.
    const bool is_last_dimension = i + 1 == x.Rank();
    const bool is_packed = is_last_dimension && quantized.size(i) == velt::ceil_div(size, 2);
    if (quantized.size(i) != size && !is_packed) throw_bad_shape(quantized.size_error);

    const int64_t group_count = group_size == 0 ? 1 : velt::ceil_div(size, group_size);
    const bool has_scale_per_group = is_grouped && scales.size(i) == group_count;
    if (scales.size(i) != size && !has_scale_per_group) throw_bad_shape(scales.size_error);
    if (has_zero_points && result_tensors[2].size(i) != scales.size(i))
      throw_bad_shape("zero_point table shape does not correspond to that of x");
  }
}

// Whether an axis of `size` elements has `group_count` groups. The last group may be incomplete. If `group_size` is 0,
// the whole axis is one group.
bool is_group_count(int64_t group_count, int64_t size, int64_t group_size) {
  if (group_size == 0) return group_count == 1;
  return size > (group_count - 1) * group_size && size <= group_count * group_size;
}

// Validates an operation `kbit_dequantize`, which restores values from the packed tensor x. `group_size` values along
// the dimension `axis` share a scale and a zero point; 0 means that all of them share one. The ranks and sizes of x,
// the scales, the zero points and the result must correspond. Throws an error with the message of the first check that
// fails. Negative sizes are unknown.
void check_kbit_dequantize(const IROperation& operation) {
  const IRTensorValueType& x = argument_type(operation, "x");
  int64_t axis = read_int_or_default(operation, "axis", -1);
  if (axis < 0) axis += static_cast<int64_t>(x.Rank());
  const int64_t group_size = read_int_or_default(operation, "group_size", 0);
  check_groups(axis, group_size, x.Rank());
  const auto output_shape = operation.GetParameterValue("output_shape").AsTensor().GetDataView<int32_t>();
  if (output_shape.size() != x.Rank()) throw_bad_shape("Shape of x is not compatible with value of output_shape");

  const related_tensor scale =
      make_scale_tensor(argument_type(operation, "scale"), "scale has different rank to input x");
  const related_tensor output{.type = &result_type(operation, 0),
                              .rank_error = "output has different rank to input x",
                              .dimension_error = "output shape does not correspond to that of x",
                              .size_error = "output shape does not correspond to that of x"};
  std::vector<related_tensor> scales_and_zero_points = {scale};
  if (operation.IsParameterSet("zero_point"))
    scales_and_zero_points.push_back(
        make_zero_point_tensor(argument_type(operation, "zero_point"), "zero_point has different rank to input x"));
  std::vector<related_tensor> all_tensors = scales_and_zero_points;
  all_tensors.push_back(output);
  check_ranks(x, all_tensors);
  if (!x.HasFixedRank()) return;

  for (size_t i = 0; i < x.Rank(); ++i) {
    const bool is_grouped = static_cast<int64_t>(i) == axis;
    const bool has_single_scale = is_grouped && group_size == 0;
    output.check_size_is_known_as_in(x, i);
    check_scale_counts_are_known(x, scales_and_zero_points, i, has_single_scale);
    const int64_t size = x.GetDimensions()[i], output_size = output.size(i);
    if (size < 0) continue;
    if (output_size != output_shape[i]) throw_bad_shape("output shape does not match value of output_shape parameter");

    // In the last dimension, the output may have twice the size of x, because two 4-bit values share a byte. If the
    // output's size is odd, the last byte of x has one value.
    const bool is_last_dimension = i + 1 == x.Rank();
    const bool is_unpacked = is_last_dimension && velt::ceil_div(output_size, 2) == size;
    if (output_size != size && !is_unpacked) throw_bad_shape(output.size_error);

    const bool has_scale_per_group = is_grouped && is_group_count(scale.size(i), output_size, group_size);
    if (scale.size(i) != output_size && !has_scale_per_group)
      throw_bad_shape("output shape does not correspond to that of scale");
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
                              QEF::infer<QEF::shape_rules::kbit_quantize>, validate_kbit_quantize));
  RegisterOp("kbit_dequantize",
             IROperator::Make("x:B, scale:F, zero_point:F?, bits=i, group_size=i?0, axis=i?-1, output_shape=i[], "
                              "custom_lut=F[]?",
                              "scale", infer_kbit_dequantize_type, validate_kbit_dequantize));
}

VELTLinalgOpset::VELTLinalgOpset() {
  const IROperator::Infer accept_declared_type = [](QEF::OperatorCall&) { return std::string(); };
  RegisterOp("linalg_lstsq", IROperator::Make("x:H, y:H", "written", accept_declared_type, validate_linalg_lstsq));
}

}  // namespace graph
}  // namespace velt
