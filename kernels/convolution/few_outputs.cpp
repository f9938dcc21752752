// Output positions in the SIMD lanes: each output channel is summed along rows of the input. If the step is n, the
// input is staged in n phases, each with every n-th element. So the windows of adjacent positions always start at
// adjacent elements.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/small_kernel.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <new>
#include <utility>
#include <vector>

namespace velt {
namespace {

constexpr size_t min_row_length = 1 << 8;              // positions of a chunk
constexpr size_t min_chunk_macs = size_t{1} << 17;     // worth another thread
constexpr size_t max_channels_at_once = 12;            // output channels that share the loads of the input

// The layout of a staged axis for `outputs` positions: `phases` arrays with `length` elements each.
struct phased_axis {
  size_t phases = 1, length = 1;

  phased_axis() = default;
  phased_axis(const window_axis& axis, size_t outputs) : phases(static_cast<size_t>(axis.step)) {
    length = outputs + (static_cast<size_t>(window_span(axis)) - 1) / phases;
    phases = std::min(phases, static_cast<size_t>(window_span(axis)));      // omits elements that no window uses
  }
};

// Some rows and columns of a group's output.
struct output_chunk {
  size_t image, group;
  range rows, columns;

  size_t height() const { return rows.end - rows.begin; }
  size_t width() const { return columns.end - columns.begin; }
};

// Whether all rows can be computed as a single long one. If windows don't overlap, none reads the input of other rows.
bool can_merge_rows(const convolution& conv) {
  return window_span(conv.columns) <= conv.columns.step && conv.output.row_stride == conv.columns.out;
}

// Whether input rows can be read in place. Kernels have to be 1 x 1, and each row, or all rows that are summed
// together, have to consist of full blocks.
bool can_read_input_in_place(const convolution& conv) {
  const image_planes& in = conv.input;
  const auto width = static_cast<size_t>(conv.columns.out), plane_size = static_cast<size_t>(conv.rows.out) * width;
  return is_pointwise(conv) && !is_3d(conv) && conv.rows.step == 1 && conv.columns.step == 1 &&
         in.type == VELTDataTypeFloat32 && in.column_stride == 1 && in.row_stride == conv.columns.out &&
         in.channel_stride >= 0 &&
         (conv.inputs * plane_size <= max_staged_floats ? plane_size : width) % panel_width == 0 &&
         conv.inputs * static_cast<size_t>(in.channel_stride) <= std::numeric_limits<int32_t>::max();
}

class few_outputs_convolution {
 public:
  few_outputs_convolution(const convolution& conv, bool fuses_epilogue) : conv_(conv), fuses_epilogue_(fuses_epilogue) {
    const auto height = static_cast<size_t>(conv.rows.out);
    set_width(static_cast<size_t>(conv.columns.out));
    // Splits a few images into enough chunks for all threads, and with a fused epilogue into more, so that threads
    // finish together even if one is delayed. Splits between rows, and if there are too few, also between columns.
    const size_t threads = available_threads(thread_count_for(conv.threads)),
                 min_chunks =
                     ceil_div(fuses_epilogue_ && threads > 1 ? 2 * threads : threads, conv.images * conv.groups),
                 macs_per_column = conv_.weights_per_output() * conv.outputs,
                 min_rows = ceil_div(min_chunk_macs, macs_per_column * columns_.length);
    if (fuses_epilogue_ && min_chunks > height)
      set_width(std::min(band_width_, std::max({min_row_length / 2, ceil_div(band_width_, ceil_div(min_chunks, height)),
                                                ceil_div(min_chunk_macs, macs_per_column)})));
    const size_t max_rows = std::min(height, std::max(min_rows, ceil_div(height, min_chunks)));
    const auto choose_band_rows = [&] {
      band_height_ = choose_band_height(
          max_rows, columns_.length, [&](size_t rows) { return rows_ = phased_axis(conv.rows, rows), strip_floats(); });
      return static_cast<float>(strip_floats()) / static_cast<float>(band_height_ * band_width_);
    };
    // Narrow chunks of several rows may stage less input than a single long row.
    size_t best_width = band_width_;
    float min_staged = choose_band_rows();
    for (size_t width = band_width_;
         !conv.has_small_kernel_order && band_height_ < max_rows && width >= min_row_length;) {
      set_width(width = (width + 1) / 2);
      if (const float staged = choose_band_rows(); staged < 0.8f * min_staged) min_staged = staged, best_width = width;
    }
    set_width(best_width);
    choose_band_rows();
    while (!conv.has_small_kernel_order && strip_floats() > max_staged_floats && band_width_ > min_row_length)
      set_width((band_width_ + 1) / 2);
    if (strip_floats() > std::numeric_limits<int32_t>::max()) throw std::bad_alloc();  // offsets of terms are 32-bit
    reads_in_place_ = !fuses_epilogue && can_read_input_in_place(conv) &&
                      band_width_ == static_cast<size_t>(conv.columns.out) &&
                      (band_height_ == height || band_width_ % panel_width == 0);
    if (!conv.has_small_kernel_order && conv.start != sum_start::bias_by_channel)
      channels_at_once_ = ceil_div(conv.outputs, ceil_div(conv.outputs, max_channels_at_once));
    list_terms();
  }

