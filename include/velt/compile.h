/* Compiling a model (a .qef file, see docs/model-format.md) into a serialized graph:

     velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
     VELTGraphCompileOptionsSetOutputPath(options, "model.velt");
     velt_graph_t graph = VELTGraphCompileFromFile_v2("model.qef", NULL, options);
     VELTGraphCompileOptionsDestroy(options);
     ...
     munmap((void*)graph.data, graph.size);          // free() if no output file was set */
#ifndef VELT_COMPILE_H
#define VELT_COMPILE_H

#include <velt/dictionary.h>
#include <velt/graph.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Compile options. VELTGraphCompileOptionsMakeDefault creates an object, VELTGraphCompileOptionsDestroy frees it.
   Functions that compile also accept {NULL, 0} for the defaults. Don't use an object from several threads at a time. */
typedef struct { void* data; size_t size; } velt_graph_compile_options_t;

/* The system that will run the graph. Keep the default: graphs for other targets can contain operations without an x86
   kernel, and then fail when they are executed. */
typedef int32_t VELTTargetSystem;
enum { VELTTargetSystemLocal = 10 };

/* --- Compiling --------------------------------------------------------------------------------------------- */

/* Compiles a model. `path` is a .qef file, or a directory that contains exactly one. `function` is the function to
   compile, together with those that it calls; NULL compiles all functions. On failure, reports the reason to the
   message callback of the options and returns {NULL, 0}.
   To compile a text in memory that has no data files, write it to a descriptor from memfd_create(), and pass
   "/proc/self/fd/5" as `path` if the descriptor is 5.
   The caller owns the returned graph. If the options set an output file or descriptor, the graph is a read-only mapping
   of this file: release it with munmap(). Otherwise release it with free().
   An output file is replaced atomically: it contains the old graph until the new one is complete, even if the process
   is killed or the disk is full. Exceptions are output descriptors, and directories in which no file can be created:
   there the file is overwritten in place, so the old graph must not be in use. */
VELT_API velt_graph_t VELTGraphCompileFromFile_v2(const char* path, const char* function,
                                                  velt_graph_compile_options_t options);

/* Regenerates the weights of a graph that was compiled with a separate weights file. `path` must be the model of this
   graph, and compiling it with `options` must give exactly the same graph. The options must not set an output file for
   the graph. Returns the weights: release them with munmap(). On failure, reports the reason to the message callback of
   the options and returns {NULL, 0}. If the options set a weights file, writes the weights to this file instead, and
   returns {NULL, 0} on success, too: only an error message tells that it failed. */
VELT_API velt_graph_t VELTRepackWeightsFromFile(const char* path, velt_graph_t graph,
                                                velt_graph_compile_options_t options);

/* --- Validation -------------------------------------------------------------------------------------------- */

/* Checks for each operation of a function whether this library can run it. `request` is a dictionary (see
   velt/dictionary.h) with the keys "QEF" (data: the 8-byte address of a QEF::IRProgram in this process), "function"
   (string: its name), "architecture" (string: "local", or another key for VELTConvertTargetSoC) and "parameters"
   (required, but ignored). Each operation except constants must have a number as its attribute `qefId` (uint64). Under
   this number, the result has a dictionary with "support" (boolean) and "errorMsg" (string). If the request fails, the
   entry under -1 has the "errorMsg". "resultsVersion" is `version`. Release the result with VELTValueRelease. */
VELT_API VELTValue* VELTGraphY3Validate(int64_t version, const VELTValue* request);
VELT_API int64_t VELTGraphY3ValidateGetSupportedVersion(void);

/* Returns the target for an architecture key: "local", or "soc" and the number of a device class, such as "soc1003".
   Case is ignored. Returns the local target for unknown keys. */
VELT_API VELTTargetSystem VELTConvertTargetSoC(const char* key);

/* --- Options ----------------------------------------------------------------------------------------------- */

