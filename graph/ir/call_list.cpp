#include "graph/ir/call_list.h"

#include "graph/ir/builder.h"

#include <algorithm>
#include <cstring>

namespace velt::IR::gen {
namespace {

constexpr size_t max_block_size = size_t{1} << 14;
constexpr size_t word_size = 8;

// Packs the parameters of a kernel into `destination`, and leaves out all words that are 0. Returns the end of the
// packed bytes.
std::byte* pack_without_zeros(std::span<const std::byte> parameters, std::byte* destination) {
  const size_t whole_words_size = parameters.size() / word_size * word_size;
  const auto is_zero_word = [&](size_t offset) {
    uint64_t value = 0;
    if (offset < whole_words_size) std::memcpy(&value, &parameters[offset], word_size);
    else std::memcpy(&value, &parameters[offset], parameters.size() - whole_words_size);
    return value == 0;
  };
  for (size_t offset = 0; offset < parameters.size();) {
    const size_t zeros_begin = offset;
    while (offset < parameters.size() && is_zero_word(offset)) offset += word_size;
    const size_t data_begin = offset;
    while (offset < parameters.size() && !is_zero_word(offset)) offset += word_size;
    const PackedParameters::Part part{static_cast<uint32_t>(data_begin - zeros_begin),
                                      static_cast<uint32_t>(offset - data_begin)};
    std::memcpy(destination, &part, sizeof part);
    if (data_begin < offset)
      std::memcpy(destination + sizeof part, &parameters[data_begin], std::min(offset, parameters.size()) - data_begin);
    destination += sizeof part + part.stored_bytes;
  }
  return destination;
}

}  // namespace

// Returns memory for `bytes` bytes. Extends the last block if possible. Blocks are as small as possible, because most
// subgraphs have few calls.
std::byte* CallList::allocate(size_t bytes) {
  if (!blocks_.empty() && resize_last_block(blocks_.back().used_bytes + bytes))
    return blocks_.back().start + blocks_.back().used_bytes;
  blocks_.push_back({});
  blocks_.back() = {static_cast<std::byte*>(arena_allocate(bytes)), bytes, 0};
  return blocks_.back().start;
}

bool CallList::resize_last_block(size_t size) {
  Block& last = blocks_.back();
  if (size > max_block_size || !arena_resize_in_place(last.start, last.size, size)) return size <= last.size;
  last.size = size;
  return true;
}

void CallList::add(const Operation& operation) {
  const size_t operand_count = operation.outputs.size() + operation.inputs.size(),
               parameter_size = operation.parameters.size();
  // Reserve one more word than the parameters have, since packing can make them longer by one word.
  std::byte* const call_begin =
      allocate(sizeof(CallHeader) + operand_count * sizeof(Tensor*) + align_up(operand_count, word_size) +
               align_up(parameter_size, word_size) + word_size);
  auto* next_tensor = reinterpret_cast<const Tensor**>(call_begin + sizeof(CallHeader));
  auto* next_operand_use = reinterpret_cast<uint8_t*>(next_tensor + operand_count);
  std::byte* const packed_parameters =
      reinterpret_cast<std::byte*>(next_operand_use) + align_up(operand_count, word_size);
  for (const auto& list : {std::span<Tensor* const>(operation.outputs), std::span<Tensor* const>(operation.inputs)})
    for (const Tensor* operand : list) {
      *next_tensor++ = operand;
      *next_operand_use++ = operation.layout_flags.get(operand);
    }
  const auto call_size = static_cast<size_t>(pack_without_zeros(operation.parameters, packed_parameters) - call_begin);
  new (call_begin) CallHeader{call_size,
                              operation.kernel_id,
                              static_cast<uint32_t>(operation.outputs.size()),
                              static_cast<uint32_t>(operation.inputs.size()),
                              operation.shape_pass,
                              operation.parameter_alignment,
                              parameter_size,
                              operation.scratch_size,
                              operation.persistent_offset};
  blocks_.back().used_bytes += call_size;
  resize_last_block(blocks_.back().used_bytes);

  if (!operation.description.empty() || !operation.name.empty()) {
    debug_texts_.resize(size_);
    debug_texts_.emplace_back(operation.description, operation.name);
  }
  ++size_;
  has_shape_pass_ |= operation.shape_pass;
}

CallList::Call CallList::decode_call(const std::byte* call_begin, size_t call_index) const {
  const auto& header = *reinterpret_cast<const CallHeader*>(call_begin);
  const size_t operand_count = size_t{header.output_count} + header.input_count;
  const auto* tensors = reinterpret_cast<const Tensor* const*>(&header + 1);
  const auto* operand_uses = reinterpret_cast<const uint8_t*>(tensors + operand_count);
  const bool has_debug_texts = call_index < debug_texts_.size();
  return {
      header,
      {tensors, operand_count},
      {operand_uses, operand_count},
      {reinterpret_cast<const std::byte*>(operand_uses) + align_up(operand_count, word_size), header.parameter_size},
      has_debug_texts ? debug_texts_[call_index].first.c_str() : "",
      has_debug_texts ? debug_texts_[call_index].second.c_str() : ""};
}

}  // namespace velt::IR::gen
