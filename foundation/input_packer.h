// Packs inputs whose contiguous runs are short, such as the color channels of a pixel, since a kernel call for each run
// would be slow. If the output is packed, the inputs are copied to a buffer in the order of the output, up to 1024
// elements at a time, and one kernel call processes many runs.
#pragma once

#include "foundation/loop_nest.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// Whether a loop nest processes short runs of contiguous elements: at least four runs, with 2 to `max_run_length`
// elements each. The output (operand 0) must also be packed.
template <size_t N> bool has_short_runs(const loop_nest<N>& nest, size_t max_run_length) {
  if (nest.rank == 0 || nest.run_length < 2 || nest.run_length > max_run_length) return false;
  size_t packed_stride = nest.run_length;
  for (size_t k = 0; k < nest.rank; ++k) {
    if (nest.stride[0][k] != static_cast<ptrdiff_t>(packed_stride)) return false;
    packed_stride *= nest.size[k];
  }
  const size_t element_count = packed_stride;
  return element_count >= 4 * nest.run_length;
}

// Returns a loop nest over a single operand of `nest`.
template <size_t N> loop_nest<1> extract_operand_nest(const loop_nest<N>& nest, size_t operand) {
  return {.run_length = nest.run_length, .rank = nest.rank, .size = nest.size, .stride = {nest.stride[operand]}};
}

// Packs an input of an elementwise operation in the order of the output: element i of the packed input is used for
// element i of the output.
class input_packer {
 public:
  static constexpr size_t max_elements = 1024;

  // A defaulted constructor would fill the buffer with zeros, which takes time.
  input_packer() {}

  // Sets the input to operand number `operand` of a loop nest with runs of at most `max_elements / 2` contiguous
  // elements. Elements have 1, 2 or 4 bytes. `is_broadcast` means that the operand has one element per run.
  template <size_t N>
  void set_input(const loop_nest<N>& nest, size_t operand, bool is_broadcast, const void* data, size_t element_size) {
    nest_ = extract_operand_nest(nest, operand);
    is_broadcast_ = is_broadcast;
    data_ = static_cast<const std::byte*>(data);
    element_size_ = element_size;
    pack_if_repeating();
  }

  // Returns a pointer to `element_count` elements of the packed input, beginning with `first_element`. `element_count`
  // is at most `max_elements`. The pointer is valid until the next call.
  const void* get_packed_elements(size_t first_element, size_t element_count);

 private:
  void pack_if_repeating();
  void pack_runs(range runs);

  loop_nest<1> nest_;
  bool is_broadcast_ = false, is_input_contiguous_ = false;
  const std::byte* data_ = nullptr;
  size_t element_size_ = 0;
  // Length of the repeating pattern in `buffer_`, in elements. 0 if the input is contiguous, or if elements are packed
  // in each call.
  size_t repeat_length_ = 0;
  // A repeating pattern has at most `max_elements` elements, and is followed by at most `max_elements` elements that
  // repeat it. If elements are packed in each call, the first and the last run are packed completely, even if only a
  // part of them is needed. The last 16 bytes are needed because `repeat_with_overrun` writes whole vectors.
  alignas(64) std::byte buffer_[2 * max_elements * sizeof(uint32_t) + 16];
};

// Whether `input_packer::get_packed_elements` has to copy elements in each call. It doesn't if the input is contiguous,
// or repeats after at most `max_elements` elements.
bool is_packed_in_each_call(const loop_nest<1>& nest, bool is_broadcast);

}  // namespace velt
