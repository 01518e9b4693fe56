/*
 * Exercises the plug-in settings service of a test console through its public interface, on the
 * databases that the macro below selects. The fixture listens on the bus and appends each state
 * change to one string, which the tests compare and empty as they go. A test saves, reads the row
 * back and decrypts its secrets, so it checks stored results and not the calls in between.
 */
#include "pkg/services/pluginsettings/service/service.h"

#include "pkg/bus/bus.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/plugin_events.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::pluginsettings {
namespace {

using Values = std::map<std::string, std::string>;

constexpr int64_t Org = testkit::MainOrgID;

/// With a shipped plug-in, so that the others who listen to its state find it.
class PluginSettingsTest : public testkit::ConsoleTest {
 protected:
  PluginSettingsTest() {
    console.Services().Bus->AddEventListener<models::PluginStateChangedEvent>(
        [this](const Context&, const models::PluginStateChangedEvent& event) -> Result<> {
          events += text::Format("%s in %d: %v\n", event.PluginId, event.OrgId, event.Enabled);
          return {};
        });
  }

  // An empty plug-in id becomes "text" and organisation 0 becomes Org, so neither can be saved as
  // such through this helper.
  void Save(UpdateArgs args) {
    args.PluginID = args.PluginID.empty() ? "text" : args.PluginID;
    args.OrgID = args.OrgID == 0 ? Org : args.OrgID;
    MUST(settings.UpdatePluginSetting(ctx, args));
  }

  DTO Stored() { return MUST(settings.GetPluginSettingByPluginID(ctx, Org, "text")); }
  // Empties the string as it returns it, so that each expectation sees only the events since the
  // last call.
  std::string Heard() { return std::exchange(events, ""); }

  std::string events;
  Service& settings = *console.Services().PluginSettings;
  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*console.Services().SQLStore);
};
ON_ALL_DATABASES(PluginSettingsTest);

TEST_P(PluginSettingsTest, ASaveKeepsWhatItLeavesOut) {
  // A setting that was never saved is an error here, not an empty record.
  EXPECT_FAILS(settings.GetPluginSettingByPluginID(ctx, Org, "text"), PluginSettingNotFoundError);
  Save({.Pinned = true,
        .JSONData = MUST(simplejson::NewJson(R"({"a":1})")),
        .SecureJSONData = {{"one", "1"}, {"two", "2"}},
        .PluginVersion = "1.0.0"});
  EXPECT_EQ(Heard(), "text in 1: false\n");
  const DTO first = Stored();
  EXPECT_TRUE(first.Pinned && !first.Enabled && first.Updated == console.Clock.Now());
  EXPECT_EQ(MUST(settings.DecryptedValues(first)), (Values{{"one", "1"}, {"two", "2"}}));

  // Pinned has no absent state, so leaving it out turns it off. The document, the version and the
  // secret "one" can be left out and stay.
  Save({.SecureJSONData = {{"two", "3"}}});
  const DTO second = Stored();
  EXPECT_FALSE(second.Pinned);
  EXPECT_EQ(second.JSONData, first.JSONData);
  EXPECT_EQ(second.PluginVersion, "1.0.0");
  // The clock stands still, and the values are not those that were decrypted before.
  EXPECT_EQ(MUST(settings.DecryptedValues(second)), (Values{{"one", "1"}, {"two", "3"}}));
  // Enabled was false before and still is, so nothing is published.
  EXPECT_EQ(Heard(), "");

  // An empty document counts as given and replaces {"a":1}, unlike one that is left out.
  Save({.Enabled = true, .JSONData = simplejson::New()});
  EXPECT_EQ(Heard(), "text in 1: true\n");
  EXPECT_EQ(Stored().JSONData, simplejson::New());
  EXPECT_EQ(MUST(settings.DecryptedValues(Stored())).size(), 2U);
}

TEST_P(PluginSettingsTest, ListsOneOrganisationOrAll) {
  Save({.Enabled = true, .PluginVersion = "1"});
  Save({.Pinned = true, .PluginVersion = "2", .OrgID = 7});
  ASSERT_OK(settings.UpdatePluginSettingPluginVersion(ctx, Org, "text", "1.1"));
  // Setting the version of a plug-in without a row succeeds but makes no row: the list of all
  // organisations below has just two entries.
  ASSERT_OK(settings.UpdatePluginSettingPluginVersion(ctx, Org, "unknown", "9"));
  const auto listed = [&](int64_t orgID) {
    std::set<std::string> found;
    for (const InfoDTO& info : MUST(settings.GetPluginSettings(ctx, orgID))) {
      found.insert(
          text::Format("%s %d %v %v %s", info.PluginID, info.OrgID, info.Enabled, info.Pinned, info.PluginVersion));
    }
    return found;
  };
  EXPECT_EQ(listed(7), (std::set<std::string>{"text 7 false true 2"}));
  EXPECT_EQ(listed(0), (std::set<std::string>{"text 1 true false 1.1", "text 7 false true 2"}));
}

TEST_P(PluginSettingsTest, WhatCannotBeDecryptedIsAFailureAndTriedAgain) {
  Save({.SecureJSONData = {{"one", "1"}}});
  const testkit::LogCapture log;
  const DTO good = Stored();
  DTO bad = good;
  // The copy differs from the good record only in this secret, so a remembered result or failure
  // of one would show up in the other.
  bad.SecureJSONData["one"] = Bytes{'#', 'x'};
  EXPECT_FALSE(settings.DecryptedValues(bad).Ok());
  EXPECT_EQ(log.Find("Failed to decrypt secure json data").size(), 1U);
  EXPECT_EQ(MUST(settings.DecryptedValues(good)), (Values{{"one", "1"}}));
}

}  // namespace
}  // namespace lumeris::pluginsettings
