// Looking at tensors while a graph runs: checksums, comparison with expected values, NaNs and infinities. All of
// it prints to standard output, works element by element, and changes nothing.
#pragma once

#include "graph/runtime/op_call.h"

#include <velt/velt.hpp>

#include <cstdio>
#include <string_view>

namespace velt {

// The loop for contexts with expected values or NaN checks. Refuses a graph without debug information.
int GraphExecuteDebug(GraphInternal& context, uint32_t subgraph, std::string_view name);

// A tensor as it lies in memory. `factors`: of an interleaved one, else null.
struct TracedTensor : view {
  const uint16_t* factors = nullptr;
};

// The first element, in index order, that is no finite number. Only floating-point tensors can have one.
struct NotFinite { enum { none, nan, infinity } kind = none; uint64_t index = 0; };
NotFinite nan_inf_scan(const TracedTensor& tensor);

// The largest difference, and its ratio to the largest expected value; NaNs when the two cannot be compared. Says
// where the difference first matters, and the ratio of signal to noise.
struct Difference { float absolute, relative; };
Difference compare_with_expected(const TracedTensor& tensor, const VELTDebugIntermediateValue& expected);

// Adler-32 of a tensor's bytes in index order.
uint32_t tensor_data_hash(const TracedTensor& tensor);

void dump_tensor_text(const TracedTensor& tensor, std::FILE* file);

}  // namespace velt
