#include "ops/reduction/classic/reduction_filter.h"

#include "foundation/index_types.h"
#include "foundation/layout.h"
#include "foundation/memory.h"

#include <bit>
#include <new>

namespace velt {
namespace {

// How the caller uses the parameters. A direct call doesn't create a layer.
enum class reduction_usage : uint8_t { layer, direct_call };

// Logs an error and returns false if the function or a type isn't supported.
bool check_types(const reduction_layer_parameters& layer) {
  if (!find_reduction_function(layer.function))
    return report_failure<false>("VELT Reduction Create: Invalid reduction function %u\n", layer.function);
  if (!supports_reduction(layer.function, layer.i_desc.data_type, layer.o_desc.data_type))
    return report_failure<false>("VELT Reduction: Unsupported data type combination for %u\n", layer.function);
  if (layer.w_desc.data && layer.w_desc.data_type != layer.i_desc.data_type)
    return report_failure<false>("VELT Reduction Create: weight data type does not match input\n");
  return true;
}

// Returns whether all tensors of a reduction have the same layout. Direct calls only require the same rank. Logs an
// error if the layouts or ranks differ.
bool check_ranks(const reduction_layer_parameters& layer, reduction_usage usage, const reduction& args) {
  const auto matches_input = [&](const VELTNDArrayDescriptor& descriptor, const view& operand) {
    if (usage == reduction_usage::direct_call) return operand.rank == args.input.rank;
    return descriptor.layout == layer.i_desc.layout;
  };
  const auto report_mismatch = [&](const char* name, const view& operand) {
    return report_failure<false>(
        "VELT Reduction Create: i_desc and %s must have the same number of dimensions (%zu vs %zu)", name,
        args.input.rank, operand.rank);
  };
  if (!matches_input(layer.o_desc, args.output)) return report_mismatch("o_desc", args.output);
  if (layer.w_desc.data && !matches_input(layer.w_desc, args.weights)) return report_mismatch("w_desc", args.weights);
  return true;
}

// Logs an error and returns false if the tensors have invalid sizes along an axis. `axis_number` is the number of the
// axis in messages.
bool check_sizes(const reduction& args, size_t axis, size_t axis_number, reduction_usage usage) {
  const size_t input_size = args.input.size[axis], output_size = args.output.size[axis];
  if (args.weights.data && args.weights.size[axis] != input_size)
    return report_failure<false>(
        "VELT Reduction Create: i_desc and w_desc dimensions must have the same size (dimension %zu: %zu vs "
        "%zu)",
        axis_number, input_size, args.weights.size[axis]);
  const bool is_reduced = output_size == 1;
  if (is_reduced || output_size == input_size) return true;
  if (usage == reduction_usage::direct_call && input_size < output_size)
    return report_failure<false>(
        "VELT Reduction Direct Apply: Size of the dimensions of the output can not be greater than the size "
        "of the input\n");
  return report_failure<false>(
      "VELT Reduction Create: i_desc and o_desc dimensions must have the same size, or o_desc.size[d] must "
      "be 1 to indicate reduction (dimension %zu: %zu vs %zu)",
      axis_number, input_size, output_size);
}

// Logs an error and returns false if argmin or argmax can't return indices for the reduced axes.
bool check_indices(const reduction& args, reduction_usage usage) {
  const char* const call_name = usage == reduction_usage::direct_call ? "Direct Apply" : "Create";
  const int reduced_count = std::popcount(args.reduced_axes);
  if (reduced_count == 0) return true;
  if (reduced_count > 1)
    return report_failure<false>("VELT Reduction %s: ArgMin/ArgMax reduction is only supported on a single axis",
                                 call_name);
  const int reduced_axis = std::countr_zero(args.reduced_axes);
  if (!can_hold_indices(args.output.data_type, args.input.size[reduced_axis]))
    return report_failure<false>("VELT Reduction %s: %s", call_name, index_type_too_small);
  return true;
}

// Finds the axes that are reduced: those along which the output has size 1, but the input doesn't. Logs an error and
// returns false if sizes don't match. If tensors are packed, error messages number the axes from the innermost one.
bool find_reduced_axes(reduction& args, bool is_packed, reduction_usage usage) {
  const size_t rank = args.input.rank;
  const bool is_last_axis_first = is_packed && args.innermost == innermost_axis::last;
  for (size_t i = 0; i < rank; ++i) {
    const size_t axis = is_last_axis_first ? rank - 1 - i : i;
    if (!check_sizes(args, axis, i, usage)) return false;
    const bool is_reduced = args.output.size[axis] == 1 && args.input.size[axis] != 1;
    if (is_reduced) args.reduced_axes |= 1u << axis;
  }
  return !returns_indices(args.function) || check_indices(args, usage);
}

// Converts the parameters of a reduction to `args`. Logs an error and returns false if the parameters are invalid.
bool prepare_reduction(const reduction_layer_parameters& layer, size_t threads, reduction_usage usage,
                       reduction& args) {
  args.function = layer.function;
  args.epsilon = layer.epsilon;
  args.threads = threads;
  if (ndarray_to_canonical(layer.i_desc, args.input) != 0) return false;
  if (ndarray_to_canonical(layer.o_desc, args.output) != 0) return false;
  if (!check_types(layer)) return false;
  if (layer.w_desc.data && ndarray_to_canonical(layer.w_desc, args.weights) != 0) return false;
  if (!check_ranks(layer, usage, args)) return false;

  const view& input = args.input;
  const bool is_last_axis_innermost = input.rank != 0 && input.stride[0] > input.stride[input.rank - 1];
  args.innermost = is_last_axis_innermost ? innermost_axis::last : innermost_axis::first;
  // affects the order of additions, and how messages number the axes
  const bool are_packed = is_packed(input, args.innermost) && is_packed(args.output, args.innermost);
  if (!find_reduced_axes(args, are_packed, usage)) return false;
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
  const size_t threads = layer_thread_count(filter->parameters);
  if (prepare_reduction(layer, threads, reduction_usage::layer, filter->args)) return filter;
  filter_free(parameters, memory);
  return nullptr;
}

void reduction_filter_destroy(reduction_filter* filter) { free_filter<reduction_filter>(filter); }

int reduction_filter_apply_batch(const reduction_filter& filter, const filter_call& call) {
  if (!call.in || !call.out) return report_failure("VELT Reduction Apply: Both input and output must non-NULL");
  constexpr size_t weights_stride = 0;                  // all batch items have the same weights
  reduction args = filter.args;
  args.input = add_batch_dimension(args.input, call.batch_size, call.in_stride);
  args.output = add_batch_dimension(args.output, call.batch_size, call.out_stride);
  if (args.weights.data) args.weights = add_batch_dimension(args.weights, call.batch_size, weights_stride);
  args.input.data = const_cast<void*>(call.in);
  args.output.data = call.out;
  reduce(args);
  return 0;
}

int reduction_direct_apply(const reduction_layer_parameters& layer, const filter_parameters* parameters) {
  const size_t threads = layer_thread_count(parameters ? *parameters : filter_parameters{});
  reduction args;
  if (!prepare_reduction(layer, threads, reduction_usage::direct_call, args)) return -1;
  if (element_count(args.output) == 0) return 0;
  const bool needs_input = element_count(args.input) != 0;
  if (!args.output.data || (needs_input && !args.input.data))
    return report_failure("VELT Reduction Apply: Both input and output must non-NULL");
  reduce(args);
  return 0;
}

}  // namespace velt
