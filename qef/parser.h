// Parses the text of a program, which describes a model. Each statement is checked as soon as it has been parsed.
// ProgramBuilder uses the same class, without the functions that read tokens.
//
//   parser.cpp            functions, blocks, statements, and scopes of names
//   parser_values.cpp     types and literals
//   parser_operators.cpp  checks operations against the operators' definitions
#pragma once

#include "qef/lexer.h"
#include "qef/operator_call.h"

#include <velt/qef/text.h>

namespace QEF {

// An entry in the symbol table: a name, the value that the name currently refers to, and the result of the last search
// for an operator with this name.
struct Symbol {
  size_t hash = 0;
  std::string_view text = {};
  const IRNamedValueType* value = nullptr;      // null if no value has this name
  uint32_t block_id = 0;                        // the block in which the value was defined
  bool is_reserved = false;
  uint32_t last_name_list_id = 0;               // the last list that contains the name, to detect duplicates
  const IROpset* opset = nullptr;               // the opset that was last searched for an operator with this name
  const IROperator* definition = nullptr;       // the operator that was found, or null
};

class SymbolTable {
 public:
  SymbolTable(Arena& arena, size_t text_size);
  Symbol& operator[](std::string_view text);    // finds or creates the symbol with this name

 private:
  Symbol*& find_slot(size_t hash, std::string_view text);
  void grow();

  Arena& arena_;
  size_t count_ = 0;
  std::vector<Symbol*> slots_;                  // hash table with linear probing, at most half full
};

class Parser {
 public:
  Parser(const std::shared_ptr<const QEFContext>& context, const ParserOptions& options, std::string_view text);
  std::unique_ptr<IRProgram> parse();           // throws ParseError if the program is invalid

 protected:
  static constexpr size_t max_nesting_depth = 64;

  // Limits the nesting of blocks and literals, so that no program can overflow the stack.
  class NestingGuard {
   public:
    // `nested_objects` is the subject of the error message, such as "blocks".
    NestingGuard(size_t& depth, position pos, const char* nested_objects) : depth_(depth) {
      if (depth == max_nesting_depth)
        throw ParseError(pos, std::string(nested_objects) + " are nested more than 64 levels deep");
      ++depth;
    }
    NestingGuard(const NestingGuard&) = delete;
    ~NestingGuard() { --depth_; }

   private:
    size_t& depth_;
  };

  // --- Tokens
  void skip_token() { next_token_ = lexer_.next_token(); }
  token take_token();
  // Skips the next token if it is the given sign or word. Returns whether it was skipped.
  bool accept(char sign) { return skip_token_if(next_token_.is(sign)); }
  bool accept(std::string_view word) { return skip_token_if(next_token_.is(word)); }
  bool skip_token_if(bool is_accepted) {
    if (is_accepted) skip_token();
    return is_accepted;
  }
  void expect(char sign) {
    if (!accept(sign)) throw_expected(quote({&sign, 1}));
  }
  void expect(std::string_view word) {
    if (!accept(word)) throw_expected(quote(word));
  }
  [[noreturn]] void throw_expected(std::string_view expected) const;
  // Parses a list of entries that are separated by commas, and the closing character.
  template <class F> void parse_comma_separated(char closing, F&& parse_entry) {
    do {
      parse_entry();
    } while (accept(','));
    if (!accept(closing)) throw_expected(std::string("`,` or `") + closing + "`");
  }
  template <class F> void parse_comma_separated_or_empty(char closing, F&& parse_entry) {
    if (!accept(closing)) parse_comma_separated(closing, parse_entry);
  }

  // --- parser.cpp
  // An operator, as named in a statement.
  struct OperatorReference {
    std::string_view name;
    const IROpset* opset;                       // null if the operator's name has no opset as a prefix
    const IROperator* definition;               // null if the opset has no such operator, or checks are disabled
    position pos;
  };
  struct Annotations {
    NamedSpan<IRAttribute> attributes;
    std::string_view location;
  };
  // A result of an operation, as written in the program.
  struct DeclaredResult {
    Symbol* symbol;
    position pos;
    const IRValueType* type;                    // the declared type, or null
    position type_pos;
  };
  struct FunctionCall {
    const IROperation* operation;
    position pos;
  };
  struct ShadowedSymbol {
    Symbol* symbol;
    const IRNamedValueType* value;
    uint32_t block_id;
  };

