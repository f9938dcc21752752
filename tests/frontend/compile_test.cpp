// Tests of the compile interface: options, the search for the program file, validation, and the older functions of the
// first generation.
#include "qef/library_opsets.h"
#include "tests/support/files.h"
#include "tests/support/hand_made_graph.h"
#include "tests/support/messages.h"

#include <velt/filter.h>
#include <velt/graph_v1.h>
#include <velt/qef/text.h>
#include <velt/velt.hpp>

#include <gmock/gmock.h>

#include <fcntl.h>
#include <locale.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cfenv>
#include <filesystem>
#include <fstream>
#include <map>
#include <numeric>
#include <span>

using namespace velt;
using namespace velt::test;
namespace fs = std::filesystem;

namespace {

TEST(CompileOptions, KeepWhatIsSet) {
  LogCapture log;
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  EXPECT_EQ(options.size, 224u);
  EXPECT_EQ(VELTGraphCompileOptionsGetTarget(options), 10);
  EXPECT_EQ(VELTGraphCompileOptionsGetOutputFD(options), -1);
  EXPECT_TRUE(VELTGraphCompileOptionsGetFileWriteFSyncBarrier(options));
  VELTGraphCompileOptionsSetPredefinedOptimizations(options, 0x4952361D);
  EXPECT_EQ(VELTGraphCompileOptionsGetPredefinedOptimizations(options), 0x4952361Du);
  VELTGraphCompileOptionsSetOutputPathWithPermissions(options, "a/b", 0644);
  EXPECT_STREQ(VELTGraphCompileOptionsGetOutputPath(options), "a/b");
  // A null path takes the stored one back, which later tests use to return to a graph in memory.
  VELTGraphCompileOptionsSetOutputPath(options, nullptr);
  EXPECT_EQ(VELTGraphCompileOptionsGetOutputPath(options), nullptr);
  VELTGraphCompileOptionShareIOPointer(options, "main", "out", "x");
  EXPECT_TRUE(VELTGraphCompileOptionsGetShapeBounding(options));
  VELTGraphCompileOptionShareIOPointer(options, nullptr, "out", "x");
  EXPECT_EQ(log.take(), "VELTGraphCompileOptionShareIOPointer: received a NULL name.");

  VELTGraphCompileOptionsSetUserData(options, nullptr, "first", 5);
  // The message begins with the text of errno if that is not zero. The same refused call therefore
  // runs twice, once with an error set and once with errno cleared, to show both forms.
  errno = EBADF;
  VELTGraphCompileOptionsSetUserData(options, "__default", "second", 6);
  EXPECT_EQ(log.take(), "Bad file descriptor: Attempted to store a reserved key.\n");
  errno = 0;
  VELTGraphCompileOptionsSetUserData(options, "__default", "second", 6);
  EXPECT_EQ(log.take(), "Attempted to store a reserved key.\n");
  VELTGraphCompileOptionsSetUserData(options, "__", "short", 5);
  // Both refused calls passed 6 bytes, so a size of 5 under the null key shows that its first
  // value is still there. The key "__" is merely the beginning of the reserved key and is
  // accepted.
  EXPECT_EQ(VELTGraphCompileOptionsGetUserData(options, nullptr).size, 5u);
  EXPECT_EQ(VELTGraphCompileOptionsGetUserData(options, "__").size, 5u);
  EXPECT_EQ(log.take(), "");

  // The handle claims 223 bytes, one less than the 224 of real options. The getter must not read
  // from it: it logs the problem and answers with the default, which is true for this option.
  EXPECT_TRUE(VELTGraphCompileOptionsGetPreallocateOutputFile({options.data, 223}));
  EXPECT_EQ(log.take(),
            "VELT Graph: VELTGraphCompileOptionsGetPreallocateOutputFile : graph compile options size too small.");
  VELTGraphOptionsSetSingleThread(nullptr, true);
  EXPECT_EQ(log.take(),
            "VELT Graph: VELTGraphCompileOptionsSetTargetSingleThread : received NULL graph compile options.");
  VELTGraphCompileOptionsDestroy(options);
}

// Each option has its default value until its own setter changes it.
TEST(CompileOptions, AreApartFromEachOther) {
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  // All lines below share one options object. A setter that also wrote to an option further down
  // would therefore make that later line fail its check of the default value.
  const auto expect_set = [&](auto set, auto get, auto from, auto to) {
    EXPECT_EQ(get(options), from);
    set(options, to);
    EXPECT_EQ(get(options), to);
  };
// One word gives the names of both functions: TargetSingleThread stands for the setter and the
// getter of that option. The two values after it are the expected default and the value to set.
#define CHANGES(name, ...) expect_set(VELTGraphCompileOptionsSet##name, VELTGraphCompileOptionsGet##name, __VA_ARGS__)
  CHANGES(TargetSingleThread, false, true);
  CHANGES(GenerateDebugInfo, false, true);
  CHANGES(CompilationEnableSignposts, false, true);
  CHANGES(ValidateQEFFile, true, false);
  CHANGES(FileWriteFSyncBarrier, true, false);
  CHANGES(PreallocateOutputFile, true, false);
  CHANGES(DownconvertMode, 0, 0x10010);
  CHANGES(UpconvertMode, 0, 0x10020);
  CHANGES(OptimizationPreference, 0, 1);
  CHANGES(DeduplicationMode, 1, 2);
  // Nothing is compiled in this test, so 5 and 6 need not be open files.
  CHANGES(OutputFD, -1, 5);
  CHANGES(WeightsFD, -1, 6);
#undef CHANGES
  VELTGraphCompileOptionsDestroy(options);
}

TEST(Compile, FindsTheProgram) {
  const TemporaryFolder temporary;
  const fs::path& folder = temporary.path;
  const auto write_file = [&](const char* file, const char* text = "") {
    fs::create_directories((folder / file).parent_path());
    std::ofstream(folder / file) << text;
  };
  // Each folder is one case. "upper" has a file whose ending is in capitals, "two" has two
  // programs, and "one" has a single program at its top level. The program in one/more lies a
  // level deeper and must not count as a second one.
  write_file("upper/a.QEF");
  write_file("two/a.qef");
  write_file("two/b.qef");
  write_file("one/net.qef", "no program");
  write_file("one/more/other.qef");

  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  std::string messages;
  // The last argument comes back to the callback as its last parameter. The texts are joined
  // without separators, so comparing the whole string also shows that no further message was sent.
  VELTGraphCompileOptionsSetMessageLogCallback(
      options, [](uint32_t, const char* text, const char*, void* all) { *static_cast<std::string*>(all) += text; },
      &messages);
  const std::string path = folder;
  // The ending in capitals is not found by the search through a folder, but the same file is
  // accepted when it is named directly. It then gets as far as the parser, which fails on the
  // empty text. For "one" the parser fails too, which shows that the search had settled on
  // one/net.qef.
  const std::pair<std::string, std::string> rows[] = {
      {"", "filename provided is empty"},
      {path + "/missing", "path '" + path + "/missing' does not exist"},
      {path + "/upper", "model '" + path + "/upper' does not contain a .qef file at top level"},
      {path + "/two", "VELTGraphCompileFromFile does not support models with multiple .qef files"},
      {path + "/one", "QEF ParseProgramFromFile failed"},
      {path + "/upper/a.QEF", "QEF ParseProgramFromFile failed"},
  };
  for (const auto& [file, message] : rows) {
    messages.clear();
    EXPECT_EQ(VELTGraphCompileFromFile_v2(file.c_str(), nullptr, options).data, nullptr) << file;
    EXPECT_EQ(messages, message);
  }
  messages.clear();
  // With this mask the message of the same failing call no longer reaches the callback.
  VELTGraphCompileOptionsSetMessageLogMask(options, 1);
  EXPECT_EQ(VELTGraphCompileFromFile_v2("", nullptr, options).data, nullptr);
  EXPECT_EQ(messages, "");

  LogCapture log;
  // The mask set above still holds, yet the start and the failure of the compilation both appear
  // in the log. The descriptor takes the place of a path in these messages.
  VELTGraphCompileOptionsSetOutputFD(options, 5);
  VELTGraphCompileFromFile_v2("x", nullptr, options);
  EXPECT_EQ(log.take(), "Compiling x to fd=5 initiatedCompiling x to fd=5 failed");
  VELTGraphCompileOptionsDestroy(options);
}

// A program with weights in a separate file, in a temporary folder.
struct TemporaryModel {
  explicit TemporaryModel(const char* text) {
    std::ofstream(folder / "model.qef") << text;
    // Element i has the value i + 1, so 1000 floats fill 4000 bytes and the last one is 1000.
    // Tests rely on both numbers.
    std::vector<float> weights(1000);
    std::iota(weights.begin(), weights.end(), 1.0f);
    std::ofstream(folder / "weights.bin", std::ios::binary).write(reinterpret_cast<const char*>(weights.data()), 4000);
  }
  // The order of these two members matters: `folder` refers to a path inside `temporary`, which
  // must be constructed first. Both exist before the constructor's body writes the files.
  const TemporaryFolder temporary;
  const fs::path& folder = temporary.path;
};

TEST(Compile, GivesTheSameGraphAndWeightsEveryTime) {
  const TemporaryModel model(R"(qef 1
function main(x: fp32[2, 3]) opset tza18 {
    const w = fp32[10, 100] from "weights.bin" at 0
    y: fp32[2, 3] = call(x: x) with (function: "called")
    v = identity(x: w)
    return y, v
}
function called(x: fp32[2, 3]) opset tza18 { y = identity(x: x) return y }
function alone(x: fp32[2, 3]) opset tza18 { y = identity(x: x) return y }
)");
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  const auto compile = [&] { return VELTGraphCompileFromFile_v2(model.folder.c_str(), "main", options); };
  // The pointer is checked first so that two failed compilations, which are both null with equal
  // sizes, don't pass for equal graphs.
  const auto same = [](velt_graph_t a, velt_graph_t b) {
    return a.data && a.size == b.size && std::memcmp(a.data, b.data, a.size) == 0;
  };
  errno = 0;
  const velt_graph_t first = compile(), second = compile();
  EXPECT_EQ(errno, 0) << "later error messages would begin with this error";
  EXPECT_TRUE(same(first, second));
  // Outputs count as arguments too: y, v and x make 3.
  EXPECT_EQ(VELTGraphGetArgumentCount(first, "main"), 3u);

  const std::string graph_file = model.folder / "graph", weights_file = model.folder / "weights";
  VELTGraphCompileOptionsSetOutputPath(options, graph_file.c_str());
  const velt_graph_t mapped = compile();
  EXPECT_TRUE(same(first, mapped));

  // A separate weights file contains the weights that repacking returns for this graph. Repacking for another graph
  // fails.
  VELTGraphCompileOptionsSetOutputPath(options, nullptr);
  VELTGraphCompileOptionsSetWeightsPathWithPermissions(options, weights_file.c_str(), 0600);
  EXPECT_EQ(VELTGraphCompileOptionsGetWeightsPath(options), weights_file);
  const velt_graph_t bare = compile();
  // Without this reset the compilation of `given` below would again put the weights in the file,
  // and its graph would differ from `first`, which contains them.
  VELTGraphCompileOptionsSetWeightsPathWithPermissions(options, nullptr, 0600);
  const velt_graph_t weights = VELTRepackWeightsFromFile(model.folder.c_str(), bare, options);
  // The size must be right before the next line reads element 999, the last 4 of the 4000 bytes.
  ASSERT_EQ(weights.size, 4000u);
  EXPECT_EQ(static_cast<const float*>(weights.data)[999], 1000);
  std::string stored(4001, 0);
  std::ifstream(weights_file, std::ios::binary).read(stored.data(), 4001);
  EXPECT_EQ(std::memcmp(stored.data(), weights.data, 4000), 0);

  // The same results for a program in memory, which the functions take over or only read.
  const auto parser = QEF::ParserOptions::Make();
  parser->SetPath(model.folder / "model.qef");
  // Makes a new program for each use, because a program that is passed by value is gone after the
  // call. In `*parse()` the program is only lent: the temporary lives until the end of that
  // statement, which is long enough for the call.
  const auto parse = [&] { return QEF::Text::ParseProgramFromFile(QEF::QEFContext::Make(), *parser); };
  const velt_graph_t given = GraphCompile(parse(), "main", options);
  const velt_graph_t lent_weights = RepackWeights(*parse(), bare, options);
  const velt_graph_t given_weights = RepackWeights(parse(), bare, {});
  EXPECT_TRUE(same(first, given));
  EXPECT_TRUE(same(weights, lent_weights));
  EXPECT_TRUE(same(weights, given_weights));

  LogCapture log;
  // `first` has its weights inside and `bare` has not. That is enough for the repacked weights not
  // to fit.
  EXPECT_EQ(VELTRepackWeightsFromFile(model.folder.c_str(), first, options).data, nullptr);
  EXPECT_THAT(log.take(),
              testing::HasSubstr("VELT Repack weights: newly repacked weights incompatible with original IR"));

  VELTGraphCompileOptionsDestroy(options);
  // Graphs that were compiled into memory are released with free. The graph that was compiled to a
  // path and all repacked weights are mappings and need munmap with their size. The two must not
  // be mixed up.
  for (const velt_graph_t graph : {first, second, bare, given}) free(const_cast<void*>(graph.data));
  for (const velt_graph_t graph : {mapped, weights, lent_weights, given_weights})
    munmap(const_cast<void*>(graph.data), graph.size);
}

// The locale of the process may have decimal commas. If standard error is closed, an output file may get its
// descriptor.
TEST(Compile, GivesTheSameGraphInAnyProgram) {
  const std::string name(1000, 'w');                                   // logged while the graph is written
  const TemporaryModel model(("qef 1 function main(x: fp32[?]) opset tza18 { const v = fp32[2]{1, 2} const " + name +
                              " = fp32[2]{1, 2} y = leaky_relu(x: x, alpha: 0.25) a = identity(x: v) b = identity(x: " +
                              name + ") return y, a, b }")
                                 .c_str());
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  VELTGraphCompileOptionsSetGenerateDebugInfo(options, true);
  VELTGraphCompileOptionsSetDeduplicationMode(options, 2);
  VELTGraphCompileOptionsSetMessageLogMask(options, 15);
  // Puts the output file at the given descriptor number, compiles into it and returns the bytes of
  // the file. If the number was free, dup returns -1 and the number is closed afterwards;
  // otherwise its former file is put back. That happens before any check, so failures can still be
  // printed when the number is that of standard error.
  const auto compile_to = [&](int number) {
    const std::string path = model.folder / "graph";
    const int saved_descriptor = dup(number), file = open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600);
    dup2(file, number);
    VELTGraphCompileOptionsSetOutputFD(options, number);
    const velt_graph_t graph = VELTGraphCompileFromFile_v2(model.folder.c_str(), nullptr, options);
    saved_descriptor < 0 ? close(number) : dup2(saved_descriptor, number);
    // If nothing was saved, this also closes -1, which merely fails with EBADF.
    for (const int open : {saved_descriptor, file}) close(open);
    if (graph.data) munmap(const_cast<void*>(graph.data), graph.size);
    std::ifstream stored(path, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(stored), {});
  };
  const std::string usual = compile_to(100);
  // The text must contain a decimal point for the comparison under the other locale to mean
  // anything: a number printed with a comma would read 0,25 there.
  EXPECT_THAT(usual, testing::HasSubstr("alpha=0.25"));
  // Standard error is now the graph's own file. A message written there during the compilation,
  // such as one with the long name, would land among the bytes of the graph and make them differ.
  EXPECT_TRUE(compile_to(STDERR_FILENO) == usual);

