#include "ops/matvec/matvec_op.h"

#include "foundation/layout.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/ir/options.h"
#include "ops/data_movement/static_copy.h"
#include "ops/matmul/back_end.h"
#include "ops/matvec/records.h"

namespace velt::graph_compiler::op {
namespace {

uint64_t get_byte_count(uint64_t element_count, const Tensor& tensor) {
  return element_count * get_data_size(tensor.data_type);
}

}  // namespace

std::string matvec::to_string() const {
  std::string text = output("output")->name() + " = matvec(A=" + input("matrix")->name() +
                     ", x=" + input("vector")->name() + ", transpose=" + std::to_string(transpose);
  if (const Tensor* bias = find_input("bias")) text += ", bias=" + bias->name();
  return text + ")";
}

// Checks the shapes, strides and types of the operands. Negative sizes are only known at run time, and match any size.
// Returns 0, or another value after logging an error.
int matvec::validate() {
  const Tensor &w = *input("matrix"), &x = *input("vector"), &out = *output("output");
  const auto fail = [&](uint32_t level, const char* text) { return reject(*this, level, text); };
  const auto are_known_and_different = [](int64_t a, int64_t b) { return a >= 0 && b >= 0 && a != b; };
  const char* const shape_error = "matvec op detected unexpected tensor shapes";
  if (w.has_dynamic_shape()) return fail(MessageLevel::unsupported, "matvec op does not support dynamic shaped matrix");
  if (w.rank() != 2) return fail(MessageLevel::error, shape_error);
  if (x.rank() == 0 || out.rank() == 0)
    return fail(MessageLevel::error, "matvec op requires vector and output with ranks >= 1");
  if (x.rank() != out.rank() || are_known_and_different(x.shape.back(), inner_size()) ||
      are_known_and_different(out.shape.back(), outer_size()))
    return fail(MessageLevel::error, shape_error);
  for (size_t i = 0; i + 1 < x.rank(); ++i)
    if (are_known_and_different(x.shape[i], out.shape[i])) return fail(MessageLevel::error, shape_error);
  if (w.strides[1] != 1 || x.strides.back() != 1)
    return fail(MessageLevel::unsupported, "matvec op requires final dimension to have stride 1");
  const Tensor* const bias = find_input("bias");
  const bool is_bias_valid = !bias || (bias->rank() == 1 && is_floating(bias->data_type) &&
                                       !are_known_and_different(bias->shape[0], outer_size()));
  if (!is_bias_valid) return fail(MessageLevel::error, "matvec op detected incompatible tensor shape for bias");
  // bf16 occurs if a graph is converted to compute in bf16. For bf16 models, the reader creates a matmul instead.
  if (!is_floating(w.data_type) || !is_floating(x.data_type))
    return fail(MessageLevel::unsupported, "matvec op requires input types to be FP16 or FP32");
  if (!is_floating(out.data_type))
    return fail(MessageLevel::unsupported, "matvec op requires output type to be FP16 or FP32");
  return 0;
}

// Encoded sparse weights have no matrix shape, so the sizes are taken from the vector and the output.
int64_t matvec::inner_size() const {
  return sparse_encoding_id ? input("vector")->shape.back() : input("matrix")->shape[transpose ? 0 : 1];
}
int64_t matvec::outer_size() const {
  return sparse_encoding_id ? output("output")->shape.back() : input("matrix")->shape[transpose ? 1 : 0];
}

bool matvec::has_dynamic_size() const {
  return input("vector")->has_dynamic_shape() || input("matrix")->has_dynamic_shape() ||
         output("output")->has_dynamic_shape();
}

matvec_types matvec::types() const {
  const Tensor* bias = find_input("bias");
  return {.vector = input("vector")->data_type,
          .matrix = input("matrix")->data_type,
          .output = output("output")->data_type,
          .bias = bias ? bias->data_type : 0,
          .compute = compute_type};
}

matvec_sizes matvec::sizes() const {
  matvec_sizes sizes{.n = static_cast<uint64_t>(outer_size()),
                     .k = static_cast<uint64_t>(inner_size()),
                     .row_major = !transpose};
  const Tensor& x = *input("vector");
  for (size_t i = 0; i + 1 < x.rank(); ++i) sizes.rows *= static_cast<uint64_t>(x.shape[i]);
  return sizes;
}

// --- Target hardware --------------------------------------------------------------------------------

SupportedUnits matvec::supported_target_units() const {
  constexpr uint64_t min_row_bytes = 64, max_weight_bytes = 0xffffff;
  const Tensor &x = *input("vector"), &w = *input("matrix"), &out = *output("output");
  const uint64_t k = static_cast<uint64_t>(inner_size()), n = static_cast<uint64_t>(outer_size());
  const bool has_short_rows = get_byte_count(k, x) < min_row_bytes || get_byte_count(n, out) < min_row_bytes;
  const bool has_large_weights = get_byte_count(k * n, w) > max_weight_bytes;
  uint32_t units = has_short_rows || has_large_weights ? 0 : available_accelerators(*this);
  const bool is_fp32_product = matvec_compute_type(types()) == VELTDataTypeFloat32 && x.data_type == w.data_type;
  if (!is_fp32_product) units &= ~SupportedUnits::SME;
  return {.unit_mask = units ? units : SupportedUnits::Default, .prefers_accelerator = true};
}

// Returns the kernel for static sizes, or the generic kernel if the unit has none.
uint32_t matvec::choose_static_size_kernel(TargetUnit unit) const {
  constexpr uint32_t sme2_extension = 0x20000000;        // later extensions have larger numbers
  const target_hardware hardware = get_target_hardware(target_of(*this));
  const matvec_types operand_types = types();
  const bool is_fp32_product =
      matvec_compute_type(operand_types) == VELTDataTypeFloat32 && operand_types.vector == operand_types.matrix;
  if (unit == TargetUnit::Default) return KERNEL_MATVEC_NEON;
  if (unit == TargetUnit::SME && hardware.matrix_extension >= sme2_extension && is_fp32_product)
    return KERNEL_MATVEC_SME2;
  if (unit != TargetUnit::VXA || hardware.vxa_generation <= 0) return KERNEL_MATVEC_GENERIC;
  switch (hardware.vxa_generation) {
    case 1: return KERNEL_MATVEC_VXA1;
    case 2: return KERNEL_MATVEC_VXA2;
    default: return KERNEL_MATVEC_VXA3;
  }
}

uint32_t matvec::choose_kernel_id(TargetUnit unit) const {
  if (sparse_encoding_id) return KERNEL_SPARSE_MATVEC_GENERIC;
  const uint32_t static_size_kernel = choose_static_size_kernel(unit);
  if (static_size_kernel == KERNEL_MATVEC_GENERIC || !has_dynamic_size()) return static_size_kernel;
  return static_size_kernel + 1;                         // the kernel of the same back end for dynamic sizes
}

// Packs the weights for the hardware of the target, and reserves the workspace. x86 needs no workspace.
int matvec::repack_data(TargetUnit unit) {
  replace_pruned_weights();
  if (sparse_encoding_id) return 0;
  const uint32_t kernel_id = choose_kernel_id(unit);
  const Tensor& weights = *input("matrix");
  if (weights.is_constant() && should_transpose_weights()) {
    // A row of the transposed matrix has a weight from each row of the present one.
    const auto new_row_length = static_cast<uint64_t>(weights.shape[0]);
    const uint64_t new_row_bytes = padded_row_bytes(kernel_id, new_row_length);
    const auto new_row_stride = static_cast<int64_t>(new_row_bytes / get_data_size(weights.data_type));
    transpose_constant_input(*this, "matrix", new_row_stride);
    transpose = !transpose;
  }
  if (kernel_id == KERNEL_MATVEC_GENERIC || runs_on_host() || wavernn_kernel_id()) return 0;
  const int64_t scratch_bytes =
      has_dynamic_size() ? IR::dynamic_size
                         : static_cast<int64_t>(matvec_scratch_size(sizes(), types(), matvec_back_end(kernel_id)));
  create_or_resize_scratch(*this, scratch_bytes);
  return 0;
}

// Whether to store the transposed weights. x86 is faster with [N, K], and devices need [K, N]. If the graph should be
// small and an operation other than a matrix-vector product reads the same weights, they aren't transposed for x86,
// since the graph would store both versions.
bool matvec::should_transpose_weights() const {
  if (!runs_on_host()) return !transpose && !keep_layout;
  if (!transpose) return false;
  const auto is_matvec = [](const Operation* user) { return dynamic_cast<const matvec*>(user) != nullptr; };
  return !owner->options()->wants_small_graph() || std::ranges::all_of(owner->users_of(input("matrix")), is_matvec);
}

// Returns the size in bytes of a row of `weight_count` weights, with the padding that the back end requires.
uint64_t matvec::padded_row_bytes(uint32_t kernel_id, uint64_t weight_count) const {
  const Tensor& weights = *input("matrix");
  const uint64_t weight_size = get_data_size(weights.data_type);
  if (runs_on_host()) return weight_count * weight_size;
  if (kernel_id == KERNEL_MATVEC_GENERIC) {
    const uint64_t alignment = weights.required_alignment(owner->options()->wants_small_graph());
    return align_up(weight_count * weight_size, alignment);
  }
  // The back end may convert weights to another type. Rows have the same number of padding weights in both types.
  const StorageInfo converted = matvec_type_config(types(), matvec_back_end(kernel_id)).matrix;
  const uint64_t converted_size = get_data_size(converted.data_type);
  const uint64_t padded_weight_count =
      align_up(weight_count * converted_size, uint64_t{converted.alignment}) / converted_size;
  return padded_weight_count * weight_size;
}

// Adds the kernel call to the serialized graph. If operations of a recurrent network were fused with the product, there
// is a kernel for the combination (`recurrent_kernel`). The generic kernels have other parameters than those for a
// single back end, whose parameters depend on whether all sizes are static. `transpose` means that the matrix is stored
// as [K, N] instead of [N, K], for K inputs and N outputs.
int matvec::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const uint32_t kernel_id = choose_kernel_id(unit), recurrent_kernel = wavernn_kernel_id();
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, recurrent_kernel ? recurrent_kernel : kernel_id,
                                             {"output", "scratch?"}, {"vector", "matrix", "bias?"});
  call.scratch_size = get_scratch_size(unit);
  const bool single_thread = has_single_thread_option(*this);
  if (kernel_id == KERNEL_MATVEC_GENERIC || kernel_id == KERNEL_SPARSE_MATVEC_GENERIC) {
    call.set_parameters(velt_graph_matvec_params{.compute_type = compute_type,
                                                 .single_thread = single_thread,
                                                 .sparse = sparse_encoding_id != 0,
                                                 .keep_layout = !transpose});
  } else {
    const matvec_variant_dynamic_params params{.compute_type = compute_type,
                                               .single_thread = single_thread,
                                               .has_bias = find_input("bias") != nullptr,
                                               .row_major = !transpose,
                                               .equal_sums = uniform_sums};
    if (has_dynamic_size()) call.set_parameters(params);
    else call.set_parameters(velt_graph_matvec_variant_params{.product = params});
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
