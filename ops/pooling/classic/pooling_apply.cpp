// The forward pass. A plane is pooled into rows of floats, which take factors, bias and activation and are rounded
// once.
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/index_types.h"
#include "foundation/thread_scratch.h"
#include "foundation/view.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/pooling/pooling.h"
#include "ops/pooling/classic/plane_workers.h"
#include "ops/pooling/classic/pooling_filter.h"

#include <optional>

namespace velt {
namespace {

template <class F> void with_floating_type(VELTDataType type, F&& f) {
  if (type == VELTDataTypeFloat32) f(std::type_identity<float>{});
  else if (type == VELTDataTypeFloat16) f(std::type_identity<half>{});
  else f(std::type_identity<bf16>{});
}

// One plane of the output on its way: rows of floats, in the output itself where they can be.
struct plane_rows {
  float* data;
  ptrdiff_t distance;
  float* operator[](int64_t row) const { return data + row * distance; }
};

class forward_pass {
 public:
  forward_pass(const pooling_filter& filter, const filter_call& call, const pool_places& places)
      : turned_(as_line(filter)), f_(turned_ ? *turned_ : filter), function_(*filter.function), call_(call),
        places_(function_.places == place_use::none ? pool_places{} : places), in_(f_.layer.i_desc),
        out_(f_.layer.o_desc) {
    if (!puts_back() && !places_.data)
      pool_.emplace(describe(), in_.data_type, VELTDataTypeFloat32, strides_of(in_), strides_of_rows(), f_.first_way());
  }

  // 0, or -1 after a message.
  int check() const {
    if (puts_back() && !places_.data) return refuse("VELT Pooling UnMax: indices array is NULL");
    if (!places_.data) return 0;
    if (!places_.has_known_type()) return refuse("VELT Pooling: case not implemented");
    const size_t end = (in_.size[1] - 1) * in_.stride[1] + (in_.size[0] - 1) * in_.stride[0] + 1;
    return puts_back() || can_hold_indices(places_.type, end) ? 0 : refuse("VELT Pooling: %s", index_type_too_small);
  }

  // Only traces tell.
  void report_slow_path() const {
    const pooling_layer_parameters& l = f_.layer;
    if (get_global_config().parameter_dumps && (!pool_ || pool_->is_slow()))
      log_when_dumping(text<160>("Pooling layer filter running slow path: stride=%zu,%zu kernel=%zu,%zu",
                                 size_t(l.stride_x), size_t(l.stride_y), size_t(l.kernel_width),
                                 size_t(l.kernel_height)).c_str());
  }

  size_t bytes_per_worker() const { return writes_in_place() ? 0 : out_.size[0] * out_.size[1] * sizeof(float); }
  // What callers have measured for layers that don't allocate.
  std::optional<size_t> claim() const {
    const uint64_t width = turned_ ? f_.padded_height : f_.padded_width;
    const auto rows = checked_mul<size_t>(f_.layer.kernel_height + 4, width + 32);
    const auto plane = checked_mul<size_t>(out_.stride[1], out_.size[1]);
    const bool whole = is_softmax(f_.layer.activation.function) && in_.data_type != VELTDataTypeFloat32;
    if (!rows || !plane) return std::nullopt;
    return checked_mul(whole ? std::max(*rows, *plane) : *rows, sizeof(float));
  }

  // Neighbouring channels are pooled at once where rows are written in place.
  void run(range planes, range rows, float* memory) const {
    const size_t together = pool_ && writes_in_place() ? out_.size[2] : 1;
    for (size_t plane = planes.begin, n = 0; plane < planes.end; plane += n) {
      n = std::min(planes.end - plane, together - plane % together);
      run(plane / out_.size[2], plane % out_.size[2], n, rows, memory);
    }
  }
  size_t divisible_rows() const { return puts_back() ? 1 : out_.size[1]; }

 private:
  bool puts_back() const { return function_.places == place_use::follows; }
  bool writes_in_place() const { return out_.data_type == VELTDataTypeFloat32 && out_.stride[0] == 1; }
  pool_strides strides_of_rows() const {
    return writes_in_place() ? strides_of(out_) : pool_strides{0, ptrdiff_t(out_.size[0]), 1};
  }

  void run(size_t item, size_t channel, size_t channels, range part, float* memory) const {
    const auto* in = element_ptr(call_.in, in_.data_type, item * call_.in_stride + channel * in_.stride[2]);
    auto* out = element_ptr(call_.out, out_.data_type, item * call_.out_stride + channel * out_.stride[2]);
    plane_rows rows = writes_in_place() ? plane_rows{reinterpret_cast<float*>(out), ptrdiff_t(out_.stride[1])}
                                        : plane_rows{memory, ptrdiff_t(out_.size[0])};
    if (pool_) pool_->run(in, rows.data, channels, part);
    else if (puts_back()) put_back(in, item, channel, rows);
    else find_places(in, item * places_.stride + channel * out_.stride[2], rows, part);
    const range all = puts_back() ? range{0, out_.size[1]} : part;
    // Rows that follow each other are finished as one, but for a softmax.
    const size_t width = out_.size[0];
    const bool are_one = rows.distance == ptrdiff_t(width) && out_.stride[0] == 1 && out_.stride[1] == width &&
                         !is_softmax(f_.layer.activation.function);
    const size_t together = are_one ? all.end - all.begin : 1;
    for (; channels > 0; --channels, ++channel, rows.data += out_.stride[2])
      for (size_t row = all.begin; row < all.end; row += together) finish(rows, {row, row + together}, channel, out);
  }

