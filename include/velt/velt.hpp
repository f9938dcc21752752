// The functions that need C++, such as those that compile a model from memory. There are no C++ classes for graphs and
// contexts: use <velt/velt.h>.
#pragma once

#include <velt/compile.h>
#include <velt/context.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

// The containers that the library reads. _GLIBCXX_DEBUG changes the layout of those in std, but not in the library.
#ifdef _GLIBCXX_DEBUG
namespace velt { namespace containers = std::__cxx1998; }
#else
namespace velt { namespace containers = std; }
#endif

// Expected values of tensors, by name, for VELTGraphContextSetDebugIntermediates_v3. `data` is contiguous and in
// row-major order. The caller owns it, and must keep it valid as long as the context uses the map. `data_type` must be
// the type in the compiled graph, also if the model was converted to fp16: otherwise the differences are NaN.
// Names can differ from those in the model. An execution with an empty map prints them: "final generator of x". In a
// loop, the name also has the prefix that is printed for the operation: for "__wl_i}_body_itr0__: exec op 12", it is
// "__wl_i}_body_itr0__x". This is `x` in the first iteration of the loop whose first result is `i`. Names that the
// graph doesn't have, such as those of fused operations, are ignored.
struct VELTDebugIntermediateValue {
  VELTDataType data_type;
  velt::containers::vector<uint64_t> shape;
  const void* data;
};
struct VELTDebugIntermediateValueMap : velt::containers::map<std::string, VELTDebugIntermediateValue> {};

namespace QEF { class IRProgram; }

namespace velt {

// GraphCompile compiles a model, RepackWeights regenerates the weights of its graph, from an IRProgram in memory. See
// VELTGraphCompileFromFile_v2 and VELTRepackWeightsFromFile. <velt/qef/text.h> parses an IRProgram from text,
// <velt/qef/builder.h> builds one; both need C++20 and exceptions. If it is passed as a unique_ptr, it is freed as soon
// as the compiler has read it.
VELT_API velt_graph_t GraphCompile(const QEF::IRProgram& program, const char* function,
                                   velt_graph_compile_options_t options);
VELT_API velt_graph_t GraphCompile(std::unique_ptr<QEF::IRProgram>&& program, const char* function,
                                   velt_graph_compile_options_t options);
VELT_API velt_graph_t RepackWeights(const QEF::IRProgram& program, velt_graph_t graph,
                                    velt_graph_compile_options_t options);
VELT_API velt_graph_t RepackWeights(std::unique_ptr<QEF::IRProgram>&& program, velt_graph_t graph,
                                    velt_graph_compile_options_t options);

// Legacy version of GraphCompile, kept for existing callers. Returns NULL on failure. The caller still owns `program`.
class GraphOptions;
VELT_API const void* GraphCompile(VELTTargetSystem target, std::unique_ptr<QEF::IRProgram>&& program,
                                  std::string function, const GraphOptions* options);

// Initializes `blob` like VELTPoseInitFromPointers or VELTPose384InitFromPointers (see velt/pose.h), from constants in
// the only function of `program`. The constants have the names of the parameters of these functions. If
// "encoder_0_bias" has 128 elements, the network is that of VELTPoseInitFromPointers; with 64, that of
// VELTPose384InitFromPointers. Returns 0 on success; for any other IRProgram, logs an error and returns -1.
VELT_API int PoseInitFromQEF(void* blob, const QEF::IRProgram* program);

// Compile options as a C++ class. velt_graph_compile_options_t::data points to an object of this class. Only
// DefaultOptions() creates such objects, because they also contain options that aren't declared here.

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
  friend class GraphOptionsInternal;
  GraphOptions() = default;
  GraphOptions(const GraphOptions&) = default;

  bool single_thread_ = false;
  bool generate_debug_info_ = false;
  uint32_t predefined_optimizations_ = 0;
};

}  // namespace velt
