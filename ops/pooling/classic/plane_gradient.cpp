#include "ops/pooling/classic/plane_gradient.h"

#include "kernels/conversion/conversion.h"
#include "kernels/pooling/pooling.h"
#include "kernels/pooling/sum_gradient.h"

#include <functional>
#include <optional>
#include <vector>

namespace velt {

// Returns how many elements are contiguous in each run if some planes are split into runs that are as long as possible.
static size_t find_packed_run_length(const VELTNDArrayDescriptor& image, size_t plane_count) {
  const size_t width = image.size[0], plane_size = width * image.size[1];
  if (image.stride[0] != 1) return 1;
  if (image.stride[1] != width) return width;
  if (image.stride[2] != plane_size) return plane_size;
  return plane_count * plane_size;
}

// Splits some planes into contiguous runs of elements, which are as long as possible. Calls process_run(first_element,
// offset, run_length) for each run:
// - first_element: index of the run's first element, in row-major order through all planes
// - offset: offset of this element in memory
template <class F>
static void for_each_packed_run(const VELTNDArrayDescriptor& image, size_t plane_count, F&& process_run) {
  const size_t width = image.size[0], plane_size = width * image.size[1];
  const size_t run_length = find_packed_run_length(image, plane_count);
  for (size_t first_element = 0; first_element < plane_count * plane_size; first_element += run_length) {
    const size_t plane = first_element / plane_size, position_in_plane = first_element % plane_size;
    const size_t row = position_in_plane / width, column = position_in_plane % width;
    const size_t offset = plane * image.stride[2] + row * image.stride[1] + column * image.stride[0];
    process_run(first_element, offset, run_length);
  }
}

void image_batch::read_planes(size_t batch_item, size_t first_channel, float* out, size_t plane_count) const {
  const element_conversion to_fp32(type, VELTDataTypeFloat32);
  const std::byte* const in = plane_ptr(batch_item, first_channel);
  for_each_packed_run(shape, plane_count, [&](size_t first_element, size_t offset, size_t run_length) {
    to_fp32.convert(run_length, element_ptr(in, type, offset), out + first_element);
  });
}
void image_batch::write_plane(size_t batch_item, size_t channel, const float* in) const {
  constexpr size_t plane_count = 1;
  std::byte* const out = plane_ptr(batch_item, channel);
  for_each_packed_run(shape, plane_count, [&](size_t first_element, size_t offset, size_t run_length) {
    convert_elements(run_length, VELTDataTypeFloat32, in + first_element, type, element_ptr(out, type, offset));
  });
}

namespace {

// --- Iteration over planes -------------------------------------------------------------------------------------------

// The gradients of one plane, in fp32. Functions add their results to the input's gradient.
struct plane_deltas {
  size_t batch_item, channel;
  const float* out_delta;                // contiguous, and followed by at least `floats_per_vector` readable floats
  float* in_delta;                       // rows have a stride of plane_delta_loop::in_delta_row_stride
};

// Some adjacent planes of one batch item.
struct plane_group { size_t batch_item, first_channel, plane_count; };

// Changes the output's gradient of some planes before it is distributed to the input. The planes are contiguous.
using out_delta_transform = std::function<void(const plane_group& planes, float* out_deltas)>;

// Iterates over the planes of a pool's gradient. Writes the gradient of the input directly to the caller's memory if it
// is fp32, and otherwise to a buffer, which is then converted to the type of the gradient.
class plane_delta_loop {
 public:
  // `scratch` has a float for each element of an input plane. If it is null, the loop allocates memory.
  plane_delta_loop(const pool_gradient& gradient, range planes, float* scratch)
      : args(gradient),
        in_delta_row_stride(writes_directly() ? args.in_delta.shape.stride[1] : args.in_delta.shape.size[0]),
        planes_(planes), in_delta_buffer_(scratch) {
    if (writes_directly() || scratch) return;
    allocated_buffer_.resize(args.in_delta.shape.size[0] * args.in_delta.shape.size[1]);
    in_delta_buffer_ = allocated_buffer_.data();
  }

