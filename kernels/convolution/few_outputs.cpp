// Convolutions with output positions in the SIMD lanes. The input is first copied (staged) to a buffer. If the step is
// n, the copy of a row consists of n phases, and phase i has the elements i, i + n, i + 2n, ... So the elements under a
// kernel tap are contiguous for adjacent output positions.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <new>

namespace velt {
namespace {

constexpr size_t min_row_length = 1 << 8;              // chunks with fewer output columns aren't halved
constexpr size_t min_chunk_macs = size_t{1} << 17;     // minimum multiply-accumulates that are worth another thread
// Maximum number of output channels that are summed at a time, and share the loads of the input.
constexpr size_t max_channels_at_once = 12;

// The layout of the copied input along an axis, for `output_count` output positions. With a step of n, phase i has the
// elements i, i + n, i + 2n, ... There are `phase_count` phases with `phase_length` elements each.
struct phased_axis {
  size_t phase_count = 1, phase_length = 1;

  phased_axis() = default;
  phased_axis(const window_axis& axis, size_t output_count) {
    const auto step = static_cast<size_t>(axis.step), span = static_cast<size_t>(window_span(axis));
    phase_count = std::min(step, span);                // omits phases that no window uses
    phase_length = output_count + (span - 1) / step;
  }
};

// Returns the elements of a phase, which has every `step`-th element of `elements`, beginning with element `phase`.
padded_range extract_phase(const padded_range& elements, size_t phase, size_t step, size_t phase_length) {
  const auto count_phase_elements_before = [&](size_t end) {
    return end <= phase ? 0 : std::min((end - phase - 1) / step + 1, phase_length);
  };
  const range non_padding = {count_phase_elements_before(elements.non_padding.begin),
                             count_phase_elements_before(elements.non_padding.end)};
  const size_t first_element = phase + non_padding.begin * step;
  return {.first_input = elements.first_input + first_element - elements.non_padding.begin, .non_padding = non_padding};
}

// A chunk of the output: some rows and columns of an image, for the output channels of a group.
struct output_chunk {
  size_t image, group;
  range rows, columns;

  size_t height() const { return rows.size(); }
  size_t width() const { return columns.size(); }
};

// Whether all output rows can be computed as a single long row. This is so if windows don't overlap, since no window
// then reads the elements of the next row.
bool can_merge_rows(const convolution& conv) {
  return window_span(conv.x_axis) <= conv.x_axis.step && conv.output.row_stride == conv.x_axis.out_size;
}

// Whether the kernels can read the input in place, without copying it first. The kernel has to be 1 x 1, the input fp32
// with contiguous rows, and the number of positions that are summed together a multiple of panel_width.
bool can_sum_input_in_place(const convolution& conv) {
  const image_planes& in = conv.input;
  const bool has_single_tap =
      is_pointwise(conv) && !is_3d(conv) && conv.y_axis.step == 1 && conv.x_axis.step == 1;
  const bool is_contiguous = in.column_stride == 1 && in.row_stride == conv.x_axis.out_size && in.channel_stride >= 0;
  if (!has_single_tap || !is_contiguous || in.type != VELTDataTypeFloat32) return false;
  const size_t plane_size = conv.output_plane_size();
  const bool sums_whole_planes = conv.input_channels * plane_size <= max_staged_floats;
  const size_t positions_at_once = sums_whole_planes ? plane_size : conv.output_width();
  const size_t max_offset = conv.input_channels * static_cast<size_t>(in.channel_stride);
  return positions_at_once % panel_width == 0 && max_offset <= std::numeric_limits<int32_t>::max();
}

// fused: applies bias and activation while the sums are in registers. separate: applies them to stored sums.
enum class epilogue { fused, separate };

class few_outputs_convolution {
 public:
  // Chooses the size of the chunks that the output is split into, and how their input is read.
  few_outputs_convolution(const convolution& conv, epilogue epilogue_kind)
      : conv_(conv), fuses_epilogue_(epilogue_kind == epilogue::fused) {
    choose_chunk_size();
    // the offsets in mac_offsets have 32 bits
    if (staged_floats() > std::numeric_limits<int32_t>::max()) throw std::bad_alloc();
    // Kernels sum panel_width contiguous positions at a time. can_sum_input_in_place has checked that whole planes, or
    // whole rows, consist of such panels.
    const bool has_whole_rows = chunk_width_ == conv.output_width();
    const bool has_whole_panels = chunk_height_ == conv.output_height() || chunk_width_ % panel_width == 0;
    reads_input_directly_ = !fuses_epilogue_ && can_sum_input_in_place(conv) && has_whole_rows && has_whole_panels;
    // With several partial sums per result, output channels are summed one after another.
    if (conv.initial_sum != sum_start::bias_by_channel) {
      const size_t channel_groups = ceil_div(conv.output_channels, max_channels_at_once);
      channels_at_once_ = ceil_div(conv.output_channels, channel_groups);
    }
    build_mac_list();
  }

