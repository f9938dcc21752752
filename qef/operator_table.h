// The operators that are available in every program.
#pragma once

#include "qef/opset.h"

namespace QEF {

// Returns a new opset. `name` is one of tza15 to tza18, and must outlive the opset.
std::unique_ptr<IROpset> MakeCommonOpset(std::string_view name);

}  // namespace QEF
