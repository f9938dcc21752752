// The speed of the model parser in bytes of text per second, for models with many operations or many constants.
#include <velt/qef/text.h>

#include <benchmark/benchmark.h>

#include <random>

namespace QEF {
namespace {

// Returns a chain of operations of several kinds, each of which uses recent results as networks do.
std::string make_operations(int64_t count) {
  // The fixed seed gives the same text in every run, so results can be compared.
  std::mt19937 random(1);
  std::string text = "qef 1\n\nfunction main(h0: fp32[16, 64]) opset tza18 {\n";
  const auto recent = [&](int64_t i) {
    // The modulus is at most i, so the index stays between 0 and i - 1. For i = 1 only h0 is
    // possible; for i = 60 the range is h10 to h59.
    return "h" + std::to_string(i - 1 - static_cast<int64_t>(random() % std::min<int64_t>(i, 50)));
  };
  for (int64_t i = 1; i <= count; ++i) {
    // Every fifth result, the one from `relu`, is written without a type, so the text covers both
    // forms of declaration.
    text += "    h" + std::to_string(i) + (i % 5 == 1 ? "" : ": fp32[16, 64]");
    switch (i % 5) {
      case 0: text += " = add(x: " + recent(i) + ", y: " + recent(i) + ")\n"; break;
      case 1: text += " = relu(x: " + recent(i) + ")\n"; break;
      case 2: text += " = mul(x: " + recent(i) + ", y: 0.5)\n"; break;
      case 3: text += " = clip(x: " + recent(i) + ", alpha: 0.0, beta: 6.0)\n"; break;
      case 4: text += " = transpose(x: " + recent(i) + ", perm: [0, 1])\n"; break;
    }
  }
  return text + "    return h" + std::to_string(count) + "\n}\n";
}

// The list starts with 0 and gets count - 1 random numbers from -0.5 to 0.5, so it matches the
// declared size. `std::to_string` writes six decimals for each.
std::string make_numbers(int64_t count) {
  std::mt19937 random(1);
  std::string text = "qef 1 function main() opset tza18 { const w = fp32[" + std::to_string(count) + "]{0";
  for (int64_t i = 1; i < count; ++i) text += ", " + std::to_string(static_cast<float>(random()) * 0x1p-32f - 0.5f);
  return text + "} return w }";
}

// The text, the context and the options are made before the loop, so only parsing is timed. The
// context is reused across iterations, and the cost of making one is measured separately by
// `context`. A parse error ends the benchmark with the parser's message.
void measure_parsing(benchmark::State& state, const std::string& text) {
  const auto context = QEFContext::Make();
  const auto options = ParserOptions::Make();
  for (auto _ : state)
    if (!Text::ParseProgram(context, *options, text)) return state.SkipWithError(options->GetError().c_str());
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(text.size()));
}

void operations(benchmark::State& state) { measure_parsing(state, make_operations(state.range(0))); }
BENCHMARK(operations)->Arg(1000)->Arg(10000)->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond);

void numbers(benchmark::State& state) { measure_parsing(state, make_numbers(state.range(0))); }
BENCHMARK(numbers)->Arg(1000000)->Unit(benchmark::kMillisecond);

void context(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(QEFContext::Make());
}
BENCHMARK(context)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace QEF
