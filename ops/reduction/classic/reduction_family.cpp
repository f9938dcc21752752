// The gradients of reduction layers, and what the interface's entry points need of them.
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/reduction/gradient.h"
#include "ops/arithmetic/classic/wide_gradient.h"
#include "ops/reduction/classic/reduction_filter.h"

#include <algorithm>
#include <optional>

namespace velt {
namespace {

using operand = reduction_gradient;

const reduction_filter& as_reduction(const filter_record& f) { return static_cast<const reduction_filter&>(f); }

struct delta_names { const char *delta, *layer; };

// The view of a gradient, which has the shape of the tensor that it belongs to. 0, or the failure after a message.
int load_delta(const VELTNDArrayDescriptor& delta, const view& shape, const delta_names& names, view& result) {
  if (const int status = ndarray_to_canonical(delta, result); status != 0) return status;
  constexpr const char* format = "VELT Reduction Backward: %s must have the same %s as %s";
  if (result.rank != shape.rank) return refuse(format, names.delta, "number of dimensions", names.layer);
  return std::equal(shape.size, shape.size + shape.rank, result.size)
             ? 0
             : refuse(format, names.delta, "shape", names.layer);
}

// The tensors that the function reads: 0, or the failure after a message.
int check_tensors(VELTReductionFunction function, const filter_call& call, bool weights) {
  const reduction_function& row = *find_reduction_function(function);
  if (row.slope == reduction_slope::none)
    return refuse("Backward usage is not supported for reduction type %u", function);
  if (function == VELTReductionSum)
    return call.in || !weights
               ? 0
               : refuse<-3>("VELT Reduction Backward: Calculation of weights_delta requires input to be supplied");
  constexpr const char* format =
      "VELT Reduction Backward: Reduce function %u requires %s to be supplied for backward computation";
  if (!call.in) return refuse<-2>(format, function, "input");
  return call.out || !reads_result(row.slope) ? 0 : refuse<-2>(format, function, "output");
}

float* floats(const void* data) { return static_cast<float*>(const_cast<void*>(data)); }

int backward(const filter_record& record, const filter_call& call, const filter_gradients& g) {
  const reduction_filter& filter = as_reduction(record);
  return g.bias_delta ? refuse("VELT Reduction filter has no bias: bias_delta must be NULL.")
                      : reduction_filter_apply_backward_batch(filter, call, g);
}

void dump(const filter_record& record, const filter_call&, const char* about) {
  const reduction& work = as_reduction(record).work;
  details_text details("%s%s%s-R %d ", describe("-I", work.input).c_str(), describe("-O", work.output).c_str(),
                       describe("-W", work.weights).c_str(), static_cast<int>(work.function));
  if (work.function == VELTReductionSumLog) details.append("-eps %e ", static_cast<double>(work.epsilon));
  dump_line("VELT REDUCTION ", details.c_str(), about, &as_reduction(record).parameters);
}

}  // namespace

int reduction_filter_apply_backward_batch(const reduction_filter& filter, const filter_call& call,
                                          const filter_gradients& g) {
  const reduction& work = filter.work;
  view in_delta, out_delta, weights_delta;
  if (g.in_delta)
    if (const int status = load_delta(*g.in_delta, work.input, {"input_delta", "i_desc"}, in_delta)) return status;
  if (!g.out_delta) return refuse("VELT Reduction Backward: output_delta must not be NULL");
  if (const int status = load_delta(*g.out_delta, work.output, {"output_delta", "o_desc"}, out_delta)) return status;
  if (g.weights_delta)
    if (const int status = load_delta(*g.weights_delta, work.weights, {"weights_delta", "w_desc"}, weights_delta))
      return status;
  if (!in_delta.data && !weights_delta.data) return 0;
  const auto is_fp32 = [](const view& tensor) { return !tensor.data || tensor.data_type == VELTDataTypeFloat32; };
  if (work.input.data_type != VELTDataTypeFloat32 || work.output.data_type != VELTDataTypeFloat32 ||
      !is_fp32(in_delta) || !is_fp32(out_delta) || !is_fp32(weights_delta))
    return refuse("VELT Reduction: Unsupported data type combination for %u\n", work.function);
  if (const int status = check_tensors(work.function, call, weights_delta.data)) return status;

  // The gradients of weights are sums over the items.
  std::optional<wide_gradient> sums;
  if (weights_delta.data && call.batch_size > max_fp32_terms && element_count(weights_delta) != 0) {
    sums.emplace(weights_delta, filter.parameters, true);
    if (!sums->values().data) return refuse("VELT Reduction Backward: failed to allocate memory");
    sums->begin(accumulates(g.weights_delta));
    weights_delta = sums->values();
  } else if (weights_delta.data && !accumulates(g.weights_delta)) {
    canonical_zero_fill(weights_delta, weights_delta.data);
  }
  reduction_gradient gradient{work.function, work.epsilon, work.covered, call.batch_size, accumulates(g.in_delta), {},
                              work.threads};
  gradient.tensors[operand::input] = {work.input, floats(call.in), call.in_stride};
  gradient.tensors[operand::weights] = {work.weights, floats(work.weights.data), 0};
  gradient.tensors[operand::output] = {work.output, floats(call.out), call.out_stride};
  gradient.tensors[operand::output_delta] = {out_delta, floats(out_delta.data), g.out_delta_stride};
  gradient.tensors[operand::input_delta] = {in_delta, floats(in_delta.data), g.in_delta_stride};
  gradient.tensors[operand::weights_delta] = {weights_delta, floats(weights_delta.data), 0};
  for_each_subrange({0, call.batch_size}, sums ? 1024 : call.batch_size, [&](range items) {
    gradient.batch = items.end - items.begin;
    run_reduction_gradient(gradient);
    if (sums) sums->flush_sums();
    for (gradient_operand& each : gradient.tensors)
      if (each.data) each.data += gradient.batch * each.batch_stride;
  });
  if (sums) sums->finish();
  return 0;
}

const filter_family reduction_family = {
    .apply = [](const filter_record& f,
                const filter_call& call) { return reduction_filter_apply_batch(as_reduction(f), call); },
    .backward = backward,
    .destroy = [](filter_record* f) { reduction_filter_destroy(static_cast<reduction_filter*>(f)); },
    .dump = dump};

}  // namespace velt
