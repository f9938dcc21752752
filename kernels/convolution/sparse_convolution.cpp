// Kernels that are mostly zero: positions in the lanes, and for each output channel a list of the weights that are
// there. Sums run on from one row to the next across the padding, whose results are dropped.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/ways.h"
#include "kernels/sparse_weights/sparse_kernels.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>
#include <limits>
#include <new>
#include <span>
#include <vector>

namespace velt {
namespace {

constexpr size_t max_sums = size_t{1} << 15;            // that are finished together
constexpr size_t near_floats = size_t{1} << 14;          // of the input, for positions that all outputs see in turn

class sparse_convolution {
 public:
  explicit sparse_convolution(const convolution& of) : of_(of) {
    line_ = static_cast<size_t>(of.columns.out + window_span(of.columns) - 1);
    band_ = rows_together(static_cast<size_t>(of.rows.out), line_, [&](size_t rows) { return band_ = rows, strip(); });
    if (strip() > std::numeric_limits<int32_t>::max()) throw std::bad_alloc();
    place_weights();
  }

  // Rows are cut first. Where they are few, threads share the output channels and stage the input for themselves.
  void run() const {
    const size_t bands = ceil_div(static_cast<size_t>(of_.rows.out), band_), threads = thread_count_for(of_.threads);
    const size_t pieces = of_.images * bands, work = of_.listed->ends[of_.outputs - 1] * band_ * line_;
    constexpr size_t least = size_t{1} << 18;            // products of a piece
    const size_t parts = std::clamp<size_t>(work / least, 1, std::min(of_.outputs, ceil_div(2 * threads, pieces)));
    parallel_apply(pieces * parts, pieces * work < least ? 1 : threads, [&](size_t i, size_t) {
      const size_t part = i % parts, piece = i / parts;
      compute(piece / bands, piece % bands * band_,
              even_chunk(of_.outputs, part, parts));
    });
  }

 private:
  size_t strip_rows() const { return band_ + static_cast<size_t>(window_span(of_.rows)) - 1; }
  // Of an input channel: those of 1x1 layers are read from whole lines of the cache.
  size_t plane() const {
    return round_up(strip_rows() * line_, of_.taps() == 1 ? line_unit : 1);
  }
  size_t strip() const { return of_.inputs * plane(); }

  void place_weights() {
    const auto down = static_cast<uint32_t>(of_.rows.dilation), across = static_cast<uint32_t>(of_.columns.dilation),
               channel = static_cast<uint32_t>(plane()), columns = static_cast<uint32_t>(line_);
    const std::span all(of_.listed->all, of_.listed->ends[of_.outputs - 1]);
    memory_ = platform::allocate_floats(all.size() * sizeof(tap) / sizeof(float));
    taps_ = reinterpret_cast<tap*>(memory_.get());
    tap* next = taps_;
    for (const auto& [input, row, column, value] : all)
      *next++ = {input * channel + row * down * columns + column * across, value};
  }

  void compute(size_t image, size_t first_row, range outputs) const {
    const size_t rows = std::min(band_, static_cast<size_t>(of_.rows.out) - first_row);
    // In whole blocks, so that the last ones are few and wide.
    const size_t length = round_up((rows - 1) * line_ + static_cast<size_t>(of_.columns.out), line_unit);
    const size_t together = std::clamp<size_t>(max_sums / length, 1, outputs.end - outputs.begin);
    auto* const staged =
        static_cast<float*>(thread_scratch((strip() + line_unit + together * length) * sizeof(float)));
    float* const all = staged + strip() + line_unit;
    // As many as the kernel takes at once.
    const size_t positions = round_up(std::max<size_t>(near_floats / of_.inputs, 1), 64);
    stage(image, first_row, staged);
    const sparse_kernels& kernels = for_this_processor(sparse_table);
    const auto sum = of_.listed->has_narrow_sums ? kernels.sum_taps_narrow : kernels.sum_taps;
    for (size_t begin = outputs.begin, end; begin < outputs.end; begin = end) {
      end = std::min(begin + together, outputs.end);
      std::fill_n(all, (end - begin) * length, 0.0f);
      for (size_t i = 0; i < length; i += positions)
        for (size_t o = begin; o < end; ++o) {
          const size_t first = o == 0 ? 0 : of_.listed->ends[o - 1];
          sum(taps_ + first, of_.listed->ends[o] - first, staged + i, std::min(positions, length - i),
              all + (o - begin) * length + i);
        }
      for (size_t o = begin; o < end; ++o) {
        float* const sums = all + (o - begin) * length;
        apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, of_.activation, length, of_.bias ? of_.bias[o] : 0);
        write_rows(narrow_, sums, line_,
                   {of_.output.at(image, o, first_row, 0), of_.output.row, of_.output.column, rows,
                    static_cast<size_t>(of_.columns.out)});
      }
    }
  }

  void stage(size_t image, size_t first_row, float* to) const {
    const seen_input y = see_input(of_.rows, first_row, strip_rows()), x = see_input(of_.columns, 0, line_);
    std::fill_n(to, strip() + line_unit, 0.0f);
    if (y.real.begin == y.real.end || x.real.begin == x.real.end) return;
    const size_t height = y.real.end - y.real.begin, width = x.real.end - x.real.begin;
    to += y.real.begin * line_ + x.real.begin;
    for (size_t c = 0; c < of_.inputs; ++c, to += plane())
      read_rows(widen_, {of_.input.at(image, c, y.begin, x.begin), of_.input.row, of_.input.column, height, width}, to,
                line_);
  }

  const convolution& of_;
  const element_conversion widen_{of_.input.type, VELTDataTypeFloat32}, narrow_{VELTDataTypeFloat32, of_.output.type};
  size_t line_ = 1, band_ = 1;           // of the staged input: its length; rows of output that are computed together
  platform::float_buffer memory_;
  tap* taps_ = nullptr;                  // places count from the first position's window
};

}  // namespace

constexpr convolution_way sparse{"sparse", convolve_as<sparse_convolution>, 0, nullptr,
                                 [](const convolution& of) { return of.listed != nullptr; }};

}  // namespace velt
