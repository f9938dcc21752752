// The serialized graph: one position-independent image of little-endian records. This header is its only
// description; the writer, `verify_image`, the accessors, the queries and the dumps all use it.
//
// The sections follow each other in the order of the header's offsets, each ending where the next begins:
// header, attributes, subgraphs, functions, function attributes, function names, argument names, operations,
// operand lists, operand layout bytes, tensors, shape hints, shape area, parameters, data, user data, debug info.
#pragma once

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/striped_storage.h"

#include <cstddef>
#include <cstdint>

namespace velt::IR {

inline constexpr uint32_t magic = 0xd7dba027;       // its complement stands there until the image is complete
inline constexpr uint32_t version = 0x00050000;     // major in the upper half
inline constexpr char package_version[] = "Ostravik-1497.120.5.701.1~3";   // every graph tells who compiled it
inline constexpr uint64_t none = ~uint64_t{0};      // no offset, no data section, not yet known
inline constexpr int64_t dynamic_size = INT64_MIN;  // readers take any negative size or stride for unknown
inline constexpr uint64_t data_alignment = 16384;
inline constexpr uint32_t max_view_depth = 64;       // the compiler puts no more of them one into the other

struct SerializedHeader {
  uint32_t magic, ir_version;
  uint64_t total_file_size;
  uint64_t user_data_offset, subgraph_offset, function_offset, function_attribute_offset;
  uint64_t function_name_offset, argument_name_offset, operation_offset, operand_offset;
  uint64_t tensor_offset, shape_hint_offset, shape_area_offset, operation_param_section_offset;
  uint64_t layout_info_table_offset, data_section_offset, debug_info_offset;
  uint64_t user_data_count, subgraph_count, function_count, shape_hint_count, operation_count, tensor_count;
  uint64_t shape_workspace_size, attribute_count;
};
static_assert(sizeof(SerializedHeader) == 200);

struct SerializedSubgraph {
  uint64_t first_operation, last_operation;   // inclusive; last = first - 1 when empty: read `operations()`
  int32_t parent;                             // -1: a function's top subgraph
  uint32_t last_nested;                       // the last subgraph nested in this one, or itself
  uint64_t workspace_tensor_count;
  uint8_t is_control_flow_body, has_shape_pass, padding[2];
  uint32_t function;

  struct span { uint64_t begin, end; };
  constexpr span operations() const { return {first_operation, last_operation + 1}; }
};
static_assert(sizeof(SerializedSubgraph) == 40);

enum class FunctionAttribute : uint32_t {
  arm64, vxa1, vxa2, vxa3, task_runner_p_clusters, task_runner_p_cores, streaming, shape_bounding,
  experimental_inout_support = 9999
};

struct SerializedFunction {
  uint32_t top_subgraph, index;
  uint64_t output_count, input_count;
  uint64_t workspace_size;                    // `none` when it depends on dynamic shapes
  uint64_t persistent_size, scratch_size;
  uint64_t first_tensor, tensor_end;
  uint64_t argument_name_offset;              // inside the argument-name section
  uint64_t dynamic_size_flags;
  uint32_t attribute_count, padding;
  uint64_t attribute_offset;                  // inside the function-attribute section

  constexpr bool has_dynamic_sizes() const { return dynamic_size_flags & 1; }
  constexpr bool has_unbounded_sizes() const { return dynamic_size_flags & 2; }
};
static_assert(sizeof(SerializedFunction) == 96);

struct SerializedOperationV3 {
  uint32_t kernel_id;
  uint8_t shape_pass, padding[3];
  uint64_t param_offset, param_size;          // inside the parameter section
  uint32_t output_count, input_count;
  uint64_t operand_offset;                    // inside the operand section: outputs first, 8 bytes each
  uint64_t layout_offset;                     // inside the layout table: a byte per operand
  uint64_t scratch_size;
  uint64_t persistent_offset;                 // `none` when the operation keeps nothing
};
static_assert(sizeof(SerializedOperationV3) == 64);

// When an operand is in use around its operation. The planner shares memory by these bits.
enum OperandUse : uint8_t {
  in_use_during = 1,     // an input whose memory the output may take
  in_use_after = 2,      // an output that may take the memory of an input
  in_use_throughout = 3,
  in_use_by_size = 7     // `in_use_during` when the operand is as large as the first one, else throughout
};

enum class Storage : uint8_t {
  no_data,
  user_output,
  user_input,
  constant,
  workspace,
  view,
  user_in_out,
  shape_workspace
};

// Names a tensor everywhere: storage kind in the upper 4 bits, record index below.
struct TensorId {
  uint64_t word;
  constexpr Storage storage() const { return static_cast<Storage>(word >> 60); }
  constexpr uint64_t index() const { return word & ~(uint64_t{15} << 60); }
  static constexpr TensorId make(Storage kind, uint64_t index) { return {uint64_t(kind) << 60 | index}; }
  friend constexpr bool operator==(TensorId, TensorId) = default;
};

enum class Layout : uint32_t {
  plain, strided, strided_dynamic, mutable_version, interleaved, interleaved_dynamic, striped, striped_interleaved
};

struct SerializedTensor {
  TensorId id;
  uint64_t target_or_alignment;  // view: the target's id; mutable version: the base's id; else an alignment
  uint32_t subgraph;            // ~0: none
  uint32_t rank;
  uint8_t sd_available, padding[3];   // 1: shape deduction knows the values
  Layout layout;
  uint64_t shape_offset;        // inside the shape area
  uint64_t data_offset;         // inside the data section, the target, or the workspace

  constexpr TensorId target() const { return {target_or_alignment}; }
};
static_assert(sizeof(SerializedTensor) == 48);

enum class ShapeHint : uint32_t { default_shape = 1, range = 2 };
struct SerializedShapeHint {
  ShapeHint kind;
  uint32_t padding;
  TensorId tensor;
  uint64_t values_offset;       // inside the shape area
};
static_assert(sizeof(SerializedShapeHint) == 24);

struct SerializedUserData { uint64_t key_size, value_size, key_offset, value_offset; };
static_assert(sizeof(SerializedUserData) == 32);

// Where a tensor's description lies inside its block of the shape area. Every block but that of a mutable
// version begins with the data type; absent parts are 0.
struct ShapeBlockOffsets {
  uint64_t stripe = 0, interleave = 0, sizes = 0, strides = 0, interleave_factors = 0, size = 0;
};
constexpr ShapeBlockOffsets block_of(Layout layout, uint64_t rank) {
  switch (layout) {
    case Layout::plain: return {.sizes = 8, .size = 8 + 8 * rank};
    case Layout::strided:
    case Layout::strided_dynamic: return {.sizes = 8, .strides = 8 + 8 * rank, .size = 8 + 16 * rank};
    case Layout::mutable_version: return {.size = 8};
    case Layout::interleaved:
    case Layout::interleaved_dynamic:
      return {.sizes = 8, .strides = 8 + 8 * rank, .interleave_factors = 8 + 16 * rank,
              .size = 8 + 16 * rank + align_up(2 * rank, uint64_t{8})};
    case Layout::striped: return {.stripe = 8, .sizes = 16, .size = 16 + 8 * rank};
    case Layout::striped_interleaved: return {.stripe = 8, .interleave = 16, .sizes = 24, .size = 24 + 8 * rank};
  }
  return {};
}

}  // namespace velt::IR
