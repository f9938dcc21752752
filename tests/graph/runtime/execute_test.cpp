// Contexts and executions through the C interface, with graphs that are built by hand.
#include "graph/runtime/debug_tools.h"
#include "tests/graph/runtime/test_context.h"
#include "tests/graph/runtime/test_kernels.h"
#include "tests/support/marks.h"

#include <velt/velt.hpp>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cmath>
#include <cstring>
#include <functional>
#include <memory>
#include <numeric>
#include <stdexcept>
#include <thread>
#include <utility>

using namespace velt;
using namespace velt::test;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The layout word carries the rank in its upper half: rank 1 gives 0x18001, or 98305, and rank 2
// gives 0x28001, or 163841, the two numbers in a message that
// BadArgumentsAreRefusedAndTheContextStaysUsable expects. Strides stay 0. The descriptor points
// into `values`, so the vector must outlive it and must not reallocate.
VELTNDArrayDescriptor make_descriptor(std::vector<float>& values, std::vector<size_t> sizes) {
  VELTNDArrayDescriptor result = {};
  result.layout = 0x8001 + (static_cast<uint32_t>(sizes.size()) << 16);
  std::ranges::copy(sizes, result.size);
  result.data = values.data();
  result.data_type = fp32;
  return result;
}

// Computes z = (x + y) + y, with a dynamic batch size if `batch` is negative.
struct Sum : HandMadeGraph {
  // The order of these declarations fixes the order of the arguments: z is args[0], x is args[1]
  // and y is args[2]. Tests pass arguments by these positions and expect the same numbers in
  // messages. The intermediate t needs workspace: 2 * 3 floats, or 24 bytes, with the default
  // batch.
  explicit Sum(int64_t batch = 2) {
    auto* z = output("z", fp32, {batch, 3});
    auto *x = input("x", fp32, {batch, 3}), *y = input("y", fp32, {3}), *t = intermediate(fp32, {batch, 3});
    // y has no batch dimension, so its 3 values are added to every row. Going through t instead of
    // writing z directly gives the graph two operations and a need for workspace, which the tests
    // of performance data, marks and workspace sizes count on.
    call(ADD, {t}, {x, y});
    call(ADD, {z}, {t, y});
  }
};

TEST(Execute, TakesArgumentsOfEveryType) {
  Sum graph;
  Context context(graph);
  std::vector<float> z(6), x = {1, 2, 3, 4, 5, 6}, y = {10, 20, 30};
  // With z = x + 2 * y, the first row is 1 + 20, 2 + 40, 3 + 60 and the second is 4 + 20, 5 + 40,
  // 6 + 60. The same result is expected for each of the three argument types.
  const auto expected = ElementsAre(21, 42, 63, 24, 45, 66);

  // No argument type has been set yet, so each argument is a plain address with its size in bytes.
  ASSERT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), 0) << context.last_message;
  EXPECT_THAT(z, expected);

  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeNDArray);
  std::ranges::fill(z, 0);
  // Only the data pointer of dz is set. Layout, sizes and strides are left at 0 for the library to
  // fill in, which the checks after the run verify.
  VELTNDArrayDescriptor dz = {}, dx = make_descriptor(x, {2, 3}), dy = make_descriptor(y, {3});
  dz.data = z.data();
  ASSERT_EQ(context.run({{&dz, 0}, {&dx, 0}, {&dy, 0}}), 0) << context.last_message;
  EXPECT_THAT(z, expected);
  EXPECT_EQ(dz.layout, VELTDataLayout2DFirstMajor);
  EXPECT_THAT(std::span(dz.size).first(2), ElementsAre(2, 3));
  // Strides of array descriptors start with the innermost dimension: 1 between columns, then 3
  // between rows. Tensors list the same two steps in the opposite order, as the last line of this
  // test shows.
  EXPECT_THAT(std::span(dz.stride).first(2), ElementsAre(1, 3));

  // An output without data gets memory that lasts until the next execution.
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
  // The sizes of -1 for x leave it to the graph to say that there are 2 rows and 3 columns. tz is
  // empty, so the library has to provide the memory as well as the description: 6 floats, or 24
  // bytes.
  VELTTensor tz = {}, tx = tensor(x, {-1, -1}), ty = tensor(y, {3});
  ASSERT_EQ(context.run({{&tz, 0}, {&tx, 0}, {&ty, 0}}), 0) << context.last_message;
  ASSERT_TRUE(tz.data);
  EXPECT_THAT(std::span(static_cast<float*>(tz.data), 6), expected);
  EXPECT_STREQ(tz.name, "z");
  EXPECT_EQ(tz.data_size_in_bytes, 24u);
  EXPECT_THAT(std::span(tz.stride).first(2), ElementsAre(3, 1));
}

TEST(Execute, RunsWithoutAContext) {
  Sum graph;
  std::vector<float> z(6), x(6, 1), y = {1, 2, 3};
  velt_graph_argument_t arguments[] = {bytes_of(z), bytes_of(x), bytes_of(y)};
  // Neither a context nor a workspace is passed, although t needs memory, so the call has to find
  // that memory by itself. Each row becomes 1 + 2 * 1, 1 + 2 * 2, 1 + 2 * 3.
  ASSERT_EQ(VELTGraphExecute_v2(graph.image(), "main", 3, arguments, 0, nullptr), 0);
  EXPECT_THAT(z, ElementsAre(3, 5, 7, 3, 5, 7));
}

TEST(Execute, OneContextServesEveryBatchSize) {
  Sum graph(-1);
  Context context(graph);
  // While the batch size is open, neither an execution nor a question about the workspace can
  // succeed. Both report -1 and leave the context fit for the loop that follows.
  EXPECT_EQ(context.run({{}, {}, {}}), -1);
  EXPECT_EQ(VELTGraphContextGetWorkspaceSize_v2(context, nullptr), -1);
  std::vector<float> y = {1, 2, 3};
  // The sizes grow, shrink to an empty batch and grow again, so anything that the context kept
  // from an earlier batch would show up as a wrong shape, size or value.
  for (const uint64_t batch : {1, 7, 0, 3}) {
    std::vector<float> x(3 * batch), z(3 * batch, -1);
    std::iota(x.begin(), x.end(), 0.0f);
    // The shape of z is a result: the 99s must be replaced by the sizes that follow from x. The
    // shape of y can stay empty, since its size is fixed in the graph.
    uint64_t x_shape[] = {batch, 3}, z_shape[] = {99, 99};
    velt_graph_shape_t shapes[] = {{2, z_shape}, {2, x_shape}, {}};
    ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, nullptr, 3, shapes), 0);
    EXPECT_THAT(z_shape, ElementsAre(batch, 3));
    // t holds 3 floats for each row, so 7 rows need 84 bytes. For the empty batch the answer is 1
    // rather than 0. The cast makes both sides signed, as the function returns negative numbers
    // for failures.
    EXPECT_EQ(VELTGraphContextGetWorkspaceSize_v2(context, nullptr), std::max<int64_t>(12 * int64_t(batch), 1));
    ASSERT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), 0) << context.last_message;
    // x counts up from 0, so the element at i = 4 is 4 + 2 * 2 = 8. For the empty batch the loop
    // has nothing to compare, and only the success of the run counts.
    for (size_t i = 0; i < z.size(); ++i) ASSERT_EQ(z[i], float(i) + 2 * y[i % 3]) << batch << " " << i;
  }
  for (const int bits : {62, 57}) {                        // the number of bytes overflows, or exceeds any memory
    // A row of z has 12 bytes. 12 * 2^62 doesn't fit into 64 bits, while 12 * 2^57 does but is
    // still far too much, so a check for overflow alone would miss the second case.
    EXPECT_EQ(VELTGraphContextSetBatchSize_v2(context, nullptr, uint64_t{1} << bits), -1);
    EXPECT_EQ(context.last_message, "VELT Graph: args[0] is too large (argument 'z')");
  }
}

