// The C functions that compute without a layer object. They also log their parameters and emit trace marks.
#include "filters/trace/traced_call.h"
#include "foundation/config.h"
#include "foundation/default_fp_environment.h"
#include "foundation/layout.h"
#include "foundation/report_exception.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "ops/activation/classic/activation_filter.h"
#include "ops/arithmetic/classic/compare_tensors.h"
#include "ops/data_movement/classic/copy_filter.h"
#include "ops/data_movement/classic/gather_scatter.h"
#include "ops/data_movement/classic/rearrange.h"
#include "ops/data_movement/classic/tile.h"
#include "ops/fully_connected/classic/fully_connected_filter.h"
#include "ops/matmul/classic/contraction_filter.h"
#include "ops/nearest_neighbors/nearest_neighbors.h"
#include "ops/quantization/classic/quantizer.h"
#include "ops/recurrent/classic/gru_function.h"
#include "ops/recurrent/classic/lstm_passes.h"
#include "ops/reduction/classic/reduction_filter.h"
#include "ops/sampling/classic/resize_filter.h"
#include "ops/sorting/classic/top_k.h"
#include "ops/sparse_weights/convolution_sparsify.h"

#include <velt/copy.h>
#include <velt/reduction.h>

#include <algorithm>

namespace velt {
namespace {

// --- Matrix products -----------------------------------------------------------------------------------------

summary_text summarize_matmul(const void*) {
  // The argument is ignored. The text has only the numeric value of `filter_type::contraction`, so
  // it is the same for all products and changes if that enumerator gets another value.
  return summary_text("<No summary info id %u>", static_cast<uint32_t>(filter_type::contraction));
}
// One constant object serves all calls. `direction` isn't named here, so it keeps the default of
// `direct_call_info`, whereas the entry for affine sampling sets it.
constexpr direct_call_info matmul_call_info = {
    .name = "MatMul", .layer = "Contraction", .summarize = summarize_matmul};

// Returns the parameters of a layer that computes c = alpha * a * b, with optionally transposed matrices.
broadcast_matmul_layer_parameters make_matmul_layer(bool transpose_a, bool transpose_b, float alpha,
                                                    const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b,
                                                    const VELTNDArrayDescriptor& c) {
  // Designated initializers must follow the order in which the structure declares its fields, so a
  // reordered structure needs the same change here. With a `beta` of 0, the old contents of `c`
  // are no part of the product. `quadratic` starts as false, and `VELTMatMul` sets it afterwards
  // if both operands are the same tensor.
  return {.alpha = alpha,
          .beta = 0,
          .transpose_a = transpose_a,
          .transpose_b = transpose_b,
          .quadratic = false,
          .a_is_weights = false,
          .b_is_weights = false,
          .a_desc = a,
          .b_desc = b,
          .c_desc = c};
}

// Writes the product as a short formula, followed by the sizes of the three matrices. It expects
// `layer.quadratic` to have its final value already, because the name of the second operand
// depends on it.
void log_matmul(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters) {
  // With an `alpha` of 1 and a transposed `a`, the text is "C = 1.00 * A^T B". If `quadratic` is
  // set and `b` is transposed instead, it is "C = 1.00 * A A^T". Parameters from
  // `make_matmul_layer` have a `beta` of 0 and no weights, so they give "=" and no "w".
  const text<100> expression("C %s %.2f * %sA%s %s%s%s", layer.beta == 1 ? "+=" : "=", static_cast<double>(layer.alpha),
                             layer.a_is_weights ? "w" : "", layer.transpose_a ? "^T" : "",
                             layer.b_is_weights ? "w" : "", layer.quadratic ? "A" : "B", layer.transpose_b ? "^T" : "");
  // The strings returned by `format_sizes` are temporaries. They live until the end of this full
  // declaration, so their `c_str()` pointers are valid while `details` is being formatted, but
  // must not be stored for later.
  const details_text details("%s -A %s -B %s -C %s", expression.c_str(), format_sizes(layer.a_desc).c_str(),
                             format_sizes(layer.b_desc).c_str(), format_sizes(layer.c_desc).c_str());
  log_dump_line("VELT BroadcastMatMul FWD ", details.c_str(), "", parameters);
}

// --- Copies --------------------------------------------------------------------------------------------------

struct copy_operands {
  // Keeps both descriptors together, because a summary function receives a single pointer. The
  // order is source before destination, the reverse of the parameters of `VELTCopy`.
  VELTNDArrayDescriptor source, destination;
};

// The pointer must refer to a `copy_operands`. The cast from `void*` can't check that, so
// `copy_call_info` may only be used in a trace together with such an object, as `VELTCopy` does.
summary_text summarize_copy(const void* operands) {
  const auto& [source, destination] = *static_cast<const copy_operands*>(operands);
  // The destination comes first, then the source, each as four sizes followed by four strides in
  // parentheses. A destination with the sizes 8, 4, 0, 0 and the strides 1, 8, 0, 0 starts the
  // text with "COPY 8 4 0 0 (1 8 0 0) <--". Dimensions 0 to 3 are printed even if the tensor uses
  // fewer of them.
  return summary_text("COPY %zu %zu %zu %zu (%zu %zu %zu %zu) <-- %zu %zu %zu %zu (%zu %zu %zu %zu)",
                      destination.size[0], destination.size[1], destination.size[2], destination.size[3],
                      destination.stride[0], destination.stride[1], destination.stride[2], destination.stride[3],
                      source.size[0], source.size[1], source.size[2], source.size[3], source.stride[0],
                      source.stride[1], source.stride[2], source.stride[3]);
}
constexpr direct_call_info copy_call_info = {.name = "Copy", .layer = "Copysum", .summarize = summarize_copy};

// Both tensors are described with the same option "-I", so the words DEST and SRC are what tells
// them apart in the line.
void log_copy(const copy_operands& operands, const filter_parameters* parameters) {
  const details_text details("DEST %s SRC %s ", describe_tensor("-I", operands.destination).c_str(),
                             describe_tensor("-I", operands.source).c_str());
  log_dump_line("VELT Copy ", details.c_str(), "", parameters);
}

// --- Recurrent layers ----------------------------------------------------------------------------------------

// Returns which weights of an LSTM are arrays of pointers. Each gate has four bits: 1 for input weights, 2 for
// recurrent weights, 4 for peephole weights. The input gate has the lowest bits. `input_weights[0]` belongs to the
// first layer, and `input_weights[1]` to all later ones.
uint32_t get_pointer_array_mask(const lstm_layer_parameters& layer) {
  // Three of the four bits are used, and the highest one of each group stays 0. Four gates take 16
  // bits, which fit in the 32 bits of the mask.
  constexpr unsigned bits_per_gate = 4;
  const auto is_pointer_array = [](const VELTNDArrayDescriptor& weights) {
    return weights.layout == VELTDataLayoutMatrixPointerArray;
  };
  uint32_t mask = 0;
  unsigned gate_shift = 0;
  // The order of this list defines the positions in the mask: the input gate has bits 0 to 3, the
  // forget gate 4 to 7, the candidate gate 8 to 11 and the output gate 12 to 15. Reordering it
  // would change the meaning of the logged number.
  for (const lstm_gate_parameters* gate :
       {&layer.input_gate, &layer.forget_gate, &layer.candidate_gate, &layer.output_gate}) {
    uint32_t gate_mask = 0;
    // The two entries share one bit, so the mask tells that some layer has an array of pointers
    // for its input weights, but not which one.
    if (is_pointer_array(gate->input_weights[0]) || is_pointer_array(gate->input_weights[1])) gate_mask |= 1;
    if (is_pointer_array(gate->recurrent_weights)) gate_mask |= 2;
    if (is_pointer_array(gate->peephole_weights)) gate_mask |= 4;
    // If only the recurrent weights of the forget gate are an array of pointers, `gate_mask` is 2
    // and `gate_shift` is 4, so the result is 2 << 4 = 32. If all weights of all gates are such
    // arrays, each gate adds 7 at its place, which makes 0x7777, or 30583.
    mask |= gate_mask << gate_shift;
    gate_shift += bits_per_gate;
  }
  return mask;
}

// Logs a line that describes an LSTM and its call, in the form of command-line options. `-train-ptr` means that the
// call has a `cache` with intermediate results for the gradient. `-pw` states which weights are arrays of pointers.
void log_lstm(const char* title, const lstm_layer_parameters& layer, const filter_parameters* parameters,
              const void* cache, const char* suffix) {
  // An LSTM with 32 inputs, 64 hidden units, a batch of 8, 10 time steps and 2 layers gives "-I 32
  // -O 64 -B 8 -seq 10 -stack 2". The conversions to `size_t` make the arguments match `%zu`,
  // whatever integer types the fields have.
  details_text details("-I %zu -O %zu -B %zu -seq %zu -stack %zu", size_t{layer.input_size}, size_t{layer.hidden_size},
                       size_t{layer.batch_size}, size_t{layer.seq_len}, size_t{layer.num_layers});
  // A data pointer that is set counts as the presence of these weights. For peepholes and biases,
  // the pointers of the input gate decide, and the other gates aren't consulted.
  if (layer.input_gate.peephole_weights.data) details.append(" -peephole");
  if (layer.input_gate.bias.data) details.append(" -bias");
  if (layer.lstm_flags & VELTLSTMFlagBidirectional) details.append(" -bi");
  // The options for outputs work the other way round: they appear when the hidden state or the
  // cell state has no memory to be written to.
  if (!layer.output_descriptor.hidden_desc.data) details.append(" -no-hidden");
  if (!layer.output_descriptor.cell_state_desc.data) details.append(" -no-cell");
  if (cache) details.append(" -train-ptr");
  const uint32_t pointer_array_mask = get_pointer_array_mask(layer);
  // The mask is printed as a decimal number, for example "-pw 32" for the recurrent weights of the
  // forget gate. The option is left out if no weights are arrays of pointers.
  if (pointer_array_mask != 0) details.append(" -pw %u", pointer_array_mask);
  log_dump_line(title, details.c_str(), suffix, parameters);
}

// --- Images --------------------------------------------------------------------------------------------------

summary_text summarize_affine_grid_sample(const void*) {
  // Like the summary of a matrix product, this depends on the numeric value of the enumerator
  // alone and not on the call.
  return summary_text("<No summary info id %u>", static_cast<uint32_t>(filter_type::affine_grid_sample));
}
// The name of the layer covers two steps, since the call computes the grid and samples the image
// in one go. The direction is fixed because this entry is used for the forward computation.
constexpr direct_call_info affine_call_info = {.name = "AffineGridSample",
                                               .layer = "Fused{Affine Grid, Grid Sample}",
                                               .summarize = summarize_affine_grid_sample,
                                               .direction = "FWD"};

// Whether two descriptors describe the same tensor. Comparing the data pointers isn't enough, because matrices of
// different shapes can share memory.
bool is_same_tensor(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
  // The data pointers are compared first, so tensors in different memory are usually told apart
  // without looking at the shapes. The whole arrays of sizes and strides are compared, including
  // dimensions that the layout doesn't use. Those must match too, or two descriptors of one matrix
  // count as different.
  return a.data == b.data && a.data_type == b.data_type && a.layout == b.layout && std::ranges::equal(a.size, b.size) &&
         std::ranges::equal(a.stride, b.stride);
}

}  // namespace
}  // namespace velt

