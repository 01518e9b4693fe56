/*
 * Turns a record's alternating keys and values into one log line, as logfmt or as a console line
 * with a heading. Both formatters walk the record pair by pair and share only the delimiter test
 * and the escape table. The text path reduces keys and quotes values as it appends them. The
 * console path first sets time, level and message aside in a heading, because these may stand
 * anywhere in the record, and writes the other pairs after it.
 */
#include "pkg/infra/log/formats.h"

#include <unistd.h>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/time/time.h"

namespace lumeris::log {
namespace {

using Kind = text::Arg::Kind;
using logging::Level;
using logging::TextOf;

constexpr size_t UsualLineLength = 256;

/// Whether a character would end a key or a bare value.
bool IsDelimiter(char32_t rune) {
  return rune <= ' ' || rune == '=' || rune == '"';
}

/// The escape that both line formats use for a character, if any.
std::string_view ShortEscape(char32_t rune) {
  switch (rune) {
    case '\\':
      return R"(\\)";
    case '"':
      return R"(\")";
    case '\n':
      return R"(\n)";
    case '\r':
      return R"(\r)";
    case '\t':
      return R"(\t)";
    default:
      return {};
  }
}

// The text format.

/// Whether the text can stand in a line as it is.
bool IsBare(std::string_view text) {
  // Empty text counts as bare, so an empty value is written as nothing after the equals sign, and
  // AppendTextKey has to catch an empty key itself.
  bool ascii = true;
  for (const char byte : text) {
    if (IsDelimiter(static_cast<unsigned char>(byte))) {
      return false;
    }
    ascii = ascii && text::IsAscii(byte);
  }
  // UTF-8 is checked only if a byte beyond ASCII turned up. The replacement character makes even
  // valid text count as not bare.
  return ascii || (text::IsValidUtf8(text) && !text.contains("\ufffd"));
}

// Drops the characters that a key cannot hold instead of quoting them: a "b"= becomes ab.
// Comparing the line's length before and after finds keys of which nothing is left, such as a
// single space.
Result<> AppendTextKey(std::string& line, std::string_view key) {
  const size_t before = line.size();
  if (IsBare(key)) {
    line += key;
  } else {
    for (const char32_t rune : text::Runes(key)) {
      if (!IsDelimiter(rune) && rune != text::ReplacementRune) {
        text::AppendRune(line, rune);
      }
    }
  }
  if (line.size() == before) {
    return errors::New("invalid key");
  }
  return {};
}

void AppendTextValue(std::string& line, std::string_view value) {
  // The word null is quoted to tell it from the bare null that FormatText writes for an absent
  // value. A backslash alone needs no quotes, so a\b stays as it is; it is doubled only inside
  // quotes.
  if (IsBare(value) && value != "null") {
    line += value;
    return;
  }
  line += '"';
  while (!value.empty()) {
    const text::DecodedRune next = text::DecodeRune(value);
    if (const std::string_view escape = ShortEscape(next.Rune); !escape.empty()) {
      line += escape;
    } else if (next.Rune < ' ' || !next.IsValid()) {
      line += text::Format("\\u%04x", static_cast<int>(next.Rune));
    } else {
      line += value.substr(0, next.Size);
    }
    value.remove_prefix(next.Size);
  }
  line += '"';
}

// The console format.

/// What the console shows ahead of the pairs.
struct Heading {
  std::string message;
  Time time;
  std::string_view level = "INFO";
  int color = 0;

  /// Takes the pair if it belongs here.
  bool Take(std::string_view key, const text::Arg& value) {
    if (key == "t") {
      return TakeTime(value);
    }
    if (key == "msg") {
      message = TextOf(value);
      return true;
    }
    if (key == "level") {
      TakeLevel(value);
      return true;
    }
    return false;
  }

  bool TakeTime(const text::Arg& value) {
    if (const Time* given = value.As<Time>()) {
      time = *given;
      return true;
    }
    // Text that is no RFC 3339 time leaves the heading's time alone and returns false, so that the
    // pair is shown among the others.
    const Result<Time> parsed = Time::Parse(layouts::RFC3339, TextOf(value));
    time = parsed.Or(time);
    return parsed.Ok();
  }

