#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/net/testkit/certificates.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::mail::testkit {

/// A body or a file, decoded.
struct ReceivedPart {
  std::string Disposition;
  std::string FileName;
  std::string ContentID;
  std::string Content;             ///< The lines of a body end with LF.
  std::vector<std::string> Links;  ///< Of an HTML body.
};

struct ReceivedMail {
  std::string Hello;  ///< The name in the client's greeting.
  bool Encrypted = false;
  bool Certified = false;      ///< The client has shown a certificate.
  std::string Mechanism;       ///< How it has signed in, if at all.
  bool International = false;  ///< It has asked for SMTPUTF8.
  std::string From;
  std::vector<std::string> To;
  std::map<std::string, std::string> Header;  ///< Decoded.
  std::string Structure;                      ///< Such as "multipart/alternative(text/plain text/html)".
  std::vector<ReceivedPart> Parts;
  std::vector<std::string> Faults;
};

struct ServerOptions {
  bool StartTLS = false;
  bool ImplicitTLS = false;
  bool WantsCertificate = false;
  /// Of "CRAM-MD5", "PLAIN" and "LOGIN".
  std::vector<std::string> Mechanisms{};
  bool OnlyHELO = false;
  /// How often it answers MAIL by closing the connection.
  int Drops = 0;
  /// In one mail.
  int MaxRecipients = 100;
};

/// A real mail server on a free port of the loopback host. It refuses the recipients "unknown@...", for the moment also
/// "busy@...", "full@..." and every other time "moody@...", the mails to "late@...", and those whose subject is "spam".
class Server {
 public:
  static constexpr const char* User = "mailer";
  static constexpr const char* Password = "open sesame";

  explicit Server(const ServerOptions& options = {});

  /// "127.0.0.1:PORT".
  std::string Address() const;

  /// Waits for the next mail that it has taken. One that is not well formed fails the test.
  ReceivedMail Next();

  /// Has signed the server's certificate, and those of clients that it accepts.
  const net::testkit::Authority Authority;
  const uint16_t Port = static_cast<uint16_t>(lumeris::testkit::FreePort());

 private:
  const lumeris::testkit::TempFolder folder;
  std::optional<lumeris::testkit::Process> process;
  size_t taken = 0;
};

}  // namespace lumeris::mail::testkit
