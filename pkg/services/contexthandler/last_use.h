#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <unordered_set>

#include "base/tasks/group.h"

// clang-format off
namespace lumeris {
namespace log { class Logger; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::contexthandler {

/// Writes down when API keys are used, in tasks of its own. The column holds whole seconds, so a key needs one write a
/// second however many requests present it. Safe to use from any thread.
class LastUseStamps {
 public:
  /// Stores the present time as the key's last use.
  using Update = std::function<Result<>(const Context&, int64_t keyID)>;

  LastUseStamps(const tasks::Clock& clock, Update update) : clock(clock), update(std::move(update)) {}

  /// Lets the writes that are under way finish.
  ~LastUseStamps() { writes.Wait().Ignore(); }

  /// Returns at once. A failure goes to `logger`, and the key's next use tries again.
  void Stamp(int64_t keyID, const log::Logger& logger);

 private:
  /// False when the key's stamp for this second is written or under way.
  bool Claim(int64_t keyID);
  void Release(int64_t keyID);
  void Write(const Context& ctx, int64_t keyID, const log::Logger& logger);

  const tasks::Clock& clock;
  const Update update;
  std::mutex mutex;
  int64_t second = 0;
  /// The keys that have been used in that second.
  std::unordered_set<int64_t> claimed;
  tasks::Group writes{Context::Background(), tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::contexthandler
