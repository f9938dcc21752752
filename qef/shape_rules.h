// What the shape of an operator's result is, one function per operator (or per group of operators that share it).
// Parser, op classes and run-time shape routines all ask here.
//
// Every function takes the operands' shapes, then the numbers that shape the result, in the order in which
// docs/model-format.md lists the operator's parameters. It answers with an empty text and writes the result, or says
// what does not fit and leaves the result as it was. Unknown sizes fit everywhere; a size that depends on one is
// unknown. Where a comment says "declared", the result holds the wanted shape on entry and is checked.
#pragma once

#include <velt/qef/shape.h>

#include <concepts>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

namespace QEF {

// Stands for a number that is known only at run time.
inline constexpr int64_t at_run_time = std::numeric_limits<int64_t>::min();

// Whole numbers of any integer type as a caller holds them: known, known only at run time, or not given.
class ints {
 public:
  constexpr ints() = default;
  template <std::integral T> constexpr ints(const T* values, size_t count)
      : data_(values), size_(count), read_([](const void* data, size_t i) -> int64_t {
          return static_cast<int64_t>(static_cast<const T*>(data)[i]);
        }) {}
  template <class List> requires std::integral<typename List::value_type>
  constexpr ints(const List& values) : ints(values.data(), values.size()) {}
  static constexpr ints only_count(size_t count) {
    ints list;
    list.size_ = count;
    list.read_ = [](const void*, size_t) { return at_run_time; };
    return list;
  }

  constexpr bool given() const { return read_ != nullptr; }
  constexpr size_t size() const { return size_; }
  constexpr int64_t operator[](size_t i) const { return read_(data_, i); }

