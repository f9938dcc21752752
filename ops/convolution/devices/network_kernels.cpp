/*
 * Picks a ready-made device kernel for a convolution layer by comparing the layer's types, shape,
 * window and channel counts with constexpr tables, one table for each VXA generation.
 * conv_kernelpool_choose_kernel gathers the layer's properties and runs the find_..._kernel rules
 * in a fixed order; the first rule that yields a nonzero id wins. That id encodes the table and
 * the row, so the functions for weight format, scratch size and serialized parameters need nothing
 * else to find the kernel again, and they must get an id that was chosen here, not 0. The same
 * tables are flattened at compile time into rows for the runtime, which therefore carry the same
 * ids.
 */
#include "ops/convolution/devices/network_kernels.h"

#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/ir/kernel_info.h"
#include "graph/runtime/shape_routines.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

namespace velt {
namespace {

// mixed: fp32 images and fp16 weights; uint4: fp16 images and 4-bit palette indices
enum class operand_types : uint8_t { other, fp32, fp16, mixed, uint4 };

// The kinds of layers that have kernels. A number at the end of a name is the width of the output, except for
// three_taps_448, where it is the number of channels. The find_..._kernel functions below check all conditions.
enum class layer_kind : uint8_t {
  pointwise, pointwise_12, pointwise_32, few_outputs_pointwise,
  // These kinds are looked up only for images with strides between elements, and
  // find_pointwise_32_kernel and find_pointwise_kernel switch to them when they get
  // image_layout::strided.
  noncontiguous_pointwise, noncontiguous_pointwise_32, few_outputs_noncontiguous_pointwise,
  // Both kinds are for an output width of 12 and at least two groups. They differ in the output
  // channels per group: multiples of 64 for the first, multiples of 32 for the second.
  grouped_pointwise, few_outputs_grouped_pointwise,
  tall_window, tall_window_12, tall_window_32,
  // three_taps stands for a run of eight rows per operand type, one for each dilation, so a lookup
  // of this kind gives only the start of the run.
  three_taps, three_taps_448, three_taps_any_width,
  audio_12, audio_32,
  wide_window, wide_window_row,
  depthwise, strided_depthwise
};

// One row of the tables below. The kind and types are the search key, the name is passed on to the
// runtime's table, and the weights and scratch size are what callers ask for once a kernel is
// chosen.
struct network_kernel {
  const char* name;                      // null if the kernel has no name
  layer_kind kind;
  operand_types types;
  // Rows that leave this out, such as those of three_taps, report weight_format::none to callers
  // of conv_kernelpool_repack_format.
  weight_format weights = weight_format::none;
  uint64_t scratch = 0;                  // scratch memory in bytes
};

// The tables of device kernels that are written for particular networks. A kernel's id is its index in its table, plus
// the first id of the table. Serialized graphs contain these ids, so new kernels must be added at the end of a table.
// If a table has several kernels with the same kind and types, `find_newest_kernel` returns the first one.
struct network_kernels {
  using enum layer_kind;
  using enum operand_types;
  using enum weight_format;

