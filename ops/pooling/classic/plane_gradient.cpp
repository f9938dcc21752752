#include "ops/pooling/classic/plane_gradient.h"

#include "kernels/conversion/conversion.h"
#include "kernels/pooling/pooling.h"
#include "kernels/pooling/sum_gradient.h"

#include <optional>
#include <vector>

namespace velt {

// Calls f(number, place, count) for the elements of some planes, as many at a time as lie side by side.
template <class F> static void each_run(const VELTNDArrayDescriptor& image, size_t planes, F&& f) {
  const size_t width = image.size[0], plane = width * image.size[1], all = planes * plane;
  const bool are_elements = image.stride[0] == 1, are_rows = are_elements && image.stride[1] == width;
  const size_t together = are_rows && image.stride[2] == plane ? all : are_rows ? plane : are_elements ? width : 1;
  for (size_t i = 0; i < all; i += together)
    f(i, i / plane * image.stride[2] + i % plane / width * image.stride[1] + i % width * image.stride[0], together);
}

void image_batch::read(size_t item, size_t channel, float* to, size_t planes) const {
  const element_conversion conversion(type, VELTDataTypeFloat32);
  each_run(shape, planes, [&, from = plane(item, channel)](size_t i, size_t place, size_t count) {
    conversion.run(count, element_ptr(from, type, place), to + i);
  });
}
void image_batch::write(size_t item, size_t channel, const float* from) const {
  each_run(shape, 1, [&, to = plane(item, channel)](size_t i, size_t place, size_t count) {
    convert_elements(count, VELTDataTypeFloat32, from + i, type, element_ptr(to, type, place));
  });
}

namespace {

// A plane on its way. The gradient of its results lies line by line, with a block of room behind it; its elements sum
// what their windows give them.
struct gradient_plane {
  size_t item, channel;
  const float* results;
  float* sums;
};

// Some planes in turn. Sums are floats: the elements of `in_delta`, or a plane that is rounded to them.
class gradient_planes {
 public:
  gradient_planes(const pool_gradient& gradient, range planes, float* memory)
      : g(gradient), line(is_in_place() ? g.in_delta.shape.stride[1] : g.in_delta.shape.size[0]), planes_(planes),
        own_(is_in_place() || memory ? 0 : g.in_delta.shape.size[0] * g.in_delta.shape.size[1]),
        memory_(memory ? memory : own_.data()) {}

  // Calls prepare(item, channel, count, results) for some neighbouring planes, if it is no null, and then give(plane)
  // for each of them. Unless that sets all sums, they begin with 0, or with what `in_delta` holds.
  template <class Prepare, class Give> void each(bool sets_all, Prepare prepare, Give&& give) const {
    constexpr bool prepares = !std::is_null_pointer_v<Prepare>;
    const VELTNDArrayDescriptor &in = g.in_delta.shape, &out = g.out_delta.shape;
    const size_t windows = out.size[0] * out.size[1], together = std::max<size_t>(1, 1024 / windows);
    const bool may_lie = !prepares && g.out_delta.type == VELTDataTypeFloat32 && out.stride[0] == 1 &&
                         out.stride[1] == out.size[0] && g.out_delta.data != g.in_delta.data;
    std::vector<float> results(windows * together + pool_block);
    for (size_t i = planes_.begin, count = 0; i < planes_.end; i += count) {
      const size_t item = i / in.size[2], first = i % in.size[2];
      count = std::min({together, planes_.end - i, in.size[2] - first});
      // Results are read where they lie, if something follows them.
      const bool lie = may_lie && (in.size[2] - first - count) * out.stride[2] >= pool_block;
      if (!lie) g.out_delta.read(item, first, results.data(), count);
      if constexpr (prepares) prepare(item, first, count, results.data());
      for (size_t channel = first; channel < first + count; ++channel) {
        float* const sums = is_in_place() ? reinterpret_cast<float*>(g.in_delta.plane(item, channel)) : memory_;
        if (!sets_all && !g.adds)
          for (size_t y = 0; y < in.size[1]; ++y) std::fill_n(sums + y * line, in.size[0], 0.0f);
        if (g.adds && !is_in_place()) g.in_delta.read(item, channel, sums);
        give(gradient_plane{item, channel,
                            lie ? reinterpret_cast<const float*>(g.out_delta.plane(item, channel))
                                : &results[(channel - first) * windows],
                            sums});
        if (!is_in_place()) g.in_delta.write(item, channel, sums);
      }
    }
  }
  template <class Give> void each(Give&& give) const { each(false, nullptr, give); }
  void add(float& sum, float more) const {
    sum += more;
    if (g.rounds) sum = to_float(to_bf16(sum));
  }

  const pool_gradient& g;
  const size_t line;                     // from one row of sums to the next

 private:
  bool is_in_place() const { return g.in_delta.type == VELTDataTypeFloat32 && g.in_delta.shape.stride[0] == 1; }

