/* The first generation of the graph interface: bare pointers instead of handles with sizes, and graphs with one
   function. Kept for programs that use it; new ones take <velt/compile.h>, <velt/graph.h> and <velt/context.h>, where
   the functions of the same purpose tell more. */
#ifndef VELT_GRAPH_V1_H
#define VELT_GRAPH_V1_H

#include <velt/compile.h>
#include <velt/context.h>

#ifdef __cplusplus
extern "C" {
#endif

/* --- Compiling. Options are what VELTGraphOptionsCreateDefault answers, or NULL; free them with
       VELTGraphCompileOptionsDestroy and the size 224. ------------------------------------------------------- */

/* The target is written into the caller's options. NULL for a failure. */
VELT_API const void* VELTGraphCompileFromFile(VELTTargetSystem target, const char* path, const char* function,
                                              void* options);

VELT_API void* VELTGraphOptionsCreateDefault(void);
VELT_API void VELTGraphOptionsSetSingleThread(void* options, bool value);
VELT_API void VELTGraphOptionsSetDebugInfo(void* options, bool value);
VELT_API void VELTGraphOptionsSetPredefinedOptimizations(void* options, uint32_t value);
VELT_API void VELTGraphOptionsSetOutputPath(void* options, const char* path);
VELT_API void VELTGraphOptionsSetOptimizationPreference(void* options, int32_t value);
VELT_API void VELTGraphOptionsSetDownconvertMode(void* options, int32_t value);

/* --- Questions --------------------------------------------------------------------------------------------- */

VELT_API int64_t VELTGraphGetSize(const void* graph);
VELT_API int VELTGraphGetInputNames(const void* graph, const char* function, uint64_t capacity, const char** names);
VELT_API int VELTGraphGetOutputNames(const void* graph, const char* function, uint64_t capacity, const char** names);
VELT_API uint64_t VELTGraphGetNumInputs(const void* graph, const char* function);
VELT_API uint64_t VELTGraphGetNumOutputs(const void* graph, const char* function);
VELT_API int VELTGraphGetTensorDescriptor(const void* graph, const char* function, const char* argument, bool resolve,
                                          VELTNDArrayDescriptor* descriptor);
VELT_API int64_t VELTGraphGetWorkspaceSize(const void* graph);
VELT_API int64_t VELTGraphGetArgPosition(const void* graph, const char* argument);

/* --- Contexts: made by the library, or laid out in a block of the caller's with the size that
       VELTGraphContextGetContextSize answers. Destroying either frees what it has asked for;
       the block stays the caller's. ------------------------------------------------------------------------- */

VELT_API void* VELTGraphContextCreate(const void* graph);
VELT_API void VELTGraphContextDestroy(void* context);
VELT_API int64_t VELTGraphContextGetContextSize(const void* graph);
VELT_API int VELTGraphContextInitialize(void* block, const void* graph);

VELT_API int VELTGraphContextGetTensorDescriptor(void* context, const char* function, const char* argument,
                                                 bool resolve, VELTNDArrayDescriptor* descriptor);
VELT_API int VELTGraphContextSetDynamicShapes(void* context, const char* function, size_t count,
                                              velt_graph_shape_t* shapes);
/* An array of sizes per argument; NULL where none are given. */
VELT_API int VELTGraphContextSetDynamicSizes(void* context, uint64_t* const* sizes);
VELT_API int64_t VELTGraphContextGetWorkspaceSize(void* context);
VELT_API int VELTGraphContextGetArgPosition(void* context, const char* argument);      /* 0x7fffffff: unknown */
VELT_API int VELTGraphContextSetArgType(void* context, VELTGraphArgumentType type);

/* The arguments are as many pointers as the function has outputs and inputs; the size of their data is not checked. */
VELT_API int VELTGraphContextExecute(void* context, void* const* arguments, void* workspace);
VELT_API int VELTGraphExecute(const void* graph, void* const* arguments, void* workspace);

#ifdef __cplusplus
}
#endif
#endif
