#include "kernels/convolution/transposed_convolution.h"

#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/gemm.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

size_t checked_product(std::initializer_list<size_t> factors) {
  size_t product = 1;
  for (const size_t factor : factors)
    if (__builtin_mul_overflow(product, factor, &product)) throw std::bad_alloc();
  return product;
}
size_t count_taps(const convolution& conv) {
  return checked_product({static_cast<size_t>(conv.z_axis.window_size), static_cast<size_t>(conv.y_axis.window_size),
                          static_cast<size_t>(conv.x_axis.window_size)});
}

// The input elements that a kernel tap contributes to the output of an axis. Element `first_input` contributes to
// output `first_output`, and each further element to an output `step` further.
struct input_run { int64_t first_input, end_input, first_output; };
input_run find_tap_inputs(const window_axis& axis, int64_t tap) {
  const int64_t tap_offset = tap * axis.dilation - axis.padding_before;
  // Returns the number of input elements that the tap contributes to outputs before `output`.
  const auto count_inputs_before = [&](int64_t output) {
    return std::clamp<int64_t>((output - tap_offset + axis.step - 1) / axis.step, 0, axis.in_size);
  };
  const int64_t first_input = count_inputs_before(0);
  return {.first_input = first_input,
          .end_input = std::max(first_input, count_inputs_before(axis.out_size)),
          .first_output = first_input * axis.step + tap_offset};
}

// Adds a[0], b[0], a[1], b[1], ... to adjacent sums.
void add_alternately(float* __restrict sums, const float* __restrict a, const float* __restrict b, int64_t n) {
  for (int64_t i = 0; i < n; ++i) {
    sums[2 * i] += a[i];
    sums[2 * i + 1] += b[i];
  }
}

// Computes a transposed convolution, one image at a time. A matrix product multiplies the input by the weights, and the
// products are added to their outputs (col2im). Sums are fp32, and are stored in the output if that is fp32.
class gemm_col2im {
 public:
  // Allocates memory for the products of an input slice, and for the sums if the output can't store them.
  explicit gemm_col2im(const convolution& conv)
      : conv_(conv), sum_planes_(conv.output), tap_count_(count_taps(conv)),
        plane_size_(static_cast<size_t>(conv.y_axis.in_size * conv.x_axis.in_size)),
        products_(allocate_floats(checked_product({conv.output_channels, tap_count_, plane_size_}))) {
    if (conv.output.type == VELTDataTypeFloat32) return;
    const ptrdiff_t row_stride = conv.x_axis.out_size, slice_stride = conv.y_axis.out_size * row_stride;
    const ptrdiff_t channel_stride = conv.z_axis.out_size * slice_stride;
    sum_buffer_ = allocate_floats(conv.all_output_channels() * static_cast<size_t>(channel_stride));
    sum_planes_ = {.data = sum_buffer_.get(),
                   .type = VELTDataTypeFloat32,
                   .image_stride = 0,                    // all images use the same buffer, one after another
                   .channel_stride = channel_stride,
                   .row_stride = row_stride,
                   .slice_stride = slice_stride};
  }

  // Computes an image: for each group and input slice, the products of all input elements and taps, which are then
  // added to the sums of the outputs.
  void compute_image(size_t image) {
    const size_t channels = conv_.all_output_channels();
    for (size_t group = 0; group < conv_.groups; ++group) {
      int64_t uncleared_slices = conv_.z_axis.out_size;
      // Slices are in reverse order, so that each output adds its taps in order: the first kernel slice belongs to the
      // last input slice. Output slices are cleared just before the first products are added, to stay in the caches.
      for (int64_t slice = conv_.z_axis.in_size - 1; slice >= 0; --slice) {
        const int64_t first_output_slice = slice * conv_.z_axis.step - conv_.z_axis.padding_before;
        const int64_t first_cleared = std::clamp<int64_t>(first_output_slice, 0, uncleared_slices);
        multiply_by_weights(image, group, static_cast<size_t>(slice));
        parallel_apply(conv_.output_channels, thread_count(), [&](size_t output_channel, size_t) {
          clear_sums(image, group * conv_.output_channels + output_channel, first_cleared, uncleared_slices);
          scatter_products(image, group, output_channel, slice);
        });
        uncleared_slices = first_cleared;
      }
      // what no product is added to, such as the whole output if the input is empty
      for (size_t c = 0; c < conv_.output_channels; ++c)
        clear_sums(image, group * conv_.output_channels + c, 0, uncleared_slices);
    }
    if (sum_buffer_) parallel_apply(channels, thread_count(), [&](size_t c, size_t) { write_results(image, c); });
  }

