// Tensors that grow: a border round them, or repetitions of the whole.
#pragma once

#include "foundation/view.h"

#include <cstdint>
#include <span>

namespace velt {

// What a border holds, for a row a b c with two elements on either side: constants; c b a b c b a;
// b a a b c c b; a a a b c c c.
enum border_kind : uint32_t { pad_constant = 0, pad_reflect = 1, pad_symmetric = 2, pad_replicate = 100 };

struct pad_amount {
  uint64_t before = 0, after = 0;
  friend bool operator==(const pad_amount&, const pad_amount&) = default;
};

// Whether a dimension of `size` elements has what a border of so many elements takes from it.
constexpr bool can_pad(uint32_t mode, uint64_t size, const pad_amount& amount) {
  const uint64_t larger = amount.before > amount.after ? amount.before : amount.after;
  return mode == pad_constant || larger == 0 || larger < size || (larger == size && mode != pad_reflect);
}

// Writes `from` with a border of amounts[k] round dimension k; constants are copies of the element of the output's type
// that `value` points to. Answers 0; -1, with nothing written, when the sizes don't fit or the mode can't fill the
// border, and for types that can't be converted.
int pad_tensor(const view& to, const view& from, std::span<const pad_amount> amounts, uint32_t mode, const void* value,
               bool single_thread = true);

// The way back for gradients: adds every element of the border, which pad_tensor has copied from inside, to the one
// that it comes from. Then the inner part has the gradient. Answers 0; -1 for types without sums.
int fold_border(const view& whole, std::span<const pad_amount> amounts, uint32_t mode);

// Writes `from` reps[k] times along dimension k. Answers 0; -1, with nothing written, when the
// sizes don't fit.
int tile_tensor(const view& to, const view& from, std::span<const int64_t> reps, bool single_thread = true);

}  // namespace velt
