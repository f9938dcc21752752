// Memory of the classic layers: from the caller's own functions or the system, or out of one block that the caller
// provides. Failures are logged and give null.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>
#include <optional>

namespace velt {

// `parameters` may be null, and so may their functions. A size of 0 gives null without a message.
void* filter_alloc_aligned(const filter_parameters* parameters, size_t alignment, size_t size);
void* filter_alloc(const filter_parameters* parameters, size_t size);          // aligned to 64 bytes
void filter_free(const filter_parameters* parameters, void* memory);           // null is ignored

// Memory for one call of a layer: `count` times `size` bytes, freed at the end of the scope. Null for a count that is
// not known, and when there is no memory.
struct call_memory {
  const filter_parameters& parameters;
  void* const data;
  call_memory(const filter_parameters& from, std::optional<size_t> count, size_t size);
  ~call_memory() { filter_free(&parameters, data); }
  call_memory(const call_memory&) = delete;
};

// Parameters of a layer that can grow.
struct growing_filter_parameters : filter_parameters {
  int (*reallocate)(void** memory, size_t alignment, size_t size) = nullptr;
};
// Resizes a block; on failure the old one stays valid. Without own functions the result is aligned to 16 bytes only.
void* filter_realloc(const growing_filter_parameters* parameters, void* memory, size_t size);

// What a layer keeps of its parameters: the caller's preallocated_filter_parameters, if the flags say so. Records in an
// arena are aligned to 8 bytes at best.
struct kept_filter_parameters : filter_parameters {
  uint64_t memory_count = 0;
  prealloc_arena* memory = nullptr;
};
static_assert(sizeof(kept_filter_parameters) == sizeof(preallocated_filter_parameters));
// A copy that has no arenas unless the flag is set; null gives the defaults.
kept_filter_parameters copy_filter_parameters(const filter_parameters* parameters);

// Memory that stays. Null when it does not fit, when the arena only measures, and for a size of 0.
void* prealloc_claim_persistent(size_t size, prealloc_arena& arena);

// Memory for one call of a layer: one claim at a time, the next waits about four milliseconds for its release and then
// gives up. When the arena only measures, the largest claim counts, in units of 4096 bytes.
void* prealloc_claim_scratch(size_t size, prealloc_arena& arena);
void prealloc_release_scratch(prealloc_arena& arena, void* memory, size_t size);

// --- Files -------------------------------------------------------------------------------------------------

// A file in memory. False, with a message on standard error, when it cannot be opened or mapped; an empty file is
// {null, 0}. Whoever maps unmaps, before the record is used again.
struct mapped_file {
  const void* data = nullptr;
  uint64_t size = 0;
};
bool map_file_read_only(mapped_file& file, const char* path);
void unmap_file(mapped_file& file);

}  // namespace velt
