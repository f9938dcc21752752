#include "filters/fused_filter.h"
#include "filters/trace/traced_call.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"

#include <velt/arithmetic.h>

#include <algorithm>
#include <cstring>
#include <optional>

namespace velt {
namespace {

// The four entry points differ in the name that messages begin with.
struct entry {
  const char* name;
  int refuse(const char* reason) const { return velt::refuse("VELT Fused Filter%s%s", name, reason); }
  template <class... T> int refuse_when_dumping(format_for<T...> reason, T... values) const {
    return velt::refuse_when_dumping("VELT Fused Filter%s%s", name, reason.with(values...).c_str());
  }
  int skip_empty_batch() const { return refuse_when_dumping(" Warning: Batch size is 0, nothing to do"), 0; }
};
constexpr entry forward{""}, backward{" Backward"}, forward_multi{" Multi-Input"},
    backward_multi{" Backward Multi-Input"};

constexpr const char* wrong_filter =
    ": Error wrong filter, this function should only be used for a filter created with VELTFilterCreateFusedLayer";
constexpr const char* only_arithmetic = ": Error - only fused arithmetic and normalization is supported.";

bool is_fused(const filter_record& filter) {
  return filter.type == filter_type::fused_normalization || filter.type == filter_type::fused_quantization ||
         filter.type == filter_type::fused_arithmetic;
}

// One input, or several for arithmetic.
struct fused_inputs {
  size_t count;
  const void** data;
  const size_t* stride;
};

int apply_first(const fused_filter& filter, size_t batch_size, const fused_inputs& in, void* to, size_t stride) {
  return filter.type == filter_type::fused_arithmetic
             ? VELTArithmeticFilterApplyBatch(filter.first, batch_size, in.count, in.data, in.stride, to, stride)
             : VELTFilterApplyBatch(filter.first, batch_size, *in.data, *in.stride, to, stride);
}

int apply(const fused_filter& filter, size_t batch_size, const fused_inputs& in, void* out, size_t out_stride,
          bool training) {
  if (!can_address(batch_size, {out_stride})) return -1;
  const bool is_arithmetic = filter.type == filter_type::fused_arithmetic;
  const auto begin = [&](void* to, size_t stride) {
    if (apply_first(filter, batch_size, in, to, stride) == 0) return true;
    is_arithmetic ? forward_multi.refuse_when_dumping(": Error arithmetic filter apply failed")
                  : forward.refuse_when_dumping(": Error first filter apply failed");
    return false;
  };
  if (filter.in_place) {
    if (!begin(out, out_stride)) return -1;
    return filter.kind->apply(filter.second, {batch_size, out, out_stride, out, out_stride}, training);
  }
  const size_t stride = filter.between_stride;
  const call_memory items(filter.parameters, checked_mul(batch_size, stride), get_data_size(filter.between.data_type));
  if (!items.data) return forward.refuse_when_dumping(": Error malloc failed");
  if (!begin(items.data, stride)) return -1;
  return filter.kind->apply(filter.second, {batch_size, items.data, stride, out, out_stride}, training);
}

// A type of gradients that the first layer takes: any but fp16 if it is fully connected, else that of its output.
VELTDataType middle_type(const fused_filter& filter, VELTDataType given) {
  const bool takes_given = filter.first->type == filter_type::fully_connected && given != VELTDataTypeFloat16;
  return takes_given ? given : filter.between.data_type;
}

// The gradient of what is between the layers, for the length of a call.
struct middle_delta {
  std::optional<size_t> stride;
  call_memory memory;
  VELTNDArrayDescriptor descriptor;
  middle_delta(const fused_filter& filter, size_t batch_size, const VELTNDArrayDescriptor& out_delta)
      : stride(item_stride(out_delta)),
        memory(filter.parameters, checked_mul(stride, batch_size),
               get_data_size(middle_type(filter, out_delta.data_type))),
        descriptor(out_delta) {
    descriptor.flags = 0;
    descriptor.data = memory.data;
    descriptor.data_type = middle_type(filter, out_delta.data_type);
    if (memory.data) std::memset(memory.data, 0, batch_size * *stride * get_data_size(descriptor.data_type));
  }
};

// The output of the first layer, formed once more for the gradient of its activation.
struct middle_output {
  std::optional<call_memory> memory;     // only where there is one
  const void* data = nullptr;
  size_t stride = 0;
  bool is_there = true;
  middle_output(const fused_filter& filter, size_t batch_size, const fused_inputs& in) {
    if (!filter.has_activation) return;
    memory.emplace(filter.parameters, checked_mul(batch_size, filter.between_stride),
                   get_data_size(filter.between.data_type));
    data = memory->data, stride = filter.between_stride;
    is_there = data && apply_first(filter, batch_size, in, memory->data, stride) == 0;
  }
};

// Whether a forward call of arithmetic in place has replaced an input that is needed. An activation needs them all.
bool has_lost_input(const fused_filter& filter, const fused_inputs& in, const void* out) {
  const auto& first = static_cast<const arithmetic_filter&>(*filter.first);
  for (size_t i = 0; out && in.data && i < std::min(in.count, first.inputs()); ++i)
    if (in.data[i] == out && (filter.has_activation || first.inputs_read() >> i & 1)) return true;
  return false;
}

// The gradients of the second layer's parameters.
struct following_deltas {
  const VELTNDArrayDescriptor *beta = nullptr, *gamma = nullptr;
};

int refuse_missing(const entry& call, const char* name) {
  return call.refuse_when_dumping(
      ": Error %s delta pointer is NULL. backward computation of all active "
      "parameters must be done in a single function call. ",
      name);
}

int check_deltas(const entry& call, const fused_filter& filter, const following_deltas& deltas) {
  if (!deltas.beta && filter.kind->has_beta(filter.second)) return refuse_missing(call, "normalization beta");
  if (!deltas.gamma && filter.kind->has_gamma(filter.second)) return refuse_missing(call, "normalization gamma");
  return 0;
}

// What an empty batch leaves of the gradients.
void clear_parameters(const filter_record& record, size_t inputs, VELTNDArrayDescriptor** in_delta,
                      const VELTNDArrayDescriptor* const* of) {
  const bool is_arithmetic = record.type == filter_type::fused_arithmetic;
  if (of && is_arithmetic) zero_gradients({of[0], of[1]});
  if (of && record.type == filter_type::fused_normalization) {
    zero_gradients({of[0], of[2], of[3]});
    clear_bias(static_cast<const fused_filter&>(record).first, of[1]);
  }
  if (is_arithmetic)
    VELTArithmeticFilterApplyBackwardBatch(static_cast<const fused_filter&>(record).first, 0, inputs, nullptr, nullptr,
                                           in_delta, nullptr, nullptr, 0, nullptr, 0);
}

int apply_following_backward(const entry& call, const fused_filter& filter, size_t batch_size, const void* out,
                             size_t out_stride, const VELTNDArrayDescriptor& out_delta, size_t out_delta_stride,
                             const following_deltas& deltas, const middle_delta& middle) {
  if (!can_address(batch_size, {out_stride, out_delta_stride})) return -1;
  const filter_call own{batch_size, nullptr, 0, const_cast<void*>(out), out_stride};
  const filter_gradients gradients{&middle.descriptor, *middle.stride, &out_delta, out_delta_stride, nullptr, nullptr};
  if (filter.kind->backward(filter.second, own, gradients, deltas.beta, deltas.gamma) == 0) return 0;
  return call.refuse_when_dumping(": Error normalization backward failed");
}

}  // namespace
}  // namespace velt

