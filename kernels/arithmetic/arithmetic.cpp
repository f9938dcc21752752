/*
 * Finds the kernel for an element type and a function or comparison code in static tables. Each
 * getter first lets `select_kernels_for_cpu` choose the variant of a table; most then use the two
 * `find_kernel` overloads, which pick the row of the type and scan it for the code. `select` and
 * the mixed add index their tables directly instead. The results point into the tables, so callers
 * don't own them, and a failed lookup gives null, which some getters also log.
 */
#include "kernels/arithmetic/arithmetic.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/arithmetic/kernel_tables.h"

#include <cstring>

namespace velt {
namespace {

// Codes are plain integers here, so that arithmetic functions and comparisons share this search.
// The result points into the storage behind `entries`, which must therefore outlive the call.
template <class Kernel> const Kernel* find_kernel(function_entries<Kernel> entries, uint32_t code) {
  for (const function_entry<Kernel>& entry : entries)
    if (entry.code == code) return &entry.kernel;
  return nullptr;
}

template <class Kernels> auto find_kernel(const Kernels& kernels, VELTDataType type, uint32_t code) {
  // The types are in the order of the enum `kernel_type`.
  const size_t type_index = type_list<float, half, bf16, int32_t, boolean>::index_of(type);
  // Tables may have fewer rows than the type list. With three rows, for fp32, fp16 and bf16, int32
  // has index 3 and yields null instead of a read past the end.
  return type_index < kernels.size() ? find_kernel(kernels[type_index], code) : nullptr;
}

}  // namespace

const arithmetic_kernel* get_unary_arithmetic_kernel(VELTDataType type, VELTArithmeticFunctionCode code) {
  return find_kernel(select_kernels_for_cpu(unary_kernels), type, code);
}

const arithmetic_kernel* get_binary_arithmetic_kernel(VELTDataType type, VELTArithmeticFunctionCode code) {
  const arithmetic_kernel* const kernel = find_kernel(select_kernels_for_cpu(binary_kernels), type, code);
  if (kernel) return kernel;
  // Only selects the message; the lookup has already failed.
  const bool is_integer_division = type == VELTDataTypeInt32 && code == VELTArithmeticTruncDiv;
  log_with_errno(is_integer_division ? "VELT Arithmetic Filter Internal: truncdivide not supported for int32"
                                     : "VELT Arithmetic Filter Internal: unsupported arithmetic function");
  return nullptr;
}

const arithmetic_kernel* get_ternary_arithmetic_kernel(VELTDataType type, VELTArithmeticFunctionCode code) {
  if (code != VELTArithmeticSelect) return find_kernel(select_kernels_for_cpu(ternary_kernels), type, code);
  const auto& kernels = select_kernels_for_cpu(select_kernels);
  // Only the width matters for copying bits, so fp16 and bf16 share kernel 1.
  switch (element_bits(type)) {
    case 8: return &kernels[0];
    case 16: return &kernels[1];
    case 32: return &kernels[2];
    default: return nullptr;
  }
}

const arithmetic_kernel* get_constant_arithmetic_kernel(VELTDataType type, VELTArithmeticFunctionCode code) {
  return find_kernel(select_kernels_for_cpu(constant_kernels), type, code);
}

const arithmetic_kernel* get_mixed_add_kernel(VELTDataType out, VELTDataType a, VELTDataType b) {
  for (const VELTDataType type : {out, a, b})
    if (type != VELTDataTypeFloat16 && type != VELTDataTypeFloat32) return nullptr;
  // The table must be in the order of this mask. For example, fp32 = fp16 + fp32 has index 2, and
  // three fp16 operands give 7.
  size_t kernel_index = 0;                         // a bit mask of the fp16 operands
  if (out == VELTDataTypeFloat16) kernel_index |= 1;
  if (a == VELTDataTypeFloat16) kernel_index |= 2;
  if (b == VELTDataTypeFloat16) kernel_index |= 4;
  return &select_kernels_for_cpu(mixed_add_kernels)[kernel_index];
}

bool has_comparison(VELTDataType type, VELTComparisonOperator operation) {
  return find_kernel(select_kernels_for_cpu(comparison_kernels), type, operation);
}

const arithmetic_kernel* get_comparison_kernel(VELTDataType type, VELTComparisonOperator operation) {
  const arithmetic_kernel* kernel = find_kernel(select_kernels_for_cpu(comparison_kernels), type, operation);
  if (!kernel)
    log_error("VELT Compare: Invalid operation %d for data type %s.", static_cast<int>(operation),
             element_name(type).data());
  return kernel;
}

const arithmetic_backward_kernel* get_unary_arithmetic_backward_kernel(VELTDataType type,
                                                                       VELTArithmeticFunctionCode code,
                                                                       bool prefers_forward_output) {
  const arithmetic_function* function = find_arithmetic_function(code);
  // The preference is dropped silently if the function doesn't allow it: `exp` gets a kernel that
  // reads the output, but `sin` one that reads the input. Callers must check the same property to
  // pass the right operand.
  const bool uses_forward_output = prefers_forward_output && function && function->gradient_can_use_output;
  const auto& kernels = select_kernels_for_cpu(unary_backward_kernels);
  return find_kernel(uses_forward_output ? kernels[1] : kernels[0], type, code);
}

const arithmetic_backward_kernel* get_binary_arithmetic_backward_kernel(VELTDataType type,
                                                                        VELTArithmeticFunctionCode code) {
  const arithmetic_backward_kernel* kernel = nullptr;
  // The table also serves the ternary getter, so the input count keeps a function with three
  // inputs from being returned here.
  if (arithmetic_function_input_count(code) == 2)
    kernel = find_kernel(select_kernels_for_cpu(binary_backward_kernels), type, code);
  if (!kernel) log_with_errno("VELT Arithmetic Filter Internal: unsupported arithmetic function");
  return kernel;
}

const arithmetic_backward_kernel* get_ternary_arithmetic_backward_kernel(VELTDataType type,
                                                                         VELTArithmeticFunctionCode code) {
  // An unknown code has input count 0 and also ends here. Unlike the binary getter, this one logs
  // nothing.
  if (arithmetic_function_input_count(code) != 3) return nullptr;
  return find_kernel(select_kernels_for_cpu(binary_backward_kernels), type, code);
}

element_constant convert_constant(VELTDataType type, float x) {
  element_constant constant{};
  // Elements start at byte 0, and the rest stays zero: 1.0 as fp16 is 0x3C00, which fills two of
  // the four bytes.
  const auto store_element = [&](auto element) { std::memcpy(constant.bytes, &element, sizeof element); };
  switch (type) {
    case VELTDataTypeFloat16: store_element(to_half(x)); break;
    case VELTDataTypeBFloat16: store_element(to_bf16(x)); break;
    case VELTDataTypeInt32: store_element(truncate_to_int32(x)); break;
    // Besides fp32, any type not listed above also gets the fp32 bits.
    default: store_element(x); break;
  }
  return constant;
}

}  // namespace velt
