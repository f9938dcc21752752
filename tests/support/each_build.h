// Lists the builds of the kernels that the current processor can execute, so that tests can check them all.
#pragma once

#include "foundation/kernel_builds.h"

#include <span>
#include <vector>

namespace velt::test {

inline constexpr const char* build_names[] = {"sse", "avx", "avx512"};

inline size_t count_runnable_builds() { return 1 + static_cast<size_t>(get_instruction_set()); }

// Returns the kernel tables of these builds, in the order of `build_names`.
template <class Table> std::vector<const Table*> get_runnable_tables(const builds<Table>& tables) {
  const Table* const all_tables[] = {&tables.sse, &tables.avx, &tables.avx512};
  return {all_tables, all_tables + count_runnable_builds()};
}

// Returns the rows of these builds, from an array that a test has made.
template <class Row> std::span<const Row> get_runnable_rows(const Row (&rows)[3]) {
  return {rows, count_runnable_builds()};
}

}  // namespace velt::test
