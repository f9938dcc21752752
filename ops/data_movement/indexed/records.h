// Records of gathers and scatters.
#pragma once

#include "graph/ir/kernel_row.h"

namespace velt {

enum : uint32_t { KERNEL_GATHER = 0x1000, KERNEL_SCATTER, KERNEL_MISC_LIST_LENGTH = 0x1507 };

// What an index selects:
//
// - `slices`: all elements at one position of an axis
// - `elements`: a single element, at one position of an axis
// - `tuples`: all elements at a position in several dimensions, which a tuple of indices gives
enum class index_form : uint8_t { slices, elements, tuples };
// What the model states about indices that are out of range. `on`: they are errors. `off`: there are none.
// `unspecified`: nothing.
enum class index_check : uint8_t { unspecified, on, off };

// For lists, `list_form` is 1. Constant indices may then follow the record. With `scalar_indices`, there is a single
// index.
struct velt_graph_gather_params {
  uint32_t kind;                                 // 1 + form + 3 * check
  int32_t axis;
  uint8_t list_form, index_from_input, scalar_indices, single_thread;
  int32_t batch_dims;                            // for lists: the number of indices after the record

  index_form form() const { return static_cast<index_form>((kind - 1) % 3); }
  uint32_t rule_code() const { return (kind - 1) / 3; }
  int32_t batch_rank() const { return list_form == 1 ? 0 : batch_dims; }
  bool has_inline_indices() const { return list_form == 1 && index_from_input != 1; }
  uint32_t inline_index_count() const { return static_cast<uint32_t>(batch_dims); }
  const int32_t* inline_indices() const { return reinterpret_cast<const int32_t*>(this + 1); }
};
static_assert(sizeof(velt_graph_gather_params) == 16);
bool is_valid_operation(const velt_graph_gather_params& params, const Operands& operands);

struct velt_graph_scatter_params {
  int32_t axis;
  uint32_t kind_and_mode;                        // 1 << (24 + form) | check << 20 | VELTScatterMode
  uint8_t list_form, is_list_write, index_from_input, scalar_indices;
  uint32_t count;                                // number of indices after the record

  index_form form() const { return static_cast<index_form>(kind_and_mode >> 25 & 3); }
  uint32_t rule_code() const { return kind_and_mode >> 20 & 0xf; }
  uint32_t mode() const { return kind_and_mode & 0xfffff; }
  bool has_inline_indices() const { return list_form == 1 && index_from_input != 1; }
  uint32_t inline_index_count() const { return count; }
  const int32_t* inline_indices() const { return reinterpret_cast<const int32_t*>(this + 1); }
};
static_assert(sizeof(velt_graph_scatter_params) == 16);
bool is_valid_operation(const velt_graph_scatter_params& params, const Operands& operands);

// Returns the value of the field `kind_and_mode`.
constexpr uint32_t encode_scatter_kind(index_form form, index_check check, uint32_t mode) {
  return 1u << (24 + static_cast<uint32_t>(form)) | static_cast<uint32_t>(check) << 20 | mode;
}

}  // namespace velt
