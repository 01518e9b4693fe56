/*
 * Tries the log with clocks that stand still until a test moves them. An `Instance` keeps what its
 * log broadcasts, and the tests hand these messages to the `Merge` of another, so that they choose
 * which arrive, in what order and how often. `Stream` builds messages by hand, also such as `Log`
 * wouldn't make. Later tests go through the snapshot file, the maintenance, several threads and
 * the binary form.
 */
#include "alertmanager/nflog/notification_log.h"

#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::alertmanager::nflog {
namespace {

using nflogpb::Entry;
using nflogpb::MeshEntry;
using nflogpb::Receiver;
using testing::ElementsAre;
using testing::IsEmpty;

const Receiver Mail{"team", "email", 0};

/// An instance with its own clock, whose changes are kept.
struct Instance {
  explicit Instance(NotificationLog::Options options = {.Retention = 1h})
      : Store(MUST(NotificationLog::New(std::move(options), Log, Clock))) {
    // Runs under the log's lock, which is why `Sent` needs none of its own when several threads
    // log. It holds `this`, so an instance must stay where it was made.
    Store->SetBroadcast([this](std::string change) { Sent.push_back(std::move(change)); });
  }

  /// The alerts that fired in the last notification of the group; nothing if there was none.
  std::optional<std::vector<uint64_t>> Firing(std::string_view group = "a:b", const Receiver& receiver = Mail) const {
    const auto entry = Store->Query(receiver, group);
    return entry ? std::optional((*entry)->FiringAlerts) : std::nullopt;
  }

