/*
 * Checks copies, transpositions, broadcasts and sums that pairs of index strings such as "ab" and
 * "ba" describe, and the public functions VELTCopy and VELTTranspose. Filter tests create a filter
 * from two named descriptors, apply it to buffers passed separately, and destroy it. Random tests
 * recompute the result in double with plain loops, convert it once to the output type and compare
 * whole buffers, gaps included. Other tests compare with numbers worked out by hand, for rounding,
 * long sums, gradients and refused calls. Elements travel as raw bytes, and dispatch_by_type picks
 * the type to read them with.
 */
#include "ops/data_movement/classic/copy_filter.h"

#include "foundation/element.h"
#include "tests/support/messages.h"

#include <velt/copy.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <random>
#include <string>
#include <vector>

namespace velt {
namespace {

// The rank sits above bit 16, so rank 2 gives 0x28000.
constexpr VELTDataLayout last_major(size_t rank) { return VELTDataLayout(rank << 16 | 0x8000); }

// Strides left out stay 0, which stands for a packed tensor. The data may be null where a
// descriptor only gives the shape for creating a filter. Sizes and strides must fit into the fixed
// arrays of the descriptor.
VELTNDArrayDescriptor descriptor(VELTDataType type, const std::vector<size_t>& sizes, void* data,
                                 const std::vector<size_t>& strides = {}) {
  VELTNDArrayDescriptor x{};
  x.layout = last_major(sizes.size());
  std::ranges::copy(sizes, x.size);
  std::ranges::copy(strides, x.stride);
  x.data = data;
  x.data_type = type;
  return x;
}

// --- Values that all types represent exactly ------------------------------------------------------------------

template <class T> T from_number(double x) {
  // Integers go through int64_t, so a value outside the range of T wraps around: 400 becomes -112
  // in int8. Converting the double directly would be undefined for such values. Any nonzero number
  // is true.
  if constexpr (std::is_same_v<T, boolean>) return {x != 0};
  else if constexpr (std::is_integral_v<T>) return static_cast<T>(static_cast<int64_t>(x));
  else return from_float<T>(static_cast<float>(x));
}
template <class T> double to_number(T x) {
  if constexpr (std::is_integral_v<T>) return static_cast<double>(x);
  else return to_float(x);
}

// Takes the element count from the size of the buffer, so gaps between strided elements are
// returned as well.
std::vector<double> to_numbers(VELTDataType type, const std::vector<std::byte>& data) {
  std::vector<double> result;
  dispatch_by_type(type, [&]<class T>(std::type_identity<T>) {
    const T* elements = reinterpret_cast<const T*>(data.data());
    for (size_t i = 0; i < data.size() / sizeof(T); ++i) result.push_back(to_number(elements[i]));
  });
  return result;
}

// Only the numbers 0 to 3 occur. All tested types hold them exactly, except that booleans turn 2
// and 3 into 1, and sums of them stay small.
std::vector<std::byte> random_elements(std::mt19937& random, VELTDataType type, size_t n) {
  std::vector<std::byte> data(n * element_bytes(type));
  dispatch_by_type(type, [&]<class T>(std::type_identity<T>) {
    for (size_t i = 0; i < n; ++i) reinterpret_cast<T*>(data.data())[i] = from_number<T>(random() % 4);
  });
  return data;
}

// One letter of indices names each dimension. extent is the number of elements the buffer needs
// for one item, including gaps; assign_strides() sets it together with the strides.
struct tensor {
  std::string indices;
  std::vector<size_t> sizes, strides;
  size_t extent = 1;

