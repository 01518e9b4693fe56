#include "alertmanager/nflog/notification_log.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>

#include "alertmanager/replica/maintenance.h"
#include "alertmanager/replica/replica.h"
#include "alertmanager/replica/snapshot.h"

namespace lumeris::alertmanager::nflog {
namespace {

/// From a change until it is stored. A server that is killed before that forgets whom it has just notified, and after
/// its restart may never notify them that the alert is resolved.
constexpr Duration StoringDelay = 500ms;

/// Storing writes the whole log, which can be large and change all the time.
constexpr Duration LongestPause = 20s;

/// An entry in the log. It has an `Entry`, and that has a `Receiver`.
struct Held : nflogpb::MeshEntry {
  using Stored = nflogpb::MeshEntry;

  const Time& ChangedAt() const { return Entry->Timestamp; }
};

using Replica = replica::Replica<Held>;

std::string StateKey(std::string_view groupKey, const nflogpb::Receiver& receiver) {
  return text::Format("%s:%s/%s/%d", groupKey, receiver.GroupName, receiver.Integration, receiver.Idx);
}

/// Fails as a whole. Of several entries with one key the last holds.
Result<Replica::Records> Decode(std::string_view stream) {
  Replica::Records records;
  protobuf::StreamReader reader(stream);
  while (std::optional<nflogpb::MeshEntry> entry = TRY(reader.Next<nflogpb::MeshEntry>())) {
    if (!entry->Entry || !entry->Entry->Receiver) {
      return ErrStateInvalid;
    }
    std::string key = StateKey(AsText(entry->Entry->GroupKey), *entry->Entry->Receiver);
    records.insert_or_assign(std::move(key), std::make_shared<Held>(std::move(*entry)));
  }
  return records;
}

}  // namespace

struct NotificationLog::Core {
  Time Now() const { return Clock.Now().UTC(); }

  /// The timestamp also says which version is the latest, so after a clock was ahead it lies in the future.
  Time SentAt(const Held& entry) const {
    return entry.ChangedAt() <= Now() ? entry.ChangedAt() : entry.ExpiresAt - Options.Retention;
  }

  /// Stores the latest entry of a group, and sends it to the other instances. To be called under the lock.
  Result<> Note(Held entry) {
    const std::string key = StateKey(AsText(entry.Entry->GroupKey), *entry.Entry->Receiver);
    const auto latest = std::make_shared<Held>(std::move(entry));
    std::string change;
    TRY(protobuf::AppendToStream<nflogpb::MeshEntry>(change, *latest));
    Records.TakeIn(key, latest, Now());
    Records.Broadcast(std::move(change));
    Maintenance.NoteChange();
    return {};
  }

  const NotificationLog::Options Options;
  const logging::Logger& Logger;
  tasks::Clock& Clock;

  std::shared_mutex Mutex;
  Replica Records;

