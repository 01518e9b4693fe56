#include "base/tasks/then.h"

#include <memory>
#include <mutex>

#include "base/tasks/signal.h"
#include "base/tasks/sleeper.h"

namespace lumeris::tasks {
namespace {

/// Owns itself until it is over.
class Pause {
 public:
  Pause(const Context& ctx, Clock& clock, Then then)
      : ctx(ctx), then(std::move(then)), sleeper(clock, [this](const Context&) { End(); }) {}

  /// `wait` says what the sleeper waits for.
  void Begin(const std::function<void(Sleeper&)>& wait) {
    const std::lock_guard lock(beginning);
    wait(sleeper);
    end = ctx.OnDone([this] { sleeper.Wake(); });
  }

 private:
  void End() {
    std::unique_ptr<Pause> self(this);
    {
      const std::lock_guard begun(beginning);  // It may be woken before it is set up.
    }
    const Context waited = ctx;
    Then next = std::move(then);
    self.reset();
    next(waited.Check());
  }

  const Context ctx;
  Then then;
  std::mutex beginning;
  Sleeper sleeper;
  Subscription end;
};

}  // namespace

void SleepThen(const Context& ctx, Clock& clock, Duration duration, Then then) {
  (new Pause(ctx, clock, std::move(then)))->Begin([&](Sleeper& sleeper) { sleeper.WakeAfter(duration); });
}

void WaitThen(const Context& ctx, const Signal& signal, Then then) {
  (new Pause(ctx, Clock::System(), std::move(then)))->Begin([&](Sleeper& sleeper) { sleeper.WakeOn(signal); });
}

}  // namespace lumeris::tasks
