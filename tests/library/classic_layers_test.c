/* Uses the library from C: creates, applies and frees classic layers, computes their gradients, and runs the models of
   the examples. All results must have the same bits if the program has set another floating-point environment: another
   rounding mode, or exceptions that end the program. */
#define _GNU_SOURCE                     /* feenableexcept */
#include <velt/velt.h>

#include <fenv.h>
#include <glob.h>
#include <math.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static int failures = 0;

/* The results in the default floating-point environment, their number, and the index of the next result. */
static float reference_results[200];
/* next_result returns to 0 in each pass of main, while reference_count keeps the length of the
   first pass. The layers take 52 of the 200 places and each model takes 8, so there is room for 18
   models. */
static size_t reference_count = 0, next_result = 0;

/* The first pass stores results and the later ones compare with them, so all passes must make the
   same calls in the same order and with the same sizes. If the first call has two floats, both
   counters become 2; in the next pass next_result is 2 again, not above reference_count, so memcmp
   runs. It also tells -0 from +0. */
static void expect_same_bits(const char* what, const float* actual, size_t n) {
  float* const reference = reference_results + next_result;
  next_result += n;
  if (next_result > reference_count) {
    memcpy(reference, actual, n * sizeof *actual);
    reference_count = next_result;
  } else if (memcmp(reference, actual, n * sizeof *actual) != 0) {
    printf("%s: other bits where the program rounds by mode %d\n", what, fegetround());
    ++failures;
  }
}

/* The tolerance is for the numbers written in the tests; between passes expect_same_bits permits
   no difference. The negated <= counts a NaN as a failure, too. */
static void expect(const char* what, const float* actual, const float* expected, size_t n) {
  for (size_t i = 0; i < n; ++i)
    if (!(fabsf(actual[i] - expected[i]) <= 1e-5f)) {
      printf("%s: element %zu is %g instead of %g\n", what, i, (double)actual[i], (double)expected[i]);
      ++failures;
    }
  expect_same_bits(what, actual, n);
}

static void expect_status(const char* what, int actual, int expected) {
  if (actual != expected) printf("%s answers %d instead of %d\n", what, actual, expected), ++failures;
}

/* Flags and strides stay 0. The cast removes const because the field also serves for gradients,
   which the library writes. data is NULL where a descriptor gives only a shape. */
static VELTNDArrayDescriptor tensor(VELTDataLayout layout, size_t a, size_t b, const float* data) {
  VELTNDArrayDescriptor d = {.layout = layout, .size = {a, b}, .data_type = VELTDataTypeFloat32};
  d.data = (void*)data;
  return d;
}

static VELTNDArrayDescriptor vector(size_t n, const float* data) { return tensor(VELTDataLayoutVector, n, 0, data); }

static void fully_connected(void) {
  const float w[] = {1, 2, 3, 4, 5, 6}, bias[] = {1, -20}, x[] = {1, 0, 1};
  const fully_connected_layer_parameters layer = {.i_desc = vector(3, NULL),
                                                  .w_desc = tensor(VELTDataLayoutRowMajorMatrix, 3, 2, w),
                                                  .o_desc = vector(2, NULL),
                                                  .bias = vector(2, bias),
                                                  .activation = {.function = VELTActivationFunctionReLU}};
  /* Output 0 is 1 + 3 + 1 = 5. Output 1 is 4 + 6 - 20 = -10, which ReLU turns into 0. */
  VELTFilter filter = VELTFilterCreateLayerFullyConnected(&layer, NULL);
  float y[2];
  expect_status("fully connected", VELTFilterApply(filter, x, y), 0);
  expect("y", y, (const float[]){5, 0}, 2);

  const float y_delta[] = {2, 2};
  float x_delta[3], w_delta[6], bias_delta[2];
  const VELTNDArrayDescriptor out = vector(2, y_delta), in = vector(3, x_delta), b = vector(2, bias_delta),
                              weights = tensor(VELTDataLayoutRowMajorMatrix, 3, 2, w_delta);
  /* ReLU blocks output 1, so only output 0 passes its gradient of 2 back: 2 * (1, 2, 3) to x, 2 *
     x to the first row of weights, and 2 to its bias. */
  expect_status("its gradients", VELTFilterApplyBackwardBatch(filter, 1, x, 0, &in, 0, y, 0, &out, 0, &weights, &b), 0);
  expect("gradient of x", x_delta, (const float[]){2, 4, 6}, 3);
  expect("gradient of the weights", w_delta, (const float[]){2, 0, 2, 0, 0, 0}, 6);
  expect("gradient of the bias", bias_delta, (const float[]){2, 0}, 2);

  /* A filter must answer -1 to calls that don't fit its kind. */
  expect_status("a call for another family", VELTNormalizationFilterApplyBatch(filter, 1, x, 0, y, 0, false), -1);
  expect_status("a call for two inputs", VELTFilterApplyTwoInput(filter, x, x, y), -1);
  VELTFilterDestroy(filter);
}

