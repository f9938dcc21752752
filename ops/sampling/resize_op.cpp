#include "ops/sampling/resize_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"
#include "platform/log.h"
#include "qef/shape_rules_windows.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

namespace rules = QEF::shape_rules;

constexpr NamedCode mode_codes[] = {{"upsample_nearest_neighbor", resize::upsample_nearest},
                                     {"upsample_bilinear", resize::upsample_bilinear},
                                     {"resize_nearest_neighbor", resize::resize_nearest},
                                     {"resize_bilinear", resize::resize_bilinear},
                                     {"resize", resize::by_shape}};
constexpr const char* mode_names[] = {"UPSAMPLE_NEAREST_NEIGHBOR", "UPSAMPLE_BILINEAR", "RESIZE_NEAREST_NEIGHBOR",
                                      "RESIZE_BILINEAR", ""};

bool has_floating_type(const Tensor& tensor) { return is_floating(tensor.data_type); }

bool targets_host(const Operation& op) { return get_target_hardware(target_of(op)).is_host; }

// Returns the size in bytes of the positions of one image's pixels, which targets other than the host store in scratch
// memory.
constexpr int64_t sampling_scratch_bytes(const sampling_rules& rules, int64_t height, int64_t width) {
  if (height < 0 || width < 0) return IR::dynamic_size;
  const bool is_nearest = sampling_interpolation{rules.sampling_mode} == sampling_interpolation::nearest;
  const int64_t bytes_per_pixel = is_nearest ? 16 : 48;
  return checked_mul(checked_mul(height, width), bytes_per_pixel).value_or(INT64_MAX);
}

// Returns the size in bytes of a padded copy of all images, which targets other than the host store in scratch memory.
// Returns `min_scratch_bytes` if the copy is too large. `sizes` has the batch size, channels, height and width.
constexpr int64_t padded_copy_bytes(const int64_t (&sizes)[4]) {
  constexpr int64_t bytes_per_element = 2, copy_bytes_limit = 640 << 10;
  int64_t bytes = bytes_per_element;
  for (size_t axis = 0; axis < 4; ++axis) {
    if (sizes[axis] < 0) return IR::dynamic_size;
    const bool is_padded = axis >= 2;              // by one row and one column
    const auto product = checked_mul(bytes, is_padded ? sizes[axis] + 1 : sizes[axis]);
    if (!product) return min_scratch_bytes;
    bytes = *product;
  }
  return bytes < copy_bytes_limit ? bytes : min_scratch_bytes;
}

}  // namespace

// --- resize --------------------------------------------------------------------------------------------------------

resize::resize(const std::string& canonical_name) : resize_mode(find_code(mode_codes, canonical_name, by_shape)) {}

std::string resize::to_string() const {
  return output("output")->name() + " = " + mode_names[std::min<uint32_t>(resize_mode, by_shape)] + "(" +
         input("input")->name() + ", target_size_height = " + std::to_string(target_size_height) +
         ", target_size_width = " + std::to_string(target_size_width) + ")";
}

// Checks the types of the operands, and whether the output has the shape that follows from the resize. The new sizes
// are the values of an input ("shape"), or follow from scale factors (upsampling), or are members of the operation.
// Returns 0, or logs an error and returns 1.
int resize::validate() {
  const Tensor *in = input("input"), *out = output("output");
  if (!is_one_of(out->data_type, {VELTDataTypeFloat32, VELTDataTypeFloat16}))
    return reject(*this, unsupported, "resize op only supports fp32, fp16");
  if (in->data_type != out->data_type)
    return reject(*this, unsupported, "resize: input and output have different types");
  // The model has to specify the interpolation, also if an input contains the new shape.
  if (resize_mode >= by_shape) return reject(*this, unsupported, "resize: the interpolation is not known");
  const QEF::shape in_shape = shape_of(*in);
  if (const Tensor* shape = find_input("shape")) {
    const bool is_count_known = shape->rank() == 1 && shape->shape[0] >= 0;
    const size_t count = is_count_known ? static_cast<size_t>(shape->shape[0]) : max_rank;
    return infer_and_check_shape(*this, *out, rules::resize, in_shape, QEF::int_span::unknown_values(count),
                                 resized_dims);
  }
  if (is_upsampling())
    return infer_and_check_shape(*this, *out, rules::upsample, in_shape, scale_factor_height, scale_factor_width);
  return infer_and_check_shape(*this, *out, rules::resize_to, in_shape, target_size_height, target_size_width);
}

TensorSet resize::shape_input_names() const { return find_inputs(*this, {"shape"}); }

