// Blocks that hold the weights of a convolution without its zeros, in one of eight encodings.
#pragma once

#include "foundation/window.h"
#include "kernels/convolution/convolution.h"
#include "kernels/sparse_weights/block.h"

#include <velt/types.h>

#include <optional>
#include <span>
#include <vector>

namespace velt {

// What encodings see of a layer besides the weights themselves.
struct sparse_layer {
  VELTDataType weights = 0, input = 0, output = 0;
  VELTDataType bias = 0;                             // 0: there is none
  size_t inputs = 0, outputs = 0;
  window_axis rows, columns;
  size_t padded_height = 0, padded_width = 0;        // of the input
  uint64_t dense_bytes = 0;                          // of the weights: what a block must stay below
};

struct kernel_lists {
  std::vector<placed_weight> all;
  std::vector<size_t> ends;                          // of each output channel's weights

  listed_weights view() const { return {all.data(), ends.data()}; }
};

// What callers say besides the weights. Everything may be null.
struct sparsify_request {
  VELTNDArrayDescriptor* out = nullptr;              // gets data and stride[0]; has the block's memory, or none
  const void* options = nullptr;                     // bit 0 of the first byte: images may have other sizes
  const void* workspace = nullptr;                   // only its size counts: encoders bring their own memory
  uint64_t workspace_size = 0;
  const filter_parameters* parameters = nullptr;
  bool is_trial = false;                             // weights that are not sparse may stay dense: no message
};

inline constexpr size_t convolution_header_size = 256;

struct convolution_encoding {
  uint32_t kind;                                     // the first word of a block
  bool has_halves = false;                           // images, bias, activation and output are fp16, otherwise fp32
  bool has_narrow_sums = false;
  bool needs_vxa = false;                            // no processor that runs this library has one
  bool (*accepts)(const sparse_layer&);
  // False where the block would not be smaller than dense weights, or can't hold these, and after a message.
  bool (*encode)(const convolution_encoding&, const sparse_layer&, const kernel_lists&, const sparsify_request&);
  // False for a block that isn't sound, or was made for another layer. May throw std::bad_alloc.
  bool (*decode)(const convolution_encoding&, const sparse_layer&, const block_reader&, kernel_lists&);

  // Of the values in a block.
  VELTDataType value_type(const sparse_layer& layer) const {
    return has_halves || layer.weights == VELTDataTypeFloat16 ? VELTDataTypeFloat16 : VELTDataTypeFloat32;
  }
};

// Null for a word that is no kind.
const convolution_encoding* find_convolution_encoding(uint32_t kind);

// The block whose first words lie at `data`, as they tell its size; empty for null and for no known kind.
std::span<const std::byte> sparse_convolution_at(const void* data);

struct decoded_kernels {
  const convolution_encoding* encoding = nullptr;    // null: the block can't be used
  kernel_lists weights;
};
// May throw std::bad_alloc.
decoded_kernels decode_convolution(std::span<const std::byte> block, const sparse_layer& layer);

// Tries the encodings in their order: those with narrow sums only if the caller allows them, and those whose blocks fit
// one size of image only if there is none other.
bool encode_convolution(const sparse_layer& layer, const kernel_lists& weights, bool narrow_sums,
                        bool has_unknown_sizes, const sparsify_request& request);

// --- The two families of encodings ------------------------------------------------------------------

// A list of entries for each output channel: the steps between their inputs, or input channel, row and column.
bool encode_steps(const convolution_encoding&, const sparse_layer&, const kernel_lists&, const sparsify_request&);
bool encode_places(const convolution_encoding&, const sparse_layer&, const kernel_lists&, const sparsify_request&);
bool decode_steps(const convolution_encoding&, const sparse_layer&, const block_reader&, kernel_lists&);
bool decode_places(const convolution_encoding&, const sparse_layer&, const block_reader&, kernel_lists&);

// Rows of weights that groups of output channels share, with masks that tell each channel its place (shared_rows.cpp).
bool encode_rows(const convolution_encoding&, const sparse_layer&, const kernel_lists&, const sparsify_request&);
bool decode_rows(const convolution_encoding&, const sparse_layer&, const block_reader&, kernel_lists&);

// Writes the block for an encoder, if it is small enough, and describes it in the request.
bool write_block(block_sections& block, const convolution_encoding&, const sparse_layer&, size_t count,
                 size_t alignment, const sparsify_request&);
// Whether a caller's workspace is as large as it was agreed; also without one.
bool has_workspace(const sparsify_request&, std::optional<uint64_t> needed, size_t alignment = 1);

}  // namespace velt
