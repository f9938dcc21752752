// Gradients. Those of the input are summed in place, where bf16 rounds every sum; layers may ask for sums in floats.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/thread_memory.h"
#include "kernels/activation/activation.h"
#include "kernels/pooling/pooling.h"
#include "kernels/pooling/window_shares.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/pooling/classic/plane_workers.h"
#include "ops/pooling/classic/pooling_filter.h"

#include <cmath>
#include <optional>
#include <vector>

namespace velt {
namespace {

bool is_delta_type(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16; }

float load(VELTDataType type, const void* data, size_t i) {
  if (type == VELTDataTypeFloat32) return static_cast<const float*>(data)[i];
  if (type == VELTDataTypeFloat16) return to_float(static_cast<const half*>(data)[i]);
  return to_float(static_cast<const bf16*>(data)[i]);
}
void store(VELTDataType type, void* data, size_t i, float x) {
  if (type == VELTDataTypeFloat32) static_cast<float*>(data)[i] = x;
  else static_cast<bf16*>(data)[i] = to_bf16(x);
}

// The planes of a batch, element by element.
struct image_batch {
  const VELTNDArrayDescriptor& shape;
  VELTDataType type;
  const void* data;
  size_t item_stride;
  size_t start(size_t item, size_t channel) const { return item * item_stride + channel * shape.stride[2]; }
  size_t place(int64_t y, int64_t x) const { return size_t(y) * shape.stride[1] + size_t(x) * shape.stride[0]; }
};

void add(float* sum, float more) { *sum += more; }
void add(bf16* sum, float more) { *sum = to_bf16(to_float(*sum) + more); }

// Where the gradient of a plane of the input is summed.
struct delta_plane {
  VELTDataType type;
  void* data;
  size_t start, row, column;             // the first element; distances between neighbours
  size_t place(int64_t y, int64_t x) const { return start + size_t(y) * row + size_t(x) * column; }
  float get(int64_t y, int64_t x) const { return load(type, data, place(y, x)); }
  void set(int64_t y, int64_t x, float value) const { store(type, data, place(y, x), value); }
  void add(int64_t y, int64_t x, float more) const { set(y, x, get(y, x) + more); }

  template <class F> void with_elements(F&& f) const {
    if (type == VELTDataTypeFloat32) f(static_cast<float*>(data) + start);
    else f(static_cast<bf16*>(data) + start);
  }
  // A row as floats: in its place, or as a copy that goes back there.
  template <class F> void change_row(int64_t y, size_t n, float* copy, F&& f) const {
    if (type == VELTDataTypeFloat32 && column == 1) return f(static_cast<float*>(data) + place(y, 0));
    for (size_t x = 0; x < n; ++x) copy[x] = get(y, int64_t(x));
    f(copy);
    for (size_t x = 0; x < n; ++x) set(y, int64_t(x), copy[x]);
  }
};

class backward_pass {
 public:
  // `sums`: the type of those that the input's elements take, and how they lie in a plane.
  backward_pass(const pooling_filter& filter, const filter_call& call, const image_batch& out_delta,
                const pool_places& places, VELTDataType sums, const VELTNDArrayDescriptor& plane)
      : f_(filter),
        in_{filter.layer.i_desc, filter.layer.i_desc.data_type, call.in, call.in_stride},
        out_delta_(out_delta),
        places_(places),
        shares_(filter.columns, sums),
        tap_places_(filter, plane) {
    for (int64_t x = 0; x < f_.columns.out; ++x)
      columns_inside_.push_back(static_cast<float>(taps_inside(f_.columns, x).count));
  }