  // Computes all chunks of the output in parallel.
  void run() const {
    const size_t chunk_count = conv_.images * conv_.groups * row_chunk_count() * column_chunk_count();
    // At a step of n, a copied row is split into n phases, each with every n-th element. A phase has `phase_length`
    // elements: one for each output column, and a few more for the ends of the last windows. The rows of a chunk are
    // usually summed as one long row, so there are also sums for these additional elements, which aren't used.
    const size_t sums_per_channel = chunk_height_ * staged_x_axis_.phase_length;
    const size_t chunk_macs = conv_.weights_per_output() * conv_.output_channels * sums_per_channel;
    // Less than `min_chunk_macs` multiply-accumulates aren't worth another thread.
    const size_t threads = chunk_count * chunk_macs < 2 * min_chunk_macs ? 1 : resolve_thread_count(conv_.threads);
    // Computes several adjacent chunks in each task if the chunks are small.
    const size_t chunks_per_task =
        std::clamp<size_t>(min_chunk_macs / std::max<size_t>(chunk_macs, 1), 1, chunk_count);
    parallel_apply(ceil_div(chunk_count, chunks_per_task), threads, [&](size_t task, size_t) {
      const size_t end_chunk = std::min(chunk_count, (task + 1) * chunks_per_task);
      for (size_t i = task * chunks_per_task; i < end_chunk; ++i) {
        if (fuses_epilogue_) compute_fused_chunk(find_chunk(i));
        else compute_chunk(find_chunk(i));
      }
    });
  }

 private:
  size_t row_chunk_count() const { return ceil_div(conv_.output_height(), chunk_height_); }
  size_t column_chunk_count() const { return ceil_div(conv_.output_width(), chunk_width_); }

  output_chunk find_chunk(size_t chunk_index) const {
    const auto [image, group, row_chunk, column_chunk] =
        unravel_index(chunk_index, {conv_.images, conv_.groups, row_chunk_count(), column_chunk_count()});
    return {.image = image,
            .group = group,
            .rows = fixed_size_chunk(conv_.output_height(), row_chunk, chunk_height_),
            .columns = even_chunk(conv_.output_width(), column_chunk, column_chunk_count())};
  }

  // --- Size of the chunks ----------------------------------------------------------------------------

  // Chooses the number of rows and columns per chunk of the output:
  // - If there are few images, splits them into enough chunks for all threads. With a fused epilogue, there are twice
  //   as many chunks, so that threads finish together even if one is delayed. If an image has fewer rows than these
  //   chunks, its rows are then split, too.
  // - Then limits the size of the chunks, so that their copied input stays in the caches.
  void choose_chunk_size() {
    const size_t height = conv_.output_height(), threads = available_threads(resolve_thread_count(conv_.threads));
    const size_t min_chunks = fuses_epilogue_ && threads > 1 ? 2 * threads : threads;
    const size_t min_chunks_per_plane = ceil_div(min_chunks, conv_.images * conv_.groups);
    const size_t macs_per_column = conv_.weights_per_output() * conv_.output_channels;
    set_chunk_width(conv_.output_width());             // also sets staged_x_axis_
    // Chunks with fewer rows or columns wouldn't be worth another thread. min_rows is for whole rows. It stays valid
    // after split_rows, which only splits rows with more than min_columns columns: min_rows is 1 for these.
    const size_t staged_row_length = staged_x_axis_.phase_length;
    const size_t min_rows = ceil_div(min_chunk_macs, macs_per_column * staged_row_length);
    if (fuses_epilogue_ && min_chunks_per_plane > height) {
      const size_t min_columns = ceil_div(min_chunk_macs, macs_per_column);
      const size_t chunks_per_row = ceil_div(min_chunks_per_plane, height);
      split_rows(chunks_per_row, min_columns);
    }
    const size_t max_rows = std::min(height, std::max(min_rows, ceil_div(height, min_chunks_per_plane)));
    fit_chunk_height(max_rows);
    narrow_chunks(max_rows);
  }

  // Splits output rows into `chunks_per_row` chunks, or fewer if these would have less than `min_columns` columns.
  void split_rows(size_t chunks_per_row, size_t min_columns) {
    constexpr size_t min_halved_length = min_row_length / 2;
    const size_t min_width = std::max(min_halved_length, min_columns);
    const size_t width = std::max(min_width, ceil_div(chunk_width_, chunks_per_row));
    set_chunk_width(std::min(chunk_width_, width));
  }

  // Narrows the chunks if less input is then copied per result. Narrower chunks can have more rows, and windows in
  // adjacent rows overlap. Tries half the width, a quarter, and so on, until chunks have max_rows rows or are short.
  // A narrower width only replaces the best one so far if it copies less than max_relative_input times as much per
  // result.
  void narrow_chunks(size_t max_rows) {
    constexpr float max_relative_input = 0.8f;
    size_t best_width = chunk_width_;
    float min_staged_floats = staged_floats_per_output();
    while (chunk_height_ < max_rows && chunk_width_ >= min_row_length) {
      set_chunk_width((chunk_width_ + 1) / 2);
      fit_chunk_height(max_rows);
      if (staged_floats_per_output() < max_relative_input * min_staged_floats) {
        min_staged_floats = staged_floats_per_output();
        best_width = chunk_width_;
      }
    }
    set_chunk_width(best_width);
    fit_chunk_height(max_rows);
    // fit_chunk_height only exceeds the limit if the input of a single output row does. Such rows are split further.
    while (staged_floats() > max_staged_floats && chunk_width_ > min_row_length)
      set_chunk_width((chunk_width_ + 1) / 2);
  }

