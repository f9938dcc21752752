// The operators that this library adds to the common ones.
#pragma once

#include "qef/opset.h"

namespace velt::graph {

// kbit_quantize and kbit_dequantize.
class VELTXOpset : public QEF::IROpset {
 public:
  VELTXOpset();
  std::string_view GetName() const override { return "veltx"; }
};

// linalg_lstsq.
class VELTLinalgOpset : public QEF::IROpset {
 public:
  VELTLinalgOpset();
  std::string_view GetName() const override { return "veltlinalg"; }
};

}  // namespace velt::graph
