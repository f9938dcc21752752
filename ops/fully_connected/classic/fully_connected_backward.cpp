#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/activation/activation.h"
#include "kernels/contraction/contraction.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/gemm/matrix.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/fully_connected/classic/fully_connected_filter.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <vector>

namespace velt {
namespace {

using descriptor = VELTNDArrayDescriptor;

bool is_delta(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16; }

// Whether a row of n elements lies in the memory that a delta describes. One without sizes leaves them to the layer.
bool holds_row(const descriptor& delta, size_t n) {
  if (delta.size[0] == 0 || n == 0) return true;
  if (delta.layout == VELTDataLayoutVector) return delta.size[0] >= n;
  const auto last = checked_mul(n - 1, std::max<size_t>(delta.stride[0], 1));
  return last && *last < ndarray_data_size(delta) / element_bytes(delta.data_type);
}

// Rows side by side, like `rows` but elsewhere.
view packed_like(const view& rows, void* data) {
  view packed = rows;
  packed.stride[0] = 1;
  packed.stride[1] = static_cast<ptrdiff_t>(rows.size[0]);
  packed.data = data;
  return packed;
}

// Whether a gradient of weights stays in its memory, and no two elements meet, though its layout tells the strides of
// inputs and neurons the other way round. Where elements would meet that way, they can only be meant as they are used.
bool fits_turned(const view& dw) {
  const size_t inputs = dw.size[0], neurons = dw.size[1];
  const auto input = static_cast<size_t>(dw.stride[0]), neuron = static_cast<size_t>(dw.stride[1]);
  const auto meet = [&](size_t input_step, size_t neuron_step) {
    const size_t both = std::gcd(input_step, neuron_step);
    return neuron_step / both < inputs && input_step / both < neurons;
  };
  const bool ends_behind = (inputs > neurons && input > neuron) || (inputs < neurons && input < neuron);
  return !meet(input, neuron) && (!ends_behind || meet(neuron, input));
}

matrix columns_of(const view& rows) { return matrix(rows, rows.stride[0], rows.stride[1]); }

// result = the activation's derivative at y, times dy. False for functions whose gradient needs more than y.
bool apply_derivative(const VELTActivation& activation, const view& y, const view& dy, const view& result) {
  if (activation_backward_needs_input(activation, false)) return false;
  const size_t n = dy.size[0];
  std::vector<float> outputs(round_up(n, 8)), deltas(outputs.size());
  for (size_t r = 0; r < dy.size[1]; ++r) {
    read_column(columns_of(y), 0, r, n, outputs.data());
    read_column(columns_of(dy), 0, r, n, deltas.data());
    activation_backward_operands operands;
    operands.out = outputs.data();
    operands.out_delta = deltas.data();
    operands.in_delta_type = result.data_type;
    operands.in_delta = element_ptr(result, r * n);
    apply_activation_backward(activation, operands, n);
  }
  return true;
}

// to = from, or their sum if it accumulates. A single row gets the sum of all.
int add(const view& from, const view& to, bool accumulate, size_t threads) {
  static constexpr float one = 1;
  contraction_terms sums;
  sums.out_type = to.data_type, sums.a_type = from.data_type, sums.b_type = VELTDataTypeFloat32;
  sums.accumulate = accumulate;
  sums.kept.add(to.size[0], {to.stride[0], from.stride[0], 0});
  if (to.size[1] == from.size[1]) sums.kept.add(to.size[1], {to.stride[1], from.stride[1], 0});
  else sums.summed.add(from.size[1], {from.stride[1], 0});
  return contract(std::move(sums), to.data, from.data, &one, threads);
}

// One pass of the backward apply, after its arguments were accepted.
class gradients_of {
 public:
  gradients_of(const fully_connected_filter& filter, size_t rows, const view& dy)
      : filter_(filter), rows_(rows), dy_(dy) {}

