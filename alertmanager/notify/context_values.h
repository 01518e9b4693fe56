#pragma once

// What the context of a notification carries. The dispatcher gives it everything but the hashes, which the pipeline
// adds on the way:
//
//   const std::string* receiver = ctx.Value(notify::ReceiverName);

#include <cstdint>
#include <string>
#include <vector>

#include "alertmanager/types/label_set.h"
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
inline constexpr ContextKey<Time> Now;  ///< When the flush was due.
inline constexpr ContextKey<std::vector<std::string>> MuteTimeIntervals;
inline constexpr ContextKey<std::vector<std::string>> ActiveTimeIntervals;

/// Fails with "group key missing" outside a notification.
Result<Key> ExtractGroupKey(const Context& ctx);

}  // namespace lumeris::alertmanager::notify
