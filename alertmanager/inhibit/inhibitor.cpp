/*
 * Decides whether an alert is muted by another one that fires. New alerts come in through a
 * subscription, and each rule files those that match its source side under the values of its equal
 * labels, sorted by end. Mutes takes in what is pending, asks the rules in turn and records the
 * answer in the marker. A timer also takes alerts in every 15 minutes and drops resolved sources.
 * One mutex guards the rules: lookups share it, while intake and clean-up hold it alone.
 */
#include "alertmanager/inhibit/inhibitor.h"

#include <optional>
#include <set>
#include <shared_mutex>
#include <string>
#include <unordered_map>

#include "alertmanager/config/all_matchers.h"
#include "alertmanager/config/config.h"
#include "alertmanager/provider/alerts.h"
#include "alertmanager/types/marker.h"

namespace lumeris::alertmanager::inhibit {
namespace {

using types::Alert;
using types::Fingerprint;
using types::LabelSet;

/// A rule with its firing sources, found by the values that a target must have in common with them.
class InhibitRule {
 public:
  explicit InhibitRule(const config::InhibitRule& rule)
      : sourceMatchers(config::AllMatchers(rule.SourceMatch, rule.SourceMatchRE, rule.SourceMatchers)),
        targetMatchers(config::AllMatchers(rule.TargetMatch, rule.TargetMatchRE, rule.TargetMatchers)),
        equal(rule.Equal) {}

  // Files a source, or moves it when its end has changed. The labels decide the group and the
  // kind, and the fingerprint stands for the labels, so an older entry is found in the same set.
  void TakeIn(Fingerprint fingerprint, const Alert& alert) {
    if (!sourceMatchers.Matches(alert.Labels)) {
      return;
    }
    Sources& sources = byEqualValues[EqualValues(alert.Labels)];
    ByEnd& kind = targetMatchers.Matches(alert.Labels) ? sources.AlsoTargets : sources.Others;
    const auto [end, isNew] = ends.try_emplace(fingerprint);
    // The end is part of the sort key, so the old pair has to go first. Left behind, it would keep
    // a source firing that was resolved early: with the end moved from 10:10 to 10:00, it would
    // still mute until 10:10.
    if (!isNew) {
      kind.erase({end->second, fingerprint});
    }
    // A zero time would sort first and look long resolved, so an alert without an end gets one in
    // the far future.
    end->second = alert.EndsAt.IsZero() ? endOfTime : alert.EndsAt;
    kind.emplace(end->second, fingerprint);
  }

  void ForgetResolved(const Time& now) {
    for (auto entry = byEqualValues.begin(); entry != byEqualValues.end();) {
      Sources& sources = entry->second;
      for (ByEnd* kind : {&sources.Others, &sources.AlsoTargets}) {
        // The sets are sorted by end, so the first source that still fires stops the loop. The
        // fingerprint is read from the entry, so that entry is erased second.
        while (!kind->empty() && kind->begin()->first <= now) {
          ends.erase(kind->begin()->second);
          kind->erase(kind->begin());
        }
      }
      entry = sources.Others.empty() && sources.AlsoTargets.empty() ? byEqualValues.erase(entry) : std::next(entry);
    }
  }

  /// The source that mutes such an alert. Alerts that are source and target mute neither themselves nor each other.
  std::optional<Fingerprint> FindSource(const LabelSet& labels, const Time& now) const {
    if (!targetMatchers.Matches(labels)) {
      return std::nullopt;
    }
    const auto found = byEqualValues.find(EqualValues(labels));
    if (found == byEqualValues.end()) {
      return std::nullopt;
    }
    if (const std::optional<Fingerprint> source = LastToEnd(found->second.Others, now)) {
      return source;
    }
    // Reached only when no pure source fires. For labels that match both sides, the other set may
    // hold the alert itself, so it is passed over as a whole.
    return sourceMatchers.Matches(labels) ? std::nullopt : LastToEnd(found->second.AlsoTargets, now);
  }

 private:
  using ByEnd = std::set<std::pair<Time, Fingerprint>>;

  struct Sources {
    ByEnd Others;
    ByEnd AlsoTargets;
  };

