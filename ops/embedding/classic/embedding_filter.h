// The embedding layer of the C interface, which runs without a graph. It copies rows of an embedding table to the
// output, and accumulates the gradients of these rows.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

#include <velt/embedding.h>

namespace velt {

// An embedding layer with its parameters. The last dimension of `table` is the number of rows. The output has the
// dimensions of a row, followed by the dimensions of the indices.
struct embedding_filter : filter_record {
  view table, indices, output;
  int64_t padding_index;
  float max_item_norm, norm_power;
  bool scales_by_frequency;
  filter_parameters parameters;

  size_t row_rank() const { return table.rank - 1; }
  size_t row_count() const { return table.size[row_rank()]; }
};

extern const filter_functions embedding_family;

// Creates an embedding layer. Logs an error and returns null if the parameters are invalid.
embedding_filter* create_embedding_filter(const embedding_layer_parameters& layer, const filter_parameters* parameters);

}  // namespace velt
