/*
 * Runs small graphs through the aliasing pass, which lets tensors share memory and so removes
 * copies. Most tests build the same model twice, execute one with the pass and one without it, and
 * require equal outputs and states. The `plain_op` subclasses stand for the ways in which an
 * operation can share memory: inputs placed in the output, an output that views its input, and an
 * update in place. `state_model` adds states with versions, whose control dependencies keep reads
 * and writes in order. The remaining tests look at the optimized graph itself: how many copies are
 * left, and which tensors became views.
 */
#include "frontend/passes/passes.h"
#include "ops/data_movement/insert_copy.h"
#include "tests/support/graph_interpreter.h"

#include <gmock/gmock.h>

#include <random>

namespace velt::test {
namespace {

using ::testing::ElementsAre;

// One operation per line in schedule order. It explains failures, and the table test also counts
// the copies in it, so it depends on how `to_string` prints a copy.
std::string listing(const Subgraph& block) {
  std::string text;
  for (const Operation* op : block.dag.schedule_order()) text += op->to_string() + "\n";
  return text;
}

// Concatenates vectors. Its inputs can be computed directly in the output.
class join_op : public plain_op {
 public:
  join_op() : plain_op("join") {}
  AliasDirection alias_direction() const override { return inputs_in_output; }
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override {
    auto view = TensorView::make_view_of(*tensor, target);
    // An input starts where the inputs before it end. With two inputs of 16 bytes, the first gets
    // offset 0 and the second 16. A tensor that is joined twice gets the offset of its first
    // occurrence.
    for (const auto& [name, input] : inputs()) {
      if (input == tensor) break;
      view->byte_offset += uint64_t(input->data_size_in_bytes());
    }
    return view;
  }
  void commit_alias(Tensor* tensor, Tensor*, TensorView*) override { committed_.insert(tensor); }
  // The operation stays in the graph. For inputs that are views of the output, the interpreter copies elements onto
  // themselves.

 private:
  std::set<Tensor*> committed_;
};

// Returns the last elements of a vector, possibly as a view of it.
class take_op : public plain_op {
 public:
  take_op() : plain_op("take") {}
  AliasDirection alias_direction() const override { return view_of_input; }
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override {
    auto view = TensorView::make_view_of(*tensor, target);
    // The last elements end where the input ends. Taking 6 of 8 floats gives 32 - 24 = 8 bytes.
    view->byte_offset += uint64_t(target->data_size_in_bytes() - tensor->data_size_in_bytes());
    return view;
  }
  // Once the result is a view of the input, nothing is left to execute.
  void commit_alias(Tensor*, Tensor*, TensorView*) override { owner->discard_operation(this); }
};

// Returns "input0" with its last elements replaced by "input1". If the output is a state, only these elements are
// written.
class update_op : public plain_op {
 public:
  update_op() : plain_op("update") {}
  // Replaces read, update and write back by one operation that writes into the state. Returns the
  // operation that now does the writing, or an empty list if that isn't possible; all refusals
  // come before the first change to the graph.
  std::vector<Operation*> make_in_place(Tensor* previous, const CanDelay& can_run_earlier) override {
    Operation* read = owner->find_sole_producer(input("input0"));
    Tensor *update = input("input1"), *state = output("output");
    // The elements that aren't replaced are right only if they already lie in the state, so
    // "input0" must be a direct copy of its previous version. An update that is a view has its
    // place in other memory already and can't be moved.
    if (!dynamic_cast<op::copy*>(read) || read->input("input") != previous || update->is_view()) return {};
    auto view = TensorView::make_view_of(*update, state);
    // For a state of 8 floats and an update of 2, the part starts at byte 32 - 8 = 24.
    view->byte_offset += uint64_t(state->data_size_in_bytes() - update->data_size_in_bytes());
    Tensor* part = owner->add_tensor(std::move(view));
    // The producer may write into the state only if nothing else reads its result and it can run
    // at the earlier place. Otherwise the value stays where it is and is copied into the part.
    Operation* writer = find_sole_user(update) == this ? owner->find_sole_producer(update) : nullptr;
    if (writer && can_run_earlier(*writer)) writer->rebind_outputs(update, part);
    else writer = insert_copy(*owner, {"identity", "internal.identity", location}, update, part);
    // Has to precede the discard, because it still refers to this operation.
    insert_alias_op(*this, state, part, false);
    owner->discard_operation(this);
    return {writer};
  }
};

// Executes a block that reads the operation's inputs.
class branch_op : public plain_op {
 public:
  explicit branch_op(Subgraph* block) : plain_op("branch"), block_(block) {}
  std::vector<NestedSubgraph> nested_subgraphs() const override { return {{block_, {}}}; }

