// Recognizes the pose network, a function that has its own kernel, by the names of its inputs, outputs and constants.
#include "foundation/message.h"
#include "foundation/target.h"
#include "frontend/readers/readers.h"
#include "ops/attention/combo_op.h"
#include "ops/pose/pose_weights.h"

#include <algorithm>
#include <array>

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

  bool create_pose_operation() {
    if (!bind_inputs() || !create_outputs() || !collect_constants()) return false;
    // Weights are stored in rows of 64 values. The scratch buffer has room for the four gates of an LSTM cell, so
    // hidden layers must not be larger.
    if (sizes_.hidden == 0 || sizes_.hidden % 64 != 0 || sizes_.hidden > 4 * sizes_.state)
      return log_unsupported_function(text<256>("VELT VIO Pose: Unexpected Tensor Sizes\n"));
    const bool has_vxa_marker = get_target_hardware(context_.subgraph().target()).vxa_generation >= 3;
    op_->set_input("weights", context_.add_tensor(make_pose_weights(sizes_, std::move(constants_), has_vxa_marker)));
    auto scratch = std::make_unique<Tensor>("vio_pose_scratch");
    scratch->data_type = VELTDataTypeFloat32;
    scratch->set_shape({static_cast<int64_t>(8 * sizes_.state)});
    op_->set_output("scratch", context_.add_tensor(std::move(scratch)));
    for (size_t i = 0; i < outputs_.size(); ++i)
      op_->set_output(output_names[i], context_.add_tensor(std::move(outputs_[i])));
    context_.subgraph().add_operation(std::move(op_));
    return true;
  }

 private:
  // Whether the tensor contains `remaining_row_count` rows of `row_length` fp32 values. Dynamic sizes match any number
  // of rows.
  static bool can_have_row_count(const Tensor& tensor, size_t row_length, int64_t remaining_row_count) {
    if (tensor.data_type != VELTDataTypeFloat32 || tensor.rank() != 3 || tensor.is_buffer() ||
        tensor.shape[2] != static_cast<int64_t>(row_length))
      return false;
    bool has_dynamic_size = false;
    for (const int64_t size : {tensor.shape[0], tensor.shape[1]}) {
      if (size < 0) has_dynamic_size = true;
      else if (size == 0 || remaining_row_count % size != 0) return false;
      else remaining_row_count /= size;
    }
    return has_dynamic_size || remaining_row_count == 1;
  }
  static size_t find_row_length(const Tensor& tensor) {
    return tensor.rank() == 3 && tensor.shape[2] > 0 ? static_cast<size_t>(tensor.shape[2]) : 0;
  }

  bool bind_inputs() {
    // Inputs must not be states, since the operation can't write to them.
    const std::vector<Tensor*>& inputs = context_.subgraph().function()->inputs;
    if (std::ranges::any_of(inputs, [](const Tensor* input) { return input->as_mutable(); })) return log_wrong_size();
    for (const char* name : {"c", "h", "x"}) {
      Tensor* const tensor = context_.find_tensor(name);
      if (!tensor) return log_missing_tensor(name);
      const bool is_state = name[0] != 'x';
      size_t& row_length = is_state ? sizes_.state : sizes_.input;
      if (row_length == 0) row_length = find_row_length(*tensor);
      if (row_length == 0 || !can_have_row_count(*tensor, row_length, is_state ? 2 : 1)) return log_wrong_size();
      op_->set_input(name, tensor);
    }
    return true;
  }

  bool create_outputs() {
    const QEF::IRBlock& block = function_.GetBlock();
    for (size_t i = 0; i < outputs_.size(); ++i) {
      const QEF::IRValueType* const type = block.FindValueType(output_names[i], true);
      if (!type) return log_missing_tensor(output_names[i]);
      outputs_[i] = read_value_type(output_names[i], *type, function_.GetLocation(), context_.get_options());
      if (!outputs_[i]) return false;
      const bool is_state = i < 2;
      if (!is_state) sizes_.output = find_row_length(*outputs_[i]);
      if (!can_have_row_count(*outputs_[i], is_state ? sizes_.state : sizes_.output, is_state ? 2 : 1))
        return log_wrong_size();
    }
    // The function must not return other values.
    return std::ranges::all_of(block.GetOutputs(), [](const QEF::IRNamedValueType& output) {
      return std::ranges::find(output_names, output.GetName()) != std::end(output_names);
    });
  }

  bool collect_constants() {
    std::array<size_t, pose_tensor_count> sorted_by_name;
    for (size_t i = 0; i < sorted_by_name.size(); ++i) sorted_by_name[i] = i;
    std::ranges::sort(sorted_by_name, {}, [](size_t i) { return std::string_view(pose_tensors[i].name); });
    constants_.resize(sorted_by_name.size());
    for (const size_t i : sorted_by_name) {
      const char* const name = pose_tensors[i].name;
      const QEF::IRValue* const value = function_.GetBlock().FindValue(name, true);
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
