// Reads a program from its text, one statement after the other, and checks each as soon as it is complete. What stands
// behind the words also serves ProgramBuilder, which has no text.
//
//   parser.cpp            functions, blocks, statements, and what names stand for
//   parser_values.cpp     types and literals
//   parser_operators.cpp  operations against the operator table
#pragma once

#include "qef/lexer.h"
#include "qef/operator_call.h"

#include <velt/qef/text.h>

namespace QEF {

// What one name stands for at this point of the text.
struct Name {
  size_t hash = 0;
  std::string_view text = {};
  const IRNamedValueType* value = nullptr;      // null: nothing
  uint32_t block = 0;                           // that defined it
  bool reserved = false;
  uint32_t list = 0;                            // of parameters or attributes that named it last
  const IROpset* opset = nullptr;               // where it was last looked up as an operator
  const IROperator* definition = nullptr;       // what was found there
};

class NameTable {
 public:
  NameTable(Arena& arena, size_t text_size);
  Name& operator[](std::string_view text);      // names never move

 private:
  Name*& find(size_t hash, std::string_view text);
  void grow();

  Arena& arena_;
  size_t count_ = 0;
  std::vector<Name*> slots_;                    // open addressing, at most half full
};

class Parser {
 public:
  Parser(const std::shared_ptr<const QEFContext>& context, const ParserOptions& options, std::string_view text);
  std::unique_ptr<IRProgram> parse();           // throws ParseError

 protected:
  // Counts levels of nesting, so that no text can exhaust the stack.
  class Level {
   public:
    Level(int& depth, position at, const char* what) : depth_(depth) {
      if (depth == 64) throw ParseError(at, std::string(what) + " are nested more than 64 levels deep");
      ++depth;
    }
    Level(const Level&) = delete;
    ~Level() { --depth_; }

   private:
    int& depth_;
  };

  // --- Tokens
  void advance() { next_ = lexer_.next(); }
  token take();
  bool accept(char sign) { return next_.is(sign) && (advance(), true); }
  bool accept(std::string_view word) { return next_.is(word) && (advance(), true); }
  void expect(char sign) {
    if (!accept(sign)) expected(quote({&sign, 1}));
  }
  void expect(std::string_view word) {
    if (!accept(word)) expected(quote(word));
  }
  [[noreturn]] void expected(std::string_view what) const;
  // Entries between commas up to the closing sign.
  template <class F> void entries(char close, F&& entry) {
    do entry();
    while (accept(','));
    if (!accept(close)) expected(std::string("`,` or `") + close + "`");
  }
  template <class F> void entries_or_none(char close, F&& entry) {
    if (!accept(close)) entries(close, entry);
  }

  // --- parser.cpp
  struct Notes {
    NamedSpan<IRAttribute> attributes;
    std::string_view location;
  };
  // What the text says about one result of an operation.
  struct Result {
    Name* name;
    position at;
    const IRValueType* type;                    // null: left out
    position type_at;
  };
  struct Call {
    const IROperation* operation;
    position at;
  };
  struct Hidden {
    Name* name;
    const IRNamedValueType* value;
    uint32_t block;
  };

  // A block whose operations are being read, and what goes on behind it.
  struct OpenBlock {
    IRBlock* block;
    size_t first_hidden, first_operation;
    uint32_t outer_block;
    const IRBlock* outer;
  };

  Name& name(std::string_view what);
  Name& checked_name(const token& word);
  // The next name in a list of parameters or attributes, where each stands once and none is reserved.
  std::string_view listed_name(uint32_t list, std::string_view what);
  std::string_view listed_name(uint32_t list, Name& name, position at) const;
  std::span<const IRNamedValueType> inputs();
  void function();
  void check_function_name(std::string_view name, position at, position name_at) const;
  void select_opset(std::string_view name, position at);
  void add_function(position at, std::string_view name, std::string_view opset,
                    std::span<const IRNamedValueType> inputs, const Notes& notes, const IRBlock& block);
  const IRBlock* body(std::span<const IRNamedValueType> inputs);
  OpenBlock open_block(std::span<const IRNamedValueType> inputs);     // their places stand in input_positions_
  void restore_names(size_t first_hidden);      // as before their definitions from that one on
  void close_block(const OpenBlock& open, std::span<const IRNamedValueType> returned);
  const IRNamedValueType& returned_value(const Name& name, position at) const;
  const IROperation* constant();
  const IROperation* statement();
  void result(Name& name, position at);
  Notes notes(std::optional<IRAttribute> first = {});
  IRLocation location(position at, std::string_view text) const { return {file_, at.line, at.column, text}; }
  void define(Name& name, position at, const IRNamedValueType& value);
  const IRNamedValueType& known(const Name& name, position at) const;
  void check_call(const Call& call) const;
  std::unique_ptr<IRProgram> finish_program();

