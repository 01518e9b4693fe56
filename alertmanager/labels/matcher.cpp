/*
 * Parses, prints and applies tests of label values. A list is cut up by SplitList, and
 * ParseMatcher takes each piece apart with a regular expression and Unescape. Text and JSON both
 * end in NewMatcher, which compiles the pattern, so a matcher of a regex type has one. String
 * writes a quoted form that the parser reads back.
 */
#include "alertmanager/labels/matcher.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::alertmanager::labels {

DESCRIBE_OPAQUE(Matcher);

namespace {

// With these defaults, a JSON object that has just a name and a value is an equality test.
struct APIMatcher {
  std::string Name;
  std::string Value;
  bool IsRegex = false;
  bool IsEqual = true;
};
DESCRIBE(APIMatcher, FIELD(Name, .json = "name"), FIELD(Value, .json = "value"), FIELD(IsRegex, .json = "isRegex"),
         FIELD(IsEqual, .json = "isEqual"));

bool IsRegex(MatchType type) {
  return type == MatchType::RegexMatch || type == MatchType::RegexNoMatch;
}

bool IsEqual(MatchType type) {
  return type == MatchType::Equal || type == MatchType::RegexMatch;
}

// Whatever is none of these three counts as equality. ParseMatcher passes only operators that its
// expression captured, so what remains is "=".
MatchType TypeOf(std::string_view text) {
  for (const MatchType type : {MatchType::NotEqual, MatchType::RegexMatch, MatchType::RegexNoMatch}) {
    if (text == String(type)) {
      return type;
    }
  }
  return MatchType::Equal;
}

// Escapes just what Unescape turns back; a tab, for example, goes out as it is.
void AppendEscaped(std::string& out, std::string_view value) {
  for (const char byte : value) {
    if (byte == '\n') {
      out += "\\n";
      continue;
    }
    if (byte == '\\' || byte == '"') {
      out += '\\';
    }
    out += byte;
  }
}

/// The value that a text stands for, which may be quoted.
Result<std::string> Unescape(std::string_view raw) {
  std::string_view rest = raw;
  bool expectsQuote = text::ConsumePrefix(rest, "\"");
  if (!text::IsValidUtf8(rest)) {
    return errors::Format("matcher value not valid UTF-8: %s", raw);
  }
  std::string value;
  bool escaped = false;
  for (size_t i = 0; i < rest.size(); ++i) {
    const char byte = rest[i];
    const bool isLast = i + 1 == rest.size();
    // Only n, the quote and the backslash form escapes. Before any other byte the backslash is
    // kept, so \t stays two characters.
    if (escaped) {
      escaped = false;
      if (byte == 'n') {
        value += '\n';
        continue;
      }
      if (byte != '"' && byte != '\\') {
        value += '\\';
      }
    } else if (byte == '\\' && !isLast) {
      escaped = true;
      continue;
    } else if (byte == '"') {
      // An unescaped quote may stand only at the end, and only if one opened the value. Clearing
      // the flag tells the check after the loop that the value was closed.
      if (!isLast || !expectsQuote) {
        return errors::Format("matcher value contains unescaped double quote: %s", raw);
      }
      expectsQuote = false;
      continue;
    }
    value += byte;
  }
  if (expectsQuote) {
    return errors::Format("matcher value contains unescaped double quote: %s", raw);
  }
  return value;
}

/// Splits at the commas that stand outside quotes. What is empty after the last one is left out.
std::vector<std::string> SplitList(std::string_view list) {
  std::vector<std::string> tokens;
  std::string token;
  bool quoted = false;
  bool escaped = false;
  // Goes by decoded runes, so bytes that are not UTF-8 arrive in the token as U+FFFD, and Unescape
  // no longer refuses them.
  for (const char32_t rune : text::Runes(list)) {
    if (rune == ',') {
      if (!quoted) {
        tokens.push_back(std::exchange(token, {}));
        continue;
      }
    } else if (rune == '\\') {
      // Two backslashes in a row cancel out, so the quote in \\" counts and the one in \" does
      // not.
      escaped = !escaped;
    } else {
      quoted ^= rune == '"' && !escaped;
      escaped = false;
    }
    text::AppendRune(token, rune);
  }
  // Allows a comma at the end. Empty pieces before that are kept, so a=b,,c=d fails in
  // ParseMatcher.
  if (const std::string_view last = text::TrimSpace(token); !last.empty()) {
    tokens.emplace_back(last);
  }
  return tokens;
}

}  // namespace

