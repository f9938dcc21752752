// Measures the same work with Debian's kernel library for deep learning. That library chooses its own tensor layouts,
// and operands are converted to them before the measurement.
#pragma once

#ifdef VELT_BENCH_DNNL
#include <dnnl.hpp>
#include <omp.h>

#include <unordered_map>

namespace velt::bench {

// One CPU engine and one stream are created on first use and shared by the benchmarks that include
// this header. Operands and primitives have to be made for this engine, and primitives then run on
// the stream, which is waited for so that a measurement covers the whole execution. The
// convolution type turns plain sizes into a descriptor for a backward pass.
inline dnnl::engine& dnnl_engine() {
  static dnnl::engine engine(dnnl::engine::kind::cpu, 0);
  return engine;
}
inline dnnl::stream& dnnl_stream() {
  static dnnl::stream stream(dnnl_engine());
  return stream;
}
inline void run_dnnl(const dnnl::primitive& primitive, const std::unordered_map<int, dnnl::memory>& operands) {
  primitive.execute(dnnl_stream(), operands);
  dnnl_stream().wait();
}

// A convolution of square images. Gradient is dnnl::convolution_backward_data or dnnl::convolution_backward_weights.
struct dnnl_convolution {
  size_t batch, input_channels, output_channels, input_size, output_size, kernel_size, stride;  // sizes of square sides

  // The library requires a forward descriptor as a hint for a backward one, so the same sizes,
  // strides and padding are used to make both.
  template <class Gradient> typename Gradient::primitive_desc make_gradient_descriptor() const {
    using namespace dnnl;
    using dnnl::memory;
    const auto n = [](size_t x) { return static_cast<memory::dim>(x); };
    // The `any` format leaves the layout to the library, so callers have to query the descriptor
    // and convert their operands to its layouts.
    const auto any_layout = [&](size_t a, size_t b, size_t size) {
      return memory::desc({n(a), n(b), n(size), n(size)}, memory::data_type::f32, memory::format_tag::any);
    };
    const memory::desc x = any_layout(batch, input_channels, input_size),
                       w = any_layout(output_channels, input_channels, kernel_size),
                       y = any_layout(batch, output_channels, output_size);
    // The end padding is what the output size still requires after the input and the padding at
    // the beginning. Input 224, kernel 7, stride 2 and output 112 give 111 * 2 + 7 - 224 - 3 = 2.
    // Conversion to a signed type precedes the subtraction because the result can be negative:
    // with kernel 1 it is -1.
    const memory::dim end_padding = n((output_size - 1) * stride + kernel_size) - n(input_size) - n(kernel_size / 2);
    const memory::dims strides = {n(stride), n(stride)}, padding_begin = {n(kernel_size / 2), n(kernel_size / 2)},
                       padding_end = {end_padding, end_padding};
    constexpr auto kind = prop_kind::forward_training;
    constexpr auto direct = algorithm::convolution_direct;
#if DNNL_VERSION_MAJOR >= 3
    const convolution_forward::primitive_desc forward(dnnl_engine(), kind, direct, x, w, y, strides, padding_begin,
                                                      padding_end);
    return {dnnl_engine(), direct, x, w, y, strides, padding_begin, padding_end, forward};
#else
    const convolution_forward::primitive_desc forward({kind, direct, x, w, y, strides, padding_begin, padding_end},
                                                      dnnl_engine());
    return {{direct, x, w, y, strides, padding_begin, padding_end}, dnnl_engine(), forward};
#endif
  }
};

}  // namespace velt::bench
#endif
