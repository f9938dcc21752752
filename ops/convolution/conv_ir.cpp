// What the serialized graph says of a convolution: each kernel has a record of its own.
#include "graph/compiler/rewrite.h"
#include "graph/ir/options.h"
#include "ops/convolution/conv_op.h"
#include "ops/convolution/devices/network_kernels.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr uint64_t u(int64_t x) { return static_cast<uint64_t>(x); }

// What all records say in the same words.
template <class Record> Record begin_record(const conv_choice& given) {
  // The braces give initial values to the fields that neither this function nor its caller sets.
  Record record{};
  record.has_bias = given.has_bias;
  record.single_thread = given.single_thread;
  record.compute_type = given.compute_type;
  return record;
}

// Strides and the like, which operations list from the outermost dimension on.
template <class Record> void set_windows(Record& record, const conv& op) {
  // The record wants columns first: a kernel of 3 rows and 5 columns, {3, 5} in the operation,
  // becomes {5, 3}.
  for (size_t k = 0; k < 2; ++k) {
    record.kernel[k] = u(op.kernel[1 - k]);
    record.stride[k] = u(op.strides[1 - k]);
    record.dilation[k] = u(op.dilations[1 - k]);
  }
}

}  // namespace

// Describes a convolution whose image sizes are only known at execution. The record therefore has
// channel counts, types and window parameters, but no image sizes.
conv_dynamic_params conv::make_dynamic_params() const {
  const conv_layer_parameters layer = make_layer_parameters();
  auto record = begin_record<conv_dynamic_params>(choice());
  set_windows(record, *this);
  record.pad_type = pad_type;
  record.weights_type = layer.w_desc.data_type;
  record.weights_layout = layer.w_desc.layout;
  record.bias_type = layer.bias.data_type;
  // The weights' descriptor counts input channels per group, so 4 groups with 8 channels each give
  // 32 inputs.
  record.inputs = layer.groups * layer.w_desc.size[2];
  record.outputs = layer.w_desc.size[3];
  // `pads` lists the rows' padding before the columns', and the record needs the reverse: {1, 2,
  // 3, 4} becomes {3, 4, 1, 2}.
  const uint64_t all[] = {u(pads[2]), u(pads[3]), u(pads[0]), u(pads[1])};
  std::ranges::copy(all, record.pad);
  // The excess is passed beside the padding, which still includes it. `make_sme2_params` subtracts
  // it from the padding instead.
  record.width_excess = u(end_excess[2] + end_excess[3]);
  record.height_excess = u(end_excess[0] + end_excess[1]);
  record.groups = layer.groups;
  return record;
}

conv_sme2_params conv::make_sme2_params() const {
  auto record = begin_record<conv_sme2_params>(choice());
  set_windows(record, *this);
  record.pad_type = pad_type;
  record.repack_format = static_cast<uint32_t>(repack_format_);
  // Without an activation, these fields keep their initial values.
  if (activation) {
    const VELTActivation fused = activation->fused();
    record.activation = static_cast<uint32_t>(fused.function);
    record.alpha = fused.alpha;
    record.beta = fused.beta;
  }
  // Columns come first, and only the padding at the ends loses its excess. Pads {1, 3, 2, 2} with
  // an `end_excess` of {0, 1, 0, 0} become {2, 2, 1, 2}. The excess must not exceed the padding,
  // because `u` would wrap a negative result to a huge number.
  const int64_t all[] = {pads[2], pads[3] - end_excess[3], pads[0], pads[1] - end_excess[1]};
  std::ranges::transform(all, record.pad, u);
  record.groups = u(groups);
  return record;
}

// Only the packed copy gets another weights layout. The layer from which
// `choose_transposed_kernel` picks the kernel keeps its own.
conv_transpose_vector_params conv::make_transpose_vector_params() const {
  auto record = begin_record<conv_transpose_vector_params>(choice());
  record.layer = pack_conv_layer_parameters(describe_own_layer());
  record.layer.w_desc.layout = 0x40003;                // begins with the input channels
  return record;
}

conv_transpose_matrix_params conv::make_transpose_matrix_params() const {
  const conv_layer_parameters layer = describe_own_layer();
  auto record = begin_record<conv_transpose_matrix_params>(choice());
  set_windows(record, *this);
  // `pads_of` already lists left, right, top and bottom, so nothing is swapped here, unlike in the
  // records made from `pads`.
  std::ranges::copy(pads_of(layer), record.pad);
  record.groups = layer.groups;
  // `begin_record` passes an unset compute type on as 0. This record names the output's type
  // instead.
  if (!record.compute_type) record.compute_type = layer.o_desc.data_type;
  return record;
}

