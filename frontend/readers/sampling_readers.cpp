// Crops, and images resized or sampled at any place.
#include "frontend/readers/readers.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/sampling/resize_op.h"

namespace velt::graph_compiler {
namespace {

// A word from a table; any other one leaves the field as it was.
template <class Op, class T>
void word(const Reading<Op>& reading, const char* parameter, std::span<const NamedCode> table, T& field) {
  field = static_cast<T>(code_of_name(table, reading.template constant<std::string>(parameter, ""), uint32_t(field)));
}

// --- crop ------------------------------------------------------------------------------------------------------------

void read_crop(Reading<op::slice>& reading) {
  const size_t rank = reading.input("input", "x", 0, " Failed to parse x argument").rank();
  using list = op::slice::list;
  op::slice& slice = *reading.op;
  slice.begin = slice.end = slice.begin_mask = slice.squeeze_mask = list(rank, 0);
  slice.stride = slice.end_mask = list(rank, 1);
  const struct { const char* name; size_t axis; } sides[] = {{"crop_height", rank - 2}, {"crop_width", rank - 1}};
  for (const auto& [name, axis] : sides) {
    const std::vector<int64_t> amounts = reading.ints(name);
    if (rank < 2 || amounts.size() != 2) reading.fail(" Failed to parse `" + std::string(name) + "`");
    slice.begin[axis] = amounts[0];
    if (amounts[1] > 0) slice.end[axis] = -amounts[1], slice.end_mask[axis] = 0;
  }
  reading.output("output");
  slice.normalize_bounds();
}

// --- resize ----------------------------------------------------------------------------------------------------------

constexpr NamedCode corner_modes[] = {
    {"UNALIGN_CORNERS", 0}, {"ALIGN_CORNERS", 1}, {"STRICT_ALIGN_CORNERS", 2}, {"DEFAULT", 3}, {"OFFSET_CORNERS", 4}};

// Settings that contradict each other are named, and the model compiles all the same.
void report(const Reading<op::resize>& reading, const char* text) {
  reading.context.report_message(MessageLevel::error, reading.source.GetLocation().ToString(), text,
                                 qef_op_id(reading.source));
}

void read_scales(Reading<op::resize>& reading) {
  const QEF::IRValue* const scales[] = {reading.value("scale_factor_height"), reading.value("scale_factor_width")};
  if (!scales[0] || !scales[1]) reading.fail("UPSAMPLE need scale_factor");
  double* const fields[] = {&reading->scale_factor_height, &reading->scale_factor_width};
  for (size_t i = 0; i < 2; ++i) {
    const QEF::IRTensorValue& scale = scales[i]->AsTensor();
    if (const auto whole = scale.TryGetDataView<int32_t>()) *fields[i] = (*whole)[0];
    else if (const auto real = scale.TryGetDataView<float>()) *fields[i] = double((*real)[0]);
    else reading.fail("UPSAMPLE scale_factor data type not supported");
  }
  reading->sampling_mode = 3;
  if (reading->resize_mode != op::resize::upsample_bilinear) return;
  const bool aligned = reading.constant("align_corners", !reading.constant("half_pixel_centers", false)),
             centred = reading.constant("half_pixel_centers", !aligned);
  if (aligned && centred)
    report(reading, "UPSAMPLE_BILINEAR has invalid configuration of align_corners and half_pixel_centers");
  reading->sampling_mode = aligned ? 1 : centred ? 0 : 3;
}

void read_targets(Reading<op::resize>& reading) {
  if (!reading.value("target_size_height") || !reading.value("target_size_width"))
    reading.fail("RESIZE need target_size");
  reading->target_size_height = reading.constant<int32_t>("target_size_height", 0);
  reading->target_size_width = reading.constant<int32_t>("target_size_width", 0);
  if (reading->resize_mode == op::resize::resize_nearest) reading->sampling_mode = 0;
  else word(reading, "sampling_mode", corner_modes, reading->sampling_mode);
}

void read_wanted_shape(Reading<op::resize>& reading) {
  const std::vector<int64_t> dimensions = reading.ints("resized_dims");
  if (dimensions.empty()) reading.fail("RESIZE need shape and resized_dims");
  reading.input("shape", "shape", 0, "RESIZE need shape and resized_dims");
  reading->resized_dims = static_cast<uint32_t>(dimensions[0]);
  if (reading->resized_dims > 2) report(reading, "RESIZE resize_dims should be <= 2");
  const std::string how = reading.constant<std::string>("interpolation_mode", "");
  if (how == "LINEAR") reading->resize_mode = op::resize::resize_bilinear;
  else if (how == "NEAREST_NEIGHBOR") reading->resize_mode = op::resize::resize_nearest;
  else report(reading, "RESIZE interpolation_mode only supports LINEAR and NEAREST_NEIGHBOR");
  word(reading, "sampling_mode", corner_modes, reading->sampling_mode);
  if (reading->resize_mode != op::resize::resize_nearest) return;
  if (reading->sampling_mode != 3) report(reading, "RESIZE NEAREST_NEIGHBOR only supports DEFAULT sampeling_mode");
  reading->sampling_mode = 0;
}

void read_resize(Reading<op::resize>& reading) {
  reading.input("input", "x");
  if (reading->resize_mode <= op::resize::upsample_bilinear) read_scales(reading);
  else if (reading->resize_mode <= op::resize::resize_bilinear) read_targets(reading);
  else read_wanted_shape(reading);
}

// --- crop_resize -----------------------------------------------------------------------------------------------------

constexpr NamedCode box_modes[] = {{"CORNERS_HEIGHT_FIRST", 0}, {"CORNERS_WIDTH_FIRST", 1},
                                    {"CENTER_SIZE_HEIGHT_FIRST", 2}, {"CENTER_SIZE_WIDTH_FIRST", 3}};
constexpr NamedCode crop_modes[] = {
    {"DEFAULT", 0}, {"ALIGN_CORNERS", 1}, {"UNALIGN_CORNERS", 2}, {"STRICT_ALIGN_CORNERS", 3}, {"OFFSET_CORNERS", 4}};

float read_pad_value(const Reading<op::crop_resize>& reading) {
  const QEF::IRValue* const given = reading.value("pad_value");
  if (!given) return 0;
  if (!given->AsTensor().TryGetDataView<QEF::Fp16>() && !given->AsTensor().TryGetDataView<float>())
    reading.fail("Unsupported data type for constant_val");
  return reading.constant<float>("pad_value", 0);
}

void read_crop_resize(Reading<op::crop_resize>& reading) {
  reading.input("input", "x");
  const auto optional = [&](const char* name, const char* parameter) {
    Tensor* const tensor = read_optional_tensor_argument(reading.context, reading.source, parameter);
    if (tensor) reading->set_input(name, tensor);
    return tensor != nullptr;
  };
  if (!optional("boxes", "roi")) {
    reading.input("boxes", "boxes");
    optional("box_indices", "box_indices");
  }
  for (const char* name : {"target_height", "target_width"})
    if (!reading.value(name)) reading.fail("Missing `" + std::string(name) + "` parameter.");
  reading->target_height = reading.constant<int32_t>("target_height", 0);
  reading->target_width = reading.constant<int32_t>("target_width", 0);
  crop_resize_parameters& crop = reading->crop;
  crop.normalized_coordinates = reading.constant("normalized_coordinates", false);
  crop.spatial_scale = reading.constant("spatial_scale", 1.0f);
  crop.pad_value = read_pad_value(reading);
  word(reading, "box_coordinate_mode", box_modes, crop.box_coordinate_mode);
  word(reading, "sampling_mode", crop_modes, crop.sampling_mode);
}

// --- resample and affine -------------------------------------------------------------------------------------

constexpr NamedCode formats[] = {{"xy", 0}, {"yx", 1}}, types[] = {{"absolute", 0}, {"relative", 1}},
                     samplings[] = {{"bilinear", 0}, {"nearest", 1}},
                     paddings[] = {{"constant", 0}, {"border", 1}, {"reflection", 2}, {"symmetric", 3}},
                     coordinates[] = {
                         {"unnormalized", 0}, {"normalized_minus_one_to_one", 1}, {"normalized_zero_to_one", 2}};

// The first words of each table are those that an operator knows.
struct known_words { size_t samplings, paddings, coordinates; };
template <class Op> void read_rules(Reading<Op>& reading, const known_words& known) {
  sampling_rules& rules = reading->record.rules;
  word(reading, "sampling_mode", std::span(samplings).first(known.samplings), rules.sampling_mode);
  word(reading, "padding_mode", std::span(paddings).first(known.paddings), rules.padding_mode);
  word(reading, "coordinates_mode", std::span(coordinates).first(known.coordinates), rules.coordinates_mode);
  rules.align_corners = reading.constant("align_corners", false);
  rules.padding_value = reading.constant("padding_value", 0.0f);
}

void read_resample(Reading<op::resample>& reading) {
  reading.input("input", "x", 0, "resample: failed to parse x argument");
  reading.input("coordinates", "coordinates", 0, "resample: failed to parse coordinates argument");
  word(reading, "coordinates_format", formats, reading->record.coordinates_format);
  word(reading, "coordinates_type", types, reading->record.coordinates_type);
  read_rules(reading, {2, 4, 3});
}

void read_affine(Reading<op::affine>& reading) {
  const Tensor& x = reading.input("input", "x", 0, "affine: Failed to parse x argument");
  reading.input("transform_matrix", "transform_matrix", 0, "affine: failed to parse transform_matrix argument");
  read_rules(reading, {1, 2, 2});
  const auto size = [&](const char* name, size_t axis) {
    return reading.constant(name, x.rank() == 4 && x.shape[axis] > 0 ? static_cast<int32_t>(x.shape[axis]) : 0);
  };
  reading->record.output_height = size("output_height", 2);
  reading->record.output_width = size("output_width", 3);
}

}  // namespace

ReaderRows sampling_readers() {
  ReaderRows rows;
  add_rows(rows, {"crop"}, reads<op::slice>(read_crop));
  add_rows(rows,
           {"upsample_nearest_neighbor", "upsample_bilinear", "resize_nearest_neighbor", "resize_bilinear", "resize"},
           reads<op::resize>(read_resize, out()));
  add_rows(rows, {"crop_resize"}, reads<op::crop_resize>(read_crop_resize, out()));
  add_rows(rows, {"resample"}, reads<op::resample>(read_resample, out()));
  add_rows(rows, {"affine"}, reads<op::affine>(read_affine, out()));
  return rows;
}

}  // namespace velt::graph_compiler
