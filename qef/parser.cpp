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

NameTable::NameTable(Arena& arena, size_t text_size)
    : arena_(arena), slots_(std::bit_ceil(text_size / 32 + 128)) {
  for (std::string_view word : reserved_words()) (*this)[word].reserved = true;
}

Name*& NameTable::find(size_t hash, std::string_view text) {
  // By chance a look-up takes a few steps, in the largest programs some dozens.
  constexpr size_t most_steps = 1000;
  const size_t mask = slots_.size() - 1;
  for (size_t step = 0; step < most_steps; ++step) {
    Name*& name = slots_[(hash + step) & mask];
    if (!name || (name->hash == hash && name->text == text)) return name;
  }
  throw ParseError({}, "the names of this program were chosen to have equal hashes");
}

Name& NameTable::operator[](std::string_view text) {
  const size_t hash = std::hash<std::string_view>()(text);
  Name** name = &find(hash, text);
  if (!*name) {
    if (2 * ++count_ > slots_.size()) {
      grow();
      name = &find(hash, text);
    }
    *name = arena_.make<Name>(Name{.hash = hash});
    (*name)->text = arena_.copy(text);                // right behind the name: one place in memory to look at
  }
  return **name;
}

void NameTable::grow() {
  std::vector<Name*> old(2 * slots_.size());
  old.swap(slots_);
  for (Name* name : old)
    if (name) find(name->hash, name->text) = name;
}

void Parser::define(Name& name, position at, const IRNamedValueType& value) {
  if (name.value && name.block == block_) throw ParseError(at, quote(name.text) + " is defined already");
  hidden_.push_back({&name, name.value, name.block});
  name.value = &value;
  name.block = block_;
}

const IRNamedValueType& Parser::known(const Name& name, position at) const {
  if (name.value) return *name.value;
  const char* fault = next_.is('(') ? " is an operation: give its result a name first" : " is not defined";
  throw ParseError(at, quote(name.text) + fault);
}

// --- Tokens

token Parser::take() {
  const token taken = next_;
  advance();
  return taken;
}

void Parser::expected(std::string_view what) const {
  throw ParseError(next_.at, "expected " + std::string(what) + ", found " + next_.describe());
}

Name& Parser::checked_name(const token& word) {
  Name& name = names_[word.text];
  if (name.reserved && word.kind == token::word)
    throw ParseError(word.at,
                      quote(word.text) + " is a reserved word; as a name it stands in backquotes");
  return name;
}

Name& Parser::name(std::string_view what) {
  if (next_.kind != token::word && next_.kind != token::quoted) expected(what);
  return checked_name(take());
}

std::string_view Parser::listed_name(uint32_t list, std::string_view what) {
  if (next_.kind != token::word && next_.kind != token::quoted) expected(what);
  const position at = next_.at;
  return listed_name(list, names_[take().text], at);
}
std::string_view Parser::listed_name(uint32_t list, Name& name, position at) const {
  if (std::exchange(name.list, list) == list) throw ParseError(at, quote(name.text) + " is given already");
  return name.text;
}

// --- Program

Parser::Parser(const std::shared_ptr<const QEFContext>& context, const ParserOptions& options, std::string_view text)
    : context_(context),
      options_(options),
      storage_(std::make_shared<Storage>()),
      objects_(std::make_shared<Arena>()),
      lexer_(text),
      names_(*objects_, text.size()) {
  const std::string_view path = options.GetPath();
  const size_t slash = path.rfind('/');
  folder_ = path.substr(0, slash == path.npos ? 0 : slash + 1);
  file_ = objects_->copy(path.substr(folder_.size()));
}

std::unique_ptr<IRProgram> Parser::parse() {
  next_ = lexer_.next();
  expect("qef");
  if (next_.kind != token::integer || next_.text != "1") expected("version 1 of the format");
  advance();
  while (next_.kind != token::end) function();
  return finish_program();
}

