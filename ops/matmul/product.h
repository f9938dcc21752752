// Functions with which graphs execute all kinds of matrix products.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "graph/ir/kernel_info.h"
#include "graph/runtime/op_call.h"
#include "kernels/contraction/contraction.h"
#include "ops/arithmetic/plan.h"
#include "ops/matmul/records.h"

#include <initializer_list>
#include <optional>

namespace velt {

// Loads views of the output and the inputs of a matrix product, output first. Returns false if this fails or if both
// matrices are broadcast, because a few bytes of data could then describe sums that take years.
bool load_operands(const OpCall& call, std::initializer_list<view*> operands);

// The rows of a tensor, with all dimensions but the last one merged into one. `find_uniform_rows` returns nullopt if
// the distance between rows isn't constant.
struct tensor_rows { size_t count, length; ptrdiff_t stride; };
std::optional<tensor_rows> find_uniform_rows(const view& v);

// Merges batch dimensions into the rows, so that one product computes several batch items. This requires that the batch
// items share the right matrix, and that the rows of all batch items have a common stride.
void merge_batch_into_rows(velt_graph_matmul_params& product);

// Returns a loop nest over the batch, with the strides of the output, the right matrix and the left matrix.
loop_nest<3> batch_nest(const velt_graph_matmul_params& product);

// Computes out = left * right + beta * out + bias. The bias is optional. Returns the status of `gemm`, which computes
// the product.
int run_product(velt_graph_matmul_params product, const view& out, const view& right, const view& left,
                const view& bias, float beta = 0);
// Computes out = left * right + bias. Adds the terms of each sum in the same order as a fully connected layer.
int run_as_fully_connected(const velt_graph_matmul_params& product, const view& out, const view& right,
                           const view& left, const view& bias);

// A contraction that is planned once and computed any number of times. If nothing is summed over, it is computed by the
// elementwise kernel for a * b + 0, which is faster than `contract` and has the same results.
class planned_contraction {
 public:
  planned_contraction() = default;
  planned_contraction(const contraction_params& params, bool single_thread);
  // Returns the status of `contract`.
  int compute(void* out, const void* a, const void* b, size_t threads) const;

 private:
  bool is_elementwise_ = false;
  VELTDataType type_ = 0;                    // of all operands of an elementwise product
  nest_plan<4> product_plan_;
  contraction_plan contraction_plan_;
};

// Checks types for `is_valid_operation`: whether output 0 and the first three inputs are fp32, fp16 or bf16. The third
// input is an optional bias, and must have 1 to `max_bias_rank` dimensions.
bool has_float_operands(const Operands& operands, size_t max_bias_rank = 1);

// Returns the parameters of a matrix product for the current operand sizes. If batch items share the right matrix, the
// batch may have been merged into the rows. Returns nullopt if the operation isn't a matrix product for this processor,
// or if the operand sizes don't match.
std::optional<velt_graph_matmul_params> resolve_product(const GraphInternal& context,
                                                        const IR::SerializedOperationV3& op);

}  // namespace velt