conv_version_2_params conv::make_version_2_params() const {
  const conv_layer_parameters layer = make_layer_parameters();
  const conv_choice given = choice();
  filter_parameters parameters = given.parameters();
  // The flag must be set before the record is made, because `make_conv_version_2_params` receives
  // these parameters.
  if (layer.w_desc.layout == 0x40010) parameters.flags |= VELTFlagsUseClientPtr;
  conv_version_2_params record = make_conv_version_2_params(layer, parameters, given.has_bias, given.target);
  // This record doesn't come from `begin_record`, so the common fields are set here.
  record.has_bias = given.has_bias;
  record.single_thread = given.single_thread;
  record.compute_type = given.compute_type;
  record.is_complete = 1;
  return record;
}

compact_convolution_params conv::make_compact_params() const {
  const conv_choice given = choice();
  auto record = begin_record<compact_convolution_params>(given);
  record.layer = pack_conv_layer_parameters(make_layer_parameters());
  record.is_complete = 1;
  // `constant_weights` also holds for weights that are restored. Both kinds keep the layout of the
  // layer and the initial `repack_format`; for other weights the record names the format that the
  // kernel has to produce or expect.
  if (!given.constant_weights) {
    const weight_format format = format_of_weights();
    record.layer.w_desc.layout = layout_of_weights(format);
    record.repack_format = static_cast<uint32_t>(format);
  }
  return record;
}

int conv::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  // `finalize_kernel` has to run first. It also leaves 0 for a transposed convolution with unknown
  // channels or image sizes without failing itself, so that case is reported here.
  if (!kernel_id_) return invalid(*this, error, "Failed to determine convolution kernel"), -1;
  IR::gen::Operation call = make_call(*this, tensors, kernel_id_, {"output"}, {"input", "weights"});
  // Optional inputs follow the weights, with the bias first. Without a bias, the table moves up to
  // the third position, so positions depend on `has_bias`.
  for (const char* name : {"bias", "custom_lut"})
    if (const Tensor* tensor = find_input(name)) call.inputs.push_back(tensors.at(tensor));
  if (const Tensor* scratch = find_output("scratch")) call.outputs.push_back(tensors.at(scratch));
  // This memory is separate from the scratch tensor, whose size `finalize_kernel` determines.
  call.scratch_size = get_scratch_size(unit);
  // A kernel reads its parameters as one particular record type, so each case must pair the kernel
  // with the type that it expects.
  switch (kernel_id_) {
    case KERNEL_CONV_SPARSE_NEON_DYNAMIC: call.set_parameters(make_sparse_params()); break;
    case KERNEL_CONV_VERSION_2_DYNAMIC:
    case KERNEL_CONV_VXA_DYNAMIC: call.set_parameters(make_dynamic_params()); break;
    case KERNEL_CONV_SME2:
    case KERNEL_CONV_SME2_DYNAMIC:
    case KERNEL_CONV_TRANS_1D_SME2:
    case KERNEL_CONV_TRANS_2D_SME2: call.set_parameters(make_sme2_params()); break;
    case KERNEL_CONV_TRANS_VECTOR: call.set_parameters(make_transpose_vector_params()); break;
    case KERNEL_CONV_TRANS_2D_NEON:
    case KERNEL_CONV_TRANS_2D_VXA1:
    case KERNEL_CONV_TRANS_2D_VXA2:
    case KERNEL_CONV_TRANS_2D_VXA3: call.set_parameters(make_transpose_matrix_params()); break;
    case KERNEL_CONV_VERSION_2:
      call.set_parameters(make_version_2_params());
      call.parameter_alignment = 64;
      break;
    // Kernels without a case get the compact record, unless they are pool kernels. A new kernel
    // with another record needs its own case above, or it would read the wrong type.
    default:
      if (!is_pool_kernel(kernel_id_)) {
        call.set_parameters(make_compact_params());
        break;
      }
      call.set_parameters(
          make_pool_params(kernel_id_, make_layer_parameters(), choice(), u(input("input")->shape[0])));
      call.parameter_alignment = 64;
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
