// Opsets: which operators a program may use, what they take, and what they answer.
#pragma once

#include <velt/qef/context.h>
#include <velt/qef/program.h>

#include <unordered_map>
#include <vector>

namespace QEF {

class OperatorCall;

// What an operator takes under one name.
struct IRParameter {
  enum class Accepts : uint8_t { tensor, scalar, list, tensor_list, state, buffer, any };

  std::string_view name = {};
  Accepts accepts = Accepts::tensor;  // scalar: a tensor of one element; list: rank 1, or one element
  uint32_t data_types = 0;            // bit n: the data type of code n
  bool constant = false;              // must be known when the program is read
  bool optional = false;              // may be absent
  bool several = false;               // one or more values
  bool attribute = false;             // stands among the operation's attributes
  int64_t absent = 0;                 // the number or truth value that an absent one means

  // Reads a list in the notation of the operator table, for instance "x, bias?, strides=i[]?, groups=i?1":
  //   name       a tensor          name=kind  a constant         ...  one or more values
  //   name:kind  a tensor of kind  name~kind  constant or not    ?    may be left out and then means what follows
  //   @name      an attribute
  //   *          any other name
  // Kinds of one element, or, with [] behind, of a list: i int32, I int8, int16 or int32, n these, uint16 or uint32,
  // l int64, u uint32, U uint64, b bool, s string, f a number, e anything. Of whole tensors: F bf16, fp16 or fp32,
  // H fp16, B uint8. Besides: L a list of tensors, S a state, M a buffer, * a tensor or a list.
  static std::vector<IRParameter> Parse(std::string_view text);
  std::string Describe() const;       // "a list of int32 values", for messages
  friend bool operator==(const IRParameter&, const IRParameter&) = default;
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
  static constexpr size_t max_parameters = 20;

  // Checks an operation as a whole. Runs only when the parser's options ask for validation.
  using Validate = ValidationResult (*)(const IROperation& operation);
  // Checks the arguments and finds the results' shapes; runs for every operation. An empty text means good.
  using Infer = std::string (*)(OperatorCall& call);

  // The data type of one result: that of a parameter (of the first one, when that is absent), or a fixed one, or
  // neither: then the program must state the result's type.
  struct Result {
    std::optional<size_t> parameter;
    std::optional<IRDataType> data_type;
    bool optional = false;              // may be left out
    bool several = false;               // there may be more of the same kind

    bool written() const { return !parameter && !data_type; }
  };

  // `results` names data types as Result has them: a parameter, a data type or "written"; ? and ... as above.
  static IROperator Make(std::string_view parameters, std::string_view results, Validate validate, Infer infer);

  std::span<const IRParameter> GetParameters() const { return parameters_; }
  const IRParameter* FindParameter(std::string_view name) const;      // null when no argument can have this name
  bool TakesAnyName() const { return !parameters_.empty() && parameters_.back().name == "*"; }
  std::span<const Result> GetResults() const { return results_; }
  ValidationResult RunValidate(const IROperation& operation) const {
    return validate_ ? validate_(operation) : ValidationResult();
  }
  Infer GetInfer() const { return infer_; }

 private:
  std::vector<IRParameter> parameters_;
  std::vector<Result> results_;
  Validate validate_ = nullptr;
  Infer infer_ = nullptr;
};

class IROpset {
 public:
  virtual ~IROpset() = default;
  virtual std::string_view GetName() const = 0;

  void RegisterOp(std::string_view name, IROperator definition);
  const IROperator* FindOperator(std::string_view canonical_name) const;
  // "there is no operator `softmx`: did you mean `softmax`?", or less when no name is near.
  std::string DescribeUnknown(std::string_view name) const;

  // Searched with any kind of string.
  struct Hash : std::hash<std::string_view> { using is_transparent = void; };
  template <class T> using ByName = std::unordered_map<std::string, T, Hash, std::equal_to<>>;

  // From names as programs write them, plain and with the opset's prefix, to canonical names.
  const ByName<std::string>& GetReversedOperatorNamesMap() const { return names_; }

 private:
  ByName<std::string> names_;
  ByName<IROperator> operators_;
};

}  // namespace QEF
