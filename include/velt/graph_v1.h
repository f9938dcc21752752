/* Legacy interface of graphs, kept for existing programs: plain pointers instead of handles with sizes, and only graphs
   with one function. New programs use <velt/compile.h>, <velt/graph.h> and <velt/context.h>, which also explain the
   corresponding functions in more detail. */
#ifndef VELT_GRAPH_V1_H
#define VELT_GRAPH_V1_H

#include <velt/compile.h>
#include <velt/context.h>

#ifdef __cplusplus
extern "C" {
#endif

/* --- Compiling. Options come from VELTGraphOptionsCreateDefault, or are NULL. To free them, pass {options, 224} to
       VELTGraphCompileOptionsDestroy: 224 is the size of the object in bytes. ------------------------------- */

/* Compiles a model for `target`, which is also set in `options`. Returns the graph, or NULL on failure. Release it as
   described for VELTGraphCompileFromFile_v2. */
VELT_API const void* VELTGraphCompileFromFile(VELTTargetSystem target, const char* path, const char* function,
                                              void* options);

VELT_API void* VELTGraphOptionsCreateDefault(void);
VELT_API void VELTGraphOptionsSetSingleThread(void* options, bool value);
VELT_API void VELTGraphOptionsSetDebugInfo(void* options, bool value);
VELT_API void VELTGraphOptionsSetPredefinedOptimizations(void* options, uint32_t value);
VELT_API void VELTGraphOptionsSetOutputPath(void* options, const char* path);
VELT_API void VELTGraphOptionsSetOptimizationPreference(void* options, int32_t value);
VELT_API void VELTGraphOptionsSetDownconvertMode(void* options, int32_t value);

/* --- Queries ---------------------------------------------------------------------------------------------- */

VELT_API int64_t VELTGraphGetSize(const void* graph);
VELT_API int VELTGraphGetInputNames(const void* graph, const char* function, uint64_t capacity, const char** names);
VELT_API int VELTGraphGetOutputNames(const void* graph, const char* function, uint64_t capacity, const char** names);
VELT_API uint64_t VELTGraphGetNumInputs(const void* graph, const char* function);
VELT_API uint64_t VELTGraphGetNumOutputs(const void* graph, const char* function);
VELT_API int VELTGraphGetTensorDescriptor(const void* graph, const char* function, const char* argument, bool resolve,
                                          VELTNDArrayDescriptor* descriptor);
VELT_API int64_t VELTGraphGetWorkspaceSize(const void* graph);
VELT_API int64_t VELTGraphGetArgPosition(const void* graph, const char* argument);

/* --- Contexts. VELTGraphContextCreate allocates one; VELTGraphContextInitialize makes one in a block of the caller,
       whose size VELTGraphContextGetContextSize returns. The context contains pointers into this block: don't move or
       copy it. VELTGraphContextDestroy frees what either has allocated, but not the block of the caller. ----------- */

VELT_API void* VELTGraphContextCreate(const void* graph);
VELT_API void VELTGraphContextDestroy(void* context);
VELT_API int64_t VELTGraphContextGetContextSize(const void* graph);
VELT_API int VELTGraphContextInitialize(void* block, const void* graph);

VELT_API int VELTGraphContextGetTensorDescriptor(void* context, const char* function, const char* argument,
                                                 bool resolve, VELTNDArrayDescriptor* descriptor);
VELT_API int VELTGraphContextSetDynamicShapes(void* context, const char* function, size_t count,
                                              velt_graph_shape_t* shapes);
/* `sizes` has an entry for each argument: an array of its sizes, or NULL for outputs and inputs with static shapes. */
VELT_API int VELTGraphContextSetDynamicSizes(void* context, uint64_t* const* sizes);
VELT_API int64_t VELTGraphContextGetWorkspaceSize(void* context);
VELT_API int VELTGraphContextGetArgPosition(void* context, const char* argument);      /* 0x7fffffff: unknown */
VELT_API int VELTGraphContextSetArgType(void* context, VELTGraphArgumentType type);

/* Run the function of the graph and return 0 on success. `arguments` has a pointer to the data of each output, then of
   each input, in the order of VELTGraphContextGetArgPosition; the size of the data is not checked. After
   VELTGraphContextSetArgType, they point to descriptors or tensors. `workspace` is NULL, or page-aligned memory of
   VELTGraphContextGetWorkspaceSize() or VELTGraphGetWorkspaceSize() bytes. */
VELT_API int VELTGraphContextExecute(void* context, void* const* arguments, void* workspace);
VELT_API int VELTGraphExecute(const void* graph, void* const* arguments, void* workspace);

#ifdef __cplusplus
}
#endif
#endif
