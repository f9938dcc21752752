// Weights that are given by their places become a dense matrix first, from which the encoders go on.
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

size_t step_of(const VELTNDArrayDescriptor& d) { return std::max<size_t>(d.stride[0], 1); }

// What can't be read would be zeros.
bool is_readable(const VELTNDArrayDescriptor& d) { return d.data && has_element_access(d); }

// Spreads weights over a matrix of the shape's sizes. `fill` writes them through a function of both places, which
// answers false for one outside, and the value's number.
template <class Fill>
int sparsify_places(const VELTNDArrayDescriptor& shape, const VELTNDArrayDescriptor& values, VELTNDArrayDescriptor& out,
                    const sparse_request& request, Fill fill) {
  const bool is_column_major = shape.layout == VELTDataLayoutColumnMajorMatrix;
  const size_t inputs = shape.size[is_column_major], outputs = shape.size[!is_column_major];
  if (!find_element(values.data_type) || element_bytes(values.data_type) == 0) return -1;
  // What scaled integers stand for is rarely whole.
  const bool is_scaled = (values.data_scale != 0 && values.data_scale != 1) || values.data_bias != 0;
  const VELTDataType type =
      is_scaled && !is_floating(values.data_type) ? VELTDataType{VELTDataTypeFloat32} : values.data_type;
  const auto count = checked_mul(inputs, outputs), size = checked_mul(count, element_bytes(type));
  if (!size || *size > ~size_t{0} - 64) return -1;
  const size_t bytes = align_up<size_t>(*size, 64);

  if (request.workspace && request.workspace_size <= bytes)
    return refuse("VELT Fully Connected Sparse: insufficient memory allocated memory to sparsify COO");
  if (values.size[0] == 0) return refuse("VELT Fully Connected Sparse: Number of nonzeros is 0");
  if (!is_readable(values)) return -1;
  const kept_filter_parameters parameters = copy_filter_parameters(request.parameters);
  const call_memory own(parameters, request.workspace ? std::nullopt : std::optional(bytes), 1);
  void* const matrix = request.workspace ? request.workspace : own.data;
  if (!matrix) return refuse("VELT Fully Connected Sparse: failed to allocate memory to sparsify COO");

  VELTNDArrayDescriptor dense{};
  dense.layout = VELTDataLayoutColumnMajorMatrix;
  dense.size[0] = outputs;
  dense.size[1] = inputs;
  dense.data_type = type;
  dense.data = std::memset(matrix, 0, bytes);
  const bool is_sound = fill([&](uint64_t first, uint64_t second, size_t number) {
    const uint64_t input = is_column_major ? second : first, output = is_column_major ? first : second;
    if (input >= inputs || output >= outputs) return false;
    ndarray_set_float(dense, input * outputs + output, ndarray_get_float(values, number * step_of(values)));
    return true;
  });
  if (!is_sound) return -1;
  sparse_request rest = request;
  rest.workspace = matrix;                           // of encoders, only the size counts
  rest.workspace_size = request.workspace ? request.workspace_size - bytes : bytes;
  return sparsify_weights(&dense, &out, rest);
}

}  // namespace

int sparsify_pairs(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* indices,
                   const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out, const sparse_request& request) {
  if (!out) return refuse("VELT Fully Connected Sparsify: out descriptor can't be NULL");
  if (!shape || !indices || !values) return -1;
  const size_t step = std::max<size_t>(indices->stride[0], 2);       // a packed list may say 1
  if (indices->stride[0] == 1)
    refuse_when_dumping("VELT Fully Connected Sparse COO: probably wrong stride size %zu", indices->stride[0]);
  return sparsify_places(*shape, *values, *out, request, [&](auto&& put) {
    const auto place = [&](size_t index) { return static_cast<uint64_t>(ndarray_get_int(*indices, index)); };
    if (!is_readable(*indices)) return false;
    for (size_t i = 0; i < values->size[0]; ++i)
      if (!put(place(i * step), place(i * step + 1), i)) return false;
    return true;
  });
}

int sparsify_rows(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* columns,
                  const VELTNDArrayDescriptor* row_ends, const VELTNDArrayDescriptor* values,
                  VELTNDArrayDescriptor* out, const sparse_request& request) {
  if (!out) return refuse("VELT Fully Connected Sparsify: out descriptor can't be NULL");
  if (!shape || !columns || !row_ends || !values) return -1;
  return sparsify_places(*shape, *values, *out, request, [&](auto&& put) {
    uint64_t begin = 0;
    if (!is_readable(*columns) || !is_readable(*row_ends)) return false;
    for (size_t row = 0; row < shape->size[1]; ++row) {
      const auto end = static_cast<uint64_t>(ndarray_get_int(*row_ends, (row + 1) * step_of(*row_ends)));
      if (end < begin || end > values->size[0]) return false;
      for (; begin < end; ++begin)
        if (!put(static_cast<uint64_t>(ndarray_get_int(*columns, begin * step_of(*columns))), row, begin)) return false;
    }
    return begin == values->size[0];
  });
}

}  // namespace velt
