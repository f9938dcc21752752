// What the families of matrix products share at run time.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "graph/ir/kernel_row.h"
#include "graph/runtime/op_call.h"
#include "kernels/contraction/contraction.h"
#include "ops/matmul/records.h"

#include <initializer_list>
#include <optional>

namespace velt {

// `load_views`. False also when a few bytes stand for all elements of both factors: their sums could take years.
bool load(const OpCall& call, std::initializer_list<view*> operands);

// All dimensions of a tensor but the last as one, or nothing where they don't lie evenly.
struct tensor_rows { size_t count, length; ptrdiff_t stride; };
std::optional<tensor_rows> even_rows(const view& v);

// Rows of all batch items become rows of one product when only the left operand has a batch and its rows follow on.
void fold_rows(velt_graph_matmul_params& product);

// How far the output, the right and the left matrix move with each of its dimensions of a batch.
loop_nest<3> batch_of(const velt_graph_matmul_params& product);

// out = left * right + beta * out, then + bias, if that has data. Answers as `gemm` does.
int run_product(velt_graph_matmul_params product, const view& out, const view& right, const view& left,
                const view& bias, float beta = 0);
// out = left * right + bias, with sums in the order of fully connected layers.
int run_as_layers(const velt_graph_matmul_params& product, const view& out, const view& right, const view& left,
                  const view& bias);

// As `contract`. Where nothing is summed, it is an elementwise product plus 0, with the same results.
int multiply_and_sum(const contraction_terms& terms, void* out, const void* a, const void* b, size_t threads);

// For `verify`: whether output 0 and the first three inputs are of fp32, fp16 or bf16, and the third one, a bias, has
// at least one dimension and no more than it may have.
bool all_floating(const Operands& operands, size_t most_bias_rank = 1);

// The products that an operation runs, with the sizes that its operands have now: items that share the right matrix may
// have become rows of one. Nothing for an operation that is no plain product of this processor, or whose operands don't
// fit each other.
std::optional<velt_graph_matmul_params> find_product(const GraphInternal& context, const IR::SerializedOperationV3& op);

}  // namespace velt
