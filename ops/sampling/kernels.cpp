// The runtime's table of kernels that resize and sample images: checks of serialized parameters, executors and shape
// inference.
#include "foundation/loop_nest.h"
#include "foundation/work_split.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sampling/pixels.h"
#include "kernels/sampling/resize.h"
#include "ops/sampling/crop.h"
#include "ops/sampling/images.h"
#include "ops/sampling/records.h"
#include "qef/shape_rules_windows.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace velt {
namespace {

namespace rules = QEF::shape_rules;

// The second input of each operation. Input 0 has the images.
constexpr size_t resize_shape_input = 1, coordinates_input = 1, matrix_input = 1, boxes_input = 1;
// The optional third input of `crop_resize`: the index of the image that each box is cropped from.
constexpr size_t box_indices_input = 2;

// --- Checks of serialized parameters ---------------------------------------------------------------------------------

constexpr std::initializer_list<VELTDataType> all_float_types = {VELTDataTypeFloat32, VELTDataTypeFloat16,
                                                                 VELTDataTypeBFloat16};
constexpr std::initializer_list<VELTDataType> fp32_or_fp16 = {VELTDataTypeFloat32, VELTDataTypeFloat16};

// Whether output and input have the same type, which must be one of `types`.
bool have_same_type(const Operands& operands, std::initializer_list<VELTDataType> types) {
  const VELTDataType type = operands.type_of(operands.output());
  return type == operands.type_of(operands.input()) && is_one_of(type, types);
}
bool have_rank(uint32_t rank, std::initializer_list<const IR::SerializedTensor*> tensors) {
  return std::ranges::all_of(tensors, [=](const auto* tensor) { return tensor->rank == rank; });
}

// Whether an integer is the value of an enumerator. `last` is the last one.
template <class Enum> bool is_enumerator(int64_t value, Enum last) {
  return value >= 0 && value <= static_cast<int64_t>(last);
}

bool are_valid_rules(const sampling_rules& rules) {
  return is_enumerator(rules.sampling_mode, sampling_interpolation::nearest) &&
         is_enumerator(rules.padding_mode, pixel_padding::symmetric) &&
         is_enumerator(rules.coordinates_mode, coordinate_range::zero_to_one) && rules.align_corners <= 1;
}

}  // namespace

static bool is_valid_operation(const velt_graph_resize_params& params, const Operands& operands) {
  const bool are_parameters_valid = is_enumerator(params.interpolation_mode, resize_interpolation::linear) &&
                                    is_enumerator(params.sampling_mode, resize_alignment::offset) &&
                                    params.single_thread <= 1;
  const uint32_t rank = operands.input().rank;
  const bool are_images_valid = have_same_type(operands, fp32_or_fp16) && rank >= 2 && rank <= max_rank &&
                                operands.output().rank == rank;
  const bool has_shape_input = operands.input_count() > resize_shape_input;
  const bool is_shape_valid = !has_shape_input || operands.input(resize_shape_input).rank == 1;
  return are_parameters_valid && are_images_valid && is_shape_valid;
}

// Besides the sampled images, the operation has two scratch tensors as outputs, which must be vectors.
static bool is_valid_operation(const velt_graph_resample_params& params, const Operands& operands) {
  const bool are_parameters_valid = is_enumerator(params.coordinates_format, coordinate_order::y_first) &&
                                    is_enumerator(params.coordinates_type, coordinate_origin::output_pixel) &&
                                    are_valid_rules(params.rules);
  const IR::SerializedTensor& coordinates = operands.input(coordinates_input);
  const VELTDataType type = operands.type_of(coordinates);
  const bool is_coordinates_type_valid =
      is_floating(type) || is_one_of(type, {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt8,
                                            VELTDataTypeUInt16});
  const bool are_ranks_valid = have_rank(4, {&operands.output(), &operands.input(), &coordinates}) &&
                               have_rank(1, {&operands.output(1), &operands.output(2)});
  return are_parameters_valid && have_same_type(operands, all_float_types) && is_coordinates_type_valid &&
         are_ranks_valid;
}