  // Last resort of find_newest_kernel for devices of every generation. The first 24 rows are three
  // runs of eight, for fp32, fp16 and mixed, each in order of dilation from 1 to 128.
  // find_three_taps_kernel adds an offset to the start of a run, so no row may be moved or
  // inserted within one.
  static constexpr network_kernel without_vxa[] = {
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_1_IMULTIPLE_O12_1_128_K3_1", three_taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_2_IMULTIPLE_O12_1_128_K3_1", three_taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_4_IMULTIPLE_O12_1_128_K3_1", three_taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_8_IMULTIPLE_O12_1_128_K3_1", three_taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_16_IMULTIPLE_O12_1_128_K3_1", three_taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_32_IMULTIPLE_O12_1_128_K3_1", three_taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_64_IMULTIPLE_O12_1_128_K3_1", three_taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_FP32_xGROUPS_DS_128_IMULTIPLE_O12_1_128_K3_1", three_taps, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_1_IMULTIPLE_O12_1_128_K3_1_FP16", three_taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_2_IMULTIPLE_O12_1_128_K3_1_FP16", three_taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_4_IMULTIPLE_O12_1_128_K3_1_FP16", three_taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_8_IMULTIPLE_O12_1_128_K3_1_FP16", three_taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_16_IMULTIPLE_O12_1_128_K3_1_FP16", three_taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_32_IMULTIPLE_O12_1_128_K3_1_FP16", three_taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_64_IMULTIPLE_O12_1_128_K3_1_FP16", three_taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_128_IMULTIPLE_O12_1_128_K3_1_FP16", three_taps, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_1_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", three_taps,
       mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_2_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", three_taps,
       mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_4_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", three_taps,
       mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_8_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", three_taps,
       mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_16_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", three_taps,
       mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_32_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", three_taps,
       mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_64_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", three_taps,
       mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_12WIDTH_NET_xGROUPS_DS_128_IMULTIPLE_O12_1_128_K3_1_FP32xFP16_TO_FP32", three_taps,
       mixed},
      {"KERNEL_CONV_KERNELPOOL_HERON_MWIDTH_NET_xGROUPS_DS_K_IMULTIPLE_OM_1_128_K3_1_FP16", three_taps_any_width, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_12x1x64OC_x_12x1x8IC_FP16", pointwise_12, fp16, fp16_block16},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_12WIDTH_xI12_128_1_O12_256_1_KVERTICAL_FP16", tall_window_12, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP16", audio_12, fp16,
       fp16_block32, 1040},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_32WIDTH_NET_xI1320_1_4_O32_1_256_K80_1_S40_1_A_1_FP16", audio_32, fp16,
       fp16_block32, 2640},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_32x1x64OC_x_32x1x8IC_FP16", pointwise_32, fp16, fp16_block16},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_32WIDTH_xI32_128_1_O32_256_1_KVERTICAL_FP16", tall_window_32, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_NEON_32x1x64OC_x_32x1x8IC_FP16_NON_CONTIG_INOUT", noncontiguous_pointwise_32, fp16,
       fp16_block16}};
  // The only table with tall_window rows and with fp32 and mixed rows for tall_window_12, so
  // devices of generations 2 and 3 fall back to it for those layers.
  static constexpr network_kernel vxa1[] = {
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12x1x64OC_x_12x1x8IC", pointwise_12, fp32, fp32_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_FP32_xI12_128_1_O12_256_1_KVERTICAL", tall_window_12, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP32", audio_12, fp32,
       fp32_block32, 12800},
      {nullptr, pointwise_12, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_FP32_xI12_128_1_O12_256_1_KVERTICAL_FP16", tall_window_12, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP16", audio_12, fp16,
       fp16_block32, 12800},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_S1x1_O12x1x64N_I12x1x8M_K1x1_P0x0x0x0_GK_FP16", grouped_pointwise, fp16,
       fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12x1x64OC_x_12x1x8IC_FP32xFP16_TO_FP32", pointwise_12, mixed, fp16_paired64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP32xFP16_TO_FP32", audio_12,
       mixed, fp16_paired64, 12800},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_12WIDTH_NET_FP32_xI12_128_1_O12_256_1_KVERTICAL_FP32xFP16_TO_FP32",
       tall_window_12, mixed, fp32_dense},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_S1x1_O12x1x64N_I12x1x8M_K1x1_P0x0x0x0_GK_FP32xFP16_TO_FP32",
       grouped_pointwise, mixed, fp16_paired64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_S1x1_O12x1x32N_I12x1x8M_K1x1_P0x0x0x0_GK_FP16", few_outputs_grouped_pointwise,
       fp16, fp16_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_Mx1x64OC_x_Mx1x8IC_FP16", pointwise, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_Mx1x32OC_x_Mx1x8IC_FP16", few_outputs_pointwise, fp16, fp16_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_MWIDTH_NET_FP32_xIM_128_1_OM_256_1_KVERTICAL_FP16", tall_window, fp16},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_S32_1_A_1_FP16", wide_window_row, fp16, fp16_block32, 46080},
      {"KERNEL_CONV_KERNELPOOL_OSPREY_VXA1_S32_1_A_1_FP16", wide_window, fp16, fp16_block32, 46080},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_32WIDTH_NET_xI1320_1_4_O32_1_256_K80_1_S40_1_A_1_FP16", audio_32, fp16,
       fp16_block32, 25664},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_Mx1x64OC_x_Mx1x8IC_FP16_NON_CONTIG_INOUT", noncontiguous_pointwise, fp16,
       fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA1_Mx1x32OC_x_Mx1x8IC_FP16_NON_CONTIG_INOUT",
       few_outputs_noncontiguous_pointwise, fp16, fp16_block32}};
  // The only table with uint4 rows. Layers with palette indices thus find no kernel on devices
  // below generation 2, while generation 3 falls back to these rows.
  static constexpr network_kernel vxa2[] = {
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC", pointwise_12, fp32, fp32_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP32", audio_12, fp32,
       fp32_block32, 12800},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP16", pointwise_12, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP16", audio_12, fp16,
       fp16_block32, 12800},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_S1x1_O12x1x64N_I12x1x8M_K1x1_P0x0x0x0_GK_FP16", grouped_pointwise, fp16,
       fp16_block64},
      {"IR::KERNEL_CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP32xFP16_TO_FP32", pointwise_12, mixed,
       fp16_paired64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12WIDTH_NET_xI520_1_4_O12_1_256_K80_1_S40_1_A_1_FP32xFP16_TO_FP32", audio_12,
       mixed, fp16_paired64, 12800},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_S1x1_O12x1x64N_I12x1x8M_K1x1_P0x0x0x0_GK_FP32xFP16_TO_FP32",
       grouped_pointwise, mixed, fp16_paired64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_S1x1_O12x1x32N_I12x1x8M_K1x1_P0x0x0x0_GK_FP16", few_outputs_grouped_pointwise,
       fp16, fp16_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_Mx1x64OC_x_Mx1x8IC_FP16", pointwise, fp16, fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_Mx1x32OC_x_Mx1x8IC_FP16", few_outputs_pointwise, fp16, fp16_block32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_S32_1_A_1_FP16", wide_window_row, fp16, fp16_block32, 46080},
      {"KERNEL_CONV_KERNELPOOL_OSPREY_VXA2_S32_1_A_1_FP16", wide_window, fp16, fp16_block32, 46080},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP16_4BIT_PALETTIZED", pointwise_12, uint4,
       uint4_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_Mx1x64OC_x_Mx1x8IC_FP16_4BIT_PALETTIZED", pointwise, uint4, uint4_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_32WIDTH_NET_xI1320_1_4_O32_1_256_K80_1_S40_1_A_1_FP16", audio_32, fp16,
       fp16_block32, 25664},
      {"KERNEL_CONV_KERNELPOOL_DEPTHWISE_VXA2_S1x1_FP16", depthwise, fp16},
      {"KERNEL_CONV_KERNELPOOL_DEPTHWISE_VXA2_S1x1_FP32", depthwise, fp32},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_Mx1x64OC_x_Mx1x8IC_FP16_NON_CONTIG_INOUT", noncontiguous_pointwise, fp16,
       fp16_block64},
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA2_Mx1x32OC_x_Mx1x8IC_FP16_NON_CONTIG_INOUT",
       few_outputs_noncontiguous_pointwise, fp16, fp16_block32},
      {nullptr, noncontiguous_pointwise, uint4, uint4_block64}};
  // Holds only a few rows, and a device of generation 3 takes the rest from the older tables. The
  // kinds three_taps_448 and strided_depthwise occur nowhere else, so they have no fallback.
  static constexpr network_kernel vxa3[] = {
      {"KERNEL_CONV_KERNELPOOL_HERON_VXA3_12x1x64OC_x_12x1x8IC", pointwise_12, fp32, fp32_block32},
      {"KERNEL_CONV_KERNELPOOL_OSPREY_DEPTHWISE_OW128_IOC448_VXA3", three_taps_448, fp16},
      {"KERNEL_CONV_KERNELPOOL_DEPTHWISE_VXA3_S1x1_FP16", depthwise, fp16},
      {"KERNEL_CONV_KERNELPOOL_DEPTHWISE_VXA3_S1x1_FP32", depthwise, fp32},
      {"KERNEL_CONV_KERNELPOOL_DEPTHWISE_VXA3_S2x2_FP32", strided_depthwise, fp32}};

  // The position in this array is the generation number and also part of each id, so the order is
  // fixed. Another table would also need a higher cap in find_newest_kernel and a larger
  // kernel_count in make_network_rows.
  static constexpr std::span<const network_kernel> by_generation[] = {without_vxa, vxa1, vxa2, vxa3};
};

