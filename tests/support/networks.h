// Typical neural networks with random weights, for tests and benchmarks. Each is a program with a function "main" of
// fp32 tensors, whose sizes are parameters.
#pragma once

#include <velt/qef/builder.h>

#include <cmath>
#include <deque>
#include <random>
#include <string>

namespace velt::networks {

using size = int64_t;
using tensor = std::string_view;                    // the name of a tensor

// Adds layers to a program. The functions take the names of their operands, and return the name of the result.
class network_builder {
 public:
  explicit network_builder(const std::shared_ptr<const QEF::QEFContext>& context) : program_(context) {}

  // Opens "main", so it has to run before any layer is added, and `finish` has to close the
  // function afterwards. The layers refer to the inputs by the names given here.
  void begin(std::vector<std::pair<std::string_view, QEF::shape>> inputs) {
    std::vector<QEF::ProgramBuilder::Input> input_types;
    for (const auto& [name, sizes] : inputs)
      input_types.push_back({name, program_.TensorType(QEF::IRDataType::Fp32, sizes)});
    program_.BeginFunction("main", input_types, "tza18");
  }
  std::unique_ptr<QEF::IRProgram> finish(const std::vector<tensor>& outputs) {
    program_.EndFunction(outputs);
    return program_.Finish();
  }

  using arguments = std::vector<QEF::ProgramBuilder::Argument>;
  // The new name is the operation's single result. Returning it lets calls nest, because the
  // result of one layer can be passed directly as an operand of the next.
  tensor add(std::string_view op, const arguments& op_arguments) {
    const tensor name = next_name();
    program_.Add({name}, op, op_arguments);
    return name;
  }
  template <class T> const QEF::IRValue& constant(T value) { return program_.Constant(value); }
  // Makes a one-dimensional constant whose size is the number of values: {3, 3} gives the shape
  // [2].
  const QEF::IRValue& integers(const std::vector<int32_t>& values) {
    return program_.Constant<int32_t>({static_cast<size>(values.size())}, values);
  }

  // Returns uniformly distributed weights with this mean and the variance 2 / fan_in (He initialization), so that
  // values neither grow nor vanish from layer to layer.
  const QEF::IRValue& weights(const QEF::shape& sizes, size fan_in, float mean = 0) {
    size_t count = 1;
    // The sizes have to be known numbers. A placeholder such as -1 would turn into a huge unsigned
    // factor here.
    for (const int64_t n : sizes.sizes()) count *= static_cast<size_t>(n);
    std::vector<float> values(count);
    // A uniform distribution on [-w, w] has the variance w * w / 3, so w = sqrt(6 / fan_in) gives
    // 2 / fan_in. Callers also use this to choose a range: fan_in 600 gives w = 0.1.
    const float width = std::sqrt(6.0f / static_cast<float>(fan_in));
    // The generator returns 32-bit integers. Scaling by 2^-31 maps them to 0...2, and subtracting
    // 1 gives -1...1. All weights are drawn from one generator, so adding or reordering layers
    // changes the weights of those that follow.
    for (float& value : values) value = mean + width * (static_cast<float>(random_()) * 0x1p-31f - 1);
    return program_.Constant<float>(sizes, values);
  }

