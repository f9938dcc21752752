// The public functions that create, set and read compile options: <velt/compile.h>.
#include "foundation/message.h"
#include "foundation/report_exception.h"
#include "graph/ir/options.h"

#include <velt/compile.h>

#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

using namespace velt;

namespace {

using Handle = velt_graph_compile_options_t;

// The size in bytes that a handle states for its options object. The object may be larger.
constexpr size_t handle_size = 224;

// Returns the options object of a handle. Returns null after logging an error with the entry point's name if the handle
// is invalid.
GraphOptionsInternal* get_valid_options(Handle handle, const char* entry_point) {
  // The null check comes before the size check, so a handle with null data and size 0 is reported
  // as NULL rather than as too small.
  if (!handle.data)
    return report_failure<nullptr>("VELT Graph: %s : received NULL graph compile options.", entry_point);
  // Sizes above the minimum pass, so a handle that states 224 or 300 bytes is accepted and one
  // that states 100 is refused. The object itself is never inspected, so the stated size must be
  // truthful.
  if (handle.size < handle_size)
    return report_failure<nullptr>("VELT Graph: %s : graph compile options size too small.", entry_point);
  return static_cast<GraphOptionsInternal*>(handle.data);
}

// The field pointer alone determines `Field`, because `std::type_identity_t` keeps the value out
// of template deduction. The value then converts to the field's type like an ordinary argument. An
// invalid handle is logged and changes nothing.
template <class Field>
void set_option(Handle handle, const char* entry_point, Field GraphOptionsInternal::*field,
                std::type_identity_t<Field> value) {
  if (GraphOptionsInternal* options = get_valid_options(handle, entry_point)) options->*field = value;
}
// An invalid handle yields `error_value`, which a caller can't tell from an option that holds the
// same value. The parameter is kept out of deduction so that a literal such as -1 converts to the
// field's type.
template <class Field>
Field get_option(Handle handle, const char* entry_point, Field GraphOptionsInternal::*field,
                 std::type_identity_t<Field> error_value) {
  const GraphOptionsInternal* options = get_valid_options(handle, entry_point);
  return options ? options->*field : error_value;
}

// Overloads for options that are only accessible through member functions of GraphOptions.
template <class Value>
void set_option(Handle handle, const char* entry_point, void (GraphOptions::*setter)(Value),
                std::type_identity_t<Value> value) {
  if (GraphOptionsInternal* options = get_valid_options(handle, entry_point)) (options->*setter)(value);
}
// The getter must be a const member function, because the options object is reached through a
// pointer to const.
template <class Value>
Value get_option(Handle handle, const char* entry_point, Value (GraphOptions::*getter)() const,
                 std::type_identity_t<Value> error_value) {
  const GraphOptionsInternal* options = get_valid_options(handle, entry_point);
  return options ? (options->*getter)() : error_value;
}

// Stores a path in an option. Returns false after logging an error if the handle is invalid or the allocation fails.
bool set_path_option(Handle handle, const char* entry_point, std::string GraphOptionsInternal::*field,
                     const char* path) try {
  GraphOptionsInternal* options = get_valid_options(handle, entry_point);
  // The false result tells callers to leave the option's file mode alone too, so path and mode
  // change together or not at all.
  if (!options) return false;
  (options->*field).assign(path ? path : "");
  return true;
} catch (const std::exception& exception) { return report_exception(exception); }

constexpr int32_t default_file_mode = 0600;              // only the owner may read and write the file

// Stores the path first and the mode second. A null path clears the option and resets the mode,
// whatever the caller passed: null with mode 0644 leaves an empty path and mode 0600.
void set_output_path(Handle handle, const char* entry_point, const char* path, int32_t mode) {
  if (!set_path_option(handle, entry_point, &GraphOptionsInternal::output_path, path)) return;
  // The cast needs no second check, because `set_path_option` returned true only after it had
  // validated this handle.
  static_cast<GraphOptionsInternal*>(handle.data)->output_mode = path ? mode : default_file_mode;
}

// The returned pointer refers to the string inside the options object. It stays valid only until
// that path is set again or the options are destroyed, so callers that need it longer must copy
// it.
const char* get_path_option(Handle handle, const char* entry_point, const std::string GraphOptionsInternal::*field) {
  const GraphOptionsInternal* options = get_valid_options(handle, entry_point);
  if (!options) return nullptr;
  const std::string& path = options->*field;
  // An empty string means that no path is set. A null path is stored as "", so it reads back as
  // null, and so does a path that was set to "".
  return path.empty() ? nullptr : path.c_str();
}

}  // namespace

