// A dictionary that is trained row by row must hold what dense training gives it.
#include "foundation/element.h"
#include "tests/support/descriptors.h"
#include "tests/support/messages.h"

#include <velt/velt.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <random>

namespace velt::test {
namespace {

using values = std::vector<float>;
constexpr size_t rows = 40, width = 5;

// Memory that can run out, and blocks that must all come back.
struct {
  size_t blocks = 0, left = SIZE_MAX;
  bool spend() { return left == SIZE_MAX || (left > 0 && left--); }
} memory;
int allocate(void** block, size_t alignment, size_t size) {
  if (!memory.spend() || posix_memalign(block, alignment, size) != 0) return 1;
  return ++memory.blocks, 0;
}
int reallocate(void** block, size_t, size_t size) {
  if (!memory.spend()) return 1;
  memory.blocks += !*block;
  return *block = std::realloc(*block, size), 0;
}
void release(void* block) { --memory.blocks, std::free(block); }

struct optimizer {
  uint32_t function;
  optimizer_adam_fields adam = {0.1f, 0.9f, 0.99f, 0, 1e-6f, 1, 0.05f, false, 0, 0, VELTOptimizerRegularizationL2};
  optimizer_rmsprop_fields rmsprop = {0.01f, 0.9f, 1e-5f, true, 0.5f, 1, 0, false, 0, 0, 0};
  optimizer_sgd_fields sgd = {0.1f, 0, 1, 0.02f, false, 0, 0, false, VELTOptimizerRegularizationL2, 0};

  bool is_adam() const { return function != 1 && function != 3; }
  const void* fields() const {
    if (function == 1) return &sgd;
    return is_adam() ? static_cast<const void*>(&adam) : &rmsprop;
  }
  size_t size() const { return function == 1 ? sizeof sgd : sizeof adam; }
  size_t accumulators() const { return function == 1 ? sgd.momentum != 0 : function == 3 ? 3 : function > 4 ? 3 : 2; }
};

values random_values(size_t n, uint32_t seed) {
  std::mt19937 random(seed);
  values result(n);
  for (float& x : result) x = std::uniform_real_distribution(-1.0f, 1.0f)(random);
  return result;
}

// Three indices at a time.
class Sparse {
 public:
  explicit Sparse(const optimizer& how, values start = random_values(rows * width, 1), uint32_t flags = 0,
                  float dense_fraction = 0.9f)
      : table(std::move(start)) {
    embedding_layer_parameters p{};
    p.flags = flags;
    p.i_desc = shaped(VELTDataLayoutVector, {3}, VELTDataTypeInt32, nullptr);
    p.o_desc = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat32, nullptr);
    p.dictionary = shaped(VELTDataLayout2DLastMajor, {width, rows}, VELTDataTypeFloat32, table.data());
    p.padding_index = -1;
    sparse_embedding_filter_parameters parameters{};
    parameters.base.allocate = allocate;
    parameters.base.release = release;
    parameters.reallocate = reallocate;
    parameters.initial_capacity = 4;
    parameters.dense_fraction = dense_fraction;
    filter = VELTFilterCreateLayerSparseEmbedding(&p, how.function, how.fields(), &parameters);
  }
  Sparse(const Sparse&) = delete;
  ~Sparse() { VELTFilterDestroy(filter); }

  int read(const std::vector<int32_t>& in) {
    out.resize(in.size() * width);
    return VELTFilterApplyBatch(filter, in.size() / 3, in.data(), 3, out.data(), 3 * width);
  }
  int backward(const std::vector<int32_t>& in, const values& delta) {
    indices.resize(in.size());
    items.resize(in.size() * width);
    gradient = {};
    gradient.sparse_dimension_size[0] = rows;
    gradient.indices = shaped(VELTDataLayoutVector, {1}, VELTDataTypeInt32, indices.data());
    gradient.indices_stride = 1;
    gradient.values = shaped(VELTDataLayout1DLastMajor, {width}, VELTDataTypeFloat32, items.data());
    gradient.values_stride = width;
    const auto from = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat32, delta.data());
    return VELTSparseEmbeddingApplyBackward(filter, in.size() / 3, in.data(), 3, &from, 0, &gradient);
  }
  int step(const void* fields = nullptr) { return VELTSparseEmbeddingOptimizerStep(filter, &gradient, fields); }
  int train(const std::vector<int32_t>& in, const values& delta, const void* fields = nullptr, bool reads = true) {
    return (reads && read(in)) || backward(in, delta) || step(fields);
  }

