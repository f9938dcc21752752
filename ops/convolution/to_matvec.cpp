// Converts convolutions to matrix-vector products if the window covers the whole input, so that the output has a single
// position.
#include "graph/compiler/rewrite.h"
#include "graph/ir/options.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/convolution/conv_op.h"
#include "ops/convolution/operation_builder.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/matvec/matvec_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {

namespace {

// Whether the tensor is null, or a contiguous constant that only `op` uses.
bool is_private_constant(const Tensor* tensor, const Operation& op) {
  return !tensor || (tensor->is_constant() && tensor->is_contiguous() && find_sole_user(tensor) == &op);
}

// Whether a matrix-vector product supports the operands of a convolution.
bool has_supported_operands(const conv& op) {
  const Tensor *const x = op.input("input"), *const y = op.output("output"), *const bias = op.find_input("bias");
  const auto is_fp32_or_fp16 = [](VELTDataType type) {
    return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16;
  };
  if (!is_fp32_or_fp16(x->data_type) || !is_fp32_or_fp16(y->data_type)) return false;
  if (bias && bias->data_type != y->data_type) return false;
  if (has_dynamic_sizes(x, channel_dimension) || has_dynamic_sizes(y, channel_dimension)) return false;
  if (!x->is_contiguous() || !y->is_contiguous()) return false;
  return is_private_constant(op.input("weights"), op) && is_private_constant(bias, op) && !op.find_input("custom_lut");
}

// Whether the window covers the whole input, without padding or dilation, so that the output has a single position.
bool has_full_window(const conv& op) {
  const size_list &x_shape = op.input("input")->shape, &w_shape = op.input("weights")->shape,
                  &y_shape = op.output("output")->shape;
  const bool has_padding =
      op.pad_type != explicit_padding || std::ranges::any_of(op.pads, [](int64_t pad) { return pad != 0; });
  if (has_padding || !std::equal(w_shape.begin() + 2, w_shape.end(), x_shape.begin() + 2)) return false;
  if (std::any_of(y_shape.begin() + 2, y_shape.end(), [](int64_t size) { return size != 1; })) return false;
  // Dilated layers are only converted if they have a single input and output channel.
  const bool is_dilated = op.dilations != std::array<int64_t, 2>{1, 1};
  return !is_dilated || (w_shape[0] == 1 && w_shape[1] == 1);
}

}  // namespace

bool conv::try_convert_to_matvec(bool apply) {
  constexpr int64_t max_groups = 128;    // limits the number of operations that are added
  const bool is_depthwise = groups > 1 && groups == input("input")->shape[1];
  if (groups > max_groups || is_depthwise) return false;
  if (!has_supported_operands(*this) || !has_full_window(*this)) return false;
  if (apply) replace_by_matvecs();
  return true;
}

namespace {

// Adds the operations that compute a convolution as matrix-vector products, without its activation.
class matvec_builder {
 public:
  explicit matvec_builder(conv& op)
      : op_(op), builder_(op), output_(*op.output("output")), name_suffix_(", for: matvec(" + output_.name() + ")"),
        image_count_(op.input("input")->shape[0]), output_channels_(op.input("weights")->shape[0]),
        inputs_per_group_(op.input("weights")->num_elements() / output_channels_) {}

  // Returns the results as a matrix with a row for each image.
  Tensor* add_products() {
    Tensor* const x = op_.input("input");
    Tensor* const vectors =
        builder_.add<flatten2d>("flatten2d", x, {image_count_, op_.groups * inputs_per_group_},
                                "flatten2d(of: " + x->name() + name_suffix_ + ")",
                                [&](flatten2d& op) { op.attributes = op_.attributes; });
    Tensor* const matrix = add_reshape(op_.input("weights"), {output_channels_, inputs_per_group_});
    return op_.groups == 1 ? add_single_product(vectors, matrix) : add_grouped_products(vectors, matrix);
  }

