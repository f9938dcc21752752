#include "ops/attention/classic/attention_pass.h"

#include "foundation/element.h"
#include "kernels/contraction/contraction.h"
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/gemm.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace velt {

attention_cache::attention_cache(const multihead_attention_filter& f, size_t batch_size, std::byte* base,
                                 size_t capacity)
    : workspace(f.workspace_bytes) {
  for (size_t slot = 0; slot < attention_slots; ++slot) {
    const size_t item = f.slot_bytes(static_cast<attention_slot>(slot));
    const auto size = checked_mul(item, batch_size);
    if (item == 0 || !size || *size > capacity - bytes) continue;
    if (base) place[slot] = base + bytes;                // a question for sizes brings none
    bytes += *size;
    // Callers' plans count a head's elements here, not its bytes.
    const size_t element = element_bytes(f.slot_type(static_cast<attention_slot>(slot)));
    if (slot == head_outputs) workspace -= item;
    else if (slot != dropped_attention && slot != dropout_states) workspace -= item / f.heads / element;
  }
}

view matrix_of(const view& t, size_t i) {
  return matrix_view(element_ptr(t, i * static_cast<size_t>(t.stride[2])), t.data_type, t.size[0], t.size[1],
                   t.stride[0], t.stride[1]);
}

view all_matrices_of(const view& t) {
  view m = matrix_of(t, 0);
  m.size[1] *= t.size[2];
  return m;
}

view head_matrix(const multihead_attention_filter& f, attention_slot slot, const void* data, VELTDataType type,
                 size_t head) {
  const auto [positions, columns] = f.slot_size(slot);
  return matrix_view(element_ptr(data, type, head * positions * columns), type, positions, columns, 1,
                   static_cast<ptrdiff_t>(positions));
}

view rows_of(view m, range rows) {
  m.data = element_ptr(m, rows.begin);
  m.size[0] = rows.end - rows.begin;
  return m;
}

int multiply(const view& a, const view& b, const view& c, float alpha, bool keep, const loop_nest<3>& batch,
             size_t threads) {
  const auto has_neighbours = [&](size_t d) { return c.stride[d] == 1 || c.size[d] == 1; };
  if (has_neighbours(0)) {
    view columns = c;
    columns.stride[0] = 1;
    return gemm_batch(a, b, columns, {}, alpha, keep ? 1 : 0, batch, threads);
  }
  if (has_neighbours(1)) {
    loop_nest<3> exchanged = batch;
    std::swap(exchanged.stride[1], exchanged.stride[2]);
    return multiply(transposed(b), transposed(a), transposed(c), alpha, keep, exchanged, threads);
  }
  contraction_terms terms;
  terms.kept.add(c.size[0], {c.stride[0], a.stride[0], 0});
  terms.kept.add(c.size[1], {c.stride[1], 0, b.stride[1]});
  for (size_t k = 0; k < batch.rank; ++k)
    terms.kept.add(batch.size[k], {batch.stride[0][k], batch.stride[1][k], batch.stride[2][k]});
  terms.summed.add(a.size[1], {a.stride[1], b.stride[0]});
  terms.out_type = c.data_type, terms.a_type = a.data_type, terms.b_type = b.data_type;
  terms.alpha = alpha;
  terms.accumulate = keep;
  return contract(terms, c.data, a.data, b.data, threads);
}

float value_at(const view& t, size_t i, size_t j) {
  const size_t place = i * static_cast<size_t>(t.stride[0]) + j * static_cast<size_t>(t.stride[1]);
  float value = 0;
  convert_elements(1, t.data_type, element_ptr(t, place), VELTDataTypeFloat32, &value);
  return value;
}

void fill_with_bias(const view& m, const view& bias, size_t head) {
  with_type(m.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::is_same_v<T, float> || std::is_same_v<T, half> || std::is_same_v<T, bf16>) {
      T* const data = static_cast<T*>(m.data);
      // By columns where those are neighbours; else the first row serves the others.
      const bool by_rows = m.stride[0] != 1 && m.stride[1] == 1;
      const size_t rows = by_rows ? 1 : m.size[0];
      for (size_t j = 0; j < m.size[1]; ++j) {
        const T value = from_float<T>(value_at(bias, j, head));
        T* const column = data + static_cast<ptrdiff_t>(j) * m.stride[1];
        for (size_t i = 0; i < rows; ++i) column[static_cast<ptrdiff_t>(i) * m.stride[0]] = value;
      }
      for (size_t i = rows; i < m.size[0]; ++i)
        std::copy_n(data, m.size[1], data + static_cast<ptrdiff_t>(i) * m.stride[0]);
    }
  });
}

}  // namespace velt
