#include "kernels/embedding/row_sums.h"
#include "kernels/simd/each_block.h"

namespace velt::VELT_ISA {
namespace {

template <class Element> void add(const added_row* rows, size_t count, size_t length) {
  constexpr size_t ahead = 8;                        // sums lie anywhere: they are fetched in time
  for (size_t i = 0; i < count; ++i) {
    if (i + ahead < count) __builtin_prefetch(rows[i + ahead].sum, 1);
    const lanes factor(rows[i].factor);
    each_block<f32>(rows[i].sum, length, [=](lanes sum, lanes x) { return sum + x * factor; }, run<f32>{rows[i].sum},
                    run<Element>{static_cast<const typename Element::type*>(rows[i].row)});
  }
}

}  // namespace

constinit const row_sum_kernels row_sums = {{add<f32>, add<f16>, add<b16>}};

}  // namespace velt::VELT_ISA
