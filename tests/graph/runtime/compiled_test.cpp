// Graphs that went through all passes of the compiler, and run.
#include "frontend/passes/passes.h"
#include "graph/runtime/context.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/insert_copy.h"
#include "tests/graph/runtime/test_context.h"
#include "tests/graph/runtime/test_kernels.h"
#include "tests/support/compiler_graph.h"

#include <gmock/gmock.h>

#include <bit>
#include <random>

namespace velt::test {
namespace {

// One of the test kernels, with its operands in the order of their names.
class kernel_op : public plain_op {
 public:
  explicit kernel_op(uint32_t kernel) : plain_op("kernel"), kernel_(kernel) {}
  TensorSet shape_input_names() const override {
    return kernel_ == VALUE_LENGTH ? TensorSet{input("input0")} : TensorSet{};
  }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) override {
    builder.add_operation(make_call(*this, tensors, kernel_));
    return 0;
  }

 private:
  uint32_t kernel_;
};

struct model : graph_builder {
  Tensor* kernel(uint32_t id, const std::string& name, std::vector<Tensor*> inputs, std::vector<int64_t> shape = {4},
                 VELTDataType type = VELTDataTypeFloat32, Subgraph* block = nullptr) {
    Tensor* result = tensor(name, std::move(shape), type, block);
    op_in<kernel_op>(block ? *block : *function, result, std::move(inputs), id);
    return result;
  }

  // The complete graph, without the passes named in `skipped`.
  velt_graph_t compile(const std::string& skipped = {}) {
    program.function_names = {"main"};
    options.set_generate_debug_info(true);
    std::vector<compiler_pass> passes = compiler_passes();
    std::erase_if(passes, [&](const compiler_pass& pass) { return pass.name == skipped; });
    if (!run_passes(program, passes) || !IR::commit_outputs(*program.image, nullptr)) return {nullptr, 0};
    return {program.image->data(), program.image->size()};
  }
};

using values = std::vector<float>;

class running {
 public:
  explicit running(velt_graph_t graph) : context_(VELTGraphContextMakeExperimentalStateSupport(graph)) {}
  Context& context() { return context_; }
  int run(std::vector<values*> arguments) {
    std::vector<velt_graph_argument_t> bound;
    for (values* argument : arguments) bound.push_back(bytes_of(*argument));
    return context_.run(bound);
  }

