#include "frontend/function_attributes.h"

#include "frontend/arguments.h"

namespace velt::graph_compiler {
namespace {

template <class F> int read_and_report_failure(Function& function, const QEF::IRFunction& qef_function, F&& read) {
  try {
    read();
    return 0;
  } catch (const ReadFailure& failure) {
    function.report_message(failure.level, qef_function.GetLocation().ToString(), failure.text, ~0ull);
    return -1;
  }
}

const std::string* try_get_string(const QEF::IRValue& value) { return value.TryGetScalar<std::string>(); }

// The name of an option's value, and its numeric code. Error messages list the names in the order of the tables below.
struct NamedOptionValue { std::string_view name; uint32_t code; };

uint32_t parse_option_value(std::string_view option, std::span<const NamedOptionValue> accepted_values,
                            const std::string& value) {
  std::string accepted_names;
  for (const NamedOptionValue& candidate : accepted_values) {
    if (candidate.name == value) return candidate.code;
    accepted_names.append(accepted_names.empty() ? "" : ", ").append(candidate.name);
  }
  fail_reading("VELT: Failed to parse VELTOptions." + std::string(option) + ", unsupported value '" + value +
               "'. Must be one of [ " + accepted_names + " ]");
}

constexpr NamedOptionValue predefined_optimization_values[] = {{"KORV", PredefinedOptimization::KORV},
                                                               {"KORV_noint4", PredefinedOptimization::KORV_noint4},
                                                               {"Quorlin", PredefinedOptimization::Quorlin},
                                                               {"WaveRNN", PredefinedOptimization::WaveRNN},
                                                               {"ZV_Conformer", PredefinedOptimization::ZV_Conformer}};
constexpr NamedOptionValue optimization_preference_values[] = {{"IRSize", 1}, {"Performance", 0}};
constexpr NamedOptionValue state_mode_values[] = {{"Disabled", 0}, {"Enabled", 1}, {"Streaming", 2}};

void apply_option(GraphOptionsInternal& options, const std::string& key, const std::string& value) {
  if (key == "SingleThread") {
    if (value != "true" && value != "false")
      fail_reading("VELT: Failed to parse VELTOptions.SingleThread, unsupported value '" + value +
                   "'. Must be 'true' or 'false'");
    options.set_single_thread(value == "true");
  } else if (key == "PredefinedOptimization") {
    options.set_predefined_optimizations(parse_option_value(key, predefined_optimization_values, value));
  } else if (key == "OptimizationPreference") {
    options.optimization_preference =
        static_cast<int32_t>(parse_option_value(key, optimization_preference_values, value));
  } else if (key == "StateMode") {
    options.state_mode = static_cast<StateMode>(parse_option_value(key, state_mode_values, value));
  } else {
    fail_reading("VELT: Failed to parse VELTOptions, unrecognized option '" + key + "'");
  }
}

// --- Flexible shapes ---

[[noreturn]] void fail_flexible_shapes(const std::string& reason) {
  fail_reading("Failed to parse FlexibleShapeInformation, " + reason);
}

// Returns the function input with the name in `key`. Returns null after reporting a warning if there is no such input.
Tensor* find_named_input(Function& function, const QEF::IRFunction& qef_function, const QEF::IRValue& key,
                         const std::string& information_type) {
  const std::string* name = try_get_string(key);
  if (!name) fail_flexible_shapes("expected dictionary key to be of type string");
  for (Tensor* input : function.inputs)
    if (input->unversioned_name() == *name) return input;
  function.report_message(MessageLevel::warning, qef_function.GetLocation().ToString(),
                          "FlexibleShapeInformation provides " + information_type + " for '" + *name +
                              "' but failed to find an input with that name", ~0ull);
  return nullptr;
}

std::optional<std::span<const int32_t>> try_get_int32_values(const QEF::IRValue& value) {
  const QEF::IRTensorValue* tensor = value.TryAsTensor();
  return tensor ? tensor->TryGetDataView<int32_t>() : std::nullopt;
}

void read_default_shape(Function& function, Tensor& input, const std::string& name, const QEF::IRValue& value) {
  const auto sizes = try_get_int32_values(value);
  if (!sizes) fail_flexible_shapes("expected default shape to be vector of int32");
  if (sizes->size() != input.rank())
    fail_reading("Input tensor '" + name + "' and its FlexibleShapeInformation default size have different ranks");
  for (const int32_t size : *sizes)
    if (size < 0) fail_flexible_shapes("default shapes with negative values are not supported");
  function.default_shapes[&input].assign(sizes->begin(), sizes->end());
}

void read_dimension_ranges(Function& function, Tensor& input, const std::string& name, const QEF::IRValue& value) {
  const QEF::IRListValue* range_list = value.TryAsList();
  if (!range_list) fail_flexible_shapes("expected range values to be supplied as list");
  if (range_list->GetValues().size() != input.rank())
    fail_reading("Input tensor '" + name + "' and its FlexibleShapeInformation range dims have different ranks");
  auto& ranges = function.range_dims[&input];
  ranges.clear();
  for (const QEF::IRValue* range_value : range_list->GetValues()) {
    const auto range = try_get_int32_values(*range_value);
    if (!range || range->size() < 2)
      fail_flexible_shapes("expected range values to be supplied as list of int32 tensors");
    ranges.emplace_back((*range)[0], (*range)[1]);
  }
}

void read_shape_information(Function& function, const QEF::IRFunction& qef_function,
                            const QEF::IRValue& type_and_entries) {
  const QEF::IRListValue* type_and_entries_list = type_and_entries.TryAsTuple();
  if (!type_and_entries_list) fail_flexible_shapes("expected tuple<tuple>");
  if (type_and_entries_list->GetValues().size() != 2)
    fail_flexible_shapes("expected type info tuple to have exactly two entries");
  const std::string* information_type = try_get_string(*type_and_entries_list->GetValues()[0]);
  if (!information_type) fail_flexible_shapes("expected first element of type info tuple to be a string");
  const QEF::IRDictionaryValue* entries = type_and_entries_list->GetValues()[1]->TryAsDictionary();
  if (!entries) fail_flexible_shapes("expected second element of type info tuple to be a dictionary");
  if (*information_type == "EnumeratedShapes")
    return function.report_message(MessageLevel::information, qef_function.GetLocation().ToString(),
                                   "FlexibleShapeInformation of type EnumeratedShapes is currently ignored", ~0ull);
  const bool is_default = *information_type == "DefaultShapes";
  if (!is_default && *information_type != "RangeDims")
    throw ReadFailure{MessageLevel::warning, "Failed to parse FlexibleShapeInformation, unexpected information type"};
  for (const auto& [key, value] : entries->GetValues())
    if (Tensor* input = find_named_input(function, qef_function, *key, *information_type))
      (is_default ? read_default_shape : read_dimension_ranges)(function, *input, *try_get_string(*key), *value);
}

}  // namespace

int read_function_options(Function& function, const QEF::IRFunction& qef_function) {
  const QEF::IRValue* attribute = qef_function.TryGetAttribute("VELTOptions");
  if (!attribute) return 0;
  function.options_override = std::make_unique<GraphOptionsInternal>(*function.program()->options());
  return read_and_report_failure(function, qef_function, [&] {
    const QEF::IRDictionaryValue* entries = attribute->TryAsDictionary();
    const auto fail = [] { fail_reading("VELT: Failed to parse VELTOptions, expected dict<string, string>\n"); };
    if (!entries) fail();
    for (const auto& [key, value] : entries->GetValues())
      if (!try_get_string(*key) || !try_get_string(*value)) fail();
    for (const auto& [key, value] : entries->GetValues())
      apply_option(*function.options_override, *try_get_string(*key), *try_get_string(*value));
  });
}

int read_flexible_shape_information(Function& function, const QEF::IRFunction& qef_function) {
  const QEF::IRValue* attribute = qef_function.TryGetAttribute("FlexibleShapeInformation");
  if (!attribute) return 0;
  return read_and_report_failure(function, qef_function, [&] {
    const QEF::IRListValue* types = attribute->TryAsTuple();
    if (!types) fail_flexible_shapes("expected tuple");
    for (const QEF::IRValue* type_and_entries : types->GetValues())
      read_shape_information(function, qef_function, *type_and_entries);
  });
}

}  // namespace velt::graph_compiler
