// Tests of shapes that callers set: valid ones, and refused ones between them.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <sys/sysinfo.h>

#include <array>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <tuple>
#include <utility>

namespace velt::test {
namespace {

struct shape_argument {
  std::vector<uint64_t> sizes;
  operator velt_graph_shape_t() { return {sizes.size(), sizes.data()}; }
};

class shaped_model : public text_model {
 public:
  using text_model::text_model;

  // Sets the shapes of all arguments. Replaces the sizes of outputs by the deduced ones; callers pass 0 for each
  // dimension.
  int set(std::vector<shape_argument>& shape_arguments, const char* function = "main") {
    std::vector<velt_graph_shape_t> shapes(shape_arguments.begin(), shape_arguments.end());
    return VELTGraphContextSetDynamicShapes_v2(context(), function, shapes.size(), shapes.data());
  }
  int64_t workspace() { return VELTGraphContextGetWorkspaceSize_v2(context(), "main"); }
  // Passes pointers without descriptors. Argument i has `elements[i]` elements, which are all 0.
  int execute(std::vector<size_t> elements, size_t workspace_size = 0, void* workspace = nullptr) {
    std::vector<std::vector<float>> data;
    for (const size_t n : elements) data.emplace_back(n);
    std::vector<velt_graph_argument_t> arguments;
    for (auto& each : data) arguments.push_back({each.data(), each.size() * sizeof(float)});
    VELTGraphContextSetArgumentType(context(), 0);
    return VELTGraphContextExecute_v2(context(), "main", arguments.size(), arguments.data(), workspace_size,
                                      workspace);
  }
};

constexpr char matmul_model[] = R"(function main(x: fp32[?, 3], y: fp32[?, 4]) opset tza18 {
    h = exp(x: x) g = sin(x: h) r = matmul(x: g, y: y) return r })";

TEST(Shapes, AFunctionHasNoneAfterARefusal) {
  shaped_model model(matmul_model);
  std::vector<shape_argument> good{{{0, 0}}, {{2, 3}}, {{3, 4}}};
  const std::vector<shape_argument> refused[] = {
      {{{0, 0}}, {{50000, 3}}, {{5, 4}}},                // inner dimensions differ
      {{{0, 0}}, {{50000, 3}}, {{3, 5}}},                // y has 4 columns
      {{{0, 0}}, {{50000, 3}}, {{uint64_t{1} << 62, 4}}},
      {{{0, 0, 0}}, {{50000, 3}}, {{3, 4}}},             // differs from the argument's rank
      {{{0}}, {{50000, 3}}, {{3, 4}}},
      {{{0, 0}}, {{50000, 3}}, {{3, 4, 1}}}};
  for (std::vector<shape_argument> bad : refused) {
    for (int i = 0; i < 2; ++i) {                        // the second time, no size is new
      good[0].sizes = {0, 0};
      ASSERT_EQ(model.set(good), 0) << model.error;
      EXPECT_EQ(good[0].sizes, (std::vector<uint64_t>{2, 4}));
    }
    EXPECT_GT(model.workspace(), 0);
    EXPECT_EQ(model.execute({8, 6, 12}), 0);
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(model.set(bad), -1);
      EXPECT_EQ(model.workspace(), -1);
      EXPECT_EQ(model.execute({200000, 150000, 20}), -1);
    }
  }
}

// The number of rows of the result depends on values, so it is only known after the execution. The call from `main`
// leaves `found` without shapes of its own.
TEST(Shapes, OfABatchMayLeaveResultsToTheRun) {
  shaped_model model(R"(
function found(x: fp32[?]) opset tza18 { n = non_zero(x: x) y: fp32[?, 1] = cast(x: n) return y }
function main(x: fp32[?]) opset tza18 { y: fp32[?, 1] = call(x: x) with (function: "found") return y })");
  std::vector<shape_argument> shapes{{{0, 0}}, {{4}}};
  ASSERT_GE(model.set(shapes), 0) << model.error;
  ASSERT_EQ(model.execute({4, 4}), 0) << model.error;
  EXPECT_GT(VELTGraphContextSetBatchSize_v2(model.context(), "found", 3), 0) << model.error;
  float x[] = {0, 5, 6}, y[3] = {};
  velt_graph_argument_t arguments[] = {{y, sizeof y}, {x, sizeof x}};
  EXPECT_EQ(VELTGraphContextExecute_v2(model.context(), "found", 2, arguments, 0, nullptr), 0) << model.error;
  EXPECT_EQ(y[1], 2);
}

TEST(Shapes, OfATensorThatBringsItsStrides) {
  shaped_model model(R"(function main(x: buffer(fp32[2, 3], strides: [?, ?]), z: fp32[?]) opset tza18 {
      t = tensor_buffer_to_tensor(input: x) y = add(x: t, y: 1.0) u = exp(x: z) return y, u })");
  std::vector<shape_argument> shapes{{{0, 0}}, {{0}}, {{2, 3}}, {{5}}};
  EXPECT_EQ(model.set(shapes), 0) << model.error;
  std::vector<VELTNDArrayDescriptor> described(4);
  std::vector<velt_graph_argument_t> arguments;
  for (const char* name : {"y", "u", "x", "z"}) {
    VELTNDArrayDescriptor& descriptor = described[arguments.size()];
    VELTGraphGetTensorDescriptor_v2(model.graph(), "main", name, false, &descriptor);
    arguments.push_back({&descriptor, 0});
  }
  VELTGraphContextSetArgumentType(model.context(), VELTGraphArgumentTypeNDArray);
  EXPECT_EQ(VELTGraphContextExecute_v2(model.context(), "main", 4, arguments.data(), 0, nullptr), -1);
  EXPECT_NE(model.error.find("stride[0] was specified as dynamic but not specified at runtime"), std::string::npos);
}

// A size of 0 in a descriptor stands for one that was set before, but not for one of a call that failed.
TEST(Shapes, OfAFailedCallAreForgotten) {
  const text_model model("function main(x: fp32[?, ?]) opset tza18 { y = exp(x: x) return y }");
  std::vector<float> x(6), y(6);
  VELTNDArrayDescriptor described[2];
  VELTGraphGetTensorDescriptor_v2(model.graph(), "main", "y", false, &described[0]);
  VELTGraphGetTensorDescriptor_v2(model.graph(), "main", "x", false, &described[1]);
  described[0].data = y.data(), described[1].data = x.data();
  velt_graph_argument_t arguments[] = {{&described[0], 0}, {&described[1], 0}};
  VELTGraphContextSetArgumentType(model.context(), VELTGraphArgumentTypeNDArray);
  for (const auto& [rows, columns, result] : {std::tuple(2u, 0u, -1), {0u, 3u, -1}, {2u, 3u, 0}}) {
    described[1].size[0] = rows, described[1].size[1] = columns;
    EXPECT_EQ(VELTGraphContextExecute_v2(model.context(), "main", 2, arguments, 0, nullptr), result) << model.error;
  }
}

