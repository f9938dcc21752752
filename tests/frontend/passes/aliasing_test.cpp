#include "frontend/passes/passes.h"
#include "ops/data_movement/insert_copy.h"
#include "tests/support/graph_interpreter.h"

#include <gmock/gmock.h>

#include <random>

namespace velt::test {
namespace {

using ::testing::ElementsAre;

std::string listing(const Subgraph& block) {
  std::string text;
  for (const Operation* op : block.dag.schedule_order()) text += op->to_string() + "\n";
  return text;
}

// One vector after the other. Its inputs can be computed in place.
class joining : public plain_op {
 public:
  joining() : plain_op("join") {}
  int alias_kind() const override { return into_output; }
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override {
    auto view = TensorView::make_view_of(*tensor, target);
    for (const auto& [name, input] : inputs()) {
      if (input == tensor) break;
      view->byte_offset += uint64_t(input->data_size_in_bytes());
    }
    return view;
  }
  void commit_alias(Tensor* tensor, Tensor*, TensorView*) override { placed_.insert(tensor); }
  // What was placed needs no copy: the interpreter copies it onto itself.

 private:
  std::set<Tensor*> placed_;
};

// The last elements of a vector, which can be a view of it.
class taking : public plain_op {
 public:
  taking() : plain_op("take") {}
  int alias_kind() const override { return view_of_input; }
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override {
    auto view = TensorView::make_view_of(*tensor, target);
    view->byte_offset += uint64_t(target->data_size_in_bytes() - tensor->data_size_in_bytes());
    return view;
  }
  void commit_alias(Tensor*, Tensor*, TensorView*) override { owner->drop_operation(this); }
};

// "input0" with "input1" as its last elements. In a state only those are written.
class updating : public plain_op {
 public:
  updating() : plain_op("update") {}
  std::vector<Operation*> make_in_place(Tensor* previous, const can_wait& may) override {
    Operation* read = owner->sole_producer_of(input("input0"));
    Tensor *update = input("input1"), *state = output("output");
    if (!dynamic_cast<op::copy*>(read) || read->input("input") != previous || update->is_view()) return {};
    auto view = TensorView::make_view_of(*update, state);
    view->byte_offset += uint64_t(state->data_size_in_bytes() - update->data_size_in_bytes());
    Tensor* part = owner->add_tensor(std::move(view));
    Operation* writer = sole_user(update) == this ? owner->sole_producer_of(update) : nullptr;
    if (writer && may(*writer)) writer->rebind_outputs(update, part);
    else writer = insert_copy(*owner, {"identity", "internal.identity", location}, update, part);
    insert_alias_op(*this, state, part, false);
    owner->drop_operation(this);
    return {writer};
  }
};

// Runs a block that reads what the operation reads.
class branching : public plain_op {
 public:
  explicit branching(Subgraph* block) : plain_op("branch"), block_(block) {}
  std::vector<Carried> carried_tensors() const override { return {{block_, {}}}; }

