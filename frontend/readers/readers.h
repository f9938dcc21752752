// The functions that return the readers of all operators, one for each family. Add a new family here and to table.cpp.
#pragma once

#include "frontend/reading.h"

namespace velt::graph_compiler {

ReaderRows activation_readers();
ReaderRows arithmetic_readers();
ReaderRows attention_readers();
ReaderRows constant_readers();
ReaderRows control_readers();
ReaderRows convolution_readers();
ReaderRows data_movement_readers();
ReaderRows einsum_readers();
ReaderRows fill_readers();
ReaderRows indexed_readers();
ReaderRows list_readers();
ReaderRows matmul_readers();
ReaderRows normalization_readers();
ReaderRows pad_readers();
ReaderRows pooling_readers();
ReaderRows quantization_readers();
ReaderRows random_readers();
ReaderRows recurrent_readers();
ReaderRows reduction_readers();
ReaderRows sampling_readers();
ReaderRows slice_readers();
ReaderRows sorting_readers();
ReaderRows state_readers();

// Replaces a function by a single operation if it has the inputs, outputs and constants of the pose network. Otherwise
// returns false and changes nothing, and the function must be read as usual.
bool read_vio_pose_function(ParserSubgraphContext& context, const QEF::IRFunction& function);

}  // namespace velt::graph_compiler
