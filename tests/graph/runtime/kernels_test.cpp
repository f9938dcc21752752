/*
 * Supplies small kernels for graph runtime tests and the lookup that finds kernels by id. Most
 * kernels turn their operands into typed spans with element_span, return -1 if a span is unusable,
 * and otherwise write the output and return 0. Some rows also carry a shape function that works
 * out output sizes. The test table is joined with three tables defined elsewhere, and find_kernel
 * searches them in order.
 */
#include "tests/graph/runtime/test_kernels.h"

#include "foundation/element.h"
#include "graph/ir/kernel_info.h"
#include "graph/runtime/op_call.h"
#include "graph/runtime/shape_routines.h"

#include <algorithm>
#include <atomic>
#include <numeric>

namespace velt {

namespace test {
namespace {

// Returns the elements of a tensor. Returns an empty span if their size isn't that of T, or if they aren't contiguous.
template <class T> std::span<T> element_span(const OpCall& call, const IR::SerializedTensor& tensor) {
  if (has_unknown_size(call.context, tensor)) return {};
  const view elements = make_tensor_view(call.context, tensor);
  // Only the element size is compared, so an int32 tensor passes as float.
  if (!elements.data || element_bytes(elements.data_type) != sizeof(T) ||
      get_tensor_shape(call.context, tensor).strides || reinterpret_cast<uintptr_t>(elements.data) % alignof(T))
    return {};
  // A tensor with no elements but a valid address keeps a non-null data(), which lets callers tell
  // an empty output from an unusable one.
  return {static_cast<T*>(elements.data), element_count(elements)};
}

template <class T> int add_as(const OpCall& call) {
  const auto z = element_span<T>(call, call.output());
  const auto x = element_span<const T>(call, call.input(0)), y = element_span<const T>(call, call.input(1));
  // An empty output succeeds. A non-empty one needs elements in both inputs, because the loop
  // below takes indices modulo their sizes.
  if (!z.data() || (!z.empty() && (x.empty() || y.empty()))) return -1;
  for (size_t i = 0; i < z.size(); ++i) {
    // A shorter input repeats from its start: with six sums and three elements in y, z[4] uses
    // y[1].
    const float sum = to_float(x[i % x.size()]) + to_float(y[i % y.size()]);
    if constexpr (std::is_same_v<T, half>) z[i] = to_half(sum);
    else z[i] = sum;
  }
  return 0;
}

// Every type but Float16 goes to the float version, where element_span turns away elements that
// aren't four bytes wide.
int add(const OpCall& call) {
  return get_tensor_data_type(call.context, call.output()) == VELTDataTypeFloat16 ? add_as<half>(call)
                                                                                  : add_as<float>(call);
}

// The comma reports the message first and then yields -7, which differs from the -1 of the other
// kernels here.
int fail(const OpCall& call) { return call.fail(error, "no luck"), -7; }

// Sums by way of a copy in scratch memory, so the result depends on that memory being usable. It
// needs four bytes per input element; an input without usable elements gives 0.
int scratch_sum(const OpCall& call) {
  const auto x = element_span<const float>(call, call.input());
  const auto sum = element_span<float>(call, call.output());
  if (call.scratch.size() < x.size_bytes() || sum.empty()) return -1;
  const std::span copy{reinterpret_cast<float*>(call.scratch.data()), x.size()};
  std::ranges::copy(x, copy.begin());
  sum[0] = std::accumulate(copy.begin(), copy.end(), 0.0f);
  return 0;
}

int count_runs(const OpCall& call) {
  auto* count = reinterpret_cast<int32_t*>(get_op_persistent_memory(call.context, call.op));
  const auto output = element_span<int32_t>(call, call.output());
  if (!count || output.empty()) return -1;
  output[0] = ++*count;
  return 0;
}

// The next run increments before it writes, so it outputs 101 and the reset shows in the result.
int reset_count(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  *reinterpret_cast<int32_t*>(get_op_persistent_memory(context, op)) = 100;
  return 0;
}

constexpr KernelInfo count_runs_kernel() {
  KernelInfo row = kernel_without_params(named<COUNT_RUNS>, {.min_inputs = 0}, count_runs);
  row.reset_state = reset_count;
  return row;
}

// Fills the output with the input's value, so length 3 gives {3, 3, 3}. The output may be empty,
// as length 0 asks for no elements.
int value_length(const OpCall& call) {
  const auto length = element_span<const int32_t>(call, call.input());
  const auto result = element_span<int32_t>(call, call.output());
  if (length.empty() || !result.data()) return -1;
  std::ranges::fill(result, length[0]);
  return 0;
}

int value_length_shape(const ShapeCall& call) {
  // Returns 2, not the -1 of a failure, while the input's value isn't known.
  if (!call.are_input_values_known(0)) return 2;
  int64_t length;
  if (!call.read_input_ints(0, {&length, 1})) return -1;
  call.output_sizes().set_if_dynamic(0, length);
  return 0;
}

int less(const OpCall& call) {
  const auto x = element_span<const float>(call, call.input(0)), y = element_span<const float>(call, call.input(1));
  const auto result = element_span<boolean>(call, call.output());
  if (x.empty() || y.empty() || result.empty()) return -1;
  result[0].value = x.back() < y.back();
  return 0;
}

// Overwrites the end of the window and sums all of it, so earlier elements count as they were
// left: {1, 2, 3, 4} with samples {9, 9} becomes {1, 2, 9, 9} and sums to 21.
int window_sum(const OpCall& call) {
  const auto samples = element_span<const float>(call, call.input());
  const auto sum = element_span<float>(call, call.output(0)), window = element_span<float>(call, call.output(1));
  if (sum.empty() || window.size() < samples.size()) return -1;
  std::ranges::copy(samples, window.end() - static_cast<ptrdiff_t>(samples.size()));
  sum[0] = std::accumulate(window.begin(), window.end(), 0.0f);
  return 0;
}

int append(const OpCall& call) {
  const auto in = element_span<const float>(call, call.input());
  const auto out = element_span<float>(call, call.output());
  if (out.size() != in.size() + 1) return -1;
  std::ranges::copy(in, out.begin());
  out.back() = static_cast<float>(in.size());
  return 0;
}

int append_shape(const ShapeCall& call) {
  const int64_t size = get_tensor_sizes(call.context, call.input())[0];
  // A negative size is unknown and passes through unchanged; adding one to -1 would turn it into a
  // known size of 0.
  return call.output_sizes().set_if_dynamic(0, size < 0 ? size : size + 1) ? 0 : -1;
}

int exhaust(const OpCall&) { throw std::bad_alloc(); }

constexpr KernelInfo test_kernel_table[] = {
    kernel_without_params(named<ADD>, {.min_inputs = 2}, add, deduce_broadcast_shape),
    kernel_without_params(named<FAIL>, any_operand_count, fail),
    kernel_without_params(named<EXHAUST>, any_operand_count, exhaust),
    kernel_without_params(named<SCRATCH_SUM>, {.min_inputs = 1}, scratch_sum),
    count_runs_kernel(),
    kernel_without_params(named<VALUE_LENGTH>, {.min_inputs = 1}, value_length, value_length_shape),
    kernel_without_params(named<LESS>, {.min_inputs = 2}, less),
    kernel_without_params(named<WINDOW_SUM>, {.min_outputs = 2, .min_inputs = 1}, window_sum),
    kernel_without_params(named<APPEND>, {.min_inputs = 1}, append, append_shape),
};

}  // namespace
}  // namespace test

extern const std::span<const KernelInfo> absent_hardware_kernels, control_kernels, data_movement_kernels;

std::span<const std::span<const KernelInfo>> get_kernel_tables() {
  static const std::span<const KernelInfo> tables[] = {test::test_kernel_table, absent_hardware_kernels,
                                                       control_kernels, data_movement_kernels};
  return tables;
}
// The first match wins, so a test kernel takes precedence over a later row with the same id.
const KernelInfo* find_kernel(uint32_t id) {
  for (const std::span<const KernelInfo> table : get_kernel_tables())
    if (const auto row = std::ranges::find(table, id, &KernelInfo::id); row != table.end()) return &*row;
  return nullptr;
}
const char* get_kernel_name(uint32_t id) { return find_kernel(id) ? find_kernel(id)->name : "UNKNOWN"; }

}  // namespace velt