  void run(size_t item, size_t channel, const delta_plane& plane) const {
    const VELTPoolingFunction function = f_.layer.pooling_function;
    if (function == VELTPoolingFunctionUnMax) return take_back(item, channel, plane);
    const auto n = size_t(f_.columns.out), width = size_t(f_.columns.in);
    const bool shares = function != VELTPoolingFunctionMax;
    const size_t room_size = shares ? shares_.room() : 0;
    auto* const g = static_cast<float*>(thread_memory((3 * n + 3 * width + room_size) * sizeof(float)));
    float *const most = g + n, *const taps = most + n, *const row = taps + n, *const elements = row + width,
                 *const sums = elements + width, *const room = sums + width;
    std::fill_n(room, room_size, 0.0f);
    for (int64_t y = 0; y < f_.rows.out; ++y) {
      read_gradient(out_delta_.start(item, channel) + out_delta_.place(y, 0), g, n);
      if (places_.data) {
        give_to_places(item, channel, y, g, plane);
      } else if (!shares) {
        give_to_maxima(item, channel, y, g, most, taps, plane);
      } else {
        const window_axis::taps rows = taps_inside(f_.rows, y);
        const bool is_norm = function == VELTPoolingFunctionL2;
        const auto read_row = [&](int64_t i) {
          const size_t first = in_.start(item, channel) + in_.place(rows.place + i * f_.rows.dilation, 0);
          for (size_t x = 0; x < width; ++x) elements[x] = load(in_.type, in_.data, first + x * in_.shape.stride[0]);
        };
        if (is_norm) {
          std::fill_n(sums, width, 0.0f);
          for (int64_t i = 0; i < rows.count; ++i) {
            read_row(i);
            for (size_t x = 0; x < width; ++x) sums[x] += elements[x] * elements[x];
          }
          divide_by_norms(g, sums);
        } else {
          take_shares(g, y);
        }
        shares_.spread(g, room);
        for (int64_t i = 0; i < rows.count; ++i)
          plane.change_row(rows.place + i * f_.rows.dilation, width, row, [&](float* to) {
            if (!is_norm) return shares_.add(to, room);
            std::fill_n(sums, width, 0.0f);
            shares_.add(sums, room);
            read_row(i);
            for (size_t x = 0; x < width; ++x) to[x] += sums[x] * elements[x];
          });
      }
    }
  }

 private:
  void read_gradient(size_t first, float* g, size_t n) const {
    const size_t step = out_delta_.shape.stride[0];
    if (out_delta_.type == VELTDataTypeFloat32 && step == 1)
      std::copy_n(static_cast<const float*>(out_delta_.data) + first, n, g);
    else
      for (size_t x = 0; x < n; ++x) g[x] = load(out_delta_.type, out_delta_.data, first + x * step);
  }

  // Each element's part of an average.
  void take_shares(float* g, int64_t y) const {
    if (f_.layer.pooling_function != VELTPoolingFunctionAvgE || !f_.has_padding()) return f_.average_row(g, y);
    const auto lines = static_cast<float>(taps_inside(f_.rows, y).count);
    for (size_t x = 0; x < columns_inside_.size(); ++x) g[x] *= 1.0f / (lines * columns_inside_[x]);
  }

  // The first of the largest elements takes all; one that is no number never does.
  void give_to_maxima(size_t item, size_t channel, int64_t y, const float* g, float* most, float* taps,
                      const delta_plane& plane) const {
    const size_t size = element_bytes(in_.type);
    find_largest_taps(in_.type, {static_cast<const std::byte*>(in_.data) + in_.start(item, channel) * size,
                                 ptrdiff_t(in_.shape.stride[1]), ptrdiff_t(in_.shape.stride[0]), f_.rows, f_.columns,
                                 y, most, taps});
    plane.with_elements([&](auto* to) {
      tap_places_.each(y, taps, size_t(f_.columns.out), [&](size_t x, ptrdiff_t place) {
        if (place >= 0) add(to + place, g[x]);
      });
    });
  }

  void give_to_places(size_t item, size_t channel, int64_t y, const float* g, const delta_plane& plane) const {
    const VELTNDArrayDescriptor &in = in_.shape, &out = f_.layer.o_desc;
    const size_t first = item * places_.stride + channel * out.stride[2] + size_t(y) * out.stride[1];
    const bool is_packed = in.stride[0] == 1 && in.stride[1] == in.size[0];
    plane.with_elements([&](auto* to) {
      const auto give = [&](auto&& in_plane) {
        for (size_t x = 0; x < size_t(f_.columns.out); ++x) {
          const uint64_t place = read_place(first + x * out.stride[0]);
          if (is_packed ? place < in.size[0] * in.size[1] : is_inside(place)) add(to + in_plane(place), g[x]);
        }
      };
      if (plane.row == in.stride[1] && plane.column == in.stride[0]) give([](uint64_t place) { return place; });
      else
        give([&](uint64_t place) {
          return place / in.stride[1] * plane.row + place % in.stride[1] / in.stride[0] * plane.column;
        });
    });
  }

  // `squares`: the sum of each column's.
  void divide_by_norms(float* g, const float* squares) const {
    for (int64_t x = 0; x < f_.columns.out; ++x) {
      const window_axis::taps taps = taps_inside(f_.columns, x);
      float sum = 0;
      for (int64_t k = 0; k < taps.count; ++k) sum += squares[taps.place + k * f_.columns.dilation];
      g[x] = sum == 0 ? 0 : g[x] / std::sqrt(sum);
    }
  }

