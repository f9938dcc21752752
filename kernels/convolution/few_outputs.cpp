// Positions in the lanes: an output channel is summed along lines of the input. At any stride, the windows of
// neighbouring positions begin side by side, because the input is staged by phase: elements `stride` apart lie next to
// each other.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/small_sums.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/ways.h"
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

constexpr size_t least_line = 1 << 8;                  // positions of a piece
constexpr size_t least_work = size_t{1} << 17;         // products that are worth handing over
constexpr size_t most_together = 12;                   // output channels whose sums share what they read

// How one axis of the input is staged for `outputs` positions: `phases` parts of `length` elements each.
struct phased_axis {
  size_t phases = 1, length = 1;

  phased_axis() = default;
  phased_axis(const window_axis& axis, size_t outputs) : phases(static_cast<size_t>(axis.step)) {
    length = outputs + (static_cast<size_t>(window_span(axis)) - 1) / phases;
    phases = std::min(phases, static_cast<size_t>(window_span(axis)));      // what no window touches is left out
  }
};

// Some results of a group.
struct result_piece {
  size_t image, group;
  range rows, columns;

  size_t height() const { return rows.end - rows.begin; }
  size_t width() const { return columns.end - columns.begin; }
};

// Whether all rows may be taken for a single long one: windows that don't overlap read none of the other rows' input.
bool joins_rows(const convolution& of) {
  return window_span(of.columns) <= of.columns.step && of.output.row == of.columns.out;
}

// Whether lines of the input can be read where they lie: single elements in whole blocks, either of each row or of all
// that are summed together.
bool has_ready_lines(const convolution& of) {
  const image_planes& in = of.input;
  const auto width = static_cast<size_t>(of.columns.out), all = static_cast<size_t>(of.rows.out) * width;
  return is_pointwise(of) && !has_volumes(of) && of.rows.step == 1 && of.columns.step == 1 &&
         in.type == VELTDataTypeFloat32 && in.column == 1 && in.row == of.columns.out && in.channel >= 0 &&
         (of.inputs * all <= most_staged ? all : width) % panel_width == 0 &&
         of.inputs * static_cast<size_t>(in.channel) <= std::numeric_limits<int32_t>::max();
}

class few_outputs {
 public:
  few_outputs(const convolution& of, bool finishes_rows) : of_(of), finishes_rows_(finishes_rows) {
    const auto height = static_cast<size_t>(of.rows.out);
    set_width(static_cast<size_t>(of.columns.out));
    // Few images are cut so that all threads have some, and end together where one of them is held up: between rows,
    // and where these are too few, across them.
    const size_t threads = available_threads(thread_count_for(of.threads)),
                 wanted = ceil_div(finishes_rows_ && threads > 1 ? 2 * threads : threads, of.images * of.groups),
                 column = of_.terms() * of.outputs, least = ceil_div(least_work, column * columns_.length);
    if (finishes_rows_ && wanted > height)
      set_width(std::min(width_, std::max({least_line / 2, ceil_div(width_, ceil_div(wanted, height)),
                                           ceil_div(least_work, column)})));
    const size_t most_rows = std::min(height, std::max(least, ceil_div(height, wanted)));
    const auto cut_rows = [&] {
      band_ = rows_together(most_rows, columns_.length,
                            [&](size_t rows) { return rows_ = phased_axis(of.rows, rows), strip(); });
      return static_cast<float>(strip()) / static_cast<float>(band_ * width_);
    };
    // Narrow pieces of several rows stage less than long ones of a single row.
    size_t best = width_;
    float least_staged = cut_rows();
    for (size_t width = width_; !of.is_small && band_ < most_rows && width >= least_line;) {
      set_width(width = (width + 1) / 2);
      if (const float staged = cut_rows(); staged < 0.8f * least_staged) least_staged = staged, best = width;
    }
    set_width(best);
    cut_rows();
    while (!of.is_small && strip() > most_staged && width_ > least_line) set_width((width_ + 1) / 2);
    if (strip() > std::numeric_limits<int32_t>::max()) throw std::bad_alloc();         // which terms couldn't name
    reads_input_ = !finishes_rows && has_ready_lines(of) && width_ == static_cast<size_t>(of.columns.out) &&
                   (band_ == height || width_ % panel_width == 0);
    if (!of.is_small && of.start != sum_start::bias_by_channel)
      together_ = ceil_div(of.outputs, ceil_div(of.outputs, most_together));
    list_terms();
  }