  values table, out, items;
  std::vector<int32_t> indices;
  sparse_tensor gradient{};
  VELTFilter filter;
};

// The dictionary and its accumulators, one behind the other.
values learned(const Sparse& sparse, size_t accumulators) {
  values all((1 + accumulators) * rows * width);
  VELTNDArrayDescriptor to[4];
  for (size_t i = 0; i <= accumulators; ++i)
    to[i] = shaped(VELTDataLayout2DLastMajor, {width, rows}, VELTDataTypeFloat32, &all[i * rows * width]);
  const VELTNDArrayDescriptor* kept[] = {to + 1, to + 2, to + 3};
  EXPECT_EQ(VELTSparseEmbeddingGetDense(sparse.filter, to, accumulators, kept), 0);
  return all;
}

// What VELTOptimizerStep makes of the whole dictionary.
struct Dense {
  values table = random_values(rows * width, 1);
  std::vector<values> accumulators{3, values(rows * width)};

  values learned(size_t count) const {
    values all = table;
    for (size_t i = 0; i < count; ++i) all.insert(all.end(), accumulators[i].begin(), accumulators[i].end());
    return all;
  }

  void train(const optimizer& how, const std::vector<int32_t>& in, const values& delta) {
    values gradient(rows * width);
    for (size_t i = 0; i < in.size(); ++i)
      for (size_t k = 0; k < width; ++k) gradient[static_cast<size_t>(in[i]) * width + k] += delta[i * width + k];
    const auto describe = [](const values& data) {
      return shaped(VELTDataLayoutVector, {rows * width}, VELTDataTypeFloat32, data.data());
    };
    VELTNDArrayDescriptor x = describe(table), kept[] = {describe(accumulators[0]), describe(accumulators[1]),
                                                         describe(accumulators[2])};
    const VELTNDArrayDescriptor g = describe(gradient);
    VELTNDArrayDescriptor *parameter = &x, *all[] = {kept, kept + 1, kept + 2};
    const VELTNDArrayDescriptor* gradients = &g;
    ASSERT_EQ(VELTOptimizerStep(how.function, how.fields(), 1, &parameter, &gradients, all), 0);
  }
};

std::vector<int32_t> batch_of(int step) { return {step % 4, 7, step % 2 ? 39 : 7, 20 + step, 3, 3}; }

TEST(SparseEmbedding, LearnsWhatDenseTrainingDoes) {
  for (const uint32_t function : {1u, 2u, 3u, 4u, 5u, 6u})
    for (const float dense_fraction : {0.0f, 0.9f, 1.0f}) {
      const bool reads = dense_fraction != 0.9f;                 // else gradients come from another copy of the model
      optimizer how{function};
      Sparse sparse(how, random_values(rows * width, 1), 0, dense_fraction);
      ASSERT_TRUE(sparse.filter);
      Dense dense;
      for (int step = 0; step < 10; ++step) {
        const values delta = random_values(6 * width, 100 + static_cast<uint32_t>(step));
        const bool changes = step == 6;                          // half the rate from here on
        if (changes) how.adam.learning_rate /= 2, how.rmsprop.learning_rate /= 2, how.sgd.learning_rate /= 2;
        ASSERT_EQ(sparse.train(batch_of(step), delta, changes ? how.fields() : nullptr, reads), 0);
        how.adam.time_step = static_cast<float>(step + 1);
        dense.train(how, batch_of(step), delta);
      }
      // Rows that are read catch up; the others do it later.
      ASSERT_EQ(sparse.read({24, 25, 26}), 0);
      EXPECT_EQ(sparse.out, values(&dense.table[24 * width], &dense.table[27 * width]));
      EXPECT_EQ(learned(sparse, how.accumulators()), dense.learned(how.accumulators())) << function;
      EXPECT_EQ(sparse.table, dense.table);
    }
  EXPECT_EQ(memory.blocks, 0u);
}