  void set_width(size_t width) {
    band_width_ = width;
    columns_ = phased_axis(conv_.columns, width);
    used_row_length_ = columns_.length;
    // Rows that start at a cache line occupy fewer of them.
    if (fuses_epilogue_ && !can_merge_rows(conv_)) columns_.length = round_up(used_row_length_, position_block);
  }

  void list_terms() {
    const convolution& conv = conv_;
    const auto height = static_cast<size_t>(conv.rows.window), width = static_cast<size_t>(conv.columns.window);
    terms_.reserve(conv_.weights_per_output() + term_prefetch_distance);
    struct staged_position { size_t phase, index; };
    const auto staged_position_of = [](const window_axis& axis, size_t tap) -> staged_position {
      const size_t element = tap * static_cast<size_t>(axis.dilation), step = static_cast<size_t>(axis.step);
      if (step == 1) return {0, element};                // small layers would spend most of their time on divisions
      return {element % step, element / step};
    };
    for_each_term(conv, conv.order, [&](size_t c, size_t y, size_t x) {
      const staged_position row = staged_position_of(conv.rows, y), column = staged_position_of(conv.columns, x);
      const size_t phase_plane = (c * rows_.phases + row.phase) * columns_.phases + column.phase;
      const size_t vector_offset = reads_in_place_
                                       ? c * static_cast<size_t>(conv.input.channel_stride)
                                       : (phase_plane * rows_.length + row.index) * columns_.length + column.index;
      const ptrdiff_t scalar_offset = fuses_epilogue_
                                          ? static_cast<ptrdiff_t>(((c * height + y) * width + x) * panel_width)
                                          : &weight_at(conv, 0, 0, c, y * width + x) - &weight_at(conv, 0, 0, 0, 0);
      terms_.push_back({static_cast<int32_t>(vector_offset), static_cast<int32_t>(scalar_offset)});
    });
    terms_.insert(terms_.end(), term_prefetch_distance, term(terms_.back()));
  }

  void run() {
    const auto height = static_cast<size_t>(conv_.rows.out), width = static_cast<size_t>(conv_.columns.out);
    const size_t bands = ceil_div(height, band_height_), column_chunks = ceil_div(width, band_width_),
                 threads = thread_count_for(conv_.threads),
                 chunks = conv_.images * conv_.groups * bands * column_chunks;
    const size_t chunk_macs = conv_.weights_per_output() * conv_.outputs * band_height_ * columns_.length;
    // Each task gets several adjacent chunks if they are small.
    const size_t chunks_per_task = std::clamp<size_t>(min_chunk_macs / std::max<size_t>(chunk_macs, 1), 1, chunks);
    parallel_apply(ceil_div(chunks, chunks_per_task), chunks * chunk_macs < 2 * min_chunk_macs ? 1 : threads,
                   [&](size_t task, size_t) {
                     const size_t end = std::min(chunks, (task + 1) * chunks_per_task);
                     for (size_t chunk = task * chunks_per_task; chunk < end; ++chunk) {
                       const size_t image_group = chunk / column_chunks / bands,
                                    y = chunk / column_chunks % bands * band_height_;
                       compute({image_group / conv_.groups, image_group % conv_.groups,
                                {y, std::min(y + band_height_, height)},
                                even_chunk(width, chunk % column_chunks, column_chunks)});
                     }
                   });
  }

 private:
  size_t strip_floats() const { return conv_.inputs * rows_.phases * columns_.phases * rows_.length * columns_.length; }

