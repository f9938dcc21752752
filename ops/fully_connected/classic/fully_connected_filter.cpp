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
#include <new>
#include <utility>

namespace velt {
namespace {

using descriptor = VELTNDArrayDescriptor;
using layer_parameters = fully_connected_layer_parameters;

constexpr const char *failed_allocation = "VELT Fully Connected Create: allocation failed",
                     *wrong_bias_type = "VELT Fully Connected: Bias data types supported in this version: Float32";

// --- Checks -----------------------------------------------------------------------------------------

// Sets missing strides and scales to their defaults. Returns false after logging an error if rows overlap.
bool set_default_strides_and_check(descriptor& d, size_t rank) {
  if (d.stride[0] == 0) d.stride[0] = 1;
  if (d.data_scale == 0) d.data_scale = 1;
  if (rank < 2) return true;
  const auto min_row_stride = checked_mul(d.stride[0], d.size[0]);
  if (min_row_stride && d.stride[1] == 0) d.stride[1] = *min_row_stride;
  return (min_row_stride && d.stride[1] >= *min_row_stride) ||
         report_failure<false>("VELT Fully Connected Init VELTNDArrayDescriptor: stride[1] is too small");
}

bool normalize_vector_descriptor(descriptor& d, size_t batch_count, const char* name) {
  if (d.layout == VELTDataLayoutImageCHW) {
    flatten_chw_descriptor(d);
    if (d.layout == VELTDataLayoutImageCHW)
      return report_failure<false>("VELT Fully Connected Init: %s descriptor CHW layout isn't set properly", name);
  } else if (d.layout == 0 || d.layout == VELTDataLayout1DFirstMajor) {
    d.layout = VELTDataLayoutVector;
  }
  if (d.layout != VELTDataLayoutVector)
    return report_failure<false>("VELT Fully Connected Init: %s descriptor isn't set properly", name);
  if (batch_count != 0) d.size[1] = batch_count;
  return set_default_strides_and_check(d, d.size[1] < 2 ? 1 : 2) ||
         report_failure<false>("VELT Fully Connected Init: %s descriptor failed validation", name);
}

// Whether input and output have the same batch size. A size of 0 matches any other, because the call determines it.
bool check_batch_sizes(size_t input_row_count, size_t output_row_count) {
  return input_row_count == 0 || output_row_count == 0 || input_row_count == output_row_count ||
         report_failure<false>("VELT Fully Connected Init: input has %zu rows, but output has %zu", input_row_count,
                               output_row_count);
}

bool normalize_bias_descriptor(layer_parameters& layer) {
  descriptor& bias = layer.bias;
  if (bias.data && !can_read_elements(bias)) return report_failure<false>(wrong_bias_type);
  flatten_bias(bias);
  if (bias.data && bias.size[0] != 0 && bias.size[0] < layer.o_desc.size[0])
    return report_failure<false>("VELT Fully Connected Init: bias descriptor size[0] doesn't match output vector size");
  if (bias.stride[0] == 0) bias.stride[0] = 1;
  if (bias.data_scale == 0) bias.data_scale = 1;
  return true;
}

// Checks the weights of a fully connected layer, and sets missing fields to their defaults. Sparse weights are checked
// later. Weights with an opaque layout are rejected later, by `check_data_types`.
bool normalize_weights_descriptor(layer_parameters& layer) {
  descriptor& w = layer.w_desc;
  const size_t inputs = layer.i_desc.size[0], outputs = layer.o_desc.size[0];
  if (w.layout == 0) w.layout = VELTDataLayoutRowMajorMatrix;
  constexpr VELTDataLayout opaque_layout = 1889390821;
  if (w.layout == VELTDataLayoutFullyConnectedSparse || w.layout == opaque_layout)
    return normalize_bias_descriptor(layer);
  const bool is_row_major = w.layout == VELTDataLayoutRowMajorMatrix;
  if (!is_row_major && w.layout != VELTDataLayoutColumnMajorMatrix)
    return report_failure<false>("VELT Fully Connected Init: weights descriptor isn't set properly");
  for (size_t k = 0; k < 2; ++k)
    if (const bool is_input_size = is_row_major == (k == 0); w.size[k] != (is_input_size ? inputs : outputs))
      return report_failure<false>(
          "VELT Fully Connected Init: weights descriptor %s major size[%zu] doesn't match %s vector size",
          is_row_major ? "row" : "column", k, is_input_size ? "input" : "output");
  if (!set_default_strides_and_check(w, 2))
    return report_failure<false>("VELT Fully Connected Init: weights descriptor failed validation");
  if (!w.data) return report_failure<false>("VELT Fully Connected: Pointer to weight data must be non-NULL");
  if (is_indexed(w.data_type) && !w.table_data)
    return report_failure<false>("VELT Fully Connected Init: missing data table for indexed data type");
  return normalize_bias_descriptor(layer);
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

bool are_sizes_addressable(uint64_t inputs, uint64_t outputs, uint64_t bits) {
  const auto weight_count = checked_mul(outputs, inputs);
  const auto total_bits = checked_mul(weight_count, bits);
  return total_bits && checked_add(*total_bits, uint64_t{7}) && checked_mul(outputs, uint64_t{32}) &&
         checked_mul(inputs, bits) && checked_mul(outputs, bits);
}

bool check_data_types(const layer_parameters& layer) {
  const auto is_valid_vector = [](descriptor vector) {
    vector.size[1] = 0;
    return validate_ndarray_descriptor(vector) == 0;
  };
  const descriptor &x = layer.i_desc, &w = layer.w_desc, &y = layer.o_desc;
  if (!is_valid_vector(x)) return report_failure_with_errno<false>("VELT Fully Connected: input descriptor is illegal");
  if (!is_valid_vector(y))
    return report_failure_with_errno<false>("VELT Fully Connected: output descriptor is illegal");
  if (w.layout != VELTDataLayoutRowMajorMatrix && w.layout != VELTDataLayoutColumnMajorMatrix)
    return report_failure_with_errno<false>("VELT Fully Connected: weights must be a 2D array\n");
  if (validate_ndarray_descriptor(w) != 0)
    return report_failure_with_errno<false>("VELT Fully Connected: weights descriptor is illegal");
  if (!is_floating(y.data_type))
    return report_failure<false>(
        "VELT Fully Connected: Output data types supported in this version: Float32, Float16, BFloat16");
  if (layer.bias.data && layer.bias.data_type != VELTDataTypeFloat32)
    return report_failure<false>(wrong_bias_type);
  if (y.data_type == VELTDataTypeFloat16 &&
      (layer.bias.data || layer.activation.function != VELTActivationFunctionIdentity))
    return report_failure<false>(
        "VELT Fully Connected: Float16 output isn't supported with bias or activation function");
  const VELTDataType weight_type = choose_weight_compute_type(w, x.data_type);
  if ((!is_floating(x.data_type) && x.data_type != VELTDataTypeInt8 && x.data_type != VELTDataTypeInt16) ||
      !is_readable(make_weights_view(w)))
    return report_failure<false>(
        "VELT Fully Connected: Input/Weight data types supported in this version: "
        "Float32, Float16, BFloat16, Int8, Int16");
  if (weight_type != x.data_type && !is_floating(weight_type) && !is_floating(x.data_type))
    return report_failure<false>("VELT Fully Connected: Data type of weights and input should match");
  if (!are_sizes_addressable(x.size[0], y.size[0], element_bits(w.data_type)))
    return report_failure<false>("VELT Fully Connected: size computation wraparound -I %zu -O %zu\n", x.size[0],
                                 y.size[0]);
  return true;
}

// Whether the special kernel for tiny layers can compute the layer. It is for small fp32 layers without bias and
// activation.
bool can_use_tiny_kernel(const layer_parameters& layer, size_t rows) {
  const descriptor &x = layer.i_desc, &w = layer.w_desc, &y = layer.o_desc;
  const bool is_contiguous_fp32 =
      x.data_type == VELTDataTypeFloat32 && w.data_type == VELTDataTypeFloat32 && y.data_type == VELTDataTypeFloat32 &&
      !layer.bias.data && layer.activation.function == 0 && x.stride[0] == 1 && w.stride[0] == 1 && y.stride[0] == 1 &&
      (w.layout == VELTDataLayoutRowMajorMatrix || w.layout == VELTDataLayoutColumnMajorMatrix);
  constexpr size_t max_macs = 3072;
  const size_t inputs = x.size[0], outputs = y.size[0];
  return is_contiguous_fp32 && inputs <= max_macs && outputs <= max_macs && rows <= max_macs &&
         std::max<size_t>(rows, 1) * inputs * outputs <= max_macs;
}

std::span<const std::byte> find_sparse_weights(const descriptor& w) {
  return w.layout == VELTDataLayoutFullyConnectedSparse ? encoded_weights_span(w.data) : std::span<const std::byte>{};
}

// Checks the descriptors of a layer, and converts them to the form that the filter stores. If `batch_count` is 0, the
// batch size stays as the descriptors state it.
bool normalize_descriptors(layer_parameters& layer, size_t batch_count) {
  return normalize_vector_descriptor(layer.i_desc, batch_count, "input") &&
         normalize_vector_descriptor(layer.o_desc, batch_count, "output") && normalize_weights_descriptor(layer) &&
         check_batch_sizes(layer.i_desc.size[1], layer.o_desc.size[1]);
}

// Whether a kernel supports the layer. Logs an error if there is none.
bool check_kernel_support(const layer_parameters& layer) {
  if (!is_layer_activation(layer.activation.function))
    return report_failure<false>("VELT Fully Connected Init: unsupported activation function");
  if (are_valid_encoded_weights(find_sparse_weights(layer.w_desc), layer.i_desc.size[0], layer.o_desc.size[0]))
    return true;
  const bool is_strided = layer.i_desc.stride[0] > 1 || layer.w_desc.stride[0] > 1 || layer.o_desc.stride[0] > 1 ||
                          (layer.bias.data && layer.bias.stride[0] > 1);
  if (is_strided && get_global_config().verbose)               // only a warning: other kernels support strides
    report_failure<false>(
        "VELT Fully Connected Choose: inputs, weights, outputs and bias must be contigeous in memory "
        "(stride[0] <= 1)");
  return can_use_tiny_kernel(layer, layer.i_desc.size[1]) || check_data_types(layer) ||
         report_failure<false>("VELT Fully Connected Init: failed to create context");
}

// --- Sparse weights ---------------------------------------------------------------------------------

// Sparse weights that were encoded from dense ones. The destructor frees them, unless they have been passed to a layer.
struct sparsified_weights {
  const filter_parameters& parameters;
  void* data = nullptr;

  ~sparsified_weights() { filter_free(&parameters, data); }

  // Encodes dense weights as sparse ones if this makes them smaller.
  void try_sparsify(layer_parameters& layer) {
    if (!get_global_config().auto_sparsify || layer.w_desc.layout == VELTDataLayoutFullyConnectedSparse) return;
    const descriptor &x = layer.i_desc, &y = layer.o_desc;
    log_verbose_message(text<128>("VELT Fully Connected: attempting to convert %zu x %zu x %zu to Sparse", x.size[1],
                                  x.size[0], y.size[0]).c_str());
    descriptor encoded_descriptor{};
    if (sparsify_weights(&layer.w_desc, &encoded_descriptor,
                         {.batch_size = x.size[1], .parameters = &parameters, .is_trial = true}) != 0)
      return;
    layer.w_desc = encoded_descriptor;
    data = encoded_descriptor.data;
  }
};

// --- Copies of weights and bias ---------------------------------------------------------------------

uint64_t palette_bytes(const descriptor& d) {
  return is_indexed(d.data_type) && d.table_data
             ? (uint64_t{1} << element_bits(d.data_type)) * element_bytes(d.table_data_type)
             : 0;
}

struct copied_operand_sizes {
  uint64_t weight_bytes = 0, bias_bytes = 0;
  explicit copied_operand_sizes(const layer_parameters& layer) : weight_bytes(ndarray_data_size(layer.w_desc)) {
    // `ndarray_data_size` ignores the stride of a vector.
    const descriptor& bias = layer.bias;
    if (bias.data && layer.o_desc.size[0] > 0)
      bias_bytes = ((layer.o_desc.size[0] - 1) * bias.stride[0] + 1) * element_bytes(bias.data_type);
  }
  uint64_t total_bytes(const layer_parameters& layer) const {
    return align_up(weight_bytes, uint64_t{128}) + align_up(palette_bytes(layer.w_desc), uint64_t{64}) +
           align_up(bias_bytes, uint64_t{64});
  }
};

void copy_operands_to_buffer(layer_parameters& layer, const copied_operand_sizes& sizes, std::byte* buffer) {
  const auto copy_and_repoint = [&](auto*& data, uint64_t bytes, uint64_t alignment) {
    if (bytes == 0) return;
    data = std::memcpy(buffer, data, bytes);
    buffer += align_up(bytes, alignment);
  };
  copy_and_repoint(layer.w_desc.data, sizes.weight_bytes, 128);
  copy_and_repoint(layer.w_desc.table_data, palette_bytes(layer.w_desc), 64);
  copy_and_repoint(layer.bias.data, sizes.bias_bytes, 64);
}

bool uses_caller_memory(const filter_parameters& parameters) {
  return (parameters.flags & VELTFlagsUseClientPtr) && !std::getenv("SOLVANE_DB267B4233C11");
}

// --- Execution --------------------------------------------------------------------------------------

void apply_tiny_layer(const layer_parameters& layer, size_t rows, const void* x, size_t x_stride, void* y,
                      size_t y_stride) {
  const descriptor& w = layer.w_desc;
  const bool is_row_major = w.layout == VELTDataLayoutRowMajorMatrix || w.stride[1] == 1;
  const fully_connected_kernels& kernels = select_kernels_for_cpu(fully_connected_table);
  (is_row_major ? kernels.tiny_dot_products : kernels.tiny_neuron_lanes)({.neurons = layer.o_desc.size[0],
                                                                          .input_count = layer.i_desc.size[0],
                                                                          .input_rows = rows,
                                                                          .w = static_cast<const float*>(w.data),
                                                                          .w_stride = w.stride[1],
                                                                          .x = static_cast<const float*>(x),
                                                                          .x_stride = x_stride,
                                                                          .y = static_cast<float*>(y),
                                                                          .y_stride = y_stride});
}

// Claims scratch memory from the caller's arena, although the layer no longer uses it. Callers have measured the sizes
// of these claims, so the sizes must not change. Column-major weights once needed a transposed copy and 7 more bytes,
// except in tiny layers.
class scoped_scratch_claim {
 public:
  scoped_scratch_claim(const stored_filter_parameters& parameters, const layer_parameters& layer, size_t rows,
                       bool use_tiny_kernel) {
    if (!(parameters.flags & VELTFlagsPreallocatedMemory) || parameters.memory_count < 2) return;
    arena_ = parameters.memory + 1;
    const descriptor& w = layer.w_desc;
    if (w.layout == VELTDataLayoutFullyConnectedSparse) size_ = sparse_layer_scratch_size(layer, rows);
    if (w.layout == VELTDataLayoutColumnMajorMatrix && !use_tiny_kernel)
      size_ = align_up((w.size[0] * w.size[1] * element_bits(w.data_type) + 7) / 8 + 7, uint64_t{4096});
    memory_ = prealloc_claim_scratch(size_, *arena_);
  }
  ~scoped_scratch_claim() {
    if (memory_) prealloc_release_scratch(*arena_, memory_, size_);
  }
  scoped_scratch_claim(const scoped_scratch_claim&) = delete;
  bool only_measures_memory() const { return arena_ && arena_->measure_only; }
  bool has_failed() const { return size_ != 0 && !memory_ && !only_measures_memory(); }

 private:
  prealloc_arena* arena_ = nullptr;
  uint64_t size_ = 0;
  void* memory_ = nullptr;
};

int apply_layer(const layer_parameters& layer, const stored_filter_parameters& parameters, bool use_tiny_kernel,
                size_t rows, const void* x, size_t x_stride, void* y, size_t y_stride) {
  const std::span encoded_weights = find_sparse_weights(layer.w_desc);
  if (rows == 0 && encoded_weights.empty()) return 0;
  const scoped_scratch_claim scratch(parameters, layer, rows, use_tiny_kernel);
  if (scratch.only_measures_memory()) return 0;
  if (scratch.has_failed()) return -1;
  if (use_tiny_kernel) {
    apply_tiny_layer(layer, rows, x, x_stride, y, y_stride);
    return 0;
  }
  const view in = make_batch_view(layer.i_desc, x, rows, x_stride),
             out = make_batch_view(layer.o_desc, y, rows, y_stride),
             bias = make_batch_view(layer.bias, layer.bias.data, 1, 0);
  if (!encoded_weights.empty()) {
    const int status = sparse_fully_connected(in, encoded_weights, bias, out, layer.activation,
                                              accumulates_in_16_bits(parameters), parameters.thread_count);
    if (status != 0) report_failure("VELT Fully Connected Apply: failed to apply filter");
    return status;
  }
  return fully_connected(in, make_weights_view(layer.w_desc), bias, out, layer.activation, parameters.thread_count);
}

}  // namespace

void flatten_chw_descriptor(descriptor& d) {
  // Images with a size of 0 must stay images, which are rejected later. As vectors, they would get their size from the
  // layer.
  if (d.layout != VELTDataLayoutImageCHW || std::count(d.size, d.size + 3, size_t{0}) > 0) return;
  size_t vector_dimension = 0;
  for (size_t k = 1; k < 3; ++k)
    if (d.size[k] != 1) vector_dimension = k;
  for (size_t k = 0; k < 3; ++k) {
    const size_t contiguous_stride = k <= vector_dimension ? 1 : d.size[vector_dimension];
    if ((k != vector_dimension && d.size[k] != 1) || (d.stride[k] != 0 && d.stride[k] != contiguous_stride)) return;
  }
  d.layout = VELTDataLayoutVector;
  d.size[0] = d.size[vector_dimension];
  d.size[1] = d.size[2] = 0;
  d.stride[0] = d.stride[1] = d.stride[2] = 0;
}

void flatten_bias(descriptor& bias) {
  const size_t rank = descriptor_size_count(bias.layout);
  if (rank < 2 || bias.size[0] == 0) return;
  descriptor d = bias;
  if (d.layout == 0) d.layout = VELTDataLayout8DLastMajor;
  std::replace(d.size, d.size + rank, size_t{0}, size_t{1});             // 0 stands for a size that was left out
  view bias_view;
  if (ndarray_to_last_major(d, bias_view) != 0) return;
  loop_nest<1> nest;
  for (size_t k = 0; k < rank; ++k) nest.add_dimension(bias_view.size[k], {bias_view.stride[k]});
  remove_unit_dimensions(nest), merge_dimensions(nest);
  // With strides in the wrong order, elements would be far outside of the data.
  if (nest.rank > 1 || (nest.stride[0][0] > 1 && validate_ndarray_descriptor(d) != 0)) return;
  bias.layout = VELTDataLayoutVector;
  bias.size[0] = nest.run_count();
  bias.stride[0] = static_cast<size_t>(nest.stride[0][0]);
}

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

view make_weights_view(const descriptor& w) {
  const view v = make_batch_view(w, w.data, w.size[1], w.stride[1]);
  return w.layout == VELTDataLayoutColumnMajorMatrix ? transposed(v) : v;
}

fully_connected_filter* fully_connected_filter_create(const layer_parameters& layer_description,
                                                      const filter_parameters* parameters, size_t batch_count) {
  fully_connected_filter filter{
      {filter_type::fully_connected}, copy_filter_parameters(parameters), layer_description, nullptr};
  const bool is_preallocated = filter.parameters.flags & VELTFlagsPreallocatedMemory;
  if (is_preallocated && filter.parameters.memory_count == 0) return report_failure<nullptr>(failed_allocation);
  layer_parameters& layer = filter.layer;
  sparsified_weights sparsified{filter.parameters};
  const auto normalize_and_check_layer = [&] {
    if (!normalize_descriptors(layer, is_preallocated ? 0 : batch_count)) return false;
    sparsified.try_sparsify(layer);
    return check_kernel_support(layer);
  };
  if (!normalize_and_check_layer())
    return report_failure<nullptr>("VELT Fully Connected Create: failed to create layer context");
  const bool use_tiny_kernel = can_use_tiny_kernel(layer, layer.i_desc.size[1]);
  if (use_tiny_kernel) filter.type = filter_type::tiny_fully_connected;

  const copied_operand_sizes copied_sizes(layer);
  const bool copies_operands = !uses_caller_memory(filter.parameters);
  // If the descriptor of sparse weights states a wrong size, the weights can't be copied, only read in place.
  if (copies_operands && copied_sizes.weight_bytes == 0 && layer.w_desc.layout == VELTDataLayoutFullyConnectedSparse)
    return report_failure<nullptr>("VELT Fully Connected Create: failed to create layer context");
  const uint64_t operand_bytes = copies_operands ? copied_sizes.total_bytes(layer) : 0,
                 filter_size = sizeof filter + alignof(fully_connected_filter);
  const auto allocate_bytes = [&](uint64_t bytes) {
    return static_cast<std::byte*>(is_preallocated ? prealloc_claim_persistent(bytes, *filter.parameters.memory)
                                                   : filter_alloc(&filter.parameters, bytes));
  };
  // Callers have measured their arenas, so the number and size of these allocations must not change. A tiny layer makes
  // one. All other layers make two, and the first one has full pages.
  std::byte* operand_memory = nullptr;
  if (is_preallocated && !use_tiny_kernel) {
    operand_memory = allocate_bytes(align_up(operand_bytes + filter_size, uint64_t{4096}));
    filter.memory = allocate_bytes(filter_size);
  } else {
    filter.memory = operand_memory = allocate_bytes(operand_bytes + filter_size);
  }
  if (is_preallocated && filter.parameters.memory->measure_only) return nullptr;
  if (!operand_memory || !filter.memory) return report_failure<nullptr>(failed_allocation);
  if (copies_operands) copy_operands_to_buffer(layer, copied_sizes, operand_memory);
  else filter.owned_weights = std::exchange(sparsified.data, nullptr);
  const auto filter_address =
      reinterpret_cast<uintptr_t>(filter.memory == operand_memory ? operand_memory + operand_bytes : filter.memory);
  return new (reinterpret_cast<void*>(align_up(filter_address, uintptr_t{alignof(fully_connected_filter)})))
      fully_connected_filter(filter);
}

void fully_connected_filter_destroy(fully_connected_filter* filter) {
  if (!filter) return;
  const filter_parameters parameters = filter->parameters;       // a copy: freeing the filter frees its parameters
  filter_free(&parameters, filter->owned_weights);
  if (parameters.flags & VELTFlagsPreallocatedMemory) return;
  filter_free(&parameters, filter->memory);
}

int fully_connected_filter_apply_batch(const fully_connected_filter& filter, size_t rows, const void* x,
                                       size_t x_stride, void* y, size_t y_stride) {
  const layer_parameters& layer = filter.layer;
  descriptor in_descriptor = layer.i_desc, out_descriptor = layer.o_desc;
  in_descriptor.size[1] = out_descriptor.size[1] = rows;
  in_descriptor.stride[1] = x_stride;
  out_descriptor.stride[1] = y_stride;
  // Rows of the input may overlap, but rows of the output may not.
  const size_t rank = rows < 2 ? 1 : 2;
  if (x_stride == 0) set_default_strides_and_check(in_descriptor, rank);
  if (!set_default_strides_and_check(out_descriptor, rank)) return -1;
  const bool is_tiny_filter = filter.type == filter_type::tiny_fully_connected;
  const bool use_tiny_kernel =
      is_tiny_filter ? rows <= 4096 && (rows == 1 || rows * in_descriptor.size[0] * out_descriptor.size[0] <= 4096)
                     : can_use_tiny_kernel(layer, rows);
  return apply_layer(layer, filter.parameters, use_tiny_kernel, rows, x, in_descriptor.stride[1], y,
                     out_descriptor.stride[1]);
}

int fully_connected_direct_apply(const layer_parameters& layer_description, const filter_parameters* parameters) {
  if (!layer_description.i_desc.data) return report_failure("VELT Fully Connected Direct Apply: input pointer is NULL");
  if (!layer_description.o_desc.data)
    return report_failure("VELT Fully Connected Direct Apply: output pointer is NULL");
  layer_parameters layer = layer_description;
  if (!normalize_descriptors(layer, 0) || !check_kernel_support(layer))
    return report_failure("VELT Fully Connected Direct Apply: failed to create layer context");
  // The descriptor of an image can't state a batch size, so it always stands for one row.
  const auto declared_row_count = [](const descriptor& original_descriptor, const descriptor& normalized_descriptor) {
    return original_descriptor.layout == VELTDataLayoutImageCHW ? 1 : normalized_descriptor.size[1];
  };
  const size_t rows = declared_row_count(layer_description.i_desc, layer.i_desc);
  if (!check_batch_sizes(rows, declared_row_count(layer_description.o_desc, layer.o_desc)) ||
      !set_default_strides_and_check(layer.o_desc, rows < 2 ? 1 : 2))
    return report_failure("VELT Fully Connected Direct Apply: failed to create layer context");
  const stored_filter_parameters stored_parameters = copy_filter_parameters(parameters);
  if (get_global_config().verbose) {
    const fully_connected_filter filter{{filter_type::fully_connected}, stored_parameters, layer, nullptr};
    const filter_call call{rows, layer.i_desc.data, layer.i_desc.stride[1], layer.o_desc.data, layer.o_desc.stride[1]};
    fully_connected_family.log_call(filter, call, describe_call(call, {}, {.has_no_layer_object = true}).c_str());
  }
  return apply_layer(layer, stored_parameters, can_use_tiny_kernel(layer, rows), rows, layer.i_desc.data,
                     layer.i_desc.stride[1], layer.o_desc.data, layer.o_desc.stride[1]);
}

fully_connected_filter* fully_connected_layer_from_legacy(const vector_descriptor& input,
                                                          const vector_descriptor& output,
                                                          const fully_connected_legacy_parameters& legacy,
                                                          const filter_parameters* parameters) {
  const auto make_descriptor = [&](const layer_data& legacy_operand, size_t size) {
    descriptor d =
        vector_to_ndarray({size, legacy_operand.data_type, legacy_operand.data_scale, legacy_operand.data_bias});
    d.data = const_cast<void*>(legacy_operand.data);
    d.table_data = const_cast<float*>(legacy_operand.data_table);
    d.table_data_type = VELTDataTypeFloat32;
    return d;
  };
  layer_parameters layer{vector_to_ndarray(input), make_descriptor(legacy.weights, legacy.in_size),
                         vector_to_ndarray(output), make_descriptor(legacy.bias, legacy.out_size), legacy.activation};
  layer.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  layer.w_desc.size[1] = legacy.out_size;
  return fully_connected_filter_create(layer, parameters, 0);
}

}  // namespace velt
