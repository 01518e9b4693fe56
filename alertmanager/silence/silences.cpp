/*
 * Keeps silences in a replicated store that many threads query and change. `Set` and `Expire`
 * first prepare a finished version together with its message to the peers, and then commit it,
 * which stores, counts and broadcasts it. `Merge` takes in versions from peers, without validating
 * them. A stored silence is not altered, only replaced, so queries can hand out shared pointers to
 * it. Changes that are taken in raise a version number, by which callers see whether to query
 * again, and have the maintenance write a snapshot soon after.
 */
#include "alertmanager/silence/silences.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <shared_mutex>

#include "alertmanager/labels/matcher.h"
#include "alertmanager/replica/maintenance.h"
#include "alertmanager/replica/replica.h"
#include "alertmanager/replica/snapshot.h"
#include "alertmanager/types/state_gauges.h"
#include "base/crypto/random.h"
#include "base/prom/registry.h"
#include "base/text/utf8.h"

namespace lumeris::alertmanager::silence {
namespace {

/// From a change until it is stored. With the time that storing takes it must stay under a second.
constexpr Duration StoringDelay = 500ms;

using silencepb::MatcherType;
using types::SilenceState;

Result<labels::Matcher> BuildMatcher(const silencepb::Matcher& matcher) {
  const auto build = [&](labels::MatchType type) { return labels::NewMatcher(type, matcher.Name, matcher.Pattern); };
  switch (matcher.Type) {
    case MatcherType::EQUAL:
      return build(labels::MatchType::Equal);
    case MatcherType::REGEXP:
      return build(labels::MatchType::RegexMatch);
    case MatcherType::NOT_EQUAL:
      return build(labels::MatchType::NotEqual);
    case MatcherType::NOT_REGEXP:
      return build(labels::MatchType::RegexNoMatch);
  }
  // Reached by a number outside the enum, which a caller or a peer can send.
  return errors::Format("unknown matcher type %q", silencepb::String(matcher.Type));
}

// Fails at the first matcher that can't be built: a silence with a part of its matchers would mute
// more than it was meant to.
Result<labels::Matchers> BuildMatchers(const silencepb::Silence& silence) {
  labels::Matchers matchers;
  for (const silencepb::Matcher& matcher : silence.Matchers) {
    matchers.push_back(TRY(BuildMatcher(matcher)));
  }
  return matchers;
}

/// A silence in the store.
class Held : public silencepb::MeshSilence {
 public:
  using Stored = silencepb::MeshSilence;

  /// `matchers` are those of the silence, if somebody has built them already.
  explicit Held(Stored silence, std::optional<labels::Matchers> matchers = {})
      : Stored(std::move(silence)), matchers(std::move(matchers)) {}

  const Time& ChangedAt() const { return Silence->UpdatedAt; }

  /// Builds the matchers when it is first asked. Those of an old silence may never be needed, and those from elsewhere
  /// may be invalid: then the silence matches nothing.
  bool Matches(const types::LabelSet& labels, const logging::Logger& logger) const {
    // Queries hold the lock only in shared mode, so several threads can get here at once. One of
    // them builds while the others wait, and later calls just read. A failure is therefore logged
    // once for each record, not once for each alert.
    std::call_once(wasAsked, [&] {
      if (matchers) {
        return;
      }
      if (Result<labels::Matchers> built = BuildMatchers(*Silence)) {
        matchers = std::move(built).Take();
      } else {
        logger.Error("Silence has a matcher that can't be used, so it mutes nothing", "silence", Silence->Id, "err",
                     built.Err());
      }
    });
    // Without matchers, because building them failed, the answer is false.
    return matchers && matchers->Matches(labels);
  }

