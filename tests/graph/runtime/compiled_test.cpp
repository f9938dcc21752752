// Executes graphs that were compiled with all passes.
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

// An operation for one of the test kernels. Its operands are in the order of their names.
class kernel_op : public plain_op {
 public:
  explicit kernel_op(uint32_t kernel) : plain_op("kernel"), kernel_(kernel) {}
  // VALUE_LENGTH takes the shape of its output from the value of its operand, so it names input0
  // as an input that must be computed before the shape is known. The other kernels name none.
  TensorSet shape_input_names() const override {
    return kernel_ == VALUE_LENGTH ? TensorSet{input("input0")} : TensorSet{};
  }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) override {
    builder.add_operation(make_kernel_call(*this, ir_tensors, kernel_));
    return 0;
  }

 private:
  uint32_t kernel_;
};

// Builds a graph and compiles it. The model keeps the compiled bytes, so it has to outlive the use
// of the velt_graph_t that compile() returns.
struct test_model : graph_builder {
  // Creates the result tensor and makes it the output of a new kernel_op. A null `block` puts the
  // operation into the main function.
  Tensor* add_kernel(uint32_t id, const std::string& name, std::vector<Tensor*> inputs,
                     std::vector<int64_t> shape = {4}, VELTDataType type = VELTDataTypeFloat32,
                     Subgraph* block = nullptr) {
    Tensor* result = tensor(name, std::move(shape), type, block);
    op_in<kernel_op>(block ? *block : *function, result, std::move(inputs), id);
    return result;
  }

  // Compiles the graph without the pass named `skipped`.
  velt_graph_t compile(const std::string& skipped = {}) {
    program.function_names = {"main"};
    options.set_generate_debug_info(true);
    std::vector<compiler_pass> passes = compiler_passes();
    // Passes are matched by name and the remaining ones keep their order. A name that matches no
    // pass removes nothing and raises no error, so a renamed pass has to be renamed in the tests
    // too.
    std::erase_if(passes, [&](const compiler_pass& pass) { return pass.name == skipped; });
    // If a pass or the final commit fails, the result has null data, which the caller can check.
    if (!run_passes(program, passes) || !IR::commit_outputs(*program.graph_output, nullptr)) return {nullptr, 0};
    return {program.graph_output->data(), program.graph_output->size()};
  }
};

using values = std::vector<float>;

// Holds the context of a compiled graph. Float arguments go through run(), other element types
// through context().run().
class executable_graph {
 public:
  explicit executable_graph(velt_graph_t graph) : context_(VELTGraphContextMakeExperimentalStateSupport(graph)) {}
  Context& context() { return context_; }
  int run(std::vector<values*> arguments) {
    std::vector<velt_graph_argument_t> bound;
    // Arguments are bound by position, outputs before inputs. They refer to the caller's vectors,
    // which need their final size before the run.
    for (values* argument : arguments) bound.push_back(bytes_of(*argument));
    return context_.run(bound);
  }

 private:
  Context context_;
};