using namespace velt;

int VELTFusedFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                              size_t out_stride, bool training) {
  if (!filter) return forward.refuse(": Error filter is NULL");
  if (batch_size == 0) return forward.skip_empty_batch();
  const filter_record& record = *as_record(filter);
  if (!is_fused(record)) return forward.refuse_when_dumping(wrong_filter);
  dump_call(record, {batch_size, in, in_stride, out, out_stride}, {}, {.training = training});
  const traced_call trace("Filter", &record, "FWD", batch_size);
  if (record.type == filter_type::fused_arithmetic)
    return VELTFusedFilterApplyMultiInputBatch(filter, batch_size, 1, &in, &in_stride, out, out_stride, training);
  return apply(static_cast<const fused_filter&>(record), batch_size, {1, &in, &in_stride}, out, out_stride, training);
}

int VELTFusedFilterApplyMultiInputBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs, const void** in,
                                        const size_t* in_stride, void* out, size_t out_stride, bool training) {
  if (!filter) return forward_multi.refuse(": Error filter is NULL");
  const filter_record& record = *as_record(filter);
  const traced_call trace("Filter", &record, "FWD", batch_size);
  if (batch_size == 0) return forward_multi.skip_empty_batch();
  if (record.type != filter_type::fused_arithmetic) return forward_multi.refuse_when_dumping(only_arithmetic);
  return apply(static_cast<const fused_filter&>(record), batch_size, {number_of_inputs, in, in_stride}, out, out_stride,
               training);
}

int VELTFusedFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                      VELTNDArrayDescriptor* in_delta, size_t in_delta_stride, const void* out,
                                      size_t out_stride, const VELTNDArrayDescriptor* out_delta,
                                      size_t out_delta_stride, VELTNDArrayDescriptor** delta_parameters) {
  if (!filter) return backward.refuse(": Error filter is NULL");
  const filter_record& record = *as_record(filter);
  if (batch_size == 0) return clear_parameters(record, 1, &in_delta, delta_parameters), backward.skip_empty_batch();
  if (!out_delta) return backward.refuse(": output delta is NULL");
  if (!delta_parameters) return backward.refuse(": Error delta_parameters is NULL");
  if (record.type == filter_type::fused_quantization)
    return backward.refuse_when_dumping(": Error - fused compute and quantization gradient is not support ");
  if (record.type == filter_type::fused_arithmetic)
    return VELTFusedFilterApplyBackwardMultiInputBatch(filter, batch_size, 1, &in, &in_stride, &in_delta,
                                                       &in_delta_stride, out, out_stride, out_delta, out_delta_stride,
                                                       delta_parameters);
  if (record.type != filter_type::fused_normalization) return backward.refuse_when_dumping(wrong_filter);
  dump_call(record, {batch_size, in, in_stride, const_cast<void*>(out), out_stride}, {in_delta});
  const traced_call trace("FusedFilter", &record, "BWD", batch_size);

  const auto& fused = static_cast<const fused_filter&>(record);
  VELTNDArrayDescriptor *const weights_delta = delta_parameters[0], *const bias_delta = delta_parameters[1];
  const following_deltas deltas{delta_parameters[2], delta_parameters[3]};
  if (!weights_delta) return refuse_missing(backward, "Weight");
  if (!bias_delta && fused.has_bias) return refuse_missing(backward, "bias");
  if (check_deltas(backward, fused, deltas) != 0) return -1;
  const middle_delta middle(fused, batch_size, *out_delta);
  if (!middle.memory.data || apply_following_backward(backward, fused, batch_size, out, out_stride, *out_delta,
                                                      out_delta_stride, deltas, middle) != 0)
    return -1;
  const middle_output between(fused, batch_size, {1, &in, &in_stride});
  if (!between.is_there) return -1;
  return VELTFilterApplyBackwardBatch(fused.first, batch_size, in, in_stride, in_delta, in_delta_stride, between.data,
                                      between.stride, &middle.descriptor, *middle.stride, weights_delta, bias_delta);
}

int VELTFusedFilterApplyBackwardMultiInputBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                                const void** in, const size_t* in_stride,
                                                VELTNDArrayDescriptor** in_delta, const size_t* in_delta_stride,
                                                const void* out, size_t out_stride,
                                                const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                                VELTNDArrayDescriptor** delta_parameters) {
  if (!filter) return backward_multi.refuse(": Error filter is NULL");
  const filter_record& record = *as_record(filter);
  const traced_call trace("Filter", &record, "BWD", batch_size);
  if (batch_size == 0)
    return clear_parameters(record, number_of_inputs, in_delta, delta_parameters), backward_multi.skip_empty_batch();
  if (!out_delta) return backward_multi.refuse(": output delta is NULL");
  if (record.type != filter_type::fused_arithmetic) return backward_multi.refuse_when_dumping(only_arithmetic);

  const auto& fused = static_cast<const fused_filter&>(record);
  following_deltas deltas;
  if (delta_parameters) deltas = {delta_parameters[0], delta_parameters[1]};
  if (check_deltas(backward_multi, fused, deltas) != 0) return -1;
  if (has_lost_input(fused, {number_of_inputs, in, in_stride}, out))
    return backward_multi.refuse(": the gradient needs an input which the output has replaced");
  const middle_delta middle(fused, batch_size, *out_delta);
  if (!middle.memory.data) return refuse("VELT Arithmetic Backward Multi-Input: failed to allocate memory");
  if (apply_following_backward(backward_multi, fused, batch_size, out, out_stride, *out_delta, out_delta_stride, deltas,
                               middle) != 0)
    return -1;
  const middle_output between(fused, batch_size, {number_of_inputs, in, in_stride});
  if (!between.is_there) return -1;
  return VELTArithmeticFilterApplyBackwardBatch(fused.first, batch_size, number_of_inputs, in, in_stride, in_delta,
                                                in_delta_stride, between.data, between.stride, &middle.descriptor,
                                                *middle.stride);
}
