#include "graph/compiler/tensor.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "graph/compiler/subgraph.h"
#include "graph/ir/access.h"
#include "platform/log.h"

#include <velt/qef/types.h>

#include <algorithm>
#include <cstring>
#include <new>

namespace velt::graph_compiler {
namespace {

int64_t saturating_mul(int64_t a, int64_t b) { return checked_mul(a, b).value_or(size_overflow); }

// Returns the number of elements in the memory range of a tensor, including gaps between elements. This is size times
// stride of the dimension with the largest stride.
int64_t spanned_element_count(const Tensor& tensor) {
  if (tensor.rank() == 0) return 1;
  const auto max_stride = std::max_element(tensor.strides.begin(), tensor.strides.end());
  return saturating_mul(tensor.shape[size_t(max_stride - tensor.strides.begin())], *max_stride);
}

// Returns the strides of a contiguous tensor. They are -1 if they depend on a dynamic size.
size_list contiguous_strides(const size_list& sizes) {
  size_list strides(sizes.size(), -1);
  int64_t contiguous_stride = 1;
  for (size_t i = sizes.size(); i-- > 0;) {
    strides[i] = contiguous_stride;
    if (sizes[i] < 0) break;
    contiguous_stride = saturating_mul(contiguous_stride, sizes[i]);
  }
  return strides;
}

std::unique_ptr<Tensor> log_conversion_error(const char* message) {
  platform::log(message);
  return nullptr;
}

}  // namespace

// --- Tensor -----------------------------------------------------------------------------------------

Tensor::Tensor(const Tensor& other)
    : is_function_input(other.is_function_input), is_function_output(other.is_function_output), shape(other.shape),
      strides(other.strides), data_type(other.data_type), qef_name(other.qef_name), name_(other.name_) {}

void Tensor::set_shape(size_list sizes) {
  shape = std::move(sizes);
  strides = contiguous_strides(shape);
}

bool Tensor::has_dynamic_shape() const {
  return std::any_of(shape.begin(), shape.end(), [](int64_t n) { return n < 0; });
}
bool Tensor::has_dynamic_strides() const {
  return std::any_of(strides.begin(), strides.end(), [](int64_t n) { return n < 0; });
}

int64_t Tensor::contiguous_extent(bool allow_dynamic_outermost) const {
  int64_t element_count = 1;
  for (size_t i = shape.size(); i-- > 0;) {
    const bool has_contiguous_stride = shape[i] == 1 || strides[i] == element_count;
    if (!has_contiguous_stride) return element_count;
    const bool is_dynamic = shape[i] < 0, is_outermost = i == 0;
    if (is_dynamic) return allow_dynamic_outermost && !is_outermost ? element_count : -1;
    element_count = saturating_mul(element_count, shape[i]);
  }
  return element_count;
}

bool Tensor::has_contiguous_dynamic_strides() const { return strides == contiguous_strides(shape); }

int64_t Tensor::num_elements() const {
  if (has_dynamic_shape()) return -1;
  int64_t elements = 1;
  for (int64_t size : shape) {
    if (size == 0) return 0;
    elements = saturating_mul(elements, size);
  }
  return elements;
}

int64_t Tensor::data_size_in_bytes() const {
  if (has_dynamic_shape()) return -1;
  const int64_t bits = saturating_mul(num_elements(), element_bits(data_type));
  if (bits == size_overflow) return size_overflow;
  const bool ends_within_byte = bits % 8 != 0;
  return bits / 8 + (ends_within_byte ? 1 : 0);
}

uint32_t Tensor::required_alignment(bool minimize_size) const {
  constexpr uint32_t default_alignment = 256, vxa_alignment = 128, untyped_alignment = 64;     // in bytes
  if (!minimize_size) return default_alignment;
  const bool is_repacked_for_vxa = alignment_hint == 1;
  if (is_repacked_for_vxa) return vxa_alignment;
  const bool is_untyped = data_type == no_data_type || data_type == untyped_bytes || data_type == QEF::string_data_type;
  if (is_untyped) return untyped_alignment;
  return std::max<uint32_t>(1, uint32_t(element_bytes(data_type)));
}

bool Tensor::is_same_as(const Tensor& other) const {
  return this == &other || (other.is_view() && other.is_same_as(*this));
}

std::unique_ptr<Tensor> Tensor::to_mutable_tensor() const { return std::make_unique<MutableTensor>(*this); }

StorageInfo Tensor::storage_info() const {
  uint64_t row_elements = 1;
  if (rank() == 1) row_elements = uint64_t(shape[0]);
  if (rank() > 1) row_elements = uint64_t(strides[rank() - 2]);
  const bool minimize_size = owner && owner->options()->wants_small_graph();
  return {.data_type = data_type, .row_bytes = get_data_size(data_type) * row_elements,
          .alignment = required_alignment(minimize_size)};
}

Tensor* storage_root(Tensor* tensor) {
  while (tensor->view_target_or_self() != tensor) tensor = tensor->view_target_or_self();
  return tensor;
}
const Tensor* storage_root(const Tensor* tensor) { return storage_root(const_cast<Tensor*>(tensor)); }

// --- Buffers and states -----------------------------------------------------------------------------

bool BufferLayout::is_interleaved() const {
  return std::any_of(interleave_factors.begin(), interleave_factors.end(), [](uint64_t factor) { return factor > 1; });
}

bool TensorBuffer::resolve_dynamic_strides() {
  const std::vector<uint16_t> factors(layout.interleave_factors.begin(), layout.interleave_factors.end());
  const size_list declared_strides = strides;
  const TensorShape declared_shape = {.data_type = data_type,
                                      .rank = uint32_t(rank()),
                                      .strides = declared_strides.data(),
                                      .interleave_factors = factors.empty() ? nullptr : factors.data()};
  compute_strides(declared_shape, layout.row_alignment, shape.data(), strides.data());
  TensorShape resolved_shape = declared_shape;
  resolved_shape.sizes = shape.data();
  resolved_shape.strides = strides.data();
  return has_storage_for_all_elements(resolved_shape, declared_strides.data());
}

std::unique_ptr<Tensor> TensorBuffer::to_mutable_tensor() const {
  auto mutable_tensor = std::make_unique<MutableTensor>(*this);
  mutable_tensor->layout = layout;
  return mutable_tensor;
}

MutableTensor::MutableTensor(const Tensor& initial_tensor)
    : Tensor(initial_tensor), first_version_(this), versioned_name_(name_ + ".v0") {
  layout.row_alignment = 0;
}

MutableTensor::MutableTensor(const MutableTensor& previous, uint64_t version)
    : Tensor(previous), layout(previous.layout), first_version_(previous.first_version_), version_(version),
      versioned_name_(name_ + ".v" + std::to_string(version)) {
  is_function_input = false;
}

std::unique_ptr<Tensor> MutableTensor::to_mutable_tensor() const {
  return log_conversion_error("VELT Graph Compile: Cannot nest MutableTensors\n");
}

MutableTensor* MutableTensor::newest_version() {
  MutableTensor* tensor = this;
  while (tensor->newer_version_hint_) {
    MutableTensor* newer = tensor->newer_version_hint_;
    // Let later searches for the newest version skip one version here, which halves their length.
    if (newer->newer_version_hint_) tensor->newer_version_hint_ = newer->newer_version_hint_;
    tensor = newer;
  }
  return tensor;
}

MutableTensor* MutableTensor::add_version() {
  MutableTensor* previous_newest = newest_version();
  std::unique_ptr<MutableTensor> version(new MutableTensor(*this, previous_newest->version_ + 1));
  auto* new_version = static_cast<MutableTensor*>(owner->add_tensor(std::move(version)));
  previous_newest->next_version_ = new_version;
  previous_newest->newer_version_hint_ = new_version;
  newer_version_hint_ = new_version;
  return new_version;
}

// --- Views ------------------------------------------------------------------------------------------

// Creates a view of `target`, that is, a tensor in the memory of another one. It begins `byte_offset` bytes after the
// target, and has the name, shape, strides and type of `prototype`.
TensorView::TensorView(const Tensor& prototype, Tensor* target, uint64_t byte_offset)
    : Tensor(prototype.name()), target(target), byte_offset(byte_offset) {
  qef_name = prototype.qef_name;
  shape = prototype.shape;
  strides = prototype.strides;
  data_type = prototype.data_type;
  // Skip targets that are views themselves, so that chains stay short. But a view with dynamic sizes stays the target,
  // since the execution may set its offset.
  while (this->target->is_view() && !this->target->has_dynamic_shape()) {
    const auto& inner_view = static_cast<const TensorView&>(*this->target);
    this->byte_offset += inner_view.byte_offset;
    this->target = inner_view.target;
  }
  if (this->target->is_view()) view_chain_length = static_cast<const TensorView&>(*this->target).view_chain_length + 1;
}

std::unique_ptr<TensorView> TensorView::make_view_of(const Tensor& prototype, Tensor* target) {
  auto view = std::make_unique<TensorView>(prototype, target);
  // Only append the name of the tensor that owns the memory. In a chain of views, the name of the target would contain
  // the names of all previous views. `TracingHooks::print_comparison` searches for "{view_of: " to remove the appended
  // text.
  view->set_name(prototype.name() + "{view_of: " + storage_root(target)->name() + "}");
  return view;
}

bool TensorView::is_same_as(const Tensor& other) const {
  if (this == &other) return true;
  const bool have_same_target = other.view_target_or_self() == target;
  if (!have_same_target || other.num_elements() != num_elements()) return false;
  const bool is_other_target = !other.is_view();
  if (is_other_target) return byte_offset == 0;
  const auto& other_view = static_cast<const TensorView&>(other);
  return other_view.byte_offset == byte_offset && other.shape == shape && other.strides == strides;
}

std::unique_ptr<Tensor> TensorView::to_mutable_tensor() const {
  return log_conversion_error("VELT Graph Compile: Cannot convert TensorView to MutableTensor\n");
}

// --- Constants --------------------------------------------------------------------------------------

int64_t TensorStringLiteral::num_elements() const { return spanned_element_count(*this); }

bool TensorStringLiteral::is_same_as(const Tensor& other) const {
  if (this == &other) return true;
  if (other.is_view()) return other.is_same_as(*this);
  const auto* literal = dynamic_cast<const TensorStringLiteral*>(&other);
  return literal && literal->num_elements() == num_elements() && literal->strings == strings;
}

std::unique_ptr<Tensor> TensorStringLiteral::to_mutable_tensor() const {
  return log_conversion_error("VELT Graph Compile: Cannot convert TensorStringLiteral to MutableTensor\n");
}

TensorConstant::TensorConstant(const Tensor& prototype) : Tensor(prototype) {
  is_function_input = is_function_output = false;
  sd_available = true;
}

TensorConstant::TensorConstant(const TensorConstant& other) : Tensor(other), source(other.source) {
  sd_available = true;
}

void TensorConstant::set_generator(GenerateDataFunction generate_data, std::vector<ConstantSource::pointer> inputs,
                                   std::shared_ptr<const GeneratorParams> params) {
  source = ConstantSource::from_generator(ConstantDescriptor::from_tensor(*this), generate_data, std::move(inputs),
                                          std::move(params));
}

void TensorConstant::set_constant_from_bytes(std::span<const std::byte> bytes) {
  constexpr std::align_val_t alignment{256};
  std::shared_ptr<std::byte[]> data(static_cast<std::byte*>(::operator new[](bytes.size(), alignment)),
                                    [](std::byte* block) { ::operator delete[](block, alignment); });
  if (!bytes.empty()) std::memcpy(data.get(), bytes.data(), bytes.size());
  source = ConstantSource::from_memory(std::move(data), ConstantDescriptor::from_tensor(*this));
}

namespace {
template <class T> std::unique_ptr<TensorConstant> make_vector_constant(std::string name, std::span<const T> values) {
  Tensor prototype(std::move(name));
  prototype.data_type = data_type_of<T>;
  prototype.set_shape({int64_t(values.size())});
  auto constant = std::make_unique<TensorConstant>(prototype);
  constant->set_constant_from_bytes(std::as_bytes(values));
  return constant;
}
}  // namespace

std::unique_ptr<TensorConstant> TensorConstant::make_bool(std::string name, const std::vector<bool>& values) {
  std::vector<boolean> bytes;
  for (bool value : values) bytes.push_back({uint8_t(value)});
  return make_vector_constant<boolean>(std::move(name), bytes);
}
std::unique_ptr<TensorConstant> TensorConstant::make_int32(std::string name, std::span<const int32_t> values) {
  return make_vector_constant(std::move(name), values);
}
std::unique_ptr<TensorConstant> TensorConstant::make_fp32(std::string name, std::span<const float> values) {
  return make_vector_constant(std::move(name), values);
}
std::unique_ptr<TensorConstant> TensorConstant::make_fp16(std::string name, std::span<const half> values) {
  return make_vector_constant(std::move(name), values);
}

int64_t TensorConstant::num_elements() const { return spanned_element_count(*this); }

bool TensorConstant::is_inline_constant() const {
  return !owner || !owner->options()->separates_weights() || source->is_inline();
}

bool TensorConstant::is_same_as(const Tensor& other) const {
  if (this == &other) return true;
  if (other.is_view()) return other.is_same_as(*this);
  const auto* constant = dynamic_cast<const TensorConstant*>(&other);
  return constant && source->equals(*constant->source);
}

std::unique_ptr<Tensor> TensorConstant::to_mutable_tensor() const {
  return log_conversion_error("VELT Graph Compile: Cannot convert TensorConstant to MutableTensor\n");
}

TensorConstantStriped::TensorConstantStriped(const Tensor& prototype, const StorageInfo& storage)
    : TensorConstant(prototype), storage_(storage) {
  const size_t outer_rank = rank() - 2;                // the two innermost dimensions are packed as matrices
  strides.resize(outer_rank);
  int64_t stride = elements_per_matrix();
  for (size_t i = outer_rank; i-- > 0;) {
    strides[i] = stride;
    stride = saturating_mul(stride, shape[i]);
  }
}

int64_t TensorConstantStriped::elements_per_matrix() const {
  const auto rows = uint64_t(shape[rank() - 2]), columns = uint64_t(shape[rank() - 1]);
  const std::optional<uint64_t> bytes = striped_storage_bytes(storage_, columns, rows);
  if (!bytes || *bytes > uint64_t(size_overflow)) return size_overflow;
  return int64_t(*bytes / std::max<uint64_t>(1, get_data_size(data_type)));
}

int64_t TensorConstantStriped::num_elements() const {
  int64_t elements = elements_per_matrix();
  for (size_t i = 0; i + 2 < rank(); ++i) elements = saturating_mul(elements, shape[i]);
  return elements;
}

}  // namespace velt::graph_compiler