  // Each filter sees in / groups channels, which determines both the weight shape and fan_in: 64
  // channels with kernel 3 give 576, but with 64 groups only 9. `in` and `out` have to be
  // multiples of `groups`.
  tensor conv(tensor x, size in, size out, size kernel, size step = 1, size groups = 1) {
    // Padding by half the kernel keeps the image size for odd kernels at step 1, and step 2 halves
    // an even size: 224 with kernel 7 becomes (224 + 6 - 7) / 2 + 1 = 112, rounding the division
    // down. An even kernel at step 1 would enlarge the image by one.
    const auto pad = static_cast<int32_t>(kernel / 2), stride = static_cast<int32_t>(step);
    return add("conv", {{"x", x},
                        {"weight", weights({out, in / groups, kernel, kernel}, in / groups * kernel * kernel)},
                        {"strides", integers({stride, stride})},
                        {"pad_type", constant("custom")},
                        {"pad", integers({pad, pad, pad, pad})},
                        {"groups", constant(static_cast<int32_t>(groups))}});
  }
  // With fan_in 600, the mean and beta are within 0.1 of 0, while the variance and gamma are
  // within 0.1 of 1. The variance therefore stays positive, and the layer changes the scale of its
  // input only slightly.
  tensor batch_norm(tensor x, size channels) {
    return add("batch_norm", {{"x", x},
                              {"mean", weights({channels}, 600)},
                              {"variance", weights({channels}, 600, 1)},
                              {"gamma", weights({channels}, 600, 1)},
                              {"beta", weights({channels}, 600)}});
  }
  tensor relu(tensor x) { return add("relu", {{"x", x}}); }
  tensor sum(tensor x, tensor y) { return add("add", {{"x", x}, {"y", y}}); }
  // The weight has the shape [out, in], with the output size first. The bias stays within 0.1 of
  // zero.
  tensor linear(tensor x, size in, size out) {
    return add("linear", {{"x", x}, {"weight", weights({out, in}, in)}, {"bias", weights({out}, 600)}});
  }
  // Normalizes along the last axis, so `width` has to be the last size of x.
  tensor layer_norm(tensor x, size width) {
    return add("layer_norm", {{"x", x},
                              {"gamma", weights({width}, 600, 1)},
                              {"beta", weights({width}, 600)},
                              {"axes", integers({-1})},
                              {"epsilon", constant(1e-5f)}});
  }
  // One of the sizes can be -1, and is then inferred from the number of elements.
  tensor reshape(tensor x, const std::vector<int32_t>& sizes) {
    return add("reshape", {{"x", x}, {"shape", integers(sizes)}});
  }
  tensor transpose(tensor x, const std::vector<int32_t>& order) {
    return add("transpose", {{"x", x}, {"perm", integers(order)}});
  }
  // Averages over height and width of [batch, channels, height, width]. The reshape states the
  // result as [batch, channels], with the batch size inferred.
  tensor image_mean(tensor x, size channels) {
    const tensor mean = add("reduce_mean", {{"x", x}, {"axes", integers({2, 3})}, {"keep_dims", constant(false)}});
    return reshape(mean, {-1, static_cast<int32_t>(channels)});
  }

  // For what `add` can't express, such as operations with several results.
  QEF::ProgramBuilder& program() { return program_; }
  // Names are "t0", "t1" and so on, so inputs need other names. The returned view points into
  // `names_` and is valid only as long as this builder.
  tensor next_name() { return names_.emplace_back("t" + std::to_string(names_.size())); }

