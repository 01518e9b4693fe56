#include "base/regex/regex.h"

#include <re2/re2.h>

#include <algorithm>
#include <utility>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::regex {
namespace {

constexpr size_t NoPosition = std::string_view::npos;

/// The text that the engine searches. It lets no wildcard match a byte that is not UTF-8, so one such byte would get
/// any text past a pattern like ".*"; in that rare case it is given a mended copy.
class Subject {
 public:
  explicit Subject(std::string_view text) : searched(text.empty() ? "" : text) {
    if (!text::IsValidUtf8(text)) {
      Mend(text);
      searched = mended;
    }
  }

  Subject(const Subject&) = delete;
  Subject& operator=(const Subject&) = delete;

  std::string_view Text() const { return searched; }

  size_t OriginalOffset(const char* position) const {
    const auto offset = static_cast<size_t>(position - searched.data());
    const auto added = std::lower_bound(addedBytes.begin(), addedBytes.end(), offset) - addedBytes.begin();
    return offset - static_cast<size_t>(added);
  }

 private:
  void Mend(std::string_view text) {
    while (!text.empty()) {
      const text::DecodedRune next = text::DecodeRune(text);
      const size_t originalEnd = mended.size() + next.Size;
      text::AppendRune(mended, next.Rune);
      for (size_t added = originalEnd; added < mended.size(); ++added) {
        addedBytes.push_back(added);
      }
      text.remove_prefix(next.Size);
    }
  }

  std::string_view searched;
  std::string mended;
  std::vector<size_t> addedBytes;  // Where the mended copy is longer than the original.
};

RE2::Options QuietOptions() {
  RE2::Options options;
  options.set_log_errors(false);
  return options;
}

/// Takes the name or number that follows a "$" off the text; empty, and nothing taken, when none follows.
std::string_view ConsumeReference(std::string_view& text) {
  std::string_view rest = text;
  const bool braced = text::ConsumePrefix(rest, "{");
  const auto* end =
      std::find_if(rest.begin(), rest.end(), [](char byte) { return !text::IsAsciiAlphanumeric(byte) && byte != '_'; });
  const std::string_view reference(rest.begin(), end);
  rest.remove_prefix(reference.size());
  if (reference.empty() || (braced && !text::ConsumePrefix(rest, "}"))) {
    return {};
  }
  text = rest;
  return reference;
}

}  // namespace

std::string_view Match::operator[](size_t group) const {
  return Has(group) ? text.substr(Begin(group), End(group) - Begin(group)) : std::string_view();
}

std::string_view Match::Named(std::string_view name) const {
  if (name.empty() || !names) {
    return {};
  }
  return (*this)[static_cast<size_t>(std::find(names->begin(), names->end(), name) - names->begin())];
}

bool Match::Has(size_t group) const {
  return Begin(group) != NoPosition;
}

size_t Match::Begin(size_t group) const {
  return group < groups.size() ? groups[group].Begin : NoPosition;
}

size_t Match::End(size_t group) const {
  return group < groups.size() ? groups[group].End : NoPosition;
}

std::string Match::Expand(std::string_view replacement) const {
  std::string expanded;
  while (true) {
    auto [before, after, found] = text::Cut(replacement, "$");
    expanded += before;
    if (!found) {
      return expanded;
    }
    const std::string_view reference = text::ConsumePrefix(after, "$") ? "" : ConsumeReference(after);
    if (reference.empty()) {
      expanded += '$';
    } else if (text::IsAsciiDigits(reference)) {
      expanded += (*this)[static_cast<size_t>(text::ParseIntClamped(reference))];
    } else {
      expanded += Named(reference);
    }
    replacement = after;
  }
}

struct Regex::Program {
  explicit Program(std::string_view pattern) : Engine(pattern, QuietOptions()) {
    if (Engine.ok()) {
      GroupNames.resize(static_cast<size_t>(Engine.NumberOfCapturingGroups()) + 1);
      for (const auto& [group, name] : Engine.CapturingGroupNames()) {
        GroupNames[static_cast<size_t>(group)] = name;
      }
    }
  }

