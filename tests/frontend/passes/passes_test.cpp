/*
 * Runs single compiler passes on small graphs built by hand and checks what they return, what they
 * report and which operations are left, in which order. The rewriting passes return a positive
 * number after a change, 0 when there is nothing to do and -1 on failure, so several tests run a
 * pass twice to see that it settles. Small classes derived from plain_op override just the queries
 * that the pass under test asks about an operation. Passes change the graph in place, so the calls
 * within a test build on each other.
 */
#include "frontend/passes/passes.h"
#include "ops/data_movement/alias_ops.h"
#include "ops/data_movement/shape_op.h"
#include "tests/support/compiler_graph.h"
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

TEST(Pipeline, GroupsSweepUntilNothingChangesAndFailuresEndIt) {
  graph_builder g;
  int left = 3, sweeps = 0;
  // `shrink` reports a change in three sweeps, while left goes from 3 to 0. The fourth sweep finds
  // nothing and ends the group, so `count` runs four times. The group itself then returns 0
  // although its passes changed something.
  const compiler_pass group = repeat_until_no_change({{[&](Program&) { return left > 0 ? left-- : 0; }, "shrink"},
                                                      {[&](Program&) { return ++sweeps, 0; }, "count"}});
  EXPECT_EQ(group.run(g.program), 0);
  EXPECT_EQ(sweeps, 4);
  // The failing pass ends the run. If the third pass were still called, left would become 1.
  EXPECT_FALSE(run_passes(g.program,
                          {group, {[](Program&) { return -1; }, "fail"}, {[&](Program&) { return ++left; }, "never"}}));
  EXPECT_EQ(left, 0);
  EXPECT_EQ(repeat_until_no_change({{[](Program&) { return -1; }, "fail"}}).run(g.program), -1);
  EXPECT_THAT(compiler_passes(), SizeIs(17));      // trace marks contain the index of each pass
}

// Can be removed: then its users read its input.
class forward_op : public plain_op {
 public:
  using plain_op::plain_op;
  // Accepts only an output with a single reader. After apply_fusion() that reader takes input0
  // directly, and nothing reads the output of this operation anymore.
  bool find_fusion() override { return owner->users_of(output("output")).has_exactly(1); }
  bool apply_fusion() override {
    owner->replace_uses(output("output"), input("input0"));
    return true;
  }
};

TEST(Normalization, WritesStatesAndConstantOutputs) {
  graph_builder g;
  Tensor* state = g.function->add_tensor(g.tensor("s")->to_mutable_tensor());
  g.function->add_input(state);
  // A write to a state makes a new version of it. The new version isn't added to the outputs here;
  // normalize() has to do that.
  Tensor* written_state = state->as_state()->add_version();
  Tensor* c = g.constant("c", {1, 2});
  // The first call is accepted and the repeated one is refused with a message. c stays in the list
  // of outputs once.
  EXPECT_EQ(g.function->add_output(c), 0);
  EXPECT_EQ(g.function->add_output(c), -1);
  ASSERT_EQ(g.messages.size(), 1u);
  EXPECT_EQ(g.messages[0].text, "Repeated output tensors are not supported");

  // Two things change: the written state becomes the second output, and the constant is replaced
  // as an output by a new tensor that an operation writes. The new tensor takes over the name "c",
  // so the function's output is still called that, and the constant is renamed.
  EXPECT_EQ(normalize(*g.function), 1);
  ASSERT_EQ(g.function->output_list.size(), 2u);
  Tensor* output = g.function->output_list[0];
  EXPECT_EQ(g.function->output_list[1], written_state);
  EXPECT_EQ(output->name(), "c");
  EXPECT_EQ(c->name(), "literal(c)");
  EXPECT_TRUE(g.function->outputs.contains(output) && !g.function->outputs.contains(c));
  EXPECT_EQ(g.function->find_sole_producer(output)->kind, "manifest_literal");
  EXPECT_EQ(normalize(*g.function), 0);
}