// Callers allocate outputs by these sizes. A size that follows from a value-dependent one is 0. Other sizes are still
// returned.
TEST(Shapes, AreNotToldFromSizesOfABranch) {
  constexpr std::pair<const char*, uint64_t> sizes_told[] = {
      {"size = shape(x: part)", 0},
      {"s = shape(x: part) size = gather(x: [3, 4, 5, 6, 7, 8], indices: s, axis: 0)", 0},
      {"m = stack(values: (part, part), axis: 0) s = shape(x: m) size = gather(x: s, indices: [0], axis: 0)", 3},
      {R"(m = stack(values: (part, part), axis: 1) l = stack(values: (a, a), axis: 1)
          both = concat(values: (l, m), axis: 0) s = shape(x: both)
          size = slice_by_index(x: s, begin: [1], end: [2]))", 3}};
  for (const auto& [size, told] : sizes_told) {
    shaped_model model(R"(function main(a: fp32[?], n: int32[1]) opset tza18 {
        k = squeeze(x: n, axes: [0]) few = less(x: k, y: 4)
        part = cond(pred: few) do { b = slice_by_index(x: a, begin: [0], end: n) return b } do { return a }
        )" + std::string(size) + R"(
        more = add(x: size, y: 1) ones = fill(shape: more, value: 1.0) return ones })");
    std::vector<shape_argument> shapes{{{7}}, {{5}}, {{1}}};
    EXPECT_GT(model.set(shapes), 0) << model.error;
    EXPECT_EQ(shapes[0].sizes, std::vector<uint64_t>{told}) << size;
  }
}

// The returned size is an upper bound, also if a size is subtracted that may be smaller in an execution.
TEST(Shapes, AreToldAsTheLargestThatMayCome) {
  struct { const char* result; uint64_t told; bool bounds_shapes; } constexpr cases[] = {
      {"rest = sub(x: 12, y: s) y = fill(shape: rest, value: 1.0)", 10, false},
      {"y: fp32[?] = call(x: part) with (function: \"rest\")", 10, false},
      {"rest = sub(x: 12, y: s) more = concat(values: ([0], rest), axis: 0) y = pad(x: part, pad: more)", 12, false},
      {R"(other = cond(pred: q) do { b = concat(values: (a, a), axis: 0) return b } do { return a }
          y = slice_by_index(x: other, begin: s, end: [0], end_mask: [true]))", 18, false},
      {R"(found = cond(pred: q) do { i = non_zero(x: a) b = gather_nd(x: a, indices: i) return b } do { return a }
          t = shape(x: found) some = slice_by_index(x: a, begin: [0], end: t)
          n = shape(x: some) rest = sub(x: 12, y: n) y = fill(shape: rest, value: 1.0))", 12, false},
      {R"(i = non_zero(x: a) found = gather_nd(x: a, indices: i) n = shape(x: found)
          rest = sub(x: 12, y: n) y = fill(shape: rest, value: 1.0))", 12, true},
      {R"(two = slice_by_index(x: a, begin: [0], end: [2])
          some, others = cond(pred: q) do { return a, two } do { return two, a }
          t = shape(x: some) u = shape(x: others) more = sub(x: t, y: u) all = add(x: more, y: 12)
          y = fill(shape: all, value: 1.0))", 20, false},
      {R"(rows = expand_dims(x: a, axes: [1]) n: int32 = cast(x: q) end = stack(values: (n, 1), axis: 0)
          some = slice_by_index(x: rows, begin: [0, 0], end: end, end_mask: [false, true]) t = shape(x: some)
          count = slice_by_index(x: t, begin: [0], end: [1]) rest = sub(x: 12, y: count)
          y = fill(shape: rest, value: 1.0))", 12, true}};
  for (const auto& [result, told, bounds_shapes] : cases) {
    shaped_model model(R"(
function rest(x: fp32[?]) opset tza18 { s = shape(x: x) n = sub(x: 12, y: s) y = fill(shape: n, value: 1.0) return y }
function main(a: fp32[?], p: bool, q: bool) opset tza18 {
  part = cond(pred: p) do { b = slice_by_index(x: a, begin: [0], end: [2]) return b } do { return a }
  s = shape(x: part) )" + std::string(result) + " r = logical_and(x: p, y: q) return y, r }",
                       {.shape_bounding = bounds_shapes});
    std::vector<shape_argument> shapes{{{0}}, {{}}, {{10}}, {{}}, {{}}};
    EXPECT_GT(model.set(shapes), 0) << model.error;
    EXPECT_EQ(shapes[0].sizes, std::vector<uint64_t>{told}) << result;
  }
}

// Callers needn't set strides that the model declares, which `VELTGraphGetTensor` leaves out for dynamic sizes.
TEST(Shapes, OfATensorWithoutStatedStrides) {
  const text_model model(R"(function main(x: buffer(fp32[?, 2], strides: [3, 1])) opset tza18 {
      t = tensor_buffer_to_tensor(input: x) y = abs(x: t) return y })");
  VELTTensor x, y = {};
  ASSERT_EQ(VELTGraphGetTensor(model.graph(), "main", "x", false, &x), 0) << model.error;
  std::vector<float> elements{1, 2, 0, -3, -4};
  x.size[0] = 2, x.data = elements.data(), x.data_size_in_bytes = 20;
  velt_graph_argument_t arguments[] = {{&y, sizeof y}, {&x, sizeof x}};
  VELTGraphContextSetArgumentType(model.context(), VELTGraphArgumentTypeTensor);
  ASSERT_EQ(VELTGraphContextExecute_v2(model.context(), "main", 2, arguments, 0, nullptr), 0) << model.error;
  const auto* first = static_cast<const float*>(y.data);
  EXPECT_EQ(std::vector(first, first + 4), (std::vector<float>{1, 2, 3, 4}));
}

TEST(Shapes, DynamicStridesAreMinusOne) {
  const text_model model(R"(function main(x: buffer(fp32[?, 4], strides: [?, ?])) opset tza18 {
      t = tensor_buffer_to_tensor(input: x) y = abs(x: t) return y })");
  VELTTensor x;
  ASSERT_EQ(VELTGraphContextGetTensor(model.context(), "main", "x", false, &x), 0) << model.error;
  EXPECT_EQ(std::vector(x.stride, x.stride + 2), (std::vector<int64_t>{-1, -1}));
}

