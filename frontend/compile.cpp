// The public functions that compile a program or a model file: <velt/compile.h> and <velt/velt.hpp>.
#include "foundation/default_fp_environment.h"
#include "foundation/message.h"
#include "frontend/driver.h"
#include "graph/ir/handle.h"
#include "platform/output_file.h"
#include "platform/silence.h"
#include "qef/library_opsets.h"

#include <velt/compile.h>
#include <velt/qef/text.h>
#include <velt/velt.hpp>

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <exception>
#include <filesystem>
#include <optional>
#include <vector>

namespace velt {
namespace {

namespace fs = std::filesystem;
using graph_compiler::program_holder;

constexpr velt_graph_t null_graph{nullptr, 0};

// Disables thread cancellation during a compilation. Cancellation would unwind the stack through destructors that close
// files. Closing is itself a cancellation point, which would terminate the process.
class CancellationDisabler {
 public:
  CancellationDisabler() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &previous_state_); }
  ~CancellationDisabler() { pthread_setcancelstate(previous_state_, nullptr); }
  CancellationDisabler(const CancellationDisabler&) = delete;

 private:
  int previous_state_;
};

// Holds the compile options (the caller's, or the defaults), and prepares the thread for a compilation until it is
// destroyed: disables cancellation and sets the default floating-point environment. Restores errno, which a compilation
// also sets if it succeeds, since it looks for files that may be missing. Later error messages would begin with it.
class CompileScope {
 public:
  explicit CompileScope(velt_graph_compile_options_t handle)
      : custom_options_(static_cast<const GraphOptionsInternal*>(handle.data)) {}
  ~CompileScope() { errno = previous_errno_; }
  CompileScope(const CompileScope&) = delete;
  const GraphOptionsInternal& operator*() const { return custom_options_ ? *custom_options_ : default_options_; }

 private:
  const int previous_errno_ = errno;
  const CancellationDisabler no_cancellation_;
  const default_fp_environment fp_environment_;
  const GraphOptionsInternal* custom_options_;
  const GraphOptionsInternal default_options_;
  // If the process has closed stderr, an output file may have got file descriptor 2. Log messages would then be written
  // into this file, so logging is disabled.
  const platform::silence log_silencer_{(**this).output_descriptor == STDERR_FILENO ||
                                        (**this).weights_descriptor == STDERR_FILENO};
};

// Reports an exception in a message beginning with `prefix`, and returns a null graph.
[[gnu::cold, gnu::noinline]] velt_graph_t report_exception(const GraphOptionsInternal& options, const char* prefix,
                                                           const std::exception& exception) {
  options.report(error, text<256>("%s due to an exception: %s", prefix, exception.what()).c_str());
  return null_graph;
}

// Starts a trace interval for a step of loading a program. The interval ends when the returned object is destroyed.
platform::marked_interval begin_trace_interval(const GraphOptionsInternal& options, const std::string& path,
                                               const char* name) {
  const uint64_t trace_id = options.compile_signposts ? platform::trace_id(path.c_str()) : 0;
  return {trace_id, name};
}

// Logs the start and the result of a compilation that writes the graph to a file. `source` is the path of the model, or
// empty if the caller passed a program in memory.
class ProgressLog {
 public:
  ProgressLog(const GraphOptionsInternal& options, const char* source) : options_(options), source_(source) {
    log_state("initiated");
  }
  velt_graph_t log_result(velt_graph_t result) const {
    log_state(result.data ? "succeeded" : "failed");
    return result;
  }

 private:
  void log_state(const char* state) const {
    if (!options_.has_output_file()) return;
    text<4096> message("Compiling %s%sto ", source_, *source_ ? " " : "");
    if (options_.output_descriptor != -1) message.append("fd=%d", options_.output_descriptor);
    else message.append("%s", options_.output_path.c_str());
    static constexpr platform::log_handle compile_log{"compile"};
    platform::log(compile_log, platform::log_level::info, message.append(" %s", state).c_str());
  }
  const GraphOptionsInternal& options_;
  const char* source_;
};

fs::path report_path_error(const GraphOptionsInternal& options, const std::string& message) {
  options.report(error, message.c_str());
  return {};
}