  void set_chunk_width(size_t width) {
    chunk_width_ = width;
    staged_x_axis_ = phased_axis(conv_.x_axis, width);
    used_staged_row_length_ = staged_x_axis_.phase_length;
    // Copied input rows that start at a cache line span fewer cache lines.
    if (fuses_epilogue_ && !can_merge_rows(conv_))
      staged_x_axis_.phase_length = round_up(used_staged_row_length_, positions_per_block);
  }

  void fit_chunk_height(size_t max_rows) {
    chunk_height_ = choose_chunk_height(max_rows, staged_x_axis_.phase_length, [&](size_t rows) {
      return count_staged_floats(phased_axis(conv_.y_axis, rows));
    });
    staged_y_axis_ = phased_axis(conv_.y_axis, chunk_height_);
  }

  // Returns the number of floats that are copied for a chunk with this layout of its rows.
  size_t count_staged_floats(const phased_axis& y_axis) const {
    return conv_.input_channels * y_axis.phase_count * staged_x_axis_.phase_count * y_axis.phase_length *
           staged_x_axis_.phase_length;
  }
  size_t staged_floats() const { return count_staged_floats(staged_y_axis_); }
  float staged_floats_per_output() const {
    return static_cast<float>(staged_floats()) / static_cast<float>(chunk_height_ * chunk_width_);
  }

  // --- Multiply-accumulates of a result --------------------------------------------------------------

  void build_mac_list() {
    mac_list_.reserve(conv_.weights_per_output() + mac_prefetch_distance);
    for_each_weight(conv_, conv_.accumulation, [&](size_t c, size_t y, size_t x) {
      const size_t input_offset =
          reads_input_directly_ ? c * static_cast<size_t>(conv_.input.channel_stride) : staged_offset(c, y, x);
      mac_list_.push_back({.vector_offset = static_cast<int32_t>(input_offset),
                           .scalar_offset = static_cast<int32_t>(weight_offset(c, y, x))});
    });
    pad_for_prefetching(mac_list_);
  }

  // Returns the offset of a weight: in a panel with a fused epilogue, and otherwise in the weights of an output
  // channel.
  ptrdiff_t weight_offset(size_t c, size_t y, size_t x) const {
    const size_t tap = y * conv_.kernel_width() + x;
    if (fuses_epilogue_) return static_cast<ptrdiff_t>((c * conv_.tap_count() + tap) * panel_width);
    return &weight_at(conv_, 0, 0, c, tap) - &weight_at(conv_, 0, 0);
  }

  // Returns the offset of the element under a tap in the copied input, for the first window. stage_input writes the
  // copy in this layout.
  size_t staged_offset(size_t c, size_t tap_row, size_t tap_column) const {
    const staged_position row = find_staged_position(conv_.y_axis, tap_row);
    const staged_position column = find_staged_position(conv_.x_axis, tap_column);
    const size_t phase_plane =
        (c * staged_y_axis_.phase_count + row.phase) * staged_x_axis_.phase_count + column.phase;
    const size_t staged_row = phase_plane * staged_y_axis_.phase_length + row.index_in_phase;
    return staged_row * staged_x_axis_.phase_length + column.index_in_phase;
  }

  struct staged_position { size_t phase, index_in_phase; };
  static staged_position find_staged_position(const window_axis& axis, size_t tap) {
    const size_t input_offset = tap * static_cast<size_t>(axis.dilation), step = static_cast<size_t>(axis.step);
    // Avoids divisions, which would dominate the time of small layers.
    if (step == 1) return {.phase = 0, .index_in_phase = input_offset};
    return {.phase = input_offset % step, .index_in_phase = input_offset / step};
  }

  // --- Copying the input -----------------------------------------------------------------------------

  // Copies the input of a chunk, as [input channel][row phase][column phase][row][column]. If the step is n, phase i
  // has the elements i, i + n, i + 2n, ... With a column step of 2, for example, a row 0 1 2 3 4 5 becomes 0 2 4 in the
  // first column phase, and 1 3 5 in the second one.
  void stage_input(const output_chunk& chunk, float* out) const {
    const auto row_step = static_cast<size_t>(conv_.y_axis.step), column_step = static_cast<size_t>(conv_.x_axis.step);
    const padded_range input_rows =
        input_range(conv_.y_axis, chunk.rows.begin, staged_y_axis_.phase_length * row_step);
    const padded_range input_columns =
        input_range(conv_.x_axis, chunk.columns.begin, staged_x_axis_.phase_length * column_step);
    const bool copies_phases_together = can_deinterleave(input_columns.non_padding);
    for (size_t c = 0; c < conv_.input_channels; ++c)
      for (size_t row_phase = 0; row_phase < staged_y_axis_.phase_count; ++row_phase)
        for (size_t column_phase = 0; column_phase < staged_x_axis_.phase_count; ++column_phase) {
          const padded_range rows = extract_phase(input_rows, row_phase, row_step, staged_y_axis_.phase_length);
          const padded_range columns =
              extract_phase(input_columns, column_phase, column_step, staged_x_axis_.phase_length);
          const void* const in = find_phase_input(chunk, c, rows, columns);
          fill_padding_with_zeros(in ? rows.non_padding : range{}, columns.non_padding, out);
          if (in && !copies_phases_together) copy_phase(in, rows.non_padding, columns.non_padding, out);
          // The first column phase also copies the others.
          else if (in && column_phase == 0) deinterleave_rows(in, rows.non_padding, columns.non_padding, out);
          out += staged_phase_floats();
        }
  }

