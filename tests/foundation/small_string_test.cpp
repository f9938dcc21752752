#include "foundation/small_string.h"

#include <gtest/gtest.h>

#include <vector>

namespace velt {
namespace {

// Up to 15 characters are stored in the object itself, longer texts on the heap. Assigns texts of each kind to each
// other.
TEST(small_string, texts_of_every_length_replace_each_other) {
  const std::vector<std::string> texts{"", "x", std::string(14, 'a'), std::string(15, 'b'), std::string(16, 'c'),
                                       std::string(300, 'd')};
  for (const std::string& old_text : texts)
    for (const std::string& text : texts) {
      small_string copied(old_text), moved(old_text), source(text);
      copied = source;
      EXPECT_EQ(source, text);
      moved = std::move(source);
      for (const small_string& result : {copied, moved, small_string(copied)}) {
        EXPECT_EQ(result, text);
        EXPECT_EQ(std::string(result.c_str()), text);
        EXPECT_EQ(result.empty(), text.empty());
      }
    }
}

}  // namespace
}  // namespace velt
