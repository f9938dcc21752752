#include "ops/pooling/classic/pooling_filter.h"

#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/legacy.h"
#include "kernels/activation/activation.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

// Windows, steps and paddings beyond any image. Sums and products with them still fit.
constexpr uint64_t limit = uint64_t{1} << 31;

bool is_image(const VELTNDArrayDescriptor& d, const char* wrong_layout, const char* illegal) {
  if (d.layout != VELTDataLayoutImageCHW) return refuse<false>(wrong_layout);
  if (validate_ndarray_descriptor(d) != 0 || ndarray_data_size(d) == ~uint64_t{0}) return refuse<false>(illegal);
  return true;
}

// Paddings that are the same on both sides are written in one way; steps and dilations of 0 are 1.
void normalize(pooling_layer_parameters& layer) {
  uint64_t(&pad)[4] = layer.pad;
  if (layer.padding_x == 0 && layer.padding_y == 0 && pad[0] == pad[1] && pad[2] == pad[3]) {
    layer.padding_x = pad[0], layer.padding_y = pad[2];
    std::ranges::fill(pad, 0);
  }
  for (uint64_t* x : {&layer.stride_x, &layer.stride_y, &layer.dilation_x, &layer.dilation_y})
    *x = std::max<uint64_t>(*x, 1);
}

bool check_images(const pooling_layer_parameters& layer, const pooling_function* function) {
  if (!is_image(layer.i_desc, "VELT Pooling: input must be a 3D array\n",
                "VELT Pooling: input descriptor is illegal") ||
      !is_image(layer.o_desc, "VELT Pooling: output must be a 3D array\n",
                "VELT Pooling: output descriptor is illegal"))
    return false;
  if (layer.i_desc.size[2] != layer.o_desc.size[2])
    return refuse<false>("VELT Pooling: input/output channel counts do not match");
  if (layer.i_desc.data_type != layer.o_desc.data_type)
    return refuse<false>("VELT Pooling: input/output types do not match");
  if (layer.kernel_width == 0 || layer.kernel_height == 0)
    return refuse<false>("VELT Pooling: invalid kernel dimensions, should be greater than 0");
  if (layer.kernel_width > 16 || layer.kernel_height > 16)
    log_when_dumping("VELT Pooling: optimized code supports kernel width/height up to 16");
  const bool dilated = layer.dilation_x > 1 || layer.dilation_y > 1;
  return !dilated || (function && function->places != place_use::none) ||
         refuse<false>("VELT Pooling: dilation only supported for VELTPoolingFunctionMax/UnMax");
}

text<120> list_padding(const pooling_layer_parameters& layer) {
  const bool symmetric =
      layer.padding_x || layer.padding_y || !(layer.pad[0] | layer.pad[1] | layer.pad[2] | layer.pad[3]);
  return symmetric ? text<120>("(%zu x %zu)", size_t(layer.padding_x), size_t(layer.padding_y))
                   : text<120>("(left %zu right %zu up %zu down %zu)", size_t(layer.pad[0]),
                               size_t(layer.pad[1]), size_t(layer.pad[2]), size_t(layer.pad[3]));
}

