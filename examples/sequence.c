/* Trains an LSTM to add up the numbers of a sequence that come with a mark, and prints how far off it is, squared. */
#include "network.h"

#include <stdio.h>

enum { features = 2, length = 12, sequences = 64, hidden = 24, steps = 600 };
/* The last name counts the others, so it serves as an array size. */
enum { input_weights, recurrent_weights, biases, kinds };

/* The first index is the gate, in the order of `records` in describe(): input, forget, candidate,
   output. */
static parameter gates[4][kinds], reader[2];
/* Time comes first, then the sequence, to match the sequence-major layout that describe() gives
   the input. */
static float x[length][sequences][features], sums[sequences];
static float state[sequences][hidden], state_gradient[sequences][hidden];
static float result[sequences], result_gradient[sequences];

/* The layer with its parameters' values, or the same for their gradients. The layout and the sizes of the arrays are 0,
   because they follow from the sizes of the layer. */
static lstm_layer_parameters describe(int gradients, float (*last_state)[hidden]) {
  lstm_layer_parameters layer = {.input_size = features,
                                 .hidden_size = hidden,
                                 .batch_size = sequences,
                                 .seq_len = length,
                                 .lstm_flags = VELTLSTMFlagDefaultActivations,
                                 .output_descriptor.hidden_desc = array(0, 0, 0, last_state)};
  /* This order gives the indices of `gates` their meaning. main() relies on index 1 being the
     forget gate. */
  lstm_gate_parameters* const records[] = {&layer.input_gate, &layer.forget_gate, &layer.candidate_gate,
                                           &layer.output_gate};
  for (int g = 0; g < 4; ++g) {
    float* data[kinds];
    for (int k = 0; k < kinds; ++k) data[k] = gradients ? gates[g][k].gradient : gates[g][k].values;
    records[g]->input_weights[0] = array(0, 0, 0, data[input_weights]);
    records[g]->recurrent_weights = array(0, 0, 0, data[recurrent_weights]);
    records[g]->bias = array(0, 0, 0, data[biases]);
  }
  /* The record for gradients has no input array, since nothing before the layer learns. */
  if (!gradients) layer.input_descriptor.data_desc = array(VELTDataLayoutSequenceMajor, 0, 0, x);
  return layer;
}

/* Two numbers of each sequence are marked. */
static int make_sequences(VELTRandomGenerator random) {
  static float numbers[length][sequences], places[2][sequences];
  const VELTNDArrayDescriptor all = vector(length * sequences, numbers), marks = vector(2 * sequences, places);
  const int failure =
      VELTRandomFillUniformFloat(random, &all, 0, 1) || VELTRandomFillUniformFloat(random, &marks, 0, length / 2);
  for (int i = 0; i < sequences; ++i) {
    /* One mark falls into each half, so the two never coincide. Drawn places of 3.7 and 0.2 mark
       steps 3 and 6 + 0 = 6. The remainder keeps the index in its half even if a draw is exactly
       6. */
    const int marked[] = {(int)places[0][i] % (length / 2), length / 2 + (int)places[1][i] % (length / 2)};
    sums[i] = numbers[marked[0]][i] + numbers[marked[1]][i];
    for (int t = 0; t < length; ++t) {
      /* The first feature is the number, the second is 1 at a marked step and 0 elsewhere. */
      x[t][i][0] = numbers[t][i];
      x[t][i][1] = t == marked[0] || t == marked[1];
    }
  }
  return failure;
}

int main(void) {
  const VELTRandomGenerator random = VELTCreateRandomGeneratorWithSeed(VELTRandomGeneratorMethodPCG32, 1, NULL);
  /* The reader turns the last hidden state into one number, by 24 weights and a bias. */
  int failure = make_parameter(&reader[0], random, hidden, 0.3f) || make_parameter(&reader[1], random, 1, 0);
  for (int g = 0; g < 4; ++g)
    failure = failure || make_parameter(&gates[g][input_weights], random, features * hidden, 0.3f) ||
              make_parameter(&gates[g][recurrent_weights], random, hidden * hidden, 0.2f) ||
              make_parameter(&gates[g][biases], random, hidden, 0);
  /* With a sigmoid, a bias of 1 opens the forget gate to about 0.73 instead of 0.5, so that less
     of the cell's state fades over the 12 steps. */
  for (int i = 0; i < hidden && !failure; ++i) gates[1][biases].values[i] = 1;            /* remember, to begin with */

  /* The two records share their sizes but not their arrays: the first leads to the values and the
     last state, the second to the gradients of both. */
  const lstm_layer_parameters layer = describe(0, state), gradients = describe(1, state_gradient);
  /* The forward call fills this cache and the backward call of the same step reads it, so nothing
     may overwrite it between them. */
  const size_t capacity = VELTComputeLSTMTrainingCacheCapacity(&layer);
  void* const cache = malloc(capacity);
  const fully_connected_layer_parameters read = {
      .i_desc = vector(hidden, NULL),
      .w_desc = array(VELTDataLayoutRowMajorMatrix, hidden, 1, reader[0].values),
      .o_desc = vector(1, NULL),
      .bias = vector(1, reader[1].values)};
  const VELTFilter last = VELTFilterCreateLayerFullyConnected(&read, &in_place);
  const VELTNDArrayDescriptor to_state = vector(hidden, state_gradient), from_result = vector(1, result_gradient),
                              to_weights = array(VELTDataLayoutRowMajorMatrix, hidden, 1, reader[0].gradient),
                              to_bias = vector(1, reader[1].gradient);
  float error = 1;
  for (int step = 1; step <= steps && !failure; ++step) {
    /* Every step draws new sequences, so the error is measured on numbers that the network hasn't
       been trained on. */
    failure = make_sequences(random) || VELTDirectApplyLSTMBatchTrainingCaching(&layer, NULL, cache, capacity) ||
              VELTFilterApplyBatch(last, sequences, state, hidden, result, 1);
    float sum = 0;
    for (int i = 0; i < sequences; ++i) {
      /* The derivative of the mean square error by each result. If a result is 1.5 and the sum is
         1, this is 2 * 0.5 / 64, about 0.016. */
      result_gradient[i] = 2 * (result[i] - sums[i]) / sequences;
      sum += (result[i] - sums[i]) * (result[i] - sums[i]);
    }
    error = sum / sequences;
    /* The reader's backward call writes `state_gradient`, from which the LSTM's backward call
       starts, so they can't be swapped. An earlier failure skips them all, and the error computed
       above then doesn't matter. */
    failure = failure ||
              VELTFilterApplyBackwardBatch(last, sequences, state, hidden, &to_state, hidden, result, 1, &from_result,
                                           1, &to_weights, &to_bias) ||
              VELTDirectApplyLSTMBatchBackward(&layer, &gradients, NULL, cache, capacity) ||
              learn(reader, 2, step, 0.01f);
    for (int g = 0; g < 4 && !failure; ++g) failure = learn(gates[g], kinds, step, 0.01f);
    if (step == 1 || step % 100 == 0) printf("step %3d, mean square error %.4f\n", step, error);
  }
  VELTDestroyRandomGenerator(random);
  VELTFilterDestroy(last);
  free(cache);
  /* Runs through 4 gates of 3 parameters: 7, for example, is gate 2, parameter 1. */
  for (int i = 0; i < 12; ++i) free(gates[i / kinds][i % kinds].values);
  free(reader[0].values), free(reader[1].values);
  /* Succeeds only if the last step's mean square error is at most 0.01. */
  return failure || error > 0.01f;
}