  // Computes results whose epilogue is applied in registers. fp32 results are stored in the output directly. Others are
  // first collected in `buffer`, as many as fit into L1, and then converted.
  void compute_fused_rows(const output_chunk& chunk, const float* staged, float* panel_scratch, float* buffer) const {
    const kernel_activation activation = kernel_activation_of(conv_.activation);
    const bool is_direct = from_fp32_.is_plain_copy();
    const size_t width = chunk.width(), rows_at_once = is_direct ? chunk.height() : buffered_rows();
    const bool is_single_row = can_merge_rows(conv_) && width == static_cast<size_t>(conv_.columns.out);
    const ptrdiff_t row_stride = is_direct ? conv_.output.row_stride : static_cast<ptrdiff_t>(width),
                    channel_stride =
                        is_direct ? conv_.output.channel_stride : static_cast<ptrdiff_t>(rows_at_once * width);
    for (size_t panel = 0; panel < ceil_div(conv_.outputs, panel_width); ++panel) {
      const float* const weights = get_or_pack_panel(conv_, chunk.group, panel, panel_scratch);
      const size_t first_output = panel * panel_width, channel = chunk.group * conv_.outputs + first_output,
                   channels = std::min(panel_width, conv_.outputs - first_output);
      float bias[panel_width];
      for (size_t c = 0; c < channels; ++c) bias[c] = final_bias(conv_, channel + c);
      for (size_t y = 0; y < chunk.height(); y += rows_at_once) {
        const size_t rows = std::min(rows_at_once, chunk.height() - y);
        const auto output_data = [&](size_t c) {
          return output_ptr(conv_, chunk.image, channel + c, chunk.rows.begin + y, chunk.columns.begin);
        };
        float* const out = is_direct ? static_cast<float*>(output_data(0)) : buffer;
        kernels_.convolve_rows({.input = staged + y * columns_.length,
                                .input_row_stride = columns_.length,
                                .weights = weights,
                                .terms = terms_.data(),
                                .term_count = conv_.weights_per_output(),
                                .channels = channels,
                                .rows = is_single_row ? 1 : rows,
                                .length = is_single_row ? rows * width : width,
                                .out = out,
                                .channel_stride = channel_stride,
                                .row_stride = row_stride,
                                .bias = bias,
                                .is_clamped = activation.is_clamped,
                                .max_value = activation.max_value});
        for (size_t c = 0; !activation.is_supported && c < channels; ++c)
          apply_activation(out + static_cast<ptrdiff_t>(c) * channel_stride, row_stride, rows, width);
        for (size_t c = 0; !is_direct && c < channels; ++c)
          write_rows(from_fp32_, buffer + c * rows_at_once * width, width,
                     {output_data(c), conv_.output.row_stride, 1, rows, width});
        normalize_rows(channel, output_data(0), rows, width, channels);
      }
    }
  }

  // Calls f(offset, width) for rows of results. Contiguous rows count as one.
  template <class F> static void for_each_row(ptrdiff_t row_stride, size_t rows, size_t width, F&& f) {
    if (row_stride == static_cast<ptrdiff_t>(width)) width *= std::exchange(rows, 1);
    for (size_t y = 0; y < rows; ++y) f(static_cast<ptrdiff_t>(y) * row_stride, width);
  }

  void apply_activation(float* results, ptrdiff_t row_stride, size_t rows, size_t width) const {
    for_each_row(row_stride, rows, width, [&](ptrdiff_t offset, size_t n) {
      apply_bias_and_activation(VELTDataTypeFloat32, results + offset, results + offset, conv_.activation, n, -0.0f);
    });
  }

  size_t buffered_rows() const { return std::clamp<size_t>(min_row_length / band_width_, 1, band_height_); }

  // Some adjacent output channels, each of which has a row of sums.
  struct channel_group {
    const output_chunk& chunk;
    const float* staged;
    size_t first_output, channel_count;  // in the group
    size_t length, sums_stride;          // of a row of sums; floats from one row to the next
  };

