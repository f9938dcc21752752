#include "ops/convolution/devices/network_kernels.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/target.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

namespace velt {
namespace {

enum class operand_types : uint8_t { other, fp32, fp16, mixed, uint4 };      // mixed: fp16 weights between fp32

operand_types types_of(const conv_layer_parameters& layer, const conv_choice& given) {
  const VELTDataType in = layer.i_desc.data_type, weights = layer.w_desc.data_type, out = layer.o_desc.data_type,
                     bias = given.has_bias ? layer.bias.data_type : out;
  const bool is_half = in == VELTDataTypeFloat16 && out == in && bias == in &&
                       (given.compute_type == 0 || given.compute_type == in);
  if (is_half)
    return weights == in                  ? operand_types::fp16
           : weights == VELTDataTypeUInt4 ? operand_types::uint4
                                          : operand_types::other;
  if (in != VELTDataTypeFloat32 || out != in || bias != in) return operand_types::other;
  return weights == in                    ? operand_types::fp32
         : weights == VELTDataTypeFloat16 ? operand_types::mixed
                                          : operand_types::other;
}

// A layer as the rules see it.
struct pool_query {
  const conv_layer_parameters& layer;
  operand_types types;
  int32_t generation;                    // of the VXA
  bool has_extension;
  uint64_t in_width = layer.i_desc.size[0], in_height = layer.i_desc.size[1], inputs = layer.i_desc.size[2],
           width = layer.o_desc.size[0], height = layer.o_desc.size[1], outputs = layer.o_desc.size[2],
           window_width = layer.w_desc.size[0], window_height = layer.w_desc.size[1],
           groups = std::max<uint64_t>(1, layer.groups), x_stride = layer.x_stride, y_stride = layer.y_stride,
           x_dilation = layer.x_dilation, y_dilation = layer.y_dilation;

