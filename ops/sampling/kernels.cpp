// Images resized and sampled in graphs: what their records must say, executors and shapes.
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

// "output" and "input" of one type.
bool has_one_type(const Operands& operands, std::initializer_list<VELTDataType> types) {
  const VELTDataType type = operands.type_of(operands.output());
  return type == operands.type_of(operands.input()) && is_one_of(type, types);
}
bool have_rank(uint32_t rank, std::initializer_list<const IR::SerializedTensor*> tensors) {
  return std::ranges::all_of(tensors, [=](const auto* tensor) { return tensor->rank == rank; });
}
constexpr std::initializer_list<VELTDataType> floating = {VELTDataTypeFloat32, VELTDataTypeFloat16,
                                                          VELTDataTypeBFloat16},
                                              with_half = {VELTDataTypeFloat32, VELTDataTypeFloat16};

bool is_sound(const sampling_rules& r) {
  const auto below = [](int32_t code, int32_t end) { return code >= 0 && code < end; };
  return below(r.sampling_mode, 2) && below(r.padding_mode, 4) && below(r.coordinates_mode, 3) && r.align_corners <= 1;
}

}  // namespace

static bool verify(const velt_graph_resize_params& record, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  return record.interpolation_mode <= 1 && record.sampling_mode < static_cast<uint32_t>(corners::count) &&
         record.single_thread <= 1 &&
         has_one_type(operands, with_half) && rank >= 2 && rank <= max_rank && operands.output().rank == rank &&
         (operands.input_count() < 2 || operands.input(1).rank == 1);
}

static bool verify(const velt_graph_resample_params& record, const Operands& operands) {
  const VELTDataType places = operands.type_of(operands.input(1));
  return (record.coordinates_format == 0 || record.coordinates_format == 1) &&
         (record.coordinates_type == 0 || record.coordinates_type == 1) && is_sound(record.rules) &&
         has_one_type(operands, floating) &&
         (is_floating(places) || is_one_of(places, {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32,
                                                    VELTDataTypeUInt8, VELTDataTypeUInt16})) &&
         have_rank(4, {&operands.output(), &operands.input(0), &operands.input(1)}) &&
         have_rank(1, {&operands.output(1), &operands.output(2)});
}

static bool verify(const velt_graph_affine_params& record, const Operands& operands) {
  return is_sound(record.rules) && record.output_height >= 0 && record.output_width >= 0 &&
         has_one_type(operands, floating) &&
         is_floating(operands.type_of(operands.input(1))) &&
         have_rank(4, {&operands.output(), &operands.input()}) && operands.input(1).rank == 2 &&
         operands.output(1).rank == 1;
}

static bool verify(const velt_graph_crop_resize_params& record, const Operands& operands) {
  const VELTDataType boxes = operands.type_of(operands.input(1));
  const uint32_t rank = operands.input(1).rank;
  const bool whole_pixels = boxes == VELTDataTypeUInt16 && rank == 2;
  return record.box_coordinate_mode < 4 && record.sampling_mode < 5 && record.method == 1 &&
         has_one_type(operands, with_half) &&
         operands.input().rank == 4 && (rank == 2 || rank == 5) && operands.output().rank == (rank == 2 ? 4 : 5) &&
         (is_one_of(boxes, with_half) || whole_pixels) &&
         (operands.input_count() < 3 || (operands.input(2).rank == 1 && is_one_of(operands.type_of(operands.input(2)),
                                                                             {VELTDataTypeInt32, VELTDataTypeUInt16})));
}