  // Declared before `Store`, as is `Log`: the store is made with references to both, and must be
  // destroyed first.
  testkit::ManualClock Clock;
  testkit::CapturedLog Log;
  std::vector<std::string> Sent;
  std::unique_ptr<NotificationLog> Store;
};

std::string Stream(const std::vector<MeshEntry>& entries) {
  std::string stream;
  for (const MeshEntry& entry : entries) {
    MUST(protobuf::AppendToStream(stream, entry));
  }
  return stream;
}

TEST(NotificationLog, KnowsTheLatestOfEachGroupAndIntegration) {
  Instance instance;
  EXPECT_FAILS(instance.Store->Query(Mail, "a:b"), ErrEntryNotFound);
  ASSERT_OK(instance.Store->Log(Mail, "a:b", {1, 2}, {3}));
  ASSERT_OK(instance.Store->Log({"team", "email", 1}, "a:b", {4}, {}));
  instance.Clock.Advance(1s);
  ASSERT_OK(instance.Store->Log(Mail, "a:b", {2}, {1}));

  const Entry latest = *MUST(instance.Store->Query(Mail, "a:b"));
  EXPECT_THAT(latest.FiringAlerts, ElementsAre(2));
  EXPECT_THAT(latest.ResolvedAlerts, ElementsAre(1));
  EXPECT_EQ(latest.Timestamp, instance.Clock.Now());
  EXPECT_THAT(*instance.Firing("a:b", {"team", "email", 1}), ElementsAre(4));
  EXPECT_EQ(instance.Firing("a"), std::nullopt);
  // 1 isn't among them, for the second entry replaced the first as a whole.
  EXPECT_THAT(instance.Store->Firing(), testing::UnorderedElementsAre(2, 4));
}

TEST(NotificationLog, IsSharedByInstances) {
  Instance here;
  Instance there;
  ASSERT_OK(here.Store->Log(Mail, "a:b", {1}, {}));
  here.Clock.Advance(1s);
  ASSERT_OK(here.Store->Log(Mail, "a:b", {2}, {}));
  // The later one comes first. The older one and the repetition then change nothing, so just one
  // message is passed on.
  ASSERT_OK(there.Store->Merge(here.Sent[1]));
  ASSERT_OK(there.Store->Merge(here.Sent[0]));
  ASSERT_OK(there.Store->Merge(here.Sent[1]));
  EXPECT_THAT(*there.Firing(), ElementsAre(2));
  EXPECT_THAT(there.Sent, ElementsAre(here.Sent[1]));

  // The clock of `here` is ahead, and yet the later entry of `there` counts on both instances.
  ASSERT_OK(there.Store->Log(Mail, "a:b", {3}, {}));
  EXPECT_THAT(*there.Firing(), ElementsAre(3));
  ASSERT_OK(here.Store->Merge(there.Sent[1]));
  EXPECT_THAT(*here.Firing(), ElementsAre(3));
  // Let T be the start. The entry follows one of T+1s, so it is stamped T+1s+1ns. That is ahead of
  // the clock of `here`, and the time is taken from the expiry instead: T+1h less 1h is T.
  EXPECT_EQ(MUST(here.Store->Query(Mail, "a:b"))->Timestamp, there.Clock.Now());

  Instance late;
  late.Clock.Advance(2h);
  // By this clock the entry expired an hour ago. That is no error, but the entry isn't taken.
  ASSERT_OK(late.Store->Merge(MUST(there.Store->MarshalBinary())));
  EXPECT_EQ(late.Firing(), std::nullopt);
}

TEST(NotificationLog, NotesResolvedAlertsWithoutANotification) {
  Instance here;
  Instance there;
  const Time sent = here.Clock.Now();
  ASSERT_OK(here.Store->Log(Mail, "a:b", {1, 2}, {3}));
  here.Clock.Advance(1min);
  ASSERT_OK(here.Store->LogResolved(Mail, "a:b", sent, {1}));
  ASSERT_OK(there.Store->Merge(here.Sent[0]));
  ASSERT_OK(there.Store->Merge(here.Sent[1]));
  const Entry latest = *MUST(there.Store->Query(Mail, "a:b"));
  EXPECT_THAT(latest.FiringAlerts, ElementsAre(2));
  EXPECT_THAT(latest.ResolvedAlerts, ElementsAre(3, 1));
  // The change is stamped 1ns after `sent`, or it would not replace the first entry. As the clock
  // of `there` still shows `sent`, the stamp is in its future, and the time comes from the expiry
  // less the retention.
  EXPECT_EQ(latest.Timestamp, sent);

  // A later notification knows better.
  ASSERT_OK(here.Store->Log(Mail, "a:b", {1}, {}));
  // The latest entry is now a minute younger than this `sent`, so nothing is noted.
  ASSERT_OK(here.Store->LogResolved(Mail, "a:b", latest.Timestamp, {1}));
  EXPECT_THAT(*here.Firing(), ElementsAre(1));
}

TEST(NotificationLog, TakesAMessageWholeOrNotAtAll) {
  Instance instance;
  const Time expiry = instance.Clock.Now() + 1h;
  const MeshEntry good{.Entry = Entry{.GroupKey = ToBytes("a:b"), .Receiver = Mail, .FiringAlerts = {1}},
                       .ExpiresAt = expiry};
  // The good entry comes first and still must not be taken: the whole message is decoded before
  // the log is touched.
  EXPECT_FAILS(instance.Store->Merge(Stream({good, {.Entry = Entry(), .ExpiresAt = expiry}})), ErrStateInvalid);
  EXPECT_FAILS(instance.Store->Merge(Stream({good, {.ExpiresAt = expiry}})), ErrStateInvalid);
  const std::string whole = Stream({good, good});
  EXPECT_FAILS(instance.Store->Merge(whole.substr(0, whole.size() - 1)), "unexpected EOF");
  EXPECT_EQ(instance.Firing(), std::nullopt);
  EXPECT_OK(instance.Store->Merge(whole));
  EXPECT_THAT(*instance.Firing(), ElementsAre(1));
}

TEST(NotificationLog, OutlivesARestartUntilItsRetentionIsOver) {
  const testkit::TempFolder folder;
  const NotificationLog::Options options{.SnapshotFile = folder / "notifications", .Retention = 1h};
  {
    Instance first(options);
    ASSERT_OK(first.Store->Log(Mail, "old", {1}, {}));
    first.Clock.Advance(1h);
    ASSERT_OK(first.Store->Log(Mail, "new", {2}, {}));
    first.Store->StartMaintenance(15min);
    first.Store->StopMaintenance({});
  }
  Instance second(options);
  // This clock starts anew, at a time when "old" still had its hour. It is gone because the last
  // maintenance of `first`, an hour later, removed it before writing the file.
  EXPECT_EQ(second.Firing("old"), std::nullopt);
  EXPECT_THAT(*second.Firing("new"), ElementsAre(2));
  // "new" was logged an hour after the start and expires two hours after it. An entry counts as
  // expired from that very moment.
  second.Clock.Advance(2h - 1ns);
  EXPECT_EQ(MUST(second.Store->GC()), 0);
  second.Clock.Advance(1ns);
  EXPECT_EQ(MUST(second.Store->GC()), 1);
  EXPECT_EQ(MUST(second.Store->MarshalBinary()), "");

  folder.Write("notifications", Stream({{.ExpiresAt = second.Clock.Now()}}));
  // An entry without content keeps the log from being made at all; it isn't taken for an empty
  // log.
  EXPECT_FAILS(NotificationLog::New(options, second.Log, second.Clock), ErrStateInvalid);
}

TEST(NotificationLog, IsStoredWithinASecondAfterEachChange) {
  Instance here;
  tasks::Queue<std::vector<uint64_t>> stored(10);
  here.Store->StartMaintenance(15min, [&](const Context&) {
    stored.Offer(*here.Firing());
    return size_t{1};
  });
  // The clock stands still while the log is stored, for a pause follows in proportion to the time that this takes.
  const auto next = [&] {
    here.Clock.Advance(500ms);
    std::vector<uint64_t> firing = MUST(stored.Receive(Context().WithTimeout(30s)));
    EXPECT_SOON(here.Log.Lines().back(), testing::StartsWith("debug Maintenance done"));
    return firing;
  };
  ASSERT_OK(here.Store->Log(Mail, "a:b", {1}, {}));
  EXPECT_THAT(next(), ElementsAre(1));

  Instance there;
  // Makes the entry later than the one `here` has, or it would not be taken.
  there.Clock.Advance(1min);
  ASSERT_OK(there.Store->Log(Mail, "a:b", {2}, {}));
  ASSERT_OK(here.Store->Merge(there.Sent[0]));
  EXPECT_THAT(next(), ElementsAre(2));
}

TEST(NotificationLog, ServesManyGroupsAtOnce) {
  Instance instance;
  tasks::Group flushes;
  for (const std::string_view group : {"a", "b", "c", "d"}) {
    flushes.Start([&instance, group](const Context&) -> Result<> {
      for (uint64_t i = 0; i < 100; ++i) {
        instance.Clock.Advance(1ms);
        TRY(instance.Store->Log(Mail, group, {i}, {}));
        EXPECT_THAT(*instance.Firing(group), ElementsAre(i));
        // A log finds nothing later in its own content, so this broadcasts nothing, and the 400
        // messages counted below are those of `Log` alone.
        TRY(instance.Store->Merge(TRY(instance.Store->MarshalBinary())));
        TRY(instance.Store->GC());
      }
      return {};
    });
  }
  ASSERT_OK(flushes.Wait());
  EXPECT_EQ(instance.Sent.size(), 400);
}

TEST(NotificationLog, SpeaksTheCommonBinaryForm) {
  Instance instance;
  // The largest number takes ten bytes in this form, and 300 takes two.
  ASSERT_OK(instance.Store->Log({"team", "email", 2}, "{}:{a=\"b\"}", {18446744073709551615U, 1}, {300}));
  const std::string& change = instance.Sent.back();
  // In a stream each message follows its length, which fits in one byte here as it is below 128.
  // `protoc` gets the message without it.
  ASSERT_EQ(change.size() - 1, change.front());
  const testkit::Outcome decoded = testkit::Run({.Arguments = {"protoc", "--decode=nflogpb.MeshEntry", "nflog.proto"},
                                                 .Input = change.substr(1),
                                                 .Directory = "alertmanager/nflog/nflogpb/testdata"});
  EXPECT_EQ(decoded.Output, R"(entry {
  group_key: "{}:{a=\"b\"}"
  receiver {
    group_name: "team"
    integration: "email"
    idx: 2
  }
  timestamp {
    seconds: 1704164645
  }
  firing_alerts: 18446744073709551615
  firing_alerts: 1
  resolved_alerts: 300
}
expires_at {
  seconds: 1704168245
}
)");
}

}  // namespace
}  // namespace lumeris::alertmanager::nflog
