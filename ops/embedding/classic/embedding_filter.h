// The embedding layer. It looks up the rows of an embedding table, and computes the gradient of the table.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

#include <velt/embedding.h>

namespace velt {

// The last dimension of the table counts its rows. The output has the dimensions of a row, followed by those of the
// indices.
struct embedding_filter : filter_record {
  view table, indices, output;
  int64_t padding_index;
  float max_item_norm, norm_power;
  bool scales_by_frequency;
  filter_parameters parameters;

  size_t row_rank() const { return table.rank - 1; }
  size_t row_count() const { return table.size[row_rank()]; }
};

extern const filter_family embedding_family;

// Creates a filter. Returns null after logging an error if the parameters are invalid.
embedding_filter* create_embedding_filter(const embedding_layer_parameters& layer, const filter_parameters* parameters);

}  // namespace velt