namespace {

int execute_resize_op(const OpCall& call, view out, view in) {
  const auto& record = op_params<velt_graph_resize_params>(call);
  const size_t row = in.rank - 2, column = in.rank - 1;
  if (!std::equal(in.size, in.size + row, out.size) || element_count(in) == 0) return -1;
  // A single column is computed as a row.
  if (in.size[column] == 1 && out.size[column] == 1 && in.stride[row] == 1 && out.stride[row] == 1)
    in = transposed(in, row, column), out = transposed(out, row, column);
  const auto mode = static_cast<corners>(record.sampling_mode);
  const bool grows = in.stride[column] == 1 && out.stride[column] == 1 && in.size[row] <= out.size[row] &&
                     in.size[column] <= out.size[column];
  const auto taps = [&](size_t axis) {
    const auto from = static_cast<int64_t>(in.size[axis]), to = static_cast<int64_t>(out.size[axis]);
    return record.interpolation_mode ? linear_taps(mode, from, to, grows) : nearest_taps(mode, from, to);
  };
  const image_resize resized(taps(row), taps(column), in.data_type);
  loop_nest<2> planes;
  for (size_t k = row; k-- > 0;) planes.add(in.size[k], {out.stride[k], in.stride[k]});
  const size_t height = out.size[row];
  work_split split = undivided(planes.run_count() * height, 1);
  split.parallel = !record.single_thread && split.rows * out.size[column] >= min_parallel_elements;
  if (split.parallel) split.rows_per_chunk = (split.rows - 1) / 16 + 1;
  for_each_chunk(split, 1, 0, [&](range part, size_t, size_t) {
    std::vector<float> work(resized.work_size());
    size_t plane = part.begin / height;
    for_each_run(planes, {plane, (part.end - 1) / height + 1}, [&](const auto& offset, size_t) {
      const size_t first = plane++ * height;
      const range rows{std::max(part.begin, first) - first, std::min(part.end - first, height)};
      resized.run(element_ptr(in, offset[1]), {in.stride[row], in.stride[column]}, element_ptr(out, offset[0]),
                 {out.stride[row], out.stride[column]}, work.data(), rows);
    });
  });
  return 0;
}

// The last sizes come from an input.
int deduce_from_input(const ShapeCall& call, const velt_graph_resize_params& record) {
  if (!is_one_of(get_tensor_data_type(call.context, call.input(1)),
                 {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt16, VELTDataTypeUInt32}))
    return call.fail(error, "VELT resize: input shape data type not supported");
  if (!call.has_values(1) || has_unknown_size(call.context, call.input(1))) return leave_unknown(call);
  const auto count = static_cast<size_t>(get_tensor_sizes(call.context, call.input(1))[0]);
  std::array<int64_t, 8> values{};
  if (count < 2 || count > values.size() || !call.ints(1, std::span(values).first(count))) return -1;
  const int64_t resized = (record.target_size_width < 0) + (record.target_size_height < 0);
  return write_result(call, rules::resize, input_sizes(call), QEF::ints(values.data(), count), resized);
}

int deduce_resize_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_resize_params>(call);
  if (call.op.input_count > 1) return deduce_from_input(call, record);
  const QEF::shape from = input_sizes(call);
  if (record.target_size_height > 0)
    return write_result(call, rules::resize_to, from, record.target_size_height, record.target_size_width);
  return write_result(call, rules::upsample, from, record.scale_factor_height, record.scale_factor_width);
}

// --- Images sampled at given places ----------------------------------------------------------------------------------

// How coordinates become places in an image.
struct coordinate_rule {
  float height = 1, width = 1, offset = 0, half = 0;
  coordinate_rule(const sampling_rules& rules, int64_t rows, int64_t columns) : half(rules.align_corners ? 0 : -0.5f) {
    if (rules.coordinates_mode != 1 && rules.coordinates_mode != 2) return;
    const float part = rules.coordinates_mode == 1 ? 0.5f : 1;
    offset = rules.coordinates_mode == 1 ? 1 : 0;
    height = static_cast<float>(rows - rules.align_corners) * part;
    width = static_cast<float>(columns - rules.align_corners) * part;
  }
  place_rule of_columns() const { return {offset, width, half}; }
  place_rule of_rows() const { return {offset, height, half}; }
};

// Fills rows of `out`, image by image. read(image, row, xs, ys) gives the coordinates.
template <class Read>
void sample_images(const view& out, const view& in, const sampling_rules& rules, bool single_thread, Read&& read) {
  const coordinate_rule rule(rules, static_cast<int64_t>(in.size[2]), static_cast<int64_t>(in.size[3]));
  const size_t rows = out.size[2], columns = out.size[3];
  const bool nearest = rules.sampling_mode == 1;
  const auto padding = static_cast<pixel_padding>(rules.padding_mode);
  const size_t images = out.size[0];
  for_each_chunk(split_groups(images * rows, 1, columns * out.size[1], single_thread), 1, 0,
                 [&](range part, size_t, size_t) {
    found_pixels pixels;
    std::vector<float> xs(columns), ys(columns);
    for (size_t i = part.begin; i < part.end; ++i) {
      const size_t image = i / rows, row = i % rows;
      const pixel_planes from(in, 1, static_cast<ptrdiff_t>(image) * in.stride[0]),
          to(out, 1, static_cast<ptrdiff_t>(image) * out.stride[0]);
      read(image, row, xs.data(), ys.data());
      pixels.find(from.plane(padding, nearest), xs, ys, rule.of_columns(), rule.of_rows());
      sample_pixels(to, static_cast<ptrdiff_t>(row) * to.row, columns, from, pixels.data(),
                    {pixel_blend::sums, nearest, rules.padding_value});
    }
  });
}

