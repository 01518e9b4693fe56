#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

/// Regular expressions in RE2's syntax: leftmost-first, linear in the length of the text, safe for patterns and texts
/// from outside. \d, \w, \s and \b know ASCII only; "." stops at a line feed; without (?m), "$" is the very end.
/// Searches are not anchored. A byte of the text that is not UTF-8 matches as U+FFFD would.
namespace lumeris::regex {

/// A pattern that is huge once its repetitions are written out, or has too many groups for its size.
inline constexpr errors::Named ErrTooLarge{"pattern too large"};

class Regex;

/// One match. Group 0 is all of it, the others count by their opening parentheses. It points into the searched text,
/// which must outlive it.
class Match {
 public:
  /// The text of a group; empty when it took no part in the match or does not exist.
  std::string_view operator[](size_t group) const;
  std::string_view Named(std::string_view name) const;

  /// Tells a group that took no part from one that matched an empty text.
  bool Has(size_t group) const;

  /// The number of groups, group 0 included.
  size_t Size() const { return groups.size(); }

  /// Where a group begins and ends in the searched text, in bytes; `npos` when it took no part.
  size_t Begin(size_t group = 0) const;
  size_t End(size_t group = 0) const;

  /// `replacement` with $1, ${1}, $name and ${name} filled in and $$ as "$". A name is the longest run of letters,
  /// digits and "_", so write ${1}x, not $1x. Unknown groups are empty.
  std::string Expand(std::string_view replacement) const;

 private:
  friend class Regex;

  struct Range {
    size_t Begin = std::string_view::npos;
    size_t End = std::string_view::npos;
  };

  std::string_view text;
  std::vector<Range> groups;
  std::shared_ptr<const std::vector<std::string>> names;
};

/// A compiled expression. Immutable, cheap to copy, and safe to share between threads.
class Regex {
 public:
  /// The error reads "error parsing regexp: missing ): (a". Groups cost a search memory in proportion to the pattern's
  /// size, so more than 1,000 are refused, and fewer in a pattern that is huge once its repetitions are written out.
  static Result<Regex> Compile(std::string_view pattern);

  /// For patterns written in the program, usually as a function-local static. Throws on a bad one.
  static Regex MustCompile(std::string_view pattern);

  const std::string& Pattern() const;

  /// The number of instructions that it compiles to. Compiling takes time and memory for each of them, and at worst a
  /// search passes through all of them at each byte of the text.
  size_t Size() const;

  /// The name of each group by its number; empty for group 0 and for unnamed groups.
  const std::vector<std::string>& GroupNames() const;

  /// Whether the expression matches somewhere in the text, or all of it. Faster than Find.
  bool Matches(std::string_view text) const;
  bool MatchesWhole(std::string_view text) const;

  std::optional<Match> Find(std::string_view text) const;

  /// All matches from left to right, without overlap. An empty match directly after another match is left out.
  std::vector<Match> FindAll(std::string_view text) const;

  /// Calls `visit` with each match, from left to right, until it returns false.
  void ForEachMatch(std::string_view text, const std::function<bool(const Match&)>& visit) const;

  /// Replaces every match: by `replacement` as Match::Expand fills it in, by the text as it stands, or by what the
  /// function returns.
  std::string ReplaceAll(std::string_view text, std::string_view replacement) const;
  std::string ReplaceAllLiteral(std::string_view text, std::string_view replacement) const;
  std::string ReplaceAllWith(std::string_view text, const std::function<std::string(const Match&)>& replace) const;

 private:
  struct Program;

  explicit Regex(std::shared_ptr<const Program> compiled);

  std::shared_ptr<const Program> program;
};

/// What the engine spends on a pattern before it compiles it, as a number of instructions that would take as long. A
/// class like \pL has hundreds of ranges, which leave no trace where another class takes them in.
size_t CostOfReading(std::string_view pattern);

/// A pattern that matches exactly `text`: a backslash before each of \.+*?()|[]{}^$.
std::string QuoteMeta(std::string_view text);

}  // namespace lumeris::regex
