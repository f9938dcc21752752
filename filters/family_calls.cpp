// The C functions for types of layers whose arguments differ from those of the generic functions in filter_calls.cpp.
#include "filters/composed_filters.h"
#include "filters/trace/traced_call.h"
#include "foundation/config.h"
#include "foundation/report_exception.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"
#include "ops/data_movement/classic/copy_filter.h"
#include "ops/embedding/classic/sparse_embedding.h"
#include "ops/fully_connected/classic/fully_connected_filter.h"
#include "ops/matmul/classic/contraction_filter.h"
#include "ops/normalization/classic/normalization_filter.h"
#include "ops/pooling/classic/pooling_filter.h"

#include <velt/tensors.h>

namespace velt {
namespace {

struct two_input_call {
  size_t batch_size, a_stride, b_stride, out_stride;
};

text<100> describe_batch(const two_input_call& call) {
  if (call.batch_size <= 1) return {};
  return text<100>("-B %zu -IABS %zu -IBBS %zu -OS %zu ", call.batch_size, call.a_stride, call.b_stride,
                   call.out_stride);
}

void log_two_input_call(const filter_record& filter, const text<100>& call_text) {
  if (filter.type == filter_type::contraction) return contraction_family.log_call(filter, {}, call_text.c_str());
  report_failure("VELT Log Filter: invalid two input filter id %u", static_cast<uint32_t>(filter.type));
}

int report_single_input_error() { return report_failure("Tensor Contraction filter only expects one input"); }

contraction_gradient make_contraction_gradient(const void* input, size_t input_stride,
                                               const VELTNDArrayDescriptor* delta, size_t delta_stride) {
  return {.input = input,
          .input_stride = input_stride,
          .delta = delta,
          .delta_stride = delta_stride,
          .beta = is_accumulated_gradient(delta) ? 1.0f : 0.0f};
}

}  // namespace
}  // namespace velt

using namespace velt;

// --- Contractions of two tensors -----------------------------------------------------------------------------

int VELTFilterApplyTwoInput(VELTFilter filter, const void* inA, const void* inB, void* out) {
  constexpr size_t batch_size = 1, unused_stride = 0;
  return VELTFilterApplyTwoInputBatch(filter, batch_size, inA, unused_stride, inB, unused_stride, out, unused_stride);
}

// Computes a layer with two inputs for a batch. Only tensor contractions, such as matrix products, can have two inputs.
// Returns 0, or -1 after an error. Strides are the distances between batch items, in elements.
int VELTFilterApplyTwoInputBatch(VELTFilter filter, size_t batch_size, const void* inA, size_t inA_stride,
                                 const void* inB, size_t inB_stride, void* out, size_t out_stride) try {
  if (!filter || !out) return report_failure("VELTFilterApplyTwoInputBatch: invalid argument");
  if (batch_size == 0) return 0;
  if (!check_batch_size(batch_size, {inA_stride, inB_stride, out_stride})) return -1;
  // A `wrapper_filter` only forwards calls to the layer in it.
  const filter_record& base = unwrap_filter(*as_filter_base(filter));
  const two_input_call call = {
      .batch_size = batch_size, .a_stride = inA_stride, .b_stride = inB_stride, .out_stride = out_stride};
  if (get_global_config().verbose) log_two_input_call(base, describe_batch(call));
  const traced_call trace("Filter", &base, "FWD", batch_size);
  if (base.type != filter_type::contraction) return report_failure("invalid filter or incorrect number of inputs");
  const auto& contraction = static_cast<const tensor_contraction_filter&>(base);
  if (tensor_contraction_input_count(contraction) != 2) return report_single_input_error();
  return tensor_contraction_apply(contraction, batch_size, inA, inA_stride, inB, inB_stride, out, out_stride);
} catch (const std::exception& exception) { return report_exception(exception); }

