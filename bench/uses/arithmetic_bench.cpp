// Elementwise functions with broadcast operands, with short rows, or after another layer.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>

namespace velt::bench {

// Pairs the text of small models with C++ loops for the same functions. Most loops are lambdas
// that return the element in row i and column k, and elementwise_loop gets the numbers of rows and
// columns as template arguments; the softmax needs a whole row at once and writes y itself. x[0]
// and x[1] are the inputs in the order in which the text declares them. Constants appear twice, in
// the text and in the loop: `scales` repeats the four box scales, and its first three values are
// also the colour means.
static constexpr float scales[] = {1, 0.5f, 2, 0.25f};

// The sizes in the text, the template arguments and the factor in the index have to agree. An
// operand with one column is indexed by i alone, one with a single row by k alone.
static const use_case_list arithmetic{
    graph_case("prelu behind a dense layer, 256 x 1024", "x: fp32[256, 1024]", "prelu(x: x, alpha: fp32[1024]{0.1})",
               elementwise_loop<256, 1024>([](inputs x, size_t i, size_t k) {
                 // The slope is one value for all 1024 columns, so it is a plain constant here: -2
                 // becomes -0.2.
                 const float a = x[0][i * 1024 + k];
                 return a < 0 ? a * 0.1f : a;
               })),
    graph_case("boxes times 4 scales, 8400 x 4", "x: fp32[8400, 4]", "mul(x: x, y: fp32[4]{1.0, 0.5, 2.0, 0.25})",
               elementwise_loop<8400, 4>([](inputs x, size_t i, size_t k) { return x[0][i * 4 + k] * scales[k]; })),
    graph_case("a column added to pairs, 65536 x 2", "a: fp32[65536, 2], b: fp32[65536, 1]", "add(x: a, y: b)",
               elementwise_loop<65536, 2>([](inputs x, size_t i, size_t k) { return x[0][i * 2 + k] + x[1][i]; })),
    graph_case(
        "an image minus the mean of its colours, 1080 x 1920 x 3", "x: fp32[1080, 1920, 3]",
        "sub(x: x, y: fp32[3]{1.0, 0.5, 2.0})",
        elementwise_loop<1080 * 1920, 3>([](inputs x, size_t i, size_t k) { return x[0][i * 3 + k] - scales[k]; })),
    graph_case("a bias for each row, 64 x 4096", "a: fp32[64, 4096], b: fp32[64, 1]", "add(x: a, y: b)",
               elementwise_loop<64, 4096>([](inputs x, size_t i, size_t k) { return x[0][i * 4096 + k] + x[1][i]; })),
    graph_case("a scale for each channel of 7 x 7, batch of 64", "a: fp32[64, 512, 7, 7], b: fp32[1, 512, 1, 1]",
               "mul(x: a, y: b)", elementwise_loop<64 * 512, 49>([](inputs x, size_t i, size_t k) {
                 // i counts the planes of all images, and the images share the 512 scales. Plane
                 // 513 is channel 1 of the second image, so it takes scale 513 % 512 = 1.
                 return x[0][i * 49 + k] * x[1][i % 512];
               })),
    graph_case("squares, 256 x 1024", "x: fp32[256, 1024]", "pow(x: x, y: 2.0)",
               elementwise_loop<256, 1024>(
                   [](inputs x, size_t i, size_t k) { return x[0][i * 1024 + k] * x[0][i * 1024 + k]; })),
    graph_case(
        "cubes, 256 x 1024", "x: fp32[256, 1024]", "pow(x: x, y: fp32{3.0})",
        elementwise_loop<256, 1024>([](inputs x, size_t i, size_t k) { return std::pow(x[0][i * 1024 + k], 3.0f); })),
    graph_case("sigmoid, 64 x 1000", "x: fp32[64, 1000]", "sigmoid(x: x)",
               elementwise_loop<64, 1000>(
                   [](inputs x, size_t i, size_t k) { return 1 / (1 + std::exp(-x[0][i * 1000 + k])); })),
    graph_case("softmax over 4 classes, 100000 rows", "x: fp32[100000, 4]", "softmax(x: x, axis: -1)",
               [](float* y, inputs x) {
                 // 400000 is 100000 rows of 4; i is the index of the first element of a row.
                 for (size_t i = 0; i < 400000; i += 4) {
                   const float* const row = x[0] + i;
                   // With the maximum subtracted, no exponent is above 0, so large inputs can't
                   // overflow.
                   const float max_value = std::max(std::max(row[0], row[1]), std::max(row[2], row[3]));
                   float sum = 0;
                   for (size_t k = 0; k < 4; ++k) sum += y[i + k] = std::exp(row[k] - max_value);
                   for (size_t k = 0; k < 4; ++k) y[i + k] /= sum;
                 }
               }),
};

}  // namespace velt::bench
