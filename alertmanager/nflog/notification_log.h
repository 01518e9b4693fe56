#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "alertmanager/cluster/cluster_peer.h"
#include "alertmanager/nflog/nflogpb/entry.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::alertmanager::nflog {

inline constexpr errors::Named ErrEntryNotFound{"not found"};
inline constexpr errors::Named ErrStateInvalid{"invalid state"};

/// Remembers for each group of alerts and each integration what was last sent, and when. Instances share it, so that
/// only one of them sends. Safe to use from any thread.
class NotificationLog final : public cluster::State {
 public:
  struct Options {
    std::string SnapshotFile;  ///< Read at once if it exists. May be empty.
    Duration Retention{};      ///< How long an entry is kept after its notification. The same on all instances.
  };

  /// `logger` and `clock` must outlive the log.
  static Result<std::unique_ptr<NotificationLog>> New(Options options, const logging::Logger& logger,
                                                      tasks::Clock& clock);
  ~NotificationLog() override;

  /// Notes a notification that was just sent. Alerts are given by their hashes.
  Result<> Log(const nflogpb::Receiver& receiver, std::string_view groupKey, std::vector<uint64_t> firing,
               std::vector<uint64_t> resolved);

  /// Notes alerts that were resolved without notification since the one that `Query` returned with the timestamp
  /// `sent`. Does nothing if there is a later notification. A `sent` in the future is corrected to now.
  Result<> LogResolved(const nflogpb::Receiver& receiver, std::string_view groupKey, const Time& sent,
                       const std::vector<uint64_t>& resolved);

  /// The latest notification of a group to an integration, or `ErrEntryNotFound`. Its timestamp says when it was sent.
  Result<std::shared_ptr<const nflogpb::Entry>> Query(const nflogpb::Receiver& receiver,
                                                      std::string_view groupKey) const;

  /// The hashes of all alerts that are firing by the latest entry of some group and integration.
  std::unordered_set<uint64_t> Firing() const;

  /// Removes expired entries, and returns how many.
  Result<size_t> GC();

  Result<std::string> MarshalBinary() const override;
  Result<> Merge(std::string_view bytes) override;

  /// Called with each change that other instances should have, under the log's lock: it must not call the log.
  void SetBroadcast(std::function<void(std::string)> broadcast);

  /// Returns the size of what it wrote, in bytes.
  using MaintenanceFunc = std::function<Result<size_t>(const Context&)>;

  /// Does `work` every `interval`, and half a second after a change, also one that another instance sent. Where the
  /// work takes long, changes wait for up to 20 seconds. Without `work`, it removes expired entries and writes the
  /// snapshot file.
  void StartMaintenance(Duration interval, MaintenanceFunc work = {});

  /// Does the work a last time, with this context, and returns when that is done.
  void StopMaintenance(const Context& ctx);

 private:
  struct Core;

  explicit NotificationLog(std::unique_ptr<Core> core);

  const std::unique_ptr<Core> core;
};

}  // namespace lumeris::alertmanager::nflog
