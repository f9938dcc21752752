// The public C functions of the pose network. They store its weights in a blob, a memory block of the caller. A blob
// contains a tag, pointers to its tensors, scratch memory and the tensors. `VELTPoseExecute` ignores the pointers,
// which are only for callers, so a blob can be moved.
#include "foundation/default_fp_environment.h"
#include "foundation/message.h"
#include "ops/pose/pose_net.h"
#include "qef/opset.h"

#include <velt/pose.h>
#include <velt/velt.hpp>

#include <algorithm>

namespace velt {
namespace {

struct blob_format {
  uint32_t tag;
  pose_sizes sizes;

  static constexpr size_t first_scratch_offset = 0x4000 / sizeof(float);
  constexpr size_t second_scratch_offset() const { return first_scratch_offset + 4 * sizes.state; }
  constexpr pose_layout layout() const { return {sizes, second_scratch_offset() + 4 * sizes.state, sizes.hidden}; }
};
constexpr blob_format blob_formats[] = {{0x7736111f, {12, 128, 192, 48}}, {0xed69670c, {12, 64, 96, 48}}};
static_assert(blob_formats[0].layout().end * sizeof(float) == 0x259200 &&
              blob_formats[1].layout().end * sizeof(float) == 0x9c900);
static_assert(VELTPose_C_allocation_size_bytes >= 0x259200);

struct blob_header {
  uint32_t tag;
  float *tensors[pose_tensor_count], *scratch[2];
};

bool is_valid_blob(const void* blob) { return blob && reinterpret_cast<uintptr_t>(blob) % 256 == 0; }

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

constant_map find_constants(const QEF::IRProgram& program, const QEF::IRFunction& function) {
  const QEF::IROpset* const opset = program.GetContext()->GetOpset(function.GetOpsetName());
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

}  // namespace

int PoseInitFromQEF(void* blob, const QEF::IRProgram* program) {
  if (program->GetFunctions().size() != 1) return report_failure("QEF program has more than one function\n");
  const constant_map constants = find_constants(*program, *program->GetFunctions().begin()->second);
  const QEF::IRTensorValue* values[pose_tensor_count];
  for (size_t i = 0; i < pose_tensor_count; ++i) {
    const auto constant = constants.find(pose_tensors[i].name);
    if (constant == constants.end())
      return report_failure("velt::PoseInitFromQEF(): QEF file does not contain expected tensor '%s'",
                            pose_tensors[i].name);
    values[i] = constant->second;
  }

  const auto dimensions = values[0]->GetType().AsTensorType().GetDimensions();
  const int64_t hidden_size = dimensions.empty() ? 0 : dimensions.back();
  const auto format = std::ranges::find(blob_formats, hidden_size,
                                        [](const blob_format& format) { return int64_t(format.sizes.hidden); });
  if (format == std::end(blob_formats)) return report_failure("unexpected tensor sizes\n");
  const float* data[pose_tensor_count];
  for (size_t i = 0; i < pose_tensor_count; ++i) {
    const auto floats = values[i]->TryGetDataView<float>();
    const size_t count = format->sizes[pose_tensors[i].outputs] * format->sizes[pose_tensors[i].inputs];
    if (!floats || floats->size() < count) return report_failure("unexpected tensor sizes\n");
    data[i] = floats->data();
  }
  return initialize_blob(*format, blob, data);
}

}  // namespace velt

using namespace velt;

int VELTPoseInitFromPointers(void* blob, const float* encoder_0_bias, const float* encoder_0_weight,
                             const float* encoder_2_bias, const float* encoder_2_weight, const float* decoder_1_bias,
                             const float* decoder_1_weight, const float* decoder_3_bias, const float* decoder_3_weight,
                             const float* decoder_5_bias, const float* decoder_5_weight, const float* concat_0,
                             const float* concat_1, const float* concat_2, const float* concat_3, const float* concat_4,
                             const float* concat_5) {
  return initialize_blob(blob_formats[0], blob,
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
  return initialize_blob(blob_formats[1], blob,
                         {encoder_0_bias, encoder_0_weight, encoder_2_bias, encoder_2_weight, decoder_1_bias,
                          decoder_1_weight, decoder_3_bias, decoder_3_weight, decoder_5_bias, decoder_5_weight,
                          concat_0, concat_1, concat_2, concat_3, concat_4, concat_5});
}

int VELTPoseExecute(float* h_out, float* c_out, float* y_out, const float* h_in, const float* c_in, const float* x_in,
                    void* blob) {
  const default_fp_environment fp_environment;
  if (!is_valid_blob(blob)) return report_failure("VELT Pose Execute: blob memory is NULL");
  auto* const blob_data = static_cast<float*>(blob);
  for (const blob_format& format : blob_formats)
    if (static_cast<const blob_header*>(blob)->tag == format.tag)
      return run_pose(format.layout(), blob_data,
                      {x_in, h_in, c_in, y_out, h_out, c_out,
                       {blob_data + blob_format::first_scratch_offset, blob_data + format.second_scratch_offset()}});
  return -1;
}
