/*
 * Tests the store of silences from outside, through its public methods. Most tests build one or
 * two instances with manual clocks, change silences, and look at what would be muted, what was
 * broadcast and which version is reported. Two instances are joined by handing the messages of one
 * to `Merge` of the other, so the tests decide the order in which changes arrive. Others cover the
 * snapshot file, the timing of maintenance, the binary form and the gauges.
 */
#include "alertmanager/silence/silences.h"

#include "base/os/file.h"
#include "base/prom/registry.h"
#include "base/tasks/queue.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::alertmanager::silence {
namespace {

using silencepb::Matcher;
using silencepb::MatcherType;
using silencepb::MeshSilence;
using silencepb::Silence;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using types::LabelSet;
using types::SilenceState;

const Matcher OnA{MatcherType::EQUAL, "alertname", "a", {}};
const Matcher OnB{MatcherType::EQUAL, "alertname", "b", {}};

/// An instance with its own clock and metrics, whose changes are kept.
struct Instance {
  explicit Instance(Silences::Options options = {.Retention = 1h})
      : Store(MUST(Silences::New(std::move(options), Log, Registry, Clock))) {
    // Set only after the store has loaded its snapshot. `Sent` then holds the messages in the
    // order of the changes.
    Store->SetBroadcast([this](std::string change) { Sent.push_back(std::move(change)); });
  }

  Time Now() const { return Clock.Now(); }

  std::string Add(Duration start, Duration end, Matcher matcher = OnA) {
    return MUST(Store->Set({.Matchers = {std::move(matcher)}, .StartsAt = Now() + start, .EndsAt = Now() + end}));
  }

  /// The ids of the silences that would mute the alert.
  std::vector<std::string> Muting(std::string name) {
    const LabelSet labels{{"alertname", std::move(name)}};
    std::vector<std::string> ids;
    for (const Silences::SilencePtr& silence :
         Store->Query({.States = {SilenceState::Active}, .Matches = &labels}).Silences) {
      ids.push_back(silence->Id);
    }
    return ids;
  }

  // Returns a copy, which a test may edit and give to `Set`; the stored silence itself is shared
  // and constant.
  Silence Get(std::string id) const { return *MUST(Store->QueryOne({.IDs = std::vector{std::move(id)}})); }

