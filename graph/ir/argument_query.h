// Fills in descriptors of a function's arguments, for callers that are about to pass these arguments.
#pragma once

#include "graph/ir/graph_view.h"

#include <velt/velt.h>

namespace velt {

enum class SizeSource : uint8_t {
  declared,          // the sizes in the graph
  current,           // the current sizes in the context
  with_defaults      // the current sizes, with the default sizes of the model in place of unknown ones
};

// Fill in the shape and data type of an argument, but not its data pointer. Unknown sizes are set to 0 in a descriptor,
// and to -1 in a tensor. Return 0 on success, and -1 after logging an error with the name of the entry point.
int fill_argument_descriptor(const GraphView& graph, const char* function_name, const char* argument_name,
                             SizeSource size_source, const char* entry_point, VELTNDArrayDescriptor& result);
int fill_argument_tensor(const GraphView& graph, const char* function_name, const char* argument_name,
                         SizeSource size_source, const char* entry_point, VELTTensor& result);

// Sets `tensor.stride` to the strides that the graph expects for the sizes in `tensor.size`, which the caller has set.
// Returns 0 on success, and -1 after logging an error.
int fill_argument_strides(const GraphView& graph, const char* function_name, const char* argument_name,
                          const char* entry_point, VELTTensor& tensor);

}  // namespace velt
