// Programs without a text: functions, blocks and operations are added one by one, and each is checked as a text's are.
// docs/model-format.md describes the operators.
//
//   QEF::ProgramBuilder program(QEF::QEFContext::Make());
//   program.BeginFunction("main", {{"x", program.TensorType(QEF::IRDataType::Fp32, {4, 3})}}, "tza18");
//   program.Add({"h"}, "exp", {{"x", "x"}});
//   program.Add({"y"}, "add", {{"x", "h"}, {"y", program.Constant(1.0f)}});
//   program.EndFunction({"y"});
//   std::unique_ptr<QEF::IRProgram> made = program.Finish();
//
// A call that doesn't fit throws std::invalid_argument with a text that says why, and adds nothing.
#pragma once

#include <velt/qef/context.h>
#include <velt/qef/program.h>

#include <vector>

namespace QEF {

class ProgramBuilder {
 public:
  // What an operation takes: what a name stands for, or a constant written in place.
  struct Operand {
    Operand(const char* text) : name(text) {}
    Operand(const std::string& text) : name(text) {}
    Operand(std::string_view text) : name(text) {}
    Operand(const IRValue& constant) : value(&constant) {}
    std::string_view name;
    const IRValue* value = nullptr;
  };
  struct Argument {
    Argument(std::string_view name, Operand operand) : parameter(name), operands{operand} {}
    Argument(std::string_view name, std::vector<Operand> several) : parameter(name), operands(std::move(several)) {}
    std::string_view parameter;
    std::vector<Operand> operands;
  };
  struct Input { std::string_view name; const IRValueType& type; };
  struct Attribute { std::string_view name; const IRValue& value; };
  // Most operators tell the type of their results; the others need it.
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
    std::string_view location = {};           // for messages; "program:3:1" is the third operation
  };

  VELT_API explicit ProgramBuilder(std::shared_ptr<const QEFContext> context);
  VELT_API ~ProgramBuilder();

  // --- Types and constants. They live as long as the program.

  VELT_API const IRValueType& TensorType(IRDataType type, const shape& sizes);
  // Any type and any constant in the notation of a text: "state(fp32[2, ?])", "dict(\"a\": [1, 2])".
  VELT_API const IRValueType& Type(std::string_view text);
  VELT_API const IRValue& Value(std::string_view text);

  // Copies the elements, outermost dimension first; those below 8 bits as one stream of bits.
  VELT_API const IRValue& Constant(IRDataType type, const shape& sizes, std::span<const std::byte> data);
  template <class T> const IRValue& Constant(const shape& sizes, std::span<const T> elements) {
    static_assert(data_type_of<T> != IRDataType{} && std::is_trivially_copyable_v<T> && !is_packed<T>);
    return Constant(data_type_of<T>, sizes, std::as_bytes(elements));
  }
  template <class T> const IRValue& Constant(T element) { return Constant(shape(), std::span<const T>(&element, 1)); }
  VELT_API const IRValue& Constant(const char* text);

  // --- Functions, and the blocks of operations like cond. What is added stands in the innermost open one.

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

  // The program, once all functions have ended. Nothing can be added afterwards.
  VELT_API std::unique_ptr<IRProgram> Finish();

 private:
  class Maker;
  std::unique_ptr<Maker> maker_;
};

}  // namespace QEF
