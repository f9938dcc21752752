/* Tensor descriptors, element types and layouts: the vocabulary of every Velt interface. */
#ifndef VELT_TYPES_H
#define VELT_TYPES_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Every function of the library is exported by this mark; nothing else is visible. SWIG doesn't read attributes. */
#ifdef SWIG
#define VELT_API
#else
#define VELT_API __attribute__((visibility("default")))
#endif

/* An element type. The low 12 bits are the element's width in bits, the bits above give its class. */
typedef uint32_t VELTDataType;
enum {
  VELTDataTypeFloat16 = 0x10010,
  VELTDataTypeFloat32 = 0x10020,
  VELTDataTypeBFloat16 = 0x18010,
  VELTDataTypeInt1 = 0x20001,
  VELTDataTypeInt2 = 0x20002,
  VELTDataTypeInt4 = 0x20004,
  VELTDataTypeInt8 = 0x20008,
  VELTDataTypeInt16 = 0x20010,
  VELTDataTypeInt32 = 0x20020,
  VELTDataTypeInt64 = 0x20040,
  VELTDataTypeUInt1 = 0x40001,
  VELTDataTypeUInt2 = 0x40002,
  VELTDataTypeUInt3 = 0x40003,
  VELTDataTypeUInt4 = 0x40004,
  VELTDataTypeUInt6 = 0x40006,
  VELTDataTypeUInt8 = 0x40008,
  VELTDataTypeUInt16 = 0x40010,
  VELTDataTypeUInt32 = 0x40020,
  VELTDataTypeUInt64 = 0x40040,
  VELTDataTypeIndexed1 = 0x80001, /* indexed types look their value up in table_data */
  VELTDataTypeIndexed2 = 0x80002,
  VELTDataTypeIndexed4 = 0x80004,
  VELTDataTypeIndexed8 = 0x80008,
  VELTDataTypeBoolean = 0x100008
};

/* A layout. Bits 16 to 19 are the rank. In a "last major" layout size[0] is the fastest dimension and
   stride[i] belongs to size[i]. In a "first major" layout size[0] is the slowest dimension, while the
   strides are still listed fastest first: stride[j] belongs to size[rank - 1 - j]. */
typedef uint32_t VELTDataLayout;
enum {
  VELTDataLayoutVector = 0x10000,
  VELTDataLayout1DLastMajor = 0x18000,
  VELTDataLayout1DFirstMajor = 0x18001,
  VELTDataLayoutRowMajorMatrix = 0x20000,
  VELTDataLayoutColumnMajorMatrix = 0x20001,
  VELTDataLayoutBlockSparseMatrix = 0x21000,
  VELTDataLayoutFullyConnectedSparse = 0x21001,
  VELTDataLayout2DLastMajor = 0x28000,
  VELTDataLayout2DFirstMajor = 0x28001,
  VELTDataLayoutImageCHW = 0x30000,
  VELTDataLayout3DLastMajor = 0x38000,
  VELTDataLayout3DFirstMajor = 0x38001,
  VELTDataLayoutConvolutionWeightsOIHW = 0x40000,
  VELTDataLayoutConvolutionWeightsOIHrWr = 0x40001,
  VELTDataLayoutConvolutionWeightsSparse = 0x41001,
  VELTDataLayout4DLastMajor = 0x48000,
  VELTDataLayout4DFirstMajor = 0x48001,
  VELTDataLayout5DLastMajor = 0x58000,
  VELTDataLayout5DFirstMajor = 0x58001,
  VELTDataLayout6DLastMajor = 0x68000,
  VELTDataLayout6DFirstMajor = 0x68001,
  VELTDataLayout7DLastMajor = 0x78000,
  VELTDataLayout7DFirstMajor = 0x78001,
  VELTDataLayout8DLastMajor = 0x88000,
  VELTDataLayout8DFirstMajor = 0x88001
};

typedef uint32_t VELTNDArrayFlags;
enum {
  VELTNDArrayFlagBackpropAccumulate = 1 /* a gradient adds to the buffer instead of overwriting it */
};

/* A tensor in the caller's memory. */
typedef struct {
  VELTNDArrayFlags flags;
  VELTDataLayout layout;
  size_t size[8];               /* entries from the rank on are ignored */
  size_t stride[8];             /* in elements; 0 is the packed default */
  void* data;                   /* the first element */
  VELTDataType data_type;
  void* table_data;             /* what indexed types index into */
  VELTDataType table_data_type;
  float data_scale;             /* integers stand for data_scale * raw + data_bias; 0 is read as 1 */
  float data_bias;
} VELTNDArrayDescriptor;

typedef uint32_t VELTFlags;
enum {
  VELTFlagsUseClientPtr = 1,    /* the layer reads the caller's weights where they are, instead of a copy */
  VELTFlagsPreallocatedMemory = 0x1000000      /* the parameters are preallocated_filter_parameters */
};

/* How a classic layer is made and run. All of it is optional: zeros choose the defaults. */
typedef struct filter_parameters {
  VELTFlags flags;
  uint64_t thread_count;        /* 0: one per core */
  int (*allocate)(void** memory, size_t alignment, size_t size);   /* 0 is success */
  void (*release)(void* memory);
} filter_parameters;

/* A block of the caller's memory. What layers take of it is free again when the caller sets `used` to 0. */
typedef struct prealloc_arena {
  void* base;
  bool measure_only;            /* creators answer null, forward calls do nothing, `used` is what they need */
  uint64_t capacity;
  uint64_t used;
  bool busy;
} prealloc_arena;

/* Activations (forward only), pools and fully connected layers in the caller's memory. Some calls still allocate. */
typedef struct preallocated_filter_parameters {
  filter_parameters base;       /* with VELTFlagsPreallocatedMemory among its flags */
  uint64_t memory_count;        /* 2 */
  prealloc_arena* memory;       /* the first one for layers, the second for their calls, one at a time */
} preallocated_filter_parameters;

/* A classic layer. Made by the creators of its family, freed by VELTFilterDestroy. */
typedef void* VELTFilter;

#ifdef __cplusplus
}
#endif
#endif
