/*
 * Cuts a template from front to back, with `rest` as what is still unread. `Run` alternates
 * between `TakeText`, which stops behind a left delimiter, and `TakeComment` or `TakeAction`,
 * which stop behind the right one. Bytes leave through `Skip`, which keeps `line` in step. A
 * failure adds a token holding the message and stops the loops. Tokens are views, so the source
 * and the delimiters must outlive them.
 */
#include "base/tmpl/lexer.h"

#include <algorithm>

#include "base/text/ascii.h"

namespace lumeris::tmpl {
namespace {

constexpr std::string_view Spaces = " \t\r\n";
constexpr size_t NotFound = std::string_view::npos;

bool IsNameByte(char byte) {
  // Bytes from 0x80 up make up the multi-byte characters of UTF-8, so letters beyond ASCII are
  // accepted without decoding.
  return text::IsAsciiAlphanumeric(byte) || byte == '_' || static_cast<unsigned char>(byte) >= 0x80;
}

class Lexer {
 public:
  Lexer(std::string_view source, std::string_view left, std::string_view right)
      : rest(source), left(left), right(right) {}

  std::vector<Token> Run() {
    while (!failed && TakeText()) {
      if (rest.starts_with("/*")) {
        TakeComment();
      } else {
        TakeAction();
      }
    }
    if (!failed) {
      Emit(TokenKind::End, 0);
    }
    return std::move(tokens);
  }

 private:
  // Past the end this gives a zero byte, which is neither a space nor a name byte, so lookahead
  // needs no bounds checks.
  char At(size_t index) const { return index < rest.size() ? rest[index] : '\0'; }

  void Skip(size_t count) {
    line += static_cast<int>(std::ranges::count(rest.substr(0, count), '\n'));
    rest.remove_prefix(count);
  }

  // When nothing but spaces is left, `find_first_not_of` gives npos, which `min` turns into the
  // whole rest.
  void SkipSpaces() { Skip(std::min(rest.find_first_not_of(Spaces), rest.size())); }

  void Emit(TokenKind kind, size_t length) {
    // Must come before `Skip`, so that a token spanning lines carries the line it starts on.
    tokens.push_back({kind, rest.substr(0, length), line, afterSpace});
    afterSpace = false;
    Skip(length);
  }

  void Fail(std::string_view message) {
    tokens.push_back({TokenKind::Invalid, message, line, afterSpace});
    failed = true;
  }

  /// Takes the text up to and with the next left delimiter; false if there is none.
  bool TakeText() {
    size_t open = rest.find(left);
    // The space after the dash is required: with "{{" as delimiter, "{{- 3" trims but "{{-3" holds
    // the number -3.
    bool trims = open != NotFound && At(open + left.size()) == '-' && Spaces.contains(At(open + left.size() + 1));
    std::string_view text = rest.substr(0, open);
    // For text of spaces alone npos + 1 wraps to 0, so no token is made.
    size_t kept = trims ? text.find_last_not_of(Spaces) + 1 : text.size();
    if (kept > 0) {
      Emit(TokenKind::Text, kept);
    }
    if (open == NotFound) {
      return false;
    }
    // For "a \n{{- x" one byte was emitted; this skips two trimmed bytes, two of delimiter and the
    // two of "- ".
    Skip(text.size() - kept + left.size() + (trims ? 2 : 0));
    return true;
  }

  bool TakeRightDelimiter() {
    if (Spaces.contains(At(0)) && At(1) == '-' && rest.substr(2).starts_with(right)) {
      Skip(2 + right.size());
      SkipSpaces();
      return true;
    }
    if (rest.starts_with(right)) {
      Skip(right.size());
      return true;
    }
    return false;
  }

  void TakeComment() {
    size_t close = rest.find("*/", 2);
    if (close == NotFound) {
      Fail("unclosed comment");
      return;
    }
    Skip(close + 2);
    if (!TakeRightDelimiter()) {
      Fail("comment ends before closing delimiter");
    }
  }

  void TakeAction() {
    tokens.push_back({TokenKind::Open, left, line, false});
    while (!failed) {
      // Trimming behind the delimiter may pass newlines, so the line is noted first.
      int closeLine = line;
      // Tried before spaces are skipped, because the trimming form begins with a space.
      if (TakeRightDelimiter()) {
        tokens.push_back({TokenKind::Close, right, closeLine, false});
        return;
      }
      if (rest.empty()) {
        Fail("unclosed action");
      } else if (Spaces.contains(rest[0])) {
        Skip(1);
        afterSpace = true;
      } else {
        TakeToken();
      }
    }
  }

  void TakeToken() {
    switch (rest[0]) {
      case '"':
        return TakeQuoted(TokenKind::String);
      case '`':
        return TakeQuoted(TokenKind::RawString);
      case '\'':
        return TakeQuoted(TokenKind::Character);
      case '=':
        return Emit(TokenKind::Assign, 1);
      case ',':
        return Emit(TokenKind::Comma, 1);
      case '|':
        return Emit(TokenKind::Pipe, 1);
      case '(':
        return Emit(TokenKind::OpenParen, 1);
      case ')':
        return Emit(TokenKind::CloseParen, 1);
      case '$':
        return Emit(TokenKind::Variable, NameEnd(1));
      case ':':
        return At(1) == '=' ? Emit(TokenKind::Declare, 2) : Fail("expected :=");
      case '+':
      case '-':
        return TakeNumber();
      case '.':
        if (text::IsAsciiDigit(At(1))) {
          return TakeNumber();
        }
        return Emit(IsNameByte(At(1)) ? TokenKind::Field : TokenKind::Dot, NameEnd(1));
      default:
        if (text::IsAsciiDigit(rest[0])) {
          return TakeNumber();
        }
        return IsNameByte(rest[0]) ? Emit(TokenKind::Word, NameEnd(0)) : Fail("unrecognized character in action");
    }
  }

  size_t NameEnd(size_t at) const {
    while (IsNameByte(At(at))) {
      ++at;
    }
    return at;
  }

  /// Takes whatever looks like a number; the parser judges it.
  void TakeNumber() {
    // The caller has accepted the first byte. "1e-5" is one token, but "1-5" stops before the "-",
    // which does not follow an exponent letter.
    size_t at = 1;
    auto isExponentSign = [&] {
      return (At(at) == '+' || At(at) == '-') && std::string_view("eEpP").contains(At(at - 1));
    };
    while (IsNameByte(At(at)) || At(at) == '.' || isExponentSign()) {
      ++at;
    }
    Emit(TokenKind::Number, at);
  }

  void TakeQuoted(TokenKind kind) {
    bool raw = kind == TokenKind::RawString;
    for (size_t at = 1; at < rest.size() && (raw || rest[at] != '\n'); ++at) {
      if (rest[at] == rest[0]) {
        return Emit(kind, at + 1);
      }
      // Steps over the escaped byte, so an escaped quote does not end the literal.
      if (!raw && rest[at] == '\\') {
        ++at;
      }
    }
    Fail("unterminated quoted string");
  }

  std::string_view rest;
  std::string_view left;
  std::string_view right;
  std::vector<Token> tokens;
  int line = 1;
  bool afterSpace = false;
  bool failed = false;
};

}  // namespace

std::vector<Token> Tokenize(std::string_view source, std::string_view leftDelimiter, std::string_view rightDelimiter) {
  return Lexer(source, leftDelimiter, rightDelimiter).Run();
}

}  // namespace lumeris::tmpl
