// Training a sparse embedding must give the same embedding table as dense training.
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

// Makes allocations fail once `allocations_left` is used up, and counts the blocks that haven't been released.
struct {
  size_t block_count = 0, allocations_left = SIZE_MAX;
  // SIZE_MAX means that there is no limit. With a limit of 2, two calls succeed and the third
  // fails, as does each one after it until the limit is set again.
  bool take_allocation() { return allocations_left == SIZE_MAX || (allocations_left > 0 && allocations_left--); }
} memory;
// Blocks are counted only after they have been allocated, so a failure leaves the count unchanged.
int allocate(void** block, size_t alignment, size_t size) {
  if (!memory.take_allocation() || posix_memalign(block, alignment, size) != 0) return 1;
  return ++memory.block_count, 0;
}
int reallocate(void** block, size_t, size_t size) {
  if (!memory.take_allocation()) return 1;
  // Reallocating a null pointer creates a block, while resizing an existing one must not count it
  // twice.
  memory.block_count += !*block;
  return *block = std::realloc(*block, size), 0;
}
void release(void* block) { --memory.block_count, std::free(block); }

// Settings for all optimizer functions under test. Function 1 uses the SGD fields, 3 the RMSProp
// fields and the others the Adam fields. A test can therefore change the learning rate in all
// three and stay independent of the function.
struct optimizer {
  uint32_t function;
  optimizer_adam_fields adam = {0.1f, 0.9f, 0.99f, 0, 1e-6f, 1, 0.05f, false, 0, 0, VELTOptimizerRegularizationL2};
  optimizer_rmsprop_fields rmsprop = {0.01f, 0.9f, 1e-5f, true, 0.5f, 1, 0, false, 0, 0, 0};
  optimizer_sgd_fields sgd = {0.1f, 0, 1, 0.02f, false, 0, 0, false, VELTOptimizerRegularizationL2, 0};

  bool is_adam() const { return function != 1 && function != 3; }
  // The pointer refers to this object, so it must outlive the use of the fields, and later changes
  // are visible through it.
  const void* fields() const {
    if (function == 1) return &sgd;
    return is_adam() ? static_cast<const void*>(&adam) : &rmsprop;
  }
  size_t size() const { return function == 1 ? sizeof sgd : sizeof adam; }
  // The number depends on the settings: SGD has an accumulator only if its momentum isn't 0.
  // Functions 2 and 4 have two, and 3, 5 and 6 have three.
  size_t accumulator_count() const {
    return function == 1 ? sgd.momentum != 0 : function == 3 ? 3 : function > 4 ? 3 : 2;
  }
};

// The same seed gives the same values. The tests rely on this to start two models from equal
// tables and to give them equal deltas.
values random_values(size_t n, uint32_t seed) {
  std::mt19937 random(seed);
  values result(n);
  for (float& x : result) x = std::uniform_real_distribution(-1.0f, 1.0f)(random);
  return result;
}