  // Calls process_plane(plane) for each plane in `planes_`, which are numbered through all images of the batch. `plane`
  // has the gradient of the output, and that of the input, to which process_plane adds. At first, the input's gradient
  // has its old values if the layer accumulates gradients, and else undefined values. If `transform` is given, it first
  // changes the output's gradient, for example by dividing sums.
  template <class F> void for_each_plane(F&& process_plane, const out_delta_transform& transform = {}) const {
    // Adjacent planes with few outputs are converted in one call.
    constexpr size_t max_group_elements = 1024;
    const size_t channels = args.in_delta.shape.size[2];
    const size_t max_group_size = std::max<size_t>(1, max_group_elements / outputs_per_plane());
    // `plane_deltas` needs a vector of readable floats after the last plane.
    std::vector<float> out_delta_buffer(outputs_per_plane() * max_group_size + floats_per_vector);
    for (size_t plane = planes_.begin; plane < planes_.end;) {
      const size_t first_channel = plane % channels;
      const size_t plane_count = std::min({max_group_size, planes_.end - plane, channels - first_channel});
      const plane_group group{.batch_item = plane / channels, .first_channel = first_channel,
                              .plane_count = plane_count};
      process_group(group, out_delta_buffer.data(), transform, process_plane);
      plane += plane_count;
    }
  }

  // Sets the gradient of the input to 0, unless the layer accumulates gradients.
  void initialize_in_delta(const plane_deltas& plane) const {
    if (args.accumulates) return;
    const size_t width = args.in_delta.shape.size[0], height = args.in_delta.shape.size[1];
    for (size_t y = 0; y < height; ++y) std::fill_n(plane.in_delta + y * in_delta_row_stride, width, 0.0f);
  }
  void add_and_round(float& sum, float value) const {
    sum += value;
    if (args.rounds_to_bf16) sum = to_float(to_bf16(sum));
  }

  const pool_gradient& args;
  const size_t in_delta_row_stride;      // row stride of plane_deltas::in_delta

 private:
  size_t outputs_per_plane() const { return args.out_delta.shape.size[0] * args.out_delta.shape.size[1]; }
  bool writes_directly() const {
    return args.in_delta.type == VELTDataTypeFloat32 && args.in_delta.shape.stride[0] == 1;
  }

  // Whether the output's gradient of these planes can be read without a copy. It then has to be in the format of
  // `plane_deltas`, and must not be overwritten by the gradient of the input.
  bool can_read_directly(const plane_group& group) const {
    const VELTNDArrayDescriptor& shape = args.out_delta.shape;
    const bool is_packed = shape.stride[0] == 1 && shape.stride[1] == shape.size[0];
    const bool is_in_place = args.out_delta.data == args.in_delta.data;
    const size_t planes_after_group = shape.size[2] - group.first_channel - group.plane_count;
    const bool is_followed_by_floats = planes_after_group * shape.stride[2] >= floats_per_vector;
    return args.out_delta.type == VELTDataTypeFloat32 && is_packed && !is_in_place && is_followed_by_floats;
  }

  // Calls process_plane(plane) for each plane of a group, that is, of some adjacent planes of an image. If the caller's
  // gradients are fp32 and suitably stored, process_plane accesses them directly. Otherwise, the output's gradient is
  // converted to `out_delta_buffer` before, and the input's gradient is converted from `in_delta_buffer_` afterwards.
  template <class F>
  void process_group(const plane_group& group, float* out_delta_buffer, const out_delta_transform& transform,
                     F&& process_plane) const {
    // `transform` overwrites the output's gradient, so it needs a copy.
    const bool reads_directly = !transform && can_read_directly(group);
    if (!reads_directly)
      args.out_delta.read_planes(group.batch_item, group.first_channel, out_delta_buffer, group.plane_count);
    if (transform) transform(group, out_delta_buffer);
    plane_deltas plane{.batch_item = group.batch_item, .channel = group.first_channel, .out_delta = out_delta_buffer,
                       .in_delta = in_delta_buffer_};
    size_t out_delta_step = outputs_per_plane(), in_delta_step = 0;      // from one plane to the next
    if (reads_directly) {
      plane.out_delta = reinterpret_cast<const float*>(args.out_delta.plane_ptr(plane.batch_item, plane.channel));
      out_delta_step = args.out_delta.shape.stride[2];
    }
    const bool uses_in_delta_buffer = !writes_directly();
    if (!uses_in_delta_buffer) {
      plane.in_delta = reinterpret_cast<float*>(args.in_delta.plane_ptr(plane.batch_item, plane.channel));
      in_delta_step = args.in_delta.shape.stride[2];
    }
    for (size_t i = 0; i < group.plane_count; ++i) {
      if (uses_in_delta_buffer && args.accumulates)
        args.in_delta.read_planes(plane.batch_item, plane.channel, plane.in_delta);
      process_plane(plane);
      if (uses_in_delta_buffer) args.in_delta.write_plane(plane.batch_item, plane.channel, plane.in_delta);
      ++plane.channel;
      plane.out_delta += out_delta_step;
      plane.in_delta += in_delta_step;
    }
  }