  const uint32_t commas[] = {0x20031114, 6, 32, 34, 35, 36, 40, 44, ',', ',', 0, 0};       // in the C library's format
  fs::create_directory(model.folder / "commas");
  std::ofstream(model.folder / "commas/LC_NUMERIC").write(reinterpret_cast<const char*>(commas), sizeof commas);
  // The variable makes the C library look for the locale in the model's folder. It is needed just
  // while setlocale loads the files, so it is removed right after that.
  setenv("LOCPATH", model.folder.c_str(), 1);
  EXPECT_TRUE(setlocale(LC_NUMERIC, "commas"));
  unsetenv("LOCPATH");
  EXPECT_EQ(localeconv()->decimal_point, std::string(","));
  EXPECT_TRUE(compile_to(100) == usual);
  // The compilation must leave the locale of the process as it was, commas included. Other tests
  // share this process, so the next line returns to the "C" locale.
  EXPECT_EQ(localeconv()->decimal_point, std::string(","));
  setlocale(LC_NUMERIC, "C");
  VELTGraphCompileOptionsDestroy(options);
}

// Cancelling this thread would end the process when a destructor closes a file.
TEST(Compile, IsNotCancelledHalfway) {
  const TemporaryModel model("qef 1 function main(x: fp32[?]) opset tza18 { y = abs(x: x) return y }");
  // The test and the thread share this record: the path goes in, the graph and the cancellation
  // state come out. The state starts as disabled, so the check for enabled below can succeed only
  // if the thread has stored a new value.
  struct { std::string path; velt_graph_t graph; int state; } given{model.folder, {}, PTHREAD_CANCEL_DISABLE};
  pthread_t thread;
  pthread_create(&thread, nullptr, [](void* shared) -> void* {
    auto& [path, graph, state] = *static_cast<decltype(given)*>(shared);
    // A thread that cancels itself goes on running until its next cancellation point, and
    // functions that open or read files can be such points. The request is thus pending during the
    // whole compilation, which must hold it off to return a graph.
    pthread_cancel(pthread_self());
    graph = VELTGraphCompileFromFile_v2(path.c_str(), nullptr, {});
    // Besides switching cancellation off, this call reports the state before it. Enabled means
    // that the compilation has restored what it found. From here on the pending request can't end
    // the thread.
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &state);        // sanitizers don't support cancelled threads
    return nullptr;
  }, &given);
  // The record lies on this function's stack, so the thread must have ended before it is read or
  // goes out of scope.
  pthread_join(thread, nullptr);
  EXPECT_EQ(given.state, PTHREAD_CANCEL_ENABLE);
  EXPECT_TRUE(given.graph.data);
  free(const_cast<void*>(given.graph.data));
}

