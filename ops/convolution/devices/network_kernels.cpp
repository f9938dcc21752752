#include "ops/convolution/devices/network_kernels.h"

#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/ir/kernel_row.h"
#include "graph/runtime/shape_routines.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

namespace velt {
namespace {

enum class operand_types : uint8_t { other, fp32, fp16, mixed, uint4 };      // mixed: fp16 weights between fp32

// What the layers of a kernel have in common; numbers are the width of their output. The rules below tell more.
enum class network_layer : uint8_t {
  points, points_12, points_32, few_points,            // few: output channels
  gaps, gaps_32, few_gaps,                             // points in images with gaps
  groups, few_groups,
  tall, tall_12, tall_32,
  taps, taps_448, any_taps,
  sound_12, sound_32,
  wide, wide_row,
  depthwise, strided
};

struct network_kernel {
  const char* name;                      // null: it has none
  network_layer layer;
  operand_types types;
  weight_format weights = weight_format::none;
  uint64_t scratch = 0;                  // bytes
};

// A kernel's place is its id, counted from the first of its table.
struct network_kernels {
  using enum network_layer;
  using enum operand_types;
  using enum weight_format;

  static constexpr network_kernel of_vectors[] = {
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_1_IMULTIPLE_O12_1_128_K3_1", taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_2_IMULTIPLE_O12_1_128_K3_1", taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_4_IMULTIPLE_O12_1_128_K3_1", taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_8_IMULTIPLE_O12_1_128_K3_1", taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_16_IMULTIPLE_O12_1_128_K3_1", taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_32_IMULTIPLE_O12_1_128_K3_1", taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_64_IMULTIPLE_O12_1_128_K3_1", taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_128_IMULTIPLE_O12_1_128_K3_1", taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_1_IMULTIPLE_O12_1_128_K3_1_FP16", taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_2_IMULTIPLE_O12_1_128_K3_1_FP16", taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_4_IMULTIPLE_O12_1_128_K3_1_FP16", taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_8_IMULTIPLE_O12_1_128_K3_1_FP16", taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_16_IMULTIPLE_O12_1_128_K3_1_FP16", taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_32_IMULTIPLE_O12_1_128_K3_1_FP16", taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_64_IMULTIPLE_O12_1_128_K3_1_FP16", taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_128_IMULTIPLE_O12_1_128_K3_1_FP16", taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_1_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", taps, mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_2_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", taps, mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_4_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", taps, mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_8_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", taps, mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_16_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32",
       taps, mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_32_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32",
       taps, mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_64_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32",
       taps, mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_128_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32",
       taps, mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_MWIDTH_NET_xGROUPS_DS_K_IMULTIPLE_OM_1_128_K3_1_FP16", any_taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_12x1x64OC_x_12x1x8IC_FP16", points_12, fp16, fp16_block16},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_12WIDTH_xI12_128_1_O12_256_1_KVERTICAL_FP16", tall_12, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP16",
       sound_12, fp16, fp16_block32, 1040},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_32WIDTH_NET_xI1320_1_4_O32_1_256_K80_1_S40_1_A_1_FP16",
       sound_32, fp16, fp16_block32, 2640},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_32x1x64OC_x_32x1x8IC_FP16", points_32, fp16, fp16_block16},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_32WIDTH_xI32_128_1_O32_256_1_KVERTICAL_FP16", tall_32, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_32x1x64OC_x_32x1x8IC_FP16_NON_CONTIG_INOUT", gaps_32, fp16, fp16_block16}};
  static constexpr network_kernel of_vxa1[] = {
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12x1x64OC_x_12x1x8IC", points_12, fp32, fp32_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_FP32_xI12_128_1_O12_256_1_KVERTICAL", tall_12, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP32",
       sound_12, fp32, fp32_block32, 12800},
      {nullptr, points_12, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_FP32_xI12_128_1_O12_256_1_KVERTICAL_FP16", tall_12, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP16",
       sound_12, fp16, fp16_block32, 12800},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_S1x1_O12x1x64N_I12x1x8M_K1x1_P0x0x0x0_GK_FP16", groups, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12x1x64OC_x_12x1x8IC_FP32xFP16_TO_FP32", points_12, mixed, fp16_paired64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP32xFP16_TO_FP32",
       sound_12, mixed, fp16_paired64, 12800},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_FP32_xI12_128_1_O12_256_1_KVERTICAL_FP32xFP16_TO_FP32",
       tall_12, mixed, fp32_dense},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_S1x1_O12x1x64N_I12x1x8M_K1x1_P0x0x0x0_GK_FP32xFP16_TO_FP32",
       groups, mixed, fp16_paired64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_S1x1_O12x1x32N_I12x1x8M_K1x1_P0x0x0x0_GK_FP16",
       few_groups, fp16, fp16_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_Mx1x64OC_x_Mx1x8IC_FP16", points, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_Mx1x32OC_x_Mx1x8IC_FP16", few_points, fp16, fp16_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_MWIDTH_NET_FP32_xIM_128_1_OM_256_1_KVERTICAL_FP16", tall, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_S32_1_A_1_FP16", wide_row, fp16, fp16_block32, 46080},
      {"KERNEL_CONV_KERNELPOOL_OSPREY_VXA1_S32_1_A_1_FP16", wide, fp16, fp16_block32, 46080},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_32WIDTH_NET_xI1320_1_4_O32_1_256_K80_1_S40_1_A_1_FP16",
       sound_32, fp16, fp16_block32, 25664},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_Mx1x64OC_x_Mx1x8IC_FP16_NON_CONTIG_INOUT", gaps, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_Mx1x32OC_x_Mx1x8IC_FP16_NON_CONTIG_INOUT", few_gaps, fp16, fp16_block32}};
  static constexpr network_kernel of_vxa2[] = {
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC", points_12, fp32, fp32_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP32",
       sound_12, fp32, fp32_block32, 12800},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP16", points_12, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP16",
       sound_12, fp16, fp16_block32, 12800},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_S1x1_O12x1x64N_I12x1x8M_K1x1_P0x0x0x0_GK_FP16", groups, fp16, fp16_block64},
      {"IR::KERNEL_CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP32xFP16_TO_FP32", points_12, mixed, fp16_paired64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP32xFP16_TO_FP32",
       sound_12, mixed, fp16_paired64, 12800},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_S1x1_O12x1x64N_I12x1x8M_K1x1_P0x0x0x0_GK_FP32xFP16_TO_FP32",
       groups, mixed, fp16_paired64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_S1x1_O12x1x32N_I12x1x8M_K1x1_P0x0x0x0_GK_FP16",
       few_groups, fp16, fp16_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_Mx1x64OC_x_Mx1x8IC_FP16", points, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_Mx1x32OC_x_Mx1x8IC_FP16", few_points, fp16, fp16_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_S32_1_A_1_FP16", wide_row, fp16, fp16_block32, 46080},
      {"KERNEL_CONV_KERNELPOOL_OSPREY_VXA2_S32_1_A_1_FP16", wide, fp16, fp16_block32, 46080},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP16_4BIT_PALETTIZED", points_12, uint4, uint4_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_Mx1x64OC_x_Mx1x8IC_FP16_4BIT_PALETTIZED", points, uint4, uint4_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_32WIDTH_NET_xI1320_1_4_O32_1_256_K80_1_S40_1_A_1_FP16",
       sound_32, fp16, fp16_block32, 25664},
      {"KERNEL_CONV_KERNELPOOL_DEPTHWISE_VXA2_S1x1_FP16", depthwise, fp16},
      {"KERNEL_CONV_KERNELPOOL_DEPTHWISE_VXA2_S1x1_FP32", depthwise, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_Mx1x64OC_x_Mx1x8IC_FP16_NON_CONTIG_INOUT", gaps, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_Mx1x32OC_x_Mx1x8IC_FP16_NON_CONTIG_INOUT", few_gaps, fp16, fp16_block32},
      {nullptr, gaps, uint4, uint4_block64}};
  static constexpr network_kernel of_vxa3[] = {
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA3_12x1x64OC_x_12x1x8IC", points_12, fp32, fp32_block32},
      {"KERNEL_CONV_KERNELPOOL_OSPREY_DEPTHWISE_OW128_IOC448_VXA3", taps_448, fp16},
      {"KERNEL_CONV_KERNELPOOL_DEPTHWISE_VXA3_S1x1_FP16", depthwise, fp16},
      {"KERNEL_CONV_KERNELPOOL_DEPTHWISE_VXA3_S1x1_FP32", depthwise, fp32},
      {"KERNEL_CONV_KERNELPOOL_DEPTHWISE_VXA3_S2x2_FP32", strided, fp32}};

  static constexpr std::span<const network_kernel> by_generation[] = {of_vectors, of_vxa1, of_vxa2, of_vxa3};
};

