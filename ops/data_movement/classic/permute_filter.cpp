#include "ops/data_movement/classic/permute_filter.h"

#include "foundation/layout.h"

#include <string>

namespace velt {
namespace {

// Checks that each dimension appears exactly once.
bool check_permutation(const uint64_t* permutation, size_t rank) {
  size_t axis_counts[max_rank] = {};
  for (size_t i = 0; i < rank; ++i) {
    if (permutation[i] >= rank)
      return log_error("VELT Permute Filter: permutation array index %zu has illegal value of %zu", i,
                      static_cast<size_t>(permutation[i]));
    ++axis_counts[permutation[i]];
  }
  for (size_t d = 0; d < rank; ++d) {
    if (axis_counts[d] == 0) return log_error("VELT Permute Filter: permutation array is missing axis %zu", d);
    if (axis_counts[d] > 1)
      return log_error(
          "VELT Permute Filter: permutation array axis %zu appears %zu times, each axis should appear exactly once", d,
          axis_counts[d]);
  }
  return true;
}

// Checks the descriptors of input and output, and the permutation of their dimensions. Logs an error and returns false
// if they are invalid.
bool check_permute_layer(const permute_layer_parameters* layer) {
  if (!layer) return log_error("VELT Permute Filter: layer_params is NULL");
  if (validate_ndarray_descriptor(layer->i_desc) != 0)
    return log_error("VELT Permute Filter: illegal input descriptor");
  if (validate_ndarray_descriptor(layer->o_desc) != 0)
    return log_error("VELT Permute Filter: illegal output descriptor");
  const size_t in_rank = descriptor_size_count(layer->i_desc.layout);
  const size_t out_rank = descriptor_size_count(layer->o_desc.layout);
  if (in_rank != out_rank)
    return log_error(
        "VELT Permute Filter: input and output descriptor layout dimension does not match. input dimm = %zu output "
        "dimm = %zu",
        in_rank, out_rank);
  return check_permutation(layer->permutation, in_rank);
}

}  // namespace

// Creates a copy filter that permutes dimensions. Its index strings name the dimensions of each tensor with digits. For
// example, a copy from "012" to "021" exchanges the last two dimensions.
copysum_filter* permute_filter_create(const permute_layer_parameters* layer, const filter_parameters* parameters) {
  if (!check_permute_layer(layer)) return nullptr;
  text<16> in_indices, out_indices;  // index strings with one digit for each dimension
  const size_t rank = descriptor_size_count(layer->i_desc.layout);
  for (size_t i = 0; i < rank; ++i) {
    in_indices.append("%zu", i);
    out_indices.append("%zu", size_t{layer->permutation[i]});
  }
  const text<48> name("in_%s -> out_%s", in_indices.c_str(), out_indices.c_str());
  return create_copysum_filter(
      name.c_str(), {.name = "in", .indices = in_indices.c_str(), .descriptor = &layer->i_desc},
      {.name = "out", .indices = out_indices.c_str(), .descriptor = &layer->o_desc}, {.parameters = parameters});
}

}  // namespace velt
