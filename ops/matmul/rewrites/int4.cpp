// Quantizes constant weights to 4 bits for devices. Each group of columns has an offset and a scale.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/subgraph.h"
#include "ops/matmul/devices/int4_weights.h"
#include "ops/matmul/rewrites/rewrites.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// The layout of a constant that holds quantized matrices. The tables of offsets and scales of all matrices are stored
// first, and then the codes, aligned to 256 bytes. If `is_tiled`, each matrix has its table directly before its codes.
struct int4_constant_layout final : ComparableParams<int4_constant_layout> {
  int4_matrix matrix;
  uint64_t matrix_count = 1;
  uint64_t element_size = 0;                   // in bytes
  bool is_tiled = false;

  bool operator==(const int4_constant_layout&) const = default;
  // Returns the size in bytes of the table of a matrix, with an offset and a scale for each group. If there are several
  // matrices, each table is padded to a multiple of 64 groups.
  uint64_t table_size() const {
    if (is_tiled) return int4_tile_table_bytes(matrix.n, matrix.k);
    const uint64_t groups = matrix.table_groups();
    return 2 * element_size * (matrix_count == 1 ? groups : align_up(groups, uint64_t{64}));
  }
  uint64_t codes_offset() const { return align_up(matrix_count * table_size(), uint64_t{256}); }
  uint64_t total_size() const {
    return is_tiled ? matrix_count * (table_size() + matrix.code_bytes())
                    : codes_offset() + matrix_count * matrix.code_bytes();
  }
};

// Returns the offset of a matrix in a batch of matrices, in elements. The last two dimensions are those of the
// matrices.
int64_t find_matrix_offset(const ConstantDescriptor& matrices, uint64_t matrix_index) {
  int64_t offset = 0;
  for (size_t i = matrices.rank() - 2; i-- > 0;) {
    const auto size = uint64_t(matrices.shape[i]);
    offset += int64_t(matrix_index % size) * matrices.strides[i];
    matrix_index /= size;
  }
  return offset;
}

// Quantizes all matrices of the weights, which are the only input.
bool generate_int4_constant(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                            const GeneratorParams* record) {
  const auto& layout = static_cast<const int4_constant_layout&>(*record);
  const int4_matrix& matrix = layout.matrix;
  const ConstantDescriptor& weights = inputs[0];
  const auto row_stride = static_cast<size_t>(weights.strides[weights.rank() - 2]);
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{0});
  for (uint64_t i = 0; i < layout.matrix_count; ++i) {
    const std::byte* const source = weights.data + find_matrix_offset(weights, i) * int64_t(layout.element_size);
    if (layout.is_tiled) {
      std::byte* const tables_and_codes = output.data + i * (layout.table_size() + matrix.code_bytes());
      quantize_to_int4_tiles(source, row_stride, matrix.n, matrix.k, tables_and_codes);
    } else {
      std::byte* const table = output.data + i * layout.table_size();
      std::byte* const codes = output.data + layout.codes_offset() + i * matrix.code_bytes();
      quantize_to_int4(weights.data_type, matrix, source, row_stride, codes, table);
    }
  }
  return true;
}

}  // namespace

// Returns a new constant of at least `bytes` bytes for packed weights. It keeps all sizes of the weights except for the
// last one, which is `bytes` divided by all other sizes, and rounded up. For example, 5000 bytes for weights with the
// shape [2, 64, 100] result in the shape [2, 64, 40].
std::unique_ptr<TensorConstant> make_packed_constant(const matmul& op, const Tensor& source, uint64_t bytes) {
  size_list shape = op.input("input1")->shape;
  if (op.transpose_y) std::swap(shape[shape.size() - 1], shape[shape.size() - 2]);
  uint64_t last_size = bytes;
  for (size_t i = 0; i + 1 < shape.size(); ++i) last_size = (last_size - 1) / uint64_t(shape[i]) + 1;
  shape.back() = int64_t(last_size);

  auto packed = std::make_unique<TensorConstant>(source);
  packed->set_name(source.name() + "{repacked_for: " + op.output("output")->name() + "}");
  packed->data_type = untyped_bytes;
  packed->set_shape(std::move(shape));
  return packed;
}