const network_kernel& find_network_kernel(uint32_t id) {
  return network_kernels::by_generation[(id - first_network_kernel) / network_ids][id % network_ids];
}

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
  bool has_pads() const { return velt::has_pads(layer); }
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
  // The newest kernel that this generation has.
  uint32_t find(network_layer kind) const {
    for (int32_t n = std::min(generation, 3); n >= 0; --n) {
      const auto kernels = network_kernels::by_generation[n];
      const auto found = std::ranges::find_if(
          kernels, [&](const network_kernel& kernel) { return kernel.layer == kind && kernel.types == types; });
      if (found != kernels.end())
        return first_network_kernel + uint32_t(n) * network_ids + static_cast<uint32_t>(found - kernels.begin());
    }
    return 0;
  }
};

// --- Rules, in the order in which they are asked ---------------------------------------------------------------------

uint32_t match_points_12(const pool_query& q) {
  const bool fits = q.width == 12 && q.is_point() && q.inputs % 8 == 0 && q.outputs % 64 == 0 && q.groups <= 1;
  return fits ? q.find(network_layer::points_12) : 0;
}

uint32_t match_points_32(const pool_query& q, bool has_gaps = false) {
  const bool fits = q.generation == 0 && q.width == 32 && q.is_point() && q.shares_channels(4, 1);
  return fits ? q.find(has_gaps ? network_layer::gaps_32 : network_layer::points_32) : 0;
}