// Returns the path of the only .qef file in a directory, which is a model. Reports an error and returns an empty path
// if there are none or several.
fs::path find_program_in_directory(const std::string& directory, const GraphOptionsInternal& options) {
  fs::path program_path;
  for (const fs::directory_entry& entry : fs::directory_iterator(directory)) {
    const bool is_program = entry.is_regular_file() && entry.path().extension() == ".qef";
    if (!is_program) continue;
    if (!program_path.empty())
      return report_path_error(options, "VELTGraphCompileFromFile does not support models with multiple .qef files");
    program_path = entry.path();
  }
  if (program_path.empty())
    return report_path_error(options, "model '" + directory + "' does not contain a .qef file at top level");
  return program_path;
}

// Returns the model file to read: `path` itself, or the only .qef file if `path` is a directory. Returns an empty path
// after reporting an error.
fs::path find_program_file(const std::string& path, const GraphOptionsInternal& options) {
  if (path.empty()) return report_path_error(options, "filename provided is empty");
  const fs::file_status status = fs::status(path);
  if (!fs::exists(status)) return report_path_error(options, "path '" + path + "' does not exist");
  if (fs::is_directory(status)) return find_program_in_directory(path, options);
  return path;
}

// A parsed program, with the context that owns its types and opsets.
struct LoadedProgram {
  std::shared_ptr<const QEF::QEFContext> context;
  std::unique_ptr<QEF::IRProgram> program;               // null if the program couldn't be loaded
};

std::shared_ptr<QEF::QEFContext> make_qef_context(const std::string& path, const GraphOptionsInternal& options) {
  const auto trace_interval = begin_trace_interval(options, path, "CreateQEFContext");
  std::shared_ptr<QEF::QEFContext> context = QEF::QEFContext::Make();
  RegisterOpsets(*context);
  return context;
}

// Reads and parses the model at `path`, which is a file or a directory. Returns an empty result after reporting an
// error, also if the compilation would write its output to the file of the model.
LoadedProgram load_qef_program(const std::string& path, const GraphOptionsInternal& options) {
  const std::string file = find_program_file(path, options);
  if (file.empty()) return {};
  const platform::output_target model_file{file, -1};
  if (platform::is_same_file({options.output_path, options.output_descriptor}, model_file) ||
      platform::is_same_file({options.weights_path, options.weights_descriptor}, model_file)) {
    options.report(error, "an output can't replace the model");
    return {};
  }
  const std::shared_ptr<QEF::QEFContext> context = make_qef_context(path, options);
  const auto parser = QEF::ParserOptions::Make();
  parser->SetPath(file);
  parser->SetValidate(options.validate_qef_file);
  const auto trace_interval = begin_trace_interval(options, path, "ParseProgramFromFile");
  auto program = QEF::Text::ParseProgramFromFile(context, *parser);
  if (!program) options.report(error, "QEF ParseProgramFromFile failed", parser->GetError().c_str());
  return {.context = context, .program = std::move(program)};
}

void release_qef_context(LoadedProgram& loaded, const std::string& path, const GraphOptionsInternal& options) {
  const auto trace_interval = begin_trace_interval(options, path, "DestroyQEFContext");
  loaded.context = nullptr;
}

// Returns the name of the model function for which `graph` was compiled, or null if the graph contains all functions of
// the model. A graph for a single function also contains the functions that it calls, which come after it. Also returns
// null if the graph was compiled from another model, which later checks detect. Returns nullopt after reporting an
// error.
std::optional<const char*> find_compiled_function_name(velt_graph_t graph, const QEF::IRProgram& qef_program,
                                                       const GraphOptionsInternal& options, const char* caller) {
  const auto& qef_functions = qef_program.GetFunctions();
  const int64_t function_count = VELTGraphGetFunctionCount(graph);
  // The graph has no functions, or more than the program, so it was compiled from another program.
  // `repack_weights_compile` reports this error.
  if (function_count <= 0 || static_cast<size_t>(function_count) > qef_functions.size()) return nullptr;
  std::vector<const char*> graph_function_names(static_cast<size_t>(function_count));
  if (VELTGraphGetFunctionNames(graph, graph_function_names.size(), graph_function_names.data()) != 0) {
    options.report(error, (std::string(caller) + ": could not obtain function list").c_str());
    return std::nullopt;
  }
  const auto has_name = [](const char* text, const auto& function) { return function.first == text; };
  const bool has_all_functions = std::ranges::equal(graph_function_names, qef_functions, has_name);
  return has_all_functions ? nullptr : graph_function_names[0];
}

