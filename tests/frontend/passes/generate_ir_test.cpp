// Tests how the compiler's graph becomes the records of a serialized graph.
#include "tests/support/compiler_graph.h"

#include "frontend/passes/passes.h"
#include "graph/ir/access.h"
#include "graph/ir/lookup.h"
#include "graph/ir/writer.h"

#include <gtest/gtest.h>

using namespace velt;
using namespace velt::test;
using namespace velt::graph_compiler;
using IR::Storage;

namespace {

// Becomes one call of a kernel that doesn't exist, with all operands.
class unknown_kernel_op : public plain_op {
 public:
  using plain_op::plain_op;
  // Adds exactly one record per operation, so the tests can equate operation indices with the
  // order of the calls. They inspect the records and don't execute them.
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) override {
    builder.add_operation(make_kernel_call(*this, ir_tensors, 0x7fff));
    return 0;
  }
};

// Takes a finished graph through scheduling, record generation and workspace layout, in this
// order, and opens a view of the resulting bytes. The bytes belong to the builder's program, so
// the builder must outlive this object.
struct SerializedGraph {
  explicit SerializedGraph(graph_builder& g) {
    g.program.function_names = {"main"};
    // `find` and the operation descriptions need the names that are stored as debug info.
    g.options.set_generate_debug_info(true);
    EXPECT_GE(scheduler_pass(g.program), 0);
    EXPECT_EQ(generate_ir_pass(g.program), 1);
    EXPECT_EQ(workspace_layout_pass(g.program), 1);
    EXPECT_TRUE(IR::commit_outputs(*g.program.graph_output, nullptr));
    init_graph_view(view, g.program.graph_output->data(), g.program.graph_output->size());
    EXPECT_EQ(view.status, ViewStatus::valid);
  }
  // Searches by debug name and returns the first match, or null if no tensor has the name.
  const IR::SerializedTensor* find(const char* name) const {
    for (uint64_t i = 0; i < view.tensors.size(); ++i)
      if (std::string_view(get_tensor_debug_name(view, i)) == name) return &view.tensors[i];
    return nullptr;
  }
  GraphView view;
};

TEST(GenerateIR, EveryTensorHasItsPlace) {
  graph_builder g;
  auto* x = g.input("x", {2, 6});
  auto* c = g.constant("c", {1, 2, 3});
  auto* t = g.tensor("t", {2, 6});
  auto* z = g.tensor("z", {12});
  // `t` has 12 floats, or 48 bytes. The view starts at byte 24 and covers its second row.
  auto* half = g.function->add_tensor(std::make_unique<TensorView>(*g.tensor("half", {6}), t, 24));
  ASSERT_EQ(g.function->add_output(z), 0);
  g.op<unknown_kernel_op>(t, {x, c}, "first");
  g.op<unknown_kernel_op>(z, {half, t}, "second");

  const SerializedGraph graph(g);
  const auto storage = [&](const char* name) { return graph.find(name)->id.storage(); };
  EXPECT_EQ(graph.view.tensors[0].id, IR::TensorId::make(Storage::user_output, 0));
  EXPECT_EQ(storage("x"), Storage::user_input);
  EXPECT_EQ(storage("c"), Storage::constant);
  EXPECT_EQ(storage("t"), Storage::workspace);
  const IR::SerializedTensor* view = graph.find("half");
  ASSERT_TRUE(view);
  EXPECT_EQ(view->id.storage(), Storage::view);
  EXPECT_EQ(view->target(), graph.find("t")->id);
  EXPECT_EQ(view->data_offset, 24u);
  // Only `t` takes up workspace: 12 floats of 4 bytes. The view `half` lies inside it, and the
  // inputs, constants and outputs are stored elsewhere.
  EXPECT_EQ(graph.view.functions[0].workspace_size, 48u);
  EXPECT_STREQ(get_op_description(graph.view, 0), "t = first(x, c)");
}

