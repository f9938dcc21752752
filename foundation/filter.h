// What all classic layers have in common: a record that begins with the layer's type.
#pragma once

#include <cstdint>

namespace velt {

// The tags that records carry; the layers' families list what belongs to each.
enum class filter_type : uint32_t { fully_connected = 2, contraction = 21, copysum = 25, tiny_fully_connected = 31 };

struct filter_record { filter_type type; };

}  // namespace velt