// Debug texts contain numbers, whose last digits must not depend on the caller's rounding mode.
TEST(Compile, GivesTheSameGraphHoweverTheProgramRounds) {
  // 0.0007 has no exact binary value. Both reading and printing it have to round, and either could
  // give other digits when rounding goes downward.
  const TemporaryModel model("qef 1\nfunction main(x: fp32[2, 3]) opset tza18 {"
                    " y = layer_norm(x: x, axes: [1], epsilon: 0.0007) return y }");
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  VELTGraphCompileOptionsSetGenerateDebugInfo(options, true);
  std::vector<std::string> graphs;
  for (const int rounding : {FE_TONEAREST, FE_DOWNWARD}) {
    std::fesetround(rounding);
    const velt_graph_t graph = VELTGraphCompileFromFile_v2(model.folder.c_str(), nullptr, options);
    // The compilation may use a rounding mode of its own but has to give back the caller's. The
    // test itself returns to the nearest value before it goes on, so that the mode doesn't leak
    // into later code.
    EXPECT_EQ(std::fegetround(), rounding);
    std::fesetround(FE_TONEAREST);
    graphs.emplace_back(static_cast<const char*>(graph.data), graph.size);
    free(const_cast<void*>(graph.data));
  }
  EXPECT_TRUE(graphs[0] == graphs[1]);
  VELTGraphCompileOptionsDestroy(options);
}

