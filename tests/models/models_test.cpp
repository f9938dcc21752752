// Executes all models of this folder that contain test cases. The cases are written in comments of the model:
//
//   #> x [2, 2] 1 2 3 4        an input: name, sizes (none for a scalar), values; a single value fills the tensor
//   #= y [2] 3 7               the expected value of an output or state, possibly nan or inf
//   #~ 1e-3                    the tolerance, relative to 1 + |value| (default: 1e-6)
//   #~16 1e-2                  the tolerance for computing in fp16 and bf16 (default: not tested)
//
// A case is a sequence of such lines without other lines between them. All cases of a model are executed one after
// another in the same context. They execute "main", or the function in the last line "#: name" before them. An input
// that a case leaves out is a state: it keeps the value from the previous case.
#include "foundation/element.h"
#include "graph/ir/kernel_info.h"
#include "tests/support/files.h"

#include <gtest/gtest.h>
#include <velt/velt.h>

#include <fenv.h>
#include <malloc.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <numeric>
#include <set>
#include <sstream>

namespace velt {
namespace {

struct Value {
  std::vector<int64_t> sizes;
  std::vector<double> numbers;
  size_t count() const { return std::accumulate(sizes.begin(), sizes.end(), size_t{1}, std::multiplies<>()); }
};

using Values = std::map<std::string, Value>;

struct Case {
  size_t line = 0;
  std::string function;
  Values inputs, outputs;
  double tolerance = 1e-6, half_tolerance = 0;
};

double read_number(const std::string& word) {
  if (word == "true" || word == "false") return word == "true";
  return std::strtod(word.c_str(), nullptr);
}

std::pair<std::string, Value> read_value(const std::string& text) {
  std::istringstream words(text);
  std::string name, word;
  Value value;
  words >> name >> std::ws;
  if (words.peek() == '[') {
    words.get();
    while (words >> word) {
      if (word[0] == ']') break;
      value.sizes.push_back(std::stoll(word));
      if (word.back() == ']') break;
    }
  }
  while (words >> word) value.numbers.push_back(read_number(word));
  if (value.numbers.size() == 1) value.numbers.resize(value.count(), value.numbers[0]);
  EXPECT_EQ(value.numbers.size(), value.count()) << text;
  return {name, value};
}

std::vector<Case> read_cases(const std::filesystem::path& path) {
  std::vector<Case> cases;
  std::string function = "main";
  std::ifstream file(path);
  std::string line;
  bool is_in_case = false;
  for (size_t number = 1; std::getline(file, line); ++number) {
    const std::string mark = line.substr(0, 2), rest = line.size() > 2 ? line.substr(2) : "";
    if (mark == "#:") function = rest.substr(rest.find_first_not_of(' '));
    const bool is_case_line = mark == "#>" || mark == "#=" || mark == "#~";
    if (is_case_line && !is_in_case) cases.push_back({number, function, {}, {}});
    is_in_case = is_case_line;
    if (mark == "#>") cases.back().inputs.insert(read_value(rest));
    if (mark == "#=") cases.back().outputs.insert(read_value(rest));
    if (mark == "#~")
      (rest.starts_with("16 ") ? cases.back().half_tolerance : cases.back().tolerance) =
          std::stod(rest.substr(rest.find(' ')));
  }
  return cases;
}

template <class T> T encode(double x) {
  if constexpr (std::is_same_v<T, half>) return to_half(static_cast<float>(x));
  else if constexpr (std::is_same_v<T, bf16>) return to_bf16(static_cast<float>(x));
  else if constexpr (std::is_same_v<T, boolean>) return {x != 0};
  else return static_cast<T>(x);
}

template <class T> double decode(T x) {
  if constexpr (std::is_arithmetic_v<T>) return static_cast<double>(x);
  else return to_float(x);
}

std::vector<std::byte> encode_all(VELTDataType type, const std::vector<double>& numbers) {
  // never null: empty tensors have a data pointer, too
  std::vector<std::byte> bytes(numbers.size() * element_bytes(type) + 1);
  dispatch_by_type(type, [&]<class T>(std::type_identity<T>) {
    for (size_t i = 0; i < numbers.size(); ++i) reinterpret_cast<T*>(bytes.data())[i] = encode<T>(numbers[i]);
  });
  return bytes;
}

std::vector<double> decode_all(const VELTTensor& tensor, size_t count) {
  std::vector<double> numbers(count);
  dispatch_by_type(tensor.data_type, [&]<class T>(std::type_identity<T>) {
    std::vector<ptrdiff_t> index(tensor.rank);
    for (size_t i = 0; i < count; ++i) {
      size_t remaining_index = i;
      ptrdiff_t offset = 0;
      for (size_t k = tensor.rank; k-- > 0;) {
        offset += static_cast<ptrdiff_t>(remaining_index % tensor.size[k]) * tensor.stride[k];
        remaining_index /= tensor.size[k];
      }
      numbers[i] = decode(static_cast<const T*>(tensor.data)[offset]);
    }
  });
  return numbers;
}

bool close(double a, double b, double tolerance) {
  if (std::isnan(a) || std::isnan(b)) return std::isnan(a) && std::isnan(b);
  return a == b || std::fabs(a - b) <= tolerance * (1 + std::fabs(b));
}

// The arguments of a function after its execution. Those in memory of the library are valid until the next execution in
// the same context.
struct ExecutionResult {
  bool is_refused = true;
  std::vector<const char*> names;
  std::vector<VELTTensor> tensors;
  std::vector<std::vector<std::byte>> data;