 private:
  Context context_;
};

// Sums, copies and states in random order.
void fill(model& m, unsigned seed) {
  std::mt19937 random(seed);
  std::vector<Tensor*> all{m.input("x"), m.input("y")};
  Tensor* state = m.function->add_tensor(m.tensor("state")->to_mutable_tensor());
  m.function->add_input(state);
  const auto any = [&] { return all[random() % all.size()]; };
  for (int i = 0; i < 30; ++i) {
    const std::string name = "t" + std::to_string(i);
    Tensor* newest = state->as_mutable()->newest();
    Tensor* made = nullptr;
    switch (random() % 6) {
      case 0: made = m.tensor(name), insert_copy(*m.function, {"read_state", "", name}, newest, made); break;
      case 1: {
        Operation* write =
            insert_copy(*m.function, {"write_state", "", name}, any(), newest->as_mutable()->add_version());
        write->add_order_after(newest);
        for (const Operation* user : m.function->users_of(newest))
          if (user != write) write->add_order_after(user->outputs().begin()->second);
        continue;
      }
      case 2: made = m.tensor(name), insert_copy(*m.function, {"identity", "", name}, any(), made); break;
      default: made = m.kernel(ADD, name, {any(), any()});
    }
    all.push_back(made);
  }
  for (size_t i = 0; i < 3; ++i)
    if (Tensor* output = any(); m.function->owns(output)) m.function->add_output(output);
  if (m.function->output_list.empty()) m.function->add_output(m.kernel(ADD, "z", {any(), any()}));
}

TEST(Compiled, ResultsDependNeitherOnAliasingNorOnSharedMemory) {
  for (unsigned seed = 1; seed <= 300; ++seed) {
    std::vector<values> expected;
    for (const bool careful : {true, false}) {
      model m;
      fill(m, seed);
      m.options.workspace_planning_mode = careful ? 0 : 2;
      const velt_graph_t graph = m.compile(careful ? "aliasing_opt_pass" : "");
      ASSERT_TRUE(graph.data) << seed;
      running program(graph);
      values x{1, 2, 3, 4}, y{5, 6, 7, 8}, state{9, 10, 11, 12};
      std::vector<values> outputs(m.function->output_list.size(), values(4));
      std::vector<values*> arguments;
      for (size_t i = 0; i < outputs.size(); ++i)
        if (!m.function->output_list[i]->as_mutable()) arguments.push_back(&outputs[i]);
      arguments.insert(arguments.end(), {&x, &y, &state});
      for (int repeat = 0; repeat < 2; ++repeat) ASSERT_EQ(program.run(arguments), 0) << program.context().last_message;
      outputs.push_back(state);
      if (careful) expected = outputs;
      else ASSERT_EQ(outputs, expected) << seed;
    }
  }
}

TEST(Compiled, HalfPrecisionStaysNearFp32) {
  values results[2];
  for (const bool half_precision : {false, true}) {
    model m;
    if (half_precision) m.options.downconvert_mode = VELTDataTypeFloat16;
    Tensor* x = m.input("x");
    Tensor* z = m.tensor("z");
    insert_copy(*m.function, {"identity", "", ""}, m.tensor("t"), z);
    insert_copy(*m.function, {"identity", "", ""}, x, m.function->sole_producer_of(z)->input("input"));
    m.function->add_output(z);
    running program(m.compile());
    values in{0.1f, 1000.7f, -3.3f, 1e-5f};
    results[half_precision].resize(4);
    ASSERT_EQ(program.run({&results[half_precision], &in}), 0);
  }
  for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(results[1][i], results[0][i], 1e-3 * std::abs(results[0][i]) + 1e-7);
  EXPECT_NE(results[1][1], results[0][1]);
}

// A tensor as long as a computed number says, and one element more.
TEST(Compiled, ShapesThatDependOnValuesAreKnownWhenTheirPartBegins) {
  model m;
  Tensor *n = m.input("n", {1}, VELTDataTypeInt32), *copied = m.tensor("copied", {1}, VELTDataTypeInt32);
  insert_copy(*m.function, {"identity", "", ""}, n, copied);
  Tensor* t = m.kernel(VALUE_LENGTH, "t", {copied}, {-1});
  Tensor* z = m.kernel(APPEND, "z", {t}, {-1});
  m.function->add_output(z);
  running program(m.compile());
  ASSERT_TRUE(m.function->has_dynamic_partition);
  for (const int32_t length : {2, 5, 1}) {
    std::vector<int32_t> count{length};
    values result(8, -1);
    ASSERT_EQ(program.context().run({bytes_of(result), bytes_of(count)}), 0) << program.context().last_message;
    values expected(static_cast<size_t>(length), std::bit_cast<float>(length));   // the kernel writes integers
    expected.push_back(static_cast<float>(length));
    expected.resize(8, -1);
    EXPECT_EQ(result, expected);
  }
}

// Conditionals in conditionals, each with results of its own around the inner one; in half precision too.
TEST(Compiled, BranchesKeepTheirMemoryApart) {
  for (const int32_t mode : {0, int32_t(VELTDataTypeFloat16)}) {
    model m;
    m.options.downconvert_mode = mode;
    Tensor *x = m.input("x"), *pred = m.input("pred", {}, VELTDataTypeBoolean),
           *inner_pred = m.input("inner", {}, VELTDataTypeBoolean);
    // result = before + (flag ? inside() : x + x), where `before` has to survive the branch.
    const auto conditional = [&](Subgraph* block, Tensor* flag, const std::string& name,
                                 const std::function<Tensor*(Subgraph*)>& inside) {
      const auto add = [&](const std::string& what, Tensor* a, Tensor* b, Subgraph* where) {
        return m.kernel(ADD, name + what, {a, b}, {4}, VELTDataTypeFloat32, where);
      };
      Tensor *before = add("before", x, x, block), *chosen = m.tensor(name + "chosen", {4}, VELTDataTypeFloat32, block);
      auto cond = std::make_unique<op::cond>();
      cond->kind = "cond";
      for (Subgraph** branch : {&cond->then_branch, &cond->else_branch}) {
        *branch = m.block(block);
        (*branch)->is_control_flow_body = true;
        Tensor* result = branch == &cond->then_branch && inside ? inside(*branch) : add("sum", x, before, *branch);
        insert_copy(**branch, {"copy", "internal::copy", name}, result, chosen);
        (*branch)->outputs.insert(chosen);
      }
      cond->set_input("pred", flag);
      cond->set_input("input0", x);
      cond->set_input("input1", before);
      if (inside) cond->set_input("input2", inner_pred);
      cond->set_output("output0", chosen);
      block->add(std::move(cond));
      return add("result", before, chosen, block);
    };
    m.function->add_output(conditional(m.function, pred, "outer",
                                       [&](Subgraph* branch) { return conditional(branch, inner_pred, "inner", {}); }));
    running program(m.compile());
    for (const bool outer : {true, false}) {
      values z(4), in{1, 2, 3, 4};
      std::vector<uint8_t> flags{outer}, inner{1};
      ASSERT_EQ(program.context().run({bytes_of(z), bytes_of(in), bytes_of(flags), bytes_of(inner)}), 0)
          << program.context().last_message;
      const float factor = outer ? 2 + 2 + 3 : 2 + 3;
      EXPECT_EQ(z, (values{factor, 2 * factor, 3 * factor, 4 * factor}));
    }
  }
}

// Appends to x until its last element is the limit; the loop's variable has another shape in every iteration.
TEST(Compiled, LoopsWhoseVariableGrows) {
  model m;
  Tensor *x = m.input("x", {-1}), *limit = m.input("limit", {1});
  Tensor *start = m.kernel(APPEND, "start", {x}, {-1}), *grown = m.tensor("grown", {-1});
  auto loop = std::make_unique<op::while_loop>();
  loop->kind = "while";
  for (Subgraph** block : {&loop->cond_block, &loop->body_block}) {
    *block = m.block();
    (*block)->is_control_flow_body = true;
  }
  loop->cond_var = m.kernel(LESS, "more", {grown, limit}, {}, VELTDataTypeBoolean, loop->cond_block);
  loop->cond_block->outputs.insert(loop->cond_var);
  loop->body_results = {m.kernel(APPEND, "next", {grown}, {-1}, VELTDataTypeFloat32, loop->body_block)};
  loop->body_block->outputs.insert(loop->body_results[0]);
  loop->set_input("loop_var0", start);
  loop->set_input("input0", limit);
  loop->set_output("output0", grown);
  m.function->add(std::move(loop));
  m.function->add_output(m.kernel(APPEND, "z", {grown}, {-1}));

  running program(m.compile());
  for (const size_t length : {1, 3}) {
    uint64_t sizes[] = {0, length, 1};
    velt_graph_shape_t shapes[] = {{1, &sizes[0]}, {1, &sizes[1]}, {1, &sizes[2]}};
    ASSERT_GE(VELTGraphContextSetDynamicShapes_v2(program.context(), "main", 3, shapes), 0)
        << program.context().last_message;
    values in(length, 9), last{5}, out(9, -1);
    ASSERT_EQ(program.run({&out, &in, &last}), 0) << program.context().last_message;
    values expected(length, 9);
    while (expected.size() < 7) expected.push_back(static_cast<float>(expected.size()));
    expected.resize(9, -1);
    EXPECT_EQ(out, expected);
  }
}

}  // namespace
}  // namespace velt::test
