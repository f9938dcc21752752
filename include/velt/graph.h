/* Compiled graphs: their types, and what they answer about themselves. <velt/compile.h> makes them,
   <velt/context.h> runs them. */
#ifndef VELT_GRAPH_H
#define VELT_GRAPH_H

#include <velt/types.h>

#include <stdio.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A serialized graph. It may be moved, stored and mapped anywhere 8-byte aligned, and may come from anybody: a
   damaged one is refused, not read. Later versions of the library run it, too. Earlier ones may refuse it, some only
   when it runs: while a service has both, compile with the earlier one. */
typedef struct { const void* data; size_t size; } velt_graph_t;

/* An execution context; it refers to its graph, which must outlive it. */
typedef struct { void* data; size_t size; } velt_graph_context_t;

/* One argument of a function. What the pointer means is the context's argument type: the tensor's data with
   its size in bytes (the default), a VELTNDArrayDescriptor, or a VELTTensor. */
typedef struct { void* data_ptr; size_t data_ptr_size; } velt_graph_argument_t;

typedef int32_t VELTGraphArgumentType;       /* 0: data with its size */
enum { VELTGraphArgumentTypeNDArray = 1, VELTGraphArgumentTypeTensor = 2 };

/* A graph's tensor. Dimension 0 is the slowest; a negative size or stride is not given, or not known yet. */
typedef struct {
  VELTDataType data_type;
  uint8_t rank;
  int64_t size[8];
  int64_t stride[8];           /* in elements */
  void* data;                  /* NULL asks the library to provide the memory of an output */
  size_t data_size_in_bytes;
  const char* name;
} VELTTensor;

/* Bytes from the first element to the last; -1 when a size is unknown, a stride negative, or the result too large. An
   interleaved argument has room for whole groups: ask with sizes that are multiples of its factors (see
   VELTGraphGetArgumentInterleaveFactors). */
VELT_API int64_t VELTTensorGetAllocationSize(const VELTTensor* tensor);

/* Bytes that somebody else owns. */
typedef struct { const void* data; size_t size; } velt_data_t;

/* Messages: level 1 information, 2 unsupported feature, 4 warning, 8 error. Those about no certain place have a NULL
   location. */
typedef void (*VELTGraphMessageCallback)(uint32_t level, const char* message, const char* location, void* user_data);

/* All functions below read the graph without changing it, from any number of threads. Names and pointers that they
   give lead into the graph. An int is 0 for success and -1 for failure; a count or size of -1 is a failure too, also
   where it has no sign: compare it with UINT64_MAX before a loop over it. The log tells why. A function name may be
   NULL when the graph has only one function. */

/* --- Functions and their arguments: first the outputs, then the inputs ------------------------------------- */

VELT_API int64_t VELTGraphGetFunctionCount(velt_graph_t graph);
/* These fill at most `capacity` entries. */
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
  VELTGraphArgumentIntentInputOutput = 3     /* a state that the function also writes */
};
VELT_API int VELTGraphGetArgumentIntents(velt_graph_t graph, const char* function, uint64_t capacity, int32_t* intents);

/* For arguments whose memory is interleaved: a factor per dimension, and the number of dimensions. Others get NULL
   and leave their entry of `ranks` alone. */
VELT_API int VELTGraphGetArgumentInterleaveFactors(velt_graph_t graph, const char* function, uint64_t capacity,
                                                   const uint16_t** factors, uint64_t* ranks);

/* Describes an argument, without data. Sizes that are known only at run time come out as 0 in the descriptor and as
   -1 in the tensor; with `resolve`, as the defaults that the model gives. */
VELT_API int VELTGraphGetTensorDescriptor_v2(velt_graph_t graph, const char* function, const char* argument,
                                             bool resolve, VELTNDArrayDescriptor* descriptor);
VELT_API int VELTGraphGetTensor(velt_graph_t graph, const char* function, const char* argument, bool resolve,
                                VELTTensor* tensor);
/* Sets the strides that the graph needs for the sizes in `tensor`. */
VELT_API int VELTGraphTensorFillStrides(velt_graph_t graph, const char* function, const char* argument,
                                        VELTTensor* tensor);

/* Bytes of workspace for a function whose sizes are all fixed; otherwise ask a context. */
VELT_API int64_t VELTGraphGetWorkspaceSize_v2(velt_graph_t graph, const char* function);

/* --- What the compiler stored ------------------------------------------------------------------------------ */

/* The data that VELTGraphCompileOptionsSetUserData stored under a key (NULL: "__default"); {NULL, 0} without it. */
VELT_API velt_data_t VELTGraphGetUserData(velt_graph_t graph, const char* key);

/* The version of this library; a graph keeps that of its compiler under the key "__CompilerVersion". */
VELT_API const char* VELTGraphGetPackageVersion(void);

/* --- Operations -------------------------------------------------------------------------------------------- */

VELT_API uint64_t VELTGraphGetOperationCount(velt_graph_t graph);
/* Bytes that VELTGraphContextEnablePerformanceData needs. */
VELT_API uint64_t VELTGraphGetPerformanceDataSize(velt_graph_t graph);
/* The kernel that an operation runs, and, in a graph with debug information, what it does in the model. NULL when
   there is no such operation. `unused` is ignored. */
VELT_API const char* VELTGraphGetOperationTypeName(velt_graph_t graph, const void* unused, uint64_t operation);
VELT_API const char* VELTGraphGetDebugString(velt_graph_t graph, const void* unused, uint64_t operation);

/* --- Text -------------------------------------------------------------------------------------------------- */

VELT_API void VELTGraphDumpIR_v2(velt_graph_t graph, FILE* out);        /* every record */
VELT_API void VELTGraphIRtoDot_v2(velt_graph_t graph, FILE* out);       /* a drawing: dot -Tsvg */
VELT_API void VELTGraphAnalyzeIRSize(velt_graph_t graph, FILE* out);    /* what takes how much memory */

#ifdef __cplusplus
}
#endif
#endif
