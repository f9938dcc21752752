/* Velt: neural networks compiled into a serialized graph and executed, and classic layers with forward,
   backward and optimizer steps. Plain C; C++ programs may add <velt/velt.hpp>.
   A function that fails says why on standard error, or to the callback that compile options or a context were given.
   Calls round to the nearest and never trap, whatever the program has set by fesetround and feenableexcept. */
#ifndef VELT_H
#define VELT_H

#include <velt/activation.h>
#include <velt/arithmetic.h>
#include <velt/attention.h>
#include <velt/compile.h>
#include <velt/context.h>
#include <velt/convolution.h>
#include <velt/copy.h>
#include <velt/dictionary.h>
#include <velt/embedding.h>
#include <velt/filter.h>
#include <velt/fully_connected.h>
#include <velt/functions.h>
#include <velt/fused.h>
#include <velt/graph.h>
#include <velt/matmul.h>
#include <velt/nearest_neighbors.h>
#include <velt/normalization.h>
#include <velt/pooling.h>
#include <velt/pose.h>
#include <velt/quantization.h>
#include <velt/random.h>
#include <velt/recurrent.h>
#include <velt/reduction.h>
#include <velt/sampling.h>
#include <velt/similarity.h>
#include <velt/sparse.h>
#include <velt/tensors.h>
#include <velt/training.h>
#include <velt/types.h>

#endif
