#include "frontend/value_type.h"

#include "foundation/checked.h"
#include "foundation/message.h"
#include "frontend/arguments.h"

#include <algorithm>
#include <bit>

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

// Returns the strides of a buffer whose dimensions are split into groups of interleaved elements. Along such a
// dimension, the stride is the number of elements from one group to the next. For example, the sizes [4, 6] with the
// factors [4, 1] are stored like [1, 6, 4], and have the strides [24, 4]. Rows are padded to a multiple of
// `row_alignment_elements` elements, which must be a power of two.
std::vector<int64_t> compute_buffer_strides(std::span<const int64_t> sizes,
                                            std::span<const uint64_t> interleave_factors,
                                            uint64_t row_alignment_elements) {
  std::vector<int64_t> strides(sizes.size(), IR::dynamic_size);
  uint64_t group_size = 1;
  for (const uint64_t factor : interleave_factors) group_size *= factor;
  uint64_t stride = group_size;                    // the elements of a group are contiguous
  for (size_t i = sizes.size(); i-- > 0;) {
    strides[i] = static_cast<int64_t>(stride);
    // The strides of all outer dimensions depend on this size.
    const bool is_dynamic = sizes[i] < 0;
    if (is_dynamic) break;
    const uint64_t factor = interleave_factors[i];
    const uint64_t group_count = (static_cast<uint64_t>(sizes[i]) + factor - 1) / factor;
    const auto unaligned_stride = checked_mul(stride, group_count);
    if (!unaligned_stride || *unaligned_stride > uint64_t(INT64_MAX) - row_alignment_elements)
      fail_reading("the buffer is too large");
    stride = align_up(*unaligned_stride, row_alignment_elements);
  }
  return strides;
}

// Returns an interleave factor for each dimension, or an empty list if the model has none.
std::vector<uint64_t> read_interleave_factors(std::string_view name, const QEF::IRTensorBufferType& type,
                                              size_t rank) {
  std::vector<uint64_t> factors;
  for (const QEF::IRProperty& property : type.GetInterleaveFactors()) {
    const auto factor = property.TryAsConstant();
    if (!factor) fail_reading(quoted(name) + ": non-const interleave factors are not supported by VELTGraph");
    factors.push_back(static_cast<uint64_t>(*factor));
  }
  constexpr uint64_t not_interleaved = 1;
  if (!factors.empty()) factors.resize(rank, not_interleaved);
  return factors;
}

// Returns the alignment of rows in bytes, which is a power of two and at least the size of an element.
uint64_t read_row_alignment(std::string_view name, const QEF::IRProperty& property, size_t element_size) {
  const int64_t alignment = property.TryAsConstant().value_or(0);
  if (alignment <= 0 || !std::has_single_bit(static_cast<uint64_t>(alignment)))
    fail_reading(quoted(name) + ": non power of two row_alignment_in_bytes values are not supported by VELTGraph");
  if (element_size == 0 || static_cast<uint64_t>(alignment) < element_size)
    fail_reading(quoted(name) + ": row_alignment_in_bytes is smaller than an element");
  return static_cast<uint64_t>(alignment);
}

// Returns the tensor for a buffer, which is an argument with an explicit memory layout. The model may state its
// strides, groups of interleaved elements, and the alignment of its rows. Sizes and strides that are only known at run
// time are negative.
std::unique_ptr<Tensor> make_buffer_tensor(std::string_view name, const QEF::IRTensorBufferType& type) {
  require_fixed_rank(name, type.GetTensorType());
  auto tensor = std::make_unique<TensorBuffer>(std::string(name));
  BufferLayout& layout = tensor->layout;
  std::vector<int64_t> sizes = to_tensor_sizes(type.GetTensorType().GetDimensions());
  std::vector<int64_t> strides;
  for (const QEF::IRProperty& stride : type.GetStrides())
    strides.push_back(stride.TryAsConstant().value_or(IR::dynamic_size));
  const auto is_dynamic = [](int64_t size_or_stride) { return size_or_stride < 0; };
  layout.has_dynamic_layout = std::ranges::any_of(sizes, is_dynamic) || std::ranges::any_of(strides, is_dynamic);
  layout.interleave_factors = read_interleave_factors(name, type, sizes.size());
  tensor->data_type = to_velt_data_type(type.GetTensorType().GetDataType());

  uint64_t row_alignment_elements = 1;
  if (type.GetRowAlignment()) {
    const size_t element_size = element_bytes(tensor->data_type);
    layout.row_alignment = read_row_alignment(name, *type.GetRowAlignment(), element_size);
    row_alignment_elements = layout.row_alignment / element_size;  // from bytes to elements
  }
  // An alignment overrides the strides that the model declares.
  if (strides.empty() || type.GetRowAlignment()) {
    std::vector<uint64_t> interleave_factors = layout.interleave_factors;
    interleave_factors.resize(sizes.size(), 1);
    strides = compute_buffer_strides(sizes, interleave_factors, row_alignment_elements);
  }
  tensor->set_shape(std::move(sizes));
  tensor->strides = std::move(strides);
  return tensor;
}

// Returns the tensor for a buffer of pixels, which `type` describes. Some pixel formats have four channels, which
// become the last dimension.
std::unique_ptr<Tensor> make_pixel_tensor(std::string_view name, const QEF::IRPixelBufferType& type) {
  // `code` is the number that stands for the format in a model, such as 12 in `pixels(12, [480, 640])`.
  struct pixel_format { int64_t code; VELTDataType type; bool has_channels; };
  static constexpr pixel_format formats[] = {{1, VELTDataTypeUInt8, false},
                                             {2, VELTDataTypeFloat16, false},
                                             {12, VELTDataTypeUInt8, true},
                                             {14, VELTDataTypeFloat16, true}};
  constexpr int64_t channel_count = 4;
  const auto format = std::ranges::find(formats, type.GetFormat(), &pixel_format::code);
  if (format == std::end(formats)) fail_reading(quoted(name) + ": unsupported pixel format type");
  std::vector<int64_t> sizes = to_tensor_sizes(type.GetDimensions());
  if (format->has_channels) sizes.push_back(channel_count);
  auto tensor = std::make_unique<Tensor>(std::string(name));
  tensor->set_shape(std::move(sizes));
  tensor->data_type = format->type;
  return tensor;
}

// Returns null after logging an error if the type is a state of a state.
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
    const bool needs_type_name = options.get_generate_debug_info() || type.TryAsListType();
    if (tensor && needs_type_name) tensor->qef_name = type.ToString();
    return tensor;
  } catch (const ReadFailure& failure) {
    options.report(failure.level, failure.text.c_str(), location.ToString().c_str());
    return nullptr;
  }
}

}  // namespace velt::graph_compiler
