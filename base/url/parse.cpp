#include <algorithm>

#include "base/text/strings.h"
#include "base/url/url.h"

namespace lumeris::url {
namespace {

constexpr size_t None = std::string_view::npos;

enum class Source { Document, RequestLine };

bool IsControl(char byte) {
  return static_cast<unsigned char>(byte) < ' ' || byte == 0x7f;
}

/// The scheme with which the text begins; "" when it has none.
Result<std::string_view> LeadingScheme(std::string_view text) {
  if (text.starts_with(':')) {
    return errors::New("missing protocol scheme");
  }
  if (text.empty() || !text::IsAsciiLetter(text.front())) {
    return std::string_view();
  }
  const auto* end = std::find_if_not(text.begin(), text.end(), [](char byte) {
    return text::IsAsciiLetter(byte) || text::IsAsciiDigit(byte) || byte == '+' || byte == '-' || byte == '.';
  });
  return end != text.end() && *end == ':' ? std::string_view(text.begin(), end) : std::string_view();
}

Result<> CheckPort(std::string_view afterHost) {
  if (afterHost.empty() ||
      (afterHost.front() == ':' && std::all_of(afterHost.begin() + 1, afterHost.end(), text::IsAsciiDigit))) {
    return {};
  }
  return errors::Format("invalid port %q after host", afterHost);
}

Result<std::string> ParseHost(std::string_view host) {
  if (!host.starts_with('[')) {
    if (const size_t colon = host.rfind(':'); colon != None) {
      TRY(CheckPort(host.substr(colon)));
    }
    return Unescape(host, Component::Host);
  }

  const size_t bracket = host.rfind(']');
  if (bracket == None) {
    return errors::New("missing ']' in host");
  }
  TRY(CheckPort(host.substr(bracket + 1)));
  const size_t zone = std::min(host.find("%25"), bracket);
  std::string decoded = TRY(Unescape(host.substr(0, zone), Component::Host));
  decoded += TRY(Unescape(host.substr(zone, bracket - zone), Component::Zone));
  decoded += host.substr(bracket);
  return decoded;
}

Result<UserInfo> ParseUserInfo(std::string_view escaped) {
  const bool wellFormed = std::all_of(escaped.begin(), escaped.end(), [](char byte) {
    return !NeedsEscape(byte, Component::UserInfo) || std::string_view(":!'()*%@").contains(byte);
  });
  if (!wellFormed) {
    return errors::New("invalid userinfo");
  }
  const size_t colon = escaped.find(':');
  UserInfo user;
  user.Username = TRY(Unescape(escaped.substr(0, colon), Component::UserInfo));
  if (colon != None) {
    user.Password = TRY(Unescape(escaped.substr(colon + 1), Component::UserInfo));
  }
  return user;
}

Result<> ParseAuthority(std::string_view authority, URL& url) {
  const size_t at = authority.rfind('@');
  url.Host = TRY(ParseHost(at == None ? authority : authority.substr(at + 1)));
  if (at != None) {
    url.User = TRY(ParseUserInfo(authority.substr(0, at)));
  }
  return {};
}

/// Reads what stands between the scheme and the query.
Result<> ParseHierarchy(std::string_view rest, Source source, URL& url) {
  if (!rest.starts_with('/')) {
    if (url.IsAbs()) {
      url.Opaque = rest;
      return {};
    }
    if (source == Source::RequestLine) {
      return errors::New("invalid URI for request");
    }
    if (rest.substr(0, rest.find('/')).contains(':')) {
      return errors::New("first path segment in URL cannot contain colon");
    }
  }

  const bool mayHaveAuthority = url.IsAbs() || (source == Source::Document && !rest.starts_with("///"));
  if (mayHaveAuthority && rest.starts_with("//")) {
    const size_t path = std::min(rest.find('/', 2), rest.size());
    TRY(ParseAuthority(rest.substr(2, path - 2), url));
    rest.remove_prefix(path);
  } else {
    url.OmitHost = url.IsAbs();
  }
  return url.SetEscapedPath(rest);
}

Result<> ParseFragment(std::string_view escaped, URL& url) {
  url.Fragment = TRY(Unescape(escaped, Component::Fragment));
  if (Escape(url.Fragment, Component::Fragment) != escaped) {
    url.RawFragment = escaped;
  }
  return {};
}

Result<> ParseInto(std::string_view rest, Source source, URL& url) {
  if (const size_t hash = source == Source::Document ? rest.find('#') : None; hash != None) {
    TRY(ParseFragment(rest.substr(hash + 1), url));
    rest = rest.substr(0, hash);
  }
  if (std::any_of(rest.begin(), rest.end(), IsControl)) {
    return errors::New("invalid control character in URL");
  }
  if (rest.empty() && source == Source::RequestLine) {
    return errors::New("empty url");
  }
  if (rest == "*") {
    url.Path = rest;
    return {};
  }

  if (const std::string_view scheme = TRY(LeadingScheme(rest)); !scheme.empty()) {
    url.Scheme = text::AsciiLower(scheme);
    rest.remove_prefix(scheme.size() + 1);
  }
  if (const size_t question = rest.find('?'); question != None) {
    url.RawQuery = rest.substr(question + 1);
    url.ForceQuery = url.RawQuery.empty();
    rest = rest.substr(0, question);
  }
  return ParseHierarchy(rest, source, url);
}

Result<URL> ParseFrom(std::string_view text, Source source) {
  URL url;
  if (auto parsed = ParseInto(text, source, url); !parsed) {
    return errors::Format("parse %q: %w", text, parsed.Err());
  }
  return url;
}

}  // namespace

Result<URL> Parse(std::string_view text) {
  return ParseFrom(text, Source::Document);
}

Result<URL> ParseRequestURI(std::string_view text) {
  return ParseFrom(text, Source::RequestLine);
}

}  // namespace lumeris::url
