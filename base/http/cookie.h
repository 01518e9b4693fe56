#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/http/header.h"
#include "base/http/same_site.h"
#include "base/time/time.h"

namespace lumeris::http {

/// A cookie (RFC 6265). One that comes with a request has only a name and a value.
struct Cookie {
  std::string Name = {};
  std::string Value = {};  ///< Written as it is: escape whatever may hold ";", spaces, quotes or control characters.
  std::string Path = {};
  std::string Domain = {};
  Time Expires = {};   ///< The zero time writes no attribute.
  int64_t MaxAge = 0;  ///< In seconds. Zero writes no attribute; a negative age deletes the cookie ("Max-Age=0").
  bool HttpOnly = false;
  bool Secure = false;
  http::SameSite SameSite = http::SameSite::Unset;

  /// The value of a "Set-Cookie" field.
  std::string String() const;

  bool operator==(const Cookie&) const = default;
};

/// The cookies of a request's header, in their order. Malformed ones are left out.
std::vector<Cookie> ReadCookies(const Header& header);

/// The value of the first request cookie of that name, without quotes around it; a view into the header.
std::optional<std::string_view> FindCookie(const Header& header, std::string_view name);

/// Adds a cookie to the one "Cookie" field of a request's header. Each call copies that field, and the header keeps the
/// old copy: not for a number of cookies that a peer chooses.
void AddCookie(Header& header, std::string_view name, std::string_view value);

/// The cookies that a response's header sets. Malformed cookies and attributes are left out.
std::vector<Cookie> ReadSetCookies(const Header& header);

/// Adds a "Set-Cookie" field to a response's header. A cookie whose name is no token is dropped.
void SetCookie(Header& header, const Cookie& cookie);

}  // namespace lumeris::http
