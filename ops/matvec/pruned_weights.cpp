// Compresses constant weights that were pruned to a sparse encoding, which only stores weights that aren't 0.
#include "foundation/filter.h"
#include "kernels/sparse_weights/buffer.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "ops/matvec/matvec_op.h"
#include "ops/sparse_weights/encoded_constant.h"

#include <cstdlib>

namespace velt::graph_compiler::op {
namespace {

bool has_attribute(const Tensor& weights, const char* name) { return weights.attribute_strings->contains(name); }

// Returns how many rows of input each execution has. If this is only known at run time, attributes of the weights may
// provide an estimate. If they don't, returns a negative number.
int64_t estimate_row_count(const Tensor& weights, const Tensor& out) {
  const int64_t rows = out.rank() < 2 ? 1 : out.shape[out.rank() - 2];
  if (rows >= 0) return rows;
  if (has_attribute(weights, "large_batch_size")) return 256;
  if (has_attribute(weights, "small_batch_size")) return 2;
  return rows;
}

// Describes the weights for `sparsify_weights`. The first dimension of the descriptor is the innermost one.
VELTNDArrayDescriptor describe_weights(const Tensor& weights, bool is_transposed, std::byte* data) {
  VELTNDArrayDescriptor matrix{};
  matrix.layout = is_transposed ? VELTDataLayoutColumnMajorMatrix : VELTDataLayoutRowMajorMatrix;
  matrix.data_type = weights.data_type;
  matrix.data = data;
  for (size_t i = 0; i < 2; ++i) {
    matrix.size[i] = static_cast<size_t>(weights.shape[1 - i]);
    matrix.stride[i] = static_cast<size_t>(weights.strides[1 - i]);
  }
  return matrix;
}

}  // namespace

// Returns the encoded weights. Returns an empty vector if the weights aren't pruned, or if encoding doesn't make them
// smaller.
std::vector<std::byte> matvec::encode_pruned_weights() const {
  const Tensor& weights = *input("matrix");
  if (sparse_encoding_id || !weights.is_constant() || !are_marked_as_pruned(weights)) return {};
  std::vector<std::byte> dense_values = static_cast<const TensorConstant&>(weights).source->materialize();
  if (dense_values.empty()) return {};
  const VELTNDArrayDescriptor matrix = describe_weights(weights, transpose, dense_values.data());
  filter_parameters parameters{};
  const bool keeps_16_bit_weights = compute_type == no_data_type || is_fp16_or_bf16(compute_type);
  if (keeps_16_bit_weights) parameters.flags = narrow_accumulation_flags;
  const auto rows = static_cast<size_t>(estimate_row_count(weights, *output("output")));
  // A trial logs no error if the weights are too small to encode.
  const sparsify_settings settings{.batch_size = rows, .parameters = &parameters, .is_trial = true};
  VELTNDArrayDescriptor encoded{};
  if (sparsify_weights(&matrix, &encoded, settings) != 0) return {};
  const auto* const encoded_begin = static_cast<const std::byte*>(encoded.data);
  const size_t encoded_bytes = encoded.stride[0];        // `sparsify_weights` describes them as a single row of bytes
  std::vector<std::byte> encoded_weights(encoded_begin, encoded_begin + encoded_bytes);
  std::free(encoded.data);
  return encoded_weights;
}

void matvec::replace_pruned_weights() {
  std::vector<std::byte> encoded_weights = encode_pruned_weights();
  if (encoded_weights.empty()) return;
  sparse_encoding_id = buffer_reader(encoded_weights).encoding_id();
  const auto& dense_weights = static_cast<const TensorConstant&>(*input("matrix"));
  const std::string name =
      "velt_fc_sparse_opaque(" + dense_weights.name() + ", for=" + output("output")->name() + ")";
  set_input("matrix",
            owner->add_tensor(make_encoded_constant(dense_weights, name, std::move(encoded_weights))));
}

}  // namespace velt::graph_compiler::op