  // Places outside the plane are left out.
  bool is_inside(uint64_t place) const {
    const VELTNDArrayDescriptor& in = in_.shape;
    const uint64_t row = place / in.stride[1], rest = place % in.stride[1];
    return row < in.size[1] && rest % in.stride[0] == 0 && rest / in.stride[0] < in.size[0];
  }
  void take_back(size_t item, size_t channel, const delta_plane& plane) const {
    const VELTNDArrayDescriptor& out = f_.layer.o_desc;
    for (int64_t y = 0; y < f_.rows.in; ++y)
      for (int64_t x = 0; x < f_.columns.in; ++x) {
        const uint64_t place = read_place(item * places_.stride + channel * in_.shape.stride[2] + in_.place(y, x));
        const uint64_t row = place / out.stride[1], rest = place % out.stride[1];
        if (row >= out.size[1] || rest % out.stride[0] != 0 || rest / out.stride[0] >= out.size[0]) continue;
        const size_t from =
            out_delta_.start(item, channel) + out_delta_.place(int64_t(row), int64_t(rest / out.stride[0]));
        plane.add(y, x, load(out_delta_.type, out_delta_.data, from));
      }
  }
  uint64_t read_place(size_t i) const {
    return places_.type == VELTDataTypeUInt32 ? static_cast<const uint32_t*>(places_.data)[i]
                                              : static_cast<const uint64_t*>(places_.data)[i];
  }

