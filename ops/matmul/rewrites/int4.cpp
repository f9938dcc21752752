// Quantizes constant weights to 4 bits for devices. Each group of columns has an offset and a scale.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/loop_nest.h"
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

bool generate_int4_constant(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                            const GeneratorParams* record) {
  const auto& layout = static_cast<const int4_constant_layout&>(*record);
  const ConstantDescriptor& weights = inputs[0];
  const size_t rank = weights.rank();
  loop_nest<1> matrix_nest;
  for (size_t i = rank - 2; i-- > 0;) matrix_nest.add_dimension(size_t(weights.shape[i]), {weights.strides[i]});
  const auto row_stride = static_cast<size_t>(weights.strides[rank - 2]);
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{0});
  const int4_matrix& matrix = layout.matrix;
  std::byte* const codes = output.data + layout.codes_offset();
  uint64_t matrix_index = 0;
  for_each_run(matrix_nest, all_runs(matrix_nest), [&](const auto& offset, size_t) {
    const std::byte* matrix_data = weights.data + offset[0] * ptrdiff_t(layout.element_size);
    std::byte* const table = output.data + matrix_index * layout.table_size();
    const uint64_t matrix_codes_offset = matrix_index++ * matrix.code_bytes();
    if (layout.is_tiled)
      quantize_to_int4_tiles(matrix_data, row_stride, matrix.n, matrix.k, table + matrix_codes_offset);
    else quantize_to_int4(weights.data_type, matrix, matrix_data, row_stride, codes + matrix_codes_offset, table);
  });
  return true;
}

}  // namespace

std::unique_ptr<TensorConstant> make_packed_constant(const matmul& op, const Tensor& source, uint64_t bytes) {
  auto packed = std::make_unique<TensorConstant>(source);
  packed->set_name(source.name() + "{repacked_for: " + op.output("output")->name() + "}");
  packed->data_type = 1;
  size_list shape = op.input("input1")->shape;
  if (op.transpose_y) std::swap(shape[shape.size() - 1], shape[shape.size() - 2]);
  for (size_t i = 0; i + 1 < shape.size(); ++i) bytes = (bytes - 1) / uint64_t(shape[i]) + 1;
  shape.back() = int64_t(bytes);
  packed->set_shape(std::move(shape));
  return packed;
}

int32_t get_vxa_generation(const matmul& op) { return get_target_hardware(target_of(op)).vxa_generation; }

// Whether the matrix accelerator (VXA) of the target supports 4-bit weights for the type of "input0". Its second
// generation only supports fp32.
bool grouped_int4_input_type_supported(const matmul& op) {
  const VELTDataType type = op.input("input0")->data_type;
  if (type == VELTDataTypeFloat32) return get_vxa_generation(op) >= 2;
  return get_vxa_generation(op) >= 3 && (type == VELTDataTypeFloat16 || type == VELTDataTypeBFloat16);
}

bool matmul_int4_matvec_fusable(const matmul& op) {
  const Tensor &x = *op.input("input0"), &weights = *op.input("input1"), &out = *op.output("output");
  return op.owner->options()->get_predefined_optimizations() == PredefinedOptimization::KORV && !op.large_n_repack &&
         weights.is_constant() && weights.num_elements() > 0 &&
         out.shape.back() % int64_t(int4_matrix::group_size) == 0 && x.data_type == weights.data_type &&
         x.data_type == out.data_type && grouped_int4_input_type_supported(op) && !op.transpose_x && !op.transpose_y;
}

bool do_use_int4_matvec(matmul& op) {
  const auto* weights = static_cast<const TensorConstant*>(op.input("input1"));
  const size_t rank = weights->rank();
  const int32_t generation = get_vxa_generation(op);
  auto layout = std::make_shared<int4_constant_layout>();
  layout->matrix = {uint64_t(weights->shape[rank - 1]), uint64_t(weights->shape[rank - 2]),
                    op.compute_type == VELTDataTypeFloat32 && generation != 2 ? 512u : 1024u};
  for (size_t i = 0; i + 2 < rank; ++i) layout->matrix_count *= uint64_t(weights->shape[i]);
  layout->element_size = element_bytes(weights->data_type);
  layout->is_tiled = generation >= 3 && layout->matrix.n % 256 == 0 && layout->matrix.k % 8 == 0 &&
                     weights->data_type == VELTDataTypeBFloat16;

  auto packed = make_packed_constant(op, *weights, layout->total_size());
  packed->set_generator(generate_int4_constant, {weights->source}, layout);
  if (!layout->is_tiled) fold_vector_bias(op);
  op.preset_kernel_id = layout->is_tiled                           ? KERNEL_KORV_MATMUL_2x2_INDEXED4_VXA3
                        : weights->data_type == VELTDataTypeFloat32 ? KERNEL_MATMUL_VXA2_GRP_INT4
                                                                    : KERNEL_MATMUL_VXA3_GRP_INT4_V2;
  op.set_input("input1", op.owner->add_tensor(std::move(packed)));
  op.group_size_n = int4_matrix::group_size;
  return true;
}

}  // namespace velt::graph_compiler::op
