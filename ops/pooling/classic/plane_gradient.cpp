#include "ops/pooling/classic/plane_gradient.h"

#include "kernels/conversion/conversion.h"
#include "kernels/pooling/pooling.h"
#include "kernels/pooling/sum_gradient.h"

#include <optional>
#include <vector>

namespace velt {

// Calls f(i, offset, count) for contiguous runs of elements that cover some planes. i is the number of the first
// element, counted through all planes, and `offset` its offset in the image.
template <class F> static void for_each_packed_run(const VELTNDArrayDescriptor& image, size_t plane_count, F&& f) {
  const size_t width = image.size[0], plane_elements = width * image.size[1],
               element_count = plane_count * plane_elements;
  const bool has_packed_rows = image.stride[0] == 1, has_packed_planes = has_packed_rows && image.stride[1] == width;
  const size_t run_length = has_packed_planes && image.stride[2] == plane_elements ? element_count
                            : has_packed_planes                                    ? plane_elements
                            : has_packed_rows                                      ? width
                                                                                   : 1;
  for (size_t i = 0; i < element_count; i += run_length)
    f(i,
      i / plane_elements * image.stride[2] + i % plane_elements / width * image.stride[1] + i % width * image.stride[0],
      run_length);
}

void image_batch::read_planes(size_t batch_item, size_t channel, float* out, size_t plane_count) const {
  const element_conversion conversion(type, VELTDataTypeFloat32);
  for_each_packed_run(shape, plane_count,
                      [&, in = plane_ptr(batch_item, channel)](size_t i, size_t offset, size_t count) {
                        conversion.convert(count, element_ptr(in, type, offset), out + i);
                      });
}
void image_batch::write_plane(size_t batch_item, size_t channel, const float* in) const {
  for_each_packed_run(shape, 1, [&, out = plane_ptr(batch_item, channel)](size_t i, size_t offset, size_t count) {
    convert_elements(count, VELTDataTypeFloat32, in + i, type, element_ptr(out, type, offset));
  });
}

namespace {

// The gradients of a plane of outputs and of the plane of inputs. `out_delta` is packed, and `pool_block` more floats
// can be read after it. `in_delta` is accumulated in fp32.
struct plane_deltas {
  size_t batch_item, channel;
  const float* out_delta;
  float* in_delta;
};

// Iterates over the planes of a gradient. The input's gradient is accumulated in place if it is fp32, and otherwise in
// a buffer, which is then rounded to its type.
class plane_delta_loop {
 public:
  plane_delta_loop(const pool_gradient& gradient, range planes, float* scratch)
      : g(gradient), in_delta_row_stride(is_in_place() ? g.in_delta.shape.stride[1] : g.in_delta.shape.size[0]),
        planes_(planes),
        own_buffer_(is_in_place() || scratch ? 0 : g.in_delta.shape.size[0] * g.in_delta.shape.size[1]),
        buffer_(scratch ? scratch : own_buffer_.data()) {}

  // Calls f(plane) for each plane. Unless `prepare` is null, first calls prepare(batch_item, channel, count, out_delta)
  // for several adjacent planes, which may change `out_delta`. Before f, the input's gradient is set to 0, or to its
  // old value if it is accumulated; with `overwrites_all`, f sets it itself.
  template <class Prepare, class Give> void for_each_plane(bool overwrites_all, Prepare prepare, Give&& f) const {
    constexpr bool has_prepare = !std::is_null_pointer_v<Prepare>;
    const VELTNDArrayDescriptor &in = g.in_delta.shape, &out = g.out_delta.shape;
    const size_t window_count = out.size[0] * out.size[1], max_planes = std::max<size_t>(1, 1024 / window_count);
    const bool can_read_in_place = !has_prepare && g.out_delta.type == VELTDataTypeFloat32 && out.stride[0] == 1 &&
                                   out.stride[1] == out.size[0] && g.out_delta.data != g.in_delta.data;
    std::vector<float> out_deltas(window_count * max_planes + pool_block);
    for (size_t i = planes_.begin, count = 0; i < planes_.end; i += count) {
      const size_t batch_item = i / in.size[2], first_channel = i % in.size[2];
      count = std::min({max_planes, planes_.end - i, in.size[2] - first_channel});
      // The output's gradient is read in place if at least `pool_block` elements follow it.
      const bool reads_in_place =
          can_read_in_place && (in.size[2] - first_channel - count) * out.stride[2] >= pool_block;
      if (!reads_in_place) g.out_delta.read_planes(batch_item, first_channel, out_deltas.data(), count);
      if constexpr (has_prepare) prepare(batch_item, first_channel, count, out_deltas.data());
      for (size_t channel = first_channel; channel < first_channel + count; ++channel) {
        float* const in_delta =
            is_in_place() ? reinterpret_cast<float*>(g.in_delta.plane_ptr(batch_item, channel)) : buffer_;
        if (!overwrites_all && !g.accumulates)
          for (size_t y = 0; y < in.size[1]; ++y) std::fill_n(in_delta + y * in_delta_row_stride, in.size[0], 0.0f);
        if (g.accumulates && !is_in_place()) g.in_delta.read_planes(batch_item, channel, in_delta);
        f(plane_deltas{batch_item, channel,
                       reads_in_place ? reinterpret_cast<const float*>(g.out_delta.plane_ptr(batch_item, channel))
                                      : &out_deltas[(channel - first_channel) * window_count],
                       in_delta});
        if (!is_in_place()) g.in_delta.write_plane(batch_item, channel, in_delta);
      }
    }
  }
  template <class Give> void for_each_plane(Give&& f) const { for_each_plane(false, nullptr, f); }
  void accumulate(float& sum, float value) const {
    sum += value;
    if (g.rounds_to_bf16) sum = to_float(to_bf16(sum));
  }

