// Opsets: which operators a program may use, what they take, and what they answer.
#pragma once

#include "platform/qef/program.h"

#include <unordered_map>
#include <vector>

namespace QEF {

class OperatorCall;

// What an operator takes under one name.
struct IRParameter {
  enum class Accepts : uint8_t {
    tensor,           // any shape
    scalar,           // a tensor of one element
    list,             // rank 1, or one element
    list_value,       // a list of tensors
    state,
    buffer,
    any,              // tensors and lists
  };

  std::string_view name;
  Accepts accepts = Accepts::tensor;
  uint32_t data_types = 0;            // bit n: the data type of code n
  bool constant = false;              // must be known when the program is read
  bool optional = false;              // may be absent
  bool several = false;               // one or more values
  int64_t absent = 0;                 // what an absent number means

  // Reads the notation of the operator table, for instance "x, bias?, strides=i[]?, groups=i?1":
  //   ?  may be left out, followed by the number or truth value that it then is
  //   ...  one or more values
  //   =kind  constant;  ~kind  constant or not;  :kind  a tensor of these data types
  // Kinds: i int32, I int8, int16 or int32, u uint32, b bool, s string, f a number, F bf16, fp16 or fp32, B uint8,
  // l a list of tensors, S a state, M a tensor buffer, * anything; [] makes a list of it.
  static std::vector<IRParameter> Parse(std::string_view text);
};

// The verdict of a validation callback.
struct ValidationResult {
  enum Code { success = 0, bad_shape = 313, bad_value = 315 };

  Code code = success;
  std::string text;
  IRLocation location;
  explicit operator bool() const { return code == success; }
};

// One row of the operator table.
class IROperator {
 public:
  // Checks an operation as a whole. Runs only when the parser's options ask for validation.
  using Validate = ValidationResult (*)(const IROperation& operation);
  // Checks the arguments and finds the shapes of the results; runs for every operation. An empty text means good.
  using Infer = std::string (*)(OperatorCall& call);

  // `results` lists the results' data types: a parameter's name (its data type), a data type, or "written" (the
  // program must state the type); `?` behind the last one says that it may be left out, `...` that there may be more.
  // Both texts must outlive the operator.
  static IROperator Make(std::string_view parameters, std::string_view results, Validate validate, Infer infer);

  std::span<const IRParameter> GetParameters() const { return parameters_; }

 private:
  friend class Parser;
  std::vector<IRParameter> parameters_;
  std::string_view results_;
  Validate validate_ = nullptr;
  Infer infer_ = nullptr;
};

class IROpset {
 public:
  virtual ~IROpset() = default;
  virtual std::string_view GetName() const = 0;

  void RegisterOp(std::string_view name, IROperator definition);
  const IROperator* FindOperator(std::string_view canonical_name) const;

  // From names as programs write them, plain and with the opset's prefix, to canonical names.
  using NameMap = std::unordered_map<std::string, std::string>;
  const NameMap& GetReversedOperatorNamesMap() const { return names_; }

 private:
  NameMap names_;
  std::unordered_map<std::string, IROperator> operators_;
};

// The opsets that programs are read with: tza15 to tza18 from the start. Register others before parsing; after
// that any number of threads may use one context.
class QEFContext {
 public:
  static std::shared_ptr<QEFContext> Make();

  const IROpset* GetOpset(std::string_view name) const;       // null when there is none
  // An opset whose name is taken is dropped.
  void RegisterOpset(std::string_view name, std::unique_ptr<IROpset> opset);

 private:
  std::map<std::string, std::unique_ptr<IROpset>, std::less<>> opsets_;
};

}  // namespace QEF
