#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/gradient/gradient_ways.h"
#include "kernels/convolution/pixel_kernels.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t near_places = 16384;                  // that all weights meet before the next ones

// Sums come in blocks of eight for each output. Where rows are dealt out, each turn of eight has a block, and so have
// the last rows and the last columns. Otherwise there is one, and one for each of the last columns.
constexpr size_t turns = 8, last_rows = 8, last_columns = 9;

// Each column is read in all images before the next one. Many planes a multiple of 1024 bytes apart would drive each
// other out of the first cache: batches of 32 x 32 pixels took up to eight times as long.
bool do_collide(const convolution_shape& shape) {
  constexpr size_t most = 20;                          // planes of a group that it keeps a column of
  return !is_pointwise(shape) && shape.images * (shape.inputs + shape.outputs) > most &&
         (shape.in_plane() % 256 == 0 || shape.out_plane() % 256 == 0);
}

// A layer as it lies in memory.
class plane_layer {
 public:
  convolution_shape shape;
  const std::vector<gradient_part> parts;
  const bool is_large;
  const float *deltas, *images, *last_deltas = nullptr, *last_images = nullptr;
  float* const result;
  const size_t spare;                                  // floats behind a copied plane
  const size_t step, apart;                            // of columns; and floats between elements that were neighbours
  const plane_places next_plane, next_image;           // floats from one to the next
  plane_places next_row, first_last{}, next_last{};    // ... and the first of the last columns, and their planes

  plane_layer(const convolution_shape& given, const float* images_of, const float* deltas_of, float* to)
      : shape(given), parts(plan_gradient(given)), is_large(parts[0].order == gradient_order::large),
        deltas(deltas_of), images(images_of), result(to), spare(!is_large && do_collide(given) ? 16 : 0),
        step(static_cast<size_t>(given.columns.step)), apart(ceil_div(given.in_plane(), step) + spare),
        next_plane{given.out_plane() + spare, step * apart},
        next_image{given.groups * given.outputs * next_plane.deltas, given.groups * given.inputs * next_plane.image},
        next_row{static_cast<size_t>(given.columns.out),
                 static_cast<size_t>(given.rows.step * given.columns.in) / step} {
    if (step > 1 || spare) copy_planes();
    if (is_large) copy_last_columns();
    shape = with_long_rows(given, parts[0].order);
    if (shape.images != given.images) next_row = next_image;
  }

  size_t blocks() const { return is_large ? last_columns + 1 : 4; }
  size_t block_size() const { return round_up(shape.outputs, 2) * 8; }
  size_t place_parted(size_t place) const { return place % step * apart + place / step; }

 private:
  // Turns some columns of each plane into rows.
  void turn(const float* from, size_t planes, size_t plane, size_t row, size_t columns, size_t rows, float* to,
            size_t next) const {
    parallel_apply(planes, shape.threads, [&](size_t i, size_t) {
      transpose_2d(sizeof(float), columns, rows, from + i * plane, row, to + i * next, next / columns);
    });
  }

  // Every `step`th element of a plane becomes the neighbour of the one before, which windows meet side by side.
  void copy_planes() {
    const size_t size = shape.in_plane(), whole = size / step;
    copy_ = platform::allocate_floats(shape.images * (next_image.image + (spare ? next_image.deltas : 0)));
    turn(images, inputs_, size, step, step, whole, copy_.get(), next_plane.image);
    for (size_t i = 0; i < inputs_; ++i)
      for (size_t place = whole * step; place < size; ++place)
        copy_[i * next_plane.image + place_parted(place)] = images[i * size + place];
    images = copy_.get();
    if (!spare) return;
    float* const copied_deltas = copy_.get() + shape.images * next_image.image;
    turn(deltas, outputs_, shape.out_plane(), 1, 1, shape.out_plane(), copied_deltas, next_plane.deltas);
    deltas = copied_deltas;
  }

