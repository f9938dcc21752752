// Input channels are in the lanes: 32 of them times the slopes of a few output channels, over the pixels of a chain.
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"
#include "ops/convolution/classic/pixel_chains.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <array>
#include <limits>
#include <map>
#include <new>
#include <span>

namespace velt {
namespace {

constexpr size_t most_columns = 12;                    // output channels at a time
constexpr size_t hot_input = size_t{1} << 15;          // floats that all chains read before the next ones
constexpr size_t most_taps = 9;                        // that share it
constexpr size_t places_together = 32;                 // of all images, arranged while their pages are at hand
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
      : shape_(shape), given_slopes_(slopes), result_(result), panels_(pieces_of(shape.inputs, panel_width)),
        parts_(plan_gradient(shape)), is_point_(is_pointwise(shape)),
        is_large_(parts_.front().order == gradient_order::large),
        images_inside_(shape.images > 1 && parts_.front().order == gradient_order::blocks),
        panel_size_(shape.images * shape.in_plane() * panel_width) {
    constexpr auto most = static_cast<size_t>(std::numeric_limits<int32_t>::max());
    if (panel_size_ > most || shape.images * shape.out_plane() * most_columns > most) throw std::bad_alloc();
    for (size_t i = 0; i < parts_.size(); ++i) {
      const gradient_part& part = parts_[i];
      lists_.try_emplace({part.order, part.in_fours}, lists_.size());
      const size_t outputs = part.outputs.end - part.outputs.begin,
                   each = pieces_of(outputs, pieces_of(outputs, most_columns));
      for (size_t k = part.outputs.begin; k < part.outputs.end; k += each) {
        const range block{k, std::min(part.outputs.end, k + each)};
        const size_t index = blocks_.try_emplace(block.begin, blocks_.size(), block.end).first->second.first;
        for (size_t panel = part.inputs.begin / panel_width; panel * panel_width < part.inputs.end; ++panel)
          pieces_.push_back({&part, block, index, panel});
      }
    }
    const size_t staged = shape.groups * panels_ * panel_size_;
    memory_ = platform::allocate_floats(staged + shape.groups * blocks_.size() * block_size());
    staged_ = memory_.get(), slopes_ = staged_ + staged;
    arrange(shape.groups * panels_, shape.in_plane(),
            [&](size_t panel, size_t image, range places) { stage(images, panel, image, places); });
    arrange_slopes();
  }

  void run() {
    const size_t taps = shape_.taps(), terms = (is_large_ ? 1 : shape_.images) * shape_.out_plane() * lists_.size();
    const size_t together = std::clamp<size_t>(most_terms / std::max<size_t>(terms, 1), 1, taps);
    std::vector<chain_lists> listed(together * lists_.size());
    for (size_t first = 0; first < taps; first += together) {
      const size_t count = std::min(together, taps - first);
      parallel_apply(count * lists_.size(), shape_.threads,
                     [&](size_t i, size_t) { listed[i] = list_chains(first + i / lists_.size(), i % lists_.size()); });
      // Taps that read the same input share it while it is near, where it would not stay there anyway.
      const size_t each = is_large_ || panel_size_ <= 4 * hot_input ? 1 : std::min(count, most_taps);
      parallel_apply(pieces_of(count, each) * shape_.groups * pieces_.size(), shape_.threads, [&](size_t i, size_t) {
        const piece& p = pieces_[i % pieces_.size()];
        const size_t group = i / pieces_.size() % shape_.groups, tap = i / pieces_.size() / shape_.groups * each;
        const size_t list = lists_.find({p.part->order, p.part->in_fours})->second;
        std::array<const chain_lists*, most_taps> chains;
        const size_t n = std::min(each, count - tap);
        for (size_t t = 0; t < n; ++t) chains[t] = &listed[(tap + t) * lists_.size() + list];
        add_up(p, group, first + tap, std::span(chains.data(), n));
      });
    }
  }

 private:
  struct piece { const gradient_part* part; range outputs; size_t block, panel; };

  size_t block_size() const { return shape_.images * shape_.out_plane() * most_columns; }

