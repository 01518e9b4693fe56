#include "brelko/schema/script_reader.h"

#include "base/text/strings.h"
#include "brelko/uri.h"

namespace lumeris::brelko::schema {
namespace {

// The functions below measure the token at the front of a text. A token that does not end takes the whole text.

size_t SizeUpTo(std::string_view rest, size_t from, std::string_view closing) {
  const size_t found = rest.find(closing, from);
  return found == std::string_view::npos ? rest.size() : found + closing.size();
}

/// A literal in which a backslash escapes. `from` is behind its opening quote.
size_t EscapedLiteralSize(std::string_view rest, size_t from) {
  const char quote = rest[from - 1];
  for (size_t i = from; i < rest.size(); ++i) {
    if (rest[i] == '\\' || (rest[i] == quote && rest.substr(i + 1).starts_with(quote))) {
      ++i;
    } else if (rest[i] == quote) {
      return i + 1;
    }
  }
  return rest.size();
}

size_t NestedCommentSize(std::string_view rest) {
  size_t depth = 0;
  for (size_t i = 0; i + 1 < rest.size(); ++i) {
    const std::string_view pair = rest.substr(i, 2);
    if (pair == "/*") {
      ++depth;
      ++i;
    } else if (pair == "*/") {
      ++i;
      if (--depth == 0) {
        return i + 1;
      }
    }
  }
  return rest.size();
}

/// Letters, digits and underscores, and dollar signs if asked for.
size_t WordSize(std::string_view rest, bool withDollars) {
  size_t size = 0;
  while (size < rest.size() && (text::IsAsciiAlphanumeric(rest[size]) || rest[size] == '_' ||
                                !text::IsAscii(rest[size]) || (withDollars && rest[size] == '$'))) {
    ++size;
  }
  return size;
}

// The functions below measure the tokens that one database reads in its own way, and return 0 for all others.

size_t MySQLTokenSize(std::string_view rest) {
  if (rest.starts_with('\'') || rest.starts_with('"')) {
    return EscapedLiteralSize(rest, 1);
  }
  if (rest.starts_with("--") && rest.size() > 2 && !text::IsAsciiSpace(rest[2])) {
    return 1;  // A minus: a comment needs a space there.
  }
  if (rest.starts_with('#')) {
    return SizeUpTo(rest, 1, "\n");
  }
  return rest.starts_with('`') ? SizeUpTo(rest, 1, "`") : 0;
}

size_t PostgresTokenSize(std::string_view rest) {
  if (rest.starts_with("E'") || rest.starts_with("e'")) {
    return EscapedLiteralSize(rest, 2);
  }
  if (rest.starts_with("/*")) {
    return NestedCommentSize(rest);
  }
  if (rest.starts_with('$')) {
    const std::string_view tag = rest.substr(0, WordSize(rest.substr(1), /*withDollars=*/false) + 2);
    const bool opensLiteral = tag.size() > 1 && tag.ends_with('$') && !text::IsAsciiDigit(tag[1]);
    return opensLiteral ? SizeUpTo(rest, tag.size(), tag) : 1;
  }
  // Whole words, so that an E or a dollar sign within a word opens no literal.
  return WordSize(rest, /*withDollars=*/true);
}

size_t SQLiteTokenSize(std::string_view rest) {
  if (rest.starts_with('`')) {
    return SizeUpTo(rest, 1, "`");
  }
  return rest.starts_with('[') ? SizeUpTo(rest, 1, "]") : 0;
}

size_t MSSQLTokenSize(std::string_view rest) {
  if (rest.starts_with("/*")) {
    return NestedCommentSize(rest);
  }
  return rest.starts_with('[') ? SizeUpTo(rest, 1, "]") : 0;
}

size_t StandardTokenSize(std::string_view rest) {
  // A doubled quote reads as two literals side by side, which end at the same place.
  if (rest.starts_with('\'') || rest.starts_with('"')) {
    return SizeUpTo(rest, 1, rest.substr(0, 1));
  }
  if (rest.starts_with("--")) {
    return SizeUpTo(rest, 2, "\n");
  }
  return rest.starts_with("/*") ? SizeUpTo(rest, 2, "*/") : 1;
}

}  // namespace

Result<std::optional<std::string>> ScriptReader::Next() {
  while (true) {
    TRY(fill());
    const std::string_view rest = std::string_view(buffer).substr(position);
    if (rest.empty()) {
      return std::nullopt;
    }
    size_t size = 0;
    while (size < rest.size() && rest[size] != ';') {
      size += tokenSize(rest.substr(size));
    }
    if (size > MaxStatementSize) {
      return errors::Format("a statement is longer than %d bytes: %w", MaxStatementSize, io::ErrTooLarge);
    }
    position += std::min(size + 1, rest.size());
    if (const std::string_view statement = text::Trim(rest.substr(0, size), " \t\n\r"); !statement.empty()) {
      return std::string(statement);
    }
  }
}

/// Reads until the buffer holds more than the longest statement or the input ends, so that every token is whole.
Result<> ScriptReader::fill() {
  if (exhausted || buffer.size() - position > MaxStatementSize) {
    return {};
  }
  buffer.erase(0, std::exchange(position, 0));
  std::string piece(MaxStatementSize, '\0');
  while (!exhausted && buffer.size() < 2 * MaxStatementSize) {
    const size_t size = TRY(source.Read(piece));
    buffer.append(piece, 0, size);
    exhausted = size == 0;
  }
  return {};
}

size_t ScriptReader::tokenSize(std::string_view rest) const {
  size_t size = 0;
  if (dbType == dbtype::MySQL) {
    size = MySQLTokenSize(rest);
  } else if (dbType == dbtype::Postgres) {
    size = PostgresTokenSize(rest);
  } else if (dbType == dbtype::SQLite) {
    size = SQLiteTokenSize(rest);
  } else if (dbType == dbtype::MSSQL) {
    size = MSSQLTokenSize(rest);
  }
  return size != 0 ? size : StandardTokenSize(rest);
}

}  // namespace lumeris::brelko::schema
