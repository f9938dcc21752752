// Functions that pad tensors with a border, or tile them.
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
enum border_kind : uint32_t { pad_constant = 0, pad_reflect = 1, pad_symmetric = 2, pad_replicate = 100 };

struct pad_amount {
  uint64_t before = 0, after = 0;
  friend bool operator==(const pad_amount&, const pad_amount&) = default;
};

// Whether a dimension of `size` elements is long enough for a border of this size. Only mirrored borders need a minimum
// length.
constexpr bool can_pad(uint32_t mode, uint64_t size, const pad_amount& amount) {
  const uint64_t max_amount = amount.before > amount.after ? amount.before : amount.after;
  return mode == pad_constant || max_amount == 0 || max_amount < size || (max_amount == size && mode != pad_reflect);
}

// Copies `in` to `out` and adds a border of amounts[k] elements before and after dimension k. `value` points to the
// constant of `pad_constant`, which has the output's type. Returns 0. Returns -1 and writes nothing if the sizes don't
// match, if a dimension is too short for the mode, or if the types can't be converted.
int pad_tensor(const view& out, const view& in, std::span<const pad_amount> amounts, uint32_t mode, const void* value,
               bool single_thread = true);

// Computes the gradient of `pad_tensor` in place. Adds the gradient of each border element to the gradient of the
// element that it was copied from. Then the part of `gradient` inside the border is the gradient of the input. Returns
// 0, or -1 if the type can't be accumulated.
int accumulate_border_gradient(const view& gradient, std::span<const pad_amount> amounts, uint32_t mode);

// Repeats `in` reps[k] times along dimension k. Returns 0, or returns -1 and writes nothing if the sizes don't match.
int tile_tensor(const view& out, const view& in, std::span<const int64_t> reps, bool single_thread = true);

}  // namespace velt
