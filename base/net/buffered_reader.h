#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "base/net/conn.h"

namespace lumeris::net {

/// Reads ahead from a connection, so that a parser can look at bytes before it takes them. The buffer grows for as
/// long as it is filled and not consumed: the caller sets the limit. For one thread at a time.
class BufferedReader {
 public:
  /// The connection must outlive the reader.
  explicit BufferedReader(Conn& conn) : conn(conn) {}

  /// What was read and not yet consumed. Valid until the next call that reads or shrinks.
  std::string_view Buffered() const { return {storage.get() + begin, end - begin}; }
  void Consume(size_t count) { begin += count; }

  /// Adds what one `Conn::Read` gives, and returns as that does.
  Result<size_t> Fill(const Context& ctx);
  /// Adds what one `Conn::ReadNow` gives, and returns as that does.
  Result<size_t> FillNow();
  /// Whether the last filling got less than it had room for.
  bool LastFillWasShort() const { return end < capacity; }

  /// Takes buffered bytes when there are any, else reads straight from the connection.
  Result<size_t> Read(const Context& ctx, std::span<char> buffer);

  /// Gives the memory back when nothing is buffered.
  void Shrink();

 private:
  std::span<char> MakeRoom();

  Conn& conn;
  std::unique_ptr<char[]> storage;
  size_t capacity = 0;
  size_t begin = 0;
  size_t end = 0;
};

}  // namespace lumeris::net
