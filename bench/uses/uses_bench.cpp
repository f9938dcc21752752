// Measures all uses and prints them, the worst ratio first.
//
//   bench_uses [text]        only those whose name has the text
//
//   us        the library on one thread, in fp32 and with known sizes
//   / loop    that time over the plain loop's, or over what the name sets beside it
//   / copy    the same over a copy of as many bytes
//   fp16 ...  the time of another way over the first: half precision, an open first size, all threads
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

std::deque<use>& all_uses() {
  static std::deque<use> all;
  return all;
}

std::vector<std::unique_ptr<float, void (*)(void*)>>& memory() {
  static std::vector<std::unique_ptr<float, void (*)(void*)>> all;
  return all;
}

// --- Models ---------------------------------------------------------------------------------------------------------

struct argument {
  std::string name;
  size_t bits;
  std::vector<uint64_t> sizes;
  size_t count() const {
    size_t n = 1;
    for (const uint64_t size : sizes) n *= size;
    return n;
  }
  size_t bytes() const { return count() * bits / 8; }
};

std::vector<argument> read_arguments(const std::string& text) {
  static const std::regex one(R"((\w+): [a-z]+(\d+)\[([\d, ]+)\])"), number(R"(\d+)");
  std::vector<argument> found;
  for (std::sregex_iterator at(text.begin(), text.end(), one), end; at != end; ++at) {
    argument& made = found.emplace_back(argument{(*at)[1], std::stoull((*at)[2]), {}});
    const std::string sizes = (*at)[3];
    for (std::sregex_iterator size(sizes.begin(), sizes.end(), number); size != end; ++size)
      made.sizes.push_back(std::stoull(size->str()));
  }
  std::ranges::sort(found, {}, &argument::name);
  return found;
}

// A compiled operation with its arguments.
class running_model {
 public:
  running_model(std::string arguments, std::string operation, bool is_small, way how) {
    if (how.half)
      for (std::string* text : {&arguments, &operation}) *text = std::regex_replace(*text, std::regex("fp32"), "fp16");
    arguments_ = read_arguments(arguments);
    static const std::regex first_size(R"((: \w+\[)\d+([^\]]*\](?!\{)))");      // not of constants
    if (how.open)
      for (std::string* text : {&arguments, &operation}) *text = std::regex_replace(*text, first_size, "$1?$2");
    const std::string result = operation.find(" = ") != std::string::npos ? "" : "y = ";
    const std::string text =
        "qef 1\nfunction main(" + arguments + ") opset tza18 {\n  " + result + operation + "\n  return y\n}\n";
    const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
    VELTGraphCompileOptionsSetTargetSingleThread(options, !how.all_threads);
    VELTGraphCompileOptionsSetOptimizationPreference(options, is_small);
    VELTGraphCompileOptionsSetMessageLogCallback(options, [](uint32_t, const char*, const char*, void*) {}, nullptr);
    const auto parser = QEF::ParserOptions::Make();
    const auto context = QEF::QEFContext::Make();
    RegisterOpsets(*context);
    const auto program = QEF::Text::ParseProgram(context, *parser, text);
    if (program) graph_ = GraphCompile(*program, "main", options);
    else if (!how.open) std::fprintf(stderr, "%s\n", parser->GetError().c_str());
    VELTGraphCompileOptionsDestroy(options);
    if (!graph_.data) return;
    context_ = VELTGraphContextMake(graph_);
    VELTGraphContextSetArgumentType(context_, VELTGraphArgumentTypeTensor);
    bind();
  }
  ~running_model() {
    if (context_.data) VELTGraphContextDestroy_v2(context_);
    std::free(const_cast<void*>(graph_.data));
  }
  running_model(const running_model&) = delete;

  bool run() { return VELTGraphContextExecute_v2(context_, "main", bound_.size(), bound_.data(), 0, nullptr) == 0; }
  bool works() { return context_.data && run(); }
  size_t result_bytes() const { return tensors_.empty() ? 0 : tensors_[0].data_size_in_bytes; }

 private:
  void bind() {
    tensors_.resize(1 + arguments_.size());
    for (size_t i = 0; i < tensors_.size(); ++i) {
      VELTTensor& tensor = tensors_[i];
      VELTGraphContextGetTensor(context_, "main", i == 0 ? "y" : arguments_[i - 1].name.c_str(), false, &tensor);
      bound_.push_back({&tensor, sizeof tensor});
    }
    for (size_t i = 0; i < arguments_.size(); ++i) {
      VELTTensor& tensor = tensors_[i + 1];
      int64_t stride = 1;
      for (size_t k = arguments_[i].sizes.size(); k-- > 0; stride *= tensor.size[k])
        tensor.size[k] = static_cast<int64_t>(arguments_[i].sizes[k]), tensor.stride[k] = stride;
      if (arguments_[i].bits == 16) tensor.data = halves(arguments_[i].count());
      else tensor.data = numbers(arguments_[i].count());
      tensor.data_size_in_bytes = arguments_[i].bytes();
    }
    // Memory of our own for the result, once its size is known.
    if (!run()) return;
    const size_t bytes = result_bytes();
    tensors_[0].data = numbers(bytes / sizeof(float) + 1);
    tensors_[0].data_size_in_bytes = bytes;
  }

  std::vector<argument> arguments_;
  velt_graph_t graph_{};
  velt_graph_context_t context_{};
  std::vector<VELTTensor> tensors_;              // the result, then the inputs
  std::vector<velt_graph_argument_t> bound_;
};

// --- Measuring ------------------------------------------------------------------------------------------------------

double seconds(const work& some, size_t times) {
  const auto start = std::chrono::steady_clock::now();
  for (size_t i = 0; i < times; ++i) some();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() / static_cast<double>(times);
}