  // Returns the offset of the element for the current value of each symbol. Dimensions of size 1 are broadcast.
  size_t offset_of(const std::string& symbols, const std::vector<size_t>& index) const {
    // A letter that occurs twice adds both of its strides, which walks along a diagonal: "aa" with
    // strides 1 and 3 puts index 1 at offset 4. Each letter of a dimension larger than 1 must
    // occur in symbols.
    size_t offset = 0;
    for (size_t k = 0; k < indices.size(); ++k)
      if (sizes[k] != 1) offset += index[symbols.find(indices[k])] * strides[k];
    return offset;
  }
};

// The expected result: a loop over all values of all symbols.
void reference(const tensor& in, const std::vector<double>& source, const tensor& out, std::vector<double>& result,
               double alpha, bool accumulate) {
  // Collects every letter of both tensors once. A letter missing from the output is summed over,
  // and one missing from the input repeats the value.
  std::string symbols;
  std::vector<size_t> sizes;
  for (const tensor* t : {&in, &out})
    for (size_t k = 0; k < t->indices.size(); ++k) {
      const size_t symbol = symbols.find(t->indices[k]);
      // A size of 1 gives way to the size in the other tensor, so the loop covers the whole
      // broadcast dimension.
      if (symbol == symbols.npos) symbols += t->indices[k], sizes.push_back(t->sizes[k]);
      else if (sizes[symbol] == 1) sizes[symbol] = t->sizes[k];
    }
  // Counts like an odometer with the first index fastest: (0, 0), (1, 0), (0, 1) for limits {2,
  // 2}. The function runs once even without any dimension, as a scalar needs. Limits must be at
  // least 1.
  const auto for_each_index = [](const std::vector<size_t>& limits, auto&& f) {
    std::vector<size_t> index(limits.size());
    for (size_t k = 0; k <= limits.size();) {
      f(index);
      // Advances the first index that doesn't reach its limit and resets those before it. If all
      // of them wrap, k ends at limits.size() and the loop is done.
      for (k = 0; k < limits.size() && ++index[k] == limits[k]; ++k) index[k] = 0;
      if (k == limits.size()) return;
    }
  };
  // Clears the output before the sum, under a separate letter for each dimension. With the
  // original letters, "aa" would reach only the diagonal, but the other elements must become 0
  // too. Gaps between strided elements keep their old values.
  if (!accumulate) {
    tensor whole_output = out;
    whole_output.indices = std::string("abcdefgh").substr(0, out.sizes.size());
    for_each_index(out.sizes,
                   [&](const auto& index) { result[whole_output.offset_of(whole_output.indices, index)] = 0; });
  }
  for_each_index(sizes, [&](const auto& index) {
    result[out.offset_of(symbols, index)] += alpha * source[in.offset_of(symbols, index)];
  });
}

// Strides grow from the first dimension on, with a gap of two elements after one dimension in four
// on average. Sizes 3 and 4 give strides 1 and 3, or 1 and 5 with a gap after the first. The
// tensor must not have strides yet, since they are appended.
void assign_strides(std::mt19937& random, tensor& t) {
  for (size_t size : t.sizes) {
    t.strides.push_back(t.extent);
    t.extent = t.extent * size + (random() % 4 == 0 ? 2 : 0);
  }
}

// Batch strides count elements. An input stride of 0 reads the same item again, and an output
// stride of 0 adds all items to one output.
struct settings {
  VELTDataType from = VELTDataTypeFloat32, to = VELTDataTypeFloat32;
  float alpha = 1;
  bool accumulate = false;
  size_t threads = 0;
  size_t batch = 1, in_stride = 0, out_stride = 0;
};

// Compares a filter with the reference on random data. Returns false if the filter rejects the types.
bool matches_reference(std::mt19937& random, const tensor& in, const tensor& out, const settings& s) {
  // Only shapes and strides matter here. The buffers are passed when the filter is applied.
  const VELTNDArrayDescriptor input = descriptor(s.from, in.sizes, nullptr, in.strides),
                              output = descriptor(s.to, out.sizes, nullptr, out.strides);
  filter_parameters parameters{};
  parameters.thread_count = s.threads;
  test::LogCapture log;
  copysum_filter* const filter =
      create_copysum_filter("random", {.name = "x", .indices = in.indices.c_str(), .descriptor = &input},
                            {.name = "y", .indices = out.indices.c_str(), .descriptor = &output},
                            {.alpha = s.alpha, .beta = s.accumulate ? 1.0f : 0, .parameters = &parameters});
  if (!filter) {
    // Unsupported types are the only accepted reason for a refusal, so a valid pair of index
    // strings that is turned down fails the test.
    EXPECT_NE(log.take().find("Unsupported data type"), std::string::npos);
    return false;
  }

  const std::vector<std::byte> source = random_elements(random, s.from, s.batch * in.extent);
  std::vector<std::byte> result = random_elements(random, s.to, s.batch * out.extent);
  // Starts from the old output, so that accumulation has the right base and a write into a gap
  // shows up as a difference.
  std::vector<double> expected = to_numbers(s.to, result);
  for (size_t item = 0; item < s.batch; ++item) {
    const auto in_offset = static_cast<ptrdiff_t>(item * s.in_stride),
               out_offset = static_cast<ptrdiff_t>(item * s.out_stride);
    // Both copies start at the current item, because reference() computes offsets from the
    // beginning of its vectors.
    std::vector<double> x = to_numbers(s.from, source), y(expected.begin() + out_offset, expected.end());
    x.erase(x.begin(), x.begin() + in_offset);
    // With an output stride of 0, items after the first must add to the earlier ones even if the
    // filter overwrites its output.
    reference(in, x, out, y, s.alpha, s.accumulate || (item != 0 && s.out_stride == 0));
    std::ranges::copy(y, expected.begin() + out_offset);
  }
  // The reference has summed in double. Converting only now gives integers that wrap around and
  // booleans that are 0 or 1, as the output stores them.
  dispatch_by_type(s.to, [&]<class T>(std::type_identity<T>) {
    for (double& x : expected) x = to_number(from_number<T>(x));
  });
  EXPECT_EQ(apply_copysum_filter(*filter, s.batch, source.data(), s.in_stride, result.data(), s.out_stride), 0);
  destroy_copysum_filter(filter);
  // bfloat16 represents every integer only up to 256, and fp16 up to 2048. Both use the smaller
  // bound. Above it the order of roundings could change a sum, so the values aren't compared.
  const bool is_exact = element_bits(s.to) != 16 || std::ranges::max(expected) <= 256;
  EXPECT_TRUE(!is_exact || to_numbers(s.to, result) == expected)
      << in.indices << testing::PrintToString(in.sizes) << " -> " << out.indices << testing::PrintToString(out.sizes)
      << ", " << element_name(s.from) << " to " << element_name(s.to) << ", batch " << s.batch << ' ' << s.in_stride
      << ' ' << s.out_stride;
  return true;
}

TEST(CopyFilter, RandomIndexStringsAgainstPlainLoops) {
  constexpr VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16, VELTDataTypeUInt8,
                                    VELTDataTypeInt32, VELTDataTypeInt64, VELTDataTypeBoolean};
  // The fixed seed repeats the same cases in each run, and the loop ends at the first failure, so
  // its message describes a single case.
  std::mt19937 random(3);
  int accepted = 0;
  for (int repetition = 0; repetition < 20000 && !HasFailure(); ++repetition) {
    const size_t symbol_sizes[] = {1 + random() % 5, 1 + random() % 4, 1 + random() % 3, 1 + random() % 20,
                                   1 + random() % 2};
    tensor in, out;
    for (tensor* t : {&in, &out}) {
      for (size_t k = 1 + random() % 4; k != 0; --k) {
        // A letter repeated within one tensor has to keep its first size, since different sizes
        // would be refused. A new letter gets size 1 in one case of six, to test broadcasting in
        // either direction.
        const size_t symbol = random() % 5, previous = t->indices.find(static_cast<char>('a' + symbol));
        t->indices += static_cast<char>('a' + symbol);
        t->sizes.push_back(previous != std::string::npos ? t->sizes[previous]
                           : random() % 6 == 0         ? 1
                                                         : symbol_sizes[symbol]);
      }
      assign_strides(random, *t);
    }
    // Two thirds of the cases write fp32, the first entry of types. The others pick any type,
    // including pairs that the filter may refuse.
    settings s{types[random() % std::size(types)], types[random() % 3 ? 0 : random() % std::size(types)]};
    s.alpha = random() % 2 ? 1 : 2;
    s.accumulate = random() % 2;
    s.threads = random() % 3;
    // A batch of three in a third of the cases. Each stride is then 0 with a chance of one in
    // four; otherwise items follow each other directly.
    if (random() % 3 == 0) {
      s.batch = 3;
      s.in_stride = random() % 4 ? in.extent : 0;
      s.out_stride = random() % 4 ? out.extent : 0;
    }
    accepted += matches_reference(random, in, out, s);
  }
  // Refused types are skipped silently, so this makes sure that more than half of the cases were
  // really compared.
  EXPECT_GT(accepted, 10000);
}

// Large enough for all algorithms for sums, and for several threads.
TEST(CopyFilter, LargeSums) {
  // The sizes belong to the letters a, b, c and so on, not to positions. In "abcd" to "dbe", a and
  // c are summed, and e exists only in the output, so each sum is repeated five times.
  const struct { const char *in, *out; std::vector<size_t> sizes;
  } cases[] = {{"ab", "a", {700, 300}},     {"ab", "b", {700, 300}},
               {"ab", "b", {90000, 3}},     {"ab", "a", {3, 90000}},
               {"abc", "b", {50, 60, 70}},  {"abc", "ac", {50, 60, 70}},
               {"abc", "cb", {50, 60, 70}}, {"abcd", "dbe", {9, 8, 20, 100, 5}},
               {"ab", "ba", {500, 600}}};
  std::mt19937 random(4);
  for (const auto& c : cases)
    for (const VELTDataType from : {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeUInt8}) {
      tensor in, out;
      for (const auto& [indices, t] : {std::pair{c.in, &in}, std::pair{c.out, &out}}) {
        t->indices = indices;
        // Looks up the size by letter, so a transposed output such as "cb" gets matching sizes.
        for (char symbol : t->indices) t->sizes.push_back(c.sizes[static_cast<size_t>(symbol - 'a')]);
        assign_strides(random, *t);
      }
      EXPECT_TRUE(
          matches_reference(random, in, out, {.from = from, .alpha = 2, .accumulate = from == VELTDataTypeFloat16}));
    }
}

// --- Rounding of a single element, of the same element in a run and in a tile, and of sums --------------------

enum class copy_kind { single, run, tile, dropped, collected };

// Returns the first output element, or -12345 if the filter can't be created. single copies one
// element, run copies four in a row, and tile transposes 2 x 2. dropped sums an index that the
// output lacks, and collected sums into an output dimension of size 1.
double compute_element(copy_kind kind, VELTDataType from, const std::vector<double>& values, VELTDataType to,
                       float alpha, const double* old, uint32_t flags, float scale, float bias) {
  // Room for at least four elements whatever the kind. The values repeat, so every element of a
  // run or tile has the same input.
  std::vector<std::byte> in(values.size() * 4 * element_bytes(from)), out(4 * element_bytes(to));
  dispatch_by_type(from, [&]<class T>(std::type_identity<T>) {
    for (size_t i = 0; i < in.size() / sizeof(T); ++i)
      reinterpret_cast<T*>(in.data())[i] = from_number<T>(values[i % values.size()]);
  });
  dispatch_by_type(to, [&]<class T>(std::type_identity<T>) {
    // Without an old value the output starts at 9, which beta = 0 has to overwrite.
    for (size_t i = 0; i < 4; ++i) reinterpret_cast<T*>(out.data())[i] = from_number<T>(old ? *old : 9);
  });
  std::vector<size_t> sizes{values.size()}, out_sizes{1};
  if (kind == copy_kind::run) sizes = out_sizes = {4};
  if (kind == copy_kind::tile) sizes = out_sizes = {2, 2};
  VELTNDArrayDescriptor input = descriptor(from, sizes, nullptr);
  const VELTNDArrayDescriptor output = descriptor(to, out_sizes, nullptr);
  input.data_scale = scale;
  input.data_bias = bias;
  filter_parameters parameters{};
  parameters.flags = flags;
  const char* const in_indices = kind == copy_kind::tile ? "ab" : "a";
  const char* const out_indices = kind == copy_kind::tile ? "ba" : kind == copy_kind::dropped ? "" : "a";
  copysum_filter* const filter =
      create_copysum_filter("f", {.name = "x", .indices = in_indices, .descriptor = &input},
                            {.name = "y", .indices = out_indices, .descriptor = &output},
                            {.alpha = alpha, .beta = old ? 1.0f : 0, .parameters = &parameters});
  if (!filter) return -12345;
  EXPECT_EQ(apply_copysum_filter(*filter, 1, in.data(), 0, out.data(), 0), 0);
  destroy_copysum_filter(filter);
  return to_numbers(to, out)[0];
}

TEST(CopyFilter, Rounding) {
  constexpr auto fp32 = VELTDataTypeFloat32, fp16 = VELTDataTypeFloat16, b16 = VELTDataTypeBFloat16,
                 int32 = VELTDataTypeInt32, int8 = VELTDataTypeInt8, truth = VELTDataTypeBoolean;
  const std::vector<double> ones_3000(3000, 1.0), ones_300(300, 1.0);
  // With these bits a sum is rounded after each addition. It then stops growing where adding 1
  // rounds back: at 2048 in fp16 and at 256 in bfloat16. One of the cases sets 0x100000 alone and
  // still expects the full 3000.
  constexpr uint32_t narrow_sums = 0x300000;
  const double one = 1, five = 5, minus_1_5 = -1.5, minus_1537 = -1537;
  // A run converts its input first, a single element last. 1 + 2^-8 becomes 1 in bfloat16, so a
  // run yields 3 * 1 = 3. A single element yields 3.01171875, rounded to 3.015625.
  const struct {
    copy_kind kind;
    VELTDataType from;
    std::vector<double> values;
    VELTDataType to;
    // Integer outputs truncate alpha in runs and sums. A run from 10 with scale 0.5 and bias 3
    // gives (10 * 0.5 + 3) * 2 = 16, while a single element gives 10 * 2.7 = 27 without scale and
    // bias. In int8, (100 + 100) * 2 = 400 wraps to -112.
    float alpha;
    // Null means beta = 0; otherwise the result is added to this value. A run adds before it
    // rounds: 1025 * 1.5 - 1537 = 0.5. Tiles and single elements round the product to fp16 first,
    // 1537.5 to 1538, which leaves 1.
    const double* old;
    double expected;
    uint32_t flags = 0; float scale = 1, bias = 0;
  } cases[] = {{copy_kind::dropped, fp16, ones_3000, fp16, 1, nullptr, 3000},
               {copy_kind::dropped, fp16, ones_3000, fp16, 1, nullptr, 2048, narrow_sums},
               {copy_kind::collected, fp16, ones_3000, fp16, 1, nullptr, 3000},
               {copy_kind::collected, fp16, ones_3000, fp16, 1, nullptr, 2048, narrow_sums},
               {copy_kind::collected, b16, ones_300, b16, 1, nullptr, 300},
               {copy_kind::dropped, b16, ones_300, b16, 1, nullptr, 256, narrow_sums},
               {copy_kind::collected, b16, ones_300, fp16, 1, nullptr, 300},
               {copy_kind::dropped, fp16, ones_3000, fp16, 1, nullptr, 3000, 0x100000},
               {copy_kind::single, fp32, {1 + 0x1p-8}, b16, 3, nullptr, 3.015625},
               {copy_kind::run, fp32, {1 + 0x1p-8}, b16, 3, nullptr, 3},
               {copy_kind::tile, fp32, {1 + 0x1p-8}, b16, 3, &one, 4},
               {copy_kind::single, fp32, {1 + 0x1p-8}, b16, 3, &one, 4},
               {copy_kind::run, fp32, {1 + 0x1p-10}, fp16, 1.5f, &minus_1_5, 0.00146484375},
               {copy_kind::tile, fp32, {1 + 0x1p-10}, fp16, 1.5f, &minus_1_5, 0.001953125},
               {copy_kind::run, int32, {1025}, fp16, 1.5f, &minus_1537, 0.5},
               {copy_kind::tile, int32, {1025}, fp16, 1.5f, &minus_1537, 1},
               {copy_kind::single, int32, {1025}, fp16, 1.5f, &minus_1537, 1},
               {copy_kind::run, fp32, {10}, int32, 2.7f, nullptr, 16, 0, 0.5f, 3},
               {copy_kind::run, fp32, {10}, int32, 2.7f, &five, 21, 0, 0.5f, 3},
               {copy_kind::single, fp32, {10}, int32, 2.7f, nullptr, 27, 0, 0.5f, 3},
               {copy_kind::collected, int8, {100, 100}, int8, 2.9f, nullptr, -112},
               {copy_kind::dropped, int8, {2, 4}, fp32, 1, nullptr, 5, 0, 0.5f, 1},
               {copy_kind::run, int32, {8}, fp16, 1, nullptr, 8, 0, 0.5f, 1},
               {copy_kind::single, int32, {8}, b16, 1, nullptr, 8, 0, 0.5f, 1},
               {copy_kind::dropped, fp32, {1, -1}, truth, 1, nullptr, 0},
               {copy_kind::dropped, fp32, {1, -1, 3}, truth, 1, nullptr, 1},
               {copy_kind::dropped, int32, {1, 2}, int32, 1, nullptr, -12345}};
  for (const auto& c : cases)
    EXPECT_EQ(compute_element(c.kind, c.from, c.values, c.to, c.alpha, c.old, c.flags, c.scale, c.bias), c.expected)
        << "case " << &c - cases << ": " << element_name(c.from) << " to " << element_name(c.to);
  // A comparison can't tell -0 from 0, so the sign bit is checked. A single element loses the sign
  // of zero, while a run keeps it.
  EXPECT_FALSE(std::signbit(compute_element(copy_kind::single, fp32, {-0.0}, fp32, 1, nullptr, 0, 1, 0)));
  EXPECT_TRUE(std::signbit(compute_element(copy_kind::run, fp32, {-0.0}, fp32, 1, nullptr, 0, 1, 0)));
}

// --- Errors --------------------------------------------------------------------------------------------------

TEST(CopyFilter, Refusals) {
  // Messages are matched as substrings. In the last case b has size 3 on both sides, but a has 2
  // and 5. Neither of these is 1, so it can't be a broadcast.
  const struct {
    std::vector<size_t> in;
    const char* in_indices;
    std::vector<size_t> out;
    const char *out_indices, *message;
  } cases[] = {
      {{2, 2, 2}, "a*b", {2, 2}, "ab", "Wildcard index '*' can only appear as first or last index of \"x_a*b\""},
      {{2, 2}, "*a", {2, 2}, "ab", "must appear on both sides of operation or neither: \"f\""},
      {{2, 2}, "*a*", {2, 2}, "*a", "must appear at most once per index set"},
      {{2, 2}, "*a", {2, 2}, "a*", "must appear consistently only at start or end of index sets"},
      {{2, 2},
       "abc",
       {2},
       "a",
       "number of indices from operation (3) does not match dimension of input A descriptor (2) \"f\""},
      {{2, 2},
       "ab",
       {2},
       "ab",
       "number of indices from operation (2) does not match dimension of output descriptor (1) \"f\""},
      {{2, 3}, "aa", {2}, "a", "index 'a' appears multiple times on left-hand side, but with different sizes"},
      {{2}, "a", {2, 3}, "aa", "index 'a' appears multiple times on right-hand side, but with different sizes"},
      {{2, 3},
       "ab",
       {3, 5},
       "ba",
       "'a', index 0 of input has size 2 and index 1 of output has size 5, but sizes are required to match"}};
  for (const auto& c : cases) {
    // A new capture for each case, so a message can't be matched by the text of an earlier one.
    test::LogCapture log;
    const VELTNDArrayDescriptor in = descriptor(VELTDataTypeFloat32, c.in, nullptr),
                                out = descriptor(VELTDataTypeFloat32, c.out, nullptr);
    EXPECT_EQ(create_copysum_filter("f", {.name = "x", .indices = c.in_indices, .descriptor = &in},
                                    {.name = "y", .indices = c.out_indices, .descriptor = &out}),
              nullptr);
    const std::string message = log.take();
    EXPECT_NE(message.find(c.message), std::string::npos) << message;
  }
}

// The input holds its own offsets, with strides 1, 2 and 6. Wildcards of different lengths are
// aligned at the side of the written index, or at the last dimension if there is none.
TEST(CopyFilter, WildcardsPairFromTheWrittenIndicesOutwards) {
  std::vector<float> in(24), out(24);
  std::iota(in.begin(), in.end(), 0.0f);
  const auto result = [&](const char* in_indices, const char* out_indices, const std::vector<size_t>& sizes) {
    const VELTNDArrayDescriptor x = descriptor(VELTDataTypeFloat32, {2, 3, 4}, nullptr),
                                y = descriptor(VELTDataTypeFloat32, sizes, nullptr);
    copysum_filter* const filter = create_copysum_filter("f", {.name = "x", .indices = in_indices, .descriptor = &x},
                                                         {.name = "y", .indices = out_indices, .descriptor = &y});
    EXPECT_EQ(apply_copysum_filter(*filter, 1, in.data(), 0, out.data(), 0), 0);
    destroy_copysum_filter(filter);
    // Element 1 tells which dimension was summed: 1 + 7 + 13 + 19 steps by 6 through the last one,
    // 2 + 3 by 1 through the first.
    return out[1];
  };
  EXPECT_EQ(result("*b", "*", {2, 3}), 1 + 7 + 13 + 19);           // sums the last dimension
  EXPECT_EQ(result("*", "*", {3, 4}), 2 + 3);                      // sums the first one
  EXPECT_EQ(result("a*", "*", {3, 4}), 2 + 3);
}

// An output stride of 0 adds all batch items.
TEST(CopyFilter, LongSumsOfABatchAreExact) {
  constexpr size_t batch = 1000, length = 1000;
  std::vector<float> x(batch * length * 2, 0.1f), sums(2, 5);
  const VELTNDArrayDescriptor in = descriptor(VELTDataTypeFloat32, {2, length}, nullptr),
                              out = descriptor(VELTDataTypeFloat32, {2, 1}, nullptr);
  // Without beta the old 5 must vanish, but only the first item may overwrite, as the rest of the
  // batch adds to it. Each sum is then 2 * 0.1 * 10^6 = 200,000. The second pass adds as much
  // again, so the ratio is 1 + beta.
  for (const float beta : {0.0f, 1.0f}) {
    copysum_filter* const filter =
        create_copysum_filter("f", {.name = "x", .indices = "*", .descriptor = &in},
                              {.name = "y", .indices = "*", .descriptor = &out}, {.alpha = 2, .beta = beta});
    ASSERT_EQ(apply_copysum_filter(*filter, batch, x.data(), 2 * length, sums.data(), 0), 0);
    for (const float sum : sums) EXPECT_NEAR(sum / (0.2f * batch * length), 1 + beta, 5e-5f);
    destroy_copysum_filter(filter);
  }
}

// --- Gradients -----------------------------------------------------------------------------------------------

TEST(CopyFilter, GradientOfABroadcastSums) {
  // Each input element was copied to four outputs, so its gradient is alpha times the sum of
  // theirs: 2 * (1 + 2 + 3 + 4) = 20. The old 10, 20, 30 must not show up in the first result.
  std::vector<float> x(3), y(12), dx{10, 20, 30}, dy(12);
  std::iota(dy.begin(), dy.end(), 1.0f);
  const VELTNDArrayDescriptor in = descriptor(VELTDataTypeFloat32, {1, 3}, x.data()),
                              out = descriptor(VELTDataTypeFloat32, {4, 3}, y.data());
  copysum_filter* const filter = create_copysum_filter("f", {.name = "x", .indices = "*", .descriptor = &in},
                                                       {.name = "y", .indices = "*", .descriptor = &out}, {.alpha = 2});
  VELTNDArrayDescriptor in_delta = in, out_delta = out;
  in_delta.data = dx.data();
  out_delta.data = dy.data();
  ASSERT_EQ(apply_copysum_backward(*filter, 1, &in_delta, 0, &out_delta, 0), 0);
  EXPECT_EQ(dx, (std::vector<float>{20, 52, 84}));
  // The flag on the input gradient makes the second call add the same values, which doubles them.
  in_delta.flags = VELTNDArrayFlagBackpropAccumulate;
  ASSERT_EQ(apply_copysum_backward(*filter, 1, &in_delta, 0, &out_delta, 0), 0);
  EXPECT_EQ(dx, (std::vector<float>{40, 104, 168}));
  destroy_copysum_filter(filter);
}

// --- Copy and transpose --------------------------------------------------------------------------------------

template <class T>
int copy(const std::vector<size_t>& out_sizes, std::vector<T>& y, const std::vector<size_t>& in_sizes,
         std::vector<T>& x) {
  // Destination comes before source, as in VELTCopy. The status is returned unchecked, so that
  // tests can also expect errors.
  const VELTNDArrayDescriptor dest = descriptor(data_type_of<T>, out_sizes, y.data()),
                              src = descriptor(data_type_of<T>, in_sizes, x.data());
  return VELTCopy(&dest, &src, nullptr);
}

// The input is four rows of three. An output size of 1 sums that dimension: 1 + 2 + 3 = 6 within a
// row, 1 + 4 + 7 + 10 = 22 across rows. An input size of 1 repeats it.
TEST(Copy, BroadcastsAndSums) {
  test::LogCapture log;
  std::vector<float> x(12), sums(4, -1), rows(3, -1), broadcast(12, -1);
  std::iota(x.begin(), x.end(), 1.0f);
  ASSERT_EQ(copy({1, 4}, sums, {3, 4}, x), 0);
  EXPECT_EQ(sums, (std::vector<float>{6, 15, 24, 33}));
  ASSERT_EQ(copy({3, 1}, rows, {3, 4}, x), 0);
  EXPECT_EQ(rows, (std::vector<float>{22, 26, 30}));
  ASSERT_EQ(copy({3, 4}, broadcast, {1, 4}, sums), 0);
  EXPECT_EQ(broadcast, (std::vector<float>{6, 6, 6, 15, 15, 15, 24, 24, 24, 33, 33, 33}));
  // Sizes that differ without one of them being 1 give -2; a different number of dimensions gives
  // -1.
  EXPECT_EQ(copy({3, 2}, broadcast, {3, 4}, x), -2);
  EXPECT_EQ(copy({12}, broadcast, {3, 4}, x), -1);
  ASSERT_EQ(copy({0, 4}, broadcast, {0, 4}, x), 0);
  // A sum over no elements is 0 and must be written, replacing the sums from above.
  ASSERT_EQ(copy({1, 4}, sums, {0, 4}, x), 0);
  EXPECT_EQ(sums, (std::vector<float>(4)));
  std::vector<int64_t> int64_values{1, -1, 1ll << 40}, int64_copy(3);
  ASSERT_EQ(copy({3}, int64_copy, {3}, int64_values), 0);
  EXPECT_EQ(int64_copy, int64_values);
}

// An fp32 sum of so many equal elements would have an error of 1 %.
TEST(Copy, LongSumsAreExact) {
  constexpr size_t length = 1 << 20;
  std::vector<float> x(2 * length, 0.1f), sums(2);
  // Sums adjacent elements when true, and every second element when false, so both directions of a
  // long sum are covered.
  for (const bool by_rows : {false, true}) {
    const std::vector<size_t> in_sizes = by_rows ? std::vector{length, 2ul} : std::vector{2ul, length},
                              out_sizes = by_rows ? std::vector{1ul, 2ul} : std::vector{2ul, 1ul};
    ASSERT_EQ(copy(out_sizes, sums, in_sizes, x), 0);
    for (const float sum : sums) EXPECT_NEAR(sum / length, 0.1f, 1e-5f) << by_rows;
  }
}

TEST(Copy, Refusals) {
  test::LogCapture log;
  float data[6] = {};
  VELTNDArrayDescriptor x = descriptor(VELTDataTypeFloat32, {2, 3}, data), y = x;
  EXPECT_EQ(VELTCopy(nullptr, &x, nullptr), -1);
  EXPECT_EQ(VELTTranspose(&y, nullptr, 0, 1, nullptr), -1);
  // Null descriptors are refused without a message, unlike the bad axis below.
  EXPECT_EQ(log.take(), "");
  EXPECT_EQ(VELTTranspose(&y, &x, 0, 2, nullptr), -1);
  EXPECT_NE(log.take().find("(axes: 0, 2) dimension of tensor is 2"), std::string::npos);
  y.data = nullptr;
  EXPECT_EQ(VELTCopy(&y, &x, nullptr), -3);
  // y still has no data here, yet the result is -2 and not -3: the number of dimensions is checked
  // first. Axis 14 exists in 15 dimensions, so the transposition is refused for the same reason.
  x.layout = y.layout = 0xf8000;                     // 15 dimensions
  EXPECT_EQ(VELTCopy(&y, &x, nullptr), -2);
  EXPECT_EQ(VELTTranspose(&y, &x, 0, 14, nullptr), -2);
}

// Copies between row-major and column-major matrices keep the indices of elements, whatever the size.
TEST(Copy, MatrixLayoutsMeetIndexByIndex) {
  // In a square matrix a mistaken transposition would pass every check of sizes and show only in
  // the values, which are therefore all different.
  for (size_t n : {5, 300}) {
    std::vector<float> x(n * n), y(n * n), z(n * n);
    std::iota(x.begin(), x.end(), 0.0f);
    VELTNDArrayDescriptor rows = descriptor(VELTDataTypeFloat32, {n, n}, x.data()),
                          columns = descriptor(VELTDataTypeFloat32, {n, n}, y.data());
    rows.layout = VELTDataLayoutRowMajorMatrix;
    ASSERT_EQ(VELTCopy(&columns, &rows, nullptr), 0);
    EXPECT_EQ(x, y) << n;
    // The way back writes to a third buffer, so the comparison with x can't succeed on old
    // contents.
    rows.data = z.data();
    ASSERT_EQ(VELTCopy(&rows, &columns, nullptr), 0);
    EXPECT_EQ(x, z) << n;
  }
}

TEST(Copy, TransposesBetweenTypes) {
  std::vector<float> x(6);
  std::iota(x.begin(), x.end(), 0.0f);
  std::vector<half> y(6);
  const VELTNDArrayDescriptor src = descriptor(VELTDataTypeFloat32, {2, 3}, x.data()),
                              dest = descriptor(VELTDataTypeFloat16, {3, 2}, y.data());
  ASSERT_EQ(VELTTranspose(&dest, &src, 1, 0, nullptr), 0);
  // The source has stride 2 for j and the destination stride 3 for i. The values 0 to 5 are exact
  // in fp16, so the conversion doesn't blur the comparison.
  for (size_t i = 0; i < 2; ++i)
    for (size_t j = 0; j < 3; ++j) EXPECT_EQ(to_float(y[j + 3 * i]), x[i + 2 * j]);
}

TEST(Copy, ThreadsChangeNothing) {
  std::mt19937 random(5);
  std::vector<float> x(1000 * 1000);
  // Scales 32 random bits to the range from -2000 to about 2096. With mixed signs and fractions, a
  // sum can depend on the order of its additions.
  for (float& value : x) value = static_cast<float>(random()) * 0x1p-20f - 2000;
  const auto result = [&](size_t threads, const std::vector<size_t>& sizes) {
    std::vector<half> y(x.size());
    const VELTNDArrayDescriptor src = descriptor(VELTDataTypeFloat32, {1000, 1000}, x.data()),
                                dest = descriptor(VELTDataTypeFloat16, sizes, y.data());
    filter_parameters parameters{};
    parameters.thread_count = threads;
    EXPECT_EQ(VELTCopy(&dest, &src, &parameters), 0);
    return y;
  };
  // A plain conversion, then a sum over each of the two dimensions. The sums fill only the first
  // 1000 elements, and the rest stay zero in both results.
  for (const std::vector<size_t>& sizes : {std::vector<size_t>{1000, 1000}, {1, 1000}, {1000, 1}}) {
    const std::vector<half> one_thread = result(1, sizes), eight_threads = result(8, sizes);
    // Compares bits, so even a difference in the last place or in the sign of a zero counts.
    EXPECT_EQ(std::memcmp(one_thread.data(), eight_threads.data(), one_thread.size() * sizeof(half)), 0);
  }
}

}  // namespace
}  // namespace velt
