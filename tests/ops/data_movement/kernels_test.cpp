// Which kernels the compiler selects, and kernels that only other versions of the compiler use.
#include "graph/ir/control_flow.h"
#include "ops/activation/records.h"
#include "ops/data_movement/copy_plan.h"
#include "ops/data_movement/fill/records.h"
#include "ops/data_movement/indexed/records.h"
#include "ops/data_movement/records.h"
#include "tests/graph/runtime/test_context.h"
#include "tests/support/text_model.h"

#include <velt/tensors.h>

#include <gmock/gmock.h>

namespace velt::test {
namespace {

using testing::ElementsAre;
constexpr VELTDataType fp32 = VELTDataTypeFloat32, int32 = VELTDataTypeInt32;

// Each operation is compiled once per target, and the names of the chosen kernels, joined by
// spaces in order, must equal the entry for that target.
TEST(Kernels, FollowTheTargetsHardware) {
  // The three names are indexed like the targets in the loop below, so a new target needs a new
  // column here. The two slices differ by a single column: a width of 512 still gets the special
  // copies, while 511 falls back to the generic one. A reshape expects the same names as identity,
  // and the concat expects one copy per input.
  const struct { const char *operation, *kernels[3]; } cases[] = {
      {"y = identity(x: x)", {"COPY_GENERIC", "COPY_VXA1", "COPY_SME2_0"}},
      {"y: fp16[64, 4096] = cast(x: x)", {"CAST_GENERIC", "CAST_GENERIC", "CAST_SME2_0"}},
      {"y: int32[64, 4096] = cast(x: x)", {"CAST_GENERIC", "CAST_GENERIC", "CAST_GENERIC"}},
      {"y = transpose(x: x, perm: [1, 0])", {"TRANSPOSE2D_GENERIC", "TRANSPOSE2D_VXA1", "TRANSPOSE2D_GENERIC"}},
      {"y = reshape(x: x, shape: [4096, 64])", {"COPY_GENERIC", "COPY_VXA1", "COPY_SME2_0"}},
      {"y = slice_by_index(x: x, begin: [0, 0], end: [64, 512])", {"COPY_GENERIC", "COPY_VXA1", "COPY_SME2_0"}},
      {"y = slice_by_index(x: x, begin: [0, 0], end: [64, 511])", {"COPY_GENERIC", "COPY_GENERIC", "COPY_GENERIC"}},
      {"y = concat(values: (x, x), axis: 1)",
       {"COPY_GENERIC COPY_GENERIC", "COPY_VXA1 COPY_VXA1", "COPY_SME2_0 COPY_SME2_0"}}};
  for (const auto& [operation, kernels] : cases)
    for (const size_t i : {0, 1, 2}) {
      model_settings settings;
      // Target 10 is expected to get generic kernels throughout, 1009 the VXA1 ones and 2012 the
      // SME2_0 ones, where the case lists them.
      settings.target = std::array{10, 1009, 2012}[i];
      // The operation is the whole body except for the return, so a case must name its result y
      // and may read only x.
      const text_model model("function main(x: fp32[64, 4096]) opset tza18 { " + std::string(operation) + " return y }",
                             settings);
      EXPECT_EQ(model.kernels(), kernels[i]) << operation;
    }
}

// Copies are removed if the data can be computed directly where it is needed.
TEST(Kernels, DoNoWorkTwice) {
  // In the first model the concat holds the rows of a, then those of b. The reshape joins rows in
  // pairs, so its row 1 is exactly b, and only abs, square and sin remain. The two successive
  // slices become one copy of rows 1 and 2 and columns 2 + 3 = 5 up to 2 + 60 = 62. Casting fp16
  // to fp32 and back loses nothing, so both casts can go. The gather of constants yields 3, 1, 3,
  // 2, because index -1 counts from the end.
  const struct { const char *model, *kernels; } cases[] = {{R"((x: fp32[2, 64], y: fp32[2, 64]) opset tza18 {
          a = abs(x: x) b = square(x: y) c = concat(values: (a, b), axis: 0) d = reshape(x: c, shape: [2, 128])
          e = slice_by_index(x: d, begin: [1, 0], end: [2, 128]) f = squeeze(x: e, axes: [0]) r = sin(x: f) return r })",
                "ARITHMETIC_UNARY ARITHMETIC_UNARY ARITHMETIC_UNARY"},
               {R"((x: fp32[4, 64]) opset tza18 {
          a = abs(x: x) b = identity(x: a) return b })",
                "ARITHMETIC_UNARY"},
               {R"((x: fp32[4, 64]) opset tza18 {
          a = slice_by_index(x: x, begin: [1, 2], end: [4, 64]) b = slice_by_index(x: a, begin: [0, 3], end: [2, 60]) return b })",
                "COPY_GENERIC"},
               {R"((x: fp16[64, 64]) opset tza18 {
          a: fp32[64, 64] = cast(x: x) b: fp16[64, 64] = cast(x: a) c = abs(x: b) return c })",
                "ARITHMETIC_UNARY"},
               {R"((x: int8[64, 64]) opset tza18 {
          a: fp32[64, 64] = cast(x: x) b = slice_by_index(x: a, begin: [3, 0], end: [5, 64]) return b })",
                "CAST_GENERIC"},
               {R"((x: uint8[1, 64, 64, 3]) opset tza18 {
          a: fp32[1, 64, 64, 3] = cast(x: x) b = transpose(x: a, perm: [0, 3, 1, 2]) return b })",
                "TRANSPOSE2D_GENERIC CAST_GENERIC"},      // transposing before the cast moves fewer bytes
               {R"((x: fp32[1, 64], s: state(fp32[9, 64])) opset tza18 {
          old = read_state(input: s) u = square(x: x) new = slice_update(x: old, update: u, begin: [5, 0], end: [6, 64])
          write_state(input: s, data: new) all = read_state(input: s) y = abs(x: all) return y })",
                "ARITHMETIC_UNARY ARITHMETIC_UNARY"},
               {R"((x: fp32[1, 64], i: int32[1], s: state(fp32[9, 64])) opset tza18 {
          old = read_state(input: s) new = scatter(data: old, indices: i, updates: x, axis: 0, mode: "update")
          write_state(input: s, data: new) y = abs(x: new) return y })",
                "SCATTER ARITHMETIC_UNARY"},
               {R"((x: fp32[2, 2]) opset tza18 {
          const t = fp32[3]{1, 2, 3} const i = int32[2, 2]{2, 0, -1, 1} a = gather(x: t, indices: i) b = add(x: x, y: a)
          return b })",
                "ARITHMETIC_BINARY"},                     // gathers of constants are constants
               {R"((x: fp32[?, 64], y: fp32[?]) opset tza18 {
          s = shape(x: x) a = fill(shape: s, value: 2.0) b: fp32[?, ?] = reshape(x: y, shape: s) return a, b })",
                "MISC_FILL_LIKE_DYNAMIC COPY_RESHAPE_LIKE_DYNAMIC"},
               {R"((n: int32[2]) opset tza18 {
          const two = int32[1]{2} s = concat(values: (two, two), axis: 0) t = add(x: s, y: 1)
          a = fill(shape: n, value: 2.0) b: fp32[?, ?] = reshape(x: a, shape: t) return b })",
                "MISC_FILL"},
               {R"((x: fp32[?, 64], v: fp32) opset tza18 {
          s = shape(x: x) const last = int32[1]{-1} const four = int32[1]{4} n = gather(x: s, indices: last, axis: 0)
          t = concat(values: (n, four), axis: 0) a = fill(shape: t, value: v) return a })",
                "MISC_FILL_LIKE_CONCATTED_SHAPES"},
               {R"((x: fp32[?, 64]) opset tza18 {
          s = shape(x: x) const first = int32{0} n = gather(x: s, indices: first, axis: 0)
          a = range_1d(start: 0, end: n, step: 1) return a })",
                "RANGE_1D_GATHER_SHAPE"}};
  // The cases begin at the parameter list, so the start of the function is put in front here.
  // Where a model computes a shape from sizes, that arithmetic must not appear as a kernel of its
  // own: the last list holds just the range.
  for (const auto &[model, kernels] : cases)
    EXPECT_EQ(text_model("function main" + std::string(model)).kernels(), kernels) << model;
}