// Rows that rest leave out steps, which must go unnoticed, also where a weight is nearly 0. The rate is the highest one
// until momentum has settled, then it changes in each step, and once another field does.
void expect_bits_of_dense_training(optimizer how) {
  values start = random_values(rows * width, 1);
  start[0] = 1e-30f;
  Sparse sparse(how, start);
  Dense dense{start};
  for (int step = 0; step < 1500; ++step) {
    const std::vector<int32_t> in = step % 700 < 40 ? batch_of(step % 20) : std::vector<int32_t>{38, 38, 38};
    const values delta = random_values(in.size() * width, 100 + static_cast<uint32_t>(step));
    const float rate = 0.01f * static_cast<float>(step < 600 ? 5 : 1 + step % 5);
    how.adam.learning_rate = how.rmsprop.learning_rate = how.sgd.learning_rate = rate;
    if (step == 1000) how.adam.beta2 = 0.999f, how.sgd.regularization_scale = 0;
    how.adam.time_step = static_cast<float>(step + 1);
    ASSERT_EQ(sparse.train(in, delta, how.fields()), 0);
    dense.train(how, in, delta);
  }
  EXPECT_EQ(learned(sparse, how.accumulators()), dense.learned(how.accumulators())) << how.function;
}

TEST(SparseEmbedding, KeepsTheBitsOfRowsThatRest) {
  optimizer how{};
  how.adam.regularization_scale = 0;
  how.sgd = {0, 0.9f, 1, 1e-9f, false, 0, 0, false, VELTOptimizerRegularizationL1, 0};
  for (how.function = 1; how.function <= 6; ++how.function) expect_bits_of_dense_training(how);
  // The second moment vanishes before the first one does, and rows that have stayed as they are move again.
  how.function = 2, how.adam.beta1 = 0.6f, how.adam.beta2 = 0.5f, how.adam.epsilon = 1e-30f;
  expect_bits_of_dense_training(how);
}

TEST(SparseEmbedding, GoesOnFromWhatWasSaved) {
  for (const uint32_t function : {1u, 2u, 3u}) {
    optimizer how{function}, slower = how;
    slower.adam.learning_rate = slower.rmsprop.learning_rate = slower.sgd.learning_rate = 0.003f;
    Sparse first(how);
    const auto train = [&](Sparse& each, int begin, int end) {
      for (int step = begin; step < end; ++step)
        ASSERT_EQ(each.train(batch_of(step), random_values(6 * width, 100 + static_cast<uint32_t>(step)),
                             step == 2 ? slower.fields() : nullptr),
                  0);
    };
    train(first, 0, 5);
    sparse_tensor saved[3];
    uint64_t steps = 0, changes = 0;
    const uint64_t* change_steps = nullptr;
    const void* fields = nullptr;
    const size_t count = how.accumulators();
    LogCapture log;
    EXPECT_EQ(VELTSparseGetRepresentation(first.filter, count, saved, &steps, nullptr, nullptr, nullptr), -1);
    EXPECT_THAT(log.take(), ::testing::HasSubstr("have previosuly been updated"));
    ASSERT_EQ(VELTSparseGetRepresentation(first.filter, count, saved, &steps, &changes, &change_steps, &fields), 0);
    EXPECT_EQ(steps, 5u);
    EXPECT_EQ(changes, 1u);
    EXPECT_EQ(change_steps[0], 2u);

    // A change that stands before an earlier one never counts.
    const uint64_t disordered[] = {4, change_steps[0]};
    const optimizer both[] = {how, slower};
    std::vector<std::byte> records(2 * how.size());
    for (size_t i = 0; i < 2; ++i) std::memcpy(&records[i * how.size()], both[i].fields(), how.size());
    Sparse second(how, first.table);
    ASSERT_EQ(VELTSparseSetRepresentation(second.filter, count, saved, steps, 2, disordered, records.data()), 0);
    train(first, 5, 9);
    train(second, 5, 9);
    EXPECT_EQ(first.table, second.table) << function;
    for (Sparse* each : {&first, &second}) {
      const auto own = shaped(VELTDataLayout2DLastMajor, {width, rows}, VELTDataTypeFloat32, each->table.data());
      EXPECT_EQ(VELTSparseEmbeddingGetDense(each->filter, &own, 0, nullptr), 0);
      EXPECT_EQ(each->read({0, 1, 2}), -1);
      EXPECT_THAT(log.take(), ::testing::HasSubstr("Filter is no longer valid"));
    }
    EXPECT_EQ(first.table, second.table) << function;
  }
}

