// Kernels are compiled once for each instruction set, with the same results. A header declares a table of kernels,
// which each build defines in a namespace of its own, and callers take the fastest one:
//
//   VELT_BUILDS(gemm_kernels, gemm_table);
//
//   const gemm_kernels& kernels = for_this_processor(gemm_table);
#pragma once

namespace velt {

// The instruction sets for which kernels are compiled. A processor that has one also has those before it.
enum class instruction_set { sse, avx, avx512 };

// Returns the last instruction set that this processor has.
instruction_set get_instruction_set();

template <class Table> struct builds {
  const Table &sse, &avx, &avx512;
};

// Declares a table of kernels, in the namespace `velt`. The size of an array follows its name:
//   VELT_BUILDS(gru_kernels, gru_gates, [4]);
#define VELT_BUILDS(table, name, ...)                         \
  namespace sse { extern const table name __VA_ARGS__; }      \
  namespace avx { extern const table name __VA_ARGS__; }      \
  namespace avx512 { extern const table name __VA_ARGS__; }   \
  inline constexpr builds name{sse::name, avx::name, avx512::name}

// Returns the fastest build of a table that this processor can run.
template <class Table> const Table& for_this_processor(const builds<Table>& tables) {
  switch (get_instruction_set()) {
    case instruction_set::avx512: return tables.avx512;
    case instruction_set::avx: return tables.avx;
    default: return tables.sse;
  }
}

}  // namespace velt