// A sparse embedding that looks up 3 indices per batch item.
class Sparse {
 public:
  // The filter gets the address of the table, so training changes the member itself, and tests can
  // compare it without asking the library for a copy.
  explicit Sparse(const optimizer& settings, values initial_table = random_values(rows * width, 1), uint32_t flags = 0,
                  float dense_fraction = 0.9f)
      : table(std::move(initial_table)) {
    embedding_layer_parameters p{};
    p.flags = flags;
    p.i_desc = shaped(VELTDataLayoutVector, {3}, VELTDataTypeInt32, nullptr);
    p.o_desc = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat32, nullptr);
    p.dictionary = shaped(VELTDataLayout2DLastMajor, {width, rows}, VELTDataTypeFloat32, table.data());
    // Index -1 means padding here. Other negative indices are refused and don't count from the
    // end.
    p.padding_index = -1;
    sparse_embedding_filter_parameters parameters{};
    parameters.base.allocate = allocate;
    parameters.base.release = release;
    parameters.reallocate = reallocate;
    // This is far below the 40 rows, so training on more than a few rows needs more memory during
    // a step.
    parameters.initial_capacity = 4;
    parameters.dense_fraction = dense_fraction;
    filter = VELTFilterCreateLayerSparseEmbedding(&p, settings.function, settings.fields(), &parameters);
  }
  Sparse(const Sparse&) = delete;
  ~Sparse() { VELTFilterDestroy(filter); }

  int look_up(const std::vector<int32_t>& in) {
    out.resize(in.size() * width);
    return VELTFilterApplyBatch(filter, in.size() / 3, in.data(), 3, out.data(), 3 * width);
  }
  // Fills the sparse gradient that the next step applies. Each index might be different, so there
  // is room for as many rows as there are indices. Repeated indices are combined, and the call
  // sets the count to the number of rows that it wrote.
  int backward(const std::vector<int32_t>& in, const values& delta) {
    indices.resize(in.size());
    items.resize(in.size() * width);
    // Some tests point the gradient to their own memory or give it another data type. Starting
    // afresh undoes that.
    gradient = {};
    gradient.sparse_dimension_size[0] = rows;
    gradient.indices = shaped(VELTDataLayoutVector, {1}, VELTDataTypeInt32, indices.data());
    gradient.indices_stride = 1;
    gradient.values = shaped(VELTDataLayout1DLastMajor, {width}, VELTDataTypeFloat32, items.data());
    gradient.values_stride = width;
    const auto out_delta = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat32, delta.data());
    // A delta stride of 0 stands for batch items that follow each other without gaps.
    return VELTSparseEmbeddingApplyBackward(filter, in.size() / 3, in.data(), 3, &out_delta, 0, &gradient);
  }
  // Without fields, the step keeps the settings that were passed last, or those from creation.
  int step(const void* fields = nullptr) { return VELTSparseEmbeddingOptimizerStep(filter, &gradient, fields); }
  int train(const std::vector<int32_t>& in, const values& delta, const void* fields = nullptr,
            bool has_forward_pass = true) {
    // Stops at the first call that fails. The result of || is 0 or 1, so the status is only good
    // for a comparison with 0.
    return (has_forward_pass && look_up(in)) || backward(in, delta) || step(fields);
  }

  values table, out, items;
  std::vector<int32_t> indices;
  sparse_tensor gradient{};
  VELTFilter filter;
};

// Returns the embedding table, followed by the optimizer's accumulators.
values read_trained_state(const Sparse& sparse, size_t accumulator_count) {
  values state((1 + accumulator_count) * rows * width);
  // One descriptor is for the table and up to three are for accumulators, the largest number that
  // an optimizer has here.
  VELTNDArrayDescriptor outputs[4];
  for (size_t i = 0; i <= accumulator_count; ++i)
    outputs[i] = shaped(VELTDataLayout2DLastMajor, {width, rows}, VELTDataTypeFloat32, &state[i * rows * width]);
  const VELTNDArrayDescriptor* accumulator_outputs[] = {outputs + 1, outputs + 2, outputs + 3};
  EXPECT_EQ(VELTSparseEmbeddingGetDense(sparse.filter, outputs, accumulator_count, accumulator_outputs), 0);
  return state;
}

// Trains the whole embedding table with VELTOptimizerStep, as a reference.
struct Dense {
  values table = random_values(rows * width, 1);
  // A number doesn't convert implicitly to a vector, so this makes three vectors of zeros, not a
  // list of two elements.
  std::vector<values> accumulators{3, values(rows * width)};

  // The order matches that of read_trained_state, so the two results can be compared directly.
  values trained_state(size_t count) const {
    values state = table;
    for (size_t i = 0; i < count; ++i) state.insert(state.end(), accumulators[i].begin(), accumulators[i].end());
    return state;
  }

  // Rows without an index get a gradient of 0, but are still updated through momentum, moments and
  // regularization. The sparse layer has to reproduce this for rows that it leaves alone for many
  // steps. Indices must be within the table, as they are used without a check.
  void train(const optimizer& settings, const std::vector<int32_t>& in, const values& delta) {
    values gradient(rows * width);
    // Deltas of repeated indices are added in the order of the indices, so that the rounding can
    // match that of the sparse sums.
    for (size_t i = 0; i < in.size(); ++i)
      for (size_t k = 0; k < width; ++k) gradient[static_cast<size_t>(in[i]) * width + k] += delta[i * width + k];
    const auto describe = [](const values& data) {
      return shaped(VELTDataLayoutVector, {rows * width}, VELTDataTypeFloat32, data.data());
    };
    VELTNDArrayDescriptor x = describe(table),
                          accumulator_descriptors[] = {describe(accumulators[0]), describe(accumulators[1]),
                                                       describe(accumulators[2])};
    const VELTNDArrayDescriptor g = describe(gradient);
    // The optimizer takes arrays of pointers to descriptors, here for one parameter.
    VELTNDArrayDescriptor *parameter = &x,
                          *accumulator_pointers[] = {accumulator_descriptors, accumulator_descriptors + 1,
                                                     accumulator_descriptors + 2};
    const VELTNDArrayDescriptor* gradients = &g;
    ASSERT_EQ(VELTOptimizerStep(settings.function, settings.fields(), 1, &parameter, &gradients, accumulator_pointers),
              0);
  }
};