  void compute(const output_chunk& chunk) const {
    const size_t length = (chunk.height() - 1) * columns_.length + chunk.width();
    constexpr size_t padding = panel_width;              // read and written after the last position
    const size_t sums_stride = round_up(length + padding, position_block),
                 sum_rows = conv_.has_small_kernel_order ? 4 : channels_at_once_ + 1,
                 buffered_floats = panel_width * buffered_rows() * band_width_,
                 scratch_floats =
                     fuses_epilogue_ ? panel_scratch_floats(conv_) + buffered_floats : sum_rows * sums_stride;
    float* const staged =
        static_cast<float*>(thread_scratch((strip_floats() + padding + scratch_floats) * sizeof(float)));
    float *const sums = staged + strip_floats() + padding, *const partial_sums = sums + channels_at_once_ * sums_stride;
    const float* input = staged;
    if (reads_in_place_)
      input =
          static_cast<float*>(conv_.input.element_ptr(chunk.image, chunk.group * conv_.inputs, chunk.rows.begin, 0));
    else stage_input(chunk, staged);
    if (fuses_epilogue_) return compute_fused_rows(chunk, staged, sums, sums + panel_scratch_floats(conv_));
    for (size_t first_output = 0, channel_count; first_output < conv_.outputs; first_output += channel_count) {
      channel_count = std::min(channels_at_once_, conv_.outputs - first_output);
      const channel_group channels = {chunk, input, first_output, channel_count, length, sums_stride};
      if (conv_.has_small_kernel_order)
        convolve_small_kernel({conv_, terms_, staged, &weight_at(conv_, chunk.group, first_output, 0, 0), sums,
                               partial_sums, sums_stride, columns_.length, chunk.rows.begin, chunk.height()});
      else if (conv_.start == sum_start::bias_by_channel) sum_by_input_channel(channels, sums, partial_sums);
      else sum_channels(channels, sums);
      const size_t channel = chunk.group * conv_.outputs + first_output;
      for (size_t i = 0; i < channel_count; ++i) write_results(chunk, channel + i, sums + i * sums_stride, length);
      normalize_rows(channel, output_ptr(conv_, chunk.image, channel, chunk.rows.begin, chunk.columns.begin),
                     chunk.height(), chunk.width(), channel_count);
    }
  }

  void write_results(const output_chunk& chunk, size_t channel, float* sums, size_t length) const {
    if (!conv_.has_small_kernel_order)
      apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, conv_.activation, length, final_bias(conv_, channel));
    void* const out = output_ptr(conv_, chunk.image, channel, chunk.rows.begin, chunk.columns.begin);
    write_rows(from_fp32_, sums, columns_.length,
               {out, conv_.output.row_stride, conv_.output.column_stride, chunk.height(), chunk.width()});
  }

  void normalize_rows(size_t channel, void* results, size_t rows, size_t width, size_t channels) const {
    const auto element_size = static_cast<ptrdiff_t>(from_fp32_.destination_size());
    if (conv_.normalization)
      for_each_row(conv_.output.row_stride, rows, width, [&](ptrdiff_t offset, size_t n) {
        apply_normalization(conv_, channel, static_cast<std::byte*>(results) + offset * element_size, n, channels);
      });
  }

  void sum_channels(const channel_group& channels, float* sums) const {
    constexpr size_t min_outer_product_channels = 3;     // sum_row is faster for fewer channels, since it sums more
                                                         // positions at a time
    const size_t group = channels.chunk.group, channel = group * conv_.outputs + channels.first_output;
    const float* weights[max_channels_at_once];
    for (size_t i = 0; i < channels.channel_count; ++i) {
      weights[i] = &weight_at(conv_, group, channels.first_output + i, 0, 0);
      const float initial = initial_value(conv_, channel + i);
      if (channels.channel_count < min_outer_product_channels)
        kernels_.sum_row({channels.staged, weights[i], terms_.data(), conv_.weights_per_output(),
                          sums + i * channels.sums_stride, channels.length, initial});
      else if (conv_.start != sum_start::zero)
        std::fill_n(sums + i * channels.sums_stride, channels.sums_stride, initial);
    }
    for (size_t x = 0; channels.channel_count >= min_outer_product_channels && x < channels.length; x += panel_width)
      kernels_.add_outer_products({.vectors = channels.staged + x,
                                   .scalars = weights,
                                   .columns = channels.channel_count,
                                   .terms = terms_.data(),
                                   .term_count = conv_.weights_per_output(),
                                   .sums = sums + x,
                                   .accumulate = conv_.start != sum_start::zero,
                                   .column_stride = channels.sums_stride});
  }

