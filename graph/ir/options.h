// The options of a compilation: the object behind `velt_graph_compile_options_t`.
#pragma once

#include "graph/ir/messages.h"

#include <velt/graph.h>
#include <velt/velt.hpp>

#include <cstdint>
#include <map>
#include <string>
#include <unordered_map>

namespace velt {

enum class StateMode : int32_t { disabled, enabled, streaming };

// Identifiers of optimizations for particular models. Callers may set other numbers, too, which have no effect.
namespace PredefinedOptimization {
enum : uint32_t {
  WaveRNN = 0x4952361D,
  KORV = 0x08F68E38,
  KORV_noint4 = 0x08F68E39,
  Quorlin = 0x69B992F7,
  ZV_Conformer = 0xFE6EE789,
  tts_nlp = 0x0D02CF55,
  vio_pose = 0x14EB0EFA,
};
}

void default_compile_message_callback(uint32_t level, const char* message, const char* location, void* user_data);

class GraphOptionsInternal : public GraphOptions, public MessageReceiver {
 public:
  GraphOptionsInternal() : MessageReceiver{.message_callback = default_compile_message_callback} {}

  struct UserData { const void* data; size_t size; };

  bool validate_qef_file = true;
  bool weights_extraction_only = false;
  bool shape_bounding = false;
  std::string output_path, weights_path;
  int32_t output_descriptor = -1, weights_descriptor = -1;
  int32_t output_mode = 0600, weights_mode = 0600;
  bool fsync_barrier = true;
  bool preallocate_output_file = true;
  int32_t optimization_preference = 0;           // 0: fast execution, 1: small graph
  VELTTargetSystem target = VELTTargetSystemLocal;
  std::unordered_map<std::string, UserData> user_data;
  int32_t deduplication_mode = 1;
  StateMode state_mode = StateMode::enabled;
  // for each function, a map from the name of an output to that of the input whose memory it shares
  std::map<std::string, std::map<std::string, std::string>> shared_io;
  int32_t workspace_planning_mode = 2;
  int32_t downconvert_mode = 0, upconvert_mode = 0;
  bool compile_signposts = false;

  bool wants_small_graph() const { return optimization_preference == 1; }
  bool has_output_file() const { return !output_path.empty() || output_descriptor != -1; }
  bool has_weights_file() const { return !weights_path.empty() || weights_descriptor != -1; }
  bool separates_weights() const { return weights_extraction_only || has_weights_file(); }
};

}  // namespace velt
