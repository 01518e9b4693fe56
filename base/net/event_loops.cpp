#include "base/net/event_loops.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <unordered_map>

#include "base/errors/guard.h"
#include "base/net/poller.h"
#include "base/os/bell.h"
#include "base/tasks/activity.h"
#include "base/tasks/group.h"
#include "base/tasks/thread.h"
#include "base/tasks/wait.h"

namespace lumeris::net {

/// Looks at the loops every millisecond while any of them has work, and sleeps otherwise.
class Watchdog {
 public:
  void Start(std::vector<EventLoop*> loops);
  void Stop();

  /// A loop calls this after it has begun a turn.
  void Rouse() {
    if (asleep && asleep.exchange(false)) {
      const std::lock_guard lock(mutex);
      roused.notify_one();
    }
  }

 private:
  void Patrol(const std::vector<EventLoop*>& loops);

  std::atomic<bool> asleep = false;
  std::mutex mutex;
  std::condition_variable roused;
  bool stopping = false;
  tasks::Group task;
};

/// Who leads is settled by one counter. It is odd during a turn, that is while the leader runs a watcher, and whoever
/// makes it even again decides: the leader itself goes on leading, anybody else leaves the loop to the first thread
/// that is free. That is a new one, or the old leader: on a busy machine its turn may be over before the new one has
/// woken.
class EventLoop : public std::enable_shared_from_this<EventLoop> {
 public:
  static Result<std::shared_ptr<EventLoop>> Start(Watchdog& watchdog) {
    Poller poller = TRY(Poller::Open());
    os::Bell bell = TRY(os::Bell::Make());
    TRY(poller.Watch(bell.GetDescriptor(), Poller::Input, BellToken));
    return std::make_shared<EventLoop>(watchdog, std::move(poller), std::move(bell));
  }

  EventLoop(Watchdog& watchdog, Poller poller, os::Bell bell)
      : watchdog(watchdog), poller(std::move(poller)), bell(std::move(bell)) {
    CallSuccessor();
  }

  void Stop() {
    stopping = true;
    bell.Ring();
    leaders.Wait().Ignore();
  }

  /// Releases the watchers, after the stop. Those that others still hold keep the loop in memory.
  void LetGo() {
    std::unordered_map<uint64_t, std::shared_ptr<Watcher>> released;
    const std::lock_guard lock(mutex);
    released.swap(watchers);
  }

  Result<> Add(int descriptor, const std::shared_ptr<Watcher>& watcher) {
    const std::lock_guard lock(mutex);
    TRY(poller.Watch(descriptor, InputEvents, ++lastToken));
    watcher->token = lastToken;
    watcher->descriptor = descriptor;
    watcher->home = shared_from_this();
    watcher->loop = this;
    watchers.emplace(lastToken, watcher);
    return {};
  }

  Result<> Rewatch(const Watcher& watcher) {
    const uint32_t events = watcher.watchesForWritable ? InputEvents | Poller::Output : InputEvents;
    return poller.Watch(watcher.descriptor, events, watcher.token);
  }

  void Remove(const Watcher& watcher) {
    poller.Forget(watcher.descriptor);
    const std::lock_guard lock(mutex);
    watchers.erase(watcher.token);
  }

  void Wake(const Watcher& watcher) {
    if (stopping) {
      return;
    }
    const std::lock_guard lock(mutex);
    if (woken.empty()) {
      bell.Ring();
    }
    woken.push_back({.Token = watcher.token});
  }

  uint64_t CurrentTurn() const { return turns; }
  static bool IsRunning(uint64_t turn) { return turn % 2 == 1; }

  /// Takes the loop from the leader of that turn, unless the turn is over.
  void HandOn(uint64_t turn) {
    if (EndTurn(turn)) {
      vacant = true;
      CallSuccessor();
    }
  }

  /// Tries again when the system had no thread for a new leader, and returns whether that was so.
  bool FillVacancy() {
    const bool lacksThread = vacant && !successorIsComing;
    if (lacksThread) {
      CallSuccessor();
    }
    return lacksThread;
  }

 private:
  static constexpr uint64_t BellToken = 0;
  static constexpr uint32_t InputEvents = Poller::Input | Poller::Changes;

  /// Hands the loop on when its thread is about to wait.
  class Turn final : tasks::WaitObserver {
   public:
    explicit Turn(EventLoop& loop) : loop(loop), number(++loop.turns), outer(tasks::ObserveWaits(this)) {}
    Turn(const Turn&) = delete;
    ~Turn() { tasks::ObserveWaits(outer); }

    /// Whether this thread is still the leader.
    bool End() { return loop.EndTurn(number); }

   private:
    void AboutToWait() override { loop.HandOn(number); }

    EventLoop& loop;
    const uint64_t number;
    tasks::WaitObserver* const outer;
  };

  bool EndTurn(uint64_t turn) { return turns.compare_exchange_strong(turn, turn + 1); }

  /// Wakes a thread that leads the loop, if nobody does by then.
  void CallSuccessor() {
    if (successorIsComing.exchange(true)) {
      return;
    }
    const auto succeed = [this](const Context&) -> Result<> {
      successorIsComing = false;
      for (bool leads = TakeLead(); leads && !stopping; leads = Dispatch(NextEvent())) {
      }
      return {};
    };
    if (!leaders.Start(succeed)) {
      successorIsComing = false;
      watchdog.Rouse();
    }
  }

  bool TakeLead() { return vacant.exchange(false); }

  Poller::Event NextEvent() {
    while (dispatched == events.size()) {
      events.clear();
      dispatched = 0;
      poller.WaitInto(events);
    }
    return events[dispatched++];
  }

