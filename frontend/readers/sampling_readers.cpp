// Converts operators that crop, resize or resample images to the compiler's operations.
#include "frontend/readers/readers.h"
#include "kernels/sampling/resize.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/sampling/resize_op.h"

namespace velt::graph_compiler {
namespace {

// Converts a string argument to a numeric code with the table, and stores the code in `stored_code`. Leaves
// `stored_code` unchanged if the argument is missing, or if the table doesn't contain the string. Existing models may
// have such strings, so this only logs a warning.
template <class Op, class T>
void read_enum_argument(const OperationParser<Op>& parser, const char* parameter,
                        std::span<const NamedCode> accepted_codes, T& stored_code) {
  const std::string name = parser.template read_constant<std::string>(parameter);
  const uint32_t code = find_code(accepted_codes, name);
  if (code != no_code) stored_code = static_cast<T>(code);
  else if (!name.empty())
    parser.context.report_message(MessageLevel::warning, parser.qef_op.GetLocation().ToString(),
                                  "Ignored unsupported " + std::string(parameter) + " '" + name + "'",
                                  qef_op_id(parser.qef_op));
}

// --- crop ------------------------------------------------------------------------------------------------------------

// Reads how many elements to remove at the beginning and at the end of an axis.
void read_crop_margins(OperationParser<op::slice>& parser, const char* parameter, size_t axis) {
  const std::vector<int64_t> margins = parser.read_ints(parameter);
  if (margins.size() != 2) fail_reading(" Failed to parse `" + std::string(parameter) + "`");
  parser->begin[axis] = margins[0];
  if (margins[1] <= 0) return;
  parser->end[axis] = -margins[1];       // negative bounds are counted from the end
  parser->end_mask[axis] = 0;
}

void read_crop(OperationParser<op::slice>& parser) {
  const size_t rank = parser.read_input("input", "x", {.message = " Failed to parse x argument"}).rank();
  if (rank < 2) fail_reading(" Failed to parse `crop_height`");
  using list = op::slice::int_list;
  op::slice& slice = *parser.op;
  slice.begin = slice.end = slice.begin_mask = slice.squeeze_mask = list(rank, 0);
  slice.stride = slice.end_mask = list(rank, 1);
  read_crop_margins(parser, "crop_height", rank - 2);
  read_crop_margins(parser, "crop_width", rank - 1);
  parser.create_output("output");
  slice.normalize_bounds();
}

// --- resize ----------------------------------------------------------------------------------------------------------

constexpr uint32_t code_of(resize_alignment alignment) { return static_cast<uint32_t>(alignment); }

constexpr NamedCode resize_sampling_modes[] = {
    {"UNALIGN_CORNERS", code_of(resize_alignment::unaligned)},
    {"ALIGN_CORNERS", code_of(resize_alignment::aligned)},
    {"STRICT_ALIGN_CORNERS", code_of(resize_alignment::strictly_aligned)},
    {"DEFAULT", code_of(resize_alignment::standard)},
    {"OFFSET_CORNERS", code_of(resize_alignment::offset)}};

// Reports an error, but continues reading the operation.
void report_error(const OperationParser<op::resize>& parser, const char* text) {
  parser.context.report_message(MessageLevel::error, parser.qef_op.GetLocation().ToString(), text,
                                qef_op_id(parser.qef_op));
}

double convert_scale_factor(const QEF::IRTensorValue& scale) {
  if (const auto ints = scale.TryGetDataView<int32_t>()) return (*ints)[0];
  if (const auto floats = scale.TryGetDataView<float>()) return double((*floats)[0]);
  fail_reading("UPSAMPLE scale_factor data type not supported");
}

// Reads how `upsample_bilinear` aligns input and output. A missing flag is the opposite of the other one. Corners are
// aligned if both are missing.
resize_alignment read_bilinear_alignment(const OperationParser<op::resize>& parser) {
  const bool align_corners = parser.read_constant("align_corners", !parser.read_constant<bool>("half_pixel_centers"));
  const bool half_pixel_centers = parser.read_constant("half_pixel_centers", !align_corners);
  if (align_corners && half_pixel_centers)
    report_error(parser, "UPSAMPLE_BILINEAR has invalid configuration of align_corners and half_pixel_centers");
  if (align_corners) return resize_alignment::aligned;
  return half_pixel_centers ? resize_alignment::unaligned : resize_alignment::standard;
}

void read_scale_factors(OperationParser<op::resize>& parser) {
  const QEF::IRValue* const height_scale = parser.find_constant_value("scale_factor_height");
  const QEF::IRValue* const width_scale = parser.find_constant_value("scale_factor_width");
  if (!height_scale || !width_scale) fail_reading("UPSAMPLE need scale_factor");
  parser->scale_factor_height = convert_scale_factor(height_scale->AsTensor());
  parser->scale_factor_width = convert_scale_factor(width_scale->AsTensor());
  const bool is_bilinear = parser->resize_mode == op::resize::upsample_bilinear;
  parser->sampling_mode = code_of(is_bilinear ? read_bilinear_alignment(parser) : resize_alignment::standard);
}

void read_target_sizes(OperationParser<op::resize>& parser) {
  if (!parser.find_constant_value("target_size_height") || !parser.find_constant_value("target_size_width"))
    fail_reading("RESIZE need target_size");
  parser->target_size_height = parser.read_constant<int32_t>("target_size_height");
  parser->target_size_width = parser.read_constant<int32_t>("target_size_width");
  if (parser->resize_mode == op::resize::resize_nearest) parser->sampling_mode = code_of(resize_alignment::unaligned);
  else read_enum_argument(parser, "sampling_mode", resize_sampling_modes, parser->sampling_mode);
}

// Reads the operator `resize`, which has the sizes of the result as an input, and the interpolation as an argument. The
// number "resized_dims" tells how many of the last dimensions change their size. `fail_reading` ends the function with
// an error. After `report_error`, reading continues, to report further errors.
void read_shape_and_mode(OperationParser<op::resize>& parser) {
  const std::vector<int64_t> resized_dims = parser.read_ints("resized_dims");    // a single number
  if (resized_dims.empty()) fail_reading("RESIZE need shape and resized_dims");
  parser.read_input("shape", "shape", {.message = "RESIZE need shape and resized_dims"});
  parser->resized_dims = static_cast<uint32_t>(resized_dims[0]);
  if (parser->resized_dims > 2) report_error(parser, "RESIZE resize_dims should be <= 2");
  const std::string interpolation = parser.read_constant<std::string>("interpolation_mode");
  if (interpolation == "LINEAR") parser->resize_mode = op::resize::resize_bilinear;
  else if (interpolation == "NEAREST_NEIGHBOR") parser->resize_mode = op::resize::resize_nearest;
  else report_error(parser, "RESIZE interpolation_mode only supports LINEAR and NEAREST_NEIGHBOR");
  read_enum_argument(parser, "sampling_mode", resize_sampling_modes, parser->sampling_mode);
  if (parser->resize_mode != op::resize::resize_nearest) return;
  if (parser->sampling_mode != code_of(resize_alignment::standard))
    report_error(parser, "RESIZE NEAREST_NEIGHBOR only supports DEFAULT sampeling_mode");
  parser->sampling_mode = code_of(resize_alignment::unaligned);  // what DEFAULT means for this interpolation
}

void read_resize(OperationParser<op::resize>& parser) {
  parser.read_input("input", "x");
  switch (parser->resize_mode) {
    case op::resize::upsample_nearest:
    case op::resize::upsample_bilinear: return read_scale_factors(parser);
    case op::resize::resize_nearest:
    case op::resize::resize_bilinear: return read_target_sizes(parser);
    default: return read_shape_and_mode(parser);
  }
}

// --- crop_resize -----------------------------------------------------------------------------------------------------

// The codes are those of `box_format` and `crop_alignment` in ops/sampling/crop.h.
constexpr NamedCode box_modes[] = {{"CORNERS_HEIGHT_FIRST", 0},
                                   {"CORNERS_WIDTH_FIRST", 1},
                                   {"CENTER_SIZE_HEIGHT_FIRST", 2},
                                   {"CENTER_SIZE_WIDTH_FIRST", 3}};
constexpr NamedCode crop_modes[] = {
    {"DEFAULT", 0}, {"ALIGN_CORNERS", 1}, {"UNALIGN_CORNERS", 2}, {"STRICT_ALIGN_CORNERS", 3}, {"OFFSET_CORNERS", 4}};

float read_pad_value(const OperationParser<op::crop_resize>& parser) {
  const QEF::IRValue* const value = parser.find_constant_value("pad_value");
  if (!value) return 0;
  if (!value->AsTensor().TryGetDataView<QEF::Fp16>() && !value->AsTensor().TryGetDataView<float>())
    fail_reading("Unsupported data type for constant_val");
  return parser.read_constant<float>("pad_value");
}

// Binds an argument as an input. Returns false if the argument is missing.
bool read_optional_input(OperationParser<op::crop_resize>& parser, const char* name, const char* parameter) {
  Tensor* const tensor = read_optional_tensor_argument(parser.context, parser.qef_op, parameter);
  if (!tensor) return false;
  parser->set_input(name, tensor);
  return true;
}

// Binds the boxes: either `roi`, or `boxes` and, optionally, the indices of the images from which they are cropped.
void read_boxes(OperationParser<op::crop_resize>& parser) {
  if (read_optional_input(parser, "boxes", "roi")) return;
  parser.read_input("boxes", "boxes");
  read_optional_input(parser, "box_indices", "box_indices");
}

// Reads the operator `crop_resize`, which cuts boxes out of images and resizes them to a common size. `parser` reads
// the operation of the model, and `parser->` accesses the new operation of the compiler.
void read_crop_resize(OperationParser<op::crop_resize>& parser) {
  parser.read_input("input", "x");
  read_boxes(parser);
  for (const char* name : {"target_height", "target_width"})
    if (!parser.find_constant_value(name)) fail_reading("Missing `" + std::string(name) + "` parameter.");
  parser->target_height = parser.read_constant<int32_t>("target_height");
  parser->target_width = parser.read_constant<int32_t>("target_width");
  crop_resize_parameters& crop = parser->crop;
  crop.normalized_coordinates = parser.read_constant<bool>("normalized_coordinates");
  crop.spatial_scale = parser.read_constant("spatial_scale", 1.0f);
  crop.pad_value = read_pad_value(parser);
  read_enum_argument(parser, "box_coordinate_mode", box_modes, crop.box_coordinate_mode);
  read_enum_argument(parser, "sampling_mode", crop_modes, crop.sampling_mode);
}

// --- resample and affine -------------------------------------------------------------------------------------

// The codes are those of `coordinate_order`, `coordinate_origin`, `sampling_interpolation`, `pixel_padding` and
// `coordinate_range`. Serialized graphs contain them.
constexpr NamedCode coordinate_formats[] = {{"xy", 0}, {"yx", 1}},
                    coordinate_types[] = {{"absolute", 0}, {"relative", 1}},
                    sampling_modes[] = {{"bilinear", 0}, {"nearest", 1}},
                    padding_modes[] = {{"constant", 0}, {"border", 1}, {"reflection", 2}, {"symmetric", 3}},
                    coordinate_modes[] = {
                        {"unnormalized", 0}, {"normalized_minus_one_to_one", 1}, {"normalized_zero_to_one", 2}};

// How many sampling, padding and coordinate modes an operator supports. These are the first entries of each table
// above.
struct supported_mode_counts { size_t sampling_modes, padding_modes, coordinate_modes; };
template <class Op> void read_sampling_rules(OperationParser<Op>& parser, const supported_mode_counts& supported) {
  sampling_rules& rules = parser->params.rules;
  read_enum_argument(parser, "sampling_mode", std::span(sampling_modes).first(supported.sampling_modes),
                     rules.sampling_mode);
  read_enum_argument(parser, "padding_mode", std::span(padding_modes).first(supported.padding_modes),
                     rules.padding_mode);
  read_enum_argument(parser, "coordinates_mode", std::span(coordinate_modes).first(supported.coordinate_modes),
                     rules.coordinates_mode);
  rules.align_corners = parser.read_constant("align_corners", false);
  rules.padding_value = parser.read_constant("padding_value", 0.0f);
}

void read_resample(OperationParser<op::resample>& parser) {
  parser.read_input("input", "x", {.message = "resample: failed to parse x argument"});
  parser.read_input("coordinates", "coordinates", {.message = "resample: failed to parse coordinates argument"});
  read_enum_argument(parser, "coordinates_format", coordinate_formats, parser->params.coordinates_format);
  read_enum_argument(parser, "coordinates_type", coordinate_types, parser->params.coordinates_type);
  read_sampling_rules(parser, {.sampling_modes = 2, .padding_modes = 4, .coordinate_modes = 3});
}

// Reads a size of the result. By default, this is the size of the input, or 0 if that is dynamic.
int32_t read_output_size(const OperationParser<op::affine>& parser, const char* parameter, const Tensor& x,
                         size_t axis) {
  const bool has_static_size = x.rank() == 4 && x.shape[axis] > 0;
  const int32_t default_size = has_static_size ? static_cast<int32_t>(x.shape[axis]) : 0;
  return parser.read_constant(parameter, default_size);
}

void read_affine(OperationParser<op::affine>& parser) {
  const Tensor& x = parser.read_input("input", "x", {.message = "affine: Failed to parse x argument"});
  parser.read_input("transform_matrix", "transform_matrix",
                    {.message = "affine: failed to parse transform_matrix argument"});
  read_sampling_rules(parser, {.sampling_modes = 1, .padding_modes = 2, .coordinate_modes = 2});
  parser->params.output_height = read_output_size(parser, "output_height", x, 2);
  parser->params.output_width = read_output_size(parser, "output_width", x, 3);
}

}  // namespace

NamedReaders sampling_readers() {
  NamedReaders readers;
  add_readers(readers, {"crop"}, make_reader<op::slice>(read_crop));
  add_readers(
      readers,
      {"upsample_nearest_neighbor", "upsample_bilinear", "resize_nearest_neighbor", "resize_bilinear", "resize"},
      make_reader<op::resize>(read_resize, store_output()));
  add_readers(readers, {"crop_resize"}, make_reader<op::crop_resize>(read_crop_resize, store_output()));
  add_readers(readers, {"resample"}, make_reader<op::resample>(read_resample, store_output()));
  add_readers(readers, {"affine"}, make_reader<op::affine>(read_affine, store_output()));
  return readers;
}

}  // namespace velt::graph_compiler
