#pragma once

#include <atomic>
#include <deque>
#include <map>
#include <mutex>

#include "base/logging/throttle.h"
#include "base/tasks/group.h"
#include "base/tasks/mutex.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/state/state.h"

// clang-format off
namespace lumeris {
namespace annotations { class Repository; struct Item; }
namespace dashboards { class DashboardService; }
}  // namespace lumeris
// clang-format on

namespace lumeris::ngalert::state {

/// An alert's change from one state or reason to another.
struct Change {
  models::AlertRulePtr Rule;
  data::Labels Labels;
  Time At;
  InstanceStateAndReason New;
  InstanceStateAndReason Previous;
};

/// Writes an annotation for each change, after a while. Few tasks write them all, so that ten thousand rules may change
/// together. While the database is away, the changes wait. Safe to use from any thread.
///
/// Of several servers that see the same changes, the first in line writes them. Each of the others gives those before
/// it some seconds, and then writes what is missing.
class ChangeLog {
 public:
  struct Dependencies {
    dashboards::DashboardService& DashboardService;
    annotations::Repository& AnnotationsRepo;
    tasks::Clock& Clock;
    const log::Logger& Logger;
    std::function<int()> Position;  ///< This server's place in that line, from 0.
  };

  explicit ChangeLog(const Dependencies& dependencies) : dependencies(dependencies) {}

  /// Writes what still waits, unless that takes long.
  ~ChangeLog();

  /// Doesn't wait. When too many changes wait already, this one is only logged.
  void Add(Change change);

 private:
  struct Entry : Change {
    Instant AddedAt;
    int Position;  ///< When it was added. A server that was before this one may have written it, and gone since.
    Instant TriedAt = Instant::min();  ///< When a try had failed. It may have stored the change all the same.
  };

  /// The texts of all annotations of a moment, which its changes share for a second.
  struct Reading;

  Result<> WriteAll(const Context& ctx);
  Result<> WriteWithRetries(const Context& ctx, Entry& entry);
  /// While the disk is full, one writer tries again and again. The others wait for it.
  Result<> WriteWhenThereIsRoom(const Context& ctx, Entry& entry);
  /// Fails only if the database does.
  Result<> Write(const Context& ctx, const Entry& entry);
  Result<> Save(const Context& ctx, const models::AlertRule& rule, annotations::Item item) const;

  /// Waits until the servers before this one have had their time, and returns whether the annotation is stored by then.
  Result<bool> IsStored(const Context& ctx, const Entry& entry, const annotations::Item& item);
  /// Looks for the annotation among those that were read at `since` or later.
  Result<bool> Look(const Context& ctx, const annotations::Item& item, Instant since);
  /// Returns when the database answers, or false if it doesn't and the server stops.
  bool AwaitDatabase(const Context& ctx);
  /// A database that took long to answer was away until now.
  void NoteAnswer(Instant askedAt);

  const Dependencies dependencies;
  std::mutex mutex;
  std::deque<Entry> waiting;
  int writers = 0;

  std::mutex readingsMutex;
  std::map<std::pair<int64_t, int64_t>, std::shared_ptr<Reading>> readings;  ///< By organisation and time.

  /// When the database was last back after it had been away. Until then, no server could write.
  std::atomic<Instant> backSince = Instant::min();
  tasks::Mutex roomMutex;  ///< Held by the writer that tries whether a full disk has room.
  logging::Throttle fullDisks;
  const CancelScope pauses = Context().WithCancel();  ///< Ends when the server stops.
  tasks::Group group{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::ngalert::state
