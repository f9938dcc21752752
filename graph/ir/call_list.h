// The kernel calls of a subgraph. Until the graph is written, they are stored in a packed form, because large programs
// have hundreds of thousands of calls.
#pragma once

#include "foundation/arena.h"
#include "graph/ir/format.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace velt::IR::gen {

struct Tensor;
struct Operation;

// The parameters of a kernel in packed form: most of their words are 0, so only the number of consecutive zeros is
// stored.
class PackedParameters {
 public:
  // The number of zero bytes, and of the other bytes that come after them. These other bytes follow this struct in
  // memory, padded to whole words.
  struct Part { uint32_t zero_bytes, stored_bytes; };

  PackedParameters(const std::byte* data, size_t size) : data_(data), size_(size) {}
  // Calls visit_range(offset, bytes) for each range of parameters that is stored. Parameters are packed into parts: a
  // header with the number of zero bytes and of stored bytes, then the stored bytes. The zeros themselves aren't
  // stored.
  template <class F> void for_each_stored_range(F&& visit_range) const {
    const std::byte* next_part = data_;
    size_t offset = 0;
    while (offset < size_) {
      const Part part = *reinterpret_cast<const Part*>(next_part);
      const std::byte* const stored_bytes = next_part + sizeof part;
      offset += part.zero_bytes;
      if (part.stored_bytes != 0) {
        // The last word may be padded, so don't pass more bytes than the parameters have.
        const size_t range_size = std::min<size_t>(part.stored_bytes, size_ - offset);
        visit_range(offset, std::span(stored_bytes, range_size));
      }
      offset += part.stored_bytes;
      next_part = stored_bytes + part.stored_bytes;
    }
  }

 private:
  const std::byte* data_;
  size_t size_;
};

class CallList {
 public:
  CallList() = default;
  CallList(const CallList&) = delete;
  ~CallList() {
    for (const Block& block : blocks_) arena_release(block.start, block.size);
  }

  struct CallHeader {
    size_t bytes;                                        // size of the packed call in bytes, including this header
    uint32_t kernel_id, output_count, input_count, shape_pass;
    uint64_t parameter_alignment, parameter_size, scratch_size, persistent_offset;
  };
  struct Call : CallHeader {
    std::span<const Tensor* const> operands;             // outputs, then inputs
    std::span<const uint8_t> layout_flags;               // an `OperandUse` for each operand
    PackedParameters parameters;
    const char *description, *name;
  };

  void add(const Operation& operation);
  size_t size() const { return size_; }
  bool has_shape_pass() const { return has_shape_pass_; }

  // Calls visit_call(call) for each kernel call, in the order in which the calls were added.
  template <class F> void for_each(F&& visit_call) const {
    size_t call_index = 0;
    for (const Block& block : blocks_) {
      size_t offset = 0;
      while (offset < block.used_bytes) {
        const Call call = decode_call(block.start + offset, call_index);
        visit_call(call);
        offset += call.bytes;
        ++call_index;
      }
    }
  }

 private:
  struct Block {
    std::byte* start;
    size_t size, used_bytes;
  };
  void add_packed_call(const Operation& operation);
  std::byte* allocate(size_t bytes);
  bool resize_last_block(size_t size);                   // returns whether the block has `size` bytes now
  Call decode_call(const std::byte* call_begin, size_t call_index) const;

  std::vector<Block> blocks_;
  // Description and name of each call, up to the last call that has any.
  std::vector<std::pair<std::string, std::string>> debug_texts_;
  size_t size_ = 0;
  bool has_shape_pass_ = false;
};

}  // namespace velt::IR::gen
