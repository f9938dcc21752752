// Whole models that only move large tensors, beside a plain copy: `of_copy` is the copy's best time over the model's.
#include "bench/support/beside_copy.h"

#include <velt/velt.h>

#include <cstdlib>
#include <fstream>
#include <string>

namespace velt {
namespace {

// A model with one input x of `rows` rows and one output y; `open` leaves the number of rows to the run.
class model {
 public:
  model(const std::string& operations, int64_t rows, int64_t columns, bool open, bool single_thread) {
    const std::string path = "/tmp/velt-bench-" + std::to_string(reinterpret_cast<uintptr_t>(this)) + ".qef";
    std::ofstream(path) << "qef 1\nfunction main(x: fp32[" << (open ? "?" : std::to_string(rows)) << ", " << columns
                        << "]) opset tza18 {\n" << operations << "\nreturn y\n}\n";
    const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
    VELTGraphCompileOptionsSetTargetSingleThread(options, single_thread);
    graph_ = VELTGraphCompileFromFile_v2(path.c_str(), nullptr, options);
    VELTGraphCompileOptionsDestroy(options);
    std::remove(path.c_str());
    context_ = VELTGraphContextMake(graph_);
    VELTGraphContextSetArgumentType(context_, VELTGraphArgumentTypeTensor);
    VELTGraphGetTensor(graph_, "main", "x", false, &x_);
    x_.size[0] = rows;
    x_.size[1] = x_.stride[0] = columns;
    x_.stride[1] = 1;
    data_.resize(size_t(rows * columns), 1);
    x_.data = data_.data();
    x_.data_size_in_bytes = data_.size() * sizeof(float);
  }
  ~model() {
    VELTGraphContextDestroy_v2(context_);
    std::free(const_cast<void*>(graph_.data));
  }

  // Bytes of the output; 0 when the run failed.
  size_t run() {
    VELTTensor y{};
    velt_graph_argument_t arguments[] = {{&y, sizeof y}, {&x_, sizeof x_}};
    return VELTGraphContextExecute_v2(context_, "main", 2, arguments, 0, nullptr) == 0 ? y.data_size_in_bytes : 0;
  }

 private:
  velt_graph_t graph_{};
  velt_graph_context_t context_{};
  VELTTensor x_{};
  std::vector<float> data_;
};

void run_model(benchmark::State& state, const char* operations, bool open, bool single_thread) {
  model subject(operations, 4096, 4096, open, single_thread);
  const size_t written = subject.run();
  if (written == 0) return state.SkipWithError("the model failed");
  bench::compare_with_copy(state, 2 * written, single_thread, [&] { subject.run(); });
}

const int registered = [] {
  const struct { const char *name, *operations; } cases[] = {
      {"concat_rows", "y = concat(values: (x, x), axis: 0)"},
      {"concat_columns", "y = concat(values: (x, x), axis: 1)"},
      {"slice_rows", "y = slice_by_index(x: x, begin: [1, 0], end: [4000, 4096])"},
      {"slice_columns", "y = slice_by_index(x: x, begin: [0, 1], end: [4096, 4000])"},
      {"slice_steps", "y = slice_by_index(x: x, begin: [0, 0], end: [4096, 4096], stride: [2, 1])"},
      {"reshape", "y = reshape(x: x, shape: [-1, 1024])"},
      {"transpose", "y = transpose(x: x, perm: [1, 0])"},
      {"reverse_rows", "y = reverse(x: x, axes: [0])"},
      {"reverse_columns", "y = reverse(x: x, axes: [1])"},
      {"slice_update", "u = slice_by_index(x: x, begin: [0, 0], end: [1, 4096]) y = slice_update(x: x, update: u, begin: [9, 0], end: [10, 4096])"}};
  for (const auto& each : cases)
    for (const bool open : {false, true})
      for (const bool single_thread : {true, false})
        benchmark::RegisterBenchmark(
            (std::string(each.name) + (open ? "/open" : "/fixed") + (single_thread ? "/1_thread" : "/threads")).c_str(), run_model,
            each.operations, open, single_thread)->UseManualTime()->Unit(benchmark::kMillisecond)->MinTime(0.3);
  return 0;
}();

}  // namespace
}  // namespace velt
