#include "ops/arithmetic/classic/arithmetic_filter.h"

#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "ops/activation/classic/activation_tensor.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

// The C interface declares structs with a field for each operand. They are accessed as arrays of operands, so both must
// have the same memory layout.
static_assert(sizeof(arithmetic_unary_fields) == 2 * sizeof(arithmetic_operand));
static_assert(sizeof(arithmetic_ternary_fields) == 4 * sizeof(arithmetic_operand));
static_assert(offsetof(arithmetic_ternary_fields, out_type) ==
              3 * sizeof(arithmetic_operand) + offsetof(arithmetic_operand, type));

// Checks that an input can be broadcast to the output. Here, dimension k of both descriptors must match. When the layer
// is executed, dimensions are matched from the innermost one on instead.
bool check_descriptor_broadcast(const VELTNDArrayDescriptor& input, const VELTNDArrayDescriptor& output) {
  const size_t input_rank = clamped_layout_rank(input.layout);
  const size_t output_rank = clamped_layout_rank(output.layout);
  for (size_t k = 0; k < std::max(input_rank, output_rank); ++k) {
    const size_t input_size = k < input_rank ? input.size[k] : 1;
    const size_t output_size = k < output_rank ? output.size[k] : 1;
    if (output_size == 0 || (input_size != 1 && input_size != output_size))
      return log_error("VELT Arithmetic Filter: input size[%zu]=%zu does not equal max input,output size of %zu or 1",
                       k, input.size[k], output_size);
  }
  return true;
}

// Makes a view of an operand without a batch.
bool make_item_view(const VELTNDArrayDescriptor& descriptor, size_t rank, view& result) {
  constexpr size_t batch_size = 1, batch_stride = 0;
  return make_arithmetic_view(descriptor, VELTConstant, rank, batch_size, batch_stride, result);
}

bool check_input(const arithmetic_filter& filter, size_t i, const view& output_view) {
  const VELTNDArrayDescriptor& input = filter.operands[i].descriptor;
  const VELTNDArrayDescriptor& output = filter.output().descriptor;
  const bool is_condition = filter.function->code == VELTArithmeticSelect && i == 0;
  const VELTDataType required_type = is_condition ? VELTDataType{VELTDataTypeBoolean} : output.data_type;
  if (input.data_type != required_type || !check_descriptor_broadcast(input, output)) return false;
  view input_view;
  return make_item_view(input, output_view.rank, input_view) && check_view_broadcast(input_view, output_view);
}

bool check_descriptors(const arithmetic_filter& filter) {
  const VELTNDArrayDescriptor& output = filter.output().descriptor;
  view output_view;
  if (!is_floating(output.data_type)) return false;
  if (!make_item_view(output, clamped_layout_rank(output.layout), output_view)) return false;
  for (size_t i = 0; i < filter.input_count(); ++i)
    if (!check_input(filter, i, output_view)) return false;
  return true;
}

bool check_operands(const arithmetic_filter& filter) {
  const size_t input_count = filter.input_count();
  for (size_t i = 0; i <= input_count; ++i)
    if (filter.operands[i].type > VELTTrainable)
      return log_error("VELT Arithmetic Filter: unsupported out_type/in_type");
  if (check_descriptors(filter)) return true;
  constexpr const char* operand_names[] = {"", "in, out", "in1,in2,out", "in1,in2,in3,out"};
  return log_error("VELT Arithmetic Filter: %s descriptor check failed", operand_names[input_count]);
}

}  // namespace

// Converts a descriptor to a view with as many dimensions as the output, whose rank is `rank`. The first dimension is
// the innermost one. Operands of the type VELTSample have one tensor for each batch item, so the batch becomes a
// further dimension. For example, vectors of 64 elements in a batch of 10 get the sizes {64, 1, 10} if the output is a
// matrix.
bool make_arithmetic_view(const VELTNDArrayDescriptor& descriptor, VELTDescriptorType type, size_t rank,
                          size_t batch_size, size_t batch_stride, view& result) {
  if (ndarray_to_last_major(descriptor, result) != 0) return false;
  for (size_t k = rank; k < result.rank; ++k)
    if (result.size[k] != 1)
      return log_error("VELT Arithmetic Filter: size[%zu]=%zu of an operand has no counterpart in the output", k,
                      result.size[k]);
  // Dimensions that only the output has get size 1.
  const size_t common_rank = std::min(result.rank, rank);
  std::fill(result.size + common_rank, std::end(result.size), 1);
  std::fill(result.stride + common_rank, std::end(result.stride), 0);
  result.rank = rank;
  const bool has_batch_dimension = type == VELTSample && batch_size > 1;
  if (has_batch_dimension) {
    result.size[rank] = batch_size;
    result.stride[rank] = static_cast<ptrdiff_t>(batch_stride);
    ++result.rank;
  }
  return true;
}