static bool is_valid_operation(const velt_graph_affine_params& params, const Operands& operands) {
  const bool are_parameters_valid =
      are_valid_rules(params.rules) && params.output_height >= 0 && params.output_width >= 0;
  const IR::SerializedTensor& matrices = operands.input(matrix_input);
  const bool are_types_valid = have_same_type(operands, all_float_types) && is_floating(operands.type_of(matrices));
  const bool are_ranks_valid = have_rank(4, {&operands.output(), &operands.input()}) && have_rank(2, {&matrices}) &&
                               have_rank(1, {&operands.output(1)});
  return are_parameters_valid && are_types_valid && are_ranks_valid;
}

// Boxes are a matrix, or have rank 5: see `crop_resize` in resize_op.h.
static bool are_valid_boxes(const Operands& operands) {
  const IR::SerializedTensor& boxes = operands.input(boxes_input);
  const VELTDataType type = operands.type_of(boxes);
  const uint32_t out_rank = operands.output().rank;
  if (boxes.rank == 5) return out_rank == 5 && is_one_of(type, fp32_or_fp16);
  return boxes.rank == 2 && out_rank == 4 && (is_one_of(type, fp32_or_fp16) || type == VELTDataTypeUInt16);
}

static bool is_valid_operation(const velt_graph_crop_resize_params& params, const Operands& operands) {
  const bool are_parameters_valid = is_enumerator(params.box_coordinate_mode, box_format::centre_x_first) &&
                                    is_enumerator(params.sampling_mode, crop_alignment::offset) &&
                                    resize_interpolation{params.method} == resize_interpolation::linear;
  const bool are_images_valid = have_same_type(operands, fp32_or_fp16) && operands.input().rank == 4;
  if (!are_parameters_valid || !are_images_valid || !are_valid_boxes(operands)) return false;
  if (operands.input_count() <= box_indices_input) return true;
  const IR::SerializedTensor& box_indices = operands.input(box_indices_input);
  return box_indices.rank == 1 &&
         is_one_of(operands.type_of(box_indices), {VELTDataTypeInt32, VELTDataTypeUInt16});
}

