// Sparse weights of convolutions: the nonzero weights are encoded in a buffer, in one of eight encodings.
#pragma once

#include "foundation/window.h"
#include "kernels/convolution/convolution.h"
#include "kernels/sparse_weights/buffer.h"

#include <velt/types.h>

#include <optional>
#include <span>
#include <vector>

namespace velt {

// Properties of a layer that its encoding depends on.
struct sparse_convolution_traits {
  VELTDataType weight_type = 0, input_type = 0, output_type = 0;
  VELTDataType bias_type = 0;                        // 0 without a bias
  size_t inputs = 0, outputs = 0;
  window_axis rows, columns;
  size_t padded_height = 0, padded_width = 0;        // of the input, in elements
  uint64_t dense_bytes = 0;                          // size of the dense weights; encoded weights must be smaller
};

struct weight_lists {
  std::vector<sparse_weight> weights;
  std::vector<size_t> output_ends;                   // for each output channel, the end of its weights

  sparse_weight_list view() const { return {weights.data(), output_ends.data()}; }
};

// Arguments of an encoder besides the weights. Pointers may be null.
struct sparsify_request {
  VELTNDArrayDescriptor* out = nullptr;              // `data` is the memory for the buffer, or null to allocate it;
                                                     // data and stride[0], the size, are set
  const void* options = nullptr;                     // bit 0 of the first byte: the size of images may change
  const void* workspace = nullptr;                   // only its size is used, as a limit: encoders allocate their
                                                     // memory
  uint64_t workspace_size = 0;
  const filter_parameters* parameters = nullptr;
  bool is_trial = false;                             // don't log an error if weights aren't sparse: the caller can use
                                                     // them as they are
};

inline constexpr size_t convolution_header_size = 256;

struct convolution_encoding {
  uint32_t id;                                       // the first word of a buffer
  bool is_fp16 = false;                              // input, bias, activation and output are fp16, otherwise fp32
  bool has_fp16_sums = false;
  bool needs_vxa = false;                            // a matrix accelerator, which no processor that runs this library
                                                     // has
  bool (*supports)(const sparse_convolution_traits&);
  // Returns false if the encoding can't represent the weights or doesn't make them smaller, and after logging an error.
  bool (*encode)(const convolution_encoding&, const sparse_convolution_traits&, const weight_lists&,
                 const sparsify_request&);
  // Returns false for an invalid buffer, and for one that was encoded for another layer. May throw std::bad_alloc.
  bool (*decode)(const convolution_encoding&, const sparse_convolution_traits&, const buffer_reader&, weight_lists&);

  // Returns the type of encoded weights.
  VELTDataType value_type(const sparse_convolution_traits& layer) const {
    return is_fp16 || layer.weight_type == VELTDataTypeFloat16 ? VELTDataTypeFloat16 : VELTDataTypeFloat32;
  }
};

// Returns null for an unknown id.
const convolution_encoding* find_convolution_encoding(uint32_t id);

// Returns the buffer that begins at `data`, with the size that its header states. Returns an empty span for null, and
// if the first word is no known encoding.
std::span<const std::byte> encoded_convolution_span(const void* data);

struct decoded_convolution {
  const convolution_encoding* encoding = nullptr;    // null if the buffer is invalid
  weight_lists weights;
};
// May throw std::bad_alloc.
decoded_convolution decode_convolution(std::span<const std::byte> buffer, const sparse_convolution_traits& layer);

// Encodes weights with the first encoding that supports them. Encodings with fp16 sums are only tried if `fp16_sums` is
// set, and those that depend on the size of the images only if the size is static.
bool encode_convolution(const sparse_convolution_traits& layer, const weight_lists& weights, bool fp16_sums,
                        bool has_dynamic_size, const sparsify_request& request);

// --- The two families of encodings ------------------------------------------------------------------

// Each output channel has a list of weights. `deltas` store the distance of each weight's input element from the
// previous one, `coordinates` the input channel, row and column.
bool encode_deltas(const convolution_encoding&, const sparse_convolution_traits&, const weight_lists&,
                   const sparsify_request&);
bool encode_coordinates(const convolution_encoding&, const sparse_convolution_traits&, const weight_lists&,
                        const sparsify_request&);
bool decode_deltas(const convolution_encoding&, const sparse_convolution_traits&, const buffer_reader&, weight_lists&);
bool decode_coordinates(const convolution_encoding&, const sparse_convolution_traits&, const buffer_reader&,
                        weight_lists&);

// Groups of output channels share rows of weights, and masks state the position of each channel's weight in them
// (shared_rows.cpp).
bool encode_shared_rows(const convolution_encoding&, const sparse_convolution_traits&, const weight_lists&,
                        const sparsify_request&);
bool decode_shared_rows(const convolution_encoding&, const sparse_convolution_traits&, const buffer_reader&,
                        weight_lists&);

// Writes the buffer if it is smaller than the dense weights, and describes it in the request.
bool write_encoded_convolution(buffer_writer& buffer, const convolution_encoding&, const sparse_convolution_traits&,
                               size_t entry_count, size_t alignment, const sparsify_request&);
// Whether the caller's workspace is large enough, or there is none. Logs an error if it is too small.
bool check_workspace(const sparsify_request&, std::optional<uint64_t> required_size, size_t alignment = 1);

}  // namespace velt