  // Columns behind those in eights have a sum for each turn of rows, which are neighbours in a copy.
  void copy_last_columns() {
    const auto out = static_cast<size_t>(shape.columns.out), in = static_cast<size_t>(shape.columns.in),
               out_rows = static_cast<size_t>(shape.rows.out), in_rows = static_cast<size_t>(shape.rows.in);
    const range last{behind_eights(shape.columns).begin, out}, under = inputs_under(shape.columns, last);
    if (length(last) == 0 || length(under) == 0) return;
    const plane_places count{length(last), length(under)};
    first_last = {last.begin, under.begin};
    next_last = {count.deltas * out_rows, count.image * in_rows};
    copy_ = platform::allocate_floats(outputs_ * next_last.deltas + inputs_ * next_last.image);
    float* const copied_images = copy_.get() + outputs_ * next_last.deltas;
    turn(deltas + first_last.deltas, outputs_, next_plane.deltas, out, count.deltas, out_rows, copy_.get(),
         next_last.deltas);
    turn(images + first_last.image, inputs_, next_plane.image, in, count.image, in_rows, copied_images,
         next_last.image);
    last_deltas = copy_.get(), last_images = copied_images;
  }

  const size_t inputs_ = shape.images * shape.groups * shape.inputs,             // planes
               outputs_ = shape.images * shape.groups * shape.outputs;
  platform::float_buffer copy_;
};

// The weights of some taps between the inputs of a group and outputs that have one order, and what they sum in one
// image, or in all.
class tap_sums {
 public:
  // Taps are numbered so that neighbours meet the same columns, then the same rows.
  tap_sums(const plane_layer& of, size_t group, const gradient_part& part, size_t image, range some, float* sums)
      : of_(of), part_(part), outputs_(length(part.outputs)), size_(of.block_size()) {
    const convolution_shape& shape = of.shape;
    const auto height = static_cast<size_t>(shape.rows.window), width = static_cast<size_t>(shape.columns.window);
    const size_t of_group = group * shape.outputs + part.outputs.begin,
                 output = image * shape.groups * shape.outputs + of_group;
    taps_.reserve(length(some));
    for (size_t i = some.begin; i < some.end; ++i) {
      const size_t input = i % shape.inputs, row = i / shape.inputs % height, column = i / shape.inputs / height,
                   plane = (image * shape.groups + group) * shape.inputs + input;
      tap t{outputs_meeting(shape.rows, row), outputs_meeting(shape.columns, column), {}, {},
            of.result + ((of_group * shape.inputs + input) * height + row) * width + column};
      if (length(t.rows) == 0 || length(t.columns) == 0) t.rows = t.columns = {};
      const size_t in_row = length(t.rows) ? input_at(shape.rows, t.rows.begin, row) : 0,
                   in_column = length(t.rows) ? input_at(shape.columns, t.columns.begin, column) : 0;
      float* const to = sums + i * of.blocks() * size_;
      t.first = {of.deltas + output * of.next_plane.deltas + t.rows.begin * of.next_row.deltas + t.columns.begin,
                 of.images + plane * of.next_plane.image +
                     of.place_parted(in_row * static_cast<size_t>(shape.columns.in) + in_column),
                 to};
      if (of.is_large && t.eights() < length(t.columns))
        t.last = {of.last_deltas + output * of.next_last.deltas + t.rows.begin +
                      (t.columns.begin + t.eights() - of.first_last.deltas) * static_cast<size_t>(shape.rows.out),
                  of.last_images + plane * of.next_last.image + in_row +
                      (in_column + t.eights() - of.first_last.image) * static_cast<size_t>(shape.rows.in),
                  to + last_columns * size_};
      taps_.push_back(t);
    }
  }

  // Every eighth row of the output. Rows and columns that are left over have to wait for `add_last`.
  void add_turn(size_t turn) const {
    clear(turn, 1);
    add_rows(turn, turns, turn, [](const tap& t) { return box{{0, t.rows_in_turn()}, {0, t.eights()}}; });
  }
  void add_last() const {
    clear(last_rows, 2);
    add_rows(0, 1, last_rows, [](const tap& t) { return box{{t.rows_in_turn(), length(t.rows)}, {0, t.eights()}}; });
    add_each({.outputs = outputs_,
              .next_output = of_.next_last.deltas,
              .in_turn = true,
              .next_image = {static_cast<size_t>(of_.shape.rows.out), static_cast<size_t>(of_.shape.rows.in)}},
             [](const tap& t) { return run{t.last, 1, t.rows_in_turn(), length(t.columns) - t.eights()}; });
  }

  // All pixels of all images.
  void add_all() const {
    clear(0, of_.blocks());
    const auto add = [&](size_t block, auto&& columns_of) {
      add_rows(0, 1, block, [&](const tap& t) { return box{{0, length(t.rows)}, columns_of(length(t.columns))}; });
    };
    for (size_t pass = 0; pass < passes_of(part_.order); ++pass)
      add(0, [&](size_t columns) { return part_.in_turn(columns, pass); });
    const size_t sums = part_.order == gradient_order::blocks ? 3 : 1;         // of columns that are left over
    for (size_t i = 0; i < sums; ++i)
      add(1 + i, [&](size_t columns) {
        const size_t first = part_.in_blocks(columns) + i;
        return range{first, sums > 1 ? std::min(first + 1, columns) : columns};
      });
  }