namespace {

// --- Resize ----------------------------------------------------------------------------------------------------------

bool are_columns_contiguous(const view& images) { return images.stride[images.rank - 1] == 1; }

// Whether images have a single column, whose elements are contiguous.
bool has_contiguous_single_column(const view& images) {
  return images.size[images.rank - 1] == 1 && images.stride[images.rank - 2] == 1;
}

// Returns how to resize the last two dimensions, which are rows and columns. Taps tell for each output row or column
// between which two elements of the input it is interpolated, and with which weights.
image_resize make_image_resize(const velt_graph_resize_params& params, const view& out, const view& in) {
  const size_t row_axis = in.rank - 2, column_axis = in.rank - 1;
  const bool is_upsampling = in.size[row_axis] <= out.size[row_axis] && in.size[column_axis] <= out.size[column_axis];
  // Input positions are i * ratio + (0.5 * ratio - 0.5) or (i + 0.5) * ratio - 0.5. These formulas round differently.
  // So this choice must stay, or results would change.
  const auto formula = is_upsampling && are_columns_contiguous(in) && are_columns_contiguous(out)
                           ? unaligned_formula::scaled_index
                           : unaligned_formula::scaled_centre;
  const auto make_taps = [&](size_t axis) {
    const auto alignment = static_cast<resize_alignment>(params.sampling_mode);
    const auto in_size = static_cast<int64_t>(in.size[axis]), out_size = static_cast<int64_t>(out.size[axis]);
    if (resize_interpolation{params.interpolation_mode} == resize_interpolation::nearest)
      return make_nearest_taps(alignment, in_size, out_size);
    return make_linear_taps(alignment, in_size, out_size, formula);
  };
  return {make_taps(row_axis), make_taps(column_axis), in.data_type};
}

// Splits rows into 16 chunks if there are enough elements for several threads.
work_split split_rows(size_t row_count, size_t row_length, bool single_thread) {
  constexpr size_t chunk_count = 16, run_length = 1;
  work_split split = make_single_chunk(row_count, run_length);
  if (single_thread || row_count * row_length < min_parallel_elements) return split;
  split.parallel = true;
  split.runs_per_chunk = (row_count - 1) / chunk_count + 1;
  return split;
}

// Computes a range of output rows. Rows are numbered across all planes, which `planes` iterates over. With 10 rows in
// each plane, for example, the rows 15 to 31 are the last five rows of plane 1, plane 2, and the first two rows of
// plane 3. `offset` has the offsets of a plane in `out` and in `in`.
void resize_rows(const image_resize& resize, const loop_nest<2>& planes, const view& out, const view& in,
                 range row_range) {
  const size_t height = out.size[out.rank - 2];
  const plane_strides out_strides{.row = out.stride[out.rank - 2], .column = out.stride[out.rank - 1]};
  const plane_strides in_strides{.row = in.stride[in.rank - 2], .column = in.stride[in.rank - 1]};
  const range plane_range{row_range.begin / height, (row_range.end - 1) / height + 1};
  call_vector<float> scratch(resize.scratch_size());
  size_t first_row = plane_range.begin * height;   // number of the plane's first row
  for_each_run(planes, plane_range, [&](const auto& offset, size_t) {
    const range rows_of_plane{std::max(row_range.begin, first_row) - first_row,
                              std::min(row_range.end - first_row, height)};
    resize.run(element_ptr(in, offset[1]), in_strides, element_ptr(out, offset[0]), out_strides, scratch.data(),
               rows_of_plane);
    first_row += height;
  });
}

// Resizes the last two dimensions of `in`, which are rows and columns. The other dimensions have the same sizes in both
// tensors, and are called planes. The rows of all planes are distributed to threads. Returns 0 on success, and -1 if
// the sizes are invalid.
int execute_resize_op(const OpCall& call, view out, view in) {
  const auto& params = op_params<velt_graph_resize_params>(call);
  const size_t row_axis = in.rank - 2, column_axis = in.rank - 1;
  const bool have_same_planes = std::equal(in.size, in.size + row_axis, out.size);
  if (!have_same_planes || element_count(in) == 0) return -1;
  if (has_contiguous_single_column(in) && has_contiguous_single_column(out)) {
    // Processes the column as a row, because rows are processed faster than columns.
    in = transposed(in, row_axis, column_axis);
    out = transposed(out, row_axis, column_axis);
  }
  const image_resize resize = make_image_resize(params, out, in);
  loop_nest<2> planes;
  for (size_t k = row_axis; k-- > 0;) planes.add_dimension(in.size[k], {out.stride[k], in.stride[k]});
  const size_t plane_count = planes.run_count();           // `planes` only iterates over the dimensions before the rows
  const size_t row_count = plane_count * out.size[row_axis];
  for_each_item_chunk(split_rows(row_count, out.size[column_axis], params.single_thread),
                      [&](range row_range) { resize_rows(resize, planes, out, in, row_range); });
  return 0;
}

// Infers the shape of a resize whose "shape" input contains the new sizes.
int deduce_shape_from_input(const ShapeCall& call, const velt_graph_resize_params& params) {
  const IR::SerializedTensor& shape_tensor = call.input(resize_shape_input);
  if (!is_one_of(get_tensor_data_type(call.context, shape_tensor),
                 {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt16, VELTDataTypeUInt32}))
    return call.fail(error, "VELT resize: input shape data type not supported");
  const bool are_target_sizes_known =
      call.are_input_values_known(resize_shape_input) && !has_unknown_size(call.context, shape_tensor);
  if (!are_target_sizes_known) return mark_sizes_unknown(call);

  std::array<int64_t, max_rank> target_sizes{};
  const auto count = static_cast<size_t>(get_tensor_sizes(call.context, shape_tensor)[0]);
  if (count < 2 || count > target_sizes.size()) return -1;
  if (!call.read_input_ints(resize_shape_input, std::span(target_sizes).first(count))) return -1;
  // The last `resized_dims` values of the input are the new sizes of the last dimensions. The record has a negative
  // size for each dimension whose size is in the input.
  int64_t resized_dims = 0;
  if (params.target_size_width < 0) ++resized_dims;
  if (params.target_size_height < 0) ++resized_dims;
  return infer_output_shape(call, rules::resize, input_sizes(call), QEF::int_span(target_sizes.data(), count),
                            resized_dims);
}

int deduce_resize_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_resize_params>(call);
  if (call.op.input_count > resize_shape_input) return deduce_shape_from_input(call, params);
  const QEF::shape in_shape = input_sizes(call);
  if (params.target_size_height > 0)
    return infer_output_shape(call, rules::resize_to, in_shape, params.target_size_height, params.target_size_width);
  return infer_output_shape(call, rules::upsample, in_shape, params.scale_factor_height, params.scale_factor_width);
}

