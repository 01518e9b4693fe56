#include "base/url/url.h"

#include <algorithm>
#include <utility>

#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::url {
namespace {

/// The text as it was written, as long as that still stands for `decoded`; else `decoded` escaped.
std::string PreferWritten(std::string_view written, std::string_view decoded, Component component) {
  if (written.empty()) {
    return Escape(decoded, component);
  }
  if (const auto meaning = Unescape(written, component); !meaning || *meaning != decoded) {
    return Escape(decoded, component);
  }
  // Only the bytes that can't travel are escaped, so that a "%2F" beside them keeps its meaning.
  std::string escaped;
  for (const char& byte : written) {
    if (std::string_view("!'()*[]%").contains(byte)) {
      escaped += byte;
    } else {
      escaped += Escape({&byte, 1}, component);
    }
  }
  return escaped;
}

std::pair<std::string_view, std::string_view> SplitPort(std::string_view host) {
  const size_t colon = host.rfind(':');
  if (colon == std::string_view::npos || !std::all_of(host.begin() + colon + 1, host.end(), text::IsAsciiDigit)) {
    return {host, {}};
  }
  return {host.substr(0, colon), host.substr(colon + 1)};
}

/// RFC 3986, section 5.2.4. The result is rooted, unless the path is empty.
std::string RemoveDotSegments(std::string_view path) {
  std::string resolved;
  if (path.empty()) {
    return resolved;
  }
  if (path.starts_with('/')) {
    path.remove_prefix(1);
  }
  while (true) {
    const size_t slash = path.find('/');
    const std::string_view segment = path.substr(0, slash);
    const bool isDots = segment == "." || segment == "..";
    if (segment == ".." && !resolved.empty()) {
      resolved.resize(resolved.rfind('/'));
    }
    if (!isDots) {
      resolved += '/';
      resolved += segment;
    }
    if (slash == std::string_view::npos) {
      return isDots ? resolved + '/' : resolved;
    }
    path.remove_prefix(slash + 1);
  }
}

std::string MergePaths(const std::string& base, const std::string& reference) {
  if (reference.empty()) {
    return base;
  }
  if (reference.starts_with('/')) {
    return reference;
  }
  return base.substr(0, base.rfind('/') + 1) + reference;
}

void AppendAuthorityAndPath(const URL& url, std::string& out) {
  const bool hasAuthority = !url.Host.empty() || url.User.has_value();
  if (hasAuthority || (url.IsAbs() && !url.OmitHost && !url.Path.empty())) {
    out += "//";
    if (url.User) {
      out += url.User->String();
      out += '@';
    }
    out += Escape(url.Host, Component::Host);
  }
  const std::string path = url.EscapedPath();
  if (hasAuthority && !path.empty() && !path.starts_with('/')) {
    out += '/';
  }
  // A colon in the first segment of a bare path would be read as the end of a scheme.
  if (out.empty() && path.find(':') < path.find('/')) {
    out += "./";
  }
  out += path;
}

void AppendQuery(const URL& url, std::string& out) {
  if (url.ForceQuery || !url.RawQuery.empty()) {
    out += '?';
    out += url.RawQuery;
  }
}

}  // namespace

std::string UserInfo::String() const {
  std::string escaped = Escape(Username, Component::UserInfo);
  if (Password) {
    escaped += ':';
    escaped += Escape(*Password, Component::UserInfo);
  }
  return escaped;
}

std::string URL::String() const {
  std::string out = IsAbs() ? Scheme + ':' : std::string();
  if (Opaque.empty()) {
    AppendAuthorityAndPath(*this, out);
  } else {
    out += Opaque;
  }
  AppendQuery(*this, out);
  if (!Fragment.empty()) {
    out += '#';
    out += PreferWritten(RawFragment, Fragment, Component::Fragment);
  }
  return out;
}

std::string URL::Redacted() const {
  URL redacted = *this;
  if (redacted.User && redacted.User->Password) {
    redacted.User->Password = "xxxxx";
  }
  std::string shown = redacted.String();
  // "user:password@host" is read like "mailto:a@b", so the password is no part of `User`.
  return Opaque.empty() && !OmitHost ? shown : shown.substr(shown.rfind('@') + 1);
}

std::string URL::RequestURI() const {
  std::string target = Opaque.empty() ? EscapedPath() : Opaque;
  if (target.empty() || (!Host.empty() && !target.starts_with('/') && target != "*")) {
    target.insert(target.begin(), '/');
  }
  AppendQuery(*this, target);
  return target;
}

std::string URL::EscapedPath() const {
  return Path == "*" && RawPath.empty() ? Path : PreferWritten(RawPath, Path, Component::Path);
}

Result<> URL::SetEscapedPath(std::string_view escaped) {
  const auto needsEscape = [](char byte) { return NeedsEscape(byte, Component::Path); };
  if (std::none_of(escaped.begin(), escaped.end(), needsEscape)) {
    Path = escaped;
    RawPath.clear();
    return {};
  }
  std::string decoded = TRY(Unescape(escaped, Component::Path));
  RawPath = Escape(decoded, Component::Path) == escaped ? std::string_view() : escaped;
  Path = std::move(decoded);
  return {};
}

std::string_view URL::Hostname() const {
  const std::string_view name = SplitPort(Host).first;
  return name.starts_with('[') && name.ends_with(']') ? name.substr(1, name.size() - 2) : name;
}

std::string_view URL::Port() const {
  return SplitPort(Host).second;
}

Values URL::Query() const {
  Values values;
  values.AddEncoded(RawQuery).Ignore();
  return values;
}

URL URL::ResolveReference(const URL& reference) const {
  URL target = reference;
  if (!reference.Opaque.empty()) {
    return target;
  }
  if (!reference.IsAbs()) {
    target.Scheme = Scheme;
  }
  std::string path = reference.EscapedPath();
  if (!reference.IsAbs() && reference.Host.empty() && !reference.User) {
    target.User = User;
    target.Host = Host;
    if (path.empty()) {
      target.Opaque = Opaque;
      if (!reference.ForceQuery && reference.RawQuery.empty()) {
        target.RawQuery = RawQuery;
      }
    }
    path = MergePaths(EscapedPath(), path);
  }
  MUST(target.SetEscapedPath(RemoveDotSegments(path)));
  return target;
}

Result<URL> URL::JoinPath(std::string_view escaped) const {
  // Cleaned as a rooted path, so that ".." can't climb above the start.
  const std::string own = EscapedPath();
  std::string joined = path::Clean('/' + own + '/' + std::string(escaped));
  if (escaped.ends_with('/') && !joined.ends_with('/')) {
    joined += '/';
  }
  if (!own.starts_with('/') && Host.empty()) {
    joined.erase(0, 1);
  }
  URL result = *this;
  TRY(result.SetEscapedPath(joined));
  return result;
}

std::string SchemeAndHost(std::string_view address) {
  Result<URL> parsed = Parse(address);
  // With an "@", what looks like the host of a faulty URL could be the start of its credentials.
  if (const size_t slashes = address.find("://"); !parsed && slashes != address.npos && !address.contains('@')) {
    parsed = Parse(address.substr(0, address.find_first_of("/?#", slashes + 3)));
  }
  return parsed && !parsed->Host.empty() ? text::Concat(parsed->Scheme, "://", parsed->Host) : "";
}

}  // namespace lumeris::url
