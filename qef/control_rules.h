// Results that are no plain tensors, and operators that hold blocks: lists, control flow, calls, states, buffers.
#pragma once

#include "qef/operator_call.h"

namespace QEF {

std::string infer_make_list(OperatorCall& call);
std::string infer_list_read(OperatorCall& call);
std::string infer_list_gather(OperatorCall& call);
std::string infer_list_write(OperatorCall& call);
std::string infer_list_scatter(OperatorCall& call);
std::string infer_cond(OperatorCall& call);
std::string infer_while_loop(OperatorCall& call);
std::string infer_call(OperatorCall& call);             // checked against the callee when the program is complete
std::string infer_read_state(OperatorCall& call);
std::string infer_write_state(OperatorCall& call);
std::string infer_buffer_to_tensor(OperatorCall& call);
std::string infer_tensor_to_buffer(OperatorCall& call);
std::string infer_scalar(OperatorCall& call);           // one tensor without dimensions

}  // namespace QEF
