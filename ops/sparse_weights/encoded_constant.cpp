/*
 * Wraps weights that are already encoded in a constant with a generator, which copies the bytes
 * from its parameters to the output tensor.
 */
#include "ops/sparse_weights/encoded_constant.h"

#include "foundation/element.h"

#include <cstring>

namespace velt::graph_compiler {
namespace {

struct encoded_weights_params final : ComparableParams<encoded_weights_params> {
  std::vector<std::byte> buffer;
  bool operator==(const encoded_weights_params&) const = default;
};

bool copy_encoded_weights(const ConstantDescriptor& output, std::span<const ConstantDescriptor>,
                          const GeneratorParams* params) {
  // The cast relies on `make_encoded_constant`, which pairs this function with
  // `encoded_weights_params`. The input, the source of the dense weights, isn't read.
  const std::vector<std::byte>& buffer = static_cast<const encoded_weights_params*>(params)->buffer;
  std::memcpy(output.data, buffer.data(), buffer.size());
  return true;
}

}  // namespace

bool are_marked_as_pruned(const Tensor& weights) {
  // Either attribute is enough, and its value isn't read.
  return weights.attribute_strings->contains("VELT_pruned") || weights.attribute_strings->contains("qef_sparse_bitmap");
}

std::unique_ptr<TensorConstant> make_encoded_constant(const TensorConstant& dense, std::string name,
                                                      std::vector<std::byte> buffer) {
  auto constant = std::make_unique<TensorConstant>(Tensor(std::move(name)));
  constant->data_type = dense.data_type;
  const size_t element_size = element_bytes(dense.data_type);
  // The size is in elements of the dense type, rounded up so that the last bytes fit: 10 bytes
  // with fp32 give the shape {1, 3}.
  constant->set_shape({1, static_cast<int64_t>((buffer.size() + element_size - 1) / element_size)});
  auto params = std::make_shared<encoded_weights_params>();
  params->buffer = std::move(buffer);
  constant->set_generator(copy_encoded_weights, {dense.source}, std::move(params));
  return constant;
}

}  // namespace velt::graph_compiler
