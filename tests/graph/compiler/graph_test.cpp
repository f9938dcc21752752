/*
 * Checks that a function's graph stays consistent while it is edited. Each test builds a small
 * graph of its own with graph_builder, changes it through the function or directly through an
 * operation, and then asks the function who reads or produces a tensor, or in which order
 * operations run. Tensors are compared by address, since several may share a name. The last test
 * checks the printed listing instead.
 */
#include "tests/support/compiler_graph.h"
#include "tests/support/files.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// debug_print writes to a FILE, so its output is collected through written_text to compare it as a
// string.
std::string print_block(const Subgraph& block) {
  return written_text([&](std::FILE* file) { block.debug_print(file, 0); });
}

TEST(Graph, IndexFollowsEveryBinding) {
  graph_builder g;
  Tensor *x = g.input("x"), *y = g.input("y"), *z = g.tensor("z");
  Operation* add = g.op(z, {x, x}, "add");
  g.function->add_output(z);
  // An operation that reads a tensor through two inputs is listed twice, so rebinding one of them
  // leaves one entry.
  EXPECT_THAT(g.function->users_of(x), ElementsAre(add, add));

  add->set_input("input0", y);   // "input1" is still x
  EXPECT_THAT(g.function->users_of(x), ElementsAre(add));
  g.function->replace_operands(x, y);
  EXPECT_EQ(add->input("input1"), y);
  EXPECT_TRUE(g.function->users_of(x).empty());

  // Removing hands over ownership but keeps the operation's own bindings. The object isn't copied,
  // so add stays valid, and adding it again must index both the input that changed meanwhile and
  // the output z.
  std::unique_ptr<Operation> removed = g.function->remove_operation(add);
  EXPECT_TRUE(g.function->users_of(y).empty() && g.function->producers_of(z).empty());
  removed->set_input("input0", x);
  g.function->add_operation(std::move(removed));
  EXPECT_THAT(g.function->users_of(x), ElementsAre(add));
  EXPECT_EQ(g.function->find_sole_producer(z), add);
  EXPECT_THROW(add->input("other"), std::out_of_range);
  EXPECT_THROW(add->set_input("input0", nullptr), std::invalid_argument);
}

TEST(Graph, WalksFollowDependencies) {
  graph_builder g;
  Tensor *x = g.input("x"), *small = g.tensor("small", {10}), *large = g.tensor("large", {100}), *z = g.tensor("z");
  g.op(small, {x}, "a");
  g.op(large, {x}, "b");
  g.op(g.tensor("dead"), {large}, "dead");
  Operation* add = g.op(z, {small, large}, "join");
  g.function->add_output(z);
  // The operation "dead" is in neither order because its result doesn't lead to an output.
  EXPECT_EQ(written(g.function->dag.dependency_order()), "large small z");   // inputs in descending name order
  EXPECT_EQ(written(g.function->dag.schedule_order()), "small large z");     // the largest result comes last
  EXPECT_TRUE(g.function->dag.has_no_cycle());

  Tensor* last = g.tensor("last");
  Operation* after = g.op(last, {x}, "after");
  // Nothing reads last, yet it now has to be scheduled before large.
  g.function->find_sole_producer(large)->add_control_dependency(last);
  EXPECT_EQ(written(g.function->dag.schedule_order()), "small last large z");
  // This closes a cycle: z needs large, large waits for last, and last reads z. Discarding the
  // producer of z opens it again.
  after->set_input("input0", z);
  EXPECT_FALSE(g.function->dag.has_no_cycle());
  g.function->discard_operation(add);
  EXPECT_TRUE(g.function->dag.has_no_cycle());
}

TEST(Graph, ReplacingReachesNestedBlocks) {
  graph_builder g;
  Tensor *x = g.input("x"), *y = g.input("y");
  Subgraph *inner = g.block(g.block()), *sibling = g.block();
  Operation *reader = g.op_in(*inner, g.tensor("r", {4}, VELTDataTypeFloat32, inner), {x}, "reader");
  Operation *other = g.op_in(*sibling, g.tensor("s", {4}, VELTDataTypeFloat32, sibling), {x}, "other");
  inner->parent->replace_tensor(x, y);
  EXPECT_EQ(reader->input("input0"), y);
  EXPECT_EQ(other->input("input0"), x);      // it is not inside inner->parent
  g.function->replace_tensor(x, y);
  EXPECT_EQ(other->input("input0"), y);
}

TEST(Graph, TakingOverAnOutputLeavesTheProducerItsResult) {
  graph_builder g;
  Tensor *x = g.input("x"), *z = g.tensor("z");
  Operation* first = g.op(z, {x}, "first");
  g.function->add_output(z);
  auto second = std::make_unique<plain_op>("second");
  second->set_input("input0", x);
  Operation* added = g.function->add(std::move(second));
  // The first operation gets a new tensor for its result, also named "z", while the function's
  // output keeps its identity and changes its producer.
  g.function->take_over_output(z, added, "output");
  EXPECT_EQ(g.function->find_sole_producer(z), added);
  EXPECT_NE(first->output("output"), z);
  EXPECT_EQ(first->output("output")->name(), "z");
}

TEST(Graph, ListingShowsShapesAndOperations) {
  graph_builder g;
  Tensor *x = g.input("x", {2, -1, 5}), *z = g.tensor("z", {});
  g.op(z, {x}, "sum");
  g.function->add_output(z);
  const std::string text = print_block(*g.function);
  EXPECT_THAT(text, HasSubstr("function 'main':\nInputs:\n  tensor 0x"));
  // Strides are products of the inner sizes: 1, then 5, then 5 times an unknown size, which is
  // dynamic as well.
  EXPECT_THAT(text, HasSubstr("'x' fp32 size:  2x{dynamic}x5 stride:  {dynamic}x5x1 (qef: )\n"));
  EXPECT_THAT(text, HasSubstr("'z' fp32 (scalar) (qef: )\n"));
  EXPECT_THAT(text, HasSubstr("Operations:\n  z = sum(x)\n"));
}

}  // namespace
}  // namespace velt::test
