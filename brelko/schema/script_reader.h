#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/io/io.h"

namespace lumeris::brelko::schema {

/// Cuts a stream of SQL into statements at the semicolons outside literals, quoted names and comments, which it
/// reads as a database of the given type does.
class ScriptReader {
 public:
  static constexpr size_t MaxStatementSize = 65536;

  /// `source` outlives the reader.
  ScriptReader(io::Reader& source, std::string_view dbType) : source(source), dbType(dbType) {}

  /// The next statement that is not blank, trimmed and without its semicolon; nothing at the end.
  Result<std::optional<std::string>> Next();

 private:
  Result<> fill();
  size_t tokenSize(std::string_view rest) const;

  io::Reader& source;
  const std::string dbType;
  std::string buffer;
  size_t position = 0;
  bool exhausted = false;
};

}  // namespace lumeris::brelko::schema
