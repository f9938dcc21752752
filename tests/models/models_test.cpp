// Runs every model of this folder that says what it should answer. The cases stand in the model's own comments:
//
//   #> x [2, 2] 1 2 3 4        an input: name, sizes (none for a scalar), values; one value fills the tensor
//   #= y [2] 3 7               an output that is expected, or a state; nan and inf are written so
//   #~ 1e-3                    how far values may be off, relative to 1 + their size (1e-6 when left out)
//   #~16 1e-2                  the same when the model computes in fp16 and in bf16; without it, it is not tried
//
// The lines of one case follow each other without a break. All cases of a model run in one context, one after another,
// and they run "main" until a line "#: name" names another function. An input that a case leaves out is the state that
// the case before has left.
#include "foundation/element.h"
#include "tests/support/files.h"

#include <gtest/gtest.h>
#include <velt/velt.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <map>
#include <numeric>
#include <sstream>

namespace velt {
namespace {

struct Value {
  std::vector<int64_t> sizes;
  std::vector<double> numbers;
  size_t count() const { return std::accumulate(sizes.begin(), sizes.end(), size_t{1}, std::multiplies<>()); }
};

struct Case {
  size_t line = 0;
  std::string function;
  std::map<std::string, Value> inputs, outputs;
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
  bool inside = false;
  for (size_t number = 1; std::getline(file, line); ++number) {
    const std::string mark = line.substr(0, 2), rest = line.size() > 2 ? line.substr(2) : "";
    if (mark == "#:") function = rest.substr(rest.find_first_not_of(' '));
    const bool belongs = mark == "#>" || mark == "#=" || mark == "#~";
    if (belongs && !inside) cases.push_back({number, function, {}, {}});
    inside = belongs;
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
  std::vector<std::byte> bytes(numbers.size() * element_bytes(type) + 1);   // never null: an empty tensor has data too
  with_type(type, [&]<class T>(std::type_identity<T>) {
    for (size_t i = 0; i < numbers.size(); ++i) reinterpret_cast<T*>(bytes.data())[i] = encode<T>(numbers[i]);
  });
  return bytes;
}

std::vector<double> decode_all(const VELTTensor& tensor, size_t count) {
  std::vector<double> numbers(count);
  with_type(tensor.data_type, [&]<class T>(std::type_identity<T>) {
    std::vector<ptrdiff_t> index(tensor.rank);
    for (size_t i = 0; i < count; ++i) {
      size_t rest = i;
      ptrdiff_t offset = 0;
      for (size_t k = tensor.rank; k-- > 0;) {
        offset += static_cast<ptrdiff_t>(rest % tensor.size[k]) * tensor.stride[k];
        rest /= tensor.size[k];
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

class CompiledModel {
 public:
  explicit CompiledModel(const std::string& path, int32_t downconvert_mode = 0, bool bounds_shapes = false) {
    const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
    VELTGraphCompileOptionsSetDownconvertMode(options, downconvert_mode);
    VELTGraphCompileOptionsSetShapeBounding(options, bounds_shapes);
    graph_ = VELTGraphCompileFromFile_v2(path.c_str(), nullptr, options);
    VELTGraphCompileOptionsDestroy(options);
    if (!graph_.data) return;
    context_ = VELTGraphContextMake(graph_);
    VELTGraphContextSetArgumentType(context_, VELTGraphArgumentTypeTensor);
    VELTGraphContextSetInternalValidation(context_, 1);
  }
  ~CompiledModel() {
    if (context_.data) VELTGraphContextDestroy_v2(context_);
    std::free(const_cast<void*>(graph_.data));
  }
  bool ready() const { return context_.data; }

  // Results go into memory of the library, or of the caller, which has no byte more than they need.
  void run(const Case& test, bool into_own_memory = false) {
    SCOPED_TRACE("line " + std::to_string(test.line));
    const char* function = test.function.c_str();
    const uint64_t count = VELTGraphGetArgumentCount(graph_, function);
    const uint64_t outputs = VELTGraphGetOutputCount(graph_, function);
    std::vector<const char*> names(count);
    ASSERT_EQ(VELTGraphGetArgumentNames(graph_, function, count, names.data()), 0);
    std::vector<VELTTensor> tensors(count);
    std::vector<std::vector<std::byte>> data(count);
    std::vector<velt_graph_argument_t> arguments(count);
    for (size_t i = 0; i < count; ++i) {
      ASSERT_EQ(VELTGraphGetTensor(graph_, function, names[i], false, &tensors[i]), 0) << names[i];
      arguments[i] = {&tensors[i], sizeof tensors[i]};
      if (i >= outputs) {
        const auto& given = test.inputs.contains(names[i]) ? test.inputs : left_;
        ASSERT_TRUE(given.contains(names[i])) << names[i];
        bind(tensors[i], given.at(names[i]), data[i]);
      } else if (into_own_memory && test.outputs.contains(names[i])) {
        const Value& expected = test.outputs.at(names[i]);
        bind(tensors[i], {expected.sizes, std::vector<double>(expected.count(), -1)}, data[i]);
      }
    }
    ASSERT_EQ(VELTGraphContextExecute_v2(context_, function, count, arguments.data(), 0, nullptr), 0);
    for (size_t i = 0; i < count; ++i) {
      if (test.outputs.contains(names[i])) expect(names[i], tensors[i], test.outputs.at(names[i]), test.tolerance);
      if (i < outputs) continue;
      Value& left = left_[names[i]];
      left.sizes.assign(tensors[i].size, tensors[i].size + tensors[i].rank);
      left.numbers = decode_all(tensors[i], left.count());
    }
    for (const auto& [name, value] : test.outputs)
      EXPECT_TRUE(std::find(names.begin(), names.end(), name) != names.end()) << "no output " << name;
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

  static void expect(const std::string& name, const VELTTensor& tensor, const Value& value, double tolerance) {
    ASSERT_EQ(std::vector<int64_t>(tensor.size, tensor.size + tensor.rank), value.sizes) << name;
    const std::vector<double> got = decode_all(tensor, value.count());
    for (size_t i = 0; i < got.size(); ++i)
      EXPECT_TRUE(close(got[i], value.numbers[i], tolerance))
          << name << "[" << i << "] is " << got[i] << ", not " << value.numbers[i];
  }

  velt_graph_t graph_{};
  velt_graph_context_t context_{};
  std::map<std::string, Value> left_;              // the inputs as the last case has left them
};

std::vector<std::string> model_names() {
  std::vector<std::string> names;
  const std::filesystem::path folder = "tests/models";
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
    if (entry.path().extension() == ".qef" && !read_cases(entry.path()).empty())
      names.push_back(std::filesystem::relative(entry.path(), folder));
  std::sort(names.begin(), names.end());
  return names;
}

class Models : public testing::TestWithParam<std::string> {};

TEST_P(Models, AnswersAsItSays) {
  const std::string path = "tests/models/" + GetParam();
  CompiledModel compiled(path);
  ASSERT_TRUE(compiled.ready());
  for (const Case& test : read_cases(path)) compiled.run(test);
}

TEST_P(Models, AnswersIntoMemoryOfTheCaller) {
  const std::string path = "tests/models/" + GetParam();
  CompiledModel compiled(path);
  ASSERT_TRUE(compiled.ready());
  for (const Case& test : read_cases(path)) compiled.run(test, true);
}

// The model with what its functions do in both branches of a `cond`; those that write states stay as they are.
std::string in_branches(const std::string& path) {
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
      const bool stays = body.find("write_state(") != body.npos;
      text += head + (stays ? body : results + " = cond(pred: in_a_branch)\n" + branch + branch + "return " + results) +
              "}\n";
      head.clear();
    }
  }
  return text;
}

TEST_P(Models, AnswersTheSameInABranch) {
  const std::string path = "tests/models/" + GetParam(), text = in_branches(path);
  // Data lies beside the model, and no function can be called from two places.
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

// fp16 between arguments of the old type; bf16 only with arguments of its own on this processor.
TEST_P(Models, StaysNearInHalfPrecision) {
  const std::string path = "tests/models/" + GetParam();
  std::vector<Case> cases = read_cases(path);
  std::erase_if(cases, [](const Case& test) { return test.half_tolerance == 0; });
  for (const int32_t mode : {int32_t(VELTDataTypeFloat16), int32_t(VELTDataTypeBFloat16 | 1u << 31)}) {
    if (cases.empty()) break;
    CompiledModel compiled(path, mode);
    ASSERT_TRUE(compiled.ready());
    for (Case test : cases) {
      test.tolerance = test.half_tolerance * (mode < 0 ? 8 : 1);   // bf16 has three bits less
      compiled.run(test);
    }
  }
}

// The second case asks for other sizes than the first, which memory for the largest has room for.
TEST(BoundedShapes, FollowTheValuesOfEveryExecution) {
  for (const std::string path :
       {"tests/models/data_movement/slice_by_index.qef", "tests/models/control/bounds.qef"}) {
    CompiledModel compiled(path, 0, true);
    ASSERT_TRUE(compiled.ready());
    for (const Case& test : read_cases(path)) compiled.run(test);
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
