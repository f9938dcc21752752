// Entry points of families that are not built yet. Their filters cannot be made, so every call is refused as one with
// an invalid filter: they are aliases of a few functions, which look at no argument. A family that is built takes its
// names off these lists.
#include "filters/trace/traced_call.h"

#include <velt/velt.h>

using namespace velt;

extern "C" {

static int no_call() { return refuse("Invalid filter"); }
static void* no_filter() { return refuse<void*>("Invalid filter", nullptr); }

#pragma GCC diagnostic ignored "-Wattribute-alias"


decltype(VELTNDArrayConvolutionSparsify) VELTNDArrayConvolutionSparsify [[gnu::alias("no_call")]];
decltype(VELTNDArrayConvolutionSparsifySparseCOO) VELTNDArrayConvolutionSparsifySparseCOO [[gnu::alias("no_call")]];

decltype(VELTDirectApplyQuantizer) VELTDirectApplyQuantizer [[gnu::alias("no_call")]];


}  // extern "C"
