// Compiles models from a text in a test, with all or some passes, and executes them with named arguments.
//
//   text_model model("function main(x: fp32[?, 2]) opset tza18 { y = abs(x: x) return y }");
//   fp32_tensor y = model.run({{"x", {{1, 2}, {-1, 2}}}}).at("y");
#pragma once

#include "foundation/element.h"
#include "frontend/parse_program.h"
#include "frontend/passes/passes.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/output_buffer.h"
#include "tests/qef/parsing.h"

#include <velt/context.h>

#include <algorithm>
#include <map>
#include <numeric>
#include <set>

namespace velt::test {

struct fp32_tensor {
  std::vector<int64_t> sizes;
  std::vector<float> values;
  friend bool operator==(const fp32_tensor&, const fp32_tensor&) = default;
};

struct model_settings {
  std::set<std::string> skipped_passes = {};
  int32_t downconvert_mode = 0, upconvert_mode = 0, planning_mode = 2;
  int32_t target = 10;
  bool runs_on_other_target = false;             // execute the graph although it was compiled for another target
  uint32_t predefined_optimizations = 0;
  bool single_thread = false, shape_bounding = false;
  int32_t optimization_preference = 0;
  std::string streaming = {};                    // a function to execute in streaming mode
  std::map<std::string, std::string> shared_io = {};     // maps outputs of main to the inputs whose memory they share
};

class text_model {
 public:
  using arguments = std::map<std::string, fp32_tensor>;

  explicit text_model(const std::string& text, const model_settings& settings = {}) : shared_io_(settings.shared_io) {
    const QEF::Parsed parsed = QEF::parse("qef 1\n" + text);
    error = parsed.error;
    if (parsed.program) compile(*parsed.program, settings);
  }
  explicit text_model(const QEF::IRProgram& program, const model_settings& settings = {})
      : shared_io_(settings.shared_io) {
    compile(program, settings);
  }
  ~text_model() { if (context_.data) VELTGraphContextDestroy_v2(context_); }
  text_model(const text_model&) = delete;

  bool ready() const { return context_.data; }
  velt_graph_t graph() const { return graph_; }
  velt_graph_context_t context() const { return context_; }

  // Returns the names of all kernels in the graph, without "KERNEL_", in order of execution.
  std::string kernels() const {
    GraphView view;
    init_graph_view(view, graph_.data, graph_.size);
    std::string names;
    for (const IR::SerializedOperationV3& op : view.operations)
      names += (names.empty() ? "" : " ") + std::string(get_kernel_name(op.kernel_id)).substr(7);
    return names;
  }

  // Executes a function. Returns its outputs, and the states after the execution, or nothing on failure. States that
  // are missing in `inputs` are owned by the context. Outputs in `shared_io` overwrite the values of their inputs,
  // which may have more elements than the sizes say.
  arguments run(arguments inputs, const char* function = "main", std::span<std::byte> workspace = {}) {
    const uint64_t count = VELTGraphGetArgumentCount(graph_, function),
                   outputs = VELTGraphGetOutputCount(graph_, function);
    std::vector<const char*> names(count);
    VELTGraphGetArgumentNames(graph_, function, count, names.data());
    std::vector<VELTTensor> tensors(count);
    std::vector<velt_graph_argument_t> bound_arguments(count);
    for (size_t i = 0; i < count; ++i) {
      VELTGraphGetTensor(graph_, function, names[i], false, &tensors[i]);
      bound_arguments[i] = {&tensors[i], sizeof tensors[i]};
      const auto shared = i < outputs ? shared_io_.find(names[i]) : shared_io_.end();
      const auto input = inputs.find(shared == shared_io_.end() ? names[i] : shared->second);
      if ((i < outputs && shared == shared_io_.end()) || input == inputs.end()) continue;
      input->second.values.reserve(1);           // an empty tensor must have a data pointer, too
      tensors[i].data = input->second.values.data();
      tensors[i].data_size_in_bytes = input->second.values.size() * sizeof(float);
      if (i < outputs) continue;
      std::copy(input->second.sizes.begin(), input->second.sizes.end(), tensors[i].size);
      int64_t stride = 1;
      for (size_t k = tensors[i].rank; k-- > 0; stride *= tensors[i].size[k]) tensors[i].stride[k] = stride;
    }
    if (VELTGraphContextExecute_v2(context_, function, count, bound_arguments.data(), workspace.size(),
                                   workspace.data()) != 0)
      return {};
    for (size_t i = 0; i < outputs; ++i) {
      fp32_tensor& result = inputs[names[i]];
      result.sizes.assign(tensors[i].size, tensors[i].size + tensors[i].rank);
      const auto size = std::accumulate(result.sizes.begin(), result.sizes.end(), int64_t{1}, std::multiplies<>());
      const auto* data = static_cast<const float*>(tensors[i].data);
      if (tensors[i].data_type == VELTDataTypeFloat16) {
        result.values.resize(static_cast<size_t>(size));
        std::transform(reinterpret_cast<const half*>(data), reinterpret_cast<const half*>(data) + size,
                       result.values.begin(), [](half x) { return to_float(x); });
      } else {
        result.values.assign(data, data + size);
      }
    }
    return inputs;
  }

