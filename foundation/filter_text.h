// Describes classic layers (layers that run without a graph) and their calls, for the log and for trace marks. Long
// descriptions are truncated.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

namespace velt {

using details_text = text<400>;

// Describes a tensor with a text such as "-I 3 4 -IS 1 8 -ID fp16 ", for the prefix "-I". The text contains the sizes,
// the strides if the tensor isn't packed, and the type if that isn't fp32.
details_text describe_tensor(const char* prefix, const VELTNDArrayDescriptor& descriptor);
// Returns the text that `describe_tensor` returns for a descriptor, with two differences: strides are included unless
// all of them are 0, and no blank precedes the type, as in "-IDfp16 ".
details_text describe_tensor(const char* prefix, const view& tensor);
// Describes an image with a text such as "-I 8 6 3 -IRS 9 -IIS 60 ". The text contains the first sizes, and the strides
// of rows and planes if these are padded. All strides must be set, because a stride of 0 isn't replaced by its default.
details_text describe_image_planes(const char* prefix, const VELTNDArrayDescriptor& image, size_t size_count = 3);
// Returns the fields of a view as text, such as "{ .ndim = 2, .size = { 3 4 }, .stride = { 1 3 }, .data_type = 65568 }
// ".
details_text describe_fields(const view& tensor);
// Returns the sizes of a tensor as text, such as " 3 4".
details_text format_sizes(const VELTNDArrayDescriptor& descriptor);
// Describes the bias of a layer with a text such as " -bias -BD fp32". Returns an empty text if the layer has no bias.
text<100> describe_bias(const VELTNDArrayDescriptor& bias);

// Returns the parameters of a layer as command-line options, or an empty text for null.
text<100> describe_parameters(const filter_parameters* parameters);

struct call_properties { bool training = false, has_no_layer_object = false; };
text<100> describe_call(const filter_call& call, const filter_gradients& gradients = {},
                        call_properties properties = {});

// Logs a line about a call of a layer: the title, the details, the description of the call, and the layer's parameters.
void log_dump_line(const char* title, const char* details, const char* call_text, const filter_parameters* parameters);

}  // namespace velt
