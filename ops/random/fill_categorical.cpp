// Samples from categorical distributions. Compares uniformly distributed values with the cumulative sums of the
// weights.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/random/random_kernels.h"
#include "ops/random/generator.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

bool is_vector_or_tensor_layout(VELTDataLayout layout) {
  return is_first_major_layout(layout) || is_last_major_layout(layout) || layout == VELTDataLayoutVector;
}

// Converts a descriptor to a view. Dimension 0 of the view contains the classes if the tensor holds probabilities, or
// the samples if it is the result.
bool load_view(const VELTNDArrayDescriptor& descriptor, view& tensor) {
  if (is_vector_or_tensor_layout(descriptor.layout) && ndarray_to_last_major(descriptor, tensor) == 0) return true;
  return log_error("VELT Random: Invalid descriptor");
}

// Whether both tensors have contiguous rows along dimension 0, and the same sizes in all other dimensions.
bool have_contiguous_matching_rows(const view& a, const view& b) {
  if (a.stride[0] != 1 || b.stride[0] != 1 || a.rank != b.rank) return false;
  for (size_t k = 1; k < a.rank; ++k)
    if (a.size[k] != b.size[k]) return false;
  return true;
}

// Draws classes with probabilities that are proportional to `weights`. A class is drawn if a random value falls into
// its part of the cumulative sum. Sums are in double precision, so that classes with small weights keep their
// probability. Classes with weight 0 are never drawn.
class categorical_sampler {
 public:
  static constexpr size_t block_size = weight_block_size;
  static constexpr size_t count_blocks(size_t class_count) {
    return std::max<size_t>(1, (class_count + block_size - 1) / block_size);
  }

  categorical_sampler(const float* weights, size_t class_count, double* block_sums)
      : weights_(weights), class_count_(class_count), cumulative_block_weights_(block_sums) {
    select_kernels_for_cpu(random_table).sum_weight_blocks(weights, class_count, block_sums);
    for (size_t i = 1; i < count_blocks(class_count); ++i) block_sums[i] += block_sums[i - 1];
  }

  bool has_only_zero_weights() const { return total_weight() == 0; }
  // Whether a weight is infinite or NaN, or one of those that were compared with samples is negative.
  bool has_invalid_weights() const { return has_negative_weight_ || !std::isfinite(total_weight()); }

  // Returns the class for a random word of 32 bits. The word is scaled to a position in the cumulative sum of all
  // weights. The class is found in two steps: first the block of classes that contains this position, by a binary
  // search, and then the class in this block.
  float sample(uint32_t random_word) {
    const double* const last_block_sum = cumulative_block_weights_ + count_blocks(class_count_) - 1;
    const double target_weight = random_word * 0x1p-32 * *last_block_sum;
    const double* const target_block = std::upper_bound(cumulative_block_weights_, last_block_sum, target_weight);
    const auto block = static_cast<size_t>(target_block - cumulative_block_weights_);
    const double weight_of_previous_blocks = block == 0 ? 0 : cumulative_block_weights_[block - 1];
    const double target_weight_in_block = target_weight - weight_of_previous_blocks;
    const size_t class_in_block = block == loaded_block_ ? find_class(target_weight_in_block)
                                                         : load_block(block, target_weight_in_block);
    return static_cast<float>(block * block_size + class_in_block);
  }

 private:
  double total_weight() const { return cumulative_block_weights_[count_blocks(class_count_) - 1]; }

  // Returns the class at a position in the cumulative sum of the loaded block.
  size_t find_class(double target_weight) const {
    // rounding errors could make the target exceed the weight of the block
    target_weight = std::min(target_weight, max_target_weight_);
    // The class is the number of classes whose cumulative weight doesn't exceed the target. The loop has no branch, so
    // that the compiler can vectorize it. The padding is infinite, so it isn't counted.
    int64_t class_in_block = 0;
    for (size_t i = 0; i < padded_size_; ++i) class_in_block += cumulative_weights_[i] <= target_weight ? 1 : 0;
    return static_cast<size_t>(class_in_block);
  }

