// Parses the text of a program, and checks each statement when it is complete. ProgramBuilder uses the same functions,
// except those that read tokens.
//
//   parser.cpp            functions, blocks, statements, and scopes of names
//   parser_values.cpp     types and literals
//   parser_operators.cpp  checks operations against the operators' definitions
#pragma once

#include "qef/lexer.h"
#include "qef/operator_call.h"

#include <velt/qef/text.h>

namespace QEF {

// A name, and what it refers to at the current position in the text.
struct Name {
  size_t hash = 0;
  std::string_view text = {};
  const IRNamedValueType* value = nullptr;      // null: not defined
  uint32_t block_id = 0;                        // block that defines the value
  bool is_reserved = false;
  uint32_t list_id = 0;                         // last list of parameters or attributes that contains the name
  const IROpset* opset = nullptr;               // opset in which the name was last looked up as an operator
  const IROperator* definition = nullptr;       // result of that lookup
};

class NameTable {
 public:
  NameTable(Arena& arena, size_t text_size);
  Name& operator[](std::string_view text);      // references stay valid

 private:
  Name*& find_slot(size_t hash, std::string_view text);
  void grow();

  Arena& arena_;
  size_t count_ = 0;
  std::vector<Name*> slots_;                    // hash table with linear probing, at most half full
};

class Parser {
 public:
  Parser(const std::shared_ptr<const QEFContext>& context, const ParserOptions& options, std::string_view text);
  std::unique_ptr<IRProgram> parse();           // throws ParseError

 protected:
  // Limits the nesting of blocks and literals, so that no text can cause a stack overflow.
  class NestingGuard {
   public:
    NestingGuard(int& depth, position pos, const char* what) : depth_(depth) {
      if (depth == 64) throw ParseError(pos, std::string(what) + " are nested more than 64 levels deep");
      ++depth;
    }
    NestingGuard(const NestingGuard&) = delete;
    ~NestingGuard() { --depth_; }

   private:
    int& depth_;
  };

  // --- Tokens
  void advance() { next_ = lexer_.next(); }
  token take_token();
  bool accept(char sign) { return next_.is(sign) && (advance(), true); }
  bool accept(std::string_view word) { return next_.is(word) && (advance(), true); }
  void expect(char sign) {
    if (!accept(sign)) throw_expected(quote({&sign, 1}));
  }
  void expect(std::string_view word) {
    if (!accept(word)) throw_expected(quote(word));
  }
  [[noreturn]] void throw_expected(std::string_view what) const;
  // Parses entries that are separated by commas, and the closing character.
  template <class F> void parse_entries(char closing, F&& parse_entry) {
    do parse_entry();
    while (accept(','));
    if (!accept(closing)) throw_expected(std::string("`,` or `") + closing + "`");
  }
  template <class F> void parse_entries_or_none(char closing, F&& parse_entry) {
    if (!accept(closing)) parse_entries(closing, parse_entry);
  }

  // --- parser.cpp
  struct Annotations {
    NamedSpan<IRAttribute> attributes;
    std::string_view location;
  };
  // A result of an operation, as declared in the text.
  struct Result {
    Name* name;
    position pos;
    const IRValueType* type;                    // null if omitted
    position type_pos;
  };
  struct FunctionCall {
    const IROperation* operation;
    position pos;
  };
  struct ShadowedName {
    Name* name;
    const IRNamedValueType* value;
    uint32_t block_id;
  };

  // A block whose operations are being parsed, and the state of the parser to restore at its end.
  struct OpenBlock {
    IRBlock* block;
    size_t first_shadowed, first_operation;
    uint32_t parent_id;
    const IRBlock* parent;
  };

  Name& parse_name(std::string_view what);
  Name& get_unreserved_name(const token& word);
  // Parses a name in a list of parameters or attributes. It must not occur in the list before, but can be a keyword.
  std::string_view parse_unique_name(uint32_t list_id, std::string_view what);
  std::string_view check_unique_name(uint32_t list_id, Name& name, position pos) const;
  std::span<const IRNamedValueType> parse_inputs();
  void parse_function();
  void check_function_name(std::string_view name, position pos, position name_pos) const;
  void select_opset(std::string_view name, position pos);
  void add_function(position pos, std::string_view name, std::string_view opset,
                    std::span<const IRNamedValueType> inputs, const Annotations& annotations, const IRBlock& block);
  const IRBlock* parse_block(std::span<const IRNamedValueType> inputs);
  OpenBlock open_block(std::span<const IRNamedValueType> inputs);     // uses the positions in input_positions_
  void restore_names(size_t first_shadowed);    // Restores what names referred to before the definitions from
                                                // `first_shadowed` on.
  void close_block(const OpenBlock& open, std::span<const IRNamedValueType> returned);
  const IRNamedValueType& returned_value(const Name& name, position pos) const;
  const IROperation* parse_constant();
  const IROperation* parse_statement();
  void parse_result(Name& name, position pos);
  Annotations parse_annotations(std::optional<IRAttribute> first_attribute = {});
  IRLocation make_location(position pos, std::string_view text) const { return {file_, pos.line, pos.column, text}; }
  void define_name(Name& name, position pos, const IRNamedValueType& value);
  const IRNamedValueType& find_value(const Name& name, position pos) const;
  void check_call(const FunctionCall& call) const;
  std::unique_ptr<IRProgram> finish_program();