 private:
  // Both are mutable because `Matches` is const: the records are shared as the same object by all
  // who query.
  mutable std::once_flag wasAsked;
  mutable std::optional<labels::Matchers> matchers;
};

using Replica = replica::Replica<Held>;
using HeldPtr = Replica::RecordPtr;

Result<Replica::Records> Decode(std::string_view stream) {
  Replica::Records records;
  silencepb::State state = TRY(silencepb::DecodeState(stream));
  for (auto& [id, silence] : state) {
    // Must come before the record is made, since a silence is not altered once it is in the store.
    silence.MoveLegacyComments();
    records.emplace(id, std::make_shared<Held>(std::move(silence)));
  }
  return records;
}

/// At the instants of its start and of its end a silence is active.
SilenceState StateOf(const silencepb::Silence& silence, const Time& now) {
  return now < silence.StartsAt ? SilenceState::Pending
         : now > silence.EndsAt ? SilenceState::Expired
                                : SilenceState::Active;
}

/// Whether a silence can take the new version in place, without a change to what it has muted already.
bool CanUpdate(const silencepb::Silence& previous, const silencepb::Silence& next, const Time& now) {
  // With other matchers the silence would seem to have muted other alerts in the past, so the edit
  // must become a new silence.
  if (previous.Matchers != next.Matchers) {
    return false;
  }
  switch (StateOf(previous, now)) {
    case SilenceState::Active:
      // Starts are compared in whole seconds, so a start that moves from 12:00:00.0 to 12:00:00.5
      // counts as the same. The end may be moved, but not to before the present.
      return next.StartsAt.Unix() == previous.StartsAt.Unix() && next.EndsAt >= now;
    case SilenceState::Pending:
      // A silence that hasn't begun has muted nothing, so its start is free, as long as it doesn't
      // move into the past.
      return next.StartsAt >= now;
    case SilenceState::Expired:
      return false;
  }
  return false;
}

// Returns the matchers that it had to build for the check, so that `Set` can store them and no
// pattern is compiled again for the first alert.
Result<labels::Matchers> ValidateMatchers(const silencepb::Silence& silence, const MatcherCheck& check) {
  if (silence.Matchers.empty()) {
    return errors::New("at least one matcher required");
  }
  labels::Matchers all;
  // Stays true while each matcher so far is positive and accepts an empty value. `a=""` with
  // `b=~"x*"` leaves it true and is refused, since alerts that have neither label would match. One
  // negative matcher is enough to clear it, whatever its value.
  bool matchesEmpty = true;
  for (size_t i = 0; i < silence.Matchers.size(); ++i) {
    const silencepb::Matcher& matcher = silence.Matchers[i];
    const auto invalid = [i](const Error& error) { return errors::Format("invalid label matcher %d: %w", i, error); };
    TRY_OR(check(matcher), invalid(error));
    // Building can fail after the check has passed: the pattern `\Qabc)` compiles alone, but not
    // between the anchors that the matcher puts around it.
    all.push_back(TRY_OR(BuildMatcher(matcher), invalid(error)));
    const bool isPositive = matcher.Type == MatcherType::EQUAL || matcher.Type == MatcherType::REGEXP;
    matchesEmpty &= isPositive && all.back().Matches("");
  }
  if (matchesEmpty) {
    return errors::New("at least one matcher must not match the empty string");
  }
  return all;
}

// `Set` calls this after it has raised the start of a new silence to the present. So one without a
// start passes as starting now, and one that lies wholly in the past fails because its end comes
// before that start. An end equal to the start is accepted.
Result<> ValidateTimes(const silencepb::Silence& silence) {
  if (silence.StartsAt.IsZero()) {
    return errors::New("invalid zero start timestamp");
  }
  if (silence.EndsAt.IsZero()) {
    return errors::New("invalid zero end timestamp");
  }
  if (silence.EndsAt < silence.StartsAt) {
    return errors::New("end time must not be before start time");
  }
  return {};
}

struct Metrics {
  explicit Metrics(prom::Registry& registry)
      : GCDuration(registry.Add<prom::Summary>({.Name = "alertmanager_silences_gc_duration_seconds",
                                                .Help = "Duration of the last silence garbage collection cycle."})),
        SnapshotDuration(registry.Add<prom::Summary>({.Name = "alertmanager_silences_snapshot_duration_seconds",
                                                      .Help = "Duration of the last silence snapshot."})),
        SnapshotSize(registry.Add<prom::Gauge>({.Name = "alertmanager_silences_snapshot_size_bytes",
                                                .Help = "Size of the last silence snapshot in bytes."})),
        Queries(registry.Add<prom::Counter>(
            {.Name = "alertmanager_silences_queries_total", .Help = "How many silence queries were received."})),
        QueryDuration(registry.Add<prom::Histogram>(
            {.Name = "alertmanager_silences_query_duration_seconds", .Help = "Duration of silence query evaluation."})),
        PropagatedMessages(registry.Add<prom::Counter>(
            {.Name = "alertmanager_silences_gossip_messages_propagated_total",
             .Help = "Number of received gossip messages that have been further gossiped."})) {
    // No query can fail, but those who watch the system know this name.
    registry.Add<prom::Counter>({.Name = "alertmanager_silences_query_errors_total",
                                 .Help = "How many silence received queries did not succeed."});
  }