// The least times of all, which take turns so that they have the same luck. Short ones run several times in a row.
std::vector<double> least_seconds(const std::vector<work>& all) {
  constexpr double long_enough = 20e-6, budget = 0.03, patience = 2;
  std::vector<double> least(all.size());
  std::vector<size_t> times(all.size(), 1);
  for (size_t i = 0; i < all.size(); ++i) {
    if (!all[i]) continue;
    all[i]();
    least[i] = seconds(all[i], 1);
    times[i] = 1 + static_cast<size_t>(long_enough / least[i]);
  }
  const double round = [&] {
    double sum = 0;
    for (size_t i = 0; i < all.size(); ++i) sum += least[i] * static_cast<double>(times[i]);
    return sum;
  }();
  const size_t least_rounds = round < patience ? 5 : 1;
  const auto rounds =
      std::clamp<size_t>(static_cast<size_t>(budget * static_cast<double>(all.size()) / round), least_rounds, 500);
  for (size_t r = 0; r < rounds; ++r)
    for (size_t i = 0; i < all.size(); ++i)
      if (all[i]) least[i] = std::min(least[i], seconds(all[i], times[i]));
  return least;
}

struct row { std::string name; double time, instead, copy, half, open, all_threads; };

row measure(const use& named) {
  const comparison one = named.prepare();
  const work plain = one.library({});
  if (!plain) return {named.name, 0, 1, 1, 0, 0, 0};                            // a message has told why
  const size_t half = one.bytes / 2;
  const work copy = [to = reinterpret_cast<char*>(numbers(half / sizeof(float) + 1)),
                     from = reinterpret_cast<char*>(numbers(half / sizeof(float) + 1)), half] {
    std::memcpy(to, from, half);
    asm volatile("" : : "r"(to) : "memory");
  };
  const std::vector<double> least =
      least_seconds({plain, one.instead ? one.instead : copy, copy, one.library({.half = true}),
                     one.library({.open = true}), one.library({.all_threads = true})});
  memory().clear();
  return {named.name, least[0], least[1], least[2], least[3], least[4], least[5]};
}

void print(const row& r) {
  std::printf("%-66s %9.1f %7.2f %7.1f", r.name.c_str(), r.time * 1e6, r.time / r.instead, r.time / r.copy);
  for (const double other : {r.half, r.open, r.all_threads})
    other > 0 ? std::printf(" %7.2f", other / r.time) : std::printf("       -");
  std::puts("");
}

}  // namespace

float* numbers(size_t n) {
  static std::mt19937 random(1);
  float* const made = static_cast<float*>(std::aligned_alloc(64, (n * sizeof(float) + 127) / 64 * 64));
  memory().emplace_back(made, std::free);
  for (size_t i = 0; i < n; ++i) made[i] = static_cast<float>(random()) * 0x1p-31f - 1;
  return made;
}

_Float16* halves(size_t n) {
  float* const made = numbers(n);
  auto* const rounded = reinterpret_cast<_Float16*>(made);
  std::transform(made, made + n, rounded, [](float x) { return _Float16(x); });
  return rounded;
}

use graph(std::string name, std::string arguments, std::string operation, loop instead, bool is_small) {
  return {std::move(name), [=]() -> comparison {
            const auto compile = [=](way how) -> work {
              const auto model = std::make_shared<running_model>(arguments, operation, is_small, how);
              return model->works() ? work([model] { model->run(); }) : work();
            };
            const size_t result = running_model(arguments, operation, is_small, {}).result_bytes();
            size_t bytes = result;
            std::vector<const float*> x;
            for (const argument& a : read_arguments(arguments))
              bytes += a.bytes(), x.push_back(numbers(a.count()));
            if (!instead) return {compile, {}, bytes};
            const auto plain = [instead, x, y = numbers(result / sizeof(float) + 1)] {
              instead(y, x.data());
              asm volatile("" : : "r"(y) : "memory");
            };
            return {compile, plain, bytes};
          }};
}

use layer(std::string name, std::function<calls()> prepare) {
  return {std::move(name), [=]() -> comparison {
            const calls all = prepare();
            return {[make = all.make](way how) { return how.half || how.open ? work() : make(how.all_threads ? 0 : 1); },
                    all.instead, all.bytes};
          }};
}

VELTNDArrayDescriptor tensor(VELTDataLayout layout, const std::vector<size_t>& sizes, void* data, VELTDataType type) {
  VELTNDArrayDescriptor made{};
  made.layout = layout, made.data = data, made.data_type = type;
  std::ranges::copy(sizes, made.size);
  return made;
}

use beside(use one, const std::string& what, use other, size_t times) {
  return {one.name + ", beside " + what, [=]() -> comparison {
            const comparison asked = one.prepare();
            const work run = other.prepare().library({});
            if (!run) return {[](way) { return work(); }, {}, 0};
            return {asked.library, [=] { for (size_t i = 0; i < times; ++i) run(); }, asked.bytes};
          }};
}

uses::uses(std::initializer_list<use> some) { all_uses().insert(all_uses().end(), some); }

}  // namespace velt::bench

int main(int count, char** words) {
  using namespace velt::bench;
  std::vector<row> rows;
  for (const use& one : all_uses())
    if (count < 2 || one.name.find(words[1]) != std::string::npos) rows.push_back(measure(one));
  std::ranges::sort(rows, std::greater{}, [](const row& r) { return r.time / r.instead; });
  std::printf("%-66s %9s %7s %7s %7s %7s %7s\n", "one thread", "us", "/ loop", "/ copy", "fp16", "open", "threads");
  std::ranges::for_each(rows, print);
}
