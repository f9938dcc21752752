/* Types and queries of compiled graphs. <velt/compile.h> compiles graphs, <velt/context.h> runs them. */
#ifndef VELT_GRAPH_H
#define VELT_GRAPH_H

#include <velt/types.h>

#include <stdio.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A serialized graph. To load a saved one, map its file, and set `data` and `size` to the mapping. Graphs contain no
   absolute addresses: they can be copied, stored, and mapped at any 8-byte aligned address. Graphs from untrusted
   sources are safe to load: invalid ones are rejected. But damaged weights are only noticed if you store a checksum. A
   graph runs on all processors that the library supports, and with later versions of the library. Earlier versions may
   reject it, some only when a function is executed: if two versions share graphs, compile with the earlier one. */
typedef struct { const void* data; size_t size; } velt_graph_t;

/* An execution context (see velt/context.h). The graph must outlive the context. */
typedef struct { void* data; size_t size; } velt_graph_context_t;

/* One argument of a function. By default, data_ptr points to the elements of a tensor, and data_ptr_size is their size
   in bytes. It may be larger than needed, so it isn't noticed if you pass doubles or int64 data for a 32-bit argument,
   or a larger input without setting its sizes. After VELTGraphContextSetArgumentType, data_ptr points to a
   VELTNDArrayDescriptor or a VELTTensor. Elements need no larger alignment than their own size. */
typedef struct { void* data_ptr; size_t data_ptr_size; } velt_graph_argument_t;

typedef int32_t VELTGraphArgumentType;       /* 0: the elements of a tensor */
enum { VELTGraphArgumentTypeNDArray = 1, VELTGraphArgumentTypeTensor = 2 };

/* A tensor of a graph. Sizes are in row-major order: size[0] is the slowest dimension. A negative size or stride is
   dynamic, and not known or not given. */
typedef struct {
  VELTDataType data_type;
  uint8_t rank;
  int64_t size[8];
  int64_t stride[8];           /* in elements; executions only read those of inputs that are dynamic in the
                                  model, and write those of outputs */
  void* data;                  /* NULL in an output: the library provides the memory */
  size_t data_size_in_bytes;   /* from the first element to the last, with the gaps that strides leave */
  const char* name;
} VELTTensor;

/* Returns the size in bytes of a tensor, from its first element to its last. Returns -1 if a size is unknown, a stride
   is negative, or the result is too large. For an interleaved argument, first divide each size by its factor (see
   VELTGraphGetArgumentInterleaveFactors), rounded up. Then add the size of factor - 1 elements: the memory must hold
   whole groups. */
VELT_API int64_t VELTTensorGetAllocationSize(const VELTTensor* tensor);

/* A pointer to `size` bytes that someone else owns. */
typedef struct { const void* data; size_t size; } velt_data_t;

/* Receives messages. Levels are 1 information, 2 unsupported feature, 4 warning, 8 error. `location` is what a message
   refers to: a position in the model, such as "model.qef:7:9", in messages of a context the operation as text, or NULL.
   Always show both: if a model can't be parsed, only `location` has the reason, after the position.
   `user_data` is the pointer that was set with the callback. The callback must not throw exceptions. */
typedef void (*VELTGraphMessageCallback)(uint32_t level, const char* message, const char* location, void* user_data);

/* The functions below only read the graph, and can be called from several threads at once. Names and pointers that they
   return point into the graph. Functions that return an int return 0 on success and -1 on failure. Functions that
   return a count or a size return -1 on failure, even if their type is unsigned: compare the result with UINT64_MAX
   before a loop. Failures are logged. A function name may be NULL if the graph has only one function. */

/* --- Functions and their arguments. Indices of arguments count the outputs first, then the inputs ------------ */

VELT_API int64_t VELTGraphGetFunctionCount(velt_graph_t graph);
/* Write at most `capacity` names to the caller's array `names`, and return 0 on success. The strings belong to the
   graph. VELTGraphGetFunctionCount, VELTGraphGetArgumentCount etc. return how many names there are. */
VELT_API int VELTGraphGetFunctionNames(velt_graph_t graph, uint64_t capacity, const char** names);
VELT_API int VELTGraphGetArgumentNames(velt_graph_t graph, const char* function, uint64_t capacity, const char** names);
VELT_API int VELTGraphGetOutputNames_v2(velt_graph_t graph, const char* function, uint64_t capacity,
                                        const char** names);
VELT_API int VELTGraphGetInputNames_v2(velt_graph_t graph, const char* function, uint64_t capacity, const char** names);