// --- Graphs that the compiler doesn't write -------------------------------------------------------------------------

// Input and output have gaps, so the elements are copied to scratch memory first.
TEST(Kernels, ReshapeBetweenTensorsWithGaps) {
  // Without the scratch tensor the kernel can't do its work, and this must be noticed when the
  // shapes are set, before anything is executed.
  for (const bool has_scratch : {true, false}) {
    HandMadeGraph graph;
    auto *z = graph.output("z", fp32, {-1, 3}), *x = graph.input("x", fp32, {-1, 2});
    // Strides count elements. A row of z has three elements and one unused place, so two rows span
    // 4 + 2 + 1 = 7 floats. In x, three rows of two span 2 * 5 + 2 + 1 = 13 floats.
    z->strides = {4, 1};
    x->strides = {5, 2};
    std::vector<HandMadeGraph::Tensor*> outputs{z};
    // The scratch memory is passed as a second output of the kernel. Its size is unknown here, as
    // it depends on the number of elements in x.
    if (has_scratch) outputs.push_back(graph.intermediate(fp32, {-1}));
    graph.call(KERNEL_COPY_RESHAPE_DYNAMIC, copy_dynamic_params{1, 0, 0, 0, fp32}, outputs,
               {x, graph.constant<int32_t>({2}, {-1, 3})});
    Context context(graph);
    // The elements 1 to 6 lie at 0, 2, 5, 7, 10 and 12, which is row * 5 + column * 2; the zeros
    // are gaps. The destination starts at -1 to reveal writes into its own gap.
    std::vector<float> source{1, 0, 2, 0, 0, 3, 0, 4, 0, 0, 5, 0, 6}, destination(7, -1);
    uint64_t sizes[8] = {3, 2};
    // The entries follow the order of the arguments, with the output first. Only the input gets a
    // shape, 3 x 2; the output's rows follow from the target shape {-1, 3} as 6 / 3 = 2.
    velt_graph_shape_t shapes[] = {{}, {2, sizes}};
    if (!has_scratch) {
      EXPECT_LT(VELTGraphContextSetDynamicShapes_v2(context, "main", 2, shapes), 0);
      EXPECT_THAT(context.last_message, testing::HasSubstr("encountered no scratch space"));
      continue;
    }
    ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, "main", 2, shapes), 0) << context.last_message;
    ASSERT_EQ(context.run({bytes_of(destination), bytes_of(source)}), 0) << context.last_message;
    // The -1 at index 3 is the gap after the first row, which must keep its old value.
    EXPECT_THAT(destination, ElementsAre(1, 2, 3, -1, 4, 5, 6));
  }
}