// Callers reuse their arguments, in which the library has stored pointers to outputs.
TEST(Execute, OutputsFromTheLibraryServeEveryRun) {
  HandMadeGraph graph;
  auto *a = graph.output("a", fp32, {-1}), *b = graph.output("b", fp32, {-1}), *x = graph.input("x", fp32, {-1});
  // The constant has one element, which is added to every element of x. This operation comes
  // before the one for b, which matters when a and x start out with the same address in the second
  // loop.
  graph.call(ADD, {a}, {x, graph.constant<float>({1}, {1})});
  graph.call(ADD, {b}, {x, x});
  Context context(graph);
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeNDArray);
  std::vector<float> data(5000, 3);
  VELTNDArrayDescriptor da = {}, db = {}, dx = make_descriptor(data, {1});
  const auto expect_results = [&](float x_value) {
    ASSERT_EQ(context.run({{&da, 0}, {&db, 0}, {&dx, 0}}), 0) << context.last_message;
    // The last element is the one that would lie outside if the memory were too small for the
    // current size.
    const size_t last = dx.size[0] - 1;
    ASSERT_EQ(da.size[0], dx.size[0]);
    EXPECT_EQ(static_cast<float*>(da.data)[last], x_value + 1);
    EXPECT_EQ(static_cast<float*>(db.data)[last], 2 * x_value);
  };
  // da keeps the pointer and the size of the previous run. In the second round the library thus
  // gets back its own block for 1 element and must recognize that 5000 elements need a larger one,
  // instead of treating it as memory of the caller.
  for (const size_t size : {1, 5000, 7}) {               // 5000 elements need more memory than the first output
    dx.size[0] = size;
    expect_results(3);
    db = {};                                             // request new memory for b, but reuse that of a
  }
  // a was 3 + 1 = 4 after the first loop, so x is 4, then 5, then 6. Here da and dx hold the same
  // address on entry. If a were written over x, the later operation for b would read 5 instead of
  // 4 and yield 10 instead of 8.
  for (const float x_value : {4.0f, 5.0f, 6.0f}) {       // use an output as the next input, like a state
    dx.data = da.data;
    expect_results(x_value);
  }
}

// The memory of an input has the size in its descriptor, and must not be enlarged.
TEST(Execute, OperationsKeepTheSizesOfInputs) {
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {-1}), *s = graph.input("s", fp32, {-1}), *x = graph.input("x", fp32, {-1});
  // The first operation writes to s, which is an input and has room for 2 elements according to
  // its descriptor, while x has 3.
  graph.call(ADD, {s}, {x, x});
  graph.call(ADD, {z}, {s, x});
  Context context(graph);
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeNDArray);
  // The vector is longer than the descriptor says, so that a write past the second element hits an
  // element that the test can look at. It would turn the 7 into 3 + 3 = 6.
  std::vector<float> sum(4, 7), added = {1, 2, 3};
  VELTNDArrayDescriptor dz = {}, ds = make_descriptor(sum, {2}), dx = make_descriptor(added, {3});
  // The status is left open on purpose of the check below: only the element behind the described
  // memory counts.
  context.run({{&dz, 0}, {&ds, 0}, {&dx, 0}});
  EXPECT_EQ(sum[2], 7);
}

TEST(Execute, ViewsWithWiderStridesMakeNothingLonger) {
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {-1}), *n = graph.input("n", VELTDataTypeInt32, {1});
  auto *w = graph.intermediate(fp32, {-1}), *wide = graph.intermediate(fp32, {-1});
  // The view lies in the memory of w, but its elements are 2^40 floats apart. With 3 elements, the
  // last one would start 2 * 2^40 * 4 = 2^43 bytes behind the first, so the run has to fail
  // instead of enlarging w to fit the view.
  wide->storage = IR::Storage::view, wide->target = w, wide->strides = {int64_t{1} << 40};
  graph.call(VALUE_LENGTH, {w}, {n});
  graph.call(ADD, {wide}, {w, w});
  graph.call(ADD, {z}, {w, w});
  Context context(graph);
  std::vector<float> sums(3);
  std::vector<int32_t> length = {3};
  EXPECT_LT(context.run({bytes_of(sums), bytes_of(length)}), 0);
}

TEST(Execute, AnEmptyBatchIsNoneOfTheSizesBefore) {
  Sum graph(-1);
  Context context(graph);
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeNDArray);
  std::vector<float> z(6), x(6, 1), y = {1, 2, 3};
  // All three descriptors are reused by every run. The library writes the sizes of z into dz, so
  // each later run starts with the sizes from the one before and must replace them rather than
  // compare them with x.
  VELTNDArrayDescriptor dz = make_descriptor(z, {0, 0}), dx = make_descriptor(x, {0, 3}), dy = make_descriptor(y, {3});
  const auto run_with_rows = [&](size_t rows) {
    dx.size[0] = rows;
    EXPECT_EQ(context.run({{&dz, 0}, {&dx, 0}, {&dy, 0}}), 0) << context.last_message;
    return dz.size[0];
  };
  // This batch size applies to the first run, in which x says 0 rows. The second run states 1 row
  // itself, and after it a 0 is taken literally, so the same descriptor that gave 2 rows at first
  // gives an empty result at the end.
  ASSERT_EQ(VELTGraphContextSetBatchSize_v2(context, nullptr, 2), 0);
  EXPECT_EQ(run_with_rows(0), 2);                        // size 0 means "not given" if sizes have been set before
  EXPECT_EQ(run_with_rows(1), 1);
  EXPECT_EQ(run_with_rows(0), 0);
}

TEST(Execute, KnownSizesAreToldLikeOpenOnes) {
  Sum graph;
  Context context(graph);
  uint64_t x_shape[] = {2, 3}, z_shape[] = {0, 0};
  velt_graph_shape_t shapes[] = {{2, z_shape}, {2, x_shape}, {}};
  // The graph has no open sizes, yet the call succeeds and replaces the zeros in z_shape, so
  // callers need not know whether a graph is dynamic.
  ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, nullptr, 3, shapes), 0);
  EXPECT_THAT(z_shape, ElementsAre(2, 3));
}

TEST(Execute, SizesThatNobodyHasSetAreNamed) {
  HandMadeGraph graph;
  auto *z = graph.output("z", VELTDataTypeFloat32, {-1}), *x = graph.input("x", VELTDataTypeFloat32, {-1});
  graph.call(ADD, {z}, {x, x});
  Context context(graph);
  velt_graph_shape_t none = {};
  constexpr const char* missing = "VELT Graph: Missing required dynamic size for 1-th argument (argument 'x')";
  // Only one shape is passed, and it belongs to z. Arguments are counted from 0 in the message, so
  // the one without a size is x, the "1-th".
  VELTGraphContextSetDynamicShapes_v2(context, nullptr, 1, &none);
  EXPECT_EQ(context.last_message, missing);
  // A size with all bits set stands for an unknown one, the unsigned form of -1. Giving it for x
  // must lead to the same message as giving no shape at all. The message is cleared in between, so
  // that the earlier text can't satisfy the second check.
  uint64_t sizes[] = {1, 1}, open_size = ~uint64_t{0};
  velt_graph_shape_t unknown_shapes[] = {{}, {1, &open_size}};
  context.last_message.clear();
  VELTGraphContextSetDynamicShapes_v2(context, nullptr, 2, unknown_shapes);
  EXPECT_EQ(context.last_message, missing);
  // The rank is compared even though both sizes would be valid numbers on their own.
  velt_graph_shape_t wrong[] = {{}, {2, sizes}};
  VELTGraphContextSetDynamicShapes_v2(context, nullptr, 2, wrong);
  EXPECT_EQ(context.last_message, "VELT Graph: sizes[1] has rank 2, but the argument has rank 1 (argument 'x')");
}

// With strides of 0, a few bytes would stand for 2^50 elements, and an operation would take years.
TEST(Execute, OutputsHaveRoomForTheirElements) {
  HandMadeGraph graph;
  auto *z = graph.output("z", VELTDataTypeFloat32, {-1}), *x = graph.input("x", VELTDataTypeFloat32, {-1});
  z->strides = {0};
  x->strides = {0};
  graph.call(ADD, {z}, {x, x});
  Context context(graph);
  uint64_t shape[] = {uint64_t{1} << 50};
  velt_graph_shape_t shapes[] = {{}, {1, shape}};
  // The refusal comes when the shape is set, before any operation could start to walk over 2^50
  // elements.
  EXPECT_EQ(VELTGraphContextSetDynamicShapes_v2(context, nullptr, 2, shapes), -1);
  EXPECT_THAT(context.last_message, HasSubstr("more elements than its memory has room for"));
}

