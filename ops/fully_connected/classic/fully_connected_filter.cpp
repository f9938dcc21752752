#include "ops/fully_connected/classic/fully_connected_filter.h"

#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "foundation/view.h"
#include "kernels/activation/activation.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/fully_connected/fully_connected_kernels.h"
#include "kernels/fully_connected/operand.h"
#include "kernels/sparse_weights/sparse_weights.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

namespace velt {
namespace {

using descriptor = VELTNDArrayDescriptor;
using layer_parameters = fully_connected_layer_parameters;

constexpr const char* failed_allocation = "VELT Fully Connected Create: allocation failed";
constexpr const char* wrong_bias_type =
    "VELT Fully Connected: Bias data types supported in this version: Float32";

// --- Checks -----------------------------------------------------------------------------------------

// Sets the stride of elements to 1 and the scale to 1 if they are missing.
void set_default_element_stride_and_scale(descriptor& d) {
  if (d.stride[0] == 0) d.stride[0] = 1;
  if (d.data_scale == 0) d.data_scale = 1;
}

// Sets a missing row stride to that of contiguous rows. Returns false after logging an error if rows overlap.
bool set_default_row_stride(descriptor& d) {
  size_t& row_stride = d.stride[1];
  const auto min_row_stride = checked_mul(d.stride[0], d.size[0]);
  if (min_row_stride && row_stride == 0) row_stride = *min_row_stride;
  const bool do_rows_overlap = !min_row_stride || row_stride < *min_row_stride;
  if (do_rows_overlap)
    return report_failure<false>("VELT Fully Connected Init VELTNDArrayDescriptor: stride[1] is too small");
  return true;
}

// Sets missing strides and scales of an input or output. Returns false after logging an error if rows overlap. A single
// row needs no row stride.
bool set_default_strides(descriptor& d, size_t row_count) {
  set_default_element_stride_and_scale(d);
  return row_count < 2 || set_default_row_stride(d);
}

// Converts the descriptor of an input or output to that of a vector, and sets its missing fields to their defaults. If
// `batch_count` isn't 0, it replaces the number of rows in the descriptor. `name` is used in error messages.
bool normalize_vector_descriptor(descriptor& d, size_t batch_count, const char* name) {
  flatten_chw_descriptor(d);
  if (d.layout == VELTDataLayoutImageCHW)
    return report_failure<false>("VELT Fully Connected Init: %s descriptor CHW layout isn't set properly", name);
  if (d.layout == 0 || d.layout == VELTDataLayout1DFirstMajor) d.layout = VELTDataLayoutVector;
  if (d.layout != VELTDataLayoutVector)
    return report_failure<false>("VELT Fully Connected Init: %s descriptor isn't set properly", name);
  size_t& row_count = d.size[1];
  if (batch_count != 0) row_count = batch_count;
  if (!set_default_strides(d, row_count))
    return report_failure<false>("VELT Fully Connected Init: %s descriptor failed validation", name);
  return true;
}

// Whether input and output have the same batch size. A size of 0 matches any other, because the call determines it.
bool check_batch_sizes(size_t input_row_count, size_t output_row_count) {
  if (input_row_count == 0 || output_row_count == 0 || input_row_count == output_row_count) return true;
  return report_failure<false>("VELT Fully Connected Init: input has %zu rows, but output has %zu", input_row_count,
                               output_row_count);
}

bool normalize_bias_descriptor(descriptor& bias, size_t output_count) {
  if (bias.data && !can_read_elements(bias)) return report_failure<false>(wrong_bias_type);
  flatten_bias(bias);
  const bool has_size = bias.size[0] != 0;
  if (bias.data && has_size && bias.size[0] < output_count)
    return report_failure<false>("VELT Fully Connected Init: bias descriptor size[0] doesn't match output vector size");
  set_default_element_stride_and_scale(bias);
  return true;
}

// Checks that row-major weights have the sizes (inputs, outputs), and column-major ones (outputs, inputs).
bool check_weight_sizes(const descriptor& w, size_t input_count, size_t output_count) {
  struct vector_size { const char* name; size_t size; };
  vector_size expected_sizes[] = {{"input", input_count}, {"output", output_count}};
  const bool is_row_major = w.layout == VELTDataLayoutRowMajorMatrix;
  if (!is_row_major) std::swap(expected_sizes[0], expected_sizes[1]);
  for (size_t k = 0; k < 2; ++k) {
    if (w.size[k] == expected_sizes[k].size) continue;
    return report_failure<false>(
        "VELT Fully Connected Init: weights descriptor %s major size[%zu] doesn't match %s vector size",
        is_row_major ? "row" : "column", k, expected_sizes[k].name);
  }
  return true;
}

// Checks the weights of a fully connected layer, and sets missing fields to their defaults. Sparse weights are checked
// later. Weights with an opaque layout are rejected later, by `check_descriptors`.
bool normalize_weights_descriptor(descriptor& w, size_t input_count, size_t output_count) {
  constexpr VELTDataLayout opaque_layout = 1889390821;         // has no name in the public headers
  if (w.layout == 0) w.layout = VELTDataLayoutRowMajorMatrix;
  if (w.layout == VELTDataLayoutFullyConnectedSparse || w.layout == opaque_layout) return true;
  if (w.layout != VELTDataLayoutRowMajorMatrix && w.layout != VELTDataLayoutColumnMajorMatrix)
    return report_failure<false>("VELT Fully Connected Init: weights descriptor isn't set properly");
  if (!check_weight_sizes(w, input_count, output_count)) return false;
  set_default_element_stride_and_scale(w);
  if (!set_default_row_stride(w))
    return report_failure<false>("VELT Fully Connected Init: weights descriptor failed validation");
  if (!w.data) return report_failure<false>("VELT Fully Connected: Pointer to weight data must be non-NULL");
  if (is_indexed(w.data_type) && !w.table_data)
    return report_failure<false>("VELT Fully Connected Init: missing data table for indexed data type");
  return true;
}

// A batch size for `normalize_descriptors`, which stands for the one that the descriptors state.
constexpr size_t batch_size_of_descriptors = 0;

// Checks the descriptors of a layer, and converts them to the form that the filter stores.
bool normalize_descriptors(layer_parameters& layer, size_t batch_count) {
  descriptor& x = layer.i_desc;
  descriptor& y = layer.o_desc;
  if (!normalize_vector_descriptor(x, batch_count, "input")) return false;
  if (!normalize_vector_descriptor(y, batch_count, "output")) return false;
  if (!normalize_weights_descriptor(layer.w_desc, x.size[0], y.size[0])) return false;
  if (!normalize_bias_descriptor(layer.bias, y.size[0])) return false;
  return check_batch_sizes(x.size[1], y.size[1]);
}

// Returns the type in which weights are multiplied:
// - for palette indices, the type of the palette;
// - int8 for signed integers of 1, 2 or 4 bits, and for unsigned ones if the input is int8;
// - otherwise the type of the weights.
VELTDataType choose_weight_compute_type(const descriptor& weights, VELTDataType input_type) {
  const VELTDataType type = weights.data_type;
  if (is_indexed(type)) return weights.table_data_type;
  const element_info* element = find_element_info(type);
  const bool is_subbyte = element && (element->bits() <= 2 || element->bits() == 4);
  if (is_subbyte && (element->kind == element_class::signed_integer || input_type == VELTDataTypeInt8))
    return VELTDataTypeInt8;
  return type;
}

// Whether the sizes of the weights and of the bias can be computed in bits without an overflow.
bool are_sizes_addressable(uint64_t inputs, uint64_t outputs, uint64_t bits_per_weight) {
  constexpr uint64_t bits_per_bias = 32;
  constexpr uint64_t max_rounding_bits = 7;      // added to round the weights up to bytes
  const auto weight_bits = checked_mul(checked_mul(outputs, inputs), bits_per_weight);
  const auto rounded_weight_bits = checked_add(weight_bits, max_rounding_bits);
  const auto bias_bits = checked_mul(outputs, bits_per_bias);
  // Without outputs, the weights have no bits, but their rows may still be too long, and vice versa.
  const auto row_bits = checked_mul(inputs, bits_per_weight);
  const auto column_bits = checked_mul(outputs, bits_per_weight);
  return rounded_weight_bits && bias_bits && row_bits && column_bits;
}

// Whether the descriptors of input, output and weights are valid. Logs an error if one isn't.
bool check_descriptors(const layer_parameters& layer) {
  const auto is_valid_vector = [](descriptor vector) {
    vector.size[1] = 0;                          // the number of rows, which isn't a size of the vector
    return validate_ndarray_descriptor(vector) == 0;
  };
  const descriptor& w = layer.w_desc;
  if (!is_valid_vector(layer.i_desc))
    return report_failure_with_errno<false>("VELT Fully Connected: input descriptor is illegal");
  if (!is_valid_vector(layer.o_desc))
    return report_failure_with_errno<false>("VELT Fully Connected: output descriptor is illegal");
  if (w.layout != VELTDataLayoutRowMajorMatrix && w.layout != VELTDataLayoutColumnMajorMatrix)
    return report_failure_with_errno<false>("VELT Fully Connected: weights must be a 2D array\n");
  if (validate_ndarray_descriptor(w) != 0)
    return report_failure_with_errno<false>("VELT Fully Connected: weights descriptor is illegal");
  return true;
}

// Whether kernels support the data types of output and bias. Logs an error if they don't.
bool check_output_types(const layer_parameters& layer) {
  const VELTDataType output_type = layer.o_desc.data_type;
  const bool has_bias = layer.bias.data != nullptr;
  const bool has_activation = layer.activation.function != VELTActivationFunctionIdentity;
  if (!is_floating(output_type))
    return report_failure<false>(
        "VELT Fully Connected: Output data types supported in this version: Float32, Float16, BFloat16");
  if (has_bias && layer.bias.data_type != VELTDataTypeFloat32) return report_failure<false>(wrong_bias_type);
  if (output_type == VELTDataTypeFloat16 && (has_bias || has_activation))
    return report_failure<false>(
        "VELT Fully Connected: Float16 output isn't supported with bias or activation function");
  return true;
}

// Whether kernels support the data types of input and weights. Logs an error if they don't.
bool check_input_types(const layer_parameters& layer) {
  const VELTDataType input_type = layer.i_desc.data_type;
  const VELTDataType weight_type = choose_weight_compute_type(layer.w_desc, input_type);
  const bool is_input_supported =
      is_floating(input_type) || input_type == VELTDataTypeInt8 || input_type == VELTDataTypeInt16;
  if (!is_input_supported || !is_readable(make_weights_view(layer.w_desc)))
    return report_failure<false>(
        "VELT Fully Connected: Input/Weight data types supported in this version: "
        "Float32, Float16, BFloat16, Int8, Int16");
  const bool are_both_integers = !is_floating(weight_type) && !is_floating(input_type);
  if (are_both_integers && weight_type != input_type)
    return report_failure<false>("VELT Fully Connected: Data type of weights and input should match");
  return true;
}

// Whether the kernels for layers of any size support the layer. Logs an error if they don't.
bool check_general_kernel_support(const layer_parameters& layer) {
  if (!check_descriptors(layer) || !check_output_types(layer) || !check_input_types(layer)) return false;
  const size_t inputs = layer.i_desc.size[0], outputs = layer.o_desc.size[0];
  if (!are_sizes_addressable(inputs, outputs, element_bits(layer.w_desc.data_type)))
    return report_failure<false>("VELT Fully Connected: size computation wraparound -I %zu -O %zu\n", inputs, outputs);
  return true;
}

// Whether the special kernel for tiny layers can compute the layer. It is for small fp32 layers without bias and
// activation. These conditions must not change: they also determine how much memory a layer claims from the arenas of
// callers, and callers have measured this size.
bool can_use_tiny_kernel(const layer_parameters& layer, size_t rows) {
  const descriptor& x = layer.i_desc;
  const descriptor& w = layer.w_desc;
  const descriptor& y = layer.o_desc;
  const auto is_contiguous_fp32 = [](const descriptor& d) {
    return d.data_type == VELTDataTypeFloat32 && d.stride[0] == 1;
  };
  if (!is_contiguous_fp32(x) || !is_contiguous_fp32(w) || !is_contiguous_fp32(y)) return false;
  if (layer.bias.data || layer.activation.function != VELTActivationFunctionIdentity) return false;
  if (w.layout != VELTDataLayoutRowMajorMatrix && w.layout != VELTDataLayoutColumnMajorMatrix) return false;

  constexpr size_t max_macs = 3072;
  const size_t inputs = x.size[0], outputs = y.size[0];
  // Each size is checked first, so that their product can't overflow.
  if (inputs > max_macs || outputs > max_macs || rows > max_macs) return false;
  return std::max<size_t>(rows, 1) * inputs * outputs <= max_macs;
}

// Whether a layer that was created for the tiny kernel uses it for a batch of this size. The limit is higher than for
// other layers.
bool can_apply_tiny_filter(const layer_parameters& layer, size_t rows) {
  if (rows == 1) return true;
  constexpr size_t max_macs = 4096;
  return rows <= max_macs && rows * layer.i_desc.size[0] * layer.o_desc.size[0] <= max_macs;
}

std::span<const std::byte> find_sparse_weights(const descriptor& w) {
  return w.layout == VELTDataLayoutFullyConnectedSparse ? encoded_weights_span(w.data) : std::span<const std::byte>{};
}

// Logs a warning if elements aren't contiguous. This isn't an error, because the general kernels support strides.
void warn_about_strides(const layer_parameters& layer) {
  const bool is_strided = layer.i_desc.stride[0] > 1 || layer.w_desc.stride[0] > 1 || layer.o_desc.stride[0] > 1 ||
                          (layer.bias.data && layer.bias.stride[0] > 1);
  if (is_strided && get_global_config().verbose)
    report_failure(
        "VELT Fully Connected Choose: inputs, weights, outputs and bias must be contigeous in memory "
        "(stride[0] <= 1)");
}

// Whether a kernel supports the layer. Logs an error if there is none.
bool check_kernel_support(const layer_parameters& layer) {
  if (!is_layer_activation(layer.activation.function))
    return report_failure<false>("VELT Fully Connected Init: unsupported activation function");
  if (are_valid_encoded_weights(find_sparse_weights(layer.w_desc), layer.i_desc.size[0], layer.o_desc.size[0]))
    return true;
  warn_about_strides(layer);
  if (can_use_tiny_kernel(layer, layer.i_desc.size[1]) || check_general_kernel_support(layer)) return true;
  return report_failure<false>("VELT Fully Connected Init: failed to create context");
}

// --- Sparse weights ---------------------------------------------------------------------------------

// Sparse weights that were encoded from dense ones. The destructor frees them, unless they have been passed to a layer.
struct sparsified_weights {
  const filter_parameters& parameters;
  void* data = nullptr;