 private:
  // The product also adds the bias.
  Tensor* add_single_product(Tensor* vectors, Tensor* matrix) {
    Tensor* bias = op_.find_input("bias");
    if (bias && bias->rank() != 1) bias = add_reshape(bias, {output_channels_});
    return add_matvec(vectors, matrix, "pre_expand(of:" + output_.name() + name_suffix_ + ")", bias);
  }

  // Adds the operations for a convolution with groups, and returns their result, which has a row for each image.
  // `vectors` has a row with the input of each image, and `matrix` a row with the weights of each output channel. Each
  // group multiplies its columns of `vectors` by its rows of `matrix`. The products of all groups are concatenated, and
  // the bias is added.
  Tensor* add_grouped_products(Tensor* vectors, Tensor* matrix) {
    auto concatenation = std::make_unique<concat>();
    concatenation->axis = 1;
    for (int64_t group = 0; group < op_.groups; ++group) {
      Tensor* const group_matrix = add_group_slice(matrix, row_dimension, output_channels_ / op_.groups, group);
      Tensor* const group_vectors = add_group_slice(vectors, column_dimension, inputs_per_group_, group);
      Tensor* const product =
          add_matvec(group_vectors, group_matrix,
                     "pre_concat(of:" + output_.name() + name_suffix_ + ", index: " + std::to_string(group) + ")");
      concatenation->set_input(concat::input_name(size_t(group), size_t(op_.groups)), product);
    }
    Tensor* const products = builder_.add(std::move(concatenation), "concat", output_, {image_count_, output_channels_},
                                          "pre_expand(of:" + output_.name() + name_suffix_ + ")");
    Tensor* const bias = op_.find_input("bias");
    if (!bias) return products;
    auto add = std::make_unique<binary_arithmetic>("add");
    add->set_input("input0", products);
    add->set_input("input1", add_reshape(bias, {1, output_channels_}));
    return builder_.add(std::move(add), "add", output_, {image_count_, output_channels_},
                        "pre_activation(of:" + output_.name() + name_suffix_ + ")");
  }

  Tensor* add_matvec(Tensor* vectors, Tensor* matrix, std::string name, Tensor* bias = nullptr) {
    auto product = std::make_unique<matvec>();
    product->attributes = op_.attributes;
    product->compute_type = op_.compute_type;
    product->set_input("vector", vectors);
    product->set_input("matrix", matrix);
    if (bias) product->set_input("bias", bias);
    return builder_.add(std::move(product), "linear", output_, {image_count_, matrix->shape[0]}, std::move(name));
  }

  Tensor* add_reshape(Tensor* in, size_list shape) {
    return builder_.add<reshape>("reshape", in, std::move(shape), "reshape(" + in->name() + ")",
                                 [&](reshape& op) { op.attributes = op_.attributes; });
  }

  // Returns the part of a matrix that belongs to a group: `size` rows or columns.
  enum matrix_dimension : size_t { row_dimension, column_dimension };
  Tensor* add_group_slice(Tensor* in, matrix_dimension dimension, int64_t size, int64_t group) {
    operation_builder::slice_range ranges[2];
    ranges[dimension] = {.begin = group * size, .end = (group + 1) * size};
    return builder_.add_slice(in, ranges,
                              "slice(of:" + in->name() + name_suffix_ + ", index: " + std::to_string(group) + ")");
  }

  conv& op_;
  operation_builder builder_;
  const Tensor& output_;
  const std::string name_suffix_;
  const int64_t image_count_, output_channels_, inputs_per_group_;
};

}  // namespace

void conv::replace_by_matvecs() {
  Tensor* result = matvec_builder(*this).add_products();
  if (activation) {
    activation->set_input("input", result);
    result = add_tensor_like(*owner, *result);
    activation->set_output("output", result);
    owner->add_operation(std::move(activation));
  }
  auto expand = make_internal_op<copy>("expand_dims", location);
  expand->set_input("input", result);
  replace_producer(std::move(expand), "output", output("output"));       // this deletes the convolution
}

}  // namespace velt::graph_compiler::op
