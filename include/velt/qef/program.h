// A model in memory: an IRProgram has functions, which have blocks of operations. It is immutable, so any number of
// threads may read it. The names and pointers that it returns are valid as long as the IRProgram.
#pragma once

#include <velt/qef/values.h>

#include <map>
#include <stdexcept>

namespace QEF {

class Arena;
class IRBlock;
class IROperator;
class IROpset;
class QEFContext;

// A sequence of (name, value) pairs that is searched by name.
template <class T> class NamedSpan {
 public:
  constexpr NamedSpan() = default;
  constexpr explicit NamedSpan(std::span<const T> entries) : entries_(entries) {}

  const T* begin() const { return entries_.data(); }
  const T* end() const { return entries_.data() + entries_.size(); }
  size_t size() const { return entries_.size(); }
  bool empty() const { return entries_.empty(); }

  const T* find(std::string_view name) const {        // null if absent
    for (const T& entry : entries_)
      if (entry.name == name) return &entry;
    return nullptr;
  }
  const T& at(std::string_view name) const {
    if (const T* entry = find(name)) return *entry;
    throw std::out_of_range("unordered_map::at: key not found");     // callers display this text
  }

 private:
  std::span<const T> entries_;
};

class IRLocation {
 public:
  IRLocation() = default;
  IRLocation(std::string_view file, uint32_t line, uint32_t column, std::string_view text = {})
      : file_(file), text_(text), line_(line), column_(column) {}

  std::string_view GetText() const { return text_; }        // as given by `loc` in the model, or empty
  VELT_API std::string ToString() const;             // GetText(), or else "file:line:column"
  VELT_API std::string GetPosition() const;          // always "file:line:column"

 private:
  std::string_view file_, text_;
  uint32_t line_ = 0, column_ = 0;
};

struct IRAttribute {
  std::string_view name;
  const IRValue* value;
};

class IRObject {
 public:
  const IRLocation& GetLocation() const { return location_; }
  const NamedSpan<IRAttribute>& GetAttributes() const { return attributes_; }
  const IRValue* TryGetAttribute(std::string_view name) const {
    const IRAttribute* attribute = attributes_.find(name);
    return attribute ? attribute->value : nullptr;
  }
  const IRValue& GetAttribute(std::string_view name) const { return *attributes_.at(name).value; }

 protected:
  IRObject(const IRLocation& location, NamedSpan<IRAttribute> attributes)
      : location_(location), attributes_(attributes) {}

 private:
  IRLocation location_;
  NamedSpan<IRAttribute> attributes_;
};

// A named value: an input, a result, or a constant.
class IRNamedValueType {
 public:
  IRNamedValueType(std::string_view name, const IRValueType& type, const IRValue* constant = nullptr)
      : name_(name), type_(&type), constant_(constant) {}

  std::string_view GetName() const { return name_; }
  const IRValueType& GetType() const { return *type_; }
  const IRValue* TryGetValue() const { return constant_; }

 private:
  std::string_view name_;
  const IRValueType* type_;
  const IRValue* constant_;
};

class IRArgument {
 public:
  explicit IRArgument(const IRNamedValueType& named) : named_(&named), value_(named.TryGetValue()) {}
  explicit IRArgument(const IRValue& literal) : value_(&literal) {}

  std::string_view GetName() const { return named_ ? named_->GetName() : std::string_view(); }   // empty: a literal
  const IRValueType& GetType() const { return named_ ? named_->GetType() : value_->GetType(); }
  const IRValue* TryGetValue() const { return value_; }       // null if it isn't a constant

 private:
  const IRNamedValueType* named_ = nullptr;
  const IRValue* value_;
};

struct IRParameterArguments {
  std::string_view name;
  std::span<const IRArgument> arguments;
};

class IROperation : public IRObject {
 public:
  struct Parts {
    std::string_view name;
    const IROpset* opset = nullptr;
    const IROperator* definition = nullptr;
    NamedSpan<IRParameterArguments> parameters = {};
    std::span<const IRNamedValueType> outputs = {};
    std::span<const IRBlock* const> blocks = {};
  };
  IROperation(const IRLocation& location, NamedSpan<IRAttribute> attributes, const Parts& parts)
      : IRObject(location, attributes), parts_(parts) {}

  std::string_view GetOperatorName() const { return parts_.name; }      // as written, with its opset prefix if any
  const IROpset* GetOpset() const { return parts_.opset; }              // null without a prefix: the function's opset
  const IROperator* GetOperator() const { return parts_.definition; }   // null if the opset doesn't have it

