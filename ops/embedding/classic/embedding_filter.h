// The embedding layer: looks items up in a dictionary, and gives each the sum of its gradients.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

#include <velt/embedding.h>

namespace velt {

// The last dimension of the dictionary counts its items. The output has an item's dimensions, then those of the
// indices.
struct embedding_filter : filter_record {
  view dictionary, indices, output;
  int64_t padding_index;
  float max_item_norm, norm_power;
  bool scales_by_frequency;
  filter_parameters parameters;

  size_t item_rank() const { return dictionary.rank - 1; }
  size_t item_count() const { return dictionary.size[item_rank()]; }
};

extern const filter_family embedding_family;

// Null after a message when the tensors don't fit.
embedding_filter* create_embedding_filter(const embedding_layer_parameters& layer, const filter_parameters* parameters);

}  // namespace velt