  ~sparsified_weights() { filter_free(&parameters, data); }

  // Encodes dense weights as sparse ones if this makes them smaller. `layer` and `data` then refer to the encoded
  // weights. Otherwise, the layer keeps its dense weights, so a trial logs no error.
  void try_sparsify(layer_parameters& layer) {
    if (!get_global_config().auto_sparsify || layer.w_desc.layout == VELTDataLayoutFullyConnectedSparse) return;
    const size_t rows = layer.i_desc.size[1], inputs = layer.i_desc.size[0], outputs = layer.o_desc.size[0];
    const text<128> message("VELT Fully Connected: attempting to convert %zu x %zu x %zu to Sparse", rows, inputs,
                            outputs);
    log_verbose_message(message.c_str());
    descriptor encoded_descriptor{};
    const int status = sparsify_weights(&layer.w_desc, &encoded_descriptor,
                                        {.batch_size = rows, .parameters = &parameters, .is_trial = true});
    if (status != 0) return;
    layer.w_desc = encoded_descriptor;
    data = encoded_descriptor.data;
  }
};

// --- Copies of weights and bias ---------------------------------------------------------------------

// Alignments of the copies, in bytes.
constexpr uint64_t weights_alignment = 128, palette_alignment = 64, bias_alignment = 64;

uint64_t palette_bytes(const descriptor& weights) {
  if (!is_indexed(weights.data_type) || !weights.table_data) return 0;
  const uint64_t color_count = uint64_t{1} << element_bits(weights.data_type);
  return color_count * element_bytes(weights.table_data_type);
}

// The sizes of the operands that a layer copies, in bytes. Operands that the layer doesn't have are empty.
struct copied_operand_sizes {
  uint64_t weights = 0, palette = 0, bias = 0;

