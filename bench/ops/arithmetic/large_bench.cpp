// What only moves much memory, beside Debian's kernel library for deep learning: a sum, a copy and conversions of 2^24
// elements, on one thread and on all.
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"
#include "ops/arithmetic/plan.h"
#include "ops/arithmetic/run_kernel.h"
#include "ops/data_movement/copy_plan.h"

#include <string>

namespace velt::bench {
namespace {

constexpr VELTDataType fp32 = VELTDataTypeFloat32;

void add(benchmark::State& state, bool single_thread) {
  const array<float> a(in_memory, -1, 1), b(in_memory, -1, 1), y(in_memory, 0, 0);
  const std::array<view, 3> tensors{row_of(y), row_of(a), row_of(b)};
  const nest_plan<3> plan = plan_elementwise<3>(tensors, run_rule::longest, false, single_thread);
  const arithmetic_kernel& kernel = *get_binary_arithmetic_kernel(fp32, VELTArithmeticAdd);
  for (auto _ : state) run_kernel(kernel, plan, kernel_operands<3>(tensors));
  count(state, in_memory, 12);
}

void convert(benchmark::State& state, VELTDataType from, VELTDataType to, bool single_thread) {
  const array<float> x(in_memory, 0, 0), y(in_memory, 0, 0);
  const axis axes[] = {{in_memory, 1, 1}};
  const loop_nest<2> nest = plan_copy(axes);
  for (auto _ : state) run_copy(nest, single_thread, y.data.get(), to, x.data.get(), from);
  count(state, in_memory, element_bytes(from) + element_bytes(to));
}

#ifdef VELT_BENCH_DNNL
dnnl::memory::desc elements(dnnl::memory::data_type type) {
  return {{static_cast<dnnl::memory::dim>(in_memory)}, type, dnnl::memory::format_tag::a};
}

void dnnl_add(benchmark::State& state, bool single_thread) {
  using namespace dnnl;
  omp_set_num_threads(single_thread ? 1 : omp_get_num_procs());
  const array<float> a(in_memory, -1, 1), b(in_memory, -1, 1), y(in_memory, 0, 0);
  const memory::desc type = elements(memory::data_type::f32);
#if DNNL_VERSION_MAJOR >= 3
  const binary::primitive_desc plan(dnnl_engine(), algorithm::binary_add, type, type, type);
#else
  const binary::primitive_desc plan({algorithm::binary_add, type, type, type}, dnnl_engine());
#endif
  const binary work(plan);
  for (auto _ : state)
    run_dnnl(work, {{DNNL_ARG_SRC_0, {type, dnnl_engine(), a.data.get()}},
                    {DNNL_ARG_SRC_1, {type, dnnl_engine(), b.data.get()}},
                    {DNNL_ARG_DST, {type, dnnl_engine(), y.data.get()}}});
  count(state, in_memory, 12);
}

void dnnl_convert(benchmark::State& state, dnnl::memory::data_type from, dnnl::memory::data_type to,
                  bool single_thread) {
  using namespace dnnl;
  omp_set_num_threads(single_thread ? 1 : omp_get_num_procs());
  const array<float> x(in_memory, 0, 0), y(in_memory, 0, 0);
  memory in(elements(from), dnnl_engine(), x.data.get()), out(elements(to), dnnl_engine(), y.data.get());
  const reorder work(in, out);
  for (auto _ : state) run_dnnl(work, {{DNNL_ARG_FROM, in}, {DNNL_ARG_TO, out}});
  count(state, in_memory, memory::data_type_size(from) + memory::data_type_size(to));
}
#endif

const bool registered = [] {
  for (const bool single : {true, false}) {
    const auto add_case = [&](const std::string& name, auto run) {
      benchmark::RegisterBenchmark((name + (single ? "/one_thread" : "/threads")).c_str(), run)->UseRealTime();
    };
    const auto add_pair = [&](const char* name, VELTDataType from, VELTDataType to, [[maybe_unused]] auto dnnl_from,
                              [[maybe_unused]] auto dnnl_to) {
      add_case(std::string(name) + "/velt", [=](benchmark::State& state) { convert(state, from, to, single); });
#ifdef VELT_BENCH_DNNL
      add_case(std::string(name) + "/dnnl",
               [=](benchmark::State& state) { dnnl_convert(state, dnnl_from, dnnl_to, single); });
#endif
    };
    add_case("add/velt", [=](benchmark::State& state) { add(state, single); });
#ifdef VELT_BENCH_DNNL
    add_case("add/dnnl", [=](benchmark::State& state) { dnnl_add(state, single); });
    using type = dnnl::memory::data_type;
#else
    enum class type { f32, bf16, s8 };
#endif
    add_pair("copy", fp32, fp32, type::f32, type::f32);
    add_pair("fp32_to_bf16", fp32, VELTDataTypeBFloat16, type::f32, type::bf16);
    add_pair("bf16_to_fp32", VELTDataTypeBFloat16, fp32, type::bf16, type::f32);
    add_pair("fp32_to_int8", fp32, VELTDataTypeInt8, type::f32, type::s8);
    add_pair("int8_to_fp32", VELTDataTypeInt8, fp32, type::s8, type::f32);
  }
  return true;
}();

}  // namespace
}  // namespace velt::bench