  // --- parser_values.cpp
  // The elements of a literal that is being parsed. Their number isn't known yet.
  struct Elements {
    const IRDataTypeInfo* type;
    size_t count;
    std::vector<std::byte> bytes;
    std::vector<std::string> texts;

    void reset(IRDataType data_type);
    void append(const token& element);
    template <class T> void append_bytes(T value);
    void append_bits(unsigned value);
    void repeat(size_t total);                  // repeats the only element up to `total` elements
  };

  const IRValueType& parse_type();
  IRTensorValueType parse_tensor_type();
  IRTensorValueType parse_non_string_tensor_type();  // strings are only allowed in constants
  const IRTensorValueType& intern_type(const IRTensorValueType& type);
  shape parse_sizes();
  int64_t parse_size();
  int64_t parse_int(std::string_view what);
  const IRValueType& parse_buffer_type();
  const IRValueType& parse_pixel_type(position pos);
  const IRValue& parse_literal();
  const IRValue& parse_untyped_list();
  const IRValue& parse_typed_literal();
  const IRValue& parse_external_data(const IRTensorValueType& type, position pos);
  const IRValue& make_constant(const IRTensorValueType& type, bool is_filled = false);
  const IRValue& copy_constant(const IRTensorValueType& type, std::span<const std::byte> bytes, size_t count,
                               bool is_filled = false);
  const IRValue& parse_list_or_tuple(bool is_tuple);
  const IRValue& parse_dictionary();

  // --- parser_operators.cpp
  struct Operator {
    std::string_view name;
    const IROpset* opset;                       // null if the text doesn't name an opset
    const IROperator* definition;               // null if the opset doesn't contain the operator, or if checks are off
    position pos;
  };
  struct Argument {
    IRParameterArguments values;
    const IRParameter* parameter;               // null if the operator has no parameter of this name
    position pos;
  };

  Operator parse_operator_name(const token& first);
  Operator find_prefixed_operator(const Name& opset, Name& operator_name, position pos);
  const IROperator* find_operator(const IROpset& opset, Name& name) const;
  NamedSpan<IRParameterArguments> parse_arguments(const IROperator* definition);
  // takes the values from values_
  void add_argument(const IROperator* definition, std::string_view name, position pos);
  NamedSpan<IRParameterArguments> sort_arguments();
  void check_arguments(const Operator& op, const NamedSpan<IRAttribute>& attributes);
  std::span<const IRNamedValueType> infer_results(const Operator& op, std::span<const Result> declared);
  const IRValueType& infer_result_type(const IROperator::Result& definition, size_t i, const Result& declared);
  const IROperation* make_operation(const Operator& op, IROperation::Parts& parts, position pos,
                                    const Annotations& annotations, std::span<const Result> declared);

  std::shared_ptr<const QEFContext> context_;
  const ParserOptions& options_;
  std::shared_ptr<Storage> storage_;            // types and constants
  std::shared_ptr<Arena> objects_;              // all other objects of the program
  std::string_view file_;                       // name of the file without its folder, for messages
  std::string folder_;                          // ends in a slash; empty for the current folder
  Lexer lexer_;
  token next_;
  NameTable names_;

  IRProgram::Functions functions_;
  const IROpset* opset_ = nullptr;              // of the current function
  std::vector<FunctionCall> function_calls_;    // checked at the end, since called functions may be defined later
  const IRBlock* current_block_ = nullptr;
  uint32_t block_id_ = 0, last_block_id_ = 0, last_list_id_ = 0;
  int block_depth_ = 0, literal_depth_ = 0;
  size_t filled_bytes_ = 0;                     // bytes of constants that repeat a single value
  std::array<const IRTensorValueType*, 64> recent_types_{};   // cache, since most programs use few different types

  // Stacks. The elements of the current block are above those of the blocks around it.
  std::vector<ShadowedName> shadowed_names_;    // what names referred to before they were redefined
  std::vector<const IROperation*> operations_;
  std::vector<Result> results_;

  // Buffers for the current operation, literal or list of inputs.
  std::vector<position> input_positions_;
  std::vector<Argument> arguments_;
  std::vector<IRArgument> values_;
  std::vector<IRParameterArguments> sorted_arguments_;
  std::vector<IRNamedValueType> outputs_;
  OperatorCall operator_call_;
  Elements elements_;
};

// Return the number of elements and bytes of a tensor. Its sizes must be known.
uint64_t element_count(const IRTensorValueType& type);
uint64_t byte_count(const IRTensorValueType& type);

// Whether a value can be used where the declared type is expected. Sizes that are unknown in the declared type can have
// any value.
bool is_assignable(const IRValueType& value, const IRValueType& declared);

// Whether a tensor has at most 2^62 bits.
bool fits_in_memory(const shape& sizes, IRDataType type);

}  // namespace QEF
