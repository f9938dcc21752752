// What all classic layers have in common. Each layer is a struct that begins with its type (`filter_record`). Each
// family of layers has a table of functions (`filter_family`), through which the interface's entry points call its
// layers. `filters/families.cpp` lists the families.
#pragma once

#include "foundation/config.h"
#include "foundation/memory.h"
#include "foundation/message.h"

#include <velt/filter.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// The types of layers. `lstm` and `affine_grid_sample` have no layer objects, only functions that are called directly.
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

// The arguments of a call. Strides are the distances between the batch items, in elements.
struct filter_call {
  size_t batch_size = 0;
  const void* in = nullptr;
  size_t in_stride = 0;
  void* out = nullptr;                       // in a backward call, the output of the forward call
  size_t out_stride = 0;
};

// The further arguments of a backward call.
struct filter_gradients {
  const VELTNDArrayDescriptor* in_delta = nullptr;
  size_t in_delta_stride = 0;
  const VELTNDArrayDescriptor* out_delta = nullptr;
  size_t out_delta_stride = 0;
  const VELTNDArrayDescriptor* weights_delta = nullptr;
  const VELTNDArrayDescriptor* bias_delta = nullptr;
};

// Whether a gradient is accumulated, that is, added to the content of its buffer.
inline bool accumulates(const VELTNDArrayDescriptor* delta) {
  return delta && delta->flags & VELTNDArrayFlagBackpropAccumulate;
}

// Frees a layer that `filter_alloc` has allocated, with the functions in the layer's own parameters. Null is ignored.
template <class Filter> void free_filter(filter_record* filter) {
  if (!filter) return;
  const auto parameters = static_cast<Filter*>(filter)->parameters;
  filter_free(&parameters, filter);
}

// Returns how many threads a layer may use: as many as its parameters say, or one per core.
inline size_t thread_count_of(const filter_parameters& parameters) {
  return thread_count_for(parameters.thread_count);
}

// Sums of 16-bit elements are accumulated in 16 bits only if both of these flags are set.
constexpr VELTFlags narrow_sums = 0x300000;
inline bool keeps_narrow_sums(const filter_parameters& parameters) {
  return (parameters.flags & narrow_sums) == narrow_sums;
}

// The functions of a family of layers. Null means that the family doesn't have the function: calls are rejected, and
// traces leave it out.
struct filter_family {
  // Return 0, or the family's own failure value after a message. The entry points have already handled null filters,
  // null outputs, null output gradients and empty batches.
  int (*apply)(const filter_record&, const filter_call&) = nullptr;
  int (*backward)(const filter_record&, const filter_call&, const filter_gradients&) = nullptr;
  void (*destroy)(filter_record*) = nullptr;

  // Access to the state that a layer keeps between its calls.
  size_t (*state_size)(const filter_record&) = nullptr;
  int (*get_state)(const filter_record&, void* state) = nullptr;
  int (*set_state)(filter_record&, const void* state) = nullptr;
  VELTNDArrayDescriptor (*pointer)(filter_record&, VELTPointerTarget) = nullptr;

  // `dump` logs one line about a call, if parameter dumps are on. `about` describes the call and is written before the
  // parameters, which end the line (see foundation/filter_text.h). `summarize` writes a few words about the layer, for
  // trace marks.
  void (*dump)(const filter_record&, const filter_call&, const char* about) = nullptr;
  void (*summarize)(const filter_record&, text<200>&) = nullptr;
};

}  // namespace velt