uint32_t match_points(const pool_query& q, bool has_gaps = false) {
  if (!q.is_point()) return 0;
  if (q.types == operand_types::uint4 ? q.outputs % 64 == 0 && q.groups == 1 : q.shares_channels(64, 8))
    return q.find(has_gaps ? network_layer::gaps : network_layer::points);
  return q.shares_channels(32, 8) ? q.find(has_gaps ? network_layer::few_gaps : network_layer::few_points) : 0;
}

uint32_t match_tall(const pool_query& q) {
  if (!q.is_tall()) return 0;
  if (q.width == 12) return q.find(network_layer::tall_12);
  const uint32_t id = q.find(network_layer::tall);
  return id || q.width != 32 ? id : q.find(network_layer::tall_32);
}

uint32_t match_three_taps(const pool_query& q) {
  if (!q.is_depthwise() || !q.is_row() || q.window_width != 3 || q.window_height != 1 || q.has_pads() || q.has_steps())
    return 0;
  const uint64_t dilation = std::max<uint64_t>(1, q.x_dilation);
  if (q.width == 12 && std::has_single_bit(dilation) && dilation <= 128 && q.in_width == 12 + 2 * dilation)
    return q.find(network_layer::taps) + static_cast<uint32_t>(std::countr_zero(dilation));
  const bool is_known = q.groups == 448 && q.generation >= 3 && q.width == 128 && q.layer.activation.function < 3;
  return q.find(is_known ? network_layer::taps_448 : network_layer::any_taps);
}

// Sound, in windows that overlap.
uint32_t match_windows_80(const pool_query& q) {
  if (!q.is_row() || q.inputs > 5 || q.outputs % 64 || q.window_width != 80 || q.window_height != 1 || q.is_dilated() ||
      q.groups > 1 || q.has_pads() || q.x_stride != 40 || q.y_stride != 1)
    return 0;
  if (q.in_width == 1320 && q.width == 32) return q.find(network_layer::sound_32);
  return q.in_width == 520 && q.width == 12 ? q.find(network_layer::sound_12) : 0;
}
uint32_t match_windows_64(const pool_query& q) {
  if (q.x_stride != 32 || q.y_stride != 1 || q.width > 128 || q.inputs > 5 || q.outputs % 64 || q.window_width != 64 ||
      q.window_height != 1 || q.is_dilated() || q.groups > 1 || q.has_pads() || q.in_width < 64 ||
      q.width != (q.in_width - 64) / 32 + 1 || q.in_height != q.height)
    return 0;
  return q.find(q.height == 1 ? network_layer::wide_row : network_layer::wide);
}

