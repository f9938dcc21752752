// Building blocks for the readers of operators. A reader is a table entry that lists its steps:
//
//   {"softmax", make_reader<op::softmax>(in("input", "x"), axis(&op::softmax::axis, "axis", 0), out())},
//
// If a step fails, the error is reported, and neither the operation nor its outputs are added to the block. Readers
// with special rules are functions that use `OperationParser` directly, inside `catch_read_failure`.
#pragma once

#include "frontend/arguments.h"
#include "frontend/value_type.h"

#include <concepts>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace velt::graph_compiler {

// Creates an `Operation` from an operation of the model. Owns the operation and its outputs until `finish`.
class OperationParserBase {
 public:
  ParserSubgraphContext& context;
  const QEF::IROperation& source;
  const ParseContext& names;

  [[noreturn]] void fail(const std::string& text, uint32_t level = MessageLevel::error) const {
    throw ReadFailure{level, text};
  }

  // --- Tensors ---
  Tensor& input(std::string_view name, std::string_view parameter, size_t index = 0, const std::string& message = {});
  Tensor& output(std::string_view name, size_t index = 0);
  // Does the same, but adds the tensor to the block immediately, so that nested blocks can write it.
  Tensor* add_output(std::string_view name, size_t index);

  // --- Constants ---
  const QEF::IRValue* value(std::string_view parameter, size_t index = 0) const {
    return source.TryGetParameterValue(parameter, index);
  }
  // Returns a constant argument as float, half, int32_t, bool or std::string.
  template <class T> T constant(std::string_view parameter, T default_value) const {
    const QEF::IRValue* argument = value(parameter);
    if (!argument) return default_value;
    if constexpr (std::is_same_v<T, float>) return scalar_to_float(*argument);
    else if constexpr (std::is_same_v<T, half>) return scalar_to_half(*argument);
    else if constexpr (std::is_same_v<T, bool>) return scalar_to_bool(*argument);
    else if constexpr (std::is_same_v<T, std::string>) return argument->template GetScalar<std::string>();
    else return static_cast<T>(scalar_to_int32(*argument));
  }
  // Returns a list of integers or booleans. Returns an empty list if the argument is missing or only known at run time.
  std::vector<int64_t> ints(std::string_view parameter) const;
  // Returns an axis. Negative values, which count from the last axis, are converted.
  int64_t axis(std::string_view parameter, size_t rank, int64_t default_value) const;
  // Returns a scalar that the operation stores in a field. If weights are stored in a separate file, also binds the
  // scalar as an input.
  float weight_scalar(std::string_view parameter, float default_value);
  void bind_weight_scalar(std::string_view parameter, float value);

  // Adds the outputs and the operation to the block.
  int finish();

 protected:
  OperationParserBase(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names,
                      std::unique_ptr<Operation> operation);

  std::unique_ptr<Operation> operation_;

 private:
  std::vector<std::unique_ptr<Tensor>> outputs_;
};

template <std::derived_from<Operation> Op> class OperationParser : public OperationParserBase {
 public:
  Op* const op;

  OperationParser(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names)
      : OperationParserBase(context, source, names, make(source, names)), op(static_cast<Op*>(operation_.get())) {}

  Op* operator->() const { return op; }

 private:
  // Classes that implement several operators get the canonical name.
  static std::unique_ptr<Op> make(const QEF::IROperation& source, const ParseContext& names) {
    if constexpr (std::constructible_from<Op, std::string>)
      return std::make_unique<Op>(names.canonical_operator_name(source));
    else return std::make_unique<Op>();
  }
};

// Runs `read`. Returns its result, or -1 after reporting a ReadFailure with the location of the operation.
int catch_read_failure(ParserSubgraphContext& context, const QEF::IROperation& source,
                       const std::function<int()>& read);

template <class Op, class... Steps> OpReader make_reader(Steps... steps) {
  return [=](ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
    return catch_read_failure(context, source, [&] {
      OperationParser<Op> parser(context, source, names);
      (steps(parser), ...);
      return parser.finish();
    });
  };
}

// --- Steps ----------------------------------------------------------------------------------------------

inline auto in(const char* name, const char* parameter) {
  return [=](OperationParserBase& parser) { parser.input(name, parameter); };
}
inline auto out(const char* name = "output", size_t index = 0) {
  return [=](OperationParserBase& parser) { parser.output(name, index); };
}
// Stores a constant argument in a field of the operation, or `default_value` if the argument is missing.
template <class Class, class T> auto constant(T Class::*field, const char* parameter, T default_value = {}) {
  return [=](auto& parser) { (*parser.op).*field = parser.template constant<T>(parameter, default_value); };
}
// Stores an axis of the input `input_name` in a field of the operation.
template <class Class, class T>
auto axis(T Class::*field, const char* parameter, int64_t default_value, const char* input_name = "input") {
  return [=](auto& parser) {
    (*parser.op).*field = static_cast<T>(parser.axis(parameter, parser.op->input(input_name)->rank(), default_value));
  };
}

// --- Additional operations ------------------------------------------------------------------------------

inline Tensor* add_intermediate(ParserSubgraphContext& context, const Tensor& prototype, std::string name,
                                std::vector<int64_t> sizes) {
  auto tensor = std::make_unique<Tensor>(std::move(name));
  tensor->data_type = prototype.data_type;
  tensor->set_shape(std::move(sizes));
  return context.add_tensor(std::move(tensor));
}

// Adds an operation that the model doesn't contain. It gets the location of `origin`.
template <class Op>
Op& add_internal_op(ParserSubgraphContext& context, const Operation& origin, const char* kind, Tensor* input,
                    Tensor* output, Tensor* shape = nullptr) {
  auto added = std::make_unique<Op>();
  added->kind = kind;
  added->type = std::string("internal.") + kind;
  added->location = origin.location;
  added->set_input("input", input);
  if (shape) added->set_input("shape", shape);
  added->set_output("output", output);
  Op& result = *added;
  context.subgraph().add_operation(std::move(added));
  return result;
}

// --- The table ------------------------------------------------------------------------------------------

struct ReaderRow {
  std::string name;         // canonical operator name
  OpReader reader;
};
using ReaderRows = std::vector<ReaderRow>;

// Adds the same reader for several operators.
inline void add_rows(ReaderRows& rows, std::initializer_list<const char*> names, const OpReader& reader) {
  for (const char* name : names) rows.push_back({name, reader});
}

}  // namespace velt::graph_compiler
