// Compiles and runs a model that a benchmark has as text. The model has one output, and all elements of its inputs are
// 1.
#pragma once

#include <velt/velt.h>

#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

namespace velt::bench {

class model {
 public:
  // `text` is the function "main". `input_shapes` has a shape for each fp32 input.
  model(const std::string& text, const std::vector<std::vector<int64_t>>& input_shapes, bool single_thread)
      : arguments_(1 + input_shapes.size()), data_(input_shapes.size()) {
    const std::string path = "/tmp/velt-bench-" + std::to_string(reinterpret_cast<uintptr_t>(this)) + ".qef";
    std::ofstream(path) << "qef 1\n" << text << "\n";
    const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
    VELTGraphCompileOptionsSetTargetSingleThread(options, single_thread);
    graph_ = VELTGraphCompileFromFile_v2(path.c_str(), nullptr, options);
    VELTGraphCompileOptionsDestroy(options);
    std::remove(path.c_str());
    context_ = VELTGraphContextMake(graph_);
    VELTGraphContextSetArgumentType(context_, VELTGraphArgumentTypeTensor);
    std::vector<const char*> names(arguments_.size());
    VELTGraphGetArgumentNames(graph_, "main", names.size(), names.data());
    for (size_t i = 0; i < input_shapes.size(); ++i) {
      VELTTensor& tensor = arguments_[i + 1];
      VELTGraphGetTensor(graph_, "main", names[i + 1], false, &tensor);
      int64_t count = 1;
      for (size_t k = input_shapes[i].size(); k-- > 0; count *= input_shapes[i][k])
        tensor.size[k] = input_shapes[i][k], tensor.stride[k] = count;
      data_[i].resize(static_cast<size_t>(count), 1);
      tensor.data = data_[i].data();
      tensor.data_size_in_bytes = data_[i].size() * sizeof(float);
    }
  }
  ~model() {
    VELTGraphContextDestroy_v2(context_);
    std::free(const_cast<void*>(graph_.data));
  }
  model(const model&) = delete;

  // Returns the size of the output in bytes, or 0 after an error.
  size_t run() {
    arguments_[0] = {};
    std::vector<velt_graph_argument_t> arguments;
    for (VELTTensor& tensor : arguments_) arguments.push_back({&tensor, sizeof tensor});
    const int status = VELTGraphContextExecute_v2(context_, "main", arguments.size(), arguments.data(), 0, nullptr);
    return status == 0 ? arguments_[0].data_size_in_bytes : 0;
  }

 private:
  velt_graph_t graph_{};
  velt_graph_context_t context_{};
  std::vector<VELTTensor> arguments_;              // the output, then the inputs
  std::vector<std::vector<float>> data_;
};

}  // namespace velt::bench