  Values values() const {
    Values values_by_name;
    for (size_t i = 0; i < tensors.size() && !is_refused; ++i) {
      Value& value = values_by_name[names[i]];
      value.sizes.assign(tensors[i].size, tensors[i].size + tensors[i].rank);
      value.numbers = decode_all(tensors[i], value.count());
    }
    return values_by_name;
  }
};

class CompiledModel {
 public:
  // Destroys `options`.
  explicit CompiledModel(const std::string& path, int32_t downconvert_mode = 0, bool bounds_shapes = false,
                         velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault()) {
    VELTGraphCompileOptionsSetDownconvertMode(options, downconvert_mode);
    VELTGraphCompileOptionsSetShapeBounding(options, bounds_shapes);
    graph_ = VELTGraphCompileFromFile_v2(path.c_str(), nullptr, options);
    VELTGraphCompileOptionsDestroy(options);
    if (graph_.data) context_ = make_context();
  }
  // Takes over a graph whose memory is from malloc.
  explicit CompiledModel(velt_graph_t graph) : graph_(graph), context_(make_context()) {}
  ~CompiledModel() {
    if (context_.data) VELTGraphContextDestroy_v2(context_);
    std::free(const_cast<void*>(graph_.data));
  }
  bool ready() const { return context_.data; }
  velt_graph_t graph() const { return graph_; }
  velt_graph_context_t context() const { return context_; }

  velt_graph_context_t make_context() const {
    const velt_graph_context_t context = VELTGraphContextMake(graph_);
    VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
    VELTGraphContextSetInternalValidation(context, 1);
    return context;
  }

