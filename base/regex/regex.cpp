#include "base/regex/regex.h"

#include <re2/re2.h>

#include <algorithm>
#include <span>
#include <utility>

#include "base/regex/allowance.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::regex {
namespace {

constexpr size_t NoPosition = std::string_view::npos;

// A search that reports groups keeps the bounds of all of them for each place of the program that it is in.
constexpr int MaxGroups = 1000;
constexpr int64_t MaxGroupsTimesProgramSize = 10'000'000;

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

/// Not every version of the library takes a `std::string_view`.
re2::StringPiece Piece(std::string_view text) {
  return {text.data(), text.size()};
}

RE2::Options QuietOptions() {
  RE2::Options options;
  options.set_log_errors(false);
  return options;
}

/// The engine tries a pattern at every byte. That is harmless but for \B, which holds between two bytes of a character.
/// For a pattern with it, this is an engine that passes over whole characters itself, and whose group 1 is the match.
std::unique_ptr<RE2> EngineByCharacters(std::string_view pattern) {
  auto engine = std::make_unique<RE2>(text::Concat("(?s:.*?)(", pattern, ")"), QuietOptions());
  if (engine->error_code() == RE2::ErrorMissingParen) {
    // The pattern ends inside a \Q.
    engine = std::make_unique<RE2>(text::Concat("(?s:.*?)(", pattern, R"(\E))"), QuietOptions());
  }
  return engine;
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
  explicit Program(std::string_view pattern) : Engine(Piece(pattern), QuietOptions()) {}

  static Result<Regex> Compile(std::string_view pattern) {
    auto compiled = std::make_shared<Program>(pattern);
    TRY_OR(compiled->Prepare(), errors::Format("error parsing regexp: %w", error));
    return Regex(std::move(compiled));
  }

  /// In instructions.
  int64_t Size() const { return int64_t{Engine.ProgramSize()} + (ByCharacters ? ByCharacters->ProgramSize() : 0); }

  /// Checks the engine and sets up the rest.
  Result<> Prepare() {
    if (Engine.error_code() == RE2::ErrorPatternTooLarge) {
      return errors::Format("%w - compile failed", ErrTooLarge);
    }
    if (!Engine.ok()) {
      return errors::New(Engine.error());
    }
    const int groups = Engine.NumberOfCapturingGroups();
    if (groups > MaxGroups) {
      return errors::Format("more than %d groups", MaxGroups);
    }
    if (int64_t{groups} * Engine.ProgramSize() > MaxGroupsTimesProgramSize) {
      return errors::Format("%w for %d groups", ErrTooLarge, groups);
    }
    GroupNames.resize(static_cast<size_t>(groups) + 1);
    for (const auto& [group, name] : Engine.CapturingGroupNames()) {
      GroupNames[static_cast<size_t>(group)] = name;
    }
    if (Engine.pattern().contains(R"(\B)")) {
      ByCharacters = EngineByCharacters(Engine.pattern());
      if (!ByCharacters->ok()) {
        return errors::New(ByCharacters->error());
      }
    }
    return {};
  }

  /// Looks for the first match from that offset on, and fills in as many of its groups as there are pieces.
  bool Search(std::string_view text, size_t from, std::span<re2::StringPiece> pieces) const {
    // Only a match of \C ends inside a character, and asks for bytes.
    if (!ByCharacters || (from < text.size() && !text::IsRuneStart(text[from]))) {
      return Engine.Match(Piece(text), from, text.size(), RE2::UNANCHORED, pieces.data(),
                          static_cast<int>(pieces.size()));
    }
    std::vector<re2::StringPiece> all(pieces.empty() ? 0 : pieces.size() + 1);
    if (!ByCharacters->Match(Piece(text), from, text.size(), RE2::ANCHOR_START, all.data(),
                             static_cast<int>(all.size()))) {
      return false;
    }
    std::ranges::copy(std::span(all).last(pieces.size()), pieces.begin());
    return true;
  }

  RE2 Engine;
  std::unique_ptr<RE2> ByCharacters;
  std::vector<std::string> GroupNames;
};

Regex::Regex(std::shared_ptr<const Program> compiled) : program(std::move(compiled)) {}

size_t CostOfReading(std::string_view pattern) {
  constexpr size_t CostOfUnicodeClass = 300;
  size_t cost = pattern.size();
  for (size_t i = 0; i + 1 < pattern.size(); ++i) {
    cost += pattern[i] == '\\' && (pattern[i + 1] == 'p' || pattern[i + 1] == 'P') ? CostOfUnicodeClass : 0;
  }
  return cost;
}

Result<Regex> Regex::Compile(std::string_view pattern) {
  const auto costOfReading = static_cast<int64_t>(CostOfReading(pattern));
  TRY(Allowance::Take(costOfReading));
  Regex compiled = TRY(Program::Compile(pattern));
  TRY(Allowance::Take(std::max<int64_t>(compiled.program->Size() - costOfReading, 0)));
  return compiled;
}

Regex Regex::MustCompile(std::string_view pattern) {
  return MUST(Program::Compile(pattern));
}

const std::string& Regex::Pattern() const {
  return program->Engine.pattern();
}

size_t Regex::Size() const {
  return static_cast<size_t>(program->Size());
}

const std::vector<std::string>& Regex::GroupNames() const {
  return program->GroupNames;
}

bool Regex::Matches(std::string_view text) const {
  return program->Search(Subject(text).Text(), 0, {});
}

bool Regex::MatchesWhole(std::string_view text) const {
  return RE2::FullMatch(Piece(Subject(text).Text()), program->Engine);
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
  while (from <= searched.size() && program->Search(searched, from, pieces)) {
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
