#include "qef/opset.h"

#include "qef/operator_table.h"

#include <algorithm>
#include <charconv>
#include <numeric>
#include <tuple>

namespace QEF {
namespace {

constexpr uint32_t bits_of(std::initializer_list<IRDataType> types) {
  uint32_t bits = 0;
  for (IRDataType type : types) bits |= 1u << static_cast<uint32_t>(type);
  return bits;
}

constexpr uint32_t all_tensors = [] {
  uint32_t bits = 0;
  for (const IRDataTypeInfo& row : data_type_table) bits |= bits_of({row.type});
  return bits & ~bits_of({IRDataType::String});
}();

struct Kind {
  char letter;
  IRParameter::Accepts accepts;
  uint32_t data_types;
};

constexpr Kind kinds[] = {
    {'i', IRParameter::Accepts::scalar, bits_of({IRDataType::Int32})},
    {'I', IRParameter::Accepts::scalar, bits_of({IRDataType::Int8, IRDataType::Int16, IRDataType::Int32})},
    {'n', IRParameter::Accepts::scalar,
     bits_of({IRDataType::Int8, IRDataType::Int16, IRDataType::Int32, IRDataType::UInt16, IRDataType::UInt32})},
    {'u', IRParameter::Accepts::scalar, bits_of({IRDataType::UInt32})},
    {'l', IRParameter::Accepts::scalar, bits_of({IRDataType::Int64})},
    {'U', IRParameter::Accepts::scalar, bits_of({IRDataType::UInt64})},
    {'b', IRParameter::Accepts::scalar, bits_of({IRDataType::Bool})},
    {'s', IRParameter::Accepts::scalar, bits_of({IRDataType::String})},
    {'f', IRParameter::Accepts::scalar,
     bits_of({IRDataType::Fp32, IRDataType::Fp16, IRDataType::Bf16, IRDataType::Int32, IRDataType::UInt16,
              IRDataType::UInt64, IRDataType::Bool})},
    {'e', IRParameter::Accepts::scalar, all_tensors},
    {'F', IRParameter::Accepts::tensor, bits_of({IRDataType::Bf16, IRDataType::Fp16, IRDataType::Fp32})},
    {'H', IRParameter::Accepts::tensor, bits_of({IRDataType::Fp16})},
    {'B', IRParameter::Accepts::tensor, bits_of({IRDataType::UInt8})},
    {'L', IRParameter::Accepts::tensor_list, 0},
    {'S', IRParameter::Accepts::state, 0},
    {'M', IRParameter::Accepts::buffer, 0},
    {'*', IRParameter::Accepts::any, all_tensors},
};

// Cuts the front of a text off, when it begins with this.
bool skip(std::string_view& text, std::string_view start) {
  if (!text.starts_with(start)) return false;
  text.remove_prefix(start.size());
  return true;
}

// Calls f with each entry of a list "a, b, c".
template <class F> void for_each_entry(std::string_view text, F&& f) {
  while (!text.empty()) {
    const size_t comma = text.find(", ");
    f(text.substr(0, comma));
    text = comma == text.npos ? std::string_view() : text.substr(comma + 2);
  }
}

}  // namespace

std::vector<IRParameter> IRParameter::Parse(std::string_view text) {
  std::vector<IRParameter> parameters;
  for_each_entry(text, [&](std::string_view entry) {
    IRParameter parameter{.data_types = all_tensors};
    parameter.attribute = skip(entry, "@");
    const size_t end = std::min(entry.find_first_of("=~:.?"), entry.size());
    parameter.name = entry.substr(0, end);
    entry.remove_prefix(end);
    if (parameter.name == "*")
      parameter = {.name = "*", .accepts = Accepts::any, .data_types = all_tensors, .optional = true};
    parameter.constant = entry.starts_with('=') || parameter.attribute;
    if (skip(entry, "=") || skip(entry, "~") || skip(entry, ":")) {
      for (const Kind& kind : kinds)
        if (entry.starts_with(kind.letter)) {
          parameter.accepts = kind.accepts;
          parameter.data_types = kind.data_types;
          entry.remove_prefix(1);
          break;
        }
      if (skip(entry, "[]")) parameter.accepts = Accepts::list;
    }
    parameter.several = skip(entry, "...");
    if (skip(entry, "?")) {
      parameter.optional = true;
      std::from_chars(entry.data(), entry.data() + entry.size(), parameter.absent);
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
  if (data_types != all_tensors) {
    int left = std::popcount(data_types);
    for (const IRDataTypeInfo& row : data_type_table)
      if (data_types & bits_of({row.type})) {
        types += row.name;
        if (--left > 0) types += left == 1 ? " or " : ", ";
      }
  }
  if (accepts == Accepts::tensor) return types.empty() ? "a tensor" : "a tensor of " + types;
  if (accepts == Accepts::scalar) return "one " + (types.empty() ? "" : types + " ") + "value";
  return "a list of " + (types.empty() ? "" : types + " ") + "values";
}

IROperator IROperator::Make(std::string_view parameters, std::string_view results, Validate validate, Infer infer) {
  IROperator made;
  made.parameters_ = IRParameter::Parse(parameters);
  if (made.parameters_.size() > max_parameters) throw std::length_error("an operator with too many parameters");
  for_each_entry(results, [&](std::string_view entry) {
    Result result;
    const std::string_view type = entry.substr(0, entry.find_first_of(".?"));
    result.optional = entry.ends_with('?');
    result.several = entry.find("...") != entry.npos;
    const auto parameter = std::ranges::find(made.parameters_, type, &IRParameter::name);
    if (parameter != made.parameters_.end())
      result.parameter = static_cast<size_t>(parameter - made.parameters_.begin());
    else if (const IRDataTypeInfo* info = FindDataType(type))
      result.data_type = info->type;
    made.results_.push_back(result);
  });
  made.validate_ = validate;
  made.infer_ = infer;
  return made;
}

const IRParameter* IROperator::FindParameter(std::string_view name) const {
  for (const IRParameter& parameter : parameters_)
    if (!parameter.attribute && (parameter.name == name || parameter.name == "*")) return &parameter;
  return nullptr;
}

void IROpset::RegisterOp(std::string_view name, IROperator definition) {
  const std::string canonical(name);
  names_.emplace(canonical, canonical);
  names_.emplace(std::string(GetName()) + "." + canonical, canonical);
  operators_.insert_or_assign(canonical, std::move(definition));
}

const IROperator* IROpset::FindOperator(std::string_view canonical_name) const {
  const auto found = operators_.find(canonical_name);
  return found == operators_.end() ? nullptr : &found->second;
}

namespace {

// How many letters have to be changed, left out or added to make one name of the other.
size_t edits_between(std::string_view a, std::string_view b) {
  std::vector<size_t> row(b.size() + 1);                // for the letters of a so far
  std::iota(row.begin(), row.end(), size_t{0});
  for (size_t i = 0; i < a.size(); ++i) {
    size_t diagonal = std::exchange(row[0], i + 1);
    for (size_t j = 0; j < b.size(); ++j) {
      const size_t changed = diagonal + (a[i] != b[j]);
      diagonal = row[j + 1];
      row[j + 1] = std::min({changed, diagonal + 1, row[j] + 1});
    }
  }
  return row.back();
}

}  // namespace

std::string IROpset::DescribeUnknown(std::string_view name) const {
  const std::string text = "there is no operator `" + std::string(name) + "`";
  const std::string_view prefix = name.substr(0, name.find('.') + 1);        // the hint needs it, too
  std::string plain(name.substr(prefix.size()));
  for (char& c : plain) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;       // ReLU, Softmax
  // Of equally near ones that with which the name begins counts, as `conv` for `conv2d`, else the first in order.
  using candidate = std::tuple<size_t, bool, std::string_view>;
  candidate nearest{std::min<size_t>(plain.size() / 3, 3) + 1, false, {}};
  for (const auto& [known, definition] : operators_) {
    // The size alone tells of most names that they are further away.
    if (std::max(known.size(), plain.size()) - std::min(known.size(), plain.size()) > std::get<0>(nearest)) continue;
    nearest = std::min(nearest, candidate{edits_between(plain, known), !plain.starts_with(known), known});
  }
  const std::string_view found = std::get<2>(nearest);
  return found.empty() ? text : text + ": did you mean `" + std::string(prefix) + std::string(found) + "`?";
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
