// The runtime's table of kernels that resize and sample images: checks of serialized parameters, executors and shape
// inference.
#include "foundation/loop_nest.h"
#include "foundation/work_split.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sampling/pixels.h"
#include "kernels/sampling/resize.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "ops/sampling/crop.h"
#include "ops/sampling/records.h"
#include "qef/shape_rules_windows.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

namespace rules = QEF::shape_rules;

// Whether output and input have the same type, which must be one of `types`.
bool have_same_type(const Operands& operands, std::initializer_list<VELTDataType> types) {
  const VELTDataType type = operands.type_of(operands.output());
  return type == operands.type_of(operands.input()) && is_one_of(type, types);
}
bool have_rank(uint32_t rank, std::initializer_list<const IR::SerializedTensor*> tensors) {
  return std::ranges::all_of(tensors, [=](const auto* tensor) { return tensor->rank == rank; });
}
constexpr std::initializer_list<VELTDataType> all_float_types = {VELTDataTypeFloat32, VELTDataTypeFloat16,
                                                                 VELTDataTypeBFloat16},
                                              fp32_or_fp16 = {VELTDataTypeFloat32, VELTDataTypeFloat16};

bool are_valid_rules(const sampling_rules& rules) {
  const auto is_below = [](int32_t code, int32_t end) { return code >= 0 && code < end; };
  return is_below(rules.sampling_mode, 2) && is_below(rules.padding_mode, 4) && is_below(rules.coordinates_mode, 3) &&
         rules.align_corners <= 1;
}

}  // namespace

static bool is_valid_operation(const velt_graph_resize_params& params, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  return params.interpolation_mode <= 1 && params.sampling_mode < static_cast<uint32_t>(resize_alignment::count) &&
         params.single_thread <= 1 &&
         have_same_type(operands, fp32_or_fp16) && rank >= 2 && rank <= max_rank && operands.output().rank == rank &&
         (operands.input_count() < 2 || operands.input(1).rank == 1);
}

static bool is_valid_operation(const velt_graph_resample_params& params, const Operands& operands) {
  const VELTDataType coordinates_type = operands.type_of(operands.input(1));
  return (params.coordinates_format == 0 || params.coordinates_format == 1) &&
         (params.coordinates_type == 0 || params.coordinates_type == 1) && are_valid_rules(params.rules) &&
         have_same_type(operands, all_float_types) &&
         (is_floating(coordinates_type) ||
          is_one_of(coordinates_type,
                    {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt8, VELTDataTypeUInt16})) &&
         have_rank(4, {&operands.output(), &operands.input(0), &operands.input(1)}) &&
         have_rank(1, {&operands.output(1), &operands.output(2)});
}

static bool is_valid_operation(const velt_graph_affine_params& params, const Operands& operands) {
  return are_valid_rules(params.rules) && params.output_height >= 0 && params.output_width >= 0 &&
         have_same_type(operands, all_float_types) &&
         is_floating(operands.type_of(operands.input(1))) &&
         have_rank(4, {&operands.output(), &operands.input()}) && operands.input(1).rank == 2 &&
         operands.output(1).rank == 1;
}

static bool is_valid_operation(const velt_graph_crop_resize_params& params, const Operands& operands) {
  const VELTDataType boxes = operands.type_of(operands.input(1));
  const uint32_t rank = operands.input(1).rank;
  const bool has_integer_boxes = boxes == VELTDataTypeUInt16 && rank == 2;
  return params.box_coordinate_mode < 4 && params.sampling_mode < 5 && params.method == 1 &&
         have_same_type(operands, fp32_or_fp16) &&
         operands.input().rank == 4 && (rank == 2 || rank == 5) && operands.output().rank == (rank == 2 ? 4 : 5) &&
         (is_one_of(boxes, fp32_or_fp16) || has_integer_boxes) &&
         (operands.input_count() < 3 || (operands.input(2).rank == 1 && is_one_of(operands.type_of(operands.input(2)),
                                                                             {VELTDataTypeInt32, VELTDataTypeUInt16})));
}