// Adds sums, copies and state accesses in random order.
void add_random_operations(test_model& m, unsigned seed) {
  std::mt19937 random(seed);
  std::vector<Tensor*> tensors{m.input("x"), m.input("y")};
  Tensor* state = m.function->add_tensor(m.tensor("state")->to_mutable_tensor());
  m.function->add_input(state);
  const auto random_tensor = [&] { return tensors[random() % tensors.size()]; };
  for (int i = 0; i < 30; ++i) {
    const std::string name = "t" + std::to_string(i);
    // Reads and writes start from the latest version, so a read that is added after a write sees
    // the written values.
    Tensor* newest = state->as_state()->newest_version();
    Tensor* result = nullptr;
    // 0 reads the state, 1 writes it, 2 copies a tensor, and 3 to 5 add two tensors, so about half
    // of the operations are sums.
    switch (random() % 6) {
      case 0: result = m.tensor(name), insert_copy(*m.function, {"read_state", "", name}, newest, result); break;
      case 1: {
        Operation* write =
            insert_copy(*m.function, {"write_state", "", name}, random_tensor(), newest->as_state()->add_version());
        // The versions share one state, so the order of accesses must be explicit: the write waits
        // for the previous version and for the operations that use it. Otherwise a read could see
        // the new values. The write itself is left out, since depending on its own output would be
        // a cycle.
        write->add_control_dependency(newest);
        for (const Operation* user : m.function->users_of(newest))
          if (user != write) write->add_control_dependency(user->outputs().begin()->second);
        // A write has no result for later operations to draw; they reach the new version through
        // newest_version().
        continue;
      }
      case 2: result = m.tensor(name), insert_copy(*m.function, {"identity", "", name}, random_tensor(), result); break;
      default: result = m.add_kernel(ADD, name, {random_tensor(), random_tensor()});
    }
    tensors.push_back(result);
  }
  // Up to three drawn tensors become outputs. One that the function doesn't own is passed over, so
  // the list can stay empty, and then a final sum is added to give the graph a result.
  for (size_t i = 0; i < 3; ++i)
    if (Tensor* output = random_tensor(); m.function->owns(output)) m.function->add_output(output);
  if (m.function->output_list.empty())
    m.function->add_output(m.add_kernel(ADD, "z", {random_tensor(), random_tensor()}));
}

TEST(Compiled, ResultsDependNeitherOnAliasingNorOnSharedMemory) {
  for (unsigned seed = 1; seed <= 300; ++seed) {
    std::vector<values> expected;
    for (const bool is_reference : {true, false}) {
      test_model m;
      add_random_operations(m, seed);
      // The reference has to come first because it fills `expected`. It is compiled without the
      // aliasing pass and with planning mode 0, the other graph with the full list of passes and
      // mode 2.
      m.options.workspace_planning_mode = is_reference ? 0 : 2;
      const velt_graph_t graph = m.compile(is_reference ? "aliasing_opt_pass" : "");
      ASSERT_TRUE(graph.data) << seed;
      executable_graph program(graph);
      // The values stay finite: even 61 doublings of 12, over both runs and a final sum, give
      // about 2.8e19, far below the limit of a float. So the exact comparison never meets a NaN.
      values x{1, 2, 3, 4}, y{5, 6, 7, 8}, state{9, 10, 11, 12};
      std::vector<values> outputs(m.function->output_list.size(), values(4));
      std::vector<values*> arguments;
      // A state among the outputs gets no argument here, as it is bound once after x and y. Its
      // entry in `outputs` keeps its zeros.
      for (size_t i = 0; i < outputs.size(); ++i)
        if (!m.function->output_list[i]->as_state()) arguments.push_back(&outputs[i]);
      arguments.insert(arguments.end(), {&x, &y, &state});
      // The second run starts with the state that the first one left, so a misplaced write also
      // affects the later results.
      for (int repeat = 0; repeat < 2; ++repeat) ASSERT_EQ(program.run(arguments), 0) << program.context().last_message;
      // The final state is compared along with the outputs.
      outputs.push_back(state);
      if (is_reference) expected = outputs;
      else ASSERT_EQ(outputs, expected) << seed;
    }
  }
}

TEST(Compiled, HalfPrecisionStaysNearFp32) {
  values results[2];
  for (const bool half_precision : {false, true}) {
    test_model m;
    if (half_precision) m.options.downconvert_mode = VELTDataTypeFloat16;
    Tensor* x = m.input("x");
    Tensor* z = m.tensor("z");
    // The chain is x, t, z, but it is built from its end: t is found again as the input of the
    // copy that produces z.
    insert_copy(*m.function, {"identity", "", ""}, m.tensor("t"), z);
    insert_copy(*m.function, {"identity", "", ""}, x, m.function->find_sole_producer(z)->input("input"));
    m.function->add_output(z);
    executable_graph program(m.compile());
    values in{0.1f, 1000.7f, -3.3f, 1e-5f};
    results[half_precision].resize(4);
    ASSERT_EQ(program.run({&results[half_precision], &in}), 0);
  }
  // The absolute term is for 1e-5, which is subnormal in fp16. It becomes 168 * 2^-24, about
  // 1.0014e-5, and this error of 1.4e-8 exceeds the relative tolerance of 1e-8.
  for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(results[1][i], results[0][i], 1e-3 * std::abs(results[0][i]) + 1e-7);
  // Shows that fp16 was really used: its steps between 512 and 1024 are 0.5, so 1000.7 becomes
  // 1000.5.
  EXPECT_NE(results[1][1], results[0][1]);
}