bool have_memory(const OpCall& call) {
  for (size_t i = 1; i < call.output_count(); ++i)
    if (get_tensor_sizes(call.context, call.output(i))[0] != 0 && !call.data(i)) return false;
  return true;
}

int execute_resample_op(const OpCall& call, const view& out, const view& in) {
  const auto& record = op_params<velt_graph_resample_params>(call);
  const view grid = make_tensor_view(call.context, call.input(1));
  if (!grid.data || !have_memory(call)) return -1;
  if (in.size[0] != out.size[0] || in.size[1] != out.size[1] || grid.size[0] != out.size[0] ||
      grid.size[1] != out.size[2] || grid.size[2] != out.size[3] || grid.size[3] != 2)
    return -1;
  const size_t columns = out.size[3];
  // n coordinates, `step` elements apart.
  const auto read = [&](ptrdiff_t offset, ptrdiff_t step, size_t n, float* to) {
    const size_t together = step == 1 ? n : 1;
    for (size_t k = 0; k < n; k += together, offset += step)
      convert_elements(together, grid.data_type, element_ptr(grid, offset), VELTDataTypeFloat32, to + k);
  };
  const auto read_both = [&](ptrdiff_t offset, float* first, float* second) {
    if (grid.stride[2] != 2 || grid.stride[3] != 1) {
      read(offset, grid.stride[2], columns, first);
      read(offset + grid.stride[3], grid.stride[2], columns, second);
      return;
    }
    float floats[128];
    for (size_t k = 0; k < columns; k += 64, offset += 128) {
      const size_t n = std::min<size_t>(64, columns - k);
      const bool are_floats = grid.data_type == VELTDataTypeFloat32;
      if (!are_floats) read(offset, 1, 2 * n, floats);
      const float* const pairs = are_floats ? reinterpret_cast<const float*>(element_ptr(grid, offset)) : floats;
      for (size_t i = 0; i < n; ++i) first[k + i] = pairs[2 * i], second[k + i] = pairs[2 * i + 1];
    }
  };
  const bool y_first = record.coordinates_format != 0, is_relative = record.coordinates_type == 1;
  sample_images(out, in, record.rules, !record.rules.allow_parallel,
                [&](size_t image, size_t row, float* xs, float* ys) {
                  const ptrdiff_t offset =
                      static_cast<ptrdiff_t>(image) * grid.stride[0] + static_cast<ptrdiff_t>(row) * grid.stride[1];
                  read_both(offset, y_first ? ys : xs, y_first ? xs : ys);
                  for (int32_t k = 0; k < static_cast<int32_t>(columns) && is_relative; ++k)
                    xs[k] += static_cast<float>(k), ys[k] += static_cast<float>(row);
                });
  return 0;
}

int execute_affine_op(const OpCall& call, const view& out, const view& in) {
  const auto& record = op_params<velt_graph_affine_params>(call);
  const view transform = make_tensor_view(call.context, call.input(1));
  if (!transform.data || !have_memory(call)) return -1;
  if (in.size[0] != out.size[0] || in.size[1] != out.size[1] || transform.size[0] == 0 || transform.size[1] != 6)
    return -1;
  const coordinate_rule rule(record.rules, static_cast<int64_t>(in.size[2]), static_cast<int64_t>(in.size[3])),
      grid(record.rules, static_cast<int64_t>(out.size[2]), static_cast<int64_t>(out.size[3]));
  // A single aligned row or column lies in the middle.
  const auto normalized = [&](size_t i, float size) {
    return size == 0 ? 0 : (static_cast<float>(i) - rule.half) / size - rule.offset;
  };
  std::vector<float> columns(out.size[3]);
  for (size_t k = 0; k < columns.size(); ++k) columns[k] = normalized(k, grid.width);
  const bool single_thread = !record.rules.allow_parallel;
  sample_images(out, in, record.rules, single_thread, [&](size_t image, size_t row, float* xs, float* ys) {
    float t[6];
    const ptrdiff_t offset = transform.size[0] == in.size[0] ? static_cast<ptrdiff_t>(image) * transform.stride[0] : 0;
    for (size_t i = 0; i < 6; ++i)
      convert_elements(1, transform.data_type,
                       element_ptr(transform, offset + static_cast<ptrdiff_t>(i) * transform.stride[1]),
                       VELTDataTypeFloat32, t + i);
    const float y = normalized(row, grid.height);
    for (size_t k = 0; k < columns.size(); ++k) {
      const float x = columns[k];
      xs[k] = ((t[0] * x) + t[1] * y) + t[2];
      ys[k] = ((t[3] * x) + t[4] * y) + t[5];
    }
  });
  return 0;
}

