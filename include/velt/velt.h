/* Velt compiles neural networks into serialized graphs and runs them. It also has optimizers and classic layers: layers
   with forward and backward passes that a program calls one by one, without a graph (see velt/filter.h). Plain C;
   <velt/velt.hpp> compiles models that were built in C++. <velt/graph_v1.h> has older functions, whose names lack _v2.
   A function that fails logs the reason to standard error, or to the message callback of its compile options or
   context.
   Floating-point operations round to nearest and never trap, even after fesetround() or feenableexcept(). */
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
