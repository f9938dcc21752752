// Images resized and sampled in graphs: executors, shapes, and what their records must say.
#include "graph/runtime/shape_routines.h"
#include "kernels/sampling/resize.h"
#include "ops/resize/records.h"
#include "ops/resize/resize_exec.h"
#include "qef/shape_rules.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

namespace rules = QEF::shape_rules;

// "output" and "input" of one type.
bool has_one_type(const Operands& operands, std::initializer_list<VELTDataType> types) {
  const VELTDataType type = operands.type_of(operands.output());
  return type == operands.type_of(operands.input()) && is_one_of(type, types);
}
// The tensors are passed by address, so they must outlive the call.
bool have_rank(uint32_t rank, std::initializer_list<const IR::SerializedTensor*> tensors) {
  return std::ranges::all_of(tensors, [=](const auto* tensor) { return tensor->rank == rank; });
}
constexpr std::initializer_list<VELTDataType> floating = {VELTDataTypeFloat32, VELTDataTypeFloat16,
                                                          VELTDataTypeBFloat16},
                                              with_half = {VELTDataTypeFloat32, VELTDataTypeFloat16};

bool is_sound(const sampling_rules& r) {
  // The lower bound matters because the codes are compared as signed numbers.
  const auto below = [](int32_t code, int32_t end) { return code >= 0 && code < end; };
  return below(r.sampling_mode, 2) && below(r.padding_mode, 4) && below(r.coordinates_mode, 3) && r.align_corners <= 1;
}

}  // namespace

// The second input, a list of sizes, is optional, so the number of inputs is tested before it is
// accessed. The input and the output must have the same rank, and bf16 is not accepted.
bool verify(const velt_graph_resize_params& record, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  return record.interpolation_mode <= 1 && record.sampling_mode < static_cast<uint32_t>(corners::count) &&
         record.single_thread <= 1 &&
         has_one_type(operands, with_half) && rank >= 2 && rank <= max_rank && operands.output().rank == rank &&
         (operands.inputs() < 2 || operands.input(1).rank == 1);
}

// Places may be integers as well as floating-point numbers, and needn't have the type of the
// image. Outputs 1 and 2 are the memory to work in, for which `leave_out_scratch` sets the only
// dimension.
bool verify(const velt_graph_resample_params& record, const Operands& operands) {
  const VELTDataType places = operands.type_of(operands.input(1));
  return is_sound(record.rules) && has_one_type(operands, floating) &&
         (is_floating(places) || is_one_of(places, {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32,
                                                    VELTDataTypeUInt8, VELTDataTypeUInt16})) &&
         have_rank(4, {&operands.output(), &operands.input(0), &operands.input(1)}) &&
         have_rank(1, {&operands.output(1), &operands.output(2)});
}

// The matrices in input 1 may have another floating-point type than the images. An output size of
// 0 passes here and is left to the shape rule.
bool verify(const velt_graph_affine_params& record, const Operands& operands) {
  return is_sound(record.rules) && record.output_height >= 0 && record.output_width >= 0 &&
         has_one_type(operands, floating) &&
         is_floating(operands.type_of(operands.input(1))) &&
         have_rank(4, {&operands.output(), &operands.input()}) && operands.input(1).rank == 2 &&
         operands.output(1).rank == 1;
}

// Boxes of rank 2 go with an output of rank 4, and boxes of rank 5 with one of rank 5. Only boxes
// of rank 2 may be uint16. The limits of the modes match `make_crop_box`, which tells 4 box
// formats apart, and `crop_sample_positions`, which knows the modes 0 to 4.
bool verify(const velt_graph_crop_resize_params& record, const Operands& operands) {
  const VELTDataType boxes = operands.type_of(operands.input(1));
  const uint32_t rank = operands.input(1).rank;
  const bool whole_pixels = boxes == VELTDataTypeUInt16 && rank == 2;
  return record.box_coordinate_mode < 4 && record.sampling_mode < 5 && has_one_type(operands, with_half) &&
         operands.input().rank == 4 && (rank == 2 || rank == 5) && operands.output().rank == (rank == 2 ? 4 : 5) &&
         (is_one_of(boxes, with_half) || whole_pixels) &&
         (operands.inputs() < 3 || (operands.input(2).rank == 1 && is_one_of(operands.type_of(operands.input(2)),
                                                                             {VELTDataTypeInt32, VELTDataTypeUInt16})));
}

