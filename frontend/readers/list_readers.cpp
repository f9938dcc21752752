// Operators on lists of tensors.
#include "frontend/readers/readers.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/indexed/list_op.h"
#include "ops/data_movement/insert_copy.h"

namespace velt::graph_compiler {
namespace {

// Sizes that only the run knows become one vector.
Tensor* join_sizes(Reading<op::make_list>& reading, size_t count) {
  ParserSubgraphContext& context = reading.context;
  const auto add_vector = [&](const char* name, size_t size) {
    auto tensor =
        std::make_unique<Tensor>(name + std::string("(of:").append(reading.source.GetOutputs()[0].GetName()) + ")");
    tensor->data_type = VELTDataTypeInt32;
    tensor->set_shape(size_list{int64_t(size)});
    return context.add_tensor(std::move(tensor));
  };
  auto joined = std::make_unique<op::concat>();
  joined->kind = "concat";
  joined->type = "internal.concat";
  joined->location = reading->location;
  for (size_t i = 0; i < count; ++i) {
    Tensor* size = read_tensor_argument(context, reading.source, "elem_shape", i);
    if (!size) reading.fail("Failed to parse elem_shape argument as dynamic input");
    if (size->rank() == 0) {
      Tensor* vector = add_vector("elem_size", 1);
      insert_copy(context.subgraph(), {"expand_dims", "internal.expand_dims", std::string(reading->location)}, size,
                  vector);
      size = vector;
    }
    joined->set_input(op::concat::input_name(i, count), size);
  }
  Tensor* sizes = add_vector("elem_shape", count);
  joined->set_output("output", sizes);
  context.subgraph().add_operation(std::move(joined));
  return sizes;
}

void read_make_list(Reading<op::make_list>& reading) {
  reading->init_length = reading.constant<int32_t>("init_length", 1);
  if (!reading.value("init_length")) reading.input("init_length", "init_length");
  const size_t count = reading.source.GetArgumentCount("elem_shape");
  for (size_t i = 0; i < count && reading.value("elem_shape", i); ++i)
    reading->elem_shape.push_back(scalar_to_int32(*reading.value("elem_shape", i)));
  if (reading->elem_shape.size() != count) {
    reading->elem_shape.clear();
    reading->set_input("elem_shape", join_sizes(reading, count));
  }

  static constexpr NamedCode types[] = {{"int32", VELTDataTypeInt32},
                                         {"fp32", VELTDataTypeFloat32},
                                         {"fp16", VELTDataTypeFloat16},
                                         {"bool", VELTDataTypeBoolean}};
  const Tensor& list = reading.output("output");
  if (list.rank() != count + 1) reading.fail("elem_shape does not match expected output dimension for make_list op");
  if (!reading.value("dtype")) return;
  const std::string name = reading.constant<std::string>("dtype", "");
  const VELTDataType type = code_of_name(types, name, 0);
  if (type == 0) reading.fail("Unsupported dtype '" + name + "'");
  if (type != list.data_type) reading.fail("output and value data types must match");
}

template <class Op> void read_indices(Reading<Op>& reading) {
  const char* const name = reading->index_name();
  if (!reading.value(name)) reading.input(name, name);
  for (const int64_t index : reading.ints(name)) reading->indices.push_back(int32_t(index));
}

}  // namespace

ReaderRows list_readers() {
  ReaderRows rows = {{"make_list", reads<op::make_list>(read_make_list)},
                     {"list_length", reads<op::list_length>(in("ls", "ls"), out())}};
  add_rows(rows, {"list_read", "list_gather"},
           reads<op::list_read>(in("ls", "ls"), read_indices<op::list_read>, out()));
  add_rows(rows, {"list_write", "list_scatter"},
           reads<op::list_write>(in("ls", "ls"), read_indices<op::list_write>, in("value", "value"), out()));
  return rows;
}

}  // namespace velt::graph_compiler