 private:
  size_t thread_count() const {
    constexpr size_t min_parallel_products = size_t{1} << 15;
    return conv_.output_channels * tap_count_ * plane_size_ < min_parallel_products ? 1 : conv_.threads;
  }

  float* sum_ptr(size_t image, size_t channel, size_t z, size_t y, size_t x = 0) const {
    return static_cast<float*>(sum_planes_.element_ptr(image, channel, y, x, z));
  }

  // Clears the sums of the output slices from `first_slice` to `end_slice`.
  void clear_sums(size_t image, size_t channel, int64_t first_slice, int64_t end_slice) const {
    for (int64_t z = first_slice; z < end_slice; ++z)
      for (int64_t y = 0; y < conv_.y_axis.out_size; ++y) {
        float* const out = sum_ptr(image, channel, static_cast<size_t>(z), static_cast<size_t>(y));
        if (sum_planes_.column_stride == 1) std::fill_n(out, conv_.x_axis.out_size, 0.0f);
        else
          for (int64_t x = 0; x < conv_.x_axis.out_size; ++x) out[x * sum_planes_.column_stride] = 0;
      }
  }

  // Computes the products [output channel][tap][row][column] of an input slice.
  void multiply_by_weights(size_t image, size_t group, size_t slice) const {
    const auto width = static_cast<size_t>(conv_.x_axis.in_size), height = static_cast<size_t>(conv_.y_axis.in_size);
    const bool has_contiguous_rows = conv_.input.row_stride == conv_.x_axis.in_size * conv_.input.column_stride;
    if (has_contiguous_rows) return multiply_positions(image, group, slice, 0, plane_size_);
    for (size_t y = 0; y < height; ++y) multiply_positions(image, group, slice, y, width);
  }

  // Multiplies the input at `position_count` adjacent positions, from the start of row `y` on, by all weights of a
  // group. This is a matrix product, which sums the input channels. Stores the products in products_, as [output
  // channel][tap][input position]. scatter_products then adds them to the outputs.
  void multiply_positions(size_t image, size_t group, size_t slice, size_t y, size_t position_count) const {
    const size_t product_columns = conv_.output_channels * tap_count_;
    const void* const input_data = conv_.input.element_ptr(image, group * conv_.input_channels, y, 0, slice);
    const float* const weight_data = conv_.weights + group * conv_.input_channels * product_columns;
    float* const product_data = products_.get() + y * static_cast<size_t>(conv_.x_axis.in_size);
    const view input = matrix_view(input_data, conv_.input.type, position_count, conv_.input_channels,
                                   conv_.input.column_stride, conv_.input.channel_stride);
    const view weights = matrix_view(weight_data, VELTDataTypeFloat32, conv_.input_channels, product_columns,
                                     static_cast<ptrdiff_t>(product_columns), 1);
    const view products = matrix_view(product_data, VELTDataTypeFloat32, position_count, product_columns, 1,
                                      static_cast<ptrdiff_t>(plane_size_));
    if (gemm(input, weights, products, {.threads = conv_.threads}) != 0) throw std::bad_alloc();
  }

  // Adds the products of an input slice to the sums of an output channel, tap by tap. For each tap, products_ has a
  // plane with the products of all input elements of the slice. Kernel slice kz adds them to output slice z, unless
  // that is cropped by the padding.
  void scatter_products(size_t image, size_t group, size_t output_channel, int64_t slice) const {
    const size_t channel = group * conv_.output_channels + output_channel;
    const auto taps_per_slice = static_cast<size_t>(conv_.y_axis.window_size * conv_.x_axis.window_size);
    const float* products = products_.get() + output_channel * tap_count_ * plane_size_;
    for (int64_t kz = 0; kz < conv_.z_axis.window_size; ++kz, products += taps_per_slice * plane_size_) {
      const int64_t z = slice * conv_.z_axis.step - conv_.z_axis.padding_before + kz * conv_.z_axis.dilation;
      const bool is_valid_output = z >= 0 && z < conv_.z_axis.out_size;
      if (is_valid_output) scatter_kernel_slice(products, image, channel, static_cast<size_t>(z));
    }
  }

