#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/errors/guard.h"
#include "base/tasks/group.h"
#include "base/tasks/signal.h"

namespace lumeris::tasks {

/// Work that is done once, by the first who asks. Later callers wait for it and get the same outcome; an exception
/// that leaves the work becomes that outcome. Unlike with `std::call_once`, their wait ends with their context.
template <class T = void>
class Once {
 public:
  template <class Work>
  Result<T> Do(const Context& ctx, Work&& work) {
    if (claimed.exchange(true)) {
      TRY(done.Wait(ctx));
    } else {
      if (const Result<> guarded = errors::Guard([&] { outcome.emplace(work()); }); !guarded) {
        outcome.emplace(guarded.Err());
      }
      done.Set();
    }
    return *outcome;
  }

  /// Waits for the outcome of work that another task does.
  Result<T> Await(const Context& ctx) const {
    TRY(done.Wait(ctx));
    return *outcome;
  }

 private:
  std::atomic<bool> claimed = false;
  std::optional<Result<T>> outcome;
  Signal done;
};

/// Lets callers that want the same thing at the same time share one piece of work. Nothing is remembered afterwards.
/// All get the outcome of the first one's work, so that work should not end with the first one's context.
template <class T, class Key = std::string>
class SingleFlight {
 public:
  template <class Work>
  Result<T> Do(const Context& ctx, const Key& key, Work&& work) {
    return Fly(ctx, key, *Join(key).Flight, std::forward<Work>(work));
  }

  /// `Do` for work that must not be cut short: it becomes a task of `group`, with the group's context, and goes on when
  /// all its callers have left. `group` must be joined before this is destroyed.
  template <class Work>
  Result<T> DoInGroup(const Context& ctx, const Key& key, Group& group, const Work& work) {
    const auto [flight, isNew] = Join(key);
    if (isNew) {
      const auto fly = [this, key, flight, work](const Context& running) -> Result<> {
        Fly(running, key, *flight, [&] { return work(running); }).Ignore();
        return {};
      };
      if (!group.Start(fly)) {
        fly(group.GetContext()).Ignore();  // There is no thread to be had but this one.
      }
    }
    return flight->Await(ctx);
  }

  /// `Do` for work that runs under its caller's own context. When that caller gives up, the others don't fail with it:
  /// the next of them begins the work anew.
  template <class Work>
  Result<T> DoPersistently(const Context& ctx, const Key& key, const Work& work) {
    for (;;) {
      std::optional<Result<T>> own;
      Result<T> outcome = Do(ctx, key, [&]() -> Result<T> {
        own = work();
        return !*own && ctx.IsDone() ? Result<T>(ErrCanceled) : *own;  // A passed deadline counts as giving up.
      });
      if (own) {
        return *std::move(own);
      }
      if (ctx.IsDone() || !outcome.Is(ErrCanceled)) {
        return outcome;
      }
    }
  }

 private:
  struct Landing {
    SingleFlight& owner;
    const Key& key;

    ~Landing() {
      const std::lock_guard lock(owner.mutex);
      owner.flights.erase(key);
    }
  };

  struct Ticket {
    std::shared_ptr<Once<T>> Flight;
    bool IsNew;
  };

  Ticket Join(const Key& key) {
    const std::lock_guard lock(mutex);
    std::shared_ptr<Once<T>>& flight = flights[key];
    const bool isNew = flight == nullptr;
    if (isNew) {
      flight = std::make_shared<Once<T>>();
    }
    return {flight, isNew};
  }

  template <class Work>
  Result<T> Fly(const Context& ctx, const Key& key, Once<T>& flight, Work&& work) {
    return flight.Do(ctx, [&] {
      const Landing landing{*this, key};
      return work();
    });
  }

  std::mutex mutex;
  std::map<Key, std::shared_ptr<Once<T>>> flights;
};

}  // namespace lumeris::tasks