// Inverts the id computation of find_newest_kernel: the quotient selects the table and the
// remainder selects the row. For example, first_network_kernel_id + 2 * network_ids_per_generation
// + 5 is row 5 of vxa2. Nothing checks the range, so the id must belong to an existing row; 0,
// which means no kernel, is not allowed.
const network_kernel& find_network_kernel(uint32_t id) {
  // This relies on no table having more rows than network_ids_per_generation, or ids of
  // neighboring tables would overlap.
  const uint32_t index = id - first_network_kernel_id, generation = index / network_ids_per_generation;
  return network_kernels::by_generation[generation][index % network_ids_per_generation];
}

// Returns the combination of types for which the tables above have kernels, or `other`.
operand_types operand_types_of(const conv_layer_parameters& layer, const conv_settings& settings) {
  const VELTDataType type = layer.i_desc.data_type, weight_type = layer.w_desc.data_type;
  // Without a bias, the data type in its descriptor is ignored.
  const bool has_same_bias_type = !settings.has_bias || layer.bias.data_type == type;
  // Input, output and bias share one type in all supported combinations; only the weights may
  // differ.
  if (layer.o_desc.data_type != type || !has_same_bias_type) return operand_types::other;
  if (type == VELTDataTypeFloat16) {
    // For fp16 images, a layer that asks for sums in another type is rejected here. For fp32
    // images, the compute type is not consulted.
    const bool allows_fp16_sums = settings.compute_type == no_data_type || settings.compute_type == type;
    if (!allows_fp16_sums) return operand_types::other;
    if (weight_type == VELTDataTypeFloat16) return operand_types::fp16;
    return weight_type == VELTDataTypeUInt4 ? operand_types::uint4 : operand_types::other;
  }
  if (type != VELTDataTypeFloat32) return operand_types::other;
  if (weight_type == VELTDataTypeFloat32) return operand_types::fp32;
  return weight_type == VELTDataTypeFloat16 ? operand_types::mixed : operand_types::other;
}

