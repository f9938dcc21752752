/*
 * Merges the rows of the reader families into one hash table, keyed by canonical operator name,
 * and answers lookups from it. The table is built through `lazy_static` and is only read after
 * that, so a new operator needs a row in one of the families.
 */
#include "frontend/readers/readers.h"

#include "platform/process_lock.h"

#include <cassert>
#include <unordered_map>

namespace velt::graph_compiler {
namespace {

// Each function returns the readers for a family of operators. A reader converts an operator of the model to the
// compiler's operations.
NamedReaders (*const reader_families[])() = {
    activation_readers,
    arithmetic_readers,
    attention_readers,
    constant_readers,
    control_readers,
    convolution_readers,
    data_movement_readers,
    einsum_readers,
    fill_readers,
    indexed_readers,
    list_readers,
    matmul_readers,
    normalization_readers,
    pad_readers,
    pooling_readers,
    quantization_readers,
    random_readers,
    recurrent_readers,
    reduction_readers,
    sampling_readers,
    slice_readers,
    sorting_readers,
    state_readers,
};

using ReaderTable = std::unordered_map<std::string, OpReader>;

ReaderTable make_op_reader_table() {
  ReaderTable table;
  for (const auto get_readers : reader_families) {
    for (NamedReader& row : get_readers()) {
      // `emplace` keeps the existing entry if the name is a duplicate. With assertions disabled,
      // the family that comes first in `reader_families` would therefore win.
      [[maybe_unused]] const auto [position, is_new] = table.emplace(std::move(row.name), std::move(row.reader));
      assert(is_new);
    }
  }
  return table;
}

}  // namespace

const OpReader* find_op_reader(const std::string& canonical_name) {
  const ReaderTable& table = platform::lazy_static<make_op_reader_table>();
  const auto found = table.find(canonical_name);
  // The result points into the table instead of copying the reader. Null means that no family has
  // a row for this name.
  return found == table.end() ? nullptr : &found->second;
}

}  // namespace velt::graph_compiler