// Writes the kernel call to the serialized graph. The new sizes are described by scale factors, by target sizes, or by
// the values of the input "shape". The parameters that aren't used are -1.
int resize::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const bool is_linear = resize_mode == upsample_bilinear || resize_mode == resize_bilinear;
  const auto interpolation = is_linear ? resize_interpolation::linear : resize_interpolation::nearest;
  velt_graph_resize_params params{.interpolation_mode = static_cast<uint32_t>(interpolation),
                                  .sampling_mode = static_cast<uint16_t>(sampling_mode),
                                  .single_thread = has_single_thread_option(*this),
                                  .scale_factor_height = -1,
                                  .scale_factor_width = -1,
                                  .target_size_height = -1,
                                  .target_size_width = -1};
  if (is_upsampling()) {
    params.scale_factor_height = scale_factor_height;
    params.scale_factor_width = scale_factor_width;
  } else if (find_input("shape")) {
    // The "shape" input contains the sizes of the last `resized_dims` dimensions. The other sizes don't change.
    constexpr int32_t from_input = -1, unchanged = 0;
    params.target_size_height = resized_dims >= 2 ? from_input : unchanged;
    params.target_size_width = resized_dims >= 1 ? from_input : unchanged;
  } else {
    params.target_size_height = target_size_height;
    params.target_size_width = target_size_width;
  }
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_RESIZE, params, {"output"}, {"input", "shape?"});
}

// --- resample ------------------------------------------------------------------------------------------------------

std::string resample::to_string() const {
  return output("output")->name() + "= resample(x=" + input("input")->name() +
         ", coordinates=" + input("coordinates")->name() + ")";
}

int resample::validate() {
  const Tensor *in = input("input"), *out = output("output"), *coordinates = input("coordinates");
  if (in->data_type != out->data_type || !has_floating_type(*in))
    return reject(*this, unsupported, "resample op only supports bf16, fp32, fp16");
  if (!has_floating_type(*coordinates) &&
      !is_one_of(coordinates->data_type, {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt8,
                                          VELTDataTypeUInt16}))
    return reject(*this, unsupported, "resample op only supports uint8, int32, int8, bf16, int16, uint16, fp32, fp16");
  return infer_and_check_shape(*this, *out, rules::resample, shape_of(*in), shape_of(*coordinates));
}

int resample::finalize_kernel(TargetUnit) {
  int64_t scratch_bytes = min_scratch_bytes, input_scratch_bytes = min_scratch_bytes;
  if (!targets_host(*this)) {
    const auto &in_sizes = input("input")->shape, &coordinates_sizes = input("coordinates")->shape;
    scratch_bytes = sampling_scratch_bytes(params.rules, coordinates_sizes[1], coordinates_sizes[2]);
    input_scratch_bytes = padded_copy_bytes({in_sizes[0], in_sizes[1], in_sizes[2], in_sizes[3]});
  }
  const std::string name = "scratch(for:" + output("output")->name();
  set_output("scratch", add_scratch_tensor(*owner, name + ")", scratch_bytes));
  set_output("input_scratch", add_scratch_tensor(*owner, name + "_2)", input_scratch_bytes));
  return 0;
}

int resample::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  params.rules.allow_parallel = !has_single_thread_option(*this);
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_RESAMPLE, params, {"output", "scratch", "input_scratch"},
                          {"input", "coordinates"});
}

// --- affine --------------------------------------------------------------------------------------------------------

std::string affine::to_string() const {
  return output("output")->name() + "= affine(x=" + input("input")->name() +
         ", transform_matrix=" + input("transform_matrix")->name() + ")";
}

int affine::validate() {
  const Tensor *in = input("input"), *out = output("output"), *transform = input("transform_matrix");
  if (in->data_type != out->data_type || !has_floating_type(*transform) || !has_floating_type(*out))
    return reject(*this, unsupported, "affine op only supports bf16, fp32, fp16");
  return infer_and_check_shape(*this, *out, rules::affine, shape_of(*in), shape_of(*transform), params.output_height,
                               params.output_width);
}

int affine::finalize_kernel(TargetUnit) {
  const Tensor* out = output("output");
  const int64_t scratch_bytes = targets_host(*this)
                                    ? min_scratch_bytes
                                    : sampling_scratch_bytes(params.rules, out->shape[2], out->shape[3]);
  set_output("scratch", add_scratch_tensor(*owner, "scratch(for:" + out->name() + ")", scratch_bytes));
  return 0;
}

int affine::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  params.rules.allow_parallel = !has_single_thread_option(*this);
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_AFFINE, params, {"output", "scratch"},
                          {"input", "transform_matrix"});
}