// The parameters of a layer that decide which kernel supports it.
struct layer_properties {
  // Only a reference is kept, so the layer must outlive this object. It is declared first because
  // the initializers of the fields below read it, and members are initialized in the order of
  // declaration.
  const conv_layer_parameters& parameters;
  operand_types types;
  int32_t generation;                    // generation of the device's VXA (matrix accelerator), or 0
  bool has_sme;
  // Dimension 0 is the width, 1 the height and 2 the channels. A group count of 0 is read as 1, so
  // the rules can divide by groups without a check.
  uint64_t in_width = parameters.i_desc.size[0], in_height = parameters.i_desc.size[1],
           input_channels = parameters.i_desc.size[2], out_width = parameters.o_desc.size[0],
           out_height = parameters.o_desc.size[1], output_channels = parameters.o_desc.size[2],
           window_width = parameters.w_desc.size[0], window_height = parameters.w_desc.size[1],
           groups = std::max<uint64_t>(1, parameters.groups), x_stride = parameters.x_stride,
           y_stride = parameters.y_stride, x_dilation = parameters.x_dilation, y_dilation = parameters.y_dilation;

  // False for uint4 too, although those layers have fp16 images, because the type describes images
  // and weights together.
  bool is_fp16() const { return types == operand_types::fp16; }
  // The qualifier is needed because this member hides the function of the same name in the
  // namespace.
  bool has_pads() const { return velt::has_pads(parameters); }
  // A dilation of 0 counts as none, the same as 1.
  bool is_dilated() const { return x_dilation > 1 || y_dilation > 1; }
  // Unlike with dilation, 0 is not treated as 1 here: any value other than 1 counts as a stride.
  bool has_strides() const { return x_stride != 1 || y_stride != 1; }
  bool is_row() const { return in_height == 1 && out_height == 1; }
  // Whether the window is 1 x 1, without padding, stride or dilation, on images with one row.
  bool is_pointwise_row() const {
    return in_width == out_width && is_row() && window_width == 1 && window_height == 1 && !is_dilated() &&
           !has_pads() && !has_strides();
  }
  // Whether the numbers of channels in a group are multiples of these.
  struct channel_multiples { uint64_t outputs, inputs; };
  // The channels must first divide evenly among the groups, since the quotients would otherwise be
  // rounded down. For example, 192 outputs in 3 groups are 64 per group and meet a multiple of 64,
  // while 200 outputs in 3 groups fail at once because 200 % 3 is 2.
  bool has_channel_multiples(channel_multiples multiples) const {
    return output_channels % groups == 0 && input_channels % groups == 0 &&
           output_channels / groups % multiples.outputs == 0 && input_channels / groups % multiples.inputs == 0;
  }
  // Whether the window has one column and at least 64 rows, for one input channel.
  bool has_tall_window() const {
    if (input_channels != 1 || groups != 1 || window_width != 1 || window_height < 64) return false;
    if (is_dilated() || has_strides() || in_width != out_width || out_height % 64 != 0) return false;
    // Only padding above and below the image is supported, and it must be the same.
    const bool has_asymmetric_padding = std::ranges::any_of(parameters.pad, [](uint64_t pad) { return pad != 0; });
    const uint64_t y_padding = parameters.y_padding;
    // For a window of 128 rows and an output of 256 rows, a padding of 64 is accepted. A padding
    // of 66 is not a multiple of 4, and one of 128 is not below the window height.
    return !has_asymmetric_padding && parameters.x_padding == 0 && y_padding % 4 == 0 && y_padding < window_height &&
           y_padding <= out_height;
  }
  // Every group then has exactly one input and one output channel. A layer with a single channel
  // and one group qualifies as well.
  bool is_depthwise() const { return groups == output_channels && groups == input_channels; }
  // Returns the id of the kernel for the newest generation of the VXA (a matrix accelerator) that the target supports,
  // or 0 if there is none.
  uint32_t find_newest_kernel(layer_kind kind) const {
    const auto supports_layer = [&](const network_kernel& kernel) {
      return kernel.kind == kind && kernel.types == types;
    };
    // Searches from the device's generation down to the table without VXA, since a device can also
    // run the kernels of older generations. Generations above 3 use the vxa3 table. For example,
    // an fp16 layer of kind pointwise_12 on generation 3 finds no row in vxa3, which has that kind
    // only for fp32, and gets row 2 of vxa2.
    for (int32_t candidate = std::min(generation, 3); candidate >= 0; --candidate) {
      const auto kernels = network_kernels::by_generation[candidate];
      // Takes the first matching row, so a row added later with the same kind and types is never
      // returned by this search.
      const auto kernel = std::ranges::find_if(kernels, supports_layer);
      if (kernel == kernels.end()) continue;
      // Each table owns a block of network_ids_per_generation ids, which leaves room to append
      // rows without changing the ids of the next table.
      const uint32_t first_id = first_network_kernel_id + uint32_t(candidate) * network_ids_per_generation;
      return first_id + static_cast<uint32_t>(kernel - kernels.begin());
    }
    return 0;
  }
};

