/* A long short-term memory that learns: layers upon layers, in one direction or both, with peepholes. */
#ifndef VELT_RECURRENT_H
#define VELT_RECURRENT_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Layouts of its tensors. Sizes are listed fastest first. */
enum {
  VELTDataLayoutMatrixPointerArray = 0x20100, /* weights, biases: pointers, one for each direction and layer */
  VELTDataLayoutSequenceMajor = 0x30001,      /* sequences: [features, batch, steps] */
  VELTDataLayoutBatchMajor = 0x30002          /* sequences: [features, steps, batch] */
};

/* Sizes and strides of 0 are filled in. Sizes have the order that is told here in first-major layouts, too, and rows have
   no gaps, whatever the first stride. D counts the directions, L the layers, H the units of a direction. A tensor without
   data is absent: a first state is zeros then, a result is not written. */
typedef struct lstm_descriptor {
  VELTNDArrayDescriptor data_desc;              /* [input_size, batch, steps]; of the output [H, D, batch, steps] */
  VELTNDArrayDescriptor hidden_desc, cell_state_desc;   /* [H, batch, D, L]: the first states; the last ones */
} lstm_descriptor;

/* Each unit has a row of weights. The rows of layer 0 meet the input, those of other layers the same direction of the
   layer below. */
typedef struct lstm_gate_parameters {
  VELTNDArrayDescriptor input_weights[2];       /* [input_size, H, D, 1] and [H, H, D, L - 1]; these follow the first
                                                   ones in memory when they have no data of their own */
  VELTNDArrayDescriptor recurrent_weights;      /* [H, H, D, L] */
  VELTNDArrayDescriptor peephole_weights;       /* [H, H, D, L], or absent */
  VELTNDArrayDescriptor bias;                   /* [H, D, L], or absent */
  VELTActivation activation;
} lstm_gate_parameters;

enum {
  VELTLSTMFlagBidirectional = 1,
  VELTLSTMFlagDefaultActivations = 2            /* sigmoid for the gates, tanh for candidate and hidden state */
};

typedef struct lstm_layer_parameters {
  uint64_t input_size, hidden_size;
  uint64_t batch_size, num_layers, seq_len;     /* 0 counts as 1 */
  float dropout;                                /* of what one layer hands to the next; both calls need a cache then.
                                                   VELTInitGumbel gives its seed */
  uint32_t lstm_flags;
  VELTNDArrayDescriptor batch_sizes_desc;       /* data: how many sequences each step still has, seq_len uint32. The
                                                   first number takes the place of batch_size: leave out sequences
                                                   without a step. The longest come first, and all keep their places to
                                                   the last step; behind its end, no result or gradient of a sequence
                                                   is written */
  lstm_descriptor input_descriptor, output_descriptor;
  lstm_gate_parameters input_gate, forget_gate, candidate_gate, output_gate;
  VELTActivation hidden_activation;             /* hidden state = output gate * activation(cell state) */
} lstm_layer_parameters;

/* A forward call may fill a cache of floats that the backward call reads; the capacity is in bytes, for
   `batch_size` sequences. */
VELT_API size_t VELTComputeLSTMTrainingCacheCapacity(const lstm_layer_parameters* layer);
VELT_API int VELTDirectApplyLSTMBatchTrainingCaching(const lstm_layer_parameters* layer,
                                                     const filter_parameters* parameters, void* training_cache,
                                                     size_t capacity);

/* `layer_delta` names the gradients: those of the results are read, those of the inputs, first states, weights and
   biases are written, and only that of the inputs can be added to what is there. Its numbers are ignored. Without a
   cache the forward pass is computed again. Where nothing is trained, last states may replace the first. */
VELT_API int VELTDirectApplyLSTMBatchBackward(const lstm_layer_parameters* layer,
                                              const lstm_layer_parameters* layer_delta,
                                              const filter_parameters* parameters, void* training_cache,
                                              size_t capacity);

/* What a step of a GRU does beside its products: the new state [n, batch] from the old one, whose place it may take,
   and the products for update gate, reset gate and candidate, [n, 3, batch] each. Sizes have this order in first-major
   layouts, too. fp32 or fp16; stride 0: packed. */
VELT_API int VELTFunctionGRUFusedGates(const VELTNDArrayDescriptor* output, const VELTNDArrayDescriptor* hidden_input,
                                       const VELTNDArrayDescriptor* input, const VELTNDArrayDescriptor* recurrent);

#ifdef __cplusplus
}
#endif
#endif
