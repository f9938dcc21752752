// The common part of all classic layers, which are layers that run without a graph. The struct of each layer begins
// with a `filter_record`, which holds the layer's type. Each family of layers has a `filter_functions`, a table of
// functions through which the C interface calls the layers. `filters/families.cpp` lists the families.
#pragma once

#include "foundation/config.h"
#include "foundation/memory.h"
#include "foundation/message.h"

#include <velt/filter.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// The types of classic layers. `lstm` and `affine_grid_sample` have no layer objects: their C functions compute
// directly.
enum class filter_type : uint32_t {
  specialized_convolution = 1,
  fully_connected,
  pooling,
  dft_convolution,
  variant_convolution,
  activation,
  winograd_convolution,
  convolution,
  transposed_convolution,
  wrapper,
  sparse_fully_connected,
  convolution_v2,
  sparse_convolution,
  loss,
  batch_normalization,
  instance_normalization,
  layer_normalization,
  group_normalization,
  fused_normalization,
  dropout,
  contraction,
  resize,
  lstm,
  arithmetic,
  copysum,
  multihead_attention,
  depthwise_convolution,
  reduction,
  padding,
  padded_convolution,
  tiny_fully_connected,
  embedding,
  fused_quantization,
  sparse_embedding,
  fused_arithmetic,
  vector_transposed_convolution,
  customized_convolution,
  affine_grid_sample
};

struct filter_record { filter_type type; };

// The arguments of a call to a layer. Strides are the distances between batch items, in elements.
struct filter_call {
  size_t batch_size = 0;
  const void* in = nullptr;
  size_t in_stride = 0;
  void* out = nullptr;                       // in a backward call: the output of the forward call
  size_t out_stride = 0;
};

// The gradients that a backward call reads and writes.
struct filter_gradients {
  const VELTNDArrayDescriptor* in_delta = nullptr;
  size_t in_delta_stride = 0;
  const VELTNDArrayDescriptor* out_delta = nullptr;
  size_t out_delta_stride = 0;
  const VELTNDArrayDescriptor* weights_delta = nullptr;
  const VELTNDArrayDescriptor* bias_delta = nullptr;
};

// Whether a gradient is added to the previous contents of its buffer.
inline bool is_accumulated_gradient(const VELTNDArrayDescriptor* delta) {
  return delta && delta->flags & VELTNDArrayFlagBackpropAccumulate;
}

// Frees a layer that `filter_alloc` has allocated, using the allocation functions in the layer's parameters. Null is
// ignored.
template <class Filter> void free_filter(filter_record* filter) {
  if (!filter) return;
  const auto parameters = static_cast<Filter*>(filter)->parameters;
  filter_free(&parameters, filter);
}

// Returns the number of threads that a layer may use: `thread_count` of its parameters, or one per core if that is 0.
inline size_t layer_thread_count(const filter_parameters& parameters) {
  return resolve_thread_count(parameters.thread_count);
}

// The flags that allow a layer to accumulate sums of 16-bit elements in 16 bits. Both must be set.
constexpr VELTFlags narrow_accumulation_flags = 0x300000;
inline bool accumulates_in_16_bits(const filter_parameters& parameters) {
  return (parameters.flags & narrow_accumulation_flags) == narrow_accumulation_flags;
}

// The functions of a family of layers. If a function is null, the family doesn't support it: calls are rejected, and
// traces omit it.
struct filter_functions {
  // `apply` computes the layer, and `backward` its gradients. Both return 0 on success. Otherwise, they log an error
  // and return the failure value of the layer's family. Callers have already handled null filters, null outputs, null
  // output gradients and empty batches.
  int (*apply)(const filter_record&, const filter_call&) = nullptr;
  int (*backward)(const filter_record&, const filter_call&, const filter_gradients&) = nullptr;
  void (*destroy)(filter_record*) = nullptr;

  // Functions that read and write the state that a layer keeps between its calls.
  size_t (*state_size)(const filter_record&) = nullptr;
  int (*get_state)(const filter_record&, void* state) = nullptr;
  int (*set_state)(filter_record&, const void* state) = nullptr;
  VELTNDArrayDescriptor (*get_pointer)(filter_record&, VELTPointerTarget) = nullptr;

  // `log_call` logs one line about a call, if `global_config::verbose` is set: a description of the layer, then
  // `call_text`, which describes the call, and the parameters (see foundation/filter_text.h). `append_summary` writes a
  // short description of the layer for trace marks.
  void (*log_call)(const filter_record&, const filter_call&, const char* call_text) = nullptr;
  void (*append_summary)(const filter_record&, text<200>&) = nullptr;
};

}  // namespace velt
