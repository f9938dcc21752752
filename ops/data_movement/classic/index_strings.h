// Index strings name the dimensions of a tensor, one character for each; a '*' at either end stands for all others.
#pragma once

#include "foundation/message.h"
#include "foundation/small_vector.h"
#include "foundation/view.h"

#include <algorithm>
#include <string_view>

namespace velt {

// Something for each dimension of a tensor, and for its batch.
template <class T> using dimension_list = small_vector<T, max_rank + 1>;

// A tensor and the index of each of its dimensions.
struct indexed_tensor {
  std::string_view written;                        // ends with a NUL
  view tensor;
  unsigned char index[max_rank] = {};

  bool starts_open() const { return !written.empty() && written.front() == '*'; }
  bool ends_open() const { return !written.empty() && written.back() == '*'; }
  bool is_open() const { return starts_open() || ends_open(); }
  // The tensor's rank when it lacks the index.
  size_t find(unsigned char symbol) const {
    return static_cast<size_t>(std::find(index, index + tensor.rank, symbol) - index);
  }
  // Dimensions behind the wildcard, and one more.
  size_t open_count() const { return tensor.rank + 1 - std::min(written.size(), tensor.rank + 1); }
};

inline bool check_wildcard_position(const char* name, std::string_view indices) {
  const size_t position = indices.substr(0, indices.empty() ? 0 : indices.size() - 1).find('*', 1);
  return position == indices.npos ||
         log_error("VELT Tensor Contraction: Wildcard index '*' can only appear as first or last index of \"%s_%s\"",
                  name, indices.data());
}

// `format` takes the number of indices, the rank and `name`. Without indices, a tensor of one element may pass.
inline bool check_count(const char* name, const indexed_tensor& t, message_format<size_t, size_t, const char*> format,
                        bool may_be_scalar = true) {
  const size_t n = t.written.size(), rank = t.tensor.rank;
  const bool is_scalar = may_be_scalar && n == 0 && rank == 1 && t.tensor.size[0] == 1;
  return n == rank || (t.is_open() && n - 1 <= rank) || is_scalar || log_error(format, n, rank, name);
}

// Gives every dimension its index. Those behind a wildcard get the numbers 1 to `open`, the most that a tensor has
// there: they belong together from the written indices outwards.
inline void expand_indices(indexed_tensor& t, size_t open) {
  const size_t rank = std::min(t.tensor.rank, max_rank), shown = t.written.size() - t.is_open();
  const size_t hidden = rank - shown, skipped = t.starts_open() ? hidden : 0;
  for (size_t k = 0; k < rank; ++k) {
    const bool is_shown = k >= skipped && k - skipped < shown;
    const size_t number = t.starts_open() ? open - hidden + k + 1 : k - shown + 1;
    t.index[k] = static_cast<unsigned char>(is_shown ? t.written[k - skipped + t.starts_open()] : number);
  }
}

}  // namespace velt
