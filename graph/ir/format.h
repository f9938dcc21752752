// The format of serialized graphs: position-independent records in little-endian byte order. This header alone defines
// the format, for the code that writes, verifies, executes and prints graphs.
//
// The header contains the offset of each section. A section ends where the next one begins. The sections are in this
// order: header, attributes, subgraphs, functions, function attributes, function names, argument names, operations,
// operand lists, layout flags, tensors, shape hints, shape area, parameters, constants, user data, debug information.
#pragma once

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/striped_storage.h"

#include <cstddef>
#include <cstdint>

namespace velt::IR {

inline constexpr uint32_t magic = 0xd7dba027;       // an incomplete graph has the bitwise complement of this number
inline constexpr uint32_t version = 0x00050000;     // major version in the upper 16 bits
// version of the compiler that has written the graph
inline constexpr char package_version[] = "Ostravik-1497.120.5.701.1~3";
// Stands for a missing offset, a missing data section, or an unknown size.
inline constexpr uint64_t none = ~uint64_t{0};
// Written for dynamic sizes and strides. Readers treat any negative value as dynamic.
inline constexpr int64_t dynamic_size = INT64_MIN;
inline constexpr uint64_t data_alignment = 16384;
inline constexpr uint32_t max_view_depth = 64;       // maximum length of a chain of views that the compiler creates

struct SerializedHeader {
  uint32_t magic, ir_version;
  uint64_t total_file_size;
  uint64_t user_data_offset, subgraph_offset, function_offset, function_attribute_offset;
  uint64_t function_name_offset, argument_name_offset, operation_offset, operand_offset;
  uint64_t tensor_offset, shape_hint_offset, shape_area_offset, operation_param_section_offset;
  uint64_t layout_info_table_offset, data_section_offset, debug_info_offset;
  uint64_t user_data_count, subgraph_count, function_count, shape_hint_count, operation_count, tensor_count;
  uint64_t shape_workspace_size, attribute_count;

  constexpr bool has_constants() const { return data_section_offset != none; }  // false if the weights are separate
  constexpr bool has_debug_info() const { return debug_info_offset != 0; }
};
static_assert(sizeof(SerializedHeader) == 200);

struct SerializedSubgraph {
  // Index of the first and of the last operation. An empty subgraph has last = first - 1, so use `operations()`
  // instead.
  uint64_t first_operation, last_operation;
  int32_t parent;                             // index of the enclosing subgraph; -1 for the top subgraph of a function
  uint32_t last_nested;  // index of the last subgraph that is nested in this one; its own index if none is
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
  uint32_t top_subgraph, index;  // `index` is the position of this record in the table of functions
  uint64_t output_count, input_count;
  uint64_t workspace_size;                    // in bytes; `none` if it depends on dynamic shapes
  uint64_t persistent_size, scratch_size;
  uint64_t first_tensor, tensor_end;
  uint64_t argument_name_offset;              // offset in the section of argument names
  uint64_t dynamic_size_flags;
  uint32_t attribute_count, padding;
  uint64_t attribute_offset;                  // offset in the section of function attributes

