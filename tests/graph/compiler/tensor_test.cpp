/*
 * Checks tensors and constants on their own: sizes, strides and alignment, versions of a state,
 * views, and constants whose values are computed by generators. A generated constant refers to the
 * sources of its inputs, so sources form a graph in which one input can be reached in many ways.
 * The tests for it count generator calls in a global variable that each of them resets before
 * measuring.
 */
#include "tests/support/compiler_graph.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

using ::testing::ElementsAre;

Tensor* add_tensor(graph_builder& g, std::vector<int64_t> shape, VELTDataType type) {
  return g.tensor("t", std::move(shape), type);
}

TEST(Tensor, SizesAndAlignment) {
  graph_builder g;
  // Elements and extent are counts of elements and bytes is the size of the data; -1 marks what
  // depends on a dynamic size. Five Int4 values take 20 bits, rounded up to 3 bytes. An empty
  // shape is a scalar with one element, whereas a size of 0 gives no elements. The product of the
  // two large sizes is 2^80, too much for int64_t, and must be reported as size_overflow.
  struct test_case {
    std::vector<int64_t> shape, strides;
    VELTDataType type;
    int64_t elements, bytes, extent;
    uint32_t compact;
  };
  for (const test_case& r : std::vector<test_case>{{{2, -1, 4}, {-1, 4, 1}, VELTDataTypeFloat32, -1, -1, -1, 4},
                                                   {{3, 4}, {4, 1}, VELTDataTypeFloat16, 12, 24, 12, 2},
                                                   {{10}, {1}, VELTDataTypeBoolean, 10, 10, 10, 1},
                                                   {{5}, {1}, VELTDataTypeInt4, 5, 3, 5, 1},
                                                   {{}, {}, VELTDataTypeFloat32, 1, 4, 1, 4},
                                                   {{0, 7}, {7, 1}, VELTDataTypeFloat32, 0, 0, 0, 4},
                                                   {{int64_t{1} << 40, int64_t{1} << 40},
                                                    {int64_t{1} << 40, 1},
                                                    VELTDataTypeFloat32,
                                                    size_overflow,
                                                    size_overflow,
                                                    size_overflow,
                                                    4}}) {
    const Tensor* t = add_tensor(g, r.shape, r.type);
    EXPECT_EQ(t->strides, r.strides);
    EXPECT_EQ(t->num_elements(), r.elements);
    EXPECT_EQ(t->data_size_in_bytes(), r.bytes);
    EXPECT_EQ(t->contiguous_extent(), r.extent);
    // The row with the dynamic size is the only one with three dimensions, so this condition
    // exempts exactly that row.
    EXPECT_TRUE(t->is_contiguous() || r.shape.size() == 3);   // dynamic sizes are only contiguous in the outermost
                                                              // dimension
    EXPECT_EQ(t->required_alignment(true), r.compact);
    EXPECT_EQ(t->required_alignment(false), 256u);
  }
  EXPECT_EQ(add_tensor(g, {3, 4}, VELTDataTypeFloat16)->storage_info().row_bytes, 8u);
}

TEST(Tensor, VersionsAndViews) {
  graph_builder g;
  MutableTensor* state = g.function->add_tensor(g.tensor("state")->to_mutable_tensor())->as_state();
  // Versions form one chain. Although v3 is requested from v1, it is appended after v2 and
  // numbered accordingly.
  MutableTensor *v1 = state->add_version(), *v2 = state->add_version(), *v3 = v1->add_version();
  EXPECT_EQ(v2->name(), "state.v2");
  EXPECT_EQ(v3->name(), "state.v3");
  EXPECT_EQ(v2->next_version(), v3);
  EXPECT_EQ(state->newest_version(), v3);
  EXPECT_EQ(v3->first_version(), state);
  EXPECT_EQ(v3->clone()->as_state(), nullptr);
  EXPECT_EQ(state->to_mutable_tensor(), nullptr);

  Tensor* base = g.tensor("b");
  Tensor* outer = g.function->add_tensor(std::make_unique<TensorView>(*base, base, 8));
  const TensorView inner(*v2, outer, 4);
  // A view of a view refers directly to the underlying tensor, with the offsets added: 8 + 4 = 12.
  EXPECT_EQ(inner.target, base);
  EXPECT_EQ(inner.byte_offset, 12u);
  EXPECT_EQ(TensorView::make_view_of(*v2, base)->name(), "state.v2{view_of: b}");
  EXPECT_TRUE(TensorView(*base, base).is_same_as(*base) && base->is_same_as(TensorView(*base, base)));
  EXPECT_FALSE(inner.is_same_as(*base));
}