  // --- parser_values.cpp
  // Elements that are being read, before their number is known.
  struct Elements {
    const IRDataTypeInfo* type;
    size_t count;
    std::vector<std::byte> bytes;
    std::vector<std::string> texts;

    void start(IRDataType data_type);
    void append(const token& element);
    template <class T> void append_bytes(T value);
    void append_bits(unsigned value);
    void repeat(size_t total);                  // one element, so many times
  };

  const IRValueType& type();
  IRTensorValueType tensor_type();
  IRTensorValueType plain_tensor_type();        // not of strings
  const IRTensorValueType& keep(const IRTensorValueType& type);
  shape sizes();
  int64_t size();
  int64_t whole_number(std::string_view what);
  const IRValueType& buffer_type();
  const IRValueType& pixel_type(position at);
  const IRValue& literal();
  const IRValue& plain_list();
  const IRValue& typed_literal();
  const IRValue& external(const IRTensorValueType& type, position at);
  const IRValue& finish(const IRTensorValueType& type, bool filled = false);
  const IRValue& copy_elements(const IRTensorValueType& type, std::span<const std::byte> bytes, size_t count,
                               bool filled = false);
  const IRValue& list_or_tuple(bool tuple);
  const IRValue& dictionary();

  // --- parser_operators.cpp
  struct Operator {
    std::string_view written;
    const IROpset* opset;                       // that the text names; else null
    const IROperator* definition;               // null: unknown to its opset, or not to be checked
    position at;
  };
  struct Argument {
    IRParameterArguments values;
    const IRParameter* parameter;               // null when the operator has none of this name
    position at;
  };

  Operator operator_name(const token& first);
  Operator prefixed_operator(const Name& opset, Name& plain, position at);
  const IROperator* find_operator(const IROpset& opset, Name& name) const;
  NamedSpan<IRParameterArguments> arguments(const IROperator* definition);
  void add_argument(const IROperator* definition, std::string_view name, position at);     // with values_
  NamedSpan<IRParameterArguments> sorted_arguments();
  void check_arguments(const Operator& op, const NamedSpan<IRAttribute>& attributes);
  std::span<const IRNamedValueType> results(const Operator& op, std::span<const Result> written);
  const IRValueType& result_type(const IROperator::Result& definition, size_t i, const Result& written);
  const IROperation* operation(const Operator& op, IROperation::Parts& parts, position at, const Notes& notes,
                               std::span<const Result> written);

  std::shared_ptr<const QEFContext> context_;
  const ParserOptions& options_;
  std::shared_ptr<Storage> storage_;            // types and values
  std::shared_ptr<Arena> objects_;              // everything else
  std::string_view file_;                       // its plain name, for messages
  std::string folder_;                          // with the slash; empty for the current one
  Lexer lexer_;
  token next_;
  NameTable names_;

  IRProgram::Functions functions_;
  const IROpset* opset_ = nullptr;              // of the current function
  std::vector<Call> calls_;                     // checked at the end: callees may stand further down
  const IRBlock* outer_ = nullptr;
  uint32_t block_ = 0, last_block_ = 0, last_list_ = 0;
  int block_depth_ = 0, literal_depth_ = 0;
  size_t filled_bytes_ = 0;                     // made by single values in braces
  std::array<const IRTensorValueType*, 64> recent_types_{};   // most programs use few types, again and again

  // Stacks: what belongs to open blocks lies below what belongs to the current one.
  std::vector<Hidden> hidden_;                  // what names stood for before
  std::vector<const IROperation*> operations_;
  std::vector<Result> results_;

  // Of the current operation, literal or list of inputs.
  std::vector<position> input_positions_;
  std::vector<Argument> arguments_;
  std::vector<IRArgument> values_;
  std::vector<IRParameterArguments> sorted_arguments_;
  std::vector<IRNamedValueType> outputs_;
  OperatorCall call_;
  Elements elements_;
};

// The elements of a tensor whose sizes are known, and its bytes.
uint64_t element_count(const IRTensorValueType& type);
uint64_t byte_count(const IRTensorValueType& type);

// Whether a value of one type may stand where the other is declared: sizes may be known better than declared.
bool fits(const IRValueType& value, const IRValueType& declared);

// Whether a tensor stays below 2^62 bits.
bool fits_in_memory(const shape& sizes, IRDataType type);

}  // namespace QEF