  // The latest end speaks for the whole set: with ends at 10:05 and 10:20, the second still mutes
  // at 10:10, and at 10:20 sharp neither does.
  static std::optional<Fingerprint> LastToEnd(const ByEnd& sources, const Time& now) {
    return !sources.empty() && sources.rbegin()->first > now ? std::optional(sources.rbegin()->second) : std::nullopt;
  }

  // The separator after each value makes its position count. With cluster and zone as equal
  // labels, cluster=a gives a, ff, ff and zone=a gives ff, a, ff; without separators both would be
  // a. A missing label counts as empty. If the rule has no equal labels, all its sources share one
  // group.
  std::string EqualValues(const LabelSet& labels) const {
    std::string values;
    for (const std::string& name : equal) {
      values += labels.Get(name);
      values += '\xff';  // Stands in no UTF-8 text.
    }
    return values;
  }

  static inline const Time endOfTime = Time::FromCivil({.Year = 10000}, Zone::UTC());

  const labels::Matchers sourceMatchers;
  const labels::Matchers targetMatchers;
  const std::vector<std::string> equal;
  std::unordered_map<std::string, Sources> byEqualValues;
  std::unordered_map<Fingerprint, Time> ends;
};

}  // namespace

class Inhibitor::Core {
 public:
  Core(provider::Alerts& alerts, const std::vector<config::InhibitRule>& configured, types::Marker& marker,
       tasks::Clock& clock)
      : marker(marker),
        clock(clock),
        rules(configured.begin(), configured.end()),
        iterator(rules.empty() ? nullptr : alerts.Subscribe()) {
    // Without rules there is no subscription, and the timer is not started.
    if (iterator) {
      collection.WakeAfter(CollectionInterval);
    }
  }

  bool Mutes(const LabelSet& labels) {
    const std::optional<Fingerprint> source = FindSource(labels);
    // Also called when no source was found, which clears an earlier inhibition.
    marker.SetInhibited(labels.Fingerprint(), source);
    return source.has_value();
  }

 private:
  static constexpr Duration CollectionInterval = 15min;

  std::optional<Fingerprint> FindSource(const LabelSet& labels) {
    std::shared_lock lock(mutex);
    if (iterator && iterator->HasNext()) {
      // A shared lock cannot be upgraded, and TakeIn needs the mutex for itself, so the lock is
      // given up and taken again.
      lock.unlock();
      TakeIn();
      lock.lock();
    }
    const Time now = clock.Now();
    for (const InhibitRule& rule : rules) {
      if (const std::optional<Fingerprint> source = rule.FindSource(labels, now)) {
        return source;
      }
    }
    return std::nullopt;
  }

  /// The alerts are taken under the lock, so whoever holds it and finds the iterator empty sees all of them.
  void TakeIn() {
    const std::lock_guard lock(mutex);
    for (const auto& [fingerprint, alert] : iterator->Next()) {
      for (InhibitRule& rule : rules) {
        rule.TakeIn(fingerprint, *alert);
      }
    }
  }

  void Collect() {
    // Locks the mutex itself, so it has to be called before the lock below is taken; the mutex is
    // not recursive.
    TakeIn();
    const std::lock_guard lock(mutex);
    for (InhibitRule& rule : rules) {
      rule.ForgetResolved(clock.Now());
    }
  }

  types::Marker& marker;
  tasks::Clock& clock;
  std::shared_mutex mutex;
  // Has to be declared before the iterator, whose initializer asks whether there are any rules.
  std::vector<InhibitRule> rules;
  const std::unique_ptr<provider::AlertIterator> iterator;  ///< None without rules.

  /// Also takes the alerts over while nobody asks, so that they don't pile up in `iterator`.
  tasks::Sleeper collection{clock, [this](const Context&) {
                              collection.WakeAfter(CollectionInterval);
                              Collect();
                            }};
};

Inhibitor::Inhibitor(provider::Alerts& alerts, const std::vector<config::InhibitRule>& rules, types::Marker& marker,
                     tasks::Clock& clock)
    : core(std::make_unique<Core>(alerts, rules, marker, clock)) {}

Inhibitor::~Inhibitor() = default;

bool Inhibitor::Mutes(const LabelSet& labels) {
  return core->Mutes(labels);
}

}  // namespace lumeris::alertmanager::inhibit