// --- Rules, in the order in which they are tried ---------------------------------------------------------------------

// Each function returns the id of a kernel that supports the layer, or 0 if there is none.
uint32_t find_pointwise_12_kernel(const layer_properties& layer) {
  // Layers with several groups are left to the later rules, which check the channels of each group
  // instead of the totals.
  if (layer.out_width != 12 || !layer.is_pointwise_row() || layer.groups > 1) return 0;
  if (layer.input_channels % 8 != 0 || layer.output_channels % 64 != 0) return 0;
  return layer.find_newest_kernel(layer_kind::pointwise_12);
}

// Whether the images are contiguous. The general pointwise kernels have another version for strided images.
enum class image_layout : uint8_t { contiguous, strided };

uint32_t find_pointwise_32_kernel(const layer_properties& layer, image_layout layout) {
  // Kernels of this kind exist only in the table without VXA. As this rule runs before
  // find_pointwise_kernel for contiguous images, dropping the generation check would let the
  // fallback search pick them on devices with VXA, ahead of the general kernels.
  if (layer.generation != 0 || layer.out_width != 32 || !layer.is_pointwise_row()) return 0;
  // An input multiple of 1 only demands that the input channels divide evenly among the groups.
  if (!layer.has_channel_multiples({.outputs = 4, .inputs = 1})) return 0;
  return layer.find_newest_kernel(layout == image_layout::strided ? layer_kind::noncontiguous_pointwise_32
                                                                  : layer_kind::pointwise_32);
}

uint32_t find_pointwise_kernel(const layer_properties& layer, image_layout layout) {
  if (!layer.is_pointwise_row()) return 0;
  const bool is_strided = layout == image_layout::strided;
  const bool has_palette_indices = layer.types == operand_types::uint4;
  // With palette indices, the number of input channels is not restricted, but there must be a
  // single group. Otherwise the counts per group matter: 128 outputs in 2 groups are 64 each and
  // qualify, while 96 outputs in one group do not and go on to the check for multiples of 32.
  const bool has_many_outputs = has_palette_indices ? layer.output_channels % 64 == 0 && layer.groups == 1
                                                    : layer.has_channel_multiples({.outputs = 64, .inputs = 8});
  if (has_many_outputs)
    return layer.find_newest_kernel(is_strided ? layer_kind::noncontiguous_pointwise : layer_kind::pointwise);
  // Palette layers can pass this check too, but the tables have no uint4 rows for the kinds with
  // few outputs, so the search then returns 0.
  if (!layer.has_channel_multiples({.outputs = 32, .inputs = 8})) return 0;
  return layer.find_newest_kernel(is_strided ? layer_kind::few_outputs_noncontiguous_pointwise
                                             : layer_kind::few_outputs_pointwise);
}

uint32_t find_tall_window_kernel(const layer_properties& layer) {
  if (!layer.has_tall_window()) return 0;
  // A width of 12 is settled here, even if the result is 0; the kernels for other widths are not
  // tried.
  if (layer.out_width == 12) return layer.find_newest_kernel(layer_kind::tall_window_12);
  // The kernels for any width come first and need VXA and fp16. An fp16 layer of width 32 on a
  // device without VXA finds none and gets the kernel for exactly that width.
  if (const uint32_t id = layer.find_newest_kernel(layer_kind::tall_window)) return id;
  return layer.out_width == 32 ? layer.find_newest_kernel(layer_kind::tall_window_32) : 0;
}

