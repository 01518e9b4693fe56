#include "plugin-sdk/azure/azsettings/settings.h"

#include "base/testkit/expect.h"

namespace lumeris::azsettings {
namespace {

TEST(AzureSettings, CloudsAreKnownInAnyLetterCase) {
  EXPECT_EQ(NormalizeAzureCloud("UsGov"), "AzureUSGovernment");
  EXPECT_EQ(NormalizeAzureCloud("MyCloud"), "MyCloud");
}

TEST(AzureSettings, ReachAPluginWithoutTheIdentityThatIsDisabled) {
  const std::pair<AzureSettings, std::vector<std::string>> cases[] = {
      {{"AzureCloud", false, "id"}, {"ZQAZPL_AZURE_CLOUD=AzureCloud"}},
      {{"", true, ""}, {"ZQAZPL_MANAGED_IDENTITY_ENABLED=true"}},
      {{"c", true, "id"},
       {"ZQAZPL_AZURE_CLOUD=c", "ZQAZPL_MANAGED_IDENTITY_ENABLED=true", "ZQAZPL_MANAGED_IDENTITY_CLIENT_ID=id"}},
  };
  for (const auto& [settings, entries] : cases) {
    EXPECT_EQ(WriteToEnvStr(settings), entries);
  }
}

}  // namespace
}  // namespace lumeris::azsettings
