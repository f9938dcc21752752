// The common opsets (sets of operators), which every program can use.
#pragma once

#include "qef/opset.h"

namespace QEF {

// Creates one of the opsets that every program can use. `name` is one of tza15 to tza18, and must stay valid as long as
// the opset.
std::unique_ptr<IROpset> MakeCommonOpset(std::string_view name);

}  // namespace QEF
