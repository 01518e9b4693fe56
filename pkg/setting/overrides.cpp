#include "pkg/setting/overrides.h"

#include <algorithm>

#include "base/os/environment.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/setting/redaction.h"

namespace lumeris::setting {
namespace {

std::string Override(const ini::Key& key, std::string_view name, std::string_view value) {
  key.SetValue(value);
  return text::Concat(name, "=", RedactedValue(name, value));
}

}  // namespace

std::string EnvKey(std::string_view section, std::string_view key) {
  const std::string name = text::Concat("ZQ_", text::ReplaceAll(section, "-", "_"), "_", key);
  return text::ToUpper(text::ReplaceAll(name, ".", "_"));
}

std::optional<std::string> ApplyEnvOverride(const ini::Section& section, const ini::Key& key) {
  const std::string name = EnvKey(section.Name(), key.Name());
  const std::string value = os::GetEnv(name);
  if (value.empty()) {
    return std::nullopt;
  }
  return Override(key, name, value);
}

std::vector<std::string> ApplyEnvOverrides(const ini::Document& document) {
  std::vector<std::string> applied;
  for (const ini::Section& section : document.Sections()) {
    for (const ini::Key& key : section.Keys()) {
      if (std::optional<std::string> description = ApplyEnvOverride(section, key)) {
        applied.push_back(*std::move(description));
      }
    }
  }
  return applied;
}

Result<CommandLineProperties> CommandLineProperties::From(std::span<const std::string> arguments) {
  CommandLineProperties properties;
  for (std::string_view argument : arguments) {
    if (!text::ConsumePrefix(argument, "cfg:")) {
      continue;
    }
    const std::vector<std::string> parts = text::Split(argument, "=");
    if (parts.size() != 2) {
      return errors::New(parts.front());
    }
    properties.values[parts[0]] = parts[1];
  }
  return properties;
}

std::vector<std::string> CommandLineProperties::ApplyDefaults(const ini::Document& document) const {
  std::vector<std::string> applied;
  for (const ini::Section& section : document.Sections()) {
    ApplyTo(section, text::Concat("default.", section.Name(), "."), applied);
  }
  return applied;
}

std::vector<std::string> CommandLineProperties::Apply(const ini::Document& document) const {
  std::vector<std::string> applied;
  for (const ini::Section& section : document.Sections()) {
    ApplyTo(section, section.Name() == ini::DefaultSection ? "" : section.Name() + ".", applied);
  }
  return applied;
}

std::vector<std::string> CommandLineProperties::MissingFrom(std::span<const std::string> applied) const {
  std::vector<std::string> missing;
  for (const auto& [name, value] : values) {
    const std::string start = name + "=";
    if (std::ranges::none_of(applied, [&](const std::string& each) { return each.starts_with(start); })) {
      missing.push_back(text::Concat("cfg:", name));
    }
  }
  return missing;
}

void CommandLineProperties::ApplyTo(const ini::Section& section, std::string_view prefix,
                                    std::vector<std::string>& applied) const {
  for (const ini::Key& key : section.Keys()) {
    if (const auto found = values.find(text::Concat(prefix, key.Name())); found != values.end()) {
      applied.push_back(Override(key, found->first, found->second));
    }
  }
}

}  // namespace lumeris::setting