// Mixes rows that occur often with rows that rest. Step 0 gives {0, 7, 7, 20, 3, 3}, and step 3
// gives {3, 7, 39, 23, 3, 3} with row 3 three times. Steps must be below 20, since 20 + step would
// leave the table otherwise.
std::vector<int32_t> make_batch(int step) { return {step % 4, 7, step % 2 ? 39 : 7, 20 + step, 3, 3}; }

TEST(SparseEmbedding, LearnsWhatDenseTrainingDoes) {
  for (const uint32_t function : {1u, 2u, 3u, 4u, 5u, 6u})
    for (const float dense_fraction : {0.0f, 0.9f, 1.0f}) {
      const bool has_forward_pass = dense_fraction != 0.9f;      // otherwise, another copy of the model runs it
      optimizer settings{function};
      Sparse sparse(settings, random_values(rows * width, 1), 0, dense_fraction);
      ASSERT_TRUE(sparse.filter);
      Dense dense;
      for (int step = 0; step < 10; ++step) {
        const values delta = random_values(6 * width, 100 + static_cast<uint32_t>(step));
        const bool changes_rate = step == 6;                     // from here on, the learning rate is halved
        if (changes_rate)
          settings.adam.learning_rate /= 2, settings.rmsprop.learning_rate /= 2, settings.sgd.learning_rate /= 2;
        // The settings are passed only when they change. In the steps after that, the layer must
        // go on with the halved rate by itself.
        ASSERT_EQ(sparse.train(make_batch(step), delta, changes_rate ? settings.fields() : nullptr, has_forward_pass),
                  0);
        // The dense optimizer is told the step number, which starts at 1. The sparse layer mostly
        // gets no settings and has to count its own steps.
        settings.adam.time_step = static_cast<float>(step + 1);
        dense.train(settings, make_batch(step), delta);
      }
      // A lookup applies the pending updates of its rows. Other rows are updated later.
      ASSERT_EQ(sparse.look_up({24, 25, 26}), 0);
      EXPECT_EQ(sparse.out, values(&dense.table[24 * width], &dense.table[27 * width]));
      EXPECT_EQ(read_trained_state(sparse, settings.accumulator_count()),
                dense.trained_state(settings.accumulator_count()))
          << function;
      // Reading the state has applied the remaining updates, so now the whole table must agree.
      EXPECT_EQ(sparse.table, dense.table);
    }
  // The count is shared by all layers, which have been destroyed by now.
  EXPECT_EQ(memory.block_count, 0u);
}

// Compares the results with those of dense training, bit by bit. Updates of rows without gradients are delayed, and
// skipped where they change nothing, also for a weight close to 0. The learning rate has its maximum until the momentum
// has decayed. Then it changes in every step, and another setting changes once.
void expect_bits_of_dense_training(optimizer settings) {
  values initial_table = random_values(rows * width, 1);
  // Such a small weight tests whether an update is wrongly taken for one that changes nothing.
  initial_table[0] = 1e-30f;
  Sparse sparse(settings, initial_table);
  Dense dense{initial_table};
  for (int step = 0; step < 1500; ++step) {
    // Steps 0 to 39, 700 to 739 and 1400 to 1439 use varied batches. In between, only row 38 gets
    // gradients, so other rows rest for 660 steps before they are needed again.
    const std::vector<int32_t> in = step % 700 < 40 ? make_batch(step % 20) : std::vector<int32_t>{38, 38, 38};
    const values delta = random_values(in.size() * width, 100 + static_cast<uint32_t>(step));
    // The rate is 0.05 for the first 600 steps. Then it runs through 0.01 to 0.05 again and again,
    // so a delayed update must use the rate of each step that it makes up for.
    const float rate = 0.01f * static_cast<float>(step < 600 ? 5 : 1 + step % 5);
    settings.adam.learning_rate = settings.rmsprop.learning_rate = settings.sgd.learning_rate = rate;
    if (step == 1000) settings.adam.beta2 = 0.999f, settings.sgd.regularization_scale = 0;
    settings.adam.time_step = static_cast<float>(step + 1);
    // Fields are passed in each step, including those in which nothing but the step number is new.
    ASSERT_EQ(sparse.train(in, delta, settings.fields()), 0);
    dense.train(settings, in, delta);
  }
  EXPECT_EQ(read_trained_state(sparse, settings.accumulator_count()), dense.trained_state(settings.accumulator_count()))
      << settings.function;
}