TEST(Shapes, ARefusedExecutionLeavesNoTrace) {
  shaped_model model(R"(function main(x: fp32[?, 3], y: fp32[4]) opset tza18 {
      h = exp(x: x) g = matmul(x: h, y: fp32[3, 4]{1}) r = add(x: g, y: y) return r })");
  const auto run = [&](int64_t rows, int64_t columns) {
    return model.run({{"x", {{rows, 3}, std::vector<float>(size_t(rows) * 3)}},
                      {"y", {{columns}, std::vector<float>(size_t(columns), 1)}}});
  };
  EXPECT_EQ(run(2, 4).at("r"), (fp32_tensor{{2, 4}, std::vector<float>(8, 4)}));
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(run(9, 5).empty());
  EXPECT_EQ(run(9, 4).at("r"), (fp32_tensor{{9, 4}, std::vector<float>(36, 4)}));

  // A refused execution doesn't set the strides of library-allocated outputs, either.
  text_model rows(R"(function main(x: fp32[2, 16], z: fp32[?]) opset tza18 {
      y: buffer(fp32[2, 16], strides: [?, ?]) = tensor_to_tensor_buffer(input: x) u = exp(x: z) return y, u })");
  const fp32_tensor x{{2, 16}, std::vector<float>(32, 3)};
  EXPECT_TRUE(rows.run({{"x", x}, {"z", {{5}, {1}}}}).empty());
  EXPECT_EQ(rows.run({{"x", x}, {"z", {{1}, {1}}}})["y"], x) << rows.error;
}

// Sizes that a called function had in the last execution don't increase the workspace of the next one.
TEST(Shapes, RunsNeedTheWorkspaceThatWasTold) {
  shaped_model model(R"(
function twice(x: fp32[?]) opset tza18 { a = reverse(x: x) b = exp(x: a) y = add(x: b, y: x) return y }
function main(x: fp32[?]) opset tza18 {
  ones = add(x: x, y: 1.0) i = non_zero(x: ones) found = gather_nd(x: ones, indices: i)
  y: fp32[?] = call(x: found) with (function: "twice") return y })");
  std::vector<shape_argument> shapes{{{0}}, {{4000}}};
  ASSERT_GE(model.set(shapes), 0) << model.error;
  const auto size = static_cast<size_t>(model.workspace() + 4095) / 4096 * 4096;
  const std::unique_ptr<void, decltype(&std::free)> workspace(std::aligned_alloc(4096, size), std::free);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(model.execute({4000, 4000}, size, workspace.get()), 0) << model.error;

  // Only the called function has dynamic sizes, or a function of another context that replaces it.
  const std::string main = R"(
function main(x: fp32[9]) opset tza18 {
  a = reverse(x: x) s: fp32[1] = call(x: a) with (function: "total") y = add(x: a, y: s) return y })";
  const std::string calling = R"(
function sum(x: fp32[?]) opset tza18 {
  a = reverse(x: x) b = add(x: a, y: x) y = reduce_sum(x: b, axes: [0], keep_dims: true) return y }
function total(x: fp32[9]) opset tza18 { y: fp32[1] = call(x: x) with (function: "sum") return y })";
  shaped_model open(calling + main), other(calling + main), fixed(R"(
function total(x: fp32[9]) opset tza18 { y = reduce_sum(x: x, axes: [0], keep_dims: true) return y })" + main);
  ASSERT_EQ(VELTGraphContextReplaceAllFunctions(fixed.context(), other.context()), 0) << fixed.error;
  for (shaped_model* each : {&open, &fixed}) {
    const auto told = static_cast<size_t>(each->workspace());
    ASSERT_LE(told, size) << each->error;
    EXPECT_EQ(each->execute({9, 9}, told, workspace.get()), 0) << each->error;
  }
  // Only a context has memory for dynamic sizes.
  EXPECT_EQ(VELTGraphGetWorkspaceSize_v2(open.graph(), "total"), -1);
}

// Memory of branches is also planned for tensors of more than 1 GiB.
TEST(Shapes, LargeTensorsOfABranchArePlanned) {
  shaped_model model(R"(function main(p: bool, x: fp32[?, 1024]) opset tza18 {
      y = cond(pred: p) do { a = reverse(x: x) b = exp(x: a) z = reduce_max(x: b, axes: [0], keep_dims: true) return z }
      do { z = reduce_max(x: x, axes: [0], keep_dims: true) return z }
      return y })");
  constexpr uint64_t rows = (1 << 18) + 1;
  std::vector<shape_argument> shapes{{{0, 0}}, {}, {{rows, 1024}}};
  EXPECT_GE(model.set(shapes), 0) << model.error;
  EXPECT_EQ(model.workspace(), int64_t{rows * 4096});    // `exp` overwrites the reversed rows
}

// The tensors of the first branch exceed the machine's memory together. An execution that takes the other branch must
// succeed.
TEST(Shapes, ABranchThatIsNotTakenNeedsNoMemory) {
  struct sysinfo machine;
  ASSERT_EQ(sysinfo(&machine), 0);
  shaped_model model(R"(function main(p: bool, x: fp32[?, 1], y: fp32[1, ?]) opset tza18 {
      r = cond(pred: p) do {
        a = matmul(x: x, y: y) b = reverse(x: a, axes: [0]) c = reverse(x: a, axes: [1]) d = reverse(x: b, axes: [1])
        e = cumsum(x: a, axis: 0, exclusive: false, reverse: false)
        f = cumsum(x: a, axis: 1, exclusive: false, reverse: false)
        g = cumsum(x: b, axis: 0, exclusive: false, reverse: false)
        h = add(x: b, y: c) i = add(x: h, y: d) j = add(x: i, y: e) k = add(x: j, y: f) l = add(x: k, y: g)
        r = reduce_max(x: l, axes: [0, 1], keep_dims: false) return r }
      do { r = reduce_max(x: x, axes: [0, 1], keep_dims: false) return r }
      return r })");
  const auto n = static_cast<uint64_t>(std::sqrt(0.06 * static_cast<double>(machine.totalram) * machine.mem_unit));
  std::vector<shape_argument> shapes{{}, {}, {{n, 1}}, {{1, n}}};
  EXPECT_GE(model.set(shapes), 0) << model.error;
  EXPECT_EQ(model.execute({1, 1, n, n}), 0) << model.error;
}