std::string_view String(MatchType type) {
  switch (type) {
    case MatchType::Equal:
      return "=";
    case MatchType::NotEqual:
      return "!=";
    case MatchType::RegexMatch:
      return "=~";
    case MatchType::RegexNoMatch:
      return "!~";
  }
  return {};
}

bool Matcher::Matches(std::string_view labelValue) const {
  // Comparing with IsEqual flips the outcome for the negative types: for a!=b and the value b,
  // true == false gives false.
  return (pattern ? pattern->Matches(labelValue) : labelValue == value) == IsEqual(type);
}

size_t Matcher::StepsFor(std::string_view labelValue) const {
  // A plain comparison counts as a pattern of size 1, so the value abc gives 4 steps. Because of
  // the added 1, even an empty value has a cost.
  return (pattern ? pattern->Size() : 1) * (labelValue.size() + 1);
}

std::string Matcher::String() const {
  std::string out = text::Concat(name, labels::String(type), "\"");
  AppendEscaped(out, value);
  out += '"';
  return out;
}

Result<> Matcher::WriteJSON(json::Writer& writer) const {
  return json::Write(writer, APIMatcher{name, value, IsRegex(type), IsEqual(type)});
}

Result<> Matcher::ReadJSON(json::Reader& reader) {
  // Goes through NewMatcher so that the pattern is compiled. On failure the function returns
  // before *this is assigned.
  APIMatcher read;
  TRY(json::Read(reader, read));
  const MatchType readType = read.IsRegex ? (read.IsEqual ? MatchType::RegexMatch : MatchType::RegexNoMatch)
                                          : (read.IsEqual ? MatchType::Equal : MatchType::NotEqual);
  *this = TRY(NewMatcher(readType, std::move(read.Name), std::move(read.Value)));
  return {};
}

std::strong_ordering Matcher::operator<=>(const Matcher& other) const {
  // The compiled pattern is left out, as type and value determine it.
  return std::tie(name, value, type) <=> std::tie(other.name, other.value, other.type);
}

Result<Matcher> NewMatcher(MatchType type, std::string name, std::string value) {
  Matcher matcher;
  if (IsRegex(type)) {
    // The group makes the anchors apply to the whole pattern: ^b|c$ would accept bc, while
    // ^(?:b|c)$ does not. This reads the value, so it has to come before the move below.
    matcher.pattern = TRY(regex::Regex::Compile(text::Concat("^(?:", value, ")$")));
  }
  matcher.type = type;
  matcher.name = std::move(name);
  matcher.value = std::move(value);
  return matcher;
}

bool Matchers::Matches(const types::LabelSet& labels) const {
  // An empty list accepts every label set.
  return std::ranges::all_of(*this,
                             [&](const Matcher& matcher) { return matcher.Matches(labels.Get(matcher.Name())); });
}

std::string Matchers::String() const {
  return text::Concat("{", text::Join(*this, ",", [](const Matcher& matcher) { return matcher.String(); }), "}");
}

Result<Matcher> ParseMatcher(std::string_view text) {
  // The operator =~ is listed before =, or a=~b would be read as equality with ~b. The lazy value
  // leaves trailing white space to the \s* after it, and (?s) lets the value contain line breaks.
  static const auto form =
      regex::Regex::MustCompile(R"(^\s*([a-zA-Z_:][a-zA-Z0-9_:]*)\s*(=~|=|!=|!~)\s*((?s).*?)\s*$)");
  const std::optional<regex::Match> match = form.Find(text);
  if (!match) {
    return errors::Format("bad matcher format: %s", text);
  }
  std::string value = TRY(Unescape((*match)[3]));
  return NewMatcher(TypeOf((*match)[2]), std::string((*match)[1]), std::move(value));
}

Result<Matchers> ParseMatchers(std::string_view text) {
  // Each brace is optional by itself and is looked for only at the very ends, so a space before
  // the opening one leaves it in the first token.
  text::ConsumePrefix(text, "{");
  text::ConsumeSuffix(text, "}");
  Matchers matchers;
  for (const std::string& token : SplitList(text)) {
    matchers.push_back(TRY(ParseMatcher(token)));
  }
  return matchers;
}

}  // namespace lumeris::alertmanager::labels
