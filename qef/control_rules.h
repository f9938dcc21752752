// Type inference for operators on lists, states and buffers, and for control flow and calls. Each function checks the
// arguments and sets the types of the results. It returns an error text, or an empty text on success.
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
// Gives the results of a function call their declared types. At the end of the program, the parser compares these types
// with those that the function returns.
std::string infer_call(OperatorCall& call);
std::string infer_read_state(OperatorCall& call);
std::string infer_write_state(OperatorCall& call);
std::string infer_buffer_to_tensor(OperatorCall& call);
std::string infer_tensor_to_buffer(OperatorCall& call);
std::string infer_scalar(OperatorCall& call);           // infers a scalar result, for list_length

}  // namespace QEF