  // Computes the cumulative weights of the classes in a block, and returns the same as `find_class`. Each sum waits for
  // the previous one, so the other steps in the same loop take no time. The weights are padded to a multiple of 4 with
  // infinity, which no target weight reaches. Not inlined, because this would slow down samples from a loaded block by
  // 7 %.
  [[gnu::noinline]] size_t load_block(size_t block, double target_weight) {
    loaded_block_ = block;
    const size_t first = block * block_size, n = std::min(block_size, class_count_ - first);
    double sum = 0;
    float min_weight = 0;
    size_t class_in_block = 0;
    for (size_t i = 0; i < n; ++i) {
      sum += weights_[first + i];
      min_weight = std::min(min_weight, weights_[first + i]);
      cumulative_weights_[i] = sum;
      class_in_block += sum <= target_weight ? 1 : 0;
    }
    if (min_weight < 0) has_negative_weight_ = true;
    padded_size_ = align_up(n, size_t{4});
    // Replaces the last sum, too: if weights are negative, a target weight could reach it, and select the next class.
    const size_t last_class = std::max<size_t>(n, 1) - 1;
    std::fill(cumulative_weights_ + last_class, cumulative_weights_ + padded_size_,
              std::numeric_limits<double>::infinity());
    // Because of rounding, a target weight can exceed the sum of the block's weights. It is limited to this maximum, so
    // that the last class whose weight isn't 0 is selected.
    max_target_weight_ = std::nextafter(sum, -1.0);
    return target_weight >= sum ? find_class(target_weight) : class_in_block;
  }

  const float* weights_;
  size_t class_count_;
  const double* cumulative_block_weights_;  // sums of all weights up to the end of each block
  // Cumulative sums of the weights in the block of classes that was used last.
  double cumulative_weights_[block_size], max_target_weight_ = 0;
  size_t loaded_block_ = ~size_t{0}, padded_size_ = 0;
  bool has_negative_weight_ = false;             // in a block that was loaded
};

// Reads random words one by one. Draws many at a time, which is faster, but only those that will be read, because later
// calls continue the stream.
class random_word_reader {
 public:
  // The caller has to read exactly `word_count` words.
  random_word_reader(random_stream& stream, size_t word_count) : stream_(stream), undrawn_words_(word_count) {}

  uint32_t read() {
    if (next_word_ == drawn_words_) draw_words();
    return words_[next_word_++];
  }

 private:
  static constexpr size_t buffer_size = 256;

  [[gnu::noinline]] void draw_words() {
    next_word_ = 0;
    drawn_words_ = std::min(buffer_size, undrawn_words_);
    undrawn_words_ -= drawn_words_;
    stream_.draw_words(words_, drawn_words_);
  }

  random_stream& stream_;
  size_t undrawn_words_, next_word_ = 0, drawn_words_ = 0;
  uint32_t words_[buffer_size];
};

// Draws classes from `sampler`, and stores their indices in a contiguous row of `out`, which begins at `row_offset`.
void fill_row(random_word_reader& random_words, categorical_sampler& sampler, const element_conversion& from_fp32,
              const view& out, ptrdiff_t row_offset) {
  constexpr size_t chunk_size = 16;
  const size_t sample_count = out.size[0];
  for (size_t begin = 0; begin < sample_count; begin += chunk_size) {
    const size_t n = std::min(chunk_size, sample_count - begin);
    float sampled_classes[chunk_size];
    for (size_t i = 0; i < n; ++i) sampled_classes[i] = sampler.sample(random_words.read());
    from_fp32.convert(n, sampled_classes, element_ptr(out, row_offset + static_cast<ptrdiff_t>(begin)));
  }
}

bool are_classes_masked(const float* logits, size_t class_count) {
  return std::all_of(logits, logits + class_count,
                     [](float x) { return x == -std::numeric_limits<float>::infinity(); });
}

