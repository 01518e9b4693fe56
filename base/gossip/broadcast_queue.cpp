/*
 * Hands out queued messages in the order of a sorted set, as many as fit into the room. `Queue`
 * puts them in; `Take` returns copies, then puts the entries back with a higher count, or drops
 * those that reach the send limit. `bySubject` points into the set, so both change together under
 * one lock.
 */
#include "base/gossip/broadcast_queue.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace lumeris::gossip {

bool BroadcastQueue::Earlier::operator()(const Entry& left, const Entry& right) const {
  // Size and number stand crosswise, so that the larger message and then the newer one comes
  // first.
  return std::tie(left.Sent, right.Size, right.Number) < std::tie(right.Sent, left.Size, left.Number);
}

void BroadcastQueue::Queue(std::string message, const std::string& subject) {
  const std::lock_guard lock(mutex);
  if (const auto older = bySubject.find(subject); older != bySubject.end()) {
    Remove(older->second);
  }
  const size_t size = message.size();
  const auto entry = entries.insert({0, size, ++lastNumber, std::move(message), subject}).first;
  if (!subject.empty()) {
    bySubject[subject] = entry;
  }
}

std::vector<std::string> BroadcastQueue::Take(size_t overhead, size_t limit) {
  const std::lock_guard lock(mutex);
  const int sendLimit = SendLimit();
  std::vector<std::string> messages;
  std::vector<Entries::node_type> sent;
  size_t room = limit;
  for (auto entry = entries.begin(); entry != entries.end() && room > overhead;) {
    // With `overhead` 2 and `room` 10, an entry of 9 bytes would need 11, so the search goes on at
    // 8 bytes or less. The loop's condition keeps `room - overhead` above zero.
    if (entry->Size + overhead > room) {
      // On to the first message that was sent as often and fits, or else to those that were sent more often.
      entry = entries.lower_bound({entry->Sent, room - overhead, UINT64_MAX});
      continue;
    }
    room -= entry->Size + overhead;
    messages.push_back(entry->Message);
    if (entry->Sent + 1 >= sendLimit) {
      entry = Remove(entry);
    } else {
      const auto next = std::next(entry);
      // Put back at once with its new count, the entry could be met again further on and returned
      // twice.
      sent.push_back(entries.extract(entry));
      entry = next;
    }
  }
  for (Entries::node_type& node : sent) {
    ++node.value().Sent;
    const std::string subject = node.value().Subject;
    const auto entry = entries.insert(std::move(node)).position;
    if (!subject.empty()) {
      bySubject[subject] = entry;
    }
  }
  return messages;
}

size_t BroadcastQueue::Size() const {
  const std::lock_guard lock(mutex);
  return entries.size();
}

bool BroadcastQueue::Holds(const std::string& subject) const {
  const std::lock_guard lock(mutex);
  return bySubject.contains(subject);
}

void BroadcastQueue::Prune(size_t count) {
  const std::lock_guard lock(mutex);
  while (entries.size() > count) {
    Remove(std::prev(entries.end()));
  }
}

int BroadcastQueue::SendLimit() const {
  // With a multiplier of 3, 9 members give 3 sends and 10 members give 6.
  return retransmitMultiplier * std::max(1, static_cast<int>(std::ceil(std::log10(double(clusterSize()) + 1))));
}

BroadcastQueue::Entries::iterator BroadcastQueue::Remove(Entries::iterator entry) {
  if (!entry->Subject.empty()) {
    bySubject.erase(entry->Subject);
  }
  return entries.erase(entry);
}

}  // namespace lumeris::gossip
