// Measures all use cases and prints them as a table, the largest ratio to the baseline first.
//
//   bench_uses [text]        measures only use cases whose names contain the text
//
//   us        microseconds of the library on one thread, in fp32 and with static shapes
//   / loop    ratio of that time to the time of the naive loop, or of the baseline in the name
//   / copy    ratio of that time to the time of a copy of the same number of bytes
//   fp16 ...  ratio of the time in another mode to that time: fp16, a dynamic first dimension, all threads
#include "bench/uses/uses.h"

#include <velt/qef/text.h>
#include <velt/velt.hpp>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <optional>
#include <random>
#include <regex>
#include <vector>

namespace velt::bench {
namespace {

// Lists in other source files register their cases during static initialization, whose order
// between files is unspecified. A static object inside the function is created by the first call,
// so it exists whichever file comes first.
std::deque<use_case>& registered_cases() {
  static std::deque<use_case> cases;
  return cases;
}

// Owns all arrays of random_floats and random_halves. measure_case clears it after measuring, so a
// task must not run after that.
std::vector<std::unique_ptr<float, void (*)(void*)>>& allocations() {
  static std::vector<std::unique_ptr<float, void (*)(void*)>> blocks;
  return blocks;
}

// --- Models ---------------------------------------------------------------------------------------------------------

struct argument {
  std::string name;
  size_t element_bits;
  std::vector<uint64_t> shape;
  // An empty shape counts as one element, since the product starts at 1.
  size_t count() const {
    size_t n = 1;
    for (const uint64_t size : shape) n *= size;
    return n;
  }
  size_t bytes() const { return count() * element_bits / 8; }
};

// Turns "x: fp32[100, 1, 64], h: fp32[1, 64]" into h with 32 bits and the shape {1, 64}, then x
// with {100, 1, 64}. Sizes must be digits: an argument with a "?" doesn't match and would be
// skipped.
std::vector<argument> parse_arguments(const std::string& text) {
  static const std::regex argument_pattern(R"((\w+): [a-z]+(\d+)\[([\d, ]+)\])"), size_pattern(R"(\d+)");
  std::vector<argument> arguments;
  for (std::sregex_iterator match(text.begin(), text.end(), argument_pattern), end; match != end; ++match) {
    argument& result = arguments.emplace_back(argument{(*match)[1], std::stoull((*match)[2]), {}});
    // The iterators below refer to this string, so it needs a name and must outlive them.
    const std::string sizes = (*match)[3];
    for (std::sregex_iterator size(sizes.begin(), sizes.end(), size_pattern); size != end; ++size)
      result.shape.push_back(std::stoull(size->str()));
  }
  // This order defines the indices of x in the naive loops: the first name in the alphabet is
  // x[0].
  std::ranges::sort(arguments, {}, &argument::name);
  return arguments;
}

// A compiled operation with its arguments.
class compiled_model {
 public:
  compiled_model(std::string arguments, std::string operation, bool is_small, run_mode mode) {
    if (mode.is_fp16)
      for (std::string* text : {&arguments, &operation}) *text = std::regex_replace(*text, std::regex("fp32"), "fp16");
    // The arguments are parsed after the change to fp16, so that element_bits is right, but before
    // sizes become "?", because bind_arguments needs the real sizes in the dynamic mode too.
    arguments_ = parse_arguments(arguments);
    // Changes "x: fp32[4096, 3]" to "x: fp32[?, 3]". A constant such as "y: fp32[3, 3]{0.5}" keeps
    // its size because a brace follows the bracket.
    static const std::regex first_size(R"((: \w+\[)\d+([^\]]*\](?!\{)))");      // not of constants
    if (mode.has_dynamic_size)
      for (std::string* text : {&arguments, &operation}) *text = std::regex_replace(*text, first_size, "$1?$2");
    // The function returns y, so an operation without named results gets "y = " in front, and one
    // with several results must name one of them y.
    const std::string result_name = operation.find(" = ") != std::string::npos ? "" : "y = ";
    const std::string text =
        "qef 1\nfunction main(" + arguments + ") opset tza18 {\n  " + result_name + operation + "\n  return y\n}\n";
    const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
    VELTGraphCompileOptionsSetTargetSingleThread(options, !mode.uses_all_threads);
    VELTGraphCompileOptionsSetOptimizationPreference(options, is_small);
    VELTGraphCompileOptionsSetMessageLogCallback(options, [](uint32_t, const char*, const char*, void*) {}, nullptr);
    const auto parser_options = QEF::ParserOptions::Make();
    const auto context = QEF::QEFContext::Make();
    RegisterOpsets(*context);
    const auto program = QEF::Text::ParseProgram(context, *parser_options, text);
    // A parser error is printed except in the dynamic mode, where a failure just means that the
    // mode has no result in the table.
    if (program) graph_ = GraphCompile(*program, "main", options);
    else if (!mode.has_dynamic_size) std::fprintf(stderr, "%s\n", parser_options->GetError().c_str());
    VELTGraphCompileOptionsDestroy(options);
    // Without a graph, context_ stays null and tensors_ empty. can_run then returns false and
    // result_bytes returns 0, and the destructor has nothing to release.
    if (!graph_.data) return;
    context_ = VELTGraphContextMake(graph_);
    VELTGraphContextSetArgumentType(context_, VELTGraphArgumentTypeTensor);
    bind_arguments();
  }
  ~compiled_model() {
    if (context_.data) VELTGraphContextDestroy_v2(context_);
    std::free(const_cast<void*>(graph_.data));
  }
  // A copy would release the graph and the context twice, and its bindings would point into the
  // tensors of the original.
  compiled_model(const compiled_model&) = delete;

