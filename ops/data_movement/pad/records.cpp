#include "ops/data_movement/pad/records.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "ops/data_movement/pad/shuffle.h"
#include "qef/shape_rules.h"

namespace velt {

std::array<pad_amount, max_rank> velt_graph_pad_params::amounts(size_t rank) const {
  std::array<pad_amount, max_rank> result;
  for (size_t k = 0; k < rank; ++k) result[k] = {lpad[rank - 1 - k], rpad[rank - 1 - k]};
  return result;
}

velt_graph_pad_params pad_make_params(uint32_t mode, uint32_t constant_value, const view& out, const view& in,
                                      std::span<const pad_amount> amounts, bool is_static) {
  const size_t rank = in.rank;
  const size_t element_size = element_bytes(out.data_type);
  velt_graph_pad_params record{};
  record.mode = mode;
  record.constant_value = constant_value;
  record.input.ndim = record.output.ndim = rank;
  record.input.type = record.output.type = out.data_type;
  for (size_t k = 0; k < rank; ++k) {
    const size_t record_axis = rank - 1 - k;
    record.lpad[record_axis] = static_cast<uint32_t>(amounts[k].before);
    record.rpad[record_axis] = static_cast<uint32_t>(amounts[k].after);
    if (!is_static) continue;
    record.input.size[record_axis] = in.size[k];
    record.input.stride[record_axis] = static_cast<uint64_t>(in.stride[k]);
    record.output.size[record_axis] = in.size[k] + amounts[k].before + amounts[k].after;
    record.output.stride[record_axis] = static_cast<uint64_t>(out.stride[k]);
    record.rpad_offset[record_axis] =
        (record.output.size[record_axis] - record.rpad[record_axis]) * record.output.stride[record_axis] * element_size;
  }
  if (!is_static) return record;

  record.folded_input = record.input;
  record.folded_output = record.output;
  uint64_t run_length = 1;
  for (size_t j = 0; j < rank && record.input.stride[j] == run_length && record.output.stride[j] == run_length; ++j) {
    run_length *= record.input.size[j];
    record.folded_input.size[j] = record.folded_output.size[j] = 1;
  }
  record.contig_bytes = static_cast<uint32_t>(run_length * element_size);
  record.fast_2d = mode == pad_constant && rank >= 2 && record.input.stride[0] == 1 && record.output.stride[0] == 1;
  for (size_t j = 2; j < rank; ++j) record.fast_2d &= record.lpad[j] == 0 && record.rpad[j] == 0;
  return record;
}

void log_padding(const velt_graph_pad_params& record) {
  text<256> message("VELT PADDING: ndim %llu", static_cast<unsigned long long>(record.folded_input.ndim));
  const auto append_list = [&](const char* name, const auto* values) {
    for (size_t k = 0; k < 8; ++k)
      message.append("%s%llu", k == 0 ? name : ",", static_cast<unsigned long long>(values[k]));
  };
  append_list(" lpad[", record.lpad);
  append_list("] OrigTensor[", record.input.size);
  append_list("] rpad[", record.rpad);
  append_list("] -> DstTensor[", record.output.size);
  platform::log(message.append("]\n").c_str());
}

std::string infer_shuffled_shape(uint32_t mode, const QEF::shape& in_shape, std::span<const uint64_t> factors,
                                 std::span<const int64_t> amounts, QEF::shape& result) {
  namespace rules = QEF::shape_rules;
  const auto factor = static_cast<int64_t>(factors[0]);
  if (mode == pixel_shuffle || mode == depth_to_space) return rules::depth_to_space(in_shape, factor, result);
  if (mode == pixel_unshuffle || mode == space_to_depth) return rules::space_to_depth(in_shape, factor, result);
  if (in_shape.rank < 3 || in_shape.rank > 5) return "batches need images of 1 to 3 dimensions";
  const QEF::ints block_sizes(factors.data(), in_shape.rank - size_t{2}), border(amounts.subspan(4));
  return (mode == batch_to_space ? rules::batch_to_space : rules::space_to_batch)(in_shape, block_sizes, border,
                                                                                  result);
}

}  // namespace velt
