// Allocates the memory of classic layers: with the caller's own functions, from the system, or from an arena that the
// caller provides. Failures are logged and return null.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>
#include <optional>

namespace velt {

// `parameters` may be null, and so may its functions. A size of 0 returns null without a message.
void* filter_alloc_aligned(const filter_parameters* parameters, size_t alignment, size_t size);
void* filter_alloc(const filter_parameters* parameters, size_t size);          // aligned to 64 bytes
void filter_free(const filter_parameters* parameters, void* memory);           // null is ignored

// Scratch memory for one call of a layer: `count` times `size` bytes, which are freed at the end of the scope. `data`
// is null if the count is nullopt, or the allocation fails.
struct call_memory {
  const filter_parameters& parameters;
  void* const data;
  call_memory(const filter_parameters& layer_parameters, std::optional<size_t> count, size_t size);
  ~call_memory() { filter_free(&parameters, data); }
  call_memory(const call_memory&) = delete;
};

// The parameters of a layer that can grow: they have a function that resizes memory.
struct growing_filter_parameters : filter_parameters {
  int (*reallocate)(void** memory, size_t alignment, size_t size) = nullptr;
};
// Resizes memory. If that fails, the old memory stays valid. If the parameters have no functions, the result is aligned
// to 16 bytes only.
void* filter_realloc(const growing_filter_parameters* parameters, void* memory, size_t size);

// The copy of its parameters that a layer keeps. If the flags say so, they are the caller's
// preallocated_filter_parameters, with arenas. Structs in an arena are aligned to 8 bytes at best.
struct kept_filter_parameters : filter_parameters {
  uint64_t memory_count = 0;
  prealloc_arena* memory = nullptr;
};
static_assert(sizeof(kept_filter_parameters) == sizeof(preallocated_filter_parameters));
// Copies the parameters, and the arenas only if the flag is set. Returns the defaults for null.
kept_filter_parameters copy_filter_parameters(const filter_parameters* parameters);

// Allocates memory from an arena for the lifetime of a layer. Returns null if the arena is too small or only measures
// the size, and for a size of 0.
void* prealloc_claim_persistent(size_t size, prealloc_arena& arena);

// Allocates scratch memory from an arena for one call of a layer. There is one allocation at a time: the next one waits
// about four milliseconds for its release, and then fails. If the arena only measures the size, the largest allocation
// counts, in units of 4096 bytes.
void* prealloc_claim_scratch(size_t size, prealloc_arena& arena);
void prealloc_release_scratch(prealloc_arena& arena, void* memory, size_t size);

// --- Files -------------------------------------------------------------------------------------------------

// Maps a file into memory. Returns false, after a message on standard error, if it can't be opened or mapped. An empty
// file gives {null, 0}. The caller has to unmap the file before using the struct again.
struct mapped_file {
  const void* data = nullptr;
  uint64_t size = 0;
};
bool map_file_read_only(mapped_file& file, const char* path);
void unmap_file(mapped_file& file);

}  // namespace velt