// The weights file of a graph without constants is empty. Empty files can't be mapped, and the data pointer of an empty
// vector may be null.
TEST(Compile, NeedsNoWeightsWithoutConstants) {
  // Empty constants are an argument in `calls` and the start value of a loop in `loops`. The loop
  // runs once: `first` is true because a sum equals itself, the body joins the empty tensor with x
  // and turns the condition to false. `all` then equals x, and its absolute values are 1 and 2.
  const TemporaryModel model(R"(qef 1
function main(x: fp32[2]) opset tza18 { y = abs(x: x) return y }
function calls(x: fp32[2]) opset tza18 {
    y: fp32[2] = call(x: x, none: fp32[0]{}) with (function: "called")
    return y
}
function called(x: fp32[2], none: fp32[0]) opset tza18 {
    all = concat(values: (none, x), axis: 0)
    y = abs(x: all)
    return y
}
function loops(x: fp32[2]) opset tza18 {
    sum = reduce_sum(x: x)
    first = equal(x: sum, y: sum)
    left, all = while_loop(loop_vars: (first, fp32[0]{}))
        do (more: bool, some: fp32[?]) { goes_on = identity(x: more) return goes_on }
        do (more: bool, some: fp32[?]) {
            ends = logical_not(x: more)
            joined = concat(values: (some, x), axis: 0)
            return ends, joined
        }
    y = abs(x: all)
    return y
}
)");
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  VELTGraphCompileOptionsSetWeightsPathWithPermissions(options, (model.folder / "weights").c_str(), 0600);
  const velt_graph_t graph = VELTGraphCompileFromFile_v2(model.folder.c_str(), nullptr, options);
  EXPECT_EQ(fs::file_size(model.folder / "weights"), 0u);

  float x[] = {-1, -2}, y[2] = {}, z[2] = {};
  // Arguments are listed with the output first and the input after it. There is one list for the
  // run without a context and one for the runs with it.
  velt_graph_argument_t once[] = {{y, sizeof y}, {x, sizeof x}}, often[] = {{z, sizeof z}, {x, sizeof x}};
  EXPECT_EQ(VELTGraphExecute_v2(graph, "main", 2, once, 0, nullptr), 0);
  EXPECT_THAT(y, testing::ElementsAre(1, 2));
  const velt_graph_context_t context = VELTGraphContextMake(graph);
  EXPECT_EQ(VELTGraphContextSetWeights(context, nullptr, 0), 0);
  for (const char* function : {"calls", "loops"}) {
    // The output is cleared so that the second function can't pass with the results of the first.
    z[0] = z[1] = 0;
    EXPECT_EQ(VELTGraphContextExecute_v2(context, function, 2, often, 0, nullptr), 0) << function;
    EXPECT_THAT(z, testing::ElementsAre(1, 2)) << function;
  }

  VELTGraphContextDestroy_v2(context);
  VELTGraphCompileOptionsDestroy(options);
  free(const_cast<void*>(graph.data));
}