TEST(Execute, BadArgumentsAreRefusedAndTheContextStaysUsable) {
  Sum graph;
  Context context(graph);
  std::vector<float> z(6), x(6), y(3);
  const velt_graph_argument_t good[] = {bytes_of(z), bytes_of(x), bytes_of(y)};
  // Each case must fail with -1 and with exactly this message. Clearing the old message first
  // makes sure that the text comes from this run.
  const auto expect_message = [&](std::vector<velt_graph_argument_t> arguments, const char* message) {
    context.last_message.clear();
    EXPECT_EQ(context.run(arguments), -1);
    EXPECT_EQ(context.last_message, message);
  };
  expect_message({good[0], good[1]},
                 "VELTGraphExecute: Insufficient number of arguments supplied, argument_count=2, but expected 3.");
  // x needs 2 * 3 * 4 = 24 bytes, so 23 is the largest size that must be refused. The next case
  // does the same for the output.
  expect_message(
      {good[0], {x.data(), 23}, good[2]},
      "args[1].data_ptr_size (23) < expected_footprint (24): argument 'x' needs 24 bytes, but has 23");
  expect_message(
      {{z.data(), 23}, good[1], good[2]},
      "args[0].data_ptr_size (23) < expected_footprint (24): argument 'z' needs 24 bytes, but has 23");
  expect_message({good[0], {nullptr, 24}, good[2]}, "args[1] has no data (argument 'x')");

  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
  VELTTensor tz = tensor(z, {2, 3}), tx = tensor(x, {2, 3}), ty = tensor(y, {3}), flat = tensor(x, {6}),
             wrong = tensor(x, {2, 4});
  expect_message({{&tz, 0}, {nullptr, 0}, {&ty, 0}}, "One or more arguments have NULL tensor pointers.");
  // `flat` has the same 6 elements and the same memory as x, but its rank alone is a reason to
  // refuse it.
  expect_message({{&tz, 0}, {&flat, 0}, {&ty, 0}}, "args[1]->rank must be 2, but found 1. (argument 'x')");
  expect_message({{&tz, 0}, {&wrong, 0}, {&ty, 0}},
                 "VELT Graph: args[1]->size[1] does not match input QEF size (argument 'x')");
  // This size stays in place when the type is changed as well a few lines below. The message then
  // names the type, so the type is checked before the size in bytes.
  tx.data_size_in_bytes = 5;
  expect_message({{&tz, 0}, {&tx, 0}, {&ty, 0}},
                 "args[1].tensor.data_size_in_bytes (5) < expected_footprint (24): argument 'x' needs 24 bytes, but "
                 "has 5");
  tx.data_type = VELTDataTypeInt32;
  expect_message({{&tz, 0}, {&tx, 0}, {&ty, 0}}, "args[1]->data_type is int32, not fp32 (argument 'x')");

  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeNDArray);
  // dy has the right number of elements but an extra dimension, which makes its layout 163841
  // instead of 98305. It stays wrong in the two cases after it.
  VELTNDArrayDescriptor dz = make_descriptor(z, {2, 3}), dx = make_descriptor(x, {2, 3}),
                        dy = make_descriptor(y, {1, 3});
  expect_message({{&dz, 0}, {&dx, 0}, {&dy, 0}},
                 "args[2]->layout must be 98305, but found 163841 (rank mismatch or not first-major). (argument 'y')");
  // Now args[1] and args[2] are both wrong, then all three are. The message names the first of
  // them each time, so arguments are checked in their order.
  dx.data_type = VELTDataTypeFloat16;
  expect_message({{&dz, 0}, {&dx, 0}, {&dy, 0}}, "args[1]->data_type is fp16, not fp32 (argument 'x')");
  dz.data_type = VELTDataTypeFloat16;
  expect_message({{&dz, 0}, {&dx, 0}, {&dy, 0}}, "args[0]->data_type is fp16, not fp32 (argument 'z')");

  // Type 0 returns to plain addresses with sizes in bytes, which is what `good` contains.
  VELTGraphContextSetArgumentType(context, 0);
  // Aligning the start to a page skips at most 4095 of the 16384 bytes. At least 12289 remain,
  // enough for the 4096 bytes that begin 64 bytes behind the page boundary in the first case.
  std::vector<std::byte> workspace(1 << 14);
  auto* page = reinterpret_cast<std::byte*>(align_up(reinterpret_cast<uintptr_t>(workspace.data()), uintptr_t{4096}));
  EXPECT_EQ(context.run({good, good + 3}, {page + 64, 4096}), -1);
  EXPECT_EQ(context.last_message, "VELT: Provided workspace is not page-aligned.");
  // The workspace holds only t with its 24 bytes, so 23 is refused and 24 is accepted below. The
  // last run passes no workspace and shows that the context still works after all the refusals.
  EXPECT_EQ(context.run({good, good + 3}, {page, 23}), -1);
  EXPECT_EQ(context.last_message,
            "VELTGraphExecute: Insufficient workspace supplied. workspace_size=23 but required at least 24");
  EXPECT_EQ(context.run({good, good + 3}, {page, 24}), 0);
  EXPECT_EQ(context.run({good, good + 3}), 0);
}

TEST(Execute, InputsHaveTheTypesOfTheModelOrSuchAsStandForThem) {
  const struct { VELTDataType model_type, argument_type; bool is_accepted; } cases[] = {
      {VELTDataTypeFloat32, 0, true},
      {VELTDataTypeFloat32, VELTDataTypeInt32, false},
      {VELTDataTypeInt32, VELTDataTypeInt64, false},
      {VELTDataTypeInt32, VELTDataTypeUInt32, true},
      {VELTDataTypeUInt8, VELTDataTypeBoolean, true},
      {VELTDataTypeBoolean, VELTDataTypeInt8, true},
      {VELTDataTypeBFloat16, VELTDataTypeFloat16, false},
      {VELTDataTypeBFloat16, VELTDataTypeUInt16, true},      // interpreted as the bits of the bf16 values
      {VELTDataTypeFloat16, VELTDataTypeUInt16, true},
      {VELTDataTypeFloat16, VELTDataTypeInt16, false}};
  // The graph has one input and no operations, so the result depends on the check of the argument
  // alone. A type of 0 means that the caller hasn't stated any, and is accepted.
  for (const auto& [needed, given, fits] : cases) {
    HandMadeGraph graph;
    graph.input("x", needed, {2});
    Context context(graph);
    // 4 floats are 16 bytes, enough for 2 elements of the widest type in the table, the 8-byte
    // integers.
    std::vector<float> data(4);
    VELTNDArrayDescriptor array = make_descriptor(data, {2});
    VELTTensor sized_tensor = tensor(data, {2});
    array.data_type = sized_tensor.data_type = given;
    VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeNDArray);
    EXPECT_EQ(context.run({{&array, 0}}), fits ? 0 : -1) << element_name(needed) << ", " << element_name(given);
    VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
    EXPECT_EQ(context.run({{&sized_tensor, 0}}), fits ? 0 : -1) << element_name(needed) << ", " << element_name(given);
    sized_tensor.data_type = 0xabcdef;                       // uninitialized types of tensors are ignored
    EXPECT_EQ(context.run({{&sized_tensor, 0}}), 0);
  }
}

// Padded rows would exceed the memory of callers who don't pad them.
TEST(Execute, DescriptorsHaveTheStridesThatTheModelStates) {
  // Each round gives one of the two arguments rows that are 8 elements apart, though only 3 of
  // them are used, and leaves the other one dense.
  for (const bool is_output : {true, false}) {
    HandMadeGraph graph;
    auto *z = graph.output("z", fp32, {2, 3}), *x = graph.input("x", fp32, {2, 3});
    (is_output ? z : x)->strides = {8, 1};
    graph.call(ADD, {z}, {x, x});
    Context context(graph);
    VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeNDArray);
    // 2 rows of 8 elements fit into 16, so the padded layout stays inside both vectors.
    std::vector<float> result(16), data(16);
    VELTNDArrayDescriptor dz = make_descriptor(result, {2, 3}), dx = make_descriptor(data, {2, 3});
    VELTNDArrayDescriptor& wide = is_output ? dz : dx;
    // These are the strides of dense rows, 1 between columns and 3 between rows. They are refused
    // because the graph puts 8 between rows. With stride[1] = 8 the descriptor passes, and the
    // failure then comes from the kernel.
    wide.stride[0] = 1, wide.stride[1] = 3;
    EXPECT_EQ(context.run({{&dz, 0}, {&dx, 0}}), -1);
    EXPECT_THAT(context.last_message, HasSubstr("stride[0] does not match"));
    wide.stride[1] = 8;
    context.run({{&dz, 0}, {&dx, 0}});
    // The kernel was called, though it doesn't support padding.
    EXPECT_THAT(context.last_message, HasSubstr("ADD can't work with the sizes or values that it got: [2, 3], [2, 3]"));
  }
}