/* Creates a layer in memory of the caller, after measuring how much it needs. */
static void preallocated_memory(void) {
  const float w[] = {1, 2, 3, 4}, x[] = {1, 2};
  const fully_connected_layer_parameters layer = {
      .i_desc = vector(2, NULL), .w_desc = tensor(VELTDataLayoutRowMajorMatrix, 2, 2, w), .o_desc = vector(2, NULL)};
  /* memory[0] is for the layer, memory[1] for its calls. With measure_only, the need is recorded
     in used, and creation returns NULL, which is the expected answer here. */
  prealloc_arena memory[2] = {{.measure_only = true}, {.measure_only = true}};
  const preallocated_filter_parameters parameters = {
      .base = {.flags = VELTFlagsPreallocatedMemory}, .memory_count = 2, .memory = memory};
  expect_status("a measured layer", VELTFilterCreateLayerFullyConnected(&layer, &parameters.base) != NULL, 0);
  /* The need of a call is known only once there is a filter, so its block gets 1 MiB in advance,
     while the layer's block has exactly the measured size. */
  void* const blocks[2] = {malloc(memory[0].used), malloc(1 << 20)};
  /* The capacity is read from the old arena before the assignment replaces it. memory[1] still
     measures, so the first call below only finds out its need. */
  memory[0] = (prealloc_arena){.base = blocks[0], .capacity = memory[0].used};
  VELTFilter filter = VELTFilterCreateLayerFullyConnected(&layer, &parameters.base);
  float y[2] = {0};
  expect_status("a measured call", VELTFilterApply(filter, x, y), 0);
  /* The filter must see this change, which comes after its creation, so memory has to live as long
     as the filter. */
  memory[1] = (prealloc_arena){.base = blocks[1], .capacity = memory[1].used};
  expect_status("a call in the caller's memory", VELTFilterApply(filter, x, y), 0);
  expect("y in the caller's memory", y, (const float[]){5, 11}, 2);
  VELTFilterDestroy(filter);
  /* The layer lies in blocks[0], so the filter must be destroyed first. */
  for (int i = 0; i < 2; ++i) free(blocks[i]);
}

static void contraction(void) {
  const tensor_contraction_layer_parameters layer = {"a_i, b_i -> c_", 1, 0, vector(3, NULL), vector(3, NULL),
                                                     vector(1, NULL)};
  VELTFilter filter = VELTFilterCreateLayerTensorContraction(&layer, NULL);
  /* The result is 4 + 10 + 18 = 32. The variable one holds 2, the gradient of c, so the gradient
     of a is 2 * b. */
  const float a[] = {1, 2, 3}, b[] = {4, 5, 6}, one = 2;
  float c, a_delta[3], b_delta[3] = {1, 1, 1};
  expect_status("contraction", VELTFilterApplyTwoInput(filter, a, b, &c), 0);
  expect("a b", &c, (const float[]){32}, 1);
  VELTNDArrayDescriptor a_desc = vector(3, a_delta), b_desc = vector(3, b_delta), c_desc = vector(1, &one);
  /* With this flag the gradient is added to what b_delta holds: 1 + 2 * (1, 2, 3) = (3, 5, 7).
     a_delta has no initial values and is overwritten. */
  b_desc.flags = VELTNDArrayFlagBackpropAccumulate;
  expect_status("its gradients",
                VELTFilterApplyBackwardTwoInputBatch(filter, 1, a, 0, &a_desc, 0, b, 0, &b_desc, 0, &c, 0, &c_desc, 0,
                                                     NULL, NULL), 0);
  expect("gradient of a", a_delta, (const float[]){8, 10, 12}, 3);
  expect("gradient of b", b_delta, (const float[]){3, 5, 7}, 3);
  VELTFilterDestroy(filter);
}

