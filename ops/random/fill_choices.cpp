// Choices by their probabilities: a uniform number is compared with running sums.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/random/values.h"
#include "ops/random/generator.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

// The mask ignores the lowest bit, so two neighboring layout values pass the second test.
bool is_sized_array(VELTDataLayout layout) { return layout == VELTDataLayoutVector || (layout & 0xfffe) == 0x8000; }

// Rows lie along dimension 0.
bool load(const VELTNDArrayDescriptor& given, view& tensor) {
  return (is_sized_array(given.layout) && ndarray_to_last_major(given, tensor) == 0) ||
         log_error("VELT Random: Invalid descriptor");
}

// Sizes along dimension 0 may differ, because one tensor has samples there and the other classes.
// The stride must be 1, since rows are converted as contiguous runs. The maximum with 1 keeps the
// compared range empty for rank 0.
bool have_equal_rows(const view& a, const view& b) {
  return a.stride[0] == 1 && b.stride[0] == 1 && a.rank == b.rank &&
         std::equal(a.size + 1, a.size + std::max<size_t>(a.rank, 1), b.size + 1);
}

// Which class a number between 0 and the sum of all weights falls into. Sums are made in double precision, so that rare
// classes count beside frequent ones, and those without a weight are never chosen.
class weighted_classes {
 public:
  static constexpr size_t block = weight_block;
  // At least 1, so that a last sum exists even without classes.
  static constexpr size_t blocks_of(size_t count) { return std::max<size_t>(1, (count + block - 1) / block); }

  // Keeps both pointers, so the weights and sums must stay unchanged while the object is used.
  // `ends` needs room for `blocks_of(count)` sums. Block sums of 3, 0 and 5 become 3, 3 and 8.
  weighted_classes(const float* weights, size_t count, double* ends) : weights_(weights), count_(count), ends_(ends) {
    for_this_processor(random_table).sum_blocks(weights, count, ends);
    for (size_t i = 1; i < blocks_of(count); ++i) ends[i] += ends[i - 1];
  }

  float choose(uint32_t word) {
    const double* const last = ends_ + blocks_of(count_) - 1;
    const double at = word * 0x1p-32 * *last;
    // The search leaves out the last sum, so the result is at most the last block. With sums 3, 3
    // and 8, the word 0x60000000 gives 0.375 * 8 = 3, which skips the empty block 1 and finds
    // block 2.
    const auto found = static_cast<size_t>(std::upper_bound(ends_, last, at) - ends_);
    if (found != inside_) enter(found);
    const double rest = std::min(found == 0 ? at : at - ends_[found - 1], below_end_);
    int64_t passed = 0;
    // Counts the sums that don't exceed the rest, which gives the index of the first larger one.
    // Weights 1, 2, 0, 4 have sums 1, 3, 3, 7, so a rest of 3 selects class 3. Infinite padding
    // isn't counted.
    for (size_t i = 0; i < padded_; ++i) passed += sums_[i] <= rest;
    return static_cast<float>(found * block + static_cast<size_t>(passed));
  }

 private:
  // Makes the running sums of one block, which later words in the same block reuse. `block` must
  // be a multiple of 4, or the padding of a full block would overrun `sums_`.
  void enter(size_t found) {
    inside_ = found;
    const size_t first = found * block, n = std::min(block, count_ - first);
    double sum = 0;
    for (size_t i = 0; i < n; ++i) sums_[i] = sum += weights_[first + i];
    padded_ = align_up(n, size_t{4});
    std::fill(sums_ + n, sums_ + padded_, std::numeric_limits<double>::infinity());
    // What rounding leaves between two sums of a block belongs to its last class that has a weight.
    below_end_ = std::nextafter(sum, -1.0);
  }

  const float* weights_;
  size_t count_;
  const double* ends_;                   // sums up to the end of each block
  double sums_[block], below_end_ = 0;   // of the one that was looked into last
  // The initial index matches no block, so the first choice loads one.
  size_t inside_ = ~size_t{0}, padded_ = 0;
};

}  // namespace

int fill_choices(random_stream& stream, const view& out, const view& probabilities, bool are_logits,
                 const filter_parameters& memory_functions) {
  const VELTDataType type = out.data_type;
  if (!is_floating(type) || probabilities.data_type != type)
    return refuse_with_errno("VELT Random Fill Categorical Float: Unsupported data type");
  const size_t samples = out.size[0], count = probabilities.size[0];
  const size_t blocks = weighted_classes::blocks_of(count);
  // Block sums come first, then the weights in fp32. Two floats fit in a double: 5 classes get 5 /
  // 2 + 1 = 3 doubles, room for 6 floats.
  const call_memory memory(memory_functions, blocks + count / 2 + 1, sizeof(double));
  if (!memory.data) return -1;
  auto* const ends = static_cast<double*>(memory.data);
  auto* const weights = reinterpret_cast<float*>(ends + blocks);
  const element_conversion widen(type, VELTDataTypeFloat32), narrow(VELTDataTypeFloat32, type);
  loop_nest<2> rows;
  for (size_t k = 1; k < out.rank; ++k) rows.add(out.size[k], {out.stride[k], probabilities.stride[k]});
  const size_t bytes = element_bytes(type);
  for_each_run(rows, all_runs(rows), [&](const auto& offset, size_t) {
    widen.run(count, element_ptr(probabilities, offset[1]), weights);
    // Works in place on the converted copy, so the caller's logits stay unchanged. Plain
    // probabilities needn't add up to 1, since `choose` scales by their sum.
    if (are_logits) softmax_rows(VELTDataTypeFloat32, softmax_kind::softmax, weights, weights, 1, count, count);
    weighted_classes classes(weights, count, ends);
    auto* result = element_ptr(out, offset[0]);
    for (size_t done = 0; done < samples; done += 16, result += 16 * bytes) {
      const size_t n = std::min<size_t>(16, samples - done);
      uint32_t words[16] = {};
      float choices[16];
      // Draws one word per sample and no spare ones, so 40 samples take 16, 16 and 8 words.
      stream.draw(words, n);
      for (size_t i = 0; i < n; ++i) choices[i] = classes.choose(words[i]);
      narrow.run(n, choices, result);
    }
  });
  return 0;
}

int random_fill_categorical(random_generator& generator, const VELTNDArrayDescriptor& out,
                            const VELTNDArrayDescriptor& probabilities, bool are_logits) {
  view to, from;
  if (out.layout != probabilities.layout || !load(out, to) || !load(probabilities, from) ||
      !have_equal_rows(to, from) || !to.data || !from.data)
    return refuse_with_errno("VELT Random Fill Categorical Float: Invalid descriptor");
  // Held until all rows are filled, so that concurrent calls can't interleave their draws from the
  // stream.
  const std::lock_guard held(generator.lock);
  return fill_choices(generator.stream, to, from, are_logits, generator.parameters);
}

}  // namespace velt
