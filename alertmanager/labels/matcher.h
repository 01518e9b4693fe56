#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/types/label_set.h"
#include "base/records/records.h"
#include "base/regex/regex.h"

namespace lumeris::alertmanager::labels {

enum class MatchType { Equal, NotEqual, RegexMatch, RegexNoMatch };

/// "=", "!=", "=~" or "!~".
std::string_view String(MatchType type);

/// A test of one label. Immutable, cheap to copy, and safe to share between threads.
class Matcher {
 public:
  /// Accepts the label that has no name and no value; for readers to fill.
  Matcher() = default;

  MatchType Type() const { return type; }
  const std::string& Name() const { return name; }
  /// For the regex types the pattern as it was written, without the anchors that it gets.
  const std::string& Value() const { return value; }

  /// Patterns must match the whole value.
  bool Matches(std::string_view labelValue) const;
  /// How many steps `Matches` takes at most, for a `regex::MatchingTime`.
  size_t StepsFor(std::string_view labelValue) const;

  /// `job=~"api|web"`, which `ParseMatcher` reads back.
  std::string String() const;

  /// {"name": "job", "value": "api|web", "isRegex": true, "isEqual": true}
  Result<> WriteJSON(json::Writer& writer) const;
  Result<> ReadJSON(json::Reader& reader);

  bool operator==(const Matcher& other) const { return std::is_eq(*this <=> other); }
  /// The order of lists: by name, then value, then type.
  std::strong_ordering operator<=>(const Matcher& other) const;

 private:
  friend Result<Matcher> NewMatcher(MatchType type, std::string name, std::string value);

  MatchType type = MatchType::Equal;
  std::string name;
  std::string value;
  std::optional<regex::Regex> pattern;
};
RECORD(Matcher);

/// Fails only on a pattern that does not compile, with the reason alone. Any name will do.
Result<Matcher> NewMatcher(MatchType type, std::string name, std::string value);

/// Accepts label sets that pass all its tests, where a missing label counts as empty.
struct Matchers : std::vector<Matcher> {
  using vector::vector;

  bool Matches(const types::LabelSet& labels) const;

  /// `{a="1",b!="2"}`. It is a part of the keys that instances compare.
  std::string String() const;
};

/// Reads `name=value` with any of the operators. The value may stand in double quotes; then, and only then, it keeps
/// the white space around it.
Result<Matcher> ParseMatcher(std::string_view text);

/// Reads a list separated by commas, perhaps in braces.
Result<Matchers> ParseMatchers(std::string_view text);

}  // namespace lumeris::alertmanager::labels
