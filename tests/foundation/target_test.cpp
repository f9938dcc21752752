/*
 * Checks the hardware record that get_target_hardware returns for fixed target numbers, and the
 * number of parts that matmul_split_count gives on both sides of a limit.
 */
#include "foundation/config.h"
#include "foundation/target.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

TEST(Target, Records) {
  struct row { int32_t target; bool device; int32_t generation; uint32_t extension; uint64_t cores, features; };
  for (const row& r :
       {row{1, false, 0, 0, 8, 0x4}, row{1003, true, 0, 0, 2, 0}, row{1011, true, 0, 0, 0, 0},
        row{2013, true, 4, 0x20000000, 10, 0x10}, row{2018, true, 4, 0, 10, 0x10}, row{4000, true, 4, 0, 1, 0x10}}) {
    const target_hardware hardware = get_target_hardware(r.target);
    EXPECT_EQ(hardware.is_device, r.device) << r.target;
    EXPECT_EQ(hardware.is_host, !r.device);
    EXPECT_EQ(hardware.vxa_generation, r.generation);
    EXPECT_EQ(hardware.matrix_extension, r.extension);
    EXPECT_EQ(hardware.performance_cores, r.cores);
    EXPECT_EQ(hardware.features, r.features);
  }
  // Target 10 depends on the machine that runs the test, so its lowest feature bit is compared
  // with the configuration of this process and not with a constant.
  EXPECT_EQ(get_target_hardware(10).features & 1, get_global_config().has_f16c);
  EXPECT_EQ(matmul_split_count(2003, 1023), 1u);
  EXPECT_EQ(matmul_split_count(2003, 1024), 2u);
}

}  // namespace
}  // namespace velt
