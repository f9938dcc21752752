// Building blocks for the readers of operators. A reader converts an operation of the model to `Operation` objects. It
// is a table entry that lists its steps:
//
//   {"softmax", make_reader<op::softmax>(store_input("input", "x"), store_axis(&op::softmax::axis, "axis", 0),
//                                        store_output())},
//
// If a step fails, it throws a ReadFailure, and neither the operation nor its outputs are added to the block. Readers
// with special rules are functions that use `OperationParser` directly.
#pragma once

#include "frontend/arguments.h"
#include "frontend/value_type.h"

#include <concepts>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace velt::graph_compiler {

// Which argument of a parameter to read, and the error message if it is missing. The default message names the
// parameter.
struct ArgumentOptions { size_t index = 0; std::string message = {}; };

// Creates an `Operation` for a model operation. Owns the new operation and its output tensors until they are added to
// the block.
class OperationParserBase {
 public:
  ParserSubgraphContext& context;
  const QEF::IROperation& qef_op;
  const ParseContext& opsets;

  // --- Tensors ---
  // Binds the tensor of an argument to the operation's input `name`. Fails if the argument is missing.
  Tensor& read_input(std::string_view name, std::string_view parameter, const ArgumentOptions& options = {});
  // Creates the tensor for a result of the model operation, and binds it to the output `name` of the new `Operation`.
  Tensor& create_output(std::string_view name, size_t index = 0);
  // Like `create_output`, but adds the tensor to the block immediately, so that nested blocks can write to the tensor.
  Tensor* add_output(std::string_view name, size_t index = 0);

  // --- Constants ---
  const QEF::IRValue* find_constant_value(std::string_view parameter, size_t index = 0) const {
    return qef_op.TryGetParameterValue(parameter, index);
  }
  // Returns a constant argument, converted to T: float, half, int32_t, bool or std::string. Returns `default_value` if
  // the argument is missing, or only known at run time.
  template <class T> T read_constant(std::string_view parameter, T default_value = {}) const {
    const QEF::IRValue* argument = find_constant_value(parameter);
    if (!argument) return default_value;
    if constexpr (std::is_same_v<T, float>) return scalar_to_float(*argument);
    else if constexpr (std::is_same_v<T, half>) return scalar_to_half(*argument);
    else if constexpr (std::is_same_v<T, bool>) return scalar_to_bool(*argument);
    else if constexpr (std::is_same_v<T, std::string>) return argument->template GetScalar<std::string>();
    else return static_cast<T>(scalar_to_int32(*argument));
  }
  // Returns a constant argument with integers or booleans. Returns an empty list if the argument is missing, or only
  // known at run time.
  std::vector<int64_t> read_ints(std::string_view parameter) const;
  // Returns a constant argument that is an axis of a tensor with `rank` dimensions. Adds the rank to negative values.
  int64_t read_axis(std::string_view parameter, size_t rank, int64_t default_value = 0) const;
  // Does the same for a constant argument with several axes.
  std::vector<int64_t> read_axes(std::string_view parameter, size_t rank) const;
  // Returns a constant scalar, which the caller stores in a field of the operation. If weights are stored in a separate
  // file, the scalar is also bound as the input `parameter`. `generate_ir` must then pass this input to the kernel,
  // unless other weights already contain the scalar.
  float read_and_add_weight_scalar(std::string_view parameter, float default_value = 0);
  void add_scalar_weight_input(std::string_view parameter, float value);

  // Adds the operation and its outputs to the block.
  void add_operation_to_block();

 protected:
  OperationParserBase(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets,
                      std::unique_ptr<Operation> operation);

  std::unique_ptr<Operation> operation_;

 private:
  std::vector<std::unique_ptr<Tensor>> outputs_;
};

