// Converts value types of the model to tensors.
#pragma once

#include "graph/compiler/subgraph.h"

#include <velt/qef/program.h>

namespace velt::graph_compiler {

// Returns a new tensor with the shape, data type and layout of a model type. The tensor has no owner and no id yet.
// Returns null after reporting an error.
std::unique_ptr<Tensor> read_value_type(std::string_view name, const QEF::IRValueType& type,
                                        const QEF::IRLocation& location, const GraphOptionsInternal& options);

// Returns the library's code of a data type. Returns 0 after logging an error if the library doesn't support the type.
VELTDataType to_velt_data_type(QEF::IRDataType type);

}  // namespace velt::graph_compiler