TEST(LocalOptimisation, RewritesThenRemovesWhatIsDead) {
  graph_builder g;
  Tensor *x = g.input("x"), *a = g.tensor("a"), *b = g.tensor("b"), *z = g.tensor("z");
  g.op<forward_op>(a, {x}, "pass");
  g.op<forward_op>(b, {a}, "pass");
  g.op(z, {b}, "work");
  g.function->add_output(z);
  Subgraph* block = g.block();
  // The result of this operation is neither read nor an output of the block, so it is dead.
  // local_opt_pass leaves it alone.
  g.op_in(*block, g.tensor("unused", {1}, VELTDataTypeFloat32, block), {x}, "unused");
  EXPECT_EQ(local_opt_pass(g.program), 1);
  // Both forwarding operations are gone before dead code is removed: `work` now reads x.
  EXPECT_EQ(kinds(*g.function), "work");
  // The 1 stands for the operation in the block; the function keeps its only one.
  EXPECT_EQ(dead_code_elimination_pass(g.program), 1);
  EXPECT_EQ(g.function->operation_count(), 1u);
  EXPECT_EQ(block->operation_count(), 0u);
  EXPECT_EQ(local_opt_pass(g.program) + dead_code_elimination_pass(g.program), 0);
}

class call_op : public plain_op {
 public:
  call_op(std::string callee) : plain_op("call"), callee_(std::move(callee)) {}
  // Returns the address of the member, so the pointer is valid only as long as the operation
  // exists.
  const std::string* called_function() const override { return &callee_; }

 private:
  std::string callee_;
};
class invalid_op : public plain_op {
 public:
  using plain_op::plain_op;
  // Reports "no" for this operation and fails its validation.
  int validate() override { return reject(*this, unsupported, "no"); }
};

TEST(Validation, NamesWhatItRefuses) {
  // `text` and `location` are the expected message and where it is reported. `fill` adds the
  // faulty operations between x and z.
  struct row { std::string text, location; std::function<void(graph_builder&, Tensor* x, Tensor* z)> fill; };
  // Makes a function "other", then adds a call in main that writes a and a second call that reads
  // it. The second call goes into `block` if there is one, otherwise into main. Both results are
  // made outputs.
  const auto call_twice = [](graph_builder& g, const char* first, const char* second, Subgraph* block) {
    Function* other = g.program.functions.emplace_back(std::make_unique<Function>(&g.program, "other")).get();
    (void)other;
    Tensor* a = g.tensor("a");
    g.op<call_op>(a, {g.function->inputs[0]}, first);
    Tensor* b = g.tensor("b", {4}, VELTDataTypeFloat32, block);
    g.op_in<call_op>(block ? *block : *g.function, b, {a}, second);
    (block ? block : g.function)->outputs.insert(b);
    g.function->outputs.insert(a);
  };
  // The lambdas have `auto` parameters, so the type of g is known only when they are instantiated.
  // A call with explicit template arguments then has to be written as `g.template op<...>`. In the
  // row about main, "main" is called just once, from its own block, and that already counts as a
  // repeated call.
  for (const row& r :
       std::vector<row>{{"no", "at z", [](auto&g, auto*x, auto*z) { g.template op<invalid_op>(z, {x}, "bad"); }},
                        {"the size of huge does not fit into 63 bits", "at huge",
                         [](auto&g, auto*x, auto*z) {
                           // 2^40 times 2^40 float values of 4 bytes are 2^82 bytes.
                           Tensor* huge = g.tensor("huge", {int64_t{1} << 40, int64_t{1} << 40});
                           g.op(huge, {x}, "make");
                           g.op(z, {huge}, "take");
                         }},
                        {"operation depends on its own result", "at z",
                         [](auto&g, auto*x, auto*z) {
                           // a needs z and z needs a, so no order of the two operations exists.
                           Tensor* a = g.tensor("a");
                           g.op(a, {x, z}, "one");
                           g.op(z, {a}, "two");
                         }},
                        {"QEF program calls function other multiple times. This is not yet supported", "at b",
                         [&](auto&g, auto*, auto*) { call_twice(g, "other", "other", nullptr); }},
                        {"QEF program calls function main multiple times. This is not yet supported", "at b",
                         [&](auto&g, auto*, auto*) { call_twice(g, "other", "main", g.block()); }},
                        {"Could not find missing in program!", "at a",
                         [&](auto&g, auto*, auto*) { call_twice(g, "missing", "other", nullptr); }}}) {
    graph_builder g;
    Tensor *x = g.input("x"), *z = g.tensor("z");
    r.fill(g, x, z);
    // In the rows with calls nothing writes z, yet the message about the call is the only one
    // expected.
    g.function->outputs.insert(z);
    EXPECT_EQ(validate_graph_pass(g.program), -1) << r.text;
    ASSERT_THAT(g.messages, SizeIs(1)) << r.text;
    EXPECT_EQ(g.messages[0].text, r.text);
    EXPECT_EQ(g.messages[0].location, r.location);
  }
}

