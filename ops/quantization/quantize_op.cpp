#include "ops/quantization/quantize_op.h"

#include "graph/compiler/rewrite.h"
#include "ops/one_thread.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr const char* scheme_names[] = {"",
                                        "asymmetric",
                                        "asymmetric-preserve-zero",
                                        "symmetric-full",
                                        "symmetric-restricted",
                                        "symmetric-lut",
                                        "asymmetric-integer-zero-point",
                                        ""};

}  // namespace

// Dequantizes a constant when the compiler writes the graph. The inputs are quantized values, scales, and optional zero
// points. Returns false if this fails.
bool generate_dequantized(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                          const GeneratorParams* generator_params) {
  const auto& parameters = *static_cast<const dequantization_parameters*>(generator_params);
  dequantizer args = {.out = view_of(output),
                      .codes = view_of(inputs[0]),
                      .scale = view_of(inputs[1]),
                      .zero_point = {},
                      .table = {},
                      .block_shape = parameters.blocks};
  if (parameters.has_packed_nibbles) args.codes = view_as_nibbles(args.codes);
  if (inputs.size() > 2) args.zero_point = view_of(inputs[2]);
  return dequantize(args) == 0;
}

quantize::quantize(const std::string& name)
    : is_dequantize(name == "dequantize" || name == "kbit_dequantize" || name == "constexpr_blockwise_shift_scale"),
      kbit_style(name != "dequantize" && name != "quantize") {}

std::unique_ptr<Operation> quantize::clone_decompression() const {
  auto copy = make_internal_op<quantize>(kind, location, std::string(kind));
  copy->scheme = scheme;
  copy->block_sizes = block_sizes;
  copy->packed_bits = packed_bits;
  return copy;
}

bool quantize::has_zero_point() const {
  using enum quantization_scheme;
  return scheme != symmetric_full && scheme != symmetric_restricted && scheme != symmetric_lut;
}

Tensor* quantize::find_operand(std::string_view name) const {
  Tensor* const output_operand = find_output(name);
  return output_operand ? output_operand : find_input(name);
}

// Returns the axis that has blocks, or nullopt if no axis or several axes have some. What counts as blocks depends on
// the operator. For `quantize` and `dequantize`, an axis has blocks if there are several scales along it. For all
// others, for which `kbit_style` is set, it has blocks if several elements along it share a scale.
std::optional<quantize::axis_blocks> quantize::blocked_axis() const {
  const Tensor& tensor = float_operand();
  std::optional<axis_blocks> result_axis;
  for (size_t k = 0; k < block_sizes.size(); ++k) {
    const int64_t size = tensor.shape[k];
    const int64_t block_size = block_sizes[k] == 0 ? size : block_sizes[k];
    const bool has_shared_scales = block_size != 1, has_several_scales = block_size != size;
    const bool has_blocks = kbit_style ? has_shared_scales : has_several_scales;
    if (!has_blocks) continue;
    if (result_axis) return {};
    const bool is_dynamic = block_size < 0;
    result_axis = {.axis = k, .block_size = is_dynamic ? 0 : static_cast<uint32_t>(block_size)};
  }
  return result_axis;
}

bool quantize::is_blocked() const {
  for (size_t k = 0; k < block_sizes.size(); ++k)
    if (block_sizes[k] != 0 && block_sizes[k] != float_operand().shape[k]) return true;
  return false;
}

VELTDataType quantize::quantized_type() const {
  const VELTDataType type = quantized_operand().data_type;
  return packed_bits && packed_bits != element_bits(type) ? 0x40000 | packed_bits : type;
}