VELT_API uint64_t VELTGraphGetArgumentCount(velt_graph_t graph, const char* function);
VELT_API uint64_t VELTGraphGetOutputCount(velt_graph_t graph, const char* function);
VELT_API uint64_t VELTGraphGetInputCount(velt_graph_t graph, const char* function);
VELT_API int64_t VELTGraphGetArgumentPosition(velt_graph_t graph, const char* function, const char* argument);

enum {
  VELTGraphArgumentIntentInput = 1,
  VELTGraphArgumentIntentOutput = 2,
  VELTGraphArgumentIntentInputOutput = 3     /* a state: the function reads and writes it */
};
VELT_API int VELTGraphGetArgumentIntents(velt_graph_t graph, const char* function, uint64_t capacity, int32_t* intents);

/* Interleaved arguments store groups of adjacent elements along a dimension together (see `interleave` in
   docs/model-format.md). If argument i is interleaved, factors[i] receives an array with the group size of each
   dimension, and ranks[i] its length. Otherwise factors[i] becomes NULL, and ranks[i] isn't written. */
VELT_API int VELTGraphGetArgumentInterleaveFactors(velt_graph_t graph, const char* function, uint64_t capacity,
                                                   const uint16_t** factors, uint64_t* ranks);

/* Write type, sizes and strides of an argument to `descriptor`, in a FirstMajor layout, or to `tensor`; data becomes
   NULL. Dynamic sizes are 0 in a descriptor and -1 in a tensor; `resolve` replaces them by defaults of the model.
   Strides that the caller may choose have the highest bit set in a descriptor, and are -1 in a tensor. If sizes are
   dynamic, other strides can be -1 in a tensor, too: leave these as they are. */
VELT_API int VELTGraphGetTensorDescriptor_v2(velt_graph_t graph, const char* function, const char* argument,
                                             bool resolve, VELTNDArrayDescriptor* descriptor);
VELT_API int VELTGraphGetTensor(velt_graph_t graph, const char* function, const char* argument, bool resolve,
                                VELTTensor* tensor);
/* Sets the strides in `tensor` to those that the graph requires for the sizes in `tensor`. Strides of an input that the
   caller may choose become those of rows padded to multiples of 64 bytes: replace them by the strides of your data. */
VELT_API int VELTGraphTensorFillStrides(velt_graph_t graph, const char* function, const char* argument,
                                        VELTTensor* tensor);

/* Returns the size in bytes of the workspace that VELTGraphExecute_v2 needs. The function must have static shapes; for
   dynamic shapes, use VELTGraphContextGetWorkspaceSize_v2. */
VELT_API int64_t VELTGraphGetWorkspaceSize_v2(velt_graph_t graph, const char* function);

/* --- Metadata, stored in the graph when it was compiled ------------------------------------------------------ */

/* Returns the data that was stored under `key` by VELTGraphCompileOptionsSetUserData, or {NULL, 0} if there is none.
   NULL stands for the key "__default". */
VELT_API velt_data_t VELTGraphGetUserData(velt_graph_t graph, const char* key);

/* Returns the version of the library's graph compiler, not that of the package. The version that compiled a graph is
   its user data "__CompilerVersion". */
VELT_API const char* VELTGraphGetPackageVersion(void);

/* --- Operations -------------------------------------------------------------------------------------------- */

VELT_API uint64_t VELTGraphGetOperationCount(velt_graph_t graph);
/* Returns the size in bytes of the buffer for VELTGraphContextEnablePerformanceData. */
VELT_API uint64_t VELTGraphGetPerformanceDataSize(velt_graph_t graph);
/* VELTGraphGetOperationTypeName returns the name of the kernel that runs an operation. VELTGraphGetDebugString returns
   the operation as text, such as "y = add(x, b)", or "<no debug info>". Both return NULL for an invalid index. */
VELT_API const char* VELTGraphGetOperationTypeName(velt_graph_t graph, const void* unused, uint64_t operation);
VELT_API const char* VELTGraphGetDebugString(velt_graph_t graph, const void* unused, uint64_t operation);

/* --- Text -------------------------------------------------------------------------------------------------- */

/* Memory sizes that are only known at run time appear as huge numbers. A diagram of thousands of operations takes
   minutes to draw: compile a single function for it. */
VELT_API void VELTGraphDumpIR_v2(velt_graph_t graph, FILE* out);        /* the whole graph as text */
VELT_API void VELTGraphIRtoDot_v2(velt_graph_t graph, FILE* out);       /* a diagram in DOT format, for dot -Tsvg */
VELT_API void VELTGraphAnalyzeIRSize(velt_graph_t graph, FILE* out);    /* sizes of constants and workspaces;
                                                                           17179869184 GB are an unknown size */

#ifdef __cplusplus
}
#endif
#endif