  // Pixels lie as most chains walk them: image by image, or place by place with those of all images side by side.
  struct pixel_places { size_t first, step; };           // of a row: its first pixel, and from one to the next
  pixel_places row_at(size_t image, size_t row, size_t height, size_t width) const {
    return images_inside_ ? pixel_places{row * width * shape_.images + image, shape_.images}
                  : pixel_places{(image * height + row) * width, 1};
  }

  // Calls put(i, image, places) for `count` sets of planes, until each image has all its places.
  template <class Put>
  void arrange(size_t count, size_t plane, const Put& put) const {
    const size_t parts = images_inside_ ? pieces_of(plane, places_together) : shape_.images;
    parallel_apply(count * parts, shape_.threads, [&](size_t i, size_t) {
      const size_t part = i % parts, first = part * places_together;
      if (!images_inside_) return put(i / parts, part, range{0, plane});
      for (size_t image = 0; image < shape_.images; ++image)
        put(i / parts, image, range{first, std::min(plane, first + places_together)});
    });
  }

  // [pixel][32] of some input channels.
  void stage(const float* images, size_t panel, size_t image, range places) const {
    const size_t plane = shape_.in_plane(), group = panel / panels_, first = panel % panels_ * panel_width;
    put_image<panel_width>(images + ((image * shape_.groups + group) * shape_.inputs + first) * plane, plane,
                           std::min(panel_width, shape_.inputs - first), image, places,
                           staged_ + panel * panel_size_);
  }

  // Neighbouring channels side by side in `Width` lanes; those without a channel are 0.
  template <size_t Width>
  void put_image(const float* planes, size_t plane, size_t channels, size_t image, range places, float* to) const {
    const size_t step = (images_inside_ ? shape_.images : 1) * Width, count = places.end - places.begin;
    to += image * (images_inside_ ? 1 : plane) * Width + places.begin * step;
    transpose_2d(sizeof(float), count, channels, planes + places.begin, plane, to, step);
    if (channels < Width)
      for (size_t i = 0; i < count; ++i) std::fill_n(to + i * step + channels, Width - channels, 0.0f);
  }

  // [pixel][12] of the output channels that are taken together.
  void arrange_slopes() {
    const size_t channels = shape_.groups * shape_.outputs, plane = shape_.out_plane();
    std::vector<std::pair<size_t, range>> blocks;
    for (const auto& [first, block] : blocks_) blocks.push_back({block.first, {first, block.second}});
    arrange(shape_.groups * blocks.size(), plane, [&](size_t block, size_t image, range places) {
      const size_t group = block / blocks.size();
      const auto& [index, outputs] = blocks[block % blocks.size()];
      put_image<most_columns>(given_slopes_ + (image * channels + group * shape_.outputs + outputs.begin) * plane,
                              plane, outputs.end - outputs.begin, image, places,
                              slopes_ + (group * blocks.size() + index) * block_size());
    });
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
    const auto height_in = static_cast<size_t>(shape_.rows.in), width_in = static_cast<size_t>(shape_.columns.in),
               height_out = static_cast<size_t>(shape_.rows.out), width_out = static_cast<size_t>(shape_.columns.out);
    chain_lists result(chains.size());
    for (size_t i = 0; i < chains.size(); ++i) {
      if (chains[i].empty()) continue;
      result[i].reserve(chains[i].size() + terms_read_ahead);
      for (const pixel& p : chains[i]) {
        const int64_t y = p.row * shape_.rows.step - shape_.rows.before +
                          static_cast<int64_t>(ky) * shape_.rows.dilation,
                      x = p.column * shape_.columns.step - shape_.columns.before +
                          static_cast<int64_t>(kx) * shape_.columns.dilation;
        const auto in = row_at(p.image, static_cast<size_t>(y), height_in, width_in),
                   out = row_at(p.image, p.row, height_out, width_out);
        const size_t from = in.first + static_cast<size_t>(x) * in.step, to = out.first + p.column * out.step;
        result[i].push_back({static_cast<int32_t>(from * panel_width), static_cast<int32_t>(to * most_columns)});
      }
      result[i].insert(result[i].end(), terms_read_ahead, result[i].back());
    }
    return result;
  }

