#include "frontend/driver.h"

#include "frontend/parse_program.h"
#include "frontend/passes/passes.h"
#include "graph/ir/handle.h"
#include "graph/ir/writer.h"
#include "platform/log.h"
#include "platform/output_file.h"

#include <sys/mman.h>

#include <algorithm>

namespace velt::graph_compiler {
namespace {

constexpr velt_graph_t nothing{nullptr, 0};

// The id under which the steps of this compilation are marked, or 0.
uint64_t make_mark_id(const GraphOptionsInternal& options, const void* program) {
  if (!options.compile_signposts) return 0;
  if (platform::marks_enabled()) return platform::mark_id(program);
  options.report(warning, platform::marks_are_disabled);
  return 0;
}

// Hands the bytes of an output to the caller. Mappings can no longer be changed.
velt_graph_t hand_out(IR::OutputImage& image, bool is_mapping) {
  const std::span bytes = image.release();
  if (is_mapping && !bytes.empty()) mprotect(bytes.data(), bytes.size(), PROT_READ);
  return {bytes.data(), bytes.size()};
}

}  // namespace

std::unique_ptr<Program> compile_graph_program(program_holder holder, const char* function_name,
                                               const GraphOptionsInternal& options) {
  const QEF::IRProgram* source =
      std::visit([](const auto& held) -> const QEF::IRProgram* { return std::to_address(held); }, holder);
  if (!source) {
    options.report(error, "VELT Graph Compile: Invalid QEF program provided.");
    return nullptr;
  }
  // Now, while all of them are open: some constants need their file no more by the time when outputs are written.
  if (platform::is_read({options.output_path, options.output_descriptor}) ||
      platform::is_read({options.weights_path, options.weights_descriptor})) {
    options.report(error, "an output can't replace a file from which constants are read");
    return nullptr;
  }
  const uint64_t mark = make_mark_id(options, source);
  std::unique_ptr<Program> program;
  {
    const platform::marked_interval interval(mark, "parse");
    program = parse_program(*source, options, function_name ? function_name : "");
    holder = static_cast<const QEF::IRProgram*>(nullptr);      // the constants keep the values that they need
  }
  if (!program) options.report(error, "VELT Graph Compile: parse failed.");
  if (!program || !run_passes(*program, compiler_passes(), mark)) return nullptr;
  // What is left of the program is its output: everything that refers to the values goes now.
  program->functions.clear();
  program->output_tensors.clear();
  return program;
}

velt_graph_t compile_graph_buffer(program_holder holder, const char* function_name,
                                  const GraphOptionsInternal& options) {
  const std::unique_ptr<Program> program = compile_graph_program(std::move(holder), function_name, options);
  if (!program || !IR::commit_outputs(*program->image, program->weights.get())) return nothing;
  return hand_out(*program->image, program->image->is_file());
}

velt_graph_t repack_weights_compile(program_holder holder, const char* function_name, const GraphOptionsInternal& given,
                                    velt_graph_t existing) {
  GraphOptionsInternal options = given;
  options.weights_extraction_only = true;              // the graph itself is there already
  if (options.has_output_file()) {
    options.report(error, "VELT Repack Weights: cannot write IR to file when only extracting weights");
    return nothing;
  }
  // Before the work, not after it: a graph that is none cannot match.
  IR::SerializedHeader header{};
  const bool is_graph = get_format_version(existing, "VELTRepackWeights") != 0;
  if (is_graph) std::memcpy(&header, existing.data, sizeof header);
  const auto refuse_graph = [&] {
    options.report(error, "VELT Repack weights: newly repacked weights incompatible with original IR");
    return nothing;
  };
  if (!is_graph || header.total_file_size > existing.size) return refuse_graph();

  const std::unique_ptr<Program> program = compile_graph_program(std::move(holder), function_name, options);
  if (!program) return nothing;
  IR::gen::complete_graph(program->image->data());
  const auto* old = static_cast<const std::byte*>(existing.data);
  if (!std::ranges::equal(program->image->bytes(), std::span{old, header.total_file_size})) return refuse_graph();
  if (!IR::commit_outputs(*program->image, program->weights.get())) return nothing;
  return program->weights->is_file() ? nothing : hand_out(*program->weights, true);
}

}  // namespace velt::graph_compiler