TEST(Compile, SizesFollowFromNewWeights) {
  // The output has as many elements as x plus 1001. The 1001 is a constant and lies in the
  // weights, so another number there changes the size of the output without a new compilation.
  const TemporaryModel model("qef 1\nfunction main(x: fp32[?]) opset tza18 {\n    s = shape(x: x)\n"
                    "    t = add(x: s, y: [1001])\n    y = fill(shape: t, value: 1.0)\n    return y\n}\n");
  const std::string file = model.folder / "weights";
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  VELTGraphCompileOptionsSetWeightsPathWithPermissions(options, file.c_str(), 0600);
  const velt_graph_t graph = VELTGraphCompileFromFile_v2(model.folder.c_str(), nullptr, options);
  const size_t size = fs::file_size(file);
  // Read as 32-bit integers, so that the loop below can find the value 1001 among them.
  std::vector<int32_t> weights(size / 4);
  std::ifstream(file, std::ios::binary).read(reinterpret_cast<char*>(weights.data()), std::streamsize(size));

  const velt_graph_context_t context = VELTGraphContextMake(graph);
  LogCapture log;
  // Sizes depend on the constants here, so a call that has to work them out is refused until the
  // context has weights. The message names the function to call first.
  EXPECT_LT(VELTGraphContextSetBatchSize_v2(context, nullptr, 2), 0);
  EXPECT_THAT(log.take(), testing::HasSubstr("call VELTGraphContextSetWeights first"));
  // With this type an argument points to a VELTTensor and not to the numbers themselves. The
  // execution can thus write the size of y back into the tensor, where the test reads it.
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
  for (const int32_t more : {1001, 7}) {
    // The first round replaces 1001 by itself and expects 2 + 1001 = 1003 elements. The second
    // puts 7 in its place and expects 9. The changed weights are handed to the context again each
    // time, so sizes worked out for the old ones must not be kept.
    std::ranges::replace(weights, 1001, more);
    ASSERT_EQ(VELTGraphContextSetWeights(context, weights.data(), 4 * weights.size()), 0);
    float data[2] = {};
    VELTTensor x, y;
    VELTGraphContextGetTensor(context, nullptr, "x", false, &x);
    VELTGraphContextGetTensor(context, nullptr, "y", false, &y);
    x.size[0] = 2, x.data = data, x.data_size_in_bytes = sizeof data;
    velt_graph_argument_t arguments[] = {{&y, sizeof y}, {&x, sizeof x}};
    ASSERT_EQ(VELTGraphContextExecute_v2(context, nullptr, 2, arguments, 0, nullptr), 0);
    EXPECT_EQ(y.size[0], 2 + more);
  }

  VELTGraphContextDestroy_v2(context);
  VELTGraphCompileOptionsDestroy(options);
  free(const_cast<void*>(graph.data));
}

TEST(Compile, NamesTheFunctionWhoseContextLacksWeights) {
  const TemporaryModel model(
      "qef 1\nfunction more(x: fp32[1]) opset tza18 {\n    y = add(x: x, y: 1001.0)\n    return y\n}\n"
      "function main(x: fp32[1]) opset tza18 {\n    y: fp32[1] = call(x: x) with (function: \"more\")\n"
      "    return y\n}\n");
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  // `graph` is compiled before the weights path is set and contains its weights; `bare` is
  // compiled after it and does not. `context` runs main from the first but takes `more` from
  // `other`, which has none until they are set below.
  const velt_graph_t graph = VELTGraphCompileFromFile_v2(model.folder.c_str(), nullptr, options);
  VELTGraphCompileOptionsSetWeightsPathWithPermissions(options, (model.folder / "weights").c_str(), 0600);
  const velt_graph_t bare = VELTGraphCompileFromFile_v2(model.folder.c_str(), nullptr, options);
  const velt_graph_context_t context = VELTGraphContextMake(graph), other = VELTGraphContextMake(bare);
  const velt_graph_function_replacement_t there{"more", other};
  ASSERT_EQ(VELTGraphContextReplaceFunctions(context, &there, 1), 0);

  // The one constant of `more` is a single float, so one float is all its weights. With 7 the
  // result is 1 + 7 = 8. A result of 1002 would mean that the graph's own version of `more` had
  // run.
  const float x = 1, weights = 7;
  float y = 0;
  velt_graph_argument_t arguments[] = {{&y, sizeof y}, {const_cast<float*>(&x), sizeof x}};
  LogCapture log;
  EXPECT_EQ(VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, nullptr), -1);
  // The caller started main in a context that has weights. The message must therefore name the
  // replaced function, or it would point to the wrong context.
  EXPECT_THAT(log.take(), testing::HasSubstr("more has no weights"));
  ASSERT_EQ(VELTGraphContextSetWeights(other, &weights, sizeof weights), 0);
  EXPECT_EQ(VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, nullptr), 0);
  EXPECT_EQ(y, 8);

  // Contexts go before the graphs from which they were made.
  for (const velt_graph_context_t made : {context, other}) VELTGraphContextDestroy_v2(made);
  VELTGraphCompileOptionsDestroy(options);
  for (const velt_graph_t made : {graph, bare}) free(const_cast<void*>(made.data));
}

TEST(Compile, ExplainsThatCallsAreNestedTooDeeply) {
  std::string program = "qef 1\nfunction f0(x: fp32) opset tza18 {\n    y = relu(x: x)\n    return y\n}\n";
  // Function i calls function i - 1, down to f0, which calls nothing. Starting at f1000 the chain
  // is 1001 functions long. Such a program has to end in a null graph and a message.
  for (int i = 1; i <= 1000; ++i)
    program += "function f" + std::to_string(i) + "(x: fp32) opset tza18 {\n    y: fp32 = call(x: x) with (function: \"f" +
               std::to_string(i - 1) + "\")\n    return y\n}\n";
  const TemporaryModel model(program.c_str());
  LogCapture log;
  EXPECT_EQ(VELTGraphCompileFromFile_v2(model.folder.c_str(), nullptr, {}).data, nullptr);
  EXPECT_THAT(log.take(), testing::HasSubstr("nested too deeply"));
}