using Options = GraphOptionsInternal;

// The caller owns the new object and must release it with `VELTGraphCompileOptionsDestroy`. The
// handle states the fixed 224 bytes rather than the object's real size, which is what the check in
// `get_valid_options` compares against.
Handle VELTGraphCompileOptionsMakeDefault(void) try {
  return {new GraphOptionsInternal, handle_size};
} catch (const std::exception& exception) { return report_exception(exception); }

void VELTGraphCompileOptionsDestroy(Handle options) {
  // Destroying a handle with null data does nothing and logs nothing, unlike the setters and
  // getters, which report it.
  if (!options.data) return;
  // A handle that states too small a size is only logged, and its object is not freed.
  if (options.size < handle_size) return platform::log("VELTGraphCompileOptionsDestroy: options size too small.");
  delete static_cast<GraphOptionsInternal*>(options.data);
}

// --- Scalar options -----------------------------------------------------------------------------------

void VELTGraphCompileOptionsSetTargetSingleThread(Handle options, bool value) {
  // `__func__` has to be passed from here, because inside the helper it would name the helper.
  // This way the log names the public function that received the bad handle.
  set_option(options, __func__, &GraphOptions::set_single_thread, value);
}
bool VELTGraphCompileOptionsGetTargetSingleThread(Handle options) {
  return get_option(options, __func__, &GraphOptions::get_single_thread, false);
}

void VELTGraphCompileOptionsSetGenerateDebugInfo(Handle options, bool value) {
  set_option(options, __func__, &GraphOptions::set_generate_debug_info, value);
}
bool VELTGraphCompileOptionsGetGenerateDebugInfo(Handle options) {
  return get_option(options, __func__, &GraphOptions::get_generate_debug_info, false);
}

void VELTGraphCompileOptionsSetPredefinedOptimizations(Handle options, uint32_t value) {
  set_option(options, __func__, &GraphOptions::set_predefined_optimizations, value);
}
uint32_t VELTGraphCompileOptionsGetPredefinedOptimizations(Handle options) {
  // An invalid handle gives ~0u, which is 4294967295, because 0 could be a stored value.
  return get_option(options, __func__, &GraphOptions::get_predefined_optimizations, ~0u);
}

void VELTGraphCompileOptionsSetDownconvertMode(Handle options, int32_t value) {
  set_option(options, __func__, &Options::downconvert_mode, value);
}
int32_t VELTGraphCompileOptionsGetDownconvertMode(Handle options) {
  return get_option(options, __func__, &Options::downconvert_mode, -1);
}

void VELTGraphCompileOptionsSetUpconvertMode(Handle options, int32_t value) {
  set_option(options, __func__, &Options::upconvert_mode, value);
}
int32_t VELTGraphCompileOptionsGetUpconvertMode(Handle options) {
  return get_option(options, __func__, &Options::upconvert_mode, -1);
}

void VELTGraphCompileOptionsSetCompilationEnableSignposts(Handle options, bool value) {
  set_option(options, __func__, &Options::compile_signposts, value);
}
bool VELTGraphCompileOptionsGetCompilationEnableSignposts(Handle options) {
  return get_option(options, __func__, &Options::compile_signposts, false);
}

void VELTGraphCompileOptionsSetValidateQEFFile(Handle options, bool value) {
  set_option(options, __func__, &Options::validate_qef_file, value);
}
bool VELTGraphCompileOptionsGetValidateQEFFile(Handle options) {
  return get_option(options, __func__, &Options::validate_qef_file, false);
}