// Fills in the geometry; `given` holds the steps as the caller wrote them.
bool find_windows(pooling_filter& f, const pooling_layer_parameters& given) {
  const pooling_layer_parameters& l = f.layer;
  const bool symmetric = l.padding_x != 0 || l.padding_y != 0;
  const uint64_t numbers[] = {l.kernel_width, l.kernel_height, l.stride_x, l.stride_y, l.dilation_x, l.dilation_y,
                              l.padding_x, l.padding_y, l.pad[0], l.pad[1], l.pad[2], l.pad[3]};
  const auto &in = l.i_desc.size, &out = l.o_desc.size;
  if (std::ranges::any_of(numbers, [](uint64_t x) { return x >= limit; }) ||
      std::max({in[0], in[1], out[0], out[1]}) >= limit)
    return refuse<false>(
        "VELT_POOLING: input size computation wraparound input (%zu x %zu), output (%zu x %zu), stride (%zu x %zu), "
        "padding %s",
        size_t(in[0]), size_t(in[1]), size_t(out[0]), size_t(out[1]), size_t(given.stride_x), size_t(given.stride_y),
        list_padding(l).c_str());
  const uint64_t left = symmetric ? l.padding_x : l.pad[0], top = symmetric ? l.padding_y : l.pad[2];
  f.padded_width = in[0] + left + (symmetric ? left : l.pad[1]);
  f.padded_height = in[1] + top + (symmetric ? top : l.pad[3]);
  const auto axis = [&](size_t k, uint64_t window, uint64_t step, uint64_t dilation, uint64_t before) {
    return window_axis{int64_t(in[k]), int64_t(out[k]),   int64_t(window),
                       int64_t(step),  int64_t(dilation), int64_t(before)};
  };
  f.columns = axis(0, l.kernel_width, l.stride_x, l.dilation_x, left);
  f.rows = axis(1, l.kernel_height, l.stride_y, l.dilation_y, top);
  if (!f.function) return refuse<false>("VELT_POOLING: invalid pooling function");
  if (f.function->places == place_use::follows) return true;
  if ((out[0] - 1) * l.stride_x + 1 > f.padded_width || (out[1] - 1) * l.stride_y + 1 > f.padded_height)
    return refuse<false>(
        "VELT_POOLING: output(%zu x %zu) is larger than input(%zu x %zu) with padding%s.\n stride (%zu x %zu)\n",
        size_t(out[0]), size_t(out[1]), size_t(in[0]), size_t(in[1]), list_padding(l).c_str(), size_t(given.stride_x),
        size_t(given.stride_y));
  return true;
}

bool refuses_slow_path(const pooling_layer_parameters& layer, VELTFlags flags) {
  if (!(flags & VELTFlagsRefuseSlowPath)) return false;
  if (layer.stride_x > 2) return refuse<true>("VELT_POOLING: slow path: stride not in {1,2}");
  return (layer.kernel_width < 2 || layer.kernel_width > 4) &&
         refuse<true>("VELT_POOLING: slow path: kernel size not in {2,3,4}");
}

// Softmax takes no bias.
bool keeps_bias(const pooling_layer_parameters& layer) {
  return layer.bias.data && !is_softmax(layer.activation.function);
}

// Memory for the record, and behind it for the bias.
void* claim_record(const kept_filter_parameters& parameters, size_t size) {
  if (!(parameters.flags & VELTFlagsPreallocatedMemory)) {
    void* const memory = filter_alloc(&parameters, size);
    return memory ? memory : refuse<nullptr>("VELT Pooling: failed to allocate context");
  }
  if (parameters.memory_count != 2)
    return refuse<nullptr>("VELT Pooling: Internal Memory size %zu doesn't match expected %d\n",
                           size_t(parameters.memory_count), 2);
  void* const memory = prealloc_claim_persistent(align_up(size, size_t{4096}), parameters.memory[0]);
  if (memory || parameters.memory[0].measure_only) return memory;
  return refuse<nullptr>("VELT Pooling: claiming pre allocated memory failed");
}

void destroy(filter_record* record) {
  const kept_filter_parameters parameters = static_cast<pooling_filter*>(record)->parameters;
  if (!(parameters.flags & VELTFlagsPreallocatedMemory)) filter_free(&parameters, record);
}

const pooling_filter& as_pool(const filter_record& record) { return static_cast<const pooling_filter&>(record); }

void dump(const filter_record& record, const filter_call&, const char* about) {
  const pooling_layer_parameters& l = as_pool(record).layer;
  details_text details("-C %zu %s%s-K %zu %zu -P %zu %zu -S %zu %zu ", l.i_desc.size[2],
                       describe_planes("-I", l.i_desc, 2).c_str(), describe_planes("-O", l.o_desc, 2).c_str(),
                       l.kernel_width, l.kernel_height, l.padding_x, l.padding_y, l.stride_x, l.stride_y);
  if (const auto function = static_cast<uint32_t>(l.activation.function)) details.append("-A %u ", function);
  details.append("%s  -D %s %s ", find_pooling_function(l.pooling_function)->option,
                 element_name(l.i_desc.data_type).data(), describe_bias(l.bias).c_str());
  dump_line("VELT POOLING PARAMETERS: ", details.c_str(), about, &as_pool(record).parameters);
}

}  // namespace

