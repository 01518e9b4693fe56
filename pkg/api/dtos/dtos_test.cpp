/*
 * Checks the API records mostly through the JSON they produce, comparing whole strings so that a
 * changed key, order or omission shows up. Beside that it covers the text form of frequencies, the
 * sort order of three kinds of lists, the data source types and clones of a metric request, and
 * the avatar paths with the pictures enabled and disabled. The tests share no state; each builds
 * its own records or configuration.
 */
#include "base/http/testkit/recorder.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "pkg/api/dtos/alerting.h"
#include "pkg/api/dtos/datasource.h"
#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/dtos/metric_request.h"
#include "pkg/api/dtos/playlist.h"
#include "pkg/api/dtos/plugins.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/binding.h"

namespace lumeris::dtos {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;

TEST(AlertNotificationView, NamesTheSecureSettingsWithoutTheirValues) {
  const models::AlertNotification channel{
      .Id = 4,
      .Uid = "ops",
      .OrgId = 2,
      .Name = "On call",
      .Type = "webhook",
      .SendReminder = true,
      .Frequency = 90min,
      .IsDefault = true,
      .Settings = MUST(simplejson::NewJson(R"({"url":"http://example.org"})")),
      .SecureSettings = {{"token", Bytes(3)}, {"password", Bytes(5)}},
      .Created = Time::FromUnix(60).UTC(),
      .Updated = Time::FromUnix(120).UTC(),
  };
  // The secure settings are given as token, password but come out as password, token, because a
  // std::map keeps its keys sorted.
  EXPECT_EQ(MUST(json::Marshal(NewAlertNotification(channel))),
            R"({"id":4,"uid":"ops","name":"On call","type":"webhook","isDefault":true,"sendReminder":true,)"
            R"("disableResolveMessage":false,"frequency":"1h30m","created":"1970-01-01T00:01:00Z",)"
            R"("updated":"1970-01-01T00:02:00Z","settings":{"url":"http://example.org"},)"
            R"("secureFields":{"password":true,"token":true}})");
  // A channel with nothing set still writes both keys: null for the settings, an empty object for
  // the secure fields.
  EXPECT_THAT(MUST(json::Marshal(NewAlertNotification({}))), HasSubstr(R"("settings":null,"secureFields":{})"));
}

TEST(AlertNotificationView, WritesOnlyThePartsOfTheFrequencyThatCount) {
  // 49h stays as it is because there is no unit for days, 1h30s skips its zero minutes, and 1999ms
  // loses its 999ms. Less than a second, zero and a negative span all give an empty text.
  const std::pair<Duration, std::string> cases[] = {
      {2h, "2h"}, {49h, "49h"}, {61s, "1m1s"}, {1h + 30s, "1h30s"}, {1999ms, "1s"}, {500ms, ""}, {0s, ""}, {-3661s, ""},
  };
  for (const auto& [frequency, expected] : cases) {
    EXPECT_EQ(NewAlertNotification({.Frequency = frequency}).Frequency, expected);
  }
}

// Takes the list by value, so sorting changes only the copy.
template <class List>
std::vector<std::string> SortedNames(List list) {
  Sort(list);
  std::vector<std::string> names;
  for (const auto& item : list) {
    names.push_back(item.Name);
  }
  return names;
}

TEST(Lists, EachHasItsOwnOrder) {
  // This order needs lowering beyond ASCII: in UTF-8 the capital "Ö" sorts before "ä", but the
  // small "ö" after it.
  EXPECT_THAT(SortedNames(DataSourceList{{.Name = "Öl"}, {.Name = "alpha2"}, {.Name = "äther"}, {.Name = "Beta"}}),
              ElementsAre("alpha2", "Beta", "äther", "Öl"));
  // Plugins, by contrast, sort with regard to case: "B" is 66 and "a" is 97, so "Beta" comes
  // first.
  EXPECT_THAT(SortedNames(PluginList{{.Name = "alpha"}, {.Name = "Beta"}}), ElementsAre("Beta", "alpha"));

  // The orders 10 and 9 tell a numeric sort from a textual one, which would put "10" before "9".
  PlaylistDashboardsSlice playlist{{.Id = 1, .Order = 10}, {.Id = 2, .Order = 9}};
  Sort(playlist);
  EXPECT_THAT(playlist, ElementsAre(Field(&PlaylistDashboard::Id, 2), Field(&PlaylistDashboard::Id, 1)));
}

TEST(Lists, ItemsLeaveOutWhatIsAbsent) {
  DataSourceListItemDTO dataSource{.Access = datasources::DsAccess("proxy")};
  EXPECT_EQ(MUST(json::Marshal(dataSource)),
            R"({"id":0,"uid":"","orgId":0,"name":"","type":"","typeName":"","typeLogoUrl":"","access":"proxy",)"
            R"("url":"","user":"","database":"","basicAuth":false,"isDefault":false,"readOnly":false})");
  // An object without members is not the same as no object: now the key appears.
  dataSource.JsonData = simplejson::New();
  EXPECT_THAT(MUST(json::Marshal(dataSource)), HasSubstr(R"("jsonData":{},)"));

  PluginListItem plugin{.Signature = plugins::SignatureValid};
  // Empty strings, lists and nested records are written out; accessControl is missing until it has
  // an entry.
  EXPECT_EQ(MUST(json::Marshal(plugin)),
            R"({"name":"","type":"","id":"","enabled":false,"pinned":false,"info":{"author":{"name":"","url":""},)"
            R"("description":"","links":[],"logos":{"small":"","large":""},"build":{},"screenshots":[],"version":"",)"
            R"("updated":""},"dependencies":{"zephrinDependency":"","zephrinVersion":"","plugins":[]},)"
            R"("latestVersion":"","hasUpdate":false,"defaultNavUrl":"","category":"","state":"","signature":"valid",)"
            R"("signatureType":"","signatureOrg":""})");
  plugin.AccessControl = {{"plugins:write", true}};
  EXPECT_THAT(MUST(json::Marshal(plugin)), HasSubstr(R"("accessControl":{"plugins:write":true})"));
}

TEST(MetricRequest, ListsEachDataSourceTypeOnce) {
  const auto request = MUST(json::Unmarshal<MetricRequest>(R"({"queries": [
      {"datasource": {"type": "b"}}, {"datasource": {"type": "a"}}, {"datasource": {"type": "b"}},
      {"datasource": {"type": 5}}]})"));
  // The type that is a number, 5, counts as an empty type, and the repeated "b" appears once. The
  // order of the types is left open.
  EXPECT_THAT(request.GetUniqueDatasourceTypes(), testing::UnorderedElementsAre("a", "b", ""));

  // None of these queries has a type inside a datasource object, so they add nothing, not even the
  // empty type.
  const auto without =
      MUST(json::Unmarshal<MetricRequest>(R"({"queries": [{"datasource": "name"}, {"datasource": {}}, {}, null, 7]})"));
  EXPECT_THAT(without.GetUniqueDatasourceTypes(), testing::IsEmpty());
}

TEST(MetricRequest, ACloneKeepsAllButTheAccessToken) {
  // The body also tries to set HTTPRequest, which must not touch the pointer of that name.
  http::Request incoming = http::testkit::IncomingRequest(
      "POST", "/", {{"Content-Type", "application/json"}},
      R"({"from":"now-1h","to":"now","queries":[{}],"debug":true,"publicDashboardAccessToken":"t","HTTPRequest":1})");
  MetricRequest request{.HTTPRequest = &incoming};
  ASSERT_OK(web::Bind(incoming, request));
  EXPECT_EQ(request.PublicDashboardAccessToken, "t");

  // The clone takes the new queries in place of the old ones and points to the same incoming
  // request, which must therefore outlive it. The token is emptied, though its key is still
  // written.
  const MetricRequest clone = request.CloneWithQueries({MUST(simplejson::NewJson(R"({"refId":"B"})"))});
  EXPECT_EQ(clone.HTTPRequest, &incoming);
  EXPECT_EQ(MUST(json::Marshal(clone)),
            R"({"from":"now-1h","to":"now","queries":[{"refId":"B"}],"debug":true,"publicDashboardAccessToken":""})");
}

TEST(Gravatar, IsKnownByTheAddressOrElseByTheName) {
  const setting::Cfg cfg =
      testkit::LoadCfg("[server]\nroot_url = http://example.org/console/\n[security]\ndisable_gravatar = false");
  // The path starts with /console, taken from root_url.
  const std::string ofAddress = "/console/avatar/8e823bfba8faa020beac356c2bb19369";
  // Capitals in the address make no difference, including the non-ASCII "Ä", and a given address
  // wins over the name "other".
  EXPECT_EQ(GetGravatarUrl(cfg, "ÄNNE@Example.org"), ofAddress);
  EXPECT_EQ(GetGravatarUrlWithDefault(cfg, "änne@example.org", "other"), ofAddress);
  EXPECT_EQ(GetGravatarUrl(cfg, ""), "");
  // Without an address the name stands in: "Jö.doe-2" loses its "ö", dot and hyphen, and counts as
  // jdoe2@localhost.
  EXPECT_EQ(GetGravatarUrlWithDefault(cfg, "", "Jö.doe-2"), GetGravatarUrl(cfg, "jdoe2@localhost"));
}

TEST(Gravatar, IsOnePictureForAllWhenDisabled) {
  const setting::Cfg cfg =
      testkit::LoadCfg("[server]\nroot_url = http://example.org/console/\n[security]\ndisable_gravatar = true");
  // Even the empty address gets the picture here, whereas it gives an empty path when avatars are
  // enabled.
  for (const char* email : {"", "a@example.org"}) {
    EXPECT_EQ(GetGravatarUrl(cfg, email), "/console/public/img/user_profile.png");
  }
}

}  // namespace
}  // namespace lumeris::dtos