TEST(Execute, AFailingOperationEndsTheRunWithItsResult) {
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {1}), *x = graph.input("x", fp32, {1});
  // The failing operation stands before the one that writes z. The run has to stop there, so z
  // keeps its 5 and the caller gets the -7 of the operation rather than a general -1. The
  // description becomes the part of the message after the @.
  graph.call(FAIL, {}, {}).description = "the culprit";
  graph.call(ADD, {z}, {x, x});
  graph.debug_info = true;
  Context context(graph);
  std::vector<float> z_data = {5}, x_data = {1};
  EXPECT_EQ(context.run({bytes_of(z_data), bytes_of(x_data)}), -7);
  EXPECT_EQ(context.last_message, "no luck @the culprit");
  EXPECT_EQ(z_data[0], 5);
  // Outputs that the library has allocated before the failure are described.
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
  // This tensor has no data, so the library must provide memory before the first operation runs.
  // Its name and size are expected even though the run returns -7.
  VELTTensor provided = {}, given = tensor(x_data, {1});
  EXPECT_EQ(context.run({{&provided, 0}, {&given, 0}}), -7);
  EXPECT_STREQ(provided.name, "z");
  EXPECT_EQ(provided.size[0], 1);
}

TEST(Execute, UnknownAndAbsentKernelsFail) {
  // Ids that no kernel has are reported with their number in decimal: 0x12345 is 74565. The two
  // ids in between get messages of their own, which say that the device can't run them. Without a
  // description, the operation is named by its index.
  for (const auto& [kernel, message] : std::initializer_list<std::pair<uint32_t, const char*>>{
           {UNKNOWN_KERNEL, "VELT Graph Execute: Unrecognized kernel id 12000 @<operation 0>"},
           {0x402, "VELT: Model was compiled for hardware not available on this device @<operation 0>"},
           {0x1d44, "VELT: code path not supported on this device. @<operation 0>"},
           {0x12345, "VELT Graph Execute: Unrecognized kernel id 74565 @<operation 0>"}}) {
    HandMadeGraph graph;
    const auto tensor = [&] { return graph.intermediate(fp32, {1}); };
    graph.call(kernel, {tensor(), tensor()}, {tensor()});
    Context context(graph);
    EXPECT_EQ(context.run({}), -1);
    EXPECT_EQ(context.last_message, message);
  }
}

TEST(Execute, LackOfMemoryIsAFailure) {
  HandMadeGraph graph;
  graph.call(EXHAUST, {}, {});
  Context context(graph);
  EXPECT_EQ(context.run({}), -1);
  EXPECT_EQ(context.last_message, "VELT: out of memory");
  // A context that stayed locked would answer with -1006, as the tests of concurrency show, so a
  // second -1 means that the lock was given back. The call without a context must turn the lack of
  // memory into a status too.
  EXPECT_EQ(context.run({}), -1);                        // the context isn't locked by the failure
  EXPECT_EQ(VELTGraphExecute_v2(graph.image(), "main", 0, nullptr, 0, nullptr), -1);
}

// During the callback, the context is busy. This is reported only once.
TEST(Execute, MessageCallbacksMayAskTheirContext) {
  Sum graph(-1);
  // The callback has no captures, since it is passed as a plain function, so it reaches the
  // context and the counter through the data pointer. The state must therefore outlive the
  // context, which is destroyed at the end of the test.
  struct CallbackState { velt_graph_context_t context; int messages; } state = {VELTGraphContextMake(graph.image()), 0};
  VELTGraphContextSetMessageLogCallback(state.context, [](uint32_t, const char*, const char*, void* data) {
    auto& self = *static_cast<CallbackState*>(data);
    ++self.messages;
    EXPECT_EQ(VELTGraphContextGetWorkspaceSize_v2(self.context, nullptr), -1);
  }, &state);
  EXPECT_EQ(VELTGraphContextExecute_v2(state.context, nullptr, 0, nullptr, 0, nullptr), -1);
  // One message comes from the failed execution and one from the question that the callback asks
  // meanwhile. The callback asks again during the second message and gets -1 as well, but without
  // a third message, or the calls would nest without end.
  EXPECT_EQ(state.messages, 2);
  VELTGraphContextDestroy_v2(state.context);
}

TEST(Execute, ScratchMemoryLiesBehindTheWorkspace) {
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {1}), *x = graph.input("x", fp32, {100}), *t = graph.intermediate(fp32, {100});
  auto* zero = graph.constant<float>({1}, {0});
  graph.call(ADD, {t}, {x, zero});
  // t has 100 floats, or 400 bytes, and takes up 512 in the workspace. The 400 bytes of scratch
  // memory are added behind it, which makes 912 in total.
  graph.call(SCRATCH_SUM, {z}, {t}).scratch_size = 400;
  Context context(graph);
  EXPECT_EQ(VELTGraphContextGetWorkspaceSize_v2(context, "main"), 512 + 400);
  std::vector<float> z_data(1), x_data(100, 2);
  ASSERT_EQ(context.run({bytes_of(z_data), bytes_of(x_data)}), 0) << context.last_message;
  // The sum of 100 values of 2 is only right if the scratch memory doesn't overlap t while the
  // kernel reads it.
  EXPECT_EQ(z_data[0], 200);
}

TEST(Execute, PerformanceDataAddsUp) {
  Sum graph;
  Context context(graph);
  std::vector<float> z(6), x(6), y(3);
  // The two operations need a pair of 64-bit numbers each, 32 bytes in total. The 99s show whether
  // a buffer that is one byte too small is left alone.
  std::vector<uint64_t> records(4, 99);
  EXPECT_EQ(VELTGraphContextPerformanceDataGetExecutionCount(context, nullptr, 0), -1);
  VELTGraphContextEnablePerformanceData(context, 31, records.data());            // too small, so nothing is written
  EXPECT_EQ(records[0], 99u);
  VELTGraphContextEnablePerformanceData(context, 32, records.data());
  for (int i = 0; i < 5; ++i) ASSERT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), 0);
  for (uint64_t op = 0; op < 2; ++op) {
    EXPECT_EQ(VELTGraphContextPerformanceDataGetExecutionCount(context, nullptr, op), 5);
    // The second number of each pair must equal the total time that the function returns, so
    // callers can read either of them. The count of 5 covers all runs since the data was enabled.
    EXPECT_EQ(VELTGraphContextPerformanceDataGetTotalExecutionTime(context, nullptr, op), int64_t(records[2 * op + 1]));
    EXPECT_GT(records[2 * op + 1], 0u);
  }
  // Operations are numbered 0 and 1, so 2 is the first invalid number.
  EXPECT_EQ(VELTGraphContextPerformanceDataGetExecutionCount(context, nullptr, 2), -1);
  EXPECT_EQ(context.last_message, "VELTGraphContextPerformanceDataGetExecutionCount called on invalid op_id");
}

TEST(Execute, MarksEveryOperationForWhoeverListens) {
  Sum graph;
  Context context(graph);
  VELTGraphContextEnableSignposts(context, 1);
  std::vector<float> z(6), x(6), y(3);
  // Nobody listens during this run. It still succeeds, and a message tells the caller that there
  // will be no signposts.
  ASSERT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), 0);
  EXPECT_THAT(context.last_message, HasSubstr("signposts are disabled"));
  std::string marks;
  set_mark_listener([&](const Mark& mark) {
    // Only the text from its first space on is kept, so the word before it doesn't take part in
    // the comparison.
    marks += std::string(mark.category) + " " + std::string(mark.name) +
             std::string(mark.text.substr(mark.text.find(' '))) + "\n";
  });
  ASSERT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), 0);
  // The listener refers to the local string `marks`, so it must be removed before the test ends.
  set_mark_listener(nullptr);
  EXPECT_EQ(marks, "layer execute_op 0: ADD\nlayer execute_op 1: ADD\n");
}