TEST(Validation, FilesMessagesUnderTheirOperation) {
  graph_builder g;
  // In this mode messages are stored in the function, paired with the qef_op_id of the operation,
  // and not sent to the general messages. Validation also goes on after a failure: the second
  // operation is reported although the first was refused.
  g.program.validation_mode = true;
  Tensor *x = g.input("x"), *a = g.tensor("a"), *z = g.tensor("z");
  g.op<invalid_op>(a, {x}, "bad")->qef_op_id = 7;
  g.op<invalid_op>(z, {a}, "bad")->qef_op_id = 9;
  g.function->add_output(z);
  EXPECT_EQ(validate(*g.function, false), -1);
  EXPECT_THAT(g.messages, IsEmpty());
  EXPECT_THAT(g.function->op_messages, ElementsAre(std::pair(7, "no"), std::pair(9, "no")));
}

// Adds constants when the graph is written.
class add_op : public plain_op {
 public:
  add_op() : plain_op("add") {}
  bool can_constexpr_replace() const override { return true; }
  // Returns the constant that replaces the output, keyed by that output. The constant holds a
  // generator rather than values, so the sums are computed when its contents are asked for.
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override {
    auto sum = std::make_unique<TensorConstant>(*output("output"));
    std::vector<ConstantSource::pointer> sources;
    // The cast to a reference throws std::bad_cast if an input isn't a constant, so this may be
    // called only when all inputs are. Their order doesn't matter for a sum.
    for (const auto& [name, tensor] : inputs()) sources.push_back(dynamic_cast<const TensorConstant&>(*tensor).source);
    sum->set_generator(
        [](const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs, const GeneratorParams*) {
          for (int64_t i = 0; i < output.shape[0]; ++i) {
            float total = 0;
            // An input with one element is added to each element of the output; other inputs need
            // as many elements as the output.
            for (const auto& input : inputs) total += reinterpret_cast<float*>(input.data)[input.shape[0] == 1 ? 0 : i];
            reinterpret_cast<float*>(output.data)[i] = total;
          }
          return true;
        },
        std::move(sources));
    std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> result;
    result.emplace(output("output"), std::move(sum));
    return result;
  }
};

TEST(Folding, ConstantArithmeticLeavesNoOperation) {
  graph_builder g;
  Tensor *x = g.input("x"), *c = g.constant("c", {1, 2, 3, 4}), *sum = c, *z = g.tensor("z");
  // Each round adds c to the previous sum. After 50 rounds the result is c + 50 * c, so the
  // elements 1 to 4 become 51, 102, 153 and 204.
  for (int i = 0; i < 50; ++i) {
    Tensor* next = g.tensor("sum");
    g.op<add_op>(next, {sum, c});
    sum = next;
  }
  g.op(z, {x, sum}, "last");
  g.function->add_output(z);
  EXPECT_EQ(constexpr_opt_pass(g.program), 1);       // folds all operations at once
  EXPECT_EQ(kinds(*g.function), "last");
  // The last operation must now read a constant directly. Reading its source runs the chain of
  // generators.
  const auto* folded = dynamic_cast<const TensorConstant*>(g.function->find_sole_producer(z)->input("input1"));
  ASSERT_TRUE(folded);
  float values[4];
  folded->source->read_into(std::as_writable_bytes(std::span(values)));
  EXPECT_THAT(values, ElementsAre(51, 102, 153, 204));
  EXPECT_EQ(constexpr_opt_pass(g.program), 0);
}

