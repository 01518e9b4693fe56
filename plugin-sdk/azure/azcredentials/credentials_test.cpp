#include "plugin-sdk/azure/azcredentials/credentials.h"

#include "base/json/reader.h"
#include "base/testkit/expect.h"

namespace lumeris::azcredentials {
namespace {

Result<std::optional<AzureCredentials>> Read(std::string_view member) {
  return FromDatasourceData(MUST(json::Parse(text::Format(R"({"azureCredentials":%s})", member))),
                            {{"azureClientSecret", "secret"}});
}

TEST(AzureCredentials, TakeOnlyWhatADataSourceMayChoose) {
  EXPECT_FALSE(MUST(FromDatasourceData(json::Value::Object(), {})).has_value());

  const AzureCredentials machine = MUST(Read(R"({"authType":"msi","clientId":"other"})")).value();
  EXPECT_EQ(AzureAuthType(machine), "msi");
  EXPECT_EQ(std::get<AzureManagedIdentityCredentials>(machine).ClientId, "");

  const AzureCredentials app =
      MUST(Read(R"({"authType":"clientsecret","azureCloud":"c","tenantId":"t","clientId":"i","authority":"a"})"))
          .value();
  EXPECT_EQ(AzureAuthType(app), "clientsecret");
  EXPECT_THAT(std::get<AzureClientSecretCredentials>(app), testing::FieldsAre("c", "", "t", "i", "secret"));
}

TEST(AzureCredentials, NameTheFirstFieldThatIsWrong) {
  const std::pair<std::string_view, std::string> cases[] = {
      {"null", "the field 'azureCredentials' should be an object"},
      {"{}", "the field 'authType' should be set"},
      {R"({"authType":null})", "the field 'authType' should be a string"},
      {R"({"authType":"MSI"})", "the authentication type 'MSI' not supported"},
      {R"({"authType":"clientsecret"})", "the field 'azureCloud' should be set"},
      {R"({"authType":"clientsecret","azureCloud":"","tenantId":1})", "the field 'tenantId' should be a string"},
      {R"({"authType":"clientsecret","azureCloud":"","tenantId":""})", "the field 'clientId' should be set"},
  };
  for (const auto& [member, reason] : cases) {
    EXPECT_FAILS(Read(member), reason);
  }
}

}  // namespace
}  // namespace lumeris::azcredentials
