/* Velt: neural networks compiled into a serialized graph and executed, and classic layers with forward,
   backward and optimizer steps. Plain C; C++ programs may add <velt/velt.hpp>. */
#ifndef VELT_H
#define VELT_H

#include <velt/compile.h>
#include <velt/context.h>
#include <velt/copy.h>
#include <velt/dictionary.h>
#include <velt/fully_connected.h>
#include <velt/functions.h>
#include <velt/graph.h>
#include <velt/matmul.h>
#include <velt/types.h>

#endif
