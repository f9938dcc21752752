#include "qef/parser.h"

#include <algorithm>

namespace QEF {
namespace {

// Whether a parameter accepts arguments of this type. Unknown sizes are accepted.
bool accepts_type(const IRParameter& parameter, const IRValueType& type) {
  using enum IRParameter::Accepts;
  switch (parameter.accepts) {
    case tensor_list: return type.TryAsListType();
    case state: return type.TryCastAsStateType();
    case buffer: return type.TryCastAsMemoryLayoutType();
    case any:
      if (type.TryAsListType()) return true;
      break;
    default: break;
  }
  const IRTensorValueType* tensor_type = type.TryAsTensorType();
  if (!tensor_type || !(parameter.data_types >> static_cast<uint32_t>(tensor_type->GetDataType()) & 1)) return false;
  if (parameter.accepts != scalar && parameter.accepts != list) return true;
  const bool has_one_element =
      std::ranges::all_of(tensor_type->GetDimensions(), [](int64_t n) { return n < 0 || n == 1; });
  return has_one_element || (parameter.accepts == list && tensor_type->Rank() == 1);
}

}  // namespace

bool is_assignable(const IRValueType& value_type, const IRValueType& declared_type) {
  const auto are_assignable = [](std::span<const int64_t> sizes, std::span<const int64_t> declared_sizes) {
    return std::ranges::equal(sizes, declared_sizes, [](int64_t size, int64_t declared_size) {
      return declared_size < 0 || size == declared_size;
    });
  };
  if (const IRTensorValueType* declared_tensor_type = declared_type.TryAsTensorType()) {
    const IRTensorValueType* tensor_type = value_type.TryAsTensorType();
    if (!tensor_type || tensor_type->GetDataType() != declared_tensor_type->GetDataType()) return false;
    if (!declared_tensor_type->HasFixedRank()) return true;
    if (!tensor_type->HasFixedRank())
      return std::ranges::all_of(declared_tensor_type->GetDimensions(), [](int64_t n) { return n < 0; });
    return are_assignable(tensor_type->GetDimensions(), declared_tensor_type->GetDimensions());
  }
  if (const IRListValueType* declared_list_type = declared_type.TryAsListType()) {
    const IRListValueType* list_type = value_type.TryAsListType();
    return list_type && is_assignable(list_type->GetElementType(), declared_list_type->GetElementType()) &&
           (declared_list_type->GetLength() < 0 || declared_list_type->GetLength() == list_type->GetLength());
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
  if (!accept('.')) return {symbol.text, nullptr, find_operator(*opset_, symbol), first_token.pos};
  return find_prefixed_operator(symbol, parse_name("the name of an operator"), first_token.pos);
}

Parser::OperatorReference Parser::find_prefixed_operator(const Symbol& opset_symbol, Symbol& operator_symbol,
                                                         position pos) {
  const IROpset* opset = context_->GetOpset(opset_symbol.text);
  if (!opset) throw ParseError(pos, "there is no opset " + quote(opset_symbol.text));
  const std::string_view full_name =
      symbols_[std::string(opset_symbol.text) + "." + std::string(operator_symbol.text)].text;
  return {full_name, opset, find_operator(*opset, operator_symbol), pos};
}

// Parses the arguments of an operation, after the opening parenthesis. Returns the arguments sorted by name.
// `arguments_` keeps them in the order of the text.
NamedSpan<IRParameterArguments> Parser::parse_arguments(const IROperator* definition) {
  arguments_.clear();
  const auto parse_value = [&] {
    const bool is_word = next_token_.kind == token::word || next_token_.kind == token::quoted;
    const Symbol* symbol = is_word ? &symbols_[next_token_.text] : nullptr;
    if (symbol && (!symbol->is_reserved || next_token_.kind == token::quoted))
      argument_values_.emplace_back(find_value(*symbol, take_token().pos));
    else argument_values_.emplace_back(parse_literal());
  };
  const uint32_t name_list_id = ++last_name_list_id_;
  parse_comma_separated_or_empty(')', [&] {
    const position pos = next_token_.pos;
    const std::string_view name = parse_unique_name(name_list_id, "the name of a parameter");
    expect(':');
    argument_values_.clear();
    if (accept('(')) parse_comma_separated(')', parse_value);
    else parse_value();
    add_argument(definition, name, pos);
  });
  return copy_sorted_arguments();
}

void Parser::add_argument(const IROperator* definition, std::string_view name, position pos) {
  arguments_.push_back({{name, arena_->copy(std::span<const IRArgument>(argument_values_))},
                        definition ? definition->FindParameter(name) : nullptr, pos});
}

NamedSpan<IRParameterArguments> Parser::copy_sorted_arguments() {
  sorted_arguments_.clear();
  for (const ParsedArgument& argument : arguments_) sorted_arguments_.push_back(argument.values);
  std::ranges::sort(sorted_arguments_, {}, &IRParameterArguments::name);
  return NamedSpan(arena_->copy(std::span<const IRParameterArguments>(sorted_arguments_)));
}

// Checks the parsed arguments, `arguments_`, against the operator's parameters, and copies them to `operator_call_`.
void Parser::check_arguments(const OperatorReference& op, const NamedSpan<IRAttribute>& attributes) {
  const std::span<const IRParameter> parameters = op.definition->GetParameters();
  const auto throw_error = [&](position pos, const std::string& text) {
    throw ParseError(pos, std::string(op.name) + ": " + text);
  };
  operator_call_.reset(*storage_, *op.definition);

  const auto check_value = [&](const IRParameter& parameter, const IRArgument& value, position pos) {
    if (!accepts_type(parameter, value.GetType()))
      throw_error(
          pos, std::string(parameter.name) + " takes " + parameter.Describe() + ", not " + value.GetType().ToString());
    if (parameter.must_be_constant && !value.TryGetValue())
      throw_error(pos, std::string(parameter.name) + " must be a constant, " + quote(value.GetName()) + " is none");
  };

  for (const ParsedArgument& argument : arguments_) {
    const IRParameter* parameter = argument.parameter;
    if (!parameter) {
      std::string parameter_names;
      for (const IRParameter& p : parameters)
        if (!p.is_attribute) parameter_names += (parameter_names.empty() ? "" : ", ") + std::string(p.name);
      throw_error(argument.pos, "there is no parameter " + quote(argument.values.name) +
                                    (parameter_names.empty() ? "" : "; it takes " + parameter_names));
    }
    const auto values = argument.values.arguments;
    if (values.size() > 1 && !parameter->is_variadic)
      throw_error(argument.pos, std::string(parameter->name) + " takes one value");
    for (const IRArgument& value : values) check_value(*parameter, value, argument.pos);
    operator_call_.set_arguments(static_cast<size_t>(parameter - parameters.data()), values);
  }

  for (size_t i = 0; i < parameters.size(); ++i) {
    const IRParameter& parameter = parameters[i];
    if (parameter.is_attribute) {
      if (const IRAttribute* attribute = attributes.find(parameter.name)) {
        const IRArgument value(*attribute->value);
        check_value(parameter, value, op.pos);
        operator_call_.set_arguments(i, arena_->copy(std::span(&value, 1)));
      }
    }
    if (!parameter.is_optional && !operator_call_.has_argument(i))
      throw_error(op.pos, (parameter.is_attribute ? "attribute " : "") + std::string(parameter.name) + " is missing");
  }
}

// Infers the types of an operation's results, and checks the declared types against them.
std::span<const IRNamedValueType> Parser::infer_results(const OperatorReference& op,
                                                        std::span<const DeclaredResult> declared_results) {
  std::vector<IRNamedValueType>& outputs = inferred_outputs_;
  outputs.clear();
  if (!op.definition) {
    for (const DeclaredResult& result : declared_results) {
      if (!result.type && !options_.GetCheck())
        throw ParseError(result.pos, "the type of " + quote(result.symbol->text) + " must be written");
      if (!result.type) throw ParseError(op.pos, (op.opset ? op.opset : opset_)->DescribeUnknownOperator(op.name));
      outputs.emplace_back(result.symbol->text, *result.type);
    }
    return arena_->copy(std::span<const IRNamedValueType>(outputs));
  }

  const std::span<const IROperator::ResultDefinition> result_definitions = op.definition->GetResults();
  const size_t max_result_count = result_definitions.size(),
               min_result_count = max_result_count -
                                  std::ranges::count_if(result_definitions, &IROperator::ResultDefinition::is_optional);
  const bool is_variadic = max_result_count > 0 && result_definitions.back().is_variadic;
  if (declared_results.size() < min_result_count || (declared_results.size() > max_result_count && !is_variadic))
    throw ParseError(op.pos, std::string(op.name) + " has " + std::to_string(min_result_count) +
                                  (is_variadic             ? " or more"
                                   : min_result_count < max_result_count ? " to " + std::to_string(max_result_count)
                                                                         : "") +
                                  " results, not " + std::to_string(declared_results.size()));
  for (size_t i = 0; i < declared_results.size(); ++i) {
    const IRTensorValueType* declared_tensor_type =
        declared_results[i].type ? declared_results[i].type->TryAsTensorType() : nullptr;
    if (!declared_results[i].type && result_definitions[std::min(i, max_result_count - 1)].needs_declared_type())
      throw ParseError(declared_results[i].pos, std::string(op.name) + " needs the type of its result: " +
                                                     std::string(declared_results[i].symbol->text) + ": type = ...");
    operator_call_.results.push_back({declared_results[i].type, nullptr, nullptr, {}});
    operator_call_.result_shapes.push_back(
        declared_tensor_type && declared_tensor_type->HasFixedRank() ? declared_tensor_type->GetShape() : shape());
  }

  if (const std::string error_text = op.definition->GetInfer()(operator_call_); !error_text.empty())
    throw ParseError(op.pos, std::string(op.name) + ": " + error_text);
  for (size_t i = 0; i < declared_results.size(); ++i) {
    const IROperator::ResultDefinition& result_definition = result_definitions[std::min(i, max_result_count - 1)];
    outputs.emplace_back(declared_results[i].symbol->text, infer_result_type(result_definition, i, declared_results[i]),
                         operator_call_.results[i].value);
  }
  return arena_->copy(std::span<const IRNamedValueType>(outputs));
}

const IRValueType& Parser::infer_result_type(const IROperator::ResultDefinition& result_definition, size_t i,
                                             const DeclaredResult& declared_result) {
  const auto make_mismatch_error = [&](const IRValueType& inferred_type) {
    return ParseError(declared_result.type_pos, std::string(declared_result.symbol->text) + " is " +
                                                    inferred_type.ToString() + ", not " +
                                                    declared_result.type->ToString());
  };
  // The inferred type is at least as specific as the declared one, so it is used unless its rank is unknown.
  if (const IRValueType* inferred_type = operator_call_.results[i].type) {
    if (declared_result.type && !is_assignable(*inferred_type, *declared_result.type))
      throw make_mismatch_error(*inferred_type);
    const IRTensorValueType* tensor = inferred_type->TryAsTensorType();
    return declared_result.type && tensor && !tensor->HasFixedRank() ? *declared_result.type : *inferred_type;
  }

  // A declared data type is used without a check here; the compiler reports types that the operator doesn't support.
  const IRTensorValueType* declared_tensor_type =
      declared_result.type ? declared_result.type->TryAsTensorType() : nullptr;
  if (!declared_tensor_type && result_definition.needs_declared_type())
    throw ParseError(declared_result.type_pos, std::string(declared_result.symbol->text) + " is a tensor, not " +
                                                   declared_result.type->ToString());
  // The type of the argument that determines the data type of the result. The type object is reused if the result also
  // has the argument's shape.
  const IRTensorValueType* argument_tensor_type = nullptr;
  if (result_definition.parameter) {
    const size_t parameter =
        operator_call_.has_argument(*result_definition.parameter) ? *result_definition.parameter : 0;
    argument_tensor_type = operator_call_.argument_type(parameter).TryAsTensorType();
  }
  const IRDataType data_type = declared_tensor_type                       ? declared_tensor_type->GetDataType()
                               : operator_call_.results[i].data_type ? *operator_call_.results[i].data_type
                               : argument_tensor_type                     ? argument_tensor_type->GetDataType()
                                                                     : *result_definition.data_type;
  const shape& sizes = operator_call_.result_shapes[i];
  const IRTensorValueType inferred_type =
      operator_call_.has_unknown_rank() ? IRTensorValueType(data_type) : IRTensorValueType(data_type, sizes);
  if (declared_result.type && !is_assignable(inferred_type, *declared_result.type))
    throw make_mismatch_error(inferred_type);
  if (operator_call_.has_unknown_rank())
    return declared_result.type ? *declared_result.type : intern_type(inferred_type);
  if (argument_tensor_type && argument_tensor_type->GetDataType() == data_type &&
      argument_tensor_type->HasFixedRank() && argument_tensor_type->GetShape() == sizes)
    return *argument_tensor_type;
  if (!is_supported_tensor_size(sizes, data_type))
    throw ParseError(declared_result.pos, quote(declared_result.symbol->text) + " has more than 2^62 bits");
  return intern_type(inferred_type);
}

}  // namespace QEF
