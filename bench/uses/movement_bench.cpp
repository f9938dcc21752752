// Images and tables on their way from one order to another.
#include "bench/uses/uses.h"

namespace velt::bench {

// Rearranges images and tables with graphs of one operation each, most of them next to a plain
// loop that writes the same elements to y. An entry gives the inputs and the operation as text,
// then the loop if it has one, either written out or as a function of row i and column k that
// rows() takes. The loops repeat the shapes of the text as constants, so both have to change
// together.
static const uses movements{
    graph("pixels to planes, 1080 x 1920 x 3", "x: fp32[1080, 1920, 3]", "transpose(x: x, perm: [2, 0, 1])",
          [](float* y, inputs x) {
            // Channel c of pixel i moves from i * 3 + c to c * 2073600 + i. For i = 2 and c = 1,
            // that is from x[7] to y[2073602].
            constexpr size_t pixels = 1080 * 1920;
            for (size_t i = 0; i < pixels; ++i)
              for (size_t c = 0; c < 3; ++c) y[c * pixels + i] = x[0][i * 3 + c];
          }),
    graph("planes to pixels, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]", "transpose(x: x, perm: [1, 2, 0])",
          [](float* y, inputs x) {
            // The inverse of the loop above, with the two indices exchanged.
            constexpr size_t pixels = 1080 * 1920;
            for (size_t i = 0; i < pixels; ++i)
              for (size_t c = 0; c < 3; ++c) y[i * 3 + c] = x[0][c * pixels + i];
          }),
    graph("planes of 7 x 7 to pixels, 64 x 512", "x: fp32[64, 512, 7, 7]", "transpose(x: x, perm: [0, 2, 3, 1])",
          [](float* y, inputs x) {
            // Writes y in order and jumps 49 elements in x between channels. For b = 1, i = 2, c =
            // 3, it copies x[25237] to y[26115].
            for (size_t b = 0; b < 64; ++b)
              for (size_t i = 0; i < 49; ++i)
                for (size_t c = 0; c < 512; ++c) y[(b * 49 + i) * 512 + c] = x[0][(b * 512 + c) * 49 + i];
          }),
    graph("an image flipped, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]", "reverse(x: x, axes: [2])",
          rows(3 * 1080, 1920, [](inputs x, size_t i, size_t k) { return x[0][i * 1920 + 1919 - k]; })),
    graph("a border of zeros, 64 x 56 x 56", "x: fp32[1, 64, 56, 56]",
          "pad(x: x, pad: [1, 1, 1, 1], mode: \"constant\", constant_val: 0.0)"),
    graph("the middle of an image, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]",
          "slice_by_index(x: x, begin: [0, 28, 448], end: [3, 1052, 1472])"),
    graph("some columns of a table, 4096 x 64", "x: fp32[4096, 64]", "gather(x: x, indices: [3, 1, 40, 7], axis: 1)",
          rows(4096, 4, [](inputs x, size_t i, size_t k) { return x[0][i * 64 + (const size_t[]){3, 1, 40, 7}[k]]; })),
    graph("a border of zeros, 3 x 1080 x 1920", "x: fp32[3, 1080, 1920]",
          "pad(x: x, pad: [2, 2, 2, 2], mode: \"constant\", constant_val: 0.0)"),
    graph("even columns of a table, 4096 x 64", "x: fp32[4096, 64]",
          "gather(x: x, indices: [0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30], axis: -1)",
          rows(4096, 16, [](inputs x, size_t i, size_t k) { return x[0][i * 64 + 2 * k]; })),
    graph("pixels shuffled by 2, 12 x 256 x 256", "x: fp32[1, 12, 256, 256]", "pixel_shuffle(x: x, upscale_factor: 2)",
          [](float* y, inputs x) {
            // Four input channels fill one output plane of 512 x 512. c / 4 is the plane, c / 2 %
            // 2 the row and c % 2 the column inside each 2 x 2 block. Channel 7 goes to plane 1,
            // at odd rows and odd columns: its first pixel lands in y[(256 * 2 + 1) * 512 + 1] =
            // y[262657].
            constexpr size_t n = 256;
            for (size_t c = 0; c < 12; ++c)
              for (size_t i = 0; i < n; ++i)
                for (size_t k = 0; k < n; ++k)
                  y[((c / 4 * n + i) * 2 + c / 2 % 2) * 2 * n + 2 * k + c % 2] = x[0][(c * n + i) * n + k];
          }),
    graph("two images side by side, 3 x 512 x 512", "a: fp32[3, 512, 512], b: fp32[3, 512, 512]",
          "concat(values: (a, b), axis: 2)"),
};

}  // namespace velt::bench