// A tensor whose length is computed, and one with an additional element.
TEST(Compiled, ShapesThatDependOnValuesAreKnownWhenTheirPartBegins) {
  test_model m;
  Tensor *n = m.input("n", {1}, VELTDataTypeInt32), *copied = m.tensor("copied", {1}, VELTDataTypeInt32);
  insert_copy(*m.function, {"identity", "", ""}, n, copied);
  // The length comes from a copy made inside the graph, so the shape of t can't be derived from
  // the input shapes alone.
  Tensor* t = m.add_kernel(VALUE_LENGTH, "t", {copied}, {-1});
  Tensor* z = m.add_kernel(APPEND, "z", {t}, {-1});
  m.function->add_output(z);
  executable_graph program(m.compile());
  ASSERT_TRUE(m.function->has_dynamic_partition);
  // One context serves a longer and then a shorter result, so sizes left from an earlier run would
  // show.
  for (const int32_t length : {2, 5, 1}) {
    std::vector<int32_t> count{length};
    values result(8, -1);
    ASSERT_EQ(program.context().run({bytes_of(result), bytes_of(count)}), 0) << program.context().last_message;
    // the kernel writes the length as an integer
    values expected(static_cast<size_t>(length), std::bit_cast<float>(length));
    // For length 2, the result is two elements with the bits of the integer 2, then 2.0 from
    // APPEND, then five untouched -1.
    expected.push_back(static_cast<float>(length));
    expected.resize(8, -1);
    EXPECT_EQ(result, expected);
  }
}

// Nested conditionals, with intermediate results around the inner one, in fp32 and fp16.
TEST(Compiled, BranchesKeepTheirMemoryApart) {
  for (const int32_t mode : {0, int32_t(VELTDataTypeFloat16)}) {
    test_model m;
    m.options.downconvert_mode = mode;
    Tensor *x = m.input("x"), *pred = m.input("pred", {}, VELTDataTypeBoolean),
           *inner_pred = m.input("inner", {}, VELTDataTypeBoolean);
    // Adds result = before + (flag ? add_inner() : x + x). `before` must not be overwritten by the branch.
    const auto add_conditional = [&](Subgraph* block, Tensor* flag, const std::string& name,
                                     const std::function<Tensor*(Subgraph*)>& add_inner) {
      const auto add_sum = [&](const std::string& name_suffix, Tensor* a, Tensor* b, Subgraph* target_block) {
        return m.add_kernel(ADD, name + name_suffix, {a, b}, {4}, VELTDataTypeFloat32, target_block);
      };
      Tensor *before = add_sum("before", x, x, block),
             *selected = m.tensor(name + "chosen", {4}, VELTDataTypeFloat32, block);
      auto cond = std::make_unique<op::cond>();
      cond->kind = "cond";
      // Both branches copy their result into `selected`, so the code after the conditional reads
      // one tensor whichever branch ran.
      for (Subgraph** branch : {&cond->then_branch, &cond->else_branch}) {
        *branch = m.block(block);
        (*branch)->is_control_flow_body = true;
        Tensor* result =
            branch == &cond->then_branch && add_inner ? add_inner(*branch) : add_sum("sum", x, before, *branch);
        insert_copy(**branch, {"copy", "internal::copy", name}, result, selected);
        (*branch)->outputs.insert(selected);
      }
      // The inputs after the flag are the outer tensors that the branches read. The inner flag is
      // among them only where a nested conditional needs it.
      cond->set_input("pred", flag);
      cond->set_input("input0", x);
      cond->set_input("input1", before);
      if (add_inner) cond->set_input("input2", inner_pred);
      cond->set_output("output0", selected);
      block->add(std::move(cond));
      return add_sum("result", before, selected, block);
    };
    m.function->add_output(add_conditional(
        m.function, pred, "outer", [&](Subgraph* branch) { return add_conditional(branch, inner_pred, "inner", {}); }));
    executable_graph program(m.compile());
    for (const bool outer : {true, false}) {
      values z(4), in{1, 2, 3, 4};
      std::vector<uint8_t> flags{outer}, inner{1};
      ASSERT_EQ(program.context().run({bytes_of(z), bytes_of(in), bytes_of(flags), bytes_of(inner)}), 0)
          << program.context().last_message;
      // `before` is 2x and a plain branch gives x + before = 3x, so a conditional without a nested
      // one yields 5x. With the outer flag set, the result is 2x + 5x = 7x. Both inner branches
      // compute the same sum, so the inner flag doesn't affect the factor.
      const float factor = outer ? 2 + 2 + 3 : 2 + 3;
      EXPECT_EQ(z, (values{factor, 2 * factor, 3 * factor, 4 * factor}));
    }
  }
}

