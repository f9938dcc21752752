// Selects kernels for the current processor. Kernels are compiled once for each instruction set, and all builds give
// the same results. A header declares a table of kernels, which each build defines in its own namespace. Callers get
// the fastest table that the processor supports:
//
//   VELT_BUILDS(gemm_kernels, gemm_table);
//
//   const gemm_kernels& kernels = select_kernels_for_cpu(gemm_table);
#pragma once

namespace velt {

// The instruction sets for which kernels are compiled. Each includes the previous ones.
enum class instruction_set { sse, avx, avx512 };

// Returns the newest instruction set that the current processor supports, among those for which kernels are compiled.
instruction_set get_instruction_set();

template <class Table> struct builds {
  const Table &sse, &avx, &avx512;
};

// Declares a table of kernels, in the namespace `velt`. If the table is an array, its size follows the name:
//   VELT_BUILDS(gru_kernels, gru_gates, [4]);
#define VELT_BUILDS(table, name, ...)                         \
  namespace sse { extern const table name __VA_ARGS__; }      \
  namespace avx { extern const table name __VA_ARGS__; }      \
  namespace avx512 { extern const table name __VA_ARGS__; }   \
  inline constexpr builds name{sse::name, avx::name, avx512::name}

// Returns the table of kernels for the newest instruction set that the current processor supports.
template <class Table> const Table& select_kernels_for_cpu(const builds<Table>& tables) {
  switch (get_instruction_set()) {
    case instruction_set::avx512: return tables.avx512;
    case instruction_set::avx: return tables.avx;
    default: return tables.sse;
  }
}

}  // namespace velt
