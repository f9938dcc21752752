// Bounds checks for the loop nests that untrusted graphs contain in the parameters of operations.
#pragma once

#include "foundation/checked.h"
#include "foundation/loop_nest.h"

#include <cstdint>
#include <optional>

namespace velt {

// The memory of an operand that a loop nest may access.
struct OperandMemory {
  uint64_t bytes = 0;
  unsigned element_bits = 0;
  bool is_broadcast = false;             // whether each run reads only one element of the operand

  constexpr bool can_hold(std::optional<uint64_t> elements) const {
    const auto needed_bits = checked_mul(elements, element_bits);
    return needed_bits && *needed_bits / 8 + (*needed_bits % 8 != 0) <= bytes;
  }
};

// Returns the number of runs of contiguous elements in a loop nest, or nullopt if this number overflows.
template <size_t N> constexpr std::optional<uint64_t> count_runs(const loop_nest<N>& nest) {
  std::optional<uint64_t> runs = 1;
  for (size_t k = 0; k < nest.rank; ++k) {
    if (nest.size[k] == 0) return 0;
    runs = checked_mul(runs, nest.size[k]);
  }
  return runs;
}

// Whether a loop nest stays inside the memory of an operand. No size of the nest may be 0. Returns false for negative
// strides, which become huge unsigned numbers here.
template <size_t N>
constexpr bool is_operand_in_bounds(const loop_nest<N>& nest, size_t operand, const OperandMemory& memory) {
  // number of elements from the first to the last accessed one
  std::optional<uint64_t> spanned_elements = memory.is_broadcast ? 1 : nest.run_length;
  for (size_t k = 0; k < nest.rank; ++k) {
    const uint64_t stride = static_cast<uint64_t>(nest.stride[operand][k]);
    spanned_elements = checked_add(spanned_elements, checked_mul<uint64_t>(nest.size[k] - 1, stride));
  }
  return memory.can_hold(spanned_elements);
}

// Whether a loop nest stays inside the memory of all operands, and writes no more elements than the output can hold.
// Without the second condition, a nest with strides of 0 could write a few bytes for years.
template <size_t N>
constexpr bool is_nest_in_bounds(const loop_nest<N>& nest, const std::array<OperandMemory, N>& memories) {
  const std::optional<uint64_t> runs = count_runs(nest);
  const bool is_empty = nest.run_length == 0 || runs == 0;
  if (is_empty) return true;
  if (!runs) return false;
  const OperandMemory& output = memories[0];
  if (!output.can_hold(checked_mul<uint64_t>(*runs, nest.run_length))) return false;
  for (size_t i = 0; i < N; ++i)
    if (!is_operand_in_bounds(nest, i, memories[i])) return false;
  return true;
}

}  // namespace velt
