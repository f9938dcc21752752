// Fully connected layers whose weights are mostly zero: these become a block that holds the others in one of fifteen
// encodings (encodings.h), and the layer is computed from the block.
#pragma once

#include "foundation/view.h"

#include <velt/functions.h>
#include <velt/sparse.h>

#include <span>

namespace velt {

// --- Blocks -----------------------------------------------------------------------------------------

// Turns weights into a block, in the first encoding that suits them, and describes it in `out`: in the memory that it
// has, which must be large enough, or in new memory of the parameters. 0; -1 for weights that no encoding suits, and
// with a message for other failures. A workspace limits the size of a block; nothing is written there.
int sparsify_weights(const VELTNDArrayDescriptor* in, VELTNDArrayDescriptor* out, const sparsity_options* options,
                     size_t batch_size, const void* workspace, uint64_t workspace_size,
                     const filter_parameters* parameters);

// The whole block whose header lies at `data`, as its own first words say; empty for null and for no known encoding.
std::span<const std::byte> sparse_weights_at(const void* data);

// Whether a block can hold weights for so many inputs and outputs. Some damage shows only when it is used.
bool are_sparse_weights(std::span<const std::byte> block, size_t inputs, size_t outputs);

// --- The layer --------------------------------------------------------------------------------------

// y = activation(w * x + bias), as `fully_connected` in kernels/fully_connected, but w is a block. x, y and bias may
// have any type, y none below 8 bits. Nothing outside of them is touched, whatever the block says. 0; -1 for a block
// that isn't sound, when some of y may have been written, and for what the dense layer refuses.
//
// Where `narrow_sums` is set, most encodings with fp16 weights take inputs as halves and round every sum to half
// precision after each product. Otherwise all is fp32 and rounded once.
int sparse_fully_connected(const view& x, std::span<const std::byte> w, const view& bias, const view& y,
                           const VELTActivation& activation, bool narrow_sums, size_t threads = 0);

}  // namespace velt
