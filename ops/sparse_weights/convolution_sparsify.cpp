#include "ops/sparse_weights/convolution_sparsify.h"

#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/filter.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "ops/convolution/layer.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

constexpr const char* no_memory = "VELT Convolution Sparse: failed to allocate memory to sparsify COO";
constexpr const char* too_dense = "VELT Convolution Sparsify: weights aren't sparse, most values are non zero";

std::optional<size_t> count_weights(const VELTNDArrayDescriptor& w) {
  std::optional<size_t> count = 1;
  for (size_t k = 0; k < 4; ++k) count = checked_mul(count, w.size[k]);
  return count;
}

// Types of which all values can be kept.
bool has_sparse_type(const VELTNDArrayDescriptor& w) {
  return w.data_type == VELTDataTypeFloat32 || w.data_type == VELTDataTypeFloat16;
}

// All weights that are not zero. False when these are more than half of them.
bool list_weights(const VELTNDArrayDescriptor& given, kernel_lists& lists) {
  const VELTNDArrayDescriptor w = ndarray_with_strides(given);
  const element_conversion widen(w.data_type, VELTDataTypeFloat32);
  const size_t width = w.size[0], most = *count_weights(w) / 2;
  std::vector<float> row(width);
  for (uint32_t o = 0; o < w.size[3]; ++o) {
    for (uint32_t i = 0; i < w.size[2]; ++i)
      for (uint32_t y = 0; y < w.size[1]; ++y) {
        const size_t first = o * w.stride[3] + i * w.stride[2] + y * w.stride[1];
        const std::byte* const from = element_ptr(w, first);
        if (w.stride[0] == 1) widen.run(width, from, row.data());
        else widen.tile(1, width, from, w.stride[0], row.data(), width);
        for (uint32_t x = 0; x < width; ++x)
          if (!(row[x] == 0)) lists.all.push_back({i, y, x, row[x]});
      }
    if (lists.all.size() > most) return false;
    lists.ends.push_back(lists.all.size());
  }
  return true;
}

void describe_weights(const VELTNDArrayDescriptor& w, VELTNDArrayDescriptor& out) {
  out.layout = VELTDataLayoutConvolutionWeightsSparse;
  out.data_type = w.data_type;
  std::copy_n(w.size, 4, out.size);
}

int encode(const conv_layer_parameters& layer, const VELTNDArrayDescriptor& dense, const sparsify_request& request) {
  kernel_lists lists;
  if (!list_weights(dense, lists)) return request.is_trial ? -1 : refuse(too_dense);
  request.out->stride[1] = lists.all.size();
  sparse_layer as_seen = sparse_layer_of(layer);
  as_seen.dense_bytes = *count_weights(layer.w_desc) * element_bytes(layer.w_desc.data_type);       // without gaps
  if (layer.o_desc.size[2] != as_seen.outputs) return -1;
  const bool narrow_sums = request.parameters && keeps_narrow_sums(*request.parameters),
             has_unknown_sizes = request.options && *static_cast<const uint8_t*>(request.options) & 1;
  return encode_convolution(as_seen, lists, narrow_sums, has_unknown_sizes, request) ? 0 : -1;
}

// Puts values into dense weights. False for places outside.
bool spread(const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& values,
            const VELTNDArrayDescriptor& dense) {
  const size_t step = std::max<size_t>(indices.stride[0], 4),         // a packed list may say 1
               value_step = std::max<size_t>(values.stride[0], 1);
  for (size_t k = 0; k < values.size[0]; ++k) {
    size_t place = 0;
    for (size_t i = 0; i < 4; ++i) {
      const auto index = static_cast<uint64_t>(ndarray_get_int(indices, k * step + i));
      if (index >= dense.size[3 - i]) return false;
      place = place * dense.size[3 - i] + index;
    }
    ndarray_set_float(dense, place, ndarray_get_float(values, k * value_step));
  }
  return true;
}

}  // namespace

sparse_layer sparse_layer_of(const conv_layer_parameters& layer) {
  const auto [left, right, top, bottom] = pads_of(layer);
  return {.weights = layer.w_desc.data_type,
          .input = layer.i_desc.data_type,
          .output = layer.o_desc.data_type,
          .bias = layer.bias.data ? layer.bias.data_type : 0,
          .inputs = layer.w_desc.size[2],
          .outputs = layer.w_desc.size[3],
          .rows = rows_of(layer),
          .columns = columns_of(layer),
          .padded_height = layer.i_desc.size[1] + top + bottom,
          .padded_width = layer.i_desc.size[0] + left + right};
}

int convolution_sparsify(const conv_layer_parameters* layer, const sparsify_request& request) {
  if (!request.out) return refuse("VELT Convolution Sparsify: out descriptor can't be NULL");
  if (!layer || !layer->w_desc.data) return refuse("VELT Convolution Sparsify: layer has no weights");
  describe_weights(layer->w_desc, *request.out);
  if (!has_sparse_type(layer->w_desc) || !count_weights(layer->w_desc)) return -1;
  try {
    return encode(*layer, layer->w_desc, request);
  } catch (const std::bad_alloc&) {
    return refuse(no_memory);
  }
}

int convolution_sparsify_sparse_coo(const conv_layer_parameters* layer, const VELTNDArrayDescriptor* indices,
                                    const VELTNDArrayDescriptor* values, const sparsify_request& request) {
  if (!request.out) return refuse("VELT Convolution Sparsify: out descriptor can't be NULL");
  const auto is_readable = [](const VELTNDArrayDescriptor* d) { return d && d->data && has_element_access(*d); };
  if (!layer || !is_readable(indices) || !is_readable(values))
    return refuse("VELT Convolution Sparsify: layer has no weights");
  describe_weights(layer->w_desc, *request.out);
  const auto count = count_weights(layer->w_desc);
  if (values->size[0] == 0) return refuse("VELT Convolution Sparse: Number of nonzeros is 0");
  if (!count || !has_sparse_type(layer->w_desc)) return -1;
  if (values->size[0] > *count / 2) return refuse(too_dense);
  if (indices->stride[0] == 1 && get_global_config().parameter_dumps)
    refuse("VELT Fully Convolution Sparse COO: probably wrong stride size %zu", indices->stride[0]);
  try {
    std::vector<float> memory(*count);                       // enough for either type
    VELTNDArrayDescriptor dense = layer->w_desc;
    dense.layout = VELTDataLayoutConvolutionWeightsOIHW;
    std::fill_n(dense.stride, 4, 0);
    dense.data = memory.data();
    dense.data_scale = 1;
    dense.data_bias = 0;
    return spread(*indices, *values, dense) ? encode(*layer, dense, request) : -1;
  } catch (const std::bad_alloc&) {
    return refuse(no_memory);
  }
}

}  // namespace velt
