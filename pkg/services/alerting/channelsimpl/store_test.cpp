/*
 * Checks the channel store through its public methods: what it refuses and keeps when channels are
 * written, which channels an alert reaches, and how the state of a notification goes from
 * "unknown" over "pending" to "completed". The fixture fills in what a test doesn't care about,
 * and its helpers that return plain values fail the test on an error. Times come from the
 * fixture's clock, so they can be compared exactly. Where two writers must meet, Race gets the
 * same call twice and the test checks the one status it returns.
 */
#include "pkg/services/alerting/channelsimpl/store.h"

#include "pkg/models/errors.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::alerting {
namespace {

using encryption::SecureJsonData;
using models::AlertNotification;
using models::CreateAlertNotificationCommand;
using models::UpdateAlertNotificationCommand;
using sqlstore::testkit::CountRows;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Channels belong to organisation 1 unless a command to create names another. Creating sets the
// type "email" and updating "webhook", so the type alone shows that an update was stored.
class ChannelStoreTest : public sqlstore::testkit::AccountsTest {
 protected:
  AlertNotification Create(CreateAlertNotificationCommand command, const SecureJsonData& secrets = {}) const {
    return MUST(TryToCreate(std::move(command), secrets));
  }

  // The parameter hides the fixture's `ctx`, so that each side of a race can create in its own
  // context.
  Result<AlertNotification> TryToCreate(CreateAlertNotificationCommand command, const SecureJsonData& secrets = {},
                                        const Context& ctx = {}) const {
    command.OrgId = command.OrgId == 0 ? 1 : command.OrgId;
    command.Type = "email";
    command.Settings = simplejson::New();
    return channels.Create(ctx, command, secrets);
  }

  // The organisation is overwritten, so a test can't update a channel of organisation 2 through
  // this.
  Result<> Update(UpdateAlertNotificationCommand command, const SecureJsonData& secrets = {}) const {
    command.OrgId = 1;
    command.Type = "webhook";
    return channels.Update(ctx, command, secrets);
  }

  // A channel that isn't there is an empty optional, whose value() throws and so fails the test.
  AlertNotification Stored(int64_t id) const { return MUST(channels.Get(ctx, 1, id)).value(); }

  // Makes the state if the pair has none yet, so tests also call it just to have a row. The
  // channel needn't exist.
  AlertNotificationState State(int64_t alertID, int64_t channelID) {
    return MUST(
        channels.GetOrCreateAlertNotificationState(ctx, {.OrgID = 1, .AlertID = alertID, .NotifierID = channelID}));
  }

