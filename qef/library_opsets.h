// Opsets with operators that only this library has, in addition to the common ones.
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
