// Input whose elements lie far apart, as in layers that make a signal of its spectra. Between two elements, each result
// meets other places of the kernel: these lie side by side and fill the lanes, as the results do.
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/ways.h"
#include "platform/parallel.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

constexpr size_t blocks_together = 48;                 // of results that meet the same elements

class spread_blocks {
 public:
  explicit spread_blocks(const convolution& of)
      : of_(of), window_(static_cast<size_t>(of.columns.window)), gap_(static_cast<size_t>(of.column_gap)),
        first_(-(of.columns.before / of.column_gap)),
        blocks_(static_cast<size_t>(last_block() - first_ + 1)),
        line_(std::min(blocks_, blocks_together) + (window_ - 1) / gap_) {
    // Where the window is no multiple of the gap, its last elements give to some of a block's results alone.
    const size_t taps = window_ / gap_, more = window_ % gap_, end = of.are_turned ? gap_ : more;
    if (more) list_terms({end - more, end}, taps + 1);
    list_terms(of.are_turned ? range{0, gap_ - more} : range{more, gap_}, taps);
  }

  void run() const {
    const auto rows = static_cast<size_t>(of_.rows.out);
    const size_t pieces = (blocks_ + blocks_together - 1) / blocks_together, channels = of_.groups * of_.outputs,
                 work = of_.inputs * window_ * blocks_ * rows * channels * of_.images;
    parallel_apply(of_.images * channels * rows * pieces, work < 1 << 18 ? 1 : of_.threads, [&](size_t i, size_t) {
      const size_t line = i / pieces, plane = line / rows;
      compute(plane / channels, plane % channels, line % rows, i % pieces * blocks_together);
    });
  }

 private:
  struct some_lanes { range lanes; std::vector<term> terms; };

  void list_terms(range lanes, size_t taps) {
    std::vector<term>& terms = parts_.emplace_back(lanes).terms;
    convolution part = of_;
    part.columns.window = static_cast<int64_t>(taps);
    for_each_term(part, of_.order, [&](size_t c, size_t, size_t tap) {
      const size_t kernel =
          of_.are_turned ? (c * of_.outputs + 1) * window_ - (tap + 1) * gap_ : c * window_ + tap * gap_;
      terms.push_back({static_cast<int32_t>(kernel), static_cast<int32_t>(c * line_ + tap)});
    });
    terms.insert(terms.end(), terms_read_ahead, term(terms.back()));
  }

  // Block b has the results up to number `before` + b * gap, which sees element b through the kernel's first place.
  int64_t last_block() const {
    const int64_t last = of_.columns.out - 1 - of_.columns.before;
    return last < 0 ? last / of_.column_gap : (last + of_.column_gap - 1) / of_.column_gap;
  }

  void compute(size_t image, size_t channel, size_t y, size_t begin) const {
    const size_t count = std::min(blocks_together, blocks_ - begin), group = channel / of_.outputs;
    auto* const staged = static_cast<float*>(thread_scratch((of_.inputs * line_ + count * gap_) * sizeof(float)));
    float* const sums = staged + of_.inputs * line_;
    stage(image, group, y, first_ + static_cast<int64_t>(begin), staged);
    const size_t first =
        of_.are_turned ? group * of_.inputs * of_.outputs + channel % of_.outputs : channel * of_.inputs;
    const float* elements[blocks_together];
    for (size_t i = 0; i < count; ++i) elements[i] = staged + (of_.are_turned ? i : count - 1 - i);
    const float start = first_value(of_, channel);
    for (const auto& [lanes, terms] : parts_)
      for (size_t lane = lanes.begin; lane < lanes.end; lane += panel_width) {
        const size_t from = std::min(lane, lanes.end - panel_width);   // the last ones overlap those before
        for (size_t i = 0; of_.start != sum_start::zero && i < count; ++i)
          std::fill_n(sums + i * gap_ + from, panel_width, start);
        kernels_.add_terms({.wide = of_.weights + first * window_ + from,
                            .one = elements,
                            .columns = count,
                            .terms = terms.data(),
                            .count = terms.size() - terms_read_ahead,
                            .sums = sums + from,
                            .keep = of_.start != sum_start::zero,
                            .column = gap_});
      }
    write(image, channel, y, begin, count, sums);
  }

  // The elements that some blocks see, channel after channel.
  void stage(size_t image, size_t group, size_t y, int64_t first, float* to) const {
    const int64_t all = elements_of(of_.columns, of_.column_gap), end = first + static_cast<int64_t>(line_),
                  begin = std::clamp<int64_t>(first, 0, all);
    const auto length = static_cast<size_t>(std::clamp(end, begin, all) - begin);
    std::fill_n(to, of_.inputs * line_, 0.0f);
    for (size_t c = 0; length && c < of_.inputs; ++c)
      read_rows(widen_,
                {of_.input.at(image, group * of_.inputs + c, y, static_cast<size_t>(begin)), 0, of_.input.column, 1,
                 length},
                to + c * line_ + (begin - first), 0);
  }

  // Sums stand as the kernel does, which looks back: the last result comes first, unless the kernel is turned.
  void write(size_t image, size_t channel, size_t y, size_t begin, size_t count, float* sums) const {
    const int64_t end = of_.columns.before + (first_ + static_cast<int64_t>(begin + count) - 1) * of_.column_gap + 1,
                  first = end - static_cast<int64_t>(count * gap_), from = std::max<int64_t>(first, 0),
                  to = std::min(end, of_.columns.out);
    const auto length = static_cast<size_t>(to - from);
    float* const results = sums + (of_.are_turned ? from - first : end - to);
    apply_bias_and_activation(VELTDataTypeFloat32, results, results, of_.activation, length, last_value(of_, channel));
    void* const place = of_.output.at(image, channel, y, static_cast<size_t>(of_.are_turned ? from : to - 1));
    write_rows(narrow_, results, 0, {place, 0, of_.are_turned ? of_.output.column : -of_.output.column, 1, length});
    finish_results(of_, channel, of_.output.at(image, channel, y, static_cast<size_t>(from)), length);
  }

  const convolution& of_;
  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const element_conversion widen_{of_.input.type, VELTDataTypeFloat32}, narrow_{VELTDataTypeFloat32, of_.output.type};
  const size_t window_, gap_;
  const int64_t first_;                  // block
  const size_t blocks_, line_;           // `line_` elements of a channel are staged
  std::vector<some_lanes> parts_;
};

// The results between two elements fill panels, also those that meet one place of the kernel more than the others.
bool has_long_steps(const convolution& of) {
  constexpr int64_t least = panel_width;
  const int64_t gap = of.column_gap, more = of.columns.window % gap;
  return gap >= least && (more == 0 || (more >= least && gap - more >= least)) && of.columns.window >= gap &&
         of.columns.dilation == 1 && of.columns.before >= 0 && of.row_gap == 1 && of.rows.window == 1 &&
         of.rows.before == 0 && of.rows.out <= of.rows.in;
}

float time_of_long_steps(const convolution& of, const layer_size& size) {
  const float terms = size.weights / static_cast<float>(of.column_gap);
  return size.planes * size.outputs * size.positions * (0.03f * terms + 0.2f) + 300;
}

}  // namespace

constexpr convolution_way long_steps{"long steps", convolve_as<spread_blocks>,
                                     takes_gaps | takes_starts | takes_turned | normalizes, time_of_long_steps,
                                     has_long_steps};

}  // namespace velt