TEST(Kernels, UpdateAtAnOffsetFromAnInput) {
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {6}), *x = graph.input("x", fp32, {6}), *offset = graph.input("offset", int32, {1});
  // The update has two elements and the whole tensor six, both without gaps.
  const copy_axis update_axes[] = {{2, 1, 1}}, tensor_axes[] = {{6, 1, 1}};
  // The kernel needs two copies: x is copied to z, and the update is written over it. The 1, 2, 3
  // and 6 in the expected result come from the first copy.
  velt_graph_slice_update_params params{copy_make_params(plan_copy(update_axes), true, fp32),
                                        copy_make_params(plan_copy(tensor_axes), true, fp32)};
  params.update_copy.dest_type = 1;                    // ignored if an input contains the offset
  graph.call(KERNEL_COPY_SLICE_UPDATE, params, {z}, {x, graph.constant<float>({2}, {8, 9}), offset});
  std::vector<float> source{1, 2, 3, 4, 5, 6}, destination(6);
  // The valid position must come first, because the later checks rely on its result. An update of
  // two elements fits six at positions 0 to 4, so -1 and 5 must fail, the latter because 5 + 2
  // exceeds 6.
  for (const int32_t position : {3, -1, 5}) {
    std::vector<int32_t> offset_value{position};
    EXPECT_EQ(graph.run({destination.data(), source.data(), offset_value.data()}), position == 3 ? 0 : -1);
    // This also holds after the failed runs: they must leave the destination as the first run
    // wrote it.
    EXPECT_THAT(destination, ElementsAre(1, 2, 3, 8, 9, 6));
  }
}