  // Holds only references to the database and the clock. Both are inherited, and a base class is
  // destroyed after the members of the class derived from it.
  ChannelStore channels{store, around.Clock};
};
ON_ALL_DATABASES(ChannelStoreTest);

TEST_P(ChannelStoreTest, GivesEachOrganisationUniqueNamesAndUids) {
  // No uid is given, so the store has to make one. The byte 0xff is never valid in UTF-8, which
  // shows that secrets are kept as bytes and not as text.
  const AlertNotification first = Create({.Name = "a", .SendReminder = true, .Frequency = "1h30m"}, {{"key", {0xff}}});
  EXPECT_NE(first.Uid, "");
  const AlertNotification stored = Stored(first.Id);
  EXPECT_EQ(stored.Uid, first.Uid);
  EXPECT_EQ(stored.Frequency, 90min);
  EXPECT_EQ(stored.SecureSettings, (SecureJsonData{{"key", {0xff}}}));
  EXPECT_EQ(stored.Created, around.Clock.Now());

  // Neither the uid nor the name collides, because organisation 2 has its own.
  Create({.Uid = first.Uid, .Name = "a", .OrgId = 2});
  // A frequency that can't be read counts as 0 as long as no reminder is wanted. With one it is an
  // error, as "1 day" shows below.
  EXPECT_EQ(Create({.Uid = "b", .Name = "b", .Frequency = "never"}).Frequency, 0s);
  // Each command breaks one rule only, so the error tells which check refused it.
  const std::pair<CreateAlertNotificationCommand, Error> refusals[] = {
      {{.Uid = "b", .Name = "c"}, models::ErrAlertNotificationWithSameUIDExists},
      {{.Uid = "c", .Name = "b"}, models::ErrAlertNotificationWithSameNameExists},
      {{.Name = "c", .SendReminder = true}, models::ErrChannelFrequencyMissing},
  };
  for (const auto& [command, refusal] : refusals) {
    EXPECT_FAILS(TryToCreate(command), refusal);
  }
  EXPECT_FAILS(TryToCreate({.Name = "c", .SendReminder = true, .Frequency = "1 day"}), testing::HasSubstr("1 day"));
  // Without a uid each attempt gets its own, which leaves the name as the only thing to collide.
  const auto race = [&](const Context& ctx) { return TryToCreate({.Name = "c"}, {}, ctx).Status(); };
  // Whoever loses the race must get the same error as one who finds the name taken long before.
  EXPECT_FAILS(Race(race, [&] { return race(ctx); }), models::ErrAlertNotificationWithSameNameExists);
  // One "c" shows that a single racer won and that the refused commands left no row. The "a" of
  // organisation 2 isn't listed.
  EXPECT_THAT(Pluck(MUST(channels.GetAll(ctx, 1)), &AlertNotification::Name), ElementsAre("a", "b", "c"));
}

TEST_P(ChannelStoreTest, KeepsWhatAnUpdateLeavesOut) {
  const int64_t id = Create({.Uid = "a", .Name = "a", .SendReminder = true, .Frequency = "1h", .IsDefault = true},
                            {{"key", {1}}, {"other", {2}}})
                         .Id;
  Create({.Uid = "b", .Name = "b"});
  // The same twice within a second changes no row on MySQL.
  ASSERT_OK(Update({.Id = id, .Name = "a"}));
  // Must succeed too: no changed row doesn't mean that the channel is missing.
  ASSERT_OK(Update({.Id = id, .Name = "a"}));
  // The empty uid, frequency and secrets left the stored ones alone. The two flags have no such
  // "left out" and are now false.
  const AlertNotification kept = Stored(id);
  EXPECT_EQ(kept.Uid + " " + kept.Type, "a webhook");
  EXPECT_EQ(kept.Frequency, 1h);
  EXPECT_FALSE(kept.SendReminder || kept.IsDefault);
  EXPECT_EQ(kept.SecureSettings.size(), 2);

  // Secrets that are given replace the whole set, so "other" is gone and not merged.
  ASSERT_OK(Update({.Id = id, .Uid = "new", .Name = "c"}, {{"key", {3}}}));
  EXPECT_EQ(Stored(id).Uid + " " + Stored(id).Name, "new c");
  EXPECT_EQ(Stored(id).SecureSettings, (SecureJsonData{{"key", {3}}}));

  EXPECT_FAILS(Update({.Id = id, .Name = "b"}), R"(alert notification name "b" already exists)");
  // The stored frequency of 1h doesn't stand in for the missing one: a command that wants
  // reminders must bring its own.
  EXPECT_FAILS(Update({.Id = id, .Name = "a", .SendReminder = true}), models::ErrChannelFrequencyMissing);
  EXPECT_FAILS(Update({.Id = 99, .Name = "d"}), models::ErrAlertNotificationNotFound);
}

TEST_P(ChannelStoreTest, FindsTheChannelsOfAnAlert) {
  const int64_t standard = Create({.Uid = "standard", .Name = "standard", .IsDefault = true}).Id;
  const int64_t chosen = Create({.Uid = "chosen", .Name = "chosen"}).Id;
  const int64_t other = Create({.Uid = "other", .Name = "other"}).Id;
  // Shares the uid "chosen" and is a default, so a query that forgot the organisation would find
  // it by default, by uid or by id.
  const int64_t theirs = Create({.Uid = "chosen", .Name = "theirs", .IsDefault = true, .OrgId = 2}).Id;
  const auto toSend = [&](const std::vector<std::string>& uids, const std::vector<int64_t>& ids) {
    return Pluck(MUST(channels.GetAlertNotificationsToSend(ctx, 1, uids, ids)), &AlertNotification::Id);
  };
  EXPECT_THAT(toSend({}, {}), ElementsAre(standard));
  // "standard" is both a default and named, but comes once. The unknown "gone" is skipped without
  // an error.
  EXPECT_THAT(toSend({"chosen", "standard", "gone"}, {}), UnorderedElementsAre(standard, chosen));
  // Uids and ids add up: "chosen" is named by both and comes once, while `theirs` and 99 aren't
  // found in organisation 1.
  EXPECT_THAT(toSend({"chosen"}, {chosen, other, theirs, 99}), UnorderedElementsAre(standard, chosen, other));
  EXPECT_THAT(MUST(channels.GetAlertNotificationIDs(ctx, 1)), ElementsAre(standard, chosen, other));
}

TEST_P(ChannelStoreTest, WhoAsksHowFarANotificationIsWaitsForNobodyWhoWrites) {
  // Makes the state beforehand, so that the call below only has to read.
  State(7, 1);
  // The inner call uses the fixture's context and not that of the transaction, so it runs outside
  // it. If it had to wait for the writer, it would wait for the very transaction that waits for
  // it, until the minute is up.
  MUST(store.InTransaction(ctx, [&](const Context&) -> Result<> {
    const CancelScope limited = ctx.WithTimeout(1min);  // On SQLite others would never have their turn to write.
    return channels.GetOrCreateAlertNotificationState(limited, {.OrgID = 1, .AlertID = 7, .NotifierID = 1}).Status();
  }));
}

TEST_P(ChannelStoreTest, LetsOneServerSendANotification) {
  const int64_t id = Create({.Name = "a"}).Id;
  const auto read = [&](const Context& ctx) {
    return channels.GetOrCreateAlertNotificationState(ctx, {.OrgID = 1, .AlertID = 7, .NotifierID = id}).Status();
  };
  // Both find no state and try to make it. The loser must read the winner's row instead of
  // failing, which leaves one row.
  ASSERT_OK(Race(read, [&] { return read(ctx); }));
  EXPECT_EQ(CountRows(store, "alert_notification_state"), 1);
  const AlertNotificationState state = State(7, id);
  EXPECT_EQ(state.State, "unknown");

  const auto claim = [&](const Context& ctx) {
    return channels
        .SetAlertNotificationStateToPending(
            ctx, {.ID = state.Id, .Version = state.Version, .AlertRuleStateUpdatedVersion = 4})
        .Status();
  };
  // Both carry the version read above. The first claim raises it, so the second no longer matches
  // and sends nothing.
  EXPECT_FAILS(Race(claim, [&] { return claim(ctx); }), models::ErrChannelStateVersionConflict);
  EXPECT_EQ(State(7, id).State, "pending");

  // The next change of the alert is worth another message, though it was read before the claim.
  const int64_t version =
      MUST(channels.SetAlertNotificationStateToPending(ctx, {.ID = state.Id, .AlertRuleStateUpdatedVersion = 5}));
  // Without this the time checked below could just as well come from the claim.
  around.Clock.Advance(1min);
  ASSERT_OK(channels.SetAlertNotificationStateToComplete(ctx, {.ID = state.Id, .Version = version}));
  EXPECT_EQ(State(7, id).State, "completed");
  EXPECT_EQ(State(7, id).Version, version + 1);
  EXPECT_EQ(State(7, id).UpdatedAt, around.Clock.Now().Unix());

  // Two states now belong to the channel and one to channel 99. Deleting the channel takes its own
  // two along, so one row is left.
  State(8, id);
  State(7, 99);
  ASSERT_OK(channels.Delete(ctx, 1, id));
  EXPECT_EQ(CountRows(store, "alert_notification_state"), 1);
  EXPECT_FAILS(channels.Delete(ctx, 1, id), models::ErrAlertNotificationNotFound);
}

}  // namespace
}  // namespace lumeris::alerting
