#include "foundation/default_fp_environment.h"
#include "qef/parser.h"

#include <velt/qef/builder.h>

#include <algorithm>

namespace QEF {
namespace {

ParserOptions builder_options() {
  ParserOptions options;
  options.SetPath("program");                   // file name in error messages
  options.SetValidate(true);
  return options;
}

// A base class of the builder, so that the options exist before the parser, which refers to them.
struct Options { ParserOptions options = builder_options(); };

}  // namespace

// Builds programs from C++ calls. It derives from the parser of program texts, and passes the contents of each
// statement as arguments, instead of reading them from a text.
class ProgramBuilder::Maker : Options, Parser {
 public:
  explicit Maker(const std::shared_ptr<const QEFContext>& context) : Parser(context, options, {}) {}

  // Returns action(*this). If `action` throws a ParseError, removes the names that it has defined, and throws
  // std::invalid_argument.
  template <class F> decltype(auto) call_or_roll_back(F&& action) {
    const velt::default_fp_environment fp_environment;
    const size_t first_shadowed_symbol = shadowed_symbols_.size();
    try {
      if (finished_) throw ParseError({}, "the program is finished");
      return action(*this);
    } catch (const ParseError& error) {
      restore_shadowed_symbols(first_shadowed_symbol);
      throw std::invalid_argument(error.what());
    }
  }

  // --- Types and constants

  const IRValueType& make_tensor_type(IRDataType type, const shape& sizes) {
    const IRDataTypeInfo* info = FindDataType(type);
    if (!info || type == IRDataType::String) throw_error("no tensor has elements of this type");
    if (!is_supported_tensor_size(sizes, type)) throw_error("this tensor has more than 2^62 bits");
    return intern_type({type, sizes});
  }
  const IRValueType& read_type(std::string_view text) {
    return parse_text(text, [this]() -> const IRValueType& { return parse_type(); });
  }
  // Copies a type into the program, because the caller may own it. Checks it like the same type in a text.
  const IRValueType& copy_type(const IRValueType& type) { return read_type(type.ToString()); }
  const IRValue& read_value(std::string_view text) {
    return parse_text(text, [this]() -> const IRValue& { return parse_literal(); });
  }
  const IRValue& make_tensor_constant(IRDataType type, const shape& sizes, std::span<const std::byte> data) {
    const IRTensorValueType& tensor_type = make_tensor_type(type, sizes).AsTensorType();
    if (!sizes.known()) throw_error("a constant needs all its sizes");
    const uint64_t expected_size = byte_count(tensor_type);
    if (data.size() != expected_size)
      throw_error(tensor_type.ToString() + " has " + std::to_string(expected_size) + " bytes, not " +
                  std::to_string(data.size()));
    const auto is_no_boolean = [](std::byte b) { return b > std::byte{1}; };
    if (type == IRDataType::Bool && std::ranges::any_of(data, is_no_boolean)) throw_error("truth values are 0 or 1");
    return copy_constant(tensor_type, data, element_count(tensor_type));
  }
  const IRValue& make_string_constant(const char* text) {
    check_printable_string(text);
    elements_.reset(IRDataType::String);
    elements_.strings.emplace_back(text);
    return make_constant(intern_type({IRDataType::String, shape()}));
  }

  // --- Functions and blocks

  void begin_function(std::string_view name, const std::vector<Input>& inputs, std::string_view opset,
                      const std::vector<Attribute>& attributes) {
    if (!open_blocks_.empty()) throw_error("a function is open already");
    function_name_ = get_symbol(name).text;
    check_function_name(function_name_, current_position(), current_position());
    select_opset(opset, current_position());
    opset_name_ = symbols_[opset].text;
    function_pos_ = current_position();
    function_annotations_ = {.attributes = make_attributes(attributes), .location = {}};
    open_block_with_inputs(inputs);
  }
  void end_function(const std::vector<std::string_view>& outputs) {
    if (open_blocks_.empty()) throw_error("no function is open");
    if (open_blocks_.size() > 1) throw_error("a block is open");
    const IRBlock* block = close_innermost_block(outputs);
    add_function(function_pos_, function_name_, opset_name_, block->GetInputs(), function_annotations_, *block);
  }
  void begin_block(const std::vector<Input>& inputs) {
    if (open_blocks_.empty()) throw_error("no function is open");
    if (open_blocks_.size() == max_nesting_depth) throw_error("blocks are nested more than 64 levels deep");
    open_block_with_inputs(inputs);
  }
  const IRBlock* end_block(const std::vector<std::string_view>& outputs) {
    if (open_blocks_.size() < 2) throw_error("no block is open");
    const IRBlock* block = close_innermost_block(outputs);
    unused_blocks_.push_back({.block = block, .outer_block = current_block_});
    return block;
  }

  // --- Operations