// Returns the id of a kernel for depthwise layers with windows of three columns, on images with a single row, or 0 if
// none supports the layer.
uint32_t find_three_taps_kernel(const layer_properties& layer) {
  const bool has_three_taps = layer.window_width == 3 && layer.window_height == 1;
  if (!has_three_taps || !layer.is_depthwise() || !layer.is_row() || layer.has_pads() || layer.has_strides()) return 0;

  // For a width of 12 and all types that get here, there are consecutive kernels for the dilations 1, 2, 4, ..., 128.
  const uint64_t dilation = std::max<uint64_t>(1, layer.x_dilation);
  // The eight rows of a run cover powers of two up to 128, so a dilation such as 3 or 256 goes on
  // to the checks for other widths.
  const bool is_supported_dilation = std::has_single_bit(dilation) && dilation <= 128;
  // Three taps at dilation d span 2 * d + 1 columns, so without padding an output of 12 columns
  // needs 12 + 2 * d input columns. For a dilation of 8, that is 28, and countr_zero(8) = 3
  // selects the fourth row of the run. The sum is valid only if the search succeeds, as 0 plus an
  // offset would look like an id; uint4, which has no such rows, is turned away by
  // find_single_threaded_kernel before this rule.
  if (layer.out_width == 12 && is_supported_dilation && layer.in_width == 12 + 2 * dilation)
    return layer.find_newest_kernel(layer_kind::three_taps) + static_cast<uint32_t>(std::countr_zero(dilation));

  // Compares enum values, so the result depends on the order in which the activation functions are
  // numbered.
  const bool has_simple_activation = layer.parameters.activation.function <= VELTActivationFunctionLeakyReLU;
  // The generation is checked here because the row for 448 channels exists only in vxa3. On an
  // older device, asking for that kind would return 0 instead of reaching the kernel for any
  // width.
  const bool has_dedicated_kernel =
      layer.groups == 448 && layer.generation >= 3 && layer.out_width == 128 && has_simple_activation;
  return layer.find_newest_kernel(has_dedicated_kernel ? layer_kind::three_taps_448 : layer_kind::three_taps_any_width);
}

// Whether a window with a single row moves over at most 5 input channels, such as those of an audio signal.
bool has_audio_window(const layer_properties& layer, uint64_t window_width, uint64_t stride) {
  // A window of one row with a vertical stride of 1 treats rows independently, so the height of
  // the images is left to the callers to check.
  if (layer.window_width != window_width || layer.window_height != 1) return false;
  if (layer.x_stride != stride || layer.y_stride != 1 || layer.is_dilated() || layer.has_pads()) return false;
  return layer.input_channels <= 5 && layer.output_channels % 64 == 0 && layer.groups <= 1;
}

// The two pairs of widths follow from the window: (1320 - 80) / 40 + 1 = 32 and (520 - 80) / 40 +
// 1 = 12. Other widths have no kernel of these kinds.
uint32_t find_audio_80_kernel(const layer_properties& layer) {
  if (!layer.is_row() || !has_audio_window(layer, 80, 40)) return 0;
  if (layer.in_width == 1320 && layer.out_width == 32) return layer.find_newest_kernel(layer_kind::audio_32);
  if (layer.in_width == 520 && layer.out_width == 12) return layer.find_newest_kernel(layer_kind::audio_12);
  return 0;
}

uint32_t find_audio_64_kernel(const layer_properties& layer) {
  constexpr uint64_t window_width = 64, stride = 32, max_width = 128;
  if (!has_audio_window(layer, window_width, stride) || layer.in_height != layer.out_height) return 0;
  // The lower bound on the input width must be checked before the subtraction below, which is
  // unsigned and would wrap around for an image narrower than the window.
  if (layer.in_width < window_width || layer.out_width > max_width) return 0;
  // Counts the windows that fit without padding; leftover columns are dropped. An input width of
  // 160 gives (160 - 64) / 32 + 1 = 4, and so does 170.
  const uint64_t window_count = (layer.in_width - window_width) / stride + 1;
  if (layer.out_width != window_count) return 0;
  // Images with several rows need the other kernel, as the rows of kind wide_window_row are for a
  // height of 1.
  return layer.find_newest_kernel(layer.out_height == 1 ? layer_kind::wide_window_row : layer_kind::wide_window);
}

