// A model written into a benchmark, with one output and inputs of ones.
#pragma once

#include <velt/velt.h>

#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

namespace velt::bench {

class model {
 public:
  // `text` is the function "main"; `sizes` has an entry for every fp32 input.
  model(const std::string& text, const std::vector<std::vector<int64_t>>& sizes, bool single_thread)
      : arguments_(1 + sizes.size()), data_(sizes.size()) {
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
    for (size_t i = 0; i < sizes.size(); ++i) {
      VELTTensor& tensor = arguments_[i + 1];
      VELTGraphGetTensor(graph_, "main", names[i + 1], false, &tensor);
      int64_t count = 1;
      for (size_t k = sizes[i].size(); k-- > 0; count *= sizes[i][k])
        tensor.size[k] = sizes[i][k], tensor.stride[k] = count;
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

  // Bytes of the output; 0 when the run failed.
  size_t run() {
    arguments_[0] = {};
    std::vector<velt_graph_argument_t> bound;
    for (VELTTensor& tensor : arguments_) bound.push_back({&tensor, sizeof tensor});
    const int result = VELTGraphContextExecute_v2(context_, "main", bound.size(), bound.data(), 0, nullptr);
    return result == 0 ? arguments_[0].data_size_in_bytes : 0;
  }

 private:
  velt_graph_t graph_{};
  velt_graph_context_t context_{};
  std::vector<VELTTensor> arguments_;              // the output, then the inputs
  std::vector<std::vector<float>> data_;
};

}  // namespace velt::bench