  prom::Summary& GCDuration;
  prom::Summary& SnapshotDuration;
  prom::Gauge& SnapshotSize;
  prom::Counter& Queries;
  prom::Histogram& QueryDuration;
  prom::Counter& PropagatedMessages;
};

}  // namespace

Result<> ValidateMatcher(const silencepb::Matcher& matcher) {
  if (!prom::IsLabelName(matcher.Name)) {
    return errors::Format("invalid label name %q", matcher.Name);
  }
  switch (matcher.Type) {
    case MatcherType::EQUAL:
    case MatcherType::NOT_EQUAL:
      return text::IsValidUtf8(matcher.Pattern) ? Result<>()
                                                : errors::Format("invalid label value %q", matcher.Pattern);
    case MatcherType::REGEXP:
    case MatcherType::NOT_REGEXP:
      // Compiled only to see whether it can be; the result is dropped.
      TRY_OR(regex::Regex::Compile(matcher.Pattern),
             errors::Format("invalid regular expression %q: %w", matcher.Pattern, error));
      return {};
  }
  return errors::Format("unknown matcher type %q", silencepb::String(matcher.Type));
}

// What the threads share. `Mutex` guards `Records`: queries, counts and marshalling take it in
// shared mode, changes and collection take it alone. `Prepare`, `PrepareEnd` and `Commit` don't
// lock; their callers hold the lock, and pass the same `now` to them, so that one operation sees
// one time.
struct Silences::Core {
  /// A version of a silence that can't be refused any more.
  struct Change {
    HeldPtr Silence;
    std::string Message;
  };

  Core(Silences::Options options, const logging::Logger& logger, prom::Registry& registry, tasks::Clock& clock)
      : Options(std::move(options)),
        Logger(logger),
        Clock(clock),
        Metrics(registry),
        Gauges(registry, {.Name = "alertmanager_silences", .Help = "How many silences by state."},
               {{"active", [this] { return Count(SilenceState::Active); }},
                {"pending", [this] { return Count(SilenceState::Pending); }},
                {"expired", [this] { return Count(SilenceState::Expired); }}}) {}

  Time Now() const { return Clock.Now().UTC(); }

  // Takes the lock itself, so it must not be called by a thread that holds it. States depend on
  // the clock, so they are counted afresh instead of being tracked.
  size_t Count(SilenceState state) {
    const std::shared_lock lock(Mutex);
    const Time now = Now();
    return std::ranges::count_if(Records.All(),
                                 [&](const auto& entry) { return StateOf(*entry.second->Silence, now) == state; });
  }

  /// `previous` is the version that it replaces, or null. A peer's clock may have run ahead when that was written; the
  /// new version must be later all the same, or nobody would take it.
  Result<Change> Prepare(silencepb::Silence silence, std::optional<labels::Matchers> matchers, const Held* previous,
                         const Time& now) const {
    // If a peer whose clock is ahead wrote the previous version at 13:00 and it is 12:00 here, the
    // new one is dated 13:00 plus a nanosecond.
    silence.UpdatedAt = previous != nullptr ? std::max(now, previous->ChangedAt() + 1ns) : now;
    // With a retention of one hour, a silence that ends at 14:00 may be removed from 15:00 on.
    const Time expiry = silence.EndsAt + Options.Retention;
    const auto held =
        std::make_shared<Held>(silencepb::MeshSilence{std::move(silence), expiry, {}}, std::move(matchers));
    // This can fail, for instance on an expiry beyond the year 9999. That is why it is done here,
    // before the store is touched, and the message travels with the change.
    std::string message = TRY(silencepb::MarshalMeshSilence(*held));
    return Change{held, std::move(message)};
  }

  /// Unlike other changes this one is not validated: a silence that came with a fault can be ended too.
  Result<Change> PrepareEnd(const Held& held, const Time& now) const {
    silencepb::Silence ended = *held.Silence;
    // A pending silence would otherwise end before it starts. Ended at 12:00, one planned for
    // 13:00 to 14:00 lasts from 12:00 to 12:00.
    ended.StartsAt = std::min(ended.StartsAt, now);
    ended.EndsAt = now;
    // Passes no matchers, so the new record builds its own if it is ever asked to match. An ended
    // silence seldom is.
    return Prepare(std::move(ended), {}, &held, now);
  }

