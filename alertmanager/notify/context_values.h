#pragma once

// What the context of a notification carries. The dispatcher gives it everything but the hashes, which the pipeline
// adds on the way:
//
//   const std::string* receiver = ctx.Value(notify::ReceiverName);

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "alertmanager/types/alert.h"
#include "base/context/context.h"
#include "base/time/time.h"

namespace lumeris::alertmanager::notify {

/// Names a group of alerts, the same on all instances.
struct Key : std::string {
  using basic_string::basic_string;
  explicit Key(std::string text) : basic_string(std::move(text)) {}

  /// 64 hexadecimal digits, for services that limit the length of a key.
  std::string Hash() const;
};

inline constexpr ContextKey<std::string> ReceiverName;
inline constexpr ContextKey<Duration> RepeatInterval;
inline constexpr ContextKey<types::LabelSet> GroupLabels;
inline constexpr ContextKey<Key> GroupKey;
inline constexpr ContextKey<std::vector<uint64_t>> FiringAlerts;
inline constexpr ContextKey<std::vector<uint64_t>> ResolvedAlerts;
inline constexpr ContextKey<Time> Now;  ///< When the pipeline got the flush.
inline constexpr ContextKey<std::vector<std::string>> MuteTimeIntervals;
inline constexpr ContextKey<std::vector<std::string>> ActiveTimeIntervals;
/// The muted alerts that are resolved; there if any alert is muted. They pass all stages, though nobody is notified:
/// the log has to note them, or they would be no news when they fire again.
inline constexpr ContextKey<std::set<types::Fingerprint>> ResolvedMuted;
/// Returns the latest report of an alert, for stages that have waited.
inline constexpr ContextKey<std::function<types::AlertPtr(const types::AlertPtr&)>> Latest;

/// What an instance leaves to others because it has waited for them.
struct LeftToOthers {
  Time Since;                            ///< Nothing is left to send if another instance has notified since then.
  std::set<types::Fingerprint> Changed;  ///< The alerts that began to fire or were resolved during the wait.
};
inline constexpr ContextKey<LeftToOthers> Others;  ///< Only there after a wait.

/// The notification's context for contact points. When the dispatcher is closed it outlasts that of the stages, so that
/// what is being sent at that moment may still take its time.
inline constexpr ContextKey<Context> ForContactPoints;

/// A value that has to be there. `name` is for the error.
template <class T>
Result<const T*> Need(const Context& ctx, const ContextKey<T>& key, std::string_view name) {
  const T* value = ctx.Value(key);
  if (value == nullptr) {
    return errors::Format("%s missing", name);
  }
  return value;
}

/// Fails with "group key missing" outside a notification.
Result<Key> ExtractGroupKey(const Context& ctx);

}  // namespace lumeris::alertmanager::notify
