// Images and tables on their way from one order to another.
#include "bench/uses/uses.h"

#include <algorithm>

namespace velt::bench {
namespace {

// Planes with a border of zeros, `edge` wide.
loop bordered(size_t planes, size_t height, size_t width, size_t edge) {
  return [=](float* y, inputs x) {
    const size_t row = width + 2 * edge, rows = height + 2 * edge;
    for (size_t p = 0; p < planes; ++p)
      for (size_t i = 0; i < rows; ++i) {
        float* const to = y + (p * rows + i) * row;
        const float* const from = x[0] + (p * height + i - edge) * width;
        const bool inside = i >= edge && i < height + edge;
        for (size_t k = 0; k < edge; ++k) to[k] = to[row - 1 - k] = 0;
        for (size_t k = 0; k < width; ++k) to[edge + k] = inside ? from[k] : 0;
      }
  };
}

// One colour of an image becomes a plane.
use colour(size_t height, size_t width) {
  return layer("one colour of an image, " + std::to_string(height) + " x " + std::to_string(width), [=]() -> calls {
    const size_t n = height * width;
    float *const x = numbers(3 * n), *const y = numbers(n);
    const auto make = [=](size_t threads) -> work {
      VELTNDArrayDescriptor from = tensor(VELTDataLayout2DLastMajor, {width, height}, x);
      from.stride[0] = 3, from.stride[1] = 3 * width;
      return [=, to = tensor(from.layout, {width, height}, y),
              parameters = filter_parameters{0, threads, nullptr, nullptr}] {
        VELTCopy(&to, &from, &parameters);
      };
    };
    const auto plain = [=] {
      for (size_t i = 0; i < n; ++i) y[i] = x[3 * i];
    };
    return {make, plain, 2 * n * sizeof(float)};
  });
}

// The bytes of a camera as the planes that networks take: (x * scale + shift[c]) * gain[c].
constexpr size_t camera_pixels = 640 * 640;
use camera(std::string name, const std::string& operations, bool is_normalized) {
  return graph(std::move(name), "x: uint8[1, 640, 640, 3]", operations, [=](float* y, inputs x) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(x[0]);
    const float shift[] = {-0.485f, -0.456f, -0.406f}, gain[] = {4.36f, 4.46f, 4.44f};
    for (size_t c = 0; c < 3; ++c)
      for (size_t i = 0; i < camera_pixels; ++i) {
        const float value = bytes[i * 3 + c];
        y[c * camera_pixels + i] = is_normalized ? (value * 0.00392f + shift[c]) * gain[c] : value;
      }
  });
}

// An image with all its dimensions in the opposite order.
template <class T, size_t width, size_t height, size_t depth> use turned(std::string name, VELTDataType type) {
  return layer(std::move(name), [=]() -> calls {
    const size_t n = width * height * depth;
    T *const x = reinterpret_cast<T*>(numbers(n)), *const y = reinterpret_cast<T*>(numbers(n));
    const auto make = [=](size_t threads) -> work {
      return [=, from = tensor(VELTDataLayout3DLastMajor, {width, height, depth}, x, type),
              to = tensor(VELTDataLayout3DLastMajor, {depth, height, width}, y, type),
              parameters = filter_parameters{0, threads, nullptr, nullptr}] {
        VELTTranspose(&to, &from, 0, 2, &parameters);
      };
    };
    const auto plain = [=] {
      const T* const from = x;
      T* to = y;
      for (size_t k = 0; k < width; ++k)
        for (size_t i = 0; i < height; ++i)
          for (size_t c = 0; c < depth; ++c) *to++ = from[(c * height + i) * width + k];
    };
    return {make, plain, 2 * n * sizeof(T)};
  });
}

// Copies that sum keep the order of the elements, so the plain loop has to as well.
[[gnu::noinline, gnu::optimize("no-associative-math")]] float sum_in_order(const float* x, size_t n) {
  float sum = 0;
  for (size_t i = 0; i < n; ++i) sum += x[i];
  return sum;
}

use total(size_t columns) {
  return layer("total of 1048576 numbers in columns: " + std::to_string(columns), [=]() -> calls {
    constexpr size_t n = 1 << 20;
    float *const x = numbers(n), *const sum = numbers(1);
    const auto make = [=](size_t threads) -> work {
      return [=, from = tensor(VELTDataLayout2DLastMajor, {columns, n / columns}, x),
              to = tensor(VELTDataLayout2DLastMajor, {1, 1}, sum),
              parameters = filter_parameters{0, threads, nullptr, nullptr}] { VELTCopy(&to, &from, &parameters); };
    };
    return {make, [=] { *sum = sum_in_order(x, n); }, n * sizeof(float)};
  });
}

// Columns of a table in any order.
template <size_t count> use columns() {
  std::string list;
  std::vector<uint32_t> places(count);
  for (size_t i = 0; i < count; ++i) {
    places[i] = i * 389 % 1024;
    list += (i ? ", " : "") + std::to_string(places[i]);
  }
  return graph(std::to_string(count) + " columns of a table, 1024 x 1024", "x: fp32[1024, 1024]",
               "gather(x: x, indices: [" + list + "], axis: 1)",
               rows<1024, count>([places](inputs x, size_t i, size_t k) { return x[0][i * 1024 + places[k]]; }));
}

}  // namespace