// Computes the gradients of both inputs of a tensor contraction, such as a matrix product, from the gradient of its
// output. Null pointers stand for gradients that aren't needed. The layer has no weights and no bias, so their
// gradients must be null. Strides are the distances between batch items, in elements.
int VELTFilterApplyBackwardTwoInputBatch(VELTFilter filter, size_t batch_size, const void* inA, size_t inA_stride,
                                         const VELTNDArrayDescriptor* inA_delta, size_t inA_delta_stride,
                                         const void* inB, size_t inB_stride, const VELTNDArrayDescriptor* inB_delta,
                                         size_t inB_delta_stride, const void*, size_t out_stride,
                                         const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                         const VELTNDArrayDescriptor* weights_delta,
                                         const VELTNDArrayDescriptor* bias_delta) try {
  if (!filter) return report_failure("VELTFilterApplyBackwardTwoInputBatch: invalid argument");
  if (batch_size == 0) return 0;
  if (!check_batch_size(batch_size, {inA_stride, inA_delta_stride, inB_stride, inB_delta_stride, out_delta_stride}))
    return -1;
  const filter_record& base = *as_filter_base(filter);
  if (get_global_config().verbose) {
    text<100> call_text = describe_batch(
        {.batch_size = batch_size, .a_stride = inA_stride, .b_stride = inB_stride, .out_stride = out_stride});
    if (inA_delta) call_text.append("-IAdelta ");
    if (inB_delta) call_text.append("-IBdelta ");
    if (weights_delta) call_text.append("-Wdelta ");
    if (bias_delta) call_text.append("-Bdelta ");
    log_two_input_call(base, call_text);
  }
  const traced_call trace("Filter", &base, "BWD", batch_size);
  if (base.type != filter_type::contraction) return report_failure("Invalid filter");
  if (weights_delta) return report_failure("Two-input Tensor Contraction filter has no weights");
  if (bias_delta) return report_failure("Tensor Contraction filter has no bias");
  const auto& contraction = static_cast<const tensor_contraction_filter&>(base);
  if (tensor_contraction_input_count(contraction) != 2) return report_single_input_error();
  return tensor_contraction_apply_backward(
      contraction, batch_size, make_contraction_gradient(inA, inA_stride, inA_delta, inA_delta_stride),
      make_contraction_gradient(inB, inB_stride, inB_delta, inB_delta_stride), out_delta, out_delta_stride);
} catch (const std::exception& exception) { return report_exception(exception); }

// --- Arithmetic ----------------------------------------------------------------------------------------------

namespace {

// The result of checking the arguments of a call to an arithmetic layer. If `filter` is null, because an argument is
// invalid or the batch is empty, the C function must return `return_value`.
struct checked_arithmetic_filter {
  const arithmetic_filter* filter = nullptr;
  int return_value = 0;
};

checked_arithmetic_filter check_arithmetic_filter(VELTFilter filter, size_t batch_size) {
  if (!filter) return {.return_value = report_failure("VELT Arithmetic Filter: Error filter is NULL")};
  if (batch_size == 0)
    return {.return_value = report_failure_if_verbose<0>(
                "VELT Arithmetic Filter Warning: Batch size is 0, nothing to do")};
  const filter_record* const base = as_filter_base(filter);
  if (base->type != filter_type::arithmetic)
    return {.return_value = report_failure_if_verbose(
                "VELT Arithmetic Filter: Error wrong filter, this function should only be used for "
                "a filter created with VELTFilterCreateLayerArithmetic")};
  return {.filter = static_cast<const arithmetic_filter*>(base)};
}

// Sets the gradients of trainable inputs to 0, which is their value for an empty batch.
void zero_trainable_gradients(const filter_record* filter, size_t input_count,
                              const VELTNDArrayDescriptor* const* in_delta) {
  if (!filter || filter->type != filter_type::arithmetic || !in_delta) return;
  const auto& layer = static_cast<const arithmetic_filter&>(*filter);
  if (input_count != layer.input_count()) return;
  for (size_t i = 0; i < input_count; ++i)
    if (layer.operands[i].type == VELTTrainable) zero_gradients({in_delta[i]});
}

// Calls `check_batch_size` for the strides of all inputs. If `input_count` isn't the layer's number of inputs, returns
// true without reading the strides, since the call will fail anyway.
bool check_input_strides(const arithmetic_filter& filter, size_t batch_size, size_t input_count,
                         const size_t* strides) {
  if (!strides || input_count != filter.input_count()) return true;
  for (size_t i = 0; i < input_count; ++i)
    if (!check_batch_size(batch_size, {strides[i]})) return false;
  return true;
}

}  // namespace

int VELTArithmeticFilterApplyBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs, const void** in,
                                   const size_t* in_stride, void* out, size_t out_stride) try {
  const auto [layer, return_value] = check_arithmetic_filter(filter, batch_size);
  if (!layer) return return_value;
  if (!check_batch_size(batch_size, {out_stride})) return -1;
  if (!check_input_strides(*layer, batch_size, number_of_inputs, in_stride)) return -1;
  const arithmetic_call call{batch_size, number_of_inputs, in, in_stride, out, out_stride};
  if (get_global_config().verbose) dump_arithmetic(*layer, call, "FWD");
  const traced_call trace("Arithmetic", layer, "FWD", batch_size);
  return arithmetic_filter_apply_batch(*layer, call);
} catch (const std::exception& exception) { return report_exception(exception); }

// Computes the gradients of all inputs of an arithmetic layer, such as an addition, from the gradient of its output.
// `in`, `in_stride`, `in_delta` and `in_delta_stride` have an element for each input. For an empty batch, gradients of
// trainable inputs are 0. Strides are the distances between batch items, in elements.
int VELTArithmeticFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                           const void** in, const size_t* in_stride, VELTNDArrayDescriptor** in_delta,
                                           const size_t* in_delta_stride, const void* out, size_t out_stride,
                                           const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride) try {
  const auto [layer, return_value] = check_arithmetic_filter(filter, batch_size);
  if (batch_size == 0) zero_trainable_gradients(as_filter_base(filter), number_of_inputs, in_delta);
  if (!layer) return return_value;                 // the filter is invalid, or the batch is empty
  if (!check_batch_size(batch_size, {out_stride, out_delta_stride})) return -1;
  if (!check_input_strides(*layer, batch_size, number_of_inputs, in_stride)) return -1;
  if (!check_input_strides(*layer, batch_size, number_of_inputs, in_delta_stride)) return -1;
  const arithmetic_call call{batch_size, number_of_inputs, in, in_stride, const_cast<void*>(out), out_stride};
  if (get_global_config().verbose) dump_arithmetic(*layer, call, "BWD");
  const traced_call trace("Arithmetic", layer, "BWD", batch_size);
  const arithmetic_deltas deltas = {in_delta, in_delta_stride, out_delta, out_delta_stride};
  return arithmetic_filter_apply_backward_batch(*layer, call, deltas);
} catch (const std::exception& exception) { return report_exception(exception); }

// --- Normalization -------------------------------------------------------------------------------------------

namespace {

bool is_normalization(const filter_record& filter) {
  return filter.type >= filter_type::batch_normalization && filter.type <= filter_type::group_normalization;
}

}  // namespace

// Computes a normalization for a batch. With `training`, it also updates the running statistics of the layer, and keeps
// the intermediate results that the backward call reads. Returns 0, or -1 after an error. Strides are the distances
// between batch items, in elements.
int VELTNormalizationFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                                      size_t out_stride, bool training) try {
  if (!filter) return report_failure_with_errno("VELT Normalization: Error filter is NULL");
  auto& base = *static_cast<filter_record*>(filter);
  if (!is_normalization(base))
    return report_failure_with_errno("VELT Normalization: Error wrong filter type, filter is not normalization");
  if (!check_batch_size(batch_size, {in_stride, out_stride})) return -1;
  const filter_call call = {.batch_size = batch_size,
                            .in = in,
                            .in_stride = in_stride,
                            .out = out,
                            .out_stride = out_stride};
  log_call_if_verbose(base, call, {}, {.training = training});
  const traced_call trace("Filter", &base, "FWD", batch_size);
  return normalization_filter_apply_batch(static_cast<normalization_filter&>(base), call, training);
} catch (const std::exception& exception) { return report_exception(exception); }