VELT_API velt_graph_compile_options_t VELTGraphCompileOptionsMakeDefault(void);
VELT_API void VELTGraphCompileOptionsDestroy(velt_graph_compile_options_t options);

/* Set the output file of the graph. A file at `path` is created with the permission bits `mode` (default 0600). A file
   descriptor must be open for reading and writing, and is written in place; it takes precedence over a path. A path of
   NULL or a descriptor of -1 removes the setting: without either, the graph stays in memory. The begin and the end of a
   compilation to a file are logged to standard error, even if a message callback is set. `protection_class` is ignored:
   this platform has none. The Get functions for paths return a string that is valid until the path is set again. */
VELT_API void VELTGraphCompileOptionsSetOutputPath(velt_graph_compile_options_t options, const char* path);
VELT_API void VELTGraphCompileOptionsSetOutputPathWithPermissions(velt_graph_compile_options_t options,
                                                                  const char* path, int32_t mode);
VELT_API void VELTGraphCompileOptionsSetOutputPathWithPermissionsAndProtectionClass(
    velt_graph_compile_options_t options, const char* path, int32_t mode, int32_t protection_class);
VELT_API const char* VELTGraphCompileOptionsGetOutputPath(velt_graph_compile_options_t options);       /* or NULL */
VELT_API void VELTGraphCompileOptionsSetOutputFD(velt_graph_compile_options_t options, int32_t descriptor);
VELT_API int32_t VELTGraphCompileOptionsGetOutputFD(velt_graph_compile_options_t options);

/* Set a separate file for the weights. To run the graph, pass the content of this file to VELTGraphContextSetWeights.
   The old graph file is deleted before the weights file is replaced. Neither output file may be the model, or a file
   from which the model reads constants. */
VELT_API void VELTGraphCompileOptionsSetWeightsPathWithPermissions(velt_graph_compile_options_t options,
                                                                   const char* path, int32_t mode);
VELT_API const char* VELTGraphCompileOptionsGetWeightsPath(velt_graph_compile_options_t options);      /* or NULL */
VELT_API void VELTGraphCompileOptionsSetWeightsFD(velt_graph_compile_options_t options, int32_t descriptor);
VELT_API int32_t VELTGraphCompileOptionsGetWeightsFD(velt_graph_compile_options_t options);

