// Operations that are limited by memory bandwidth, compared with Debian's kernel library for deep learning: an
// addition, a copy, and type conversions of 2^24 elements, on one thread and on all.
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"
#include "ops/arithmetic/plan.h"
#include "ops/arithmetic/run_kernel.h"
#include "ops/data_movement/copy_plan.h"

#include <string>

namespace velt::bench {
namespace {

// Times an addition and copies between element types, each planned before the loop so that only
// the execution counts. With VELT_BENCH_DNNL each has a counterpart in the other library that
// works on buffers of the same size and reports the same number of bytes. The initializer of
// `registered` creates them all, first for one thread and then for all threads.
constexpr VELTDataType fp32 = VELTDataTypeFloat32;

void run_add(benchmark::State& state, bool single_thread) {
  const array<float> a(in_memory, -1, 1), b(in_memory, -1, 1), y(in_memory, 0, 0);
  // The output comes first, then the inputs. The plan and the operands are both derived from this
  // array, so they agree on the order.
  const std::array<view, 3> tensors{vector_view(y), vector_view(a), vector_view(b)};
  const nest_plan<3> plan = plan_elementwise<3>(tensors, axis_merge_order::any, {.single_thread = single_thread});
  const arithmetic_kernel& kernel = *get_binary_arithmetic_kernel(fp32, VELTArithmeticAdd);
  for (auto _ : state) run_kernel(kernel, plan, kernel_operands<3>(tensors));
  // Two floats read and one written make 12 bytes per element, so 2^24 elements move 192 MiB per
  // iteration.
  report_throughput(state, in_memory, 12);
}

// Both buffers are arrays of float whatever the types are. At 4 bytes per element they have room
// for each type registered below; int8 fills only the first quarter.
void run_conversion(benchmark::State& state, VELTDataType from_type, VELTDataType to_type, bool single_thread) {
  const array<float> x(in_memory, 0, 0), y(in_memory, 0, 0);
  // A single axis with a stride of 1 on both sides. The nest is planned without knowing the types,
  // so strides count elements, and the same plan fits a conversion from 4 bytes to 1.
  const copy_axis axes[] = {{in_memory, 1, 1}};
  const loop_nest<2> nest = plan_copy(axes);
  for (auto _ : state) run_copy(nest, thread_limit(single_thread), y.data.get(), to_type, x.data.get(), from_type);
  // Bytes read plus bytes written: 4 + 2 = 6 for fp32 to bf16, 4 + 1 = 5 for fp32 to int8.
  report_throughput(state, in_memory, element_bytes(from_type) + element_bytes(to_type));
}

#ifdef VELT_BENCH_DNNL
dnnl::memory::desc vector_desc(dnnl::memory::data_type type) {
  return {{static_cast<dnnl::memory::dim>(in_memory)}, type, dnnl::memory::format_tag::a};
}

void run_dnnl_add(benchmark::State& state, bool single_thread) {
  using namespace dnnl;
  // The OpenMP setting outlasts the benchmark that makes it, so both cases set it; otherwise a run
  // on all threads would inherit the 1 of an earlier run. It comes before the primitive is
  // created, as the library may divide the work for the current number of threads at that point.
  omp_set_num_threads(single_thread ? 1 : omp_get_num_procs());
  const array<float> a(in_memory, -1, 1), b(in_memory, -1, 1), y(in_memory, 0, 0);
  const memory::desc desc = vector_desc(memory::data_type::f32);
#if DNNL_VERSION_MAJOR >= 3
  // Version 3 dropped the separate operation descriptors, and the engine became the first
  // argument.
  const binary::primitive_desc plan(dnnl_engine(), algorithm::binary_add, desc, desc, desc);
#else
  const binary::primitive_desc plan({algorithm::binary_add, desc, desc, desc}, dnnl_engine());
#endif
  const binary primitive(plan);
  for (auto _ : state)
    run_dnnl(primitive, {{DNNL_ARG_SRC_0, {desc, dnnl_engine(), a.data.get()}},
                         {DNNL_ARG_SRC_1, {desc, dnnl_engine(), b.data.get()}},
                         {DNNL_ARG_DST, {desc, dnnl_engine(), y.data.get()}}});
  report_throughput(state, in_memory, 12);
}

void run_dnnl_conversion(benchmark::State& state, dnnl::memory::data_type from_type, dnnl::memory::data_type to_type,
                         bool single_thread) {
  using namespace dnnl;
  omp_set_num_threads(single_thread ? 1 : omp_get_num_procs());
  const array<float> x(in_memory, 0, 0), y(in_memory, 0, 0);
  // These memory objects wrap the arrays without copying them, so the arrays must outlive them.
  memory in(vector_desc(from_type), dnnl_engine(), x.data.get()),
      out(vector_desc(to_type), dnnl_engine(), y.data.get());
  const reorder primitive(in, out);
  for (auto _ : state) run_dnnl(primitive, {{DNNL_ARG_FROM, in}, {DNNL_ARG_TO, out}});
  report_throughput(state, in_memory, memory::data_type_size(from_type) + memory::data_type_size(to_type));
}
#endif

const bool registered = [] {
  for (const bool single_thread : {true, false}) {
    const auto add_benchmark = [&](const std::string& name, auto run) {
      // Wall time, because the default is the CPU time of the calling thread, which leaves out the
      // work of other threads and would make the threaded variants look too fast.
      benchmark::RegisterBenchmark((name + (single_thread ? "/one_thread" : "/threads")).c_str(), run)->UseRealTime();
    };
    const auto add_conversion = [&](const char* name, VELTDataType from_type, VELTDataType to_type,
                                    [[maybe_unused]] auto dnnl_from_type, [[maybe_unused]] auto dnnl_to_type) {
      // Captures by value, since the benchmarks run long after this initializer has returned and
      // its loop variable is gone.
      add_benchmark(std::string(name) + "/velt",
                    [=](benchmark::State& state) { run_conversion(state, from_type, to_type, single_thread); });
#ifdef VELT_BENCH_DNNL
      add_benchmark(std::string(name) + "/dnnl", [=](benchmark::State& state) {
        run_dnnl_conversion(state, dnnl_from_type, dnnl_to_type, single_thread);
      });
#endif
    };
    add_benchmark("add/velt", [=](benchmark::State& state) { run_add(state, single_thread); });
#ifdef VELT_BENCH_DNNL
    add_benchmark("add/dnnl", [=](benchmark::State& state) { run_dnnl_add(state, single_thread); });
    using type = dnnl::memory::data_type;
#else
    // Stands in for the type names of the other library, so that the calls below compile without
    // it. The values are passed on but not used then.
    enum class type { f32, bf16, s8 };
#endif
    add_conversion("copy", fp32, fp32, type::f32, type::f32);
    add_conversion("fp32_to_bf16", fp32, VELTDataTypeBFloat16, type::f32, type::bf16);
    add_conversion("bf16_to_fp32", VELTDataTypeBFloat16, fp32, type::bf16, type::f32);
    add_conversion("fp32_to_int8", fp32, VELTDataTypeInt8, type::f32, type::s8);
    add_conversion("int8_to_fp32", VELTDataTypeInt8, fp32, type::s8, type::f32);
  }
  return true;
}();

}  // namespace
}  // namespace velt::bench
