/*
 * Runs a Python mail server as a child process and reads its reports. The constructor hands it the
 * certificates as files and the options as JSON, and returns once it listens. `Next` then finds
 * the mails in its output, one per call, counted by `taken`.
 */
#include "base/mail/testkit/server.h"

#include "base/crypto/encoding.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::mail::testkit {

// The names of these fields are the keys of the JSON exchanged with the Python script, so both
// sides must change together.
RECORD(ReceivedPart);
RECORD(ReceivedMail);
RECORD(ServerOptions);
DESCRIBE(ReceivedPart, FIELD(Disposition), FIELD(FileName), FIELD(ContentID), FIELD(Content), FIELD(Links));
DESCRIBE(ReceivedMail, FIELD(Hello), FIELD(Encrypted), FIELD(Certified), FIELD(Mechanism), FIELD(International),
         FIELD(From), FIELD(To), FIELD(Header), FIELD(Structure), FIELD(Parts), FIELD(Faults));
DESCRIBE(ServerOptions, FIELD(StartTLS), FIELD(ImplicitTLS), FIELD(WantsCertificate), FIELD(Mechanisms),
         FIELD(OnlyHELO), FIELD(Drops), FIELD(MaxRecipients));

Server::Server(const ServerOptions& options) {
  const net::testkit::Credentials own = Authority.Issue();
  // The files must be there before the process starts, as it gets only the folder's path.
  folder.Write("server.pem", own.Certificate + own.Key);
  folder.Write("root.pem", Authority.Root());
  process.emplace(
      lumeris::testkit::Command{.Arguments = {"/usr/bin/python3", "-B", "base/mail/testdata/server.py",
                                              MUST(json::Marshal(options)), folder.Path(), std::to_string(Port)}});
  process->AwaitOutput("listening\n");
}

std::string Server::Address() const {
  return "127.0.0.1:" + std::to_string(Port);
}

ReceivedMail Server::Next() {
  // The first piece is what came before any mail, so counting starts at 1.
  const std::vector<std::string> reports = text::Split(process->AwaitOutput("}\n"), "\nmail ");
  ReceivedMail mail = MUST(json::Unmarshal<ReceivedMail>(text::Cut(reports.at(++taken), "\n").Before));
  for (ReceivedPart& part : mail.Parts) {
    // Contents travel as Base64 because JSON text can't hold arbitrary bytes.
    part.Content = MUST(crypto::Base64Decode(part.Content));
  }
  EXPECT_THAT(mail.Faults, testing::IsEmpty());
  return mail;
}

}  // namespace lumeris::mail::testkit