std::unique_ptr<IRProgram> Parser::finish_program() {
  for (const Call& call : calls_) check_call(call);
  return std::make_unique<IRProgram>(context_, storage_, objects_, std::move(functions_));
}

// Names and types up to the closing parenthesis. The names are defined when the block begins, which comes next.
std::span<const IRNamedValueType> Parser::inputs() {
  std::vector<IRNamedValueType> inputs;
  input_positions_.clear();
  entries_or_none(')', [&] {
    input_positions_.push_back(next_.at);
    const Name& input = name("the name of an input");
    expect(':');
    inputs.emplace_back(input.text, type());
  });
  return objects_->copy(std::span<const IRNamedValueType>(inputs));
}

void Parser::function() {
  const position at = next_.at;
  expect("function");
  const position name_at = next_.at;
  const std::string_view function_name = name("the name of a function").text;
  check_function_name(function_name, at, name_at);
  expect('(');
  const auto text_order = inputs();
  expect("opset");
  const position opset_at = next_.at;
  const std::string_view opset_name = name("the name of an opset").text;
  select_opset(opset_name, opset_at);
  const Notes with = notes();
  add_function(at, function_name, opset_name, text_order, with, *body(text_order));
}

void Parser::check_function_name(std::string_view name, position at, position name_at) const {
  if (functions_.contains(name)) throw ParseError(name_at, "function " + quote(name) + " is defined already");
  if (functions_.size() == 1024) throw ParseError(at, "there are more than 1024 functions");
}

void Parser::select_opset(std::string_view name, position at) {
  opset_ = context_->GetOpset(name);
  if (!opset_) throw ParseError(at, "there is no opset " + quote(name));
}

void Parser::add_function(position at, std::string_view name, std::string_view opset,
                          std::span<const IRNamedValueType> inputs, const Notes& notes, const IRBlock& block) {
  std::vector<IRNamedValueType> sorted(inputs.begin(), inputs.end());
  std::ranges::sort(sorted, {}, &IRNamedValueType::GetName);
  functions_[name] = objects_->make<IRFunction>(location(at, notes.location), notes.attributes, name, opset,
                                                objects_->copy(std::span<const IRNamedValueType>(sorted)), block);
}

// From the opening brace to the closing one.
const IRBlock* Parser::body(std::span<const IRNamedValueType> inputs) {
  const Level level(block_depth_, next_.at, "blocks");
  const OpenBlock open = open_block(inputs);
  expect('{');
  while (!next_.is("return")) {
    if (next_.kind != token::word && next_.kind != token::quoted) expected("a statement or `return`");
    operations_.push_back(next_.is("const") ? constant() : statement());
  }
  advance();
  std::vector<IRNamedValueType> returned;
  if (!next_.is('}')) {
    do {
      const position value_at = next_.at;
      returned.push_back(returned_value(name("the name of a value"), value_at));
    } while (accept(','));
  }
  expect('}');
  close_block(open, returned);
  return open.block;
}

const IRNamedValueType& Parser::returned_value(const Name& name, position at) const {
  const IRNamedValueType& value = known(name, at);
  const IRTensorValueType* tensor = value.GetType().TryAsTensorType();
  const bool can_leave = tensor ? tensor->GetDataType() != IRDataType::String
                                : value.GetType().TryAsListType() || value.GetType().TryCastAsMemoryLayoutType();
  if (!can_leave)
    throw ParseError(at, quote(value.GetName()) + " is " + value.GetType().ToString() + ", which no block can return");
  return value;
}

Parser::OpenBlock Parser::open_block(std::span<const IRNamedValueType> inputs) {
  IRBlock* block = objects_->make<IRBlock>(inputs, outer_);
  const OpenBlock open{block, hidden_.size(), operations_.size(), std::exchange(block_, ++last_block_),
                       std::exchange(outer_, block)};
  for (size_t i = 0; i < inputs.size(); ++i) define(names_[inputs[i].GetName()], input_positions_[i], inputs[i]);
  return open;
}

