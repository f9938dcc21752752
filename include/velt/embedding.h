/* Embedding layers, which look up rows of an embedding table (the parameter `dictionary`) by their indices. */
#ifndef VELT_EMBEDDING_H
#define VELT_EMBEDDING_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { VELTEmbeddingFlagScaleByFrequency = 1 };  /* the gradient of a row is the mean over its occurrences, not the
                                                    sum */

/* The embedding table has a row for each index. Use a LastMajor layout with the size of a row first: {64, 1000} for
   1000 contiguous rows of 64 elements. In FirstMajor layouts and in a VELTDataLayoutRowMajorMatrix, the columns would
   be looked up instead. The output has the sizes of a row, followed by those of the indices, which are integers: for a
   vector of n indices {64, n}, even if n is 1. A negative index counts from the end of the table. The table, the output
   and the gradients may differ in type, such as an fp32 table with bf16 outputs. To add up the rows of each batch item,
   as PyTorch's EmbeddingBag does, apply a reduction layer to the output (see velt/reduction.h). */
typedef struct embedding_layer_parameters {
  uint32_t flags;
  VELTNDArrayDescriptor i_desc, o_desc;
  VELTNDArrayDescriptor dictionary; /* the embedding table; owned by the caller, must stay valid as long as the layer */
  int64_t padding_index;                   /* index of a row that is read as zeros and has no gradient. Set it to -1
                                              for none: 0, as in a struct of zeros, is the first row. To pad
                                              sentences without giving up a row, use the number of rows */
  float max_item_norm;                     /* rows with a larger norm are scaled down to it when they are read, and a
                                              floating-point table is changed accordingly. With integer outputs, a
                                              larger norm is an error. 0: no limit */
  float norm_power;                        /* p of this p-norm: 0 counts as 2; infinity: the largest element */
} embedding_layer_parameters;
/* Creates a layer. Call it with VELTFilterApplyBatch, which returns -1005 for an index outside the table. Backward
   calls write the gradient of the embedding table to `weights_delta`; `in_delta` must be null. */
VELT_API VELTFilter VELTFilterCreateLayerEmbedding(const embedding_layer_parameters* layer,
                                                   const filter_parameters* parameters);

/* --- Sparse embedding layers: embedding tables that are trained row by row --------------------------------------

   A training step only updates the rows whose indices occur in its batch. Momentum and weight decay of other rows are
   applied later, when these rows are next read (lazy updates), with the same result. So forward calls change the layer:
   don't call it from several threads at a time. Negative indices are an error here, except the padding index.
   Lazy updates compute each step that a row has missed. On average, this takes as long as updating the whole table in
   each step. To avoid it, set `skip_lazy_updates`: Adam then gives the results of PyTorch's SparseAdam. With lazy
   updates and an `epsilon_mode` of 1, it gives those of PyTorch's Adam.
   To train with several threads, create a layer for each of them that has some columns of the table. For 16 of 64
   columns, `dictionary` has the sizes {16, 1000} and the strides {1, 64}, and begins at the first of these columns. The
   results are the same, except with a `max_item_norm`. Layers that share columns must not run at the same time. */

/* Options of sparse embedding layers. For the defaults, pass a struct of zeros or a null pointer. */
typedef struct sparse_embedding_filter_parameters {
  filter_parameters base;
  int (*reallocate)(void** memory, size_t alignment, size_t size); /* required if base.allocate is set */
  bool skip_lazy_updates;       /* no lazy updates: a row only changes in steps where it occurs */
  VELTDataType accumulator_data_type;            /* only fp32 */
  uint64_t initial_capacity;    /* rows that the hash table holds at first; 0: 16 */
  float growth_factor;          /* ignored: a full hash table grows to the size of the embedding table */
  float bucket_ratio;           /* hash buckets per row; 0: 0.5 */
  float dense_fraction;         /* 0: accumulators are in an array with all rows; 1: in a hash table; between: in a hash
                                   table until it is full, then in an array. If the hash table could hold this fraction
                                   of all rows from the start, there is only the array */
  uint8_t epsilon_mode;         /* 1: Adam's epsilon is multiplied by sqrt(1 - beta2^t) */
} sparse_embedding_filter_parameters;

