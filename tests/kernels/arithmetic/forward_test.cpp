// Tests the forward kernels of all builds through their tables.
#include "foundation/element.h"
#include "kernels/arithmetic/kernel_tables.h"
#include "tests/support/each_build.h"
#include "tests/support/elements.h"
#include "tests/support/messages.h"

#include <gmock/gmock.h>

#include <cstring>
#include <numeric>
#include <random>
#include <vector>

namespace velt {
namespace {

using namespace test;

// Indexed by kernel type, such as fp32_kernels or boolean_kernels, in the same order as
// `type_name`. The sizes are in bytes, and the buffers below are byte vectors, so offsets are
// multiplied by them by hand.
constexpr size_t element_size[] = {4, 2, 2, 4, 1};
constexpr const char* type_name[] = {"fp32", "fp16", "bf16", "int32", "bool"};

// The tables of one instruction set. The five references are indexed by element type and then
// searched by function code, while `select` and `mixed_add` point to plain arrays of kernels
// without codes.
struct build {
  const char* name;
  const arithmetic_kernels &unary, &binary, &ternary, &constant, &comparison;
  const arithmetic_kernel *select, *mixed_add;
};
const build all_builds[] = {
    {"sse", sse::unary_kernels, sse::binary_kernels, sse::ternary_kernels, sse::constant_kernels,
     sse::comparison_kernels, sse::select_kernels, sse::mixed_add_kernels},
    {"avx", avx::unary_kernels, avx::binary_kernels, avx::ternary_kernels, avx::constant_kernels,
     avx::comparison_kernels, avx::select_kernels, avx::mixed_add_kernels},
    {"avx512", avx512::unary_kernels, avx512::binary_kernels, avx512::ternary_kernels, avx512::constant_kernels,
     avx512::comparison_kernels, avx512::select_kernels, avx512::mixed_add_kernels}};
// check_runs takes the name for kernels[isa] from builds[isa], so this list must keep the same
// instruction sets in the same order as test::get_runnable_tables, which find_in_each_build uses.
const auto builds = test::get_runnable_rows(all_builds);

// Searches the rows of one element type from the front. It answers null for a code that the type
// lacks; the tests here use the result without a check, so they may ask only for codes which each
// runnable build has.
const arithmetic_kernel* find_kernel(const arithmetic_kernels& kernels, size_t type, uint32_t code) {
  for (const auto& row : kernels[type])
    if (row.code == code) return &row.kernel;
  return nullptr;
}

using bytes = std::vector<unsigned char>;

// Returns random elements: any bit patterns, and many ordinary values. Only one input may have NaNs, because an
// operation on two NaNs may return either of them.
bytes random_elements(size_t type, size_t n, unsigned seed, bool with_nan) {
  // The seed alone decides the data, so a failure can be repeated. `random` gives 32 bits a call,
  // enough for the widest element.
  std::mt19937 random(seed);
  bytes data(n * element_size[type]);
  for (size_t i = 0; i < n; ++i) {
    uint32_t bits = random();
    // About half of the booleans are zero. The others are random bytes rather than 1, because a
    // kernel must accept any nonzero byte as true.
    if (type == boolean_kernels) {
      // With `with_nan`, about a quarter of the elements keep their random bits, which may be
      // NaNs, infinities or subnormals. Without it each element takes the branch below and is
      // finite.
      bits = random() % 2 ? random() : 0;
    } else if (random() % 4 || !with_nan) {
      // Scales a signed 32-bit integer by 2^-24 to 2^-35. At the large end 2^31 becomes 128, at
      // the small end 0.0625, so the magnitudes spread over several powers of two and are in range
      // for fp16 as well.
      const float x = std::ldexp(static_cast<float>(static_cast<int32_t>(bits)), -static_cast<int>(random() % 12) - 24);
      bits = type == fp16_kernels   ? to_half(x).bits
             : type == bf16_kernels ? to_bf16(x).bits
                                    : std::bit_cast<uint32_t>(x);
      // For int32 the scaled value is cut to an integer of at most 128 in magnitude, which
      // replaces the fp32 bits chosen just above. Small operands make zeros and equal values
      // frequent.
      if (type == int32_kernels) bits = static_cast<uint32_t>(static_cast<int32_t>(x));
    }
    // Copies the first bytes of `bits`, which on little-endian x86 are the low ones. That is where
    // the 16-bit encodings are.
    std::memcpy(&data[i * element_size[type]], &bits, element_size[type]);
  }
  return data;
}

// Checks that `compute_runs` stores the same bits as a call of `compute_elements` for each run. The output overwrites
// input `overwritten_input`, unless this is `no_input`.
constexpr size_t no_input = 2;
// Bit j of `broadcast_mask` says that input j supplies one element for a whole run. `types` must
// have at least two entries, since the loop over runs reads types[0] and types[1]; a third source
// is always null.
void check_run_loop(const arithmetic_kernel& kernel, unsigned broadcast_mask, size_t n, const bytes (&in)[3],
                    const std::vector<size_t>& types, size_t out_size, size_t overwritten_input) {
  // The guard bytes after the last result stay 0xa5 unless the kernel writes too far. The final
  // comparison covers them because it takes the whole buffer.
  constexpr size_t run_count = 3, guard_size = 64;
  const size_t result_size = run_count * n * out_size;
  bytes results(result_size + guard_size, 0xa5);
  const void* sources[] = {in[0].data(), in[1].data(), nullptr};
  // Steps from one run to the next, in elements: first the output, then each input. The output
  // runs are adjacent, while the input runs overlap. With n = 130, the last run of input 1 starts
  // at element 2 * 5 = 10 and ends at 140, exactly the length that check_runs generates, so a
  // longer run or a larger step needs longer inputs.
  std::array<ptrdiff_t, 3> strides{static_cast<ptrdiff_t>(n), 3, 5};
  if (overwritten_input != no_input) {
    const bytes& input = in[overwritten_input];
    // An input can be overwritten only if its elements are as large as the results, and if it has
    // enough of them for three adjacent runs. With 140 elements that holds up to n = 46; longer
    // runs are skipped here and are checked with a separate output.
    if (element_size[types[overwritten_input]] != out_size || result_size > input.size()) return;
    // The output buffer starts as a copy of the input, and the kernel reads the input from there.
    // The step becomes that of the output, so that each run overwrites the very elements it has
    // read, and not those of a later run.
    std::copy_n(input.begin(), result_size, results.begin());
    sources[overwritten_input] = results.data();
    strides[overwritten_input + 1] = strides[0];
  }
  // Copied before any kernel runs, so both buffers have the same guard bytes.
  bytes expected = results;
  for (size_t run = 0; run < run_count; ++run) {
    // The reference reads from `in`, which is never written, even when the tested call works in
    // place. It uses the changed strides, so both calls see the same elements.
    const void* run_sources[3] = {};
    for (size_t j = 0; j < 2; ++j)
      run_sources[j] = &in[j][run * static_cast<size_t>(strides[j + 1]) * element_size[types[j]]];
    kernel.compute_elements[broadcast_mask](&expected[run * n * out_size], run_sources, n);
  }
  kernel.compute_runs[broadcast_mask](results.data(), sources, n, run_count, strides.data());
  ASSERT_EQ(results, expected) << "n " << n << ", broadcast " << broadcast_mask << ", overwrites " << overwritten_input;
}

void check_run_loops(const arithmetic_kernel& kernel, const bytes (&in)[3], const std::vector<size_t>& types,
                     size_t out_size) {
  // Tries each combination of broadcast inputs for which the kernel has a loop over runs; a null
  // entry means that it has none.
  for (unsigned broadcast_mask = 0; broadcast_mask < std::size(kernel.compute_runs); ++broadcast_mask) {
    if (!kernel.compute_runs[broadcast_mask]) continue;
    for (size_t n = arithmetic_kernel::min_looped_run_length; n <= 130; ++n)
      for (size_t j = 0; j <= no_input; ++j) {
        // A broadcast input has one element per run, so a run of results cannot take its place.
        // For j == no_input this tests bit 2, which is clear in masks below 4, so the case with a
        // separate output is checked too.
        const bool is_broadcast = (broadcast_mask >> j & 1) != 0;
        if (!is_broadcast) check_run_loop(kernel, broadcast_mask, n, in, types, out_size, j);
      }
  }
}

// Checks that a result depends only on its inputs: not on its position, the length of the run (from four elements on),
// alignment, or whether the output overwrites an input. All builds must return the same bits.
void check_runs(std::vector<size_t> types, size_t out_type, uint32_t code,
                const std::vector<const arithmetic_kernel*>& kernels, unsigned constant_operands = 0) {
  // Length 140 leaves room for several of the widest vectors plus a remainder, and is what the
  // strides in check_run_loop rely on.
  const size_t input_count = types.size(), size = element_size[out_type], max_length = 140;
  bytes in[3], expected;
  const void* sources[3] = {};
  for (size_t j = 0; j < input_count; ++j) {
    // Each input has its own seed, as equal inputs would hide swapped operands. Input 0 is the one
    // that may have NaNs. The data are made once and shared by all kernels, so that their results
    // can be compared.
    in[j] = random_elements(types[j], max_length, code + static_cast<unsigned>(j), j == 0);
    sources[j] = in[j].data();
  }
  // The mask with a bit for each input that may be broadcast. Two ordinary inputs give 3, so the
  // loop below tries masks 0, 1 and 2, and 3 is left for the check of single elements. Constant
  // operands are single elements anyway, so with them just input 0 counts and the mask is 1.
  const unsigned all_broadcast = (1u << (constant_operands ? 1 : input_count)) - 1;
  for (size_t isa = 0; isa < kernels.size(); ++isa) {
    // Names the type of the last input, because the result of a comparison is boolean whatever it
    // compares, and the first input of a select is its boolean condition.
    SCOPED_TRACE(testing::Message() << builds[isa].name << " " << type_name[types.back()] << " code " << code);
    const arithmetic_kernel* kernel = kernels[isa];
    for (unsigned broadcast_mask = 0; broadcast_mask < all_broadcast; ++broadcast_mask) {
      // The longest run is the reference for this mask: each shorter run must give a prefix of it.
      bytes full_run(max_length * size);
      kernel->compute_elements[broadcast_mask](full_run.data(), sources, max_length);
      // The first build sets `expected` and the later ones must match it bit for bit. The results
      // with broadcast inputs differ from these, so they are compared within one build.
      if (broadcast_mask == 0) {
        if (expected.empty()) expected = full_run;
        ASSERT_EQ(full_run, expected);
      }
      // Takes each length from 4 to 40, to meet every remainder after whole vectors, and then
      // steps of 7 up to 138 to save time.
      for (size_t n = 4; n <= max_length; n += n < 40 ? 1 : 7)
        for (size_t shift = 0; shift < 3; ++shift) {
          // The buffer has eight spare elements, so at shift 2 there are two before the run and
          // six after it. Comparing whole buffers shows a write on either side as well as a wrong
          // result.
          bytes separate((n + 8) * size, 0xa5), expected_buffer = separate;
          std::memcpy(&expected_buffer[shift * size], full_run.data(), n * size);
          kernel->compute_elements[broadcast_mask](&separate[shift * size], sources, n);
          ASSERT_EQ(separate, expected_buffer) << "n " << n << " still " << broadcast_mask;
          for (size_t j = 0; j < input_count; ++j) {
            // Skips inputs that cannot share memory with the output: those with a single element,
            // broadcast or constant, and those whose elements have another size than the results.
            if ((broadcast_mask | constant_operands) >> j & 1 || element_size[types[j]] != size) continue;
            // Works on a copy, since later lengths and builds need the original input.
            bytes in_place = in[j];
            const void* in_place_sources[] = {sources[0], sources[1], sources[2]};
            in_place_sources[j] = in_place.data();
            kernel->compute_elements[broadcast_mask](in_place.data(), in_place_sources, n);
            // Compares the first n elements only; those behind them still hold the input.
            ASSERT_EQ(0, std::memcmp(in_place.data(), full_run.data(), n * size)) << "in place, n " << n;
          }
        }
      // A run of no elements must leave the output alone.
      bytes empty_run(8, 0xa5);
      kernel->compute_elements[broadcast_mask](empty_run.data(), sources, 0);
      ASSERT_EQ(empty_run, bytes(8, 0xa5));
    }
    // Single elements: one at a time, broadcast and strided.
    bytes single_results(max_length * size), strided(2 * max_length * size), fill(3 * size);
    for (size_t i = 0; i < max_length; ++i) {
      const void* single_sources[3] = {};
      // Constant operands stay at their first element, while the other inputs move on to element
      // i.
      for (size_t j = 0; j < input_count; ++j)
        single_sources[j] = constant_operands >> j & 1 ? sources[j] : &in[j][i * element_size[types[j]]];
      kernel->compute_elements[0](&single_results[i * size], single_sources, 1);
      // With every input broadcast, the kernel fills a run with one result. The three copies must
      // equal the result of the single element, except for tanh, for which this comparison is left
      // out.
      kernel->compute_elements[all_broadcast](fill.data(), single_sources, 3);
      for (size_t k = 0; k < 3 && code != VELTArithmeticTanh; ++k)
        ASSERT_EQ(0, std::memcmp(&fill[k * size], &single_results[i * size], size)) << i;
    }
    // The first number is the step of the output, the second that of the inputs. {2, 1} spreads
    // 140 results over 280 places, which is why `strided` has twice the length; {1, 2} reads every
    // second input, so just 70 results fit.
    for (const auto& step_pair : {std::array<ptrdiff_t, 2>{2, 1}, {1, 2}}) {
      const ptrdiff_t stride[] = {step_pair[0], step_pair[1], step_pair[1], step_pair[1]},
                      n = static_cast<ptrdiff_t>(max_length) / step_pair[1];
      kernel->compute_strided(strided.data(), sources, static_cast<size_t>(n), stride);
      for (ptrdiff_t i = 0; i < n; ++i) {
        // Result i is at i * step_pair[0] in the output and belongs to input i * step_pair[1]. For
        // {1, 2} and i = 69, that is element 69 of the output and single result 138.
        const auto *actual = strided.data() + i * step_pair[0] * ptrdiff_t(size),
                   *expected_element = single_results.data() + i * step_pair[1] * ptrdiff_t(size);
        ASSERT_EQ(0, std::memcmp(actual, expected_element, size)) << i << ' ' << step_pair[0];
      }
    }
    check_run_loops(*kernel, in, types, size);
    // Kernels without this function are done here. Nothing may follow the scatter check in this
    // loop, or it would be skipped for them.
    if (!kernel->scatter_update) continue;
    std::vector<ptrdiff_t> positions(max_length);
    // The positions are 0, 1, 2 and so on, so element i of the copy of input 0 is combined with
    // element i of input 1. The outcome must equal the single results, though it is written over
    // the first operand.
    std::iota(positions.begin(), positions.end(), 0);
    bytes scattered = in[0];
    kernel->scatter_update(scattered.data(), positions.data(), sources[1], 1, max_length);
    ASSERT_EQ(0, std::memcmp(scattered.data(), single_results.data(), max_length * size));
  }
}

// Lets `select` choose one kernel from the table of each runnable build, and keeps their order,
// which check_runs needs for the names. The pointers refer into the tables, so `select` must take
// its argument by reference, as the lambdas below do.
template <class Table, class Find>
std::vector<const arithmetic_kernel*> find_in_each_build(const velt::builds<Table>& tables, Find&& select) {
  std::vector<const arithmetic_kernel*> rows;
  for (const Table* table : test::get_runnable_tables(tables)) rows.push_back(select(*table));
  return rows;
}

TEST(ArithmeticKernels, ResultsDependOnNothingButTheirInputs) {
  for (size_t type = 0; type < kernel_type_count; ++type) {
    // `inputs` counts only for functions without constants; for the others the count follows from
    // the code. This is why constant_kernels can be passed with 0.
    const auto check_table = [&](const velt::builds<arithmetic_kernels>& tables, size_t inputs, size_t out) {
      // The codes come from the sse table, and the other runnable builds must have each of them. A
      // function that is missing in sse but present elsewhere would not be tried.
      for (const auto& row : tables.sse[type]) {
        // Codes from 10000 on take constants after the first input: two for clip, its lower and
        // upper bound, and one for the others. The mask 6 has bits 1 and 2 set, which marks both
        // of these operands as constant.
        const bool has_constants = row.code >= 10000;
        check_runs(
            std::vector<size_t>(has_constants ? (row.code == VELTArithmeticClip ? 3 : 2) : inputs, type), out, row.code,
            find_in_each_build(tables, [&](const auto& kernels) { return find_kernel(kernels, type, row.code); }),
            has_constants ? 6 : 0);
      }
    };
    check_table(unary_kernels, 1, type);
    check_table(binary_kernels, 2, type);
    check_table(ternary_kernels, 3, type);
    check_table(constant_kernels, 0, type);
    check_table(comparison_kernels, 2, boolean_kernels);
  }
  // The bits of the row number give the types of a mixed addition: bit 0 the result, bit 1 the
  // first input, bit 2 the second, each fp16 if set and fp32 if not. Row 5, for example, adds fp32
  // and fp16 into fp16.
  for (size_t i = 0; i < 8; ++i)
    check_runs({i & 2 ? fp16_kernels : fp32_kernels, i & 4 ? fp16_kernels : fp32_kernels},
               i & 1 ? fp16_kernels : fp32_kernels, VELTArithmeticAdd,
               find_in_each_build(mixed_add_kernels, [&](const auto& kernels) { return &kernels[i]; }));
  // The select kernels are in the order of element sizes 1, 2 and 4, tried here with bool, fp16
  // and fp32. The first input is the condition.
  for (size_t i = 0; i < 3; ++i) {
    const size_t type = i == 0 ? boolean_kernels : i == 1 ? fp16_kernels : fp32_kernels;
    check_runs({boolean_kernels, type, type}, type, VELTArithmeticSelect,
               find_in_each_build(select_kernels, [&](const auto& kernels) { return &kernels[i]; }));
  }
}

// Returns the bits of x in an element type.
uint32_t to_bits(size_t type, float x) {
  // The 16-bit encodings are in the low half of the result and the high half is zero; check_value
  // relies on this when it compares.
  return type == fp16_kernels ? to_half(x).bits : type == bf16_kernels ? to_bf16(x).bits : std::bit_cast<uint32_t>(x);
}

// One call with its expected results, which are written in fp32 and rounded to the tested type by
// expect_value. Functions of one input ignore `b`.
struct value_case {
  uint32_t code;
  float a, b;
  float single_result, run_result;  // results for a run of one element, and for each element of a longer run
};

// Distinguishes signed zeros, but not NaNs.
void expect_value(size_t type, uint32_t actual, float expected) {
  // NaN is the one value that differs from itself. If it is expected, any NaN will do, whatever
  // its sign and payload; other values must match in all their bits.
  if (expected == expected) {
    EXPECT_EQ(actual, to_bits(type, expected)) << "expected " << expected;
    return;
  }
  const float x = type == fp16_kernels   ? to_float(half{static_cast<uint16_t>(actual)})
                  : type == bf16_kernels ? to_float(bf16{static_cast<uint16_t>(actual)})
                                         : std::bit_cast<float>(actual);
  EXPECT_TRUE(x != x) << x;
}

// Fills whole runs with the same operands and looks at the last element, which falls into the
// remainder when the length is no multiple of the vector size: 5 is 4 + 1, and 17 is 16 + 1.
void check_value(size_t type, const value_case& c) {
  const size_t inputs = arithmetic_function_input_count(c.code);
  for (const build& b : builds)
    for (size_t n : {1, 2, 5, 17}) {
      SCOPED_TRACE(testing::Message() << b.name << " " << type_name[type] << " " << arithmetic_function_name(c.code)
                                      << "(" << c.a << ", " << c.b << "), n " << n);
      const arithmetic_kernel* kernel = find_kernel(inputs == 1 ? b.unary : b.binary, type, c.code);
      // Four bytes an element are enough for every type, so the size need not depend on `type`.
      bytes in[2], out(n * 4);
      for (size_t j = 0; j < 2; ++j)
        for (size_t i = 0; i < n; ++i) {
          const uint32_t bits = to_bits(type, j ? c.b : c.a);
          in[j].insert(in[j].end(), reinterpret_cast<const unsigned char*>(&bits),
                       reinterpret_cast<const unsigned char*>(&bits) + element_size[type]);
        }
      const void* sources[] = {in[0].data(), in[1].data()};
      kernel->compute_elements[0](out.data(), sources, n);
      // Starts at zero because a 16-bit result fills just half of it, and to_bits leaves the other
      // half zero.
      uint32_t last = 0;
      std::memcpy(&last, &out[(n - 1) * element_size[type]], element_size[type]);
      expect_value(type, last, n == 1 ? c.single_result : c.run_result);
    }
}

TEST(ArithmeticKernels, GiveTheSameValuesInEveryFloatingType) {
  // Where the last two columns differ, a single element and a run disagree on special values.
  // Single elements return `a` from min(3, nan) and min(0, -0), runs return `b`; a NaN in `a`
  // gives `b` in both. The runs of rsqrt and recip lose the sign or value at the limits: recip(-0)
  // is inf instead of -inf, and recip(inf) is NaN instead of 0.
  const value_case cases[] = {
      {VELTArithmeticSqrt, -0.0f, 0, -0.0f, -0.0f},
      {VELTArithmeticSqrt, -1, 0, nan, nan},
      {VELTArithmeticSqrt, inf, 0, inf, inf},
      {VELTArithmeticRsqrt, 0, 0, inf, inf},
      {VELTArithmeticRsqrt, -0.0f, 0, -inf, nan},
      {VELTArithmeticRsqrt, inf, 0, 0, nan},
      {VELTArithmeticRsqrt, -4, 0, nan, nan},
      {VELTArithmeticRsqrt, 16, 0, 0.25f, 0.25f},
      {VELTArithmeticCeil, -0.5f, 0, -0.0f, -0.0f},
      {VELTArithmeticFloor, -0.5f, 0, -1, -1},
      {VELTArithmeticFloor, -0.0f, 0, -0.0f, -0.0f},
      {VELTArithmeticRound, 0.5f, 0, 0, 0},
      {VELTArithmeticRound, 1.5f, 0, 2, 2},
      {VELTArithmeticRound, 2.5f, 0, 2, 2},
      {VELTArithmeticRound, -0.5f, 0, -0.0f, -0.0f},
      {VELTArithmeticRound, -2.5f, 0, -2, -2},
      {VELTArithmeticAbs, -0.0f, 0, 0, 0},
      {VELTArithmeticNegate, 0, 0, -0.0f, -0.0f},
      {VELTArithmeticSign, -0.0f, 0, -0.0f, 0},
      {VELTArithmeticSign, -3, 0, -1, -1},
      {VELTArithmeticSign, -nan, 0, -1, -1},
      {VELTArithmeticRecip, 0, 0, inf, inf},
      {VELTArithmeticRecip, -0.0f, 0, -inf, inf},
      {VELTArithmeticRecip, inf, 0, 0, nan},
      {VELTArithmeticSquare, -3, 0, 9, 9},
      {VELTArithmeticSquare, -0.0f, 0, 0, 0},
      {VELTArithmeticSub, 1, 3, -2, -2},
      {VELTArithmeticDiv, 1, 4, 0.25f, 0.25f},
      {VELTArithmeticDiv, 1, -0.0f, -inf, -inf},
      {VELTArithmeticSub, -0.0f, 0, -0.0f, -0.0f},
      {VELTArithmeticMulNoNaN, nan, 0, 0, 0},
      {VELTArithmeticMulNoNaN, -5, -0.0f, 0, 0},
      {VELTArithmeticMulNoNaN, 0, nan, nan, nan},
      {VELTArithmeticMulNoNaN, inf, 2, inf, inf},
      {VELTArithmeticDivNoNaN, 1, 0, 0, 0},
      {VELTArithmeticDivNoNaN, nan, -0.0f, 0, 0},
      {VELTArithmeticDivNoNaN, -6, 3, -2, -2},
      {VELTArithmeticDivNoNaN, 1, nan, nan, nan},
      {VELTArithmeticMin, nan, 3, 3, 3},
      {VELTArithmeticMin, 3, nan, 3, nan},
      {VELTArithmeticMin, 0, -0.0f, 0, -0.0f},
      {VELTArithmeticMin, -0.0f, 0, -0.0f, 0},
      {VELTArithmeticMin, 1, 2, 1, 1},
      {VELTArithmeticMax, nan, 3, 3, 3},
      {VELTArithmeticMax, 3, nan, 3, nan},
      {VELTArithmeticMax, 0, -0.0f, 0, -0.0f},
      {VELTArithmeticMax, 1, 2, 2, 2},
      {VELTArithmeticFloorDiv, 7, 2, 3, 3},
      {VELTArithmeticFloorDiv, -7, 2, -4, -4},
      {VELTArithmeticFloorDiv, 7, -2, -4, -4},
      {VELTArithmeticFloorDiv, -7, -2, 3, 3},
      {VELTArithmeticFloorDiv, -0.5f, 2, -1, -1},
      {VELTArithmeticFloorDiv, -0.0f, 5, -0.0f, -0.0f},
      {VELTArithmeticFloorDiv, 1, 0, inf, inf},
      {VELTArithmeticFloorDiv, 0, 0, nan, nan},
      {VELTArithmeticFloorDiv, -1, inf, -0.0f, -0.0f},
      {VELTArithmeticFloorDiv, inf, 2, inf, inf},
      {VELTArithmeticFloorDiv, 0, -1, -0.0f, -0.0f},
      {VELTArithmeticTruncDiv, -7, 2, -3, -3},
      {VELTArithmeticTruncDiv, 7, -2, -3, -3},
      {VELTArithmeticTruncDiv, -1, 2, -0.0f, -0.0f},
      {VELTArithmeticTruncDiv, 1, 0, inf, inf},
      {VELTArithmeticTruncDiv, 0, -3, -0.0f, -0.0f},
      {VELTArithmeticTruncRemainder, 7, -2, 1, 1},
      {VELTArithmeticTruncRemainder, -7, 2, -1, -1},
      {VELTArithmeticTruncRemainder, -6, 3, 0, 0},
      {VELTArithmeticTruncRemainder, -0.0f, 5, 0, 0},
      {VELTArithmeticTruncRemainder, 5, 0, nan, nan},
      {VELTArithmeticTruncRemainder, 5, inf, nan, nan},
      {VELTArithmeticTruncRemainder, 5.5f, 2, 1.5f, 1.5f},
      {VELTArithmeticPow, 2, 3, 8, 8},
      {VELTArithmeticPow, 4, 0.5f, 2, 2},
      {VELTArithmeticPow, 3, 2, 9, 9},
      {VELTArithmeticPow, 10, 2, 100, 100},
      {VELTArithmeticPow, 0.5f, 200, 0, 0},
      {VELTArithmeticPow, 2, 200, inf, inf},
      {VELTArithmeticPow, -0.0f, 3, -0.0f, -0.0f},
      {VELTArithmeticPow, -0.0f, -3, -inf, -inf},
      {VELTArithmeticPow, -0.0f, -0.5f, inf, inf},
      {VELTArithmeticPow, 0, -inf, inf, inf},
      {VELTArithmeticPow, 0, inf, 0, 0},
      {VELTArithmeticPow, 0, 0, 1, 1},
      {VELTArithmeticPow, -inf, 3, -inf, -inf},
      {VELTArithmeticPow, -inf, -3, -0.0f, -0.0f},
      {VELTArithmeticPow, -inf, 0.5f, inf, inf},
      {VELTArithmeticPow, -2, 3, -8, -8},
      {VELTArithmeticPow, -2, 2, 4, 4},
      {VELTArithmeticPow, -2, 0.5f, nan, nan},
      {VELTArithmeticPow, -2, inf, inf, inf},
      {VELTArithmeticPow, -0.5f, inf, 0, 0},
      {VELTArithmeticPow, -1, -inf, 1, 1},
      {VELTArithmeticPow, -1, 2.5f, nan, nan},
      {VELTArithmeticPow, nan, 0, 1, 1},
      {VELTArithmeticPow, 1, nan, 1, 1},
      {VELTArithmeticPow, 2, nan, nan, nan},
      {VELTArithmeticPow, nan, 2, nan, nan},
  };
  // Every case runs in three types, so the operands and results must fit the narrowest of them.
  // pow(0.5, 200), for example, is zero in each.
  for (size_t type : {fp32_kernels, fp16_kernels, bf16_kernels})
    for (const value_case& c : cases) check_value(type, c);
}

// The expected results of the vector functions in runs, bit for bit.
TEST(ArithmeticKernels, VectorFunctionsKeepTheirBits) {
  // Inputs and results are fp32 bit patterns, because many cases are about signs of zero, NaN
  // payloads and neighbouring floats. Exp2 of -149 gives the smallest subnormal, 1, and -150 gives
  // 0. Some functions do not pass NaNs on: exp gives 0 for 0x7fc00000, sinh gives -inf and cosh
  // inf. A change to a kernel that alters one bit of these results fails here.
  const struct {
    uint32_t code, x, expected;
  } cases[] = {
      {VELTArithmeticSin, 0x80000000, 0},
      {VELTArithmeticSin, 0x3fc9034e, 0x3f800001},
      {VELTArithmeticSin, 0x7f7fffff, 0xbf0599b4},
      {VELTArithmeticSin, 0x7f800000, 0xffc00000},
      {VELTArithmeticSin, 0x7f800001, 0x7fc00001},
      {VELTArithmeticCos, 0x80000000, 0x3f800000},
      {VELTArithmeticCos, 0xff7fffff, 0x3f5a5f97},
      {VELTArithmeticCos, 0xff800000, 0xffc00000},
      {VELTArithmeticCos, 0x3f000000, std::bit_cast<uint32_t>(0.87758255f)},
      {VELTArithmeticTan, 0x80000000, 0},
      {VELTArithmeticTan, 0x7f800000, 0xffc00000},
      {VELTArithmeticAsin, 0x3f800000, 0x3fc90fdb},
      {VELTArithmeticAsin, 0xbf800000, 0xbfc90fdb},
      {VELTArithmeticAsin, 0x3f800001, 0x7fc00000},
      {VELTArithmeticAsin, 0xb8d1b716, 0xb8d1b716},
      {VELTArithmeticAsin, 0xff800000, 0x7fc00000},
      {VELTArithmeticAcos, 0x3f800000, 0},
      {VELTArithmeticAcos, 0xbf800000, 0x40490fdb},
      {VELTArithmeticAcos, 0x80000000, 0x3fc90fdb},
      {VELTArithmeticAcos, 0x40000000, 0x7fc00000},
      {VELTArithmeticAcos, 0xffc00000, 0x7fc00000},
      {VELTArithmeticAtan, 0x7f800000, 0x3fc90fdb},
      {VELTArithmeticAtan, 0xdf000001, 0xbfc90fdb},
      {VELTArithmeticAtan, 0xbf800000, 0xbf490fdb},
      {VELTArithmeticAtan, 0x80000001, 0x80000001},
      {VELTArithmeticAtan, 0xff800001, 0xffc00001},
      {VELTArithmeticLog, 0x3f800000, 0},
      {VELTArithmeticLog, 0x807fffff, 0xff800000},
      {VELTArithmeticLog, 0x7f800000, 0x7f800000},
      {VELTArithmeticLog, 0xbf800000, 0x7fc00033},
      {VELTArithmeticLog, 0x7fc00000, 0x7fc00033},
      {VELTArithmeticLog, 0x40000000, std::bit_cast<uint32_t>(0.693147182f)},
      {VELTArithmeticLog, 0x41200000, std::bit_cast<uint32_t>(2.30258512f)},
      {VELTArithmeticSinh, 0x80000000, 0x80000000},
      {VELTArithmeticSinh, 0x00000001, 0},
      {VELTArithmeticSinh, 0x00000003, 4},
      {VELTArithmeticSinh, 0x7fc00000, 0xff800000},
      {VELTArithmeticSinh, 0xff800000, 0xff800000},
      {VELTArithmeticCosh, 0x80000001, 0x3f800000},
      {VELTArithmeticCosh, 0x7fc00000, 0x7f800000},
      {VELTArithmeticCosh, 0xff800000, 0x7f800000},
      {VELTArithmeticTanh, 0x3f800000, std::bit_cast<uint32_t>(0.761594117f)},
      {VELTArithmeticTanh, 0x3eb17217, std::bit_cast<uint32_t>(0.333333164f)},
      {VELTArithmeticTanh, 0x3eb17218, std::bit_cast<uint32_t>(0.333333343f)},
      {VELTArithmeticTanh, 0xffc00000, 0xbf800000},
      {VELTArithmeticAsinh, 0x80000001, 0x80000001},
      {VELTArithmeticAsinh, 0xff800000, 0xff800000},
      {VELTArithmeticAcosh, 0x3f800000, 0},
      {VELTArithmeticAcosh, 0x3f7fffff, 0x7fc00000},
      {VELTArithmeticAcosh, 0x7f800000, 0x7f800000},
      {VELTArithmeticAtanh, 0xbf800000, 0xff800000},
      {VELTArithmeticAtanh, 0x80000001, 0x80000001},
      {VELTArithmeticExp, 0xc2aeac50, 0x007fffe6},
      {VELTArithmeticExp, 0xc2aeac51, 0},
      {VELTArithmeticExp, 0x42b17218, 0x7f800000},
      {VELTArithmeticExp, 0x80000001, 0x3f800000},
      {VELTArithmeticExp, 0x7fc00000, 0},
      {VELTArithmeticExp, 0xff800000, 0},
      {VELTArithmeticExp2, 0xc3150000, 1},
      {VELTArithmeticExp2, 0xc3160000, 0},
      {VELTArithmeticExp2, 0x43000000, 0x7f800000},
      {VELTArithmeticExp2, 0xffc00000, 0},
      {VELTArithmeticExp2, 0x42fe0000, 0x7f000000},
      {VELTArithmeticLog2, 1, 0xc3150000},
      {VELTArithmeticLog2, 0x00800000, 0xc2fc0000},
      {VELTArithmeticLog2, 0x80000000, 0xff800000},
      {VELTArithmeticLog2, 0xff800000, 0x7fc00000},
      {VELTArithmeticLog2, 0x7f800000, 0x7f800000},
      {VELTArithmeticLog2, 0x3f800000, 0},
      {VELTArithmeticErf, 0x80000000, 0x80000000},
      {VELTArithmeticErf, 0xc0800000, 0xbf800000},
      {VELTArithmeticErf, 0x7f800000, 0x3f800000},
  };
  for (const build& b : builds)
    for (const auto& c : cases)
      for (size_t n : {2, 9}) {
        // Starts at two elements, since one element alone may give other bits. Nine are two
        // vectors of four, or one of eight, and a remainder.
        const std::vector<uint32_t> x(n, c.x);
        std::vector<uint32_t> out(n);
        const void* in[] = {x.data()};
        find_kernel(b.unary, fp32_kernels, c.code)->compute_elements[0](out.data(), in, n);
        EXPECT_EQ(out.back(), c.expected)
            << b.name << " " << arithmetic_function_name(c.code) << std::hex << " " << c.x << " gave " << out.back();
      }
}

// Compares runs with the same function in double precision. `max_error` counts units in the last place of `scale`, or
// of the result if that is larger.
TEST(ArithmeticKernels, VectorFunctionsAreAccurate) {
  // `min_x` and `max_x` bound the tested inputs. Their difference must be finite in fp32, which
  // 1e38 - -1e38 still is. With `scale` 0 the error is relative to the result; sin and cos use 1,
  // because near their zeros a small absolute error is large relative to the result.
  const struct {
    uint32_t code;
    double (*exact)(double);
    float min_x, max_x;
    double scale, max_error;
  } cases[] = {
      {VELTArithmeticSin, std::sin, -1e5f, 1e5f, 1, 2},
      {VELTArithmeticSin, std::sin, -1e38f, 1e38f, 1, 2},
      {VELTArithmeticCos, std::cos, -3e7f, 3e7f, 1, 2},
      {VELTArithmeticTan, std::tan, -1.5f, 1.5f, 0, 4},
      {VELTArithmeticAsin, std::asin, -1, 1, 0, 3},
      {VELTArithmeticAcos, std::acos, -1, 1, 0.1, 4},
      {VELTArithmeticAtan, std::atan, -20, 20, 0, 3},
      {VELTArithmeticSinh, std::sinh, -89, 89, 0, 4},
      {VELTArithmeticCosh, std::cosh, -89, 89, 0, 4},
      {VELTArithmeticTanh, std::tanh, -9, 9, 0, 5},
      {VELTArithmeticAsinh, std::asinh, -5000, 5000, 0, 3},
      {VELTArithmeticAcosh, std::acosh, 1, 5000, 0, 3},
      {VELTArithmeticAtanh, std::atanh, -0.999f, 0.999f, 0, 4},
      {VELTArithmeticExp, std::exp, -87, 88, 0, 3},
      {VELTArithmeticExp2, std::exp2, -126, 127, 0, 3},
      {VELTArithmeticLog, std::log, 1e-30f, 1e4f, 0, 2},
      {VELTArithmeticLog2, std::log2, 1e-30f, 1e4f, 0, 3},
      {VELTArithmeticErf, std::erf, -4, 4, 1, 12},
  };
  constexpr size_t n = 4096;
  for (const build& b : builds)
    for (const auto& c : cases) {
      std::vector<float> x(n), y(n);
      // Spreads the inputs evenly, each 0.37 of a step into its interval, which avoids both the
      // ends of the range and round values. For asin the first one is about -0.99982.
      for (size_t i = 0; i < n; ++i) x[i] = c.min_x + (c.max_x - c.min_x) * ((static_cast<float>(i) + 0.37f) / n);
      const void* in[] = {x.data()};
      find_kernel(b.unary, fp32_kernels, c.code)->compute_elements[0](y.data(), in, n);
      double largest_error = 0;
      for (size_t i = 0; i < n; ++i) {
        // The input is exact in double, so the reference has just the error of the double
        // function. The lower limit 1e-30 keeps std::ilogb away from zero.
        const double exact = c.exact(x[i]), size = std::max({std::abs(exact), c.scale, 1e-30});
        // The unit is the distance between floats at `size`: 2^-23 for size 1, so the limit 2 for
        // sin allows an error of 2^-22.
        largest_error = std::max(largest_error, std::abs(y[i] - exact) / std::ldexp(1.0, std::ilogb(size) - 23));
      }
      EXPECT_LE(largest_error, c.max_error)
          << b.name << " " << arithmetic_function_name(c.code) << " up to " << c.max_x;
    }
}

TEST(ArithmeticKernels, PowersAreRightToTheLastBit) {
  std::mt19937 random(1);
  constexpr size_t n = 10000;
  std::vector<float> x(n), y(n), out(n);
  for (size_t i = 0; i < n; ++i) {
    // The random factor is in [-1, 1). Odd elements get a logarithm of up to 88 in magnitude, thus
    // bases over nearly the whole range of fp32; even ones get up to 0.01, thus bases close to 1,
    // where large exponents magnify any error in the logarithm.
    const double logarithm = (random() / 0x1p31 - 1) * (i % 2 ? 88 : 0.01);
    x[i] = static_cast<float>(std::exp(logarithm));
    // Chooses the exponent so that its product with the logarithm is at most 87 in magnitude. The
    // power is then between about e^-87 and e^87, and so a normal float. For a logarithm of 0.01
    // the exponent can reach 8700.
    y[i] = static_cast<float>((random() / 0x1p31 - 1) * 87 / logarithm);
  }
  const void* in[] = {x.data(), y.data()};
  for (const build& b : builds) {
    find_kernel(b.binary, fp32_kernels, VELTArithmeticPow)->compute_elements[0](out.data(), in, n);
    for (size_t i = 0; i < n; ++i) {
      const double exact = std::pow(static_cast<double>(x[i]), static_cast<double>(y[i]));
      // Half a unit is the largest error of a correctly rounded result, so 0.51 leaves the kernel
      // almost no error of its own before the final rounding.
      ASSERT_LE(std::abs(out[i] - exact), 0.51 * std::ldexp(1.0, std::ilogb(exact) - 23))
          << b.name << " pow(" << x[i] << ", " << y[i] << ")";
    }
  }
}

// Groups of eight adjacent cubes have their own algorithm.
TEST(ArithmeticKernels, CubesAreTheirPowers) {
  constexpr size_t n = 1 << 16;
  // Includes NaNs, infinities and subnormals, for which both algorithms must agree as well.
  const bytes x = random_elements(fp32_kernels, n, 5, true);
  std::vector<float> all_cubes(n, 3), mixed_exponents(n, 3);
  // An exponent of 2 at the end of each group of eight means that no group consists of cubes
  // alone, so the second call has to use the general algorithm.
  for (size_t i = 7; i < n; i += 8) mixed_exponents[i] = 2;
  for (const build& b : builds) {
    const arithmetic_kernel& pow = *find_kernel(b.binary, fp32_kernels, VELTArithmeticPow);
    std::vector<uint32_t> cubes(n), powers(n);
    const void *const with_cubes[] = {x.data(), all_cubes.data()}, *const without_cubes[] = {x.data(),
                                                                                             mixed_exponents.data()};
    pow.compute_elements[0](cubes.data(), with_cubes, n);
    pow.compute_elements[0](powers.data(), without_cubes, n);
    // These elements are squares in the second call, so they are taken over from the first. The
    // comparison covers the other seven of each group, as integers, so that equal NaNs count as
    // equal.
    for (size_t i = 7; i < n; i += 8) powers[i] = cubes[i];
    EXPECT_EQ(cubes, powers) << b.name;
  }
}

TEST(ArithmeticKernels, RoundOnceInTheirOwnType) {
  // The smallest positive fp16 number. Half of it is a tie, which rounds to zero with the sign
  // kept, while three quarters of it round up to the number itself.
  const float tiny = 0x1p-24f;
  // Many cases are ties or near ties that a second rounding would get wrong. In fp16, 1 + 3 *
  // 2^-11 is halfway between two numbers and goes to the even one, 1 + 2^-9. In bf16 integers
  // above 256 are two apart, so 7 to the power 3 is 344 instead of 343. The first quotients would
  // round to the next integer in fp32, but floor and truncation must start from the exact
  // quotient.
  const std::pair<size_t, value_case> cases[] = {
      // Quotients that round up to an integer: the exact ones are just below 35 and 41.
      {fp32_kernels, {VELTArithmeticFloorDiv, 238.5009918212890625f, 6.814314365386962890625f, 34, 34}},
      {fp32_kernels, {VELTArithmeticTruncDiv, 238.5009918212890625f, 6.814314365386962890625f, 34, 34}},
      {fp32_kernels,
       {VELTArithmeticTruncRemainder, 238.5009918212890625f, 6.814314365386962890625f, 6.814300537109375f,
        6.814300537109375f}},
      {fp32_kernels, {VELTArithmeticTruncDiv, 113.54402923583984375f, -2.838600635528564453125f, -40, -40}},
      {fp32_kernels, {VELTArithmeticFloorDiv, 113.54402923583984375f, -2.838600635528564453125f, -41, -41}},
      {fp32_kernels,
       {VELTArithmeticTruncRemainder, 113.54402923583984375f, -2.838600635528564453125f, 7.62939453125e-06f,
        7.62939453125e-06f}},
      // Large quotients, such as the phase of a periodic signal.
      {fp32_kernels, {VELTArithmeticTruncRemainder, 1e6f, 6.2831855f, 5.897794f, 5.897794f}},
      {fp32_kernels, {VELTArithmeticTruncRemainder, -1e8f, 3, -1, -1}},
      {fp32_kernels, {VELTArithmeticTruncRemainder, -1e20f, 7, -3, -3}},
      {fp32_kernels, {VELTArithmeticTruncRemainder, 3e38f, 0.001f, 6.62020058e-4f, 6.62020058e-4f}},
      {fp32_kernels, {VELTArithmeticRecip, 0x1p-127f, 0, 0x1p127f, 0x1p127f}},
      {fp16_kernels, {VELTArithmeticAdd, 1, 3 * 0x1p-11f, 1.001953125f, 1.001953125f}},
      {fp16_kernels, {VELTArithmeticAdd, 65504, 16, inf, inf}},
      {fp16_kernels, {VELTArithmeticAdd, 65504, 8, 65504, 65504}},
      {fp16_kernels, {VELTArithmeticMul, -tiny, 0.5f, -0.0f, -0.0f}},
      {fp16_kernels, {VELTArithmeticMul, tiny, 0.75f, tiny, tiny}},
      {fp16_kernels, {VELTArithmeticDiv, 1, 3, 0.333251953125f, 0.333251953125f}},
      {fp16_kernels, {VELTArithmeticFloorDiv, 7.41796875f, 0.00018537044525146484375f, 40000, 40000}},
      {fp16_kernels, {VELTArithmeticTruncRemainder, 4104, 0.300048828125f, 0.232421875f, 0.232421875f}},
      {fp16_kernels, {VELTArithmeticTruncRemainder, 5788, 1.6129016876220703e-4f, -0x1p-11f, -0x1p-11f}},
      {fp16_kernels, {VELTArithmeticTruncRemainder, -360, 1.3887882232666016e-4f, -0x1p-13f, -0x1p-13f}},
      {fp16_kernels, {VELTArithmeticSquare, 256, 0, inf, inf}},
      {fp16_kernels, {VELTArithmeticCeil, 1023.5f, 0, 1024, 1024}},
      {bf16_kernels, {VELTArithmeticAdd, 1, 0x1p-8f, 1, 1}},
      {bf16_kernels, {VELTArithmeticAdd, 1.0078125f, 0x1p-8f, 1.015625f, 1.015625f}},
      {bf16_kernels, {VELTArithmeticFloorDiv, 0x1p-100f, -0x1p100f, -1, -1}},
      {bf16_kernels, {VELTArithmeticFloorDiv, 0x1p23f, 3, 171 * 0x1p14f, 171 * 0x1p14f}},
      {bf16_kernels, {VELTArithmeticTruncRemainder, 223 * 0x1p27f, 185 * 0x1p-9f, 2048, 2048}},
      {bf16_kernels, {VELTArithmeticTruncRemainder, 0x1p30f, 3, 0, 0}},
      {bf16_kernels, {VELTArithmeticPow, 7, 3, 344, 344}},
      {fp16_kernels, {VELTArithmeticPow, 7, 3, 343, 343}},
      {bf16_kernels, {VELTArithmeticPow, 0x1p-127f, 0.5f, 7.6665e-20f, 7.6665e-20f}},
  };
  for (const auto& [type, c] : cases) check_value(type, c);
}

// Functions on bits keep NaN payloads. Single fp16 elements (for negate, runs of less than four) become quiet NaNs.
TEST(ArithmeticKernels, BitFunctionsKeepPayloads) {
  for (const build& b : builds)
    for (size_t n = 1; n < 20; ++n) {
      // In fp16, 0x7d00 is a signalling NaN: its exponent bits are all set and the quiet bit 0x200
      // is clear. The quiet form is 0x7f00, and with the sign set the two are 0xfd00 and 0xff00.
      // The bits thus show whether a kernel flipped signs directly or went through a conversion.
      const std::vector<uint16_t> signalling(n, 0x7d00);
      std::vector<uint16_t> out(n);
      const void* in[] = {signalling.data(), signalling.data()};
      find_kernel(b.unary, fp16_kernels, VELTArithmeticNegate)->compute_elements[0](out.data(), in, n);
      EXPECT_EQ(out.back(), n < 4 ? 0xff00 : 0xfd00) << n;
      find_kernel(b.unary, fp16_kernels, VELTArithmeticAbs)->compute_elements[0](out.data(), in, n);
      EXPECT_EQ(out.back(), n < 2 ? 0x7f00 : 0x7d00) << n;
      // The check of min starts at two elements, where it returns one of its two equal operands
      // unchanged.
      if (n == 1) continue;
      find_kernel(b.binary, fp16_kernels, VELTArithmeticMin)->compute_elements[0](out.data(), in, n);
      EXPECT_EQ(out.back(), 0x7d00) << n;
    }
}

TEST(ArithmeticKernels, IntegersWrapAndNeverTrap) {
  constexpr int32_t least = std::numeric_limits<int32_t>::min(), most = std::numeric_limits<int32_t>::max();
  // Overflow wraps: 46341 squared is 2147488281, which becomes -2147479015. Division by zero gives
  // the largest number for a positive dividend, and the least one otherwise. Negative exponents
  // act like the same bits read as unsigned, so 3 to the power `least` is 1 and 2 to it is 0. Exp2
  // saturates instead, so exp2(31) is `most` while pow(2, 31) is `least`. The numbers `most` and
  // `most - 1` are the same float, so their remainder of 1 shows that fp32 precision is not
  // enough.
  const struct {
    uint32_t code;
    int32_t a, b, expected;
  } cases[] = {
      {VELTArithmeticAdd, most, 1, least},
      {VELTArithmeticSub, least, 1, most},
      {VELTArithmeticMul, 65536, 65536, 0},
      {VELTArithmeticDiv, -7, 2, -3},
      {VELTArithmeticDiv, 7, 0, most},
      {VELTArithmeticDiv, -7, 0, least},
      {VELTArithmeticDiv, 0, 0, least},
      {VELTArithmeticDiv, least, -1, least},
      {VELTArithmeticDivNoNaN, most, most, 1},
      {VELTArithmeticDiv, most, most - 1, 1},
      {VELTArithmeticFloorDiv, -7, 2, -4},
      {VELTArithmeticFloorDiv, 7, -2, -4},
      {VELTArithmeticFloorDiv, -8, 2, -4},
      {VELTArithmeticFloorDiv, -1, 5, -1},
      {VELTArithmeticFloorDiv, most, least, -1},
      {VELTArithmeticFloorDiv, least, -1, least},
      {VELTArithmeticFloorDiv, 3, 0, most},
      {VELTArithmeticTruncRemainder, -7, 2, -1},
      {VELTArithmeticTruncRemainder, 7, -2, 1},
      {VELTArithmeticTruncRemainder, least, -1, 0},
      {VELTArithmeticTruncRemainder, 5, 0, least},
      {VELTArithmeticTruncRemainder, most, most - 1, 1},
      {VELTArithmeticMin, -1, 1, -1},
      {VELTArithmeticMax, least, 0, 0},
      {VELTArithmeticPow, 2, 10, 1024},
      {VELTArithmeticPow, 2, 31, least},
      {VELTArithmeticPow, 2, 32, 0},
      {VELTArithmeticPow, 3, 20, -808182895},
      {VELTArithmeticPow, 0, 0, 1},
      {VELTArithmeticPow, 0, -1, 0},
      {VELTArithmeticPow, 1, -5, 1},
      {VELTArithmeticPow, -1, -3, -1},
      {VELTArithmeticPow, -1, -4, 1},
      {VELTArithmeticPow, -2, -1, 0},
      {VELTArithmeticPow, 3, least, 1},
      {VELTArithmeticPow, 2, least, 0},
      {VELTArithmeticExp2, -1, 0, 0},
      {VELTArithmeticExp2, -200, 0, 0},
      {VELTArithmeticExp2, 0, 0, 1},
      {VELTArithmeticExp2, 30, 0, 1 << 30},
      {VELTArithmeticExp2, 31, 0, most},
      {VELTArithmeticExp2, 200, 0, most},
      {VELTArithmeticAbs, least, 0, least},
      {VELTArithmeticAbs, -5, 0, 5},
      {VELTArithmeticSign, 0, 0, 0},
      {VELTArithmeticSign, least, 0, -1},
      {VELTArithmeticSign, 7, 0, 1},
      {VELTArithmeticSquare, 46341, 0, -2147479015},
  };
  for (const build& b : builds)
    for (const auto& c : cases) {
      const auto& table = arithmetic_function_input_count(c.code) == 1 ? b.unary : b.binary;
      // The operands are read straight from the case, as a run of one element. Functions of one
      // input do not use the second pointer.
      const void* in[] = {&c.a, &c.b};
      int32_t out = 0;
      find_kernel(table, int32_kernels, c.code)->compute_elements[0](&out, in, 1);
      EXPECT_EQ(out, c.expected) << b.name << " " << arithmetic_function_name(c.code) << "(" << c.a << ", " << c.b
                                 << ")";
    }
}

// Runs the kernel without broadcasting on `n` elements. The output starts at zero, so a kernel
// with smaller elements than T leaves the upper bytes zero on little-endian x86; the check of
// multiply-add reads 16-bit results as uint32_t in this way. Each pointer in `in` must outlive the
// call.
template <class T>
std::vector<T> compute_run(const arithmetic_kernel& kernel, std::vector<const void*> in, size_t n) {
  std::vector<T> out(n);
  kernel.compute_elements[0](out.data(), in.data(), n);
  return out;
}

TEST(ArithmeticKernels, ConstantsBoundAndShift) {
  // Equal bits or two NaNs. Unlike ==, this tells -0 from 0, which matters for clip: a lower bound
  // of 0 turns -0 into 0, while a threshold of 0 keeps -0.
  const auto are_same_values = [](const std::vector<float>& a, const std::vector<float>& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](float x, float y) {
      return std::bit_cast<uint32_t>(x) == std::bit_cast<uint32_t>(y) || (x != x && y != y);
    });
  };
  // A NaN bound is no bound: clip(nan, 1) leaves -5 alone. A NaN input takes the lower bound if
  // there is one, and then the upper. The upper bound is applied last, so it wins if the bounds
  // are crossed: clip(2, 1) gives 1 for every input here. The functions with epsilon add `first`
  // to x, so the inverse of 3 with epsilon 1 is 0.25.
  const struct {
    uint32_t code;
    float first, second;
    std::vector<float> x, expected;
  } cases[] = {
      {VELTArithmeticClip, 0, 6, {-1, 3, 7, nan}, {0, 3, 6, 0}},
      {VELTArithmeticClip, nan, 1, {-5, 5, nan}, {-5, 1, 1}},
      {VELTArithmeticClip, nan, nan, {-5, nan}, {-5, nan}},
      {VELTArithmeticClip, 2, 1, {5}, {1}},
      {VELTArithmeticClip, 2, 1, {-5, nan}, {1, 1}},
      {VELTArithmeticClip, 0, 1, {-0.0f, 1}, {0, 1}},
      {VELTArithmeticThreshold, 0.5f, 0, {0.25f, 0.75f, nan, -inf}, {0.5f, 0.75f, 0.5f, 0.5f}},
      {VELTArithmeticThreshold, nan, 0, {0.25f, nan}, {0.25f, nan}},
      {VELTArithmeticThreshold, 0, 0, {-0.0f, 1}, {-0.0f, 1}},
      {VELTArithmeticInverseWithEps, 1, 0, {-1, 3, inf, nan}, {inf, 0.25f, 0, nan}},
      {VELTArithmeticInverseWithEps, 1, 0, {-1}, {inf}},
      {VELTArithmeticRsqrtWithEps, 1, 0, {-1, 3, inf, -2}, {inf, 0.5f, 0, nan}},
      {VELTArithmeticLogWithEps, 1, 0, {-1, 0, inf, -2}, {-inf, 0, inf, nan}},
  };
  for (const build& b : builds)
    for (const auto& c : cases)
      EXPECT_TRUE(are_same_values(compute_run<float>(*find_kernel(b.constant, fp32_kernels, c.code),
                                                     {c.x.data(), &c.first, &c.second}, c.x.size()),
                                  c.expected))
          << b.name << " " << arithmetic_function_name(c.code) << " " << c.first << " " << c.second;
  // The sum with epsilon is rounded to fp16 for fp16, and stays in fp32 for bf16.
  const auto inverse = [](VELTDataType type, float x, float epsilon) {
    // Both the input and epsilon are converted to the element type first, and the constant for x
    // then serves as a run of one element.
    const element_constant a = convert_constant(type, x), e = convert_constant(type, epsilon);
    return compute_run<uint16_t>(*get_constant_arithmetic_kernel(type, VELTArithmeticInverseWithEps), {&a, &e}, 1)[0];
  };
  // Near 1000 fp16 numbers are 0.5 apart, so 1000.25 rounds to the even neighbour 1000 and epsilon
  // has no effect.
  EXPECT_EQ(inverse(VELTDataTypeFloat16, 1000, 0.25f), to_half(0.001f).bits);
  // In bf16, 3 + 2^-7 would round back to 3 and give another inverse, so this result shows that
  // the sum was not rounded to the type.
  EXPECT_EQ(inverse(VELTDataTypeBFloat16, 3, 0x1p-7f), to_bf16(1 / (3 + 0x1p-7f)).bits);
  // Conversion to int32 cuts off the fraction, which gives the bounds 2 and -3; rounding would
  // make them 3 and -4. They are crossed, so the upper one decides both results.
  const element_constant lower = convert_constant(VELTDataTypeInt32, 2.9f),
                         upper = convert_constant(VELTDataTypeInt32, -3.7f);
  const int32_t x[] = {-9, 9};
  EXPECT_EQ(compute_run<int32_t>(*get_constant_arithmetic_kernel(VELTDataTypeInt32, VELTArithmeticClip),
                                 {x, &lower, &upper}, 2),
            (std::vector<int32_t>{-3, -3}));
}

