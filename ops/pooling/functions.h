// The table of pooling functions, for the layers of the C interface (classic layers), the compiler and the kernels of
// graphs. A function isn't supported by all of them if its entry has no name, kernel ids or reduction.
#pragma once

#include "kernels/pooling/pooling.h"
#include "ops/pooling/records.h"

#include <velt/pooling.h>

#include <optional>
#include <string_view>

namespace velt {

// What the forward pass does with the indices of maxima.
enum class pool_index_use : uint8_t { none, writes, reads };

// How the gradient of an output is distributed to the elements of its window:
// - none: not supported;
// - split_equally: each element gets the same fraction;
// - assign_to_maximum: the first maximum gets the whole gradient;
// - scatter_by_index: an element gets the gradient of the output that it was copied to;
// - scale_by_value: each element gets a fraction in proportion to its value.
enum class pool_gradient_rule : uint8_t { none, split_equally, assign_to_maximum, scatter_by_index, scale_by_value };

struct pooling_function {
  VELTPoolingFunction code;              // function code in the C interface
  const char* dump_option;               // name in logged parameters
  std::optional<pool_reduction> reduction;  // how `pooling_plan` reduces windows; nullopt: unpooling
  // What layers of the C interface divide sums by. With `window_size`, the layer divides the sums itself, after
  // `pooling_plan` has computed them.
  pool_divisor divisor;
  pool_order order;
  pool_index_use index_use;
  pool_gradient_rule gradient_rule;
  std::string_view name = {};            // name of the operator in models; empty: models can't use the function
  PoolingKernel image_kernel = {};       // kernel id for one or two spatial dimensions
  PoolingKernel volume_kernel = {};      // kernel id for three; 0: not supported
  bool stores_pad_mode = false;          // writes the padding mode to the serialized graph even if all sizes are static
  const char* pad_message = "Unsupported pad type '";

  constexpr bool includes_padding() const { return divisor == pool_divisor::window_size; }
};

inline constexpr pooling_function pooling_functions[] = {
    {VELTPoolingFunctionMax, "-max", pool_reduction::maximum, pool_divisor::none, pool_order::row_by_row,
     pool_index_use::writes, pool_gradient_rule::assign_to_maximum, "max_pool", KERNEL_MAXPOOL, KERNEL_3D_MAXPOOL,
     true},
    {VELTPoolingFunctionAvgI, "-avgI", pool_reduction::average, pool_divisor::window_size, pool_order::column_by_column,
     pool_index_use::none, pool_gradient_rule::split_equally, "avg_pool", KERNEL_AVGPOOL, KERNEL_3D_AVGPOOL,
     false, "Unsupported avg_pool pad type '"},
    {VELTPoolingFunctionAvgE, "-avgE", pool_reduction::average, pool_divisor::taps_in_input_or_one,
     pool_order::row_by_row, pool_index_use::none, pool_gradient_rule::split_equally},
    {VELTPoolingFunctionUnMax, "-unmax", {}, pool_divisor::none, pool_order::row_by_row, pool_index_use::reads,
     pool_gradient_rule::scatter_by_index},
    {VELTPoolingFunctionL2, "-avgE", pool_reduction::l2, pool_divisor::none, pool_order::column_by_column,
     pool_index_use::none, pool_gradient_rule::scale_by_value, "l2_pool", KERNEL_L2POOL},
};

// Returns the table entry of a function, or null if layers of the C interface can't compute it.
constexpr const pooling_function* find_pooling_function(VELTPoolingFunction code) {
  for (const pooling_function& function : pooling_functions)
    if (function.code == code && (function.reduction || function.index_use == pool_index_use::reads)) return &function;
  return nullptr;
}

}  // namespace velt