  // Adds an operation to the function or block that was begun last, like a statement in the text of a program. `name`
  // is the operator, and `annotations` contains its attributes, a location for messages, and the nested blocks. Checks
  // all parts as the parser does for a text, and throws an error if one is invalid.
  const IROperation& add_operation(const std::vector<ProgramBuilder::Result>& results, std::string_view name,
                                   const std::vector<ProgramBuilder::Argument>& arguments,
                                   const ProgramBuilder::Notes& annotations) {
    if (open_blocks_.empty()) throw_error("no function is open");
    ++operations_added_;
    const OperatorReference op = find_operator_by_name(name);
    IROperation::Parts parts{.name = op.name, .opset = op.opset, .definition = op.definition};
    parts.parameters = make_arguments(op, arguments);
    check_printable_string(annotations.location);
    const Annotations stored_annotations{.attributes = make_attributes(annotations.attributes),
                                         .location = arena_->copy(annotations.location)};
    if (op.definition) check_arguments(op, stored_annotations.attributes);
    for (const IRBlock* block : annotations.blocks)
      if (!is_unused_block(block))
        throw_error(std::string(name) + " takes blocks that ended just before it, each once");
    parts.blocks = arena_->copy(std::span(annotations.blocks));
    operator_call_.set_blocks(parts.blocks);

    std::vector<DeclaredResult> declared_results;
    for (const ProgramBuilder::Result& result : results)
      declared_results.push_back({.symbol = &get_symbol(result.name),
                                  .pos = current_position(),
                                  .type = result.type ? &copy_type(*result.type) : nullptr,
                                  .type_pos = current_position()});
    const IROperation* operation = make_operation(op, parts, current_position(), stored_annotations, declared_results);
    operations_.push_back(operation);
    // These blocks belong to the operation now, so no other operation can take them.
    std::erase_if(unused_blocks_, [&](const UnusedBlock& unused_block) {
      return std::ranges::find(annotations.blocks, unused_block.block) != annotations.blocks.end();
    });
    return *operation;
  }

  std::unique_ptr<IRProgram> finish() {
    if (!open_blocks_.empty()) throw_error("a function is open");
    auto program = finish_program();
    finished_ = true;
    return program;
  }

 private:
  struct UnusedBlock { const IRBlock *block, *outer_block; };

  [[noreturn]] static void throw_error(const std::string& text) { throw ParseError({}, text); }
  position current_position() const { return {operations_added_, 1}; }

  template <class F> std::invoke_result_t<F> parse_text(std::string_view text, F&& parse) {
    lexer_ = Lexer(text);
    next_token_ = lexer_.next_token();
    auto& result = parse();
    if (next_token_.kind != token::end) throw_expected("nothing more");
    return result;
  }

  // Finds an operator by its name, which begins with an opset if it contains a point.
  OperatorReference find_operator_by_name(std::string_view name) {
    const size_t point = name.find('.');
    if (point != name.npos) {
      const Symbol& opset_symbol = get_symbol(name.substr(0, point));
      return find_prefixed_operator(opset_symbol, get_symbol(name.substr(point + 1)), current_position());
    }
    Symbol& symbol = get_symbol(name);
    return {.name = symbol.text,
            .opset = nullptr,
            .definition = find_operator(*opset_, symbol),
            .pos = current_position()};
  }

  // Whether a block has ended in the current block, and isn't part of an operation yet.
  bool is_unused_block(const IRBlock* block) const {
    return std::ranges::any_of(unused_blocks_, [&](const UnusedBlock& unused_block) {
      return unused_block.block == block && unused_block.outer_block == current_block_;
    });
  }

  // Returns the entry of a name in the table of names. A name can be any text that is allowed in backquotes.
  Symbol& get_symbol(std::string_view text) {
    const std::string quoted = quote(text);
    const token name = Lexer(quoted).next_token();
    const bool is_whole_text = name.text.size() == text.size();       // false if the text contains a backquote
    if (!is_whole_text) throw_error("no name can be " + quoted);
    return symbols_[text];
  }

  // Throws a ParseError if the string can't be written in a program's text, because every program must be printable.
  static void check_printable_string(std::string_view text) {
    std::string quoted = '"' + std::string(text) + '"';
    const auto is_escaped = [](char c) { return std::string_view("\"\\\n\t").find(c) != std::string_view::npos; };
    std::replace_if(quoted.begin() + 1, quoted.end() - 1, is_escaped, ' ');
    Lexer(quoted).next_token();
  }

  const IRValue& check_belongs_to_program(const IRValue& value) const {
    const auto owner = value.Share();
    if (owner.owner_before(storage_) || storage_.owner_before(owner)) throw_error("this constant is another program's");
    return value;
  }

  NamedSpan<IRAttribute> make_attributes(const std::vector<Attribute>& attributes) {
    const uint32_t name_list_id = ++last_name_list_id_;
    std::vector<IRAttribute> new_attributes;
    for (const Attribute& attribute : attributes) {
      const std::string_view name = check_unique_name(name_list_id, get_symbol(attribute.name), current_position());
      new_attributes.push_back({.name = name, .value = &check_belongs_to_program(attribute.value)});
    }
    return NamedSpan(arena_->copy(std::span<const IRAttribute>(new_attributes)));
  }