uint32_t match_grouped_points(const pool_query& q) {
  const VELTActivationFunction code = q.layer.activation.function;
  if (q.groups < 2 || q.width != 12 || !q.is_point() || code == VELTActivationFunctionSoftmax ||
      code == VELTActivationFunctionLogSoftmax || !q.shares_channels(32, 8))
    return 0;
  if (q.generation == 0) return q.find(network_layer::points_12);
  return q.find(q.shares_channels(64, 8) ? network_layer::groups : network_layer::few_groups);
}

uint32_t match_depthwise(const pool_query& q) {
  if (q.has_extension || !q.is_depthwise() || q.width != q.in_width || q.has_steps() || q.is_dilated()) return 0;
  const uint64_t taps = q.window_width * q.window_height;
  const bool fits = q.is_half() ? q.layer.x_padding <= 32 && taps <= 32 &&
                                      (q.width == 32 || q.width == 64 || q.width == 128)
                                : q.layer.x_padding <= 16 && taps <= 16 && q.width % 16 == 0;
  return fits ? q.find(network_layer::depthwise) : 0;
}
uint32_t match_strided_depthwise(const pool_query& q) {
  const bool fits = !q.has_extension && q.is_depthwise() && q.groups * q.width * q.height > 15 && q.x_stride == 2 &&
                    q.y_stride == 2 && !q.is_dilated() && q.window_width * q.window_height <= 16;
  return fits ? q.find(network_layer::strided) : 0;
}

}  // namespace

uint32_t conv_kernelpool_choose_kernel(const conv_layer_parameters& given_layer, const conv_choice& given) {
  const target_hardware hardware = get_target_hardware(given.target);
  const operand_types types = types_of(given_layer, given);
  if (hardware.host || types == operand_types::other) return 0;
  conv_layer_parameters layer = given_layer;
  fill_default_strides(layer);
  const pool_query q{layer, types, hardware.vxa_generation, hardware.has_matrix_extension > 0};
  if (!is_dense(layer.w_desc) || (given.has_bias && !is_dense(layer.bias))) return 0;
  if (!is_dense(layer.i_desc) || !is_dense(layer.o_desc)) {
    if (!given.single_thread) return 0;
    const uint32_t id = match_points(q, true);
    return id ? id : match_points_32(q, true);
  }
  if (given.single_thread) {
    if (const uint32_t id = match_points_12(q)) return id;
    if (const uint32_t id = match_points_32(q)) return id;
    if (const uint32_t id = match_points(q); id || types == operand_types::uint4) return id;
    for (const auto match : {match_tall, match_three_taps, match_windows_80, match_windows_64, match_grouped_points})
      if (const uint32_t id = match(q)) return id;
  }
  const uint32_t id = match_depthwise(q);
  return id ? id : match_strided_depthwise(q);
}

weight_format conv_kernelpool_repack_format(uint32_t id) { return find_network_kernel(id).weights; }
uint64_t conv_kernelpool_scratch_size(uint32_t id) { return find_network_kernel(id).scratch; }

conv_kernelpool_params conv_kernelpool_make_params(uint32_t id, const conv_layer_parameters& layer,
                                                   const conv_choice& given, uint64_t batch_size) {
  conv_kernelpool_params record{};
  record.group = 256 * ((id - first_network_kernel) / network_ids + 1);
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
  if (layer.o_desc.data_type == VELTDataTypeFloat16) fill(from_float<half>(layer.activation.alpha));
  else fill(layer.activation.alpha);
  return record;
}

namespace {

constexpr auto network_rows = [] {
  using all = network_kernels;
  std::array<KernelRow, std::size(all::of_vectors) + std::size(all::of_vxa1) + std::size(all::of_vxa2) +
                             std::size(all::of_vxa3)> rows;
  size_t count = 0;
  uint32_t first = first_network_kernel;
  for (const auto kernels : all::by_generation) {
    for (uint32_t id = first; const network_kernel& kernel : kernels)
      rows[count++] = {{id++, kernel.name}, nullptr, deduce_leading_dimension};
    first += network_ids;
  }
  return rows;
}();

}  // namespace

extern const std::span<const KernelRow> network_convolution_kernels = network_rows;

}  // namespace velt
