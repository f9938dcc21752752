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
    return report_failure<false>("VELT Reduction Create: Invalid reduction function %u\n", layer.function);
  if (!supports_reduction(layer.function, layer.i_desc.data_type, layer.o_desc.data_type))
    return report_failure<false>("VELT Reduction: Unsupported data type combination for %u\n", layer.function);
  return !layer.w_desc.data || layer.w_desc.data_type == layer.i_desc.data_type ||
         report_failure<false>("VELT Reduction Create: weight data type does not match input\n");
}

// Returns whether all tensors of a reduction have the same layout. Direct calls, which don't create a layer, only
// require the same rank. Logs an error if the layouts or ranks differ.
bool check_ranks(const reduction_layer_parameters& layer, bool is_direct_call, const reduction& args) {
  const auto has_same_rank = [&](const VELTNDArrayDescriptor& descriptor, const view& operand, const char* name) {
    return (is_direct_call ? operand.rank == args.input.rank : descriptor.layout == layer.i_desc.layout) ||
           report_failure<false>(
               "VELT Reduction Create: i_desc and %s must have the same number of dimensions (%zu vs %zu)", name,
               args.input.rank, operand.rank);
  };
  return has_same_rank(layer.o_desc, args.output, "o_desc") &&
         (!layer.w_desc.data || has_same_rank(layer.w_desc, args.weights, "w_desc"));
}

// Finds the axes that are reduced: those along which the output has size 1, but the input doesn't. Logs an error and
// returns false if sizes don't match. If tensors are packed, error messages number the axes from the innermost one.
bool find_reduced_axes(reduction& args, bool is_packed, bool is_direct_call) {
  size_t reduced_count = 0;
  for (size_t i = 0; i < args.input.rank; ++i) {
    const size_t k = is_packed && args.innermost == innermost_axis::last ? args.input.rank - 1 - i : i;
    const size_t input_size = args.input.size[k], output_size = args.output.size[k];
    if (args.weights.data && args.weights.size[k] != input_size)
      return report_failure<false>(
          "VELT Reduction Create: i_desc and w_desc dimensions must have the same size (dimension %zu: %zu vs "
          "%zu)",
          i, input_size, args.weights.size[k]);
    if (output_size == 1 && input_size != 1) {
      args.reduced_axes |= 1u << k;
      ++reduced_count;
    } else if (is_direct_call && input_size < output_size) {
      return report_failure<false>(
          "VELT Reduction Direct Apply: Size of the dimensions of the output can not be greater than the size "
          "of the input\n");
    } else if (input_size != output_size) {
      return report_failure<false>(
          "VELT Reduction Create: i_desc and o_desc dimensions must have the same size, or o_desc.size[d] must "
          "be 1 to indicate reduction (dimension %zu: %zu vs %zu)",
          i, input_size, output_size);
    }
  }
  if (!returns_indices(args.function) || reduced_count == 0) return true;
  const char* const call_name = is_direct_call ? "Direct Apply" : "Create";
  if (reduced_count > 1)
    return report_failure<false>("VELT Reduction %s: ArgMin/ArgMax reduction is only supported on a single axis",
                                 call_name);
  return can_hold_indices(args.output.data_type, args.input.size[std::countr_zero(args.reduced_axes)]) ||
         report_failure<false>("VELT Reduction %s: %s", call_name, index_type_too_small);
}

// Converts the parameters of a reduction to `args`, for a layer or for a direct call, which doesn't create a layer.
// Logs an error and returns false if the parameters are invalid.
bool prepare_reduction(const reduction_layer_parameters& layer, size_t threads, bool is_direct_call, reduction& args) {
  args.function = layer.function;
  args.epsilon = layer.epsilon;
  args.threads = threads;
  if (ndarray_to_canonical(layer.i_desc, args.input) != 0 || ndarray_to_canonical(layer.o_desc, args.output) != 0 ||
      !check_types(layer) || (layer.w_desc.data && ndarray_to_canonical(layer.w_desc, args.weights) != 0) ||
      !check_ranks(layer, is_direct_call, args))
    return false;
  const view& input = args.input;
  args.innermost =
      input.rank != 0 && input.stride[0] > input.stride[input.rank - 1] ? innermost_axis::last : innermost_axis::first;
  const bool are_packed = is_packed(input, args.innermost) && is_packed(args.output, args.innermost);
  if (!find_reduced_axes(args, are_packed, is_direct_call)) return false;
  args.sum_order = classic_layer_sum_order(are_packed, args.input, args.output);
  return true;
}

}  // namespace

reduction_filter* reduction_filter_create(const reduction_layer_parameters& layer,
                                          const filter_parameters* parameters) {
  void* const memory = filter_alloc(parameters, sizeof(reduction_filter));
  if (!memory) return nullptr;
  auto* const filter = new (memory) reduction_filter{{filter_type::reduction}, {}, {}};
  if (parameters) filter->parameters = *parameters;
  if (prepare_reduction(layer, layer_thread_count(filter->parameters), false, filter->args)) return filter;
  filter_free(parameters, memory);
  return nullptr;
}

void reduction_filter_destroy(reduction_filter* filter) { free_filter<reduction_filter>(filter); }

int reduction_filter_apply_batch(const reduction_filter& filter, const filter_call& call) {
  if (!call.in || !call.out) return report_failure("VELT Reduction Apply: Both input and output must non-NULL");
  reduction args = filter.args;
  args.input = add_batch_dimension(args.input, call.batch_size, call.in_stride);
  args.output = add_batch_dimension(args.output, call.batch_size, call.out_stride);
  if (args.weights.data) args.weights = add_batch_dimension(args.weights, call.batch_size, 0);
  args.input.data = const_cast<void*>(call.in);
  args.output.data = call.out;
  reduce(args);
  return 0;
}

int reduction_direct_apply(const reduction_layer_parameters& layer, const filter_parameters* parameters) {
  reduction args;
  if (!prepare_reduction(layer, layer_thread_count(parameters ? *parameters : filter_parameters{}), true, args))
    return -1;
  if (element_count(args.output) == 0) return 0;
  if (!args.output.data || (!args.input.data && element_count(args.input) != 0))
    return report_failure("VELT Reduction Apply: Both input and output must non-NULL");
  reduce(args);
  return 0;
}

}  // namespace velt
