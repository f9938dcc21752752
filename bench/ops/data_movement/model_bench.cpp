// Models that only move large tensors, compared with a plain copy. `of_copy` is the minimum time of the copy divided by
// that of the model.
#include "bench/support/beside_copy.h"
#include "bench/support/model.h"

#include <string>

namespace velt {
namespace {

// Builds a small model from the text of an operation, runs it once to learn the size of its
// output, and then times further runs against a copy. The text must define `y`, because the
// generated function returns it. Each of the 13 operations runs with fixed and open row counts, on
// one thread and on several, which makes 52 benchmarks.
void measure_model(benchmark::State& state, const char* operations, bool is_dynamic, bool single_thread) {
  // The question mark leaves the number of rows open in the program, while the actual input stays
  // 4096 by 4096, so both variants move the same data.
  const std::string type = is_dynamic ? "fp32[?, 4096]" : "fp32[4096, 4096]";
  bench::model model("function main(x: " + type + ") opset tza18 {\n" + operations + "\nreturn y\n}",
                     {{4096, 4096}}, single_thread);
  // A result of 0 bytes is treated as failure. Otherwise the size sets the reference: concat_rows
  // returns 8192 * 4096 floats, or 128 MiB, and counts as 256 MiB read and written.
  const size_t output_bytes = model.run();
  if (output_bytes == 0) return state.SkipWithError("the model failed");
  bench::compare_with_copy(state, 2 * output_bytes, single_thread, [&] { model.run(); });
}

const int registered = [] {
  const struct { const char *name, *operations; } cases[] = {{"concat_rows", "y = concat(values: (x, x), axis: 0)"},
               {"concat_columns", "y = concat(values: (x, x), axis: 1)"},
               {"slice_rows", "y = slice_by_index(x: x, begin: [1, 0], end: [4000, 4096])"},
               {"slice_columns", "y = slice_by_index(x: x, begin: [0, 1], end: [4096, 4000])"},
               {"slice_steps", "y = slice_by_index(x: x, begin: [0, 0], end: [4096, 4096], stride: [2, 1])"},
               {"fill", "y = fill_like(ref_tensor: x, value: 2.0)"},
               {"stack_rows", "y = stack(values: (x, x), axis: 1)"},
               {"sliding_windows", "y = sliding_windows(x: x, axis: 0, size: 2, stride: 1)"},
               {"reshape", "y = reshape(x: x, shape: [-1, 1024])"},
               {"transpose", "y = transpose(x: x, perm: [1, 0])"},
               {"reverse_rows", "y = reverse(x: x, axes: [0])"},
               {"reverse_columns", "y = reverse(x: x, axes: [1])"},
               {"slice_update",
                "u = slice_by_index(x: x, begin: [0, 0], end: [1, 4096]) y = slice_update(x: x, update: u, begin: [9, "
                "0], end: [10, 4096])"}};
  // The operations are passed as pointers to string literals, which remain valid after `cases` is
  // gone.
  for (const auto& each : cases)
    for (const bool is_dynamic : {false, true})
      for (const bool single_thread : {true, false})
        benchmark::RegisterBenchmark(
            (std::string(each.name) + (is_dynamic ? "/open" : "/fixed") + (single_thread ? "/1_thread" : "/threads"))
                .c_str(),
            measure_model, each.operations, is_dynamic, single_thread)
            ->UseManualTime()
            ->Unit(benchmark::kMillisecond)
            ->MinTime(0.3);
  return 0;
}();

}  // namespace
}  // namespace velt
