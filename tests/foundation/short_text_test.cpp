#include "foundation/short_text.h"

#include <gtest/gtest.h>

#include <vector>

namespace velt {
namespace {

// Up to 15 characters lie in the object, longer texts elsewhere: each kind takes the place of the other.
TEST(short_text, texts_of_every_length_replace_each_other) {
  const std::vector<std::string> lengths{"", "x", std::string(14, 'a'), std::string(15, 'b'), std::string(16, 'c'),
                                         std::string(300, 'd')};
  for (const std::string& old : lengths)
    for (const std::string& text : lengths) {
      short_text copied(old), moved(old), source(text);
      copied = source;
      EXPECT_EQ(source, text);
      moved = std::move(source);
      for (const short_text& result : {copied, moved, short_text(copied)}) {
        EXPECT_EQ(result, text);
        EXPECT_EQ(std::string(result.c_str()), text);
        EXPECT_EQ(result.empty(), text.empty());
      }
    }
}

}  // namespace
}  // namespace velt
