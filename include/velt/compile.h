/* Compiling a model program (a .qef file) into a serialized graph:

     velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
     VELTGraphCompileOptionsSetOutputPath(options, "model.velt");
     velt_graph_t graph = VELTGraphCompileFromFile_v2("model.qef", NULL, options);
     VELTGraphCompileOptionsDestroy(options);
     ...
     munmap((void*)graph.data, graph.size);          // free() when no output file was named */
#ifndef VELT_COMPILE_H
#define VELT_COMPILE_H

#include <velt/dictionary.h>
#include <velt/graph.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Compile options; {NULL, 0} where a function takes them means the defaults. One object serves one thread at a time. */
typedef struct { void* data; size_t size; } velt_graph_compile_options_t;

/* The system that runs the graph. */
typedef int32_t VELTTargetSystem;
enum { VELTTargetSystemLocal = 10 };

/* --- Compiling --------------------------------------------------------------------------------------------- */

/* Compiles a program: a file, or a directory with exactly one .qef file in it. A function name compiles that
   function and those it calls; NULL compiles all. {NULL, 0} is a failure, after messages to the options' callback.

   The graph belongs to the caller. It lies in memory, released by free(), or, when the options name an output file
   or descriptor, in a read-only mapping of that file, released by munmap(). An output file is replaced as a whole: it
   holds the old graph until the new one is complete, also when the program is killed or the disk is full. Only where
   its folder takes no new files is it written in place, like an open one: nobody may run the old graph meanwhile. */
VELT_API velt_graph_t VELTGraphCompileFromFile_v2(const char* path, const char* function,
                                                  velt_graph_compile_options_t options);

/* Makes the weights anew for a graph that was compiled with weights in a file of their own. Its program must give
   exactly that graph again; the options name no output for it. The result is released by munmap(). With a weights file
   in the options, that file gets the weights and the result is {NULL, 0}. */
VELT_API velt_graph_t VELTRepackWeightsFromFile(const char* path, velt_graph_t graph,
                                                velt_graph_compile_options_t options);

/* --- Validation -------------------------------------------------------------------------------------------- */

/* Tells, operation by operation, whether this library can run a function of a program that the caller holds in this
   process. The request has the keys "QEF" (data: the address of the QEF::IRProgram, 8 bytes), "function" (its name),
   "architecture" ("local", or the key of another target) and "parameters" (anything). The answer has "resultsVersion"
   and, under the id of each operation, "support" and "errorMsg"; a request that fails has "errorMsg" under -1. Release
   the answer with VELTValueRelease. */
VELT_API VELTValue* VELTGraphY3Validate(int64_t version, const VELTValue* request);
VELT_API int64_t VELTGraphY3ValidateGetSupportedVersion(void);

/* The target of an architecture key, whatever its case: "local", or "soc" and the number of a device class ("soc1003").
   An unknown key means the local target. */
VELT_API VELTTargetSystem VELTConvertTargetSoC(const char* key);

/* --- Options ----------------------------------------------------------------------------------------------- */

VELT_API velt_graph_compile_options_t VELTGraphCompileOptionsMakeDefault(void);
VELT_API void VELTGraphCompileOptionsDestroy(velt_graph_compile_options_t options);

/* The output: a file that is made with the given permission bits (0600 unless given), or one that is open for reading
   and writing, and written in place. Where both are set, the open file is written. Standard error tells when such a
   compilation begins and ends.
   NULL takes the path back, and -1 the open file; without either, the graph stays in memory. This platform has no
   protection classes: the last argument is ignored. */
VELT_API void VELTGraphCompileOptionsSetOutputPath(velt_graph_compile_options_t options, const char* path);
VELT_API void VELTGraphCompileOptionsSetOutputPathWithPermissions(velt_graph_compile_options_t options,
                                                                  const char* path, int32_t mode);
VELT_API void VELTGraphCompileOptionsSetOutputPathWithPermissionsAndProtectionClass(
    velt_graph_compile_options_t options, const char* path, int32_t mode, int32_t protection_class);
VELT_API const char* VELTGraphCompileOptionsGetOutputPath(velt_graph_compile_options_t options);       /* or NULL */
VELT_API void VELTGraphCompileOptionsSetOutputFD(velt_graph_compile_options_t options, int32_t descriptor);
VELT_API int32_t VELTGraphCompileOptionsGetOutputFD(velt_graph_compile_options_t options);

/* Weights are written to a file of their own, for VELTGraphContextSetWeights. Before it is replaced, the old graph is
   removed. Neither output can be the model or a file from which that reads its constants. */
VELT_API void VELTGraphCompileOptionsSetWeightsPathWithPermissions(velt_graph_compile_options_t options,
                                                                   const char* path, int32_t mode);