// Computes the gradients of a normalization: `in_delta` for its input, and `beta_delta` and `gamma_delta` for its
// parameters. `out_delta` is the gradient of its output, and `out` the output of the forward call. For an empty batch,
// the gradients of the parameters are 0. Strides are the distances between batch items, in elements.
int VELTNormalizationFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size,
                                              const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                              const void* out, size_t out_stride,
                                              const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                              const VELTNDArrayDescriptor* beta_delta,
                                              const VELTNDArrayDescriptor* gamma_delta) try {
  if (!filter) return report_failure("VELT Normalization Backward: Error filter is NULL");
  if (batch_size == 0) {
    zero_gradients({beta_delta, gamma_delta});
    return report_failure_if_verbose<0>("VELT Normalization Backward Warning: Batch size is 0, nothing to do");
  }
  // Log the call before the layer's type is checked, so that logs also contain invalid calls.
  const filter_record& base = *as_filter_base(filter);
  const filter_call call = {.batch_size = batch_size, .out = const_cast<void*>(out), .out_stride = out_stride};
  log_call_if_verbose(base, call, {in_delta});
  const traced_call trace("Normalization", &base, "BWD", batch_size);
  if (!is_normalization(base))
    return report_failure_if_verbose(
        "VELT Normalization Backward: Error wrong filter, this function should only be used for a filter created with "
        "VELTFilterCreateLayerNormalization");
  if (!check_batch_size(batch_size, {in_delta_stride, out_stride, out_delta_stride})) return -1;
  return normalization_filter_apply_backward_batch(static_cast<const normalization_filter&>(base), call,
                                                   {in_delta, in_delta_stride, out_delta, out_delta_stride}, beta_delta,
                                                   gamma_delta);
} catch (const std::exception& exception) { return report_exception(exception); }

// --- Permutations --------------------------------------------------------------------------------------------

// Computes the gradient of the input of a permutation, which changes the order of dimensions, from the gradient of its
// output. The layer is a copy filter ("copysum"), since a permutation is a copy with other strides.
int VELTPermuteFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const VELTNDArrayDescriptor* in_delta,
                                        size_t in_delta_stride, const VELTNDArrayDescriptor* out_delta,
                                        size_t out_delta_stride) try {
  if (!filter) return report_failure("VELT Permute Filter: filter is NULL");
  if (batch_size == 0)
    return report_failure_if_verbose<0>("VELT Permute Filter Warning: Batch size is 0, nothing to do");
  if (!in_delta) return report_failure("VELT Permute Filter: input delta is NULL");
  if (!out_delta) return report_failure("VELT Permute Filter: output delta is NULL");
  if (!in_delta->data) return report_failure("VELT Permute Filter: input delta data pointer is NULL");
  if (!out_delta->data) return report_failure("VELT Permute Filter: output delta data pointer is NULL");
  if (in_delta->data == out_delta->data)
    return report_failure("VELT Permute Filter: inplace gradient is not supported");
  const filter_record& base = *as_filter_base(filter);
  if (base.type != filter_type::copysum) return report_failure("Invalid filter");
  if (!check_batch_size(batch_size, {in_delta_stride, out_delta_stride})) return -1;
  log_call_if_verbose(base, {.batch_size = batch_size}, {in_delta, in_delta_stride, out_delta, out_delta_stride});
  const traced_call trace("Permute", &base, "BWD", batch_size);
  return apply_copysum_backward(static_cast<const copysum_filter&>(base), batch_size, in_delta, in_delta_stride,
                                out_delta, out_delta_stride);
} catch (const std::exception& exception) { return report_exception(exception); }

// --- Pools ---------------------------------------------------------------------------------------------------