// Describes the operands, the scheme and the blocks, for which `select_quantization_kernel` chooses a kernel.
uint32_t quantize::select_kernel() const {
  const Tensor* const zero_point = find_operand("zero_point");
  const Tensor* const table = find_input("custom_lut");
  const VELTDataType float_type = float_operand().data_type;
  // If each block covers its whole dimension, there is a single scale, and `is_blocked` returns false. When
  // dequantizing, only an empty list of blocks counts as a single scale. Other lists count as blocks along several
  // axes, unless `blocked_axis` returns an axis.
  const bool has_single_scale = block_sizes.empty() || (!is_dequantize && !is_blocked());
  const auto axis = blocked_axis();
  auto blocks = quantization_kernel_query::along_several_axes;
  if (axis) blocks = quantization_kernel_query::along_one_axis;
  else if (has_single_scale) blocks = quantization_kernel_query::not_blocked;
  // Long blocks are several blocks with more than one element each. If `kbit_style` is set, `blocked_axis` also returns
  // an axis with a single block, so `is_blocked` must check that there are several.
  const bool has_long_blocks = axis && axis->block_size != 1 && is_blocked();
  return select_quantization_kernel({.is_dequantize = is_dequantize,
                                     .kbit_style = kbit_style,
                                     .scheme = scheme,
                                     .input_type = is_dequantize ? quantized_type() : float_type,
                                     .output_type = is_dequantize ? float_type : quantized_type(),
                                     .zero_point_type = zero_point ? zero_point->data_type : no_data_type,
                                     .has_table = table && table->num_elements() == 16 && is_floating(table->data_type),
                                     .blocks = blocks,
                                     .has_long_blocks = has_long_blocks});
}

std::string quantize::describe_blocks() const {
  return block_sizes.empty() ? std::string() : ", blocksize=" + format_list(block_sizes);
}

// Describes the operation by its names of tensors and its parameters, as in "y = dequantize(x=a, scale=s)".
// `kbit_quantize` also computes scales and zero points, so they are on its left side: "[ y, s, z ] =
// kbit_quantize(x=a)". The operators other than `quantize` and `dequantize` have `kbit_style`.
std::string quantize::to_string() const {
  const auto describe_operand = [&](const char* label, const char* name) {
    const Tensor* const tensor = find_operand(name);
    return tensor ? label + std::string(tensor->name()) : std::string();
  };
  const std::string output_name(output("output")->name()), input_text = "x=" + std::string(input("input")->name());
  if (!is_dequantize && kbit_style)
    return "[ " + output_name + describe_operand(", ", "scale") + describe_operand(", ", "zero_point") +
           "] = kbit_quantize(" + input_text + describe_blocks() + describe_operand(", custom_lut=", "custom_lut") +
           ", scheme=" + scheme_names[static_cast<size_t>(scheme)] + ")";
  std::string function = is_dequantize ? "dequantize" : "quantize";
  if (kbit_style) function = "kbit_dequantize";
  return output_name + " = " + function + "(" + input_text + describe_operand(", scale=", "scale") +
         describe_operand(", zero_point=", "zero_point") + describe_blocks() +
         describe_operand(", custom_lut=", "custom_lut") + ")";
}

int quantize::validate() {
  if (select_kernel() == 0 || block_sizes.size() > max_rank)
    return reject(*this, unsupported, "unsupported (de)quantization operation");
  // Constants are dequantized by the compiler, which supports all blocks.
  if (can_fold(*this) || must_constexpr_replace()) return 0;
  const char* const block_error = find_block_error();
  if (block_error) return reject(*this, unsupported, block_error);
  return 0;
}

// Whether all scale blocks along dimension k begin with a whole byte. Returns true if a size is only known at run time.
bool quantize::has_byte_aligned_blocks(size_t k) const {
  const Tensor& in = *input("input");
  // If a byte contains several quantized values, the tensor's last dimension counts bytes.
  const bool counts_bytes = packed_bits != 0 && k + 1 == in.rank();
  const int64_t size = counts_bytes && in.shape[k] >= 0 ? in.shape[k] * 8 / packed_bits : in.shape[k];
  const int64_t block_size = block_sizes[k] == 0 ? size : block_sizes[k];
  const bool is_dynamic = block_size < 0 || in.strides[k] < 0;
  const bool has_single_block = size <= block_size;
  if (is_dynamic || has_single_block) return true;
  const uint32_t bits_per_value = counts_bytes ? packed_bits : element_bits(in.data_type);
  const uint64_t block_bits = static_cast<uint64_t>(block_size) * static_cast<uint64_t>(in.strides[k]) * bits_per_value;
  return block_bits % 8 == 0;
}

