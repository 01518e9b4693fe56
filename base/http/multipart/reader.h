#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/http/header.h"
#include "base/io/io.h"

namespace lumeris::http::multipart {

/// The head of one part.
struct Part {
  http::Header Header;
  std::string Name;      ///< Of the form field; "" when the part is none.
  std::string FileName;  ///< Reduced to its last element; "" when the part is no file.
};

/// Reads a multipart body (RFC 2046, RFC 7578) part by part, in bounded memory:
///
///   while (auto part = TRY(reader.Next())) {
///     std::string content = TRY(io::ReadAll(reader, limit));
///   }
class Reader final : public io::Reader {
 public:
  /// `source` must outlive the reader.
  Reader(io::Reader& source, std::string_view boundary);

  /// Skips what is left of the current part and reads the head of the next; nothing after the last.
  /// A body that ends before its closing boundary is `io::ErrUnexpectedEOF`.
  Result<std::optional<Part>> Next();

  /// Reads the content of the current part.
  Result<size_t> Read(std::span<char> buffer) override;

 private:
  std::string_view Pending() const { return std::string_view(buffered).substr(consumed); }
  Result<> ReadAhead(size_t count);
  /// How many pending bytes are surely content; 0 at a boundary.
  Result<size_t> ContentAhead();
  /// Takes a line of at most `budget` bytes, and its length off the budget. The view lasts until the next read.
  Result<std::string_view> TakeLine(size_t& budget);
  Result<Part> TakeHead();

  io::Reader& source;
  std::string delimiter;
  std::string buffered;
  size_t consumed = 0;
};

}  // namespace lumeris::http::multipart
