// Parameter records of the operations that move by index.
#pragma once

#include "graph/ir/kernel_row.h"

namespace velt {

enum : uint32_t { KERNEL_GATHER = 0x1000, KERNEL_SCATTER, KERNEL_MISC_LIST_LENGTH = 0x1507 };

// What an index names: all that lies at a position of an axis, one element there, or, as a tuple, all that lies at a
// position of several dimensions.
enum class index_form : uint8_t { slices, elements, tuples };
// What the model says of indices outside the tensor: nothing, that they are mistakes, or that they don't occur.
enum class index_check : uint8_t { unspecified, on, off };

// In the list form, indices may stand behind the record. They are a vector, or a single one.
struct velt_graph_gather_params {
  uint32_t kind;                                 // 1 + form + 3 * check
  int32_t axis;
  uint8_t list_form, index_from_input, scalar_indices, single_thread;
  int32_t batch_dims;                            // in the list form: how many indices follow

  index_form form() const { return static_cast<index_form>((kind - 1) % 3); }
  uint32_t rule() const { return (kind - 1) / 3; }
  int32_t shared_dimensions() const { return list_form == 1 ? 0 : batch_dims; }
  bool has_inline_indices() const { return list_form == 1 && index_from_input != 1; }
  uint32_t inline_count() const { return static_cast<uint32_t>(batch_dims); }
  const int32_t* inline_indices() const { return reinterpret_cast<const int32_t*>(this + 1); }
};
static_assert(sizeof(velt_graph_gather_params) == 16);
bool verify(const velt_graph_gather_params& record, const Operands& operands);

struct velt_graph_scatter_params {
  int32_t axis;
  uint32_t kind_and_mode;                        // bit 24 + form, the check from bit 20 on, a VELTScatterMode
  uint8_t list_form, is_list_write, index_from_input, scalar_indices;
  uint32_t count;                                // of the indices that follow

  index_form form() const { return static_cast<index_form>(kind_and_mode >> 25 & 3); }
  uint32_t rule() const { return kind_and_mode >> 20 & 0xf; }
  uint32_t mode() const { return kind_and_mode & 0xfffff; }
  bool has_inline_indices() const { return list_form == 1 && index_from_input != 1; }
  uint32_t inline_count() const { return count; }
  const int32_t* inline_indices() const { return reinterpret_cast<const int32_t*>(this + 1); }
};
static_assert(sizeof(velt_graph_scatter_params) == 16);
bool verify(const velt_graph_scatter_params& record, const Operands& operands);

// The word of a record that says all three.
constexpr uint32_t scatter_kind(index_form form, index_check check, uint32_t mode) {
  return 1u << (24 + static_cast<uint32_t>(form)) | static_cast<uint32_t>(check) << 20 | mode;
}

}  // namespace velt
