// Short programs can describe graphs of any size. These tests limit the size of the compiled graph and of its tensors.
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

#include <algorithm>

namespace velt::test {
namespace {

std::string repeat_line(int count, const std::string& line) {
  std::string text;
  for (int i = 0; i < count; ++i)
    for (const char c : line)
      if (c == '#') text += std::to_string(i);
      else if (c == '+') text += std::to_string(i + 1);
      else text += c;
  return text;
}

size_t count_kernels(const std::string& names, std::string_view name) {
  size_t count = 0;
  for (size_t position = names.find(name); position != names.npos; position = names.find(name, position + 1)) ++count;
  return count;
}

// The constants have 40 GB and 2^41 elements, so they are computed when the graph is executed.
TEST(Growth, ConstantsAreFoldedOnlyAsFarAsTheyStaySmall) {
  const std::string broadcast = "const a = fp32[100000, 1]{1.0} const b = fp32[1, 100000]{2.0} c40 = add(x: a, y: b) ",
                    doubled = "const c0 = [1.0, 2.0] " + repeat_line(40, "c+ = concat(values: (c#, c#), axis: 0) ");
  for (const std::string& body : {broadcast, doubled}) {
    text_model model("function main(x: fp32) opset tza18 {" + body + "y = add(x: c40, y: x) return y }");
    ASSERT_TRUE(model.graph().data) << model.error;
    EXPECT_LT(model.graph().size, size_t{100} << 20);
  }
}

// Each merge of two products concatenates their names and weights again, so the number of merged products is limited.
TEST(Growth, ProductsOfTheSameRowsAreJoinedInGroups) {
  text_model model("function main(x: fp32[2, 4]) opset tza18 {" +
                   repeat_line(100, "const w# = fp32[4, 4]{#.5} y# = matmul(x: x, y: w#) ") +
                   "all = concat(values: (" + repeat_line(99, "y#, ") + "y99), axis: 0) return all }");
  const size_t products = count_kernels(model.kernels(), "MATVEC");
  EXPECT_GE(products, 4u);
  EXPECT_LE(products, 25u);
  const fp32_tensor all = model.run({{"x", {{2, 4}, std::vector<float>(8, 1)}}}).at("all");
  for (size_t i = 0; i < all.values.size(); ++i) EXPECT_EQ(all.values[i], 4 * (static_cast<float>(i / 8) + 0.5f));
}

// Finding the memory of a view takes time for each view that it refers to. So graphs with chains of more than 1000
// views are refused, and the compiler inserts copies.
TEST(Growth, ViewsOfViewsGiveWayToCopies) {
  text_model model("function main(x: fp32[?]) opset tza18 { d0 = abs(x: x) " +
                   repeat_line(1000, "c# = expand_dims(x: d#, axes: [0]) d+ = squeeze(x: c#, axes: [0]) ") +
                   "y = sin(x: d1000) return y }");
  const fp32_tensor zeros{{3}, {0, 0, 0}};
  EXPECT_EQ(model.run({{"x", zeros}}).at("y"), zeros) << model.error;
}

// Each iteration reads the previous row of a table that it updates, also in a branch and in a nested loop, and passes
// on a second table unchanged. Copying a table in each iteration would take far longer than all updates.
TEST(Growth, TablesThatALoopReadsAndWritesStayWhereTheyLie) {
  text_model model(R"(
function main(x: fp32[1, 4]) opset tza18 {
  const zeros = fp32[100000, 4]{0}
  n, y, z = while_loop(loop_vars: (1, zeros, zeros))
    do (i: int32, a: fp32[100000, 4], t: fp32[100000, 4]) { more = less(x: i, y: 100000) return more }
    do (i: int32, a: fp32[100000, 4], t: fp32[100000, 4]) {
      before = sub(x: i, y: 1) row = expand_dims(x: i, axes: [0])
      old = gather(x: a, indices: before, axis: 0) new = add(x: old, y: x) x1 = abs(x: x)
      b = scatter(data: a, indices: row, updates: new, axis: 0, mode: "update")
      m, c = while_loop(loop_vars: (0, b))
        do (j: int32, d: fp32[100000, 4]) { more = less(x: j, y: 2) return more }
        do (j: int32, d: fp32[100000, 4]) {
          e = scatter(data: d, indices: row, updates: x1, axis: 0, mode: "add")
          f = scatter(data: e, indices: row, updates: x1, axis: 0, mode: "sub")
          then = add(x: j, y: 1) return then, f }
      is_early = less(x: i, y: 50000)
      g = cond(pred: is_early)
        do () { h = scatter(data: c, indices: row, updates: x1, axis: 0, mode: "add") return h }
        do () { return c }
      next = add(x: i, y: 1) return next, g, t }
  return y, z })");
  ASSERT_TRUE(model.graph().data) << model.error;
  EXPECT_LT(VELTGraphGetWorkspaceSize_v2(model.graph(), "main"), 100'000);
  const fp32_tensor y = model.run({{"x", {{1, 4}, {1, 2, 3, 4}}}}).at("y");
  for (size_t i = 0; i < y.values.size(); i += 777)
    ASSERT_EQ(y.values[i], static_cast<float>((i / 4 + std::min<size_t>(i / 4, 49'999)) * (i % 4 + 1)));
}

}  // namespace
}  // namespace velt::test