// Computes a pooling layer for a batch. Max pooling also writes the index of each maximum to `indices`, unless it is
// null, and unpooling reads these indices. Strides are the distances between batch items, in elements.
int VELTPoolingFilterApplyBatchEx(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                                  size_t out_stride, VELTDataType indices_data_type, void* indices,
                                  size_t indices_stride) try {
  if (!filter) return report_failure("filter is NULL");
  if (as_filter_base(filter)->type != filter_type::pooling)
    return report_failure_with_errno("VELT Pooling: Error wrong filter type, filter is not pooling");
  if (!check_batch_size(batch_size, {in_stride, out_stride, indices_stride})) return -1;
  const auto& layer = static_cast<const pooling_filter&>(*as_filter_base(filter));
  const filter_call call = {.batch_size = batch_size,
                            .in = in,
                            .in_stride = in_stride,
                            .out = out,
                            .out_stride = out_stride};
  log_call_if_verbose(layer, call);
  const traced_call trace("Pooling", &layer, "FWD", batch_size);
  return pooling_filter_apply_batch(layer, call, {indices_data_type, indices, indices_stride});
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTPoolingFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                                size_t out_stride, void* indices, size_t indices_stride) {
  return VELTPoolingFilterApplyBatchEx(filter, batch_size, in, in_stride, out, out_stride, VELTDataTypeUInt64, indices,
                                       indices_stride);
}

// Computes the gradient of a pooling layer's input, and that of its bias unless `bias_delta` is null. `out_delta` is
// the gradient of the output. `indices` has the index of each maximum, as in the forward call. For an empty batch, the
// gradient of the bias is 0. Strides are the distances between batch items, in elements.
int VELTPoolingFilterApplyBackwardBatchEx(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                          const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                          const void* out, size_t out_stride, const VELTNDArrayDescriptor* out_delta,
                                          size_t out_delta_stride, VELTNDArrayDescriptor* bias_delta,
                                          VELTDataType indices_data_type, const void* indices,
                                          size_t indices_stride) try {
  if (batch_size == 0) {
    zero_bias_gradient(as_filter_base(filter), bias_delta);
    return 0;
  }
  if (!filter) return report_failure("filter is NULL");
  if (!out_delta) return report_failure("out_delta is NULL");
  if (!out_delta->data) return report_failure("out_delta->data is NULL");
  if (as_filter_base(filter)->type != filter_type::pooling)
    return report_failure("VELT Pooling: Error wrong filter type, filter is not pooling");
  if (!check_batch_size(batch_size, {in_stride, in_delta_stride, out_stride, out_delta_stride, indices_stride}))
    return -1;
  const auto& layer = static_cast<const pooling_filter&>(*as_filter_base(filter));
  const filter_call call = {.batch_size = batch_size,
                            .in = in,
                            .in_stride = in_stride,
                            .out = const_cast<void*>(out),
                            .out_stride = out_stride};
  const filter_gradients gradients = {.in_delta = in_delta,
                                      .in_delta_stride = in_delta_stride,
                                      .out_delta = out_delta,
                                      .out_delta_stride = out_delta_stride,
                                      .bias_delta = bias_delta};
  log_call_if_verbose(layer, call, gradients);
  const traced_call trace("Pooling", &layer, "BWD", batch_size);
  const pool_indices index_buffer{indices_data_type, const_cast<void*>(indices), indices_stride};
  return pooling_filter_apply_backward_batch(layer, call, gradients, index_buffer, bias_delta);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTPoolingFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                        const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride, const void* out,
                                        size_t out_stride, const VELTNDArrayDescriptor* out_delta,
                                        size_t out_delta_stride, VELTNDArrayDescriptor* bias_delta, const void* indices,
                                        size_t indices_stride) {
  return VELTPoolingFilterApplyBackwardBatchEx(filter, batch_size, in, in_stride, in_delta, in_delta_stride, out,
                                               out_stride, out_delta, out_delta_stride, bias_delta, VELTDataTypeUInt64,
                                               indices, indices_stride);
}

// Sets the gradient of a layer's bias to 0, which is its value for an empty batch. Callers may leave out the size of
// the gradient, so it is taken from the layer.
void velt::zero_bias_gradient(const filter_record* filter, const VELTNDArrayDescriptor* gradient) {
  if (!filter || !gradient) return;
  VELTNDArrayDescriptor bias_gradient = *gradient;
  if (filter->type == filter_type::pooling) {                  // the descriptor's own size is ignored
    bias_gradient.layout = VELTDataLayoutVector;
    bias_gradient.size[0] = static_cast<const pooling_filter&>(*filter).channels();
  } else if (filter->type == filter_type::fully_connected && bias_gradient.size[0] == 0) {
    const fully_connected_layer_parameters& layer = static_cast<const fully_connected_filter&>(*filter).layer;
    // A bias without a size has an element for each output.
    const bool has_default_size = layer.bias.data && layer.bias.size[0] == 0;
    bias_gradient.size[0] = has_default_size ? layer.o_desc.size[0] : layer.bias.size[0];
  }
  zero_gradients({&bias_gradient});
}

