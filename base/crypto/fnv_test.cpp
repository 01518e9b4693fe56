/*
 * Compares the FNV functions with fixed values. Empty input must return the start value unchanged,
 * and a single letter already tells FNV-1 from FNV-1a.
 */
#include "base/crypto/fnv.h"

#include <gtest/gtest.h>

#include "base/crypto/encoding.h"

namespace lumeris::crypto {
namespace {

TEST(Fnv1a128, GivesThePublishedValues) {
  // The start value comes out with its high half first, which fixes the byte order of the result.
  EXPECT_EQ(HexEncode(Fnv1a128("")), "6c62272e07bb014262b821756295c58d");
  EXPECT_EQ(HexEncode(Fnv1a128("a")), "d228cb696f1a8caf78912b704e4a8964");
  EXPECT_EQ(HexEncode(Fnv1a128("foobar")), "343e1662793c64bf6f0d3597ba446f18");
}

TEST(Fnv1Hash32, GivesThePublishedValues) {
  EXPECT_EQ(Fnv1Hash32(""), 0x811c9dc5);
  EXPECT_EQ(Fnv1Hash32("a"), 0x050c5d7e);
  // The hash of "foo" is the start value for "bar", so this must equal the hash of "foobar" in one
  // piece.
  EXPECT_EQ(Fnv1Hash32("bar", Fnv1Hash32("foo")), 0x31f0b262);
}

TEST(FnvHash64, GivesThePublishedValues) {
  EXPECT_EQ(Fnv1Hash64(""), 0xcbf29ce484222325);
  EXPECT_EQ(Fnv1Hash64("a"), 0xaf63bd4c8601b7be);
  EXPECT_EQ(Fnv1Hash64("bar", Fnv1Hash64("foo")), 0x340d8765a4dda9c2);

  EXPECT_EQ(Fnv1aHash64(""), 0xcbf29ce484222325);
  EXPECT_EQ(Fnv1aHash64("a"), 0xaf63dc4c8601ec8c);
  EXPECT_EQ(Fnv1aHash64("bar", Fnv1aHash64("foo")), 0x85944171f73967e8);
}

}  // namespace
}  // namespace lumeris::crypto
