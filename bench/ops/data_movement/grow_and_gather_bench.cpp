// Padding and tiling, compared with a plain copy as large as the result, and gathering of rows, compared with a memcpy
// of each row at the same indices.
#include "bench/support/beside_copy.h"
#include "ops/data_movement/indexed/indexed_copy.h"
#include "ops/data_movement/pad/grow.h"

#include <random>
#include <string>

namespace velt {
namespace {

// Times pad_tensor, tile_tensor and copy_selected_slices on packed Float32 tensors whose last
// dimension is innermost. Padding and tiling derive the size of the result first, allocate both
// buffers, wrap them in views and leave the timing to compare_with_copy on one thread. Gathering
// keeps its own loop, in which a memcpy per row and the gather take turns. Views only point into
// the buffers, so the buffers must outlive them.
view packed_view(const std::vector<size_t>& sizes, std::byte* data) {
  view result;
  result.rank = sizes.size();
  result.data_type = VELTDataTypeFloat32;
  result.data = data;
  ptrdiff_t stride = 1;
  // The condition lowers k before the body runs, and the increment still sees the k just handled.
  // Sizes {16, 64, 112, 112} thus get the strides 802816, 12544, 112 and 1.
  for (size_t k = sizes.size(); k-- > 0; stride *= static_cast<ptrdiff_t>(sizes[k])) {
    result.size[k] = sizes[k];
    result.stride[k] = stride;
  }
  return result;
}
// Only the sizes matter here, so the view can do without data. The 4 is the size of the Float32
// that packed_view sets, and both must change together.
size_t byte_size(const std::vector<size_t>& sizes) { return element_count(packed_view(sizes, nullptr)) * 4; }

void run_pad(benchmark::State& state, const std::vector<size_t>& sizes, size_t padded_dimensions, size_t border_width,
             uint32_t mode) {
  std::vector<pad_amount> amounts(sizes.size());
  std::vector<size_t> padded_sizes = sizes;
  // Pads only the last `padded_dimensions`, which must not exceed the rank, or the unsigned
  // subtraction wraps around. With 2 dimensions and a border of 1, {16, 64, 112, 112} becomes {16,
  // 64, 114, 114}.
  for (size_t k = sizes.size() - padded_dimensions; k < sizes.size(); ++k)
    amounts[k] = {border_width, border_width}, padded_sizes[k] += 2 * border_width;
  bench::initialized_buffer source(byte_size(sizes)), target(byte_size(padded_sizes));
  const view in = packed_view(sizes, source.data()), out = packed_view(padded_sizes, target.data());
  const float value = 0;
  // Counts the result twice, as read and as written, although the source is smaller, so the
  // reference is a copy as large as the result.
  bench::compare_with_copy(state, 2 * byte_size(padded_sizes), true,
                           [&] { pad_tensor(out, in, amounts, mode, &value); });
}

void run_tile(benchmark::State& state, const std::vector<size_t>& sizes, const std::vector<int64_t>& reps) {
  std::vector<size_t> tiled_sizes = sizes;
  // `reps` needs an entry for each dimension: {100000, 3} with {1, 50} becomes {100000, 150}.
  for (size_t k = 0; k < sizes.size(); ++k) tiled_sizes[k] *= static_cast<size_t>(reps[k]);
  bench::initialized_buffer source(byte_size(sizes)), target(byte_size(tiled_sizes));
  const view in = packed_view(sizes, source.data()), out = packed_view(tiled_sizes, target.data());
  bench::compare_with_copy(state, 2 * byte_size(tiled_sizes), true, [&] { tile_tensor(out, in, reps); });
}

void gather_rows(benchmark::State& state, size_t row_length) {
  // The table takes about 256 MiB and the result about 16 MiB at any row length. Rows of 64 floats
  // give 1048576 rows, of which 65536 are gathered.
  const size_t rows = (size_t{256} << 20) / (4 * row_length), count = (size_t{16} << 20) / (4 * row_length);
  bench::initialized_buffer table(rows * row_length * 4), gathered(count * row_length * 4);
  std::vector<int32_t> row_indices(count);
  std::mt19937 random(1);
  // The fixed seed repeats the same rows in every run. The remainder keeps indices within the
  // table, and at most 67108864 rows, for length 1, fit in int32_t.
  for (int32_t& index : row_indices) index = static_cast<int32_t>(random() % rows);
  view indices = packed_view({count}, reinterpret_cast<std::byte*>(row_indices.data()));
  indices.data_type = VELTDataTypeInt32;
  const view in = packed_view({rows, row_length}, table.data()),
             out = packed_view({count, row_length}, gathered.data());
  const indexed_tensors tensors{in, indices, out};
  double memcpy_time = 1e9, best = 1e9;
  for (auto _ : state) {
    // Both sides read the same rows into the same buffer, and taking turns exposes them to similar
    // conditions. The minima drop iterations that were disturbed.
    memcpy_time = std::min(memcpy_time, bench::measure_seconds([&] {
      for (size_t i = 0; i < count; ++i)
        std::memcpy(gathered.data() + i * row_length * 4,
                    table.data() + static_cast<size_t>(row_indices[i]) * row_length * 4, row_length * 4);
    }));
    // Planning is inside the timed lambda, so its cost counts as part of the gather.
    const double time = bench::measure_seconds([&] {
      copy_selected_slices(*plan_slice_access(tensors, 0, 0), tensors, invalid_index_policy::wrap_or_use_first,
                           gathered_side);
    });
    best = std::min(best, time);
    // Only the gather is reported as iteration time; the memcpy appears just in `of_memcpy`.
    state.SetIterationTime(time);
  }
  state.counters["ns_per_row"] = best * 1e9 / static_cast<double>(count);
  // Above 1 the gather is faster than the memcpy loop.
  state.counters["of_memcpy"] = memcpy_time / best;
}

const int registered = [] {
  const auto add_benchmark = [](const std::string& name, auto f) {
    benchmark::RegisterBenchmark(name.c_str(), f)->UseManualTime()->MinTime(0.2)->Unit(benchmark::kMicrosecond);
  };
  const struct { const char* name; uint32_t mode; } modes[] = {
      {"constant", pad_constant}, {"reflect", pad_reflect}, {"replicate", pad_replicate}};
  // The lambdas copy `mode`, as `modes` no longer exists when they run.
  for (const auto& [name, mode] : modes) {
    add_benchmark(std::string("pad/") + name + "/image",
                  [=](auto& state) { run_pad(state, {4094, 4094}, 2, 1, mode); });
    add_benchmark(std::string("pad/") + name + "/channels",
                  [=](auto& state) { run_pad(state, {16, 64, 112, 112}, 2, 1, mode); });
  }
  add_benchmark("tile/blocks", [](auto& state) { run_tile(state, {1024, 1024}, {4, 4}); });
  add_benchmark("tile/columns", [](auto& state) { run_tile(state, {100000, 1}, {1, 160}); });
  add_benchmark("tile/rows", [](auto& state) { run_tile(state, {1, 4096}, {4096, 1}); });
  add_benchmark("tile/triples", [](auto& state) { run_tile(state, {100000, 3}, {1, 50}); });
  for (const size_t row_length : {1, 16, 64, 256, 1000})
    add_benchmark("gather_rows/" + std::to_string(row_length), [=](auto& state) { gather_rows(state, row_length); });
  return 0;
}();

}  // namespace
}  // namespace velt
