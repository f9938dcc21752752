// Writes serialized graphs that are built by hand, and reads them with the accessors.
#include "tests/support/hand_made_graph.h"

#include "graph/ir/lookup.h"

#include <gtest/gtest.h>

#include <set>

using namespace velt;
using namespace velt::test;

namespace {

constexpr VELTDataType fp32 = VELTDataTypeFloat32;

// The caller keeps the graph and must keep it alive while it uses the view, because the view is
// set up from the address and size of the graph's image.
GraphView open_view(HandMadeGraph& graph) {
  GraphView view;
  init_graph_view(view, graph.image().data, graph.image().size);
  return view;
}

// Builds one small graph with a tensor of each common kind, writes it, and checks that the
// accessors give back the values that were put in. Operation 0 reads x and c and writes t;
// operation 1 turns t into z.
TEST(Image, OpensAndAnswersWhatWasPutIn) {
  HandMadeGraph graph;
  graph.debug_info = true;
  auto* x = graph.input("x", fp32, {2, 3});              // created before the output; records still list outputs first
  auto* z = graph.output("z", fp32, {2, 3});
  auto* t = graph.intermediate(VELTDataTypeFloat16, {5});
  auto* c = graph.constant<int32_t>({3}, {7, 8, 9});
  // The parameters are a plain struct whose bytes go into the image. The test later casts the
  // stored bytes back to the same struct, so both sides must agree on its layout.
  struct record { int64_t a; double b; } const parameters{1, 2.5};
  graph.call(0x7fff, parameters, {t}, {x, c}).description = "first";
  graph.call(0x7ffe, {z}, {t}).name = "second";
  graph.builder.compiler_user_data["key"] = "value";

  const GraphView view = open_view(graph);
  ASSERT_EQ(view.status, ViewStatus::valid);
  const IR::SerializedFunction* main = find_function(view, "main");
  ASSERT_TRUE(main);
  // z has id 0 and x has id 1, although x was created first. Code that needs an id has to look it
  // up, not count creations.
  EXPECT_EQ(get_tensor_id_from_name(view, "z", "main"), 0u);
  // A null function name is accepted here, where the graph has a single function.
  EXPECT_EQ(get_tensor_id_from_name(view, "x", nullptr), 1u);
  EXPECT_EQ(get_function_op_range(view, *main).end, 2u);
  // t holds 5 elements of 2 bytes, so 10 bytes is the least that the workspace can have. Padding
  // may add to it, hence no exact comparison.
  EXPECT_GE(main->workspace_size, 10u);

  const auto& op = view.operations[0];
  EXPECT_EQ(op.output_count, 1u);
  EXPECT_EQ(reinterpret_cast<const record*>(get_op_params(view, op))->b, 2.5);
  EXPECT_STREQ(get_op_description(view, 0), "first");
  EXPECT_STREQ(get_op_name(view, 1), "second");
  // Operands are numbered with the outputs first: 0 is t, 1 is x and 2 is c.
  const IR::SerializedTensor& constant = get_op_tensor(view, op, 2);
  EXPECT_EQ(get_tensor_byte_size(view, constant), 12);
  EXPECT_EQ(static_cast<const int32_t*>(get_constant_data(view, constant))[2], 9);
  const struct view shape = make_tensor_shape_view(view, get_op_tensor(view, op, 1));
  EXPECT_EQ(shape.rank, 2u);
  // No strides were given for x, so they follow from its sizes {2, 3}: a step in the first
  // dimension skips a row of 3 elements.
  EXPECT_EQ(shape.stride[0], 3);
}

// Tensor 0 is the output, so the constants are tensors 1 and 2. The one of size 0 has no element
// to read and must give nullopt instead of whatever bytes lie at its offset; the other gives its
// value.
TEST(Image, NoNumberIsReadFromAnEmptyTensor) {
  HandMadeGraph graph;
  graph.output("z", fp32, {1});
  graph.constant<float>({0}, {});
  graph.constant<float>({1}, {3});
  const GraphView view = open_view(graph);
  ASSERT_EQ(view.status, ViewStatus::valid);
  const TemporaryContext context(view);
  EXPECT_EQ(get_tensor_scalar_as_float(context, view.tensors[1]), std::nullopt);
  EXPECT_EQ(get_tensor_scalar_as_float(context, view.tensors[2]), 3);
}

TEST(Image, TwoWritesGiveTheSameBytes) {
  const auto make = [](HandMadeGraph& graph) {
    graph.call(0x7fff, uint64_t{2}, {graph.output("z", fp32, {4})}, {graph.constant<float>({4}, {1, 2, 3, 4})});
    return graph.bytes();
  };
  // Both graphs exist at the same time and so at different addresses. An address or an
  // uninitialized padding byte that got into an image would make the two differ. They also outlive
  // the comparison of their bytes.
  const auto graphs = std::make_unique<HandMadeGraph[]>(2);
  EXPECT_TRUE(std::ranges::equal(make(graphs[0]), make(graphs[1])));
}

TEST(Image, ByteSizeByLayout) {
  struct test_case { const char* description; IR::gen::Tensor tensor; int64_t bytes; };
  const auto tensor = [](VELTDataType type, std::vector<int64_t> sizes, std::vector<int64_t> strides = {},
                         std::vector<uint16_t> factors = {}) {
    IR::gen::Tensor result;
    result.data_type = type, result.sizes = std::move(sizes), result.strides = std::move(strides);
    result.interleave_factors = std::move(factors);
    return result;
  };
  // The sizes reach up to the last element. 3 x 3 elements of 3 bits are 27 bits, rounded up to 4
  // bytes. With rows 8 apart, the last element is number 1*8 + 2 = 10, so 11 elements of 4 bytes
  // make 44. Interleaved by 4, the 5 rows fill two blocks, and 1*8 + 1*4 + 4 = 16 bytes. A size of
  // 0 gives 0 whatever the strides are, and an unknown size gives -1.
  const test_case cases[] = {
      {"scalar", tensor(fp32, {}), 4},
      {"three bits", tensor(VELTDataTypeUInt3, {3, 3}), 4},
      {"rows 8 apart", tensor(fp32, {2, 3}, {8, 1}), 44},
      {"interleaved by 4: two whole blocks", tensor(VELTDataTypeInt8, {5, 2}, {8, 4}, {4, 1}), 16},
      {"empty, strided", tensor(fp32, {0, 3}, {8, 1}), 0},
      {"unknown size", tensor(fp32, {-1, 3}), -1},
  };
  for (const test_case& row : cases) {
    HandMadeGraph graph;
    IR::gen::Tensor* output = graph.output("z", fp32, {});
    // Just the fields that describe the layout are copied, so that the output keeps the name and
    // identity that the graph gave it.
    output->data_type = row.tensor.data_type, output->sizes = row.tensor.sizes, output->strides = row.tensor.strides;
    output->interleave_factors = row.tensor.interleave_factors;
    const GraphView view = open_view(graph);
    ASSERT_EQ(view.status, ViewStatus::valid) << row.description;
    EXPECT_EQ(get_tensor_byte_size(view, view.tensors[0]), row.bytes) << row.description;
  }
}

// Four constants of 12 bytes start at multiples of 64. Mode 0 stores four of them, 3*64 + 12 = 204
// bytes. Mode 1 shares those with the same data pointer, which leaves three, 140 bytes. Mode 2
// also shares equal contents, which leaves two, 76 bytes.
TEST(Image, ConstantsAreStoredOnce) {
  struct test_case { int mode; uint64_t bytes; bool shares_equal_values; };
  for (const auto& [mode, bytes, shared] :
       {test_case{0, 3 * 64 + 12, false}, test_case{1, 2 * 64 + 12, false}, test_case{2, 64 + 12, true}}) {
    HandMadeGraph graph;
    graph.builder.deduplication_mode = mode;
    auto* a = graph.constant<float>({3}, {1, 2, 3});
    auto* other = graph.constant<float>({3}, {1, 2, 4});
    auto* same_data = graph.constant<float>({3}, {});
    // This makes the tensor point to the very bytes of a, unlike the tensor named equal, which has
    // its own copy of the same values.
    same_data->data = a->data;
    auto* equal = graph.constant<float>({3}, {1, 2, 3});
    graph.call(0x7fff, {graph.output("z", fp32, {3})}, {a, other, same_data, equal});
    const uint64_t planned_size = IR::gen::GraphWriter(graph.finalize_builder(), false).compute_max_size()->graph;
    // equal data is only found while the constants are written
    EXPECT_EQ(planned_size == graph.image().size, mode != 2);
    const GraphView view = open_view(graph);
    EXPECT_EQ(view.weights_size_needed, bytes) << mode;
    EXPECT_EQ(view.tensors[same_data->id.index()].data_offset == view.tensors[a->id.index()].data_offset, mode != 0);
    EXPECT_EQ(view.tensors[equal->id.index()].data_offset == view.tensors[a->id.index()].data_offset, shared);
    // The tensor named other is left out, because its last value is 4. A wrongly shared offset
    // would show up here as a wrong value.
    for (const auto* tensor : {a, same_data, equal})
      EXPECT_EQ(static_cast<const float*>(get_constant_data(view, view.tensors[tensor->id.index()]))[2], 3);
  }
}

// The first constant takes bytes 0 to 1 and halves takes bytes 2 to 5. The four zero bytes of wide
// equal those of halves, but offset 2 is no multiple of 4, so wide gets its own copy at the next
// multiple of 4 after 6, which is 8.
TEST(Image, EqualBytesServeOnlyThoseWhomTheyAreAlignedFor) {
  HandMadeGraph graph;
  graph.builder.deduplication_mode = 2;
  auto* first = graph.constant<int16_t>({1}, {7});
  auto* halves = graph.constant<int16_t>({2}, {0, 0});
  auto* wide = graph.constant<int32_t>({1}, {0});
  first->alignment = halves->alignment = 2, wide->alignment = 4;
  graph.call(0x7fff, {graph.output("z", fp32, {3})}, {first, halves, wide});
  const GraphView view = open_view(graph);
  ASSERT_EQ(view.status, ViewStatus::valid);
  EXPECT_EQ(view.tensors[halves->id.index()].data_offset, 2u);
  EXPECT_EQ(view.tensors[wide->id.index()].data_offset, 8u);
}

TEST(KernelNames, AreAllDifferent) {
  std::set<uint32_t> ids;
  std::set<std::string> names;
  for (const auto table : get_kernel_tables())
    for (const KernelInfo& row : table) {
      EXPECT_TRUE(ids.insert(row.id).second) << std::hex << row.id << " stands in two tables";
      if (row.name) {
        EXPECT_TRUE(names.insert(row.name).second) << row.name;
      }
      // The addresses are compared, so the lookup must reach this very row and not another one
      // with the same id.
      EXPECT_EQ(find_kernel(row.id), &row);
    }
  EXPECT_GE(names.size(), 427u) << "saved graphs may contain the removed kernels";
  // The last four ids yield the text UNKNOWN instead of a null pointer, so callers can print the
  // result without a check.
  struct { uint32_t id; const char* name; } const rows[] = {
      {0x100, "KERNEL_ARITHMETIC_UNARY"}, {0x1000020, "KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA3"},
      {0x12005, "IR::KERNEL_CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP32xFP16_TO_FP32"},
      {0, "UNKNOWN"}, {0x501, "UNKNOWN"}, {0xa02, "UNKNOWN"}, {0x80000000, "UNKNOWN"}};
  for (const auto& row : rows) EXPECT_STREQ(get_kernel_name(row.id), row.name);
}

}  // namespace
