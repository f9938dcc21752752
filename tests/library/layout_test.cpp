// States the size of each public type in bytes and, for plain structs, the order of the fields: initializers such as
// `.size{}` must be in the order of the declaration. Classes must keep their order, too, but no test can see it.
// Programs that were compiled with these types must run with later versions of the library. So if a line doesn't
// compile any more, undo the change of the type, or increase the major version.
#include <velt/qef/builder.h>
#include <velt/qef/text.h>
#include <velt/velt.h>
#include <velt/velt.hpp>

// sizeof doesn't evaluate its operand, so no object is made and nothing runs. {} suits arrays,
// pointers and numbers alike, so a field's type shows only in the total size. The layer parameters
// below hold such descriptors by value: if these 176 bytes change, so do their sizes.
static_assert(sizeof(VELTNDArrayDescriptor{.flags{}, .layout{}, .size{}, .stride{}, .data{}, .data_type{},
    .table_data{}, .table_data_type{}, .data_scale{}, .data_bias{}}) == 176);
static_assert(sizeof(filter_parameters{.flags{}, .thread_count{}, .allocate{}, .release{}}) == 32);
// The library writes used, and callers read it to set capacity, so both sides must agree on the
// offsets of these fields.
static_assert(sizeof(prealloc_arena{.base{}, .measure_only{}, .capacity{}, .used{}, .busy{}}) == 40);
// base takes the 32 bytes of filter_parameters, which leaves 16 for the count and the pointer.
// Callers pass the address of base alone, so the other fields must stay at the same distance from
// it.
static_assert(sizeof(preallocated_filter_parameters{.base{}, .memory_count{}, .memory{}}) == 48);
static_assert(sizeof(VELTActivation{.function{}, .alpha{}, .beta{}, .integer_parameters{}}) == 48);
// A pointer and a size of eight bytes each: these sizes are those of a 64-bit platform.
static_assert(sizeof(velt_graph_t{.data{}, .size{}}) == 16);
static_assert(sizeof(velt_graph_context_t{.data{}, .size{}}) == 16);
static_assert(sizeof(velt_graph_compile_options_t{.data{}, .size{}}) == 16);
static_assert(sizeof(velt_graph_argument_t{.data_ptr{}, .data_ptr_size{}}) == 16);
static_assert(sizeof(VELTTensor{.data_type{}, .rank{}, .size{}, .stride{}, .data{}, .data_size_in_bytes{},
    .name{}}) == 160);
static_assert(sizeof(velt_data_t{.data{}, .size{}}) == 16);
static_assert(sizeof(velt_graph_shape_t{.rank{}, .shape{}}) == 16);
static_assert(sizeof(velt_graph_function_replacement_t{.function_name{}, .context{}}) == 24);
static_assert(sizeof(activation_layer_parameters{.input_desc{}, .output_desc{}, .activation{}, .axis_mask{}}) == 408);
// Four descriptors and an activation: 4 * 176 + 48 = 752.
static_assert(sizeof(fully_connected_layer_parameters{.i_desc{}, .w_desc{}, .o_desc{}, .bias{}, .activation{}}) == 752);
static_assert(sizeof(vector_descriptor{.size{}, .data_type{}, .data_scale{}, .data_bias{}}) == 24);
static_assert(sizeof(layer_data{.data{}, .data_type{}, .data_scale{}, .data_bias{}, .data_table{}}) == 32);
static_assert(sizeof(fully_connected_legacy_parameters{.in_size{}, .out_size{}, .weights{}, .bias{},
    .activation{}}) == 128);
// Descriptors and their types alternate, and a type takes 8 bytes with its padding. That gives 2 *
// 184 = 368 here, and 3 * 184 = 552 and 4 * 184 = 736 for the two types below.
static_assert(sizeof(arithmetic_unary_fields{.in{}, .in_type{}, .out{}, .out_type{}}) == 368);
static_assert(sizeof(arithmetic_binary_fields{.in1{}, .in1_type{}, .in2{}, .in2_type{}, .out{}, .out_type{}}) == 552);
static_assert(sizeof(arithmetic_ternary_fields{.in1{}, .in1_type{}, .in2{}, .in2_type{}, .in3{}, .in3_type{}, .out{},
    .out_type{}}) == 736);
// The operands are behind a pointer, so this size doesn't depend on their number: 8 bytes for the
// function, 8 for the pointer and 48 for the activation. A change of the operand types shows only
// in their own checks above.
static_assert(sizeof(arithmetic_layer_parameters{.arithmetic_function{}, .arithmetic_function_fields{},
    .activation{}}) == 64);
