// The C functions that create classic layers, which run without a graph. They reject null pointers, and call the
// functions in ops/ that create the layers.
#include "filters/families.h"
#include "foundation/default_fp_environment.h"
#include "foundation/report_exception.h"
#include "ops/activation/classic/activation_filter.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/data_movement/classic/padding_filter.h"
#include "ops/data_movement/classic/permute_filter.h"
#include "ops/embedding/classic/embedding_filter.h"
#include "ops/embedding/classic/sparse_embedding.h"
#include "ops/fully_connected/classic/fully_connected_filter.h"
#include "ops/matmul/classic/contraction_filter.h"
#include "ops/normalization/classic/normalization_filter.h"
#include "ops/pooling/classic/pooling_filter.h"
#include "ops/reduction/classic/reduction_filter.h"
#include "ops/sampling/classic/resize_filter.h"
#include "ops/sparse_weights/classic/block_sparse_filter.h"
#include "ops/sparse_weights/classic/sparse_convolution_filter.h"

using namespace velt;

namespace {

// Reports the error and yields a null layer. The template argument of `report_failure` is the
// value that it returns, so the result has the type `VELTFilter` and can be one branch of the
// conditional expressions below, with the created layer as the other.
VELTFilter report_null_layer() { return report_failure<nullptr>("Layer parameters must not be NULL"); }

}  // namespace

// Forwards with a batch count of 0. It needs no handler of its own, because the function that it
// calls catches `std::exception` and turns it into a return value.
VELTFilter VELTFilterCreateLayerFullyConnected(const fully_connected_layer_parameters* layer,
                                               const filter_parameters* parameters) {
  return VELTFilterCreateBatchLayerFullyConnected(layer, parameters, 0);
}

// The `try` encloses the whole body. If creation throws, the locals of the body are destroyed
// first, and then the handler runs, so `fp_environment` is already gone when `report_exception` is
// called. The same holds for the other functions here that have both.
VELTFilter VELTFilterCreateBatchLayerFullyConnected(const fully_connected_layer_parameters* layer,
                                                    const filter_parameters* parameters, size_t batch_count) try {
  // This has to be a named local variable. It then lives until the layer is created and the
  // function returns, while an unnamed temporary would be destroyed at the end of this statement.
  const default_fp_environment fp_environment;
  // Only `layer` is tested, because it is dereferenced here. `parameters` is handed on as a
  // pointer, whatever its value is.
  return layer ? fully_connected_filter_create(*layer, parameters, batch_count) : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }

