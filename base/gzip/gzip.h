#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/io/io.h"

/// The gzip format (RFC 1952), as streams; the zlib format (RFC 1950) can be read too.
namespace lumeris::gzip {

inline constexpr errors::Named ErrCorrupt{"gzip: invalid data"};

/// Compresses what is written to it into `target`, which must outlive it. Destroying it without `Close` leaves the
/// stream cut short, as it should after a failure.
class Writer final : public io::Writer {
 public:
  explicit Writer(io::Writer& target);
  ~Writer() override;

  Result<> Write(std::string_view data) override;

  /// Passes on enough for a reader to get back all that was written so far.
  Result<> Flush();

  /// Ends the stream. Further calls do nothing; further writes fail.
  Result<> Close();

 private:
  struct State;

  Result<> Deflate(std::string_view data, int flushMode);

  io::Writer& target;
  std::unique_ptr<State> state;  ///< Null once closed.
};

/// What is wrapped around the compressed data.
enum class Format { Gzip, Zlib };

/// Reads the plain bytes of one or more streams in a row from `source`, which must outlive it. A stream cut short is
/// `io::ErrUnexpectedEOF`, a damaged one `ErrCorrupt`. Little input can give very much output: read within a limit.
class Reader final : public io::Reader {
 public:
  explicit Reader(io::Reader& source, Format format = Format::Gzip);
  ~Reader() override;

  Result<size_t> Read(std::span<char> buffer) override;

 private:
  struct State;

  io::Reader& source;
  std::unique_ptr<State> state;
};

std::string Compress(std::string_view data);

/// `io::ErrTooLarge` when the result would be more than `limit` bytes.
Result<std::string> Decompress(std::string compressed, size_t limit, Format format = Format::Gzip);

}  // namespace lumeris::gzip