  const pool_gradient& g;
  const size_t in_delta_row_stride;      // between the rows of plane_deltas::in_delta

 private:
  bool is_in_place() const { return g.in_delta.type == VELTDataTypeFloat32 && g.in_delta.shape.stride[0] == 1; }

  const range planes_;
  std::vector<float> own_buffer_;
  float* const buffer_;
};

// Adds the gradient of each window to the first maximum of the window. NaNs get nothing.
void add_to_maxima(const plane_delta_loop& planes) {
  const pooling_filter& f = planes.g.filter;
  const image_batch& in = planes.g.in;
  const auto row_stride = ptrdiff_t(in.shape.stride[1]), column_stride = ptrdiff_t(in.shape.stride[0]);
  const auto n = static_cast<size_t>(f.columns.out);
  std::vector<float> maxima(n);
  std::vector<int64_t> offsets(n);
  planes.for_each_plane([&](const plane_deltas& plane) {
    const std::byte* const x = in.plane_ptr(plane.batch_item, plane.channel);
    const float* out_delta = plane.out_delta;
    for (int64_t y = 0; y < f.rows.out; ++y, out_delta += n) {
      find_argmax(in.type, {x, row_stride, column_stride, f.rows, f.columns, y, maxima.data(), offsets.data(),
                            ptrdiff_t(planes.in_delta_row_stride), 1});
      for (size_t i = 0; i < n; ++i)
        if (offsets[i] >= 0) planes.accumulate(plane.in_delta[offsets[i]], out_delta[i]);
    }
  });
}

// Adds gradients by the stored indices. With `scatters`, for maxima, the indices are positions in the input, which the
// output's gradient is added to. Otherwise, for unpooling, they are positions in the output, whose gradient is added to
// the input's.
void add_by_index(const plane_delta_loop& planes, bool scatters) {
  const VELTNDArrayDescriptor &in = planes.g.filter.layer.i_desc, &out = planes.g.filter.layer.o_desc;
  const size_t width = out.size[0];
  planes.for_each_plane([&](const plane_deltas& plane) {
    planes.g.indices.for_each_target(
        plane.batch_item, plane.channel, scatters ? out : in, scatters ? in : out,
        scatters ? planes.in_delta_row_stride : width, [&](size_t y, size_t x, size_t target) {
          if (scatters) planes.accumulate(plane.in_delta[target], plane.out_delta[y * width + x]);
          else planes.accumulate(plane.in_delta[y * planes.in_delta_row_stride + x], plane.out_delta[target]);
        });
  });
}

// Returns the factor of each element in an average, or nullopt if it isn't the same for all windows.
std::optional<float> find_uniform_factor(const pooling_filter& f) {
  const auto is_last_window_inside = [](const window_axis& axis, uint64_t padded) {
    return (axis.out - 1) * axis.step + axis.window <= static_cast<int64_t>(padded);
  };
  if (!f.function->includes_padding() || (f.has_long_windows() && f.has_padding()) ||
      !is_last_window_inside(f.columns, f.padded_width) || !is_last_window_inside(f.rows, f.padded_height))
    return std::nullopt;
  return 1.0f / static_cast<float>(f.columns.window * f.rows.window);
}

// Adds the same part of a window's gradient to each of its elements.
void add_averages(const plane_delta_loop& planes) {
  const pool_gradient& g = planes.g;
  // Elements of a transposed column belong to no other windows. Adding -0 doesn't change any value, not even -0.
  const sum_gradient gradient(g.filter.rows, g.filter.columns, g.filter.is_transposed ? -0.0f : 0.0f);
  const std::optional<float> uniform_factor = find_uniform_factor(g.filter);
  const auto distribute = [&](const plane_deltas& plane) {
    gradient.distribute(plane.out_delta, uniform_factor.value_or(1), plane.in_delta,
                        ptrdiff_t(planes.in_delta_row_stride), g.accumulates, g.rounds_to_bf16);
  };
  const auto divide = [&](size_t, size_t, size_t count, float* results) {
    const int64_t rows = g.filter.rows.out;
    for (int64_t i = 0; i < int64_t(count) * rows; ++i, results += g.filter.columns.out)
      g.filter.convert_sums_to_averages(results, i % rows);
  };
  if (uniform_factor) planes.for_each_plane(!g.accumulates, nullptr, distribute);
  else planes.for_each_plane(!g.accumulates, divide, distribute);
}

// The derivative of an L2 norm by an element is the element divided by the norm, or 0 if the norm is 0.
void add_norms(const plane_delta_loop& planes) {
  const pool_gradient& g = planes.g;
  const window_axis &rows = g.filter.rows, &columns = g.filter.columns;
  const auto width = static_cast<size_t>(columns.in), height = static_cast<size_t>(rows.in),
             window_count = static_cast<size_t>(columns.out * rows.out);
  const pooling norm{.function = pool_function::l2, .order = pool_order::columns, .rows = rows, .columns = columns};
  const pooling_plan pool(norm, g.in.type, VELTDataTypeFloat32, make_pool_strides(g.in.shape),
                          {0, ptrdiff_t(columns.out), 1, ptrdiff_t(window_count)}, g.filter.first_algorithm());
  const sum_gradient gradient(rows, columns);
  std::vector<float> norms, factors(width * height), elements(width * height);
  // Elements outside of all windows get 0, even if they are NaN or infinite.
  gradient.distribute(std::vector<float>(window_count + pool_block, 1.0f).data(), 1, factors.data(), columns.in, false,
                      false);
  std::vector<size_t> uncovered;
  for (size_t i = 0; i < factors.size(); ++i)
    if (factors[i] == 0) uncovered.push_back(i);
  const auto divide = [&](size_t batch_item, size_t channel, size_t count, float* out_delta) {
    norms.resize(count * window_count);
    pool.run(g.in.plane_ptr(batch_item, channel), norms.data(), count);
    for (size_t i = 0; i < norms.size(); ++i) {
      const float quotient = out_delta[i] / norms[i];
      out_delta[i] = norms[i] == 0 ? 0 : quotient;
    }
  };
  planes.for_each_plane(false, divide, [&](const plane_deltas& plane) {
    gradient.distribute(plane.out_delta, 1, factors.data(), columns.in, false, false);
    g.in.read_planes(plane.batch_item, plane.channel, elements.data());
    for (const size_t i : uncovered) elements[i] = 0;
    for (size_t y = 0; y < height; ++y) {
      float* const in_delta = plane.in_delta + y * planes.in_delta_row_stride;
      const float *const factor = &factors[y * width], *const element = &elements[y * width];
      for (size_t x = 0; x < width; ++x) planes.accumulate(in_delta[x], factor[x] * element[x]);
    }
  });
}

}  // namespace

void compute_pool_gradient(const pool_gradient& g, range planes, float* scratch) {
  const plane_delta_loop loop(g, planes, scratch);
  switch (g.filter.function->gradient) {
    case pool_gradient_rule::none: return;               // rejected before
    case pool_gradient_rule::equal_parts: return add_averages(loop);
    case pool_gradient_rule::to_maximum: return g.indices.data ? add_by_index(loop, true) : add_to_maxima(loop);
    case pool_gradient_rule::by_index: return add_by_index(loop, false);
    case pool_gradient_rule::of_norm: return add_norms(loop);
  }
}

}  // namespace velt
