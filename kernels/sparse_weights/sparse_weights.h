// Fully connected layers whose weights are mostly zero: these become a block that holds the others in one of fifteen
// encodings (encodings.h), and the layer is computed from the block.
#pragma once

#include "foundation/view.h"

#include <velt/functions.h>
#include <velt/sparse.h>

#include <span>

namespace velt {

// --- Blocks -----------------------------------------------------------------------------------------

struct sparse_request {
  const sparsity_options* options = nullptr;
  size_t batch_size = 0;                             // rows of input that a layer will mostly see
  void* workspace = nullptr;                         // limits the size of a block; may be written
  uint64_t workspace_size = 0;
  const filter_parameters* parameters = nullptr;
  bool is_trial = false;                             // weights too small for a block may stay dense: no message
};

// Turns weights into a block, in the first encoding that suits them, and describes it in `out`: in the memory that it
// has, which must be large enough, or in new memory of the parameters. 0; -1 for weights that no encoding suits, and
// with a message for most failures.
int sparsify_weights(const VELTNDArrayDescriptor* in, VELTNDArrayDescriptor* out, const sparse_request& request);

// The same for values with their places in a matrix: pairs of them, or one of them and the end of each row of the
// other.
int sparsify_pairs(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* indices,
                   const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out, const sparse_request& request);
int sparsify_rows(const VELTNDArrayDescriptor* shape, const VELTNDArrayDescriptor* columns,
                  const VELTNDArrayDescriptor* row_ends, const VELTNDArrayDescriptor* values,
                  VELTNDArrayDescriptor* out, const sparse_request& request);

// The whole block whose header lies at `data`, as its own first words say; empty for null and for no known encoding.
std::span<const std::byte> sparse_weights_at(const void* data);

// Whether a block holds weights for so many inputs and outputs: reads all that tells where they are.
bool are_sparse_weights(std::span<const std::byte> block, size_t inputs, size_t outputs);

// --- The layer --------------------------------------------------------------------------------------

// y = activation(w * x + bias), as `fully_connected` in kernels/fully_connected, but w is a block. x, y and bias may
// have any type, y none below 8 bits. Nothing outside of them is touched, whatever the block says. 0; -1 for a block
// that isn't sound, when some of y may have been written, and for what the dense layer refuses. Without a number of
// rows there is one, but none for encodings that were made for matrix hardware.
//
// Where `narrow_sums` is set, most encodings with fp16 weights take inputs as halves and round every sum to half
// precision after each product. Otherwise all is fp32 and rounded once.
int sparse_fully_connected(const view& x, std::span<const std::byte> w, const view& bias, const view& y,
                           const VELTActivation& activation, bool narrow_sums, size_t threads = 0);

}  // namespace velt