  size_t staged_phase_floats() const { return staged_y_axis_.phase_length * staged_x_axis_.phase_length; }

  // Whether deinterleave_rows can copy all column phases together. They need to have the same number of elements.
  bool can_deinterleave(range non_padding_columns) const {
    const auto step = static_cast<size_t>(conv_.x_axis.step);
    const bool has_equal_phases = staged_x_axis_.phase_count == step && non_padding_columns.begin % step == 0 &&
                                  non_padding_columns.end % step == 0;
    return (step == 2 || step == 4) && has_equal_phases && to_fp32_.is_plain_copy() && conv_.input.column_stride == 1;
  }

  // Returns the first input element of a phase, or null if all its elements are padding.
  const void* find_phase_input(const output_chunk& chunk, size_t c, const padded_range& rows,
                               const padded_range& columns) const {
    const bool has_rows = rows.non_padding.begin < rows.non_padding.end;
    const bool has_columns = columns.non_padding.begin < columns.non_padding.end;
    if (!has_rows || !has_columns) return nullptr;
    return input_ptr(conv_, chunk.image, chunk.group * conv_.input_channels + c, rows.first_input, columns.first_input);
  }

  // Sets the padding to 0 in a phase of the copied input.
  void fill_padding_with_zeros(range non_padding_rows, range non_padding_columns, float* out) const {
    const size_t row_length = staged_x_axis_.phase_length;
    std::fill_n(out, non_padding_rows.begin * row_length, 0.0f);
    std::fill(out + non_padding_rows.end * row_length, out + staged_phase_floats(), 0.0f);
    const range left_padding{0, non_padding_columns.begin};
    const range right_padding{non_padding_columns.end, used_staged_row_length_};
    for (const range padding : {left_padding, right_padding})
      for (size_t x = padding.begin; x < padding.end; ++x)
        for (size_t y = non_padding_rows.begin; y < non_padding_rows.end; ++y) out[y * row_length + x] = 0;
  }

  // Copies the input elements of a phase.
  void copy_phase(const void* in, range rows, range columns, float* out) const {
    const row_view input_rows = {.data = const_cast<void*>(in),
                                 .row_stride = conv_.input.row_stride * conv_.y_axis.step,
                                 .column_stride = conv_.input.column_stride * conv_.x_axis.step,
                                 .row_count = rows.size(),
                                 .row_length = columns.size()};
    read_rows_as_fp32(to_fp32_, input_rows, out + rows.begin * staged_x_axis_.phase_length + columns.begin,
                      staged_x_axis_.phase_length);
  }

  // Copies the input elements of all column phases. `in`, `columns` and `out` are those of the first phase.
  void deinterleave_rows(const void* in, range rows, range columns, float* out) const {
    kernels_.copy_rows({.in = static_cast<const float*>(in),
                        .row_stride = conv_.input.row_stride * conv_.y_axis.step,
                        .column_stride = conv_.x_axis.step,
                        .row_count = rows.size(),
                        .row_length = columns.size(),
                        .out = out + rows.begin * staged_x_axis_.phase_length + columns.begin,
                        .out_row_stride = staged_x_axis_.phase_length,
                        .phase_stride = staged_phase_floats()});
  }

  // --- Results with a separate epilogue --------------------------------------------------------------

  static constexpr size_t position_overrun = panel_width;   // floats that kernels may access after the last position

  // Adjacent output channels that are summed together. All copied input rows are processed as one long row, so there
  // are also unused sums, for the positions between two rows.
  struct channel_group {
    const output_chunk& chunk;
    const float* staged_input;
    size_t first_channel, channel_count;  // first_channel: index in the group
    // channel_stride: floats from the sums of one channel to the next
    size_t sums_per_channel, channel_stride;
  };

  // Computes a chunk: copies its input, sums some output channels at a time, and then applies bias and activation to
  // the stored sums. All rows of a channel are summed as one long row. Output row y starts at sum y * phase_length,
  // where phase_length is the length of a copied input row. With 6 results per row and a phase_length of 8, for
  // example, the sums 0 to 5 and 8 to 13 are results, and 6 and 7 aren't used.
  void compute_chunk(const output_chunk& chunk) const {
    const size_t sums_per_channel = (chunk.height() - 1) * staged_x_axis_.phase_length + chunk.width();
    // Kernels compute full vectors, so they access up to position_overrun floats after the last sum.
    const size_t channel_stride = round_up(sums_per_channel + position_overrun, positions_per_block);
    const auto [staged, sums, partial_sums] = scratch_arrays(
        {staged_floats() + position_overrun, channels_at_once_ * channel_stride, channel_stride});
    const float* input = staged;
    if (reads_input_directly_)
      input = static_cast<float*>(
          conv_.input.element_ptr(chunk.image, chunk.group * conv_.input_channels, chunk.rows.begin));
    else stage_input(chunk, staged);

    for (size_t first_channel = 0; first_channel < conv_.output_channels; first_channel += channels_at_once_) {
      const size_t channel_count = std::min(channels_at_once_, conv_.output_channels - first_channel);
      const channel_group channels = {.chunk = chunk,
                                      .staged_input = input,
                                      .first_channel = first_channel,
                                      .channel_count = channel_count,
                                      .sums_per_channel = sums_per_channel,
                                      .channel_stride = channel_stride};
      // The order of additions decides how results are summed: with a partial sum for each input channel, for a single
      // output channel at a time, or in a single sum.
      if (conv_.initial_sum == sum_start::bias_by_channel) sum_per_input_channel(channels, sums, partial_sums);
      else compute_channel_sums(channels, sums);
      write_results(channels, sums);
    }
  }

