// Opsets with additional operators of this library. Programs use them with a prefix, such as `veltx.kbit_quantize`.
#pragma once

#include "qef/opset.h"

namespace velt::graph {

// The opset with the operators `kbit_quantize` and `kbit_dequantize`.
class VELTXOpset : public QEF::IROpset {
 public:
  VELTXOpset();
  std::string_view GetName() const override { return "veltx"; }
};

// The opset with the operator `linalg_lstsq`.
class VELTLinalgOpset : public QEF::IROpset {
 public:
  VELTLinalgOpset();
  std::string_view GetName() const override { return "veltlinalg"; }
};

}  // namespace velt::graph