velt_graph_t compile(program_holder program, const char* function, velt_graph_compile_options_t options_handle) {
  const CompileScope options(options_handle);
  const ProgressLog progress_log(*options, "");
  try {
    return progress_log.log_result(graph_compiler::compile_graph_buffer(std::move(program), function, *options));
  } catch (const std::exception& exception) {
    return progress_log.log_result(report_exception(*options, "VELT failed to compile", exception));
  }
}

// Returns a null graph after reporting an error, or if the options name a weights file.
velt_graph_t repack_weights(program_holder program, velt_graph_t graph, const GraphOptionsInternal& options,
                            const char* caller) {
  const QEF::IRProgram* const qef_program = graph_compiler::get_program(program);
  const char* function_name = nullptr;
  if (qef_program) {
    const auto compiled_function_name = find_compiled_function_name(graph, *qef_program, options, caller);
    if (!compiled_function_name) return null_graph;
    function_name = *compiled_function_name;
  }
  return graph_compiler::repack_weights_compile(std::move(program), function_name, options, graph);
}

velt_graph_t repack_program(program_holder program, velt_graph_t graph, velt_graph_compile_options_t options_handle) {
  const CompileScope options(options_handle);
  constexpr char error_prefix[] = "VELT cannot obtain weight data";
  try {
    return repack_weights(std::move(program), graph, *options, error_prefix);
  } catch (const std::exception& exception) { return report_exception(*options, error_prefix, exception); }
}

velt_graph_t compile_file(const std::string& path, const char* function, const GraphOptionsInternal& options) {
  LoadedProgram loaded = load_qef_program(path, options);
  if (!loaded.program) return null_graph;
  const velt_graph_t graph = graph_compiler::compile_graph_buffer(std::move(loaded.program), function, options);
  release_qef_context(loaded, path, options);
  return graph;
}

velt_graph_t repack_weights_from_file(const std::string& path, velt_graph_t graph,
                                      const GraphOptionsInternal& options) {
  LoadedProgram loaded = load_qef_program(path, options);
  if (!loaded.program) return null_graph;
  const velt_graph_t weights =
      repack_weights(std::move(loaded.program), graph, options, "VELTRepackWeightsFromFile");
  release_qef_context(loaded, path, options);
  return weights;
}

}  // namespace

velt_graph_t GraphCompile(const QEF::IRProgram& program, const char* function, velt_graph_compile_options_t options) {
  return compile(&program, function, options);
}
velt_graph_t GraphCompile(std::unique_ptr<QEF::IRProgram>&& program, const char* function,
                          velt_graph_compile_options_t options) {
  return compile(std::move(program), function, options);
}
velt_graph_t RepackWeights(const QEF::IRProgram& program, velt_graph_t graph, velt_graph_compile_options_t options) {
  return repack_program(&program, graph, options);
}
velt_graph_t RepackWeights(std::unique_ptr<QEF::IRProgram>&& program, velt_graph_t graph,
                           velt_graph_compile_options_t options) {
  return repack_program(std::move(program), graph, options);
}

}  // namespace velt

using namespace velt;

velt_graph_t VELTGraphCompileFromFile_v2(const char* path, const char* function,
                                         velt_graph_compile_options_t options_handle) {
  const CompileScope options(options_handle);
  const ProgressLog progress_log(*options, path ? path : "");
  try {
    return progress_log.log_result(compile_file(path ? path : "", function, *options));
  } catch (const std::exception& exception) {
    return progress_log.log_result(report_exception(*options, "VELT failed to compile", exception));
  }
}

velt_graph_t VELTRepackWeightsFromFile(const char* path, velt_graph_t graph,
                                       velt_graph_compile_options_t options_handle) {
  const CompileScope options(options_handle);
  try {
    return repack_weights_from_file(path ? path : "", graph, *options);
  } catch (const std::exception& exception) {
    return report_exception(*options, "VELT failed to repack weights", exception);
  }
}