  const range planes_;
  std::vector<float> allocated_buffer_;
  float* in_delta_buffer_;               // one plane; unused if the gradient is written directly
};

// --- Maxima and unpooling --------------------------------------------------------------------------------------------

// Adds the gradient of each output to the first element of its window that is equal to the maximum. NaNs get no
// gradient. `find_argmax` finds the maxima of some rows of windows. It reads the input with the strides `in_row_stride`
// and `in_column_stride`. The input's gradient has other strides, `row_stride` and `column_stride`. If the maximum is
// in row r and column c, its element in `max_offsets` is r * row_stride + c * column_stride. It is -1 if no element of
// the window is larger than -infinity.
void add_deltas_to_maxima(const plane_delta_loop& loop) {
  const pooling_filter& filter = loop.args.filter;
  const image_batch& in = loop.args.in;
  const auto outputs_per_row = static_cast<size_t>(filter.x_axis.out_size);
  const auto row_count = static_cast<size_t>(filter.y_axis.out_size);
  const size_t rows_per_step = count_rows_per_argmax_call(filter);
  std::vector<float> maxima(outputs_per_row);              // only the offsets are needed, so all rows are written here
  std::vector<int64_t> max_offsets(rows_per_step * outputs_per_row);
  loop.for_each_plane([&](const plane_deltas& plane) {
    loop.initialize_in_delta(plane);
    const float* out_delta = plane.out_delta;
    for (size_t first_row = 0; first_row < row_count; first_row += rows_per_step) {
      const size_t step_rows = std::min(rows_per_step, row_count - first_row);
      find_argmax(in.type, {.in = in.plane_ptr(plane.batch_item, plane.channel),
                            .in_row_stride = ptrdiff_t(in.shape.stride[1]),
                            .in_column_stride = ptrdiff_t(in.shape.stride[0]),
                            .y_axis = filter.y_axis, .x_axis = filter.x_axis, .first_output_row = int64_t(first_row),
                            .row_count = int64_t(step_rows), .maxima = maxima.data(), .maxima_row_stride = 0,
                            .max_offsets = max_offsets.data(), .row_stride = ptrdiff_t(loop.in_delta_row_stride),
                            .column_stride = 1});
      // `add_and_round` adds in fp32, and then rounds the sum to bf16 if the layer requires this (`rounds_to_bf16`).
      const size_t output_count = step_rows * outputs_per_row;
      for (size_t i = 0; i < output_count; ++i)
        if (max_offsets[i] >= 0) loop.add_and_round(plane.in_delta[max_offsets[i]], out_delta[i]);
      out_delta += output_count;
    }
  });
}

// Whether all windows are inside the image and don't overlap.
bool are_windows_separate(const window_axis& axis) {
  return axis.padding_before == 0 && axis.dilation == 1 && axis.window_size <= axis.step &&
         (axis.out_size - 1) * axis.step + axis.window_size <= axis.in_size;
}

// Whether `assign_deltas_to_maxima` supports the layer, and is faster, as for the usual windows of 2 x 2 elements.
bool has_separate_pairs(const pool_gradient& args) {
  const window_axis &y_axis = args.filter.y_axis, &x_axis = args.filter.x_axis;
  // A single window per row would leave all other lanes idle.
  const bool has_pairs = x_axis.window_size == 2 && x_axis.step == 2 && x_axis.out_size > 1;
  // The rows of a window are far apart, so writing to many of them in turn is slow.
  constexpr int64_t max_rows_per_window = 16;
  return has_pairs && y_axis.window_size <= max_rows_per_window && are_windows_separate(x_axis) &&
         are_windows_separate(y_axis) && args.in.shape.stride[0] == 1 && !args.accumulates;
}

// Does the same as `add_deltas_to_maxima`, but without storing the offsets of the maxima.
void assign_deltas_to_maxima(const plane_delta_loop& loop) {
  const window_axis &y_axis = loop.args.filter.y_axis, &x_axis = loop.args.filter.x_axis;
  const image_batch& in = loop.args.in;
  const bool is_each_element_in_window =
      x_axis.out_size * x_axis.window_size == x_axis.in_size && y_axis.out_size * y_axis.window_size == y_axis.in_size;
  loop.for_each_plane([&](const plane_deltas& plane) {
    if (!is_each_element_in_window) loop.initialize_in_delta(plane);
    assign_to_maxima(in.type, {.in = in.plane_ptr(plane.batch_item, plane.channel),
                               .in_row_stride = ptrdiff_t(in.shape.stride[1]), .out_delta = plane.out_delta,
                               .in_delta = plane.in_delta, .in_delta_row_stride = ptrdiff_t(loop.in_delta_row_stride),
                               .window_row_count = y_axis.out_size, .windows_per_row = x_axis.out_size,
                               .rows_per_window = y_axis.window_size, .row_step = y_axis.step});
  });
}

// Adds the gradient of each maximum to the element that the maximum's index refers to.
void add_deltas_to_indexed_elements(const plane_delta_loop& loop) {
  const VELTNDArrayDescriptor &in = loop.args.filter.layer.i_desc, &out = loop.args.filter.layer.o_desc;
  const indexed_plane in_plane(in, loop.in_delta_row_stride);
  loop.for_each_plane([&](const plane_deltas& plane) {
    loop.initialize_in_delta(plane);
    loop.args.indices.for_each_indexed_element(
        plane.batch_item, plane.channel, out, in_plane, [&](size_t y, size_t x, size_t in_offset) {
          loop.add_and_round(plane.in_delta[in_offset], plane.out_delta[y * out.size[0] + x]);
        });
  });
}

// Computes the gradient of unpooling. The index of each input element refers to the output element that the input
// element was copied to. Adds the gradient of the output element to that of the input element.
void add_deltas_of_unpooled_elements(const plane_delta_loop& loop) {
  const VELTNDArrayDescriptor &in = loop.args.filter.layer.i_desc, &out = loop.args.filter.layer.o_desc;
  const indexed_plane out_plane(out, out.size[0]);
  loop.for_each_plane([&](const plane_deltas& plane) {
    loop.initialize_in_delta(plane);
    loop.args.indices.for_each_indexed_element(
        plane.batch_item, plane.channel, in, out_plane, [&](size_t y, size_t x, size_t out_offset) {
          loop.add_and_round(plane.in_delta[y * loop.in_delta_row_stride + x], plane.out_delta[out_offset]);
        });
  });
}

// --- Averages --------------------------------------------------------------------------------------------------------

// Whether all windows end within the padded input.
bool are_windows_inside_padding(const window_axis& axis, uint64_t padded_size) {
  return (axis.out_size - 1) * axis.step + axis.window_size <= static_cast<int64_t>(padded_size);
}

// Returns the factor by which the sum of a window is multiplied to get the average. Returns nullopt if the factor isn't
// the same for all windows.
std::optional<float> find_uniform_factor(const pooling_filter& filter) {
  if (!filter.function->includes_padding()) return std::nullopt;
  if (filter.has_long_windows() && filter.has_padding()) return std::nullopt;
  if (!are_windows_inside_padding(filter.x_axis, filter.padded_width) ||
      !are_windows_inside_padding(filter.y_axis, filter.padded_height))
    return std::nullopt;
  return 1.0f / static_cast<float>(filter.x_axis.window_size * filter.y_axis.window_size);
}

// Computes the gradient of averages: each element of a window gets the same fraction of the window's gradient.
void add_average_pooling_gradients(const plane_delta_loop& loop) {
  const pool_gradient& args = loop.args;
  const pooling_filter& filter = args.filter;
  // If the step is 2, for example, no window begins at every second element of a row. `sum_gradient` adds a value for
  // each of these gaps, too. This is 0, which turns sums of -0 into 0. There are no such gaps in a column. So if a
  // column is processed as a row, the value is -0, which changes no sum.
  const float gap_value = filter.is_transposed ? -0.0f : 0.0f;
  const sum_gradient distributor(filter.y_axis, filter.x_axis, gap_value);
  const std::optional<float> uniform_factor = find_uniform_factor(filter);
  const sum_gradient::options options = {
      .factor = uniform_factor.value_or(1), .accumulates = args.accumulates, .rounds_to_bf16 = args.rounds_to_bf16};
  const auto distribute_deltas = [&](const plane_deltas& plane) {
    distributor.distribute_window_values(plane.out_delta, plane.in_delta, ptrdiff_t(loop.in_delta_row_stride), options);
  };
  // Without a common factor, the gradient of each output is first divided by the number of elements in its window.
  if (uniform_factor) return loop.for_each_plane(distribute_deltas);
  loop.for_each_plane(distribute_deltas, [&](const plane_group& planes, float* out_delta_row) {
    for (size_t plane = 0; plane < planes.plane_count; ++plane)
      for (int64_t y = 0; y < filter.y_axis.out_size; ++y, out_delta_row += filter.x_axis.out_size)
        filter.convert_sums_to_averages(out_delta_row, y);
  });
}

// --- L2 norms --------------------------------------------------------------------------------------------------------

// Computes the gradient of L2 norms. The derivative of the norm with respect to an element is the element divided by
// the norm, or 0 if the norm is 0.
class norm_gradient {
 public:
  explicit norm_gradient(const pool_gradient& args)
      : args_(args), y_axis_(args.filter.y_axis), x_axis_(args.filter.x_axis), distributor_(y_axis_, x_axis_),
        norm_plan_({.reduction = pool_reduction::l2, .order = pool_order::column_by_column, .y_axis = y_axis_,
                    .x_axis = x_axis_},
                   args.in.type, VELTDataTypeFloat32, make_pool_strides(args.in.shape),
                   {.row = x_axis_.out_size, .image = x_axis_.out_size * y_axis_.out_size},
                   args.filter.first_algorithm()),
        delta_sums_(static_cast<size_t>(x_axis_.in_size * y_axis_.in_size)), elements_(delta_sums_.size()) {
    find_elements_outside_windows();
  }

