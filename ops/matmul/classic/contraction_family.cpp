#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "ops/matmul/classic/contraction_filter.h"

namespace velt {
namespace {

const tensor_contraction_filter& as_contraction(const filter_record& filter) {
  return static_cast<const tensor_contraction_filter&>(filter);
}

int apply_contraction_filter(const filter_record& filter, const filter_call& call) {
  if (tensor_contraction_input_count(as_contraction(filter)) != 1)
    return report_failure("VELT Apply: Tensor Contraction filter expects more than one input");
  return tensor_contraction_apply(as_contraction(filter), call.batch_size, call.in, call.in_stride, nullptr, 0,
                                  call.out, call.out_stride);
}

int backpropagate_contraction_filter(const filter_record& filter, const filter_call& call,
                                     const filter_gradients& gradients) {
  if (gradients.bias_delta) return report_failure("Tensor Contraction filter has no bias: bias_delta must be NULL.");
  if (tensor_contraction_input_count(as_contraction(filter)) != 1)
    return report_failure("Tensor Contraction filter expects more than one input");
  return tensor_contraction_apply_backward(
      as_contraction(filter), call.batch_size,
      {call.in, call.in_stride, gradients.in_delta, gradients.in_delta_stride,
       is_accumulated_gradient(gradients.in_delta) ? 1.0f : 0.0f},
      {nullptr, 0, gradients.weights_delta, 0, is_accumulated_gradient(gradients.weights_delta) ? 1.0f : 0.0f},
      gradients.out_delta, gradients.out_delta_stride);
}

void append_sizes(details_text& details, const contraction_indices& indices) {
  const char* separator = "";
  for (const contraction_index& index : indices) {
    details.append("%s%zu", separator, index.size);
    separator = "x";
  }
}

void dump_contraction_filter(const filter_record& record, const filter_call&, const char* call_description) {
  const tensor_contraction_filter& filter = as_contraction(record);
  const contraction& c = filter.definition;
  details_text details("-op %s Indexing: ", filter.name);
  append_sizes(details, c.output_indices);
  details.append(" Contracting:");
  append_sizes(details, c.summed_indices);
  if (filter.matmul) {
    const matmul_plan& matmul = *filter.matmul;
    const auto transposition_letter = [](bool transposed) { return transposed ? 'T' : 'N'; };
    const bool a_is_first = matmul.a_is_first;
    details.append(" GEMM: %s %c%c %zu x %zu x %zu ", a_is_first ? "AB" : "BA",
                   transposition_letter(a_is_first ? matmul.first_transposed : matmul.second_transposed),
                   transposition_letter(a_is_first ? matmul.second_transposed : matmul.first_transposed), matmul.m,
                   matmul.n, matmul.depth);
  }
  details.append(" A:%s B:%s C:%s", element_name(c.a_type).data(), element_name(c.b_type).data(),
                 element_name(c.out_type).data());
  log_dump_line("VELT CONTRACTION ", details.c_str(), call_description, &filter.parameters);
}

}  // namespace

const filter_functions contraction_family = {
    .apply = apply_contraction_filter,
    .backward = backpropagate_contraction_filter,
    .destroy = [](filter_record* f) { tensor_contraction_destroy(static_cast<tensor_contraction_filter*>(f)); },
    .log_call = dump_contraction_filter};

}  // namespace velt
