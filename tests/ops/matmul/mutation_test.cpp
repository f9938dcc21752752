// Damaged graphs of matrix products and einsum are rejected or fail, and never access memory outside of their tensors.
#include "tests/support/damaged_graph.h"
#include "tests/support/small_memory.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// All kinds of matrix products. The test compiles them with static and with dynamic sizes.
std::string model_text(const std::string& n) {
  const std::string type = "fp32[" + n + ", 2, 3]";
  return "function main(x: " + type + ", y: " + type + R"() opset tza18 {
    const w = fp32[2, 3]{1.0, 2.0, 3.0, 4.0, 5.0, 6.0}
    turned = transpose(x: y, perm: [0, 2, 1])
    a = matmul(x: x, y: y, transpose_y: true)
    b = linear(x: x, weight: w, bias: [1.0, 2.0])
    c = einsum(values: (x, y), equation: "ibj,kbj->ibk")
    d = einsum(values: (x, y), equation: "bij,bkl->ikl")
    e = einsum(values: a, equation: "bii->b")
    f = matmul(x: e, y: e)
    g = einsum(values: (x, turned), equation: "bij,bjk->bik")
    return a, b, c, d, e, f, g
})";
}

// Returns whether at least one of two runs succeeded.
bool run_twice(velt_graph_t graph) {
  const velt_graph_context_t context = VELTGraphContextMakeWithLogging(graph, nullptr, nullptr);
  if (!context.data) return false;
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
  SmallMemory memory;
  memory.set_as_allocator(context);
  bool has_succeeded = false;
  for (int repetition = 0; repetition < 2; ++repetition) {
    std::vector<float> data(4 * 2 * 3, 1);
    VELTTensor tensors[9] = {};
    velt_graph_argument_t arguments[9];
    for (size_t i = 0; i < 9; ++i) {
      if (i >= 7) {
        tensors[i].data_type = VELTDataTypeFloat32;
        tensors[i].rank = 3;
        tensors[i].size[0] = 4, tensors[i].size[1] = 2, tensors[i].size[2] = 3;
        tensors[i].data = data.data();
        tensors[i].data_size_in_bytes = data.size() * sizeof data[0];
      }
      arguments[i] = {&tensors[i], sizeof tensors[i]};
    }
    has_succeeded |= VELTGraphContextExecute_v2(context, "main", 9, arguments, 0, nullptr) == 0;
  }
  VELTGraphContextDestroy_v2(context);
  return has_succeeded;
}

TEST(Mutation, DamagedProductsDoNoHarm) {
  for (const std::string n : {"4", "?"}) {
    text_model model(model_text(n));
    ASSERT_TRUE(model.ready()) << model.error;
    run_damaged(model.graph(), run_twice);
  }
}

}  // namespace
}  // namespace velt::test