  // Divides the gradient of each output by the norm, which is the output of the forward pass.
  void divide_by_norms(const plane_group& planes, float* out_deltas) {
    norms_.resize(planes.plane_count * outputs_per_plane());
    norm_plan_.run(args_.in.plane_ptr(planes.batch_item, planes.first_channel), norms_.data(), planes.plane_count);
    for (size_t i = 0; i < norms_.size(); ++i) {
      const float quotient = out_deltas[i] / norms_[i];
      out_deltas[i] = norms_[i] == 0 ? 0 : quotient;
    }
  }

  // Multiplies each element of the input by the sum of the quotients of all windows that contain it. Adds the products
  // to the gradient of the input.
  void add_products(const plane_delta_loop& loop, const plane_deltas& plane) {
    distributor_.distribute_window_values(plane.out_delta, delta_sums_.data(), x_axis_.in_size);
    args_.in.read_planes(plane.batch_item, plane.channel, elements_.data());
    for (const size_t i : elements_outside_windows_) elements_[i] = 0;
    const auto width = static_cast<size_t>(x_axis_.in_size), height = static_cast<size_t>(y_axis_.in_size);
    for (size_t y = 0; y < height; ++y) {
      float* const in_delta_row = plane.in_delta + y * loop.in_delta_row_stride;
      add_row_products(loop, in_delta_row, &delta_sums_[y * width], &elements_[y * width], width);
    }
  }

