/*
 * Delivers an envelope to an SMTP server and reports the recipients who were refused.
 * `Dialer::Send` checks the texts that go into commands, then has `SendTo` run one `Session` per
 * mail: `Open` connects, encrypts and signs in, `BeginMail` names the sender, and `FinishMail`
 * names the recipients and hands over the content. The commands run in lockstep, each waiting for
 * its reply. A reply of the wrong kind becomes an error with the `Reply` as payload, by which
 * later steps tell a server's refusal from a lost connection.
 */
#include "base/mail/smtp.h"

#include <algorithm>
#include <functional>
#include <map>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/io/io.h"
#include "base/mail/reply.h"
#include "base/net/buffered_reader.h"
#include "base/net/dial.h"
#include "base/net/errors.h"
#include "base/net/tls.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"

namespace lumeris::mail {
namespace {

/// The first digit of a reply's code.
enum class Outcome { Done = 2, GoOn = 3, RefusedForNow = 4, Refused = 5 };

bool Is(const Reply& reply, Outcome outcome) {
  return reply.Code / 100 == static_cast<int>(outcome);
}

Result<Reply> Require(Reply reply, Outcome outcome) {
  if (!Is(reply, outcome)) {
    return errors::Of(std::move(reply));
  }
  return reply;
}

bool IsLostConnection(const Error& error) {
  return error.Is(io::ErrEOF) || error.As<net::OpError>() != nullptr || net::IsTimeout(error);
}

// Names are not resolved: apart from "localhost" in any case, a name counts as remote even if it
// leads to a loopback address.
bool IsLocalHost(std::string_view host) {
  const std::optional<net::IP> address = net::ParseIP(host);
  return address ? address->IsLoopback() : text::AsciiEqualFold(host, "localhost");
}

/// A line break would let the rest of the text be a command of its own.
Result<> CheckOneLine(std::string_view what, std::string_view value) {
  if (value.find_first_of("\r\n") != std::string_view::npos) {
    return errors::Format("smtp: %s %q holds a line break", what, value);
  }
  return {};
}

/// One connection, for one mail.
class Session {
 public:
  // Keeps references, so the context and the dialer must outlive the session.
  Session(const Context& ctx, const Dialer& dialer) : ctx(ctx), dialer(dialer) {}

  /// All up to the mail's first command.
  Result<> Open() {
    const std::string address = net::JoinHostPort(dialer.Host, std::to_string(dialer.Port));
    Use(TRY(net::Dial(ctx, net::Network::TCP, address, {.Timeout = dialer.Timeout})));
    RenewDeadline();
    // With implicit TLS the server sends its greeting only after the handshake, so this has to
    // come before the first read.
    if (dialer.Encryption == Encryption::ImplicitTLS) {
      TRY(Encrypt());
    }
    TRY(Require(TRY(ReadReply()), Outcome::Done));
    TRY(Greet());
    TRY(StartTLS());
    return Authenticate();
  }

  Result<> BeginMail(const Envelope& envelope) {
    RenewDeadline();
    const bool international = !text::IsAscii(envelope.Content) && extensions.contains("SMTPUTF8");
    return Command(text::Concat("MAIL FROM:<", envelope.From, ">", international ? " SMTPUTF8" : "")).Status();
  }

  // Needs a successful `BeginMail`. Its deadline also covers the recipients, the DATA command and
  // the writing of the content. If all recipients are refused, it returns before DATA, so no
  // content is sent.
  Result<std::vector<Refusal>> FinishMail(const Envelope& envelope, const std::vector<std::string>& recipients) {
    std::vector<Refusal> refused;
    std::string accepted;
    for (const std::string& recipient : recipients) {
      const Reply reply = TRY(Ask(text::Concat("RCPT TO:<", recipient, ">")));
      if (Is(reply, Outcome::Refused) || Is(reply, Outcome::RefusedForNow)) {
        refused.push_back({recipient, errors::Of(reply)});
      } else {
        TRY(Require(reply, Outcome::Done));
        // Holds the last one accepted, which is read below only if there was exactly one.
        accepted = recipient;
      }
    }
    if (refused.size() == recipients.size()) {
      return refused;
    }
    const Result<> taken = HandOver(envelope.Content);
    if (taken) {
      // The mail is taken, however the server says goodbye.
      RenewDeadline();
      Command("QUIT").Ignore();
    } else if (refused.size() + 1 == recipients.size() && taken.Err().As<Reply>() != nullptr) {
      // Some servers look into the mailbox only now.
      refused.push_back({accepted, taken.Err()});
    } else {
      return taken.Err();
    }
    return refused;
  }

