// The C++ side of Velt's interface: what plain C cannot say. Everything else is in <velt/velt.h>.
#pragma once

#include <velt/compile.h>
#include <velt/context.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

// Tensors by name, with the values that an execution should give them: packed, dimension 0 the slowest.
struct VELTDebugIntermediateValue {
  VELTDataType data_type;
  std::vector<uint64_t> shape;
  const void* data;
};
struct VELTDebugIntermediateValueMap : std::map<std::string, VELTDebugIntermediateValue> {};

namespace QEF { class IRProgram; }

namespace velt {

class GraphOptionsInternal;

// VELTGraphCompileFromFile_v2 and VELTRepackWeightsFromFile for programs in memory: <velt/qef/text.h> reads them,
// <velt/qef/builder.h> makes them without a text. One that is given away is freed as soon as it has been read.
VELT_API velt_graph_t GraphCompile(const QEF::IRProgram& program, const char* function,
                                   velt_graph_compile_options_t options);
VELT_API velt_graph_t GraphCompile(std::unique_ptr<QEF::IRProgram>&& program, const char* function,
                                   velt_graph_compile_options_t options);
VELT_API velt_graph_t RepackWeights(const QEF::IRProgram& program, velt_graph_t graph,
                                    velt_graph_compile_options_t options);
VELT_API velt_graph_t RepackWeights(std::unique_ptr<QEF::IRProgram>&& program, velt_graph_t graph,
                                    velt_graph_compile_options_t options);

// The first generation of GraphCompile: NULL is a failure, and the program stays the caller's.
class GraphOptions;
VELT_API const void* GraphCompile(VELTTargetSystem target, std::unique_ptr<QEF::IRProgram>&& program,
                                  std::string function, const GraphOptions* options);

// VELTPoseInitFromPointers or VELTPose384InitFromPointers, with the constants of those names in a program's only
// function; the width of "encoder_0_bias" decides which. -1 after a message for any other program.
VELT_API int PoseInitFromQEF(void* blob, const QEF::IRProgram* program);

// The compile options as a class: what VELTGraphCompileOptionsMakeDefault makes.

class VELT_API GraphOptions {
 public:
  virtual ~GraphOptions();

  static std::unique_ptr<GraphOptions> DefaultOptions();

  void set_single_thread(bool value) { single_thread_ = value; }
  bool get_single_thread() const { return single_thread_; }
  void set_generate_debug_info(bool value) { generate_debug_info_ = value; }
  bool get_generate_debug_info() const { return generate_debug_info_; }
  void set_predefined_optimizations(uint32_t value) { predefined_optimizations_ = value; }
  uint32_t get_predefined_optimizations() const { return predefined_optimizations_; }

 private:
  bool single_thread_ = false;
  bool generate_debug_info_ = false;
  uint32_t predefined_optimizations_ = 0;
};

}  // namespace velt
