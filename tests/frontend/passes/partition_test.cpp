/*
 * Builds small graphs whose tensor shapes are partly computed at run time and checks how the
 * partition pass cuts a function into nested subgraphs. The helpers of dynamic_model add reshapes,
 * ordinary operations and shape queries, and run() then rewrites the program in place. The
 * expectations therefore read the same graph after the call: operation kinds at each nesting
 * level, owners of tensors, and flags on them. The last test takes another path: it compiles a
 * program from text, runs it and compares the results.
 */
#include "frontend/passes/passes.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/shape_op.h"
#include "tests/support/compiler_graph.h"
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>

namespace velt::test {
namespace {

using ::testing::SizeIs;

// Reshapes "input0" to the shape in "input1".
class reshape_op : public plain_op {
 public:
  reshape_op() : plain_op("reshape") {}
  // Names the second operand as the one whose values decide the output's shape. The data operand,
  // input0, is not listed.
  TensorSet shape_input_names() const override { return {input("input1")}; }
};

struct dynamic_model : graph_builder {
  // The result's only size is -1, so nothing but the values of `shape` can tell its length.
  // `shape` has to come second in the list to become input1, the name that reshape_op reports.
  Tensor* reshape(const std::string& name, Tensor* data, Tensor* shape) {
    Tensor* result = tensor(name, {-1});
    op<reshape_op>(result, {data, shape});
    return result;
  }
  Tensor* work(const std::string& name, Tensor* in, std::vector<int64_t> shape,
               VELTDataType type = VELTDataTypeFloat32) {
    Tensor* result = tensor(name, std::move(shape), type);
    op(result, {in}, "work");
    return result;
  }
  // This operation calls its operands "input" and "output" instead of numbering them, so it is put
  // together by hand. The result holds one int32 per dimension: a `{-1}` input gives a tensor of
  // shape {1}. Everything is set before add(), because the move leaves `op` empty.
  Tensor* shape_of(Tensor* input) {
    auto op = std::make_unique<op::shape>();
    op->kind = "shape";
    op->set_input("input", input);
    Tensor* sizes = tensor("sizes", {int64_t(input->rank())}, VELTDataTypeInt32);
    op->set_output("output", sizes);
    function->add(std::move(op));
    return sizes;
  }
  // In these tests the result is 1 if the function was divided, 0 if that wasn't needed and -1 if
  // it was refused.
  int run() { return dynamic_shape_subgraph_partition_pass(program); }
};

TEST(Partition, EveryComputedShapeBeginsAPart) {
  dynamic_model m;
  Tensor *x = m.input("x", {-1}), *s = m.input("s", {1}, VELTDataTypeInt32);
  Tensor* t = m.work("t", x, {-1});
  // s2 is computed from the values of s, so the length of a is known only after that operation has
  // run. s3 in turn is computed from a, so b needs a second cut inside the first part.
  Tensor* a = m.reshape("a", t, m.work("s2", s, {1}, VELTDataTypeInt32));
  Tensor* b = m.reshape("b", a, m.work("s3", a, {1}, VELTDataTypeInt32));
  Tensor* z = m.work("z", b, {-1});
  m.function->add_output(z);
  EXPECT_EQ(m.run(), 1);
  EXPECT_TRUE(m.function->has_dynamic_partition);

  // The two `work` operations compute t and s2 and stay outside. The first part holds the reshape
  // to a and the computation of s3, the innermost one the reshape to b and z.
  EXPECT_EQ(kinds(*m.function), "work work subgraph_dynamic_plan subgraph");
  ASSERT_THAT(m.function->children, SizeIs(1));
  const Subgraph& first = *m.function->children[0];
  EXPECT_EQ(kinds(first), "reshape work subgraph_dynamic_plan subgraph");
  ASSERT_THAT(first.children, SizeIs(1));
  EXPECT_EQ(kinds(*first.children[0]), "reshape work");

  // From outside, z is written by the `subgraph` operation, and the operation that writes its
  // "plan" input is the plan. The plan gets s2 as a data input and t as a shape input.
  const Operation* plan = m.function->find_sole_producer(m.function->find_sole_producer(z)->input("plan"));
  EXPECT_EQ(plan->input("data_input0")->name(), "s2");
  EXPECT_EQ(plan->input("shape_input0"), t);
  // a is used only within the first part and now belongs to it. z remains an output of the
  // function and records the id of the innermost part, which computes it.
  EXPECT_EQ(a->owner, &first);
  EXPECT_EQ(z->dynamic_part_id, uint32_t(first.children[0]->id));
}

TEST(Partition, ShapeDeductionNeedsNoPart) {
  dynamic_model m;
  // Both tensors depend only on the shape of y, not on its values, so the shape of z can be found
  // without running a part first.
  Tensor *x = m.input("x", {-1}), *y = m.input("y", {-1}), *sizes = m.shape_of(y),
         *doubled = m.work("doubled", sizes, {1}, VELTDataTypeInt32);
  m.function->add_output(m.reshape("z", x, doubled));
  EXPECT_EQ(m.run(), 0);
  EXPECT_FALSE(m.function->has_dynamic_partition);
  for (const Tensor* value : {sizes, doubled}) EXPECT_TRUE(value->in_shape_workspace && value->sd_available);

  // Nothing here depends on an unknown size, so z must not be moved to the shape workspace.
  dynamic_model fixed;
  fixed.function->add_output(fixed.work("z", fixed.constant("c", {1}), {4}));
  EXPECT_EQ(fixed.run(), 0);
  EXPECT_FALSE(fixed.function->output_list[0]->in_shape_workspace);
}

TEST(Partition, SharedPointersForbidParts) {
  dynamic_model m;
  Tensor *x = m.input("x", {-1}), *s = m.input("s", {1}, VELTDataTypeInt32);
  m.function->add_output(m.reshape("z", m.work("t", x, {-1}), m.work("s2", s, {1}, VELTDataTypeInt32)));
  m.options.shared_io["main"]["z"] = "x";
  // Sharing alone is accepted, since x is read before z is written. The refusal below therefore
  // comes from the partition.
  EXPECT_EQ(reorder_for_io_overwrites(m.program), 0);
  EXPECT_EQ(m.run(), -1);
  ASSERT_THAT(m.messages, SizeIs(1));
  // 63 characters reach up to the space after "extra"; the rest of the message isn't compared.
  EXPECT_EQ(m.messages[0].text.substr(0, 63), "VELT does not support data-dependent dynamic graphs with extra ");
}

TEST(Partition, LoopsOfChangingShapeRunInPartsOfTheirOwn) {
  dynamic_model m;
  Tensor *x = m.input("x", {-1}), *start = m.work("start", x, {-1}), *grown = m.tensor("grown", {-1});
  auto loop = std::make_unique<op::while_loop>();
  loop->kind = "while";
  // Both blocks need their flag and, further down, an entry in `outputs` for the tensor they hand
  // back: `more` for the condition, `next` for the body.
  for (Subgraph** block : {&loop->cond_block, &loop->body_block}) {
    *block = m.block();
    (*block)->is_control_flow_body = true;
  }
  loop->cond_var = m.tensor("more", {}, VELTDataTypeBoolean, loop->cond_block);
  m.op_in(*loop->cond_block, loop->cond_var, {grown}, "test");
  loop->cond_block->outputs.insert(loop->cond_var);
  Tensor* next = m.tensor("next", {-1}, VELTDataTypeFloat32, loop->body_block);
  m.op_in(*loop->body_block, next, {grown}, "grow");
  loop->body_block->outputs.insert(next);
  loop->body_results = {next};
  loop->set_input("loop_var0", start);
  loop->set_output("output0", grown);
  // The move empties `loop`, so the later checks go through the pointer that add() returns.
  const op::while_loop* while_op = m.function->add(std::move(loop));
  m.function->add_output(m.work("z", grown, {-1}));

  EXPECT_EQ(m.run(), 1);
  // `start` is computed outside. The loop gets a part of its own, and z comes in another part
  // within it, because the length of `grown` is known only when the loop has ended.
  EXPECT_EQ(kinds(*m.function), "work subgraph_dynamic_plan subgraph");
  EXPECT_EQ(kinds(*while_op->owner), "while subgraph_dynamic_plan subgraph");
  EXPECT_EQ(while_op->cond_block->parent, while_op->owner);

  // Puts own_subgraph between the part and the loop body, so the parent of the body changes while
  // the loop stays in its part.
  EXPECT_EQ(handle_dynamic_while_loops(m.program), 1);
  EXPECT_EQ(while_op->own_subgraph->parent, while_op->owner);
  EXPECT_EQ(while_op->body_block->parent, while_op->own_subgraph);
  EXPECT_THAT(while_op->own_subgraph->children, SizeIs(2));
}

// The first part of each result determines the length of the other result's second part. So only one of the first parts
// can be computed directly in its result, whatever the order of statements.
TEST(Partition, LinesMayStandInAnyOrder) {
  const std::map<char, std::string> statements = {
      {'a', "a = abs(x: x)"},
      {'b', "b = abs(x: y)"},
      {'c', "c1 = reduce_max(x: a, axes: [0], keep_dims: true) c: int32[1] = cast(x: c1)"},
      {'d', "d1 = reduce_max(x: b, axes: [0], keep_dims: true) d: int32[1] = cast(x: d1)"},
      {'e', "e1 = slice_by_index(x: x, begin: [0], end: d) e = concat(values: (a, e1), axis: 0)"},
      {'f', "f1 = slice_by_index(x: y, begin: [0], end: c) f = concat(values: (b, f1), axis: 0)"}};
  // c is the maximum of x, 3, so f is y followed by its first 3 values. d is the maximum of y, 2,
  // so e is x followed by its first 2 values: 1 3 2 and then 1 3.
  const fp32_tensor x{{3}, {1, 3, 2}}, y{{4}, {2, 1, 1, 1}}, e{{5}, {1, 3, 2, 1, 3}}, f{{7}, {2, 1, 1, 1, 2, 1, 1}};
  // Has to begin sorted: next_permutation walks upwards and reports the end after the last order.
  std::string order = "abcdef";
  do {
    const auto is_in_order = [&](const char* pair) { return order.find(pair[0]) < order.find(pair[1]); };
    // Skips orders that use a name before it is defined; 18 of the 720 remain. In a do-while loop
    // `continue` still evaluates the condition, which makes the next permutation.
    if (!std::ranges::all_of(std::array{"ac", "bd", "ae", "de", "bf", "cf"}, is_in_order)) continue;
    std::string text = "function main(x: fp32[?], y: fp32[?]) opset tza18 { ";
    for (const char statement : order) text += statements.at(statement) + " ";
    text_model model(text + "return e, f }");
    ASSERT_TRUE(model.ready()) << order << ": " << model.error;
    const text_model::arguments answers = model.run({{"x", x}, {"y", y}});
    EXPECT_EQ(answers.at("e"), e) << order;
    EXPECT_EQ(answers.at("f"), f) << order;
  } while (std::ranges::next_permutation(order).found);
}

}  // namespace
}  // namespace velt::test
