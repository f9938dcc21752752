// From a program, or a file with one, to a serialized graph: <velt/compile.h> and <velt/velt.hpp>.
#include "foundation/catch_exceptions.h"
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
#include <filesystem>
#include <vector>

namespace velt {
namespace {

namespace fs = std::filesystem;
using graph_compiler::program_holder;

constexpr velt_graph_t nothing{nullptr, 0};

// Nobody cancels this thread: it closes files in destructors, and would end the process there.
class NoCancellation {
 public:
  NoCancellation() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
  ~NoCancellation() { pthread_setcancelstate(before_, nullptr); }
  NoCancellation(const NoCancellation&) = delete;

 private:
  int before_;
};

// The caller's options, or the defaults, and what this thread needs to compile with them.
class OptionsInUse {
 public:
  explicit OptionsInUse(velt_graph_compile_options_t given)
      : given_(static_cast<const GraphOptionsInternal*>(given.data)) {}
  const GraphOptionsInternal& operator*() const { return given_ ? *given_ : defaults_; }

 private:
  const NoCancellation uncancelled_;
  const default_fp_environment arithmetic_;
  const GraphOptionsInternal* given_;
  const GraphOptionsInternal defaults_;
  // In a program without standard error, an output may have its file number.
  const platform::silence silence_{(**this).output_descriptor == STDERR_FILENO ||
                                   (**this).weights_descriptor == STDERR_FILENO};
};

// Turns an exception into a message that begins with `failure`.
auto report_exception(const GraphOptionsInternal& options, const char* failure) {
  return [&options, failure](const std::exception& exception) {
    options.report(error, text<256>("%s due to an exception: %s", failure, exception.what()).c_str());
    return nothing;
  };
}

// Marks a step of loading a program.
platform::marked_interval mark_step(const GraphOptionsInternal& options, const std::string& path, const char* name) {
  return {options.compile_signposts ? platform::mark_id(path.c_str()) : 0, name};
}

// One line in the log when a compilation into a file begins, and one when it ends. `source` is empty for programs
// that come from the caller.
class Progress {
 public:
  Progress(const GraphOptionsInternal& options, const char* source) : options_(options), source_(source) {
    write("initiated");
  }
  velt_graph_t finish(velt_graph_t result) const {
    write(result.data ? "succeeded" : "failed");
    return result;
  }