 private:
  Result<> HandOver(std::string_view content) {
    TRY(Command("DATA", Outcome::GoOn));
    // A line with a single dot ends the mail, so a dot at the start of a line is doubled, and the
    // server removes the extra one. This relies on content that starts with a header field and
    // ends with CR LF, as `Compose` writes it.
    TRY(conn->Write(ctx, text::ReplaceAll(content, "\n.", "\n..") + ".\r\n"));
    conn->SetDeadline(tasks::DeadlineAfter(dialer.VerdictTimeout));
    return Require(TRY(ReadReply()), Outcome::Done).Status();
  }

  Result<> Greet() {
    // After STARTTLS this runs a second time, and offers made in plain text must not count any
    // more.
    extensions.clear();
    Reply reply = TRY(Ask("EHLO " + dialer.LocalName));
    if (Is(reply, Outcome::Refused)) {
      // Leaves `extensions` empty, so neither STARTTLS nor signing in follows, and mandatory
      // STARTTLS fails.
      return Command("HELO " + dialer.LocalName).Status();
    }
    reply = TRY(Require(std::move(reply), Outcome::Done));
    for (size_t line = 1; line < reply.Lines.size(); ++line) {
      const std::string offer = text::AsciiUpper(reply.Lines[line]);
      const auto [keyword, parameters, found] = text::Cut(offer, " ");
      extensions[std::string(keyword)] = text::Fields(parameters);
    }
    return {};
  }

  Result<> StartTLS() {
    if (encrypted || dialer.Encryption == Encryption::NoStartTLS) {
      return {};
    }
    if (!extensions.contains("STARTTLS")) {
      if (dialer.Encryption == Encryption::MandatoryStartTLS) {
        return errors::New("smtp: STARTTLS is required, but the server does not offer it");
      }
      return {};
    }
    TRY(Command("STARTTLS"));
    TRY(Encrypt());
    return Greet();
  }

  /// What was read ahead in plain text goes with the old reader: anybody on the way could have written it.
  Result<> Encrypt() {
    const net::TLSContext settings = TRY(net::TLSContext::ForClient(dialer.TLS));
    // The session has given its connection away until `Use` installs the new one. If a step in
    // between fails, the session can't go on, and `Open` fails with it.
    std::unique_ptr<net::TLSConn> secure = TRY(net::TLSConn::Client(std::move(conn), settings, dialer.Host));
    TRY(secure->Handshake(ctx));
    Use(std::move(secure));
    encrypted = true;
    return {};
  }

  Result<> Authenticate() {
    const auto mechanisms = extensions.find("AUTH");
    if (dialer.User.empty() || mechanisms == extensions.end()) {
      return {};
    }
    const auto offers = [&](std::string_view name) { return std::ranges::count(mechanisms->second, name) > 0; };
    // Comes before the check for encryption, because the password itself is not sent, only a hash
    // keyed with it.
    if (offers("CRAM-MD5")) {
      return AuthenticateCramMd5();
    }
    // PLAIN is also tried when the server lists neither of the two. LOGIN is left for servers that
    // offer it without PLAIN.
    const bool plain = offers("PLAIN") || !offers("LOGIN");
    if (!encrypted && !(plain && IsLocalHost(dialer.Host))) {
      return errors::New("smtp: the password is not sent over an unencrypted connection");
    }
    return plain ? AuthenticatePlain() : AuthenticateLogin();
  }

  Result<> AuthenticateCramMd5() {
    const Reply prompt = TRY(Command("AUTH CRAM-MD5", Outcome::GoOn));
    // `front` relies on each reply from `TakeReply` having at least one line.
    const std::string challenge = TRY_OR(crypto::Base64Decode(text::TrimSpace(prompt.Lines.front())),
                                         errors::Format("smtp: invalid challenge: %w", error));
    const std::string proof = crypto::HexEncode(crypto::Hmac(crypto::Algorithm::Md5, dialer.Password, challenge));
    return Command(crypto::Base64Encode(dialer.User + " " + proof)).Status();
  }

  Result<> AuthenticatePlain() {
    // The first field, who to act as, stays empty. User "ann" with password "pw" makes 7 bytes
    // before encoding: NUL, "ann", NUL, "pw".
    return Command("AUTH PLAIN " + crypto::Base64Encode('\0' + dialer.User + '\0' + dialer.Password)).Status();
  }

  /// Servers word the two prompts differently, but ask in this order.
  Result<> AuthenticateLogin() {
    TRY(Command("AUTH LOGIN", Outcome::GoOn));
    TRY(Command(crypto::Base64Encode(dialer.User), Outcome::GoOn));
    return Command(crypto::Base64Encode(dialer.Password)).Status();
  }

