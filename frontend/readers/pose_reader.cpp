// Recognizes the pose network, a function that has its own kernel, by the names of its inputs, outputs and constants.
#include "foundation/message.h"
#include "foundation/target.h"
#include "frontend/readers/readers.h"
#include "ops/attention/combo_op.h"
#include "ops/pose/pose_weights.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace velt::graph_compiler {
namespace {

constexpr const char* output_names[] = {"var_36", "var_37", "var_58"};

bool log_unsupported_function(const text<256>& reason) { return report_failure_if_verbose<false>(reason.c_str()); }
bool log_missing_tensor(std::string_view name) {
  return log_unsupported_function(text<256>("VELT VIO Pose: missing %s", std::string(name).c_str()));
}
bool log_wrong_size() { return log_unsupported_function(text<256>("VELT VIO Pose: wrong size")); }

class pose_reader {
 public:
  pose_reader(ParserSubgraphContext& context, const QEF::IRFunction& qef_function)
      : context_(context), function_(qef_function) {}

  // Checks whether the function is the pose network, and adds a single operation that computes it. The operation gets
  // all weights in one constant. Returns false after logging a reason if the function isn't the pose network.
  bool create_pose_operation() {
    if (!bind_inputs() || !create_outputs() || !collect_constants()) return false;
    // Weights are stored in rows of 64 values. Each scratch vector has room for the four gates of an LSTM cell, so
    // hidden layers must not be larger.
    constexpr size_t scratch_vector_count = 2;
    const size_t scratch_vector_size = sizes_[pose_dimension::gates];
    const bool has_full_rows = sizes_.hidden != 0 && sizes_.hidden % 64 == 0;
    if (!has_full_rows || sizes_.hidden > scratch_vector_size)
      return log_unsupported_function(text<256>("VELT VIO Pose: Unexpected Tensor Sizes\n"));
    // The matrix accelerator of some devices expects a marker after the weights.
    const bool has_vxa_marker = get_target_hardware(context_.subgraph().target()).vxa_generation >= 3;
    op_->set_input("weights", context_.add_tensor(make_pose_weights(sizes_, std::move(constants_), has_vxa_marker)));
    auto scratch = std::make_unique<Tensor>("vio_pose_scratch");
    scratch->data_type = VELTDataTypeFloat32;
    scratch->set_shape({static_cast<int64_t>(scratch_vector_count * scratch_vector_size)});
    op_->set_output("scratch", context_.add_tensor(std::move(scratch)));
    for (size_t i = 0; i < outputs_.size(); ++i)
      op_->set_output(output_names[i], context_.add_tensor(std::move(outputs_[i])));
    context_.subgraph().add_operation(std::move(op_));
    return true;
  }

 private:
  static constexpr bool includes_enclosing_blocks = true;  // for searches by name
  // The states have a row for each of the two LSTM cells.
  static constexpr int64_t state_row_count = 2;

  // Whether the tensor can contain `row_count` rows of `row_length` fp32 values. It must have three dimensions, of
  // which the last one is the row. Dynamic sizes, which are negative, match any number of rows.
  static bool can_have_rows(const Tensor& tensor, size_t row_length, int64_t row_count) {
    if (tensor.data_type != VELTDataTypeFloat32 || tensor.is_buffer()) return false;
    if (tensor.rank() != 3 || tensor.shape[2] != static_cast<int64_t>(row_length)) return false;
    // The product of the other sizes is the number of rows.
    int64_t remaining_rows = row_count;
    for (const int64_t size : {tensor.shape[0], tensor.shape[1]}) {
      const bool is_dynamic = size < 0;
      if (is_dynamic) continue;
      if (size == 0 || remaining_rows % size != 0) return false;
      remaining_rows /= size;
    }
    const bool has_dynamic_size = tensor.shape[0] < 0 || tensor.shape[1] < 0;
    return has_dynamic_size || remaining_rows == 1;
  }
  // Returns 0 if the length is dynamic, or if the tensor has a wrong rank.
  static size_t find_row_length(const Tensor& tensor) {
    return tensor.rank() == 3 && tensor.shape[2] > 0 ? static_cast<size_t>(tensor.shape[2]) : 0;
  }

  // Binds an input if it has the expected number of rows. `row_length` is set if it is still 0.
  bool bind_input(const char* name, size_t& row_length, int64_t row_count) {
    Tensor* const tensor = context_.find_tensor(name);
    if (!tensor) return log_missing_tensor(name);
    if (row_length == 0) row_length = find_row_length(*tensor);
    if (row_length == 0 || !can_have_rows(*tensor, row_length, row_count)) return log_wrong_size();
    op_->set_input(name, tensor);
    return true;
  }