// Running fp32 sums of so many equal gradients are off by hundredths, and so are running means of some that grow. Those
// in bf16 stop at a fraction of them.
TEST(SparseEmbedding, CollectsVeryManyGradients) {
  constexpr size_t many = 900'000;
  for (const uint32_t flags : {0u, uint32_t{VELTEmbeddingFlagScaleByFrequency}}) {
    values delta(many * width, 0.1f);
    for (size_t i = 0; flags != 0 && i < delta.size(); ++i) delta[i] = static_cast<float>(i / width) / many;
    Sparse each({2}, random_values(rows * width, 1), flags);
    const std::vector<int32_t> in(many, 7);
    const float expected = flags ? 0.5f : 0.1f * many;
    ASSERT_EQ(each.backward(in, delta), 0);
    ASSERT_EQ(each.gradient.count, 1u);
    EXPECT_NEAR(each.items[width - 1] / expected, 1, 1e-4f);
    bf16 narrow[width];
    each.gradient.values = shaped(VELTDataLayout1DLastMajor, {width}, VELTDataTypeBFloat16, narrow);
    const auto from = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat32, delta.data());
    ASSERT_EQ(VELTSparseEmbeddingApplyBackward(each.filter, many / 3, in.data(), 3, &from, 0, &each.gradient), 0);
    EXPECT_NEAR(to_float(narrow[width - 1]) / expected, 1, 4e-3f);
  }
}

TEST(SparseEmbedding, CollectsGradients) {
  const values delta = {1, 2, 3, 4, 5, 10, 20, 30, 40, 50, 3, 4, 5, 6, 7};
  const values sum = {4, 6, 8, 10, 12}, mean = {2, 3, 4, 5, 6}, other(delta.begin() + 5, delta.begin() + 10);
  for (const uint32_t flags : {0u, uint32_t{VELTEmbeddingFlagScaleByFrequency}}) {
    Sparse each({2}, random_values(rows * width, 1), flags);
    ASSERT_EQ(each.backward({3, 5, 3}, delta), 0);
    EXPECT_EQ(each.gradient.count, 2u);
    EXPECT_EQ(each.indices[0], 3);
    EXPECT_EQ(each.indices[1], 5);
    EXPECT_EQ(values(each.items.begin(), each.items.begin() + 5), flags ? mean : sum);
    EXPECT_EQ(values(each.items.begin() + 5, each.items.begin() + 10), other);
    std::vector<half> halves;
    for (const float x : delta) halves.push_back(to_half(x));
    const int32_t twice[] = {3, 5, 3};
    std::ranges::fill(each.items, 0.0f);
    const auto narrow = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat16, halves.data());
    ASSERT_EQ(VELTSparseEmbeddingApplyBackward(each.filter, 1, twice, 3, &narrow, 0, &each.gradient), 0);
    EXPECT_EQ(values(each.items.begin(), each.items.begin() + 5), flags ? mean : sum);

    // Where they are: entries that were added to others are marked.
    values in_place = delta;
    std::vector<int32_t> in = {3, -1, 3};
    each.gradient.count = 3;
    each.gradient.indices.data = in.data();
    each.gradient.values.data = in_place.data();
    const auto from = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat32, in_place.data());
    ASSERT_EQ(VELTSparseEmbeddingApplyBackward(each.filter, 1, in.data(), 3, &from, 3 * width, &each.gradient), 0);
    EXPECT_EQ(in, std::vector<int32_t>({3, INT32_MAX, INT32_MAX}));
    EXPECT_EQ(values(in_place.begin(), in_place.begin() + 5), flags ? mean : sum);
    const values before = each.table;
    ASSERT_EQ(each.step(), 0);
    for (size_t i = 0; i < each.table.size(); ++i) EXPECT_EQ(each.table[i] != before[i], i / width == 3) << i;
  }
}

