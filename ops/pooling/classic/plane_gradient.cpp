#include "ops/pooling/classic/plane_gradient.h"

#include "kernels/conversion/conversion.h"
#include "kernels/pooling/pooling.h"
#include "kernels/pooling/sum_gradient.h"

#include <optional>
#include <vector>

namespace velt {

// Splits some planes into contiguous runs of elements, which are as long as possible. Calls process_run(first_element,
// offset, run_length) for each run:
// - first_element: index of the run's first element, in row-major order through all planes
// - offset: offset of this element in memory
template <class F>
static void for_each_packed_run(const VELTNDArrayDescriptor& image, size_t plane_count, F&& process_run) {
  const size_t width = image.size[0], plane_size = width * image.size[1],
               element_count = plane_count * plane_size;
  const bool has_packed_rows = image.stride[0] == 1, has_packed_planes = has_packed_rows && image.stride[1] == width;
  const size_t run_length = has_packed_planes && image.stride[2] == plane_size ? element_count
                            : has_packed_planes                                ? plane_size
                            : has_packed_rows                                  ? width
                                                                               : 1;
  for (size_t first_element = 0; first_element < element_count; first_element += run_length)
    process_run(first_element,
                first_element / plane_size * image.stride[2] + first_element % plane_size / width * image.stride[1] +
                    first_element % width * image.stride[0],
                run_length);
}

void image_batch::read_planes(size_t batch_item, size_t channel, float* out, size_t plane_count) const {
  const element_conversion to_fp32(type, VELTDataTypeFloat32);
  for_each_packed_run(shape, plane_count,
                      [&, in = plane_ptr(batch_item, channel)](size_t first_element, size_t offset, size_t run_length) {
                        to_fp32.convert(run_length, element_ptr(in, type, offset), out + first_element);
                      });
}
void image_batch::write_plane(size_t batch_item, size_t channel, const float* in) const {
  for_each_packed_run(
      shape, 1, [&, out = plane_ptr(batch_item, channel)](size_t first_element, size_t offset, size_t run_length) {
        convert_elements(run_length, VELTDataTypeFloat32, in + first_element, type, element_ptr(out, type, offset));
      });
}

namespace {

// The gradients of one plane, in fp32. The output's gradient is contiguous and followed by at least `floats_per_vector`
// readable floats. Kernels add their results to the input's gradient.
struct plane_deltas {
  size_t batch_item, channel;
  const float* out_delta;
  float* in_delta;
};

// Iterates over the planes of a pool's gradient. Writes the gradient of the input directly to the caller's memory if it
// is fp32, and otherwise to a buffer, which is then converted to the type of the gradient.
class plane_delta_loop {
 public:
  plane_delta_loop(const pool_gradient& gradient, range planes, float* scratch)
      : args(gradient),
        in_delta_row_stride(writes_directly() ? args.in_delta.shape.stride[1] : args.in_delta.shape.size[0]),
        planes_(planes),
        allocated_buffer_(writes_directly() || scratch ? 0 : args.in_delta.shape.size[0] * args.in_delta.shape.size[1]),
        buffer_(scratch ? scratch : allocated_buffer_.data()) {}

  // Calls process_plane(plane) for each plane.
  // - transform_out_deltas: null, or a function that may change the output's gradient first. Its parameters, for
  //   several adjacent planes, are (batch_item, first_channel, count, out_delta).
  // - overwrites_in_delta: whether process_plane initializes the gradient of the input. Otherwise, it is initialized
  //   with the old gradient if the layer accumulates gradients, and else with 0.
  template <class Transform, class F>
  void for_each_plane(bool overwrites_in_delta, Transform transform_out_deltas, F&& process_plane) const {
    constexpr bool has_transform = !std::is_null_pointer_v<Transform>;
    const VELTNDArrayDescriptor &in = args.in_delta.shape, &out = args.out_delta.shape;
    const size_t window_count = out.size[0] * out.size[1], max_planes = std::max<size_t>(1, 1024 / window_count);
    const bool can_read_directly = !has_transform && args.out_delta.type == VELTDataTypeFloat32 && out.stride[0] == 1 &&
                                   out.stride[1] == out.size[0] && args.out_delta.data != args.in_delta.data;
    std::vector<float> out_deltas(window_count * max_planes + floats_per_vector);
    for (size_t i = planes_.begin, count = 0; i < planes_.end; i += count) {
      const size_t batch_item = i / in.size[2], first_channel = i % in.size[2];
      count = std::min({max_planes, planes_.end - i, in.size[2] - first_channel});
      // The output's gradient is read without a copy if at least `floats_per_vector` elements follow it in memory.
      const bool reads_directly =
          can_read_directly && (in.size[2] - first_channel - count) * out.stride[2] >= floats_per_vector;
      if (!reads_directly) args.out_delta.read_planes(batch_item, first_channel, out_deltas.data(), count);
      if constexpr (has_transform) transform_out_deltas(batch_item, first_channel, count, out_deltas.data());
      for (size_t channel = first_channel; channel < first_channel + count; ++channel) {
        float* const in_delta =
            writes_directly() ? reinterpret_cast<float*>(args.in_delta.plane_ptr(batch_item, channel)) : buffer_;
        if (!overwrites_in_delta && !args.accumulates)
          for (size_t y = 0; y < in.size[1]; ++y) std::fill_n(in_delta + y * in_delta_row_stride, in.size[0], 0.0f);
        if (args.accumulates && !writes_directly()) args.in_delta.read_planes(batch_item, channel, in_delta);
        process_plane(plane_deltas{batch_item, channel,
                                   reads_directly
                                       ? reinterpret_cast<const float*>(args.out_delta.plane_ptr(batch_item, channel))
                                       : &out_deltas[(channel - first_channel) * window_count],
                                   in_delta});
        if (!writes_directly()) args.in_delta.write_plane(batch_item, channel, in_delta);
      }
    }
  }
  template <class F> void for_each_plane(F&& process_plane) const { for_each_plane(false, nullptr, process_plane); }
  void add_and_round(float& sum, float value) const {
    sum += value;
    if (args.rounds_to_bf16) sum = to_float(to_bf16(sum));
  }

