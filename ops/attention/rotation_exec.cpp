// Rotary position embeddings: every row of the input is turned by the same tables of cosines and sines.
#include "kernels/attention/attention_kernels.h"
#include "ops/attention/executors.h"

#include "foundation/work_split.h"

namespace velt {
namespace {

// Whether the tables are shaped like the input's last dimensions, and pairs are whole.
bool tables_fit(const view& in, const view& cos, const view& sin) {
  return same_sizes(cos, sin) && cos.rank > 0 && cos.rank <= in.rank && cos.size[cos.rank - 1] % 2 == 0 &&
         std::equal(cos.size, cos.size + cos.rank, in.size + in.rank - cos.rank);
}

template <class T, class Rotate> void rotate_rows(const std::array<view, 4>& v, size_t rows, size_t length, Rotate f) {
  const auto at = [](const view& of, size_t i) { return static_cast<T*>(of.data) + i; };
  const work_split split = refined(split_elementwise(rows, length, true, false), length);
  for_each_chunk(split, length, 0, [&](range piece, size_t column, size_t count) {
    for (size_t row = piece.begin; row < piece.end; ++row) {
      const size_t i = row * length + column;
      f(at(v[0], i), at(v[1], i), at(v[2], column), at(v[3], column), count);
    }
  });
}

}  // namespace

int execute_rotation_op(const OpCall& call) {
  std::array<view, 4> v;
  if (!load_views(call, v)) return -1;
  const auto& [out, in, cos, sin] = v;
  if (!same_sizes(out, in) || !tables_fit(in, cos, sin) ||
      !std::ranges::all_of(v, [](const view& one) { return is_packed(one); }))
    return -1;
  const size_t elements = element_count(out), length = element_count(cos);
  if (elements == 0) return 0;
  const attention_kernels& kernels = for_this_processor(attention_table);
  if (out.data_type == VELTDataTypeFloat32) rotate_rows<float>(v, elements / length, length, kernels.rotate_fp32);
  else rotate_rows<half>(v, elements / length, length, kernels.rotate_fp16);
  return 0;
}

}  // namespace velt