TEST(SparseEmbedding, KeepsTheBitsOfRowsThatRest) {
  optimizer settings{};
  settings.adam.regularization_scale = 0;
  // A momentum other than 0 gives SGD an accumulator, so rows keep moving after their last
  // gradient. The small L1 term pulls on them as well.
  settings.sgd = {0, 0.9f, 1, 1e-9f, false, 0, 0, false, VELTOptimizerRegularizationL1, 0};
  // The settings are passed by value, so the changes during one training don't reach the next.
  for (settings.function = 1; settings.function <= 6; ++settings.function) expect_bits_of_dense_training(settings);
  // The second moment decays to 0 before the first one does, so rows that had stopped changing change again.
  settings.function = 2, settings.adam.beta1 = 0.6f, settings.adam.beta2 = 0.5f, settings.adam.epsilon = 1e-30f;
  expect_bits_of_dense_training(settings);
}

TEST(SparseEmbedding, GoesOnFromWhatWasSaved) {
  for (const uint32_t function : {1u, 2u, 3u}) {
    optimizer settings{function}, slower_settings = settings;
    // The new rate takes effect in step 2, before the state is saved. The saved state therefore
    // has to include when the settings changed.
    slower_settings.adam.learning_rate = slower_settings.rmsprop.learning_rate = slower_settings.sgd.learning_rate =
        0.003f;
    Sparse first(settings);
    // Deltas depend only on the step number, so two layers that train over the same range get the
    // same input.
    const auto train = [&](Sparse& embedding, int begin, int end) {
      for (int step = begin; step < end; ++step)
        ASSERT_EQ(embedding.train(make_batch(step), random_values(6 * width, 100 + static_cast<uint32_t>(step)),
                                  step == 2 ? slower_settings.fields() : nullptr),
                  0);
    };
    train(first, 0, 5);
    sparse_tensor saved[3];
    uint64_t step_count = 0, change_count = 0;
    const uint64_t* change_steps = nullptr;
    const void* fields = nullptr;
    const size_t count = settings.accumulator_count();
    LogCapture log;
    // Without a place for the changes of the settings, the saved state would be incomplete, so the
    // call must fail.
    EXPECT_EQ(VELTSparseGetRepresentation(first.filter, count, saved, &step_count, nullptr, nullptr, nullptr), -1);
    EXPECT_THAT(log.take(), ::testing::HasSubstr("have previosuly been updated"));
    ASSERT_EQ(
        VELTSparseGetRepresentation(first.filter, count, saved, &step_count, &change_count, &change_steps, &fields), 0);
    EXPECT_EQ(step_count, 5u);
    EXPECT_EQ(change_count, 1u);
    // Steps count from 0 here: the slower settings came with the third step.
    EXPECT_EQ(change_steps[0], 2u);

    // Changes are listed in the order of the calls. A change is ignored if a later one in the list has a lower step.
    const uint64_t unordered_steps[] = {4, change_steps[0]};
    const optimizer all_settings[] = {settings, slower_settings};
    // The records follow each other without gaps, one per change and in the same order as the
    // steps.
    std::vector<std::byte> records(2 * settings.size());
    for (size_t i = 0; i < 2; ++i)
      std::memcpy(&records[i * settings.size()], all_settings[i].fields(), settings.size());
    // The new layer starts from a copy of the current table. Its accumulators and step count are
    // set before either layer trains on, since both must continue from the same point.
    Sparse second(settings, first.table);
    ASSERT_EQ(VELTSparseSetRepresentation(second.filter, count, saved, step_count, 2, unordered_steps, records.data()),
              0);
    train(first, 5, 9);
    train(second, 5, 9);
    // Both layers have the same updates pending, so their tables agree even before those are
    // applied.
    EXPECT_EQ(first.table, second.table) << function;
    for (Sparse* embedding : {&first, &second}) {
      const auto table = shaped(VELTDataLayout2DLastMajor, {width, rows}, VELTDataTypeFloat32, embedding->table.data());
      // Writes the dense table over the layer's own table. After this, the layer must refuse
      // lookups.
      EXPECT_EQ(VELTSparseEmbeddingGetDense(embedding->filter, &table, 0, nullptr), 0);
      EXPECT_EQ(embedding->look_up({0, 1, 2}), -1);
      EXPECT_THAT(log.take(), ::testing::HasSubstr("Filter is no longer valid"));
    }
    EXPECT_EQ(first.table, second.table) << function;
  }
}