uint32_t find_grouped_pointwise_kernel(const layer_properties& layer) {
  if (layer.groups < 2 || layer.out_width != 12 || !layer.is_pointwise_row()) return 0;
  const VELTActivationFunction activation = layer.parameters.activation.function;
  const bool has_softmax =
      activation == VELTActivationFunctionSoftmax || activation == VELTActivationFunctionLogSoftmax;
  // Multiples of 32 outputs are the minimum for all branches below; multiples of 64 are told apart
  // afterwards.
  if (has_softmax || !layer.has_channel_multiples({.outputs = 32, .inputs = 8})) return 0;
  // The table without VXA has no grouped kinds, so its kernel for a width of 12 serves grouped
  // layers as well. It is accepted here with 32 outputs per group, while find_pointwise_12_kernel
  // asks for 64 in total.
  if (layer.generation == 0) return layer.find_newest_kernel(layer_kind::pointwise_12);
  const bool has_many_outputs = layer.has_channel_multiples({.outputs = 64, .inputs = 8});
  return layer.find_newest_kernel(has_many_outputs ? layer_kind::grouped_pointwise
                                                   : layer_kind::few_outputs_grouped_pointwise);
}

uint32_t find_depthwise_kernel(const layer_properties& layer) {
  if (layer.has_sme || !layer.is_depthwise() || layer.has_strides() || layer.is_dilated()) return 0;
  // The limit applies to the area of the window: 3 x 3 has 9 taps and fits both limits, while 5 x
  // 5 has 25 and fits only that for fp16.
  const uint64_t width = layer.out_width, tap_count = layer.window_width * layer.window_height,
                 max_tap_count = layer.is_fp16() ? 32 : 16, max_padding = max_tap_count;
  // For fp16, only three widths are accepted; the other types may have any multiple of 16. Mixed
  // and uint4 layers can pass these checks, but no depthwise row has their types, so the search
  // returns 0 for them.
  const bool has_supported_width = layer.is_fp16() ? width == 32 || width == 64 || width == 128 : width % 16 == 0;
  if (!has_supported_width || layer.in_width != width) return 0;
  if (tap_count > max_tap_count || layer.parameters.x_padding > max_padding) return 0;
  return layer.find_newest_kernel(layer_kind::depthwise);
}
uint32_t find_strided_depthwise_kernel(const layer_properties& layer) {
  constexpr uint64_t min_output_size = 16, max_tap_count = 16;
  if (layer.has_sme || !layer.is_depthwise() || layer.is_dilated()) return 0;
  if (layer.x_stride != 2 || layer.y_stride != 2) return 0;
  if (layer.window_width * layer.window_height > max_tap_count) return 0;
  // The product counts all output elements: one channel of 4 x 4 is just enough, while one of 3 x
  // 5 is too small.
  if (layer.groups * layer.out_width * layer.out_height < min_output_size) return 0;
  return layer.find_newest_kernel(layer_kind::strided_depthwise);
}

// Rules for a fixed width come before the general pointwise rule, so that a layer that meets both
// gets the kernel for its width. Changing the order changes which id is stored for such layers.
uint32_t find_single_threaded_kernel(const layer_properties& layer) {
  if (const uint32_t id = find_pointwise_12_kernel(layer)) return id;
  if (const uint32_t id = find_pointwise_32_kernel(layer, image_layout::contiguous)) return id;
  if (const uint32_t id = find_pointwise_kernel(layer, image_layout::contiguous)) return id;
  const bool has_palette_indices = layer.types == operand_types::uint4;
  // All uint4 rows are of pointwise kinds, which have been tried by now. Stopping here also keeps
  // these layers away from find_three_taps_kernel, which assumes that its search succeeds.
  if (has_palette_indices) return 0;
  for (const auto find_kernel : {find_tall_window_kernel, find_three_taps_kernel, find_audio_80_kernel,
                                 find_audio_64_kernel, find_grouped_pointwise_kernel})
    if (const uint32_t id = find_kernel(layer)) return id;
  return 0;
}

}  // namespace

// Returns the id of the device kernel that was written for this kind of layer in a known network, or 0 if there is
// none. Most of these kernels are for a single thread and for contiguous images.
uint32_t conv_kernelpool_choose_kernel(const conv_layer_parameters& original, const conv_settings& settings) {
  const target_hardware hardware = get_target_hardware(settings.target);
  const operand_types types = operand_types_of(original, settings);
  // The host cannot execute these kernels, so it gets none, whatever the layer.
  if (hardware.is_host || types == operand_types::other) return 0;
  // Works on a copy because the defaults are filled in before the checks below. The properties
  // refer to this copy, which lives until the function returns.
  conv_layer_parameters layer = original;
  fill_default_strides(layer);
  // Weights and bias must be contiguous for all kernels here, whereas strided images are still
  // possible for some pointwise layers.
  if (!is_dense(layer.w_desc) || (settings.has_bias && !is_dense(layer.bias))) return 0;
  const layer_properties properties{.parameters = layer,
                                    .types = types,
                                    .generation = hardware.vxa_generation,
                                    .has_sme = hardware.has_matrix_extension > 0};
  const bool has_strided_images = !is_dense(layer.i_desc) || !is_dense(layer.o_desc);
  if (has_strided_images) {
    if (!settings.single_thread) return 0;
    const uint32_t id = find_pointwise_kernel(properties, image_layout::strided);
    // At most one of the two rules can match: the general strided kernels exist only in the VXA
    // tables, and the rule for a width of 32 accepts only devices without VXA.
    return id ? id : find_pointwise_32_kernel(properties, image_layout::strided);
  }
  if (settings.single_thread) {
    const uint32_t id = find_single_threaded_kernel(properties);
    if (id || types == operand_types::uint4) return id;    // the kernels below don't support palette indices
  }
  // Reached with and without the single-thread setting, but only for contiguous images. The
  // strides tell the two rules apart: the first rejects any stride other than 1, the second
  // requires 2 x 2.
  const uint32_t id = find_depthwise_kernel(properties);
  return id ? id : find_strided_depthwise_kernel(properties);
}

