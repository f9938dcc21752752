/*
 * Connects contraction layers to the generic layer interface, through a table of functions that
 * apply, differentiate, destroy and log a layer. The generic call carries a single input, so apply
 * and backward reject layers whose operand b is a separate tensor, and pass on the rest to the
 * contraction functions. Nothing is kept between calls here: indices, types and the weights
 * pointer come from the record, as its creation set them.
 */
#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "ops/matmul/classic/contraction_filter.h"

namespace velt {
namespace {

// The cast is unchecked, so the record must really be a `tensor_contraction_filter`.
const tensor_contraction_filter& as_contraction(const filter_record& filter) {
  return static_cast<const tensor_contraction_filter&>(filter);
}

int apply_contraction_filter(const filter_record& filter, const filter_call& call) {
  const tensor_contraction_filter& contraction = as_contraction(filter);
  if (tensor_contraction_input_count(contraction) != 1)
    return report_failure("VELT Apply: Tensor Contraction filter expects more than one input");
  // Null is valid because the input count is 1: `tensor_contraction_apply` then takes b from the
  // stored weights, with batch stride 0, or reuses a with its stride.
  const void* const no_second_input = nullptr;
  constexpr size_t unused_stride = 0;
  return tensor_contraction_apply(contraction, call.batch_size, call.in, call.in_stride, no_second_input, unused_stride,
                                  call.out, call.out_stride);
}

// Computes the gradients of a contraction that is called like any other layer, with a single input. So its operand b
// must be a weight or the same tensor as a. `beta` is 1 if the caller wants to add a gradient to the old values.
int backpropagate_contraction_filter(const filter_record& filter, const filter_call& call,
                                     const filter_gradients& gradients) {
  const tensor_contraction_filter& contraction = as_contraction(filter);
  if (gradients.bias_delta) return report_failure("Tensor Contraction filter has no bias: bias_delta must be NULL.");
  if (tensor_contraction_input_count(contraction) != 1)
    return report_failure("Tensor Contraction filter expects more than one input");
  const contraction_gradient a{.input = call.in,
                               .input_stride = call.in_stride,
                               .delta = gradients.in_delta,
                               .delta_stride = gradients.in_delta_stride,
                               .beta = is_accumulated_gradient(gradients.in_delta) ? 1.0f : 0.0f};
  // The input stays unset, since the backward pass takes it from the weights or from a. For a
  // weight, the delta stride becomes 0, which adds up the gradients of all batch items. If both
  // operands are the same tensor, `weights_delta` must be null, or the call fails.
  const contraction_gradient b{.delta = gradients.weights_delta,
                               .beta = is_accumulated_gradient(gradients.weights_delta) ? 1.0f : 0.0f};
  return tensor_contraction_apply_backward(contraction, call.batch_size, a, b, gradients.out_delta,
                                           gradients.out_delta_stride);
}

// These are iteration counts: an output dimension of size 1 that receives a sum over 5 values
// appears as 5.
void append_sizes(details_text& details, const contraction_indices& indices) {
  const char* separator = "";
  for (const contraction_index& index : indices) {
    details.append("%s%zu", separator, index.size);
    separator = "x";
  }
}

// Appends the order of the operands, which of them are transposed, and the sizes of a matrix product.
void append_matrix_product(details_text& details, const matmul_plan& matmul) {
  const auto transposition_letter = [](bool transposed) { return transposed ? 'T' : 'N'; };
  const char first_letter = transposition_letter(matmul.first_transposed);
  const char second_letter = transposition_letter(matmul.second_transposed);
  const bool a_is_first = matmul.a_is_first;
  // The letters stand in the order a, b even after "BA": if b is the first matrix and transposed,
  // and a isn't, the text is "BA NT".
  details.append(" GEMM: %s %c%c %zu x %zu x %zu ", a_is_first ? "AB" : "BA", a_is_first ? first_letter : second_letter,
                 a_is_first ? second_letter : first_letter, matmul.m, matmul.n, matmul.depth);
}

void dump_contraction_filter(const filter_record& record, const filter_call&, const char* call_description) {
  const tensor_contraction_filter& filter = as_contraction(record);
  const contraction& c = filter.definition;
  details_text details("-op %s Indexing: ", filter.name);
  // The batch size isn't among these sizes, because `tensor_contraction_apply` adds the batch
  // index to a copy of the definition.
  append_sizes(details, c.output_indices);
  details.append(" Contracting:");
  append_sizes(details, c.summed_indices);
  if (filter.matmul) append_matrix_product(details, *filter.matmul);
  details.append(" A:%s B:%s C:%s", element_name(c.a_type).data(), element_name(c.b_type).data(),
                 element_name(c.out_type).data());
  log_dump_line("VELT CONTRACTION ", details.c_str(), call_description, &filter.parameters);
}

}  // namespace

// `destroy` doesn't free a layer that was created in the caller's memory.
const filter_functions contraction_family = {
    .apply = apply_contraction_filter,
    .backward = backpropagate_contraction_filter,
    .destroy = [](filter_record* f) { tensor_contraction_destroy(static_cast<tensor_contraction_filter*>(f)); },
    .log_call = dump_contraction_filter};

}  // namespace velt
