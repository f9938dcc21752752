#include "graph/ir/call_list.h"

#include "graph/ir/builder.h"

#include <algorithm>
#include <cstring>

namespace velt::IR::gen {
namespace {

constexpr size_t first_block = 512, largest_block = size_t{1} << 18;
constexpr size_t word = 8;

// The record without its zeros, in whole words.
void put_packed(std::span<const std::byte> record, std::vector<std::byte>& out) {
  const auto is_zero = [&](size_t at) {
    uint64_t value = 0;
    std::memcpy(&value, &record[at], std::min(word, record.size() - at));
    return value == 0;
  };
  for (size_t at = 0; at < record.size();) {
    const size_t zeros = at;
    while (at < record.size() && is_zero(at)) at += word;
    const size_t others = at;
    while (at < record.size() && !is_zero(at)) at += word;
    const PackedRecord::Part part{static_cast<uint32_t>(others - zeros), static_cast<uint32_t>(at - others)};
    const auto* head = reinterpret_cast<const std::byte*>(&part);
    out.insert(out.end(), head, head + sizeof part);
    if (others < at) out.insert(out.end(), &record[others], record.data() + std::min(at, record.size()));
    out.resize(align_up(out.size(), word));
  }
}

}  // namespace

void CallList::add(const Operation& operation) {
  const size_t operands = operation.outputs.size() + operation.inputs.size();
  const size_t fixed = sizeof(Head) + operands * sizeof(Tensor*) + align_up(operands, word);
  // A packed record takes a word more than the record at most.
  const size_t most = fixed + align_up(operation.parameters.size(), word) + word;
  if (blocks_.empty() || blocks_.back().capacity() - blocks_.back().size() < most) {
    const size_t next = blocks_.empty() ? first_block : std::min(2 * blocks_.back().capacity(), largest_block);
    blocks_.emplace_back().reserve(std::max(next, most));
  }
  std::vector<std::byte>& block = blocks_.back();
  const size_t start = block.size();
  block.resize(start + fixed);
  auto* tensor = reinterpret_cast<const Tensor**>(&block[start + sizeof(Head)]);
  auto* use = reinterpret_cast<uint8_t*>(tensor + operands);
  for (const auto& list : {std::span<Tensor* const>(operation.outputs), std::span<Tensor* const>(operation.inputs)})
    for (const Tensor* operand : list) {
      const auto listed = operation.layout_flags.find(operand);
      *tensor++ = operand;
      *use++ = listed == operation.layout_flags.end() ? uint8_t{in_use_throughout} : listed->second;
    }
  put_packed(operation.parameters, block);
  const Head head{block.size() - start,
                  operation.kernel_id,
                  static_cast<uint32_t>(operation.outputs.size()),
                  static_cast<uint32_t>(operation.inputs.size()),
                  operation.shape_pass,
                  operation.parameter_alignment,
                  operation.parameters.size(),
                  operation.scratch_size,
                  operation.persistent_offset};
  std::memcpy(&block[start], &head, sizeof head);

  if (!operation.description.empty() || !operation.name.empty()) {
    texts_.resize(size_);
    texts_.emplace_back(operation.description, operation.name);
  }
  ++size_;
  has_shape_pass_ |= operation.shape_pass;
}

CallList::Call CallList::read(const std::byte* start, size_t i) const {
  static const std::pair<std::string, std::string> nothing;
  const auto& head = *reinterpret_cast<const Head*>(start);
  const size_t operands = size_t{head.output_count} + head.input_count;
  const auto* tensors = reinterpret_cast<const Tensor* const*>(&head + 1);
  const auto* uses = reinterpret_cast<const uint8_t*>(tensors + operands);
  const auto& [description, name] = i < texts_.size() ? texts_[i] : nothing;
  return {head, {tensors, operands}, {uses, operands},
          {reinterpret_cast<const std::byte*>(uses) + align_up(operands, word), head.parameter_size}, description, name};
}

}  // namespace velt::IR::gen