namespace {

// The last sizes come from an input.
int deduce_from_input(const ShapeCall& call, const velt_graph_resize_params& record) {
  // The type is tested before the values, so a wrong type fails even while the sizes aren't known
  // yet.
  if (!is_one_of(get_tensor_data_type(call.context, call.input(1)),
                 {VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt16, VELTDataTypeUInt32}))
    return call.fail(8, "VELT resize: input shape data type not supported");
  // Without the values the shape can't be deduced, which is no error: it is left unknown.
  if (!call.has_values(1) || has_unknown_size(call.context, call.input(1))) return leave_unknown(call);
  const auto count = static_cast<size_t>(get_tensor_sizes(call.context, call.input(1))[0]);
  std::array<int64_t, 8> values{};
  // The upper limit also keeps `first(count)` within the array.
  if (count < 2 || count > values.size() || !call.ints(1, std::span(values).first(count))) return -1;
  // Counts the negative target sizes in the record, from 0 to 2: a width of -1 and a height of 7
  // give 1.
  const int64_t resized = (record.target_size_width < 0) + (record.target_size_height < 0);
  QEF::shape result;
  const std::string problem = rules::resize(input_sizes(call), {values.data(), count}, resized, result);
  return write_sizes(call, problem, result);
}

// A second input takes precedence over the record. Without one, a positive target height selects
// the target sizes, and otherwise the scale factors apply. The width isn't tested here but handed
// to the rule.
int deduce_resize_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_resize_params>(call);
  if (call.op.input_count > 1) return deduce_from_input(call, record);
  const QEF::shape from = input_sizes(call);
  QEF::shape result;
  const std::string problem =
      record.target_size_height > 0
          ? rules::resize_to(from, record.target_size_height, record.target_size_width, result)
          : rules::upsample(from, record.scale_factor_height, record.scale_factor_width, result);
  return write_sizes(call, problem, result);
}

// Memory to work in is a part of the records' form: a byte stands for it here.
void leave_out_scratch(const ShapeCall& call) {
  // Starts at 1, because output 0 is the real result.
  for (size_t i = 1; i < call.op.output_count; ++i) call.sizes(i).set(0, no_scratch);
}

// The result depends on the sizes of both the image and the places. The memory to work in is set
// even if the rule finds a problem, which `write_sizes` receives afterwards.
int deduce_resample_shape(const ShapeCall& call) {
  QEF::shape result;
  const std::string problem = rules::resample(input_sizes(call), input_sizes(call, 1), result);
  leave_out_scratch(call);
  return write_sizes(call, problem, result);
}

// Unlike for a resample, the height and width of the result come from the record.
int deduce_affine_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_affine_params>(call);
  QEF::shape result;
  const std::string problem =
      rules::affine(input_sizes(call), input_sizes(call, 1), record.output_height, record.output_width, result);
  leave_out_scratch(call);
  return write_sizes(call, problem, result);
}

int deduce_crop_resize_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_crop_resize_params>(call);
  const QEF::shape boxes = input_sizes(call, 1);
  // `verify` admits only the ranks 2 and 5 for boxes, so one test of the rank tells the two forms
  // apart.
  const bool by_region = boxes.rank == 5, has_indices = call.op.input_count > 2;
  const QEF::shape indices = has_indices ? input_sizes(call, 2) : QEF::shape{};
  constexpr uint64_t limit = uint64_t{1} << 31;
  // This must come before the casts to `int64_t` below. The greatest size that passes is 2^31 - 1.
  if (record.target_height >= limit || record.target_width >= limit) return -1;
  QEF::shape result;
  // Exactly one of the two box arguments is set, depending on the rank, and the other one is null.
  // The indices are null if the operation has no third input.
  const std::string problem = rules::crop_resize(
      input_sizes(call), by_region ? &boxes : nullptr, by_region ? nullptr : &boxes, has_indices ? &indices : nullptr,
      static_cast<int64_t>(record.target_height), static_cast<int64_t>(record.target_width), result);
  return write_sizes(call, problem, result);
}

// The two numbers are those of the outputs and inputs that an operation must have. `verify` relies
// on them: it accesses output 2 of a resample without a test, but asks for the number of inputs
// before it accesses an optional one, such as the sizes of a resize or the indices of a crop.
constexpr kernel_row rows[] = {
    kernel<velt_graph_resize_params>(named<KERNEL_RESIZE>, 1, 1, execute_resize_op, deduce_resize_shape),
    kernel<velt_graph_resample_params>(named<KERNEL_RESAMPLE>, 3, 2, execute_resample_op, deduce_resample_shape),
    kernel<velt_graph_affine_params>(named<KERNEL_AFFINE>, 2, 2, execute_affine_op, deduce_affine_shape),
    kernel<velt_graph_crop_resize_params>(named<KERNEL_CROP_RESIZE>, 1, 2, execute_crop_resize_op,
                                          deduce_crop_resize_shape),
};

}  // namespace

// Without `extern`, a constant at namespace scope would be local to this file, and the table
// couldn't be linked to from others.
extern const std::span<const kernel_row> resize_kernels = rows;

}  // namespace velt
