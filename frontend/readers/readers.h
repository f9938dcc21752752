// Functions that return the operator readers of each family. Add a new family here and to table.cpp.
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

// If the function is the pose network, adds a single operation that computes it, and returns true. Otherwise returns
// false and changes nothing, and the caller must read the function's operations.
bool read_vio_pose_function(ParserSubgraphContext& context, const QEF::IRFunction& qef_function);

}  // namespace velt::graph_compiler
