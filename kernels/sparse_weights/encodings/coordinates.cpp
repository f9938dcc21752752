// Encodes weights that are specified by coordinates. Stores the weights in a dense matrix first, and then encodes this
// matrix.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "kernels/sparse_weights/sparse_weights.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

size_t element_stride(const VELTNDArrayDescriptor& descriptor) { return std::max<size_t>(descriptor.stride[0], 1); }

// Whether ndarray_get_float can read the elements. For other types, it would return zeros.
bool is_readable(const VELTNDArrayDescriptor& descriptor) { return descriptor.data && can_read_elements(descriptor); }

// A dense matrix to which weights are written one by one. Inputs are stored one after another.
struct weight_matrix {
  VELTNDArrayDescriptor descriptor{};
  size_t input_count, output_count;
  bool is_column_major;                              // whether the first coordinate is the output instead of the input

  // Stores value `value_index` of `values`. Returns false if the coordinates are outside of the matrix.
  bool store_weight(uint64_t first_coordinate, uint64_t second_coordinate, const VELTNDArrayDescriptor& values,
                    size_t value_index) {
    const uint64_t input = is_column_major ? second_coordinate : first_coordinate,
                   output = is_column_major ? first_coordinate : second_coordinate;
    if (input >= input_count || output >= output_count) return false;
    const float value = ndarray_get_float(values, value_index * element_stride(values));
    ndarray_set_float(descriptor, input * output_count + output, value);
    return true;
  }
};

// Stores all values at their coordinates. `indices` has two coordinates for each value. Returns false if the
// coordinates are invalid.
bool store_coo_weights(const VELTNDArrayDescriptor& indices, size_t index_stride, const VELTNDArrayDescriptor& values,
                       weight_matrix& matrix) {
  if (!is_readable(indices)) return false;
  for (size_t i = 0; i < values.size[0]; ++i) {
    const auto first_coordinate = static_cast<uint64_t>(ndarray_get_int(indices, i * index_stride)),
               second_coordinate = static_cast<uint64_t>(ndarray_get_int(indices, i * index_stride + 1));
    if (!matrix.store_weight(first_coordinate, second_coordinate, values, i)) return false;
  }
  return true;
}

// Writes the values of a sparse matrix in compressed sparse row (CSR) format to a dense matrix. The values of row i are
// those from row_offsets[i] up to row_offsets[i + 1] - 1, and `columns` has the column of each value. Returns false if
// the offsets or the columns are invalid.
bool store_csr_weights(size_t row_count, const VELTNDArrayDescriptor& columns, const VELTNDArrayDescriptor& row_offsets,
                       const VELTNDArrayDescriptor& values, weight_matrix& matrix) {
  if (!is_readable(columns) || !is_readable(row_offsets)) return false;
  uint64_t i = 0;
  for (size_t row = 0; row < row_count; ++row) {
    const int64_t row_end = ndarray_get_int(row_offsets, (row + 1) * element_stride(row_offsets));
    const auto end = static_cast<uint64_t>(row_end);
    if (end < i || end > values.size[0]) return false;
    for (; i < end; ++i) {
      const int64_t column = ndarray_get_int(columns, i * element_stride(columns));
      if (!matrix.store_weight(static_cast<uint64_t>(column), row, values, i)) return false;
    }
  }
  return i == values.size[0];
}

// Returns a matrix with the sizes of `shape`, still without memory.
weight_matrix describe_matrix(const VELTNDArrayDescriptor& shape, VELTDataType type) {
  const bool is_column_major = shape.layout == VELTDataLayoutColumnMajorMatrix;
  weight_matrix matrix = {.input_count = shape.size[is_column_major ? 1 : 0],
                          .output_count = shape.size[is_column_major ? 0 : 1],
                          .is_column_major = is_column_major};
  matrix.descriptor.layout = VELTDataLayoutColumnMajorMatrix;
  matrix.descriptor.size[0] = matrix.output_count;
  matrix.descriptor.size[1] = matrix.input_count;
  matrix.descriptor.data_type = type;
  return matrix;
}
// Returns the size of the matrix in bytes, rounded up to a multiple of 64, or nullopt if the size overflows.
std::optional<size_t> padded_size(const weight_matrix& matrix) {
  constexpr size_t alignment = 64;
  const auto size = checked_mul(checked_mul(matrix.input_count, matrix.output_count),
                                element_bytes(matrix.descriptor.data_type));
  if (!size || *size > ~size_t{0} - alignment) return std::nullopt;
  return align_up(*size, alignment);
}