// --- Images sampled at given coordinates -----------------------------------------------------------------------------

// Returns how coordinates along an axis of an image are converted to positions: (coordinate + offset) * scale + shift.
// Position 0 is the centre of the first element. With `align_corners`, coordinates begin there, and otherwise at the
// edge of this element, which is the position -0.5.
coordinate_transform make_coordinate_transform(const sampling_rules& rules, size_t axis_size) {
  coordinate_transform transform;
  transform.shift = rules.align_corners ? 0 : -0.5f;
  const auto scaled_size = static_cast<float>(static_cast<int64_t>(axis_size) - rules.align_corners);
  switch (coordinate_range{rules.coordinates_mode}) {
    case coordinate_range::pixels: break;
    case coordinate_range::minus_one_to_one:
      transform.offset = 1;
      transform.scale = scaled_size * 0.5f;
      break;
    case coordinate_range::zero_to_one: transform.scale = scaled_size; break;
  }
  return transform;
}

// Returns the coordinate of a row or column, the inverse of `transform`. If an image has a single row or column and
// aligned corners, the scale is 0, and the coordinate is 0, which is the centre if coordinates are from -1 to 1.
float to_coordinate(const coordinate_transform& transform, size_t index) {
  if (transform.scale == 0) return 0;
  return (static_cast<float>(index) - transform.shift) / transform.scale - transform.offset;
}

// Computes a range of output rows by sampling `in`. Rows are numbered across all images. read_coordinates(image, row,
// xs, ys) sets the coordinates of all pixels in an output row. `x_transform` and `y_transform` convert them to
// positions in the image: they may be in pixels, or relative to its size.
template <class Read>
void sample_rows(const view& out, const view& in, const sampling_rules& rules, range row_range,
                 Read&& read_coordinates) {
  const coordinate_transform y_transform = make_coordinate_transform(rules, in.size[image_axis::row]);
  const coordinate_transform x_transform = make_coordinate_transform(rules, in.size[image_axis::column]);
  const pixel_interpolation interpolation{
      .blend = pixel_blend::weighted_sums,
      .is_nearest = sampling_interpolation{rules.sampling_mode} == sampling_interpolation::nearest,
      .padding_value = rules.padding_value};
  const size_t out_height = out.size[image_axis::row], out_width = out.size[image_axis::column];
  const sampled_image first_in_image(in), first_out_image(out);
  pixel_positions pixels;
  call_vector<float> xs(out_width), ys(out_width);
  for (size_t i = row_range.begin; i < row_range.end; ++i) {
    const size_t image = i / out_height, row = i % out_height;
    const sampled_image in_image = first_in_image.image_at(offset_along(in, image_axis::batch, image));
    const sampled_image out_image = first_out_image.image_at(offset_along(out, image_axis::batch, image));
    read_coordinates(image, row, xs.data(), ys.data());
    pixels.locate(in_image.make_sampled_plane(pixel_padding{rules.padding_mode}, interpolation.is_nearest), xs, ys,
                  x_transform, y_transform);
    sample_row(out_image, row, in_image, pixels, interpolation);
  }
}