TEST(Execute, APlantedNanIsFoundAndNamed) {
  Sum graph;
  graph.debug_info = true;
  // t is the only tensor of this graph that lies in the workspace, so it alone gets the name. It
  // is created after z, x and y, which matches the 3 at the end of the id in the expected report.
  for (const auto& tensor : graph.builder.tensors)
    if (tensor->storage == IR::Storage::workspace) tensor->name = "sum{view_of: all}";
  Context context(graph);
  VELTGraphContextEnableNanAndInfChecks(context, 1);
  std::vector<float> z(6), x(6, 1), y = {1, 2, 3};
  // The NaN passes from x into t at the same position, which is the index 4 in the report. The
  // report is only printed: the run itself still returns 0.
  x[4] = NAN;
  testing::internal::CaptureStdout();
  ASSERT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), 0) << context.last_message;
  std::fflush(stdout);
  EXPECT_THAT(
      testing::internal::GetCapturedStdout(),
      HasSubstr("VELT Error, NAN detected:\n Tensor [sum{view_of: all}] with tensor_id [0x4000000000000003] starting at "
                "index [4] \n"));

  // The same check compares results with expected values.
  VELTGraphContextEnableNanAndInfChecks(context, 0);
  // t is x + y, or 2 3 4 in both rows once x[4] is 1 again. The 3.5 differs from the computed 3 at
  // offset 4, which is row 1, column 1. The difference of 0.5 divided by the largest value, 4,
  // gives the 0.125 in the report.
  const std::vector<float> expected = {2, 3, 4, 2, 3.5f, 4};
  VELTDebugIntermediateValueMap values;
  // The key is the name up to the brace. The tensor itself is called "sum{view_of: all}", so the
  // part in braces must not take part in the lookup.
  values["sum"] = {fp32, {2, 3}, expected.data()};
  VELTGraphContextSetDebugIntermediates_v3(context, &values);
  x[4] = 1;
  testing::internal::CaptureStdout();
  ASSERT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), 0);
  std::fflush(stdout);
  const std::string printed = testing::internal::GetCapturedStdout();
  EXPECT_THAT(
      printed,
      HasSubstr("first big diff at ( 1 1) observed = 3.000000e+00 [offset=4] expected = 3.500000e+00 [offset=4]\n"));
  EXPECT_THAT(printed,
              HasSubstr("final generator of sum [id=0x4000000000000003] abs_diff=5.00e-01 rel_diff=1.25e-01\n"));
}

TEST(Execute, ATensorIsComparedThatIsWrittenInAnotherShape) {
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {1, 3}), *x = graph.input("x", fp32, {3});
  auto *sum = graph.intermediate(fp32, {1, 3}), *row = graph.intermediate(fp32, {3});
  sum->name = "sum", row->name = "row{view_of: sum}";
  // The operation writes `row`, which has another rank than `sum` but shares its memory. The
  // comparison must notice that this write also completes `sum`, the only name for which values
  // are expected.
  row->storage = IR::Storage::view, row->target = sum;
  graph.call(ADD, {row}, {x, x});
  graph.call(ADD, {z}, {sum, x});
  graph.debug_info = true;
  Context context(graph);
  // The sums are 2, 4 and 6, so the expected 7 leads to a difference of 1.
  const std::vector<float> expected = {2, 4, 7};
  const VELTDebugIntermediateValueMap values = {{{"sum", {fp32, {1, 3}, expected.data()}}}};
  VELTGraphContextSetDebugIntermediates_v3(context, &values);
  std::vector<float> z_data(3), x_data = {1, 2, 3};
  testing::internal::CaptureStdout();
  ASSERT_EQ(context.run({bytes_of(z_data), bytes_of(x_data)}), 0) << context.last_message;
  std::fflush(stdout);
  EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("abs_diff=1.00e+00"));
}

TEST(Execute, ChecksReadInterleavedTensorsWhereTheyLie) {
  std::vector<float> pairs = {0, 0, 0, NAN, 0, 0};      // interleaved rows 0 0 0 and 0 NaN 0
  // Two rows are interleaved, so neighbours in a row are 2 floats apart. The NaN lies at offset 3
  // in memory, which is row 1, column 1. The scan must report its logical index, 1 * 3 + 1 = 4,
  // not the offset.
  const uint16_t factors[] = {2, 1};
  const view tensor{.rank = 2, .size = {2, 3}, .stride = {6, 2}, .data = pairs.data(), .data_type = fp32};
  EXPECT_EQ(nan_inf_scan({tensor, factors}).index, 4);
}

TEST(Execute, ChecksNeedDebugInformation) {
  Sum graph;
  Context context(graph);
  VELTGraphContextEnableNanAndInfChecks(context, 1);
  std::vector<float> z(6), x(6), y(3);
  // The graph is built without debug information, so a run with checks is refused instead of
  // leaving the checks out silently.
  EXPECT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), -1);
  EXPECT_THAT(context.last_message, HasSubstr("debug information"));
}

TEST(Execute, ChecksOfEmptyTensorsComeToAnEnd) {
  HandMadeGraph graph;
  // There are no elements because the last size is 0, but the first size is 2^40. A check that
  // walks over the rows before it looks at the columns would practically never finish.
  auto *z = graph.output("z", fp32, {int64_t{1} << 40, 0}), *x = graph.input("x", fp32, {int64_t{1} << 40, 0});
  graph.call(ADD, {z}, {x, x});
  graph.debug_info = true;
  Context context(graph);
  VELTGraphContextEnableNanAndInfChecks(context, 1);
  float nothing[1];
  testing::internal::CaptureStdout();
  EXPECT_EQ(context.run({{nothing, 0}, {nothing, 0}}), 0) << context.last_message;
  testing::internal::GetCapturedStdout();
}

// --- Streaming ---------------------------------------------------------------------------------------------

// Two moving sums, one over 5 samples and one over 2000.
TEST(Streaming, EqualsTheSameSumsOverTheWholeSequence) {
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {1}), *wide = graph.output("wide", fp32, {1}), *x = graph.input("x", fp32, {1});
  graph.call(WINDOW_SUM, {z, graph.streaming_state("short", fp32, {5}, 4)}, {x});
  graph.call(WINDOW_SUM, {wide, graph.streaming_state("long", fp32, {2000}, IR::dynamic_size)}, {x});
  // An unknown function name yields a context without data.
  EXPECT_EQ(VELTGraphContextMakeStreaming(graph.image(), "nobody", 0, nullptr).data, nullptr);

  std::vector<float> wide_history = {1, 2, 3, 4, 5};
  VELTTensor initial = tensor(wide_history, {5});
  // An initial value is matched to its state by this name. The state "long" gets none and starts
  // with zeros.
  initial.name = "short";
  Context context(VELTGraphContextMakeStreaming(graph.image(), "main", 1, &initial));
  std::vector<float> z_data(1), wide_data(1), x_data(1);
  // The two empty arguments at the end stand for the states, whose memory belongs to the context.
  const auto run = [&] { return context.run({bytes_of(z_data), bytes_of(wide_data), bytes_of(x_data), {}, {}}); };
  // The state "long" was declared with a dynamic size, so the context can't run until it knows how
  // many samples each run advances.
  EXPECT_EQ(run(), -1);
  EXPECT_THAT(context.last_message, HasSubstr("before streaming advance size has been set"));
  ASSERT_EQ(VELTGraphContextSetStreamingAdvanceCount(context, 1), 0);

  // This vector also served as the initial value of the short state. Inserting moves its data, so
  // `initial` must not be used from here on. It now becomes the model of the wide window: 2000
  // zeros.
  wide_history.insert(wide_history.begin(), 1995, 0.0f);  // the wider window begins with zeros
  std::fill(wide_history.end() - 5, wide_history.end(), 0.0f);
  std::vector<float> short_history = {1, 2, 3, 4};      // the first sample replaces the last initial value
  for (int i = 0; i < 5000; ++i) {                      // long enough to wrap around in both ring buffers several times
    // Small whole numbers keep the sums exact: at most 2000 * 16 = 32000, which a float represents
    // without rounding. That allows a comparison for equality.
    x_data[0] = float(i % 17);
    short_history.push_back(x_data[0]);
    wide_history.push_back(x_data[0]);
    ASSERT_EQ(run(), 0) << context.last_message;
    // The first window is 1, 2, 3, 4 and the first sample 0, with the sum 10. The second is 2, 3,
    // 4, 0, 1.
    ASSERT_EQ(z_data[0], std::accumulate(short_history.end() - 5, short_history.end(), 0.0f)) << i;
    ASSERT_EQ(wide_data[0], std::accumulate(wide_history.end() - 2000, wide_history.end(), 0.0f)) << i;
  }
}

// A failed execution still advances the stream. A call that is rejected before the execution doesn't.
TEST(Streaming, MovesOnWhenARunFails) {
  for (const uint32_t failure : {FAIL, EXHAUST}) {
    HandMadeGraph graph;
    auto *z = graph.output("z", fp32, {1}), *x = graph.input("x", fp32, {1});
    graph.call(WINDOW_SUM, {z, graph.streaming_state("s", fp32, {5}, 4)}, {x});
    // The failing operation comes after the sum, so each run has already stored its sample and its
    // result when it ends with an error.
    graph.call(failure, {}, {});
    Context context(VELTGraphContextMakeStreaming(graph.image(), "main", 0, nullptr));
    std::vector<float> sum(1), x_data = {1};
    for (int i = 1; i <= 5; ++i) {
      EXPECT_LT(context.run({bytes_of(sum), bytes_of(x_data), {}}), 0);
      // The state starts with zeros and each sample is 1, so the sum after run i is i. It would
      // stay at 1 if a failure kept the stream in place. The second call has no data for x and is
      // rejected early, so it must not move the window, or the next sum would be too small.
      EXPECT_EQ(sum[0], float(i)) << context.last_message;
      EXPECT_LT(context.run({bytes_of(sum), {}, {}}), 0);
    }
  }
}