  // Applies bias and activation to the sums of some channels. Then stores and normalizes the results.
  void write_results(const channel_group& channels, float* sums) const {
    const output_chunk& chunk = channels.chunk;
    const size_t first_channel = chunk.group * conv_.output_channels + channels.first_channel;
    for (size_t i = 0; i < channels.channel_count; ++i) {
      float* const channel_sums = sums + i * channels.channel_stride;
      apply_bias_and_activation(channel_sums, conv_.activation, channels.sums_per_channel,
                                final_bias(conv_, first_channel + i));
      write_rows(chunk, first_channel + i, channel_sums, staged_x_axis_.phase_length);
    }
    normalize_rows(chunk, first_channel, channels.channel_count);
  }

  // Converts the results of a chunk to the type of the output, and stores them. `row_stride` is that of `results`.
  void write_rows(const output_chunk& chunk, size_t channel, const float* results, size_t row_stride) const {
    write_fp32_rows(from_fp32_, results, row_stride,
                    {.data = output_ptr(conv_, chunk.image, channel, chunk.rows.begin, chunk.columns.begin),
                     .row_stride = conv_.output.row_stride,
                     .column_stride = conv_.output.column_stride,
                     .row_count = chunk.height(),
                     .row_length = chunk.width()});
  }

  void normalize_rows(const output_chunk& chunk, size_t first_channel, size_t channel_count) const {
    if (!conv_.normalization) return;
    auto* const results = static_cast<std::byte*>(
        output_ptr(conv_, chunk.image, first_channel, chunk.rows.begin, chunk.columns.begin));
    const auto element_size = static_cast<ptrdiff_t>(from_fp32_.destination_size());
    for_each_row(conv_.output.row_stride, chunk.height(), chunk.width(), [&](ptrdiff_t offset, size_t row_length) {
      apply_normalization(conv_, first_channel, results + offset * element_size, row_length, channel_count);
    });
  }

  // Calls visit_row(offset, length) for each row of results, or once if the rows are contiguous.
  template <class F> static void for_each_row(ptrdiff_t row_stride, size_t row_count, size_t width, F&& visit_row) {
    if (row_stride == static_cast<ptrdiff_t>(width)) {
      width *= row_count;
      row_count = 1;
    }
    for (size_t y = 0; y < row_count; ++y) visit_row(static_cast<ptrdiff_t>(y) * row_stride, width);
  }

  // Computes an output channel with sum_start::bias_by_channel: one partial sum for each input channel. The first one
  // starts with the bias, and the others are added to it. for_each_partial_sum calls the lambda once for each input
  // channel, with the part of mac_list_ that has its multiply-accumulates. These contain the offsets of their weights,
  // so `weights` is the same in all calls.
  void sum_per_input_channel(const channel_group& channels, float* sums, float* partial_sums) const {
    const size_t group = channels.chunk.group, channel = group * conv_.output_channels + channels.first_channel;
    const float* const weights = &weight_at(conv_, group, channels.first_channel);
    for_each_partial_sum(conv_, conv_.weights_per_output(), [&](size_t first_mac, size_t mac_count) {
      const bool is_first_sum = first_mac == 0;
      kernels_.compute_row_sums({.input = channels.staged_input,
                                 .weights = weights,
                                 .mac_list = mac_list_.data() + first_mac,
                                 .mac_count = mac_count,
                                 .sums = is_first_sum ? sums : partial_sums,
                                 .result_count = channels.sums_per_channel,
                                 .initial_sum = is_first_sum ? channel_initial_sum(conv_, channel) : 0});
      if (is_first_sum) return;
      for (size_t i = 0; i < channels.sums_per_channel; ++i) sums[i] += partial_sums[i];
    });
  }

  // Computes the sums of some output channels, with a single sum for each result.
  void compute_channel_sums(const channel_group& channels, float* sums) const {
    // With fewer channels, compute_row_sums is faster than outer products, since it sums more positions at a time.
    constexpr size_t min_outer_product_channels = 3;
    const size_t group = channels.chunk.group;
    const size_t first_layer_channel = group * conv_.output_channels + channels.first_channel;
    const float* weights[max_channels_at_once];
    for (size_t i = 0; i < channels.channel_count; ++i)
      weights[i] = &weight_at(conv_, group, channels.first_channel + i);
    if (channels.channel_count < min_outer_product_channels)
      return sum_channels_separately(channels, first_layer_channel, weights, sums);
    sum_channels_together(channels, first_layer_channel, weights, sums);
  }