/* Whether output files are flushed to disk before the compilation returns (default: true). */
VELT_API void VELTGraphCompileOptionsSetFileWriteFSyncBarrier(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetFileWriteFSyncBarrier(velt_graph_compile_options_t options);
/* No effect, kept for existing programs: disk space for output files is always reserved. */
VELT_API void VELTGraphCompileOptionsSetPreallocateOutputFile(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetPreallocateOutputFile(velt_graph_compile_options_t options);

VELT_API void VELTGraphCompileOptionsSetTarget(velt_graph_compile_options_t options, VELTTargetSystem value);
VELT_API VELTTargetSystem VELTGraphCompileOptionsGetTarget(velt_graph_compile_options_t options);
/* Whether the graph runs only on the calling thread (default: false). */
VELT_API void VELTGraphCompileOptionsSetTargetSingleThread(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetTargetSingleThread(velt_graph_compile_options_t options);
/* Whether the graph has operations as text and names of tensors for messages, dumps and debugging (default: false). */
VELT_API void VELTGraphCompileOptionsSetGenerateDebugInfo(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetGenerateDebugInfo(velt_graph_compile_options_t options);

/* Whether the graph is optimized for speed (0, the default) or for size (1). */
VELT_API void VELTGraphCompileOptionsSetOptimizationPreference(velt_graph_compile_options_t options, int32_t value);
VELT_API int32_t VELTGraphCompileOptionsGetOptimizationPreference(velt_graph_compile_options_t options);
/* Selects optimizations for one of these models. Keep 0, the default, for all others. 0x4952361D: WaveRNN; 0x08F68E38:
   KORV; 0x08F68E39: KORV_noint4; 0x69B992F7: Quorlin; 0xFE6EE789: ZV_Conformer; 0x0D02CF55: tts_nlp; 0x14EB0EFA:
   vio_pose. */
VELT_API void VELTGraphCompileOptionsSetPredefinedOptimizations(velt_graph_compile_options_t options, uint32_t value);
VELT_API uint32_t VELTGraphCompileOptionsGetPredefinedOptimizations(velt_graph_compile_options_t options);
/* Deduplication of constants. 0: off; 1 (the default): constants that are read from the same memory or file offset are
   stored once; 2: so are constants with equal content. */
VELT_API void VELTGraphCompileOptionsSetDeduplicationMode(velt_graph_compile_options_t options, int32_t value);
VELT_API int32_t VELTGraphCompileOptionsGetDeduplicationMode(velt_graph_compile_options_t options);
/* Convert floating-point operations to another type: `value` is its VELTDataType, or 0 (the default) to keep the types
   of the model. Down: fp32 becomes VELTDataTypeFloat16; VELTDataTypeBFloat16 has no effect on the local machine. Up:
   fp16 becomes VELTDataTypeFloat32. Inputs and outputs of functions keep their types, unless INT32_MIN is added to
   `value`. If 0x40000000 is added (down only), converted operations still compute in fp32. */
VELT_API void VELTGraphCompileOptionsSetDownconvertMode(velt_graph_compile_options_t options, int32_t value);
VELT_API int32_t VELTGraphCompileOptionsGetDownconvertMode(velt_graph_compile_options_t options);
VELT_API void VELTGraphCompileOptionsSetUpconvertMode(velt_graph_compile_options_t options, int32_t value);
VELT_API int32_t VELTGraphCompileOptionsGetUpconvertMode(velt_graph_compile_options_t options);
/* Whether VELTGraphContextSetDynamicShapes_v2 writes upper bounds for output sizes that depend on data, such as the
   number of results of non_zero, instead of 0 (default: false). */
VELT_API void VELTGraphCompileOptionsSetShapeBounding(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetShapeBounding(velt_graph_compile_options_t options);
/* Lets callers pass the same buffer for `output` and `input` of `function`. Name the function even if the model has
   only one: an unknown name isn't reported. Implies VELTGraphCompileOptionsSetShapeBounding. */
VELT_API void VELTGraphCompileOptionShareIOPointer(velt_graph_compile_options_t options, const char* function,
                                                   const char* output, const char* input);

/* Whether the validation callbacks of operators run in addition to type checking (default: true). */
VELT_API void VELTGraphCompileOptionsSetValidateQEFFile(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetValidateQEFFile(velt_graph_compile_options_t options);
/* Whether the steps of a compilation emit trace marks. */
VELT_API void VELTGraphCompileOptionsSetCompilationEnableSignposts(velt_graph_compile_options_t options, bool value);
VELT_API bool VELTGraphCompileOptionsGetCompilationEnableSignposts(velt_graph_compile_options_t options);

/* Stores data of the caller in the graph, where VELTGraphGetUserData finds it. `data` must stay valid until the model
   is compiled. Setting a key again has no effect. Keys that begin with two underscores are reserved; NULL stands for
   the key "__default". */
VELT_API void VELTGraphCompileOptionsSetUserData(velt_graph_compile_options_t options, const char* key,
                                                 const void* data, size_t size);
VELT_API velt_data_t VELTGraphCompileOptionsGetUserData(velt_graph_compile_options_t options, const char* key);

/* Set the callback for messages, and the levels that it receives. `mask` is a sum of the levels in
   VELTGraphMessageCallback (default 14: all but information). If `user_data` is NULL, the earlier value is kept. */
VELT_API void VELTGraphCompileOptionsSetMessageLogCallback(velt_graph_compile_options_t options,
                                                           VELTGraphMessageCallback callback, void* user_data);
VELT_API void VELTGraphCompileOptionsSetMessageLogMask(velt_graph_compile_options_t options, uint32_t mask);

#ifdef __cplusplus
}
#endif
#endif
