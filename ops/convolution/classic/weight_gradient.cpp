// Input channels are in the lanes: 32 of them times the slopes of a few output channels, over the pixels of a chain.
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/pixel_kernels.h"
#include "kernels/gemm/matrix.h"
#include "ops/convolution/classic/arranged_pixels.h"
#include "ops/convolution/classic/pixel_chains.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <limits>
#include <map>
#include <new>

namespace velt {
namespace {

constexpr size_t most_columns = 12;                    // output channels at a time
constexpr size_t most_taps = 9;                        // that share the input while it is near
constexpr size_t near_pixels = 2048;                   // of 32 input channels, in the second cache
constexpr size_t floats_together = size_t{1} << 19;    // that are arranged in a round,
constexpr size_t tasks_for_each = 4;                   // unless that is too little to share among the threads
constexpr size_t most_terms = size_t{1} << 22;         // that are listed at once, unless one tap has more

// The outputs whose window has this place inside the input.
range outputs_meeting(const window_axis& axis, size_t place) {
  const int64_t shift = static_cast<int64_t>(place) * axis.dilation - axis.before;
  const auto below = [&](int64_t element) {
    return static_cast<size_t>(std::clamp<int64_t>((element - shift + axis.step - 1) / axis.step, 0, axis.out));
  };
  return {below(0), std::max(below(0), below(axis.in))};
}

// The same outputs over those elements of the input alone that a window of one element meets.
window_axis without_gaps(const window_axis& axis) {
  if (axis.window != 1) return axis;
  const range met = outputs_meeting(axis, 0);
  return {static_cast<int64_t>(length(met)), axis.out, 1, 1, 1, static_cast<int64_t>(met.begin)};
}
read_places places_read(const convolution_shape& shape) {
  const auto first = [](const window_axis& axis) {
    return axis.window == 1 ? static_cast<int64_t>(outputs_meeting(axis, 0).begin) * axis.step - axis.before : 0;
  };
  const auto step = [](const window_axis& axis) { return axis.window == 1 ? axis.step : 1; };
  const window_axis &rows = shape.rows, &columns = shape.columns;
  return {static_cast<size_t>(first(rows) * columns.in + first(columns)), static_cast<size_t>(without_gaps(rows).in),
          static_cast<size_t>(without_gaps(columns).in), static_cast<size_t>(step(rows) * columns.in),
          static_cast<size_t>(step(columns))};
}

// Chains walk the pixels in strips: some images, or some rows of all images.
struct strips {
  bool of_rows;
  size_t count, units;                                 // images or rows of a strip; the last one may be shorter
};

// The terms of a strip, chain after chain.
struct strip_terms {
  std::vector<term> terms;
  std::vector<size_t> lengths;
};

class weight_gradient {
 public:
  weight_gradient(const convolution_shape& shape, const float* images, const float* slopes, float* result)
      : shape_(shape), result_(result), parts_(plan_gradient(shape)), is_point_(is_pointwise(shape)) {
    const bool images_inside = shape.images > 1 && !is_point_ && parts_.front().order == gradient_order::blocks;
    const auto rows = static_cast<size_t>(shape.rows.out), columns = static_cast<size_t>(shape.columns.out);
    inputs_ = {images, shape.images, shape.groups, shape.inputs, shape.in_plane(), places_read(shape), images_inside};
    slopes_ = {slopes, shape.images, shape.groups, shape.outputs, shape.out_plane(), {0, rows, columns, columns, 1},
               images_inside};
    shape_.rows = without_gaps(shape.rows), shape_.columns = without_gaps(shape.columns);
    plan_pieces();
    constexpr auto most = static_cast<size_t>(std::numeric_limits<int32_t>::max());
    if (inputs_.set_size() > most || slopes_.set_size() > most) throw std::bad_alloc();
    plan_rounds();
    memory_ = platform::allocate_floats(inputs_.size() + slopes_.size());
    inputs_.memory = memory_.get(), slopes_.memory = memory_.get() + inputs_.size();
  }

  void run() {
    const size_t taps = shape_.taps(), terms = shape_.images * shape_.out_plane() * kinds_.size();
    const size_t together = std::clamp<size_t>(most_terms / std::max<size_t>(terms, 1), 1, taps);
    for (size_t round = 0; round < rounds_.size(); ++round) {
      arrange(round);
      for (size_t first = 0; first < taps; first += together) {
        const range some{first, std::min(taps, first + together)};
        if (round == 0 || together < taps) list_chains(some);
        add_up(rounds_[round], some);
      }
    }
  }

 private:
  struct kind { gradient_order order; bool in_fours; };
  struct piece { const gradient_part* part; range outputs; size_t block, panel, kind; };