  // Sums one channel after another. For the parameters, see sum_channels_together.
  void sum_channels_separately(const channel_group& channels, size_t first_layer_channel, const float* const* weights,
                               float* sums) const {
    for (size_t i = 0; i < channels.channel_count; ++i)
      kernels_.compute_row_sums({.input = channels.staged_input,
                                 .weights = weights[i],
                                 .mac_list = mac_list_.data(),
                                 .mac_count = conv_.weights_per_output(),
                                 .sums = sums + i * channels.channel_stride,
                                 .result_count = channels.sums_per_channel,
                                 .initial_sum = channel_initial_sum(conv_, first_layer_channel + i)});
  }

  // Sums panel_width (32) positions at a time for all of the `channels`, as outer products of input elements and
  // weights: each multiply-accumulate in mac_list_ multiplies the 32 elements under a tap by the weight of each
  // channel. first_layer_channel: the index of the first channel in the whole layer, whereas channels.first_channel is
  // its index in its group. weights[i]: the weights of channel i of `channels`.
  void sum_channels_together(const channel_group& channels, size_t first_layer_channel, const float* const* weights,
                             float* sums) const {
    const bool starts_with_bias = conv_.initial_sum != sum_start::zero;
    if (starts_with_bias)
      for (size_t i = 0; i < channels.channel_count; ++i)
        std::fill_n(sums + i * channels.channel_stride, channels.channel_stride,
                    channel_initial_sum(conv_, first_layer_channel + i));
    for (size_t x = 0; x < channels.sums_per_channel; x += panel_width)
      kernels_.add_outer_products({.vectors = channels.staged_input + x,
                                   .scalars = weights,
                                   .column_count = channels.channel_count,
                                   .mac_list = mac_list_.data(),
                                   .mac_count = conv_.weights_per_output(),
                                   .sums = sums + x,
                                   .accumulate = starts_with_bias,
                                   .column_stride = channels.channel_stride});
  }

  // --- Results with a fused epilogue -----------------------------------------------------------------

  // The output channels in a weight panel.
  struct fused_panel {
    size_t first_channel, channel_count;
    const float* weights;
    float bias[panel_width];
  };
  // The fp32 results of the channels in a panel. Strides are in floats.
  struct fused_results {
    float* data;
    ptrdiff_t channel_stride, row_stride;
  };

  // Computes a chunk with a kernel that applies the bias and the activation in registers. The kernel stores fp32
  // results directly in the output. Results of other types are first stored in a buffer, and then converted.
  void compute_fused_chunk(const output_chunk& chunk) const {
    const bool writes_directly = from_fp32_.is_plain_copy();
    const size_t buffered_floats = writes_directly ? 0 : panel_width * buffered_row_count() * chunk_width_;
    const auto [staged, panel_scratch, row_buffer] =
        scratch_arrays({staged_floats() + position_overrun, panel_scratch_floats(conv_), buffered_floats});
    stage_input(chunk, staged);
    for (size_t i = 0; i < ceil_div(conv_.output_channels, panel_width); ++i) {
      const fused_panel panel = load_panel(chunk.group, i, panel_scratch);
      if (writes_directly) write_fused_rows(chunk, panel, staged);
      else convert_fused_rows(chunk, panel, staged, row_buffer);
    }
  }

  fused_panel load_panel(size_t group, size_t panel_index, float* panel_scratch) const {
    const size_t first_output = panel_index * panel_width;
    fused_panel panel;
    panel.first_channel = group * conv_.output_channels + first_output;
    panel.channel_count = std::min(panel_width, conv_.output_channels - first_output);
    panel.weights = get_or_pack_panel(conv_, group, panel_index, panel_scratch);
    for (size_t c = 0; c < panel.channel_count; ++c) panel.bias[c] = final_bias(conv_, panel.first_channel + c);
    return panel;
  }

  void write_fused_rows(const output_chunk& chunk, const fused_panel& panel, const float* staged) const {
    void* const out = output_ptr(conv_, chunk.image, panel.first_channel, chunk.rows.begin, chunk.columns.begin);
    compute_fused_rows(chunk, panel, staged,
                       {.data = static_cast<float*>(out),
                        .channel_stride = conv_.output.channel_stride,
                        .row_stride = conv_.output.row_stride});
    normalize_rows(chunk, panel.first_channel, panel.channel_count);
  }

  // The number of rows whose results fit into L1 before they are converted.
  size_t buffered_row_count() const { return std::clamp<size_t>(min_row_length / chunk_width_, 1, chunk_height_); }

