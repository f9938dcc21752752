// Input channels are in the lanes: 32 of them times the slopes of a few output channels, over the pixels of a chain.
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"
#include "ops/convolution/classic/pixel_chains.h"
#include "platform/parallel.h"

#include <limits>
#include <map>
#include <memory>
#include <new>

namespace velt {
namespace {

constexpr size_t most_columns = 12;                    // output channels at a time
constexpr size_t most_terms = size_t{1} << 22;         // that are listed at once, unless one tap has more

// The outputs whose window has this place inside the input.
range outputs_meeting(const window_axis& axis, size_t place) {
  const int64_t shift = static_cast<int64_t>(place) * axis.dilation - axis.before;
  const auto below = [&](int64_t element) {
    return static_cast<size_t>(std::clamp<int64_t>((element - shift + axis.step - 1) / axis.step, 0, axis.out));
  };
  return {below(0), std::max(below(0), below(axis.in))};
}

using chain_lists = std::vector<std::vector<term>>;

class weight_gradient {
 public:
  weight_gradient(const convolution_shape& shape, const float* images, const float* slopes, float* result)
      : shape_(shape), slopes_(slopes), result_(result), panels_(pieces_of(shape.inputs, panel_width)),
        parts_(plan_gradient(shape)), is_point_(is_pointwise(shape)),
        is_large_(parts_.front().order == gradient_order::large),
        panel_size_(shape.images * shape.in_plane() * panel_width),
        staged_(new float[shape.groups * panels_ * panel_size_]) {
    constexpr auto most = static_cast<size_t>(std::numeric_limits<int32_t>::max());
    if (panel_size_ > most || shape.images * image_slopes() > most) throw std::bad_alloc();
    for (size_t i = 0; i < parts_.size(); ++i) {
      const gradient_part& part = parts_[i];
      lists_.try_emplace({part.order, part.in_fours}, lists_.size());
      for (size_t k = part.outputs.begin; k < part.outputs.end; k += most_columns)
        for (size_t panel = part.inputs.begin / panel_width; panel * panel_width < part.inputs.end; ++panel)
          pieces_.push_back({&part, {k, std::min(part.outputs.end, k + most_columns)}, panel});
    }
    parallel_apply(shape.groups * panels_ * shape.images, shape.threads,
                   [&](size_t i, size_t) { stage(images, i / shape.images, i % shape.images); });
  }

  void run() {
    const size_t taps = shape_.taps(), terms = (is_large_ ? 1 : shape_.images) * shape_.out_plane() * lists_.size();
    const size_t together = std::clamp<size_t>(most_terms / std::max<size_t>(terms, 1), 1, taps);
    std::vector<chain_lists> listed(together * lists_.size());
    for (size_t first = 0; first < taps; first += together) {
      const size_t count = std::min(together, taps - first);
      parallel_apply(count * lists_.size(), shape_.threads,
                     [&](size_t i, size_t) { listed[i] = list_chains(first + i / lists_.size(), i % lists_.size()); });
      parallel_apply(count * shape_.groups * pieces_.size(), shape_.threads, [&](size_t i, size_t) {
        const piece& p = pieces_[i % pieces_.size()];
        const size_t group = i / pieces_.size() % shape_.groups, tap = i / pieces_.size() / shape_.groups;
        const size_t list = lists_.find({p.part->order, p.part->in_fours})->second;
        add_up(p, group, first + tap, listed[tap * lists_.size() + list]);
      });
    }
  }

 private:
  struct piece { const gradient_part* part; range outputs; size_t panel; };

  size_t image_slopes() const { return shape_.groups * shape_.outputs * shape_.out_plane(); }

  // [pixel][32] of an image's channels; lanes without a channel are 0.
  void stage(const float* images, size_t panel, size_t image) const {
    const size_t plane = shape_.in_plane(), group = panel / panels_, first = panel % panels_ * panel_width,
                 channels = std::min(panel_width, shape_.inputs - first);
    float* const to = staged_.get() + panel * panel_size_ + image * plane * panel_width;
    if (channels < panel_width) std::fill_n(to, plane * panel_width, 0.0f);
    transpose_2d(sizeof(float), plane, channels,
                 images + ((image * shape_.groups + group) * shape_.inputs + first) * plane, plane, to, panel_width);
  }