  // Output channels and taps are cut so that all threads have as much to do.
  void plan_pieces() {
    const size_t threads = thread_count_for(shape_.threads), taps = shape_.taps();
    for (size_t first = 0; first < shape_.inputs; first += panel_width)
      inputs_.sets.push_back({first, std::min(first + panel_width, shape_.inputs)});
    inputs_.width = panel_width;
    size_t least = SIZE_MAX;
    for (size_t columns = most_columns; columns >= most_columns / 2; --columns)
      for (size_t each = std::min(taps, most_taps); each > 0; each = each > 1 ? (each + 1) / 2 : 0) {
        size_t pieces = 0;
        for (const gradient_part& part : parts_)
          pieces += pieces_of(length(part.outputs), columns) * pieces_of(length(part.inputs), panel_width);
        const size_t rounds = pieces_of(pieces * shape_.groups * pieces_of(taps, each), threads);
        if (const size_t time = rounds * (each * (columns + 1) + 2); time < least)
          least = time, slopes_.width = columns, taps_each_ = each;
      }
    std::map<size_t, size_t> blocks;                   // of output channels: their numbers, by the first channel
    for (const gradient_part& part : parts_) {
      const size_t outputs = length(part.outputs), each = pieces_of(outputs, pieces_of(outputs, slopes_.width));
      auto same = std::ranges::find_if(
          kinds_, [&](const kind& k) { return k.order == part.order && k.in_fours == part.in_fours; });
      if (same == kinds_.end()) same = kinds_.insert(same, {part.order, part.in_fours});
      for (size_t panel = part.inputs.begin / panel_width; panel * panel_width < part.inputs.end; ++panel)
        for (size_t k = part.outputs.begin; k < part.outputs.end; k += each) {
          const range block{k, std::min(part.outputs.end, k + each)};
          const auto [found, is_new] = blocks.try_emplace(k, slopes_.sets.size());
          if (is_new) slopes_.sets.push_back(block);
          pieces_.push_back({&part, block, found->second, panel, static_cast<size_t>(same - kinds_.begin())});
        }
    }
  }

  // The larger of both sides is arranged in rounds, each with enough for all threads.
  void plan_rounds() {
    inputs_.sets_each = inputs_.sets.size(), slopes_.sets_each = slopes_.sets.size();
    arranged_pixels& cut = inputs_.size() > slopes_.size() ? inputs_ : slopes_;
    const size_t threads = thread_count_for(shape_.threads), all = cut.sets.size(),
                 tasks = (&cut == &inputs_ ? slopes_ : inputs_).sets.size() * shape_.groups *
                         pieces_of(shape_.taps(), taps_each_);
    const size_t fitting = floats_together / std::max<size_t>(shape_.groups * cut.set_size(), 1),
                 for_threads = threads == 1 ? 1 : pieces_of(tasks_for_each * threads, tasks),
                 rounds = std::max<size_t>(all / std::max(fitting, for_threads), 1);
    cut.sets_each = pieces_of(all, rounds);
    const auto round_of = [&](const piece& p) {
      return std::max(p.panel / inputs_.sets_each, p.block / slopes_.sets_each);
    };
    std::ranges::stable_sort(pieces_, {}, round_of);
    rounds_.resize(pieces_of(all, cut.sets_each));
    for (size_t first = 0, end = 0; first < pieces_.size(); first = end) {
      const piece& p = pieces_[first];
      while (end < pieces_.size() && pieces_[end].part == p.part && round_of(pieces_[end]) == round_of(p)) ++end;
      // Where few taps share the input, several pieces do.
      const size_t for_each_thread = pieces_of((end - first) * shape_.groups * pieces_of(shape_.taps(), taps_each_),
                                               threads),
                   together = pieces_of(for_each_thread, pieces_of(for_each_thread, most_taps / taps_each_));
      for (size_t i = first; i < end; i += together)
        rounds_[round_of(p)].push_back({i, std::min(end, i + together)});
    }
  }

  void arrange(size_t round) const {
    const size_t inputs = inputs_.work(round), all = inputs + slopes_.work(round);
    parallel_apply(all, shape_.threads, [&](size_t i, size_t) {
      if (i < inputs) inputs_.arrange(round, i);
      else slopes_.arrange(round, i - inputs);
    });
  }

  // --- Listing -------------------------------------------------------------------------------------------------------

  range rows_meeting(size_t tap) const {
    return outputs_meeting(shape_.rows, tap / static_cast<size_t>(shape_.columns.window));
  }
  range columns_meeting(size_t tap) const {
    return outputs_meeting(shape_.columns, tap % static_cast<size_t>(shape_.columns.window));
  }