  // The library allocates the outputs, unless `results` has their sizes: then they are written into memory of exactly
  // these sizes. If `context` is null, executes the graph without a context, which fails if sizes are dynamic.
  ExecutionResult execute(velt_graph_context_t context, const std::string& name, const Values& inputs,
                          const Values& results = {}) const {
    const char* function = name.c_str();
    const uint64_t count = VELTGraphGetArgumentCount(graph_, function);
    const uint64_t outputs = VELTGraphGetOutputCount(graph_, function);
    ExecutionResult answer{true, std::vector<const char*>(count), std::vector<VELTTensor>(count), {}};
    answer.data.resize(count);
    EXPECT_EQ(VELTGraphGetArgumentNames(graph_, function, count, answer.names.data()), 0);
    std::vector<velt_graph_argument_t> arguments(count);
    for (size_t i = 0; i < count; ++i) {
      const char* const argument = answer.names[i];
      VELTTensor& tensor = answer.tensors[i];
      EXPECT_EQ(VELTGraphGetTensor(graph_, function, argument, false, &tensor), 0) << argument;
      arguments[i] = {&tensor, sizeof tensor};
      if (i >= outputs) {
        EXPECT_TRUE(inputs.contains(argument)) << argument;
        if (inputs.contains(argument)) bind(tensor, inputs.at(argument), answer.data[i]);
      } else if (results.contains(argument)) {
        const Value& expected = results.at(argument);
        bind(tensor, {expected.sizes, std::vector<double>(expected.count(), -1)}, answer.data[i]);
      }
    }
    if (!context.data)
      for (size_t i = 0; i < count; ++i) arguments[i] = {answer.tensors[i].data, answer.tensors[i].data_size_in_bytes};
    feenableexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW);       // many numeric programs trap these exceptions
    if (!context.data) fesetround(FE_UPWARD);                      // must not change results
    answer.is_refused =
        (context.data ? VELTGraphContextExecute_v2(context, function, count, arguments.data(), 0, nullptr)
                      : VELTGraphExecute_v2(graph_, function, count, arguments.data(), 0, nullptr)) != 0;
    fesetround(FE_TONEAREST);
    fedisableexcept(FE_ALL_EXCEPT);
    return answer;
  }

  // Runs all cases in a model's file.
  void run_cases(const std::string& path, bool uses_user_memory = false) {
    ASSERT_TRUE(ready());
    for (const Case& test : read_cases(path)) run(test, uses_user_memory);
  }

  void run(const Case& test, bool uses_user_memory = false) {
    SCOPED_TRACE("line " + std::to_string(test.line));
    Values inputs = test.inputs;
    inputs.insert(left_.begin(), left_.end());
    const ExecutionResult got = execute(context_, test.function, inputs, uses_user_memory ? test.outputs : Values());
    ASSERT_FALSE(got.is_refused);
    const ExecutionResult alone =
        uses_user_memory ? execute({}, test.function, inputs, test.outputs) : ExecutionResult();
    EXPECT_TRUE(alone.is_refused || alone.data == got.data);
    left_ = got.values();
    for (const auto& [name, value] : test.outputs) {
      ASSERT_TRUE(left_.contains(name)) << "no output " << name;
      expect(name, left_.at(name), value, test.tolerance);
    }
  }

 private:
  static void bind(VELTTensor& tensor, const Value& value, std::vector<std::byte>& data) {
    ASSERT_EQ(tensor.rank, value.sizes.size());
    int64_t stride = 1;
    for (size_t k = tensor.rank; k-- > 0; stride *= value.sizes[k]) {
      tensor.size[k] = value.sizes[k];
      tensor.stride[k] = stride;
    }
    data = encode_all(tensor.data_type, value.numbers);
    tensor.data = data.data();
    tensor.data_size_in_bytes = data.size() - 1;
  }

  static void expect(const std::string& name, const Value& got, const Value& value, double tolerance) {
    ASSERT_EQ(got.sizes, value.sizes) << name;
    for (size_t i = 0; i < got.numbers.size(); ++i)
      EXPECT_TRUE(close(got.numbers[i], value.numbers[i], tolerance))
          << name << "[" << i << "] is " << got.numbers[i] << ", not " << value.numbers[i];
  }