  // Where the factors of a tap's chains lie: in the staged input, and in the slopes of a channel.
  chain_lists list_chains(size_t tap, size_t list) const {
    const auto kind = std::ranges::find_if(lists_, [&](const auto& entry) { return entry.second == list; })->first;
    const auto width = static_cast<size_t>(shape_.columns.window);
    const size_t ky = tap / width, kx = tap % width;
    const met_pixels met{{0, is_large_ ? 1 : shape_.images}, outputs_meeting(shape_.rows, ky),
                         outputs_meeting(shape_.columns, kx)};
    const auto chains = is_point_ && !is_large_ ? share_out_points(kind.first, met, kind.second)
                                                : share_out(kind.first, met);
    chain_lists result(chains.size());
    for (size_t i = 0; i < chains.size(); ++i) {
      if (chains[i].empty()) continue;
      result[i].reserve(chains[i].size() + terms_read_ahead);
      for (const pixel& p : chains[i]) {
        const int64_t y = p.row * shape_.rows.step - shape_.rows.before +
                          static_cast<int64_t>(ky) * shape_.rows.dilation,
                      x = p.column * shape_.columns.step - shape_.columns.before +
                          static_cast<int64_t>(kx) * shape_.columns.dilation;
        const size_t element = p.image * shape_.in_plane() + static_cast<size_t>(y * shape_.columns.in + x);
        result[i].push_back({static_cast<int32_t>(element * panel_width),
                             static_cast<int32_t>(p.image * image_slopes() +
                                                  p.row * static_cast<size_t>(shape_.columns.out) + p.column)});
      }
      result[i].insert(result[i].end(), terms_read_ahead, result[i].back());
    }
    return result;
  }

  void add_up(const piece& p, size_t group, size_t tap, const chain_lists& chains) const {
    const size_t columns = p.outputs.end - p.outputs.begin, n = columns * panel_width;
    auto* const sums = static_cast<float*>(thread_memory((chains.size() + 1) * n * sizeof(float)));
    float* const total = sums + chains.size() * n;
    const float* wide = staged_.get() + (group * panels_ + p.panel) * panel_size_;
    const float* slopes = slopes_ + (group * shape_.outputs + p.outputs.begin) * shape_.out_plane();
    for (size_t image = 0; image < (is_large_ ? shape_.images : 1); ++image) {
      const float* one[most_columns];
      for (size_t k = 0; k < columns; ++k) one[k] = slopes + k * shape_.out_plane();
      for (size_t i = 0; i < chains.size(); ++i) {
        const bool is_corner = is_large_ && i == chains.size() - 1;
        if (is_corner) begin_corner(sums, n);
        if (!chains[i].empty())
          kernels_.add_terms({wide, one, columns, chains[i].data(), chains[i].size() - terms_read_ahead, sums + i * n,
                              is_corner});
        else if (!is_corner) std::fill_n(sums + i * n, n, 0.0f);
      }
      join_chains(p.part->order, sums, n);
      for (size_t i = 0; i < n; ++i) total[i] = image ? sums[i] + total[i] : sums[i];
      wide += shape_.in_plane() * panel_width;
      slopes += image_slopes();
    }
    write(p, group, tap, total);
  }

  void write(const piece& p, size_t group, size_t tap, const float* total) const {
    const size_t first = p.panel * panel_width, begin = std::max(first, p.part->inputs.begin),
                 end = std::min(first + panel_width, p.part->inputs.end), taps = shape_.taps();
    for (size_t k = p.outputs.begin; k < p.outputs.end; ++k, total += panel_width) {
      float* const to = result_ + (group * shape_.outputs + k) * shape_.inputs * taps + tap;
      for (size_t c = begin; c < end; ++c) to[c * taps] = total[c - first];
    }
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const convolution_shape& shape_;
  const float* const slopes_;
  float* const result_;
  const size_t panels_;                                // of 32 input channels, for each group
  const std::vector<gradient_part> parts_;
  const bool is_point_, is_large_;
  const size_t panel_size_;
  const std::unique_ptr<float[]> staged_;              // [group][panel][image][row][column][32]
  std::map<std::pair<gradient_order, bool>, size_t> lists_;        // the orders that occur, numbered
  std::vector<piece> pieces_;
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
