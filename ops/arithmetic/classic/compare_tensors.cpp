/*
 * Compares two tensors element by element with broadcasting and writes Boolean results. The
 * descriptors are first converted to views, which the size and overlap checks, the loop plan and
 * the kernel call then share. All checks come before the kernel runs, so a failed call leaves the
 * output untouched.
 */
#include "ops/arithmetic/classic/compare_tensors.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/arithmetic/plan.h"
#include "ops/arithmetic/run_kernel.h"

#include <velt/convolution.h>

#include <algorithm>

namespace velt {
namespace {

// Equality stands in for all operators here. The lookup of the kernel for the requested operator
// can still fail later.
bool is_comparable(VELTDataType type) { return has_comparison(type, VELTComparisonEqual); }

// Aligns the last axis of the input with that of the output, so an input may have fewer axes. For
// example, if an input of 2 x 3 meets an output of 4 x 5 x 3, input axis 0 is compared with output
// axis 3 - 2 + 0 = 1, and the message reports sizes 2 and 5.
bool check_sizes(const view& input, const view& output) {
  if (input.rank > output.rank) return log_error("VELT Compare: I/O tensor layout mismatch.");
  const std::optional<size_t> mismatched_axis = find_mismatched_axis(input, output);
  if (!mismatched_axis) return true;
  const size_t output_axis = output.rank - input.rank + *mismatched_axis;
  return log_error("VELT Compare: input size[%zu]=%zu does not equal output size of %zu or 1", *mismatched_axis,
                   input.size[*mismatched_axis], output.size[output_axis]);
}

// Whether the data of a tensor begins behind the first byte of `other`, but before its end.
bool begins_within(const view& tensor, const view& other) {
  const auto begin = reinterpret_cast<uintptr_t>(tensor.data);
  const auto other_begin = reinterpret_cast<uintptr_t>(other.data);
  // Without a known span, the range is empty and nothing begins within it.
  const size_t other_bytes = spanned_elements(other).value_or(0) * element_bytes(other.data_type);
  // Both bounds are exclusive. If `other` has 40 bytes from address 1000, a tensor at 1036 begins
  // within it, but those at 1000 and 1040 don't.
  return other_begin < begin && begin < other_begin + other_bytes;
}

// Checks that the output doesn't overlap an input, since inputs would be overwritten before they are read. An exception
// are inputs with the same address and element size as the output.
bool check_overlap(const std::array<view, 3>& tensors) {
  const auto& [output, in0, in1] = tensors;
  for (const view* const input : {&in0, &in1})
    if (input->data == output.data && element_bytes(input->data_type) != element_bytes(output.data_type))
      return log_error("VELT Compare: In place operation for different size types not supported.");
  // Two ranges with different start addresses overlap only if one begins inside the other, so both
  // directions are tested.
  for (const view* const input : {&in0, &in1})
    if (begins_within(*input, output) || begins_within(output, *input))
      return log_error("VELT Compare: Partially overlapping input and output tensors are not supported.");
  return true;
}

bool is_convolution_weights_layout(VELTDataLayout layout) {
  return layout == VELTDataLayoutConvolutionWeightsOIHrWr || layout == VELTDataLayoutConvolutionWeightsIOHrWr ||
         layout == VELTDataLayoutConvolutionWeightsIOHW || layout == panels_of_32;
}

}  // namespace

int compare_tensors(const VELTNDArrayDescriptor* in0, const VELTNDArrayDescriptor* in1,
                    VELTComparisonOperator comparison, const VELTNDArrayDescriptor* out) {
  if (!in0) return report_failure_with_errno("VELT Compare: in0 is NULL");
  if (!in1) return report_failure_with_errno("VELT Compare: in1 is NULL");
  if (!out) return report_failure_with_errno("VELT Compare: out is NULL");
  // The plan, the kernel operands and `names` below rely on this order.
  std::array<view, 3> tensors;                         // the output first
  if (ndarray_to_canonical(*in0, tensors[1]) != 0) return -1;
  if (ndarray_to_canonical(*in1, tensors[2]) != 0) return -1;
  if (ndarray_to_canonical(*out, tensors[0]) != 0) return -1;

  const VELTDataType type = in0->data_type;
  if (!is_comparable(type) || !is_comparable(in1->data_type) || out->data_type != VELTDataTypeBoolean)
    return report_failure_with_errno("VELT Compare: Unsupported I/O tensor data types.");
  if (type != in1->data_type) return report_failure_with_errno("VELT Compare: Mismatch in input tensor data types.");
  const arithmetic_kernel* const kernel = get_comparison_kernel(type, comparison);
  if (!kernel) return -1;
  if (!check_sizes(tensors[1], tensors[0]) || !check_sizes(tensors[2], tensors[0]))
    return report_failure_with_errno("VELT Compare: Broadcast failed.");
  // This must precede the null checks, so that empty tensors may have null data.
  if (element_count(tensors[0]) == 0) return 0;
  constexpr const char* names[] = {"out", "in0", "in1"};
  for (size_t i = 0; i < 3; ++i)
    if (!tensors[i].data) return report_failure_with_errno("VELT Compare: %s is NULL", names[i]);
  if (!check_overlap(tensors)) return -1;
  if (is_convolution_weights_layout(in0->layout))
    return report_failure_with_errno("VELT Compare: Unsupported I/O tensor layout.");

  const nest_plan<3> plan = plan_elementwise<3>(tensors, axis_merge_order::any, {.single_thread = false});
  run_kernel(*kernel, plan, kernel_operands<3>(tensors));
  return 0;
}

}  // namespace velt