  static constexpr uint64_t dynamic_flag = 1, unbounded_flag = 2;      // bits of `dynamic_size_flags`
  constexpr bool has_dynamic_sizes() const { return dynamic_size_flags & dynamic_flag; }
  constexpr bool has_unbounded_sizes() const { return dynamic_size_flags & unbounded_flag; }
};
static_assert(sizeof(SerializedFunction) == 96);

struct SerializedOperationV3 {
  uint32_t kernel_id;
  uint8_t shape_pass, padding[3];  // 1 if shape deduction executes the operation
  uint64_t param_offset, param_size;          // offset and size in the section of parameters
  uint32_t output_count, input_count;
  // Offset in the section of operand lists, which has the 8-byte ids of the outputs, then those of the inputs.
  uint64_t operand_offset;
  // Offset in the section of layout flags, which has an `OperandUse` for each operand.
  uint64_t layout_offset;
  uint64_t scratch_size;
  uint64_t persistent_offset;                 // `none` if the operation has no persistent memory
};
static_assert(sizeof(SerializedOperationV3) == 64);

// When the memory of an operand is in use: during the operation, after the operation, or both. An output can reuse the
// memory of an input if these times don't overlap.
enum OperandUse : uint8_t {
  // an input whose memory may be overwritten by an output
  in_use_during_operation = 1,
  in_use_after_operation = 2,  // an output that may overwrite the memory of an input
  in_use_throughout = 3,
  // `in_use_during_operation` if the operand has as many bytes as operand 0, else `in_use_throughout`.
  in_use_by_size = 7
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

// Identifies a tensor. The upper 4 bits contain the kind of storage, and the lower 60 bits the index of the tensor.
struct TensorId {
  static constexpr uint32_t index_bits = 60;
  uint64_t word;
  constexpr Storage storage() const { return static_cast<Storage>(word >> index_bits); }
  constexpr uint64_t index() const { return word & ((uint64_t{1} << index_bits) - 1); }
  static constexpr TensorId make(Storage kind, uint64_t index) { return {uint64_t(kind) << index_bits | index}; }
  friend constexpr bool operator==(TensorId, TensorId) = default;
};

// The memory layout of a tensor.
// - `plain`: contiguous. The shape block contains no strides.
// - `..._dynamic`: some strides follow from sizes that are only known at run time.
// - `interleaved...`: groups of elements along a dimension are contiguous.
// - `striped...`: see foundation/striped_storage.h.
// - `mutable_version`: a modified version of a state, in the memory of the first version.
//
// The order matters, because layouts are compared with `<` and `>`. Tensors with a layout up to `strided` are
// contiguous or have static strides. Most kernels don't support the layouts from `interleaved` on.
enum class Layout : uint32_t {
  plain, strided, strided_dynamic, mutable_version, interleaved, interleaved_dynamic, striped, striped_interleaved
};

struct SerializedTensor {
  TensorId id;
  // Id of the target of a view, or of the first version of a modified state; for other tensors, their alignment.
  uint64_t target_or_alignment;
  uint32_t subgraph;            // `no_subgraph` if the tensor belongs to none
  uint32_t rank;
  uint8_t sd_available, padding[3];   // 1 if the elements are known to shape deduction
  Layout layout;
  uint64_t shape_offset;        // offset in the shape area
  uint64_t data_offset;         // offset in the constants, in the target of a view, or in the workspace

  static constexpr uint32_t no_subgraph = ~0u;
  constexpr TensorId target() const { return {target_or_alignment}; }
};
static_assert(sizeof(SerializedTensor) == 48);

enum class ShapeHint : uint32_t { default_shape = 1, range = 2 };
struct SerializedShapeHint {
  ShapeHint kind;
  uint32_t padding;
  TensorId tensor;
  uint64_t values_offset;       // offset in the shape area
};
static_assert(sizeof(SerializedShapeHint) == 24);

struct SerializedUserData { uint64_t key_size, value_size, key_offset, value_offset; };
static_assert(sizeof(SerializedUserData) == 32);

// The beginning of the debug information: the offset in the graph of each of its sections.
struct SerializedDebugInfo {
  uint64_t operations_offset;           // for each operation, the offsets of its description and its name in `strings`
  uint64_t tensor_names_offset;         // for each tensor, the offset of its name in `strings`
  uint64_t strings_offset;              // all texts, each terminated by NUL
};
static_assert(sizeof(SerializedDebugInfo) == 24);

// The layout of a tensor's block in the shape area, the section of the graph that contains all shapes: byte offset of
// each field, and size of the block. An offset is 0 if the block doesn't contain the field. The first word of a block
// is the data type. For a modified version of a state, the block contains only the version number.
struct ShapeBlockOffsets {
  uint64_t stripe = 0, interleave = 0, sizes = 0, strides = 0, interleave_factors = 0, size = 0;
};
// Returns where the fields of a tensor's shape block are, the record with its data type and its shape. Each field is an
// array of 8-byte words, except that interleave factors have 2 bytes each. An offset is 0 if the layout doesn't have
// the field. For example, the block of a strided tensor with rank 2 has 40 bytes: the data type, two sizes and two
// strides.
constexpr ShapeBlockOffsets shape_block_offsets(Layout layout, uint64_t rank) {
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
