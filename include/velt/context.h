/* Running compiled graphs. A context holds what one caller needs to execute the functions of a graph: shapes,
   memory, settings. Make it once, execute it as often as you like:

     velt_graph_context_t context = VELTGraphContextMake(graph);
     velt_graph_argument_t arguments[] = {{z, sizeof z}, {x, sizeof x}, {y, sizeof y}};
     int result = VELTGraphContextExecute_v2(context, "main", 3, arguments, 0, NULL);
     VELTGraphContextDestroy_v2(context);

   A function's arguments are its outputs, then its inputs in ascending order of their names. A state is an input
   whose data the function changes: keep it from one execution to the next. A function name may be NULL when the
   graph has only one function.

   Functions that answer an int answer 0 for success and a negative value for failure; a message tells why. Only
   -1005, for an index outside of a tensor, may come without one at the usual levels. A context serves one caller at a
   time: a second one is not kept waiting but gets -1006. Different contexts, also of one graph, run at the same time.
 */
#ifndef VELT_CONTEXT_H
#define VELT_CONTEXT_H

#include <velt/graph.h>

#ifdef __cplusplus
extern "C" {
#endif

/* --- Making and destroying ------------------------------------------------------------------------------- */

/* A failure answers {NULL, 0}. The graph must outlive the context and stay as it is: it is checked here, once. */
VELT_API velt_graph_context_t VELTGraphContextMake(velt_graph_t graph);
VELT_API velt_graph_context_t VELTGraphContextMakeExperimentalStateSupport(velt_graph_t graph);   /* the same */
VELT_API velt_graph_context_t VELTGraphContextMakeWithLogging(velt_graph_t graph, VELTGraphMessageCallback callback,
                                                              void* user_data);

/* A context for one function that was compiled for streaming. It keeps the function's states: their arguments
   need no data. `initial_states` are tensors with name, data and data size; states without one begin as zeros. */
VELT_API velt_graph_context_t VELTGraphContextMakeStreaming(velt_graph_t graph, const char* function_name,
                                                            size_t initial_state_count,
                                                            const VELTTensor* initial_states);
VELT_API void VELTGraphContextDestroy_v2(velt_graph_context_t context);

/* --- Executing ------------------------------------------------------------------------------------------- */

/* Runs a function. What the arguments' pointers mean is the context's argument type. Memory that the caller brings for
   an output must not be that of an input, unless the compiler was told (VELTGraphCompileOptionShareIOPointer). The
   library provides the memory of outputs whose data is NULL, or still what the execution before provided; it holds
   their values until the next execution, which may read them as its inputs. Of older ones nothing may be left: a second
   set of arguments begins with NULL each time. The size of a sized pointer is then that of the memory, a multiple of
   256. The workspace is the caller's (page-aligned, of at least the size that VELTGraphContextGetWorkspaceSize_v2
   answers), or NULL for memory of the context. */
VELT_API int VELTGraphContextExecute_v2(velt_graph_context_t context, const char* function_name, size_t argument_count,
                                        velt_graph_argument_t* arguments, size_t workspace_size, void* workspace);

/* The same without a context, for functions with fixed shapes and without state that call no others. The graph is
   checked anew on every call: make a context to run it often. */
VELT_API int VELTGraphExecute_v2(velt_graph_t graph, const char* function_name, size_t argument_count,
                                 velt_graph_argument_t* arguments, size_t workspace_size, void* workspace);

/* --- Shapes ---------------------------------------------------------------------------------------------- */

/* The shape of one argument. `rank` 0: no sizes given. Otherwise it is the argument's, and `shape` has as many entries,
   outermost first; 0 will do for one that the model states. */
typedef struct { uint64_t rank; uint64_t* shape; } velt_graph_shape_t;

/* Sets the sizes of a function's inputs, an entry per argument. Entries of outputs that state their rank (see
   VELTGraphGetTensor) receive the sizes that follow; a size that cannot be told ahead comes back as 0, or as the
   largest one that a conditional may give, and then the answer may be positive: the rest is settled while the function
   runs. After a refusal the function has no shapes until new ones are set. */
VELT_API int VELTGraphContextSetDynamicShapes_v2(velt_graph_context_t context, const char* function_name,
                                                 size_t shape_count, velt_graph_shape_t* shapes);
/* Sets the first size of every argument that leaves it open. This answer, too, may be positive. */
VELT_API int VELTGraphContextSetBatchSize_v2(velt_graph_context_t context, const char* function_name,
                                             uint64_t batch_size);
/* Bytes of workspace with the current shapes; -1 while they are not known. */
VELT_API int64_t VELTGraphContextGetWorkspaceSize_v2(velt_graph_context_t context, const char* function_name);
VELT_API int64_t VELTGraphContextGetArgumentPosition(velt_graph_context_t context, const char* function_name,
                                                     const char* argument_name);

/* Describes an argument, without data: as compiled, or with `resolve` as its sizes are now. See VELTGraphGetTensor. A
   run may still find a larger result: make room by what VELTGraphContextSetDynamicShapes_v2 tells. */
VELT_API int VELTGraphContextGetTensorDescriptor_v2(velt_graph_context_t context, const char* function_name,
                                                    const char* argument_name, bool resolve,
                                                    VELTNDArrayDescriptor* descriptor);
VELT_API int VELTGraphContextGetTensor(velt_graph_context_t context, const char* function_name,
                                       const char* argument_name, bool resolve, VELTTensor* tensor);

/* --- Settings -------------------------------------------------------------------------------------------- */

/* Descriptors and tensors bring the sizes of the inputs with them, so that none need to be set before, and get those of
   the outputs. Strides count where the model leaves them open, as in buffer(uint8[?, ?, 4], strides: [?, ?, ?]); all
   other inputs are read without gaps, pixels too. An open size of 0 in a descriptor is "as set before", or an empty
   batch once descriptors have brought sizes. Data types are those of the model, or 0; but integers and truth values of
   one width may stand for each other, and uint16 for fp16 and bf16. An output's descriptor gets the type of its
   elements: set it to 0 again before larger ones go into the same memory. VELTGraphContextGetTensorDescriptor_v2 and
   VELTGraphContextGetTensor fill all in but for the data and what is open. */
VELT_API int VELTGraphContextSetArgumentType(velt_graph_context_t context, VELTGraphArgumentType type);
/* The constants of a graph compiled with separate weights. They stay the caller's, who keeps them with the context.
   They must come from the same compilation, or from VELTRepackWeightsFromFile: another version of the library may store
   those of an unchanged model in another order. Others are refused only where they are too short. Set them before
   shapes, which may follow from them. */
VELT_API int VELTGraphContextSetWeights(velt_graph_context_t context, const void* weights, size_t weights_size);
/* Elements by which the states of a streaming context move on after an execution, where the model leaves that open: the
   new steps times the stride of their axis, so 3 * 80 for three rows of a state [100, 80]. One count serves all.
   They also move on when an execution fails while it runs: their newest part is then undefined. */
VELT_API int VELTGraphContextSetStreamingAdvanceCount(velt_graph_context_t context, uint64_t count);
/* New shapes that fit into the memory planned before are not planned again. */
VELT_API int VELTGraphContextSetAdvancedWorkspaceReuse(velt_graph_context_t context, int enable);
/* Bit 0: descriptors and tensors are compared with the shapes that the graph needs. */
VELT_API int VELTGraphContextSetInternalValidation(velt_graph_context_t context, int value);

/* Memory from the caller. `reallocate` finds the block it gave before, or NULL, in *address and leaves a block of
   `size` bytes there, whose old content is not needed; it answers 0 for success. `release` gives back everything, when
   others take the callbacks' place or the context goes; that of outputs only then, since the caller may still read
   them. Both NULL restore the context's own memory. Beside it, operations may allocate a little while they run, and
   threads that multiply matrices keep 10 MB each. */
typedef int (*VELTGraphReallocateCallback)(void* allocator_context, size_t allocator_context_size, void** address,
                                           size_t alignment, size_t size);
typedef void (*VELTGraphReleaseCallback)(void* allocator_context, size_t allocator_context_size);
VELT_API int VELTGraphContextSetWorkspaceAllocationCallback_v2(velt_graph_context_t context,
                                                               VELTGraphReallocateCallback reallocate,
                                                               VELTGraphReleaseCallback release,
                                                               size_t allocator_context_size, void* allocator_context);
VELT_API int VELTGraphContextSetOutputAllocationCallback_v2(velt_graph_context_t context,
                                                            VELTGraphReallocateCallback allocate,
                                                            VELTGraphReleaseCallback release,
                                                            size_t allocator_context_size, void* allocator_context);

/* Functions that others of this context call, by name, and the context that runs them; what is executed itself stays.
   Inputs and outputs must have the same types, buffers and states too, and the same shapes; a size of a result that all
   calls leave open may be known in one of the two functions. The other context must outlive this one. */
typedef struct { const char* function_name; velt_graph_context_t context; } velt_graph_function_replacement_t;
VELT_API int VELTGraphContextReplaceFunctions(velt_graph_context_t context,
                                              const velt_graph_function_replacement_t* replacements, size_t count);
VELT_API int VELTGraphContextReplaceAllFunctions(velt_graph_context_t context, velt_graph_context_t other);

/* --- Messages, measurements, debugging ------------------------------------------------------------------- */

/* A NULL callback delivers nothing; NULL user data leaves the earlier one. */
VELT_API int VELTGraphContextSetMessageLogCallback(velt_graph_context_t context, VELTGraphMessageCallback callback,
                                                   void* user_data);
VELT_API int VELTGraphContextSetMessageLogMask(velt_graph_context_t context, int mask);
VELT_API int VELTGraphContextEnableSignposts(velt_graph_context_t context, int enable);

/* Counts each operation and its nanoseconds: 16 bytes each in the caller's buffer, which must stay until it is replaced
   or, with NULL, given up. Operations that else run as one, such as those of attention, then run one by one, take
   longer and may need a larger workspace. So they do with signposts, and with what prints while it runs. */
VELT_API void VELTGraphContextEnablePerformanceData(velt_graph_context_t context, size_t buffer_size, void* buffer);
VELT_API int64_t VELTGraphContextPerformanceDataGetExecutionCount(velt_graph_context_t context, const char* unused,
                                                                  uint64_t operation);
VELT_API int64_t VELTGraphContextPerformanceDataGetTotalExecutionTime(velt_graph_context_t context, const char* unused,
                                                                      uint64_t operation);

/* Both print to standard output while the function runs, and need a graph with debug information. The map of
   expected values is declared in <velt/velt.hpp>, and must stay until another or NULL takes its place. */
VELT_API void VELTGraphContextEnableNanAndInfChecks(velt_graph_context_t context, int enable);
typedef struct VELTDebugIntermediateValueMap VELTDebugIntermediateValueMap;
VELT_API int VELTGraphContextSetDebugIntermediates_v3(velt_graph_context_t context,
                                                      const VELTDebugIntermediateValueMap* values);

#ifdef __cplusplus
}
#endif
#endif
