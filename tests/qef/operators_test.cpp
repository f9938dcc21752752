// The operator table: the result types that operators deduce from their arguments, and their error messages.
#include "tests/qef/parsing.h"

namespace QEF {
namespace {

// Returns the types of an operation's results, or the error message.
std::string infer_types(std::string_view inputs, std::string_view operation, size_t results = 1,
                        std::string_view opset = "tza18") {
  // The names stand in front of the operation: three results give "r0, r1, r2 = ". With 0 results
  // both the names and the equals sign are left out, as in the row for write_state.
  std::string names = results == 0 ? "" : "r0";
  for (size_t i = 1; i < results; ++i) names += ", r" + std::to_string(i);
  const Parsed parsed = parse(in_main(inputs, names + (results ? " = " : "") + std::string(operation), opset));
  // The message starts with a position that ends at the first ": ". Only that part is cut off, so
  // the rows need no positions, while later colons stay, as in "clip: beta is missing". Each error
  // must therefore contain a ": ".
  if (!parsed.program) return parsed.error.substr(parsed.error.find(": ") + 2);
  std::string types;
  // The operation under test is the last statement before the return that in_main adds, so its
  // outputs are found at the end of the block, whatever comes before it. They are read from the
  // operation because main itself returns nothing.
  const IRBlock& block = parsed.program->FindFunction("main")->GetBlock();
  // The separator is "; " because commas already stand between the sizes of a shape. An operation
  // without outputs gives an empty text.
  for (const IRNamedValueType& output : block.GetOperations().back()->GetOutputs())
    types += (types.empty() ? "" : "; ") + output.GetType().ToString();
  return types;
}

// One row of a table. The outcome is either the types, joined as infer_types joins them, or the
// message without its position. Nothing marks which of the two is meant, so an operation that
// starts to fail shows up as a difference in the text. The views refer to string literals, which
// outlive the rows.
struct Case {
  std::string_view inputs, operation, outcome;
  // The number of names written on the left. It takes part in the deduction:
  // non_maximum_suppression is written with four results and with three, and topk with 3 is an
  // error.
  size_t results = 1;
  // A row names another opset when the operator's parameters differ there: constexpr_lut_to_dense
  // takes a shape among its attributes in tza16, but plain arguments and a vector_axis in tza18.
  std::string_view opset = "tza18";
};

// EXPECT lets the remaining rows run after a failure, where ASSERT would stop at the first. All
// failures are reported at the same line, so the inputs and the operation are printed to tell the
// rows apart.
void check(std::span<const Case> cases) {
  for (const Case& c : cases)
    EXPECT_EQ(infer_types(c.inputs, c.operation, c.results, c.opset), c.outcome) << c.inputs << " | " << c.operation;
}

// Shapes are matched from the last dimension backwards, and a size of 1 stretches: [2, 1, 4] with
// [3, 1] pairs 4 with 1, then 1 with 3, and keeps the 2, which gives [2, 3, 4]. An open size
// against 3 leaves the result open. Comparisons keep the common shape but change the element type
// to bool. The alpha of prelu needs one value for each channel, here the 3 of dimension 1, and a
// single value does not stretch.
TEST(Operators, Elementwise) {
  const Case cases[] = {
      {"x: fp16[2, ?]", "tanh(x: x)", "fp16[2, ?]"},
      {"x: fp32[2, 3]", "clip(x: x, alpha: 0.0, beta: 6)", "fp32[2, 3]"},
      {"x: fp32[2]", "clip(x: x, alpha: 0.0)", "clip: beta is missing"},
      {"x: fp32[2], a: fp32", "elu(x: x, alpha: a)", "elu: alpha must be a constant, `a` is none"},
      {"x: fp32[2, 3, 4]", "prelu(x: x, alpha: [1.0, 2.0, 3.0])", "fp32[2, 3, 4]"},
      {"x: fp32[2, 3, 4]", "prelu(x: x, alpha: 1.0)", "prelu: alpha needs 3 values, not 1"},
      {"x: fp32[2, 3]", "softmax(x: x, axis: 2)", "softmax: axis 2 lies outside the 2 dimensions"},
      {"x: fp32[2, 3]", "cast(x: x)", "cast needs the type of its result: r0: type = ..."},
      {"x: fp32[2, 1, 4], y: fp32[3, 1]", "add(x: x, y: y)", "fp32[2, 3, 4]"},
      {"x: fp32[?, 4], y: fp32[3, 4]", "add(x: x, y: y)", "fp32[?, 4]"},
      {"x: fp32[2], y: fp32[3]", "less(x: x, y: y)", "less: sizes 2 and 3 do not go together in [2] and [3]"},
      {"x: fp32[2], y: fp32", "less(x: x, y: y)", "bool[2]"},
      {"c: bool[2, 1], a: fp16[3], b: fp16", "select(cond: c, a: a, b: b)", "fp16[2, 3]"},
      {"x: fp32[...]", "relu(x: x)", "fp32[...]"},
      {"x: list(fp32, 2)", "relu(x: x)", "relu: x takes a tensor, not list(fp32, 2)"},
      {"x: fp32", "relu(x: x, alpha: 1.0)", "relu: there is no parameter `alpha`; it takes x"},
  };
  check(cases);
}

// Negative axes count from the end. The axes of expand_dims are positions in the result, so [0, 2]
// turns [2] into [1, 2, 1]. The axis of flatten2d may equal the rank: with 3 all sizes go into the
// first factor, 24, and the empty second one is 1.
TEST(Operators, RankAndOrder) {
  // In reshape, -1 takes what the other sizes leave, and a 0 copies a size of x. The 0 in [-1, 0]
  // stands last and takes the last size of [2, 3, 4], which is 4, so -1 becomes 24 / 4 = 6. An
  // open size makes the count of elements unknown, so [?, 4] may become [2, 2]. A shape that is an
  // input still gives the rank through its length, 3 open sizes for int32[3]; with int32[?] even
  // the rank is unknown.
  const Case cases[] = {
      {"x: fp32[1, 2, 1]", "squeeze(x: x, axes: [-1])", "fp32[1, 2]"},
      {"x: fp32[1, 2]", "squeeze(x: x, axes: 1)", "squeeze: dimension 1 has size 2, not 1"},
      {"x: fp32[1, 2]", "squeeze(x: x)", "squeeze: without axes the type of the result must be written"},
      {"x: fp32[2]", "expand_dims(x: x, axes: [0, 2])", "fp32[1, 2, 1]"},
      {"x: fp32[2]", "expand_dims(x: x, axes: [0, 0])", "expand_dims: dimension 0 stands twice in axes"},
      {"x: fp32[2, 3, 4]", "flatten2d(x: x, axis: -1)", "fp32[6, 4]"},
      {"x: fp32[2, 3, 4]", "flatten2d(x: x, axis: 3)", "fp32[24, 1]"},
      {"x: fp32[2, 3, 4]", "transpose(x: x, perm: [2, 0, -2])", "fp32[4, 2, 3]"},
      {"x: fp32[2, 3]", "transpose(x: x, perm: [0, 0])", "transpose: dimension 0 stands twice in perm"},
      {"x: fp32[2, 3]", "reverse(x: x, axes: [2])", "reverse: axes 2 lies outside the 2 dimensions"},
      {"x: fp32[4, 3], n: int32[3]", "reverse_sequence(x: x, lengths: n, batch_axis: 1)", "fp32[4, 3]"},
      {"x: fp32[4, 3], n: int32[3]", "reverse_sequence(x: x, lengths: n)",
       "reverse_sequence: seq_axis and batch_axis are both 0"},
      {"x: fp32[2, 3, 4]", "reshape(x: x, shape: [-1, 0])", "fp32[6, 4]"},
      {"x: fp32[2, 3, 4]", "reshape(x: x, shape: int16[2]{5, -1})",
       "reshape: [2, 3, 4] can't become [5, ?]: the numbers of elements differ"},
      {"x: fp32[?, 4]", "reshape(x: x, shape: [-1, 2, 2])", "fp32[?, 2, 2]"},
      {"x: fp32[?, 4]", "reshape(x: x, shape: [2, 2])", "fp32[2, 2]"},
      {"x: fp32[0, 4]", "reshape(x: x, shape: [-1, 2])", "fp32[0, 2]"},
      {"x: fp32[0, 4]", "reshape(x: x, shape: [3, 2])",
       "reshape: [0, 4] can't become [3, 2]: the numbers of elements differ"},
      {"x: fp32[8], s: int32[3]", "reshape(x: x, shape: s)", "fp32[?, ?, ?]"},
      {"x: fp32[8], s: int32[?]", "reshape(x: x, shape: s)", "fp32[...]"},
  };
  check(cases);
}

// A window covers dilation * (kernel - 1) + 1 elements, and pads come in pairs for each dimension.
// In the first row the height is (7 + 1 + 1 - 3) / 2 + 1 = 4, and the width, with a window of 2 *
// 2 + 1 = 5, is 8 - 5 + 1 = 4. With "same" only the stride counts: 7 / 2 rounded up is 4. The
// transposed form goes the other way, (3 - 1) * 2 + 3 = 7, unless output_shape asks for 8.
TEST(Operators, Windows) {
  // With ceil_mode a last window may stick out, but it must start inside x. Size 6 with kernel 3
  // and stride 2 gives 3 windows. Size 5 with kernel 1 and stride 3 would round up to 3 as well,
  // but the third would start at 6, so 2 remain. The flags of conv_grad decide which gradients are
  // results, in the order input, weight, bias. For non_maximum_suppression the 4 coordinates may
  // stand last or in the middle; max_boxes replaces the 9 in both layouts.
  const Case cases[] = {
      {"x: fp32[1, 4, 7, 8], w: fp32[6, 2, 3, 3]",
       "conv(x: x, weight: w, strides: [2, 1], dilations: [1, 2], pad_type: \"custom\", pad: [1, 1, 0, 0], groups: 2)",
       "fp32[1, 6, 4, 4]"},
      {"x: fp32[1, 4, 7, ?], w: fp32[6, 4, 3, 3]", "conv(x: x, weight: w, strides: [2, 2], pad_type: \"same\")",
       "fp32[1, 6, 4, ?]"},
      {"x: fp32[1, 4, 2], w: fp32[6, 4, 3]", "conv(x: x, weight: w, pad_type: \"valid\")",
       "conv: a window of 3 does not fit into size 2 with its pads"},
      {"x: fp32[1, 4, 9], w: fp32[6, 4, 3]", "conv(x: x, weight: w, strides: 0, pad_type: \"valid\")",
       "conv: strides holds 0"},
      {"x: fp32[1, 4, 9], w: fp32[6, 3, 3]", "conv(x: x, weight: w, pad_type: \"valid\")",
       "conv: x has 4 channels, weight 3 for each of 1 groups"},
      {"x: fp32[1, 4, ?, 9], w: fp32[6, 4, 3, 0]", "conv(x: x, weight: w, pad_type: \"same\")",
       "conv: the windows of weight [6, 4, 3, 0] are empty"},
      {"x: fp32[1, 4, 3], w: fp32[4, 3, 3]",
       "conv_transpose(x: x, weight: w, strides: 2, pad_type: \"valid\", groups: 2)", "fp32[1, 6, 7]"},
      {"x: fp32[1, 4, 3], w: fp32[4, 3, 3]",
       "conv_transpose(x: x, weight: w, strides: 2, pad_type: \"valid\", output_shape: [1, 3, 8])", "fp32[1, 3, 8]"},
      {"x: fp32[1, 4, ?], w: fp32[4, 3, 3]",
       "conv_transpose(x: x, weight: w, strides: 2, pad_type: \"valid\", output_shape: [1, 3, 8])",
       "conv_transpose: output_shape is for known sizes, dimension 2 is open"},
      {"dy: fp32[1, 6, 5], x: fp32[1, 4, 7], w: fp32[6, 4, 3]",
       "conv_grad(dy: dy, x: x, weight: w, has_input_grad: true, has_weight_grad: false, has_bias_grad: true, "
       "pad_type: \"valid\")",
       "fp32[1, 4, 7]; fp32[6]", 2},
      {"x: fp32[1, 4, 6]", "max_pool(x: x, kernel_sizes: 3, strides: 2, pad_type: \"valid\", ceil_mode: true)",
       "fp32[1, 4, 3]"},
      {"x: fp32[1, 4, 5]", "avg_pool(x: x, kernel_sizes: 1, strides: 3, pad_type: \"valid\", ceil_mode: true)",
       "fp32[1, 4, 2]"},
      {"x: fp32[1, 4, 5, 5]", "l2_pool(x: x, kernel_sizes: 2, pad_type: \"same\")",
       "l2_pool: kernel_sizes has 1 entries, 2 are needed"},
      {"x: fp32[1, 3, 8, 9]", "crop(x: x, crop_height: [1, 2], crop_width: [0, 9])", "fp32[1, 3, 5, 0]"},
      {"x: fp32[1, 3, 8, 9]", "upsample_bilinear(x: x, scale_factor_height: 2, scale_factor_width: 0.5)",
       "fp32[1, 3, 16, 4]"},
      {"x: fp32[1, 3, 8, 9]", "resize_bilinear(x: x, target_size_height: 5, target_size_width: 0)",
       "resize_bilinear: the target sizes must be 1 or more"},
      {"x: fp32[1, 3, 8, 9]", "resize(x: x, shape: [0, 5], resized_dims: uint32{2}, interpolation_mode: \"LINEAR\")",
       "fp32[1, 3, 8, 5]"},
      {"x: fp32[2, 3, 8, 9], r: fp32[7, 1, 5, 1, 1]", "crop_resize(x: x, roi: r, target_height: 4, target_width: 5)",
       "fp32[7, 1, 3, 4, 5]"},
      {"x: fp32[2, 3, 8, 9], b: fp32[7, 4], i: int32[7]",
       "crop_resize(x: x, boxes: b, box_indices: i, target_height: 4, target_width: 5)", "fp32[7, 3, 4, 5]"},
      {"x: fp32[2, 3, 8, 9], c: fp32[2, 4, 5, 2]", "resample(x: x, coordinates: c)", "fp32[2, 3, 4, 5]"},
      {"x: fp32[2, 3, 8, 9], m: fp32[1, 6]", "affine(x: x, transform_matrix: m, output_width: 5)", "fp32[2, 3, 8, 5]"},
      {"b: fp32[2, 9, 4], s: fp32[2, 9, 3]",
       "non_maximum_suppression(boxes: b, scores: s, max_boxes: 5, iou_threshold: 0.5, score_threshold: 0.1)",
       "fp32[2, 5, 4]; fp32[2, 5, 3]; int32[2, 5]; int32[2]", 4},
      {"b: fp32[2, 4, 9], s: fp32[2, 3, 9]",
       "non_maximum_suppression(boxes: b, scores: s, max_boxes: 5, iou_threshold: 0.5)",
       "fp32[2, 4, 5]; fp32[2, 3, 5]; int32[2, 5]", 3},
  };
  check(cases);
}

// A one-dimensional argument of matmul loses its dimension in the result, so [4] with [6, 4, 3]
// gives [6, 3], and two of them give a scalar. In einsum, b may be 1 in one value and 2 in the
// other, as it is kept in the result, but j, which is summed, must agree.
TEST(Operators, ProductsNormsAndReductions) {
  // The gamma of layer_norm has as many values as the normalized axes together: axes [-1, 1] of
  // [2, 3, 4] are the sizes 4 and 3, so 12. Unlike the alpha of prelu, the gamma of batch_norm may
  // be a single value. Reductions without axes cover all dimensions, while reduce_argmax falls
  // back to axis -1, which a scalar does not have.
  const Case cases[] = {
      {"x: fp32[5, 2, 4], w: fp32[3, 4]", "linear(x: x, weight: w, bias: [1.0, 2.0, 3.0])", "fp32[5, 2, 3]"},
      {"x: fp32[2, 4], w: fp32[3, 5]", "linear(x: x, weight: w)", "linear: x has 4 columns, weight 5"},
      {"x: fp32[7, 1, 4, 2], y: fp32[5, 3, 4]", "matmul(x: x, y: y, transpose_x: true, transpose_y: true)",
       "fp32[7, 5, 2, 3]"},
      {"x: fp32[4], y: fp32[6, 4, 3]", "matmul(x: x, y: y)", "fp32[6, 3]"},
      {"x: fp32[4], y: fp32[4]", "matmul(x: x, y: y)", "fp32"},
      {"x: fp32[2, 3, 4], y: fp32[2, 4, 5]", "einsum(values: (x, y), equation: \"bij, bjk -> bik\")", "fp32[2, 3, 5]"},
      {"x: fp32[1, 3], y: fp32[2, 3]", "einsum(values: (x, y), equation: \"bi,bi->b\")", "fp32[2]"},
      {"x: fp32[2, 3], y: fp32[1, 5]", "einsum(values: (x, y), equation: \"ij,jk->ik\")",
       "einsum: equation \"ij,jk->ik\": j is both 3 and 1"},
      {"x: fp32[2, 3]", "einsum(values: x, equation: \"ij->jk\")", "einsum: equation \"ij->jk\": no value has k"},
      {"q: fp32[2, 5, 8], k: fp32[2, 7, 8], v: fp32[2, 7, 3], m: fp32[5, 1]",
       "scaled_dot_product_attention(query: q, key: k, value: v, attn_mask: m)", "fp32[2, 5, 3]"},
      {"q: fp32[2, 5, 8], k: fp32[2, 7, 8], v: fp32[2, 6, 3]",
       "scaled_dot_product_attention(query: q, key: k, value: v)",
       "scaled_dot_product_attention: value [2, 6, 3] does not go with [2, 7, 8]"},
      {"x: fp32[2, 3, 4], m: fp32[3]", "batch_norm(x: x, mean: m, variance: m, gamma: 1.0, beta: m)", "fp32[2, 3, 4]"},
      {"x: fp32[2, 3, 4], g: fp32[12]", "layer_norm(x: x, gamma: g, beta: g, axes: [-1, 1])", "fp32[2, 3, 4]"},
      {"x: fp32[2, 3, 4], g: fp32[3]", "layer_norm(x: x, gamma: g, axes: 2)",
       "layer_norm: gamma needs 4 values, not 3"},
      {"x: fp32[4]", "local_response_norm(x: x, size: 3)", "local_response_norm: x is [4], not [N, C, ...]"},
      {"x: fp32[2, 3, 4]", "reduce_sum(x: x, axes: [0, -1])", "fp32[3]"},
      {"x: fp32[2, 3, 4]", "reduce_max(x: x, keep_dims: true)", "fp32[1, 1, 1]"},
      {"x: fp32[2, 3]", "reduce_argmax(x: x)", "int32[2]"},
      {"x: fp32", "reduce_argmax(x: x)", "reduce_argmax: axis -1 lies outside the 0 dimensions"},
      {"x: fp32[2, 5]", "topk(x: x, k: 3)", "fp32[2, 3]; int32[2, 3]", 2},
      {"x: fp32[2, 5]", "topk(x: x, k: 6)", "topk: k is 6, the axis has 5 elements"},
      {"x: fp32[2, 5]", "topk(x: x)", "topk has 1 to 2 results, not 3", 3},
  };
  check(cases);
}

// The last size of the indices of gather_nd tells how many leading dimensions of x they name: 2 of
// [3, 4, 5] leave the 5, after the 7 of the indices. With batch_dims 1, gather pairs the first
// dimensions and replaces only the axis. A scalar index removes the axis.
TEST(Operators, IndexedAndSlices) {
  // Ends beyond the size are clipped by slice_by_index, but not by slice_by_size. In the row with
  // three strides, -2 is 3 and the end 9 becomes 5, which leaves 2 elements; 5 down to 0 in steps
  // of -2 visits 5, 3 and 1; the third dimension is squeezed away. A squeezed index must exist, so
  // 5 of 5 is an error. Where begin is an input, only the dimension with its begin_mask set has a
  // known size.
  const Case cases[] = {
      {"x: fp32[2, 3, 4], i: int32[2, 5]", "gather(x: x, indices: i, axis: 1, batch_dims: 1)", "fp32[2, 5, 4]"},
      {"x: fp32[3, 4], i: int32", "gather(x: x, indices: i)", "fp32[4]"},
      {"x: fp32[3, 4], i: int32[3, 7]", "gather_along_axis(x: x, indices: i, axis: 1)", "fp32[3, 7]"},
      {"x: fp32[3, 4, 5], i: int32[7, 2]", "gather_nd(x: x, indices: i)", "fp32[7, 5]"},
      {"x: fp32[3], i: int32[7, 2]", "gather_nd(x: x, indices: i)", "gather_nd: indices name 2 dimensions, x has 1"},
      {"d: fp32[3, 4], i: int32[2], u: fp32[2, 4]", "scatter(data: d, indices: i, updates: u)", "fp32[3, 4]"},
      {"d: fp32[3, 4], i: int32[2], u: fp32[4]", "scatter(data: d, indices: i, updates: u)",
       "scatter: updates is [4], not [2, 4]"},
      {"x: fp32[5, 6, 7]",
       "slice_by_index(x: x, begin: [-2, 5, 3], end: [9, 0, 0], stride: [1, -2, 1], squeeze_mask: [false, false, "
       "true])",
       "fp32[2, 3]"},
      {"x: fp32[5]", "slice_by_index(x: x, begin: [5], end: [0], squeeze_mask: [true])",
       "slice_by_index: index 5 lies outside the 5 of dimension 0"},
      {"x: fp32[5, 6], b: int32[2]", "slice_by_index(x: x, begin: b, end: [3, 3], begin_mask: [true, false])",
       "fp32[3, ?]"},
      {"x: fp32[5, 6], u: fp32[2, 6]", "slice_update(x: x, update: u, begin: [1, 0], end: [3, 6])", "fp32[5, 6]"},
      {"dy: fp32[3, 6], x: fp32[5, 6]", "slice_by_size_grad(dy: dy, x: x, begin: [1, 0], size: [2, -1])",
       "slice_by_size_grad: dy is [3, 6], not [2, 6]"},
      {"x: fp32[5, 6]", "slice_by_size(x: x, begin: [-2, 0], size: [-1, 4])", "fp32[2, 4]"},
      {"x: fp32[5]", "slice_by_size(x: x, begin: [3], size: [3])",
       "slice_by_size: begin 3 and size 3 go beyond the 5 of dimension 0"},
      {"x: fp32[2, 6]", "split(x: x, axis: 1, num_splits: 3)", "fp32[2, 2]; fp32[2, 2]; fp32[2, 2]", 3},
      {"x: fp32[2, 6]", "split(x: x, axis: 1, split_sizes: [1, 5])", "fp32[2, 1]; fp32[2, 5]", 2},
      {"x: fp32[2, 6]", "split(x: x, axis: 1, split_sizes: [1, 4])",
       "split: split_sizes add up to 5, dimension 1 has size 6", 2},
      {"x: fp32[2, 9]", "sliding_windows(x: x, axis: 1, size: 3, stride: 2)", "fp32[2, 4, 3]"},
  };
  check(cases);
}

// Some rows are pairs that undo each other: space_to_batch pads [5, 6] to [6, 8], divides by 2 and
// moves the factor 4 into the batch, and batch_to_space leads back to [1, 3, 5, 6]. The same holds
// for pixel_shuffle and space_to_depth.
TEST(Operators, JoiningAndMaking) {
  // The pad list covers the last dimensions, and negative entries cut: [-1, 3] turns 3 into 5. The
  // element type of fill and fill_like is that of the value; without a value, fill_like keeps that
  // of its reference. From 7 to 0 in steps of -2 there are 7, 5, 3 and 1, so 4 elements. The
  // number of rows of non_zero depends on the data and stays open.
  const Case cases[] = {
      {"x: fp32[2, 3], y: fp32[2, 4]", "concat(values: (x, y), axis: -1)", "fp32[2, 7]"},
      {"x: fp32[2, 3], y: fp32[2, 4]", "concat(values: (x, y), axis: 0)", "concat: [2, 4] can't follow [2, 3]"},
      {"x: fp32[2, 3], y: fp32[2, 3]", "stack(values: (x, y), axis: -1)", "fp32[2, 3, 2]"},
      {"x: fp32[2, 3]", "tile(x: x, reps: [0, 2])", "fp32[0, 6]"},
      {"x: fp32[2, 3]", "pad(x: x, pad: [-1, 3])", "fp32[2, 5]"},
      {"x: fp32[2, 3]", "pad(x: x, pad: [-4, 0])", "pad: pad takes more than the 3 of dimension 1"},
      {"x: fp32[1, 8, 2, 3]", "pixel_shuffle(x: x, upscale_factor: 2)", "fp32[1, 2, 4, 6]"},
      {"x: fp32[1, 2, 4, 6]", "space_to_depth(x: x, block_size: 2)", "fp32[1, 8, 2, 3]"},
      {"x: fp32[1, 3, 5, 6]", "space_to_batch(x: x, block_shape: [2, 2], paddings: [1, 0, 0, 2])", "fp32[4, 3, 3, 4]"},
      {"x: fp32[4, 3, 3, 4]", "batch_to_space(x: x, block_shape: [2, 2], crops: [1, 0, 0, 2])", "fp32[1, 3, 5, 6]"},
      {"", "fill(shape: [2, 3], value: fp16{1})", "fp16[2, 3]"},
      {"s: int32[2]", "fill(shape: s, value: 1)", "int32[?, ?]"},
      {"r: int8[2, 3]", "fill_like(ref_tensor: r)", "int8[2, 3]"},
      {"r: int8[2, 3]", "fill_like(ref_tensor: r, value: true)", "bool[2, 3]"},
      {"i: int32[2]", "one_hot(indices: i, one_hot_vector_size: 5, axis: -1, on_value: 1.0, off_value: 0.0)",
       "fp32[2, 5]"},
      {"", "range_1d(start: 7, end: 0, step: -2)", "int32[4]"},
      {"", "range_1d(start: 0.0, end: 4.4, step: 3)", "fp32[1]"},
      {"", "range_1d(start: 0, end: 4, step: -1)", "range_1d: no step leads from start to end"},
      {"", "range_1d(start: 0, end: 4, step: 0)", "range_1d: no step leads from start to end"},
      {"x: fp32[2, 3, 4]", "shape(x: x)", "int32[3]"},
      {"x: fp32[2, 3, 4]", "non_zero(x: x)", "int32[?, 3]"},
      {"", "random_uniform(shape: [4], high: 2.0)", "fp32[4]"},
      {"x: fp32[2, 3]", "random_categorical(x: x, size: 7)", "fp32[2, 7]"},
  };
  check(cases);
}

// The first size of the weights is the number of gates times the columns of one direction: 3 * 4
// for gru, 1 * 4 for rnn, 4 * 4 for lstm. That is why the weights of gru fail with rnn.
TEST(Operators, RecurrentLayers) {
  const std::string_view gru = "x: fp32[5, 2, 3], h: fp32[2, 4], i: fp32[12, 3], w: fp32[12, 4], b: fp32[12]";
  // A bidirectional initial_h holds both directions side by side, so its 8 columns mean 4 for
  // each. Without output_sequence the first result keeps only one step, hence the leading 1 in
  // place of 5.
  const Case cases[] = {
      {gru, "gru(x: x, initial_h: h, weight_ih: i, weight_hh: w, bias: b, output_sequence: true)",
       "fp32[5, 2, 4]; fp32[2, 4]", 2},
      {gru, "rnn(x: x, initial_h: h, weight_ih: i, weight_hh: w)",
       "rnn: weight_ih is [12, 3], not [4, 3], as initial_h has 4 columns per direction", 2},
      {"x: fp32[5, 2, 3], h: fp32[2, 8], i: fp32[16, 3], w: fp32[16, 4]",
       "lstm(x: x, initial_h: h, initial_c: h, weight_ih: i, weight_hh: w, weight_ih_back: i, weight_hh_back: w, "
       "direction: \"bidirectional\")",
       "fp32[1, 2, 8]; fp32[2, 8]; fp32[2, 8]", 3},
  };
  check(cases);
}

// The blocks of cond may differ in sizes, which become open, [2] and [3] giving [?], but not in
// element type. A while_loop is stricter: the loop variables must fit the inputs of both blocks,
// and the condition returns one bool. The row for write_state has 0 results, as the operation
// returns nothing.
TEST(Operators, ListsBlocksAndStates) {
  const Case cases[] = {
      {"l: list(fp32[2], 3), i: int32", "list_read(ls: l, index: i)", "fp32[2]"},
      {"l: list(fp32[2], 3)", "list_gather(ls: l, indices: [0, 2])", "fp32[2, 2]"},
      {"l: list(fp32[2], ?), v: fp32[3]", "list_write(ls: l, index: 0, value: v)",
       "list_write: value is fp32[3], the list holds fp32[2]"},
      {"l: list(fp32[2], ?), v: fp32[2, 2]", "list_scatter(ls: l, indices: [0, 2], value: v)", "list(fp32[2], ?)"},
      {"l: list(fp32[2], ?)", "list_length(ls: l)", "int32"},
      {"p: bool, x: fp32[2], y: fp32[3]", "cond(pred: p) do { a = relu(x: x) return a } do { a = relu(x: y) return a }",
       "fp32[?]"},
      {"p: bool, x: fp32[2], y: int32[2]",
       "cond(pred: p) do { a = relu(x: x) return a } do { a = relu(x: y) return a }",
       "cond: the blocks return fp32[2] and int32[2]"},
      {"x: fp32[2]", "while_loop(loop_vars: x) do (v: fp32[2]) { return v } do (v: fp32[2]) { return v }",
       "while_loop: the condition must return one bool"},
      {"x: fp32[2]", "while_loop(loop_vars: x) do { const c = true return c } do (v: fp32[2]) { return v }",
       "while_loop: loop_vars, the inputs of both blocks, what the body returns and the results must be equally many"},
      {"x: fp32[2]",
       "while_loop(loop_vars: x) do (v: fp32[3]) { const c = true return c } do (v: fp32[3]) { return v }",
       "while_loop: loop_vars 0 is fp32[2], not fp32[3]"},
      {"s: state(buffer(fp32[2, 3]))", "read_state(input: s)", "fp32[2, 3]"},
      {"s: state(fp32[2]), d: fp32[3]", "write_state(input: s, data: d)", "write_state: data is fp32[3], not fp32[2]",
       0},
      {"b: pixels(12, [480, 640])", "tensor_buffer_to_tensor(input: b)", "uint8[480, 640, 4]"},
  };
  check(cases);
}

// The packed width is columns * bits / 8, so 32 columns of 4 bits take 16 bytes, and groups of 16
// give 2 scales for each row. Without group_size the 32 columns form one group. For the lookup
// table in tza18, indices of 1 bit choose among 2 entries of 4 values each, and vector_axis 0
// multiplies the 2 of [2, 3] by 4.
TEST(Operators, Quantized) {
  const Case cases[] = {
      {"x: int8[2, 3], s: fp16[3]", "dequantize(input: x, scale: s, axis: 1)", "fp16[2, 3]"},
      {"x: int8[2, 3], s: fp16[2]", "dequantize(input: x, scale: s, axis: 1)",
       "dequantize: scale needs 3 values, not 2"},
      {"",
       "constexpr_affine_dequantize() with (quantized_data: int8[2, 3]{1}, zero_point: int8{0}, scale: [0.5, 1.0], "
       "axis: 0)",
       "fp32[2, 3]"},
      {"", "constexpr_affine_dequantize() with (zero_point: int8{0})",
       "constexpr_affine_dequantize: attribute quantized_data is missing"},
      {"", "constexpr_lut_to_dense(indices: uint1[2, 3]{1}, lut: fp16[1, 1, 2, 4]{1}, vector_axis: 0)", "fp16[8, 3]"},
      {"", "constexpr_lut_to_dense() with (indices: uint8[1]{1}, lut: fp16[2]{1}, shape: uint32[2]{2, 3})",
       "fp16[2, 3]", 1, "tza16"},
      {"x: bf16[8, 32]", "veltx.kbit_quantize(x: x, bits: 4, group_size: 16, axis: 1)",
       "uint8[8, 16]; bf16[8, 2]; bf16[8, 2]", 3},
      {"x: bf16[8, 32]", "veltx.kbit_quantize(x: x, bits: 4)", "uint8[8, 16]; bf16[8, 1]", 2},
      {"x: int32[8, 32]", "veltx.kbit_quantize(x: x, bits: 4)",
       "veltx.kbit_quantize: x takes a tensor of fp16, fp32 or bf16, not int32[8, 32]", 2},
      {"x: uint8[8, 16], s: fp32[8, 2]",
       "veltx.kbit_dequantize(x: x, scale: s, bits: 4, group_size: 16, output_shape: [8, 32])", "fp32[8, 32]"},
      {"x: uint8[8, 16], s: fp32[8, 32]",
       "veltx.kbit_dequantize(x: x, scale: s, bits: 4, group_size: 16, output_shape: [8, 32])",
       "veltx.kbit_dequantize: scale is [8, 32], not [8, 2]"},
  };
  check(cases);
}

// Each opset has all operators. The library's own operators are in their own opsets.
TEST(Operators, AllAreKnown) {
  for (std::string_view name : {"tza15", "tza16", "tza17", "tza18"}) {
    // An unknown name gives null, as the check of tza19 below shows, so the pointer is asserted
    // before it is used.
    const IROpset* opset = test_context()->GetOpset(name);
    ASSERT_TRUE(opset);
    // The map leads from each written name to the canonical one, and an operator can also be
    // written with its opset in front. A missing key makes at() throw, which fails the test.
    EXPECT_EQ(opset->GetReversedOperatorNamesMap().at(std::string(name) + ".dequantize"), "dequantize");
  }
  EXPECT_TRUE(test_context()->GetOpset("veltlinalg")->FindOperator("linalg_lstsq"));
  EXPECT_FALSE(test_context()->GetOpset("tza19"));
}

}  // namespace
}  // namespace QEF
