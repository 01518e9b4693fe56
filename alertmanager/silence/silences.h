#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/cluster/cluster_peer.h"
#include "alertmanager/silence/silencepb/silence.h"
#include "alertmanager/types/label_set.h"
#include "alertmanager/types/silence_state.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::alertmanager::silence {

inline constexpr errors::Named ErrNotFound{"silence not found"};

/// Judges one matcher of a silence that somebody wants to store.
using MatcherCheck = std::function<Result<>(const silencepb::Matcher&)>;

/// Wants a label name of ASCII letters, digits and underscores, a value in UTF-8, and a pattern that compiles.
Result<> ValidateMatcher(const silencepb::Matcher& matcher);

/// Which silences to look for. What is left out accepts all.
struct Query {
  std::optional<std::vector<std::string>> IDs;  ///< The result has their order.
  std::vector<types::SilenceState> States;
  const types::LabelSet* Matches = nullptr;  ///< Those that would silence an alert with these labels.
};

/// The silences of one organisation, which instances share. Safe to use from any thread.
class Silences final : public cluster::State {
 public:
  struct Options {
    std::string SnapshotFile;  ///< Read at once if it exists. May be empty.
    Duration Retention{};      ///< How long a silence is kept after its end.
    MatcherCheck CheckMatcher = ValidateMatcher;
  };

  /// `logger`, `registry` and `clock` must outlive the silences.
  static Result<std::unique_ptr<Silences>> New(Options options, const logging::Logger& logger, prom::Registry& registry,
                                               tasks::Clock& clock);
  ~Silences() override;

  /// Creates a silence, or changes the one whose id it has, and returns its id. A change that a silence can't take in
  /// place ends it and makes a new one. Fails with `ErrNotFound` for an unknown id; a silence that is refused leaves
  /// everything as it was.
  Result<std::string> Set(silencepb::Silence silence);

  /// Ends a silence now; one that has ended stays as it is. Fails with `ErrNotFound`.
  Result<> Expire(std::string_view id);

  /// Shared, and never changed: a change makes a new record.
  using SilencePtr = std::shared_ptr<const silencepb::Silence>;

  struct Answer {
    std::vector<SilencePtr> Silences;
    int64_t Version = 0;  ///< The value of `Version()` at the time of the query.
  };
  Answer Query(const silence::Query& query) const;

  /// The first silence that fits, or `ErrNotFound`.
  Result<SilencePtr> QueryOne(const silence::Query& query) const;

  /// Grows with every change. That a silence begins or expires by itself is none.
  int64_t Version() const;

  /// Removes what is past its retention, and returns how many.
  Result<size_t> GC();

  Result<std::string> MarshalBinary() const override;
  Result<> Merge(std::string_view bytes) override;

  /// Called with each change that other instances should have, under the silences' lock: it must not call them.
  void SetBroadcast(std::function<void(std::string)> broadcast);

  /// Returns the size of what it wrote, in bytes.
  using MaintenanceFunc = std::function<Result<size_t>(const Context&)>;

  /// Does `work` every `interval`, and half a second after a change, also one that another instance sent. Without
  /// `work`, it removes old silences and writes the snapshot file.
  void StartMaintenance(Duration interval, MaintenanceFunc work = {});

  /// Does the work a last time, with this context, and returns when that is done.
  void StopMaintenance(const Context& ctx);

 private:
  struct Core;

  explicit Silences(std::unique_ptr<Core> core);

  const std::unique_ptr<Core> core;
};

}  // namespace lumeris::alertmanager::silence
