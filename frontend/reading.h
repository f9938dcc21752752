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
#include <string>
#include <vector>

namespace velt::graph_compiler {

// Carries one operation from the model to the block. Owns it, and its outputs, until `finish`.
template <std::derived_from<Operation> Op> class Reading {
 public:
  ParserSubgraphContext& context;
  const QEF::IROperation& source;
  const ParseContext& names;
  std::unique_ptr<Op> op;

  // An op class that tells its operators apart takes the canonical name.
  Reading(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names)
      : context(context), source(source), names(names) {
    if constexpr (std::constructible_from<Op, std::string>)
      op = std::make_unique<Op>(names.canonical_operator_name(source));
    else op = std::make_unique<Op>();
    read_operation_common(*op, source, names);
  }

  Op* operator->() const { return op.get(); }

  [[noreturn]] void fail(const std::string& text, uint32_t level = MessageLevel::error) const {
    throw ReadFailure{level, text};
  }

  // --- Tensors ---
  Tensor& input(std::string_view name, std::string_view parameter, size_t index = 0, std::string message = {}) {
    Tensor* tensor = read_tensor_argument(context, source, parameter, index);
    if (!tensor) fail(message.empty() ? "Failed to parse " + std::string(parameter) + " argument" : message);
    op->set_input(name, tensor);
    return *tensor;
  }
  Tensor& output(std::string_view name, size_t index = 0) {
    if (index >= source.GetOutputs().size()) fail("the operation has too few results");
    const QEF::IRNamedValueType& result = source.GetOutputs()[index];
    auto tensor = read_value_type(result.GetName(), result.GetType(), source.GetLocation(), context.get_options());
    if (!tensor) throw ReadFailure{0, {}};
    op->set_output(name, tensor.get());
    outputs_.push_back(std::move(tensor));
    return *outputs_.back();
  }

  // The same, added to the block at once: for operations whose nested blocks write it.
  Tensor* output_now(std::string_view name, size_t index) {
    output(name, index);
    Tensor* tensor = context.add_tensor(std::move(outputs_.back()));
    outputs_.pop_back();
    return tensor;
  }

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
  std::vector<int64_t> ints(std::string_view parameter) const {
    std::vector<int64_t> result;
    if (const QEF::IRValue* given = value(parameter))
      (void)(append<int32_t>(*given, result) || append<int8_t>(*given, result) || append<int16_t>(*given, result) ||
             append<uint32_t>(*given, result) || append<int64_t>(*given, result) || append<bool>(*given, result));
    return result;
  }
  // An axis counted from the front, whichever way it was written.
  int64_t axis(std::string_view parameter, size_t rank, int64_t absent) const {
    const int64_t axis = constant<int32_t>(parameter, static_cast<int32_t>(absent));
    return axis < 0 ? axis + static_cast<int64_t>(rank) : axis;
  }
  // A scalar parameter that the op keeps as a number. Weights written apart from the graph want it as an input too.
  float weight_scalar(std::string_view parameter, float absent) {
    const float number = constant<float>(parameter, absent);
    bind_weight_scalar(parameter, number);
    return number;
  }
  void bind_weight_scalar(std::string_view parameter, float number) {
    if (context.weights_inline()) return;
    auto tensor = TensorConstant::make_fp32(anonymous_argument_name(source, parameter), std::span(&number, 1));
    op->set_input(parameter, context.add_tensor(std::move(tensor)));
  }

  // Hands the outputs, then the operation, to the block.
  int finish() {
    for (std::unique_ptr<Tensor>& tensor : outputs_) context.add_tensor(std::move(tensor));
    context.subgraph().add_operation(std::move(op));
    return 0;
  }

 private:
  template <class T> static bool append(const QEF::IRValue& value, std::vector<int64_t>& result) {
    const auto view = value.AsTensor().template TryGetDataView<T>();
    if (view) result.insert(result.end(), view->begin(), view->end());
    return view.has_value();
  }

  std::vector<std::unique_ptr<Tensor>> outputs_;
};

// Runs a reading; a failure is reported at the operation's place and answered with -1.
template <class F> int attempt(ParserSubgraphContext& context, const QEF::IROperation& source, F&& f) {
  try {
    return f();
  } catch (const ReadFailure& failure) {
    if (failure.level)
      context.report_message(failure.level, source.GetLocation().ToString(), failure.text, qef_op_id(source));
    return -1;
  }
}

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
  return [=](auto& reading) { reading.input(name, parameter); };
}
inline auto out(const char* name = "output", size_t index = 0) {
  return [=](auto& reading) { reading.output(name, index); };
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
