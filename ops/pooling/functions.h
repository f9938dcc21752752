// What is special about each pooling function: layers, operators and kernels of graphs read it here, and refuse what a
// row lacks.
#pragma once

#include "kernels/pooling/pooling.h"
#include "ops/pooling/records.h"

#include <velt/pooling.h>

#include <optional>
#include <string_view>

namespace velt {

// What a layer does with the places of maxima.
enum class place_use : uint8_t { none, finds, follows };

// Who takes a window's gradient: all elements the same share of it, the first of the largest ones, whoever was put back
// to its place, or all as much as they have in the norm. `none`: there is no gradient.
enum class pool_slope : uint8_t { none, share, largest, follows, over_norm };

struct pooling_function {
  VELTPoolingFunction code;              // of layers
  const char* option;                    // in their dumps
  std::optional<pool_function> kernel;   // nothing where `pool_planes` doesn't compute it
  // Of layers. Where averages count padding, they divide sums themselves.
  pool_divisor divisor;
  pool_order order;
  place_use places;
  pool_slope slope;
  // The operator, if there is one, and its kernels for images without and with depth.
  std::string_view name = {};
  PoolingKernel kernels[2] = {};
  bool keeps_pad_mode = false;           // records say "same" though the sizes are known, and with them the pads
  const char* pad_complaint = "Unsupported pad type '";

  constexpr bool counts_padding() const { return divisor == pool_divisor::window; }
};

inline constexpr pooling_function pooling_functions[] = {
    {VELTPoolingFunctionMax, "-max", pool_function::maximum, pool_divisor::none, pool_order::lines, place_use::finds,
     pool_slope::largest, "max_pool", {KERNEL_MAXPOOL, KERNEL_3D_MAXPOOL}, true},
    {VELTPoolingFunctionAvgI, "-avgI", pool_function::average, pool_divisor::window, pool_order::columns,
     place_use::none, pool_slope::share, "avg_pool", {KERNEL_AVGPOOL, KERNEL_3D_AVGPOOL}, false,
     "Unsupported avg_pool pad type '"},
    {VELTPoolingFunctionAvgE, "-avgE", pool_function::average, pool_divisor::inside_or_one, pool_order::lines,
     place_use::none, pool_slope::share},
    {VELTPoolingFunctionUnMax, "-unmax", {}, pool_divisor::none, pool_order::lines, place_use::follows,
     pool_slope::follows},
    {VELTPoolingFunctionL2, "-avgE", pool_function::l2, pool_divisor::none, pool_order::columns, place_use::none,
     pool_slope::over_norm, "l2_pool", {KERNEL_L2POOL}},
};

// Null for a code that layers can't compute.
constexpr const pooling_function* find_pooling_function(VELTPoolingFunction code) {
  for (const pooling_function& row : pooling_functions)
    if (row.code == code && (row.kernel || row.places == place_use::follows)) return &row;
  return nullptr;
}

}  // namespace velt
