/* Trains two layers to tell points inside a ring from those around it, and prints how often they are right. */
#include <velt/velt.h>

#include <stdio.h>

enum { points = 512, hidden = 32, classes = 2, steps = 300 };

typedef struct {
  size_t inputs, outputs;
  float weights[hidden * hidden], bias[hidden];        /* the filter reads them here, so it sees every step */
  float weights_gradient[hidden * hidden], bias_gradient[hidden];
  float moments[2][hidden * hidden], bias_moments[2][hidden];
  VELTFilter filter;
} layer;

static layer first, second;
static float activity[points][hidden], kept[points][hidden], result[points][classes];
static float kept_gradient[points][hidden], activity_gradient[points][hidden], result_gradient[points][classes];

static VELTNDArrayDescriptor array(VELTDataLayout layout, size_t size0, size_t size1, void* data) {
  return (VELTNDArrayDescriptor){
    .layout = layout, .size = {size0, size1}, .data = data, .data_type = VELTDataTypeFloat32};
}
static VELTNDArrayDescriptor vector(size_t size, void* data) { return array(VELTDataLayoutVector, size, 0, data); }

static int make(layer* l, VELTRandomGenerator random, size_t inputs, size_t outputs, VELTActivationFunction function) {
  l->inputs = inputs;
  l->outputs = outputs;
  const VELTNDArrayDescriptor weights = vector(inputs * outputs, l->weights);
  const fully_connected_layer_parameters parameters = {
    .i_desc = vector(inputs, NULL),
    .w_desc = array(VELTDataLayoutRowMajorMatrix, inputs, outputs, l->weights),
    .o_desc = vector(outputs, NULL),
    .bias = vector(outputs, l->bias),
    .activation = {.function = function}
  };
  const filter_parameters in_place = {.flags = VELTFlagsUseClientPtr};
  l->filter = VELTFilterCreateLayerFullyConnected(&parameters, &in_place);
  return VELTRandomFillNormalFloat(random, &weights, 0, 0.5f) || !l->filter;
}

/* From the gradient of the output to those of weights, bias and, unless it is null, input. */
static int backward(layer* l, const void* in, void* in_gradient, const void* out, void* out_gradient) {
  const VELTNDArrayDescriptor to_in = vector(l->inputs, in_gradient), from_out = vector(l->outputs, out_gradient);
  const VELTNDArrayDescriptor to_weights =
    array(VELTDataLayoutRowMajorMatrix, l->inputs, l->outputs, l->weights_gradient);
  const VELTNDArrayDescriptor to_bias = vector(l->outputs, l->bias_gradient);
  return VELTFilterApplyBackwardBatch(l->filter, points, in, l->inputs, in_gradient ? &to_in : NULL, l->inputs, out,
                                      l->outputs, &from_out, l->outputs, &to_weights, &to_bias);
}

static int learn(layer* l, int step) {
  const size_t sizes[] = {l->inputs * l->outputs, l->outputs};
  float *const values[] = {l->weights, l->bias}, *const gradients[] = {l->weights_gradient, l->bias_gradient};
  float *const moments[] = {l->moments[0], l->bias_moments[0], l->moments[1], l->bias_moments[1]};
  VELTNDArrayDescriptor all[8], *parameters[2], *accumulators[4];
  const VELTNDArrayDescriptor* slopes[2];
  for (int i = 0; i < 4; ++i) {
    all[i] = vector(sizes[i % 2], i < 2 ? values[i] : gradients[i - 2]);
    all[4 + i] = vector(sizes[i % 2], moments[i]);
    accumulators[i] = &all[4 + i];
  }
  for (int i = 0; i < 2; ++i) parameters[i] = &all[i], slopes[i] = &all[2 + i];
  const optimizer_adam_fields adam = {
    .learning_rate = 0.01f, .beta1 = 0.9f, .beta2 = 0.999f, .time_step = (float)step, .epsilon = 1e-8f,
    .gradient_scale = 1};
  return VELTOptimizerStep(VELTOptimizerFunctionAdam, &adam, 2, parameters, slopes, accumulators);
}

static float accuracy(const float (*labels)[classes]) {
  int right = 0;
  for (int i = 0; i < points; ++i) right += (result[i][1] > result[i][0]) == (labels[i][1] > labels[i][0]);
  return (float)right / points;
}

int main(void) {
  static float x[points][2], labels[points][classes];
  const VELTRandomGenerator random = VELTCreateRandomGeneratorWithSeed(VELTRandomGeneratorMethodPCG32, 1, NULL);
  const VELTNDArrayDescriptor all_points = vector(2 * points, x);
  int failure = VELTRandomFillUniformFloat(random, &all_points, -1, 1) ||
                make(&first, random, 2, hidden, VELTActivationFunctionTanh) ||
                make(&second, random, hidden, classes, VELTActivationFunctionIdentity);
  VELTDestroyRandomGenerator(random);
  for (int i = 0; i < points; ++i) labels[i][x[i][0] * x[i][0] + x[i][1] * x[i][1] < 0.5f] = 1;

  const dropout_layer_parameters dropout = {
      .i_desc = vector(hidden, NULL), .o_desc = vector(hidden, NULL), .rate = 0.1f};
  const loss_layer_parameters entropy = {.function = VELTLossFunctionSoftmaxCrossEntropy,
                                         .i_desc = vector(classes, NULL),
                                         .o_desc = vector(1, NULL),
                                         .reduction = VELTLossReductionMean};
  const VELTFilter drop = VELTFilterCreateLayerDropout(&dropout, NULL),
                   loss = VELTFilterCreateLayerLoss(&entropy, NULL);
  const VELTNDArrayDescriptor to_result = vector(classes, result_gradient), from_kept = vector(hidden, kept_gradient),
                              to_activity = vector(hidden, activity_gradient);
  float mean = 0, right = 0;
  for (int step = 1; step <= steps && !failure; ++step) {
    failure =
        VELTFilterApplyBatch(first.filter, points, x, 2, activity, hidden) ||
        VELTFilterApplyBatch(drop, points, activity, hidden, kept, hidden) ||
        VELTFilterApplyBatch(second.filter, points, kept, hidden, result, classes) ||
        VELTLossFilterApplyBatch(loss, points, result, classes, labels, classes, NULL, 0, &mean, &to_result, classes) ||
        backward(&second, kept, kept_gradient, result, result_gradient) ||
        VELTFilterApplyBackwardBatch(drop, points, NULL, 0, &to_activity, hidden, NULL, 0, &from_kept, hidden, NULL,
                                     NULL) ||
        backward(&first, x, NULL, activity, activity_gradient) || learn(&first, step) || learn(&second, step);
    right = accuracy((const float (*)[classes])labels);
    if (step == 1 || step % 50 == 0) printf("step %3d, loss %.3f, %3.0f %% right\n", step, mean, 100 * right);
  }
  for (int i = 0; i < 4; ++i) VELTFilterDestroy((VELTFilter[]){first.filter, second.filter, drop, loss}[i]);
  return failure || right < 0.9f;
}