  RE2 Engine;
  std::vector<std::string> GroupNames;
};

Regex::Regex(std::shared_ptr<const Program> compiled) : program(std::move(compiled)) {}

Result<Regex> Regex::Compile(std::string_view pattern) {
  auto compiled = std::make_shared<const Program>(pattern);
  if (!compiled->Engine.ok()) {
    return errors::Format("error parsing regexp: %s", compiled->Engine.error());
  }
  return Regex(std::move(compiled));
}

Regex Regex::MustCompile(std::string_view pattern) {
  return MUST(Compile(pattern));
}

const std::string& Regex::Pattern() const {
  return program->Engine.pattern();
}

const std::vector<std::string>& Regex::GroupNames() const {
  return program->GroupNames;
}

bool Regex::Matches(std::string_view text) const {
  return RE2::PartialMatch(Subject(text).Text(), program->Engine);
}

bool Regex::MatchesWhole(std::string_view text) const {
  return RE2::FullMatch(Subject(text).Text(), program->Engine);
}

void Regex::ForEachMatch(std::string_view text, const std::function<bool(const Match&)>& visit) const {
  const Subject subject(text);
  const std::string_view searched = subject.Text();
  std::vector<re2::StringPiece> pieces(program->GroupNames.size());

  Match match;
  match.text = text;
  match.names = {program, &program->GroupNames};

  size_t from = 0;
  size_t previousEnd = NoPosition;
  while (from <= searched.size() && program->Engine.Match(searched, from, searched.size(), RE2::UNANCHORED,
                                                          pieces.data(), static_cast<int>(pieces.size()))) {
    match.groups.clear();
    for (const re2::StringPiece piece : pieces) {
      match.groups.push_back(piece.data() == nullptr ? Match::Range()
                                                     : Match::Range{subject.OriginalOffset(piece.begin()),
                                                                    subject.OriginalOffset(piece.end())});
    }
    const auto end = static_cast<size_t>(pieces.front().end() - searched.data());
    if (end != previousEnd && !visit(match)) {
      return;
    }
    previousEnd = end;
    // An empty match would be found for ever, so the search goes on one character later.
    from = end + (pieces.front().empty() ? std::max<size_t>(1, text::DecodeRune(searched.substr(end)).Size) : 0);
  }
}

std::optional<Match> Regex::Find(std::string_view text) const {
  std::optional<Match> first;
  ForEachMatch(text, [&](const Match& match) {
    first = match;
    return false;
  });
  return first;
}

std::vector<Match> Regex::FindAll(std::string_view text) const {
  std::vector<Match> matches;
  ForEachMatch(text, [&](const Match& match) {
    matches.push_back(match);
    return true;
  });
  return matches;
}

std::string Regex::ReplaceAll(std::string_view text, std::string_view replacement) const {
  return ReplaceAllWith(text, [&](const Match& match) { return match.Expand(replacement); });
}

std::string Regex::ReplaceAllLiteral(std::string_view text, std::string_view replacement) const {
  return ReplaceAllWith(text, [&](const Match& /*match*/) { return std::string(replacement); });
}

std::string Regex::ReplaceAllWith(std::string_view text,
                                  const std::function<std::string(const Match&)>& replace) const {
  std::string replaced;
  size_t copied = 0;
  ForEachMatch(text, [&](const Match& match) {
    replaced += text.substr(copied, match.Begin() - copied);
    replaced += replace(match);
    copied = match.End();
    return true;
  });
  replaced += text.substr(copied);
  return replaced;
}

std::string QuoteMeta(std::string_view text) {
  constexpr std::string_view Special = R"(\.+*?()|[]{}^$)";
  std::string quoted;
  for (const char byte : text) {
    if (Special.contains(byte)) {
      quoted += '\\';
    }
    quoted += byte;
  }
  return quoted;
}

}  // namespace lumeris::regex
