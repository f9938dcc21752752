// What a function of the model says about itself beside its body.
#pragma once

#include "graph/compiler/subgraph.h"

#include <velt/qef/program.h>

namespace velt::graph_compiler {

// "VELTOptions": compile options of this function alone. 0, or -1 after a message.
int read_function_options(Function& function, const QEF::IRFunction& source);

// "FlexibleShapeInformation": default sizes and ranges of the inputs' unknown dimensions. 0, or -1 after a message.
int read_flexible_shape_information(Function& function, const QEF::IRFunction& source);

}  // namespace velt::graph_compiler