  int input(const batch_rows& delta) const {
    descriptor d = *delta.descriptor;
    flatten_chw_descriptor(d);
    if (d.layout == VELTDataLayoutImageCHW)
      return refuse<1>("VELT Fully Connected Backward: input delta VELTDataLayoutImageCHW isn't supported");
    if (!holds_row(d, filter_.layer.i_desc.size[0]))
      return refuse<1>("VELT Fully Connected Backward: failed to compute input delta");
    ndarray_fill_default_strides(d);
    d.size[0] = filter_.layer.i_desc.size[0];
    const view dx = vector_rows(d, d.data, rows_, delta.stride == 0 ? d.size[0] * d.stride[0] : delta.stride);
    const view w = transposed(weights_view(filter_.layer.w_desc));
    const auto multiply = [&](const view& to) {
      return fully_connected(dy_, w, {}, to, {}, filter_.parameters.thread_count) == 0
                 ? 0
                 : refuse<1>("VELT Fully Connected Backward: failed to compute input delta");
    };
    if (!accumulates(&d)) return multiply(dx);
    const call_memory sum(filter_.parameters, checked_mul(rows_, d.size[0]), element_bytes(d.data_type));
    if (!sum.data) return refuse("VELT Fully Connected Backward: failed to allocate input delta scratch buffer");
    const view added = packed_like(dx, sum.data);
    const int status = multiply(added);
    return status ? status : add(added, dx, true, filter_.parameters.thread_count);
  }

  int weights(const descriptor& delta, const void* x, size_t x_stride) const {
    if (!x)
      return refuse<1>("VELT Fully Connected Backward: user requested weights delta but didn't supply original inputs");
    const size_t inputs = filter_.layer.i_desc.size[0], outputs = filter_.layer.o_desc.size[0];
    const bool by_columns = delta.layout == VELTDataLayoutColumnMajorMatrix,
               is_last_major = delta.layout == VELTDataLayout2DLastMajor,
               is_turned = is_last_major || delta.layout == VELTDataLayout2DFirstMajor;
    if (!by_columns && !is_turned && delta.layout != VELTDataLayoutRowMajorMatrix)
      return refuse<1>("VELT Fully Connected Backward: unsupported weights delta layout");
    if (delta.size[0] != (by_columns ? outputs : inputs) || delta.size[1] != (by_columns ? inputs : outputs))
      return refuse<1>("VELT Fully Connected Backward: weights sizes doesn't match weights delta sizes");
    const bool has_lines_of_neurons = by_columns || is_last_major;
    const size_t length = (has_lines_of_neurons ? outputs : inputs) * std::max<size_t>(delta.stride[0], 1);
    view dw = vector_rows(delta, delta.data, outputs, delta.stride[1] != 0 ? delta.stride[1] : length);
    dw.size[0] = inputs;
    if (has_lines_of_neurons) std::swap(dw.stride[0], dw.stride[1]);
    if (is_turned && !fits_turned(dw))
      return refuse<1>("VELT Fully Connected Backward: unsupported weights delta layout");
    const view in = vector_rows(filter_.layer.i_desc, x, rows_, x_stride);
    return fully_connected_weight_gradient(in, dy_, dw, accumulates(&delta), filter_.parameters.thread_count) == 0
               ? 0
               : refuse<1>("VELT Fully Connected Backward: failed to compute weights delta");
  }

  // As many elements as the layer's bias has; descriptors of either may leave their size out.
  int bias(descriptor delta) const {
    const descriptor& b = filter_.layer.bias;
    flatten_bias(delta);
    size_t n = b.size[0] != 0 ? b.size[0] : b.data ? dy_.size[0] : delta.size[0];
    if (delta.size[0] != 0) n = std::min(n, delta.size[0]);
    if (!b.data && accumulates(&delta)) {
      if (get_global_config().parameter_dumps) refuse("VELT Fully Connected Backward: no bias, bias delta ignored");
      return 0;
    }
    view db = vector_rows(delta, delta.data, 1, 0), dy = dy_;
    db.size[0] = b.data ? std::min(n, dy.size[0]) : n;
    if (!b.data) dy.size[1] = 0;                     // its gradient is 0
    return add(dy, db, accumulates(&delta), filter_.parameters.thread_count);
  }

