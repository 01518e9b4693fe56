#include "pkg/plugins/plugincontext/plugincontextimpl/provider.h"

#include "base/localcache/cache.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/plugins/testkit/store.h"
#include "pkg/services/datasources/testkit/idle.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::plugincontext {
namespace {

class Settings final : public pluginsettings::Service {
 public:
  // The stored rows, by organisation. Changing one here doesn't touch the cache, which lets a test
  // tell a cached answer from a fresh one.
  std::map<int64_t, std::string> JSONByOrg;
  std::optional<Error> Failure;
  std::optional<Error> NoSecrets;

  Result<std::vector<pluginsettings::InfoDTO>> GetPluginSettings(const Context&, int64_t) override { return {{}}; }
  Result<pluginsettings::DTO> GetPluginSettingByPluginID(const Context&, int64_t orgID,
                                                         std::string_view pluginID) override {
    if (Failure) {
      return *Failure;
    }
    const auto found = JSONByOrg.find(orgID);
    if (found == JSONByOrg.end()) {
      // The error is wrapped, so the provider has to recognise it by its cause and not by its
      // text.
      return errors::Format("no row: %w", pluginsettings::PluginSettingNotFoundError);
    }
    return pluginsettings::DTO{
        .OrgID = orgID, .PluginID = std::string(pluginID), .JSONData = MUST(simplejson::NewJson(found->second))};
  }
  Result<> UpdatePluginSetting(const Context&, const pluginsettings::UpdateArgs&) override { return {}; }
  Result<> UpdatePluginSettingPluginVersion(const Context&, int64_t, std::string_view, std::string_view) override {
    return {};
  }
  Result<std::map<std::string, std::string>> DecryptedValues(const pluginsettings::DTO& setting) override {
    using Values = std::map<std::string, std::string>;
    // The value names the organisation of the settings passed in, which shows whose row was
    // decrypted.
    return NoSecrets ? Result<Values>(*NoSecrets) : Values{{"org", std::to_string(setting.OrgID)}};
  }
};

class DataSources final : public datasources::testkit::IdleDataSources {
 public:
  std::optional<Error> Failure;

  Result<std::map<std::string, std::string>> DecryptedValues(const Context&, const datasources::DataSource&) override {
    using Values = std::map<std::string, std::string>;
    return Failure ? Result<Values>(*Failure) : Values{{"password", "pw"}};
  }
};

class PluginContextTest : public testing::Test {
 protected:
  // The provider already refers to the store here, and sees what is loaded now.
  PluginContextTest() { store.Load("source", plugins::TypeDataSource); }

  static user::SignedInUser MemberOf(int64_t orgID) {
    user::SignedInUser user;
    user.OrgID = orgID;
    user.Login = "edna";
    user.OrgRole = roletype::RoleEditor;
    return user;
  }

  std::string JSONFor(int64_t orgID) {
    // Fails the test with an exception or abort if the plug-in or its settings are missing, so it
    // suits only the successful cases.
    return MUST(provider.Get(ctx, "source", MemberOf(orgID))).value().AppInstanceSettings.value().JSONData;
  }

  const Context ctx;
  // The order of these members matters: the cache is made from the clock, and the provider comes
  // last because it refers to the others.
  lumeris::testkit::ManualClock clock;
  const std::unique_ptr<localcache::CacheService> cache = localcache::ProvideService(clock);
  plugins::testkit::FixedStore store;
  Settings settings;
  DataSources dataSources;
  ProviderImpl provider{{.Cache = *cache, .Plugins = store, .DataSources = dataSources, .PluginSettings = settings}};
};

TEST_F(PluginContextTest, SettingsAreThoseOfTheCallersOrganisation) {
  settings.JSONByOrg = {{1, R"({"a":1})"}, {2, R"({"a":2})"}};
  EXPECT_EQ(JSONFor(1), R"({"a":1})");
  // The entry of organisation 1 has the same key, and must be replaced instead of being served to
  // organisation 2.
  EXPECT_EQ(JSONFor(2), R"({"a":2})");
  EXPECT_EQ(JSONFor(1), R"({"a":1})");
  // Without a row the settings are empty. Nothing is cached for organisation 3, so the entry of
  // organisation 1 from the line before remains.
  EXPECT_EQ(JSONFor(3), "");

  settings.JSONByOrg[1] = "{}";
  // The old text still comes from that entry, although the row has changed.
  EXPECT_EQ(JSONFor(1), R"({"a":1})");
  // One nanosecond past the lifetime of 5 seconds, so the row is read again.
  clock.Advance(5s + 1ns);
  EXPECT_EQ(JSONFor(1), "{}");

  const backend::PluginContext context = MUST(provider.Get(ctx, "source", MemberOf(2))).value();
  EXPECT_EQ(context.OrgID, 2);
  EXPECT_EQ(context.User, (backend::User{.Login = "edna", .Role = "Editor"}));
  EXPECT_EQ(context.AppInstanceSettings->DecryptedSecureJSONData.at("org"), "2");
  EXPECT_EQ(context.DataSourceInstanceSettings, std::nullopt);

  settings.NoSecrets = errors::New("no key");
  // The settings of organisation 2 are cached by the call above, yet the failure shows at once,
  // since secrets are decrypted for each call.
  EXPECT_FAILS(provider.Get(ctx, "source", MemberOf(2)), "Failed to decrypt plugin settings: no key");
}

TEST_F(PluginContextTest, AddsTheDataSource) {
  datasources::DataSource dataSource{.Id = 7, .Name = "Main", .Password = "old", .Uid = "u"};
  const auto get = [&](std::string_view id) { return provider.GetWithDataSource(ctx, id, MemberOf(1), dataSource); };
  EXPECT_FALSE(MUST(get("absent")));

  const backend::DataSourceInstanceSettings bare = MUST(get("source"))->DataSourceInstanceSettings.value();
  EXPECT_EQ(bare.ID, 7);
  EXPECT_EQ(bare.UID, "u");
  EXPECT_EQ(bare.JSONData, "");
  // The secrets come from the service; the "old" password in the data source itself isn't used.
  EXPECT_EQ(bare.DecryptedSecureJSONData, (std::map<std::string, std::string>{{"password", "pw"}}));
  // JSON data that is present but empty gives "{}", unlike the absent data above.
  dataSource.JsonData = simplejson::New();
  EXPECT_EQ(MUST(get("source"))->DataSourceInstanceSettings->JSONData, "{}");

  dataSources.Failure = errors::New("no key");
  EXPECT_FAILS(get("source"), std::string("Failed to convert datasource: no key"));
  // No clock step is needed, as organisation 1 has no row here and so nothing was cached. The data
  // source would still fail too, but the plug-in's settings are read first and their error wins.
  settings.Failure = errors::New("no table");
  EXPECT_FAILS(get("source"), std::string("Failed to get plugin settings: no table"));
}

}  // namespace
}  // namespace lumeris::plugincontext
