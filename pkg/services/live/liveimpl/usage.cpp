/*
 * Folds samples into maxima and sums, from which Collect builds the report. Add, Collect and Reset
 * take the same lock, so a report never sees half a sample. Collect leaves the totals as they are;
 * a new period begins only with Reset.
 */
#include "pkg/services/live/liveimpl/usage.h"

#include <algorithm>
#include <initializer_list>

#include "base/text/strings.h"
#include "pkg/setting/cfg.h"

namespace lumeris::live {
namespace {

/// The first bound that the value doesn't exceed, such as "le_10".
std::string SizeClass(int64_t value, std::initializer_list<int64_t> bounds) {
  // The bounds must ascend, as the first match wins: with 10 and 100 next to each other, 11 gives
  // "le_100". A value above the last bound gives "le_inf".
  const int64_t* bound = std::ranges::find_if(bounds, [value](int64_t each) { return each >= value; });
  return bound != bounds.end() ? "le_" + std::to_string(*bound) : "le_inf";
}

}  // namespace

void UsageStats::Add(const Sample& sample) {
  const std::lock_guard lock(mutex);
  ++count;
  for (int64_t Sample::* const member : {&Sample::Clients, &Sample::Users, &Sample::Channels, &Sample::Nodes}) {
    most.*member = std::max(most.*member, sample.*member);
    sum.*member += sample.*member;
  }
}

usagestats::Figures UsageStats::Collect() const {
  const std::lock_guard lock(mutex);
  // Whole division drops the rest, so 7 users over 2 samples average 3. Without samples the
  // average is 0 instead of a division by zero.
  const auto average = [this](int64_t total) { return count > 0 ? total / count : 0; };
  usagestats::Figures figures;
  const auto add = [&figures](std::string_view name, int64_t value) {
    figures.emplace(text::Concat("stats.live_", name, ".count"), value);
  };
  add("enabled", cfg.LiveMaxConnections != 0 ? 1 : 0);
  add("ha_enabled", cfg.LiveHAEngine.empty() ? 0 : 1);
  add("samples", count);
  add("users_max", most.Users);
  add("users_avg", average(sum.Users));
  add("clients_max", most.Clients);
  add("clients_avg", average(sum.Clients));
  add("channels_max", most.Channels);
  add("nodes_max", most.Nodes);

  const std::initializer_list<int64_t> bounds = {0, 10, 100, 1000, 10'000, 100'000};
  // From here on the name carries the size class, and the value is just 1.
  figures.emplace("stats.live_clients_" + SizeClass(most.Clients, bounds), 1);
  figures.emplace("stats.live_users_" + SizeClass(most.Users, bounds), 1);
  figures.emplace("stats.live_channels_" + SizeClass(most.Channels, bounds), 1);
  figures.emplace("stats.live_nodes_" + SizeClass(most.Nodes, {1, 3, 9}), 1);
  return figures;
}

void UsageStats::Reset() {
  const std::lock_guard lock(mutex);
  count = 0;
  most = sum = {};
}

}  // namespace lumeris::live
