#include "frontend/parse_program.h"

#include "foundation/message.h"
#include "frontend/arguments.h"
#include "frontend/function_attributes.h"
#include "frontend/readers/readers.h"
#include "frontend/value_type.h"

#include <exception>
#include <set>

namespace velt::graph_compiler {
namespace {

bool has_valid_id(const QEF::IROperation& qef_op) { return qef_op_id(qef_op) != no_qef_op_id; }

void log_missing_id(const QEF::IROperation& qef_op) {
  const std::string name(qef_op.GetOperatorName());
  log_with_errno(("VELTGraphY3Validate: Validate mode encountered no/invalid id for op " + name + ".").c_str());
}

// Calls the reader of an operator. If the operation can't be read, reports an error and returns -1.
int call_reader(const OpReader& reader, ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                const ParseContext& opsets) {
  try {
    reader(context, qef_op, opsets);
    return 0;
  } catch (const ReadFailure& failure) {
    const bool is_already_reported = failure.level == 0;
    if (!is_already_reported)
      context.report_message(failure.level, qef_op.GetLocation().ToString(), failure.text, qef_op_id(qef_op));
    return -1;
  }
}

void report_unsupported_operator(const ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                                 const ParseContext& opsets) {
  const std::string operator_name(qef_op.GetOperatorName());
  std::string message = "VELT Graph Compile: Attempted to parse unsupported op '" + operator_name +
                        "' (reversed name '" + opsets.canonical_operator_name(qef_op) + "')\n";
  const bool is_in_opset = qef_op.GetOperator() != nullptr;
  if (!is_in_opset) message += opsets.opset_of(qef_op).DescribeUnknownOperator(operator_name);
  context.report_message(MessageLevel::unsupported, qef_op.GetLocation().ToString(), message, no_qef_op_id);
}

int read_operation(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  const OpReader* reader = find_op_reader(opsets.canonical_operator_name(qef_op));
  if (reader) return call_reader(*reader, context, qef_op, opsets);
  report_unsupported_operator(context, qef_op, opsets);
  return -1;
}

// --- Validation mode: all operations are checked; placeholders replace those that can't be read ---

// Adds an operation that takes the place of one that can't be read, so that the following operations can still be read
// and validated. It computes nothing, but has the inputs and outputs of the model operation. Returns -1 after reporting
// an error if an output has an unsupported type.
int add_validation_placeholder(ParserSubgraphContext& context, const QEF::IROperation& qef_op) {
  auto placeholder = std::make_unique<op::nop>();
  size_t input_count = 0;
  for (const QEF::IRParameterArguments& parameter : qef_op.GetParameters()) {
    for (size_t i = 0; i < parameter.arguments.size(); ++i) {
      Tensor* tensor = context.find_tensor(qef_op.GetArgumentName(parameter.name, i));
      if (!tensor) continue;
      placeholder->set_input("input_" + std::to_string(input_count), tensor);
      ++input_count;
    }
  }
  for (size_t i = 0; i < qef_op.GetOutputs().size(); ++i) {
    const QEF::IRNamedValueType& output = qef_op.GetOutputs()[i];
    auto tensor = read_value_type(output.GetName(), output.GetType(), qef_op.GetLocation(), context.get_options());
    if (!tensor) return -1;
    placeholder->set_output("output_" + std::to_string(i), context.add_tensor(std::move(tensor)));
  }
  placeholder->qef_op_id = qef_op_id(qef_op);
  context.subgraph().add_operation(std::move(placeholder));
  return 0;
}

// Tries to convert an operation of the model, to find out whether the compiler supports it. Appends errors to
// `error_messages`. Returns 0, or -1 after an error. `find_op_reader` returns the function that converts this kind of
// operations.
int read_validated_operation(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                             const ParseContext& opsets, std::string& error_messages) {
  const OpReader* reader = find_op_reader(opsets.canonical_operator_name(qef_op));
  if (!reader) {
    error_messages +=
        "VELT Graph Validate: Attempted to parse unsupported op named: " + std::string(qef_op.GetOperatorName());
    return -1;
  }
  try {
    return call_reader(*reader, context, qef_op, opsets);
  } catch (const std::exception& exception) {
    error_messages += exception.what();
    return -1;
  }
}

// Tries to convert an operation of the model, to find out whether the compiler supports it. Errors are stored under the
// id of the operation. If it can't be converted, a placeholder takes its place, so that the operations after it can be
// validated, too. Returns 0, or -1 if this isn't possible.
int validate_operation(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  if (!has_valid_id(qef_op)) {
    if (qef_op.GetOperatorName() == "const") return read_operation(context, qef_op, opsets);
    log_missing_id(qef_op);
    return -1;
  }
  const uint64_t id = qef_op_id(qef_op);
  // Operations that the reader adds without an id of their own get the id of the validated operation. The operation may
  // be nested in another one, whose id must be restored.
  uint64_t& validated_id = context.subgraph().program()->validated_op_id;
  const uint64_t enclosing_id = validated_id;
  validated_id = id;
  // The reference stays valid when operations in nested blocks add messages, since a std::map doesn't move entries.
  std::string& error_messages = context.subgraph().function()->op_messages[id];
  const int status = read_validated_operation(context, qef_op, opsets, error_messages);
  validated_id = enclosing_id;
  return status == 0 ? 0 : add_validation_placeholder(context, qef_op);
}

// Returns 0, or a nonzero value after an error. Validation continues after an error, so it returns the status of the
// last operation.
int parse_operations(ParserSubgraphContext& context, const QEF::IRBlock& block, const ParseContext& opsets) {
  const bool is_validating = context.subgraph().program()->validation_mode;
  int status = 0;
  for (const QEF::IROperation* qef_op : block.GetOperations()) {
    status = is_validating ? validate_operation(context, *qef_op, opsets) : read_operation(context, *qef_op, opsets);
    // Errors are stored by the id of the operation, so validation can't continue after an operation without an id.
    const bool can_continue = status == 0 || (is_validating && has_valid_id(*qef_op));
    if (!can_continue) return status;
  }
  return status;
}

// --- Functions ---

// Adds an input to the function. Returns false after reporting an error.
bool read_function_input(ParserSubgraphContext& context, Function& function, const QEF::IRFunction& qef_function,
                         const QEF::IRNamedValueType& input) {
  auto tensor = read_value_type(input.GetName(), input.GetType(), qef_function.GetLocation(), *function.options());
  if (!tensor) return false;
  function.add_input(tensor.get());
  context.add_function_input(tensor.get());
  tensor->owner = &function;
  function.program()->output_tensors.push_back(std::move(tensor));
  return true;
}

int report_function_error(const Function& function, const QEF::IRFunction& qef_function, const std::string& reason) {
  function.report_message(MessageLevel::error, qef_function.GetLocation().ToString(),
                          "Function " + function.name + reason, no_qef_op_id);
  return -1;
}

// Finds the tensors that a model function returns, and marks them as outputs. Returns 0, or a nonzero value after
// reporting an error if an output doesn't exist, or is also an input.
int read_function_outputs(const ParserSubgraphContext& context, Function& function,
                          const QEF::IRFunction& qef_function) {
  for (const QEF::IRNamedValueType& output : qef_function.GetBlock().GetOutputs()) {
    const std::string name(output.GetName());
    Tensor* tensor = context.find_tensor(name);
    if (!tensor) return report_function_error(function, qef_function, " has no tensor " + name);
    if (tensor->is_function_input)
      return report_function_error(function, qef_function,
                                   " has tensor " + name +
                                       " as both an input and output. Inputs and outputs must be distict,"
                                       " please an explicit identity op.");
    if (const int result = function.add_output(tensor)) return result;
  }
  return 0;
}

// Reads the body of a function. The pose network becomes a single operation if the options ask for it.
int read_function_body(ParserSubgraphContext& context, const Function& function, const QEF::IRFunction& qef_function,
                       const QEF::IROpset& opset) {
  const bool may_be_pose_network =
      function.options()->get_predefined_optimizations() == PredefinedOptimization::vio_pose;
  if (may_be_pose_network && read_vio_pose_function(context, qef_function)) return 0;
  return parse_operations(context, qef_function.GetBlock(), ParseContext(opset));
}

// --- Programs ---

// Appends the names of the functions that a block and its nested blocks call, in the order of the calls.
void collect_callees(const QEF::IRBlock& block, const ParseContext& opsets, std::vector<std::string>& callees) {
  for (const QEF::IROperation* qef_op : block.GetOperations()) {
    if (opsets.canonical_operator_name(*qef_op) == "call")
      callees.push_back(qef_op->GetAttribute("function").GetScalar<std::string>());
    for (const QEF::IRBlock* nested : qef_op->GetBlocks()) collect_callees(*nested, opsets, callees);
  }
}

class ProgramReader {
 public:
  ProgramReader(const QEF::IRProgram& qef_program, Program& program) : qef_program_(qef_program), program_(program) {}

