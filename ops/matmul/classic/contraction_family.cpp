#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "ops/matmul/classic/contraction_filter.h"

namespace velt {
namespace {

const tensor_contraction_filter& as_contraction(const filter_record& filter) {
  return static_cast<const tensor_contraction_filter&>(filter);
}

int apply(const filter_record& filter, const filter_call& call) {
  if (tensor_contraction_input_count(as_contraction(filter)) != 1)
    return refuse("VELT Apply: Tensor Contraction filter expects more than one input");
  return tensor_contraction_apply(as_contraction(filter), call.batch_size, call.in, call.in_stride, nullptr, 0,
                                  call.out, call.out_stride);
}

int backward(const filter_record& filter, const filter_call& call, const filter_gradients& g) {
  if (g.bias_delta) return refuse("Tensor Contraction filter has no bias: bias_delta must be NULL.");
  if (tensor_contraction_input_count(as_contraction(filter)) != 1)
    return refuse("Tensor Contraction filter expects more than one input");
  return tensor_contraction_apply_backward(
      as_contraction(filter), call.batch_size,
      {call.in, call.in_stride, g.in_delta, g.in_delta_stride, accumulates(g.in_delta) ? 1.0f : 0.0f},
      {nullptr, 0, g.weights_delta, 0, accumulates(g.weights_delta) ? 1.0f : 0.0f}, g.out_delta, g.out_delta_stride);
}

void append_extents(details_text& line, const contraction_indices& indices) {
  const char* separator = "";
  for (const contraction_index& each : indices) {
    line.append("%s%zu", separator, each.size);
    separator = "x";
  }
}

void dump(const filter_record& record, const filter_call&, const char* about) {
  const tensor_contraction_filter& filter = as_contraction(record);
  const contraction& c = filter.terms;
  details_text details("-op %s Indexing: ", filter.name);
  append_extents(details, c.kept);
  details.append(" Contracting:");
  append_extents(details, c.summed);
  if (filter.route) {
    const matmul_route& route = *filter.route;
    const auto letter = [](bool transposed) { return transposed ? 'T' : 'N'; };
    const bool a_first = route.a_is_first;
    details.append(" GEMM: %s %c%c %zu x %zu x %zu ", a_first ? "AB" : "BA",
                   letter(a_first ? route.first_transposed : route.second_transposed),
                   letter(a_first ? route.second_transposed : route.first_transposed), route.m, route.n, route.depth);
  }
  details.append(" A:%s B:%s C:%s", element_name(c.a_type).data(), element_name(c.b_type).data(),
                 element_name(c.out_type).data());
  dump_line("VELT CONTRACTION ", details.c_str(), about, &filter.parameters);
}

}  // namespace

const filter_family contraction_family = {
    .apply = apply,
    .backward = backward,
    .destroy = [](filter_record* f) { tensor_contraction_destroy(static_cast<tensor_contraction_filter*>(f)); },
    .dump = dump};

}  // namespace velt
