/*
 * Pins the encodings to known results, so that stored hashes and headers stay readable, and checks
 * the length and alphabet of random texts.
 */
#include "pkg/util/encoding.h"

#include "base/io/io.h"
#include "base/testkit/expect.h"

namespace lumeris::util {
namespace {

TEST(EncodePassword, MatchesStoredHashes) {
  // A mismatch here means that passwords already stored would no longer be recognised.
  EXPECT_EQ(EncodePassword("correct horse", "pepper"),
            "c705cbd21a5c060f29ba0d22964c33d4334c24e147d2815fc687d9dc7caf2ccfce98d4958ee6e46bf2966f8079d6f315aac9");
  EXPECT_EQ(EncodePassword({}, {}),
            "0d60c695f7e95db4f9557f5b2410e77b296801a818bd99ffb8d3dd4972b28c5088341941719ec8689f071e9f4452427c6ad7");
}

TEST(RandomTexts, HaveTheirLengthAndAlphabet) {
  EXPECT_THAT(GetRandomString(32), testing::MatchesRegex("[0-9A-Za-z]{32}"));
  EXPECT_THAT(GetRandomString(20, "xy"), testing::MatchesRegex("[xy]{20}"));
  // Each byte takes two digits, so 8 bytes give 16.
  EXPECT_THAT(RandomHex(8), testing::MatchesRegex("[0-9a-f]{16}"));
}

TEST(BasicAuth, ThePasswordMayHoldColons) {
  EXPECT_EQ(GetBasicAuthHeader("user", "pa:ss"), "Basic dXNlcjpwYTpzcw==");
  EXPECT_THAT(MUST(DecodeBasicAuthHeader("Basic dXNlcjpwYTpzcw==")), testing::FieldsAre("user", "pa:ss"));
  // The scheme is matched with its case, so "basic" is refused just like "Bearer".
  for (const std::string_view bad : {"", "Bearer dXNlcjpwYTpzcw==", "basic dXNlcjpwYTpzcw==", "Basic dXNlcg=="}) {
    EXPECT_FAILS(DecodeBasicAuthHeader(bad), "invalid basic auth header") << bad;
  }
  // With the right prefix, the error of the Base64 decoder comes through unchanged.
  EXPECT_FAILS(DecodeBasicAuthHeader("Basic !"), "illegal base64 data at input byte 0");
}

TEST(Md5Sum, ReadsTheWholeStream) {
  // Far longer than the 16384-byte buffer: it takes at least 62 reads, so the digest has to carry
  // over from one to the next.
  io::StringReader reader(std::string(1'000'000, 'a'));
  EXPECT_EQ(MUST(Md5Sum(reader)), "7707d6ae4e027c70eea2a935c2296f21");
}

}  // namespace
}  // namespace lumeris::util
