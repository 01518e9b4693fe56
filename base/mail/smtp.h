#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/mail/message.h"
#include "base/net/tls_config.h"

namespace lumeris::mail {

enum class Encryption : uint8_t {
  OpportunisticStartTLS,  ///< when the server offers it; one that does and then fails is not used in plain text
  MandatoryStartTLS,
  NoStartTLS,
  ImplicitTLS,  ///< from the first byte
};

/// A recipient who doesn't get a mail.
struct Refusal {
  /// Whether the server may take a mail for this address at another time (4xx), as when the mailbox is full.
  bool IsTemporary() const;

  std::string Recipient;
  Error Reason;  ///< The server's is a `Reply`.
};

/// How to reach a mail server (SMTP, RFC 5321). A value, usable from many tasks at once.
struct Dialer {
  std::string Host;
  uint16_t Port = 0;
  mail::Encryption Encryption = mail::Encryption::OpportunisticStartTLS;
  net::TLSConfig TLS{};

  /// With a user, it signs in where the server offers that: by CRAM-MD5, PLAIN or LOGIN, preferred in this order.
  /// The last two show the password, and so fail without TLS; PLAIN is also spoken to the local host without.
  std::string User{};
  std::string Password{};

  /// What it calls itself in its greeting.
  std::string LocalName = "localhost";

  /// For each of: connecting; greeting, TLS and signing in; handing the mail over; saying goodbye.
  Duration Timeout = 10s;

  /// How long the server may take to accept the mail once it has all of it. Some look for viruses first. A mail that is
  /// given up here may arrive all the same.
  Duration VerdictTimeout = 10s;

  /// Hands one mail over on a connection of its own, to all of its recipients but those whom the server refuses. It
  /// returns these; when all are refused, nothing was sent. Anything else that goes wrong is a failure, and then nobody
  /// gets the mail. When the connection is lost or silent at the mail's first command, it connects once more. A failure
  /// that the server answers has its `Reply` as the payload.
  ///
  /// Some servers look into a mailbox only when they have the mail. If they refuse that, and only one recipient is
  /// left, it is the recipient who was refused. Others take only so many recipients at a time: the rest gets further
  /// mails.
  Result<std::vector<Refusal>> Send(const Context& ctx, const Envelope& envelope) const;
};

}  // namespace lumeris::mail