  // Computes an output channel with a partial sum for each input channel.
  void sum_by_input_channel(const channel_group& channels, float* sums, float* partial_sums) const {
    const float* const weights = &weight_at(conv_, channels.chunk.group, channels.first_output, 0, 0);
    for_each_partial_sum(conv_, conv_.weights_per_output(), [&](size_t first, size_t count) {
      kernels_.sum_row(
          {channels.staged, weights, terms_.data() + first, count, first ? partial_sums : sums, channels.length,
           first ? 0 : initial_value(conv_, channels.chunk.group * conv_.outputs + channels.first_output)});
      for (size_t i = 0; first && i < channels.length; ++i) sums[i] += partial_sums[i];
    });
  }

  void stage_input(const output_chunk& chunk, float* out) const {
    const auto step_y = static_cast<size_t>(conv_.rows.step), step_x = static_cast<size_t>(conv_.columns.step);
    const padded_range y = input_range(conv_.rows, chunk.rows.begin, rows_.length * step_y),
                       x = input_range(conv_.columns, chunk.columns.begin, columns_.length * step_x);
    // Phases with the same number of elements are copied together.
    const bool can_deinterleave = (step_x == 2 || step_x == 4) && columns_.phases == step_x &&
                                  x.inside.begin % step_x == 0 && x.inside.end % step_x == 0 &&
                                  to_fp32_.is_plain_copy() && conv_.input.column_stride == 1;
    for (size_t c = 0; c < conv_.inputs; ++c)
      for (size_t row = 0; row < rows_.phases; ++row)
        for (size_t column = 0; column < columns_.phases; ++column, out += rows_.length * columns_.length) {
          const range rows = inside_elements_of_phase(y.inside, row, step_y, rows_.length),
                      columns = inside_elements_of_phase(x.inside, column, step_x, columns_.length);
          const bool is_inside = rows.begin < rows.end && columns.begin < columns.end;
          const void* const in =
              is_inside ? input_ptr(conv_, chunk.image, chunk.group * conv_.inputs + c,
                                    y.begin + rows.begin * step_y + row - y.inside.begin,
                                    x.begin + columns.begin * step_x + column - x.inside.begin)
                        : nullptr;
          zero_padding(in ? rows : range{0, 0}, columns, out);
          if (!in || (can_deinterleave && column > 0)) continue;
          const ptrdiff_t row_stride = conv_.input.row_stride * conv_.rows.step,
                          column_stride = conv_.input.column_stride * conv_.columns.step;
          const size_t row_count = rows.end - rows.begin, length = columns.end - columns.begin;
          float* const inside = out + rows.begin * columns_.length + columns.begin;
          if (can_deinterleave)
            kernels_.copy_rows({static_cast<const float*>(in), row_stride, column_stride, row_count, length, inside,
                                columns_.length, rows_.length * columns_.length});
          else
            read_rows(to_fp32_, {const_cast<void*>(in), row_stride, column_stride, row_count, length}, inside,
                      columns_.length);
        }
  }

  // Clears the elements of a phase that are outside of the input.
  void zero_padding(range rows, range inside_columns, float* out) const {
    const size_t row_length = columns_.length;
    std::fill_n(out, rows.begin * row_length, 0.0f);
    std::fill(out + rows.end * row_length, out + rows_.length * row_length, 0.0f);
    for (const range padding : {range{0, inside_columns.begin}, range{inside_columns.end, used_row_length_}})
      for (size_t x = padding.begin; x < padding.end; ++x)
        for (size_t y = rows.begin; y < rows.end; ++y) out[y * row_length + x] = 0;
  }

