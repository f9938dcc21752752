// The compile interface: options, finding the program, validation, and the first generation of it all.
#include "tests/support/hand_made_graph.h"
#include "platform/qef/program.h"
#include "tests/support/messages.h"

#include <velt/graph_v1.h>
#include <velt/velt.hpp>

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

using namespace velt;
using namespace velt::test;
namespace fs = std::filesystem;

namespace {

// Getters and setters are checked together with what they log. Each take() also empties the
// captured log, so an expectation covers only the calls since the previous one.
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
  VELTGraphCompileOptionsSetOutputPath(options, nullptr);
  EXPECT_EQ(VELTGraphCompileOptionsGetOutputPath(options), nullptr);
  VELTGraphCompileOptionShareIOPointer(options, "main", "out", "x");
  EXPECT_TRUE(VELTGraphCompileOptionsGetShapeBounding(options));

  VELTGraphCompileOptionsSetUserData(options, nullptr, "first", 5);
  VELTGraphCompileOptionsSetUserData(options, "__default", "second", 6);
  // The null key and "__default" must not be mixed up: the second call is refused, so the size
  // read back below is the 5 of "first" and not the 6 of "second". The key "__" is accepted
  // although the reserved one begins with it.
  EXPECT_THAT(log.take(), testing::EndsWith(": Attempted to store a reserved key.\n"));
  VELTGraphCompileOptionsSetUserData(options, "__", "short", 5);
  EXPECT_EQ(VELTGraphCompileOptionsGetUserData(options, nullptr).size, 5u);
  EXPECT_EQ(VELTGraphCompileOptionsGetUserData(options, "__").size, 5u);
  EXPECT_EQ(log.take(), "");

  // The size is one byte less than the 224 of complete options, so the getter logs this and
  // answers true without failing.
  EXPECT_TRUE(VELTGraphCompileOptionsGetPreallocateOutputFile({options.data, 223}));
  EXPECT_EQ(log.take(), "VELT Graph: VELTGraphCompileOptionsGetPreallocateOutputFile : graph compile options size too small.");
  VELTGraphOptionsSetSingleThread(nullptr, true);
  EXPECT_EQ(log.take(), "VELT Graph: VELTGraphCompileOptionsSetTargetSingleThread : received NULL graph compile options.");
  VELTGraphCompileOptionsDestroy(options);
}

TEST(Compile, FindsTheProgram) {
  // mkdtemp replaces the X characters in place, so the name must be a writable array and not a
  // pointer to a literal.
  char name[] = "/tmp/velt-compile-XXXXXX";
  const fs::path folder = mkdtemp(name);
  // Creates the folders that lead to the file; without a text the file is empty.
  const auto write = [&](const char* file, const char* text = "") {
    fs::create_directories((folder / file).parent_path());
    std::ofstream(folder / file) << text;
  };
  write("upper/a.QEF");
  write("two/a.qef");
  write("two/b.qef");
  write("one/net.qef", "no program");
  write("one/more/other.qef");

  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  std::string messages;
  VELTGraphCompileOptionsSetMessageLogCallback(
      options, [](uint32_t, const char* text, const char*, void* all) { *static_cast<std::string*>(all) += text; }, &messages);
  const std::string path = folder;
  // A folder must have exactly one .qef file at its top level. The capital extension in upper
  // isn't found that way, but the same file is opened when named directly. In one, the file in the
  // nested folder isn't counted, so net.qef is chosen and fails only when it is parsed.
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
  // The mask 1 leaves out the error's level. Compiling still fails, but the callback isn't called.
  VELTGraphCompileOptionsSetMessageLogMask(options, 1);
  EXPECT_EQ(VELTGraphCompileFromFile_v2("", nullptr, options).data, nullptr);
  EXPECT_EQ(messages, "");

  LogCapture log;
  VELTGraphCompileOptionsSetOutputFD(options, 5);
  VELTGraphCompileFromFile_v2("x", nullptr, options);
  // With a file descriptor as output, start and failure go to the log, which the mask set above
  // doesn't silence.
  EXPECT_EQ(log.take(), "Compiling x to fd=5 initiatedCompiling x to fd=5 failed");
  VELTGraphCompileOptionsDestroy(options);
  fs::remove_all(folder);
}