  velt_graph_t graph_{};
  velt_graph_context_t context_{};
  Values left_;                                    // arguments after the last case
};

std::vector<std::string> model_names() {
  std::vector<std::string> names;
  const std::filesystem::path folder = "tests/models";
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
    if (entry.path().extension() == ".qef") names.push_back(entry.path().lexically_relative(folder));
  std::sort(names.begin(), names.end());
  return names;
}

class Models : public testing::TestWithParam<std::string> {};

TEST_P(Models, AnswersAsItSays) {
  const std::string path = "tests/models/" + GetParam();
  CompiledModel(path).run_cases(path);
}

TEST_P(Models, AnswersIntoMemoryOfTheCaller) {
  const std::string path = "tests/models/" + GetParam();
  CompiledModel(path).run_cases(path, true);
}

// Compiles with debug descriptions, for a single thread, which selects other kernels for some operations, and with
// constants in a separate weights file.
TEST_P(Models, AnswersTheSameWithOtherOptions) {
  const std::string path = "tests/models/" + GetParam();
  const test::TemporaryFolder folder;
  const std::string file = folder.path / "weights";
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  VELTGraphCompileOptionsSetGenerateDebugInfo(options, true);
  VELTGraphCompileOptionsSetTargetSingleThread(options, true);
  VELTGraphCompileOptionsSetWeightsPathWithPermissions(options, file.c_str(), 0600);
  CompiledModel compiled(path, 0, false, options);
  ASSERT_TRUE(compiled.ready());
  const size_t size = std::filesystem::file_size(file);
  std::vector<std::max_align_t> weights(size / sizeof(std::max_align_t) + 1);
  std::ifstream(file, std::ios::binary).read(reinterpret_cast<char*>(weights.data()), std::streamsize(size));
  ASSERT_EQ(VELTGraphContextSetWeights(compiled.context(), weights.data(), size), 0);
  for (const Case& test : read_cases(path)) compiled.run(test);
}

// The bytes of a graph must not depend on uninitialized memory: new weights are only accepted if compiling the program
// again gives the same graph.
TEST_P(Models, CompilesToTheSameBytes) {
  std::vector<std::string> images;
  for (const int garbage : {0, 85}) {
    mallopt(M_PERTURB, garbage);
    const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
    VELTGraphCompileOptionsSetGenerateDebugInfo(options, true);
    const CompiledModel compiled("tests/models/" + GetParam(), 0, false, options);
    const velt_graph_t graph = compiled.graph();
    images.emplace_back(static_cast<const char*>(graph.data), graph.size);
  }
  mallopt(M_PERTURB, 0);
  EXPECT_TRUE(images[0] == images[1]);
}

// Returns the inputs of a case with all dynamic sizes multiplied by `factor`. Their values repeat those of the case,
// beginning with value number `first`.
Values resize_inputs(const CompiledModel& model, const Case& test, double factor, size_t first) {
  Values inputs = test.inputs;
  for (auto& [name, value] : inputs) {
    VELTTensor tensor{};
    EXPECT_EQ(VELTGraphGetTensor(model.graph(), test.function.c_str(), name.c_str(), false, &tensor), 0) << name;
    for (size_t k = 0; k < tensor.rank; ++k)
      if (tensor.size[k] < 0) value.sizes[k] = std::lround(static_cast<double>(value.sizes[k]) * factor);
    const std::vector<double> original = std::exchange(value.numbers, {});
    value.numbers.resize(value.count());
    for (size_t i = 0; i < value.numbers.size() && !original.empty(); ++i)
      value.numbers[i] = original[(first + i) % original.size()];
  }
  return inputs;
}

std::string difference(const Values& got, const Values& expected) {
  for (const auto& [name, value] : expected) {
    const auto found = got.find(name);
    if (found == got.end()) return "refused";
    const Value& other = found->second;
    if (other.sizes != value.sizes) return name + " has other sizes";
    for (size_t i = 0; i < value.numbers.size(); ++i)
      if (std::memcmp(&other.numbers[i], &value.numbers[i], sizeof(double)) != 0)
        return name + "[" + std::to_string(i) + "] is " + std::to_string(other.numbers[i]) + ", not " +
               std::to_string(value.numbers[i]);
  }
  return got.size() == expected.size() ? "" : "answered";
}

// Two contexts execute all cases with several factors for dynamic sizes. At each step, both execute the same case, but
// with different factors. Functions that `one` calls are executed by `other`. Whatever a context has executed before,
// its results have the same bits as those of a new context, or both fail.
TEST_P(Models, AnswersAsANewContextWould) {
  const std::string path = "tests/models/" + GetParam();
  const CompiledModel compiled(path);
  ASSERT_TRUE(compiled.ready());
  const auto make_context = [&] {
    const velt_graph_context_t context = compiled.make_context();
    VELTGraphContextSetMessageLogMask(context, 0);
    return context;
  };
  std::vector<Case> cases = read_cases(path);
  for (size_t i = 1; i < cases.size(); ++i)                // adds states that the previous case has set
    if (cases[i].function == cases[i - 1].function)
      cases[i].inputs.insert(cases[i - 1].inputs.begin(), cases[i - 1].inputs.end());

  struct Run {
    std::string name, function;
    Values inputs, expected;
  };
  std::vector<Run> runs;
  for (const double factor : {1., 3., 0., .5})
    for (const Case& test : cases) {
      const Values inputs = resize_inputs(compiled, test, factor, runs.size() / cases.size());
      const velt_graph_context_t fresh = make_context();
      runs.push_back({"line " + std::to_string(test.line) + ", sizes times " + std::to_string(factor), test.function,
                      inputs, compiled.execute(fresh, test.function, inputs).values()});
      VELTGraphContextDestroy_v2(fresh);
    }

  const velt_graph_context_t one = make_context(), other = make_context();
  VELTGraphContextReplaceAllFunctions(one, other);
  VELTGraphContextSetAdvancedWorkspaceReuse(other, 1);
  for (size_t i = 0; i < 2 * runs.size(); ++i) {
    const bool uses_user_memory = (i + i / runs.size()) % 2;
    const auto run = [&](velt_graph_context_t context, const Run& expected_run) {
      return compiled.execute(context, expected_run.function, expected_run.inputs,
                              uses_user_memory ? expected_run.expected : Values());
    };
    const Run &first = runs[i % runs.size()], &second = runs[(i + cases.size()) % runs.size()];
    const ExecutionResult answer = run(one, first), other_answer = run(other, second);
    EXPECT_EQ(difference(answer.values(), first.expected), "") << first.name;
    EXPECT_EQ(difference(other_answer.values(), second.expected), "") << second.name;
  }
  for (const velt_graph_context_t context : {one, other}) VELTGraphContextDestroy_v2(context);
}

// Returns the model's text with the body of each function in both branches of a `cond`. Functions that write states
// stay unchanged.
std::string move_into_branches(const std::string& path) {
  std::ifstream file(path);
  std::string text, head, body, line;
  while (std::getline(file, line)) {
    const size_t inputs_end = line.find(") opset");
    if (line.starts_with("function ") && line.ends_with("{") && inputs_end != line.npos) {
      head = line.insert(inputs_end, line[inputs_end - 1] == '(' ? "in_a_branch: bool" : ", in_a_branch: bool") + "\n";
      body.clear();
    } else if (head.empty() || line != "}") {
      (head.empty() ? text : body) += line + "\n";
    } else {
      const std::string results = body.substr(body.rfind("return ") + 7), branch = "do {\n" + body + "}\n";
      const bool writes_states = body.find("write_state(") != body.npos;
      text +=
          head +
          (writes_states ? body : results + " = cond(pred: in_a_branch)\n" + branch + branch + "return " + results) +
          "}\n";
      head.clear();
    }
  }
  return text;
}

TEST_P(Models, AnswersTheSameInABranch) {
  const std::string path = "tests/models/" + GetParam(), text = move_into_branches(path);
  // Constants in files are found next to the model, and a function can't be called twice.
  if (text.find(" from \"") != text.npos || text.find(" call(") != text.npos) return;
  const test::TemporaryFolder folder;
  const std::string moved = folder.path / "model.qef";
  std::ofstream(moved) << text;
  CompiledModel compiled(moved);
  ASSERT_TRUE(compiled.ready());
  for (Case test : read_cases(path)) {
    test.inputs["in_a_branch"] = {{}, {double(test.line % 2)}};
    compiled.run(test);
  }
}

// Computes in fp16 with fp32 arguments, and in bf16 with bf16 arguments, since this target only supports bf16 with
// converted arguments.
TEST_P(Models, StaysNearInHalfPrecision) {
  const std::string path = "tests/models/" + GetParam();
  std::vector<Case> cases = read_cases(path);
  std::erase_if(cases, [](const Case& test) { return test.half_tolerance == 0; });
  for (const int32_t mode : {int32_t(VELTDataTypeFloat16), int32_t(VELTDataTypeBFloat16 | 1u << 31)}) {
    if (cases.empty()) break;
    CompiledModel compiled(path, mode);
    ASSERT_TRUE(compiled.ready());
    for (Case test : cases) {
      test.tolerance = test.half_tolerance * (mode < 0 ? 8 : 1);   // bf16 has 3 bits less precision
      compiled.run(test);
    }
  }
}

// The second case has results of other sizes than the first. Memory for the largest possible sizes has to be sufficient
// for both.
TEST(BoundedShapes, FollowTheValuesOfEveryExecution) {
  for (const std::string path :
       {"tests/models/data_movement/slice_by_index.qef", "tests/models/control/bounds.qef",
        "tests/models/control/called_bounds.qef"})
    CompiledModel(path, 0, true).run_cases(path);
}

// Programs save graphs, and run them with later versions of the library. The archives in saved_graphs/ contain graphs
// of earlier versions, each with its model. CMake extracts them next to this program. Once a kernel is released, never
// replace the graphs that contain it. If a correction changes results, only change the expected values in the models.

std::filesystem::path program_folder() { return std::filesystem::read_symlink("/proc/self/exe").parent_path(); }

std::set<std::string> saved_models() {
  std::set<std::string> paths;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(program_folder() / "saved_graphs"))
    if (entry.path().extension() == ".qef") paths.insert(entry.path());
  return paths;
}

