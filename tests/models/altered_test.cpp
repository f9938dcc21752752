// Programs and graphs with random changes: the library refuses them with a message, or compiles and executes them
// without harm.
#include "frontend/driver.h"
#include "qef/library_opsets.h"
#include "tests/support/messages.h"
#include "tests/support/mutation.h"
#include "tests/support/small_memory.h"

#include <velt/qef/text.h>
#include <velt/velt.h>

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

namespace velt {
namespace {

// The path travels with the text because `compile` hands it to the parser, even for altered text,
// and because it defines the order of the samples.
struct Sample { std::string path, text; };

// The folder is relative, so the test has to run from the directory that contains tests/models.
std::vector<Sample> read_samples() {
  std::vector<Sample> samples;
  for (const auto& entry : std::filesystem::recursive_directory_iterator("tests/models"))
    if (entry.path().extension() == ".qef") {
      std::ostringstream text;
      text << std::ifstream(entry.path()).rdbuf();
      samples.push_back({entry.path(), text.str()});
    }
  // Directory iteration has no specified order. Sorting lets an index drawn by the mutator mean
  // the same sample on each run over the same files.
  std::sort(samples.begin(), samples.end(), [](const Sample& a, const Sample& b) { return a.path < b.path; });
  return samples;
}

// Returns a graph without data if the parser refuses the text or the compiler throws. Otherwise
// the caller owns the buffer and releases it with std::free.
velt_graph_t compile(const std::shared_ptr<QEF::QEFContext>& context, const Sample& sample, const std::string& text) {
  const auto parser = QEF::ParserOptions::Make();
  parser->SetPath(sample.path);
  std::unique_ptr<QEF::IRProgram> program = QEF::Text::ParseProgram(context, *parser, text);
  if (!program) return {};
  GraphOptionsInternal options;
  try {
    return graph_compiler::compile_graph_buffer(std::move(program), nullptr, options);
  } catch (const std::exception&) {
    return {};                                            // entry points catch exceptions, too
  }
}

// Executes every function with inputs whose bytes are all 1, unless its arguments are too large for a test. Returns
// whether all functions were executed successfully.
bool run(velt_graph_t graph) {
  constexpr int64_t max_elements = 1 << 20;
  const velt_graph_context_t context = VELTGraphContextMake(graph);
  if (!context.data) return false;
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
  test::SmallMemory memory;
  memory.set_as_allocator(context);
  // The first call gives the number of functions, the second fills in their names.
  std::vector<const char*> functions(VELTGraphGetFunctionCount(graph));
  VELTGraphGetFunctionNames(graph, functions.size(), functions.data());
  bool ran = true;
  for (const char* function : functions) {
    const uint64_t count = VELTGraphGetArgumentCount(graph, function),
                   outputs = VELTGraphGetOutputCount(graph, function);
    // Also keeps an absurd count from sizing the vectors below. The functions after this one are
    // skipped, and the result is false.
    if (!(ran &= count < 1000)) break;                     // no function has this name after a change
    std::vector<const char*> names(count);
    VELTGraphGetArgumentNames(graph, function, count, names.data());
    std::vector<VELTTensor> tensors(count);
    std::vector<std::vector<std::byte>> data(count);
    std::vector<velt_graph_argument_t> arguments(count);
    bool fits = true;
    for (uint64_t i = 0; i < count; ++i) {
      VELTTensor& tensor = tensors[i];
      VELTGraphGetTensor(graph, function, names[i], false, &tensor);
      // Points into `tensors`, which got its full size beforehand and so does not move its
      // elements.
      arguments[i] = {&tensor, sizeof tensor};
      int64_t elements = 1;
      // Goes from the last dimension to the first to build dense strides: sizes {2, 3, 4} give
      // strides 12, 4, 1 and 24 elements. A negative size, which stands for an unknown one,
      // becomes 2.
      for (size_t k = tensor.rank; k-- > 0;) {
        if (tensor.size[k] < 0) tensor.size[k] = 2;
        tensor.stride[k] = elements;
        // On overflow or beyond the limit, the product is set to 1,048,577, just above the limit.
        // This keeps it small enough to go on multiplying and marks the tensor as too large.
        if (__builtin_mul_overflow(elements, tensor.size[k], &elements) || elements > max_elements)
          elements = max_elements + 1;
      }
      fits &= elements <= max_elements;
      // Outputs come first among the arguments and get no buffer here. Once one argument is too
      // large, the function will not be executed, so the rest need none either.
      if (i < outputs || !fits) continue;
      // Eight bytes per element are enough for types of up to 64 bits, whatever type the graph
      // declares.
      data[i].assign(static_cast<size_t>(elements) * 8, std::byte{1});
      tensor.data = data[i].data();
      tensor.data_size_in_bytes = data[i].size();
    }
    ran &= fits && VELTGraphContextExecute_v2(context, function, count, arguments.data(), 0, nullptr) == 0;
  }
  // Comes while `memory` is still in scope, as the context uses it as its allocator.
  VELTGraphContextDestroy_v2(context);
  return ran;
}

TEST(Models, AlteredAtRandom) {
  const auto context = QEF::QEFContext::Make();
  RegisterOpsets(*context);
  const std::vector<Sample> samples = read_samples();
  test::Mutator mutate;
  test::LogCapture log;
  size_t compiled = 0, ran = 0;
  for (size_t budget = test::mutation_budget(3000); budget > 0; --budget) {
    // Both may be the same sample. The second one only lends its text to the mutator; path and
    // main text come from the first.
    const Sample &sample = samples[mutate.below(samples.size())], &other = samples[mutate.below(samples.size())];
    const std::string text = mutate.text(sample.text, other.text);
    const velt_graph_t graph = compile(context, sample, text);
    log.take();
    if (!graph.data) continue;
    ++compiled;
    // After a change, a loop may be endless, which is no error.
    if (text.find("while_loop") == std::string::npos) ran += run(graph);
    std::free(const_cast<void*>(graph.data));
    log.take();
  }
  // If every altered program were refused, the rounds would say nothing about compiling or
  // executing, hence both counts must be above zero.
  EXPECT_GT(compiled, 0u);
  EXPECT_GT(ran, 0u);
  RecordProperty("compiled", static_cast<int>(compiled));
  RecordProperty("ran", static_cast<int>(ran));
}

// Changes the serialized graphs of all models, since graphs may come from untrusted sources.
TEST(Models, GraphsAlteredAtRandom) {
  const auto context = QEF::QEFContext::Make();
  RegisterOpsets(*context);
  test::Mutator mutate;
  test::LogCapture log;
  size_t ran = 0;
  const std::vector<Sample> samples = read_samples();
  // Shares the budget among the samples: 3000 over 40 samples gives 76 rounds each. The added 1
  // guarantees a round even if there are more samples than budget.
  const size_t rounds = test::mutation_budget(3000) / samples.size() + 1;
  for (const Sample& sample : samples) {
    if (sample.text.find("while_loop") != std::string::npos) continue;
    const velt_graph_t graph = compile(context, sample, sample.text);
    if (!graph.data) continue;                             // the model has unsupported operators
    // This view, the header and the operations all point into the buffer of `graph`, so it is
    // freed only after the last round.
    const std::span original(static_cast<const std::byte*>(graph.data), graph.size);
    const auto& header = *reinterpret_cast<const IR::SerializedHeader*>(graph.data);
    const auto* operations = reinterpret_cast<const IR::SerializedOperationV3*>(&original[header.operation_offset]);
    // Finds the end of the last parameter record: a section at 1000 and an operation with offset
    // 200 and size 50 give 1250. Bytes after that point are left as they are. The unaltered graph
    // is read here, so the offsets are those the compiler wrote.
    uint64_t records_end = header.operation_param_section_offset;
    for (const auto& op : std::span(operations, header.operation_count))
      records_end = std::max(records_end, header.operation_param_section_offset + op.param_offset + op.param_size);
    for (size_t round = 0; round < rounds; ++round) {
      // A fresh copy per round, so that changes do not add up. It owns the bytes while `run` uses
      // them.
      std::vector<std::byte> image(original.begin(), original.end());
      // Changes all records, or only the parameters of operations.
      const size_t begin = round % 2 ? header.operation_param_section_offset : 0;
      mutate.words(std::span(image).subspan(begin, records_end - begin), records_end - begin);
      ran += run({image.data(), image.size()});
      log.take();
    }
    std::free(const_cast<void*>(graph.data));
  }
  EXPECT_GT(ran, 0u);
}

}  // namespace
}  // namespace velt
