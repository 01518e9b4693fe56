#pragma once

#include <string>
#include <vector>

#include "base/errors/result.h"
#include "base/time/time.h"

/// Writes e-mails (RFC 5322, MIME).
namespace lumeris::mail {

inline constexpr errors::Named ErrInvalidAddress{"invalid address"};

struct Body {
  std::string ContentType;  ///< Such as "text/html".
  std::string Text;         ///< In UTF-8, with line breaks of either kind.
};

/// Its name's extension tells its type.
struct File {
  std::string Name;
  std::string Content;
};

/// Addresses are in any form that `ParseAddress` reads. The subject and the names of files may be any text.
struct Message {
  std::string From;
  std::vector<std::string> To;
  std::vector<std::string> ReplyTo{};
  std::string Subject{};
  Time Date{};
  /// Alternatives, of which mail programs show the last that they can.
  std::vector<Body> Bodies{};
  /// What an HTML body refers to as "cid:NAME".
  std::vector<File> Embedded{};
  std::vector<File> Attached{};
};

/// An e-mail as a mail server takes it.
struct Envelope {
  std::string From;             ///< A bare address.
  std::vector<std::string> To;  ///< Bare addresses, each once.
  std::string Content;          ///< Header and body, in lines that all end with CR LF.
};

/// Fails with `ErrInvalidAddress` when an address does not parse, and when there is no recipient.
Result<Envelope> Compose(const Message& message);

}  // namespace lumeris::mail
