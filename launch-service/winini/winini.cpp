#include "launch-service/winini/winini.h"

#include <algorithm>

#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::winini {
namespace {

constexpr size_t MaxLineSize = 65'535;

std::string_view WithoutSection(std::string_view line) {
  const size_t end = line.starts_with('[') ? line.rfind(']') : std::string_view::npos;
  return end != std::string_view::npos ? line.substr(end + 1) : line;
}

/// A "#" begins a comment unless it stands in quotes. The pieces between "#" signs count their quotes: one with a
/// single quote of a kind opens a quoted stretch, or closes the one that is open.
std::string WithoutComment(std::string_view line) {
  const std::vector<std::string_view> pieces = text::SplitViews(line, "#");
  std::string kept;
  bool quoted = false;
  for (size_t i = 0; i < pieces.size(); ++i) {
    const bool toggles = text::Count(pieces[i], "\"") == 1 || text::Count(pieces[i], "'") == 1;
    if (i == 0 || quoted || toggles) {
      kept.append(i == 0 ? "" : "#").append(pieces[i]);
    }
    quoted ^= toggles;
  }
  return kept;
}

/// A backslash before "$" stays, for `Expand` to see.
std::string Unescape(std::string_view quoted) {
  std::string plain;
  for (size_t i = 0; i < quoted.size(); ++i) {
    if (quoted[i] != '\\' || i + 1 == quoted.size()) {
      plain += quoted[i];
      continue;
    }
    const char escaped = quoted[++i];
    if (escaped == '$') {
      plain += '\\';
    }
    plain += escaped == 'n' ? '\n' : escaped == 'r' ? '\r' : escaped;
  }
  return plain;
}

/// The name in a text that begins with "NAME" or "{NAME}", which is removed; empty when there is none.
std::string_view TakeReference(std::string_view& text) {
  constexpr std::string_view NameCharacters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";
  const size_t brace = text.starts_with('{') ? 1 : 0;
  const size_t end = std::min(text.find_first_not_of(NameCharacters, brace), text.size());
  if (end == brace || (brace == 1 && !text.substr(end).starts_with('}'))) {
    return {};
  }
  const std::string_view name = text.substr(brace, end - brace);
  text.remove_prefix(end + brace);
  return name;
}

std::string Expand(std::string_view text, const Values& earlier) {
  std::string expanded;
  while (true) {
    auto [before, rest, found] = text::Cut(text, "$");
    const bool isLiteral = found && text::ConsumeSuffix(before, "\\");
    expanded.append(before);
    if (!found) {
      return expanded;
    }
    const std::string_view name = isLiteral ? std::string_view() : TakeReference(rest);
    if (name.empty()) {
      expanded += '$';
    } else if (const auto value = earlier.find(name); value != earlier.end()) {
      expanded.append(value->second);
    }
    text = rest;
  }
}

std::string ReadValue(std::string_view value, const Values& earlier) {
  value = text::Trim(value, " ");
  if (value.size() < 2) {
    return std::string(value);
  }
  const auto enclosedIn = [&](char quote) { return value.front() == quote && value.back() == quote; };
  const std::string_view inner = value.substr(1, value.size() - 2);
  if (enclosedIn('\'')) {
    return std::string(inner);
  }
  return enclosedIn('"') ? Expand(Unescape(inner), earlier) : Expand(value, earlier);
}

Result<> ReadLine(std::string_view line, Values& values) {
  const std::string_view text = text::TrimLeft(line, " \t");
  if (text.empty() || text.starts_with('#')) {
    return {};
  }
  const std::string pair = WithoutComment(line);
  const size_t separator = pair.find_first_of("=:");
  if (separator == std::string::npos) {
    return errors::New("Can't separate key from value");
  }
  std::string_view name = std::string_view(pair).substr(0, separator);
  name = text::Trim(text::TrimPrefix(name, "export"), " ");
  values.insert_or_assign(std::string(name), ReadValue(std::string_view(pair).substr(separator + 1), values));
  return {};
}

}  // namespace

Result<Values> Parse(std::string_view content) {
  content = text::SkipByteOrderMark(content);
  Values values;
  for (int number = 1; !content.empty(); ++number) {
    const auto [line, rest, found] = text::Cut(content, "\n");
    if (line.size() > MaxLineSize) {
      return errors::Format("line %d is longer than %d bytes", number, MaxLineSize);
    }
    if (line.contains('\0')) {
      return errors::Format("line %d holds a NUL, so this is no text", number);
    }
    TRY(ReadLine(WithoutSection(text::TrimSuffix(line, "\r")), values));
    content = rest;
  }
  return values;
}

Result<> LoadToEnvIgnoreSection(std::string_view path) {
  for (const auto& [name, value] : TRY(Parse(TRY(os::ReadFile(path))))) {
    if (!os::LookupEnv(name)) {
      os::SetEnv(name, value).Ignore();  // Fails for some names, such as an empty one.
    }
  }
  return {};
}

}  // namespace lumeris::winini
