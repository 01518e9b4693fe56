#include "base/crypto/fnv.h"

#include <gtest/gtest.h>

#include "base/crypto/encoding.h"

namespace lumeris::crypto {
namespace {

TEST(Fnv1a128, GivesThePublishedValues) {
  EXPECT_EQ(HexEncode(Fnv1a128("")), "6c62272e07bb014262b821756295c58d");
  EXPECT_EQ(HexEncode(Fnv1a128("a")), "d228cb696f1a8caf78912b704e4a8964");
  EXPECT_EQ(HexEncode(Fnv1a128("foobar")), "343e1662793c64bf6f0d3597ba446f18");
}

TEST(Fnv1Hash32, GivesThePublishedValues) {
  EXPECT_EQ(Fnv1Hash32(""), 0x811c9dc5);
  EXPECT_EQ(Fnv1Hash32("a"), 0x050c5d7e);
  EXPECT_EQ(Fnv1Hash32("bar", Fnv1Hash32("foo")), 0x31f0b262);
}

}  // namespace
}  // namespace lumeris::crypto
