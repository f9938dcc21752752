/* Trains a small convolutional network to tell images with upright stripes from those with level ones. */
#include "network.h"

#include <stdio.h>

/* These sizes depend on each other: a 3 x 3 kernel without padding turns 16 into 14, and pooling
   by 2 turns that into 7. Change `pooled` along with `side`. */
enum { images = 128, side = 16, kernels = 8, pooled = 7, classes = 2, steps = 60 };

/* The labels start as zeros and draw() sets a single 1 per image, so it must run only once. */
static float x[images][side][side], labels[images][classes];
static float maps[images][kernels][side - 2][side - 2], small[images][kernels][pooled][pooled], result[images][classes];
static float maps_gradient[images][kernels][side - 2][side - 2], small_gradient[images][kernels][pooled][pooled],
  result_gradient[images][classes];

/* For layers of images: width and height are equal, and the third size is the number of channels.
   The data may be null where a descriptor only tells a layer its shape. */
static VELTNDArrayDescriptor planes(size_t width, size_t channels, void* data) {
  VELTNDArrayDescriptor d = array(VELTDataLayoutImageCHW, width, width, data);
  d.size[2] = channels;
  return d;
}

/* Stripes of any place and strength under noise as strong as they are. */
static void draw(void) {
  for (int i = 0; i < images; ++i) {
    const int upright = rand() % 2, shift = rand() % 4;
    labels[i][upright] = 1;
    /* Upright stripes depend on the column, level ones on the row. They repeat every 4 pixels:
       with a shift of 1, positions 0 to 3 get 1, -1, -1, 1. The noise added is between -1 and 1. */
    for (int r = 0; r < side; ++r)
      for (int c = 0; c < side; ++c)
        x[i][r][c] =
            (((upright ? c : r) + shift) % 4 < 2 ? 1.0f : -1.0f) + 2.0f * (float)rand() / (float)RAND_MAX - 1.0f;
  }
}

int main(void) {
  const VELTRandomGenerator random = VELTCreateRandomGeneratorWithSeed(VELTRandomGeneratorMethodPCG32, 1, NULL);
  parameter p[4];                               /* kernels and their bias, weights and their bias */
  const size_t features = kernels * pooled * pooled;
  /* There are 9 weights per kernel, because the images have one channel. A deviation of 0 leaves
     the biases at 0. */
  int failure = make_parameter(&p[0], random, 9 * kernels, 0.3f) || make_parameter(&p[1], random, kernels, 0) ||
                make_parameter(&p[2], random, features * classes, 0.05f) || make_parameter(&p[3], random, classes, 0);
  VELTDestroyRandomGenerator(random);
  if (failure) return 1;
  draw();

  conv_layer_parameters convolution = {.i_desc = planes(side, 1, NULL),
                                       .w_desc = array(VELTDataLayoutConvolutionWeightsOIHW, 3, 3, p[0].values),
                                       .o_desc = planes(side - 2, kernels, NULL),
                                       .bias = vector(kernels, p[1].values),
                                       .activation = {.function = VELTActivationFunctionReLU}};
  /* array() sets only the first two sizes, the kernel's width and height. These are the input and
     output channels. */
  convolution.w_desc.size[2] = 1;
  convolution.w_desc.size[3] = kernels;
  const pooling_layer_parameters pool = {.i_desc = planes(side - 2, kernels, NULL),
                                         .o_desc = planes(pooled, kernels, NULL),
                                         .pooling_function = VELTPoolingFunctionMax,
                                         .kernel_width = 2, .kernel_height = 2, .stride_x = 2, .stride_y = 2};
  /* Takes the pooled maps as one flat vector of 8 * 7 * 7 = 392 numbers. It has no activation,
     because the loss applies softmax to the raw scores. */
  const fully_connected_layer_parameters connected = {
    .i_desc = vector(features, NULL),
    .w_desc = array(VELTDataLayoutRowMajorMatrix, features, classes, p[2].values),
    .o_desc = vector(classes, NULL),
    .bias = vector(classes, p[3].values)};
  const loss_layer_parameters entropy = {.function = VELTLossFunctionSoftmaxCrossEntropy,
                                         .i_desc = vector(classes, NULL),
                                         .o_desc = vector(1, NULL),
                                         .reduction = VELTLossReductionMean};
  /* Only the two layers with parameters need `in_place`. The others have nothing that learns. */
  const VELTFilter layers[] = {VELTFilterCreateLayerConvolution(&convolution, &in_place),
                               VELTFilterCreateLayerPooling(&pool, NULL),
                               VELTFilterCreateLayerFullyConnected(&connected, &in_place),
                               VELTFilterCreateLayerLoss(&entropy, NULL)};

  /* Distances between images in elements, not bytes: 256 for the input and 8 * 14 * 14 = 1568 for
     the maps. */
  const size_t one = side * side, wide = kernels * (side - 2) * (side - 2);
  /* The small maps have two descriptors for the same gradient: a flat one for the connected layer
     that writes it, and one with channels for the pooling layer that reads it. */
  const VELTNDArrayDescriptor to_result = vector(classes, result_gradient), to_small = vector(features, small_gradient),
                              from_small = planes(pooled, kernels, small_gradient),
                              to_maps = planes(side - 2, kernels, maps_gradient),
                              to_weights = array(VELTDataLayoutRowMajorMatrix, features, classes, p[2].gradient),
                              to_bias = vector(classes, p[3].gradient), to_kernel_bias = vector(kernels, p[1].gradient);
  /* Copies the layout and all four sizes of the kernels, so that only the address differs. */
  VELTNDArrayDescriptor to_kernels = convolution.w_desc;
  to_kernels.data = p[0].gradient;
  float loss = 0, right = 0;
  for (int step = 1; step <= steps && !failure; ++step) {
    /* The order matters: forward, loss, backward from the last layer to the first, then the
       update. Each backward call reads the gradient that the call before it wrote. The convolution
       gets no place for an input gradient, since nothing before it learns. The first failure skips
       the rest. */
    failure = VELTFilterApplyBatch(layers[0], images, x, one, maps, wide) ||
              VELTFilterApplyBatch(layers[1], images, maps, wide, small, features) ||
              VELTFilterApplyBatch(layers[2], images, small, features, result, classes) ||
              VELTLossFilterApplyBatch(layers[3], images, result, classes, labels, classes, NULL, 0, &loss, &to_result,
                                       classes) ||
              VELTFilterApplyBackwardBatch(layers[2], images, small, features, &to_small, features, result, classes,
                                           &to_result, classes, &to_weights, &to_bias) ||
              VELTPoolingFilterApplyBackwardBatch(layers[1], images, maps, wide, &to_maps, wide, small, features,
                                                  &from_small, features, NULL, NULL, 0) ||
              VELTFilterApplyBackwardBatch(layers[0], images, x, one, NULL, 0, maps, wide, &to_maps, wide, &to_kernels,
                                           &to_kernel_bias) ||
              learn(p, 4, step, 0.01f);
    right = 0;
    /* Adds 1 if the guess and the label agree. The results are from before this step's update. */
    for (int i = 0; i < images; ++i) right += (result[i][1] > result[i][0]) == (labels[i][1] > 0);
    right /= images;
    if (step == 1 || step % 10 == 0) printf("step %2d, loss %.3f, %3.0f %% right\n", step, loss, 100 * right);
  }
  /* There happen to be four layers and four parameters, so one loop serves both. A layer that
     reads its values in place goes before they are freed. */
  for (int i = 0; i < 4; ++i) VELTFilterDestroy(layers[i]), free(p[i].values);
  return failure || right < 0.95f;
}
