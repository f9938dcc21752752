// Debugging aids that inspect tensors while a graph is executed: checksums, comparison with expected values, detection
// of NaNs and infinities. They print to standard output, process element by element, and change nothing.
#pragma once

#include "graph/runtime/op_call.h"

#include <velt/velt.hpp>

#include <cstdio>
#include <string_view>

namespace velt {

// Executes a subgraph, and compares the results with expected values or searches them for NaNs, depending on the
// settings of the context. Returns -1 if the graph has no debug information.
int GraphExecuteDebug(GraphInternal& context, uint32_t subgraph, std::string_view name);

// A view of a tensor whose elements may be interleaved in memory. If they aren't, `interleave_factors` is null.
struct TracedTensor : view {
  const uint16_t* interleave_factors = nullptr;
};

// The first element of a tensor, in row-major order, that is a NaN or infinite. `kind` is `none` if `nan_inf_scan`
// finds no such element, or if the tensor isn't a floating-point tensor.
struct NonFiniteElement { enum { none, nan, infinity } kind = none; uint64_t index = 0; };
NonFiniteElement nan_inf_scan(const TracedTensor& tensor);

// The largest absolute difference between a tensor and its expected values, and the ratio of this difference to the
// largest expected value. Both are NaN if the types or shapes differ. `compare_with_expected` also prints the index of
// the first large difference, and the signal-to-noise ratio.
struct Difference { float absolute, relative; };
Difference compare_with_expected(const TracedTensor& tensor, const VELTDebugIntermediateValue& expected);

// Returns the Adler-32 checksum of a tensor's elements in row-major order.
uint32_t tensor_data_hash(const TracedTensor& tensor);

void dump_tensor_text(const TracedTensor& tensor, std::FILE* file);

}  // namespace velt
