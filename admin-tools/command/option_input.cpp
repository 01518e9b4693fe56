/*
 * Gets option values from the parsed command line, from piped input or from a question at the
 * terminal. Values that were typed or piped lose their line ending, and failures carry the
 * option's name for the user.
 */
#include "admin-tools/command/option_input.h"

#include "base/os/console.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"

namespace lumeris::command {
namespace {

constexpr size_t MaxLineSize = size_t{64} << 10;

/// Nothing when no line was piped in, or none is left.
Result<std::optional<std::string>> ReadPipedStdin(os::StandardInput& input) {
  // "" means that nothing is left. A blank line that was piped in is "\n" and so counts as an
  // answer, an empty one.
  const std::string line = os::StandardInput::IsPiped() ? TRY(input.ReadLine(MaxLineSize)) : "";
  if (line.empty()) {
    return std::nullopt;
  }
  return std::string(text::TrimSuffix(text::TrimSuffix(line, "\n"), "\r"));
}

}  // namespace

Error MissingOptionError(std::string_view key) {
  return InvalidOptionError(text::Format("TZRM61006-E %s should be specified", key));
}

Result<std::string> ValidateRequiredStringOption(const Invocation& invocation, std::string_view key) {
  // A missing option and an empty one become the same here, and both are refused.
  std::string value = GetOptionalStringOption(invocation, key).value_or("");
  if (value.empty()) {
    return MissingOptionError(key);
  }
  return value;
}

std::optional<std::string> GetOptionalStringOption(const Invocation& invocation, std::string_view key) {
  const auto found = invocation.Options.find(key);
  return found != invocation.Options.end() ? std::optional(found->second) : std::nullopt;
}

Result<std::string> ReadStringOptionFromStdIn(os::StandardInput& input, std::string_view key,
                                              std::string_view displayName, Echo echo) {
  // Each call takes one line, so a script can pipe in several answers in the order of the
  // questions.
  if (auto piped = TRY(ReadPipedStdin(input))) {
    return *std::move(piped);
  }
  os::Print("%s:", displayName);
  const Result<std::string> answer = echo == Echo::On ? input.ReadLine(MaxLineSize) : input.ReadHiddenLine(MaxLineSize);
  if (echo == Echo::Off) {
    os::Print("\n");  // The line feed that was typed didn't show.
  }
  // An answer typed at the terminal must end with a line feed; without one the input ended early,
  // for example by Ctrl-D. A piped last line may lack it.
  if (!answer || !answer->ends_with('\n')) {
    return InvalidOptionError(text::Format("TZRM61007-E Input %s is invalid", key));
  }
  return std::string(text::TrimRight(text::TrimRight(*answer, "\n"), "\r"));
}

std::string ConvertToLowerCase(const Tool& tool, std::string_view targetStr) {
  std::string converted = text::ToLower(targetStr);
  if (converted != targetStr) {
    tool.Log.Stdout("TZRM61005-I %s is converted to %s", targetStr, converted);
  }
  return converted;
}

}  // namespace lumeris::command
