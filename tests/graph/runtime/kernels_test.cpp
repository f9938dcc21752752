#include "tests/graph/runtime/test_kernels.h"

#include "graph/ir/kernel_row.h"
#include "graph/runtime/op_call.h"
#include "graph/runtime/shape_routines.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <numeric>

namespace velt {

namespace test {
namespace {

template <class T> T* data(const OpCall& call, const IR::SerializedTensor& tensor) {
  return static_cast<T*>(get_tensor_data(call.context, tensor));
}

int add(const OpCall& call) {
  const view z = make_tensor_view(call.context, call.output()), x = make_tensor_view(call.context, call.input(0)),
             y = make_tensor_view(call.context, call.input(1));
  if (!z.data || !x.data || !y.data) return -1;
  const size_t count = element_count(z), nx = element_count(x), ny = element_count(y);
  const auto sum = [&]<class T>(T, auto&& narrow) {
    for (size_t i = 0; i < count; ++i)
      static_cast<T*>(z.data)[i] = narrow(to_float(static_cast<const T*>(x.data)[i % nx]) + to_float(static_cast<const T*>(y.data)[i % ny]));
  };
  if (z.data_type == VELTDataTypeFloat16) sum(half{}, to_half);
  else sum(float{}, std::identity{});
  return 0;
}

int fail(const OpCall& call) { return call.fail(8, "no luck"), -7; }

int scratch_sum(const OpCall& call) {
  const size_t count = element_count(make_tensor_shape_view(call.context, call.input()));
  if (call.scratch.size() < count * sizeof(float)) return -1;
  float* copy = reinterpret_cast<float*>(call.scratch.data());
  std::copy_n(data<const float>(call, call.input()), count, copy);
  float sum = 0;
  for (size_t i = 0; i < count; ++i) sum += copy[i];
  *data<float>(call, call.output()) = sum;
  return 0;
}

int parallel_count(const OpCall& call) {
  std::atomic<int32_t> count = 0;
  const int result = call.runner.parallel_for(1000, [&](uint64_t, uint64_t worker) {
    ++count;
    return worker < call.runner.workers() ? 0 : -1;
  });
  *data<int32_t>(call, call.output()) = count;
  return result;
}

int value_length(const OpCall& call) {
  const int32_t length = *data<const int32_t>(call, call.input());
  std::fill_n(data<int32_t>(call, call.output()), length, length);
  return 0;
}

int value_length_shape(const ShapeCall& call) {
  if (!call.has_values(0)) return 2;
  int64_t length;
  if (!call.ints(0, {&length, 1})) return -1;
  call.sizes().set(0, length);
  return 0;
}

int less(const OpCall& call) {
  const auto last = [&](const IR::SerializedTensor& tensor) {
    return data<const float>(call, tensor)[element_count(make_tensor_shape_view(call.context, tensor)) - 1];
  };
  *data<uint8_t>(call, call.output()) = last(call.input(0)) < last(call.input(1));
  return 0;
}

int window_sum(const OpCall& call) {
  const size_t size = element_count(make_tensor_shape_view(call.context, call.output(1)));
  const size_t fresh = element_count(make_tensor_shape_view(call.context, call.input()));
  float* window = data<float>(call, call.output(1));
  if (!window) return -1;
  std::copy_n(data<const float>(call, call.input()), fresh, window + size - fresh);
  *data<float>(call, call.output()) = std::accumulate(window, window + size, 0.0f);
  return 0;
}

int append(const OpCall& call) {
  const view from = make_tensor_view(call.context, call.input()), to = make_tensor_view(call.context, call.output());
  if (!from.data || !to.data || to.size[0] != from.size[0] + 1) return -1;
  std::copy_n(static_cast<const float*>(from.data), from.size[0], static_cast<float*>(to.data));
  static_cast<float*>(to.data)[from.size[0]] = static_cast<float>(from.size[0]);
  return 0;
}

int append_shape(const ShapeCall& call) {
  const int64_t size = get_tensor_sizes(call.context, call.input())[0];
  return call.sizes().set(0, size < 0 ? size : size + 1) ? 0 : -1;
}

constexpr kernel_row rows[] = {
    plain_kernel(ADD, "ADD", 1, 2, add, deduce_broadcast_shape),
    plain_kernel(FAIL, "FAIL", 0, 0, fail),
    plain_kernel(SCRATCH_SUM, "SCRATCH_SUM", 1, 1, scratch_sum),
    plain_kernel(PARALLEL_COUNT, "PARALLEL_COUNT", 1, 0, parallel_count),
    plain_kernel(VALUE_LENGTH, "VALUE_LENGTH", 1, 1, value_length, value_length_shape),
    plain_kernel(LESS, "LESS", 1, 2, less),
    plain_kernel(WINDOW_SUM, "WINDOW_SUM", 2, 1, window_sum),
    plain_kernel(APPEND, "APPEND", 1, 1, append, append_shape),
};

}  // namespace
}  // namespace test

extern const std::span<const kernel_row> absent_hardware_kernels, control_kernels, data_movement_kernels;

std::span<const std::span<const kernel_row>> kernel_tables() {
  static const std::span<const kernel_row> tables[] = {test::rows, absent_hardware_kernels, control_kernels, data_movement_kernels};
  return tables;
}
const kernel_row* find_kernel(uint32_t id) {
  for (const std::span<const kernel_row> table : kernel_tables())
    if (const auto row = std::ranges::find(table, id, &kernel_row::id); row != table.end()) return &*row;
  return nullptr;
}
const char* get_kernel_name(uint32_t id) { return find_kernel(id) ? find_kernel(id)->name : "UNKNOWN"; }

}  // namespace velt
