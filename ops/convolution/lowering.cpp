// Convolutions as the kernels know them: transposed ones become ordinary ones.
#include "graph/ir/options.h"
#include "ops/convolution/conv_kernels.h"
#include "ops/convolution/operation_builder.h"
#include "ops/data_movement/pad/pad_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// [C, O / G, ...] becomes [O, C / G, ...], its kernels turned round in every direction. C may come with the run.
Tensor* turn_weights(conv& of, Tensor* weights) {
  operation_builder builder(of);
  const auto copy_attributes = [&](Operation& op) { op.attributes = of.attributes; };
  const auto reshaped = [&](Tensor* from, const size_list& shape) {
    return builder.add<reshape>("reshape", from, shape, "reshape(" + from->name() + ")", [&](reshape& op) {
      copy_attributes(op);
      if (!from->has_dynamic_shape()) return;
      std::vector<int32_t> sizes;
      for (const int64_t size : shape) sizes.push_back(static_cast<int32_t>(std::max<int64_t>(size, -1)));
      op.set_input("shape", of.owner->add_tensor(TensorConstant::make_int32("shape(" + from->name() + ")", sizes)));
    });
  };
  size_list shape = weights->shape;
  if (shape[0] >= 0) shape[0] /= of.groups;
  shape.insert(shape.begin(), of.groups);
  Tensor* grouped = reshaped(weights, shape);
  std::swap(shape[1], shape[2]);
  Tensor* swapped =
      builder.add<permute>("permute", grouped, shape, "permute(" + grouped->name() + ")", [&](permute& op) {
        op.perm = {0, 2, 1, 3};
        if (shape.size() == 5) op.perm.push_back(4);
        copy_attributes(op);
      });
  if (shape[1] >= 0) shape[1] *= shape[0];
  shape.erase(shape.begin());
  Tensor* ordered = reshaped(swapped, shape);
  return builder.add<reverse>("reverse", ordered, shape, "reverse(" + ordered->name() + ")", [&](reverse& op) {
    op.axes = {2};
    if (shape.size() == 4) op.axes.push_back(3);
    copy_attributes(op);
  });
}

}  // namespace

void conv::lower() {
  if (!transposed) group_inputs = input("weights")->shape[1], settle_pads();
  else if (!choose_transposed_kernel(TargetUnit::Default)) lower_transposed();
}

// Devices have no kernels for pads that are larger behind the input: there the zeros become a part of it.
void conv::settle_pads() {
  make_pads_symmetric();
  if ((pads[0] == pads[1] && pads[2] == pads[3]) || pad_type != pads_given || runs_here(*this)) return;
  Tensor* const x = input("input");
  const size_t rank = x->rank();
  size_list shape = x->shape;
  std::vector<int64_t> around(4, 0);
  around.insert(around.end(), pads.end() - ptrdiff_t(2 * (rank - 2)), pads.end());
  for (size_t k = 2; k < rank; ++k)
    if (shape[k] >= 0) shape[k] += around[2 * k] + around[2 * k + 1];
  operation_builder builder(*this);
  set_input("input", builder.add<pad>("pad", x, std::move(shape), "pad(of:" + x->name() + ")", [&](pad& op) {
    op.type = "velt_internal.pad";
    op.pads = std::move(around);
  }));
  pads = {};
}

void conv::lower_transposed() {
  operation_builder builder(*this);
  Tensor *x = input("input"), *y = output("output");
  const size_t rank = x->rank(), first_axis = 4 - rank;            // of the pairs: a row has the last one only

  if (strides != std::array<int64_t, 2>{1, 1}) {
    size_list shape = x->shape;
    for (size_t k = 2; k < rank; ++k) {
      const int64_t stride = strides[k - 2 + first_axis];
      shape[k] = shape[k] < 0 ? IR::dynamic_size : (shape[k] - 1) * stride + 1;
    }
    x = builder.add<conv_transpose_manipulate_input>(
        "conv_transpose_manipulate_input", x, std::move(shape),
        y->name() + "=conv(conv_trans_manipulate_input(of:" + x->name() + "))",
        [&](conv_transpose_manipulate_input& op) {
          op.type = "velt_internal.conv_transpose_manipulate_input";
          op.strides = strides;
        });
  }

  // The padding turned inside out; what would be negative is cut off the input.
  std::array<int64_t, 4> around{};
  std::vector<operation_builder::taken> inner(rank);
  bool crops = false;
  for (size_t k = 2; k < rank; ++k) {
    const size_t axis = k - 2 + first_axis;
    const int64_t reach = (window[axis] - 1) * dilations[axis], before = reach - pads[2 * axis];
    const int64_t after = x->shape[k] < 0 || y->shape[k] < 0 ? reach - pads[2 * axis + 1] + end_excess[2 * axis + 1]
                                                             : y->shape[k] - x->shape[k] + pads[2 * axis];
    around[2 * axis] = std::max<int64_t>(before, 0);
    around[2 * axis + 1] = std::max<int64_t>(after, 0);
    crops |= before < 0 || after < 0;
    inner[k] = {std::max<int64_t>(-before, 0), std::min<int64_t>(after, 0)};
  }
  if (crops) x = builder.add_part(x, inner, "slice(of:" + x->name() + ")");

  set_input("input", x);
  set_input("weights", turn_weights(*this, input("weights")));
  transposed = false;
  strides = {1, 1};
  pads = around, end_excess = {}, pad_type = pads_given;
  lower();
}

// --- Zeros between elements ------------------------------------------------------------------------------------------

std::string conv_transpose_manipulate_input::to_string() const {
  return output("output")->name() + " = conv_transpose_manipulate_input(x=" + input("input")->name() + ")";
}

int conv_transpose_manipulate_input::validate() {
  constexpr VELTDataType types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32};
  return check_types(*this, types, "operation only supports fp16 and fp32 operands");
}

int conv_transpose_manipulate_input::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const auto u = [](int64_t x) { return static_cast<uint64_t>(x); };
  conv_transpose_expand_params record{};
  record.single_thread = is_single_threaded(*this);
  const bool has_rows = input("input")->rank() == 4;
  record.factor[0] = u(strides[has_rows ? 0 : 1]);
  record.factor[1] = has_rows ? u(strides[1]) : 0;
  return emit(builder, *this, tensors, KERNEL_CONV_TRANS_EXPAND_INPUT, record, {"output"}, {"input"});
}

}  // namespace velt::graph_compiler::op