  void set_width(size_t width) {
    width_ = width;
    columns_ = phased_axis(of_.columns, width);
    seen_ = columns_.length;
    // Rows that begin with a line of the cache need fewer of them.
    if (finishes_rows_ && !joins_rows(of_)) columns_.length = round_up(seen_, line_unit);
  }

  void list_terms() {
    const convolution& of = of_;
    const auto height = static_cast<size_t>(of.rows.window), width = static_cast<size_t>(of.columns.window);
    terms_.reserve(of_.terms() + terms_read_ahead);
    struct staged_place { size_t phase, at; };
    const auto place_of = [](const window_axis& axis, size_t tap) -> staged_place {
      const size_t element = tap * static_cast<size_t>(axis.dilation), step = static_cast<size_t>(axis.step);
      if (step == 1) return {0, element};                // small layers would spend most of their time dividing
      return {element % step, element / step};
    };
    for_each_term(of, of.order, [&](size_t c, size_t y, size_t x) {
      const staged_place row = place_of(of.rows, y), column = place_of(of.columns, x);
      const size_t part = (c * rows_.phases + row.phase) * columns_.phases + column.phase;
      const size_t place = reads_input_ ? c * static_cast<size_t>(of.input.channel)
                                        : (part * rows_.length + row.at) * columns_.length + column.at;
      const ptrdiff_t weight = finishes_rows_ ? static_cast<ptrdiff_t>(((c * height + y) * width + x) * panel_width)
                                              : &weight_at(of, 0, 0, c, y * width + x) - &weight_at(of, 0, 0, 0, 0);
      terms_.push_back({static_cast<int32_t>(place), static_cast<int32_t>(weight)});
    });
    terms_.insert(terms_.end(), terms_read_ahead, term(terms_.back()));
  }

  void run() {
    const auto height = static_cast<size_t>(of_.rows.out), width = static_cast<size_t>(of_.columns.out);
    const size_t bands = ceil_div(height, band_), across = ceil_div(width, width_),
                 threads = thread_count_for(of_.threads), pieces = of_.images * of_.groups * bands * across;
    const size_t work = of_.terms() * of_.outputs * band_ * columns_.length;
    // Neighbouring pieces go to one thread, so that none is too small to hand over.
    const size_t together = std::clamp<size_t>(least_work / std::max<size_t>(work, 1), 1, pieces);
    parallel_apply(ceil_div(pieces, together), pieces * work < 2 * least_work ? 1 : threads, [&](size_t i, size_t) {
      const size_t end = std::min(pieces, (i + 1) * together);
      for (size_t piece = i * together; piece < end; ++piece) {
        const size_t plane = piece / across / bands, y = piece / across % bands * band_;
        compute({plane / of_.groups, plane % of_.groups, {y, std::min(y + band_, height)},
                 even_chunk(width, piece % across, across)});
      }
    });
  }

 private:
  size_t strip() const { return of_.inputs * rows_.phases * columns_.phases * rows_.length * columns_.length; }

  // Results that need little more than their sums go to their places at once, or wait for their type in `lines`, as
  // many as stay in the first cache.
  void add_rows(const result_piece& piece, const float* staged, float* memory, float* lines) const {
    const result_bounds bounds = bounds_of(of_.activation);
    const bool is_direct = narrow_.moves_bytes();
    const size_t width = piece.width(), together = is_direct ? piece.height() : waiting_rows();
    const bool are_one = joins_rows(of_) && width == static_cast<size_t>(of_.columns.out);
    const ptrdiff_t row = is_direct ? of_.output.row : static_cast<ptrdiff_t>(width),
                    plane = is_direct ? of_.output.channel : static_cast<ptrdiff_t>(together * width);
    for (size_t panel = 0; panel < ceil_div(of_.outputs, panel_width); ++panel) {
      const float* const weights = panel_of(of_, piece.group, panel, memory);
      const size_t first = panel * panel_width, channel = piece.group * of_.outputs + first,
                   channels = std::min(panel_width, of_.outputs - first);
      float bias[panel_width];
      for (size_t c = 0; c < channels; ++c) bias[c] = last_value(of_, channel + c);
      for (size_t y = 0; y < piece.height(); y += together) {
        const size_t rows = std::min(together, piece.height() - y);
        const auto place = [&](size_t c) {
          return output_at(of_, piece.image, channel + c, piece.rows.begin + y, piece.columns.begin);
        };
        float* const to = is_direct ? static_cast<float*>(place(0)) : lines;
        kernels_.add_rows({.lines = staged + y * columns_.length,
                           .line = columns_.length,
                           .weights = weights,
                           .terms = terms_.data(),
                           .count = of_.terms(),
                           .channels = channels,
                           .rows = are_one ? 1 : rows,
                           .length = are_one ? rows * width : width,
                           .to = to,
                           .plane = plane,
                           .row = row,
                           .bias = bias,
                           .is_rectified = bounds.is_rectified,
                           .most = bounds.most});
        for (size_t c = 0; !bounds.are_known && c < channels; ++c)
          activate(to + static_cast<ptrdiff_t>(c) * plane, row, rows, width);
        for (size_t c = 0; !is_direct && c < channels; ++c)
          write_rows(narrow_, lines + c * together * width, width, {place(c), of_.output.row, 1, rows, width});
        finish_rows(channel, place(0), rows, width, channels);
      }
    }
  }