void VELTGraphCompileOptionsSetTarget(Handle options, VELTTargetSystem value) {
  set_option(options, __func__, &Options::target, value);
}
VELTTargetSystem VELTGraphCompileOptionsGetTarget(Handle options) {
  // The result is -1 for an invalid handle, converted to the type of the target option.
  return get_option(options, __func__, &Options::target, -1);
}

void VELTGraphCompileOptionsSetOutputFD(Handle options, int32_t value) {
  // Just the descriptor's number is recorded; this call neither opens, duplicates nor closes a
  // file.
  set_option(options, __func__, &Options::output_descriptor, value);
}
int32_t VELTGraphCompileOptionsGetOutputFD(Handle options) {
  return get_option(options, __func__, &Options::output_descriptor, -1);
}

void VELTGraphCompileOptionsSetWeightsFD(Handle options, int32_t value) {
  set_option(options, __func__, &Options::weights_descriptor, value);
}
int32_t VELTGraphCompileOptionsGetWeightsFD(Handle options) {
  return get_option(options, __func__, &Options::weights_descriptor, -1);
}

void VELTGraphCompileOptionsSetOptimizationPreference(Handle options, int32_t value) {
  // The attribute "VELTOptions" writes the same field for a single function, with 0 for
  // "Performance" and 1 for "IRSize", so the codes must stay in step with that table.
  set_option(options, __func__, &Options::optimization_preference, value);
}
int32_t VELTGraphCompileOptionsGetOptimizationPreference(Handle options) {
  return get_option(options, __func__, &Options::optimization_preference, -1);
}

void VELTGraphCompileOptionsSetShapeBounding(Handle options, bool value) {
  // `VELTGraphCompileOptionShareIOPointer` also turns this option on, so the order of the calls
  // matters: passing false afterwards turns it off again while the shared pairs remain.
  set_option(options, __func__, &Options::shape_bounding, value);
}
bool VELTGraphCompileOptionsGetShapeBounding(Handle options) {
  return get_option(options, __func__, &Options::shape_bounding, false);
}

void VELTGraphCompileOptionsSetDeduplicationMode(Handle options, int32_t value) {
  set_option(options, __func__, &Options::deduplication_mode, value);
}
int32_t VELTGraphCompileOptionsGetDeduplicationMode(Handle options) {
  return get_option(options, __func__, &Options::deduplication_mode, -1);
}

void VELTGraphCompileOptionsSetFileWriteFSyncBarrier(Handle options, bool value) {
  set_option(options, __func__, &Options::fsync_barrier, value);
}
bool VELTGraphCompileOptionsGetFileWriteFSyncBarrier(Handle options) {
  // An invalid handle reads as true here, whereas getters such as the one for shape bounding
  // answer false.
  return get_option(options, __func__, &Options::fsync_barrier, true);
}

void VELTGraphCompileOptionsSetPreallocateOutputFile(Handle options, bool value) {
  set_option(options, __func__, &Options::preallocate_output_file, value);
}
bool VELTGraphCompileOptionsGetPreallocateOutputFile(Handle options) {
  return get_option(options, __func__, &Options::preallocate_output_file, true);
}

void VELTGraphCompileOptionsSetMessageLogMask(Handle options, uint32_t mask) {
  // Naming the type explicitly switches deduction off for the field pointer, so ordinary
  // pointer-to-member conversions apply to it, such as from a base class to a derived one.
  set_option<uint32_t>(options, __func__, &Options::message_mask, mask);
}

// --- Paths, messages, user data -----------------------------------------------------------------------

