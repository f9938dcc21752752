#include "ops/matmul/back_end.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/matmul/devices/gemm.h"

namespace velt {

uint64_t gemm_workspace_size(product_back_end back_end, gemm_arguments query) {
  uint64_t bytes = 0;
  query.workspace_size = &bytes;
  const bool is_fp32 = query.a.data_type == VELTDataTypeFloat32 && query.b.data_type == VELTDataTypeFloat32 &&
                       query.c_type == VELTDataTypeFloat32;
  switch (back_end) {
    case product_back_end::intel64:
      if (is_fp32) internal_gemm(query);                   // which refuses other types, with a message
      break;
    case product_back_end::neon: arm64_gemm_launcher(query); break;
    case product_back_end::vxa1: vxa_gemm(vxa_generation::vxa1, query); break;
    case product_back_end::vxa2: vxa_gemm(vxa_generation::vxa2, query); break;
    case product_back_end::vxa3: vxa_gemm(vxa_generation::vxa3, query); break;
    case product_back_end::sme2: sme2_gemm(query); break;
  }
  return bytes;
}

uint64_t product_scratch_size(product_back_end back_end, int32_t target, const velt_graph_matmul_params& p,
                              StorageInfo right, StorageInfo left, const product_types& types) {
  constexpr uint32_t sums_as_result = 3;
  const auto with_stride = [](StorageInfo storage, uint64_t stride) {
    if (stride) storage.row_bytes = stride * get_data_size(storage.data_type);
    return storage;
  };
  return gemm_workspace_size(back_end, {.target = target,
                                        .transpose_a = p.transpose_y != 0,
                                        .transpose_b = p.transpose_x != 0,
                                        .m = p.columns,
                                        .n = p.rows,
                                        .k = p.inner,
                                        .a = with_stride(right, p.right_row_stride),
                                        .b = with_stride(left, p.left_row_stride),
                                        .c_type = types.out,
                                        .ldc = p.out_row_stride,
                                        .bias_type = back_end == product_back_end::vxa1 ? types.bias : 0,
                                        .accumulation = p.compute_type == VELTDataTypeFloat16 ? sums_as_result : 0});
}

uint64_t product_scratch_size(product_back_end back_end, const velt_graph_matmul_params& params, const view& out,
                              const view& right, const view& left, VELTDataType bias) {
  const auto storage = [](const view& v) {
    return StorageInfo{v.data_type, 0, static_cast<uint32_t>(element_bytes(v.data_type)), 1};
  };
  return product_scratch_size(back_end, VELTTargetSystemLocal, params, storage(right), storage(left),
                              {out.data_type, bias});
}

namespace graph_compiler {

product_back_end choose_back_end(const Operation& op, TargetUnit unit) {
  const target_hardware hardware = get_target_hardware(target_of(op));
  if (!hardware.device) return product_back_end::intel64;
  if (unit == TargetUnit::SME && hardware.matrix_extension >= 0x20000000) return product_back_end::sme2;
  if (unit != TargetUnit::VXA || hardware.vxa_generation <= 0) return product_back_end::neon;
  return hardware.vxa_generation == 1   ? product_back_end::vxa1
         : hardware.vxa_generation == 2 ? product_back_end::vxa2
                                                : product_back_end::vxa3;
}

SupportedUnits units_for_product(const Operation& op, int64_t m, int64_t n, int64_t k, bool fills_unit) {
  const target_hardware hardware = get_target_hardware(target_of(op));
  const VELTDataType computed = op.compute_type ? op.compute_type : op.output("output")->data_type;
  uint32_t mask = SupportedUnits::Default;
  if (hardware.matrix_extension && computed == VELTDataTypeFloat32 &&
      op.input("input0")->data_type == op.input("input1")->data_type)
    mask |= SupportedUnits::SME;
  const bool is_unknown = m < 0 || n < 0 || k < 0;
  if (hardware.vxa_generation > 0 && (is_unknown || fills_unit)) mask |= SupportedUnits::VXA;
  const auto is_large = [](int64_t a, int64_t b) { return uint64_t(a) * uint64_t(b) >= 64; };
  if (mask != SupportedUnits::Default && (is_unknown || (is_large(n, k) && is_large(k, m))))
    mask &= ~uint32_t{SupportedUnits::Default};
  return {mask, true};
}

int64_t scratch_size_of(const Operation& op, product_back_end back_end, const velt_graph_matmul_params& params) {
  const Tensor* bias = op.find_input("bias");
  return static_cast<int64_t>(product_scratch_size(back_end, target_of(op), params, op.input("input1")->storage_info(),
                                                   op.input("input0")->storage_info(),
                                                   {op.output("output")->data_type, bias ? bias->data_type : 0}));
}

void bind_scratch(Operation& op, int64_t bytes) {
  const std::string name = "scratch(for:" + op.output("output")->name() + ")";
  if (Tensor* bound = op.find_output("scratch")) bound->set_shape({bytes});
  else if (bytes) op.set_output("scratch", add_scratch(*op.owner, name, bytes));
}

}  // namespace graph_compiler
}  // namespace velt
