// Borders and repetitions beside a plain copy as large as the result, and rows that are gathered beside one memcpy for
// each row of the same indices.
#include "bench/support/beside_copy.h"
#include "ops/data_movement/indexed/indexed_copy.h"
#include "ops/data_movement/pad/grow.h"

#include <random>
#include <string>

namespace velt {
namespace {

view packed(const std::vector<size_t>& sizes, std::byte* data) {
  view result;
  result.rank = sizes.size();
  result.data_type = VELTDataTypeFloat32;
  result.data = data;
  ptrdiff_t stride = 1;
  for (size_t k = sizes.size(); k-- > 0; stride *= static_cast<ptrdiff_t>(sizes[k])) {
    result.size[k] = sizes[k];
    result.stride[k] = stride;
  }
  return result;
}
size_t bytes_of(const std::vector<size_t>& sizes) { return element_count(packed(sizes, nullptr)) * 4; }

void pad(benchmark::State& state, const std::vector<size_t>& sizes, size_t padded, size_t border, uint32_t mode) {
  std::vector<pad_amount> amounts(sizes.size());
  std::vector<size_t> grown = sizes;
  for (size_t k = sizes.size() - padded; k < sizes.size(); ++k) amounts[k] = {border, border}, grown[k] += 2 * border;
  bench::memory from(bytes_of(sizes)), to(bytes_of(grown));
  const view in = packed(sizes, from.data()), out = packed(grown, to.data());
  const float value = 0;
  bench::compare_with_copy(state, 2 * bytes_of(grown), true, [&] { pad_tensor(out, in, amounts, mode, &value); });
}

void tile(benchmark::State& state, const std::vector<size_t>& sizes, const std::vector<int64_t>& reps) {
  std::vector<size_t> grown = sizes;
  for (size_t k = 0; k < sizes.size(); ++k) grown[k] *= static_cast<size_t>(reps[k]);
  bench::memory from(bytes_of(sizes)), to(bytes_of(grown));
  const view in = packed(sizes, from.data()), out = packed(grown, to.data());
  bench::compare_with_copy(state, 2 * bytes_of(grown), true, [&] { tile_tensor(out, in, reps); });
}

void gather_rows(benchmark::State& state, size_t row) {
  const size_t rows = (size_t{256} << 20) / (4 * row), count = (size_t{16} << 20) / (4 * row);
  bench::memory table(rows * row * 4), to(count * row * 4);
  std::vector<int32_t> places(count);
  std::mt19937 random(1);
  for (int32_t& place : places) place = static_cast<int32_t>(random() % rows);
  view indices = packed({count}, reinterpret_cast<std::byte*>(places.data()));
  indices.data_type = VELTDataTypeInt32;
  const view in = packed({rows, row}, table.data()), out = packed({count, row}, to.data());
  const indexed_tensors tensors{in, indices, out};
  double plain = 1e9, best = 1e9;
  for (auto _ : state) {
    plain = std::min(plain, bench::seconds([&] {
      for (size_t i = 0; i < count; ++i)
        std::memcpy(to.data() + i * row * 4, table.data() + static_cast<size_t>(places[i]) * row * 4, row * 4);
    }));
    const double time = bench::seconds(
        [&] { copy_indexed(*access_slices(tensors, 0, 0), tensors, index_rule::wrap_or_first, packed_side); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  state.counters["ns_per_row"] = best * 1e9 / static_cast<double>(count);
  state.counters["of_memcpy"] = plain / best;
}

const int registered = [] {
  const auto add = [](const std::string& name, auto f) {
    benchmark::RegisterBenchmark(name.c_str(), f)->UseManualTime()->MinTime(0.2)->Unit(benchmark::kMicrosecond);
  };
  const struct { const char* name; uint32_t mode; } modes[] = {
      {"constant", pad_constant}, {"reflect", pad_reflect}, {"replicate", pad_replicate}};
  for (const auto& [name, mode] : modes) {
    add(std::string("pad/") + name + "/image", [=](auto& state) { pad(state, {4094, 4094}, 2, 1, mode); });
    add(std::string("pad/") + name + "/channels", [=](auto& state) { pad(state, {16, 64, 112, 112}, 2, 1, mode); });
  }
  add("tile/blocks", [](auto& state) { tile(state, {1024, 1024}, {4, 4}); });
  add("tile/columns", [](auto& state) { tile(state, {100000, 1}, {1, 160}); });
  add("tile/rows", [](auto& state) { tile(state, {1, 4096}, {4096, 1}); });
  add("tile/triples", [](auto& state) { tile(state, {100000, 3}, {1, 50}); });
  for (const size_t row : {1, 16, 64, 256, 1000})
    add("gather_rows/" + std::to_string(row), [=](auto& state) { gather_rows(state, row); });
  return 0;
}();

}  // namespace
}  // namespace velt
