// Einsum: random equations are compared with the definition, and invalid equations and records are rejected.
#include "ops/matmul/records.h"
#include "tests/support/hand_made_graph.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace velt::test {
namespace {

// Each letter names the dimension of the tensor at the same position. A dimension may have size 1
// although its letter has a larger range, and is then broadcast.
struct operand { std::string letters; fp32_tensor tensor; };

// Computes an einsum by its definition: a loop over all combinations of indices. `sizes` are the ranges of the letters.
fp32_tensor evaluate(const std::string& result_letters, const std::vector<operand>& operands,
                     const std::map<char, int64_t>& sizes) {
  fp32_tensor out;
  for (const char c : result_letters) out.sizes.push_back(sizes.at(c));
  const auto total_size = [](const auto& range, auto size) {
    size_t n = 1;
    for (const auto& item : range) n *= static_cast<size_t>(size(item));
    return n;
  };
  // Sums are kept in double, so that rounding in the reference stays far below the tolerance of
  // the test. If the result has no letters, the product over no sizes is 1, which leaves room for
  // a scalar.
  std::vector<double> sums(total_size(out.sizes, [](int64_t n) { return n; }));
  const size_t position_count = total_size(sizes, [](const auto& entry) { return entry.second; });
  // The position is read as a number whose digits are the indices, with the first letter changing
  // fastest. With a = 2 and b = 3, position 3 gives a = 3 % 2 = 1 and then b = 1 % 3 = 1.
  for (size_t position = 0; position < position_count; ++position) {
    std::map<char, int64_t> indices;
    int64_t remaining = static_cast<int64_t>(position);
    for (const auto& [letter, n] : sizes) indices[letter] = remaining % n, remaining /= n;
    // Turns indices into a row-major offset: for dims [2, 3] and indices 1 and 2 it is 1 * 3 + 2 =
    // 5. A dimension of size 1 adds index 0, which repeats its element for broadcasting. A letter
    // that occurs twice uses the same index twice and so reads a diagonal.
    const auto offset = [&](const std::string& letters, const std::vector<int64_t>& dims) {
      int64_t index = 0;
      for (size_t i = 0; i < letters.size(); ++i) index = index * dims[i] + (dims[i] == 1 ? 0 : indices[letters[i]]);
      return static_cast<size_t>(index);
    };
    double product = 1;
    for (const operand& value : operands) product *= value.tensor.values[offset(value.letters, value.tensor.sizes)];
    // Positions that differ only in letters missing from the result have the same offset here.
    // That is what sums over these letters.
    sums[offset(result_letters, out.sizes)] += product;
  }
  out.values.assign(sums.begin(), sums.end());
  return out;
}

TEST(Einsum, EqualsItsDefinition) {
  // The fixed seed makes each run test the same equations. A draw that is added or removed below
  // changes all cases after it.
  std::mt19937 random(12);
  const auto random_below = [&](size_t n) { return random() % n; };
  for (int repetition = 0; repetition < 400; ++repetition) {
    std::map<char, int64_t> sizes;
    std::vector<operand> values(1 + (random_below(4) != 0));
    const size_t letters = 2 + random_below(4);
    for (operand& value : values)
      for (size_t i = 0, rank = 1 + random_below(4); i < rank; ++i)
        value.letters += static_cast<char>('a' + random_below(letters));
    // emplace keeps the first size drawn for a letter, so all dimensions with this letter agree.
    // Sizes are mostly 1 to 5, but one draw in eight is from 1 to 20.
    for (const operand& value : values)
      for (const char c : value.letters)
        sizes.emplace(c, 1 + static_cast<int64_t>(random_below(random_below(8) ? 5 : 20)));
    // About a third of the letters are left out and thus summed. The others are inserted at random
    // places, so the result may be in any order.
    std::string result;
    for (const auto& [letter, n] : sizes)
      if (random_below(3)) result.insert(random_below(result.size() + 1), 1, letter);
    // With two operands, a letter of the result may have size 1 in one of them, which is then broadcast.
    for (const char c : result) {
      if (values.size() < 2 || random_below(4)) continue;
      const auto has_letter = [&](const operand& value) { return value.letters.find(c) != std::string::npos; };
      // Until the types are written, tensor.sizes serves as a list of marks: a negated letter
      // means that this operand gets size 1 for it. Only one operand is marked, so the other one
      // still has the full size that the result needs.
      if (has_letter(values[0]) && has_letter(values[1])) values[random_below(2)].tensor.sizes.push_back(-c);
    }
    std::string arguments, names, equation;
    text_model::arguments inputs;
    const bool is_dynamic = random_below(3) == 0;
    for (size_t v = 0; v < values.size(); ++v) {
      // Takes the marks out and leaves the list empty, since the real sizes are appended to the
      // same vector next.
      const std::vector<int64_t> broadcast_letters = std::exchange(values[v].tensor.sizes, {});
      const std::string name = v ? "y" : "x";
      std::string type;
      size_t count = 1;
      for (const char c : values[v].letters) {
        const int64_t n = std::ranges::count(broadcast_letters, -c) ? 1 : sizes.at(c);
        values[v].tensor.sizes.push_back(n);
        // Dynamic models declare only the rank, and the sizes arrive with the inputs. The equation
        // and the expected result stay the same.
        type += (type.empty() ? "" : ", ") + (is_dynamic ? "?" : std::to_string(n));
        count *= static_cast<size_t>(n);
      }
      // The values are multiples of 0.001 from -1 to 1.
      for (size_t i = 0; i < count; ++i)
        values[v].tensor.values.push_back(static_cast<float>(random_below(2001)) / 1000 - 1);
      arguments += (v ? ", " : "") + name + ": fp32[" + type + "]";
      names += (v ? ", " : "") + name;
      equation += (v ? "," : "") + values[v].letters;
      inputs[name] = values[v].tensor;
    }
    equation += "->" + result;
    SCOPED_TRACE(equation + " of " + arguments);
    text_model model("function main(" + arguments + ") opset tza18 { z = einsum(values: (" + names +
                     "), equation: \"" + equation + "\") return z }");
    ASSERT_TRUE(model.ready()) << model.error;
    const text_model::arguments results = model.run(inputs);
    ASSERT_TRUE(results.contains("z")) << model.error;
    const fp32_tensor expected = evaluate(result, values, sizes);
    // Has to stop the test on a mismatch, because the loop below indexes the results by the number
    // of expected values.
    ASSERT_EQ(results.at("z").sizes, expected.sizes);
    for (size_t i = 0; i < expected.values.size(); ++i)
      ASSERT_NEAR(results.at("z").values[i], expected.values[i], 1e-4) << i;
  }
}

// Neighboring cases often differ in one detail that changes the choice. If the first size of x in
// ibj,bjk->ibk is 3, a plain matmul does it, but if it is unknown, the strided kernel is needed.
// The two cases of bijk,bljk->bil lie on both sides of the limit for merging: 9 * 9 = 81 terms,
// and 256 * 256 = 65536 = 2^16.
TEST(Einsum, BecomesTheFastestOperation) {
  // The kernels are compared as one string, so their order and number matter too. Cases without a
  // target use 10.
  const struct { const char *arguments, *values, *equation, *kernels; int32_t target = 10; } cases[] = {
      {"x: fp32[2, 3, 4], y: fp32[2, 4, 5]", "(x, y)", "bij,bjk->bik", "MATMUL_INTEL64"},
      {"x: fp32[3, 2, 4], y: fp32[2, 4, 5]", "(x, y)", "ibj,bjk->ibk", "MATMUL_INTEL64"},
      {"x: fp32[?, 2, 4], y: fp32[2, 4, 5]", "(x, y)", "ibj,bjk->ibk", "EINSUM_STRIDED_MATMUL_INTEL64_DYNAMIC"},
      {"x: fp32[2, 3, 4], y: fp32[5, 4]", "(x, y)", "bij,kj->bik", "MATMUL_INTEL64"},
      {"x: fp32[2, ?, 4], y: fp32[4, 5]", "(x, y)", "bij,jk->bik", "MATMUL_INTEL64_DYNAMIC"},
      {"x: fp32[2, 3, 4], y: fp32[4, 5, 6]", "(x, y)", "bij,jkl->bikl", "MATMUL_INTEL64"},
      {"x: fp32[1, ?, 4, 5], y: fp32[6, 4, 5]", "(x, y)", "bijk,ljk->bil",
       "COPY_RESHAPE_ALIAS_DYNAMIC MATMUL_INTEL64_DYNAMIC"},
      {"x: fp32[?, ?, 4], y: fp32[4, 5, 6]", "(x, y)", "bij,jkl->bikl", "EINSUM_TWO_INPUT"},
      {"x: fp32[3, 3], y: fp32[3, 3]", "(x, y)", "ij,kl->ik", "EINSUM_TWO_INPUT"},
      {"x: fp32[2, 3, 3], y: fp32[3, 4, 3]", "(x, y)", "ijb,jkb->ikb", "EINSUM_TWO_INPUT"},
      {"x: fp32[9, 9, 9], y: fp32[9, 9, 9]", "(x, y)", "bij,bkj->ikb", "EINSUM_TWO_INPUT TRANSPOSE2D_GENERIC"},
      {"x: fp32[4, 32, 9], y: fp32[32, 8, 9, 2]", "(x, y)", "bix,ioxs->boxs",
       "TRANSPOSE2D_GENERIC COPY_GENERIC EINSUM_TWO_INPUT COPY_GENERIC"},
      {"x: fp32[2, 64], y: fp32[32, 64, 8]", "(x, y)", "oc,ncw->now", "EINSUM_TWO_INPUT"},
      // Sums of 2^16 terms or more are split, so merging their dimensions would change the results.
      {"x: fp32[2, 8, 9, 9], y: fp32[2, 7, 9, 9]", "(x, y)", "bijk,bljk->bil",
       "TRANSPOSE2D_GENERIC TRANSPOSE2D_GENERIC EINSUM_TWO_INPUT"},
      {"x: fp32[2, 8, 256, 256], y: fp32[2, 7, 256, 256]", "(x, y)", "bijk,bljk->bil", "EINSUM_TWO_INPUT"},
      {"x: fp32[3, 3]", "x", "ii->i", "EINSUM_ONE_INPUT"},
      // On devices, the VXA kernels need at least 16 rows and columns. Unknown sizes count as large enough.
      {"x: fp32[16, 2, 4], y: fp32[2, 4, 16]", "(x, y)", "ibj,bjk->ibk", "MATMUL_VXA1", 1009},
      {"x: fp32[16, 2, 4], y: fp32[2, 4, 15]", "(x, y)", "ibj,bjk->ibk", "MATMUL_NEON", 1009},
      {"x: fp32[?, 2, 4], y: fp32[2, 4, 16]", "(x, y)", "ibj,bjk->ibk", "EINSUM_STRIDED_MATMUL_VXA1_DYNAMIC", 1009},
  };
  for (const auto& [arguments, values, equation, kernels, target] : cases) {
    model_settings settings;
    settings.target = target;
    text_model model("function main(" + std::string(arguments) + ") opset tza18 { z = einsum(values: " + values +
                     ", equation: \"" + equation + "\") return z }",
                     settings);
    // Only the graph is needed to list its kernels. The model is never run here, and so the test
    // doesn't ask for ready().
    ASSERT_NE(model.graph().data, nullptr) << model.error;
    EXPECT_EQ(model.kernels(), kernels) << equation;
  }
}

TEST(Einsum, RefusesWhatHasNoMeaning) {
  // x is [3, 4] and y is [4, 5], so in ij,ik->ij the letter i would be 3 in x and 4 in y. Each
  // message is a part of the error that has to appear, not its whole text.
  const struct { const char *values, *equation, *message; } cases[] = {
      {"(x, y)", "ij,jk->ii", "twice"},
      {"(x, y)", "iJ,Jk->ik", "letters from a to z"}, {"(x, y)", "ij,ik->ij", "i is both 3 and 4"},
      {"(x, y)", "ijk,jk->ik", "does not name"},      {"(x, y)", "ij->ij", "does not name 2 values"},
      {"(x, y, y)", "ij,jk,kl->il", "one or two"},
  };
  for (const auto& [values, equation, message] : cases) {
    text_model model("function main(x: fp32[3, 4], y: fp32[4, 5]) opset tza18 { z = einsum(values: " +
                     std::string(values) + ", equation: \"" + equation + "\") return z }");
    EXPECT_FALSE(model.ready()) << equation;
    EXPECT_NE(model.error.find(message), std::string::npos) << equation << ": " << model.error;
  }
}

// Verifies records for z [2, 3] from x [2, 4] and y [4, 3].
class ProductRecords : public testing::Test {
 protected:
  ProductRecords() {
    auto* z = graph_.output("z", VELTDataTypeFloat32, {2, 3});
    auto* x = graph_.input("x", VELTDataTypeFloat32, {2, 4});
    auto* y = graph_.input("y", VELTDataTypeFloat32, {4, 3});
    graph_.call(0xb03, {z}, {x, y});                     // operation 0, for einsum; its own record isn't used
    graph_.call(0xb03, {z}, {y, x});                     // operation 1: matmul has the right operand first
    // The view is set up from the image after both calls were added, because the tests look up
    // operations 0 and 1 in it.
    init_graph_view(view_, graph_.image().data, graph_.image().size);
  }
  // Changes a copy, so every expectation starts from the same valid record and a rejection can
  // only come from its own change. The operation must fit the kind of record, since the order of
  // its operands differs.
  template <class Record> bool is_accepted(size_t op, const Record& valid, auto change) {
    Record params = valid;
    change(params);
    return is_valid_operation(params, Operands{view_, view_.operations[op], 0, nullptr});
  }