 private:
  const fully_connected_filter& filter_;
  const size_t rows_;
  const view& dy_;
};

}  // namespace

int fully_connected_apply_backward(const fully_connected_filter* filter, size_t batch_count, const void* x,
                                   size_t x_stride, const void* y, size_t y_stride, batch_rows out_delta,
                                   const fully_connected_gradients& wanted) {
  if (!filter) return 0;
  if (!out_delta.descriptor) return refuse("VELT Fully Connected Backward: output delta is NULL");
  if (!is_delta(out_delta.descriptor->data_type))
    return refuse("VELT Fully Connected Backward: only float32 or bfloat16 output delta are supported");
  const struct { const descriptor* delta; const char* message; } asked[] = {
      {wanted.in_delta.descriptor, "VELT Fully Connected Backward: input delta only support float32 or bfloat16"},
      {wanted.weights_delta, "VELT Fully Connected Backward: weights delta only support float32 or bfloat16"},
      {wanted.bias_delta, "VELT Fully Connected Backward: bias delta only support float32 or bfloat16"}};
  for (const auto& [delta, message] : asked) {
    if (delta && !is_delta(delta->data_type)) return refuse(message);
    if (delta && !delta->data) return refuse("VELT Fully Connected Backward: data of a gradient is NULL");
  }
  if (std::ranges::none_of(asked, [](const auto& each) { return each.delta != nullptr; })) return 0;
  const auto is_sparse = [](const descriptor& w) { return w.layout == VELTDataLayoutFullyConnectedSparse; };
  if (is_sparse(filter->layer.w_desc) || (wanted.weights_delta && is_sparse(*wanted.weights_delta)))
    return refuse(
        "VELT Fully Connected Backward: operation is currently unsupported.  We only support sparse weights for "
        "inference.");

  const fully_connected_layer_parameters& layer = filter->layer;
  descriptor d = *out_delta.descriptor;
  flatten_chw_descriptor(d);
  if (d.layout == VELTDataLayoutImageCHW)
    return refuse("VELT Fully Connected Backward: output delta VELTDataLayoutImageCHW isn't supported");
  if (!holds_row(d, layer.o_desc.size[0]))
    return refuse("VELT Fully Connected Backward: output delta has fewer elements than the layer has outputs");
  ndarray_fill_default_strides(d);
  d.size[0] = layer.o_desc.size[0];
  const auto line = [](size_t stride, const descriptor& rows) {
    return stride == 0 ? rows.size[0] * std::max<size_t>(rows.stride[0], 1) : stride;
  };
  view dy = vector_rows(d, d.data, batch_count, line(out_delta.stride, d));

  std::optional<call_memory> derived;
  if (layer.activation.function != VELTActivationFunctionIdentity) {
    derived.emplace(filter->parameters, checked_mul(batch_count, d.size[0]), element_bytes(d.data_type));
    if (!derived->data && batch_count > 0)
      return refuse("VELT Fully Connected Backward: failed to allocate output delta scratch buffer");
    const view result = packed_like(dy, derived->data);
    if (!y || !apply_derivative(with_stored_bounds(layer.activation, layer.o_desc),
                                vector_rows(layer.o_desc, y, batch_count, line(y_stride, layer.o_desc)), dy, result))
      return refuse<1>("VELT Fully Connected Backward: apply activation backward failed");
    dy = result;
  }
  const gradients_of gradients(*filter, batch_count, dy);
  int status = 0;
  if (wanted.in_delta.descriptor) status = gradients.input(wanted.in_delta);
  if (status == 0 && wanted.weights_delta)
    status = gradients.weights(*wanted.weights_delta, x, line(x_stride, layer.i_desc));
  if (status == 0 && wanted.bias_delta) status = gradients.bias(*wanted.bias_delta);
  return status;
}

}  // namespace velt
