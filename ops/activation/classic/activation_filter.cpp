/*
 * Validates, creates, runs and destroys activation layers, and offers them to generic layer code
 * through a table of functions. Both creation and the direct call go through one initializer,
 * which checks the parameters, stores a copy of them, fills in default strides and precomputes
 * what later calls need. A created layer lives in heap memory or in an arena of the caller, while
 * the direct call keeps its layer on the stack for a single batch. The slopes per channel are a
 * separate allocation in all cases, so each path that ends a layer must release them as well.
 */
#include "ops/activation/classic/activation_filter.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "kernels/activation/activation.h"
#include "ops/arithmetic/plan.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <new>

namespace velt {
namespace {

// The test for finite values comes first because NaN compares false with 0 and would pass `beta <=
// 0` unnoticed.
bool check_gumbel(const VELTActivation& activation) {
  if (!std::isfinite(activation.alpha))
    return log_error("VELT Activation Init: alpha can't be +/-inf or Nan for Gumbel or Gumbel Max");
  if (!std::isfinite(activation.beta) || activation.beta <= 0)
    return log_error("VELT Activation Init: beta can't be +/-inf or Nan or zero or negative for Gumbel or Gumbel Max");
  return true;
}

// Whether a descriptor is valid, and the size of its data doesn't overflow.
bool is_valid_descriptor(const VELTNDArrayDescriptor& d) {
  // A data size with all bits set is the marker for overflow, so it can't be taken as a real size.
  return validate_ndarray_descriptor(d) == 0 && ndarray_data_size(d) != ~uint64_t{0};
}

// Loops over the dimensions of the input layout only, so the caller must have established that
// both layouts are equal. Stops at the first mismatch and logs just that one.
bool check_sizes(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out) {
  for (size_t k = 0; k < descriptor_size_count(in.layout); ++k)
    if (in.size[k] != out.size[k])
      return log_error("VELT Activation Init: dim %zu input size %zu != %zu output size", k, in.size[k], out.size[k]);
  return true;
}

// Returns the number of contiguous elements of a batch item that a single kernel call can process. This is 0 if the
// elements aren't contiguous, and for functions that treat dimensions differently: softmax, and PReLU with a slope per
// channel.
size_t find_contiguous_element_count(const activation_layer_parameters& layer) {
  // Expects descriptors whose default strides are already filled in. A result of 0 isn't an error
  // here: it also covers descriptors that can't be converted to canonical form.
  const VELTActivationFunction function = layer.activation.function;
  if (is_softmax(function) || function == VELTActivationFunctionPReLUPerChannel) return 0;
  const VELTNDArrayDescriptor& in_descriptor = layer.input_desc;
  const VELTNDArrayDescriptor& out_descriptor = layer.output_desc;
  // Elements of less than 8 bits have a size of 0 bytes. Kernels don't support them.
  if (element_bytes(in_descriptor.data_type) == 0 || element_bytes(out_descriptor.data_type) == 0) return 0;
  view in, out;
  if (ndarray_to_canonical(in_descriptor, in) != 0 || ndarray_to_canonical(out_descriptor, out) != 0) return 0;
  // The plan merges dimensions that follow each other without gaps in both tensors. If all of them
  // merge, no outer loop remains and the rank is 0. For example, a 4 by 3 tensor that is packed in
  // both gives one run of 12 elements. If its rows of 4 start 8 elements apart in either tensor, a
  // loop over the rows remains and the result is 0.
  const nest_plan<2> plan = plan_elementwise<2>(std::array{out, in}, axis_merge_order::any);
  const bool is_contiguous = plan.nest.rank == 0;
  return is_contiguous ? plan.nest.run_length : 0;
}

// Initializes an activation layer. If the parameters are invalid or memory is exhausted, logs an error, returns false
// and allocates nothing.
bool init_activation_filter(activation_filter& filter, const activation_layer_parameters& layer,
                            const filter_parameters* parameters) {
  // Must stay ahead of everything else: the code below relies on a valid layout and function, and
  // a rejected layer leaves `filter` untouched.
  if (!check_activation_layer(layer)) return false;
  filter.type = filter_type::activation;
  filter.layer = layer;
  // Stays null unless the function is PReLU per channel. `get_parameter_pointer` uses this to tell
  // which alpha applies.
  filter.channel_slopes = nullptr;
  filter.parameters = copy_filter_parameters(parameters);
  ndarray_fill_default_strides(filter.layer.input_desc);
  ndarray_fill_default_strides(filter.layer.output_desc);
  // Takes the stored copy of the layer rather than the argument, because only the copy has its
  // default strides filled in.
  filter.contiguous_element_count = find_contiguous_element_count(filter.layer);
  if (layer.activation.function != VELTActivationFunctionPReLUPerChannel) return true;
  // The check above only admits the CHW image layout for this function, so size 2 is the channel
  // count. With 3 channels and an alpha of 0.25, this allocates 12 bytes and fills in 0.25 three
  // times.
  filter.channel_slopes = static_cast<float*>(filter_alloc(parameters, filter.channel_count() * sizeof(float)));
  if (!filter.channel_slopes) return report_failure<false>("VELT Activation Init: memory allocation failed");
  std::fill_n(filter.channel_slopes, filter.channel_count(), layer.activation.alpha);
  return true;
}

// Returns a vector that refers to the parameter alpha or beta of the layer. For other targets, logs an error and
// returns an empty descriptor.
VELTNDArrayDescriptor get_parameter_pointer(filter_record& record, VELTPointerTarget target) {
  // The cast is unchecked, so the record must be an activation layer. The result points into the
  // layer itself: values written through it change the layer, and it is invalid once the layer is
  // destroyed.
  auto& filter = static_cast<activation_filter&>(record);
  VELTActivation& activation = filter.layer.activation;
  VELTNDArrayDescriptor parameter{};
  parameter.size[0] = 1;
  if (target == VELTPointerTargetBeta) {
    parameter.data = &activation.beta;
  } else if (target == VELTPointerTargetAlpha && filter.channel_slopes) {
    // The slopes take precedence over the scalar alpha, which only served as their initial value.
    parameter.size[0] = filter.channel_count();
    parameter.data = filter.channel_slopes;
  } else if (target == VELTPointerTargetAlpha) {
    parameter.data = &activation.alpha;
  } else {
    report_failure("Unsupported target %d", static_cast<int>(target));
    return {};
  }
  parameter.layout = VELTDataLayoutVector;
  parameter.data_type = VELTDataTypeFloat32;
  return parameter;
}

// --- Traces --------------------------------------------------------------------------------------------------

// Logs a line that describes a call. Options with default values are omitted.
void dump_activation(const activation_layer_parameters& layer, const filter_parameters& parameters,
                     const filter_call& call) {
  text<256> line("VELT ACTIVATION PARAMETERS: %s%s", describe_image_planes("-I", layer.input_desc).c_str(),
                 describe_image_planes("-O", layer.output_desc).c_str());
  line.append("-ID %s -OD %s", element_name(layer.input_desc.data_type).data(),
              element_name(layer.output_desc.data_type).data());
  if (call.batch_size > 1) line.append(" -B %zu", call.batch_size);
  // Shifts the selected bits down to bit 0, so that the log shows a small number. If the mask were
  // 0x60, with 5 trailing zeros, a flag of 0x40 would print as 2.
  if (const VELTFlags accumulation = parameters.flags & narrow_accumulation_flags)
    line.append(" -LPA %u", accumulation >> std::countr_zero(narrow_accumulation_flags));
  if (layer.activation.function != 0) line.append(" -A %u", static_cast<uint32_t>(layer.activation.function));
  if (parameters.thread_count) line.append(" -nt %zu", static_cast<size_t>(parameters.thread_count));
  constexpr size_t vector_bytes = 32;
  // Gives the distance in bytes from the previous multiple of 32. An address of 0x1008 gives 8,
  // and an aligned one gives 0, which leaves the option out.
  const auto misalignment = [](const void* data) {
    return static_cast<size_t>(reinterpret_cast<uintptr_t>(data) % vector_bytes);
  };
  if (const size_t in = misalignment(call.in)) line.append(" -IO %zu", in);
  if (const size_t out = misalignment(call.out)) line.append(" -OO %zu", out);
  platform::log(line.c_str());
}

const activation_filter& as_activation(const filter_record& record) {
  return static_cast<const activation_filter&>(record);
}

}  // namespace

// Callers that only know `filter_record` reach this layer type through these entries. Each one
// casts the record without a check, so the table must only be used with records whose type is
// `filter_type::activation`.
const filter_functions activation_family = {
    .apply = [](const filter_record& f,
                const filter_call& call) { return activation_filter_apply_batch(as_activation(f), call); },
    .backward = [](const filter_record& f, const filter_call& call, const filter_gradients& g) {
      return activation_filter_apply_backward_batch(as_activation(f), call, g);
    },
    .destroy = [](filter_record* f) { destroy_activation_filter(static_cast<activation_filter*>(f)); },
    .get_pointer = get_parameter_pointer,
    .log_call = [](const filter_record& f, const filter_call& call,
                   const char*) { dump_activation(as_activation(f).layer, as_activation(f).parameters, call); },
};

bool check_activation_layer(const activation_layer_parameters& layer) {
  const VELTNDArrayDescriptor& in = layer.input_desc;
  const VELTNDArrayDescriptor& out = layer.output_desc;
  const VELTActivationFunction function = layer.activation.function;
  if (!is_valid_descriptor(in)) return log_error("VELT Activation Init: input descriptor is illegal");
  if (!is_valid_descriptor(out)) return log_error("VELT Activation Init: output descriptor is illegal");
  // Has to precede `check_sizes`, which reads the dimension count from the input alone.
  if (in.layout != out.layout) return log_error("VELT Activation Init: layout doesn't match");
  if (!find_activation_function(function))
    return report_failure<false>("VELT Activation Init: invalid activation function");
  // The sizes of input and output may differ for these functions.
  if (function == VELTActivationFunctionGumbel || function == VELTActivationFunctionGumbelMax)
    return check_gumbel(layer.activation);
  if (function == VELTActivationFunctionPReLUPerChannel && in.layout != VELTDataLayoutImageCHW)
    return log_error(
        "VELT Activation Init: VELTActivationFunctionPReLUPerChannel is only valid with data layout "
        "VELTDataLayoutImageCHW");
  return check_sizes(in, out);
}

// Claims the memory of a layer from an arena of the caller. Returns null, without an error, if the caller only measures
// how much memory is needed. If the arena is too small, logs an error and returns null.
static void* claim_filter_memory(const stored_filter_parameters& parameters) {
  // Both arenas must be present, even though only the first is used here.
  constexpr size_t arena_count = 2;              // for the layer, and for scratch memory
  if (parameters.memory_count < arena_count)
    return report_failure<nullptr>("VELT Activation: number of memory descriptor is lower than expected\n");
  prealloc_arena& layer_arena = parameters.memory[0];
  // The claim comes before the test for measuring, so that a measuring run also registers the size
  // of the layer. Its result is then discarded, and null isn't reported as a failure.
  void* const memory = prealloc_claim_persistent(sizeof(activation_filter), layer_arena);
  if (layer_arena.measure_only) return nullptr;
  if (!memory) return report_failure<nullptr>("VELT Activation: claiming pre allocated memory failed");
  return memory;
}

// Allocates the memory of a layer. If memory is exhausted, logs an error and returns null.
static void* allocate_filter_memory(const filter_parameters* parameters) {
  void* const memory = filter_alloc(parameters, sizeof(activation_filter));
  if (!memory) return report_failure<nullptr>("VELT Activation: memory allocation failed");
  return memory;
}

activation_filter* create_activation_filter(const activation_layer_parameters& layer,
                                            const filter_parameters* parameters) {
  const stored_filter_parameters stored_parameters = copy_filter_parameters(parameters);
  const bool is_preallocated = stored_parameters.flags & VELTFlagsPreallocatedMemory;
  void* const memory = is_preallocated ? claim_filter_memory(stored_parameters) : allocate_filter_memory(parameters);
  if (!memory) return nullptr;
  // Constructs the layer in the raw memory and zeroes its fields before initialization sets them.
  auto* const filter = new (memory) activation_filter{};
  if (init_activation_filter(*filter, layer, parameters)) return filter;
  // Only the layer itself needs freeing, since a failed initialization holds no slopes. Memory
  // from an arena belongs to the caller and is left alone.
  if (!is_preallocated) filter_free(parameters, memory);
  return report_failure_with_errno<nullptr>("VELT Activation: Failed to init filter");
}

activation_filter* create_vector_activation_filter(const vector_descriptor& in, const vector_descriptor& out,
                                                   const VELTActivation& activation,
                                                   const filter_parameters* parameters) {
  // Both vectors become array descriptors, so vector layers share all checks and initialization
  // with tensor layers.
  const activation_layer_parameters layer{.input_desc = vector_to_ndarray(in),
                                          .output_desc = vector_to_ndarray(out),
                                          .activation = activation,
                                          .axis_mask = 0};
  return create_activation_filter(layer, parameters);
}

void destroy_activation_filter(activation_filter* filter) {
  if (!filter) return;
  // The copy is needed because the parameters are stored inside the layer, and are still in use
  // while its memory is released.
  const stored_filter_parameters parameters = filter->parameters;
  // Runs for preallocated layers, too, since the slopes don't come from the arena. The pointer is
  // null for functions other than PReLU per channel, so `filter_free` has to accept null.
  filter_free(&parameters, filter->channel_slopes);
  if (!(parameters.flags & VELTFlagsPreallocatedMemory)) filter_free(&parameters, filter);
}

int direct_apply_activation_batch(const activation_layer_parameters& layer, const filter_parameters* parameters,
                                  size_t batch_size, size_t in_stride, size_t out_stride) {
  // The data pointers come from the descriptors, whereas a created layer gets them with each call.
  const filter_call call{.batch_size = batch_size,
                         .in = layer.input_desc.data,
                         .in_stride = in_stride,
                         .out = layer.output_desc.data,
                         .out_stride = out_stride};
  // Logs before validation, so a call that is then rejected still appears in the log.
  if (get_global_config().verbose) dump_activation(layer, copy_filter_parameters(parameters), call);
  activation_filter filter{};
  if (!init_activation_filter(filter, layer, parameters))
    return report_failure_with_errno("VELT Activation: Failed to init filter");
  const int result = activation_filter_apply_batch(filter, call);
  // The slopes are the only heap memory of this temporary layer. They are released whether or not
  // the computation succeeded, and `result` keeps its status.
  filter_free(parameters, filter.channel_slopes);
  return result;
}

}  // namespace velt
