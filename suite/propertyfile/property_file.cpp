#include "suite/propertyfile/property_file.h"

#include <algorithm>
#include <vector>

#include "base/os/accounts.h"
#include "base/os/environment.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::propertyfile {
namespace {

constexpr size_t MaxLineSize = size_t{64} << 10;
constexpr std::string_view WhiteSpace = " \t\n\f\r";

using Lines = std::vector<std::string>;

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

/// Without their ends.
Result<Lines> ReadLines(std::string_view path) {
  const std::string content = TRY(os::ReadFile(path));
  Lines lines;
  for (std::string_view rest = content; !rest.empty();) {
    const auto [line, after, found] = text::Cut(rest, "\n");
    lines.emplace_back(text::TrimSuffix(line, "\r"));
    if (lines.back().size() > MaxLineSize) {
      return errors::Format("%s: line %d is longer than %d bytes", path, lines.size(), MaxLineSize);
    }
    rest = after;
  }
  return lines;
}

/// Only a file that does not exist counts as missing. Taking an unreadable one for empty would lose its other keys.
Result<Lines> ReadLinesToChange(std::string_view path) {
  Result<Lines> lines = ReadLines(path);
  return lines.Is(os::ErrNotExist) ? Lines() : std::move(lines);
}

Result<> WriteLines(std::string_view path, const Lines& lines, const Attributes& attributes) {
  os::Staging staging{.Permissions = attributes.Permissions, .Name = text::Concat(path::Base(path), ".tmp")};
  if (!attributes.User.empty()) {
    staging.NewOwner = TRY(os::LookupOwner(attributes.User, attributes.Group));
  }
  std::string content;
  for (const std::string& line : lines) {
    content.append(line).append("\n");
  }
  return os::ReplaceFile(path, content, staging);
}

}  // namespace

Result<> LoadPropertyFile(std::string_view path, Properties& data) {
  if (!os::Stat(path)) {
    return {};
  }
  for (const std::string& line : TRY(ReadLines(path))) {
    if (const auto pair = ReadPair(line)) {
      data.insert_or_assign(std::string(pair->Key), std::string(pair->Value));
    }
  }
  return {};
}

Result<> LoadEnvFile(std::string_view path, std::span<const std::string_view> keys) {
  Properties data;
  TRY_OR(LoadPropertyFile(path, data),
         errors::New(text::Format("TZRM61051-E The environment config file is the wrong format: %s", path), error));
  for (const std::string_view key : keys) {
    if (const auto found = data.find(key); found != data.end()) {
      TRY(os::SetEnv(key, found->second));
    }
  }
  return {};
}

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

Result<> UpdatePropertyFile(std::string_view path, const Properties& newValues, const Attributes& attributes) {
  TRY(CheckProperties(newValues));
  Lines lines = TRY(ReadLinesToChange(path));
  Properties missing = newValues;
  for (std::string& line : lines) {
    const auto pair = ReadPair(line);
    const auto found = pair ? newValues.find(pair->Key) : newValues.end();
    if (found != newValues.end()) {
      missing.erase(found->first);
      line = text::Concat(found->first, "=", found->second);
    }
  }
  for (const auto& [key, value] : missing) {
    lines.push_back(text::Concat(key, "=", value));
  }
  return WriteLines(path, lines, attributes);
}

Result<> DeletePropertyLine(std::string_view path, std::string_view key, const Attributes& attributes) {
  Lines lines = TRY(ReadLinesToChange(path));
  std::erase_if(lines, [key](std::string_view line) {
    const auto pair = ReadPair(line);
    return pair && pair->Key == key;
  });
  return WriteLines(path, lines, attributes);
}

}  // namespace lumeris::propertyfile
