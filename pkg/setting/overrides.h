#pragma once

// Values that come from the environment and the command line in place of those in the files.

#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/ini/ini.h"

namespace lumeris::setting {

/// The environment variable of a key: ZQ_AUTH_GENERIC_OAUTH_CLIENT_ID for client_id of [auth.generic_oauth].
std::string EnvKey(std::string_view section, std::string_view key);

/// Gives the key the value of its variable, if that has one, and returns NAME=value with secrets hidden.
std::optional<std::string> ApplyEnvOverride(const ini::Section& section, const ini::Key& key);

/// Calls `ApplyEnvOverride` for every key of the document.
std::vector<std::string> ApplyEnvOverrides(const ini::Document& document);

/// The arguments of the form cfg:NAME=VALUE.
class CommandLineProperties {
 public:
  /// Other arguments are skipped. The error's text is the name of the first property without exactly one "=".
  static Result<CommandLineProperties> From(std::span<const std::string> arguments);

  /// Apply those named default.SECTION.KEY, and those named SECTION.KEY, to the keys that the document holds.
  /// Both return what they applied, as NAME=value with secrets hidden.
  std::vector<std::string> ApplyDefaults(const ini::Document& document) const;
  std::vector<std::string> Apply(const ini::Document& document) const;

  /// The arguments, as cfg:NAME, of which nothing is in that list of applied ones.
  std::vector<std::string> MissingFrom(std::span<const std::string> applied) const;

 private:
  void ApplyTo(const ini::Section& section, std::string_view prefix, std::vector<std::string>& applied) const;

  std::map<std::string, std::string> values;
};

}  // namespace lumeris::setting
