#include "kernels/embedding/row_sums.h"
#include "kernels/simd/elementwise.h"

namespace velt::VELT_ISA {
namespace {

template <class Element> void add_rows(const weighted_row* rows, size_t count, size_t length) {
  for (size_t i = 0; i < count; ++i) {
    const auto add_scaled = [factor = rows[i].factor]<class V>(V sum, V x) { return sum + x * V(factor); };
    transform_two_blocks<f32>(rows[i].sum, length, add_scaled, contiguous_reader<f32>{rows[i].sum},
                         contiguous_reader<Element>{static_cast<const typename Element::type*>(rows[i].row)});
  }
}

}  // namespace

constinit const row_sum_kernels row_sum_table = {{add_rows<f32>, add_rows<f16>, add_rows<b16>}};

}  // namespace velt::VELT_ISA