namespace {

int execute_resize_op(const OpCall& call, view out, view in) {
  const auto& params = op_params<velt_graph_resize_params>(call);
  const size_t row_axis = in.rank - 2, column_axis = in.rank - 1;
  if (!std::equal(in.size, in.size + row_axis, out.size) || element_count(in) == 0) return -1;
  // Processes a single column as a row, because rows are processed faster than columns.
  if (in.size[column_axis] == 1 && out.size[column_axis] == 1 && in.stride[row_axis] == 1 && out.stride[row_axis] == 1)
    in = transposed(in, row_axis, column_axis), out = transposed(out, row_axis, column_axis);
  const auto mode = static_cast<resize_alignment>(params.sampling_mode);
  const bool is_upsampling = in.stride[column_axis] == 1 && out.stride[column_axis] == 1 &&
                             in.size[row_axis] <= out.size[row_axis] && in.size[column_axis] <= out.size[column_axis];
  const auto make_taps = [&](size_t axis) {
    const auto in_size = static_cast<int64_t>(in.size[axis]), out_size = static_cast<int64_t>(out.size[axis]);
    return params.interpolation_mode ? make_linear_taps(mode, in_size, out_size, is_upsampling)
                                     : make_nearest_taps(mode, in_size, out_size);
  };
  const image_resize resize(make_taps(row_axis), make_taps(column_axis), in.data_type);
  loop_nest<2> planes;
  for (size_t k = row_axis; k-- > 0;) planes.add_dimension(in.size[k], {out.stride[k], in.stride[k]});
  const size_t height = out.size[row_axis];
  work_split split = make_single_chunk(planes.run_count() * height, 1);
  split.parallel = !params.single_thread && split.run_count * out.size[column_axis] >= min_parallel_elements;
  if (split.parallel) split.runs_per_chunk = (split.run_count - 1) / 16 + 1;
  for_each_chunk(split, 1, 0, [&](range row_range, size_t, size_t) {
    std::vector<float> scratch(resize.scratch_size());
    size_t plane = row_range.begin / height;
    for_each_run(planes, {plane, (row_range.end - 1) / height + 1}, [&](const auto& offset, size_t) {
      const size_t first_row = plane++ * height;
      const range rows{std::max(row_range.begin, first_row) - first_row, std::min(row_range.end - first_row, height)};
      resize.run(element_ptr(in, offset[1]), {in.stride[row_axis], in.stride[column_axis]}, element_ptr(out, offset[0]),
                {out.stride[row_axis], out.stride[column_axis]}, scratch.data(), rows);
    });
  });
  return 0;
}

// Infers the shape of a resize whose "shape" input contains the new sizes.
int deduce_shape_from_input(const ShapeCall& call, const velt_graph_resize_params& params) {
  if (!is_one_of(get_tensor_data_type(call.context, call.input(1)),
                 {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt16, VELTDataTypeUInt32}))
    return call.fail(error, "VELT resize: input shape data type not supported");
  if (!call.are_input_values_known(1) || has_unknown_size(call.context, call.input(1))) return mark_sizes_unknown(call);
  const auto count = static_cast<size_t>(get_tensor_sizes(call.context, call.input(1))[0]);
  std::array<int64_t, 8> target_sizes{};
  if (count < 2 || count > target_sizes.size() || !call.read_input_ints(1, std::span(target_sizes).first(count)))
    return -1;
  const int64_t resized_dims = (params.target_size_width < 0) + (params.target_size_height < 0);
  return infer_output_shape(call, rules::resize, input_sizes(call), QEF::int_span(target_sizes.data(), count),
                            resized_dims);
}

int deduce_resize_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_resize_params>(call);
  if (call.op.input_count > 1) return deduce_shape_from_input(call, params);
  const QEF::shape in_shape = input_sizes(call);
  if (params.target_size_height > 0)
    return infer_output_shape(call, rules::resize_to, in_shape, params.target_size_height, params.target_size_width);
  return infer_output_shape(call, rules::upsample, in_shape, params.scale_factor_height, params.scale_factor_width);
}

