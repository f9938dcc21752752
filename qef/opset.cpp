#include "qef/opset.h"

#include "qef/operator_table.h"

#include <algorithm>
#include <charconv>
#include <numeric>
#include <tuple>

namespace QEF {
namespace {

constexpr uint32_t data_type_mask(std::initializer_list<IRDataType> types) {
  uint32_t mask = 0;
  for (IRDataType type : types) mask |= 1u << static_cast<uint32_t>(type);
  return mask;
}

constexpr uint32_t all_tensor_types_mask = [] {
  uint32_t mask = 0;
  for (const IRDataTypeInfo& type_info : data_type_table) mask |= data_type_mask({type_info.type});
  return mask & ~data_type_mask({IRDataType::String});
}();

struct ParameterKind {
  char letter;
  IRParameter::Accepts accepts;
  uint32_t data_types;
};

constexpr ParameterKind parameter_kinds[] = {
    {'i', IRParameter::Accepts::scalar, data_type_mask({IRDataType::Int32})},
    {'I', IRParameter::Accepts::scalar, data_type_mask({IRDataType::Int8, IRDataType::Int16, IRDataType::Int32})},
    {'n', IRParameter::Accepts::scalar,
     data_type_mask({IRDataType::Int8, IRDataType::Int16, IRDataType::Int32, IRDataType::UInt16, IRDataType::UInt32})},
    {'u', IRParameter::Accepts::scalar, data_type_mask({IRDataType::UInt32})},
    {'l', IRParameter::Accepts::scalar, data_type_mask({IRDataType::Int64})},
    {'U', IRParameter::Accepts::scalar, data_type_mask({IRDataType::UInt64})},
    {'b', IRParameter::Accepts::scalar, data_type_mask({IRDataType::Bool})},
    {'s', IRParameter::Accepts::scalar, data_type_mask({IRDataType::String})},
    {'f', IRParameter::Accepts::scalar,
     data_type_mask({IRDataType::Fp32, IRDataType::Fp16, IRDataType::Bf16, IRDataType::Int32, IRDataType::UInt16,
                     IRDataType::UInt64, IRDataType::Bool})},
    {'e', IRParameter::Accepts::scalar, all_tensor_types_mask},
    {'F', IRParameter::Accepts::tensor, data_type_mask({IRDataType::Bf16, IRDataType::Fp16, IRDataType::Fp32})},
    {'H', IRParameter::Accepts::tensor, data_type_mask({IRDataType::Fp16})},
    {'B', IRParameter::Accepts::tensor, data_type_mask({IRDataType::UInt8})},
    {'L', IRParameter::Accepts::tensor_list, 0},
    {'S', IRParameter::Accepts::state, 0},
    {'M', IRParameter::Accepts::buffer, 0},
    {'*', IRParameter::Accepts::any, all_tensor_types_mask},
};

// Removes a prefix from a text. Returns false, and leaves the text unchanged, if it doesn't begin with the prefix.
bool consume_prefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

// Calls `process_entry` for each entry of a list such as "a, b, c".
template <class F> void for_each_entry(std::string_view text, F&& process_entry) {
  while (!text.empty()) {
    const size_t comma = text.find(", ");
    process_entry(text.substr(0, comma));
    text = comma == text.npos ? std::string_view() : text.substr(comma + 2);
  }
}

}  // namespace

std::vector<IRParameter> IRParameter::Parse(std::string_view text) {
  std::vector<IRParameter> parameters;
  for_each_entry(text, [&](std::string_view entry) {
    IRParameter parameter{.data_types = all_tensor_types_mask};
    parameter.is_attribute = consume_prefix(entry, "@");
    const size_t name_end = std::min(entry.find_first_of("=~:.?"), entry.size());
    parameter.name = entry.substr(0, name_end);
    entry.remove_prefix(name_end);
    if (parameter.name == "*")
      parameter = {.name = "*", .accepts = Accepts::any, .data_types = all_tensor_types_mask, .is_optional = true};
    parameter.must_be_constant = entry.starts_with('=') || parameter.is_attribute;
    if (consume_prefix(entry, "=") || consume_prefix(entry, "~") || consume_prefix(entry, ":")) {
      for (const ParameterKind& kind : parameter_kinds)
        if (entry.starts_with(kind.letter)) {
          parameter.accepts = kind.accepts;
          parameter.data_types = kind.data_types;
          entry.remove_prefix(1);
          break;
        }
      if (consume_prefix(entry, "[]")) parameter.accepts = Accepts::list;
    }
    parameter.is_variadic = consume_prefix(entry, "...");
    if (consume_prefix(entry, "?")) {
      parameter.is_optional = true;
      std::from_chars(entry.data(), entry.data() + entry.size(), parameter.default_value);
    }
    parameters.push_back(parameter);
  });
  return parameters;
}

std::string IRParameter::Describe() const {
  switch (accepts) {
    case Accepts::tensor_list: return "a list of tensors";
    case Accepts::state: return "a state";
    case Accepts::buffer: return "a buffer";
    case Accepts::any: return "a tensor or a list";
    default: break;
  }
  std::string types;
  if (data_types != all_tensor_types_mask) {
    int remaining_type_count = std::popcount(data_types);
    for (const IRDataTypeInfo& type_info : data_type_table)
      if (data_types & data_type_mask({type_info.type})) {
        types += type_info.name;
        if (--remaining_type_count > 0) types += remaining_type_count == 1 ? " or " : ", ";
      }
  }
  if (accepts == Accepts::tensor) return types.empty() ? "a tensor" : "a tensor of " + types;
  if (accepts == Accepts::scalar) return "one " + (types.empty() ? "" : types + " ") + "value";
  return "a list of " + (types.empty() ? "" : types + " ") + "values";
}

IROperator IROperator::Make(std::string_view parameters, std::string_view results, Validate validate, Infer infer) {
  IROperator definition;
  definition.parameters_ = IRParameter::Parse(parameters);
  if (definition.parameters_.size() > max_parameters) throw std::length_error("an operator with too many parameters");
  for_each_entry(results, [&](std::string_view entry) {
    ResultDefinition result;
    const std::string_view type = entry.substr(0, entry.find_first_of(".?"));
    result.is_optional = entry.ends_with('?');
    result.is_variadic = entry.find("...") != entry.npos;
    const auto parameter = std::ranges::find(definition.parameters_, type, &IRParameter::name);
    if (parameter != definition.parameters_.end())
      result.parameter = static_cast<size_t>(parameter - definition.parameters_.begin());
    else if (const IRDataTypeInfo* info = FindDataType(type))
      result.data_type = info->type;
    definition.results_.push_back(result);
  });
  definition.validate_ = validate;
  definition.infer_ = infer;
  return definition;
}

const IRParameter* IROperator::FindParameter(std::string_view name) const {
  for (const IRParameter& parameter : parameters_)
    if (!parameter.is_attribute && (parameter.name == name || parameter.name == "*")) return &parameter;
  return nullptr;
}

void IROpset::RegisterOp(std::string_view name, IROperator definition) {
  const std::string unprefixed_name(name);
  unprefixed_names_.emplace(unprefixed_name, unprefixed_name);
  unprefixed_names_.emplace(std::string(GetName()) + "." + unprefixed_name, unprefixed_name);
  operators_.insert_or_assign(unprefixed_name, std::move(definition));
}

const IROperator* IROpset::FindOperator(std::string_view unprefixed_name) const {
  const auto found = operators_.find(unprefixed_name);
  return found == operators_.end() ? nullptr : &found->second;
}

namespace {

// Returns the Levenshtein distance of two names: how many letters must be replaced, removed or inserted to turn one
// into the other.
size_t edit_distance(std::string_view a, std::string_view b) {
  // distances[j] is the distance between the first i letters of a and the first j letters of b.
  std::vector<size_t> distances(b.size() + 1);
  std::iota(distances.begin(), distances.end(), size_t{0});
  for (size_t i = 0; i < a.size(); ++i) {
    size_t diagonal = std::exchange(distances[0], i + 1);
    for (size_t j = 0; j < b.size(); ++j) {
      const size_t replacement_distance = diagonal + (a[i] != b[j]);
      diagonal = distances[j + 1];
      distances[j + 1] = std::min({replacement_distance, diagonal + 1, distances[j] + 1});
    }
  }
  return distances.back();
}

}  // namespace

std::string IROpset::DescribeUnknownOperator(std::string_view name) const {
  const std::string error_text = "there is no operator `" + std::string(name) + "`";
  // the opset's prefix, such as "veltx.", which is also put before the suggestion
  const std::string_view prefix = name.substr(0, name.find('.') + 1);
  std::string lowercase_name(name.substr(prefix.size()));
  // Convert to lower case, so that ReLU is similar to relu.
  for (char& c : lowercase_name) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
  // The operator with the smallest tuple is suggested. A tuple contains the edit distance, whether the unknown name
  // doesn't begin with the operator's name, and the operator's name. The second element makes `conv` the suggestion for
  // `conv2d`.
  using candidate = std::tuple<size_t, bool, std::string_view>;
  candidate best_candidate{std::min<size_t>(lowercase_name.size() / 3, 3) + 1, false, {}};
  for (const auto& [op_name, definition] : operators_) {
    // The difference of the names' lengths is a lower bound of their edit distance. It excludes most names.
    if (std::max(op_name.size(), lowercase_name.size()) - std::min(op_name.size(), lowercase_name.size()) >
        std::get<0>(best_candidate))
      continue;
    best_candidate = std::min(best_candidate, candidate{edit_distance(lowercase_name, op_name),
                                                        !lowercase_name.starts_with(op_name), op_name});
  }
  const std::string_view suggestion = std::get<2>(best_candidate);
  return suggestion.empty() ? error_text
                            : error_text + ": did you mean `" + std::string(prefix) + std::string(suggestion) + "`?";
}

QEFContext::QEFContext() = default;
QEFContext::~QEFContext() = default;

std::shared_ptr<QEFContext> QEFContext::Make() {
  const std::shared_ptr<QEFContext> context(new QEFContext);
  for (std::string_view name : {"tza15", "tza16", "tza17", "tza18"})
    context->RegisterOpset(name, MakeCommonOpset(name));
  return context;
}

const IROpset* QEFContext::GetOpset(std::string_view name) const {
  const auto found = opsets_.find(name);
  return found == opsets_.end() ? nullptr : found->second.get();
}

void QEFContext::RegisterOpset(std::string_view name, std::unique_ptr<IROpset> opset) {
  opsets_.try_emplace(std::string(name), std::move(opset));
}

}  // namespace QEF