TEST(Compile, TellsWhatMemoryArgumentsNeed) {
  const TemporaryModel model(R"(qef 1
function main(b: buffer(fp32[8, 3], interleave: [4, 1]), x: fp32[?, 3]) opset tza18 {
    t = tensor_buffer_to_tensor(input: b)
    y = concat(values: (t, x), axis: 0)
    return y
}
)");
  const velt_graph_t graph = VELTGraphCompileFromFile_v2(model.folder.c_str(), nullptr, {});
  const uint16_t* factors[3];
  uint64_t ranks[3] = {}, sizes[] = {2, 3};
  ASSERT_EQ(VELTGraphGetArgumentInterleaveFactors(graph, nullptr, 3, factors, ranks), 0);
  // The entries follow the order of the arguments: y, b, x. Only b is a buffer, so it has a rank
  // of 2 with the factors 4 and 1, and the tensors have a rank of 0.
  ASSERT_THAT(ranks, testing::ElementsAre(0, 2, 0));
  EXPECT_THAT(std::span(factors[1], 2), testing::ElementsAre(4, 1));

  const velt_graph_context_t context = VELTGraphContextMake(graph);
  // The shapes of y and b are left empty. With x as 2 by 3, y gets 8 + 2 = 10 rows of 3 floats,
  // which are 120 bytes.
  velt_graph_shape_t shapes[] = {{}, {}, {2, sizes}};
  ASSERT_GE(VELTGraphContextSetDynamicShapes_v2(context, nullptr, 3, shapes), 0);
  const auto bytes = [&](const char* name, bool resolve) {
    VELTTensor tensor;
    EXPECT_EQ(VELTGraphContextGetTensor(context, nullptr, name, resolve, &tensor), 0);
    return VELTTensorGetAllocationSize(&tensor);
  };
  EXPECT_EQ(bytes("y", true), 10 * 3 * 4);
  // Without resolving, the number of rows is still unknown, and so is the size: the answer is -1
  // and not a number of bytes that a caller might allocate.
  EXPECT_EQ(bytes("y", false), -1);
  VELTGraphContextDestroy_v2(context);
  free(const_cast<void*>(graph.data));
}

// An output replaces any file at its path, and the path for separate weights is easily confused with that of the
// program's own weights.
TEST(Compile, KeepsWhatItReads) {
  const TemporaryModel model(R"(qef 1
function main(x: fp32[2, 3]) opset tza18 {
    const w = fp32[10, 100] from "weights.bin" at 0
    v = identity(x: w)
    return v
}
)");
  const std::string data_file = model.folder / "weights.bin", text = model.folder / "model.qef";
  const auto text_size = fs::file_size(text);
  // Opened without O_TRUNC, so the weights stay as they are. The descriptor leads to the same file
  // as the path but carries no name, so comparing paths would not be enough to recognize it.
  const int descriptor = open(data_file.c_str(), O_RDWR);
  // Compiles with a single output option that leads to one of the input files. The options are
  // made anew for each case, so that an earlier output doesn't cause the failure. Both files must
  // keep their sizes: a refusal after the output had been opened and truncated would leave 0
  // bytes.
  const auto expect_rejected_output = [&](const char* replaced, auto set_output) {
    const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
    set_output(options);
    LogCapture log;
    EXPECT_EQ(VELTGraphCompileFromFile_v2(model.folder.c_str(), "main", options).data, nullptr);
    EXPECT_THAT(log.take(), testing::HasSubstr(std::string("an output can't replace ") + replaced));
    EXPECT_EQ(fs::file_size(data_file), 4000u);
    EXPECT_EQ(fs::file_size(text), text_size);
    VELTGraphCompileOptionsDestroy(options);
  };
  constexpr const char* data = "a file from which constants are read";
  expect_rejected_output(data, [&](auto options) { VELTGraphCompileOptionsSetOutputFD(options, descriptor); });
  expect_rejected_output(data, [&](auto options) { VELTGraphCompileOptionsSetOutputPath(options, data_file.c_str()); });
  expect_rejected_output(data, [&](auto options) {
    VELTGraphCompileOptionsSetWeightsPathWithPermissions(options, data_file.c_str(), 0600);
  });
  expect_rejected_output("the model",
                         [&](auto options) { VELTGraphCompileOptionsSetOutputPath(options, text.c_str()); });
  close(descriptor);
}