bool check_view_broadcast(const view& input, const view& output) {
  for (size_t k = 0; k < output.rank; ++k)
    if (output.size[k] == 0 || (input.size[k] != 1 && input.size[k] != output.size[k]))
      return log_error("VELT Arithmetic Filter: input size[%zu]=%zu does not equal max input,output size of %zu or 1",
                       k, input.size[k], output.size[k]);
  return true;
}

arithmetic_filter* create_arithmetic_filter(const arithmetic_layer_parameters* layer,
                                            const filter_parameters* parameters) {
  if (!layer) return report_failure_with_errno<nullptr>("VELT Arithmetic Filter: layer_params is NULL");
  const arithmetic_function* const function = find_arithmetic_function(layer->arithmetic_function);
  if (!function) return report_failure_with_errno<nullptr>("VELT Arithmetic Filter: unsupported arithmetic function");

  constexpr const char* failure_message = "VELT Arithmetic Filter: Failed to init filter";
  if (!layer->arithmetic_function_fields) {
    log_with_errno("VELT Arithmetic Filter: arithmetic_function_fields is NULL");
    return report_failure_with_errno<nullptr>(failure_message);
  }
  arithmetic_filter filter{{filter_type::arithmetic}, function, {}, layer->activation, {}};
  if (parameters) filter.parameters = *parameters;
  // The fields of each function are those of its inputs, followed by those of the output.
  std::copy_n(static_cast<const arithmetic_operand*>(layer->arithmetic_function_fields), function->input_count + 1,
              filter.operands);
  if (!check_operands(filter)) return report_failure_with_errno<nullptr>(failure_message);
  if (filter.activation.function != 0 && !check_fused_activation(filter.activation, filter.output().descriptor)) {
    log_with_errno("VELT Arithmetic: Activation creation failed");
    return report_failure_with_errno<nullptr>(failure_message);
  }
  void* const memory = filter_alloc(parameters, sizeof filter);
  if (!memory) return report_failure_with_errno<nullptr>("VELT Arithmetic Filter: memory allocation failed");
  return new (memory) arithmetic_filter(filter);
}

void destroy_arithmetic_filter(arithmetic_filter* filter) { free_filter<arithmetic_filter>(filter); }

// --- Traces --------------------------------------------------------------------------------------------------

static void append_operand(details_text& details, const char* name, const arithmetic_operand& operand) {
  details.append("%s%s_type %d ", describe_tensor(name, operand.descriptor).c_str(), name,
                 static_cast<int>(operand.type));
}

// Logs a line with the operands and options of a call. For functions with three inputs, the line has no operands.
void dump_arithmetic(const arithmetic_filter& filter, const arithmetic_call& call, const char* direction) {
  const size_t input_count = filter.input_count();
  const bool has_details = input_count < 3;
  details_text details("(%s) %s ", filter.function->name, direction);
  if (has_details) {
    for (size_t i = 0; i < input_count; ++i)
      append_operand(details, text<20>("-I%zu", i + 1).c_str(), filter.operands[i]);
    append_operand(details, "-O", filter.output());
  } else {
    details.append("(unsupported fn %d) ", static_cast<int>(filter.function->code));
  }
  details.append("-op %d ", static_cast<int>(filter.function->code));
  if (filter.activation.function != 0) details.append("-A %d ", static_cast<int>(filter.activation.function));
  if (has_details) {
    details.append("-B %zu ", call.batch_size);
    const bool has_operands = call.in && call.out && call.input_count == input_count;
    for (size_t i = 0; i < input_count && has_operands; ++i)
      if (call.in[i] == call.out) details.append("-in_place%zu ", i + 1);
  }
  log_dump_line("VELT ARITHMETIC ", details.c_str(), "", &filter.parameters);
}

const filter_functions arithmetic_family = {
    .destroy = [](filter_record* f) { destroy_arithmetic_filter(static_cast<arithmetic_filter*>(f)); },
    .append_summary =
        [](const filter_record& record, text<200>& summary) {
          const auto& filter = static_cast<const arithmetic_filter&>(record);
          summary.append("op:%s I:%s", filter.function->name, format_sizes(filter.operands[0].descriptor).c_str());
        }};

}  // namespace velt
