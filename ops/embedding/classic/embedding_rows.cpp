#include "ops/embedding/classic/embedding_rows.h"

#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>
#include <cmath>

namespace velt {

bool is_index_type(VELTDataType type) {
  return dispatch_by_index_type(type, [](auto) {});
}

// Returns an error message if the shapes of a layer's tensors don't match, or null if they do. For example, a
// dictionary with the sizes {16, 1000} has 1000 rows of 16 elements. For 5 indices, the output then needs the sizes
// {16, 5}.
static const char* find_shape_error(const embedding_filter& embedding) {
  const view& dictionary = embedding.table;
  const view& indices = embedding.indices;
  const view& output = embedding.output;
  if (!dictionary.data) return "the dictionary has no data.";
  if (dictionary.rank < 2) return "the dictionary needs at least two dimensions.";
  const size_t row_rank = embedding.row_rank();
  if (output.rank != row_rank + indices.rank) return "o_desc dimension must be dim(i_desc) + dim(dictionary) - 1.";
  const size_t* const output_index_sizes = output.size + row_rank;     // the sizes after those of a row
  if (!std::equal(output.size, output_index_sizes, dictionary.size))
    return "First dim(dictionary)-1 dimensions of o_desc and dictionary must have consistent shapes.";
  if (!std::equal(indices.size, indices.size + indices.rank, output_index_sizes))
    return "Last dim(i_desc) dimensions of o_desc and i_desc must have consistent shapes.";
  return nullptr;
}

bool load_embedding_parameters(const embedding_layer_parameters& layer, const char* message_prefix,
                               embedding_filter& embedding) {
  const auto reject_layer = [&](const char* reason) { return log_error("%s: %s", message_prefix, reason); };
  if (!is_index_type(layer.i_desc.data_type))
    return reject_layer("Only 8, 16, 32 and 64 bit integer types may be used as input data type.");
  if (!dispatch_by_type(layer.dictionary.data_type, [](auto) {}))
    return reject_layer(
        "Only 16 and 32 bit floating point and 8, 16 and 32 bit integer types may be used as dictionary data type.");
  if (ndarray_to_canonical(layer.dictionary, embedding.table) != 0 ||
      ndarray_to_canonical(layer.i_desc, embedding.indices) != 0 ||
      ndarray_to_canonical(layer.o_desc, embedding.output) != 0)
    return false;
  if (const char* const shape_error = find_shape_error(embedding)) return reject_layer(shape_error);
  if (!element_conversion(embedding.table.data_type, embedding.output.data_type))
    return reject_layer("Unsupported output data type.");
  if (layer.max_item_norm < 0) return reject_layer("max_item_norm must not be negative.");
  embedding.padding_index = layer.padding_index;
  embedding.max_item_norm = layer.max_item_norm;
  embedding.norm_power = layer.norm_power == 0 ? 2 : layer.norm_power;
  embedding.scales_by_frequency = layer.flags & VELTEmbeddingFlagScaleByFrequency;
  return true;
}

loop_nest<2> plan_index_loops(const view& indices, const ptrdiff_t* strides, const index_batch& batch) {
  loop_nest<2> nest;
  for (size_t k = 0; k < indices.rank; ++k) nest.add_dimension(indices.size[k], {indices.stride[k], strides[k]});
  nest.add_dimension(batch.size,
                     {static_cast<ptrdiff_t>(batch.index_stride), static_cast<ptrdiff_t>(batch.row_stride)});
  remove_unit_dimensions(nest);
  merge_dimensions(nest);
  return nest;
}

bool are_contiguous(const view& tensor, range dimensions, size_t first_stride) {
  size_t contiguous_stride = first_stride;
  for (size_t k = dimensions.begin; k < dimensions.end; ++k) {
    if (tensor.size[k] != 1 && tensor.stride[k] != static_cast<ptrdiff_t>(contiguous_stride)) return false;
    contiguous_stride *= tensor.size[k];
  }
  return true;
}

namespace {

template <class T> float dequantize_element(T x, const view& table) {
  if constexpr (std::integral<T>) return static_cast<float>(x) * table.data_scale + table.data_bias;
  else return to_float(x);
}

// Reduces a row to a single value, which is 0 at first. Calls combine(result, x) for the absolute value x of each
// element, in order. `combine` returns the new result.
template <class F>
float reduce_row(const view& table, const loop_nest<1>& row_nest, const void* row, const F& combine) {
  float result = 0;
  dispatch_by_type(table.data_type, [&]<class T>(std::type_identity<T>) {
    const auto reduce_run = [&](const std::array<ptrdiff_t, 1>& offset, size_t run_length) {
      const T* const run = static_cast<const T*>(row) + offset[0];
      for (size_t i = 0; i < run_length; ++i) result = combine(result, std::abs(dequantize_element(run[i], table)));
    };
    const bool is_contiguous = row_nest.rank == 0;
    if (is_contiguous) reduce_run({0}, row_nest.run_length);
    else for_each_run(row_nest, all_runs(row_nest), reduce_run);
  });
  return result;
}

}  // namespace

float row_reader::compute_norm(const void* row) const {
  const float power = embedding_.norm_power;
  const auto reduce_elements = [&](const auto& combine) {
    return reduce_row(embedding_.table, row_nest_, row, combine);
  };
  if (power == 2) return std::sqrt(reduce_elements([](float sum, float x) { return sum + x * x; }));
  if (std::isinf(power)) return reduce_elements([](float maximum, float x) { return maximum > x ? maximum : x; });
  return std::pow(reduce_elements([&](float sum, float x) { return sum + std::pow(x, power); }), 1 / power);
}

// Prepares copies of rows from the table to the output. If the layer limits the norm of rows (`max_item_norm` isn't 0),
// longer rows are scaled down, in the output and in a floating-point table. The norm is the p-norm with p =
// `norm_power`. For the most common case, which is the Euclidean norm of contiguous floating-point rows, also prepares
// a fast check.
row_reader::row_reader(const embedding_filter& embedding)
    : embedding_(embedding), table_rows_(embedding.table),
      copy_to_output_(embedding.output, embedding.table, embedding, get_copy_options(embedding.table)) {
  if (embedding.max_item_norm == 0) return;
  copy_to_table_.emplace(embedding.table, embedding.output, embedding, get_copy_options(embedding.output));
  view row = embedding.table;
  row.rank = embedding.row_rank();
  row_nest_ = canonical_split_contiguous(row);
  const size_t type_index = gemm_type_index(embedding.table.data_type);
  const float max_norm = embedding.max_item_norm;
  const bool is_contiguous = row_nest_.rank == 0;
  const bool is_euclidean = embedding.norm_power == 2;
  if (!is_euclidean || !is_contiguous || !is_gemm_float(type_index) || !(max_norm > 0)) return;
  // A fast dot product, a kernel of the matrix product, shows for most rows that their norm is below the maximum. The
  // limit for its result is lowered by the possible rounding error, which grows with the number of elements. Only the
  // other rows need `compute_norm`.
  const float rounding_tolerance = 0x1p-20f * static_cast<float>(row_nest_.run_length + 1);
  dot_product_ = select_kernels_for_cpu(contraction_table).for_types[type_index][type_index].dot_product;
  max_unclipped_square_sum_ = max_norm * max_norm / (1 + rounding_tolerance);
}

int row_reader::clear_output_row(void* out) const {
  view row = embedding_.output;
  row.rank = embedding_.row_rank();
  canonical_zero_fill(row, out);
  return 0;
}

// Copies a row to the output. If its norm exceeds the maximum, the row is scaled to the maximum, both in the output and
// in the table.
int row_reader::copy_clipped_row(void* row, void* out) const {
  const float norm = compute_norm(row);
  const bool exceeds_max_norm = norm > embedding_.max_item_norm;       // false for NaN
  if (!exceeds_max_norm) {
    copy_to_output_(out, row);
    return 0;
  }
  // A factor below 1 would turn most integers into 0, so clipped rows can't be stored as integers.
  if (!is_floating(embedding_.output.data_type))
    return report_failure("VELT Embedding: Only floating-point outputs can take items that are shortened.");
  copy_to_output_(out, row, embedding_.max_item_norm / norm);
  // integers aren't written back, since they would become 0
  if (is_floating(embedding_.table.data_type)) (*copy_to_table_)(row, out);
  return 0;
}

}  // namespace velt