  explicit copied_operand_sizes(const layer_parameters& layer)
      : weights(ndarray_data_size(layer.w_desc)), palette(palette_bytes(layer.w_desc)) {
    if (layer.bias.data) bias = strided_vector_size(layer.bias, layer.o_desc.size[0]);
  }
  bool are_addressable() const { return is_addressable_size(weights) && is_addressable_size(bias); }
  uint64_t aligned_total() const {
    return align_up(weights, weights_alignment) + align_up(palette, palette_alignment) +
           align_up(bias, bias_alignment);
  }
};

// Copies an operand to `buffer`, and makes `data` point to the copy. Returns the position of the next copy. Leaves
// `data` unchanged if the operand is empty.
std::byte* copy_operand(void*& data, uint64_t size, uint64_t alignment, std::byte* buffer) {
  if (size == 0) return buffer;
  data = std::memcpy(buffer, data, size);
  return buffer + align_up(size, alignment);
}

void copy_operands_to_buffer(layer_parameters& layer, const copied_operand_sizes& sizes, std::byte* buffer) {
  buffer = copy_operand(layer.w_desc.data, sizes.weights, weights_alignment, buffer);
  buffer = copy_operand(layer.w_desc.table_data, sizes.palette, palette_alignment, buffer);
  copy_operand(layer.bias.data, sizes.bias, bias_alignment, buffer);
}

bool uses_caller_memory(const filter_parameters& parameters) {
  return (parameters.flags & VELTFlagsUseClientPtr) && !std::getenv("SOLVANE_DB267B4233C11");
}

// --- Execution --------------------------------------------------------------------------------------

// Calls the kernel for tiny layers that suits the layout of the weights. `stride[1]` of the weights is the distance
// from one neuron to the next if they are row-major, and from one input to the next if they are column-major.
void apply_tiny_layer(const layer_parameters& layer, const filter_call& call) {
  const descriptor& w = layer.w_desc;
  const fully_connected_kernels& kernels = select_kernels_for_cpu(fully_connected_table);
  // If the weights of adjacent inputs are adjacent in a column-major matrix, there is only one neuron.
  const bool are_neurons_contiguous = w.layout == VELTDataLayoutRowMajorMatrix || w.stride[1] == 1;
  const auto compute_layer = are_neurons_contiguous ? kernels.tiny_dot_products : kernels.tiny_neuron_lanes;
  compute_layer({.neurons = layer.o_desc.size[0],
                 .input_count = layer.i_desc.size[0],
                 .input_rows = call.batch_size,
                 .w = static_cast<const float*>(w.data),
                 .w_stride = w.stride[1],
                 .x = static_cast<const float*>(call.in),
                 .x_stride = call.in_stride,
                 .y = static_cast<float*>(call.out),
                 .y_stride = call.out_stride});
}

constexpr uint64_t page_size = 4096;             // in bytes

// Claims scratch memory from the caller's arena, although the layer no longer uses it. Callers have measured the sizes
// of these claims, so the sizes must not change.
class scoped_scratch_claim {
 public:
  scoped_scratch_claim(const stored_filter_parameters& parameters, const layer_parameters& layer, size_t rows,
                       bool use_tiny_kernel) {
    const bool has_scratch_arena = (parameters.flags & VELTFlagsPreallocatedMemory) && parameters.memory_count > 1;
    if (!has_scratch_arena) return;
    arena_ = &parameters.memory[1];
    size_ = claim_size(layer, rows, use_tiny_kernel);
    memory_ = prealloc_claim_scratch(size_, *arena_);
  }
  ~scoped_scratch_claim() {
    if (memory_) prealloc_release_scratch(*arena_, memory_, size_);
  }
  scoped_scratch_claim(const scoped_scratch_claim&) = delete;
  bool only_measures_memory() const { return arena_ && arena_->measure_only; }
  bool has_failed() const { return size_ != 0 && !memory_ && !only_measures_memory(); }

