/*
 * Reads and writes the cookie fields of requests and responses. Both directions of reading go
 * through TakeCookie, which cuts one pair off a list and checks it; requests repeat that for the
 * whole list, while a response has one cookie followed by attributes. Malformed cookies are
 * dropped one by one without an error, so the others still count. Pairs are views into the header,
 * and the functions that return Cookie objects copy them.
 */
#include "base/http/cookie.h"

#include <algorithm>

#include "base/http/content/date.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

struct Pair {
  std::string_view name;
  std::string_view value;
};

struct SameSiteName {
  SameSite mode;
  std::string_view name;
};

// Serves both reading and writing. A mode without an entry here is written as no attribute at all.
constexpr SameSiteName SameSiteNames[] = {
    {SameSite::Lax, "Lax"},
    {SameSite::Strict, "Strict"},
    {SameSite::None, "None"},
};

bool IsValueByte(char byte) {
  return byte >= ' ' && byte <= '~' && byte != '"' && byte != ';' && byte != '\\';
}

/// Takes the first "name=value" off a list of them.
Pair TakePair(std::string_view& list) {
  const auto [pair, rest, hasMore] = text::Cut(list, ";");
  list = rest;
  // Only the first "=" separates, so "a=b=c" has the value "b=c". An attribute like "Secure" has
  // just a name.
  const auto [name, value, hasValue] = text::Cut(pair, "=");
  return {TrimBlanks(name), TrimBlanks(value)};
}

// The list moves on even when the cookie is refused, so callers can simply continue with the next
// one.
std::optional<Pair> TakeCookie(std::string_view& list) {
  Pair pair = TakePair(list);
  // The length check keeps a lone quote from counting as both the opening and the closing one.
  if (pair.value.size() >= 2 && pair.value.starts_with('"') && pair.value.ends_with('"')) {
    pair.value = pair.value.substr(1, pair.value.size() - 2);
  }
  if (!IsToken(pair.name) || !std::all_of(pair.value.begin(), pair.value.end(), IsValueByte)) {
    return std::nullopt;
  }
  return pair;
}

/// Calls `visit` with each cookie of a request until it returns false.
template <typename Visit>
void VisitCookies(const Header& header, Visit visit) {
  for (const Header::Field& field : header) {
    if (!text::AsciiEqualFold(field.Name, "Cookie")) {
      continue;
    }
    for (std::string_view list = field.Value; !list.empty();) {
      // A refused cookie is skipped; only `visit` can end the walk, and then across all "Cookie"
      // fields.
      if (const auto cookie = TakeCookie(list); cookie && !visit(*cookie)) {
        return;
      }
    }
  }
}

void ApplyAttribute(const Pair& attribute, Cookie& cookie) {
  const std::string name = text::AsciiLower(attribute.name);
  if (name == "path") {
    cookie.Path = attribute.value;
  } else if (name == "domain") {
    cookie.Domain = attribute.value;
  } else if (name == "secure") {
    cookie.Secure = true;
  } else if (name == "httponly") {
    cookie.HttpOnly = true;
  } else if (name == "expires") {
    // Many servers still write "21-Oct-2015" here.
    cookie.Expires =
        ParseDate(attribute.value).value_or(ParseDate(text::ReplaceAll(attribute.value, "-", " ")).value_or(Time()));
  } else if (name == "max-age") {
    if (const auto seconds = text::ParseInt(attribute.value)) {
      // In a Cookie, 0 means that no age is set. "Max-Age=0" asks for removal, so it is kept as
      // -1, and String turns that back into 0. A number that can't be read leaves the field as it
      // was.
      cookie.MaxAge = *seconds > 0 ? *seconds : -1;
    }
  } else if (name == "samesite") {
    for (const SameSiteName& known : SameSiteNames) {
      // An unknown mode changes nothing, so an earlier valid one stays.
      if (text::AsciiEqualFold(attribute.value, known.name)) {
        cookie.SameSite = known.mode;
      }
    }
  }
}

}  // namespace

std::string Cookie::String() const {
  std::string line = text::Concat(Name, "=", Value);
  if (!Path.empty()) {
    line += "; Path=" + Path;
  }
  if (!Domain.empty()) {
    line += "; Domain=" + Domain;
  }
  if (!Expires.IsZero()) {
    line += "; Expires=" + FormatDate(Expires);
  }
  if (MaxAge != 0) {
    // Negative ages are written as 0, the counterpart of the -1 set in ApplyAttribute.
    line += "; Max-Age=" + text::FormatInt(std::max<int64_t>(MaxAge, 0));
  }
  if (HttpOnly) {
    line += "; HttpOnly";
  }
  if (Secure) {
    line += "; Secure";
  }
  for (const SameSiteName& known : SameSiteNames) {
    if (known.mode == SameSite) {
      line += text::Concat("; SameSite=", known.name);
    }
  }
  return line;
}

std::vector<Cookie> ReadCookies(const Header& header) {
  std::vector<Cookie> cookies;
  VisitCookies(header, [&cookies](const Pair& cookie) {
    cookies.push_back({.Name = std::string(cookie.name), .Value = std::string(cookie.value)});
    return true;
  });
  return cookies;
}

// The first cookie of that name wins. An empty value is still a find, unlike no result. The view
// points into the header, so it is valid only while the field is unchanged.
std::optional<std::string_view> FindCookie(const Header& header, std::string_view name) {
  std::optional<std::string_view> value;
  VisitCookies(header, [&](const Pair& cookie) {
    if (cookie.name == name) {
      value = cookie.value;
    }
    // Ends the walk as soon as a value is found; going on would let a later duplicate replace it.
    return !value;
  });
  return value;
}

void AddCookie(Header& header, std::string_view name, std::string_view value) {
  // Joined into a string of its own before Set replaces the field. Several "Cookie" fields thus
  // become one: "a=1" and "b=2" with c=3 added give "a=1; b=2; c=3".
  const std::string earlier = text::Join(header.Values("Cookie"), "; ");
  header.Set("Cookie", text::Concat(earlier, earlier.empty() ? "" : "; ", name, "=", value));
}

std::vector<Cookie> ReadSetCookies(const Header& header) {
  std::vector<Cookie> cookies;
  for (std::string_view list : header.Values("Set-Cookie")) {
    // The first pair is the cookie itself. If it is refused, its attributes are skipped with it.
    const auto pair = TakeCookie(list);
    if (!pair) {
      continue;
    }
    Cookie cookie{.Name = std::string(pair->name), .Value = std::string(pair->value)};
    // Attributes apply in order, so a repeated "Path" takes the last value.
    while (!list.empty()) {
      ApplyAttribute(TakePair(list), cookie);
    }
    cookies.push_back(std::move(cookie));
  }
  return cookies;
}

void SetCookie(Header& header, const Cookie& cookie) {
  // A name that is not a token adds no field, and the caller isn't told.
  if (IsToken(cookie.Name)) {
    header.Add("Set-Cookie", cookie.String());
  }
}

}  // namespace lumeris::http
