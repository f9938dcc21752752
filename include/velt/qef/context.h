// The operator sets (opsets) that models may use.
#pragma once

#include <velt/types.h>

#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace QEF { class QEFContext; }

namespace velt {

// Adds the opsets of this library: kbit_quantize and kbit_dequantize in "veltx", linalg_lstsq in "veltlinalg".
VELT_API void RegisterOpsets(QEF::QEFContext& context);

}  // namespace velt

namespace QEF {

class IROpset;

// Holds the opsets tza15 to tza18, and those that velt::RegisterOpsets adds. Call RegisterOpsets before the first model
// is parsed or built: after that, any number of threads may use the context.
class QEFContext {
 public:
  VELT_API static std::shared_ptr<QEFContext> Make();
  VELT_API ~QEFContext();

  VELT_API const IROpset* GetOpset(std::string_view name) const;       // null if there is none

 private:
  friend void velt::RegisterOpsets(QEFContext& context);

  QEFContext();
  // Does nothing if there is an opset of this name.
  void RegisterOpset(std::string_view name, std::unique_ptr<IROpset> opset);

  std::map<std::string, std::unique_ptr<IROpset>, std::less<>> opsets_;
};

}  // namespace QEF