// Fused attention doesn't store its scores, which would take a third of the machine's memory here. So the workspace of
// branches and loops doesn't include the scores, either. That also applies if an execution may have to store them
// because of value-dependent sizes.
TEST(Shapes, LargeScoresInABlockNeedNoMemory) {
  struct sysinfo machine;
  ASSERT_EQ(sysinfo(&machine), 0);
  const auto n = static_cast<uint64_t>(std::sqrt(0.075 * static_cast<double>(machine.totalram) * machine.mem_unit));
  const std::string attention = R"(
      s = matmul(x: x, y: x, transpose_y: true) t = mul(x: s, y: 0.5) w = softmax(x: t, axis: -1) a = matmul(x: w, y: x)
      r = reduce_max(x: a, axes: [0, 1], keep_dims: true))";
  const struct { std::string text; bool finds_sizes; } blocks[] = {
      {"y = cond(pred: p) do {" + attention + " return r } do { r = exp(x: z) return r }", false},
      {"q, y = while_loop(loop_vars: (p, z)) do (i: bool, h: fp32[1, 1]) { return i } do (i: bool, h: fp32[1, 1]) {" +
           attention + " j = logical_not(x: i) return j, r }", false},
      {"y = cond(pred: p) do {" + attention +
           " return a } do { r = slice_by_index(x: x, begin: [0, 0], end: [1, 4]) return r }", true}};
  for (const auto& [text, finds_sizes] : blocks) {
    SCOPED_TRACE(text);
    shaped_model model("function main(p: bool, x: fp32[?, 4], z: fp32[1, 1]) opset tza18 {" + text + " return y }");
    std::vector<shape_argument> shapes{{}, {}, {{n, 4}}, {}};
    EXPECT_EQ(model.set(shapes), finds_sizes ? 1 : 0) << model.error;
    EXPECT_GT(model.workspace(), 0) << model.error;
    EXPECT_LT(model.workspace(), int64_t{1} << 30);
  }
}

// A branch may need more memory than each of its results. If estimated sizes exceed the machine's memory, they are
// deduced differently, but must be the same at the second call.
TEST(Shapes, LargeBlocksTellTheSameSizesEachTime) {
  struct sysinfo machine;
  ASSERT_EQ(sysinfo(&machine), 0);
  const uint64_t n = machine.totalram / 100 * machine.mem_unit;
  const struct { std::string text; std::vector<uint64_t> told; int result; } blocks[] = {
      {"y = cond(pred: p) do { a = reverse(x: x, axes: [1]) b = reverse(x: a, axes: [0]) r = add(x: a, y: b) return r }"
       " do { r = exp(x: x) return r } return y", {n, 4}, 0},
      {"a = expand_dims(x: x, axes: [2]) b = add(x: a, y: z) c = matmul(x: b, y: w)"
       " y = reduce_max(x: c, axes: [0, 1], keep_dims: false) return y", {5}, 2}};
  for (const auto& [text, told, result] : blocks) {
    SCOPED_TRACE(text);
    shaped_model model("function main(p: bool, x: fp32[?, 4], z: fp32[1, ?], w: fp32[?, ?]) opset tza18 {"
                       " y = cond(pred: p) do {" + text + " } do {" + text + " } return y }");
    for (int i = 0; i < 2; ++i) {
      std::vector<shape_argument> shapes{{std::vector<uint64_t>(told.size())}, {}, {{9, 5}}, {{n, 4}}, {{1, 9}}};
      EXPECT_EQ(model.set(shapes), result) << model.error;
      EXPECT_EQ(shapes[0].sizes, told);
    }
  }
}

// `main` may never execute the branch that calls `twice`, so it leaves the size of the large result unknown. Setting
// the shapes of `twice` itself has to return the right size, also for a result whose parts are written directly into
// it.
TEST(Shapes, AFunctionForgetsWhatABranchEstimated) {
  struct sysinfo machine;
  ASSERT_EQ(sysinfo(&machine), 0);
  const uint64_t n = machine.totalram / 100 * machine.mem_unit;
  shaped_model model(R"(
    function twice(x: fp32[?, 4]) opset tza18 {
      a = tanh(x: x) b = concat(values: (a, x), axis: 0) r = reverse(x: b, axes: [0]) return r }
    function main(p: bool, x: fp32[?, 4]) opset tza18 {
      y = cond(pred: p) do { r: fp32[?, 4] = call(x: x) with (function: "twice") return r } do { return x } return y })");
  std::vector<shape_argument> of_main{{}, {}, {{n, 4}}}, of_twice{{{0, 0}}, {{n, 4}}};
  ASSERT_GE(model.set(of_main), 0) << model.error;
  EXPECT_EQ(model.set(of_twice, "twice"), 0) << model.error;
  EXPECT_EQ(of_twice[0].sizes, (std::vector<uint64_t>{2 * n, 4}));
}

// Setting shapes succeeds even if no machine can execute the function with them.
TEST(Shapes, AttentionOfAnyNumberOfHeadsIsTold) {
  const std::string attention = "y = scaled_dot_product_attention(query: x, key: x, value: x)";
  for (const std::string& text : {attention, "y = cond(pred: p) do {" + attention + " return y } do { return x }"}) {
    shaped_model model("function main(p: bool, x: fp32[?, 64, 8]) opset tza18 {" + text + " return y }");
    std::vector<shape_argument> shapes{{}, {}, {{uint64_t{1} << 36, 64, 8}}};
    EXPECT_GE(model.set(shapes), 0) << model.error;
  }
}

// Sizes that depend on values are 0, not those of the other branch or of an earlier execution.
TEST(Shapes, SizesThatOnlyTheRunCanTellAreZero) {
  shaped_model model(R"(
function same(x: fp32[?]) opset tza18 { y = abs(x: x) return y }
function main(x: fp32[?], p: bool) opset tza18 {
      y = cond(pred: p)
          do { i = non_zero(x: x) s = gather_nd(x: x, indices: i) return s }
          do { s = slice_by_index(x: x, begin: [5], end: [0], end_mask: [true]) return s }
      a: fp32[?] = call(x: y) with (function: "same")
      z = exp(x: a)
      return y, z })");
  for (const uint64_t size : {6, 9}) {
    std::vector<shape_argument> shapes{{{7}}, {{7}}, {}, {{size}}};
    EXPECT_GE(model.set(shapes), 0) << model.error;
    EXPECT_EQ(shapes[0].sizes, std::vector<uint64_t>{0});
    EXPECT_EQ(shapes[1].sizes, std::vector<uint64_t>{0});
    EXPECT_EQ(model.execute({size, size, 1, size}), 0) << model.error;
  }
}

// Memory for the branch's result was planned before its size was known.
TEST(Shapes, ABranchFindsALongResult) {
  text_model model(R"(function main(x: fp32[?], way: fp32) opset tza18 {
      short = less(x: way, y: 1.0)
      found = cond(pred: short)
          do { a = sub(x: x, y: 1.0) return a }
          do { i = non_zero(x: x) s = gather_nd(x: x, indices: i) return s }
      back = reverse(x: x)
      y = concat(values: (back, found), axis: 0)
      return y })");
  const fp32_tensor x{{5000}, std::vector<float>(5000, 3)};
  EXPECT_EQ(model.run({{"x", x}, {"way", {{}, {2}}}})["y"], (fp32_tensor{{10000}, std::vector<float>(10000, 3)}))
      << model.error;
}