// Catches any order that depends on addresses, such as iterating over a set of pointers, because
// it would change the bytes from one compilation to the next.
TEST(GenerateIR, TwoCompilationsGiveTheSameBytes) {
  const auto bytes = [](std::vector<std::unique_ptr<char[]>> noise) {
    graph_builder g;
    g.options.user_data = {{"b", {"1", 1}}, {"a", {"2", 1}}, {"c", {"3", 1}}};
    g.options.deduplication_mode = 2;
    auto* x = g.input("x");
    std::vector<Tensor*> parts;
    for (int i = 0; i < 40; ++i) {
      // so that addresses differ between compilations
      noise.push_back(std::make_unique<char[]>(i * 37 % 200 + 1));
      parts.push_back(g.tensor("t" + std::to_string(i)));
      // There are only 7 different constants for 40 names: `c0` and `c7` both hold 0 and 2. So
      // deduplication has equal data to work on.
      g.op<unknown_kernel_op>(parts.back(), {x, g.constant("c" + std::to_string(i), {float(i % 7), 2})}, "part");
    }
    auto* z = g.tensor("z");
    EXPECT_EQ(g.function->add_output(z), 0);
    g.op<unknown_kernel_op>(z, parts, "all");
    const SerializedGraph graph(g);
    // Copies the bytes, since the builder that holds them is destroyed on return.
    return std::vector(graph.view.graph, graph.view.graph + g.program.graph_output->size());
  };
  std::vector<std::unique_ptr<char[]>> noise;
  for (int i = 0; i < 100; ++i) noise.push_back(std::make_unique<char[]>(i * 13 % 300 + 1));
  EXPECT_EQ(bytes({}), bytes(std::move(noise)));
}

TEST(GenerateIR, BlocksAreNumberedDepthFirst) {
  graph_builder g;
  auto* x = g.input("x");
  auto* z = g.tensor("z");
  ASSERT_EQ(g.function->add_output(z), 0);
  g.op<unknown_kernel_op>(z, {x}, "outer");
  Subgraph* first = g.block();
  Subgraph* inner = g.block(first);
  Subgraph* second = g.block();
  // Each block gets a single operation, which is why the index of a block's first operation equals
  // the index of the block below.
  for (Subgraph* block : {first, inner, second}) {
    auto* result = g.tensor("r" + std::to_string(block->id), {0}, VELTDataTypeFloat32, block);
    block->outputs.insert(result);
    g.op_in<unknown_kernel_op>(*block, result, {x}, "inner");
  }
  first->is_control_flow_body = true;
  const SerializedGraph graph(g);
  const auto& records = graph.view.subgraphs;
  ASSERT_EQ(records.size(), 4u);
  // The records are the function, `first`, `inner` and `second`. `inner` has parent 1, the other
  // two blocks have the function, and the function itself has none, hence -1.
  const int32_t parents[] = {-1, 0, 1, 0};
  // The last record nested in each one, or its own index if there is none. The function reaches to
  // 3 and `first` to 2, so a block's descendants are the contiguous records after it.
  const uint32_t ends[] = {3, 2, 2, 3};
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(records[i].parent, parents[i]) << i;
    EXPECT_EQ(records[i].last_nested, ends[i]) << i;
    EXPECT_EQ(records[i].first_operation, uint64_t(i));
  }
  // The flag belongs to `first` alone and must not pass on to the block nested in it.
  EXPECT_TRUE(records[1].is_control_flow_body && !records[2].is_control_flow_body);
}

TEST(GenerateIR, StatesAndOpenSizes) {
  graph_builder g;
  auto* x = g.input("x", {-1, 4});
  auto state_tensor = std::make_unique<MutableTensor>(*g.tensor("s"));
  auto* state = static_cast<MutableTensor*>(g.function->add_tensor(std::move(state_tensor)));
  g.function->add_input(state);
  // The operation writes a new version of the state instead of a tensor of its own.
  MutableTensor* next = state->add_version();
  g.op<unknown_kernel_op>(next, {x, state}, "update");
  g.function->outputs.insert(next);
  g.function->default_shapes[x] = {3, 4};
  g.options.shape_bounding = true;

  const SerializedGraph graph(g);
  const IR::SerializedFunction& function = graph.view.functions[0];
  // The new version is in `outputs`, but the caller passes the state only once: it counts as an
  // input next to `x`, and not as an output.
  EXPECT_EQ(function.output_count, 0u);
  EXPECT_EQ(function.input_count, 2u);
  EXPECT_TRUE(function.has_dynamic_sizes());
  // As `x` has an open size, the workspace can't be given as a fixed number.
  EXPECT_EQ(function.workspace_size, IR::none);
  EXPECT_TRUE(graph.view.shape_bounding);
  const IR::SerializedTensor& written = get_op_tensor(graph.view, graph.view.operations[0], 0);
  EXPECT_EQ(written.layout, IR::Layout::mutable_version);
  // The written version has no memory of its own. It refers to the state, which the caller
  // provides for both reading and writing.
  EXPECT_EQ(get_tensor(graph.view, written.target()).id.storage(), Storage::user_in_out);
  // Only `x` was given a default shape, so there is one hint.
  ASSERT_EQ(graph.view.shape_hints.size(), 1u);
  EXPECT_EQ(graph.view.shape_hints[0].tensor, graph.find("x")->id);
}

}  // namespace
