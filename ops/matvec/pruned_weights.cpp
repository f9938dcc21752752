// Constant weights that were pruned become a block that holds only the others.
#include "foundation/layout.h"
#include "graph/compiler/rewrite.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "ops/matvec/matvec_op.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace velt::graph_compiler::op {
namespace {

struct encoded_weights : GeneratorRecord {
  std::vector<std::byte> block;
  bool equals(const GeneratorRecord& other) const override {
    return block == static_cast<const encoded_weights&>(other).block;
  }
};

bool generate_block(const ConstantDescriptor& output, std::span<const ConstantDescriptor>,
                    const GeneratorRecord* record) {
  const std::vector<std::byte>& block = static_cast<const encoded_weights*>(record)->block;
  std::memcpy(output.data, block.data(), block.size());
  return true;
}

bool has_mark(const Tensor& weights, const char* mark) { return weights.attribute_strings->contains(mark); }

// The rows that a layer will see: a guess where nobody knows.
int64_t foreseen_rows(const Tensor& weights, const Tensor& out) {
  const int64_t rows = out.rank() < 2 ? 1 : out.shape[out.rank() - 2];
  if (rows >= 0) return rows;
  return has_mark(weights, "large_batch_size") ? 256 : has_mark(weights, "small_batch_size") ? 2 : rows;
}

}  // namespace

// Weights that only carry the mark, and are as dense as others, stay as they are.
void matvec::encode_pruned_weights() {
  const Tensor& weights = *input("matrix");
  if (sparse || !weights.is_constant() || !(has_mark(weights, "VELT_pruned") || has_mark(weights, "qef_sparse_bitmap")))
    return;
  const auto& dense = static_cast<const TensorConstant&>(weights);
  std::vector<std::byte> values = dense.source->materialize();
  VELTNDArrayDescriptor matrix{}, block{};
  matrix.layout = transpose ? VELTDataLayoutColumnMajorMatrix : VELTDataLayoutRowMajorMatrix;
  matrix.data_type = weights.data_type;
  matrix.data = values.data();
  for (size_t i = 0; i < 2; ++i) {
    matrix.size[i] = static_cast<size_t>(weights.shape[1 - i]);
    matrix.stride[i] = static_cast<size_t>(weights.strides[1 - i]);
  }
  filter_parameters parameters{};
  if (compute_type == 0 || is_half(compute_type)) parameters.flags = 0x300000;      // fp16 weights stay fp16
  const auto rows = static_cast<size_t>(foreseen_rows(weights, *output("output")));
  if (values.empty() || sparsify_weights(&matrix, &block, {.batch_size = rows, .parameters = &parameters}) != 0) return;

  auto record = std::make_shared<encoded_weights>();
  const auto* const begin = static_cast<const std::byte*>(block.data);
  record->block.assign(begin, begin + block.stride[0]);
  std::free(block.data);
  auto encoded = std::make_unique<TensorConstant>(
      Tensor("velt_fc_sparse_opaque(" + weights.name() + ", for=" + output("output")->name() + ")"));
  encoded->data_type = weights.data_type;
  const uint64_t element = get_data_size(weights.data_type);
  encoded->set_shape({1, static_cast<int64_t>((record->block.size() + element - 1) / element)});
  encoded->set_generator(generate_block, {dense.source}, std::move(record));
  set_input("matrix", owner->add_tensor(std::move(encoded)));
  sparse = true;
}

}  // namespace velt::graph_compiler::op