// The caller must arrange the weights in this format before the kernel runs; the id must come from
// conv_kernelpool_choose_kernel and not be 0.
weight_format conv_kernelpool_repack_format(uint32_t id) { return find_network_kernel(id).weights; }
uint64_t conv_kernelpool_scratch_size(uint32_t id) { return find_network_kernel(id).scratch; }

// Returns the serialized parameters of a kernel. Devices read them, so numbers such as that of the kernel's group are
// part of the format of graphs.
conv_kernelpool_params conv_kernelpool_make_params(uint32_t id, const conv_layer_parameters& layer,
                                                   const conv_settings& settings, uint64_t batch_size) {
  const uint32_t generation = (id - first_network_kernel_id) / network_ids_per_generation;
  conv_kernelpool_params params{};
  // Gives 256 for the table without VXA, then 512, 768 and 1024 for generations 1 to 3. This is
  // the generation of the kernel's table, which may be older than that of the device.
  params.group = 256 * (generation + 1);
  params.layer = pack_conv_layer_parameters(layer);
  params.batch_size = batch_size;
  params.single_thread = settings.single_thread;
  params.compute_type = settings.compute_type;
  params.has_bias = settings.has_bias;
  // Without an activation, alpha keeps the zeros from the initialization above.
  if (layer.activation.function == 0) return params;
  // Fills the array with copies of alpha, in the type of the output.
  const auto fill_activation_alpha = [&](auto alpha) {
    // The index counts bytes and advances by the size of one value, 2 for half and 4 for float.
    // The size of the array must be a multiple of both, or the last copy would write past its end.
    for (size_t i = 0; i < sizeof params.activation_alpha; i += sizeof alpha)
      std::memcpy(params.activation_alpha + i, &alpha, sizeof alpha);
  };
  // The branches call the lambda with different argument types, which decide both the bytes
  // written and the step of the loop.
  if (layer.o_desc.data_type == VELTDataTypeFloat16) fill_activation_alpha(from_float<half>(layer.activation.alpha));
  else fill_activation_alpha(layer.activation.alpha);
  return params;
}

namespace {

// Returns a row of the runtime's kernel table for each kernel. Devices execute them, so the host only has their names.
constexpr auto make_network_rows() {
  using tables = network_kernels;
  // Must cover exactly the tables in by_generation. The rows are filled at compile time, so a
  // table that is added there but not here makes the build fail on a write past the end of the
  // array.
  constexpr size_t kernel_count = std::size(tables::without_vxa) + std::size(tables::vxa1) + std::size(tables::vxa2) +
                                  std::size(tables::vxa3);
  std::array<KernelInfo, kernel_count> rows;
  size_t row_count = 0;
  for (size_t generation = 0; generation < std::size(tables::by_generation); ++generation) {
    // Ids restart at the table's own block instead of continuing from the previous table, so they
    // match those from find_newest_kernel even though the rows are packed without gaps.
    uint32_t id = first_network_kernel_id + static_cast<uint32_t>(generation) * network_ids_per_generation;
    for (const network_kernel& kernel : tables::by_generation[generation]) {
      // The null pointer takes the place of the function that the host would call. The name may be
      // null as well, for rows without one.
      rows[row_count] = {{id, kernel.name}, nullptr, deduce_leading_dimension};
      ++row_count;
      ++id;
    }
  }
  return rows;
}
// Being constexpr, the rows need no initialization at startup and exist for the whole run, so the
// span below can refer to them.
constexpr auto network_rows = make_network_rows();

}  // namespace

// A const variable at namespace scope has internal linkage by default; extern makes this one
// visible to other source files.
extern const std::span<const KernelInfo> network_convolution_kernels = network_rows;

}  // namespace velt
