// Computes the similarities of all pairs of vectors from two sets. A matrix product computes the dot products of all
// pairs, and cosines and distances are computed from these.
#include "foundation/checked.h"
#include "foundation/default_fp_environment.h"
#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "foundation/message.h"
#include "foundation/report_exception.h"
#include "kernels/gemm/internal_gemm.h"
#include "kernels/nearest_neighbors/distances.h"
#include "kernels/training/optimizers.h"

#include <velt/similarity.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace velt {
namespace {

struct vector_sets {
  uint64_t x_count, y_count, length;
  const void *x, *y;
  VELTDataType type;

  // Returns the sets with only some vectors of y.
  vector_sets with_part_of_y(range part) const {
    vector_sets result = *this;
    result.y = static_cast<const std::byte*>(y) + part.begin * length * element_bytes(type);
    result.y_count = part.size();
    return result;
  }
};

// Computes the dot products of all pairs, in one row for each x. `row_stride` is the number of elements from one row to
// the next. Returns 0 on success, otherwise the error code of the matrix product. If `workspace_size` isn't null, only
// stores the required size of the workspace there.
//
// The matrix product is column-major. Each column of its matrices is a vector of y (A), a vector of x (B), or the
// row of dot products for an x (C). So C is the product of A transposed and B.
int compute_dot_products(const vector_sets& sets, VELTDataType product_type, void* products, uint64_t row_stride,
                         uint64_t* workspace_size, void* workspace) {
  const uint64_t bytes_per_element = element_bytes(sets.type);
  const gemm_operand vector_operand = {.data_type = sets.type,
                                       .row_bytes = sets.length * bytes_per_element,
                                       .alignment = static_cast<uint32_t>(bytes_per_element),
                                       .interleave = 1};   // not interleaved
  gemm_arguments args;
  args.transpose_a = true;
  args.m = sets.y_count;
  args.n = sets.x_count;
  args.k = sets.length;
  args.a = vector_operand;
  args.b = vector_operand;
  args.a_data = {const_cast<void*>(sets.y), sets.y_count * vector_operand.row_bytes};
  args.b_data = {const_cast<void*>(sets.x), sets.x_count * vector_operand.row_bytes};
  args.c_type = product_type;
  args.c_data = {products, sets.x_count * sets.y_count * element_bytes(product_type)};
  args.ldc = row_stride;
  args.workspace_size = workspace_size;
  // The matrix product expects the size of its workspace. Callers don't pass this size, but must have allocated as much
  // as an earlier call has returned, so any size is accepted.
  constexpr uint64_t any_size = std::numeric_limits<uint64_t>::max();
  args.workspace = {workspace, workspace ? any_size : 0};
  return internal_gemm(args);
}

// Converts dot products to cosines: divides each by the lengths of both vectors. `length_buffer` initially contains
// the squared lengths, which are replaced by the inverse lengths. `out` may alias `products`.
void compute_cosines(const vector_sets& sets, const float* products, float* length_buffer, float* out) {
  for (uint64_t i = 0; i < sets.x_count + sets.y_count; ++i) length_buffer[i] = 1 / std::sqrt(length_buffer[i]);
  const float* const x_inverse_lengths = length_buffer;
  const float* const y_inverse_lengths = length_buffer + sets.x_count;
  for (uint64_t i = 0; i < sets.x_count; ++i, products += sets.y_count, out += sets.y_count)
    for (uint64_t j = 0; j < sets.y_count; ++j) out[j] = products[j] * y_inverse_lengths[j] * x_inverse_lengths[i];
}

// Computes the Euclidean distances of all pairs from the dot products of the vectors, as |x - y|^2 = x*x - 2 x*y + y*y.
// `squared_lengths` has the squared length of each x, followed by those of each y.
void compute_distances(const vector_sets& sets, const float* products, const float* squared_lengths, float* out) {
  const auto distances_from_products = select_kernels_for_cpu(distance_table).compute_from_products;
  const auto* const x = static_cast<const float*>(sets.x);
  const auto* const y = static_cast<const float*>(sets.y);
  for (uint64_t i = 0; i < sets.x_count; ++i) {
    const product_distance_args args = {.x = x + i * sets.length,
                                        .y = y,
                                        .length = sets.length,
                                        .count = sets.y_count,
                                        .products = products + i * sets.y_count,
                                        .x_square = squared_lengths[i],
                                        .y_squares = squared_lengths + sets.x_count};
    distances_from_products(args, out + i * sets.y_count);
  }
}

// Cosines and distances are computed from dot products in the workspace, which are followed by the workspace of the
// matrix product. The latter isn't used, so the squared lengths of all vectors are stored there.
int query_workspace_size(const vector_sets& sets, uint64_t* workspace_size) {
  if (const int status =
          compute_dot_products(sets, VELTDataTypeFloat32, nullptr, sets.y_count, workspace_size, nullptr))
    return status;
  const auto product_bytes = checked_mul(checked_mul(sets.x_count, sets.y_count), sizeof(float));
  const auto length_bytes = checked_mul(checked_add(sets.x_count, sets.y_count), sizeof(float));
  const auto total_bytes =
      length_bytes ? checked_add(product_bytes, std::max(*length_bytes, *workspace_size)) : std::nullopt;
  if (!total_bytes) return report_failure("VELT Compute Similarities: the workspace would be too large");
  *workspace_size = *total_bytes;
  return 0;
}

// Returns how many y to process at a time, a multiple of 8. For a few x, reading y takes most of the time. Then a part
// of y stays in L2 for both the dot products and the lengths.
uint64_t vectors_per_part(const vector_sets& sets) {
  constexpr uint64_t max_few_x = 8, elements_in_l2 = 1 << 16;
  if (sets.x_count > max_few_x) return align_up(sets.y_count + 1, uint64_t{8});
  return align_up(elements_in_l2 / (sets.length + 1) + 1, uint64_t{8});
}

// Computes the dot products of all pairs, and the squared length of each x, followed by those of each y. Returns 0 on
// success, otherwise the error code of the matrix product. Its order of additions doesn't change if y is split at
// multiples of 8.
int compute_products_and_squares(const vector_sets& sets, float* products, float* squared_lengths) {
  const auto sum_squares = select_kernels_for_cpu(optimizer_table).sum_squares;
  const auto stride = static_cast<ptrdiff_t>(sets.length);
  float* const y_squares = squared_lengths + sets.x_count;
  const uint64_t part_size = vectors_per_part(sets);
  uint64_t first_y = 0;
  do {                                           // once without any y, too, because this checks the type
    const vector_sets part = sets.with_part_of_y({first_y, std::min(first_y + part_size, sets.y_count)});
    constexpr uint64_t* no_size_query = nullptr;
    constexpr void* no_workspace = nullptr;      // only queries depend on it
    if (const int status = compute_dot_products(part, VELTDataTypeFloat32, products + first_y, sets.y_count,
                                                no_size_query, no_workspace))
      return status;
    sum_squares(y_squares + first_y, static_cast<const float*>(part.y), sets.length, part.y_count, stride);
    first_y += part_size;
  } while (first_y < sets.y_count);
  sum_squares(squared_lengths, static_cast<const float*>(sets.x), sets.length, sets.x_count, stride);
  return 0;
}

// Computes cosines or distances. `workspace` has the size and the layout that `query_workspace_size` describes.
int compute_from_dot_products(const vector_sets& sets, VELTSimilarityFunction function, float* workspace, float* out) {
  float* const products = workspace;
  float* const squared_lengths = products + sets.x_count * sets.y_count;
  if (const int status = compute_products_and_squares(sets, products, squared_lengths)) return status;
  if (function == VELTSimilarityFunctionCosine) compute_cosines(sets, products, squared_lengths, out);
  else compute_distances(sets, products, squared_lengths, out);
  return 0;
}

}  // namespace
}  // namespace velt

using namespace velt;

int VELTComputeSimilarities(uint64_t x_count, uint64_t y_count, uint64_t vector_length, const void* x_data,
                            const void* y_data, void* similarities, VELTSimilarityFunction similarity_function,
                            VELTDataType data_type, uint64_t* workspace_size, void* workspace) try {
  const default_fp_environment fp_environment;
  const vector_sets sets = {.x_count = x_count,
                            .y_count = y_count,
                            .length = vector_length,
                            .x = x_data,
                            .y = y_data,
                            .type = data_type};
  if (similarity_function == VELTSimilarityFunctionDotProduct)
    return compute_dot_products(sets, data_type, similarities, y_count, workspace_size, workspace);
  if (similarity_function != VELTSimilarityFunctionCosine &&
      similarity_function != VELTSimilarityFunctionEuclideanDistance)
    return -1;
  if (workspace_size) return query_workspace_size(sets, workspace_size);
  if (!workspace) return -1;
  return compute_from_dot_products(sets, similarity_function, static_cast<float*>(workspace),
                                   static_cast<float*>(similarities));
} catch (const std::exception& exception) { return report_exception(exception); }
