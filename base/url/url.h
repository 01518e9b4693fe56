#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/url/escape.h"
#include "base/url/values.h"

namespace lumeris::url {

/// What stands before the "@" of an authority, decoded.
struct UserInfo {
  std::string Username;
  std::optional<std::string> Password;

  /// "name" or "name:password", escaped.
  std::string String() const;

  bool operator==(const UserInfo&) const = default;
};

/// A URL or a relative reference (RFC 3986): scheme://user@host/path?query#fragment, or
/// scheme:opaque?query#fragment. A plain value whose fields may be changed freely.
struct URL {
  std::string Scheme;  ///< In lower case.
  std::string Opaque;  ///< Escaped; what follows the scheme where no "/" does, as in "mailto:a@b".
  std::optional<UserInfo> User;
  std::string Host;  ///< "name", "name:port" or "[address]:port", letter case kept.
  std::string Path;  ///< Decoded.
  /// The path as it was written, kept only where escaping `Path` would give another text ("%2F").
  /// It is ignored once it no longer decodes to `Path`. Read it through `EscapedPath`.
  std::string RawPath;
  std::string RawQuery;     ///< Escaped, without the "?".
  std::string Fragment;     ///< Decoded, without the "#".
  std::string RawFragment;  ///< To `Fragment` what `RawPath` is to `Path`.
  bool ForceQuery = false;  ///< There is a "?" although the query is empty.
  bool OmitHost = false;    ///< "scheme:/path" rather than "scheme:///path".

  std::string String() const;
  /// `String` with "xxxxx" in place of the password. Of "me:secret@host:80", which is no URL, only "host:80" is left.
  std::string Redacted() const;
  /// What a request line asks for: the escaped path ("/" when empty) and the query.
  std::string RequestURI() const;

  std::string EscapedPath() const;
  /// Sets `Path` and `RawPath` from the escaped form.
  Result<> SetEscapedPath(std::string_view escaped);

  /// `Host` without its port and without the brackets of an IPv6 address.
  std::string_view Hostname() const;
  /// The digits of the port; "" when there is none.
  std::string_view Port() const;

  bool IsAbs() const { return !Scheme.empty(); }

  /// The parameters of `RawQuery`, faulty pairs left out. Parses at each call.
  Values Query() const;

  /// Where `reference` leads when it is found in a document at this URL (RFC 3986, section 5.2).
  URL ResolveReference(const URL& reference) const;

  /// This URL with an escaped path appended to its own; the result is cleaned of ".", ".." and
  /// doubled slashes, and ends with "/" when `escaped` does.
  Result<URL> JoinPath(std::string_view escaped) const;

  bool operator==(const URL&) const = default;
};

/// Reads an absolute URL or a relative reference. The error reads `parse "TEXT": REASON`, so it
/// repeats any password in the text.
Result<URL> Parse(std::string_view text);

/// Reads the target of a request line: an absolute URL, an absolute path or "*". There a "#" is an
/// ordinary character, and "//a/b" is a path.
Result<URL> ParseRequestURI(std::string_view text);

/// "https://host:port" of an address whose rest may be secret; "" when it has no host. Reads a faulty address as far
/// as nothing in it can be mistaken for the host.
std::string SchemeAndHost(std::string_view address);

}  // namespace lumeris::url
