// An op reader is a row of steps:
//
//   {"softmax", reads<op::softmax>(in("input", "x"), axis(&op::softmax::axis, "axis", 0), out())},
//
// A step that fails ends the reading with its message, and nothing of the operation reaches the block. Readers with
// rules of their own are functions that use `Reading` directly, inside `attempt`.
#pragma once

#include "frontend/arguments.h"
#include "frontend/value_type.h"

#include <concepts>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace velt::graph_compiler {

// Carries one operation from the model to the block. Owns it, and its outputs, until `finish`.
class AnyReading {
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
  // The same, added to the block at once: for operations whose nested blocks write it.
  Tensor* output_now(std::string_view name, size_t index);

  // --- Constants ---
  const QEF::IRValue* value(std::string_view parameter, size_t index = 0) const {
    return source.TryGetParameterValue(parameter, index);
  }
  // float, int32_t, half, bool or std::string.
  template <class T> T constant(std::string_view parameter, T absent) const {
    const QEF::IRValue* given = value(parameter);
    if (!given) return absent;
    if constexpr (std::is_same_v<T, float>) return scalar_to_float(*given);
    else if constexpr (std::is_same_v<T, half>) return scalar_to_half(*given);
    else if constexpr (std::is_same_v<T, bool>) return scalar_to_bool(*given);
    else if constexpr (std::is_same_v<T, std::string>) return given->template GetScalar<std::string>();
    else return static_cast<T>(scalar_to_int32(*given));
  }
  // A list of whole numbers or truth values; empty when it is not given or known only at run time.
  std::vector<int64_t> ints(std::string_view parameter) const;
  // An axis counted from the front, whichever way it was written.
  int64_t axis(std::string_view parameter, size_t rank, int64_t absent) const;
  // A scalar parameter that the op keeps as a number. Weights written apart from the graph want it as an input too.
  float weight_scalar(std::string_view parameter, float absent);
  void bind_weight_scalar(std::string_view parameter, float number);

  // Hands the outputs, then the operation, to the block.
  int finish();

 protected:
  AnyReading(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names,
             std::unique_ptr<Operation> operation);

  std::unique_ptr<Operation> operation_;

 private:
  std::vector<std::unique_ptr<Tensor>> outputs_;
};

template <std::derived_from<Operation> Op> class Reading : public AnyReading {
 public:
  Op* const op;

  Reading(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names)
      : AnyReading(context, source, names, make(source, names)), op(static_cast<Op*>(operation_.get())) {}

  Op* operator->() const { return op; }

 private:
  // An op class that tells its operators apart takes the canonical name.
  static std::unique_ptr<Op> make(const QEF::IROperation& source, const ParseContext& names) {
    if constexpr (std::constructible_from<Op, std::string>)
      return std::make_unique<Op>(names.canonical_operator_name(source));
    else return std::make_unique<Op>();
  }
};

// Runs a reading; a failure is reported at the operation's place and answered with -1.
int attempt(ParserSubgraphContext& context, const QEF::IROperation& source, const std::function<int()>& read);

template <class Op, class... Steps> OpReader reads(Steps... steps) {
  return [=](ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
    return attempt(context, source, [&] {
      Reading<Op> reading(context, source, names);
      (steps(reading), ...);
      return reading.finish();
    });
  };
}

// --- Steps ----------------------------------------------------------------------------------------------

inline auto in(const char* name, const char* parameter) {
  return [=](AnyReading& reading) { reading.input(name, parameter); };
}
inline auto out(const char* name = "output", size_t index = 0) {
  return [=](AnyReading& reading) { reading.output(name, index); };
}
// A constant into a field of the op; `absent` when it is not given.
template <class Class, class T> auto number(T Class::*field, const char* parameter, T absent = {}) {
  return [=](auto& reading) { (*reading.op).*field = reading.template constant<T>(parameter, absent); };
}
// An axis of the tensor bound as `of`.
template <class Class, class T>
auto axis(T Class::*field, const char* parameter, int64_t absent, const char* of = "input") {
  return [=](auto& reading) {
    (*reading.op).*field = static_cast<T>(reading.axis(parameter, reading.op->input(of)->rank(), absent));
  };
}

// --- Further operations ---------------------------------------------------------------------------------

inline Tensor* add_like(ParserSubgraphContext& context, const Tensor& like, std::string name,
                        std::vector<int64_t> sizes) {
  auto tensor = std::make_unique<Tensor>(std::move(name));
  tensor->data_type = like.data_type;
  tensor->set_shape(std::move(sizes));
  return context.add_tensor(std::move(tensor));
}

// An operation of the compiler's own.
template <class Op>
Op& add_between(ParserSubgraphContext& context, const Operation& by, const char* kind, Tensor* from, Tensor* to,
                 Tensor* shape = nullptr) {
  auto added = std::make_unique<Op>();
  added->kind = kind;
  added->type = std::string("internal.") + kind;
  added->location = by.location;
  added->set_input("input", from);
  if (shape) added->set_input("shape", shape);
  added->set_output("output", to);
  Op& result = *added;
  context.subgraph().add_operation(std::move(added));
  return result;
}

// --- The table ------------------------------------------------------------------------------------------

struct ReaderRow {
  std::string name;         // canonical
  OpReader reader;
};
using ReaderRows = std::vector<ReaderRow>;

// One reader under several names.
inline void add_rows(ReaderRows& rows, std::initializer_list<const char*> names, const OpReader& reader) {
  for (const char* name : names) rows.push_back({name, reader});
}

}  // namespace velt::graph_compiler
