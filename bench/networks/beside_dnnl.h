// Measures the convolutions of a graph in Debian's kernel library for deep learning. The library computes them in fp32,
// since it supports fp16 on few processors, and chooses the layouts of images and weights itself.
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

// Returns the minimum time of a layer over several runs and all given algorithms. Layer is dnnl::convolution_forward or
// dnnl::deconvolution_forward. Steps and paddings have two elements, for rows and columns.
template <class Layer>
double min_dnnl_seconds(std::initializer_list<dnnl::algorithm> algorithms, const dnnl_sizes& in_sizes,
                        const dnnl_sizes& weight_sizes, const dnnl_sizes& out_sizes, const dnnl_sizes& steps,
                        const dnnl_sizes& padding_before, const dnnl_sizes& padding_after) {
  using dnnl::memory;
  // Leaves the layout open, so that the library picks one when it creates the plan. Such a
  // description can't be used to allocate memory; the chosen ones are read from the plan below.
  const auto any_layout = [](const dnnl_sizes& sizes) {
    return memory::desc(sizes, memory::data_type::f32, memory::format_tag::any);
  };
  // The bias has one value per output channel, which is dimension 1 of the output.
  const memory::desc x = any_layout(in_sizes), w = any_layout(weight_sizes), y = any_layout(out_sizes),
                     bias({out_sizes[1]}, memory::data_type::f32, memory::format_tag::a);
  constexpr auto kind = dnnl::prop_kind::forward_inference;
  double min_seconds = 1e9;
  for (const dnnl::algorithm algorithm : algorithms) {
#if DNNL_VERSION_MAJOR >= 3
    // From version 3 on, the plan takes the parameters directly; before that, they form an
    // operation description that is passed with the engine.
    const typename Layer::primitive_desc plan(dnnl_engine(), kind, algorithm, x, w, bias, y, steps, padding_before,
                                              padding_after);
#else
    const typename Layer::primitive_desc plan({kind, algorithm, x, w, bias, y, steps, padding_before, padding_after},
                                              dnnl_engine());
#endif
    // Allocates the operands in the layouts that this plan chose. They can differ between
    // algorithms, so the memory is made anew for each one.
    std::unordered_map<int, memory> operands{{DNNL_ARG_SRC, {plan.src_desc(), dnnl_engine()}},
                                             {DNNL_ARG_WEIGHTS, {plan.weights_desc(), dnnl_engine()}},
                                             {DNNL_ARG_BIAS, {plan.bias_desc(), dnnl_engine()}},
                                             {DNNL_ARG_DST, {plan.dst_desc(), dnnl_engine()}}};
    // Fills the whole allocation, including any padding of the layout, as its size comes from the
    // description and not from the dimensions. This also touches the pages before the time is
    // taken, and avoids slow subnormal numbers.
    for (auto& [name, m] : operands)
      std::fill_n(static_cast<float*>(m.get_data_handle()), m.get_desc().get_size() / sizeof(float), 0.5f);
    const Layer primitive(plan);
    // The minimum hides the first run, which is slower while caches are cold.
    for (int run = 0; run < 10; ++run) {
      const auto start = std::chrono::steady_clock::now();
      run_dnnl(primitive, operands);
      min_seconds =
          std::min(min_seconds, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
  }
  return min_seconds;
}

// Returns the minimum time of the convolution ops[0], or of the transposed convolution that ops[0] and ops[1] form.
// Returns 0 for other operations.
inline double dnnl_seconds(const GraphView& graph, std::span<const IR::SerializedOperationV3> ops,
                           bool single_thread) {
  // The flag also serves as an index: a transposed convolution starts with the operation that
  // expands its input, and the convolution itself is ops[1]. For a plain convolution it is ops[0].
  const bool is_transposed = ops[0].kernel_id == KERNEL_CONV_TRANS_EXPAND_INPUT;
  const IR::SerializedOperationV3& op = ops[is_transposed];
  // The caller in the network benchmark takes 0 as "no convolution" and leaves the operation out
  // of its totals.
  if (op.kernel_id != KERNEL_CONV_VERSION_2 && op.kernel_id != KERNEL_CONV_WINOGRAD) return 0;
  const conv_layer_parameters layer =
      unpack_conv_layer_parameters(op_params<compact_convolution_params>(graph, op).layer);
  const auto operand_sizes = [&](const IR::SerializedOperationV3& operation, size_t operand) {
    const view v = make_tensor_shape_view(graph, get_op_tensor(graph, operation, operand));
    return dnnl_sizes(v.size, v.size + v.rank);
  };
  // Operand 0 is the output and operand 1 the first input. A transposed convolution takes its
  // input from before the expansion and its output from after the convolution, as the other
  // library does both in one step.
  const dnnl_sizes in_sizes = operand_sizes(ops[0], 1), out_sizes = operand_sizes(op, 0);
  if (in_sizes.size() != 4) return 0;
  const window_axis axes[] = {make_y_axis(layer), make_x_axis(layer)};
  const auto for_both_axes = [&](auto&& f) { return dnnl_sizes{f(axes[0]), f(axes[1])}; };
  // A group count of 0 is treated as 1, since the sizes below are divided by it.
  const auto groups = static_cast<int64_t>(std::max<size_t>(1, layer.groups));
  // Output channels come first. From 64 to 128 channels with a 3 x 3 window, the sizes are {128,
  // 64, 3, 3}; with 32 groups they become {32, 4, 2, 3, 3}, as the library expects groups in a
  // dimension of their own.
  dnnl_sizes weight_sizes{out_sizes[1] / groups, in_sizes[1] / groups, axes[0].window_size, axes[1].window_size};
  if (groups > 1) weight_sizes.insert(weight_sizes.begin(), groups);
  // Sets the thread count for the whole process, so it is set anew on each call, before the plans
  // are created.
  omp_set_num_threads(single_thread ? 1 : omp_get_num_procs());
  if (!is_transposed)
    return min_dnnl_seconds<dnnl::convolution_forward>(
        {dnnl::algorithm::convolution_direct, dnnl::algorithm::convolution_auto}, in_sizes, weight_sizes, out_sizes,
        for_both_axes([](const window_axis& a) { return a.step; }),
        for_both_axes([](const window_axis& a) { return a.padding_before; }),
        for_both_axes([](const window_axis& a) { return padding_after(a); }));
  // The expansion factors become the steps of the transposed convolution.
  const auto& expansion = op_params<conv_transpose_expand_params>(graph, ops[0]);
  // Paddings are converted, because here they apply to the expanded input, while the other library
  // removes them from the full output. With a window of 4 and a padding of 2 the result is 4 - 1 -
  // 2 = 1, and a factor of 2 then turns 16 rows into 15 x 2 + 4 - 2 = 32.
  return min_dnnl_seconds<dnnl::deconvolution_forward>(
      {dnnl::algorithm::deconvolution_direct}, in_sizes, weight_sizes, out_sizes,
      {static_cast<int64_t>(expansion.factor[0]), static_cast<int64_t>(expansion.factor[1])},
      for_both_axes([](const window_axis& a) { return a.window_size - 1 - a.padding_before; }),
      for_both_axes([](const window_axis& a) { return a.window_size - 1 - padding_after(a); }));
}
#else
// Without the library, the result is the same as for operations that aren't convolutions, so
// callers need no condition of their own.
inline double dnnl_seconds(const GraphView&, std::span<const IR::SerializedOperationV3>, bool) { return 0; }
#endif

}  // namespace velt::bench
