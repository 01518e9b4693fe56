#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/tasks/group.h"
#include "pkg/services/live/remotewrite/remotewrite.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::pipeline {

struct Endpoint;

/// What is on its way from outputs to remote endpoints. It gathers for 15 seconds and goes out in one request, or in
/// small ones after a time-out; what an endpoint doesn't take is tried again, together with what has come since. 16 MiB
/// may wait for an endpoint, then the oldest goes. Safe to use from any thread.
///
/// Outputs with the same owner, URL, user and settings share a writer, so that it outlives the building of new rules.
/// The newest output's password holds for all of them, and for what the endpoint has refused before. When the last
/// output is gone, what is left is sent once more, for which an endpoint has two seconds.
class Writers {
 public:
  explicit Writers(tasks::Clock& clock) : clock(clock) {}
  /// Waits for what is left. All outputs must be gone.
  ~Writers();

  // These return the function with which an output writes. It never waits, and sends nothing to an endpoint without a
  // URL.

  using WriteSeries = std::function<void(std::vector<remotewrite::TimeSeries>)>;
  /// Of each series, samples that lie no more than `sampleMilliseconds` after the last one sent are left out; 0 sends
  /// all.
  WriteSeries ForRemoteWrite(const std::string& owner, const Endpoint& endpoint, int64_t sampleMilliseconds);

  using WriteLine = std::function<void(const std::map<std::string, std::string>& labels, std::string_view line)>;
  WriteLine ForZephrinLog(const std::string& owner, const Endpoint& endpoint);

 private:
  template <class Writer, class... Settings>
  std::shared_ptr<Writer> Find(const std::string& owner, const Endpoint& endpoint, const Settings&... settings);

  tasks::Clock& clock;
  std::mutex mutex;
  std::map<std::vector<std::string>, std::weak_ptr<void>> writers;
  tasks::Group leaving{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::pipeline
