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
  std::string_view index_string = {};              // null-terminated, since messages print it
  view tensor = {};
  unsigned char axis_symbols[max_rank] = {};

  bool has_leading_wildcard() const { return !index_string.empty() && index_string.front() == '*'; }
  bool has_trailing_wildcard() const { return !index_string.empty() && index_string.back() == '*'; }
  bool has_wildcard() const { return has_leading_wildcard() || has_trailing_wildcard(); }
  // Returns the first dimension whose index is `symbol`, or the tensor's rank if there is none.
  size_t find_axis(unsigned char symbol) const {
    return static_cast<size_t>(std::find(axis_symbols, axis_symbols + tensor.rank, symbol) - axis_symbols);
  }
  // Returns how many dimensions have a character of their own in the index string.
  size_t named_axis_count() const { return has_wildcard() ? index_string.size() - 1 : index_string.size(); }
  // Returns how many dimensions the wildcard '*' represents. The index string must have passed `check_index_count`.
  size_t wildcard_axis_count() const { return has_wildcard() ? tensor.rank - named_axis_count() : 0; }
};

// Logs an error and returns false if there is a wildcard between the first and the last index.
inline bool check_wildcard_position(const char* name, std::string_view indices) {
  if (indices.size() <= 2) return true;
  const std::string_view inner_indices = indices.substr(1, indices.size() - 2);
  if (inner_indices.find('*') == inner_indices.npos) return true;
  return log_error("VELT Tensor Contraction: Wildcard index '*' can only appear as first or last index of \"%s_%s\"",
                   name, indices.data());
}

// Checks that an index string has as many characters as the tensor has dimensions. Otherwise logs an error with
// `format`, which receives both numbers and `name`. If `may_be_scalar`, the index string of a tensor with a single
// element may be empty.
inline bool check_index_count(const char* name, const einsum_operand& operand,
                              message_format<size_t, size_t, const char*> format, bool may_be_scalar = true) {
  const size_t index_count = operand.index_string.size();
  const size_t rank = operand.tensor.rank;
  if (index_count == rank) return true;
  if (operand.has_wildcard() && operand.named_axis_count() <= rank) return true;
  const bool has_single_element = rank == 1 && operand.tensor.size[0] == 1;
  if (may_be_scalar && index_count == 0 && has_single_element) return true;
  return log_error(format, index_count, rank, name);
}

// Sets the symbol of each dimension. Dimensions with a character in the index string get this character. Dimensions
// that the wildcard represents get numbers up to `max_wildcard_axes`, which is the maximum of all operands. If an
// operand has fewer of them than another one, those next to the dimensions with a character correspond. For example,
// with max_wildcard_axes = 3, a tensor of rank 4 has these symbols:
//
//   "*ij":  2 3 i j
//   "ij*":  i j 1 2
inline void assign_axis_symbols(einsum_operand& operand, size_t max_wildcard_axes) {
  const std::string_view indices = operand.index_string;
  const size_t rank = std::min(operand.tensor.rank, max_rank);
  const size_t wildcard_axis_count = operand.wildcard_axis_count();
  if (operand.has_leading_wildcard()) {
    const size_t first_number = max_wildcard_axes - wildcard_axis_count + 1;
    for (size_t k = 0; k < rank; ++k) {
      const bool is_named_axis = k >= wildcard_axis_count;
      operand.axis_symbols[k] =
          static_cast<unsigned char>(is_named_axis ? indices[k - wildcard_axis_count + 1] : first_number + k);
    }
  } else {
    const size_t named_axis_count = operand.named_axis_count();
    for (size_t k = 0; k < rank; ++k) {
      const bool is_named_axis = k < named_axis_count;
      operand.axis_symbols[k] = static_cast<unsigned char>(is_named_axis ? indices[k] : k - named_axis_count + 1);
    }
  }
}

}  // namespace velt
