/*
 * Checks that messages are formatted from typed values and cut to a fixed capacity.
 */
#include "foundation/message.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

TEST(message, missing_names_are_empty_and_texts_without_values_stay_as_they_are) {
  const message_format<const char*, int> format("'%s' has 5%% of %d");
  EXPECT_STREQ(format.to_text(nullptr, 3).c_str(), "'' has 5% of 3");
  const std::string long_text = "%s " + std::string(300, 'x');
  // Without values the text is not treated as a format, so its %s stays.
  EXPECT_EQ(message_format<>(long_text.c_str()).to_text().c_str(), long_text);
}

TEST(message, what_follows_a_text_that_was_cut_is_left_out) {
  text<8> message("%s", "compiling");
  // One of the 8 characters is the terminator, which leaves 7 for text.
  EXPECT_EQ(message.size(), 7u);
  EXPECT_STREQ(message.append(" %s", "to").c_str(), "compili");
}

}  // namespace
}  // namespace velt
