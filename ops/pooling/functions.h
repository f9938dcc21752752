// The table of pooling functions. Layers, operators and kernels of graphs read it, and reject what a row doesn't have.
#pragma once

#include "kernels/pooling/pooling.h"
#include "ops/pooling/records.h"

#include <velt/pooling.h>

#include <optional>
#include <string_view>

namespace velt {

// Whether a function has indices of maxima, and what the forward pass does with them.
enum class pool_index_use : uint8_t { none, writes, reads };

// How the gradient of a window is distributed to the elements of the input:
// - none: not supported;
// - equal_parts: each element gets the same part;
// - to_maximum: the first maximum gets all;
// - by_index: an element gets the gradient of the output that it was copied to;
// - of_norm: each element gets a part in proportion to its value.
enum class pool_gradient_rule : uint8_t { none, equal_parts, to_maximum, by_index, of_norm };

struct pooling_function {
  VELTPoolingFunction code;              // of layers
  const char* dump_option;               // how parameter dumps show the function
  std::optional<pool_function> kernel;   // nullopt if `pooling_plan` doesn't compute it
  // For layers. If averages include the padding, layers divide the sums themselves.
  pool_divisor divisor;
  pool_order order;
  pool_index_use indices;
  pool_gradient_rule gradient;
  // The operator, if there is one, and its kernel ids for 2D and for 3D images.
  std::string_view name = {};
  PoolingKernel kernels[2] = {};
  bool stores_pad_mode = false;          // stores "same" in records even if the sizes, and with them the pads, are
                                         // static
  const char* pad_message = "Unsupported pad type '";

  constexpr bool includes_padding() const { return divisor == pool_divisor::window; }
};

inline constexpr pooling_function pooling_functions[] = {
    {VELTPoolingFunctionMax, "-max", pool_function::maximum, pool_divisor::none, pool_order::rows,
     pool_index_use::writes, pool_gradient_rule::to_maximum, "max_pool", {KERNEL_MAXPOOL, KERNEL_3D_MAXPOOL}, true},
    {VELTPoolingFunctionAvgI, "-avgI", pool_function::average, pool_divisor::window, pool_order::columns,
     pool_index_use::none, pool_gradient_rule::equal_parts, "avg_pool", {KERNEL_AVGPOOL, KERNEL_3D_AVGPOOL},
     false, "Unsupported avg_pool pad type '"},
    {VELTPoolingFunctionAvgE, "-avgE", pool_function::average, pool_divisor::inside_or_one, pool_order::rows,
     pool_index_use::none, pool_gradient_rule::equal_parts},
    {VELTPoolingFunctionUnMax, "-unmax", {}, pool_divisor::none, pool_order::rows, pool_index_use::reads,
     pool_gradient_rule::by_index},
    {VELTPoolingFunctionL2, "-avgE", pool_function::l2, pool_divisor::none, pool_order::columns, pool_index_use::none,
     pool_gradient_rule::of_norm, "l2_pool", {KERNEL_L2POOL}},
};

// Returns null for a function that layers can't compute.
constexpr const pooling_function* find_pooling_function(VELTPoolingFunction code) {
  for (const pooling_function& row : pooling_functions)
    if (row.code == code && (row.kernel || row.indices == pool_index_use::reads)) return &row;
  return nullptr;
}

}  // namespace velt
