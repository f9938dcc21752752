// Converts constant weights that were pruned to sparse blocks, which only store the remaining weights.
#include "foundation/filter.h"
#include "kernels/sparse_weights/buffer.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "ops/matvec/matvec_op.h"
#include "ops/sparse_weights/encoded_constant.h"

#include <cstdlib>

namespace velt::graph_compiler::op {
namespace {

bool has_attribute(const Tensor& weights, const char* name) { return weights.attribute_strings->contains(name); }

// Returns the number of rows per call. If it is dynamic, attributes of the weights may give an estimate.
int64_t expected_rows(const Tensor& weights, const Tensor& out) {
  const int64_t rows = out.rank() < 2 ? 1 : out.shape[out.rank() - 2];
  if (rows >= 0) return rows;
  return has_attribute(weights, "large_batch_size") ? 256 : has_attribute(weights, "small_batch_size") ? 2 : rows;
}

}  // namespace

// Returns the sparse block, or nothing if the weights aren't pruned or conversion doesn't pay.
std::vector<std::byte> matvec::make_sparse_block() const {
  const Tensor& weights = *input("matrix");
  if (encoding || !weights.is_constant() || !are_marked_as_pruned(weights)) return {};
  std::vector<std::byte> values = static_cast<const TensorConstant&>(weights).source->materialize();
  VELTNDArrayDescriptor matrix{}, block{};
  matrix.layout = transpose ? VELTDataLayoutColumnMajorMatrix : VELTDataLayoutRowMajorMatrix;
  matrix.data_type = weights.data_type;
  matrix.data = values.data();
  for (size_t i = 0; i < 2; ++i) {
    matrix.size[i] = static_cast<size_t>(weights.shape[1 - i]);
    matrix.stride[i] = static_cast<size_t>(weights.strides[1 - i]);
  }
  filter_parameters parameters{};
  // keep fp16 weights in fp16
  if (compute_type == 0 || is_fp16_or_bf16(compute_type)) parameters.flags = narrow_accumulation_flags;
  const auto rows = static_cast<size_t>(expected_rows(weights, *output("output")));
  const sparse_request request{.batch_size = rows, .parameters = &parameters, .is_trial = true};
  if (values.empty() || sparsify_weights(&matrix, &block, request) != 0) return {};
  const auto* const begin = static_cast<const std::byte*>(block.data);
  std::vector<std::byte> encoded(begin, begin + block.stride[0]);
  std::free(block.data);
  return encoded;
}

void matvec::replace_pruned_weights() {
  std::vector<std::byte> block = make_sparse_block();
  if (block.empty()) return;
  const auto& dense = static_cast<const TensorConstant&>(*input("matrix"));
  encoding = buffer_reader(block).id();
  set_input("matrix", owner->add_tensor(make_encoded_constant(
                          dense, "velt_fc_sparse_opaque(" + dense.name() + ", for=" + output("output")->name() + ")",
                          std::move(block))));
}

}  // namespace velt::graph_compiler::op