TEST(Folding, ASmallGraphIsWorthMoreThanAnOperation) {
  for (const bool grows : {true, false}) {
    graph_builder g;
    g.options.optimization_preference = 1;
    // If `grows`, folding would replace two constants of 4 bytes by one of 4000 bytes, and the
    // operation stays. Otherwise a has 1000 elements already, the folded constant is no larger
    // than it, and the operation goes.
    Tensor *x = g.input("x"), *a = g.constant("a", std::vector<float>(grows ? 1 : 1000)), *b = g.constant("b", {1});
    Tensor *sum = g.tensor("sum", {1000}), *z = g.tensor("z");
    g.op<add_op>(sum, {a, b});
    g.op(z, {x, sum}, "last");
    g.function->add_output(z);
    EXPECT_EQ(constexpr_opt_pass(g.program), grows ? 0 : 1);
  }
}

TEST(Folding, FunctionOutputsAreCopiedFromTheConstant) {
  graph_builder g;
  Tensor *x = g.input("x", {2, 5}), *sizes = g.tensor("sizes", {2}, VELTDataTypeInt32);
  auto shape = std::make_unique<op::shape>();
  shape->set_input("input", x);
  shape->set_output("output", sizes);
  g.function->add(std::move(shape));
  g.function->add_output(sizes);
  EXPECT_EQ(constexpr_opt_pass(g.program), 1);       // the shape is static, so it is constant although x isn't
  // An output of the function still has to be written by an operation, so the `shape` operation is
  // replaced by a copy and doesn't just vanish.
  EXPECT_EQ(kinds(*g.function), "copy_constant");
  int32_t values[2];
  const auto* constant = dynamic_cast<const TensorConstant*>(g.function->find_sole_producer(sizes)->input("input"));
  constant->source->read_into(std::as_writable_bytes(std::span(values)));
  EXPECT_THAT(values, ElementsAre(2, 5));
}

// The output has the shape of the input.
class same_shape_op : public plain_op {
 public:
  using plain_op::plain_op;
  // Supplies an operation that computes the sizes of the output from those of input0, which makes
  // it possible to avoid asking for the shape of the output itself.
  ShapeDeduction make_shape_deduce_op() const override {
    return {std::make_unique<plain_op>("companion"), {{"input0", "sizes"}}};
  }
};

TEST(ShapeOperations, MoveBackToTheInputs) {
  graph_builder g;
  // The first size is unknown, so the shapes can't simply become constants.
  Tensor *x = g.input("x", {-1, 4}), *a = g.tensor("a", {-1, 4}), *b = g.tensor("b", {-1, 4});
  g.op<same_shape_op>(a, {x}, "first");
  g.op<same_shape_op>(b, {a}, "second");
  // Both operations ask for the shape of b, which is known only after two other operations.
  for (const char* name : {"sizes", "again"}) {
    Tensor* sizes = g.tensor(name, {2}, VELTDataTypeInt32);
    auto shape = std::make_unique<op::shape>();
    shape->kind = "shape";
    shape->set_input("input", b);
    shape->set_output("output", sizes);
    g.function->add(std::move(shape));
    g.function->add_output(sizes);
  }
  EXPECT_EQ(shape_op_replacement_pass(g.program), 1);
  // for x, for a, and for each `shape` operation
  EXPECT_EQ(kinds(*g.function), "shape companion companion companion");
  // Only the shape of x is still read from a tensor. Companions derive the shape of a from it, and
  // then that of b once for each of the two outputs, which keep their names.
  EXPECT_EQ(written(g.function->dag.dependency_order()), "shape_of_x shape_of_a sizes again");
  EXPECT_EQ(shape_op_replacement_pass(g.program), 0);
}

class in_place_op : public plain_op {
 public:
  using plain_op::plain_op;
  // Allows it for each input, whatever its name. The passes still have to check whether
  // overwriting is possible in the graph at hand.
  bool can_overwrite_input(std::string_view) const override { return true; }
};

