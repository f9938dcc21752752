// Short runs that are computed as one. With a last dimension of few elements, such as the colours of pixels, a kernel
// would be called for each of them. Where results lie one behind the other, inputs are written out in the same way, a
// block at a time, and the kernel meets long runs only.
#pragma once

#include "foundation/loop_nest.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// Whether runs have at most `longest` elements, and those of operand 0 lie one behind the other.
template <size_t N> bool has_short_runs(const loop_nest<N>& nest, size_t longest) {
  if (nest.rank == 0 || nest.run_length < 2 || nest.run_length > longest) return false;
  size_t packed = nest.run_length;
  for (size_t k = 0; k < nest.rank; packed *= nest.size[k++])
    if (nest.stride[0][k] != static_cast<ptrdiff_t>(packed)) return false;
  return packed >= 4 * nest.run_length;
}

// How one operand of a nest is walked.
template <size_t N> loop_nest<1> operand_nest(const loop_nest<N>& nest, size_t operand) {
  loop_nest<1> own;
  own.run_length = nest.run_length, own.rank = nest.rank, own.size = nest.size, own.stride[0] = nest.stride[operand];
  return own;
}

// An input in the order of operand 0: element i here belongs to element i there.
class input_packer {
 public:
  static constexpr size_t max_elements = 1024;

  input_packer() {}                               // `= default` would clear what is written later

  // The operand of a nest that has short runs, with elements of 1, 2 or 4 bytes. `fixed`: it stands still in a run.
  template <size_t N>
  void load(const loop_nest<N>& nest, size_t operand, bool fixed, const void* data, size_t element_size) {
    nest_ = operand_nest(nest, operand);
    fixed_ = fixed;
    data_ = static_cast<const std::byte*>(data);
    size_ = element_size;
    prepare();
  }

  // `count` elements from `first` on, at most `max_elements`.
  const void* at(size_t first, size_t count);

 private:
  void prepare();
  void write(range rows);

  loop_nest<1> nest_;
  bool fixed_ = false, packed_ = false;
  const std::byte* data_ = nullptr;
  size_t size_ = 0;
  size_t period_ = 0;                             // elements that are written once and repeat; 0: written each time
  alignas(64) std::byte written_[2 * max_elements * sizeof(uint32_t) + 16];
};

// Whether `at` writes the elements each time: they neither lie as they are wanted nor repeat soon.
bool is_written_again(const loop_nest<1>& walk, bool fixed);

}  // namespace velt
