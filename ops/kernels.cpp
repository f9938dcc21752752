// Finds the kernel for each kernel id of serialized graphs. The kernels are listed in tables in the folders of their
// families, `ops/<family>/`. This file has the names of all tables.
#include "graph/ir/kernel_info.h"

#include "platform/process_lock.h"

#include <algorithm>
#include <array>
#include <vector>

namespace velt {

// One table per line. A family may have several tables.
#define VELT_KERNEL_TABLES \
  absent_hardware_kernels, \
  activation_kernels, \
  affine_matmul_kernels, \
  arithmetic_kernels, \
  attention_kernel_table, \
  control_kernels, \
  convolution_kernels, \
  data_movement_kernels, \
  device_convolution_kernels, \
  einsum_kernels, \
  feed_forward_kernels, \
  fill_kernels, \
  grouped_matmul_kernels, \
  indexed_kernels, \
  matmul_kernels, \
  matvec_kernels, \
  network_convolution_kernels, \
  normalization_kernels, \
  pad_kernels, \
  pooling_kernels, \
  pose_kernels, \
  quantization_kernels, \
  random_kernel_table, \
  recurrent_kernels, \
  reduction_kernels, \
  sampling_kernel_table, \
  slice_kernels, \
  sorting_kernels, \
  sparse_convolution_kernels, \
  volume_convolution_kernels

extern const std::span<const KernelInfo> VELT_KERNEL_TABLES;

// Made at first use: nothing runs when the library is loaded.
std::span<const std::span<const KernelInfo>> get_kernel_tables() {
  return platform::lazy_static<[] { return std::to_array<std::span<const KernelInfo>>({VELT_KERNEL_TABLES}); }>();
}

namespace {

// Nearly all ids that run often lie below this bound and are found at once; the others are searched.
constexpr uint32_t direct_ids = 0x3100;

struct kernel_index {
  std::array<const KernelInfo*, direct_ids> direct{};
  std::vector<const KernelInfo*> others;             // by id

  // Out of line: every operation that runs comes through `find_kernel`, only the first one through here.
  [[gnu::noinline]] kernel_index() {
    for (const std::span<const KernelInfo> table : get_kernel_tables())
      for (const KernelInfo& row : table) {
        if (row.id < direct_ids) direct[row.id] = &row;
        else others.push_back(&row);
      }
    std::ranges::sort(others, {}, &KernelInfo::id);
  }

  [[gnu::noinline]] const KernelInfo* search(uint32_t id) const {
    const auto found = std::ranges::lower_bound(others, id, {}, &KernelInfo::id);
    return found != others.end() && (*found)->id == id ? *found : nullptr;
  }
};

}  // namespace

const KernelInfo* find_kernel(uint32_t id) {
  const kernel_index& index = platform::lazy_static<[] { return kernel_index(); }>();
  return id < direct_ids ? index.direct[id] : index.search(id);
}

const char* get_kernel_name(uint32_t id) {
  const KernelInfo* kernel = find_kernel(id);
  return kernel && kernel->name ? kernel->name : "UNKNOWN";
}

}  // namespace velt