  bool run() {
    return VELTGraphContextExecute_v2(context_, "main", bindings_.size(), bindings_.data(), 0, nullptr) == 0;
  }
  // Besides checking for a context, this executes the model once, so a graph that compiles but
  // fails to run counts as unsupported as well.
  bool can_run() { return context_.data && run(); }
  size_t result_bytes() const { return tensors_.empty() ? 0 : tensors_[0].data_size_in_bytes; }

 private:
  void bind_arguments() {
    // The vector gets its final size first, because bindings_ stores the addresses of its
    // elements. Growing it later would leave them dangling.
    tensors_.resize(1 + arguments_.size());
    for (size_t i = 0; i < tensors_.size(); ++i) {
      VELTTensor& tensor = tensors_[i];
      VELTGraphContextGetTensor(context_, "main", i == 0 ? "y" : arguments_[i - 1].name.c_str(), false, &tensor);
      bindings_.push_back({&tensor, sizeof tensor});
    }
    for (size_t i = 0; i < arguments_.size(); ++i) {
      VELTTensor& tensor = tensors_[i + 1];
      int64_t stride = 1;
      // Strides count elements and grow from the last dimension to the first: the shape {8, 1024,
      // 64} gets the strides 65536, 64 and 1.
      for (size_t k = arguments_[i].shape.size(); k-- > 0; stride *= tensor.size[k])
        tensor.size[k] = static_cast<int64_t>(arguments_[i].shape[k]), tensor.stride[k] = stride;
      if (arguments_[i].element_bits == 16) tensor.data = random_halves(arguments_[i].count());
      else tensor.data = random_floats(arguments_[i].count());
      tensor.data_size_in_bytes = arguments_[i].bytes();
    }
    // The result gets its own memory when its size is known.
    if (!run()) return;
    const size_t bytes = result_bytes();
    // Division rounds down, so one more float covers the rest: 10 bytes of fp16 results get 3
    // floats, which are 12 bytes.
    tensors_[0].data = random_floats(bytes / sizeof(float) + 1);
    tensors_[0].data_size_in_bytes = bytes;
  }