TEST(SharedPointers, ReadersRunBeforeTheWriter) {
  graph_builder g;
  Tensor *x = g.input("x", {100}), *y = g.input("y"), *z = g.tensor("z", {100}), *w = g.tensor("w", {1});
  g.op(z, {y}, "writer");
  g.op(w, {x}, "reader");
  g.function->add_output(w);
  g.function->add_output(z);
  // Neither operation needs the other's result, so only the rules about shared memory can force an
  // order.
  EXPECT_EQ(written(g.function->dag.schedule_order()), "w z");
  // w is to overwrite y, which the writer of z reads, so z has to be computed first. The unknown
  // input v is reported, but the call still returns 0 and the valid pair takes effect.
  g.options.shared_io["main"] = {{"w", "y"}, {"z", "v"}};
  EXPECT_EQ(reorder_for_io_overwrites(g.program), 0);
  EXPECT_EQ(g.messages.at(0).text, "main has no input v to share memory with z");
  EXPECT_EQ(written(g.function->dag.schedule_order()), "z w");
  g.options.shared_io["main"] = {{"z", "x"}};        // now w also has to be computed before z
  // The order required by the previous call stays in the graph although the option was replaced.
  // Together, the two requirements form a cycle.
  EXPECT_EQ(reorder_for_io_overwrites(g.program), -1);
  EXPECT_EQ(g.messages.at(1).text, "Cycle introduced when attempting to share data pointers for function main");
}

TEST(SharedPointers, OnlyOperationsMadeForItOverwriteTheirInput) {
  struct row { bool accepted, able; std::vector<int> inputs; };
  // z always shares memory with its first input. The second row fails because the same tensor is
  // the other operand too, the third because `row` has a single element, and the last because the
  // operation doesn't declare that it can overwrite an input.
  for (const row& r :
       {row{true, true, {0, 1}}, row{false, true, {0, 0}}, row{false, true, {2, 1}}, row{false, false, {0, 1}}}) {
    graph_builder g;
    Tensor* inputs[] = {g.input("x"), g.input("y"), g.input("row", {1})};
    Tensor* z = g.tensor("z");
    Tensor *a = inputs[r.inputs[0]], *b = inputs[r.inputs[1]];
    if (r.able) g.op<in_place_op>(z, {a, b}, "add");
    else g.op(z, {a, b}, "add");
    g.function->add_output(z);
    g.options.shared_io["main"]["z"] = a->name();
    EXPECT_EQ(reorder_for_io_overwrites(g.program), r.accepted ? 0 : -1);
    EXPECT_EQ(g.messages.size(), r.accepted ? 0u : 1u);
  }
}

// Can be executed on the units in `mask`.
class target_unit_op : public plain_op {
 public:
  target_unit_op(uint32_t mask, bool prefers) : plain_op("choosy"), units_{mask, prefers} {}
  SupportedUnits supported_target_units() const override { return units_; }

 private:
  SupportedUnits units_;
};

TEST(Scheduler, FlexibleOperationsFollowTheirNeighbours) {
  // An operation with both bits may run on either unit, so its neighbours can decide.
  constexpr uint32_t only_unit = SupportedUnits::VXA, flexible = SupportedUnits::VXA | SupportedUnits::Default;
  struct row { int32_t target; std::vector<std::pair<uint32_t, bool>> ops; std::string units; };
  // The string has one digit per operation, in order. In the third row the two flexible operations
  // part ways: the first stays with the one before it and the second joins the one after it, which
  // gives 1122.
  for (const row& r : std::vector<row>{
           {10, {{4, false}, {flexible, false}, {4, false}}, "111"},
           {2000, {{only_unit, true}, {flexible, true}, {only_unit, true}}, "222"},
           {2000, {{4, false}, {flexible, false}, {flexible, true}, {only_unit, true}}, "1122"},
           {2012, {{SupportedUnits::SME, true}, {6, true}, {6, true}, {4, false}}, "3311"}}) {
    graph_builder g;
    g.options.target = r.target;
    Tensor* last = g.input("x");
    for (const auto& [mask, prefers] : r.ops) {
      // Each operation reads the result of the previous one, so neighbours in the list are
      // neighbours in the graph.
      Tensor* next = g.tensor("t");
      g.op<target_unit_op>(next, {last}, mask, prefers);
      last = next;
    }
    g.function->add_output(last);
    EXPECT_EQ(scheduler_pass(g.program), 1);
    std::string units;
    for (const Operation* op : g.function->operations) units += std::to_string(uint32_t(op->target_unit));
    EXPECT_EQ(units, r.units) << r.target;
  }
}

