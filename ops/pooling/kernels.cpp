// The runtime's table of pooling kernels: executors, shape inference, and checks of serialized parameters.
#include "foundation/work_split.h"
#include "graph/runtime/shape_routines.h"
#include "ops/pooling/functions.h"
#include "qef/shape_rules_windows.h"

#include <algorithm>

namespace velt {
namespace {

template <size_t N> bool is_valid_record(const pool_params<N>& record, const Operands& operands) {
  constexpr uint64_t size_limit = uint64_t{1} << 31;
  const auto is_below_limit = [](uint64_t x) { return x < size_limit; };
  const auto is_positive = [](uint64_t x) { return x >= 1 && x < size_limit; };
  const VELTDataType type = operands.type_of(operands.output());
  const uint32_t rank = operands.input().rank;
  return std::ranges::all_of(record.window, is_positive) && std::ranges::all_of(record.step, is_positive) &&
         std::ranges::all_of(record.pads, is_below_limit) && record.pad_mode <= same_lower_padding &&
         can_pool(type, type) && type == operands.type_of(operands.input()) && rank == operands.output().rank &&
         (N == 3 ? rank == 5 : rank == 3 || rank == 4) && operands.output_count() <= 2 &&
         (operands.output_count() < 2 || operands.output(1).rank == 1);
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

template <size_t N, pool_reduction reduction> int execute_pool(const OpCall& call) {
  const auto& params = op_params<pool_params<N>>(call);
  view out = make_tensor_view(call.context, call.output()), in = make_tensor_view(call.context, call.input());
  if (!can_pool(in.data_type, out.data_type)) return -1;
  if (!out.data || !in.data || in.size[0] != out.size[0] || in.size[1] != out.size[1]) return -1;
  if (call.output_count() > 1 && get_tensor_sizes(call.context, call.output(1))[0] != 0 && !call.data(1)) return -1;
  if (element_count(out) == 0) return 0;

  // The last spatial dimension has the columns, the one before it the rows, and the first of three the depth.
  const size_t spatial_rank = out.rank - 2;
  pooling pool{.reduction = reduction,
               .divisor = params.include_padding ? pool_divisor::window_size : pool_divisor::taps_in_input,
               .order = N == 3 ? pool_order::column_by_column : pool_order::row_by_row};
  window_axis* const axes[] = {&pool.x_axis, &pool.y_axis, &pool.z_axis};
  for (size_t i = 0; i < spatial_rank; ++i) *axes[i] = make_axis(params, spatial_rank - 1 - i, out, in);
  const auto has_single_element = [](const window_axis& axis) {
    return axis.in_size * axis.out_size * axis.window_size == 1 && axis.padding_before == 0;
  };
  // A single column is processed as a row, because rows are processed faster than columns.
  if (spatial_rank == 2 && has_single_element(pool.x_axis)) {
    std::swap(pool.y_axis, pool.x_axis);
    pool.y_axis.step = 1;
    in = transposed(in, 2, 3), out = transposed(out, 2, 3);
  }
  const auto make_strides = [](const view& tensor) {
    return pool_strides{tensor.rank > 4 ? tensor.stride[2] : 0, tensor.rank > 3 ? tensor.stride[tensor.rank - 2] : 0,
                        tensor.stride[tensor.rank - 1], tensor.stride[1]};
  };
  const pooling_plan plan(pool, in.data_type, out.data_type, make_strides(in), make_strides(out));

  loop_nest<2> channels;
  for (size_t k : {1, 0}) channels.add_dimension(out.size[k], {out.stride[k], in.stride[k]});
  const size_t image_count = channels.run_count(),
               elements_per_image = std::max(element_count(out), element_count(in)) / image_count;
  work_split split = split_groups(image_count, 1, elements_per_image, params.single_thread);
  split.run_chunk_length = plan.output_row_count();
  // If there are few large images, splits each into ranges of rows.
  if (const size_t chunk_count = elements_per_image >> 16;
      image_count < 16 && chunk_count > 1 && !params.single_thread) {
    split.runs_per_chunk = 1;
    split.run_chunk_length = (plan.output_row_count() - 1) / chunk_count + 1;
    split.parallel = true;
  }
  for_each_chunk(split, plan.output_row_count(), 0, [&](range runs, size_t first_row, size_t row_count) {
    for_each_inner_loop(channels, runs, [&](const auto& offset, size_t run_count) {
      plan.run(element_ptr(in, offset[1]), element_ptr(out, offset[0]), run_count, {first_row, first_row + row_count});
    });
  });
  return 0;
}

template <size_t N> int deduce_pool_shape(const ShapeCall& call) {
  const auto& params = op_params<pool_params<N>>(call);
  const QEF::shape in_shape = input_sizes(call);
  const size_t spatial_rank = in_shape.rank - size_t{2};
  QEF::shape output_shape;
  const std::string error_text = QEF::shape_rules::pool(
      in_shape, {params.window, spatial_rank}, {params.step, spatial_rank}, params.pad_mode ? "same" : "custom",
      {params.pads, 2 * spatial_rank}, params.ceil_mode, output_shape);
  if (const int status = write_output_shape(call, error_text, output_shape)) return status;
  if constexpr (N == 2) {
    if (call.op.output_count < 2) return 0;
    const VELTDataType type = get_tensor_data_type(call.context, call.output());
    const int64_t width = in_shape.rank == 4 ? output_shape[3] : 0;
    return write_output_shape(call, {},
                              {width < 0 ? width : pooling_scratch_bytes(type, width, params.window, params.step)}, 1);
  }
  return 0;
}

template <PoolingKernel id> constexpr KernelInfo make_kernel_info() {
  constexpr const pooling_function* function = std::ranges::find_if(
      pooling_functions, [](const auto& candidate) { return std::ranges::count(candidate.kernel_ids, id) > 0; });
  constexpr size_t N = function->kernel_ids[0] == id ? 2 : 3;
  return kernel<pool_params<N>>(named<id>, 1, 1, execute_pool<N, *function->reduction>, deduce_pool_shape<N>);
}
constexpr KernelInfo kernel_table[] = {make_kernel_info<KERNEL_MAXPOOL>(), make_kernel_info<KERNEL_AVGPOOL>(),
                                      make_kernel_info<KERNEL_L2POOL>(), make_kernel_info<KERNEL_3D_MAXPOOL>(),
                                      make_kernel_info<KERNEL_3D_AVGPOOL>()};

}  // namespace

extern const std::span<const KernelInfo> pooling_kernels = kernel_table;

}  // namespace velt