  const NamedSpan<IRParameterArguments>& GetParameters() const { return parts_.parameters; }   // ascending by name
  VELT_API size_t GetArgumentCount(std::string_view parameter) const;
  bool IsParameterSet(std::string_view parameter) const { return GetArgumentCount(parameter) != 0; }

  // Return the constant that is passed for a parameter, as a literal or by name; `index` selects one if the parameter
  // takes several. If there is no constant, TryGetParameterValue returns null, and GetParameterValue throws
  // std::out_of_range.
  VELT_API const IRValue* TryGetParameterValue(std::string_view parameter, size_t index = 0) const;
  VELT_API const IRValue& GetParameterValue(std::string_view parameter, size_t index = 0) const;
  // Returns an empty name for literals and for absent arguments.
  VELT_API std::string_view GetArgumentName(std::string_view parameter, size_t index = 0) const;

  std::span<const IRNamedValueType> GetOutputs() const { return parts_.outputs; }
  std::span<const IRBlock* const> GetBlocks() const { return parts_.blocks; }

  VELT_API std::string ToString() const;       // one line; literals of more than 8 elements as {...}, blocks as "do"

 private:
  const IRArgument* FindArgument(std::string_view parameter, size_t index) const;

  Parts parts_;
};

class IRBlock {
 public:
  IRBlock(std::span<const IRNamedValueType> inputs, const IRBlock* outer) : inputs_(inputs), outer_(outer) {}
  void Complete(std::span<const IROperation* const> operations, std::span<const IRNamedValueType> outputs) {
    operations_ = operations;
    outputs_ = outputs;
  }

  std::span<const IRNamedValueType> GetInputs() const { return inputs_; }              // in text order
  std::span<const IROperation* const> GetOperations() const { return operations_; }
  std::span<const IRNamedValueType> GetOutputs() const { return outputs_; }            // the values after `return`

  // Look up a name in the scope at the end of this block and, with `outer`, also in the enclosing blocks. Return null
  // if the name is undefined; FindValue also if it isn't a constant. The time is linear in the length of the block.
  VELT_API const IRValueType* FindValueType(std::string_view name, bool outer) const;
  VELT_API const IRValue* FindValue(std::string_view name, bool outer) const;

 private:
  const IRNamedValueType* Find(std::string_view name, bool outer) const;

  std::span<const IRNamedValueType> inputs_, outputs_;
  std::span<const IROperation* const> operations_;
  const IRBlock* outer_;
};

class IRFunction : public IRObject {
 public:
  IRFunction(const IRLocation& location, NamedSpan<IRAttribute> attributes, std::string_view name,
             std::string_view opset, std::span<const IRNamedValueType> inputs, const IRBlock& block)
      : IRObject(location, attributes), name_(name), opset_(opset), inputs_(inputs), block_(&block) {}

  std::string_view GetName() const { return name_; }
  std::string_view GetOpsetName() const { return opset_; }
  std::span<const IRNamedValueType> GetInputs() const { return inputs_; }   // ascending by name, like arguments
  const IRBlock& GetBlock() const { return *block_; }                       // its inputs are in text order

 private:
  std::string_view name_, opset_;
  std::span<const IRNamedValueType> inputs_;
  const IRBlock* block_;
};

class IRProgram {
 public:
#ifdef _GLIBCXX_DEBUG     // changes the layout of std::map, but not in the library
  using Functions = std::__cxx1998::map<std::string_view, const IRFunction*>;
#else
  using Functions = std::map<std::string_view, const IRFunction*>;
#endif
  IRProgram(std::shared_ptr<const QEFContext> context, std::shared_ptr<const Storage> storage,
            std::shared_ptr<const Arena> objects, Functions functions)
      : context_(std::move(context)), storage_(std::move(storage)), objects_(std::move(objects)),
        functions_(std::move(functions)) {}

  const std::shared_ptr<const QEFContext>& GetContext() const { return context_; }
  VELT_API const IRFunction* FindFunction(std::string_view name) const;              // null if there is none
  const Functions& GetFunctions() const { return functions_; }

  // Values and types stay valid as long as this pointer or the IRProgram exists.
  std::shared_ptr<const void> GetStorage() const { return storage_; }

 private:
  std::shared_ptr<const QEFContext> context_;
  std::shared_ptr<const Storage> storage_;
  std::shared_ptr<const Arena> objects_;          // functions, blocks, operations and all names
  Functions functions_;
};

}  // namespace QEF
