// Functions that pad tensors with a border, or repeat them along their dimensions.
#pragma once

#include "foundation/view.h"

#include <cstdint>
#include <span>

namespace velt {

// The contents of a border. A row a b c with two border elements on each side and the constant x becomes:
//
//   constant:  x x a b c x x
//   reflect:   c b a b c b a
//   symmetric: b a a b c c b
//   replicate: a a a b c c c
//
// Saved graphs contain these values, so they must not change. The first three are also those of `VELTPaddingMode`.
enum border_kind : uint32_t { pad_constant = 0, pad_reflect = 1, pad_symmetric = 2, pad_replicate = 100 };

struct pad_amount {
  uint64_t before = 0, after = 0;
  friend bool operator==(const pad_amount&, const pad_amount&) = default;
};

// Whether a dimension of `size` elements is long enough for a border of this size. Constant borders have no minimum.
// For `pad_reflect`, the dimension must be longer than the border on each side. For `pad_symmetric` and
// `pad_replicate`, it must be at least as long.
constexpr bool can_pad(uint32_t mode, uint64_t size, const pad_amount& amount) {
  const uint64_t max_amount = amount.before > amount.after ? amount.before : amount.after;
  return mode == pad_constant || max_amount == 0 || max_amount < size || (max_amount == size && mode != pad_reflect);
}

// Returns a view of the elements of a padded tensor that are inside its border. amounts[k] is the size of the border in
// dimension k.
view remove_border(const view& tensor, std::span<const pad_amount> amounts);

// Pads `in` with a border of amounts[k] elements before and after dimension k, and writes the result to `out`. `value`
// points to the constant for `pad_constant`, which has the output's type. Returns 0 on success. Returns -1 and writes
// nothing if the sizes don't match, if a dimension is too short for the mode, or if the types can't be converted.
int pad_tensor(const view& out, const view& in, std::span<const pad_amount> amounts, uint32_t mode, const void* value,
               bool single_thread = true);

// Computes the gradient of a padding's input. On entry, `gradient` is the gradient of the padded tensor. The function
// adds the gradient of each border element to that of the element that the border element was copied from. After that,
// the part of `gradient` inside the border is the gradient of the input. Returns 0 on success, and -1 if gradients of
// this type can't be added.
int accumulate_border_gradient(const view& gradient, std::span<const pad_amount> amounts, uint32_t mode);

// Repeats `in` reps[k] times along dimension k. Returns 0 on success. Returns -1 and writes nothing if the sizes don't
// match.
int tile_tensor(const view& out, const view& in, std::span<const int64_t> reps, bool single_thread = true);

}  // namespace velt