CompiledModel load_saved_graph(std::filesystem::path model) {
  model.replace_extension(".velt");
  const size_t size = std::filesystem::file_size(model);
  char* const data = static_cast<char*>(std::malloc(size));
  std::ifstream(model, std::ios::binary).read(data, std::streamsize(size));
  return CompiledModel(velt_graph_t{data, size});
}

TEST(SavedGraphs, StillRun) {
  for (const std::string& model : saved_models()) {
    SCOPED_TRACE("An earlier version has compiled the graph of " + model);
    load_saved_graph(model).run_cases(model);
  }
  if (HasFailure())
    ADD_FAILURE() << "Users may have saved such graphs, so they must still run. Keep the ids and records of all kernels "
                     "that they contain, and add another kernel id for a new record.";
}

std::set<std::string> kernel_names(velt_graph_t graph) {
  GraphView view;
  init_graph_sections(view, graph.data, graph.size);
  std::set<std::string> names;
  for (const IR::SerializedOperationV3& op : view.operations) names.insert(get_kernel_name(op.kernel_id));
  return names;
}

// If a model has a kernel that no saved graph contains, writes its graph for a new archive.
TEST(SavedGraphs, ContainAllKernels) {
  std::set<std::string> saved_kernels;
  for (const std::string& model : saved_models()) saved_kernels.merge(kernel_names(load_saved_graph(model).graph()));
  for (const std::string& name : model_names()) {
    const std::filesystem::path path = "tests/models/" + name, model = path.filename(), graph = model.stem() += ".velt";
    const CompiledModel compiled(path);
    ASSERT_TRUE(compiled.ready()) << path;
    std::string new_kernel;
    for (const std::string& kernel : kernel_names(compiled.graph()))
      if (saved_kernels.insert(kernel).second) new_kernel = kernel;
    if (new_kernel.empty()) continue;
    const std::filesystem::path folder = program_folder() / "new_graphs" / new_kernel;
    std::filesystem::create_directories(folder);
    std::filesystem::copy_file(path, folder / model, std::filesystem::copy_options::overwrite_existing);
    std::ofstream(folder / graph, std::ios::binary)
        .write(static_cast<const char*>(compiled.graph().data), std::streamsize(compiled.graph().size));
    ADD_FAILURE() << "No saved graph contains " << new_kernel << ". Save the graph of " << path << ":\n  tar -C "
                  << folder << " -cJf tests/models/saved_graphs/" << new_kernel << ".tar.xz " << model << " " << graph;
  }
}

std::string test_name(const testing::TestParamInfo<std::string>& info) {
  std::string name = info.param.substr(0, info.param.size() - 4);
  for (char& c : name)
    if (!std::isalnum(static_cast<unsigned char>(c))) c = '_';
  return name;
}

INSTANTIATE_TEST_SUITE_P(All, Models, testing::ValuesIn(model_names()), test_name);

}  // namespace
}  // namespace velt