// Adds 1 to the average of the first and the last input, and counts its calls.
int generator_calls;
// Computes just as many elements as the output's shape asks for, which lets a caller request only
// the beginning of a constant.
bool average_plus_one(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                      const GeneratorParams*) {
  ++generator_calls;
  const auto* a = reinterpret_cast<const float*>(inputs[0].data);
  const auto* b = reinterpret_cast<const float*>(inputs.back().data);
  for (int64_t i = 0; i < output.shape[0]; ++i) reinterpret_cast<float*>(output.data)[i] = (a[i] + b[i]) / 2 + 1;
  return true;
}

TEST(Constant, ChainsOfGeneratorsAreProducedOnceAndComparedInLinearTime) {
  const auto first = TensorConstant::make_fp32("c", std::vector<float>{1, 2, 3});
  const auto make_chain = [&] {
    auto last = std::make_unique<TensorConstant>(*first);
    // Each link uses its predecessor for both inputs, so the average is the predecessor itself and
    // every link adds 1. The number of paths doubles with each link, so hashing, comparing or
    // generating must handle a shared source once instead of following every path.
    for (int i = 0; i < 100000; ++i) last->set_generator(average_plus_one, {last->source, last->source});
    return last;
  };
  const auto a = make_chain(), b = make_chain();
  EXPECT_EQ(a->source->hash(), b->source->hash());
  EXPECT_TRUE(a->is_same_as(*b));
  EXPECT_FALSE(a->is_same_as(*first));

  // Constants that are stored in the graph and computed from each other are generated only once.
  std::vector<ConstantSource::pointer> constants;
  // Each constant is made from the one before it and from first, and all of them stay in the
  // vector.
  for (auto last = first->source; constants.size() < 1000; last = constants.back())
    constants.push_back(ConstantSource::from_generator(last->descriptor(), average_plus_one, {last, first->source}));
  generator_calls = 0;
  for (const auto& source : constants) EXPECT_EQ(source->materialize().size(), 12u);
  // One call per constant, because each finds its predecessor already computed. Starting from the
  // beginning each time would take 1 + 2 + ... + 1000 = 500500 calls.
  EXPECT_EQ(generator_calls, 1000);

  generator_calls = 0;
  float prefix[2];
  // Asks for two of the three floats. After 100000 links, 1 and 2 have become 100001 and 100002,
  // which float represents exactly.
  ASSERT_TRUE(a->source->read_into(std::as_writable_bytes(std::span(prefix))));
  EXPECT_EQ(generator_calls, 100000);
  EXPECT_THAT(prefix, ElementsAre(100001, 100002));
}

TEST(Constant, ValuesOfWeightFilesAreKnownByTheirPlace) {
  const auto c = TensorConstant::make_fp32("c", std::vector<float>{1, 2, 3});
  // Every source has its own zeroed memory, so neither the address nor the bytes can decide the
  // comparisons: equal offset and size make two sources equal, and a different offset makes them
  // different despite equal contents.
  const auto make_file_source = [&](uint64_t offset, uint64_t size) {
    const std::shared_ptr<const std::byte[]> data(new std::byte[size]());
    return ConstantSource::from_memory(data, {VELTDataTypeUInt8, {int64_t(size)}, {1}, nullptr, size},
                                       WeightFilePosition{"w.bin", offset});
  };
  EXPECT_TRUE(make_file_source(64, 12)->equals(*make_file_source(64, 12)));
  EXPECT_FALSE(make_file_source(64, 12)->equals(*make_file_source(64, 16)));
  EXPECT_FALSE(make_file_source(64, 12)->equals(*make_file_source(128, 12)));
  c->source =
      ConstantSource::from_generator(c->source->descriptor(), average_plus_one, {c->source, make_file_source(0, 12)});
  EXPECT_FALSE(c->source->is_inline());
  EXPECT_TRUE(c->is_inline_constant());      // since weights are not stored in a separate file
}

TEST(Constant, StripedStorage) {
  Tensor like("w");
  like.data_type = VELTDataTypeFloat16;
  like.set_shape({3, 8, 100});
  const TensorConstantStriped striped(like, {VELTDataTypeFloat16, 64, 128, 1});
  // Without padding, each of the three outer entries would have 8 * 100 = 800 elements. The
  // striped form stores 1024 for each, and num_elements counts the padding.
  EXPECT_EQ(striped.num_elements(), 3 * 1024);
  EXPECT_THAT(striped.strides, ElementsAre(1024));
  EXPECT_EQ(static_cast<const TensorConstantStriped&>(*striped.clone()).num_elements(), 3 * 1024);
}

}  // namespace
}  // namespace velt::test