TEST(Streaming, AChildProcessHasStatesOfItsOwn) {
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {1}), *x = graph.input("x", fp32, {1});
  graph.call(WINDOW_SUM, {z, graph.streaming_state("s", fp32, {5}, 4)}, {x});
  Context context(VELTGraphContextMakeStreaming(graph.image(), "main", 0, nullptr));
  std::vector<float> sum(1);
  const auto run = [&](float next) {
    std::vector<float> x_data = {next};
    EXPECT_EQ(context.run({bytes_of(sum), bytes_of(x_data), {}}), 0) << context.last_message;
  };
  for (int i = 0; i < 5; ++i) run(1);
  // The child inherits a context whose window is full of ones and pushes 2000 samples of 100. If
  // the memory of the state were shared between the processes, these would appear in the parent's
  // window.
  const pid_t child = fork();
  if (child == 0) {
    for (int i = 0; i < 2000; ++i) run(100);
    // Leaving through _exit keeps the child from going on with the remaining tests and from
    // running the exit handlers that it inherited.
    _exit(0);
  }
  // Waiting first makes sure that all writes of the child are done before the parent runs again.
  // Its last five samples are ones, so the sum must be 5.
  ASSERT_EQ(waitpid(child, nullptr, 0), child);
  run(1);
  EXPECT_EQ(sum[0], 5);
}

TEST(Streaming, NeedsAFunctionWhoseStatesMoveOn) {
  HandMadeGraph graph;
  graph.streaming_state("moving", fp32, {5}, 4);
  graph.begin_function("other");
  // The second function gets a state without the extra words, and its attributes are removed as
  // well. The error must name 'still', the state of the chosen function, and not 'moving' from the
  // first one.
  graph.streaming_state("still", fp32, {5}, 4)->extra_words = std::vector<uint64_t>();
  graph.builder.functions.back().attributes.clear();
  // There is no context yet to which a message callback could belong, so the reason is read from
  // stderr.
  testing::internal::CaptureStderr();
  EXPECT_EQ(VELTGraphContextMakeStreaming(graph.image(), "other", 0, nullptr).data, nullptr);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("state 'still' was not compiled"));
}

// --- Threads -----------------------------------------------------------------------------------------------

TEST(Concurrency, OneContextServesOneCallerAtATime) {
  Sum graph;
  Context context(graph);
  std::atomic<int> executed_calls = 0, rejected_calls = 0;
  const auto execute_repeatedly = [&] {
    std::vector<float> z(6), x = {1, 2, 3, 4, 5, 6}, y = {10, 20, 30};
    velt_graph_argument_t arguments[] = {bytes_of(z), bytes_of(x), bytes_of(y)};
    for (int i = 0; i < 2000; ++i) {
      const int result = VELTGraphContextExecute_v2(context, "main", 3, arguments, 0, nullptr);
      // A call may only succeed or be turned away with -1006. It must not wait, crash or return
      // anything else.
      ASSERT_TRUE(result == 0 || result == -1006);
      ++(result ? rejected_calls : executed_calls);
      // Each thread has its own arguments, so a successful run must leave 6 + 2 * 30 = 66 at the
      // end of z whatever the other thread does. After a rejected call, z isn't looked at.
      ASSERT_TRUE(result != 0 || z[5] == 66);
      // Rejected calls report this through a callback, which the other thread may replace at the same time.
      VELTGraphContextSetMessageLogCallback(context, [](uint32_t, const char*, const char*, void*) {}, &executed_calls);
    }
  };
  std::thread other(execute_repeatedly);
  execute_repeatedly();
  other.join();
  // How many calls are rejected depends on the timing, so only their sum is fixed: 2 threads with
  // 2000 calls each.
  EXPECT_GT(executed_calls, 0);
  EXPECT_EQ(executed_calls + rejected_calls, 4000);
}

TEST(Concurrency, ACallerWhoFindsTheContextBusyIsTurnedAway) {
  Sum graph;
  Context context(graph);
  // A message callback runs while its context is busy.
  struct State { velt_graph_context_t context; int result = 0; bool inside = false; } state{context};
  VELTGraphContextSetMessageLogCallback(context, [](uint32_t, const char*, const char*, void* data) {
    auto& state = *static_cast<State*>(data);
    // The flag lets only the first message lead to a call into the context. The rejection of that
    // call could be reported through this callback too, which would otherwise call again.
    if (!std::exchange(state.inside, true)) state.result = VELTGraphContextSetMessageLogMask(state.context, 14);
  }, &state);
  // The unknown name is only a way to make the library send a message while it holds the context.
  EXPECT_EQ(VELTGraphContextGetArgumentPosition(context, "main", "nobody"), -1);
  EXPECT_EQ(state.result, -1006);
}

TEST(Concurrency, ContextsOfOneGraphRunAtTheSameTime) {
  Sum graph(-1);
  // Called once before the threads start, so that no two of them make the first call at the same
  // time.
  graph.image();
  // Each thread has a context and a batch size of its own and shares only the graph. Sizes that
  // leaked from one context to another would make a call fail or leave a wrong last element, which
  // is 1 + 2 * 3 = 7 for every batch.
  const auto run = [&](size_t batch) {
    const velt_graph_context_t context = VELTGraphContextMake(graph.image());
    std::vector<float> z(3 * batch), x(3 * batch, 1), y = {1, 2, 3};
    for (int i = 0; i < 200; ++i) {
      ASSERT_EQ(VELTGraphContextSetBatchSize_v2(context, nullptr, batch), 0);
      velt_graph_argument_t arguments[] = {bytes_of(z), bytes_of(x), bytes_of(y)};
      ASSERT_EQ(VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 0, nullptr), 0);
      ASSERT_EQ(z.back(), 7);
    }
    VELTGraphContextDestroy_v2(context);
  };
  std::vector<std::thread> threads;
  for (size_t batch = 1; batch <= 4; ++batch) threads.emplace_back(run, batch);
  for (std::thread& thread : threads) thread.join();
}

// --- Memory ------------------------------------------------------------------------------------------------

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
std::atomic<int> allocations = 0, failing_allocation = 0;  // number of the allocation that fails
}  // namespace
extern "C" {
// These are the names under which glibc offers its own allocator. The replacements below need
// them, since calling malloc from malloc would never end.
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
// Replacing malloc and calloc covers the whole program, including the library and operator new,
// which gets its memory from malloc. The counter is increased before the comparison, so its first
// value is 1 and a failing_allocation of 0 makes nothing fail. realloc and aligned_alloc aren't
// counted.
void* malloc(size_t size) { return ++allocations == failing_allocation ? nullptr : __libc_malloc(size); }
void* calloc(size_t count, size_t size) {
  return ++allocations == failing_allocation ? nullptr : __libc_calloc(count, size);
}
}
namespace {

TEST(Memory, ASecondExecutionAllocatesNothing) {
  Sum graph(-1);
  Context context(graph);
  std::vector<float> x(6, 1), y = {1, 2, 3};
  ASSERT_EQ(VELTGraphContextSetBatchSize_v2(context, nullptr, 2), 0);
  const auto run = [&] {
    // A plain array is used here instead of a vector, which would allocate memory itself and spoil
    // the count. The output has no address, so the library's own memory for results is covered
    // too.
    velt_graph_argument_t arguments[] = {{nullptr, 0}, bytes_of(x), bytes_of(y)};
    return VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 0, nullptr);
  };
  ASSERT_EQ(run(), 0);
  const int before = allocations;
  // The result is stored and only checked after the counter has been compared, so that no work of
  // the test macros falls between the two readings.
  const int result = run();
  EXPECT_EQ(allocations, before);
  EXPECT_EQ(result, 0);
}