// Computes `out` by sampling `in`. read_coordinates(image, row, xs, ys) has to store the coordinates of an output row
// in xs and ys.
template <class Read>
void sample_images(const view& out, const view& in, const sampling_rules& rules, Read&& read_coordinates) {
  const size_t row_count = out.size[image_axis::batch] * out.size[image_axis::row];
  const size_t elements_per_row = out.size[image_axis::channel] * out.size[image_axis::column];
  for_each_item_chunk(split_items(row_count, elements_per_row, !rules.allow_parallel),
                      [&](range row_range) { sample_rows(out, in, rules, row_range, read_coordinates); });
}

bool has_scratch_data(const OpCall& call) {
  for (size_t i = 1; i < call.output_count(); ++i) {
    const bool is_empty = get_tensor_sizes(call.context, call.output(i))[0] == 0;
    if (!is_empty && !call.data(i)) return false;
  }
  return true;
}

bool have_same_batch_and_channels(const view& a, const view& b) {
  return a.size[image_axis::batch] == b.size[image_axis::batch] &&
         a.size[image_axis::channel] == b.size[image_axis::channel];
}

// Converts contiguous pairs of coordinates to fp32, and stores the first and the second coordinate of each pair
// separately.
void read_contiguous_pairs(VELTDataType type, const std::byte* pairs, size_t pair_count, float* first, float* second) {
  constexpr size_t pairs_per_block = 64;
  float converted[2 * pairs_per_block];
  for_each_subrange({0, pair_count}, pairs_per_block, [&](range block) {
    const std::byte* const source = element_ptr(pairs, type, 2 * block.begin);
    const float* fp32_pairs = reinterpret_cast<const float*>(source);
    if (type != VELTDataTypeFloat32) {
      convert_elements(2 * block.size(), type, source, VELTDataTypeFloat32, converted);
      fp32_pairs = converted;
    }
    for (size_t i = block.begin; i < block.end; ++i) {
      first[i] = *fp32_pairs++;
      second[i] = *fp32_pairs++;
    }
  });
}

// Reads the coordinates of a row of pixels, which begins at `row_offset` in `coordinates` [B, H, W, 2].
void read_coordinate_pairs(const view& coordinates, ptrdiff_t row_offset, float* first, float* second) {
  const size_t pair_count = coordinates.size[2];
  const ptrdiff_t pair_stride = coordinates.stride[2], coordinate_stride = coordinates.stride[3];
  if (pair_stride == 2 && coordinate_stride == 1) {
    const std::byte* const pairs = element_ptr(coordinates, row_offset);
    return read_contiguous_pairs(coordinates.data_type, pairs, pair_count, first, second);
  }
  for (size_t i = 0; i < pair_count; ++i) {
    const ptrdiff_t pair_offset = row_offset + static_cast<ptrdiff_t>(i) * pair_stride;
    first[i] = read_as_float(coordinates, pair_offset);
    second[i] = read_as_float(coordinates, pair_offset + coordinate_stride);
  }
}