TEST(Scheduler, UpdatesWaitForReadersOfTheOldValues) {
  struct row { bool reads_view, needs_update; int64_t sum_size; std::string order; };
  // The update may overwrite `old`, so it waits for `sum` to read it, directly or through a view.
  // With needs_update it can't wait, because `sum` reads `new` as well. For a sum of five elements
  // it isn't delayed either.
  for (const row& r : {row{false, false, 4, "old sum new"}, row{true, false, 4, "old view{view_of: old} sum new"},
                       row{false, true, 4, "old new sum"}, row{true, true, 4, "old new view{view_of: old} sum"},
                       row{false, false, 5, "old new sum"}}) {
    graph_builder g;
    Tensor *x = g.input("x"), *old_values = g.tensor("old"), *new_values = g.tensor("new");
    Tensor* sum = g.tensor("sum", {r.sum_size});
    g.op(old_values, {x}, "work");
    Operation* update = g.op<in_place_op>(new_values, {old_values}, "update");
    Tensor* read_tensor = old_values;
    if (r.reads_view) {
      // The view is another tensor over the values of `old`, so its readers count as readers of
      // `old`. The alias operation that makes it shows up in the order as `view{view_of: old}`.
      read_tensor = g.function->add_tensor(TensorView::make_view_of(*g.tensor("view"), old_values));
      insert_alias_op(*update, old_values, read_tensor, /*view_is_output=*/true);
    }
    g.op(sum, {read_tensor, r.needs_update ? new_values : x}, "sum");
    g.function->add_output(new_values);
    g.function->add_output(sum);
    scheduler_pass(g.program);
    EXPECT_EQ(written(g.function->operations), r.order);
  }
}

// `joined` is written in two parts: one needs the old value of the state, the other one its new value.
TEST(Scheduler, UpdatesDoNotWaitForTheirOwnReaders) {
  text_model model(R"(function main(x: fp32[1, 2], s: state(fp32[1, 2])) opset tza18 {
    old = relu(x: x)
    new = scatter(data: old, indices: [0], updates: fp32[1, 1]{5}, axis: 1)
    joined = concat(values: (new, old), axis: 0, interleave: true)
    write_state(input: s, data: old)
    write_state(input: s, data: new)
    return joined })");
  // `old` is {1, 2}, and the scatter puts 5 at index 0, so `new` is {5, 2}. `joined` has `new` as
  // its first row and `old` as its second. If `old` were overwritten too early, the second row
  // would begin with 5 as well.
  const fp32_tensor joined = model.run({{"x", {{1, 2}, {1, 2}}}, {"s", {{1, 2}, {0, 0}}}})["joined"];
  EXPECT_THAT(joined.values, ElementsAre(5, 2, 1, 2)) << model.error;
}

class persistent_op : public plain_op {
 public:
  // The pass hands the offset to the operation, which writes it through this pointer. The target
  // has to outlive the operation.
  explicit persistent_op(uint64_t* offset) : plain_op("remember"), offset_(offset) {}
  Tensor* get_persistent_memory() const override { return output("output"); }
  void set_persistent_memory_offset(uint64_t offset) override { *offset_ = offset; }

 private:
  uint64_t* offset_;
};

TEST(PersistentMemory, EveryFunctionHasItsOwn) {
  graph_builder g;
  uint64_t offsets[2];
  for (int i = 0; i < 2; ++i) {
    // The helpers of graph_builder add to g.function, so from here on they build the second
    // function.
    if (i == 1) g.function = g.program.functions.emplace_back(std::make_unique<Function>(&g.program, "second")).get();
    Tensor* memory = g.tensor("memory", {i ? 300 : 100}, VELTDataTypeUInt8);
    g.op<persistent_op>(memory, {g.input("x")}, &offsets[i]);
    g.function->add_output(memory);
  }
  scheduler_pass(g.program);
  persistent_memory_layout_pass(g.program);
  // The 100 bytes of the first function begin at 0, and those of the second at 256 rather than
  // directly behind them. The size recorded for the second function counts only its own 300 bytes.
  EXPECT_THAT(offsets, ElementsAre(0, 256));
  EXPECT_EQ(g.program.functions[1]->persistent_byte_size, 300u);
}

}  // namespace
}  // namespace velt::test