// Each part of the graph is planned after the previous part has computed its sizes.
TEST(Shapes, EachRunFindsSizesOfItsOwn) {
  text_model model(R"(function main(x: fp32[?], w: fp32[1]) opset tza18 {
      i = non_zero(x: x) v = gather_nd(x: x, indices: i) s = sub(x: v, y: 1.0)
      j = non_zero(x: s) c = gather_nd(x: s, indices: j) y = concat(values: (c, w), axis: 0)
      return y })");
  const std::pair<fp32_tensor, fp32_tensor> runs[] = {{{{3}, {0, 1, 2}}, {{2}, {1, 7}}},
                                                      {{{4}, {1, 2, 3, 4}}, {{4}, {1, 2, 3, 7}}},
                                                      {{{3}, {1, 0, 1}}, {{1}, {7}}}};
  for (const auto& [x, y] : runs) EXPECT_EQ(model.run({{"x", x}, {"w", {{1}, {7}}}})["y"], y) << model.error;
}

// An allocator for workspaces that fails once, after `before_failure` calls.
struct Memory {
  int before_failure = 0;
  std::vector<void*> blocks = {};
  static int reallocate(void* self, size_t, void** address, size_t alignment, size_t size) {
    Memory& memory = *static_cast<Memory*>(self);
    if (memory.before_failure-- == 0) return -1;
    *address = std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
    memory.blocks.push_back(*address);
    return 0;
  }
  static void release(void* self, size_t) {
    for (void* block : std::exchange(static_cast<Memory*>(self)->blocks, {})) std::free(block);
  }
};

// If the memory of a part can't be allocated, its tensors have no addresses, although they were planned. The next
// execution has to allocate that memory.
TEST(Shapes, RunsGoOnAfterOneWithoutMemory) {
  const fp32_tensor few{{1}, {2}}, many{{4000}, std::vector<float>(4000, 2)};
  for (int failing = 0; failing < 4; ++failing) {
    Memory memory{-1};
    text_model model(R"(function main(x: fp32[?]) opset tza18 {
        i = non_zero(x: x) v = gather_nd(x: x, indices: i) e = reverse(x: v) y = add(x: e, y: v) return y })");
    VELTGraphContextSetWorkspaceAllocationCallback_v2(model.context(), Memory::reallocate, Memory::release, 0,
                                                      &memory);
    EXPECT_EQ(model.run({{"x", few}})["y"], (fp32_tensor{{1}, {4}})) << model.error;
    memory.before_failure = failing;
    model.run({{"x", many}});
    memory.before_failure = -1;
    EXPECT_EQ(model.run({{"x", many}})["y"], (fp32_tensor{{4000}, std::vector<float>(4000, 4)})) << model.error;
  }
}

// Functions that are called one after another share a workspace, which grows for the largest of them.
TEST(Shapes, CalledFunctionsShareMemory) {
  Memory memory{-1};
  text_model model(R"(
    function first(x: fp32[?]) opset tza18 { r = reverse(x: x) y = add(x: r, y: x) return y }
    function second(x: fp32[?]) opset tza18 {
      c = concat(values: (x, x), axis: 0) r = reverse(x: c) s = reduce_sum(x: r) y = add(x: x, y: s) return y }
    function third(x: fp32[?]) opset tza18 { r = reverse(x: x) y = add(x: r, y: x) return y }
    function main(x: fp32[?]) opset tza18 {
      a: fp32[?] = call(x: x) with (function: "first") b: fp32[?] = call(x: a) with (function: "second")
      y: fp32[?] = call(x: b) with (function: "third") return y })");
  VELTGraphContextSetWorkspaceAllocationCallback_v2(model.context(), Memory::reallocate, Memory::release, 0, &memory);
  const fp32_tensor few{{2}, {1, 2}}, many{{4000}, std::vector<float>(4000, 1)};
  EXPECT_EQ(model.run({{"x", few}})["y"], (fp32_tensor{{2}, {30, 30}})) << model.error;
  EXPECT_EQ(memory.blocks.size(), 2);                    // one for `main`, and one for all others
  EXPECT_EQ(model.run({{"x", many}})["y"], (fp32_tensor{{4000}, std::vector<float>(4000, 32004)})) << model.error;
  Memory::release(&memory, 0);                           // the next execution gets other memory
  EXPECT_EQ(model.run({{"x", few}})["y"], (fp32_tensor{{2}, {30, 30}})) << model.error;
  EXPECT_EQ(memory.blocks.size(), 2);
}

// A model may declare all sizes of a tensor that is computed from tensors with dynamic sizes.
TEST(Shapes, OfAReshapeAreThoseOfOneBatch) {
  text_model model("function main(x: fp32[?, 4]) opset tza18 { y = reshape(x: x, shape: [2, 2]) return y }");
  EXPECT_EQ(model.run({{"x", {{1, 4}, {1, 2, 3, 4}}}})["y"], (fp32_tensor{{2, 2}, {1, 2, 3, 4}})) << model.error;
  model.run({{"x", {{2, 4}, std::vector<float>(8)}}});
  EXPECT_NE(model.error.find("[2, 4] can't become [2, 2]: the numbers of elements differ"), std::string::npos);
}

// Each argument could exist, but not the intermediate result.
TEST(Shapes, OfTooManyElementsAreRefusedWithAReason) {
  text_model model("function main(x: fp32[?, 1]) opset tza18 { a = tile(x: x, reps: [1, 4096]) "
                   "y = reduce_max(x: a, axes: [1]) return y }");
  EXPECT_EQ(VELTGraphContextSetBatchSize_v2(model.context(), "main", uint64_t{1} << 52), -1);
  EXPECT_NE(model.error.find("the workspace would be too large"), std::string::npos);
}

// Shapes that a caller has set for a function are used neither when the graph calls it, nor for the functions that it
// calls.
TEST(Shapes, OfACalledFunctionAreThoseOfTheCall) {
  text_model model(R"(
    function twice(x: fp32[?]) opset tza18 { r = reverse(x: x) y = add(x: r, y: x) return y }
    function more(x: fp32[?]) opset tza18 { r = abs(x: x) y: fp32[?] = call(x: r) with (function: "twice") return y }
    function main(x: fp32[?]) opset tza18 {
      i = non_zero(x: x) v = gather_nd(x: x, indices: i) y: fp32[?] = call(x: v) with (function: "more") return y })");
  for (const char* function : {"twice", "more"}) {
    uint64_t too_many = uint64_t{1} << 40;
    velt_graph_shape_t shapes[] = {{}, {1, &too_many}};
    ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(model.context(), function, 2, shapes), 0) << model.error;
    EXPECT_EQ(model.run({{"x", {{3}, {2, 0, 1}}}})["y"], (fp32_tensor{{2}, {3, 3}})) << function << ": " << model.error;
  }
}

