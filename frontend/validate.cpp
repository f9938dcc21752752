// The public functions that check which operations of a program can be compiled for a device: <velt/compile.h>.
#include "foundation/default_fp_environment.h"
#include "foundation/message.h"
#include "foundation/report_exception.h"
#include "frontend/passes/passes.h"
#include "frontend/parse_program.h"
#include "graph/ir/options.h"
#include "platform/log.h"

#include <velt/compile.h>

#include <cstring>
#include <exception>
#include <memory>
#include <new>
#include <string>

using namespace velt;

namespace {

// Codes of the devices for which programs can be validated.
constexpr VELTTargetSystem supported_devices[] = {1000, 1001, 1002, 1003, 1004, 1005, 1006, 1007, 1008, 1009, 1010,
                                                  1012, 1013, 1014, 2000, 2001, 2002, 2003, 2004, 2005, 2006, 2007,
                                                  2012, 2013, 2014, 2016, 2017, 3000, 3002, 3005, 3006};

struct ValueReleaser {
  void operator()(VELTValue* value) const { VELTValueRelease(value); }
};
using OwnedValue = std::unique_ptr<VELTValue, ValueReleaser>;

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
  constexpr int64_t error_key = -1;      // other numbers are ids of operations
  OwnedValue entry(VELTValueMakeDictionary());
  add_dictionary_entry(entry.get(), "errorMsg", VELTValueMakeString(text.c_str()));
  add_dictionary_entry(result, error_key, entry.release());
}

// Checks which operations of a model function the compiler supports on this target. Adds an entry for each operation to
// the dictionary `result`, with its id as the key, and an error message if it isn't supported. Returns -1 after adding
// an error if the function can't be read.
int validate_function_for_target(VELTTargetSystem target, int64_t version, const QEF::IRProgram& qef_program,
                                 const std::string& name, VELTValue* result) {
  GraphOptionsInternal options;
  options.target = target;
  graph_compiler::Program program(&options);
  program.validation_mode = true;  // operations that can't be read don't end the compilation
  add_dictionary_entry(result, "resultsVersion", VELTValueMakeNumber(version));
  const QEF::IRFunction* qef_function = qef_program.FindFunction(name);
  if (!qef_function) {
    add_validation_error(result, "QEF program does not have function: " + name);
    return -1;
  }
  program.parse_status = graph_compiler::parse_function(program, *qef_program.GetContext(), *qef_function);
  graph_compiler::Function* parsed_function = program.find_function(name);
  if (!parsed_function) {
    add_validation_error(result, "Encountered invalid function: " + name);
    return -1;
  }
  constexpr bool stop_at_first_error = false;
  graph_compiler::validate(*parsed_function, stop_at_first_error);
  for (const auto& [id, message] : parsed_function->op_messages) {
    OwnedValue entry(VELTValueMakeDictionary());
    add_dictionary_entry(entry.get(), "support", VELTValueMakeBoolean(message.empty()));
    add_dictionary_entry(entry.get(), "errorMsg", VELTValueMakeString(message.c_str()));
    add_dictionary_entry(result, static_cast<int64_t>(id), entry.release());
  }
  return 0;
}

// Returns the program to which a data value contains a pointer, or null if the value is invalid.
const QEF::IRProgram* get_program_pointer(const VELTValue* value) {
  size_t size;
  const void* data = VELTValueGetData(value, &size);
  const QEF::IRProgram* qef_program = nullptr;
  if (size == sizeof qef_program) std::memcpy(&qef_program, data, size);
  return qef_program;
}

// Checks a request for the validation of a model function, which is a dictionary, and validates the function. Stores
// the results, or an error, in `result`.
void validate_request(int64_t version, const VELTValue* request, VELTValue* result) {
  // Callers may compare these messages, so they must not change.
  constexpr struct { const char* key; const char* missing_key_message; } required_keys[] = {
      {"QEF", "VELTGraphY3Validate: `QEF` key does notexist in input validation parameter dictionary."},
      {"function", "VELTGraphY3Validate: `function` key does not exist in input validation parameter dictionary."},
      {"architecture",
       "VELTGraphY3Validate: `architecture` key does not exist in input validationparameter dictionary."},
      {"parameters", "VELTGraphY3Validate: `parameters`key does not exist in input validationparameter dictionary."},
  };
  for (const auto& [key, missing_key_message] : required_keys)
    if (!VELTDictionaryGet(request, key)) return add_validation_error(result, missing_key_message);

  const char* function = VELTValueGetString(VELTDictionaryGet(request, "function"));
  if (!function || !*function) return add_validation_error(result, "[VELT] The function key cannot be parsed.");
  const char* architecture = VELTValueGetString(VELTDictionaryGet(request, "architecture"));
  if (!architecture || !*architecture) return add_validation_error(result, "[VELT] The target key cannot be parsed.");
  const QEF::IRProgram* qef_program = get_program_pointer(VELTDictionaryGet(request, "QEF"));
  if (!qef_program) return add_validation_error(result, "[VELT] The QEF program cannot be obtained.");

  const VELTTargetSystem target = VELTConvertTargetSoC(architecture);
  if (validate_function_for_target(target, version, *qef_program, function, result) != 0)
    add_validation_error(result,
                         "VELTGraphY3Validate: Failure to validate program from the validation dictionary provided.");
}

}  // namespace

// Checks which operations of a model function the compiler supports. `request` is a dictionary with the model, the name
// of the function and the target. Returns a dictionary with the result for each operation, or with an error. The caller
// must release it.
VELTValue* VELTGraphY3Validate(int64_t version, const VELTValue* request) try {
  const default_fp_environment fp_environment;
  OwnedValue result(VELTValueMakeDictionary());
  try {
    validate_request(version, request, result.get());
  } catch (const std::exception& exception) {
    // Throws again if there isn't even enough memory for the error.
    add_validation_error(result.get(), std::string("VELTGraphY3Validate: ") + exception.what());
  }
  return result.release();
} catch (const std::exception& exception) { return report_exception(exception); }

int64_t VELTGraphY3ValidateGetSupportedVersion(void) { return 1; }

VELTTargetSystem VELTConvertTargetSoC(const char* key) {
  const char* const name = key ? key : "";
  if (strcasecmp(name, "local") == 0) return VELTTargetSystemLocal;
  for (const VELTTargetSystem device : supported_devices)
    if (strcasecmp(name, text<16>("soc%d", device).c_str()) == 0) return device;
  platform::log("VELTConvertTargetSoC: Key not found; defaulting to generic target system.");
  return VELTTargetSystemLocal;
}
