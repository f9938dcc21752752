/* LSTM layers with gradients: stacked, in one direction or both, with optional peepholes. And the gates of a GRU,
   without gradients. */
#ifndef VELT_RECURRENT_H
#define VELT_RECURRENT_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Layouts for the tensors of an LSTM. Sizes are listed from the contiguous dimension to the slowest. */
enum {
  VELTDataLayoutMatrixPointerArray = 0x20100, /* weights, biases: an array of pointers, one per direction and layer */
  VELTDataLayoutSequenceMajor = 0x30001,      /* sequences: [features, batch, steps] */
  VELTDataLayoutBatchMajor = 0x30002          /* sequences: [features, steps, batch] */
};

/* Sizes and strides may be 0: the library infers them from lstm_layer_parameters, for contiguous tensors. In this
   header, size[0] is always the contiguous dimension, even in FirstMajor layouts, and stride[0] is ignored. D is the
   number of directions, L of layers, H of units per direction. A tensor with null data is absent: an initial state is
   then zero, and an output is not written. */
typedef struct lstm_descriptor {
  VELTNDArrayDescriptor data_desc;              /* [input_size, batch, steps]; in output_descriptor [H, D, batch,
                                                   steps], but H * D features in a layout for sequences */
  VELTNDArrayDescriptor hidden_desc, cell_state_desc;   /* [H, batch, D, L]: initial states in input_descriptor, final
                                                           states in output_descriptor */
} lstm_descriptor;

/* The parameters of one gate. Each unit has a row of weights. In layer 0 they multiply the input, in later layers the
   output of the previous layer in the same direction. */
typedef struct lstm_gate_parameters {
  VELTNDArrayDescriptor input_weights[2];       /* [0] is [input_size, H, D, 1] for layer 0, [1] is [H, H, D, L - 1] for
                                                   later layers. If the data of [1] is null, its weights follow those of
                                                   [0] in memory */
  VELTNDArrayDescriptor recurrent_weights;      /* [H, H, D, L] */
  VELTNDArrayDescriptor peephole_weights;       /* [H, H, D, L], or absent */
  VELTNDArrayDescriptor bias;                   /* [H, D, L], or absent */
  VELTActivation activation;
} lstm_gate_parameters;

enum {
  VELTLSTMFlagBidirectional = 1,
  VELTLSTMFlagDefaultActivations = 2            /* sigmoid for the gates, tanh for candidate and hidden state. Without
                                                   this flag, set each activation: 0 is the identity */
};

typedef struct lstm_layer_parameters {
  uint64_t input_size, hidden_size;
  uint64_t batch_size, num_layers, seq_len;     /* 0 counts as 1 */
  float dropout;                                /* rate of dropout between layers, seeded by VELTInitGumbel. Forward and
                                                   backward calls then need a training cache */
  uint32_t lstm_flags;
  VELTNDArrayDescriptor batch_sizes_desc;       /* for sequences of different lengths: `data` has seq_len values of type
                                                   uint32, the number of sequences that have each step: {3, 3, 1, 0} for
                                                   the lengths 3, 2 and 2. The first value replaces batch_size, so leave
                                                   out empty sequences. The longest sequences come first. Each sequence
                                                   keeps its index in the batch at all steps; results and gradients
                                                   after its end are not written. Its final states are those after its
                                                   own last step */
  lstm_descriptor input_descriptor, output_descriptor;
  lstm_gate_parameters input_gate, forget_gate, candidate_gate, output_gate;
  VELTActivation hidden_activation;             /* hidden state = output gate * activation(cell state) */
} lstm_layer_parameters;

/* VELTDirectApplyLSTMBatchTrainingCaching runs an LSTM, and returns 0 on success. It reads inputs from the data of the
   descriptors in `layer`, and writes outputs there. `training_cache` is null, or receives the intermediate results that
   the backward call reads. VELTComputeLSTMTrainingCacheCapacity returns the size in bytes of this cache for
   `batch_size` sequences: set this field, even if batch_sizes_desc replaces it in other calls. */
VELT_API size_t VELTComputeLSTMTrainingCacheCapacity(const lstm_layer_parameters* layer);
VELT_API int VELTDirectApplyLSTMBatchTrainingCaching(const lstm_layer_parameters* layer,
                                                     const filter_parameters* parameters, void* training_cache,
                                                     size_t capacity);

/* Computes gradients, and returns 0 on success. `layer` is that of the forward call. `layer_delta` has descriptors of
   the gradients in place of the tensors; other fields are ignored. Gradients of the output and of final states are
   read, those of the input, initial states, weights and biases are written. Only the gradient of the input can be
   accumulated. Without a cache, the forward pass is computed again.
   If a backward call follows, final states must not alias the initial states in the forward call. */
VELT_API int VELTDirectApplyLSTMBatchBackward(const lstm_layer_parameters* layer,
                                              const lstm_layer_parameters* layer_delta,
                                              const filter_parameters* parameters, void* training_cache,
                                              size_t capacity);

/* Computes the element-wise part of a step of PyTorch's GRU. `output`, the new state, may alias `hidden_input`, the old
   state; their sizes are [n, batch]. `input` and `recurrent` are the matrix products of the input and of the old state,
   plus biases, [n, 3, batch], for update gate, reset gate and candidate. FirstMajor layouts list the sizes in this order
   as well. Elements are fp32 or fp16; stride 0 stands for that of a contiguous tensor. Returns 0 on success. */
VELT_API int VELTFunctionGRUFusedGates(const VELTNDArrayDescriptor* output, const VELTNDArrayDescriptor* hidden_input,
                                       const VELTNDArrayDescriptor* input, const VELTNDArrayDescriptor* recurrent);

#ifdef __cplusplus
}
#endif
#endif