// --- Images sampled at given coordinates -----------------------------------------------------------------------------

// Maps coordinates to positions in an image of `in_height` x `in_width`: position = (coordinate + offset) * scale +
// shift.
struct grid_transform {
  float y_scale = 1, x_scale = 1, offset = 0, shift = 0;
  grid_transform(const sampling_rules& rules, int64_t in_height, int64_t in_width)
      : shift(rules.align_corners ? 0 : -0.5f) {
    if (rules.coordinates_mode != 1 && rules.coordinates_mode != 2) return;
    const float range_scale = rules.coordinates_mode == 1 ? 0.5f : 1;
    offset = rules.coordinates_mode == 1 ? 1 : 0;
    y_scale = static_cast<float>(in_height - rules.align_corners) * range_scale;
    x_scale = static_cast<float>(in_width - rules.align_corners) * range_scale;
  }
  coordinate_transform make_x_transform() const { return {offset, x_scale, shift}; }
  coordinate_transform make_y_transform() const { return {offset, y_scale, shift}; }
};

// Computes `out` by sampling `in`. read_coordinates(image, row, xs, ys) has to store the coordinates of an output row
// in xs and ys.
template <class Read>
void sample_images(const view& out, const view& in, const sampling_rules& rules, bool single_thread,
                   Read&& read_coordinates) {
  const grid_transform transform(rules, static_cast<int64_t>(in.size[2]), static_cast<int64_t>(in.size[3]));
  const size_t out_height = out.size[2], out_width = out.size[3];
  const bool is_nearest = rules.sampling_mode == 1;
  const auto padding = static_cast<pixel_padding>(rules.padding_mode);
  const size_t image_count = out.size[0];
  for_each_chunk(split_groups(image_count * out_height, 1, out_width * out.size[1], single_thread), 1, 0,
                 [&](range row_range, size_t, size_t) {
    pixel_positions pixels;
    std::vector<float> xs(out_width), ys(out_width);
    for (size_t output_row_index = row_range.begin; output_row_index < row_range.end; ++output_row_index) {
      const size_t image = output_row_index / out_height, row = output_row_index % out_height;
      const sampled_image in_image(in, 1, static_cast<ptrdiff_t>(image) * in.stride[0]),
          out_image(out, 1, static_cast<ptrdiff_t>(image) * out.stride[0]);
      read_coordinates(image, row, xs.data(), ys.data());
      pixels.locate(in_image.make_sampled_plane(padding, is_nearest), xs, ys, transform.make_x_transform(),
                    transform.make_y_transform());
      sample_pixels(out_image, static_cast<ptrdiff_t>(row) * out_image.row_stride, out_width, in_image, pixels.data(),
                    {pixel_blend::weighted_sums, is_nearest, rules.padding_value});
    }
  });
}

bool has_scratch_data(const OpCall& call) {
  for (size_t i = 1; i < call.output_count(); ++i)
    if (get_tensor_sizes(call.context, call.output(i))[0] != 0 && !call.data(i)) return false;
  return true;
}

