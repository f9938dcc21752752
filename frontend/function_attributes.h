// Reads the attributes of model functions, such as compile options and default sizes of inputs.
#pragma once

#include "graph/compiler/subgraph.h"

#include <velt/qef/program.h>

namespace velt::graph_compiler {

// Reads the attribute "VELTOptions", which overrides compile options for this function. Returns 0, or -1 after
// reporting an error.
int read_function_options(Function& function, const QEF::IRFunction& qef_function);

// Reads the attribute "FlexibleShapeInformation", which has default sizes and size ranges for dynamic dimensions of the
// inputs. Returns 0, or -1 after reporting an error.
int read_flexible_shape_information(Function& function, const QEF::IRFunction& qef_function);

}  // namespace velt::graph_compiler
