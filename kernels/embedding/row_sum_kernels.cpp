/*
 * Adds scaled rows to fp32 sums through a table with one function per element type.
 */
#include "kernels/embedding/row_sums.h"
#include "kernels/simd/elementwise.h"

namespace velt::VELT_ISA {
namespace {

template <class Element> void add_rows(const weighted_row* rows, size_t count, size_t length) {
  for (size_t i = 0; i < count; ++i) {
    float* const sum = rows[i].sum;
    const auto* const row = static_cast<const typename Element::type*>(rows[i].row);
    const auto add_scaled = [factor = rows[i].factor]<class V>(V old_sum, V x) { return old_sum + x * V(factor); };
    // `sum` is both input and output, so a later row with the same sum builds on this result.
    transform_two_blocks<f32>(sum, length, add_scaled, contiguous_reader<f32>{sum}, contiguous_reader<Element>{row});
  }
}

}  // namespace

// The entries must keep the order of `row_element_types`.
constinit const row_sum_kernels row_sum_table = {{add_rows<f32>, add_rows<f16>, add_rows<b16>}};

}  // namespace velt::VELT_ISA