void Parser::close_block(const OpenBlock& open, std::span<const IRNamedValueType> returned) {
  const auto all = std::span<const IROperation* const>(operations_).subspan(open.first_operation);
  open.block->Complete(objects_->copy(all), objects_->copy(returned));
  operations_.resize(open.first_operation);
  restore_names(open.first_hidden);
  block_ = open.outer_block;
  outer_ = open.outer;
}

void Parser::restore_names(size_t first_hidden) {
  while (hidden_.size() > first_hidden) {
    const Hidden& last = hidden_.back();
    last.name->value = last.value;
    last.name->block = last.block;
    hidden_.pop_back();
  }
}

Parser::Notes Parser::notes(std::optional<IRAttribute> first) {
  Notes notes;
  if (first || next_.is("with")) {
    std::vector<IRAttribute> attributes;
    if (first) attributes.push_back(*first);
    if (accept("with")) {
      expect('(');
      const uint32_t list = ++last_list_;
      if (first) names_[first->name].list = list;
      entries(')', [&] {
        const std::string_view attribute = listed_name(list, "the name of an attribute");
        expect(':');
        attributes.push_back({attribute, &literal()});
      });
    }
    notes.attributes = NamedSpan(objects_->copy(std::span<const IRAttribute>(attributes)));
  }
  if (accept("loc")) {
    if (next_.kind != token::string) expected("the text of a location in \"");
    notes.location = objects_->copy(take().unescaped());
  }
  return notes;
}

// --- Statements

const IROperation* Parser::constant() {
  const position at = take().at, name_at = next_.at;
  Name& constant = name("the name of a constant");
  expect('=');
  const IRValue& value = literal();
  const Notes with = notes(IRAttribute{"val", &value});
  const IRNamedValueType named(constant.text, value.GetType(), &value);
  const auto output = objects_->copy(std::span(&named, 1));
  define(constant, name_at, output[0]);
  return objects_->make<IROperation>(
      location(at, with.location), with.attributes,
      IROperation::Parts{.name = "const", .definition = opset_->FindOperator("const"), .outputs = output});
}

void Parser::result(Name& name, position at) {
  Result result{&name, at, nullptr, {}};
  if (accept(':')) {
    result.type_at = next_.at;
    result.type = &type();
  }
  results_.push_back(result);
}

const IROperation* Parser::statement() {
  const size_t first_result = results_.size();
  const token first = take();
  Operator op;
  if (next_.is('(') || next_.is('.')) {
    op = operator_name(first);
  } else {
    result(checked_name(first), first.at);
    while (accept(',')) {
      const position at = next_.at;
      result(name("the name of a result"), at);
    }
    expect('=');
    if (next_.kind != token::word && next_.kind != token::quoted) expected("the name of an operator");
    op = operator_name(take());
  }

  IROperation::Parts parts{.name = op.written, .opset = op.opset, .definition = op.definition};
  expect('(');
  parts.parameters = arguments(op.definition);
  const Notes with = notes();
  if (op.definition) check_arguments(op, with.attributes);
  if (next_.is("do")) {
    const OperatorCall checked = call_;                       // the operations inside need it too
    std::vector<const IRBlock*> blocks;
    while (accept("do")) {
      const auto block_inputs = accept('(') ? inputs() : std::span<const IRNamedValueType>();
      blocks.push_back(body(block_inputs));
    }
    parts.blocks = objects_->copy(std::span<const IRBlock* const>(blocks));
    call_ = checked;
    call_.set_blocks(parts.blocks);
  }

  const IROperation* made = operation(op, parts, first.at, with, std::span(results_).subspan(first_result));
  results_.resize(first_result);
  return made;
}

