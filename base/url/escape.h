#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"

/// Percent-encoding (RFC 3986). Escapes are written with upper-case digits.
namespace lumeris::url {

/// The place of a text in a URL, which decides the bytes that may stand for themselves there.
enum class Component { Path, PathSegment, Host, Zone, UserInfo, Query, Fragment };

/// Whether the byte must be written as an escape in that place.
bool NeedsEscape(char byte, Component component);

std::string Escape(std::string_view plain, Component component);

/// Fails on a "%" without two hexadecimal digits behind it, and on bytes that no host may hold.
Result<std::string> Unescape(std::string_view escaped, Component component);

/// For a query's name or value: letters, digits and "-_.~" stay, a space becomes "+".
inline std::string QueryEscape(std::string_view plain) {
  return Escape(plain, Component::Query);
}

inline Result<std::string> QueryUnescape(std::string_view escaped) {
  return Unescape(escaped, Component::Query);
}

/// For one segment of a path: "/" is escaped too, a space becomes "%20".
inline std::string PathEscape(std::string_view plain) {
  return Escape(plain, Component::PathSegment);
}

/// Leaves "+" as it is.
inline Result<std::string> PathUnescape(std::string_view escaped) {
  return Unescape(escaped, Component::PathSegment);
}

}  // namespace lumeris::url
