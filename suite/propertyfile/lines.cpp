#include "suite/propertyfile/lines.h"

#include <optional>
#include <vector>

#include "base/text/strings.h"

namespace lumeris::propertyfile {
namespace {

constexpr size_t MaxLineSize = size_t{64} << 10;
constexpr std::string_view WhiteSpace = " \t\n\f\r";

struct Pair {
  std::string_view Key;
  std::string_view Value;
};

/// Nothing for a comment and any other line without a pair.
std::optional<Pair> ReadPair(std::string_view line) {
  const auto [before, after, found] = text::Cut(line, "=");
  const std::string_view key = text::Trim(before, WhiteSpace);
  if (!found || key.starts_with('#') || key.find_first_of(WhiteSpace) != std::string_view::npos) {
    return std::nullopt;
  }
  return Pair{key, text::Trim(after, WhiteSpace)};
}

/// The lines without their ends.
Result<std::vector<std::string_view>> Split(std::string_view content) {
  std::vector<std::string_view> lines;
  while (!content.empty()) {
    const auto [line, rest, found] = text::Cut(content, "\n");
    lines.push_back(text::TrimRight(line, "\r"));
    if (lines.back().size() > MaxLineSize) {
      return errors::Format("line %d is longer than %d bytes", lines.size(), MaxLineSize);
    }
    content = rest;
  }
  return lines;
}

void AppendPair(std::string& content, std::string_view key, std::string_view value) {
  content.append(key).append("=").append(value).append("\n");
}

}  // namespace

Result<> CheckProperties(const Properties& pairs) {
  constexpr std::string_view Forbidden("\n\r\0", 3);
  for (const auto& [key, value] : pairs) {
    const std::string line = text::Concat(key, "=", value);
    if (line.find_first_of(Forbidden) != std::string::npos || line.size() > MaxLineSize) {
      return errors::Format("the value of %q can't stand in a property file", key);
    }
  }
  return {};
}

Result<Properties> Parse(std::string_view content) {
  Properties data;
  for (const std::string_view line : TRY(Split(content))) {
    if (const auto pair = ReadPair(line)) {
      data.insert_or_assign(std::string(pair->Key), std::string(pair->Value));
    }
  }
  return data;
}

Result<std::string> Update(std::string_view content, const Properties& newValues) {
  TRY(CheckProperties(newValues));
  Properties missing = newValues;
  std::string updated;
  for (const std::string_view line : TRY(Split(content))) {
    const auto pair = ReadPair(line);
    const auto found = pair ? newValues.find(pair->Key) : newValues.end();
    if (found == newValues.end()) {
      updated.append(line).append("\n");
      continue;
    }
    AppendPair(updated, found->first, found->second);
    missing.erase(found->first);
  }
  for (const auto& [key, value] : missing) {
    AppendPair(updated, key, value);
  }
  return updated;
}

Result<std::string> Delete(std::string_view content, std::string_view key) {
  std::string kept;
  for (const std::string_view line : TRY(Split(content))) {
    const auto pair = ReadPair(line);
    if (!pair || pair->Key != key) {
      kept.append(line).append("\n");
    }
  }
  return kept;
}

}  // namespace lumeris::propertyfile
