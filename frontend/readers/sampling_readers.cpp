// Converts operators that crop, resize or resample images to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/sampling/resize_op.h"

namespace velt::graph_compiler {
namespace {

// Converts a string argument to a numeric code with the table, and stores the code in `stored_code`. Leaves
// `stored_code` unchanged if the table doesn't contain the string.
template <class Op, class T>
void read_enum_argument(const OperationParser<Op>& parser, const char* parameter,
                        std::span<const NamedCode> accepted_codes, T& stored_code) {
  stored_code = static_cast<T>(
      find_code(accepted_codes, parser.template read_constant<std::string>(parameter, ""), uint32_t(stored_code)));
}

// --- crop ------------------------------------------------------------------------------------------------------------

void read_crop(OperationParser<op::slice>& parser) {
  const size_t rank = parser.read_input("input", "x", 0, " Failed to parse x argument").rank();
  using list = op::slice::int_list;
  op::slice& slice = *parser.op;
  slice.begin = slice.end = slice.begin_mask = slice.squeeze_mask = list(rank, 0);
  slice.stride = slice.end_mask = list(rank, 1);
  const struct {
    const char* name;
    size_t axis;
  } cropped_axes[] = {{"crop_height", rank - 2}, {"crop_width", rank - 1}};
  for (const auto& [name, axis] : cropped_axes) {
    const std::vector<int64_t> margins = parser.read_ints(name);
    if (rank < 2 || margins.size() != 2) parser.fail(" Failed to parse `" + std::string(name) + "`");
    slice.begin[axis] = margins[0];
    if (margins[1] > 0) slice.end[axis] = -margins[1], slice.end_mask[axis] = 0;
  }
  parser.create_output("output");
  slice.normalize_bounds();
}

// --- resize ----------------------------------------------------------------------------------------------------------

constexpr NamedCode resize_sampling_modes[] = {
    {"UNALIGN_CORNERS", 0}, {"ALIGN_CORNERS", 1}, {"STRICT_ALIGN_CORNERS", 2}, {"DEFAULT", 3}, {"OFFSET_CORNERS", 4}};

// Reports an error, but continues reading the operation.
void report_error(const OperationParser<op::resize>& parser, const char* text) {
  parser.context.report_message(MessageLevel::error, parser.qef_op.GetLocation().ToString(), text,
                                qef_op_id(parser.qef_op));
}

void read_scale_factors(OperationParser<op::resize>& parser) {
  const QEF::IRValue* const scales[] = {parser.find_constant_value("scale_factor_height"),
                                        parser.find_constant_value("scale_factor_width")};
  if (!scales[0] || !scales[1]) parser.fail("UPSAMPLE need scale_factor");
  double* const fields[] = {&parser->scale_factor_height, &parser->scale_factor_width};
  for (size_t i = 0; i < 2; ++i) {
    const QEF::IRTensorValue& scale = scales[i]->AsTensor();
    if (const auto ints = scale.TryGetDataView<int32_t>()) *fields[i] = (*ints)[0];
    else if (const auto floats = scale.TryGetDataView<float>()) *fields[i] = double((*floats)[0]);
    else parser.fail("UPSAMPLE scale_factor data type not supported");
  }
  parser->sampling_mode = 3;
  if (parser->resize_mode != op::resize::upsample_bilinear) return;
  const bool align_corners = parser.read_constant("align_corners", !parser.read_constant("half_pixel_centers", false)),
             half_pixel_centers = parser.read_constant("half_pixel_centers", !align_corners);
  if (align_corners && half_pixel_centers)
    report_error(parser, "UPSAMPLE_BILINEAR has invalid configuration of align_corners and half_pixel_centers");
  parser->sampling_mode = align_corners ? 1 : half_pixel_centers ? 0 : 3;
}

void read_target_sizes(OperationParser<op::resize>& parser) {
  if (!parser.find_constant_value("target_size_height") || !parser.find_constant_value("target_size_width"))
    parser.fail("RESIZE need target_size");
  parser->target_size_height = parser.read_constant<int32_t>("target_size_height", 0);
  parser->target_size_width = parser.read_constant<int32_t>("target_size_width", 0);
  if (parser->resize_mode == op::resize::resize_nearest) parser->sampling_mode = 0;
  else read_enum_argument(parser, "sampling_mode", resize_sampling_modes, parser->sampling_mode);
}

void read_shape_and_mode(OperationParser<op::resize>& parser) {
  const std::vector<int64_t> dimensions = parser.read_ints("resized_dims");
  if (dimensions.empty()) parser.fail("RESIZE need shape and resized_dims");
  parser.read_input("shape", "shape", 0, "RESIZE need shape and resized_dims");
  parser->resized_dims = static_cast<uint32_t>(dimensions[0]);
  if (parser->resized_dims > 2) report_error(parser, "RESIZE resize_dims should be <= 2");
  const std::string interpolation = parser.read_constant<std::string>("interpolation_mode", "");
  if (interpolation == "LINEAR") parser->resize_mode = op::resize::resize_bilinear;
  else if (interpolation == "NEAREST_NEIGHBOR") parser->resize_mode = op::resize::resize_nearest;
  else report_error(parser, "RESIZE interpolation_mode only supports LINEAR and NEAREST_NEIGHBOR");
  read_enum_argument(parser, "sampling_mode", resize_sampling_modes, parser->sampling_mode);
  if (parser->resize_mode != op::resize::resize_nearest) return;
  if (parser->sampling_mode != 3) report_error(parser, "RESIZE NEAREST_NEIGHBOR only supports DEFAULT sampeling_mode");
  parser->sampling_mode = 0;
}

void read_resize(OperationParser<op::resize>& parser) {
  parser.read_input("input", "x");
  if (parser->resize_mode <= op::resize::upsample_bilinear) read_scale_factors(parser);
  else if (parser->resize_mode <= op::resize::resize_bilinear) read_target_sizes(parser);
  else read_shape_and_mode(parser);
}

// --- crop_resize -----------------------------------------------------------------------------------------------------

constexpr NamedCode box_modes[] = {{"CORNERS_HEIGHT_FIRST", 0}, {"CORNERS_WIDTH_FIRST", 1},
                                    {"CENTER_SIZE_HEIGHT_FIRST", 2}, {"CENTER_SIZE_WIDTH_FIRST", 3}};
constexpr NamedCode crop_modes[] = {
    {"DEFAULT", 0}, {"ALIGN_CORNERS", 1}, {"UNALIGN_CORNERS", 2}, {"STRICT_ALIGN_CORNERS", 3}, {"OFFSET_CORNERS", 4}};

float read_pad_value(const OperationParser<op::crop_resize>& parser) {
  const QEF::IRValue* const value = parser.find_constant_value("pad_value");
  if (!value) return 0;
  if (!value->AsTensor().TryGetDataView<QEF::Fp16>() && !value->AsTensor().TryGetDataView<float>())
    parser.fail("Unsupported data type for constant_val");
  return parser.read_constant<float>("pad_value", 0);
}

void read_crop_resize(OperationParser<op::crop_resize>& parser) {
  parser.read_input("input", "x");
  const auto read_optional_input = [&](const char* name, const char* parameter) {
    Tensor* const tensor = read_optional_tensor_argument(parser.context, parser.qef_op, parameter);
    if (tensor) parser->set_input(name, tensor);
    return tensor != nullptr;
  };
  if (!read_optional_input("boxes", "roi")) {
    parser.read_input("boxes", "boxes");
    read_optional_input("box_indices", "box_indices");
  }
  for (const char* name : {"target_height", "target_width"})
    if (!parser.find_constant_value(name)) parser.fail("Missing `" + std::string(name) + "` parameter.");
  parser->target_height = parser.read_constant<int32_t>("target_height", 0);
  parser->target_width = parser.read_constant<int32_t>("target_width", 0);
  crop_resize_parameters& crop = parser->crop;
  crop.normalized_coordinates = parser.read_constant("normalized_coordinates", false);
  crop.spatial_scale = parser.read_constant("spatial_scale", 1.0f);
  crop.pad_value = read_pad_value(parser);
  read_enum_argument(parser, "box_coordinate_mode", box_modes, crop.box_coordinate_mode);
  read_enum_argument(parser, "sampling_mode", crop_modes, crop.sampling_mode);
}

// --- resample and affine -------------------------------------------------------------------------------------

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
  parser.read_input("input", "x", 0, "resample: failed to parse x argument");
  parser.read_input("coordinates", "coordinates", 0, "resample: failed to parse coordinates argument");
  read_enum_argument(parser, "coordinates_format", coordinate_formats, parser->params.coordinates_format);
  read_enum_argument(parser, "coordinates_type", coordinate_types, parser->params.coordinates_type);
  read_sampling_rules(parser, {2, 4, 3});
}

void read_affine(OperationParser<op::affine>& parser) {
  const Tensor& x = parser.read_input("input", "x", 0, "affine: Failed to parse x argument");
  parser.read_input("transform_matrix", "transform_matrix", 0, "affine: failed to parse transform_matrix argument");
  read_sampling_rules(parser, {1, 2, 2});
  const auto read_size = [&](const char* name, size_t axis) {
    return parser.read_constant(name, x.rank() == 4 && x.shape[axis] > 0 ? static_cast<int32_t>(x.shape[axis]) : 0);
  };
  parser->params.output_height = read_size("output_height", 2);
  parser->params.output_width = read_size("output_width", 3);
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
