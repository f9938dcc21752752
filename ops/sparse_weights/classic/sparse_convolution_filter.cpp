#include "ops/sparse_weights/classic/sparse_convolution_filter.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/layout.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/activation/classic/softmax_sets.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/layer.h"
#include "ops/data_movement/arrange.h"
#include "ops/sparse_weights/convolution_sparsify.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

namespace velt {
namespace {

const sparse_convolution_filter& as_sparse(const filter_record& record) {
  return static_cast<const sparse_convolution_filter&>(record);
}

// --- Creation ------------------------------------------------------------------------------------------------

bool complete_layer(conv_layer_parameters& layer) {
  if (layer.groups > 1)
    return refuse<false>("VELT Sparse Convolution Create: groups for Sparse Convolution is not supported");
  if (layer.x_stride > 1 || layer.y_stride > 1)
    return refuse<false>("VELT Sparse Convolution Create: stride > 1 for Sparse Convolution is not supported");
  // Checked as if the weights were dense ones of that size.
  const VELTNDArrayDescriptor block = layer.w_desc;
  layer.w_desc.layout = VELTDataLayoutConvolutionWeightsOIHW;
  std::fill_n(layer.w_desc.stride, 4, 0);
  const bool is_sound = complete_convolution_layer(layer, convolution_kind::plain);
  layer.w_desc = block;
  if (!is_sound || !check_fused_activation(layer.activation, layer.o_desc)) return false;
  layer.activation = without_channels(layer.activation);
  // As for dense weights, softmax takes no bias.
  if (is_softmax(layer.activation.function)) layer.bias.data = nullptr;
  return is_floating(layer.o_desc.data_type) ||
         refuse<false>("VELT Sparse Convolution Create: only floating-point outputs are supported");
}

bool reads_bias_in_place(const filter_parameters* parameters) {
  return parameters && parameters->flags & VELTFlagsUseClientPtr && !std::getenv("SOLVANE_DB267B4233C11");
}

// The filter, its weights and its bias in one piece of memory.
sparse_convolution_filter* place(const conv_layer_parameters& layer, const filter_parameters* parameters,
                                 const decoded_kernels& kernels) {
  const std::span weights(kernels.weights.all);
  const std::span ends(kernels.weights.ends);
  const size_t span = (layer.o_desc.size[2] - 1) * layer.bias.stride[0] + 1,
               bias = layer.bias.data && !reads_bias_in_place(parameters) ? span * element_bytes(layer.bias.data_type)
                                                                          : 0;
  static_assert(alignof(sparse_convolution_filter) == alignof(size_t) && sizeof(placed_weight) % alignof(size_t) == 0);
  void* const memory = filter_alloc_aligned(
      parameters, 128, sizeof(sparse_convolution_filter) + ends.size_bytes() + weights.size_bytes() + bias);
  if (!memory) return refuse_with_errno<nullptr>("VELT Sparse Convolution create: could not allocate ");
  auto* const filter = new (memory) sparse_convolution_filter{{filter_type::sparse_convolution},
                                                              layer,
                                                              parameters ? *parameters : filter_parameters{},
                                                              kernels.encoding,
                                                              {}};
  auto* const own_ends = reinterpret_cast<size_t*>(filter + 1);
  auto* const own_weights = reinterpret_cast<placed_weight*>(std::ranges::copy(ends, own_ends).out);
  void* const own_bias = std::ranges::copy(weights, own_weights).out;
  filter->weights = {own_weights, own_ends, kernels.encoding && kernels.encoding->has_narrow_sums};
  if (bias) filter->layer.bias.data = std::memcpy(own_bias, layer.bias.data, bias);
  return filter;
}

// --- Calls ---------------------------------------------------------------------------------------------------

view images(const VELTNDArrayDescriptor& d, const void* data, const filter_call& call, size_t stride) {
  view v;
  ndarray_to_last_major(d, v);
  v.data = const_cast<void*>(data);
  return with_batch(v, call.batch_size, stride);
}

view packed_like(view v, VELTDataType type) {
  v.data_type = type;
  ptrdiff_t packed = 1;
  for (size_t k = 0; k < v.rank; packed *= static_cast<ptrdiff_t>(v.size[k++])) v.stride[k] = packed;
  return v;
}

// Images of another type than the kernel's own take a copy.
class own_images {
 public:
  own_images(const view& of, VELTDataType type) : of_(of) {
    if (of.data_type == type) return;
    copy_ = packed_like(of, type);
    memory_.resize(element_count(of) * element_bytes(type));
    copy_.data = memory_.data();
  }
  void load() const {
    if (copy_.rank) copy(copy_, of_);
  }
  void store() const {
    if (copy_.rank) copy(of_, copy_);
  }
  image_planes planes() const {
    const view& v = copy_.rank ? copy_ : of_;
    return {v.data, v.data_type, v.stride[3], v.stride[2], v.stride[1], v.stride[0]};
  }