  // Calls f(offset, width) for rows of results; those that follow each other are one.
  template <class F> static void for_each_row(ptrdiff_t row, size_t rows, size_t width, F&& f) {
    if (row == static_cast<ptrdiff_t>(width)) width *= std::exchange(rows, 1);
    for (size_t y = 0; y < rows; ++y) f(static_cast<ptrdiff_t>(y) * row, width);
  }

  void activate(float* results, ptrdiff_t row, size_t rows, size_t width) const {
    for_each_row(row, rows, width, [&](ptrdiff_t at, size_t n) {
      apply_bias_and_activation(VELTDataTypeFloat32, results + at, results + at, of_.activation, n, -0.0f);
    });
  }

  size_t waiting_rows() const { return std::clamp<size_t>(least_line / width_, 1, band_); }

  // Sums of some neighbouring output channels, a line each.
  struct line_set {
    const result_piece& piece;
    const float* staged;
    size_t first, count;                 // channels of the group
    size_t length, room;                 // of a line, and floats from one to the next
  };

  void compute(const result_piece& piece) const {
    const size_t length = (piece.height() - 1) * columns_.length + piece.width();
    constexpr size_t slack = panel_width;                // that is read and written behind the last position
    const size_t room = round_up(length + slack, line_unit), lines = of_.is_small ? 4 : together_ + 1,
                 waiting = panel_width * waiting_rows() * width_,
                 behind = finishes_rows_ ? panel_floats(of_) + waiting : lines * room;
    float* const staged = static_cast<float*>(thread_scratch((strip() + slack + behind) * sizeof(float)));
    float *const sums = staged + strip() + slack, *const others = sums + together_ * room;
    const float* input = staged;
    if (reads_input_)
      input = static_cast<float*>(of_.input.at(piece.image, piece.group * of_.inputs, piece.rows.begin, 0));
    else stage(piece, staged);
    if (finishes_rows_) return add_rows(piece, staged, sums, sums + panel_floats(of_));
    for (size_t k = 0, n; k < of_.outputs; k += n) {
      n = std::min(together_, of_.outputs - k);
      const line_set some = {piece, input, k, n, length, room};
      if (of_.is_small) add_small_sums({of_, terms_, staged, &weight_at(of_, piece.group, k, 0, 0), sums, others, room,
                                        columns_.length, piece.rows.begin, piece.height()});
      else if (of_.start == sum_start::bias_by_channel) add_chains(some, sums, others);
      else add(some, sums);
      const size_t channel = piece.group * of_.outputs + k;
      for (size_t i = 0; i < n; ++i) finish(piece, channel + i, sums + i * room, length);
      finish_rows(channel, output_at(of_, piece.image, channel, piece.rows.begin, piece.columns.begin), piece.height(),
                  piece.width(), n);
    }
  }