  // Computes the output channels of a panel if the output isn't fp32. Stores as many rows of fp32 results in `buffer`
  // as fit into L1, converts them, and proceeds to the next rows.
  void convert_fused_rows(const output_chunk& chunk, const fused_panel& panel, const float* staged,
                          float* buffer) const {
    const size_t rows_at_once = buffered_row_count(), width = chunk.width();
    for (size_t first_row = 0; first_row < chunk.height(); first_row += rows_at_once) {
      output_chunk part = chunk;
      part.rows.begin = chunk.rows.begin + first_row;
      part.rows.end = std::min(part.rows.begin + rows_at_once, chunk.rows.end);
      compute_fused_rows(part, panel, staged + first_row * staged_x_axis_.phase_length,
                         {.data = buffer,
                          .channel_stride = static_cast<ptrdiff_t>(rows_at_once * width),
                          .row_stride = static_cast<ptrdiff_t>(width)});
      for (size_t c = 0; c < panel.channel_count; ++c)
        write_rows(part, panel.first_channel + c, buffer + c * rows_at_once * width, width);
      normalize_rows(part, panel.first_channel, panel.channel_count);
    }
  }

  // Computes some output rows of the channels in a weight panel, including bias and activation, and stores them as fp32
  // in `results`. `staged` is the copied input of the first row.
  void compute_fused_rows(const output_chunk& chunk, const fused_panel& panel, const float* staged,
                          const fused_results& results) const {
    const kernel_activation activation = kernel_activation_of(conv_.activation);
    const size_t height = chunk.height(), width = chunk.width();
    const bool is_single_row = can_merge_rows(conv_) && width == conv_.output_width();
    kernels_.convolve_rows({.input = staged,
                            .input_row_stride = staged_x_axis_.phase_length,
                            .weights = panel.weights,
                            .mac_list = mac_list_.data(),
                            .mac_count = conv_.weights_per_output(),
                            .channel_count = panel.channel_count,
                            .row_count = is_single_row ? 1 : height,
                            .row_length = is_single_row ? height * width : width,
                            .out = results.data,
                            .channel_stride = results.channel_stride,
                            .row_stride = results.row_stride,
                            .bias = panel.bias,
                            .is_clamped = activation.is_clamped,
                            .max_value = activation.max_value});
    if (activation.is_supported) return;
    for (size_t c = 0; c < panel.channel_count; ++c) {
      float* const channel_results = results.data + static_cast<ptrdiff_t>(c) * results.channel_stride;
      for_each_row(results.row_stride, height, width, [&](ptrdiff_t offset, size_t row_length) {
        float* const row = channel_results + offset;
        apply_bias_and_activation(row, conv_.activation, row_length, no_bias);
      });
    }
  }

