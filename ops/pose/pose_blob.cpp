// The blob: a tag, the addresses of everything in it, two scratch vectors, and the tensors. The addresses are there for
// whoever looks into a blob; a step finds its way without them, so that a blob may be moved.
#include "foundation/default_fp_environment.h"
#include "foundation/message.h"
#include "ops/pose/pose_net.h"
#include "qef/opset.h"

#include <velt/pose.h>
#include <velt/velt.hpp>

#include <algorithm>

namespace velt {
namespace {

struct blob_form {
  uint32_t tag;
  pose_sizes sizes;

  static constexpr size_t first_scratch = 0x4000 / sizeof(float);
  constexpr size_t second_scratch() const { return first_scratch + 4 * sizes.h; }
  constexpr pose_layout layout() const { return {sizes, second_scratch() + 4 * sizes.h, sizes.w}; }
};
constexpr blob_form forms[] = {{0x7736111f, {12, 128, 192, 48}}, {0xed69670c, {12, 64, 96, 48}}};
static_assert(forms[0].layout().end * sizeof(float) == 0x259200 && forms[1].layout().end * sizeof(float) == 0x9c900);
static_assert(VELTPose_C_allocation_size_bytes >= 0x259200);

struct blob_header {
  uint32_t tag;
  float *tensors[pose_tensor_count], *scratch[2];
};

bool is_usable(const void* blob) { return blob && reinterpret_cast<uintptr_t>(blob) % 256 == 0; }

int init(const blob_form& form, void* blob, const float* const (&given)[pose_tensor_count]) {
  if (!is_usable(blob))
    return refuse(
        "VELT Pose Init: blob memory is NULL. please allocate buffer of VELTPose_C_allocation_size_bytes and 256B "
        "alignment");
  auto& header = *static_cast<blob_header*>(blob);
  auto* const floats = static_cast<float*>(blob);
  const pose_layout layout = form.layout();
  header.tag = form.tag;
  for (size_t i = 0; i < pose_tensor_count; ++i) header.tensors[i] = floats + layout.place[i];
  header.scratch[0] = floats + blob_form::first_scratch;
  header.scratch[1] = floats + form.second_scratch();
  layout.pack(given, floats);
  return 0;
}

// --- Models -------------------------------------------------------------------------------------------------

using constants = std::map<std::string_view, const QEF::IRTensorValue*>;

constants find_constants(const QEF::IRProgram& program, const QEF::IRFunction& function) {
  const QEF::IROpset* const opset = program.GetContext()->GetOpset(function.GetOpsetName());
  if (!opset) throw std::out_of_range("unordered_map::at: key not found");
  const auto& names = opset->GetReversedOperatorNamesMap();
  constants found;
  for (const QEF::IROperation* operation : function.GetBlock().GetOperations()) {
    if (names.at(std::string(operation->GetOperatorName())) != "const") continue;
    const QEF::IRTensorValue& value = operation->GetAttribute("val").AsTensor();
    if (value.GetDataType() != QEF::IRDataType::String) found[operation->GetOutputs()[0].GetName()] = &value;
  }
  return found;
}

}  // namespace

int PoseInitFromQEF(void* blob, const QEF::IRProgram* program) {
  if (program->GetFunctions().size() != 1) return refuse("QEF program has more than one function\n");
  const constants found = find_constants(*program, *program->GetFunctions().begin()->second);
  const QEF::IRTensorValue* values[pose_tensor_count];
  for (size_t i = 0; i < pose_tensor_count; ++i) {
    const auto constant = found.find(pose_tensors[i].name);
    if (constant == found.end())
      return refuse("velt::PoseInitFromQEF(): QEF file does not contain expected tensor '%s'", pose_tensors[i].name);
    values[i] = constant->second;
  }

  const auto dimensions = values[0]->GetType().AsTensorType().GetDimensions();
  const int64_t width = dimensions.empty() ? 0 : dimensions.back();
  const auto form = std::ranges::find(forms, width, [](const blob_form& form) { return int64_t(form.sizes.w); });
  if (form == std::end(forms)) return refuse("unexpected tensor sizes\n");
  const float* data[pose_tensor_count];
  for (size_t i = 0; i < pose_tensor_count; ++i) {
    const auto floats = values[i]->TryGetDataView<float>();
    const size_t count = form->sizes[pose_tensors[i].outputs] * form->sizes[pose_tensors[i].inputs];
    if (!floats || floats->size() < count) return refuse("unexpected tensor sizes\n");
    data[i] = floats->data();
  }
  return init(*form, blob, data);
}

}  // namespace velt

using namespace velt;

int VELTPoseInitFromPointers(void* blob, const float* encoder_0_bias, const float* encoder_0_weight,
                             const float* encoder_2_bias, const float* encoder_2_weight, const float* decoder_1_bias,
                             const float* decoder_1_weight, const float* decoder_3_bias, const float* decoder_3_weight,
                             const float* decoder_5_bias, const float* decoder_5_weight, const float* concat_0,
                             const float* concat_1, const float* concat_2, const float* concat_3, const float* concat_4,
                             const float* concat_5) {
  return init(forms[0], blob,
              {encoder_0_bias, encoder_0_weight, encoder_2_bias, encoder_2_weight, decoder_1_bias, decoder_1_weight,
               decoder_3_bias, decoder_3_weight, decoder_5_bias, decoder_5_weight, concat_0, concat_1, concat_2,
               concat_3, concat_4, concat_5});
}

int VELTPose384InitFromPointers(void* blob, const float* encoder_0_bias, const float* encoder_0_weight,
                                const float* encoder_2_bias, const float* encoder_2_weight, const float* decoder_1_bias,
                                const float* decoder_1_weight, const float* decoder_3_bias,
                                const float* decoder_3_weight, const float* decoder_5_bias,
                                const float* decoder_5_weight, const float* concat_0, const float* concat_1,
                                const float* concat_2, const float* concat_3, const float* concat_4,
                                const float* concat_5) {
  return init(forms[1], blob,
              {encoder_0_bias, encoder_0_weight, encoder_2_bias, encoder_2_weight, decoder_1_bias, decoder_1_weight,
               decoder_3_bias, decoder_3_weight, decoder_5_bias, decoder_5_weight, concat_0, concat_1, concat_2,
               concat_3, concat_4, concat_5});
}

int VELTPoseExecute(float* h_out, float* c_out, float* y_out, const float* h_in, const float* c_in, const float* x_in,
                    void* blob) {
  const default_fp_environment arithmetic;
  if (!is_usable(blob)) return refuse("VELT Pose Execute: blob memory is NULL");
  auto* const floats = static_cast<float*>(blob);
  for (const blob_form& form : forms)
    if (static_cast<const blob_header*>(blob)->tag == form.tag)
      return run_pose(form.layout(), floats,
                      {x_in, h_in, c_in, y_out, h_out, c_out,
                       {floats + blob_form::first_scratch, floats + form.second_scratch()}});
  return -1;
}