// `parser.read_...` reads the model operation, and `parser->...` is a member of the new `Operation`.
template <std::derived_from<Operation> Op> class OperationParser : public OperationParserBase {
 public:
  Op* const op;

  OperationParser(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets)
      : OperationParserBase(context, qef_op, opsets, make_operation(qef_op, opsets)),
        op(static_cast<Op*>(operation_.get())) {}

  Op* operator->() const { return op; }

 private:
  // Operation classes that implement several operators are constructed with the canonical operator name.
  static std::unique_ptr<Op> make_operation(const QEF::IROperation& qef_op, const ParseContext& opsets) {
    if constexpr (std::constructible_from<Op, std::string>)
      return std::make_unique<Op>(opsets.canonical_operator_name(qef_op));
    else return std::make_unique<Op>();
  }
};

// Returns a reader that creates an `Op`, and calls step(parser) for each step. Steps may use inputs and outputs that
// earlier steps have bound: `store_axis` needs the input "input", for example.
template <class Op, class... Steps> OpReader make_reader(Steps... steps) {
  return [=](ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
    OperationParser<Op> parser(context, qef_op, opsets);
    (steps(parser), ...);
    parser.add_operation_to_block();
  };
}

// --- Steps ----------------------------------------------------------------------------------------------

inline auto store_input(const char* name, const char* parameter) {
  return [=](OperationParserBase& parser) { parser.read_input(name, parameter); };
}
inline auto store_output(const char* name = "output", size_t index = 0) {
  return [=](OperationParserBase& parser) { parser.create_output(name, index); };
}
// Returns a step that stores a constant argument in a field of the operation. A missing argument is replaced by
// `default_value`.
template <class Class, class T> auto store_constant(T Class::*field, const char* parameter, T default_value = {}) {
  return [=](auto& parser) { (*parser.op).*field = parser.template read_constant<T>(parameter, default_value); };
}
// Returns a step that stores an axis of the input "input" in a field of the operation.
template <class Class, class T>
auto store_axis(T Class::*field, const char* parameter, int64_t default_value = 0) {
  return [=](auto& parser) {
    const size_t rank = parser.op->input("input")->rank();
    (*parser.op).*field = static_cast<T>(parser.read_axis(parameter, rank, default_value));
  };
}

// --- Sizes ----------------------------------------------------------------------------------------------

inline constexpr int64_t unknown_size = -1;

// Returns the product of the sizes, or `unknown_size` if a size is dynamic or the product overflows.
inline int64_t multiply_sizes(std::span<const int64_t> sizes) {
  int64_t product = 1;
  for (const int64_t size : sizes) {
    const bool is_dynamic = size < 0;
    if (is_dynamic || __builtin_mul_overflow(product, size, &product)) return unknown_size;
  }
  return product;
}

// --- Additional operations ------------------------------------------------------------------------------

inline Tensor* add_intermediate_tensor(ParserSubgraphContext& context, const Tensor& prototype, std::string name,
                                       std::vector<int64_t> sizes) {
  auto tensor = std::make_unique<Tensor>(std::move(name));
  tensor->data_type = prototype.data_type;
  tensor->set_shape(std::move(sizes));
  return context.add_tensor(std::move(tensor));
}

// Adds an operation that has no counterpart in the model, because an operator of the model is converted to several
// operations. Binds its input and output, and optionally an input "shape". `kind` is its name in messages, which also
// give the location of `origin`. Returns the new operation.
template <class Op>
Op& add_internal_op(ParserSubgraphContext& context, const Operation& origin, const char* kind, Tensor* input,
                    Tensor* output, Tensor* shape = nullptr) {
  auto new_op = std::make_unique<Op>();
  new_op->kind = kind;
  new_op->type = std::string("internal.") + kind;
  new_op->location = origin.location;
  new_op->set_input("input", input);
  if (shape) new_op->set_input("shape", shape);
  new_op->set_output("output", output);
  Op& added_op = *new_op;
  context.subgraph().add_operation(std::move(new_op));
  return added_op;
}

// --- The table ------------------------------------------------------------------------------------------

struct NamedReader {
  std::string name;         // canonical operator name
  OpReader reader;
};
using NamedReaders = std::vector<NamedReader>;

// Adds a table row with the same reader for each of the operators.
inline void add_readers(NamedReaders& readers, std::initializer_list<const char*> names, const OpReader& reader) {
  for (const char* name : names) readers.push_back({name, reader});
}

}  // namespace velt::graph_compiler
