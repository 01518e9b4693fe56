#include "pkg/components/apikeygen/apikeygen.h"

#include "base/crypto/encoding.h"
#include "base/testkit/expect.h"

namespace lumeris::apikeygen {
namespace {

TEST(ApiKey, ANewKeyFitsOnlyItsOwnHash) {
  const GeneratedKey generated = New(12, "deploy");
  EXPECT_THAT(MUST(crypto::Base64Decode(generated.ClientSecret)),
              testing::MatchesRegex(R"(\{"k":"[0-9A-Za-z]{32}","n":"deploy","id":12\})"));

  ApiKeyJson key = MUST(Decode(generated.ClientSecret));
  EXPECT_TRUE(IsValid(key, generated.HashedKey));
  EXPECT_FALSE(IsValid(key, New(12, "deploy").HashedKey));
  EXPECT_FALSE(IsValid(key, ""));
  key.Name = "other";
  EXPECT_FALSE(IsValid(key, generated.HashedKey));
}

TEST(ApiKey, AcceptsAKeyThatWasIssuedEarlier) {
  const ApiKeyJson key = MUST(Decode("eyJrIjoiMDEyMzQ1Njc4OWFiY2RlZmdoaWprbG1ub3BxcnN0dXYiLCJuIjoiY2kiLCJpZCI6N30="));
  EXPECT_EQ(key.OrgId, 7);
  EXPECT_TRUE(IsValid(
      key, "ee260ea8c045138a94f3006304aaa5f0bba3e20e63b9663fca86f64e724608a27737ff95543c597ead1f6067ac8d070dfa11"));
}

TEST(ApiKey, EveryMalformedSecretIsTheSameError) {
  for (const std::string& secret :
       {std::string(), std::string("!"), crypto::Base64Encode("text"), crypto::Base64Encode(R"({"id":"1"})")}) {
    EXPECT_FAILS(Decode(secret), ErrInvalidApiKey) << secret;
  }
}

}  // namespace
}  // namespace lumeris::apikeygen
