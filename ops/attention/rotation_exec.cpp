// Executes rotary position embeddings. All rows of the input are rotated by the same tables of cosines and sines.
#include "kernels/attention/attention_kernels.h"
#include "ops/attention/executors.h"

#include "foundation/work_split.h"

namespace velt {
namespace {

// Whether the tables of cosines and sines have the shape of the last dimensions of the input, and an even number of
// columns.
bool have_matching_tables(const view& in, const view& cos, const view& sin) {
  return have_same_sizes(cos, sin) && cos.rank > 0 && cos.rank <= in.rank && cos.size[cos.rank - 1] % 2 == 0 &&
         std::equal(cos.size, cos.size + cos.rank, in.size + in.rank - cos.rank);
}

// Rotates the input by the tables of cosines and sines. The tables can have several dimensions. A "row" has as many
// elements as a table, so all rows are rotated by the same factors. `for_each_chunk` calls the function for chunks of
// the work: `count` elements of some rows, from element `column` on. `operands` has the output, the input, the cosines
// and the sines.
template <class T, class Rotate>
void rotate_rows(const std::array<view, 4>& operands, Rotate rotate_run) {
  T* const out = static_cast<T*>(operands[0].data);
  const T* const in = static_cast<const T*>(operands[1].data);
  const T* const cos = static_cast<const T*>(operands[2].data);
  const T* const sin = static_cast<const T*>(operands[3].data);
  const size_t table_size = element_count(operands[2]), row_count = element_count(operands[0]) / table_size;
  constexpr size_t max_threads = 0;                      // no limit
  work_split split =
      split_elementwise_work({.run_count = row_count, .run_length = table_size, .is_transcendental = true});
  split = refine_split(split, table_size);
  for_each_chunk(split, table_size, max_threads, [&](range rows, size_t column, size_t count) {
    for (size_t row = rows.begin; row < rows.end; ++row) {
      const size_t offset = row * table_size + column;
      rotate_run(out + offset, in + offset, cos + column, sin + column, count);
    }
  });
}

}  // namespace

// Applies a rotary embedding to the input. The operands are the output, the input, and the tables of cosines and sines.
// All of them must be packed.
int execute_rotation_op(const OpCall& call) {
  std::array<view, 4> operands;
  if (!load_operand_views(call, operands)) return -1;
  const auto& [out, in, cos, sin] = operands;
  if (!have_same_sizes(out, in) || !have_matching_tables(in, cos, sin)) return -1;
  for (const view& operand : operands)
    if (!is_packed(operand)) return -1;
  if (element_count(out) == 0) return 0;
  const attention_kernels& kernels = select_kernels_for_cpu(attention_table);
  if (out.data_type == VELTDataTypeFloat32) rotate_rows<float>(operands, kernels.rotate_fp32);
  else rotate_rows<half>(operands, kernels.rotate_fp16);
  return 0;
}

}  // namespace velt