int execute_resample_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_resample_params>(call);
  const view grid = make_tensor_view(call.context, call.input(1));
  if (!grid.data || !has_scratch_data(call)) return -1;
  if (in.size[0] != out.size[0] || in.size[1] != out.size[1] || grid.size[0] != out.size[0] ||
      grid.size[1] != out.size[2] || grid.size[2] != out.size[3] || grid.size[3] != 2)
    return -1;
  const size_t out_width = out.size[3];
  // Converts n coordinates of the grid, beginning at `offset`, to fp32.
  const auto read_coordinates = [&](ptrdiff_t offset, ptrdiff_t stride, size_t n, float* values) {
    const size_t run_length = stride == 1 ? n : 1;
    for (size_t k = 0; k < n; k += run_length, offset += stride)
      convert_elements(run_length, grid.data_type, element_ptr(grid, offset), VELTDataTypeFloat32, values + k);
  };
  const auto read_coordinate_pairs = [&](ptrdiff_t offset, float* first, float* second) {
    if (grid.stride[2] != 2 || grid.stride[3] != 1) {
      read_coordinates(offset, grid.stride[2], out_width, first);
      read_coordinates(offset + grid.stride[3], grid.stride[2], out_width, second);
      return;
    }
    float converted[128];
    for (size_t k = 0; k < out_width; k += 64, offset += 128) {
      const size_t n = std::min<size_t>(64, out_width - k);
      const bool is_fp32 = grid.data_type == VELTDataTypeFloat32;
      if (!is_fp32) read_coordinates(offset, 1, 2 * n, converted);
      const float* const pairs = is_fp32 ? reinterpret_cast<const float*>(element_ptr(grid, offset)) : converted;
      for (size_t i = 0; i < n; ++i) first[k + i] = pairs[2 * i], second[k + i] = pairs[2 * i + 1];
    }
  };
  const bool is_y_first = params.coordinates_format != 0, is_relative = params.coordinates_type == 1;
  sample_images(out, in, params.rules, !params.rules.allow_parallel,
                [&](size_t image, size_t row, float* xs, float* ys) {
                  const ptrdiff_t offset =
                      static_cast<ptrdiff_t>(image) * grid.stride[0] + static_cast<ptrdiff_t>(row) * grid.stride[1];
                  read_coordinate_pairs(offset, is_y_first ? ys : xs, is_y_first ? xs : ys);
                  for (int32_t k = 0; k < static_cast<int32_t>(out_width) && is_relative; ++k)
                    xs[k] += static_cast<float>(k), ys[k] += static_cast<float>(row);
                });
  return 0;
}

int execute_affine_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_affine_params>(call);
  const view matrices = make_tensor_view(call.context, call.input(1));
  if (!matrices.data || !has_scratch_data(call)) return -1;
  if (in.size[0] != out.size[0] || in.size[1] != out.size[1] || matrices.size[0] == 0 || matrices.size[1] != 6)
    return -1;
  const grid_transform in_grid(params.rules, static_cast<int64_t>(in.size[2]), static_cast<int64_t>(in.size[3])),
      out_grid(params.rules, static_cast<int64_t>(out.size[2]), static_cast<int64_t>(out.size[3]));
  // Converts the index of an output row or column to a normalized coordinate, the inverse of grid_transform. With a
  // single row or column and aligned corners, `size` is 0, and the coordinate is 0, which is the centre if coordinates
  // are from -1 to 1.
  const auto normalize = [&](size_t i, float size) {
    return size == 0 ? 0 : (static_cast<float>(i) - in_grid.shift) / size - in_grid.offset;
  };
  std::vector<float> normalized_columns(out.size[3]);
  for (size_t k = 0; k < normalized_columns.size(); ++k) normalized_columns[k] = normalize(k, out_grid.x_scale);
  const bool single_thread = !params.rules.allow_parallel;
  sample_images(out, in, params.rules, single_thread, [&](size_t image, size_t row, float* xs, float* ys) {
    float matrix[6];
    const ptrdiff_t offset = matrices.size[0] == in.size[0] ? static_cast<ptrdiff_t>(image) * matrices.stride[0] : 0;
    for (size_t i = 0; i < 6; ++i)
      convert_elements(1, matrices.data_type,
                       element_ptr(matrices, offset + static_cast<ptrdiff_t>(i) * matrices.stride[1]),
                       VELTDataTypeFloat32, matrix + i);
    const float y = normalize(row, out_grid.y_scale);
    for (size_t k = 0; k < normalized_columns.size(); ++k) {
      const float x = normalized_columns[k];
      xs[k] = ((matrix[0] * x) + matrix[1] * y) + matrix[2];
      ys[k] = ((matrix[3] * x) + matrix[4] * y) + matrix[5];
    }
  });
  return 0;
}

// Sets the size of scratch tensors to one byte, because only the kernels of other targets use them.
void set_min_scratch_sizes(const ShapeCall& call) {
  for (size_t i = 1; i < call.op.output_count; ++i) call.output_sizes(i).set_if_dynamic(0, min_scratch_bytes);
}

