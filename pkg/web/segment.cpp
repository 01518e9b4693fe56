#include "pkg/web/segment.h"

#include <algorithm>

#include "base/text/strings.h"

namespace lumeris::web {
namespace {

constexpr std::string_view AnyText = "(.+)";

std::string WithoutExpressions(std::string_view pattern) {
  std::string raw = text::ReplaceAll(text::ReplaceAll(pattern, ":int", ""), ":string", "");
  for (size_t open = raw.find('('); open != std::string::npos; open = raw.find('(')) {
    const size_t close = std::min(raw.find(')', open), raw.size());
    raw.erase(open, close - open + 1);
  }
  return raw;
}

/// Takes ":name" off the front of the text; "" when it does not begin with one.
std::string_view TakeWildcard(std::string_view& rest) {
  if (rest.size() < 2 || rest[0] != ':' || !text::IsAsciiAlphanumeric(rest[1])) {
    return {};
  }
  const std::string_view wildcard(rest.begin(),
                                  std::find_if_not(rest.begin() + 1, rest.end(), text::IsAsciiAlphanumeric));
  rest.remove_prefix(wildcard.size());
  return wildcard;
}

/// The pattern as a regular expression with a group in place of each wildcard.
std::string ToExpression(std::string_view pattern, std::vector<std::string>& wildcards) {
  std::string expression;
  while (!pattern.empty()) {
    const std::string_view wildcard = TakeWildcard(pattern);
    if (wildcard.empty()) {
      expression += pattern.front();
      pattern.remove_prefix(1);
      continue;
    }
    wildcards.emplace_back(wildcard);
    if (text::ConsumePrefix(pattern, ":int")) {
      expression += "([0-9]+)";
    } else if (text::ConsumePrefix(pattern, ":string")) {
      expression += R"(([\w]+))";
    } else if (!pattern.starts_with('(')) {
      expression += AnyText;
    }
  }
  return expression;
}

}  // namespace

Segment::Segment(std::string_view pattern)
    : Pattern(pattern), Name(text::TrimLeft(pattern, "?")), RawPattern(WithoutExpressions(Name)) {
  if (Name == "*") {
    Type = Kind::MatchAll;
  } else if (Name == "*.*") {
    Type = Kind::PathExt;
  } else if (Name.contains(':')) {
    const std::string expression = ToExpression(Name, Wildcards);
    Type = expression == AnyText ? Kind::Placeholder : Kind::Regexp;
    if (Type == Kind::Regexp) {
      Expression = regex::Regex::MustCompile(expression);
    }
  }
}

bool Segment::MatchExpression(std::string_view text, RouteParams& params) const {
  const auto match = Expression->Find(text);
  if (!match || match->Size() != Wildcards.size() + 1) {
    return false;
  }
  for (size_t i = 0; i < Wildcards.size(); ++i) {
    params.Set(Wildcards[i], (*match)[i + 1]);
  }
  return true;
}

}  // namespace lumeris::web
