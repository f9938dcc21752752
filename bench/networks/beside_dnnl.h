// The convolutions of a graph as Debian's kernel library for deep learning computes them: in fp32, since it knows
// nothing smaller on most processors, with images and weights in the order that it likes best.
#pragma once

#include "bench/support/dnnl.h"
#include "graph/ir/access.h"
#include "ops/convolution/records.h"

#include <algorithm>
#include <chrono>
#include <initializer_list>
#include <span>

namespace velt::bench {

#ifdef VELT_BENCH_DNNL
using dnnl_sizes = dnnl::memory::dims;

// Layer: dnnl::convolution_forward or dnnl::deconvolution_forward. Steps and pads are those of rows and columns.
template <class Layer>
double least_dnnl_seconds(std::initializer_list<dnnl::algorithm> ways, const dnnl_sizes& in, const dnnl_sizes& weights,
                          const dnnl_sizes& out, const dnnl_sizes& steps, const dnnl_sizes& before,
                          const dnnl_sizes& after) {
  using dnnl::memory;
  const auto any = [](const dnnl_sizes& d) {
    return memory::desc(d, memory::data_type::f32, memory::format_tag::any);
  };
  const memory::desc x = any(in), w = any(weights), y = any(out),
                     bias({out[1]}, memory::data_type::f32, memory::format_tag::a);
  constexpr auto kind = dnnl::prop_kind::forward_inference;
  double least = 1e9;
  for (const dnnl::algorithm way : ways) {
#if DNNL_VERSION_MAJOR >= 3
    const typename Layer::primitive_desc plan(dnnl_engine(), kind, way, x, w, bias, y, steps, before, after);
#else
    const typename Layer::primitive_desc plan({kind, way, x, w, bias, y, steps, before, after}, dnnl_engine());
#endif
    std::unordered_map<int, memory> operands{{DNNL_ARG_SRC, {plan.src_desc(), dnnl_engine()}},
                                             {DNNL_ARG_WEIGHTS, {plan.weights_desc(), dnnl_engine()}},
                                             {DNNL_ARG_BIAS, {plan.bias_desc(), dnnl_engine()}},
                                             {DNNL_ARG_DST, {plan.dst_desc(), dnnl_engine()}}};
    for (auto& [name, m] : operands)
      std::fill_n(static_cast<float*>(m.get_data_handle()), m.get_desc().get_size() / sizeof(float), 0.5f);
    const Layer work(plan);
    for (int run = 0; run < 10; ++run) {
      const auto start = std::chrono::steady_clock::now();
      run_dnnl(work, operands);
      least = std::min(least, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
  }
  return least;
}

// For the first of these operations, with the second one where they are a transposed layer; 0 for others.
inline double dnnl_seconds(const GraphView& graph, std::span<const IR::SerializedOperationV3> ops,
                           bool single_thread) {
  const bool is_transposed = ops[0].kernel_id == KERNEL_CONV_TRANS_EXPAND_INPUT;
  const IR::SerializedOperationV3& op = ops[is_transposed];
  if (op.kernel_id != KERNEL_CONV_VERSION_2 && op.kernel_id != KERNEL_CONV_WINOGRAD) return 0;
  const conv_layer_parameters layer =
      unpack_conv_layer_parameters(op_params<compact_convolution_params>(graph, op).layer);
  const auto sizes_of = [&](const IR::SerializedOperationV3& of, size_t operand) {
    const view v = make_tensor_shape_view(graph, get_op_tensor(graph, of, operand));
    return dnnl_sizes(v.size, v.size + v.rank);
  };
  const dnnl_sizes in = sizes_of(ops[0], 1), out = sizes_of(op, 0);
  if (in.size() != 4) return 0;
  const window_axis axes[] = {rows_of(layer), columns_of(layer)};
  const auto of_axes = [&](auto&& f) { return dnnl_sizes{f(axes[0]), f(axes[1])}; };
  const auto groups = static_cast<int64_t>(std::max<size_t>(1, layer.groups));
  dnnl_sizes weights{out[1] / groups, in[1] / groups, axes[0].window, axes[1].window};
  if (groups > 1) weights.insert(weights.begin(), groups);
  omp_set_num_threads(single_thread ? 1 : omp_get_num_procs());
  if (!is_transposed)
    return least_dnnl_seconds<dnnl::convolution_forward>(
        {dnnl::algorithm::convolution_direct, dnnl::algorithm::convolution_auto}, in, weights, out,
        of_axes([](const window_axis& a) { return a.step; }), of_axes([](const window_axis& a) { return a.before; }),
        of_axes([](const window_axis& a) { return padding_after(a); }));
  const auto& spread = op_params<conv_transpose_expand_params>(graph, ops[0]);
  return least_dnnl_seconds<dnnl::deconvolution_forward>(
      {dnnl::algorithm::deconvolution_direct}, in, weights, out,
      {static_cast<int64_t>(spread.factor[0]), static_cast<int64_t>(spread.factor[1])},
      of_axes([](const window_axis& a) { return a.window - 1 - a.before; }),
      of_axes([](const window_axis& a) { return a.window - 1 - padding_after(a); }));
}
#else
inline double dnnl_seconds(const GraphView&, std::span<const IR::SerializedOperationV3>, bool) { return 0; }
#endif

}  // namespace velt::bench
