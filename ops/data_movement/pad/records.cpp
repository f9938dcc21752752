#include "ops/data_movement/pad/records.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "ops/data_movement/pad/shuffle.h"
#include "qef/shape_rules.h"

namespace velt {

// In the parameters of a pad, the innermost dimension comes first. Returns the index there of dimension k of a view.
static size_t find_record_axis(size_t k, size_t rank) { return rank - 1 - k; }

std::array<pad_amount, max_rank> velt_graph_pad_params::get_pad_amounts(size_t rank) const {
  std::array<pad_amount, max_rank> result;
  for (size_t k = 0; k < rank; ++k) {
    const size_t record_axis = find_record_axis(k, rank);
    result[k] = {.before = lpad[record_axis], .after = rpad[record_axis]};
  }
  return result;
}

// Stores the sizes and strides of the tensors, and the fields that are computed from them. The mode and the border
// sizes must have been set already. In the parameters, dimension 0 is the innermost one. These fields are part of the
// format of saved graphs, but have no effect when a graph runs. The padding layer of the C interface uses `input` and
// `output`.
static void set_static_shapes(velt_graph_pad_params& params, const view& out, const view& in,
                              std::span<const pad_amount> amounts) {
  const size_t rank = in.rank;
  const size_t element_size = element_bytes(out.data_type);
  for (size_t k = 0; k < rank; ++k) {
    const size_t record_axis = find_record_axis(k, rank);
    const uint64_t size_with_left_border = in.size[k] + amounts[k].before;
    const auto out_stride = static_cast<uint64_t>(out.stride[k]);
    params.input.size[record_axis] = in.size[k];
    params.input.stride[record_axis] = static_cast<uint64_t>(in.stride[k]);
    params.output.size[record_axis] = size_with_left_border + amounts[k].after;
    params.output.stride[record_axis] = out_stride;
    params.rpad_offset[record_axis] = size_with_left_border * out_stride * element_size;
  }

  // Merges the innermost dimensions into a run if they are contiguous in both tensors.
  params.folded_input = params.input;
  params.folded_output = params.output;
  uint64_t run_length = 1;
  for (size_t j = 0; j < rank; ++j) {
    const bool is_contiguous = params.input.stride[j] == run_length && params.output.stride[j] == run_length;
    if (!is_contiguous) break;
    run_length *= params.input.size[j];
    params.folded_input.size[j] = 1;
    params.folded_output.size[j] = 1;
  }
  params.contig_bytes = static_cast<uint32_t>(run_length * element_size);

  bool has_outer_border = false;                   // in a dimension that isn't one of the two innermost ones
  for (size_t j = 2; j < rank; ++j)
    if (params.lpad[j] != 0 || params.rpad[j] != 0) has_outer_border = true;
  const bool has_contiguous_rows = params.input.stride[0] == 1 && params.output.stride[0] == 1;
  params.fast_2d = params.mode == pad_constant && rank >= 2 && has_contiguous_rows && !has_outer_border;
}

// Returns the parameters of a pad, which are stored in serialized graphs. The views and `amounts` list the outermost
// dimension first. The parameters list the innermost one first, so `find_record_axis` reverses the order. Input and
// output are stored with the same type. Unless `is_static`, the sizes are only known at run time, and aren't stored.
velt_graph_pad_params pad_make_params(uint32_t mode, uint32_t constant_value, const view& out, const view& in,
                                      std::span<const pad_amount> amounts, bool is_static) {
  const size_t rank = in.rank;
  velt_graph_pad_params params{};
  params.mode = mode;
  params.constant_value = constant_value;
  params.input.ndim = rank;
  params.output.ndim = rank;
  params.input.type = out.data_type;
  params.output.type = out.data_type;
  for (size_t k = 0; k < rank; ++k) {
    const size_t record_axis = find_record_axis(k, rank);
    params.lpad[record_axis] = static_cast<uint32_t>(amounts[k].before);
    params.rpad[record_axis] = static_cast<uint32_t>(amounts[k].after);
  }
  if (is_static) set_static_shapes(params, out, in, amounts);
  return params;
}

void log_pad_params(const velt_graph_pad_params& params) {
  text<256> message("VELT PADDING: ndim %llu", static_cast<unsigned long long>(params.folded_input.ndim));
  const auto append_list = [&](const char* name, const auto* values) {
    for (size_t k = 0; k < 8; ++k)
      message.append("%s%llu", k == 0 ? name : ",", static_cast<unsigned long long>(values[k]));
  };
  append_list(" lpad[", params.lpad);
  append_list("] OrigTensor[", params.input.size);
  append_list("] rpad[", params.rpad);
  append_list("] -> DstTensor[", params.output.size);
  platform::log(message.append("]\n").c_str());
}

// Infers the output shape of a `shuffle`, which moves elements of images between channels and pixels, or between the
// batch and pixels. In the first case, factors[0] is the side length of the blocks. Otherwise, `factors` has a block
// size for each image dimension, and `amounts` has the border before and after each dimension. The first four of these
// are those of batch and channels.
std::string infer_shuffled_shape(uint32_t mode, const QEF::shape& in_shape, std::span<const uint64_t> factors,
                                 std::span<const int64_t> amounts, QEF::shape& result) {
  namespace shape_rules = QEF::shape_rules;
  const auto factor = static_cast<int64_t>(factors[0]);
  if (mode == pixel_shuffle || mode == depth_to_space) return shape_rules::depth_to_space(in_shape, factor, result);
  if (mode == pixel_unshuffle || mode == space_to_depth) return shape_rules::space_to_depth(in_shape, factor, result);
  if (in_shape.rank < 3 || in_shape.rank > 5) return "batches need images of 1 to 3 dimensions";
  // Batch and channels have no blocks and no border.
  const QEF::int_span block_sizes(factors.data(), in_shape.rank - size_t{2});
  const QEF::int_span border(amounts.subspan(4));
  if (mode == batch_to_space) return shape_rules::batch_to_space(in_shape, block_sizes, border, result);
  return shape_rules::space_to_batch(in_shape, block_sizes, border, result);
}

}  // namespace velt
