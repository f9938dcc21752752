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

// A plain loop from the inputs of a model, in the order of their names, to its result.
using inputs = const float* const*;
using loop = std::function<void(float* y, inputs x)>;

// One operation of the model format. All inputs are fp32 and have known sizes; other ways follow from the texts: fp16 in
// place of fp32, the first size of every input open. An operation with several results names them: "y, more = ...".
use graph(std::string name, std::string arguments, std::string operation, loop instead = {});

// Calls of a classic layer. `make` answers one for a number of threads, 0 for all of them.
struct calls { std::function<work(size_t threads)> make; work instead; size_t bytes; };
use layer(std::string name, std::function<calls()> prepare);

// The uses of a file.
struct uses { uses(std::initializer_list<use> some); };

// --- Plain loops ----------------------------------------------------------------------------------------------------

// y[i][k] = f(x, i, k) for all rows of n numbers.
template <class F> loop rows(size_t count, size_t n, F f) {
  return [=](float* y, inputs x) {
    for (size_t i = 0; i < count; ++i)
      for (size_t k = 0; k < n; ++k) y[i * n + k] = f(x, i, k);
  };
}

// y[a][b] = f over x[a][.][b], n numbers that lie `inner` apart, from `first` on.
template <class F> loop folds(size_t outer, size_t n, size_t inner, float first, F f) {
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
