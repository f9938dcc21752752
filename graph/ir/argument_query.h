// What callers ask about an argument before they bind it.
#pragma once

#include "graph/ir/graph_view.h"

#include <velt/velt.h>

namespace velt {

enum class SizeSource : uint8_t {
  declared,          // as compiled
  current,           // with the sizes that a context knows
  with_defaults      // ... and, where a size is still unknown, the default that the model gives
};

// Both describe a function's argument, without data: unknown sizes are 0 in the descriptor and -1 in the tensor.
// 0, or -1 after a message under the entry point's name.
int fill_argument_descriptor(const GraphView& graph, const char* function, const char* argument, SizeSource size_source,
                             const char* entry_point, VELTNDArrayDescriptor& result);
int fill_argument_tensor(const GraphView& graph, const char* function, const char* argument, SizeSource size_source,
                         const char* entry_point, VELTTensor& result);

// Gives a tensor, whose sizes the caller has set, the strides that the graph needs.
int fill_argument_strides(const GraphView& graph, const char* function, const char* argument,
                          const char* entry_point, VELTTensor& tensor);

}  // namespace velt