  // `is_more`: to the sum of the images before.
  void join(bool is_more) const {
    for (const tap& t : taps_)
      for (size_t output = 0; output < outputs_; ++output) {
        const float* const sums = t.first.sums + output * 8;
        float* const to = t.result + output * of_.shape.inputs * of_.shape.taps();
        const auto sum_of = [&](size_t column) {
          if (of_.is_large) return sums[last_rows * size_ + column];
          return column < 8 ? sums[column] : sums[(column - 7) * size_];
        };
        float in_turn[9];                              // made for eight columns at once
        if (of_.is_large) {
          for (size_t i = 0; i < 8; ++i)
            in_turn[i] = sum_in_pairs([&](size_t row) { return sums[(t.rows.begin + row) % turns * size_ + i]; });
          in_turn[8] = sum_in_pairs([&](size_t row) { return sums[last_columns * size_ + row]; });
        }
        const auto with_corner = [&](float sum) {
          for (size_t row = t.rows_in_turn(); row < length(t.rows); ++row)
            for (size_t column = t.eights(); column < length(t.columns); ++column) {
              const plane_pair at = pair_at(t, row, column, 0);
              sum += at.deltas[output * of_.next_plane.deltas] * *at.image;
            }
          return sum;
        };
        const auto sum_of_turns = [&](size_t column) { return in_turn[column]; };
        *to = join_sums(part_.order, sum_of, sum_of_turns, with_corner) + (is_more ? *to : 0.0f);
      }
  }

 private:
  struct tap {
    range rows, columns;                               // of the output, which it meets
    plane_pair first, last;                            // at the first of both; at the last columns, in their copy
    float* result;

    size_t rows_in_turn() const { return length(rows) / 8 * 8; }
    size_t eights() const { return length(columns) / 8 * 8; }
  };
  struct box { range rows, columns; };                 // from the first that a tap meets
  struct run {                                         // what a tap adds in a call
    plane_pair at;
    size_t rows, columns, images;
  };

  void clear(size_t block, size_t count) const {
    for (const tap& t : taps_) std::fill_n(t.first.sums + block * size_, count * size_, 0.0f);
  }

  plane_pair pair_at(const tap& t, size_t row, size_t column, size_t block) const {
    return {t.first.deltas + row * of_.next_row.deltas + column, t.first.image + row * of_.next_row.image + column,
            t.first.sums + block * size_};
  }

  // Adds every `step`th row of each tap's box to a block of its sums, as many places at a time as stay near.
  template <class F> void add_rows(size_t turn, size_t step, size_t block, F&& box_of) const {
    const auto height = static_cast<size_t>(of_.shape.rows.out), width = static_cast<size_t>(of_.shape.columns.out);
    const size_t images = of_.is_large ? 1 : of_.shape.images,
                 rows = round_up(std::max<size_t>(near_places / (width * images), 1), step),
                 columns = std::max<size_t>(near_places / images / 8, 1) * 8;
    const plane_sums how{.outputs = outputs_,
                         .next_output = of_.next_plane.deltas,
                         .in_turn = of_.is_large || block == 0,
                         .next_row = {step * of_.next_row.deltas, step * of_.next_row.image},
                         .next_image = of_.next_image};
    for_each_subrange({0, height}, rows, [&](range near_rows) {
      for_each_subrange({0, width}, columns, [&](range near_columns) {
        add_each(how, [&](const tap& t) {
          const box all = box_of(t);
          const pixel_line some_rows = every(step, turn, {std::max(near_rows.begin, t.rows.begin + all.rows.begin),
                                                          std::min(near_rows.end, t.rows.begin + all.rows.end)});
          const size_t column = std::max(near_columns.begin, all.columns.begin),
                       last = std::min(near_columns.end, all.columns.end);
          if (some_rows.count == 0 || column >= last) return run{};
          return run{pair_at(t, some_rows.first - t.rows.begin, column, block), some_rows.count, last - column, images};
        });
      });
    });
  }

