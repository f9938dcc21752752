// Executes rotary position embeddings: rotates all rows of the input by the same tables of cosines and sines.
#include "kernels/attention/attention_kernels.h"
#include "ops/attention/executors.h"

#include "foundation/work_split.h"

namespace velt {
namespace {

// Whether the tables have the shape of the input's last dimensions, and an even number of columns.
bool have_matching_tables(const view& in, const view& cos, const view& sin) {
  return have_same_sizes(cos, sin) && cos.rank > 0 && cos.rank <= in.rank && cos.size[cos.rank - 1] % 2 == 0 &&
         std::equal(cos.size, cos.size + cos.rank, in.size + in.rank - cos.rank);
}

template <class T, class Rotate> void rotate_rows(const std::array<view, 4>& v, size_t rows, size_t length, Rotate f) {
  const auto element = [](const view& tensor, size_t i) { return static_cast<T*>(tensor.data) + i; };
  const work_split split = refine_split(split_elementwise(rows, length, true, false), length);
  for_each_chunk(split, length, 0, [&](range row_range, size_t column, size_t count) {
    for (size_t row = row_range.begin; row < row_range.end; ++row) {
      const size_t i = row * length + column;
      f(element(v[0], i), element(v[1], i), element(v[2], column), element(v[3], column), count);
    }
  });
}

}  // namespace

int execute_rotation_op(const OpCall& call) {
  std::array<view, 4> v;
  if (!load_views(call, v)) return -1;
  const auto& [out, in, cos, sin] = v;
  if (!have_same_sizes(out, in) || !have_matching_tables(in, cos, sin) ||
      !std::ranges::all_of(v, [](const view& tensor) { return is_packed(tensor); }))
    return -1;
  const size_t elements = element_count(out), length = element_count(cos);
  if (elements == 0) return 0;
  const attention_kernels& kernels = for_this_processor(attention_table);
  if (out.data_type == VELTDataTypeFloat32) rotate_rows<float>(v, elements / length, length, kernels.rotate_fp32);
  else rotate_rows<half>(v, elements / length, length, kernels.rotate_fp16);
  return 0;
}

}  // namespace velt
