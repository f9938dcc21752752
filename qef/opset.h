// Opsets: sets of operators, with the definitions of their parameters and results.
#pragma once

#include <velt/qef/context.h>
#include <velt/qef/program.h>

#include <algorithm>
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
  uint32_t data_types = 0;            // bit mask of the data types that are accepted
  bool must_be_constant = false;      // the argument must be known when the program is parsed
  bool is_optional = false;           // the argument can be omitted
  bool is_variadic = false;           // the parameter takes one or more values
  bool is_attribute = false;          // the argument is an attribute of the operation
  int64_t default_value = 0;          // value of an omitted integer or boolean argument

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
  std::string Describe() const;       // returns a description for error messages, such as "a list of int32 values"
  friend bool operator==(const IRParameter&, const IRParameter&) = default;
};

// The result of validating an operation.
struct ValidationResult {
  enum Code { success = 0, bad_shape = 313, bad_value = 315 };

  Code code = success;
  std::string text;
  IRLocation location;
  explicit operator bool() const { return code == success; }
};

// The definition of an operator: its parameters and results, and the functions that check it.
class IROperator {
 public:
  static constexpr size_t max_parameters = 20;

  // Validates a complete operation. Only called if the parser's options enable validation.
  using Validate = ValidationResult (*)(const IROperation& operation);
  // Checks the arguments of an operation, and infers the types of its results. Called for every operation. Returns an
  // error text, or an empty text on success.
  using Infer = std::string (*)(OperatorCall& call);

  // Determines the data type of a result: the type of an argument (`parameter`), or a fixed type (`data_type`). If the
  // argument is omitted, the first argument's type is used. If neither member is set, programs must declare the type.
  struct ResultDefinition {
    std::optional<size_t> parameter = {};
    std::optional<IRDataType> data_type = {};
    bool is_optional = false;           // the result can be omitted
    bool is_variadic = false;           // the operation can have several such results

    bool needs_declared_type() const { return !parameter && !data_type; }
  };

  // Creates the definition of an operator. `parameters` is parsed by `IRParameter::Parse`. `results` lists the data
  // type of each result: the name of a parameter, a data type, or "written" if programs must declare the type. An entry
  // ends in ? for an optional result, and in ... for a result that can occur several times.
  static IROperator Make(std::string_view parameters, std::string_view results, Infer infer,
                         Validate validate = nullptr);

  std::span<const IRParameter> GetParameters() const { return parameters_; }
  const IRParameter* FindParameter(std::string_view name) const;      // returns null if there is no such parameter
  bool AcceptsAnyParameterName() const { return !parameters_.empty() && parameters_.back().name == "*"; }
  std::span<const ResultDefinition> GetResults() const { return results_; }
  // Returns the definition of result i. The last definition is also that of all further results.
  const ResultDefinition& GetResult(size_t i) const { return results_[std::min(i, results_.size() - 1)]; }
  ValidationResult RunValidate(const IROperation& operation) const {
    return validate_ ? validate_(operation) : ValidationResult();
  }
  Infer GetInfer() const { return infer_; }

 private:
  std::vector<IRParameter> parameters_;
  std::vector<ResultDefinition> results_;
  Validate validate_ = nullptr;
  Infer infer_ = nullptr;
};

class IROpset {
 public:
  virtual ~IROpset() = default;
  virtual std::string_view GetName() const = 0;

  void RegisterOp(std::string_view name, IROperator definition);
  const IROperator* FindOperator(std::string_view unprefixed_name) const;
  // Returns an error text such as "there is no operator `softmx`: did you mean `softmax`?". The suggestion is omitted
  // if no operator has a similar name.
  std::string DescribeUnknownOperator(std::string_view name) const;

  // Hash tables with string keys, which can be searched for a std::string_view without an allocation.
  struct Hash : std::hash<std::string_view> { using is_transparent = void; };
  template <class T> using ByName = std::unordered_map<std::string, T, Hash, std::equal_to<>>;

  // Maps the names that programs can use to canonical names. Programs can use each name with and without the opset's
  // prefix.
  const ByName<std::string>& GetReversedOperatorNamesMap() const { return unprefixed_names_; }

 private:
  ByName<std::string> unprefixed_names_;
  ByName<IROperator> operators_;
};

}  // namespace QEF
