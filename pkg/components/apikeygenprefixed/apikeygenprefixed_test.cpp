#include "pkg/components/apikeygenprefixed/apikeygenprefixed.h"

#include "base/testkit/expect.h"

namespace lumeris::apikeygenprefixed {
namespace {

TEST(PrefixedKey, ANewTokenLeadsToItsHash) {
  const auto generated = New("sa");
  EXPECT_THAT(generated.ClientSecret, testing::MatchesRegex("vxsa_[0-9A-Za-z]{32}_[0-9a-f]{8}"));
  EXPECT_EQ(MUST(Decode(generated.ClientSecret)).Hash(), generated.HashedKey);
}

TEST(PrefixedKey, AcceptsATokenThatWasIssuedEarlier) {
  const PrefixedKey key = MUST(Decode("vxsa_0123456789abcdefghijklmnopqrstuv_fc7c4d1d"));
  EXPECT_EQ(key.ServiceID, "sa");
  EXPECT_EQ(key.Hash(),
            "82e136f5cd7bbcc56d808ca3d8b988281d5ab5426143b4d2d48600c08f626f347fcdcfa61b68648f0a57874a27c1f0e64d7f");
}

TEST(PrefixedKey, RefusesChangedTokens) {
  for (const std::string_view token : {
           "",
           "sa_0123456789abcdefghijklmnopqrstuv_fc7c4d1d",
           "vxsa_0123456789abcdefghijklmnopqrstuv",
           "vxsa_0123456789abcdefghijklmnopqrstuv_fc7c4d1d_",
           "vxsa_0123456789abcdefghijklmnopqrstuv_FC7C4D1D",
           "vxsa_1123456789abcdefghijklmnopqrstuv_fc7c4d1d",
       }) {
    const auto key = Decode(token);
    ASSERT_FAILS(key, apikeygen::ErrInvalidApiKey) << token;
    EXPECT_FAILS(key, "invalid API key");
    EXPECT_NE(key.Err().As<ErrInvalidApiKey>(), nullptr);
  }
}

}  // namespace
}  // namespace lumeris::apikeygenprefixed
