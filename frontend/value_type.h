// From the model's types to the compiler's tensors.
#pragma once

#include "graph/compiler/subgraph.h"

#include <velt/qef/program.h>

namespace velt::graph_compiler {

// A tensor for a value of this type, without owner and id; null after a message to the options' callback.
std::unique_ptr<Tensor> read_value_type(std::string_view name, const QEF::IRValueType& type,
                                        const QEF::IRLocation& location, const GraphOptionsInternal& options);

// The code of a data type; 0, and a line in the log, for one that the library does not know.
VELTDataType velt_data_type(QEF::IRDataType type);

}  // namespace velt::graph_compiler
