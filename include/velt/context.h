/* Running compiled graphs. A context holds what one caller needs to execute the functions of a graph: shapes, memory,
   settings. Create it once, and use it for any number of executions:

     velt_graph_context_t context = VELTGraphContextMake(graph);
     velt_graph_argument_t arguments[] = {{z, sizeof z}, {x, sizeof x}, {y, sizeof y}};
     int result = VELTGraphContextExecute_v2(context, "main", 3, arguments, 0, NULL);
     VELTGraphContextDestroy_v2(context);

   The arguments of a function are its outputs, followed by its inputs in ascending order of their names. Additional
   arguments are ignored. A state is an input that the function also writes: pass the same data again in the next
   execution. A function name may be NULL if the graph has only one function.

   Functions that return an int return 0 on success. On failure, they log the reason and return a negative value, such
   as -1005 for an index out of range. Gathers and scatters use element 0 instead, unless `validate_indices` is true.
   Use a context from one thread at a time: concurrent calls return -1006. Different contexts can run concurrently, even
   on the same graph. */
#ifndef VELT_CONTEXT_H
#define VELT_CONTEXT_H

#include <velt/graph.h>

#ifdef __cplusplus
extern "C" {
#endif

/* --- Making and destroying ------------------------------------------------------------------------------- */

/* Create a context for a graph, or return {NULL, 0} on failure. The graph must outlive the context and must not be
   modified: later calls don't check it again. */
VELT_API velt_graph_context_t VELTGraphContextMake(velt_graph_t graph);
VELT_API velt_graph_context_t VELTGraphContextMakeExperimentalStateSupport(velt_graph_t graph);   /* does the same */
VELT_API velt_graph_context_t VELTGraphContextMakeWithLogging(velt_graph_t graph, VELTGraphMessageCallback callback,
                                                              void* user_data);

/* Creates a context for a function that was compiled with `StateMode` "Streaming" (see docs/recipes.md). The
   context owns the states of this function: pass NULL as data_ptr of their arguments. `initial_states` lists initial
   values (name, data and data_size_in_bytes), which are copied. All other states start as zeros.
   The context doesn't return its states. To continue after a restart, let the function also return the new window, with
   `identity`. Shift it by the size of the block, and pass it as initial state. */
VELT_API velt_graph_context_t VELTGraphContextMakeStreaming(velt_graph_t graph, const char* function_name,
                                                            size_t initial_state_count,
                                                            const VELTTensor* initial_states);
/* Does nothing while another thread uses the context: wait for this thread first. */
VELT_API void VELTGraphContextDestroy_v2(velt_graph_context_t context);

/* --- Executing ------------------------------------------------------------------------------------------- */

/* Runs a function. If it has dynamic dimensions, first set their sizes with one of the functions under "Shapes". By
   default, data_ptr of an argument points to the elements of a tensor (see VELTGraphContextSetArgumentType). An output
   must not alias an input, unless the graph was compiled with VELTGraphCompileOptionShareIOPointer for these two
   arguments.
   If the data pointer of an output is NULL, the context provides a buffer and stores its address there; by default, it
   also sets data_ptr_size to the size of the buffer, a multiple of 256 bytes. The buffer belongs to the context. It is
   valid until the next execution, which may also read it as an input. You can pass the same arguments again: an output
   pointer to such a buffer counts as NULL. But if you alternate between two sets of arguments, reset the output
   pointers to NULL before each call, since buffers of earlier executions are invalid.
   `workspace`: NULL to let the context allocate it; otherwise page-aligned memory of at least as many bytes as
   VELTGraphContextGetWorkspaceSize_v2 returns. */
VELT_API int VELTGraphContextExecute_v2(velt_graph_context_t context, const char* function_name, size_t argument_count,
                                        velt_graph_argument_t* arguments, size_t workspace_size, void* workspace);

/* Runs a function without a context, and returns 0 on success. The function must have static shapes, must not call
   other functions, and must not need data that a context keeps, as streaming does. `workspace`: NULL to let the call
   allocate it; otherwise page-aligned memory of VELTGraphGetWorkspaceSize_v2() bytes. Each call checks the graph again:
   to run a function often, create a context. */
VELT_API int VELTGraphExecute_v2(velt_graph_t graph, const char* function_name, size_t argument_count,
                                 velt_graph_argument_t* arguments, size_t workspace_size, void* workspace);

/* --- Shapes ---------------------------------------------------------------------------------------------- */

/* The shape of one argument. `shape` points to an array of `rank` sizes, owned by the caller, the slowest dimension
   first. For an argument without dynamic dimensions, `rank` may be 0. Otherwise it is the rank of the argument. For a
   dimension that is static in the model, size 0 is sufficient. */
typedef struct { uint64_t rank; uint64_t* shape; } velt_graph_shape_t;

/* Sets the shapes of a function's inputs. `shapes` has an entry for each argument, outputs first. For an output, set
   `rank` to 0, or to its rank (see VELTGraphGetTensor) to receive its sizes in `shape`. A size that is only known after
   an execution is written as 0 or as an upper bound, and the call may return a positive value, which isn't an error.
   After a failure, the function has no shapes until new ones are set. */
VELT_API int VELTGraphContextSetDynamicShapes_v2(velt_graph_context_t context, const char* function_name,
                                                 size_t shape_count, velt_graph_shape_t* shapes);
/* Sets size[0] of every argument where it is dynamic. All other sizes must be static. A positive return value isn't an
   error (see VELTGraphContextSetDynamicShapes_v2). Setting new sizes takes about 0.25 microseconds per operation: if a
   network alternates between two sizes, create a context for each, or see VELTGraphContextSetAdvancedWorkspaceReuse. */
VELT_API int VELTGraphContextSetBatchSize_v2(velt_graph_context_t context, const char* function_name,
                                             uint64_t batch_size);
/* Returns the size in bytes of the workspace that a function needs for the current shapes, or -1 if none are set. Each
   thread that executes the function may allocate another 10 MB. Memory for tensors whose sizes depend on data isn't
   included: executions allocate it, and log its size in messages of level 1. Examples are a `fill` whose shape is an
   input, the results of `non_zero`, a loop whose variables have dynamic sizes, and all that is computed from these. */
VELT_API int64_t VELTGraphContextGetWorkspaceSize_v2(velt_graph_context_t context, const char* function_name);
VELT_API int64_t VELTGraphContextGetArgumentPosition(velt_graph_context_t context, const char* function_name,
                                                     const char* argument_name);

/* Write type, sizes and strides of an argument to `descriptor` or `tensor`; the data pointer becomes NULL. With
   `resolve`, dynamic sizes have their current values. Otherwise they are 0 in a descriptor and -1 in a tensor. An
   execution may return a larger output: to allocate outputs, use the sizes from VELTGraphContextSetDynamicShapes_v2. */
VELT_API int VELTGraphContextGetTensorDescriptor_v2(velt_graph_context_t context, const char* function_name,
                                                    const char* argument_name, bool resolve,
                                                    VELTNDArrayDescriptor* descriptor);
VELT_API int VELTGraphContextGetTensor(velt_graph_context_t context, const char* function_name,
                                       const char* argument_name, bool resolve, VELTTensor* tensor);

/* --- Settings -------------------------------------------------------------------------------------------- */

/* Sets what data_ptr of the arguments points to (see velt_graph_argument_t). With descriptors or tensors, executions
   read the sizes of the inputs from them, so you needn't set shapes before, and write the sizes and strides of the
   outputs to them. VELTGraphContextGetTensorDescriptor_v2 and VELTGraphContextGetTensor initialize them; then set data,
   dynamic sizes and dynamic strides. Strides of inputs are only read if they are dynamic in the model, as in
   buffer(uint8[?, ?, 4], strides: [?, ?, ?]). All other inputs, including pixel buffers, must be contiguous, unless the
   model states strides or a row alignment.
   In a descriptor, a dynamic size of 0 keeps the size that was set before. But once sizes have been read from
   descriptors, it means an empty batch. In a VELTTensor, 0 always means an empty tensor. So use a VELTTensor if an
   input may be empty. Any negative size keeps the last one, also a product that has overflowed an int.
   Data types must be those of the model, or 0. Exceptions: integers and booleans of the same width can replace each
   other, and uint16 can replace fp16 and bf16. Executions set data_type in the descriptors of outputs: reset it to 0
   before you use the descriptor for an output with wider elements. */
VELT_API int VELTGraphContextSetArgumentType(velt_graph_context_t context, VELTGraphArgumentType type);
/* Sets the weights of a graph that was compiled with a separate weights file. `weights` points to the content of this
   file. It is not copied: the caller must keep it valid as long as the context. Use the file from the same compilation,
   or from VELTRepackWeightsFromFile: another version of the library may store the weights of the same model in another
   order, and only their size is checked. Set the weights before the shapes, which may depend on them.
   To change weights often, as in training, declare them as inputs of the function instead. */
VELT_API int VELTGraphContextSetWeights(velt_graph_context_t context, const void* weights, size_t weights_size);
/* Sets by how many elements all states of a streaming context are shifted after an execution, unless the model
   determines it. `count` is the number of new steps times the stride of their axis: 240 for 3 new rows of a state [100,
   80]. Write blocks of different sizes at the same offset: the size of the window minus that of the largest block.
   After each shift, the older signal ends there. States are also shifted if an execution fails while it runs; their
   newest part is then undefined. */
VELT_API int VELTGraphContextSetStreamingAdvanceCount(velt_graph_context_t context, uint64_t count);
/* Whether new shapes that fit reuse the memory plan, the offsets of all tensors in the workspace (default: false).
   Setting shapes then takes half the time. Set the largest ones first, so that all others fit. */
VELT_API int VELTGraphContextSetAdvancedWorkspaceReuse(velt_graph_context_t context, int enable);
/* If bit 0 of `value` is set, executions fail when the caller's sizes of an output, in a descriptor or VELTTensor,
   differ from the computed ones. By default, only sizes of inputs are checked. */
VELT_API int VELTGraphContextSetInternalValidation(velt_graph_context_t context, int value);

/* Set the callbacks that allocate workspaces or output buffers. `reallocate` replaces the block at *address by one of
   `size` bytes, or allocates an additional block if *address is NULL. It stores the new address in *address, and
   returns 0 on success. Otherwise the execution fails, so a callback can limit the memory. The old content isn't
   needed. `release` frees all blocks: for outputs when the context is destroyed, for workspaces also when other
   callbacks are set. Both callbacks receive `allocator_context`, which isn't copied: it must stay valid until the
   context is destroyed. If both callbacks are NULL, the context uses its own allocator again. Small buffers of some
   operations, and 10 MB for each thread that multiplies matrices, are allocated without these callbacks (see
   "Real-time threads" in docs/threads.md). */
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

/* Replace functions that other functions of this context call: those in `replacements`, or all that `other` has. Calls
   then run the function of the same name in the other context, which must outlive this one. Executing a replaced
   function directly still runs the original. Both functions must have the same inputs, outputs and states, with equal
   types, shapes and buffer layouts. Exception: an output size may be static in one and dynamic in the other, if it is
   dynamic in all calls. Names that this context doesn't have are ignored, also misspelled ones. */
typedef struct { const char* function_name; velt_graph_context_t context; } velt_graph_function_replacement_t;
VELT_API int VELTGraphContextReplaceFunctions(velt_graph_context_t context,
                                              const velt_graph_function_replacement_t* replacements, size_t count);
VELT_API int VELTGraphContextReplaceAllFunctions(velt_graph_context_t context, velt_graph_context_t other);

/* --- Messages, measurements, debugging ------------------------------------------------------------------- */

/* VELTGraphContextSetMessageLogCallback sets the callback for messages; NULL turns them off. NULL `user_data` keeps the
   earlier value. VELTGraphContextSetMessageLogMask selects the messages that the callback receives: `mask` is the sum
   of their levels (see VELTGraphMessageCallback). Some go to standard error instead: that a function name is missing,
   why a graph is invalid, and errors of VELTGraphContextGetTensor and VELTGraphContextGetTensorDescriptor_v2. */
VELT_API int VELTGraphContextSetMessageLogCallback(velt_graph_context_t context, VELTGraphMessageCallback callback,
                                                   void* user_data);
VELT_API int VELTGraphContextSetMessageLogMask(velt_graph_context_t context, int mask);
VELT_API int VELTGraphContextEnableSignposts(velt_graph_context_t context, int enable);

/* VELTGraphContextEnablePerformanceData starts a measurement. The Get functions return how often an operation has run
   since then, and its total time in nanoseconds, or -1 on failure. The time of a function call (KERNEL_CALL) includes
   that of the operations in the function, so leave it out of sums. `buffer` is memory of the caller with
   VELTGraphGetPerformanceDataSize() bytes. It must stay valid until another buffer is set, or NULL to stop. Meanwhile,
   most operations that are otherwise fused, such as those of attention, run one by one: they take longer and may need a
   larger workspace. Signposts (trace marks) and the debugging functions below have the same effect. */
VELT_API void VELTGraphContextEnablePerformanceData(velt_graph_context_t context, size_t buffer_size, void* buffer);
VELT_API int64_t VELTGraphContextPerformanceDataGetExecutionCount(velt_graph_context_t context, const char* unused,
                                                                  uint64_t operation);
VELT_API int64_t VELTGraphContextPerformanceDataGetTotalExecutionTime(velt_graph_context_t context, const char* unused,
                                                                      uint64_t operation);

/* Debugging functions for graphs with debug information. They print to standard output while a function is executed.
   VELTGraphContextEnableNanAndInfChecks reports results that contain NaN or infinity, but not inputs and constants.
   VELTGraphContextSetDebugIntermediates_v3 reports differences from expected intermediate values; their map is declared
   in <velt/velt.hpp>, and must stay valid until another map is set, or NULL to stop. */
VELT_API void VELTGraphContextEnableNanAndInfChecks(velt_graph_context_t context, int enable);
typedef struct VELTDebugIntermediateValueMap VELTDebugIntermediateValueMap;
VELT_API int VELTGraphContextSetDebugIntermediates_v3(velt_graph_context_t context,
                                                      const VELTDebugIntermediateValueMap* values);

#ifdef __cplusplus
}
#endif
#endif