  std::vector<argument> arguments_;
  velt_graph_t graph_{};
  velt_graph_context_t context_{};
  std::vector<VELTTensor> tensors_;              // the result, then the inputs
  std::vector<velt_graph_argument_t> bindings_;
};

// --- Measuring ------------------------------------------------------------------------------------------------------

double measure_seconds(const task& run, size_t repetitions) {
  const auto start = std::chrono::steady_clock::now();
  for (size_t i = 0; i < repetitions; ++i) run();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() /
         static_cast<double>(repetitions);
}

// Returns the minimum time of each task in seconds. The tasks are measured in turns, so that changes of the clock rate
// affect all of them. Short tasks are repeated in each measurement.
std::vector<double> measure_min_seconds(const std::vector<task>& tasks) {
  constexpr double min_duration = 20e-6, seconds_per_task = 0.03, max_round_seconds = 2;
  std::vector<double> min_seconds(tasks.size());
  std::vector<size_t> repetitions(tasks.size(), 1);
  for (size_t i = 0; i < tasks.size(); ++i) {
    if (!tasks[i]) continue;
    // The first execution isn't timed, so one-time costs such as cold caches don't enter the
    // estimate.
    tasks[i]();
    min_seconds[i] = measure_seconds(tasks[i], 1);
    // Repeats short tasks until a measurement takes about 20 microseconds, well above the cost of
    // reading the clock. A task of 3 microseconds runs 1 + 6 = 7 times, one of 50 microseconds
    // once.
    repetitions[i] = 1 + static_cast<size_t>(min_duration / min_seconds[i]);
  }
  const double round_seconds = [&] {
    double sum = 0;
    for (size_t i = 0; i < tasks.size(); ++i) sum += min_seconds[i] * static_cast<double>(repetitions[i]);
    return sum;
  }();
  // Each task gets about 0.03 seconds. With 6 tasks, a round of 0.025 seconds gives 0.18 / 0.025,
  // so 7 rounds. A round of 0.1 seconds would give 1 and is raised to 5, while one of 3 seconds
  // runs just once.
  const size_t min_rounds = round_seconds < max_round_seconds ? 5 : 1;
  const auto rounds = std::clamp<size_t>(
      static_cast<size_t>(seconds_per_task * static_cast<double>(tasks.size()) / round_seconds), min_rounds, 500);
  for (size_t r = 0; r < rounds; ++r)
    for (size_t i = 0; i < tasks.size(); ++i)
      if (tasks[i]) min_seconds[i] = std::min(min_seconds[i], measure_seconds(tasks[i], repetitions[i]));
  return min_seconds;
}

struct table_row { std::string name; double time, baseline, copy, fp16, dynamic, all_threads; };

table_row measure_case(const use_case& tested) {
  const comparison measured = tested.prepare();
  const task library = measured.library({});
  // A time of 0 with baselines of 1 gives ratios of 0 without dividing by zero, so the row is
  // sorted to the end.
  if (!library) return {tested.name, 0, 1, 1, 0, 0, 0};                         // an error was logged before
  // `bytes` counts reads and writes together, and a copy of half as many bytes reads one half and
  // writes the other.
  const size_t copy_size = measured.bytes / 2;
  const task copy = [out = reinterpret_cast<char*>(random_floats(copy_size / sizeof(float) + 1)),
                     in = reinterpret_cast<char*>(random_floats(copy_size / sizeof(float) + 1)), copy_size] {
    std::memcpy(out, in, copy_size);
    // Tells the compiler that the memory behind `out` may be read here, so it can't remove the
    // copy as unused.
    asm volatile("" : : "r"(out) : "memory");
  };
  // The order of the tasks must match the indices into `seconds` below. Without a baseline the
  // copy takes its place, and both ratio columns show nearly the same value.
  const std::vector<double> seconds = measure_min_seconds(
      {library, measured.baseline ? measured.baseline : copy, copy, measured.library({.is_fp16 = true}),
       measured.library({.has_dynamic_size = true}), measured.library({.uses_all_threads = true})});
  allocations().clear();
  return {tested.name, seconds[0], seconds[1], seconds[2], seconds[3], seconds[4], seconds[5]};
}

void print_row(const table_row& r) {
  std::printf("%-66s %9.1f %7.2f %7.1f", r.name.c_str(), r.time * 1e6, r.time / r.baseline, r.time / r.copy);
  // Ratios above 1 mean that the mode is slower than one thread with fp32 and static shapes.
  for (const double mode_time : {r.fp16, r.dynamic, r.all_threads})
    mode_time > 0 ? std::printf(" %7.2f", mode_time / r.time) : std::printf("       -");
  std::puts("");
}

}  // namespace

float* random_floats(size_t n) {
  static std::mt19937 random(1);
  // aligned_alloc needs a multiple of the alignment. The rounding also leaves at least 64 spare
  // bytes: 16 floats take 64 bytes and get 128.
  float* const data = static_cast<float*>(std::aligned_alloc(64, (n * sizeof(float) + 127) / 64 * 64));
  allocations().emplace_back(data, std::free);
  // The generator returns 0 to 2^32 - 1, which the factor maps to 0 to 2 before 1 is subtracted.
  // Its fixed seed gives the same numbers in each run of the program.
  for (size_t i = 0; i < n; ++i) data[i] = static_cast<float>(random()) * 0x1p-31f - 1;
  return data;
}

_Float16* random_halves(size_t n) {
  float* const floats = random_floats(n);
  auto* const halves = reinterpret_cast<_Float16*>(floats);
  // Converts in place from front to back. Half i ends at byte 2i + 2, so it never reaches a float
  // that hasn't been read yet. The array keeps the size of n floats.
  std::transform(floats, floats + n, halves, [](float x) { return _Float16(x); });
  return halves;
}

use_case graph_case(std::string name, std::string arguments, std::string operation, reference_loop baseline,
                    bool is_small) {
  return {std::move(name), [=]() -> comparison {
            const auto make_task = [=](run_mode mode) -> task {
              // Each mode compiles a model of its own. The shared pointer makes the task copyable,
              // as std::function requires, although the model isn't.
              const auto model = std::make_shared<compiled_model>(arguments, operation, is_small, mode);
              return model->can_run() ? task([model] { model->run(); }) : task();
            };
            // This model is compiled just to learn the size of the result, and is destroyed at
            // once.
            const size_t result_size = compiled_model(arguments, operation, is_small, {}).result_bytes();
            size_t bytes = result_size;
            std::vector<const float*> x;
            // Constants in the operation aren't counted. For gelu of 512 x 3072, input and result
            // have 6291456 bytes each, so `bytes` is 12582912.
            for (const argument& a : parse_arguments(arguments))
              bytes += a.bytes(), x.push_back(random_floats(a.count()));
            if (!baseline) return {make_task, {}, bytes};
            const auto run_baseline = [baseline, x, y = random_floats(result_size / sizeof(float) + 1)] {
              baseline(y, x.data());
              asm volatile("" : : "r"(y) : "memory");
            };
            return {make_task, run_baseline, bytes};
          }};
}

use_case layer_case(std::string name, std::function<layer_calls()> prepare) {
  return {std::move(name), [=]() -> comparison {
            const layer_calls calls = prepare();
            return {[make = calls.make](run_mode mode) {
                      // Classic layers have no variants for fp16 or dynamic sizes here, so an
                      // empty task marks these modes as unsupported.
                      return mode.is_fp16 || mode.has_dynamic_size ? task() : make(mode.uses_all_threads ? 0 : 1);
                    },
                    calls.baseline, calls.bytes};
          }};
}

VELTNDArrayDescriptor tensor(VELTDataLayout layout, const std::vector<size_t>& sizes, void* data, VELTDataType type) {
  VELTNDArrayDescriptor descriptor{};
  descriptor.layout = layout, descriptor.data = data, descriptor.data_type = type;
  // Sizes that aren't given stay 0. There must be no more of them than descriptor.size can hold,
  // since the copy doesn't check this.
  std::ranges::copy(sizes, descriptor.size);
  return descriptor;
}

use_case relative_to(use_case tested, const std::string& baseline_name, use_case baseline, size_t repetitions) {
  return {tested.name + ", beside " + baseline_name, [=]() -> comparison {
            const comparison measured = tested.prepare();
            // The other use case always runs in the default mode, even when the tested one is
            // measured in another. If it can't run, the whole comparison counts as unsupported.
            const task run_baseline = baseline.prepare().library({});
            if (!run_baseline) return {[](run_mode) { return task(); }, {}, 0};
            return {measured.library, [=] { for (size_t i = 0; i < repetitions; ++i) run_baseline(); }, measured.bytes};
          }};
}

use_case_list::use_case_list(std::initializer_list<use_case> cases) {
  registered_cases().insert(registered_cases().end(), cases);
}

}  // namespace velt::bench

int main(int count, char** arguments) {
  using namespace velt::bench;
  std::vector<table_row> rows;
  for (const use_case& tested : registered_cases())
    if (count < 2 || tested.name.find(arguments[1]) != std::string::npos) rows.push_back(measure_case(tested));
  // Sorts by falling ratio to the baseline, so cases that failed, with a ratio of 0, come last.
  std::ranges::sort(rows, std::greater{}, [](const table_row& r) { return r.time / r.baseline; });
  std::printf("%-66s %9s %7s %7s %7s %7s %7s\n", "one thread", "us", "/ loop", "/ copy", "fp16", "open", "threads");
  std::ranges::for_each(rows, print_row);
}