  // A block that is being parsed, and the parser's state that is restored at the end of the block.
  struct BlockScope {
    IRBlock* block;
    size_t first_shadowed_symbol, first_operation;
    uint32_t outer_block_id;
    const IRBlock* outer_block;
  };

  Symbol& parse_name(std::string_view expected);
  Symbol& get_unreserved_symbol(const token& word);
  // Parses the name of a parameter or attribute, which may be a reserved word. Throws an error if the list
  // `name_list_id` already contains the name.
  std::string_view parse_unique_name(uint32_t name_list_id, std::string_view expected);
  std::string_view check_unique_name(uint32_t name_list_id, Symbol& symbol, position pos) const;
  std::span<const IRNamedValueType> parse_inputs();
  void parse_function();
  void check_function_name(std::string_view name, position pos, position name_pos) const;
  void select_opset(std::string_view name, position pos);
  void add_function(position pos, std::string_view name, std::string_view opset,
                    std::span<const IRNamedValueType> inputs, const Annotations& annotations, const IRBlock& block);
  const IRBlock* parse_block(std::span<const IRNamedValueType> inputs);
  // Begins a block. `input_positions_` must have the positions of the inputs in the text.
  BlockScope open_block(std::span<const IRNamedValueType> inputs);
  // Ends a scope: restores the previous values of all names that were redefined in it. `first_shadowed_symbol` is the
  // size that `shadowed_symbols_` had at the beginning of the scope.
  void restore_shadowed_symbols(size_t first_shadowed_symbol);
  void close_block(const BlockScope& scope, std::span<const IRNamedValueType> returned_values);
  const IRNamedValueType& check_returned_value(const Symbol& symbol, position pos) const;
  const IROperation* parse_constant();
  const IROperation* parse_statement();
  OperatorReference parse_results_and_operator();
  std::span<const IRBlock* const> parse_operation_blocks();
  void parse_result_declaration(Symbol& symbol, position pos);
  Annotations parse_annotations(std::optional<IRAttribute> first_attribute = {});
  IRLocation make_location(position pos, std::string_view text) const { return {file_, pos.line, pos.column, text}; }
  void define_symbol(Symbol& symbol, position pos, const IRNamedValueType& value);
  const IRNamedValueType& find_value(const Symbol& symbol, position pos) const;
  void check_function_call(const FunctionCall& call) const;
  static void check_call_arguments(const FunctionCall& call, const std::string& callee_name,
                                   std::span<const IRNamedValueType> inputs);
  static void check_call_results(const FunctionCall& call, const std::string& callee_name,
                                 std::span<const IRNamedValueType> returned_values);
  std::unique_ptr<IRProgram> finish_program();

  // --- parser_values.cpp
  // Collects the elements of a literal, before their number is known.
  struct ElementBuffer {
    const IRDataTypeInfo* type;
    size_t count;
    std::vector<std::byte> bytes;
    std::vector<std::string> strings;

    void reset(IRDataType data_type);
    void append(const token& element);
    void append_float(const token& element);
    void append_integer(const token& element);
    template <class T> void append_bytes(T value);
    void append_sub_byte_element(unsigned value);
    void repeat_first_element(size_t total_count);  // fills a tensor of `total_count` elements with the only element
  };

  const IRValueType& parse_type();
  IRTensorValueType parse_tensor_type();
  IRTensorValueType parse_non_string_tensor_type();  // rejects strings, which only constants can contain
  const IRTensorValueType& intern_type(const IRTensorValueType& type);
  shape parse_sizes();
  int64_t parse_size();
  int64_t parse_int(std::string_view expected);
  const IRValueType& parse_list_type(position pos);
  const IRValueType& parse_state_type();
  const IRValueType& parse_buffer_type();
  void parse_buffer_property(const IRTensorValueType& tensor, IRTensorBufferType::Layout& layout,
                             uint32_t name_list_id);
  const IRValueType& parse_pixel_type(position pos);
  const IRValue& parse_literal();
  const IRValue& parse_untyped_list();
  IRDataType find_untyped_list_type();
  const IRValue& parse_typed_literal();
  void repeat_single_value(uint64_t total_count, position pos);
  const IRValue& parse_external_data(const IRTensorValueType& type, position pos);
  const IRValue& make_constant(const IRTensorValueType& type, bool repeats_one_value = false);
  const IRValue& copy_constant(const IRTensorValueType& type, std::span<const std::byte> bytes, size_t count,
                               bool repeats_one_value = false);
  const IRValue& parse_tuple();
  const IRValue& parse_list();
  const IRTensorValueType& find_common_element_type(const IRTensorValueType& list_type,
                                                    const IRTensorValueType& value_type, position pos);
  const IRValue& parse_dictionary();

