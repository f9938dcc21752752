// What all classic layers have in common: a record that begins with the layer's type.
#pragma once

#include <cstdint>

namespace velt {

// The tags that records carry; the layers' families list what belongs to each.
enum class filter_type : uint32_t { copysum = 25 };

struct filter_record { filter_type type; };

}  // namespace velt
