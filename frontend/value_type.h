// Converts types of the model to tensors.
#pragma once

#include "graph/compiler/subgraph.h"

#include <velt/qef/program.h>

namespace velt::graph_compiler {

// Returns a tensor for a value of this type, without owner and id. Returns null after reporting an error.
std::unique_ptr<Tensor> read_value_type(std::string_view name, const QEF::IRValueType& type,
                                        const QEF::IRLocation& location, const GraphOptionsInternal& options);

// Returns the code of a data type, or 0 after logging an error if the library doesn't support it.
VELTDataType velt_data_type(QEF::IRDataType type);

}  // namespace velt::graph_compiler
