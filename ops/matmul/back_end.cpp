#include "ops/matmul/back_end.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/static_copy.h"

namespace velt {

// Returns the size in bytes of the workspace for a matrix product. The function of each back end stores this size in
// `*args.workspace_size` if this pointer isn't null, and doesn't compute the product then.
uint64_t gemm_workspace_size(product_back_end back_end, gemm_arguments args) {
  uint64_t bytes = 0;
  args.workspace_size = &bytes;
  const bool is_fp32 = args.a.data_type == VELTDataTypeFloat32 && args.b.data_type == VELTDataTypeFloat32 &&
                       args.c_type == VELTDataTypeFloat32;
  switch (back_end) {
    case product_back_end::intel64:
      if (is_fp32) internal_gemm(args);                    // `internal_gemm` would log an error for other types
      break;
    case product_back_end::neon: arm64_gemm_launcher(args); break;
    case product_back_end::sme2: sme2_gemm(args); break;
    default: vxa_gemm(back_end, args);
  }
  return bytes;
}

// Returns the size in bytes of the workspace for a matrix product on a back end. `right` and `left` are the types and
// layouts of the matrices. The row strides in `params`, unless they are 0, take precedence over theirs.
uint64_t product_scratch_size(product_back_end back_end, int32_t target, const velt_graph_matmul_params& params,
                              StorageInfo right, StorageInfo left, const product_types& types) {
  if (params.right_row_stride) right.row_bytes = params.right_row_stride * get_data_size(right.data_type);
  if (params.left_row_stride) left.row_bytes = params.left_row_stride * get_data_size(left.data_type);
  const bool depends_on_bias = back_end == product_back_end::vxa1;
  // The arguments describe a column-major product. For row-major data, its left operand `a` is the right matrix.
  return gemm_workspace_size(back_end, {.target = target,
                                        .transpose_a = params.transpose_y != 0,
                                        .transpose_b = params.transpose_x != 0,
                                        .m = params.columns,
                                        .n = params.rows,
                                        .k = params.inner,
                                        .a = right,
                                        .b = left,
                                        .c_type = types.out,
                                        .ldc = params.out_row_stride,
                                        .bias_type = depends_on_bias ? types.bias : 0,
                                        .allows_fp16_sums = params.compute_type == VELTDataTypeFloat16});
}

uint64_t product_scratch_size(product_back_end back_end, const velt_graph_matmul_params& params, const view& out,
                              const view& right, const view& left, VELTDataType bias) {
  const auto contiguous_storage_info = [](const view& v) {
    return StorageInfo{.data_type = v.data_type, .alignment = static_cast<uint32_t>(element_bytes(v.data_type))};
  };
  return product_scratch_size(back_end, VELTTargetSystemLocal, params, contiguous_storage_info(right),
                              contiguous_storage_info(left), {.out = out.data_type, .bias = bias});
}

namespace graph_compiler {

product_back_end choose_back_end(const Operation& op, TargetUnit unit) {
  constexpr uint32_t sme2_extension = 0x20000000;        // later extensions have larger numbers
  const target_hardware hardware = get_target_hardware(target_of(op));
  if (!hardware.is_device) return product_back_end::intel64;
  if (unit == TargetUnit::SME && hardware.matrix_extension >= sme2_extension) return product_back_end::sme2;
  if (unit != TargetUnit::VXA || hardware.vxa_generation <= 0) return product_back_end::neon;
  switch (hardware.vxa_generation) {
    case 1: return product_back_end::vxa1;
    case 2: return product_back_end::vxa2;
    default: return product_back_end::vxa3;
  }
}

// Returns the hardware units that can compute a product (m x k) * (k x n). Negative sizes are only known at run time.
// SME is a matrix extension of processors, and the VXA a matrix accelerator.
SupportedUnits supported_units_for_product(const Operation& op, int64_t m, int64_t n, int64_t k, bool is_large_enough) {
  const target_hardware hardware = get_target_hardware(target_of(op));
  const bool has_dynamic_size = m < 0 || n < 0 || k < 0;
  const bool is_fp32_product = resolve_compute_type(op) == VELTDataTypeFloat32 &&
                               op.input("input0")->data_type == op.input("input1")->data_type;
  uint32_t matrix_units = 0;
  if (hardware.matrix_extension && is_fp32_product) matrix_units |= SupportedUnits::SME;
  if (hardware.vxa_generation > 0 && (has_dynamic_size || is_large_enough)) matrix_units |= SupportedUnits::VXA;

  // The general-purpose processor only computes products without matrix hardware, and those with a tiny operand.
  constexpr uint64_t min_elements = 64;
  const bool has_tiny_operand =
      !has_dynamic_size && (uint64_t(n) * uint64_t(k) < min_elements || uint64_t(k) * uint64_t(m) < min_elements);
  const bool supports_processor = matrix_units == 0 || has_tiny_operand;
  return {.unit_mask = matrix_units | (supports_processor ? SupportedUnits::Default : 0u),
          .prefers_accelerator = true};
}

VELTDataType resolve_compute_type(const Operation& op) {
  return op.compute_type ? op.compute_type : op.output("output")->data_type;
}

velt_graph_matmul_params matmul_make_params(const Operation& op, const product_dims& dims) {
  const view right = view_of(*op.input("input1")), out = split_column_groups(view_of(*op.output("output")), right);
  velt_graph_matmul_params params = matmul_make_params(dims, out, right, view_of(*op.input("input0")));
  params.compute_type = resolve_compute_type(op);
  params.single_thread = has_single_thread_option(op);
  return params;
}

int64_t operation_scratch_size(const Operation& op, TargetUnit unit, const product_dims& dims) {
  if (has_dynamic_operand(op)) return dynamic_scratch_size;
  const Tensor &right = *op.input("input1"), &left = *op.input("input0");
  const Tensor* const bias = op.find_input("bias");
  const product_types types{.out = op.output("output")->data_type, .bias = bias ? bias->data_type : 0};
  return static_cast<int64_t>(product_scratch_size(choose_back_end(op, unit), target_of(op),
                                                   matmul_make_params(op, dims), right.storage_info(),
                                                   left.storage_info(), types));
}

void create_or_resize_scratch(Operation& op, int64_t bytes) {
  if (Tensor* scratch = op.find_output("scratch")) {
    scratch->set_shape({bytes});
  } else if (bytes != 0) {
    const std::string name = "scratch(for:" + op.output("output")->name() + ")";
    op.set_output("scratch", add_scratch_tensor(*op.owner, name, bytes));
  }
}

void transpose_constant_input(Operation& op, std::string_view input_name, int64_t row_stride) {
  const auto& constant = static_cast<const TensorConstant&>(*op.input(input_name));
  auto transposed_constant = std::make_unique<TensorConstant>(static_cast<const Tensor&>(constant));
  transposed_constant->set_name("repacked(" + constant.name() + ", for=" + op.output("output")->name() + ")");
  transposed_constant->set_shape({constant.shape[1], constant.shape[0]});
  if (row_stride) transposed_constant->strides[0] = row_stride;
  const loop_nest<2> copy_nest = plan_static_copy(view_of(*transposed_constant), transposed(view_of(constant)));
  set_copy_generator(*transposed_constant, {{.source = &constant, .nest = copy_nest}});
  op.set_input(input_name, op.owner->add_tensor(std::move(transposed_constant)));
}

}  // namespace graph_compiler
}  // namespace velt
