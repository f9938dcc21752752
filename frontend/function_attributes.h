// Reads the attributes of functions.
#pragma once

#include "graph/compiler/subgraph.h"

#include <velt/qef/program.h>

namespace velt::graph_compiler {

// Reads "VELTOptions", compile options that apply only to this function. Returns 0, or -1 after reporting an error.
int read_function_options(Function& function, const QEF::IRFunction& source);

// Reads "FlexibleShapeInformation", default sizes and ranges of dynamic dimensions of the inputs. Returns 0, or -1
// after reporting an error.
int read_flexible_shape_information(Function& function, const QEF::IRFunction& source);

}  // namespace velt::graph_compiler
