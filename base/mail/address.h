#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"

/// E-mail addresses (RFC 5322, section 3.4), with UTF-8 allowed throughout (RFC 6532).
namespace lumeris::mail {

struct Mailbox {
  /// The display name as plain text; may be empty.
  std::string Name;
  /// "local@domain" as it travels: the local part is in quotes when, and only when, it needs them. One that comes from
  /// `ParseAddress` holds no line break, so it is safe in a header and in an SMTP command.
  std::string Address;

  /// The form for a header: `<a@b>`, `Ann Lee <a@b>`, `"Lee, Ann" <a@b>` or `=?utf-8?b?Wm/Dqw==?= <a@b>`. Any name is
  /// safe; the address is written as it is.
  std::string String() const;

  bool operator==(const Mailbox&) const = default;
};

/// Reads exactly one mailbox: a bare address, or one in angle brackets with an optional display name. Encoded words in
/// the name are decoded when they are in UTF-8, ASCII or Latin-1. Comments are dropped, but one behind a bare address
/// is its name. Lists and groups are refused.
Result<Mailbox> ParseAddress(std::string_view text);

/// A text for a header: unchanged when it is printable ASCII, otherwise as encoded words (RFC 2047) of at most 75
/// characters with spaces between them, where the line may be folded.
std::string EncodeWords(std::string_view text);

/// Encoded words for any text, such as one that has no space at which its line could be folded.
std::string ForceEncodedWords(std::string_view text);

}  // namespace lumeris::mail
