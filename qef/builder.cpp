#include "foundation/default_fp_environment.h"
#include "qef/parser.h"

#include <velt/qef/builder.h>

#include <algorithm>

namespace QEF {
namespace {

ParserOptions builder_options() {
  ParserOptions options;
  options.SetPath("program");                   // the file of all places
  options.SetValidate(true);
  return options;
}

struct Options { ParserOptions options = builder_options(); };

}  // namespace

// A parser that is told what its text would say.
class ProgramBuilder::Maker : Options, Parser {
 public:
  explicit Maker(const std::shared_ptr<const QEFContext>& context) : Parser(context, options, {}) {}

  // Calls f, and takes back what it has defined if it throws.
  template <class F> decltype(auto) attempt(F&& f) {
    const velt::default_fp_environment arithmetic;
    const size_t defined = hidden_.size();
    try {
      if (finished_) throw ParseError({}, "the program is finished");
      return f(*this);
    } catch (const ParseError& error) {
      restore_names(defined);
      throw std::invalid_argument(error.what());
    }
  }

  // --- Types and constants

  const IRValueType& tensor(IRDataType type, const shape& sizes) {
    const IRDataTypeInfo* info = FindDataType(type);
    if (!info || type == IRDataType::String) refuse("no tensor has elements of this type");
    if (!fits_in_memory(sizes, type)) refuse("this tensor has more than 2^62 bits");
    return keep({type, sizes});
  }
  const IRValueType& read_type(std::string_view text) {
    return read(text, [this]() -> const IRValueType& { return type(); });
  }
  const IRValue& read_value(std::string_view text) {
    return read(text, [this]() -> const IRValue& { return literal(); });
  }
  const IRValue& constant(IRDataType type, const shape& sizes, std::span<const std::byte> data) {
    const IRTensorValueType& kept = tensor(type, sizes).AsTensorType();
    if (!sizes.known()) refuse("a constant needs all its sizes");
    if (data.size() != byte_count(kept))
      refuse(kept.ToString() + " has " + std::to_string(byte_count(kept)) + " bytes, not " +
             std::to_string(data.size()));
    if (type == IRDataType::Bool && std::ranges::any_of(data, [](std::byte b) { return b > std::byte{1}; }))
      refuse("truth values are 0 or 1");
    return copy_elements(kept, data, element_count(kept));
  }
  const IRValue& string(const char* text) {
    check_string(text);
    elements_.start(IRDataType::String);
    elements_.texts.emplace_back(text);
    return finish(keep({IRDataType::String, shape()}));
  }

  // --- Functions and blocks

  void begin_function(std::string_view name, const std::vector<Input>& inputs, std::string_view opset,
                      const std::vector<Attribute>& attributes) {
    if (!open_.empty()) refuse("a function is open already");
    function_ = named(name).text;
    check_function_name(function_, here(), here());
    select_opset(opset, here());
    opset_name_ = names_[opset].text;
    function_at_ = here();
    function_notes_ = {listed(attributes), {}};
    open(inputs);
  }
  void end_function(const std::vector<std::string_view>& outputs) {
    if (open_.size() != 1) refuse(open_.empty() ? "no function is open" : "a block is open");
    const IRBlock* block = close(outputs);
    add_function(function_at_, function_, opset_name_, block->GetInputs(), function_notes_, *block);
  }
  void begin_block(const std::vector<Input>& inputs) {
    if (open_.empty()) refuse("no function is open");
    if (open_.size() == 64) refuse("blocks are nested more than 64 levels deep");
    open(inputs);
  }
  const IRBlock* end_block(const std::vector<std::string_view>& outputs) {
    if (open_.size() < 2) refuse("no block is open");
    const IRBlock* block = close(outputs);
    waiting_.push_back({block, outer_});
    return block;
  }

  // --- Operations

  const IROperation& add(const std::vector<ProgramBuilder::Result>& results, std::string_view name,
                         const std::vector<ProgramBuilder::Argument>& arguments,
                         const ProgramBuilder::Notes& given) {
    if (open_.empty()) refuse("no function is open");
    ++operations_added_;
    const size_t point = name.find('.');
    const Operator op = point == name.npos
                            ? Operator{named(name).text, nullptr, find_operator(*opset_, named(name)), here()}
                            : prefixed_operator(named(name.substr(0, point)), named(name.substr(point + 1)), here());
    IROperation::Parts parts{.name = op.written, .opset = op.opset, .definition = op.definition};
    parts.parameters = take_arguments(op, arguments);
    check_string(given.location);
    const Notes notes{listed(given.attributes), objects_->copy(given.location)};
    if (op.definition) check_arguments(op, notes.attributes);
    for (const IRBlock* block : given.blocks)
      if (!std::ranges::count(waiting_, Waiting{block, outer_}))
        refuse(std::string(name) + " takes blocks that ended just before it, each once");
    parts.blocks = objects_->copy(std::span(given.blocks));
    call_.set_blocks(parts.blocks);

    std::vector<Result> written;
    for (const ProgramBuilder::Result& result : results)
      written.push_back({&named(result.name), here(), result.type, here()});
    const IROperation* made = operation(op, parts, here(), notes, written);
    operations_.push_back(made);
    std::erase_if(waiting_, [&](const Waiting& each) { return std::ranges::count(given.blocks, each.block) != 0; });
    return *made;
  }

  std::unique_ptr<IRProgram> complete() {
    if (!open_.empty()) refuse("a function is open");
    auto program = finish_program();
    finished_ = true;
    return program;
  }

 private:
  struct Waiting {
    const IRBlock *block, *outer;
    friend bool operator==(const Waiting&, const Waiting&) = default;
  };

  [[noreturn]] static void refuse(const std::string& text) { throw ParseError({}, text); }
  position here() const { return {operations_added_, 1}; }

