/*
 * Turns ini text into a `Document` in one pass. `Run` takes a line at a time and hands it to
 * `ReadHeader`, which switches the current section, or to `ReadKey`, which sets a key in it; the
 * first error ends the run. Lines, names and values are all views into the one text, and the line
 * number of an error is worked out from where such a view lies.
 */
#include <algorithm>

#include "base/ini/ini.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::ini {
namespace {

// The \r makes Windows line ends vanish when a line is trimmed. Inside a long quoted value it
// stays.
constexpr std::string_view Blanks = " \t\r\v\f";
constexpr std::string_view LongQuote = R"(""")";

std::string_view TrimBlanks(std::string_view text) {
  return text::Trim(text, Blanks);
}

// Needs no blank before the mark, unlike `WithoutComment`: after a closing bracket or quote, a #
// directly behind it is a comment too.
bool IsEmptyOrComment(std::string_view text) {
  text = TrimBlanks(text);
  return text.empty() || text.front() == '#' || text.front() == ';';
}

std::string_view WithoutComment(std::string_view text) {
  // Starts at 1 because a mark counts only after a blank, so `pass#word` stays whole.
  for (size_t i = 1; i < text.size(); ++i) {
    if ((text[i] == '#' || text[i] == ';') && Blanks.contains(text[i - 1])) {
      return text.substr(0, i);
    }
  }
  return text;
}

/// The value in what follows the delimiter on its line. Quotes count only when they enclose all of it.
std::string_view ValueOfLine(std::string_view written) {
  const std::string_view value = TrimBlanks(written);
  if (value.starts_with('"') || value.starts_with('\'') || value.starts_with('`')) {
    const size_t close = value.find(value.front(), 1);
    // With `"a" and "b"` the quote closes after a and more text follows, so the quotes are part of
    // the value.
    if (close != std::string_view::npos && IsEmptyOrComment(value.substr(close + 1))) {
      return value.substr(1, close - 1);
    }
  }
  // Takes the untrimmed text, since the blank after the delimiter is what makes `k = ; note`
  // empty. In `k=;note` there is none, and the value is ;note.
  return TrimBlanks(WithoutComment(written));
}

class Parser {
 public:
  explicit Parser(std::string_view text) : text(text::SkipByteOrderMark(text)) {}

  Result<Document> Run() {
    while (position < text.size()) {
      const std::string_view line = TrimBlanks(TakeLine());
      if (line.starts_with('[')) {
        TRY(ReadHeader(line));
      } else if (!IsEmptyOrComment(line)) {
        TRY(ReadKey(line));
      }
    }
    return document;
  }

 private:
  std::string_view TakeLine() {
    const size_t end = std::min(text.find('\n', position), text.size());
    const std::string_view line = text.substr(position, end - position);
    // After a last line without a line end this is one past the size. `Run` then stops, so
    // `substr` is not called with it.
    position = end + 1;
    return line;
  }

  // `part` must be a view into `text`, never a copy, or the difference of the pointers means
  // nothing.
  size_t OffsetOf(std::string_view part) const { return static_cast<size_t>(part.data() - text.data()); }

  Error ErrorAt(std::string_view part, std::string_view problem) const {
    const std::string_view before = text.substr(0, OffsetOf(part));
    return errors::Format("line %d: %s", std::count(before.begin(), before.end(), '\n') + 1, problem);
  }

  Result<> ReadHeader(std::string_view line) {
    const size_t close = line.find(']');
    if (close == std::string_view::npos) {
      return ErrorAt(line, "unclosed section");
    }
    const std::string_view name = TrimBlanks(line.substr(1, close - 1));
    // Without this check `[ ]` would go on with the default section, which is what the empty name
    // means to `Document::Section`.
    if (name.empty()) {
      return ErrorAt(line, "empty section name");
    }
    if (!IsEmptyOrComment(line.substr(close + 1))) {
      return ErrorAt(line, "text after the section name");
    }
    section = document.Section(name);
    return {};
  }

  Result<> ReadKey(std::string_view line) {
    const size_t delimiter = line.find_first_of("=:");
    if (delimiter == std::string_view::npos) {
      return ErrorAt(line, "key-value delimiter not found");
    }
    const std::string_view name = TrimBlanks(line.substr(0, delimiter));
    if (name.empty()) {
      return ErrorAt(line, "empty key name");
    }
    const std::string_view written = line.substr(delimiter + 1);
    if (const std::string_view start = TrimBlanks(written); start.starts_with(LongQuote)) {
      const std::string_view value = TRY(TakeLongValue(start));
      section.Key(name).SetValue(value);
    } else {
      section.Key(name).SetValue(ValueOfLine(written));
    }
    return {};
  }

  Result<std::string_view> TakeLongValue(std::string_view opening) {
    const size_t begin = OffsetOf(opening) + LongQuote.size();
    size_t end = text.find(LongQuote, begin);
    if (end == std::string_view::npos) {
      return ErrorAt(opening, "missing closing quotes");
    }
    // The value may itself end in quotes: the last three of a run close it.
    while (text.substr(end + 1).starts_with(LongQuote)) {
      ++end;
    }
    // `Run` has already taken the opening line. When the quotes close on that line, this moves
    // back into it so that its rest is checked.
    position = end + LongQuote.size();
    if (const std::string_view rest = TakeLine(); !IsEmptyOrComment(rest)) {
      return ErrorAt(rest, "text after the closing quotes");
    }
    return text.substr(begin, end - begin);
  }

  std::string_view text;
  size_t position = 0;
  Document document;
  // Must be declared after `document`, which its initializer uses.
  Section section = document.Section(DefaultSection);
};

}  // namespace

Result<Document> Document::Parse(std::string_view text) {
  return Parser(text).Run();
}

Result<Document> Document::Load(std::string_view path) {
  const std::string text = TRY(os::ReadFile(path));
  return Parse(text);
}

}  // namespace lumeris::ini
