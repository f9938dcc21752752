// Recognizes normalizations that a model expresses by several operations, and replaces these by a single one.
#include "graph/compiler/fusion.h"
#include "graph/compiler/rewrite.h"
#include "ops/arithmetic/unary_op.h"
#include "ops/normalization/normalization_op.h"
#include "ops/normalization/spatial_norm_op.h"
#include "ops/reduction/reduce_op.h"

#include <algorithm>
#include <cmath>

namespace velt::graph_compiler {
namespace {

// Returns the value of epsilon in a part of the model that matches a pattern. Returns nullopt if epsilon isn't a
// non-negative scalar constant.
std::optional<float> read_epsilon(const PatternMatchResult& match) {
  const std::optional<float> epsilon = read_scalar_constant(match["epsilon"]);
  return epsilon && *epsilon >= 0 ? epsilon : std::nullopt;
}

PatternPointer make_cast_pattern(PatternPointer pattern) {
  return produced_by("cast", {{"input", std::move(pattern)}});
}

// Returns a pattern for a cast of `pattern` if `has_cast`, otherwise `pattern`. Models that are converted to fp16
// contain these casts, because the squares, their mean and its root stay fp32.
PatternPointer cast_if(bool has_cast, PatternPointer pattern) {
  return has_cast ? make_cast_pattern(std::move(pattern)) : pattern;
}

// --- Over the channels, dimension 1 ------------------------------------------------------------------

bool reduces_channels(const Tensor& mean, PatternMatchResult&) {
  const auto* op = producer_of<op::reduce>(&mean);
  return op && op->keep_dims && mean.rank() > 2 && op->axes == std::vector<int64_t>{1};
}

// Whether a parameter of a normalization has a single value, or one value for each channel of x.
bool has_value_per_channel(const Tensor& parameter, const Tensor& x) {
  if (parameter.rank() > x.rank() || parameter.data_type != x.data_type) return false;
  const size_t leading_axis_count = x.rank() - parameter.rank();
  for (size_t k = 0; k < parameter.rank(); ++k) {
    const bool is_channel_axis = k + leading_axis_count == 1;
    const bool has_all_channels = is_channel_axis && parameter.shape[k] == x.shape[1];
    if (parameter.shape[k] != 1 && !has_all_channels) return false;
  }
  return parameter.is_contiguous();
}

// Whether a constant is Bessel's correction for the standard deviation of n elements.
bool is_bessel_correction(const Tensor& factor, int64_t element_count) {
  const auto n = static_cast<double>(element_count);
  return n > 1 && is_constant(factor, static_cast<float>(std::sqrt(n / (n - 1))));
}

bool is_channel_norm(const Tensor& result, PatternMatchResult& match) {
  const Tensor& x = *match["input"];
  if (result.shape != x.shape || result.data_type != x.data_type || x.data_type == VELTDataTypeBFloat16) return false;
  const bool has_gamma_and_beta = match.find("gamma");
  if (has_gamma_and_beta && !(has_value_per_channel(*match["gamma"], x) && has_value_per_channel(*match["beta"], x)))
    return false;
  const Tensor* correction = match.find("bessel_correction_factor");
  if (correction && !is_bessel_correction(*correction, x.shape[1])) return false;
  return read_epsilon(match).has_value();
}

// Returns a pattern for (x - mean) / deviation, optionally with gamma and beta. The deviation is sqrt(variance +
// epsilon), or sqrt(variance) * sqrt(n / (n - 1)) + epsilon with Bessel's correction. `is_converted_to_fp16` adds the
// casts that are before the squares and after the root if the compiler has converted the model to fp16.
PatternPointer make_channel_norm_pattern(bool has_gamma_and_beta, bool epsilon_in_sqrt, bool is_converted_to_fp16) {
  const auto x = make_any_pattern("input");
  const auto epsilon = make_constant_pattern("epsilon");
  const auto channel_mean = [](PatternPointer pattern) {
    return produced_by("reduce_mean", {{"input", std::move(pattern)}}, {.predicate = reduces_channels});
  };
  const auto square_root = [is_converted_to_fp16](PatternPointer pattern) {
    return cast_if(is_converted_to_fp16, produced_by("sqrt", {{"input", std::move(pattern)}}));
  };
  const auto centered = produced_by("sub", {{"input0", x}, {"input1", channel_mean(x)}});
  const auto variance = channel_mean(produced_by("square", {{"input", cast_if(is_converted_to_fp16, centered)}}));
  const auto make_deviation = [&] {
    if (epsilon_in_sqrt) return square_root(commutative_op("add", variance, epsilon));
    const auto corrected =
        commutative_op("mul", square_root(variance), make_constant_pattern("bessel_correction_factor"));
    return commutative_op("add", corrected, epsilon);
  };
  const auto deviation = make_deviation();
  if (!has_gamma_and_beta)
    return produced_by("real_div", {{"input0", centered}, {"input1", deviation}}, {.predicate = is_channel_norm});
  const auto scaled = commutative_op("mul", centered, make_constant_pattern("gamma"));
  const auto normalized = produced_by("real_div", {{"input0", scaled}, {"input1", deviation}});
  return commutative_op("add", normalized, make_constant_pattern("beta"), {.predicate = is_channel_norm});
}

bool rewrite_channel_norm(const PatternMatchResult& match) {
  const char* kind = match.find("bessel_correction_factor") ? "channel_norm" : "channel_norm_v2";
  auto norm = std::make_unique<op::normalization>(kind);
  for (const char* name : {"input", "gamma", "beta"})
    if (Tensor* tensor = match.find(name)) norm->set_input(name, tensor);
  norm->epsilon = *read_epsilon(match);
  if (!match["epsilon"]->is_inline_constant()) norm->set_input("epsilon", match["epsilon"]);
  norm->set_output("output", match.root);
  replace_root_producer(match, std::move(norm), kind);
  return true;
}

// --- In fp16, with mean and variance in fp32 ---------------------------------------------------------

bool is_layer_norm(const Tensor& result, PatternMatchResult& match) {
  const Tensor &x = *match["input"], &mean = *match["mean"], &variance = *match["variance"];
  if (x.data_type != VELTDataTypeFloat16 || result.data_type != VELTDataTypeFloat16) return false;
  if (!is_floating(mean.data_type) || variance.data_type != VELTDataTypeFloat32) return false;
  const auto* mean_op = producer_of<op::reduce>(&mean);
  const auto* variance_op = producer_of<op::reduce>(&variance);
  if (!mean_op->keep_dims || !variance_op->keep_dims || mean_op->axes != variance_op->axes) return false;
  return read_epsilon(match) && match["epsilon"]->is_inline_constant() && result.shape == x.shape;
}

// Returns a pattern for (x - mean) / sqrt(variance + epsilon) in a model that casts some of the values to fp32. If
// `is_converted_to_fp16`, the compiler has inserted the casts: only the squares, their mean and its root are fp32.
// Otherwise the model casts x and the squares, and casts the centered values back.
PatternPointer make_layer_norm_mixed_type_pattern(bool is_converted_to_fp16) {
  const auto mean = [](PatternPointer pattern, std::string_view name) {
    return produced_by("reduce_mean", {{"input", std::move(pattern)}}, {.name = name});
  };
  const auto square = [](PatternPointer pattern) { return produced_by("square", {{"input", std::move(pattern)}}); };
  const auto x = cast_if(!is_converted_to_fp16, make_any_pattern("input"));
  const auto centered =
      cast_if(!is_converted_to_fp16, produced_by("sub", {{"input0", x}, {"input1", mean(x, "mean")}}));
  const auto squares = is_converted_to_fp16 ? square(make_cast_pattern(centered))
                                            : make_cast_pattern(square(centered));
  const auto sum = commutative_op("add", mean(squares, "variance"), make_constant_pattern("epsilon"));
  const auto deviation = cast_if(is_converted_to_fp16, produced_by("sqrt", {{"input", sum}}));
  return produced_by("real_div", {{"input0", centered}, {"input1", deviation}}, {.predicate = is_layer_norm});
}

bool rewrite_layer_norm_mixed_type(const PatternMatchResult& match) {
  auto norm = std::make_unique<op::layer_norm>();
  norm->set_input("input", match["input"]);
  norm->set_output("output", match.root);
  norm->epsilon = *read_epsilon(match);
  std::ranges::copy(producer_of<op::reduce>(match["mean"])->axes, std::back_inserter(norm->axes));
  replace_root_producer(match, std::move(norm), "layer_norm");
  return true;
}

// --- RMS normalization -------------------------------------------------------------------------------

bool reduces_last_dimension(const Tensor& mean, PatternMatchResult&) {
  const auto* op = producer_of<op::reduce>(&mean);
  if (!op) return false;
  const int64_t last_axis = static_cast<int64_t>(op->input("input")->rank()) - 1;
  if (op->axes != std::vector{last_axis}) return false;
  // The mean must also be broadcast along the rows if the reduction removes their dimension.
  const bool has_single_element = std::ranges::all_of(mean.shape, [](int64_t size) { return size == 1; });
  return op->keep_dims || has_single_element;
}

// Whether the scale of a normalization has a single value, or one value for each element of a row of x.
bool has_value_per_element(const Tensor& scale, const Tensor& x) {
  return scale.rank() == 1 && (scale.shape[0] == 1 || scale.shape[0] == x.shape.back());
}

// The epsilons of an RMS normalization that a model expresses by several operations. `mean_epsilon` is added to the
// mean by an operation of its own. `root_epsilon` is an attribute of the rsqrt operator.
struct rms_epsilons { float mean_epsilon, root_epsilon; };
// `mean_epsilon` is NaN if it isn't a non-negative constant.
rms_epsilons read_rms_epsilons(const PatternMatchResult& match) {
  const float mean_epsilon = match.find("epsilon") ? read_epsilon(match).value_or(NAN) : 0;
  return {.mean_epsilon = mean_epsilon,
          .root_epsilon = producer_of<op::unary_arithmetic>(match["rsqrt_root"])->epsilon};
}

// Whether the operations of a model that match x * rsqrt(mean(x * x) + epsilon) * scale can be replaced by an RMS
// normalization. `match` has the tensors by the names that the pattern gives them. There can be two epsilons: one that
// an addition adds to the mean, and an attribute of the rsqrt operator.
bool is_rms_norm(const Tensor& result, PatternMatchResult& match) {
  const Tensor &x = *match["input"], &scale = *match["scale"];
  if (!has_value_per_element(scale, x) || scale.data_type != x.data_type) return false;
  if (result.data_type != x.data_type || result.shape != x.shape) return false;

  // Both epsilons must be stored in the model.
  const auto* root = producer_of<op::unary_arithmetic>(match["rsqrt_root"]);
  if (!root || root->find_input("epsilon")) return false;
  const Tensor* epsilon = match.find("epsilon");
  if (epsilon && !epsilon->is_inline_constant()) return false;
  const auto [mean_epsilon, root_epsilon] = read_rms_epsilons(match);
  return mean_epsilon + root_epsilon >= 0;               // both are added below the root; false for NaN
}

// Whether the fused RMS normalization returns the same bits as the operations that it replaces. This requires fp32.
// Rows must also be so short that `reduce_mean` sums each row on a single thread, as the fused operation does.
bool is_bit_identical_rms_norm(const Tensor& result, PatternMatchResult& match) {
  constexpr int64_t min_parallel_row_length = 1 << 17;
  if (!is_rms_norm(result, match) || result.data_type != VELTDataTypeFloat32) return false;
  const int64_t row_length = result.shape.back();
  return row_length > 0 && row_length < min_parallel_row_length;
}

struct rms_norm_form {
  bool adds_epsilon = true;                    // otherwise, the pattern has no epsilon
  bool is_converted_to_fp16 = false;
};

// Returns a pattern for x * rsqrt(mean(x * x) + epsilon) * scale.
PatternPointer make_rms_norm_pattern(rms_norm_form form, PatternPredicate predicate) {
  const auto x = make_any_pattern("input");
  const auto squares = produced_by("square", {{"input", cast_if(form.is_converted_to_fp16, x)}});
  const auto mean = produced_by("reduce_mean", {{"input", squares}}, {.predicate = reduces_last_dimension});
  const auto sum = form.adds_epsilon ? commutative_op("add", mean, make_constant_pattern("epsilon")) : mean;
  const auto root = cast_if(form.is_converted_to_fp16, produced_by("rsqrt", {{"input", sum}}, {.name = "rsqrt_root"}));
  return commutative_op("mul", commutative_op("mul", x, root), make_constant_pattern("scale"),
                        {.predicate = predicate});
}

bool replace_with_rms_norm(const PatternMatchResult& match, std::string_view name, rms_epsilons epsilons) {
  auto norm = std::make_unique<op::spatial_norm>(name);
  norm->set_input("input", match["input"]);
  norm->set_input("scale", match["scale"]);
  norm->set_output("output", match.root);
  norm->epsilon = epsilons.mean_epsilon;
  norm->root_epsilon = epsilons.root_epsilon;
  replace_root_producer(match, std::move(norm), "rms_norm");
  return true;
}
bool rewrite_rms_norm(const PatternMatchResult& match) {
  const auto [mean_epsilon, root_epsilon] = read_rms_epsilons(match);
  return replace_with_rms_norm(match, "rms_norm", {.mean_epsilon = mean_epsilon + root_epsilon, .root_epsilon = 0});
}
bool rewrite_written_rms_norm(const PatternMatchResult& match) {
  return replace_with_rms_norm(match, "written_rms_norm", read_rms_epsilons(match));
}

// Whether x is the square root of n, up to the rounding error of the type.
bool is_square_root(float x, float n, VELTDataType type) {
  const auto get_relative_tolerance = [type] {
    switch (type) {
      case VELTDataTypeFloat32: return 0x1p-22f;
      case VELTDataTypeFloat16: return 0x1p-10f;
      default: return 0x1p-7f;                           // bf16
    }
  };
  return std::fabs(x - std::sqrt(n)) <= get_relative_tolerance() * std::sqrt(n);
}

// Whether a scaled L2 normalization of the model, x / max(length, bound) * factor * scale, can be replaced by an RMS
// normalization. The factor must be the square root of the row length. The RMS normalization has no bound, but adds
// epsilon under the root. The results only differ if the length is close to the bound. So the bound must be tiny, which
// makes this unlikely except for rows of zeros.
bool is_scaled_l2_norm(const Tensor& result, PatternMatchResult& match) {
  constexpr float max_length_bound = 1.02e-6f;   // 1e-6, with a margin for the rounding error of any type
  const Tensor &x = *match["input"], &scale = *match["scale"], &bound = *match["bound"];
  if (!producer_of<op::reduce>(match["length"])->keep_dims) return false;
  if (!is_floating(x.data_type) || result.shape != x.shape) return false;

  const std::optional<float> length_bound = read_scalar_constant(&bound);
  if (bound.rank() != 0 || !length_bound) return false;
  if (!(*length_bound >= 0 && *length_bound <= max_length_bound)) return false;

  const std::optional<float> factor = read_scalar_constant(match["factor"]);
  if (!factor || !is_square_root(*factor, static_cast<float>(x.shape.back()), x.data_type)) return false;

  const bool has_valid_scale_shape = scale.rank() == 0 || has_value_per_element(scale, x);
  return has_valid_scale_shape && scale.data_type == x.data_type;
}

// Returns a pattern for x / max(length, bound) * sqrt(n) * scale, where n is the number of elements in a row, and
// `length` is the L2 norm of the row.
PatternPointer make_scaled_l2_norm_pattern() {
  const auto x = make_any_pattern("input");
  const auto length =
      produced_by("reduce_l2_norm", {{"input", x}}, {.name = "length", .predicate = reduces_last_dimension});
  const auto clamped_length = commutative_op("maximum", length, make_constant_pattern("bound"));
  const auto unit_vector = produced_by("real_div", {{"input0", x}, {"input1", clamped_length}});
  const auto normalized = commutative_op("mul", unit_vector, make_constant_pattern("factor"));
  return commutative_op("mul", normalized, make_any_pattern("scale"), {.predicate = is_scaled_l2_norm});
}

bool rewrite_scaled_l2_norm(const PatternMatchResult& match) {
  const float length_bound = *read_scalar_constant(match["bound"]);
  const auto row_length = static_cast<float>(match["input"]->shape.back());
  return replace_with_rms_norm(match, "rms_norm",
                               {.mean_epsilon = length_bound * length_bound / row_length, .root_epsilon = 0});
}

bool converts_to_narrower_type(const Function& function) { return function.options()->downconvert_mode != 0; }
bool is_always_enabled(const Function&) { return true; }

}  // namespace

// Returns the fusions of this file. Each consists of a pattern of operations in a model, a function that replaces them
// by a single normalization, and a condition for the options of the compiler. There are several variants of most
// patterns, since models write epsilon, gamma and beta in different ways. Models that are converted to fp16 also
// contain casts.
Fusions normalization_fusions() {
  Fusions fusions;
  for (const bool is_converted_to_fp16 : {false, true}) {
    const auto is_enabled = is_converted_to_fp16 ? converts_to_narrower_type : is_always_enabled;
    for (const bool epsilon_in_sqrt : {false, true})
      for (const bool has_gamma_and_beta : {false, true})
        fusions.push_back(
            {.pattern = make_channel_norm_pattern(has_gamma_and_beta, epsilon_in_sqrt, is_converted_to_fp16),
             .rewrite = rewrite_channel_norm,
             .is_enabled = is_enabled});
    fusions.push_back({.pattern = make_layer_norm_mixed_type_pattern(is_converted_to_fp16),
                       .rewrite = rewrite_layer_norm_mixed_type,
                       .is_enabled = is_enabled});
  }
  // An RMS normalization that may round differently from the original operations is only used with the optimizations
  // for the model KORV, or if the model is converted to a narrower type. Otherwise, the fused operation must return the
  // same bits.
  fusions.push_back(
      {.pattern = make_rms_norm_pattern({}, is_rms_norm),
       .rewrite = rewrite_rms_norm,
       .is_enabled = is_optimized_for<PredefinedOptimization::KORV, PredefinedOptimization::KORV_noint4>});
  fusions.push_back({.pattern = make_rms_norm_pattern({.is_converted_to_fp16 = true}, is_rms_norm),
                     .rewrite = rewrite_rms_norm,
                     .is_enabled = converts_to_narrower_type});
  for (const bool adds_epsilon : {false, true})
    fusions.push_back(
        {.pattern = make_rms_norm_pattern({.adds_epsilon = adds_epsilon}, is_bit_identical_rms_norm),
         .rewrite = rewrite_written_rms_norm,
         .is_enabled = is_not_optimized_for<PredefinedOptimization::KORV, PredefinedOptimization::KORV_noint4>});
  fusions.push_back({.pattern = make_scaled_l2_norm_pattern(), .rewrite = rewrite_scaled_l2_norm});
  return fusions;
}

}  // namespace velt::graph_compiler
