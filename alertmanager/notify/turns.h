#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "base/tasks/signal.h"
#include "base/tasks/then.h"

namespace lumeris::alertmanager::notify {

/// A semaphore with a queue for each key: limits how many turns are taken at once, without letting one key wait for
/// another. Turns begin in the order in which they were asked for, and hold no thread until then. Safe to use from any
/// thread.
template <class Key>
class Turns {
  struct Place;

 public:
  struct Ending {
    Turns* Owner = nullptr;

    void operator()(Place* place) const { Owner->End(place); }
  };
  /// It lasts as long as the handle. The turns must outlive it.
  using Turn = std::unique_ptr<Place, Ending>;

  /// While `atOnce` turns are taken, another one begins only for a key that has none. So with 0, the turns of one key
  /// follow one another.
  explicit Turns(size_t atOnce) : atOnce(atOnce) {}

  /// Calls `then` on the pool when the turn has come, or with the reason when the context has ended by then.
  void Take(const Context& ctx, Key key, std::move_only_function<void(Result<Turn>)> then) {
    Turn turn = Ask(std::move(key));
    const tasks::Signal& hasCome = turn->HasCome;
    tasks::WaitThen(ctx, hasCome, [turn = std::move(turn), then = std::move(then)](const Result<>& waited) mutable {
      if (waited) {
        then(std::move(turn));
      } else {
        turn.reset();
        then(waited.Err());
      }
    });
  }

 private:
  struct Line {  // The turns of one key.
    size_t Begun = 0;
    std::map<uint64_t, Place*> Waiting;
  };

  struct Place {
    const typename std::map<Key, Line>::iterator In;
    const uint64_t Number;
    tasks::Signal HasCome;
  };

  Turn Ask(Key key) {
    const std::lock_guard lock(mutex);
    const auto line = lines.try_emplace(std::move(key)).first;
    auto* place = new Place{line, ++asked, {}};
    line->second.Waiting.emplace(place->Number, place);
    waiting.emplace(place->Number, place);
    BeginNext(line->second);
    return Turn(place, {this});
  }

  void End(Place* ended) {
    const std::unique_ptr<Place> place(ended);
    const std::lock_guard lock(mutex);
    Line& line = place->In->second;
    if (line.Waiting.erase(place->Number) > 0) {
      waiting.erase(place->Number);
    } else {
      --line.Begun;
      --begun;
    }
    BeginNext(line);
    if (line.Begun == 0) {
      lines.erase(place->In);
    }
  }

  /// To be called when a turn of this key was asked for or has ended.
  void BeginNext(Line& line) {
    if (line.Begun == 0 && !line.Waiting.empty()) {
      Begin(*line.Waiting.begin()->second);
    }
    if (begun < atOnce && !waiting.empty()) {
      Begin(*waiting.begin()->second);
    }
  }

  void Begin(Place& place) {
    Line& line = place.In->second;
    line.Waiting.erase(place.Number);
    waiting.erase(place.Number);
    ++line.Begun;
    ++begun;
    place.HasCome.Set();
  }

  const size_t atOnce;
  std::mutex mutex;
  std::map<Key, Line> lines;
  std::map<uint64_t, Place*> waiting;  // In all lines, by their numbers.
  size_t begun = 0;
  uint64_t asked = 0;
};

}  // namespace lumeris::alertmanager::notify