TEST(Validation, TellsOperationsApart) {
  // The qefId of an operation is the key of its answer. Numbers 15 and 16 lie in the branches of a
  // condition, so nested blocks have to be visited too. Numbers 23 and 25 differ in the variance
  // alone: v is computed from constants and accepted, while m depends on the input x.
  const TemporaryModel model(R"(qef 1
function main(x: fp32[3, 2], a: fp16[3, 2], b: fp16[3, 1], n: int8[2], k: int32[1, 1, 4], p: bool, s: state(int8[2])) opset tza18 {
    const one = 1.0
    y = add(x: x, y: one) with (qefId: uint64{7})
    z: fp16[2, 1] = veltlinalg.linalg_lstsq(x: a, y: b) with (qefId: uint64{9})
    w: fp32[3, 2] = no_such_operator(x: x, mode: "same") with (qefId: uint64{11})
    c = cond(pred: p) with (qefId: uint64{13})
        do { d = add(x: n, y: n) with (qefId: uint64{15}) return d }
        do { e = identity(x: n) with (qefId: uint64{16}) return e }
    old = read_state(input: s) with (qefId: uint64{18})
    new = relu(x: old) with (qefId: uint64{19})
    write_state(input: s, data: new) with (qefId: uint64{20})
    t = conv_transpose(x: k, weight: int32[1, 1, 2]{1}, strides: [2], pad_type: "valid") with (qefId: uint64{21})
    v = exp(x: [1.0, 2.0]) with (qefId: uint64{22})
    f = batch_norm(x: x, mean: v, variance: v) with (qefId: uint64{23})
    m = reduce_mean(x: x, axes: [0]) with (qefId: uint64{24})
    g = batch_norm(x: x, mean: v, variance: m) with (qefId: uint64{25})
    return y, z, w, c, t, f, g
}
)");
  const auto context = QEF::QEFContext::Make();
  RegisterOpsets(*context);
  const auto parser = QEF::ParserOptions::Make();
  parser->SetPath(model.folder / "model.qef");
  const auto program = QEF::Text::ParseProgramFromFile(context, *parser);
  ASSERT_TRUE(program) << parser->GetError();
  // The request contains the address of the program, not its text: the data are the bytes of this
  // pointer. The program therefore has to stay alive until the validation has returned.
  const QEF::IRProgram* address = program.get();

  VELTValue* request = VELTValueMakeDictionary();
  const std::pair<const char*, VELTValue*> entries[] = {{"QEF", VELTValueMakeData(&address, sizeof address)},
                                                        {"function", VELTValueMakeString("main")},
                                                        {"architecture", VELTValueMakeString("local")},
                                                        {"parameters", VELTValueMakeNumber(0)}};
  // The dictionary keeps the values, so the test gives up its own reference as soon as a value is
  // added.
  for (const auto& [key, value] : entries) VELTDictionaryAdd(request, key, value), VELTValueRelease(value);
  VELTValue* result = VELTGraphY3Validate(1, request);
  EXPECT_EQ(VELTValueGetNumber(VELTDictionaryGet(result, "resultsVersion")), 1);
  const std::map<int64_t, const char*> reasons = {{9, "linalg_lstsq"}, {11, "no_such_operator"}, {15, "only supports"},
                                                  {19, "only supports"}, {21, "only supports"},
                                                  {25, "a variance that is a constant"}};
  int64_t ids[16];
  const size_t count = VELTDictionaryGetNumbers(result, 16, ids);
  // One answer for each of the 14 numbers in the program. The version is stored under a text key
  // and isn't among them.
  EXPECT_EQ(count, 14u);
  for (const int64_t id : std::span(ids, count)) {
    const VELTValue* found = VELTDictionaryGetNumbered(result, id);
    // An operation that isn't in `reasons` has to be supported. The expected part of its message
    // is then empty, which any string contains, so the flag alone decides.
    const auto reason = reasons.find(id);
    EXPECT_EQ(VELTValueGetBoolean(VELTDictionaryGet(found, "support")), reason == reasons.end()) << id;
    EXPECT_THAT(VELTValueGetString(VELTDictionaryGet(found, "errorMsg")),
                testing::HasSubstr(reason == reasons.end() ? "" : reason->second)) << id;
  }
  VELTValueRelease(result);
  VELTValueRelease(request);
}

TEST(Validation, AnswersInADictionary) {
  LogCapture log;
  EXPECT_EQ(VELTGraphY3ValidateGetSupportedVersion(), 1);
  EXPECT_EQ(VELTConvertTargetSoC("LOCAL"), 10);
  EXPECT_EQ(VELTConvertTargetSoC("SoC2016"), 2016);
  EXPECT_EQ(log.take(), "");
  // An unknown name is logged and answered with 10, the same number as for the local target. The
  // number alone doesn't tell a caller that the name was wrong.
  EXPECT_EQ(VELTConvertTargetSoC("soc1011"), 10);
  EXPECT_THAT(log.take(), testing::HasSubstr("Key not found"));

  VELTValue* request = VELTValueMakeDictionary();
  const auto add = [&](const char* key, VELTValue* value) {
    VELTDictionaryAdd(request, key, value), VELTValueRelease(value);
  };
  // Problems with the request as a whole are stored under -1, apart from the numbers of
  // operations. The text belongs to the result, so it is copied before the result is released.
  const auto message = [&] {
    VELTValue* result = VELTGraphY3Validate(1, request);
    const char* text = VELTValueGetString(VELTDictionaryGet(VELTDictionaryGetNumbered(result, -1), "errorMsg"));
    const std::string copy = text ? text : "";
    VELTValueRelease(result);
    return copy;
  };
  // Five bytes are too few for the address of a program. The missing key is reported first,
  // though, and the bad data show up once the other entries are there.
  add("QEF", VELTValueMakeData("short", 5));
  EXPECT_EQ(message(), "VELTGraphY3Validate: `function` key does not exist in input validation parameter dictionary.");
  add("function", VELTValueMakeString("main"));
  add("architecture", VELTValueMakeString("local"));
  add("parameters", VELTValueMakeNumber(0));
  EXPECT_EQ(message(), "[VELT] The QEF program cannot be obtained.");
  VELTValueRelease(request);
}

TEST(FirstGeneration, FindsTheSizes) {
  HandMadeGraph made;
  made.output("z", VELTDataTypeFloat32, {4});
  made.input("x", VELTDataTypeFloat32, {4});
  const void* graph = made.image().data;
  EXPECT_EQ(VELTGraphGetSize(graph), static_cast<int64_t>(made.image().size));
  EXPECT_EQ(VELTGraphGetNumInputs(graph, nullptr), 1u);
  // Positions count outputs and inputs together: z has position 0 and x follows it.
  EXPECT_EQ(VELTGraphGetArgPosition(graph, "x"), 1);

  const auto size = static_cast<size_t>(VELTGraphContextGetContextSize(graph));
  // The block is larger than the context and filled with a pattern. For a size of 100 it has 100 /
  // 8 + 2 = 14 words, and word (100 + 7) / 8 = 13 is the first one wholly behind the context. It
  // must still have the pattern after the initialization.
  std::vector<uint64_t> block(size / 8 + 2, 0x5555555555555555);
  ASSERT_EQ(VELTGraphContextInitialize(block.data(), graph), 0);
  EXPECT_EQ(block[(size + 7) / 8], 0x5555555555555555) << "the context stays inside its block";
  float z[4], x[4] = {};
  void* const arguments[] = {z, x};
  EXPECT_EQ(VELTGraphContextExecute(block.data(), arguments, nullptr), 0);
  // The same function ends a context in the caller's own block, as here, and one that
  // VELTGraphContextCreate has made, as below.
  VELTGraphContextDestroy(block.data());
  EXPECT_EQ(VELTGraphExecute(graph, arguments, nullptr), 0);

  void* context = VELTGraphContextCreate(graph);
  ASSERT_TRUE(context);
  // The graph has no argument y. The answer is the largest 32-bit integer and not -1, so a caller
  // can't test for a negative number.
  EXPECT_EQ(VELTGraphContextGetArgPosition(context, "y"), 0x7fffffff);
  VELTGraphContextDestroy(context);

  LogCapture log;
  std::unique_ptr<QEF::IRProgram> none;
  // The message concerns the target, so the missing program isn't the reason for the failure.
  EXPECT_EQ(GraphCompile(2, std::move(none), "main", GraphOptions::DefaultOptions().get()), nullptr);
  EXPECT_EQ(log.take(), "VELT: Cross compilation is not presently supported\n");
}

