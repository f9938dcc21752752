#include "frontend/readers/readers.h"
#include "ops/normalization/normalization_op.h"
#include "ops/normalization/spatial_norm_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// One value that changes nothing, in the type of x.
template <class Op> Tensor* add_default(Reading<Op>& reading, std::string name, float value) {
  const VELTDataType type = reading->input("input")->data_type;
  const half narrow = to_half(value);
  if (type == VELTDataTypeFloat16)
    return reading.context.add_tensor(TensorConstant::make_fp16(std::move(name), std::span(&narrow, 1)));
  if (type == VELTDataTypeFloat32)
    return reading.context.add_tensor(TensorConstant::make_fp32(std::move(name), std::span(&value, 1)));
  reading.fail("encountered unsupported input type", MessageLevel::unsupported);
}

// Gamma and beta come together: where a model gives one, the other gets its default.
template <class Op> void read_gamma_and_beta(Reading<Op>& reading) {
  Tensor* gamma = read_optional_tensor_argument(reading.context, reading.source, "gamma");
  Tensor* beta = read_optional_tensor_argument(reading.context, reading.source, "beta");
  if (!gamma && !beta) return;
  const op::norm_kind norm = reading->norm;
  if (norm == op::norm_kind::layer_training && !(gamma && beta))
    reading.fail("layer_norm currently does not support mixed-and-matched gamma and beta for training.",
                 MessageLevel::unsupported);
  const std::string behind = std::string("_for:") + (norm == op::norm_kind::batch      ? "batchnorm"
                                                     : norm == op::norm_kind::instance ? "instance_norm"
                                                                                       : "layernorm") +
                             "(of:{" + reading->input("input")->name() + "})";
  if (!gamma) gamma = add_default(reading, "_anon_default_gamma" + behind, 1);
  if (!beta) beta = add_default(reading, "_anon_default_beta" + behind, 0);
  reading->set_input("gamma", gamma);
  reading->set_input("beta", beta);
}

template <class Op> void read_epsilon(Reading<Op>& reading) {
  const QEF::IRValue* epsilon = reading.value("epsilon");
  if (!epsilon) return;
  const QEF::IRDataType type = epsilon->AsTensor().GetDataType();
  if (type != QEF::IRDataType::Fp32 && type != QEF::IRDataType::Fp16) reading.fail("Epsilon must be in {fp32, fp16}");
  reading->epsilon = reading.weight_scalar("epsilon", 0);
}

void read_normalized_axes(Reading<op::layer_norm>& reading) {
  const auto rank = static_cast<int64_t>(reading->input("input")->rank());
  for (const int64_t axis : reading.ints("axes")) reading->axes.push_back(uint64_t(axis < 0 ? axis + rank : axis));
  std::ranges::sort(reading->axes);
}

void read_l2_norm(Reading<op::spatial_norm>& reading) {
  const Tensor& x = *reading->input("input");
  if (x.rank() < 3) reading.fail("l2 norm not supported for inputs of rank less than 3.");
  const QEF::IRValue* epsilon = reading.value("epsilon");
  if (epsilon && velt_data_type(epsilon->AsTensor().GetDataType()) != x.data_type)
    reading.fail("epsilon and input values must match");
  reading->epsilon = reading.weight_scalar("epsilon", reading->epsilon);
}

void read_neighbours(Reading<op::local_response_norm>& reading) {
  if (!reading.value("size")) reading.fail("Failed to parse size argument");
  reading->size = reading.constant<int32_t>("size", 0);
  reading->alpha = reading.weight_scalar("alpha", reading->alpha);
  reading->beta = reading.weight_scalar("beta", reading->beta);
  reading->k = reading.weight_scalar("k", reading->k);
}

}  // namespace

ReaderRows normalization_readers() {
  const auto parameters = [](auto& reading) { read_gamma_and_beta(reading), read_epsilon(reading); };
  ReaderRows rows;
  add_rows(rows, {"batch_norm"}, reads<op::normalization>(in("input", "x"), in("mean", "mean"),
                                                         in("variance", "variance"), parameters, out()));
  add_rows(rows, {"instance_norm"}, reads<op::normalization>(in("input", "x"), parameters, out()));
  add_rows(rows, {"layer_norm", "layer_norm_train"},
           reads<op::layer_norm>(in("input", "x"), read_normalized_axes, parameters, out()));
  add_rows(rows, {"l2_norm"}, reads<op::spatial_norm>(in("input", "x"), read_l2_norm, out()));
  add_rows(rows, {"local_response_norm"}, reads<op::local_response_norm>(in("input", "x"), read_neighbours, out()));
  return rows;
}

}  // namespace velt::graph_compiler