TEST(Validation, AnswersInADictionary) {
  LogCapture log;
  EXPECT_EQ(VELTConvertTargetSoC("LOCAL"), 10);
  EXPECT_EQ(VELTConvertTargetSoC("SoC2016"), 2016);
  EXPECT_EQ(log.take(), "");
  // An unknown name gives 10, the same as "LOCAL", so only the log tells the two cases apart.
  EXPECT_EQ(VELTConvertTargetSoC("soc1011"), 10);
  EXPECT_THAT(log.take(), testing::HasSubstr("Key not found"));

  VELTValue* request = VELTValueMakeDictionary();
  // Releases the caller's reference once the value is in the dictionary, which leaves releasing
  // the request as the only cleanup at the end.
  const auto add = [&](const char* key, VELTValue* value) { VELTDictionaryAdd(request, key, value), VELTValueRelease(value); };
  // The text belongs to the result, so it is copied before the result is released. A result
  // without an error message gives an empty string.
  const auto message = [&] {
    VELTValue* result = VELTGraphY3Validate(1, request);
    const char* text = VELTValueGetString(VELTDictionaryGet(VELTDictionaryGetNumbered(result, -1), "errorMsg"));
    const std::string copy = text ? text : "";
    VELTValueRelease(result);
    return copy;
  };
  add("QEF", VELTValueMakeData("short", 5));
  // The absent key is reported before the contents of "QEF" matter. With the other keys added to
  // the same request, the five bytes that aren't a program become the error.
  EXPECT_EQ(message(), "VELTGraphY3Validate: `function` key does not exist in input validation parameter dictionary.");
  add("function", VELTValueMakeString("main"));
  add("architecture", VELTValueMakeString("local"));
  add("parameters", VELTValueMakeNumber(0));
  EXPECT_EQ(message(), "[VELT] The QEF program cannot be obtained.");
  VELTValueRelease(request);
}

// Runs a graph without operations in both ways, with a context in the caller's memory and without
// one, and expects 0 for success. The values in z are not checked.
TEST(FirstGeneration, FindsTheSizes) {
  HandMadeGraph made;
  made.output("z", VELTDataTypeFloat32, {4});
  made.input("x", VELTDataTypeFloat32, {4});
  const void* graph = made.image().data;
  EXPECT_EQ(VELTGraphGetSize(graph), static_cast<int64_t>(made.image().size));
  EXPECT_EQ(VELTGraphGetNumInputs(graph, nullptr), 1u);
  // Positions start at 0 and follow the order of declaration. The output z was declared first, so
  // x is 1, and the argument array below has the same order.
  EXPECT_EQ(VELTGraphGetArgPosition(graph, "x"), 1);

  const auto size = static_cast<size_t>(VELTGraphContextGetContextSize(graph));
  // Allocates at least one word more than the context needs and fills everything with a pattern.
  // For a size of 20 that is 4 words, of which the context may touch 0 to 2, and word 3 must keep
  // the pattern.
  std::vector<uint64_t> block(size / 8 + 2, 0x5555555555555555);
  ASSERT_EQ(VELTGraphContextInitialize(block.data(), graph), 0);
  EXPECT_EQ(block[(size + 7) / 8], 0x5555555555555555) << "the context stays inside its block";
  float z[4], x[4] = {};
  void* const arguments[] = {z, x};
  EXPECT_EQ(VELTGraphContextExecute(block.data(), arguments, nullptr), 0);
  EXPECT_EQ(VELTGraphExecute(graph, arguments, nullptr), 0);

  void* context = VELTGraphContextCreate(graph);
  ASSERT_TRUE(context);
  // A name that is no argument gives the largest 32-bit signed integer instead of a position.
  EXPECT_EQ(VELTGraphContextGetArgPosition(context, "y"), 0x7fffffff);
  VELTGraphContextDestroy(context);

  LogCapture log;
  std::unique_ptr<QEF::IRProgram> none;
  // The program is null, so the refusal has to come before anything reads it.
  EXPECT_EQ(GraphCompile(2, std::move(none), "main", nullptr), nullptr);
  EXPECT_EQ(log.take(), "VELT: Cross compilation is not presently supported\n");
}

}  // namespace