// Returns why the target device doesn't support the scale blocks, or null if it does.
const char* quantize::find_block_error() const {
  // The following limits only apply to other devices. Kernels of this library support blocks of any shape.
  if (get_target_hardware(target_of(*this)).is_host) return nullptr;
  using enum quantization_scheme;
  const size_t rank = input("input")->rank();
  const bool needs_aligned_blocks = scheme == symmetric_full || scheme == asymmetric_scale_outside;
  if (needs_aligned_blocks && block_sizes.size() == rank) {
    for (size_t k = 0; k < rank; ++k)
      if (!has_byte_aligned_blocks(k)) return "start of each input block must be byte-aligned";
  }
  const uint32_t kernel = select_kernel();
  const bool supports_any_rank = is_8_bit_quantization_kernel(kernel) || kernel == KERNEL_DEQUANTIZE_GENERIC;
  // The number of dimensions along which several elements share a scale. 0 stands for all elements.
  const auto block_rank = std::ranges::count_if(block_sizes, [](uint32_t size) { return size != 1; });
  if (block_rank > 2 && !supports_any_rank)
    return "VELT currently only supports (de)quantization with blocks of rank 1 or 2";
  return nullptr;
}

bool quantize::can_constexpr_replace() const {
  using enum quantization_scheme;
  return is_dequantize && kbit_style && (scheme == symmetric_full || scheme == asymmetric_scale_outside);
}

bool quantize::must_constexpr_replace() const {
  const auto is_constant = [](const auto& entry) { return entry.second->is_constant(); };
  return std::ranges::all_of(inputs(), is_constant) && can_constexpr_replace() && find_block_error();
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> quantize::constexpr_replace_op() const {
  auto parameters = std::make_shared<dequantization_parameters>();
  std::ranges::copy(block_sizes, parameters->blocks.begin());
  parameters->has_packed_nibbles = packed_bits == 4;
  return fold_to_constant(*this, "constexpr_replaced(" + output("output")->name() + ")", generate_dequantized,
                          {"input", "scale", "zero_point"}, std::move(parameters));
}

// Adds a call of the kernel that computes this operation to the compiled graph. `ir_tensors` maps the operands to
// tensors of this graph. "scale" and "zero_point" are outputs if the kernel computes them itself, and otherwise inputs.
// The kernel's parameters are the block sizes along all dimensions, or along a single axis, depending on the kernel.
int quantize::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const uint32_t kernel = select_kernel();
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, kernel, {"output"}, {"input"});
  for (const char* name : {"scale", "zero_point", "custom_lut"}) {
    if (const Tensor* result = find_output(name)) call.outputs.push_back(ir_tensors.at(result));
    else if (const Tensor* operand = find_input(name)) call.inputs.push_back(ir_tensors.at(operand));
  }
  if (supports_blocks_of_any_shape(kernel)) {
    dequantize_nd_params params{};
    std::ranges::copy(block_sizes, params.block_sizes);
    set_kernel_params(call, *this, params);
  } else {
    // Without an axis that has blocks, a single block covers the last dimension.
    kbit_quantize_params params = {.block_size = no_blocks,
                                   .axis = static_cast<uint32_t>(input("input")->rank()) - 1};
    if (const auto blocks = blocked_axis())
      params = {.block_size = blocks->block_size, .axis = static_cast<uint32_t>(blocks->axis)};
    set_kernel_params(call, *this, params);
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
