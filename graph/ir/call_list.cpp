#include "graph/ir/call_list.h"

#include "graph/ir/builder.h"

#include <algorithm>
#include <cstring>

namespace velt::IR::gen {
namespace {

constexpr size_t max_block_size = size_t{1} << 14;
constexpr size_t word_size = 8;

// The parts of a packed call, as byte offsets from its beginning: the header, a pointer to each operand, the
// `OperandUse` of each operand, and the packed parameters.
struct PartOffsets { size_t tensors, operand_uses, parameters; };
PartOffsets find_part_offsets(size_t operand_count) {
  const size_t tensors = sizeof(CallList::CallHeader);
  const size_t operand_uses = tensors + operand_count * sizeof(Tensor*);
  const size_t parameters = operand_uses + align_up(operand_count, word_size);
  return {.tensors = tensors, .operand_uses = operand_uses, .parameters = parameters};
}

// Packs the parameters of a kernel into `destination`. The packed form is a list of parts: a header with the number of
// zero bytes and of other bytes, then these other bytes. For example, the 8-byte words 0, 0, 5, 7 become one part with
// 16 zero bytes and the 16 bytes of 5 and 7. Returns the end of the packed bytes.
std::byte* pack_without_zeros(std::span<const std::byte> parameters, std::byte* destination) {
  const size_t size = parameters.size();
  const auto is_zero_word = [&](size_t offset) {
    uint64_t word = 0;
    const size_t remaining_size = size - offset;
    if (remaining_size >= word_size) std::memcpy(&word, &parameters[offset], word_size);
    else std::memcpy(&word, &parameters[offset], remaining_size);
    return word == 0;
  };
  size_t offset = 0;
  while (offset < size) {
    const size_t zeros_begin = offset;
    while (offset < size && is_zero_word(offset)) offset += word_size;
    const size_t stored_begin = offset;
    while (offset < size && !is_zero_word(offset)) offset += word_size;
    const PackedParameters::Part part = {.zero_bytes = static_cast<uint32_t>(stored_begin - zeros_begin),
                                         .stored_bytes = static_cast<uint32_t>(offset - stored_begin)};
    std::memcpy(destination, &part, sizeof part);
    destination += sizeof part;
    if (part.stored_bytes != 0) {
      const size_t stored_end = std::min(offset, size);        // the last word may be incomplete
      std::memcpy(destination, &parameters[stored_begin], stored_end - stored_begin);
    }
    destination += part.stored_bytes;
  }
  return destination;
}

}  // namespace

// Returns memory for `bytes` bytes. Extends the last block if possible. Blocks are as small as possible, because most
// subgraphs have few calls.
std::byte* CallList::allocate(size_t bytes) {
  if (!blocks_.empty()) {
    const Block& last_block = blocks_.back();
    if (resize_last_block(last_block.used_bytes + bytes)) return last_block.start + last_block.used_bytes;
  }
  // Add the list entry before the memory is allocated, since adding it may throw.
  blocks_.push_back({});
  blocks_.back() = {.start = static_cast<std::byte*>(arena_allocate(bytes)), .size = bytes, .used_bytes = 0};
  return blocks_.back().start;
}

bool CallList::resize_last_block(size_t size) {
  Block& last_block = blocks_.back();
  const bool is_resized =
      size <= max_block_size && arena_resize_in_place(last_block.start, last_block.size, size);
  if (is_resized) last_block.size = size;
  return size <= last_block.size;
}

void CallList::add(const Operation& operation) {
  add_packed_call(operation);
  const bool has_debug_texts = !operation.description.empty() || !operation.name.empty();
  if (has_debug_texts) {
    debug_texts_.resize(size_);                        // adds empty texts for previous calls without any
    debug_texts_.emplace_back(operation.description, operation.name);
  }
  ++size_;
  if (operation.shape_pass) has_shape_pass_ = true;
}

// Appends a kernel call to the list in packed form: a header, a pointer to each operand, when the memory of each
// operand is in use, and the parameters of the kernel without words that are 0. Large programs have hundreds of
// thousands of calls.
void CallList::add_packed_call(const Operation& operation) {
  const size_t operand_count = operation.outputs.size() + operation.inputs.size();
  const PartOffsets offsets = find_part_offsets(operand_count);
  // The packed parameters are at most as large as the original ones and one word, which tells how many zeros were left
  // out.
  const size_t max_packed_size = align_up(operation.parameters.size(), word_size) + word_size;  // may add one word
  std::byte* const call_begin = allocate(offsets.parameters + max_packed_size);

  auto* next_tensor = reinterpret_cast<const Tensor**>(call_begin + offsets.tensors);
  auto* next_operand_use = reinterpret_cast<uint8_t*>(call_begin + offsets.operand_uses);
  const auto append_operands = [&](std::span<Tensor* const> operands) {
    for (const Tensor* operand : operands) {
      *next_tensor++ = operand;
      *next_operand_use++ = operation.layout_flags.get(operand);
    }
  };
  append_operands(operation.outputs);
  append_operands(operation.inputs);
  const std::byte* const call_end = pack_without_zeros(operation.parameters, call_begin + offsets.parameters);
  const auto call_size = static_cast<size_t>(call_end - call_begin);
  new (call_begin) CallHeader{.bytes = call_size,
                              .kernel_id = operation.kernel_id,
                              .output_count = static_cast<uint32_t>(operation.outputs.size()),
                              .input_count = static_cast<uint32_t>(operation.inputs.size()),
                              .shape_pass = operation.shape_pass ? 1u : 0u,
                              .parameter_alignment = operation.parameter_alignment,
                              .parameter_size = operation.parameters.size(),
                              .scratch_size = operation.scratch_size,
                              .persistent_offset = operation.persistent_offset};
  blocks_.back().used_bytes += call_size;
  resize_last_block(blocks_.back().used_bytes);        // frees the memory that the packed parameters don't need
}

// Reads a kernel call from its packed form: a header, a pointer to each operand, when the memory of each operand is in
// use, and the parameters of the kernel without words that are 0. `call_index` is the index of the call in the list,
// under which its description and its name are stored, if it has any.
CallList::Call CallList::decode_call(const std::byte* call_begin, size_t call_index) const {
  const auto& header = *reinterpret_cast<const CallHeader*>(call_begin);
  const size_t operand_count = size_t{header.output_count} + header.input_count;
  const PartOffsets offsets = find_part_offsets(operand_count);
  const auto* tensors = reinterpret_cast<const Tensor* const*>(call_begin + offsets.tensors);
  const auto* operand_uses = reinterpret_cast<const uint8_t*>(call_begin + offsets.operand_uses);
  const PackedParameters parameters(call_begin + offsets.parameters, header.parameter_size);
  const char* description = "";
  const char* name = "";
  if (call_index < debug_texts_.size()) {
    description = debug_texts_[call_index].first.c_str();
    name = debug_texts_[call_index].second.c_str();
  }
  return {header, {tensors, operand_count}, {operand_uses, operand_count}, parameters, description, name};
}

}  // namespace velt::IR::gen
