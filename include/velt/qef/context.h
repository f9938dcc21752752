// Where programs are made: the opsets that they may use.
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

// Knows tza15 to tza18 from the start. Add those of this library before the first program; after that any number of
// threads may use one context.
class QEFContext {
 public:
  VELT_API static std::shared_ptr<QEFContext> Make();
  VELT_API ~QEFContext();

  VELT_API const IROpset* GetOpset(std::string_view name) const;       // null when there is none

 private:
  friend void velt::RegisterOpsets(QEFContext& context);

  QEFContext();
  // An opset whose name is taken is dropped.
  void RegisterOpset(std::string_view name, std::unique_ptr<IROpset> opset);

  std::map<std::string, std::unique_ptr<IROpset>, std::less<>> opsets_;
};

}  // namespace QEF
