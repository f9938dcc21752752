// Describes arguments of functions, for callers that are about to bind them.
#pragma once

#include "graph/ir/graph_view.h"

#include <velt/velt.h>

namespace velt {

enum class SizeSource : uint8_t {
  declared,          // sizes as compiled
  current,           // sizes that the context knows now
  with_defaults      // the same, but unknown sizes are replaced by the default sizes of the model, if it has any
};

// Describe an argument of a function, without data. Unknown sizes are 0 in a descriptor and -1 in a tensor. Return 0,
// or -1 after logging an error with the name of the entry point.
int fill_argument_descriptor(const GraphView& graph, const char* function, const char* argument, SizeSource size_source,
                             const char* entry_point, VELTNDArrayDescriptor& result);
int fill_argument_tensor(const GraphView& graph, const char* function, const char* argument, SizeSource size_source,
                         const char* entry_point, VELTTensor& result);

// Sets the strides that the graph expects for a tensor whose sizes the caller has set. Returns the same as above.
int fill_argument_strides(const GraphView& graph, const char* function, const char* argument,
                          const char* entry_point, VELTTensor& tensor);

}  // namespace velt