// 528 bytes are three descriptors. The next type has room for four projections (2112), two
// descriptors (352) and 16 bytes of other fields: 2480.
static_assert(sizeof(multihead_attention_projection{.target_desc{}, .weights{}, .bias{}}) == 528);
static_assert(sizeof(multihead_attention_layer_parameters{.query{}, .key{}, .value{}, .add_zero_attn{},
    .key_attn_bias{}, .value_attn_bias{}, .output{}, .dropout{}, .seed{}}) == 2480);
// The first five fields take 752 bytes, as in a fully connected layer, and the numbers from
// x_stride to pad take 88.
static_assert(sizeof(conv_layer_parameters{.i_desc{}, .w_desc{}, .o_desc{}, .bias{}, .activation{}, .x_stride{},
    .y_stride{}, .x_dilation{}, .y_dilation{}, .x_padding{}, .y_padding{}, .groups{}, .pad{}}) == 840);
static_assert(sizeof(image_stack_descriptor{.width{}, .height{}, .channels{}, .row_stride{}, .image_stride{},
    .data_type{}, .data_scale{}, .data_bias{}}) == 56);
static_assert(sizeof(legacy_layer_data{.data{}, .data_type{}, .data_scale{}, .data_bias{}, .data_table{}}) == 32);
static_assert(sizeof(legacy_convolution_parameters{.x_stride{}, .y_stride{}, .x_padding{}, .y_padding{},
    .kernel_width{}, .kernel_height{}, .in_channels{}, .out_channels{}, .weights{}, .bias{}, .activation{}}) == 176);
static_assert(sizeof(block_sparse_matrix{.layout{}, .rows{}, .columns{}, .block_rows{}, .block_cols{}, .row_offsets{},
    .column_indices{}, .data{}, .data_type{}, .reserved{}}) == 80);
// The size includes that of block_sparse_matrix: 3 * 176 + 80 + 48 = 656. A change of that type
// therefore fails here as well.
static_assert(sizeof(sparse_fully_connected_layer_parameters{.i_desc{}, .weights{}, .o_desc{}, .bias{},
    .activation{}}) == 656);
static_assert(sizeof(sparsity_options{.flags{}, .reserved{}, .structure{}, .target{}}) == 24);
static_assert(sizeof(embedding_layer_parameters{.flags{}, .i_desc{}, .o_desc{}, .dictionary{}, .padding_index{},
    .max_item_norm{}, .norm_power{}}) == 552);
static_assert(sizeof(sparse_embedding_filter_parameters{.base{}, .reallocate{}, .skip_lazy_updates{},
    .accumulator_data_type{}, .initial_capacity{}, .growth_factor{}, .bucket_ratio{}, .dense_fraction{},
    .epsilon_mode{}}) == 72);
static_assert(sizeof(sparse_tensor{.flags{}, .count{}, .sparse_dimension_size{}, .indices{}, .indices_stride{},
    .values{}, .values_stride{}}) == 448);
// operation, alpha and beta take 16 bytes before the three descriptors. Callers can also
// initialize this type by position, so a swap of alpha and beta would give their numbers another
// meaning, although the size would remain 544.
static_assert(sizeof(tensor_contraction_layer_parameters{.operation{}, .alpha{}, .beta{}, .a_desc{}, .b_desc{},
    .o_desc{}}) == 544);
static_assert(sizeof(gram_layer_parameters{.alpha{}, .i_desc{}, .o_desc{}}) == 360);
static_assert(sizeof(broadcast_matmul_layer_parameters{.alpha{}, .beta{}, .transpose_a{}, .transpose_b{}, .quadratic{},
    .a_is_weights{}, .b_is_weights{}, .a_desc{}, .b_desc{}, .c_desc{}}) == 544);
// Six descriptors take 1056 bytes and the activation 48, which leaves 24 for momentum, epsilon,
// num_groups and normalization_axis.
static_assert(sizeof(normalization_layer_parameters{.i_desc{}, .o_desc{}, .beta_desc{}, .gamma_desc{},
    .moving_mean_desc{}, .moving_variance_desc{}, .momentum{}, .epsilon{}, .activation{}, .num_groups{},
    .normalization_axis{}}) == 1128);
static_assert(sizeof(pooling_layer_parameters{.i_desc{}, .o_desc{}, .bias{}, .activation{}, .pooling_function{},
    .kernel_width{}, .kernel_height{}, .stride_x{}, .stride_y{}, .dilation_x{}, .dilation_y{}, .padding_x{},
    .padding_y{}, .pad{}}) == 680);