  int read_function(const std::string& name) {
    const QEF::IRFunction* qef_function = qef_program_.FindFunction(name);
    if (!qef_function) return report_error("QEF program does not have function: " + name);
    read_function_names_.insert(name);
    program_.parse_status = parse_function(program_, *qef_program_.GetContext(), *qef_function);
    if (program_.parse_status != 0) return -1;
    program_.function_names.push_back(name);
    return 0;
  }

  // Reads a function of the model and, depth-first, all functions that it calls. Returns 0, or -1 after reporting an
  // error, also if a function is called twice. The functions keep this order in the graph.
  // `find_compiled_function_name` relies on `root_name` being the first one.
  int read_function_with_callees(const std::string& root_name) {
    std::vector<std::string> pending{root_name};
    while (!pending.empty()) {
      const std::string name = std::move(pending.back());
      pending.pop_back();
      if (read_function_names_.contains(name))
        return report_error("QEF program calls function " + name + " multiple times. This is not yet supported");
      if (read_function(name) != 0) return -1;
      const QEF::IRFunction& qef_function = *qef_program_.FindFunction(name);
      // The opset defines the operators of the function.
      const ParseContext opsets(*qef_program_.GetContext()->GetOpset(qef_function.GetOpsetName()));
      std::vector<std::string> callees;
      collect_callees(qef_function.GetBlock(), opsets, callees);
      // The last pending function is read next, so the first callee is added last.
      pending.insert(pending.end(), callees.rbegin(), callees.rend());
    }
    return 0;
  }

