// Convolutions whose constant weights were pruned.
#include "foundation/element.h"
#include "ops/convolution/conv_op.h"
#include "ops/sparse_weights/classic/convolution_sparsify.h"
#include "ops/sparse_weights/encoded_constant.h"

#include <algorithm>
#include <cstdlib>

namespace velt::graph_compiler::op {

// As the kernel for sparse weights sees it, with the pads of the model.
conv_layer_parameters conv::describe_sparse_layer() const {
  conv_layer_parameters layer = describe_own_layer();
  // The non-null address merely stands for a bias. It must not be read through, because the local
  // it points to may be gone after the return.
  if (find_input("bias")) layer.bias.data = &layer;    // only its type counts
  layer.x_padding = layer.y_padding = 0;
  // Moves the last two pads to the front, less their excess: pads {1, 2, 3, 4} with an excess of
  // {0, 1, 0, 1} become {3, 3, 1, 1}. No difference may be negative, or the cast below turns it
  // into a huge pad.
  const int64_t around[] = {pads[2] - end_excess[2], pads[3] - end_excess[3], pads[0] - end_excess[0],
                            pads[1] - end_excess[1]};
  std::ranges::transform(around, layer.pad, [](int64_t n) { return static_cast<uint64_t>(n); });
  return layer;
}

// The block, or nothing: weights that only carry the mark, and are as dense as others, stay as they are.
std::vector<std::byte> conv::encode_pruned_weights() const {
  const Tensor* const weights = input("weights");
  conv_layer_parameters layer = describe_sparse_layer();
  // This test must come before the cast to TensorConstant, which relies on is_constant(). Two
  // groups or strides of {1, 2} are enough to keep the weights dense.
  if (transposed || groups > 1 || strides != std::array<int64_t, 2>{1, 1} || !weights->is_constant() ||
      !weights->is_contiguous() || !are_pruned(*weights))
    return {};
  const auto& dense = static_cast<const TensorConstant&>(*weights);
  std::vector<std::byte> values = dense.source->materialize();
  if (values.empty()) return {};
  // The layer borrows the buffer, so `values` must live until convolution_sparsify() returns.
  layer.w_desc.data = values.data();
  const uint8_t has_open_sizes = pad_type != conv_pad_type::given || input("input")->has_dynamic_shape() ||
                                 output("output")->has_dynamic_shape();
  const filter_parameters parameters = choice().parameters();
  VELTNDArrayDescriptor out{};
  const sparsify_request request{
      .out = &out, .options = &has_open_sizes, .parameters = &parameters, .is_trial = true};
  // A failed encoding isn't an error: the empty result makes take_pruned_weights() leave the layer
  // unchanged.
  if (convolution_sparsify(&layer, request) != 0) return {};
  const auto* const block = static_cast<const std::byte*>(out.data);
  // The first stride of the descriptor serves as the block's length in bytes. The copy must be
  // made before the block is freed.
  const std::vector<std::byte> result(block, block + out.stride[0]);
  std::free(out.data);
  return result;
}

// Encodes first and changes the operation only once a block exists, so false means that nothing
// was touched. Weights and kernel id must change together.
bool conv::take_pruned_weights() {
  std::vector<std::byte> block = encode_pruned_weights();
  if (block.empty()) return false;
  const auto& dense = static_cast<const TensorConstant&>(*input("weights"));
  const std::string name =
      "velt_conv_sparse_opaque(" + dense.name() + ", for=" + output("output")->name() + ")";
  set_input("weights", owner->add_tensor(make_encoded_constant(dense, name, std::move(block))));
  kernel_id_ = KERNEL_CONV_SPARSE_NEON_DYNAMIC;
  return true;
}

conv_sparse_params conv::make_sparse_params() const {
  const conv_layer_parameters layer = describe_sparse_layer();
  const conv_choice given = choice();
  conv_sparse_params record{};
  record.has_bias = given.has_bias;
  record.single_thread = given.single_thread;
  record.pad_type = pad_type;
  record.compute_type = compute_type;
  record.weights_type = layer.w_desc.data_type;
  record.weights_layout = VELTDataLayoutConvolutionWeightsSparse;
  record.bias_type = layer.bias.data_type;
  // Sizes of {3, 3, 16, 32} give 16 inputs, 32 outputs and a 3 x 3 kernel.
  record.inputs = layer.w_desc.size[2];
  record.outputs = layer.w_desc.size[3];
  const uint64_t by_axis[][2] = {{layer.w_desc.size[0], layer.w_desc.size[1]},
                                 {layer.x_stride, layer.y_stride},
                                 {layer.x_dilation, layer.y_dilation}};
  std::ranges::copy(by_axis[0], record.kernel);
  std::ranges::copy(by_axis[1], record.stride);
  std::ranges::copy(by_axis[2], record.dilation);
  std::ranges::copy(layer.pad, record.pad);
  // encode_pruned_weights() turns down layers with more groups.
  record.groups = 1;
  if (activation) {
    const VELTActivation fused = activation->fused();
    record.activation = static_cast<uint32_t>(fused.function);
    record.alpha = fused.alpha;
    record.beta = fused.beta;
  }
  return record;
}

}  // namespace velt::graph_compiler::op