bool has_korv_optimizations(const matmul& op) {
  const uint32_t optimizations = op.owner->options()->get_predefined_optimizations();
  return optimizations == PredefinedOptimization::KORV || optimizations == PredefinedOptimization::KORV_noint4;
}

int32_t get_vxa_generation(const matmul& op) { return get_target_hardware(target_of(op)).vxa_generation; }

// Whether the matrix accelerator (VXA) of the target supports 4-bit weights for the type of "input0". Its second
// generation only supports fp32.
bool grouped_int4_input_type_supported(const matmul& op) {
  const int32_t vxa_generation = get_vxa_generation(op);
  switch (op.input("input0")->data_type) {
    case VELTDataTypeFloat32: return vxa_generation >= 2;
    case VELTDataTypeFloat16:
    case VELTDataTypeBFloat16: return vxa_generation >= 3;
    default: return false;
  }
}

bool matmul_int4_matvec_fusable(const matmul& op) {
  const Tensor &x = *op.input("input0"), &weights = *op.input("input1"), &out = *op.output("output");
  // `KORV_noint4` has the same optimizations, except for this one.
  if (op.owner->options()->get_predefined_optimizations() != PredefinedOptimization::KORV) return false;
  if (op.large_n_repack || op.transpose_x || op.transpose_y) return false;
  if (!weights.is_constant() || weights.num_elements() <= 0) return false;
  if (x.data_type != weights.data_type || x.data_type != out.data_type) return false;
  return out.shape.back() % int64_t(int4_matrix::group_size) == 0 && grouped_int4_input_type_supported(op);
}

namespace {

// Chooses the layout that the kernels of the VXA, a matrix accelerator, read. They support blocks of 512 or 1024
// columns, and tiles if N is a multiple of 256 and K of 8.
int4_constant_layout choose_int4_layout(const matmul& op, const Tensor& weights) {
  const size_t rank = weights.rank();
  const int32_t vxa_generation = get_vxa_generation(op);
  const bool has_small_blocks = op.compute_type == VELTDataTypeFloat32 && vxa_generation != 2;
  int4_constant_layout layout;
  layout.matrix = {.n = uint64_t(weights.shape[rank - 1]),
                   .k = uint64_t(weights.shape[rank - 2]),
                   .block_columns = has_small_blocks ? 512u : 1024u};
  for (size_t i = 0; i + 2 < rank; ++i) layout.matrix_count *= uint64_t(weights.shape[i]);
  layout.element_size = element_bytes(weights.data_type);
  const bool fits_in_tiles = layout.matrix.n % 256 == 0 && layout.matrix.k % 8 == 0;
  layout.is_tiled = vxa_generation >= 3 && weights.data_type == VELTDataTypeBFloat16 && fits_in_tiles;
  return layout;
}

uint32_t choose_int4_kernel(const int4_constant_layout& layout, VELTDataType weight_type) {
  if (layout.is_tiled) return KERNEL_KORV_MATMUL_2x2_INDEXED4_VXA3;
  return weight_type == VELTDataTypeFloat32 ? KERNEL_MATMUL_VXA2_GRP_INT4 : KERNEL_MATMUL_VXA3_GRP_INT4_V2;
}

}  // namespace

bool do_use_int4_matvec(matmul& op) {
  const auto* weights = static_cast<const TensorConstant*>(op.input("input1"));
  const auto layout = std::make_shared<int4_constant_layout>(choose_int4_layout(op, *weights));
  auto packed = make_packed_constant(op, *weights, layout->total_size());
  packed->set_generator(generate_int4_constant, {weights->source}, layout);
  if (!layout->is_tiled) fold_vector_bias(op);           // before the kernel is set, as `fold_vector_bias` requires
  op.preset_kernel_id = choose_int4_kernel(*layout, weights->data_type);
  op.set_input("input1", op.owner->add_tensor(std::move(packed)));
  op.group_size_n = int4_matrix::group_size;
  return true;
}

}  // namespace velt::graph_compiler::op