  // Returns how many bytes of the workspace an execution writes, or nullopt on failure. The workspace must fit into 64
  // MiB.
  std::optional<size_t> count_written_bytes(const arguments& inputs) {
    constexpr std::byte fill_value{0xa5};
    constexpr size_t size = 64 << 20, page = 4096;
    std::vector<std::byte> memory(size + page, fill_value);
    std::byte* const aligned = memory.data() + (-reinterpret_cast<uintptr_t>(memory.data()) & (page - 1));
    if (run(inputs, "main", {aligned, size}).empty()) return {};
    return memory.size() - static_cast<size_t>(std::ranges::count(memory, fill_value));
  }

  std::string error;                             // messages of the parser, the compiler and the execution

 private:
  void compile(const QEF::IRProgram& program, const model_settings& settings) {
    using namespace graph_compiler;
    GraphOptionsInternal options;
    options.downconvert_mode = settings.downconvert_mode;
    options.upconvert_mode = settings.upconvert_mode;
    options.workspace_planning_mode = settings.planning_mode;
    options.target = settings.target;
    options.set_single_thread(settings.single_thread);
    options.shape_bounding = settings.shape_bounding;
    options.optimization_preference = settings.optimization_preference;
    options.set_predefined_optimizations(settings.predefined_optimizations);
    if (!settings.shared_io.empty()) options.shared_io["main"] = settings.shared_io;
    options.message_user_data = &error;
    options.message_callback = [](uint32_t, const char* message, const char*, void* sink) {
      *static_cast<std::string*>(sink) += std::string(message) + "\n";
    };
    program_ = parse_program(program, options, "");
    if (!program_) return;
    std::vector<compiler_pass> passes = compiler_passes();
    std::erase_if(passes, [&](const compiler_pass& pass) { return settings.skipped_passes.contains(pass.name); });
    if (!run_passes(*program_, passes) || !IR::commit_outputs(*program_->graph_output, nullptr)) return;
    program_->functions.clear();                 // they refer to `options`, a local variable, and to the program's
                                                 // values
    program_->output_tensors.clear();
    graph_ = {program_->graph_output->data(), program_->graph_output->size()};
    if (settings.target != 10 && !settings.runs_on_other_target) return;
    context_ = settings.streaming.empty()
                   ? VELTGraphContextMake(graph_)
                   : VELTGraphContextMakeStreaming(graph_, settings.streaming.c_str(), 0, nullptr);
    VELTGraphContextSetArgumentType(context_, VELTGraphArgumentTypeTensor);
    VELTGraphContextSetMessageLogCallback(context_, [](uint32_t, const char* message, const char*, void* sink) {
      *static_cast<std::string*>(sink) += std::string(message) + "\n";
    }, &error);
  }

  const std::map<std::string, std::string> shared_io_;
  std::unique_ptr<graph_compiler::Program> program_;
  velt_graph_t graph_{};
  velt_graph_context_t context_{};
};

}  // namespace velt::test
