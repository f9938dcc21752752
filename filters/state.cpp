// The C functions that read and write the state of a layer, and return pointers to its parameters.
#include "filters/families.h"
#include "foundation/default_fp_environment.h"
#include "foundation/report_exception.h"

using namespace velt;

// Forwards each call to the function table of the layer's type, which `get_filter_functions`
// finds. A null entry means that this type doesn't support the operation: the state size is then
// 0, and the other calls report a failure. To save a state, a caller asks for its size, provides a
// buffer, and calls `VELTFilterGetState`; `VELTFilterSetState` reads such a buffer back.
size_t VELTFilterGetStateSize(VELTFilter filter) try {
  if (!filter) return report_failure_with_errno("VELT GetStateSize : filter is NULL");
  const auto get_size = get_filter_functions(*as_filter_base(filter)).state_size;
  return get_size ? get_size(*as_filter_base(filter)) : 0;
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTFilterGetState(void* state, VELTFilter filter) try {
  const default_fp_environment fp_environment;
  if (!filter) return report_failure_with_errno("VELT GetState: Error filter is NULL");
  if (!state) return report_failure_with_errno("VELT GetState: Target filter state is NULL");
  const auto get_state = get_filter_functions(*as_filter_base(filter)).get_state;
  // The size of the buffer isn't passed on, so `state` must have room for as much as
  // `VELTFilterGetStateSize` returns for this layer.
  return get_state ? get_state(*as_filter_base(filter), state)
                   : report_failure_with_errno("VELT GetState: Source filter is NOT Dropout filter");
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTFilterSetState(VELTFilter filter, const void* state) try {
  const default_fp_environment fp_environment;
  if (!filter) return report_failure_with_errno("VELT SetState: Error filter is NULL");
  if (!state) return report_failure_with_errno("VELT SetState: Source filter state is NULL");
  const auto set_state = get_filter_functions(*as_filter_base(filter)).set_state;
  // This call changes the layer, so the handle is cast to a `filter_record` that isn't const.
  return set_state ? set_state(*static_cast<filter_record*>(filter), state)
                   : report_failure_with_errno("VELT SetState: Target filter is NOT Dropout/Normalization filter");
} catch (const std::exception& exception) { return report_exception(exception); }

// The result is a descriptor and not a status code. A failed check is therefore reported first,
// and then shown to the caller as an empty descriptor.
VELTNDArrayDescriptor VELTGetPointer(VELTFilter filter, VELTPointerTarget target) try {
  if (!filter) {
    report_failure("invalid argument");
    return {};
  }
  const auto get_pointer = get_filter_functions(*as_filter_base(filter)).get_pointer;
  if (!get_pointer) {
    report_failure("Unsupported filter");
    return {};
  }
  return get_pointer(*static_cast<filter_record*>(filter), target);
} catch (const std::exception& exception) { return report_exception(exception); }
