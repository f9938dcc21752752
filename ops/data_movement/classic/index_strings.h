// Index strings, which name the dimensions of tensors as in einsum: one character for each dimension. '*' as the first
// or last character represents all other dimensions.
#pragma once

#include "foundation/message.h"
#include "foundation/small_vector.h"
#include "foundation/view.h"

#include <algorithm>
#include <string_view>

namespace velt {

// A list with an entry for each dimension of a tensor, and possibly an entry for the batch.
template <class T> using dimension_list = small_vector<T, max_rank + 1>;

// A tensor with its index string. axis_symbols[k] is the character for dimension k in this string.
struct einsum_operand {
  std::string_view index_string;                   // null-terminated, since messages print it
  view tensor;
  unsigned char axis_symbols[max_rank] = {};

  bool has_leading_wildcard() const { return !index_string.empty() && index_string.front() == '*'; }
  bool has_trailing_wildcard() const { return !index_string.empty() && index_string.back() == '*'; }
  bool has_wildcard() const { return has_leading_wildcard() || has_trailing_wildcard(); }
  // Returns the first dimension whose index is `symbol`, or the tensor's rank if there is none.
  size_t find_axis(unsigned char symbol) const {
    return static_cast<size_t>(std::find(axis_symbols, axis_symbols + tensor.rank, symbol) - axis_symbols);
  }
  // Returns how many dimensions the wildcard '*' of the index string represents. The result may be one too large.
  size_t max_wildcard_axes() const { return tensor.rank + 1 - std::min(index_string.size(), tensor.rank + 1); }
};

inline bool check_wildcard_position(const char* name, std::string_view indices) {
  const size_t position = indices.substr(0, indices.empty() ? 0 : indices.size() - 1).find('*', 1);
  return position == indices.npos ||
         log_error("VELT Tensor Contraction: Wildcard index '*' can only appear as first or last index of \"%s_%s\"",
                  name, indices.data());
}

// Checks that an index string has as many characters as the tensor has dimensions. Otherwise logs an error with
// `format`, which receives both numbers and `name`. If `may_be_scalar`, the index string of a tensor with a single
// element may be empty.
inline bool check_index_count(const char* name, const einsum_operand& operand,
                              message_format<size_t, size_t, const char*> format, bool may_be_scalar = true) {
  const size_t index_count = operand.index_string.size(), rank = operand.tensor.rank;
  const bool is_scalar = may_be_scalar && index_count == 0 && rank == 1 && operand.tensor.size[0] == 1;
  return index_count == rank || (operand.has_wildcard() && index_count - 1 <= rank) || is_scalar ||
         log_error(format, index_count, rank, name);
}

// Sets the symbol of each dimension. Dimensions with a character in the index string get this character. Dimensions
// that the wildcard represents get numbers up to `max_wildcard_axes`, which is the maximum of all operands. If an
// operand has fewer of them than another one, those next to the dimensions with a character correspond.
inline void assign_axis_symbols(einsum_operand& operand, size_t max_wildcard_axes) {
  const size_t rank = std::min(operand.tensor.rank, max_rank),
               named_axis_count = operand.index_string.size() - operand.has_wildcard();
  const size_t wildcard_axes = rank - named_axis_count,
               first_named_axis = operand.has_leading_wildcard() ? wildcard_axes : 0;
  for (size_t k = 0; k < rank; ++k) {
    const bool is_named_axis = k >= first_named_axis && k - first_named_axis < named_axis_count;
    const size_t wildcard_index =
        operand.has_leading_wildcard() ? max_wildcard_axes - wildcard_axes + k + 1 : k - named_axis_count + 1;
    operand.axis_symbols[k] = static_cast<unsigned char>(
        is_named_axis ? operand.index_string[k - first_named_axis + operand.has_leading_wildcard()] : wildcard_index);
  }
}

}  // namespace velt