  // --- parser_operators.cpp
  struct ParsedArgument {
    IRParameterArguments values;
    const IRParameter* parameter;               // null if the operator has no such parameter
    position pos;
  };

  OperatorReference parse_operator_name(const token& first_token);
  OperatorReference find_prefixed_operator(const Symbol& opset_symbol, Symbol& operator_symbol, position pos);
  const IROperator* find_operator(const IROpset& opset, Symbol& symbol) const;
  NamedSpan<IRParameterArguments> parse_arguments(const IROperator* definition);
  IRArgument parse_argument_value();
  // Adds an argument to the current operation. Its values are taken from `argument_values_`.
  void add_argument(const IROperator* definition, std::string_view name, position pos);
  NamedSpan<IRParameterArguments> copy_sorted_arguments();
  void check_arguments(const OperatorReference& op, const NamedSpan<IRAttribute>& attributes);
  std::span<const IRNamedValueType> infer_results(const OperatorReference& op,
                                                  std::span<const DeclaredResult> declared_results);
  std::span<const IRNamedValueType> copy_declared_results(const OperatorReference& op,
                                                          std::span<const DeclaredResult> declared_results);
  static void check_declared_type(const DeclaredResult& result, const IRValueType& inferred_type);
  const IRValueType& infer_result_type(const IROperator::ResultDefinition& definition, size_t i,
                                       const DeclaredResult& declared_result);
  const IROperation* make_operation(const OperatorReference& op, IROperation::Parts& parts, position pos,
                                    const Annotations& annotations, std::span<const DeclaredResult> declared_results);

  std::shared_ptr<const QEFContext> context_;
  const ParserOptions& options_;
  std::shared_ptr<Storage> storage_;            // contains types and constants
  std::shared_ptr<Arena> arena_;                // contains all other objects of the program
  std::string_view file_;                       // file name without its directory, for error messages
  std::string folder_;                          // directory with a trailing slash, or empty
  Lexer lexer_;
  token next_token_;
  SymbolTable symbols_;

  IRProgram::Functions functions_;
  const IROpset* opset_ = nullptr;              // opset of the current function
  // Function calls, which are checked at the end of the program, since a function may be defined after its callers.
  std::vector<FunctionCall> function_calls_;
  const IRBlock* current_block_ = nullptr;
  uint32_t block_id_ = 0, last_block_id_ = 0, last_name_list_id_ = 0;
  size_t block_depth_ = 0, literal_depth_ = 0;
  size_t repeated_value_bytes_ = 0;             // total size of constants that repeat a single value
  std::array<const IRTensorValueType*, 64> type_cache_{};     // recently used types, so that equal types share an
                                                              // object

  // Stacks for nested blocks. The entries of the current block are at the end.
  std::vector<ShadowedSymbol> shadowed_symbols_;  // previous values of redefined names
  std::vector<const IROperation*> operations_;
  std::vector<DeclaredResult> declared_results_;

  // Buffers that are reused for each operation, literal or list of inputs.
  std::vector<position> input_positions_;
  std::vector<ParsedArgument> arguments_;
  std::vector<IRArgument> argument_values_;
  std::vector<IRParameterArguments> sorted_arguments_;
  std::vector<IRNamedValueType> inferred_outputs_;
  OperatorCall operator_call_;
  ElementBuffer elements_;
};

// `element_count` returns the number of elements of a tensor, and `byte_count` its size in bytes. All sizes of the
// tensor must be known.
uint64_t element_count(const IRTensorValueType& type);
uint64_t byte_count(const IRTensorValueType& type);

// Whether a value of one type can be used where another type is declared. An unknown size in the declared type accepts
// any size.
bool is_assignable(const IRValueType& value_type, const IRValueType& declared_type);

// Whether a tensor has at most 2^62 bits, the maximum for all tensors.
bool is_supported_tensor_size(const shape& sizes, IRDataType type);

}  // namespace QEF
