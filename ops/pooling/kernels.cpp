// Pools in graphs: executors, shapes, and what their records must say.
#include "foundation/work_split.h"
#include "graph/runtime/shape_routines.h"
#include "ops/pooling/functions.h"
#include "qef/shape_rules_windows.h"

#include <algorithm>

namespace velt {
namespace {

template <size_t N> bool is_sound(const pool_params<N>& record, const Operands& operands) {
  constexpr uint64_t limit = uint64_t{1} << 31;
  const auto fits = [](uint64_t x) { return x < limit; };
  const auto moves = [](uint64_t x) { return x >= 1 && x < limit; };
  const VELTDataType type = operands.type_of(operands.output());
  const uint32_t rank = operands.input().rank;
  return std::ranges::all_of(record.window, moves) && std::ranges::all_of(record.step, moves) &&
         std::ranges::all_of(record.pads, fits) && record.pad_mode <= pads_same_lower && can_pool(type, type) &&
         type == operands.type_of(operands.input()) && rank == operands.output().rank &&
         (N == 3 ? rank == 5 : rank == 3 || rank == 4) && operands.output_count() <= 2 &&
         (operands.output_count() < 2 || operands.output(1).rank == 1);
}

}  // namespace

bool verify(const velt_graph_pool_params& record, const Operands& operands) { return is_sound(record, operands); }
bool verify(const velt_graph_pool3d_params& record, const Operands& operands) { return is_sound(record, operands); }

namespace {

// Spatial dimension i of the operands.
template <size_t N> window_axis axis_of(const pool_params<N>& record, size_t i, const view& out, const view& in) {
  window_axis axis{.in = static_cast<int64_t>(in.size[i + 2]),
                   .out = static_cast<int64_t>(out.size[i + 2]),
                   .window = static_cast<int64_t>(record.window[i]),
                   .step = static_cast<int64_t>(record.step[i]),
                   .before = static_cast<int64_t>(record.pads[2 * i])};
  if (record.pad_mode == pads_given) return axis;
  window_axis same = axis;                               // the model may state fewer or more outputs
  same.out = same_outputs(axis.in, axis.step);
  axis.before = same_pads(same, window_padding{record.pad_mode}).before;
  return axis;
}

template <size_t N, pool_function function> int execute_pool(const OpCall& call) {
  const auto& record = op_params<pool_params<N>>(call);
  view out = make_tensor_view(call.context, call.output()), in = make_tensor_view(call.context, call.input());
  if (!can_pool(in.data_type, out.data_type)) return -1;
  if (!out.data || !in.data || in.size[0] != out.size[0] || in.size[1] != out.size[1]) return -1;
  if (call.output_count() > 1 && get_tensor_sizes(call.context, call.output(1))[0] != 0 && !call.data(1)) return -1;
  if (element_count(out) == 0) return 0;

  // The last dimensions are columns, rows and depth, as far as the image has them.
  const size_t spatial = out.rank - 2;
  pooling pool{.function = function,
               .divisor = record.include_padding ? pool_divisor::window : pool_divisor::inside,
               .order = N == 3 ? pool_order::columns : pool_order::lines};
  window_axis* const axes[] = {&pool.columns, &pool.rows, &pool.depth};
  for (size_t i = 0; i < spatial; ++i) *axes[i] = axis_of(record, spatial - 1 - i, out, in);
  const auto is_one = [](const window_axis& axis) { return axis.in * axis.out * axis.window == 1 && axis.before == 0; };
  if (spatial == 2 && is_one(pool.columns)) {            // an image of one column is computed as a line
    std::swap(pool.rows, pool.columns);
    pool.rows.step = 1;
    in = transposed(in, 2, 3), out = transposed(out, 2, 3);
  }
  const auto strides_of = [](const view& v) {
    return pool_strides{v.rank > 4 ? v.stride[2] : 0, v.rank > 3 ? v.stride[v.rank - 2] : 0, v.stride[v.rank - 1],
                        v.stride[1]};
  };
  const pool_planes planes(pool, in.data_type, out.data_type, strides_of(in), strides_of(out));

  loop_nest<2> channels;
  for (size_t k : {1, 0}) channels.add(out.size[k], {out.stride[k], in.stride[k]});
  const size_t images = channels.run_count(), elements = std::max(element_count(out), element_count(in)) / images;
  work_split split = split_groups(images, 1, elements, record.single_thread);
  split.columns_per_chunk = planes.rows();
  // Few large images are cut between their rows.
  if (const size_t parts = elements >> 16; images < 16 && parts > 1 && !record.single_thread) {
    split.rows_per_chunk = 1;
    split.columns_per_chunk = (planes.rows() - 1) / parts + 1;
    split.parallel = true;
  }
  for_each_chunk(split, planes.rows(), 0, [&](range part, size_t first, size_t count) {
    for_each_inner_loop(channels, part, [&](const auto& offset, size_t images) {
      planes.run(element_ptr(in, offset[1]), element_ptr(out, offset[0]), images, {first, first + count});
    });
  });
  return 0;
}

template <size_t N> int deduce_pool_shape(const ShapeCall& call) {
  const auto& record = op_params<pool_params<N>>(call);
  const QEF::shape sizes = input_sizes(call);
  const size_t spatial = sizes.rank - size_t{2};
  QEF::shape result;
  const std::string problem =
      QEF::shape_rules::pool(sizes, {record.window, spatial}, {record.step, spatial},
                             record.pad_mode ? "same" : "custom", {record.pads, 2 * spatial}, record.ceil_mode, result);
  if (const int status = write_sizes(call, problem, result)) return status;
  if constexpr (N == 2) {
    if (call.op.output_count < 2) return 0;
    const VELTDataType type = get_tensor_data_type(call.context, call.output());
    const int64_t width = sizes.rank == 4 ? result[3] : 0;
    return write_sizes(call, {}, {width < 0 ? width : pool_scratch_bytes(type, width, record.window, record.step)}, 1);
  }
  return 0;
}

template <PoolingKernel id> constexpr KernelRow row() {
  constexpr const pooling_function* function =
      std::ranges::find_if(pooling_functions, [](const auto& of) { return std::ranges::count(of.kernels, id) > 0; });
  constexpr size_t N = function->kernels[0] == id ? 2 : 3;
  return kernel<pool_params<N>>(named<id>, 1, 1, execute_pool<N, *function->kernel>, deduce_pool_shape<N>);
}
constexpr KernelRow rows[] = {row<KERNEL_MAXPOOL>(), row<KERNEL_AVGPOOL>(), row<KERNEL_L2POOL>(),
                              row<KERNEL_3D_MAXPOOL>(), row<KERNEL_3D_AVGPOOL>()};

}  // namespace

extern const std::span<const KernelRow> pooling_kernels = rows;

}  // namespace velt