 private:
  void write(const char* state) const {
    if (!options_.has_output_file()) return;
    text<4096> line("Compiling %s%sto ", source_, *source_ ? " " : "");
    if (options_.output_descriptor != -1) line.append("fd=%d", options_.output_descriptor);
    else line.append("%s", options_.output_path.c_str());
    static constexpr platform::log_handle compile_log{"compile"};
    platform::log(compile_log, platform::log_level::info, line.append(" %s", state).c_str());
  }
  const GraphOptionsInternal& options_;
  const char* source_;
};

// The file to read: the path itself, or the one .qef file of a directory. Empty after a message.
fs::path find_program(const std::string& path, const GraphOptionsInternal& options) {
  const auto refuse = [&](const std::string& message) { return options.report(error, message.c_str()), fs::path(); };
  if (path.empty()) return refuse("filename provided is empty");
  const fs::file_status status = fs::status(path);
  if (!fs::exists(status)) return refuse("path '" + path + "' does not exist");
  if (!fs::is_directory(status)) return path;
  fs::path found;
  for (const fs::directory_entry& entry : fs::directory_iterator(path)) {
    if (!entry.is_regular_file() || entry.path().extension() != ".qef") continue;
    if (!found.empty()) return refuse("VELTGraphCompileFromFile does not support models with multiple .qef files");
    found = entry.path();
  }
  return found.empty() ? refuse("model '" + path + "' does not contain a .qef file at top level") : found;
}

// A program and the context that it was read in.
struct LoadedProgram {
  std::shared_ptr<const QEF::QEFContext> context;
  std::unique_ptr<QEF::IRProgram> program;               // null after a message
};

LoadedProgram load_qef_program(const std::string& path, const GraphOptionsInternal& options) {
  const std::string file = find_program(path, options);
  if (file.empty()) return {};
  const platform::output_target model{file, -1};
  if (platform::is_same_file({options.output_path, options.output_descriptor}, model) ||
      platform::is_same_file({options.weights_path, options.weights_descriptor}, model)) {
    options.report(error, "an output can't replace the model");
    return {};
  }
  std::shared_ptr<QEF::QEFContext> context;
  {
    const auto mark = mark_step(options, path, "CreateQEFContext");
    context = QEF::QEFContext::Make();
    RegisterOpsets(*context);
  }
  const auto parser = QEF::ParserOptions::Make();
  parser->SetPath(file);
  parser->SetValidate(options.validate_qef_file);
  const auto mark = mark_step(options, path, "ParseProgramFromFile");
  auto program = QEF::Text::ParseProgramFromFile(context, *parser);
  if (!program) options.report(error, "QEF ParseProgramFromFile failed", parser->GetError().c_str());
  return {context, std::move(program)};
}

void release_qef_context(LoadedProgram& loaded, const std::string& path, const GraphOptionsInternal& options) {
  const auto mark = mark_step(options, path, "DestroyQEFContext");
  loaded.context = nullptr;
}

// The function from which a graph was compiled: its first one, which calls the others, or null where the graph has all
// of the program. False after a message.
bool find_function_of(velt_graph_t graph, const QEF::IRProgram& program, const GraphOptionsInternal& options,
                      const char* caller, const char*& name) {
  name = nullptr;
  const auto& functions = program.GetFunctions();
  const int64_t count = VELTGraphGetFunctionCount(graph);
  if (count <= 0 || static_cast<size_t>(count) > functions.size()) return true;           // no graph of this program
  std::vector<const char*> names(static_cast<size_t>(count));
  if (VELTGraphGetFunctionNames(graph, names.size(), names.data()) != 0) {
    options.report(error, (std::string(caller) + ": could not obtain function list").c_str());
    return false;
  }
  const auto has_name = [](const char* text, const auto& function) { return function.first == text; };
  if (!std::ranges::equal(names, functions, has_name)) name = names[0];
  return true;
}

velt_graph_t compile(program_holder program, const char* function, velt_graph_compile_options_t given) {
  const OptionsInUse options(given);
  const Progress progress(*options, "");
  const auto work = [&] { return graph_compiler::compile_graph_buffer(std::move(program), function, *options); };
  return progress.finish(catch_exceptions(work, report_exception(*options, "VELT failed to compile")));
}

velt_graph_t repack(program_holder program, velt_graph_t graph, velt_graph_compile_options_t given) {
  const OptionsInUse options(given);
  const auto work = [&] {
    const char* function = nullptr;
    const QEF::IRProgram* source =
        std::visit([](const auto& held) -> const QEF::IRProgram* { return std::to_address(held); }, program);
    if (source && !find_function_of(graph, *source, *options, "VELT cannot obtain weight data", function))
      return nothing;
    return graph_compiler::repack_weights_compile(std::move(program), function, *options, graph);
  };
  return catch_exceptions(work, report_exception(*options, "VELT cannot obtain weight data"));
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
  return repack(&program, graph, options);
}
velt_graph_t RepackWeights(std::unique_ptr<QEF::IRProgram>&& program, velt_graph_t graph,
                           velt_graph_compile_options_t options) {
  return repack(std::move(program), graph, options);
}

}  // namespace velt

using namespace velt;

velt_graph_t VELTGraphCompileFromFile_v2(const char* path, const char* function, velt_graph_compile_options_t given) {
  const OptionsInUse options(given);
  const Progress progress(*options, path ? path : "");
  const auto work = [&] {
    const std::string source = path ? path : "";
    LoadedProgram loaded = load_qef_program(source, *options);
    if (!loaded.program) return nothing;
    const velt_graph_t graph = graph_compiler::compile_graph_buffer(std::move(loaded.program), function, *options);
    release_qef_context(loaded, source, *options);
    return graph;
  };
  return progress.finish(catch_exceptions(work, report_exception(*options, "VELT failed to compile")));
}

velt_graph_t VELTRepackWeightsFromFile(const char* path, velt_graph_t graph, velt_graph_compile_options_t given) {
  const OptionsInUse options(given);
  const auto work = [&] {
    const std::string source = path ? path : "";
    LoadedProgram loaded = load_qef_program(source, *options);
    const char* function;
    if (!loaded.program ||
        !find_function_of(graph, *loaded.program, *options, "VELTRepackWeightsFromFile", function))
      return nothing;
    const velt_graph_t weights =
        graph_compiler::repack_weights_compile(std::move(loaded.program), function, *options, graph);
    release_qef_context(loaded, source, *options);
    return weights;
  };
  return catch_exceptions(work, report_exception(*options, "VELT failed to repack weights"));
}