  template <class F> std::invoke_result_t<F> read(std::string_view text, F&& f) {
    lexer_ = Lexer(text);
    next_ = lexer_.next();
    auto& result = f();
    if (next_.kind != token::end) expected("nothing more");
    return result;
  }

  // Any name that a text could have.
  Name& named(std::string_view text) {
    const std::string quoted = "`" + std::string(text) + "`";
    Lexer lexer(quoted);
    if (lexer.next().text.size() != text.size()) refuse("no name can be " + quoted);
    return names_[text];
  }

  // Whether a text could say it: a printed program must be readable.
  static void check_string(std::string_view text) {
    std::string quoted = '"' + std::string(text) + '"';
    const auto is_escaped = [](char c) { return std::string_view("\"\\\n\t").find(c) != std::string_view::npos; };
    std::replace_if(quoted.begin() + 1, quoted.end() - 1, is_escaped, ' ');
    Lexer(quoted).next();
  }

  const IRValue& owned(const IRValue& value) const {
    const auto holder = value.Share();
    if (holder.owner_before(storage_) || storage_.owner_before(holder)) refuse("this constant is another program's");
    return value;
  }

  NamedSpan<IRAttribute> listed(const std::vector<Attribute>& given) {
    const uint32_t list = ++last_list_;
    std::vector<IRAttribute> attributes;
    for (const Attribute& each : given)
      attributes.push_back({listed_name(list, named(each.name), here()), &owned(each.value)});
    return NamedSpan(objects_->copy(std::span<const IRAttribute>(attributes)));
  }

  NamedSpan<IRParameterArguments> take_arguments(const Operator& op,
                                                 const std::vector<ProgramBuilder::Argument>& given) {
    arguments_.clear();
    const uint32_t list = ++last_list_;
    for (const ProgramBuilder::Argument& argument : given) {
      values_.clear();
      for (const Operand& operand : argument.operands)
        if (operand.value) values_.emplace_back(owned(*operand.value));
        else values_.emplace_back(known(named(operand.name), here()));
      if (values_.empty()) refuse(quote(argument.parameter) + " has no value");
      add_argument(op.definition, listed_name(list, named(argument.parameter), here()), here());
    }
    return sorted_arguments();
  }

  void open(const std::vector<Input>& given) {
    const uint32_t list = ++last_list_;
    std::vector<IRNamedValueType> inputs;
    for (const Input& input : given) inputs.emplace_back(listed_name(list, named(input.name), here()), input.type);
    input_positions_.assign(inputs.size(), here());
    open_.push_back(open_block(objects_->copy(std::span<const IRNamedValueType>(inputs))));
  }
  const IRBlock* close(const std::vector<std::string_view>& outputs) {
    std::vector<IRNamedValueType> returned;
    for (const std::string_view name : outputs) returned.push_back(returned_value(named(name), here()));
    const OpenBlock block = open_.back();
    close_block(block, returned);
    open_.pop_back();
    std::erase_if(waiting_, [&](const Waiting& each) { return each.outer == block.block; });
    return block.block;
  }

  std::vector<OpenBlock> open_;
  std::vector<Waiting> waiting_;                // blocks that no operation has yet
  std::string_view function_, opset_name_;
  position function_at_;
  Notes function_notes_;
  uint32_t operations_added_ = 0;
  bool finished_ = false;
};

ProgramBuilder::ProgramBuilder(std::shared_ptr<const QEFContext> context) : maker_(std::make_unique<Maker>(context)) {}
ProgramBuilder::~ProgramBuilder() = default;

const IRValueType& ProgramBuilder::TensorType(IRDataType type, const shape& sizes) {
  return maker_->attempt([&](Maker& maker) -> auto& { return maker.tensor(type, sizes); });
}
const IRValueType& ProgramBuilder::Type(std::string_view text) {
  return maker_->attempt([&](Maker& maker) -> auto& { return maker.read_type(text); });
}
const IRValue& ProgramBuilder::Value(std::string_view text) {
  return maker_->attempt([&](Maker& maker) -> auto& { return maker.read_value(text); });
}
const IRValue& ProgramBuilder::Constant(IRDataType type, const shape& sizes, std::span<const std::byte> data) {
  return maker_->attempt([&](Maker& maker) -> auto& { return maker.constant(type, sizes, data); });
}
const IRValue& ProgramBuilder::Constant(const char* text) {
  return maker_->attempt([&](Maker& maker) -> auto& { return maker.string(text); });
}

void ProgramBuilder::BeginFunction(std::string_view name, const std::vector<Input>& inputs, std::string_view opset,
                                   const std::vector<Attribute>& attributes) {
  maker_->attempt([&](Maker& maker) { maker.begin_function(name, inputs, opset, attributes); });
}
void ProgramBuilder::EndFunction(const std::vector<std::string_view>& outputs) {
  maker_->attempt([&](Maker& maker) { maker.end_function(outputs); });
}
void ProgramBuilder::BeginBlock(const std::vector<Input>& inputs) {
  maker_->attempt([&](Maker& maker) { maker.begin_block(inputs); });
}
const IRBlock* ProgramBuilder::EndBlock(const std::vector<std::string_view>& outputs) {
  return maker_->attempt([&](Maker& maker) { return maker.end_block(outputs); });
}
const IROperation& ProgramBuilder::Add(const std::vector<Result>& results, std::string_view name,
                                       const std::vector<Argument>& arguments, const Notes& notes) {
  return maker_->attempt([&](Maker& maker) -> auto& { return maker.add(results, name, arguments, notes); });
}
std::unique_ptr<IRProgram> ProgramBuilder::Finish() {
  return maker_->attempt([&](Maker& maker) { return maker.complete(); });
}

}  // namespace QEF
