// The gradients of a convolution in a graph.
#include "foundation/config.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "ops/convolution/conv_exec.h"
#include "ops/convolution/engine.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/packed_floats.h"

#include <algorithm>
#include <memory>

namespace velt {
namespace {

// Whether so many windows lie on the padded axis; the record's padding behind may be larger than the model's. It tells
// no steps where a single window was known to lie there.
bool is_covered(const window_axis& axis, int64_t behind, bool has_steps) {
  if (axis.out <= 0 || std::max({axis.in, axis.out, axis.window}) >= int64_t{1} << 31) return false;
  const int64_t last = (axis.out - 1) * axis.step + window_span(axis), room = axis.in + axis.before;
  return last <= room + behind && (!has_steps || last + axis.step > room);
}

// Hands out packed memory for a result, and brings it to its place where that has gaps.
template <class F> int write_packed(const view& to, bool single_thread, F&& gather) {
  const size_t n = element_count(to);
  if (n == 0) return 0;
  if (is_packed(to)) return gather(static_cast<float*>(to.data));
  const auto memory = std::make_unique<float[]>(n);
  if (gather(memory.get())) return -1;
  const auto plan = plan_reshape(to, matrix_view(memory.get(), to.data_type, 1, n, 0, 1));
  return plan ? run_copy(*plan, single_thread, to.data, to.data_type, memory.get(), to.data_type) : -1;
}

// The convolution behind the gradients; nothing where its windows and these images don't go together.
std::optional<convolution_shape> shape_behind(const conv_gradient_params& record, const view& dy, const view& x,
                                              const view& w) {
  conv_layer_parameters layer = unpack_conv_layer_parameters(record.layer);
  layer.i_desc = describe_image(x), layer.o_desc = describe_image(dy), layer.w_desc = describe_image(w);
  window_axis columns = columns_of(layer), rows = rows_of(layer);
  const auto pads = pads_of(layer);
  int64_t right = int64_t(pads[1]), bottom = int64_t(pads[3]);
  if (record.pad_type != pads_given) {
    const window_pads beside = same_pads(columns, record.pad_type), above = same_pads(rows, record.pad_type);
    columns.before = beside.before, right = beside.after;
    rows.before = above.before, bottom = above.after;
  }
  const bool has_steps = record.layer.o_desc.size[0] != 1 || record.layer.o_desc.size[1] != 1;
  if (!is_covered(columns, right, has_steps) || !is_covered(rows, bottom, has_steps)) return std::nullopt;
  return convolution_shape{.images = x.size[0],
                           .groups = 1,
                           .inputs = x.size[1],
                           .outputs = dy.size[1],
                           .rows = rows,
                           .columns = columns,
                           .threads = record.single_thread,
                           .are_weights_packed = is_packed(w)};
}

int write_input_gradient(const convolution_shape& shape, const view& deltas, const view& w, const view& dx) {
  const packed_floats weights(w, 0, shape.threads == 1);
  convolution back = plan_way_back(shape);
  back.input = planes_of(deltas);
  back.output = planes_of(dx);
  back.weights = weights.data();
  return convolve(back);
}

void dump_gradients(const conv_gradient_params& record, const view& dy, const view& x, const view& db) {
  conv_layer_parameters layer = unpack_conv_layer_parameters(record.layer);
  layer.i_desc = describe_image(x), layer.o_desc = describe_image(dy);
  layer.bias.data = db.data, layer.bias.data_type = db.data_type;
  const VELTNDArrayDescriptor wanted{};
  const text<100> about = describe_call({x.size[0], x.data, size_t(x.stride[0]), dy.data, size_t(dy.stride[0])},
                                        {.in_delta = record.has_input_grad ? &wanted : nullptr,
                                         .weights_delta = record.has_weight_grad ? &wanted : nullptr,
                                         .bias_delta = record.has_bias_grad ? &wanted : nullptr});
  filter_parameters parameters =
      conv_choice{.single_thread = record.single_thread != 0, .compute_type = record.compute_type}.parameters();
  parameters.flags |= VELTFlagsUseClientPtr;
  dump_convolution(filter_type::convolution, layer, about.c_str(), parameters);
}

}  // namespace

int execute_conv_create_apply_backward_op(const OpCall& call) {
  const auto& record = op_params<conv_gradient_params>(call);
  const auto view_of = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(call.context, tensor); };
  const view dy = view_of(call.input(0)), x = view_of(call.input(1)), w = view_of(call.input(2));
  const view unwanted{.rank = 1};          // has no elements
  size_t next = 0;
  const view dx = record.has_input_grad ? view_of(call.output(next++)) : unwanted,
             dw = record.has_weight_grad ? view_of(call.output(next++)) : unwanted,
             db = record.has_bias_grad ? view_of(call.output(next)) : unwanted;
  for (const view* tensor : {&dy, &x, &w, &dx, &dw, &db})
    if (!tensor->data && element_count(*tensor)) return -1;

  const auto shape = shape_behind(record, dy, x, w);
  const bool has_elements = element_count(x) != 0 || element_count(dy) != 0;
  if (dy.size[0] != x.size[0] || dy.size[1] != w.size[0] || x.size[1] != w.size[1] || (has_elements && !shape) ||
      (record.has_input_grad && !same_sizes(dx, x)) || (record.has_weight_grad && !same_sizes(dw, w)) ||
      (record.has_bias_grad && db.size[0] != w.size[0]))
    return call.fail(unsupported, "the gradient does not fit the convolution");
  if (get_global_config().parameter_dumps) dump_gradients(record, dy, x, db);
  if (element_count(dy) == 0) {            // sums of nothing
    for (const view* result : {&dx, &dw, &db})
      if (element_count(*result)) canonical_zero_fill(*result, result->data);
    return 0;
  }
  const bool alone = record.single_thread;
  const packed_floats deltas(dy, 0, alone);
  const auto sum_weights = [&](float* to) {
    return gather_weight_gradient(*shape, packed_floats(x, 0, alone).data(), deltas.data(), to);
  };
  const auto sum_bias = [&](float* to) {
    gather_bias_gradient(shape->images, shape->outputs, shape->out_plane(), deltas.data(), to, shape->threads);
    return 0;
  };
  const bool fails = (element_count(dx) && write_input_gradient(*shape, deltas.tensor(), w, dx)) ||
                     write_packed(dw, alone, sum_weights) || write_packed(db, alone, sum_bias);
  return fails ? -1 : 0;
}

}  // namespace velt
