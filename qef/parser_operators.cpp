#include "qef/parser.h"

#include <algorithm>

namespace QEF {
namespace {

// Whether all sizes are 1 or unknown.
bool may_have_one_element(const IRTensorValueType& type) {
  return std::ranges::all_of(type.GetDimensions(), [](int64_t n) { return n < 0 || n == 1; });
}

// Whether a parameter accepts arguments of this type. `parameter.accepts` is the kind of value that the parameter
// takes, such as a scalar or a list, and `data_types` has a bit for each accepted data type. Unknown sizes are
// accepted.
bool accepts_type(const IRParameter& parameter, const IRValueType& type) {
  using enum IRParameter::Accepts;
  const bool is_list = type.TryAsListType() != nullptr;
  if (parameter.accepts == tensor_list) return is_list;
  if (parameter.accepts == state) return type.TryCastAsStateType() != nullptr;
  if (parameter.accepts == buffer) return type.TryCastAsMemoryLayoutType() != nullptr;
  if (parameter.accepts == any && is_list) return true;

  const IRTensorValueType* tensor_type = type.TryAsTensorType();
  if (!tensor_type) return false;
  const uint32_t data_type_bit = 1u << static_cast<uint32_t>(tensor_type->GetDataType());
  const bool accepts_data_type = parameter.data_types & data_type_bit;
  if (!accepts_data_type) return false;
  if (parameter.accepts == scalar) return may_have_one_element(*tensor_type);
  if (parameter.accepts == list) return tensor_type->Rank() == 1 || may_have_one_element(*tensor_type);
  return true;
}

[[noreturn]] void throw_operator_error(position pos, std::string_view operator_name, const std::string& text) {
  throw ParseError(pos, std::string(operator_name) + ": " + text);
}

// `name` is that of the argument, because the parameter `*` of a call stands for any name.
void check_argument_value(std::string_view operator_name, std::string_view name, const IRParameter& parameter,
                          const IRArgument& value, position pos) {
  if (!accepts_type(parameter, value.GetType()))
    throw_operator_error(pos, operator_name, std::string(name) + " takes " + parameter.Describe() + ", not " +
                                                 value.GetType().ToString());
  if (parameter.must_be_constant && !value.TryGetValue())
    throw_operator_error(pos, operator_name, std::string(name) + " must be a constant, " +
                                                 quote(value.GetName()) + " is none");
}

std::string describe_unknown_parameter(const IROperator& definition, std::string_view name) {
  std::string parameter_names;
  for (const IRParameter& parameter : definition.GetParameters()) {
    if (parameter.is_attribute) continue;
    if (!parameter_names.empty()) parameter_names += ", ";
    parameter_names += parameter.name;
  }
  const std::string text = "there is no parameter " + quote(name);
  return parameter_names.empty() ? text : text + "; it takes " + parameter_names;
}

// Checks how many results a statement declares.
void check_result_count(std::string_view operator_name, const IROperator& definition, size_t count, position pos) {
  const std::span<const IROperator::ResultDefinition> results = definition.GetResults();
  const auto optional_count = std::ranges::count_if(results, &IROperator::ResultDefinition::is_optional);
  const size_t max_count = results.size();
  const size_t min_count = max_count - static_cast<size_t>(optional_count);
  const bool is_variadic = !results.empty() && results.back().is_variadic;
  const bool are_too_many = count > max_count && !is_variadic;
  if (count >= min_count && !are_too_many) return;

  std::string expected_count = std::to_string(min_count);
  if (is_variadic) expected_count += " or more";
  else if (min_count < max_count) expected_count += " to " + std::to_string(max_count);
  throw ParseError(pos, std::string(operator_name) + " has " + expected_count + " results, not " +
                            std::to_string(count));
}

// Returns the type of the argument whose data type a result has, or null if the result has a type of its own.
const IRTensorValueType* find_type_argument(const OperatorCall& call, const IROperator::ResultDefinition& result) {
  if (!result.parameter) return nullptr;
  const size_t parameter = call.has_argument(*result.parameter) ? *result.parameter : 0;
  return call.argument_type(parameter).TryAsTensorType();
}

bool is_assignable_tensor(const IRTensorValueType& type, const IRTensorValueType& declared_type) {
  if (type.GetDataType() != declared_type.GetDataType()) return false;
  if (!declared_type.HasFixedRank()) return true;
  // Sizes of a tensor of unknown rank are only compatible with unknown sizes.
  if (!type.HasFixedRank())
    return std::ranges::all_of(declared_type.GetDimensions(), [](int64_t declared_size) { return declared_size < 0; });
  const auto accepts_size = [](int64_t declared_size, int64_t size) {
    return declared_size < 0 || declared_size == size;
  };
  return std::ranges::equal(declared_type.GetDimensions(), type.GetDimensions(), accepts_size);
}

bool is_assignable_list(const IRListValueType& type, const IRListValueType& declared_type) {
  const bool accepts_length = declared_type.GetLength() < 0 || declared_type.GetLength() == type.GetLength();
  return accepts_length && is_assignable_tensor(type.GetElementType(), declared_type.GetElementType());
}

}  // namespace

bool is_assignable(const IRValueType& value_type, const IRValueType& declared_type) {
  if (const IRTensorValueType* declared_tensor_type = declared_type.TryAsTensorType()) {
    const IRTensorValueType* tensor_type = value_type.TryAsTensorType();
    return tensor_type && is_assignable_tensor(*tensor_type, *declared_tensor_type);
  }
  if (const IRListValueType* declared_list_type = declared_type.TryAsListType()) {
    const IRListValueType* list_type = value_type.TryAsListType();
    return list_type && is_assignable_list(*list_type, *declared_list_type);
  }
  return value_type.ToString() == declared_type.ToString();  // States and buffers must have exactly the same type.
}

// Returns an operator of an opset, or null. The result is cached in `symbol`, since most operators are used many times.
const IROperator* Parser::find_operator(const IROpset& opset, Symbol& symbol) const {
  if (!options_.GetCheck()) return nullptr;
  if (symbol.opset != &opset) {
    symbol.opset = &opset;
    symbol.definition = opset.FindOperator(symbol.text);
  }
  return symbol.definition;
}

// Parses the rest of an operator's name. `first_token` is the first word of the name: the opset if a point follows,
// otherwise the operator.
Parser::OperatorReference Parser::parse_operator_name(const token& first_token) {
  Symbol& symbol = get_unreserved_symbol(first_token);
  if (accept('.')) return find_prefixed_operator(symbol, parse_name("the name of an operator"), first_token.pos);
  return {.name = symbol.text, .opset = nullptr, .definition = find_operator(*opset_, symbol), .pos = first_token.pos};
}

Parser::OperatorReference Parser::find_prefixed_operator(const Symbol& opset_symbol, Symbol& operator_symbol,
                                                         position pos) {
  const IROpset* opset = context_->GetOpset(opset_symbol.text);
  if (!opset) throw ParseError(pos, "there is no opset " + quote(opset_symbol.text));
  const std::string full_name = std::string(opset_symbol.text) + "." + std::string(operator_symbol.text);
  // The table of names keeps the text as long as the program exists.
  const std::string_view stored_name = symbols_[full_name].text;
  return {.name = stored_name, .opset = opset, .definition = find_operator(*opset, operator_symbol), .pos = pos};
}

// Parses the name of a value, or a literal.
IRArgument Parser::parse_argument_value() {
  if (!next_token_.is_name()) return IRArgument(parse_literal());
  const Symbol& symbol = symbols_[next_token_.text];
  const bool begins_literal = symbol.is_reserved && next_token_.kind == token::word;      // such as `true` or `fp32`
  if (begins_literal) return IRArgument(parse_literal());
  const position pos = next_token_.pos;
  skip_token();
  return IRArgument(find_value(symbol, pos));
}

// Parses the arguments of an operation, after the opening parenthesis, such as `x: a, values: (b, c), axis: 1)`.
// Returns the arguments sorted by name. `arguments_` keeps them in the order of the text. `definition` is the operator,
// or null if it is unknown.
NamedSpan<IRParameterArguments> Parser::parse_arguments(const IROperator* definition) {
  arguments_.clear();
  const uint32_t name_list_id = ++last_name_list_id_;
  parse_comma_separated_or_empty(')', [&] {
    const position pos = next_token_.pos;
    const std::string_view name = parse_unique_name(name_list_id, "the name of a parameter");
    expect(':');
    argument_values_.clear();
    const auto append_value = [&] { argument_values_.push_back(parse_argument_value()); };
    if (accept('(')) parse_comma_separated(')', append_value);
    else append_value();
    add_argument(definition, name, pos);
  });
  return copy_sorted_arguments();
}

void Parser::add_argument(const IROperator* definition, std::string_view name, position pos) {
  const IRParameterArguments values{.name = name,
                                    .arguments = arena_->copy(std::span<const IRArgument>(argument_values_))};
  const IRParameter* parameter = definition ? definition->FindParameter(name) : nullptr;
  arguments_.push_back({.values = values, .parameter = parameter, .pos = pos});
}

NamedSpan<IRParameterArguments> Parser::copy_sorted_arguments() {
  sorted_arguments_.clear();
  for (const ParsedArgument& argument : arguments_) sorted_arguments_.push_back(argument.values);
  std::ranges::sort(sorted_arguments_, {}, &IRParameterArguments::name);
  return NamedSpan(arena_->copy(std::span<const IRParameterArguments>(sorted_arguments_)));
}

// Checks the parsed arguments, `arguments_`, against the operator's parameters, and copies them to `operator_call_`,
// where they are indexed by parameter. Some parameters take their value from an attribute of the operation. Throws a
// ParseError if an argument is unknown, has a wrong type, or is missing.
void Parser::check_arguments(const OperatorReference& op, const NamedSpan<IRAttribute>& attributes) {
  const std::span<const IRParameter> parameters = op.definition->GetParameters();
  operator_call_.reset(*storage_, *op.definition);

  for (const ParsedArgument& argument : arguments_) {
    const IRParameter* parameter = argument.parameter;
    if (!parameter)
      throw_operator_error(argument.pos, op.name, describe_unknown_parameter(*op.definition, argument.values.name));
    const std::span<const IRArgument> values = argument.values.arguments;
    if (values.size() > 1 && !parameter->is_variadic)
      throw_operator_error(argument.pos, op.name, std::string(argument.values.name) + " takes one value");
    for (const IRArgument& value : values)
      check_argument_value(op.name, argument.values.name, *parameter, value, argument.pos);
    const size_t parameter_index = static_cast<size_t>(parameter - parameters.data());
    operator_call_.set_arguments(parameter_index, values);
  }

  for (size_t i = 0; i < parameters.size(); ++i) {
    const IRParameter& parameter = parameters[i];
    const IRAttribute* attribute = parameter.is_attribute ? attributes.find(parameter.name) : nullptr;
    if (attribute) {
      const IRArgument value(*attribute->value);
      check_argument_value(op.name, parameter.name, parameter, value, op.pos);
      operator_call_.set_arguments(i, arena_->copy(std::span(&value, 1)));
    }
    if (!parameter.is_optional && !operator_call_.has_argument(i)) {
      const std::string kind = parameter.is_attribute ? "attribute " : "";
      throw_operator_error(op.pos, op.name, kind + std::string(parameter.name) + " is missing");
    }
  }
}

// Returns the results of an operation with the types that the program declares, because the operator's definition is
// unknown, so nothing can be inferred. Throws a ParseError if a type isn't declared.
std::span<const IRNamedValueType> Parser::copy_declared_results(const OperatorReference& op,
                                                                std::span<const DeclaredResult> declared_results) {
  inferred_outputs_.clear();
  for (const DeclaredResult& result : declared_results) {
    if (!result.type) {
      // Without checks, no operator has a definition, and programs must declare all types.
      if (!options_.GetCheck())
        throw ParseError(result.pos, "the type of " + quote(result.symbol->text) + " must be written");
      const IROpset& opset = op.opset ? *op.opset : *opset_;
      throw ParseError(op.pos, opset.DescribeUnknownOperator(op.name));
    }
    inferred_outputs_.emplace_back(result.symbol->text, *result.type);
  }
  return arena_->copy(std::span<const IRNamedValueType>(inferred_outputs_));
}

// Infers the types of an operation's results, and checks the declared types against them. Each operator has a function
// that does this. It reads the arguments from `operator_call_`, and writes the results into it. Throws a ParseError if
// the operation is invalid.
std::span<const IRNamedValueType> Parser::infer_results(const OperatorReference& op,
                                                        std::span<const DeclaredResult> declared_results) {
  if (!op.definition) return copy_declared_results(op, declared_results);
  check_result_count(op.name, *op.definition, declared_results.size(), op.pos);
  for (size_t i = 0; i < declared_results.size(); ++i) {
    const DeclaredResult& result = declared_results[i];
    if (!result.type && op.definition->GetResult(i).needs_declared_type())
      throw ParseError(result.pos, std::string(op.name) + " needs the type of its result: " +
                                       std::string(result.symbol->text) + ": type = ...");
    operator_call_.add_result(result.type);
  }

  const IROperator::Infer infer_operator = op.definition->GetInfer();
  const std::string error_text = infer_operator(operator_call_);
  if (!error_text.empty()) throw_operator_error(op.pos, op.name, error_text);
  inferred_outputs_.clear();
  for (size_t i = 0; i < declared_results.size(); ++i) {
    const IRValueType& type = infer_result_type(op.definition->GetResult(i), i, declared_results[i]);
    inferred_outputs_.emplace_back(declared_results[i].symbol->text, type, operator_call_.results[i].value);
  }
  return arena_->copy(std::span<const IRNamedValueType>(inferred_outputs_));
}

// Throws an error if the program declares another type for a result than the inferred one.
void Parser::check_declared_type(const DeclaredResult& result, const IRValueType& inferred_type) {
  if (!result.type || is_assignable(inferred_type, *result.type)) return;
  throw ParseError(result.type_pos, std::string(result.symbol->text) + " is " + inferred_type.ToString() + ", not " +
                                        result.type->ToString());
}

// Returns the type of result i of the current operation. Throws a ParseError if the program declares another type. The
// function of the operator has stored what it could infer in `operator_call_`:
// - The whole type: `inferred.type` is set.
// - Only the shape of a tensor: `inferred.type` is null. The data type is then the first of these that is known: the
//   declared one, `inferred.data_type`, that of an argument, or a fixed one (`definition.data_type`).
const IRValueType& Parser::infer_result_type(const IROperator::ResultDefinition& definition, size_t i,
                                             const DeclaredResult& declared_result) {
  const OperatorCall::InferredResult& inferred = operator_call_.results[i];
  if (inferred.type) {
    check_declared_type(declared_result, *inferred.type);
    // The inferred type is at least as specific as the declared one, so it is used unless its rank is unknown.
    const IRTensorValueType* tensor_type = inferred.type->TryAsTensorType();
    const bool has_unknown_rank = tensor_type && !tensor_type->HasFixedRank();
    return declared_result.type && has_unknown_rank ? *declared_result.type : *inferred.type;
  }

  // A declared data type is used without a check here; the compiler reports types that the operator doesn't support.
  const IRTensorValueType* declared_tensor_type = operator_call_.declared_tensor_type(i);
  // If the definition states no data type, the program must declare the type of a tensor.
  if (!declared_tensor_type && definition.needs_declared_type())
    throw ParseError(declared_result.type_pos, std::string(declared_result.symbol->text) + " is a tensor, not " +
                                                   declared_result.type->ToString());
  const IRTensorValueType* argument_type = find_type_argument(operator_call_, definition);
  IRDataType data_type;
  if (declared_tensor_type) data_type = declared_tensor_type->GetDataType();
  else if (inferred.data_type) data_type = *inferred.data_type;
  else if (argument_type) data_type = argument_type->GetDataType();
  else data_type = *definition.data_type;

  // If the rank of an argument is unknown, so is the shape of the result, unless the program declares it.
  if (operator_call_.has_unknown_rank()) {
    const IRTensorValueType type_of_unknown_rank(data_type);
    check_declared_type(declared_result, type_of_unknown_rank);
    return declared_result.type ? *declared_result.type : intern_type(type_of_unknown_rank);
  }
  const shape& sizes = operator_call_.result_shapes[i];
  const IRTensorValueType inferred_type(data_type, sizes);
  check_declared_type(declared_result, inferred_type);
  // Use the object of the argument's type if the result has the same type, which saves a search.
  const bool is_argument_type = argument_type && argument_type->HasFixedRank() &&
                                argument_type->GetDataType() == data_type && argument_type->GetShape() == sizes;
  if (is_argument_type) return *argument_type;
  if (!is_supported_tensor_size(sizes, data_type))
    throw ParseError(declared_result.pos, quote(declared_result.symbol->text) + " has more than 2^62 bits");
  return intern_type(inferred_type);
}

}  // namespace QEF
