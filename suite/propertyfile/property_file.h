#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/errors/result.h"

/// The suite's property files: lines of key=value, and comments that begin with "#". Of equal keys the last counts,
/// white space around keys and values does not, and quotes belong to the value.
namespace lumeris::propertyfile {

using Properties = std::map<std::string, std::string, std::less<>>;

/// How a file is left after a change.
struct Attributes {
  /// Accounts, by name. Without them the file belongs to whoever runs the program.
  std::string_view User{};
  std::string_view Group{};
  unsigned Permissions = 0600;
};

/// Adds the pairs of a file to `data`, in place of those that it has already. A missing file has none. On a failure
/// `data` stays as it was.
Result<> LoadPropertyFile(std::string_view path, Properties& data);

/// Sets those of the variables in the process's environment that the file has. Only for the start of a program.
Result<> LoadEnvFile(std::string_view path, std::span<const std::string_view> keys);

/// Whether the pairs can be written: a line feed, carriage return or NUL in one would change other lines, and a line of
/// more than 64 KiB could not be read again. For checking all before the first file changes.
Result<> CheckProperties(const Properties& pairs);

// Changes replace the file at once and whole, with its owner and permissions. Whatever fails before, be it the look-up
// of an account, leaves the old one. A link in its place fails, too. Two changes of one file must not run at the same
// time.

/// Gives every line of these keys its new value, and adds the keys that have none. A missing file is made.
Result<> UpdatePropertyFile(std::string_view path, const Properties& newValues, const Attributes& attributes = {});

/// Removes every line of the key.
Result<> DeletePropertyLine(std::string_view path, std::string_view key, const Attributes& attributes = {});

}  // namespace lumeris::propertyfile
