// Packs inputs, so that kernels process many short runs in one call. If the last dimension has few elements, such as
// the colours of pixels, a kernel would be called for each run. If the output is packed, the inputs are packed in the
// same order instead, some elements at a time, and the kernel is called for long runs only.
#pragma once

#include "foundation/loop_nest.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// Whether runs have 2 to `max_run_length` elements, there are at least four of them, and operand 0 is packed.
template <size_t N> bool has_short_runs(const loop_nest<N>& nest, size_t max_run_length) {
  if (nest.rank == 0 || nest.run_length < 2 || nest.run_length > max_run_length) return false;
  size_t packed = nest.run_length;
  for (size_t k = 0; k < nest.rank; packed *= nest.size[k++])
    if (nest.stride[0][k] != static_cast<ptrdiff_t>(packed)) return false;
  return packed >= 4 * nest.run_length;
}

// Returns the loop nest of a single operand.
template <size_t N> loop_nest<1> operand_nest(const loop_nest<N>& nest, size_t operand) {
  loop_nest<1> own;
  own.run_length = nest.run_length, own.rank = nest.rank, own.size = nest.size, own.stride[0] = nest.stride[operand];
  return own;
}

// An input that is packed in the order of operand 0, the output: its element i is used for element i of the output.
class input_packer {
 public:
  static constexpr size_t max_elements = 1024;

  input_packer() {}                               // `= default` would clear what is written later

  // Sets the input: an operand of a nest that has short runs. Its elements have 1, 2 or 4 bytes. If `is_broadcast`, the
  // operand has one element per run.
  template <size_t N>
  void load(const loop_nest<N>& nest, size_t operand, bool is_broadcast, const void* data, size_t element_size) {
    nest_ = operand_nest(nest, operand);
    is_broadcast_ = is_broadcast;
    data_ = static_cast<const std::byte*>(data);
    element_size_ = element_size;
    prepare();
  }

  // Returns `count` elements from `first` on, at most `max_elements`. They are valid until the next call.
  const void* at(size_t first, size_t count);

 private:
  void prepare();
  void pack_runs(range runs);

  loop_nest<1> nest_;
  bool is_broadcast_ = false, is_contiguous_ = false;
  const std::byte* data_ = nullptr;
  size_t element_size_ = 0;
  size_t period_ = 0;                             // length of a repeating pattern, packed once; 0: packed in each call
  alignas(64) std::byte buffer_[2 * max_elements * sizeof(uint32_t) + 16];
};

// Whether `input_packer::at` copies the elements in each call, because the input is neither contiguous nor repeats
// after at most `max_elements` elements.
bool is_packed_in_each_call(const loop_nest<1>& nest, bool is_broadcast);

}  // namespace velt
