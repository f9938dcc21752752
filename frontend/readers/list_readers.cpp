// Converts operators on lists of tensors to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/indexed/list_op.h"
#include "ops/data_movement/insert_copy.h"

namespace velt::graph_compiler {
namespace {

// Concatenates the sizes of a list element to a shape tensor. Used if some sizes are only known at run time.
Tensor* concatenate_element_sizes(OperationParser<op::make_list>& parser, size_t count) {
  ParserSubgraphContext& context = parser.context;
  const auto add_int32_vector = [&](const char* name, size_t size) {
    auto tensor =
        std::make_unique<Tensor>(name + std::string("(of:").append(parser.qef_op.GetOutputs()[0].GetName()) + ")");
    tensor->data_type = VELTDataTypeInt32;
    tensor->set_shape(size_list{int64_t(size)});
    return context.add_tensor(std::move(tensor));
  };
  auto concat = std::make_unique<op::concat>();
  concat->kind = "concat";
  concat->type = "internal.concat";
  concat->location = parser->location;
  for (size_t i = 0; i < count; ++i) {
    Tensor* element_size = read_tensor_argument(context, parser.qef_op, "elem_shape", i);
    if (!element_size) parser.fail("Failed to parse elem_shape argument as dynamic input");
    if (element_size->rank() == 0) {
      Tensor* vector = add_int32_vector("elem_size", 1);
      insert_copy(context.subgraph(), {"expand_dims", "internal.expand_dims", std::string(parser->location)},
                  element_size, vector);
      element_size = vector;
    }
    concat->set_input(op::concat::input_name(i, count), element_size);
  }
  Tensor* element_shape = add_int32_vector("elem_shape", count);
  concat->set_output("output", element_shape);
  context.subgraph().add_operation(std::move(concat));
  return element_shape;
}

void read_make_list(OperationParser<op::make_list>& parser) {
  parser->init_length = parser.read_constant<int32_t>("init_length", 1);
  if (!parser.find_constant_value("init_length")) parser.read_input("init_length", "init_length");
  const size_t count = parser.qef_op.GetArgumentCount("elem_shape");
  for (size_t i = 0; i < count && parser.find_constant_value("elem_shape", i); ++i)
    parser->elem_shape.push_back(scalar_to_int32(*parser.find_constant_value("elem_shape", i)));
  if (parser->elem_shape.size() != count) {
    parser->elem_shape.clear();
    parser->set_input("elem_shape", concatenate_element_sizes(parser, count));
  }

  static constexpr NamedCode types[] = {{"int32", VELTDataTypeInt32},
                                         {"fp32", VELTDataTypeFloat32},
                                         {"fp16", VELTDataTypeFloat16},
                                         {"bool", VELTDataTypeBoolean}};
  const Tensor& list = parser.create_output("output");
  if (list.rank() != count + 1) parser.fail("elem_shape does not match expected output dimension for make_list op");
  if (!parser.find_constant_value("dtype")) return;
  const std::string name = parser.read_constant<std::string>("dtype", "");
  const VELTDataType type = find_code(types, name, 0);
  if (type == 0) parser.fail("Unsupported dtype '" + name + "'");
  if (type != list.data_type) parser.fail("output and value data types must match");
}

template <class Op> void read_list_indices(OperationParser<Op>& parser) {
  const char* const name = parser->index_input_name();
  if (!parser.find_constant_value(name)) parser.read_input(name, name);
  for (const int64_t index : parser.read_ints(name)) parser->indices.push_back(int32_t(index));
}

}  // namespace

NamedReaders list_readers() {
  NamedReaders readers = {{"make_list", make_reader<op::make_list>(read_make_list)},
                          {"list_length", make_reader<op::list_length>(store_input("ls", "ls"), store_output())}};
  add_readers(readers, {"list_read", "list_gather"},
              make_reader<op::list_read>(store_input("ls", "ls"), read_list_indices<op::list_read>, store_output()));
  add_readers(readers, {"list_write", "list_scatter"},
              make_reader<op::list_write>(store_input("ls", "ls"), read_list_indices<op::list_write>,
                                          store_input("value", "value"), store_output()));
  return readers;
}

}  // namespace velt::graph_compiler
