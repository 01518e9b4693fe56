/*
 * Cuts an expression into items, one for each call of Next, which skips spaces, looks at the first
 * rune and leaves the rest to the method for that kind of item. The methods share two byte
 * offsets: start stays at the beginning of the item while position moves past what has been read,
 * and Emit returns the text between them. Faults come back as items of type Error, so nothing here
 * stops the reading; that is up to the caller.
 */
#include "pkg/expr/mathexp/parse/lexer.h"

#include <algorithm>
#include <array>

#include "base/text/unicode.h"
#include "base/text/utf8.h"

namespace lumeris::mathexp::parse {
namespace {

struct SymbolItem {
  std::string_view Text;
  ItemType Type;
};

constexpr std::array<SymbolItem, 15> Symbols{{
    {"**", ItemType::Power},
    {"!=", ItemType::NotEqual},
    {"&&", ItemType::And},
    {">=", ItemType::GreaterEqual},
    {"||", ItemType::Or},
    {"<=", ItemType::LessEqual},
    {"==", ItemType::Equal},
    {"!", ItemType::Not},
    {"%", ItemType::Modulo},
    {"*", ItemType::Multiply},
    {"+", ItemType::Plus},
    {"-", ItemType::Minus},
    {"/", ItemType::Divide},
    {"<", ItemType::Less},
    {">", ItemType::Greater},
}};

bool IsSymbol(char32_t rune) {
  // The range is checked before the cast, which would otherwise turn some runes beyond ASCII into
  // symbols.
  return rune < 0x80 && std::string_view("!<>=&|+-*/%").contains(static_cast<char>(rune));
}

bool IsDecimal(char32_t rune) {
  return rune >= '0' && rune <= '9';
}

bool IsHexadecimal(char32_t rune) {
  return IsDecimal(rune) || (rune >= 'a' && rune <= 'f') || (rune >= 'A' && rune <= 'F');
}

bool IsInName(char32_t rune) {
  return text::IsLetter(rune) || rune == '_';
}

bool IsInVariable(char32_t rune) {
  return IsInName(rune) || text::IsDigit(rune);
}

Item ErrorItem(std::string_view problem) {
  // The text stays empty, so a message shows the problem alone.
  return {ItemType::Error, {}, problem};
}

}  // namespace

Item Lexer::Next() {
  Skip(text::IsSpace);
  start = position;
  if (position == text.size()) {
    // An item is End by default, and further calls give End again.
    return {};
  }
  const text::DecodedRune first = text::DecodeRune(text.substr(position));
  if (IsSymbol(first.Rune)) {
    return Symbol();
  }
  // A digit of another script begins a number that stays empty, which the parser refuses.
  if (text::IsDigit(first.Rune) || first.Rune == '.') {
    // For such a digit the position doesn't move, so another call would give the same empty item.
    return Number();
  }
  if (text::IsLetter(first.Rune)) {
    // Digits don't belong to the name of a function: "log10" becomes "log" and "10".
    Skip(IsInName);
    return Emit(ItemType::Function);
  }
  position += first.Size;
  switch (first.Rune) {
    case '$':
      return Variable();
    case '(':
      return Emit(ItemType::LeftParenthesis);
    case ')':
      return Emit(ItemType::RightParenthesis);
    case ',':
      return Emit(ItemType::Comma);
    case '"':
      return QuotedString();
    default:
      return Emit(ItemType::Error, "invalid character: ");
  }
}

char32_t Lexer::Peek() const {
  return text::DecodeRune(text.substr(position)).Rune;
}

bool Lexer::Accept(char expected) {
  // Comparing one byte is enough, since an ASCII character never occurs inside a longer UTF-8
  // sequence.
  const bool found = position < text.size() && text[position] == expected;
  position += found ? 1 : 0;
  return found;
}

template <class Predicate>
void Lexer::Skip(Predicate belongs) {
  while (position < text.size()) {
    const text::DecodedRune next = text::DecodeRune(text.substr(position));
    if (!belongs(next.Rune)) {
      return;
    }
    position += next.Size;
  }
}

/// Takes the whole run of symbols, so "+-" is no two operators.
Item Lexer::Symbol() {
  Skip(IsSymbol);
  const std::string_view run = text.substr(start, position - start);
  // The whole run must match, so the order of the table doesn't matter.
  const auto* symbol = std::ranges::find(Symbols, run, &SymbolItem::Text);
  return Emit(symbol != Symbols.end() ? symbol->Type : ItemType::Error);
}

Item Lexer::Number() {
  const bool hexadecimal = text.substr(start).starts_with("0x") || text.substr(start).starts_with("0X");
  position += hexadecimal ? 2 : 0;
  const auto isDigit = hexadecimal ? IsHexadecimal : IsDecimal;
  Skip(isDigit);
  if (Accept('.')) {
    Skip(isDigit);
  }
  if (Accept('e') || Accept('E')) {
    if (!Accept('+')) {
      Accept('-');
    }
    // The exponent may be missing here, as in "1e"; whether the text is a number is decided when
    // it is parsed.
    Skip(IsDecimal);
  }
  return Emit(ItemType::Number);
}

Item Lexer::Variable() {
  if (!Accept('{')) {
    Skip(IsInVariable);
    // One byte is the "$", so the name is empty unless more was read.
    return position > start + 1 ? Emit(ItemType::Variable) : ErrorItem("incomplete variable");
  }
  Skip([](char32_t rune) { return IsInVariable(rune) || text::IsSpace(rune); });
  if (position == text.size()) {
    return ErrorItem("unterminated variable missing closing }");
  }
  if (!Accept('}')) {
    return ErrorItem("unsupported variable character");
  }
  // "${}" takes three bytes, so a name needs more than that. Spaces count as part of it.
  return position > start + 3 ? Emit(ItemType::Variable) : ErrorItem("incomplete variable");
}

/// A backslash doesn't protect a quote.
Item Lexer::QuotedString() {
  const size_t end = text.find('"', position);
  if (end == std::string_view::npos) {
    return ErrorItem("unterminated string");
  }
  position = end + 1;
  return Emit(ItemType::String);
}

}  // namespace lumeris::mathexp::parse
