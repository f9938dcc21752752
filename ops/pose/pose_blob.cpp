// The public C functions of the pose network. They store its weights in a blob, a memory block of the caller. A blob
// contains a tag, pointers to its tensors, scratch memory and the tensors. `VELTPoseExecute` ignores the pointers,
// which are only for callers, so a blob can be moved.
#include "foundation/default_fp_environment.h"
#include "foundation/message.h"
#include "foundation/report_exception.h"
#include "ops/pose/pose_net.h"
#include "qef/opset.h"

#include <velt/pose.h>
#include <velt/velt.hpp>

#include <algorithm>

namespace velt {
namespace {

// All offsets are in floats.
struct blob_format {
  uint32_t tag;
  pose_sizes sizes;

  static constexpr size_t first_scratch_offset = 0x4000 / sizeof(float);
  constexpr size_t second_scratch_offset() const { return first_scratch_offset + sizes[pose_dimension::gates]; }
  constexpr pose_layout layout() const {
    const size_t last_bias_size = sizes.hidden;
    const size_t first_tensor_offset = second_scratch_offset() + sizes[pose_dimension::gates];
    return {sizes, last_bias_size, first_tensor_offset};
  }
  constexpr size_t byte_size() const { return layout().end * sizeof(float); }
};
constexpr blob_format pose_format = {
    .tag = 0x7736111f, .sizes = {.input = 12, .hidden = 128, .state = 192, .output = 48}};
constexpr blob_format pose_384_format = {
    .tag = 0xed69670c, .sizes = {.input = 12, .hidden = 64, .state = 96, .output = 48}};
constexpr blob_format blob_formats[] = {pose_format, pose_384_format};
// Existing blobs have these sizes.
static_assert(pose_format.byte_size() == 0x259200 && pose_384_format.byte_size() == 0x9c900);
static_assert(VELTPose_C_allocation_size_bytes >= pose_format.byte_size());

struct blob_header {
  uint32_t tag;
  float *tensors[pose_tensor_count], *scratch[2];
};

bool is_valid_blob(const void* blob) {
  constexpr size_t alignment = 256;              // in bytes
  return blob && reinterpret_cast<uintptr_t>(blob) % alignment == 0;
}

// Writes a blob with these tensors, which have the order and the layout of `pose_tensors`. Returns 0 on success. If the
// blob's address is invalid, logs an error and returns -1.
int initialize_blob(const blob_format& format, void* blob, const float* const (&tensors)[pose_tensor_count]) {
  if (!is_valid_blob(blob))
    return report_failure(
        "VELT Pose Init: blob memory is NULL. please allocate buffer of VELTPose_C_allocation_size_bytes and 256B "
        "alignment");
  auto& header = *static_cast<blob_header*>(blob);
  auto* const blob_data = static_cast<float*>(blob);
  const pose_layout layout = format.layout();
  header.tag = format.tag;
  for (size_t i = 0; i < pose_tensor_count; ++i) header.tensors[i] = blob_data + layout.offset[i];
  header.scratch[0] = blob_data + blob_format::first_scratch_offset;
  header.scratch[1] = blob_data + format.second_scratch_offset();
  layout.pack_tensors(tensors, blob_data);
  return 0;
}

// --- Models ---------------------------------------------------------------------------------------------------------

using constant_map = std::map<std::string_view, const QEF::IRTensorValue*>;

// Returns the constants in a function, except for strings, by the names of their tensors.
constant_map find_constants(const QEF::IRProgram& program, const QEF::IRFunction& function) {
  const QEF::IROpset* const opset = program.GetContext()->GetOpset(function.GetOpsetName());
  // an exception of the same type as for an unknown operator below
  if (!opset) throw std::out_of_range("unordered_map::at: key not found");
  const auto& canonical_names = opset->GetReversedOperatorNamesMap();
  constant_map constants_by_name;
  for (const QEF::IROperation* operation : function.GetBlock().GetOperations()) {
    if (canonical_names.at(std::string(operation->GetOperatorName())) != "const") continue;
    const QEF::IRTensorValue& value = operation->GetAttribute("val").AsTensor();
    if (value.GetDataType() != QEF::IRDataType::String)
      constants_by_name[operation->GetOutputs()[0].GetName()] = &value;
  }
  return constants_by_name;
}

// Returns the format whose hidden layers have the size of `encoder_0_bias`, or null if there is none.
const blob_format* find_blob_format(const QEF::IRTensorValue& encoder_0_bias) {
  const auto dimensions = encoder_0_bias.GetType().AsTensorType().GetDimensions();
  if (dimensions.empty()) return nullptr;
  for (const blob_format& format : blob_formats)
    if (static_cast<int64_t>(format.sizes.hidden) == dimensions.back()) return &format;
  return nullptr;
}

// Returns the elements of a tensor, or null if it has fewer than `min_count` elements or isn't fp32.
const float* get_float_data(const QEF::IRTensorValue& tensor, size_t min_count) {
  const auto floats = tensor.TryGetDataView<float>();
  if (!floats || floats->size() < min_count) return nullptr;
  return floats->data();
}

}  // namespace

// Writes the weights of a pose network to a memory block of the caller (blob). The weights are constants of the model
// `program`. Their sizes tell which of the two networks the model contains. Returns 0 on success. Otherwise logs an
// error and returns -1.
int PoseInitFromQEF(void* blob, const QEF::IRProgram* program) {
  if (program->GetFunctions().size() != 1) return report_failure("QEF program has more than one function\n");
  const constant_map constants = find_constants(*program, *program->GetFunctions().begin()->second);
  const QEF::IRTensorValue* tensors[pose_tensor_count];
  for (size_t i = 0; i < pose_tensor_count; ++i) {
    const auto constant = constants.find(pose_tensors[i].name);
    if (constant == constants.end())
      return report_failure("velt::PoseInitFromQEF(): QEF file does not contain expected tensor '%s'",
                            pose_tensors[i].name);
    tensors[i] = constant->second;
  }

  const blob_format* const format = find_blob_format(*tensors[0]);
  if (!format) return report_failure("unexpected tensor sizes\n");
  const float* tensor_data[pose_tensor_count];
  for (size_t i = 0; i < pose_tensor_count; ++i) {
    const size_t element_count = format->sizes[pose_tensors[i].outputs] * format->sizes[pose_tensors[i].inputs];
    tensor_data[i] = get_float_data(*tensors[i], element_count);
    if (!tensor_data[i]) return report_failure("unexpected tensor sizes\n");
  }
  return initialize_blob(*format, blob, tensor_data);
}

}  // namespace velt