  void finish(const result_piece& piece, size_t channel, float* sums, size_t length) const {
    if (!of_.is_small)
      apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, of_.activation, length, last_value(of_, channel));
    void* const to = output_at(of_, piece.image, channel, piece.rows.begin, piece.columns.begin);
    write_rows(narrow_, sums, columns_.length, {to, of_.output.row, of_.output.column, piece.height(), piece.width()});
  }

  void finish_rows(size_t channel, void* to, size_t rows, size_t width, size_t channels) const {
    const auto bytes = static_cast<ptrdiff_t>(narrow_.destination_size());
    if (of_.behind)
      for_each_row(of_.output.row, rows, width, [&](ptrdiff_t at, size_t n) {
        finish_results(of_, channel, static_cast<std::byte*>(to) + at * bytes, n, channels);
      });
  }

  void add(const line_set& some, float* sums) const {
    constexpr size_t least_together = 3;                 // for fewer, longer pieces of a line are faster
    const size_t group = some.piece.group, channel = group * of_.outputs + some.first;
    const float* weights[most_together];
    for (size_t i = 0; i < some.count; ++i) {
      weights[i] = &weight_at(of_, group, some.first + i, 0, 0);
      const float start = first_value(of_, channel + i);
      if (some.count < least_together)
        kernels_.add_lines(
            {some.staged, weights[i], terms_.data(), of_.terms(), sums + i * some.room, some.length, start});
      else if (of_.start != sum_start::zero) std::fill_n(sums + i * some.room, some.room, start);
    }
    for (size_t x = 0; some.count >= least_together && x < some.length; x += panel_width)
      kernels_.add_terms({.wide = some.staged + x,
                          .one = weights,
                          .columns = some.count,
                          .terms = terms_.data(),
                          .count = of_.terms(),
                          .sums = sums + x,
                          .keep = of_.start != sum_start::zero,
                          .column = some.room});
  }

  // An output channel whose input channels have sums of their own.
  void add_chains(const line_set& one, float* sums, float* others) const {
    const float* const weights = &weight_at(of_, one.piece.group, one.first, 0, 0);
    for_each_chain(of_, of_.terms(), [&](size_t first, size_t count) {
      kernels_.add_lines({one.staged, weights, terms_.data() + first, count, first ? others : sums, one.length,
                          first ? 0 : first_value(of_, one.piece.group * of_.outputs + one.first)});
      for (size_t i = 0; first && i < one.length; ++i) sums[i] += others[i];
    });
  }

  void stage(const result_piece& piece, float* to) const {
    const auto step_y = static_cast<size_t>(of_.rows.step), step_x = static_cast<size_t>(of_.columns.step);
    const seen_input y = see_input(of_.rows, piece.rows.begin, rows_.length * step_y),
                     x = see_input(of_.columns, piece.columns.begin, columns_.length * step_x);
    // Phases that have as many elements are read together.
    const bool are_alike = (step_x == 2 || step_x == 4) && columns_.phases == step_x && x.real.begin % step_x == 0 &&
                           x.real.end % step_x == 0 && widen_.moves_bytes() && of_.input.column == 1;
    for (size_t c = 0; c < of_.inputs; ++c)
      for (size_t row = 0; row < rows_.phases; ++row)
        for (size_t column = 0; column < columns_.phases; ++column, to += rows_.length * columns_.length) {
          const range down = elements_of_phase(y.real, row, step_y, rows_.length),
                      across = elements_of_phase(x.real, column, step_x, columns_.length);
          const bool is_inside = down.begin < down.end && across.begin < across.end;
          const void* const from =
              is_inside ? input_at(of_, piece.image, piece.group * of_.inputs + c,
                                   y.begin + down.begin * step_y + row - y.real.begin,
                                   x.begin + across.begin * step_x + column - x.real.begin)
                        : nullptr;
          clear_around(from ? down : range{0, 0}, across, to);
          if (!from || (are_alike && column > 0)) continue;
          const ptrdiff_t next_row = of_.input.row * of_.rows.step, next = of_.input.column * of_.columns.step;
          const size_t lines = down.end - down.begin, length = across.end - across.begin;
          float* const first = to + down.begin * columns_.length + across.begin;
          if (are_alike)
            kernels_.copy_rows({static_cast<const float*>(from), next_row, next, lines, length, first, columns_.length,
                                rows_.length * columns_.length});
          else read_rows(widen_, {const_cast<void*>(from), next_row, next, lines, length}, first, columns_.length);
        }
  }

  // What lies outside of the input, in the lines of a phase.
  void clear_around(range down, range across, float* lines) const {
    const size_t line = columns_.length;
    std::fill_n(lines, down.begin * line, 0.0f);
    std::fill(lines + down.end * line, lines + rows_.length * line, 0.0f);
    for (const range columns : {range{0, across.begin}, range{across.end, seen_}})
      for (size_t x = columns.begin; x < columns.end; ++x)
        for (size_t y = down.begin; y < down.end; ++y) lines[y * line + x] = 0;
  }

  // Which of the elements phase, phase + step, ... lie in `real`.
  static range elements_of_phase(range real, size_t phase, size_t step, size_t most) {
    const auto count_below = [&](size_t end) {
      return end <= phase ? 0 : std::min((end - phase - 1) / step + 1, most);
    };
    return {count_below(real.begin), count_below(real.end)};
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const convolution& of_;
  const element_conversion widen_{of_.input.type, VELTDataTypeFloat32}, narrow_{VELTDataTypeFloat32, of_.output.type};
  phased_axis rows_, columns_;
  const bool finishes_rows_;             // while they are in registers
  size_t seen_ = 1;                      // elements of a staged line that windows reach
  size_t band_ = 1, width_ = 1;          // rows and columns of output that are computed together,
  size_t together_ = 1;                  // and output channels
  bool reads_input_ = false;             // where it lies
  std::vector<term> terms_;              // `wide` from the staged input, `one` from a channel's weights
};