void VELTGraphCompileOptionsSetOutputPath(Handle options, const char* path) {
  set_output_path(options, __func__, path, default_file_mode);
}
void VELTGraphCompileOptionsSetOutputPathWithPermissions(Handle options, const char* path, int32_t mode) {
  set_output_path(options, __func__, path, mode);
}
// The last parameter, the protection class, is unnamed and has no effect, so this call does the
// same as the variant that takes just permissions.
void VELTGraphCompileOptionsSetOutputPathWithPermissionsAndProtectionClass(Handle options, const char* path,
                                                                           int32_t mode, int32_t) {
  set_output_path(options, __func__, path, mode);
}
const char* VELTGraphCompileOptionsGetOutputPath(Handle options) {
  return get_path_option(options, __func__, &Options::output_path);
}

// Unlike the output path, a null path doesn't reset the mode: null with mode 0640 leaves an empty
// path and stores 0640.
void VELTGraphCompileOptionsSetWeightsPathWithPermissions(Handle handle, const char* path, int32_t mode) {
  if (set_path_option(handle, __func__, &Options::weights_path, path))
    static_cast<GraphOptionsInternal*>(handle.data)->weights_mode = mode;
}
const char* VELTGraphCompileOptionsGetWeightsPath(Handle options) {
  return get_path_option(options, __func__, &Options::weights_path);
}

void VELTGraphCompileOptionsSetMessageLogCallback(Handle handle, VELTGraphMessageCallback callback, void* user_data) {
  GraphOptionsInternal* options = get_valid_options(handle, __func__);
  if (!options) return;
  options->message_callback = callback;
  // The callback is replaced even by null, but null user data keeps the earlier pointer. Setting
  // callback A with data p and then callback B with null leaves B paired with p.
  if (user_data) options->message_user_data = user_data;
}

// Setting and getting both substitute this key for a null one, so they reach the same entry.
static constexpr char default_user_data_key[] = "__default";

void VELTGraphCompileOptionsSetUserData(Handle handle, const char* key, const void* data, size_t size) try {
  GraphOptionsInternal* options = get_valid_options(handle, __func__);
  if (!options) return;
  // Other keys that begin with "__" are reserved.
  const std::string_view name = key ? key : default_user_data_key;
  // Testing `key` first exempts the substituted default name, which itself begins with "__". From
  // callers, "__x" and even "__default" are refused, while "__" and "_x" are accepted.
  if (key && name.starts_with("__") && name != "__") return log_with_errno("Attempted to store a reserved key.\n");
  // Null data of size 0 passes and creates an entry without content.
  if (!data && size > 0) return platform::log("VELTGraphCompileOptionsSetUserData: received NULL data.");
  // `try_emplace` does nothing if the key exists, so the first entry wins: storing 8 bytes under
  // "a" and then 16 bytes under "a" leaves the entry of 8.
  options->user_data.try_emplace(std::string(name), GraphOptionsInternal::UserData{data, size});
} catch (const std::exception& exception) { report_exception(exception); }

velt_data_t VELTGraphCompileOptionsGetUserData(Handle handle, const char* key) {
  const GraphOptionsInternal* options = get_valid_options(handle, __func__);
  if (!options) return {};
  // The substitution must come before the loop, because comparing a string with a null `const
  // char*` is undefined.
  if (!key) key = default_user_data_key;
  for (const auto& [name, value] : options->user_data)
    if (name == key) return {value.data, value.size};
  std::printf("VELTGraphCompileOptionsGetUserData: key %s not found in graph map.\n", key);
  // A missing key gives the same empty result as an invalid handle, and looks like an entry stored
  // with null data and size 0.
  return {};
}

void VELTGraphCompileOptionShareIOPointer(Handle handle, const char* function, const char* output,
                                          const char* input) try {
  GraphOptionsInternal* options = get_valid_options(handle, __func__);
  if (!options) return;
  // The names become strings in the map, so null is refused before anything is changed.
  if (!function || !output || !input)
    return platform::log("VELTGraphCompileOptionShareIOPointer: received a NULL name.");
  // Indexing creates the function's entry on first use. Each output has one input: sharing "out"
  // with "a" and then with "b" leaves "b", whereas several outputs may name the same input.
  options->shared_io[function].insert_or_assign(output, input);
  options->shape_bounding = true;
} catch (const std::exception& exception) { report_exception(exception); }