// --- Sparse embeddings ---------------------------------------------------------------------------------------

namespace {

sparse_embedding_filter* as_sparse_embedding(VELTFilter filter) {
  if (!filter || as_filter_base(filter)->type != filter_type::sparse_embedding) return nullptr;
  return static_cast<sparse_embedding_filter*>(static_cast<filter_record*>(filter));
}

int report_invalid_filter(VELTFilter filter, const char* function) {
  return report_failure_with_errno("%s: %s", function, filter ? "Invalid filter" : "filter must not be NULL");
}

}  // namespace

int VELTSparseEmbeddingApplyBackward(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                     const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                     sparse_tensor* dictionary_delta) try {
  const sparse_embedding_filter* const layer = as_sparse_embedding(filter);
  if (!layer) return report_failure("Invalid filter");
  if (!out_delta || !dictionary_delta) return report_failure_with_errno("%s: a gradient is NULL", __func__);
  if (!check_batch_size(batch_size, {in_stride, out_delta_stride})) return -1;
  const traced_call trace("SparseEmbedding", layer, "BWD", batch_size);
  return sparse_embedding_backward(*layer, {.batch_size = batch_size, .in = in, .in_stride = in_stride}, *out_delta,
                                   out_delta_stride, *dictionary_delta);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTSparseEmbeddingOptimizerStep(VELTFilter filter, const sparse_tensor* dictionary_delta,
                                     const void* new_optimizer_fields) try {
  sparse_embedding_filter* const layer = as_sparse_embedding(filter);
  if (!layer) return report_failure("Invalid filter");
  if (!dictionary_delta) return report_failure_with_errno("%s: the gradient is NULL", __func__);
  const traced_call trace("SparseEmbeddingOptimzierStep", "DA ", layer);
  return sparse_embedding_optimizer_step(*layer, *dictionary_delta, new_optimizer_fields);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTSparseGetRepresentation(VELTFilter filter, uint64_t num_accumulators, sparse_tensor* accumulators,
                                uint64_t* time_step, uint64_t* num_opt_field_changes,
                                const uint64_t** opt_field_changes_indices, const void** opt_field_changes) try {
  const default_fp_environment fp_environment;
  sparse_embedding_filter* const layer = as_sparse_embedding(filter);
  if (!layer) return report_invalid_filter(filter, __func__);
  const bool has_succeeded =
      sparse_embedding_get_representation(*layer, num_accumulators, accumulators, time_step, num_opt_field_changes,
                                          opt_field_changes_indices, opt_field_changes);
  return has_succeeded ? 0 : -1;
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTSparseSetRepresentation(VELTFilter filter, uint64_t num_accumulators, const sparse_tensor* values,
                                uint64_t time_step, uint64_t num_opt_field_changes,
                                const uint64_t* opt_field_changes_indices, const void* opt_field_changes) try {
  const default_fp_environment fp_environment;
  sparse_embedding_filter* const layer = as_sparse_embedding(filter);
  if (!layer) return report_invalid_filter(filter, __func__);
  const hyperparameter_changes changes = {num_opt_field_changes, opt_field_changes_indices, opt_field_changes};
  return sparse_embedding_set_representation(*layer, num_accumulators, values, time_step, changes) ? 0 : -1;
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTSparseEmbeddingGetDense(VELTFilter filter, const VELTNDArrayDescriptor* dictionary, uint64_t num_accumulators,
                                const VELTNDArrayDescriptor** accumulators) try {
  const default_fp_environment fp_environment;
  sparse_embedding_filter* const layer = as_sparse_embedding(filter);
  if (!layer) return report_invalid_filter(filter, __func__);
  return sparse_embedding_get_dense(*layer, dictionary, num_accumulators, accumulators) ? 0 : -1;
} catch (const std::exception& exception) { return report_exception(exception); }