// A plan may let an operation write its result into the memory of an input. It is only reused for other sizes if that
// input is still large enough.
TEST(Shapes, ReusedPlansGiveTheSameResults) {
  shaped_model model(R"(function main(x: fp32[?, 2], y: fp32[?, 2]) opset tza18 {
      a = exp(x: y) b = exp(x: x) c = sub(x: a, y: b) r = exp(x: c) return r })");
  VELTGraphContextSetAdvancedWorkspaceReuse(model.context(), 1);
  for (const auto& [rows, x_rows] : {std::pair{40, 40}, {40, 1}, {3, 1}, {1, 1}, {40, 40}}) {
    const size_t n = size_t(rows) * 2;
    const fp32_tensor x{{x_rows, 2}, std::vector<float>(size_t(x_rows) * 2)}, y{{rows, 2}, std::vector<float>(n)};
    const text_model::arguments result = model.run({{"x", x}, {"y", y}});
    ASSERT_FALSE(result.empty()) << model.error;
    EXPECT_EQ(result.at("r"), (fp32_tensor{{rows, 2}, std::vector<float>(n, 1)})) << rows << " " << x_rows;
  }
}

// The workspace for the largest sizes is reused for smaller sizes, unless it can't be allocated.
TEST(Shapes, PlansAreReusedWhileTheyCanHaveTheirMemory) {
  shaped_model model(matmul_model);
  const auto told_for = [&](uint64_t rows) {
    std::vector<shape_argument> shapes{{{0, 0}}, {{rows, 3}}, {{3, 4}}};
    EXPECT_EQ(model.set(shapes), 0) << model.error;
    return model.workspace();
  };
  VELTGraphContextSetAdvancedWorkspaceReuse(model.context(), 1);
  const int64_t small = told_for(2), large = told_for(4000);
  EXPECT_GT(large, small);
  EXPECT_EQ(told_for(2), large);

  alignas(4096) static std::byte page[4096];
  const auto give_page = [](void*, size_t, void** block, size_t, size_t size) {
    *block = page;
    return size <= sizeof page ? 0 : -1;
  };
  VELTGraphContextSetWorkspaceAllocationCallback_v2(model.context(), give_page, [](void*, size_t) {}, 0, nullptr);
  const fp32_tensor x{{2, 3}, std::vector<float>(6)}, y{{3, 4}, std::vector<float>(12)};
  EXPECT_FALSE(model.run({{"x", x}, {"y", y}}).empty()) << "with a result of the library: " << model.error;
  EXPECT_EQ(told_for(2), small);
  EXPECT_EQ(told_for(4000), large);
  EXPECT_EQ(told_for(2), large);
  EXPECT_EQ(model.execute({8, 6, 12}), 0) << model.error;
  EXPECT_EQ(told_for(2), small);
  EXPECT_GT(told_for(uint64_t{1} << 40), large);
  EXPECT_EQ(told_for(2), small);

  EXPECT_EQ(told_for(4000), large);
  EXPECT_EQ(told_for(2), large);
  VELTGraphContextSetAdvancedWorkspaceReuse(model.context(), 0);
  EXPECT_EQ(told_for(2), small) << "although no size is new";
}

// Signposts run each operation by itself, so the scores need memory. The setting counts although no size is new.
TEST(Shapes, TheSameSizesGetAnotherPlanAfterOtherSettings) {
  shaped_model model(R"(function main(k: fp32[?, 300, 16], q: fp32[?, 300, 16], v: fp32[?, 300, 16]) opset tza18 {
      s = matmul(x: q, y: k, transpose_y: true) p = softmax(x: s, axis: -1) y = matmul(x: p, y: v) return y })");
  const auto told = [&](int has_signposts) {
    VELTGraphContextEnableSignposts(model.context(), has_signposts);
    EXPECT_EQ(VELTGraphContextSetBatchSize_v2(model.context(), "main", 4), 0) << model.error;
    return model.workspace();
  };
  const int64_t with_scores = told(1);
  EXPECT_LT(told(0), with_scores / 2);
  EXPECT_EQ(told(1), with_scores);
}

// `sums` needs less workspace for 32 elements than for 31. The returned workspace size is that of the plan that the
// next execution uses. That also applies after a tensor has outgrown its planned memory, and after a caller has
// executed `sums`, which `main` calls.
TEST(Shapes, ReusedPlansNeedTheWorkspaceThatWasTold) {
  const std::string sums = R"(
      a = reverse(x: x) b = concat(values: (a, a), axis: 0) c = concat(values: (x, b), axis: 0) d = reverse(x: a)
      s = reduce_sum(x: d, axes: [0], keep_dims: true) t = reduce_sum(x: c, axes: [0], keep_dims: true) )";
  text_model model("function sums(x: fp32[?]) opset tza18 {" + sums + R"( y = add(x: s, y: t) return y }
function main(x: fp32[?]) opset tza18 { y: fp32[1] = call(x: x) with (function: "sums") return y }
function rounds(x: fp32[?], n: fp32) opset tza18 {)" + sums + R"(
      k, long = while_loop(loop_vars: (0.0, x))
          do (k: fp32, c: fp32[?]) { more = less(x: k, y: n) return more }
          do (k: fp32, c: fp32[?]) { d = concat(values: (c, c), axis: 0) k1 = add(x: k, y: 1.0) return k1, d }
      l = reduce_sum(x: long, axes: [0], keep_dims: true)
      return s, t, l })");
  ASSERT_TRUE(model.ready()) << model.error;
  VELTGraphContextSetAdvancedWorkspaceReuse(model.context(), 1);
  const std::unique_ptr<std::byte, decltype(&std::free)> memory(
      static_cast<std::byte*>(std::aligned_alloc(4096, 1 << 16)), std::free);
  struct { const char* function; int64_t size; float n; bool is_told; } const runs[] = {
      {"rounds", 32, 0, false}, {"rounds", 31, 0, false}, {"rounds", 31, 3, true}, {"rounds", 31, 3, true},
      {"main", 31, 0, false}, {"sums", 32, 0, false}, {"main", 31, 0, true}};
  for (const auto& [function, size, n, is_told] : runs) {
    const int64_t told = is_told ? VELTGraphContextGetWorkspaceSize_v2(model.context(), function) : 0;
    ASSERT_LE(static_cast<uint64_t>(told), 1 << 16);
    const fp32_tensor x{{size}, std::vector<float>(static_cast<size_t>(size), 1)};
    const std::span<std::byte> workspace(is_told ? memory.get() : nullptr, static_cast<size_t>(told));
    EXPECT_FALSE(model.run({{"x", x}, {"n", {{}, {n}}}}, function, workspace).empty()) << function << model.error;
  }
}

