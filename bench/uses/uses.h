// What people do with the library, in the shapes that they have, beside what they would write themselves. Each file of
// this folder holds the uses of a family, and a use is a line:
//
//   graph("points turned", "x: fp32[4096, 3]", "matmul(x: x, y: fp32[3, 3]{0.5})", loop)
//
// `./dev bench uses` prints them all as a table, the worst first.
#pragma once

#include <velt/velt.h>

#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

namespace velt::bench {

using work = std::function<void()>;

// The ways in which a use is measured: the plain one first, then each of the others on its own.
struct way { bool half = false, open = false, all_threads = false; };

// What is measured of a use.
struct comparison {
  std::function<work(way)> library;              // answers nothing where there is no such way
  work instead;                                  // the plain loop, on one thread; nothing: a copy of as many bytes
  size_t bytes = 0;                              // that have to be read and written
};
struct use { std::string name; std::function<comparison()> prepare; };

// Numbers between -1 and 1. They live until the use has been measured.
float* numbers(size_t n);
_Float16* halves(size_t n);

// A plain loop from the inputs of a model, in the order of their names, to its result.
using inputs = const float* const*;
using loop = std::function<void(float* y, inputs x)>;

// One operation of the model format. All inputs are fp32 and of known sizes; other ways follow from the texts: fp16 in
// place of fp32, the first size of every input open. An operation with several results names them: "y, more = ...".
// `is_small` asks for a small graph, which restores weights at each run.
use graph(std::string name, std::string arguments, std::string operation, loop instead = {}, bool is_small = false);

// Calls of a classic layer. `make` answers one for a number of threads, 0 for all of them.
struct calls { std::function<work(size_t threads)> make; work instead; size_t bytes; };
use layer(std::string name, std::function<calls()> prepare);

// A tensor of a classic layer. In most layouts the first size is the fastest.
VELTNDArrayDescriptor tensor(VELTDataLayout layout, const std::vector<size_t>& sizes, void* data = nullptr,
                             VELTDataType type = VELTDataTypeFloat32);

// A layer as its creator makes it, for as long as it is used.
template <class P>
std::shared_ptr<void> make_filter(VELTFilter create(const P*, const filter_parameters*), const P& of, size_t threads,
                                  VELTFlags flags = 0) {
  const filter_parameters parameters{flags, threads, nullptr, nullptr};
  return {create(&of, &parameters), VELTFilterDestroy};
}

// A use that has its like in the library: it should take no longer than the other one does in `times` runs, which stand
// in the place of the plain loop. The name tells both.
use beside(use one, const std::string& what, use other, size_t times = 1);

// The uses of a file.
struct uses { uses(std::initializer_list<use> some); };

// --- Plain loops, whose sizes the compiler knows --------------------------------------------------------------------

// y[i][k] = f(x, i, k) for all rows of n numbers.
template <size_t count, size_t n, class F> loop rows(F f) {
  return [=](float* y, inputs x) {
    for (size_t i = 0; i < count; ++i)
      for (size_t k = 0; k < n; ++k) y[i * n + k] = f(x, i, k);
  };
}

// y[a][b] = f over x[a][.][b], n numbers that lie `inner` apart, from `first` on.
template <size_t outer, size_t n, size_t inner, class F> loop folds(float first, F f) {
  return [=](float* y, inputs x) {
    for (size_t a = 0; a < outer; ++a) {
      float* const to = y + a * inner;
      for (size_t b = 0; b < inner; ++b) to[b] = first;
      for (size_t i = 0; i < n; ++i)
        for (size_t b = 0; b < inner; ++b) to[b] = f(to[b], x[0][(a * n + i) * inner + b]);
    }
  };
}

}  // namespace velt::bench
