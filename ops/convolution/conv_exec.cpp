#include "ops/convolution/conv_exec.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/gaps.h"
#include "kernels/convolution/spread_convolution.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "ops/convolution/engine.h"
#include "ops/data_movement/packed_floats.h"
#include "platform/large_pages.h"

#include <velt/compile.h>

#include <algorithm>
#include <memory>

namespace velt {

void dump_run(const OpCall& call, const conv_layer_parameters& layer, const conv_choice& choice) {
  if (!get_global_config().parameter_dumps) return;
  const filter_type engine = [&] {
    switch (call.op.kernel_id) {
      case KERNEL_CONV_VERSION_2:
      case KERNEL_CONV_VERSION_2_DYNAMIC: return filter_type::convolution_v2;
      case KERNEL_CONV_SPARSE_NEON_DYNAMIC:
      case KERNEL_CONV_SPARSE_VXA2_DYNAMIC: return filter_type::sparse_convolution;
      case KERNEL_CONV_WINOGRAD: return filter_type::winograd_convolution;
      case KERNEL_CONV_TRANS_VECTOR: return filter_type::vector_transposed_convolution;
      default: return filter_type::specialized_convolution;
    }
  }();
  const view from = make_tensor_view(call.context, call.input()), to = make_tensor_view(call.context, call.output());
  const filter_call described{from.size[0], from.data, size_t(from.stride[0]), to.data, size_t(to.stride[0])};
  conv_layer_parameters bound = layer;
  if (choice.has_bias) {
    bound.bias.data = get_tensor_data(call.context, call.input(2));
    bound.bias.data_type = get_tensor_data_type(call.context, call.input(2));
  }
  filter_parameters parameters = choice.parameters();
  if (engine == filter_type::convolution_v2 || engine == filter_type::sparse_convolution)
    parameters.flags |= VELTFlagsUseClientPtr;
  dump_convolution(engine, bound, describe_call(described).c_str(), parameters);
}

image_planes planes_of(const view& tensor) {
  const size_t last = tensor.rank - 1;
  return {tensor.data, tensor.data_type, tensor.stride[0], tensor.stride[1],
          tensor.rank > 3 ? tensor.stride[last - 1] : 0, tensor.stride[last], tensor.rank > 4 ? tensor.stride[2] : 0};
}

convolution convolution_between(const view& from, const view& to, size_t groups, const window_axis& rows,
                                const window_axis& columns, bool single_thread) {
  groups = std::max<size_t>(1, groups);
  return {.images = from.size[0],
          .groups = groups,
          .inputs = from.size[1] / groups,
          .outputs = to.size[1] / groups,
          .rows = rows,
          .columns = columns,
          .input = planes_of(from),
          .output = planes_of(to),
          .threads = single_thread};
}

const float* read_floats(const OpCall& call, size_t input, size_t n, platform::float_buffer& copy) {
  const IR::SerializedTensor& tensor = call.input(input);
  const VELTDataType type = get_tensor_data_type(call.context, tensor);
  const void* const data = get_tensor_data(call.context, tensor);
  const int64_t bytes = get_tensor_byte_size(call.context, tensor);
  if (!data || bytes < 0 || static_cast<uint64_t>(bytes) != n * element_bytes(type)) return nullptr;
  if (type == VELTDataTypeFloat32) return static_cast<const float*>(data);
  copy = platform::allocate_floats(n);
  convert_elements(n, type, data, VELTDataTypeFloat32, copy.get());
  return copy.get();
}

namespace {

void follow(convolution& layer, const sum_rules& rules) {
  layer.order = rules.order, layer.start = rules.start, layer.skips_outside = rules.skips_outside;
}

// Takes the elements of the input from where they lie side by side. Not all orders of sums can do without the zeros.
bool skip_zeros(convolution& layer, const convolution_neighbours& neighbours) {
  if (layer.rows.step != 1 || layer.columns.step != 1 || layer.start != sum_start::zero) return false;
  layer.input = *neighbours.elements;
  layer.row_gap = neighbours.row_gap;
  layer.column_gap = neighbours.column_gap;
  return true;
}

// Whether zeros times the weights are zeros. Lanes without a channel don't count.
bool has_finite_weights(const convolution& layer, size_t count) {
  const bool are_few = layer.are_panels && layer.groups == 1 && layer.outputs < panel_width;
  const size_t next = are_few ? panel_width : count, each = are_few ? layer.outputs : count;
  for (size_t i = 0; i < count; i += next)
    if (!are_finite(layer.weights + i, each)) return false;
  return true;
}

int run(const OpCall& call, convolution& layer, VELTDataLayout weights, bool has_bias) {
  const size_t outputs = layer.groups * layer.outputs, each = layer.terms();
  platform::float_buffer weights_copy, bias_copy;
  // A single output channel has its weights in plain order, whatever they are called.
  layer.are_panels = weights == panels_of_32 && layer.outputs > 1;
  const size_t count = layer.are_panels ? panel_elements(outputs, each, 32) : outputs * each;
  layer.weights = read_floats(call, 1, count, weights_copy);
  if (layer.weights && has_gaps(layer) && !has_finite_weights(layer, count)) return -1;
  if (has_bias) layer.bias = read_floats(call, 2, outputs, bias_copy);
  return !layer.weights || (has_bias && !layer.bias) ? -1 : convolve(layer);
}

// Swaps rows and columns where the record describes a column as a row.
bool lies_on_its_side(const view& from, const view& to, const compact_conv_layer_parameters& record) {
  const auto agree = [](const view& tensor, const compact_descriptor& d) {
    return d.size[0] == static_cast<uint64_t>(width_of(tensor)) &&
           d.size[1] == static_cast<uint64_t>(height_of(tensor));
  };
  return !agree(from, record.i_desc) || !agree(to, record.o_desc);
}

int run_static(const OpCall& call, const convolution_neighbours& neighbours) {
  const auto& record = op_params<compact_convolution_params>(call);
  const uint32_t id = call.op.kernel_id;
  const auto rules = rules_of(id == KERNEL_CONV_VERSION_2 ? op_params<conv_version_2_params>(call).kernel_number : 0);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  if (!rules) return -1;
  if (element_count(to) == 0) return 0;
  if (!to.data || !from.data || to.size[0] != from.size[0]) return -1;

  const conv_layer_parameters layer = unpack_conv_layer_parameters(record.layer);
  convolution of =
      convolution_between(from, to, layer.groups, rows_of(layer), columns_of(layer), record.single_thread);
  of.activation = layer.activation, of.behind = neighbours.behind;
  of.is_small = id == KERNEL_CONV_SPECIAL, of.winograd = id == KERNEL_CONV_WINOGRAD;
  dump_run(call, layer, choice_in(record));
  follow(of, *rules);
  if (neighbours.elements && !skip_zeros(of, neighbours)) return -1;
  if (lies_on_its_side(from, to, record.layer)) {
    std::swap(of.input.row, of.input.column);
    std::swap(of.output.row, of.output.column);
    std::swap(of.row_gap, of.column_gap);
  }
  return run(call, of, layer.w_desc.layout, record.has_bias);
}

}  // namespace

conv_layer_parameters describe_run(const view& from, const view& to, const convolution& of, VELTDataType weights_type,
                                   VELTDataLayout weights_layout) {
  conv_layer_parameters layer = layer_of(of);
  layer.i_desc = describe_image(from), layer.o_desc = describe_image(to);
  layer.w_desc.layout = weights_layout, layer.w_desc.data_type = weights_type;
  layer.activation = of.activation;
  fill_default_strides(layer);
  return layer;
}

namespace {

// A single thread may have kernels for exactly these sizes.
sum_rules rules_for(const conv_layer_parameters& layer, const conv_dynamic_params& record) {
  if (record.has_bias && record.bias_type != VELTDataTypeFloat32) return {};
  return *rules_of(choose_dedicated_kernel(VELTTargetSystemLocal, layer_of_one_group(layer), 1));
}

int run_dynamic(const OpCall& call, const convolution_neighbours& neighbours) {
  const auto& record = op_params<conv_dynamic_params>(call);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  if (element_count(to) == 0) return 0;
  if (!to.data || (!from.data && element_count(from)) || to.size[0] != from.size[0] || to.size[1] != record.outputs)
    return -1;
  if (from.size[1] != record.inputs)
    return neighbours.are_any() ? -1 : call.fail(unsupported, other_channels);
  convolution of = convolution_between(from, to, record.groups, axis_of(record, 1, height_of(from), height_of(to)),
                                       axis_of(record, 0, width_of(from), width_of(to)), record.single_thread);
  of.behind = neighbours.behind;
  if (record.single_thread || get_global_config().parameter_dumps) {
    const conv_layer_parameters layer = describe_run(from, to, of, record.weights_type, record.weights_layout);
    dump_run(call, layer, choice_in(record));
    if (record.single_thread) follow(of, rules_for(layer, record));
  }
  of.activation = neighbours.activation;
  if (neighbours.elements && !skip_zeros(of, neighbours)) return -1;
  return run(call, of, record.weights_layout, record.has_bias);
}

}  // namespace

int run_convolution(const OpCall& call, const convolution_neighbours& neighbours) {
  return call.op.kernel_id == KERNEL_CONV_VERSION_2_DYNAMIC ? run_dynamic(call, neighbours)
                                                            : run_static(call, neighbours);
}

// Transposed convolutions of rows with wide kernels.
int execute_conv_trans_vector_op(const OpCall& call) {
  const auto& record = op_params<conv_transpose_vector_params>(call);
  const auto view_of = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(call.context, tensor); };
  const view y = view_of(call.output()), x = view_of(call.input(0)), w = view_of(call.input(1)),
             b = record.has_bias ? view_of(call.input(2)) : view{};
  const size_t groups = std::max<size_t>(1, record.layer.groups), inputs = x.size[1], outputs = y.size[1];
  const int64_t height = height_of(x);
  if (element_count(y) == 0) return 0;
  if (!y.data || !w.data || (!x.data && element_count(x)) || (record.has_bias && !b.data) || x.size[0] != y.size[0] ||
      w.size[0] != inputs || inputs % groups || outputs % groups || w.size[1] != outputs / groups ||
      height_of(y) != height || height_of(w) != 1 || (record.has_bias && element_count(b) != outputs) ||
      std::max({width_of(w), width_of(y), width_of(x)}) >= int64_t{1} << 31)
    return -1;
  const conv_layer_parameters layer = unpack_conv_layer_parameters(record.layer);
  dump_run(call, layer, choice_in(record));
  const packed_floats elements(x, 0, record.single_thread), kernels(w, 0, record.single_thread),
      bias(b, 0, record.single_thread);
  const window_axis columns{width_of(x), width_of(y), width_of(w), record.layer.x_stride, 1,
                            static_cast<int64_t>(pads_of(layer)[0])};
  convolution of = convolution_between(x, y, groups, {height, height}, columns, record.single_thread);
  of.input = packed_planes(elements.data(), inputs, height, columns.in);
  of.weights = kernels.data(), of.bias = record.has_bias ? bias.data() : nullptr;
  spread_by_channels(of);
  return 0;
}

bool is_expansion(std::span<const uint64_t> factors, const view& to, const view& from) {
  for (size_t k = 2; k < to.rank; ++k)
    if (to.size[k] != (from.size[k] - 1) * factors[k - 2] + 1) return false;
  return to.size[0] == from.size[0] && to.size[1] == from.size[1];
}

}  // namespace velt