  replica::Maintenance Maintenance{Logger, logging::Level::Error, StoringDelay, Clock, LongestPause};
};

Result<std::unique_ptr<NotificationLog>> NotificationLog::New(Options options, const logging::Logger& logger,
                                                              tasks::Clock& clock) {
  Replica::Records loaded = TRY(Decode(TRY(replica::ReadSnapshot(options.SnapshotFile))));
  auto core = std::make_unique<Core>(std::move(options), logger, clock);
  core->Records.Replace(std::move(loaded));
  return std::unique_ptr<NotificationLog>(new NotificationLog(std::move(core)));
}

NotificationLog::NotificationLog(std::unique_ptr<Core> core) : core(std::move(core)) {}

NotificationLog::~NotificationLog() = default;

Result<> NotificationLog::Log(const nflogpb::Receiver& receiver, std::string_view groupKey,
                              std::vector<uint64_t> firing, std::vector<uint64_t> resolved) {
  const Time now = core->Now();
  const std::lock_guard lock(core->Mutex);
  // A clock may have run ahead when the latest entry was made. The new one must be later all the same, or nobody would
  // take it.
  const Replica::RecordPtr latest = core->Records.Find(StateKey(groupKey, receiver));
  const Time timestamp = latest ? std::max(now, latest->ChangedAt() + 1ns) : now;
  return core->Note({{
      .Entry = nflogpb::Entry{.GroupKey = ToBytes(groupKey),
                              .Receiver = receiver,
                              .Timestamp = timestamp,
                              .FiringAlerts = std::move(firing),
                              .ResolvedAlerts = std::move(resolved)},
      .ExpiresAt = now + core->Options.Retention,
  }});
}

Result<> NotificationLog::LogResolved(const nflogpb::Receiver& receiver, std::string_view groupKey, const Time& sent,
                                      const std::vector<uint64_t>& resolved) {
  const std::unordered_set<uint64_t> gone(resolved.begin(), resolved.end());
  const std::lock_guard lock(core->Mutex);
  const Replica::RecordPtr latest = core->Records.Find(StateKey(groupKey, receiver));
  if (!latest || core->SentAt(*latest) != sent) {
    return {};
  }
  Held noted = *latest;
  std::erase_if(noted.Entry->FiringAlerts, [&](uint64_t alert) { return gone.contains(alert); });
  noted.Entry->ResolvedAlerts.insert(noted.Entry->ResolvedAlerts.end(), resolved.begin(), resolved.end());
  noted.Entry->Timestamp = latest->ChangedAt() + 1ns;
  noted.ExpiresAt = std::min(sent, core->Now()) + core->Options.Retention;
  return core->Note(std::move(noted));
}

Result<std::shared_ptr<const nflogpb::Entry>> NotificationLog::Query(const nflogpb::Receiver& receiver,
                                                                     std::string_view groupKey) const {
  const std::string key = StateKey(groupKey, receiver);
  std::shared_lock lock(core->Mutex);
  const Replica::RecordPtr latest = core->Records.Find(key);
  lock.unlock();
  if (!latest) {
    return ErrEntryNotFound;
  }
  auto entry = std::make_shared<nflogpb::Entry>(*latest->Entry);
  entry->Timestamp = core->SentAt(*latest);
  return std::shared_ptr<const nflogpb::Entry>(std::move(entry));
}

std::unordered_set<uint64_t> NotificationLog::Firing() const {
  std::unordered_set<uint64_t> firing;
  const std::shared_lock lock(core->Mutex);
  for (const auto& [key, latest] : core->Records.All()) {
    firing.insert(latest->Entry->FiringAlerts.begin(), latest->Entry->FiringAlerts.end());
  }
  return firing;
}

Result<size_t> NotificationLog::GC() {
  const std::lock_guard lock(core->Mutex);
  return core->Records.RemoveExpired(core->Now());
}

Result<std::string> NotificationLog::MarshalBinary() const {
  const std::shared_lock lock(core->Mutex);
  return core->Records.Marshal();
}

Result<> NotificationLog::Merge(std::string_view bytes) {
  const Replica::Records received = TRY(Decode(bytes));
  const std::lock_guard lock(core->Mutex);
  const size_t taken = core->Records.Merge(received, bytes, core->Now(), [this](const Held& entry) {
    core->Logger.Debug("gossiping new entry", "entry", static_cast<const nflogpb::MeshEntry&>(entry));
  });
  if (taken > 0) {
    core->Maintenance.NoteChange();
  }
  return {};
}

void NotificationLog::SetBroadcast(std::function<void(std::string)> broadcast) {
  const std::lock_guard lock(core->Mutex);
  core->Records.Broadcast = std::move(broadcast);
}

void NotificationLog::StartMaintenance(Duration interval, MaintenanceFunc work) {
  core->Maintenance.Start(
      interval, work ? std::move(work) : [this](const Context&) -> Result<size_t> {
        TRY(GC());
        return replica::WriteSnapshot(core->Options.SnapshotFile, *this);
      });
}

void NotificationLog::StopMaintenance(const Context& ctx) {
  core->Maintenance.Stop(ctx);
}

}  // namespace lumeris::alertmanager::nflog