  // Averages that count padding are sums here, which `finish` divides. Maxima with places leave out each NaN, and so do
  // their gradients: the others follow them.
  pooling describe() const {
    return {.function = *function_.kernel,
            .divisor = function_.counts_padding() ? pool_divisor::none : function_.divisor,
            .order = function_.order, .rows = f_.rows, .columns = f_.columns, .leaves_out_nans = true};
  }

  // The first of the largest elements and its distance from the plane's first one. Windows that see nothing get a place
  // outside of every plane.
  void find_places(const std::byte* in, size_t at, const plane_rows& rows, range part) const {
    const auto line = ptrdiff_t(in_.stride[1]), column = ptrdiff_t(in_.stride[0]);
    auto* const places = static_cast<int64_t*>(thread_scratch(out_.size[0] * sizeof(int64_t)));
    const auto write = [&]<class Place>(Place* all) {
      for (auto y = int64_t(part.begin); y < int64_t(part.end); ++y) {
        find_largest_taps(in_.data_type, {in, line, column, f_.rows, f_.columns, y, rows[y], places, line, column});
        Place* const to = all + at + size_t(y) * out_.stride[1];
        for (size_t x = 0; x < out_.size[0]; ++x)
          to[x * out_.stride[0]] = Place(places[x] < 0 ? first_place(y, int64_t(x)) : places[x]);
      }
    };
    if (places_.type == VELTDataTypeUInt32) write(static_cast<uint32_t*>(places_.data));
    else write(static_cast<uint64_t*>(places_.data));
  }
  ptrdiff_t first_place(int64_t y, int64_t x) const {
    const window_axis::taps lines = taps_inside(f_.rows, y), taps = taps_inside(f_.columns, x);
    if (lines.count == 0 || taps.count == 0) return -1;
    return lines.position * ptrdiff_t(in_.stride[1]) + taps.position * ptrdiff_t(in_.stride[0]);
  }

  // Places outside the output are left out; later elements win.
  void put_back(const std::byte* in, size_t item, size_t channel, const plane_rows& rows) const {
    for (int64_t y = 0; y < f_.rows.out; ++y) std::fill_n(rows[y], out_.size[0], 0.0f);
    with_floating_type(in_.data_type, [&]<class T>(std::type_identity<T>) {
      places_.each(item, channel, in_, out_, size_t(rows.distance), [&](size_t y, size_t x, size_t to) {
        rows.data[to] = to_float(reinterpret_cast<const T*>(in)[y * in_.stride[1] + x * in_.stride[0]]);
      });
    });
  }

  // Factors, bias and activation; then the rows go to their place.
  void finish(const plane_rows& rows, range some, size_t channel, std::byte* out) const {
    if (function_.counts_padding())
      for (size_t y = some.begin; y < some.end; ++y) f_.average_row(rows[int64_t(y)], int64_t(y));
    float* const row = rows[int64_t(some.begin)];
    const size_t n = (some.end - some.begin) * out_.size[0];
    const VELTActivation& activation = f_.layer.activation;
    if (is_softmax(activation.function)) {
      apply_activation_to_rows(VELTDataTypeFloat32, row, activation, n, 1, n, 0);
    } else if (f_.bias || activation.function != VELTActivationFunctionIdentity) {
      float bias = f_.bias ? f_.bias[channel] : 0;
      // Elements that are moved as they are meet a bias of their own type.
      if (function_.places != place_use::none)
        with_floating_type(out_.data_type,
                           [&]<class T>(std::type_identity<T>) { bias = to_float(from_float<T>(bias)); });
      apply_bias_and_activation(VELTDataTypeFloat32, row, row, activation, n, bias);
    }
    if (writes_in_place()) return;
    with_floating_type(out_.data_type, [&]<class T>(std::type_identity<T>) {
      T* const to = reinterpret_cast<T*>(out) + some.begin * out_.stride[1];
      if (out_.stride[0] == 1) convert_elements(n, VELTDataTypeFloat32, row, out_.data_type, to);
      else for (size_t x = 0; x < n; ++x) to[x * out_.stride[0]] = from_float<T>(row[x]);
    });
  }

  const std::optional<pooling_filter> turned_;
  const pooling_filter& f_;
  const pooling_function& function_;
  const filter_call& call_;
  pool_places places_;
  const VELTNDArrayDescriptor &in_, &out_;
  std::optional<pool_planes> pool_;
};

}  // namespace

int pooling_filter_apply_batch(const pooling_filter& filter, const filter_call& call, const pool_places& places) {
  if (!call.in) return refuse("VELT Pooling Filter: input is NULL");
  if (!call.out) return refuse("VELT Pooling Filter: output is NULL");
  if (call.batch_size == 0)
    return refuse_when_dumping<0>("VELT Pooling Filter Warning: Batch size is 0, nothing to do");
  if (!check_batch_strides(filter, call)) return -1;
  const forward_pass pass(filter, call, places);
  if (const int status = pass.check()) return status;
  pass.report_slow_path();
  const plane_workers workers(filter.parameters, pass.bytes_per_worker(), pass.claim());
  if (workers.only_measures()) return 0;
  if (workers.failed())
    return workers.has_arena() ? -1 : refuse("VELT Pooling Apply: allocation of work buffer failed");
  const auto &in = filter.layer.i_desc.size, &out = filter.layer.o_desc.size;
  workers.run(call.batch_size * filter.channels(), pass.divisible_rows(), std::max(in[0] * in[1], out[0] * out[1]),
              [&](range planes, range rows, float* memory) { pass.run(planes, rows, memory); });
  return 0;
}

}  // namespace velt
