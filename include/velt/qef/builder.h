// Builds a model without text, as an IRProgram: functions, blocks and operations are added one by one, with the same
// checks as in parsed text. An invalid call throws std::invalid_argument with the reason, and adds nothing.
// docs/operators.md describes the operators. Programs compiled with _GLIBCXX_DEBUG can't link these functions, because
// the macro replaces std::vector: write the model as text (see <velt/qef/text.h>).
//
//   QEF::ProgramBuilder program(QEF::QEFContext::Make());
//   program.BeginFunction("main", {{"x", program.TensorType(QEF::IRDataType::Fp32, {4, 3})}}, "tza18");
//   program.Add({"h"}, "exp", {{"x", "x"}});
//   program.Add({"y"}, "add", {{"x", "h"}, {"y", program.Constant(1.0f)}});
//   program.EndFunction({"y"});
//   std::unique_ptr<QEF::IRProgram> made = program.Finish();
#pragma once

#include <velt/qef/context.h>
#include <velt/qef/program.h>

#include <vector>

namespace QEF {

class ProgramBuilder {
 public:
  // An operand of an operation: a named value, or a constant. All structs here refer to the caller's strings and types,
  // and don't copy them; only the functions do. So pass Argument("x", layer + "_out") directly to Add(): in a variable,
  // it would refer to freed memory.
  struct Operand {
    Operand(const char* text) : name(text) {}
    Operand(const std::string& text) : name(text) {}
    Operand(std::string_view text) : name(text) {}
    Operand(const IRValue& constant) : value(&constant) {}
    std::string_view name;
    const IRValue* value = nullptr;
  };
  // A parameter with one operand, or with several in braces: {"x", "a"}, {"values", {"a", "b"}}. Braces around a single
  // operand don't compile.
  struct Argument {
    Argument(std::string_view name, Operand operand) : parameter(name), operands{operand} {}
    Argument(std::string_view name, std::vector<Operand> several) : parameter(name), operands(std::move(several)) {}
    std::string_view parameter;
    std::vector<Operand> operands;
  };
  struct Input { std::string_view name; const IRValueType& type; };
  struct Attribute { std::string_view name; const IRValue& value; };
  // A result of an operation. `stated` is its type: needed for the few operators without type inference.
  struct Result {
    Result(const char* text) : name(text) {}
    Result(const std::string& text) : name(text) {}
    Result(std::string_view text, const IRValueType* stated = nullptr) : name(text), type(stated) {}
    std::string_view name;
    const IRValueType* type = nullptr;
  };
  struct Notes {
    std::vector<Attribute> attributes = {};
    std::vector<const IRBlock*> blocks = {};
    std::string_view location = {};           // position in messages; default: "program:3:1" for the third operation
  };

  VELT_API explicit ProgramBuilder(std::shared_ptr<const QEFContext> context);
  VELT_API ~ProgramBuilder();

  // --- Types and constants. The IRProgram owns them: references are valid as long as it lives.

  VELT_API const IRValueType& TensorType(IRDataType type, const shape& sizes);
  // Return a type or constant, parsed from the syntax of the text format: "state(fp32[2, ?])", "dict(\"a\": [1, 2])".
  // Data files, as in "fp32[64, 64] from \"w.bin\" at 0", must be in the working directory of the process.
  VELT_API const IRValueType& Type(std::string_view text);
  VELT_API const IRValue& Value(std::string_view text);

  // Return a constant with a copy of the elements, in row-major order: Constant<float>({2, 3}, vector), Constant(1.0f).
  // Types below 8 bits are bit-packed (see PackedView).
  VELT_API const IRValue& Constant(IRDataType type, const shape& sizes, std::span<const std::byte> data);
  template <class T> const IRValue& Constant(const shape& sizes, std::span<const T> elements) {
    static_assert(data_type_of<T> != IRDataType{} && std::is_trivially_copyable_v<T> && !is_packed<T>,
                  "pass float instead of double, and const char* instead of std::string");
    return Constant(data_type_of<T>, sizes, std::as_bytes(elements));
  }
  template <class T> const IRValue& Constant(T element) { return Constant(shape(), std::span<const T>(&element, 1)); }
  VELT_API const IRValue& Constant(const char* text);

  // --- Functions and blocks. `opset` names the operator set, such as "tza18". Operations such as cond have nested
  // blocks: build these first, and pass them in Notes::blocks. Add() appends to the innermost open block.

  VELT_API void BeginFunction(std::string_view name, const std::vector<Input>& inputs, std::string_view opset,
                              const std::vector<Attribute>& attributes = {});
  VELT_API void EndFunction(const std::vector<std::string_view>& outputs);
  VELT_API void BeginBlock(const std::vector<Input>& inputs = {});
  VELT_API const IRBlock* EndBlock(const std::vector<std::string_view>& outputs);

  VELT_API const IROperation& Add(const std::vector<Result>& results, std::string_view name,
                                  const std::vector<Argument>& arguments, const Notes& notes);
  const IROperation& Add(const std::vector<Result>& results, std::string_view name,
                         const std::vector<Argument>& arguments) {
    return Add(results, name, arguments, Notes());
  }

  // Returns the finished IRProgram. All functions must have ended; nothing can be added afterwards.
  VELT_API std::unique_ptr<IRProgram> Finish();

 private:
  class Maker;
  std::unique_ptr<Maker> maker_;
};

}  // namespace QEF
