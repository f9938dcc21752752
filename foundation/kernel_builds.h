// Kernels are compiled once for each instruction set, with the same results. A table of kernels is declared in the
// namespace of each build and joined below them:
//
//   namespace sse { extern const gemm_kernels gemm_table; }
//   namespace avx { extern const gemm_kernels gemm_table; }
//   namespace avx512 { extern const gemm_kernels gemm_table; }
//   inline constexpr builds gemm_table{sse::gemm_table, avx::gemm_table, avx512::gemm_table};
//
//   const gemm_kernels& kernels = for_this_processor(gemm_table);
#pragma once

namespace velt {

// What the kernels are compiled for; each processor that runs one build runs those before it.
enum class instruction_set { sse, avx, avx512 };

// The last build that this processor runs.
instruction_set get_instruction_set();

template <class Table> struct builds {
  const Table &sse, &avx, &avx512;
};

// The fastest build of a table that this processor runs.
template <class Table> const Table& for_this_processor(const builds<Table>& tables) {
  switch (get_instruction_set()) {
    case instruction_set::avx512: return tables.avx512;
    case instruction_set::avx: return tables.avx;
    default: return tables.sse;
  }
}

}  // namespace velt
