#include "base/sql/postgres/conditions.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/text/ascii.h"
#include "base/text/strings.h"

namespace lumeris::sql::postgres {
namespace {

bool IsWordCharacter(char character) {
  return text::IsAsciiAlphanumeric(character) || character == '_' || character == '$';
}

/// Takes a word, a quotation or a single character off a text that is not empty.
std::string_view TakeToken(std::string_view& rest) {
  size_t length = 1;
  if (rest.front() == '\'' || rest.front() == '"') {
    length = std::min(rest.find(rest.front(), 1), rest.size() - 1) + 1;
  } else if (IsWordCharacter(rest.front())) {
    length = std::ranges::find_if_not(rest, IsWordCharacter) - rest.begin();
  }
  const std::string_view token = rest.substr(0, length);
  rest.remove_prefix(length);
  return token;
}

}  // namespace

bool OnlyChoosesRows(std::string_view statement, size_t number) {
  std::string_view rest = text::TrimSpace(statement);
  const std::string verb = rest.empty() ? "" : text::AsciiUpper(TakeToken(rest));
  if (verb != "SELECT" && verb != "UPDATE" && verb != "DELETE") {
    return false;
  }
  const std::string_view boundary = verb == "SELECT" ? "FROM" : "WHERE";
  const std::string placeholder = "$" + std::to_string(number);
  // Whether the boundary has passed, for the statement and for each parenthesis that is open.
  std::vector<bool> choosing{false};
  while (!rest.empty()) {
    const std::string_view token = TakeToken(rest);
    if (token == "(") {
      choosing.push_back(choosing.back());
    } else if (token == ")" && choosing.size() > 1) {
      choosing.pop_back();
    } else if (text::AsciiEqualFold(token, boundary) && (verb == "SELECT" || choosing.size() == 1)) {
      choosing.back() = true;
    } else if (token == placeholder && !choosing.back()) {
      return false;
    }
  }
  return true;
}

}  // namespace lumeris::sql::postgres