  // As many pixels as stay near while all taps read them, of the same images or output rows for each tap.
  strips strips_of(gradient_order order) const {
    const bool of_rows = walks_rows(order) && !is_point_;
    const size_t units = of_rows ? static_cast<size_t>(shape_.rows.out) : shape_.images,
                 pixels = shape_.images * shape_.out_plane(),
                 count = order == gradient_order::large ? units : std::min(units, pieces_of(pixels, near_pixels)),
                 each = pieces_of(units, count);
    return {of_rows, pieces_of(units, each), each};
  }

  // Taps that meet as many pixels share a list.
  struct chains {
    size_t kind, rows, columns;
    auto operator<=>(const chains&) const = default;
  };
  chains chains_at(size_t tap, size_t kind) const {
    return {kind, length(rows_meeting(tap)), length(columns_meeting(tap))};
  }
  void list_chains(range taps) {
    lists_.clear();
    for (size_t tap = taps.begin; tap < taps.end; ++tap)
      for (size_t kind = 0; kind < kinds_.size(); ++kind) lists_.try_emplace(chains_at(tap, kind));
    std::vector<std::pair<const chains, std::vector<strip_terms>>*> all;
    for (auto& each : lists_) all.push_back(&each);
    parallel_apply(all.size(), shape_.threads, [&](size_t i, size_t) { all[i]->second = list_passes(all[i]->first); });
  }

  // Where the factors lie in a strip, for each pass over the pixels: counted from the first ones.
  std::vector<strip_terms> list_passes(const chains& of) const {
    const kind& k = kinds_[of.kind];
    const strips cut = strips_of(k.order);
    const pixel_counts met{cut.of_rows ? shape_.images : cut.units, cut.of_rows ? cut.units : of.rows, of.columns};
    const auto row_in = static_cast<size_t>(shape_.rows.step * shape_.columns.in),
               column_in = static_cast<size_t>(shape_.columns.step), row_out = static_cast<size_t>(shape_.columns.out);
    std::vector<strip_terms> result(cut.of_rows ? passes_of(k.order) : 1);
    for (size_t pass = 0; pass < result.size(); ++pass) {
      auto& [terms, lengths] = result[pass];
      terms.reserve(met.images * met.rows * met.columns + terms_read_ahead);
      for (const std::vector<pixel>& chain :
           is_point_ && k.order != gradient_order::large ? share_out_points(k.order, met, k.in_fours)
                                                         : share_out(k.order, met, pass)) {
        lengths.push_back(chain.size());
        for (const pixel& p : chain) {
          const size_t in = inputs_.pixel(p.image, p.row * row_in + p.column * column_in),
                       out = slopes_.pixel(p.image, p.row * row_out + p.column);
          terms.push_back({static_cast<int32_t>(in * panel_width), static_cast<int32_t>(out * slopes_.width)});
        }
      }
      if (!terms.empty()) terms.insert(terms.end(), terms_read_ahead, terms.back());
    }
    return result;
  }

  // --- Adding up -----------------------------------------------------------------------------------------------------

  // Some taps of the weights between the channels that are arranged.
  void add_up(const std::vector<range>& sets, range taps) const {
    const size_t all = shape_.groups * sets.size();
    parallel_apply(pieces_of(length(taps), taps_each_) * all, shape_.threads, [&](size_t i, size_t) {
      const size_t first = taps.begin + i / all * taps_each_;
      add_up(sets[i % sets.size()], i % all / sets.size(), {first, std::min(taps.end, first + taps_each_)});
    });
  }

  // Some pieces of the weights, which have one order, in some taps.
  void add_up(range pieces, size_t group, range taps) const {
    const gradient_order order = pieces_[pieces.begin].part->order;
    const size_t kind = pieces_[pieces.begin].kind, chains = chains_of(order), most = slopes_.width * panel_width;
    const bool is_large = order == gradient_order::large;
    // For each piece and tap: the sums that wait to be joined, and those of all chains.
    const size_t own = (most_waiting + (is_large ? 0 : chains)) * most, all = length(pieces) * length(taps) * own;
    auto* const memory = static_cast<float*>(thread_memory(all * sizeof(float)));
    if (!is_large) std::fill_n(memory, all, 0.0f);
    const auto for_each = [&](auto&& f) {
      float* sums = memory;
      for (size_t i = pieces.begin; i < pieces.end; ++i)
        for (size_t tap = taps.begin; tap < taps.end; ++tap, sums += own) f(pieces_[i], tap, sums);
    };

    const strips cut = strips_of(order);
    const size_t passes = lists_.find(chains_at(taps.begin, kind))->second.size();
    for (size_t pass = 0; pass < passes; ++pass)
      for (size_t strip = 0; strip < cut.count; ++strip)
        for_each([&](const piece& p, size_t tap, float* sums) {
          const strip_terms& listed = lists_.find(chains_at(tap, kind))->second[pass];
          const factors at = factors_of(p, group, tap, cut, strip);
          if (is_large) join(p, at, &listed, nullptr, strip > 0, sums);
          else if (at.units) add(p, at, listed, cut.units, sums + most_waiting * most);
        });
    if (!is_large)
      for_each([&](const piece& p, size_t, float* sums) {
        join(p, {}, nullptr, sums + most_waiting * most, false, sums);
      });
    for (size_t i = pieces.begin; i < pieces.end; ++i)
      write(pieces_[i], group, taps.begin, length(taps), memory + (i - pieces.begin) * length(taps) * own, own);
  }