  bool bind_inputs() {
    // Inputs must not be states, since the operation can't write to them.
    for (const Tensor* input : context_.subgraph().function()->inputs)
      if (input->as_state()) return log_wrong_size();
    return bind_input("c", sizes_.state, state_row_count) && bind_input("h", sizes_.state, state_row_count) &&
           bind_input("x", sizes_.input, 1);
  }

  // Creates the tensors for the results of the pose network, which is the function `function_` of the model: two
  // states, and the output. Each state has two rows. Logs a reason and returns false if a result is missing or has a
  // wrong size. Also returns false if the function has other results.
  bool create_outputs() {
    const QEF::IRBlock& block = function_.GetBlock();
    for (size_t i = 0; i < outputs_.size(); ++i) {
      const char* const name = output_names[i];
      const QEF::IRValueType* const type = block.FindValueType(name, includes_enclosing_blocks);
      if (!type) return log_missing_tensor(name);
      outputs_[i] = read_value_type(name, *type, function_.GetLocation(), context_.get_options());
      if (!outputs_[i]) return false;
      const bool is_state = i < 2;
      if (!is_state) sizes_.output = find_row_length(*outputs_[i]);
      const bool has_expected_size = is_state ? can_have_rows(*outputs_[i], sizes_.state, state_row_count)
                                              : can_have_rows(*outputs_[i], sizes_.output, 1);
      if (!has_expected_size) return log_wrong_size();
    }
    // The function must not return other values.
    return std::ranges::all_of(block.GetOutputs(), [](const QEF::IRNamedValueType& output) {
      return std::ranges::find(output_names, output.GetName()) != std::end(output_names);
    });
  }

  // Finds the weights of the pose network by their names, and stores them in `constants_`, in the order of
  // `pose_tensors`. `function_` is the function of the model that contains them. Logs a reason and returns false if a
  // weight is missing or has a wrong size. The weights are searched in the order of their names, which determines the
  // reason that is logged if there are several.
  bool collect_constants() {
    std::array<size_t, pose_tensor_count> sorted_by_name;
    std::iota(sorted_by_name.begin(), sorted_by_name.end(), 0);
    std::ranges::sort(sorted_by_name, {}, [](size_t i) { return std::string_view(pose_tensors[i].name); });
    constants_.resize(sorted_by_name.size());
    for (const size_t i : sorted_by_name) {
      const char* const name = pose_tensors[i].name;
      const QEF::IRValue* const value = function_.GetBlock().FindValue(name, includes_enclosing_blocks);
      if (!value) return log_missing_tensor(name);
      const QEF::IRTensorValue* const tensor = value->TryAsTensor();
      if (!tensor || !matches_expected_sizes(*tensor, pose_tensors[i])) return log_wrong_size();
      const auto prototype = read_value_type(name, value->GetType(), function_.GetLocation(), context_.get_options());
      if (!prototype) return false;
      TensorConstant constant(*prototype);
      set_constant_from_qef_value(constant, *tensor);
      constants_[i] = constant.source;
    }
    return true;
  }

  // Whether a constant has the expected sizes. The width of the hidden layers is taken from the first constant that
  // depends on it.
  bool matches_expected_sizes(const QEF::IRTensorValue& value, const pose_tensor& expected) {
    const auto sizes = value.GetType().AsTensorType().GetDimensions();
    const bool is_matrix = expected.inputs != pose_dimension::none;
    if (!value.TryGetDataView<float>() || sizes.size() != (is_matrix ? 2 : 1)) return false;
    const auto matches_or_sets_size = [&](pose_dimension dimension, int64_t size) {
      if (dimension == pose_dimension::hidden && sizes_.hidden == 0) sizes_.hidden = static_cast<size_t>(size);
      return sizes_[dimension] == static_cast<size_t>(size);
    };
    return matches_or_sets_size(expected.outputs, sizes[0]) &&
           (!is_matrix || matches_or_sets_size(expected.inputs, sizes[1]));
  }

  ParserSubgraphContext& context_;
  const QEF::IRFunction& function_;
  std::unique_ptr<op::combo> op_ = std::make_unique<op::combo>(op::combo_kind::vio_pose);
  std::array<std::unique_ptr<Tensor>, std::size(output_names)> outputs_;
  std::vector<ConstantSource::pointer> constants_;
  pose_sizes sizes_{};
};

}  // namespace

bool read_vio_pose_function(ParserSubgraphContext& context, const QEF::IRFunction& qef_function) {
  const bool keeps_fp32 = context.get_options().downconvert_mode == 0;       // the pose operation only supports fp32
  return keeps_fp32 && pose_reader(context, qef_function).create_pose_operation();
}

}  // namespace velt::graph_compiler
