/*
 * Checks how patterns are matched against the graph. A match starts at a result tensor and follows
 * producers backwards through nested produced_by patterns; it answers with the tensors bound to
 * names, the operations it covered and the tensors internal to them. The patterns x and one are
 * shared by the tests, while each test builds its own graph.
 */
#include "graph/compiler/pattern.h"
#include "tests/support/compiler_graph.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// Adds operations to a graph with two inputs and a constant.
struct expression_builder : graph_builder {
  Tensor *a = input("a"), *b = input("b"), *c = constant("c", {1});
  // Returns the result rather than the operation because matching starts from a tensor. The kind
  // is also used as the tensor's name.
  Tensor* add_operation(const char* kind, std::vector<Tensor*> inputs) {
    Tensor* result = tensor(kind);
    op(result, std::move(inputs), kind);
    return result;
  }
};

const PatternPointer x = make_any_pattern("x"), one = make_constant_pattern("one", value_equals(1));

TEST(Pattern, MeansOneTensorInSeveralPlaces) {
  expression_builder g;
  const PatternPointer square = produced_by("mul", {{"input0", x}, {"input1", x}});
  EXPECT_TRUE(square->match(g.add_operation("mul", {g.a, g.a})));
  EXPECT_FALSE(square->match(g.add_operation("mul", {g.a, g.b})));
  EXPECT_FALSE(square->match(g.add_operation("mul", {g.a}))) << "an input is missing";
}

TEST(Pattern, TakesOperandsInAnyOrder) {
  expression_builder g;
  const PatternPointer sum_with_one = produced_by("add", {{"input0", one}, {"input1", x}}, {.any_order = true});
  for (const auto& inputs : {std::vector{g.a, g.c}, std::vector{g.c, g.a}}) {
    const PatternMatchResult match = sum_with_one->match(g.add_operation("add", inputs));
    ASSERT_TRUE(match);
    EXPECT_EQ(match["x"], g.a);
    EXPECT_EQ(match["one"], g.c);
    EXPECT_THROW(match["y"], std::out_of_range);
  }
  // The constant 2 fails value_equals(1). In the next line c satisfies one, but no second operand
  // is left for x.
  EXPECT_FALSE(sum_with_one->match(g.add_operation("add", {g.a, g.constant("two", {2})})));
  EXPECT_FALSE(sum_with_one->match(g.add_operation("add", {g.c})));
}

// The sum's first operand matches the pattern of the product, except for its last input. So the tensor that was bound
// to x before the mismatch must be forgotten.
TEST(Pattern, ForgetsWhatAFailedBranchFound) {
  expression_builder g;
  const PatternPointer product = produced_by("mul", {{"input0", x}, {"input1", one}}),
                       sum = produced_by("add", {{"input0", product}, {"input1", x}}, {.any_order = true});
  Tensor *wrong = g.add_operation("mul", {g.b, g.a}), *right = g.add_operation("mul", {wrong, g.c});
  // Trying wrong as the product binds x to b and then fails, as a isn't the constant 1. Trying
  // right binds x to wrong, which is also the sum's other operand. The match covers the add and
  // the mul of right, so two operations.
  const PatternMatchResult match = sum->match(g.add_operation("add", {wrong, right}));
  ASSERT_TRUE(match);
  EXPECT_EQ(match["x"], wrong);
  EXPECT_EQ(match.operations.size(), 2u);
}

TEST(Pattern, RefusesResultsThatOthersRead) {
  const auto sum_of_product = [](bool is_kept) {
    return produced_by("add", {{"input0", produced_by("mul", {{"input0", x}}, {.keeps_result = is_kept})}});
  };
  expression_builder g;
  Tensor *inner = g.add_operation("mul", {g.a}), *root = g.add_operation("add", {inner});
  ASSERT_TRUE(sum_of_product(false)->match(root));
  EXPECT_EQ(sum_of_product(false)->match(root).internal_tensors, std::vector{inner});
  // A second reader needs inner itself, so it can't disappear into the match unless the pattern
  // says keeps_result.
  g.add_operation("sub", {inner});
  EXPECT_FALSE(sum_of_product(false)->match(root));
  EXPECT_TRUE(sum_of_product(true)->match(root));

  Tensor *output = g.add_operation("mul", {g.a}), *reader = g.add_operation("add", {output});
  // Being an output of the function counts as a use too, even though just one operation reads the
  // tensor.
  g.function->add_output(output);
  EXPECT_FALSE(sum_of_product(false)->match(reader));
}

}  // namespace
}  // namespace velt::test