  const convolution_kernels& kernels_ = select_kernels_for_cpu(convolution_table);
  const convolution& conv_;
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  phased_axis staged_y_axis_, staged_x_axis_;
  const bool fuses_epilogue_;            // whether bias and activation are applied while the sums are in registers
  size_t used_staged_row_length_ = 1;    // elements of a copied input row that windows use; the others align the next
                                         // row
  size_t chunk_height_ = 1, chunk_width_ = 1;  // output rows and columns of a chunk
  size_t channels_at_once_ = 1;          // output channels that are summed together
  bool reads_input_directly_ = false;
  // The multiply-accumulates for a result. Vector offsets refer to the copied input, or to the input itself if
  // reads_input_directly_. Scalar offsets refer to the weights of an output channel, or to a weight panel if the
  // epilogue is fused.
  call_vector<mac_offsets> mac_list_;
};

// --- Estimated times ---------------------------------------------------------------------------------

// Returns the estimated time for copying the input to a buffer. Input rows that two adjacent chunks of the output need
// are copied twice. With a step of n, the rows and columns of the copy are split into n phases: phase i has the
// elements i, i + n, i + 2n, ... (see phased_axis). `row_length` is the length of a copied row in one phase.
float estimate_staging_time(const convolution& conv, const layer_size& size, const phased_axis& staged_x_axis,
                            float row_length) {
  constexpr size_t single_output_row = 1;
  const phased_axis y_axis(conv.y_axis, single_output_row);  // phase_length: rows of each phase under a window
  const auto phase_planes = static_cast<float>(conv.input_channels * y_axis.phase_count * staged_x_axis.phase_count);
  // Of the copied rows for an output row, all but one are also used for the next output row.
  const auto overlapping_rows = static_cast<float>(y_axis.phase_length - 1);
  const float floats_per_row = phase_planes * row_length;
  // A chunk with n output rows copies n + overlapping_rows rows. floats_per_chunk is the maximum for the first n of
  // them. A chunk has at least one output row.
  const float floats_per_chunk =
      std::max(floats_per_row, max_staged_floats - overlapping_rows * floats_per_row);
  const float row_chunks = std::max(1.0f, size.output_rows * floats_per_row / floats_per_chunk);
  const float staged_rows = size.output_rows + row_chunks * overlapping_rows;
  const float copy_calls = phase_planes * row_chunks, copied_rows = phase_planes * staged_rows;
  const float copied_elements = floats_per_row * staged_rows;
  return size.images_times_groups * estimate_copy_time(conv, copy_calls, copied_rows, copied_elements);
}

// Returns the number of floats that a kernel reads repeatedly: the copied input for an output row, up to
// max_staged_floats, and a weight panel. With more floats, more loads miss L1.
float estimate_working_set_floats(const convolution& conv, const layer_size& size, const phased_axis& staged_x_axis,
                                  float row_length) {
  const phased_axis y_axis(conv.y_axis, 1);
  const size_t staged_rows =
      conv.input_channels * y_axis.phase_count * y_axis.phase_length * staged_x_axis.phase_count;
  const float staged_floats = static_cast<float>(staged_rows) * row_length;
  return std::min<float>(staged_floats, max_staged_floats) + panel_width * size.weights_per_output;
}

// Returns the estimated time in nanoseconds, for few_outputs with a separate epilogue. A tile has the output channels
// that are summed together. If there are only one or two, each is summed separately: see compute_channel_sums.
float estimate_few_outputs_time(const convolution& conv, const layer_size& size) {
  // Measured times in nanoseconds. The products of a weight take mac_time for panel_width positions.
  constexpr float mac_time = 0.31f, sum_write_time = 0.28f, layer_time = 250;
  constexpr float tile_load_channels = 3;                // loads take as long as the products of so many more channels
  constexpr float channel_overhead_sums = 128;           // writing a channel takes as long as so many more sums
  constexpr float cache_miss_factor = 1e-6f;             // relative slowdown per float in the working set
  const phased_axis staged_x_axis(conv.x_axis, conv.output_width());
  const auto row_length = static_cast<float>(staged_x_axis.phase_length);
  const float sums_per_channel = (size.output_rows - 1) * row_length + static_cast<float>(conv.x_axis.out_size);
  const float channel_tiles =
      size.output_channels < 3 ? size.output_channels : std::ceil(size.output_channels / max_channels_at_once);
  const float cache_penalty =
      1 + cache_miss_factor * estimate_working_set_floats(conv, size, staged_x_axis, row_length);
  const float product_time = mac_time * std::ceil(sums_per_channel / panel_width) * size.weights_per_output *
                             (size.output_channels + tile_load_channels * channel_tiles) * cache_penalty;
  const float write_time = sum_write_time * (sums_per_channel + channel_overhead_sums) * size.output_channels;
  const float staging_time =
      can_sum_input_in_place(conv) ? 0 : estimate_staging_time(conv, size, staged_x_axis, row_length);
  return size.images_times_groups * (product_time + write_time) + staging_time + layer_time;
}

// Whether results can be stored as full blocks of positions: output rows have to be contiguous, and at least as long as
// a block.
bool has_long_contiguous_rows(const convolution& conv) {
  return conv.output.column_stride == 1 && conv.output.channel_stride >= 0 &&
         conv.x_axis.out_size >= int64_t{positions_per_block};
}

// Returns the estimated time in nanoseconds, for few_outputs_fused. The kernel computes tiles of 3 blocks of positions
// and 8 output channels.
float estimate_fused_time(const convolution& conv, const layer_size& size) {
  // Measured times in nanoseconds: for the products of a tile and a weight, for loading a weight, ...
  constexpr float tile_mac_time = 2.15f, weight_load_time = 0.185f, result_conversion_time = 0.08f;
  constexpr float weight_packing_time = 0.47f, layer_time = 240;
  constexpr float tile_overhead_macs = 8;                // storing a tile takes as long as so many more products
  constexpr float cache_miss_factor = 2.7e-6f;           // relative slowdown per float in the working set
  const phased_axis staged_x_axis(conv.x_axis, conv.output_width());
  const auto row_length = static_cast<float>(round_up(staged_x_axis.phase_length, positions_per_block));
  const size_t position_blocks = can_merge_rows(conv)
                                     ? ceil_div(conv.output_plane_size(), positions_per_block)
                                     : conv.output_height() * ceil_div(conv.output_width(), positions_per_block);
  const auto position_tiles = static_cast<float>(ceil_div(position_blocks, 3));
  const auto channel_tiles = static_cast<float>(ceil_div(conv.output_channels, 8));
  const float cache_penalty =
      1 + cache_miss_factor * estimate_working_set_floats(conv, size, staged_x_axis, row_length);
  const float product_time =
      position_tiles * (tile_mac_time * channel_tiles * (size.weights_per_output + tile_overhead_macs) +
                        weight_load_time * size.output_channels * size.weights_per_output);
  const bool needs_conversion = conv.output.type != VELTDataTypeFloat32;
  const float conversion_time =
      needs_conversion ? result_conversion_time * size.output_channels * size.output_positions : 0;
  return size.images_times_groups * (cache_penalty * product_time + conversion_time) +
         estimate_staging_time(conv, size, staged_x_axis, row_length) + weight_packing_time * size.floats_to_pack +
         layer_time;
}

template <epilogue Epilogue> void convolve_few_outputs(const convolution& conv) {
  convolve_dilation_phases(
      conv, [](const convolution& phase_conv) { few_outputs_convolution(phase_conv, Epilogue).run(); });
}

}  // namespace

constexpr convolution_algorithm few_outputs = {
    .name = "lines",
    .compute = convolve_few_outputs<epilogue::separate>,
    .traits = supports_3d | supports_initial_bias | supports_weight_panels | applies_normalization,
    .estimate_time = estimate_few_outputs_time};
constexpr convolution_algorithm few_outputs_fused = {
    .name = "finished rows",
    .compute = convolve_few_outputs<epilogue::fused>,
    .traits = supports_3d | uses_weight_panels | applies_normalization,
    .estimate_time = estimate_fused_time,
    .supports_shape = has_long_contiguous_rows};

}  // namespace velt
