// Fully connected layers with sparse weights. The nonzero weights are encoded in a buffer, in one of fifteen encodings
// (encodings/encodings.h), and the layer is computed from this buffer.
#pragma once

#include "foundation/view.h"

#include <velt/functions.h>
#include <velt/sparse.h>

#include <span>

namespace velt {

// --- Encoded weights --------------------------------------------------------------------------------

struct sparse_request {
  const sparsity_options* options = nullptr;
  size_t batch_size = 0;                             // typical number of input rows of the layer
  void* workspace = nullptr;                         // limits the size of the buffer; may be overwritten
  uint64_t workspace_size = 0;
  const filter_parameters* parameters = nullptr;
  bool is_trial = false;                             // don't log an error if weights are too small to encode: the
                                                     // caller can use them as they are
};

// Encodes dense weights with the first encoding that supports them, and describes the result in `out`. The buffer is
// written to out->data, which must be large enough, or allocated by the parameters if that is null. Returns 0, or -1 if
// no encoding supports the weights. Most failures log an error.
int sparsify_weights(const VELTNDArrayDescriptor* in, VELTNDArrayDescriptor* out, const sparse_request& request);

// Encode the nonzero values of a matrix: `sparsify_coo` with their coordinates (COO), `sparsify_csr` in compressed
// sparse row format (CSR).
int sparsify_coo(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* indices,
                 const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out, const sparse_request& request);
int sparsify_csr(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* columns,
                 const VELTNDArrayDescriptor* row_ends, const VELTNDArrayDescriptor* values,
                 VELTNDArrayDescriptor* out, const sparse_request& request);

// Returns the buffer that begins at `data`, with the size that its header states. Returns an empty span for null, and
// if the first word is no known encoding.
std::span<const std::byte> encoded_weights_span(const void* data);

// Whether the buffer holds valid weights for this number of inputs and outputs. Checks all data that locates weights.
bool are_valid_encoded_weights(std::span<const std::byte> buffer, size_t inputs, size_t outputs);

// --- The layer --------------------------------------------------------------------------------------

// Computes y = activation(w * x + bias), like `fully_connected` in kernels/fully_connected, but with encoded weights.
// - x and bias may have any type, y any type of at least 8 bits.
// - No memory outside of the arguments is accessed, even if the buffer is invalid.
// - If y.size[1] is 0, one row is computed, but none for encodings that were made for matrix hardware.
// - With `fp16_sums`, most encodings of fp16 weights convert inputs to fp16, and round sums to fp16 after each product.
//   Otherwise, sums are fp32 and rounded once.
//
// Returns 0, or -1 for types and activations that the dense layer doesn't support either, if memory is exhausted, and
// for an invalid buffer. In the last case, parts of y may have been written.
int sparse_fully_connected(const view& x, std::span<const std::byte> w, const view& bias, const view& y,
                           const VELTActivation& activation, bool fp16_sums, size_t threads = 0);

}  // namespace velt