 private:
  Subgraph* block_;
};

// Builds a function with states like the parser does: `read` copies the newest version of a state, and `write` waits
// for all reads of the previous version.
struct state_model : graph_builder {
  // The state is an input of the function and is also kept in `states`, so that `results` can
  // compare its contents after each execution.
  Tensor* state(const std::string& name, int64_t size = 4) {
    Tensor* state = function->add_tensor(tensor(name, {size})->to_mutable_tensor());
    function->add_input(state);
    states.push_back(state);
    return state;
  }
  Tensor* read(Tensor* state, const std::string& name) {
    // The version is chosen when the model is built: a read that is added after a write sees the
    // written value.
    Tensor* newest = state->as_state()->newest_version();
    Tensor* snapshot = tensor(name, newest->shape);
    insert_copy(*function, {"read_state", "read_state", "at " + name}, newest, snapshot);
    return snapshot;
  }
  void write(Tensor* state, Tensor* value) {
    Tensor* previous = state->as_state()->newest_version();
    Operation* copy = insert_copy(*function, {"write_state", "write_state", "at " + value->name()}, value,
                                  previous->as_state()->add_version());
    // The copy doesn't use the previous version as data, so without this edge nothing would order
    // two successive writes.
    copy->add_control_dependency(previous);
    // A reader that ran after the write would see the new elements, since versions share the
    // memory of the state. The copy may itself be among the users by now, and must not wait for
    // itself.
    for (Operation* user : function->users_of(previous))
      if (user != copy) copy->add_control_dependency(user->outputs().begin()->second);
  }
  // The result has the shape of the first input, so the list must not be empty.
  Tensor* work(const std::string& name, std::vector<Tensor*> inputs) {
    Tensor* result = tensor(name, inputs[0]->shape);
    op(result, std::move(inputs), "work");
    return result;
  }
  // Executes the function twice, since states keep their values between executions. Returns the values of all outputs
  // and states after each execution.
  std::vector<std::vector<double>> results(bool optimized) {
    // Both variants get these two passes, so a difference in the results can come only from the
    // aliasing pass.
    normalize(*function);
    dead_code_elimination_pass(program);
    if (optimized) changed = aliasing_opt_pass(program);
    // Moving writes and adding dependencies could make operations wait for each other.
    EXPECT_TRUE(function->dag.has_no_cycle());
    graph_interpreter machine;
    // Counts on across all inputs: with two inputs of 4 elements, one holds 1 to 4 and the other 5
    // to 8. As no value repeats, an element read from the wrong place shows up.
    double next = 1;
    for (Tensor* input : function->inputs)
      for (double& x : machine.elements(input)) x = next++;
    std::vector<std::vector<double>> values;
    for (int repeat = 0; repeat < 2; ++repeat) {
      machine.run(*function);
      // Outputs come first, then states. The lists are compared by position, so both models must
      // be built in the same order.
      for (const std::vector<Tensor*>* list : {&function->output_list, &states})
        for (const Tensor* tensor : *list)
          values.emplace_back(machine.elements(tensor).begin(), machine.elements(tensor).end());
    }
    return values;
  }
  std::vector<Tensor*> states;
  int changed = 0;
};

using build = std::function<void(state_model&)>;

// Builds the model twice, and compares executions with and without the pass. Returns the operations of the optimized
// model.
std::string compare_with_optimized(const build& build_model) {
  // The passes change the graph, so each variant needs its own. The builder runs twice and must do
  // the same both times.
  state_model plain, optimized;
  build_model(plain);
  build_model(optimized);
  const auto expected = plain.results(false);
  EXPECT_EQ(expected, optimized.results(true)) << listing(*plain.function) << "became\n"
                                               << listing(*optimized.function);
  return listing(*optimized.function);
}

TEST(States, EqualTheRunWithoutThePass) {
  // `copies` is an upper limit, so a pass that removes more copies still succeeds.
  struct row { const char* name; build fill; int copies; };
  for (const row& r : std::vector<row>{
           {"s + x",
            [](state_model& m) {
              // Two copies without the pass, one for the read and one for the write. At least one
              // must go.
              Tensor* s = m.state("s");
              m.write(s, m.work("sum", {m.read(s, "r"), m.input("x")}));
            },
            1},
           {"set without reading", [](state_model& m) { m.write(m.state("s"), m.work("t", {m.input("x")})); }, 0},
           {"read before and after a write",
            [](state_model& m) {
              // The first read must see the old value and the second one `t`, although all three
              // copies are to disappear.
              Tensor *s = m.state("s"), *before = m.work("before", {m.read(s, "r")});
              m.write(s, m.work("t", {m.input("x")}));
              m.function->add_output(before);
              m.function->add_output(m.work("after", {m.read(s, "q")}));
            },
            0},
           {"the value is a result too",
            [](state_model& m) {
              // `r` must keep the old value after the write, and `t` is needed outside the state,
              // so both copies may stay.
              Tensor *s = m.state("s"), *t = m.work("t", {m.input("x")}), *r = m.read(s, "r");
              m.function->add_output(t);
              m.function->add_output(r);
              m.write(s, t);
            },
            2},
           {"sliding window",
            [](state_model& m) {
              // Elements 2 to 7 of the state move to 0 to 5, and two new ones follow. Source and
              // destination overlap, so a copy may remain.
              Tensor *s = m.state("s", 8), *old = m.tensor("old", {6}), *x = m.work("x2", {m.input("x", {2})}),
                     *all = m.tensor("all", {8});
              m.op<take_op>(old, {m.read(s, "r")});
              m.op<join_op>(all, {old, x});
              m.write(s, all);
            },
            1},
           {"two writes with a computation between",
            [](state_model& m) {
              Tensor* s = m.state("s");
              m.write(s, m.work("a", {m.read(s, "r"), m.input("x")}));
              m.write(s, m.work("b", {m.read(s, "q")}));
            },
            2},
           {"the second value is needed for the first",
            [](state_model& m) {
              // `late` must be computed before `early`, but is written after it. If it were
              // computed directly in the state, the write of `early` would destroy it.
              Tensor *s = m.state("s"), *late = m.work("late", {m.input("x")}), *early = m.work("early", {late});
              m.write(s, early);
              m.write(s, late);
              m.function->add_output(m.work("z", {early}));
            },
            1},
           {"read in a branch",
            [](state_model& m) {
              // The block reads the state itself as well as its snapshot, so the write has to wait
              // for the whole branch.
              Tensor *s = m.state("s"), *r = m.read(s, "r"), *z = m.tensor("z"), *x = m.input("x");
              Subgraph* block = m.block();
              block->outputs.insert(z);
              m.op_in(*block, z, {r, s}, "work");
              m.op<branch_op>(z, {r, s, x}, block);
              m.write(s, m.work("t", {x, z}));
              m.function->add_output(z);
            },
            2},
           {"part of a state",
            [](state_model& m) {
              // Reaches `update_op::make_in_place`: `part` is computed in the last 8 bytes of the
              // state, and the other elements are never touched.
              Tensor *s = m.state("s", 8), *all = m.tensor("all", {8}), *part = m.work("part", {m.input("x", {2})});
              m.op<update_op>(all, {m.read(s, "r"), part});
              m.write(s, all);
            },
            0},
           {"written from one state into another",
            [](state_model& m) {
              // The states swap their values. Without any snapshot, the second write would read
              // what the first one has just overwritten.
              Tensor *s = m.state("s"), *u = m.state("u"), *a = m.read(s, "a"), *b = m.read(u, "b");
              m.write(s, b);
              m.write(u, a);
            },
            3}}) {
    const std::string operations = compare_with_optimized(r.fill);
    size_t copies = 0;
    for (size_t at = 0; (at = operations.find(" = copy(", at)) != std::string::npos; ++at) ++copies;
    EXPECT_LE(copies, size_t(r.copies)) << r.name << "\n" << operations;
  }
}

TEST(States, RandomProgramsEqualTheRunWithoutThePass) {
  for (int round = 0; round < 3000; ++round) {
    const auto build_model = [&](state_model& m) {
      // Created inside the lambda, so that the plain and the optimized model get the same random
      // sequence and thus the same program.
      std::mt19937 random(unsigned(round) + 1);
      std::vector<Tensor*> values{m.input("x"), m.input("y")}, states{m.state("s"), m.state("u")};
      const auto pick = [&](const std::vector<Tensor*>& list) { return list[random() % list.size()]; };
      const int steps = 3 + int(random() % 12);
      for (int i = 0; i < steps; ++i) {
        const std::string name = "t" + std::to_string(i);
        switch (random() % 9) {
          case 0: case 1: values.push_back(m.read(pick(states), name)); break;
          case 2: case 3: {
            // Drawn in its own statement, since C++ leaves open in which order the arguments of
            // one call are evaluated.
            Tensor* value = pick(values);
            m.write(pick(states), value);
            break;
          }
          case 4: {                                   // views: reads the second half of a value twice
            Tensor *half = m.tensor(name + "half", {2}), *full = m.tensor(name);
            m.op<take_op>(half, {pick(values)});
            m.op<join_op>(full, {half, m.work(name + "other", {half})});
            values.push_back(full);
            break;
          }
          case 5: {
            Tensor *in = pick(values), *out = m.tensor(name);
            insert_copy(*m.function, {"identity", "identity", name}, in, out);
            values.push_back(out);
            break;
          }
          case 6: {                                   // writes a part of a state
            Tensor *state = pick(states), *part = m.tensor(name + "part", {2}), *full = m.tensor(name);
            m.op(part, {random() % 2 ? pick(values) : m.read(state, name + "read")}, "work");
            m.op<update_op>(full, {m.read(state, name + "all"), part});
            m.write(state, full);
            // Later steps may then use the full value even after the state has been written again.
            if (random() % 2) values.push_back(full);
            break;
          }
          case 7: {                                   // a branch that reads a value and a state
            // Takes the state's version itself, without a snapshot. It is also an input of the
            // branch, which is how `write` finds the branch and waits for it.
            Tensor *a = pick(values), *s = pick(states)->as_state()->newest_version(), *result = m.tensor(name);
            Subgraph* block = m.block();
            block->outputs.insert(result);
            m.op_in(*block, result, {a, s}, "work");
            m.op<branch_op>(result, {a, s}, block);
            values.push_back(result);
            break;
          }
          default: {
            Tensor *a = pick(values), *b = pick(values);
            values.push_back(m.work(name, {a, b}));
          }
        }
      }
      for (Tensor* value : values)
        if (random() % 3 == 0 && m.function->owns(value)) m.function->add_output(value);
    };
    compare_with_optimized(build_model);
    // The comparison only records failures, so this stops at the first bad round. Its number is
    // enough to build the same program again.
    ASSERT_FALSE(::testing::Test::HasFailure()) << "round " << round;
  }
}

TEST(Sharing, ArrangingOperationsDisappear) {
  state_model m;
  Tensor *x = m.input("x"), *a = m.work("a", {x}), *b = m.work("b", {x}), *all = m.tensor("all", {8}),
         *z = m.tensor("z", {8});
  m.op<join_op>(all, {a, b});
  insert_copy(*m.function, {"identity", "identity", ""}, all, z);
  m.function->add_output(z);
  m.results(true);
  EXPECT_EQ(m.changed, 1);
  const Operation* work = nullptr;                   // both inputs are computed directly in z
  for (const Operation* op : m.function->unordered_operations())
    if (op->kind == "work" && op->location == "at b") work = op;
  const Tensor* view = work->output("output");
  EXPECT_EQ(storage_root(view), z);
  // `b` follows the 4 floats of `a`: 4 * 4 = 16 bytes.
  EXPECT_EQ(static_cast<const TensorView*>(view)->byte_offset, 16u);
  EXPECT_EQ(listing(*m.function).find("copy("), std::string::npos);
  // A second run must find nothing left to change.
  EXPECT_EQ(aliasing_opt_pass(m.program), 0);
}

// The shape of its output depends on the values of the second input.
class shape_dependent_op : public plain_op {
 public:
  shape_dependent_op() : plain_op("shape") {}
  AliasDirection alias_direction() const override { return view_of_input; }
  // Marks the second input as one whose values must be known before the output's size is.
  TensorSet shape_input_names() const override { return {input("input1")}; }
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override {
    return TensorView::make_view_of(*tensor, target);
  }
};

// If `shaped` depends on `a`, the size of `all` is known only after `a` has been computed, so `a`
// can't be computed inside `all`. With `other` in its place that obstacle is gone, and `a` must be
// placed there, which shows that the pass doesn't simply refuse open sizes.
TEST(Sharing, NothingLiesInMemoryWhoseSizeDependsOnIt) {
  for (const bool depends : {false, true}) {
    state_model m;
    Tensor *x = m.input("x", {-1}), *a = m.tensor("a", {-1}), *other = m.tensor("other", {-1});
    Tensor *shaped = m.tensor("shaped", {-1}), *all = m.tensor("all", {-1}), *z = m.tensor("z", {-1});
    m.op(a, {x}, "work");
    m.op(other, {x}, "work");
    m.op<shape_dependent_op>(shaped, {x, depends ? a : other});
    m.op<join_op>(all, {a, shaped});
    m.op(z, {all}, "work");
    m.function->add_output(z);
    aliasing_opt_pass(m.program);
    bool placed = false;
    for (const Operation* op : m.function->unordered_operations())
      if (op->location == "at a") placed = op->output("output")->is_view();
    EXPECT_EQ(placed, !depends);
  }
}

}  // namespace
}  // namespace velt::test
