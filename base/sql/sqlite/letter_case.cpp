#include "base/sql/sqlite/letter_case.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/unicode.h"
#include "base/text/utf8.h"

namespace lumeris::sql::sqlite {
namespace {

/// `text::ToLower` for one text after the other. Most are short, and ASCII.
class LowerCase {
 public:
  /// Holds until the next call.
  std::string_view Of(std::string_view text) {
    buffer.resize(std::max(buffer.size(), text.size() + sizeof(uint64_t)));
    std::memcpy(buffer.data(), text.data(), text.size());
    std::memset(buffer.data() + text.size(), 0, sizeof(uint64_t));
    // Eight bytes at a time.
    uint64_t seen = 0;
    for (size_t at = 0; at < text.size(); at += sizeof(uint64_t)) {
      uint64_t bytes = 0;
      std::memcpy(&bytes, buffer.data() + at, sizeof(bytes));
      seen |= bytes;
      bytes |= UpperCaseLetters(bytes) >> 2;
      std::memcpy(buffer.data() + at, &bytes, sizeof(bytes));
    }
    if ((seen & HighBits) != 0) {
      buffer = text::ToLower(text);
      return buffer;
    }
    return std::string_view(buffer).substr(0, text.size());
  }

 private:
  static constexpr uint64_t Ones = 0x0101010101010101;
  static constexpr uint64_t HighBits = 0x80 * Ones;

  /// The high bit of each byte from "A" to "Z". One sum sets it from "A" on, the other only beyond "Z".
  static uint64_t UpperCaseLetters(uint64_t bytes) {
    const uint64_t low = bytes & ~HighBits;
    return ((low + (0x80 - 'A') * Ones) ^ (low + (0x7F - 'Z') * Ones)) & ~bytes & HighBits;
  }

  std::string buffer;
};

size_t Find(std::string_view text, std::string_view part) {
  // `find` is quicker for the few letters of a usual search, `memmem` where a long part nearly fits everywhere.
  constexpr size_t Long = 32;
  if (part.size() < Long) {
    return text.find(part);
  }
  const void* found = memmem(text.data(), text.size(), part.data(), part.size());
  return found != nullptr ? static_cast<const char*>(found) - text.data() : std::string_view::npos;
}

/// Lets what takes long end with its statement, whose end SQLite notices only between the calls of a function.
class Effort {
 public:
  explicit Effort(const Context* const& statement) : statement(statement) {}

  /// Comes before that many bytes are looked at. Fails once the statement's context has ended.
  Result<> Spend(size_t bytes) {
    constexpr size_t BytesBetweenChecks = 1 << 20;
    spent += bytes;
    if (spent < BytesBetweenChecks) {
      return {};
    }
    spent = 0;
    return statement != nullptr ? statement->Check() : Result<>();
  }

 private:
  const Context* const& statement;
  size_t spent = 0;
};

/// What stands between two "%" of a pattern, in lower case.
class Piece {
 public:
  bool IsEmpty() const { return content.empty(); }

  void Add(char32_t rune) {
    const bool isLiteral = literalSize == content.size();
    text::AppendRune(content, text::ToLower(rune));
    literalSize = isLiteral ? content.size() : literalSize;
  }

  void AddAnyRune() { content += AnyRune; }

  /// How many bytes this piece takes at the start of the text, if it fits there.
  std::optional<size_t> SizeAtStart(std::string_view text) const {
    if (!text.starts_with(LiteralStart())) {
      return std::nullopt;
    }
    size_t size = literalSize;
    for (const char wanted : std::string_view(content).substr(literalSize)) {
      if (size == text.size() || (wanted != AnyRune && wanted != text[size])) {
        return std::nullopt;
      }
      size += wanted == AnyRune ? text::DecodeRune(text.substr(size)).Size : 1;
    }
    return size;
  }

  /// Removes everything up to the end of the first place where this piece fits.
  Result<bool> CutFirst(std::string_view& text, Effort& effort) const {
    while (text.size() >= content.size()) {
      TRY(effort.Spend(content.size()));
      const size_t start = Find(text, LiteralStart());
      if (start == std::string_view::npos) {
        return false;
      }
      text.remove_prefix(start);
      if (const std::optional<size_t> size = SizeAtStart(text)) {
        text.remove_prefix(*size);
        return true;
      }
      text.remove_prefix(text::DecodeRune(text).Size);
    }
    return false;
  }

  bool IsAtEnd(std::string_view text) const {
    if (literalSize == content.size()) {
      return text.ends_with(content);
    }
    const size_t runes = text::RuneCount(text);
    const size_t ownRunes = text::RuneCount(content);
    if (runes < ownRunes) {
      return false;
    }
    text.remove_prefix(text::FirstRunes(text, runes - ownRunes).size());
    return SizeAtStart(text) == text.size();
  }

 private:
  static constexpr char AnyRune = '\xFF';  ///< Stands for "_". UTF-8 has no such byte.

  std::string_view LiteralStart() const { return std::string_view(content).substr(0, literalSize); }

  std::string content;
  size_t literalSize = 0;  ///< Up to the first `AnyRune`.
};

class LikePattern {
 public:
  LikePattern(std::string_view pattern, std::optional<char32_t> escape, const Context* const& statement)
      : Escape(escape), pieces(1), effort(statement) {
    bool isEscaped = false;
    for (const char32_t rune : text::Runes(pattern)) {
      if (!isEscaped && rune == escape) {
        isEscaped = true;
        continue;
      }
      const bool followsPercent = pieces.size() > 1 && pieces.back().IsEmpty();
      if (isEscaped || (rune != '%' && rune != '_')) {
        pieces.back().Add(rune);
      } else if (rune == '_') {
        // "%_" is the same as "_%", so that every search is for a letter.
        pieces[pieces.size() - (followsPercent ? 2 : 1)].AddAnyRune();
      } else if (!followsPercent) {
        pieces.emplace_back();
      }
      isEscaped = false;
    }
    matchesNothing = isEscaped;
  }