// Returns the type of a dense matrix with these values. Scaled integers are stored as fp32, because they usually
// represent fractions.
VELTDataType dense_type_of(const VELTNDArrayDescriptor& values) {
  const bool is_scaled = (values.data_scale != 0 && values.data_scale != 1) || values.data_bias != 0;
  if (is_scaled && !is_floating(values.data_type)) return VELTDataTypeFloat32;
  return values.data_type;
}

// Encodes sparse weights that are given by their coordinates. `store_weights` writes them to a dense matrix with the
// sizes of `shape`, which is then encoded. This function must store all values, and return false if the coordinates are
// invalid. The matrix is at the start of the workspace, or in memory that is only allocated for this call. Returns 0,
// or -1 after an error.
template <class StoreWeights>
int sparsify_coordinates(const VELTNDArrayDescriptor& shape, const VELTNDArrayDescriptor& values,
                         VELTNDArrayDescriptor& out, const sparsify_settings& request, StoreWeights store_weights) {
  if (!find_element_info(values.data_type) || element_bytes(values.data_type) == 0) return -1;
  weight_matrix matrix = describe_matrix(shape, dense_type_of(values));
  const std::optional<size_t> matrix_size = padded_size(matrix);
  if (!matrix_size) return -1;
  if (request.workspace && request.workspace_size <= *matrix_size)
    return report_failure("VELT Fully Connected Sparse: insufficient memory allocated memory to sparsify COO");
  if (values.size[0] == 0) return report_failure("VELT Fully Connected Sparse: Number of nonzeros is 0");
  if (!is_readable(values)) return -1;
  // `call_scratch` needs parameters, but request.parameters may be null. The copy of null has default parameters.
  const stored_filter_parameters parameters = copy_filter_parameters(request.parameters);
  constexpr size_t element_size = 1;                 // `matrix_size` is in bytes
  const call_scratch scratch(parameters, request.workspace ? std::nullopt : matrix_size, element_size);
  void* const memory = request.workspace ? request.workspace : scratch.data;
  if (!memory) return report_failure("VELT Fully Connected Sparse: failed to allocate memory to sparsify COO");

  matrix.descriptor.data = std::memset(memory, 0, *matrix_size);
  if (!store_weights(matrix)) return -1;

  // Encoders only use the size of the workspace, as a limit for the encoded weights. Without a workspace, the limit is
  // the size of the dense matrix.
  sparsify_settings encoding_request = request;
  encoding_request.workspace = memory;
  encoding_request.workspace_size = request.workspace ? request.workspace_size - *matrix_size : *matrix_size;
  return sparsify_weights(&matrix.descriptor, &out, encoding_request);
}

}  // namespace

// Encodes the weights of a fully connected layer that are given in coordinate format (COO): `indices` has two
// coordinates for each value. `shape` describes the dense matrix. Writes the encoded weights to `out`. Returns 0, or -1
// after an error.
int sparsify_coo(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* indices,
                 const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out, const sparsify_settings& request) {
  if (!out) return report_failure("VELT Fully Connected Sparsify: out descriptor can't be NULL");
  if (!shape || !indices || !values) return -1;
  // If pairs of indices are packed, callers may pass a stride of 1 instead of 2.
  const size_t index_stride = std::max<size_t>(indices->stride[0], 2);
  if (indices->stride[0] == 1)
    report_failure_if_verbose("VELT Fully Connected Sparse COO: probably wrong stride size %zu", indices->stride[0]);
  const auto store_weights = [&](weight_matrix& matrix) {
    return store_coo_weights(*indices, index_stride, *values, matrix);
  };
  return sparsify_coordinates(*shape, *values, *out, request, store_weights);
}

int sparsify_csr(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* columns,
                 const VELTNDArrayDescriptor* row_offsets, const VELTNDArrayDescriptor* values,
                 VELTNDArrayDescriptor* out, const sparsify_settings& request) {
  if (!out) return report_failure("VELT Fully Connected Sparsify: out descriptor can't be NULL");
  if (!shape || !columns || !row_offsets || !values) return -1;
  const auto store_weights = [&](weight_matrix& matrix) {
    return store_csr_weights(shape->size[1], *columns, *row_offsets, *values, matrix);
  };
  return sparsify_coordinates(*shape, *values, *out, request, store_weights);
}

}  // namespace velt
