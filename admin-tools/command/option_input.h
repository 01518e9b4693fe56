#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "admin-tools/command/frame.h"
#include "base/os/standard_input.h"

// What a tool is told on its command line, and what it asks for.

namespace lumeris::command {

Error MissingOptionError(std::string_view key);

/// Fails when the option is missing or empty.
Result<std::string> ValidateRequiredStringOption(const Invocation& invocation, std::string_view key);

/// Nothing when the option was not given. It may be empty.
std::optional<std::string> GetOptionalStringOption(const Invocation& invocation, std::string_view key);

enum class Echo { On, Off };

/// Takes the next line of what was piped into the tool, or else asks at the terminal. `displayName` is the question,
/// and `key` the option that it stands for.
Result<std::string> ReadStringOptionFromStdIn(os::StandardInput& input, std::string_view key,
                                              std::string_view displayName, Echo echo);

/// Tells the user if that changes the text.
std::string ConvertToLowerCase(const Tool& tool, std::string_view targetStr);

}  // namespace lumeris::command