using namespace velt;

// The unnamed pointer parameter is ignored. The steps build on each other: the null test comes
// before the descriptors are dereferenced, and the parameters are completed before they are
// logged, traced and used for the computation.
int VELTMatMul(bool transpose_a, bool transpose_b, float alpha, const VELTNDArrayDescriptor* a,
               const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* c, void*,
               const filter_parameters* parameters) try {
  if (!a || !b || !c) return report_failure("VELT MatMul: descriptors must not be NULL");
  broadcast_matmul_layer_parameters layer = make_matmul_layer(transpose_a, transpose_b, alpha, *a, *b, *c);
  // Must precede the logging, which prints the second operand as "A" if this is set. A matrix and
  // a reshaped view of the same memory, such as 2 x 3 and 3 x 2, don't count as the same tensor.
  layer.quadratic = is_same_tensor(*a, *b);
  if (get_global_config().verbose) log_matmul(layer, parameters);
  // The trace object has to be named so that it lives until `matmul_apply` has returned. It is
  // given the address of `layer`, which is declared earlier and thus destroyed later, so the
  // pointer is valid for the whole life of the trace.
  const traced_call trace(matmul_call_info, &layer);
  return matmul_apply(layer, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTDirectApplyBroadcastMatMul(bool transpose_a, bool transpose_b, float alpha, const VELTNDArrayDescriptor* a,
                                   const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* c,
                                   const filter_parameters* parameters) {
  // The null pointer goes to the parameter that `VELTMatMul` ignores. Null descriptors and
  // exceptions are also handled there.
  return VELTMatMul(transpose_a, transpose_b, alpha, a, b, c, nullptr, parameters);
}

int64_t VELTMatMulWorkspaceSize(bool transpose_a, bool transpose_b, float alpha, const VELTNDArrayDescriptor* a,
                                const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* c,
                                const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  if (!a || !b || !c) return report_failure("VELT MatMul: descriptors must not be NULL");
  // Describes the product with the same helper as `VELTMatMul`, but leaves `quadratic` false even
  // if `a` and `b` are the same tensor. Nothing is logged or traced, as no product is computed.
  return matmul_workspace_size(make_matmul_layer(transpose_a, transpose_b, alpha, *a, *b, *c), parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTCompareTensor(const VELTNDArrayDescriptor* in0, const VELTNDArrayDescriptor* in1, VELTComparisonOperator op,
                      const VELTNDArrayDescriptor* out) try {
  const default_fp_environment fp_environment;
  return compare_tensors(in0, in1, op, out);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTCopy(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
             const filter_parameters* parameters) try {
  // Logging and tracing dereference both descriptors, so a call with a null pointer goes around
  // them. `copy_ndarray` gets the pointers as they are and decides about the result.
  if (!dest || !src) return copy_ndarray(dest, src, parameters);
  // These copies of the descriptors serve the log line and the trace. The copy itself below works
  // with the pointers of the caller. The object must be declared before `trace`, which is given
  // its address.
  const copy_operands operands = {.source = *src, .destination = *dest};
  if (get_global_config().verbose) log_copy(operands, parameters);
  const traced_call trace(copy_call_info, &operands);
  return copy_ndarray(dest, src, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTTranspose(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, size_t axis0, size_t axis1,
                  const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return transpose_ndarray(dest, src, axis0, axis1, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTDirectApplyFullyConnectedBatch(const fully_connected_layer_parameters* layer,
                                       const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return layer ? fully_connected_direct_apply(*layer, parameters) : report_failure("Layer parameters must not be NULL");
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTNDArrayConvolutionSparsify(const conv_layer_parameters* layer, VELTNDArrayDescriptor* out, const void* options,
                                   uint64_t, void* workspace, uint64_t workspace_size,
                                   const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  // The braces fill one structure with the arguments that both sparsifying functions for
  // convolutions have in common. They are matched by position, so their order must be that of the
  // fields. The unnamed integer parameter isn't passed on.
  return convolution_sparsify(layer, {out, options, workspace, workspace_size, parameters});
} catch (const std::exception& exception) { return report_exception(exception); }
int VELTNDArrayConvolutionSparsifySparseCOO(const conv_layer_parameters* layer, const VELTNDArrayDescriptor* indices,
                                            const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out,
                                            const void* options, uint64_t, void* workspace, uint64_t workspace_size,
                                            const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return convolution_sparsify_sparse_coo(layer, indices, values, {out, options, workspace, workspace_size, parameters});
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTDirectApplyReduction(const reduction_layer_parameters* layer, const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return layer ? reduction_direct_apply(*layer, parameters) : report_failure("Layer parameters must not be NULL");
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTDirectApplyActivationBatch(const activation_layer_parameters* layer, const filter_parameters* parameters,
                                   size_t batch_size, size_t in_stride, size_t out_stride) try {
  const default_fp_environment fp_environment;
  if (!layer) return report_failure("Layer parameters must not be NULL");
  // Comes after the null test and before any computation. The batch size is checked together with
  // both strides, and a refused combination ends the call with -1.
  if (!check_batch_size(batch_size, {in_stride, out_stride})) return -1;
  return direct_apply_activation_batch(*layer, parameters, batch_size, in_stride, out_stride);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTDirectApplyQuantizer(const quantization_layer_parameters* layer, const filter_parameters*, size_t batch_size,
                             size_t input_stride, size_t output_stride) try {
  // The trace starts before the batch size is checked, so a refused call is traced as well.
  // `layer` hasn't been tested at this point and may be null. The parameters of the filter are
  // ignored.
  const traced_call trace("Quantizer", "DA ", layer);
  if (!check_batch_size(batch_size, {input_stride, output_stride})) return -1;
  // Gives the last argument a name. The call is meant to compute and not just to check the
  // parameters.
  constexpr bool validate_only = false;
  return quantization_filter_apply(layer, batch_size, input_stride, output_stride, validate_only);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTDirectApplyTopK(size_t K, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                        size_t input_batch_stride, const VELTNDArrayDescriptor* best_values,
                        size_t best_values_batch_stride, const VELTNDArrayDescriptor* best_indices,
                        size_t best_indices_batch_stride, const filter_parameters*) try {
  const default_fp_environment fp_environment;
  // The C function has no parameter for the sort direction, so this fixed value applies to all its
  // calls: the order is descending.
  constexpr bool ascending = false;
  return top_k_direct_apply(K, axis, ascending, batch_size, input, input_batch_stride, best_values,
                            best_values_batch_stride, best_indices, best_indices_batch_stride);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTDirectApplyInTopK(size_t K, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                          size_t input_batch_stride, const VELTNDArrayDescriptor* test_indices,
                          size_t test_indices_batch_stride, const VELTNDArrayDescriptor* output,
                          size_t output_batch_stride) try {
  const default_fp_environment fp_environment;
  return in_top_k_direct_apply(K, axis, batch_size, input, input_batch_stride, test_indices, test_indices_batch_stride,
                               output, output_batch_stride);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTCropResize(const crop_resize_parameters* crop, const VELTNDArrayDescriptor* in,
                   const VELTNDArrayDescriptor* regions, const VELTNDArrayDescriptor* out) try {
  const default_fp_environment fp_environment;
  // All four pointers are tested here because the computation takes references. The backward
  // function does the same for its gradients, with the same message.
  if (!crop || !in || !regions || !out) return report_failure("VELT Crop Resize: arguments must not be NULL");
  return crop_resize_forward(*crop, *in, *regions, *out);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTCropResizeBackward(const crop_resize_parameters* crop, const VELTNDArrayDescriptor* in_delta,
                           const VELTNDArrayDescriptor* regions, const VELTNDArrayDescriptor* out_delta) try {
  const default_fp_environment fp_environment;
  if (!crop || !in_delta || !regions || !out_delta)
    return report_failure("VELT Crop Resize: arguments must not be NULL");
  return crop_resize_backward(*crop, *in_delta, *regions, *out_delta);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTAffineGridSample(const affine_grid_sample_parameters* sampling, const VELTNDArrayDescriptor* in,
                         const VELTNDArrayDescriptor* transform, const VELTNDArrayDescriptor* out,
                         const filter_parameters* parameters) try {
  // Must stay ahead of the logging, which already dereferences the three tensors when verbose
  // output is on.
  if (!sampling || !in || !transform || !out) return report_failure("VELT Affine Resize: arguments must not be NULL");
  if (get_global_config().verbose) {
    const details_text details("%s %s %s ", describe_tensor("-I", *in).c_str(),
                               describe_tensor("-T", *transform).c_str(), describe_tensor("-O", *out).c_str());
    log_dump_line("VELT AFFINE GRID SAMPLE ", details.c_str(), "", parameters);
  }
  // Receives the sampling parameters, not the tensors. It is created after the log line is
  // written, so the trace covers the computation and not the formatting.
  const traced_call trace(affine_call_info, sampling);
  return affine_grid_sample(*sampling, *in, *transform, *out);
} catch (const std::exception& exception) { return report_exception(exception); }

// --- Recurrent layers ----------------------------------------------------------------------------------------

size_t VELTComputeLSTMTrainingCacheCapacity(const lstm_layer_parameters* layer) {
  // A null `layer` gives a capacity of 0 besides the reported error, because the template argument
  // replaces the usual result of `report_failure`.
  return layer ? lstm_training_cache_capacity(*layer) : report_failure<0>("Layer parameters must not be NULL");
}

int VELTDirectApplyLSTMBatchTrainingCaching(const lstm_layer_parameters* layer, const filter_parameters* parameters,
                                            void* training_cache, size_t capacity) try {
  const default_fp_environment fp_environment;
  if (!layer) return report_failure("Layer parameters must not be NULL");
  // `training_cache` may be null here: the log only tests it, and then leaves out "-train-ptr".
  // The null test of `layer` has to come first, since `log_lstm` takes a reference.
  if (get_global_config().verbose) log_lstm("LSTM FWD ", *layer, parameters, training_cache, "");
  return lstm_direct_apply_training_caching(*layer, parameters, training_cache, capacity);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTDirectApplyLSTMBatchBackward(const lstm_layer_parameters* layer, const lstm_layer_parameters* layer_delta,
                                     const filter_parameters* parameters, void* training_cache, size_t capacity) try {
  const default_fp_environment fp_environment;
  if (!layer || !layer_delta) return report_failure("Layer parameters must not be NULL");
  // The line describes `layer` and not `layer_delta`. The title and the suffix "-grad" distinguish
  // it from the line of the forward pass, which has the same options otherwise.
  if (get_global_config().verbose) log_lstm("LSTM BWD ", *layer, parameters, training_cache, " -grad");
  return lstm_direct_apply_backward(*layer, *layer_delta, parameters, training_cache, capacity);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTFunctionGRUFusedGates(const VELTNDArrayDescriptor* output, const VELTNDArrayDescriptor* hidden_input,
                              const VELTNDArrayDescriptor* input, const VELTNDArrayDescriptor* recurrent) try {
  const default_fp_environment fp_environment;
  if (!output || !hidden_input || !input || !recurrent)
    return report_failure("VELT GRU Fused Gates: descriptors must not be NULL");
  return function_gru_fused_gates(*output, *hidden_input, *input, *recurrent);
} catch (const std::exception& exception) { return report_exception(exception); }

// --- Tensors -------------------------------------------------------------------------------------------------

namespace {

// The result of the functions for gathering and scattering if a descriptor is invalid.
constexpr int invalid_descriptor = -1002;

// Accepts any number of descriptors, so the functions below can test two or three of them with one
// call. They dereference the pointers only if the result is true.
template <class... Descriptors> bool check_not_null(const Descriptors*... descriptors) {
  // The fold joins the pointers with `&&`. If `in` and `out` are set but `indices` is null, the
  // result is false, the error is reported once, and `VELTGather` returns -1002. The message
  // doesn't say which descriptor was null.
  const bool are_all_set = (descriptors && ...);
  return are_all_set || report_failure<false>("descriptors must not be NULL");
}

}  // namespace

int VELTTile(const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out, const filter_parameters*) try {
  const default_fp_environment fp_environment;
  // Tiling, shuffling and the band functions return -1 for a null descriptor, while gathering and
  // scattering return `invalid_descriptor`. Code that checks for a particular value must keep the
  // two groups apart.
  return check_not_null(in, out) ? tile_direct_apply(*in, *out) : -1;
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTTileBackward(const VELTNDArrayDescriptor* in_delta, const VELTNDArrayDescriptor* out_delta) {
  const default_fp_environment fp_environment;
  return check_not_null(in_delta, out_delta) ? tile_backward_direct_apply(*in_delta, *out_delta) : -1;
}

int VELTGather(size_t axis, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
               const VELTNDArrayDescriptor* out, const filter_parameters*) try {
  const default_fp_environment fp_environment;
  return check_not_null(in, indices, out) ? gather_direct_apply(axis, *in, *indices, *out) : invalid_descriptor;
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTScatter(size_t axis, VELTScatterMode mode, const VELTNDArrayDescriptor* in,
                const VELTNDArrayDescriptor* indices, const VELTNDArrayDescriptor* out, const filter_parameters*) try {
  const default_fp_environment fp_environment;
  // `axis` and `mode` are passed on without a check here. Only the three descriptors are tested,
  // as they are about to be dereferenced.
  return check_not_null(in, indices, out) ? scatter_direct_apply(axis, mode, *in, *indices, *out) : invalid_descriptor;
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTGatherND(const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                 const VELTNDArrayDescriptor* out, const filter_parameters*) try {
  const default_fp_environment fp_environment;
  // Unlike `VELTGather`, this has no `axis` parameter, so the position has to come from `indices`
  // alone. The result for a null descriptor is the same.
  return check_not_null(in, indices, out) ? gather_nd_direct_apply(*in, *indices, *out) : invalid_descriptor;
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTScatterND(VELTScatterMode mode, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* indices,
                  const VELTNDArrayDescriptor* out, const filter_parameters*) try {
  const default_fp_environment fp_environment;
  return check_not_null(in, indices, out) ? scatter_nd_direct_apply(mode, *in, *indices, *out) : invalid_descriptor;
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTShuffle(VELTShuffleType type, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out,
                const filter_parameters*) try {
  const default_fp_environment fp_environment;
  return check_not_null(in, out) ? shuffle_direct_apply(type, *in, *out) : -1;
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTBandPart(int lower, int upper, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* out,
                 const filter_parameters*) try {
  const default_fp_environment fp_environment;
  // `lower` and `upper` are signed and reach the computation unchanged, so negative values aren't
  // refused here.
  return check_not_null(in, out) ? band_part_direct_apply(lower, upper, *in, *out) : -1;
} catch (const std::exception& exception) { return report_exception(exception); }

VELTNearestNeighbors VELTCreateNearestNeighbors(uint32_t capacity, uint32_t feature_count, uint32_t k,
                                                VELTDataType data_type, const filter_parameters* parameters) try {
  // The C interface sees only an opaque handle, which is the address of a `neighbor_lists` object.
  // The handler below also works here, although this function returns a pointer, since the result
  // of `report_exception` converts to the handle type as well as to `int`.
  return reinterpret_cast<VELTNearestNeighbors>(
      neighbor_lists::create(capacity, feature_count, k, data_type, parameters));
} catch (const std::exception& exception) { return report_exception(exception); }
int VELTNearestNeighborsLoad(VELTNearestNeighbors object, uint32_t count, const void* data) {
  const default_fp_environment fp_environment;
  // The cast back is unchecked, so `object` must be a handle from `VELTCreateNearestNeighbors`
  // that hasn't been destroyed yet. A null handle is the one case that can be recognized, and it
  // is reported instead of dereferenced.
  return object ? reinterpret_cast<neighbor_lists*>(object)->add_samples(count, data)
                : report_failure_with_errno("VELT KNN load: object must not be NULL");
}
int VELTNearestNeighborsGetInfo(VELTNearestNeighbors object, int32_t sample_index, int32_t* indices,
                                void* distances) try {
  const default_fp_environment fp_environment;
  // The result of `get_neighbors` is returned directly. `indices` and `distances` are handed over
  // untested, as is `sample_index`.
  return object ? reinterpret_cast<neighbor_lists*>(object)->get_neighbors(sample_index, indices, distances)
                : report_failure_with_errno("VELT KNN get indices: object must not be NULL");
} catch (const std::exception& exception) { return report_exception(exception); }
void VELTDestroyNearestNeighbors(VELTNearestNeighbors object) {
  // Ends the life of the handle, so neither loading nor queries may use it afterwards. There is no
  // test for null here; the pointer goes to `destroy` as it is.
  neighbor_lists::destroy(reinterpret_cast<neighbor_lists*>(object));
}

int VELTNDArrayFullyConnectedSparsify(const VELTNDArrayDescriptor* in, VELTNDArrayDescriptor* out,
                                      const sparsity_options* options, uint64_t batch_size, void* workspace,
                                      uint64_t workspace_size, const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  // The dense, COO and CSR variants differ in how the weights arrive, and bundle the remaining
  // arguments in the same way. The fields are matched by position, so `batch_size` must stay
  // between `options` and `workspace`.
  return sparsify_weights(in, out, {options, batch_size, workspace, workspace_size, parameters});
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTNDArrayFullyConnectedSparsifySparseCOO(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* indices,
                                               const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out,
                                               const sparsity_options* options, uint64_t batch_size, void* workspace,
                                               uint64_t workspace_size, const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  return sparsify_coo(shape, indices, values, out, {options, batch_size, workspace, workspace_size, parameters});
} catch (const std::exception& exception) { return report_exception(exception); }

// Takes weights in compressed sparse rows. For the rows 5, 0, 7 and 0, 0, 2 with indices from
// zero, `values` has 5, 7, 2, `column_indices` has 0, 2, 2 and `row_starts` has 0, 2, 3. Entries 0
// and 1 thus belong to the first row and entry 2 to the second.
int VELTNDArrayFullyConnectedSparsifySparseCSR(const VELTNDArrayDescriptor* shape,
                                               const VELTNDArrayDescriptor* column_indices,
                                               const VELTNDArrayDescriptor* row_starts,
                                               const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out,
                                               const sparsity_options* options, uint64_t batch_size, void* workspace,
                                               uint64_t workspace_size, const filter_parameters* parameters) try {
  const default_fp_environment fp_environment;
  // `column_indices` goes before `row_starts`. Both have the same type, so the compiler wouldn't
  // notice if they were swapped.
  return sparsify_csr(shape, column_indices, row_starts, values, out,
                      {options, batch_size, workspace, workspace_size, parameters});
} catch (const std::exception& exception) { return report_exception(exception); }

size_t VELTNDArrayGetDataSize(const VELTNDArrayDescriptor* descriptor) {
  return descriptor ? ndarray_data_size(*descriptor) : report_failure("descriptor must not be NULL");
}

int64_t VELTTensorGetAllocationSize(const VELTTensor* tensor) {
  return tensor ? tensor_allocation_size(*tensor) : report_failure("tensor must not be NULL");
}

// Looks the value up in a list before asking for its rank, so `layout_rank` is only called with
// layouts that are known to be valid. A new layout has to be added to the list, or this function
// treats it as unknown.
size_t VELTDataLayoutGetRank(VELTDataLayout layout) {
  // All valid layouts, in ascending order.
  constexpr VELTDataLayout layouts[] = {0x10000, 0x18000, 0x18001, 0x20000, 0x20001, 0x21001, 0x24000, 0x28000, 0x28001,
                                        0x30000, 0x30001, 0x30002, 0x30003, 0x34000, 0x34001, 0x38000, 0x38001, 0x40000,
                                        0x40001, 0x40002, 0x40003, 0x40010, 0x40011, 0x40012, 0x40020, 0x40021, 0x41001,
                                        0x41040, 0x44000, 0x48000, 0x48001, 0x54000, 0x58000, 0x58001, 0x64000, 0x68000,
                                        0x68001, 0x74000, 0x78000, 0x78001, 0x84000, 0x88000, 0x88001};
  // The binary search relies on the ascending order of the list; a value inserted at the wrong
  // place could make valid layouts go unfound. 0x30003 is listed and gets its rank. 0x30004 isn't,
  // and neither is 0, so both give the largest `size_t`, which can't be mistaken for a rank.
  return std::ranges::binary_search(layouts, layout) ? layout_rank(layout) : ~size_t{0};
}

// This and the next two functions do nothing and keep no state. Programs may call them in any
// order, any number of times, or not at all, without an effect on the other functions.
void VELTSetup(void) {}
void VELTSetNetwork(void) {}
void VELTClearNetwork(void) {}
