// The readers of all operators, a file per family. A new family adds its function here and to table.cpp.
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

// A function that has the inputs, outputs and constants of the pose network becomes one operation. False: nothing has
// changed, and the function is read like any other.
bool read_vio_pose_function(ParserSubgraphContext& context, const QEF::IRFunction& function);

}  // namespace velt::graph_compiler
