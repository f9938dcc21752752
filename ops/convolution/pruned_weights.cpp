#include "ops/convolution/pruned_weights.h"

#include "ops/convolution/conv_kernels.h"
#include "ops/sparse_weights/convolution_sparsify.h"
#include "ops/sparse_weights/encoded_constant.h"

#include <cstdlib>
#include <memory>

namespace velt::graph_compiler::op {

// If more than 1 / 8 of the weights are nonzero, the dense convolution is faster. Graphs that are compiled for small
// size use sparse weights nevertheless.
constexpr size_t min_weights_per_nonzero = 8;

// Returns the parameters that the encoder of sparse weights needs, with the padding that the model specifies.
static conv_layer_parameters make_pruned_layer(const conv& op) {
  conv_layer_parameters layer = op.make_model_layer();
  if (op.find_input("bias")) layer.bias.data = &layer;    // any address: only the type of the bias is used
  layer.x_padding = 0;
  layer.y_padding = 0;
  write_pads(layer, find_model_pads(op));
  return layer;
}

// Whether the sparse kernels support the operation, and the model marks its weights as pruned.
static bool may_have_sparse_weights(const conv& op) {
  const Tensor& weights = *op.input("weights");
  const bool has_strides = op.strides != std::array<int64_t, 2>{1, 1};
  const bool has_dynamic_channels = op.input("input")->shape[1] < 0;
  if (op.transposed || op.groups > 1 || has_strides || has_dynamic_channels) return false;
  return weights.is_constant() && weights.is_contiguous() && are_marked_as_pruned(weights);
}

// Returns the nonzero weights, encoded for the sparse kernels. Returns nothing if a dense convolution is better. This
// is only known after the weights are encoded, because the encoder counts the nonzero ones.
std::vector<std::byte> encode_pruned_weights(const conv& op) {
  if (!may_have_sparse_weights(op)) return {};
  const auto& weights = static_cast<const TensorConstant&>(*op.input("weights"));
  std::vector<std::byte> values = weights.source->materialize();
  if (values.empty()) return {};
  conv_layer_parameters layer = make_pruned_layer(op);
  layer.w_desc.data = values.data();

  // `options` of the request points to this flag. If it's set, the encoder doesn't rely on the sizes of the images.
  const uint8_t has_unknown_sizes = op.pad_type != explicit_padding || op.input("input")->has_dynamic_shape() ||
                                    op.output("output")->has_dynamic_shape();
  const filter_parameters parameters = op.settings().to_filter_parameters();
  VELTNDArrayDescriptor encoded_descriptor{};
  const convolution_encode_request request{.out = &encoded_descriptor,
                                           .options = &has_unknown_sizes,
                                           .parameters = &parameters,
                                           .is_trial = true};      // logs no error if there are too few zeros
  if (convolution_sparsify(&layer, request) != 0) return {};
  const std::unique_ptr<void, decltype(&std::free)> encoded(encoded_descriptor.data, std::free);
  // convolution_sparsify returns these numbers as strides.
  const size_t encoded_bytes = encoded_descriptor.stride[0], nonzero_count = encoded_descriptor.stride[1];

  const size_t max_nonzero_count = static_cast<size_t>(weights.num_elements()) / min_weights_per_nonzero;
  const bool is_dense_faster = nonzero_count > max_nonzero_count;
  if (is_dense_faster && !op.owner->options()->wants_small_graph()) return {};
  const auto* const encoded_data = static_cast<const std::byte*>(encoded.get());
  return {encoded_data, encoded_data + encoded_bytes};
}

conv_sparse_params make_pruned_record(const conv& op) {
  const conv_layer_parameters layer = make_pruned_layer(op);
  auto params = make_window_record<conv_sparse_params>(op);
  params.pad_type = op.pad_type;
  params.weights_type = layer.w_desc.data_type;
  params.weights_layout = VELTDataLayoutConvolutionWeightsSparse;
  params.bias_type = layer.bias.data_type;
  params.inputs = layer.w_desc.size[2];
  params.outputs = layer.w_desc.size[3];
  write_activation(params, op);
  return params;
}

}  // namespace velt::graph_compiler::op
