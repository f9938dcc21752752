// Texts about classic layers and their calls: pieces of the lines that the dump switch asks for, and of trace marks.
// What does not fit is cut.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

namespace velt {

using details_text = text<400>;

// "-I 3 4 -IS 1 8 -ID fp16 ": sizes, strides that are not the packed ones, a type other than fp32.
details_text describe(const char* prefix, const VELTNDArrayDescriptor& descriptor);
// The same of a view, with all strides; "-ID" and the type have no blank between them.
details_text describe(const char* prefix, const view& tensor);
// "-I 8 6 3 -IRS 9 -IIS 60 ": the first sizes of an image, and where its rows or planes lie apart. Strides are filled
// in.
details_text describe_planes(const char* prefix, const VELTNDArrayDescriptor& image, size_t sizes = 3);
// "{ .ndim = 2, .size = { 3 4 }, .stride = { 1 3 }, .data_type = 65568 } "
details_text describe_record(const view& tensor);
// " 3 4"
details_text list_sizes(const VELTNDArrayDescriptor& descriptor);
// " -bias -BD fp32", or nothing without data.
text<100> describe_bias(const VELTNDArrayDescriptor& bias);

// The parameters that a layer keeps; nothing for null.
text<100> describe_parameters(const filter_parameters* parameters);

struct call_marks { bool training = false, direct = false; };
text<100> describe_call(const filter_call& call, const filter_gradients& gradients = {}, call_marks marks = {});

// Sends title, details, `about` and the parameters as one line.
void dump_line(const char* title, const char* details, const char* about, const filter_parameters* parameters);

}  // namespace velt
