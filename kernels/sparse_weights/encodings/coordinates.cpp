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

// Stores values in a dense matrix with the sizes of `shape`, and encodes the matrix. Calls
// for_each_weight(store_weight), which must call store_weight(first_coordinate, second_coordinate, value_index) for
// each weight. `store_weight` returns false if the coordinates are outside of the matrix.
template <class ForEachWeight>
int sparsify_coordinates(const VELTNDArrayDescriptor& shape, const VELTNDArrayDescriptor& values,
                         VELTNDArrayDescriptor& out, const sparsify_settings& request, ForEachWeight for_each_weight) {
  const bool is_column_major = shape.layout == VELTDataLayoutColumnMajorMatrix;
  const size_t input_count = shape.size[is_column_major], output_count = shape.size[!is_column_major];
  if (!find_element_info(values.data_type) || element_bytes(values.data_type) == 0) return -1;
  // Scaled integers are stored as fp32, because they usually represent fractions.
  const bool is_scaled = (values.data_scale != 0 && values.data_scale != 1) || values.data_bias != 0;
  const VELTDataType type =
      is_scaled && !is_floating(values.data_type) ? VELTDataType{VELTDataTypeFloat32} : values.data_type;
  const auto weight_count = checked_mul(input_count, output_count),
             matrix_size = checked_mul(weight_count, element_bytes(type));
  if (!matrix_size || *matrix_size > ~size_t{0} - 64) return -1;
  const size_t aligned_size = align_up<size_t>(*matrix_size, 64);

  if (request.workspace && request.workspace_size <= aligned_size)
    return report_failure("VELT Fully Connected Sparse: insufficient memory allocated memory to sparsify COO");
  if (values.size[0] == 0) return report_failure("VELT Fully Connected Sparse: Number of nonzeros is 0");
  if (!is_readable(values)) return -1;
  const stored_filter_parameters parameters = copy_filter_parameters(request.parameters);
  const call_scratch scratch(parameters, request.workspace ? std::nullopt : std::optional(aligned_size), 1);
  void* const matrix = request.workspace ? request.workspace : scratch.data;
  if (!matrix) return report_failure("VELT Fully Connected Sparse: failed to allocate memory to sparsify COO");

  VELTNDArrayDescriptor dense{};
  dense.layout = VELTDataLayoutColumnMajorMatrix;
  dense.size[0] = output_count;
  dense.size[1] = input_count;
  dense.data_type = type;
  dense.data = std::memset(matrix, 0, aligned_size);
  const bool is_valid = for_each_weight([&](uint64_t first_coordinate, uint64_t second_coordinate, size_t value_index) {
    const uint64_t input = is_column_major ? second_coordinate : first_coordinate,
                   output = is_column_major ? first_coordinate : second_coordinate;
    if (input >= input_count || output >= output_count) return false;
    ndarray_set_float(dense, input * output_count + output,
                      ndarray_get_float(values, value_index * element_stride(values)));
    return true;
  });
  if (!is_valid) return -1;
  sparsify_settings encoding_request = request;
  encoding_request.workspace = matrix;               // encoders only use the size of the workspace, not its memory
  encoding_request.workspace_size = request.workspace ? request.workspace_size - aligned_size : aligned_size;
  return sparsify_weights(&dense, &out, encoding_request);
}

}  // namespace

int sparsify_coo(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* indices,
                 const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out, const sparsify_settings& request) {
  if (!out) return report_failure("VELT Fully Connected Sparsify: out descriptor can't be NULL");
  if (!shape || !indices || !values) return -1;
  // If pairs of indices are packed, callers may pass a stride of 1 instead of 2.
  const size_t index_stride = std::max<size_t>(indices->stride[0], 2);
  if (indices->stride[0] == 1)
    report_failure_if_verbose("VELT Fully Connected Sparse COO: probably wrong stride size %zu", indices->stride[0]);
  return sparsify_coordinates(*shape, *values, *out, request, [&](auto&& store_weight) {
    const auto read_index = [&](size_t index) { return static_cast<uint64_t>(ndarray_get_int(*indices, index)); };
    if (!is_readable(*indices)) return false;
    for (size_t i = 0; i < values->size[0]; ++i)
      if (!store_weight(read_index(i * index_stride), read_index(i * index_stride + 1), i)) return false;
    return true;
  });
}

int sparsify_csr(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* columns,
                 const VELTNDArrayDescriptor* row_offsets, const VELTNDArrayDescriptor* values,
                 VELTNDArrayDescriptor* out, const sparsify_settings& request) {
  if (!out) return report_failure("VELT Fully Connected Sparsify: out descriptor can't be NULL");
  if (!shape || !columns || !row_offsets || !values) return -1;
  return sparsify_coordinates(*shape, *values, *out, request, [&](auto&& store_weight) {
    uint64_t begin = 0;
    if (!is_readable(*columns) || !is_readable(*row_offsets)) return false;
    for (size_t row = 0; row < shape->size[1]; ++row) {
      const auto end = static_cast<uint64_t>(ndarray_get_int(*row_offsets, (row + 1) * element_stride(*row_offsets)));
      if (end < begin || end > values->size[0]) return false;
      for (; begin < end; ++begin)
        if (!store_weight(static_cast<uint64_t>(ndarray_get_int(*columns, begin * element_stride(*columns))), row,
                          begin))
          return false;
    }
    return begin == values->size[0];
  });
}

}  // namespace velt