// With so many gradients, running fp32 sums of equal values have a relative error of some hundredths, and so have
// running means of growing values. Running bf16 sums stop at a fraction of the result.
TEST(SparseEmbedding, CollectsVeryManyGradients) {
  constexpr size_t index_count = 900'000;
  for (const uint32_t flags : {0u, uint32_t{VELTEmbeddingFlagScaleByFrequency}}) {
    values delta(index_count * width, 0.1f);
    // For the mean, the deltas grow from 0 to almost 1, and their mean is about 0.5. For the sum,
    // they stay at 0.1 and add up to 90000.
    for (size_t i = 0; flags != 0 && i < delta.size(); ++i) delta[i] = static_cast<float>(i / width) / index_count;
    Sparse sparse({2}, random_values(rows * width, 1), flags);
    const std::vector<int32_t> in(index_count, 7);
    const float expected = flags ? 0.5f : 0.1f * index_count;
    ASSERT_EQ(sparse.backward(in, delta), 0);
    ASSERT_EQ(sparse.gradient.count, 1u);
    EXPECT_NEAR(sparse.items[width - 1] / expected, 1, 1e-4f);
    bf16 bf16_items[width];
    // Only the data type of the result changes. The deltas are still fp32, so the sum may be
    // rounded to bf16 once at the end.
    sparse.gradient.values = shaped(VELTDataLayout1DLastMajor, {width}, VELTDataTypeBFloat16, bf16_items);
    const auto out_delta = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat32, delta.data());
    ASSERT_EQ(
        VELTSparseEmbeddingApplyBackward(sparse.filter, index_count / 3, in.data(), 3, &out_delta, 0, &sparse.gradient),
        0);
    // bf16 has 8 significant bits, so rounding alone can cause a relative error of up to 1 / 256,
    // or about 0.0039.
    EXPECT_NEAR(to_float(bf16_items[width - 1]) / expected, 1, 4e-3f);
  }
}