// Loops repeat cached calls of the previous iteration. A cached call must not be repeated after a tensor has grown,
// after another branch was taken, or in an execution with other arguments.
TEST(Shapes, RoundsFollowTheirTensors) {
  text_model model(R"(function main(x: fp32[?, 2], step: fp32[2]) opset tza18 {
      empty: list(fp32[2], ?) = make_list(init_length: 1, elem_shape: 2, dtype: "fp32")
      turns, y, found = while_loop(loop_vars: (0, x, empty))
          do (k: int32, c: fp32[?, 2], l: list(fp32[2], ?)) { more = less(x: k, y: 40) return more }
          do (k: int32, c: fp32[?, 2], l: list(fp32[2], ?)) {
            early = less(x: k, y: 20)
            d = cond(pred: early) do { a = add(x: c, y: step) return a } do { b = sub(x: c, y: x) return b }
            inner, e = while_loop(loop_vars: (0, d))
                do (i: int32, f: fp32[?, 2]) { again = less(x: i, y: 3) return again }
                do (i: int32, f: fp32[?, 2]) { g = add(x: f, y: step) i1 = add(x: i, y: 1) return i1, g }
            sum = reduce_sum(x: e, axes: [0], keep_dims: false)
            l1 = list_write(ls: l, index: k, value: sum)
            k1 = add(x: k, y: 1)
            return k1, e, l1
          }
      places = range_1d(start: 0, end: 40, step: 1)
      sums = list_gather(ls: found, indices: places)
      return y, sums })");
  ASSERT_TRUE(model.ready()) << model.error;
  for (const int64_t rows : {3, 3, 70, 1, 3}) {
    const auto n = static_cast<size_t>(rows);
    const float step = static_cast<float>(rows % 4);
    const fp32_tensor x{{rows, 2}, std::vector<float>(2 * n, 2)};
    const text_model::arguments result = model.run({{"x", x}, {"step", {{2}, {step, step}}}});
    ASSERT_FALSE(result.empty());
    std::vector<float> sums;
    float each = 2;
    for (int k = 0; k < 40; ++k) {
      each += (k < 20 ? step : -2) + 3 * step;
      sums.insert(sums.end(), 2, each * static_cast<float>(rows));
    }
    EXPECT_EQ(result.at("y"), (fp32_tensor{{rows, 2}, std::vector<float>(2 * n, each)})) << rows;
    EXPECT_EQ(result.at("sums"), (fp32_tensor{{40, 2}, sums})) << rows;
  }
}

constexpr char dynamic_result_model[] = R"(
function some(x: fp32[?]) opset tza18 { i = non_zero(x: x) y = gather_nd(x: x, indices: i) return y }
function main(x: fp32[?]) opset tza18 {
  back = reverse(x: x) y: fp32[?] = call(x: back) with (function: "some") z = abs(x: x) return y, z }
)";

VELTTensor make_tensor(std::vector<float>& values) {
  return {VELTDataTypeFloat32, 1, {int64_t(values.size())}, {1}, values.data(), 4 * values.size(), nullptr};
}

// Executes `dynamic_result_model`, and returns its outputs in memory of the library.
std::array<VELTTensor, 2> execute_model(const text_model& model, VELTTensor x) {
  std::array<VELTTensor, 2> results;
  VELTGraphGetTensor(model.graph(), "main", "y", false, &results[0]);
  VELTGraphGetTensor(model.graph(), "main", "z", false, &results[1]);
  velt_graph_argument_t arguments[] = {{&results[0], sizeof x}, {&results[1], sizeof x}, {&x, sizeof x}};
  EXPECT_EQ(VELTGraphContextExecute_v2(model.context(), "main", 3, arguments, 0, nullptr), 0) << model.error;
  return results;
}

std::vector<float> values_of(const VELTTensor& tensor) {
  const auto* first = static_cast<const float*>(tensor.data);
  return {first, first + tensor.size[0]};
}

// Callers that pass pointers without descriptors can only query the size of a value-dependent result after the
// execution.
TEST(FoundShapes, AreToldAfterTheRun) {
  // The scores are so large that changing settings such as signposts plans all functions again.
  const char attention[] = R"(function attend(x: fp32[4, 2050, 8]) opset tza18 {
    scores = matmul(x: x, y: x, transpose_y: true) weights = softmax(x: scores, axis: -1) y = matmul(x: weights, y: x)
    return y })";
  const text_model model(std::string(dynamic_result_model) + attention);
  ASSERT_TRUE(model.ready()) << model.error;
  std::vector<float> x{2, 0, 1};
  execute_model(model, make_tensor(x));
  VELTTensor y;
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(VELTGraphContextGetTensor(model.context(), "main", "y", true, &y), 0);
    EXPECT_EQ(y.size[0], 2);
    EXPECT_GE(VELTGraphContextGetWorkspaceSize_v2(model.context(), "main"), 0);
    VELTGraphContextEnableSignposts(model.context(), 0);
  }

  // If another function replaces `some`, the size is deduced from that function.
  const text_model other("function some(x: fp32[?]) opset tza18 { y = concat(values: (x, x), axis: 0) return y }");
  ASSERT_EQ(VELTGraphContextReplaceAllFunctions(model.context(), other.context()), 0);
  ASSERT_EQ(VELTGraphContextGetTensor(model.context(), "main", "y", true, &y), 0);
  EXPECT_EQ(y.size[0], 6);
}

// Callers allocate outputs by these sizes. The size of `y` depends on functions that other contexts execute, and on
// functions that these call. The size of `z` depends on values.
TEST(FoundShapes, LeaveAloneWhatFollowsFromReplacedFunctions) {
  const text_model model(R"(
function some(x: fp32[?]) opset tza18 { y = abs(x: x) return y }
function main(x: fp32[?]) opset tza18 {
  y: fp32[?] = call(x: x) with (function: "some") i = non_zero(x: x) z = gather_nd(x: x, indices: i) return y, z })");
  const text_model twice(R"(
function more(x: fp32[?]) opset tza18 { y = concat(values: (x, x), axis: 0) return y }
function some(x: fp32[?]) opset tza18 { all: fp32[?] = call(x: x) with (function: "more") y = abs(x: all) return y })");
  const text_model thrice("function more(x: fp32[?]) opset tza18 { y = concat(values: (x, x, x), axis: 0) return y }");
  ASSERT_TRUE(model.ready() && twice.ready() && thrice.ready()) << model.error << twice.error << thrice.error;
  std::vector<float> x{2, 0, 1};
  for (const auto& [caller, other, size] : {std::tuple(&model, &twice, 6u), {&twice, &thrice, 9u}}) {
    execute_model(model, make_tensor(x));
    ASSERT_EQ(VELTGraphContextReplaceAllFunctions(caller->context(), other->context()), 0);
    VELTNDArrayDescriptor y;
    VELTTensor tensor, z;
    ASSERT_EQ(VELTGraphContextGetTensorDescriptor_v2(model.context(), "main", "y", true, &y), 0);
    ASSERT_EQ(VELTGraphContextGetTensor(model.context(), "main", "y", true, &tensor), 0);
    ASSERT_EQ(VELTGraphContextGetTensor(model.context(), "main", "z", true, &z), 0);
    EXPECT_EQ(y.size[0], size);
    EXPECT_EQ(tensor.size[0], size);
    EXPECT_EQ(z.size[0], 2);
  }
}

