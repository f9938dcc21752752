#include "qef/parser.h"

#include <algorithm>

namespace QEF {
namespace {

// Whether a type can be what the parameter takes. Unknown sizes pass.
bool accepts(const IRParameter& parameter, const IRValueType& type) {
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
  const IRTensorValueType* found = type.TryAsTensorType();
  if (!found || !(parameter.data_types >> static_cast<uint32_t>(found->GetDataType()) & 1)) return false;
  if (parameter.accepts != scalar && parameter.accepts != list) return true;
  const bool one_element = std::ranges::all_of(found->GetDimensions(), [](int64_t n) { return n < 0 || n == 1; });
  return one_element || (parameter.accepts == list && found->Rank() == 1);
}

}  // namespace

bool fits(const IRValueType& value, const IRValueType& declared) {
  const auto all_fit = [](std::span<const int64_t> known, std::span<const int64_t> wanted) {
    return std::ranges::equal(known, wanted, [](int64_t n, int64_t m) { return m < 0 || n == m; });
  };
  if (const IRTensorValueType* wanted = declared.TryAsTensorType()) {
    const IRTensorValueType* tensor = value.TryAsTensorType();
    if (!tensor || tensor->GetDataType() != wanted->GetDataType()) return false;
    if (!wanted->HasFixedRank()) return true;
    if (!tensor->HasFixedRank()) return std::ranges::all_of(wanted->GetDimensions(), [](int64_t n) { return n < 0; });
    return all_fit(tensor->GetDimensions(), wanted->GetDimensions());
  }
  if (const IRListValueType* wanted = declared.TryAsListType()) {
    const IRListValueType* list = value.TryAsListType();
    return list && fits(list->GetElementType(), wanted->GetElementType()) &&
           (wanted->GetLength() < 0 || wanted->GetLength() == list->GetLength());
  }
  return value.ToString() == declared.ToString();       // states and buffers: the same layout
}

// Most operators occur again and again: the name remembers what it meant.
const IROperator* Parser::find_operator(const IROpset& opset, Name& name) const {
  if (!options_.GetCheck()) return nullptr;
  if (name.opset != &opset) {
    name.opset = &opset;
    name.definition = opset.FindOperator(name.text);
  }
  return name.definition;
}

// The first word is taken; a point may join it to a second one.
Parser::Operator Parser::operator_name(const token& first) {
  Name& word = checked_name(first);
  if (!accept('.')) return {word.text, nullptr, find_operator(*opset_, word), first.at};
  return prefixed_operator(word, name("the name of an operator"), first.at);
}

Parser::Operator Parser::prefixed_operator(const Name& prefix, Name& plain, position at) {
  const IROpset* opset = context_->GetOpset(prefix.text);
  if (!opset) throw ParseError(at, "there is no opset " + quote(prefix.text));
  const std::string_view written = names_[std::string(prefix.text) + "." + std::string(plain.text)].text;
  return {written, opset, find_operator(*opset, plain), at};
}

// Behind the opening parenthesis. Answers the arguments by ascending names; arguments_ keeps the text order.
NamedSpan<IRParameterArguments> Parser::arguments(const IROperator* definition) {
  arguments_.clear();
  const auto value = [&] {
    const bool is_word = next_.kind == token::word || next_.kind == token::quoted;
    const Name* name = is_word ? &names_[next_.text] : nullptr;
    if (name && (!name->reserved || next_.kind == token::quoted)) values_.emplace_back(known(*name, take().at));
    else values_.emplace_back(literal());
  };
  const uint32_t list = ++last_list_;
  entries_or_none(')', [&] {
    const position at = next_.at;
    const std::string_view name = listed_name(list, "the name of a parameter");
    expect(':');
    values_.clear();
    if (accept('(')) entries(')', value);
    else value();
    add_argument(definition, name, at);
  });
  return sorted_arguments();
}

void Parser::add_argument(const IROperator* definition, std::string_view name, position at) {
  arguments_.push_back({{name, objects_->copy(std::span<const IRArgument>(values_))},
                        definition ? definition->FindParameter(name) : nullptr, at});
}

NamedSpan<IRParameterArguments> Parser::sorted_arguments() {
  sorted_arguments_.clear();
  for (const Argument& argument : arguments_) sorted_arguments_.push_back(argument.values);
  std::ranges::sort(sorted_arguments_, {}, &IRParameterArguments::name);
  return NamedSpan(objects_->copy(std::span<const IRParameterArguments>(sorted_arguments_)));
}

// Checks arguments_ against the operator's parameters and hands them to call_.
void Parser::check_arguments(const Operator& op, const NamedSpan<IRAttribute>& attributes) {
  const std::span<const IRParameter> parameters = op.definition->GetParameters();
  const auto refuse = [&](position at, const std::string& text) {
    throw ParseError(at, std::string(op.written) + ": " + text);
  };
  call_.start(*storage_, *op.definition);

  const auto check_value = [&](const IRParameter& parameter, const IRArgument& value, position at) {
    if (!accepts(parameter, value.GetType()))
      refuse(at,
             std::string(parameter.name) + " takes " + parameter.Describe() + ", not " + value.GetType().ToString());
    if (parameter.constant && !value.TryGetValue())
      refuse(at, std::string(parameter.name) + " must be a constant, " + quote(value.GetName()) + " is none");
  };

  for (const Argument& argument : arguments_) {
    const IRParameter* parameter = argument.parameter;
    if (!parameter) {
      std::string known;
      for (const IRParameter& p : parameters)
        if (!p.attribute) known += (known.empty() ? "" : ", ") + std::string(p.name);
      refuse(argument.at, "there is no parameter " + quote(argument.values.name) +
                              (known.empty() ? "" : "; it takes " + known));
    }
    const auto values = argument.values.arguments;
    if (values.size() > 1 && !parameter->several)
      refuse(argument.at, std::string(parameter->name) + " takes one value");
    for (const IRArgument& value : values) check_value(*parameter, value, argument.at);
    call_.set_arguments(static_cast<size_t>(parameter - parameters.data()), values);
  }

  for (size_t i = 0; i < parameters.size(); ++i) {
    const IRParameter& parameter = parameters[i];
    if (parameter.attribute) {
      if (const IRAttribute* attribute = attributes.find(parameter.name)) {
        const IRArgument value(*attribute->value);
        check_value(parameter, value, op.at);
        call_.set_arguments(i, objects_->copy(std::span(&value, 1)));
      }
    }
    if (!parameter.optional && !call_.given(i))
      refuse(op.at, (parameter.attribute ? "attribute " : "") + std::string(parameter.name) + " is missing");
  }
}

// Finds the types of an operation's results, as far as the text leaves them out, and checks those that it states.
std::span<const IRNamedValueType> Parser::results(const Operator& op, std::span<const Result> written) {
  std::vector<IRNamedValueType>& outputs = outputs_;
  outputs.clear();
  if (!op.definition) {
    for (const Result& result : written) {
      if (!result.type && !options_.GetCheck())
        throw ParseError(result.at, "the type of " + quote(result.name->text) + " must be written");
      if (!result.type) throw ParseError(op.at, (op.opset ? op.opset : opset_)->DescribeUnknown(op.written));
      outputs.emplace_back(result.name->text, *result.type);
    }
    return objects_->copy(std::span<const IRNamedValueType>(outputs));
  }

  const std::span<const IROperator::Result> definitions = op.definition->GetResults();
  const size_t most = definitions.size(),
               least = most - std::ranges::count_if(definitions, &IROperator::Result::optional);
  const bool several = most > 0 && definitions.back().several;
  if (written.size() < least || (written.size() > most && !several))
    throw ParseError(op.at, std::string(op.written) + " has " + std::to_string(least) +
                                 (several       ? " or more"
                                  : least < most ? " to " + std::to_string(most)
                                                 : "") +
                                 " results, not " + std::to_string(written.size()));
  for (size_t i = 0; i < written.size(); ++i) {
    const IRTensorValueType* tensor = written[i].type ? written[i].type->TryAsTensorType() : nullptr;
    if (!written[i].type && definitions[std::min(i, most - 1)].written())
      throw ParseError(written[i].at, std::string(op.written) + " needs the type of its result: " +
                                           std::string(written[i].name->text) + ": type = ...");
    call_.results.push_back({written[i].type, nullptr, nullptr, {}});
    call_.sizes.push_back(tensor && tensor->HasFixedRank() ? tensor->GetShape() : shape());
  }

  if (const std::string problem = op.definition->GetInfer()(call_); !problem.empty())
    throw ParseError(op.at, std::string(op.written) + ": " + problem);
  for (size_t i = 0; i < written.size(); ++i) {
    const IROperator::Result& definition = definitions[std::min(i, most - 1)];
    outputs.emplace_back(written[i].name->text, result_type(definition, i, written[i]), call_.results[i].value);
  }
  return objects_->copy(std::span<const IRNamedValueType>(outputs));
}

const IRValueType& Parser::result_type(const IROperator::Result& definition, size_t i, const Result& written) {
  const auto mismatch = [&](const IRValueType& found) {
    return ParseError(written.type_at, std::string(written.name->text) + " is " + found.ToString() + ", not " +
                                            written.type->ToString());
  };
  // A stated type says no more than what is found, but for the rank.
  if (const IRValueType* found = call_.results[i].type) {
    if (written.type && !fits(*found, *written.type)) throw mismatch(*found);
    const IRTensorValueType* tensor = found->TryAsTensorType();
    return written.type && tensor && !tensor->HasFixedRank() ? *written.type : *found;
  }

  // The data types of plain tensors are checked where the operator is compiled.
  const IRTensorValueType* wanted = written.type ? written.type->TryAsTensorType() : nullptr;
  if (!wanted && definition.written())
    throw ParseError(written.type_at,
                     std::string(written.name->text) + " is a tensor, not " + written.type->ToString());
  const IRTensorValueType* like = nullptr;              // a type at hand that may do
  if (definition.parameter) {
    const size_t parameter = call_.given(*definition.parameter) ? *definition.parameter : 0;
    like = call_.type(parameter).TryAsTensorType();
  }
  const IRDataType data_type = wanted                          ? wanted->GetDataType()
                               : call_.results[i].data_type ? *call_.results[i].data_type
                               : like                       ? like->GetDataType()
                                                            : *definition.data_type;
  const shape& sizes = call_.sizes[i];
  const IRTensorValueType found = call_.any_rank() ? IRTensorValueType(data_type) : IRTensorValueType(data_type, sizes);
  if (written.type && !fits(found, *written.type)) throw mismatch(found);
  if (call_.any_rank()) return written.type ? *written.type : keep(found);
  if (like && like->GetDataType() == data_type && like->HasFixedRank() && like->GetShape() == sizes) return *like;
  if (!fits_in_memory(sizes, data_type))
    throw ParseError(written.at, quote(written.name->text) + " has more than 2^62 bits");
  return keep(found);
}

}  // namespace QEF