  // Where a tap's pixels in a strip begin, and how many images or rows of it there are.
  struct factors { const float *inputs, *slopes; size_t units; };
  factors factors_of(const piece& p, size_t group, size_t tap, const strips& cut, size_t strip) const {
    const range rows = rows_meeting(tap), columns = columns_meeting(tap),
                all = cut.of_rows ? rows : range{0, shape_.images};
    const size_t first = std::max(all.begin, strip * cut.units), end = std::min(all.end, (strip + 1) * cut.units);
    if (first >= end || rows.begin == rows.end || columns.begin == columns.end) return {};
    const size_t image = cut.of_rows ? 0 : first, row = cut.of_rows ? first : rows.begin;
    const auto window = static_cast<size_t>(shape_.columns.window);
    const auto place = [](const window_axis& axis, size_t output, size_t element) {
      return static_cast<int64_t>(output) * axis.step - axis.before + static_cast<int64_t>(element) * axis.dilation;
    };
    const auto in = static_cast<size_t>(place(shape_.rows, row, tap / window) * shape_.columns.in +
                                        place(shape_.columns, columns.begin, tap % window)),
               out = row * static_cast<size_t>(shape_.columns.out) + columns.begin;
    return {inputs_.set(group, p.panel) + inputs_.pixel(image, in) * panel_width,
            slopes_.set(group, p.block) + slopes_.pixel(image, out) * slopes_.width, end - first};
  }

  void add(const piece& p, const factors& at, const strip_terms& listed, size_t units, float* sums) const {
    const size_t columns = length(p.outputs);
    const term* terms = listed.terms.data();
    for (const size_t all : listed.lengths) {
      if (all) kernels_.add({at.inputs, at.slopes, columns, terms, all / units * at.units, sums, sums});
      terms += all, sums += columns * panel_width;
    }
  }

  // Adds up the sums of all chains, or computes them as it goes, into `to`, which may hold the sum of other images.
  void join(const piece& p, const factors& at, const strip_terms* listed, const float* sums, bool is_more,
            float* const to) const {
    const gradient_order order = p.part->order;
    const size_t columns = length(p.outputs), n = columns * panel_width, chains = chains_of(order);
    const term* terms = listed ? listed->terms.data() : nullptr;
    float* next = to + (is_more ? n : 0);
    for (size_t chain = 0; chain < chains; ++chain) {
      const size_t count = at.units ? listed->lengths[chain] : 0,
                   joined = joined_with(order, chain) + (is_more && chain + 1 == chains);
      const bool goes_on = order == gradient_order::large && chain == corner;
      if (goes_on) next -= n;
      kernels_.add({at.inputs, at.slopes, columns, terms, count, goes_on ? next : sums, next, joined});
      terms += count, next += n, next -= joined * n;
      if (sums) sums += n;
    }
  }

  void write(const piece& p, size_t group, size_t first_tap, size_t taps, const float* totals, size_t distance) const {
    const size_t first = p.panel * panel_width, begin = std::max(first, p.part->inputs.begin),
                 end = std::min(first + panel_width, p.part->inputs.end), all = shape_.taps();
    for (size_t k = p.outputs.begin; k < p.outputs.end; ++k, totals += panel_width)
      transpose_2d(sizeof(float), end - begin, taps, totals + begin - first, distance,
                   result_ + ((group * shape_.outputs + k) * shape_.inputs + begin) * all + first_tap, all);
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  convolution_shape shape_;                            // without what no tap meets
  float* const result_;
  const std::vector<gradient_part> parts_;
  const bool is_point_;
  arranged_pixels inputs_, slopes_;                    // 32 input channels side by side; output channels taken together
  platform::call_floats memory_;                       // of both
  size_t taps_each_ = 0;                               // that are taken together, at the most
  std::vector<kind> kinds_;
  std::vector<piece> pieces_;
  std::vector<std::vector<range>> rounds_;             // pieces that a thread computes together
  std::map<chains, std::vector<strip_terms>> lists_;   // for each pass
};

}  // namespace

int gather_weight_gradient(const convolution_shape& shape, const float* images, const float* slopes, float* result) {
  if (shape.images == 0)
    return std::fill_n(result, shape.groups * shape.outputs * shape.inputs * shape.taps(), 0.0f), 0;
  try {
    weight_gradient(shape, images, slopes, result).run();
    return 0;
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

}  // namespace velt