// Samples the images at the coordinates in the second input.
int execute_resample_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_resample_params>(call);
  // [B, H, W, 2], with the height and width of the output
  const view coordinates = make_tensor_view(call.context, call.input(coordinates_input));
  if (!coordinates.data || !has_scratch_data(call)) return -1;
  if (!have_same_batch_and_channels(in, out)) return -1;
  if (coordinates.size[0] != out.size[image_axis::batch] || coordinates.size[1] != out.size[image_axis::row] ||
      coordinates.size[2] != out.size[image_axis::column] || coordinates.size[3] != 2)
    return -1;
  const bool is_y_first = coordinate_order{params.coordinates_format} == coordinate_order::y_first;
  const bool is_relative = coordinate_origin{params.coordinates_type} == coordinate_origin::output_pixel;
  sample_images(out, in, params.rules, [&](size_t image, size_t row, float* xs, float* ys) {
    const ptrdiff_t row_offset = offset_along(coordinates, 0, image) + offset_along(coordinates, 1, row);
    if (is_y_first) read_coordinate_pairs(coordinates, row_offset, ys, xs);
    else read_coordinate_pairs(coordinates, row_offset, xs, ys);
    if (!is_relative) return;
    for (size_t column = 0; column < out.size[image_axis::column]; ++column) {
      xs[column] += static_cast<float>(column);
      ys[column] += static_cast<float>(row);
    }
  });
  return 0;
}

// Samples the images at the coordinates of the output's pixels, transformed by a matrix.
int execute_affine_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_affine_params>(call);
  const view matrices = make_tensor_view(call.context, call.input(matrix_input));
  if (!matrices.data || !has_scratch_data(call)) return -1;
  if (!have_same_batch_and_channels(in, out) || matrices.size[0] == 0 || matrices.size[1] != 6) return -1;
  const bool has_matrix_per_image = matrices.size[0] == in.size[image_axis::batch];

  // These transforms convert coordinates to positions in the output. `to_coordinate` does the inverse, because the
  // matrix is applied to coordinates.
  const coordinate_transform y_transform = make_coordinate_transform(params.rules, out.size[image_axis::row]);
  const coordinate_transform x_transform = make_coordinate_transform(params.rules, out.size[image_axis::column]);
  call_vector<float> column_coordinates(out.size[image_axis::column]);
  for (size_t k = 0; k < column_coordinates.size(); ++k) column_coordinates[k] = to_coordinate(x_transform, k);

  sample_images(out, in, params.rules, [&](size_t image, size_t row, float* xs, float* ys) {
    const affine_transform transform = read_affine_transform(matrices, has_matrix_per_image ? image : 0);
    const float y = to_coordinate(y_transform, row);
    for (size_t column = 0; column < column_coordinates.size(); ++column) {
      xs[column] = transform.transform_x(column_coordinates[column], y);
      ys[column] = transform.transform_y(column_coordinates[column], y);
    }
  });
  return 0;
}

// Sets the size of scratch tensors to one byte, because only the kernels of other targets use them.
void set_min_scratch_sizes(const ShapeCall& call) {
  constexpr size_t first_axis = 0;
  for (size_t i = 1; i < call.op.output_count; ++i) call.output_sizes(i).set_if_dynamic(first_axis, min_scratch_bytes);
}

int deduce_resample_shape(const ShapeCall& call) {
  set_min_scratch_sizes(call);
  return infer_output_shape(call, rules::resample, input_sizes(call), input_sizes(call, coordinates_input));
}

int deduce_affine_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_affine_params>(call);
  set_min_scratch_sizes(call);
  return infer_output_shape(call, rules::affine, input_sizes(call), input_sizes(call, matrix_input),
                            params.output_height, params.output_width);
}

// --- Boxes -----------------------------------------------------------------------------------------------------------

// Sets the image that each box is cropped from: the one in the third input, or if there is none, image i for box i.
// Returns false if the input has too few elements.
bool read_batch_items(const OpCall& call, call_vector<crop_box>& boxes) {
  const bool has_box_indices = call.input_count() > box_indices_input;
  call_vector<int64_t> batch_items(boxes.size());
  std::iota(batch_items.begin(), batch_items.end(), 0);
  if (has_box_indices && !read_ints(call.context, call.input(box_indices_input), batch_items)) return false;
  for (size_t i = 0; i < boxes.size(); ++i) boxes[i].batch_item = static_cast<uint64_t>(batch_items[i]);
  return true;
}