/* A row-sparse tensor: `count` entries, each with the index of a row in the embedding table and the values for this
   row. `indices` and `values` describe the first entry. The strides count elements from one entry to the next. Usually,
   they are 1 and the size of a row; with 0, all entries have the same address. Entries with an index outside the table
   are ignored. */
typedef struct sparse_tensor {
  VELTNDArrayFlags flags;
  uint64_t count;
  uint64_t sparse_dimension_size[8];             /* [0]: the number of rows in the embedding table */
  VELTNDArrayDescriptor indices;                 /* a vector of one integer */
  uint64_t indices_stride;
  VELTNDArrayDescriptor values;
  uint64_t values_stride;
} sparse_tensor;

/* Creates a sparse embedding layer. The embedding table must be fp32. `optimizer_function` is a VELTOptimizerFunction
   without gradient clipping, and `optimizer_fields` points to its struct (see VELTOptimizerStep). The layer counts the
   steps itself, and ignores the `time_step` of Adam. */
VELT_API VELTFilter VELTFilterCreateLayerSparseEmbedding(const embedding_layer_parameters* layer,
                                                         uint32_t optimizer_function, const void* optimizer_fields,
                                                         const sparse_embedding_filter_parameters* parameters);

/* Computes the gradient of the embedding table, with one entry for each distinct index. `dictionary_delta` must have
   room for as many entries as there are indices; the call sets `count`.
   The gradient can also be computed in place: the data of `values` may alias that of `out_delta`, and the data of
   `indices` may then alias `in`. `count` must be the number of indices. If an index occurs several times, its first
   entry receives the gradient, and its other entries an index outside the table. */
VELT_API int VELTSparseEmbeddingApplyBackward(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                              const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                              sparse_tensor* dictionary_delta);
/* Runs one optimizer step on the rows of a gradient. Each row must have a single entry, as after a backward call:
   each entry is a step of its own. If `new_optimizer_fields` isn't null, it replaces the struct of the optimizer
   from this step on. */
VELT_API int VELTSparseEmbeddingOptimizerStep(VELTFilter filter, const sparse_tensor* dictionary_delta,
                                              const void* new_optimizer_fields);

/* VELTSparseGetRepresentation reads the training state of a layer, VELTSparseSetRepresentation restores it; the
   embedding table isn't part of it. `accumulators` has num_accumulators tensors, as many as the optimizer keeps for a
   parameter (see VELTOptimizerStep). `time_step` is the number of steps so far. `opt_field_changes` has the structs
   that have replaced the optimizer's fields, and `opt_field_changes_indices` the number of steps before each
   replacement. The returned pointers point into the layer, and are valid until the next call on it. All accumulators
   have the same data pointer in `indices`, also when restoring. If it is null, entry i belongs to row i.
   VELTSparseGetRepresentation applies the pending lazy updates of the rows that it returns, or of all rows if the
   optimizer keeps no accumulators: save the embedding table after this call, not before. The restored layer applies
   those of the other rows. With `skip_lazy_updates`, pending updates of the returned rows are lost. */
VELT_API int VELTSparseGetRepresentation(VELTFilter filter, uint64_t num_accumulators, sparse_tensor* accumulators,
                                         uint64_t* time_step, uint64_t* num_opt_field_changes,
                                         const uint64_t** opt_field_changes_indices, const void** opt_field_changes);
VELT_API int VELTSparseSetRepresentation(VELTFilter filter, uint64_t num_accumulators, const sparse_tensor* values,
                                         uint64_t time_step, uint64_t num_opt_field_changes,
                                         const uint64_t* opt_field_changes_indices, const void* opt_field_changes);

/* Writes the training state to dense tensors, to continue with VELTOptimizerStep. Applies all pending lazy updates,
   even with `skip_lazy_updates`, and writes the accumulators of all rows, unless num_accumulators is 0. `dictionary`
   receives a copy of the embedding table. It may also be the layer's own table: the only valid call on the layer is
   then VELTFilterDestroy. To export a table that was trained with `skip_lazy_updates`, don't call this function, but
   copy the layer's own table. */
VELT_API int VELTSparseEmbeddingGetDense(VELTFilter filter, const VELTNDArrayDescriptor* dictionary,
                                         uint64_t num_accumulators, const VELTNDArrayDescriptor** accumulators);

#ifdef __cplusplus
}
#endif
#endif
