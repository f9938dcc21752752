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

velt_graph_pad_params pad_make_params(uint32_t mode, uint32_t constant_value, const view& to, const view& from,
                                      std::span<const pad_amount> amounts, bool sizes_known) {
  const size_t rank = from.rank;
  const size_t bytes = element_bytes(to.data_type);
  velt_graph_pad_params record{};
  record.mode = mode;
  record.constant_value = constant_value;
  record.input.ndim = record.output.ndim = rank;
  record.input.type = record.output.type = to.data_type;
  for (size_t k = 0; k < rank; ++k) {
    const size_t j = rank - 1 - k;
    record.lpad[j] = static_cast<uint32_t>(amounts[k].before);
    record.rpad[j] = static_cast<uint32_t>(amounts[k].after);
    if (!sizes_known) continue;
    record.input.size[j] = from.size[k];
    record.input.stride[j] = static_cast<uint64_t>(from.stride[k]);
    record.output.size[j] = from.size[k] + amounts[k].before + amounts[k].after;
    record.output.stride[j] = static_cast<uint64_t>(to.stride[k]);
    record.rpad_offset[j] = (record.output.size[j] - record.rpad[j]) * record.output.stride[j] * bytes;
  }
  if (!sizes_known) return record;

  record.folded_input = record.input;
  record.folded_output = record.output;
  uint64_t run = 1;
  for (size_t j = 0; j < rank && record.input.stride[j] == run && record.output.stride[j] == run; ++j) {
    run *= record.input.size[j];
    record.folded_input.size[j] = record.folded_output.size[j] = 1;
  }
  record.contig_bytes = static_cast<uint32_t>(run * bytes);
  record.fast_2d = mode == pad_constant && rank >= 2 && record.input.stride[0] == 1 && record.output.stride[0] == 1;
  for (size_t j = 2; j < rank; ++j) record.fast_2d &= record.lpad[j] == 0 && record.rpad[j] == 0;
  return record;
}

void log_padding(const velt_graph_pad_params& record) {
  text<256> line("VELT PADDING: ndim %llu", static_cast<unsigned long long>(record.folded_input.ndim));
  const auto list = [&](const char* name, const auto* values) {
    for (size_t k = 0; k < 8; ++k)
      line.append("%s%llu", k == 0 ? name : ",", static_cast<unsigned long long>(values[k]));
  };
  list(" lpad[", record.lpad);
  list("] OrigTensor[", record.input.size);
  list("] rpad[", record.rpad);
  list("] -> DstTensor[", record.output.size);
  platform::log(line.append("]\n").c_str());
}

std::string shuffled_shape(uint32_t mode, const QEF::shape& from, std::span<const uint64_t> factors,
                           std::span<const int64_t> amounts, QEF::shape& result) {
  namespace rules = QEF::shape_rules;
  const auto factor = static_cast<int64_t>(factors[0]);
  if (mode == pixel_shuffle || mode == depth_to_space) return rules::depth_to_space(from, factor, result);
  if (mode == pixel_unshuffle || mode == space_to_depth) return rules::space_to_depth(from, factor, result);
  if (from.rank < 3 || from.rank > 5) return "batches need images of 1 to 3 dimensions";
  const QEF::ints blocks(factors.data(), from.rank - size_t{2}), border(amounts.subspan(4));
  return (mode == batch_to_space ? rules::batch_to_space : rules::space_to_batch)(from, blocks, border, result);
}

}  // namespace velt