  // Adds the products of an input slice and a kernel slice to output slice `z`. find_tap_inputs returns the input rows
  // and columns whose outputs exist.
  void scatter_kernel_slice(const float* products, size_t image, size_t channel, size_t z) const {
    for (int64_t ky = 0; ky < conv_.y_axis.window_size; ++ky) {
      const input_run rows = find_tap_inputs(conv_.y_axis, ky);
      input_run columns = find_tap_inputs(conv_.x_axis, 0);
      for (int64_t kx = 0; kx < conv_.x_axis.window_size;) {
        const input_run next_columns = find_tap_inputs(conv_.x_axis, kx + 1);
        const bool is_pair = kx + 1 < conv_.x_axis.window_size && do_outputs_alternate(columns, next_columns);
        scatter_planes(products, image, channel, z, rows, columns, is_pair);
        const int64_t added_taps = is_pair ? 2 : 1;
        products += static_cast<size_t>(added_taps) * plane_size_;
        kx += added_taps;
        columns = is_pair ? find_tap_inputs(conv_.x_axis, kx) : next_columns;
      }
    }
  }

  // Returns whether the outputs of two adjacent taps alternate in a contiguous row, and belong to the same inputs.
  bool do_outputs_alternate(const input_run& columns, const input_run& next_columns) const {
    return conv_.x_axis.step == 2 && sum_planes_.column_stride == 1 &&
           next_columns.first_input == columns.first_input && next_columns.end_input == columns.end_input &&
           next_columns.first_output == columns.first_output + 1;
  }

  // Adds the products of an input slice and a tap to their outputs in slice `z`; if `is_pair` is set, also those of the
  // next tap. `products` has a plane for each tap, with a product for each input element. With a step of 2 and no
  // padding, for example, the product of input column x and kernel column kx belongs to output column 2 * x + kx.
  // Isn't inlined, so that the loops have enough registers.
  [[gnu::noinline]] void scatter_planes(const float* products, size_t image, size_t channel, size_t z,
                                        const input_run& rows, const input_run& columns, bool is_pair) const {
    if (columns.first_input == columns.end_input) return;
    const ptrdiff_t step = conv_.x_axis.step * sum_planes_.column_stride;
    for (int64_t y = rows.first_input; y < rows.end_input; ++y) {
      const int64_t output_row = rows.first_output + (y - rows.first_input) * conv_.y_axis.step;
      float* const out =
          sum_ptr(image, channel, z, static_cast<size_t>(output_row), static_cast<size_t>(columns.first_output));
      const float* const in = products + y * conv_.x_axis.in_size + columns.first_input;
      const int64_t n = columns.end_input - columns.first_input;
      // The constant steps let the compiler vectorize the first two loops.
      if (is_pair) add_alternately(out, in, in + plane_size_, n);
      else if (step == 1)
        for (int64_t x = 0; x < n; ++x) out[x] += in[x];
      else for (int64_t x = 0; x < n; ++x) out[x * step] += in[x];
    }
  }

  void write_results(size_t image, size_t channel) const {
    const element_conversion from_fp32(VELTDataTypeFloat32, conv_.output.type);
    const auto width = static_cast<size_t>(conv_.x_axis.out_size);
    for (size_t z = 0; z < static_cast<size_t>(conv_.z_axis.out_size); ++z)
      for (size_t y = 0; y < static_cast<size_t>(conv_.y_axis.out_size); ++y)
        conv_.output.write_row(from_fp32, sum_ptr(image, channel, z, y), width,
                               conv_.output.element_ptr(image, channel, y, 0, z));
  }

  const convolution& conv_;
  image_planes sum_planes_;
  const size_t tap_count_, plane_size_;
  const float_buffer products_;
  float_buffer sum_buffer_;                           // sums for an output that isn't fp32
};

}  // namespace

void convolve_transposed_by_taps(const convolution& conv) {
  gemm_col2im convolution(conv);
  for (size_t i = 0; i < conv.images; ++i) convolution.compute_image(i);
}

}  // namespace velt
