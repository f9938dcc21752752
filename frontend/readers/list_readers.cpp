// Converts operators on lists of tensors to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/indexed/list_op.h"
#include "ops/data_movement/insert_copy.h"

namespace velt::graph_compiler {
namespace {

Tensor* add_int32_vector(const OperationParser<op::make_list>& parser, const char* name, size_t size) {
  const std::string list_name(parser.qef_op.GetOutputs()[0].GetName());
  auto tensor = std::make_unique<Tensor>(std::string(name) + "(of:" + list_name + ")");
  tensor->data_type = VELTDataTypeInt32;
  tensor->set_shape({int64_t(size)});
  return parser.context.add_tensor(std::move(tensor));
}

// Returns a size of the list's elements as a vector with one element. The model may state it as a scalar.
Tensor* read_element_size(const OperationParser<op::make_list>& parser, size_t dimension) {
  Tensor* size = read_tensor_argument(parser.context, parser.qef_op, "elem_shape", dimension);
  if (!size) fail_reading("Failed to parse elem_shape argument as dynamic input");
  if (size->rank() != 0) return size;
  Tensor* vector = add_int32_vector(parser, "elem_size", 1);
  insert_copy(parser.context.subgraph(),
              {.kind = "expand_dims", .type = "internal.expand_dims", .location = std::string(parser->location)}, size,
              vector);
  return vector;
}

// Concatenates the sizes of a list element to a shape tensor. Used if some sizes are only known at run time.
Tensor* concatenate_element_sizes(const OperationParser<op::make_list>& parser, size_t rank) {
  auto concat = make_internal_op<op::concat>("concat", parser->location);
  for (size_t i = 0; i < rank; ++i) concat->set_input(op::concat::input_name(i, rank), read_element_size(parser, i));
  Tensor* element_shape = add_int32_vector(parser, "elem_shape", rank);
  concat->set_output("output", element_shape);
  parser.context.subgraph().add_operation(std::move(concat));
  return element_shape;
}

// Reads the shape of the elements of a list of tensors. The model has an argument for each size. If all sizes are
// constant, they are stored in the new operation. Otherwise, a tensor with all sizes becomes its input "elem_shape".
void read_element_shape(OperationParser<op::make_list>& parser) {
  const size_t rank = parser.qef_op.GetArgumentCount("elem_shape");
  std::vector<int32_t> sizes;
  for (size_t i = 0; i < rank; ++i) {
    const QEF::IRValue* size = parser.find_constant_value("elem_shape", i);
    if (!size) {
      parser->set_input("elem_shape", concatenate_element_sizes(parser, rank));
      return;
    }
    sizes.push_back(scalar_to_int32(*size));
  }
  parser->elem_shape = std::move(sizes);
}

// Checks the optional argument "dtype" against the type of the result.
void check_element_type(const OperationParser<op::make_list>& parser, VELTDataType declared_type) {
  static constexpr NamedCode types[] = {{"int32", VELTDataTypeInt32},
                                        {"fp32", VELTDataTypeFloat32},
                                        {"fp16", VELTDataTypeFloat16},
                                        {"bool", VELTDataTypeBoolean}};
  if (!parser.find_constant_value("dtype")) return;
  const std::string name = parser.read_constant<std::string>("dtype");
  const VELTDataType type = find_code(types, name);
  if (type == no_code) fail_reading("Unsupported dtype '" + name + "'");
  if (type != declared_type) fail_reading("output and value data types must match");
}

void read_make_list(OperationParser<op::make_list>& parser) {
  parser->init_length = parser.read_constant<int32_t>("init_length", 1);
  if (!parser.find_constant_value("init_length")) parser.read_input("init_length", "init_length");
  read_element_shape(parser);
  const Tensor& list = parser.create_output("output");
  const size_t element_rank = parser.qef_op.GetArgumentCount("elem_shape");
  if (list.rank() != element_rank + 1)
    fail_reading("elem_shape does not match expected output dimension for make_list op");
  check_element_type(parser, list.data_type);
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