 private:
  static void copy(const view& to, const view& from) {
    run_copy(*plan_copy(to, from), false, to.data, to.data_type, from.data, from.data_type);
  }
  const view of_;
  view copy_;
  std::vector<std::byte> memory_;
};

int compute(const sparse_convolution_filter& filter, const filter_call& call) {
  const conv_layer_parameters& layer = filter.layer;
  const VELTDataType type = filter.encoding->has_halves ? VELTDataTypeFloat16 : VELTDataTypeFloat32;
  const bool widens = type == VELTDataTypeFloat32;            // which the convolution does itself, and on the way back
  const size_t threads = thread_count_of(filter.parameters);
  view given = images(layer.i_desc, call.in, call, call.in_stride);
  packed_data floats;                                         // that integers stand for
  if (!is_floating(given.data_type)) {
    floats = pack_images(layer.i_desc, call.in, call.in_stride, call.batch_size, threads);
    given = packed_like(given, VELTDataTypeFloat32);
    given.data = const_cast<float*>(floats.data);
  }
  const own_images in(given, widens ? given.data_type : type),
      out(images(layer.o_desc, call.out, call, call.out_stride), widens ? layer.o_desc.data_type : type);
  in.load();
  const size_t outputs = layer.o_desc.size[2];
  std::vector<float> bias(layer.bias.data ? outputs : 0);
  for (size_t i = 0; i < bias.size(); ++i) {
    const float value = ndarray_get_float(layer.bias, i * layer.bias.stride[0]);
    bias[i] = widens ? value : to_float(to_half(value));
  }
  const bool takes_planes = is_softmax(layer.activation.function);
  const int status = convolve({.images = call.batch_size,
                               .inputs = layer.i_desc.size[2],
                               .outputs = outputs,
                               .rows = rows_of(layer),
                               .columns = columns_of(layer),
                               .input = in.planes(),
                               .output = out.planes(),
                               .listed = &filter.weights,
                               .bias = layer.bias.data ? bias.data() : nullptr,
                               .activation = takes_planes ? VELTActivation{} : layer.activation,
                               .threads = threads});
  if (status != 0) return status;
  out.store();
  if (!takes_planes) return 0;
  const view results = images(layer.o_desc, call.out, call, call.out_stride);
  return apply_softmax(layer.activation, 0b11, {results, results}, filter.parameters, threads);
}

int apply_sparse_convolution(const filter_record& record, const filter_call& call) {
  const sparse_convolution_filter& filter = as_sparse(record);
  if (!call.in) return refuse("invalid argument");
  if (!filter.encoding) return -1;
  try {
    if (compute(filter, call) == 0) return 0;
  } catch (const std::bad_alloc&) {
  }
  return refuse_with_errno("VELT Convolution Apply: failed to allocate memory");
}

}  // namespace

const filter_family sparse_convolution_family = {
    .apply = apply_sparse_convolution,
    .destroy = free_filter<sparse_convolution_filter>,
    .dump = [](const filter_record& f, const filter_call&, const char* about) {
      dump_plain_layer(f.type, as_sparse(f).layer, about, as_sparse(f).parameters);
    },
    .summarize = [](const filter_record& f,
                    text<200>& summary) { summarize_convolution(as_sparse(f).layer, summary); }};

sparse_convolution_filter* sparse_convolution_filter_create(const conv_layer_parameters& given,
                                                            const filter_parameters* parameters) {
  conv_layer_parameters layer = given;
  if (!complete_layer(layer)) return nullptr;
  try {
    const decoded_kernels kernels =
        decode_convolution(sparse_convolution_at(layer.w_desc.data), sparse_layer_of(layer));
    return place(layer, parameters, kernels);
  } catch (const std::bad_alloc&) {
    return refuse_with_errno<nullptr>("VELT Sparse Convolution create: could not allocate ");
  }
}

}  // namespace velt