// The update is a view of the output, whose offset is only known at run time.
TEST(Kernels, UpdateThatIsAView) {
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {-1}), *x = graph.input("x", fp32, {-1});
  auto* updated_slice = graph.intermediate(fp32, {2});
  updated_slice->storage = IR::Storage::view;
  // The distance between the elements is unknown until the bounds of the slice are evaluated, just
  // like the offset.
  updated_slice->strides = {-1};
  updated_slice->target = z;
  velt_graph_slice_update_dynamic_params params{};
  // With five elements the slice starts at 5 - 3 = 2 and goes on in steps of 2, so the view covers
  // the elements 2 and 4 of z.
  params.bounds = {1, 1, 1, 1, 1, 1, {}, {1}, {}, {}, {-3}, {}, {2}, -1, -1, 0};       // [-3::2]
  // This copy has to come before the one into the view. Both write to z, and in the other order x
  // would overwrite the 8 and 9.
  graph.call(KERNEL_COPY_DYNAMIC, copy_dynamic_params{1, 0, 0, 0, fp32}, {z}, {x});
  graph.call(KERNEL_COPY_DYNAMIC, copy_dynamic_params{1, 0, 0, 0, fp32}, {updated_slice},
             {graph.constant<float>({2}, {8, 9})});
  // This call carries the bounds that give the view its place, although the data has been written
  // through the view by the call before. The place must therefore be known before any of the three
  // kernels is executed.
  graph.call(KERNEL_COPY_SLICE_UPDATE_ALIAS_DYNAMIC, params, {z}, {z, updated_slice});
  Context context(graph);
  std::vector<float> source{1, 2, 3, 4, 5}, destination(5);
  uint64_t sizes[8] = {5};
  velt_graph_shape_t shapes[] = {{}, {1, sizes}};
  ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, "main", 2, shapes), 0) << context.last_message;
  ASSERT_EQ(context.run({bytes_of(destination), bytes_of(source)}), 0) << context.last_message;
  // The 8 and 9 replace the 3 and the 5, the elements at index 2 and 4.
  EXPECT_THAT(destination, ElementsAre(1, 2, 8, 4, 9));
}