 private:
  QEF::ProgramBuilder program_;
  // The fixed seed gives a network the same weights in each run.
  std::mt19937 random_{1};
  // A deque, because appending to it doesn't move the existing strings. In a vector, growth would
  // move short strings, which store their characters inline, and the views returned earlier would
  // dangle.
  std::deque<std::string> names_;
};

using program = std::unique_ptr<QEF::IRProgram>;
using context = std::shared_ptr<const QEF::QEFContext>;

// An image classifier with residual bottleneck blocks. With blocks {3, 4, 6, 3} and width 64, it has 50 layers.
inline program residual_images(const context& qef_context, size batch, size image, size width,
                               const std::vector<int>& blocks, size classes) {
  network_builder w(qef_context);
  w.begin({{"x", {batch, 3, image, image}}});
  // Leaves out the activation, because the last convolution of a block and the shortcut are added
  // before the relu.
  const auto add_conv_block = [&](tensor x, size in, size out, size kernel, size step = 1) {
    return w.batch_norm(w.conv(x, in, out, kernel, step), out);
  };
  // This convolution and the pooling each halve the image: 224 becomes 112, then 56.
  tensor x = w.relu(add_conv_block("x", 3, width, 7, 2));
  x = w.add("max_pool", {{"x", x},
                         {"kernel_sizes", w.integers({3, 3})},
                         {"strides", w.integers({2, 2})},
                         {"pad_type", w.constant("custom")},
                         {"pad", w.integers({1, 1, 1, 1})}});
  size in = width;
  for (size_t stage = 0; stage < blocks.size(); ++stage)
    for (int i = 0; i < blocks[stage]; ++i) {
      // With width 64, stage 1 has 128 inner and 512 outer channels. The first block of a stage
      // halves the image, except in stage 0, which follows the pooling. Three convolutions in each
      // of 3 + 4 + 6 + 3 blocks, the first convolution and the final linear layer make 50 layers;
      // shortcuts aren't counted.
      const size inner = width << stage, out = 4 * inner, step = i == 0 && stage > 0 ? 2 : 1;
      tensor y = w.relu(add_conv_block(x, in, inner, 1));
      y = w.relu(add_conv_block(y, inner, inner, 3, step));
      y = add_conv_block(y, inner, out, 1);
      // The first block of a stage changes the number of channels, and often the image size, so
      // its shortcut needs a convolution with the same step to match y. In later blocks, in == out
      // and the step is 1, so x can be added directly.
      x = w.relu(w.sum(y, i == 0 ? add_conv_block(x, in, out, 1, step) : x));
      in = out;
    }
  const tensor scores = w.linear(w.image_mean(x, in), in, classes);
  return w.finish({w.add("softmax", {{"x", scores}, {"axis", w.constant(-1)}})});
}

// An image classifier with inverted residual blocks: depthwise convolutions between pointwise ones.
inline program mobile_images(const context& qef_context, size batch, size image, size width, size classes) {
  // `width` is a multiple of the function's `width` parameter, and `step` applies only to the
  // first of the `count` blocks.
  struct stage { size expansion, width; int count; size step; };
  // Width 8 gives stages of 16 to 320 channels. The steps multiply to 16, and the first
  // convolution doubles that to 32, so an image of 224 ends as 7 x 7.
  const stage stages[] = {{1, 2, 1, 1}, {6, 3, 2, 2}, {6, 4, 3, 2}, {6, 8, 4, 2}, {6, 12, 3, 1}, {6, 20, 3, 2},
                          {6, 40, 1, 1}};
  network_builder w(qef_context);
  w.begin({{"x", {batch, 3, image, image}}});
  const auto add_conv_block = [&](tensor x, size in, size out, size kernel, size step, size groups) {
    return w.add("relu6", {{"x", w.batch_norm(w.conv(x, in, out, kernel, step, groups), out)}});
  };
  tensor x = add_conv_block("x", 3, 4 * width, 3, 2, 1);
  size in = 4 * width;
  for (const stage& s : stages)
    for (int i = 0; i < s.count; ++i) {
      const size inner = in * s.expansion, out = s.width * width;
      // An expansion of 1 would make this convolution map the channels to the same number, so it
      // is left out.
      tensor y = s.expansion == 1 ? x : add_conv_block(x, in, inner, 1, 1, 1);
      // As many groups as channels make the convolution depthwise: each channel has its own 3 x 3
      // filter.
      y = add_conv_block(y, inner, inner, 3, i == 0 ? s.step : 1, inner);
      // No activation follows the projection to fewer channels, since relu6 would discard
      // information there.
      y = w.batch_norm(w.conv(y, inner, out, 1), out);
      // Only blocks after the first of a stage have the same channels and image size at both ends,
      // which the sum needs.
      x = i > 0 ? w.sum(x, y) : y;
      in = out;
    }
  x = add_conv_block(x, in, 160 * width, 1, 1, 1);
  const tensor scores = w.linear(w.image_mean(x, 160 * width), 160 * width, classes);
  return w.finish({w.add("softmax", {{"x", scores}, {"axis", w.constant(-1)}})});
}

// The layers of transformers: multi-head attention and feed-forward networks.
class transformer {
 public:
  // Keeps a reference to the builder, which has to outlive this object. `width` has to be a
  // multiple of `heads`, or the reshapes in `split_heads` don't fit.
  transformer(network_builder& w, size width, size heads) : w_(w), width_(width), heads_(heads) {}

