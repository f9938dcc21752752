// Damaged graphs with these operations must be rejected or fail, without accessing memory out of bounds.
#include "tests/support/damaged_graph.h"
#include "tests/support/small_memory.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// Returns a model that uses all kernels of the family, with static or dynamic sizes.
std::string model_text(const std::string& rows) {
  // The number of rows is inserted as text, here and in the types further down, so that those
  // declarations agree for both 4 and the unknown size.
  const std::string x = "fp32[" + rows + ", 4]";
  // With four rows, b is 8 x 2, h and i are 4 x 2 each, and j is 16 x 2. The slice e takes rows 0
  // and 2 and columns 1 to 3, so its 2 x 3 elements fit the regions that new and l overwrite.
  return "function main(x: " + x +
         ", s: state(fp32[3, 4]), place: int32[2], to: int32[2], shape: int32[2]) opset tza18 {" + R"(
    a = abs(x: x)
    turned = transpose(x: a, perm: [1, 0])
    b = reshape(x: a, shape: [-1, 2])
    matrix = flatten2d(x: b)
    any = reshape(x: matrix, shape: shape)
    wide = expand_dims(x: a, axes: [1])
    moved = transpose(x: wide, perm: [1, 0, 2])
    narrow = squeeze(x: moved, axes: [0])
    small: int8[)" +
         rows + R"(, 4] = cast(x: narrow)
    c: fp32[)" +
         rows + R"(, 4] = cast(x: small)
    d = reverse(x: c, axes: [0])
    e = slice_by_index(x: d, begin: [0, 1], end: [3, 4], stride: [2, 1])
    f = slice_by_index(x: a, begin: place, end: to)
    g = slice_by_size(x: a, begin: place, size: [1, -1])
    h, i = split(x: b, axis: 0, num_splits: 2)
    j = concat(values: (h, i, b), axis: 0)
    old = read_state(input: s)
    k = slice_update(x: old, update: g, begin: place, end: to)
    new = slice_update(x: k, update: e, begin: [1, 0], end: [3, 3])
    write_state(input: s, data: new)
    l = slice_update(x: a, update: e, begin: [0, 0], end: [2, 3])
    m = concat(values: (l, a), axis: 1)
    n = slice_by_index_grad(dy: e, x: a, begin: [0, 0], end: [2, 3])
    o = slice_by_size_grad(dy: h, x: j, begin: [0, 0], size: [4, -1])
    p: fp32[)" + rows + R"(, 4] = reshape_like(x: matrix, ref_tensors: (x), begins: [0], ends: [2], end_masks: [false])
    return turned, any, f, j, m, n, o, p
})";
}

// Returns how many executions succeeded.
int count_successful_runs(velt_graph_t graph, int64_t rows) {
  const velt_graph_context_t context = VELTGraphContextMakeWithLogging(graph, nullptr, nullptr);
  // A graph may be refused here already, which counts as no successful run.
  if (!context.data) return 0;
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
  // Declared after the context but still alive when the context is destroyed below, which must
  // remain so because the context allocates through it.
  SmallMemory memory;
  memory.set_as_allocator(context);
  int success_count = 0;
  // The second run uses the same context, so it meets whatever state the first one left, even if
  // that one failed.
  for (int repetition = 0; repetition < 2; ++repetition) {
    std::vector<float> x(size_t(rows * 4), 1), state(12, 2);
    // These select row 1 with all four columns, and the shape {4, -1} turns the 16 elements into 4
    // x 4.
    std::vector<int32_t> begin{1, 0}, shape{4, -1}, end{2, 4};
    // The first eight are the outputs. They stay zeroed, without a type, sizes or data.
    VELTTensor tensors[13] = {};
    // Only the pointer to the values is stored, so the vectors must outlive the execution.
    const auto set_argument = [&](size_t i, auto& values, VELTDataType type, std::vector<int64_t> sizes) {
      tensors[i].data_type = type;
      tensors[i].rank = uint8_t(sizes.size());
      std::ranges::copy(sizes, tensors[i].size);
      tensors[i].data = values.data();
      tensors[i].data_size_in_bytes = values.size() * sizeof values[0];
    };
    // The inputs follow the eight outputs in alphabetical order, place, s, shape, to and x, not in
    // the order of the model's parameter list.
    set_argument(8, begin, VELTDataTypeInt32, {2});
    set_argument(9, state, VELTDataTypeFloat32, {3, 4});
    set_argument(10, shape, VELTDataTypeInt32, {2});
    set_argument(11, end, VELTDataTypeInt32, {2});
    set_argument(12, x, VELTDataTypeFloat32, {rows, 4});
    velt_graph_argument_t arguments[13];
    for (size_t i = 0; i < 13; ++i) arguments[i] = {&tensors[i], sizeof tensors[i]};
    success_count += VELTGraphContextExecute_v2(context, "main", 13, arguments, 0, nullptr) == 0;
  }
  VELTGraphContextDestroy_v2(context);
  return success_count;
}

TEST(Mutation, DamagedRecordsDoNoHarm) {
  for (const std::string rows : {"4", "?"}) {
    text_model model(model_text(rows));
    ASSERT_TRUE(model.ready()) << model.error;
    // Both models get four rows at run time, which is what the first one declares. A damaged graph
    // may run or fail; the result only tells whether one of its two runs succeeded.
    run_damaged(model.graph(), [](velt_graph_t graph) { return count_successful_runs(graph, 4) > 0; });
  }
}

}  // namespace
}  // namespace velt::test