// An operation of a damaged graph reads a tensor that is computed later, so its sizes are unknown.
TEST(Kernels, NonZeroOfWhatIsNotThereYet) {
  HandMadeGraph graph;
  auto *z = graph.output("z", int32, {-1, 2}), *x = graph.input("x", int32, {1});
  // The planning kernel writes the plan and the kernel that executes the partition takes it as its
  // first input, which ties the order of the two calls.
  auto* plan = graph.intermediate(untyped_bytes, {1});
  const uint32_t partition = graph.begin_block(false);
  auto* later = graph.intermediate(int32, {-1, 2});
  // z was created before the block began, so the block's subgraph is made its owner by hand. Both
  // operations in the block use it.
  z->owner = graph.builder.current_subgraph;
  // The two operations form a circle: this one reads the tensor that the next one writes, and the
  // next one reads z. Neither size can be found first, so the run must return an error instead of
  // using a size that nobody has set.
  graph.call(KERNEL_MISC_NON_ZERO, {z}, {later});
  graph.call(KERNEL_COPY_DYNAMIC, copy_dynamic_params{1, 0, 0, 0, int32}, {later}, {z});
  graph.end_block();
  graph.call(KERNEL_SUBGRAPH_DYNAMIC_PLANNING, subgraph_params{partition}, {plan}, {x});
  graph.call(KERNEL_SUBGRAPH_IN_ORDER, subgraph_params{partition}, {z}, {plan, x});
  Context context(graph);
  std::vector<int32_t> result(100), input{1};
  EXPECT_EQ(context.run({bytes_of(result), bytes_of(input)}), -1);
}

// Planning a partition fails if its tensors exceed the address space. The next execution plans it again.
TEST(Kernels, FillAfterTooLargeSizes) {
  HandMadeGraph graph;
  auto *z = graph.output("z", int32, {2}), *sizes = graph.input("sizes", int32, {2});
  auto* plan = graph.intermediate(untyped_bytes, {1});
  const uint32_t partition = graph.begin_block(false);
  velt_graph_fill_params fill{};
  fill.shape_from_input = 1, fill.value_type = fp32;
  std::vector<HandMadeGraph::Tensor*> filled(9);
  // Each tensor has size * size floats, with both sizes taken from the input when the partition is
  // planned.
  for (auto*& tensor : filled)
    graph.call(KERNEL_MISC_FILL, fill, {tensor = graph.intermediate(fp32, {-1, -1})}, {sizes});
  // All nine tensors are inputs of this last call, so they are needed at the same time and can't
  // take turns in the same memory.
  graph.call(KERNEL_MISC_SHAPE, {z}, filled);
  graph.end_block();
  graph.call(KERNEL_SUBGRAPH_DYNAMIC_PLANNING, subgraph_params{partition}, {plan}, {sizes});
  graph.call(KERNEL_SUBGRAPH_IN_ORDER, subgraph_params{partition}, {z}, {plan, sizes});
  Context context(graph);
  // For 2^29 - 1 a tensor takes 4 * (2^29 - 1)^2 bytes, slightly less than 2^60. Eight of them
  // stay just below 2^63 and the ninth goes beyond it, so it is the sum that is too large, not a
  // single tensor. The second 3 shows that the failure leaves nothing behind in the context.
  for (const int32_t size : {3, (1 << 29) - 1, 3}) {
    std::vector<int32_t> shape(2), input_sizes{size, size};
    EXPECT_EQ(context.run({bytes_of(shape), bytes_of(input_sizes)}), size == 3 ? 0 : -1) << context.last_message;
  }
}

// Passed whole as the parameters of a scatter, so that the index directly follows the params in
// memory and no index tensor is needed. Tests that take the index from an input pass only the
// params.
struct ListWrite {
  velt_graph_scatter_params params{
      0, encode_scatter_kind(index_form::slices, index_check::unspecified, VELTScatterModeUpdate), 1, 1, 0, 1, 1};
  // Far beyond the rows that any of the lists starts with, so a write there needs a list of 100001
  // rows.
  int32_t index = 100000;
};