// The older form of the call, with the shapes of input and output in separate descriptors. All
// three references are formed only after `input`, `output` and `layer` have been tested. A single
// null pointer among them is enough to get the error and a null layer.
VELTFilter VELTFilterCreateFullyConnectedLayer(const vector_descriptor* input, const vector_descriptor* output,
                                               const fully_connected_legacy_parameters* layer,
                                               const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return input && output && layer ? fully_connected_layer_from_legacy(*input, *output, *layer, parameters)
                                  : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerSparseFullyConnected(const sparse_fully_connected_layer_parameters* layer,
                                                     const filter_parameters* parameters) try {
  return layer ? create_block_sparse_filter(*layer, parameters) : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerEmbedding(const embedding_layer_parameters* layer,
                                          const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return layer ? create_embedding_filter(*layer, parameters) : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }

// `optimizer_fields` has no type here. It travels next to `optimizer_function`, and neither of
// them is examined before both reach `create_sparse_embedding`. A null `layer` is reported with a
// message that names this function, unlike the shared message of `report_null_layer`.
VELTFilter VELTFilterCreateLayerSparseEmbedding(const embedding_layer_parameters* layer, uint32_t optimizer_function,
                                                const void* optimizer_fields,
                                                const sparse_embedding_filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  if (!layer) return report_failure<nullptr>("VELTFilterCreateLayerSparseEmbedding: layer_params must not be NULL");
  return create_sparse_embedding(*layer, optimizer_function, optimizer_fields, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerTensorContraction(const tensor_contraction_layer_parameters* layer,
                                                  const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  // The order of the tests matters: `layer->operation` may be read only once `layer` is known to
  // be set. A missing expression gets the same message as a missing layer.
  if (!layer || !layer->operation) return report_null_layer();
  // The descriptors are members of `*layer`, so their addresses can't be null at this point, and
  // only the expression needed a test of its own.
  return tensor_contraction_create(layer->operation, &layer->a_desc, &layer->b_desc, &layer->o_desc, nullptr,
                                   parameters, layer->alpha, layer->beta);
} catch (const std::exception& exception) { return report_exception(exception); }

// Creates a contraction of the input with itself instead of a layer type of its own. The entry (f,
// c) of the result is the sum over i and j of x_ijf * x_ijc, times `alpha`.
VELTFilter VELTFilterCreateLayerGram(const gram_layer_parameters* layer, const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  if (!layer) return report_null_layer();
  // `i_desc` is passed for both operands, which is what makes the product a Gram matrix. For an
  // image with one pixel, the channel values 3 and 4, and an `alpha` of 1, G has the rows 9, 12
  // and 12, 16. The last argument is beta, which is fixed at 0 because this layer offers no field
  // for it.
  return tensor_contraction_create("x_ijf*, x_ijc* -> G_fc*", &layer->i_desc, &layer->i_desc, &layer->o_desc, nullptr,
                                   parameters, layer->alpha, 0);
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerBroadcastMatMul(const broadcast_matmul_layer_parameters* layer,
                                                const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return layer ? broadcast_matmul_create(*layer, nullptr, parameters) : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerArithmetic(const arithmetic_layer_parameters* layer,
                                           const filter_parameters* parameters) try {
  // A null `layer` isn't caught here. The pointer goes on unchanged, and
  // `create_arithmetic_filter` is the one that has to deal with it. The functions for
  // normalization, permutation, pooling, padding and convolution also hand over the pointer.
  return create_arithmetic_filter(layer, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerActivation(const activation_layer_parameters* layer,
                                           const filter_parameters* parameters) try {
  return layer ? create_activation_filter(*layer, parameters) : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }

// Takes bare vector descriptors and an activation instead of a layer structure. Each of the three
// pointers is dereferenced, so each is tested first.
VELTFilter VELTFilterCreateVectorActivationLayer(const vector_descriptor* in, const vector_descriptor* out,
                                                 const VELTActivation* activation,
                                                 const filter_parameters* parameters) try {
  return in && out && activation ? create_vector_activation_filter(*in, *out, *activation, parameters)
                                 : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerNormalization(uint32_t type, const normalization_layer_parameters* layer,
                                              const filter_parameters* parameters) try {
  // The limit applies to layer normalization alone; other values of `type` skip it. An axis of 2
  // passes and an axis of 3 is refused before anything is created. `layer` is tested first since
  // the axis is read through it, so a null `layer` skips this check too.
  if (layer && type == VELTLayerNorm && layer->normalization_axis > 2)
    return report_failure_with_errno<nullptr>("VELT LayerNorm: Error Normalization axis must be 0, 1, or 2.");
  // Reached with a null `layer` as well, which is passed on together with `type`.
  return normalization_filter_create(type, layer, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerPermute(const permute_layer_parameters* layer,
                                        const filter_parameters* parameters) try {
  return permute_filter_create(layer, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerReduction(const reduction_layer_parameters* layer,
                                          const filter_parameters* parameters) try {
  return layer ? reduction_filter_create(*layer, parameters) : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerPooling(const pooling_layer_parameters* layer,
                                        const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return pooling_filter_create(layer, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

// The older form of pooling, with separate descriptors of the input and output images. Here the
// null test is made before the call, since `pooling_layer_from_legacy` is given references.
VELTFilter VELTFilterCreatePoolingLayer(const image_stack_descriptor* in, const image_stack_descriptor* out,
                                        const legacy_pooling_parameters* layer,
                                        const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return in && out && layer ? pooling_layer_from_legacy(*in, *out, *layer, parameters) : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerResize(const resize_layer_parameters* layer, const filter_parameters* parameters) try {
  return layer ? resize_filter_create(*layer, parameters) : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerPadding(const padding_layer_parameters* layer,
                                        const filter_parameters* parameters) try {
  return padding_filter_create(layer, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerConvolution(const conv_layer_parameters* layer,
                                            const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  // The layout of the weights decides which implementation is used: sparse weights leave here, and
  // other layouts continue below. The test for null guards the read of `w_desc`. A null `layer`
  // therefore takes the path below, where the function accepts a pointer.
  if (layer && layer->w_desc.layout == VELTDataLayoutConvolutionWeightsSparse)
    return sparse_convolution_filter_create(*layer, parameters);
  return convolution_filter_create(layer, parameters, convolution_kind::plain);
} catch (const std::exception& exception) { return report_exception(exception); }
VELTFilter VELTFilterCreateConvolutionLayer(const image_stack_descriptor* in, const image_stack_descriptor* out,
                                            const legacy_convolution_parameters* layer,
                                            const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return in && out && layer ? convolution_layer_from_legacy(*in, *out, *layer, parameters) : report_null_layer();
} catch (const std::exception& exception) { return report_exception(exception); }
VELTFilter VELTFilterCreateLayerDepthwiseConvolution(const conv_layer_parameters* layer,
                                                     const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  // Depthwise, transposed and plain convolutions share one creation function, and the last
  // argument tells it which kind is wanted. This path doesn't look at the layout of the weights
  // first.
  return convolution_filter_create(layer, parameters, convolution_kind::depthwise);
} catch (const std::exception& exception) { return report_exception(exception); }
VELTFilter VELTFilterCreateLayerTransposedConvolution(const conv_layer_parameters* layer,
                                                      const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return convolution_filter_create(layer, parameters, convolution_kind::transposed);
} catch (const std::exception& exception) { return report_exception(exception); }
