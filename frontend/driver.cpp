#include "frontend/driver.h"

#include "frontend/parse_program.h"
#include "frontend/passes/passes.h"
#include "graph/ir/handle.h"
#include "graph/ir/writer.h"
#include "platform/log.h"
#include "platform/output_file.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>

namespace velt::graph_compiler {
namespace {

constexpr velt_graph_t null_graph{nullptr, 0};

// Returns the id that links the trace intervals of this compilation, or 0 if compilations aren't traced.
uint64_t make_trace_id(const GraphOptionsInternal& options, const void* program) {
  if (!options.compile_signposts) return 0;
  if (platform::is_tracing_enabled()) return platform::trace_id(program);
  options.report(warning, platform::marks_are_disabled);
  return 0;
}

// Transfers ownership of the output's memory to the caller. A memory mapping becomes read-only.
velt_graph_t release_output_to_caller(IR::OutputBuffer& output, bool is_mapping) {
  const std::span bytes = output.release();
  if (is_mapping && !bytes.empty()) mprotect(bytes.data(), bytes.size(), PROT_READ);
  return {bytes.data(), bytes.size()};
}

// Whether constants may be read from a file that the compilation would overwrite. Files can only be recognized as long
// as they are open, but some are closed before the outputs are written.
bool would_overwrite_constants(const GraphOptionsInternal& options) {
  return platform::is_target_mapped({options.output_path, options.output_descriptor}) ||
         platform::is_target_mapped({options.weights_path, options.weights_descriptor});
}

// Parses the model, and frees it afterwards if the compiler owns it. Constants share ownership of their data, so the
// data isn't freed.
std::unique_ptr<Program> parse_and_release(program_holder& holder, const char* function_name,
                                           const GraphOptionsInternal& options, uint64_t trace_id) {
  const platform::marked_interval interval(trace_id, "parse");
  std::unique_ptr<Program> program =
      parse_program(*get_program(holder), options, function_name ? function_name : "");
  holder = static_cast<const QEF::IRProgram*>(nullptr);
  return program;
}

// Returns the bytes of a serialized graph. Returns nullopt if its header is invalid, or if the buffer is too small.
std::optional<std::span<const std::byte>> find_graph_bytes(velt_graph_t graph) {
  const bool is_valid = get_format_version(graph, "VELTRepackWeights") != 0;
  if (!is_valid) return std::nullopt;
  IR::SerializedHeader header;
  std::memcpy(&header, graph.data, sizeof header);
  if (header.total_file_size > graph.size) return std::nullopt;
  return std::span(static_cast<const std::byte*>(graph.data), header.total_file_size);
}

}  // namespace

// Compiles a model, or only one of its functions. `holder` refers to the model, and is released as soon as the model
// has been parsed. Returns a program with the serialized graph. Returns null after reporting an error.
std::unique_ptr<Program> compile_graph_program(program_holder holder, const char* function_name,
                                               const GraphOptionsInternal& options) {
  const QEF::IRProgram* qef_program = get_program(holder);
  if (!qef_program) {
    options.report(error, "VELT Graph Compile: Invalid QEF program provided.");
    return nullptr;
  }
  if (would_overwrite_constants(options)) {
    options.report(error, "an output can't replace a file from which constants are read");
    return nullptr;
  }
  const uint64_t trace_id = make_trace_id(options, qef_program);
  std::unique_ptr<Program> program = parse_and_release(holder, function_name, options, trace_id);
  if (!program) {
    options.report(error, "VELT Graph Compile: parse failed.");
    return nullptr;
  }
  if (!run_passes(*program, compiler_passes(), trace_id)) return nullptr;
  // From here on, only the serialized output is needed. Release everything that refers to values of the model.
  program->functions.clear();
  program->output_tensors.clear();
  return program;
}

velt_graph_t compile_graph_buffer(program_holder holder, const char* function_name,
                                  const GraphOptionsInternal& options) {
  const std::unique_ptr<Program> program = compile_graph_program(std::move(holder), function_name, options);
  if (!program) return null_graph;
  if (!IR::commit_outputs(*program->graph_output, program->weights_output.get())) return null_graph;
  return release_output_to_caller(*program->graph_output, program->graph_output->is_file());
}

// Compiles a model again, only to regenerate the weights of `existing_graph`, which was compiled from the same model
// with a separate weights file. Reports an error if the new graph would differ from the existing one. Returns the
// weights in memory. Returns a null graph after an error, but also on success if the weights are written to a file.
velt_graph_t repack_weights_compile(program_holder holder, const char* function_name,
                                    const GraphOptionsInternal& base_options, velt_graph_t existing_graph) {
  GraphOptionsInternal options = base_options;
  options.weights_extraction_only = true;              // writes the weights, but not the graph
  if (options.has_output_file()) {
    options.report(error, "VELT Repack Weights: cannot write IR to file when only extracting weights");
    return null_graph;
  }
  const auto reject_graph = [&] {
    options.report(error, "VELT Repack weights: newly repacked weights incompatible with original IR");
    return null_graph;
  };
  // Reject an invalid graph before the slow compilation, because it can't match the compiled graph.
  const auto existing_bytes = find_graph_bytes(existing_graph);
  if (!existing_bytes) return reject_graph();

  const std::unique_ptr<Program> program = compile_graph_program(std::move(holder), function_name, options);
  if (!program) return null_graph;
  IR::gen::mark_graph_complete(program->graph_output->data());
  if (!std::ranges::equal(program->graph_output->bytes(), *existing_bytes)) return reject_graph();
  if (!IR::commit_outputs(*program->graph_output, program->weights_output.get())) return null_graph;
  if (program->weights_output->is_file()) return null_graph;         // the caller reads the weights from the file
  constexpr bool is_mapping = true;                    // weights are also mapped with `mmap` if there is no file
  return release_output_to_caller(*program->weights_output, is_mapping);
}

}  // namespace velt::graph_compiler