// Memory to work in is a part of the records' form: a byte stands for it here.
void leave_out_scratch(const ShapeCall& call) {
  for (size_t i = 1; i < call.op.output_count; ++i) call.sizes(i).set(0, no_scratch);
}

int deduce_resample_shape(const ShapeCall& call) {
  leave_out_scratch(call);
  return write_result(call, rules::resample, input_sizes(call), input_sizes(call, 1));
}

int deduce_affine_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_affine_params>(call);
  leave_out_scratch(call);
  return write_result(call, rules::affine, input_sizes(call), input_sizes(call, 1), record.output_height,
                      record.output_width);
}

// --- Boxes -----------------------------------------------------------------------------------------------------------

int execute_crop_resize_op(const OpCall& call, const view& out, const view& in) {
  const auto& record = op_params<velt_graph_crop_resize_params>(call);
  view regions = make_tensor_view(call.context, call.input(1));
  if (!regions.data) return -1;
  const bool by_region = regions.rank == 5;
  if (by_region) {
    if (regions.size[1] != 1 || regions.size[3] != 1 || regions.size[4] != 1) return -1;
    regions.rank = 2, regions.size[1] = regions.size[2], regions.stride[1] = regions.stride[2];
  }
  if (regions.size[1] != 4 && !(by_region && regions.size[1] == 5)) return -1;
  std::vector<crop_box> boxes =
      read_crop_boxes(record.crop(), regions, static_cast<int64_t>(in.size[2]), static_cast<int64_t>(in.size[3]));
  if (!by_region) {
    std::vector<int64_t> items(boxes.size());
    for (size_t k = 0; k < items.size(); ++k) items[k] = static_cast<int64_t>(k);
    if (call.input_count() > 2 && !read_ints(call.context, call.input(2), items)) return -1;
    for (size_t k = 0; k < items.size(); ++k) boxes[k].item = static_cast<uint64_t>(items[k]);
  }
  const bool has_items = !by_region || regions.size[1] == 5;
  // Parts of images that don't exist are padding, too: the memory holds what others left there.
  if (has_items && std::ranges::any_of(boxes, [&](const crop_box& box) { return box.item >= in.size[0]; })) {
    std::byte padding[sizeof(float)];
    convert_elements(1, VELTDataTypeFloat32, &record.pad_value, out.data_type, padding);
    fill_view(out, padding);
  }
  return crop_images(record.crop(), boxes, has_items, in, out, record.single_thread);
}

int deduce_crop_resize_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_crop_resize_params>(call);
  const QEF::shape boxes = input_sizes(call, 1);
  const bool by_region = boxes.rank == 5, has_indices = call.op.input_count > 2;
  const QEF::shape indices = has_indices ? input_sizes(call, 2) : QEF::shape{};
  constexpr uint64_t limit = uint64_t{1} << 31;
  if (record.target_height >= limit || record.target_width >= limit) return -1;
  return write_result(call, rules::crop_resize, input_sizes(call), by_region ? &boxes : nullptr,
                      by_region ? nullptr : &boxes, has_indices ? &indices : nullptr,
                      static_cast<int64_t>(record.target_height), static_cast<int64_t>(record.target_width));
}

constexpr KernelRow rows[] = {
    kernel<velt_graph_resize_params>(named<KERNEL_RESIZE>, 1, 1, with_views<execute_resize_op>, deduce_resize_shape),
    kernel<velt_graph_resample_params>(named<KERNEL_RESAMPLE>, 3, 2, with_views<execute_resample_op>,
                                       deduce_resample_shape),
    kernel<velt_graph_affine_params>(named<KERNEL_AFFINE>, 2, 2, with_views<execute_affine_op>, deduce_affine_shape),
    kernel<velt_graph_crop_resize_params>(named<KERNEL_CROP_RESIZE>, 1, 2, with_views<execute_crop_resize_op>,
                                          deduce_crop_resize_shape),
};

}  // namespace

extern const std::span<const KernelRow> sampling_kernel_rows = rows;

}  // namespace velt