TEST(FirstGeneration, CompilesAndRunsAModel) {
  const TemporaryModel model("qef 1 function main(x: fp32[?, 2]) opset tza18 { y = add(x: x, y: 2048.0) return y }");
  const std::string file = model.folder / "graph";
  void* options = VELTGraphOptionsCreateDefault();
  VELTGraphOptionsSetOutputPath(options, file.c_str());
  VELTGraphOptionsSetDebugInfo(options, true);
  VELTGraphOptionsSetOptimizationPreference(options, 1);
  VELTGraphOptionsSetPredefinedOptimizations(options, 0);
  VELTGraphOptionsSetDownconvertMode(options, VELTDataTypeFloat16);
  const LogCapture log;
  const void* graph = VELTGraphCompileFromFile(VELTTargetSystemLocal, model.folder.c_str(), nullptr, options);
  // The older functions use a bare pointer for the options. The newer one takes a handle with a
  // size, so the 224 bytes of default options are added by hand.
  VELTGraphCompileOptionsDestroy({options, 224});
  ASSERT_TRUE(graph);
  // The older interface returns the graph without its size. The file at the output path contains
  // the same graph, so its length serves for the handle below and for munmap at the end.
  const size_t size = fs::file_size(file);
  EXPECT_NE(VELTGraphGetDebugString({graph, size}, nullptr, 0), nullptr);
  const char* names[2];
  ASSERT_EQ(VELTGraphGetNumOutputs(graph, nullptr), 1u);
  ASSERT_EQ(VELTGraphGetOutputNames(graph, nullptr, 1, names), 0);
  ASSERT_EQ(VELTGraphGetInputNames(graph, nullptr, 1, names + 1), 0);

  void* context = VELTGraphContextCreate(graph);
  uint64_t sizes[] = {3, 2};
  velt_graph_shape_t shapes[] = {{}, {2, sizes}};
  ASSERT_GE(VELTGraphContextSetDynamicShapes(context, nullptr, 2, shapes), 0);
  // The older function takes a list of sizes for each argument, null for the output. The first
  // dimension changes from 3 to 2, so the second call must replace the shape set before: the
  // output then needs 2 * 2 * 4 = 16 bytes instead of 24.
  uint64_t* const fewer[] = {nullptr, sizes};
  sizes[0] = 2;
  ASSERT_GE(VELTGraphContextSetDynamicSizes(context, fewer), 0);
  VELTNDArrayDescriptor in, out;
  ASSERT_EQ(VELTGraphGetTensorDescriptor(graph, nullptr, names[1], false, &in), 0);
  ASSERT_EQ(VELTGraphContextGetTensorDescriptor(context, nullptr, names[0], true, &out), 0);
  // This descriptor comes from the graph, which doesn't know the open dimension and gives 0 for
  // it. The one for the output comes from the context, which has the sizes.
  EXPECT_EQ(in.size[0], 0u);
  EXPECT_EQ(VELTNDArrayGetDataSize(&out), 16u);
  // Between 2048 and 4096 neighbouring fp16 values are 2 apart. 8.25 + 2048 = 2056.25 thus becomes
  // 2056, whereas fp32 would keep the fraction. The other three sums are even and exact.
  float x[] = {2, 4, 6, 8.25f}, y[4];
  in = out, in.data = x, out.data = y;
  // The arguments are pointers to descriptors, so the context must be told their type before it
  // runs. The input could take over the output's descriptor because adding a single number keeps
  // the shape.
  void* const arguments[] = {&out, &in};
  ASSERT_EQ(VELTGraphContextSetArgType(context, VELTGraphArgumentTypeNDArray), 0);
  ASSERT_EQ(VELTGraphContextExecute(context, arguments, nullptr), 0);
  EXPECT_THAT(y, testing::ElementsAre(2050, 2052, 2054, 2056)) << "in fp16";
  // The context was made from the mapped graph, so it is destroyed before the mapping goes away.
  VELTGraphContextDestroy(context);
  munmap(const_cast<void*>(graph), size);
}

// Callers may pass the null pointer that a failed compilation has returned.
TEST(FirstGeneration, RefusesNull) {
  const LogCapture log;
  // The calls run in the order of the list. Sizes and positions are never negative, so -1 can't be
  // mistaken for a real answer.
  const int64_t answers[] = {VELTGraphGetSize(nullptr),
                             VELTGraphGetArgPosition(nullptr, "x"),
                             VELTGraphGetWorkspaceSize(nullptr),
                             VELTGraphExecute(nullptr, nullptr, nullptr),
                             VELTGraphContextGetContextSize(nullptr),
                             VELTGraphContextInitialize(nullptr, nullptr),
                             VELTGraphContextSetDynamicSizes(nullptr, nullptr),
                             VELTGraphContextGetWorkspaceSize(nullptr),
                             VELTGraphContextExecute(nullptr, nullptr, nullptr)};
  EXPECT_THAT(answers, testing::Each(-1));
  // A function that returns a pointer answers with null instead. Destroying that null must be
  // harmless too, so callers can clean up without a check; the last call passes simply by
  // returning.
  EXPECT_EQ(VELTGraphContextCreate(nullptr), nullptr);
  VELTGraphContextDestroy(nullptr);
}

}  // namespace
