#include "frontend/function_attributes.h"

#include "frontend/arguments.h"

namespace velt::graph_compiler {
namespace {

void report_function_message(const Function& function, const QEF::IRFunction& qef_function, uint32_t level,
                             const std::string& text) {
  function.report_message(level, qef_function.GetLocation().ToString(), text, no_qef_op_id);
}

// Calls read(function, qef_function, attribute) if the model function has the attribute. Returns 0, or -1 after
// reporting an error.
template <class F>
int read_attribute_if_present(Function& function, const QEF::IRFunction& qef_function, const char* name, F&& read) {
  const QEF::IRValue* attribute = qef_function.TryGetAttribute(name);
  if (!attribute) return 0;
  try {
    read(function, qef_function, *attribute);
    return 0;
  } catch (const ReadFailure& failure) {
    report_function_message(function, qef_function, failure.level, failure.text);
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
// The codes are those that VELTGraphCompileOptionsSetOptimizationPreference accepts, and those of `StateMode`.
constexpr NamedOptionValue optimization_preference_values[] = {{"IRSize", 1}, {"Performance", 0}};
constexpr NamedOptionValue state_mode_values[] = {{"Disabled", 0}, {"Enabled", 1}, {"Streaming", 2}};

bool parse_boolean_option(const std::string& key, const std::string& value) {
  if (value != "true" && value != "false")
    fail_reading("VELT: Failed to parse VELTOptions." + key + ", unsupported value '" + value +
                 "'. Must be 'true' or 'false'");
  return value == "true";
}

// Sets a compile option that an attribute of the model function specifies by the name `key`. Fails if there is no such
// option, or if the value is invalid.
void apply_option(GraphOptionsInternal& options, const std::string& key, const std::string& value) {
  if (key == "SingleThread") {
    options.set_single_thread(parse_boolean_option(key, value));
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

// Sets the options in the attribute "VELTOptions", a dictionary of strings.
void read_options(Function& function, const QEF::IRFunction&, const QEF::IRValue& attribute) {
  function.options_override = std::make_unique<GraphOptionsInternal>(*function.program()->options());
  const char* const type_error = "VELT: Failed to parse VELTOptions, expected dict<string, string>\n";
  const QEF::IRDictionaryValue* entries = attribute.TryAsDictionary();
  if (!entries) fail_reading(type_error);
  // Check all entries first, so that a wrong type is reported before an unsupported option.
  for (const auto& [key, value] : entries->GetValues())
    if (!try_get_string(*key) || !try_get_string(*value)) fail_reading(type_error);
  for (const auto& [key, value] : entries->GetValues())
    apply_option(*function.options_override, *try_get_string(*key), *try_get_string(*value));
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
  report_function_message(function, qef_function, MessageLevel::warning,
                          "FlexibleShapeInformation provides " + information_type + " for '" + *name +
                              "' but failed to find an input with that name");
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

// Reads the minimum and maximum sizes of an input's dynamic dimensions from an attribute of the model function. `value`
// is a list with a pair of integers for each dimension. Stores them in `function.range_dims`.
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

// Reads what an attribute of the model function tells about the sizes of inputs with dynamic shapes. `type_and_entries`
// is a tuple of an information type, such as "RangeDims", and a dictionary with an entry for each input.
void read_shape_information(Function& function, const QEF::IRFunction& qef_function,
                            const QEF::IRValue& type_and_entries) {
  const QEF::IRListValue* tuple = type_and_entries.TryAsTuple();
  if (!tuple) fail_flexible_shapes("expected tuple<tuple>");
  if (tuple->GetValues().size() != 2) fail_flexible_shapes("expected type info tuple to have exactly two entries");
  const std::string* information_type = try_get_string(*tuple->GetValues()[0]);
  if (!information_type) fail_flexible_shapes("expected first element of type info tuple to be a string");
  const QEF::IRDictionaryValue* entries = tuple->GetValues()[1]->TryAsDictionary();
  if (!entries) fail_flexible_shapes("expected second element of type info tuple to be a dictionary");

  if (*information_type == "EnumeratedShapes") {
    report_function_message(function, qef_function, MessageLevel::information,
                            "FlexibleShapeInformation of type EnumeratedShapes is currently ignored");
    return;
  }
  const bool has_default_shapes = *information_type == "DefaultShapes";
  const bool has_ranges = *information_type == "RangeDims";
  if (!has_default_shapes && !has_ranges)
    fail_reading("Failed to parse FlexibleShapeInformation, unexpected information type", MessageLevel::warning);
  for (const auto& [key, value] : entries->GetValues()) {
    Tensor* input = find_named_input(function, qef_function, *key, *information_type);
    if (!input) continue;
    const std::string& input_name = *try_get_string(*key);
    if (has_default_shapes) read_default_shape(function, *input, input_name, *value);
    else read_dimension_ranges(function, *input, input_name, *value);
  }
}

void read_all_shape_information(Function& function, const QEF::IRFunction& qef_function,
                                const QEF::IRValue& attribute) {
  const QEF::IRListValue* tuple = attribute.TryAsTuple();
  if (!tuple) fail_flexible_shapes("expected tuple");
  for (const QEF::IRValue* type_and_entries : tuple->GetValues())
    read_shape_information(function, qef_function, *type_and_entries);
}

}  // namespace

int read_function_options(Function& function, const QEF::IRFunction& qef_function) {
  return read_attribute_if_present(function, qef_function, "VELTOptions", read_options);
}

int read_flexible_shape_information(Function& function, const QEF::IRFunction& qef_function) {
  return read_attribute_if_present(function, qef_function, "FlexibleShapeInformation", read_all_shape_information);
}

}  // namespace velt::graph_compiler