  // Reshapes [rows, width] to [heads, rows, width / heads].
  tensor split_heads(tensor x) const {
    // With width 512 and 8 heads, [10, 512] becomes [10, 8, 64], then [8, 10, 64]. The heads come
    // first so that matmul treats them as a batch.
    return w_.transpose(w_.reshape(x, {-1, to_int32(heads_), to_int32(width_ / heads_)}), {1, 0, 2});
  }
  // Draws new weights in each call, so the query, key and value projections of the same x differ.
  tensor add_projection(tensor x) const { return w_.linear(x, width_, width_); }
  // Adds scaled dot-product attention, as separate operations.
  tensor add_attention(tensor query, tensor key, tensor value) const {
    // The scores have the shape [heads, query rows, key rows]. No mask is applied, so a query row
    // attends to all key rows.
    const tensor scores =
        w_.add("matmul", {{"x", query}, {"y", key}, {"transpose_y", w_.constant(true)}});
    // Dividing by the square root of the head size keeps the scores from growing with it, which
    // would saturate the softmax. A head size of 64 gives the factor 0.125.
    const tensor scaled = w_.add(
        "mul", {{"x", scores}, {"y", w_.constant(1 / std::sqrt(static_cast<float>(width_ / heads_)))}});
    const tensor weights = w_.add("softmax", {{"x", scaled}, {"axis", w_.constant(-1)}});
    const tensor heads = w_.add("matmul", {{"x", weights}, {"y", value}});
    // Reverses `split_heads`. The transpose has to come first, because reshaping [heads, rows,
    // depth] directly would mix elements of different rows.
    return w_.reshape(w_.transpose(heads, {1, 0, 2}), {-1, to_int32(width_)});
  }
  tensor add_feed_forward(tensor x) const {
    return w_.linear(w_.add("gelu", {{"x", w_.linear(x, width_, 4 * width_)}}), 4 * width_, width_);
  }

