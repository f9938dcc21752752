// The public functions that check which operations of a program can be compiled for a device: <velt/compile.h>.
#include "foundation/catch_exceptions.h"
#include "foundation/default_fp_environment.h"
#include "frontend/passes/passes.h"
#include "frontend/parse_program.h"
#include "graph/ir/options.h"
#include "platform/log.h"

#include <velt/compile.h>

#include <cstring>
#include <exception>
#include <string>

using namespace velt;

namespace {

// Codes of the devices for which programs can be validated.
constexpr VELTTargetSystem supported_devices[] = {1000, 1001, 1002, 1003, 1004, 1005, 1006, 1007, 1008, 1009, 1010,
                                                  1012, 1013, 1014, 2000, 2001, 2002, 2003, 2004, 2005, 2006, 2007,
                                                  2012, 2013, 2014, 2016, 2017, 3000, 3002, 3005, 3006};

// Adds a value to a dictionary, and releases the caller's reference to the value. Throws std::bad_alloc if `value` is
// null.
template <class Key> void add_dictionary_entry(VELTValue* dictionary, Key key, VELTValue* value) {
  if (!value) throw std::bad_alloc();
  if constexpr (std::is_integral_v<Key>) VELTDictionaryAddNumbered(dictionary, key, value);
  else VELTDictionaryAdd(dictionary, key, value);
  VELTValueRelease(value);
}

// Stores an error message in the result, unless the result already contains one.
void add_validation_error(VELTValue* result, const std::string& text) {
  VELTValue* entry = VELTValueMakeDictionary();
  add_dictionary_entry(entry, "errorMsg", VELTValueMakeString(text.c_str()));
  add_dictionary_entry(result, -1, entry);
}

int validate_function_for_target(VELTTargetSystem target, int64_t version, const QEF::IRProgram& qef_program,
                                 const std::string& name, VELTValue* result) {
  GraphOptionsInternal options;
  options.target = target;
  graph_compiler::Program program(&options);
  program.validation_mode = true;
  add_dictionary_entry(result, "resultsVersion", VELTValueMakeNumber(version));
  const QEF::IRFunction* qef_function = qef_program.FindFunction(name);
  if (!qef_function) return add_validation_error(result, "QEF program does not have function: " + name), -1;
  program.parse_status = graph_compiler::parse_function(program, *qef_program.GetContext(), *qef_function);
  graph_compiler::Function* parsed_function = program.find_function(name);
  if (!parsed_function) return add_validation_error(result, "Encountered invalid function: " + name), -1;
  graph_compiler::validate(*parsed_function, false);
  for (const auto& [id, message] : parsed_function->op_messages) {
    VELTValue* entry = VELTValueMakeDictionary();
    add_dictionary_entry(entry, "support", VELTValueMakeBoolean(message.empty()));
    add_dictionary_entry(entry, "errorMsg", VELTValueMakeString(message.c_str()));
    add_dictionary_entry(result, static_cast<int64_t>(id), entry);
  }
  return 0;
}

void validate_request(int64_t version, const VELTValue* request, VELTValue* result) {
  // Callers may compare these messages, so they must not change.
  constexpr struct { const char* key; const char* missing_key_message; } required_keys[] = {
      {"QEF", "VELTGraphY3Validate: `QEF` key does notexist in input validation parameter dictionary."},
      {"function", "VELTGraphY3Validate: `function` key does not exist in input validation parameter dictionary."},
      {"architecture",
       "VELTGraphY3Validate: `architecture` key does not exist in input validationparameter dictionary."},
      {"parameters", "VELTGraphY3Validate: `parameters`key does not exist in input validationparameter dictionary."},
  };
  for (const auto& [key, missing] : required_keys)
    if (!VELTDictionaryGet(request, key)) return add_validation_error(result, missing);

  const char* function = VELTValueGetString(VELTDictionaryGet(request, "function"));
  if (!function || !*function) return add_validation_error(result, "[VELT] The function key cannot be parsed.");
  const char* architecture = VELTValueGetString(VELTDictionaryGet(request, "architecture"));
  if (!architecture || !*architecture) return add_validation_error(result, "[VELT] The target key cannot be parsed.");
  size_t size;
  const void* address = VELTValueGetData(VELTDictionaryGet(request, "QEF"), &size);
  const QEF::IRProgram* qef_program = nullptr;
  if (size == sizeof qef_program) std::memcpy(&qef_program, address, size);
  if (!qef_program) return add_validation_error(result, "[VELT] The QEF program cannot be obtained.");

  if (validate_function_for_target(VELTConvertTargetSoC(architecture), version, *qef_program, function, result) != 0)
    add_validation_error(result,
                         "VELTGraphY3Validate: Failure to validate program from the validation dictionary provided.");
}

}  // namespace

VELTValue* VELTGraphY3Validate(int64_t version, const VELTValue* request) {
  const default_fp_environment fp_environment;
  VELTValue* const result = VELTValueMakeDictionary();
  const auto run_validation = [&] { return validate_request(version, request, result), result; };
  const auto add_exception = [&](const std::exception& exception) {
    return add_validation_error(result, std::string("VELTGraphY3Validate: ") + exception.what()), result;
  };
  const auto report_out_of_memory = [&] {
    VELTValueRelease(result);
    return report_failure<nullptr>("VELTGraphY3Validate: out of memory");
  };
  return catch_exceptions([&] { return catch_exceptions(run_validation, add_exception); }, report_out_of_memory);
}

int64_t VELTGraphY3ValidateGetSupportedVersion(void) { return 1; }

VELTTargetSystem VELTConvertTargetSoC(const char* key) {
  const char* const name = key ? key : "";
  if (strcasecmp(name, "local") == 0) return VELTTargetSystemLocal;
  for (const VELTTargetSystem device : supported_devices)
    if (strcasecmp(name, text<16>("soc%d", device).c_str()) == 0) return device;
  platform::log("VELTConvertTargetSoC: Key not found; defaulting to generic target system.");
  return VELTTargetSystemLocal;
}