  HandMadeGraph graph_;
  GraphView view_;
};

TEST_F(ProductRecords, Einsum) {
  // Here i = 2, j = 4 and k = 3.
  const velt_graph_einsum_params valid{"ij", "jk", "ik", {}, VELTDataTypeFloat32, 0, {}};
  EXPECT_TRUE(is_accepted(0, valid, [](auto&) {}));
  // Fills the whole field and leaves no terminating zero, so the end of the letters can't be found
  // within it.
  EXPECT_FALSE(is_accepted(0, valid, [](auto& r) { std::memset(r.input0, 'i', sizeof r.input0); }));
  EXPECT_FALSE(is_accepted(0, valid, [](auto& r) { std::strcpy(r.input0, "i"); }));
  // The next two have characters outside a to z. '{' directly follows 'z' in ASCII and tests the
  // upper bound.
  EXPECT_FALSE(is_accepted(0, valid, [](auto& r) { std::strcpy(r.input0, "i J"); }));
  EXPECT_FALSE(is_accepted(0, valid, [](auto& r) { r.input1[1] = '{'; }));
  // The output would be "ii", which names a letter twice, and then "il", where l has no size
  // because no input names it.
  EXPECT_FALSE(is_accepted(0, valid, [](auto& r) { r.output[1] = 'i'; }));
  EXPECT_FALSE(is_accepted(0, valid, [](auto& r) { r.output[1] = 'l'; }));
  // With "ik" for y, i would have to be both 2 and 4.
  EXPECT_FALSE(is_accepted(0, valid, [](auto& r) { r.input1[0] = 'i'; }));
}

TEST_F(ProductRecords, Matmul) {
  // Describes a dense row-major matrix, with strides counted in elements: the next row is one row
  // length further on.
  const auto matrix = [](size_t rows, size_t columns) {
    view v;
    v.rank = 2, v.size[0] = rows, v.size[1] = columns;
    v.stride[0] = static_cast<ptrdiff_t>(columns), v.stride[1] = 1;
    return v;
  };
  const product_dims dims = matmul_dims(2, 2, false, false);
  // The views are in the order of the operands of operation 1: the result, the right matrix, the
  // left matrix.
  const velt_graph_matmul_params valid = matmul_make_params(dims, matrix(2, 3), matrix(4, 3), matrix(2, 4));
  EXPECT_TRUE(is_accepted(1, valid, [](auto&) {}));
  EXPECT_FALSE(is_accepted(1, valid, [](auto& r) { r.inner = 5; }));
  // 3 x 2 has as many elements as z, so comparing only the totals wouldn't notice that x has just
  // 2 rows.
  EXPECT_FALSE(is_accepted(1, valid, [](auto& r) { r.rows = 3, r.columns = 2; }));
  // 2^63 * 12 is a multiple of 2^64, so an unchecked 64-bit product of the sizes would be 0 and
  // seem to fit.
  EXPECT_FALSE(is_accepted(1, valid, [](auto& r) { r.rows = 1ull << 63, r.columns = 12; }));
  // With a stride of 4, the second row would take elements 4 to 6, but z ends with element 5.
  EXPECT_FALSE(is_accepted(1, valid, [](auto& r) { r.out_row_stride = 4; }));
  // As an unsigned number this stride is huge, but adding it wraps around and acts like -1, so the
  // end of the second row could seem to be in range.
  EXPECT_FALSE(is_accepted(1, valid, [](auto& r) { r.left_row_stride = ~0ull; }));
  EXPECT_FALSE(is_accepted(1, valid, [](auto& r) { r.batch_rank = 9; }));
  EXPECT_FALSE(is_accepted(1, valid, [](auto& r) { r.batch_rank = ~0ull; }));
  // With row strides of 0, moving to another row adds nothing to the extent. The record must still
  // be refused, because x has 4 columns and not 2^50.
  EXPECT_FALSE(is_accepted(1, valid, [](auto& r) {
    r.inner = 1ull << 50, r.left_row_stride = r.right_row_stride = 0;
  }));

  // This record names dimensions instead of sizes. For matrices only 0 and 1 are valid: left_row =
  // 1 is in range but selects the columns of x, while 2 and -1 lie just outside the range on
  // either side.
  const velt_graph_strided_matmul_params strided{dims, VELTDataTypeFloat32, 0, {}};
  EXPECT_TRUE(is_accepted(1, strided, [](auto&) {}));
  EXPECT_FALSE(is_accepted(1, strided, [](auto& r) { r.dims.left_row = 1; }));
  EXPECT_FALSE(is_accepted(1, strided, [](auto& r) { r.dims.out_column = 2; }));
  EXPECT_FALSE(is_accepted(1, strided, [](auto& r) { r.dims.right_inner = -1; }));
}

}  // namespace
}  // namespace velt::test
