#include "frontend/function_attributes.h"

#include "frontend/arguments.h"

namespace velt::graph_compiler {
namespace {

template <class F> int report_failures(Function& function, const QEF::IRFunction& source, F&& f) {
  try {
    f();
    return 0;
  } catch (const ReadFailure& failure) {
    function.report_message(failure.level, source.GetLocation().ToString(), failure.text, ~0ull);
    return -1;
  }
}

const std::string* string_of(const QEF::IRValue& value) { return value.TryGetScalar<std::string>(); }

// A value of an option and its code. Messages list the values in the order of the tables.
struct OptionWord { std::string_view word; uint32_t code; };

uint32_t parse_option_word(std::string_view option, std::span<const OptionWord> words, const std::string& value) {
  std::string accepted;
  for (const OptionWord& row : words) {
    if (row.word == value) return row.code;
    accepted.append(accepted.empty() ? "" : ", ").append(row.word);
  }
  fail_reading("VELT: Failed to parse VELTOptions." + std::string(option) + ", unsupported value '" + value +
               "'. Must be one of [ " + accepted + " ]");
}

constexpr OptionWord predefined_words[] = {{"KORV", PredefinedOptimization::KORV},
                                           {"KORV_noint4", PredefinedOptimization::KORV_noint4},
                                           {"Quorlin", PredefinedOptimization::Quorlin},
                                           {"WaveRNN", PredefinedOptimization::WaveRNN},
                                           {"ZV_Conformer", PredefinedOptimization::ZV_Conformer}};
constexpr OptionWord preference_words[] = {{"IRSize", 1}, {"Performance", 0}};
constexpr OptionWord state_words[] = {{"Disabled", 0}, {"Enabled", 1}, {"Streaming", 2}};

void apply_option(GraphOptionsInternal& options, const std::string& key, const std::string& value) {
  if (key == "SingleThread") {
    if (value != "true" && value != "false")
      fail_reading("VELT: Failed to parse VELTOptions.SingleThread, unsupported value '" + value +
                   "'. Must be 'true' or 'false'");
    options.set_single_thread(value == "true");
  } else if (key == "PredefinedOptimization") {
    options.set_predefined_optimizations(parse_option_word(key, predefined_words, value));
  } else if (key == "OptimizationPreference") {
    options.optimization_preference = static_cast<int32_t>(parse_option_word(key, preference_words, value));
  } else if (key == "StateMode") {
    options.state_mode = static_cast<StateMode>(parse_option_word(key, state_words, value));
  } else {
    fail_reading("VELT: Failed to parse VELTOptions, unrecognized option '" + key + "'");
  }
}

// --- Flexible shapes ---

[[noreturn]] void fail_shapes(const std::string& what) {
  fail_reading("Failed to parse FlexibleShapeInformation, " + what);
}

// Returns the input that a dictionary entry refers to. Returns null after reporting a warning if the function has no
// such input.
Tensor* find_input(Function& function, const QEF::IRFunction& source, const QEF::IRValue& key,
                   const std::string& type) {
  const std::string* name = string_of(key);
  if (!name) fail_shapes("expected dictionary key to be of type string");
  for (Tensor* input : function.inputs)
    if (input->unversioned_name() == *name) return input;
  function.report_message(MessageLevel::warning, source.GetLocation().ToString(),
                          "FlexibleShapeInformation provides " + type + " for '" + *name +
                              "' but failed to find an input with that name", ~0ull);
  return nullptr;
}

std::optional<std::span<const int32_t>> int32_values(const QEF::IRValue& value) {
  const QEF::IRTensorValue* tensor = value.TryAsTensor();
  return tensor ? tensor->TryGetDataView<int32_t>() : std::nullopt;
}

void read_default_shape(Function& function, Tensor& input, const std::string& name, const QEF::IRValue& value) {
  const auto sizes = int32_values(value);
  if (!sizes) fail_shapes("expected default shape to be vector of int32");
  if (sizes->size() != input.rank())
    fail_reading("Input tensor '" + name + "' and its FlexibleShapeInformation default size have different ranks");
  for (const int32_t size : *sizes)
    if (size < 0) fail_shapes("default shapes with negative values are not supported");
  function.default_shapes[&input].assign(sizes->begin(), sizes->end());
}

void read_range(Function& function, Tensor& input, const std::string& name, const QEF::IRValue& value) {
  const QEF::IRListValue* bounds = value.TryAsList();
  if (!bounds) fail_shapes("expected range values to be supplied as list");
  if (bounds->GetValues().size() != input.rank())
    fail_reading("Input tensor '" + name + "' and its FlexibleShapeInformation range dims have different ranks");
  auto& ranges = function.range_dims[&input];
  ranges.clear();
  for (const QEF::IRValue* bound : bounds->GetValues()) {
    const auto pair = int32_values(*bound);
    if (!pair || pair->size() < 2) fail_shapes("expected range values to be supplied as list of int32 tensors");
    ranges.emplace_back((*pair)[0], (*pair)[1]);
  }
}

void read_type_info(Function& function, const QEF::IRFunction& source, const QEF::IRValue& info) {
  const QEF::IRListValue* pair = info.TryAsTuple();
  if (!pair) fail_shapes("expected tuple<tuple>");
  if (pair->GetValues().size() != 2) fail_shapes("expected type info tuple to have exactly two entries");
  const std::string* type = string_of(*pair->GetValues()[0]);
  if (!type) fail_shapes("expected first element of type info tuple to be a string");
  const QEF::IRDictionaryValue* entries = pair->GetValues()[1]->TryAsDictionary();
  if (!entries) fail_shapes("expected second element of type info tuple to be a dictionary");
  if (*type == "EnumeratedShapes")
    return function.report_message(MessageLevel::information, source.GetLocation().ToString(),
                                   "FlexibleShapeInformation of type EnumeratedShapes is currently ignored", ~0ull);
  const bool is_default = *type == "DefaultShapes";
  if (!is_default && *type != "RangeDims")
    throw ReadFailure{MessageLevel::warning, "Failed to parse FlexibleShapeInformation, unexpected information type"};
  for (const auto& [key, value] : entries->GetValues())
    if (Tensor* input = find_input(function, source, *key, *type))
      (is_default ? read_default_shape : read_range)(function, *input, *string_of(*key), *value);
}

}  // namespace

int read_function_options(Function& function, const QEF::IRFunction& source) {
  const QEF::IRValue* attribute = source.TryGetAttribute("VELTOptions");
  if (!attribute) return 0;
  function.options_override = std::make_unique<GraphOptionsInternal>(*function.program()->options());
  return report_failures(function, source, [&] {
    const QEF::IRDictionaryValue* entries = attribute->TryAsDictionary();
    const auto fail = [] { fail_reading("VELT: Failed to parse VELTOptions, expected dict<string, string>\n"); };
    if (!entries) fail();
    for (const auto& [key, value] : entries->GetValues())
      if (!string_of(*key) || !string_of(*value)) fail();
    for (const auto& [key, value] : entries->GetValues())
      apply_option(*function.options_override, *string_of(*key), *string_of(*value));
  });
}

int read_flexible_shape_information(Function& function, const QEF::IRFunction& source) {
  const QEF::IRValue* attribute = source.TryGetAttribute("FlexibleShapeInformation");
  if (!attribute) return 0;
  return report_failures(function, source, [&] {
    const QEF::IRListValue* types = attribute->TryAsTuple();
    if (!types) fail_shapes("expected tuple");
    for (const QEF::IRValue* info : types->GetValues()) read_type_info(function, source, *info);
  });
}

}  // namespace velt::graph_compiler
