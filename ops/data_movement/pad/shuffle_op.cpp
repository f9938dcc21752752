#include "ops/data_movement/pad/shuffle_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/pad/large_record.h"
#include "ops/data_movement/pad/records.h"
#include "ops/data_movement/static_copy.h"
#include "ops/one_thread.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr NamedCode modes[] = {{"pixel_shuffle", pixel_shuffle},   {"pixel_unshuffle", pixel_unshuffle},
                                {"depth_to_space", depth_to_space}, {"space_to_depth", space_to_depth},
                                {"batch_to_space", batch_to_space}, {"space_to_batch", space_to_batch}};

}  // namespace

// --- shuffle -------------------------------------------------------------------------------------------------------

shuffle::shuffle(std::string_view name) : mode(find_code(modes, name)) {}

std::string shuffle::to_string() const {
  return output("output")->name() + " = shuffle(" + input("input")->name() + ")";
}

// Checks an operation that moves elements of images between channels and pixels, or between the batch and pixels.
// `mode` is a value of `shuffle_kind`. Returns 0, or logs an error and returns 1.
int shuffle::validate() {
  const Tensor *in = input("input"), *out = output("output");
  const size_t rank = in->rank();
  if (moves_channels(mode) && rank != 4)
    return reject(*this, unsupported, "Only input tensors of rank 4 are supported.");
  if (rearranges_batch() && (rank < 3 || rank > 5))
    return reject(*this, unsupported, "Only input tensors of rank 3, 4 or 5 are supported.");
  const bool is_known_mode = mode <= space_to_batch;
  if (!is_known_mode) return reject(*this, error, "undefined shuffling op.");
  if (!is_floating(out->data_type)) return reject(*this, unsupported, "shuffle only supports fp16 and fp32 operands");
  if (in->data_type != out->data_type)
    return reject(*this, unsupported, "shuffle requires input and output types to match");
  // If the factor is 0, the shape of the output determines the block size, so there is nothing to check.
  if (!rearranges_batch() && factors[0] == 0) return 0;
  return infer_and_check_shape(*this, *out, infer_shuffled_shape, mode, shape_of(*in), factors, paddings);
}

velt_graph_pad_params shuffle::make_pad_params() const {
  const Tensor *in = input("input"), *padded = output("padded");
  std::vector<pad_amount> amounts;
  for (size_t k = 0; k < in->rank(); ++k)
    amounts.push_back({.before = static_cast<uint64_t>(paddings[2 * k]),
                       .after = static_cast<uint64_t>(paddings[2 * k + 1])});
  constexpr uint32_t zero = 0;
  const bool is_static = !in->has_dynamic_shape() && !padded->has_dynamic_shape();
  return pad_make_params(pad_constant, zero, view_of(*padded), view_of(*in), amounts, is_static);
}

// Adds the operation to the serialized graph, as a kernel call. Operations that move pixels to or from the batch also
// have border sizes, and a tensor for the padded images.
int shuffle::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor *in = input("input"), *out = output("output");
  velt_graph_shuffle_params params{};
  params.type = in->data_type;
  params.mode = mode;
  params.rank = in->rank();
  params.single_thread = has_single_thread_option(*this);
  std::ranges::copy(factors, params.factors);
  for (size_t k = 0; k < in->rank(); ++k) {
    params.input_size[k] = static_cast<uint64_t>(in->shape[k]);
    params.output_size[k] = static_cast<uint64_t>(out->shape[k]);
    params.input_stride[k] = static_cast<uint64_t>(in->strides[k]);
    params.output_stride[k] = static_cast<uint64_t>(out->strides[k]);
  }
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_SHUFFLE_GENERIC, {"output"}, {"input"});
  if (rearranges_batch()) {
    params.pad_params = make_pad_params();
    // Saved graphs list this intermediate result as an input, see `check_padded_images`.
    call.inputs.push_back(ir_tensors.at(output("padded")));
  }
  set_params_without_inlining(call, params);     // inlined, such large parameters would cause a compiler warning
  builder.add_operation(std::move(call));
  return 0;
}

// --- band_part -----------------------------------------------------------------------------------------------------

std::string band_part::to_string() const {
  return output("output")->name() + "= band_part(from=" + input("input")->name() + ", lower=" + std::to_string(lower) +
         ", upper=" + std::to_string(upper) + ")";
}

int band_part::validate() {
  const Tensor *in = input("input"), *out = output("output");
  const bool is_supported_type =
      is_floating(out->data_type) || is_one_of(out->data_type, {VELTDataTypeInt32, VELTDataTypeBoolean});
  if (!is_supported_type || in->data_type != out->data_type)
    return reject(*this, unsupported, "band_part only supports fp32, fp16, bool and bf16 inputs.");
  return infer_and_check_shape(*this, *out, QEF::shape_rules::band_part, shape_of(*in));
}

int band_part::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_MISC_BAND_PART, {"output"}, {"input"});
  set_kernel_params(call, *this, velt_graph_band_part_params{.lower = lower, .upper = upper});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
