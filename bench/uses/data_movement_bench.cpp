// Transpositions, copies, slices, padding and gathers of images and tables.
#include "bench/uses/uses.h"

#include <algorithm>

namespace velt::bench {
namespace {

// Pads planes with `border` zeros on each side.
reference_loop zero_padding_loop(size_t planes, size_t height, size_t width, size_t border) {
  // The result has (height + 2 * border) rows of (width + 2 * border) numbers per plane: 56 x 56
  // with a border of 1 becomes 58 x 58.
  return [=](float* y, inputs x) {
    const size_t row_length = width + 2 * border, row_count = height + 2 * border;
    for (size_t p = 0; p < planes; ++p)
      for (size_t i = 0; i < row_count; ++i) {
        float* const out = y + (p * row_count + i) * row_length;
        const float* const in = x[0] + (p * height + i - border) * width;
        // Rows of the border have no input row, so in may be read only when this holds. For 56
        // rows and a border of 1, rows 0 and 57 are outside and rows 1 to 56 take input rows 0 to
        // 55.
        const bool is_inside = i >= border && i < height + border;
        // Fills both side borders at once, from the two ends of the row inwards.
        for (size_t k = 0; k < border; ++k) out[k] = out[row_length - 1 - k] = 0;
        for (size_t k = 0; k < width; ++k) out[border + k] = is_inside ? in[k] : 0;
      }
  };
}

// Copies one channel of an image with interleaved channels.
use_case extract_channel(size_t height, size_t width) {
  return layer_case("one colour of an image, " + std::to_string(height) + " x " + std::to_string(width),
                    [=]() -> layer_calls {
                      const size_t n = height * width;
                      // The input holds three numbers per pixel and the output one.
                      float *const x = random_floats(3 * n), *const y = random_floats(n);
                      const auto make = [=](size_t threads) -> task {
                        // Describes one channel as a table of width x height inside the
                        // interleaved image, so that a plain copy can extract it.
                        VELTNDArrayDescriptor source = tensor(VELTDataLayout2DLastMajor, {width, height}, x);
                        // Strides count elements: the next pixel is 3 floats away and the next row
                        // 3 * width. The data pointer stays at the start, which selects channel 0,
                        // as the baseline does with x[3 * i].
                        source.stride[0] = 3, source.stride[1] = 3 * width;
                        return [=, destination = tensor(source.layout, {width, height}, y),
                                parameters = filter_parameters{0, threads, nullptr, nullptr}] {
                          VELTCopy(&destination, &source, &parameters);
                        };
                      };
                      const auto run_baseline = [=] {
                        for (size_t i = 0; i < n; ++i) y[i] = x[3 * i];
                      };
                      // Counts the n numbers read and the n written, not the two channels that are
                      // skipped.
                      return {make, run_baseline, 2 * n * sizeof(float)};
                    });
}

// Converts the bytes of a camera image to planes of floats, and may normalize them: (x * scale + shift[c]) * gain[c].
constexpr size_t camera_pixels = 640 * 640;
// The text in operations and the loop must compute the same thing, so is_normalized has to agree
// with the text: true when it scales and shifts, false when it just casts and transposes.
use_case camera_planes(std::string name, const std::string& operations, bool is_normalized) {
  return graph_case(std::move(name), "x: uint8[1, 640, 640, 3]", operations, [=](float* y, inputs x) {
    // Inputs arrive as pointers to floats, but this one is declared uint8, so the loop has to read
    // it as bytes.
    const auto* const bytes = reinterpret_cast<const uint8_t*>(x[0]);
    // These repeat the constants in the normalized case's text in the list below, so change both
    // together.
    const float shift[] = {-0.485f, -0.456f, -0.406f}, gain[] = {4.36f, 4.46f, 4.44f};
    for (size_t c = 0; c < 3; ++c)
      for (size_t i = 0; i < camera_pixels; ++i) {
        // For example, a byte of 255 in channel 0 becomes (0.9996 - 0.485) * 4.36, about 2.24.
        const float value = bytes[i * 3 + c];
        y[c * camera_pixels + i] = is_normalized ? (value * 0.00392f + shift[c]) * gain[c] : value;
      }
  });
}

// Reverses the order of the dimensions of an image.
template <class T, size_t width, size_t height, size_t depth>
use_case reverse_dimensions(std::string name, VELTDataType type) {
  // Sizes are given from the fastest dimension to the slowest, so the source has rows of width and
  // the destination rows of depth.
  return layer_case(std::move(name), [=]() -> layer_calls {
    const size_t n = width * height * depth;
    // Allocates n floats whatever T is. T is at most as wide as a float in the cases below, so n
    // elements fit.
    T *const x = reinterpret_cast<T*>(random_floats(n)), *const y = reinterpret_cast<T*>(random_floats(n));
    const auto make = [=](size_t threads) -> task {
      return [=, source = tensor(VELTDataLayout3DLastMajor, {width, height, depth}, x, type),
              destination = tensor(VELTDataLayout3DLastMajor, {depth, height, width}, y, type),
              parameters = filter_parameters{0, threads, nullptr, nullptr}] {
        // Swapping dimensions 0 and 2 reverses the order of three, because the middle one stays in
        // place.
        VELTTranspose(&destination, &source, 0, 2, &parameters);
      };
    };
    const auto run_baseline = [=] {
      const T* const in = x;
      T* out = y;
      // Writes the output in order, with the depth fastest, and jumps about in the input. For 512
      // x 512 x 3, k = 1, i = 0 and c = 2 read element 2 * 512 * 512 + 1 = 524289 and write
      // element 1 * 512 * 3 + 2 = 1538.
      for (size_t k = 0; k < width; ++k)
        for (size_t i = 0; i < height; ++i)
          for (size_t c = 0; c < depth; ++c) *out++ = in[(c * height + i) * width + k];
    };
    return {make, run_baseline, 2 * n * sizeof(T)};
  });
}

// Copies that add up elements keep the order of the elements, so the baseline must do the same.
[[gnu::noinline, gnu::optimize("no-associative-math")]] float sum_in_order(const float* x, size_t n) {
  // Order matters as floats round after each addition: 1e8 + 1 - 1e8 gives 0, but 1e8 - 1e8 + 1
  // gives 1. As a function that isn't inlined, the loop keeps its own option whatever its caller
  // is built with.
  float sum = 0;
  for (size_t i = 0; i < n; ++i) sum += x[i];
  return sum;
}

// columns must divide 1048576. Otherwise n / columns drops a remainder, and the copy would add up
// fewer numbers than the baseline.
use_case sum_table(size_t columns) {
  return layer_case("total of 1048576 numbers in columns: " + std::to_string(columns), [=]() -> layer_calls {
    constexpr size_t n = 1 << 20;
    float *const x = random_floats(n), *const sum = random_floats(1);
    const auto make = [=](size_t threads) -> task {
      // The destination has a size of 1 in both dimensions, which turns the copy into a sum over
      // the whole table.
      return [=, source = tensor(VELTDataLayout2DLastMajor, {columns, n / columns}, x),
              destination = tensor(VELTDataLayout2DLastMajor, {1, 1}, sum),
              parameters = filter_parameters{0, threads, nullptr, nullptr}] {
        VELTCopy(&destination, &source, &parameters);
      };
    };
    return {make, [=] { *sum = sum_in_order(x, n); }, n * sizeof(float)};
  });
}

// Gathers columns of a table in an arbitrary order.
template <size_t count> use_case gather_columns() {
  // The indices are built twice in one loop, as text for the graph and as numbers for the
  // baseline, so the two can't differ.
  std::string index_list;
  std::vector<uint32_t> indices(count);
  for (size_t i = 0; i < count; ++i) {
    // 389 is odd and so has no common factor with 1024: the first 1024 indices visit each column
    // once, in the order 0, 389, 778, 143 and so on. With a count of 4096, each column is taken
    // four times.
    indices[i] = i * 389 % 1024;
    index_list += (i ? ", " : "") + std::to_string(indices[i]);
  }
  // The loop's function holds its own copy of indices, since the local vector is gone when the
  // case runs.
  return graph_case(
      std::to_string(count) + " columns of a table, 1024 x 1024", "x: fp32[1024, 1024]",
      "gather(x: x, indices: [" + index_list + "], axis: 1)",
      elementwise_loop<1024, count>([indices](inputs x, size_t i, size_t k) { return x[0][i * 1024 + indices[k]]; }));
}

}  // namespace

// In the elementwise loops, k is the place in the last dimension of the result and i counts its
// rows, with the leading dimensions folded into one number. The functions split i again with / and
// % to find the input element.
static const use_case_list movements{
    graph_case("pixels to planes, 1080 x 1920 x 3", "x: fp32[1080, 1920, 3]", "transpose(x: x, perm: [2, 0, 1])",
               [](float* y, inputs x) {
                 // The height and the width move together, so a pixel needs just one index. Pixel
                 // 1, channel 2 goes from element 5 to element 2 * 2073600 + 1 = 4147201.
                 constexpr size_t pixels = 1080 * 1920;
                 for (size_t i = 0; i < pixels; ++i)
                   for (size_t c = 0; c < 3; ++c) y[c * pixels + i] = x[0][i * 3 + c];
               }),
    camera_planes("bytes of a camera to planes, 640 x 640",
                  "f: fp32[1, 640, 640, 3] = cast(x: x)\n  y = transpose(x: f, perm: [0, 3, 1, 2])", false),
    camera_planes("bytes of a camera to planes, normalized, 640 x 640",
                  "f: fp32[1, 640, 640, 3] = cast(x: x)\n  p = transpose(x: f, perm: [0, 3, 1, 2])\n  "
                  "s = mul(x: p, y: 0.00392)\n  d = add(x: s, y: fp32[1, 3, 1, 1]{-0.485, -0.456, -0.406})\n  "
                  "y = mul(x: d, y: fp32[1, 3, 1, 1]{4.36, 4.46, 4.44})",
                  true),
    graph_case("planes to pixels, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]", "transpose(x: x, perm: [1, 2, 0])",
               [](float* y, inputs x) {
                 // The inverse of the first case: here the input has the planes and the output the
                 // interleaved channels.
                 constexpr size_t pixels = 1080 * 1920;
                 for (size_t i = 0; i < pixels; ++i)
                   for (size_t c = 0; c < 3; ++c) y[i * 3 + c] = x[0][c * pixels + i];
               }),
    graph_case("planes of 7 x 7 to pixels, 64 x 512", "x: fp32[64, 512, 7, 7]", "transpose(x: x, perm: [0, 2, 3, 1])",
               [](float* y, inputs x) {
                 // Treats the 7 x 7 positions as one dimension of 49, because the transposition
                 // keeps their order. In the input c * 49 selects a plane, and in the output i *
                 // 512 selects a pixel.
                 for (size_t b = 0; b < 64; ++b)
                   for (size_t i = 0; i < 49; ++i)
                     for (size_t c = 0; c < 512; ++c) y[(b * 49 + i) * 512 + c] = x[0][(b * 512 + c) * 49 + i];
               }),
    graph_case(
        "an image flipped, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]", "reverse(x: x, axes: [2])",
        elementwise_loop<3 * 1080, 1920>([](inputs x, size_t i, size_t k) { return x[0][i * 1920 + 1919 - k]; })),
    graph_case("colours in another order, 540 x 960 x 3", "x: fp32[540, 960, 3]",
               "gather(x: x, indices: [2, 1, 0], axis: 2)",
               elementwise_loop<540 * 960, 3>([](inputs x, size_t i, size_t k) { return x[0][i * 3 + 2 - k]; })),
    graph_case("pixels without their last colour, 540 x 960 x 4", "x: fp32[540, 960, 4]",
               "slice_by_index(x: x, begin: [0, 0, 0], end: [540, 960, 3])",
               elementwise_loop<540 * 960, 3>([](inputs x, size_t i, size_t k) { return x[0][i * 4 + k]; })),
    graph_case("a border of zeros, 64 x 56 x 56", "x: fp32[1, 64, 56, 56]",
               "pad(x: x, pad: [1, 1, 1, 1], mode: \"constant\", constant_val: 0.0)", zero_padding_loop(64, 56, 56, 1)),
    graph_case("the middle of an image, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]",
               "slice_by_index(x: x, begin: [0, 28, 448], end: [3, 1052, 1472])",
               elementwise_loop<3 * 1024, 1024>([](inputs x, size_t i, size_t k) {
                 // i / 1024 is the plane and i % 1024 the row within the cut, which starts at row
                 // 28 and column 448. For i = 1025 the input row is 1080 + 1 + 28 = 1109. The ends
                 // 1052 and 1472 in the text are these starts plus 1024.
                 return x[0][(i / 1024 * 1080 + i % 1024 + 28) * 1920 + 448 + k];
               })),
    extract_channel(1080, 1920),
    extract_channel(1920, 1080),
    extract_channel(1024, 512),
    reverse_dimensions<float, 512, 512, 3>("an image with reversed dimensions, 512 x 512 x 3", VELTDataTypeFloat32),
    reverse_dimensions<_Float16, 512, 512, 4>("an fp16 image with reversed dimensions, 512 x 512 x 4",
                                              VELTDataTypeFloat16),
    reverse_dimensions<int8_t, 1024, 1024, 4>("an image of bytes, dimensions reversed, 1024 x 1024 x 4",
                                              VELTDataTypeInt8),
    sum_table(2),
    sum_table(8),
    gather_columns<1024>(),
    gather_columns<4096>(),
    graph_case("short sequences turned round, 100000 x 16", "x: fp32[100000, 16]",
               "reverse_sequence(x: x, lengths: int32[100000]{9}, seq_axis: 1, batch_axis: 0)",
               elementwise_loop<100000, 16>([lengths = std::vector<size_t>(100000, 9)](inputs x, size_t i, size_t k) {
                 // Reverses just the first lengths[i] numbers of a row and keeps the rest: with a
                 // length of 9, k = 0 reads 8, k = 8 reads 0, and k = 9 to 15 read themselves.
                 return x[0][i * 16 + (k < lengths[i] ? lengths[i] - 1 - k : k)];
               })),
    graph_case("every other column of a table, 4096 x 64", "x: fp32[4096, 64]",
               "slice_by_index(x: x, begin: [0, 0], end: [4096, 64], stride: [1, 2])",
               elementwise_loop<4096, 32>([](inputs x, size_t i, size_t k) { return x[0][i * 64 + 2 * k]; })),
    graph_case("some columns of a table, 4096 x 64", "x: fp32[4096, 64]",
               "gather(x: x, indices: [3, 1, 40, 7], axis: 1)",
               elementwise_loop<4096, 4>(
                   [](inputs x, size_t i, size_t k) { return x[0][i * 64 + (const size_t[]){3, 1, 40, 7}[k]]; })),
    graph_case("a border of zeros, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]",
               "pad(x: x, pad: [2, 2, 2, 2], mode: \"constant\", constant_val: 0.0)",
               zero_padding_loop(3, 1080, 1920, 2)),
    graph_case("even columns of a table, 4096 x 64", "x: fp32[4096, 64]",
               "gather(x: x, indices: [0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30], axis: -1)",
               elementwise_loop<4096, 16>([](inputs x, size_t i, size_t k) { return x[0][i * 64 + 2 * k]; })),
    graph_case("pixels shuffled by 2, 12 x 256 x 256", "x: fp32[1, 12, 256, 256]",
               "pixel_shuffle(x: x, upscale_factor: 2)",
               [](float* y, inputs x) {
                 // Four input channels make one output channel of twice the height and width. c /
                 // 4 is the output channel, c / 2 % 2 the row and c % 2 the column in each 2 x 2
                 // block: c = 7 fills the lower right corners of channel 1.
                 constexpr size_t n = 256;
                 for (size_t c = 0; c < 12; ++c)
                   for (size_t i = 0; i < n; ++i)
                     for (size_t k = 0; k < n; ++k)
                       y[((c / 4 * n + i) * 2 + c / 2 % 2) * 2 * n + 2 * k + c % 2] = x[0][(c * n + i) * n + k];
               }),
    graph_case("every other pixel, 64 x 56 x 56", "x: fp32[64, 56, 56]",
               "slice_by_index(x: x, begin: [0, 0, 0], end: [64, 56, 56], stride: [1, 2, 2])",
               elementwise_loop<64 * 28, 28>([](inputs x, size_t i, size_t k) { return x[0][i * 112 + 2 * k]; })),
    graph_case("heads of attention, 8 x 196 x 12 x 64", "x: fp32[8, 196, 12, 64]",
               "transpose(x: x, perm: [0, 2, 1, 3])",
               elementwise_loop<8 * 12 * 196, 64>([](inputs x, size_t i, size_t k) {
                 // Output rows are ordered by batch, head and word, input rows by batch, word and
                 // head. For i = 2945 the batch is 1, the head 2945 / 196 % 12 = 3 and the word
                 // 2945 % 196 = 5, which is input row (196 + 5) * 12 + 3 = 2415.
                 return x[0][((i / (12 * 196) * 196 + i % 196) * 12 + i / 196 % 12) * 64 + k];
               })),
    graph_case("a matrix turned, 1024 x 1024", "x: fp32[1024, 1024]", "transpose(x: x, perm: [1, 0])",
               elementwise_loop<1024, 1024>([](inputs x, size_t i, size_t k) { return x[0][k * 1024 + i]; })),
    graph_case("rows repeated, 1024 x 64", "x: fp32[1024, 64]", "tile(x: x, reps: [1, 4])",
               elementwise_loop<4096, 64>([](inputs x, size_t i, size_t k) { return x[0][i / 4 * 64 + k]; })),
    graph_case("what words may see, 8 x 256 x 256", "x: fp32[8, 256, 256]", "band_part(x: x, lower: -1, upper: 0)",
               elementwise_loop<8 * 256, 256>(
                   [](inputs x, size_t i, size_t k) { return k <= i % 256 ? x[0][i * 256 + k] : 0; })),
    graph_case("a border that reflects, 64 x 56 x 56", "x: fp32[1, 64, 56, 56]",
               "pad(x: x, pad: [1, 1, 1, 1], mode: \"reflect\")",
               elementwise_loop<64 * 58, 58>([](inputs x, size_t i, size_t k) {
                 // Maps 58 output positions to 56 input positions. The reflection doesn't repeat
                 // the edge itself: position 0 takes input 1, next to input 0 at position 1, and
                 // position 57 takes input 54, next to input 55 at position 56.
                 const auto reflected_index = [](size_t position) {
                   return position == 0 ? 1 : position == 57 ? 54 : position - 1;
                 };
                 // The same mapping serves rows and columns. i / 58 is the plane, which has 58
                 // rows in the output but 56 in the input.
                 return x[0][(i / 58 * 56 + reflected_index(i % 58)) * 56 + reflected_index(k)];
               })),
    graph_case("neighbours of points, 65536 of 1000 x 3", "i: fp32[65536], x: fp32[1000, 3]",
               "part = square(x: i)\n  place = mul(x: part, y: 999.0)\n  near: int32[65536] = cast(x: place)\n"
               "  y = gather(x: x, indices: near, axis: 0)",
               [](float* y, inputs x) {
                 // x[0] holds the points i and x[1] the table x. Squaring makes the numbers
                 // nonnegative, and for magnitudes up to 1 the row stays within 0 to 999. The
                 // conversion drops the fraction, as the graph's cast must: 0.5 gives 0.25 * 999 =
                 // 249.75 and so row 249.
                 for (size_t i = 0; i < 65536; ++i)
                   for (size_t k = 0, row = static_cast<size_t>(x[0][i] * x[0][i] * 999); k < 3; ++k)
                     y[i * 3 + k] = x[1][row * 3 + k];
               }),
    graph_case("sums added to some rows, 4096 x 64", "x: fp32[4096, 64], u: fp32[4, 64]",
               "scatter(data: x, indices: [3, 1, 40, 7], updates: u, axis: 0, mode: \"add\")",
               [](float* y, inputs x) {
                 // Here x[0] is u and x[1] is x, although the text declares x first. The whole
                 // table is copied before the updates, which add to the copied rows.
                 for (size_t i = 0; i < 4096 * 64; ++i) y[i] = x[1][i];
                 // Update row i goes to the i-th listed row, so row 2 of u is added to row 40.
                 for (size_t i = 0; i < 4; ++i)
                   for (size_t k = 0; k < 64; ++k) y[(const size_t[]){3, 1, 40, 7}[i] * 64 + k] += x[0][i * 64 + k];
               }),
    graph_case("four images in one batch, 3 x 224 x 224",
               "a: fp32[3, 224, 224], b: fp32[3, 224, 224], c: fp32[3, 224, 224], d: fp32[3, 224, 224]",
               "stack(values: (a, b, c, d), axis: 0)",
               elementwise_loop<4, 150528>([](inputs x, size_t i, size_t k) { return x[i][k]; })),
    graph_case("two images side by side, 3 x 512 x 512", "a: fp32[3, 512, 512], b: fp32[3, 512, 512]",
               "concat(values: (a, b), axis: 2)",
               [](float* y, inputs x) {
                 // Joining along the last dimension alternates rows of the two images: row i of a
                 // becomes the first half of output row i, and row i of b the second half. For i =
                 // 2 and side = 1, writing starts at (2 * 2 + 1) * 512 = 2560.
                 constexpr size_t n = 512;
                 for (size_t i = 0; i < 3 * n; ++i)
                   for (size_t side = 0; side < 2; ++side)
                     for (size_t k = 0; k < n; ++k) y[(2 * i + side) * n + k] = x[side][i * n + k];
               }),
};

}  // namespace velt::bench