 private:
  size_t outputs_per_plane() const { return static_cast<size_t>(x_axis_.out_size * y_axis_.out_size); }

  // Adds the products of two rows to a row of the input's gradient. Not inlined, because the inlined loop keeps some of
  // its variables in memory.
  [[gnu::noinline]] static void add_row_products(const plane_delta_loop& loop, float* in_delta_row,
                                                 const float* delta_sum_row, const float* element_row, size_t width) {
    for (size_t x = 0; x < width; ++x) loop.add_and_round(in_delta_row[x], delta_sum_row[x] * element_row[x]);
  }

  // Finds the elements that are in no window, by counting the windows of each element.
  void find_elements_outside_windows() {
    const std::vector<float> ones(outputs_per_plane() + floats_per_vector, 1.0f);
    std::vector<float>& window_counts = delta_sums_;
    distributor_.distribute_window_values(ones.data(), window_counts.data(), x_axis_.in_size);
    for (size_t i = 0; i < window_counts.size(); ++i)
      if (window_counts[i] == 0) elements_outside_windows_.push_back(i);
  }

  const pool_gradient& args_;
  const window_axis &y_axis_, &x_axis_;
  const sum_gradient distributor_;
  // Computes the norms again. The order of additions and the first algorithm must be the same as in the forward pass,
  // or the last bits would differ.
  const pooling_plan norm_plan_;
  std::vector<size_t> elements_outside_windows_;  // their gradient is 0, even if they are NaN or infinite
  std::vector<float> norms_;                      // of a group of planes
  std::vector<float> delta_sums_, elements_;      // of one input plane
};

void add_norm_gradients(const plane_delta_loop& loop) {
  norm_gradient gradient(loop.args);
  const auto process_plane = [&](const plane_deltas& plane) {
    loop.initialize_in_delta(plane);
    gradient.add_products(loop, plane);
  };
  loop.for_each_plane(process_plane, [&](const plane_group& planes, float* out_deltas) {
    gradient.divide_by_norms(planes, out_deltas);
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
      if (gradient.indices.data) return add_deltas_to_indexed_elements(loop);
      return has_separate_pairs(gradient) ? assign_deltas_to_maxima(loop) : add_deltas_to_maxima(loop);
    case pool_gradient_rule::scatter_by_index: return add_deltas_of_unpooled_elements(loop);
    case pool_gradient_rule::scale_by_value: return add_norm_gradients(loop);
  }
}

}  // namespace velt
