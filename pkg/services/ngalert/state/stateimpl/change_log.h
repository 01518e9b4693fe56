#pragma once

#include <deque>
#include <mutex>

#include "base/tasks/group.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/state/state.h"

// clang-format off
namespace lumeris {
namespace annotations { class Repository; }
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
/// together. Safe to use from any thread.
class ChangeLog {
 public:
  struct Dependencies {
    dashboards::DashboardService& DashboardService;
    annotations::Repository& AnnotationsRepo;
    tasks::Clock& Clock;
    const log::Logger& Logger;
  };

  explicit ChangeLog(const Dependencies& dependencies) : dependencies(dependencies) {}

  /// Writes what still waits, unless that takes long.
  ~ChangeLog();

  /// Doesn't wait. When too many changes wait already, this one is only logged.
  void Add(Change change);

 private:
  Result<> WriteAll(const Context& ctx);
  void Write(const Context& ctx, const Change& change) const;

  const Dependencies dependencies;
  std::mutex mutex;
  std::deque<Change> waiting;
  int writers = 0;
  tasks::Group group{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::ngalert::state
