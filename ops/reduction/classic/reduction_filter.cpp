#include "ops/reduction/classic/reduction_filter.h"

#include "foundation/index_types.h"
#include "foundation/layout.h"
#include "foundation/memory.h"

#include <bit>
#include <new>

namespace velt {
namespace {

bool check_types(const reduction_layer_parameters& layer) {
  if (!find_reduction_function(layer.function))
    return refuse<false>("VELT Reduction Create: Invalid reduction function %u\n", layer.function);
  if (!has_reduction(layer.function, layer.i_desc.data_type, layer.o_desc.data_type))
    return refuse<false>("VELT Reduction: Unsupported data type combination for %u\n", layer.function);
  return !layer.w_desc.data || layer.w_desc.data_type == layer.i_desc.data_type ||
         refuse<false>("VELT Reduction Create: weight data type does not match input\n");
}

// Layers want one layout for all tensors, their direct form as many dimensions.
bool check_ranks(const reduction_layer_parameters& layer, bool direct, const reduction& work) {
  const auto fits = [&](const VELTNDArrayDescriptor& descriptor, const view& tensor, const char* name) {
    return (direct ? tensor.rank == work.input.rank : descriptor.layout == layer.i_desc.layout) ||
           refuse<false>("VELT Reduction Create: i_desc and %s must have the same number of dimensions (%zu vs %zu)",
                         name, work.input.rank, tensor.rank);
  };
  return fits(layer.o_desc, work.output, "o_desc") &&
         (!layer.w_desc.data || fits(layer.w_desc, work.weights, "w_desc"));
}

// Finds the reduced dimensions. Messages count dimensions from the fastest one where tensors are packed.
bool find_reduced(reduction& work, bool packed, bool direct) {
  size_t reduced = 0;
  for (size_t i = 0; i < work.input.rank; ++i) {
    const size_t k = packed && work.innermost == fastest::last ? work.input.rank - 1 - i : i;
    const size_t in = work.input.size[k], out = work.output.size[k];
    if (work.weights.data && work.weights.size[k] != in)
      return refuse<false>(
          "VELT Reduction Create: i_desc and w_desc dimensions must have the same size (dimension %zu: %zu vs "
          "%zu)",
          i, in, work.weights.size[k]);
    if (out == 1 && in != 1) {
      work.covered |= 1u << k;
      ++reduced;
    } else if (direct && in < out) {
      return refuse<false>(
          "VELT Reduction Direct Apply: Size of the dimensions of the output can not be greater than the size "
          "of the input\n");
    } else if (in != out) {
      return refuse<false>(
          "VELT Reduction Create: i_desc and o_desc dimensions must have the same size, or o_desc.size[d] must "
          "be 1 to indicate reduction (dimension %zu: %zu vs %zu)",
          i, in, out);
    }
  }
  if (!finds_position(work.function) || reduced == 0) return true;
  const char* const call = direct ? "Direct Apply" : "Create";
  if (reduced > 1)
    return refuse<false>("VELT Reduction %s: ArgMin/ArgMax reduction is only supported on a single axis", call);
  return can_hold_indices(work.output.data_type, work.input.size[std::countr_zero(work.covered)]) ||
         refuse<false>("VELT Reduction %s: %s", call, index_type_too_small);
}

// What a layer and its direct form have in common. False, with a message, for a layer that is not sound.
bool analyze(const reduction_layer_parameters& layer, size_t threads, bool direct, reduction& work) {
  work.function = layer.function;
  work.epsilon = layer.epsilon;
  work.threads = threads;
  if (ndarray_to_canonical(layer.i_desc, work.input) != 0 || ndarray_to_canonical(layer.o_desc, work.output) != 0 ||
      !check_types(layer) || (layer.w_desc.data && ndarray_to_canonical(layer.w_desc, work.weights) != 0) ||
      !check_ranks(layer, direct, work))
    return false;
  const view& in = work.input;
  work.innermost = in.rank != 0 && in.stride[0] > in.stride[in.rank - 1] ? fastest::last : fastest::first;
  const bool packed = is_packed(in, work.innermost) && is_packed(work.output, work.innermost);
  if (!find_reduced(work, packed, direct)) return false;
  work.order = order_of_layers(packed, work.input, work.output);
  return true;
}

}  // namespace

reduction_filter* reduction_filter_create(const reduction_layer_parameters& layer,
                                          const filter_parameters* parameters) {
  void* const memory = filter_alloc(parameters, sizeof(reduction_filter));
  if (!memory) return nullptr;
  auto* const filter = new (memory) reduction_filter{{filter_type::reduction}, {}, {}};
  if (parameters) filter->parameters = *parameters;
  if (analyze(layer, thread_count_of(filter->parameters), false, filter->work)) return filter;
  filter_free(parameters, memory);
  return nullptr;
}

void reduction_filter_destroy(reduction_filter* filter) { free_filter<reduction_filter>(filter); }

int reduction_filter_apply_batch(const reduction_filter& filter, const filter_call& call) {
  if (!call.in || !call.out) return refuse("VELT Reduction Apply: Both input and output must non-NULL");
  reduction work = filter.work;
  work.input = with_batch(work.input, call.batch_size, call.in_stride);
  work.output = with_batch(work.output, call.batch_size, call.out_stride);
  if (work.weights.data) work.weights = with_batch(work.weights, call.batch_size, 0);
  work.input.data = const_cast<void*>(call.in);
  work.output.data = call.out;
  reduce(work);
  return 0;
}

int reduction_direct_apply(const reduction_layer_parameters& layer, const filter_parameters* parameters) {
  reduction work;
  if (!analyze(layer, thread_count_of(parameters ? *parameters : filter_parameters{}), true, work)) return -1;
  if (element_count(work.output) == 0) return 0;
  if (!work.output.data || (!work.input.data && element_count(work.input) != 0))
    return refuse("VELT Reduction Apply: Both input and output must non-NULL");
  reduce(work);
  return 0;
}

}  // namespace velt
