// Connects normalization layers to the C interface, which calls the functions in the table `normalization_family`.
#include "foundation/filter_text.h"
#include "kernels/normalization/float_tensor.h"
#include "ops/normalization/classic/normalization_filter.h"

namespace velt {
namespace {

// The downcast is unchecked, so a record passed here must really be a normalization_filter. The
// table's functions rely on that, since they receive plain filter_record references.
const normalization_filter& as_layer(const filter_record& filter) {
  return static_cast<const normalization_filter&>(filter);
}

// Any type other than batch, instance and layer normalization gets the group title.
const char* get_title(filter_type type) {
  switch (type) {
    case filter_type::batch_normalization: return "VELT NORM -batchnorm ";
    case filter_type::instance_normalization: return "VELT NORM -instancenorm ";
    case filter_type::layer_normalization: return "VELT NORM -layernorm ";
    default: return "VELT NORM -groupnorm ";
  }
}

}  // namespace

void describe_normalization(const normalization_filter& filter, text<400>& details) {
  const normalization_layer_parameters& layer = filter.layer;
  details.append("%s%s", describe_tensor("-I", layer.i_desc).c_str(), describe_tensor("-O", layer.o_desc).c_str());
  // Only the first element is read, so one number stands for the whole tensor in the log. Without
  // the has_beta() guard, an absent tensor would be read.
  if (filter.has_beta()) details.append("-beta %f ", float_tensor(layer.beta_desc).read_as_fp32(0));
  if (filter.has_gamma()) details.append("-gamma %f ", float_tensor(layer.gamma_desc).read_as_fp32(0));
  details.append("-momentum %f -epsilon %f ", layer.momentum, layer.epsilon);
  // A count of 1 is left out. A count of 0 is printed, and it can occur because only group
  // normalizations check it.
  if (layer.num_groups != 1) details.append("-num_groups %zu ", static_cast<size_t>(layer.num_groups));
}

const filter_functions normalization_family = {
    .destroy = [](filter_record* filter) { normalization_filter_destroy(static_cast<normalization_filter*>(filter)); },
    .state_size = [](const filter_record& filter) { return normalization_filter_state_size(as_layer(filter)); },
    .set_state =
        [](filter_record& filter, const void* state) {
          // `state` must point to a VELTNDArrayDescriptor, because it is dereferenced right away.
          return normalization_filter_set_state(static_cast<normalization_filter&>(filter),
                                                *static_cast<const VELTNDArrayDescriptor*>(state));
        },
    .log_call =
        [](const filter_record& filter, const filter_call&, const char* call_description) {
          text<400> details;
          describe_normalization(as_layer(filter), details);
          log_dump_line(get_title(filter.type), details.c_str(), call_description, &as_layer(filter).parameters);
        },
    .append_summary =
        [](const filter_record& filter, text<200>& summary) {
          // The input sizes are enough here, as creating a filter makes the output sizes equal to
          // them.
          summary.append("I:%s", format_sizes(as_layer(filter).layer.i_desc).c_str());
        }};

}  // namespace velt