  bool is_half() const { return types == operand_types::fp16; }
  bool has_pads() const {
    return std::ranges::any_of(pads_of(layer), [](uint64_t pad) { return pad != 0; });
  }
  bool is_dilated() const { return x_dilation > 1 || y_dilation > 1; }
  bool has_steps() const { return x_stride != 1 || y_stride != 1; }
  bool is_row() const { return in_height == 1 && height == 1; }
  bool is_point() const {                // 1 x 1 on a row of the same width
    return in_width == width && is_row() && window_width == 1 && window_height == 1 && !is_dilated() && !has_pads() &&
           !has_steps();
  }
  bool shares_channels(uint64_t least_outputs, uint64_t least_inputs) const {
    return outputs % groups == 0 && inputs % groups == 0 && outputs / groups % least_outputs == 0 &&
           inputs / groups % least_inputs == 0;
  }
  // Tall windows over one channel.
  bool is_tall() const {
    return inputs == 1 && height % 64 == 0 && window_width == 1 && window_height >= 64 && !is_dilated() &&
           groups == 1 && layer.x_padding == 0 && layer.y_padding % 4 == 0 && layer.y_padding < window_height &&
           std::ranges::all_of(layer.pad, [](uint64_t pad) { return pad == 0; }) && !has_steps() &&
           height >= layer.y_padding && in_width == width;
  }
  bool is_depthwise() const { return groups == outputs && groups == inputs; }
  // The id for this generation: 2 and later, 1, or none.
  uint32_t by_generation(uint32_t second, uint32_t first, uint32_t none) const {
    return generation >= 2 ? second : generation == 1 ? first : none;
  }
};

// --- Rules, in the order in which they are asked ---------------------------------------------------------------------

uint32_t match_points_12(const pool_query& q) {
  if (q.width != 12 || !q.is_point() || q.inputs % 8 || q.outputs % 64 || q.groups > 1) return 0;
  switch (q.types) {
    case operand_types::fp16: return q.by_generation(0x12002, 0x11003, 0x10019);
    case operand_types::mixed: return q.by_generation(0x12005, 0x11007, 0);
    case operand_types::uint4: return q.by_generation(0x1200d, 0, 0);
    case operand_types::fp32: return q.generation >= 3 ? 0x13000 : q.by_generation(0x12000, 0x11000, 0);
    default: return 0;
  }
}

uint32_t match_points_32(const pool_query& q) {
  return q.generation <= 0 && q.is_half() && q.width == 32 && q.is_point() && q.shares_channels(4, 1) ? 0x1001d : 0;
}

uint32_t match_points(const pool_query& q) {
  if (!q.is_point()) return 0;
  if (q.types == operand_types::uint4)
    return q.outputs % 64 == 0 && q.groups == 1 && q.generation >= 2 ? 0x1200e : 0;
  if (!q.is_half() || !q.shares_channels(32, 8)) return 0;
  return q.shares_channels(64, 8) ? q.by_generation(0x12009, 0x1100c, 0) : q.by_generation(0x1200a, 0x1100d, 0);
}

uint32_t match_tall(const pool_query& q) {
  if (!q.is_tall()) return 0;
  if (q.width != 12) return q.generation >= 1 && q.is_half() ? 0x1100e : 0;
  if (q.is_half()) return q.generation <= 0 ? 0x1001a : 0x11004;
  return q.generation < 1 ? 0 : q.types == operand_types::mixed ? 0x11009 : 0x11001;
}

uint32_t match_tall_32(const pool_query& q) {
  return q.generation == 0 && q.is_half() && q.width == 32 && q.is_tall() ? 0x1001e : 0;
}

uint32_t match_three_taps(const pool_query& q) {
  if (!q.is_depthwise() || !q.is_row() || q.window_width != 3 || q.window_height != 1 || q.has_pads() || q.has_steps())
    return 0;
  const uint64_t dilation = std::max<uint64_t>(1, q.x_dilation);
  if (q.width == 12 && std::has_single_bit(dilation) && dilation <= 128 && q.in_width == 12 + 2 * dilation)
    return (q.is_half() ? 0x10008u : q.types == operand_types::mixed ? 0x10010u : 0x10000u) +
           static_cast<uint32_t>(std::countr_zero(dilation));
  if (!q.is_half()) return 0;
  return q.groups == 448 && q.generation >= 3 && q.width == 128 && q.layer.activation.function < 3 ? 0x13001 : 0x10018;
}

// Sound, in windows that overlap.
uint32_t match_windows_80(const pool_query& q) {
  if (!q.is_row() || q.inputs > 5 || q.outputs % 64 || q.window_width != 80 || q.window_height != 1 || q.is_dilated() ||
      q.groups > 1 || q.has_pads() || q.x_stride != 40 || q.y_stride != 1)
    return 0;
  if (q.in_width == 1320 && q.width == 32) return q.is_half() ? q.by_generation(0x1200f, 0x11011, 0x1001c) : 0;
  if (q.in_width != 520 || q.width != 12) return 0;
  return q.is_half()                          ? q.by_generation(0x12003, 0x11005, 0x1001b)
         : q.types == operand_types::mixed ? q.by_generation(0x12006, 0x11008, 0)
                                              : q.by_generation(0x12001, 0x11002, 0);
}
uint32_t match_windows_64(const pool_query& q) {
  if (!q.is_half() || q.x_stride != 32 || q.y_stride != 1 || q.width > 128 || q.inputs > 5 || q.outputs % 64 ||
      q.window_width != 64 || q.window_height != 1 || q.is_dilated() || q.groups > 1 || q.has_pads() ||
      q.in_width < 64 || q.width != (q.in_width - 64) / 32 + 1 || q.in_height != q.height)
    return 0;
  return q.height == 1 ? q.by_generation(0x1200b, 0x1100f, 0) : q.by_generation(0x1200c, 0x11010, 0);
}

uint32_t match_grouped_points(const pool_query& q) {
  const VELTActivationFunction code = q.layer.activation.function;
  if (q.groups < 2 || q.width != 12 || !q.is_point() || code == VELTActivationFunctionSoftmax ||
      code == VELTActivationFunctionLogSoftmax)
    return 0;
  if (q.types == operand_types::mixed) return q.shares_channels(64, 8) ? q.by_generation(0x12007, 0x1100a, 0) : 0;
  if (!q.is_half() || !q.shares_channels(32, 8)) return 0;
  return q.shares_channels(64, 8) ? q.by_generation(0x12004, 0x11006, 0x10019)
                                  : q.by_generation(0x12008, 0x1100b, 0x10019);
}

uint32_t match_depthwise(const pool_query& q) {
  if (q.generation < 2 || q.has_extension || !q.is_depthwise() || q.width != q.in_width || q.has_steps() ||
      q.is_dilated())
    return 0;
  const uint64_t taps = q.window_width * q.window_height;
  const bool has_width = q.width == 32 || q.width == 64 || q.width == 128;
  if (q.is_half() && q.layer.x_padding <= 32 && has_width && taps <= 32) return q.generation == 2 ? 0x12010 : 0x13002;
  if (q.types == operand_types::fp32 && q.layer.x_padding <= 16 && q.width % 16 == 0 && taps <= 16)
    return q.generation == 2 ? 0x12011 : 0x13003;
  return 0;
}
uint32_t match_strided_depthwise(const pool_query& q) {
  return q.types == operand_types::fp32 && !q.has_extension && q.generation >= 3 && q.is_depthwise() &&
                 q.groups * q.width * q.height > 15 && q.x_stride == 2 && q.y_stride == 2 && !q.is_dilated() &&
                 q.window_width * q.window_height <= 16
             ? 0x13004
             : 0;
}

// Images with gaps: variants of the same kernels.
uint32_t match_with_gaps(const pool_query& q) {
  constexpr std::pair<uint32_t, uint32_t> variants[] = {
      {0x1100c, 0x11012}, {0x1100d, 0x11013}, {0x12009, 0x12012}, {0x1200a, 0x12013}, {0x1200e, 0x12014}};
  const uint32_t id = match_points(q);
  for (const auto& [packed, with_gaps] : variants)
    if (id == packed) return with_gaps;
  return q.generation == 0 && match_points_32(q) ? 0x1001f : 0;
}

// Elements without gaps. Some weights lie in blocks.
bool is_packed(const VELTNDArrayDescriptor& d) { return weights_pack_width(&d) || ndarray_packed_count(d); }

}  // namespace

uint32_t conv_kernelpool_choose_kernel(const conv_layer_parameters& given_layer, const conv_choice& given) {
  const target_hardware hardware = get_target_hardware(given.target);
  const operand_types types = types_of(given_layer, given);
  if (hardware.host || types == operand_types::other) return 0;
  conv_layer_parameters layer = given_layer;
  fill_default_strides(layer);
  const pool_query q{layer, types, hardware.vxa_generation, hardware.has_matrix_extension > 0};
  const bool has_packed_weights = is_packed(layer.w_desc) && (!given.has_bias || is_packed(layer.bias)),
             is_dense = has_packed_weights && is_packed(layer.i_desc) && is_packed(layer.o_desc);
  if (!is_dense) return given.single_thread && has_packed_weights ? match_with_gaps(q) : 0;
  if (given.single_thread) {
    if (const uint32_t id = match_points_12(q)) return id;
    if (const uint32_t id = match_points_32(q)) return id;
    if (const uint32_t id = match_points(q); id || types == operand_types::uint4) return id;
    for (const auto match : {match_tall, match_tall_32, match_three_taps, match_windows_80, match_windows_64,
                             match_grouped_points})
      if (const uint32_t id = match(q)) return id;
  }
  const uint32_t id = match_depthwise(q);
  return id ? id : match_strided_depthwise(q);
}

// --- What ids mean ---------------------------------------------------------------------------------------------------

namespace {

uint32_t group_of(uint32_t id) {
  struct row { uint32_t first, last, group; };
  constexpr row rows[] = {
      {0x10000, 0x1001f, 256}, {0x11000, 0x11013, 512}, {0x12000, 0x12014, 768}, {0x13000, 0x13004, 1024}};
  for (const auto& [first, last, group] : rows)
    if (id >= first && id <= last) return group;
  return 0;
}

bool writes_half(uint32_t id) {
  struct row { uint32_t first, last; };
  constexpr row rows[] = {{0x10008, 0x1000f}, {0x10018, 0x1001f}, {0x11003, 0x11006}, {0x1100b, 0x11013},
                          {0x12002, 0x12004}, {0x12008, 0x12010}, {0x12012, 0x12014}, {0x13001, 0x13002}};
  return std::ranges::any_of(rows, [&](const row& r) { return id >= r.first && id <= r.last; });
}

}  // namespace

weight_format conv_kernelpool_repack_format(uint32_t id) {
  switch (id) {
    case 0x10019: case 0x1001d: case 0x1001f: return weight_format::fp16_block16;
    case 0x1001b: case 0x1001c: case 0x11005: case 0x1100b: case 0x1100d: case 0x1100f: case 0x11010: case 0x11011:
    case 0x11013: case 0x12003: case 0x12008: case 0x1200a: case 0x1200b: case 0x1200c: case 0x1200f: case 0x12013:
      return weight_format::fp16_block32;
    case 0x11000: case 0x11002: case 0x12000: case 0x12001: case 0x13000: return weight_format::fp32_block32;
    case 0x11003: case 0x11006: case 0x1100c: case 0x11012: case 0x12002: case 0x12004: case 0x12009: case 0x12012:
      return weight_format::fp16_block64;
    case 0x11007: case 0x11008: case 0x1100a: case 0x12005: case 0x12006: case 0x12007:
      return weight_format::fp16_paired64;
    case 0x11009: return weight_format::fp32_dense;
    case 0x1200d: case 0x1200e: case 0x12014: return weight_format::uint4_block64;
    default: return weight_format::none;
  }
}

uint64_t conv_kernelpool_scratch_size(uint32_t id) {
  switch (id) {
    case 0x11002: case 0x11005: case 0x11008: case 0x12001: case 0x12003: case 0x12006: return 12800;
    case 0x1100f: case 0x11010: case 0x1200b: case 0x1200c: return 46080;
    case 0x11011: case 0x1200f: return 25664;
    case 0x1001b: return 1040;
    case 0x1001c: return 2640;
    default: return 0;
  }
}

conv_kernelpool_params conv_kernelpool_make_params(uint32_t id, const conv_layer_parameters& layer,
                                                   const conv_choice& given, uint64_t batch_size) {
  conv_kernelpool_params record{};
  record.group = group_of(id);
  record.layer = pack_conv_layer_parameters(layer);
  record.batch_size = batch_size;
  record.single_thread = given.single_thread;
  record.compute_type = given.compute_type;
  record.has_bias = given.has_bias;
  if (!layer.activation.function) return record;
  const auto fill = [&](auto alpha) {
    for (size_t i = 0; i < sizeof record.activation_alpha; i += sizeof alpha)
      std::memcpy(record.activation_alpha + i, &alpha, sizeof alpha);
  };
  writes_half(id) ? fill(from_float<half>(layer.activation.alpha)) : fill(layer.activation.alpha);
  return record;
}

}  // namespace velt
