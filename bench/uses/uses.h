// Typical workloads of the library, each compared with a naive loop or another baseline. Each source file of this
// folder has the use cases of an operator family, and a use case is a line:
//
//   graph_case("points turned", "x: fp32[4096, 3]", "matmul(x: x, y: fp32[3, 3]{0.5})", loop)
//
// `./dev bench uses` prints a table of all use cases. Those that are slowest relative to their baselines come first.
#pragma once

#include <velt/velt.h>

#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

namespace velt::bench {

using task = std::function<void()>;

// The modes in which a use case is measured: without options first, then with each option alone.
struct run_mode { bool is_fp16 = false, has_dynamic_size = false, uses_all_threads = false; };

// The functions that are measured for a use case.
struct comparison {
  std::function<task(run_mode)> library;         // returns an empty function if the mode isn't supported
  task baseline;                                 // on one thread; if empty, a copy of `bytes / 2` bytes
  size_t bytes = 0;                              // number of bytes that must be read and written
};
struct use_case { std::string name; std::function<comparison()> prepare; };

// Allocate arrays of random numbers between -1 and 1. The arrays are valid until the use case has been measured.
float* random_floats(size_t n);
_Float16* random_halves(size_t n);

// A naive loop that computes the result y of a model from its inputs, which are sorted by name.
using inputs = const float* const*;
using reference_loop = std::function<void(float* y, inputs x)>;

// An operation in the model format. `arguments` declares the inputs, which have static shapes. For other modes, fp32 is
// replaced by fp16 in both texts, or the first dimension of each input becomes dynamic. An operation with several
// results names them: "y, more = ...". `is_small` requests a small graph, which dequantizes weights in each execution.
use_case graph_case(std::string name, std::string arguments, std::string operation, reference_loop baseline = {},
                    bool is_small = false);

// Calls of a classic layer. `make` returns a function that runs the layer on a number of threads, where 0 means all
// threads.
struct layer_calls { std::function<task(size_t threads)> make; task baseline; size_t bytes; };
use_case layer_case(std::string name, std::function<layer_calls()> prepare);

// Returns the descriptor of a tensor for classic layers. In most layouts the first dimension is contiguous.
VELTNDArrayDescriptor tensor(VELTDataLayout layout, const std::vector<size_t>& sizes, void* data = nullptr,
                             VELTDataType type = VELTDataTypeFloat32);

// Creates a classic layer with its creation function, and destroys it after the last use.
template <class P>
std::shared_ptr<void> make_filter(VELTFilter create(const P*, const filter_parameters*), const P& layer_parameters,
                                  size_t threads, VELTFlags flags = 0) {
  const filter_parameters parameters{flags, threads, nullptr, nullptr};
  return {create(&layer_parameters, &parameters), VELTFilterDestroy};
}

// Compares a use case with `repetitions` executions of another one, instead of a naive loop. Both names appear in the
// table. `tested` should take no longer.
use_case relative_to(use_case tested, const std::string& baseline_name, use_case baseline, size_t repetitions = 1);

// Registers the use cases of a source file.
struct use_case_list { use_case_list(std::initializer_list<use_case> cases); };

// --- Naive loops, with sizes that the compiler knows ----------------------------------------------------------------

// Returns a loop that computes y[i][k] = f(x, i, k) for all rows.
template <size_t row_count, size_t row_length, class F> reference_loop elementwise_loop(F f) {
  return [=](float* y, inputs x) {
    for (size_t i = 0; i < row_count; ++i)
      for (size_t k = 0; k < row_length; ++k) y[i * row_length + k] = f(x, i, k);
  };
}

// Returns a loop that reduces the middle dimension of x[0], which has n elements, with f. Its result has the shape
// [outer][inner].
template <size_t outer, size_t n, size_t inner, class F> reference_loop reduction_loop(float initial, F f) {
  return [=](float* y, inputs x) {
    for (size_t a = 0; a < outer; ++a) {
      float* const out = y + a * inner;
      for (size_t b = 0; b < inner; ++b) out[b] = initial;
      for (size_t i = 0; i < n; ++i)
        for (size_t b = 0; b < inner; ++b) out[b] = f(out[b], x[0][(a * n + i) * inner + b]);
    }
  };
}

}  // namespace velt::bench