// Programs in C can't catch exceptions, and would be terminated.
TEST(Memory, ExceptionsStayInside) {
  Sum graph(2), dynamic_graph(-1);
  // The images are built in advance, so the failures hit only the calls of the interface and not
  // the construction of the graphs.
  const velt_graph_t static_image = graph.image(), dynamic_image = dynamic_graph.image();
  std::vector<float> z(6), x(6), y(3);
  velt_graph_argument_t arguments[] = {bytes_of(z), bytes_of(x), bytes_of(y)};
  // Each entry tells whether its call succeeded. A failure is an expected answer here, while an
  // exception is not.
  const std::function<bool()> calls[] = {
      [&] { return VELTGraphExecute_v2(static_image, nullptr, 3, arguments, 0, nullptr) == 0; },
      [&] { return VELTGraphGetWorkspaceSize_v2(static_image, nullptr) >= 0; },
      [&] { return VELTGraphGetArgumentPosition(static_image, nullptr, "x") == 1; },
      [&] {
        const velt_graph_context_t context = VELTGraphContextMake(dynamic_image);
        const bool runs = VELTGraphContextSetBatchSize_v2(context, nullptr, 2) == 0 &&
                          VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 0, nullptr) == 0;
        VELTGraphContextDestroy_v2(context);
        return runs;
      }};
  testing::internal::CaptureStderr();
  for (const auto& call : calls) {
    bool succeeds = false;
    // n selects the allocation that fails, counted from the start of the call. A call with 3
    // allocations meets a failure for n = 1, 2 and 3, and at the latest succeeds for n = 4. The
    // limit ends the loop if a call never recovers.
    for (int n = 1; !succeeds && n < 200; ++n) {
      failing_allocation = allocations + n;
      EXPECT_NO_THROW(succeeds = call()) << n;
      // Cleared right away, so that the test's own allocations between two attempts can't fail.
      failing_allocation = 0;
    }
    EXPECT_TRUE(succeeds);
  }
  testing::internal::GetCapturedStderr();
}

// Mapping new pages for the whole result would take longer than an execution with a slightly larger batch.
TEST(Memory, ResultsThatGrowWithEveryRunKeepTheirPages) {
  Sum graph(-1);
  Context context(graph);
  std::vector<float> x(3 * 50'000, 1), y = {1, 2, 3};
  // Counts the faults of this thread that need no disk access, such as the first touch of a new
  // page.
  const auto count_page_faults = [] {
    rusage usage;
    getrusage(RUSAGE_THREAD, &usage);
    return usage.ru_minflt;
  };
  const auto before = count_page_faults();
  // The 100 runs have 500 * (1 + ... + 100) = 2,525,000 rows of 12 bytes, about 7400 pages of 4096
  // bytes. Staying below 7000 is only possible if pages from earlier runs are used again.
  for (uint64_t rows = 500; rows <= 50'000; rows += 500) {
    ASSERT_EQ(VELTGraphContextSetBatchSize_v2(context, nullptr, rows), 0);
    velt_graph_argument_t arguments[] = {{nullptr, 0}, bytes_of(x), bytes_of(y)};
    ASSERT_EQ(VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 0, nullptr), 0);
    ASSERT_EQ(static_cast<float*>(arguments[0].data_ptr)[3 * rows - 1], 7);
    // Callers can change the attributes of a result's pages.
    EXPECT_TRUE(rows != 25'000 || madvise(arguments[0].data_ptr, 4096, MADV_DONTFORK) == 0);
  }
  EXPECT_LT(count_page_faults() - before, 7000);       // the results of all executions have 7400 pages
}
#endif

TEST(Memory, PersistentMemoryLivesAsLongAsItsContext) {
  HandMadeGraph graph;
  graph.call(COUNT_RUNS, {graph.output("count", VELTDataTypeInt32, {1})}, {}).persistent_offset = 0;
  // 4 bytes hold the one 32-bit counter of the operation.
  graph.builder.functions[0].persistent_size = 4;
  std::vector<int32_t> count(1);
  velt_graph_argument_t argument = bytes_of(count);
  // Without a context there is nothing that could keep the counter between runs, so the call is
  // refused.
  EXPECT_EQ(VELTGraphExecute_v2(graph.image(), nullptr, 1, &argument, 0, nullptr), -1);
  Context context(graph), other(graph);
  for (const int32_t expected : {101, 102, 103}) {
    ASSERT_EQ(context.run({argument}), 0) << context.last_message;
    EXPECT_EQ(count[0], expected);
  }
  // The second context starts at 101 although the first has already reached 103, so the memory
  // belongs to the context and not to the graph.
  ASSERT_EQ(other.run({argument}), 0);
  EXPECT_EQ(count[0], 101);
  // Callers of older interfaces allocate contexts of this size.
  EXPECT_EQ(velt_graph_context_t(context).size, 1024 + 4);
  EXPECT_EQ(velt_graph_context_t(Context(*std::make_unique<Sum>())).size, 912);
}

// Records the calls of an allocator that belongs to the caller.
struct Arena {
  // Blocks are kept until the arena is destroyed, even when they are replaced. Their addresses
  // therefore stay distinct, and comparing pointers shows without doubt which block was offered.
  std::vector<std::unique_ptr<std::byte, decltype(&std::free)>> blocks;
  std::vector<void*> previous;
  int released = 0;
  bool is_full = false;

  // On entry, *address is the block that may be replaced, or null for a first request. On return
  // it is the new block. Nothing is copied from the old one.
  static int reallocate(void* context, size_t, void** address, size_t alignment, size_t size) {
    Arena& arena = *static_cast<Arena*>(context);
    arena.previous.push_back(*address);
    // A full arena still records the request, then clears the address and returns an error.
    if (arena.is_full) return *address = nullptr, -1;
    *address = std::aligned_alloc(alignment, align_up(size, alignment));
    arena.blocks.emplace_back(static_cast<std::byte*>(*address), std::free);
    return 0;
  }
  // Only counts the calls and frees nothing, so tests can tell how often an allocator was
  // released.
  static void release(void* context, size_t) { ++static_cast<Arena*>(context)->released; }
};

TEST(Memory, ComesFromTheCallersAllocators) {
  Sum graph(-1);
  Arena workspaces, outputs;
  std::vector<float> x(6, 1), y = {1, 2, 3};
  uint64_t shape[] = {2, 3};
  velt_graph_shape_t shapes[] = {{}, {2, shape}, {}};
  const auto run = [&](Context& context) {
    velt_graph_argument_t arguments[] = {{nullptr, 0}, bytes_of(x), bytes_of(y)};
    EXPECT_EQ(VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 0, nullptr), 0) << context.last_message;
    EXPECT_EQ(static_cast<float*>(arguments[0].data_ptr)[5], 7);
  };
  {
    Context context(graph);
    ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, nullptr, 3, shapes), 0);
    // An allocator without a release function is refused, and the next run shows that the context
    // goes on with its own memory.
    EXPECT_EQ(VELTGraphContextSetWorkspaceAllocationCallback_v2(context, Arena::reallocate, nullptr, 0, &workspaces),
              -1);
    run(context);                                   // uses the memory of the context
    VELTGraphContextSetWorkspaceAllocationCallback_v2(context, Arena::reallocate, Arena::release, 0, &workspaces);
    VELTGraphContextSetOutputAllocationCallback_v2(context, Arena::reallocate, Arena::release, 0, &outputs);
    run(context);
    // The first of these two runs has no block to offer, so it passes null. The second one offers
    // the block that the first received.
    run(context);
    // An allocator is only offered its own blocks for reallocation.
    EXPECT_THAT(workspaces.previous, ElementsAre(nullptr, workspaces.blocks[0].get()));
    EXPECT_THAT(outputs.previous, ElementsAre(nullptr, outputs.blocks[0].get()));
    // The allocator's blocks are kept while a workspace of the caller is used.
    const std::unique_ptr<void, decltype(&std::free)> page(std::aligned_alloc(4096, 4096), std::free);
    velt_graph_argument_t arguments[] = {{nullptr, 0}, bytes_of(x), bytes_of(y)};
    EXPECT_EQ(VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 4096, page.get()), 0);
    // The run before used the caller's page and didn't ask the allocator. This third request
    // offers blocks[1], so the block from the second one wasn't forgotten in the meantime.
    run(context);
    EXPECT_EQ(workspaces.previous.size(), 3u);
    EXPECT_EQ(workspaces.previous.back(), workspaces.blocks[1].get());
    VELTGraphContextSetWorkspaceAllocationCallback_v2(context, nullptr, nullptr, 0, nullptr);
    // Removing the allocator of the workspace releases it at once, unlike that of the outputs,
    // whose results the caller may still read.
    EXPECT_EQ(workspaces.released, 1);
    run(context);
    // Outputs stay valid until the context is destroyed. The caller's blocks must not accumulate in the pool.
    VELTGraphContextSetOutputAllocationCallback_v2(context, nullptr, nullptr, 0, nullptr);
    EXPECT_EQ(outputs.released, 0);
    const MemoryPool& pool = static_cast<const GraphInternal*>(velt_graph_context_t(context).data)->pool;
    run(context);
    // Taken after a run with the context's own memory, so the three rounds below should find
    // everything they need already in the pool.
    const uint64_t blocks = pool.count;
    for (int i = 0; i < 3; ++i) {
      // The allocator is set and removed without a run in between. It is still released each time,
      // which together with the first removal makes the 4 at the end.
      VELTGraphContextSetWorkspaceAllocationCallback_v2(context, Arena::reallocate, Arena::release, 0, &workspaces);
      VELTGraphContextSetWorkspaceAllocationCallback_v2(context, nullptr, nullptr, 0, nullptr);
      run(context);
    }
    EXPECT_EQ(pool.count, blocks);
  }
  EXPECT_EQ(workspaces.released, 4);
  EXPECT_EQ(outputs.released, 1);
}