 private:
  // Column-major weights once needed a transposed copy and 7 more bytes, except in tiny layers.
  static uint64_t claim_size(const layer_parameters& layer, size_t rows, bool use_tiny_kernel) {
    const descriptor& w = layer.w_desc;
    if (w.layout == VELTDataLayoutFullyConnectedSparse) return sparse_layer_scratch_size(layer, rows);
    if (w.layout != VELTDataLayoutColumnMajorMatrix || use_tiny_kernel) return 0;
    const uint64_t weight_bits = w.size[0] * w.size[1] * element_bits(w.data_type);
    const uint64_t weight_bytes = (weight_bits + 7) / 8;
    return align_up(weight_bytes + 7, page_size);
  }

  prealloc_arena* arena_ = nullptr;
  uint64_t size_ = 0;
  void* memory_ = nullptr;
};

// Applies a layer with the kernel that suits it: for tiny layers, for sparse weights, or for all others. The strides in
// `call` must be set, except for a single row. Callers may provide an arena for scratch memory. The layer claims memory
// from it, although nothing uses this memory anymore, and does nothing else if the arena only measures sizes.
int apply_layer(const layer_parameters& layer, const stored_filter_parameters& parameters, bool use_tiny_kernel,
                const filter_call& call) {
  const size_t rows = call.batch_size;
  const std::span encoded_weights = find_sparse_weights(layer.w_desc);
  const bool has_sparse_weights = !encoded_weights.empty();
  // With sparse weights, even an empty batch claims its scratch memory, whose size callers have measured.
  if (rows == 0 && !has_sparse_weights) return 0;
  const scoped_scratch_claim scratch(parameters, layer, rows, use_tiny_kernel);
  if (scratch.only_measures_memory()) return 0;
  if (scratch.has_failed()) return -1;
  if (use_tiny_kernel) {
    apply_tiny_layer(layer, call);
    return 0;
  }
  const view x = make_batch_view(layer.i_desc, call.in, rows, call.in_stride);
  const view y = make_batch_view(layer.o_desc, call.out, rows, call.out_stride);
  const view bias = make_row_view(layer.bias);
  if (!has_sparse_weights)
    return fully_connected(x, make_weights_view(layer.w_desc), bias, y, layer.activation, parameters.thread_count);
  const int status = sparse_fully_connected(x, encoded_weights, bias, y, layer.activation,
                                            accumulates_in_16_bits(parameters), parameters.thread_count);
  if (status != 0) report_failure("VELT Fully Connected Apply: failed to apply filter");
  return status;
}

// --- Creation ---------------------------------------------------------------------------------------

// The number of bytes that a filter needs at an address of any alignment.
constexpr uint64_t unaligned_filter_size = sizeof(fully_connected_filter) + alignof(fully_connected_filter);

// The memory of a layer: for its copies of weights and bias, and for the filter, at an address of any alignment. Both
// are null if an allocation failed.
struct layer_memory {
  std::byte* operands = nullptr;
  std::byte* filter = nullptr;
};

// Allocates memory for a layer whose copies of weights and bias need `operand_bytes`. Callers have measured their
// arenas, so the number and size of these allocations must not change. A tiny layer makes one. All other layers in an
// arena make two, and the first one has full pages. In `unaligned_filter_size` bytes, there is space for the filter at
// an address of any alignment.
layer_memory allocate_layer_memory(const stored_filter_parameters& parameters, uint64_t operand_bytes, bool is_tiny) {
  const bool is_preallocated = parameters.flags & VELTFlagsPreallocatedMemory;
  const uint64_t total_bytes = operand_bytes + unaligned_filter_size;
  if (is_preallocated && !is_tiny) {
    void* const operands = prealloc_claim_persistent(align_up(total_bytes, page_size), *parameters.memory);
    void* const filter = prealloc_claim_persistent(unaligned_filter_size, *parameters.memory);
    if (!operands || !filter) return {};
    return {.operands = static_cast<std::byte*>(operands), .filter = static_cast<std::byte*>(filter)};
  }
  void* const memory = is_preallocated ? prealloc_claim_persistent(total_bytes, *parameters.memory)
                                       : filter_alloc(&parameters, total_bytes);
  if (!memory) return {};
  auto* const operands = static_cast<std::byte*>(memory);
  return {.operands = operands, .filter = operands + operand_bytes};
}

// Constructs a copy of `filter` at the first aligned address in `memory`, which has `unaligned_filter_size` bytes.
fully_connected_filter* construct_filter(const fully_connected_filter& filter, void* memory) {
  size_t memory_size = unaligned_filter_size;
  void* const address = std::align(alignof(fully_connected_filter), sizeof filter, memory, memory_size);
  return new (address) fully_connected_filter(filter);
}

// Returns the operand of a layer that the legacy interface describes.
descriptor make_legacy_operand(const layer_data& operand, size_t size) {
  descriptor d = vector_to_ndarray({.size = size,
                                    .data_type = operand.data_type,
                                    .data_scale = operand.data_scale,
                                    .data_bias = operand.data_bias});
  d.data = const_cast<void*>(operand.data);
  d.table_data = const_cast<float*>(operand.data_table);
  d.table_data_type = VELTDataTypeFloat32;
  return d;
}

}  // namespace

// Converts the descriptor of an image to that of a vector if at least two of its three sizes are 1. For example, an
// image with the sizes (1, 1, 64) becomes a vector of 64 elements. Leaves all other descriptors unchanged. A stride of
// 0 stands for a contiguous image.
void flatten_chw_descriptor(descriptor& d) {
  if (d.layout != VELTDataLayoutImageCHW) return;
  constexpr size_t image_rank = 3;
  // Images with a size of 0 must stay images, which are rejected later. As vectors, they would get their size from the
  // layer.
  if (std::count(d.size, d.size + image_rank, size_t{0}) > 0) return;
  size_t vector_dimension = 0;                   // the last dimension that isn't 1
  for (size_t k = 1; k < image_rank; ++k)
    if (d.size[k] != 1) vector_dimension = k;
  // All other sizes must be 1, and the strides must be those of a packed image.
  for (size_t k = 0; k < image_rank; ++k) {
    if (k != vector_dimension && d.size[k] != 1) return;
    const size_t contiguous_stride = k <= vector_dimension ? 1 : d.size[vector_dimension];
    const bool is_contiguous = d.stride[k] == 0 || d.stride[k] == contiguous_stride;
    if (!is_contiguous) return;
  }
  d.layout = VELTDataLayoutVector;
  d.size[0] = d.size[vector_dimension];
  d.size[1] = d.size[2] = 0;
  d.stride[0] = d.stride[1] = d.stride[2] = 0;
}

// Converts the descriptor of a bias with several dimensions, such as (1, O), to that of a vector. Leaves it unchanged
// if its values have no constant stride. For example, the sizes (1, 10) become a vector of 10 elements.
void flatten_bias(descriptor& bias) {
  const size_t rank = descriptor_size_count(bias.layout);
  if (rank < 2 || bias.size[0] == 0) return;
  descriptor d = bias;
  if (d.layout == 0) d.layout = VELTDataLayout8DLastMajor;               // dimension 0 is the innermost one
  std::replace(d.size, d.size + rank, size_t{0}, size_t{1});             // 0 stands for a size that was left out
  view bias_view;
  if (ndarray_to_last_major(d, bias_view) != 0) return;
  loop_nest<1> nest;
  for (size_t k = 0; k < rank; ++k) nest.add_dimension(bias_view.size[k], {bias_view.stride[k]});
  remove_unit_dimensions(nest);
  merge_dimensions(nest);
  const bool has_constant_stride = nest.rank <= 1;
  if (!has_constant_stride) return;
  const ptrdiff_t stride = nest.stride[0][0];
  // Strides that don't suit the order of the dimensions are invalid: elements would be far outside of the data. This
  // can't happen with a stride of 0 or 1, so such a bias isn't checked.
  if (stride > 1 && validate_ndarray_descriptor(d) != 0) return;
  bias.layout = VELTDataLayoutVector;
  bias.size[0] = nest.run_count();                       // each run has one value
  bias.stride[0] = static_cast<size_t>(stride);
}

// Returns a view of the input or output of a layer, with the dimensions (elements of a row, rows). `stride` is the
// distance between rows in elements. An integer stands for data_scale * integer + data_bias. If elements are palette
// indices, `table_data` is the palette.
view make_batch_view(const descriptor& d, const void* data, size_t rows, size_t stride) {
  view v;
  v.rank = 2;
  v.size[0] = d.size[0];
  v.size[1] = rows;
  v.stride[0] = static_cast<ptrdiff_t>(std::max<size_t>(d.stride[0], 1));
  v.stride[1] = static_cast<ptrdiff_t>(stride);
  v.data = const_cast<void*>(data);
  v.data_type = d.data_type;
  v.table_data = d.table_data;
  v.table_data_type = d.table_data_type;
  v.data_scale = d.data_scale == 0 ? 1 : d.data_scale;
  v.data_bias = d.data_bias;
  return v;
}

view make_row_view(const descriptor& d) {
  constexpr size_t row_count = 1, row_stride = 0;
  return make_batch_view(d, d.data, row_count, row_stride);
}

view make_weights_view(const descriptor& w) {
  view v = make_batch_view(w, w.data, w.size[1], w.stride[1]);
  if (w.layout == VELTDataLayoutColumnMajorMatrix) {         // exchanged in place, since copying a view takes 10 ns
    std::swap(v.size[0], v.size[1]);
    std::swap(v.stride[0], v.stride[1]);
  }
  return v;
}

// Checks the layer, allocates memory for the filter and its copies of weights and bias, and constructs the filter
// there. Returns null after logging an error if this fails.
//
// The caller may provide preallocated memory. Then, the descriptors determine the batch size, and `batch_count` is
// ignored. If this memory is in the mode `measure_only`, the function only adds up the sizes of the allocations, and
// returns null, too.
fully_connected_filter* fully_connected_filter_create(const layer_parameters& layer_description,
                                                      const filter_parameters* parameters, size_t batch_count) {
  fully_connected_filter filter{
      {.type = filter_type::fully_connected}, copy_filter_parameters(parameters), layer_description};
  const bool is_preallocated = filter.parameters.flags & VELTFlagsPreallocatedMemory;
  if (is_preallocated && filter.parameters.memory_count == 0) return report_failure<nullptr>(failed_allocation);

  constexpr const char* invalid_layer = "VELT Fully Connected Create: failed to create layer context";
  layer_parameters& layer = filter.layer;
  if (!normalize_descriptors(layer, is_preallocated ? batch_size_of_descriptors : batch_count))
    return report_failure<nullptr>(invalid_layer);
  sparsified_weights sparsified{.parameters = filter.parameters};
  sparsified.try_sparsify(layer);                    // the filter owns these weights, or they are freed after copying
  if (!check_kernel_support(layer)) return report_failure<nullptr>(invalid_layer);
  const bool is_tiny = can_use_tiny_kernel(layer, layer.i_desc.size[1]);
  if (is_tiny) filter.type = filter_type::tiny_fully_connected;

  // By default, the filter gets copies of the weights and the bias, for which `copied_sizes` has the sizes in bytes.
  const bool copies_operands = !uses_caller_memory(filter.parameters);
  const copied_operand_sizes copied_sizes(layer);
  if (copies_operands && !copied_sizes.are_addressable()) return report_failure<nullptr>(invalid_layer);
  // If the descriptor of sparse weights states a wrong size, the weights can't be copied, only read in place.
  const bool is_size_unknown = layer.w_desc.layout == VELTDataLayoutFullyConnectedSparse && copied_sizes.weights == 0;
  if (copies_operands && is_size_unknown) return report_failure<nullptr>(invalid_layer);
  const uint64_t operand_bytes = copies_operands ? copied_sizes.aligned_total() : 0;
  const layer_memory memory = allocate_layer_memory(filter.parameters, operand_bytes, is_tiny);
  if (is_preallocated && filter.parameters.memory->measure_only) return nullptr;
  if (!memory.filter) return report_failure<nullptr>(failed_allocation);
  filter.memory = memory.operands;
  if (copies_operands) copy_operands_to_buffer(layer, copied_sizes, memory.operands);
  else filter.owned_weights = std::exchange(sparsified.data, nullptr);
  return construct_filter(filter, memory.filter);
}

void fully_connected_filter_destroy(fully_connected_filter* filter) {
  static_assert(std::is_trivially_destructible_v<fully_connected_filter>, "only the memory is freed");
  if (!filter) return;
  const filter_parameters parameters = filter->parameters;       // a copy: freeing the filter frees its parameters
  filter_free(&parameters, filter->owned_weights);
  if (parameters.flags & VELTFlagsPreallocatedMemory) return;
  filter_free(&parameters, filter->memory);
}

// Applies the layer to `rows` rows of input. The strides are the distances between rows in elements, and 0 stands for
// contiguous rows. Returns 0, or -1 after logging an error.
int fully_connected_filter_apply_batch(const fully_connected_filter& filter, size_t rows, const void* x,
                                       size_t x_stride, void* y, size_t y_stride) {
  const layer_parameters& layer = filter.layer;
  descriptor in_descriptor = layer.i_desc, out_descriptor = layer.o_desc;
  in_descriptor.stride[1] = x_stride;
  out_descriptor.stride[1] = y_stride;
  // `set_default_strides` replaces a missing stride by that of contiguous rows, and returns false if rows overlap. Rows
  // of the input may overlap, so it is only called for them if their stride is missing. Rows of the output may not.
  if (x_stride == 0) set_default_strides(in_descriptor, rows);
  if (!set_default_strides(out_descriptor, rows)) return -1;
  // A tiny filter was checked when it was created, so only the number of rows can rule out its kernel.
  const bool use_tiny_kernel = filter.type == filter_type::tiny_fully_connected ? can_apply_tiny_filter(layer, rows)
                                                                                : can_use_tiny_kernel(layer, rows);
  const filter_call call = {.batch_size = rows,
                            .in = x,
                            .in_stride = in_descriptor.stride[1],
                            .out = y,
                            .out_stride = out_descriptor.stride[1]};
  return apply_layer(layer, filter.parameters, use_tiny_kernel, call);
}

// Applies a layer to the data of its descriptors, without creating a filter. Returns 0, or -1 after logging an error.
// Works on a copy of the description, in which missing strides are set to those of contiguous rows. Layers with few
// multiply-accumulates have a kernel of their own (`can_use_tiny_kernel`).
int fully_connected_direct_apply(const layer_parameters& layer_description, const filter_parameters* parameters) {
  if (!layer_description.i_desc.data) return report_failure("VELT Fully Connected Direct Apply: input pointer is NULL");
  if (!layer_description.o_desc.data)
    return report_failure("VELT Fully Connected Direct Apply: output pointer is NULL");
  constexpr const char* invalid_layer = "VELT Fully Connected Direct Apply: failed to create layer context";
  layer_parameters layer = layer_description;
  if (!normalize_descriptors(layer, batch_size_of_descriptors) || !check_kernel_support(layer))
    return report_failure(invalid_layer);
  const descriptor& x = layer.i_desc;
  descriptor& y = layer.o_desc;
  // The descriptor of an image can't state a batch size, so it always stands for one row.
  const size_t rows = layer_description.i_desc.layout == VELTDataLayoutImageCHW ? 1 : x.size[1];
  const size_t output_rows = layer_description.o_desc.layout == VELTDataLayoutImageCHW ? 1 : y.size[1];
  if (!check_batch_sizes(rows, output_rows) || !set_default_strides(y, rows)) return report_failure(invalid_layer);

  const stored_filter_parameters stored_parameters = copy_filter_parameters(parameters);
  const filter_call call = {
      .batch_size = rows, .in = x.data, .in_stride = x.stride[1], .out = y.data, .out_stride = y.stride[1]};
  if (get_global_config().verbose) {
    const fully_connected_filter filter{{.type = filter_type::fully_connected}, stored_parameters, layer};
    const auto description = describe_call(call, {}, {.has_no_layer_object = true});
    fully_connected_family.log_call(filter, call, description.c_str());
  }
  return apply_layer(layer, stored_parameters, can_use_tiny_kernel(layer, rows), call);
}

// Creates a layer from the structs of the legacy interface. Its weights are a row-major matrix with the sizes (inputs,
// outputs), and the activation stays the same.
fully_connected_filter* fully_connected_layer_from_legacy(const vector_descriptor& input,
                                                          const vector_descriptor& output,
                                                          const fully_connected_legacy_parameters& legacy,
                                                          const filter_parameters* parameters) {
  layer_parameters layer = {.i_desc = vector_to_ndarray(input),
                            .w_desc = make_legacy_operand(legacy.weights, legacy.in_size),
                            .o_desc = vector_to_ndarray(output),
                            .bias = make_legacy_operand(legacy.bias, legacy.out_size),
                            .activation = legacy.activation};
  layer.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  layer.w_desc.size[1] = legacy.out_size;
  return fully_connected_filter_create(layer, parameters, batch_size_of_descriptors);
}

}  // namespace velt
