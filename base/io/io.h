#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::io {

/// The input ended where a value was to begin.
inline constexpr errors::Named ErrEOF{"EOF"};
/// The input ended in the middle of a value.
inline constexpr errors::Named ErrUnexpectedEOF{"unexpected EOF"};
inline constexpr errors::Named ErrTooLarge{"input is too large"};

/// A stream of bytes to pull from, used by one task at a time. Destroying it closes it.
class Reader {
 public:
  virtual ~Reader() = default;

  /// Waits for at least one byte and returns how many it put into `buffer`, which is not empty; 0 at the end.
  virtual Result<size_t> Read(std::span<char> buffer) = 0;
};

/// A stream of bytes to push into, used by one task at a time.
class Writer {
 public:
  virtual ~Writer() = default;

  /// Writes all of `data`, or fails.
  virtual Result<> Write(std::string_view data) = 0;
};

class StringReader final : public Reader {
 public:
  explicit StringReader(std::string data) : data(std::move(data)) {}

  Result<size_t> Read(std::span<char> buffer) override;

 private:
  std::string data;
  size_t position = 0;
};

class StringWriter final : public Writer {
 public:
  Result<> Write(std::string_view data) override;

  std::string Text;
};

/// The first `limit` bytes of another reader, which it does not own.
class LimitedReader final : public Reader {
 public:
  LimitedReader(Reader& source, uint64_t limit) : source(source), remaining(limit) {}

  Result<size_t> Read(std::span<char> buffer) override;

 private:
  Reader& source;
  uint64_t remaining;
};

/// Everything up to the end; `ErrTooLarge` when that is more than `limit` bytes.
Result<std::string> ReadAll(Reader& reader, size_t limit = SIZE_MAX);

/// Fills the whole buffer. `ErrEOF` when nothing was left, `ErrUnexpectedEOF` when too little was.
Result<> ReadFull(Reader& reader, std::span<char> buffer);

/// Copies up to the end and returns the number of bytes.
Result<uint64_t> Copy(Writer& to, Reader& from);

}  // namespace lumeris::io
