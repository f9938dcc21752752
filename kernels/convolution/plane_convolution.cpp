// Positions in the lanes: an output channel is summed along lines of the input. At any stride, the windows of
// neighbouring positions begin side by side, because the input is staged by phase: elements `stride` apart lie next to
// each other.
#include "foundation/config.h"
#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/engines.h"
#include "kernels/convolution/places.h"
#include "kernels/convolution/small_sums.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"
#include "platform/parallel.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

// Aims to keep the staged input small rather than strictly capping it: the constructor shrinks the
// band until the strip fits, but a band of one row is accepted at whatever size it has.
constexpr size_t most_strip = size_t{1} << 16;         // floats of one channel group's input
constexpr size_t usual_line = 1 << 12;                 // positions of a piece

// How one axis of the input is staged for `outputs` positions: `phases` parts of `length` elements each.
struct phased_axis {
  size_t phases = 1, length = 1;

  phased_axis() = default;
  // An element at offset o from the first window lies in part o % step, at index o / step. Moving
  // one output position on therefore moves one element on in the same part. With step 2, reach 3
  // and 5 outputs, there are 2 parts of 5 + 2 / 2 = 6 elements.
  phased_axis(const window_axis& axis, size_t outputs) : phases(static_cast<size_t>(axis.step)) {
    length = outputs + (static_cast<size_t>(reach(axis)) - 1) / phases;
    phases = std::min(phases, static_cast<size_t>(reach(axis)));      // what no window touches is left out
  }
};

