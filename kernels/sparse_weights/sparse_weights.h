// Fully connected layers with sparse weights. The nonzero weights are encoded in a buffer, and the layer is computed
// from this buffer. There are fifteen encodings (see encodings/encodings.h).
#pragma once

#include "foundation/view.h"

#include <velt/functions.h>
#include <velt/sparse.h>

#include <span>

namespace velt {

// --- Encoded weights --------------------------------------------------------------------------------

struct sparsify_settings {
  const sparsity_options* options = nullptr;
  size_t batch_size = 0;                             // typical number of input rows of the layer
  void* workspace = nullptr;                         // limits the size of the buffer; may be overwritten
  uint64_t workspace_size = 0;
  const filter_parameters* parameters = nullptr;
  bool is_trial = false;                             // if the weights are too small to encode, logs no error, because
                                                     // the caller can use the dense weights
};

// Encodes dense weights with the first encoding that supports them. Returns 0, or -1 if no encoding supports the
// weights. Most failures log an error. The buffer is written to out->data, which must be large enough. If out->data is
// null, the buffer is allocated with `parameters`.
int sparsify_weights(const VELTNDArrayDescriptor* in, VELTNDArrayDescriptor* out, const sparsify_settings& request);

// Encode the nonzero values of a matrix. `sparsify_coo` gets the coordinates of each value (COO format), and
// `sparsify_csr` a matrix in compressed sparse row (CSR) format.
int sparsify_coo(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* indices,
                 const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out, const sparsify_settings& request);
int sparsify_csr(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* columns,
                 const VELTNDArrayDescriptor* row_offsets, const VELTNDArrayDescriptor* values,
                 VELTNDArrayDescriptor* out, const sparsify_settings& request);

// Returns the buffer that begins at `data`. Its size is read from the header. Returns an empty span if `data` is null,
// or if the first word isn't the id of an encoding.
std::span<const std::byte> encoded_weights_span(const void* data);

// Whether the buffer contains valid weights for this number of inputs and outputs. Checks everything that determines
// the positions of the weights.
bool are_valid_encoded_weights(std::span<const std::byte> buffer, size_t input_count, size_t output_count);

// --- The layer --------------------------------------------------------------------------------------

// Computes y = activation(w * x + bias) with encoded weights w, like `fully_connected` in kernels/fully_connected.
// - x and bias may have any type, and y any type with at least 8 bits.
// - Only memory of the arguments is accessed, even if the buffer is invalid.
// - If y.size[1] is 0, one row is computed. Encodings that were made for matrix hardware compute none.
// - With `fp16_sums`, most encodings of fp16 weights convert inputs to fp16, and round sums to fp16 after each product.
//   Otherwise, sums are fp32 and rounded once.
//
// Returns 0, or -1 in these cases:
// - The dense layer doesn't support the type or the activation either.
// - Memory is exhausted.
// - The buffer is invalid. Parts of y may have been written.
int sparse_fully_connected(const view& x, std::span<const std::byte> w, const view& bias, const view& y,
                           const VELTActivation& activation, bool fp16_sums, size_t threads = 0);

}  // namespace velt
