#include "ops/data_movement/pad/records.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "ops/data_movement/pad/shuffle.h"
#include "qef/shape_rules.h"

namespace velt {

std::array<pad_amount, max_rank> velt_graph_pad_params::get_pad_amounts(size_t rank) const {
  std::array<pad_amount, max_rank> result;
  for (size_t k = 0; k < rank; ++k) result[k] = {lpad[rank - 1 - k], rpad[rank - 1 - k]};
  return result;
}

velt_graph_pad_params pad_make_params(uint32_t mode, uint32_t constant_value, const view& out, const view& in,
                                      std::span<const pad_amount> amounts, bool is_static) {
  const size_t rank = in.rank;
  const size_t element_size = element_bytes(out.data_type);
  velt_graph_pad_params params{};
  params.mode = mode;
  params.constant_value = constant_value;
  params.input.ndim = params.output.ndim = rank;
  params.input.type = params.output.type = out.data_type;
  for (size_t k = 0; k < rank; ++k) {
    const size_t record_axis = rank - 1 - k;
    params.lpad[record_axis] = static_cast<uint32_t>(amounts[k].before);
    params.rpad[record_axis] = static_cast<uint32_t>(amounts[k].after);
    if (!is_static) continue;
    params.input.size[record_axis] = in.size[k];
    params.input.stride[record_axis] = static_cast<uint64_t>(in.stride[k]);
    params.output.size[record_axis] = in.size[k] + amounts[k].before + amounts[k].after;
    params.output.stride[record_axis] = static_cast<uint64_t>(out.stride[k]);
    params.rpad_offset[record_axis] =
        (params.output.size[record_axis] - params.rpad[record_axis]) * params.output.stride[record_axis] * element_size;
  }
  if (!is_static) return params;

  params.folded_input = params.input;
  params.folded_output = params.output;
  uint64_t run_length = 1;
  for (size_t j = 0; j < rank && params.input.stride[j] == run_length && params.output.stride[j] == run_length; ++j) {
    run_length *= params.input.size[j];
    params.folded_input.size[j] = params.folded_output.size[j] = 1;
  }
  params.contig_bytes = static_cast<uint32_t>(run_length * element_size);
  params.fast_2d = mode == pad_constant && rank >= 2 && params.input.stride[0] == 1 && params.output.stride[0] == 1;
  for (size_t j = 2; j < rank; ++j) params.fast_2d &= params.lpad[j] == 0 && params.rpad[j] == 0;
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

std::string infer_shuffled_shape(uint32_t mode, const QEF::shape& in_shape, std::span<const uint64_t> factors,
                                 std::span<const int64_t> amounts, QEF::shape& result) {
  namespace shape_rules = QEF::shape_rules;
  const auto factor = static_cast<int64_t>(factors[0]);
  if (mode == pixel_shuffle || mode == depth_to_space) return shape_rules::depth_to_space(in_shape, factor, result);
  if (mode == pixel_unshuffle || mode == space_to_depth) return shape_rules::space_to_depth(in_shape, factor, result);
  if (in_shape.rank < 3 || in_shape.rank > 5) return "batches need images of 1 to 3 dimensions";
  const QEF::int_span block_sizes(factors.data(), in_shape.rank - size_t{2}), border(amounts.subspan(4));
  return (mode == batch_to_space ? shape_rules::batch_to_space : shape_rules::space_to_batch)(in_shape, block_sizes,
                                                                                              border, result);
}

}  // namespace velt