int deduce_resample_shape(const ShapeCall& call) {
  set_min_scratch_sizes(call);
  return infer_output_shape(call, rules::resample, input_sizes(call), input_sizes(call, 1));
}

int deduce_affine_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_affine_params>(call);
  set_min_scratch_sizes(call);
  return infer_output_shape(call, rules::affine, input_sizes(call), input_sizes(call, 1), params.output_height,
                            params.output_width);
}

// --- Boxes -----------------------------------------------------------------------------------------------------------

int execute_crop_resize_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_crop_resize_params>(call);
  view regions = make_tensor_view(call.context, call.input(1));
  if (!regions.data) return -1;
  const bool has_regions = regions.rank == 5;
  if (has_regions) {
    if (regions.size[1] != 1 || regions.size[3] != 1 || regions.size[4] != 1) return -1;
    regions.rank = 2, regions.size[1] = regions.size[2], regions.stride[1] = regions.stride[2];
  }
  if (regions.size[1] != 4 && !(has_regions && regions.size[1] == 5)) return -1;
  std::vector<crop_box> boxes =
      read_crop_boxes(params.crop(), regions, static_cast<int64_t>(in.size[2]), static_cast<int64_t>(in.size[3]));
  if (!has_regions) {
    std::vector<int64_t> batch_items(boxes.size());
    for (size_t k = 0; k < batch_items.size(); ++k) batch_items[k] = static_cast<int64_t>(k);
    if (call.input_count() > 2 && !read_ints(call.context, call.input(2), batch_items)) return -1;
    for (size_t k = 0; k < batch_items.size(); ++k) boxes[k].batch_item = static_cast<uint64_t>(batch_items[k]);
  }
  const bool has_batch_items = !has_regions || regions.size[1] == 5;
  // crop_images doesn't write the crops of boxes whose image doesn't exist, so the output is filled with padding first.
  if (has_batch_items &&
      std::ranges::any_of(boxes, [&](const crop_box& box) { return box.batch_item >= in.size[0]; })) {
    std::byte padding[sizeof(float)];
    convert_elements(1, VELTDataTypeFloat32, &params.pad_value, out.data_type, padding);
    fill_view(out, padding);
  }
  return crop_images(params.crop(), boxes, has_batch_items, in, out, params.single_thread);
}

int deduce_crop_resize_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_crop_resize_params>(call);
  const QEF::shape boxes = input_sizes(call, 1);
  const bool has_regions = boxes.rank == 5, has_indices = call.op.input_count > 2;
  const QEF::shape indices = has_indices ? input_sizes(call, 2) : QEF::shape{};
  constexpr uint64_t size_limit = uint64_t{1} << 31;
  if (params.target_height >= size_limit || params.target_width >= size_limit) return -1;
  return infer_output_shape(call, rules::crop_resize, input_sizes(call), has_regions ? &boxes : nullptr,
                            has_regions ? nullptr : &boxes, has_indices ? &indices : nullptr,
                            static_cast<int64_t>(params.target_height), static_cast<int64_t>(params.target_width));
}

constexpr KernelInfo kernel_table[] = {
    kernel<velt_graph_resize_params>(named<KERNEL_RESIZE>, 1, 1, execute_with_views<execute_resize_op>,
                                     deduce_resize_shape),
    kernel<velt_graph_resample_params>(named<KERNEL_RESAMPLE>, 3, 2, execute_with_views<execute_resample_op>,
                                       deduce_resample_shape),
    kernel<velt_graph_affine_params>(named<KERNEL_AFFINE>, 2, 2, execute_with_views<execute_affine_op>,
                                     deduce_affine_shape),
    kernel<velt_graph_crop_resize_params>(named<KERNEL_CROP_RESIZE>, 1, 2, execute_with_views<execute_crop_resize_op>,
                                          deduce_crop_resize_shape),
};

}  // namespace

extern const std::span<const KernelInfo> sampling_kernel_table = kernel_table;

}  // namespace velt