// --- crop_resize ---------------------------------------------------------------------------------------------------

std::string crop_resize::to_string() const {
  const Tensor* indices = find_input("box_indices");
  return output("output")->name() + " = crop_resize(" + input("input")->name() + ", " + input("boxes")->name() +
         (indices ? ", " + indices->name() : "") + ")";
}

// Checks the types and ranks of a crop whose boxes have rank 5. Returns 0, or logs an error and returns 1.
static int validate_regions(const crop_resize& op) {
  const Tensor *in = op.input("input"), *out = op.output("output"), *boxes = op.input("boxes");
  if (!has_floating_type(*boxes) || out->data_type != in->data_type)
    return reject(op, error, "Mismatching data types for inputs, outputs and roi.");
  if (!is_one_of(in->data_type, {VELTDataTypeFloat16, VELTDataTypeFloat32}))
    return reject(op, unsupported, "Operation only supports fp16 and fp32 data types.");
  if (out->rank() != 5) return reject(op, unsupported, "Output ranks different than 5 unsupported.");
  return 0;
}

// Checks the types and ranks of a crop whose boxes are a matrix. Returns 0, or logs an error and returns 1.
static int validate_boxes(const crop_resize& op) {
  const Tensor *in = op.input("input"), *out = op.output("output"), *boxes = op.input("boxes");
  const Tensor* indices = op.find_input("box_indices");
  if (out->data_type != in->data_type || !is_one_of(in->data_type, {VELTDataTypeFloat16, VELTDataTypeFloat32}))
    return reject(op, error, "Mismatching data types for inputs, outputs.");
  if (!is_one_of(boxes->data_type, {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeUInt16}))
    return reject(op, unsupported, "Operation only supports fp16, fp32, uint16 data types for boxes.");
  if (boxes->rank() != 2) return reject(op, unsupported, "Boxes ranks different than 2 unsupported.");
  if (out->rank() != 4) return reject(op, unsupported, "Output ranks different than 4 unsupported.");
  if (!indices) return 0;
  if (!is_one_of(indices->data_type, {VELTDataTypeInt32, VELTDataTypeUInt16}))
    return reject(op, unsupported, "Operation only supports int32, uint16 data types for box indices.");
  if (indices->rank() != 1) return reject(op, unsupported, "Box indices ranks different than 1 unsupported.");
  return 0;
}

// Checks the operands, and whether the output has the shape that follows from the images, the boxes and the size of the
// crops. Returns 0, or logs an error and returns 1.
int crop_resize::validate() {
  const Tensor *in = input("input"), *boxes = input("boxes"), *indices = find_input("box_indices");
  if (in->rank() != 4) return reject(*this, unsupported, "Input ranks other than 4 not supported.");
  const bool has_regions = boxes->rank() == 5;
  const int failure = has_regions ? validate_regions(*this) : validate_boxes(*this);
  if (failure) return failure;
  if (target_height < 0 || target_width < 0) return 0;             // generate_ir rejects negative sizes
  // The shape rule has separate arguments for boxes of rank 5, which it calls regions.
  const QEF::shape boxes_shape = shape_of(*boxes);
  const QEF::shape indices_shape = indices ? shape_of(*indices) : QEF::shape{};
  return infer_and_check_shape(*this, *output("output"), rules::crop_resize, shape_of(*in),
                               has_regions ? &boxes_shape : nullptr, has_regions ? nullptr : &boxes_shape,
                               indices ? &indices_shape : nullptr, target_height, target_width);
}

// Writes the kernel call to the serialized graph. Returns 0, or logs an error and returns -1 if the size of the crops
// is negative.
int crop_resize::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  if (target_height < 0 || target_width < 0) {
    platform::log("VELT Graph Compile: target_height or target_width invalid.");
    return -1;
  }
  const velt_graph_crop_resize_params params{.normalized_coordinates = crop.normalized_coordinates,
                                             .spatial_scale = crop.spatial_scale,
                                             .pad_value = crop.pad_value,
                                             .sampling_mode = crop.sampling_mode,
                                             .box_coordinate_mode = crop.box_coordinate_mode,
                                             .method = crop.method,
                                             .sampling_mode_again = crop.sampling_mode,  // never read: see records.h
                                             .target_height = static_cast<uint64_t>(target_height),
                                             .target_width = static_cast<uint64_t>(target_width),
                                             .single_thread = has_single_thread_option(*this)};
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_CROP_RESIZE, params, {"output"},
                          {"input", "boxes", "box_indices?"});
}

}  // namespace velt::graph_compiler::op
