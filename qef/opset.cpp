#include "qef/opset.h"

#include "qef/operator_table.h"

#include <algorithm>
#include <charconv>
#include <numeric>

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

// Returns the kind whose letter begins the text, or null.
const ParameterKind* find_kind(std::string_view text) {
  for (const ParameterKind& kind : parameter_kinds)
    if (text.starts_with(kind.letter)) return &kind;
  return nullptr;
}

// Parses a parameter of an operator: its name, a sign, and a letter for the accepted type (see `parameter_kinds`). The
// sign is = for a constant, ~ for a value that needn't be constant, and : for other arguments, such as tensors. For
// example, "axis=i?-1" is a constant integer that is -1 if omitted, and "shape~i[]" is a list of integers that needn't
// be constant. An attribute begins with @, and the name * stands for any other name.
IRParameter parse_parameter(std::string_view text) {
  IRParameter parameter{.data_types = all_tensor_types_mask};
  parameter.is_attribute = consume_prefix(text, "@");
  const size_t name_end = std::min(text.find_first_of("=~:.?"), text.size());
  parameter.name = text.substr(0, name_end);
  text.remove_prefix(name_end);
  if (parameter.name == "*") {
    parameter.accepts = IRParameter::Accepts::any;
    parameter.is_optional = true;
  }

  parameter.must_be_constant = text.starts_with('=') || parameter.is_attribute;
  const bool has_kind = consume_prefix(text, "=") || consume_prefix(text, "~") || consume_prefix(text, ":");
  if (has_kind) {
    if (const ParameterKind* kind = find_kind(text)) {
      parameter.accepts = kind->accepts;
      parameter.data_types = kind->data_types;
      text.remove_prefix(1);
    }
    if (consume_prefix(text, "[]")) parameter.accepts = IRParameter::Accepts::list;
  }

  parameter.is_variadic = consume_prefix(text, "...");
  if (consume_prefix(text, "?")) {
    parameter.is_optional = true;
    // The rest is the default value. If there is none, the value stays 0.
    std::from_chars(text.data(), text.data() + text.size(), parameter.default_value);
  }
  return parameter;
}

// Returns a list such as "int8, int16 or int32", or an empty text if all types of tensors are accepted.
std::string describe_data_types(uint32_t data_types) {
  if (data_types == all_tensor_types_mask) return {};
  std::string description;
  int remaining_type_count = std::popcount(data_types);
  for (const IRDataTypeInfo& type_info : data_type_table) {
    const bool is_accepted = data_types & data_type_mask({type_info.type});
    if (!is_accepted) continue;
    description += type_info.name;
    --remaining_type_count;
    if (remaining_type_count > 1) description += ", ";
    if (remaining_type_count == 1) description += " or ";
  }
  return description;
}

}  // namespace

std::vector<IRParameter> IRParameter::Parse(std::string_view text) {
  std::vector<IRParameter> parameters;
  for_each_entry(text, [&](std::string_view entry) { parameters.push_back(parse_parameter(entry)); });
  return parameters;
}

std::string IRParameter::Describe() const {
  const std::string types = describe_data_types(data_types);
  const std::string types_prefix = types.empty() ? "" : types + " ";
  switch (accepts) {
    case Accepts::tensor_list: return "a list of tensors";
    case Accepts::state: return "a state";
    case Accepts::buffer: return "a buffer";
    case Accepts::any: return "a tensor or a list";
    case Accepts::tensor: return types.empty() ? "a tensor" : "a tensor of " + types;
    case Accepts::scalar: return "one " + types_prefix + "value";
    case Accepts::list: break;
  }
  return "a list of " + types_prefix + "values";
}

// Creates the definition of an operator. `parameters` lists the names and kinds of its parameters. `results` lists the
// data type of each result. An entry such as "x" means that the result has the data type of the parameter x. An entry
// can also be the name of a data type. It ends in ? for an optional result, and in ... for one that can occur several
// times. `infer` infers the result types of an operation.
IROperator IROperator::Make(std::string_view parameters, std::string_view results, Infer infer, Validate validate) {
  IROperator definition;
  definition.validate_ = validate;
  definition.infer_ = infer;
  definition.parameters_ = IRParameter::Parse(parameters);
  if (definition.parameters_.size() > max_parameters) throw std::length_error("an operator with too many parameters");
  for_each_entry(results, [&](std::string_view entry) {
    const std::string_view type = entry.substr(0, entry.find_first_of(".?"));
    ResultDefinition result{.is_optional = entry.ends_with('?'), .is_variadic = entry.find("...") != entry.npos};
    const auto parameter = std::ranges::find(definition.parameters_, type, &IRParameter::name);
    if (parameter != definition.parameters_.end())
      result.parameter = static_cast<size_t>(parameter - definition.parameters_.begin());
    else if (const IRDataTypeInfo* info = FindDataType(type))
      result.data_type = info->type;
    definition.results_.push_back(result);
  });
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
      const size_t replacement_distance = a[i] == b[j] ? diagonal : diagonal + 1;
      diagonal = distances[j + 1];
      distances[j + 1] = std::min({replacement_distance, diagonal + 1, distances[j] + 1});
    }
  }
  return distances.back();
}

std::string to_lowercase(std::string_view name) {
  std::string lowercase(name);
  for (char& c : lowercase)
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  return lowercase;
}

// An operator that may be suggested for an unknown name. The smallest one is suggested: the one with the smallest edit
// distance, and among several, one that the unknown name begins with. This makes `conv` the suggestion for `conv2d`.
struct Suggestion {
  size_t distance;
  bool is_no_prefix;
  std::string_view name;
  friend auto operator<=>(const Suggestion&, const Suggestion&) = default;
};

}  // namespace

// Returns an error text that suggests the operator with the most similar name, unless all names are too different. The
// smallest `Suggestion` wins: `distance` is compared first, and then `is_no_prefix`.
std::string IROpset::DescribeUnknownOperator(std::string_view name) const {
  // the opset's prefix, such as "veltx.", which is also put before the suggestion
  const std::string_view prefix = name.substr(0, name.find('.') + 1);
  // Convert to lower case, so that ReLU is similar to relu.
  const std::string unknown_name = to_lowercase(name.substr(prefix.size()));
  // Up to a third of the letters may differ, but no more than 3.
  const size_t max_distance = std::min<size_t>(unknown_name.size() / 3, 3);
  Suggestion best{.distance = max_distance + 1, .is_no_prefix = false, .name = {}};
  for (const auto& [candidate, definition] : operators_) {
    // The difference of the names' lengths is a lower bound of their edit distance. It excludes most names.
    const auto [min_length, max_length] = std::minmax({candidate.size(), unknown_name.size()});
    if (max_length - min_length > best.distance) continue;
    const Suggestion suggestion{.distance = edit_distance(unknown_name, candidate),
                                .is_no_prefix = !unknown_name.starts_with(candidate),
                                .name = candidate};
    best = std::min(best, suggestion);
  }

  const std::string error_text = "there is no operator `" + std::string(name) + "`";
  if (best.name.empty()) return error_text;
  return error_text + ": did you mean `" + std::string(prefix) + std::string(best.name) + "`?";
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
