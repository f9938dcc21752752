#include "foundation/layout.h"
#include "graph/runtime/op_call.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/conv_exec.h"
#include "ops/convolution/records.h"

#include <algorithm>

namespace velt {
namespace {

// A tensor as layers describe it, its last dimension first. A row has a dimension of 1 more, for its height.
VELTNDArrayDescriptor describe(const view& tensor, VELTDataLayout layout) {
  const bool is_row = tensor.rank == 3;
  VELTNDArrayDescriptor d{};
  d.layout = layout;
  d.data = tensor.data;
  d.data_type = tensor.data_type;
  d.data_scale = 1;
  size_t next = 0;
  for (size_t k = tensor.rank; k-- > 0; ++next) {
    d.size[next] = tensor.size[k];
    d.stride[next] = static_cast<size_t>(tensor.stride[k]);
    if (!is_row || next != 0) continue;
    d.size[++next] = 1;
    d.stride[next] = d.size[0] * d.stride[0];
  }
  return d;
}

bool is_countable(const window_axis& axis) {
  return axis.out > 0 && std::max({axis.in, axis.out, axis.window}) < int64_t{1} << 31;
}

// Whether so many windows lie on the padded axis; the record's padding behind may be larger than the model's. It tells
// no steps where a single window was known to lie there.
bool is_covered(const window_axis& axis, uint64_t behind, bool has_steps) {
  const auto after = static_cast<int64_t>(behind);
  const int64_t last = (axis.out - 1) * axis.step + reach(axis), room = axis.in + axis.before;
  return last <= room + after && (!has_steps || last + axis.step > room);
}

}  // namespace

int execute_conv_create_apply_backward_op(const OpCall& call) {
  const auto& record = op_params<conv_gradient_params>(call);
  const auto view_of = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(call.context, tensor); };
  const view dy = view_of(call.input(0)), x = view_of(call.input(1)), w = view_of(call.input(2));
  const auto is_missing = [](const view& tensor) { return !tensor.data && element_count(tensor); };
  const auto refuse = [&] {
    return log_graph_message(call.context, 2, "the gradient does not fit the convolution", &call.op), -1;
  };
  if (is_missing(dy) || is_missing(x) || is_missing(w)) return -1;
  if (dy.size[0] != x.size[0] || dy.size[1] != w.size[0] || x.size[1] != w.size[1]) return refuse();

  if (x.size[0] == 0) {                    // sums over no images
    for (size_t i = 0; i < call.output_count(); ++i) {
      const view result = view_of(call.output(i));
      if (result.data) canonical_zero_fill(result, result.data);
    }
    return 0;
  }

  convolution_filter filter{};
  filter.type = filter_type::convolution;
  filter.parameters.flags = VELTFlagsUseClientPtr;
  filter.parameters.thread_count = record.single_thread;
  filter.kind = convolution_kind::plain;
  conv_layer_parameters& layer = filter.layer = unpack_conv_layer_parameters(record.layer);
  layer.activation = {};
  layer.groups = 1;
  layer.i_desc = describe(x, VELTDataLayoutImageCHW);
  layer.o_desc = describe(dy, VELTDataLayoutImageCHW);
  layer.w_desc = describe(w, VELTDataLayoutConvolutionWeightsOIHW);
  const window_axis columns = columns_of(layer), rows = rows_of(layer);
  if (!is_countable(columns) || !is_countable(rows)) return -1;
  if (record.pad_type != conv_pad_type::given) {
    const auto [left, right] = find_same_pads(columns, record.pad_type);
    const auto [top, bottom] = find_same_pads(rows, record.pad_type);
    const int64_t pads[] = {left, right, top, bottom};
    std::copy_n(pads, 4, layer.pad);
    layer.x_padding = layer.y_padding = 0;
  }
  const auto pads = pads_of(layer);
  const bool has_steps = record.layer.o_desc.size[0] != 1 || record.layer.o_desc.size[1] != 1;
  if (!is_covered(columns_of(layer), pads[1], has_steps) || !is_covered(rows_of(layer), pads[3], has_steps))
    return refuse();

  size_t next = 0;
  VELTNDArrayDescriptor dx{}, dw{}, db{};
  if (record.has_input_grad) dx = describe(view_of(call.output(next++)), VELTDataLayoutImageCHW);
  if (record.has_weight_grad) dw = describe(view_of(call.output(next++)), VELTDataLayoutConvolutionWeightsOIHW);
  if (record.has_bias_grad) db = describe(view_of(call.output(next)), VELTDataLayoutVector);
  const auto stride = [](const view& images) { return static_cast<size_t>(images.stride[0]); };
  return convolution_backward(filter, {.batch_size = x.size[0], .in = x.data, .in_stride = stride(x)},
                              {.in_delta = record.has_input_grad ? &dx : nullptr,
                               .in_delta_stride = record.has_input_grad ? stride(view_of(call.output())) : 0,
                               .out_delta = &layer.o_desc,
                               .out_delta_stride = stride(dy),
                               .weights_delta = record.has_weight_grad ? &dw : nullptr,
                               .bias_delta = record.has_bias_grad ? &db : nullptr});
}

}  // namespace velt