TEST(SparseEmbedding, CollectsGradients) {
  const values delta = {1, 2, 3, 4, 5, 10, 20, 30, 40, 50, 3, 4, 5, 6, 7};
  const values sum = {4, 6, 8, 10, 12}, mean = {2, 3, 4, 5, 6}, other_row(delta.begin() + 5, delta.begin() + 10);
  for (const uint32_t flags : {0u, uint32_t{VELTEmbeddingFlagScaleByFrequency}}) {
    Sparse sparse({2}, random_values(rows * width, 1), flags);
    // The deltas at positions 0 and 2 both belong to row 3: 1 + 3 = 4 is the first element of the
    // sum, and 2 that of the mean. Row 5 occurs once and keeps its values in both modes.
    ASSERT_EQ(sparse.backward({3, 5, 3}, delta), 0);
    EXPECT_EQ(sparse.gradient.count, 2u);
    EXPECT_EQ(sparse.indices[0], 3);
    EXPECT_EQ(sparse.indices[1], 5);
    EXPECT_EQ(values(sparse.items.begin(), sparse.items.begin() + 5), flags ? mean : sum);
    EXPECT_EQ(values(sparse.items.begin() + 5, sparse.items.begin() + 10), other_row);
    std::vector<half> halves;
    for (const float x : delta) halves.push_back(to_half(x));
    const int32_t repeated[] = {3, 5, 3};
    // Clears the previous result, which would otherwise pass the check below even if nothing were
    // written.
    std::ranges::fill(sparse.items, 0.0f);
    const auto fp16_delta = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat16, halves.data());
    ASSERT_EQ(VELTSparseEmbeddingApplyBackward(sparse.filter, 1, repeated, 3, &fp16_delta, 0, &sparse.gradient), 0);
    EXPECT_EQ(values(sparse.items.begin(), sparse.items.begin() + 5), flags ? mean : sum);

    // Computes the gradient in place: entries that were added to an earlier entry get an index outside the table.
    values in_place = delta;
    std::vector<int32_t> in = {3, -1, 3};
    // The index and value arrays are now both input and output, with room for three entries.
    sparse.gradient.count = 3;
    sparse.gradient.indices.data = in.data();
    sparse.gradient.values.data = in_place.data();
    const auto out_delta = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat32, in_place.data());
    ASSERT_EQ(VELTSparseEmbeddingApplyBackward(sparse.filter, 1, in.data(), 3, &out_delta, 3 * width, &sparse.gradient),
              0);
    // Position 0 collects both gradients of row 3. Position 1 was padding and position 2 has been
    // merged, so both become INT32_MAX.
    EXPECT_EQ(in, std::vector<int32_t>({3, INT32_MAX, INT32_MAX}));
    EXPECT_EQ(values(in_place.begin(), in_place.begin() + 5), flags ? mean : sum);
    const values old_table = sparse.table;
    ASSERT_EQ(sparse.step(), 0);
    // The step must skip the entries outside the table. Only row 3 changes now, as updates of rows
    // without gradients are delayed.
    for (size_t i = 0; i < sparse.table.size(); ++i) EXPECT_EQ(sparse.table[i] != old_table[i], i / width == 3) << i;
  }
}

TEST(SparseEmbedding, LosesNothingWhenItRefuses) {
  // The reference gets just the calls that succeed. Equal tables at the end show that the refused
  // calls left no trace.
  Sparse sparse({2}), reference({2});
  const values delta = random_values(3 * width, 5);
  LogCapture log;
  EXPECT_EQ(sparse.look_up({1, 40, 2}), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("Input value 40 is out of range [0, 40)"));
  // Only -1 is padding, so -2 is refused as well.
  EXPECT_EQ(sparse.look_up({1, -2, 2}), -1);
  EXPECT_EQ(sparse.backward({1, 2, 40}, delta), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("Input value 40 out of range"));

  // If an allocation fails, a step changes nothing, and can be repeated.
  const std::vector<int32_t> batches[] = {{0, 1, 2}, {3, 4, 5}, {6, 7, 8}};
  const optimizer slower_settings = {2, {0.01f, 0.9f, 0.99f, 0, 1e-6f, 1, 0, false, 0, 0, 0}};
  for (const auto& in : batches) {
    ASSERT_EQ(sparse.look_up(in) | sparse.backward(in, delta), 0);
    // Allows one more allocation in each round, so the step fails at each allocation in turn until
    // it has enough. The gradient stays the same and is applied once. The three batches use nine
    // different rows, more than the initial capacity of 4.
    for (size_t allocations = 0;; ++allocations) {
      const values old_table = sparse.table;
      memory.allocations_left = allocations;
      const int status = sparse.step(slower_settings.fields());
      // The limit applies to all layers, so it has to be lifted before the reference trains.
      memory.allocations_left = SIZE_MAX;
      if (status == 0) break;
      EXPECT_EQ(sparse.table, old_table);
    }
    ASSERT_EQ(reference.train(in, delta, slower_settings.fields()), 0);
    EXPECT_EQ(sparse.table, reference.table);
  }
  // Drops the messages of the failed steps, so that the next check sees only its own.
  log.take();

  optimizer invalid_settings{2};
  invalid_settings.adam.beta1 = 1;
  EXPECT_EQ(sparse.step(invalid_settings.fields()), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("strictly less than 1"));
  EXPECT_EQ(sparse.table, reference.table);

  // Restoring an invalid state fails and keeps the current state.
  sparse_tensor saved[2];
  uint64_t step_count = 0, change_count = 0;
  const uint64_t* change_steps = nullptr;
  const void* fields = nullptr;
  ASSERT_EQ(VELTSparseGetRepresentation(sparse.filter, 2, saved, &step_count, &change_count, &change_steps, &fields),
            0);
  const uint64_t out_of_range[] = {1, rows};
  // Starts from a valid saved state and replaces the row indices. Row 1 exists, but 40 is one past
  // the last row.
  for (sparse_tensor& accumulator : saved)
    accumulator.count = 2, accumulator.indices.data = const_cast<uint64_t*>(out_of_range),
    accumulator.indices_stride = 1;
  EXPECT_EQ(VELTSparseSetRepresentation(sparse.filter, 2, saved, 1, 0, nullptr, nullptr), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("Row 40 is out of range"));
  for (Sparse* embedding : {&sparse, &reference}) {
    // One more step on rows that were trained before also depends on the accumulators and the step
    // count. It would give another result if the failed restore had changed them.
    ASSERT_EQ(embedding->train(batches[1], delta), 0);
    ASSERT_EQ(VELTSparseEmbeddingGetDense(embedding->filter, nullptr, 0, nullptr), 0);  // applies all pending updates
  }
  EXPECT_EQ(sparse.table, reference.table);
}