// Appends to x until its last element reaches the limit. The loop variable has another shape in each iteration.
TEST(Compiled, LoopsWhoseVariableGrows) {
  test_model m;
  Tensor *x = m.input("x", {-1}), *limit = m.input("limit", {1});
  Tensor *start = m.add_kernel(APPEND, "start", {x}, {-1}), *grown = m.tensor("grown", {-1});
  auto loop = std::make_unique<op::while_loop>();
  loop->kind = "while";
  for (Subgraph** block : {&loop->cond_block, &loop->body_block}) {
    *block = m.block();
    (*block)->is_control_flow_body = true;
  }
  // Both blocks read `grown`, which is also the output of the loop. It starts as `start` and takes
  // the value of `next` after each iteration.
  loop->cond_var = m.add_kernel(LESS, "more", {grown, limit}, {}, VELTDataTypeBoolean, loop->cond_block);
  loop->cond_block->outputs.insert(loop->cond_var);
  loop->body_results = {m.add_kernel(APPEND, "next", {grown}, {-1}, VELTDataTypeFloat32, loop->body_block)};
  loop->body_block->outputs.insert(loop->body_results[0]);
  loop->set_input("loop_var0", start);
  loop->set_input("input0", limit);
  loop->set_output("output0", grown);
  m.function->add(std::move(loop));
  m.function->add_output(m.add_kernel(APPEND, "z", {grown}, {-1}));

  executable_graph program(m.compile());
  for (const size_t length : {1, 3}) {
    // The length of the output depends on the number of iterations, so 0 is entered for it. The
    // other two sizes are those of x and the limit.
    uint64_t sizes[] = {0, length, 1};
    velt_graph_shape_t shapes[] = {{1, &sizes[0]}, {1, &sizes[1]}, {1, &sizes[2]}};
    ASSERT_GE(VELTGraphContextSetDynamicShapes_v2(program.context(), "main", 3, shapes), 0)
        << program.context().last_message;
    // Parentheses give a count and a value, braces the elements: `in` has `length` nines, `last`
    // is the single value 5.
    values in(length, 9), last{5}, out(9, -1);
    ASSERT_EQ(program.run({&out, &in, &last}), 0) << program.context().last_message;
    // For length 1, start is {9, 1}, four iterations append 2 to 5, and z adds 6. For length 3,
    // start is {9, 9, 9, 3} and two iterations suffice. Both end with 7 elements, and the last two
    // of `out` stay -1.
    values expected(length, 9);
    while (expected.size() < 7) expected.push_back(static_cast<float>(expected.size()));
    expected.resize(9, -1);
    EXPECT_EQ(out, expected);
  }
}

}  // namespace
}  // namespace velt::test
