// Memory for classic layers, which run without a graph. The memory comes from allocation functions of the caller, from
// the system, or from an arena that the caller provides. If an allocation fails, these functions log a message and
// return null.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

namespace velt {

// `filter_alloc_aligned` and `filter_alloc` allocate memory with the functions in `parameters`, or from the system if
// `parameters` is null or has none. For a size of 0, the result is null, without a message.
void* filter_alloc_aligned(const filter_parameters* parameters, size_t alignment, size_t size);
void* filter_alloc(const filter_parameters* parameters, size_t size);          // aligned to 64 bytes
void filter_free(const filter_parameters* parameters, void* memory);           // null is ignored

// Owns memory until a layer that is being created takes it over, so that it is freed if the creation fails.
struct filter_deleter {
  const filter_parameters* parameters;
  void operator()(void* memory) const { filter_free(parameters, memory); }
};
using owned_filter_memory = std::unique_ptr<void, filter_deleter>;

// Scratch memory for one call of a layer, freed at the end of the scope. It has `element_count` elements of
// `element_size` bytes. `data` is null if the allocation fails or the count is nullopt, which stands for an overflow.
struct call_scratch {
  const filter_parameters& parameters;
  void* const data;
  call_scratch(const filter_parameters& layer_parameters, std::optional<size_t> element_count, size_t element_size);
  ~call_scratch();
  call_scratch(const call_scratch&) = delete;

 private:
  call_scratch(const filter_parameters& layer_parameters, size_t size);
  const size_t size_;                          // in bytes
};

// The parameters of a layer whose memory can grow. They include a function that resizes memory.
struct growing_filter_parameters : filter_parameters {
  int (*reallocate)(void** memory, size_t alignment, size_t size) = nullptr;
};
// Resizes memory. If this fails, returns null, and the old memory stays valid. The result is aligned to 64 bytes, or to
// 16 bytes if it comes from the system.
void* filter_realloc(const growing_filter_parameters* parameters, void* memory, size_t size);

// A layer's copy of its parameters. If VELTFlagsPreallocatedMemory is set, the caller's parameters are
// `preallocated_filter_parameters`, which include arenas. Structs in an arena are aligned to 8 bytes at most.
struct stored_filter_parameters : filter_parameters {
  uint64_t memory_count = 0;
  prealloc_arena* memory = nullptr;
};
static_assert(sizeof(stored_filter_parameters) == sizeof(preallocated_filter_parameters));
// Copies the parameters of a layer, including the arenas if VELTFlagsPreallocatedMemory is set. Returns default
// parameters for null.
stored_filter_parameters copy_filter_parameters(const filter_parameters* parameters);

// Allocates memory from an arena for the lifetime of a layer. Returns null if the size is 0, the arena is too small, or
// it only measures how much memory is needed.
void* prealloc_claim_persistent(size_t size, prealloc_arena& arena);

// These functions allocate and release scratch memory in an arena, for one call of a layer. Only one allocation may
// exist at a time. While there is another one, `prealloc_claim_scratch` waits for its release, and fails after about
// four milliseconds. An arena that only measures how much memory is needed records the largest allocation, rounded up
// to 4096 bytes.
void* prealloc_claim_scratch(size_t size, prealloc_arena& arena);
void prealloc_release_scratch(prealloc_arena& arena, void* memory, size_t size);

// --- Files -------------------------------------------------------------------------------------------------

// Maps a file into memory. Returns false, after a message on standard error, if the file can't be opened or mapped. An
// empty file gives {null, 0}. Call `unmap_file` before you use the struct for another file.
struct mapped_file {
  const void* data = nullptr;
  uint64_t size = 0;
};
bool map_file_read_only(mapped_file& file, const char* path);
void unmap_file(mapped_file& file);

}  // namespace velt