  int report_error(const std::string& text) const {
    program_.options()->report(MessageLevel::error, text.c_str());
    return -1;
  }

 private:
  const QEF::IRProgram& qef_program_;
  Program& program_;
  std::set<std::string> read_function_names_;
};

}  // namespace

void parse_block(ParserSubgraphContext& context, const QEF::IRBlock& block, const ParseContext& opsets) {
  if (parse_operations(context, block, opsets) != 0) fail_after_report();
  for (const QEF::IRNamedValueType& output : block.GetOutputs()) {
    Tensor* tensor = context.find_tensor(output.GetName());
    if (!tensor) fail_reading("the block has no tensor " + std::string(output.GetName()));
    context.subgraph().outputs.insert(tensor);
  }
}

// Converts a model function to the compiler's representation, and adds it to the program: first its options and inputs,
// then its operations and outputs. An opset has the definitions of the operators that the function uses. Returns 0, or
// a nonzero value after reporting an error.
int parse_function(Program& program, const QEF::QEFContext& context, const QEF::IRFunction& qef_function) {
  auto function = std::make_unique<Function>(&program, std::string(qef_function.GetName()));
  ParserSubgraphContext function_context(*function);
  if (read_function_options(*function, qef_function) != 0) return -1;
  for (const QEF::IRNamedValueType& input : qef_function.GetInputs())
    if (!read_function_input(function_context, *function, qef_function, input)) return -1;
  if (read_flexible_shape_information(*function, qef_function) != 0) return -1;

  const std::string opset_name(qef_function.GetOpsetName());
  const QEF::IROpset* opset = context.GetOpset(opset_name);
  if (!opset) return report_function_error(*function, qef_function, " uses the unknown opset " + opset_name);
  if (const int result = read_function_body(function_context, *function, qef_function, *opset)) return result;
  if (const int result = read_function_outputs(function_context, *function, qef_function)) return result;
  program.functions.push_back(std::move(function));
  return 0;
}

// Converts a model to the compiler's representation. Reads only `function_name` and the functions that it calls, or all
// functions if the name is empty. Returns null after reporting an error.
std::unique_ptr<Program> parse_program(const QEF::IRProgram& qef_program, const GraphOptionsInternal& options,
                                       const std::string& function_name) {
  auto program = std::make_unique<Program>(&options);
  ProgramReader reader(qef_program, *program);
  if (!function_name.empty()) {
    if (reader.read_function_with_callees(function_name) == 0) return program;
    reader.report_error("Failed to parse function: " + function_name);
    return nullptr;
  }
  for (const auto& [name, function] : qef_program.GetFunctions())
    if (reader.read_function(std::string(name)) != 0) return nullptr;
  return program;
}

}  // namespace velt::graph_compiler