// Previous outputs can still be read after another allocator is set, so the allocator isn't released with its
// workspace.
TEST(Memory, OneAllocatorForAllGetsItsWorkspaceBack) {
  Sum graph(1);
  Arena memory;
  Context context(graph);
  std::vector<float> x(3, 1);
  for (int i = 0; i < 3; ++i) {
    VELTGraphContextSetWorkspaceAllocationCallback_v2(context, Arena::reallocate, Arena::release, 0, &memory);
    VELTGraphContextSetOutputAllocationCallback_v2(context, Arena::reallocate, Arena::release, 0, &memory);
    // With one row, x and y both have 3 elements, so the same vector serves for both.
    velt_graph_argument_t arguments[] = {{nullptr, 0}, bytes_of(x), bytes_of(x)};
    ASSERT_EQ(VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 0, nullptr), 0) << context.last_message;
    VELTGraphContextSetWorkspaceAllocationCallback_v2(context, nullptr, nullptr, 0, nullptr);
    VELTGraphContextSetOutputAllocationCallback_v2(context, nullptr, nullptr, 0, nullptr);
  }
  // Each of the 3 runs asks twice, once for the workspace and once for the output. Only the first
  // run may pass null, so 2 of the 6 requests do. Later runs offer the blocks from before, though
  // the allocator was removed and set again.
  EXPECT_EQ(memory.previous.size(), 6u);
  EXPECT_EQ(std::ranges::count(memory.previous, nullptr), 2);
}

TEST(Memory, IsReleasedThoughACallbackThrows) {
  Sum graph(1);
  Arena workspaces, outputs;
  // An exception that leaves a destructor ends the program, so it has to be caught while the
  // context is destroyed. The allocator of the outputs must be released nevertheless.
  const auto fail = [](void*, size_t) { throw std::runtime_error("this arena can't be released"); };
  {
    Context context(graph);
    VELTGraphContextSetWorkspaceAllocationCallback_v2(context, Arena::reallocate, fail, 0, &workspaces);
    VELTGraphContextSetOutputAllocationCallback_v2(context, Arena::reallocate, Arena::release, 0, &outputs);
  }
  EXPECT_EQ(outputs.released, 1);
}

// Callers reuse their arguments while the allocator of outputs changes, or fails.
TEST(Memory, OutputsFollowTheirAllocator) {
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {-1}), *x = graph.input("x", fp32, {-1});
  graph.call(ADD, {z}, {x, x});
  Context context(graph);
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
  std::vector<float> data(5000, 3);
  // `result` keeps the address from the previous run, whoever provided it, and every run has to
  // decide whether this memory may be used again.
  VELTTensor result = {}, input = tensor(data, {1});
  const auto run = [&](int64_t size) {
    input.size[0] = size;
    const int status = context.run({{&result, 0}, {&input, 0}});
    if (status == 0) {
      EXPECT_EQ(static_cast<float*>(result.data)[size - 1], 6);
    }
    return status;
  };
  Arena outputs;
  const auto use_arena = [&] {
    VELTGraphContextSetOutputAllocationCallback_v2(context, Arena::reallocate, Arena::release, 0, &outputs);
  };
  EXPECT_EQ(run(1), 0);
  // result.data now points to memory of the context, which must not be offered to the arena for
  // reallocation.
  use_arena();
  EXPECT_EQ(run(5000), 0) << context.last_message;       // the context's own block is too small
  outputs.is_full = true;
  // The arena records blocks[0] as offered, then fails. The context must forget that block, so the
  // next request passes null and receives blocks[1].
  EXPECT_EQ(run(5000), -1);
  outputs.is_full = false;
  EXPECT_EQ(run(1), 0) << context.last_message;
  EXPECT_EQ(outputs.previous.back(), nullptr);           // a block that could not be reallocated isn't offered again

  VELTGraphContextSetOutputAllocationCallback_v2(context, nullptr, nullptr, 0, nullptr);
  // Without the arena, the result comes from the context again. When the arena is set once more,
  // it is offered blocks[1], its own last block, and not the address that `result` holds at that
  // time.
  EXPECT_EQ(run(5000), 0) << context.last_message;
  use_arena();
  EXPECT_EQ(run(5000), 0) << context.last_message;
  EXPECT_EQ(outputs.previous.back(), outputs.blocks[1].get());
}

TEST(Memory, ReplacedFunctionsRunInTheOtherContext) {
  const auto make_graph = [](float offset, VELTDataType type = fp32) {
    auto graph = std::make_unique<HandMadeGraph>();
    auto *z = graph->output("z", fp32, {1}), *x = graph->input("x", fp32, {1});
    // The operation finds the function to call by the name in this record: 4 characters, "plus".
    // The function adds `offset` to its input, so the result tells whose version ran.
    struct { uint64_t length = 4; char name[8] = "plus"; } record;
    graph->call(0x1b90, record, {z}, {x});
    graph->begin_function("plus");
    auto *b = graph->output("b", type, {1}), *a = graph->input("a", fp32, {1});
    graph->call(ADD, {b}, {a, graph->constant<float>({1}, {offset})});
    return graph;
  };
  // `odd` returns int32 from its function where the others return fp32, so it can't stand in for
  // theirs.
  const auto one = make_graph(1), ten = make_graph(10), odd = make_graph(1, VELTDataTypeInt32);
  Context context(*one), other(*ten), different(*odd);
  std::vector<float> z(1), x = {5};
  const auto run = [&] {
    // The temporary vector lives until the end of the whole expression, so its data stays valid
    // during the call.
    return VELTGraphContextExecute_v2(context, "main", 2, std::vector{bytes_of(z), bytes_of(x)}.data(), 0, nullptr);
  };
  ASSERT_EQ(run(), 0) << context.last_message;
  EXPECT_EQ(z[0], 6);
  velt_graph_function_replacement_t replacements[] = {{"nobody", other}, {"plus", different}};
  // The second entry doesn't fit and the whole call fails. Afterwards the same list succeeds with
  // "nobody" still in it, so a name that the graph doesn't have is no error.
  EXPECT_EQ(VELTGraphContextReplaceFunctions(context, replacements, 2), -1);
  replacements[1].context = other;
  EXPECT_EQ(VELTGraphContextReplaceFunctions(context, replacements, 2), 0);
  ASSERT_EQ(run(), 0) << context.last_message;
  // The function now comes from `ten`: 5 + 10 instead of 5 + 1.
  EXPECT_EQ(z[0], 15);

  // A function that would call itself through another context is rejected.
  HandMadeGraph back;
  auto *c = back.output("c", fp32, {1}), *d = back.input("d", fp32, {1});
  back.call(ADD, {c}, {d, d});
  back.begin_function("plus");
  auto *e = back.output("e", fp32, {1}), *f = back.input("f", fp32, {1});
  struct { uint64_t length = 4; char name[8] = "main"; } record;
  back.call(0x1b90, record, {e}, {f});
  Context cyclic(back);
  velt_graph_function_replacement_t replace_plus{"plus", cyclic}, replace_main{"main", context};
  // "plus" now runs in the third context, where it calls that context's "main", which doubles its
  // input. This is still a chain with an end.
  EXPECT_EQ(VELTGraphContextReplaceFunctions(context, &replace_plus, 1), 0);
  // This replacement would close the circle: "main" calls "plus" in the other context, which would
  // call the first "main" again. The refusal must leave the earlier replacement in place, so the
  // last run yields 5 + 5 = 10.
  EXPECT_EQ(VELTGraphContextReplaceFunctions(cyclic, &replace_main, 1), -1);
  ASSERT_EQ(run(), 0) << context.last_message;
  EXPECT_EQ(z[0], 10);
}

}  // namespace
