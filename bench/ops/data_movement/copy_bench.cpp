// Conversions, transposes, and permutations, compared with a plain copy of as many bytes on as many threads. `of_copy`
// is the minimum time of the copy divided by that of the function. The two take turns within one run.
#include "bench/support/beside_copy.h"
#include "foundation/element.h"
#include "ops/data_movement/copy_plan.h"

#include <string>

namespace velt {
namespace {

using bench::compare_with_copy, bench::initialized_buffer;

// Times run_copy for type conversions, square transposes and permutations of packed tensors. Each
// function describes its work as a list of copy_axis, has plan_copy turn the list into a loop nest
// once, and passes compare_with_copy a byte count and a lambda that runs the nest. The buffers and
// the nest live in the function and the lambda refers to them, so they must stay in scope until
// the comparison returns. The initializer of `registered` adds every case twice, with
// single_thread true and false.
void convert(benchmark::State& state, VELTDataType from_type, VELTDataType to_type, size_t n, bool single_thread) {
  const size_t from_bytes = element_bytes(from_type), to_bytes = element_bytes(to_type);
  initialized_buffer source(n * from_bytes), target(n * to_bytes);
  // An axis holds a size, the stride in the target and the stride in the source. Strides count
  // elements, not bytes, so a stride of 1 fits both types even when their widths differ.
  const copy_axis axes[] = {{n, 1, 1}};
  const loop_nest<2> nest = plan_copy(axes);
  // The count adds bytes read and bytes written: 65536 floats converted to half give 65536 * (4 +
  // 2) = 393216.
  compare_with_copy(state, n * (from_bytes + to_bytes), single_thread,
                    [&] { run_copy(nest, thread_limit(single_thread), target.data(), to_type, source.data(),
                                   from_type); });
}

void transpose(benchmark::State& state, VELTDataType type, size_t n, bool single_thread) {
  const size_t element_size = element_bytes(type);
  initialized_buffer source(n * n * element_size), target(n * n * element_size);
  const auto stride = static_cast<ptrdiff_t>(n);
  // The strides of the two axes are swapped: a step of 1 in the target is a step of a whole row in
  // the source, and the other way round.
  const copy_axis axes[] = {{n, 1, stride}, {n, stride, 1}};
  const loop_nest<2> nest = plan_copy(axes);
  compare_with_copy(state, 2 * n * n * element_size, single_thread,
                    [&] { run_copy(nest, thread_limit(single_thread), target.data(), type, source.data(), type); });
}

// Permutes packed dimensions. `permutation` lists the dimensions of the source in the order of the output, innermost
// first.
void permute(benchmark::State& state, VELTDataType type, const std::vector<size_t>& sizes,
             const std::vector<size_t>& permutation, bool single_thread) {
  // Gets one entry more than `sizes`, and the last is the total number of elements. Sizes {3,
  // 2000, 2000} give 1, 3, 6000 and 12000000.
  std::vector<ptrdiff_t> strides(1, 1);
  for (size_t size : sizes) strides.push_back(strides.back() * static_cast<ptrdiff_t>(size));
  const auto bytes = static_cast<size_t>(strides.back()) * element_bytes(type);
  initialized_buffer source(bytes), target(bytes);
  std::vector<copy_axis> axes;
  ptrdiff_t stride = 1;
  // Walks the output from its innermost dimension, so `stride` is the packed target stride, while
  // strides[k] is that of the same dimension in the source. For sizes {3, 2000, 2000} and
  // permutation {1, 2, 0} the axes are {2000, 1, 3}, {2000, 2000, 6000} and {3, 4000000, 1}. Each
  // dimension must occur exactly once, or the target would not match `bytes`.
  for (size_t k : permutation) {
    axes.push_back({sizes[k], stride, strides[k]});
    stride *= static_cast<ptrdiff_t>(sizes[k]);
  }
  const loop_nest<2> nest = plan_copy(axes);
  compare_with_copy(state, 2 * bytes, single_thread,
                    [&] { run_copy(nest, thread_limit(single_thread), target.data(), type, source.data(), type); });
}

const int registered = [] {
  // The registered lambda copies `f` and `single_thread` because it runs long after this
  // initializer has returned.
  const auto add_benchmark = [](const std::string& name, auto f) {
    for (const bool single_thread : {true, false})
      benchmark::RegisterBenchmark((name + (single_thread ? "/one_thread" : "/threads")).c_str(),
                                   [=](benchmark::State& state) { f(state, single_thread); })
          ->UseManualTime()
          ->MinTime(0.1)
          ->Unit(benchmark::kMicrosecond);
  };
  constexpr VELTDataType pairs[][2] = {
      {data_type_of<float>, data_type_of<half>},     {data_type_of<half>, data_type_of<float>},
      {data_type_of<float>, data_type_of<bf16>},
      {data_type_of<bf16>, data_type_of<float>},     {data_type_of<float>, data_type_of<int8_t>},
      {data_type_of<int8_t>, data_type_of<float>},
      {data_type_of<int32_t>, data_type_of<float>},  {data_type_of<float>, data_type_of<int32_t>},
      {data_type_of<uint8_t>, data_type_of<half>},
      {data_type_of<int8_t>, data_type_of<int16_t>}, {data_type_of<int64_t>, data_type_of<int32_t>},
      {data_type_of<int64_t>, data_type_of<float>}};
  // The inner lambda copies from, to and n, since `pairs` is gone by the time the benchmark runs.
  for (const size_t n : {size_t{1} << 16, size_t{1} << 24})
    for (const auto& [from, to] : pairs)
      add_benchmark(
          "convert/" + std::string(element_name(from)) + "_" + std::string(element_name(to)) + "/" + std::to_string(n),
                    [=](benchmark::State& state, bool single_thread) { convert(state, from, to, n, single_thread); });
  // At 4096 and 8192 the rows lie a power of two apart, so the elements of a column compete for
  // few cache sets; 4099 is nearly as large without that. The largest case, 8192 with int64_t,
  // needs 512 MiB for each of its two buffers.
  for (const VELTDataType type : {data_type_of<int8_t>, data_type_of<half>, data_type_of<float>, data_type_of<int64_t>})
    for (const size_t n : {500, 1000, 4000, 4096, 4099, 8192})
      add_benchmark("transpose/" + std::string(element_name(type)) + "/" + std::to_string(n),
                    [=](benchmark::State& state, bool single_thread) { transpose(state, type, n, single_thread); });
  // Sizes are listed innermost first, so {3, 2000, 2000} has its three channels side by side.
  const struct { const char* name; VELTDataType type; std::vector<size_t> sizes, permutation;
  } permutes[] = {{"pixels_to_planes", data_type_of<float>, {3, 2000, 2000}, {1, 2, 0}},
                  {"planes_to_pixels", data_type_of<float>, {2000, 2000, 3}, {2, 0, 1}},
                  {"pixels_to_planes", data_type_of<uint8_t>, {3, 4000, 2000}, {1, 2, 0}},
                  {"planes_to_pixels", data_type_of<uint8_t>, {4000, 2000, 3}, {2, 0, 1}},
                  {"channels_last_to_first", data_type_of<float>, {64, 56, 56, 64}, {1, 2, 0, 3}},
                  {"attention_heads", data_type_of<half>, {64, 16, 512, 32}, {0, 2, 1, 3}},
                  {"all_reversed", data_type_of<float>, {50, 60, 70, 80}, {3, 2, 1, 0}},
                  {"two_by_two", data_type_of<float>, {2, 2, 4000000}, {1, 0, 2}},
                  {"pairs_of_elements", data_type_of<float>, {2, 3000, 3000}, {0, 2, 1}},
                  {"triples_of_elements", data_type_of<float>, {3, 2000, 2000}, {0, 2, 1}}};
  // `each` is a reference, but [=] copies the struct with its vectors, which therefore outlive
  // `permutes`. The element name keeps apart entries that share a name, such as the two
  // "pixels_to_planes".
  for (const auto& each : permutes)
    add_benchmark("permute/" + std::string(each.name) + "/" + std::string(element_name(each.type)),
                  [=](benchmark::State& state, bool single_thread) {
                    permute(state, each.type, each.sizes, each.permutation, single_thread);
                  });
  return 0;
}();

}  // namespace
}  // namespace velt
