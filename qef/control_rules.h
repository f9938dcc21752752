// Checks and result types of operators that don't only take and return tensors: lists, control flow, calls, states and
// buffers. Each function returns an error text, or an empty one.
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
std::string infer_call(OperatorCall& call);             // the arguments are compared with the called function at the
                                                        // end of the program
std::string infer_read_state(OperatorCall& call);
std::string infer_write_state(OperatorCall& call);
std::string infer_buffer_to_tensor(OperatorCall& call);
std::string infer_tensor_to_buffer(OperatorCall& call);
std::string infer_scalar(OperatorCall& call);           // sets the result to a scalar

}  // namespace QEF
