// Random models with operations that copy data. Results must not depend on whether tensors share memory.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <random>

namespace velt::test {
namespace {

std::string format_list(const std::vector<int64_t>& numbers) {
  std::string text;
  for (const int64_t n : numbers) text += (text.empty() ? "" : ", ") + std::to_string(n);
  return "[" + text + "]";
}

// Writes a model. Sizes of its values depend on `rows`, which is dynamic with `has_dynamic_size`.
class model_writer {
 public:
  // `has_dynamic_size` changes the types in the text but no random choice, so the same seed, rows
  // and states give the same operations with fixed and open sizes. `values_` holds the actual
  // sizes in both cases.
  model_writer(unsigned seed, int64_t rows, bool has_dynamic_size, bool has_states) : random_(seed) {
    const std::string type = "fp32[" + (has_dynamic_size ? "?" : std::to_string(rows)) + ", 4]";
    // `positive` follows the first element of `x`, so a caller picks the branch of each `cond` by
    // changing that one number.
    text = "function main(x: " + type + ", y: " + type + (has_states ? ", s: state(fp32[3, 4])" : "") +
           ") opset tza18 {\n" +
           "first = slice_by_index(x: x, begin: [0, 0], end: [1, 1], squeeze_mask: [true, true])\n" +
           "positive = greater(x: first, y: 0.0)\n";
    values_ = {{"x", {rows, 4}}, {"y", {rows, 4}}};
    // These are 14 attempts: an operation whose operands don't fit adds nothing, and a split adds
    // two values.
    for (int i = 0; i < 14; ++i) add_operation(has_states);
    text += "return ";
    for (size_t i = 0; i < 3; ++i) {
      // The same value may be drawn more than once; the identity gives each result a name of its
      // own.
      const std::string result = "r" + std::to_string(i), source = random_value().name;
      returned_ += (i ? ", " : "") + result;
      results_ += result + " = identity(x: " + source + ")\n";
    }
    // The text ends with "return ", which has 7 characters, so the identities go in front of it
    // and the names of the results after it.
    text.insert(text.size() - 7, results_);
    text += returned_ + "\n}\n";
  }

  std::string text;

 private:
  // `may_be_dynamic`: the sizes depend on those of the arguments.
  struct value { std::string name; std::vector<int64_t> sizes; bool may_be_dynamic = true; };

  int64_t random_up_to(int64_t last) { return std::uniform_int_distribution<int64_t>(0, last)(random_); }
  // The reference is valid until `values_` grows, so callers copy what they need before they add a
  // value.
  const value& random_value() { return values_[size_t(random_up_to(int64_t(values_.size()) - 1))]; }

  // The name comes from the number of values so far. `x` and `y` take the first two places, so
  // names start at v2. Each name must add one entry to `values_`, or a later name could repeat.
  void add(const std::string& call, std::vector<int64_t> sizes, bool may_be_dynamic = true) {
    const std::string name = "v" + std::to_string(values_.size());
    text += name + " = " + call + "\n";
    values_.push_back({name, std::move(sizes), may_be_dynamic});
  }

