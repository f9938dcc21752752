// Functions that return the readers for each family of operators. A reader converts an operator of the model to the
// compiler's operations. Add a new family here and to table.cpp.
#pragma once

#include "frontend/reading.h"

namespace velt::graph_compiler {

NamedReaders activation_readers();
NamedReaders arithmetic_readers();
NamedReaders attention_readers();
NamedReaders constant_readers();
NamedReaders control_readers();
NamedReaders convolution_readers();
NamedReaders data_movement_readers();
NamedReaders einsum_readers();
NamedReaders fill_readers();
NamedReaders indexed_readers();
NamedReaders list_readers();
NamedReaders matmul_readers();
NamedReaders normalization_readers();
NamedReaders pad_readers();
NamedReaders pooling_readers();
NamedReaders quantization_readers();
NamedReaders random_readers();
NamedReaders recurrent_readers();
NamedReaders reduction_readers();
NamedReaders sampling_readers();
NamedReaders slice_readers();
NamedReaders sorting_readers();
NamedReaders state_readers();

// If the function is the pose network, adds a single operation that computes it, and returns true. Otherwise returns
// false and changes nothing, and the caller must read the function's operations.
bool read_vio_pose_function(ParserSubgraphContext& context, const QEF::IRFunction& qef_function);

}  // namespace velt::graph_compiler