VELT_API const char* VELTGraphCompileOptionsGetWeightsPath(velt_graph_compile_options_t options);      /* or NULL */
VELT_API void VELTGraphCompileOptionsSetWeightsFD(velt_graph_compile_options_t options, int32_t descriptor);
VELT_API int32_t VELTGraphCompileOptionsGetWeightsFD(velt_graph_compile_options_t options);

/* Files are on the disk before the compilation returns (on by default). */
VELT_API void VELTGraphCompileOptionsSetFileWriteFSyncBarrier(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetFileWriteFSyncBarrier(velt_graph_compile_options_t options);
/* Kept for callers that set it: disk space is always reserved. */
VELT_API void VELTGraphCompileOptionsSetPreallocateOutputFile(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetPreallocateOutputFile(velt_graph_compile_options_t options);

VELT_API void VELTGraphCompileOptionsSetTarget(velt_graph_compile_options_t options, VELTTargetSystem value);
VELT_API VELTTargetSystem VELTGraphCompileOptionsGetTarget(velt_graph_compile_options_t options);
/* The graph runs on the calling thread alone. */
VELT_API void VELTGraphCompileOptionsSetTargetSingleThread(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetTargetSingleThread(velt_graph_compile_options_t options);
/* Descriptions and names of operations and tensors: for messages, dumps and debugging. */
VELT_API void VELTGraphCompileOptionsSetGenerateDebugInfo(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetGenerateDebugInfo(velt_graph_compile_options_t options);

/* 0 a fast graph, 1 a small one. */
VELT_API void VELTGraphCompileOptionsSetOptimizationPreference(velt_graph_compile_options_t options, int32_t value);
VELT_API int32_t VELTGraphCompileOptionsGetOptimizationPreference(velt_graph_compile_options_t options);
/* Rewrites for one known model; 0 for all others. */
VELT_API void VELTGraphCompileOptionsSetPredefinedOptimizations(velt_graph_compile_options_t options, uint32_t value);
VELT_API uint32_t VELTGraphCompileOptionsGetPredefinedOptimizations(velt_graph_compile_options_t options);
/* Constants that are stored once: 0 none, 1 those with the same source, 2 also those with the same bytes. */
VELT_API void VELTGraphCompileOptionsSetDeduplicationMode(velt_graph_compile_options_t options, int32_t value);
VELT_API int32_t VELTGraphCompileOptionsGetDeduplicationMode(velt_graph_compile_options_t options);
/* The type to which floating-point operations are changed; 0: as the model says. Down, fp32 becomes
   VELTDataTypeFloat16, or VELTDataTypeBFloat16 for targets that have it; up, fp16 becomes VELTDataTypeFloat32. Inputs
   and outputs of functions keep their types unless INT32_MIN is added. With 0x40000000, down only, the changed
   operations still compute in fp32. */
VELT_API void VELTGraphCompileOptionsSetDownconvertMode(velt_graph_compile_options_t options, int32_t value);
VELT_API int32_t VELTGraphCompileOptionsGetDownconvertMode(velt_graph_compile_options_t options);
VELT_API void VELTGraphCompileOptionsSetUpconvertMode(velt_graph_compile_options_t options, int32_t value);
VELT_API int32_t VELTGraphCompileOptionsGetUpconvertMode(velt_graph_compile_options_t options);
/* Sizes that are known only at run time get upper bounds. */
VELT_API void VELTGraphCompileOptionsSetShapeBounding(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetShapeBounding(velt_graph_compile_options_t options);
/* The caller will bind this output to the memory of this input. */
VELT_API void VELTGraphCompileOptionShareIOPointer(velt_graph_compile_options_t options, const char* function,
                                                   const char* output, const char* input);

/* Also runs the model format's own validation (on by default). */
VELT_API void VELTGraphCompileOptionsSetValidateQEFFile(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetValidateQEFFile(velt_graph_compile_options_t options);
/* Trace marks for the steps of a compilation. */
VELT_API void VELTGraphCompileOptionsSetCompilationEnableSignposts(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetCompilationEnableSignposts(velt_graph_compile_options_t options);

/* Data that the graph carries for the caller (VELTGraphGetUserData). The bytes must stay until the compilation; the
   first value of a key stays. Keys that begin with two underscores are the library's; NULL means "__default". */
VELT_API void VELTGraphCompileOptionsSetUserData(velt_graph_compile_options_t options, const char* key,
                                                 const void* data, size_t size);
VELT_API velt_data_t VELTGraphCompileOptionsGetUserData(velt_graph_compile_options_t options, const char* key);

/* Who gets the messages, and the sum of the levels that are wanted (14 by default: all but information). NULL user
   data leaves the earlier one. */
VELT_API void VELTGraphCompileOptionsSetMessageLogCallback(velt_graph_compile_options_t options,
                                                           VELTGraphMessageCallback callback, void* user_data);
VELT_API void VELTGraphCompileOptionsSetMessageLogMask(velt_graph_compile_options_t options, uint32_t mask);

#ifdef __cplusplus
}
#endif
#endif
