// Parameters of gathers and scatters, as structs that are stored in serialized graphs.
#pragma once

#include "graph/ir/kernel_info.h"

namespace velt {

enum : uint32_t { KERNEL_GATHER = 0x1000, KERNEL_SCATTER, KERNEL_MISC_LIST_LENGTH = 0x1507 };

// What an index of a gather or scatter selects:
//
// - `slices`: all elements at one position of an axis
// - `elements`: a single element, at one position of an axis
// - `tuples`: all elements at a position in several dimensions. The indices for these dimensions form a tuple.
//
// Saved graphs contain these values and those of `index_check`, so they must not change. `encode_gather_kind` only
// supports three forms.
enum class index_form : uint8_t { slices, elements, tuples };
// Whether the model wants indices to be checked:
//
// - `on`: an index that is out of range is an error.
// - `off`: the model guarantees that no index is out of range.
// - `unspecified`: the model states neither.
enum class index_check : uint8_t { unspecified, on, off };

// Parameters of a gather. `list_form` is 1 if the input is a list. Only in this case, the indices can be constants that
// follow the parameters (see `has_inline_indices`). `scalar_indices` is 1 if there is a single index that isn't in a
// vector.
struct velt_graph_gather_params {
  uint32_t kind;                                 // see `encode_gather_kind`
  int32_t axis;
  uint8_t list_form, index_from_input, scalar_indices, single_thread;
  int32_t batch_dims;                            // for lists: number of constant indices that follow the parameters

  index_form form() const { return static_cast<index_form>((kind - 1) % 3); }
  uint32_t index_policy_code() const { return (kind - 1) / 3; }
  int32_t batch_rank() const { return list_form == 1 ? 0 : batch_dims; }
  bool has_inline_indices() const { return list_form == 1 && index_from_input != 1; }
  uint32_t inline_index_count() const { return static_cast<uint32_t>(batch_dims); }
  const int32_t* inline_indices() const { return reinterpret_cast<const int32_t*>(this + 1); }
};
static_assert(sizeof(velt_graph_gather_params) == 16);
bool is_valid_operation(const velt_graph_gather_params& params, const Operands& operands);

// Combines the kind of a gather and its check of indices to the value of the field `kind`, which is from 1 to 9.
constexpr uint32_t encode_gather_kind(index_form form, index_check check) {
  return 1 + static_cast<uint32_t>(form) + 3 * static_cast<uint32_t>(check);
}

// The field `kind_and_mode` of a scatter consists of a `VELTScatterMode` in the lowest bits, an `index_check`, and a
// bit for the `index_form`: bit 24 for slices, 25 for elements and 26 for tuples.
inline constexpr uint32_t scatter_check_shift = 20, scatter_form_shift = 24;

struct velt_graph_scatter_params {
  int32_t axis;
  uint32_t kind_and_mode;                        // see `encode_scatter_kind`
  uint8_t list_form, is_list_write, index_from_input, scalar_indices;
  uint32_t count;                                // number of constant indices that follow the parameters

  uint32_t form_bits() const { return kind_and_mode >> scatter_form_shift; }
  index_form form() const { return static_cast<index_form>(form_bits() >> 1); }
  uint32_t index_policy_code() const { return kind_and_mode >> scatter_check_shift & 0xf; }
  uint32_t mode() const { return kind_and_mode & ((1u << scatter_check_shift) - 1); }
  bool has_inline_indices() const { return list_form == 1 && index_from_input != 1; }
  uint32_t inline_index_count() const { return count; }
  const int32_t* inline_indices() const { return reinterpret_cast<const int32_t*>(this + 1); }
};
static_assert(sizeof(velt_graph_scatter_params) == 16);
bool is_valid_operation(const velt_graph_scatter_params& params, const Operands& operands);

// Combines the kind of a scatter, its check of indices and its mode to the value of the field `kind_and_mode`.
constexpr uint32_t encode_scatter_kind(index_form form, index_check check, uint32_t mode) {
  const uint32_t form_bit = 1u << static_cast<uint32_t>(form);
  return form_bit << scatter_form_shift | static_cast<uint32_t>(check) << scatter_check_shift | mode;
}

}  // namespace velt
