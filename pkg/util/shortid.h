#pragma once

#include <string>
#include <string_view>

/// The identifiers of dashboards, folders and the like, as they stand in URLs.
namespace lumeris::util {

/// A new one, unique across restarts and instances. Safe on any thread.
std::string GenerateShortUID();

/// Whether it holds only ASCII letters, digits, "-" and "_". The empty text does.
bool IsValidShortUID(std::string_view uid);

/// Whether it has more than the 40 characters that its columns hold.
bool IsShortUIDTooLong(std::string_view uid);

}  // namespace lumeris::util
