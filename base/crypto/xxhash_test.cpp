/*
 * Pins the hash to known answers; the last input exceeds the 32 bytes from which XXH64 works in
 * stripes.
 */
#include "base/crypto/xxhash.h"

#include <gtest/gtest.h>

namespace lumeris::crypto {
namespace {

TEST(XxHash64, GivesThePublishedValues) {
  EXPECT_EQ(XxHash64(""), 0xef46db3751d8e999);
  EXPECT_EQ(XxHash64("a"), 0xd24ec4f1a98c6e5b);
  EXPECT_EQ(XxHash64("Nobody inspects the spammish repetition"), 0xfbcea83c8a378bf1);
}

}  // namespace
}  // namespace lumeris::crypto