// Returns boxes with the shape [N, 1, k, 1, 1] as a matrix [N, k], also if N is 1.
view view_boxes_as_matrix(view boxes) {
  boxes.rank = 2;
  boxes.size[1] = boxes.size[2];
  boxes.stride[1] = boxes.stride[2];
  return boxes;
}

// Crops boxes from the images `in`, and resizes them to the size of `out`. Boxes are a matrix [N, 4], or have rank 5
// and are called regions: [N, 1, 4, 1, 1] or [N, 1, 5, 1, 1].
int execute_crop_resize_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_crop_resize_params>(call);
  view box_values = make_tensor_view(call.context, call.input(boxes_input));
  if (!box_values.data) return -1;
  const bool has_regions = box_values.rank == 5;
  if (has_regions) {
    if (box_values.size[1] != 1 || box_values.size[3] != 1 || box_values.size[4] != 1) return -1;
    box_values = view_boxes_as_matrix(box_values);
  }
  const bool has_regions_of_images = has_regions && box_values.size[1] == 5;   // begin with the index of an image
  if (box_values.size[1] != 4 && !has_regions_of_images) return -1;

  call_vector<crop_box> boxes =
      read_crop_boxes(params.crop(), box_values, static_cast<int64_t>(in.size[image_axis::row]),
                      static_cast<int64_t>(in.size[image_axis::column]));
  if (!has_regions && !read_batch_items(call, boxes)) return -1;

  const bool has_batch_items = !has_regions || has_regions_of_images;
  const auto has_missing_image = [&](const crop_box& box) { return box.batch_item >= in.size[image_axis::batch]; };
  // crop_images doesn't write the crops of boxes whose image doesn't exist, so the output is filled with padding first.
  if (has_batch_items && std::ranges::any_of(boxes, has_missing_image)) fill_with_value(out, params.pad_value);
  return crop_images(params.crop(), boxes, has_batch_items, in, out, params.single_thread);
}

// Infers the shape of the crops from those of the images, the boxes and, if there are any, the indices of images.
int deduce_crop_resize_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_crop_resize_params>(call);
  constexpr uint64_t size_limit = uint64_t{1} << 31;
  if (params.target_height >= size_limit || params.target_width >= size_limit) return -1;
  const bool has_indices = call.op.input_count > box_indices_input;
  const QEF::shape boxes = input_sizes(call, boxes_input);
  const QEF::shape indices = has_indices ? input_sizes(call, box_indices_input) : QEF::shape{};
  // The shape rule has separate arguments for boxes of rank 5, which it calls regions.
  const bool has_regions = boxes.rank == 5;
  return infer_output_shape(call, rules::crop_resize, input_sizes(call), has_regions ? &boxes : nullptr,
                            has_regions ? nullptr : &boxes, has_indices ? &indices : nullptr,
                            static_cast<int64_t>(params.target_height), static_cast<int64_t>(params.target_width));
}

constexpr KernelInfo kernel_table[] = {
    kernel<velt_graph_resize_params>(named<KERNEL_RESIZE>, {.min_inputs = 1}, execute_with_views<execute_resize_op>,
                                     deduce_resize_shape),
    kernel<velt_graph_resample_params>(named<KERNEL_RESAMPLE>, {.min_outputs = 3, .min_inputs = 2},
                                       execute_with_views<execute_resample_op>, deduce_resample_shape),
    kernel<velt_graph_affine_params>(named<KERNEL_AFFINE>, {.min_outputs = 2, .min_inputs = 2},
                                     execute_with_views<execute_affine_op>, deduce_affine_shape),
    kernel<velt_graph_crop_resize_params>(named<KERNEL_CROP_RESIZE>, {.min_inputs = 2},
                                          execute_with_views<execute_crop_resize_op>, deduce_crop_resize_shape),
};

}  // namespace

extern const std::span<const KernelInfo> sampling_kernel_table = kernel_table;

}  // namespace velt