 private:
  static int32_t to_int32(size n) { return static_cast<int32_t>(n); }
  network_builder& w_;
  size width_, heads_;
};

// A transformer encoder for one sequence, without a batch dimension. It returns the last layer's
// [length, width] values. Normalization follows each sum, unlike in `decoder_step`, where it
// precedes the attention and the feed-forward network.
inline program encoder(const context& qef_context, size length, size width, size heads, int layers) {
  network_builder w(qef_context);
  w.begin({{"x", {length, width}}});
  const transformer t(w, width, heads);
  tensor x = "x";
  for (int i = 0; i < layers; ++i) {
    const tensor q = t.split_heads(t.add_projection(x)), k = t.split_heads(t.add_projection(x)),
                 v = t.split_heads(t.add_projection(x));
    x = w.layer_norm(w.sum(x, t.add_projection(t.add_attention(q, k, v))), width);
    x = w.layer_norm(w.sum(x, t.add_feed_forward(x)), width);
  }
  return w.finish({x});
}

// A decoder step with a KV cache of `cached` positions. The shape of the cached keys and of the values is [layers *
// heads, cached, width / heads].
inline program decoder_step(const context& qef_context, size cached, size width, size heads, int layers, size words) {
  network_builder w(qef_context);
  const size total_heads = layers * heads, depth = width / heads;
  w.begin({{"x", {1, width}}, {"keys", {total_heads, cached, depth}}, {"values", {total_heads, cached, depth}}});
  const transformer t(w, width, heads);
  tensor x = "x";
  std::vector<tensor> keys, values;
  for (int i = 0; i < layers; ++i) {
    // Extends the current key or value of layer i by its cached positions. The uncombined current
    // entry is also collected, so the program returns only the new position, and the caller has to
    // append it to the cache.
    const auto with_cache = [&](const char* cache, tensor current, std::vector<tensor>& new_entries) {
      new_entries.push_back(current);
      // The cache stores the heads of all layers along axis 0. With 12 heads, layer 2 owns the
      // entries 24 to 35, so `end` is 36.
      const auto first = static_cast<int32_t>(i * heads), end = static_cast<int32_t>((i + 1) * heads);
      const tensor cached_part = w.add("slice_by_index", {{"x", cache},
                                                               {"begin", w.integers({first, 0, 0})},
                                                               {"end", w.integers({end, static_cast<int32_t>(cached),
                                                                                   static_cast<int32_t>(depth)})}});
      // Axis 1 is the position, so the result has cached + 1 rows, with the current one last.
      return w.add("concat", {{"values", {cached_part, current}}, {"axis", w.constant(1)}});
    };
    const tensor normalized = w.layer_norm(x, width), q = t.split_heads(t.add_projection(normalized)),
                      k = with_cache("keys", t.split_heads(t.add_projection(normalized)), keys),
                      v = with_cache("values", t.split_heads(t.add_projection(normalized)), values);
    // The single query row attends to the cached positions and to itself. No later positions
    // exist, so no mask is needed.
    x = w.sum(x, t.add_projection(t.add_attention(q, k, v)));
    x = w.sum(x, t.add_feed_forward(w.layer_norm(x, width)));
  }
  // Joins the layers' entries in the order of the layers, which is the layout that `with_cache`
  // slices.
  const auto concat_heads = [&](const std::vector<tensor>& parts) {
    return w.add("concat", {{"values", std::vector<QEF::ProgramBuilder::Operand>(parts.begin(), parts.end())},
                            {"axis", w.constant(0)}});
  };
  // The first result holds unnormalized scores of shape [1, words]. The new keys and values have
  // the shape [layers * heads, 1, width / heads].
  return w.finish({w.linear(w.layer_norm(x, width), width, words), concat_heads(keys), concat_heads(values)});
}

// A speech recognizer: two LSTM layers over [frames, 1, features], followed by the probabilities of letters.
inline program speech(const context& qef_context, size frames, size features, size hidden, size letters) {
  network_builder w(qef_context);
  w.begin({{"x", {frames, 1, features}}});
  tensor x = "x";
  // The first layer reads the features, and the second reads the hidden values of the first.
  for (const size in : {features, hidden}) {
    // An lstm operation has three results, so the names are made here, and the operation is added
    // without `add`.
    const tensor names[] = {w.next_name(), w.next_name(), w.next_name()};
    const QEF::IRValue& zeros = w.program().Value("fp32[1, " + std::to_string(hidden) + "]{0.0}");
    // The first size of the weights and the bias is 4 * hidden, because an LSTM computes three
    // gates and a cell candidate, each of the hidden size. Multiplying fan_in by 4 as well halves
    // the range of the weights.
    w.program().Add({names[0], names[1], names[2]}, "lstm",
                    {{"x", x},
                     {"initial_h", zeros},
                     {"initial_c", zeros},
                     {"weight_ih", w.weights({4 * hidden, in}, 4 * in)},
                     {"weight_hh", w.weights({4 * hidden, hidden}, 4 * hidden)},
                     {"bias", w.weights({4 * hidden}, 600)},
                     {"output_sequence", w.constant(true)}});
    // With output_sequence set, the first result contains the hidden values of all frames, which
    // the next layer needs.
    x = names[0];
  }
  return w.finish({w.add("softmax", {{"x", w.linear(x, hidden, letters)}, {"axis", w.constant(-1)}})});
}

// A text detector with a feature pyramid: the feature maps are downsampled, then upsampled again and added to earlier
// ones.
inline program text_detector(const context& qef_context, size image, size width) {
  network_builder w(qef_context);
  w.begin({{"x", {1, 3, image, image}}});
  const auto add_conv_block = [&](tensor x, size in, size out, size step = 1) {
    return w.relu(w.batch_norm(w.conv(x, in, out, 3, step), out));
  };
  // Level n has width << n channels and an image side of image >> (n + 1). The sides are exact for
  // levels 0 to 2 only if the image size is a multiple of 8: 100 would give 13 at level 2, while
  // the shift gives 12, and the sum below would fail.
  std::vector<tensor> levels{add_conv_block("x", 3, width, 2)};
  for (int level = 0; level < 3; ++level) {
    const size in = width << level;
    levels.push_back(add_conv_block(add_conv_block(levels.back(), in, 2 * in, 2), 2 * in, 2 * in));
  }
  tensor x = levels[3];
  for (int level = 2; level >= 0; --level) {
    // `in` is the number of channels of x, and `side` is the image side of the level to be added.
    // For image 640, width 16 and level 2, x has 128 channels at 40 x 40; it becomes 64 channels
    // at 80 x 80, like levels[2].
    const size in = width << (level + 1), side = image >> (level + 1);
    const tensor large = w.add("resize_bilinear", {{"x", w.conv(x, in, in / 2, 1)},
                                                        {"target_size_height", w.constant(static_cast<int32_t>(side))},
                                                        {"target_size_width", w.constant(static_cast<int32_t>(side))},
                                                        {"sampling_mode", w.constant("UNALIGN_CORNERS")}});
    x = add_conv_block(w.sum(large, levels[static_cast<size_t>(level)]), in / 2, in / 2);
  }
  // x has `width` channels at half the image size. A 2 x 2 kernel with step 2 doubles that without
  // overlap, and leaves one channel, which the sigmoid turns into a score from 0 to 1 per pixel.
  x = w.add("conv_transpose", {{"x", x},
                               {"weight", w.weights({width, 1, 2, 2}, width)},
                               {"strides", w.integers({2, 2})},
                               {"pad_type", w.constant("valid")}});
  return w.finish({w.add("sigmoid", {{"x", x}})});
}

// A segmentation network with skip connections: the image is downsampled `halvings` times, while the number of channels
// doubles. Then it is upsampled again, and concatenated with the earlier feature maps.
inline program segmentation(const context& qef_context, size image, size width, int halvings, size classes) {
  network_builder w(qef_context);
  w.begin({{"x", {1, 3, image, image}}});
  // Padding keeps the image size, so only the pooling and the transposed convolutions change it.
  const auto add_double_conv = [&](tensor x, size in, size out) {
    return w.relu(w.conv(w.relu(w.conv(x, in, out, 3)), out, out, 3));
  };
  tensor x = add_double_conv("x", 3, width);
  std::vector<tensor> levels;
  // `width` is the number of channels of x at the start of an iteration, here and in the loop
  // below, which divides it back to the original value. The image size has to be a multiple of
  // 2^halvings: 100 halved three times gives 50, 25, 12, and upsampling 12 gives 24, which can't
  // be concatenated with 25.
  for (int i = 0; i < halvings; ++i, width *= 2) {
    levels.push_back(x);
    const tensor small = w.add("max_pool", {{"x", x},
                                            {"kernel_sizes", w.integers({2, 2})},
                                            {"strides", w.integers({2, 2})},
                                            {"pad_type", w.constant("valid")}});
    x = add_double_conv(small, width, 2 * width);
  }
  // Takes the feature maps in reverse order, from the smallest to the largest, and removes one
  // only after the body has used it.
  for (; !levels.empty(); levels.pop_back(), width /= 2) {
    const tensor large = w.add("conv_transpose", {{"x", x},
                                                  {"weight", w.weights({width, width / 2, 2, 2}, width)},
                                                  {"strides", w.integers({2, 2})},
                                                  {"pad_type", w.constant("valid")}});
    // The saved map and the upsampled one have width / 2 channels each, so the concatenation has
    // `width`. For example, 128 + 128 channels enter as 256 and leave as 128.
    x = add_double_conv(w.add("concat", {{"values", {levels.back(), large}}, {"axis", w.constant(1)}}), width,
                        width / 2);
  }
  // Axis 1 holds the classes, so the probabilities of each pixel sum to 1.
  return w.finish({w.add("softmax", {{"x", w.conv(x, width, classes, 1)}, {"axis", w.constant(1)}})});
}

}  // namespace velt::networks