TEST(SparseEmbedding, LosesNothingWhenItRefuses) {
  Sparse each({2}), same({2});
  const values delta = random_values(3 * width, 5);
  LogCapture log;
  EXPECT_EQ(each.read({1, 40, 2}), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("Input value 40 is out of range [0, 40)"));
  EXPECT_EQ(each.read({1, -2, 2}), -1);
  EXPECT_EQ(each.backward({1, 2, 40}, delta), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("Input value 40 out of range"));

  // Without memory for more rows a step fails as a whole, however far it came; then it goes on.
  const std::vector<int32_t> batches[] = {{0, 1, 2}, {3, 4, 5}, {6, 7, 8}};
  const optimizer slower = {2, {0.01f, 0.9f, 0.99f, 0, 1e-6f, 1, 0, false, 0, 0, 0}};
  for (const auto& in : batches) {
    ASSERT_EQ(each.read(in) | each.backward(in, delta), 0);
    for (size_t left = 0;; ++left) {
      const values before = each.table;
      memory.left = left;
      const int status = each.step(slower.fields());
      memory.left = SIZE_MAX;
      if (status == 0) break;
      EXPECT_EQ(each.table, before);
    }
    ASSERT_EQ(same.train(in, delta, slower.fields()), 0);
    EXPECT_EQ(each.table, same.table);
  }
  log.take();

  optimizer wrong{2};
  wrong.adam.beta1 = 1;
  EXPECT_EQ(each.step(wrong.fields()), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("strictly less than 1"));
  EXPECT_EQ(each.table, same.table);

  // A state that doesn't fit leaves the old one as it is.
  sparse_tensor saved[2];
  uint64_t steps = 0, changes = 0;
  const uint64_t* change_steps = nullptr;
  const void* fields = nullptr;
  ASSERT_EQ(VELTSparseGetRepresentation(each.filter, 2, saved, &steps, &changes, &change_steps, &fields), 0);
  const uint64_t beyond[] = {1, rows};
  for (sparse_tensor& kept : saved)
    kept.count = 2, kept.indices.data = const_cast<uint64_t*>(beyond), kept.indices_stride = 1;
  EXPECT_EQ(VELTSparseSetRepresentation(each.filter, 2, saved, 1, 0, nullptr, nullptr), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("Row 40 is out of range"));
  for (Sparse* one : {&each, &same}) {
    ASSERT_EQ(one->train(batches[1], delta), 0);
    ASSERT_EQ(VELTSparseEmbeddingGetDense(one->filter, nullptr, 0, nullptr), 0);       // brings all rows up to date
  }
  EXPECT_EQ(each.table, same.table);
}

TEST(SparseEmbedding, RefusesWhatHasNoData) {
  const LogCapture log;
  Sparse each({2});
  const values delta = random_values(3 * width, 5);
  ASSERT_EQ(each.backward({1, 2, 3}, delta), 0);
  const auto from = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat32, delta.data());
  const int32_t in[3] = {};
  const auto backward = [&](const VELTNDArrayDescriptor* out_delta, sparse_tensor* gradient) {
    return VELTSparseEmbeddingApplyBackward(each.filter, 1, in, 3, out_delta, 0, gradient);
  };
  EXPECT_EQ(backward(nullptr, &each.gradient), -1);
  EXPECT_EQ(backward(&from, nullptr), -1);
  EXPECT_EQ(VELTSparseEmbeddingOptimizerStep(each.filter, nullptr, nullptr), -1);
  for (void** data : {&each.gradient.indices.data, &each.gradient.values.data}) {
    void* const before = std::exchange(*data, nullptr);
    EXPECT_EQ(backward(&from, &each.gradient), -1);
    EXPECT_EQ(each.step(), -1);
    *data = before;
  }

  uint64_t steps = 0;
  const VELTNDArrayDescriptor* accumulators[2] = {};
  EXPECT_EQ(VELTSparseGetRepresentation(each.filter, 2, nullptr, &steps, nullptr, nullptr, nullptr), -1);
  EXPECT_EQ(VELTSparseSetRepresentation(each.filter, 2, nullptr, 1, 0, nullptr, nullptr), -1);
  const auto own = shaped(VELTDataLayout2DLastMajor, {width, rows}, VELTDataTypeFloat32, each.table.data());
  EXPECT_EQ(VELTSparseEmbeddingGetDense(each.filter, &own, 2, accumulators), -1);
  EXPECT_EQ(VELTSparseEmbeddingGetDense(each.filter, nullptr, 2, nullptr), -1);
  EXPECT_EQ(VELTSparseEmbeddingGetDense(each.filter, &own, 0, nullptr), 0);    // nothing was lost
}

TEST(SparseEmbedding, RefusesOptimizersThatItDoesNotHave) {
  LogCapture log;
  EXPECT_EQ(Sparse({7}).filter, nullptr);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("VELT Sparse Embedding Create: Unsupported optimization function"));
  for (size_t left = 0; left < 4; ++left) {
    memory.left = left;
    EXPECT_EQ(Sparse({2}).filter, nullptr) << left;
    memory.left = SIZE_MAX;
  }
  EXPECT_EQ(memory.blocks, 0u);
}

}  // namespace
}  // namespace velt::test
