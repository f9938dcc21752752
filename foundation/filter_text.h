// Texts about classic layers and their calls, for parameter dumps and trace marks. Texts that are too long are
// truncated.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

namespace velt {

using details_text = text<400>;

// Returns a text like "-I 3 4 -IS 1 8 -ID fp16 ": the sizes, the strides if the tensor isn't packed, and the type if it
// isn't fp32.
details_text describe(const char* prefix, const VELTNDArrayDescriptor& descriptor);
// Returns the same text for a view, with all strides. There is no blank between "-ID" and the type.
details_text describe(const char* prefix, const view& tensor);
// Returns a text like "-I 8 6 3 -IRS 9 -IIS 60 ": the first sizes of an image, and the strides of its rows and planes
// if these are padded. The strides must not be left to default values.
details_text describe_planes(const char* prefix, const VELTNDArrayDescriptor& image, size_t size_count = 3);
// "{ .ndim = 2, .size = { 3 4 }, .stride = { 1 3 }, .data_type = 65568 } "
details_text describe_record(const view& tensor);
// " 3 4"
details_text list_sizes(const VELTNDArrayDescriptor& descriptor);
// " -bias -BD fp32", or nothing without data.
text<100> describe_bias(const VELTNDArrayDescriptor& bias);

// Describes the parameters of a layer. Returns an empty text for null.
text<100> describe_parameters(const filter_parameters* parameters);

struct call_marks { bool training = false, direct = false; };
text<100> describe_call(const filter_call& call, const filter_gradients& gradients = {}, call_marks marks = {});

// Logs title, details, `about` and the parameters as one line.
void dump_line(const char* title, const char* details, const char* about, const filter_parameters* parameters);

}  // namespace velt