  /// Returns whether this thread leads the loop afterwards.
  bool Dispatch(Poller::Event event) {
    if (event.Token == BellToken) {
      QueueWoken();
      return true;
    }
    std::shared_ptr<Watcher> watcher = Find(event.Token);
    if (!watcher) {
      return true;
    }
    const tasks::Activity running(tasks::Activity::Kind::Task, "turn of an event loop");
    Turn turn(*this);
    watchdog.Rouse();
    if (event.PeerHasLeft) {
      watcher->OnPeerClosed();
    }
    watcher->Notify();
    watcher.reset();  // Its destructor belongs to the turn.
    return turn.End() || TakeLead();
  }

  void QueueWoken() {
    const std::lock_guard lock(mutex);
    bell.Silence();
    events.insert(events.end(), woken.begin(), woken.end());
    woken.clear();
  }

  // Events name watchers by token, because one may have gone while its event was queued.
  std::shared_ptr<Watcher> Find(uint64_t token) {
    const std::lock_guard lock(mutex);
    const auto found = watchers.find(token);
    return found != watchers.end() ? found->second : nullptr;
  }

  Watchdog& watchdog;
  const Poller poller;
  const os::Bell bell;
  std::atomic<uint64_t> turns = 0;
  std::atomic<bool> vacant = true;
  std::atomic<bool> successorIsComing = false;
  std::atomic<bool> stopping = false;

  // `events` and `dispatched` belong to the leader, and pass to the next one.
  std::vector<Poller::Event> events;
  size_t dispatched = 0;

  std::mutex mutex;
  std::vector<Poller::Event> woken;
  uint64_t lastToken = BellToken;
  std::unordered_map<uint64_t, std::shared_ptr<Watcher>> watchers;

  tasks::Group leaders{Context::Background(), tasks::Group::OnFailure::KeepGoing};
};

void Watchdog::Start(std::vector<EventLoop*> loops) {
  task.Start([this, loops = std::move(loops)](const Context&) -> Result<> {
    Patrol(loops);
    return {};
  });
}

void Watchdog::Stop() {
  {
    const std::lock_guard lock(mutex);
    stopping = true;
    roused.notify_one();
  }
  task.Wait().Ignore();
}

void Watchdog::Patrol(const std::vector<EventLoop*>& loops) {
  constexpr Duration Round = 1ms;
  constexpr int QuietRoundsBeforeSleep = 5;

  std::vector<uint64_t> seen(loops.size());
  const auto inspect = [&] {
    bool anyWork = false;
    for (size_t i = 0; i < loops.size(); i++) {
      const uint64_t turn = loops[i]->CurrentTurn();
      if (turn == seen[i] && EventLoop::IsRunning(turn)) {
        loops[i]->HandOn(turn);
      }
      anyWork |= std::exchange(seen[i], turn) != turn;
      anyWork |= loops[i]->FillVacancy();
    }
    return anyWork;
  };

  std::unique_lock lock(mutex);
  for (int quietRounds = 0; !roused.wait_for(lock, Round, [&] { return stopping; });) {
    // Announced before the last look: a turn that begins now is either seen here or rouses us.
    asleep = ++quietRounds >= QuietRoundsBeforeSleep;
    lock.unlock();
    if (inspect()) {
      asleep = false;
      quietRounds = 0;
    }
    lock.lock();
    roused.wait(lock, [&] { return !asleep || stopping; });
  }
}

void Watcher::Wake() {
  if (EventLoop* home = loop) {
    home->Wake(*this);
  }
}

// Not wanted all the time, since a Unix socket would announce that it is writable whenever the peer reads.
void Watcher::WatchForWritable(bool wanted) {
  if (std::exchange(watchesForWritable, wanted) != wanted) {
    MUST(loop.load()->Rewatch(*this));
  }
}

void Watcher::StopWatching() {
  if (!stopped.exchange(true)) {
    loop.load()->Remove(*this);
  }
}

// The thread that finds no notice pending runs the watcher, and also for the notices that others leave meanwhile.
void Watcher::Notify() {
  if (notices++ > 0) {
    return;
  }
  for (uint32_t taken = 1; taken > 0 && !stopped; taken = notices -= taken) {
    if (const Result<> outcome = errors::Guard([this] { Advance(); }); !outcome) {
      tasks::LogIfCaught("Connection failed hard", outcome);
      StopWatching();
    }
  }
}

EventLoops::EventLoops() : watchdog(std::make_unique<Watchdog>()) {}

Result<std::unique_ptr<EventLoops>> EventLoops::Start(unsigned count) {
  if (count == 0) {
    count = std::max(1U, std::thread::hardware_concurrency() / 2);
  }
  std::unique_ptr<EventLoops> self(new EventLoops());
  std::vector<EventLoop*> started;
  while (started.size() < count) {
    self->loops.push_back(TRY(EventLoop::Start(*self->watchdog)));
    started.push_back(self->loops.back().get());
  }
  self->watchdog->Start(std::move(started));
  return self;
}

Result<EventLoops*> EventLoops::ForClients() {
  static std::mutex mutex;
  static EventLoops* loops = nullptr;
  const std::lock_guard lock(mutex);
  if (loops == nullptr) {
    loops = TRY(Start(1)).release();
  }
  return loops;
}

EventLoops::~EventLoops() {
  watchdog->Stop();
  for (const auto& loop : loops) {
    loop->Stop();
  }
  for (const auto& loop : loops) {
    loop->LetGo();
  }
}

Result<> EventLoops::Add(int descriptor, const std::shared_ptr<Watcher>& watcher) {
  return loops[added++ % loops.size()]->Add(descriptor, watcher);
}

}  // namespace lumeris::net