TEST(ArithmeticKernels, MultiplyAddRoundsTheProduct) {
  // Computes a * a + c from bit patterns. For fp32, a is 1 + 2^-12, and its square loses the last
  // 2^-24 when rounded, so adding c = -(1 + 2^-11) gives 0; a fused operation would leave 2^-24.
  // For bf16 the rounded product makes the sum a tie, which goes to the even 0x3f82. For fp16 the
  // product keeps its extra 2^-20 until the sum is rounded, which lifts the sum above the tie, to
  // 0x3c03 instead of 0x3c02.
  const struct {
    size_t type;
    uint32_t a, c, expected;
  } cases[] = {{fp32_kernels, 0x3f800800, 0xbf801000, 0}, {fp16_kernels, 0x3c01, 0x1000, 0x3c03},
               {bf16_kernels, 0x3f81, 0x3b80, 0x3f82}};
  for (const build& b : builds)
    for (const auto& c : cases)
      EXPECT_EQ(
          compute_run<uint32_t>(*find_kernel(b.ternary, c.type, VELTArithmeticMultiplyAdd), {&c.a, &c.a, &c.c}, 1)[0],
          c.expected)
          << b.name << c.type;
}

TEST(ArithmeticKernels, ComparisonsKnowNaNAndZero) {
  // The pairs cover two NaNs, a smaller first operand, zeros of opposite signs and equal numbers.
  // NaN makes each comparison false except for the last row, not equal; -0 and 0 count as equal.
  const float a[] = {nan, 1, -0.0f, 3, 0}, b[] = {nan, 2, 0, 3, 0};
  // True is any nonzero byte. The last pair, 0x80 and 1, has no bit in common, so a bitwise and of
  // the raw bytes would wrongly give false.
  const uint8_t p[] = {0, 0, 1, 0x80}, q[] = {0, 2, 0, 1};
  using row = std::vector<uint8_t>;
  // One row for each code from 0: equal, less, less or equal, greater, greater or equal, not
  // equal.
  const row expected[] = {{0, 0, 1, 1, 1}, {0, 1, 0, 0, 0}, {0, 1, 1, 1, 1},
                          {0, 0, 0, 0, 0}, {0, 0, 1, 1, 1}, {1, 1, 0, 0, 0}};
  // One row for each code from 6: and, or, not, nand, nor, exclusive or. The third looks at `p`
  // alone.
  const row logic[] = {{0, 0, 0, 1}, {0, 1, 1, 1}, {1, 1, 0, 0}, {1, 1, 1, 0}, {1, 0, 0, 0}, {0, 1, 1, 0}};
  for (const build& isa : builds)
    for (uint32_t code = 0; code < 6; ++code) {
      EXPECT_EQ(compute_run<uint8_t>(*find_kernel(isa.comparison, fp32_kernels, code), {a, b}, 5), expected[code])
          << code;
      EXPECT_EQ(compute_run<uint8_t>(*find_kernel(isa.comparison, boolean_kernels, code + 6), {p, q}, 4), logic[code])
          << code + 6;
      // Of the six numeric comparisons, the selector offers just equal and not equal for booleans.
      EXPECT_EQ(get_comparison_kernel(VELTDataTypeBoolean, code) != nullptr, code == 0 || code == 5);
    }
  EXPECT_FALSE(get_comparison_kernel(VELTDataTypeFloat32, VELTComparisonLogicalAnd));
}

