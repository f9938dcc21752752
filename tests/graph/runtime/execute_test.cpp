// Contexts and executions through the C interface, with graphs made by hand.
#include "tests/graph/runtime/test_kernels.h"
#include "tests/support/hand_made_graph.h"

#include <velt/velt.hpp>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>
#include <thread>

using namespace velt;
using namespace velt::test;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr VELTDataType fp32 = VELTDataTypeFloat32;

// A context whose messages are kept.
class Context {
 public:
  explicit Context(HandMadeGraph& graph) : Context(VELTGraphContextMakeWithLogging(graph.image(), note, nullptr)) {}
  explicit Context(velt_graph_context_t handle) : handle_(handle) { VELTGraphContextSetMessageLogCallback(handle_, note, this); }
  ~Context() { VELTGraphContextDestroy_v2(handle_); }
  operator velt_graph_context_t() const { return handle_; }

  int run(std::vector<velt_graph_argument_t> arguments, std::span<std::byte> workspace = {}) {
    return VELTGraphContextExecute_v2(handle_, nullptr, arguments.size(), arguments.data(), workspace.size(), workspace.data());
  }
  std::string last_message;

 private:
  static void note(uint32_t, const char* message, const char* location, void* self) {
    if (self) static_cast<Context*>(self)->last_message = std::string(message) + (location ? std::string(" @") + location : "");
  }
  velt_graph_context_t handle_;
};

template <class T> velt_graph_argument_t bytes_of(std::vector<T>& values) { return {values.data(), values.size() * sizeof(T)}; }

VELTNDArrayDescriptor descriptor(std::vector<float>& values, std::vector<size_t> sizes) {
  VELTNDArrayDescriptor result = {};
  result.layout = 0x8001 + (static_cast<uint32_t>(sizes.size()) << 16);
  std::ranges::copy(sizes, result.size);
  result.data = values.data();
  result.data_type = fp32;
  return result;
}

VELTTensor tensor(std::vector<float>& values, std::vector<int64_t> sizes) {
  VELTTensor result = {};
  result.data_type = fp32;
  result.rank = static_cast<uint8_t>(sizes.size());
  std::ranges::copy(sizes, result.size);
  result.data = values.data();
  result.data_size_in_bytes = values.size() * sizeof(float);
  return result;
}

// z = (x + y) + y, over a batch of any size when `batch` is negative.
struct Sum : HandMadeGraph {
  explicit Sum(int64_t batch = 2) {
    auto* z = output("z", fp32, {batch, 3});
    auto *x = input("x", fp32, {batch, 3}), *y = input("y", fp32, {3}), *t = intermediate(fp32, {batch, 3});
    call(ADD, {t}, {x, y});
    call(ADD, {z}, {t, y});
  }
};

TEST(Execute, TakesArgumentsOfEveryType) {
  Sum graph;
  Context context(graph);
  std::vector<float> z(6), x = {1, 2, 3, 4, 5, 6}, y = {10, 20, 30};
  const auto expected = ElementsAre(21, 42, 63, 24, 45, 66);

  ASSERT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), 0) << context.last_message;
  EXPECT_THAT(z, expected);

  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeNDArray);
  std::ranges::fill(z, 0);
  VELTNDArrayDescriptor dz = {}, dx = descriptor(x, {2, 3}), dy = descriptor(y, {3});
  dz.data = z.data();
  ASSERT_EQ(context.run({{&dz, 0}, {&dx, 0}, {&dy, 0}}), 0) << context.last_message;
  EXPECT_THAT(z, expected);
  EXPECT_EQ(dz.layout, VELTDataLayout2DFirstMajor);
  EXPECT_THAT(std::span(dz.size).first(2), ElementsAre(2, 3));
  EXPECT_THAT(std::span(dz.stride).first(2), ElementsAre(1, 3));

  // An output without data gets memory that lasts until the next execution.
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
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
  ASSERT_EQ(VELTGraphExecute_v2(graph.image(), "main", 3, arguments, 0, nullptr), 0);
  EXPECT_THAT(z, ElementsAre(3, 5, 7, 3, 5, 7));
}

TEST(Execute, OneContextServesEveryBatchSize) {
  Sum graph(-1);
  Context context(graph);
  EXPECT_EQ(context.run({{}, {}, {}}), -1);
  EXPECT_EQ(VELTGraphContextGetWorkspaceSize_v2(context, nullptr), -1);
  std::vector<float> y = {1, 2, 3};
  for (const uint64_t batch : {1, 7, 0, 3}) {
    std::vector<float> x(3 * batch), z(3 * batch, -1);
    std::iota(x.begin(), x.end(), 0.0f);
    uint64_t x_shape[] = {batch, 3}, z_shape[] = {99, 99};
    velt_graph_shape_t shapes[] = {{2, z_shape}, {2, x_shape}, {}};
    ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, nullptr, 3, shapes), 0);
    EXPECT_THAT(z_shape, ElementsAre(batch, 3));
    EXPECT_EQ(VELTGraphContextGetWorkspaceSize_v2(context, nullptr), std::max<int64_t>(12 * int64_t(batch), 1));
    ASSERT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), 0) << context.last_message;
    for (size_t i = 0; i < z.size(); ++i) ASSERT_EQ(z[i], float(i) + 2 * y[i % 3]) << batch << " " << i;
  }
}

}  // namespace
