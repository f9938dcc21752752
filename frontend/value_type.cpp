#include "frontend/value_type.h"

#include "foundation/checked.h"
#include "foundation/message.h"
#include "frontend/arguments.h"

namespace velt::graph_compiler {
namespace {

std::string quoted(std::string_view name) { return "'" + std::string(name) + "'"; }

std::vector<int64_t> to_tensor_sizes(std::span<const int64_t> dimensions) {
  std::vector<int64_t> sizes(dimensions.begin(), dimensions.end());
  for (int64_t& size : sizes)
    if (size < 0) size = IR::dynamic_size;
  return sizes;
}

void require_fixed_rank(std::string_view name, const QEF::IRTensorValueType& type) {
  if (!type.HasFixedRank()) fail_reading(quoted(name) + ": variadic tensors are not supported by VELTGraph");
}

std::unique_ptr<Tensor> make_plain_tensor(std::string_view name, const QEF::IRTensorValueType& type) {
  require_fixed_rank(name, type);
  auto tensor = std::make_unique<Tensor>(std::string(name));
  tensor->set_shape(to_tensor_sizes(type.GetDimensions()));
  tensor->data_type = to_velt_data_type(type.GetDataType());
  return tensor;
}

// Returns the tensor for a list: its first dimension is the list's length, which is dynamic. The low bits of this size
// store the declared length.
std::unique_ptr<Tensor> make_list_tensor(std::string_view name, const QEF::IRListValueType& type) {
  std::vector<int64_t> sizes = to_tensor_sizes(type.GetElementType().GetDimensions());
  const int64_t length = std::max<int64_t>(type.GetLength(), 0);
  sizes.insert(sizes.begin(), length | IR::dynamic_size);
  auto tensor = std::make_unique<Tensor>(std::string(name));
  tensor->set_shape(std::move(sizes));
  tensor->data_type = to_velt_data_type(type.GetElementType().GetDataType());
  return tensor;
}

// Returns the strides of a buffer whose dimensions are split into groups of interleaved elements. Rows are padded to a
// multiple of `row_alignment_elements` elements, which must be a power of two.
std::vector<int64_t> compute_buffer_strides(std::span<const int64_t> sizes,
                                            std::span<const uint64_t> interleave_factors,
                                            uint64_t row_alignment_elements) {
  std::vector<int64_t> strides(sizes.size(), IR::dynamic_size);
  uint64_t stride = 1;
  for (const uint64_t factor : interleave_factors) stride *= factor;
  for (size_t i = sizes.size(); i-- > 0;) {
    strides[i] = static_cast<int64_t>(stride);
    if (sizes[i] < 0) break;
    const uint64_t group_count = (static_cast<uint64_t>(sizes[i]) + interleave_factors[i] - 1) / interleave_factors[i];
    const auto unaligned_stride = checked_mul(stride, group_count);
    if (!unaligned_stride || *unaligned_stride > uint64_t(INT64_MAX) - row_alignment_elements)
      fail_reading("the buffer is too large");
    stride = align_up(*unaligned_stride, row_alignment_elements);
  }
  return strides;
}

std::unique_ptr<Tensor> make_buffer_tensor(std::string_view name, const QEF::IRTensorBufferType& type) {
  require_fixed_rank(name, type.GetTensorType());
  auto tensor = std::make_unique<TensorBuffer>(std::string(name));
  BufferLayout& layout = tensor->layout;
  std::vector<int64_t> sizes = to_tensor_sizes(type.GetTensorType().GetDimensions()), strides;
  for (const int64_t size : sizes) layout.has_dynamic_layout |= size < 0;
  for (const QEF::IRProperty& stride : type.GetStrides()) {
    strides.push_back(stride.TryAsConstant().value_or(IR::dynamic_size));
    layout.has_dynamic_layout |= strides.back() < 0;
  }
  for (const QEF::IRProperty& factor : type.GetInterleaveFactors()) {
    if (!factor.TryAsConstant())
      fail_reading(quoted(name) + ": non-const interleave factors are not supported by VELTGraph");
    layout.interleave_factors.push_back(static_cast<uint64_t>(*factor.TryAsConstant()));
  }
  std::vector<uint64_t> interleave_factors = layout.interleave_factors;
  interleave_factors.resize(sizes.size(), 1);
  if (!layout.interleave_factors.empty()) layout.interleave_factors = interleave_factors;

  tensor->data_type = to_velt_data_type(type.GetTensorType().GetDataType());
  uint64_t row_alignment_elements = 1;
  if (type.GetRowAlignment()) {
    const int64_t alignment_bytes = type.GetRowAlignment()->TryAsConstant().value_or(0);
    if (alignment_bytes <= 0 || (alignment_bytes & (alignment_bytes - 1)) != 0)
      fail_reading(quoted(name) + ": non power of two row_alignment_in_bytes values are not supported by VELTGraph");
    const size_t element_size = element_bytes(tensor->data_type);
    if (element_size == 0 || static_cast<uint64_t>(alignment_bytes) < element_size)
      fail_reading(quoted(name) + ": row_alignment_in_bytes is smaller than an element");
    layout.row_alignment = static_cast<uint64_t>(alignment_bytes);
    row_alignment_elements = layout.row_alignment / element_size;
  }
  if (strides.empty() || type.GetRowAlignment())
    strides = compute_buffer_strides(sizes, interleave_factors, row_alignment_elements);
  tensor->set_shape(std::move(sizes));
  tensor->strides = std::move(strides);
  return tensor;
}

std::unique_ptr<Tensor> make_pixel_tensor(std::string_view name, const QEF::IRPixelBufferType& type) {
  struct pixel_format { int64_t code; VELTDataType type; bool has_channels; };
  static constexpr pixel_format formats[] = {{1, VELTDataTypeUInt8, false}, {2, VELTDataTypeFloat16, false},
                                       {12, VELTDataTypeUInt8, true}, {14, VELTDataTypeFloat16, true}};
  for (const pixel_format& candidate : formats) {
    if (candidate.code != type.GetFormat()) continue;
    std::vector<int64_t> sizes = to_tensor_sizes(type.GetDimensions());
    if (candidate.has_channels) sizes.push_back(4);
    auto tensor = std::make_unique<Tensor>(std::string(name));
    tensor->set_shape(std::move(sizes));
    tensor->data_type = candidate.type;
    return tensor;
  }
  fail_reading(quoted(name) + ": unsupported pixel format type");
}

std::unique_ptr<Tensor> make_tensor_of_type(std::string_view name, const QEF::IRValueType& type) {
  if (const auto* layout = type.TryCastAsMemoryLayoutType()) {
    if (const auto* buffer = layout->TryAsTensorBufferType()) return make_buffer_tensor(name, *buffer);
    if (const auto* pixels = layout->TryAsPixelBufferType()) return make_pixel_tensor(name, *pixels);
  }
  if (const auto* tensor = type.TryAsTensorType()) return make_plain_tensor(name, *tensor);
  if (const auto* list = type.TryAsListType()) return make_list_tensor(name, *list);
  if (const auto* state = type.TryCastAsStateType())
    return make_tensor_of_type(name, state->GetWrappedType())->to_mutable_tensor();
  fail_reading(quoted(name) + " may only be a tensor, state, list type or memory layout type.");
}

}  // namespace

VELTDataType to_velt_data_type(QEF::IRDataType type) {
  if (const QEF::IRDataTypeInfo* row = QEF::FindDataType(type)) return row->velt;
  platform::log("VELT Graph Compile: Unsupported data type\n");
  return 0;
}

std::unique_ptr<Tensor> read_value_type(std::string_view name, const QEF::IRValueType& type,
                                        const QEF::IRLocation& location, const GraphOptionsInternal& options) {
  try {
    std::unique_ptr<Tensor> tensor = make_tensor_of_type(name, type);
    if (tensor && (options.get_generate_debug_info() || type.TryAsListType())) tensor->qef_name = type.ToString();
    return tensor;
  } catch (const ReadFailure& failure) {
    options.report(failure.level, failure.text.c_str(), location.ToString().c_str());
    return nullptr;
  }
}

}  // namespace velt::graph_compiler
