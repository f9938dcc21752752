#include "graph/ir/call_list.h"

#include "graph/ir/builder.h"

#include <algorithm>
#include <cstring>

namespace velt::IR::gen {
namespace {

constexpr size_t largest_block = size_t{1} << 14;
constexpr size_t word = 8;

// Writes the record without its zeros, in whole words, and answers where that ends.
std::byte* pack(std::span<const std::byte> record, std::byte* out) {
  const size_t whole = record.size() / word * word;
  const auto is_zero = [&](size_t at) {
    uint64_t value = 0;
    if (at < whole) std::memcpy(&value, &record[at], word);
    else std::memcpy(&value, &record[at], record.size() - whole);
    return value == 0;
  };
  for (size_t at = 0; at < record.size();) {
    const size_t zeros = at;
    while (at < record.size() && is_zero(at)) at += word;
    const size_t others = at;
    while (at < record.size() && !is_zero(at)) at += word;
    const PackedRecord::Part part{static_cast<uint32_t>(others - zeros), static_cast<uint32_t>(at - others)};
    std::memcpy(out, &part, sizeof part);
    if (others < at) std::memcpy(out + sizeof part, &record[others], std::min(at, record.size()) - others);
    out += sizeof part + part.others;
  }
  return out;
}

}  // namespace

// Most subgraphs hold a few calls, others very many: a block grows where it lies, and keeps no more than it needs.
std::byte* CallList::make_room(size_t bytes) {
  if (!blocks_.empty() && resize_last(blocks_.back().used + bytes)) return blocks_.back().start + blocks_.back().used;
  blocks_.push_back({});
  blocks_.back() = {static_cast<std::byte*>(block_allocate(bytes)), bytes, 0};
  return blocks_.back().start;
}

bool CallList::resize_last(size_t size) {
  Block& last = blocks_.back();
  if (size > largest_block || !block_resize(last.start, last.size, size)) return size <= last.size;
  last.size = size;
  return true;
}

void CallList::add(const Operation& operation) {
  const size_t operands = operation.outputs.size() + operation.inputs.size(), parameters = operation.parameters.size();
  // A packed record takes a word more than the record at most.
  std::byte* const start = make_room(sizeof(Head) + operands * sizeof(Tensor*) + align_up(operands, word) +
                                     align_up(parameters, word) + word);
  auto* tensor = reinterpret_cast<const Tensor**>(start + sizeof(Head));
  auto* use = reinterpret_cast<uint8_t*>(tensor + operands);
  std::byte* const packed = reinterpret_cast<std::byte*>(use) + align_up(operands, word);
  for (const auto& list : {std::span<Tensor* const>(operation.outputs), std::span<Tensor* const>(operation.inputs)})
    for (const Tensor* operand : list) {
      *tensor++ = operand;
      *use++ = operation.layout_flags.of(operand);
    }
  const auto bytes = static_cast<size_t>(pack(operation.parameters, packed) - start);
  new (start) Head{bytes,
                   operation.kernel_id,
                   static_cast<uint32_t>(operation.outputs.size()),
                   static_cast<uint32_t>(operation.inputs.size()),
                   operation.shape_pass,
                   operation.parameter_alignment,
                   parameters,
                   operation.scratch_size,
                   operation.persistent_offset};
  blocks_.back().used += bytes;
  resize_last(blocks_.back().used);

  if (!operation.description.empty() || !operation.name.empty()) {
    texts_.resize(size_);
    texts_.emplace_back(operation.description, operation.name);
  }
  ++size_;
  has_shape_pass_ |= operation.shape_pass;
}

CallList::Call CallList::read(const std::byte* start, size_t i) const {
  const auto& head = *reinterpret_cast<const Head*>(start);
  const size_t operands = size_t{head.output_count} + head.input_count;
  const auto* tensors = reinterpret_cast<const Tensor* const*>(&head + 1);
  const auto* uses = reinterpret_cast<const uint8_t*>(tensors + operands);
  const bool has_texts = i < texts_.size();
  return {head,
          {tensors, operands},
          {uses, operands},
          {reinterpret_cast<const std::byte*>(uses) + align_up(operands, word), head.parameter_size},
          has_texts ? texts_[i].first.c_str() : "",
          has_texts ? texts_[i].second.c_str() : ""};
}

}  // namespace velt::IR::gen
