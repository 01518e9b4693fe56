#include "pkg/services/provisioning/notifiers/notifiers.h"

#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/alerting/testkit/channels.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::provisioning::notifiers {
namespace {

using lumeris::alerting::testkit::Channels;
using lumeris::testkit::Console;
using lumeris::testkit::MainOrgID;
using models::AlertNotification;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

class ProvisionedChannelsTest : public lumeris::testkit::ConsoleTest {
 protected:
  Result<> Apply(const std::string& entries) {
    folder.Write("b.yaml", entries);
    return Apply(console);
  }

  Result<> Apply(Console& server) const {
    const Channels own(server.Services());
    return Provision(ctx, folder.Path(), {.Store = *server.Services().SQLStore, .Manager = *own.Service});
  }

  std::vector<AlertNotification> Stored(int64_t orgID = MainOrgID) const {
    return MUST(channels.Store.GetAll(ctx, orgID));
  }

  const Channels channels{console.Services()};
  const lumeris::testkit::TempFolder folder;
};
ON_ALL_DATABASES(ProvisionedChannelsTest);

TEST_P(ProvisionedChannelsTest, MatchTheirFiles) {
  const int64_t otherOrg = console.NewOrg("Other");
  const lumeris::testkit::ScopedEnv url("CHANNEL_URL", "http://localhost");
  ASSERT_OK(Apply(R"(
notifiers:
  - uid: a
    name: A
    type: recorder
    is_default: true
    send_reminder: true
    frequency: 1h
    disable_resolve_message: true
    settings: {url: $CHANNEL_URL}
    secure_settings: {password: secret}
  - {uid: a, name: A, type: recorder, org_name: Other, settings: {url: x}}
)"));
  const AlertNotification stored = Stored().at(0);
  EXPECT_EQ(stored.Uid + " " + stored.Name, "a A");
  EXPECT_TRUE(stored.IsDefault && stored.SendReminder && stored.DisableResolveMessage);
  EXPECT_EQ(stored.Frequency, 1h);
  EXPECT_EQ(MUST(stored.Settings.Encode()), R"({"url":"http://localhost"})");
  EXPECT_THAT(stored.SecureSettings, SizeIs(1));
  EXPECT_THAT(Stored(otherOrg), SizeIs(1));

  ASSERT_OK(Apply("notifiers: [{uid: a, name: New, type: recorder, settings: {url: y}}]"));
  EXPECT_EQ(Stored().at(0).Id, stored.Id);
  EXPECT_EQ(Stored().at(0).Name, "New");

  ASSERT_OK(
      Apply("delete_notifiers: [{uid: a, name: New}, {uid: gone, name: Gone}, {uid: a, name: A, org_name: Other}]\n"
            "notifiers: [{uid: a, name: New, type: recorder, settings: {url: y}}]"));
  EXPECT_NE(Stored().at(0).Id, stored.Id);
  EXPECT_THAT(Stored(otherOrg), IsEmpty());
}

TEST_P(ProvisionedChannelsTest, ChangeNothingWhenAFileIsWrong) {
  folder.Write("a.yaml", "notifiers: [{uid: good, name: Good, type: recorder, settings: {url: x}}]");
  const std::pair<std::string, std::string> cases[] = {
      {"notifiers: [{uid: a, name: a}, {type: recorder}]\ndelete_notifiers: [{name: a}]",
       folder / "b.yaml: Added alert notification item 2 in configuration doesn't contain required field name\n"
                "Added alert notification item 2 in configuration doesn't contain required field uid\n"
                "Deleted alert notification item 1 in configuration doesn't contain required field uid"},
      {"notifiers: [{uid: a, name: a, type: pigeon}]",
       R"(failed to provision "a" notification: unsupported notification type "pigeon")"},
      {"notifiers: [{uid: a, name: a, type: recorder}]", "Could not find url property in settings"},
      {"notifiers:\n  -", folder / "b.yaml: line 2: an entry of this list is empty"},
  };
  for (const auto& [file, failure] : cases) {
    EXPECT_FAILS(Apply(file), HasSubstr(failure)) << file;
  }
  EXPECT_THAT(Stored(), IsEmpty());
  EXPECT_FAILS(Apply("notifiers: [{uid: a, name: a, type: recorder, settings: {url: x}, send_reminder: true, "
                     "frequency: 1d}]"),
               folder / R"(b.yaml: "a": time: unknown unit "d" in duration "1d")");
}

TEST_P(ProvisionedChannelsTest, AreMadeWithoutThoseOfMissingOrganisations) {
  ASSERT_OK(Apply("notifiers: [{uid: a, name: A, type: recorder, settings: {url: x}}]"));
  const int64_t kept = Stored().at(0).Id;
  // A mistyped number or name must not cost the channel that the file deletes first.
  EXPECT_FAILS(Apply(R"(
delete_notifiers: [{uid: b, name: B, org_name: Gone}, {uid: a, name: A}]
notifiers:
  - {uid: a, name: A, type: recorder, settings: {url: x}, org_name: Man Org.}
  - {uid: c, name: C, type: recorder, settings: {url: x}, org_id: 7}
  - {uid: d, name: D, type: recorder, settings: {url: x}}
)"),
               text::Join({folder / R"(b.yaml: failed to provision "A" notification: organization not found)",
                           folder / R"(b.yaml: failed to provision "C" notification: organization not found)",
                           folder / R"(b.yaml: "B": organization not found)"},
                          "\n"));
  ASSERT_THAT(Stored(), SizeIs(2));
  EXPECT_EQ(Stored()[0].Id, kept);
  EXPECT_EQ(Stored()[1].Uid, "d");
}

TEST_P(ProvisionedChannelsTest, OfServersThatStartTogetherAreMadeOnce) {
  std::string entries = "delete_notifiers: [{uid: c0, name: c0}]\nnotifiers:";
  for (int number = 0; number < 10; ++number) {
    entries += text::Format("\n  - {uid: c%d, name: c%d, type: recorder, settings: {url: x}}", number, number);
  }
  folder.Write("a.yaml", entries);
  Console second({.Beside = &console});
  tasks::Group servers;
  for (Console* server : {&console, &second}) {
    servers.Start([this, server](const Context&) { return Apply(*server); });
  }
  ASSERT_OK(servers.Wait());
  EXPECT_THAT(Stored(), SizeIs(10));
}

}  // namespace
}  // namespace lumeris::provisioning::notifiers