const filter_family pooling_family = {
    .apply = [](const filter_record& f,
                const filter_call& call) { return pooling_filter_apply_batch(as_pool(f), call, {}); },
    .backward =
        [](const filter_record& f, const filter_call& call, const filter_gradients& g) {
          // The caller's descriptor keeps its sizes.
          VELTNDArrayDescriptor bias = g.bias_delta ? *g.bias_delta : VELTNDArrayDescriptor{};
          return pooling_filter_apply_backward_batch(as_pool(f), call, g, {}, g.bias_delta ? &bias : nullptr);
        },
    .destroy = destroy,
    .dump = dump,
};

// What a small window's factor leaves out where it reaches behind the padding.
static float edge_factor(const window_axis& axis, uint64_t padded, int64_t o) {
  const int64_t covered = static_cast<int64_t>(padded) - o * axis.step;
  const bool at_end = covered < axis.window && axis.out - 1 - o < 16;
  return at_end ? static_cast<float>(axis.window) / static_cast<float>(covered) : 1.0f;
}

void pooling_filter::average_row(float* sums, int64_t row) const {
  if (!function->counts_padding()) {
    const auto lines = static_cast<float>(taps_inside(rows, row).count);
    for (int64_t i = 0; i < columns.out; ++i)
      sums[i] *= 1.0f / (lines * static_cast<float>(taps_inside(columns, i).count));
    return;
  }
  const int64_t all = columns.window * rows.window, room = static_cast<int64_t>(padded_width) - columns.window;
  const float share = 1.0f / static_cast<float>(all), edge = edge_factor(rows, padded_height, row);
  if (is_wide()) {
    const int64_t lines = taps_inside(rows, row).count;
    for (int64_t i = 0; i < columns.out; ++i) {
      const int64_t inside = lines * taps_inside(columns, i).count;
      sums[i] = inside == 0 ? 0 : inside < all ? sums[i] / static_cast<float>(inside) : sums[i] * share;
    }
    return;
  }
  // Few windows reach behind the padding.
  const int64_t plain = room < 0 ? 0 : std::min(columns.out, room / columns.step + 1);
  for (int64_t i = 0; i < plain; ++i) sums[i] = sums[i] * share * edge;
  for (int64_t i = plain; i < columns.out; ++i)
    sums[i] = sums[i] * share * edge_factor(columns, padded_width, i) * edge;
}

pooling_filter* pooling_filter_create(const pooling_layer_parameters* given, const filter_parameters* caller) {
  if (!given) return refuse<nullptr>("VELT Pooling: layer parameters is NULL\n");
  pooling_filter made{};
  made.type = filter_type::pooling;
  made.parameters = copy_filter_parameters(caller);
  made.layer = *given;
  pooling_layer_parameters& layer = made.layer;
  made.function = find_pooling_function(layer.pooling_function);
  if (!check_images(layer, made.function)) return nullptr;
  normalize(layer);
  if (!find_windows(made, *given)) return nullptr;
  // Without padding, both averages are the same, to the last bit.
  if (layer.pooling_function == VELTPoolingFunctionAvgE && !made.has_padding())
    made.function = find_pooling_function(VELTPoolingFunctionAvgI);
  if (!is_floating(layer.i_desc.data_type))
    return refuse<nullptr>("VELT_POOLING: supported input/output data types: float32 float16 bfloat16");
  if (!is_layer_activation(layer.activation.function))
    return refuse<nullptr>("VELT Pooling: unsupported activation function");
  if (refuses_slow_path(layer, made.parameters.flags)) return nullptr;
  const size_t channels = layer.o_desc.size[2];
  const bool has_bias = keeps_bias(layer);
  if (has_bias && layer.bias.size[0] < channels)
    return refuse<nullptr>("VELT Pooling: bias has fewer values than there are channels");
  if (has_bias && !has_element_access(layer.bias))
    return refuse<nullptr>("VELT Pooling: bias data type isn't supported");

  void* const memory =
      claim_record(made.parameters, sizeof(pooling_filter) + (has_bias ? channels * sizeof(float) : 0));
  if (!memory) return nullptr;
  for (VELTNDArrayDescriptor* d : {&layer.i_desc, &layer.o_desc, &layer.bias}) ndarray_fill_default_strides(*d);
  if (has_bias) {
    made.bias = reinterpret_cast<float*>(static_cast<std::byte*>(memory) + sizeof(pooling_filter));
    for (size_t c = 0; c < channels; ++c) made.bias[c] = ndarray_get_float(layer.bias, c * layer.bias.stride[0]);
    layer.bias.data_type = VELTDataTypeFloat32, layer.bias.stride[0] = 1;
  }
  layer.bias.data = made.bias;
  return new (memory) pooling_filter(made);
}

