/*
 * Checks the digits of a known moment, and that two ULIDs of it differ.
 */
#include "base/crypto/ulid.h"

#include <gmock/gmock.h>

#include "base/time/time.h"

namespace lumeris::crypto {
namespace {

TEST(NewUlid, BeginsWithTheTime) {
  const Time moment = Time::FromUnix(1469918176, 385'000'000);
  const std::string ulid = NewUlid(moment);
  EXPECT_THAT(ulid, testing::MatchesRegex("01ARYZ6S41[0-9A-HJKMNP-TV-Z]{16}"));
  EXPECT_NE(ulid, NewUlid(moment));
  // One millisecond raises the tenth digit, which outweighs the random ones.
  EXPECT_LT(ulid, NewUlid(moment + 1ms));
}

}  // namespace
}  // namespace lumeris::crypto
