/*
 * Builds an opset from a table of operators and infers the types of their results. Each row joins
 * names, a text for the parameters, a text for the results and an inference function. The
 * constructor of `CommonOpset` turns the rows into `IROperator` definitions and registers them.
 * When an operation is checked, its inference function gets an `OperatorCall`, reads the arguments
 * by parameter index, and writes what it finds to `result_shapes` and `results`. An empty text
 * means success, any other text is the error. Rows whose arguments fit a shape rule use
 * `infer<rule>` directly, and the functions before the table adapt the others.
 */
#include "qef/operator_table.h"

#include "qef/control_rules.h"
#include "qef/operator_call.h"
#include "qef/shape_rules.h"
#include "qef/shape_rules_indexed.h"
#include "qef/shape_rules_layers.h"
#include "qef/shape_rules_windows.h"

#include <algorithm>
#include <limits>

namespace QEF {
namespace {

using namespace shape_rules;

// --- Operators whose arguments have to be adapted to their shape rules

// Infers the results of `squeeze` and `expand_dims`. If the axes are omitted, the declared type of the result
// determines which dimensions are removed or inserted.
template <auto rule> std::string infer_with_optional_axes(OperatorCall& call) {
  // Position of `axes` in the table rows of `squeeze` and `expand_dims`. It has to change if a
  // parameter is inserted before it.
  constexpr size_t axes = 1;
  // Null if the program declares no type, and also if the declared type isn't a tensor.
  const bool has_declared_shape = call.declared_tensor_type(0) != nullptr;
  // This has to be checked before the rule runs: a rule receives shapes but no declared types, and
  // `add_result` stores a plain `shape()` when no type is declared.
  if (!call.has_argument(axes) && !has_declared_shape) return "without axes the type of the result must be written";
  return infer<rule>(call);
}

// Infers the type of `range_1d`, which returns the numbers start, start + step, ... before `end`. The length is known
// if all three arguments are constant. If all of them are int32, the elements are int32, otherwise fp32, unless the
// program declares another type. Returns an error text, or an empty text on success.
std::string infer_range_1d(OperatorCall& call) {
  // These indices follow the order of the parameters in the row of `range_1d`.
  constexpr size_t start = 0, end = 1, step = 2;
  bool are_all_ints = true, are_all_constant = true;
  // Both flags start as true, and a single argument can clear them. For example, an int32 start
  // and end with an fp32 step of 0.5 clear `are_all_ints`, so all three are then read as floats.
  // None of the parameters is optional, which `argument_type` relies on, as it reads the first
  // argument without a check.
  for (size_t parameter : {start, end, step}) {
    if (call.argument_type(parameter).AsTensorType().GetDataType() != IRDataType::Int32) are_all_ints = false;
    if (!call.constant_value(parameter)) are_all_constant = false;
  }

  // The result is a list in any case, so its rank is known even if its length isn't. This replaces
  // a declared shape that `add_result` has stored, and stays in place unless all arguments are
  // constant.
  call.result_shapes[0] = {shape::unknown};
  if (are_all_constant) {
    // Narrows the double from `float_value` to single precision, so that the length is calculated
    // with the precision of fp32 elements. This changes nothing for fp32 constants, but an int32
    // constant that is mixed with floats can be rounded: 16777217 becomes 16777216.
    const auto read_float = [&](size_t parameter) { return static_cast<float>(call.float_value(parameter)); };
    // Integers are passed on as int64 and don't go through floating point, so large values stay
    // exact. For start 0, end 10 and step 3, the numbers are 0, 3, 6 and 9, which makes a length
    // of 4.
    const auto length = are_all_ints ? range_length(call.int_value(start), call.int_value(end), call.int_value(step))
                                     : range_length(read_float(start), read_float(end), read_float(step));
    // `range_length` returns an empty optional if there is no valid length. This error can only be
    // found for constants; with other arguments the operation is accepted with an unknown length.
    if (!length) return "no step leads from start to end";
    call.result_shapes[0] = {*length};
  }

  // Without this, the result would get the data type of `start`, as the table row says. That would
  // be wrong for an int32 start with an fp32 step, where the elements are fp32.
  call.results[0].data_type = are_all_ints ? IRDataType::Int32 : IRDataType::Fp32;
  // Comes last because a declared data type takes precedence over the one derived from the
  // arguments.
  if (const IRTensorValueType* declared_type = call.declared_tensor_type(0))
    call.results[0].data_type = declared_type->GetDataType();
  return {};
}

// Infers the result of the operator `shape`, which returns the sizes of a tensor as a list of integers. If all sizes
// are known, the result is a constant, so that other operators can use it as a constant argument. Returns an error
// text, or an empty text on success.
std::string infer_shape(OperatorCall& call) {
  // Has to come before the call of `has_unknown_rank()` below, because `tensor_shape` sets that
  // flag as a side effect.
  const shape& x = call.tensor_shape(0);
  const IRTensorValueType* declared_type = call.declared_tensor_type(0);
  // The constant below is built from int32 elements, so it is only created if the result has this
  // type or no declared tensor type. With another declared type, `value` stays null and only the
  // shape is inferred.
  const bool has_int32_result = !declared_type || declared_type->GetDataType() == IRDataType::Int32;
  // Sizes of 0 are excluded, because `reshape` interprets a 0 as "keep this size".
  const auto is_positive_int32 = [](int64_t n) { return n > 0 && n <= std::numeric_limits<int32_t>::max(); };
  // One size that fails the test is enough to give up the constant: sizes (2, 3) give the constant
  // [2, 3], but (2, 0) gives none. A scalar has no sizes, for which `all_of` is true, so its
  // constant is an empty list.
  const bool are_sizes_constant = !call.has_unknown_rank() && std::ranges::all_of(x.sizes(), is_positive_int32);
  if (are_sizes_constant && has_int32_result) {
    Storage& storage = call.storage();
    // The sizes are int64, and the test above ensures that each of them fits into int32.
    const std::vector<int32_t> sizes(x.sizes().begin(), x.sizes().end());
    // The vector is destroyed at the end of this block, but the result is used after this function
    // returns. The value is therefore built from a copy in the storage.
    const std::span<const int32_t> stored_sizes = storage.copy(std::span<const int32_t>(sizes));
    // The result has one element for each dimension of x, so a tensor of rank 3 gives an int32
    // list of length 3. This length has to agree with `stored_sizes.size()` below.
    const auto* type = storage.make<IRTensorValueType>(IRDataType::Int32, shape{x.rank});
    call.results[0].value = storage.make<IRTensorValue>(storage, *type, stored_sizes.data(), stored_sizes.size());
  }
  // The shape of the result is inferred whether or not a constant was created. If the rank of x is
  // unknown, `infer` returns an empty text without calling the rule.
  return infer<shape_of>(call);
}

// Infers `constexpr_sparse_to_dense`. It can't use `infer<rule>`, because the rule needs the bit
// width of the mask's elements, which a shape doesn't contain, and because the result needs a
// declared type. The indices 0 and 1 are `nonzero_data` and `mask` in the table row, and its
// variant for older opsets keeps this order.
std::string infer_sparse_to_dense(OperatorCall& call) {
  const IRTensorValueType& nonzero_data = call.argument_type(0).AsTensorType();
  const IRTensorValueType& mask = call.argument_type(1).AsTensorType();
  const IRTensorValueType* result = call.declared_tensor_type(0);
  // A missing declaration, a declared type that isn't a tensor and a different data type all lead
  // to the same error. The null test has to come first, since the second condition dereferences
  // `result`.
  if (!result || result->GetDataType() != nonzero_data.GetDataType())
    return "the result must have the type of nonzero_data";
  // The number of bits in one element of the mask, for example 8 for an 8-bit type.
  const int64_t mask_width = FindDataType(mask.GetDataType())->bits;
  // `result_shapes[0]` holds the declared shape at this point if its rank is fixed, because
  // `add_result` has put it there.
  return constexpr_sparse_to_dense(mask.GetShape(), mask_width, call.result_shapes[0]);
}

// Shape rules that have the parameters of an operator, in the same order, and call a rule with other parameters.

shape_error infer_selected_boxes(const shape& boxes, const shape& scores, double max_boxes, double /*iou_threshold*/,
                                 bool /*per_class_suppression*/, const shape* score_threshold,
                                 std::span<shape> results) {
  // This is 2^31, and the limit is exclusive, so the largest whole number accepted is 2147483647,
  // the maximum of int32.
  constexpr double max_boxes_limit = 0x1p31;
  // The range has to be checked before the cast to int64 below, which is undefined for NaN and for
  // values that int64 can't hold. `float_value` returns NaN if the argument isn't constant, so
  // that case ends in the error too. Fractions pass and are cut off by the cast: 10.7 becomes 10.
  const bool is_count = max_boxes >= 0 && max_boxes < max_boxes_limit;        // false for NaN
  if (!is_count) return "max_boxes is no count";
  // The rule takes this parameter as a pointer to a shape, although it is a number in the table,
  // because only its presence matters here. The pointer is null if the argument is omitted.
  const bool has_score_threshold = score_threshold != nullptr;
  return non_maximum_suppression(boxes, scores, static_cast<int64_t>(max_boxes), has_score_threshold, results);
}

// The parameters up to `output_sequence` match the table row by position. The row continues with
// `direction` and `activation`, which are not read here: `read_argument` ignores the index for
// `results`, so a rule can stop early and leave out the remaining parameters.
shape_error rnn(const shape& x, const shape& initial_h, const shape& weight_ih, const shape& weight_hh,
                const shape* bias, bool output_sequence, std::span<shape> results) {
  // `rnn` and `gru` share `recurrent` and differ in this number and in the input bias.
  constexpr int64_t gates = 1;
  // A null pointer also stands for an optional argument that is omitted, so `recurrent` sees the
  // same as for a `gru` without `input_bias`.
  const shape* const input_bias = nullptr;
  return recurrent(x, initial_h, weight_ih, weight_hh, bias, input_bias, gates, output_sequence, results);
}

// Works like `rnn`, but the table row has `input_bias` between `bias` and `output_sequence`, which
// moves `output_sequence` from index 5 to index 6.
shape_error gru(const shape& x, const shape& initial_h, const shape& weight_ih, const shape& weight_hh,
                const shape* bias, const shape* input_bias, bool output_sequence, std::span<shape> results) {
  constexpr int64_t gates = 3;
  return recurrent(x, initial_h, weight_ih, weight_hh, bias, input_bias, gates, output_sequence, results);
}

// Here `direction` comes before `output_sequence`, the reverse of the order in `rnn` and `gru`.
// The parameters must stay in the order of the table row, as each is read by its index. The
// peephole, activation and clip parameters at the end of the row are not read.
shape_error lstm_with_direction(const shape& x, const shape& initial_h, const shape& initial_c, const shape& weight_ih,
                                const shape& weight_hh, const shape* bias, const shape* weight_ih_back,
                                const shape* weight_hh_back, const shape* bias_back, text direction,
                                bool output_sequence, std::span<shape> results) {
  // `ih` and `hh` are never null here, because both weights are required parameters. The struct
  // only points to the shapes and doesn't own them.
  const lstm_weights forward{.ih = &weight_ih, .hh = &weight_hh, .bias = bias};
  // Each of these pointers is null if its argument is omitted. They are passed on unchecked,
  // together with `is_bidirectional`, so `lstm` has to deal with any combination.
  const lstm_weights backward{.ih = weight_ih_back, .hh = weight_hh_back, .bias = bias_back};
  // An omitted direction is read as an empty text and so counts as not bidirectional. Any other
  // text is treated the same way and isn't reported here.
  const bool is_bidirectional = direction == "bidirectional";
  return lstm(x, initial_h, initial_c, forward, backward, is_bidirectional, output_sequence, results);
}

// Fails for any arguments, so an operation that uses `const` as an operator gets this text as its
// error.
std::string reject_const(OperatorCall&) { return "a constant is written as const name = value"; }

// --- The table of operators. Keep docs/operators.md consistent with it.

// `IRParameter::Parse` explains how parameters are written, and `IROperator::Make` how results are. `infer<rule>`
// passes the arguments to the shape rule in the order of the parameters.
struct Row {
  // `names` holds one or more names, separated by single blanks, that share one definition. The
  // other two texts are handed to `IROperator::Make` when an opset is constructed.
  std::string_view names, parameters, results;
  // Gets the arguments by their position in `parameters`. Reordering that text therefore requires
  // the same change in the shape rule, or in the indices that an adapting function uses.
  IROperator::Infer infer;
  // An empty text means that all opsets use `parameters`. The same `infer` runs with both texts,
  // so this one has to list the parameters in the same order.
  std::string_view legacy_parameters = {};      // the parameters in opsets before tza18, if they differ
};

// A row can have at most `IROperator::max_parameters` parameters, because `OperatorCall` keeps the
// arguments in an array of that size. Where a list of names is split over several string literals,
// each literal except the last has to end with a blank; otherwise two names would merge into one.
constexpr Row operator_table[] = {
    {"const", "", "written", reject_const},

    // Elementwise
    {"relu relu6 sigmoid silu softsign softplus erf identity abs acos acosh asin asinh atan atanh ceil cos cosh exp "
     "exp2 floor round sign sin sinh sqrt square tan tanh",
     "x", "x", infer<copy_shape>},
    {"leaky_relu elu thresholded_relu threshold", "x, alpha=f", "x", infer<copy_shape>},
    {"scaled_tanh sigmoid_hard clamped_relu linear_activation clip", "x, alpha=f, beta=f", "x", infer<copy_shape>},
    {"inverse rsqrt log", "x, epsilon=f", "x", infer<copy_shape>},
    {"gelu", "x, mode=s?", "x", infer<copy_shape>},
    {"prelu", "x, alpha", "x", infer<prelu>},
    {"softplus_parametric", "x, alpha, beta", "x", infer<softplus_parametric>},
    {"softmax", "x, axis=i?0", "x", infer<check_axis_and_copy_shape>},
    {"cast", "x", "written", infer<copy_shape>},
    {"add floor_div maximum minimum mod mul pow real_div sub", "x, y", "x", infer<broadcast_binary>},
    {"equal greater greater_equal less less_equal logical_and logical_nand logical_nor logical_or logical_xor "
     "not_equal",
     "x, y", "bool", infer<broadcast_binary>},
    {"logical_not", "x", "bool", infer<copy_shape>},
    {"select", "cond, a, b", "a", infer<select>},

    // Reshaping and permuting
    {"squeeze", "x, axes=i[]?", "x", infer_with_optional_axes<squeeze>},
    {"expand_dims", "x, axes=i[]?", "x", infer_with_optional_axes<expand_dims>},
    {"flatten2d", "x, axis=i?1", "x", infer<flatten2d>},
    {"transpose", "x, perm=i[]", "x", infer<transpose>},
    {"reverse", "x, axes=i[]?", "x", infer<reverse>},
    {"reverse_sequence", "x, lengths, seq_axis=i?0, batch_axis=i?0", "x", infer<reverse_sequence>},
    {"reshape", "x, shape~I[]", "x", infer<reshape>},
    {"reshape_like", "x, ref_tensors..., begins, ends, end_masks", "written",
     [](OperatorCall& call) -> std::string { return reshape_like(call.tensor_shape(0), call.result_shapes[0]); }},

    // Windows and images
    {"conv", "x, weight, bias?, strides=i[]?, dilations=i[]?, pad_type=s, pad=i[]?, groups=i?1", "x", infer<conv>},
    {"conv_transpose",
     "x, weight, bias?, strides=i[]?, dilations=i[]?, pad_type=s, pad=i[]?, groups=i?1, output_shape=i[]?", "x",
     infer<conv_transpose>},
    {"conv_grad",
     "dy, x, weight, has_input_grad=b, has_weight_grad=b, has_bias_grad=b, strides=i[]?, dilations=i[]?, pad_type=s, "
     "pad=i[]?, groups=i?1",
     "x...?", infer<conv_grad>},
    {"avg_pool",
     "x, kernel_sizes=i[], strides=i[]?, pad_type=s, pad=i[]?, ceil_mode=b?, exclude_padding_from_average=b?", "x",
     infer<pool>},
    {"max_pool l2_pool", "x, kernel_sizes=i[], strides=i[]?, pad_type=s, pad=i[]?, ceil_mode=b?", "x", infer<pool>},
    {"crop", "x, crop_height=i[], crop_width=i[]", "x", infer<crop>},
    {"upsample_nearest_neighbor", "x, scale_factor_height=f, scale_factor_width=f", "x", infer<upsample>},
    {"upsample_bilinear", "x, scale_factor_height=f, scale_factor_width=f, align_corners=b?, half_pixel_centers=b?",
     "x", infer<upsample>},
    {"resize_nearest_neighbor", "x, target_size_height=i, target_size_width=i", "x", infer<resize_to>},
    {"resize_bilinear", "x, target_size_height=i, target_size_width=i, sampling_mode=s?", "x", infer<resize_to>},
    {"resize", "x, shape~n[], resized_dims=u, interpolation_mode=s, sampling_mode=s?", "x", infer<resize>},
    {"crop_resize",
     "x, roi?, boxes?, box_indices?, target_height=i, target_width=i, normalized_coordinates=b?, spatial_scale=f?, "
     "pad_value=f?, box_coordinate_mode=s?, sampling_mode=s?",
     "x", infer<crop_resize>},
    {"resample",
     "x, coordinates, coordinates_format=s?, coordinates_type=s?, sampling_mode=s?, padding_mode=s?, "
     "coordinates_mode=s?, align_corners=b?, padding_value=f?",
     "x", infer<resample>},
    {"affine",
     "x, transform_matrix, output_height=i?, output_width=i?, sampling_mode=s?, padding_mode=s?, coordinates_mode=s?, "
     "align_corners=b?, padding_value=f?",
     "x", infer<affine>},
    {"non_maximum_suppression",
     "boxes, scores, max_boxes=f, iou_threshold=f, per_class_suppression=b?, score_threshold=f?",
     "boxes, scores, int32, int32?", infer<infer_selected_boxes>},

    // Matrix products and attention
    {"linear", "x, weight, bias?", "x", infer<linear>},
    {"matmul", "x, y, transpose_x=b?, transpose_y=b?", "x", infer<matmul>},
    {"einsum", "values..., equation=s", "values", infer<einsum>},
    {"scaled_dot_product_attention", "query, key, value, attn_mask?", "query", infer<scaled_dot_product_attention>},

    // Normalization and reductions
    {"batch_norm", "x, mean, variance, gamma?, beta?, epsilon=f?", "x", infer<batch_norm>},
    {"instance_norm", "x, gamma?, beta?, epsilon=f?", "x", infer<instance_norm>},
    {"layer_norm layer_norm_train", "x, gamma?, beta?, axes=i[]?, epsilon=f?", "x", infer<layer_norm>},
    {"l2_norm", "x, epsilon=f?", "x", infer<copy_shape>},
    {"local_response_norm", "x, size=i, alpha=f?, beta=f?, k=f?", "x", infer<local_response_norm>},
    {"reduce_l1_norm reduce_l2_norm reduce_log_sum reduce_log_sum_exp reduce_max reduce_mean reduce_min reduce_prod "
     "reduce_sum reduce_sum_square",
     "x, axes=i[]?, keep_dims=b?", "x", infer<reduce>},
    {"reduce_argmax reduce_argmin", "x, axis=i?-1, keep_dims=b?", "int32", infer<reduce_arg>},
    {"cumsum", "x, axis=i?0, exclusive=b, reverse=b", "x", infer<check_axis_and_copy_shape>},
    {"argsort", "x, axis=i?-1, ascending=b?", "int32", infer<check_axis_and_copy_shape>},
    {"topk", "x, k=i?1, axis=i?-1, ascending=b?", "x, int32?", infer<topk>},

    // Gathers, scatters, slices, splits
    {"gather", "x, indices, axis=i?0, batch_dims=i?0, validate_indices=b?", "x", infer<gather>},
    {"gather_along_axis", "x, indices, axis=i?0, validate_indices=b?", "x", infer<gather_along_axis>},
    {"gather_nd", "x, indices, batch_dims=i?0, validate_indices=b?", "x", infer<gather_nd>},
    {"scatter", "data, indices, updates, axis=i?0, mode=s?, validate_indices=b?", "data", infer<scatter>},
    {"scatter_along_axis", "data, indices, updates, axis=i?0, mode=s?, validate_indices=b?", "data",
     infer<scatter_along_axis>},
    {"scatter_nd", "data, indices, updates, mode=s?, validate_indices=b?", "data", infer<scatter_nd>},
    {"slice_by_index", "x, begin~I[], end~I[], stride~I[]?, begin_mask~b[]?, end_mask~b[]?, squeeze_mask=b[]?", "x",
     infer<slice_by_index>},
    {"slice_update", "x, update, begin~I[], end~I[], stride~I[]?, begin_mask~b[]?, end_mask~b[]?, squeeze_mask=b[]?",
     "x", infer<slice_update>},
    {"slice_by_index_grad", "dy, x, begin~i[], end~i[], stride~i[]?, begin_mask~b[]?, end_mask~b[]?, squeeze_mask=b[]?",
     "x", infer<slice_by_index_grad>},
    {"slice_by_size", "x, begin~I[], size~I[]", "x", infer<slice_by_size>},
    {"slice_by_size_grad", "dy, x, begin~i[], size~i[]", "x", infer<slice_by_size_grad>},
    {"split", "x, axis=i, num_splits=i?, split_sizes=i[]?", "x...", infer<split>},
    {"sliding_windows", "x, axis=i, size=i, stride=i", "x", infer<sliding_windows>},

    // Concatenating, repeating, padding, moving blocks
    {"concat", "values..., axis=i, interleave=b?", "values", infer<concat>},
    {"stack", "values..., axis=i", "values", infer<stack>},
    {"tile", "x, reps~i[]", "x", infer<tile>},
    {"pad", "x, pad~i[], mode=s?, constant_val=f?", "x", infer<pad>},
    {"pixel_shuffle", "x, upscale_factor=i", "x", infer<depth_to_space>},
    {"depth_to_space", "x, block_size=i", "x", infer<depth_to_space>},
    {"pixel_unshuffle", "x, downscale_factor=i", "x", infer<space_to_depth>},
    {"space_to_depth", "x, block_size=i", "x", infer<space_to_depth>},
    {"batch_to_space", "x, block_shape=i[], crops=i[]", "x", infer<batch_to_space>},
    {"space_to_batch", "x, block_shape=i[], paddings=i[]", "x", infer<space_to_batch>},

    // Creating tensors
    {"fill", "shape~i[], value~e", "value", infer<fill>},
    {"fill_like", "ref_tensor, value~e?", "value", infer<copy_shape>},
    {"one_hot", "indices, one_hot_vector_size~i, axis=i, on_value=f, off_value=f", "on_value", infer<one_hot>},
    {"range_1d", "start~f, end~f, step~f", "start", infer_range_1d},
    {"shape", "x", "int32", infer_shape},
    {"non_zero", "x", "int32", infer<non_zero>},
    {"band_part", "x, lower=i?, upper=i?", "x", infer<band_part>},
    {"random_uniform", "shape~i[], low=f?, high=f?, seed=i?", "fp32", infer<fill>},
    {"random_normal", "shape~i[], mean=f?, stddev=f?, seed=i?", "fp32", infer<fill>},
    {"random_bernoulli", "shape~i[], prob=f?, seed=i?", "fp32", infer<fill>},
    {"random_categorical", "x, size=i?1, mode=s?, seed=i?", "x", infer<random_categorical>},

    // Recurrent layers
    {"rnn", "x, initial_h, weight_ih, weight_hh, bias?, output_sequence=b?, direction=s?, activation=s?", "x, x",
     infer<rnn>},
    {"gru",
     "x, initial_h, weight_ih, weight_hh, bias?, input_bias?, output_sequence=b?, direction=s?, reset_after=b?, "
     "activation=s?, recurrent_activation=s?",
     "x, x", infer<gru>},
    {"lstm",
     "x, initial_h, initial_c, weight_ih, weight_hh, bias?, weight_ih_back?, weight_hh_back?, bias_back?, "
     "direction=s?, output_sequence=b?, peephole?, peephole_back?, activation=s?, recurrent_activation=s?, "
     "cell_activation=s?, clip=f?",
     "x, x, x", infer<lstm_with_direction>},

    // Lists, control flow, calls, states, buffers
    {"make_list", "init_length~i, elem_shape~i..., dtype=s?", "written", infer_make_list},
    {"list_read", "ls:L, index~i", "ls", infer_list_read},
    {"list_gather", "ls:L, indices~i[]", "ls", infer_list_gather},
    {"list_write", "ls:L, index~i, value", "ls", infer_list_write},
    {"list_scatter", "ls:L, indices~i[], value", "ls", infer_list_scatter},
    {"list_length", "ls:L", "int32", infer_scalar},
    {"cond", "pred:b", "pred...?", infer_cond},
    {"while_loop", "loop_vars:*...", "loop_vars...", infer_while_loop},
    {"call", "@function=s, *", "written...?", infer_call},
    {"read_state", "input:S", "input", infer_read_state},
    {"write_state", "input:S, data", "", infer_write_state},
    {"tensor_buffer_to_tensor", "input:M", "input", infer_buffer_to_tensor},
    {"tensor_to_tensor_buffer", "input, strides:l[]?, row_alignment_in_bytes=U?", "written", infer_tensor_to_buffer},

    // Quantized data
    {"quantize", "input, scale, zero_point?, axis=i?", "written", infer<quantize>},
    {"dequantize", "input, scale, zero_point?, axis=i?", "scale", infer<quantize>},
    {"constexpr_blockwise_shift_scale", "data, scale, offset?", "scale", infer<constexpr_blockwise_shift_scale>},
    {"constexpr_affine_dequantize", "@quantized_data, @zero_point, @scale, @axis=i", "scale",
     infer<constexpr_affine_dequantize>},
    {"constexpr_cast", "source_val", "written", infer<copy_shape>, "@source_val"},
    {"constexpr_sparse_to_dense", "nonzero_data, mask", "written", infer_sparse_to_dense, "@nonzero_data, @mask"},
    {"constexpr_lut_to_dense", "indices, lut, vector_axis=i?", "lut", infer<constexpr_lut_to_dense>},
};

// An opset that is filled completely by its constructor. The name selects between the current and
// the older form of some operators, and all other rows are the same for each name.
class CommonOpset : public IROpset {
 public:
  explicit CommonOpset(std::string_view name) : name_(name) {
    // Any name other than exactly "tza18" selects the older forms. Names are not validated here.
    const bool is_legacy = name != "tza18";
    for (const Row& row : operator_table) {
      // For example, `constexpr_cast` has the parameter text "@source_val" in older opsets and
      // "source_val" in tza18, while `relu` has no legacy text and uses "x" in both.
      const bool has_legacy_parameters = is_legacy && !row.legacy_parameters.empty();
      const std::string_view parameters = has_legacy_parameters ? row.legacy_parameters : row.parameters;
      // The definition is made once per row and registered under all its names. In older opsets,
      // `constexpr_lut_to_dense` is registered here as well, and once more after the loop with its
      // older parameters.
      RegisterNames(row.names, IROperator::Make(parameters, row.results, row.infer));
    }
    // In older opsets, this operator has the shape of its result as an attribute.
    if (is_legacy)
      RegisterOp("constexpr_lut_to_dense", IROperator::Make("@shape=u[], @lut, @indices", "lut", infer<fill>));
  }
  std::string_view GetName() const override { return name_; }

 private:
  // Registers the operator under each name in a list that is separated by blanks.
  void RegisterNames(std::string_view names, const IROperator& definition) {
    // Takes one name off the front in each pass. An empty list registers nothing.
    while (!names.empty()) {
      // For the last name, `find` returns `npos`, and `substr` then takes the whole rest. Two
      // blanks in a row would register an empty name, so names must be separated by exactly one.
      const std::string_view first_name = names.substr(0, names.find(' '));
      RegisterOp(first_name, definition);
      // Removes the name and the blank after it. The last name has no blank, and `remove_prefix`
      // must not exceed the length, hence the minimum. For "reduce_argmax reduce_argmin", the
      // first pass removes 13 + 1 characters, and the second one min(14, 13) = 13, which ends the
      // loop.
      names.remove_prefix(std::min(first_name.size() + 1, names.size()));
    }
  }

  // A view, not a copy: the text passed to the constructor has to outlive the opset, as `GetName`
  // returns this view.
  std::string_view name_;
};

}  // namespace

// Each call builds a new opset and registers the whole table again. The caller owns the result.
std::unique_ptr<IROpset> MakeCommonOpset(std::string_view name) { return std::make_unique<CommonOpset>(name); }

}  // namespace QEF