static void activation(void) {
  const activation_layer_parameters layer = {.input_desc = vector(3, NULL),
                                             .output_desc = vector(3, NULL),
                                             .activation = {.function = VELTActivationFunctionSoftmax}};
  VELTFilter filter = VELTFilterCreateLayerActivation(&layer, NULL);
  const float x[] = {2, 2, 2}, third = 1.0f / 3;
  float y[3], x_delta[3];
  expect_status("softmax", VELTFilterApply(filter, x, y), 0);
  expect("softmax of equal numbers", y, (const float[]){third, third, third}, 3);
  const VELTNDArrayDescriptor in = vector(3, x_delta), out = vector(3, (const float[]){3, 0, 0});
  /* The gradient needs y but not x, which is therefore NULL. An element is y * (delta - sum of y *
     delta): 1/3 * (3 - 1) = 2/3 for the first and 1/3 * (0 - 1) = -1/3 for the others. */
  expect_status("its gradient", VELTFilterApplyBackwardBatch(filter, 1, NULL, 0, &in, 0, y, 0, &out, 0, NULL, NULL), 0);
  expect("gradient of x", x_delta, (const float[]){2 * third, -third, -third}, 3);
  VELTFilterDestroy(filter);
}

/* y = relu(x * w) with one w for the whole batch. */
static void arithmetic(void) {
  const arithmetic_binary_fields operands = {vector(2, NULL), VELTSample,      vector(2, NULL),
                                             VELTTrainable,   vector(2, NULL), VELTSample};
  const arithmetic_layer_parameters layer = {VELTArithmeticMul, &operands, {.function = VELTActivationFunctionReLU}};
  VELTFilter filter = VELTFilterCreateLayerArithmetic(&layer, NULL);
  const float x[] = {1, 2, 3, -4}, w[] = {5, 6};
  const void* in[] = {x, w};
  const size_t strides[] = {2, 2};
  float y[4];
  expect_status("arithmetic", VELTArithmeticFilterApplyBatch(filter, 2, 2, in, strides, y, 2), 0);
  expect("relu(x w)", y, (const float[]){5, 12, 15, 0}, 4);
  const float y_delta[] = {1, 1, 1, 1};
  /* Both samples use w, so its gradient is summed over them and has just two elements: 1 + 3 = 4
     and 2 + 0 = 2, since ReLU blocks the last product, -24. */
  float x_delta[4], w_delta[2];
  VELTNDArrayDescriptor x_desc = vector(2, x_delta), w_desc = vector(2, w_delta), y_desc = vector(2, y_delta);
  VELTNDArrayDescriptor* deltas[] = {&x_desc, &w_desc};
  expect_status("its gradients",
                VELTArithmeticFilterApplyBackwardBatch(filter, 2, 2, in, strides, deltas, strides, y, 2, &y_desc,
                                                       2), 0);
  expect("gradient of x", x_delta, (const float[]){5, 6, 5, 0}, 4);
  expect("gradient of w", w_delta, (const float[]){4, 2}, 2);
  VELTFilterDestroy(filter);
}

static void permute(void) {
  const permute_layer_parameters layer = {.i_desc = tensor(VELTDataLayout2DLastMajor, 3, 2, NULL),
                                          .o_desc = tensor(VELTDataLayout2DLastMajor, 2, 3, NULL),
                                          .permutation = {1, 0}};
  VELTFilter filter = VELTFilterCreateLayerPermute(&layer, NULL);
  const float x[] = {1, 2, 3, 4, 5, 6};
  float y[6], x_delta[6];
  expect_status("permute", VELTFilterApply(filter, x, y), 0);
  expect("y", y, (const float[]){1, 4, 2, 5, 3, 6}, 6);
  /* y is passed as the gradient. Going backward undoes the permutation, so x must come back. */
  const VELTNDArrayDescriptor in = tensor(VELTDataLayout2DLastMajor, 3, 2, x_delta),
                              out = tensor(VELTDataLayout2DLastMajor, 2, 3, y);
  expect_status("its gradient", VELTPermuteFilterApplyBackwardBatch(filter, 1, &in, 0, &out, 0), 0);
  expect("gradient of x", x_delta, x, 6);
  VELTFilterDestroy(filter);
}

