/*
 * Checks that the older names are read but not written back, and what the settings become when the
 * environment variables are good, blank or unreadable.
 */
#include "plugin-sdk/aws/awsds/auth_settings.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::awsds {
namespace {

TEST(AuthType, OlderNamesLeadToTheProperOnes) {
  EXPECT_EQ(String(MUST(ToAuthType("arn"))), "default");
  EXPECT_EQ(String(MUST(ToAuthType("sharedCreds"))), "credentials");
  // Names are compared with their case, so "Keys" is not "keys"; the JSON test below reads the
  // same word as Default.
  EXPECT_FAILS(ToAuthType("Keys"), "invalid auth type: Keys");
}

TEST(AuthType, IsItsNameInJSON) {
  const auto types = MUST(json::Unmarshal<std::vector<AuthType>>(
      R"(["keys","credentials","sharedCreds","ec2_iam_role","default","arn","Keys"])"));
  EXPECT_EQ(MUST(json::Marshal(types)),
            R"(["keys","credentials","credentials","ec2_iam_role","default","default","default"])");
  EXPECT_FAILS(json::Unmarshal<AuthType>("2"), testing::HasSubstr("string"));
}

TEST(AuthSettings, ComeFromTheEnvironment) {
  const std::vector<std::string> usual{"default", "keys", "credentials"};
  // The rows hold readable values, then blank ones, then a bool and a duration that don't parse.
  // Bad values must give the same settings as blank ones.
  const struct {
    std::string providers, assumeRole, duration;
    AuthSettings expected;
  } cases[] = {
      {" keys ,,", "False", "1d", {{"keys"}, false, 24h}},
      {" , ", "", "", {usual, true, std::nullopt}},
      {"", "no", "soon", {usual, true, std::nullopt}},
  };
  for (const auto& example : cases) {
    // Lasts for one round of the loop, so no row sees the variables of the one before.
    const testkit::ScopedEnv providers("AWS_AUTH_AllowedAuthProviders", example.providers);
    const testkit::ScopedEnv assumeRole("AWS_AUTH_AssumeRoleEnabled", example.assumeRole);
    const testkit::ScopedEnv duration("AWS_AUTH_SESSION_DURATION", example.duration);
    const AuthSettings settings = ReadAuthSettingsFromEnvironmentVariables();
    EXPECT_EQ(settings.AllowedAuthProviders, example.expected.AllowedAuthProviders);
    EXPECT_EQ(settings.AssumeRoleEnabled, example.expected.AssumeRoleEnabled);
    EXPECT_EQ(settings.SessionDuration, example.expected.SessionDuration);
  }
}

}  // namespace
}  // namespace lumeris::awsds
