// The runtime's table of pooling kernels: executors, shape inference, and checks of serialized parameters.
#include "foundation/work_split.h"
#include "graph/runtime/shape_routines.h"
#include "ops/pooling/functions.h"
#include "qef/shape_rules_windows.h"

#include <algorithm>

namespace velt {
namespace {

// Whether the sizes in a record are so small that sums and products of two sizes can't overflow int64.
template <size_t N> bool has_valid_sizes(const pool_params<N>& record) {
  constexpr uint64_t size_limit = uint64_t{1} << 31;
  const auto is_below_limit = [](uint64_t size) { return size < size_limit; };
  const auto is_positive = [](uint64_t size) { return size >= 1 && size < size_limit; };
  return std::ranges::all_of(record.window, is_positive) && std::ranges::all_of(record.step, is_positive) &&
         std::ranges::all_of(record.pads, is_below_limit);
}

// Checks the parameters and operands of a pool. N is the maximum number of spatial dimensions.
template <size_t N> bool is_valid_record(const pool_params<N>& record, const Operands& operands) {
  if (!has_valid_sizes(record) || record.pad_mode > same_lower_padding) return false;
  const VELTDataType type = operands.type_of(operands.output());
  if (!can_pool(type, type) || type != operands.type_of(operands.input())) return false;

  // Besides the spatial dimensions, tensors have one for the batch and one for the channels. Pools with two spatial
  // dimensions also process tensors with one.
  constexpr uint32_t max_rank = N + 2, min_rank = N == 3 ? max_rank : max_rank - 1;
  const uint32_t rank = operands.input().rank;
  if (rank < min_rank || rank > max_rank || operands.output().rank != rank) return false;

  const bool has_scratch_tensor = operands.output_count() == 2;
  if (has_scratch_tensor) return operands.output(1).rank == 1;
  return operands.output_count() < 2;
}

}  // namespace

bool is_valid_operation(const velt_graph_pool_params& params, const Operands& operands) {
  return is_valid_record(params, operands);
}
bool is_valid_operation(const velt_graph_pool3d_params& params, const Operands& operands) {
  return is_valid_record(params, operands);
}

namespace {

// Returns the window parameters of a spatial dimension.
template <size_t N>
window_axis make_axis(const pool_params<N>& record, size_t dimension, const view& out, const view& in) {
  window_axis axis{.in_size = static_cast<int64_t>(in.size[dimension + 2]),
                   .out_size = static_cast<int64_t>(out.size[dimension + 2]),
                   .window_size = static_cast<int64_t>(record.window[dimension]),
                   .step = static_cast<int64_t>(record.step[dimension]),
                   .padding_before = static_cast<int64_t>(record.pads[2 * dimension])};
  if (record.pad_mode == explicit_padding) return axis;
  // With "same" padding, the padding depends on the number of outputs that this mode computes, but the model may
  // declare more or fewer outputs.
  window_axis axis_with_same_outputs = axis;
  axis_with_same_outputs.out_size = same_padding_output_size(axis.in_size, axis.step);
  axis.padding_before = compute_same_padding(axis_with_same_outputs, window_padding{record.pad_mode}).before;
  return axis;
}

// Returns the pool that a record describes. The last spatial dimension has the columns, the one before it the rows, and
// the first of three the depth.
template <size_t N>
pooling make_pooling(pool_reduction reduction, const pool_params<N>& record, const view& out, const view& in) {
  const size_t spatial_rank = out.rank - 2;
  pooling pool{.reduction = reduction,
               .divisor = record.include_padding ? pool_divisor::window_size : pool_divisor::taps_in_input,
               .order = N == 3 ? pool_order::column_by_column : pool_order::row_by_row};
  pool.x_axis = make_axis(record, spatial_rank - 1, out, in);
  if (spatial_rank >= 2) pool.y_axis = make_axis(record, spatial_rank - 2, out, in);
  if (spatial_rank == 3) pool.z_axis = make_axis(record, 0, out, in);
  return pool;
}

pool_strides make_pool_strides(const view& tensor) {
  pool_strides strides{.column = tensor.stride[tensor.rank - 1], .image = tensor.stride[1]};
  if (tensor.rank >= 4) strides.row = tensor.stride[tensor.rank - 2];
  if (tensor.rank == 5) strides.depth = tensor.stride[2];
  return strides;
}

// Whether the images have a single column, which could also be processed as a row.
bool has_single_column(const pooling& pool) {
  const window_axis& x_axis = pool.x_axis;
  return x_axis.in_size == 1 && x_axis.out_size == 1 && x_axis.window_size == 1 && x_axis.padding_before == 0;
}

// Splits images for threads. If there are few large images, splits each of them into ranges of rows.
work_split split_images(size_t image_count, size_t elements_per_image, size_t output_row_count, bool single_thread) {
  constexpr size_t elements_per_chunk = 1 << 16, max_split_images = 15;
  work_split split =
      split_groups({.run_count = image_count, .group_size = elements_per_image, .single_thread = single_thread});
  split.run_chunk_length = output_row_count;
  const size_t chunks_per_image = elements_per_image / elements_per_chunk;
  if (single_thread || image_count > max_split_images || chunks_per_image < 2) return split;
  split.parallel = true;
  split.runs_per_chunk = 1;
  split.run_chunk_length = (output_row_count - 1) / chunks_per_image + 1;
  return split;
}

// Pools all images. The channels of a batch item are separate images. One call of `plan.run` pools several images,
// whose strides the plan knows.
void pool_images(const pooling_plan& plan, const view& out, const view& in, bool single_thread) {
  // Iterates over the images. What loop nests call a run is an image here, and an inner loop consists of the channels
  // of a batch item.
  loop_nest<2> images;                   // offsets in `out` and in `in`
  images.add_dimension(out.size[1], {out.stride[1], in.stride[1]});
  images.add_dimension(out.size[0], {out.stride[0], in.stride[0]});
  const size_t image_count = images.run_count();
  const size_t elements_per_image = std::max(element_count(out), element_count(in)) / image_count;
  const work_split split = split_images(image_count, elements_per_image, plan.output_row_count(), single_thread);
  constexpr size_t any_thread_count = 0;
  for_each_chunk(split, plan.output_row_count(), any_thread_count, [&](range runs, size_t first_row, size_t row_count) {
    const range rows{first_row, first_row + row_count};
    for_each_inner_loop(images, runs, [&](const auto& offset, size_t count) {
      plan.run(element_ptr(in, offset[1]), element_ptr(out, offset[0]), count, rows);
    });
  });
}

// Whether the tensors have memory and sizes with which the pool can be computed. Dynamic sizes are only known now.
bool can_execute(const OpCall& call, const view& out, const view& in) {
  if (!can_pool(in.data_type, out.data_type)) return false;
  if (!out.data || !in.data || in.size[0] != out.size[0] || in.size[1] != out.size[1]) return false;
  const bool needs_scratch = call.output_count() > 1 && get_tensor_sizes(call.context, call.output(1))[0] != 0;
  return !needs_scratch || call.data(1);
}

// Executes a pool. N is the maximum number of spatial dimensions.
template <size_t N, pool_reduction reduction> int execute_pool(const OpCall& call) {
  const auto& record = op_params<pool_params<N>>(call);
  view out = make_tensor_view(call.context, call.output());
  view in = make_tensor_view(call.context, call.input());
  if (!can_execute(call, out, in)) return -1;
  if (element_count(out) == 0) return 0;

  pooling pool = make_pooling(reduction, record, out, in);
  constexpr size_t row_dimension = 2, column_dimension = 3;
  if (out.rank == 4 && has_single_column(pool)) {
    // A single column is processed as a row, because rows are processed faster than columns.
    std::swap(pool.y_axis, pool.x_axis);
    pool.y_axis.step = 1;                // has no effect, since there is only one row of outputs
    in = transposed(in, row_dimension, column_dimension);
    out = transposed(out, row_dimension, column_dimension);
  }
  const pooling_plan plan(pool, in.data_type, out.data_type, make_pool_strides(in), make_pool_strides(out));
  pool_images(plan, out, in, record.single_thread);
  return 0;
}

// Writes the size of the scratch tensor, which is the second output of some pools with two spatial dimensions.
int write_scratch_shape(const ShapeCall& call, const velt_graph_pool_params& record, const QEF::shape& output_shape) {
  constexpr size_t scratch_output = 1;
  const VELTDataType type = get_tensor_data_type(call.context, call.output());
  const int64_t width = output_shape.rank == 4 ? output_shape[3] : 0;
  const bool is_width_known = width >= 0;
  const int64_t scratch_bytes =
      is_width_known ? pooling_scratch_bytes(type, width, record.window, record.step) : width;
  return write_output_shape(call, no_error, {scratch_bytes}, scratch_output);
}

// Infers the shape of the output. Pools with up to two spatial dimensions may also have a scratch tensor, whose size
// depends on that of the output.
template <size_t N> int deduce_pool_shape(const ShapeCall& call) {
  const auto& record = op_params<pool_params<N>>(call);
  const QEF::shape in_shape = input_sizes(call);
  const size_t spatial_rank = in_shape.rank - size_t{2};
  QEF::shape output_shape;
  const std::string error_text = QEF::shape_rules::pool(
      in_shape, {record.window, spatial_rank}, {record.step, spatial_rank}, record.pad_mode ? "same" : "custom",
      {record.pads, 2 * spatial_rank}, record.ceil_mode, output_shape);
  if (const int status = write_output_shape(call, error_text, output_shape)) return status;
  if constexpr (N == 2)
    if (call.op.output_count == 2) return write_scratch_shape(call, record, output_shape);
  return 0;
}

template <PoolingKernel id> constexpr KernelInfo make_kernel_info() {
  constexpr const pooling_function* function = std::ranges::find_if(pooling_functions, [](const auto& candidate) {
    return candidate.image_kernel == id || candidate.volume_kernel == id;
  });
  constexpr size_t N = function->volume_kernel == id ? 3 : 2;
  constexpr OperandLimits operand_limits = {.min_inputs = 1};
  return kernel<pool_params<N>>(named<id>, operand_limits, execute_pool<N, *function->reduction>, deduce_pool_shape<N>);
}
constexpr KernelInfo kernel_table[] = {make_kernel_info<KERNEL_MAXPOOL>(), make_kernel_info<KERNEL_AVGPOOL>(),
                                      make_kernel_info<KERNEL_L2POOL>(), make_kernel_info<KERNEL_3D_MAXPOOL>(),
                                      make_kernel_info<KERNEL_3D_AVGPOOL>()};

}  // namespace

extern const std::span<const KernelInfo> pooling_kernels = kernel_table;

}  // namespace velt