// Computes a convolution in pieces, each a band of output rows for one image and group. The
// constructor fixes the band and turns each weight into a pair of offsets, one into the staged
// input and one into the weights. For each piece, compute() stages the input once, then sums,
// activates and writes one output channel after another. The object stays constant during run(),
// and the buffers belong to the thread, so threads can share it.
class plane_convolution {
 public:
  explicit plane_convolution(const convolution& of)
      : of_(of), widen_(of.input.type, VELTDataTypeFloat32), narrow_(VELTDataTypeFloat32, of.output.type) {
    const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out);
    columns_ = phased_axis(of.columns, width);
    // Starts with as many rows as fit into usual_line, such as 4096 / 130 = 31, and then halves,
    // rounding up: 16, 8, 4, 2, 1. The loop condition recomputes rows_ for each band before
    // testing it, so rows_ matches the final band_.
    band_ = std::clamp<size_t>(usual_line / columns_.length, 1, height);
    while (rows_ = phased_axis(of.rows, band_), strip() > most_strip && band_ > 1) band_ = (band_ + 1) / 2;
    // Has to come after the band is settled, since the offsets in the terms contain rows_.length
    // and columns_.length.
    list_terms(of.order, terms_);
    if (of.order == term_order::by_place) list_terms(term_order::channel_row_column, by_channel_);
  }

  void list_terms(term_order order, std::vector<term>& terms) const {
    const convolution& of = of_;
    for_each_term(of, order, [&](size_t c, size_t y, size_t x) {
      const size_t row = y * static_cast<size_t>(of.rows.dilation),
                   column = x * static_cast<size_t>(of.columns.dilation);
      const auto step_y = static_cast<size_t>(of.rows.step), step_x = static_cast<size_t>(of.columns.step);
      // Numbers the parts in the order in which stage() writes them: by channel, then row phase,
      // then column phase. With 2 phases each way, row 1 and column 2 of channel c give part 4c +
      // 2, and element 1 of its first line.
      const size_t part = (c * rows_.phases + row % step_y) * columns_.phases + column % step_x;
      const size_t weight = (c * static_cast<size_t>(of.rows.window) + y) * static_cast<size_t>(of.columns.window) + x;
      // In panels, the weights of panel_width output channels are interleaved, so a channel's next
      // weight is panel_width floats further on.
      terms.push_back({static_cast<int32_t>((part * rows_.length + row / step_y) * columns_.length + column / step_x),
                        static_cast<int32_t>(of.are_panels ? weight * panel_width : weight)});
    });
  }

  void run() {
    const size_t bands = pieces_of(static_cast<size_t>(of_.rows.out), band_), threads = thread_count_for(of_.threads);
    const size_t pieces = of_.images * of_.groups * bands;
    // An upper estimate of the multiplications in a piece: it counts a full band, and the gaps
    // between rows too.
    const size_t work = terms_.size() * of_.outputs * band_ * columns_.length;
    // Neighbouring pieces go to one thread, so that none is too small to hand over.
    const size_t together = std::clamp<size_t>((size_t{1} << 17) / std::max<size_t>(work, 1), 1, pieces);
    parallel_apply(pieces_of(pieces, together), pieces * work < (size_t{1} << 18) ? 1 : threads, [&](size_t i, size_t) {
      // Bands vary fastest in the piece number, then groups, then images. The strip is cleared for
      // the first piece of a task, as the thread's memory may hold anything. Later pieces can skip
      // this if there is a single band, because they overwrite the same cells.
      const size_t end = std::min(pieces, (i + 1) * together);
      for (size_t piece = i * together; piece < end; ++piece)
        compute(piece / bands / of_.groups, piece / bands % of_.groups, piece % bands * band_,
                piece == i * together || bands > 1 || has_volumes(of_));
    });
  }

 private:
  size_t strip() const { return of_.inputs * rows_.phases * columns_.phases * rows_.length * columns_.length; }

  // The strip of the piece before has its zeros where this one's are, unless `other_rows`.
  void compute(size_t image, size_t group, size_t first_row, bool other_rows) const {
    const size_t rows = std::min(band_, static_cast<size_t>(of_.rows.out) - first_row);
    const auto width = static_cast<size_t>(of_.columns.out);
    // Rows of sums keep the spacing of the staged rows, so one offset per term serves the whole
    // band as a single line. For 3 rows of width 5 with spacing 6, that is 2 * 6 + 5 = 17 sums.
    // Those in the gaps are computed but not written out.
    const size_t length = (rows - 1) * columns_.length + width;
    constexpr size_t slack = 2 * line_unit;
    const size_t room = length + slack, lines = of_.is_small ? 4 : 2;
    // The strip comes first, so that its zeros are found at the same place by the next piece.
    float* const staged = static_cast<float*>(thread_memory((strip() + slack + lines * room) * sizeof(float)));
    float *const sums = staged + strip() + slack, *const others = sums + room;
    if (other_rows) std::fill_n(staged, strip(), 0.0f);
    stage(image, group, first_row, staged);
    const size_t each = terms_.size();
    for (size_t k = 0; k < of_.outputs; ++k) {
      const size_t channel = group * of_.outputs + k;
      // With panels, k selects the lane in the group's single panel, which requires that a group
      // has no more than panel_width outputs.
      const float* const weights =
          of_.are_panels ? of_.weights + group * panel_width * each + k : of_.weights + channel * each;
      if (of_.is_small) {
        add_small_sums({of_, terms_, staged, weights, sums, others, room, columns_.length, first_row, rows});
      } else {
        if (!by_channel_.empty()) add_by_place(staged, weights, k, first_row, rows, length, sums, others);
        else for_each_chain(of_, each, [&](size_t first, size_t count) {
          // The first chain goes straight to `sums` and alone carries the first value, so that it
          // counts once. Later chains start from 0 in `others` and are added afterwards. Neither
          // buffer is cleared before, so add_lines has to overwrite it.
          kernels_.add_lines({staged, weights, terms_.data() + first, count, first ? others : sums, length,
                              first ? 0 : first_value(of_, channel)});
          for (size_t i = 0; first && i < length; ++i) sums[i] += others[i];
        });
        apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, of_.activation, length, last_value(of_, channel));
      }
      write_rows(sums, rows, width, image, channel, first_row);
      finish_results(of_, channel, output_at(of_, image, channel, first_row, 0), rows * width);
    }
  }

  // In one order, and in the other one where the place asks for it.
  void add_by_place(const float* staged, const float* weights, size_t channel, size_t first_row, size_t rows,
                    size_t length, float* sums, float* others) const {
    const place_order places = places_of(of_);
    const auto add = [&](const std::vector<term>& terms, float* to) {
      kernels_.add_lines({staged, weights, terms.data(), terms.size(), to, length});
    };
    add(by_channel_, sums);
    if (channel < places.channels_everywhere()) return;  // no place is different
    // Sums the whole line again in the other order, then takes over just the positions that need
    // it. If channels_at gives 8 for a place, channels 0 to 7 keep their first sum there. Rows are
    // counted from the top of the output, hence first_row + y.
    add(terms_, others);
    for (size_t y = 0; y < rows; ++y)
      for (size_t x = 0; x < static_cast<size_t>(of_.columns.out); ++x)
        if (channel >= places.channels_at(first_row + y, x))
          sums[y * columns_.length + x] = others[y * columns_.length + x];
  }

  // Zeros around the input are there already.
  void stage(size_t image, size_t group, size_t first_row, float* to) const {
    const auto step_y = static_cast<size_t>(of_.rows.step), step_x = static_cast<size_t>(of_.columns.step);
    const seen_input y = see_input(of_.rows, first_row, rows_.length * step_y),
                     x = see_input(of_.columns, 0, columns_.length * step_x);
    // `to` advances in the loop header, so parts that are skipped still take up their space.
    for (size_t c = 0; c < of_.inputs; ++c)
      for (size_t row = 0; row < rows_.phases; ++row)
        for (size_t column = 0; column < columns_.phases; ++column, to += rows_.length * columns_.length) {
          const range down = elements_of_phase(y.real, row, step_y, rows_.length),
                      across = elements_of_phase(x.real, column, step_x, columns_.length);
          if (down.begin == down.end || across.begin == across.end) continue;
          // Converts an element's place in the staged range to an input coordinate. If the real
          // elements start at 3, element 4 is one past y.begin.
          const void* const from = input_at(of_, image, group * of_.inputs + c,
                                            y.begin + down.begin * step_y + row - y.real.begin,
                                            x.begin + across.begin * step_x + column - x.real.begin);
          // The cells keep their zeros here. This is why run() has the strip cleared for every
          // piece if has_volumes is true.
          if (!from) continue;
          stage_rows(from, down.end - down.begin, across.end - across.begin,
                     to + down.begin * columns_.length + across.begin);
        }
  }

  // Which of the elements phase, phase + step, ... lie in `real`.
  static range elements_of_phase(range real, size_t phase, size_t step, size_t most) {
    // Counts the elements of a phase before `end`, at most the length of a part. For real elements
    // 3 to 9, phase 0 and step 2, the counts are 2 and 5, so indices 2 to 4 are real: elements 4,
    // 6 and 8. The first test keeps the unsigned subtraction from wrapping around.
    const auto count_below = [&](size_t end) {
      return end <= phase ? 0 : std::min((end - phase - 1) / step + 1, most);
    };
    return {count_below(real.begin), count_below(real.end)};
  }

  void stage_rows(const void* from, size_t rows, size_t n, float* to) const {
    // Neighbours in a part are a whole step apart in the input, so both strides are multiplied by
    // it. They count elements, and the conversion below scales `down` to bytes.
    const ptrdiff_t down = of_.input.row * of_.rows.step, across = of_.input.column * of_.columns.step;
    if (of_.input.type == VELTDataTypeFloat32)
      return kernels_.copy_rows({static_cast<const float*>(from), down, across, rows, n, to, columns_.length});
    const auto bytes = static_cast<ptrdiff_t>(element_bytes(of_.input.type));
    for (size_t r = 0; r < rows; ++r, to += columns_.length, from = static_cast<const char*>(from) + down * bytes) {
      if (across == 1) widen_.run(n, from, to);
      else widen_.tile(1, n, from, static_cast<size_t>(across), to, n);
    }
  }

  // Drops the gaps between the lines: each row starts columns_.length floats after the last, but
  // only n are stored.
  void write_rows(const float* lines, size_t rows, size_t n, size_t image, size_t channel, size_t y) const {
    const image_planes& out = of_.output;
    if (out.type == VELTDataTypeFloat32 && out.column == 1)
      return kernels_.copy_rows({lines, static_cast<ptrdiff_t>(columns_.length), 1, rows, n,
                                 static_cast<float*>(output_at(of_, image, channel, y, 0)),
                                 static_cast<size_t>(out.row)});
    for (size_t r = 0; r < rows; ++r, lines += columns_.length)
      out.write_row(narrow_, lines, n, output_at(of_, image, channel, y + r, 0));
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  // Held by reference, so the convolution has to outlive this object.
  const convolution& of_;
  const element_conversion widen_, narrow_;
  phased_axis rows_, columns_;
  size_t band_ = 1;                      // rows of output
  std::vector<term> by_channel_;         // for orders that depend on the place
  std::vector<term> terms_;              // `wide` from the staged input, `one` from a channel's weights
};

}  // namespace

void convolve_by_planes(const convolution& of) { plane_convolution(of).run(); }

}  // namespace velt
