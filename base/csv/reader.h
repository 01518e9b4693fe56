#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/io/io.h"

namespace lumeris::csv {

/// The fields of one record. There is at least one.
using Record = std::vector<std::string>;

/// Reads comma-separated values as RFC 4180 has them; a lone line feed ends a record too. White space belongs to its
/// field, and empty lines are passed over. Records may differ in length: whoever minds compares them.
class Reader {
 public:
  /// Reads ahead in `source`, which must outlive it.
  explicit Reader(io::Reader& source) : source(source) {}

  /// The next record, or `io::ErrEOF`. The error for a misplaced quote names its line and column in bytes.
  Result<Record> Read();

  /// The line on which the last record began, counted from 1.
  int64_t Line() const { return recordLine; }

 private:
  /// Moves to the next line; false at the end.
  Result<bool> NextLine();
  /// Reads on to the quote that ends the field, and takes it off `rest`.
  Result<std::string> ReadQuoted(std::string_view& rest);
  /// The line without its end.
  std::string_view Content() const;
  size_t Offset(std::string_view rest) const { return static_cast<size_t>(rest.data() - line.data()); }
  Error Fault(size_t offset, std::string_view what) const;

  io::Reader& source;
  std::string buffer;
  size_t next = 0;  // Where the next line begins.
  std::string_view line;
  int64_t lineNumber = 0;
  int64_t recordLine = 0;
};

}  // namespace lumeris::csv