using namespace velt;

int VELTPoseInitFromPointers(void* blob, const float* encoder_0_bias, const float* encoder_0_weight,
                             const float* encoder_2_bias, const float* encoder_2_weight, const float* decoder_1_bias,
                             const float* decoder_1_weight, const float* decoder_3_bias, const float* decoder_3_weight,
                             const float* decoder_5_bias, const float* decoder_5_weight, const float* concat_0,
                             const float* concat_1, const float* concat_2, const float* concat_3, const float* concat_4,
                             const float* concat_5) {
  return initialize_blob(pose_format, blob,
                         {encoder_0_bias, encoder_0_weight, encoder_2_bias, encoder_2_weight, decoder_1_bias,
                          decoder_1_weight, decoder_3_bias, decoder_3_weight, decoder_5_bias, decoder_5_weight,
                          concat_0, concat_1, concat_2, concat_3, concat_4, concat_5});
}

int VELTPose384InitFromPointers(void* blob, const float* encoder_0_bias, const float* encoder_0_weight,
                                const float* encoder_2_bias, const float* encoder_2_weight, const float* decoder_1_bias,
                                const float* decoder_1_weight, const float* decoder_3_bias,
                                const float* decoder_3_weight, const float* decoder_5_bias,
                                const float* decoder_5_weight, const float* concat_0, const float* concat_1,
                                const float* concat_2, const float* concat_3, const float* concat_4,
                                const float* concat_5) {
  return initialize_blob(pose_384_format, blob,
                         {encoder_0_bias, encoder_0_weight, encoder_2_bias, encoder_2_weight, decoder_1_bias,
                          decoder_1_weight, decoder_3_bias, decoder_3_weight, decoder_5_bias, decoder_5_weight,
                          concat_0, concat_1, concat_2, concat_3, concat_4, concat_5});
}

// Computes a time step of the pose network. The blob is a memory block of the caller that contains the weights and
// scratch memory. Its tag tells which of the two networks it is for.
int VELTPoseExecute(float* h_out, float* c_out, float* y_out, const float* h_in, const float* c_in, const float* x_in,
                    void* blob) try {
  const default_fp_environment fp_environment;
  if (!is_valid_blob(blob)) return report_failure("VELT Pose Execute: blob memory is NULL");
  const uint32_t tag = static_cast<const blob_header*>(blob)->tag;
  const auto format = std::ranges::find(blob_formats, tag, &blob_format::tag);
  if (format == std::end(blob_formats)) return -1;
  auto* const blob_data = static_cast<float*>(blob);
  const pose_step step = {
      .x = x_in,
      .h_in = h_in,
      .c_in = c_in,
      .y = y_out,
      .h_out = h_out,
      .c_out = c_out,
      .scratch = {blob_data + blob_format::first_scratch_offset, blob_data + format->second_scratch_offset()}};
  return run_pose(format->layout(), blob_data, step);
} catch (const std::exception& exception) { return report_exception(exception); }
