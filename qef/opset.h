// Opsets: the operators that a program can use, with their parameters and results.
#pragma once

#include <velt/qef/context.h>
#include <velt/qef/program.h>

#include <unordered_map>
#include <vector>

namespace QEF {

class OperatorCall;

// A parameter of an operator.
struct IRParameter {
  enum class Accepts : uint8_t { tensor, scalar, list, tensor_list, state, buffer, any };

  std::string_view name = {};
  Accepts accepts = Accepts::tensor;  // scalar: a tensor with one element; list: a tensor of rank 1, or with one
                                      // element
  uint32_t data_types = 0;            // bit n: accepts the data type with code n
  bool must_be_constant = false;      // its value must be known when the program is parsed
  bool is_optional = false;           // can be omitted
  bool is_variadic = false;           // takes one or more values
  bool is_attribute = false;          // is written as an attribute of the operation
  int64_t default_value = 0;          // an integer or boolean; used if the argument is omitted

  // Parses a list of parameters, as in the operator table: "x, bias?, strides=i[]?, groups=i?1".
  //   name       a tensor           name=kind  a constant             ...  one or more values
  //   name:kind  a tensor of kind   name~kind  constant or not        ?    optional, followed by the default value
  //   @name      an attribute       *          any other name
  //
  // Kinds of scalars, or of lists if followed by []:
  //   i int32    I int8, int16 or int32    n as I, or uint16 or uint32    l int64    u uint32    U uint64
  //   b bool     s string                  f any number                   e any type
  //
  // Kinds of tensors:
  //   F bf16, fp16 or fp32    H fp16    B uint8
  // Other kinds:
  //   L a list of tensors    S a state    M a buffer    * a tensor or a list
  static std::vector<IRParameter> Parse(std::string_view text);
  std::string Describe() const;       // for messages, such as "a list of int32 values"
  friend bool operator==(const IRParameter&, const IRParameter&) = default;
};

// The result of a validation function.
struct ValidationResult {
  enum Code { success = 0, bad_shape = 313, bad_value = 315 };

  Code code = success;
  std::string text;
  IRLocation location;
  explicit operator bool() const { return code == success; }
};

// The definition of an operator.
class IROperator {
 public:
  static constexpr size_t max_parameters = 20;

  // Checks a complete operation. It is only called if the parser's options enable validation.
  using Validate = ValidationResult (*)(const IROperation& operation);
  // Checks the arguments of an operation, and infers the shapes of its results. It is called for every operation.
  // Returns an error text, or an empty one.
  using Infer = std::string (*)(OperatorCall& call);

  // The data type of a result. It is that of a parameter, or of the first parameter if that one is omitted, or a fixed
  // type. If neither is set, the program must declare the type of the result.
  struct Result {
    std::optional<size_t> parameter;
    std::optional<IRDataType> data_type;
    bool is_optional = false;           // can be omitted
    bool is_variadic = false;           // can occur several times

    bool needs_declared_type() const { return !parameter && !data_type; }
  };

  // Makes a definition. `results` lists the data type of each result: the name of a parameter, a data type, or
  // "written" if it must be declared. As in `IRParameter::Parse`, ? means optional and ... variadic.
  static IROperator Make(std::string_view parameters, std::string_view results, Validate validate, Infer infer);

  std::span<const IRParameter> GetParameters() const { return parameters_; }
  const IRParameter* FindParameter(std::string_view name) const;      // null if no argument can have this name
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
  // Returns an error text such as "there is no operator `softmx`: did you mean `softmax`?". The suggestion is left out
  // if no operator has a similar name.
  std::string DescribeUnknown(std::string_view name) const;

  // Maps whose string keys can be looked up without making a std::string.
  struct Hash : std::hash<std::string_view> { using is_transparent = void; };
  template <class T> using ByName = std::unordered_map<std::string, T, Hash, std::equal_to<>>;

  // Maps the names that programs can use, with and without the opset's prefix, to canonical names.
  const ByName<std::string>& GetReversedOperatorNamesMap() const { return names_; }

 private:
  ByName<std::string> names_;
  ByName<IROperator> operators_;
};

}  // namespace QEF
