// The C functions to read and write the states of layers, and to access their parameters.
#include "filters/families.h"
#include "foundation/default_fp_environment.h"

using namespace velt;

size_t VELTFilterGetStateSize(VELTFilter filter) {
  if (!filter) return refuse_with_errno("VELT GetStateSize : filter is NULL");
  const auto size = find_family(*as_record(filter)).state_size;
  return size ? size(*as_record(filter)) : 0;
}

int VELTFilterGetState(void* state, VELTFilter filter) {
  const default_fp_environment arithmetic;
  if (!filter) return refuse_with_errno("VELT GetState: Error filter is NULL");
  if (!state) return refuse_with_errno("VELT GetState: Target filter state is NULL");
  const auto get = find_family(*as_record(filter)).get_state;
  return get ? get(*as_record(filter), state) : refuse_with_errno("VELT GetState: Source filter is NOT Dropout filter");
}

int VELTFilterSetState(VELTFilter filter, const void* state) {
  const default_fp_environment arithmetic;
  if (!filter) return refuse_with_errno("VELT SetState: Error filter is NULL");
  if (!state) return refuse_with_errno("VELT SetState: Source filter state is NULL");
  const auto set = find_family(*as_record(filter)).set_state;
  return set ? set(*static_cast<filter_record*>(filter), state)
             : refuse_with_errno("VELT SetState: Target filter is NOT Dropout/Normalization filter");
}

VELTNDArrayDescriptor VELTGetPointer(VELTFilter filter, VELTPointerTarget target) {
  if (!filter) return refuse("invalid argument"), VELTNDArrayDescriptor{};
  const auto pointer = find_family(*as_record(filter)).pointer;
  if (!pointer) return refuse("Unsupported filter"), VELTNDArrayDescriptor{};
  return pointer(*static_cast<filter_record*>(filter), target);
}