/* An embedding table that is trained row by row. */
static void embedding(void) {
  const float rows[] = {1, 2, 3, 4, 5, 6};
  embedding_layer_parameters layer = {.i_desc = vector(1, NULL),
                                      .o_desc = tensor(VELTDataLayout2DLastMajor, 2, 1, NULL),
                                      .dictionary = tensor(VELTDataLayout2DLastMajor, 2, 3, rows),
                                      .padding_index = -1};
  /* vector sets fp32, but this input is a row number: 1 selects the values 3 and 4. */
  layer.i_desc.data_type = VELTDataTypeInt32;
  const optimizer_sgd_fields steps = {.learning_rate = 0.1f, .momentum = 0.9f, .gradient_scale = 1};
  const sparse_embedding_filter_parameters parameters = {.dense_fraction = 0};
  VELTFilter filter = VELTFilterCreateLayerSparseEmbedding(&layer, VELTOptimizerFunctionSGD, &steps, &parameters);
  const int32_t second = 1;
  float y[2];
  expect_status("embedding", VELTFilterApply(filter, &second, y), 0);
  expect("the second row", y, (const float[]){3, 4}, 2);
  VELTFilterDestroy(filter);
}

static void null_parameters(void) {
  /* Creation without parameters must answer NULL instead of reading them. */
  if (VELTFilterCreateLayerMultiheadAttention(NULL, NULL)) ++failures;
}

/* Runs a model. Its arguments are the output, a state if it has one, and the input. */
static void run_model(const char* path) {
  const velt_graph_t graph = VELTGraphCompileFromFile_v2(path, NULL, (velt_graph_compile_options_t){0});
  const velt_graph_context_t context = VELTGraphContextMake(graph);
  const size_t count = VELTGraphGetArgumentCount(graph, NULL);
  float x[8] = {0.1f, 0.7f, -0.3f, 1.9f, 0.6f, 0, 3.1f, -2.3f}, state[8] = {0}, y[8] = {0};
  velt_graph_argument_t arguments[] = {{y, sizeof y}, {state, sizeof state}, {x, sizeof x}};
  /* With two arguments, x takes the place of the state; with three, the same entry is written
     again. Other counts don't fit this array. */
  arguments[count - 1] = (velt_graph_argument_t){x, sizeof x};
  expect_status(path, VELTGraphContextExecute_v2(context, NULL, count, arguments, 0, NULL), 0);
  /* No results are known for the models, so only the passes are compared with each other. The
     state starts from zeros in each run. */
  expect_same_bits(path, y, 8);
  VELTGraphContextDestroy_v2(context);
  free((void*)graph.data);
}

static void example_models(void) {
  glob_t models;
  /* The path is relative to the working directory, and glob fails if nothing matches, so the test
     must start where examples is. glob sorts the paths, which gives all passes the same order of
     models, as expect_same_bits requires. */
  expect_status("a search for models", glob("examples/*.qef", 0, NULL, &models), 0);
  for (size_t i = 0; i < models.gl_pathc; ++i) run_model(models.gl_pathv[i]);
  globfree(&models);
}

int main(void) {
  /* FE_TONEAREST must stay first, because the first pass supplies the reference. */
  const int roundings[] = {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};
  VELTSetup();
  VELTSetNetwork();
  for (int i = 0; i < 4; ++i) {
    next_result = 0;
    fesetround(roundings[i]);
    /* Inexact results get no trap, as ordinary rounding causes them. The traps stay enabled for
       the rest of the program. */
    if (i > 0) feenableexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW | FE_UNDERFLOW);
    fully_connected();
    preallocated_memory();
    contraction();
    activation();
    arithmetic();
    permute();
    embedding();
    null_parameters();
    example_models();
  }
  VELTClearNetwork();
  return failures != 0;
}
