/*
 * Adapts fully connected layers to the generic filter interface. The table at the end holds
 * functions that receive a `filter_record`, cast it back to `fully_connected_filter`, and unpack
 * the generic call into the arguments of the layer's own functions. Applying and backpropagating
 * return the status of those functions unchanged, while the two text functions only read the
 * stored layer.
 */
#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "ops/fully_connected/classic/fully_connected_filter.h"

namespace velt {
namespace {

// The cast isn't checked at run time, so the record must be the base of a
// `fully_connected_filter`. This holds for tiny layers too, which differ only in their `type`.
const fully_connected_filter& as_fully_connected(const filter_record& filter) {
  return static_cast<const fully_connected_filter&>(filter);
}

// The result is printed with `%s`, so this relies on names that end with a null character.
const char* type_name(const VELTNDArrayDescriptor& d) { return element_name(d.data_type).data(); }

int apply_fully_connected_filter(const filter_record& filter, const filter_call& call) {
  // Rejects null even for an empty batch, before the batch size is looked at.
  if (!call.in) return report_failure("VELT Fully Connected: input pointer is NULL");
  return fully_connected_filter_apply_batch(as_fully_connected(filter), call.batch_size, call.in, call.in_stride,
                                            call.out, call.out_stride);
}

// Here, `call.out` is the stored output of the forward pass. It is read to compute the derivative
// of the activation, and isn't needed for an identity activation.
int backpropagate_fully_connected_filter(const filter_record& filter, const filter_call& call,
                                         const filter_gradients& gradients) {
  const batched_descriptor out_delta = {.item_descriptor = gradients.out_delta,
                                        .batch_stride = gradients.out_delta_stride};
  // A null descriptor stands for a gradient that isn't requested, and is passed on as it is.
  const fully_connected_gradients requested_gradients = {
      .in_delta = {.item_descriptor = gradients.in_delta, .batch_stride = gradients.in_delta_stride},
      .weights_delta = gradients.weights_delta,
      .bias_delta = gradients.bias_delta};
  return fully_connected_apply_backward(&as_fully_connected(filter), call.batch_size, call.in, call.in_stride,
                                        call.out, call.out_stride, out_delta, requested_gradients);
}

// Logs the parameters of a layer as a line of options, such as "-I 64 -O 10 -ID ...". These are its numbers of inputs
// and outputs, its activation, and the types of input (-ID), output (-OD) and weights (-WD). If the weights aren't
// aligned to 128 bytes, -WO is their offset.
void dump_fully_connected_filter(const filter_record& filter, const filter_call&, const char* call_description) {
  const fully_connected_layer_parameters& layer = as_fully_connected(filter).layer;
  details_text details("-I %zu -O %zu ", layer.i_desc.size[0], layer.o_desc.size[0]);
  if (layer.activation.function != VELTActivationFunctionIdentity)
    details.append("-A %u ", static_cast<uint32_t>(layer.activation.function));
  // The temporary string of `describe_bias` lives until the end of this statement, so its
  // `c_str()` must not be kept for later.
  details.append("-ID %s -OD %s -WD %s%s", type_name(layer.i_desc), type_name(layer.o_desc), type_name(layer.w_desc),
                 describe_bias(layer.bias).c_str());
  if (layer.w_desc.layout == VELTDataLayoutColumnMajorMatrix) details.append(" -trans");
  constexpr size_t aligned_bytes = 128;          // two cache lines
  // For example, weights at address 4160 give 4160 % 128 = 64, which is logged as "-WO 64".
  const size_t misalignment = reinterpret_cast<uintptr_t>(layer.w_desc.data) % aligned_bytes;
  if (misalignment != 0) details.append(" -WO %zu", misalignment);
  log_dump_line("VELT FULLY CONNECTED PARAMETERS: ", details.c_str(), call_description,
                &as_fully_connected(filter).parameters);
}

void summarize_fully_connected_filter(const filter_record& filter, text<200>& summary) {
  if (filter.type == filter_type::tiny_fully_connected) {
    summary.append("<No summary info id %u>", static_cast<uint32_t>(filter.type));
    return;
  }
  const fully_connected_layer_parameters& layer = as_fully_connected(filter).layer;
  // Column-major weights have the sizes (outputs, inputs), and count as transposed.
  const char is_transposed = layer.w_desc.layout == VELTDataLayoutColumnMajorMatrix ? 'T' : 'F';
  summary.append("I: %zu O: %zu TYPE: %s %s %s TRANS: %c", layer.i_desc.size[0], layer.o_desc.size[0],
                 type_name(layer.i_desc), type_name(layer.w_desc), type_name(layer.o_desc), is_transposed);
}

}  // namespace

// Direct application also calls `log_call`, with a temporary filter on the stack, so logging must
// not keep references to it.
const filter_functions fully_connected_family = {
    .apply = apply_fully_connected_filter,
    .backward = backpropagate_fully_connected_filter,
    .destroy = [](filter_record* f) { fully_connected_filter_destroy(static_cast<fully_connected_filter*>(f)); },
    .log_call = dump_fully_connected_filter,
    .append_summary = summarize_fully_connected_filter};

}  // namespace velt