static_assert(sizeof(legacy_pooling_parameters{.stride_x{}, .stride_y{}, .padding_x{}, .padding_y{}, .kernel_width{},
    .kernel_height{}, .in_channels{}, .out_channels{}, .pooling_function{}, .bias{}, .activation{}}) == 152);
static_assert(sizeof(quantization_layer_parameters{.axis_mask{}, .function{}, .i_desc{}, .o_desc{}, .scale{},
    .bias{}}) == 712);
static_assert(sizeof(dropout_layer_parameters{.i_desc{}, .o_desc{}, .rate{}, .seed{}, .shared_axes_mask{}}) == 368);
static_assert(sizeof(lstm_descriptor{.data_desc{}, .hidden_desc{}, .cell_state_desc{}}) == 528);
// Without the activation 880 bytes remain, which is five descriptors, not four. So the four fields
// before it aren't one descriptor each.
static_assert(sizeof(lstm_gate_parameters{.input_weights{}, .recurrent_weights{}, .peephole_weights{}, .bias{},
    .activation{}}) == 928);
// The four gates take 3712 bytes, the input and output descriptors 1056, the batch sizes 176 and
// the activation 48. The other 48 bytes belong to the seven fields from input_size to lstm_flags.
static_assert(sizeof(lstm_layer_parameters{.input_size{}, .hidden_size{}, .batch_size{}, .num_layers{}, .seq_len{},
    .dropout{}, .lstm_flags{}, .batch_sizes_desc{}, .input_descriptor{}, .output_descriptor{}, .input_gate{},
    .forget_gate{}, .candidate_gate{}, .output_gate{}, .hidden_activation{}}) == 5040);
static_assert(sizeof(reduction_layer_parameters{.i_desc{}, .o_desc{}, .w_desc{}, .function{}, .epsilon{}}) == 536);
static_assert(sizeof(resize_layer_parameters{.method{}, .i_desc{}, .o_desc{}, .align_corners{}}) == 368);
static_assert(sizeof(crop_resize_parameters{.normalized_coordinates{}, .spatial_scale{}, .pad_value{}, .sampling_mode{},
    .box_coordinate_mode{}, .method{}}) == 24);
static_assert(sizeof(affine_grid_sample_parameters{.grid_mode{}, .sample_mode{}}) == 8);
// permutation takes 416 - 2 * 176 = 64 bytes for any rank; entries that a caller leaves out are
// zero.
static_assert(sizeof(permute_layer_parameters{.i_desc{}, .o_desc{}, .permutation{}}) == 416);
static_assert(sizeof(padding_layer_parameters{.i_desc{}, .o_desc{}, .padding_size{}, .padding_mode{},
    .padding_value{}}) == 488);
static_assert(sizeof(loss_layer_parameters{.function{}, .i_desc{}, .o_desc{}, .reduction{}, .label_smoothing{},
    .grid_columns{}, .grid_rows{}, .num_anchors{}, .anchor_box_size{}, .rescore{}, .scale_xy{}, .scale_wh{},
    .scale_object{}, .scale_no_object{}, .scale_classification{}, .object_minimum_iou{}, .no_object_maximum_iou{},
    .anchors{}}) == 440);
// The optimizer fields take four bytes each, flags with their padding included: 10 * 4 = 40 here
// and 11 * 4 = 44 for the next two types.
static_assert(sizeof(optimizer_sgd_fields{.learning_rate{}, .momentum{}, .gradient_scale{}, .regularization_scale{},
    .clip_gradients{}, .clip_min{}, .clip_max{}, .nesterov{}, .regularization_kind{}, .momentum_variant{}}) == 40);
static_assert(sizeof(optimizer_adam_fields{.learning_rate{}, .beta1{}, .beta2{}, .time_step{}, .epsilon{},
    .gradient_scale{}, .regularization_scale{}, .clip_gradients{}, .clip_min{}, .clip_max{},
    .regularization_kind{}}) == 44);
static_assert(sizeof(optimizer_rmsprop_fields{.learning_rate{}, .alpha{}, .epsilon{}, .centered{}, .momentum{},
    .gradient_scale{}, .regularization_scale{}, .clip_gradients{}, .clip_min{}, .clip_max{},
    .regularization_kind{}}) == 44);
// clipping_kind replaces clip_gradients but stands later, so the order differs from that of the
// types above. 12 fields give 48 bytes here, and 13 give 52 in the next two types.
static_assert(sizeof(optimizer_sgd_clipping_fields{.learning_rate{}, .momentum{}, .gradient_scale{},
    .regularization_scale{}, .nesterov{}, .regularization_kind{}, .momentum_variant{}, .clipping_kind{}, .clip_min{},
    .clip_max{}, .max_norm{}, .global_norm{}}) == 48);