  // Returns which of the elements phase, phase + step, ... are in `inside`.
  static range inside_elements_of_phase(range inside, size_t phase, size_t step, size_t max_count) {
    const auto count_below = [&](size_t end) {
      return end <= phase ? 0 : std::min((end - phase - 1) / step + 1, max_count);
    };
    return {count_below(inside.begin), count_below(inside.end)};
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const convolution& conv_;
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  phased_axis rows_, columns_;
  const bool fuses_epilogue_;            // applies it while the sums are in registers
  size_t used_row_length_ = 1;           // elements of a staged row that windows use
  size_t band_height_ = 1, band_width_ = 1;  // rows and columns of a chunk
  size_t channels_at_once_ = 1;          // output channels that are summed together
  bool reads_in_place_ = false;
  std::vector<term> terms_;              // vector_offset: in the staged input; scalar_offset: in a channel's weights
};

// Returns the estimated time for staging the input. Rows at the border of two bands are staged twice.
float staging_time(const convolution& conv, const layer_size& size, const phased_axis& columns, float row_length) {
  const phased_axis rows(conv.rows, 1);
  const auto phase_planes = static_cast<float>(conv.inputs * rows.phases * columns.phases),
             repeated_rows = static_cast<float>(rows.length - 1);
  const float staged_row = phase_planes * row_length,
              bands = std::max(
                  1.0f, size.rows * staged_row / std::max(staged_row, max_staged_floats - repeated_rows * staged_row)),
              staged_rows = size.rows + bands * repeated_rows;
  return size.image_groups *
         copy_time(conv, phase_planes * bands, phase_planes * staged_rows, staged_row * staged_rows);
}

// Returns how many floats are in use at a time: the input of an output row, up to the size of a strip, and a weight
// panel. The larger this is, the more sums wait for loads from beyond L1.
float working_set_floats(const convolution& conv, const layer_size& size, const phased_axis& columns,
                         float row_length) {
  const phased_axis rows(conv.rows, 1);
  const float staged = static_cast<float>(conv.inputs * rows.phases * rows.length * columns.phases) * row_length;
  return std::min<float>(staged, max_staged_floats) + panel_width * size.weights;
}

float few_outputs_time(const convolution& conv, const layer_size& size) {
  const phased_axis columns(conv.columns, static_cast<size_t>(conv.columns.out));
  const auto row_length = static_cast<float>(columns.length), width = static_cast<float>(conv.columns.out);
  const float length = (size.rows - 1) * row_length + width,
              tiles = size.outputs < 3 ? size.outputs : std::ceil(size.outputs / max_channels_at_once),
              cache_penalty = 1 + 1e-6f * working_set_floats(conv, size, columns, row_length),
              sum_time =
                  0.31f * std::ceil(length / panel_width) * size.weights * (size.outputs + 3 * tiles) * cache_penalty;
  return size.image_groups * (sum_time + 0.28f * (length + 128) * size.outputs) +
         (can_read_input_in_place(conv) ? 0 : staging_time(conv, size, columns, row_length)) + 250;
}

// The fused epilogue stores full blocks of positions, so rows have to be contiguous and at least as long as a block.
bool has_long_contiguous_rows(const convolution& conv) {
  return conv.output.column_stride == 1 && conv.output.channel_stride >= 0 &&
         conv.columns.out >= int64_t{position_block};
}

float few_outputs_fused_time(const convolution& conv, const layer_size& size) {
  const phased_axis columns(conv.columns, static_cast<size_t>(conv.columns.out));
  const auto width = static_cast<size_t>(conv.columns.out), height = static_cast<size_t>(conv.rows.out),
             blocks = can_merge_rows(conv) ? ceil_div(height * width, position_block)
                                           : height * ceil_div(width, position_block);
  const auto tiles = static_cast<float>(ceil_div(blocks, 3)), channels = static_cast<float>(ceil_div(conv.outputs, 8)),
             row_length = static_cast<float>(round_up(columns.length, position_block)),
             cache_penalty = 1 + 2.7e-6f * working_set_floats(conv, size, columns, row_length),
             sum_time = tiles * (2.15f * channels * (size.weights + 8) + 0.185f * size.outputs * size.weights),
             conversion_time = conv.output.type != VELTDataTypeFloat32 ? 0.08f * size.outputs * size.positions : 0;
  return size.image_groups * (cache_penalty * sum_time + conversion_time) +
         staging_time(conv, size, columns, row_length) + 0.47f * size.floats_to_pack + 240;
}

template <bool FusesEpilogue> void convolve_few_outputs(const convolution& conv) {
  for_each_undilated_part(conv, [](const convolution& part) { few_outputs_convolution(part, FusesEpilogue).run(); });
}

}  // namespace

constexpr convolution_algorithm small_kernels{"small kernels", convolve_few_outputs<false>,
                                              supports_weight_panels | applies_normalization, nullptr,
                                              [](const convolution& conv) { return conv.has_small_kernel_order; }};
constexpr convolution_algorithm few_outputs{
    "lines", convolve_few_outputs<false>,
    supports_3d | supports_initial_bias | supports_weight_panels | applies_normalization, few_outputs_time};
constexpr convolution_algorithm few_outputs_fused{"finished rows", convolve_few_outputs<true>,
                                                  supports_3d | uses_weight_panels | applies_normalization,
                                                  few_outputs_fused_time, has_long_contiguous_rows};

}  // namespace velt