pooling_filter* pooling_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                          const legacy_pooling_parameters& old, const filter_parameters* parameters) {
  if (in.channels != old.in_channels || in.channels != out.channels || in.channels != old.out_channels)
    return refuse<nullptr>("VELT Pooling: input/output channel counts do not match");
  pooling_layer_parameters layer{};
  layer.i_desc = describe(in), layer.o_desc = describe(out);
  layer.kernel_width = old.kernel_width, layer.kernel_height = old.kernel_height;
  layer.stride_x = old.stride_x, layer.stride_y = old.stride_y;
  layer.padding_x = old.padding_x, layer.padding_y = old.padding_y;
  layer.pooling_function = old.pooling_function, layer.activation = old.activation;
  layer.bias = describe(old.bias, VELTDataLayoutVector);
  layer.bias.size[0] = in.channels, layer.bias.stride[0] = 1;
  return pooling_filter_create(&layer, parameters);
}

void turn_column(VELTNDArrayDescriptor& image) {
  std::swap(image.size[0], image.size[1]);
  image.stride[0] = image.stride[1], image.stride[1] *= image.size[0];
}

std::optional<pooling_filter> as_line(const pooling_filter& given) {
  const window_axis &x = given.columns, &y = given.rows;
  const auto is_column = [](const VELTNDArrayDescriptor& image) { return image.size[0] == 1 && image.stride[1] == 1; };
  // Few sums of four elements side by side have an order of their own, and a softmax takes rows.
  const bool is_few =
      given.function->kernel && given.function->kernel->adds && y.window == 4 && y.step == 4 && y.out < 8;
  if (!is_column(given.layer.i_desc) || !is_column(given.layer.o_desc) || x.window != 1 || x.before != 0 ||
      y.out == 1 || is_few || is_softmax(given.layer.activation.function))
    return std::nullopt;
  pooling_filter f = given;
  std::swap(f.rows, f.columns), std::swap(f.padded_width, f.padded_height);
  f.rows.step = 1;
  turn_column(f.layer.i_desc), turn_column(f.layer.o_desc);
  f.is_turned = true;
  return f;
}

bool check_batch_strides(const pooling_filter& filter, const filter_call& call) {
  const auto check = [](size_t stride, const VELTNDArrayDescriptor& image, const char* what) {
    const size_t plane = image.stride[2], channels = image.size[2];
    const auto all = checked_mul(plane, channels);
    return (all && channels <= stride && plane <= stride && *all <= stride) ||
           refuse<false>("VELT Pooling: %s batch stride doesn't make sense (%zu < %zu x %zu)", what, stride, plane,
                         channels);
  };
  return call.batch_size < 2 || (check(call.in_stride, filter.layer.i_desc, "input") &&
                                 check(call.out_stride, filter.layer.o_desc, "output"));
}

}  // namespace velt
