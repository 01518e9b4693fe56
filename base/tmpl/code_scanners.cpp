/*
 * Tracks where in a URL, script or style sheet the bytes read so far have led. The caller passes
 * each byte to Advance in order, and Current then tells the place at which the next byte would
 * stand. All state lives in the scanner, so the text may arrive in pieces. The style scanner runs
 * a URL scanner of its own for what stands inside "url(".
 */
#include "base/tmpl/code_scanners.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/text/ascii.h"

namespace lumeris::tmpl {
namespace {

// Bytes beyond ASCII count as parts of words, so a name in UTF-8 is not split.
bool IsWordByte(char byte) {
  return text::IsAsciiAlphanumeric(byte) || byte == '_' || byte == '$' || !text::IsAscii(byte);
}

}  // namespace

void UrlScanner::Advance(char byte) {
  // Nothing leads out of this place again.
  if (place == Place::Code) {
    return;
  }
  if (byte == '?' || byte == '#') {
    place = Place::Query;
  } else if (place <= Place::Scheme && (byte == '/' || byte == ':')) {
    // "https:" leads to the path, "javascript:" to code. A slash first means that there is no
    // scheme. The comparison of places relies on Start and Scheme being declared first.
    place = byte == ':' && scheme == "javascript" ? Place::Code : Place::Path;
  } else if (place <= Place::Scheme && !text::IsAsciiSpace(byte)) {
    place = Place::Scheme;
    // White space is left out and case is folded, so " JavaScript:" is still recognised.
    scheme += text::AsciiLower(byte);
  }
}

ScriptScanner::Place ScriptScanner::Current() const {
  if (escaped) {
    return Place::AfterBackslash;
  }
  switch (state) {
    case State::Code:
      return Place::Code;
    case State::Slash:
      // The slash is still undecided, so this answers for the case that the next byte is neither a
      // slash nor a star.
      return ExpectsOperand() ? Place::Pattern : Place::Code;
    case State::String:
      return Place::String;
    case State::Pattern:
    case State::PatternClass:
      return Place::Pattern;
    default:
      return Place::Comment;
  }
}

bool ScriptScanner::ExpectsOperand() const {
  static constexpr std::string_view Keywords[] = {"await", "case",   "delete", "do",     "else", "in",   "instanceof",
                                                  "of",    "return", "throw",  "typeof", "void", "yield"};
  // A slash after an operand divides, as in "a / b". After a word such as "return" a value must
  // follow, so there it begins a pattern.
  return !afterOperand || std::ranges::find(Keywords, word) != std::end(Keywords);
}

void ScriptScanner::Advance(char byte) {
  if (std::exchange(escaped, false)) {
    // Forgetting the escaped byte keeps "\${" in a back-quoted string from being taken for "${".
    previous = 0;
    return;
  }
  // Noted before the switch, which changes the state.
  bool opensComment = state == State::Slash && byte == '*';
  switch (state) {
    case State::Code:
      AdvanceCode(byte);
      break;
    case State::Slash:
      AdvanceSlash(byte);
      break;
    case State::LineComment:
      state = byte == '\n' || byte == '\r' ? State::Code : state;
      break;
    case State::BlockComment:
      state = previous == '*' && byte == '/' ? State::Code : state;
      break;
    default:
      AdvanceLiteral(byte);
  }
  // The star that opens a comment cannot also close it.
  previous = opensComment ? ' ' : byte;
}

void ScriptScanner::AdvanceCode(char byte) {
  if (byte == '/') {
    state = State::Slash;
    return;
  }
  // Space keeps the last word, so "return /x/" still sees "return" at the slash.
  if (text::IsAsciiSpace(byte)) {
    return;
  }
  if (!IsWordByte(byte) || !IsWordByte(previous)) {
    word.clear();
  }
  if (IsWordByte(byte)) {
    word += byte;
  }
  // In "i++ / 2" the second plus ends an operand, so the slash divides.
  bool postfix = (byte == '+' || byte == '-') && previous == byte;
  afterOperand = IsWordByte(byte) || byte == ')' || byte == ']' || postfix;

  if (byte == '"' || byte == '\'' || byte == '`') {
    state = State::String;
    quote = byte;
  } else if (byte == '{') {
    braces.push_back(false);
  } else if (byte == '}' && !braces.empty()) {
    // In `${ {} }` the inner brace pops false and stays in code; the outer one pops true and goes
    // back to the string.
    if (braces.back()) {
      state = State::String;
      quote = '`';
    }
    braces.pop_back();
  }
}

void ScriptScanner::AdvanceSlash(char byte) {
  if (byte == '/') {
    state = State::LineComment;
  } else if (byte == '*') {
    state = State::BlockComment;
  } else if (ExpectsOperand()) {
    state = State::Pattern;
    // Without this, the second slash in "return /x/ / 2" would still follow "return" and begin
    // another pattern.
    word.clear();
    // The byte at hand is already the pattern's first and may be a backslash or a bracket.
    AdvanceLiteral(byte);
  } else {
    state = State::Code;
    // Set here because AdvanceCode leaves it alone when the byte is a space.
    afterOperand = false;
    AdvanceCode(byte);
  }
}

void ScriptScanner::AdvanceLiteral(char byte) {
  if (byte == '\\') {
    escaped = true;
  } else if ((state == State::String && byte == quote) || (state == State::Pattern && byte == '/')) {
    state = State::Code;
    afterOperand = true;
  } else if (state == State::String && quote == '`' && previous == '$' && byte == '{') {
    state = State::Code;
    afterOperand = false;
    braces.push_back(true);
  } else if (state == State::Pattern && byte == '[') {
    // Inside brackets a slash does not end the pattern, as in "/[/]/".
    state = State::PatternClass;
  } else if (state == State::PatternClass && byte == ']') {
    state = State::Pattern;
  }
}

StyleScanner::Place StyleScanner::Current() const {
  if (escaped) {
    return Place::AfterBackslash;
  }
  if (inComment) {
    return Place::Comment;
  }
  // Asked before the quote, so a quoted address inside "url(" still counts as a URL.
  if (inUrl) {
    return Place::Url;
  }
  return quote != 0 ? Place::String : Place::Code;
}

void StyleScanner::Advance(char byte) {
  if (std::exchange(escaped, false)) {
    return;
  }
  if (byte == '\\' && !inComment) {
    escaped = true;
  } else if (byte == quote) {
    quote = 0;
  } else if (quote == 0 && !inComment && (byte == '"' || byte == '\'')) {
    quote = byte;
  } else if (quote == 0 && inUrl && byte == ')') {
    // Only an unquoted parenthesis closes; a quoted one goes on to the URL scanner.
    inUrl = false;
  } else if (inUrl) {
    url.Advance(byte);
  } else if (quote == 0) {
    AdvanceCode(byte);
  }
}

void StyleScanner::AdvanceCode(char byte) {
  constexpr std::string_view UrlOpening = "url(";
  // Keeps the last four bytes, just enough to recognise "url(".
  if (recent.size() == UrlOpening.size()) {
    recent.erase(0, 1);
  }
  recent += text::AsciiLower(byte);
  if (recent.ends_with(inComment ? "*/" : "/*")) {
    inComment = !inComment;
    recent.clear();
  } else if (!inComment && recent == UrlOpening) {
    inUrl = true;
    url = {};
  }
}

}  // namespace lumeris::tmpl
