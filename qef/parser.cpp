#include "qef/parser.h"

#include "foundation/default_fp_environment.h"

#include <sys/stat.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdio>
#include <cstring>

namespace QEF {

// --- Names

// Returns the initial size of the hash table, which is a power of two. Most programs have fewer names than one for each
// 32 characters, so that the table doesn't have to grow.
static size_t estimate_slot_count(size_t text_size) {
  constexpr size_t min_slot_count = 128, characters_per_name = 32;
  return std::bit_ceil(min_slot_count + text_size / characters_per_name);
}

SymbolTable::SymbolTable(Arena& arena, size_t text_size) : arena_(arena), slots_(estimate_slot_count(text_size)) {
  for (std::string_view word : reserved_words()) (*this)[word].is_reserved = true;
}

Symbol*& SymbolTable::find_slot(size_t hash, std::string_view text) {
  // The maximum number of steps of a lookup. It limits the time that a program with colliding hashes can take. A lookup
  // usually takes a few steps, and some dozens in the largest programs.
  constexpr size_t max_probes = 1000;
  const size_t mask = slots_.size() - 1;        // the number of slots is a power of two
  for (size_t probe = 0; probe < max_probes; ++probe) {
    Symbol*& symbol = slots_[(hash + probe) & mask];
    const bool is_free = symbol == nullptr;
    if (is_free || (symbol->hash == hash && symbol->text == text)) return symbol;
  }
  throw ParseError({}, "the names of this program were chosen to have equal hashes");
}

Symbol& SymbolTable::operator[](std::string_view text) {
  const size_t hash = std::hash<std::string_view>()(text);
  if (Symbol* symbol = find_slot(hash, text)) return *symbol;

  ++count_;
  if (2 * count_ > slots_.size()) grow();
  Symbol* symbol = arena_.make<Symbol>(Symbol{.hash = hash});
  // The text is allocated after the entry, so that both are adjacent in memory and usually share a cache line.
  symbol->text = arena_.copy(text);
  find_slot(hash, text) = symbol;
  return *symbol;
}

void SymbolTable::grow() {
  std::vector<Symbol*> old_slots(2 * slots_.size());
  old_slots.swap(slots_);
  for (Symbol* symbol : old_slots)
    if (symbol) find_slot(symbol->hash, symbol->text) = symbol;
}

void Parser::define_symbol(Symbol& symbol, position pos, const IRNamedValueType& value) {
  if (symbol.value && symbol.block_id == block_id_) throw ParseError(pos, quote(symbol.text) + " is defined already");
  shadowed_symbols_.push_back({.symbol = &symbol, .value = symbol.value, .block_id = symbol.block_id});
  symbol.value = &value;
  symbol.block_id = block_id_;
}

const IRNamedValueType& Parser::find_value(const Symbol& symbol, position pos) const {
  if (symbol.value) return *symbol.value;
  const char* reason = next_token_.is('(') ? " is an operation: give its result a name first" : " is not defined";
  throw ParseError(pos, quote(symbol.text) + reason);
}

// --- Tokens

token Parser::take_token() {
  const token result = next_token_;
  skip_token();
  return result;
}

void Parser::throw_expected(std::string_view expected) const {
  throw ParseError(next_token_.pos, "expected " + std::string(expected) + ", found " + next_token_.describe());
}

Symbol& Parser::get_unreserved_symbol(const token& word) {
  Symbol& symbol = symbols_[word.text];
  if (symbol.is_reserved && word.kind == token::word)
    throw ParseError(word.pos, quote(word.text) + " is a reserved word; as a name it stands in backquotes");
  return symbol;
}

Symbol& Parser::parse_name(std::string_view expected) {
  if (!next_token_.is_name()) throw_expected(expected);
  return get_unreserved_symbol(take_token());
}

std::string_view Parser::parse_unique_name(uint32_t name_list_id, std::string_view expected) {
  if (!next_token_.is_name()) throw_expected(expected);
  const position pos = next_token_.pos;
  return check_unique_name(name_list_id, symbols_[take_token().text], pos);
}
std::string_view Parser::check_unique_name(uint32_t name_list_id, Symbol& symbol, position pos) const {
  if (symbol.last_name_list_id == name_list_id) throw ParseError(pos, quote(symbol.text) + " is given already");
  symbol.last_name_list_id = name_list_id;
  return symbol.text;
}

// --- Program

Parser::Parser(const std::shared_ptr<const QEFContext>& context, const ParserOptions& options, std::string_view text)
    : context_(context),
      options_(options),
      storage_(std::make_shared<Storage>()),
      arena_(std::make_shared<Arena>()),
      lexer_(text),
      symbols_(*arena_, text.size()) {
  const std::string_view path = options.GetPath();
  const size_t file_begin = path.rfind('/') + 1;            // 0 if there is no slash, because npos + 1 is 0
  folder_ = path.substr(0, file_begin);
  file_ = arena_->copy(path.substr(file_begin));
}

std::unique_ptr<IRProgram> Parser::parse() {
  next_token_ = lexer_.next_token();
  expect("qef");
  if (next_token_.kind != token::integer || next_token_.text != "1") throw_expected("version 1 of the format");
  skip_token();
  while (next_token_.kind != token::end) parse_function();
  return finish_program();
}

std::unique_ptr<IRProgram> Parser::finish_program() {
  for (const FunctionCall& call : function_calls_) check_function_call(call);
  return std::make_unique<IRProgram>(context_, storage_, arena_, std::move(functions_));
}

// Parses the names and types of the inputs of a function or block, and the closing parenthesis. The names are defined
// when the block begins.
std::span<const IRNamedValueType> Parser::parse_inputs() {
  std::vector<IRNamedValueType> inputs;
  input_positions_.clear();
  parse_comma_separated_or_empty(')', [&] {
    input_positions_.push_back(next_token_.pos);
    const Symbol& input_symbol = parse_name("the name of an input");
    expect(':');
    inputs.emplace_back(input_symbol.text, parse_type());
  });
  return arena_->copy(std::span<const IRNamedValueType>(inputs));
}

// Parses a function such as `function main(x: fp32[2]) opset tza18 { ... return y }`. An opset is a version of the set
// of operators, and determines what the operators in the function mean.
void Parser::parse_function() {
  const position pos = next_token_.pos;
  expect("function");
  const position name_pos = next_token_.pos;
  const std::string_view function_name = parse_name("the name of a function").text;
  check_function_name(function_name, pos, name_pos);
  expect('(');
  const auto inputs = parse_inputs();
  expect("opset");
  const position opset_pos = next_token_.pos;
  const std::string_view opset_name = parse_name("the name of an opset").text;
  select_opset(opset_name, opset_pos);
  const Annotations annotations = parse_annotations();
  add_function(pos, function_name, opset_name, inputs, annotations, *parse_block(inputs));
}

void Parser::check_function_name(std::string_view name, position pos, position name_pos) const {
  if (functions_.contains(name)) throw ParseError(name_pos, "function " + quote(name) + " is defined already");
  constexpr size_t max_functions = 1024;
  if (functions_.size() == max_functions) throw ParseError(pos, "there are more than 1024 functions");
}

void Parser::select_opset(std::string_view name, position pos) {
  opset_ = context_->GetOpset(name);
  if (!opset_) throw ParseError(pos, "there is no opset " + quote(name));
}

void Parser::add_function(position pos, std::string_view name, std::string_view opset,
                          std::span<const IRNamedValueType> inputs, const Annotations& annotations,
                          const IRBlock& block) {
  std::vector<IRNamedValueType> sorted_inputs(inputs.begin(), inputs.end());
  std::ranges::sort(sorted_inputs, {}, &IRNamedValueType::GetName);
  functions_[name] =
      arena_->make<IRFunction>(make_location(pos, annotations.location), annotations.attributes, name, opset,
                               arena_->copy(std::span<const IRNamedValueType>(sorted_inputs)), block);
}

// Parses a block of operations, including its braces: statements, then the returned values, such as `{ y = relu(x: x)
// return y }`. `inputs` are the values that are defined at its begin.
const IRBlock* Parser::parse_block(std::span<const IRNamedValueType> inputs) {
  const NestingGuard level(block_depth_, next_token_.pos, "blocks");
  const BlockScope scope = open_block(inputs);
  expect('{');
  while (!next_token_.is("return")) {
    if (!next_token_.is_name()) throw_expected("a statement or `return`");
    operations_.push_back(next_token_.is("const") ? parse_constant() : parse_statement());
  }
  skip_token();
  std::vector<IRNamedValueType> returned_values;
  if (!next_token_.is('}')) {
    do {
      const position value_pos = next_token_.pos;
      // If no value has the name of a reserved word, the word begins a constant, such as `true` or `fp32[2]{0}`.
      if (next_token_.kind == token::word)
        if (const Symbol& word = symbols_[next_token_.text]; word.is_reserved && !word.value)
          throw_expected("the name of a value");
      returned_values.push_back(check_returned_value(parse_name("the name of a value"), value_pos));
    } while (accept(','));
  }
  expect('}');
  close_block(scope, returned_values);
  return scope.block;
}

// Whether a block can return values of this type: tensors except strings, lists and buffers.
static bool is_returnable(const IRValueType& type) {
  if (const IRTensorValueType* tensor = type.TryAsTensorType()) return tensor->GetDataType() != IRDataType::String;
  return type.TryAsListType() || type.TryCastAsMemoryLayoutType();
}

const IRNamedValueType& Parser::check_returned_value(const Symbol& symbol, position pos) const {
  const IRNamedValueType& value = find_value(symbol, pos);
  if (!is_returnable(value.GetType()))
    throw ParseError(pos, quote(value.GetName()) + " is " + value.GetType().ToString() + ", which no block can return");
  return value;
}

// Begins a block of operations (the body of a function, branch or loop), and defines its inputs, so that the operations
// can use them. `input_positions_` has the position of each input in the text. Returns what `close_block` needs to
// restore the state of the outer block, for example the names that this block redefines.
Parser::BlockScope Parser::open_block(std::span<const IRNamedValueType> inputs) {
  const BlockScope scope{.block = arena_->make<IRBlock>(inputs, current_block_),
                         .first_shadowed_symbol = shadowed_symbols_.size(),
                         .first_operation = operations_.size(),
                         .outer_block_id = block_id_,
                         .outer_block = current_block_};
  ++last_block_id_;
  block_id_ = last_block_id_;
  current_block_ = scope.block;
  for (size_t i = 0; i < inputs.size(); ++i)
    define_symbol(symbols_[inputs[i].GetName()], input_positions_[i], inputs[i]);
  return scope;
}

void Parser::close_block(const BlockScope& scope, std::span<const IRNamedValueType> returned_values) {
  const auto operations = std::span<const IROperation* const>(operations_).subspan(scope.first_operation);
  scope.block->Complete(arena_->copy(operations), arena_->copy(returned_values));
  operations_.resize(scope.first_operation);
  restore_shadowed_symbols(scope.first_shadowed_symbol);
  block_id_ = scope.outer_block_id;
  current_block_ = scope.outer_block;
}

void Parser::restore_shadowed_symbols(size_t first_shadowed_symbol) {
  while (shadowed_symbols_.size() > first_shadowed_symbol) {
    const ShadowedSymbol& shadowed_symbol = shadowed_symbols_.back();
    shadowed_symbol.symbol->value = shadowed_symbol.value;
    shadowed_symbol.symbol->block_id = shadowed_symbol.block_id;
    shadowed_symbols_.pop_back();
  }
}

// Parses the optional end of a statement: attributes such as `with (name: 1, other: "text")`, then a location such as
// `loc "layer 3"`, which error messages show instead of the file and line. `first_attribute`, if any, is added before
// the attributes. `last_name_list_id_` numbers the lists of names. Each symbol stores the number of the last list that
// contained it, which detects names that occur twice.
Parser::Annotations Parser::parse_annotations(std::optional<IRAttribute> first_attribute) {
  std::vector<IRAttribute> attributes;
  if (first_attribute) attributes.push_back(*first_attribute);
  if (accept("with")) {
    expect('(');
    const uint32_t name_list_id = ++last_name_list_id_;
    if (first_attribute) symbols_[first_attribute->name].last_name_list_id = name_list_id;
    parse_comma_separated(')', [&] {
      const std::string_view name = parse_unique_name(name_list_id, "the name of an attribute");
      expect(':');
      attributes.push_back({.name = name, .value = &parse_literal()});
    });
  }

  Annotations annotations;
  if (!attributes.empty()) annotations.attributes = NamedSpan(arena_->copy(std::span<const IRAttribute>(attributes)));
  if (accept("loc")) {
    if (next_token_.kind != token::string) throw_expected("the text of a location in \"");
    annotations.location = arena_->copy(take_token().unescape());
  }
  return annotations;
}

// --- Statements

// Parses a statement such as `const x = [1, 2]`. It becomes an operation whose attribute `val` has the value.
const IROperation* Parser::parse_constant() {
  const position pos = next_token_.pos;
  expect("const");
  const position name_pos = next_token_.pos;
  Symbol& symbol = parse_name("the name of a constant");
  expect('=');
  const IRValue& value = parse_literal();
  const Annotations annotations = parse_annotations(IRAttribute{.name = "val", .value = &value});

  const IRNamedValueType result(symbol.text, value.GetType(), &value);
  const std::span<const IRNamedValueType> outputs = arena_->copy(std::span(&result, 1));
  define_symbol(symbol, name_pos, outputs[0]);
  const IROperation::Parts parts{.name = "const", .definition = opset_->FindOperator("const"), .outputs = outputs};
  return arena_->make<IROperation>(make_location(pos, annotations.location), annotations.attributes, parts);
}

void Parser::parse_result_declaration(Symbol& symbol, position pos) {
  DeclaredResult result{.symbol = &symbol, .pos = pos, .type = nullptr, .type_pos = {}};
  if (accept(':')) {
    result.type_pos = next_token_.pos;
    result.type = &parse_type();
  }
  declared_results_.push_back(result);
}

// Parses the begin of a statement, up to the operator: `relu` or `y: fp32[2], z = relu`. Adds the results to
// `declared_results_`.
Parser::OperatorReference Parser::parse_results_and_operator() {
  const token first_token = take_token();
  const bool has_results = !next_token_.is('(') && !next_token_.is('.');
  if (!has_results) return parse_operator_name(first_token);

  parse_result_declaration(get_unreserved_symbol(first_token), first_token.pos);
  while (accept(',')) {
    const position pos = next_token_.pos;
    parse_result_declaration(parse_name("the name of a result"), pos);
  }
  expect('=');
  if (!next_token_.is_name()) throw_expected("the name of an operator");
  return parse_operator_name(take_token());
}

// Parses the blocks of an operation, each of which begins with `do`.
std::span<const IRBlock* const> Parser::parse_operation_blocks() {
  std::vector<const IRBlock*> blocks;
  while (accept("do")) {
    std::span<const IRNamedValueType> inputs;
    if (accept('(')) inputs = parse_inputs();
    blocks.push_back(parse_block(inputs));
  }
  return arena_->copy(std::span<const IRBlock* const>(blocks));
}

// Parses a statement such as `y: fp32[2], z = split(x: x) with (name: 1)`, after which blocks of operations can follow.
// Creates the operation and defines the names of its results. `declared_results_` is a stack, because blocks contain
// further statements: the results of this statement begin at `first_result`.
const IROperation* Parser::parse_statement() {
  const position pos = next_token_.pos;
  const size_t first_result = declared_results_.size();
  const OperatorReference op = parse_results_and_operator();
  IROperation::Parts parts{.name = op.name, .opset = op.opset, .definition = op.definition};
  expect('(');
  parts.parameters = parse_arguments(op.definition);
  const Annotations annotations = parse_annotations();
  if (op.definition) check_arguments(op, annotations.attributes);
  if (next_token_.is("do")) {
    const OperatorCall outer_call = operator_call_;           // the operations in the blocks overwrite `operator_call_`
    parts.blocks = parse_operation_blocks();
    operator_call_ = outer_call;
    operator_call_.set_blocks(parts.blocks);
  }

  const auto results = std::span<const DeclaredResult>(declared_results_).subspan(first_result);
  const IROperation* operation = make_operation(op, parts, pos, annotations, results);
  declared_results_.resize(first_result);
  return operation;
}

// Creates an operation whose arguments have been checked: infers the types of its results, and defines their names for
// later operations. `op` is the operator, and `pos` the position of the operation in the text. Throws a ParseError if
// the operation is invalid.
const IROperation* Parser::make_operation(const OperatorReference& op, IROperation::Parts& parts, position pos,
                                          const Annotations& annotations,
                                          std::span<const DeclaredResult> declared_results) {
  parts.outputs = infer_results(op, declared_results);
  for (size_t i = 0; i < declared_results.size(); ++i)
    define_symbol(*declared_results[i].symbol, declared_results[i].pos, parts.outputs[i]);
  const IROperation* operation =
      arena_->make<IROperation>(make_location(pos, annotations.location), annotations.attributes, parts);
  if (!op.definition) return operation;

  if (options_.GetValidate()) {
    const ValidationResult validation = op.definition->RunValidate(*operation);
    if (!validation) throw ParseError(op.pos, std::string(op.name) + ": " + validation.text);
  }
  // Only the operator that calls a function has arguments of any name: those of the function's parameters.
  const bool calls_function = op.definition->AcceptsAnyParameterName();
  if (calls_function) function_calls_.push_back({.operation = operation, .pos = op.pos});
  return operation;
}

// Checks the arguments and results of a call against the called function. If the function doesn't exist, the compiler
// will report this.
void Parser::check_function_call(const FunctionCall& call) const {
  const IROperation& operation = *call.operation;
  const std::string& callee_name = operation.GetAttribute("function").GetScalar<std::string>();
  const auto found = functions_.find(callee_name);
  if (found == functions_.end()) return;
  const IRFunction& callee = *found->second;
  check_call_arguments(call, callee_name, callee.GetInputs());
  check_call_results(call, callee_name, callee.GetBlock().GetOutputs());
}

[[noreturn]] static void throw_call_error(position pos, const std::string& text) {
  throw ParseError(pos, "call: " + text);
}

// Checks the arguments of a function call: each input of the called function needs an argument with its name and a
// matching type, and there must be no others. Throws a ParseError if this isn't the case.
void Parser::check_call_arguments(const FunctionCall& call, const std::string& callee_name,
                                  std::span<const IRNamedValueType> inputs) {
  // Both arguments and inputs are sorted by name, so one pass compares them.
  const std::span<const IRParameterArguments> arguments(call.operation->GetParameters());
  size_t argument_index = 0;
  for (const IRNamedValueType& input : inputs) {
    const bool is_missing = argument_index == arguments.size() || arguments[argument_index].name > input.GetName();
    if (is_missing) throw_call_error(call.pos, quote(callee_name) + " needs " + std::string(input.GetName()));
    const IRParameterArguments& argument = arguments[argument_index];
    const bool is_unknown = argument.name < input.GetName();
    if (is_unknown) break;                      // reported below
    const IRValueType& argument_type = argument.arguments[0].GetType();
    if (!is_assignable(argument_type, input.GetType()))
      throw_call_error(call.pos, std::string(input.GetName()) + " is " + argument_type.ToString() + ", " +
                                     quote(callee_name) + " takes " + input.GetType().ToString());
    ++argument_index;
  }
  if (argument_index < arguments.size())
    throw_call_error(call.pos, quote(callee_name) + " has no input " + quote(arguments[argument_index].name));
}

// Checks the results of a function call: the called function must return as many values as the call has results, and
// their types must match the declared ones. Throws a ParseError if this isn't the case.
void Parser::check_call_results(const FunctionCall& call, const std::string& callee_name,
                                std::span<const IRNamedValueType> returned_values) {
  const std::span<const IRNamedValueType> results = call.operation->GetOutputs();
  if (returned_values.size() != results.size())
    throw_call_error(call.pos, quote(callee_name) + " returns " + std::to_string(returned_values.size()) +
                                   " values, not " + std::to_string(results.size()));
  for (size_t i = 0; i < results.size(); ++i) {
    const IRValueType& returned_type = returned_values[i].GetType();
    const IRValueType& declared_type = results[i].GetType();
    if (!is_assignable(returned_type, declared_type))
      throw_call_error(call.pos, std::string(results[i].GetName()) + " is " + returned_type.ToString() + ", not " +
                                     declared_type.ToString());
  }
}

// --- Entry points

namespace {

constexpr size_t max_text_size = size_t{1} << 30;

// Reads an open file, but stops after more than `max_text_size` bytes. Returns false after an error.
bool read_stream(std::FILE* file, std::string& content) {
  struct stat status;
  if (fstat(fileno(file), &status) != 0) return false;
  // One byte more than the file has, so that the last call of `fread` can detect the end.
  content.resize(static_cast<size_t>(std::clamp<off_t>(status.st_size, 0, max_text_size)) + 1);
  size_t content_size = 0;
  while (content_size <= max_text_size) {
    // Continue if the file has grown, or its size is unknown because it is a pipe or device.
    if (content_size == content.size()) content.resize(2 * content_size);
    const size_t chunk_size = std::fread(content.data() + content_size, 1, content.size() - content_size, file);
    if (chunk_size == 0) break;
    content_size += chunk_size;
  }
  content.resize(content_size);
  return !std::ferror(file);
}

// Reads a whole file. On failure, sets `error` and returns false. The file isn't mapped into memory, because another
// program could change the text while it is parsed.
bool read_file(const std::string& path, std::string& content, std::string& error) {
  std::FILE* file = std::fopen(path.c_str(), "rbe");
  const bool succeeded = file && read_stream(file, content);
  if (!succeeded) error = std::strerror(errno);
  if (file) std::fclose(file);
  return succeeded;
}

}  // namespace

namespace Text {

// Parses the text of a program, which describes a model. The path in `options` appears in messages, and determines the
// directory of external data files. If the text is invalid, stores an error in `options` and returns null.
std::unique_ptr<IRProgram> ParseProgram(const std::shared_ptr<const QEFContext>& context, ParserOptions& options,
                                        std::string_view text) {
  const velt::default_fp_environment fp_environment;          // The conversion of numbers requires rounding to nearest.
  options.SetError({});
  const std::string& path = options.GetPath();
  const std::string file = path.substr(path.rfind('/') + 1);
  constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";
  if (text.starts_with(byte_order_mark)) text.remove_prefix(byte_order_mark.size());
  try {
    if (text.size() > max_text_size) throw ParseError({}, "the text has more than 1 GiB");
    return Parser(context, options, text).parse();
  } catch (const ParseError& error) {
    options.SetError(IRLocation(file, error.pos.line, error.pos.column).GetPosition() + ": " + error.what());
  } catch (const std::bad_alloc&) {
    options.SetError(file + ": there is not enough memory for this program");
  }
  return nullptr;
}

std::unique_ptr<IRProgram> ParseProgramFromFile(const std::shared_ptr<const QEFContext>& context,
                                                ParserOptions& options) {
  std::string text, error;
  if (read_file(options.GetPath(), text, error)) return ParseProgram(context, options, text);
  options.SetError(options.GetPath() + ": " + error);
  return nullptr;
}

}  // namespace Text
}  // namespace QEF