 private:
  const void* data_ = nullptr;
  size_t size_ = 0;
  int64_t (*read_)(const void*, size_t) = nullptr;
};

namespace shape_rules {

// What does not fit; empty, and false, when all is good.
struct problem : std::string {
  using std::string::string;
  problem(std::string text) : std::string(std::move(text)) {}
  explicit operator bool() const { return !empty(); }
};
using shapes = std::span<const shape>;
using text = std::string_view;

// The place of an axis that may count from the end; none when it lies outside the rank.
constexpr std::optional<size_t> find_axis(int64_t axis, size_t rank) {
  const int64_t at = axis < 0 ? axis + static_cast<int64_t>(rank) : axis;
  return at >= 0 && at < static_cast<int64_t>(rank) ? std::optional<size_t>(at) : std::nullopt;
}

// The number of elements; negative when unknown, the largest number when it does not fit.
int64_t count(std::span<const int64_t> sizes);

// Elementwise
problem join(shapes operands, shape& result);                              // broadcasting from the right
problem binary(const shape& x, const shape& y, shape& result);
problem select(const shape& cond, const shape& a, const shape& b, shape& result);
problem same(const shape& x, shape& result);
problem same_along_axis(const shape& x, int64_t axis, shape& result);      // softmax, cumsum, argsort
problem prelu(const shape& x, const shape& alpha, shape& result);
problem softplus_parametric(const shape& x, const shape& alpha, const shape& beta, shape& result);
problem band_part(const shape& x, shape& result);

// Changes of rank and order
problem squeeze(const shape& x, ints axes, shape& result);                 // declared without axes
problem expand_dims(const shape& x, ints axes, shape& result);             // the same
problem flatten2d(const shape& x, int64_t axis, shape& result);
problem reshape(const shape& x, ints target, shape& result);
problem reshape_like(const shape& x, shape& result);                       // declared
problem transpose(const shape& x, ints perm, shape& result);
problem reverse(const shape& x, ints axes, shape& result);                 // all axes without a list
problem reverse_sequence(const shape& x, const shape& lengths, int64_t seq_axis, int64_t batch_axis, shape& result);

// Windows. `pad` holds two amounts per spatial dimension. Where a pad type is unknown, a declared size stays: whoever
// compiles the operator refuses it by name
problem conv(const shape& x, const shape& weight, const shape* bias, ints strides, ints dilations, text pad_type,
             ints pad, int64_t groups, shape& result);
problem conv_transpose(const shape& x, const shape& weight, const shape* bias, ints strides, ints dilations,
                       text pad_type, ints pad, int64_t groups, ints output_shape, shape& result);
// One result per gradient asked for: of x, of the weight, of the bias.
problem conv_grad(const shape& dy, const shape& x, const shape& weight, bool has_input_grad, bool has_weight_grad,
                  bool has_bias_grad, ints strides, ints dilations, text pad_type, ints pad, int64_t groups,
                  std::span<shape> results);
// A declared size stays where that of x is known: the pads are fitted to it.
problem pool(const shape& x, ints kernel_sizes, ints strides, text pad_type, ints pad, bool ceil_mode, shape& result);

// Products
problem linear(const shape& x, const shape& weight, const shape* bias, shape& result);
problem matmul(const shape& x, const shape& y, bool transpose_x, bool transpose_y, shape& result);
problem einsum(shapes values, text equation, shape& result);
problem scaled_dot_product_attention(const shape& query, const shape& key, const shape& value, const shape* attn_mask,
                                     shape& result);

// Normalization and reductions
problem batch_norm(const shape& x, const shape& mean, const shape& variance, const shape* gamma, const shape* beta,
                   shape& result);
problem instance_norm(const shape& x, const shape* gamma, const shape* beta, shape& result);
problem layer_norm(const shape& x, const shape* gamma, const shape* beta, ints axes, shape& result);
problem local_response_norm(const shape& x, int64_t size, shape& result);
problem reduce(const shape& x, ints axes, bool keep_dims, shape& result);
problem reduce_arg(const shape& x, int64_t axis, bool keep_dims, shape& result);
problem topk(const shape& x, int64_t k, int64_t axis, std::span<shape> results);

// Images
problem crop(const shape& x, ints crop_height, ints crop_width, shape& result);
problem upsample(const shape& x, double scale_factor_height, double scale_factor_width, shape& result);
problem resize_to(const shape& x, int64_t target_size_height, int64_t target_size_width, shape& result);
problem resize(const shape& x, ints target, int64_t resized_dims, shape& result);
problem crop_resize(const shape& x, const shape* roi, const shape* boxes, const shape* box_indices,
                    int64_t target_height, int64_t target_width, shape& result);
problem resample(const shape& x, const shape& coordinates, shape& result);
// A size of 0 is that of x.
problem affine(const shape& x, const shape& transform_matrix, int64_t output_height, int64_t output_width,
               shape& result);
problem non_maximum_suppression(const shape& boxes, const shape& scores, int64_t max_boxes, bool has_score_threshold,
                                std::span<shape> results);

// Indexed
problem gather(const shape& x, const shape& indices, int64_t axis, int64_t batch_dims, shape& result);
problem gather_along_axis(const shape& x, const shape& indices, int64_t axis, shape& result);
problem gather_nd(const shape& x, const shape& indices, int64_t batch_dims, shape& result);
problem scatter(const shape& data, const shape& indices, const shape& updates, int64_t axis, shape& result);
problem scatter_along_axis(const shape& data, const shape& indices, const shape& updates, int64_t axis, shape& result);
problem scatter_nd(const shape& data, const shape& indices, const shape& updates, shape& result);

// Slices. Masks hold a truth value per axis
problem slice_by_index(const shape& x, ints begin, ints end, ints stride, ints begin_mask, ints end_mask,
                       ints squeeze_mask, shape& result);
problem slice_update(const shape& x, const shape& update, ints begin, ints end, ints stride, ints begin_mask,
                     ints end_mask, ints squeeze_mask, shape& result);
problem slice_by_index_grad(const shape& dy, const shape& x, ints begin, ints end, ints stride, ints begin_mask,
                            ints end_mask, ints squeeze_mask, shape& result);
problem slice_by_size(const shape& x, ints begin, ints size, shape& result);
problem slice_by_size_grad(const shape& dy, const shape& x, ints begin, ints size, shape& result);
// Equal pieces without sizes; num_splits, when given, is the number of results.
problem split(const shape& x, int64_t axis, std::optional<int64_t> num_splits, ints split_sizes,
              std::span<shape> results);
problem sliding_windows(const shape& x, int64_t axis, int64_t size, int64_t stride, shape& result);

// Joining, repeating, padding
problem concat(shapes values, int64_t axis, bool interleave, shape& result);
problem stack(shapes values, int64_t axis, shape& result);
problem tile(const shape& x, ints reps, shape& result);
problem pad(const shape& x, ints amounts, shape& result);
problem depth_to_space(const shape& x, int64_t factor, shape& result);     // pixel_shuffle too
problem space_to_depth(const shape& x, int64_t factor, shape& result);     // pixel_unshuffle too
problem batch_to_space(const shape& x, ints block_shape, ints crops, shape& result);
problem space_to_batch(const shape& x, ints block_shape, ints paddings, shape& result);

// Made from numbers
problem fill(ints sizes, shape& result);
problem one_hot(const shape& indices, int64_t one_hot_vector_size, int64_t axis, shape& result);
// The number of elements from start towards end; none for a range that never gets there.
std::optional<int64_t> range_length(int64_t start, int64_t end, int64_t step);
std::optional<int64_t> range_length(float start, float end, float step);
problem shape_of(const shape& x, shape& result);
problem non_zero(const shape& x, shape& result);
problem random_categorical(const shape& x, int64_t size, shape& result);

// Recurrent layers; `gates` is 1, 3 or 4. Results: the sequence, the last hidden state, of lstm the last cell state
problem recurrent(const shape& x, const shape& initial_h, const shape& weight_ih, const shape& weight_hh,
                  const shape* bias, const shape* input_bias, int64_t gates, bool output_sequence,
                  std::span<shape> results);
struct lstm_weights { const shape *ih, *hh, *bias; };                      // null: not given
problem lstm(const shape& x, const shape& initial_h, const shape& initial_c, const lstm_weights& forward,
             const lstm_weights& backward, bool bidirectional, bool output_sequence, std::span<shape> results);

// Quantized data
problem quantize(const shape& input, const shape& scale, const shape* zero_point, std::optional<int64_t> axis,
                 shape& result);
problem constexpr_blockwise_shift_scale(const shape& data, const shape& scale, const shape* offset, shape& result);
problem constexpr_affine_dequantize(const shape& data, const shape& zero_point, const shape& scale, int64_t axis,
                                    shape& result);
problem constexpr_lut_to_dense(const shape& indices, const shape& lut, std::optional<int64_t> vector_axis,
                               shape& result);
// Declared. The mask holds a bit per element, in elements of `mask_width` bits.
problem constexpr_sparse_to_dense(const shape& mask, int64_t mask_width, shape& result);
// Results: packed values, scale and, when there are three, zero point. A group size of 0 is the whole axis.
problem kbit_quantize(const shape& x, int64_t bits, int64_t group_size, int64_t axis, std::span<shape> results);
problem kbit_dequantize(const shape& x, const shape& scale, const shape* zero_point, int64_t bits, int64_t group_size,
                        int64_t axis, ints output_shape, shape& result);

}  // namespace shape_rules
}  // namespace QEF