static const uses movements{
    graph("pixels to planes, 1080 x 1920 x 3", "x: fp32[1080, 1920, 3]", "transpose(x: x, perm: [2, 0, 1])",
          [](float* y, inputs x) {
            constexpr size_t pixels = 1080 * 1920;
            for (size_t i = 0; i < pixels; ++i)
              for (size_t c = 0; c < 3; ++c) y[c * pixels + i] = x[0][i * 3 + c];
          }),
    camera("bytes of a camera to planes, 640 x 640",
           "f: fp32[1, 640, 640, 3] = cast(x: x)\n  y = transpose(x: f, perm: [0, 3, 1, 2])", false),
    camera("bytes of a camera to planes, normalized, 640 x 640",
           "f: fp32[1, 640, 640, 3] = cast(x: x)\n  p = transpose(x: f, perm: [0, 3, 1, 2])\n  "
           "s = mul(x: p, y: 0.00392)\n  d = add(x: s, y: fp32[1, 3, 1, 1]{-0.485, -0.456, -0.406})\n  "
           "y = mul(x: d, y: fp32[1, 3, 1, 1]{4.36, 4.46, 4.44})", true),
    graph("planes to pixels, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]", "transpose(x: x, perm: [1, 2, 0])",
          [](float* y, inputs x) {
            constexpr size_t pixels = 1080 * 1920;
            for (size_t i = 0; i < pixels; ++i)
              for (size_t c = 0; c < 3; ++c) y[i * 3 + c] = x[0][c * pixels + i];
          }),
    graph("planes of 7 x 7 to pixels, 64 x 512", "x: fp32[64, 512, 7, 7]", "transpose(x: x, perm: [0, 2, 3, 1])",
          [](float* y, inputs x) {
            for (size_t b = 0; b < 64; ++b)
              for (size_t i = 0; i < 49; ++i)
                for (size_t c = 0; c < 512; ++c) y[(b * 49 + i) * 512 + c] = x[0][(b * 512 + c) * 49 + i];
          }),
    graph("an image flipped, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]", "reverse(x: x, axes: [2])",
          rows<3 * 1080, 1920>([](inputs x, size_t i, size_t k) { return x[0][i * 1920 + 1919 - k]; })),
    graph("colours in another order, 540 x 960 x 3", "x: fp32[540, 960, 3]",
          "gather(x: x, indices: [2, 1, 0], axis: 2)",
          rows<540 * 960, 3>([](inputs x, size_t i, size_t k) { return x[0][i * 3 + 2 - k]; })),
    graph("pixels without their last colour, 540 x 960 x 4", "x: fp32[540, 960, 4]",
          "slice_by_index(x: x, begin: [0, 0, 0], end: [540, 960, 3])",
          rows<540 * 960, 3>([](inputs x, size_t i, size_t k) { return x[0][i * 4 + k]; })),
    graph("a border of zeros, 64 x 56 x 56", "x: fp32[1, 64, 56, 56]",
          "pad(x: x, pad: [1, 1, 1, 1], mode: \"constant\", constant_val: 0.0)", bordered(64, 56, 56, 1)),
    graph("the middle of an image, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]",
          "slice_by_index(x: x, begin: [0, 28, 448], end: [3, 1052, 1472])",
          rows<3 * 1024, 1024>(
               [](inputs x, size_t i, size_t k) { return x[0][(i / 1024 * 1080 + i % 1024 + 28) * 1920 + 448 + k]; })),
    colour(1080, 1920),
    colour(1920, 1080),
    colour(1024, 512),
    turned<float, 512, 512, 3>("an image with reversed dimensions, 512 x 512 x 3", VELTDataTypeFloat32),
    turned<_Float16, 512, 512, 4>("an fp16 image with reversed dimensions, 512 x 512 x 4", VELTDataTypeFloat16),
    turned<int8_t, 1024, 1024, 4>("an image of bytes, dimensions reversed, 1024 x 1024 x 4", VELTDataTypeInt8),
    total(2),
    total(8),
    columns<1024>(),
    columns<4096>(),
    graph("short sequences turned round, 100000 x 16", "x: fp32[100000, 16]",
          "reverse_sequence(x: x, lengths: int32[100000]{9}, seq_axis: 1, batch_axis: 0)",
          rows<100000, 16>([lengths = std::vector<size_t>(100000, 9)](inputs x, size_t i, size_t k) {
            return x[0][i * 16 + (k < lengths[i] ? lengths[i] - 1 - k : k)];
          })),
    graph("every other column of a table, 4096 x 64", "x: fp32[4096, 64]",
          "slice_by_index(x: x, begin: [0, 0], end: [4096, 64], stride: [1, 2])",
          rows<4096, 32>([](inputs x, size_t i, size_t k) { return x[0][i * 64 + 2 * k]; })),
    graph("some columns of a table, 4096 x 64", "x: fp32[4096, 64]", "gather(x: x, indices: [3, 1, 40, 7], axis: 1)",
          rows<4096, 4>([](inputs x, size_t i, size_t k) { return x[0][i * 64 + (const size_t[]){3, 1, 40, 7}[k]]; })),
    graph("a border of zeros, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]",
          "pad(x: x, pad: [2, 2, 2, 2], mode: \"constant\", constant_val: 0.0)", bordered(3, 1080, 1920, 2)),
    graph("even columns of a table, 4096 x 64", "x: fp32[4096, 64]",
          "gather(x: x, indices: [0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30], axis: -1)",
          rows<4096, 16>([](inputs x, size_t i, size_t k) { return x[0][i * 64 + 2 * k]; })),
    graph("pixels shuffled by 2, 12 x 256 x 256", "x: fp32[1, 12, 256, 256]", "pixel_shuffle(x: x, upscale_factor: 2)",
          [](float* y, inputs x) {
            constexpr size_t n = 256;
            for (size_t c = 0; c < 12; ++c)
              for (size_t i = 0; i < n; ++i)
                for (size_t k = 0; k < n; ++k)
                  y[((c / 4 * n + i) * 2 + c / 2 % 2) * 2 * n + 2 * k + c % 2] = x[0][(c * n + i) * n + k];
          }),
    graph("every other pixel, 64 x 56 x 56", "x: fp32[64, 56, 56]",
          "slice_by_index(x: x, begin: [0, 0, 0], end: [64, 56, 56], stride: [1, 2, 2])",
          rows<64 * 28, 28>([](inputs x, size_t i, size_t k) { return x[0][i * 112 + 2 * k]; })),
    graph("heads of attention, 8 x 196 x 12 x 64", "x: fp32[8, 196, 12, 64]", "transpose(x: x, perm: [0, 2, 1, 3])",
          rows<8 * 12 * 196, 64>([](inputs x, size_t i, size_t k) {
            return x[0][((i / (12 * 196) * 196 + i % 196) * 12 + i / 196 % 12) * 64 + k];
          })),
    graph("a matrix turned, 1024 x 1024", "x: fp32[1024, 1024]", "transpose(x: x, perm: [1, 0])",
          rows<1024, 1024>([](inputs x, size_t i, size_t k) { return x[0][k * 1024 + i]; })),
    graph("rows repeated, 1024 x 64", "x: fp32[1024, 64]", "tile(x: x, reps: [1, 4])",
          rows<4096, 64>([](inputs x, size_t i, size_t k) { return x[0][i / 4 * 64 + k]; })),
    graph("what words may see, 8 x 256 x 256", "x: fp32[8, 256, 256]", "band_part(x: x, lower: -1, upper: 0)",
          rows<8 * 256, 256>([](inputs x, size_t i, size_t k) { return k <= i % 256 ? x[0][i * 256 + k] : 0; })),
    graph("a border that reflects, 64 x 56 x 56", "x: fp32[1, 64, 56, 56]",
          "pad(x: x, pad: [1, 1, 1, 1], mode: \"reflect\")",
          rows<64 * 58, 58>([](inputs x, size_t i, size_t k) {
            const auto inside = [](size_t at) { return at == 0 ? 1 : at == 57 ? 54 : at - 1; };
            return x[0][(i / 58 * 56 + inside(i % 58)) * 56 + inside(k)];
          })),
    graph("neighbours of points, 65536 of 1000 x 3", "i: fp32[65536], x: fp32[1000, 3]",
          "part = square(x: i)\n  place = mul(x: part, y: 999.0)\n  near: int32[65536] = cast(x: place)\n"
          "  y = gather(x: x, indices: near, axis: 0)",
          [](float* y, inputs x) {
            for (size_t i = 0; i < 65536; ++i)
              for (size_t k = 0, at = static_cast<size_t>(x[0][i] * x[0][i] * 999); k < 3; ++k)
                y[i * 3 + k] = x[1][at * 3 + k];
          }),
    graph("sums added to some rows, 4096 x 64", "x: fp32[4096, 64], u: fp32[4, 64]",
          "scatter(data: x, indices: [3, 1, 40, 7], updates: u, axis: 0, mode: \"add\")",
          [](float* y, inputs x) {
            for (size_t i = 0; i < 4096 * 64; ++i) y[i] = x[1][i];
            for (size_t i = 0; i < 4; ++i)
              for (size_t k = 0; k < 64; ++k) y[(const size_t[]){3, 1, 40, 7}[i] * 64 + k] += x[0][i * 64 + k];
          }),
    graph("four images in one batch, 3 x 224 x 224",
          "a: fp32[3, 224, 224], b: fp32[3, 224, 224], c: fp32[3, 224, 224], d: fp32[3, 224, 224]",
          "stack(values: (a, b, c, d), axis: 0)",
          rows<4, 150528>([](inputs x, size_t i, size_t k) { return x[i][k]; })),
    graph("two images side by side, 3 x 512 x 512", "a: fp32[3, 512, 512], b: fp32[3, 512, 512]",
          "concat(values: (a, b), axis: 2)",
          [](float* y, inputs x) {
            constexpr size_t n = 512;
            for (size_t i = 0; i < 3 * n; ++i)
              for (size_t side = 0; side < 2; ++side)
                for (size_t k = 0; k < n; ++k) y[(2 * i + side) * n + k] = x[side][i * n + k];
          }),
};

}  // namespace velt::bench
