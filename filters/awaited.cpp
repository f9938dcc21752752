// Entry points of families that are not built yet: every call is refused. They are aliases of a function that looks at
// no argument. A family that is built takes its names off this list.
#include "filters/trace/traced_call.h"

#include <velt/velt.h>

using namespace velt;

extern "C" {

static int no_call() { return refuse("Invalid filter"); }

#pragma GCC diagnostic ignored "-Wattribute-alias"


}  // extern "C"
