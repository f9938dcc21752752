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
constexpr int64_t sampling_scratch_bytes(int32_t mode, int64_t height, int64_t width) {
  if (height < 0 || width < 0) return IR::dynamic_size;
  const auto pixel_count = checked_mul(height, width),
             bytes = pixel_count ? checked_mul(*pixel_count, int64_t{mode == 1 ? 16 : 48}) : pixel_count;
  return bytes.value_or(INT64_MAX);
}
// Returns the size in bytes of a padded copy of all images, which targets other than the host store in scratch memory.
// Returns `min_scratch_bytes` if the copy is too large.
constexpr int64_t padded_copy_bytes(const int64_t* sizes) {
  int64_t bytes = 2;
  for (size_t k = 0; k < 4; ++k) {
    if (sizes[k] < 0) return IR::dynamic_size;
    const auto product = checked_mul(bytes, sizes[k] + (k > 1));
    if (!product) return min_scratch_bytes;
    bytes = *product;
  }
  return bytes < 0xa0000 ? bytes : min_scratch_bytes;
}

}  // namespace

// --- resize --------------------------------------------------------------------------------------------------------

resize::resize(const std::string& canonical_name) : resize_mode(find_code(mode_codes, canonical_name, by_shape)) {}

std::string resize::to_string() const {
  return output("output")->name() + " = " + mode_names[std::min<uint32_t>(resize_mode, by_shape)] + "(" +
         input("input")->name() + ", target_size_height = " + std::to_string(target_size_height) +
         ", target_size_width = " + std::to_string(target_size_width) + ")";
}

int resize::validate() {
  const Tensor *in = input("input"), *out = output("output");
  if (!is_one_of(out->data_type, {VELTDataTypeFloat32, VELTDataTypeFloat16}))
    return reject(*this, unsupported, "resize op only supports fp32, fp16");
  if (in->data_type != out->data_type)
    return reject(*this, unsupported, "resize: input and output have different types");
  if (resize_mode >= by_shape) return reject(*this, unsupported, "resize: the interpolation is not known");
  const QEF::shape in_shape = shape_of(*in);
  if (const Tensor* shape = find_input("shape")) {
    const size_t count = shape->rank() == 1 && shape->shape[0] >= 0 ? static_cast<size_t>(shape->shape[0]) : 8;
    return infer_and_check_shape(*this, *out, rules::resize, in_shape, QEF::int_span::unknown_values(count),
                                 resized_dims);
  }
  if (resize_mode <= upsample_bilinear)
    return infer_and_check_shape(*this, *out, rules::upsample, in_shape, scale_factor_height, scale_factor_width);
  return infer_and_check_shape(*this, *out, rules::resize_to, in_shape, target_size_height, target_size_width);
}

TensorSet resize::shape_input_names() const { return find_inputs(*this, {"shape"}); }

int resize::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  velt_graph_resize_params params{
      resize_mode % 2, static_cast<uint16_t>(sampling_mode), has_single_thread_option(*this), -1, -1, -1, -1};
  const bool has_shape_input = find_input("shape");
  if (resize_mode <= upsample_bilinear) {
    params.scale_factor_height = scale_factor_height, params.scale_factor_width = scale_factor_width;
  } else {
    params.target_size_height = has_shape_input ? (resized_dims >= 2 ? -1 : 0) : target_size_height;
    params.target_size_width = has_shape_input ? (resized_dims >= 1 ? -1 : 0) : target_size_width;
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
  const Tensor *in = input("input"), *coordinates = input("coordinates");
  const std::string name = "scratch(for:" + output("output")->name();
  const int64_t bytes =
      sampling_scratch_bytes(params.rules.sampling_mode, coordinates->shape[1], coordinates->shape[2]);
  const int64_t sizes[] = {in->shape[0], in->shape[1], in->shape[2], in->shape[3]};
  set_output("scratch", add_scratch_tensor(*owner, name + ")", targets_host(*this) ? min_scratch_bytes : bytes));
  set_output("input_scratch", add_scratch_tensor(*owner, name + "_2)",
                                                 targets_host(*this) ? min_scratch_bytes : padded_copy_bytes(sizes)));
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
  const int64_t bytes = sampling_scratch_bytes(params.rules.sampling_mode, out->shape[2], out->shape[3]);
  set_output("scratch", add_scratch_tensor(*owner, "scratch(for:" + out->name() + ")",
                                           targets_host(*this) ? min_scratch_bytes : bytes));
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

int crop_resize::validate() {
  const Tensor *in = input("input"), *out = output("output"), *boxes = input("boxes"),
               *indices = find_input("box_indices");
  const auto fail = [&](uint32_t level, const char* message) { return reject(*this, level, message), -1; };
  const VELTDataType type = in->data_type;
  const bool is_supported = is_one_of(type, {VELTDataTypeFloat16, VELTDataTypeFloat32});
  if (in->rank() != 4) return fail(unsupported, "Input ranks other than 4 not supported.");
  if (boxes->rank() == 5) {
    if (!has_floating_type(*boxes) || out->data_type != type)
      return fail(error, "Mismatching data types for inputs, outputs and roi.");
    if (!is_supported) return fail(unsupported, "Operation only supports fp16 and fp32 data types.");
    if (out->rank() != 5) return fail(unsupported, "Output ranks different than 5 unsupported.");
  } else {
    if (out->data_type != type || !is_supported) return fail(error, "Mismatching data types for inputs, outputs.");
    if (!is_one_of(boxes->data_type, {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeUInt16}))
      return fail(unsupported, "Operation only supports fp16, fp32, uint16 data types for boxes.");
    if (boxes->rank() != 2) return fail(unsupported, "Boxes ranks different than 2 unsupported.");
    if (out->rank() != 4) return fail(unsupported, "Output ranks different than 4 unsupported.");
    if (indices && !is_one_of(indices->data_type, {VELTDataTypeInt32, VELTDataTypeUInt16}))
      return fail(unsupported, "Operation only supports int32, uint16 data types for box indices.");
    if (indices && indices->rank() != 1) return fail(unsupported, "Box indices ranks different than 1 unsupported.");
  }
  if (target_height < 0 || target_width < 0) return 0;             // generate_ir rejects negative sizes
  const QEF::shape in_shape = shape_of(*in), boxes_shape = shape_of(*boxes),
                   indices_shape = indices ? shape_of(*indices) : QEF::shape{};
  const bool has_regions = boxes->rank() == 5;
  return infer_and_check_shape(*this, *out, rules::crop_resize, in_shape, has_regions ? &boxes_shape : nullptr,
                               has_regions ? nullptr : &boxes_shape, indices ? &indices_shape : nullptr, target_height,
                               target_width)
             ? -1
             : 0;
}

int crop_resize::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  if (target_height < 0 || target_width < 0) {
    platform::log("VELT Graph Compile: target_height or target_width invalid.");
    return -1;
  }
  const velt_graph_crop_resize_params params{
      crop.normalized_coordinates, {}, crop.spatial_scale, crop.pad_value, crop.sampling_mode, crop.box_coordinate_mode,
      crop.method, 1, {}, crop.sampling_mode, uint64_t(target_height), uint64_t(target_width),
      has_single_thread_option(*this), {}};
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_CROP_RESIZE, params, {"output"},
                          {"input", "boxes", "box_indices?"});
}

}  // namespace velt::graph_compiler::op