  // Converts the arguments of an operation to the form that the parser produces from a text, sorted by name. An
  // argument consists of the name of a parameter and one or more operands. Each operand is a constant or the name of a
  // value. Throws an error if a name occurs twice or is unknown.
  NamedSpan<IRParameterArguments> make_arguments(const OperatorReference& op,
                                                 const std::vector<ProgramBuilder::Argument>& arguments) {
    arguments_.clear();
    const uint32_t name_list_id = ++last_name_list_id_;
    for (const ProgramBuilder::Argument& argument : arguments) {
      argument_values_.clear();
      for (const Operand& operand : argument.operands) {
        const bool is_constant = operand.value != nullptr;
        if (is_constant) argument_values_.emplace_back(check_belongs_to_program(*operand.value));
        else argument_values_.emplace_back(find_value(get_symbol(operand.name), current_position()));
      }
      if (argument_values_.empty()) throw_error(quote(argument.parameter) + " has no value");
      Symbol& parameter_symbol = get_symbol(argument.parameter);
      const std::string_view name = check_unique_name(name_list_id, parameter_symbol, current_position());
      add_argument(op.definition, name, current_position());
    }
    return copy_sorted_arguments();
  }

  void open_block_with_inputs(const std::vector<Input>& inputs) {
    const uint32_t name_list_id = ++last_name_list_id_;
    std::vector<IRNamedValueType> input_types;
    for (const Input& input : inputs) {
      const std::string_view name = check_unique_name(name_list_id, get_symbol(input.name), current_position());
      input_types.emplace_back(name, copy_type(input.type));
    }
    input_positions_.assign(input_types.size(), current_position());
    open_blocks_.push_back(open_block(arena_->copy(std::span<const IRNamedValueType>(input_types))));
  }
  const IRBlock* close_innermost_block(const std::vector<std::string_view>& outputs) {
    std::vector<IRNamedValueType> returned_values;
    for (const std::string_view name : outputs)
      returned_values.push_back(check_returned_value(get_symbol(name), current_position()));
    const BlockScope scope = open_blocks_.back();
    close_block(scope, returned_values);
    open_blocks_.pop_back();
    // Blocks that ended in this block can't be used any more.
    std::erase_if(unused_blocks_,
                  [&](const UnusedBlock& unused_block) { return unused_block.outer_block == scope.block; });
    return scope.block;
  }

  std::vector<BlockScope> open_blocks_;
  std::vector<UnusedBlock> unused_blocks_;      // blocks that have ended, but aren't part of an operation yet
  std::string_view function_name_, opset_name_;
  position function_pos_;
  Annotations function_annotations_;
  uint32_t operations_added_ = 0;
  bool finished_ = false;
};

ProgramBuilder::ProgramBuilder(std::shared_ptr<const QEFContext> context) : maker_(std::make_unique<Maker>(context)) {}
ProgramBuilder::~ProgramBuilder() = default;

const IRValueType& ProgramBuilder::TensorType(IRDataType type, const shape& sizes) {
  return maker_->call_or_roll_back([&](Maker& maker) -> auto& { return maker.make_tensor_type(type, sizes); });
}
const IRValueType& ProgramBuilder::Type(std::string_view text) {
  return maker_->call_or_roll_back([&](Maker& maker) -> auto& { return maker.read_type(text); });
}
const IRValue& ProgramBuilder::Value(std::string_view text) {
  return maker_->call_or_roll_back([&](Maker& maker) -> auto& { return maker.read_value(text); });
}
const IRValue& ProgramBuilder::Constant(IRDataType type, const shape& sizes, std::span<const std::byte> data) {
  return maker_->call_or_roll_back(
      [&](Maker& maker) -> auto& { return maker.make_tensor_constant(type, sizes, data); });
}
const IRValue& ProgramBuilder::Constant(const char* text) {
  return maker_->call_or_roll_back([&](Maker& maker) -> auto& { return maker.make_string_constant(text); });
}

void ProgramBuilder::BeginFunction(std::string_view name, const std::vector<Input>& inputs, std::string_view opset,
                                   const std::vector<Attribute>& attributes) {
  maker_->call_or_roll_back([&](Maker& maker) { maker.begin_function(name, inputs, opset, attributes); });
}
void ProgramBuilder::EndFunction(const std::vector<std::string_view>& outputs) {
  maker_->call_or_roll_back([&](Maker& maker) { maker.end_function(outputs); });
}
void ProgramBuilder::BeginBlock(const std::vector<Input>& inputs) {
  maker_->call_or_roll_back([&](Maker& maker) { maker.begin_block(inputs); });
}
const IRBlock* ProgramBuilder::EndBlock(const std::vector<std::string_view>& outputs) {
  return maker_->call_or_roll_back([&](Maker& maker) { return maker.end_block(outputs); });
}
const IROperation& ProgramBuilder::Add(const std::vector<Result>& results, std::string_view name,
                                       const std::vector<Argument>& arguments, const Notes& notes) {
  return maker_->call_or_roll_back(
      [&](Maker& maker) -> auto& { return maker.add_operation(results, name, arguments, notes); });
}
std::unique_ptr<IRProgram> ProgramBuilder::Finish() {
  return maker_->call_or_roll_back([&](Maker& maker) { return maker.finish(); });
}

}  // namespace QEF