  const range planes_;
  std::vector<float> own_;
  float* const memory_;
};

// The first of a window's largest elements takes all; one that is no number never does.
void give_to_maxima(const gradient_planes& planes) {
  const pooling_filter& f = planes.g.filter;
  const image_batch& in = planes.g.in;
  const auto row = ptrdiff_t(in.shape.stride[1]), column = ptrdiff_t(in.shape.stride[0]);
  const auto n = static_cast<size_t>(f.columns.out);
  std::vector<float> most(n);
  std::vector<int64_t> places(n);
  planes.each([&](const gradient_plane& p) {
    const std::byte* const x = in.plane(p.item, p.channel);
    const float* results = p.results;
    for (int64_t y = 0; y < f.rows.out; ++y, results += n) {
      find_largest_taps(in.type, {x, row, column, f.rows, f.columns, y, most.data(), places.data(),
                                  ptrdiff_t(planes.line), 1});
      for (size_t i = 0; i < n; ++i)
        if (places[i] >= 0) planes.add(p.sums[places[i]], results[i]);
    }
  });
}

// Maxima have their places in the input, and give there; elements that are put back have theirs in the output, and take
// from there.
void follow_places(const gradient_planes& planes, bool gives) {
  const VELTNDArrayDescriptor &in = planes.g.filter.layer.i_desc, &out = planes.g.filter.layer.o_desc;
  const size_t width = out.size[0];
  planes.each([&](const gradient_plane& p) {
    planes.g.places.each(p.item, p.channel, gives ? out : in, gives ? in : out, gives ? planes.line : width,
                         [&](size_t y, size_t x, size_t place) {
                           if (gives) planes.add(p.sums[place], p.results[y * width + x]);
                           else planes.add(p.sums[y * planes.line + x], p.results[place]);
                         });
  });
}

// The part that each element has in an average, if it is the same for all windows.
std::optional<float> share_of_elements(const pooling_filter& f) {
  const auto ends_inside = [](const window_axis& axis, uint64_t padded) {
    return (axis.out - 1) * axis.step + axis.window <= static_cast<int64_t>(padded);
  };
  if (!f.function->counts_padding() || (f.is_wide() && f.has_padding()) || !ends_inside(f.columns, f.padded_width) ||
      !ends_inside(f.rows, f.padded_height))
    return std::nullopt;
  return 1.0f / static_cast<float>(f.columns.window * f.rows.window);
}

// Each element has an equal part in an average.
void give_averages(const gradient_planes& planes) {
  const pool_gradient& g = planes.g;
  // -0 leaves all as it is: elements of a column meet no other windows than their own.
  const sum_gradient gradient(g.filter.rows, g.filter.columns, g.filter.is_turned ? -0.0f : 0.0f);
  const std::optional<float> share = share_of_elements(g.filter);
  const auto give = [&](const gradient_plane& p) {
    gradient.give(p.results, share.value_or(1), p.sums, ptrdiff_t(planes.line), g.adds, g.rounds);
  };
  const auto divide = [&](size_t, size_t, size_t count, float* results) {
    const int64_t rows = g.filter.rows.out;
    for (int64_t i = 0; i < int64_t(count) * rows; ++i, results += g.filter.columns.out)
      g.filter.average_row(results, i % rows);
  };
  if (share) planes.each(!g.adds, nullptr, give);
  else planes.each(!g.adds, divide, give);
}

// An element's part in a norm is the element divided by the norm, and nothing where that is 0.
void give_norms(const gradient_planes& planes) {
  const pool_gradient& g = planes.g;
  const window_axis &rows = g.filter.rows, &columns = g.filter.columns;
  const auto width = static_cast<size_t>(columns.in), height = static_cast<size_t>(rows.in),
             windows = static_cast<size_t>(columns.out * rows.out);
  const pooling norm{.function = pool_function::l2, .order = pool_order::columns, .rows = rows, .columns = columns};
  const pool_planes pool(norm, g.in.type, VELTDataTypeFloat32, strides_of(g.in.shape),
                         {0, ptrdiff_t(columns.out), 1, ptrdiff_t(windows)}, g.filter.first_way());
  const sum_gradient gradient(rows, columns);
  std::vector<float> norms, factors(width * height), elements(width * height);
  // What no window sees gets nothing, whatever it holds.
  gradient.give(std::vector<float>(windows + pool_block, 1.0f).data(), 1, factors.data(), columns.in, false, false);
  std::vector<size_t> unseen;
  for (size_t i = 0; i < factors.size(); ++i)
    if (factors[i] == 0) unseen.push_back(i);
  const auto divide = [&](size_t item, size_t channel, size_t count, float* results) {
    norms.resize(count * windows);
    pool.run(g.in.plane(item, channel), norms.data(), count);
    for (size_t i = 0; i < norms.size(); ++i) {
      const float share = results[i] / norms[i];
      results[i] = norms[i] == 0 ? 0 : share;
    }
  };
  planes.each(false, divide, [&](const gradient_plane& p) {
    gradient.give(p.results, 1, factors.data(), columns.in, false, false);
    g.in.read(p.item, p.channel, elements.data());
    for (const size_t i : unseen) elements[i] = 0;
    for (size_t y = 0; y < height; ++y) {
      float* const sums = p.sums + y * planes.line;
      const float *const factor = &factors[y * width], *const element = &elements[y * width];
      for (size_t x = 0; x < width; ++x) planes.add(sums[x], factor[x] * element[x]);
    }
  });
}

}  // namespace

void run(const pool_gradient& g, range some, float* memory) {
  const gradient_planes planes(g, some, memory);
  switch (g.filter.function->slope) {
    case pool_slope::none: return;                       // refused before
    case pool_slope::share: return give_averages(planes);
    case pool_slope::largest: return g.places.data ? follow_places(planes, true) : give_to_maxima(planes);
    case pool_slope::follows: return follow_places(planes, false);
    case pool_slope::over_norm: return give_norms(planes);
  }
}

}  // namespace velt