// In damaged graphs, lists may be views of memory that can't grow.
TEST(Kernels, ListsInOtherMemory) {
  // Writes one row to a list that lies in the given memory, and returns the status of the run. The
  // length is that of the list after the write, where -1 means unknown.
  const auto run = [](VELTDataType type, std::vector<int64_t> sizes, int64_t length, uint64_t offset) {
    HandMadeGraph graph;
    auto *z = graph.output("z", int32, {1}), *row = graph.input("row", fp32, {4});
    auto* memory = graph.intermediate(type, std::move(sizes));
    // Both lists are views of the same memory at the same offset, so the write would have to
    // enlarge memory that belongs to another tensor.
    const auto add_list = [&](int64_t rows) {
      auto* list = graph.intermediate(fp32, {rows, 4});
      list->storage = IR::Storage::view;
      list->target = memory;
      list->data_offset = offset;
      return list;
    };
    auto *old_list = add_list(2), *new_list = add_list(length);
    graph.call(KERNEL_SCATTER, ListWrite(), {new_list}, {old_list, row});
    // Reading the length makes the output depend on the list that the scatter writes.
    graph.call(KERNEL_MISC_LIST_LENGTH, {z}, {new_list});
    Context context(graph);
    std::vector<int32_t> count(1);
    std::vector<float> values(4);
    return context.run({bytes_of(count), bytes_of(values)});
  };
  EXPECT_EQ(run(fp32, {8, 4}, 5, 0), -1);              // static size
  // The memory consists of 64 single bytes, which is room for 64 / 16 = 4 rows of four floats.
  EXPECT_EQ(run(VELTDataTypeUInt8, {64}, -1, 0), -1);
  EXPECT_EQ(run(fp32, {8, 4}, -1, 64), -1);            // with an offset
}

// The list before and after the write is the same tensor, so it has grown before the write is executed.
TEST(Kernels, ListsWithOneLength) {
  HandMadeGraph graph;
  auto *z = graph.output("z", int32, {1}), *row = graph.input("row", fp32, {4}), *at = graph.input("at", int32, {1}),
       *list = graph.intermediate(fp32, {-1, 4});
  // Here the index comes from a tensor with one element, so it is neither stored behind the params
  // nor treated as a scalar.
  velt_graph_scatter_params write = ListWrite().params;
  write.index_from_input = 1, write.scalar_indices = 0;
  graph.call(KERNEL_COPY_DYNAMIC, copy_dynamic_params{1, 0, 0, 0, fp32}, {list},
             {graph.constant<float>({1, 4}, {1, 2, 3, 4})});
  // The same tensor is input and output, so its old and new length can't be told apart by
  // comparing two tensors. The kernel before it has written one row.
  graph.call(KERNEL_SCATTER, write, {list}, {list, at, row});
  graph.call(KERNEL_MISC_LIST_LENGTH, {z}, {list});
  Context context(graph);
  std::vector<int32_t> count(1), index{100000};
  std::vector<float> values(4);
  EXPECT_EQ(context.run({bytes_of(count), bytes_of(values), bytes_of(index)}), 0) << context.last_message;
  // Writing at index 100000 makes the list 100000 + 1 rows long.
  EXPECT_EQ(count[0], 100001);
}

// Lists and indices that no operation has written have unknown sizes.
TEST(Kernels, ListsOfUnknownLength) {
  // As in ListWrite, the index follows the params in memory. Row 5 lies within the eight rows of
  // the memory below, so the read must fail because the length is unknown, not because the memory
  // ends.
  const struct {
    velt_graph_gather_params params{1, 0, 1, 0, 0, 1, 1};
    int32_t index = 5;
  } read;
  velt_graph_scatter_params write = ListWrite().params;
  write.index_from_input = 1, write.scalar_indices = 0;
  for (const bool is_write : {false, true}) {
    HandMadeGraph graph;
    // For the write, the indices are the tensor of unknown size; for the read, it is the list
    // itself. No operation writes either of them, so nothing determines the size.
    auto *z = graph.output("z", fp32, {1, 4}), *memory = graph.intermediate(fp32, {8, 4}),
         *unknown = is_write ? graph.intermediate(int32, {-1}) : graph.intermediate(fp32, {-1, 4});
    unknown->storage = IR::Storage::view;
    unknown->target = memory;
    if (is_write) graph.call(KERNEL_SCATTER, write, {z}, {memory, unknown, memory});
    else graph.call(KERNEL_GATHER, read, {z}, {unknown});
    Context context(graph);
    std::vector<float> values(4);
    EXPECT_NE(context.run({bytes_of(values)}), 0);
  }
}