// A function without a kernel would compile, and only fail when it is executed.
TEST(ArithmeticFunctions, AllHaveKernels) {
  // Most of the lookups below ask a selector for a function it does not have. The capture takes
  // the messages that they log.
  test::LogCapture log;
  constexpr VELTDataType type = VELTDataTypeFloat32;
  for (const arithmetic_function& f : arithmetic_functions) {
    // One table with the function is enough, because a function belongs to the selector for its
    // kind of inputs.
    EXPECT_TRUE(get_unary_arithmetic_kernel(type, f.code) || get_constant_arithmetic_kernel(type, f.code) ||
                get_ternary_arithmetic_kernel(type, f.code) || get_binary_arithmetic_kernel(type, f.code))
        << f.name;
    // Holds in both directions: a function declared with a gradient needs a backward kernel, and
    // one declared without must not have one.
    EXPECT_EQ(f.has_gradient, get_unary_arithmetic_backward_kernel(type, f.code, false) ||
                                  get_ternary_arithmetic_backward_kernel(type, f.code) ||
                                  get_binary_arithmetic_backward_kernel(type, f.code))
        << f.name;
  }
}

TEST(ArithmeticFunctions, SelectorsAnswerNullForWhatTheyLack) {
  test::LogCapture log;
  // Int8 has no entry among the element types above, so for it the selectors must refuse every
  // code, while for the other types the codes themselves are at fault.
  for (VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16, VELTDataTypeInt8}) {
    for (uint32_t code : {21u, 28u, 31u, 41u, 10000u, 0xffffffffu})
      EXPECT_FALSE(get_unary_arithmetic_kernel(type, code));
    for (uint32_t code : {4u, 28u, 31u, 40u, 10003u}) {
      EXPECT_FALSE(get_binary_arithmetic_kernel(type, code));
      // `take` is called for each code, so every refused lookup must log its own message.
      // Comparing the end allows for text in front of it.
      EXPECT_THAT(log.take(), testing::EndsWith("VELT Arithmetic Filter Internal: unsupported arithmetic function"));
    }
  }
  // Both queries must also answer for codes without a name: 28 is unnamed, yet it counts as a
  // function of three inputs, while 10005 counts as one of none.
  EXPECT_STREQ(arithmetic_function_name(28), "unknown");
  EXPECT_STREQ(arithmetic_function_name(9999), "unknown");
  EXPECT_EQ(arithmetic_function_input_count(28), 3u);
  EXPECT_EQ(arithmetic_function_input_count(10005), 0u);
}

}  // namespace
}  // namespace velt
