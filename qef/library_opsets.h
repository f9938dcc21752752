// Opsets with additional operators of this library. Programs use them with a prefix, such as `veltx.kbit_quantize`.
#pragma once

#include "qef/opset.h"

namespace velt::graph {

// Contains kbit_quantize and kbit_dequantize.
class VELTXOpset : public QEF::IROpset {
 public:
  VELTXOpset();
  std::string_view GetName() const override { return "veltx"; }
};

// Contains linalg_lstsq.
class VELTLinalgOpset : public QEF::IROpset {
 public:
  VELTLinalgOpset();
  std::string_view GetName() const override { return "veltlinalg"; }
};

}  // namespace velt::graph
