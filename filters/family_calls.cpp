// Entry points of families that take other arguments than the generic calls do.
#include "filters/composed_filters.h"
#include "filters/trace/traced_call.h"
#include "foundation/config.h"
#include "ops/contraction/classic/contraction_filter.h"
#include "ops/copy/classic/copy_filter.h"

#include <velt/tensors.h>

namespace velt {
namespace {

struct two_inputs {
  size_t batch_size, a_stride, b_stride, out_stride;
};

text<100> describe_batch(const two_inputs& call) {
  return call.batch_size > 1 ? text<100>("-B %zu -IABS %zu -IBBS %zu -OS %zu ", call.batch_size, call.a_stride,
                                         call.b_stride, call.out_stride)
                             : text<100>();
}

void dump_two_inputs(const filter_record& filter, const text<100>& about) {
  if (filter.type == filter_type::contraction) return contraction_family.dump(filter, {}, about.c_str());
  platform::log(
      text<256>("VELT Log Filter: invalid two input filter id %u", static_cast<uint32_t>(filter.type)).c_str());
}

int refuse_one_input() { return refuse("Tensor Contraction filter only expects one input"); }

}  // namespace
}  // namespace velt

using namespace velt;

// --- Contractions of two tensors -----------------------------------------------------------------------------

int VELTFilterApplyTwoInput(VELTFilter filter, const void* inA, const void* inB, void* out) {
  return VELTFilterApplyTwoInputBatch(filter, 1, inA, 0, inB, 0, out, 0);
}

int VELTFilterApplyTwoInputBatch(VELTFilter filter, size_t batch_size, const void* inA, size_t inA_stride,
                                 const void* inB, size_t inB_stride, void* out, size_t out_stride) {
  if (!filter || !out) return refuse("VELTFilterApplyTwoInputBatch: invalid argument");
  if (batch_size == 0) return 0;
  if (!can_address(batch_size, {inA_stride, inB_stride, out_stride})) return refuse("VELT Apply: invalid batch size");
  const filter_record& record = unwrap(*as_record(filter));
  if (get_global_config().parameter_dumps)
    dump_two_inputs(record, describe_batch({batch_size, inA_stride, inB_stride, out_stride}));
  const traced_call trace("Filter", &record, "FWD", batch_size);
  if (record.type != filter_type::contraction) return refuse("invalid filter or incorrect number of inputs");
  const auto& contraction = static_cast<const tensor_contraction_filter&>(record);
  if (tensor_contraction_input_count(contraction) != 2) return refuse_one_input();
  return tensor_contraction_apply(contraction, batch_size, inA, inA_stride, inB, inB_stride, out, out_stride);
}

int VELTFilterApplyBackwardTwoInputBatch(VELTFilter filter, size_t batch_size, const void* inA, size_t inA_stride,
                                         const VELTNDArrayDescriptor* inA_delta, size_t inA_delta_stride,
                                         const void* inB, size_t inB_stride, const VELTNDArrayDescriptor* inB_delta,
                                         size_t inB_delta_stride, const void*, size_t out_stride,
                                         const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                         const VELTNDArrayDescriptor* weights_delta,
                                         const VELTNDArrayDescriptor* bias_delta) {
  if (!filter) return refuse("VELTFilterApplyBackwardTwoInputBatch: invalid argument");
  if (batch_size == 0) return 0;
  if (!can_address(batch_size, {inA_stride, inA_delta_stride, inB_stride, inB_delta_stride, out_delta_stride}))
    return refuse("VELT Apply: invalid batch size");
  const filter_record& record = *as_record(filter);
  if (get_global_config().parameter_dumps)
    dump_two_inputs(record, describe_batch({batch_size, inA_stride, inB_stride, out_stride})
                                .append("%s%s%s%s", inA_delta ? "-IAdelta " : "", inB_delta ? "-IBdelta " : "",
                                        weights_delta ? "-Wdelta " : "", bias_delta ? "-Bdelta " : ""));
  const traced_call trace("Filter", &record, "BWD", batch_size);
  if (record.type != filter_type::contraction) return refuse("Invalid filter");
  if (weights_delta) return refuse("Two-input Tensor Contraction filter has no weights");
  if (bias_delta) return refuse("Tensor Contraction filter has no bias");
  const auto& contraction = static_cast<const tensor_contraction_filter&>(record);
  if (tensor_contraction_input_count(contraction) != 2) return refuse_one_input();
  return tensor_contraction_apply_backward(
      contraction, batch_size, {inA, inA_stride, inA_delta, inA_delta_stride, accumulates(inA_delta) ? 1.0f : 0.0f},
      {inB, inB_stride, inB_delta, inB_delta_stride, accumulates(inB_delta) ? 1.0f : 0.0f}, out_delta,
      out_delta_stride);
}

// --- Permutations --------------------------------------------------------------------------------------------

int VELTPermuteFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const VELTNDArrayDescriptor* in_delta,
                                        size_t in_delta_stride, const VELTNDArrayDescriptor* out_delta,
                                        size_t out_delta_stride) {
  if (!filter) return refuse("VELT Permute Filter: filter is NULL");
  if (batch_size == 0) return refuse_when_dumping("VELT Permute Filter Warning: Batch size is 0, nothing to do", 0);
  if (!in_delta) return refuse("VELT Permute Filter: input delta is NULL");
  if (!out_delta) return refuse("VELT Permute Filter: output delta is NULL");
  if (!in_delta->data) return refuse("VELT Permute Filter: input delta data pointer is NULL");
  if (!out_delta->data) return refuse("VELT Permute Filter: output delta data pointer is NULL");
  if (in_delta->data == out_delta->data) return refuse("VELT Permute Filter: inplace gradient is not supported");
  const filter_record& record = *as_record(filter);
  if (record.type != filter_type::copysum) return refuse("Invalid filter");
  if (!can_address(batch_size, {in_delta_stride, out_delta_stride})) return refuse("VELT Apply: invalid batch size");
  dump_call(record, {.batch_size = batch_size}, {in_delta, in_delta_stride, out_delta, out_delta_stride});
  const traced_call trace("Permute", &record, "BWD", batch_size);
  return apply_copysum_backward(static_cast<const copysum_filter&>(record), batch_size, in_delta, in_delta_stride,
                                out_delta, out_delta_stride);
}