  const pooling_filter& f_;
  image_batch in_;
  const image_batch& out_delta_;
  const pool_places& places_;
  const window_shares shares_;
  const tap_places tap_places_;
  std::vector<float> columns_inside_;                    // of the elements that a window has in each line
};

// --- The activation, undone row by row -------------------------------------------------------------------------------

int undo_activation(const pooling_filter& filter, const filter_call& call, const image_batch& given, float* packed) {
  const VELTNDArrayDescriptor& shape = filter.layer.o_desc;
  const image_batch out{shape, shape.data_type, call.out, call.out_stride};
  const VELTActivation activation = with_stored_bounds(filter.layer.activation, shape);
  const size_t n = shape.size[0];
  const call_memory memory(filter.parameters, 2 * n, sizeof(float));
  if (!memory.data) return -1;
  float *const y = static_cast<float*>(memory.data), *const g = y + n;
  for (size_t item = 0; item < call.batch_size; ++item)
    for (size_t channel = 0; channel < shape.size[2]; ++channel)
      for (size_t row = 0; row < shape.size[1]; ++row, packed += n) {
        for (size_t x = 0; x < n; ++x) {
          y[x] = load(out.type, out.data, out.start(item, channel) + out.place(int64_t(row), int64_t(x)));
          g[x] = load(given.type, given.data, given.start(item, channel) + given.place(int64_t(row), int64_t(x)));
        }
        activation_backward_operands operands;
        operands.out = y, operands.out_delta = g, operands.in_delta = packed;
        apply_activation_backward(activation, operands, n);
      }
  return 0;
}

// --- The bias --------------------------------------------------------------------------------------------------------

// Adds the n elements x(i) of a packed plane: eight sums of four neighbours side by side, whose order is part of the
// result.
template <class F> float add_plane(float sum, size_t n, const F& x) {
  float p[8][4] = {}, a[4], b[4];
  size_t i = 0;
  for (; n - i >= 32; i += 32)
    for (size_t k = 0; k < 8; ++k)
      for (size_t j = 0; j < 4; ++j) p[k][j] += x(i + 4 * k + j);
  for (size_t j = 0; j < 4; ++j) {
    a[j] = ((p[2][j] + p[0][j]) + p[4][j]) + p[6][j];
    b[j] = ((p[3][j] + p[1][j]) + p[5][j]) + p[7][j];
  }
  for (; n - i >= 8; i += 8)
    for (size_t j = 0; j < 4; ++j) a[j] += x(i + j), b[j] += x(i + 4 + j);
  sum += ((a[0] + b[0]) + (a[2] + b[2])) + ((a[1] + b[1]) + (a[3] + b[3]));
  for (; i < n; ++i) sum += x(i);
  return sum;
}

void sum_bias(const image_batch& delta, size_t batch_size, VELTNDArrayDescriptor& bias) {
  const size_t width = delta.shape.size[0], height = delta.shape.size[1], channels = delta.shape.size[2];
  const bool is_packed = delta.shape.stride[0] == 1 && delta.shape.stride[1] == width;
  const size_t step = std::max<size_t>(1, bias.stride[0]);
  for (size_t c = 0; c < channels; ++c) {
    float sum = 0;
    for (size_t item = 0; item < batch_size; ++item) {
      const auto element = [&, start = delta.start(item, c)](size_t i) {
        return load(delta.type, delta.data, start + i);
      };
      if (is_packed) {
        sum = add_plane(sum, width * height, element);
        continue;
      }
      for (size_t y = 0; y < height; ++y)
        for (size_t x = 0; x < width; ++x) sum += element(delta.place(int64_t(y), int64_t(x)));
    }
    store(bias.data_type, bias.data, c * step,
          accumulates(&bias) ? load(bias.data_type, bias.data, c * step) + sum : sum);
  }
  bias.size[0] = channels, bias.size[1] = bias.size[2] = bias.size[3] = 0;
}

// --- Checks ----------------------------------------------------------------------------------------------------------

int check_deltas(const VELTNDArrayDescriptor* out, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* bias) {
  if (!out) return refuse("VELT Pooling Backward: cannot run backward without output delta");
  if (!is_delta_type(out->data_type))
    return refuse("VELT Pooling Backward: only float32 bfloat16 output delta are supported");
  if (in && !is_delta_type(in->data_type))
    return refuse("VELT Pooling Backward: only float32 bfloat16 input delta are supported");
  if (bias && !is_delta_type(bias->data_type))
    return refuse("VELT Pooling Backward: only float32 bfloat16 bias delta are supported");
  if (in && in->data_type != out->data_type)
    return refuse("VELT Pooling Backward: input and output delta have different types");
  if (!out->data || (in && !in->data) || (bias && !bias->data))
    return refuse("VELT Pooling Backward: a delta has no data");
  return 0;
}

// How a gradient lies: as it says, and dimensions behind the third are items; or as the layer's tensor, if it gives no
// sizes or both are packed.
bool describe_delta(const VELTNDArrayDescriptor& given, const VELTNDArrayDescriptor& tensor,
                    VELTNDArrayDescriptor& delta) {
  delta = tensor;
  view own;
  if (given.size[0] == 0) return true;
  if (validate_ndarray_descriptor(given) == 0 && ndarray_to_last_major(given, own) == 0) {
    if (own.rank >= 3 && std::equal(own.size, own.size + 3, tensor.size)) {
      std::copy_n(own.stride, 3, delta.stride);
      return true;
    }
    const size_t count = ndarray_packed_count(ndarray_with_strides(given));
    if (count != 0 && count == ndarray_packed_count(tensor)) return true;
  }
  return refuse<false>("VELT Pooling Backward: a delta descriptor does not match the layer");
}

int check_activation(const pooling_filter& filter, const void* out) {
  if (!out) return refuse("VELT Pooling Backward: invalid argument");
  if (activation_backward_needs_input(filter.layer.activation, false))
    return refuse(
        "VELT Pooling Backward: Fusion of compute with activation is unsupported for given activation function");
  return 0;
}

int check_places(VELTPoolingFunction function, const pool_places& places, const void* in) {
  const bool known = places.type == VELTDataTypeUInt32 || places.type == VELTDataTypeUInt64;
  if (function == VELTPoolingFunctionUnMax && !places.data)
    return refuse(known ? "VELT Pooling UnMax: indices array is NULL" : "VELT Pooling: case not implemented");
  const bool has_places = function == VELTPoolingFunctionUnMax || (function == VELTPoolingFunctionMax && places.data);
  if (has_places && !known) return refuse("VELT Pooling: case not implemented");
  const bool reads_input = function == VELTPoolingFunctionL2 || (function == VELTPoolingFunctionMax && !places.data);
  return reads_input && !in ? refuse("VELT Pooling Backward: the input is needed") : 0;
}

}  // namespace

int pooling_filter_apply_backward_batch(const pooling_filter& filter, const filter_call& call,
                                        const filter_gradients& gradients, const pool_places& places,
                                        VELTNDArrayDescriptor* bias_delta) {
  if (call.batch_size == 0) return 0;
  const VELTNDArrayDescriptor *const out_delta = gradients.out_delta, *const in_delta = gradients.in_delta;
  if (const int status = check_deltas(out_delta, in_delta, bias_delta)) return status;
  if (!in_delta && !bias_delta) return 0;
  const pooling_layer_parameters& layer = filter.layer;
  VELTNDArrayDescriptor out_shape, in_shape;
  if (!describe_delta(*out_delta, layer.o_desc, out_shape) ||
      (in_delta && !describe_delta(*in_delta, layer.i_desc, in_shape)))
    return -1;
  if (!check_pool_stride(call.batch_size, call.in_stride, layer.i_desc, "input") ||
      !check_pool_stride(call.batch_size, call.out_stride, layer.o_desc, "output"))
    return -1;
  const bool has_activation = layer.activation.function != VELTActivationFunctionIdentity;
  if (const int status = has_activation ? check_activation(filter, call.out) : 0) return status;
  if (const int status = in_delta ? check_places(layer.pooling_function, places, call.in) : 0) return status;

  // From here on the gradient is that of what came before the activation.
  VELTNDArrayDescriptor packed = layer.o_desc;
  packed.stride[0] = 1, packed.stride[1] = packed.size[0], packed.stride[2] = packed.size[0] * packed.size[1];
  const size_t item = packed.stride[2] * packed.size[2];
  const image_batch delta{out_shape, out_delta->data_type, out_delta->data, gradients.out_delta_stride};
  std::optional<call_memory> undone;
  if (has_activation) {
    undone.emplace(filter.parameters, checked_mul(call.batch_size, item), sizeof(float));
    if (!undone->data) return refuse("VELT Pooling Backward: failed to allocate memory");
    if (undo_activation(filter, call, delta, static_cast<float*>(undone->data)) != 0)
      return refuse("VELT Pooling Backward: failed to apply activation backward");
  }
  const image_batch before = has_activation ? image_batch{packed, VELTDataTypeFloat32, undone->data, item} : delta;

  if (in_delta) {
    const VELTNDArrayDescriptor& in = layer.i_desc;
    const image_batch to{in_shape, in_delta->data_type, in_delta->data, gradients.in_delta_stride};
    // Sums of bf16 are formed in a plane of floats, for which layers in memory of the caller's need both flags.
    const bool has_plane = to.type == VELTDataTypeBFloat16 && (keeps_narrow_sums(filter.parameters) ||
                                                               !(filter.parameters.flags & preallocated_memory));
    const bool sums_apart = has_plane && layer.pooling_function != VELTPoolingFunctionUnMax;
    VELTNDArrayDescriptor plane = in_shape;
    if (sums_apart) plane.stride[0] = 1, plane.stride[1] = in.size[0];
    const size_t elements = in.size[0] * in.size[1], bytes = has_plane ? elements * sizeof(float) : 0;
    const plane_workers workers(filter.parameters, bytes, bytes);
    if (workers.only_measures()) return 0;
    if (workers.failed())
      return workers.has_arena() ? -1 : refuse("VELT Pooling Apply: allocation of work buffer failed");
    const backward_pass pass(filter, call, before, places,
                             sums_apart ? VELTDataType{VELTDataTypeFloat32} : to.type, plane);
    const auto run_plane = [&](size_t i, float* memory) {
      const size_t image = i / filter.channels(), channel = i % filter.channels();
      const delta_plane result{to.type, in_delta->data, to.start(image, channel), in_shape.stride[1],
                               in_shape.stride[0]};
      const delta_plane sums = sums_apart ? delta_plane{VELTDataTypeFloat32, memory, 0, plane.stride[1], 1} : result;
      const auto each = [&](auto&& f) {
        for (int64_t y = 0; y < filter.rows.in; ++y)
          for (int64_t x = 0; x < filter.columns.in; ++x) f(y, x);
      };
      const bool adds = accumulates(in_delta);
      if (!adds && sums.type == VELTDataTypeFloat32 && sums.column == 1)
        for (size_t y = 0; y < in.size[1]; ++y)
          std::fill_n(static_cast<float*>(sums.data) + sums.place(int64_t(y), 0), in.size[0], 0.0f);
      else if (sums_apart || !adds)
        each([&](int64_t y, int64_t x) { sums.set(y, x, adds ? result.get(y, x) : 0); });
      pass.run(image, channel, sums);
      if (sums_apart) each([&](int64_t y, int64_t x) { result.set(y, x, sums.get(y, x)); });
    };
    workers.run(call.batch_size * filter.channels(), 1, elements, [&](range planes, range, float* memory) {
      for (size_t i = planes.begin; i < planes.end; ++i) run_plane(i, memory);
    });
  }
  if (bias_delta) sum_bias(before, call.batch_size, *bias_delta);
  return 0;
}

}  // namespace velt
