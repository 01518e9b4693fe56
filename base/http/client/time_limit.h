#pragma once

#include <atomic>
#include <string_view>

#include "base/context/context.h"
#include "base/tasks/clock.h"

namespace lumeris::http::client {

/// Bounds one stretch of a request's work, through a context that ends when the time has run out. Unlike a deadline it
/// can be started late, by another task, and lifted again. Usable from any thread.
class TimeLimit {
 public:
  /// A `limit` of zero is none. `message` is the text of the `TimeoutError`, a literal.
  TimeLimit(const Context& request, tasks::Clock& clock, Duration limit, std::string_view message);

  const Context& GetContext() const { return scope; }

  void Start();
  /// For good: a later start has no effect.
  void Lift();

  /// Ends the context for another reason than time.
  void Abandon(Error reason) const { scope.Cancel(std::move(reason)); }

  /// The real reason for the failure of something that ran under the context.
  Error Explain(const Error& failure) const;

 private:
  const Context request;
  const Duration limit;
  const CancelScope scope;
  std::atomic<bool> lifted = false;
  tasks::Timer timer;
};

}  // namespace lumeris::http::client
