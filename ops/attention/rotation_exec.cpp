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

template <class T, class Rotate>
void rotate_rows(const std::array<view, 4>& operands, size_t rows, size_t table_size, Rotate rotate_run) {
  const auto element_at = [](const view& tensor, size_t i) { return static_cast<T*>(tensor.data) + i; };
  const work_split split = refine_split(split_elementwise_work(rows, table_size, true, false), table_size);
  for_each_chunk(split, table_size, 0, [&](range row_range, size_t column, size_t count) {
    for (size_t row = row_range.begin; row < row_range.end; ++row) {
      const size_t offset = row * table_size + column;
      rotate_run(element_at(operands[0], offset), element_at(operands[1], offset), element_at(operands[2], column),
                 element_at(operands[3], column), count);
    }
  });
}

}  // namespace

int execute_rotation_op(const OpCall& call) {
  std::array<view, 4> operands;
  if (!load_operand_views(call, operands)) return -1;
  const auto& [out, in, cos, sin] = operands;
  if (!have_same_sizes(out, in) || !have_matching_tables(in, cos, sin) ||
      !std::ranges::all_of(operands, [](const view& tensor) { return is_packed(tensor); }))
    return -1;
  const size_t elements = element_count(out), table_size = element_count(cos);
  if (elements == 0) return 0;
  const attention_kernels& kernels = select_kernels_for_cpu(attention_table);
  if (out.data_type == VELTDataTypeFloat32)
    rotate_rows<float>(operands, elements / table_size, table_size, kernels.rotate_fp32);
  else rotate_rows<half>(operands, elements / table_size, table_size, kernels.rotate_fp16);
  return 0;
}

}  // namespace velt
