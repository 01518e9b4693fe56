/*
 * Keeps the unconsumed bytes between `begin` and `end` of one heap block. Both ways of filling ask
 * MakeRoom for the space behind them and advance `end` only on success, so a failed read loses
 * nothing.
 */
#include "base/net/buffered_reader.h"

#include <algorithm>
#include <cstring>

namespace lumeris::net {
namespace {

constexpr size_t FirstCapacity = 4096;
constexpr size_t BusyCapacity = 32 * 1024;
constexpr size_t LeastRoom = 1024;

}  // namespace

Result<size_t> BufferedReader::Fill(const Context& ctx) {
  const size_t count = TRY(conn.Read(ctx, MakeRoom()));
  end += count;
  return count;
}

Result<size_t> BufferedReader::FillNow() {
  const size_t count = TRY(conn.ReadNow(MakeRoom()));
  end += count;
  return count;
}

Result<size_t> BufferedReader::Read(const Context& ctx, std::span<char> buffer) {
  if (begin == end) {
    return conn.Read(ctx, buffer);
  }
  const size_t count = Buffered().copy(buffer.data(), buffer.size());
  Consume(count);
  return count;
}

void BufferedReader::Shrink() {
  if (begin == end) {
    storage.reset();
    capacity = begin = end = 0;
  }
}

std::span<char> BufferedReader::MakeRoom() {
  const std::string_view kept = Buffered();
  // A block filled to its end doubles: 4096, 8192, 16384, 32768. From there on it grows only when
  // less than 1024 bytes would be free.
  const bool busy = end == capacity && capacity < BusyCapacity;
  if (busy || capacity - kept.size() < LeastRoom) {
    capacity = std::max(FirstCapacity, 2 * capacity);
    auto larger = std::make_unique_for_overwrite<char[]>(capacity);
    std::copy(kept.begin(), kept.end(), larger.get());
    // Frees the old block, into which `kept` points, so the copy comes first.
    storage = std::move(larger);
  } else if (begin > 0) {
    std::memmove(storage.get(), kept.data(), kept.size());
  }
  begin = 0;
  end = kept.size();
  return {storage.get() + end, capacity - end};
}

}  // namespace lumeris::net
