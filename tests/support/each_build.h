// What holds for one build of the kernels holds for all that this processor runs.
#pragma once

#include "foundation/kernel_builds.h"

#include <span>
#include <vector>

namespace velt::test {

inline constexpr const char* build_names[] = {"sse", "avx", "avx512"};

inline size_t runnable_builds() { return 1 + static_cast<size_t>(get_instruction_set()); }

// A table in each of these builds, in the order of `build_names`.
template <class Table> std::vector<const Table*> each_build(const builds<Table>& tables) {
  const Table* const all[] = {&tables.sse, &tables.avx, &tables.avx512};
  return {all, all + runnable_builds()};
}

// The same for a row per build that a test makes itself.
template <class Row> std::span<const Row> runnable(const Row (&rows)[3]) { return {rows, runnable_builds()}; }

}  // namespace velt::test
