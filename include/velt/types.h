/* Tensor descriptors, element types and layouts, which all other headers use. */
#ifndef VELT_TYPES_H
#define VELT_TYPES_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Exports a function; symbols without it are hidden. Empty for SWIG, which can't parse attributes. For other tools that
   can't, such as cffi, define SWIG. */
#ifdef SWIG
#define VELT_API
#else
#define VELT_API __attribute__((visibility("default")))
#endif

/* Element type. Bits 0 to 11 hold the width in bits, higher bits the class, such as signed integer. */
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
  VELTDataTypeIndexed1 = 0x80001, /* elements of indexed types are indices into table_data */
  VELTDataTypeIndexed2 = 0x80002,
  VELTDataTypeIndexed4 = 0x80004,
  VELTDataTypeIndexed8 = 0x80008,
  VELTDataTypeBoolean = 0x100008  /* a byte that is 0 or 1 */
};

/* Memory layout. Bits 16 to 19 hold the rank, the number of dimensions.
   LastMajor: size[0] is the contiguous dimension (column-major or Fortran order), and stride[i] belongs to size[i]. The
   same holds for vectors, matrices, images and weights. So a VELTDataLayoutRowMajorMatrix has the sizes {columns,
   rows}, a VELTDataLayoutColumnMajorMatrix {rows, columns}, an image {width, height, channels}, and OIHW weights of
   convolutions {width, height, input channels, output channels}. HrWr means that each kernel is rotated by 180 degrees:
   only transposed convolutions accept this.
   FirstMajor: the last size is the contiguous dimension (row-major or C order, as in NumPy). Strides are listed in
   reverse: stride[0] belongs to the last size, stride[j] to size[rank - 1 - j]. */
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
  VELTNDArrayFlagBackpropAccumulate = 1 /* the gradient is added to the data instead of overwriting it */
};

/* Describes a tensor in the caller's memory. */
typedef struct {
  VELTNDArrayFlags flags;
  VELTDataLayout layout;
  size_t size[8];               /* entries beyond the rank are ignored, unless the header of a layer gives them a
                                   meaning */
  size_t stride[8];             /* in elements; 0 stands for the stride of a contiguous tensor */
  void* data;                   /* the first element */
  VELTDataType data_type;
  void* table_data;             /* lookup table of the indexed types */
  VELTDataType table_data_type;
  float data_scale;             /* an integer q represents data_scale * q + data_bias; a scale of 0 counts as 1 */
  float data_bias;
} VELTNDArrayDescriptor;

typedef uint32_t VELTFlags;
enum {
  VELTFlagsUseClientPtr = 1,    /* needed to train a layer: it reads the caller's weights in place instead of copying
                                   them, so they must stay valid as long as the layer */
  VELTFlagsPreallocatedMemory = 0x1000000      /* this struct is the `base` of a preallocated_filter_parameters */
};

/* Options of a classic layer (see velt/filter.h). For the defaults, pass a struct of zeros or a null pointer. */
typedef struct filter_parameters {
  VELTFlags flags;
  uint64_t thread_count;        /* 0: one per core */
  int (*allocate)(void** memory, size_t alignment, size_t size);   /* sets *memory, returns 0; null: posix_memalign */
  void (*release)(void* memory);                                   /* null: free */
} filter_parameters;

/* An arena: a block of the caller's memory from which layers allocate. To free all allocations, set `used` to 0. */
typedef struct prealloc_arena {
  void* base;
  bool measure_only;            /* if true, nothing is allocated: `used` grows to the capacity needed, creators return
                                   null, forward calls compute nothing */
  uint64_t capacity;            /* bytes at `base` */
  uint64_t used;
  bool busy;                    /* lock of the library; initialize it to false */
} prealloc_arena;

/* Options for layers whose memory the caller provides: activations (forward pass only), pooling and fully connected
   layers. Some calls still allocate, such as those of fully connected layers for the buffers of matrix products.
   `memory` isn't copied: both arenas must stay valid as long as the layers. */
typedef struct preallocated_filter_parameters {
  filter_parameters base;       /* its flags must contain VELTFlagsPreallocatedMemory */
  uint64_t memory_count;        /* must be 2 */
  prealloc_arena* memory;       /* memory[0] holds the layers, memory[1] the scratch buffers of one call at a time */
} preallocated_filter_parameters;

/* Handle of a classic layer. A VELTFilterCreate function creates it, VELTFilterDestroy frees it. */
typedef void* VELTFilter;

#ifdef __cplusplus
}
#endif
#endif
