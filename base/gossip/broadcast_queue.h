#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace lumeris::gossip {

/// Messages that are to reach all members by way of some. Each is sent a limited number of times, which grows with the
/// logarithm of the cluster's size; the others pass it on. Those that were sent least go first. Safe to use from any
/// thread; its lock is the last that anybody takes, so `clusterSize` must take none.
class BroadcastQueue {
 public:
  BroadcastQueue(std::function<size_t()> clusterSize, int retransmitMultiplier)
      : clusterSize(std::move(clusterSize)), retransmitMultiplier(retransmitMultiplier) {}

  /// A message with a subject takes the place of the queued one about the same subject.
  void Queue(std::string message, const std::string& subject = "");

  /// Different messages that together fit into `limit` bytes, each with `overhead` more. They count as sent once.
  std::vector<std::string> Take(size_t overhead, size_t limit);

  size_t Size() const;
  bool Holds(const std::string& subject) const;

  /// Drops messages until at most `count` are left, beginning with those that were sent most.
  void Prune(size_t count);

 private:
  struct Entry {
    int Sent = 0;
    size_t Size = 0;
    uint64_t Number = 0;
    std::string Message{};
    std::string Subject{};
  };

  /// Of those that were sent equally often, the large ones go first, so that small ones fill what is left.
  struct Earlier {
    bool operator()(const Entry& left, const Entry& right) const;
  };
  using Entries = std::set<Entry, Earlier>;

  int SendLimit() const;
  Entries::iterator Remove(Entries::iterator entry);

  const std::function<size_t()> clusterSize;
  const int retransmitMultiplier;

  mutable std::mutex mutex;
  uint64_t lastNumber = 0;
  Entries entries;
  std::map<std::string, Entries::iterator> bySubject;
};

}  // namespace lumeris::gossip