  void add_operation(bool has_states) {
    // These are copies because adding a value may move the elements of `values_`.
    const value a = random_value(), b = random_value();
    const int64_t rows = a.sizes[0], columns = a.sizes[1];
    // This opens the argument list; each case that uses it adds its other arguments and the
    // closing bracket.
    const std::string x = "(x: " + a.name;
    // Operations on the state have the numbers from 11 on, so they aren't drawn for models without
    // one.
    switch (random_up_to(has_states ? 13 : 10)) {
      case 0: return add("abs" + x + ")", a.sizes, a.may_be_dynamic);
      case 1:
        if (a.sizes != b.sizes) return add("square" + x + ")", a.sizes, a.may_be_dynamic);
        return add("add" + x + ", y: " + b.name + ")", a.sizes, a.may_be_dynamic || b.may_be_dynamic);
      case 2: {
        const size_t axis = size_t(random_up_to(1));
        // Sizes must agree in the dimension that isn't joined: 3 x 4 and 3 x 1 fit along axis 1
        // and give 3 x 5.
        if (a.sizes[1 - axis] != b.sizes[1 - axis]) return;
        std::vector<int64_t> sizes = a.sizes;
        sizes[axis] += b.sizes[axis];
        return add("concat(values: (" + a.name + ", " + b.name + "), axis: " + std::to_string(axis) + ")", sizes);
      }
      case 3: {
        if (rows == 0 || columns == 0) return;
        // The slice has at least one row and stays inside: with 3 rows and `first` = 1, `count` is
        // 1 or 2.
        const int64_t first = random_up_to(rows - 1), count = 1 + random_up_to(rows - 1 - first),
                      left = random_up_to(columns - 1);
        // The width is rounded up: 4 columns from `left` = 1 in steps of 2 give (4 - 1 - 1) / 2 +
        // 1 = 2, which are columns 1 and 3.
        const int64_t step = 1 + random_up_to(1), width = (columns - left - 1) / step + 1;
        return add("slice_by_index" + x + ", begin: " + format_list({first, left}) +
                       ", end: " + format_list({first + count, columns}) + ", stride: " + format_list({1, step}) + ")",
                   {count, width});
      }
      case 4: return add("transpose" + x + ", perm: [1, 0])", {columns, rows});
      case 5: return add("reverse" + x + ", axes: " + format_list({random_up_to(1)}) + ")", a.sizes, a.may_be_dynamic);
      case 6:
        if (columns % 2) return;
        // Halving the columns doubles the rows, so 3 x 4 becomes 6 x 2. The -1 lets the same text
        // work when the number of rows is open.
        return add("reshape" + x + ", shape: " + format_list({-1, columns / 2}) + ")", {rows * 2, columns / 2});
      case 7: return add("identity" + x + ")", a.sizes, a.may_be_dynamic);
      case 8: {
        if (rows == 0 || rows % 2) return;
        // `add` writes one result per call, so the two halves are written and recorded here. Both
        // get an entry, which keeps the numbering of later names unique.
        const std::string name = "v" + std::to_string(values_.size());
        text += name + ", " + name + "b = split" + x + ", axis: 0, num_splits: 2)\n";
        values_.push_back({name, {rows / 2, columns}});
        values_.push_back({name + "b", {rows / 2, columns}});
        return;
      }
      case 9: return add("slice_by_size" + x + ", begin: [0, 0], size: [-1, 1])", {rows, 1});
      case 10: {
        if (a.sizes != b.sizes) return;
        // The state has the fixed type 3 x 4, so its sum may stand in this branch just when both
        // operands have that type too; otherwise the branches would return different types.
        const std::string result =
            has_states && !a.may_be_dynamic && !b.may_be_dynamic && a.sizes[0] == 3 && a.sizes[1] == 4
                ? "old = read_state(input: s) sum = add(x: old, y: " + b.name + ") return sum"
                : "return " + b.name;
        return add("cond(pred: positive) do { turned = reverse" + x + ") return turned } do { " + result + " }",
                   a.sizes, a.may_be_dynamic || b.may_be_dynamic);
      }
      case 11: return add("read_state(input: s)", {3, 4}, false);
      case 12:
        // At most one value is written: the first suitable one for which the draw gives 1. If
        // there is none, the model stays as it is.
        for (const value& each : values_)
          if (each.sizes == std::vector<int64_t>{3, 4} && !each.may_be_dynamic && random_up_to(1)) {
            text += "write_state(input: s, data: " + each.name + ")\n";
            return;
          }
        return;
      default:
        // The target must be 3 x 4, and the update must have a row and fit inside it.
        if (a.sizes != std::vector<int64_t>{3, 4} || b.sizes[0] > 3 || b.sizes[1] > 4 || b.sizes[0] == 0) return;
        // An update with 2 rows can start at row 0 or 1, so its end never passes row 3.
        const int64_t row = random_up_to(3 - b.sizes[0]);
        add("slice_update" + x + ", update: " + b.name + ", begin: " + format_list({row, 0}) + ", end: " +
                format_list({row + b.sizes[0], b.sizes[1]}) + ")", {3, 4}, a.may_be_dynamic);
        // About half of the updates of fixed size go straight back to the state, so reading,
        // changing and writing it follow each other.
        if (!a.may_be_dynamic && random_up_to(1)) text += "write_state(input: s, data: " + values_.back().name + ")\n";
    }
  }

  std::mt19937 random_;
  std::vector<value> values_;
  std::string results_, returned_;
};

fp32_tensor ascending_rows(int64_t rows, float first) {
  fp32_tensor result{{rows, 4}, std::vector<float>(size_t(rows * 4))};
  std::iota(result.values.begin(), result.values.end(), first);
  return result;
}

// Runs each random model in four variants and expects equal results from all. The first two are
// the baseline: they skip the aliasing pass and use planning mode 0. Variant 0 records the results
// of both runs, and the others are compared with them exactly.
void expect_same_results(bool has_states, int32_t downconvert_mode) {
  for (unsigned seed = 1; seed <= 300; ++seed) {
    // Every fifth seed has a single row, while the state keeps its 3 rows.
    const int64_t rows = seed % 5 == 0 ? 1 : 3;
    std::vector<text_model::arguments> expected;
    for (const int variant : {0, 1, 2, 3}) {
      // The lowest bit opens the sizes, so variants 0 and 1 are the baseline with fixed and open
      // sizes, and 2 and 3 are the same pair with shared memory allowed.
      const bool has_dynamic_size = variant & 1, is_baseline = variant < 2;
      const std::string text = model_writer(seed, rows, has_dynamic_size, has_states).text;
      SCOPED_TRACE(std::to_string(seed) + (is_baseline ? " careful" : "") + (has_dynamic_size ? " open" : "") + "\n" +
                   text);
      model_settings settings;
      settings.downconvert_mode = downconvert_mode;
      settings.planning_mode = is_baseline ? 0 : 2;
      if (is_baseline) settings.skipped_passes = {"aliasing_opt_pass"};
      text_model model(text, settings);
      ASSERT_TRUE(model.ready()) << model.error;
      text_model::arguments arguments{{"x", ascending_rows(rows, 1)}, {"y", ascending_rows(rows, -7)}};
      if (has_states) arguments["s"] = ascending_rows(3, 100);
      for (size_t run = 0; run < 2; ++run) {
        arguments["x"].values[0] = run == 0 ? 1 : -1;      // the second run takes the other branch
        // The results replace the arguments, so the second run starts from what the first one
        // left, and an error in the state would carry over. The code relies on `x` still being
        // among them.
        arguments = model.run(arguments);
        ASSERT_FALSE(arguments.empty()) << model.error;
        if (variant == 0) expected.push_back(arguments);
        ASSERT_EQ(arguments, expected[run]) << "run " << run;
      }
    }
  }
}

TEST(RandomModels, SharedMemoryDoesNotShow) { expect_same_results(false, 0); }
TEST(RandomModels, StatesAreReadAndWrittenInOrder) { expect_same_results(true, 0); }
// The baseline uses the same mode, so half precision is compared with half precision and not with
// the results of the tests above.
TEST(RandomModels, StatesInHalfPrecision) { expect_same_results(true, VELTDataTypeFloat16); }

}  // namespace
}  // namespace velt::test
