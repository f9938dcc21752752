/* Compiled graphs: compile a model, make a context for it, execute its functions. */
#ifndef VELT_GRAPH_H
#define VELT_GRAPH_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A serialized graph. It may be moved, stored and mapped anywhere 8-byte aligned. */
typedef struct { const void* data; size_t size; } velt_graph_t;

/* An execution context; it refers to its graph, which must outlive it. */
typedef struct { void* data; size_t size; } velt_graph_context_t;

/* Compile options. */
typedef struct { void* data; size_t size; } velt_graph_compile_options_t;

/* One argument of a function. What the pointer means is the context's argument type: the tensor's data with
   its size in bytes (the default), a VELTNDArrayDescriptor, or a VELTTensor. */
typedef struct { void* data_ptr; size_t data_ptr_size; } velt_graph_argument_t;

typedef int32_t VELTGraphArgumentType;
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

/* Messages: level 1 information, 2 unsupported feature, 4 warning, 8 error. */
typedef void (*VELTGraphMessageCallback)(uint32_t level, const char* message, const char* location, void* user_data);

#ifdef __cplusplus
}
#endif
#endif