// Rows between two bands are staged twice.
float time_to_stage(const convolution& of, const layer_size& size, const phased_axis& columns, float line) {
  const phased_axis rows(of.rows, 1);
  const auto lines = static_cast<float>(of.inputs * rows.phases * columns.phases),
             again = static_cast<float>(rows.length - 1);
  const float row = lines * line, bands = std::max(1.0f, size.rows * row / std::max(row, most_staged - again * row)),
              all = size.rows + bands * again;
  return size.planes * time_to_copy(of, lines * bands, lines * all, row * all);
}

// Sums wait for what lies behind the first cache: the input of a row, as much as is staged at once, and weights.
float floats_read(const convolution& of, const layer_size& size, const phased_axis& columns, float line) {
  const phased_axis rows(of.rows, 1);
  const float staged = static_cast<float>(of.inputs * rows.phases * rows.length * columns.phases) * line;
  return std::min<float>(staged, most_staged) + panel_width * size.weights;
}

float time_of_lines(const convolution& of, const layer_size& size) {
  const phased_axis columns(of.columns, static_cast<size_t>(of.columns.out));
  const auto line = static_cast<float>(columns.length), width = static_cast<float>(of.columns.out);
  const float length = (size.rows - 1) * line + width,
              tiles = size.outputs < 3 ? size.outputs : std::ceil(size.outputs / most_together),
              waiting = 1 + 1e-6f * floats_read(of, size, columns, line),
              sums = 0.31f * std::ceil(length / panel_width) * size.weights * (size.outputs + 3 * tiles) * waiting;
  return size.planes * (sums + 0.28f * (length + 128) * size.outputs) +
         (has_ready_lines(of) ? 0 : time_to_stage(of, size, columns, line)) + 250;
}

// Rows are finished while their sums are in registers.
bool has_long_rows(const convolution& of) {
  return of.output.column == 1 && of.output.channel >= 0 && of.columns.out >= int64_t{line_unit};
}

float time_of_rows(const convolution& of, const layer_size& size) {
  const phased_axis columns(of.columns, static_cast<size_t>(of.columns.out));
  const auto width = static_cast<size_t>(of.columns.out), height = static_cast<size_t>(of.rows.out),
             parts = joins_rows(of) ? ceil_div(height * width, line_unit) : height * ceil_div(width, line_unit);
  const auto tiles = static_cast<float>(ceil_div(parts, 3)), channels = static_cast<float>(ceil_div(of.outputs, 8)),
             line = static_cast<float>(round_up(columns.length, line_unit)),
             waiting = 1 + 2.7e-6f * floats_read(of, size, columns, line),
             sums = tiles * (2.15f * channels * (size.weights + 8) + 0.185f * size.outputs * size.weights),
             narrowing = of.output.type != VELTDataTypeFloat32 ? 0.08f * size.outputs * size.positions : 0;
  return size.planes * (waiting * sums + narrowing) + time_to_stage(of, size, columns, line) + 0.47f * size.packed +
         240;
}

template <bool FinishesRows> void convolve_lines(const convolution& of) {
  compute_rows(of, [](const convolution& part) { few_outputs(part, FinishesRows).run(); });
}

}  // namespace

constexpr convolution_way small_kernels{"small kernels", convolve_lines<false>, takes_panels | normalizes, nullptr,
                                        [](const convolution& of) { return of.is_small; }};
constexpr convolution_way lines{"lines", convolve_lines<false>,
                                takes_volumes | takes_starts | takes_panels | normalizes, time_of_lines};
constexpr convolution_way finished_rows{"finished rows", convolve_lines<true>,
                                        takes_volumes | reads_panels | normalizes, time_of_rows, has_long_rows};

}  // namespace velt
