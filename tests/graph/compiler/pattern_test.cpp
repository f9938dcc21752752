#include "graph/compiler/pattern.h"
#include "tests/support/compiler_graph.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// Sums of products.
struct sums : graph_builder {
  Tensor *a = input("a"), *b = input("b"), *c = constant("c", {1});
  Tensor* make(const char* kind, std::vector<Tensor*> inputs) {
    Tensor* result = tensor(kind);
    op(result, std::move(inputs), kind);
    return result;
  }
};

const PatternPointer x = make_any_pattern("x"), one = make_constant_pattern("one", constant_is(1));

TEST(Pattern, MeansOneTensorInSeveralPlaces) {
  sums g;
  const PatternPointer square = produced_by("mul", {{"input0", x}, {"input1", x}});
  EXPECT_TRUE(square->match(g.make("mul", {g.a, g.a})));
  EXPECT_FALSE(square->match(g.make("mul", {g.a, g.b})));
  EXPECT_FALSE(square->match(g.make("mul", {g.a}))) << "an input is missing";
}

TEST(Pattern, TakesOperandsInAnyOrder) {
  sums g;
  const PatternPointer more = produced_by("add", {{"input0", one}, {"input1", x}}, {.any_order = true});
  for (const auto& inputs : {std::vector{g.a, g.c}, std::vector{g.c, g.a}}) {
    const PatternMatchResult match = more->match(g.make("add", inputs));
    ASSERT_TRUE(match);
    EXPECT_EQ(match["x"], g.a);
    EXPECT_EQ(match["one"], g.c);
    EXPECT_THROW(match["y"], std::out_of_range);
  }
  EXPECT_FALSE(more->match(g.make("add", {g.a, g.constant("two", {2})})));
  EXPECT_FALSE(more->match(g.make("add", {g.c})));
}

// The first operand of the sum looks like the product until its last input: what it had bound to x must not count.
TEST(Pattern, ForgetsWhatAFailedBranchFound) {
  sums g;
  const PatternPointer product = produced_by("mul", {{"input0", x}, {"input1", one}}),
                       sum = produced_by("add", {{"input0", product}, {"input1", x}}, {.any_order = true});
  Tensor *wrong = g.make("mul", {g.b, g.a}), *right = g.make("mul", {wrong, g.c});
  const PatternMatchResult match = sum->match(g.make("add", {wrong, right}));
  ASSERT_TRUE(match);
  EXPECT_EQ(match["x"], wrong);
  EXPECT_EQ(match.operations.size(), 2u);
}

TEST(Pattern, RefusesResultsThatOthersRead) {
  const auto sum_of_product = [](bool is_kept) {
    return produced_by("add", {{"input0", produced_by("mul", {{"input0", x}}, {.is_kept = is_kept})}});
  };
  sums g;
  Tensor *inner = g.make("mul", {g.a}), *root = g.make("add", {inner});
  ASSERT_TRUE(sum_of_product(false)->match(root));
  EXPECT_EQ(sum_of_product(false)->match(root).internal_tensors, std::vector{inner});
  g.make("sub", {inner});
  EXPECT_FALSE(sum_of_product(false)->match(root));
  EXPECT_TRUE(sum_of_product(true)->match(root));

  Tensor *output = g.make("mul", {g.a}), *reader = g.make("add", {output});
  g.function->add_output(output);
  EXPECT_FALSE(sum_of_product(false)->match(reader));
}

}  // namespace
}  // namespace velt::test