 private:
  Subgraph* block_;
};

// A model with states, built the way models are read: a read makes a snapshot of the newest version, and a write waits
// for all reads before it.
struct state_model : graph_builder {
  Tensor* state(const std::string& name, int64_t size = 4) {
    Tensor* made = function->add_tensor(tensor(name, {size})->to_mutable_tensor());
    function->add_input(made);
    states.push_back(made);
    return made;
  }
  Tensor* read(Tensor* state, const std::string& name) {
    Tensor* newest = state->as_mutable()->newest();
    Tensor* snapshot = tensor(name, newest->shape);
    insert_copy(*function, {"read_state", "read_state", "at " + name}, newest, snapshot);
    return snapshot;
  }
  void write(Tensor* state, Tensor* value) {
    Tensor* before = state->as_mutable()->newest();
    Operation* copy = insert_copy(*function, {"write_state", "write_state", "at " + value->name()}, value,
                                  before->as_mutable()->add_version());
    copy->add_order_after(before);
    for (Operation* user : function->users_of(before))
      if (user != copy) copy->add_order_after(user->outputs().begin()->second);
  }
  Tensor* work(const std::string& name, std::vector<Tensor*> inputs) {
    Tensor* result = tensor(name, inputs[0]->shape);
    op(result, std::move(inputs), "work");
    return result;
  }
  // The values of all outputs and states after a run, or after two: what a state holds must last.
  std::vector<std::vector<double>> results(bool optimized) {
    normalize(*function);
    dead_code_elimination_pass(program);
    if (optimized) changed = aliasing_opt_pass(program);
    EXPECT_TRUE(function->dag.has_no_cycle());
    graph_interpreter machine;
    double next = 1;
    for (Tensor* input : function->inputs)
      for (double& x : machine.elements(input)) x = next++;
    std::vector<std::vector<double>> all;
    for (int repeat = 0; repeat < 2; ++repeat) {
      machine.run(*function);
      for (const std::vector<Tensor*>* list : {&function->output_list, &states})
        for (const Tensor* tensor : *list)
          all.emplace_back(machine.elements(tensor).begin(), machine.elements(tensor).end());
    }
    return all;
  }
  std::vector<Tensor*> states;
  int changed = 0;
};

using build = std::function<void(state_model&)>;

// Builds the model twice and compares runs with and without the pass; answers the optimized one's operations.
std::string compare(const build& fill) {
  state_model plain, optimized;
  fill(plain);
  fill(optimized);
  const auto expected = plain.results(false);
  EXPECT_EQ(expected, optimized.results(true)) << listing(*plain.function) << "became\n"
                                               << listing(*optimized.function);
  return listing(*optimized.function);
}

TEST(States, EqualTheRunWithoutThePass) {
  struct row { const char* name; build fill; int copies; };
  for (const row& r : std::vector<row>{
           {"s + x",
            [](state_model& m) {
              Tensor* s = m.state("s");
              m.write(s, m.work("sum", {m.read(s, "r"), m.input("x")}));
            },
            1},
           {"set without reading", [](state_model& m) { m.write(m.state("s"), m.work("t", {m.input("x")})); }, 0},
           {"read before and after a write",
            [](state_model& m) {
              Tensor *s = m.state("s"), *before = m.work("before", {m.read(s, "r")});
              m.write(s, m.work("t", {m.input("x")}));
              m.function->add_output(before);
              m.function->add_output(m.work("after", {m.read(s, "q")}));
            },
            0},
           {"the value is a result too",
            [](state_model& m) {
              Tensor *s = m.state("s"), *t = m.work("t", {m.input("x")}), *r = m.read(s, "r");
              m.function->add_output(t);
              m.function->add_output(r);
              m.write(s, t);
            },
            2},
           {"sliding window",
            [](state_model& m) {
              Tensor *s = m.state("s", 8), *old = m.tensor("old", {6}), *x = m.work("x2", {m.input("x", {2})}),
                     *all = m.tensor("all", {8});
              m.op<taking>(old, {m.read(s, "r")});
              m.op<joining>(all, {old, x});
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
              Tensor *s = m.state("s"), *late = m.work("late", {m.input("x")}), *early = m.work("early", {late});
              m.write(s, early);
              m.write(s, late);
              m.function->add_output(m.work("z", {early}));
            },
            1},
           {"read in a branch",
            [](state_model& m) {
              Tensor *s = m.state("s"), *r = m.read(s, "r"), *z = m.tensor("z"), *x = m.input("x");
              Subgraph* block = m.block();
              block->outputs.insert(z);
              m.op_in(*block, z, {r, s}, "work");
              m.op<branching>(z, {r, s, x}, block);
              m.write(s, m.work("t", {x, z}));
              m.function->add_output(z);
            },
            2},
           {"part of a state",
            [](state_model& m) {
              Tensor *s = m.state("s", 8), *all = m.tensor("all", {8}), *part = m.work("part", {m.input("x", {2})});
              m.op<updating>(all, {m.read(s, "r"), part});
              m.write(s, all);
            },
            0},
           {"written from one state into another",
            [](state_model& m) {
              Tensor *s = m.state("s"), *u = m.state("u"), *a = m.read(s, "a"), *b = m.read(u, "b");
              m.write(s, b);
              m.write(u, a);
            },
            3}}) {
    const std::string operations = compare(r.fill);
    size_t copies = 0;
    for (size_t at = 0; (at = operations.find(" = copy(", at)) != std::string::npos; ++at) ++copies;
    EXPECT_LE(copies, size_t(r.copies)) << r.name << "\n" << operations;
  }
}

TEST(States, RandomProgramsEqualTheRunWithoutThePass) {
  for (int round = 0; round < 3000; ++round) {
    const auto fill = [&](state_model& m) {
      std::mt19937 random(unsigned(round) + 1);
      std::vector<Tensor*> values{m.input("x"), m.input("y")}, states{m.state("s"), m.state("u")};
      const auto any = [&](const std::vector<Tensor*>& list) { return list[random() % list.size()]; };
      const int steps = 3 + int(random() % 12);
      for (int i = 0; i < steps; ++i) {
        const std::string name = "t" + std::to_string(i);
        switch (random() % 9) {
          case 0: case 1: values.push_back(m.read(any(states), name)); break;
          case 2: case 3: {
            Tensor* value = any(values);
            m.write(any(states), value);
            break;
          }
          case 4: {                                   // views: the second half twice
            Tensor *half = m.tensor(name + "half", {2}), *whole = m.tensor(name);
            m.op<taking>(half, {any(values)});
            m.op<joining>(whole, {half, m.work(name + "other", {half})});
            values.push_back(whole);
            break;
          }
          case 5: {
            Tensor *from = any(values), *to = m.tensor(name);
            insert_copy(*m.function, {"identity", "identity", name}, from, to);
            values.push_back(to);
            break;
          }
          case 6: {                                   // part of a state
            Tensor *state = any(states), *part = m.tensor(name + "part", {2}), *whole = m.tensor(name);
            m.op(part, {random() % 2 ? any(values) : m.read(state, name + "read")}, "work");
            m.op<updating>(whole, {m.read(state, name + "all"), part});
            m.write(state, whole);
            if (random() % 2) values.push_back(whole);
            break;
          }
          case 7: {                                   // a branch that reads a value and a state
            Tensor *a = any(values), *s = any(states)->as_mutable()->newest(), *result = m.tensor(name);
            Subgraph* block = m.block();
            block->outputs.insert(result);
            m.op_in(*block, result, {a, s}, "work");
            m.op<branching>(result, {a, s}, block);
            values.push_back(result);
            break;
          }
          default: {
            Tensor *a = any(values), *b = any(values);
            values.push_back(m.work(name, {a, b}));
          }
        }
      }
      for (Tensor* value : values)
        if (random() % 3 == 0 && m.function->owns(value)) m.function->add_output(value);
    };
    compare(fill);
    ASSERT_FALSE(::testing::Test::HasFailure()) << "round " << round;
  }
}

TEST(Sharing, ArrangingOperationsDisappear) {
  state_model m;
  Tensor *x = m.input("x"), *a = m.work("a", {x}), *b = m.work("b", {x}), *all = m.tensor("all", {8}),
         *z = m.tensor("z", {8});
  m.op<joining>(all, {a, b});
  insert_copy(*m.function, {"identity", "identity", ""}, all, z);
  m.function->add_output(z);
  m.results(true);
  EXPECT_EQ(m.changed, 1);
  const Operation* work = nullptr;                   // both parts are computed right inside the result
  for (const Operation* op : m.function->all_operations())
    if (op->kind == "work" && op->location == "at b") work = op;
  const Tensor* view = work->output("output");
  EXPECT_EQ(storage_root(view), z);
  EXPECT_EQ(static_cast<const TensorView*>(view)->byte_offset, 16u);
  EXPECT_EQ(listing(*m.function).find("copy("), std::string::npos);
  EXPECT_EQ(aliasing_opt_pass(m.program), 0);
}

// Takes its shape from the values of the second input.
class shaping : public plain_op {
 public:
  shaping() : plain_op("shape") {}
  int alias_kind() const override { return view_of_input; }
  TensorSet shape_input_names() const override { return {input("input1")}; }
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override {
    return TensorView::make_view_of(*tensor, target);
  }
};

TEST(Sharing, NothingLiesInMemoryWhoseSizeDependsOnIt) {
  for (const bool depends : {false, true}) {
    state_model m;
    Tensor *x = m.input("x", {-1}), *a = m.tensor("a", {-1}), *other = m.tensor("other", {-1});
    Tensor *shaped = m.tensor("shaped", {-1}), *all = m.tensor("all", {-1}), *z = m.tensor("z", {-1});
    m.op(a, {x}, "work");
    m.op(other, {x}, "work");
    m.op<shaping>(shaped, {x, depends ? a : other});
    m.op<joining>(all, {a, shaped});
    m.op(z, {all}, "work");
    m.function->add_output(z);
    aliasing_opt_pass(m.program);
    bool placed = false;
    for (const Operation* op : m.function->all_operations())
      if (op->location == "at a") placed = op->output("output")->is_view();
    EXPECT_EQ(placed, !depends);
  }
}

}  // namespace
}  // namespace velt::test
