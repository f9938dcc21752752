/* Trains two layers to tell for each row whether exactly one of its numbers is on. */
#include <velt/velt.h>

#include <stdio.h>
#include <stdlib.h>

enum { rows = 4, hidden = 8 };

typedef struct {
  size_t inputs, outputs;
  float weights[2 * hidden], bias[hidden];       /* the filter reads them here, so it sees every step */
  float weights_gradient[2 * hidden], bias_gradient[hidden];
  float result[rows * hidden], result_gradient[rows * hidden];
  VELTFilter filter;
} layer;

static VELTNDArrayDescriptor array(VELTDataLayout layout, size_t size0, size_t size1, float* data) {
  return (VELTNDArrayDescriptor){
    .layout = layout, .size = {size0, size1}, .data = data, .data_type = VELTDataTypeFloat32};
}

static int make(layer* l, size_t inputs, size_t outputs, VELTActivationFunction function) {
  *l = (layer){.inputs = inputs, .outputs = outputs};
  for (size_t i = 0; i < inputs * outputs; ++i) l->weights[i] = 2.0f * (float)rand() / (float)RAND_MAX - 1.0f;
  const fully_connected_layer_parameters parameters = {
    .i_desc = array(VELTDataLayoutVector, inputs, 0, NULL),
    .w_desc = array(VELTDataLayoutRowMajorMatrix, inputs, outputs, l->weights),
    .o_desc = array(VELTDataLayoutVector, outputs, 0, NULL),
    .bias = array(VELTDataLayoutVector, outputs, 0, l->bias),
    .activation = {.function = function}
  };
  const filter_parameters in_place = {.flags = VELTFlagsUseClientPtr};
  l->filter = VELTFilterCreateLayerFullyConnected(&parameters, &in_place);
  return l->filter ? 0 : -1;
}

static int forward(layer* l, const float* in) {
  return VELTFilterApplyBatch(l->filter, rows, in, l->inputs, l->result, l->outputs);
}

/* From the gradient of the result to those of weights, bias and, unless it is null, input; then a step downhill. */
static int learn(layer* l, const float* in, float* in_gradient, float rate) {
  const VELTNDArrayDescriptor to_in = array(VELTDataLayoutVector, l->inputs, 0, in_gradient);
  const VELTNDArrayDescriptor from_result = array(VELTDataLayoutVector, l->outputs, 0, l->result_gradient);
  const VELTNDArrayDescriptor to_weights =
    array(VELTDataLayoutRowMajorMatrix, l->inputs, l->outputs, l->weights_gradient);
  const VELTNDArrayDescriptor to_bias = array(VELTDataLayoutVector, l->outputs, 0, l->bias_gradient);
  const int failure =
    VELTFilterApplyBackwardBatch(l->filter, rows, in, l->inputs, in_gradient ? &to_in : NULL, l->inputs, l->result,
                                 l->outputs, &from_result, l->outputs, &to_weights, &to_bias);
  if (failure) return failure;
  for (size_t i = 0; i < l->inputs * l->outputs; ++i) l->weights[i] -= rate * l->weights_gradient[i];
  for (size_t i = 0; i < l->outputs; ++i) l->bias[i] -= rate * l->bias_gradient[i];
  return 0;
}

int main(void) {
  const float x[rows][2] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}}, expected[rows] = {0, 1, 1, 0};
  layer first, second;
  int failure = make(&first, 2, hidden, VELTActivationFunctionTanh) |
                make(&second, hidden, 1, VELTActivationFunctionSigmoid);
  float loss = 0;
  for (int step = 0; step <= 2000 && !failure; ++step) {
    failure = forward(&first, x[0]) || forward(&second, first.result);
    loss = 0;
    for (int i = 0; i < rows; ++i) {
      const float error = second.result_gradient[i] = second.result[i] - expected[i];
      loss += error * error / 2;
    }
    if (step % 500 == 0) printf("step %4d, loss %.5f\n", step, loss);
    failure = failure || learn(&second, first.result, first.result_gradient, 1) || learn(&first, x[0], NULL, 1);
  }
  for (int i = 0; i < rows && !failure; ++i) printf("  %g %g   %.2f\n", x[i][0], x[i][1], second.result[i]);
  VELTFilterDestroy(first.filter);
  VELTFilterDestroy(second.filter);
  return failure || loss > 0.01f;
}