  void add_up(const piece& p, size_t group, size_t first_tap, std::span<const chain_lists* const> taps) const {
    const size_t columns = p.outputs.end - p.outputs.begin, n = columns * panel_width, each = taps[0]->size() * n;
    auto* const sums = static_cast<float*>(thread_memory((taps.size() * each + n) * sizeof(float)));
    const float* const wide = staged_ + (group * panels_ + p.panel) * panel_size_;
    const float* const slopes = slopes_ + (group * blocks_.size() + p.block) * block_size();
    if (is_large_) return add_images(p, group, first_tap, *taps[0], wide, slopes, sums);
    add_by_parts(taps, wide, slopes, columns, sums);
    for (size_t t = 0; t < taps.size(); ++t) {
      join_chains(p.part->order, sums + t * each, n);
      write(p, group, first_tap + t, sums + t * each);
    }
  }

  // Chains walk the input side by side: a part of each in turn.
  void add_by_parts(std::span<const chain_lists* const> taps, const float* wide, const float* slopes, size_t columns,
                    float* sums) const {
    const size_t longest = length_of(*std::ranges::max_element(*taps[0], {}, length_of)),
                 parts = std::clamp<size_t>(panel_size_ / hot_input, 1, std::max<size_t>(1, longest / 64));
    for (size_t part = 0; part < parts; ++part) {
      float* to = sums;
      for (const chain_lists* const chains : taps)
        for (const std::vector<term>& chain : *chains) {
          const size_t length = length_of(chain);
          add(chain, {length * part / parts, length * (part + 1) / parts}, wide, slopes, columns, to, part > 0);
          to += columns * panel_width;
        }
    }
  }

  // Each image's sum is complete before the next one begins.
  void add_images(const piece& p, size_t group, size_t tap, const chain_lists& chains, const float* wide,
                  const float* slopes, float* sums) const {
    const size_t columns = p.outputs.end - p.outputs.begin, n = columns * panel_width, corner = chains.size() - 1;
    float* const total = sums + chains.size() * n;
    for (size_t image = 0; image < shape_.images; ++image) {
      for (size_t i = 0; i < corner; ++i)
        add(chains[i], {0, length_of(chains[i])}, wide, slopes, columns, sums + i * n, false);
      begin_corner(sums, n);
      add(chains[corner], {0, length_of(chains[corner])}, wide, slopes, columns, sums + corner * n, true);
      join_chains(p.part->order, sums, n);
      for (size_t i = 0; i < n; ++i) total[i] = image ? sums[i] + total[i] : sums[i];
      wide += shape_.in_plane() * panel_width;
      slopes += shape_.out_plane() * most_columns;
    }
    write(p, group, tap, total);
  }

  void add(const std::vector<term>& chain, range terms, const float* wide, const float* slopes, size_t columns,
           float* sums, bool keep) const {
    std::array<const float*, most_columns> one;
    for (size_t k = 0; k < columns; ++k) one[k] = slopes + k;
    if (terms.begin < terms.end)
      kernels_.add_terms({wide, one.data(), columns, chain.data() + terms.begin, terms.end - terms.begin, sums, keep});
    else if (!keep) std::fill_n(sums, columns * panel_width, 0.0f);
  }
  static size_t length_of(const std::vector<term>& chain) {
    return chain.empty() ? 0 : chain.size() - terms_read_ahead;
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
  const float* const given_slopes_;
  float* const result_;
  const size_t panels_;                                // of 32 input channels, for each group
  const std::vector<gradient_part> parts_;
  const bool is_point_, is_large_;
  const bool images_inside_;
  const size_t panel_size_;
  platform::call_floats memory_;                       // of both:
  float* staged_ = nullptr;                            // [group][panel][pixel][32]
  float* slopes_ = nullptr;                            // [group][block][pixel][12]
  std::map<std::pair<gradient_order, bool>, size_t> lists_;        // the orders that occur, numbered
  std::map<size_t, std::pair<size_t, size_t>> blocks_; // output channels taken together: number and end, by the first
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
