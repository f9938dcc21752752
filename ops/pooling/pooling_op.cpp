#include "ops/pooling/pooling_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"
#include "qef/shape_rules_windows.h"

#include <algorithm>

namespace velt::graph_compiler::op {

pool::pool(const std::string& name) : function(*std::ranges::find(pooling_functions, name, &pooling_function::name)) {}

std::string pool::to_string() const {
  return output("output")->name() + " = " + std::string(function.name) + "(" + input("input")->name() +
         ", kernel_size=" + listed(std::span(kernel_sizes).first(2)) +
         ", kernel_stride=" + listed(std::span(strides).first(2)) + ", pad=" + listed(std::span(pads).first(4)) + ")";
}

int pool::validate() {
  const Tensor *from = input("input"), *to = output("output");
  const VELTDataType type = to->data_type;
  if (from->data_type != type || !can_pool(type, type))
    return invalid(*this, unsupported, "pool op only supports fp32, fp16");
  const QEF::shape sizes = shape_of(*from);
  if (sizes.rank < 3 || sizes.rank > 5) return invalid(*this, error, "pool op needs 3 to 5 dimensions");
  const size_t spatial = sizes.rank - size_t{2};
  QEF::shape result = shape_of(*to);
  const std::string verdict =
      QEF::shape_rules::pool(sizes, {kernel_sizes, spatial}, {strides, spatial}, pad_mode ? "same" : "custom",
                             {pads, 2 * spatial}, ceil_mode, result);
  return check_shape(*this, verdict, result, *to);
}

int pool::finalize_kernel(TargetUnit) {
  const Tensor *from = input("input"), *to = output("output");
  if (from->rank() != 4) return 0;
  const bool is_unknown = from->has_dynamic_shape() || to->has_dynamic_shape();
  const int64_t bytes = is_unknown ? IR::dynamic_size
                                   : pool_scratch_bytes(to->data_type, to->shape[3],
                                                        {kernel_sizes[0], kernel_sizes[1]}, {strides[0], strides[1]});
  if (bytes) set_output("scratch", add_scratch(*owner, "scratch(for:" + to->name() + ")", bytes));
  return 0;
}

template <size_t N> int pool::emit_pool(IR::gen::Builder& builder, const TensorMap& tensors) const {
  pool_params<N> record{};
  std::copy_n(kernel_sizes, N, record.window);
  std::copy_n(strides, N, record.step);
  std::copy_n(pads, 2 * N, record.pads);
  record.ceil_mode = ceil_mode;
  record.include_padding = include_padding;
  const size_list& sizes = input("input")->shape;
  // No pads give no results where there are no elements.
  const bool has_no_pads = std::any_of(sizes.begin() + 2, sizes.end(), [](int64_t size) { return size <= 0; });
  record.pad_mode = function.keeps_pad_mode || has_no_pads ? pad_mode : 0;
  record.single_thread = is_single_threaded(*this);
  record.minimum_compute_type = compute_type;
  return emit(builder, *this, tensors, function.kernels[N == 3], record, {"output", "scratch?"}, {"input"});
}

int pool::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  return input("input")->rank() > 4 ? emit_pool<3>(builder, tensors) : emit_pool<2>(builder, tensors);
}

}  // namespace velt::graph_compiler::op