  const pool_gradient& args;
  const size_t in_delta_row_stride;      // row stride of plane_deltas::in_delta

 private:
  bool writes_directly() const {
    return args.in_delta.type == VELTDataTypeFloat32 && args.in_delta.shape.stride[0] == 1;
  }

  const range planes_;
  std::vector<float> allocated_buffer_;
  float* const buffer_;
};

// Adds the gradient of each maximum to the first element of the window that is equal to it. NaNs get no gradient.
void add_deltas_to_maxima(const plane_delta_loop& loop) {
  const pooling_filter& filter = loop.args.filter;
  const image_batch& in = loop.args.in;
  const auto row_stride = ptrdiff_t(in.shape.stride[1]), column_stride = ptrdiff_t(in.shape.stride[0]);
  const auto outputs_per_row = static_cast<size_t>(filter.x_axis.out_size);
  std::vector<float> maxima(outputs_per_row);
  std::vector<int64_t> max_offsets(outputs_per_row);
  loop.for_each_plane([&](const plane_deltas& plane) {
    const std::byte* const in_plane = in.plane_ptr(plane.batch_item, plane.channel);
    const float* out_delta = plane.out_delta;
    for (int64_t y = 0; y < filter.y_axis.out_size; ++y, out_delta += outputs_per_row) {
      find_argmax(in.type, {in_plane, row_stride, column_stride, filter.y_axis, filter.x_axis, y, maxima.data(),
                            max_offsets.data(), ptrdiff_t(loop.in_delta_row_stride), 1});
      for (size_t i = 0; i < outputs_per_row; ++i)
        if (max_offsets[i] >= 0) loop.add_and_round(plane.in_delta[max_offsets[i]], out_delta[i]);
    }
  });
}

// Adds the gradient of the output to that of the input, at the positions that the layer's indices refer to.
// - Max pooling (scatters_to_input): each output element has an index, the position of its maximum in the input. The
//   gradient of the output element is added there.
// - Unpooling: each input element has an index, the position in the output to which it was copied. The gradient at this
//   position is added to that of the input element.
void add_deltas_by_index(const plane_delta_loop& loop, bool scatters_to_input) {
  const VELTNDArrayDescriptor &in = loop.args.filter.layer.i_desc, &out = loop.args.filter.layer.o_desc;
  const size_t width = out.size[0];
  loop.for_each_plane([&](const plane_deltas& plane) {
    loop.args.indices.for_each_indexed_element(
        plane.batch_item, plane.channel, scatters_to_input ? out : in, scatters_to_input ? in : out,
        scatters_to_input ? loop.in_delta_row_stride : width, [&](size_t y, size_t x, size_t target_offset) {
          if (scatters_to_input) loop.add_and_round(plane.in_delta[target_offset], plane.out_delta[y * width + x]);
          else loop.add_and_round(plane.in_delta[y * loop.in_delta_row_stride + x], plane.out_delta[target_offset]);
        });
  });
}

// Returns the factor by which the sum of a window is multiplied to get the average. Returns nullopt if the factor isn't
// the same for all windows.
std::optional<float> find_uniform_factor(const pooling_filter& filter) {
  const auto is_last_window_inside = [](const window_axis& axis, uint64_t padded_size) {
    return (axis.out_size - 1) * axis.step + axis.window_size <= static_cast<int64_t>(padded_size);
  };
  if (!filter.function->includes_padding() || (filter.has_long_windows() && filter.has_padding()) ||
      !is_last_window_inside(filter.x_axis, filter.padded_width) ||
      !is_last_window_inside(filter.y_axis, filter.padded_height))
    return std::nullopt;
  return 1.0f / static_cast<float>(filter.x_axis.window_size * filter.y_axis.window_size);
}

// Computes the gradient of averages: each element of a window gets the same fraction of the window's gradient.
void add_average_pooling_gradients(const plane_delta_loop& loop) {
  const pool_gradient& args = loop.args;
  // A single column may be processed as a row, but must get the same bits as if it were processed as a column. Adding
  // -0 where no window begins never changes a value, whereas adding 0 would change -0.
  const sum_gradient distributor(args.filter.y_axis, args.filter.x_axis, args.filter.is_transposed ? -0.0f : 0.0f);
  const std::optional<float> uniform_factor = find_uniform_factor(args.filter);
  const auto distribute_deltas = [&](const plane_deltas& plane) {
    distributor.distribute_window_values(plane.out_delta, uniform_factor.value_or(1), plane.in_delta,
                                         ptrdiff_t(loop.in_delta_row_stride), args.accumulates, args.rounds_to_bf16);
  };
  const auto divide_by_window_sizes = [&](size_t, size_t, size_t count, float* out_delta_row) {
    const int64_t outputs_per_column = args.filter.y_axis.out_size;
    for (int64_t i = 0; i < int64_t(count) * outputs_per_column; ++i, out_delta_row += args.filter.x_axis.out_size)
      args.filter.convert_sums_to_averages(out_delta_row, i % outputs_per_column);
  };
  if (uniform_factor) loop.for_each_plane(!args.accumulates, nullptr, distribute_deltas);
  else loop.for_each_plane(!args.accumulates, divide_by_window_sizes, distribute_deltas);
}

// Computes the gradient of L2 norms. The derivative of the norm with respect to an element is the element divided by
// the norm, or 0 if the norm is 0.
void add_norm_gradients(const plane_delta_loop& loop) {
  const pool_gradient& args = loop.args;
  const window_axis &y_axis = args.filter.y_axis, &x_axis = args.filter.x_axis;
  const auto width = static_cast<size_t>(x_axis.in_size), height = static_cast<size_t>(y_axis.in_size),
             window_count = static_cast<size_t>(x_axis.out_size * y_axis.out_size);
  const pooling norm{
      .reduction = pool_reduction::l2, .order = pool_order::column_by_column, .y_axis = y_axis, .x_axis = x_axis};
  const pooling_plan norm_plan(norm, args.in.type, VELTDataTypeFloat32, make_pool_strides(args.in.shape),
                               {0, ptrdiff_t(x_axis.out_size), 1, ptrdiff_t(window_count)},
                               args.filter.first_algorithm());
  const sum_gradient distributor(y_axis, x_axis);
  std::vector<float> norms, delta_sums(width * height), elements(width * height);
  // Finds the elements that are in no window. They get 0, even if they are NaN or infinite.
  distributor.distribute_window_values(std::vector<float>(window_count + floats_per_vector, 1.0f).data(), 1,
                                       delta_sums.data(), x_axis.in_size, false, false);
  std::vector<size_t> elements_outside_windows;
  for (size_t i = 0; i < delta_sums.size(); ++i)
    if (delta_sums[i] == 0) elements_outside_windows.push_back(i);
  const auto divide_by_norms = [&](size_t batch_item, size_t channel, size_t count, float* out_delta) {
    norms.resize(count * window_count);
    norm_plan.run(args.in.plane_ptr(batch_item, channel), norms.data(), count);
    for (size_t i = 0; i < norms.size(); ++i) {
      const float quotient = out_delta[i] / norms[i];
      out_delta[i] = norms[i] == 0 ? 0 : quotient;
    }
  };
  loop.for_each_plane(false, divide_by_norms, [&](const plane_deltas& plane) {
    distributor.distribute_window_values(plane.out_delta, 1, delta_sums.data(), x_axis.in_size, false, false);
    args.in.read_planes(plane.batch_item, plane.channel, elements.data());
    for (const size_t i : elements_outside_windows) elements[i] = 0;
    for (size_t y = 0; y < height; ++y) {
      float* const in_delta = plane.in_delta + y * loop.in_delta_row_stride;
      const float *const delta_sum_row = &delta_sums[y * width], *const element_row = &elements[y * width];
      for (size_t x = 0; x < width; ++x) loop.add_and_round(in_delta[x], delta_sum_row[x] * element_row[x]);
    }
  });
}

}  // namespace

void compute_pool_gradient(const pool_gradient& gradient, range planes, float* scratch) {
  const plane_delta_loop loop(gradient, planes, scratch);
  switch (gradient.filter.function->gradient_rule) {
    case pool_gradient_rule::none: return;               // check_gradient_operands has rejected functions without a
                                                         // gradient
    case pool_gradient_rule::split_equally: return add_average_pooling_gradients(loop);
    case pool_gradient_rule::assign_to_maximum:
      return gradient.indices.data ? add_deltas_by_index(loop, true) : add_deltas_to_maxima(loop);
    case pool_gradient_rule::scatter_by_index: return add_deltas_by_index(loop, false);
    case pool_gradient_rule::scale_by_value: return add_norm_gradients(loop);
  }
}

}  // namespace velt