  Result<Reply> Command(std::string line, Outcome wanted = Outcome::Done) {
    return Require(TRY(Ask(std::move(line))), wanted);
  }

  Result<Reply> Ask(std::string line) {
    TRY(conn->Write(ctx, line.append("\r\n")));
    return ReadReply();
  }

  Result<Reply> ReadReply() {
    while (true) {
      std::string_view rest = input->Buffered();
      if (std::optional<Reply> reply = TRY(TakeReply(rest))) {
        // `TakeReply` has shortened the view `rest`, not the buffer, so the difference is the
        // length of the reply. Bytes behind it stay for the next call.
        input->Consume(input->Buffered().size() - rest.size());
        return std::move(*reply);
      }
      if (TRY(input->Fill(ctx)) == 0) {
        return errors::New("smtp: the server has closed the connection", io::ErrEOF);
      }
    }
  }

  void Use(std::unique_ptr<net::Conn> other) {
    // The connection goes first, as the reader is built on it. `emplace` destroys the old reader
    // together with its unread bytes.
    conn = std::move(other);
    input.emplace(*conn);
  }

  // Sets one deadline for a whole phase, not for each command, so a server can't stretch it by
  // answering slowly many times.
  void RenewDeadline() { conn->SetDeadline(tasks::DeadlineAfter(dialer.Timeout)); }

  const Context& ctx;
  const Dialer& dialer;
  std::unique_ptr<net::Conn> conn;
  // Declared after `conn`, and so destroyed before the connection that it reads from.
  std::optional<net::BufferedReader> input;
  bool encrypted = false;
  /// What the server offers, with the parameters, all in upper case.
  std::map<std::string, std::vector<std::string>, std::less<>> extensions;
};

/// `Dialer::Send` to some of the recipients.
Result<std::vector<Refusal>> SendTo(const Context& ctx, const Dialer& dialer, const Envelope& envelope,
                                    const std::vector<std::string>& recipients) {
  for (bool mayRetry = true;; mayRetry = false) {
    TRY(ctx.Check());
    Session session(ctx, dialer);
    TRY(session.Open());
    const Result<> begun = session.BeginMail(envelope);
    if (begun) {
      return session.FinishMail(envelope, recipients);
    }
    // Retrying is limited to the sender's command: no recipient or content has been sent by then,
    // so no mail can arrive twice. A failure in `Open` or `FinishMail` returns at once, and so
    // does a refusal by the server.
    if (!mayRetry || !IsLostConnection(begun.Err())) {
      return begun.Err();
    }
  }
}

/// Whether there may have been too many recipients. A full mailbox is refused with the same code.
bool MayBeOneTooMany(const Refusal& refusal) {
  const auto* reply = refusal.Reason.As<Reply>();
  return reply != nullptr && reply->Code == 452;
}

}  // namespace

bool Refusal::IsTemporary() const {
  const auto* reply = Reason.As<Reply>();
  return reply != nullptr && Is(*reply, Outcome::RefusedForNow);
}

Result<std::vector<Refusal>> Dialer::Send(const Context& ctx, const Envelope& envelope) const {
  TRY(CheckOneLine("the local name", LocalName));
  TRY(CheckOneLine("the sender", envelope.From));
  for (const std::string& recipient : envelope.To) {
    TRY(CheckOneLine("the recipient", recipient));
  }

  std::vector<Refusal> refused = TRY(SendTo(ctx, *this, envelope, envelope.To));
  bool reachesSomebody = refused.size() < envelope.To.size();
  // Servers that take only so many recipients in one mail want the others in a further one.
  while (reachesSomebody) {
    // Moves the refusals with code 452 to the end and returns that range. It points into
    // `refused`, so the addresses are copied out before anything is erased.
    const auto others = std::ranges::stable_partition(refused, std::not_fn(MayBeOneTooMany));
    if (others.empty()) {
      break;
    }
    std::vector<std::string> recipients;
    for (const Refusal& refusal : others) {
      recipients.push_back(refusal.Recipient);
    }
    const auto stillRefused = SendTo(ctx, *this, envelope, recipients);
    // Somebody has the first mail already, so a failure here doesn't fail the whole call. The
    // recipients of this round keep their earlier refusals.
    if (!stillRefused) {
      break;
    }
    // Each further round needs at least one recipient served by the last, which makes the loop
    // finite. If a server takes 100 at a time, 250 recipients leave 150, then 50, then none.
    reachesSomebody = stillRefused->size() < recipients.size();
    refused.erase(others.begin(), others.end());
    refused.insert(refused.end(), stillRefused->begin(), stillRefused->end());
  }
  return refused;
}

}  // namespace lumeris::mail
