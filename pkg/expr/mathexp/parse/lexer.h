#pragma once

#include <cstddef>
#include <string_view>

namespace lumeris::mathexp::parse {

enum class ItemType {
  Error,
  End,
  Not,
  And,
  Or,
  Greater,
  Less,
  GreaterEqual,
  LessEqual,
  Equal,
  NotEqual,
  Plus,
  Minus,
  Multiply,
  Divide,
  Modulo,
  Number,
  Comma,
  LeftParenthesis,
  RightParenthesis,
  String,
  Function,
  Variable,
  Power,
};

struct Item {
  ItemType Type = ItemType::End;
  std::string_view Text;     ///< As written, with quotes, "$" and braces.
  std::string_view Problem;  ///< What is wrong with the text of an error.
};

/// Cuts an expression, which must outlive it, into items.
class Lexer {
 public:
  explicit Lexer(std::string_view text) : text(text) {}

  Item Next();

 private:
  char32_t Peek() const;
  bool Accept(char expected);
  template <class Predicate>
  void Skip(Predicate belongs);

  Item Emit(ItemType type, std::string_view problem = {}) const {
    return {type, text.substr(start, position - start), problem};
  }
  Item Symbol();
  Item Number();
  Item Variable();
  Item QuotedString();

  std::string_view text;
  size_t start = 0;
  size_t position = 0;
};

}  // namespace lumeris::mathexp::parse