  // Adds what f(tap) says, for as many taps at once as have the same shape.
  template <class F> void add_each(plane_sums how, F&& f) const {
    small_vector<plane_pair, 12> pairs;
    const auto add_pairs = [&] {
      how.pairs = pairs.data(), how.count = pairs.size();
      if (!pairs.empty()) kernels_.add_planes(how);
      pairs.clear();
    };
    for (const tap& t : taps_) {
      const run next = f(t);
      if (!next.rows || !next.columns || !next.images) continue;
      // Pairs with the same deltas are the fastest, if there are a few sums of them.
      if (next.rows != how.rows || next.columns != how.columns || next.images != how.images ||
          (pairs.size() * outputs_ >= 3 && next.at.deltas != pairs.back().deltas)) {
        add_pairs();
        how.rows = next.rows, how.columns = next.columns, how.images = next.images;
      }
      pairs.push_back(next.at);
    }
    add_pairs();
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const plane_layer& of_;
  const gradient_part& part_;
  const size_t outputs_, size_;                        // of a block
  std::vector<tap> taps_;
};

}  // namespace

bool reads_planes(const convolution_shape& shape) {
  const std::vector<gradient_part> parts = plan_gradient(shape);
  const bool is_large = parts[0].order == gradient_order::large;
  if (!is_large && !std::ranges::all_of(parts, walks_rows, &gradient_part::order)) return false;
  if (shape.rows.out > 1 && shape.rows.step % shape.columns.step != 0) return false;
  // Measured: each weight takes some time of its own. In the other ways all threads arrange the same pixels, which are
  // soon arranged where a single image is narrow, or where one thread has small planes with a kernel each, or short
  // rows of 16 channels. Without padding all weights meet as many pixels, and these come faster from planes.
  const size_t pairs = shape.groups * shape.inputs * shape.outputs, pixels = shape.images * shape.out_plane(),
               threads = thread_count_for(shape.threads);
  const bool is_narrow = shape.images == 1 && shape.columns.out <= 8,
             is_small = threads == 1 && shape.inputs * shape.outputs == 1 && shape.out_plane() <= 256,
             is_wide = threads == 1 && std::max(shape.inputs, shape.outputs) == 16 && shape.columns.out <= 28 &&
                       shape.columns.before > 0 && shape.columns.step == 1;
  const size_t most = is_narrow || is_small || is_wide ? 12 : 12 + 8 * threads;
  return shape.groups == 1 && (is_large || is_pointwise(shape)) ? pairs <= std::min(pixels / 40, 100 + 20 * threads)
                                                                : pairs <= std::min(3 + pixels / 128, most);
}

void gather_plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result) {
  constexpr size_t least_products = size_t{1} << 17;     // that are worth handing over
  constexpr size_t max_sums = size_t{1} << 20;          // that wait at once, if one image has no more
  const plane_layer layer(shape, images, deltas, result);
  const size_t pieces = shape.groups * layer.parts.size(), taps = shape.inputs * shape.taps(),
               each = taps * layer.blocks() * layer.block_size(),
               products = shape.groups * shape.outputs * taps * shape.images * shape.out_plane(),
               threads = std::min(thread_count_for(shape.threads), ceil_div(products, least_products)),
               images_apart = layer.is_large ? shape.images : 1,
               together = std::clamp<size_t>(max_sums / each / pieces, 1, images_apart),
               shares = threads > 1 ? turns : 1, cuts = std::min(taps, threads);
  const platform::float_buffer memory = platform::allocate_floats(pieces * together * each);
  const auto sums = [&](size_t piece, size_t image, range some) {
    return tap_sums(layer, piece / layer.parts.size(), layer.parts[piece % layer.parts.size()], image, some,
                    memory.get() + (piece * together + image % together) * each);
  };
  for_each_subrange({0, images_apart}, together, [&](range some) {
    if (layer.is_large)
      parallel_apply(pieces * length(some) * shares, threads, [&](size_t i, size_t) {
        const tap_sums all = sums(i / shares / length(some), some.begin + i / shares % length(some), {0, taps});
        for (size_t turn = i % shares; turn < turns; turn += shares) all.add_turn(turn);
      });
    parallel_apply(pieces * cuts, threads, [&](size_t i, size_t) {
      for (size_t image = some.begin; image < some.end; ++image) {
        const tap_sums last = sums(i / cuts, image, even_chunk(taps, i % cuts, cuts));
        if (layer.is_large) last.add_last();
        else last.add_all();
        last.join(image > 0);
      }
    });
  });
}

}  // namespace velt
