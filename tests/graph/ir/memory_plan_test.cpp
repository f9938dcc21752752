// Where the planner puts workspace tensors.
#include "graph/ir/control_flow.h"
#include "graph/ir/memory_plan.h"
#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

#include <random>

using namespace velt;
using namespace velt::test;

namespace {

constexpr VELTDataType bytes = VELTDataTypeUInt8;

struct planned {
  GraphView view;
  uint64_t size;
  uint64_t offset(const HandMadeGraph::Tensor* tensor, HandMadeGraph& graph) const {
    const auto found = std::ranges::find(graph.builder.tensors, tensor, [](const auto& t) { return t.get(); });
    return view.tensors[size_t(found - graph.builder.tensors.begin())].data_offset;
  }
};
planned plan(HandMadeGraph& graph, uint32_t mode = 2) {
  planned result;
  init_graph_view(result.view, graph.image().data, graph.image().size);
  EXPECT_EQ(result.view.status, ViewStatus::valid);
  std::vector<uint64_t> capacities;
  result.size = plan_subgraph_workspace(make_image_plan(result.view, capacities, {}), 0, mode);
  return result;
}

TEST(Plan, TensorsShareMemoryThatAreNotInUseTogether) {
  HandMadeGraph together, apart;
  auto *a = together.intermediate(bytes, {1000}), *b = together.intermediate(bytes, {600});
  together.call(0x7fff, {a, b}, {});
  together.call(0x7fff, {}, {a, b});
  const planned both = plan(together);
  EXPECT_EQ(both.offset(a, together), 0u);
  EXPECT_EQ(both.offset(b, together), 1024u);
  EXPECT_EQ(both.size, 1624u);

  auto *c = apart.intermediate(bytes, {1000}), *d = apart.intermediate(bytes, {600});
  apart.call(0x7fff, {c}, {});
  apart.call(0x7fff, {}, {c});
  apart.call(0x7fff, {d}, {});
  apart.call(0x7fff, {}, {d});
  EXPECT_EQ(plan(apart).size, 1000u);
  EXPECT_EQ(plan(apart, 0).size, 1024u + 600u);   // everybody gets a place of its own
}

// Whatever alignment a graph asks for.
TEST(Plan, ElementsLieAtMultiplesOfTheirSize) {
  HandMadeGraph graph;
  auto *a = graph.intermediate(bytes, {9}), *b = graph.intermediate(VELTDataTypeFloat32, {2});
  a->alignment = b->alignment = 0;
  graph.call(0x7fff, {a, b}, {});
  graph.call(0x7fff, {}, {a, b});
  EXPECT_EQ(plan(graph).offset(b, graph), 12u);
}

TEST(Plan, AnOutputTakesTheMemoryOfAnInputOnlyWhereTheOperationAllowsIt) {
  for (const bool in_place : {true, false}) {
    HandMadeGraph graph;
    auto *a = graph.intermediate(bytes, {900}), *b = graph.intermediate(bytes, {900});
    graph.call(0x7fff, {a}, {});
    IR::gen::Operation& op = graph.call(0x7fff, {b}, {a});
    if (in_place) op.layout_flags = {{b, IR::in_use_after}, {a, IR::in_use_during}};
    graph.call(0x7fff, {}, {b});
    EXPECT_EQ(plan(graph).size, in_place ? 900u : 960u + 900u);
  }
}

TEST(Plan, BranchesLieInTheWorkspaceOfTheirConditional) {
  HandMadeGraph graph;
  IR::gen::Builder& builder = graph.builder;
  IR::gen::Subgraph* top = builder.current_subgraph;
  const auto block = [&](IR::gen::Subgraph* parent, uint32_t index) {
    IR::gen::Subgraph* made = builder.subgraphs.emplace_back(std::make_unique<IR::gen::Subgraph>()).get();
    made->parent = parent;
    made->index = made->last_nested = index;
    made->is_control_flow_body = true;
    parent->children.push_back(made);
    for (; parent; parent = parent->parent) parent->last_nested = index;
    return made;
  };
  // A conditional whose first branch holds another one.
  auto* flag = graph.input("flag", VELTDataTypeBoolean, {});
  auto* before = graph.intermediate(bytes, {512});
  auto* outer = graph.intermediate(1, {0});
  graph.call(0x7fff, {before}, {});
  graph.call(KERNEL_SUBGRAPH_COND, cond_params{1, 4}, {outer}, {flag});
  graph.call(0x7fff, {}, {before});
  IR::gen::Subgraph* then_branch = builder.current_subgraph = block(top, 1);
  auto *in_then = graph.intermediate(bytes, {256}), *inner = graph.intermediate(1, {0});
  graph.call(0x7fff, {in_then}, {});
  graph.call(KERNEL_SUBGRAPH_COND, cond_params{2, 3}, {inner}, {flag});
  graph.call(0x7fff, {}, {in_then});
  builder.current_subgraph = block(then_branch, 2);
  auto* innermost = graph.intermediate(bytes, {300});
  graph.call(0x7fff, {innermost}, {});
  builder.current_subgraph = block(then_branch, 3);
  builder.current_subgraph = block(top, 4);
  auto* in_else = graph.intermediate(bytes, {100});
  graph.call(0x7fff, {in_else}, {});
  builder.current_subgraph = top;

  const planned result = plan(graph);
  const uint64_t outer_place = result.offset(outer, graph), inner_place = result.offset(inner, graph);
  EXPECT_EQ(inner_place - outer_place, 0u);                        // 300 bytes, then 256 behind the next multiple of 64
  EXPECT_EQ(result.offset(before, graph), 320u + 256u);
  EXPECT_EQ(result.size, 320u + 256u + 512u);
  EXPECT_EQ(result.offset(in_else, graph), outer_place);
  EXPECT_EQ(result.offset(innermost, graph), inner_place);
  EXPECT_EQ(result.offset(in_then, graph), outer_place + 320u);
}

TEST(Plan, RandomGraphsNeverOverlap) {
  std::mt19937 random(7);
  for (int round = 0; round < 200; ++round) {
    HandMadeGraph graph;
    std::vector<HandMadeGraph::Tensor*> tensors;
    std::vector<std::pair<size_t, size_t>> lives;
    const size_t operations = 5 + random() % 60, reach = 1 + random() % operations;
    for (size_t i = 0; i < operations; ++i) {
      std::vector<HandMadeGraph::Tensor*> inputs;
      for (size_t k = random() % 3; k > 0 && i > 0; --k) {
        const size_t read = i - 1 - random() % std::min(reach, i);
        inputs.push_back(tensors[read]);
        lives[read].second = i;
      }
      tensors.push_back(graph.intermediate(bytes, {int64_t(1 + random() % (random() % 2 ? 3000 : 300))}));
      lives.push_back({i, i});
      graph.call(0x7fff, {tensors.back()}, inputs);
    }
    const planned result = plan(graph);
    ASSERT_NE(result.size, IR::none);
    for (size_t a = 0; a < operations; ++a)
      for (size_t b = 0; b < a; ++b) {
        const uint64_t at_a = result.offset(tensors[a], graph), at_b = result.offset(tensors[b], graph);
        const bool share = at_a < at_b + uint64_t(tensors[b]->sizes[0]) && at_b < at_a + uint64_t(tensors[a]->sizes[0]);
        ASSERT_FALSE(share && lives[a].first <= lives[b].second) << "round " << round;
      }
  }
}

}  // namespace
