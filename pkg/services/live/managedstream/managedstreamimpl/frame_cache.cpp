/*
 * Keeps the last frame and the push rate of channels, by organisation. A push calls Touch first,
 * which makes or renews the channel, then Update with the frame; Get and List read what is there.
 * A list in the order of pushes and a map by name hold the same channels, so Touch and Trim change
 * both under the one lock.
 */
#include "pkg/services/live/managedstream/managedstreamimpl/frame_cache.h"

#include "base/tasks/clock.h"
#include "base/time/time.h"

namespace lumeris::managedstream {
namespace {

constexpr Duration Lifetime = 7 * 24h;
constexpr size_t MaxBytesOfOrganisation = 64 << 20;

}  // namespace

std::shared_ptr<PushedChannel> FrameCache::Touch(int64_t orgID, std::string_view name) {
  const std::lock_guard lock(mutex);
  Organisation& organisation = organisations[orgID];
  auto found = organisation.Channels.find(name);
  if (found == organisation.Channels.end()) {
    const auto channel = std::make_shared<PushedChannel>(std::string(name));
    const auto place = organisation.ByLastPush.insert(organisation.ByLastPush.end(), channel);
    organisation.Size += channel->Size();
    // The key views the channel's own name, not the argument, so it stays valid while the list
    // holds the channel.
    found = organisation.Channels.emplace(channel->Name(), place).first;
  }
  // Splicing moves the node and keeps the iterator in the map valid.
  organisation.ByLastPush.splice(organisation.ByLastPush.end(), organisation.ByLastPush, found->second);
  PushedChannel& channel = **found->second;
  channel.lastPush = clock.Monotonic();
  channel.rate.Count(clock.Now().Unix());
  Trim(organisation);
  return *found->second;
}

void FrameCache::Update(int64_t orgID, PushedChannel& channel, LastFrame& frame) {
  const std::lock_guard lock(mutex);
  frame.Revision = ++lastRevision;
  Organisation& organisation = organisations[orgID];
  const size_t before = channel.Size();
  channel.last = frame;
  // Another call may have trimmed the channel since Touch, and then its size no longer counts.
  // When a frame shrinks, the unsigned difference wraps and the sum still comes out right: from
  // 500 to 300 takes 200 off.
  if (channel.isKept) {
    organisation.Size += channel.Size() - before;
    Trim(organisation);
  }
}

std::optional<LastFrame> FrameCache::Get(int64_t orgID, std::string_view name) {
  const std::lock_guard lock(mutex);
  const auto organisation = organisations.find(orgID);
  if (organisation == organisations.end()) {
    return {};
  }
  Trim(organisation->second);
  const auto found = organisation->second.Channels.find(name);
  // Revision 0 marks a channel that was touched but has no frame yet.
  if (found == organisation->second.Channels.end() || (*found->second)->last.Revision == 0) {
    return {};
  }
  return (*found->second)->last;
}

std::vector<FrameCache::Listed> FrameCache::List(int64_t orgID) {
  const std::lock_guard lock(mutex);
  std::vector<Listed> listed;
  const auto organisation = organisations.find(orgID);
  if (organisation == organisations.end()) {
    return listed;
  }
  Trim(organisation->second);
  const int64_t now = clock.Now().Unix();
  for (const auto& [name, place] : organisation->second.Channels) {
    const PushedChannel& channel = **place;
    if (channel.last.Revision != 0) {
      listed.push_back({channel.Name(), channel.last.Schema, channel.rate.PerMinute(now)});
    }
  }
  return listed;
}

// However large it is, the channel that was just pushed to stays.
void FrameCache::Trim(Organisation& organisation) const {
  const Instant oldest = clock.Monotonic() - Lifetime;
  Order& channels = organisation.ByLastPush;
  while (!channels.empty()) {
    PushedChannel& first = *channels.front();
    const bool isTooMuch = organisation.Size > MaxBytesOfOrganisation && channels.size() > 1;
    // The front was pushed to longest ago, so the first channel that may stay ends the search. A
    // lone channel can go by age but not by size.
    if (!isTooMuch && first.lastPush > oldest) {
      return;
    }
    first.isKept = false;
    organisation.Size -= first.Size();
    organisation.Channels.erase(first.Name());
    // This comes last, since it may destroy the channel and with it the name that the map's key
    // views.
    channels.pop_front();
  }
}

}  // namespace lumeris::managedstream
