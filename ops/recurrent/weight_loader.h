// Decides whether a recurrent layer packs its weights or reads them in place, and keeps packed weights for the next
// execution. The results are the same.
#pragma once

#include "ops/recurrent/layer_buffers.h"
#include "ops/recurrent/layer_operands.h"

#include <memory>
#include <span>

namespace velt {

// The weights of a layer are packed in the buffers of this execution, packed in a buffer of the context, or read in
// place. If they are constants in the graph, the context keeps the packed weights from the second execution on.
class weight_loader {
 public:
  // `compressed` are the weights that other operations would decompress, and that are multiplied while this is done.
  weight_loader(const OpCall& call, const layer_operands& operands, size_t gates,
                std::span<const compressed_matrix> compressed);

  // Allocates the buffers for packed weights.
  void allocate_matrices(layer_buffers& buffers, float_allocator& allocator) const;
  // Packs the weights of all directions if they aren't packed yet.
  void load_weights(const layer_operands& operands, layer_buffers& buffers) const;

 private:
  // State of a cache entry. It is stored in `shape_version`.
  enum : uint64_t { not_executed, executed, packed };

  void use_cache(PlanCacheEntry& entry);
  std::unique_ptr<std::byte[]> allocate_cache() const;
  void load_matrix(const view& weights, gate_matrices& matrices) const;

  const layer_sizes& sizes_;
  const size_t gates_;
  const std::span<const compressed_matrix> compressed_;
  bool reads_in_place_;
  float* cached_weights_ = nullptr;              // null if the context doesn't keep packed weights
  uint64_t* cache_state_ = nullptr;
};

}  // namespace velt