// Replaces the logits in contiguous rows by probabilities. If all logits of a row are -infinity, its probabilities are
// 0. Such rows are left out of the softmax, which would log an error for them.
void convert_logits(float* logits, size_t row_count, size_t class_count) {
  const auto convert_rows = [&](range rows) {
    float* const first_row = logits + rows.begin * class_count;
    softmax_each_row(VELTDataTypeFloat32, softmax_kind::softmax, {first_row, class_count}, {first_row, class_count},
                     rows.size(), class_count);
  };
  size_t first_unconverted_row = 0;
  for (size_t row = 0; row < row_count; ++row) {
    float* const row_logits = logits + row * class_count;
    if (!are_classes_masked(row_logits, class_count)) continue;
    convert_rows({first_unconverted_row, row});
    std::fill_n(row_logits, class_count, 0.0f);
    first_unconverted_row = row + 1;
  }
  convert_rows({first_unconverted_row, row_count});
}

}  // namespace

int fill_categorical(random_stream& stream, const view& out, const view& probabilities, bool are_logits,
                     const filter_parameters& parameters) {
  const VELTDataType type = out.data_type;
  if (!is_floating(type) || probabilities.data_type != type)
    return report_failure_with_errno("VELT Random Fill Categorical Float: Unsupported data type");
  const size_t class_count = probabilities.size[0];
  loop_nest<2> row_nest;
  for (size_t k = 1; k < out.rank; ++k) row_nest.add_dimension(out.size[k], {out.stride[k], probabilities.stride[k]});
  // Short rows are converted together, because a softmax of several rows is faster.
  constexpr size_t max_converted_weights = 2048;     // so that they stay in L1
  const size_t row_count = row_nest.run_count();
  const size_t max_rows = std::max<size_t>(1, std::min(row_count, max_converted_weights / (class_count + 1)));
  // The scratch buffer has a sum for each block of classes, followed by the weights of `max_rows` rows in fp32.
  const size_t block_count = categorical_sampler::count_blocks(class_count);
  const size_t max_weight_doubles = max_rows * class_count / 2 + 1;
  const call_scratch scratch(parameters, block_count + max_weight_doubles, sizeof(double));
  if (!scratch.data) return -1;
  auto* const block_sums = static_cast<double*>(scratch.data);
  auto* const weights = reinterpret_cast<float*>(block_sums + block_count);
  const element_conversion to_fp32(type, VELTDataTypeFloat32);
  const element_conversion from_fp32(VELTDataTypeFloat32, type);
  random_word_reader random_words(stream, row_count * out.size[0]);
  bool has_row_without_classes = false, has_invalid_row = false;
  for (size_t first_row = 0; first_row < row_count; first_row += max_rows) {
    const range rows = {first_row, std::min(first_row + max_rows, row_count)};
    float* row_weights = weights;
    for_each_run(row_nest, rows, [&](const auto& offsets, size_t) {
      to_fp32.convert(class_count, element_ptr(probabilities, offsets[1]), row_weights);
      row_weights += class_count;
    });
    if (are_logits) convert_logits(weights, rows.size(), class_count);
    row_weights = weights;
    for_each_run(row_nest, rows, [&](const auto& offsets, size_t) {
      categorical_sampler sampler(row_weights, class_count, block_sums);
      if (sampler.has_only_zero_weights()) has_row_without_classes = true;
      fill_row(random_words, sampler, from_fp32, out, offsets[0]);
      if (sampler.has_invalid_weights()) has_invalid_row = true;
      row_weights += class_count;
    });
  }
  // The numbers have been written in any case, so the call succeeds.
  if (has_row_without_classes && class_count > 0)
    report_failure("VELT Random Fill Categorical Float: all classes of a row have probability 0");
  if (has_invalid_row)
    report_failure("VELT Random Fill Categorical Float: a row has a negative, infinite or NaN probability");
  return 0;
}

int random_fill_categorical(random_generator& generator, const VELTNDArrayDescriptor& out,
                            const VELTNDArrayDescriptor& probabilities, bool are_logits) {
  view out_view, probability_view;
  const bool are_loaded =
      out.layout == probabilities.layout && load_view(out, out_view) && load_view(probabilities, probability_view);
  if (!are_loaded || !have_contiguous_matching_rows(out_view, probability_view) || !out_view.data ||
      !probability_view.data)
    return report_failure_with_errno("VELT Random Fill Categorical Float: Invalid descriptor");
  const std::lock_guard guard(generator.lock);
  return fill_categorical(generator.stream, out_view, probability_view, are_logits, generator.parameters);
}

}  // namespace velt