// Functions can replace each other if only one of them knows the size of its result before it is executed, unless a
// call needs a static size.
TEST(FoundShapes, MayBeKnownInOneOfTwoFunctions) {
  const auto make_model = [](const std::string& size, const std::string& body) {
    return text_model("function some(x: fp32[3]) opset tza18 { " + body + " return y }\n" +
                      "function main(x: fp32[3]) opset tza18 { s: fp32[" + size +
                      "] = call(x: x) with (function: \"some\") y = add(x: s, y: 1.0) return y }");
  };
  const std::string all = "y: fp32[?] = abs(x: x)", some = "i = non_zero(x: x) y = gather_nd(x: x, indices: i)";
  text_model known = make_model("?", all), found = make_model("?", some), fixed = make_model("3", all);
  ASSERT_TRUE(known.ready() && found.ready() && fixed.ready()) << known.error << found.error << fixed.error;
  const text_model::arguments x{{"x", {{3}, {2, 0, 1}}}};
  EXPECT_EQ(VELTGraphContextReplaceAllFunctions(fixed.context(), found.context()), -1);
  ASSERT_EQ(VELTGraphContextReplaceAllFunctions(known.context(), found.context()), 0) << known.error;
  EXPECT_EQ(known.run(x)["y"], (fp32_tensor{{2}, {3, 2}})) << known.error;
  ASSERT_EQ(VELTGraphContextReplaceAllFunctions(found.context(), fixed.context()), 0) << found.error;
  EXPECT_EQ(found.run(x)["y"], (fp32_tensor{{3}, {3, 1, 2}})) << found.error;
}

// A replacement has to accept the arguments of the call: `s` is a constant, and `x` has the memory layout that the
// original function declares.
TEST(ReplacedFunctions, TakeTheSameInputs) {
  const std::string call = "function main(x: fp32[4, 6]) opset tza18 { "
                           "y: fp32[4, 6] = call(s: fp32{5}, x: x) with (function: \"some\") return y }\n";
  const auto some = [](const std::string& s, const std::string& x, const std::string& body) {
    return "function some(s: " + s + ", x: " + x + ") opset tza18 { " + body + " y = add(x: t, y: r) return y }";
  };
  const std::string plain = some("fp32", "fp32[4, 6]", "t = abs(x: x) r = abs(x: s)");
  text_model model(call + plain);
  ASSERT_TRUE(model.ready()) << model.error;
  const std::string of_buffer = "t = tensor_buffer_to_tensor(input: x) r = abs(x: s)";
  const std::pair<std::string, int> cases[] = {
      {plain, 0},
      {some("state(fp32)", "fp32[4, 6]", "t = abs(x: x) r = read_state(input: s) write_state(input: s, data: r)"), -1},
      {some("fp32", "buffer(fp32[4, 6], strides: [1, 4])", of_buffer), -1},
      {some("fp32", "buffer(fp32[4, 6], strides: [6, 1])", of_buffer), 0},
      {some("fp32", "buffer(fp32[4, 6], interleave: [4])", of_buffer), -1},
      // No function calls `main`.
      {plain + "function main(x: state(fp32[4, 6])) opset tza18 { y = read_state(input: x) return y }", 0}};
  for (const auto& [text, answer] : cases) {
    const text_model other(text);
    ASSERT_TRUE(other.ready()) << text << other.error;
    EXPECT_EQ(VELTGraphContextReplaceAllFunctions(model.context(), other.context()), answer) << text;
  }
}

// A size may depend on weights of another context, which executes the function.
TEST(FoundShapes, FollowFromWeightsOfReplacedFunctions) {
  shaped_model model(R"(
function some(x: fp32[?]) opset tza18 { y = abs(x: x) return y }
function main(x: fp32[?]) opset tza18 { y: fp32[?] = call(x: x) with (function: "some") return y })");
  const text_model other(R"(function some(x: fp32[?]) opset tza18 {
    s = shape(x: x) t = add(x: s, y: [1001]) y = fill(shape: t, value: 1.0) return y })");
  ASSERT_EQ(VELTGraphContextReplaceAllFunctions(model.context(), other.context()), 0);
  std::vector<shape_argument> given{{{0}}, {{3}}};
  ASSERT_GE(model.set(given), 0) << model.error;
  for (const int32_t more : {5, 7}) {
    const std::vector<int32_t> weights(1000, more);
    ASSERT_EQ(VELTGraphContextSetWeights(other.context(), weights.data(), 4 * weights.size()), 0);
    VELTTensor y;
    ASSERT_EQ(VELTGraphContextGetTensor(model.context(), "main", "y", true, &y), 0);
    EXPECT_EQ(y.size[0], 3 + more);
  }
}

// `one` and `two` let `shared` execute `some`, whose result has a value-dependent size. The results of all three
// contexts stay valid.
TEST(FoundShapes, StayWhenOthersRunTheSameFunction) {
  const text_model shared(dynamic_result_model), one(dynamic_result_model), two(dynamic_result_model);
  ASSERT_TRUE(shared.ready() && one.ready() && two.ready()) << shared.error;
  std::vector<float> inputs[] = {{2, 0, 1}, {9, 8, 7}, {6, 5, 4}};
  std::vector<VELTTensor> results;
  for (const text_model* model : {&shared, &one, &two}) {
    if (model != &shared) VELTGraphContextReplaceAllFunctions(model->context(), shared.context());
    results.push_back(execute_model(*model, make_tensor(inputs[results.size()]))[0]);
  }
  EXPECT_EQ(values_of(results[0]), (std::vector<float>{1, 2}));
  EXPECT_EQ(values_of(results[1]), (std::vector<float>{7, 8, 9}));
  EXPECT_EQ(values_of(results[2]), (std::vector<float>{4, 5, 6}));
}

// The result of `some` becomes the input of `main`, which executes `some` again.
TEST(FoundShapes, GoBackIn) {
  const text_model model(dynamic_result_model);
  std::vector<float> input{1, 2, 3};
  const VELTTensor found = execute_model(model, make_tensor(input))[0];
  const auto [y, z] = execute_model(model, found);
  EXPECT_EQ(values_of(y), (std::vector<float>{1, 2, 3}));
  EXPECT_EQ(values_of(z), (std::vector<float>{3, 2, 1}));
}

// A caller that executes `some` with pointers has to set its sizes: those of the graph's last call aren't used.
TEST(FoundShapes, AreNotThoseOfACall) {
  const text_model model(dynamic_result_model);
  std::vector<float> input{1, 2, 3}, longer(5), room(5);
  execute_model(model, make_tensor(input));
  VELTGraphContextSetArgumentType(model.context(), 0);
  velt_graph_argument_t arguments[] = {{room.data(), 20}, {longer.data(), 20}};
  EXPECT_EQ(VELTGraphContextExecute_v2(model.context(), "some", 2, arguments, 0, nullptr), -1);
}

}  // namespace
}  // namespace velt::test