  void Commit(Change change, const Time& now) {
    // A copy, because the record that holds the id is moved away in the next line.
    const std::string id = change.Silence->Silence->Id;
    Records.TakeIn(id, std::move(change.Silence), now);
    // Raised while the lock is still held, so no query can pair the new silences with the old
    // number.
    ++Version;
    Records.Broadcast(std::move(change.Message));
    Maintenance.NoteChange();
  }

  const Silences::Options Options;
  const logging::Logger& Logger;
  tasks::Clock& Clock;
  silence::Metrics Metrics;

  std::shared_mutex Mutex;
  Replica Records;
  // Atomic because `Silences::Version` reads it without the lock.
  std::atomic<int64_t> Version = 0;

  const types::StateGauges Gauges;
  // Declared last and so destroyed first, while the records and the lock that its work uses still
  // exist.
  replica::Maintenance Maintenance{Logger, logging::Level::Info, StoringDelay, Clock};
};

Result<std::unique_ptr<Silences>> Silences::New(Options options, const logging::Logger& logger,
                                                prom::Registry& registry, tasks::Clock& clock) {
  // A failure comes before the metrics are registered, so that another attempt may follow.
  Replica::Records loaded = TRY(Decode(TRY(replica::ReadSnapshot(options.SnapshotFile))));
  auto core = std::make_unique<Core>(std::move(options), logger, registry, clock);
  // Loaded silences count as one change. Zero is left to a store that has never held a silence,
  // which a caller needn't query.
  core->Version = loaded.empty() ? 0 : 1;
  core->Records.Replace(std::move(loaded));
  return std::unique_ptr<Silences>(new Silences(std::move(core)));
}

Silences::Silences(std::unique_ptr<Core> core) : core(std::move(core)) {}

Silences::~Silences() = default;

Result<std::string> Silences::Set(silencepb::Silence silence) {
  // Patterns may take their time to compile, and every notification needs the lock.
  Result<labels::Matchers> matchers = ValidateMatchers(silence, core->Options.CheckMatcher);
  const std::lock_guard lock(core->Mutex);
  const Time now = core->Now();
  HeldPtr previous;
  if (!silence.Id.empty()) {
    previous = core->Records.Find(silence.Id);
    if (!previous) {
      // Comes before the matchers' error is reported, so an unknown id is named even if the
      // silence is invalid as well.
      return ErrNotFound;
    }
  }
  const bool staysInPlace = previous && CanUpdate(*previous->Silence, silence, now);
  if (!staysInPlace) {
    // The caller gets this new id back; the one that was sent stays with the ended silence.
    silence.Id = crypto::NewUuid();
    silence.StartsAt = std::max(silence.StartsAt, now);
  }
  TRY_OR(matchers.Status(), errors::Format("silence invalid: %w", error));
  TRY_OR(ValidateTimes(silence), errors::Format("silence invalid: %w", error));
  std::string id = silence.Id;
  // Everything that can refuse the new version happens before the previous one is ended, so a
  // failure leaves that one in force. A new silence has no predecessor here, even if it replaces
  // another, since its id is its own.
  Core::Change change =
      TRY(core->Prepare(std::move(silence), std::move(matchers).Take(), staysInPlace ? previous.get() : nullptr, now));

  // One that has expired needs no end: editing it just creates a new silence.
  if (previous && !staysInPlace && StateOf(*previous->Silence, now) != SilenceState::Expired) {
    // Both commits happen under one lock with the same `now`. The old silence still counts as
    // active at that instant and the new one already does, so no query finds a gap between them.
    core->Commit(TRY_OR(core->PrepareEnd(*previous, now), errors::Format("expire previous silence: %w", error)), now);
  }
  core->Commit(std::move(change), now);
  return id;
}

Result<> Silences::Expire(std::string_view id) {
  const std::lock_guard lock(core->Mutex);
  const HeldPtr held = core->Records.Find(id);
  if (!held) {
    return ErrNotFound;
  }
  const Time now = core->Now();
  // Leaves an expired silence alone, so that no needless message goes to the peers. A pending one
  // is ended like an active one.
  if (StateOf(*held->Silence, now) != SilenceState::Expired) {
    core->Commit(TRY(core->PrepareEnd(*held, now)), now);
  }
  return {};
}

Silences::Answer Silences::Query(const silence::Query& query) const {
  core->Metrics.Queries.Inc();
  const Instant start = core->Clock.Monotonic();
  Answer answer;
  {
    const std::shared_lock lock(core->Mutex);
    const Time now = core->Now();
    const auto consider = [&](const HeldPtr& held) {
      const silencepb::Silence& silence = *held->Silence;
      // The state is compared first because it is cheap: a query for active silences never
      // compiles the patterns of expired ones.
      if ((query.States.empty() || std::ranges::find(query.States, StateOf(silence, now)) != query.States.end()) &&
          (query.Matches == nullptr || held->Matches(*query.Matches, core->Logger))) {
        // The pointer leads to the silence but shares ownership of the whole record. So an answer
        // stays valid after the silence is replaced or removed.
        answer.Silences.emplace_back(held, &silence);
      }
    };
    if (query.IDs) {
      // Unknown ids are skipped without an error, and an id that is given twice yields its silence
      // twice.
      for (const std::string& id : *query.IDs) {
        if (const HeldPtr held = core->Records.Find(id)) {
          consider(held);
        }
      }
    } else {
      for (const auto& [id, held] : core->Records.All()) {
        consider(held);
      }
    }
    // Read under the same lock as the records, so the number belongs to exactly this list.
    answer.Version = core->Version;
  }
  core->Metrics.QueryDuration.Observe(core->Clock.Since(start) / 1.0s);
  return answer;
}

Result<Silences::SilencePtr> Silences::QueryOne(const silence::Query& query) const {
  const Answer answer = Query(query);
  if (answer.Silences.empty()) {
    return ErrNotFound;
  }
  return answer.Silences.front();
}

// Takes no lock, so that it stays cheap to ask for each alert. A change may follow at once;
// compare it with the `Version` of an earlier answer.
int64_t Silences::Version() const {
  return core->Version;
}

// Neither raises the version nor asks for a snapshot. Fails if a record has no expiry time.
Result<size_t> Silences::GC() {
  const Instant start = core->Clock.Monotonic();
  std::unique_lock lock(core->Mutex);
  const Result<size_t> removed = core->Records.RemoveExpired(core->Now());
  lock.unlock();
  core->Metrics.GCDuration.Observe(core->Clock.Since(start) / 1.0s);
  return removed;
}

Result<std::string> Silences::MarshalBinary() const {
  const std::shared_lock lock(core->Mutex);
  return core->Records.Marshal();
}

Result<> Silences::Merge(std::string_view bytes) {
  // Decoded before the lock is taken, so a long message holds nobody up, and a broken one changes
  // nothing.
  const Replica::Records received = TRY(Decode(bytes));
  const std::lock_guard lock(core->Mutex);
  // The function runs under the lock for what is passed on to further peers, which can be less
  // than what is taken in.
  const size_t taken = core->Records.Merge(received, bytes, core->Now(), [this](const Held& silence) {
    core->Metrics.PropagatedMessages.Inc();
    core->Logger.Debug("Gossiping new silence", "silence", static_cast<const silencepb::MeshSilence&>(silence));
  });
  // A message that brings nothing new leaves the version alone, so repeated gossip causes no
  // further queries or snapshots.
  if (taken > 0) {
    core->Version += taken;
    core->Maintenance.NoteChange();
  }
  return {};
}

void Silences::SetBroadcast(std::function<void(std::string)> broadcast) {
  // `Commit` calls the function under this lock, so it can't be swapped in the middle of a change.
  const std::lock_guard lock(core->Mutex);
  core->Records.Broadcast = std::move(broadcast);
}

void Silences::StartMaintenance(Duration interval, MaintenanceFunc work) {
  if (!work) {
    work = [this](const Context&) -> Result<size_t> {
      // If this fails, the work ends here and the snapshot file is not written.
      TRY(GC());
      const Instant start = core->Clock.Monotonic();
      const size_t size = TRY(replica::WriteSnapshot(core->Options.SnapshotFile, *this));
      core->Metrics.SnapshotDuration.Observe(core->Clock.Since(start) / 1.0s);
      return size;
    };
  }
  core->Maintenance.Start(interval, [this, work = std::move(work)](const Context& ctx) {
    Result<size_t> size = work(ctx);
    // Failed work shows as a size of zero, while its error still goes to the maintenance.
    core->Metrics.SnapshotSize.Set(static_cast<double>(size.Or(0)));
    return size;
  });
}

void Silences::StopMaintenance(const Context& ctx) {
  core->Maintenance.Stop(ctx);
}

}  // namespace lumeris::alertmanager::silence
