// Encodes the nonzero weights of a convolution in a buffer, and decodes such buffers. There are eight encodings.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/window.h"
#include "kernels/convolution/convolution.h"
#include "kernels/sparse_weights/buffer.h"

#include <velt/types.h>

#include <optional>
#include <span>

namespace velt {

// The properties of a convolution that are needed to encode or decode its weights.
struct sparse_convolution_traits {
  VELTDataType weight_type = 0, input_type = 0, output_type = 0;
  VELTDataType bias_type = 0;                        // 0 if there is no bias
  size_t input_channels = 0, output_channels = 0;
  window_axis rows, columns;
  size_t padded_height = 0, padded_width = 0;        // size of the input with padding, in elements
  uint64_t dense_bytes = 0;                          // size of the dense weights; the encoded weights must be smaller
};

struct weight_lists {
  call_vector<sparse_weight> entries;
  call_vector<size_t> output_ends;                   // output_ends[i]: index after the last weight of output channel i

  std::span<const sparse_weight> weights_of(size_t output_channel) const {
    const size_t begin = output_channel == 0 ? 0 : output_ends[output_channel - 1];
    return {entries.data() + begin, entries.data() + output_ends[output_channel]};
  }
  sparse_weight_list view() const { return {.weights = entries.data(), .channel_ends = output_ends.data()}; }
};

// Arguments of the encoders besides the weights. Pointers may be null.
struct convolution_encode_request {
  VELTNDArrayDescriptor* out = nullptr;              // receives the buffer in `data` and its size in stride[0]. If
                                                     // `data` is null, the buffer is allocated
  const void* options = nullptr;                     // bit 0 of the first byte is set if the image size may change
  const void* workspace = nullptr;                   // encoders only check its size, and allocate their own memory
  uint64_t workspace_size = 0;
  const filter_parameters* parameters = nullptr;
  bool is_trial = false;                             // if the weights aren't sparse enough, logs no error, because the
                                                     // caller can use the dense weights
};

inline constexpr size_t convolution_header_size = 256;

struct convolution_encoding {
  uint32_t id;                                       // identifies the encoding; first word of the buffer
  bool is_fp16 = false;                              // whether input, bias, activation and output are fp16 instead of
                                                     // fp32
  bool has_fp16_sums = false;
  bool needs_vxa = false;                            // whether the encoding needs a matrix accelerator, which no
                                                     // processor that runs this library has
  bool (*supports)(const sparse_convolution_traits&);
  // Encodes weights. Returns false if the encoding doesn't support them or wouldn't make them smaller. Also returns
  // false after an error, which is logged.
  bool (*encode)(const convolution_encoding&, const sparse_convolution_traits&, const weight_lists&,
                 const convolution_encode_request&);
  // Decodes weights. Returns false if the buffer is invalid, or was encoded for another layer. May throw
  // std::bad_alloc.
  bool (*decode)(const convolution_encoding&, const sparse_convolution_traits&, const buffer_reader&, weight_lists&);

  // Returns the type of the weights in the buffer.
  VELTDataType value_type(const sparse_convolution_traits& layer) const {
    return is_fp16 || layer.weight_type == VELTDataTypeFloat16 ? VELTDataTypeFloat16 : VELTDataTypeFloat32;
  }
};

// Returns the encoding with this id, or null if the id is unknown.
const convolution_encoding* find_convolution_encoding(uint32_t id);

// Returns the buffer that begins at `data`. Its size is read from the header. Returns an empty span if `data` is null,
// or if the first word isn't the id of an encoding.
std::span<const std::byte> encoded_convolution_span(const void* data);

struct decoded_convolution {
  const convolution_encoding* encoding = nullptr;    // null if the buffer was invalid
  weight_lists weights = {};
};
// Decodes all weights of a buffer. May throw std::bad_alloc.
decoded_convolution decode_convolution(std::span<const std::byte> buffer, const sparse_convolution_traits& layer);

// Encodes the weights with the first encoding that supports them. Encodings with fp16 sums are only tried if
// `fp16_sums` is true. Encodings that are valid for only one image size are skipped if `has_dynamic_size` is true. The
// weights of each output channel must be sorted by input channel, row and column.
bool encode_convolution(const sparse_convolution_traits& layer, const weight_lists& weights, bool fp16_sums,
                        bool has_dynamic_size, const convolution_encode_request& request);

// --- The two families of encodings ------------------------------------------------------------------

// Encodings with a list of weights for each output channel. `encode_deltas` stores the distances between the input
// elements of successive weights, and `encode_coordinates` the input channel, row and column of each weight.
bool encode_deltas(const convolution_encoding&, const sparse_convolution_traits&, const weight_lists&,
                   const convolution_encode_request&);
bool encode_coordinates(const convolution_encoding&, const sparse_convolution_traits&, const weight_lists&,
                        const convolution_encode_request&);
bool decode_deltas(const convolution_encoding&, const sparse_convolution_traits&, const buffer_reader&, weight_lists&);
bool decode_coordinates(const convolution_encoding&, const sparse_convolution_traits&, const buffer_reader&,
                        weight_lists&);

// Encodings in which the output channels of a group share rows of weights. Masks select the weight of each channel from
// a row (see shared_rows.cpp).
bool encode_shared_rows(const convolution_encoding&, const sparse_convolution_traits&, const weight_lists&,
                        const convolution_encode_request&);
bool decode_shared_rows(const convolution_encoding&, const sparse_convolution_traits&, const buffer_reader&,
                        weight_lists&);

// Writes encoded weights to a buffer, and describes the buffer in request.out. Returns false if the buffer isn't
// smaller than the dense weights, or can't be allocated.
bool write_encoded_convolution(buffer_writer& buffer, const convolution_encoding&, const sparse_convolution_traits&,
                               size_t entry_count, size_t alignment, const convolution_encode_request&);
// Returns true if the request has no workspace, or a workspace that is large enough. Otherwise, logs an error and
// returns false.
bool check_workspace(const convolution_encode_request&, std::optional<uint64_t> required_size, size_t alignment = 1);

}  // namespace velt