  testkit::ManualClock Clock;
  testkit::CapturedLog Log;
  prom::Registry Registry;
  std::vector<std::string> Sent;
  // Last, because it is built from the log, the registry and the clock above.
  std::unique_ptr<Silences> Store;
};

TEST(Silences, RefusesWhatCouldNotWork) {
  Instance instance;
  const Time now = instance.Now();
  const auto refusal = [&](std::vector<Matcher> matchers, Duration start = 0s, Duration end = 1h) {
    return testkit::ErrorText(
        instance.Store->Set({.Matchers = std::move(matchers), .StartsAt = now + start, .EndsAt = now + end}));
  };
  const std::string prefix = "silence invalid: ";
  EXPECT_EQ(refusal({}), prefix + "at least one matcher required");
  EXPECT_EQ(refusal({OnA, {MatcherType::EQUAL, "1a", "x", {}}}),
            prefix + R"(invalid label matcher 1: invalid label name "1a")");
  EXPECT_EQ(refusal({{MatcherType::NOT_EQUAL, "a", "\xff", {}}}),
            prefix + R"(invalid label matcher 0: invalid label value "\xff")");
  EXPECT_THAT(refusal({{MatcherType::REGEXP, "a", "(", {}}}),
              HasSubstr(R"(invalid label matcher 0: invalid regular expression "(": )"));
  EXPECT_EQ(refusal({{static_cast<MatcherType>(7), "a", "x", {}}}),
            prefix + R"(invalid label matcher 0: unknown matcher type "7")");
  // Good as it stands, but not between the anchors.
  EXPECT_THAT(refusal({{MatcherType::REGEXP, "a", R"(\Qabc)", {}}}), HasSubstr("invalid label matcher 0: "));
  // Both matchers accept an empty value, so together they would mute alerts that have neither
  // label.
  EXPECT_EQ(refusal({{MatcherType::EQUAL, "a", "", {}}, {MatcherType::REGEXP, "b", "x*", {}}}),
            prefix + "at least one matcher must not match the empty string");
  // The start is raised from two hours ago to the present, so the end an hour ago lies before it.
  EXPECT_EQ(refusal({OnA}, -2h, -1h), prefix + "end time must not be before start time");
  // The missing start has become the present by the time it is checked, so the complaint is about
  // the end.
  EXPECT_EQ(testkit::ErrorText(instance.Store->Set({.Matchers = {OnA}})), prefix + "invalid zero end timestamp");
  EXPECT_FAILS(instance.Store->Set({.Id = "unknown", .Matchers = {OnA}, .EndsAt = now + 1h}), ErrNotFound);
  EXPECT_THAT(instance.Sent, IsEmpty());
  EXPECT_EQ(instance.Store->Version(), 0);

  // A negative matcher is enough by itself, although it matches alerts without the label.
  EXPECT_EQ(refusal({{MatcherType::NOT_EQUAL, "a", "x", {}}}), "(no error)");
}

TEST(Silences, LastFromTheirStartToTheirEnd) {
  Instance instance;
  const std::string id = instance.Add(10min, 20min);
  EXPECT_THAT(instance.Muting("a"), IsEmpty());
  instance.Clock.Advance(10min);
  EXPECT_THAT(instance.Muting("a"), ElementsAre(id));
  EXPECT_THAT(instance.Muting("b"), IsEmpty());
  // Now it is exactly the end, which still belongs to the silence; a nanosecond later it is over.
  instance.Clock.Advance(10min);
  EXPECT_THAT(instance.Muting("a"), ElementsAre(id));
  instance.Clock.Advance(1ns);
  EXPECT_THAT(instance.Muting("a"), IsEmpty());
}

TEST(Silences, ChangeInPlaceOnlyWhereThePastStaysTrue) {
  struct Case {
    const char* Name;
    Duration OldStart;
    std::function<void(Silence&)> Edit;
    bool StaysInPlace;
  };
  // The manual clock begins on a whole second. So 500ms more is still the same second and stays in
  // place, while 1s more is another start.
  const Case cases[] = {
      {"active, a fraction of a second", 0s, [](Silence& silence) { silence.StartsAt += 500ms; }, true},
      {"active, another end", 0s, [](Silence& silence) { silence.EndsAt += 1h; }, true},
      {"active, another start", 0s, [](Silence& silence) { silence.StartsAt += 1s; }, false},
      {"active, another matcher", 0s, [](Silence& silence) { silence.Matchers = {OnB}; }, false},
      {"pending, another start", 1h, [](Silence& silence) { silence.StartsAt += 1min; }, true},
      {"pending, a start in the past", 1h, [](Silence& silence) { silence.StartsAt -= 2h; }, false},
  };
  for (const Case& edit : cases) {
    SCOPED_TRACE(edit.Name);
    Instance instance;
    const std::string old = instance.Add(edit.OldStart, 2h);
    // Moves the present away from the old start, so that the two can be told apart in what
    // follows.
    instance.Clock.Advance(1min);
    const Time now = instance.Now();
    Silence edited = instance.Get(old);
    edit.Edit(edited);
    const std::string id = MUST(instance.Store->Set(edited));
    EXPECT_EQ(id == old, edit.StaysInPlace);
    EXPECT_EQ(instance.Get(id).Matchers, edited.Matchers);
    EXPECT_EQ(instance.Get(id).EndsAt, edited.EndsAt);
    // A replacement can't begin in the past. In the last case the start goes from one hour ahead
    // to one hour ago, and is raised to the present.
    EXPECT_EQ(instance.Get(id).StartsAt, edit.StaysInPlace ? edited.StartsAt : std::max(edited.StartsAt, now));
    if (!edit.StaysInPlace) {
      EXPECT_EQ(instance.Get(old).EndsAt, now);
      // Matters for the pending silence, whose start lay an hour ahead: it is pulled back so that
      // it doesn't come after the end.
      EXPECT_LE(instance.Get(old).StartsAt, now);
    }
  }
}

TEST(Silences, GoOnWhenAnEditIsRefused) {
  Instance instance;
  const std::string id = instance.Add(0s, 1h);
  Silence edited = instance.Get(id);
  edited.Matchers = {{MatcherType::REGEXP, "alertname", "(", {}}};
  EXPECT_FAILS(instance.Store->Set(edited), HasSubstr("silence invalid"));
  edited.Matchers = {OnB};
  // With the retention of one hour this expires half an hour into the year 10000, which can't be
  // written. The other matcher asks for a replacement, so the test shows that the old silence
  // isn't ended before the new one is known to be storable.
  edited.EndsAt = Time::FromCivil({.Year = 9999, .Month = 12, .Day = 31, .Hour = 23, .Minute = 30}, Zone::UTC());
  EXPECT_FAILS(instance.Store->Set(edited), HasSubstr("after 10000-01-01"));
  EXPECT_THAT(instance.Muting("a"), ElementsAre(id));
  // The one message is that of `Add`; neither refused edit has sent anything.
  EXPECT_EQ(instance.Sent.size(), 1);
}

TEST(Silences, EndWhenTheyAreExpired) {
  Instance instance;
  const std::string active = instance.Add(0s, 1h);
  const std::string pending = instance.Add(1h, 2h);
  instance.Clock.Advance(1min);
  ASSERT_OK(instance.Store->Expire(active));
  ASSERT_OK(instance.Store->Expire(pending));
  // Both ended at the present instant, at which they still count as active.
  instance.Clock.Advance(1ns);
  EXPECT_THAT(instance.Muting("a"), IsEmpty());
  EXPECT_EQ(instance.Store->Query({.States = {SilenceState::Expired}}).Silences.size(), 2);

  instance.Sent.clear();
  EXPECT_OK(instance.Store->Expire(active));
  EXPECT_THAT(instance.Sent, IsEmpty());
  EXPECT_FAILS(instance.Store->Expire("unknown"), ErrNotFound);
}

TEST(Silences, AreSharedByInstances) {
  Instance here;
  Instance there;
  const std::string id = here.Add(0s, 1h);
  ASSERT_OK(there.Store->Merge(here.Sent[0]));
  EXPECT_THAT(there.Muting("a"), ElementsAre(id));
  // What is new to an instance is passed on unchanged, so that it reaches peers that the sender
  // doesn't know.
  EXPECT_THAT(there.Sent, ElementsAre(here.Sent[0]));
  // The second time it is nothing new, so it is neither sent nor counted. This keeps a message
  // from circling for ever.
  ASSERT_OK(there.Store->Merge(here.Sent[0]));
  EXPECT_EQ(there.Sent.size(), 1);
  EXPECT_EQ(there.Store->Version(), 1);

  // The clock of `there` is an hour behind, and yet its later change counts on both instances.
  here.Clock.Advance(1h);
  // Here it is exactly the end of the silence, which is therefore still active and takes the new
  // end in place.
  Silence edited = here.Get(id);
  edited.EndsAt += 2h;
  ASSERT_OK(here.Store->Set(edited));
  ASSERT_OK(there.Store->Merge(here.Sent[1]));
  // By its own clock this change would be older than the edit that it follows. It is dated a
  // nanosecond after that edit instead, so `here` accepts it below.
  ASSERT_OK(there.Store->Expire(id));
  EXPECT_EQ(there.Get(id).EndsAt, there.Now());
  ASSERT_OK(here.Store->Merge(there.Sent.back()));
  EXPECT_EQ(here.Get(id).EndsAt, there.Now());
  // The overtaken edit arrives again and must not revive the silence.
  ASSERT_OK(there.Store->Merge(here.Sent[1]));
  EXPECT_EQ(there.Get(id).EndsAt, there.Now());
}

TEST(Silences, PassOnOnlyWhatGossipCanCarry) {
  Instance instance;
  const auto message = [&](size_t size) {
    MeshSilence silence{.Silence = Silence{.Id = std::to_string(size), .Comment = std::string(size, 'x')},
                        .ExpiresAt = instance.Now()};
    // The first attempt is too long by whatever the fields around the comment take up. The comment
    // is cut by that much, so that the whole message has the wanted size. The size also serves as
    // the id, so the two messages are different silences.
    const size_t excess = MUST(silencepb::MarshalMeshSilence(silence)).size() - size;
    silence.Silence->Comment.resize(size - excess);
    return MUST(silencepb::MarshalMeshSilence(silence));
  };
  ASSERT_EQ(message(701).size(), 701);
  ASSERT_OK(instance.Store->Merge(message(701)));
  // One byte too many for gossip: the silence is stored but not passed on. At 700 bytes it still
  // is.
  EXPECT_THAT(instance.Sent, IsEmpty());
  ASSERT_OK(instance.Store->Merge(message(700)));
  EXPECT_THAT(instance.Sent, ElementsAre(message(700)));
  EXPECT_EQ(instance.Store->Query({}).Silences.size(), 2);
}

TEST(Silences, SurviveOneThatCannotBeMatched) {
  Instance instance;
  const std::string good = instance.Add(0s, 1h);
  // `Merge` doesn't validate matchers, so a pattern that `Set` would refuse gets into the store
  // this way.
  ASSERT_OK(instance.Store->Merge(MUST(
      silencepb::MarshalMeshSilence({.Silence = Silence{.Id = "bad",
                                                        .Matchers = {{MatcherType::REGEXP, "alertname", R"(\Qa)", {}}},
                                                        .EndsAt = instance.Now() + 1h},
                                     .ExpiresAt = instance.Now() + 1h}))));
  EXPECT_THAT(instance.Muting("a"), ElementsAre(good));
  // Asked again because only the first question tries to build the matchers; the second must cope
  // with a record for which that has failed.
  EXPECT_THAT(instance.Muting("a"), ElementsAre(good));
  EXPECT_THAT(instance.Log.Lines(), testing::Contains(HasSubstr("error Silence has a matcher that can't be used")));

  // Ending doesn't validate the matchers, or nobody could get rid of such a silence.
  ASSERT_OK(instance.Store->Expire("bad"));
  EXPECT_EQ(instance.Get("bad").EndsAt, instance.Now());
}

TEST(Silences, AreForgottenAfterTheirRetention) {
  Instance instance;
  const std::string id = instance.Add(0s, 1h);
  // The silence ends after one hour and is kept for another, so it may go at two hours and not a
  // nanosecond earlier.
  instance.Clock.Advance(2h - 1ns);
  EXPECT_EQ(MUST(instance.Store->GC()), 0);
  instance.Clock.Advance(1ns);
  EXPECT_EQ(MUST(instance.Store->GC()), 1);
  EXPECT_FAILS(instance.Store->QueryOne({.IDs = std::vector{id}}), ErrNotFound);

  instance.Clock.Advance(1ns);
  // A peer that hasn't collected yet may still send the silence. It is past its expiry, so it must
  // not come back.
  ASSERT_OK(instance.Store->Merge(instance.Sent[0]));
  EXPECT_THAT(instance.Store->Query({}).Silences, IsEmpty());
}

TEST(Silences, OutliveARestart) {
  const testkit::TempFolder folder;
  const Silences::Options options{.SnapshotFile = folder / "silences", .Retention = 1h};
  std::string id;
  {
    Instance first(options);
    id = first.Add(0s, 1h);
    first.Store->StartMaintenance(15min);
    // Does the work a last time, so the file is written although 15 minutes never pass.
    first.Store->StopMaintenance({});
  }
  Instance second(options);
  EXPECT_THAT(second.Muting("a"), ElementsAre(id));
  // Loading counts as one change, so that those who compare versions notice the silences.
  EXPECT_EQ(second.Store->Version(), 1);

  // An old record: its text lies in a comment, and nobody says when it was changed.
  folder.Write("silences", MUST(silencepb::MarshalMeshSilence(
                               {.Silence = Silence{.Id = "old", .Comments = {{"ann", "first"}, {"bob", "second"}}}})));
  const Instance third(options);
  EXPECT_EQ(third.Get("old").CreatedBy, "ann");
  EXPECT_EQ(third.Get("old").Comment, "first");
  // The old record has no expiry time either. Collection reports that instead of treating it as
  // long past.
  EXPECT_FAILS(third.Store->GC(), "unexpected zero expiration timestamp");

  const std::string broken = folder.Write("silences", "\5\1");
  testkit::CapturedLog log;
  testkit::ManualClock clock;
  prom::Registry registry;
  EXPECT_FAILS(Silences::New(options, log, registry, clock), "unexpected EOF");
  // The file that couldn't be read is left as it was, for somebody to look at.
  EXPECT_EQ(MUST(os::ReadFile(broken)), "\5\1");
  // Uses the same registry again, which works because the failed attempt ended before it
  // registered its metrics.
  EXPECT_OK(Silences::New({}, log, registry, clock));
}

TEST(Silences, AreStoredWithinASecondAfterEachChange) {
  Instance here;
  tasks::Queue<size_t> stored(10);
  // Replaces the usual work: each run reports how many silences are active at that moment.
  here.Store->StartMaintenance(15min, [&](const Context&) {
    stored.Offer(here.Store->Query({.States = {SilenceState::Active}}).Silences.size());
    return size_t{1};
  });
  const auto next = [&] {
    // Less than a second, but more than the delay after a change. The regular run after 15 minutes
    // is far off, so a run can only come from the change.
    here.Clock.Advance(999ms);
    return MUST(stored.Receive(Context().WithTimeout(30s)));
  };
  here.Add(0s, 1h);
  const std::string id = here.Add(0s, 1h);
  EXPECT_EQ(next(), 2);
  ASSERT_OK(here.Store->Expire(id));
  // `Expire` ended one of the two silences, and the clock has moved past that end since.
  EXPECT_EQ(next(), 1);

  Instance there;
  there.Add(0s, 1h);
  // A change that comes from a peer must be stored as soon as a local one.
  ASSERT_OK(here.Store->Merge(there.Sent[0]));
  EXPECT_EQ(next(), 2);
}

TEST(Silences, SpeakTheCommonBinaryForm) {
  Instance instance;
  // Has neither a start nor a time of change. The start stays at the zero time, which is the large
  // negative number below, while `Expire` fills in the time of change.
  ASSERT_OK(instance.Store->Merge(MUST(silencepb::MarshalMeshSilence(
      {.Silence = Silence{.Id = "a", .Matchers = {OnA}, .EndsAt = instance.Now() + 1h, .CreatedBy = "ann"},
       .ExpiresAt = instance.Now() + 1h}))));
  ASSERT_OK(instance.Store->Expire("a"));
  const std::string& change = instance.Sent.back();
  // The first byte is the length of what follows. It is cut off below, since `protoc` expects the
  // bare message.
  ASSERT_EQ(change.size() - 1, change.front());
  const testkit::Outcome decoded =
      testkit::Run({.Arguments = {"protoc", "--decode=silencepb.MeshSilence", "silence.proto"},
                    .Input = change.substr(1),
                    .Directory = "alertmanager/silence/silencepb/testdata"});
  // The end and the time of change are the present. The expiry is 3600 seconds later, which is the
  // retention of one hour.
  EXPECT_EQ(decoded.Output, R"(silence {
  id: "a"
  matchers {
    name: "alertname"
    pattern: "a"
  }
  starts_at {
    seconds: -62135596800
  }
  ends_at {
    seconds: 1704164645
  }
  updated_at {
    seconds: 1704164645
  }
  created_by: "ann"
}
expires_at {
  seconds: 1704168245
}
)");
}

TEST(Silences, AreCountedByState) {
  Instance instance;
  instance.Add(0s, 1h);
  instance.Add(0s, 2h);
  instance.Add(2h, 3h);
  // At 90 minutes the first silence (0 to 1h) is over, the second (0 to 2h) runs, and the third
  // (2h to 3h) is still to come. No call has touched the store since they were added, so the
  // gauges must go by the clock.
  instance.Clock.Advance(90min);
  std::map<std::string, double> counts;
  for (const prom::Family& family : instance.Registry.Gather()) {
    if (family.Name == "alertmanager_silences") {
      for (const prom::Series& series : family.Series) {
        counts[series.Labels.at("state")] = series.Value;
      }
    }
  }
  EXPECT_EQ(counts, (std::map<std::string, double>{{"active", 1}, {"expired", 1}, {"pending", 1}}));
}

}  // namespace
}  // namespace lumeris::alertmanager::silence
