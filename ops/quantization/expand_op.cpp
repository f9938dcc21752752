#include "ops/quantization/expand_op.h"

#include "graph/compiler/rewrite.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/expand.h"
#include "ops/quantization/records.h"
#include "qef/shape_rule_parts.h"

#include <algorithm>
#include <bit>

namespace velt::graph_compiler::op {
namespace {

bool generate_depalettized(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                           const GeneratorParams*) {
  return depalettize(view_of(output), view_of(inputs[0]), view_of(inputs[1])) == 0;
}
bool generate_dense(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                    const GeneratorParams*) {
  return expand_sparse(view_of(output), view_of(inputs[0]), inputs[1].data, tensor_storage_byte_size(inputs[1])) == 0;
}

ConstantSource::pointer get_constant_source(const Operation& op, const char* name) {
  return static_cast<const TensorConstant*>(op.input(name))->source;
}

// Kernel ids, indexed by the number of bits of a palette index. 0 if no kernel supports this number.
constexpr uint32_t depalettize_kernels[9] = {0,
                                             KERNEL_BLOCK_DEPALETTIZE_UINT1_GENERIC,
                                             KERNEL_BLOCK_DEPALETTIZE_UINT2_GENERIC,
                                             KERNEL_BLOCK_DEPALETTIZE_UINT3_GENERIC,
                                             KERNEL_BLOCK_DEPALETTIZE_UINT4_GENERIC,
                                             0,
                                             KERNEL_BLOCK_DEPALETTIZE_UINT6_GENERIC,
                                             0,
                                             KERNEL_BLOCK_DEPALETTIZE_UINT8_GENERIC};

}  // namespace

// --- Palettized weights ----------------------------------------------------------------------------------------------

std::unique_ptr<Operation> block_depalettize::clone_decompression() const {
  // Clones of this operation are used to decompress single rows, so the indices of each row must begin at a byte
  // boundary.
  const bool has_index_stream = input("lut")->rank() == 1;
  const Tensor& rows = has_index_stream ? *output("output") : *input("input");
  const int64_t row_length = rows.num_elements() / rows.shape[0];
  if (row_length * int64_t(index_bits()) % 8 != 0) return nullptr;
  auto copy = make_internal_op<block_depalettize>(kind, location);
  copy->block_sizes = block_sizes;
  copy->vector_axis = vector_axis;
  return copy;
}

std::string block_depalettize::to_string() const {
  std::string text = std::string(output("output")->name()) + " = block_depalettize(input=" +
                     std::string(input("input")->name()) + ", lut=" + std::string(input("lut")->name());
  if (vector_axis != -1) text += ", vector_axis=" + std::to_string(vector_axis);
  return text + ")";
}

uint64_t block_depalettize::index_bits() const {
  const Tensor& lookup_table = *input("lut");
  if (lookup_table.rank() != 1) return element_bits(input("input")->data_type);
  const auto entry_count = uint64_t(lookup_table.shape[0]);
  return uint64_t(std::countr_zero(entry_count));
}

// Checks that kernels support the types of the lookup table "lut" and of the indices "input". Then checks the shapes,
// which depend on whether there is a single table. Returns 0, or 1 after logging an error.
int block_depalettize::validate() {
  const Tensor &indices = *input("input"), &table = *input("lut"), &out = *output("output");
  if (table.data_type != out.data_type) return reject(*this, unsupported, "lut type must match output type");
  const bool has_supported_type =
      is_floating(table.data_type) || is_one_of(table.data_type, {VELTDataTypeInt8, VELTDataTypeUInt8});
  if (!has_supported_type) return reject(*this, unsupported, "unsupported lut data type");
  constexpr VELTDataType unsigned_integer = 0x40000;           // the bit of a type code that unsigned integers have
  const uint32_t bits = element_bits(indices.data_type);
  if ((indices.data_type & unsigned_integer) == 0 || bits > 8 || depalettize_kernels[bits] == 0)
    return reject(*this, unsupported, "unsupported indices data type");
  if (vector_axis != -1 && uint64_t(vector_axis) >= indices.rank())
    return reject(*this, unsupported, "vector_axis is out of range");
  return table.rank() == 1 ? check_single_table() : check_block_tables();
}

// Checks the operands if all indices share a lookup table, whose entries are scalars. "input" is then a vector of bytes
// with an index for each output element, packed without gaps. Returns 0, or 1 after logging an error.
int block_depalettize::check_single_table() {
  const Tensor &indices = *input("input"), &out = *output("output");
  const auto entry_count = uint64_t(input("lut")->shape[0]);
  if (out.has_dynamic_shape())
    return reject(*this, error, "constexpr_lut_to_dense should output a const Tensor with known shape");
  if (!std::has_single_bit(entry_count)) return reject(*this, error, "LUT size must be power of 2");
  const uint64_t bits = index_bits();
  const bool has_kernel = bits <= 8 && depalettize_kernels[bits] != 0;
  if (!has_kernel || bits == 3)                      // 3 bits are only allowed with a table for each block of indices
    return reject(*this, error, "Received unsupported palettization bits. Only { 1, 2, 4, 6, 8 } - bit palettization "
                               "supported.");
  const uint64_t expected_bytes = packed_code_bytes(uint64_t(out.num_elements()), bits);
  if (indices.rank() != 1 || uint64_t(indices.data_size_in_bytes()) != expected_bytes)
    return reject(*this, error, "Shape mismatch in indices. Indices must be one-dimensional and satisfy "
                               "input_size_in_bytes == ceil(output_count * nbits / 8).");
  return 0;
}

// Checks the operands if each block of indices has its own lookup table. "lut" then has the shape [blocks along each
// dimension of "input"..., entries of a table, elements of an entry]. Returns 0, or 1 after logging an error.
int block_depalettize::check_block_tables() {
  const Tensor &indices = *input("input"), &table = *input("lut"), &out = *output("output");
  const size_t rank = indices.rank();
  const uint64_t bits = index_bits();
  if (out.rank() != rank) return reject(*this, unsupported, "output rank != input rank");
  if (table.rank() != rank + 2) return reject(*this, unsupported, "lut rank != input rank + 2");
  const int64_t entry_count = table.shape[rank], vector_length = table.shape[rank + 1];
  if (entry_count != int64_t{1} << bits)
    return reject(*this, unsupported, "lut.shape[-2] (num_palettes=" + QEF::shape_rules::describe(entry_count) +
                                          ") does not match range of indices data type (uint" + std::to_string(bits) +
                                          ")");
  if (vector_axis == -1 && vector_length != 1)
    return reject(*this, unsupported, "vector_axis must be supplied if lut.shape[-1] != 1");
  for (size_t k = 0; k < rank; ++k) {
    const int64_t elements_per_index = int64_t(k) == vector_axis ? vector_length : 1;
    if (indices.shape[k] < 0 || elements_per_index < 0) continue;  // dynamic sizes are checked at run time
    const int64_t expected_size = indices.shape[k] * elements_per_index;
    if (out.shape[k] != expected_size)
      return reject(*this, unsupported, "output->size[" + std::to_string(k) + "]=" + std::to_string(out.shape[k]) +
                                            " != expected_output_size=" + std::to_string(expected_size));
  }
  return 0;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> block_depalettize::constexpr_replace_op() const {
  return fold_to_constant(*this, "constexpr_replaced(" + output("output")->name() + ")", generate_depalettized,
                          {"input", "lut"});
}

int block_depalettize::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  block_depalettize_params params{};
  params.is_single_threaded = has_single_thread_option(*this) ? 1 : 0;
  params.vector_axis = vector_axis == -1 ? uint8_t{0} : uint8_t(vector_axis);
  std::copy_n(block_sizes.begin(), std::min(block_sizes.size(), std::size(params.block_sizes)), params.block_sizes);
  return emit_kernel_call(builder, *this, ir_tensors, depalettize_kernels[index_bits()], params, {"output"},
                          {"input", "lut"});
}

// --- Sparse weights --------------------------------------------------------------------------------------------------

std::string sparse_to_dense::to_string() const {
  return std::string(output("output")->name()) + " = constexpr_sparse_to_dense()";
}

// Checks the types, and that "nonzero_data" has a value for each bit that is set in "mask". Returns 0, or 1 after
// logging an error.
int sparse_to_dense::validate() {
  const Tensor& out = *output("output");
  if (out.has_dynamic_shape())
    return reject(*this, error, "constexpr_sparse_to_dense should output a const Tensor with known shape");
  const bool has_supported_type =
      is_floating(out.data_type) ||
      is_one_of(out.data_type, {VELTDataTypeInt4, VELTDataTypeUInt4, VELTDataTypeInt8, VELTDataTypeUInt8});
  if (!has_supported_type)
    return reject(*this, error, "Unsupported output data type, only {fp32, fp16, bf16, int4, uint4, int8, uint8} "
                               "supported");
  if (input("nonzero_data")->data_type != out.data_type)
    return reject(*this, error, "nonzero_data type does not match output type");
  // Check the mask now. When the constant is written, an error message couldn't name the operation.
  if (!input("mask")->is_constant()) return 0;
  const std::vector<std::byte> mask = get_constant_source(*this, "mask")->materialize();
  const size_t mask_bit_count = std::min(static_cast<size_t>(out.num_elements()), 8 * mask.size());
  const size_t set_bits = count_set_bits(reinterpret_cast<const uint8_t*>(mask.data()), mask_bit_count);
  const size_t nonzero_count = element_count(view_of(*input("nonzero_data")));
  if (set_bits > nonzero_count)
    return reject(*this, error, "constexpr_sparse_to_dense: mask has " + std::to_string(set_bits) +
                                    " bits set, nonzero_data " + std::to_string(nonzero_count) + " values");
  return 0;
}

// No kernel can expand sparse weights at run time, so the operation must be replaced by a constant. This is only
// possible when its operands are constant: they may still have to be folded.
bool sparse_to_dense::must_constexpr_replace() const {
  return input("nonzero_data")->is_constant() && input("mask")->is_constant();
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> sparse_to_dense::constexpr_replace_op() const {
  auto constant = std::make_unique<TensorConstant>(*output("output"));
  constant->attribute_strings = output("output")->attribute_strings;
  constant->set_generator(generate_dense,
                          {get_constant_source(*this, "nonzero_data"), get_constant_source(*this, "mask")});
  return fold_to_constant(*this, std::move(constant));
}

int sparse_to_dense::generate_ir(IR::gen::Builder&, const TensorMap&, TargetUnit) {
  return reject(*this, error, "constexpr_sparse_to_dense should not be in VELT IR");
}

}  // namespace velt::graph_compiler::op