static_assert(sizeof(optimizer_adam_clipping_fields{.learning_rate{}, .beta1{}, .beta2{}, .time_step{}, .epsilon{},
    .gradient_scale{}, .regularization_scale{}, .regularization_kind{}, .clipping_kind{}, .clip_min{}, .clip_max{},
    .max_norm{}, .global_norm{}}) == 52);
static_assert(sizeof(optimizer_rmsprop_clipping_fields{.learning_rate{}, .alpha{}, .epsilon{}, .centered{}, .momentum{},
    .gradient_scale{}, .regularization_scale{}, .regularization_kind{}, .clipping_kind{}, .clip_min{}, .clip_max{},
    .max_norm{}, .global_norm{}}) == 52);

static_assert(sizeof(VELTDebugIntermediateValue{.data_type{}, .shape{}, .data{}}) == 40);
// Only aggregates can be initialized by field names, so this type and the others without names in
// braces are checked by size alone.
static_assert(sizeof(velt::GraphOptions) == 16);
static_assert(sizeof(QEF::shape) == 72);
// Two bytes without padding, so an array of these has the layout of packed 16-bit numbers. The
// same holds for Bf16.
static_assert(sizeof(QEF::Fp16{.bits{}}) == 2);
static_assert(sizeof(QEF::Bf16{.bits{}}) == 2);
// 1 is the smallest size that C++ gives an object, even without data members.
static_assert(sizeof(QEF::IRValueType) == 1);
static_assert(sizeof(QEF::IRTensorValueType) == 80);
static_assert(sizeof(QEF::IRListValueType) == 96);
static_assert(sizeof(QEF::IRStateValueType) == 16);
static_assert(sizeof(QEF::IRProperty) == 8);
static_assert(sizeof(QEF::IRTensorBufferType::Layout{.strides{}, .interleave{}, .stride_count{}, .interleave_count{},
    .row_alignment{}}) == 152);
static_assert(sizeof(QEF::IRTensorBufferType) == 240);
static_assert(sizeof(QEF::IRPixelBufferType) == 88);
static_assert(sizeof(QEF::PackedView{.bytes{}, .elements{}}) == 16);
static_assert(sizeof(QEF::IRExternal{.path{}, .offset{}, .bytes{}}) == 32);
static_assert(sizeof(QEF::IRValue) == 16);
static_assert(sizeof(QEF::IRTensorValue) == 48);
static_assert(sizeof(QEF::IRListValue) == 32);
static_assert(sizeof(QEF::IRDictionaryValue) == 32);
static_assert(sizeof(QEF::IRLocation) == 40);
static_assert(sizeof(QEF::IRAttribute{.name{}, .value{}}) == 24);
// A template has no size of its own, so one instantiation is checked.
static_assert(sizeof(QEF::NamedSpan<QEF::IRAttribute>) == 16);
static_assert(sizeof(QEF::IRObject) == 56);
static_assert(sizeof(QEF::IRNamedValueType) == 32);
static_assert(sizeof(QEF::IRArgument) == 16);
static_assert(sizeof(QEF::IRParameterArguments{.name{}, .arguments{}}) == 32);
static_assert(sizeof(QEF::IROperation::Parts{.name{}, .opset{}, .definition{}, .parameters{}, .outputs{},
    .blocks{}}) == 80);
static_assert(sizeof(QEF::IROperation) == 136);
static_assert(sizeof(QEF::IRBlock) == 56);
static_assert(sizeof(QEF::IRFunction) == 112);
static_assert(sizeof(QEF::IRProgram) == 96);
static_assert(sizeof(QEF::ProgramBuilder::Operand) == 24);
static_assert(sizeof(QEF::ProgramBuilder::Argument) == 40);
static_assert(sizeof(QEF::ProgramBuilder::Input) == 24);
static_assert(sizeof(QEF::ProgramBuilder::Attribute) == 24);
static_assert(sizeof(QEF::ProgramBuilder::Result) == 24);
static_assert(sizeof(QEF::ProgramBuilder::Notes{.attributes{}, .blocks{}, .location{}}) == 64);
// Eight bytes have room for one pointer, so any further state of the builder must be kept outside
// the object.
static_assert(sizeof(QEF::ProgramBuilder) == 8);
static_assert(sizeof(QEF::ParserOptions) == 72);