TEST(SparseEmbedding, RefusesWhatHasNoData) {
  // Collects the messages of the refused calls, which aren't compared here.
  const LogCapture log;
  Sparse sparse({2});
  const values delta = random_values(3 * width, 5);
  // Fills the gradient with valid pointers first, so that each call below is refused for the one
  // thing that it lacks.
  ASSERT_EQ(sparse.backward({1, 2, 3}, delta), 0);
  const auto valid_delta = shaped(VELTDataLayout2DLastMajor, {width, 3}, VELTDataTypeFloat32, delta.data());
  const int32_t in[3] = {};
  const auto backward = [&](const VELTNDArrayDescriptor* out_delta, sparse_tensor* gradient) {
    return VELTSparseEmbeddingApplyBackward(sparse.filter, 1, in, 3, out_delta, 0, gradient);
  };
  EXPECT_EQ(backward(nullptr, &sparse.gradient), -1);
  EXPECT_EQ(backward(&valid_delta, nullptr), -1);
  EXPECT_EQ(VELTSparseEmbeddingOptimizerStep(sparse.filter, nullptr, nullptr), -1);
  // Takes away the indices and then the values, and puts each pointer back before the next round.
  for (void** data : {&sparse.gradient.indices.data, &sparse.gradient.values.data}) {
    void* const old_data = std::exchange(*data, nullptr);
    EXPECT_EQ(backward(&valid_delta, &sparse.gradient), -1);
    EXPECT_EQ(sparse.step(), -1);
    *data = old_data;
  }

  uint64_t step_count = 0;
  const VELTNDArrayDescriptor* accumulators[2] = {};
  EXPECT_EQ(VELTSparseGetRepresentation(sparse.filter, 2, nullptr, &step_count, nullptr, nullptr, nullptr), -1);
  EXPECT_EQ(VELTSparseSetRepresentation(sparse.filter, 2, nullptr, 1, 0, nullptr, nullptr), -1);
  const auto table = shaped(VELTDataLayout2DLastMajor, {width, rows}, VELTDataTypeFloat32, sparse.table.data());
  // The array of accumulator outputs exists, but its two entries are null. The next call has no
  // array at all.
  EXPECT_EQ(VELTSparseEmbeddingGetDense(sparse.filter, &table, 2, accumulators), -1);
  EXPECT_EQ(VELTSparseEmbeddingGetDense(sparse.filter, nullptr, 2, nullptr), -1);
  // the refused calls haven't changed the layer
  EXPECT_EQ(VELTSparseEmbeddingGetDense(sparse.filter, &table, 0, nullptr), 0);
}

TEST(SparseEmbedding, RefusesOptimizersThatItDoesNotHave) {
  LogCapture log;
  EXPECT_EQ(Sparse({7}).filter, nullptr);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("VELT Sparse Embedding Create: Unsupported optimization function"));
  // Creation needs at least four allocations. If one fails, the blocks obtained before it must be
  // released, which the final count confirms.
  for (size_t allocations = 0; allocations < 4; ++allocations) {
    memory.allocations_left = allocations;
    EXPECT_EQ(Sparse({2}).filter, nullptr) << allocations;
    memory.allocations_left = SIZE_MAX;
  }
  EXPECT_EQ(memory.block_count, 0u);
}

}  // namespace
}  // namespace velt::test
