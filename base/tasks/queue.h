#pragma once

#include <deque>
#include <optional>

#include "base/tasks/source.h"

namespace lumeris::tasks {

inline constexpr errors::Named ErrQueueClosed{"queue is closed"};

/// A bounded queue between any number of tasks. With capacity 0 it holds nothing: a sender waits for a receiver.
template <class T>
class Queue final : public Source {
 public:
  explicit Queue(size_t capacity) : capacity(capacity) {}

  /// Waits for room. When it fails, because the context ended or the queue was closed, nobody gets the item.
  Result<> Send(const Context& ctx, T item) {
    std::unique_lock lock(mutex);
    if (closed) {
      return ErrQueueClosed;
    }
    const uint64_t ticket = Append(std::move(item));
    const Result<> waited = Await(ctx, lock, [&] { return closed || IsAccepted(ticket); });
    if (IsAccepted(ticket)) {
      return {};
    }
    std::erase_if(entries, [&](const Entry& entry) { return entry.ticket == ticket; });
    return waited.Ok() ? ErrQueueClosed : waited;
  }

  /// Sends only if that takes no waiting.
  bool Offer(T item) {
    const std::lock_guard lock(mutex);
    if (closed || (entries.size() >= capacity && entries.size() - capacity >= receivers)) {
      return false;
    }
    Append(std::move(item));
    return true;
  }

  /// Waits for an item. After `Close` the remaining items are still received; then comes `ErrQueueClosed`.
  Result<T> Receive(const Context& ctx) {
    std::unique_lock lock(mutex);
    ++receivers;
    const Result<> waited = Await(ctx, lock, [this] { return IsReady(); });
    --receivers;
    TRY(waited);
    if (entries.empty()) {
      return ErrQueueClosed;
    }
    return TakeFirst();
  }

  /// Receives only if that takes no waiting.
  std::optional<T> Poll() {
    const std::lock_guard lock(mutex);
    return entries.empty() ? std::nullopt : std::optional<T>(TakeFirst());
  }

  void Close() {
    const std::lock_guard lock(mutex);
    closed = true;
    Changed();
  }

 private:
  // The items of waiting senders stand in line too, behind those that fit.
  struct Entry {
    uint64_t ticket;
    T item;
  };

  bool IsReady() const override { return closed || !entries.empty(); }

  bool IsAccepted(uint64_t ticket) const { return entries.size() <= capacity || ticket < entries[capacity].ticket; }

  uint64_t Append(T item) {
    entries.push_back({++lastTicket, std::move(item)});
    Changed();
    return lastTicket;
  }

  T TakeFirst() {
    T item = std::move(entries.front().item);
    entries.pop_front();
    MadeRoom();
    return item;
  }

  const size_t capacity;
  std::deque<Entry> entries;
  uint64_t lastTicket = 0;
  size_t receivers = 0;
  bool closed = false;
};

}  // namespace lumeris::tasks