  void TakeLevel(const text::Arg& value) {
    static constexpr std::pair<std::string_view, int> Styles[] = {
        {"DEBUG", 36}, {"INFO", 32}, {"WARN", 33}, {"ERROR", 31}};
    constexpr int Magenta = 35;
    if (const Level* given = value.As<Level>()) {
      // The level's number is the index, so the table has to keep the order of the enumeration.
      std::tie(level, color) = Styles[static_cast<size_t>(*given)];
    } else if (value.GetKind() == Kind::Text && value.AsText() == "crit") {
      level = "ERROR";
      color = Magenta;
    }
  }

  std::string Paint(std::string_view text) const {
    return color > 0 ? text::Format("\x1b[%dm%s\x1b[0m", color, text) : std::string(text);
  }

  std::string String() const {
    const std::string word = text::Format("%-5s", level);
    return text::Concat(color > 0 ? Paint(word) : text::Concat("[", word, "] "), "[", time.Format("%m-%d|%H:%M:%S"),
                        "] ", message, " ");
  }
};

std::string EscapeForConsole(std::string_view value) {
  bool needsQuotes = false;
  for (const char byte : value) {
    needsQuotes = needsQuotes || IsDelimiter(static_cast<unsigned char>(byte));
  }
  // A backslash alone is escaped without adding quotes: a\b becomes a\\b, unlike in the text
  // format.
  if (!needsQuotes && !value.contains('\\')) {
    return std::string(value);
  }
  std::string escaped;
  for (const char32_t rune : text::Runes(value)) {
    if (const std::string_view escape = ShortEscape(rune); !escape.empty()) {
      escaped += escape;
    } else {
      text::AppendRune(escaped, rune);
    }
  }
  return needsQuotes ? text::Concat("\"", escaped, "\"") : escaped;
}

std::string ConsoleValue(const text::Arg& value) {
  switch (value.GetKind()) {
    case Kind::Nothing:
      return "nil";
    case Kind::Float32:
    case Kind::Float64:
      return text::FormatFixed(value.AsFloat(), 3);
    default:
      return EscapeForConsole(TextOf(value));
  }
}

}  // namespace

Result<std::string> FormatText(Record record) {
  std::string line;
  line.reserve(UsualLineLength);
  std::string storage;
  for (size_t i = 0; i + 1 < record.size(); i += 2) {
    if (record[i].GetKind() == Kind::Nothing) {
      return errors::New("nil key");
    }
    if (i > 0) {
      line += ' ';
    }
    // Key and value can use the same storage because each is appended to the line before the next
    // one is made.
    TRY(AppendTextKey(line, TextOf(record[i], storage)));
    line += '=';
    if (record[i + 1].GetKind() == Kind::Nothing) {
      line += "null";
    } else {
      AppendTextValue(line, TextOf(record[i + 1], storage));
    }
  }
  line += '\n';
  return line;
}

Result<std::string> FormatConsole(Record record) {
  constexpr size_t MessageWidth = 40;

  Heading heading;
  std::vector<std::pair<std::string_view, std::string>> pairs;
  for (size_t i = 0; i + 1 < record.size(); i += 2) {
    if (record[i].GetKind() != Kind::Text) {
      pairs.emplace_back("LOG15_ERROR", "");
    } else if (!heading.Take(record[i].AsText(), record[i + 1])) {
      pairs.emplace_back(record[i].AsText(), ConsoleValue(record[i + 1]));
    }
  }
  std::string line = heading.String();
  // Lines up the first pairs: a message of 16 bytes gets 24 spaces, one of 40 or more gets none,
  // and without pairs there is nothing to align.
  if (!pairs.empty() && heading.message.size() < MessageWidth) {
    line.append(MessageWidth - heading.message.size(), ' ');
  }
  line += text::Join(pairs, " ", [&](const auto& pair) { return heading.Paint(pair.first) + "=" + pair.second; });
  line += '\n';
  return line;
}

Formatter FormatterNamed(std::string_view name) {
  if (name == "json") {
    return FormatJSON;
  }
  // Standard output is examined only for the name console; when it is redirected, the text format
  // keeps colour codes out of it.
  return name == "console" && isatty(STDOUT_FILENO) == 1 ? FormatConsole : FormatText;
}

}  // namespace lumeris::log