  /// Looks for each piece once, from where the one before it has ended. Fails when the statement ends meanwhile.
  Result<bool> Matches(std::string_view text) {
    TRY(effort.Spend(text.size()));
    std::string_view rest = lowerCase.Of(text);
    const std::optional<size_t> start = pieces.front().SizeAtStart(rest);
    if (matchesNothing || !start) {
      return false;
    }
    rest.remove_prefix(*start);
    if (pieces.size() == 1) {
      return rest.empty();
    }
    for (const Piece& piece : std::span(pieces).subspan(1, pieces.size() - 2)) {
      if (!TRY(piece.CutFirst(rest, effort))) {
        return false;
      }
    }
    return pieces.back().IsAtEnd(rest);
  }

  const std::optional<char32_t> Escape;

 private:
  std::vector<Piece> pieces;
  bool matchesNothing = false;  ///< Nothing follows the last escape character.
  LowerCase lowerCase;
  Effort effort;
};

using Arguments = std::span<sqlite3_value*>;

/// Nothing for NULL.
std::optional<std::string_view> TextUpToNul(sqlite3_value* value) {
  const unsigned char* text = sqlite3_value_text(value);
  return text != nullptr ? std::optional<std::string_view>(reinterpret_cast<const char*>(text)) : std::nullopt;
}

void Lower(sqlite3_context* context, Arguments arguments) {
  if (const unsigned char* text = sqlite3_value_text(arguments[0])) {
    LowerCase lowerCase;
    const std::string_view lower =
        lowerCase.Of({reinterpret_cast<const char*>(text), static_cast<size_t>(sqlite3_value_bytes(arguments[0]))});
    sqlite3_result_text64(context, lower.data(), lower.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
  }
}

/// `text LIKE pattern ESCAPE escape` calls it with the pattern, the text and the escape character, if there is one.
void Like(sqlite3_context* context, Arguments arguments) {
  if (sqlite3_value_type(arguments[0]) == SQLITE_BLOB || sqlite3_value_type(arguments[1]) == SQLITE_BLOB) {
    sqlite3_result_int(context, 0);
    return;
  }
  std::optional<char32_t> escape;
  if (arguments.size() > 2) {
    const std::optional<std::string_view> character = TextUpToNul(arguments[2]);
    if (!character) {
      return;
    }
    const text::DecodedRune first = text::DecodeRune(*character);
    if (first.Size == 0 || first.Size != character->size()) {
      sqlite3_result_error(context, "ESCAPE expression must be a single character", -1);
      return;
    }
    escape = first.Rune;
  }

  // SQLite keeps the pattern for the statement's next rows, unless each has another.
  auto* pattern = static_cast<LikePattern*>(sqlite3_get_auxdata(context, 0));
  std::unique_ptr<LikePattern> compiled;
  if (pattern == nullptr || pattern->Escape != escape) {
    const int longest = sqlite3_limit(sqlite3_context_db_handle(context), SQLITE_LIMIT_LIKE_PATTERN_LENGTH, -1);
    if (sqlite3_value_bytes(arguments[0]) > longest) {
      sqlite3_result_error(context, "LIKE or GLOB pattern too complex", -1);
      return;
    }
    const std::optional<std::string_view> written = TextUpToNul(arguments[0]);
    if (!written) {
      return;
    }
    const auto& statement = *static_cast<const Context* const*>(sqlite3_user_data(context));
    compiled = std::make_unique<LikePattern>(*written, escape, statement);
    pattern = compiled.get();
  }
  if (const std::optional<std::string_view> text = TextUpToNul(arguments[1])) {
    const Result<bool> isLike = pattern->Matches(*text);
    isLike.Ok() ? sqlite3_result_int(context, *isLike ? 1 : 0) : sqlite3_result_error_code(context, SQLITE_INTERRUPT);
  }
  if (compiled != nullptr) {
    sqlite3_set_auxdata(context, 0, compiled.release(), [](void* old) { delete static_cast<LikePattern*>(old); });
  }
}

/// No exception may pass through SQLite, which is written in C.
template <void (*Function)(sqlite3_context*, Arguments)>
void Guarded(sqlite3_context* context, int count, sqlite3_value** arguments) {
  try {
    Function(context, {arguments, static_cast<size_t>(count)});
  } catch (const std::bad_alloc&) {
    sqlite3_result_error_nomem(context);
  }
}

}  // namespace

int ReplaceCaseFunctions(sqlite3* database, const Context** statement) {
  // The flags of SQLite's own functions, so that these may stand wherever those may, also in an index.
  constexpr int Kind = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
  const auto replace = [&](const char* name, int arguments, auto* function) {
    return sqlite3_create_function_v2(database, name, arguments, Kind, statement, function, nullptr, nullptr, nullptr);
  };
  int code = replace("lower", 1, Guarded<Lower>);
  for (int arguments = 2; arguments <= 3 && code == SQLITE_OK; arguments++) {
    code = replace("like", arguments, Guarded<Like>);
  }
  return code;
}

}  // namespace lumeris::sql::sqlite