// An empty tensor gets an address, even if it shares memory with a tensor whose size is unknown.
TEST(Kernels, AnEmptyTensorInAPlaceOfUnknownSize) {
  // The ReLU may work in place, with an input and an output whose declared sizes differ: one is 0
  // and the other unknown. Both orders are tested.
  for (const bool has_dynamic_input : {true, false}) {  // otherwise the output has the dynamic size
    HandMadeGraph graph;
    auto *z = graph.output("z", fp32, {0}), *n = graph.input("n", int32, {1});
    auto *relu_input = graph.intermediate(fp32, {has_dynamic_input ? -1 : 0}),
         *relu_output = graph.intermediate(fp32, {has_dynamic_input ? 0 : -1});
    velt_graph_fill_params fill{};
    fill.shape_from_input = 1, fill.value_type = fp32;
    velt_graph_activation_params relu{};
    relu.data_type = fp32, relu.function = VELTActivationFunctionReLU;
    // The name of the called function follows its length, which doesn't count the terminating
    // zero.
    struct { uint64_t length = 1; char name[8] = "f"; } callee;
    graph.call(KERNEL_MISC_FILL, fill, {relu_input}, {n});
    graph.call(KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC, relu, {relu_output}, {relu_input});
    graph.call(KERNEL_CALL, callee, {z}, {relu_output});
    graph.begin_function("f");
    // The sizes of a repeat those of relu_output, the argument of the call.
    auto *b = graph.output("b", fp32, {0}), *a = graph.input("a", fp32, {has_dynamic_input ? 0 : -1});
    graph.call(KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC, relu, {b}, {a});
    Context context(graph);
    // The unknown size becomes 0 at run time and so agrees with the tensor that is declared empty.
    std::vector<int32_t> count{0};
    // One element is allocated although z is empty, because the data pointer of an empty vector
    // may be null.
    std::vector<float> result(1);
    velt_graph_argument_t arguments[] = {bytes_of(result), bytes_of(count)};
    EXPECT_EQ(VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, nullptr), 0)
        << has_dynamic_input << context.last_message;
  }
}

TEST(Kernels, ShapesAsValues) {
  HandMadeGraph graph;
  auto *reshaped = graph.output("reshaped", int32, {3}), *concatenated = graph.output("joined", int32, {2});
  auto *a = graph.input("a", int32, {2}), *b = graph.input("b", int32, {2}),
       *target = graph.input("target", int32, {3});
  // Of the 4 * 6 = 24 elements, 2 is taken as given, 0 takes the last size of a, 6, as positions
  // are matched from the end, and -1 becomes 24 / (2 * 6) = 2.
  graph.call(KERNEL_SHAPE_DEDUCE_RESHAPE, {reshaped}, {a, target});
  // Along axis 1 the sizes add up to 6 + 1 + 6 = 13, while the other size, 4, has to be the same
  // in all inputs.
  graph.call(KERNEL_SHAPE_DEDUCE_CONCAT, shape_concat_params{1}, {concatenated}, {a, b, a});
  std::vector<int32_t> first{4, 6}, second{4, 1}, target_sizes{2, -1, 0}, out(3), concatenated_sizes(2);
  ASSERT_EQ(graph.run({out.data(), concatenated_sizes.data(), first.data(), second.data(), target_sizes.data()}), 0);
  EXPECT_THAT(out, ElementsAre(2, 2, 6));
  EXPECT_THAT(concatenated_sizes, ElementsAre(4, 13));
  // Now b has 5 rows where a has 4, so the shapes can't be joined and the run must fail.
  second[0] = 5;
  EXPECT_EQ(graph.run({out.data(), concatenated_sizes.data(), first.data(), second.data(), target_sizes.data()}), -1);
}

}  // namespace
}  // namespace velt::test