// The arguments are checked already.
const IROperation* Parser::operation(const Operator& op, IROperation::Parts& parts, position at, const Notes& notes,
                                     std::span<const Result> written) {
  parts.outputs = results(op, written);
  for (size_t i = 0; i < written.size(); ++i) define(*written[i].name, written[i].at, parts.outputs[i]);
  const IROperation* operation = objects_->make<IROperation>(location(at, notes.location), notes.attributes, parts);
  if (op.definition && options_.GetValidate())
    if (const ValidationResult verdict = op.definition->RunValidate(*operation); !verdict)
      throw ParseError(op.at, std::string(op.written) + ": " + verdict.text);
  if (op.definition && op.definition->TakesAnyName()) calls_.push_back({operation, op.at});
  return operation;
}

// A callee that is missing is reported when the function is read.
void Parser::check_call(const Call& call) const {
  const IROperation& operation = *call.operation;
  const std::string& callee_name = operation.GetAttribute("function").GetScalar<std::string>();
  const auto found = functions_.find(callee_name);
  if (found == functions_.end()) return;
  const IRFunction& callee = *found->second;
  const auto refuse = [&](const std::string& text) { throw ParseError(call.at, "call: " + text); };

  // Both are in ascending order of their names.
  const IRParameterArguments *argument = operation.GetParameters().begin(), *end = operation.GetParameters().end();
  for (const IRNamedValueType& input : callee.GetInputs()) {
    if (argument == end || argument->name > input.GetName())
      refuse(quote(callee_name) + " needs " + std::string(input.GetName()));
    if (argument->name < input.GetName()) break;
    const IRValueType& given = (argument++)->arguments[0].GetType();
    if (!fits(given, input.GetType()))
      refuse(std::string(input.GetName()) + " is " + given.ToString() + ", " + quote(callee_name) + " takes " +
             input.GetType().ToString());
  }
  if (argument != end) refuse(quote(callee_name) + " has no input " + quote(argument->name));

  const auto returned = callee.GetBlock().GetOutputs(), results = operation.GetOutputs();
  if (returned.size() != results.size())
    refuse(quote(callee_name) + " returns " + std::to_string(returned.size()) + " values, not " +
           std::to_string(results.size()));
  for (size_t i = 0; i < results.size(); ++i)
    if (!fits(returned[i].GetType(), results[i].GetType()))
      refuse(std::string(results[i].GetName()) + " is " + returned[i].GetType().ToString() + ", not " +
             results[i].GetType().ToString());
}

// --- Entry points

namespace {

constexpr size_t longest_text = size_t{1} << 30;

// The whole file; false and a text when it can't be read. It is read and not mapped: a text that changes under the
// parser would be another program.
bool read_file(const std::string& path, std::string& content, std::string& error) {
  std::FILE* file = std::fopen(path.c_str(), "rbe");
  struct stat status;
  bool good = file && fstat(fileno(file), &status) == 0;
  size_t size = 0, n = 0;
  if (good) {
    content.resize(static_cast<size_t>(std::clamp<off_t>(status.st_size, 0, longest_text)) + 1);
    do {
      if (size == content.size()) content.resize(2 * size);               // it has grown, or is no regular file
      n = std::fread(content.data() + size, 1, content.size() - size, file);
      size += n;
    } while (n > 0 && size <= longest_text);
    good = !std::ferror(file);
  }
  if (!good) error = std::strerror(errno);
  if (file) std::fclose(file);
  content.resize(size);
  return good;
}

}  // namespace

namespace Text {

std::unique_ptr<IRProgram> ParseProgram(const std::shared_ptr<const QEFContext>& context, ParserOptions& options,
                                        std::string_view text) {
  const velt::default_fp_environment arithmetic;              // numbers are read by dividing
  options.SetError({});
  const std::string& path = options.GetPath();
  const std::string file = path.substr(path.rfind('/') + 1);
  if (constexpr std::string_view mark = "\xef\xbb\xbf"; text.starts_with(mark)) text.remove_prefix(mark.size());
  try {
    if (text.size() > longest_text) throw ParseError({}, "the text has more than 1 GiB");
    return Parser(context, options, text).parse();
  } catch (const ParseError& error) {
    options.SetError(IRLocation(file, error.at.line, error.at.column).GetPosition() + ": " + error.what());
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
