// Debugging aids that inspect tensors while a graph is executed: checksums, comparison with expected values, detection
// of NaNs and infinities. They print to standard output, process element by element, and change nothing.
#pragma once

#include "graph/runtime/op_call.h"

#include <velt/velt.hpp>

#include <cstdio>
#include <string_view>

namespace velt {

// Executes a subgraph in a context with expected values or NaN checks. Fails if the graph has no debug information.
int GraphExecuteDebug(GraphInternal& context, uint32_t subgraph, std::string_view name);

// A tensor with its memory layout. `factors` are those of an interleaved tensor, and otherwise null.
struct TracedTensor : view {
  const uint16_t* factors = nullptr;
};

// Returns the first element, in row-major order, that is a NaN or infinite. Only floating-point tensors can have one.
struct NotFinite { enum { none, nan, infinity } kind = none; uint64_t index = 0; };
NotFinite nan_inf_scan(const TracedTensor& tensor);

// Returns the largest absolute difference, and its ratio to the largest expected value, or NaNs if the two can't be
// compared. Prints the index of the first large difference, and the signal-to-noise ratio.
struct Difference { float absolute, relative; };
Difference compare_with_expected(const TracedTensor& tensor, const VELTDebugIntermediateValue& expected);

// Returns the Adler-32 checksum of a tensor's elements in row-major order.
uint32_t tensor_data_hash(const TracedTensor& tensor);

void dump_tensor_text(const TracedTensor& tensor, std::FILE* file);

}  // namespace velt
