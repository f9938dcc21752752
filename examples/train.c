/* Trains two layers to tell points inside a ring from those around it, and prints how often they are right. */
#include "network.h"

#include <stdio.h>

enum { points = 512, hidden = 32, classes = 2, steps = 300 };

typedef struct {
  size_t inputs, outputs;
  /* First the weights, inputs times outputs of them, then one bias per output. */
  parameter weights_and_bias[2];
  VELTFilter filter;
} layer;

static layer first, second;
/* The data goes from `activity` through dropout to `kept` and then to `result`. Each has an array
   of the same shape for its gradient, filled in the opposite order. */
static float activity[points][hidden], kept[points][hidden], result[points][classes];
static float kept_gradient[points][hidden], activity_gradient[points][hidden], result_gradient[points][classes];

/* Gives a layer its parameters and a filter that reads them in place. Returns 0, or -1 if either
   can't be made. */
static int make(layer* l, VELTRandomGenerator random, size_t inputs, size_t outputs, VELTActivationFunction function) {
  /* The array is part of the layer, so this pointer stays valid when the next line resets the
     whole struct. */
  parameter* const p = l->weights_and_bias;
  *l = (layer){.inputs = inputs, .outputs = outputs};
  if (make_parameter(&p[0], random, inputs * outputs, 0.5f) || make_parameter(&p[1], random, outputs, 0)) return -1;
  const fully_connected_layer_parameters parameters = {
    .i_desc = vector(inputs, NULL),
    .w_desc = array(VELTDataLayoutRowMajorMatrix, inputs, outputs, p[0].values),
    .o_desc = vector(outputs, NULL),
    .bias = vector(outputs, p[1].values),
    .activation = {.function = function}
  };
  l->filter = VELTFilterCreateLayerFullyConnected(&parameters, &in_place);
  return l->filter ? 0 : -1;
}

/* From the gradient of the output to those of weights, bias and, unless it is null, input. */
static int backward(layer* l, const void* in, void* in_gradient, const void* out, void* out_gradient) {
  const VELTNDArrayDescriptor to_in = vector(l->inputs, in_gradient), from_out = vector(l->outputs, out_gradient);
  const VELTNDArrayDescriptor to_weights =
    array(VELTDataLayoutRowMajorMatrix, l->inputs, l->outputs, l->weights_and_bias[0].gradient);
  const VELTNDArrayDescriptor to_bias = vector(l->outputs, l->weights_and_bias[1].gradient);
  /* The strides are the layers' own widths, so the points must lie next to each other in all
     arrays. A null input gradient passes on a null descriptor, which leaves that gradient out. */
  return VELTFilterApplyBackwardBatch(l->filter, points, in, l->inputs, in_gradient ? &to_in : NULL, l->inputs, out,
                                      l->outputs, &from_out, l->outputs, &to_weights, &to_bias);
}

/* Reads the shared `result`, so it judges the latest forward pass. Equal scores count as a guess
   of class 0. */
static float accuracy(const float (*labels)[classes]) {
  int right = 0;
  for (int i = 0; i < points; ++i) right += (result[i][1] > result[i][0]) == (labels[i][1] > labels[i][0]);
  return (float)right / points;
}

int main(void) {
  static float x[points][2], labels[points][classes];
  const VELTRandomGenerator random = VELTCreateRandomGeneratorWithSeed(VELTRandomGeneratorMethodPCG32, 1, NULL);
  /* Fills both coordinates of all points as one flat vector of 1024 numbers. */
  const VELTNDArrayDescriptor all_points = vector(2 * points, x);
  int failure = VELTRandomFillUniformFloat(random, &all_points, -1, 1) ||
                make(&first, random, 2, hidden, VELTActivationFunctionTanh) ||
                make(&second, random, hidden, classes, VELTActivationFunctionIdentity);
  VELTDestroyRandomGenerator(random);
  /* The comparison is the index: 1 inside the circle, 0 outside. The point (0.5, 0.5) lies on the
     edge and gets class 0. The circle covers about 39 % of the square, so always guessing
     "outside" would be right about 61 % of the time. */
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
    /* Forward through three filters, then the loss, then backward in reverse order and the
       updates. The backward call for dropout gets neither input nor output, so it depends on what
       the filter kept from the forward call of the same step. The first layer needs no input
       gradient, because the points don't learn. */
    failure =
        VELTFilterApplyBatch(first.filter, points, x, 2, activity, hidden) ||
        VELTFilterApplyBatch(drop, points, activity, hidden, kept, hidden) ||
        VELTFilterApplyBatch(second.filter, points, kept, hidden, result, classes) ||
        VELTLossFilterApplyBatch(loss, points, result, classes, labels, classes, NULL, 0, &mean, &to_result, classes) ||
        backward(&second, kept, kept_gradient, result, result_gradient) ||
        VELTFilterApplyBackwardBatch(drop, points, NULL, 0, &to_activity, hidden, NULL, 0, &from_kept, hidden, NULL,
                                     NULL) ||
        backward(&first, x, NULL, activity, activity_gradient) || learn(first.weights_and_bias, 2, step, 0.01f) ||
              learn(second.weights_and_bias, 2, step, 0.01f);
    /* These results come from before the update and with dropout at work. The cast is there
       because C doesn't add this inner const by itself. */
    right = accuracy((const float (*)[classes])labels);
    if (step == 1 || step % 50 == 0) printf("step %3d, loss %.3f, %3.0f %% right\n", step, mean, 100 * right);
  }
  /* Pairs four filters with four parameters. The first layer's parameters go in rounds 0 and 1,
     the second's in rounds 2 and 3, so each filter is destroyed before the values it reads are
     freed. */
  for (int i = 0; i < 4; ++i) {
    VELTFilterDestroy((VELTFilter[]){first.filter, second.filter, drop, loss}[i]);
    free((i < 2 ? first : second).weights_and_bias[i % 2].values);
  }
  /* The limit of 85 % is well above what guessing a single class would reach. */
  return failure || right < 0.85f;
}
