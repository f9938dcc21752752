// What Debian's kernel library for deep learning takes for the same work. It chooses its own layouts: tensors are
// brought into them beforehand.
#pragma once

#ifdef VELT_BENCH_DNNL
#include <dnnl.hpp>
#include <omp.h>

#include <unordered_map>

namespace velt::bench {

inline dnnl::engine& dnnl_engine() {
  static dnnl::engine engine(dnnl::engine::kind::cpu, 0);
  return engine;
}
inline dnnl::stream& dnnl_stream() {
  static dnnl::stream stream(dnnl_engine());
  return stream;
}
inline void run_dnnl(const dnnl::primitive& work, const std::unordered_map<int, dnnl::memory>& operands) {
  work.execute(dnnl_stream(), operands);
  dnnl_stream().wait();
}

// A convolution of square images, and the plan of one of its gradients: Gradient is dnnl::convolution_backward_data or
// dnnl::convolution_backward_weights.
struct dnnl_layer {
  size_t images, inputs, outputs, in, out, window, step;               // in and out: sizes of an image

  template <class Gradient> typename Gradient::primitive_desc plan() const {
    using namespace dnnl;
    using dnnl::memory;                    // not that of arrays
    const auto n = [](size_t x) { return static_cast<memory::dim>(x); };
    const auto any = [&](size_t a, size_t b, size_t size) {
      return memory::desc({n(a), n(b), n(size), n(size)}, memory::data_type::f32, memory::format_tag::any);
    };
    const memory::desc x = any(images, inputs, in), w = any(outputs, inputs, window), y = any(images, outputs, out);
    const memory::dim behind = n((out - 1) * step + window) - n(in) - n(window / 2);
    const memory::dims steps = {n(step), n(step)}, before = {n(window / 2), n(window / 2)}, after = {behind, behind};
    constexpr auto kind = prop_kind::forward_training;
    constexpr auto direct = algorithm::convolution_direct;
#if DNNL_VERSION_MAJOR >= 3
    const convolution_forward::primitive_desc forward(dnnl_engine(), kind, direct, x, w, y, steps, before, after);
    return {dnnl_engine(), direct, x, w, y, steps, before, after, forward};
#else
    const convolution_forward::primitive_desc forward({kind, direct, x, w, y, steps, before, after}, dnnl_engine());
    return {{direct, x, w, y, steps, before, after}, dnnl_engine(), forward};
#endif
  }
};

}  // namespace velt::bench
#endif
